// Files can claim pictures of any size, and the codec libraries believe them.
#pragma once

#include <cstdint>

struct AVFormatContext;

namespace Media
{
constexpr int64_t MostPixels = 100'000'000; // of any picture that is decoded or made; NewCodec tells it to decoders

// The library's search for what the streams hold, with its result. Pictures beyond the limit get the size 0 x 0.
int FindStreamInfo(AVFormatContext& file);
} // namespace Media
