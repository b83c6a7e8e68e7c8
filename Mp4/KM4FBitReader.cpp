/*
 * Reads fixed-width and Exp-Golomb fields from a byte buffer and uses them to get profile, level,
 * pixel aspect and entropy mode out of H.264 and MPEG-4 Part 2 headers. ReadBits is the base on
 * which SkipBits, ReadUe and ReadSe rest; the parsers reach it through KM4FHeaderBits, whose
 * lasting error lets them read a run of fields and check once. The MPEG-4 functions take a stream
 * with start codes and find their headers with FindStartCode; two of them edit the caller's buffer
 * in place.
 */
#include "Mp4/KM4FBitReader.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace
{

struct Ratio
{
    uint8_t width;
    uint8_t height;
};

// Indexed by the aspect code of the stream, so code 2 gives 12:11. Code 0, unspecified, counts as
// square pixels like code 1.
constexpr Ratio kAvcAspects[] = {{1, 1},   {1, 1},   {12, 11}, {10, 11}, {16, 11}, {40, 33}, {24, 11},
                                 {20, 11}, {32, 11}, {80, 33}, {18, 11}, {15, 11}, {64, 33}, {160, 99}};
constexpr Ratio kMpeg4Aspects[] = {{1, 1}, {1, 1}, {12, 11}, {10, 11}, {16, 11}, {40, 33}};

// The values are dropped, but they must be decoded all the same: a list stops sending deltas once
// next becomes 0, so its length in bits depends on its content.
void SkipScalingList(KM4FHeaderBits& bits, unsigned entries)
{
    int64_t last = 8;
    int64_t next = 8;
    for (unsigned i = 0; i < entries && !bits.Result(); ++i)
    {
        // The double modulo keeps the result in 0 to 255 for negative sums too: 8 with a delta of
        // -10 gives -2, then 254.
        if (next)
            next = ((last + bits.Se()) % 256 + 256) % 256;
        if (next)
            last = next;
    }
}

// The next 00 00 01 xx at or after from; size when there is none.
uint32_t FindStartCode(const uint8_t* data, uint32_t size, uint32_t from)
{
    // A match needs the byte behind 00 00 01 as well, so callers may read data[at + 3] unchecked.
    // Testing size first keeps size - 4 from wrapping.
    for (uint32_t at = from; size >= 4 && at <= size - 4; ++at)
        if (!data[at] && !data[at + 1] && data[at + 2] == 1)
            return at;
    return size;
}

} // namespace

// The reader only points into data, which must outlive it.
void BitReaderInit(KM4FBitReader* reader, const uint8_t* data, uint32_t size, bool emulationPrevention)
{
    *reader = {data, data + size, 0, 0, emulationPrevention, 0};
}

KM4FError ReadBits(KM4FBitReader* reader, uint32_t count, uint32_t* value)
{
    if (!reader || !value || count > 32)
        return KM4F_BadArgument;
    // A copy of the whole reader, zero count included, so that running out of data halfway through
    // a field can be undone. The value is left untouched then.
    const KM4FBitReader before = *reader;
    uint64_t bits = 0;
    for (uint32_t needed = count; needed;)
    {
        if (!reader->bitsLeft)
        {
            // The byte after two zero bytes is judged only when it is about to be loaded, so the
            // count carries over from one call to the next.
            const bool skip = reader->emulationPrevention && reader->zeroCount == 2 &&
                              reader->position != reader->end && *reader->position == 3;
            if (skip)
            {
                ++reader->position;
                reader->zeroCount = 0;
            }
            if (reader->position == reader->end)
            {
                *reader = before;
                return KM4F_End;
            }
            reader->current = *reader->position++;
            reader->bitsLeft = 8;
            reader->zeroCount = reader->current ? 0 : reader->zeroCount + 1;
        }
        const uint32_t now = std::min(needed, reader->bitsLeft);
        // The unread bits of current stay at its top. Reading 3 bits from 0xB4 gives 0xB4 >> 5 = 5
        // and leaves 0xA0 with 5 bits to go.
        bits = bits << now | reader->current >> (8 - now);
        reader->current = static_cast<uint8_t>(reader->current << now);
        reader->bitsLeft -= now;
        needed -= now;
    }
    *value = static_cast<uint32_t>(bits);
    return KM4F_Ok;
}

// Goes in steps of 32, the most ReadBits takes: 70 bits are 32, 32 and 6. A failure undoes only
// the step it happens in.
KM4FError SkipBits(KM4FBitReader* reader, uint32_t count)
{
    uint32_t dropped = 0;
    for (; count > 32; count -= 32)
        if (const KM4FError error = ReadBits(reader, 32, &dropped))
            return error;
    return ReadBits(reader, count, &dropped);
}

