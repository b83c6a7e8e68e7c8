// A named worker thread that runs one object's body.
#pragma once

#include <objbase.h>

class IThreadRunnable
{
public:
    virtual ~IThreadRunnable() = default;
    virtual DWORD Run() = 0; // becomes the thread's exit code
};

// Used under its owner's lock. The runnable and the name must outlive the thread, and the owner waits for it.
class CRunnableThread
{
public:
    explicit CRunnableThread(IThreadRunnable* pRunnable, const char* name = nullptr, DWORD stackSize = 0)
        : m_pRunnable(pRunnable), m_name(name), m_stackSize(stackSize)
    {
    }
    ~CRunnableThread();
    CRunnableThread(const CRunnableThread&) = delete;
    CRunnableThread& operator=(const CRunnableThread&) = delete;

    bool Start(); // false while an earlier run wasn't waited for
    bool Wait(DWORD milliseconds = INFINITE);
    bool IsRunning() const { return m_hThread != nullptr; }
    bool IsOfParent() const { return IsRunning() && m_process != GetCurrentProcessId(); } // this one was forked
    HANDLE GetHandle() const { return m_hThread; }
    // The engine reads neither of these.
    DWORD GetExitCode() const { return m_exitCode; }
    DWORD GetLastThreadError() const { return m_lastError; }

    // 0xFFFFFFFF: the calling thread, the only one whose name can be set here.
    static void SetThreadName(DWORD threadId, const char* name);

private:
    static unsigned ThreadProcedure(void* thread);

    HANDLE m_hThread = nullptr;
    unsigned m_threadId = 0;
    DWORD m_process = 0;
    IThreadRunnable* m_pRunnable;
    const char* m_name;
    DWORD m_exitCode = 0;
    DWORD m_lastError = 0;
    DWORD m_stackSize;
};

// Runs a member function of its owner inside an apartment.
template <class T> class CComThreadRunnableAdapter : public IThreadRunnable
{
public:
    using Method = LONG (T::*)();

    CComThreadRunnableAdapter(T* pOwner, Method method, DWORD apartment = COINIT_MULTITHREADED)
        : m_pOwner(pOwner), m_method(method), m_apartment(apartment)
    {
    }
    DWORD Run() override
    {
        if (const HRESULT hr = CoInitializeEx(nullptr, m_apartment); FAILED(hr))
            return static_cast<DWORD>(hr);
        const LONG result = (m_pOwner->*m_method)();
        CoUninitialize();
        return static_cast<DWORD>(result);
    }

private:
    T* m_pOwner;
    Method m_method;
    DWORD m_apartment;
};
