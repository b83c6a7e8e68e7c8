// MP3 and AAC on all cores: each stretch of the sound has an encoder of its own, which begins a little before it and
// goes on a little behind it, and the packets are joined where two of them overlap. The result depends neither on the
// number of cores nor on timing. Other codecs, and more than two channels, go through one encoder.
#pragma once

#include "SoundEncoder.h"

#include <condition_variable>
#include <functional>
#include <list>
#include <mutex>

namespace Media
{
// Used like SoundEncoder, by one thread at a time. m_lock guards what the runs' threads share.
class ParallelSoundEncoder
{
public:
    // isStopping: ends the waiting of Take, with E_ABORT.
    explicit ParallelSoundEncoder(std::function<bool()> isStopping = [] { return false; });
    ~ParallelSoundEncoder();

    // cores: to keep busy; 0: one encoder on the caller's thread, which holds nothing back.
    HRESULT Open(const SoundEncoderSettings& settings, const SoundFormat& source, int sourceBits, int cores);
    HRESULT Put(const AVFrame* frame, AVRational timeBase); // null: the end
    // Waits while enough sound is in store, and after the end. S_FALSE: none now.
    HRESULT Take(PacketPtr* packet);
    AVRational TimeBase() const { return m_single.TimeBase(); }
    const AVCodecContext& Codec() const { return m_single.Codec(); }
    bool HoldsBack() const { return m_row != nullptr; }
    void Close();

private:
    struct CodecRow;
    struct Run;
    static const CodecRow* FindRow(const AVCodecContext& codec);
    int64_t FrameCount() const { return m_firstFrame + std::ssize(m_frames); }
    void Store(FramePtr frame);
    void StartRun();
    HRESULT Encode(Run& run);
    HRESULT Collect(std::list<Run>& ended);
    bool JoinFirstRuns();
    void ForgetFrames();

    const std::function<bool()> m_isStopping;
    SoundEncoder m_single;           // with runs it only describes the stream
    const CodecRow* m_row = nullptr; // null: no runs
    std::function<HRESULT(SoundEncoder&)> m_open;
    SoundChain m_chain;
    int64_t m_mostFrames = 0;
    int64_t m_nextBorder = 0; // the first frame of the first stretch without a run
    std::deque<PacketPtr> m_ready;

    std::mutex m_lock;
    std::condition_variable m_canEncode, m_canCollect;
    std::deque<FramePtr> m_frames; // that a run may still need
    int64_t m_firstFrame = 0;
    bool m_hasEnded = false;
    std::list<Run> m_runs; // the packets of the first are the result
};
} // namespace Media
