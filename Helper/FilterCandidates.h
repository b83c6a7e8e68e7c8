// The filters that the searches for a source and a splitter try, and what they know about media types.
//
// A media type is given as text: either the text of an object media type ("CONTAINER.AVI{…}") or a MIME type, whose
// parameters behind ';' don't count.
#pragma once

#include <dshow.h>

#include <string>
#include <vector>

namespace DirectShowHelper
{
// The caller of a search sets up the filters that it adds. Results aren't looked at.
struct IFilterConfigurationCallback
{
    virtual HRESULT ConfigureFilter(REFCLSID clsid, IBaseFilter* pFilter) = 0;     // added, not yet opened or connected
    virtual HRESULT PostConfigureFilter(REFCLSID clsid, IBaseFilter* pFilter) = 0; // opened or connected
    virtual ~IFilterConfigurationCallback() = default;
};

using CreateFilterFunction = HRESULT (*)(IGraphBuilder* pGraph, IBaseFilter** ppFilter);
using PostAddFunction = HRESULT (*)(IBaseFilter* pFilter, LPCWSTR mediaType);
// What follows once a filter works; it hands out the filter to go on from.
using NextFilterFunction = HRESULT (*)(IGraphBuilder* pGraph, IBaseFilter* pFilter, LPCWSTR mediaType,
                                       IFilterConfigurationCallback* pCallback, IBaseFilter** ppFilter);

struct FilterCandidate
{
    const wchar_t* m_strKey = L""; // media type it is for; empty: any
    CLSID m_clsid = GUID_NULL;     // GUID_NULL: made by m_pfnCreate
    const wchar_t* m_strName = L"";
    CreateFilterFunction m_pfnCreate = nullptr;
    PostAddFunction m_pfnPostAdd = nullptr;
    NextFilterFunction m_pfnNext = nullptr;
    bool m_bNextRequired = false; // the candidate fails with the next step
    double m_dPriority = 0;
    bool m_bStreamCapable = false; // opens a caller's IStream
    bool m_bLocalOnly = true;      // only for local files
    bool m_bContinueOnFailure = true;
};

// First the filters that are the first choice for the media type, then the others, each by priority.
HRESULT OrderFilterCandidates(std::vector<FilterCandidate>& candidates, LPCWSTR mediaType);

std::wstring NormalizeMediaTypeText(LPCWSTR mediaType);
bool MediaTypeMatches(LPCWSTR key, LPCWSTR mediaType);
// Is the candidate for this media type?
bool IsCandidateFor(const FilterCandidate& candidate, LPCWSTR mediaType);

// The type with which a source filter opens a file; DeleteMediaType frees it.
HRESULT GetAMMediaTypeFromMediaType(LPCWSTR mediaType, AM_MEDIA_TYPE** ppType);
} // namespace DirectShowHelper
