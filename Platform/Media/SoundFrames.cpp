/*
 * Splits a packet into single frames by finding each frame's length in bits, from its own first
 * bits or from the stream's block size. FindRow decides whether a codec is cut at all; without a
 * row, CutFrames returns an empty list and GetPause returns 0. Positions count bits, not bytes,
 * because a Speex frame may begin in the middle of a byte.
 */
#include "SoundFrames.h"

#include "Library.h"

#include <algorithm>
#include <array>
#include <climits>

namespace Media
{
namespace
{
// Each frame begins with its kind, which tells its length.
struct CodecRow
{
    AVCodecID codec;
    int pause = 0;     // in samples; the decoder refuses frames that stand for silence
    int kindShift = 0; // in the first byte; 0: it is all of that byte, which some files leave out
    std::array<uint8_t, 16> bytes{};
};
// The kind is the index into bytes, and a 0 found there means an unknown length. Rows whose first
// entry is 0 have no table: block_align gives the length, except for Speex, which is measured bit
// by bit.
constexpr CodecRow Codecs[] = {
    {AV_CODEC_ID_AMR_NB, 160, 3, {13, 14, 16, 18, 20, 21, 27, 32, 6, 7, 6, 6, 1, 1, 1, 1}},
    {AV_CODEC_ID_AMR_WB, 320, 3, {18, 24, 33, 37, 41, 47, 51, 59, 61, 6, 1, 1, 1, 1, 1, 1}},
    {AV_CODEC_ID_QCELP, 0, 0, {1, 4, 8, 17, 35, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}},
    {AV_CODEC_ID_EVRC, 0, 0, {1, 3, 6, 11, 23, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}},
    {AV_CODEC_ID_ILBC}, // all frames are equal
    {AV_CODEC_ID_IMC},
    {AV_CODEC_ID_SIREN},
    {AV_CODEC_ID_SPEEX}, // they end at any bit
};

const CodecRow* FindRow(const AVCodecContext& codec)
{
    const auto* const row = std::ranges::find(Codecs, codec.codec_id, &CodecRow::codec);
    const bool tellsCount = codec.codec_id == AV_CODEC_ID_SPEEX && codec.extradata_size > 0;
    return row == std::end(Codecs) || codec.ch_layout.nb_channels != 1 || tellsCount ? nullptr : row;
}

// All positions are in bits.
struct Bits
{
    const uint8_t* data;
    int size;

    unsigned Read(int from, int count) const
    {
        unsigned value = 0;
        for (int bit = from; bit < from + count; ++bit)
            value = value << 1 | (bit < size ? data[bit / 8] >> (7 - bit % 8) & 1U : 0U);
        return value;
    }
    PacketPtr Copy(int from, int count) const
    {
        PacketPtr copy = NewPacket();
        Check(av_new_packet(copy.get(), (count + 7) / 8));
        for (int i = 0; i < copy->size; ++i)
        {
            // 43 bits take 6 bytes; the last holds 3 of them, moved up by 5 so that zeros fill its
            // low end.
            const int valid = std::min(8, count - i * 8);
            copy->data[i] = static_cast<uint8_t>(Read(from + i * 8, valid) << (8 - valid));
        }
        return copy;
    }
};

// 0: nothing follows; INT_MAX: the rest.
int GetSpeexLength(const Bits& bits, int from)
{
    constexpr std::array Narrow = {5, 43, 119, 160, 220, 300, 364, 492, 79};
    constexpr std::array Wide = {4, 36, 112, 192, 352}; // a layer for the higher tones
    constexpr unsigned End = 15;
    const unsigned kind = bits.Read(from, 5);
    if (kind >= Narrow.size())
        return kind == End ? 0 : INT_MAX;
    int length = Narrow[kind];
    // A layer's length includes its set first bit and the three bits of its number. Kind 3 with
    // layer 1 behind it makes 160 + 36 = 196 bits. Behind the packet's end Read gives 0, which
    // ends the loop.
    for (unsigned layer = 0; bits.Read(from + length, 1) && (layer = bits.Read(from + length + 1, 3)) < Wide.size();)
        length += Wide[layer];
    return length;
}
} // namespace

std::vector<PacketPtr> CutFrames(const AVCodecContext& codec, const AVPacket& packet)
{
    std::vector<PacketPtr> frames;
    const CodecRow* const row = FindRow(codec);
    const Bits bits{packet.data, row ? packet.size * 8 : 0};
    const auto getLength = [&](int from) {
        if (codec.codec_id == AV_CODEC_ID_SPEEX)
            return GetSpeexLength(bits, from);
        // A first byte of 0x3C in AMR_NB gives 0x3C >> 3 & 15 = 7, so 32 bytes.
        const unsigned kind = bits.Read(from, 8) >> row->kindShift & (row->kindShift ? 15 : 255);
        const int bytes = !row->bytes[0] ? codec.block_align : kind < row->bytes.size() ? row->bytes[kind] : 0;
        return bytes > 0 ? 8 * bytes : INT_MAX;
    };
    constexpr int Shortest = 5;
    for (int from = 0, length = 0; from + Shortest <= bits.size && (length = getLength(from)) > 0; from += length)
    {
        // The supposed kind was probably sound data, so the frames cut so far are dropped as well.
        if (length > bits.size - from && row->bytes[0] && !row->kindShift)
            return {};
        // Turns INT_MAX into the rest before it is added to from, which would overflow.
        length = std::min(length, bits.size - from);
        frames.push_back(bits.Copy(from, length));
    }
    if (!frames.empty())
        Check(av_packet_copy_props(frames[0].get(), &packet));
    return frames;
}

int GetPause(const AVCodecContext& codec)
{
    const CodecRow* const row = FindRow(codec);
    return row ? row->pause : 0;
}
} // namespace Media
