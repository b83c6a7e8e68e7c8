/*
 * Runs an object's body on a thread of its own, one run at a time. The handle holds the state:
 * Start sets it, and only a Wait that saw the thread end clears it, which makes the next Start
 * possible. What the body returns becomes the exit code.
 */
#include "Runtime/RunnableThread.h"
#include "Runtime/Foundation.h"

#include <utility>

CRunnableThread::~CRunnableThread()
{
    if (m_hThread)
        CloseHandle(m_hThread);
}

bool CRunnableThread::Start()
{
    if (m_hThread)
        return false;
    m_process = GetCurrentProcessId();
    m_hThread = reinterpret_cast<HANDLE>(_beginthreadex(nullptr, m_stackSize, &ThreadProcedure, this, 0, &m_threadId));
    if (!m_hThread)
        m_lastError = GetLastError();
    return m_hThread != nullptr;
}

bool CRunnableThread::Wait(DWORD milliseconds)
{
    if (!m_hThread)
        return false;
    if (WaitForSingleObject(m_hThread, milliseconds) != WAIT_OBJECT_0)
    {
        m_lastError = GetLastError();
        return false;
    }
    GetExitCodeThread(m_hThread, &m_exitCode);
    CloseHandle(std::exchange(m_hThread, nullptr));
    return true;
}

void CRunnableThread::SetThreadName(DWORD threadId, const char* name)
{
    if (name && (threadId == 0xFFFFFFFF || threadId == GetCurrentThreadId()))
        ::SetThreadName(name);
}

unsigned CRunnableThread::ThreadProcedure(void* self)
{
    auto* const thread = static_cast<CRunnableThread*>(self);
    SetThreadName(0xFFFFFFFF, thread->m_name);
    try
    {
        return thread->m_pRunnable->Run();
    }
    catch (...)
    {
        // An exception that left the thread's procedure would end the process, so it becomes the
        // exit code as an HRESULT.
        return static_cast<DWORD>(HResultFromException());
    }
}
