// The Windows Media codecs that the codec library stands in for, as the runtime lists them: codecs, formats, profiles.
#include "DirectShow/Objects.h"
#include "SoundQualities.h"

#include <BuiltInModules.h>
#include <atlcom.h>
#include <wmsdk.h>

#include <algorithm>
#include <map>

namespace
{
using namespace WindowsMedia;

// ------------------------------------------------------------------------------------------------------------ tables
struct CodecRow
{
    // Major type. A codec's index, as callers give it, counts the rows of this type alone.
    GUID type;
    GUID subtype;
    const wchar_t* name;
};
// The order is part of the interface: it sets the indexes that Find resolves. The WVC1 row is
// video codec 1, and the row after it is audio codec 0. m_vbr runs parallel to the whole table.
constexpr CodecRow Codecs[] = {
    {WMMEDIATYPE_Video, WMMEDIASUBTYPE_WMV3, L"Windows Media Video 8 (in place of 9)"},
    {WMMEDIATYPE_Video, WMMEDIASUBTYPE_WVC1, L"Windows Media Video 8 (in place of 9 Advanced Profile)"},
    {WMMEDIATYPE_Audio, WMMEDIASUBTYPE_WMAudioV9, L"Windows Media Audio Standard"},
    {WMMEDIATYPE_Audio, WMMEDIASUBTYPE_WMAudioProfessional, L"Windows Media Audio Standard (in place of Professional)"},
};

constexpr DWORD SampleRates[] = {22050, 32000, 44100, 48000};
constexpr DWORD Bitrates[] = {32000, 48000, 64000, 96000, 128000, 160000, 192000, 256000, 320000};
// Mono gets the six bitrates up to this one, stereo all nine.
constexpr DWORD LargestMonoBitrate = 160000;

struct AudioFormat
{
    WORD channels;
    DWORD sampleRate;
    // Either a true byte rate or, for VBR, QualityMark plus the quality level.
    DWORD bytesPerSecond;
};
std::vector<AudioFormat> ListAudioFormats(bool vbr)
{
    // A format's index is its place in this list, so the order must stay the same between calls.
    // Without VBR there are 15 formats for each sample rate: indexes 0 to 5 are mono at 22050 Hz,
    // 6 to 14 stereo, and 15 begins 32000 Hz.
    std::vector<AudioFormat> formats;
    for (const DWORD sampleRate : SampleRates)
    {
        for (const WORD channels : {WORD(1), WORD(2)})
        {
            for (const SoundQuality& quality : SoundQualities)
            {
                if (vbr)
                    formats.push_back({channels, sampleRate, QualityMark + quality.level});
            }
            for (const DWORD bitrate : Bitrates)
            {
                // Bits become bytes: 128000 is listed as 16000.
                if (!vbr && (channels == 2 || bitrate <= LargestMonoBitrate))
                    formats.push_back({channels, sampleRate, bitrate / 8});
            }
        }
    }
    return formats;
}

// ----------------------------------------------------------------------------------------------------------- outputs
// For a caller who asks for the size first: units of out with nothing to write to, or with room for all of them.
template <class Size, class Unit> HRESULT GiveAll(const Unit* units, size_t count, Unit* out, Size* size)
{
    if (!size)
        return E_POINTER;
    // The size gets the full count even if the room is too small, so the caller can try again.
    // Text of 5 characters needs 6 units; with room for 4, size becomes 6 and the call fails with
    // E_INVALIDARG, nothing copied.
    const Size room = std::exchange(*size, static_cast<Size>(count));
    if (!out)
        return S_OK;
    if (room < count)
        return E_INVALIDARG;
    std::copy_n(units, count, out);
    return S_OK;
}
template <class Size> HRESULT GiveText(const std::wstring& text, WCHAR* out, Size* length)
{
    // The one more is the terminating zero, which c_str guarantees to be there. Lengths given to
    // callers therefore include it.
    return GiveAll(text.c_str(), text.size() + 1, out, length);
}

struct Property
{
    WMT_ATTR_DATATYPE type;
    // Raw bytes, laid out as type says; nothing checks that the two agree.
    std::vector<BYTE> value;

