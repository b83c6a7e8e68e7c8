// A client may wait for a transcoder on a thread that the transcoder itself waits for: where it is called.
#pragma once

#include <mutex>
#include <utility>

// While it lives, this thread calls the client of that transcoder, which its callback registry stands for.
class CClientCall
{
public:
    explicit CClientCall(const void* caller) : m_caller(caller), m_outer(std::exchange(t_caller, caller))
    {
        const std::lock_guard lock(s_lock);
        m_next = std::exchange(s_first, this);
    }
    ~CClientCall()
    {
        t_caller = m_outer;
        const std::lock_guard lock(s_lock);
        CClientCall** place = &s_first;
        while (*place != this)
            place = &(*place)->m_next;
        *place = m_next;
    }
    CClientCall(const CClientCall&) = delete;
    CClientCall& operator=(const CClientCall&) = delete;

    static const void* GetCaller() { return t_caller; } // null outside of calls
    // Whether other threads call the same client for the same transcoder.
    static bool IsOnOtherThreads()
    {
        const std::lock_guard lock(s_lock);
        const CClientCall* call = s_first;
        while (call && (call->m_caller != t_caller || call->m_thread == &t_caller))
            call = call->m_next;
        return call;
    }

private:
    static inline thread_local const void* t_caller = nullptr;
    static inline std::mutex s_lock;
    static inline CClientCall* s_first = nullptr; // of all that live, guarded by the lock
    const void *const m_caller, *const m_outer;
    const void* const m_thread = &t_caller;
    CClientCall* m_next = nullptr;
};
