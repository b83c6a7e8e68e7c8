#include "ParallelSoundEncoder.h"

#include "SoundJoints.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace Media
{
namespace
{
constexpr int64_t Overlap = 40; // frames
constexpr int64_t Batch = 64;   // threads wake each other once for so many
constexpr int64_t NoLimit = INT64_MAX;
constexpr int MostCores = 16; // each holds a stretch in memory, and one decoder feeds no more
constexpr std::chrono::milliseconds StopCheck{20};
} // namespace

struct ParallelSoundEncoder::CodecRow
{
    AVCodecID codec;
    int64_t stretch; // frames
    int64_t leadIn;  // frames in which an encoder's rate control settles; they are thrown away
    JoinFunction* join;
};

// One encoder on its thread. Frames and packets are numbered from the start of the sound; a frame gives one packet.
struct ParallelSoundEncoder::Run
{
    int64_t nextFrame = 0;
    int64_t limit = 0; // the end of its overlap with the next run
    int64_t firstPacket = 0;
    std::deque<PacketPtr> packets;
    bool isDismissed = false;
    std::optional<HRESULT> result; // once the thread has nothing more to do
    std::jthread thread;

    int64_t PacketEnd() const { return firstPacket + std::ssize(packets); }
    std::vector<AVPacket*> Packets(int64_t from, int64_t to) const
    {
        std::vector<AVPacket*> part;
        for (int64_t number = from; number < to; ++number)
            part.push_back(packets[static_cast<size_t>(number - firstPacket)].get());
        return part;
    }
    // Those in front of a number; null: to nowhere.
    void MovePackets(int64_t end, std::deque<PacketPtr>* to)
    {
        for (; firstPacket < end && !packets.empty(); ++firstPacket, packets.pop_front())
        {
            if (to)
                to->push_back(std::move(packets.front()));
        }
    }
};

const ParallelSoundEncoder::CodecRow* ParallelSoundEncoder::FindRow(const AVCodecContext& codec)
{
    static constexpr CodecRow rows[] = {
        {AV_CODEC_ID_MP3, 768, 40, JoinMp3}, // 20 s at 44100 Hz
        {AV_CODEC_ID_AAC, 432, 40, JoinAac}, // 10 s
    };
    const CodecRow* const row = std::ranges::find(rows, codec.codec_id, &CodecRow::codec);
    return row != std::end(rows) && codec.ch_layout.nb_channels <= 2 ? row : nullptr;
}

ParallelSoundEncoder::ParallelSoundEncoder(std::function<bool()> isStopping) : m_isStopping(std::move(isStopping)) {}

ParallelSoundEncoder::~ParallelSoundEncoder()
{
    Close();
}

HRESULT ParallelSoundEncoder::Open(const SoundEncoderSettings& settings, const SoundFormat& source, int sourceBits,
                                   int cores)
{
    Close();
    if (const HRESULT hr = m_single.Open(settings, source, sourceBits); FAILED(hr))
        return hr;
    m_row = cores > 0 ? FindRow(Codec()) : nullptr;
    if (!m_row)
        return S_OK;
    return Guarded([&] {
        m_chain = SoundChain(m_single.Format(), settings.mix, Codec().frame_size);
        SoundEncoderSettings unmixed = settings;
        unmixed.mix = {};
        m_open = [=](SoundEncoder& encoder) { return encoder.Open(unmixed, source, sourceBits); };
        // One core decodes.
        m_mostFrames = std::clamp(cores - 1, 1, MostCores) * m_row->stretch + m_row->stretch / 2;
        const std::lock_guard lock(m_lock);
        StartRun();
        return S_OK;
    });
}

void ParallelSoundEncoder::Close()
{
    {
        const std::lock_guard lock(m_lock);
        for (Run& run : m_runs)
            run.isDismissed = true;
    }
    m_canEncode.notify_all();
    m_runs.clear();
    m_frames.clear();
    m_ready.clear();
    m_chain.Reset();
    m_single.Close();
    m_row = nullptr;
    m_firstFrame = m_nextBorder = 0;
    m_hasEnded = false;
}

HRESULT ParallelSoundEncoder::Put(const AVFrame* frame, AVRational timeBase)
{
    if (!m_row)
        return m_single.Put(frame, timeBase);
    return Guarded([&] {
        const HRESULT hr = m_chain.Put(frame, timeBase);
        const std::lock_guard lock(m_lock);
        for (FramePtr ready; SUCCEEDED(hr) && m_chain.Take(&ready) == S_OK;)
            Store(std::move(ready));
        if (!frame && !m_runs.empty())
        {
            m_hasEnded = true;
            m_runs.back().limit = NoLimit;
            m_canEncode.notify_all();
        }
        return hr;
    });
}

void ParallelSoundEncoder::Store(FramePtr frame)
{
    m_frames.push_back(std::move(frame));
    // Short sound stays in one piece, and a short rest with the stretch before it.
    if (FrameCount() >= std::max(m_nextBorder + 2 * Overlap, 2 * m_row->stretch))
        StartRun();
    if (FrameCount() % Batch == 0)
        m_canEncode.notify_all();
}

void ParallelSoundEncoder::StartRun()
{
    std::list<Run> started(1);
    Run& run = started.front();
    run.nextFrame = run.firstPacket = std::max<int64_t>(0, m_nextBorder - m_row->leadIn);
    run.limit = m_nextBorder + m_row->stretch + Overlap;
    run.thread = std::jthread([this, &run] {
        SetThreadName("sound encoder");
        const HRESULT hr = Guarded([&] { return Encode(run); });
        const std::lock_guard lock(m_lock);
        run.result = hr;
        m_canCollect.notify_one();
    });
    m_runs.splice(m_runs.end(), started);
    m_nextBorder += m_row->stretch;
}

// The thread of a run. At its limit it waits: without a joint it has to go on.
HRESULT ParallelSoundEncoder::Encode(Run& run)
{
    SoundEncoder encoder;
    HRESULT hr = m_open(encoder);
    std::unique_lock lock(m_lock);
    while (SUCCEEDED(hr))
    {
        m_canEncode.wait(lock, [&] {
            return run.isDismissed || (run.nextFrame < run.limit && (run.nextFrame < FrameCount() || m_hasEnded));
        });
        if (run.isDismissed)
            break;
        const AVFrame* const frame =
            run.nextFrame < FrameCount() ? m_frames[static_cast<size_t>(run.nextFrame - m_firstFrame)].get() : nullptr;
        lock.unlock();
        hr = encoder.Put(frame, encoder.TimeBase());
        lock.lock();
        for (PacketPtr packet; encoder.Take(&packet) == S_OK;)
            run.packets.push_back(std::move(packet));
        if (!frame)
            break;
        ++run.nextFrame;
        if (run.nextFrame % Batch == 0 || run.nextFrame == run.limit)
            m_canCollect.notify_one();
    }
    return hr;
}

HRESULT ParallelSoundEncoder::Take(PacketPtr* packet)
{
    if (!m_row)
        return m_single.Take(packet);
    return Guarded([&] {
        while (m_ready.empty())
        {
            std::list<Run> ended; // their threads are joined without the lock
            std::unique_lock lock(m_lock);
            const HRESULT hr = Collect(ended);
            if (FAILED(hr))
                return hr;
            if (!m_ready.empty() || !ended.empty())
                continue;
            ForgetFrames();
            if (m_hasEnded ? m_runs.empty() : std::ssize(m_frames) < m_mostFrames)
                return S_FALSE;
            if (m_isStopping())
                return E_ABORT;
            m_canCollect.wait_for(lock, StopCheck);
        }
        *packet = std::move(m_ready.front());
        m_ready.pop_front();
        return S_OK;
    });
}

// Moves what is final to the ready packets, and a run that is needed no more to the ended ones.
HRESULT ParallelSoundEncoder::Collect(std::list<Run>& ended)
{
    for (const Run& run : m_runs)
    {
        if (FAILED(run.result.value_or(S_OK)))
            return *run.result;
    }
    if (m_runs.empty())
        return S_OK;
    const auto first = m_runs.begin(), second = std::next(first);
    first->MovePackets(first->limit - Overlap, &m_ready);
    if (first->result)
        ended.splice(ended.end(), m_runs, first);
    else if (first->nextFrame == first->limit && second != m_runs.end() && second->PacketEnd() >= first->PacketEnd())
    {
        const auto needless = JoinFirstRuns() ? first : second;
        needless->isDismissed = true;
        ended.splice(ended.end(), m_runs, needless);
        m_canEncode.notify_all();
    }
    return S_OK;
}

// False: they have no joint, and the first goes on through the stretch of the second.
bool ParallelSoundEncoder::JoinFirstRuns()
{
    Run &earlier = m_runs.front(), &later = *std::next(m_runs.begin());
    const int64_t from = earlier.firstPacket, to = earlier.PacketEnd();
    const std::optional<size_t> joint =
        from < later.firstPacket ? std::nullopt : m_row->join(earlier.Packets(from, to), later.Packets(from, to));
    if (!joint)
    {
        earlier.limit = later.limit;
        return false;
    }
    earlier.MovePackets(from + static_cast<int64_t>(*joint), &m_ready);
    later.MovePackets(earlier.firstPacket, nullptr);
    return true;
}

void ParallelSoundEncoder::ForgetFrames()
{
    int64_t needed = m_nextBorder - m_row->leadIn;
    for (const Run& run : m_runs)
        needed = std::min(needed, run.nextFrame);
    for (; m_firstFrame < needed && !m_frames.empty(); ++m_firstFrame)
        m_frames.pop_front();
}
} // namespace Media
