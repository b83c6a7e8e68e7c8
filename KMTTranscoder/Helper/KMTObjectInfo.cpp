/*
 * Gathers what is known of a source into one object: its URI, a way to open streams, metadata,
 * media type and flags. CreateObjectInfoFromSource first stores what the caller passes, then fills
 * gaps through URI accessors or the caller's stream, and hands the object out last. The metadata
 * has to be settled before the media type, which may be derived from it. Apart from these fixed
 * fields, the object keeps named extension values that callers can set, list and remove.
 */
#include "KMTTranscoder/Helper/KMTObjectInfo.h"

#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"
#include "Runtime/ObjectMediaType.h"

#include <comutils.h>

#include <map>
#include <string>
#include <vector>

// Filled before anyone else sees it and only read afterwards, so no method takes a lock.
class CKMTObjectInfo : public CComObjectRootEx<CComMultiThreadModel>,
                       public IKMRTTObjectInfo,
                       public IKMRTTObjectInfoExtension
{
public:
    // ATL takes the object's IUnknown from the first entry, so that has to remain a real interface
    // of the class.
    BEGIN_COM_MAP(CKMTObjectInfo)
    COM_INTERFACE_ENTRY(IKMRTTObjectInfo)
    COM_INTERFACE_ENTRY(IKMRTTObjectInfoExtension)
    END_COM_MAP()

    HRESULT get_SourceUri(BSTR* pUri) override { return m_bstrSourceUri.CopyTo(pUri); }
    // A missing object is no error here: the result is S_OK with a null pointer, so callers have
    // to test the pointer too. One that exists gets a reference that the caller releases.
    HRESULT get_CreateStream(IKMDSCreateStream** ppCreateStream) override
    {
        return m_pCreateStream.CopyTo(ppCreateStream);
    }
    HRESULT get_ObjectMetaData(IKMDSObjectMetaData** ppMetaData) override
    {
        return m_pObjectMetaData.CopyTo(ppMetaData);
    }
    HRESULT get_MediaType(BSTR* pMediaType) override { return m_bstrMediaType.CopyTo(pMediaType); }
    HRESULT get_SourceFlags(LONG* pFlags) override;

    HRESULT SetExtension(BSTR name, VARIANT* pValue) override;
    HRESULT GetExtensionCount(LONG* pCount) override;
    HRESULT GetExtensionName(LONG index, BSTR* pName) override;
    HRESULT GetExtension(BSTR name, VARIANT* pValue) override;
    HRESULT RemoveExtension(BSTR name) override;
    HRESULT RemoveAllExtensions() override;

    // Public because CreateObjectInfoFromSource and ReadMediaType write these fields directly; the
    // interface offers no setters for them.
    CComBSTR m_bstrSourceUri;
    CComPtr<IKMDSCreateStream> m_pCreateStream;
    CComPtr<IKMDSObjectMetaData> m_pObjectMetaData;
    CComBSTR m_bstrMediaType;
    LONG m_lSourceFlags = 0;

private:
    // Holds the same names as the map, each once. The map sorts by name, so this list is what
    // gives an index its meaning; whoever changes one has to change the other.
    std::vector<std::wstring> m_extensionNames; // in the order they were set
    std::map<std::wstring, CComVariant> m_extensions;
};

HRESULT CKMTObjectInfo::get_SourceFlags(LONG* pFlags)
{
    KM_OUT(pFlags);
    *pFlags = m_lSourceFlags;
    return S_OK;
}

HRESULT CKMTObjectInfo::SetExtension(BSTR name, VARIANT* pValue)
try
{
    if (IsEmptyString(name))
        return E_INVALIDARG;
    if (!pValue)
        return E_POINTER;
    // Copied before the old entry goes, so a copy that throws leaves the earlier value in place.
    CComVariant value(*pValue);
    // Setting a name again moves it to the end instead of listing it twice: A, B, A leaves B, A
    // and a count of 2.
    RemoveExtension(name);
    m_extensionNames.emplace_back(name);
    m_extensions[name] = std::move(value);
    return S_OK;
}
KM_END_METHOD

