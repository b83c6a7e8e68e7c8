/*
 * Codes one APE frame of sound into bytes and builds the header in front of the frames. Each
 * channel's values first go through a Predictor, which subtracts what the decoder can foresee; a
 * ValueCoder then splits what is left into an overflow and a base, and the RangeCoder packs both.
 * All three adapt or carry over from value to value, so the decoder must repeat every step in the
 * same order with the same rounding. They are made anew for each frame, which lets frames be coded
 * independently.
 */
#include "ApeCoder.h"

#include <algorithm>
#include <array>

extern "C"
{
#include <libavutil/crc.h>
}

namespace Media
{
namespace
{
constexpr uint16_t Version = 3990, FastLevel = 1000;
constexpr uint16_t NoWaveHeader = 0x20; // whoever decodes makes one
constexpr uint32_t DescriptorSize = 52, HeaderSize = 24;

// ---------------------------------------------------------------------------------------------------- range coder
constexpr uint32_t TopValue = 1u << 31, BottomValue = TopValue >> 8;
// Of the 31 bits of m_low, this shift leaves the top eight and, as a ninth, the carry.
constexpr int OutShift = 23;

// Narrows an interval [m_low, m_low + m_range) with each symbol. Since m_low stays below 2^31
// between steps and m_range is at most 2^31, their sum fits 32 bits.
class RangeCoder
{
public:
    explicit RangeCoder(std::vector<BYTE>& out) : m_out(out) { out.push_back(0); } // a byte that decoders skip

    // The part from low on, size wide, of a whole that is total wide.
    void Encode(uint32_t low, uint32_t size, uint32_t total)
    {
        // Has to come before the division: it leaves m_range above 2^23, so totals up to 65536
        // still give a unit of at least 128.
        Normalize();
        Take(m_range / total, low, size);
    }
    void EncodeShifted(uint32_t low, uint32_t size, int totalBits)
    {
        Normalize();
        Take(m_range >> totalBits, low, size);
    }
    void Finish()
    {
        Normalize();
        // Rounds m_low up to the next multiple of 2^23. As m_range is larger than that, the result
        // still lies inside the interval, whatever zeros follow.
        Put((m_low >> OutShift) + 1);
        m_out.insert(m_out.end(), 3, 0); // decoders read that far ahead
    }

private:
    void Take(uint32_t unit, uint32_t low, uint32_t size)
    {
        // What the division rounded off stays unused at the top of the interval. The decoder has
        // to round alike.
        m_low += unit * low;
        m_range = unit * size;
    }
    void Normalize()
    {
        while (m_range <= BottomValue)
        {
            Put(m_low >> OutShift);
            // The mask drops the bits just put out, the carry among them.
            m_low = (m_low << 8) & (TopValue - 1);
            m_range <<= 8;
        }
    }
    void Put(uint32_t byte)
    {
        if (byte > 0xFF)
        {
            // A carry goes back into bytes already written: 0xFF turns to 0 and passes it on, so
            // 12 FF FF becomes 13 00 00. This is why the output can't be handed on before Finish.
            for (size_t i = m_out.size() - 1; ++m_out[i] == 0; --i)
            {
            }
        }
        m_out.push_back(static_cast<BYTE>(byte));
    }

