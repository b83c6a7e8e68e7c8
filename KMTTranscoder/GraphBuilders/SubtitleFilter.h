// The filter that draws an item's subtitle files into the pictures.
#pragma once

#include "KMTTranscoder/GraphBuilders/GraphFactories.h"
#include "Runtime/KMRuntimeLogger.h"

namespace GraphBuilders
{
// Null with S_OK when the item has no such option, or when it is switched off.
HRESULT GetEnabledSubtitleOption(IKMTranscoderOptions* pOptions, IKMTranscoderOptionSubtitle** ppOption);
// Hands over files and font. What the filter refuses is left out; a file that can't be read fails the run.
HRESULT ConfigureSubtitleFilter(IBaseFilter* pFilter, IKMTranscoderOptionSubtitle* pOption);
// For encoder factories, whose pictures may have come past the picture stages (timelines): moves the pin behind a new
// subtitle filter, when the option asks for one and the graph has none yet. Failures are logged as the caller's.
HRESULT AppendSubtitleFilter(IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph, CComPtr<IPin>& pVPin,
                             const KMRuntimeLogger::Location& location = KMRuntimeLogger::Location::current());
} // namespace GraphBuilders