    HRESULT Give(WMT_ATTR_DATATYPE* typeOut, BYTE* out, DWORD* size) const
    {
        // The type is optional, and it is given even when the value does not fit.
        if (typeOut)
            *typeOut = type;
        return GiveAll(value.data(), value.size(), out, size);
    }
};

// ----------------------------------------------------------------------------------------------------------- streams
class StreamConfig : public CComObjectRoot, public IWMStreamConfig2, public IWMVideoMediaProps, public IWMPropertyVault
{
public:
    // IWMVideoMediaProps goes through a function because it depends on the major type. That is set
    // before the stream is handed out, and SetMediaType refuses to change it, so the set of
    // interfaces stays stable as COM demands.
    BEGIN_COM_MAP(StreamConfig)
    COM_INTERFACE_ENTRY(IWMStreamConfig2)
    COM_INTERFACE_ENTRY(IWMStreamConfig)
    COM_INTERFACE_ENTRY(IWMMediaProps)
    COM_INTERFACE_ENTRY_FUNC(IWMVideoMediaProps::iid, AnswerVideo)
    COM_INTERFACE_ENTRY(IWMPropertyVault)
    END_COM_MAP()

    CMediaType mediaType;
    // ProfileManager fills in this and mediaType directly, without the lock, while no one else has
    // the object yet.
    DWORD bitrate = 0;

    HRESULT GetStreamType(GUID* type) override { return GetType(type); }
    HRESULT GetStreamNumber(WORD* number) override { return Get(m_number, number); }
    HRESULT SetStreamNumber(WORD number) override { return Set(number, &m_number); }
    HRESULT GetStreamName(WCHAR* name, WORD* length) override { return GetText(m_name, name, length); }
    HRESULT SetStreamName(LPCWSTR name) override { return SetText(name, &m_name); }
    HRESULT GetConnectionName(WCHAR* name, WORD* length) override { return GetText(m_connection, name, length); }
    HRESULT SetConnectionName(LPCWSTR name) override { return SetText(name, &m_connection); }
    HRESULT GetBitrate(DWORD* out) override { return Get(bitrate, out); }
    HRESULT SetBitrate(DWORD value) override { return Set(value, &bitrate); }
    HRESULT GetBufferWindow(DWORD* milliseconds) override { return Get(m_window, milliseconds); }
    HRESULT SetBufferWindow(DWORD milliseconds) override { return Set(milliseconds, &m_window); }

    HRESULT AddDataUnitExtension(GUID id, WORD size, BYTE*, DWORD) override
    {
        const ObjectLock lock(this);
        // Id and size are kept; the extension's system info is dropped, and GetDataUnitExtension
        // reports a size of 0 for it.
        return Guarded([&] { return m_extensions.emplace_back(id, size), S_OK; });
    }
    HRESULT GetDataUnitExtensionCount(WORD* count) override
    {
        const ObjectLock lock(this);
        return Get(static_cast<WORD>(m_extensions.size()), count);
    }
    HRESULT GetDataUnitExtension(WORD index, GUID* id, WORD* size, BYTE*, DWORD* systemInfoSize) override
    {
        if (!id || !size)
            return E_POINTER;
        const ObjectLock lock(this);
        if (index >= m_extensions.size())
            return E_INVALIDARG;
        // Assigns both halves of the pair through the caller's pointers.
        std::tie(*id, *size) = m_extensions[index];
        if (systemInfoSize)
            *systemInfoSize = 0;
        return S_OK;
    }
    HRESULT RemoveAllDataUnitExtensions() override
    {
        const ObjectLock lock(this);
        m_extensions.clear();
        return S_OK;
    }