// Counts zeros up to the first 1, then reads as many bits again: 00101 has two zeros and a rest of
// 1, so the value is 4 - 1 + 1 = 4. On a failure the bits of the prefix stay consumed.
KM4FError ReadUe(KM4FBitReader* reader, uint32_t* value)
{
    uint32_t zeros = 0;
    for (uint32_t bit = 0;; ++zeros)
    {
        if (const KM4FError error = ReadBits(reader, 1, &bit))
            return error;
        if (bit)
            break;
        if (zeros == 32)
            return KM4F_End; // no 32-bit value has a longer prefix
    }
    uint32_t rest = 0;
    if (const KM4FError error = ReadBits(reader, zeros, &rest))
        return error;
    *value = static_cast<uint32_t>((uint64_t{1} << zeros) - 1 + rest);
    return KM4F_Ok;
}

// Codes 0, 1, 2, 3, 4 stand for 0, 1, -1, 2, -2: odd ones are positive. The sum is taken in 64
// bits so that code + 1 cannot wrap.
KM4FError ReadSe(KM4FBitReader* reader, int32_t* value)
{
    uint32_t code = 0;
    if (const KM4FError error = ReadUe(reader, &code))
        return error;
    const int64_t half = (int64_t{code} + 1) / 2;
    *value = static_cast<int32_t>(code & 1 ? half : -half);
    return KM4F_Ok;
}

// Most fields are read only to reach the aspect ratio near the end, so their order and number must
// follow the H.264 syntax exactly. Profile, constraints and level are stored first and stay stored
// when a later field fails.
KM4FError ParseAvcSps(KM4FAvcSpsInfo* info, const uint8_t* data, uint32_t size)
{
    if (!info || !data)
        return KM4F_BadArgument;
    if (size < 3)
        return KM4F_End;
    info->profile = data[0];
    info->constraints = data[1];
    info->level = data[2];
    KM4FHeaderBits bits(data + 3, size - 3, true);
    bits.Ue(); // seq_parameter_set_id
    // The profiles whose parameter set carries chroma format, bit depths and scaling lists; for
    // others these fields are absent, and reading them would shift everything behind.
    static constexpr uint8_t withChroma[] = {44, 83, 86, 100, 110, 118, 122, 128, 134, 135, 138, 139, 144, 244};
    if (std::ranges::find(withChroma, info->profile) != std::end(withChroma))
    {
        // Format 3 is 4:4:4, which adds a flag for separate colour planes and raises the scaling
        // lists from 8 to 12. The first six have 16 entries, the others 64.
        const bool isFullChroma = bits.Ue() == 3; // chroma_format_idc
        if (isFullChroma)
            bits.Flag();
        bits.Ue(); // bit depths
        bits.Ue();
        bits.Flag();
        if (bits.Flag())
            for (unsigned i = 0; i < (isFullChroma ? 12 : 8); ++i)
                if (bits.Flag())
                    SkipScalingList(bits, i < 6 ? 16 : 64);
    }
    bits.Ue(); // log2_max_frame_num_minus4
    const uint32_t orderType = bits.Ue();
    if (orderType == 0)
        bits.Ue();
    else if (orderType == 1)
    {
        bits.Flag();
        bits.Se();
        bits.Se();
        // The error test ends the loop when the data runs out, however large a damaged count is.
        for (uint32_t cycle = bits.Ue(); cycle && !bits.Result(); --cycle)
            bits.Se();
    }
    bits.Ue(); // max_num_ref_frames
    bits.Flag();
    bits.Ue(); // width and height in macroblocks
    bits.Ue();
    if (!bits.Flag()) // frame_mbs_only_flag
        bits.Flag();
    bits.Flag();
    if (bits.Flag()) // frame_cropping_flag
        for (unsigned i = 0; i < 4; ++i)
            bits.Ue();
    if (bits.Result())
        return bits.Result();

    info->aspectWidth = info->aspectHeight = 1;
    // The second flag exists only if the first is set, which the short circuit respects. Without
    // either, the 1:1 from above stands.
    if (!bits.Flag() || !bits.Flag()) // VUI, aspect ratio in it
        return bits.Result();
    const uint32_t idc = bits.Bits(8);
    // 255 announces an explicit ratio. It is stored only when both halves were read, so a cut-off
    // header does not leave zeros.
    if (idc == 255)
    {
        const uint32_t width = bits.Bits(16);
        const uint32_t height = bits.Bits(16);
        if (!bits.Result())
        {
            info->aspectWidth = static_cast<uint16_t>(width);
            info->aspectHeight = static_cast<uint16_t>(height);
        }
    }
    else if (idc < std::size(kAvcAspects))
    {
        info->aspectWidth = kAvcAspects[idc].width;
        info->aspectHeight = kAvcAspects[idc].height;
    }
    return bits.Result();
}

