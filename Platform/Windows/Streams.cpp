// Streams over memory and files.
#include "OpenFile.h"
#include "Paths.h"
#include "UnfinishedFiles.h"
#include "StorageStream.h"

#include <atlcom.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace
{
// What an HGLOBAL from GlobalAlloc points to. The mutex belongs to the block, not to the storage,
// because several streams can be created separately over the same handle.
struct GlobalBlock
{
    std::mutex mutex;
    std::vector<BYTE> bytes;
};

// Streams over a GlobalBlock. If the storage doesn't own the block, the caller must keep the
// handle alive until the last stream and clone are gone, and free it afterwards.
class MemoryStorage final : public Storage
{
public:
    MemoryStorage(GlobalBlock* block, bool isOwner) : m_block(block), m_isOwner(isOwner) {}
    ~MemoryStorage() override
    {
        if (m_isOwner)
            delete m_block;
    }
    HRESULT Read(ULONGLONG offset, void* buffer, ULONG size, ULONG* read) override
    {
        const std::lock_guard lock(m_block->mutex);
        // The count is limited to what lies behind the offset: of 10 bytes, reading 5 at offset 8
        // gives 2, and at offset 20 gives 0. Reading at or past the end succeeds with a count of
        // 0.
        const auto& bytes = m_block->bytes;
        *read = static_cast<ULONG>(std::min<ULONGLONG>(size, bytes.size() - std::min<ULONGLONG>(offset, bytes.size())));
        if (*read > 0)
            memcpy(buffer, bytes.data() + offset, *read);
        return S_OK;
    }
    HRESULT Write(ULONGLONG offset, const void* buffer, ULONG size, ULONG* written) override
    {
        const std::lock_guard lock(m_block->mutex);
        auto& bytes = m_block->bytes;
        // Subtracting on this side avoids an overflow of offset + size, so the sum below can be
        // trusted to fit.
        if (offset > bytes.max_size() - size)
            return STG_E_MEDIUMFULL;
        // Writing past the end fills the gap with zeros: 4 bytes at offset 10 of a 6-byte block
        // make it 14 long, with bytes 6 to 9 zero. An empty write doesn't grow the block.
        if (size > 0 && bytes.size() < offset + size)
            bytes.resize(offset + size);
        if (size > 0)
            memcpy(bytes.data() + offset, buffer, size);
        *written = size;
        return S_OK;
    }
    HRESULT Resize(ULONGLONG size) override
    {
        const std::lock_guard lock(m_block->mutex);
        if (size > m_block->bytes.max_size())
            return STG_E_MEDIUMFULL;
        m_block->bytes.resize(size);
        return S_OK;
    }
    HRESULT Describe(STATSTG* stat) override
    {
        const std::lock_guard lock(m_block->mutex);
        stat->cbSize.QuadPart = m_block->bytes.size();
        stat->grfMode = STGM_READWRITE;
        return S_OK;
    }

private:
    GlobalBlock* m_block;
    const bool m_isOwner;
};

// Streams over an open file. Reads and writes name their offset and leave the descriptor's own
// position alone, so clones sharing the descriptor don't disturb each other.
class FileStorage final : public Storage
{
public:
    FileStorage(int file, std::wstring path, DWORD mode) : m_file(file), m_path(std::move(path)), m_mode(mode) {}
    HRESULT Read(ULONGLONG offset, void* buffer, ULONG size, ULONG* read) override
    {
        const HRESULT hr = Transfer(size, read, [&](ULONG done, size_t count) {
            return pread(m_file, static_cast<char*>(buffer) + done, count, static_cast<off_t>(offset + done));
        });
        if (FAILED(hr))
            m_file.NoteRefusedBytes(); // a target that is read back
        return hr;
    }
    HRESULT Write(ULONGLONG offset, const void* buffer, ULONG size, ULONG* written) override
    {
        const HRESULT hr = Transfer(size, written, [&](ULONG done, size_t count) {
            return pwrite(m_file, static_cast<const char*>(buffer) + done, count, static_cast<off_t>(offset + done));
        });
        if (FAILED(hr))
            m_file.NoteRefusedBytes();
        return hr;
    }
    HRESULT Resize(ULONGLONG size) override { return Result(ftruncate(m_file, static_cast<off_t>(size)) == 0); }
    HRESULT Describe(STATSTG* stat) override
    {
        struct stat info;
        if (fstat(m_file, &info) != 0)
            return Result(false);
        stat->cbSize.QuadPart = static_cast<ULONGLONG>(info.st_size);
        stat->grfMode = m_mode;
        return S_OK;
    }
    std::wstring Name() const override { return m_path; }
    HRESULT GetIdentity(FileIdentity* identity) const override
    {
        struct stat info;
        if (fstat(m_file, &info) != 0)
            return Result(false);
        // Only a regular file gets an identity. It is made of device, inode, size and the time of
        // the last status change in nanoseconds, so a changed file can be told from its earlier
        // state.
        if (!S_ISREG(info.st_mode))
            return E_NOTIMPL;
        *identity = {info.st_dev, info.st_ino, static_cast<ULONGLONG>(info.st_size),
                     info.st_ctim.tv_sec * 1'000'000'000LL + info.st_ctim.tv_nsec};
        return S_OK;
    }

private:
    // Reads errno, so it must follow the failed call directly.
    static HRESULT Result(bool success)
    {
        return success ? S_OK : HRESULT_FROM_WIN32(static_cast<LONG>(ErrorFromErrno(errno)));
    }
    // Repeats the step until all bytes are moved, as the system may move fewer than asked: for 100
    // bytes it may return 60, and the next step asks for 40 at an offset 60 further on. After an
    // error, total still holds what was moved before it.
    template <class Step> static HRESULT Transfer(ULONG size, ULONG* total, const Step& step)
    {
        *total = 0;
        while (*total < size)
        {
            const ssize_t count = step(*total, std::min<size_t>(size - *total, INT_MAX));
            if (count < 0 && errno == EINTR)
                continue;
            if (count < 0)
                return Result(false);
            // The end of the file: the transfer succeeds with a smaller total.
            if (count == 0)
                break;
            *total += static_cast<ULONG>(count);
        }
        return S_OK;
    }

    const OpenFile m_file;
    const std::wstring m_path;
    const DWORD m_mode;
};

// Adds a position to a shared storage. The object's lock guards the position alone; the storage
// behind it may be used by clones at the same time and has to cope with that itself.
class StorageStream : public CComObjectRootEx<CComMultiThreadModel>, public IStream, public IFileIdentity
{
public:
    BEGIN_COM_MAP(StorageStream)
    COM_INTERFACE_ENTRY(IStream)
    COM_INTERFACE_ENTRY(ISequentialStream)
    COM_INTERFACE_ENTRY(IFileIdentity)
    END_COM_MAP()

    static HRESULT Create(std::shared_ptr<Storage> storage, ULONGLONG position, IStream** out)
    {
        CComObjectNoLock<StorageStream>* stream = nullptr;
        const HRESULT hr = CComObjectNoLock<StorageStream>::Construct(&stream);
        if (FAILED(hr))
            return hr;
        stream->m_storage = std::move(storage);
        stream->m_position = position;
        // This reference is the caller's; a newly constructed object has none.
        stream->AddRef();
        *out = stream;
        return S_OK;
    }

    HRESULT Read(void* buffer, ULONG size, ULONG* read) override
    {
        if (read)
            *read = 0;
        if (!buffer && size > 0)
            return STG_E_INVALIDPOINTER;
        return Move(read, [&](ULONG* done) { return m_storage->Read(m_position, buffer, size, done); });
    }
    HRESULT Write(const void* buffer, ULONG size, ULONG* written) override
    {
        if (written)
            *written = 0;
        if (!buffer && size > 0)
            return STG_E_INVALIDPOINTER;
        return Move(written, [&](ULONG* done) { return m_storage->Write(m_position, buffer, size, done); });
    }
    HRESULT Seek(LARGE_INTEGER move, DWORD origin, ULARGE_INTEGER* position) override
    {
        const ObjectLock lock(this);
        // Seeking from the start uses base 0, and from the end the present size of the storage.
        ULONGLONG base = origin == STREAM_SEEK_CUR ? m_position : 0;
        if (origin == STREAM_SEEK_END)
        {
            STATSTG stat{};
            const HRESULT hr = m_storage->Describe(&stat);
            if (FAILED(hr))
                return hr;
            base = stat.cbSize.QuadPart;
        }
        LONGLONG target = 0;
        // At position 10, a move of -4 leads to 6, while -11 would lead to -1 and is refused with
        // the position unchanged. A target beyond the end is allowed.
        if (origin > STREAM_SEEK_END || __builtin_add_overflow(static_cast<LONGLONG>(base), move.QuadPart, &target) ||
            target < 0)
            return STG_E_INVALIDFUNCTION;
        m_position = static_cast<ULONGLONG>(target);
        if (position)
            position->QuadPart = m_position;
        return S_OK;
    }
    HRESULT SetSize(ULARGE_INTEGER size) override
    {
        // The position stays as it is, even if it now lies beyond the end.
        return Guarded([&] { return m_storage->Resize(size.QuadPart); });
    }
    // Copies from the present position in pieces of up to 16384 bytes: 40000 bytes go as 16384,
    // 16384 and 7232. The lock is held during each Read but not while the target writes, so two
    // streams copying into each other don't wait for each other's locks.
    HRESULT CopyTo(IStream* target, ULARGE_INTEGER size, ULARGE_INTEGER* read, ULARGE_INTEGER* written) override
    {
        for (ULARGE_INTEGER* count : {read, written})
            if (count)
                count->QuadPart = 0;
        if (!target)
            return STG_E_INVALIDPOINTER;
        BYTE buffer[0x4000];
        for (ULONGLONG left = size.QuadPart; left > 0;)
        {
            ULONG got = 0, put = 0;
            HRESULT hr = Read(buffer, static_cast<ULONG>(std::min<ULONGLONG>(left, sizeof(buffer))), &got);
            // Reaching the end early is a success; the counts tell the caller how much was copied.
            if (FAILED(hr) || got == 0)
                return hr;
            hr = target->Write(buffer, got, &put);
            if (read)
                read->QuadPart += got;
            if (written)
                written->QuadPart += put;
            // The counts above were updated first, so they are right for a partly written piece as
            // well. The position of this stream has already moved past the whole piece.
            if (FAILED(hr) || put < got)
                return FAILED(hr) ? hr : STG_E_MEDIUMFULL;
            left -= got;
        }
        return S_OK;
    }
    HRESULT Commit(DWORD flags) override { return S_OK; }
    HRESULT Revert() override { return S_OK; }
    HRESULT LockRegion(ULARGE_INTEGER, ULARGE_INTEGER, DWORD) override { return STG_E_INVALIDFUNCTION; }
    HRESULT UnlockRegion(ULARGE_INTEGER, ULARGE_INTEGER, DWORD) override { return STG_E_INVALIDFUNCTION; }
    HRESULT Stat(STATSTG* stat, DWORD flags) override
    {
        if (!stat)
            return STG_E_INVALIDPOINTER;
        *stat = {};
        stat->type = STGTY_STREAM;
        const std::wstring name = flags & STATFLAG_NONAME ? std::wstring() : m_storage->Name();
        if (!name.empty())
        {
            // The name is allocated with CoTaskMemAlloc, and the caller has to free it.
            // STATFLAG_NONAME avoids this, and a storage without a name leaves the pointer null.
            const size_t size = (name.size() + 1) * sizeof(wchar_t);
            stat->pwcsName = static_cast<LPOLESTR>(CoTaskMemAlloc(size));
            if (!stat->pwcsName)
                return STG_E_INSUFFICIENTMEMORY;
            memcpy(stat->pwcsName, name.c_str(), size);
        }
        return m_storage->Describe(stat);
    }
    HRESULT GetIdentity(FileIdentity* identity) override
    {
        return identity ? m_storage->GetIdentity(identity) : E_POINTER;
    }
    HRESULT Clone(IStream** out) override
    {
        if (!out)
            return STG_E_INVALIDPOINTER;
        *out = nullptr;
        // The lock gives the clone a consistent position. From then on the two positions are
        // independent, while the bytes are shared.
        const ObjectLock lock(this);
        return Create(m_storage, m_position, out);
    }

private:
    // Does a read or write and moves the position under one lock, so two calls on the same stream
    // can't use the same position. The position advances by what was really moved, even if the
    // step then failed.
    template <class Step> HRESULT Move(ULONG* count, const Step& step)
    {
        const ObjectLock lock(this);
        ULONG done = 0;
        // A memory storage can throw when it grows; done is then still 0 and the position stays.
        const HRESULT hr = Guarded([&] { return step(&done); });
        m_position += done;
        if (count)
            *count = done;
        return hr;
    }

    std::shared_ptr<Storage> m_storage;
    ULONGLONG m_position = 0; // guarded by the object's lock
};
} // namespace

HRESULT CreateStorageStream(std::shared_ptr<Storage> storage, IStream** out)
{
    return StorageStream::Create(std::move(storage), 0, out);
}

// The handle points to the block, not to its bytes. They start as zeros whatever the flags say.
HGLOBAL GlobalAlloc(UINT flags, SIZE_T size)
{
    try
    {
        auto block = std::make_unique<GlobalBlock>();
        block->bytes.resize(size);
        return block.release();
    }
    catch (const std::exception&)
    {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return nullptr;
    }
}

HGLOBAL GlobalFree(HGLOBAL memory)
{
    delete static_cast<GlobalBlock*>(memory);
    return nullptr;
}

HRESULT CreateStreamOnHGlobal(HGLOBAL memory, BOOL freeOnRelease, IStream** out)
{
    if (!out)
        return E_INVALIDARG;
    *out = nullptr;
    return Guarded([&] {
        // A block allocated here is known to nobody else, so the storage owns it whatever
        // freeOnRelease says.
        GlobalBlock* block = static_cast<GlobalBlock*>(memory ? memory : GlobalAlloc(GMEM_MOVEABLE, 0));
        return block ? CreateStorageStream(std::make_shared<MemoryStorage>(block, freeOnRelease || !memory), out)
                     : E_OUTOFMEMORY;
    });
}

HRESULT SHCreateStreamOnFileW(LPCWSTR path, DWORD mode, IStream** out)
{
    if (!out)
        return E_INVALIDARG;
    *out = nullptr;
    const std::string name = NativePath(path);
    if (name.empty())
        return HRESULT_FROM_WIN32(static_cast<LONG>(GetLastError()));
    // The low two bits of the mode choose the access: 0 reads, 1 writes, 2 does both, and 3 is
    // treated like 2.
    constexpr int accesses[] = {O_RDONLY, O_WRONLY, O_RDWR, O_RDWR};
    const int access = accesses[mode & 3] | O_CLOEXEC | (mode & STGM_CREATE ? O_TRUNC : 0);
    // Tried without O_CREAT first, so that only a file that is really missing takes the guarded
    // path below. An existing one is emptied here if STGM_CREATE is set.
    int file = open(name.c_str(), access);
    if (file < 0 && errno == ENOENT && mode & STGM_CREATE)
    {
        const CUncutStep step; // a file that the end of the process has deleted doesn't come back
        file = open(name.c_str(), access | O_CREAT, 0666);
    }
    struct stat info;
    if (file < 0 || fstat(file, &info) != 0)
        return HRESULT_FROM_WIN32(static_cast<LONG>(ErrorFromErrno(errno)));
    // The system lets a directory be opened for reading, so it has to be refused here.
    if (S_ISDIR(info.st_mode))
    {
        close(file);
        return STG_E_ACCESSDENIED;
    }
    return Guarded(
        [&] { return CreateStorageStream(std::make_shared<FileStorage>(file, GetFullPathName(path), mode), out); });
}
