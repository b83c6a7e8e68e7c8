// Small things that everybody uses: comparing texts, results of exceptions, locks and waits, versions, error texts.
#pragma once

#include <oleauto.h>

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <utility>

// A null text equals an empty one; else character by character, case-sensitive.
bool IsEqualString(const wchar_t* a, const wchar_t* b);
inline bool IsEmptyString(const wchar_t* text)
{
    return !text || !*text;
}
// Hands out a text. A null one counts as no memory.
HRESULT CopyText(const wchar_t* text, BSTR* out);
HRESULT CopyText(std::wstring_view text, BSTR* out);
HRESULT CopyBstrFromVariant(const VARIANT* value, BSTR* out); // not used by the engine

// In a catch block: what the exception means as a result (out of memory, the result it carries, else E_FAIL).
HRESULT HResultFromException() noexcept;
// Ends a method so that no exception leaves it:
//     HRESULT CThing::Read(BSTR* out) try { … } KM_END_METHOD
#define KM_END_METHOD                                                                                                  \
    catch (...)                                                                                                        \
    {                                                                                                                  \
        return HResultFromException();                                                                                 \
    }

bool IsWindowsVersion(DWORD platform, DWORD major, DWORD minor, bool exact);
bool IsWindows7OrLater(bool exact = false);

// ----------------------------------------------------------------------- locks, of which the engine uses the event
class CWindowsSyncObject
{
public:
    virtual ~CWindowsSyncObject() = default;
    virtual bool Lock(DWORD milliseconds) { return true; }
    virtual bool Unlock() = 0;

protected:
    CWindowsSyncObject() = default;
    CWindowsSyncObject(const CWindowsSyncObject&) = delete;
    CWindowsSyncObject& operator=(const CWindowsSyncObject&) = delete;
};

class CWindowsSemaphore : public CWindowsSyncObject
{
public:
    CWindowsSemaphore(LONG initial, LONG maximum);
    ~CWindowsSemaphore() override;
    bool Lock(DWORD milliseconds) override;
    bool Unlock() override;

private:
    HANDLE m_handle;
};

class CWindowsMutex : public CWindowsSyncObject
{
public:
    explicit CWindowsMutex(bool owned = false, const wchar_t* name = nullptr);
    ~CWindowsMutex() override;
    bool Lock(DWORD milliseconds) override;
    bool Unlock() override;

private:
    HANDLE m_handle;
};

class CWindowsCriticalSection : public CWindowsSyncObject
{
public:
    CWindowsCriticalSection();
    ~CWindowsCriticalSection() override;
    bool Lock(DWORD milliseconds) override; // waits without limit
    bool Unlock() override;

private:
    CRITICAL_SECTION m_section;
};

// Waited for, never locked.
class CWindowsEvent : public CWindowsSyncObject
{
public:
    explicit CWindowsEvent(bool signalled = false, bool manualReset = false);
    ~CWindowsEvent() override;
    bool Lock(DWORD milliseconds) override;
    bool Unlock() override;
    bool Wait(DWORD milliseconds);
    void Set();
    void Reset();
    HANDLE GetHandle() const { return m_handle; }

private:
    HANDLE m_handle;
};

class CWindowsSyncLock
{
public:
    explicit CWindowsSyncLock(CWindowsSyncObject& object, bool lockNow = true);
    ~CWindowsSyncLock();
    CWindowsSyncLock(const CWindowsSyncLock&) = delete;
    CWindowsSyncLock& operator=(const CWindowsSyncLock&) = delete;
    bool Lock(DWORD milliseconds);
    bool Unlock();

private:
    CWindowsSyncObject& m_object;
    bool m_held = false;
};

// ----------------------------------------------------------------------------- error texts, not used by the engine
class IComErrorDescription
{
public:
    virtual ~IComErrorDescription() = default;
    virtual std::wstring GetDescription(HRESULT hr) const = 0; // empty for an unknown code
};

class CComErrorDescriptionContainer : public IComErrorDescription
{
public:
    std::wstring GetDescription(HRESULT hr) const override;

protected:
    std::map<HRESULT, std::wstring> m_descriptions;
};

class CDefaultComErrorDescriptionContainer : public CComErrorDescriptionContainer
{
public:
    CDefaultComErrorDescriptionContainer();
};

// ---------------------------------------------------------------------------- case folding, not used by the engine
// A code point to what it folds to; the second one is 0 when there is only one.
using CaseFolding = std::map<uint32_t, std::pair<uint32_t, uint32_t>>;
const CaseFolding& GetFullCaseFolding();
const CaseFolding& GetSimpleCaseFolding();

// --------------------------------------------------------------------------------- threads, not used by the engine
namespace KMFParallel
{
// Runs a function on a thread until it returns; the function watches the stop event.
class CKMFThread
{
public:
    using Function = std::function<DWORD(HANDLE stopEvent)>;

    explicit CKMFThread(Function function = {}, DWORD parameter = 0);
    ~CKMFThread();
    CKMFThread(const CKMFThread&) = delete;
    CKMFThread& operator=(const CKMFThread&) = delete;

    bool Start();
    bool Stop(DWORD milliseconds); // false while the thread goes on
    bool IsRunning() const { return m_running; }

private:
    HANDLE m_thread = nullptr;
    unsigned m_threadId = 0;
    bool m_running = false;
    Function m_function;
    DWORD m_parameter; // stack size
    HANDLE m_stopEvent = nullptr;
};
} // namespace KMFParallel
