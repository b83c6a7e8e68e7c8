// Finding classes, and the tables that all objects of the process share.
#include "Modules.h"

#include <ClassTable.h>
#include <WorkInProgress.h>

#include <algorithm>
#include <map>
#include <random>

// --------------------------------------------------------------------------------------------------- ids and memory
HRESULT CoInitialize(void* reserved)
{
    // No state is kept for a thread, so CoUninitialize has nothing to undo and the calls need no
    // pairing.
    return S_OK;
}

HRESULT CoInitializeEx(void* reserved, DWORD flags)
{
    return S_OK;
}

void CoUninitialize() {}

HRESULT CoCreateGuid(GUID* guid)
{
    if (!guid)
        return E_INVALIDARG;
    return Guarded([guid] {
        std::random_device random;
        const uint32_t words[] = {random(), random(), random(), random()};
        memcpy(guid, words, sizeof(GUID));
        // A random id says so.
        guid->Data3 = static_cast<uint16_t>((guid->Data3 & 0x0FFF) | 0x4000);
        // Version 4 stands in the top four bits of Data3, and the variant, binary 10, in the top
        // two bits here: 0xFF becomes 0xBF.
        guid->Data4[0] = static_cast<uint8_t>((guid->Data4[0] & 0x3F) | 0x80);
        return S_OK;
    });
}

std::wstring GuidToText(REFGUID guid)
{
    // Gives 38 characters, braces included, with hexadecimal digits in upper case.
    // RegisteredServer builds its registry key from the same form.
    std::wstring text =
        FormatText(L"{%08X-%04X-%04X-%02X%02X-", guid.Data1, guid.Data2, guid.Data3, guid.Data4[0], guid.Data4[1]);
    for (int i = 2; i < 8; ++i)
        text += FormatText(L"%02X", guid.Data4[i]);
    return text + L"}";
}

int StringFromGUID2(REFGUID guid, LPOLESTR buffer, int size)
{
    const std::wstring text = GuidToText(guid);
    // The terminator counts, so a buffer needs 39 characters; a smaller one is left untouched and
    // the result is 0.
    const int needed = static_cast<int>(text.size()) + 1;
    if (!buffer || size < needed)
        return 0;
    memcpy(buffer, text.c_str(), static_cast<size_t>(needed) * sizeof(wchar_t));
    return needed;
}

HRESULT CLSIDFromString(LPCOLESTR text, CLSID* clsid)
{
    if (!clsid)
        return E_INVALIDARG;
    *clsid = GUID_NULL;
    // Serves as a pattern: a '0' stands for any hexadecimal digit, and every other character must
    // match exactly.
    constexpr std::wstring_view form = L"{00000000-0000-0000-0000-000000000000}";
    const std::wstring_view given = text ? text : L"";
    // Checked before the loop, which indexes the given text by positions of the pattern. Null text
    // fails here as well.
    if (given.size() != form.size())
        return CO_E_CLASSSTRING;
    uint8_t bytes[16]{};
    size_t digits = 0;
    for (size_t i = 0; i < form.size(); ++i)
    {
        const wchar_t c = given[i];
        // The bound at 'f' keeps out characters beyond ASCII that iswxdigit might accept in some
        // locale and that the arithmetic below can't handle.
        if (form[i] != '0' ? c != form[i] : c > 'f' || !iswxdigit(static_cast<wint_t>(c)))
            return CO_E_CLASSSTRING;
        if (form[i] != '0')
            continue;
        // Setting bit 0x20 turns upper case into lower case: 'B' becomes 'b', and 'b' - 'a' + 10
        // is 11.
        const int value = c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10;
        // Two digits make a byte: for "1F" it is first 0x01, then 0x01 << 4 | 0x0F = 0x1F. The
        // digits have their own count, since braces and hyphens are skipped.
        bytes[digits / 2] = static_cast<uint8_t>(bytes[digits / 2] << 4 | value);
        ++digits;
    }
    // The text has the highest byte first. Shifts build the three numbers correctly on any byte
    // order, while Data4 is a plain byte sequence and is copied as it stands.
    clsid->Data1 = static_cast<uint32_t>(bytes[0]) << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
    clsid->Data2 = static_cast<uint16_t>(bytes[4] << 8 | bytes[5]);
    clsid->Data3 = static_cast<uint16_t>(bytes[6] << 8 | bytes[7]);
    std::copy_n(bytes + 8, 8, clsid->Data4);
    return S_OK;
}