    std::vector<BYTE>& m_out;
    uint32_t m_low = 0, m_range = TopValue;
};

// How often each overflow occurs in 65536 cases, summed up; those behind the table occur once each.
constexpr uint32_t Counts[] = {0,     19578, 36160, 48417, 56323, 60899, 63265, 64435, 64971, 65232, 65351,
                               65416, 65447, 65466, 65476, 65482, 65485, 65488, 65490, 65491, 65492, 65493};
// Symbols 0 to 20 have a range in the table. Symbol 21 starts at 65535 - 63 + 21 = 65493, just
// where the table ends, and symbol 63 takes the last place, 65535.
constexpr uint32_t TableSymbols = std::size(Counts) - 1;
constexpr uint32_t LastSymbol = 63; // the overflow follows in full

class ValueCoder
{
public:
    void Encode(RangeCoder& coder, int64_t value)
    {
        // Folds the sign into the lowest bit: 0, 1, -1, 2, -2 become 0, 1, 2, 3, 4.
        const auto number = static_cast<uint32_t>(value > 0 ? 2 * value - 1 : -2 * value);
        // At the start the pivot is 16384 / 32 = 512. The value 300 becomes 599, thus overflow 1
        // and base 87. The lower bound of 1 keeps the division valid after long silence.
        const uint32_t pivot = std::max<uint32_t>(m_sum >> 5, 1);
        const uint32_t overflow = number / pivot, base = number % pivot;
        const uint32_t symbol = std::min(overflow, LastSymbol);
        if (symbol < TableSymbols)
            coder.EncodeShifted(Counts[symbol], Counts[symbol + 1] - Counts[symbol], 16);
        else
            coder.EncodeShifted(65535 - LastSymbol + symbol, 1, 16);
        if (symbol == LastSymbol)
        {
            // The two halves go out as plain 16-bit numbers. With pivot 1 the number 100 gives
            // symbol 63, then 0 and 100.
            coder.EncodeShifted(overflow >> 16, 1, 16);
            coder.EncodeShifted(overflow & 0xFFFF, 1, 16);
        }
        if (pivot < 0x10000)
            coder.Encode(base, 1, pivot);
        else
        {
            // Totals above 65536 would make the coder's unit too coarse, so the base goes out in
            // two parts. For the pivot 100001 lowBits is 1; the base 100000 has the upper part
            // 50000, which is why that total is one larger than the shifted pivot.
            int lowBits = 0;
            while (pivot >> lowBits >= 0x10000)
                ++lowBits;
            coder.Encode(base >> lowBits, 1, (pivot >> lowBits) + 1);
            coder.Encode(base & ((1u << lowBits) - 1), 1, 1u << lowBits);
        }
        // A running mean that forgets a 32nd each time: after the value 300 the sum is 16384 + 300
        // - 512 = 16172, and the next pivot 505.
        m_sum += (number + 1) / 2 - ((m_sum + 16) >> 5);
    }

private:
    uint32_t m_sum = (1 << 10) * 16; // sixteen times what is expected
};

// ------------------------------------------------------------------------------------------------------- predictor
constexpr int InverseSign(int64_t value)
{
    return (value < 0) - (value > 0);
}

// The latest values with their signs, the newest first; each but the newest is kept as its difference to the one
// before.
template <size_t Size> struct History
{
    std::array<int64_t, Size> values{};
    std::array<int, Size> signs{};
    std::array<int64_t, Size> weights{};

    void Add(int64_t value)
    {
        const int64_t newest = values[0];
        // Adding 5, 8 and 6 to an empty history of four leaves 6, -2, 3, 5. The former newest
        // value is moved too, but its place is then overwritten with the difference.
        std::copy_backward(values.begin(), values.end() - 1, values.end());
        std::copy_backward(signs.begin(), signs.end() - 1, signs.end());
        values[0] = value;
        values[1] = value - newest;
        signs[0] = InverseSign(value);
        signs[1] = InverseSign(values[1]);
    }
    // At this level all decoders let it run over beyond 32 bits.
    int32_t Predict() const
    {
        int64_t sum = 0;
        for (size_t i = 0; i < Size; ++i)
            sum += values[i] * weights[i];
        return static_cast<int32_t>(sum);
    }
    void Adapt(int sign)
    {
        // Both signs are inverted, so their product is 1 where value and remainder agree: that
        // weight grows, and the next prediction leans further that way. A zero on either side
        // changes nothing.
        for (size_t i = 0; i < Size; ++i)
            weights[i] += signs[i] * sign;
    }
};

// Predicts each value from the channel's own past and, in stereo, from the other channel. The
// decoder runs the same steps, so only values that it already has may enter a prediction.
class Predictor
{
public:
    Predictor() { m_own.weights = {360, 317, -109, 98}; }

