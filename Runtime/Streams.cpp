/*
 * Opens streams on local files and other URIs, and wraps streams for callers that want plain
 * results. CreateStreamForUri sends local files to CLocalFileSystemStream::Create and leaves the
 * rest to a URI access factory. The file stream translates the mode bits once, in Open, but keeps
 * them because Stat and Clone need them again. CStream works on any IStream and leaves the outcome
 * of its seeks, reads and writes in m_hrLast; its MoveData shifts the tail of a stream in place,
 * built on MoveBlock.
 */
#include "Runtime/Streams.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMFUri.h"

#include <KavoServices.h>

#include <algorithm>
#include <vector>

namespace
{
constexpr DWORD FILE_FLAG_OPEN_REPARSE_POINT = 0x00200000;

struct StorageErrorRow
{
    DWORD error;
    HRESULT hr;
};
constexpr StorageErrorRow StorageErrors[] = {
    {ERROR_INVALID_FUNCTION, STG_E_INVALIDFUNCTION},
    {ERROR_ACCESS_DENIED, STG_E_ACCESSDENIED},
    {ERROR_INVALID_ACCESS, STG_E_ACCESSDENIED},
    {ERROR_NOT_ENOUGH_MEMORY, STG_E_INSUFFICIENTMEMORY},
    {ERROR_OUTOFMEMORY, STG_E_INSUFFICIENTMEMORY},
    {ERROR_WRITE_FAULT, STG_E_WRITEFAULT},
    {88, STG_E_WRITEFAULT}, // network write fault
    {ERROR_READ_FAULT, STG_E_READFAULT},
    {ERROR_HANDLE_DISK_FULL, STG_E_MEDIUMFULL},
};
// This has to be called right after the failed call, before another one changes the last error. A
// code outside the table gives the caller's own fallback.
HRESULT LastStorageError(HRESULT otherwise)
{
    const DWORD error = GetLastError();
    for (const StorageErrorRow& row : StorageErrors)
        if (row.error == error)
            return row.hr;
    return otherwise;
}

struct ModeRow
{
    DWORD mode, flag;
};
constexpr ModeRow AccessFlags[] = {{KMStreamRead, GENERIC_READ}, {KMStreamWrite, GENERIC_WRITE}};
constexpr ModeRow ShareFlags[] = {{KMStreamShareRead, FILE_SHARE_READ},
                                  {KMStreamShareWrite, FILE_SHARE_WRITE},
                                  {KMStreamShareDelete, FILE_SHARE_DELETE}};
constexpr ModeRow FileFlags[] = {{KMStreamDeleteOnClose, FILE_FLAG_DELETE_ON_CLOSE},
                                 {KMStreamTemporary, FILE_ATTRIBUTE_TEMPORARY},
                                 {KMStreamWriteThrough, FILE_FLAG_WRITE_THROUGH},
                                 {KMStreamOpenReparsePoint, FILE_FLAG_OPEN_REPARSE_POINT}};
// Bits without a row in the given table are ignored, so the same mode can be run through the
// access, share and file tables in turn.
template <size_t Count> DWORD Flags(DWORD mode, const ModeRow (&rows)[Count])
{
    DWORD flags = 0;
    for (const ModeRow& row : rows)
        if (mode & row.mode)
            flags |= row.flag;
    return flags;
}

bool HasAccess(DWORD mode)
{
    return mode & (KMStreamRead | KMStreamWrite);
}

LARGE_INTEGER Large(LONGLONG value)
{
    LARGE_INTEGER large{};
    large.QuadPart = value;
    return large;
}
} // namespace

// ----------------------------------------------------------------------------------------------------- local files
HRESULT CLocalFileSystemStream::FinalConstruct()
{
    // With the free-threaded marshaler, threads in other apartments of the process use the object
    // directly instead of through a proxy.
    return CoCreateFreeThreadedMarshaler(GetUnknown(), &m_pMarshaler);
}

HRESULT CLocalFileSystemStream::Create(const wchar_t* path, DWORD mode, IStream** ppStream)
try
{
    if (IsEmptyString(path) || !HasAccess(mode))
        return E_INVALIDARG;
    if (!ppStream)
        return E_POINTER;
    *ppStream = nullptr;
    CComPtr<CComObject<CLocalFileSystemStream>> pStream;
    HRESULT hr = CComUtils::CreateComObject<CLocalFileSystemStream>(&pStream);
    if (SUCCEEDED(hr))
        hr = pStream->Open(path, mode);
    // The caller gets the object only once its file is open; after a failure the smart pointer
    // releases it and the result stays null.
    if (SUCCEEDED(hr))
        *ppStream = pStream.Detach();
    return hr;
}
KM_END_METHOD

