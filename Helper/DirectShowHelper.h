// Finding, adding, connecting and describing the filters and pins of a graph.
//
// A missing argument gives E_POINTER, and E_FAIL means that nothing was found or that an enumeration is at its end.
// Outputs are cleared first; what is handed out belongs to the caller. GUID_NULL for a major type or subtype means any.
// Nothing here keeps state or takes a lock: call it on the thread that builds the graph.
#pragma once

#include <atlbase.h>
#include <dshow.h>

#include <string>
#include <vector>

namespace DirectShowHelper
{
using PinList = std::vector<CComPtr<IPin>>;

// ----------------------------------------------------------------------------------------------------- enumerators
// An enumerator of a null or failing object is empty: its steps give E_POINTER.
class CFilterEnumerator
{
public:
    explicit CFilterEnumerator(IFilterGraph* pGraph);
    HRESULT Next(IBaseFilter** ppFilter);

private:
    CComPtr<IEnumFilters> m_pEnum;
};

// Each step goes on from the pin that the step before it found.
class CPinEnumerator
{
public:
    explicit CPinEnumerator(IBaseFilter* pFilter);
    HRESULT Next(IPin** ppPin);
    HRESULT NextByDirection(IPin** ppPin, PIN_DIRECTION direction);
    HRESULT NextByMediaType(IPin** ppPin, PIN_DIRECTION direction, REFGUID major, REFGUID sub);
    HRESULT NextUnconnected(IPin** ppPin);
    HRESULT NextUnconnected(IPin** ppPin, PIN_DIRECTION direction);
    HRESULT NextUnconnectedByMediaType(IPin** ppPin, PIN_DIRECTION direction, REFGUID major, REFGUID sub);
    HRESULT NextByIndex(IPin** ppPin, PIN_DIRECTION direction, INT index); // counted from here, 0 is the next one

private:
    CComPtr<IEnumPins> m_pEnum;
};

// The devices of a category.
class CMonikerEnumerator
{
public:
    explicit CMonikerEnumerator(REFCLSID category);
    // The texts are optional. The moniker is handed out even when its texts can't be read.
    HRESULT Next(IMoniker** ppMoniker, BSTR* pClsidText, BSTR* pFriendlyName);

private:
    CComPtr<IEnumMoniker> m_pEnum;
};

// The media types that a pin offers.
class CMediaTypeEnumerator
{
public:
    explicit CMediaTypeEnumerator(IPin* pPin);
    HRESULT Next(GUID* pMajor, GUID* pSub);
    HRESULT Next(AM_MEDIA_TYPE** ppType); // DeleteMediaType frees it

private:
    CComPtr<IEnumMediaTypes> m_pEnum;
};

// --------------------------------------------------------------------------------------------------------- lookups
HRESULT GetFilter(IPin* pPin, IBaseFilter** ppFilter);
HRESULT GetGraph(IBaseFilter* pFilter, IGraphBuilder** ppGraph); // not used by the engine
HRESULT GetConnectedPin(IPin* pPin, IPin** ppPeer);
HRESULT GetConnectedFilter(IPin* pPin, IBaseFilter** ppFilter);
HRESULT GetFilterName(IBaseFilter* pFilter, BSTR* pName);
HRESULT GetPinName(IPin* pPin, BSTR* pName);
HRESULT GetPinByNumber(IBaseFilter* pFilter, PIN_DIRECTION direction, INT index, IPin** ppPin);
HRESULT FindFilterByCLSID(IFilterGraph* pGraph, REFCLSID clsid, IBaseFilter** ppFilter);
// The interface of the first filter in the graph that answers it; E_NOINTERFACE when none does.
HRESULT QueryGraphInterface(IFilterGraph* pGraph, REFIID id, void** ppObject);
template <class T> HRESULT QueryGraphInterface(IFilterGraph* pGraph, T** ppObject)
{
    return QueryGraphInterface(pGraph, T::iid, reinterpret_cast<void**>(ppObject));
}
void RemoveFromRot(DWORD cookie); // not used by the engine

// The first pin of a direction, in the filter's order; connected ones count only without "Unconnected" in the name.
HRESULT FindFirstPinByMajorType(IBaseFilter* pFilter, PIN_DIRECTION direction, REFGUID major, IPin** ppPin);
HRESULT FindFirstUnconnectedPinByMajorType(IBaseFilter* pFilter, PIN_DIRECTION direction, REFGUID major, IPin** ppPin);
HRESULT FindFirstAudioPin(IBaseFilter* pFilter, PIN_DIRECTION direction, INT index, IPin** ppPin); // the index-th
HRESULT FindFirstUnconnectedAudioPin(IBaseFilter* pFilter, PIN_DIRECTION direction, IPin** ppPin);
HRESULT FindFirstVideoPin(IBaseFilter* pFilter, PIN_DIRECTION direction, IPin** ppPin);
HRESULT FindFirstUnconnectedVideoPin(IBaseFilter* pFilter, PIN_DIRECTION direction, IPin** ppPin);

// --------------------------------------------------------------------------------------------- adding and connecting
// A null name lets the graph choose one.
HRESULT AddFilterByCLSID(IFilterGraph* pGraph, REFCLSID clsid, LPCWSTR name, IBaseFilter** ppFilter);
HRESULT AddFilterFromCategory(IFilterGraph* pGraph, REFCLSID category, REFCLSID clsid, LPCWSTR name,
                              IBaseFilter** ppFilter);
HRESULT AddNullRenderer(IGraphBuilder* pGraph, IPin* pPin);

// Free pins of the major types are connected; filters may be put in between, except by the direct forms.
HRESULT ConnectFirstUnconnectedPinsByMajorType(IGraphBuilder* pGraph, IBaseFilter* pUpstream, REFGUID upstreamMajor,
                                               IBaseFilter* pDownstream, REFGUID downstreamMajor);
HRESULT ConnectFirstUnconnectedPinsByMajorTypeDirect(IFilterGraph* pGraph, IBaseFilter* pUpstream,
                                                     REFGUID upstreamMajor, IBaseFilter* pDownstream,
                                                     REFGUID downstreamMajor);
HRESULT ConnectPinToFirstUnconnectedPinByMajorType(IGraphBuilder* pGraph, IPin* pOutput, IBaseFilter* pDownstream,
                                                   REFGUID major);
HRESULT ConnectPinToFirstUnconnectedPinByMajorTypeDirect(IFilterGraph* pGraph, IPin* pOutput, IBaseFilter* pDownstream,
                                                         REFGUID major);
HRESULT ConnectPinToPinById(IGraphBuilder* pGraph, IPin* pOutput, IBaseFilter* pDownstream, LPCWSTR pinId);
HRESULT DisconnectAllPins(IFilterGraph* pGraph, IBaseFilter* pFilter);

// ---------------------------------------------------------------------------------------------------- whole graphs
HRESULT ClearGraph(IFilterGraph* pGraph);
// Takes out every filter that no chain of connections, up or down, links to one of the given filters.
HRESULT RemoveUnconnectedFilters(IFilterGraph* pGraph, ULONG count, IBaseFilter** filters);
LONG CountFiltersWithoutOutputPins(IFilterGraph* pGraph);
// Filters, connections and free pins in one line, appended to the text.
HRESULT GetGraphDescription(IFilterGraph* pGraph, std::wstring& text);

// ----------------------------------------------------------------------------------------------------- media types
bool IsAudioMediaType(REFGUID major, REFGUID sub);
bool IsVideoMediaType(REFGUID major, REFGUID sub);
bool IsSubpictureMediaType(REFGUID major, REFGUID sub);
bool IsTextSubtitleMediaType(REFGUID major, REFGUID sub);

// Is one of the types that the pin offers of the kind? The type of a connection isn't looked at.
HRESULT PinHasAudioMediaType(IPin* pPin, VARIANT_BOOL* pResult);
HRESULT PinHasVideoMediaType(IPin* pPin, VARIANT_BOOL* pResult);
HRESULT PinHasSubpictureMediaType(IPin* pPin, VARIANT_BOOL* pResult);   // not used by the engine
HRESULT PinHasTextSubtitleMediaType(IPin* pPin, VARIANT_BOOL* pResult); // not used by the engine
HRESULT IsSubtitlePin(IPin* pPin, VARIANT_BOOL* pResult);               // subpictures or text
bool PinSupportsMediaType(IPin* pPin, REFGUID major, REFGUID sub);

// Size and display aspect of the first video type offered that tells them; E_FAIL, and nothing written, without one.
HRESULT GetVideoDimension(IPin* pPin, LONG& width, LONG& height);
HRESULT GetVideoFormatProperties(IPin* pPin, INT& width, INT& height, INT& aspectX, INT& aspectY);
} // namespace DirectShowHelper
