#include "Id3Limits.h"

#include <algorithm>
#include <array>
#include <string>
#include <vector>
#include <zlib.h>

namespace Media
{
namespace
{
constexpr size_t MostUnpacked = 1 << 20; // of a tag
constexpr size_t MostFrames = 10'000;

// Small frames have the same size in all versions, and only of small ones a tag can hold so many.
bool HasTooManyFrames(std::string_view tag, size_t nameSize, size_t sizeEnd, size_t headSize)
{
    size_t count = 0;
    for (size_t at = 0; at + headSize < tag.size() && tag[at] && count <= MostFrames; ++count)
    {
        size_t size = 0;
        for (const char byte : tag.substr(at + nameSize, sizeEnd - nameSize))
            size = size << 8 | static_cast<unsigned char>(byte);
        at += headSize + size;
    }
    return count > MostFrames;
}

size_t CountUnpacked(std::string_view zipped, size_t most)
{
    std::array<Bytef, 0x4000> part;
    z_stream stream{};
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(zipped.data()));
    stream.avail_in = static_cast<uInt>(zipped.size());
    if (inflateInit(&stream) != Z_OK)
        return 0;
    do
    {
        stream.next_out = part.data();
        stream.avail_out = static_cast<uInt>(part.size());
    } while (inflate(&stream, Z_NO_FLUSH) == Z_OK && stream.total_out <= most);
    inflateEnd(&stream);
    return stream.total_out;
}

// Readers differ in how they get from one frame to the next and in how they read sizes, so each place is looked at that
// could be one, with the largest size that it could have.
bool HasOverfullFrames(std::string_view tag)
{
    constexpr size_t NameSize = 4, SizeEnd = 8, Flags = 9, Data = 14; // behind the header and the unpacked size
    constexpr char IsZipped = static_cast<char>(0x88);                // in version 3 or 4
    constexpr size_t MostNested = 64;
    const auto isOfName = [](char c) { return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9'); };
    size_t unpacked = 0;
    std::vector<size_t> chapterEnds;
    for (size_t at = 0; at + Data < tag.size(); ++at)
    {
        const std::string_view frame = tag.substr(at), name = frame.substr(0, NameSize);
        if (frame[Flags] & IsZipped && std::ranges::all_of(name, isOfName))
            unpacked += CountUnpacked(frame.substr(Data), MostUnpacked - unpacked);
        if (name == "CHAP" || name == "CTOC")
        {
            size_t size = 0;
            for (const char byte : frame.substr(NameSize, SizeEnd - NameSize))
                size = size << 8 | static_cast<unsigned char>(byte);
            std::erase_if(chapterEnds, [&](size_t end) { return end <= at; });
            chapterEnds.push_back(at + Data + size);
        }
        if (unpacked > MostUnpacked || chapterEnds.size() > MostNested)
            return true;
    }
    return false;
}
} // namespace

bool IsOverfullTag(std::string_view tag)
{
    if (HasTooManyFrames(tag, 4, 8, 10) || HasTooManyFrames(tag, 3, 6, 6) || HasOverfullFrames(tag))
        return true;
    // Some writers put a zero behind each byte that looks like the beginning of sound.
    if (tag.find(std::string_view("\xFF\0", 2)) == tag.npos)
        return false;
    std::string plain;
    for (char before = 0; const char byte : tag)
    {
        if (byte || before != '\xFF')
            plain += byte;
        before = byte;
    }
    return HasOverfullFrames(plain);
}
} // namespace Media