    HRESULT GetType(GUID* type) override { return Get(mediaType.majortype, type); }
    HRESULT GetMediaType(WM_MEDIA_TYPE* type, DWORD* size) override
    {
        if (!size)
            return E_POINTER;
        const ObjectLock lock(this);
        // The structure and its format block share one buffer of the caller. A WAVEFORMATEX adds
        // its 18 bytes to the structure's size.
        const DWORD needed = static_cast<DWORD>(sizeof(WM_MEDIA_TYPE) + mediaType.cbFormat);
        const DWORD room = std::exchange(*size, needed);
        if (!type)
            return S_OK;
        if (room < needed)
            return E_INVALIDARG;
        *type = mediaType;
        // The assignment copied this object's own pointers. The caller gets no reference, and
        // pbFormat has to point into the caller's buffer, just behind the structure, not at memory
        // that SetMediaType may free.
        type->pUnk = nullptr;
        type->pbFormat = reinterpret_cast<BYTE*>(type + 1);
        std::copy_n(mediaType.pbFormat, mediaType.cbFormat, type->pbFormat);
        return S_OK;
    }
    HRESULT SetMediaType(WM_MEDIA_TYPE* type) override
    {
        if (!type)
            return E_POINTER;
        const ObjectLock lock(this);
        // The format block is copied, so the caller keeps its own. A different major type is
        // refused, since the interfaces depend on it.
        return type->majortype == mediaType.majortype ? mediaType.Set(*type) : E_INVALIDARG;
    }
    HRESULT GetMaxKeyFrameSpacing(LONGLONG* time) override { return Get(m_keyFrameSpacing, time); }
    HRESULT SetMaxKeyFrameSpacing(LONGLONG time) override { return Set(time, &m_keyFrameSpacing); }
    HRESULT GetQuality(DWORD* quality) override { return Get(m_quality, quality); }
    // 100 is accepted, 101 is not, and a refused value leaves the old one.
    HRESULT SetQuality(DWORD quality) override { return quality <= 100 ? Set(quality, &m_quality) : E_INVALIDARG; }

    HRESULT GetPropertyCount(DWORD* count) override
    {
        const ObjectLock lock(this);
        return Get(static_cast<DWORD>(m_properties.size()), count);
    }
    HRESULT GetPropertyByName(LPCWSTR name, WMT_ATTR_DATATYPE* type, BYTE* value, DWORD* size) override
    {
        return Guarded([&] {
            // Held until Give has copied the value out, because SetProperty or Clear could
            // otherwise destroy it meanwhile.
            const ObjectLock lock(this);
            const auto found = m_properties.find(name ? name : L"");
            return found == m_properties.end() ? E_INVALIDARG : found->second.Give(type, value, size);
        });
    }
    HRESULT SetProperty(LPCWSTR name, WMT_ATTR_DATATYPE type, BYTE* value, DWORD size) override
    {
        // A null value is fine with size 0 and is stored as an empty property.
        if (!name || (size && !value))
            return E_POINTER;
        return Guarded([&] {
            const ObjectLock lock(this);
            // Replaces the type and value of an existing name. The bytes are copied, so the
            // caller's buffer may go.
            m_properties[name] = {type, {value, value + size}};
            return S_OK;
        });
    }
    HRESULT Clear() override
    {
        const ObjectLock lock(this);
        m_properties.clear();
        return S_OK;
    }

private:
    static HRESULT AnswerVideo(StreamConfig* self, REFIID, void** out)
    {
        if (self->mediaType.majortype != WMMEDIATYPE_Video)
            return E_NOINTERFACE;
        // A COM map function has to add the reference itself; ATL does not do it for this kind of
        // entry.
        self->GetUnknown()->AddRef();
        *out = static_cast<IWMVideoMediaProps*>(self);
        return S_OK;
    }
    template <class T> HRESULT Get(const T& value, T* out)
    {
        // Value comes by reference and is read under the lock below. Some callers, such as
        // GetPropertyCount, hold the lock already, so it has to be one that a thread can enter
        // twice.
        if (!out)
            return E_POINTER;
        const ObjectLock lock(this);
        *out = value;
        return S_OK;
    }
    template <class T> HRESULT Set(T value, T* member)
    {
        // The value was copied for the parameter before the lock is taken; what remains is a move.
        const ObjectLock lock(this);
        *member = std::move(value);
        return S_OK;
    }
    HRESULT GetText(const std::wstring& text, WCHAR* out, WORD* length)
    {
        const ObjectLock lock(this);
        // The lock covers both steps, the length and the copy, so the two belong to the same text.
        return GiveText(text, out, length);
    }
    HRESULT SetText(LPCWSTR text, std::wstring* member)
    {
        // The string is built before Set touches the member, so running out of memory leaves the
        // old text.
        return text ? Guarded([&] { return Set(std::wstring(text), member); }) : E_POINTER;
    }

