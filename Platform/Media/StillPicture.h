// Single pictures from image files.
#pragma once

#include "Library.h"

namespace Media
{
enum class Damage
{
    Conceal, // of a JPEG most must be there
    Refuse
};
// Reads the stream from its start.
HRESULT LoadPicture(IStream* stream, FramePtr* picture, Damage damage = Damage::Conceal);
} // namespace Media
