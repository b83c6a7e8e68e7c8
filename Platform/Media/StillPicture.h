// Single pictures from image files.
#pragma once

#include "Library.h"

namespace Media
{
constexpr int64_t MostPixels = 100'000'000; // of any picture that is decoded or made

enum class Damage
{
    Conceal,
    Refuse
};
// Reads the stream from its start.
HRESULT LoadPicture(IStream* stream, FramePtr* picture, Damage damage = Damage::Conceal);
} // namespace Media
