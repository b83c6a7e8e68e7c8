// Adding filters, connecting pins, clearing and describing graphs.
#include "Helper/DirectShowHelper.h"

#include "Runtime/KMRuntimeLogger.h"

#include <KavoFilters.h>

#include <deque>
#include <map>
#include <set>

namespace DirectShowHelper
{
HRESULT AddFilterByCLSID(IFilterGraph* pGraph, REFCLSID clsid, LPCWSTR name, IBaseFilter** ppFilter)
{
    KM_OUT(ppFilter);
    if (!pGraph)
        return E_POINTER;
    const auto shownName = [&] { return name ? name : GuidToText(clsid); };
    CComPtr<IBaseFilter> pFilter;
    HRESULT hr = pFilter.CoCreateInstance(clsid, nullptr, CLSCTX_INPROC_SERVER);
    if (FAILED(hr))
    {
        KM_LOG(Error, L"Filter not available: %s", shownName());
        return hr;
    }
    hr = pGraph->AddFilter(pFilter, name);
    if (FAILED(hr))
        return hr;
    KM_LOG(Info, L"Filter added to graph: %s", shownName());
    *ppFilter = pFilter.Detach();
    return hr;
}

HRESULT AddFilterFromCategory(IFilterGraph* pGraph, REFCLSID category, REFCLSID clsid, LPCWSTR name,
                              IBaseFilter** ppFilter)
{
    KM_OUT(ppFilter);
    if (!pGraph)
        return E_POINTER;
    CMonikerEnumerator devices(category);
    CComPtr<IMoniker> pMoniker;
    CComBSTR clsidText;
    while (SUCCEEDED(devices.Next(&pMoniker, &clsidText, nullptr)))
    {
        CLSID found{};
        KM_TRY(CLSIDFromString(clsidText, &found));
        if (found != clsid)
            continue;
        KM_TRY(pMoniker->BindToObject(nullptr, nullptr, IID_PPV_ARGS(ppFilter)));
        return pGraph->AddFilter(*ppFilter, name);
    }
    return E_FAIL;
}

HRESULT AddNullRenderer(IGraphBuilder* pGraph, IPin* pPin)
{
    if (!pGraph || !pPin)
        return E_POINTER;
    CComPtr<IBaseFilter> pRenderer;
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_NullRenderer, L"Null Renderer (Audio)", &pRenderer));
    return ConnectPinToPinById(pGraph, pPin, pRenderer, L"In");
}

// ------------------------------------------------------------------------------------------------------ connecting
namespace
{
// Finds a free input pin of the major type and lets connect(input) do the rest.
template <class Connect> HRESULT ConnectToFreeInput(IBaseFilter* pDownstream, REFGUID major, Connect connect)
{
    CComPtr<IPin> pInput;
    KM_TRY(FindFirstUnconnectedPinByMajorType(pDownstream, PINDIR_INPUT, major, &pInput));
    return connect(pInput.p);
}
} // namespace

HRESULT ConnectFirstUnconnectedPinsByMajorType(IGraphBuilder* pGraph, IBaseFilter* pUpstream, REFGUID upstreamMajor,
                                               IBaseFilter* pDownstream, REFGUID downstreamMajor)
{
    if (!pGraph || !pUpstream || !pDownstream)
        return E_POINTER;
    CComPtr<IPin> pOutput;
    KM_TRY(FindFirstUnconnectedPinByMajorType(pUpstream, PINDIR_OUTPUT, upstreamMajor, &pOutput));
    return ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pOutput, pDownstream, downstreamMajor);
}

HRESULT ConnectFirstUnconnectedPinsByMajorTypeDirect(IFilterGraph* pGraph, IBaseFilter* pUpstream,
                                                     REFGUID upstreamMajor, IBaseFilter* pDownstream,
                                                     REFGUID downstreamMajor)
{
    if (!pGraph || !pUpstream || !pDownstream)
        return E_POINTER;
    CComPtr<IPin> pOutput;
    KM_TRY(FindFirstUnconnectedPinByMajorType(pUpstream, PINDIR_OUTPUT, upstreamMajor, &pOutput));
    return ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pOutput, pDownstream, downstreamMajor);
}

