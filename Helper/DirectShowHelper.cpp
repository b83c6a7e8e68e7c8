#include "Helper/DirectShowHelper.h"

#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <comutils.h>

namespace DirectShowHelper
{
namespace
{
// One element; E_FAIL at the end.
template <class Enumerator, class Item> HRESULT FetchOne(Enumerator* pEnum, Item* pItem)
{
    if (!pEnum)
        return E_POINTER;
    ULONG fetched = 0;
    const HRESULT hr = pEnum->Next(1, pItem, &fetched);
    if (FAILED(hr))
        return hr;
    return hr == S_OK && fetched == 1 ? S_OK : E_FAIL;
}

// The index-th pin of the direction for which the test holds.
HRESULT FindPinOfKind(IBaseFilter* pFilter, PIN_DIRECTION direction, bool unconnected,
                      HRESULT (*isOfKind)(IPin*, VARIANT_BOOL*), INT index, IPin** ppPin)
{
    KM_OUT(ppPin);
    if (index < 0)
        return E_INVALIDARG;
    if (!pFilter)
        return E_POINTER;
    CPinEnumerator pins(pFilter);
    CComPtr<IPin> pPin;
    while (SUCCEEDED(unconnected ? pins.NextUnconnected(&pPin, direction) : pins.NextByDirection(&pPin, direction)))
    {
        VARIANT_BOOL isIt = VARIANT_FALSE;
        isOfKind(pPin, &isIt);
        if (isIt && index-- == 0)
        {
            *ppPin = pPin.Detach();
            return S_OK;
        }
    }
    return E_FAIL;
}
} // namespace

// ----------------------------------------------------------------------------------------------------- enumerators
CFilterEnumerator::CFilterEnumerator(IFilterGraph* pGraph)
{
    if (pGraph)
        pGraph->EnumFilters(&m_pEnum);
}

HRESULT CFilterEnumerator::Next(IBaseFilter** ppFilter)
{
    KM_OUT(ppFilter);
    return FetchOne(m_pEnum.p, ppFilter);
}

CPinEnumerator::CPinEnumerator(IBaseFilter* pFilter)
{
    if (pFilter)
        pFilter->EnumPins(&m_pEnum);
}

HRESULT CPinEnumerator::Next(IPin** ppPin)
{
    KM_OUT(ppPin);
    return FetchOne(m_pEnum.p, ppPin);
}

HRESULT CPinEnumerator::NextByDirection(IPin** ppPin, PIN_DIRECTION direction)
{
    KM_OUT(ppPin);
    CComPtr<IPin> pPin;
    PIN_DIRECTION found;
    do
    {
        KM_TRY(Next(&pPin));
        KM_TRY(pPin->QueryDirection(&found));
    } while (found != direction);
    *ppPin = pPin.Detach();
    return S_OK;
}

HRESULT CPinEnumerator::NextByMediaType(IPin** ppPin, PIN_DIRECTION direction, REFGUID major, REFGUID sub)
{
    KM_OUT(ppPin);
    CComPtr<IPin> pPin;
    do
        KM_TRY(NextByDirection(&pPin, direction));
    while (!PinSupportsMediaType(pPin, major, sub));
    *ppPin = pPin.Detach();
    return S_OK;
}

HRESULT CPinEnumerator::NextUnconnected(IPin** ppPin)
{
    KM_OUT(ppPin);
    CComPtr<IPin> pPin, pPeer;
    do
    {
        KM_TRY(Next(&pPin));
        pPin->ConnectedTo(&pPeer);
    } while (pPeer);
    *ppPin = pPin.Detach();
    return S_OK;
}

HRESULT CPinEnumerator::NextUnconnected(IPin** ppPin, PIN_DIRECTION direction)
{
    KM_OUT(ppPin);
    CComPtr<IPin> pPin, pPeer;
    do
    {
        KM_TRY(NextByDirection(&pPin, direction));
        pPin->ConnectedTo(&pPeer);
    } while (pPeer);
    *ppPin = pPin.Detach();
    return S_OK;
}

HRESULT CPinEnumerator::NextUnconnectedByMediaType(IPin** ppPin, PIN_DIRECTION direction, REFGUID major, REFGUID sub)
{
    KM_OUT(ppPin);
    CComPtr<IPin> pPin;
    do
        KM_TRY(NextUnconnected(&pPin, direction));
    while (!PinSupportsMediaType(pPin, major, sub));
    *ppPin = pPin.Detach();
    return S_OK;
}

HRESULT CPinEnumerator::NextByIndex(IPin** ppPin, PIN_DIRECTION direction, INT index)
{
    KM_OUT(ppPin);
    if (index < 0)
        return E_INVALIDARG;
    CComPtr<IPin> pPin;
    do
        KM_TRY(NextByDirection(&pPin, direction));
    while (index-- > 0);
    *ppPin = pPin.Detach();
    return S_OK;
}

CMonikerEnumerator::CMonikerEnumerator(REFCLSID category)
{
    CComPtr<ICreateDevEnum> pDevices;
    if (SUCCEEDED(pDevices.CoCreateInstance(CLSID_SystemDeviceEnum, nullptr, CLSCTX_INPROC_SERVER)))
        pDevices->CreateClassEnumerator(category, &m_pEnum, 0);
}

HRESULT CMonikerEnumerator::Next(IMoniker** ppMoniker, BSTR* pClsidText, BSTR* pFriendlyName)
{
    CComPtr<IMoniker> pMoniker;
    KM_TRY(FetchOne(m_pEnum.p, &pMoniker));
    KM_TRY(pMoniker.CopyTo(ppMoniker));

    CComPtr<IPropertyBag> pProperties;
    KM_TRY(pMoniker->BindToStorage(nullptr, nullptr, IID_PPV_ARGS(&pProperties)));
    CComVariant friendlyName, clsid;
    KM_TRY(pProperties->Read(L"FriendlyName", &friendlyName, nullptr));
    KM_TRY(pProperties->Read(L"CLSID", &clsid, nullptr));
    if (pFriendlyName)
        KM_TRY(CComUtils::VariantCopyTo(friendlyName, pFriendlyName));
    return pClsidText ? CComUtils::VariantCopyTo(clsid, pClsidText) : S_OK;
}

// --------------------------------------------------------------------------------------------------------- lookups
HRESULT GetFilter(IPin* pPin, IBaseFilter** ppFilter)
{
    KM_OUT(ppFilter);
    if (!pPin)
        return E_POINTER;
    PIN_INFO info{};
    KM_TRY(pPin->QueryPinInfo(&info));
    *ppFilter = info.pFilter;
    return info.pFilter ? S_OK : E_FAIL;
}

HRESULT GetGraph(IBaseFilter* pFilter, IGraphBuilder** ppGraph)
{
    KM_OUT(ppGraph);
    if (!pFilter)
        return E_POINTER;
    FILTER_INFO info{};
    KM_TRY(pFilter->QueryFilterInfo(&info));
    CComPtr<IFilterGraph> pGraph;
    pGraph.Attach(info.pGraph);
    return pGraph ? pGraph.QueryInterface(ppGraph) : E_FAIL;
}

HRESULT GetConnectedPin(IPin* pPin, IPin** ppPeer)
{
    KM_OUT(ppPeer);
    return pPin ? pPin->ConnectedTo(ppPeer) : E_POINTER;
}

HRESULT GetConnectedFilter(IPin* pPin, IBaseFilter** ppFilter)
{
    KM_OUT(ppFilter);
    CComPtr<IPin> pPeer;
    KM_TRY(GetConnectedPin(pPin, &pPeer));
    return GetFilter(pPeer, ppFilter);
}

HRESULT GetFilterName(IBaseFilter* pFilter, BSTR* pName)
{
    if (!pFilter || !pName)
        return E_POINTER;
    FILTER_INFO info{};
    KM_TRY(pFilter->QueryFilterInfo(&info));
    if (info.pGraph)
        info.pGraph->Release();
    return CopyText(info.achName, pName);
}

HRESULT GetPinName(IPin* pPin, BSTR* pName)
{
    if (!pPin || !pName)
        return E_POINTER;
    PIN_INFO info{};
    KM_TRY(pPin->QueryPinInfo(&info));
    if (info.pFilter)
        info.pFilter->Release();
    return CopyText(info.achName, pName);
}

HRESULT GetPinByNumber(IBaseFilter* pFilter, PIN_DIRECTION direction, INT index, IPin** ppPin)
{
    KM_OUT(ppPin);
    return pFilter ? CPinEnumerator(pFilter).NextByIndex(ppPin, direction, index) : E_POINTER;
}

HRESULT FindFilterByCLSID(IFilterGraph* pGraph, REFCLSID clsid, IBaseFilter** ppFilter)
{
    KM_OUT(ppFilter);
    if (!pGraph)
        return E_POINTER;
    CFilterEnumerator filters(pGraph);
    CComPtr<IBaseFilter> pFilter;
    while (SUCCEEDED(filters.Next(&pFilter)))
    {
        CLSID found{};
        if (SUCCEEDED(pFilter->GetClassID(&found)) && found == clsid)
        {
            *ppFilter = pFilter.Detach();
            return S_OK;
        }
    }
    return E_FAIL;
}

HRESULT QueryGraphInterface(IFilterGraph* pGraph, REFIID id, void** ppObject)
{
    KM_OUT(ppObject);
    if (!pGraph)
        return E_POINTER;
    CFilterEnumerator filters(pGraph);
    CComPtr<IBaseFilter> pFilter;
    while (SUCCEEDED(filters.Next(&pFilter)))
    {
        if (SUCCEEDED(pFilter->QueryInterface(id, ppObject)))
            return S_OK;
    }
    *ppObject = nullptr;
    return E_NOINTERFACE;
}

void RemoveFromRot(DWORD cookie)
{
    CComPtr<IRunningObjectTable> pTable;
    if (SUCCEEDED(GetRunningObjectTable(0, &pTable)))
        pTable->Revoke(cookie);
}

HRESULT FindFirstPinByMajorType(IBaseFilter* pFilter, PIN_DIRECTION direction, REFGUID major, IPin** ppPin)
{
    return CPinEnumerator(pFilter).NextByMediaType(ppPin, direction, major, GUID_NULL);
}

HRESULT FindFirstUnconnectedPinByMajorType(IBaseFilter* pFilter, PIN_DIRECTION direction, REFGUID major, IPin** ppPin)
{
    return CPinEnumerator(pFilter).NextUnconnectedByMediaType(ppPin, direction, major, GUID_NULL);
}

HRESULT FindFirstAudioPin(IBaseFilter* pFilter, PIN_DIRECTION direction, INT index, IPin** ppPin)
{
    return FindPinOfKind(pFilter, direction, false, PinHasAudioMediaType, index, ppPin);
}

HRESULT FindFirstUnconnectedAudioPin(IBaseFilter* pFilter, PIN_DIRECTION direction, IPin** ppPin)
{
    return FindPinOfKind(pFilter, direction, true, PinHasAudioMediaType, 0, ppPin);
}

HRESULT FindFirstVideoPin(IBaseFilter* pFilter, PIN_DIRECTION direction, IPin** ppPin)
{
    return FindPinOfKind(pFilter, direction, false, PinHasVideoMediaType, 0, ppPin);
}

HRESULT FindFirstUnconnectedVideoPin(IBaseFilter* pFilter, PIN_DIRECTION direction, IPin** ppPin)
{
    return FindPinOfKind(pFilter, direction, true, PinHasVideoMediaType, 0, ppPin);
}
} // namespace DirectShowHelper
