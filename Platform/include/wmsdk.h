// The Windows Media Format runtime and its ASF writer, as far as they are used. Slots count the three methods of
// IUnknown as 0 to 2.
#pragma once

#include <KavoSlot.h>
#include <dshow.h>

using WM_MEDIA_TYPE = AM_MEDIA_TYPE;
inline constexpr GUID WMMEDIATYPE_Video = MEDIATYPE_Video;
inline constexpr GUID WMMEDIATYPE_Audio = MEDIATYPE_Audio;
inline constexpr GUID WMMEDIASUBTYPE_WMV3 = "{33564D57-0000-0010-8000-00AA00389B71}"_guid;
inline constexpr GUID WMMEDIASUBTYPE_WVC1 = "{31435657-0000-0010-8000-00AA00389B71}"_guid;
inline constexpr GUID WMMEDIASUBTYPE_WMVA = "{41564D57-0000-0010-8000-00AA00389B71}"_guid;
inline constexpr GUID WMMEDIASUBTYPE_WMAudioV9 = "{00000161-0000-0010-8000-00AA00389B71}"_guid;
inline constexpr GUID WMMEDIASUBTYPE_WMAudioProfessional = "{00000162-0000-0010-8000-00AA00389B71}"_guid;
inline constexpr GUID WMMEDIASUBTYPE_WMAudioLossless = "{00000163-0000-0010-8000-00AA00389B71}"_guid;
inline constexpr GUID WMMEDIASUBTYPE_WMAudioVoice = "{0000000A-0000-0010-8000-00AA00389B71}"_guid;
// 1 byte with each picture: 0xC0 top, 0xA0 bottom field first.
inline constexpr GUID WM_SampleExtensionGUID_ContentType = "{D590DC20-07BC-436C-9CF7-F3BBFBF1A4DC}"_guid;

enum WMT_VERSION : DWORD
{
    WMT_VER_9_0 = 0x00090000,
};
enum WMT_STATUS : DWORD
{
    WMT_ERROR = 0,
};
enum WMT_ATTR_DATATYPE : DWORD
{
    WMT_TYPE_DWORD = 0,
    WMT_TYPE_STRING = 1, // UTF-16 with its terminator
    WMT_TYPE_BINARY = 2,
    WMT_TYPE_BOOL = 3, // 4 bytes
    WMT_TYPE_QWORD = 4,
    WMT_TYPE_WORD = 5,
    WMT_TYPE_GUID = 6,
};

// Enumeration settings of codecs; the first two are stream properties too.
inline constexpr wchar_t g_wszVBREnabled[] = L"_VBRENABLED";
inline constexpr wchar_t g_wszNumPasses[] = L"_PASSESUSED";
// Properties of codecs.
inline constexpr wchar_t g_wszIsVBRSupported[] = L"_ISVBRSUPPORTED";
inline constexpr wchar_t g_wszComplexityLive[] = L"_COMPLEXITYEXLIVE";
// Properties of streams.
inline constexpr wchar_t g_wszVBRQuality[] = L"_VBRQUALITY";
inline constexpr wchar_t g_wszVBRBitrateMax[] = L"_RMAX";
inline constexpr wchar_t g_wszVBRBufferWindowMax[] = L"_BMAX";
inline constexpr wchar_t g_wszComplexity[] = L"_COMPLEXITYEX";
inline constexpr wchar_t g_wszDecoderComplexityRequested[] = L"_DECODERCOMPLEXITYPROFILE";
// Input settings of the writer.
inline constexpr wchar_t g_wszInterlacedCoding[] = L"InterlacedCoding";

// The codec doesn't have the enumeration setting.
inline constexpr HRESULT NS_E_INVALID_CODEC_SETTING = MakeHResult(0xC00D0BCD);