HRESULT ConnectPinToFirstUnconnectedPinByMajorType(IGraphBuilder* pGraph, IPin* pOutput, IBaseFilter* pDownstream,
                                                   REFGUID major)
{
    if (!pGraph || !pOutput || !pDownstream)
        return E_POINTER;
    return ConnectToFreeInput(pDownstream, major, [&](IPin* pInput) { return pGraph->Connect(pOutput, pInput); });
}

HRESULT ConnectPinToFirstUnconnectedPinByMajorTypeDirect(IFilterGraph* pGraph, IPin* pOutput, IBaseFilter* pDownstream,
                                                         REFGUID major)
{
    if (!pGraph || !pOutput || !pDownstream)
        return E_POINTER;
    return ConnectToFreeInput(pDownstream, major,
                              [&](IPin* pInput) { return pGraph->ConnectDirect(pOutput, pInput, nullptr); });
}

HRESULT ConnectPinToPinById(IGraphBuilder* pGraph, IPin* pOutput, IBaseFilter* pDownstream, LPCWSTR pinId)
{
    if (!pGraph || !pOutput || !pDownstream || !pinId)
        return E_POINTER;
    CComPtr<IPin> pInput;
    KM_TRY(pDownstream->FindPin(pinId, &pInput));
    return pGraph->Connect(pOutput, pInput);
}

HRESULT DisconnectAllPins(IFilterGraph* pGraph, IBaseFilter* pFilter)
{
    if (!pGraph || !pFilter)
        return E_POINTER;
    CPinEnumerator pins(pFilter);
    CComPtr<IPin> pPin, pPeer;
    while (SUCCEEDED(pins.Next(&pPin)))
    {
        if (SUCCEEDED(pPin->ConnectedTo(&pPeer)) && SUCCEEDED(pGraph->Disconnect(pPin)))
            pGraph->Disconnect(pPeer);
    }
    return S_OK;
}

// ---------------------------------------------------------------------------------------------------- whole graphs
HRESULT ClearGraph(IFilterGraph* pGraph)
{
    if (!pGraph)
        return E_POINTER;
    std::vector<CComPtr<IBaseFilter>> all;
    CFilterEnumerator filters(pGraph);
    for (CComPtr<IBaseFilter> pFilter; SUCCEEDED(filters.Next(&pFilter));)
        all.push_back(pFilter);
    for (const auto& pFilter : all)
    {
        CComBSTR name;
        GetFilterName(pFilter, &name);
        KM_LOG(Info, L"Removing Filter from graph: %s", name);
        DisconnectAllPins(pGraph, pFilter);
        pGraph->RemoveFilter(pFilter);
    }
    return S_OK;
}

HRESULT RemoveUnconnectedFilters(IFilterGraph* pGraph, ULONG count, IBaseFilter** filters)
{
    if (count == 0)
        return E_INVALIDARG;
    if (!pGraph || !filters)
        return E_POINTER;

    std::deque<CComPtr<IBaseFilter>> queue(filters, filters + count);
    std::set<std::wstring> linked; // names are unique in a graph
    for (; !queue.empty(); queue.pop_front())
    {
        CComBSTR name;
        if (FAILED(GetFilterName(queue.front(), &name)) || !linked.insert(name.Text()).second)
            continue;
        CPinEnumerator pins(queue.front());
        CComPtr<IBaseFilter> pNeighbour;
        for (CComPtr<IPin> pPin; SUCCEEDED(pins.Next(&pPin));)
        {
            if (SUCCEEDED(GetConnectedFilter(pPin, &pNeighbour)))
                queue.push_back(pNeighbour);
        }
    }

    std::vector<CComBSTR> others;
    CFilterEnumerator all(pGraph);
    for (CComPtr<IBaseFilter> pFilter; SUCCEEDED(all.Next(&pFilter));)
    {
        CComBSTR name;
        if (SUCCEEDED(GetFilterName(pFilter, &name)) && !linked.contains(name.Text()))
            others.push_back(name);
    }
    for (const CComBSTR& name : others)
    {
        CComPtr<IBaseFilter> pFilter;
        if (FAILED(pGraph->FindFilterByName(name, &pFilter)) || !pFilter)
            continue;
        DisconnectAllPins(pGraph, pFilter);
        pGraph->RemoveFilter(pFilter);
    }
    return S_OK;
}

