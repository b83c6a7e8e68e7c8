// Libraries, whether they are real files, compiled in or registered by a test, and the resources they hold.
#include "Modules.h"

#include "Paths.h"

#include <BuiltInModules.h>
#include <winver.h>

#include <algorithm>
#include <dlfcn.h>
#include <link.h>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <span>

// Modules are never deleted: a handle stays good as a name for its library.
struct PlatformModule
{
    std::wstring path; // of a real library; the name of any other
    BuiltInModule builtIn;
    void* library = nullptr; // from dlopen
    int loads = 0;           // how often LoadLibraryW opened it
};

// What an HRSRC points to. The bytes aren't copied, so they have to outlive the registration.
struct PlatformResource
{
    HMODULE module;
    std::wstring type;
    uint32_t id;
    const void* data;
    size_t size;
};

namespace
{
// The mutex guards all the tables. `test` and `builtIn` are search lists of plain pointers, while
// `registered` owns the modules they point to.
struct ModuleTables
{
    std::mutex mutex;
    std::vector<HMODULE> test, builtIn; // the newest counts
    // By resolved path, so a library that is reached through different links has one module.
    std::map<std::wstring, std::unique_ptr<PlatformModule>> real;
    std::vector<std::unique_ptr<PlatformModule>> registered;
    std::vector<std::wstring> switchedOff;
    std::vector<std::unique_ptr<PlatformResource>> resources;
    std::wstring extraFolder;

    // The caller holds the lock. The first request for a path makes its module, which may stay
    // without a library: the executable and whatever GetModuleOfAddress finds are entered without
    // dlopen.
    HMODULE Real(const std::wstring& path)
    {
        auto& module = real[path];
        if (!module)
            module = std::make_unique<PlatformModule>(PlatformModule{path, {}});
        return module.get();
    }
};

ModuleTables& Tables()
{
    static ModuleTables& tables = *new ModuleTables;
    return tables;
}

bool IsSameName(const std::wstring& a, const std::wstring& b)
{
    return _wcsicmp(a.c_str(), b.c_str()) == 0;
}

std::wstring FileNameOf(const std::wstring& path)
{
    // Without a separator npos + 1 wraps to 0, and the whole name is returned.
    return path.substr(path.find_last_of(L"\\/") + 1);
}

HMODULE FindRegistered(const std::vector<HMODULE>& modules, const std::wstring& name)
{
    // From the newest to the oldest, so a later registration hides an earlier one of the same
    // name. isPresent is optional and runs with the tables' lock held; calling a function that
    // takes this lock from there would deadlock.
    for (auto module = modules.rbegin(); module != modules.rend(); ++module)
        if (IsSameName((*module)->path, name) && (!(*module)->builtIn.isPresent || (*module)->builtIn.isPresent()))
            return *module;
    return nullptr;
}

std::wstring RealPath(const std::string& path)
{
    // realpath resolves links and gives null for a path that doesn't exist, which becomes an empty
    // string here. Its result comes from malloc, hence free.
    const std::unique_ptr<char, decltype(&free)> resolved(realpath(path.c_str(), nullptr), &free);
    return resolved ? WideFromUtf8(resolved.get()) : std::wstring();
}

std::wstring ExecutablePath()
{
    static const std::wstring& path = *new std::wstring(RealPath("/proc/self/exe"));
    return path;
}

std::wstring FolderOf(const std::wstring& path)
{
    // Keeps the slash, so a file name can be appended directly: "/opt/app/run" gives "/opt/app/".
    return path.substr(0, path.rfind(L'/') + 1);
}

std::wstring WithNativeSeparators(std::wstring path)
{
    std::ranges::replace(path, L'\\', L'/');
    return path;
}

// By its full name, else by its file name. The caller holds the lock.
HMODULE FindTestModule(const std::wstring& name)
{
    const HMODULE module = FindRegistered(Tables().test, name);
    return module ? module : FindRegistered(Tables().test, FileNameOf(name));
}

// Tries the candidates in order and takes the first that dlopen accepts. For a bare name that is
// the executable's folder and then the folder from SetDllDirectoryW; a name with a separator is
// tried as it stands. Must be called without the tables' lock, which it takes itself once the
// library is open.
HMODULE OpenFile(const std::wstring& name, const std::wstring& extraFolder)
{
    const std::wstring path = WithNativeSeparators(name);
    std::vector<std::wstring> candidates{path};
    if (path.find(L'/') == path.npos)
    {
        // A bare name isn't looked for in the working folder.
        candidates = {FolderOf(ExecutablePath()) + path};
        if (!extraFolder.empty())
            candidates.push_back(WithNativeSeparators(extraFolder) + L"/" + path);
    }
    for (const std::wstring& candidate : candidates)
    {
        // The resolved path is absolute, so dlopen opens exactly this file and doesn't search its
        // own folders. A missing file or a folder leads on to the next candidate.
        const std::wstring real = RealPath(Utf8FromWide(PathCanonicalize(candidate)));
        void* library = real.empty() || PathIsDirectoryW(real.c_str())
                            ? nullptr
                            : dlopen(Utf8FromWide(real).c_str(), RTLD_NOW | RTLD_LOCAL);
        if (!library)
            continue;
        ModuleTables& tables = Tables();
        const std::lock_guard lock(tables.mutex);
        const HMODULE module = tables.Real(real);
        module->library = library;
        // dlopen returns the same pointer for a library that is already open and counts the call.
        // This count follows it, so that FreeLibrary makes as many dlclose calls as there were
        // loads.
        ++module->loads;
        return module;
    }
    return nullptr;
}

HRSRC FindResource(HMODULE module, uint32_t id, const std::wstring& type)
{
    ModuleTables& tables = Tables();
    const std::lock_guard lock(tables.mutex);
    // Modules are compared by pointer, types without regard to case. The result points into the
    // table's entry and is good until its ResourceRegistration ends.
    for (const auto& resource : tables.resources)
        if (resource->module == module && resource->id == id && IsSameName(resource->type, type))
            return resource.get();
    SetLastError(ERROR_RESOURCE_DATA_NOT_FOUND);
    return nullptr;
}

// Lets numbers and names share one comparison: type 10 is stored and looked for as "#10".
std::wstring NumericType(uint32_t type)
{
    return L"#" + std::to_wstring(type);
}
} // namespace

