// The orientation tag of JPEG and PNG files, which the codec libraries don't tell.
#pragma once

#include "Media/LibraryIo.h"

#include <optional>

namespace Media
{
struct ExifOrientation
{
    WORD type;  // 3: SHORT, as it should be
    WORD value; // the first two bytes
    bool SwapsSides() const { return type == 3 && value >= 5 && value <= 8; }
};
std::optional<ExifOrientation> ReadExifOrientation(IByteReader* file);
} // namespace Media