    WORD m_number = 0;
    std::wstring m_name, m_connection;
    // Milliseconds, as in GetBufferWindow.
    DWORD m_window = 3000;
    // In units of 100 nanoseconds, so 80000000 is 8 seconds.
    LONGLONG m_keyFrameSpacing = 80000000;
    DWORD m_quality = 100;
    std::vector<std::pair<GUID, WORD>> m_extensions; // id, bytes with each sample
    std::map<std::wstring, Property> m_properties;
};

class Profile : public CComObjectRoot, public IWMProfile
{
public:
    BEGIN_COM_MAP(Profile)
    COM_INTERFACE_ENTRY(IWMProfile)
    END_COM_MAP()

    HRESULT GetVersion(WMT_VERSION* version) override { return version ? (*version = WMT_VER_9_0, S_OK) : E_POINTER; }
    HRESULT GetStreamCount(DWORD* count) override
    {
        if (!count)
            return E_POINTER;
        const ObjectLock lock(this);
        *count = static_cast<DWORD>(m_streams.size());
        return S_OK;
    }
    HRESULT GetStream(DWORD index, IWMStreamConfig** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        const ObjectLock lock(this);
        // CopyTo adds the caller's reference. An index out of range leaves the null that was
        // stored above.
        return index < m_streams.size() ? m_streams[index].CopyTo(out) : E_INVALIDARG;
    }
    HRESULT AddStream(IWMStreamConfig* stream) override
    {
        const WORD number = GetNumber(stream);
        // 0 stands for a null stream, a failed query or a number not yet set. A fresh StreamConfig
        // has 0, so SetStreamNumber has to come before AddStream.
        if (!number)
            return E_INVALIDARG;
        const ObjectLock lock(this);
        // The numbers are asked from the streams anew each time, since a stream's owner can still
        // change its number.
        if (std::ranges::find(m_streams, number, GetNumber) != m_streams.end())
            return E_INVALIDARG;
        // Keeps the caller's object and not a copy: what is set on it later shows in the profile.
        return Guarded([&] { return m_streams.emplace_back(stream), S_OK; });
    }

private:
    static WORD GetNumber(IWMStreamConfig* stream)
    {
        WORD number = 0;
        return stream && SUCCEEDED(stream->GetStreamNumber(&number)) ? number : WORD(0);
    }

    std::vector<CComPtr<IWMStreamConfig>> m_streams;
};

// ------------------------------------------------------------------------------------------------------------ codecs
class ProfileManager : public CComObjectRoot, public IWMProfileManager, public IWMCodecInfo3
{
public:
    BEGIN_COM_MAP(ProfileManager)
    COM_INTERFACE_ENTRY(IWMProfileManager)
    COM_INTERFACE_ENTRY(IWMCodecInfo)
    COM_INTERFACE_ENTRY(IWMCodecInfo2)
    COM_INTERFACE_ENTRY(IWMCodecInfo3)
    END_COM_MAP()

    HRESULT CreateEmptyProfile(WMT_VERSION version, IWMProfile** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        // No version but 9.0 is made, the same one that Profile::GetVersion reports.
        return version == WMT_VER_9_0 ? Guarded([&] { return MakeObject<Profile>().QueryInterface(out); })
                                      : E_INVALIDARG;
    }

    HRESULT GetCodecInfoCount(REFGUID type, DWORD* count) override
    {
        if (!count)
            return E_POINTER;
        *count = static_cast<DWORD>(std::ranges::count(Codecs, type, &CodecRow::type));
        return S_OK;
    }
    HRESULT GetCodecFormatCount(REFGUID type, DWORD codec, DWORD* count) override
    {
        if (!count)
            return E_POINTER;
        const CodecRow* const row = Find(type, codec);
        if (!row)
            return E_INVALIDARG;
        // Video has a single format. For audio the number depends on the VBR setting, so a caller
        // sets that before counting and leaves it alone while it goes through the indexes.
        return Guarded([&] {
            *count = type == WMMEDIATYPE_Video ? 1 : static_cast<DWORD>(ListAudioFormats(IsVbr(row)).size());
            return S_OK;
        });
    }
    HRESULT GetCodecFormat(REFGUID type, DWORD codec, DWORD format, IWMStreamConfig** out) override
    {
        // With no description to write to, GiveAll merely stores the length here and succeeds.
        DWORD length = 0;
        return GetCodecFormatDesc(type, codec, format, out, nullptr, &length);
    }