HRESULT CKMTObjectInfo::GetExtensionCount(LONG* pCount)
{
    KM_OUT(pCount);
    *pCount = static_cast<LONG>(m_extensionNames.size());
    return S_OK;
}

HRESULT CKMTObjectInfo::GetExtensionName(LONG index, BSTR* pName)
try
{
    KM_OUT(pName);
    // Indexes aren't stable: removing a name moves the later ones down by one, so a loop that
    // removes by index should run from the last to the first.
    if (index < 0 || static_cast<size_t>(index) >= m_extensionNames.size())
        return E_INVALIDARG;
    return CComBSTR(m_extensionNames[index]).CopyTo(pName);
}
KM_END_METHOD

HRESULT CKMTObjectInfo::GetExtension(BSTR name, VARIANT* pValue)
try
{
    if (!pValue)
        return E_POINTER;
    // VariantCopy clears its target first, so the target must be a valid variant by then. Whatever
    // the caller had in it is not freed. An unknown or empty name gives E_INVALIDARG and leaves
    // VT_EMPTY.
    VariantInit(pValue);
    const auto found = IsEmptyString(name) ? m_extensions.end() : m_extensions.find(name);
    return found == m_extensions.end() ? E_INVALIDARG : VariantCopy(pValue, &found->second);
}
KM_END_METHOD

HRESULT CKMTObjectInfo::RemoveExtension(BSTR name)
try
{
    if (IsEmptyString(name))
        return E_INVALIDARG;
    // A name that was never set is no error; both calls then remove nothing and the result is
    // S_OK.
    std::erase(m_extensionNames, name);
    m_extensions.erase(name);
    return S_OK;
}
KM_END_METHOD

HRESULT CKMTObjectInfo::RemoveAllExtensions()
{
    m_extensionNames.clear();
    m_extensions.clear();
    return S_OK;
}

namespace
{
// Extract from the object when the stored metadata is outdated.
constexpr LONG GetMetaDataExtractFromObjectIfOutdated = 0x10;

// T must be the interface that the accessor stands for. A failed opening becomes a null pointer,
// so callers test only the result and the error code is dropped.
template <class T> CComPtr<T> OpenUriAs(IKMDSUriAccessFactory* factory, BSTR uri, const wchar_t* accessor)
{
    CComVariant object;
    CComPtr<T> result;
    if (SUCCEEDED(factory->OpenUriAs(uri, CComBSTR(accessor), &object)))
        CComUtils::CopyVariantToComPointer(&object, &result);
    return result;
}

CComPtr<IKMDSObjectMetaData> ReadMetaData(IKMDSUriAccessFactory* factory, BSTR uri)
{
    CComPtr<IKMDSObjectMetaData> metaData;
    // A source without this accessor gives null, as does a failing call; the caller can't tell the
    // two apart and treats both as no metadata.
    if (const auto access = OpenUriAs<IKMDSGetObjectMetaDataSimple>(factory, uri, KMDS_ACCESSOR_GET_OBJECT_META_DATA))
        if (FAILED(access->GetObjectMetaData(GetMetaDataExtractFromObjectIfOutdated, &metaData)))
            return nullptr;
    return metaData;
}

CComPtr<IKMDSObjectMetaData> ReadMetaData(IKMDSCreateStream* createStream)
{
    CComPtr<IKMDSMetaDataExtractor> extractor;
    CComPtr<IStream> stream;
    CComPtr<IKMDSObjectMetaDataFactory> factory;
    CComPtr<IKMDSObjectMetaData> metaData;
    // The order counts: the stream must be open and an empty metadata object must exist before
    // Extract can fill it. The first failure stops the chain, and null is returned then, so a
    // partly filled object never gets out.
    const bool isRead = SUCCEEDED(extractor.CoCreateInstance(CLSID_KMDSMetaDataExtractor)) &&
                        SUCCEEDED(createStream->CreateStream(&stream)) &&
                        SUCCEEDED(factory.CoCreateInstance(CLSID_KMDSObjectMetaDataFactory)) &&
                        SUCCEEDED(factory->CreateObjectMetaData(&metaData)) &&
                        SUCCEEDED(extractor->Extract(nullptr, stream, metaData));
    return isRead ? metaData : nullptr;
}

// From the object's metadata, else from the stream that the caller offers.
HRESULT ReadMediaType(CKMTObjectInfo& info, IKMDSCreateStream* createStream)
{
    if (!info.m_pObjectMetaData)
        return S_OK;
    // What the metadata tells has precedence; a stream is opened only if that gives no valid type.
    CObjectMediaType mediaType = CObjectMediaType::FromMetaDataContainer(info.m_pObjectMetaData);
    if (!mediaType.IsValid() && createStream)
    {
        CComPtr<IStream> stream;
        KM_TRY(createStream->CreateStream(&stream));
        mediaType = CObjectMediaType::FromObjectMetaData(stream);
    }
    // An invalid type isn't written, so the field stays empty instead of holding a meaningless
    // text.
    if (mediaType.IsValid())
        info.m_bstrMediaType = mediaType.Serialize().c_str();
    return S_OK;
}
} // namespace

