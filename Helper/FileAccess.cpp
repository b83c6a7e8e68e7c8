#include "Helper/FileAccess.h"

#include "Runtime/Foundation.h"
#include "Runtime/KMCFPropertyAccessor.h"
#include "Runtime/KMFUri.h"
#include "Runtime/KMRuntimeLogger.h"
#include "Runtime/Paths.h"

#include <comutils.h>

namespace FileAccess
{
namespace
{
constexpr wchar_t mdOriginalUri[] = L"KMDS.MetaData.OriginalURI";
constexpr LONG GetMetaDataExtractFromObjectIfOutdated = 0x10;

using CComUtils::CopyVariantToComPointer;
using KMRuntimeLogger::CheckCall;

// What the URI-access component itself says about the folder of an item and its id there. Failing is normal.
void GetParentInfo(IKMDSUriAccessFactory* pUriAccessFactory, LPCWSTR wszUri, CComPtr<IKMDSDirectory>& pDirectory,
                   CComBSTR& bstrEntryId)
{
    CComVariant variant;
    CComPtr<IKMDSGetParentInfoForUri> pGetParentInfoForUri;
    if (SUCCEEDED(pUriAccessFactory->OpenUriAs(CComBSTR(wszUri), CComBSTR(KMDS_ACCESSOR_GET_PARENT_INFO), &variant)) &&
        SUCCEEDED(CheckCall(CopyVariantToComPointer(&variant, &pGetParentInfoForUri),
                            L"CopyVariantToComPointer(variant, &pGetParentInfoForUri)")) &&
        SUCCEEDED(KM_CALL(pGetParentInfoForUri->GetParentDirectory(&pDirectory))))
        KM_CALL(pGetParentInfoForUri->GetEntryId(&bstrEntryId));
}

// The folder of a local file.
HRESULT OpenFolder(IKMDSUriAccessFactory* pUriAccessFactory, const std::wstring& wszDir,
                   CComPtr<IKMDSDirectory>& pDirectory)
{
    CComVariant variant;
    KM_CHECK_CALL(pUriAccessFactory->OpenUriAs(CComBSTR(wszDir), CComBSTR(KMDS_ACCESSOR_DIRECTORY), &variant));
    return CheckCall(CopyVariantToComPointer(&variant, &pDirectory), L"CopyVariantToComPointer(variant,&pDirectory)");
}

// A folder that holds nothing but the item.
HRESULT MakeVirtualFolder(LPCWSTR wszUri, CComPtr<IKMDSDirectory>& pDirectory)
{
    CComPtr<IKMDSVirtualDirectoryFactory> pVDFactory;
    CComPtr<IKMDSVirtualDirectory> pVirtualDirectory;
    CComPtr<IKMDSVirtualDirectoryItem> pVirtualDirectoryItem;
    KM_CHECK_CALL(pVDFactory.CoCreateInstance(CLSID_KMDSVirtualDirectoryFactory));
    KM_CHECK_CALL(pVDFactory->CreateVirtualDirectory(&pVirtualDirectory));
    KM_CHECK_CALL(pVDFactory->CreateVirtualDirectoryItemFromUri(CComBSTR(wszUri), &pVirtualDirectoryItem));
    KM_CHECK_CALL(pVirtualDirectory->AppendChildWithId(pVirtualDirectoryItem, CComBSTR(wszUri), CComBSTR(wszUri)));
    return KM_CALL(pVirtualDirectory.QueryInterface(&pDirectory));
}
} // namespace

HRESULT CDirEntryWrapper::CreateFromURI(LPCWSTR wszUri, CDirEntryWrapper** ppObj)
{
    KM_PROFILE_SCOPE();
    HRESULT hr = S_OK;
    KM_HRESULT_SCOPE(&hr);
    return hr = [&]() -> HRESULT {
        KM_OUT(ppObj);
        CComPtr<IKMDSUriAccessFactory> pUriAccessFactory;
        KM_CHECK_CALL(pUriAccessFactory.CoCreateInstance(CLSID_KMDSUriAccessFactory));
        CComPtr<IKMDSDirectory> pDirectory;
        CComBSTR bstrEntryId;
        GetParentInfo(pUriAccessFactory, wszUri, pDirectory, bstrEntryId);
        if (!pDirectory)
        {
            const auto pUri = CKMFUri::Create(wszUri);
            KM_CHECK_POINTER(pUri);
            if (pUri->m_bLocalFile)
            {
                // Without a separator the whole path is the folder.
                const std::wstring& path = pUri->m_strLocalPath;
                const std::wstring folder = Paths::Folder(path);
                KM_TRY(OpenFolder(pUriAccessFactory, folder.empty() ? path : folder, pDirectory));
                bstrEntryId = folder.empty() ? L"" : Paths::FileName(path);
            }
            else
            {
                KM_TRY(MakeVirtualFolder(wszUri, pDirectory));
                bstrEntryId = wszUri;
            }
        }
        KM_CHECK_CALL(CreateFromEntry(pDirectory, bstrEntryId, ppObj));
        (*ppObj)->m_strUri = wszUri;
        return S_OK;
    }();
}

HRESULT CDirEntryWrapper::CreateFromEntry(IKMDSDirectory* pDirectory, LPCWSTR wszEntryId, CDirEntryWrapper** ppObj)
{
    KM_PROFILE_SCOPE();
    HRESULT hr = S_OK;
    KM_HRESULT_SCOPE(&hr);
    if (!pDirectory || !ppObj)
        return hr = E_FAIL;
    return hr = CComPtr(new CDirEntryWrapper(pDirectory, wszEntryId)).CopyTo(ppObj);
}

CDirEntryWrapper::CDirEntryWrapper(IKMDSDirectory* pDirectory, LPCWSTR wszEntryId)
    : m_pDirectory(pDirectory), m_strEntryId(wszEntryId ? wszEntryId : L"")
{
}

ULONG CDirEntryWrapper::Release()
{
    const ULONG count = --m_nRefCount;
    if (count == 0)
        delete this;
    return count;
}

HRESULT CDirEntryWrapper::GetAccessor(LPCWSTR wszAccessorId, VARIANT* pAccessor)
{
    return m_pDirectory->OpenEntryAs(CComBSTR(m_strEntryId), CComBSTR(wszAccessorId), pAccessor);
}

HRESULT CDirEntryWrapper::GetAccessor(LPCWSTR wszAccessorId, REFIID id, void** ppAccessor)
{
    KM_OUT(ppAccessor);
    CComVariant accessor;
    CComPtr<IUnknown> pUnknown;
    KM_TRY(GetAccessor(wszAccessorId, &accessor));
    KM_TRY(CopyVariantToComPointer(&accessor, &pUnknown));
    return pUnknown->QueryInterface(id, ppAccessor);
}

std::wstring CDirEntryWrapper::GetUri()
{
    if (!m_strUri.empty())
        return m_strUri;
    KM_PROFILE_SCOPE();
    CComPtr<IKMDSSourceInfo> pSourceInfo;
    CComBSTR bstrUri;
    HRESULT hr = S_OK;
    KM_HRESULT_SCOPE(&hr);
    hr = CheckCall(GetAccessor(KMDS_ACCESSOR_SOURCE_INFO, &pSourceInfo),
                   L"GetAccessor(KMDS_ACCESSOR_SOURCEINFO,&pSourceInfo)");
    if (SUCCEEDED(hr))
        hr = KM_CALL(pSourceInfo->GetUri(&bstrUri));
    return bstrUri.Text();
}

std::wstring CDirEntryWrapper::GetCompatibleUri()
{
    KM_PROFILE_SCOPE();
    if (!m_strCompatibleUri.empty())
        return m_strCompatibleUri;
    HRESULT hr = S_OK;
    KM_HRESULT_SCOPE(&hr);
    hr = m_strEntryId.empty() ? E_FAIL : ReadOriginalUri(m_strCompatibleUri);
    if (m_strCompatibleUri.empty())
        m_strCompatibleUri = GetUri();
    return m_strCompatibleUri;
}

HRESULT CDirEntryWrapper::ReadOriginalUri(std::wstring& uri)
{
    CComPtr<IKMDSGetObjectMetaData> pGetObjectMetaData;
    CComPtr<IKMCFStringList> pRequestList;
    CComPtr<IKMCFConstStringList> pConstRequestList;
    CComPtr<IKMDSObjectMetaData> pMetaData;
    CComPtr<IKMCFPropertyHolder> pProperties;
    KM_TRY(CheckCall(GetAccessor(KMDS_ACCESSOR_GET_OBJECT_META_DATA, &pGetObjectMetaData),
                     L"GetAccessor(KMDS_ACCESSOR_GETOBJECTMETADATA,&pGetObjectMetaData)"));
    KM_CHECK_CALL(pRequestList.CoCreateInstance(CLSID_KMCFStringList));
    KM_CHECK_CALL(pRequestList->Add(CComBSTR(mdOriginalUri)));
    KM_CHECK_CALL(pRequestList->GetConstAccessor(&pConstRequestList));
    KM_TRY(CheckCall(
        pGetObjectMetaData->GetObjectMetaData(GetMetaDataExtractFromObjectIfOutdated, pConstRequestList, &pMetaData),
        L"pGetObjectMetaData->GetObjectMetaData(GetMetaDataExtractFromObjectIfOutdated,pConstRequestList,"
        L"&pMetaData)"));
    KM_CHECK_POINTER(pMetaData);
    KM_CHECK_CALL(pMetaData->GetGeneralMetaData(&pProperties));
    uri = CKMCFPropertyAccessor(pProperties).GetString(mdOriginalUri);
    return S_OK;
}

std::wstring CreateTempFilePath()
{
    return MakeTempFile(GetTempFolder(), L"KM");
}
} // namespace FileAccess
