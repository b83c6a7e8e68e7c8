// ID3 tags can be made to hurt: zipped texts and pictures, of which some kilobytes make gigabytes, chapters within
// chapters without an end, and hundreds of thousands of frames, each of which is compared with all others. The
// libraries follow them all.
#pragma once

#include "Media/LibraryIo.h"

#include <string_view>

namespace Media
{
// What has to be hidden of a tag's content, or of a part of it, because it holds more than anybody needs: all of it, or
// the first bytes of a zipped frame, without which nobody can unpack it. tagSize: as the tag tells it, though the file may
// end before.
std::vector<ByteRange> FindOverfullParts(std::string_view content, size_t tagSize);
} // namespace Media
