// The thread on which a transcoder does its jobs, and the request to stop it.
#pragma once

#include "KMTTranscoder/Options/OptionCallbackRegistry.h"
#include "Runtime/Foundation.h"

#include <functional>
#include <future>
#include <mutex>
#include <thread>

// The thread holds no reference to the transcoder, which calls End before it is gone.
class CTranscoderRun
{
public:
    explicit CTranscoderRun(const CComPtr<COptionCallbackRegistry>& pCallbacks) : m_pCallbacks(pCallbacks) {}

    // Makes this thread the one that starts the next run. E_UNEXPECTED while an earlier run has jobs left; a client
    // that has seen the last one's end may start again at once, and waits here for the events that are left.
    HRESULT Claim();
    // What follows on a claim.
    void Start(std::function<void()> body);
    void GiveUp() { SetState(State::Idle); }

    // The body calls these: before the last job's end shows, and before its last event, whose handler may start the
    // transcoder again or release it.
    void SetLastJobDone() { SetState(State::LastJobDone); }
    void SetDone() { SetState(State::Idle); }

    void RequestStop() { m_stop.Set(); }
    bool IsStopRequested() { return m_stop.Wait(0); } // until the next start
    HANDLE GetStopEvent() const { return m_stop.GetHandle(); }

    bool IsOwnThread() const;
    // Returns at once where the run waits for this thread, which is its own, calls one of its callbacks, or belongs to
    // a transcoder that it waits for.
    void WaitForEnd();
    void End(); // also leaves the thread

private:
    enum class State
    {
        Idle,
        Starting,
        Jobs,
        LastJobDone,
    };
    void SetState(State state);

    const CComPtr<COptionCallbackRegistry>& m_pCallbacks; // the transcoder's
    std::mutex m_lock;
    State m_state = State::Idle;
    std::thread m_thread;
    std::shared_future<void> m_end; // the thread has raised its last event
    CWindowsEvent m_stop{false, true};
};