HMODULE LoadLibraryW(LPCWSTR name)
{
    if (!name || !*name)
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    // The order is test modules, real files, then built-in ones. Switching a name off skips the
    // last two, so a test module of that name still loads.
    const std::wstring fileName = FileNameOf(name);
    ModuleTables& tables = Tables();
    std::wstring extraFolder;
    bool isOff;
    {
        const std::lock_guard lock(tables.mutex);
        if (const HMODULE module = FindTestModule(name))
            return module;
        isOff = std::ranges::any_of(tables.switchedOff, [&](const auto& off) { return IsSameName(off, fileName); });
        extraFolder = tables.extraFolder;
    }
    // dlopen runs the library's own code, so no lock is held.
    HMODULE module = isOff ? nullptr : OpenFile(name, extraFolder);
    if (!module && !isOff)
    {
        // Taken anew, since the first lock ended before dlopen. Only the file name counts here,
        // whatever folder was asked for.
        const std::lock_guard lock(tables.mutex);
        module = FindRegistered(tables.builtIn, fileName);
    }
    if (!module)
        SetLastError(ERROR_MOD_NOT_FOUND);
    return module;
}

BOOL FreeLibrary(HMODULE module)
{
    if (!module)
    {
        SetLastError(ERROR_INVALID_HANDLE);
        return FALSE;
    }
    // Picked up under the lock but closed after it, because dlclose can run the library's own
    // code, which may call back into these functions. Test and built-in modules have no loads, so
    // freeing them succeeds without doing anything.
    void* library = nullptr;
    {
        ModuleTables& tables = Tables();
        const std::lock_guard lock(tables.mutex);
        if (module->loads > 0)
        {
            --module->loads;
            library = module->library;
        }
    }
    return !library || dlclose(library) == 0;
}

