// What TagLib believes of a file without asking is judged here before it sees it.
#pragma once

#include <tiostream.h>

namespace Services
{
// TagLib goes down into the boxes of an MP4 file without a bound, and takes their sizes and counts as they are.
bool HasSoundBoxes(TagLib::IOStream& file);
} // namespace Services