// -------------------------------------------------------------------------------------------------- streams, profiles
struct IWMStreamConfig : IUnknown
{
    static constexpr IID iid = "{B1A7C4F0-5D3E-4A57-9C86-3F0E2D7A1B01}"_guid;
    virtual HRESULT GetStreamType(GUID* type) = 0;
    virtual HRESULT GetStreamNumber(WORD* number) = 0;
    virtual HRESULT SetStreamNumber(WORD number) = 0;
    virtual HRESULT GetStreamName(WCHAR* name, WORD* length) = 0; // with the terminator; null name: only the length
    virtual HRESULT SetStreamName(LPCWSTR name) = 0;
    virtual HRESULT GetConnectionName(WCHAR* name, WORD* length) = 0;
    virtual HRESULT SetConnectionName(LPCWSTR name) = 0;
    virtual HRESULT GetBitrate(DWORD* bitrate) = 0;
    virtual HRESULT SetBitrate(DWORD bitrate) = 0;
    virtual HRESULT GetBufferWindow(DWORD* milliseconds) = 0;
    virtual HRESULT SetBufferWindow(DWORD milliseconds) = 0;
};
struct IWMStreamConfig2 : IWMStreamConfig
{
    static constexpr IID iid = "{B1A7C4F0-5D3E-4A57-9C86-3F0E2D7A1B02}"_guid;
    KAVO_SLOT(14)
    KAVO_SLOT(15)
    virtual HRESULT AddDataUnitExtension(GUID id, WORD size, BYTE* systemInfo, DWORD systemInfoSize) = 0;
    virtual HRESULT GetDataUnitExtensionCount(WORD* count) = 0;
    virtual HRESULT GetDataUnitExtension(WORD index, GUID* id, WORD* size, BYTE* systemInfo, DWORD* systemInfoSize) = 0;
    virtual HRESULT RemoveAllDataUnitExtensions() = 0;
};
struct IWMMediaProps : IUnknown
{
    static constexpr IID iid = "{B1A7C4F0-5D3E-4A57-9C86-3F0E2D7A1B03}"_guid;
    virtual HRESULT GetType(GUID* type) = 0;
    // The type with its format block behind it; null type: only the size.
    virtual HRESULT GetMediaType(WM_MEDIA_TYPE* type, DWORD* size) = 0;
    virtual HRESULT SetMediaType(WM_MEDIA_TYPE* type) = 0;
};
struct IWMVideoMediaProps : IWMMediaProps
{
    static constexpr IID iid = "{B1A7C4F0-5D3E-4A57-9C86-3F0E2D7A1B04}"_guid;
    virtual HRESULT GetMaxKeyFrameSpacing(LONGLONG* time) = 0; // 100 ns
    virtual HRESULT SetMaxKeyFrameSpacing(LONGLONG time) = 0;
    virtual HRESULT GetQuality(DWORD* quality) = 0; // 0 to 100
    virtual HRESULT SetQuality(DWORD quality) = 0;
};
struct IWMPropertyVault : IUnknown
{
    static constexpr IID iid = "{B1A7C4F0-5D3E-4A57-9C86-3F0E2D7A1B05}"_guid;
    virtual HRESULT GetPropertyCount(DWORD* count) = 0;
    virtual HRESULT GetPropertyByName(LPCWSTR name, WMT_ATTR_DATATYPE* type, BYTE* value, DWORD* size) = 0;
    virtual HRESULT SetProperty(LPCWSTR name, WMT_ATTR_DATATYPE type, BYTE* value, DWORD size) = 0;
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    virtual HRESULT Clear() = 0;
};
struct IWMProfile : IUnknown
{
    static constexpr IID iid = "{B1A7C4F0-5D3E-4A57-9C86-3F0E2D7A1B06}"_guid;
    virtual HRESULT GetVersion(WMT_VERSION* version) = 0;
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    virtual HRESULT GetStreamCount(DWORD* count) = 0;
    virtual HRESULT GetStream(DWORD index, IWMStreamConfig** out) = 0;
    KAVO_SLOT(10)
    KAVO_SLOT(11)
    KAVO_SLOT(12)
    virtual HRESULT AddStream(IWMStreamConfig* stream) = 0; // each with its own number
    KAVO_SLOT(14)
    KAVO_SLOT(15)
    KAVO_SLOT(16)
    KAVO_SLOT(17)
    KAVO_SLOT(18)
    KAVO_SLOT(19)
    KAVO_SLOT(20)
};

