/*
 * Runs a transcoder's jobs on a thread of their own, and lets clients wait for it, stop it or
 * release the transcoder from inside an event. Claim reserves the run, Start creates the thread,
 * and the body moves the state on to LastJobDone and Idle.
 */
#include "KMTTranscoder/TranscoderManager/TranscoderRun.h"

#include "Runtime/KMRuntimeLogger.h"

#include <WorkInProgress.h>
#include <objbase.h>

#include <map>

namespace
{
// Which transcoder waits for the end of which other, each told by its callbacks.
std::mutex g_waitsLock;
std::map<const void*, const void*> g_waits;

// Follows the chain: if A waits for B and B for C, A waits for C. Needs g_waitsLock. The walk ends
// because WaitForEnd adds no wait that would close a circle.
bool IsWaitingFor(const void* transcoder, const void* other)
{
    while (transcoder && transcoder != other)
    {
        const auto wait = g_waits.find(transcoder);
        transcoder = wait == g_waits.end() ? nullptr : wait->second;
    }
    return transcoder;
}

void LeaveThread(std::thread thread)
{
    if (thread.get_id() == std::this_thread::get_id())
        thread.detach(); // it is in its last event
    else if (thread.joinable())
        thread.join();
}
} // namespace

void CTranscoderRun::SetState(State state)
{
    const std::lock_guard lock(m_lock);
    m_state = state;
}

HRESULT CTranscoderRun::Claim()
{
    if (IsProcessEnding())
        return E_ABORT;
    std::unique_lock lock(m_lock);
    if (m_state == State::LastJobDone)
    {
        // The running thread needs the lock to become Idle. Another thread may claim the run
        // meanwhile, so the state is tested again below.
        lock.unlock();
        WaitForEnd();
        lock.lock();
    }
    if (m_state != State::Idle)
        return E_UNEXPECTED;
    m_state = State::Starting;
    m_pStop->Reset();
    // Joined only after unlocking: the old thread may still be in its last event, whose handler
    // can need the lock.
    std::thread last = std::move(m_thread);
    lock.unlock();
    LeaveThread(std::move(last));
    return S_OK;
}

void CTranscoderRun::Start(std::function<void()> body)
{
    std::promise<void> end;
    // Held until the state is Jobs; a quick body could otherwise set a later state first and have
    // it overwritten.
    const std::lock_guard lock(m_lock);
    m_end = end.get_future().share();
    m_process = GetCurrentProcessId();
    m_pLastReference = std::make_shared<CComPtr<IUnknown>>();
    m_thread = std::thread([pCallbacks = m_pCallbacks, pStop = m_pStop, pLastReference = m_pLastReference,
                            body = std::move(body), end = std::move(end)]() mutable {
        const CClientCall call(pCallbacks);
        const WorkInProgress work([&] {
            pStop->Set();
            return CClientCall::GetCaller() != pCallbacks.p;
        });
        CoInitializeEx(nullptr, COINIT_MULTITHREADED);
        body(); // the transcoder may be gone
        // If this destroys the transcoder, its End runs on this very thread: WaitForEnd returns at
        // once and LeaveThread detaches.
        pLastReference->Release();
        CoUninitialize();
        end.set_value();
    });
    m_state = State::Jobs;
}

void CTranscoderRun::WaitForEnd()
{
    if (IsOfParent())
        return;
    std::unique_lock lock(m_lock);
    const std::shared_future<void> end = m_end;
    lock.unlock();
    if (!end.valid())
        return;
    // The client is also called on threads of the graph, which the run waits for.
    const void* const own = CClientCall::GetCaller();
    if (own)
    {
        // Test and entry share one lock, so that of two transcoders whose handlers wait for each
        // other, the second sees the first and returns.
        const std::lock_guard waitsLock(g_waitsLock);
        if (IsWaitingFor(m_pCallbacks.p, own))
            return;
        g_waits[own] = m_pCallbacks.p;
    }
    end.wait();
    const std::lock_guard waitsLock(g_waitsLock);
    g_waits.erase(own);
}

void CTranscoderRun::End()
{
    RequestStop();
    WaitForEnd();
    LeaveThread(std::move(m_thread));
}

bool CTranscoderRun::TakesLastReference(IUnknown* pTranscoder)
{
    if (IsOfParent())
        return true;
    const std::lock_guard lock(m_lock);
    if (m_state == State::Idle || !IsCallingClient())
        return false;
    RequestStop();
    // Takes over the client's reference without adding one; the thread releases it after the body.
    m_pLastReference->Attach(pTranscoder);
    return true;
}
