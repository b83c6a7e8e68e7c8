// Single pictures from image files.
#pragma once

#include "Library.h"

namespace Media
{
// Reads the stream from its start. A damaged picture is refused, but for a JPEG or GIF of which most is there.
HRESULT LoadPicture(IStream* stream, FramePtr* picture);
} // namespace Media