HRESULT CreateObjectInfoFromSource(const wchar_t* wszSourceUri, IKMDSCreateStream* pCreateStream,
                                   IKMDSObjectMetaData* pObjectMetaData, const wchar_t* wszMediaType, LONG lSourceFlags,
                                   IKMRTTObjectInfo** ppObjectInfo)
try
{
    KM_OUT(ppObjectInfo);
    CComPtr<IKMDSUriAccessFactory> factory;
    CComPtr<CComObject<CKMTObjectInfo>> info;
    KM_TRY(factory.CoCreateInstance(CLSID_KMDSUriAccessFactory));
    KM_TRY(CComUtils::CreateComObject<CKMTObjectInfo>(&info));
    info->m_lSourceFlags = lSourceFlags;
    info->m_pCreateStream = pCreateStream;
    info->m_pObjectMetaData = pObjectMetaData;
    const bool hasUri = !IsEmptyString(wszSourceUri);
    // Null and empty text both end up as a null BSTR, so the object doesn't tell them apart.
    const CComBSTR uri(hasUri ? wszSourceUri : nullptr);
    info->m_bstrSourceUri = uri;

    if (!pCreateStream && hasUri)
        info->m_pCreateStream = OpenUriAs<IKMDSCreateStream>(factory, uri, KMDS_ACCESSOR_CREATE_STREAM);
    // A URI has precedence over the caller's stream as the origin of metadata; the stream is read
    // only without a URI. Metadata that the caller passed is never replaced.
    if (!pObjectMetaData && hasUri)
        info->m_pObjectMetaData = ReadMetaData(factory, uri);
    else if (!pObjectMetaData && pCreateStream)
        info->m_pObjectMetaData = ReadMetaData(pCreateStream);

    // The caller's type wins, then the metadata if there is no URI, then the URI's own accessor.
    // That last one writes straight into the field, which is still empty at this point, so no
    // string is overwritten. Its result is ignored: without an answer the type stays empty.
    if (!IsEmptyString(wszMediaType))
        info->m_bstrMediaType = wszMediaType;
    else if (!hasUri)
        KM_TRY(ReadMediaType(*info, pCreateStream));
    else if (const auto access = OpenUriAs<IKMDSGetObjectMediaType>(factory, uri, KMDS_ACCESSOR_GET_OBJECT_MEDIA_TYPE))
        access->GetObjectMediaType(1, &info->m_bstrMediaType);

    *ppObjectInfo = info.Detach();
    return S_OK;
}
KM_END_METHOD
