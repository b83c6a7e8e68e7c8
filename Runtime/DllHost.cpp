#include "Runtime/DllHost.h"
#include "Runtime/Foundation.h"
#include "Runtime/Paths.h"

#include <KavoServices.h>
#include <comutils.h>

#include <algorithm>
#include <map>
#include <mutex>

namespace
{
constexpr wchar_t HostName[] = L"KMDllHost.exe";
constexpr DWORD HostTimeout = 10000; // ms

HMODULE ThisLibrary()
{
    return GetModuleOfAddress(reinterpret_cast<const void*>(&KMDllHost::FindHostExecutable));
}

// ------------------------------------------------------------------------------------------------------- parameters
struct IgnoringCase
{
    bool operator()(const std::wstring& a, const std::wstring& b) const { return _wcsicmp(a.c_str(), b.c_str()) < 0; }
};
using Parameters = std::map<std::wstring, std::wstring, IgnoringCase>;

std::wstring Quoted(const std::wstring& text)
{
    return text.find(L' ') == text.npos ? text : L"\"" + text + L"\"";
}

std::wstring ParameterText(const Parameters& parameters)
{
    std::wstring text;
    for (const auto& [name, value] : parameters)
        text += L" " + name + L"=" + Quoted(value);
    return text;
}

// ------------------------------------------------------------------------------------------------------------ hosts
// The object through which a host takes requests; it is registered under the factory class.
HRESULT ConnectHost(REFCLSID factoryClass, IDispatch** out)
{
    return CoCreateInstance(factoryClass, nullptr, CLSCTX_LOCAL_SERVER, IDispatch::iid, reinterpret_cast<void**>(out));
}

// Waits until the new host is ready, or has ended.
HRESULT AwaitHost(HANDLE ready, HANDLE process)
{
    const HANDLE handles[] = {ready, process};
    switch (WaitForMultipleObjects(2, handles, FALSE, HostTimeout))
    {
    case WAIT_OBJECT_0:
        return S_OK;
    case WAIT_TIMEOUT:
        return HRESULT_FROM_WIN32(ERROR_TIMEOUT);
    }
    DWORD code = 0;
    GetExitCodeProcess(process, &code);
    return code == 0 ? E_FAIL : HRESULT_FROM_WIN32(static_cast<LONG>(code));
}

HRESULT StartHost(const std::wstring& host, const Parameters& parameters, REFCLSID factoryClass, DWORD* pProcessId)
{
    const CAutoHandle ready(
        CreateEventW(nullptr, FALSE, FALSE, (HostName + (L"." + GuidToText(factoryClass))).c_str()));
    if (!ready)
        return HRESULT_FROM_WIN32(static_cast<LONG>(GetLastError()));
    std::wstring commandLine = Quoted(host) + ParameterText(parameters);
    STARTUPINFOW startup{sizeof startup};
    PROCESS_INFORMATION started{};
    if (!CreateProcessW(nullptr, commandLine.data(), nullptr, nullptr, FALSE, 0, nullptr, nullptr, &startup, &started))
        return HRESULT_FROM_WIN32(static_cast<LONG>(GetLastError()));
    const CAutoHandle process(started.hProcess), thread(started.hThread);
    if (pProcessId)
        *pProcessId = started.dwProcessId;
    return AwaitHost(ready, process);
}

HRESULT RequestObject(IDispatch* pHost, REFCLSID clsid, REFIID id, void** out)
{
    CComVariant request(ParameterText({{L"TargetCLSID", GuidToText(clsid)}}).c_str());
    DISPPARAMS parameters{&request, nullptr, 1, 0};
    CComVariant result;
    if (const HRESULT hr = pHost->Invoke(DISPID_KMDllHost_CreateObject, IID_NULL, 0, DISPATCH_METHOD, &parameters,
                                         &result, nullptr, nullptr);
        FAILED(hr))
        return hr;
    if (result.vt != VT_UNKNOWN)
        return E_UNEXPECTED;
    return result.punkVal ? result.punkVal->QueryInterface(id, out) : E_POINTER;
}

// ------------------------------------------------------------------------------------------ hosts that are shared
// Which host serves which class, for all processes that use the same host program.
struct FactoryTable
{
    struct Entry
    {
        CLSID target, factory;
        DWORD lastUse;
    };
    LONG count;
    Entry entries[500];
};
static_assert(sizeof(FactoryTable) == 18004);

// Opened once and kept until the process ends; a failure is kept too.
struct SharedTable
{
    std::mutex lock; // of this process, for the opening
    HANDLE mutex = nullptr;
    HANDLE mapping = nullptr;
    FactoryTable* view = nullptr;
    DWORD error = ERROR_SUCCESS;
} g_table;

class CMutexLock
{
public:
    explicit CMutexLock(HANDLE mutex) : m_mutex(mutex) { WaitForSingleObject(mutex, INFINITE); }
    ~CMutexLock() { ReleaseMutex(m_mutex); }
    CMutexLock(const CMutexLock&) = delete;
    CMutexLock& operator=(const CMutexLock&) = delete;

private:
    HANDLE m_mutex;
};
} // namespace

