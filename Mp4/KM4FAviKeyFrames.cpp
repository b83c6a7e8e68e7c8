/*
 * Judges from the bytes of an AVI video chunk whether the frame builds on earlier ones.
 * FindAviKeyFrameProbe picks a probe by the codec's compression code, and the caller then runs it
 * on the stream's chunks. A probe answers 0 for a key frame and something else for a dependent
 * one; data that it can't make sense of generally gives 0 too, and so counts as key. Probes keep
 * no state between chunks.
 */
#include "Mp4/KM4FAviKeyFrames.h"

#include "Mp4/KM4FBitReader.h"
#include "Mp4/KM4FRecords.h"

#include <algorithm>

namespace
{

using Data = std::span<const uint8_t>;

int ProbeMpeg4(Data data, uint32_t)
{
    if (data.size() == 1 && data[0] == 0x7F)
        return 1; // a placeholder for a dropped frame
    if (data.size() < 5)
        return 0;
    // Behind the start code 00 00 01 B6, the top two bits are the coding type, and 0 is an intra
    // frame; 64 is the lowest value with one of them set.
    return !data[0] && !data[1] && data[2] == 1 && data[3] == 0xB6 && data[4] >= 64;
}

int ProbeMpeg4Version3(Data data, uint32_t)
{
    return !data.empty() && data[0] & 0xC0;
}

int ProbeCinepak(Data data, uint32_t)
{
    return !data.empty() && data[0] & 1;
}

// Only a frame that skips nothing is complete.
int ProbeRle(Data data, uint32_t depth)
{
    if (depth != 4 && depth != 8)
        return 0;
    // Data come in pairs. A count of 0 is an escape: value 1 ends the picture, 2 jumps over pixels
    // and so keeps old ones, 3 or more starts literal pixels.
    for (size_t at = 0; at + 2 <= data.size();)
    {
        const uint8_t count = data[at];
        const uint8_t value = data[at + 1];
        at += 2;
        if (count)
            continue;
        if (value == 1)
            return 0;
        if (value == 2)
            return 1;
        if (value >= 3)
        {
            // Literals are padded to an even number of bytes: 5 pixels at depth 4 take 3 bytes, so
            // at moves on by 4.
            const size_t bytes = depth == 4 ? (value + 1u) / 2 : value;
            at += bytes + (bytes & 1);
        }
    }
    return 0;
}

int ProbeVideo1(Data data, uint32_t depth)
{
    if (depth != 8 && depth != 16)
        return 0;
    // Looks for a skip code, 0x84 to 0x87 in the high byte. The other codes must be stepped over
    // by their exact length, or colours would be read as codes.
    for (size_t at = 0; at + 2 <= data.size();)
    {
        const uint8_t low = data[at];
        const uint8_t high = data[at + 1];
        at += 2;
        if (!low && !high)
            return 0;
        if (high >= 0x84 && high <= 0x87)
            return 1;
        if (high >= 0x80)
            at += high >= 0x90 && depth == 8 ? 8 : 0;
        else if (depth == 8)
            at += 2;
        else
        {
            if (at + 2 > data.size())
                return 0;
            at += data[at + 1] < 0x80 ? 4 : 16; // the colour itself, and 2 or 14 bytes behind it
        }
    }
    return 0;
}

int ProbeRt21(Data data, uint32_t)
{
    return data.size() >= 19 && !data[18];
}

int ProbeIndeo3(Data data, uint32_t)
{
    return data.size() >= 19 && data[16] == 32 && !(data[18] & 4);
}

int ProbeIndeo4(Data data, uint32_t)
{
    return data.size() >= 3 && data[0] == 0xF8 && data[1] == 0xFF && (data[2] & 3) == 3 && data[2] & 0x1C;
}

int ProbeIndeo5(Data data, uint32_t)
{
    return !data.empty() && (data[0] & 0x1F) == 0x1F && data[0] & 0xE0;
}

int ProbeH263(Data data, uint32_t)
{
    if (data.size() < 6)
        return 0;
    // Nine bytes suffice, as the longest path below reads 22 + 13 + 3 + 3 + 18 + 3 = 62 bits.
    KM4FHeaderBits header(data.data(), static_cast<uint32_t>(std::min<size_t>(data.size(), 9)), false);
    if (header.Bits(22) != 0x20)
        return 0;
    header.Bits(13);
    const uint32_t format = header.Bits(3);
    if (format == 0 || format == 6)
        return 0;
    if (format != 7)
        return static_cast<int>(header.Bits(1));
    const uint32_t extended = header.Bits(3);
    if (extended >= 2)
        return 0;
    if (extended == 1)
        header.Bits(18);
    const uint32_t type = header.Bits(3);
    return type != 0 && type != 4;
}

int ProbeIntelH263(Data data, uint32_t)
{
    if (data.empty() || data.size() == 8)
        return 1;
    if (data.size() < 8)
        return 0;
    // Five bytes hold the 32 + 3 + 3 + 1 = 39 bits read here.
    KM4FHeaderBits header(data.data(), 5, false);
    header.Bits(32); // 22 + 8 bits, and two of the next five
    header.Bits(3);
    const uint32_t format = header.Bits(3);
    return format == 0 || format == 6 ? 0 : static_cast<int>(header.Bits(1));
}

struct KM4FProbeRow
{
    uint32_t compression;
    KM4FAviKeyFrameProbe probe;
};

// Letters must be in lower case, because the code searched for has been lowered; an entry with a
// capital would never match.
constexpr KM4FProbeRow kProbes[] = {
    {FourCC("xvid"), ProbeMpeg4},         {FourCC("divx"), ProbeMpeg4},
    {FourCC("dx50"), ProbeMpeg4},         {FourCC("sedg"), ProbeMpeg4},
    {FourCC("fmp4"), ProbeMpeg4},         {FourCC("3iv1"), ProbeMpeg4},
    {FourCC("3iv2"), ProbeMpeg4},         {FourCC("rmp4"), ProbeMpeg4},
    {FourCC("blz0"), ProbeMpeg4},         {FourCC("m4s2"), ProbeMpeg4},
    {FourCC("mp43"), ProbeMpeg4Version3}, {FourCC("div3"), ProbeMpeg4Version3},
    {FourCC("ap41"), ProbeMpeg4Version3}, {FourCC("cvid"), ProbeCinepak},
    {FourCC("rle "), ProbeRle},           {0x01000000, ProbeRle},
    {FourCC("msvc"), ProbeVideo1},        {FourCC("cram"), ProbeVideo1},
    {FourCC("rt21"), ProbeRt21},          {FourCC("iv32"), ProbeIndeo3},
    {FourCC("iv41"), ProbeIndeo4},        {FourCC("iv50"), ProbeIndeo5},
    {FourCC("d263"), ProbeH263},          {FourCC("h263"), ProbeH263},
    {FourCC("l263"), ProbeH263},          {FourCC("m263"), ProbeH263},
    {FourCC("s263"), ProbeH263},          {FourCC("t263"), ProbeH263},
    {FourCC("u263"), ProbeH263},          {FourCC("x263"), ProbeH263},
    {FourCC("i263"), ProbeIntelH263},
};

} // namespace

KM4FAviKeyFrameProbe FindAviKeyFrameProbe(uint32_t compression)
{
    uint32_t lowered = 0;
    for (int shift = 24; shift >= 0; shift -= 8)
    {
        // Only A to Z change, so 'XVID' finds 'xvid', while digits, spaces and 0x01000000 pass
        // through as they are.
        const uint32_t c = compression >> shift & 0xFF;
        lowered = lowered << 8 | (c >= 'A' && c <= 'Z' ? c + 32 : c);
    }
    const auto row = std::ranges::find(kProbes, lowered, &KM4FProbeRow::compression);
    return row == std::end(kProbes) ? nullptr : row->probe;
}
