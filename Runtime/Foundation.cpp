#include "Runtime/Foundation.h"
#include "Runtime/CaseFoldingTable.h"

#include <atlbase.h>

#include <cwchar>

bool IsEqualString(const wchar_t* a, const wchar_t* b)
{
    return std::wcscmp(a ? a : L"", b ? b : L"") == 0;
}

HRESULT CopyText(const wchar_t* text, BSTR* out)
{
    if (!out)
        return E_POINTER;
    *out = SysAllocString(text);
    return *out ? S_OK : E_OUTOFMEMORY;
}
HRESULT CopyText(std::wstring_view text, BSTR* out)
{
    if (!out)
        return E_POINTER;
    *out = SysAllocStringLen(text.data(), static_cast<UINT>(text.size()));
    return *out ? S_OK : E_OUTOFMEMORY;
}
HRESULT CopyBstrFromVariant(const VARIANT* value, BSTR* out)
{
    if (!value || value->vt != VT_BSTR)
        return DISP_E_TYPEMISMATCH;
    if (!out)
        return E_POINTER;
    *out = value->bstrVal
               ? SysAllocStringByteLen(reinterpret_cast<const char*>(value->bstrVal), SysStringByteLen(value->bstrVal))
               : nullptr;
    return value->bstrVal && !*out ? E_OUTOFMEMORY : S_OK;
}

HRESULT HResultFromException() noexcept
{
    return Guarded([]() -> HRESULT { throw; });
}

bool IsWindowsVersion(DWORD platform, DWORD major, DWORD minor, bool exact)
{
    OSVERSIONINFOEXW version{};
    version.dwOSVersionInfoSize = sizeof version;
    if (!GetVersionExW(&version) || version.dwPlatformId != platform)
        return false;
    const auto system = std::pair(version.dwMajorVersion, version.dwMinorVersion), wanted = std::pair(major, minor);
    return exact ? system == wanted : system >= wanted;
}

bool IsWindows7OrLater(bool exact)
{
    return IsWindowsVersion(2, 6, 1, exact);
}

// ----------------------------------------------------------------------------------------------------------- locks
namespace
{
// Taking over what another owner left behind counts as success.
bool WaitAndTake(HANDLE handle, DWORD milliseconds)
{
    if (!handle)
        return false;
    const DWORD result = WaitForSingleObject(handle, milliseconds);
    return result == WAIT_OBJECT_0 || result == WAIT_ABANDONED;
}
} // namespace

CWindowsSemaphore::CWindowsSemaphore(LONG initial, LONG maximum)
    : m_handle(CreateSemaphoreW(nullptr, initial, maximum, nullptr))
{
}
CWindowsSemaphore::~CWindowsSemaphore()
{
    if (m_handle)
        CloseHandle(m_handle);
}
bool CWindowsSemaphore::Lock(DWORD milliseconds)
{
    return WaitAndTake(m_handle, milliseconds);
}
bool CWindowsSemaphore::Unlock()
{
    ReleaseSemaphore(m_handle, 1, nullptr);
    return true;
}

CWindowsMutex::CWindowsMutex(bool owned, const wchar_t* name) : m_handle(CreateMutexW(nullptr, owned, name)) {}
CWindowsMutex::~CWindowsMutex()
{
    if (m_handle)
        CloseHandle(m_handle);
}
bool CWindowsMutex::Lock(DWORD milliseconds)
{
    return WaitAndTake(m_handle, milliseconds);
}
bool CWindowsMutex::Unlock()
{
    ReleaseMutex(m_handle);
    return true;
}

CWindowsCriticalSection::CWindowsCriticalSection()
{
    InitializeCriticalSection(&m_section);
}
CWindowsCriticalSection::~CWindowsCriticalSection()
{
    DeleteCriticalSection(&m_section);
}
bool CWindowsCriticalSection::Lock(DWORD)
{
    EnterCriticalSection(&m_section);
    return true;
}
bool CWindowsCriticalSection::Unlock()
{
    LeaveCriticalSection(&m_section);
    return true;
}

