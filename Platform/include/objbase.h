// Objects: the interfaces that everything rests on, class objects, streams, monikers, memory.
#pragma once

#include <windows.h>

#include <type_traits>

// Declares the COM ground that the other headers build on: reference counted interfaces, the
// constants and records they take, and the functions that find or create objects. Each interface
// carries its id as the static member iid, so templates and macros can pair an id with the type of
// the pointer that receives the result. Control usually starts at CoCreateInstance or a class
// object and goes on from one interface to the next through QueryInterface. An interface handed
// out that way holds a reference that the receiver gives back with Release. The methods are
// virtual, so separately built users depend on their order.
struct IUnknown
{
    static constexpr IID iid = "{00000000-0000-0000-C000-000000000046}"_guid;
    virtual HRESULT QueryInterface(REFIID id, void** out) = 0;
    virtual ULONG AddRef() = 0;
    virtual ULONG Release() = 0;
    // Takes the id from the type of the pointer, so the two can't disagree. An override of the
    // other form in a derived class hides this one; DECLARE_IUNKNOWN has a using declaration to
    // bring it back.
    template <class T> HRESULT QueryInterface(T** out) { return QueryInterface(T::iid, reinterpret_cast<void**>(out)); }
};
inline constexpr IID IID_IUnknown = IUnknown::iid;
using LPUNKNOWN = IUnknown*;

// The interface id and the address of a pointer, as QueryInterface and CoCreateInstance take them.
#define IID_PPV_ARGS(out)                                                                                              \
    std::remove_reference_t<decltype(**(out))>::iid,                                                                   \
        reinterpret_cast<void**>(static_cast<std::remove_reference_t<decltype(**(out))>**>(out))

struct IClassFactory : IUnknown
{
    static constexpr IID iid = "{00000001-0000-0000-C000-000000000046}"_guid;
    // With an outer object the new one becomes part of it, and the id has to be IUnknown: the
    // outer object needs the inner one's own count.
    virtual HRESULT CreateInstance(IUnknown* pOuter, REFIID id, void** out) = 0;
    virtual HRESULT LockServer(BOOL lock) = 0;
};

// Declares no methods of its own: it can be asked for by id, but nothing can be marshalled through
// it.
struct IMarshal : IUnknown
{
    static constexpr IID iid = "{00000003-0000-0000-C000-000000000046}"_guid;
};

struct STATSTG
{
    LPOLESTR pwcsName; // CoTaskMem
    DWORD type;
    ULARGE_INTEGER cbSize;
    FILETIME mtime, ctime, atime;
    DWORD grfMode;
    DWORD grfLocksSupported;
    CLSID clsid;
    DWORD grfStateBits;
    DWORD reserved;
};
enum : DWORD
{
    STREAM_SEEK_SET = 0,
    STREAM_SEEK_CUR = 1,
    STREAM_SEEK_END = 2,
    STATFLAG_DEFAULT = 0,
    STATFLAG_NONAME = 1,
    STGTY_STREAM = 2,
    STGM_READ = 0,
    STGM_WRITE = 1,
    STGM_READWRITE = 2,
    // The sharing modes are values, not single bits: 0x10 with 0x20 gives 0x30, which is
    // STGM_SHARE_DENY_READ. One of them combines with one access mode and STGM_CREATE, so
    // STGM_CREATE | STGM_WRITE | STGM_SHARE_EXCLUSIVE is 0x1011.
    STGM_SHARE_EXCLUSIVE = 0x10,
    STGM_SHARE_DENY_WRITE = 0x20,
    STGM_SHARE_DENY_READ = 0x30,
    STGM_SHARE_DENY_NONE = 0x40,
    STGM_CREATE = 0x1000,
};

struct ISequentialStream : IUnknown
{
    static constexpr IID iid = "{0C733A30-2A1C-11CE-ADE5-00AA0044773D}"_guid;
    virtual HRESULT Read(void* buffer, ULONG size, ULONG* read) = 0;
    virtual HRESULT Write(const void* buffer, ULONG size, ULONG* written) = 0;
};

struct IStream : ISequentialStream
{
    static constexpr IID iid = "{0000000C-0000-0000-C000-000000000046}"_guid;
    // A move of 0 from STREAM_SEEK_CUR reports the position and leaves it where it is.
    virtual HRESULT Seek(LARGE_INTEGER move, DWORD origin, ULARGE_INTEGER* position) = 0;
    virtual HRESULT SetSize(ULARGE_INTEGER size) = 0;
    virtual HRESULT CopyTo(IStream* target, ULARGE_INTEGER size, ULARGE_INTEGER* read, ULARGE_INTEGER* written) = 0;
    virtual HRESULT Commit(DWORD flags) = 0;
    virtual HRESULT Revert() = 0;
    virtual HRESULT LockRegion(ULARGE_INTEGER offset, ULARGE_INTEGER size, DWORD type) = 0;
    virtual HRESULT UnlockRegion(ULARGE_INTEGER offset, ULARGE_INTEGER size, DWORD type) = 0;
    virtual HRESULT Stat(STATSTG* stat, DWORD flags) = 0;
    virtual HRESULT Clone(IStream** out) = 0;
};

struct IPersist : IUnknown
{
    static constexpr IID iid = "{0000010C-0000-0000-C000-000000000046}"_guid;
    virtual HRESULT GetClassID(CLSID* pClassId) = 0;
};