LONG CountFiltersWithoutOutputPins(IFilterGraph* pGraph)
{
    if (!pGraph)
        return E_POINTER;
    LONG count = 0;
    CFilterEnumerator filters(pGraph);
    CComPtr<IPin> pPin;
    for (CComPtr<IBaseFilter> pFilter; SUCCEEDED(filters.Next(&pFilter));)
        count += FAILED(CPinEnumerator(pFilter).NextByDirection(&pPin, PINDIR_OUTPUT));
    return count;
}

namespace
{
using FilterNames = std::map<IBaseFilter*, std::wstring>; // the graph holds the filters

std::wstring PinText(const std::wstring& filterName, IPin* pPin)
{
    CComBSTR name;
    GetPinName(pPin, &name);
    return filterName + L"(" + name.Text() + L")";
}

std::vector<std::wstring> DescribeConnections(const FilterNames& filters)
{
    std::vector<std::wstring> entries;
    for (const auto& [pFilter, filterName] : filters)
    {
        CPinEnumerator pins(pFilter);
        CComPtr<IPin> pPeer;
        CComPtr<IBaseFilter> pPeerFilter;
        for (CComPtr<IPin> pPin; SUCCEEDED(pins.NextByDirection(&pPin, PINDIR_OUTPUT));)
        {
            CComBSTR pinName;
            if (FAILED(GetPinName(pPin, &pinName)) || FAILED(pPin->ConnectedTo(&pPeer)) ||
                FAILED(GetFilter(pPeer, &pPeerFilter)))
                continue;
            const auto peer = filters.find(pPeerFilter);
            entries.push_back(PinText(filterName, pPin) + L" --> " +
                              PinText(peer == filters.end() ? L"" : peer->second, pPeer));
        }
    }
    return entries;
}

std::vector<std::wstring> DescribeFreePins(const FilterNames& filters)
{
    std::vector<std::wstring> entries;
    for (const auto& [pFilter, filterName] : filters)
    {
        CPinEnumerator pins(pFilter);
        for (CComPtr<IPin> pPin; SUCCEEDED(pins.NextUnconnected(&pPin));)
        {
            PIN_DIRECTION direction = PINDIR_INPUT;
            const bool known = SUCCEEDED(pPin->QueryDirection(&direction));
            entries.push_back((known ? PinText(filterName, pPin) : filterName + L"()") +
                              (known && direction == PINDIR_OUTPUT ? L" <output>" : L" <input>"));
        }
    }
    return entries;
}

std::wstring Join(const std::vector<std::wstring>& entries)
{
    std::wstring text;
    for (const std::wstring& entry : entries)
        text += (&entry == &entries.front() ? L"" : L";  ") + entry;
    return text;
}
} // namespace

HRESULT GetGraphDescription(IFilterGraph* pGraph, std::wstring& text)
{
    if (!pGraph)
        return E_POINTER;
    HRESULT hr = S_OK;
    FilterNames filters;
    CFilterEnumerator all(pGraph);
    for (CComPtr<IBaseFilter> pFilter; SUCCEEDED(hr) && SUCCEEDED(all.Next(&pFilter));)
    {
        CComBSTR name;
        hr = GetFilterName(pFilter, &name);
        filters[pFilter] = name.Text();
    }

    std::vector<std::wstring> names;
    for (const auto& filter : filters)
        names.push_back(filter.second);
    text += L"Filters ( " + Join(names) + L" ) - Connections ( ";
    if (SUCCEEDED(hr))
        text += Join(DescribeConnections(filters));
    text += L" ) - Unconnected Pins ( ";
    if (SUCCEEDED(hr))
        text += Join(DescribeFreePins(filters));
    text += L" )";
    return hr;
}
} // namespace DirectShowHelper