void* CoTaskMemAlloc(SIZE_T size)
{
    // A request for zero bytes still gets a block, so null can only mean that memory ran out.
    return malloc(size ? size : 1);
}

void CoTaskMemFree(void* memory)
{
    free(memory);
}

// --------------------------------------------------------------------------------------------------------- classes
namespace
{
struct RunningClass
{
    CLSID clsid;
    // Holds a reference until the cookie is revoked.
    CComPtr<IUnknown> object;
    // The contexts the class is offered in, as bits; zero once a single-use object has been handed
    // out.
    DWORD context;
    DWORD flags;
};

// Class objects registered at run time, by cookie.
struct RunningClasses
{
    std::mutex mutex;
    std::map<DWORD, RunningClass> classes;
    // Cookies rise, so the order of the map is the order of registration. They start at one, which
    // leaves zero to mean no registration.
    DWORD next = 1;

    // The newest one; one for single use goes with it.
    CComPtr<IUnknown> Take(REFCLSID clsid, DWORD context)
    {
        const std::lock_guard lock(mutex);
        for (auto entry = classes.rbegin(); entry != classes.rend(); ++entry)
            if (entry->second.clsid == clsid && entry->second.context & context)
            {
                // The reference is taken under the lock, so a revocation on another thread can't
                // destroy the object before the caller uses it.
                const CComPtr<IUnknown> object = entry->second.object;
                // With no context bits left the row can't match again, yet it stays in the map so
                // that CoRevokeClassObject still finds the cookie.
                if (entry->second.flags == REGCLS_SINGLEUSE)
                    entry->second.context = 0; // only waits to be revoked
                return object;
            }
        return nullptr;
    }
};

RunningClasses& Running()
{
    // Never deleted, so static objects can still revoke their cookies while the process ends.
    static RunningClasses& running = *new RunningClasses;
    return running;
}

// The class object of a row of the class table.
class TableFactory : public CComObjectRootEx<CComMultiThreadModel>, public IClassFactory
{
public:
    BEGIN_COM_MAP(TableFactory)
    COM_INTERFACE_ENTRY(IClassFactory)
    END_COM_MAP()

    HRESULT CreateInstance(IUnknown* outer, REFIID id, void** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        // An outer object must ask for IUnknown, else it could not hold the inner one.
        if (outer && id != IUnknown::iid)
            return CLASS_E_NOAGGREGATION;
        return Guarded([&] { return m_create(outer, id, out); });
    }
    // Nothing is counted, as the factory belongs to the process and not to a module that could be
    // unloaded.
    HRESULT LockServer(BOOL) override { return S_OK; }

