// Sound from any decoder into the format that somebody wants: layout, rate, depth, loudness, and frames of equal size.
#pragma once

#include "Library.h"

#include <KavoFilters.h>

#include <climits>
#include <deque>

extern "C"
{
#include <libavutil/audio_fifo.h>
#include <libswresample/swresample.h>
}

namespace Media
{
struct SoundFormat
{
    AVSampleFormat sampleFormat = AV_SAMPLE_FMT_S16; // 24 bits stand in the upper part of S32
    int sampleRate = 0;                              // 0: that of the source
    int channels = 0;                                // 0: those of the source
    uint64_t channelMask = 0;                        // 0: the usual layout

    bool operator==(const SoundFormat&) const = default;
};
SoundFormat GetSoundFormat(const AVFrame& frame);
FramePtr NewSilence(AVSampleFormat format, int sampleRate, const AVChannelLayout& layout, int samples);

struct SoundMix
{
    double factor = 1;                             // loudness
    LONG upMix = KaMix_None, downMix = KaMix_None; // KaMixMode

    bool operator==(const SoundMix&) const = default;
};

// Put a frame, then take what came out of it until there is nothing more. One thread at a time.
class SoundChain
{
public:
    // Frames of frameSize samples, but for the last one; 0: as they come.
    explicit SoundChain(const SoundFormat& output = {}, const SoundMix& mix = {}, int frameSize = 0);

    // The source may change its format on the way. Null: the end, everything still held comes out.
    HRESULT Put(const AVFrame* frame, AVRational timeBase);
    // Times count samples at the output rate (1 / frame.sample_rate); S_FALSE: none now.
    HRESULT Take(FramePtr* frame);
    void Reset(); // forgets what it holds: the stream goes on elsewhere

private:
    void Open(const SoundFormat& input);
    void Drain();
    void Convert(const AVFrame* frame, int64_t start, int most = INT_MAX);
    void Collect(FramePtr frame);
    void Emit(int samples);

    struct FifoDeleter
    {
        void operator()(AVAudioFifo* fifo) const { av_audio_fifo_free(fifo); }
    };
    SoundFormat m_wanted, m_input, m_output;
    SoundMix m_mix;
    int m_frameSize;
    std::unique_ptr<SwrContext, LibraryDeleter<swr_free>> m_resampler; // null: nothing to convert
    std::unique_ptr<AVAudioFifo, FifoDeleter> m_fifo;
    std::deque<FramePtr> m_ready;
    int64_t m_next = AV_NOPTS_VALUE; // time of the next sample that leaves the resampler
    int64_t m_unanswered = 0;        // samples put into a resampler that has given none yet; -1: it has
};
} // namespace Media
