// The thread's last error and the texts of result codes.
#include <windows.h>

#include <cerrno>
#include <cstdlib>
#include <iterator>

namespace
{
thread_local DWORD g_lastError = 0;

// The table is read both ways: ErrorFromErrno() searches by number, MessageText() by error. So
// EEXIST and EIO have two rows and both of their errors find a text, while ErrorFromErrno() gives
// the first.
struct ErrnoRow
{
    int number;
    DWORD error;
};
// The first row of an error number is the one its text comes from.
constexpr ErrnoRow ErrnoRows[] = {
    {ENOENT, ERROR_FILE_NOT_FOUND},    {ENOTDIR, ERROR_PATH_NOT_FOUND},
    {ELOOP, ERROR_PATH_NOT_FOUND},     {ENAMETOOLONG, ERROR_INVALID_NAME},
    {EACCES, ERROR_ACCESS_DENIED},     {EPERM, ERROR_ACCESS_DENIED},
    {EISDIR, ERROR_ACCESS_DENIED},     {EBADF, ERROR_ACCESS_DENIED},
    {EROFS, ERROR_ACCESS_DENIED},      {ETXTBSY, ERROR_ACCESS_DENIED},
    {ENOMEM, ERROR_NOT_ENOUGH_MEMORY}, {ENOSPC, ERROR_HANDLE_DISK_FULL},
    {EDQUOT, ERROR_HANDLE_DISK_FULL},  {EEXIST, ERROR_FILE_EXISTS},
    {EEXIST, ERROR_ALREADY_EXISTS},    {ETIMEDOUT, ERROR_TIMEOUT},
    {EINVAL, ERROR_INVALID_PARAMETER}, {EFBIG, ERROR_FILE_TOO_LARGE},
    {EIO, ERROR_READ_FAULT},           {EIO, ERROR_WRITE_FAULT},
};

struct TextRow
{
    HRESULT code;
    const wchar_t* text;
};
constexpr TextRow TextRows[] = {
    {E_FAIL, L"Unspecified error"},
    {E_NOTIMPL, L"Not implemented"},
    {E_NOINTERFACE, L"No such interface supported"},
    {E_POINTER, L"Invalid pointer"},
    {E_UNEXPECTED, L"Catastrophic failure"},
    {E_INVALIDARG, L"The parameter is incorrect."},
    {E_ACCESSDENIED, L"Access is denied."},
    {E_OUTOFMEMORY, L"Not enough storage is available to complete this operation."},
    {HRESULT_FROM_WIN32(ERROR_INVALID_DATA), L"The data is invalid."},
};

// Takes a plain error as well as an HRESULT. 2 becomes 0x80070002, finds no row in TextRows, and
// its low half then leads to ENOENT and the C library's text for it. A code found in neither table
// gives an empty text.
std::wstring MessageText(DWORD message)
{
    // The signed cast keeps a finished HRESULT such as 0x80070005 as it is, because the macro
    // leaves zero and negative values alone.
    const HRESULT code = HRESULT_FROM_WIN32(static_cast<LONG>(message));
    for (const TextRow& row : TextRows)
        if (row.code == code)
            return row.text;
    if ((static_cast<DWORD>(code) & 0xFFFF0000) == 0x80070000)
        for (const ErrnoRow& row : ErrnoRows)
            if (row.error == (static_cast<DWORD>(code) & 0xFFFF))
                return WideFromUtf8(strerrordesc_np(row.number));
    return {};
}
} // namespace

DWORD GetLastError()
{
    return g_lastError;
}

void SetLastError(DWORD error)
{
    g_lastError = error;
}

DWORD ErrorFromErrno(int error, bool namedObject)
{
    // The table alone would give ERROR_FILE_EXISTS, its first row for EEXIST.
    if (error == EEXIST && namedObject)
        return ERROR_ALREADY_EXISTS;
    for (const ErrnoRow& row : ErrnoRows)
        if (row.number == error)
            return row.error;
    // An unknown number must still read as a failure, so ERROR_SUCCESS is kept for zero.
    return error == 0 ? ERROR_SUCCESS : ERROR_INVALID_FUNCTION;
}

DWORD FormatMessageW(DWORD flags, const void* source, DWORD message, DWORD language, LPWSTR buffer, DWORD size,
                     va_list* arguments)
{
    // With this flag the buffer argument is really the address of a pointer, which receives the
    // new text. It is set to null first, so a failure further down leaves nothing to free.
    const bool allocate = flags & FORMAT_MESSAGE_ALLOCATE_BUFFER;
    if (!buffer || !(flags & FORMAT_MESSAGE_FROM_SYSTEM))
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    if (allocate)
        *reinterpret_cast<LPWSTR*>(buffer) = nullptr;
    std::wstring text = MessageText(message);
    if (text.empty())
    {
        SetLastError(ERROR_MESSAGE_NOT_FOUND);
        return 0;
    }
    if ((flags & FORMAT_MESSAGE_MAX_WIDTH_MASK) != FORMAT_MESSAGE_MAX_WIDTH_MASK)
        text += L"\r\n";
    if (allocate)
    {
        buffer = *reinterpret_cast<LPWSTR*>(buffer) = _wcsdup(text.c_str());
        if (!buffer)
        {
            SetLastError(ERROR_NOT_ENOUGH_MEMORY);
            return 0;
        }
    }
    else if (text.size() >= size)
    {
        // Equal sizes fail too, because the terminator needs a place: a text of 5 characters needs
        // a size of 6.
        SetLastError(ERROR_INSUFFICIENT_BUFFER);
        return 0;
    }
    else
        text.copy(buffer, text.size() + 1), buffer[text.size()] = 0;
    return static_cast<DWORD>(text.size());
}

HGLOBAL LocalFree(HGLOBAL memory)
{
    // Releases the text that FormatMessageW() allocated; null is allowed, and the null result
    // means success.
    free(memory);
    return nullptr;
}
