// The description of one source that the graph factories read.
#pragma once

#include "Interfaces/KMTItems.h"

#include <atlcom.h>

#include <map>
#include <string>
#include <vector>

// Filled before anyone else sees it and only read afterwards, so no method takes a lock.
class CKMTObjectInfo : public CComObjectRootEx<CComMultiThreadModel>,
                       public IKMRTTObjectInfo,
                       public IKMRTTObjectInfoExtension
{
public:
    BEGIN_COM_MAP(CKMTObjectInfo)
    COM_INTERFACE_ENTRY(IKMRTTObjectInfo)
    COM_INTERFACE_ENTRY(IKMRTTObjectInfoExtension)
    END_COM_MAP()

    HRESULT get_SourceUri(BSTR* pUri) override { return m_bstrSourceUri.CopyTo(pUri); }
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

    CComBSTR m_bstrSourceUri;
    CComPtr<IKMDSCreateStream> m_pCreateStream;
    CComPtr<IKMDSObjectMetaData> m_pObjectMetaData;
    CComBSTR m_bstrMediaType;
    LONG m_lSourceFlags = 0;

private:
    std::vector<std::wstring> m_extensionNames; // in the order they were set
    std::map<std::wstring, CComVariant> m_extensions;
};

// Everything but the output may be null or empty. What is missing is asked of the source; what the source can't tell
// stays empty.
HRESULT CreateObjectInfoFromSource(const wchar_t* wszSourceUri, IKMDSCreateStream* pCreateStream,
                                   IKMDSObjectMetaData* pObjectMetaData, const wchar_t* wszMediaType, LONG lSourceFlags,
                                   CKMTObjectInfo** ppObjectInfo);