// Only binding is used; the storage side of a moniker doesn't exist here.
struct IMoniker : IPersist
{
    static constexpr IID iid = "{0000000F-0000-0000-C000-000000000046}"_guid;
    virtual HRESULT BindToObject(IUnknown* context, IMoniker* left, REFIID id, void** out) = 0;
    virtual HRESULT BindToStorage(IUnknown* context, IMoniker* left, REFIID id, void** out) = 0;
    virtual HRESULT GetDisplayName(IUnknown* context, IMoniker* left, LPOLESTR* name) = 0; // CoTaskMem
};

struct IEnumMoniker : IUnknown
{
    static constexpr IID iid = "{00000102-0000-0000-C000-000000000046}"_guid;
    virtual HRESULT Next(ULONG count, IMoniker** out, ULONG* fetched) = 0;
    virtual HRESULT Skip(ULONG count) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Clone(IEnumMoniker** out) = 0;
};

// The table then counts the object and keeps it alive until Revoke; without the flag it doesn't.
#define ROTFLAGS_REGISTRATIONKEEPSALIVE 1
// A success code: the top bit is clear, so SUCCEEDED lets it through. The registration was made,
// and its cookie has to be revoked like any other.
inline constexpr HRESULT MK_S_MONIKERALREADYREGISTERED = 0x000401E7;
inline constexpr HRESULT MK_E_UNAVAILABLE = MakeHResult(0x800401E3);
struct IRunningObjectTable : IUnknown
{
    static constexpr IID iid = "{00000010-0000-0000-C000-000000000046}"_guid;
    virtual HRESULT Register(DWORD flags, IUnknown* object, IMoniker* name, DWORD* cookie) = 0;
    virtual HRESULT Revoke(DWORD cookie) = 0;
    virtual HRESULT IsRunning(IMoniker* name) = 0;
    virtual HRESULT GetObject(IMoniker* name, IUnknown** out) = 0;
};

inline constexpr CLSID CLSID_StdGlobalInterfaceTable = "{00000323-0000-0000-C000-000000000046}"_guid;
struct IGlobalInterfaceTable : IUnknown
{
    static constexpr IID iid = "{00000146-0000-0000-C000-000000000046}"_guid;
    virtual HRESULT RegisterInterfaceInGlobal(IUnknown* object, REFIID id, DWORD* cookie) = 0;
    virtual HRESULT RevokeInterfaceFromGlobal(DWORD cookie) = 0;
    virtual HRESULT GetInterfaceFromGlobal(DWORD cookie, REFIID id, void** out) = 0;
};

struct IServiceProvider : IUnknown
{
    static constexpr IID iid = "{6D5140C1-7436-11CE-8034-00AA006009FA}"_guid;
    virtual HRESULT QueryService(REFGUID service, REFIID id, void** out) = 0;
    template <class T> HRESULT QueryService(REFGUID service, T** out)
    {
        return QueryService(service, T::iid, reinterpret_cast<void**>(out));
    }
};

struct IObjectWithSite : IUnknown
{
    static constexpr IID iid = "{FC4801A3-2BA9-11CF-A229-00AA003D7352}"_guid;
    virtual HRESULT SetSite(IUnknown* site) = 0;
    virtual HRESULT GetSite(REFIID id, void** out) = 0;
};

enum : DWORD
{
    CLSCTX_INPROC_SERVER = 1,
    CLSCTX_INPROC_HANDLER = 2,
    CLSCTX_LOCAL_SERVER = 4,
    // 0x17 is 1 + 2 + 4 + 0x10; the last bit has no name of its own here.
    CLSCTX_ALL = 0x17,
    COINIT_MULTITHREADED = 0,
    REGCLS_SINGLEUSE = 0,
    REGCLS_MULTIPLEUSE = 1,
};
HRESULT CoInitialize(void* reserved);
HRESULT CoInitializeEx(void* reserved, DWORD flags);
void CoUninitialize();
// Class objects registered at run time, the layer's class table, libraries loaded in this process, the registry.
HRESULT CoCreateInstance(REFCLSID clsid, IUnknown* outer, DWORD context, REFIID id, void** out);
HRESULT CoGetClassObject(REFCLSID clsid, DWORD context, void* server, REFIID id, void** out);
HRESULT CoRegisterClassObject(REFCLSID clsid, IUnknown* object, DWORD context, DWORD flags, DWORD* cookie);
HRESULT CoRevokeClassObject(DWORD cookie);
HRESULT CoCreateGuid(GUID* guid);
// The size is in characters and includes the terminator, so a buffer needs 39: 38 for the text and
// one more.
int StringFromGUID2(REFGUID guid, LPOLESTR buffer, int size);
std::wstring GuidToText(REFGUID guid); // 38 characters: braces, upper case
HRESULT CLSIDFromString(LPCOLESTR text, CLSID* clsid);
void* CoTaskMemAlloc(SIZE_T size);
void CoTaskMemFree(void* memory);
HRESULT CoCreateFreeThreadedMarshaler(IUnknown* outer, IUnknown** inner);
HRESULT GetRunningObjectTable(DWORD reserved, IRunningObjectTable** out);
HRESULT CreateFileMoniker(LPCOLESTR path, IMoniker** out);

#define GMEM_MOVEABLE 2
#define GMEM_SHARE 0x2000
HGLOBAL GlobalAlloc(UINT flags, SIZE_T size);
HGLOBAL GlobalFree(HGLOBAL memory);
// With freeOnRelease the memory belongs to the stream, and the caller mustn't free it.
HRESULT CreateStreamOnHGlobal(HGLOBAL memory, BOOL freeOnRelease, IStream** out);
HRESULT SHCreateStreamOnFileW(LPCWSTR path, DWORD mode, IStream** out);
