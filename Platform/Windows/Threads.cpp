// Threads, their own values, time.
#include "Handles.h"

#include <chrono>
#include <pthread.h>
#include <thread>
#include <unistd.h>

namespace
{
// What a thread handle refers to. The handle and the running function share it, so either may go
// first.
class Thread final : public EndingObject
{
public:
    // 0 until the new thread has stored its own id, which is never 0.
    std::atomic<DWORD> id{0};
};
} // namespace

// Runs main on a new thread; false with the last error set if there is none. A stackSize of 0
// leaves the default size.
bool StartThread(std::function<void()> main, size_t stackSize)
{
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    // Nobody joins the thread, so its resources go when it ends.
    pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
    if (stackSize > 0)
        pthread_attr_setstacksize(&attributes, stackSize);
    // On the heap, because this call may return before the thread reads it.
    auto argument = std::make_unique<std::function<void()>>(std::move(main));
    pthread_t thread;
    // pthread_create returns its error and doesn't set errno.
    const int error = pthread_create(
        &thread, &attributes,
        [](void* given) -> void* {
            const std::unique_ptr<std::function<void()>> function(static_cast<std::function<void()>*>(given));
            (*function)();
            return nullptr;
        },
        argument.get());
    pthread_attr_destroy(&attributes);
    if (error != 0)
    {
        SetLastError(ErrorFromErrno(error));
        return false;
    }
    // The thread owns the function now and deletes it. After a failure, argument deletes it
    // instead.
    argument.release();
    return true;
}

uintptr_t _beginthreadex(void* security, unsigned stack, unsigned (*start)(void*), void* argument, unsigned flags,
                         unsigned* id)
{
    if (!start || flags != 0)
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    const auto thread = std::make_shared<Thread>();
    const bool started = StartThread(
        [=] {
            thread->id = GetCurrentThreadId();
            thread->id.notify_one();
            const unsigned code = start(argument);
            // Before End, so that whoever wakes at the end of this thread finds its mutexes given
            // up already.
            AbandonMutexes();
            thread->End(code);
        },
        stack);
    if (!started)
        return 0;
    // Waits until the thread has begun, as the caller may want the id.
    thread->id.wait(0);
    if (id)
        *id = thread->id;
    return reinterpret_cast<uintptr_t>(AddHandle(thread));
}

BOOL GetExitCodeThread(HANDLE thread, DWORD* code)
{
    const auto object = ObjectOf<Thread>(thread);
    if (!object || !code)
        return FALSE;
    *code = object->ExitCode();
    return TRUE;
}

BOOL TerminateThread(HANDLE thread, DWORD code)
{
    // A thread that is cut off leaves its locks taken.
    SetLastError(ERROR_ACCESS_DENIED);
    return FALSE;
}

DWORD GetCurrentThreadId()
{
    // Asked of the system once per thread.
    thread_local const DWORD id = static_cast<DWORD>(gettid());
    return id;
}

void SetThreadName(const char* name)
{
    // Linux takes 15 bytes and a null, and refuses a longer name altogether.
    if (name)
        pthread_setname_np(pthread_self(), std::string(name).substr(0, 15).c_str());
}

DWORD TlsAlloc()
{
    pthread_key_t key;
    // The index is the key itself. Without a destructor, the values are left to their owners when
    // a thread ends.
    const int error = pthread_key_create(&key, nullptr);
    if (error == 0)
        return key;
    SetLastError(ErrorFromErrno(error));
    return TLS_OUT_OF_INDEXES;
}

void* TlsGetValue(DWORD index)
{
    // Null may be a stored value, so the last error is cleared to tell it from a failure.
    SetLastError(ERROR_SUCCESS);
    return pthread_getspecific(index);
}

BOOL TlsSetValue(DWORD index, void* value)
{
    const int error = pthread_setspecific(index, value);
    if (error != 0)
        SetLastError(ErrorFromErrno(error));
    return error == 0;
}

BOOL TlsFree(DWORD index)
{
    const int error = pthread_key_delete(index);
    if (error != 0)
        SetLastError(ErrorFromErrno(error));
    return error == 0;
}

DWORD GetTickCount()
{
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    // Wraps around after 2^32 ms, about 49.7 days. Unsigned differences stay right: from
    // 0xFFFFFF00 to 0x100 are 512 ms.
    return static_cast<DWORD>(std::chrono::duration_cast<std::chrono::milliseconds>(now).count());
}

BOOL QueryPerformanceCounter(LARGE_INTEGER* counter)
{
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    counter->QuadPart = std::chrono::duration_cast<std::chrono::nanoseconds>(now).count();
    return TRUE;
}

BOOL QueryPerformanceFrequency(LARGE_INTEGER* frequency)
{
    // Must fit the nanoseconds of QueryPerformanceCounter: 1,000,000,000 per second.
    frequency->QuadPart = std::nano::den;
    return TRUE;
}

void Sleep(DWORD milliseconds)
{
    // pause returns after each handled signal, hence the loop.
    if (milliseconds == INFINITE)
        for (;;)
            pause();
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}
