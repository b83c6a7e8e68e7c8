/*
 * Picks the codec library's reader for a file by its bytes, and lists byte ranges in ID3, FLAC,
 * AVI, ASF and MP4 data that need special treatment. SearchContainer asks the library first and
 * looks behind tags only when the answer is weak. The other searches walk the file's own chain of
 * blocks, chunks or boxes, each from absolute positions, so they share no state and can run in any
 * order. Sizes in the file may be damaged: walks end at a short read or at a fixed number of
 * steps.
 */
#include "ContainerSearch.h"

#include "Id3Limits.h"
#include "Windows/ThreadLocale.h"

#include <algorithm>
#include <limits>
#include <string>

extern "C"
{
#include <libavutil/intreadwrite.h>
}

namespace Media
{
namespace
{
constexpr ULONG SearchedBytes = 1 << 20;
constexpr size_t MostTags = 16;

// A failed read gives an empty string and one at the end of the file a short one, so callers must
// compare the size before they look at bytes.
std::string ReadBytes(IByteReader* bytes, int64_t position, ULONG size)
{
    std::string data(size, '\0');
    ULONG read = 0;
    data.resize(SUCCEEDED(bytes->ReadAt(position, data.data(), size, &read)) ? read : 0);
    return data;
}

// What stands in the ID3 tag that begins there; an end of 0: there is none.
ByteRange FindTag(IByteReader* bytes, int64_t position)
{
    constexpr int HeaderSize = 10, HasFooter = 0x10;
    const std::string header = ReadBytes(bytes, position, HeaderSize);
    if (header.size() < HeaderSize || !header.starts_with("ID3"))
        return {};
    // The last four header bytes carry seven bits each: 00 00 02 01 is 2 << 7 | 1 = 257. The range
    // leaves out the header, so such a tag at 0 is 10 to 267, or to 277 with a footer. Its end is
    // where the next tag may begin.
    int size = 0;
    for (const char digit : header.substr(6))
        size = size << 7 | (digit & 0x7F);
    position += HeaderSize;
    return {position, position + size + (header[5] & HasFooter ? HeaderSize : 0)};
}

// Of all tags in front.
std::vector<ByteRange> FindTags(IByteReader* bytes)
{
    std::vector<ByteRange> tags;
    for (ByteRange tag = FindTag(bytes, 0); tag.end && tags.size() < MostTags; tag = FindTag(bytes, tag.end))
        tags.push_back(tag);
    return tags;
}

// Wave and AIFF files have them in chunks.
std::vector<ByteRange> FindTagsInChunks(IByteReader* bytes)
{
    constexpr int MostChunks = 1000, HeaderSize = 8;
    const std::string head = ReadBytes(bytes, 0, 12);
    const bool isWave = head.ends_with("WAVE");
    std::vector<ByteRange> tags;
    if (!isWave && !head.ends_with("AIFF") && !head.ends_with("AIFC"))
        return tags;
    // Behind the outer name, size and type, 12 bytes in all, comes the first chunk.
    int64_t position = static_cast<int64_t>(head.size());
    for (int i = 0; i < MostChunks; ++i)
    {
        const std::string chunk = ReadBytes(bytes, position, HeaderSize);
        if (chunk.size() < HeaderSize)
            break;
        position += HeaderSize;
        if (chunk.starts_with("ID3 ") || chunk.starts_with("id3 "))
            tags.push_back(FindTag(bytes, position));
        // Wave counts with the low byte first, AIFF with the high one. A chunk of odd size is
        // followed by a filler byte that its size leaves out: 5 moves on by 6.
        const int64_t size = isWave ? AV_RL32(chunk.data() + 4) : AV_RB32(chunk.data() + 4);
        position += size + size % 2;
    }
    return tags;
}

struct FlacBlock : ByteRange
{
    int kind = 0;
};
std::vector<FlacBlock> FindFlacBlocks(IByteReader* bytes)
{
    constexpr int HeaderSize = 4, MostBlocks = 1000, IsLast = 0x80, KindBits = 0x7F;
    std::vector<FlacBlock> blocks;
    if (ReadBytes(bytes, 0, HeaderSize) != "fLaC")
        return blocks;
    // The step reads blocks.back(), which exists because each round that doesn't break has added a
    // block.
    for (int64_t position = HeaderSize; blocks.size() < MostBlocks; position = blocks.back().end)
    {
        const std::string header = ReadBytes(bytes, position, HeaderSize);
        if (header.size() < HeaderSize)
            break;
        const int64_t begin = position + HeaderSize;
        // One byte holds the mark of the last block and the kind, three more the size: 84 00 01 00
        // is a last block of kind 4 with 256 bytes. The range is that of the content, without
        // these four bytes.
        blocks.push_back({{begin, begin + AV_RB24(header.data() + 1)}, header[0] & KindBits});
        if (header[0] & IsLast)
            break;
    }
    return blocks;
}

// Takes the content of a track's box and walks the boxes in it. The number is good if its highest
// bit is clear, so that it isn't negative as a signed one. A header that is missing or cut off
// counts as no number.
bool HasTrackNumber(std::string_view track)
{
    constexpr size_t HeaderSize = 8;
    while (track.size() > HeaderSize)
    {
        if (track.substr(4, 4) == "tkhd")
        {
            const size_t number = HeaderSize + (track[HeaderSize] == 1 ? 20 : 12); // behind times of 64 or 32 bits
            return number < track.size() && !(track[number] & 0x80);
        }
        const size_t size = AV_RB32(track.data());
        if (size < HeaderSize)
            break;
        // A box may claim more than was read, and remove_prefix must not go beyond the end.
        track.remove_prefix(std::min(size, track.size()));
    }
    return false;
}

// The mark, followed by the head of the stream's description.
size_t FindFlac(std::string_view data)
{
    // Four letters alone could turn up by chance in other data. So the next block must also be of
    // kind 0, whether or not it is the last one, and 34 bytes (0x22) long. Size needs its explicit
    // length because it begins with zero bytes.
    constexpr std::string_view Mark = "fLaC", Size{"\0\0\x22", 3};
    size_t at = data.find(Mark);
    while (at != data.npos && !(at + 8 <= data.size() && !(data[at + 4] & 0x7F) && data.substr(at + 5, 3) == Size))
        at = data.find(Mark, at + 1);
    return at;
}

const AVInputFormat* Recognise(std::string data)
{
    // The size is taken before the padding is added: the library wants zeros behind the data but
    // mustn't count them as content.
    const int size = static_cast<int>(data.size());
    data.append(AVPROBE_PADDING_SIZE, '\0');
    const AVProbeData probe{"", reinterpret_cast<unsigned char*>(data.data()), size, nullptr};
    // The library returns only what scores higher than this, so a score of exactly
    // AVPROBE_SCORE_RETRY is still enough.
    int toBeat = AVPROBE_SCORE_RETRY - 1;
    const CPlainLocale locale;
    return av_probe_input_format2(&probe, 1, &toBeat);
}
} // namespace

FoundContainer SearchContainer(AVIOContext* io, IByteReader* bytes)
{
    // The library doesn't know small ones that have a preview behind their end.
    if (ReadBytes(bytes, 0, 3) == "\xFF\xD8\xFF")
        return {av_find_input_format("jpeg_pipe")};
    const AVInputFormat* guess = nullptr;
    const int score = av_probe_input_buffer2(io, &guess, "", nullptr, 0, 0);
    if (guess && std::string_view(guess->name) == "apng") // a photo for us: its first picture, which any reader shows
        return {av_find_input_format("png_pipe")};
    if (score >= AVPROBE_SCORE_EXTENSION)
        return {guess};
    // The library looks at the first megabyte, and takes all for MP3 that has nothing but a tag there.
    const std::vector<ByteRange> tags = FindTags(bytes);
    // With no tags this is 0, and the search for FLAC below runs from the beginning of the file.
    const int64_t behindTags = tags.empty() ? 0 : tags.back().end;
    std::string data = ReadBytes(bytes, behindTags, SearchedBytes);
    // FLAC right behind the tags reports no junk, as the reader passes tags itself. If tags end at
    // 1000 and the mark stands 300 bytes later, junk is 1300: the tags count too.
    if (const size_t flac = FindFlac(data); flac != data.npos)
        return {av_find_input_format("flac"), flac ? behindTags + static_cast<int64_t>(flac) : 0};
    // Without tags the library has already seen these bytes, so its first guess stands, weak or
    // null as it may be.
    const AVInputFormat* const behind = behindTags ? Recognise(std::move(data)) : nullptr;
    return {behind ? behind : guess};
}

std::vector<ByteRange> FindOverfullTags(IByteReader* bytes)
{
    std::vector<ByteRange> tags = FindTags(bytes), overfull;
    if (tags.empty())
        tags = FindTagsInChunks(bytes);
    LONGLONG length = 0;
    bytes->GetLength(&length);
    for (size_t i = 0; i < tags.size(); ++i)
    {
        const auto [begin, end] = tags[i];
        // Only tags in chunks can be so many, since FindTags stops at this number. Those beyond it
        // are listed whole, without being read.
        if (i >= MostTags)
        {
            overfull.push_back(tags[i]);
            continue;
        }
        // A tag may claim to reach beyond the file. Only what exists is read, while the claimed
        // size goes along as the second argument. The parts count from the tag's beginning and are
        // moved to positions in the file.
        const auto size = static_cast<ULONG>(std::max<int64_t>(0, std::min<int64_t>(end, length) - begin));
        for (const ByteRange& part : FindOverfullParts(ReadBytes(bytes, begin, size), static_cast<size_t>(end - begin)))
            overfull.push_back({begin + part.begin, begin + part.end});
    }
    return overfull;
}

std::vector<ByteRange> FindOverfullTexts(IByteReader* bytes)
{
    constexpr int Texts = 4;
    constexpr uint32_t MostTexts = 10'000;
    std::vector<ByteRange> overfull;
    for (const FlacBlock& block : FindFlacBlocks(bytes))
    {
        if (block.kind != Texts)
            continue;
        // The block begins with the size of the writer's name, then the name, then the number of
        // texts, both numbers with the low byte first. A name of 32 bytes puts the number at begin
        // + 36. If the first read is short, it stands in for the second one, so that the check of
        // the size below fails.
        const std::string writer = ReadBytes(bytes, block.begin, 4);
        const std::string count =
            writer.size() < 4 ? writer : ReadBytes(bytes, block.begin + 4 + AV_RL32(writer.data()), 4);
        if (count.size() == 4 && AV_RL32(count.data()) > MostTexts)
            overfull.push_back(block);
    }
    return overfull;
}

std::vector<ByteRange> FindLargeCovers(IByteReader* bytes)
{
    constexpr int Cover = 6;
    constexpr int64_t MostBytes = 32 << 20;
    std::vector<ByteRange> covers;
    int64_t size = 0;
    for (const FlacBlock& block : FindFlacBlocks(bytes))
    {
        if (block.kind != Cover)
            continue;
        // The sum includes covers already listed, so once it is over the limit all later ones are
        // listed too. Of covers with 20, 10 and 5 MB only the third is: 20 and 30 fit, 35 doesn't.
        size += block.end - block.begin;
        if (size > MostBytes)
            covers.push_back(block);
    }
    return covers;
}

std::vector<ByteRange> FindToldSize(IByteReader* bytes)
{
    constexpr int64_t AsfHeaderSize = 30, ObjectHeaderSize = 24, FileSize = 40;
    constexpr int MostObjects = 100;
    constexpr std::string_view AsfHeader{"\x30\x26\xB2\x75\x8E\x66\xCF\x11\xA6\xD9\x00\xAA\x00\x62\xCE\x6C", 16},
        FileProperties{"\xA1\xDC\xAB\x8C\x47\xA9\xCF\x11\x8E\xE4\x00\xC0\x0C\x20\x53\x65", 16};
    const std::string head = ReadBytes(bytes, 0, 16);
    if (head.starts_with("RIFF") && head.substr(8, 3) == "AVI")
        return {{4, 8}};
    int64_t position = AsfHeaderSize;
    for (int i = 0; i < MostObjects && head == AsfHeader; ++i)
    {
        const std::string object = ReadBytes(bytes, position, ObjectHeaderSize);
        if (object.starts_with(FileProperties))
            return {{position + FileSize, position + FileSize + 8}};
        // A short read becomes size 0, which ends the walk. So does any size below that of the
        // header, which would otherwise let the walk stall.
        const int64_t size = object.size() < ObjectHeaderSize ? 0 : AV_RL32(object.data() + 16);
        if (size < ObjectHeaderSize)
            break;
        position += size;
    }
    return {};
}

std::vector<ByteRange> FindTracksWithoutNumber(IByteReader* bytes)
{
    constexpr int64_t NameSize = 4, HeaderSize = 8, LongHeaderSize = 16;
    constexpr ULONG MostRead = 0x10000; // the header comes first
    constexpr int MostBoxes = 100'000;
    std::vector<ByteRange> names;
    bool isInMovie = false, hasFragments = false;
    int64_t position = 0;
    for (int i = 0; i < MostBoxes; ++i)
    {
        const std::string header = ReadBytes(bytes, position, LongHeaderSize);
        if (header.size() < LongHeaderSize)
            break;
        const std::string_view name = std::string_view(header).substr(NameSize, NameSize);
        const uint32_t told = AV_RB32(header.data());
        // A size of 1 means that the real one follows the name in 64 bits. One too large for a
        // signed number turns negative and fails the next check, which also keeps position from
        // overflowing.
        const int64_t size = told == 1 ? static_cast<int64_t>(AV_RB64(header.data() + HeaderSize)) : told;
        if (size < HeaderSize || size > std::numeric_limits<int64_t>::max() - position ||
            (isInMovie && (name == "mdat" || name == "moof"))) // what follows the description
            break;
        isInMovie |= name == "moov";
        hasFragments |= name == "mvex";
        if (name == "trak" && !HasTrackNumber(ReadBytes(bytes, position + HeaderSize,
                                                        static_cast<ULONG>(std::min<int64_t>(size, MostRead)))))
            names.push_back({position + NameSize, position + HeaderSize});
        // For the movie box only its header is skipped, so the next rounds visit the boxes inside
        // it; all others are passed as a whole.
        position += name == "moov" ? HeaderSize : size;
    }
    // The sign of fragments may come behind the tracks, so names are gathered first and dropped
    // here if there was none.
    return hasFragments ? names : std::vector<ByteRange>();
}
} // namespace Media
