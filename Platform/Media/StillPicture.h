// Single pictures from image files.
#pragma once

#include "Library.h"

namespace Media
{
// Reads the stream from its start.
HRESULT LoadPicture(IStream* stream, FramePtr* picture);
} // namespace Media
