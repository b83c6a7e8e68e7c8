// The CD-rip component: a disc's contents and blocks behind the interfaces that the engine reads them through.
#include "Components/Discs/AudioCd/CompactDisc.h"
#include "DirectShow/Objects.h"
#include "Windows/Paths.h"

#include <ClassTable.h>
#include <KavoDiscFiles.h>
#include <KavoDiscs.h>

#include <algorithm>
#include <filesystem>

namespace AudioCd
{
namespace
{
constexpr wchar_t DataTrack[] = L"KMCdRip.TrackType.DataTrack";

// Given nullptr as the value, it both tests and clears an out pointer, so that later failures
// leave it null.
template <class T> HRESULT Give(T value, T* out)
{
    if (!out)
        return E_POINTER;
    *out = value;
    return S_OK;
}

// Empty texts are left out.
HRESULT MakeMetaData(const CdText& text, const CdText& disc, LONG trackNumber, LONG blocks, IKMCFPropertyView** out)
{
    if (FAILED(Give<IKMCFPropertyView*>(nullptr, out)))
        return E_POINTER;
    return Guarded([&] {
        CComPtr<IKMCFPropertyCollection> values;
        HRESULT hr = values.CoCreateInstance(CLSID_KMCFPropertyCollection);
        // Once an Add has failed, hr keeps that failure and the adds after it do nothing. Length
        // is tested for strings alone, so a duration of 0 still goes in.
        const auto add = [&](const std::wstring& name, const CComVariant& value) {
            if (SUCCEEDED(hr) && (value.vt != VT_BSTR || SysStringLen(value.bstrVal)))
                hr = values->Add(CComBSTR(L"KMCdRip.MetaData." + name), value);
        };
        add(L"Title", text.title.c_str());
        // A track without a performer of its own takes the disc's.
        add(L"Artist", (text.performer.empty() ? disc : text).performer.c_str());
        add(L"Album", disc.title.c_str());
        add(L"Composer", text.composer.c_str());
        add(L"Genre", text.genre.c_str());
        // Whole seconds, rounded down: 13574 blocks / 75 give 180.
        add(L"Duration", blocks / BlocksPerSecond);
        // 0 stands for the disc as a whole, as GetDiscMetaData passes it.
        if (trackNumber)
            add(L"TrackNumber", trackNumber);
        return FAILED(hr) ? hr : values->GetView(out);
    });
}

class TrackInfo : public CComObjectRootEx<CComMultiThreadModel>, public IKMCdRipTrackInfo
{
public:
    BEGIN_COM_MAP(TrackInfo)
    COM_INTERFACE_ENTRY(IKMCdRipTrackInfo)
    END_COM_MAP()

    HRESULT GetTrackType(BSTR* type) override
    {
        return Guarded([&] { return CComBSTR(track.isAudio ? KMCDRIP_TRACKTYPE_AUDIOTRACK : DataTrack).CopyTo(type); });
    }
    HRESULT GetTrackMetaData(IKMCFPropertyView** metaData) override
    {
        return MakeMetaData(track.text, discText, track.number, track.end - track.first, metaData);
    }
    HRESULT GetFirstBlock(LONG* block) override { return Give(track.first, block); }
    HRESULT GetTrackLength(LONG* blocks) override { return Give(track.end - track.first, blocks); }
    HRESULT GetBlockSize(LONG* bytes) override { return Give(track.isAudio ? BlockSize : 2048, bytes); }