HRESULT CLocalFileSystemStream::Open(const wchar_t* path, DWORD mode)
{
    // The full path is kept because Clone opens the file by it again, and by then the current
    // directory may have changed. If no full path can be had, the given one has to do.
    m_strPath = GetFullPathName(path);
    if (m_strPath.empty())
        m_strPath = path;
    m_mode = mode;
    // KMStreamCreate empties a file that exists already; without it, a missing file is an error.
    m_hFile = CreateFileW(m_strPath.c_str(), Flags(mode, AccessFlags), Flags(mode, ShareFlags), nullptr,
                          mode & KMStreamCreate ? CREATE_ALWAYS : OPEN_EXISTING,
                          Flags(mode, FileFlags) | FILE_ATTRIBUTE_NORMAL |
                              (mode & KMStreamSequential ? FILE_FLAG_SEQUENTIAL_SCAN : FILE_FLAG_RANDOM_ACCESS),
                          nullptr);
    return m_hFile == INVALID_HANDLE_VALUE ? LastStorageError(E_FAIL) : S_OK;
}

HRESULT CLocalFileSystemStream::Read(void* buffer, ULONG size, ULONG* read)
{
    ULONG done = 0;
    // The count is cleared before anything can fail, so a failed read reports zero bytes.
    if (read)
        *read = 0;
    if (!buffer)
        return STG_E_INVALIDPOINTER;
    if (!ReadFile(m_hFile, buffer, size, &done, nullptr))
        return LastStorageError(STG_E_ACCESSDENIED);
    if (read)
        *read = done;
    // With 40 bytes left, a request for 100 gives 40 and S_FALSE, which still passes SUCCEEDED.
    // Callers have to look at the count.
    return done == size ? S_OK : S_FALSE;
}

HRESULT CLocalFileSystemStream::Write(const void* buffer, ULONG size, ULONG* written)
{
    ULONG done = 0;
    if (written)
        *written = 0;
    if (!buffer)
        return STG_E_INVALIDPOINTER;
    if (!WriteFile(m_hFile, buffer, size, &done, nullptr))
        return LastStorageError(STG_E_CANTSAVE);
    if (written)
        *written = done;
    return done == size ? S_OK : S_FALSE;
}

HRESULT CLocalFileSystemStream::Seek(LARGE_INTEGER move, DWORD origin, ULARGE_INTEGER* position)
{
    // Seek hands its origin on unconverted, which works only while both sets of constants agree.
    static_assert(STREAM_SEEK_SET == FILE_BEGIN && STREAM_SEEK_CUR == FILE_CURRENT && STREAM_SEEK_END == FILE_END);
    LARGE_INTEGER reached{};
    if (origin > STREAM_SEEK_END || !SetFilePointerEx(m_hFile, move, &reached, origin))
        return STG_E_INVALIDFUNCTION;
    if (position)
        position->QuadPart = static_cast<ULONGLONG>(reached.QuadPart);
    return S_OK;
}

HRESULT CLocalFileSystemStream::SetSize(ULARGE_INTEGER size)
{
    const LARGE_INTEGER end = Large(static_cast<LONGLONG>(size.QuadPart));
    LARGE_INTEGER position{}, reached{};
    // The file is cut or extended at its current position, so the position has to move to the new
    // end and back. It's read first because callers of SetSize expect it unchanged.
    if (!SetFilePointerEx(m_hFile, {}, &position, FILE_CURRENT))
        return E_FAIL;
    HRESULT hr = S_OK;
    if (!SetFilePointerEx(m_hFile, end, &reached, FILE_BEGIN) || reached.QuadPart != end.QuadPart)
        hr = STG_E_MEDIUMFULL;
    else if (!SetEndOfFile(m_hFile))
        hr = STG_E_INVALIDFUNCTION;
    // The position is restored after a failure too, but an error here is reported only if nothing
    // failed before, so that the first cause survives.
    if (!SetFilePointerEx(m_hFile, position, nullptr, FILE_BEGIN) && SUCCEEDED(hr))
        hr = E_UNEXPECTED;
    return hr;
}

