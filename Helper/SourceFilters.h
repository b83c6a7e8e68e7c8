// The first filters of a decoding graph: the source, and the splitter behind it.
#pragma once

#include "Helper/FilterCandidates.h"

namespace DirectShowHelper
{
// Opens the stream or the path or URI (one of them may be null) with the first source filter that can. What is handed
// out is the filter whose pins carry the streams: the splitter where one was needed, else the source.
HRESULT AddSourceFilterToGraph(IGraphBuilder* pGraph, IStream* pStream, LPCWSTR path, LPCWSTR mediaType,
                               IFilterConfigurationCallback* pCallback, IBaseFilter** ppFilter);

HRESULT AddMultipleAudioSource(IGraphBuilder* pGraph, IBaseFilter** ppFilter);
HRESULT AddSplitter(IGraphBuilder* pGraph, IBaseFilter* pUpstream, LPCWSTR mediaType,
                    IFilterConfigurationCallback* pCallback, IBaseFilter** ppSplitter);
HRESULT AddDVSplitter(IGraphBuilder* pGraph, IBaseFilter* pUpstream, LPCWSTR mediaType,
                      IFilterConfigurationCallback* pCallback, IBaseFilter** ppSplitter);
HRESULT ConfigureKavoMP4Splitter(IBaseFilter* pFilter, LPCWSTR mediaType);
} // namespace DirectShowHelper