    // CreateTableFactory sets it before anyone else sees the factory; it isn't changed afterwards,
    // so CreateInstance reads it without a lock.
    ClassCreator m_create;
};

// Makes a new factory for each request. Factories carry no state but the creator, so callers don't
// need to share one.
HRESULT CreateTableFactory(const ClassEntry& entry, REFIID id, void** out)
{
    CComObjectNoLock<TableFactory>* factory = nullptr;
    const HRESULT hr = CComObjectNoLock<TableFactory>::Construct(&factory);
    if (FAILED(hr))
        return hr;
    // Keeps the factory alive across QueryInterface. Afterwards only the caller's reference is
    // left, or none if the interface isn't supported, and then the factory goes with the holder.
    const CComPtr<IUnknown> holder(static_cast<IClassFactory*>(factory));
    factory->m_create = entry.create;
    return factory->QueryInterface(id, out);
}

// Gives the path in the default value of the class's InprocServer32 key, or an empty string if the
// key or the value is missing.
std::wstring RegisteredServer(REFCLSID clsid)
{
    HKEY key = nullptr;
    if (RegOpenKeyExW(HKEY_CLASSES_ROOT, (L"CLSID\\" + GuidToText(clsid) + L"\\InprocServer32").c_str(), 0, KEY_READ,
                      &key))
        return {};
    DWORD size = 0;
    std::wstring path;
    // The first call only asks for the size in bytes; the second one reads into a string of that
    // size.
    if (RegQueryValueExW(key, nullptr, nullptr, nullptr, nullptr, &size) == ERROR_SUCCESS)
    {
        path.resize(size / sizeof(wchar_t));
        RegQueryValueExW(key, nullptr, nullptr, nullptr, reinterpret_cast<BYTE*>(path.data()), &size);
        // The stored size may include the terminator: a path of 8 characters can arrive as 9 and
        // is cut back to 8.
        path.resize(wcsnlen(path.c_str(), path.size()));
    }
    RegCloseKey(key);
    return path;
}
} // namespace

HRESULT CoRegisterClassObject(REFCLSID clsid, IUnknown* object, DWORD context, DWORD flags, DWORD* cookie)
{
    if (!object || !cookie)
        return E_INVALIDARG;
    RunningClasses& running = Running();
    const std::lock_guard lock(running.mutex);
    *cookie = running.next++;
    running.classes.emplace(*cookie, RunningClass{clsid, object, context, flags});
    return S_OK;
}

HRESULT CoRevokeClassObject(DWORD cookie)
{
    RunningClasses& running = Running();
    // Declared before the lock and so destroyed after it. The last release runs the object's own
    // code, which may call back into these functions, and a std::mutex can't be locked twice by
    // one thread.
    decltype(running.classes)::node_type revoked; // released without the lock
    const std::lock_guard lock(running.mutex);
    revoked = running.classes.extract(cookie);
    return revoked ? S_OK : E_INVALIDARG;
}

HRESULT CoGetClassObject(REFCLSID clsid, DWORD context, void* server, REFIID id, void** out)
{
    const WorkInProgress work; // from the first one on, the end of the process is watched
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return Guarded([&] {
        // The sources are asked in a fixed order: objects registered at run time, the class table,
        // the modules of the process, and last the library named in the registry. An earlier
        // source thus overrides a later one.
        if (const CComPtr<IUnknown> object = Running().Take(clsid, context))
            return object->QueryInterface(id, out);
        // Only the running objects can serve other contexts; the sources below all create in this
        // process.
        if (!(context & CLSCTX_INPROC_SERVER))
            return REGDB_E_CLASSNOTREG;
        // A class found in the table ends the search, even if its factory doesn't support the
        // interface asked for.
        if (const auto entry = FindClass(clsid))
            return CreateTableFactory(*entry, id, out);
        // A module that doesn't know the class fails, and the next one is asked. The second test
        // passes over a success that brought no object.
        for (const DllGetClassObjectFunction getClassObject : GetClassObjectExports())
            if (SUCCEEDED(getClassObject(clsid, id, out)) && *out)
                return S_OK;
        *out = nullptr;
        const std::wstring path = RegisteredServer(clsid);
        // The library stays loaded, because the objects it hands out run its code.
        const HMODULE module = path.empty() ? nullptr : LoadLibraryW(path.c_str());
        const auto getClassObject =
            reinterpret_cast<DllGetClassObjectFunction>(module ? GetProcAddress(module, "DllGetClassObject") : nullptr);
        return getClassObject ? getClassObject(clsid, id, out) : REGDB_E_CLASSNOTREG;
    });
}