HRESULT CopyStreamTo(IStream* source, IStream* target, ULARGE_INTEGER size, ULARGE_INTEGER* read,
                     ULARGE_INTEGER* written)
{
    ULONGLONG totalRead = 0, totalWritten = 0;
    HRESULT hr = S_OK;
    if (!target)
        hr = E_POINTER;
    while (SUCCEEDED(hr) && totalRead < size.QuadPart)
    {
        BYTE buffer[16384];
        // A copy of 40000 bytes takes pieces of 16384, 16384 and 7232. A size beyond the end of
        // the source copies all that is left.
        const auto wanted = static_cast<ULONG>(std::min<ULONGLONG>(size.QuadPart - totalRead, sizeof buffer));
        ULONG pieceRead = 0, pieceWritten = 0;
        hr = source->Read(buffer, wanted, &pieceRead);
        totalRead += pieceRead;
        // The write is judged by its count instead of its result: whatever wasn't written makes
        // the totals differ, and that ends the copy as a full medium.
        if (SUCCEEDED(hr) && pieceRead)
            target->Write(buffer, pieceRead, &pieceWritten);
        totalWritten += pieceWritten;
        if (totalRead != totalWritten)
            hr = STG_E_MEDIUMFULL;
        else if (pieceRead < wanted)
            break;
    }
    // The totals are reported after a failure as well, so the caller knows how far the copy came.
    if (read)
        read->QuadPart = totalRead;
    if (written)
        written->QuadPart = totalWritten;
    // A short read at the end of the source may have left S_FALSE, which counts as a complete copy
    // here.
    return FAILED(hr) ? hr : S_OK;
}

HRESULT CLocalFileSystemStream::CopyTo(IStream* target, ULARGE_INTEGER size, ULARGE_INTEGER* read,
                                       ULARGE_INTEGER* written)
{
    return CopyStreamTo(this, target, size, read, written);
}

HRESULT CLocalFileSystemStream::Commit(DWORD)
{
    return E_NOTIMPL;
}
HRESULT CLocalFileSystemStream::Revert()
{
    return E_NOTIMPL;
}
HRESULT CLocalFileSystemStream::LockRegion(ULARGE_INTEGER, ULARGE_INTEGER, DWORD)
{
    return STG_E_INVALIDFUNCTION;
}
HRESULT CLocalFileSystemStream::UnlockRegion(ULARGE_INTEGER, ULARGE_INTEGER, DWORD)
{
    return STG_E_INVALIDFUNCTION;
}

HRESULT CLocalFileSystemStream::Stat(STATSTG* stat, DWORD flags)
{
    if (!stat)
        return STG_E_INVALIDPOINTER;
    *stat = {};
    stat->type = STGTY_STREAM;
    // Create refuses a mode with neither access, so what isn't written is read.
    const bool read = m_mode & KMStreamRead, write = m_mode & KMStreamWrite;
    const bool othersRead = m_mode & KMStreamShareRead, othersWrite = m_mode & KMStreamShareWrite;
    stat->grfMode = read && write ? STGM_READWRITE : write ? STGM_WRITE : STGM_READ;
    // Sharing is told the other way round here: the mode says what others may do, the STGM flags
    // what they are denied. Sharing only reads becomes STGM_SHARE_DENY_WRITE.
    stat->grfMode |= othersRead && othersWrite ? STGM_SHARE_DENY_NONE
                     : othersRead              ? STGM_SHARE_DENY_WRITE
                     : othersWrite             ? STGM_SHARE_DENY_READ
                                               : STGM_SHARE_EXCLUSIVE;
    if (m_mode & KMStreamCreate)
        stat->grfMode |= STGM_CREATE;
    // The name is allocated for the caller, who frees it with CoTaskMemFree. With STATFLAG_NONAME
    // it stays null.
    if (!(flags & STATFLAG_NONAME))
    {
        const size_t bytes = (m_strPath.size() + 1) * sizeof(wchar_t);
        stat->pwcsName = static_cast<LPOLESTR>(CoTaskMemAlloc(bytes));
        if (!stat->pwcsName)
            return STG_E_INSUFFICIENTMEMORY;
        std::memcpy(stat->pwcsName, m_strPath.c_str(), bytes);
    }
    LARGE_INTEGER size{};
    if (!GetFileSizeEx(m_hFile, &size) || !GetFileTime(m_hFile, &stat->ctime, &stat->atime, &stat->mtime))
    {
        // A caller doesn't free the name after a failure, so it has to go here.
        CoTaskMemFree(std::exchange(stat->pwcsName, nullptr));
        return STG_E_ACCESSDENIED;
    }
    stat->cbSize.QuadPart = static_cast<ULONGLONG>(size.QuadPart);
    return S_OK;
}

