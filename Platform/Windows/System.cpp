// What the system says about itself, settings, atoms and other small things.
#include "Handles.h"

#include <BuiltInModules.h>
#include <PlatformSettings.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <map>
#include <thread>
#include <unistd.h>

namespace
{
struct Settings
{
    std::mutex mutex;
    PlatformSettings settings;
};

// Allocated once and not freed, so settings can still be read while static objects are being
// destroyed.
Settings& Current()
{
    static Settings& current = *new Settings;
    return current;
}
} // namespace

// Returns a copy, so callers can use it without holding the lock.
PlatformSettings PlatformSettingsScope::Get()
{
    Settings& current = Current();
    const std::lock_guard lock(current.mutex);
    return current.settings;
}

void PlatformSettingsScope::Set(PlatformSettings settings)
{
    Settings& current = Current();
    const std::lock_guard lock(current.mutex);
    // After the swap the parameter holds the old settings. It is destroyed after the lock, so
    // freeing them doesn't keep other threads waiting.
    std::swap(current.settings, settings);
}

BOOL GetVersionExW(OSVERSIONINFOEXW* version)
{
    if (!version)
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    // The whole structure is overwritten below, so the caller's size field is saved and put back.
    // The caller must supply a full OSVERSIONINFOEXW.
    const DWORD size = version->dwOSVersionInfoSize;
    *version = PlatformSettingsScope::Get().version;
    version->dwOSVersionInfoSize = size;
    return TRUE;
}

void GetSystemInfo(SYSTEM_INFO* info)
{
    *info = {PlatformSettingsScope::Get().processorArchitecture, static_cast<DWORD>(sysconf(_SC_PAGESIZE)),
             std::max(1u, std::thread::hardware_concurrency())};
}

void GetNativeSystemInfo(SYSTEM_INFO* info)
{
    GetSystemInfo(info);
}

BOOL IsWow64Process(HANDLE process, BOOL* result)
{
    if (!result)
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    *result = PlatformSettingsScope::Get().isWow64;
    return TRUE;
}

int GetSystemMetrics(int index)
{
    const PlatformSettings settings = PlatformSettingsScope::Get();
    const auto found = settings.systemMetrics.find(index);
    // An index without a setting gives 0.
    return found == settings.systemMetrics.end() ? 0 : found->second;
}

// Asked for by name, as older systems don't have them all.
static const ModuleRegistration kernel({L"Kernel32.dll",
                                        {{"IsWow64Process", reinterpret_cast<FARPROC>(&IsWow64Process)},
                                         {"GetNativeSystemInfo", reinterpret_cast<FARPROC>(&GetNativeSystemInfo)}}});

// For a debugger alone: whoever runs a program has no use for it.
static bool IsDebugged()
{
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
    {
        // The kernel gives the tracing process here, or 0 if there is none. The label has 10
        // characters, and atoi skips the space after it. The file is read at each call, so a
        // debugger attached later is noticed.
        if (line.starts_with("TracerPid:"))
            return std::atoi(line.c_str() + 10) != 0;
    }
    return false;
}
void OutputDebugStringW(LPCWSTR text)
{
    if (text && IsDebugged())
        fputs(Utf8FromWide(text).c_str(), stderr);
}

BOOL IsRectEmpty(const RECT* rect)
{
    return !rect || rect->right <= rect->left || rect->bottom <= rect->top;
}

BOOL IntersectRect(RECT* out, const RECT* a, const RECT* b)
{
    if (!out || !a || !b)
        return FALSE;
    // The rectangles (0,0,10,10) and (5,5,20,20) share (5,5,10,10); if they only touch, the result
    // is empty. Everything is computed before out is written, so out may be one of the inputs.
    const RECT common{std::max(a->left, b->left), std::max(a->top, b->top), std::min(a->right, b->right),
                      std::min(a->bottom, b->bottom)};
    const bool isEmpty = IsRectEmpty(a) || IsRectEmpty(b) || IsRectEmpty(&common);
    *out = isEmpty ? RECT{} : common;
    return !isEmpty;
}

// ----------------------------------------------------------------------------------------------------------- atoms
namespace
{
struct IgnoreCase
{
    bool operator()(const std::wstring& a, const std::wstring& b) const { return _wcsicmp(a.c_str(), b.c_str()) < 0; }
};
struct Atom
{
    ATOM number;
    // How many AddAtomW calls haven't yet been matched by DeleteAtom.
    int uses;
};
struct Atoms
{
    std::mutex mutex;
    std::map<std::wstring, Atom, IgnoreCase> all;
    // Numbers run from 0xC000 to 0xFFFF, 16384 in all. After the last one this wraps to 0, which
    // AddAtomW takes as a full table.
    ATOM next = 0xC000;
};

Atoms& AtomTable()
{
    static Atoms& atoms = *new Atoms;
    return atoms;
}
} // namespace

// Finding an atom doesn't count as a use.
ATOM FindAtomW(LPCWSTR text)
{
    Atoms& atoms = AtomTable();
    const std::lock_guard lock(atoms.mutex);
    const auto found = atoms.all.find(text ? text : L"");
    if (found != atoms.all.end())
        return found->second.number;
    SetLastError(ERROR_FILE_NOT_FOUND);
    return 0;
}

ATOM AddAtomW(LPCWSTR text)
{
    Atoms& atoms = AtomTable();
    const std::lock_guard lock(atoms.mutex);
    if (!text || !*text || atoms.next == 0)
    {
        SetLastError(text && *text ? ERROR_NOT_ENOUGH_MEMORY : ERROR_INVALID_PARAMETER);
        return 0;
    }
    // An existing text, in whatever case, keeps its entry and number. Only a new entry reaches one
    // use below and takes up a number; a number isn't given out again after its atom is deleted.
    Atom& atom = atoms.all.try_emplace(text, Atom{atoms.next, 0}).first->second;
    if (++atom.uses == 1)
        ++atoms.next;
    return atom.number;
}

ATOM DeleteAtom(ATOM atom)
{
    Atoms& atoms = AtomTable();
    const std::lock_guard lock(atoms.mutex);
    // The map is ordered by text, so a number has to be searched for entry by entry.
    const auto found =
        std::ranges::find_if(atoms.all, [atom](const auto& entry) { return entry.second.number == atom; });
    if (found == atoms.all.end())
    {
        SetLastError(ERROR_INVALID_HANDLE);
        return atom;
    }
    if (--found->second.uses == 0)
        atoms.all.erase(found);
    return 0;
}