    HRESULT GetCodecName(REFGUID type, DWORD codec, WCHAR* name, DWORD* length) override
    {
        const CodecRow* const row = Find(type, codec);
        return row ? Guarded([&] { return GiveText(row->name, name, length); }) : E_INVALIDARG;
    }
    HRESULT GetCodecFormatDesc(REFGUID type, DWORD codec, DWORD format, IWMStreamConfig** out, WCHAR* description,
                               DWORD* length) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            const CodecRow* const row = Find(type, codec);
            DWORD count = 0;
            // Checked before the format is looked up. For video this allows index 0 alone.
            if (!row || FAILED(GetCodecFormatCount(type, codec, &count)) || format >= count)
                return E_INVALIDARG;
            const auto stream = MakeObject<StreamConfig>();
            // Has to be set before the QueryInterface below, because AnswerVideo looks at it.
            stream->mediaType.majortype = type;
            stream->mediaType.subtype = row->subtype;
            // The formats are listed anew here, and the VBR setting may have changed since the
            // count. That is why at is used: an index that no longer fits throws instead of
            // reading past the end.
            const std::wstring text = type == WMMEDIATYPE_Video
                                          ? DescribeVideo(*row, stream)
                                          : DescribeAudio(*row, ListAudioFormats(IsVbr(row)).at(format), stream);
            // The text comes first: if its room is too small, the caller gets the length needed
            // and no stream, with out still null.
            const HRESULT hr = GiveText(text, description, length);
            return FAILED(hr) ? hr : stream.QueryInterface(out);
        });
    }

    HRESULT GetCodecProp(REFGUID type, DWORD codec, LPCWSTR name, WMT_ATTR_DATATYPE* datatype, BYTE* value,
                         DWORD* size) override
    {
        const bool isVbr = name && std::wstring_view(name) == g_wszIsVBRSupported;
        if (!Find(type, codec) || !name || (!isVbr && std::wstring_view(name) != g_wszComplexityLive))
            return E_INVALIDARG;
        return Guarded([&] {
            // Both properties have the value 1. The four bytes 1, 0, 0, 0 read as TRUE for a BOOL
            // and as 1 for a DWORD in little-endian order.
            return Property{isVbr ? WMT_TYPE_BOOL : WMT_TYPE_DWORD, {1, 0, 0, 0}}.Give(datatype, value, size);
        });
    }
    HRESULT SetCodecEnumerationSetting(REFGUID type, DWORD codec, LPCWSTR name, WMT_ATTR_DATATYPE, const BYTE* value,
                                       DWORD size) override
    {
        const CodecRow* const row = Find(type, codec);
        DWORD number = 0;
        if (!row || !name || !value || size != sizeof number)
            return E_INVALIDARG;
        // Copied because a BYTE pointer need not be aligned for a DWORD. A BOOL is also 4 bytes,
        // so the size check fits both settings.
        memcpy(&number, value, sizeof number);
        // The number of passes is checked but not kept: 1 suits every codec here, 2 video alone.
        if (std::wstring_view(name) == g_wszNumPasses)
            return number == 1 || (number == 2 && type == WMMEDIATYPE_Video) ? S_OK : E_INVALIDARG;
        if (std::wstring_view(name) != g_wszVBREnabled)
            return NS_E_INVALID_CODEC_SETTING;
        const ObjectLock lock(this);
        // Indexed by the row in the whole table, not by codec: audio codec 0 is entry 2. The
        // setting belongs to this manager object and changes what its later calls count and list.
        m_vbr[row - Codecs] = number != 0;
        return S_OK;
    }

