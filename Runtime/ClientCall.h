// A client may wait for a transcoder on a thread that the transcoder itself waits for: where it is called.
#pragma once

#include <utility>

// While it lives, this thread calls the client of that transcoder, which its callback registry stands for.
class CClientCall
{
public:
    explicit CClientCall(const void* caller) : m_outer(std::exchange(t_caller, caller)) {}
    ~CClientCall() { t_caller = m_outer; }
    CClientCall(const CClientCall&) = delete;
    CClientCall& operator=(const CClientCall&) = delete;

    static const void* GetCaller() { return t_caller; } // null outside of calls

private:
    static inline thread_local const void* t_caller = nullptr;
    const void* const m_outer;
};
