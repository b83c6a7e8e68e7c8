// Libraries, resources and programs that are compiled in. Each adds itself through a static object beside its code and
// is there for as long as that object lives; tests put their own in front in the same way.
#pragma once

#include <windows.h>

#include <functional>
#include <string>
#include <vector>

struct ModuleExport
{
    const char* name;
    FARPROC address; // reinterpret_cast<FARPROC>(&Function)
};

struct BuiltInModule
{
    std::wstring name; // file name, case ignored, whatever folder LoadLibraryW is asked for; or a test's full name
    std::vector<ModuleExport> exports;
    std::function<bool()> isPresent; // for what depends on the system; empty: always
    uint64_t productVersion = 0;     // four numbers of 16 bits, the first on top; 0: it has no version resource
};

// LoadLibraryW looks for modules of tests first, then for real files, then for built-in modules.
enum class ModuleKind
{
    BuiltIn,
    Test,
};

class ModuleRegistration
{
public:
    explicit ModuleRegistration(BuiltInModule module, ModuleKind kind = ModuleKind::BuiltIn);
    ~ModuleRegistration();
    ModuleRegistration(const ModuleRegistration&) = delete;
    ModuleRegistration& operator=(const ModuleRegistration&) = delete;
    HMODULE Handle() const { return m_module; }

private:
    HMODULE m_module;
};

// LoadLibraryW doesn't find any module of this file name for as long as the object lives.
class ModuleSwitchedOff
{
public:
    explicit ModuleSwitchedOff(std::wstring name);
    ~ModuleSwitchedOff();
    ModuleSwitchedOff(const ModuleSwitchedOff&) = delete;
    ModuleSwitchedOff& operator=(const ModuleSwitchedOff&) = delete;

private:
    std::wstring m_name;
};

// Bytes that FindResourceW finds. They belong to the library that holds them: give static data.
class ResourceRegistration
{
public:
    ResourceRegistration(const wchar_t* type, uint32_t id, const void* data, size_t size);
    ResourceRegistration(uint32_t type, uint32_t id, const void* data, size_t size);
    ~ResourceRegistration();
    ResourceRegistration(const ResourceRegistration&) = delete;
    ResourceRegistration& operator=(const ResourceRegistration&) = delete;

private:
    HRSRC m_resource;
};

// A program that CreateProcessW runs on a thread of this process when no file has its name. It is given the whole
// command line; its result is the exit code.
using ProgramMain = std::function<DWORD(const std::wstring& commandLine)>;
class ProgramRegistration
{
public:
    ProgramRegistration(std::wstring name, ProgramMain main);
    ~ProgramRegistration();
    ProgramRegistration(const ProgramRegistration&) = delete;
    ProgramRegistration& operator=(const ProgramRegistration&) = delete;

private:
    std::wstring m_name;
};