// Passes over the two identifiers to the flag, which is 1 for CABAC and 0 for CAVLC. The output is
// written only on success.
KM4FError ParseAvcPpsEntropyFlag(uint8_t* flag, const uint8_t* data, uint32_t size)
{
    if (!flag || !data)
        return KM4F_BadArgument;
    KM4FHeaderBits bits(data, size, true);
    bits.Ue();
    bits.Ue();
    const bool entropy = bits.Flag();
    if (!bits.Result())
        *flag = entropy;
    return bits.Result();
}

// Stops once it has seen a sequence header and a layer header, in whichever order. Finding neither
// is no error: the fields keep their values, so the caller must preset them.
KM4FError ParseMpeg4VisualHeader(KM4FMpeg4VisualInfo* info, const uint8_t* data, uint32_t size)
{
    if (!info || (!data && size))
        return KM4F_BadArgument;
    bool sequence = false;
    bool layer = false;
    for (uint32_t at = FindStartCode(data, size, 0); at < size && !(sequence && layer);
         at = FindStartCode(data, size, at + 4))
    {
        const uint8_t code = data[at + 3];
        if (code == 0xB0)
        {
            if (at + 4 < size)
                info->profileAndLevel = data[at + 4];
            sequence = true;
        }
        else if (code >= 0x20 && code <= 0x2F)
        {
            // MPEG-4 Part 2 has no emulation prevention bytes, so a 3 after two zeros is data
            // here. The start code lies wholly inside the data, so the size cannot wrap.
            KM4FHeaderBits bits(data + at + 4, size - at - 4, false);
            bits.Flag(); // random_accessible_vol
            const uint32_t objectType = bits.Bits(8);
            if (!bits.Result())
                info->objectType = static_cast<uint8_t>(objectType);
            // The flag announces 4 bits of version and 3 of priority.
            if (bits.Flag())
                bits.Bits(7);
            const uint32_t aspect = bits.Bits(4);
            info->aspectWidth = info->aspectHeight = 1;
            if (aspect == 15)
            {
                const uint32_t width = bits.Bits(8);
                const uint32_t height = bits.Bits(8);
                if (!bits.Result())
                {
                    info->aspectWidth = static_cast<uint8_t>(width);
                    info->aspectHeight = static_cast<uint8_t>(height);
                }
            }
            else if (aspect < std::size(kMpeg4Aspects))
            {
                info->aspectWidth = kMpeg4Aspects[aspect].width;
                info->aspectHeight = kMpeg4Aspects[aspect].height;
            }
            if (bits.Result())
                return bits.Result();
            layer = true;
        }
    }
    return KM4F_Ok;
}

// Changes one byte in place, so no offsets move. Only the first sequence header with a byte behind
// it counts, and the search ends there even if its level is left alone.
void ForceMpeg4SimpleProfileLevel1(uint8_t* data, uint32_t size)
{
    for (uint32_t at = FindStartCode(data, size, 0); at < size; at = FindStartCode(data, size, at + 4))
    {
        if (data[at + 3] != 0xB0 || at + 4 >= size)
            continue;
        uint8_t& level = data[at + 4];
        if ((level >= 2 && level <= 5) || level == 8)
            level = 1;
        return;
    }
}

// Cuts each user data section, from its start code up to the next start code or the end, and
// closes the gap in place. The caller must go on with the returned size; the bytes behind it are
// leftovers.
uint32_t StripMpeg4UserData(uint32_t size, uint8_t* data)
{
    if (!data)
        return 0;
    for (uint32_t at = FindStartCode(data, size, 0); at < size;)
    {
        if (data[at + 3] != 0xB2)
        {
            at = FindStartCode(data, size, at + 4);
            continue;
        }
        const uint32_t next = FindStartCode(data, size, at + 4);
        // The position stays, since the next start code now stands there and may open user data
        // too. With size 30 and a section from 10 to 18, 12 bytes move down and the size becomes
        // 22.
        std::memmove(data + at, data + next, size - next);
        size -= next - at;
    }
    return size;
}