FARPROC GetProcAddress(HMODULE module, LPCSTR name)
{
    if (module && name)
    {
        // Registered modules answer from their list of exports. Modules of real files have an
        // empty list and go on to dlsym.
        for (const ModuleExport& entry : module->builtIn.exports)
            if (strcmp(entry.name, name) == 0)
                return entry.address;
        if (void* address = module->library ? dlsym(module->library, name) : nullptr)
            return reinterpret_cast<FARPROC>(address);
    }
    SetLastError(ERROR_PROC_NOT_FOUND);
    return nullptr;
}

BOOL SetDllDirectoryW(LPCWSTR folder)
{
    ModuleTables& tables = Tables();
    const std::lock_guard lock(tables.mutex);
    // Null clears the folder. LoadLibraryW copies it under the lock, so a change affects later
    // loads and not one under way.
    tables.extraFolder = folder ? folder : L"";
    return TRUE;
}

HMODULE GetModuleOfAddress(const void* address)
{
    Dl_info info;
    // dladdr finds the loaded library whose memory contains the address. An address outside all of
    // them gives null.
    if (!dladdr(address, &info) || !info.dli_fname)
        return nullptr;
    std::wstring path = RealPath(info.dli_fname);
    if (path.empty()) // the executable, named as it was called
        path = ExecutablePath();
    ModuleTables& tables = Tables();
    const std::lock_guard lock(tables.mutex);
    // Doesn't count as a load, so a FreeLibrary on a module known only from here closes nothing.
    return tables.Real(path);
}

HMODULE GetModuleHandleW(LPCWSTR name)
{
    ModuleTables& tables = Tables();
    const std::lock_guard lock(tables.mutex);
    // No name means the executable.
    if (!name)
        return tables.Real(ExecutablePath());
    const std::wstring fileName = FileNameOf(name);
    for (const auto* registered : {&tables.test, &tables.builtIn})
        if (const HMODULE module = FindRegistered(*registered, fileName))
            return module;
    // The keys are full paths, but callers ask by file name and in any case, so every entry has to
    // be compared.
    for (const auto& [path, module] : tables.real)
        if (IsSameName(FileNameOf(path), fileName))
            return module.get();
    SetLastError(ERROR_MOD_NOT_FOUND);
    return nullptr;
}

std::wstring GetModuleFileName(HMODULE module)
{
    return module ? module->path : ExecutablePath();
}

// A library's own function of that name, or null. Read from its tables, for dlopen starts a library anew that has had
// its end, and threads come here until the process is gone.
static void* FindExport(const dl_phdr_info& library, const char* name)
{
    const ElfW(Sym)* symbols = nullptr;
    const char* names = nullptr;
    const uint32_t* table = nullptr;
    for (const ElfW(Phdr) & part : std::span(library.dlpi_phdr, library.dlpi_phnum))
        if (part.p_type == PT_DYNAMIC)
            for (auto entry = reinterpret_cast<const ElfW(Dyn)*>(library.dlpi_addr + part.p_vaddr);
                 entry->d_tag != DT_NULL; ++entry)
            {
                // The kernel's own library has offsets here.
                const ElfW(Addr) value = entry->d_un.d_ptr, base = value < library.dlpi_addr ? library.dlpi_addr : 0;
                if (entry->d_tag == DT_SYMTAB)
                    symbols = reinterpret_cast<const ElfW(Sym)*>(base + value);
                else if (entry->d_tag == DT_STRTAB)
                    names = reinterpret_cast<const char*>(base + value);
                else if (entry->d_tag == DT_GNU_HASH)
                    table = reinterpret_cast<const uint32_t*>(base + value);
            }
    // The hash table lists the symbols that the library defines and not those it imports, which
    // makes a match the library's own. Without buckets the remainder below would divide by zero.
    if (!symbols || !names || !table || table[0] == 0)
        return nullptr;
    // The hash function of the GNU table, wrapping at 32 bits: "a" gives 5381 * 33 + 97 = 177670.
    // It must match the linker's exactly, so characters count as unsigned.
    uint32_t hash = 5381;
    for (const char* c = name; *c; ++c)
        hash = hash * 33 + static_cast<unsigned char>(*c);
    // Four numbers, a filter, the first symbol of each bucket, and the hashes of all symbols from `first` on. The
    // lowest bit of a hash marks the last one of its bucket.
    const uint32_t bucketCount = table[0], first = table[1];
    // The filter, which is skipped here, consists of table[2] words of address size. On a 64-bit
    // system each takes two of these numbers, so with 4 words the buckets start at table + 12.
    const uint32_t* const buckets = table + 4 + table[2] * (sizeof(ElfW(Addr)) / sizeof(uint32_t));
    const uint32_t* const hashes = buckets + bucketCount;
    // An empty bucket holds 0. That is below `first`, since symbol 0 is a reserved empty entry,
    // and the loop doesn't start.
    for (uint32_t i = buckets[hash % bucketCount]; i >= first; ++i)
    {
        // The lowest bit is the end mark and not part of the hash, so it is set on both sides:
        // 177670 may be stored as 177671. Different names can have the same hash, so the name
        // decides.
        if ((hashes[i - first] | 1) == (hash | 1) && strcmp(names + symbols[i].st_name, name) == 0)
            return reinterpret_cast<void*>(library.dlpi_addr + symbols[i].st_value);
        if (hashes[i - first] & 1)
            break;
    }
    return nullptr;
}

