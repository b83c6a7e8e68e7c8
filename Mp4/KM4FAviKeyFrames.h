// Tells key frames of old codecs by looking at the data, for AVI files without an index.
#pragma once

#include <cstdint>
#include <span>

// 0: a key frame. The depth is the bit depth of the stream.
using KM4FAviKeyFrameProbe = int (*)(std::span<const uint8_t> data, uint32_t depth);

// By the compression code as it stands in the file, whatever its case; null when nothing is known of the codec.
KM4FAviKeyFrameProbe FindAviKeyFrameProbe(uint32_t compression);
