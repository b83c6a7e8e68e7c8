// Sound into coded packets. Takes sound of any form; what the codec can't do becomes the nearest that it can.
#pragma once

#include "PureSound.h"
#include "SoundChain.h"

#include <array>

namespace Media
{
struct SoundEncoderSettings
{
    AVCodecID codec = AV_CODEC_ID_NONE;
    int64_t bitrate = 0; // bit/s; 0: the codec's usual one
    KoEncBitrateMode mode = KoEncBitrate_Constant;
    double quality = -1; // 0 to 1, for variable bitrates; below 0: the usual one
    int level = -1;      // of compression, on the codec's own scale; below 0: the usual one
    int bits = 0;        // of lossless codecs; 0: those of the source
    SoundMix mix;
    int frameSize = 0; // samples in a packet, for codecs that leave it open; 0: as they come

    bool operator==(const SoundEncoderSettings&) const = default;
};

// The smallest that holds the bits.
AVCodecID GetPcmCodec(int bits, bool isBigEndian = false);

// How a constant bitrate is shared out among the frames of AAC, so that all sound equally good.
class BitDemand
{
public:
    // 1: as much as usual. Frames of floating-point planes, in their order.
    double ShareOfFrameBefore(const AVFrame& frame);

private:
    static double Measure(const AVFrame& frame);
    // Found by measuring.
    static constexpr double Steepness = 0.125, Silence = 1e-7, LeastShare = 0.7, MostShare = 1.5;
    static constexpr int Memory = 64, Payback = 8; // frames

    double m_last = 0, m_usual = 0;
    double m_saved = 0; // shares that were not spent so far
    int m_count = 0;
};

// Put a frame, then take packets until there is none. One thread at a time.
class SoundEncoder
{
public:
    // source: what will come; its frames may differ from it.
    HRESULT Open(const SoundEncoderSettings& settings, const SoundFormat& source, int sourceBits = 0);
    HRESULT Put(const AVFrame* frame, AVRational timeBase); // null: the end
    HRESULT Take(PacketPtr* packet);                        // S_FALSE: none now
    AVRational TimeBase() const { return m_codec->time_base; }
    const AVCodecContext& Codec() const { return *m_codec; }
    SoundFormat Format() const; // that the codec takes
    bool IsOpen() const { return m_codec != nullptr; }
    // Decoders of WMA drop the first frame and let the last one fade: one of silence stands before and behind the
    // sound.
    bool HasMargins() const { return m_codec->codec_id == AV_CODEC_ID_WMAV2; }
    void Close();

private:
    HRESULT Encode(const AVFrame* frame);
    std::deque<PacketPtr> EncodeAac(const AVFrame* frame);
    void OpenMixedCodec();
    HRESULT EncodeWithinMargins(const AVFrame& frame);
    FramePtr MakeSilence(int64_t time) const;

    CodecPtr m_codec;
    SoundChain m_chain;
    int64_t m_bitrate = 0;
    BitDemand m_demand;
    PureSound m_pureSound;               // in the next packet of AAC
    CodecPtr m_mixedCodec;               // for pure sound beside other, once it came
    std::array<size_t, 2> m_missed = {}; // frames that m_codec and m_mixedCodec didn't get, as the other's turn was
    std::deque<FramePtr> m_lastFrames;   // for the lead-in when their turn comes
    double m_correction = 1;             // of the bits that m_codec is given, for it takes more or fewer
    bool m_isBeforeAttack = false;       // the last packet
    std::deque<PacketPtr> m_ready;
    int64_t m_end = AV_NOPTS_VALUE; // of the frames between the margins so far
};
} // namespace Media
