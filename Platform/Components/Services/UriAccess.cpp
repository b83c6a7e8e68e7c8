// URI access: sources and targets by path or URI, as streams and by what is in them; folders and virtual folders.
#include "FileProperties.h"
#include "NetworkStream.h"
#include "Tags.h"

#include "DirectShow/Objects.h"
#include "Windows/Paths.h"

#include <ClassTable.h>

namespace Services
{
namespace
{
// The path of what lies in the file system; empty for network addresses.
HRESULT GetLocalPath(const std::wstring& uri, std::wstring* path)
{
    // Cleared first, so a refused empty text leaves no old path behind.
    path->clear();
    if (uri.empty())
        return E_INVALIDARG;
    // A network address is no error: it gives S_OK with an empty path, and each caller decides
    // what that means. UriObject then turns to the network source, while Folder fails.
    if (IsNetworkAddress(uri))
        return S_OK;
    return ResolveFileUrl(uri, path);
}

// Declared ahead because UriObject and the folders open further objects through it, while its
// definition needs those classes complete.
HRESULT OpenUri(const std::wstring& uri, BSTR accessor, VARIANT* out);

// ------------------------------------------------------------------------------------------------- files, addresses
// Nothing is opened before it is asked for: a target doesn't exist yet.
class UriObject : public CComObjectRoot,
                  public IKMDSCreateStream2,
                  public IKMDSGetObjectMediaType,
                  public IKMDSGetObjectMetaDataSimple,
                  public IKMDSGetObjectMetaData,
                  public IKMDSGetParentInfoForUri,
                  public IKMDSSourceInfo,
                  public IKMDSVirtualDirectoryItem
{
public:
    // IKMDSCreateStream is listed beside IKMDSCreateStream2 because QueryInterface finds only the
    // interfaces named in the map, not their bases.
    BEGIN_COM_MAP(UriObject)
    COM_INTERFACE_ENTRY(IKMDSCreateStream2)
    COM_INTERFACE_ENTRY(IKMDSCreateStream)
    COM_INTERFACE_ENTRY(IKMDSGetObjectMediaType)
    COM_INTERFACE_ENTRY(IKMDSGetObjectMetaDataSimple)
    COM_INTERFACE_ENTRY(IKMDSGetObjectMetaData)
    COM_INTERFACE_ENTRY(IKMDSGetParentInfoForUri)
    COM_INTERFACE_ENTRY(IKMDSSourceInfo)
    COM_INTERFACE_ENTRY(IKMDSVirtualDirectoryItem)
    END_COM_MAP()

    HRESULT Open(const std::wstring& text)
    {
        // Kept as it was given, not resolved: GetUri hands it out again, and a virtual folder
        // stores that text to open the entry later.
        uri = text;
        if (IsNetworkAddress(text))
            m_network = NetworkSource::Get(text);
        return GetLocalPath(text, &path);
    }

    HRESULT CreateStream(IStream** out) override
    {
        // Plain reading shuts nobody out: others may read and write the file meanwhile.
        return CreateStreamEx(StreamAccessModeRead, StreamShareModeRead | StreamShareModeWrite, out);
    }
    HRESULT CreateStreamEx2(LONG, IStream** out) override { return CreateStream(out); }
    HRESULT CreateStreamEx(LONG access, LONG share, IStream** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        // Indexed by access - 1. Both writing modes carry STGM_CREATE, so opening a file that
        // exists with access 2 or 3 replaces its content.
        constexpr DWORD accessModes[] = {STGM_READ, STGM_CREATE | STGM_WRITE, STGM_CREATE | STGM_READWRITE};
        // Indexed by the share bits, which say what others may do, while the STGM names say what
        // they may not. Share 1 lets others read and so becomes STGM_SHARE_DENY_WRITE; 0 becomes
        // exclusive.
        constexpr DWORD shareModes[] = {STGM_SHARE_EXCLUSIVE, STGM_SHARE_DENY_WRITE, STGM_SHARE_DENY_READ,
                                        STGM_SHARE_DENY_NONE};
        // The range check has to come before the tables are indexed. Access runs from 1 to 3,
        // share from 0 to 3.
        if (access < 1 || access > 3 || share < 0 || share > 3)
            return E_INVALIDARG;
        // An empty path marks a network address. It can only be read, and the share mode plays no
        // part there.
        if (path.empty())
            return access == StreamAccessModeRead ? m_network->Open(out) : STG_E_ACCESSDENIED;
        return SHCreateStreamOnFileW(path.c_str(), accessModes[access - 1] | shareModes[share], out);
    }

    HRESULT GetObjectMediaType(LONG, BSTR* text) override
    {
        if (!text)
            return E_POINTER;
        *text = nullptr;
        // Each call opens a stream of its own and drops it at the end, so no file stays open
        // between calls.
        return Guarded([&] {
            CComPtr<IStream> stream;
            Media::MediaFacts facts;
            HRESULT hr = CreateStream(&stream);
            if (SUCCEEDED(hr))
                hr = Media::ProbeStream(stream, &facts);
            // Detach hands the string to the caller, who has to free it. On failure the text stays
            // null.
            if (SUCCEEDED(hr))
                *text = CComBSTR(Media::GetMediaTypeText(facts)).Detach();
            return hr;
        });
    }
    HRESULT GetObjectMetaData(LONG, IKMDSObjectMetaData** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            CComPtr<IStream> stream;
            Media::MediaFacts facts;
            HRESULT hr = CreateStream(&stream);
            if (SUCCEEDED(hr))
                hr = ReadFacts(stream, &facts);
            return FAILED(hr) ? hr : CreateObjectMetaData(facts, out);
        });
    }
    HRESULT GetObjectMetaData(LONG mode, IKMCFConstStringList*, IKMDSObjectMetaData** out) override
    {
        // The list of names is ignored: the caller gets the same full set of tags as from the
        // other overload.
        return GetObjectMetaData(mode, out);
    }

