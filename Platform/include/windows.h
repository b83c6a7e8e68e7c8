// The basics of the platform: fixed-width types, result codes, text, files, waiting, registry and modules.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <compare>
#include <string>
#include <string_view>

// ---------------------------------------------------------------------------------------------------------- types
using BYTE = uint8_t;
using UCHAR = uint8_t;
using CHAR = char;
using WORD = uint16_t;
using USHORT = uint16_t;
using SHORT = int16_t;
using INT = int32_t;
using UINT = uint32_t;
using LONG = int32_t; // never the compiler's long
using ULONG = uint32_t;
using DWORD = uint32_t;
using BOOL = int32_t;
using HRESULT = int32_t;
using SCODE = int32_t;
using LONGLONG = int64_t;
using ULONGLONG = uint64_t;
using INT64 = int64_t;
using UINT64 = uint64_t;
using DWORDLONG = uint64_t;
using FLOAT = float;
using DOUBLE = double;
using LONG_PTR = intptr_t;
using ULONG_PTR = uintptr_t;
using DWORD_PTR = uintptr_t;
using INT_PTR = intptr_t;
using UINT_PTR = uintptr_t;
using SIZE_T = size_t;
using WPARAM = uintptr_t;
using LPARAM = intptr_t;
using LRESULT = intptr_t;
using WCHAR = wchar_t;
using OLECHAR = wchar_t;
using LPWSTR = wchar_t*;
using LPCWSTR = const wchar_t*;
using PWSTR = wchar_t*;
using PCWSTR = const wchar_t*;
using LPOLESTR = wchar_t*;
using LPCOLESTR = const wchar_t*;
using LPSTR = char*;
using LPCSTR = const char*;
using LPVOID = void*;
using LPCVOID = const void*;
using PVOID = void*;
using LPBYTE = BYTE*;
using LPDWORD = DWORD*;
using VARIANT_BOOL = int16_t;
using LCID = DWORD;
using LANGID = WORD;
using COLORREF = DWORD;
using ATOM = WORD;
using HANDLE = void*;
using HWND = void*;
using HMODULE = struct PlatformModule*;
using HINSTANCE = HMODULE;
using HRSRC = struct PlatformResource*;
using HGLOBAL = void*;
using HKEY = struct PlatformKey*;
using FARPROC = void (*)();

// Minus one has all sixteen bits set, so the low sixteen bits of ~VARIANT_TRUE are VARIANT_FALSE
// and the reverse. It isn't equal to TRUE, which is 1, so compare with VARIANT_FALSE instead.
inline constexpr VARIANT_BOOL VARIANT_TRUE = -1;
inline constexpr VARIANT_BOOL VARIANT_FALSE = 0;

// A BOOL is a plain 32-bit integer and any non-zero value counts as true, so test it directly; a
// comparison with TRUE would miss a result such as 2.
#define TRUE 1
#define FALSE 0
#define WINAPI
#define APIENTRY
#define CALLBACK
#define STDMETHODCALLTYPE
#define MAX_PATH 260

struct LARGE_INTEGER
{
    LONGLONG QuadPart;
};
struct ULARGE_INTEGER
{
    ULONGLONG QuadPart;
};
// The two halves make one 64-bit count: high << 32 | low. The struct is aligned for 32-bit members
// only, so build the number from the halves rather than casting the pointer to a 64-bit type.
struct FILETIME
{
    DWORD dwLowDateTime;
    DWORD dwHighDateTime;
};
struct SYSTEMTIME
{
    WORD wYear, wMonth, wDayOfWeek, wDay, wHour, wMinute, wSecond, wMilliseconds;
};
struct RECT
{
    LONG left, top, right, bottom;
};
struct POINT
{
    LONG x, y;
};
struct SIZE
{
    LONG cx, cy;
};
struct LUID
{
    DWORD LowPart;
    LONG HighPart;
};

// The members add up to 4 + 2 + 2 + 8 = 16 bytes without padding, which is what lets operator<
// compare raw memory and still agree with operator==.
struct GUID
{
    uint32_t Data1;
    uint16_t Data2;
    uint16_t Data3;
    uint8_t Data4[8];

    // Equality goes member by member and works at compile time; the memcmp order below works at
    // run time only. That order isn't numeric on a little-endian machine: Data1 = 0x100 is stored
    // as 00 01 00 00 and sorts before Data1 = 1, stored as 01 00 00 00. It serves for sorted
    // containers, not for display.
    friend constexpr bool operator==(const GUID&, const GUID&) = default;
    // The order of the sixteen bytes.
    friend bool operator<(const GUID& a, const GUID& b) { return std::memcmp(&a, &b, sizeof(GUID)) < 0; }
};
// Padding would put undefined bytes into the memcmp order, so a change of layout has to stop the
// build here.
static_assert(sizeof(GUID) == 16);
using IID = GUID;
using CLSID = GUID;
using REFGUID = const GUID&;
using REFIID = const IID&;
using REFCLSID = const CLSID&;