// ------------------------------------------------------------------------------------------------------------- codecs
struct IWMCodecInfo : IUnknown
{
    static constexpr IID iid = "{B1A7C4F0-5D3E-4A57-9C86-3F0E2D7A1B07}"_guid;
    virtual HRESULT GetCodecInfoCount(REFGUID type, DWORD* count) = 0;
    virtual HRESULT GetCodecFormatCount(REFGUID type, DWORD codec, DWORD* count) = 0;
    virtual HRESULT GetCodecFormat(REFGUID type, DWORD codec, DWORD format, IWMStreamConfig** out) = 0;
};
struct IWMCodecInfo2 : IWMCodecInfo
{
    static constexpr IID iid = "{B1A7C4F0-5D3E-4A57-9C86-3F0E2D7A1B08}"_guid;
    // Lengths in characters, with the terminator; null text: only the length.
    virtual HRESULT GetCodecName(REFGUID type, DWORD codec, WCHAR* name, DWORD* length) = 0;
    virtual HRESULT GetCodecFormatDesc(REFGUID type, DWORD codec, DWORD format, IWMStreamConfig** out,
                                       WCHAR* description, DWORD* length) = 0;
};
struct IWMCodecInfo3 : IWMCodecInfo2
{
    static constexpr IID iid = "{B1A7C4F0-5D3E-4A57-9C86-3F0E2D7A1B09}"_guid;
    KAVO_SLOT(8)
    virtual HRESULT GetCodecProp(REFGUID type, DWORD codec, LPCWSTR name, WMT_ATTR_DATATYPE* datatype, BYTE* value,
                                 DWORD* size) = 0;
    // A setting stays with the codec and shapes the formats that are listed from then on.
    virtual HRESULT SetCodecEnumerationSetting(REFGUID type, DWORD codec, LPCWSTR name, WMT_ATTR_DATATYPE datatype,
                                               const BYTE* value, DWORD size) = 0;
    KAVO_SLOT(11)
};
struct IWMProfileManager : IUnknown // also IWMCodecInfo3
{
    static constexpr IID iid = "{B1A7C4F0-5D3E-4A57-9C86-3F0E2D7A1B0A}"_guid;
    virtual HRESULT CreateEmptyProfile(WMT_VERSION version, IWMProfile** out) = 0;
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    KAVO_SLOT(8)
};

// Fails when "wmvcore.dll" can't be loaded.
HRESULT WMCreateProfileManager(IWMProfileManager** out);

// ------------------------------------------------------------------------------------------------------------ buffers
struct INSSBuffer : IUnknown
{
    static constexpr IID iid = "{E1CD3524-03D7-11D2-9EED-006097D2D7CF}"_guid;
    virtual HRESULT GetLength(DWORD* length) = 0;
    virtual HRESULT SetLength(DWORD length) = 0;
    virtual HRESULT GetMaxLength(DWORD* length) = 0;
    virtual HRESULT GetBuffer(BYTE** buffer) = 0;
    virtual HRESULT GetBufferAndLength(BYTE** buffer, DWORD* length) = 0;
};
struct INSSBuffer2 : INSSBuffer
{
    static constexpr IID iid = "{B1A7C4F0-5D3E-4A57-9C86-3F0E2D7A1B0B}"_guid;
    KAVO_SLOT(8)
    KAVO_SLOT(9)
};
struct INSSBuffer3 : INSSBuffer2
{
    static constexpr IID iid = "{B1A7C4F0-5D3E-4A57-9C86-3F0E2D7A1B0C}"_guid;
    virtual HRESULT SetProperty(GUID id, void* value, DWORD size) = 0;
    virtual HRESULT GetProperty(GUID id, void* value, DWORD* size) = 0;
};

