/*
 * Lays packets of coded sound end to end on a clock of samples and fills holes with copies of one
 * silent packet, encoded when the object is made. Put places the packets of the source, and
 * KeepUpWith adds silence when the pictures get too far ahead. Both go by m_next, the end of what
 * is written, and everything leaves through WriteNext, which moves it on.
 */
#include "UnbrokenSound.h"

#include "Media/SoundTimes.h"

#include <algorithm>

namespace Media
{
namespace
{
// Pictures may lead by so much where there is sound.
constexpr REFERENCE_TIME LongestLead = 80'000'000;
// A sound that ends less before the pictures stays as it is.
constexpr REFERENCE_TIME LongestOpenEnd = 10'000'000;

PacketPtr EncodeSilence(const AVCodecParameters& stream, int frameSize)
{
    const AVChannelLayout& layout = stream.ch_layout;
    SoundEncoder encoder;
    HRESULT hr = encoder.Open({.codec = stream.codec_id, .bitrate = stream.bit_rate, .frameSize = frameSize},
                              {AV_SAMPLE_FMT_S16, stream.sample_rate, layout.nb_channels,
                               layout.order == AV_CHANNEL_ORDER_NATIVE ? layout.u.mask : 0});
    const FramePtr frame = NewFrame();
    frame->format = AV_SAMPLE_FMT_S16;
    frame->sample_rate = stream.sample_rate;
    frame->nb_samples = stream.sample_rate / 10; // more than any packet
    frame->pts = 0;
    Check(av_channel_layout_copy(&frame->ch_layout, &layout));
    Check(av_frame_get_buffer(frame.get(), 0));
    av_samples_set_silence(frame->extended_data, 0, frame->nb_samples, layout.nb_channels, AV_SAMPLE_FMT_S16);
    if (SUCCEEDED(hr))
        hr = encoder.Put(frame.get(), {1, stream.sample_rate});
    PacketPtr packet;
    if (FAILED(hr) || encoder.Take(&packet) != S_OK || packet->duration <= 0)
        AtlThrow(FAILED(hr) ? hr : E_UNEXPECTED);
    av_packet_free_side_data(packet.get());
    return packet;
}
} // namespace

// m_silence has to be declared before m_frameSize, which is read from it.
UnbrokenSound::UnbrokenSound(const AVCodecParameters& stream, int frameSize, Write write)
    : m_write(std::move(write)), m_timeBase{1, stream.sample_rate}, m_silence(EncodeSilence(stream, frameSize)),
      m_frameSize(m_silence->duration)
{
}

HRESULT UnbrokenSound::Put(PacketPtr packet, AVRational timeBase)
{
    const int64_t start = packet->pts == AV_NOPTS_VALUE ? m_next : av_rescale_q(packet->pts, timeBase, m_timeBase);
    // With frames of 1024 samples, a first packet at 2500 sets m_next to 452, and two silent
    // frames lead up to it.
    if (!m_hasBegun) // the silence in front ends exactly at the first packet
        m_next = start < 0 ? start : start % m_frameSize;
    const int64_t gap = start - m_next;
    const int64_t slip = m_hasBegun ? std::max(FromMediaTime(LargestSlip, m_timeBase), m_frameSize / 2) : 0;
    // Within the slip a packet simply follows the last one. Beyond it, an early packet is dropped
    // and a late one gets silence in front, rounded to whole frames.
    if (gap < -slip) // its place is taken
        return S_OK;
    const HRESULT hr = gap > slip ? WriteSilence((gap + m_frameSize / 2) / m_frameSize) : S_OK;
    // Containers round durations, and some put several frames into a packet.
    const int64_t frames = (av_rescale_q(packet->duration, timeBase, m_timeBase) + m_frameSize / 2) / m_frameSize;
    return hr == S_OK ? WriteNext(std::move(packet), std::max<int64_t>(frames, 1) * m_frameSize) : hr;
}

HRESULT UnbrokenSound::KeepUpWith(REFERENCE_TIME pictures, bool isOverdue)
{
    m_isOnlySilence |= m_hasEnded && pictures - ToMediaTime(m_next, m_timeBase) > LongestOpenEnd;
    if (!m_isOnlySilence && !isOverdue)
        return S_OK;
    // While real sound may still come, silence stays 8 seconds behind the pictures. The division
    // rounds down, and a count that isn't positive writes nothing.
    const REFERENCE_TIME until = m_isOnlySilence ? pictures : pictures - LongestLead;
    return WriteSilence((FromMediaTime(until, m_timeBase) - m_next) / m_frameSize);
}

HRESULT UnbrokenSound::WriteNext(PacketPtr packet, int64_t samples)
{
    m_hasBegun = true;
    packet->pts = packet->dts = m_next;
    packet->duration = samples;
    m_next += samples;
    return m_write(std::move(packet), m_timeBase);
}

HRESULT UnbrokenSound::WriteSilence(int64_t packets)
{
    HRESULT hr = S_OK;
    for (; hr == S_OK && packets > 0; --packets)
    {
        PacketPtr packet = NewPacket();
        // Shares the coded data but has fields of its own, so WriteNext can stamp it without
        // changing m_silence.
        Check(av_packet_ref(packet.get(), m_silence.get()));
        hr = WriteNext(std::move(packet), m_frameSize);
    }
    return hr;
}
} // namespace Media