    HRESULT GetParentDirectory(IKMDSDirectory** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            const std::wstring full = GetFullPathName(path);
            CComVariant folder;
            // Cutting behind the last separator keeps it: "/music/a.mp3" gives "/music/". The path
            // is made absolute first, since a bare "a.mp3" would leave an empty text, which is
            // refused.
            const HRESULT hr =
                OpenUri(full.substr(0, full.rfind(L'/') + 1), CComBSTR(KMDS_ACCESSOR_DIRECTORY), &folder);
            // The variant releases its reference when it goes out of scope; QueryInterface gives
            // the caller one of their own.
            return FAILED(hr) ? hr : folder.punkVal->QueryInterface(out);
        });
    }
    HRESULT GetEntryId(BSTR* id) override
    {
        // The last part of the path, "a.mp3" for "/music/a.mp3". The parent folder's OpenEntryAs
        // takes the same name to open the file again.
        return id ? Guarded([&] { return CComBSTR(PathFindFileNameW(path.c_str())).CopyTo(id); }) : E_POINTER;
    }

    HRESULT GetUri(BSTR* out) override
    {
        return out ? Guarded([&] { return CComBSTR(uri).CopyTo(out); }) : E_POINTER;
    }

    std::wstring uri, path;

private:
    // Set by Open for network addresses only. CreateStreamEx relies on it whenever the path is
    // empty, so Open has to come first.
    std::shared_ptr<NetworkSource> m_network;
};

// --------------------------------------------------------------------------------------------------------- folders
class Folder : public CComObjectRoot, public IKMDSDirectory
{
public:
    BEGIN_COM_MAP(Folder)
    COM_INTERFACE_ENTRY(IKMDSDirectory)
    END_COM_MAP()

    HRESULT Open(const std::wstring& text)
    {
        HRESULT hr = GetLocalPath(text, &path);
        // A network address fails here too, as its empty path is no directory.
        if (SUCCEEDED(hr) && !PathIsDirectoryW(path.c_str()))
            hr = HRESULT_FROM_WIN32(ERROR_PATH_NOT_FOUND);
        // OpenEntryAs appends the entry's name directly, so the separator must be there: "/music"
        // becomes "/music/", and "a.mp3" in it "/music/a.mp3".
        if (SUCCEEDED(hr) && !path.ends_with(L'/'))
            path += L'/';
        return hr;
    }
    // The entry without a name is the folder itself.
    HRESULT OpenEntryAs(BSTR entry, BSTR accessor, VARIANT* out) override
    {
        return Guarded([&] {
            const std::wstring name = CComBSTR(entry).Text();
            return name.find(L'/') != name.npos ? E_INVALIDARG : OpenUri(path + name, accessor, out);
        });
    }

    std::wstring path; // with a separator at the end
};

// A folder that exists only in memory: it maps ids to URIs. The items aren't kept, just their
// URIs, and each OpenEntryAs opens the URI anew.
class VirtualFolder : public CComObjectRoot, public IKMDSVirtualDirectory, public IKMDSDirectory
{
public:
    BEGIN_COM_MAP(VirtualFolder)
    COM_INTERFACE_ENTRY(IKMDSVirtualDirectory)
    COM_INTERFACE_ENTRY(IKMDSDirectory)
    END_COM_MAP()