HRESULT CoCreateInstance(REFCLSID clsid, IUnknown* outer, DWORD context, REFIID id, void** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    CComPtr<IClassFactory> factory;
    const HRESULT hr =
        CoGetClassObject(clsid, context, nullptr, IClassFactory::iid, reinterpret_cast<void**>(&factory));
    // The factory is released on return; the new object lives by the reference in out. Aggregation
    // is up to the factory, which gets the outer object unchanged.
    return FAILED(hr) ? hr : factory->CreateInstance(outer, id, out);
}

// ----------------------------------------------------------------------------------------- the global interface table
namespace
{
// Maps cookies to interface pointers, each with a reference of its own, so that any thread can
// fetch an interface another one has stored.
class GlobalInterfaceTable : public CComObjectRootEx<CComMultiThreadModel>, public IGlobalInterfaceTable
{
public:
    BEGIN_COM_MAP(GlobalInterfaceTable)
    COM_INTERFACE_ENTRY(IGlobalInterfaceTable)
    END_COM_MAP()

    HRESULT RegisterInterfaceInGlobal(IUnknown* object, REFIID id, DWORD* cookie) override
    {
        if (!object || !cookie)
            return E_INVALIDARG;
        *cookie = 0;
        CComPtr<IUnknown> held;
        // Asked before the lock is taken, since this runs the object's own code. What is stored is
        // the pointer for the given id, typed as IUnknown.
        const HRESULT hr = object->QueryInterface(id, reinterpret_cast<void**>(&held));
        if (FAILED(hr))
            return hr;
        const ObjectLock lock(this);
        *cookie = ++m_last;
        m_objects.emplace(*cookie, std::move(held));
        return S_OK;
    }
    HRESULT RevokeInterfaceFromGlobal(DWORD cookie) override
    {
        // Stands before the lock so that it is destroyed after it; the object's final release then
        // can't hold up other threads or come back while the table is locked.
        decltype(m_objects)::node_type revoked; // released without the lock
        const ObjectLock lock(this);
        revoked = m_objects.extract(cookie);
        return revoked ? S_OK : E_INVALIDARG;
    }
    HRESULT GetInterfaceFromGlobal(DWORD cookie, REFIID id, void** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        CComPtr<IUnknown> object;
        {
            const ObjectLock lock(this);
            const auto found = m_objects.find(cookie);
            if (found == m_objects.end())
                return E_INVALIDARG;
            // Copied under the lock, queried outside it: the copy keeps the object alive even if
            // its cookie is revoked in between.
            object = found->second;
        }
        return object->QueryInterface(id, out);
    }

private:
    std::map<DWORD, CComPtr<IUnknown>> m_objects;
    // Raised before use, so the first cookie is 1; RegisterInterfaceInGlobal leaves 0 behind when
    // it fails.
    DWORD m_last = 0;
};

// The one object of a class, made at the first question and kept.
template <class T> CComObjectNoLock<T>* Singleton()
{
    // The initialization of a local static runs once, even if several threads arrive together. A
    // failure is kept too: later calls get null again.
    static CComObjectNoLock<T>* const single = [] {
        CComObjectNoLock<T>* object = nullptr;
        // This reference isn't given back, so the object lasts to the end of the process whatever
        // its clients release.
        if (SUCCEEDED(CComObjectNoLock<T>::Construct(&object)))
            object->AddRef();
        return object;
    }();
    return single;
}

// Enters the table into the class table when the static objects are constructed, so
// CoCreateInstance finds it like any other class.
const ClassRegistration globalInterfaceTable({CLSID_StdGlobalInterfaceTable,
                                              [](IUnknown* outer, REFIID id, void** out) {
                                                  // The one object is shared by all callers and can't
                                                  // become part of an outer one.
                                                  if (outer)
                                                      return CLASS_E_NOAGGREGATION;
                                                  auto* table = Singleton<GlobalInterfaceTable>();
                                                  return table ? table->QueryInterface(id, out) : E_OUTOFMEMORY;
                                              },
                                              L"Global interface table"});

// ---------------------------------------------------------------------------------- monikers and what runs under them
class TextMoniker : public CComObjectRootEx<CComMultiThreadModel>, public IMoniker
{
public:
    BEGIN_COM_MAP(TextMoniker)
    COM_INTERFACE_ENTRY(IMoniker)
    COM_INTERFACE_ENTRY(IPersist)
    END_COM_MAP()