std::vector<DllGetClassObjectFunction> GetClassObjectExports()
{
    std::vector<DllGetClassObjectFunction> exports;
    // Visits every library loaded at the moment. The callback can't capture anything, as it is
    // passed as a plain function pointer, so the vector travels through the last argument.
    dl_iterate_phdr(
        [](dl_phdr_info* library, size_t, void* out) {
            if (void* const function = FindExport(*library, "DllGetClassObject"))
                static_cast<decltype(exports)*>(out)->push_back(reinterpret_cast<DllGetClassObjectFunction>(function));
            // Any other value would end the walk at this library.
            return 0;
        },
        &exports);
    return exports;
}

// ---------------------------------------------------------------------------------------------------- registration
ModuleRegistration::ModuleRegistration(BuiltInModule module, ModuleKind kind)
{
    ModuleTables& tables = Tables();
    const std::lock_guard lock(tables.mutex);
    const std::wstring name = module.name;
    tables.registered.push_back(std::make_unique<PlatformModule>(PlatformModule{name, std::move(module)}));
    // Stays valid when the vector grows: that moves the owning pointers and not the modules.
    m_module = tables.registered.back().get();
    (kind == ModuleKind::Test ? tables.test : tables.builtIn).push_back(m_module);
}

ModuleRegistration::~ModuleRegistration()
{
    ModuleTables& tables = Tables();
    const std::lock_guard lock(tables.mutex);
    // Takes the module out of the searches alone. `registered` keeps it, so handles that were
    // given out still point to a module.
    std::erase(tables.test, m_module);
    std::erase(tables.builtIn, m_module);
}

ModuleSwitchedOff::ModuleSwitchedOff(std::wstring name) : m_name(std::move(name))
{
    ModuleTables& tables = Tables();
    const std::lock_guard lock(tables.mutex);
    tables.switchedOff.push_back(m_name);
}

ModuleSwitchedOff::~ModuleSwitchedOff()
{
    ModuleTables& tables = Tables();
    const std::lock_guard lock(tables.mutex);
    // Removes one entry, so when a name is switched off twice it stays off until both objects are
    // gone. The constructor added the name, so there is one to find.
    tables.switchedOff.erase(std::ranges::find(tables.switchedOff, m_name));
}

ResourceRegistration::ResourceRegistration(const wchar_t* type, uint32_t id, const void* data, size_t size)
{
    // The resource belongs to the library or executable that contains its bytes, which is why
    // `data` has to be static data there and not on the heap. GetModuleOfAddress takes the tables'
    // lock, so this has to come before the lock below.
    auto resource =
        std::make_unique<PlatformResource>(PlatformResource{GetModuleOfAddress(data), type, id, data, size});
    m_resource = resource.get();
    ModuleTables& tables = Tables();
    const std::lock_guard lock(tables.mutex);
    tables.resources.push_back(std::move(resource));
}

