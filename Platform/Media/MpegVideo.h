// What encoder and muxer must agree on about a stream of MPEG-1 or MPEG-2 pictures.
#pragma once

#include "Library.h"

namespace Media
{
// The number of the lowest level of MPEG-2 that holds such pictures, but none below the one asked for (0: Main).
int GetMpegLevel(int width, int height, AVRational rate, int64_t peakBitrate, int askedLevel);
// The decoder's buffer, by codec, level and bit_rate, which is the peak.
int GetMpegBufferBits(const AVCodecParameters& stream);
} // namespace Media
