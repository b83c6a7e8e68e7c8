// ID3 tags can be made to hurt: zipped texts and pictures, of which some kilobytes make gigabytes, chapters within
// chapters without an end, and hundreds of thousands of frames, each of which is compared with all others. The libraries
// follow them all.
#pragma once

#include <string_view>

namespace Media
{
// Whether the content of a tag, or a part of it, holds more than anybody needs.
bool IsOverfullTag(std::string_view content);
} // namespace Media