CWindowsEvent::CWindowsEvent(bool signalled, bool manualReset)
    : m_handle(CreateEventW(nullptr, manualReset, signalled, nullptr))
{
}
CWindowsEvent::~CWindowsEvent()
{
    CloseHandle(m_handle);
}
bool CWindowsEvent::Lock(DWORD)
{
    return false;
}
bool CWindowsEvent::Unlock()
{
    return true;
}
bool CWindowsEvent::Wait(DWORD milliseconds)
{
    return WaitForSingleObject(m_handle, milliseconds) == WAIT_OBJECT_0;
}
void CWindowsEvent::Set()
{
    SetEvent(m_handle);
}
void CWindowsEvent::Reset()
{
    ResetEvent(m_handle);
}

CWindowsSyncLock::CWindowsSyncLock(CWindowsSyncObject& object, bool lockNow) : m_object(object)
{
    if (lockNow)
        Lock(INFINITE);
}
CWindowsSyncLock::~CWindowsSyncLock()
{
    if (m_held)
        m_object.Unlock();
}
bool CWindowsSyncLock::Lock(DWORD milliseconds)
{
    const bool locked = m_object.Lock(milliseconds);
    m_held |= locked;
    return locked;
}
bool CWindowsSyncLock::Unlock()
{
    const bool unlocked = m_object.Unlock();
    if (unlocked)
        m_held = false;
    return unlocked;
}

// ----------------------------------------------------------------------------------------------------- error texts
std::wstring CComErrorDescriptionContainer::GetDescription(HRESULT hr) const
{
    const auto found = m_descriptions.find(hr);
    return found == m_descriptions.end() ? std::wstring() : found->second;
}

CDefaultComErrorDescriptionContainer::CDefaultComErrorDescriptionContainer()
{
    m_descriptions = {
        {MakeHResult(0x80040001), L"KM: Element was not found."},
        {MakeHResult(0x80040002), L"KM: Specified element does already exist."},
        {MakeHResult(0x80040003), L"KM: Cannot seek in stream!"},
        {MakeHResult(0x80040004), L"KM: Operation timed out."},
        {MakeHResult(0x80040005), L"KM: Container is empty, so no item can be fetched."},
        {MakeHResult(0x80040006), L"KM: The value is out of range."},
        {MakeHResult(0x8004FFFF), L"KM: Catastraphic Failure - you better reboot your computer ;)"},
    };
}

// ---------------------------------------------------------------------------------------------------- case folding
static CaseFolding MakeCaseFolding(char kind)
{
    CaseFolding folding;
    for (const CaseFoldingRow& row : CaseFoldingTable)
        if (row.kind == 'C' || row.kind == kind)
            folding.emplace_hint(folding.end(), row.character, std::pair(row.first, row.second));
    return folding;
}

const CaseFolding& GetFullCaseFolding()
{
    static const CaseFolding folding = MakeCaseFolding('F');
    return folding;
}

const CaseFolding& GetSimpleCaseFolding()
{
    static const CaseFolding folding = MakeCaseFolding('S');
    return folding;
}

// --------------------------------------------------------------------------------------------------------- threads
namespace KMFParallel
{
CKMFThread::CKMFThread(Function function, DWORD parameter) : m_function(std::move(function)), m_parameter(parameter) {}

CKMFThread::~CKMFThread()
{
    if (!Stop(30000))
        TerminateThread(m_thread, 0xDEAD);
}

bool CKMFThread::Start()
{
    if (m_thread || !m_function)
        return false;
    m_stopEvent = CreateEventW(nullptr, TRUE, FALSE, nullptr);
    if (!m_stopEvent)
        return false;
    const auto procedure = [](void* self) -> unsigned {
        auto* const thread = static_cast<CKMFThread*>(self);
        try
        {
            return thread->m_function(thread->m_stopEvent);
        }
        catch (...)
        {
            return static_cast<unsigned>(HResultFromException());
        }
    };
    m_thread = reinterpret_cast<HANDLE>(_beginthreadex(nullptr, m_parameter, procedure, this, 0, &m_threadId));
    m_running = m_thread != nullptr;
    if (!m_running)
        CloseHandle(std::exchange(m_stopEvent, nullptr));
    return m_running;
}

bool CKMFThread::Stop(DWORD milliseconds)
{
    if (!m_thread)
        return true;
    SetEvent(m_stopEvent);
    if (WaitForSingleObject(m_thread, milliseconds) != WAIT_OBJECT_0)
        return false;
    CloseHandle(std::exchange(m_thread, nullptr));
    CloseHandle(std::exchange(m_stopEvent, nullptr));
    m_threadId = 0;
    m_running = false;
    return true;
}
} // namespace KMFParallel