    // other: the other channel's latest value. What is left is what the decoder can't foresee.
    int64_t Reduce(int64_t value, int64_t other, bool hasOther)
    {
        // m_last is still the previous filtered value here; the current one may only be stored
        // after the prediction.
        m_own.Add(m_last);
        int64_t prediction = m_own.Predict();
        if (hasOther)
        {
            m_other.Add(other - (m_otherBefore * 31 >> 5));
            m_otherBefore = other;
            prediction += m_other.Predict() >> 1;
        }
        // Takes away 31/32 of the value before. For 1000 twice in mono, the first rest is 1000;
        // then m_last is 1000 - 968 = 32, the prediction 677000 >> 10 = 661 and the rest -629.
        m_last = value - (m_before * 31 >> 5);
        m_before = value;
        const int64_t rest = m_last - (static_cast<int32_t>(prediction) >> 10);
        m_own.Adapt(InverseSign(rest));
        m_other.Adapt(InverseSign(rest));
        return rest;
    }

private:
    History<4> m_own;
    History<5> m_other;
    int64_t m_last = 0, m_before = 0, m_otherBefore = 0;
};

// ----------------------------------------------------------------------------------------------------------- bytes
template <class T> void AddNumber(std::vector<BYTE>& out, T value)
{
    for (size_t i = 0; i < sizeof(T); ++i)
        out.push_back(static_cast<BYTE>(value >> 8 * i));
}

uint32_t GetChecksum(const ApeFormat& format, std::span<const int32_t> values)
{
    std::vector<BYTE> bytes;
    bytes.reserve(values.size() * static_cast<size_t>(format.bits / 8));
    for (const int32_t value : values)
    {
        // 8-bit sound counts from 0 to 255 in a Wave file, so -1 is hashed as 127; wider samples
        // go in signed, lowest byte first.
        const auto shown = static_cast<uint32_t>(format.bits == 8 ? value + 128 : value);
        for (int bit = 0; bit < format.bits; bit += 8)
            bytes.push_back(static_cast<BYTE>(shown >> bit));
    }
    // Start value and inversion make this the usual CRC-32.
    return ~av_crc(av_crc_get_table(AV_CRC_32_IEEE_LE), UINT32_MAX, bytes.data(), bytes.size());
}
} // namespace

std::vector<BYTE> EncodeApeFrame(const ApeFormat& format, std::span<const int32_t> values)
{
    std::vector<BYTE> out;
    out.reserve(values.size() * static_cast<size_t>(format.bits / 8) + 64);
    const uint32_t checksum = GetChecksum(format, values) >> 1; // the first bit would announce flags
    // Highest byte first, unlike the header's numbers: the frame is built in reading order, and
    // its groups of four are reversed only on writing.
    for (int shift = 24; shift >= 0; shift -= 8)
        out.push_back(static_cast<BYTE>(checksum >> shift));
    RangeCoder coder(out);
    ValueCoder first, second;
    Predictor firstPredictor, secondPredictor;
    if (format.channels == 1)
    {
        for (const int32_t value : values)
            first.Encode(coder, firstPredictor.Reduce(value, 0, false));
    }
    else
    {
        int64_t middle = 0;
        for (size_t i = 0; i + 1 < values.size(); i += 2)
        {
            // The decoder gets the side first and then the middle, so the side may only use the
            // middle of the block before. Left 10 and right 7 give side -3 and middle 10 - 1 = 9;
            // the division rounds towards zero, and the decoder must do so too.
            const int64_t side = static_cast<int64_t>(values[i + 1]) - values[i];
            first.Encode(coder, firstPredictor.Reduce(side, middle, true));
            middle = values[i] + side / 2;
            second.Encode(coder, secondPredictor.Reduce(middle, side, true));
        }
    }
    coder.Finish();
    return out;
}

size_t GetApeHeaderSize(uint32_t room)
{
    // Has to match what MakeApeHeader gives for the whole header: 34 entries take 52 + 24 + 136 =
    // 212 bytes.
    return DescriptorSize + HeaderSize + room * sizeof(uint32_t);
}

std::vector<BYTE> MakeApeHeader(const ApeFormat& format, const ApeIndex& index, bool onlyHashed)
{
    std::vector<BYTE> out;
    if (!onlyHashed)
    {
        out.assign({'M', 'A', 'C', ' '});
        AddNumber<uint16_t>(out, Version);
        AddNumber<uint16_t>(out, 0);
        AddNumber<uint32_t>(out, DescriptorSize);
        AddNumber<uint32_t>(out, HeaderSize);
        AddNumber<uint32_t>(out, index.room * static_cast<uint32_t>(sizeof(uint32_t)));
        AddNumber<uint32_t>(out, 0); // Wave header
        AddNumber<uint64_t>(out, index.size);
        AddNumber<uint32_t>(out, 0); // what stood behind the sound in a Wave file
        out.insert(out.end(), std::begin(index.hash), std::end(index.hash));
    }
    AddNumber<uint16_t>(out, FastLevel);
    AddNumber<uint16_t>(out, NoWaveHeader);
    AddNumber<uint32_t>(out, ApeBlocksPerFrame);
    AddNumber<uint32_t>(out, index.lastBlocks);
    AddNumber<uint32_t>(out, static_cast<uint32_t>(index.frames.size()));
    AddNumber<uint16_t>(out, static_cast<uint16_t>(format.bits));
    AddNumber<uint16_t>(out, static_cast<uint16_t>(format.channels));
    AddNumber<uint32_t>(out, static_cast<uint32_t>(format.sampleRate));
    // Unused entries are written as zeros, so the length depends on the room alone and not on how
    // many frames came.
    for (uint32_t i = 0; i < index.room; ++i)
        AddNumber<uint32_t>(out, i < index.frames.size() ? index.frames[i] : 0);
    return out;
}
} // namespace Media