    HRESULT AppendChildWithId(IKMDSVirtualDirectoryItem* item, BSTR id, BSTR) override
    {
        return Guarded([&] {
            // Only items that can tell their URI are accepted; the others give E_INVALIDARG and
            // nothing is added.
            const CComQIPtr<IKMDSSourceInfo> source(item);
            CComBSTR uri;
            // Asked before the lock is taken, so that no code of a foreign item runs while the
            // list is locked.
            const HRESULT hr = source ? source->GetUri(&uri) : E_INVALIDARG;
            const ObjectLock lock(this);
            if (SUCCEEDED(hr))
                m_uris.Set(CComBSTR(id).Text(), uri.Text());
            return hr;
        });
    }
    HRESULT OpenEntryAs(BSTR entry, BSTR accessor, VARIANT* out) override
    {
        return Guarded([&] {
            std::wstring uri;
            {
                const ObjectLock lock(this);
                const std::wstring* const found = m_uris.Find(CComBSTR(entry).Text());
                if (!found)
                    return HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND);
                // Found points into the list, which another thread may change once the lock is
                // gone. The copy lets OpenUri run without the lock.
                uri = *found;
            }
            return OpenUri(uri, accessor, out);
        });
    }

private:
    NamedValues<std::wstring> m_uris; // by id
};

class VirtualFolderFactory : public CComObjectRoot, public IKMDSVirtualDirectoryFactory
{
public:
    BEGIN_COM_MAP(VirtualFolderFactory)
    COM_INTERFACE_ENTRY(IKMDSVirtualDirectoryFactory)
    END_COM_MAP()

    HRESULT CreateVirtualDirectoryItemFromUri(BSTR uri, IKMDSVirtualDirectoryItem** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            const auto item = MakeObject<UriObject>();
            const HRESULT hr = item->Open(CComBSTR(uri).Text());
            return FAILED(hr) ? hr : item.QueryInterface(out);
        });
    }
    HRESULT CreateVirtualDirectory(IKMDSVirtualDirectory** out) override
    {
        return CreateComponent<VirtualFolder>(nullptr, IKMDSVirtualDirectory::iid, reinterpret_cast<void**>(out));
    }
};

// --------------------------------------------------------------------------------------------------------- opening
template <class T> HRESULT OpenAs(const std::wstring& uri, VARIANT* out)
{
    // T needs an Open that takes the URI. An object whose Open fails is dropped here, and the
    // variant stays empty.
    const auto object = MakeObject<T>();
    const HRESULT hr = object->Open(uri);
    return FAILED(hr) ? hr : CComVariant(object->GetUnknown()).Detach(out);
}

// The accessor, compared as text, chooses the class that serves the URI. The variant receives the
// object's IUnknown, and the caller queries it for the interface wanted.
HRESULT OpenUri(const std::wstring& uri, BSTR accessor, VARIANT* out)
{
    if (!out)
        return E_POINTER;
    // Initialised without freeing what it held, so callers must not pass a variant that still owns
    // something. Every failure below leaves it VT_EMPTY.
    VariantInit(out);
    const std::wstring name = CComBSTR(accessor).Text();
    if (name == KMDS_ACCESSOR_DIRECTORY)
        return OpenAs<Folder>(uri, out);
    // Must stand before the loop, which would accept this accessor for network addresses as well.
    if (name == KMDS_ACCESSOR_GET_PARENT_INFO && IsNetworkAddress(uri))
        return HRESULT_FROM_WIN32(ERROR_PATH_NOT_FOUND); // it lies in no folder
    // One class implements all of these, so an object opened for one accessor can be queried for
    // the others' interfaces too.
    for (const wchar_t* known :
         {KMDS_ACCESSOR_CREATE_STREAM, KMDS_ACCESSOR_GET_OBJECT_MEDIA_TYPE, KMDS_ACCESSOR_GET_OBJECT_META_DATA,
          KMDS_ACCESSOR_GET_PARENT_INFO, KMDS_ACCESSOR_SOURCE_INFO})
    {
        if (name == known)
            return OpenAs<UriObject>(uri, out);
    }
    return E_INVALIDARG;
}

class UriAccessFactory : public CComObjectRoot, public IKMDSUriAccessFactory
{
public:
    BEGIN_COM_MAP(UriAccessFactory)
    COM_INTERFACE_ENTRY(IKMDSUriAccessFactory)
    END_COM_MAP()

    HRESULT OpenUriAs(BSTR uri, BSTR accessor, VARIANT* out) override
    {
        return Guarded([&] { return OpenUri(CComBSTR(uri).Text(), accessor, out); });
    }
};

// Only the two factories are registered by CLSID; files and folders are reached through their
// methods.
const ClassRegistration registration({
    {CLSID_KMDSUriAccessFactory, CreateComponent<UriAccessFactory>, L"KMDSUriAccessFactory"},
    {CLSID_KMDSVirtualDirectoryFactory, CreateComponent<VirtualFolderFactory>, L"KMDSVirtualDirectoryFactory"},
});
} // namespace
} // namespace Services
