/*
 * Queues headers and data units and gives them to the sinks in order on one worker thread. Callers
 * add at the back through Put, while ThreadMain removes at the front through Take. Both sides
 * share one State, guarded by a single lock and condition variable. Once a failure is in result,
 * Put refuses and Take hands out nothing more. Whether the run finishes or fails, the thread calls
 * OnEndWriting, releases the sinks and only then sets hasEnded.
 */
#include "SinkFeeder.h"

#include "Buffer.h"

#include <streams.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>

namespace WindowsMedia
{
namespace
{
constexpr size_t MostWaiting = 32; // pieces
constexpr std::chrono::seconds PatienceAtBreak{1};

struct Piece
{
    bool isHeader;
    std::vector<BYTE> bytes;
};

HRESULT Give(IWMWriterSink& sink, const Piece& piece)
{
    const auto size = static_cast<DWORD>(piece.bytes.size());
    CComPtr<INSSBuffer> buffer;
    BYTE* bytes = nullptr;
    HRESULT hr = piece.isHeader ? MakeBuffer(size).QueryInterface(&buffer) : sink.AllocateDataUnit(size, &buffer);
    // A sink may report success and yet leave no buffer.
    if (SUCCEEDED(hr))
        hr = buffer ? buffer->SetLength(size) : E_POINTER;
    if (SUCCEEDED(hr))
        hr = buffer->GetBuffer(&bytes);
    if (FAILED(hr))
        return hr;
    std::ranges::copy(piece.bytes, bytes);
    return piece.isHeader ? sink.OnHeader(buffer) : sink.OnDataUnit(buffer);
}
} // namespace

struct SinkFeeder::State
{
    Sinks sinks; // the thread's
    std::mutex lock;
    std::condition_variable changed;
    std::deque<Piece> waiting;
    HRESULT result = S_OK;
    bool isComplete = false, isBrokenOff = false, hasEnded = false;

    HRESULT Put(Piece piece)
    {
        std::unique_lock guard(lock);
        // A full queue must drain from 32 pieces to 16, not just to 31, before a held-up caller
        // goes on. A failure ends the wait too, since nothing is taken after it.
        if (waiting.size() >= MostWaiting)
            changed.wait(guard, [&] { return waiting.size() <= MostWaiting / 2 || FAILED(result); });
        if (FAILED(result))
            return result;
        waiting.push_back(std::move(piece));
        changed.notify_all();
        return S_OK;
    }
    std::optional<Piece> Take()
    {
        std::unique_lock guard(lock);
        changed.wait(guard, [&] { return !waiting.empty() || isComplete || FAILED(result); });
        // After isComplete the pieces that still wait are handed out first; after a failure they
        // are dropped.
        if (waiting.empty() || FAILED(result))
            return std::nullopt;
        Piece piece = std::move(waiting.front());
        waiting.pop_front();
        // Pieces leave one at a time, so the size can't fall below 16 without being 16 here.
        // Waking the callers at that one value is enough.
        if (waiting.size() == MostWaiting / 2)
            changed.notify_all();
        return piece;
    }
    // Keeps the first failure.
    void Note(HRESULT hr)
    {
        if (SUCCEEDED(hr))
            return;
        // Whoever runs the graph takes these two for flaws of the source, and would go on.
        const bool isExcused = hr == MakeHResult(0xC00D080D) || hr == MakeHResult(0xC00D002F);
        const std::lock_guard guard(lock);
        if (SUCCEEDED(result))
            result = isExcused ? E_FAIL : hr;
        changed.notify_all();
    }
    void ReportFailure()
    {
        std::unique_lock guard(lock);
        const HRESULT error = isBrokenOff ? S_OK : result;
        guard.unlock();
        DWORD value = 0;
        for (IWMWriterSink* const sink : sinks)
        {
            if (const CComQIPtr<IWMStatusCallback> callbacks(sink); callbacks && FAILED(error))
                callbacks->OnStatus(WMT_ERROR, error, WMT_TYPE_DWORD, reinterpret_cast<BYTE*>(&value), nullptr);
        }
    }
    void ThreadMain()
    {
        SetThreadName("asf sinks");
        while (const std::optional<Piece> piece = Take())
        {
            // A failing sink doesn't keep this piece from the sinks after it; the next Take ends
            // the loop.
            for (IWMWriterSink* const sink : sinks)
                Note(Guarded([&] { return Give(*sink, *piece); }));
        }
        ReportFailure();
        // A failure here comes too late for the callbacks, but Finish still returns it if it is
        // the first.
        for (IWMWriterSink* const sink : sinks)
            Note(sink->OnEndWriting());
        sinks.clear();
        const std::lock_guard guard(lock);
        hasEnded = true;
        changed.notify_all();
    }
};

SinkFeeder::SinkFeeder(Sinks sinks) : m_state(std::make_shared<State>())
{
    m_state->sinks = std::move(sinks);
    // The thread reads the sinks without the lock, so they must be set before it starts. Its own
    // reference to the state lets it outlive the feeder.
    m_thread = std::thread([state = m_state] { state->ThreadMain(); });
}

SinkFeeder::~SinkFeeder()
{
    BreakOff();
    std::unique_lock guard(m_state->lock);
    const bool hasEnded = m_state->changed.wait_for(guard, PatienceAtBreak, [&] { return m_state->hasEnded; });
    guard.unlock();
    // A std::thread that is still joinable when destroyed ends the process, so it is joined or
    // detached.
    if (hasEnded)
        m_thread.join();
    else
        m_thread.detach();
}

HRESULT SinkFeeder::PutHeader(std::vector<BYTE> bytes)
{
    return m_state->Put({true, std::move(bytes)});
}

HRESULT SinkFeeder::PutDataUnit(std::vector<BYTE> bytes)
{
    return m_state->Put({false, std::move(bytes)});
}

HRESULT SinkFeeder::Finish()
{
    std::unique_lock guard(m_state->lock);
    m_state->isComplete = true;
    m_state->changed.notify_all();
    // A failure alone doesn't end this wait, but BreakOff does, even while a sink blocks.
    m_state->changed.wait(guard, [&] { return m_state->hasEnded || m_state->isBrokenOff; });
    return m_state->result;
}

void SinkFeeder::Fail(HRESULT error)
{
    m_state->Note(error);
}

void SinkFeeder::BreakOff()
{
    const std::lock_guard guard(m_state->lock);
    m_state->isBrokenOff = true;
    if (SUCCEEDED(m_state->result))
        m_state->result = E_ABORT;
    m_state->changed.notify_all();
}

HRESULT SinkFeeder::Result() const
{
    const std::lock_guard guard(m_state->lock);
    return m_state->result;
}
} // namespace WindowsMedia
