// Which reader of the codec library a file is for, by its content alone.
#pragma once

#include "LibraryIo.h"

namespace Media
{
struct FoundContainer
{
    const AVInputFormat* format = nullptr; // null: none
    int64_t junk = 0;                      // bytes in front that the reader wouldn't get past
};
// Also looks behind large tags and junk. io reads the same bytes, stands at their beginning, and stays there.
FoundContainer SearchContainer(AVIOContext* io, IByteReader* bytes);

// What holds more than anybody needs of the ID3 tags.
std::vector<ByteRange> FindOverfullTags(IByteReader* bytes);

// The texts of a FLAC file that are so many that the library, which compares each with all others, takes minutes.
std::vector<ByteRange> FindOverfullTexts(IByteReader* bytes);

// Those covers of a FLAC file that are too many to be kept in memory, as they are for each who opens it.
std::vector<ByteRange> FindLargeCovers(IByteReader* bytes);

// Where an AVI or ASF file tells its own size. The library takes the film's length for wrong when the size is, as after
// a broken download or behind a tag editor.
std::vector<ByteRange> FindToldSize(IByteReader* bytes);

// The names of those tracks of an MP4 file whose number is damaged. Where the film is in fragments, the library would
// count to a thousand million for each.
std::vector<ByteRange> FindTracksWithoutNumber(IByteReader* bytes);
} // namespace Media
