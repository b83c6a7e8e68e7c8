// What a track of a part is made of: which tracks are copied, and what their new sample entries need.
#pragma once

#include "Mp4/KM4FTrackParams.h"
#include "Mp4/KM4FTracks.h"

enum class KM4FCopiedRole
{
    Video,
    Audio,
    Subpicture,
};

// Takes over what a codec needs; false where the source lacks it.
using KM4FFillParams = bool (*)(const KM4FTrack* source, KM4FTrackParams& params);

struct KM4FCopiedCodec
{
    uint32_t fourcc;     // 0: any
    uint32_t objectType; // 0: any
    KM4FCopiedRole role;
    int32_t codecId;
    KM4FFillParams fill;
};

// Whether the track is copied at all.
bool IsCopied(const KM4FTrackInfo& info);
const KM4FCopiedCodec* FindCodec(const KM4FTrackInfo& info);
// Sound of most codecs does, whatever its marks say: careless writers mark the first sample alone.
bool StartsAtAnySample(const KM4FTrackInfo& info);
// Decoders of Vorbis give nothing for their first sample.
bool NeedsSampleBefore(const KM4FTrackInfo& info);
KM4FAc3Config Ac3FromSyncframe(std::span<const uint8_t> frame);
// A part has the first sample description only; samples that need another could not be decoded from it.
bool NeedsSeveralDescriptions(const KM4FTrack* track);
// Decoders of Opus drop as much of the start as the entry says, which is right only where the encoder began.
void ForgetPriming(KM4FTrack* track);

// The part of its media that a track shows, and when.
struct KM4FStretch
{
    uint64_t delay = 0; // movie timescale
    uint64_t mediaTime = 0;
    uint64_t duration = 0; // movie timescale; 0: to the end
};

// Nothing where the track shows several that don't follow each other.
std::optional<KM4FStretch> FindShownStretch(const KM4FTrack* track);