    HRESULT GetClassID(CLSID* pClassId) override
    {
        if (!pClassId)
            return E_POINTER;
        *pClassId = GUID_NULL;
        // The moniker has no class that could recreate it, so the id is set to null and the call
        // fails.
        return E_NOTIMPL;
    }
    HRESULT BindToObject(IUnknown* context, IMoniker* left, REFIID id, void** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        CComPtr<IRunningObjectTable> table;
        CComPtr<IUnknown> object;
        HRESULT hr = GetRunningObjectTable(0, &table);
        // Binding means finding a running object under the same name. The table calls
        // GetDisplayName on this moniker in turn, so a name that isn't registered fails here with
        // MK_E_UNAVAILABLE; nothing is loaded from a file.
        if (SUCCEEDED(hr))
            hr = table->GetObject(this, &object);
        return FAILED(hr) ? hr : object->QueryInterface(id, out);
    }
    HRESULT BindToStorage(IUnknown* context, IMoniker* left, REFIID id, void** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return E_NOTIMPL;
    }
    HRESULT GetDisplayName(IUnknown* context, IMoniker* left, LPOLESTR* name) override
    {
        if (!name)
            return E_POINTER;
        // Includes the terminator. The caller owns the buffer and frees it with CoTaskMemFree.
        const size_t size = (m_name.size() + 1) * sizeof(wchar_t);
        *name = static_cast<LPOLESTR>(CoTaskMemAlloc(size));
        if (!*name)
            return E_OUTOFMEMORY;
        memcpy(*name, m_name.c_str(), size);
        return S_OK;
    }

    // Set by CreateTextMoniker before the moniker is handed out and constant from then on, so it
    // is read without a lock.
    std::wstring m_name;
};

HRESULT CreateTextMoniker(std::wstring name, IMoniker** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    CComObjectNoLock<TextMoniker>* moniker = nullptr;
    const HRESULT hr = CComObjectNoLock<TextMoniker>::Construct(&moniker);
    if (FAILED(hr))
        return hr;
    moniker->m_name = std::move(name);
    // This reference is the caller's.
    moniker->AddRef();
    *out = moniker;
    return S_OK;
}

// Keeps objects by cookie together with the text of their moniker. Names are compared as text, so
// two separate monikers with equal names find the same object.
class RunningObjectTable : public CComObjectRootEx<CComMultiThreadModel>, public IRunningObjectTable
{
public:
    BEGIN_COM_MAP(RunningObjectTable)
    COM_INTERFACE_ENTRY(IRunningObjectTable)
    END_COM_MAP()