inline constexpr GUID GUID_NULL{};
inline constexpr IID IID_NULL{};
inline constexpr CLSID CLSID_NULL{};
inline constexpr bool IsEqualGUID(REFGUID a, REFGUID b)
{
    return a == b;
}
inline constexpr bool IsEqualIID(REFGUID a, REFGUID b)
{
    return a == b;
}
inline constexpr bool IsEqualCLSID(REFGUID a, REFGUID b)
{
    return a == b;
}

// "{56A86895-0AD4-11CE-B03A-0020AF0BA770}"_guid, with or without braces; a text that is no GUID doesn't compile.
consteval GUID operator""_guid(const char* text, size_t length)
{
    // Starts behind the opening brace of a 38-character text. With any other length or first
    // character it stays 0, and the next test then demands exactly 36 characters.
    size_t at = length == 38 && text[0] == '{' ? 1 : 0;
    // 32 digits and 4 dashes make 36, and 38 - 2 * 1 gives the same for the form with braces. The
    // groups below read exactly 36 characters from here, so no read runs past the text. Reaching a
    // throw while the compiler evaluates a consteval function is what turns bad text into a
    // compile error.
    if (length - 2 * at != 36)
        throw "not a GUID";
    // The three helpers share the position through their reference capture and each read moves it
    // on, so the order of the calls below is the grammar of the text.
    auto digit = [&]() -> uint32_t {
        const char c = text[at++];
        if (c >= '0' && c <= '9')
            return static_cast<uint32_t>(c - '0');
        if (c >= 'a' && c <= 'f')
            return static_cast<uint32_t>(c - 'a' + 10);
        if (c >= 'A' && c <= 'F')
            return static_cast<uint32_t>(c - 'A' + 10);
        throw "not a GUID";
    };
    // Each digit pushes the earlier ones up by four bits: "0AD4" gives 0, 0xA, 0xAD, 0xAD4. Eight
    // digits fill the 32 bits exactly; more would lose the first ones.
    auto number = [&](int digits) {
        uint32_t value = 0;
        while (digits-- > 0)
            value = value << 4 | digit();
        return value;
    };
    auto dash = [&] {
        if (text[at++] != '-')
            throw "not a GUID";
    };
    GUID guid{};
    guid.Data1 = number(8);
    dash();
    guid.Data2 = static_cast<uint16_t>(number(4));
    dash();
    guid.Data3 = static_cast<uint16_t>(number(4));
    dash();
    // The last two groups are bytes in text order, not numbers: "B03A" becomes B0, 3A and
    // "0020AF0BA770" the six bytes after them. The first three groups are numbers and lie in
    // memory in the machine's byte order.
    guid.Data4[0] = static_cast<uint8_t>(number(2));
    guid.Data4[1] = static_cast<uint8_t>(number(2));
    dash();
    for (int i = 2; i < 8; ++i)
        guid.Data4[i] = static_cast<uint8_t>(number(2));
    return guid;
}

// The id that an interface carries.
#define __uuidof(Interface) (Interface::iid)

// --------------------------------------------------------------------------------------------------- result codes
#define SUCCEEDED(hr) (static_cast<HRESULT>(hr) >= 0)
// Only the sign bit decides. The cast makes this work for codes held in an unsigned DWORD too,
// where a plain "< 0" would never be true.
#define FAILED(hr) (static_cast<HRESULT>(hr) < 0)

