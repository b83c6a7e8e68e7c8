/*
 * Turns a run of sound frames, whose format may change midway, into one fixed output format,
 * mixing channels through a gain matrix it builds itself. Put drains and reopens the resampler on
 * a change of format, works out the start time, and has Convert, Collect and Emit queue the
 * results that Take hands out. Frames that need no conversion bypass the resampler, and those
 * already of the right size can bypass the FIFO too. The running time m_next, counted in output
 * samples, ties the steps together: Convert advances it and Emit counts back from it.
 */
#include "SoundChain.h"

#include "LibraryStreams.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <span>

namespace Media
{
namespace
{
// A time that is off by less is a rounded one: the samples follow each other.
constexpr int ToleranceDivisor = 20; // 50 ms

// Down-mixing: how loud centre, surround and bass go to the front, and how the surround is coded into it.
struct DownMixRow
{
    LONG mode;
    double center, surround, bass;
    AVMatrixEncoding coding;
};
constexpr double Half = M_SQRT1_2; // -3 dB
// The first row also serves modes that are missing here, so KaMix_None has to stay in front.
constexpr DownMixRow DownMixes[] = {
    {KaMix_None, Half, Half, 0, AV_MATRIX_ENCODING_NONE},
    {KaDownMix_Music, Half, Half, 0, AV_MATRIX_ENCODING_NONE},
    {KaDownMix_MusicMaxx, Half, Half, 0.5, AV_MATRIX_ENCODING_NONE},
    {KaDownMix_Movie, 1, 0.5, 0, AV_MATRIX_ENCODING_NONE},
    {KaDownMix_MovieMaxx, 1, 0.5, 0.5, AV_MATRIX_ENCODING_NONE},
    {KaDownMix_Headphone, Half, 0.5, 0, AV_MATRIX_ENCODING_NONE},
    {KaDownMix_HeadphoneMaxx, Half, 0.5, 0.5, AV_MATRIX_ENCODING_NONE},
    {KaDownMix_VirtualSpeaker, Half, Half, 0, AV_MATRIX_ENCODING_DOLBY},
    {KaDownMix_VirtualSpeakerMaxx, Half, Half, 0, AV_MATRIX_ENCODING_DPLII},
};

// Up-mixing of the front pair: what the centre, the bass and each surround channel get of it.
struct UpMixRow
{
    LONG mode;
    double center, bass, same, other; // same and other side
};
// With 0.5 and -0.5 a surround channel gets the difference of the two sides: what is equal in left
// and right cancels out.
constexpr UpMixRow UpMixes[] = {
    {KaMix_None, 0, 0, 0, 0},
    {KaUpMix_Plain, 0, 0, 1, 0},
    {KaUpMix_Music, 0.5, 0.35, Half, 0},
    {KaUpMix_Movie, 0.5, 0.5, 0.5, -0.5},
};

template <class Row> const Row& FindMix(std::span<const Row> rows, LONG mode)
{
    // Falls back to the first row, so the table must not be empty. The result refers into the
    // table.
    const auto found = std::ranges::find(rows, mode, &Row::mode);
    return found == rows.end() ? rows.front() : *found;
}

class Layout
{
public:
    // The mask counts only if it names as many speakers as there are channels: 0x3 with 6 channels
    // is ignored. Where even the usual layout is unspecified, the lowest bits stand in, for 10
    // channels 0x3FF. Beyond 63 it stays unspecified.
    explicit Layout(const SoundFormat& format)
    {
        if (!format.channelMask || std::popcount(format.channelMask) != format.channels ||
            av_channel_layout_from_mask(&m_layout, format.channelMask) < 0)
            SetUsualLayout(&m_layout, format.channels);
        // More channels than have a usual layout.
        if (m_layout.order == AV_CHANNEL_ORDER_UNSPEC && format.channels <= 63)
            av_channel_layout_from_mask(&m_layout, (uint64_t(1) << format.channels) - 1);
    }
    ~Layout() { av_channel_layout_uninit(&m_layout); }
    Layout(const Layout&) = delete;
    Layout& operator=(const Layout&) = delete;
    AVChannelLayout* operator&() const { return &m_layout; } // the library takes it so, but only reads
    const AVChannelLayout* operator->() const { return &m_layout; }

private:
    mutable AVChannelLayout m_layout{};
};

// Negative if the layout lacks the channel.
int Index(const Layout& layout, AVChannel channel)
{
    return av_channel_layout_index_from_channel(&layout, channel);
}

// A row for each output channel, a column for each input channel. The library touches the rows and columns of all
// channels that there can be.
constexpr size_t MatrixStride = 64;
std::vector<double> GetMatrix(const Layout& in, const Layout& out, const SoundMix& mix)
{
    // Starts as all zeros; the up-mixing below relies on that to find the speakers that got
    // nothing.
    std::vector<double> matrix(MatrixStride * MatrixStride);
    const DownMixRow& down = FindMix(std::span<const DownMixRow>(DownMixes), mix.downMix);
    // Of several speakers the one in the centre plays the bass where it has nothing else to do.
    const bool isCenterFree = Index(out, AV_CHAN_FRONT_CENTER) > 0 && Index(in, AV_CHAN_FRONT_CENTER) < 0;
    // The first 1 after the bass limits the sum of each row, so full-scale input can't overshoot
    // here. From 5.1 to stereo with KaMix_None a front row sums to 1 + 0.707 + 0.707 = 2.414, and
    // everything is divided by that.
    Check(swr_build_matrix2(&in, &out, down.center, down.surround, isCenterFree ? 1 : down.bass, 1, 1, matrix.data(),
                            MatrixStride, down.coding, nullptr));
    if (in->nb_channels == 1) // it is as loud from each speaker as it was
        for (double& value : matrix)
            value = value > 0 ? 1 : 0;
    const UpMixRow& up = FindMix(std::span<const UpMixRow>(UpMixes), mix.upMix);
    // Mono stands for both sides: left and right are the same column, and the two gains add up
    // there. KaUpMix_Music gives the centre 0.5 + 0.5 = 1, while the surround of KaUpMix_Movie
    // gets 0.5 - 0.5 = 0.
    const int left = in->nb_channels == 1 ? 0 : Index(in, AV_CHAN_FRONT_LEFT);
    const int right = in->nb_channels == 1 ? 0 : Index(in, AV_CHAN_FRONT_RIGHT);
    if (left >= 0 && right >= 0)
    {
        for (int i = 0; i < out->nb_channels; ++i)
        {
            double* row = &matrix[static_cast<size_t>(i) * MatrixStride];
            // A speaker that the down-mixing already feeds keeps its row; up-mixing fills only
            // silent ones.
            if (std::any_of(row, row + MatrixStride, [](double value) { return value != 0; }))
                continue;
            const auto add = [&](double l, double r) {
                row[left] += l;
                row[right] += r;
            };
            switch (av_channel_layout_channel_from_index(&out, static_cast<unsigned>(i)))
            {
            case AV_CHAN_FRONT_CENTER:
                add(up.center, up.center);
                break;
            case AV_CHAN_LOW_FREQUENCY:
                add(up.bass, up.bass);
                break;
            case AV_CHAN_BACK_LEFT:
            case AV_CHAN_SIDE_LEFT:
                add(up.same, up.other);
                break;
            case AV_CHAN_BACK_RIGHT:
            case AV_CHAN_SIDE_RIGHT:
                add(up.other, up.same);
                break;
            default:
                break;
            }
        }
    }
    // Loudness comes last, since the mono step above would turn it back into 1.
    for (double& value : matrix)
        value *= mix.factor;
    return matrix;
}
} // namespace

SoundFormat GetSoundFormat(const AVFrame& frame)
{
    // The mask shares a union with other data and means something only in native order.
    const AVChannelLayout& layout = frame.ch_layout;
    return {static_cast<AVSampleFormat>(frame.format), frame.sample_rate, layout.nb_channels,
            layout.order == AV_CHANNEL_ORDER_NATIVE ? layout.u.mask : 0};
}

FramePtr NewSilence(AVSampleFormat format, int sampleRate, const AVChannelLayout& layout, int samples)
{
    // Format, layout and sample count have to be set before the buffer is allocated, as its size
    // follows from them. The time is left for the caller to set.
    FramePtr silence = NewFrame();
    silence->format = format;
    silence->sample_rate = sampleRate;
    silence->nb_samples = samples;
    Check(av_channel_layout_copy(&silence->ch_layout, &layout));
    Check(av_frame_get_buffer(silence.get(), 0));
    av_samples_set_silence(silence->extended_data, 0, samples, layout.nb_channels, format);
    return silence;
}

SoundChain::SoundChain(const SoundFormat& output, const SoundMix& mix, int frameSize)
    : m_wanted(output), m_mix(mix), m_frameSize(frameSize)
{
}

void SoundChain::Reset()
{
    // Wanted format, mix and frame size remain. With m_input empty, the next frame counts as a
    // change and goes through Open, which again takes over from the source what the output leaves
    // open.
    m_resampler.reset();
    m_fifo.reset();
    m_ready.clear();
    m_input = m_output = {};
    m_next = AV_NOPTS_VALUE;
}

HRESULT SoundChain::Put(const AVFrame* frame, AVRational timeBase)
{
    return Guarded([&]() -> HRESULT {
        if (!frame)
        {
            // Draining may still add to the FIFO, so its remainder is looked at afterwards. Being
            // less than a whole frame, it becomes the short last one.
            Drain();
            if (m_fifo && av_audio_fifo_size(m_fifo.get()) > 0)
                Emit(av_audio_fifo_size(m_fifo.get()));
            return S_OK;
        }
        if (frame->nb_samples <= 0)
            return S_OK;
        // A rate of 0 would also equal the empty m_input and so skip Open.
        if (frame->sample_rate <= 0 || frame->ch_layout.nb_channels <= 0)
            return E_INVALIDARG;
        if (const SoundFormat input = GetSoundFormat(*frame); input != m_input)
        {
            // The old resampler must give up its tail before Open replaces it, while m_input still
            // describes what went into it.
            Drain();
            m_input = {}; // should it fail, the next one mustn't go on
            Open(input);
            m_input = input;
        }
        int64_t start = m_next;
        if (frame->pts != AV_NOPTS_VALUE)
        {
            // Samples still inside the resampler come out ahead of this frame's, so the output
            // starts earlier than the frame by that much.
            const int64_t delay = m_resampler ? swr_get_delay(m_resampler.get(), m_output.sampleRate) : 0;
            const int64_t time = av_rescale_q(frame->pts, timeBase, {1, m_output.sampleRate}) - delay;
            // At 48000 Hz up to 2400 samples of difference are ignored and the count simply runs
            // on. Beyond that the time jumps; no silence is put in and no sound is cut.
            if (m_next == AV_NOPTS_VALUE || std::abs(time - m_next) > m_output.sampleRate / ToleranceDivisor)
                start = time;
        }
        Convert(frame, start == AV_NOPTS_VALUE ? 0 : start);
        return S_OK;
    });
}

HRESULT SoundChain::Take(FramePtr* frame)
{
    // With S_FALSE the caller's frame stays untouched.
    if (m_ready.empty())
        return S_FALSE;
    *frame = std::move(m_ready.front());
    m_ready.pop_front();
    return S_OK;
}

void SoundChain::Open(const SoundFormat& input)
{
    m_resampler.reset();
    m_unanswered = 0;
    // What the output takes over from its source stays when the source changes later.
    SoundFormat output = m_output.sampleRate ? m_output : m_wanted;
    // If rate and channels are left open, a first source of 44100 Hz stereo fixes the output to
    // that, and a later one of 48000 Hz mono is converted to it.
    if (!output.sampleRate)
        output.sampleRate = input.sampleRate;
    if (!output.channels)
    {
        output.channels = input.channels;
        output.channelMask = input.channelMask;
    }
    const Layout in(input), out(output);
    // Records the layout really chosen, so that each later Layout made from m_output comes out the
    // same.
    output.channelMask = out->order == AV_CHANNEL_ORDER_NATIVE ? out->u.mask : 0;
    m_output = output;
    // A loudness other than 1 needs the matrix even between equal layouts.
    const bool isMixed = av_channel_layout_compare(&in, &out) != 0 || m_mix.factor != 1;
    if (!isMixed && input.sampleRate == output.sampleRate && input.sampleFormat == output.sampleFormat)
        return;
    SwrContext* resampler = nullptr;
    Check(swr_alloc_set_opts2(&resampler, &out, output.sampleFormat, output.sampleRate, &in, input.sampleFormat,
                              input.sampleRate, 0, nullptr));
    // Owned from here on, so it is freed even if a later step fails.
    m_resampler.reset(resampler);
    if (isMixed)
    {
        const std::vector<double> matrix = GetMatrix(in, out, m_mix);
        Check(swr_set_matrix(resampler, matrix.data(), MatrixStride));
        av_opt_set_sample_fmt(resampler, "internal_sample_fmt", AV_SAMPLE_FMT_FLTP, 0); // clips only at the end
    }
    // Matrix and sample format must be set before this call, which builds the conversion from
    // them.
    Check(swr_init(resampler));
}

void SoundChain::Drain()
{
    if (!m_resampler || m_next == AV_NOPTS_VALUE)
        return;
    if (m_unanswered <= 0)
        return Convert(nullptr, m_next);
    // Nothing comes out for less than the length of the resampler's filter: silence makes up the rest.
    const int64_t samples = av_rescale_rnd(m_unanswered, m_output.sampleRate, m_input.sampleRate, AV_ROUND_UP);
    // A tenth of a second within limits: 4800 samples at 48000 Hz, but 256 at 1000 Hz. The limit
    // in the next call keeps the added silence out of the output: 10 samples from 44100 to 48000
    // Hz give 10.9, so at most 11 are taken.
    Check(swr_inject_silence(m_resampler.get(), std::clamp(m_input.sampleRate / 10, 256, 1 << 16)));
    Convert(nullptr, m_next, static_cast<int>(samples));
}

// Without a resampler the frame must not be null; Drain sees to that by returning early.
void SoundChain::Convert(const AVFrame* frame, int64_t start, int most)
{
    FramePtr converted = NewFrame();
    if (!m_resampler)
    {
        // Shares the sound data instead of copying it; time and layout are then set on the new
        // frame, not on the caller's.
        Check(av_frame_ref(converted.get(), frame));
        if (converted->ch_layout.order == AV_CHANNEL_ORDER_UNSPEC)
        {
            const Layout layout(m_output);
            Check(av_channel_layout_copy(&converted->ch_layout, &layout));
        }
    }
    else
    {
        // An upper estimate that sizes the buffer. A negative error code survives the minimum and
        // reaches the check.
        const int capacity = std::min(most, swr_get_out_samples(m_resampler.get(), frame ? frame->nb_samples : 0));
        Check(capacity);
        if (!capacity)
            return;
        const Layout layout(m_output);
        converted->format = m_output.sampleFormat;
        converted->nb_samples = capacity;
        Check(av_channel_layout_copy(&converted->ch_layout, &layout));
        Check(av_frame_get_buffer(converted.get(), 0));
        const int samples = swr_convert(m_resampler.get(), converted->extended_data, capacity,
                                        frame ? const_cast<const uint8_t**>(frame->extended_data) : nullptr,
                                        frame ? frame->nb_samples : 0);
        Check(samples);
        // Adds up input until the first output: frames of 5 samples give 5, 10, 15. After any
        // output or a flush it stays at -1 until Open.
        m_unanswered = samples || m_unanswered < 0 || !frame ? -1 : m_unanswered + frame->nb_samples;
        if (!samples)
        {
            // Keeps the start time for the samples held back, which a later call or Drain brings
            // out.
            m_next = start;
            return;
        }
        converted->nb_samples = samples;
        converted->sample_rate = m_output.sampleRate;
    }
    converted->pts = start;
    // Must be up to date before Collect, because Emit reckons from it.
    m_next = start + converted->nb_samples;
    Collect(std::move(converted));
}

void SoundChain::Collect(FramePtr frame)
{
    // A frame of the right size may skip the FIFO only while that is empty, or it would overtake
    // older samples.
    if (!m_frameSize || (frame->nb_samples == m_frameSize && (!m_fifo || !av_audio_fifo_size(m_fifo.get()))))
    {
        Duration(*frame) = frame->nb_samples;
        m_ready.push_back(std::move(frame));
        return;
    }
    if (!m_fifo)
    {
        // Only a starting size: writing enlarges the FIFO when needed. It can outlive a change of
        // source because the output format stays the same until Reset.
        m_fifo.reset(av_audio_fifo_alloc(m_output.sampleFormat, m_output.channels, m_frameSize * 2));
        if (!m_fifo)
            throw std::bad_alloc();
    }
    Check(av_audio_fifo_write(m_fifo.get(), reinterpret_cast<void**>(frame->extended_data), frame->nb_samples));
    // With frames of 1024, 4000 samples give three and leave 928 for later.
    while (av_audio_fifo_size(m_fifo.get()) >= m_frameSize)
        Emit(m_frameSize);
}

void SoundChain::Emit(int samples)
{
    FramePtr frame = NewFrame();
    const Layout layout(m_output);
    frame->format = m_output.sampleFormat;
    frame->nb_samples = samples;
    frame->sample_rate = m_output.sampleRate;
    Check(av_channel_layout_copy(&frame->ch_layout, &layout));
    Check(av_frame_get_buffer(frame.get(), 0));
    // m_next lies just behind the newest sample in the FIFO, so the oldest is its fill level
    // earlier; this has to be read before samples are taken out. With m_next 5000 and 2500 held,
    // the frame starts at 2500, and the next, with 1476 held, at 3524.
    frame->pts = m_next - av_audio_fifo_size(m_fifo.get());
    Duration(*frame) = samples;
    Check(av_audio_fifo_read(m_fifo.get(), reinterpret_cast<void**>(frame->extended_data), samples));
    m_ready.push_back(std::move(frame));
}
} // namespace Media
