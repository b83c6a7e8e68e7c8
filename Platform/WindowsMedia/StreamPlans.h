// What the streams of a profile ask for, in the words of the encoders that stand in for their codecs.
#pragma once

#include "Media/Tracks.h"

#include <wmsdk.h>

#include <optional>

namespace WindowsMedia
{
struct PictureStream
{
    WORD number = 0;
    int width = 0, height = 0; // 0: as the pictures come
    AVRational frameRate{0, 1};
    REFERENCE_TIME keySpacing = 0;
    DWORD bitrate = 0;
    DWORD peakBitrate = 0;        // 0: none
    DWORD window = 0;             // milliseconds over which the peak is kept
    std::optional<DWORD> quality; // 0 to 100, in place of the bitrates
};
struct SoundStream
{
    WORD number = 0;
    int sampleRate = 0, channels = 0;
    DWORD bitrate = 0;
};
struct Streams
{
    std::optional<PictureStream> picture;
    std::optional<SoundStream> sound;
};
// Refuses a profile without streams, with two of a kind, or with a codec that nothing here may stand in for.
HRESULT ReadStreams(IWMProfile& profile, Streams* streams);

// Aspect and times are those of the pictures. May throw.
Media::PicturePlan PlanPicture(const PictureStream& stream, const Media::PictureFormat& source);
Media::SoundPlan PlanSound(const SoundStream& stream, bool hasPicture);
} // namespace WindowsMedia