    HRESULT Register(DWORD flags, IUnknown* object, IMoniker* name, DWORD* cookie) override
    {
        if (!object || !name || !cookie)
            return E_INVALIDARG;
        *cookie = 0;
        std::wstring text;
        // The moniker is another object's code, so it is asked before the lock is taken.
        const HRESULT hr = NameOf(name, &text);
        if (FAILED(hr))
            return hr;
        const ObjectLock lock(this);
        // Has to come before the insertion, which would make the name known in any case and moves
        // the text away.
        const bool known = Find(text) != m_objects.rend();
        *cookie = ++m_last;
        m_objects.emplace(*cookie, std::pair(std::move(text), CComPtr<IUnknown>(object)));
        // Still a success: the cookie is valid, the new object covers the older one, and revoking
        // it brings the older one back.
        return known ? MK_S_MONIKERALREADYREGISTERED : S_OK;
    }
    HRESULT Revoke(DWORD cookie) override
    {
        // Destroyed after the lock below, so the object's release doesn't run inside it.
        decltype(m_objects)::node_type revoked; // released without the lock
        const ObjectLock lock(this);
        revoked = m_objects.extract(cookie);
        return revoked ? S_OK : E_INVALIDARG;
    }
    HRESULT IsRunning(IMoniker* name) override
    {
        CComPtr<IUnknown> object;
        const HRESULT hr = GetObject(name, &object);
        // A missing object is an answer here and not an error; other failures, such as that of a
        // moniker without a name, are passed on.
        return hr == MK_E_UNAVAILABLE ? S_FALSE : hr;
    }
    HRESULT GetObject(IMoniker* name, IUnknown** out) override
    {
        if (!name || !out)
            return E_POINTER;
        *out = nullptr;
        std::wstring text;
        const HRESULT hr = NameOf(name, &text);
        if (FAILED(hr))
            return hr;
        const ObjectLock lock(this);
        const auto found = Find(text);
        // CopyTo adds the caller's reference while the lock still keeps the entry in place.
        return found == m_objects.rend() ? MK_E_UNAVAILABLE : found->second.second.CopyTo(out);
    }

private:
    using Objects = std::map<DWORD, std::pair<std::wstring, CComPtr<IUnknown>>>;

    // The caller must hold the lock, also while using the result. Cookies rise, so going backwards
    // finds the newest object of a name first; case is ignored, so "A.grf" finds "a.GRF".
    Objects::const_reverse_iterator Find(const std::wstring& name) const
    {
        return std::find_if(m_objects.rbegin(), m_objects.rend(), [&name](const auto& object) {
            return _wcsicmp(object.second.first.c_str(), name.c_str()) == 0;
        });
    }
    static HRESULT NameOf(IMoniker* moniker, std::wstring* name)
    {
        LPOLESTR text = nullptr;
        const HRESULT hr = moniker->GetDisplayName(nullptr, nullptr, &text);
        if (SUCCEEDED(hr) && text)
            *name = text;
        // Runs on failure too; the text is null then unless the moniker has set it, and null is
        // allowed.
        CoTaskMemFree(text);
        return hr;
    }

    Objects m_objects;
    DWORD m_last = 0;
};
} // namespace

HRESULT CreateFileMoniker(LPCOLESTR path, IMoniker** out)
{
    // A null path gives a moniker with an empty name. The path is taken as it is, neither
    // completed nor checked for a file.
    return CreateTextMoniker(path ? path : L"", out);
}

HRESULT GetRunningObjectTable(DWORD reserved, IRunningObjectTable** out)
{
    if (!out)
        return E_POINTER;
    *out = Singleton<RunningObjectTable>();
    if (!*out)
        return E_OUTOFMEMORY;
    (*out)->AddRef();
    return S_OK;
}

// ------------------------------------------------------------------------------------------ free-threaded marshaling
namespace
{
// Objects are called directly from every thread, so the answer to the question is all there is.
class FreeThreadedMarshaler : public CComObjectRootEx<CComMultiThreadModel>, public IMarshal
{
public:
    // With IMarshal in the map, a query for it succeeds; that success is what callers test for.
    BEGIN_COM_MAP(FreeThreadedMarshaler)
    COM_INTERFACE_ENTRY(IMarshal)
    END_COM_MAP()
};
} // namespace

HRESULT CoCreateFreeThreadedMarshaler(IUnknown* outer, IUnknown** inner)
{
    using Creator = CComCreator2<CComCreator<CComObjectNoLock<FreeThreadedMarshaler>>,
                                 CComCreator<CComAggObject<FreeThreadedMarshaler, false>>>;
    // CComCreator2 takes the first creator without an outer object and the second with one, which
    // makes an aggregate. The id is IUnknown because an outer object must hold the inner one's own
    // IUnknown.
    return Creator::CreateInstance(outer, IUnknown::iid, reinterpret_cast<void**>(inner));
}