    // Copies, so this object doesn't need the disc to stay open.
    Track track;
    CdText discText;
};

// GetDiscInfo and GetBlockAccess hand out further interfaces of this same object, so they share
// one disc and one lifetime.
class DiscAccess : public CComObjectRootEx<CComMultiThreadModel>,
                   public IKMCdRipDiscAccess,
                   public IKMCdRipDiscInfo,
                   public IKMCdRipBlockAccess,
                   public IKMDiscFiles
{
public:
    BEGIN_COM_MAP(DiscAccess)
    COM_INTERFACE_ENTRY(IKMCdRipDiscAccess)
    COM_INTERFACE_ENTRY(IKMCdRipDiscInfo)
    COM_INTERFACE_ENTRY(IKMCdRipBlockAccess)
    COM_INTERFACE_ENTRY(IKMDiscFiles)
    END_COM_MAP()

    HRESULT GetDiscInfo(IKMCdRipDiscInfo** out) override { return HandOut(out); }
    HRESULT GetBlockAccess(IKMCdRipBlockAccess** out) override { return HandOut(out); }

    HRESULT GetDiscMetaData(IKMCFPropertyView** metaData) override
    {
        LONG blocks = 0;
        for (const Track& track : disc->tracks)
            blocks += track.isAudio ? track.end - track.first : 0;
        return MakeMetaData(disc->text, disc->text, 0, blocks, metaData);
    }
    HRESULT GetTrackCount(LONG* count) override { return Give(static_cast<LONG>(disc->tracks.size()), count); }
    HRESULT GetTrackInfo(LONG index, IKMCdRipTrackInfo** out) override
    {
        if (FAILED(Give<IKMCdRipTrackInfo*>(nullptr, out)))
            return E_POINTER;
        if (index < 0 || index >= std::ssize(disc->tracks))
            return E_INVALIDARG;
        return Guarded([&] {
            const auto info = MakeObject<TrackInfo>();
            info->track = disc->tracks[index];
            info->discText = disc->text;
            return info.QueryInterface(out);
        });
    }

    HRESULT ReadBlocks(ULONG first, ULONG count, ULONG bufferSize, BYTE* buffer, ULONG* bytesRead, ULONG) override
    {
        if (FAILED(Give<ULONG>(0, bytesRead)) || !buffer)
            return E_POINTER;
        // Dividing avoids the overflow that count * BlockSize could have, and keeps the product
        // below within a ULONG. A buffer of 5000 bytes holds 2 blocks, so a count of 3 is refused.
        if (count > bufferSize / BlockSize)
            return E_INVALIDARG;
        // A CompactDisc has at least one track and keeps them in block order, so the last one ends
        // the disc.
        const auto end = static_cast<ULONG>(disc->tracks.back().end);
        // Cuts the request at the disc's end; the inner min keeps the subtraction from wrapping
        // when first lies behind it. With end 1000, first 998 and count 5, 2 blocks or 4704 bytes
        // are left.
        const ULONG size = std::min(count, end - std::min(first, end)) * BlockSize;
        // A request wholly behind the end succeeds with 0 bytes.
        const HRESULT hr = size ? Guarded([&] { return disc->Read(static_cast<LONG>(first), {buffer, size}); }) : S_OK;
        return FAILED(hr) ? hr : Give(size, bytesRead);
    }

    HRESULT GetFilePath(LONG index, BSTR* path) override
    {
        // For a cue image, 0 is the sheet, and its data files follow in the order in which the
        // sheet names them.
        if (index < 0 || index >= std::ssize(disc->files))
            return E_INVALIDARG;
        return Guarded([&] { return CComBSTR(disc->files[index]).CopyTo(path); });
    }

    // Must be set before the object is handed out, for the methods use it without a test.
    std::shared_ptr<CompactDisc> disc;

private:
    template <class Interface> HRESULT HandOut(Interface** out) { return CComPtr<Interface>(this).CopyTo(out); }
};

class DiscAccessFactory : public CComObjectRoot, public IKMCdRipDiscAccessFactory
{
public:
    BEGIN_COM_MAP(DiscAccessFactory)
    COM_INTERFACE_ENTRY(IKMCdRipDiscAccessFactory)
    END_COM_MAP()

    HRESULT CreateDiscAccessFromDrive(BSTR path, LONG, IUnknown*, IKMCdRipDiscAccess** out) override
    {
        if (FAILED(Give<IKMCdRipDiscAccess*>(nullptr, out)) || !path)
            return E_POINTER;
        return Guarded([&] {
            std::wstring local;
            if (const HRESULT hr = ResolveFileUrl(path, &local); FAILED(hr))
                return hr;
            const std::string native = NativePath(local.c_str());
            std::error_code error;
            const auto access = MakeObject<DiscAccess>();
            // A path that can't be examined counts as no block device and goes to OpenImage, which
            // throws when there is no file.
            access->disc = std::filesystem::is_block_file(native, error) ? OpenDrive(native) : OpenImage(native);
            // A disc with data tracks alone is refused.
            return std::ranges::any_of(access->disc->tracks, &Track::isAudio) ? access.QueryInterface(out) : NoDisc;
        });
    }
};

const ClassRegistration registration({CLSID_KMCdRipDiscAccessFactory, CreateComponent<DiscAccessFactory>,
                                      L"KMCdRipDiscAccessFactory"});
} // namespace
} // namespace AudioCd
