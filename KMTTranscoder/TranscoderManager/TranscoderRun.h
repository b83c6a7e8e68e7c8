// The thread on which a transcoder does its jobs, and the request to stop it.
#pragma once

#include "KMTTranscoder/Options/OptionCallbackRegistry.h"
#include "Runtime/ClientCall.h"
#include "Runtime/Foundation.h"

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <thread>

// The thread holds no reference to the transcoder, which calls End before it is gone. The end of the process stops it
// as a client does.
class CTranscoderRun
{
public:
    explicit CTranscoderRun(const CComPtr<COptionCallbackRegistry>& pCallbacks) : m_pCallbacks(pCallbacks) {}

    // Makes this thread the one that starts the next run. E_UNEXPECTED while an earlier run has jobs left; a client
    // that has seen the last one's end may start again at once, and waits here for the events that are left. E_ABORT
    // once the process is ending.
    HRESULT Claim();
    // What follows on a claim.
    void Start(std::function<void()> body);
    void GiveUp() { SetState(State::Idle); }

    // The body calls these: before the last job's end shows, and before its last event, whose handler may start the
    // transcoder again or release it.
    void SetLastJobDone() { SetState(State::LastJobDone); }
    void SetDone() { SetState(State::Idle); }

    void RequestStop() { m_pStop->Set(); }
    bool IsStopRequested() { return m_pStop->Wait(0); } // until the next start
    HANDLE GetStopEvent() const { return m_pStop->GetHandle(); }

    bool IsCallingClient() const { return CClientCall::GetCaller() == m_pCallbacks.p; } // on this thread
    // Returns at once where the run waits for this thread, which is its own, calls the client, or belongs to a
    // transcoder that it waits for; and in a forked process, which has no thread of it.
    void WaitForEnd();
    void End(); // also leaves the thread
    // True when a client releases it while the run calls the client: the run stops then, and releases it at its end. In
    // a forked process it stays for good.
    bool TakesLastReference(IUnknown* pTranscoder);

private:
    enum class State
    {
        Idle,
        Starting,
        Jobs,
        LastJobDone,
    };
    void SetState(State state);
    bool IsOfParent() const { return m_process && m_process != GetCurrentProcessId(); }

    const CComPtr<COptionCallbackRegistry>& m_pCallbacks; // the transcoder's
    std::mutex m_lock;
    State m_state = State::Idle;
    std::thread m_thread;
    std::atomic<DWORD> m_process = 0; // that has the thread
    std::shared_future<void> m_end;   // the thread has raised its last event
    std::shared_ptr<CComPtr<IUnknown>> m_pLastReference;
    const std::shared_ptr<CWindowsEvent> m_pStop = std::make_shared<CWindowsEvent>(false, true);
};
