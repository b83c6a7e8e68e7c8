/*
 * Finds the seeking interface that stands for a graph's source, by walking the filters of the
 * graph and then the output pins of the filter found. An output qualifies by the major type of its
 * present connection, so the search needs a graph that is already connected. The sound lookup goes
 * from the caller's wishes to the known sources and ends at the graph itself, while the video
 * lookup gives up after the known sources.
 */
#include "KMTTranscoder/ItemProcessor/MediaSeekingLookup.h"

#include "Helper/DirectShowHelper.h"

#include <KavoFilters.h>
#include <wmsdk.h>

#include <algorithm>
#include <initializer_list>

namespace
{
// Sources whose output pins are asked in place of the graph.
const struct
{
    // Class or name is enough for a match.
    CLSID clsid;
    const wchar_t* name;
} KnownSeekingFilterTable[] = {{CLSID_WMAsfReader, L"WM Asf Reader"}};

// An output that isn't connected ends the search.
CComPtr<IMediaSeeking> GetOutputSeeking(IBaseFilter* pFilter, std::initializer_list<GUID> majorTypes)
{
    CComPtr<IMediaSeeking> pSeeking;
    if (!pFilter)
        return pSeeking;
    DirectShowHelper::CPinEnumerator pins(pFilter);
    for (CComPtr<IPin> pPin; SUCCEEDED(pins.NextByDirection(&pPin, PINDIR_OUTPUT));)
    {
        AM_MEDIA_TYPE type{};
        if (FAILED(pPin->ConnectionMediaType(&type)))
            break;
        // Copied out before FreeMediaType, which must be called for a type that
        // ConnectionMediaType has filled, as it may own a format block.
        const GUID major = type.majortype;
        FreeMediaType(type);
        if (std::ranges::find(majorTypes, major) != majorTypes.end())
        {
            // The first output of a wanted type decides: if it has no IMediaSeeking, the result is
            // null and later pins aren't asked.
            pPin.QueryInterface(&pSeeking);
            break;
        }
    }
    return pSeeking;
}

CComPtr<IMediaSeeking> GetKnownSeeking(IFilterGraph* pGraph, std::initializer_list<GUID> majorTypes)
{
    for (const auto& row : KnownSeekingFilterTable)
        if (const auto pSeeking = GetOutputSeeking(FindFilterByClsidOrName(pGraph, row.clsid, row.name), majorTypes))
            return pSeeking;
    return nullptr;
}
} // namespace

CComPtr<IBaseFilter> FindFilterByClsidOrName(IFilterGraph* pGraph, REFCLSID clsid, const std::wstring& name)
{
    if (!pGraph)
        return nullptr;
    DirectShowHelper::CFilterEnumerator filters(pGraph);
    for (CComPtr<IBaseFilter> pFilter; filters.Next(&pFilter) == S_OK;)
    {
        CLSID ownClass = GUID_NULL;
        CComBSTR ownName;
        // Both tests are made on one filter before the next is fetched, so an earlier filter with
        // the name wins over a later one with the class.
        if (clsid != GUID_NULL && SUCCEEDED(pFilter->GetClassID(&ownClass)) && ownClass == clsid)
            return pFilter;
        if (!name.empty() && SUCCEEDED(DirectShowHelper::GetFilterName(pFilter, &ownName)) && ownName.Text() == name)
            return pFilter;
    }
    return nullptr;
}

CComPtr<IMediaSeeking> GetAudioMediaSeeking(IFilterGraph* pGraph, REFCLSID clsid, const std::wstring& name)
{
    const std::initializer_list<GUID> sound = {MEDIATYPE_Audio, MEDIATYPE_Stream};
    // Two searches with one criterion each make the class win over the name wherever the filters
    // stand in the graph. A filter that is found but gives no seeking also leads on to the next
    // attempt.
    CComPtr<IMediaSeeking> pSeeking = GetOutputSeeking(FindFilterByClsidOrName(pGraph, clsid, {}), sound);
    if (!pSeeking)
        pSeeking = GetOutputSeeking(FindFilterByClsidOrName(pGraph, GUID_NULL, name), sound);
    if (!pSeeking)
        pSeeking = GetKnownSeeking(pGraph, sound);
    if (!pSeeking && pGraph)
        pGraph->QueryInterface(&pSeeking);
    return pSeeking;
}

CComPtr<IMediaSeeking> GetVideoMediaSeeking(IFilterGraph* pGraph)
{
    return GetKnownSeeking(pGraph, {MEDIATYPE_Video});
}
