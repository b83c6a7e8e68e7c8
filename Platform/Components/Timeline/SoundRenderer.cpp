// Sound is cut at the nearest sample. What a clip doesn't have stays silent.
#include "GroupRenderer.h"

#include "Media/SoundChain.h"

#include <algorithm>

namespace Media::Editing
{
namespace
{
constexpr int64_t FrameSamples = 4096;

int64_t ToSample(REFERENCE_TIME time, int sampleRate)
{
    return FromMediaTime(time, {1, sampleRate});
}

// The sound of one clip in the group's format. Samples count at that rate, from the start of the file.
class ClipSound
{
public:
    ClipSound(ClipReader& reader, const SoundFormat& output) : m_reader(reader), m_chain(output) {}

    // Writes what the clip has from a sample on into the frame. Each call goes on behind the one before.
    void CopyTo(AVFrame& frame, int64_t first)
    {
        const int64_t end = first + frame.nb_samples;
        for (int64_t next = first; (m_held || TakeNext()) && m_held->pts < end; m_held.reset())
        {
            const int64_t heldEnd = m_held->pts + m_held->nb_samples;
            const int64_t from = std::max(next, m_held->pts), to = std::min(end, heldEnd);
            if (from < to)
                av_samples_copy(frame.extended_data, m_held->extended_data, static_cast<int>(from - first),
                                static_cast<int>(from - m_held->pts), static_cast<int>(to - from),
                                frame.ch_layout.nb_channels, static_cast<AVSampleFormat>(frame.format));
            if (heldEnd >= end)
                return;
            next = std::max(next, to);
        }
    }

private:
    bool TakeNext()
    {
        while (m_chain.Take(&m_held) != S_OK)
        {
            if (m_hasEnded)
                return false;
            const MediaUnit unit = m_reader.Read();
            m_hasEnded = !unit;
            ThrowIfFailed(m_chain.Put(unit.frame.get(), unit.timeBase));
        }
        return true;
    }

    ClipReader& m_reader;
    SoundChain m_chain;
    FramePtr m_held; // not used up yet
    bool m_hasEnded = false;
};

// Samples count from the start of the timeline.
class SoundRenderer : public GroupRenderer
{
public:
    SoundRenderer(const Group& group, const AVCodecParameters& output, Rendering& rendering)
        : GroupRenderer(group, rendering, ToSample(rendering.start, output.sample_rate)),
          m_output{static_cast<AVSampleFormat>(output.format), output.sample_rate, output.ch_layout.nb_channels,
                   output.ch_layout.u.mask}
    {
    }

private:
    int64_t ToUnit(REFERENCE_TIME time) const override { return ToSample(time, m_output.sampleRate); }
    REFERENCE_TIME ToTime(int64_t sample) const override { return ToMediaTime(sample, {1, m_output.sampleRate}); }

    void BeginPart(const Clip* clip, ClipReader* reader, int64_t, int64_t) override
    {
        m_sound.reset();
        if (!clip)
            return;
        m_sound.emplace(*reader, m_output);
        m_toFile = ToUnit(clip->in) - ToUnit(clip->place);
    }
    MediaUnit RenderPart(int64_t& position, int64_t end) override
    {
        FramePtr frame = NewFrame();
        frame->format = m_output.sampleFormat;
        frame->sample_rate = m_output.sampleRate;
        frame->nb_samples = static_cast<int>(std::min(FrameSamples, end - position));
        frame->pts = position;
        Duration(*frame) = frame->nb_samples;
        Check(av_channel_layout_from_mask(&frame->ch_layout, m_output.channelMask));
        Check(av_frame_get_buffer(frame.get(), 0));
        av_samples_set_silence(frame->extended_data, 0, frame->nb_samples, m_output.channels, m_output.sampleFormat);
        if (m_sound)
            m_sound->CopyTo(*frame, position + m_toFile);
        position += frame->nb_samples;
        return {std::move(frame), {1, m_output.sampleRate}};
    }

    const SoundFormat m_output;
    std::optional<ClipSound> m_sound; // none in a gap
    int64_t m_toFile = 0;             // from a sample of the timeline to that of the clip's file
};
} // namespace

MediaStream DescribeSound(const GroupFormat& output)
{
    // Three and four channels as Wave files have them; the codec libraries would take other speakers.
    const uint64_t mask = output.channels == 3 ? AV_CH_LAYOUT_SURROUND : output.channels == 4 ? AV_CH_LAYOUT_QUAD : 0;
    return PcmStream(output.sampleRate, output.channels, output.bits, false, mask);
}

std::unique_ptr<GroupRenderer> NewSoundRenderer(const Group& group, const MediaStream& output, Rendering& rendering)
{
    return std::make_unique<SoundRenderer>(group, *output.parameters, rendering);
}
} // namespace Media::Editing