ResourceRegistration::ResourceRegistration(uint32_t type, uint32_t id, const void* data, size_t size)
    : ResourceRegistration(NumericType(type).c_str(), id, data, size)
{
}

ResourceRegistration::~ResourceRegistration()
{
    ModuleTables& tables = Tables();
    const std::lock_guard lock(tables.mutex);
    // Found by identity, since another registration may have the same module, type and id. Every
    // HRSRC for this entry ends here.
    std::erase_if(tables.resources, [this](const auto& resource) { return resource.get() == m_resource; });
}

// ------------------------------------------------------------------------------------------------------- resources
HRSRC FindResourceW(HMODULE module, uint32_t id, LPCWSTR type)
{
    // No module means the executable, so resources of another library are found only with that
    // library's handle.
    return FindResource(module ? module : GetModuleHandleW(nullptr), id, type ? type : L"");
}

HRSRC FindResourceW(HMODULE module, uint32_t id, uint32_t type)
{
    return FindResourceW(module, id, NumericType(type).c_str());
}

HGLOBAL LoadResource(HMODULE module, HRSRC resource)
{
    // The handle is the address of the registered bytes themselves, and LockResource returns it
    // unchanged. There is no copy and nothing to free.
    return resource ? const_cast<void*>(resource->data) : nullptr;
}

void* LockResource(HGLOBAL data)
{
    return data;
}

DWORD SizeofResource(HMODULE module, HRSRC resource)
{
    return resource ? static_cast<DWORD>(resource->size) : 0;
}

// -------------------------------------------------------------------------------------------------------- versions
// Real libraries carry no version resource. That of a test's module is the root block alone.
static uint64_t FindProductVersion(LPCWSTR path)
{
    // Held while the version is read too. A version of 0 counts as none, so a test module without
    // one fails like an unknown file.
    const std::lock_guard lock(Tables().mutex);
    const HMODULE module = path ? FindTestModule(path) : nullptr;
    const uint64_t version = module ? module->builtIn.productVersion : 0;
    if (!version)
        SetLastError(ERROR_RESOURCE_DATA_NOT_FOUND);
    return version;
}

DWORD GetFileVersionInfoSizeW(LPCWSTR path, DWORD* handle)
{
    if (handle)
        *handle = 0;
    return FindProductVersion(path) ? sizeof(VS_FIXEDFILEINFO) : 0;
}

BOOL GetFileVersionInfoW(LPCWSTR path, DWORD handle, DWORD size, void* data)
{
    const uint64_t version = FindProductVersion(path);
    if (!version)
        return FALSE;
    if (!data || size < sizeof(VS_FIXEDFILEINFO))
    {
        SetLastError(ERROR_INSUFFICIENT_BUFFER);
        return FALSE;
    }
    // The upper half holds the first two parts of the version and the lower half the others:
    // 0x0001000200030004 splits into 0x00010002 and 0x00030004, which is 1.2.3.4. The remaining
    // fields are zero.
    const VS_FIXEDFILEINFO info{.dwProductVersionMS = static_cast<DWORD>(version >> 32),
                                .dwProductVersionLS = static_cast<DWORD>(version)};
    // Copied bytewise, as the caller's buffer needn't be aligned for the structure.
    memcpy(data, &info, sizeof(info));
    return TRUE;
}

BOOL VerQueryValueW(const void* data, LPCWSTR name, void** value, UINT* size)
{
    // Only the root block "\" can be asked for. The result points into the caller's buffer, so it
    // lasts as long as that does, and the buffer must have been filled by GetFileVersionInfoW, as
    // its size isn't known here.
    if (!data || !name || !value || !size || std::wstring_view(name) != L"\\")
    {
        SetLastError(ERROR_RESOURCE_DATA_NOT_FOUND);
        return FALSE;
    }
    *value = const_cast<void*>(data);
    *size = sizeof(VS_FIXEDFILEINFO);
    return TRUE;
}