// ------------------------------------------------------------------------------------------------------------- writer
struct IWMStatusCallback : IUnknown
{
    static constexpr IID iid = "{B1A7C4F0-5D3E-4A57-9C86-3F0E2D7A1B0D}"_guid;
    virtual HRESULT OnStatus(WMT_STATUS status, HRESULT hr, WMT_ATTR_DATATYPE type, BYTE* value, void* context) = 0;
};
struct IWMRegisterCallback : IUnknown // on each sink
{
    static constexpr IID iid = "{CF4B1F99-4DE2-4E49-A363-252740D99BC1}"_guid;
    virtual HRESULT Advise(IWMStatusCallback* callback, void* context) = 0;
    virtual HRESULT Unadvise(IWMStatusCallback* callback, void* context) = 0;
};
struct IWMWriterSink : IUnknown
{
    static constexpr IID iid = "{96406BE4-2B2B-11D3-B36B-00C04F6108FF}"_guid;
    virtual HRESULT OnHeader(INSSBuffer* header) = 0;
    virtual HRESULT IsRealTime(BOOL* realTime) = 0;
    virtual HRESULT AllocateDataUnit(DWORD size, INSSBuffer** out) = 0;
    virtual HRESULT OnDataUnit(INSSBuffer* dataUnit) = 0;
    virtual HRESULT OnEndWriting() = 0;
};
struct IWMWriterFileSink : IWMWriterSink
{
    static constexpr IID iid = "{B1A7C4F0-5D3E-4A57-9C86-3F0E2D7A1B0E}"_guid;
    virtual HRESULT Open(const WCHAR* path) = 0;
};
// A sink that writes what it gets into a file: data units one after the other, and each header over the one before.
HRESULT WMCreateWriterFileSink(IWMWriterFileSink** out);
struct IWMWriterAdvanced : IUnknown
{
    static constexpr IID iid = "{B1A7C4F0-5D3E-4A57-9C86-3F0E2D7A1B0F}"_guid;
    virtual HRESULT GetSinkCount(DWORD* count) = 0;
    virtual HRESULT GetSink(DWORD index, IWMWriterSink** out) = 0;
    virtual HRESULT AddSink(IWMWriterSink* sink) = 0;
    virtual HRESULT RemoveSink(IWMWriterSink* sink) = 0;
    KAVO_SLOT(7)
    virtual HRESULT SetLiveSource(BOOL live) = 0;
    KAVO_SLOT(9)
    KAVO_SLOT(10)
    KAVO_SLOT(11)
    KAVO_SLOT(12)
    KAVO_SLOT(13)
};
struct IWMWriterAdvanced2 : IWMWriterAdvanced
{
    static constexpr IID iid = "{962DC1EC-C046-4DB8-9CC7-26CEAE500817}"_guid;
    KAVO_SLOT(14)
    virtual HRESULT SetInputSetting(DWORD input, LPCWSTR name, WMT_ATTR_DATATYPE type, const BYTE* value,
                                    WORD size) = 0;
};

inline constexpr CLSID CLSID_WMAsfWriter = "{7C23220E-55BB-11D3-8B16-00C04FB6BD3D}"_guid;
struct IConfigAsfWriter : IUnknown // its presence marks an ASF writer
{
    static constexpr IID iid = "{45086030-F7E4-486A-B504-826BB5792A3B}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    virtual HRESULT ConfigureFilterUsingProfile(IWMProfile* profile) = 0;
    virtual HRESULT GetCurrentProfile(IWMProfile** out) = 0;
    virtual HRESULT SetIndexMode(BOOL index) = 0;
    virtual HRESULT GetIndexMode(BOOL* index) = 0;
};
#define AM_CONFIGASFWRITER_PARAM_MULTIPASS 2
struct IConfigAsfWriter2 : IConfigAsfWriter
{
    static constexpr IID iid = "{7989CCAA-53F0-44F0-884A-F3B03F6AE066}"_guid;
    virtual HRESULT StreamNumFromPin(IPin* pin, WORD* number) = 0;
    virtual HRESULT SetParam(DWORD parameter, DWORD value, DWORD second) = 0;
    virtual HRESULT GetParam(DWORD parameter, DWORD* value, DWORD* second) = 0; // second may be null
    virtual HRESULT ResetMultiPassState() = 0;
};
struct IAMWMBufferPassCallback : IUnknown
{
    static constexpr IID iid = "{B1A7C4F0-5D3E-4A57-9C86-3F0E2D7A1B10}"_guid;
    virtual HRESULT Notify(INSSBuffer3* buffer, IPin* pin, REFERENCE_TIME* start, REFERENCE_TIME* end) = 0;
};
struct IAMWMBufferPass : IUnknown // on the writer's video input
{
    static constexpr IID iid = "{6DD816D7-E740-4123-9E24-2444412644D8}"_guid;
    virtual HRESULT SetNotify(IAMWMBufferPassCallback* callback) = 0; // for each picture before it is compressed
};
