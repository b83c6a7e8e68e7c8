// Single pictures from image files.
#pragma once

#include "Library.h"

namespace Media
{
enum class Damage
{
    Conceal,
    Refuse
};
// Reads the stream from its start.
HRESULT LoadPicture(IStream* stream, FramePtr* picture, Damage damage = Damage::Conceal);
} // namespace Media