HRESULT CLocalFileSystemStream::Clone(IStream** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    ULARGE_INTEGER position{};
    CComPtr<IStream> pClone;
    // A move by zero from the current position only reads that position.
    HRESULT hr = Seek({}, STREAM_SEEK_CUR, &position);
    // The clone opens the file anew and so has a position of its own. The create bit must go, or
    // opening the clone would empty the file.
    if (SUCCEEDED(hr))
        hr = Create(m_strPath.c_str(), m_mode & ~static_cast<DWORD>(KMStreamCreate), &pClone);
    if (SUCCEEDED(hr))
        hr = pClone->Seek(Large(static_cast<LONGLONG>(position.QuadPart)), STREAM_SEEK_SET, nullptr);
    if (SUCCEEDED(hr))
        *out = pClone.Detach();
    return hr;
}

// ------------------------------------------------------------------------------------------------------------ URIs
HRESULT CreateStreamForUri(const wchar_t* uri, DWORD mode, IStream** ppStream, IUnknown* pFactorySupplier,
                           IUnknown** ppFactory)
try
{
    if (ppFactory)
        *ppFactory = nullptr;
    if (!ppStream)
        return E_POINTER;
    *ppStream = nullptr;
    if (IsEmptyString(uri) || !HasAccess(mode))
        return E_INVALIDARG;

    // What can't be parsed may still mean something to URI access.
    if (const auto parsed = CKMFUri::Create(uri); parsed && parsed->m_bLocalFile && !parsed->m_strLocalPath.empty())
        return CLocalFileSystemStream::Create(parsed->m_strLocalPath.c_str(), mode, ppStream);

    // A supplier that is null or doesn't offer the factory's interface leads to a new factory.
    CComQIPtr<IKMDSUriAccessFactory> pFactory(pFactorySupplier);
    HRESULT hr = pFactory ? S_OK : pFactory.CoCreateInstance(CLSID_KMDSUriAccessFactory);
    if (FAILED(hr))
        return hr;
    // The factory is handed out before the URI is opened, so the caller has it even if opening
    // fails. For a local file it stays null.
    if (ppFactory)
        *ppFactory = CComPtr<IUnknown>(pFactory).Detach();

    CComVariant accessor;
    hr = pFactory->OpenUriAs(CComBSTR(uri), CComBSTR(KMDS_ACCESSOR_CREATE_STREAM), &accessor);
    if (FAILED(hr))
        return hr;
    // Only read and write go on to URI access, for the access and for sharing; the other mode bits
    // have no effect on this path.
    const LONG access =
        (mode & KMStreamRead ? StreamAccessModeRead : 0) | (mode & KMStreamWrite ? StreamAccessModeWrite : 0);
    const LONG share =
        (mode & KMStreamShareRead ? StreamShareModeRead : 0) | (mode & KMStreamShareWrite ? StreamShareModeWrite : 0);
    CComPtr<IKMDSCreateStream> pCreateStream;
    // Writing needs the accessor's IKMDSCreateStream. For reading alone IKMDSCreateStream2 is
    // asked for and then used through the same pointer.
    if (mode & KMStreamWrite)
        hr = CComUtils::CopyVariantToComPointer(&accessor, &pCreateStream);
    else
    {
        CComPtr<IKMDSCreateStream2> pReader;
        hr = CComUtils::CopyVariantToComPointer(&accessor, &pReader);
        pCreateStream = pReader.p;
    }
    return SUCCEEDED(hr) ? pCreateStream->CreateStreamEx(access, share, ppStream) : hr;
}
KM_END_METHOD

// --------------------------------------------------------------------------------------------------------- wrapper
bool CStream::Seek(LONGLONG offset)
{
    m_hrLast = m_pStream ? m_pStream->Seek(Large(offset), STREAM_SEEK_SET, nullptr) : E_POINTER;
    return SUCCEEDED(m_hrLast);
}

bool CStream::SetSize(LONGLONG size)
{
    ULARGE_INTEGER value{};
    value.QuadPart = static_cast<ULONGLONG>(size);
    m_hrLast = m_pStream ? m_pStream->SetSize(value) : E_POINTER;
    return SUCCEEDED(m_hrLast);
}