namespace KMDllHost
{
std::wstring FindHostExecutable()
{
    const std::wstring library = Paths::Folder(GetModuleFileName(ThisLibrary()));
    std::wstring candidates[] = {
        library + HostName,
        Paths::Join(PathCanonicalize(library + L".."), HostName),
        Paths::Folder(GetModuleFileName(nullptr)) + HostName,
        {},
    };
    for (std::wstring& candidate : candidates)
    {
        if (candidate.empty()) // last: wherever the system finds it
            if (const HMODULE module = LoadLibraryW(HostName))
            {
                candidate = GetModuleFileName(module);
                FreeLibrary(module);
            }
        if (!candidate.empty() && PathFileExistsW(candidate.c_str()))
            return candidate;
    }
    return HostName;
}

bool OpenFactoryTable()
{
    const std::lock_guard lock(g_table.lock);
    if (g_table.error != ERROR_SUCCESS)
        return false;
    if (g_table.view)
        return true;
    const auto fail = [](DWORD error, const std::wstring& message) {
        g_table.error = error ? error : ERROR_INVALID_FUNCTION;
        OutputDebugStringW(message.c_str());
        return false;
    };

    std::wstring name = Paths::Folder(FindHostExecutable());
    if (name.empty())
        return fail(ERROR_INVALID_NAME, L"Invalid path name\n");
    std::replace_if(
        name.begin(), name.end(), [](wchar_t c) { return c == L'\\' || c == L'/'; }, L'_');

    g_table.mutex = CreateMutexW(nullptr, FALSE, (name + L"35162E21").c_str());
    if (!g_table.mutex)
        return fail(GetLastError(), FormatText(L"Allocation Failed, %d\n", GetLastError()));
    const CMutexLock guard(g_table.mutex);
    g_table.mapping = CreateFileMappingW(INVALID_HANDLE_VALUE, nullptr, PAGE_READWRITE, 0, sizeof(FactoryTable),
                                         (name + L"EA9F08B8").c_str());
    const DWORD error = GetLastError();
    if (!g_table.mapping)
        return fail(error, FormatText(L"Allocation Failed, %d\n", error));
    g_table.view =
        static_cast<FactoryTable*>(MapViewOfFile(g_table.mapping, FILE_MAP_ALL_ACCESS, 0, 0, sizeof(FactoryTable)));
    if (!g_table.view)
        return fail(GetLastError(), FormatText(L"Access Failed, %d\n", GetLastError()));
    if (error != ERROR_ALREADY_EXISTS)
        g_table.view->count = 0;
    return true;
}

bool GetFactoryClassId(REFCLSID targetClass, CLSID* pFactoryClass)
{
    if (!OpenFactoryTable())
        return false;
    const CMutexLock guard(g_table.mutex);
    FactoryTable& table = *g_table.view;
    FactoryTable::Entry* const begin = table.entries;
    FactoryTable::Entry* end = begin + std::clamp<LONG>(table.count, 0, std::size(table.entries)); // others write it
    FactoryTable::Entry* entry =
        std::find_if(begin, end, [&](const FactoryTable::Entry& row) { return row.target == targetClass; });
    if (entry == end)
    {
        if (end < std::end(table.entries))
            table.count = static_cast<LONG>(end - begin) + 1;
        else
            entry = std::min_element(begin, end, [](const FactoryTable::Entry& a, const FactoryTable::Entry& b) {
                return a.lastUse < b.lastUse;
            });
        entry->target = targetClass;
        CoCreateGuid(&entry->factory);
    }
    entry->lastUse = GetTickCount();
    *pFactoryClass = entry->factory;
    return true;
}

HRESULT CreateInstanceOutOfProcess(LONG applicationId, LONG coInit, REFCLSID targetClass, REFCLSID inProcessClass,
                                   REFIID id, void** out, DWORD* pProcessId)
try
{
    if (pProcessId)
        *pProcessId = 0;
    if (!out)
        return E_POINTER;
    *out = nullptr;

    const bool shared = targetClass != GUID_NULL;
    CLSID factoryClass{};
    CComPtr<IDispatch> pHost;
    if (!shared)
        CoCreateGuid(&factoryClass);
    else if (!GetFactoryClassId(targetClass, &factoryClass))
        return HRESULT_FROM_WIN32(static_cast<LONG>(g_table.error));
    else
        ConnectHost(factoryClass, &pHost);

    if (!pHost)
    {
        const Parameters parameters = {
            {L"FactoryCLSID", GuidToText(factoryClass)},
            {L"RegCls", std::to_wstring(shared ? REGCLS_MULTIPLEUSE : REGCLS_SINGLEUSE)},
            {L"CoInit", std::to_wstring(coInit)},
            {L"KavoApplicationId", std::to_wstring(applicationId)},
            {L"CallerPID", std::to_wstring(GetCurrentProcessId())},
        };
        HRESULT hr = StartHost(FindHostExecutable(), parameters, factoryClass, pProcessId);
        if (SUCCEEDED(hr))
            hr = ConnectHost(factoryClass, &pHost);
        if (FAILED(hr))
            return hr;
    }
    return RequestObject(pHost, inProcessClass, id, out);
}
KM_END_METHOD

HRESULT UpdateRegistryOutOfProcessFactory(REFCLSID clsid, BOOL add)
try
{
    return RunRegistrarScript(L"HKCR { NoRemove CLSID { %CLSID% { InprocServer32 = s '%MODULE%' "
                              L"{ val ThreadingModel = s 'both' } } } }",
                              {{L"CLSID", GuidToText(clsid)}, {L"MODULE", GetModuleFileName(ThisLibrary())}}, add);
}
KM_END_METHOD
} // namespace KMDllHost
