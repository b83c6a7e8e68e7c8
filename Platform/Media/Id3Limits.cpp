#include "Id3Limits.h"

#include <algorithm>
#include <array>
#include <string>
#include <zlib.h>

namespace Media
{
namespace
{
constexpr size_t MostUnpacked = 1 << 20; // of a tag
constexpr size_t MostFrames = 10'000;

// The largest that could be meant.
size_t ReadSize(std::string_view digits)
{
    size_t size = 0;
    for (const char byte : digits)
        size = size << 8 | static_cast<unsigned char>(byte);
    return size;
}

// Small frames have the same size in all versions, and only of small ones a tag can hold so many.
bool HasTooManyFrames(std::string_view tag, size_t nameSize, size_t sizeEnd, size_t headSize)
{
    size_t count = 0;
    for (size_t at = 0; at + headSize < tag.size() && tag[at] && count <= MostFrames; ++count)
        at += headSize + ReadSize(tag.substr(at + nameSize, sizeEnd - nameSize));
    return count > MostFrames;
}

// Some writers put a zero behind each byte that looks like the beginning of sound.
size_t FindNext(std::string_view tag, size_t at, bool hasZeros)
{
    return at + (hasZeros && tag.substr(at, 2) == std::string_view("\xFF\0", 2) ? 2 : 1);
}

// The first two bytes of zipped data.
bool IsZlib(std::string_view data)
{
    return data.size() > 2 && (data[0] & 0xF) == 8 && ReadSize(data.substr(0, 2)) % 31 == 0;
}

struct Zipped
{
    size_t begin = 0, unpacked = 0; // not much more than is asked for
    size_t read = 0;
};
Zipped Unpack(std::string_view frame, bool hasZeros, size_t most)
{
    constexpr size_t Flags = 9, HeadSize = 14, PartSize = 0x100; // with the unpacked size
    constexpr char IsZipped = static_cast<char>(0x88);           // in version 3 or 4
    size_t at = 0;
    bool isZipped = false;
    for (size_t i = 0; i < HeadSize && at < frame.size(); at = FindNext(frame, at, hasZeros), ++i)
        isZipped |= i == Flags && frame[at] & IsZipped;
    const size_t begin = std::min(at, frame.size());
    if (!isZipped || !IsZlib(frame.substr(begin)))
        return {begin};
    std::string part;
    std::array<Bytef, 0x4000> unpacked;
    z_stream stream{};
    if (inflateInit(&stream) != Z_OK)
        return {begin};
    size_t read = 0;
    do
    {
        if (!stream.avail_in)
        {
            for (part.clear(); part.size() < PartSize && at < frame.size(); at = FindNext(frame, at, hasZeros))
                part += frame[at];
            stream.next_in = reinterpret_cast<Bytef*>(part.data());
            stream.avail_in = static_cast<uInt>(part.size());
            read += part.size();
        }
        stream.next_out = unpacked.data();
        stream.avail_out = static_cast<uInt>(unpacked.size());
    } while (inflate(&stream, Z_NO_FLUSH) == Z_OK && stream.total_out <= most);
    inflateEnd(&stream);
    return {begin, stream.total_out, read};
}

// Readers differ in how they get from one frame to the next, so each place is looked at that could be one. None takes a
// frame that is larger than the tag: most of what looks like a name is part of a cover.
size_t FindName(std::string_view tag, size_t at, size_t tagSize)
{
    constexpr size_t NameSize = 4;
    const auto isOfName = [](char c) { return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9'); };
    for (; at + NameSize <= tag.size(); ++at)
    {
        size_t letters = 0;
        while (letters < NameSize && isOfName(tag[at + NameSize - 1 - letters]))
            ++letters;
        if (letters < NameSize)
            at += NameSize - 1 - letters; // no name has the other one
        else if (at + NameSize < tag.size() && (size_t{tag[at + NameSize] & 0x7Fu} << 21) <= tagSize)
            return at;
    }
    return tag.npos;
}
} // namespace

std::vector<ByteRange> FindOverfullParts(std::string_view tag, size_t tagSize)
{
    constexpr size_t NameSize = 4, SizeSize = 4, HeadSize = 10, MostNested = 64, MostParts = 64;
    const std::vector<ByteRange> all{{0, static_cast<int64_t>(tag.size())}};
    if (HasTooManyFrames(tag, 4, 8, 10) || HasTooManyFrames(tag, 3, 6, 6))
        return all;
    std::vector<ByteRange> parts;
    size_t unpacked = 0, read = 0;
    std::vector<size_t> chapterEnds;
    for (size_t at = FindName(tag, 0, tagSize); at != tag.npos; at = FindName(tag, at + 1, tagSize))
    {
        const std::string_view frame = tag.substr(at), name = frame.substr(0, NameSize);
        const Zipped plain = Unpack(frame, false, MostUnpacked - unpacked),
                     withZeros = Unpack(frame, true, MostUnpacked - unpacked);
        const size_t more = std::max(plain.unpacked, withZeros.unpacked);
        read += plain.read + withZeros.read;
        if (unpacked + more <= MostUnpacked)
            unpacked += more;
        else
            parts.push_back({static_cast<int64_t>(at + plain.begin),
                             static_cast<int64_t>(std::min(at + withZeros.begin + 1, tag.size()))});
        if (name == "CHAP" || name == "CTOC")
        {
            std::erase_if(chapterEnds, [&](size_t end) { return end <= at; });
            chapterEnds.push_back(at + HeadSize + 2 * ReadSize(frame.substr(NameSize, SizeSize))); // with zeros
        }
        // Zipped frames don't overlap, so each byte is read once in either way.
        if (chapterEnds.size() > MostNested || parts.size() > MostParts || read > 2 * tag.size() + MostUnpacked)
            return all;
    }
    return parts;
}
} // namespace Media
