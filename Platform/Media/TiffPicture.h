// TIFF files, which the codec library reads only in part: it gets the finished pixels of the first picture.
#pragma once

#include "Library.h"

#include <span>

namespace Media
{
inline constexpr char TiffReader[] = "rawvideo"; // for which the options are

bool IsTiff(std::span<const BYTE> head);
// Upright. A failure for a picture that is damaged, too large or of a kind that can't be converted.
HRESULT OpenTiff(IByteReader* file, IoPtr* pixels, Dictionary& options, AVRational* pixelAspect);
} // namespace Media