LONGLONG CStream::Write(const void* buffer, LONGLONG size)
{
    m_hrLast = E_POINTER;
    if (!m_pStream || size <= 0)
        return -1;
    const auto* bytes = static_cast<const BYTE*>(buffer);
    LONGLONG total = 0;
    while (total < size)
    {
        ULONG written = 0;
        // A single write takes its size as a ULONG, so larger blocks go in pieces of at most
        // 0xFFFFFFFF bytes.
        m_hrLast =
            m_pStream->Write(bytes + total, static_cast<ULONG>(std::min<LONGLONG>(size - total, 0xFFFFFFFF)), &written);
        if (FAILED(m_hrLast))
            return -1;
        // A write that succeeds without taking anything would repeat forever. The caller sees the
        // stop as a total below size.
        if (written == 0)
            break;
        total += written;
    }
    return total;
}

bool CStream::GetSize(LONGLONG* size)
{
    STATSTG stat{};
    // STATFLAG_NONAME spares an allocated name that would have to be freed. m_hrLast isn't
    // touched, so MoveData sets it itself when this fails.
    if (!m_pStream || FAILED(m_pStream->Stat(&stat, STATFLAG_NONAME)))
        return false;
    *size = static_cast<LONGLONG>(stat.cbSize.QuadPart);
    return true;
}

// All bytes, or the move has failed.
bool CStream::MoveBlock(LONGLONG from, LONGLONG to, void* buffer, ULONG size)
{
    if (!Seek(from))
        return false;
    for (ULONG total = 0, read = 0; total < size; total += read)
    {
        // A stream may give less than asked, so reading goes on behind what has come. Success with
        // no bytes would loop forever and counts as a read fault.
        m_hrLast = m_pStream->Read(static_cast<BYTE*>(buffer) + total, size - total, &read);
        if (SUCCEEDED(m_hrLast) && read == 0)
            m_hrLast = STG_E_READFAULT;
        if (FAILED(m_hrLast))
            return false;
    }
    // Reading and writing share one position, so the target can be sought only after the whole
    // block is in the buffer.
    if (!Seek(to))
        return false;
    const LONGLONG written = Write(buffer, size);
    // A negative result means that Write failed and has left its reason in m_hrLast; only a short
    // count needs one here.
    if (written >= 0 && written < size)
        m_hrLast = STG_E_MEDIUMFULL;
    return written == size;
}

// Moves everything from one offset to the end of the stream so that it begins at the other, and
// changes the size by the same distance. A failure on the way leaves the stream partly moved.
bool CStream::MoveData(LONGLONG from, LONGLONG to)
{
    LONGLONG size = 0;
    if (from < 0 || to < 0 || !GetSize(&size) || from > size)
    {
        m_hrLast = E_INVALIDARG;
        return false;
    }
    if (to == from)
        return true;
    // There are no bytes behind the end to move, so only the size changes: cut for a smaller
    // target, extended for a larger one.
    if (from == size)
        return SetSize(to);

    std::vector<BYTE> buffer;
    try
    {
        // At most 256 KiB are held at once, and less when the tail is shorter. The tail isn't
        // empty here, so neither is the buffer.
        buffer.resize(static_cast<size_t>(std::min<LONGLONG>(size - from, 256 * 1024)));
    }
    catch (const std::bad_alloc&)
    {
        m_hrLast = E_OUTOFMEMORY;
        return false;
    }
    const auto piece = [&](LONGLONG remaining) {
        return static_cast<ULONG>(std::min<LONGLONG>(remaining, static_cast<LONGLONG>(buffer.size())));
    };
    const LONGLONG shift = to - from;
    if (shift < 0)
    {
        // Towards the front, blocks go in ascending order, as each target lies before bytes not
        // yet read. With size 1000, from 300 and to 100, the 700 bytes land at 100 and the stream
        // is cut to 800 afterwards; cutting first would lose the last 200.
        for (LONGLONG at = from; at < size; at += piece(size - at))
            if (!MoveBlock(at, at + shift, buffer.data(), piece(size - at)))
                return false;
        return SetSize(size + shift);
    }
    // From the end, so that nothing is overwritten before it was read.
    if (size > INT64_MAX - shift)
    {
        m_hrLast = E_INVALIDARG;
        return false;
    }
    // The stream grows before anything moves, so if growing fails, no byte has been moved yet.
    if (!SetSize(size + shift))
        return false;
    for (LONGLONG end = size; end > from;)
    {
        // With 600 KiB moved from 0 to 100 KiB, the blocks start at 344, 88 and 0 KiB and go to
        // 444, 188 and 100 KiB. The last one has only 88 KiB, since count never reaches below
        // from.
        const ULONG count = piece(end - from);
        end -= count;
        if (!MoveBlock(end, end + shift, buffer.data(), count))
            return false;
    }
    return true;
}
