/*
 * Runs one piece of work at a time on a thread of its own and tells a callback how it goes. Start
 * creates the thread, and Run hands the work a checkpoint that tells the progress and then enters
 * Hold. Pause and abort are mere flags that Hold obeys, so they take effect only when the work
 * calls its checkpoint. Each change of them, and the end of a run, is signalled through m_changed.
 */
#include "DvdWorker.h"

#include <KavoDvdOperations.h>

#include <chrono>

namespace Discs
{
namespace
{
// The callback gets these and the errors by their numbers, so the order must stay: Paused is 2,
// Failed is 5.
enum Status : LONG
{
    Running = 1,
    Paused,
    Finished,
    Aborted,
    Failed,
};
enum Error : LONG
{
    NoError,
    General,
    SourceUnusable,
    DiskFull,
    CopyProtected,
    TargetUnusable,
};

// Damage found by ThrowDamaged arrives as ERROR_INVALID_DATA; codes not listed become General.
Error ToError(HRESULT hr)
{
    return hr == HRESULT_FROM_WIN32(ERROR_INVALID_DATA)       ? SourceUnusable
           : hr == HRESULT_FROM_WIN32(ERROR_HANDLE_DISK_FULL) ? DiskFull
           : hr == VIDEODISC_E_COPY_PROTECTED                 ? CopyProtected
           : hr == VIDEODVD_E_BAD_TARGET                      ? TargetUnusable
                                                              : General;
}

void Tell(IKMVideoDvdProgressCallback* callback, Status status, Error error = NoError)
{
    if (callback)
        callback->OnStatus(status, error);
}
} // namespace

// Abort touches only the operation that runs and waits just briefly, so the join does the real
// waiting. Without the abort, a paused thread would never end.
DvdWorker::~DvdWorker()
{
    Abort(Analysis);
    Abort(Recompilation);
    if (m_thread.joinable())
        m_thread.join();
}

HRESULT DvdWorker::Start(Operation operation, IKMVideoDvdProgressCallback* callback, Work work)
{
    const std::lock_guard lock(m_lock);
    if (m_running)
        return E_UNEXPECTED;
    return Guarded([&] {
        // A thread that has ended must still be joined before another takes its place. This can't
        // lock up: m_running is empty only once that thread needs m_lock no more.
        if (m_thread.joinable())
            m_thread.join();
        m_thread = std::thread(
            [this, operation, kept = CComPtr<IKMVideoDvdProgressCallback>(callback), work = std::move(work)]() mutable {
                const HRESULT hr = Run(kept, work);
                // Let go before the run counts as ended, so that nobody finds it ended while the
                // callback is still held.
                kept = nullptr;
                const std::lock_guard ending(m_lock);
                m_outcomes[operation] = hr;
                m_running.reset();
                m_changed.notify_all();
            });
        // Set only once the thread exists: if its creation throws, nothing counts as running. The
        // thread can't get ahead of this, as Hold and its last steps wait for m_lock.
        m_running = operation;
        m_outcomes[operation] = E_UNEXPECTED;
        m_isPaused = m_isAborted = false;
        return S_OK;
    });
}

// Progress is told only when it grows: 0.2, 0.1, 0.3 arrive as 0.2 and 0.3. Success fills it up to
// 1 before Finished is told. An abort that comes after the last checkpoint goes unnoticed, and the
// run finishes.
HRESULT DvdWorker::Run(IKMVideoDvdProgressCallback* callback, const Work& work)
{
    double told = 0;
    const auto tellProgress = [&](double progress) {
        if (callback && progress > told)
            callback->OnProgress(told = progress, 0, 0);
    };
    Tell(callback, Running);
    const HRESULT hr = Guarded([&] {
        work([&](double progress) {
            tellProgress(progress);
            Hold(callback);
        });
        return S_OK;
    });
    if (SUCCEEDED(hr))
        tellProgress(1);
    if (SUCCEEDED(hr) || hr == E_ABORT)
        Tell(callback, SUCCEEDED(hr) ? Finished : Aborted);
    else
        Tell(callback, Failed, ToError(hr));
    return hr;
}

void DvdWorker::Hold(IKMVideoDvdProgressCallback* callback)
{
    std::unique_lock lock(m_lock);
    if (m_isPaused && !m_isAborted)
    {
        // The callback may call back into this class, which would lock m_lock twice. What changes
        // meanwhile isn't missed, since the wait and the test for an abort look at the flags anew.
        lock.unlock();
        Tell(callback, Paused);
        lock.lock();
        m_changed.wait(lock, [this] { return !m_isPaused || m_isAborted; });
        lock.unlock();
        Tell(callback, Running);
        lock.lock();
    }
    if (m_isAborted)
        AtlThrow(E_ABORT);
}

// Callers repeat it without a wait of their own until the run has ended.
HRESULT DvdWorker::Abort(Operation operation)
{
    std::unique_lock lock(m_lock);
    m_isAborted |= m_running == operation;
    m_changed.notify_all();
    m_changed.wait_for(lock, std::chrono::milliseconds(20), [&] { return m_running != operation; });
    return S_OK;
}

HRESULT DvdWorker::SetPaused(Operation operation, bool isPaused)
{
    const std::lock_guard lock(m_lock);
    if (m_running == operation)
        m_isPaused = isPaused;
    m_changed.notify_all();
    return S_OK;
}

HRESULT DvdWorker::IsRunning(Operation operation, VARIANT_BOOL* running)
{
    if (!running)
        return E_POINTER;
    const std::lock_guard lock(m_lock);
    *running = m_running == operation ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}

// Still E_UNEXPECTED while the callback hears the final status, for the outcome is stored after
// Run returns.
HRESULT DvdWorker::GetOutcome(Operation operation)
{
    const std::lock_guard lock(m_lock);
    return m_outcomes[operation];
}
} // namespace Discs
