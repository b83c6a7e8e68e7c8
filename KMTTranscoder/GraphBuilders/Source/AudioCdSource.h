// The source part of a graph for one track of an audio CD.
#pragma once

#include "Interfaces/KMTItems.h"

#include <KavoDiscs.h>
#include <dshow.h>

namespace GraphBuilders
{
struct AudioCdBlocks
{
    LONG first = 0, count = 0, size = 0;
    bool IsAudio() const; // no other track can be a source
};
HRESULT GetAudioCdBlocks(IKMCdRipTrackInfo* pTrackInfo, AudioCdBlocks& blocks);

// Adds the filter that plays the blocks, with the Gracenote configuration of the item's options where they have one.
// Hands out its PCM pin and the description of the source.
HRESULT AddAudioCdSource(IGraphBuilder* pGraph, IKMCdRipBlockAccess* pBlockAccess, const AudioCdBlocks& blocks,
                         IKMTranscoderOptions* pOptions, IPin** ppPin, IKMRTTObjectInfo** ppObjectInfo);
} // namespace GraphBuilders