private:
    static const CodecRow* Find(REFGUID type, DWORD codec)
    {
        for (const CodecRow& row : Codecs)
        {
            // The count goes down on rows of the wanted type alone, because && skips the decrement
            // for the others. For audio codec 1, the third row takes it from 1 to 0 and the fourth
            // is the match.
            if (row.type == type && codec-- == 0)
                return &row;
        }
        return nullptr;
    }
    bool IsVbr(const CodecRow* row)
    {
        // The row must come from a successful Find; a null one would give a meaningless index.
        const ObjectLock lock(this);
        return m_vbr[row - Codecs];
    }
    // Both give the format's description; that of a picture is filled in by the caller.
    static std::wstring DescribeVideo(const CodecRow& row, StreamConfig* stream)
    {
        VIDEOINFOHEADER header{};
        header.bmiHeader.biSize = sizeof(BITMAPINFOHEADER);
        header.bmiHeader.biPlanes = 1;
        header.bmiHeader.biBitCount = 24;
        // The subtype GUID of a video codec begins with its FOURCC, which is what biCompression
        // holds. Width and height stay 0 for the caller to set.
        header.bmiHeader.biCompression = row.subtype.Data1;
        SetFormat(stream, FORMAT_VideoInfo, header);
        return L"";
    }
    static std::wstring DescribeAudio(const CodecRow& row, const AudioFormat& audio, StreamConfig* stream)
    {
        WAVEFORMATEX format{};
        // For audio subtypes the first field of the GUID is the wave format tag.
        format.wFormatTag = static_cast<WORD>(row.subtype.Data1);
        format.nChannels = audio.channels;
        format.nSamplesPerSec = audio.sampleRate;
        format.nAvgBytesPerSec = audio.bytesPerSecond;
        format.nBlockAlign = 1;
        format.wBitsPerSample = 16;
        SetFormat(stream, FORMAT_WaveFormatEx, format);
        // Tells the two uses of bytesPerSecond apart. It works as long as the true rates, at most
        // 320000 / 8 = 40000, stay below QualityMark.
        const bool vbr = audio.bytesPerSecond >= QualityMark;
        // A VBR stream keeps bitrate 0, as no rate can be promised for it.
        if (!vbr)
            stream->bitrate = audio.bytesPerSecond * 8;
        // 16000 bytes per second at 44100 Hz in stereo reads "128 kbps, 44 kHz, stereo"; the
        // divisions cut off fractions, so 22050 Hz shows as 22 kHz.
        return (vbr ? L"VBR Quality " + std::to_wstring(audio.bytesPerSecond - QualityMark)
                    : std::to_wstring(stream->bitrate / 1000) + L" kbps") +
               L", " + std::to_wstring(audio.sampleRate / 1000) + L" kHz, " +
               (audio.channels == 1 ? L"mono" : L"stereo");
    }
    template <class Format> static void SetFormat(StreamConfig* stream, REFGUID formatType, const Format& format)
    {
        stream->mediaType.formattype = formatType;
        // CMediaType copies the block, so the caller's local header may go. Its failure means no
        // memory, and the exception carries that out to Guarded in GetCodecFormatDesc.
        if (!stream->mediaType.SetFormat(reinterpret_cast<const BYTE*>(&format), sizeof format))
            throw std::bad_alloc();
    }

    // One flag for each row of Codecs, all off at first; guarded by the object's lock.
    bool m_vbr[std::size(Codecs)] = {};
};

// Ties the function below to the module name that it loads itself.
const ModuleRegistration runtime({L"wmvcore.dll",
                                  {{"WMCreateProfileManager", reinterpret_cast<FARPROC>(&WMCreateProfileManager)}},
                                  {}});
} // namespace

HRESULT WMCreateProfileManager(IWMProfileManager** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    // Loaded just to learn whether the runtime can be had; nothing is taken from it, and it is
    // freed at once. If it cannot be loaded, the caller gets the system's error and no manager.
    const HMODULE module = LoadLibraryW(L"wmvcore.dll");
    if (!module)
        return HRESULT_FROM_WIN32(GetLastError());
    FreeLibrary(module);
    return Guarded([&] { return MakeObject<ProfileManager>().QueryInterface(out); });
}