// The failure codes don't fit a positive 32-bit integer, so the cast wraps them: 0x80004005
// becomes -2147467259. That negative sign is what FAILED looks for.
constexpr HRESULT MakeHResult(uint32_t value)
{
    return static_cast<HRESULT>(value);
}
inline constexpr HRESULT S_OK = 0;
// This is a success code, so SUCCEEDED holds for it. Compare with S_OK where "done" and "nothing
// done" must be told apart.
inline constexpr HRESULT S_FALSE = 1;
inline constexpr HRESULT NOERROR = 0;
inline constexpr HRESULT E_NOTIMPL = MakeHResult(0x80004001);
inline constexpr HRESULT E_NOINTERFACE = MakeHResult(0x80004002);
inline constexpr HRESULT E_POINTER = MakeHResult(0x80004003);
inline constexpr HRESULT E_ABORT = MakeHResult(0x80004004);
inline constexpr HRESULT E_FAIL = MakeHResult(0x80004005);
inline constexpr HRESULT E_UNEXPECTED = MakeHResult(0x8000FFFF);
// This code and the next three equal HRESULT_FROM_WIN32 of the errors 5, 6, 14 and 87. Error 8,
// ERROR_NOT_ENOUGH_MEMORY, gives 0x80070008 instead, so a test for E_OUTOFMEMORY doesn't catch it.
inline constexpr HRESULT E_ACCESSDENIED = MakeHResult(0x80070005);
inline constexpr HRESULT E_HANDLE = MakeHResult(0x80070006);
inline constexpr HRESULT E_OUTOFMEMORY = MakeHResult(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = MakeHResult(0x80070057);
inline constexpr HRESULT CLASS_E_NOAGGREGATION = MakeHResult(0x80040110);
inline constexpr HRESULT CLASS_E_CLASSNOTAVAILABLE = MakeHResult(0x80040111);
inline constexpr HRESULT REGDB_E_CLASSNOTREG = MakeHResult(0x80040154);
inline constexpr HRESULT CO_E_CLASSSTRING = MakeHResult(0x800401F3);
inline constexpr HRESULT CO_E_BAD_PATH = MakeHResult(0x80080004);
inline constexpr HRESULT DISP_E_TYPEMISMATCH = MakeHResult(0x80020005);
inline constexpr HRESULT DISP_E_OVERFLOW = MakeHResult(0x8002000A);
inline constexpr HRESULT DISP_E_MEMBERNOTFOUND = MakeHResult(0x80020003);
// Several storage codes repeat a Win32 number in the low 16 bits but carry another facility:
// STG_E_MEDIUMFULL is 0x80030070, while HRESULT_FROM_WIN32(ERROR_DISK_FULL) is 0x80070070. A test
// for one doesn't match the other.
inline constexpr HRESULT STG_E_INVALIDFUNCTION = MakeHResult(0x80030001);
inline constexpr HRESULT STG_E_ACCESSDENIED = MakeHResult(0x80030005);
inline constexpr HRESULT STG_E_INSUFFICIENTMEMORY = MakeHResult(0x80030008);
inline constexpr HRESULT STG_E_INVALIDPOINTER = MakeHResult(0x80030009);
inline constexpr HRESULT STG_E_WRITEFAULT = MakeHResult(0x8003001D);
inline constexpr HRESULT STG_E_READFAULT = MakeHResult(0x8003001E);
inline constexpr HRESULT STG_E_MEDIUMFULL = MakeHResult(0x80030070);
inline constexpr HRESULT STG_E_CANTSAVE = MakeHResult(0x80030103);

// Win32 error numbers.
enum : DWORD
{
    ERROR_SUCCESS = 0,
    ERROR_INVALID_FUNCTION = 1,
    ERROR_FILE_NOT_FOUND = 2,
    ERROR_PATH_NOT_FOUND = 3,
    ERROR_ACCESS_DENIED = 5,
    ERROR_INVALID_HANDLE = 6,
    ERROR_NOT_ENOUGH_MEMORY = 8,
    ERROR_INVALID_BLOCK = 9,
    ERROR_INVALID_ACCESS = 12,
    ERROR_INVALID_DATA = 13,
    ERROR_OUTOFMEMORY = 14,
    ERROR_WRITE_FAULT = 29,
    ERROR_READ_FAULT = 30,
    ERROR_HANDLE_DISK_FULL = 39,
    ERROR_FILE_EXISTS = 80,
    ERROR_INVALID_PARAMETER = 87,
    ERROR_DISK_FULL = 112,
    ERROR_INSUFFICIENT_BUFFER = 122,
    ERROR_INVALID_NAME = 123,
    ERROR_MOD_NOT_FOUND = 126,
    ERROR_PROC_NOT_FOUND = 127,
    ERROR_ALREADY_EXISTS = 183,
    ERROR_FILE_TOO_LARGE = 223,
    ERROR_MORE_DATA = 234,
    ERROR_NO_MORE_ITEMS = 259,
    ERROR_NOT_OWNER = 288,
    ERROR_TOO_MANY_POSTS = 298,
    ERROR_MESSAGE_NOT_FOUND = 317,
    ERROR_TIMEOUT = 1460,
    ERROR_DATATYPE_MISMATCH = 1629,
    ERROR_UNSUPPORTED_TYPE = 1630,
    ERROR_RESOURCE_DATA_NOT_FOUND = 1812,
};

// Zero stays S_OK, and a negative value is already an HRESULT and passes unchanged, so a second
// conversion does no harm. A positive number keeps its low 16 bits below facility 7: 2 becomes
// 0x80070002. As a function it evaluates its argument once, so GetLastError() can be passed
// directly.
constexpr HRESULT HRESULT_FROM_WIN32(LONG error)
{
    return error <= 0 ? error : MakeHResult((static_cast<uint32_t>(error) & 0xFFFF) | 0x80070000);
}

// Read it straight after the call that failed, before another call can replace the value.
DWORD GetLastError();
void SetLastError(DWORD error);
// The Win32 error number for an errno value; namedObject tells EEXIST of named objects (183) from that of files (80).
DWORD ErrorFromErrno(int error, bool namedObject = false);

// With this flag the Win32 contract changes the meaning of buffer: it is the address of a pointer,
// cast to LPWSTR, that receives the allocated text. The caller releases that text with LocalFree.
#define FORMAT_MESSAGE_ALLOCATE_BUFFER 0x100
#define FORMAT_MESSAGE_IGNORE_INSERTS 0x200
#define FORMAT_MESSAGE_FROM_SYSTEM 0x1000
#define FORMAT_MESSAGE_MAX_WIDTH_MASK 0xFF
DWORD FormatMessageW(DWORD flags, const void* source, DWORD message, DWORD language, LPWSTR buffer, DWORD size,
                     va_list* arguments);
HGLOBAL LocalFree(HGLOBAL memory);

// ------------------------------------------------------------------------------------------------------ formatter
// One formatter for every text: %s wide, %S and %hs narrow (in narrow formats the other way round), %d %u %x also with
// l 32-bit, %I64d and ll 64-bit, %f with '.', %p bare hexadecimal digits, null text "(null)".
std::wstring FormatText(const wchar_t* format, ...);
// The argument list can't be relied on after the call. A caller that needs it twice, say to
// measure and then to write, must make a va_copy first.
std::wstring FormatTextV(const wchar_t* format, va_list arguments);
std::string FormatNarrow(const char* format, ...);
// Bounded forms: longer text is cut and terminated; the result is the number of characters written.
int FormatBuffer(wchar_t* buffer, size_t size, const wchar_t* format, ...);
int FormatBufferV(wchar_t* buffer, size_t size, const wchar_t* format, va_list arguments);
// No size is passed, so nothing here can limit the output to the buffer; the caller must provide
// room for the longest possible result.
int wvsprintfW(wchar_t* buffer, const wchar_t* format, va_list arguments);

// ----------------------------------------------------------------------------------------------------------- text
#define CP_ACP 0
#define CP_THREAD_ACP 3
#define CP_UTF8 65001
#define LOCALE_USER_DEFAULT 0x0400
#define LOCALE_SYSTEM_DEFAULT 0x0800
#define LOCALE_IDEFAULTANSICODEPAGE 0x1004
// By the Win32 contract a length of -1 means null-terminated text, and the result then counts the
// terminator. An outLength of 0 writes nothing and returns the size needed, hence the usual pair
// of calls.
int MultiByteToWideChar(UINT codePage, DWORD flags, const char* text, int length, wchar_t* out, int outLength);
int WideCharToMultiByte(UINT codePage, DWORD flags, const wchar_t* text, int length, char* out, int outLength,
                        const char* defaultChar, BOOL* usedDefault);
// Whole-string forms of the same conversion.
std::wstring WideFromUtf8(std::string_view text);
// The view carries its length, so the text needs no terminator. Don't pass a null wchar_t pointer:
// building the view would already read through it.
std::string Utf8FromWide(std::wstring_view text);

int _wcsicmp(const wchar_t* a, const wchar_t* b);
int _wcsnicmp(const wchar_t* a, const wchar_t* b, size_t count);
// The copy comes from the C heap and belongs to the caller, who releases it with free.
wchar_t* _wcsdup(const wchar_t* text);
int _itow_s(int value, wchar_t* buffer, size_t size, int radix);
// Numbers in the C locale, whatever the process has set.
int64_t WideToInt64(const wchar_t* text, const wchar_t** end = nullptr, int radix = 10);
double WideToDouble(const wchar_t* text, const wchar_t** end = nullptr);
// The shortest decimal text that reads back equal.
std::wstring DoubleToWide(double value);

LCID GetThreadLocale();
BOOL SetThreadLocale(LCID locale);
LANGID GetSystemDefaultLangID();
LANGID GetUserDefaultLangID();
LANGID GetSystemDefaultUILanguage();
LANGID GetUserDefaultUILanguage();
int GetLocaleInfoW(LCID locale, DWORD type, LPWSTR buffer, int size);
BOOL FileTimeToSystemTime(const FILETIME* fileTime, SYSTEMTIME* systemTime);
int GetDateFormatW(LCID locale, DWORD flags, const SYSTEMTIME* time, LPCWSTR format, LPWSTR buffer, int size);
int GetTimeFormatW(LCID locale, DWORD flags, const SYSTEMTIME* time, LPCWSTR format, LPWSTR buffer, int size);

// ------------------------------------------------------------------------------------------------- paths and URLs
const wchar_t* PathFindFileNameW(const wchar_t* path);
std::wstring PathRemoveExtension(std::wstring_view path);
struct PathParts
{
    std::wstring drive, folder, title, extension; // the folder ends with its separator, the extension starts with '.'
};
PathParts SplitPath(std::wstring_view path);
int _wsplitpath_s(const wchar_t* path, wchar_t* drive, size_t driveSize, wchar_t* folder, size_t folderSize,
                  wchar_t* title, size_t titleSize, wchar_t* extension, size_t extensionSize);
int _wmakepath_s(wchar_t* path, size_t size, const wchar_t* drive, const wchar_t* folder, const wchar_t* title,
                 const wchar_t* extension);
std::wstring PathCanonicalize(std::wstring_view path);
BOOL PathIsUNCW(const wchar_t* path);
BOOL PathIsURLW(const wchar_t* text);
#define URLIS_FILEURL 3
BOOL UrlIsW(const wchar_t* url, int kind);
HRESULT UrlCreateFromPath(std::wstring_view path, std::wstring* url);
HRESULT UrlCanonicalize(std::wstring_view url, std::wstring* out);
HRESULT PathCreateFromUrl(std::wstring_view url, std::wstring* path);
uint32_t PlatformInetAddr(const char* text); // all ones for bad text

// ---------------------------------------------------------------------------------------------------------- files
#define INVALID_HANDLE_VALUE (reinterpret_cast<HANDLE>(static_cast<intptr_t>(-1)))
#define GENERIC_READ 0x80000000u
#define GENERIC_WRITE 0x40000000u
#define FILE_SHARE_READ 1
#define FILE_SHARE_WRITE 2
#define FILE_SHARE_DELETE 4
// These five are alternatives, not flags. CREATE_NEW fails if the file exists, CREATE_ALWAYS
// empties it, OPEN_EXISTING and TRUNCATE_EXISTING fail if it is missing, and OPEN_ALWAYS creates
// it when needed.
#define CREATE_NEW 1
#define CREATE_ALWAYS 2
#define OPEN_EXISTING 3
#define OPEN_ALWAYS 4
#define TRUNCATE_EXISTING 5
#define FILE_ATTRIBUTE_DIRECTORY 0x10
#define FILE_ATTRIBUTE_NORMAL 0x80
#define FILE_ATTRIBUTE_TEMPORARY 0x100
#define FILE_FLAG_DELETE_ON_CLOSE 0x04000000
#define FILE_FLAG_SEQUENTIAL_SCAN 0x08000000
#define FILE_FLAG_RANDOM_ACCESS 0x10000000
#define FILE_FLAG_WRITE_THROUGH 0x80000000u
// Every bit is set, the directory bit included, so compare with this value before testing
// FILE_ATTRIBUTE_DIRECTORY; otherwise a missing file looks like a folder.
#define INVALID_FILE_ATTRIBUTES 0xFFFFFFFFu
#define INVALID_SET_FILE_POINTER 0xFFFFFFFFu
#define FILE_BEGIN 0
#define FILE_CURRENT 1
#define FILE_END 2
// Failure is INVALID_HANDLE_VALUE, not null, unlike the functions that create events, mutexes and
// mappings. A null test alone would let a failed open through.
HANDLE CreateFileW(LPCWSTR path, DWORD access, DWORD share, void* security, DWORD disposition, DWORD flags,
                   HANDLE pattern);
// At the end of a file the call succeeds with *read set to 0, so a read loop must look at the
// count as well as the result.
BOOL ReadFile(HANDLE file, void* buffer, DWORD size, DWORD* read, void* overlapped);
BOOL WriteFile(HANDLE file, const void* buffer, DWORD size, DWORD* written, void* overlapped);
// Only the low half of the new position comes back. At 0x1FFFFFFFF that half equals
// INVALID_SET_FILE_POINTER although nothing failed, so GetLastError has to decide;
// SetFilePointerEx avoids the ambiguity.
DWORD SetFilePointer(HANDLE file, LONG low, LONG* high, DWORD method);
BOOL SetFilePointerEx(HANDLE file, LARGE_INTEGER distance, LARGE_INTEGER* position, DWORD method);
// The result is the low half only: a file of 4 GiB + 10 bytes returns 10, with 1 in *high.
DWORD GetFileSize(HANDLE file, DWORD* high);
BOOL GetFileSizeEx(HANDLE file, LARGE_INTEGER* size);
// The file is cut or extended at the current position, so set the pointer first.
BOOL SetEndOfFile(HANDLE file);
BOOL GetFileTime(HANDLE file, FILETIME* created, FILETIME* accessed, FILETIME* written);
DWORD GetFileAttributesW(LPCWSTR path);
BOOL PathIsDirectoryW(LPCWSTR path);
BOOL PathFileExistsW(LPCWSTR path);
std::wstring GetFullPathName(std::wstring_view path);
BOOL DeleteFileW(LPCWSTR path);
BOOL MoveFileExW(LPCWSTR from, LPCWSTR to, DWORD flags);
#define MOVEFILE_REPLACE_EXISTING 1
BOOL CreateDirectoryW(LPCWSTR path, void* security);
BOOL GetDiskFreeSpaceExW(LPCWSTR path, ULARGE_INTEGER* available, ULARGE_INTEGER* total, ULARGE_INTEGER* free);
#define DRIVE_UNKNOWN 0
#define DRIVE_NO_ROOT_DIR 1
#define DRIVE_REMOVABLE 2
#define DRIVE_FIXED 3
#define DRIVE_REMOTE 4
#define DRIVE_CDROM 5
UINT GetDriveTypeW(LPCWSTR root);
std::wstring GetTempFolder(); // with '/' at the end
// A new empty file in the folder; empty text and a last error when it can't be made.
std::wstring MakeTempFile(std::wstring_view folder, std::wstring_view prefix);
#define CSIDL_APPDATA 0x1A
HRESULT GetSpecialFolder(int csidl, std::wstring* path); // no separator at the end; a writer makes it if need be
// Do both texts name the same existing file (links and different spellings included)?
bool IsSameFile(LPCWSTR a, LPCWSTR b);

// -------------------------------------------------------------------------------------- waiting, threads, processes
#define INFINITE 0xFFFFFFFFu
#define WAIT_OBJECT_0 0u
#define WAIT_ABANDONED 0x80u
#define WAIT_TIMEOUT 258u
#define WAIT_FAILED 0xFFFFFFFFu
// The limit keeps the wait results apart: signalled objects give 0 to 63, abandoned mutexes 128 to
// 191, and a timeout 258.
#define MAXIMUM_WAIT_OBJECTS 64
#define QS_ALLINPUT 0x4FF
// The bytes only reserve room for the real lock. InitializeCriticalSection must run before the
// first use and DeleteCriticalSection after the last, and the struct must not be copied or moved
// in between.
struct CRITICAL_SECTION
{
    alignas(16) unsigned char storage[48];
};
void InitializeCriticalSection(CRITICAL_SECTION* section);
void EnterCriticalSection(CRITICAL_SECTION* section);
void LeaveCriticalSection(CRITICAL_SECTION* section);
void DeleteCriticalSection(CRITICAL_SECTION* section);

// A manual-reset event stays signalled until ResetEvent; the other kind lets one waiter through
// and resets itself. If the name already exists, the handle is still valid and the last error is
// ERROR_ALREADY_EXISTS.
HANDLE CreateEventW(void* security, BOOL manualReset, BOOL signalled, LPCWSTR name);
HANDLE OpenEventW(DWORD access, BOOL inherit, LPCWSTR name);
BOOL SetEvent(HANDLE event);
BOOL ResetEvent(HANDLE event);
HANDLE CreateMutexW(void* security, BOOL owned, LPCWSTR name);
BOOL ReleaseMutex(HANDLE mutex);
HANDLE CreateSemaphoreW(void* security, LONG initial, LONG maximum, LPCWSTR name);
BOOL ReleaseSemaphore(HANDLE semaphore, LONG count, LONG* previous);
DWORD WaitForSingleObject(HANDLE handle, DWORD milliseconds);
DWORD WaitForMultipleObjects(DWORD count, const HANDLE* handles, BOOL all, DWORD milliseconds);
// A result of WAIT_OBJECT_0 + count means that a message is waiting, not that a handle is
// signalled. The caller must then empty the queue before it waits again.
DWORD MsgWaitForMultipleObjects(DWORD count, const HANDLE* handles, BOOL all, DWORD milliseconds, DWORD mask);
BOOL CloseHandle(HANDLE handle);

struct MSG
{
    HWND hwnd;
    UINT message;
    WPARAM wParam;
    LPARAM lParam;
};
#define PM_REMOVE 1
BOOL PeekMessageW(MSG* message, HWND window, UINT first, UINT last, UINT remove);
BOOL TranslateMessage(const MSG* message);
LRESULT DispatchMessageW(const MSG* message);

// Returns 0 on failure. Otherwise the result is a thread handle that the caller owns and passes to
// CloseHandle.
uintptr_t _beginthreadex(void* security, unsigned stack, unsigned (*start)(void*), void* argument, unsigned flags,
                         unsigned* id);
BOOL GetExitCodeThread(HANDLE thread, DWORD* code);
// The thread gets no chance to clean up: locks it holds stay locked and its destructors don't run.
BOOL TerminateThread(HANDLE thread, DWORD code);
HANDLE GetCurrentProcess();
DWORD GetCurrentThreadId();
DWORD GetCurrentProcessId();
void SetThreadName(const char* name); // of the calling thread, 15 characters
#define TLS_OUT_OF_INDEXES 0xFFFFFFFFu
// Failure is TLS_OUT_OF_INDEXES, because 0 is a valid index. Each thread has its own value in the
// slot, and TlsFree doesn't release what those values point to.
DWORD TlsAlloc();
void* TlsGetValue(DWORD index);
BOOL TlsSetValue(DWORD index, void* value);
BOOL TlsFree(DWORD index);

inline LONG InterlockedIncrement(volatile LONG* value)
{
    return __atomic_add_fetch(value, 1, __ATOMIC_SEQ_CST);
}
// The new value comes back, so with a reference count exactly one thread sees 0, and that one may
// destroy the object. Reading the count separately afterwards would lose this guarantee.
inline LONG InterlockedDecrement(volatile LONG* value)
{
    return __atomic_sub_fetch(value, 1, __ATOMIC_SEQ_CST);
}
// The old value comes back.
inline LONG InterlockedCompareExchange(volatile LONG* target, LONG value, LONG comparand)
{
    // On a mismatch the builtin writes the value it found into comparand; on a match comparand
    // already equals it, so returning it gives the old value either way. With 5 in the target, (9,
    // 5) stores 9 and returns 5, while (9, 4) stores nothing and returns 5. The false asks for the
    // strong form: a spurious failure would return comparand and look like a successful swap.
    __atomic_compare_exchange_n(target, &comparand, value, false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
    return comparand;
}
// The swap took place exactly when the result equals the comparand passed in. Passing the same
// number for both, such as 0 and 0, is a way to read 64 bits atomically.
inline LONGLONG InterlockedCompareExchange64(volatile LONGLONG* target, LONGLONG value, LONGLONG comparand)
{
    __atomic_compare_exchange_n(target, &comparand, value, false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
    return comparand;
}

// The count wraps after about 49.7 days. Subtract unsigned and compare the difference: from
// 0xFFFFFFF0 to 0x10 gives 0x20, or 32 ms, whereas comparing the two times directly fails at the
// wrap.
DWORD GetTickCount();
BOOL QueryPerformanceCounter(LARGE_INTEGER* counter);
BOOL QueryPerformanceFrequency(LARGE_INTEGER* frequency);
void Sleep(DWORD milliseconds);

struct STARTUPINFOW
{
    DWORD cb;
};
struct PROCESS_INFORMATION
{
    HANDLE hProcess, hThread;
    DWORD dwProcessId, dwThreadId;
};
// The command line is a writable buffer by contract, so pass a copy rather than a literal. On
// success the caller owns both handles in the process structure and must close each of them.
BOOL CreateProcessW(LPCWSTR application, LPWSTR commandLine, void* processSecurity, void* threadSecurity, BOOL inherit,
                    DWORD flags, void* environment, LPCWSTR folder, STARTUPINFOW* startup,
                    PROCESS_INFORMATION* process);
BOOL GetExitCodeProcess(HANDLE process, DWORD* code);
LPCWSTR GetCommandLineW();
std::wstring GetWorkingFolder();

#define PAGE_READWRITE 4
#define FILE_MAP_WRITE 2
#define FILE_MAP_READ 4
#define FILE_MAP_ALL_ACCESS 0xF001F
// The size is split in two: 5 GiB is sizeHigh 1 and sizeLow 0x40000000. INVALID_HANDLE_VALUE as
// the file asks for shared memory without a file of its own; failure returns null.
HANDLE CreateFileMappingW(HANDLE file, void* security, DWORD protect, DWORD sizeHigh, DWORD sizeLow, LPCWSTR name);
HANDLE OpenFileMappingW(DWORD access, BOOL inherit, LPCWSTR name);
void* MapViewOfFile(HANDLE mapping, DWORD access, DWORD offsetHigh, DWORD offsetLow, SIZE_T size);
BOOL UnmapViewOfFile(const void* view);

void OutputDebugStringW(LPCWSTR text);
ATOM FindAtomW(LPCWSTR text);
ATOM AddAtomW(LPCWSTR text);
ATOM DeleteAtom(ATOM atom);

BOOL IsRectEmpty(const RECT* rect);
// Right and bottom lie outside a rectangle, so ones that only touch don't intersect. (0,0,10,10)
// and (5,5,20,20) give (5,5,10,10); without an overlap the result is FALSE and out is empty.
BOOL IntersectRect(RECT* out, const RECT* a, const RECT* b);

// --------------------------------------------------------------------------------------------- modules, resources
#define DLL_PROCESS_DETACH 0
#define DLL_PROCESS_ATTACH 1
#define DLL_THREAD_ATTACH 2
#define DLL_THREAD_DETACH 3
HMODULE LoadLibraryW(LPCWSTR name);
BOOL FreeLibrary(HMODULE module);
// The result has a placeholder signature and must be cast to the function's real type before the
// call. It is valid only while the module stays loaded.
FARPROC GetProcAddress(HMODULE module, LPCSTR name);
BOOL SetDllDirectoryW(LPCWSTR folder);
HMODULE GetModuleHandleW(LPCWSTR name);
std::wstring GetModuleFileName(HMODULE module);  // null: the executable
HMODULE GetModuleOfAddress(const void* address); // the loaded library that holds the address
HRSRC FindResourceW(HMODULE module, uint32_t id, LPCWSTR type);
// A type such as RT_STRING selects this overload. A literal 0 would fit both this one and the text
// form equally well and doesn't compile.
HRSRC FindResourceW(HMODULE module, uint32_t id, uint32_t type);
// The order is FindResourceW, LoadResource, LockResource, with SizeofResource giving the length in
// bytes. The data belongs to the module, so the caller doesn't free it.
HGLOBAL LoadResource(HMODULE module, HRSRC resource);
void* LockResource(HGLOBAL data);
DWORD SizeofResource(HMODULE module, HRSRC resource);
#define RT_STRING 6
DWORD GetFileVersionInfoSizeW(LPCWSTR path, DWORD* handle);
BOOL GetFileVersionInfoW(LPCWSTR path, DWORD handle, DWORD size, void* data);
// The value points into the block filled by GetFileVersionInfoW, so that block must outlive every
// use of it.
BOOL VerQueryValueW(const void* data, LPCWSTR name, void** value, UINT* size);

// --------------------------------------------------------------------------------------------------- system facts
struct OSVERSIONINFOEXW
{
    // The caller sets dwOSVersionInfoSize to the size of the struct before calling GetVersionExW.
    DWORD dwOSVersionInfoSize, dwMajorVersion, dwMinorVersion, dwBuildNumber, dwPlatformId;
    WCHAR szCSDVersion[128];
    WORD wServicePackMajor, wServicePackMinor, wSuiteMask;
    BYTE wProductType, wReserved;
};
struct SYSTEM_INFO
{
    WORD wProcessorArchitecture;
    DWORD dwPageSize, dwNumberOfProcessors;
};
BOOL GetVersionExW(OSVERSIONINFOEXW* version);
void GetSystemInfo(SYSTEM_INFO* info);
void GetNativeSystemInfo(SYSTEM_INFO* info);
BOOL IsWow64Process(HANDLE process, BOOL* result);
int GetSystemMetrics(int index);
#define SM_TABLETPC 86
#define SM_MEDIACENTER 87
#define SM_STARTER 88
#define SM_SERVERR2 89

// ------------------------------------------------------------------------------------------------------- registry
#define HKEY_CLASSES_ROOT (reinterpret_cast<HKEY>(static_cast<uintptr_t>(0x80000000u)))
// The predefined keys are plain numbers in pointer form and must not be dereferenced. Going
// through uintptr_t keeps the upper half zero on a 64-bit machine.
#define HKEY_CURRENT_USER (reinterpret_cast<HKEY>(static_cast<uintptr_t>(0x80000001u)))
#define HKEY_LOCAL_MACHINE (reinterpret_cast<HKEY>(static_cast<uintptr_t>(0x80000002u)))
#define REG_SZ 1
#define REG_EXPAND_SZ 2
#define REG_DWORD 4
#define REG_CREATED_NEW_KEY 1
#define REG_OPENED_EXISTING_KEY 2
#define KEY_QUERY_VALUE 1
#define KEY_SET_VALUE 2
#define KEY_CREATE_SUB_KEY 4
#define KEY_READ 0x20019
#define KEY_WRITE 0x20006
// The registry functions return the error number itself, with 0 for success. Test for
// ERROR_SUCCESS: SUCCEEDED would accept error 2 because it is positive, so convert with
// HRESULT_FROM_WIN32 first.
LONG RegOpenKeyExW(HKEY key, LPCWSTR name, DWORD options, DWORD access, HKEY* out);
LONG RegCreateKeyExW(HKEY key, LPCWSTR name, DWORD reserved, LPWSTR className, DWORD options, DWORD access,
                     void* security, HKEY* out, DWORD* disposition);
// The size goes in as the room in bytes, not characters, and comes back as the bytes used or
// needed; a buffer that is too small gives ERROR_MORE_DATA. Set it again before each call that
// reuses the variable.
LONG RegQueryValueExW(HKEY key, LPCWSTR name, DWORD* reserved, DWORD* type, BYTE* data, DWORD* size);
// The size is in bytes and, for REG_SZ, includes the terminator.
LONG RegSetValueExW(HKEY key, LPCWSTR name, DWORD reserved, DWORD type, const BYTE* data, DWORD size);
LONG RegDeleteTreeW(HKEY key, LPCWSTR name);
LONG RegDeleteValueW(HKEY key, LPCWSTR name);
LONG RegCloseKey(HKEY key);
LONG RegOpenCurrentUser(DWORD access, HKEY* out);
