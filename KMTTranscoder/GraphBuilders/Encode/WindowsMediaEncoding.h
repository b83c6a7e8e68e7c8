// The end of the graph of every Windows Media file.
#pragma once

#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"

#include <dshow.h>

namespace KMTWindowsMedia
{
// Adds the ASF writer behind the pins, of which one may be null, and gives it the profile's streams. It has no sink
// yet. A failure leaves its filters in the graph.
HRESULT BuildGraph(IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph, IPin* pVideoPin, IPin* pAPin,
                   CProfileWrapper& profileWrapper, IBaseFilter** ppWriter);
} // namespace KMTWindowsMedia
