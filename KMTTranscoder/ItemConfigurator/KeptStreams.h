// The streams that a job keeps: the item names them, the profile limits them.
#pragma once

#include "Interfaces/KMTItems.h"
#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"

#include <vector>

// A title whose chapters are converted each on its own.
bool IsSplitByChapter(IKMTranscoderItemConfigurator* node);

struct KeptStream
{
    CComPtr<IKMTranscoderItemConfigurator> node;
    size_t place = 0; // among the source's streams of this kind
    LONG order = 0;
};
struct KeptStreams
{
    std::vector<KeptStream> video, audio, subpicture;
    size_t videoNodes = 0, audioNodes = 0, subpictureNodes = 0; // kept or not
};
// Those of a file stand in the order that the client wants; a disc's are put in order behind its source filter.
HRESULT GetKeptStreams(IKMTranscoderItemConfigurator* item, const CProfileWrapper& profile, KeptStreams& streams);

// Adds those with pictures and with sound; none where the item has no nodes for its streams.
HRESULT CountUsedStreams(IKMTranscoderItemConfigurator* item, const CProfileWrapper& profile, LONG* video, LONG* audio);

struct StreamLimits
{
    LONG video = 0, audio = 0, subpicture = 0;
};
// E_POINTER without a profile.
HRESULT GetStreamLimits(const CProfileWrapper& profile, StreamLimits& limits);
