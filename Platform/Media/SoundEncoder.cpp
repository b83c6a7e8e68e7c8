#include "SoundEncoder.h"

#include "LibraryStreams.h"
#include "SoundJoints.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <span>

namespace Media
{
namespace
{
// How a codec is asked for what the settings say.
struct CodecRow
{
    AVCodecID codec;
    const char* name;
    int64_t channelBitrate;        // usual one for each channel
    double worst, best;            // quality 0 and 1 on the codec's scale; equal: it has no variable bitrate
    double usual;                  // quality when none is given
    std::span<const int> bitrates; // kbit/s; empty: any
};
constexpr int Mp2Bitrates[] = {32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384};
constexpr int Mp2LowBitrates[] = {8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160}; // below 32 kHz
constexpr CodecRow Codecs[] = {
    {AV_CODEC_ID_AAC, "aac", 64000, 0, 0, 0, {}},
    {AV_CODEC_ID_AC3, "ac3", 128000, 0, 0, 0, {}},
    {AV_CODEC_ID_MP2, "mp2", 96000, 0, 0, 0, Mp2Bitrates},
    {AV_CODEC_ID_MP3, "libmp3lame", 64000, 9, 0, 0.75, {}},
    {AV_CODEC_ID_VORBIS, "libvorbis", 64000, 0, 10, 0.5, {}},
    {AV_CODEC_ID_WMAV2, "wmav2", 64000, 0, 0, 0, {}},
};
constexpr int64_t SurroundBitrate = 448000; // usual one from 5 channels on

// The library's variable bitrate is poor in AAC: at the same size a constant one has far less noise. So the quality
// chooses that, for each channel.
constexpr double WorstAacBitrate = 24000, BestAacBitrate = 128000;
int64_t GetAacBitrate(double quality, int channels, int sampleRate)
{
    const double bitrate = WorstAacBitrate * std::pow(BestAacBitrate / WorstAacBitrate, std::min(quality, 1.0));
    return std::llround(bitrate * channels * std::min(sampleRate / 44100.0, 1.0));
}

// In Hz. The library chooses much the same by the bitrate, but anew for each frame.
int GetAacCutoff(int64_t bitrate, int sampleRate)
{
    const auto rate = static_cast<double>(bitrate); // of one channel
    const double cutoff =
        std::min({std::max(rate / 5, rate * 15 / 32 - 5500), 3000 + rate / 4, 12000 + rate / 16}) * 1.1;
    return static_cast<int>(std::min({cutoff, 22000.0, sampleRate / 2.0}));
}

template <class Distance> int FindNearest(const int* values, int wanted, Distance distance)
{
    int best = wanted;
    for (const int* value = values; value && *value; ++value)
    {
        if (value == values || distance(*value, wanted) < distance(best, wanted))
            best = *value;
    }
    return best;
}

// Rather a higher rate than a lower one: nothing gets lost.
int ChooseSampleRate(const AVCodec& codec, int wanted)
{
    return FindNearest(GetSampleRates(codec), wanted,
                       [](int value, int target) { return value >= target ? value - target : (target - value) * 16; });
}

// Those that AAC has a number for. For any other the library describes the speakers in a table, which many players
// misread: they play the channels from the wrong ones.
constexpr AVChannelLayout AacLayouts[] = {AV_CHANNEL_LAYOUT_MONO,         AV_CHANNEL_LAYOUT_STEREO,
                                          AV_CHANNEL_LAYOUT_SURROUND,     AV_CHANNEL_LAYOUT_4POINT0,
                                          AV_CHANNEL_LAYOUT_5POINT0_BACK, AV_CHANNEL_LAYOUT_5POINT1_BACK,
                                          AV_CHANNEL_LAYOUT_7POINT1,      {}};

// Whether each speaker finds a place of its own. Those beside and behind the listener can take each other's.
bool HasRoomFor(const AVChannelLayout& speakers, const AVChannelLayout& layout)
{
    constexpr uint64_t Surround =
        AV_CH_SIDE_LEFT | AV_CH_SIDE_RIGHT | AV_CH_BACK_LEFT | AV_CH_BACK_RIGHT | AV_CH_BACK_CENTER;
    const uint64_t wanted = speakers.u.mask, given = layout.u.mask;
    return !(wanted & ~Surround & ~given) && std::popcount(wanted & Surround) <= std::popcount(given & Surround);
}

// The same layout, or the first with room for it, or else the largest with no more channels.
void ChooseLayout(const AVCodec& codec, int channels, uint64_t mask, AVChannelLayout* out)
{
    if (!mask || av_channel_layout_from_mask(out, mask) < 0 || out->nb_channels != channels)
        SetUsualLayout(out, channels);
    const AVChannelLayout* const layouts = codec.id == AV_CODEC_ID_AAC ? AacLayouts : GetLayouts(codec);
    if (!layouts)
        return;
    const bool isSurround = out->order == AV_CHANNEL_ORDER_NATIVE && channels > 2;
    const AVChannelLayout *best = nullptr, *roomy = nullptr;
    for (const AVChannelLayout* layout = layouts; layout->nb_channels; ++layout)
    {
        if (av_channel_layout_compare(layout, out) == 0)
            return;
        if (!roomy && isSurround && HasRoomFor(*out, *layout))
            roomy = layout;
        if (layout->nb_channels <= channels && (!best || layout->nb_channels > best->nb_channels))
            best = layout;
    }
    av_channel_layout_uninit(out);
    Check(av_channel_layout_copy(out, roomy ? roomy : best ? best : layouts));
}

// The same depth, else the next larger one, else the largest there is.
AVSampleFormat ChooseSampleFormat(const AVCodec& codec, AVSampleFormat wanted)
{
    const int size = av_get_bytes_per_sample(wanted);
    AVSampleFormat best = AV_SAMPLE_FMT_NONE;
    for (const AVSampleFormat* format = GetSampleFormats(codec); format && *format != AV_SAMPLE_FMT_NONE; ++format)
    {
        if (av_get_packed_sample_fmt(*format) == av_get_packed_sample_fmt(wanted))
            return *format;
        const int offered = av_get_bytes_per_sample(*format), sofar = av_get_bytes_per_sample(best);
        if (best == AV_SAMPLE_FMT_NONE || (sofar < size ? offered > sofar : offered >= size && offered < sofar))
            best = *format;
    }
    return best == AV_SAMPLE_FMT_NONE ? wanted : best;
}

void SetRate(AVCodecContext& context, const SoundEncoderSettings& settings, const CodecRow& row)
{
    const int channels = context.ch_layout.nb_channels;
    if (settings.mode == KoEncBitrate_Variable && row.worst != row.best)
    {
        const double quality = settings.quality < 0 ? row.usual : std::min(settings.quality, 1.0);
        context.flags |= AV_CODEC_FLAG_QSCALE;
        context.global_quality =
            static_cast<int>(std::lround((row.worst + (row.best - row.worst) * quality) * FF_QP2LAMBDA));
        return;
    }
    context.bit_rate = settings.bitrate > 0 ? settings.bitrate
                       : channels >= 5      ? SurroundBitrate
                                            : row.channelBitrate * channels;
    if (row.codec == AV_CODEC_ID_AAC)
    {
        if (settings.mode == KoEncBitrate_Variable && settings.quality >= 0)
            context.bit_rate = GetAacBitrate(settings.quality, channels, context.sample_rate);
        // Of the library's ways of coding this one has the least noise at every bitrate, and has it from the start.
        // What else it can do makes the upper tones of a piano rough, and speech noisy.
        av_opt_set(context.priv_data, "aac_coder", "fast", 0);
        for (const char* const tool : {"aac_is", "aac_pns", "aac_tns"})
            av_opt_set_int(context.priv_data, tool, 0, 0);
        context.cutoff = GetAacCutoff(context.bit_rate / channels, context.sample_rate);
        context.flags |= AV_CODEC_FLAG_BITEXACT; // nothing but sound in a packet
    }
    if (!row.bitrates.empty())
    {
        const std::span<const int> rates =
            context.sample_rate < 32000 ? std::span<const int>(Mp2LowBitrates) : row.bitrates;
        context.bit_rate = 1000 * *std::ranges::min_element(
                                      rates, {}, [&](int rate) { return std::abs(rate * 1000LL - context.bit_rate); });
    }
    if (row.codec == AV_CODEC_ID_MP3 && settings.mode == KoEncBitrate_Average)
        av_opt_set_int(context.priv_data, "abr", 1, 0);
    // At low sample rates the library spoils pure tones where it has to fill more than this.
    constexpr int64_t MostLowBitrate = 28000; // of a channel
    if (row.codec == AV_CODEC_ID_VORBIS && settings.mode == KoEncBitrate_Constant &&
        (context.sample_rate >= 16000 || context.bit_rate <= MostLowBitrate * channels))
        context.rc_min_rate = context.rc_max_rate = context.bit_rate;
}

std::deque<PacketPtr> Send(AVCodecContext& codec, const AVFrame* frame)
{
    Check(avcodec_send_frame(&codec, frame));
    for (std::deque<PacketPtr> packets;;)
    {
        PacketPtr packet = NewPacket();
        const int code = avcodec_receive_packet(&codec, packet.get());
        if (code == AVERROR(EAGAIN) || code == AVERROR_EOF)
            return packets;
        Check(code);
        packets.push_back(std::move(packet));
    }
}
} // namespace

AVCodecID GetPcmCodec(int bits, bool isBigEndian)
{
    if (isBigEndian)
        return bits <= 8    ? AV_CODEC_ID_PCM_S8
               : bits <= 16 ? AV_CODEC_ID_PCM_S16BE
               : bits <= 24 ? AV_CODEC_ID_PCM_S24BE
                            : AV_CODEC_ID_PCM_S32BE;
    return bits <= 8    ? AV_CODEC_ID_PCM_U8
           : bits <= 16 ? AV_CODEC_ID_PCM_S16LE
           : bits <= 24 ? AV_CODEC_ID_PCM_S24LE
                        : AV_CODEC_ID_PCM_S32LE;
}

void SoundEncoder::Close()
{
    m_codec.reset();
    m_demand = {};
    m_pureSound = {};
    m_mixedCodec.reset();
    m_correction = 1;
    m_isBeforeAttack = false;
    m_missed = {};
    m_lastFrames.clear();
    m_chain.Reset();
    m_ready.clear();
    m_end = AV_NOPTS_VALUE;
}

HRESULT SoundEncoder::Open(const SoundEncoderSettings& settings, const SoundFormat& source, int sourceBits)
{
    return Guarded([&]() -> HRESULT {
        Close();
        const auto* row = std::ranges::find(Codecs, settings.codec, &CodecRow::codec);
        const bool isKnown = row != std::end(Codecs);
        const AVCodec* codec = isKnown ? avcodec_find_encoder_by_name(row->name) : avcodec_find_encoder(settings.codec);
        if (!codec || source.sampleRate <= 0 || source.channels <= 0)
            return E_INVALIDARG;
        const int bits = settings.bits ? settings.bits : sourceBits;

        // Some rates go only with some bitrates or layouts: then the next lower bitrate that does.
        for (int64_t bitrate = 0;;)
        {
            CodecPtr context = NewCodec(codec);
            context->sample_rate = ChooseSampleRate(*codec, source.sampleRate);
            ChooseLayout(*codec, source.channels, source.channelMask, &context->ch_layout);
            context->sample_fmt = ChooseSampleFormat(*codec, bits > 16 ? AV_SAMPLE_FMT_S32 : source.sampleFormat);
            context->time_base = {1, context->sample_rate};
            if (bits > 16 && bits <= 24 && av_get_bytes_per_sample(context->sample_fmt) == 4)
                context->bits_per_raw_sample = 24;
            if (settings.level >= 0)
                context->compression_level = settings.level;
            if (isKnown)
                SetRate(*context, settings, *row);
            if (bitrate)
            {
                context->bit_rate = bitrate;
                if (context->rc_max_rate)
                    context->rc_min_rate = context->rc_max_rate = bitrate;
            }
            context->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
            context->strict_std_compliance = FF_COMPLIANCE_EXPERIMENTAL;
            const HRESULT hr = OpenEncoder(*context, *codec);
            if (SUCCEEDED(hr))
            {
                m_codec = std::move(context);
                m_bitrate = m_codec->bit_rate;
                if (m_codec->codec_id == AV_CODEC_ID_AAC)
                    m_codec->flags |= AV_CODEC_FLAG_QSCALE; // leaves the rate control to EncodeAac
                m_chain =
                    SoundChain(Format(), settings.mix, m_codec->frame_size ? m_codec->frame_size : settings.frameSize);
                return S_OK;
            }
            bitrate = (bitrate ? bitrate : context->bit_rate) * 7 / 8;
            if (hr == E_OUTOFMEMORY || bitrate < 8000)
                return hr;
        }
    });
}

SoundFormat SoundEncoder::Format() const
{
    const AVChannelLayout& layout = m_codec->ch_layout;
    return {m_codec->sample_fmt, m_codec->sample_rate, layout.nb_channels,
            layout.order == AV_CHANNEL_ORDER_NATIVE ? layout.u.mask : 0};
}

HRESULT SoundEncoder::Put(const AVFrame* frame, AVRational timeBase)
{
    return Guarded([&] {
        HRESULT hr = m_chain.Put(frame, timeBase);
        FramePtr ready;
        while (SUCCEEDED(hr) && m_chain.Take(&ready) == S_OK)
            hr = HasMargins() ? EncodeWithinMargins(*ready) : Encode(ready.get());
        if (SUCCEEDED(hr) && !frame && m_end != AV_NOPTS_VALUE)
            hr = Encode(MakeSilence(m_end).get());
        if (SUCCEEDED(hr) && !frame)
            hr = Encode(nullptr);
        return hr;
    });
}

FramePtr SoundEncoder::MakeSilence(int64_t time) const
{
    FramePtr silence = NewSilence(m_codec->sample_fmt, m_codec->sample_rate, m_codec->ch_layout, m_codec->frame_size);
    silence->pts = time;
    return silence;
}

HRESULT SoundEncoder::EncodeWithinMargins(const AVFrame& frame)
{
    const int size = m_codec->frame_size;
    const bool isFirst = std::exchange(m_end, frame.pts + size) == AV_NOPTS_VALUE;
    const HRESULT hr = isFirst ? Encode(MakeSilence(frame.pts - size).get()) : S_OK;
    if (FAILED(hr) || frame.nb_samples == size)
        return FAILED(hr) ? hr : Encode(&frame);
    const FramePtr whole = MakeSilence(frame.pts); // nothing may follow a short one
    Check(av_samples_copy(whole->extended_data, frame.extended_data, 0, 0, frame.nb_samples,
                          frame.ch_layout.nb_channels, m_codec->sample_fmt));
    return Encode(whole.get());
}

// The sum of squared differences between samples: loud and high sound needs most.
double BitDemand::Measure(const AVFrame& frame)
{
    double sum = 0;
    for (int channel = 0; channel < frame.ch_layout.nb_channels; ++channel)
    {
        const auto* const samples = reinterpret_cast<const float*>(frame.extended_data[channel]);
        for (int i = 1; i < frame.nb_samples; ++i)
            sum += (samples[i] - samples[i - 1]) * (samples[i] - samples[i - 1]);
    }
    return std::pow(sum / frame.nb_samples / frame.ch_layout.nb_channels + Silence, Steepness);
}
double BitDemand::ShareOfFrameBefore(const AVFrame& frame)
{
    const double share = m_usual > 0 ? std::clamp(m_last / m_usual + m_saved / Payback, LeastShare, MostShare) : 1;
    m_saved += 1 - share;
    const double demand = Measure(frame);
    m_last = std::isfinite(demand) ? demand : m_usual; // damaged sound
    m_count = std::min(m_count + 1, Memory);
    m_usual += (m_last - m_usual) / m_count;
    return share;
}

HRESULT SoundEncoder::Encode(const AVFrame* frame)
{
    std::ranges::move(m_codec->codec_id == AV_CODEC_ID_AAC ? EncodeAac(frame) : Send(*m_codec, frame),
                      std::back_inserter(m_ready));
    return S_OK;
}

// The library's usual way of coding never cuts a value off, but takes longer and is noisier elsewhere. Both choose the
// same windows, so their packets fit together.
std::deque<PacketPtr> SoundEncoder::EncodeAac(const AVFrame* frame)
{
    const int channels = m_codec->ch_layout.nb_channels;
    const double usualBits = static_cast<double>(m_bitrate) * m_codec->frame_size / m_codec->sample_rate;
    const double share = 1.0 / std::max(1, m_pureSound.HeardChannels());
    const bool isMixed = m_pureSound.IsMixed(usualBits * share);
    if (isMixed && !m_mixedCodec)
        OpenMixedCodec();
    AVCodecContext& codec = isMixed ? *m_mixedCodec : *m_codec;
    for (size_t missed = std::min(std::exchange(m_missed[isMixed], 0), m_lastFrames.size()); missed > 0; --missed)
        Send(codec, m_lastFrames[m_lastFrames.size() - missed].get());
    ++m_missed[!isMixed];
    if (!frame)
        return Send(codec, nullptr);

    // The library reads the bitrate for each frame anew. It is one frame behind.
    constexpr double MostChannelBits = 5700; // the format has 6144
    const double bits = usualBits * m_demand.ShareOfFrameBefore(*frame), channelBits = bits * share * m_correction;
    // An attack has short windows, where the largest values are far smaller.
    const double mostBits = std::min(MostChannelBits, m_isBeforeAttack ? INFINITY : m_pureSound.MostBits());
    m_codec->bit_rate =
        std::llround(std::min(channelBits, mostBits) * channels * static_cast<double>(m_bitrate) / usualBits);
    // How exact it thinks it can be, which decides on how the bands share the bits. Found by measuring.
    m_codec->global_quality = channelBits > m_pureSound.UsableBits() / (m_pureSound.IsLoud() ? 6 : 1) ? 40 : 200;
    std::deque<PacketPtr> packets = Send(codec, frame);
    if (!packets.empty())
    {
        constexpr unsigned StartSequence = 1;
        m_isBeforeAttack = GetAacWindow(*packets.back()).value_or(0) >> 1 == StartSequence;
        if (!isMixed && channelBits < std::min(mostBits, m_pureSound.UsableBits()))
            m_correction = std::clamp(
                m_correction * std::clamp(std::pow(bits / 8 / packets.back()->size, 0.25), 0.9, 1.1), 0.25, 2.0);
    }
    constexpr size_t LeadIn = 8;
    m_lastFrames.push_back(NewFrame());
    Check(av_frame_ref(m_lastFrames.back().get(), frame));
    if (m_lastFrames.size() > LeadIn)
        m_lastFrames.pop_front();
    m_pureSound.Look(*frame, m_codec->cutoff);
    return packets;
}

void SoundEncoder::OpenMixedCodec()
{
    m_mixedCodec = NewCodec(m_codec->codec);
    m_mixedCodec->sample_rate = m_codec->sample_rate;
    m_mixedCodec->sample_fmt = m_codec->sample_fmt;
    m_mixedCodec->time_base = m_codec->time_base;
    m_mixedCodec->flags = AV_CODEC_FLAG_GLOBAL_HEADER;
    m_mixedCodec->bit_rate = m_bitrate;
    Check(av_channel_layout_copy(&m_mixedCodec->ch_layout, &m_codec->ch_layout));
    Check(OpenCodec(m_mixedCodec.get(), nullptr));
}

HRESULT SoundEncoder::Take(PacketPtr* packet)
{
    if (m_ready.empty())
        return S_FALSE;
    *packet = std::move(m_ready.front());
    m_ready.pop_front();
    return S_OK;
}
} // namespace Media
