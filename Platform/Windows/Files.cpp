// Files and folders.
#include "Handles.h"
#include "OpenFile.h"
#include "Paths.h"
#include "PlatformSettings.h"
#include "UnfinishedFiles.h"

#include <cerrno>
#include <climits>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <pwd.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace
{
// Keeps errno's meaning for the caller.
BOOL Succeeded(bool success)
{
    if (!success)
        SetLastError(ErrorFromErrno(errno));
    return success;
}

// EIO has two rows in the table and the first is the read fault, so writers need their own answer.
DWORD WriteErrorFromErrno(int error)
{
    return error == EIO ? DWORD{ERROR_WRITE_FAULT} : ErrorFromErrno(error);
}

// Inode numbers repeat between file systems, so the device must match as well.
bool AreSame(const struct stat& a, const struct stat& b)
{
    return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

// A lock far behind the end, where it keeps nobody from writing.
constexpr struct flock UnfinishedMark = {
    .l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = INT64_MAX - 1, .l_len = 1, .l_pid = 0};

class File final : public KernelObject
{
public:
    File(int file, std::string deleteOnClose) : m_file(file), m_deleteOnClose(std::move(deleteOnClose)) {}
    ~File() override
    {
        // The name is removed if it still leads to the open file. Where another file has taken the
        // name since, that one stays. The comparison needs the descriptor, which is still there
        // because members are destroyed after this body.
        struct stat ours, named;
        if (!m_deleteOnClose.empty() && fstat(m_file, &ours) == 0 && stat(m_deleteOnClose.c_str(), &named) == 0 &&
            AreSame(ours, named))
            unlink(m_deleteOnClose.c_str());
    }
    operator int() const { return m_file; }
    void NoteRefusedBytes() const { m_file.NoteRefusedBytes(); }

private:
    const OpenFile m_file;
    std::string m_deleteOnClose;
};

// Reads or writes until everything is done or nothing more comes; false with errno when it fails on the way.
template <class Step> bool Transfer(DWORD size, DWORD* done, const Step& step)
{
    DWORD total = 0;
    bool success = true;
    while (total < size)
    {
        // A size can be up to 4 GB, so a request is capped at INT_MAX and the loop goes on from
        // total. For 3000000000 bytes the first request is for 2147483647.
        const ssize_t count = step(total, std::min<size_t>(size - total, INT_MAX));
        if (count < 0 && errno == EINTR)
            continue;
        success = count >= 0;
        // Zero is the end of the file and counts as success, with total smaller than size. A
        // negative count fails, and errno is left for the caller.
        if (count <= 0)
            break;
        total += static_cast<DWORD>(count);
    }
    if (done)
        *done = total;
    return success;
}

// The target is as it was when there isn't enough room, if its file system can tell that beforehand. In others
// posix_fallocate would read the target, which is only open for writing. False with errno: EIO where it is cut off.
bool CopyBytes(int from, int to, off_t size)
{
    struct stat before;
    if (fstat(to, &before) != 0)
        return false;
    // A target that has to grow gets its room before the first byte is overwritten, so a full disk
    // is noticed while the old content is still there. File systems that can't reserve go on
    // without it.
    if (size > before.st_size && TEMP_FAILURE_RETRY(fallocate(to, 0, 0, size)) != 0 && errno != EOPNOTSUPP &&
        errno != ENOSYS)
    {
        const int error = errno;
        // The failed call may have lengthened the file already, and ftruncate() may change errno,
        // which the caller needs.
        [[maybe_unused]] const int restored = ftruncate(to, before.st_size);
        errno = error;
        return false;
    }
    ssize_t count = 0;
    // Without an offset sendfile() moves the position of the source itself, so a round goes on
    // where the last one ended. Zero means the end of the source.
    while ((count = sendfile(to, from, nullptr, INT_MAX)) > 0 || (count < 0 && errno == EINTR))
        ;
    // A longer target keeps its old tail until here: 10 bytes copied over 25 would leave 15 old
    // ones behind.
    if (count == 0 && ftruncate(to, size) == 0)
        return true;
    errno = EIO;
    return false;
}

// The target may be a file that keeps its place; false with errno.
bool CopyFile(const std::string& source, const std::string& target, bool replace)
{
    struct stat info;
    const int from = open(source.c_str(), O_RDONLY | O_CLOEXEC);
    if (from < 0)
        return false;
    const File closesSource(from, {});
    // The target is opened without O_TRUNC, since CopyBytes() can keep its old content only if
    // opening hasn't emptied it. When fstat() fails, -1 leads to the same exit as a failed open().
    const int to = fstat(from, &info) == 0
                       ? open(target.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC | (replace ? 0 : O_EXCL), info.st_mode)
                       : -1;
    if (to < 0)
        return false;
    const bool isCopied = CopyBytes(from, to, info.st_size);
    const int error = errno;
    if (close(to) != 0 && errno != EINTR && isCopied) // network folders may tell only now that it isn't whole
    {
        errno = EIO;
        return false;
    }
    errno = error;
    return isCopied;
}

FILETIME FileTimeOf(int64_t seconds, int64_t nanoseconds)
{
    // FILETIME counts steps of 100 nanoseconds since 1601. Second 1 with 500 nanoseconds becomes
    // (1 + 11644473600) * 10000000 + 5 = 116444736010000005, split into two halves of 32 bits.
    constexpr int64_t secondsFrom1601 = 11644473600;
    const uint64_t time = static_cast<uint64_t>((seconds + secondsFrom1601) * 10000000 + nanoseconds / 100);
    return {static_cast<DWORD>(time), static_cast<DWORD>(time >> 32)};
}
} // namespace

HANDLE CreateFileW(LPCWSTR path, DWORD access, DWORD share, void* security, DWORD disposition, DWORD flags,
                   HANDLE pattern)
{
    const std::string name = NativePath(path);
    if (name.empty())
        return INVALID_HANDLE_VALUE;
    const bool writes = access & GENERIC_WRITE;
    int mode = (writes ? access & GENERIC_READ ? O_RDWR : O_WRONLY : O_RDONLY) | O_CLOEXEC;
    switch (disposition)
    {
    case CREATE_NEW:
        mode |= O_CREAT | O_EXCL;
        break;
    case CREATE_ALWAYS:
        mode |= O_CREAT | O_TRUNC;
        break;
    case OPEN_ALWAYS:
        mode |= O_CREAT;
        break;
    case TRUNCATE_EXISTING:
        mode |= O_TRUNC;
        break;
    case OPEN_EXISTING:
        break;
    default:
        SetLastError(ERROR_INVALID_PARAMETER);
        return INVALID_HANDLE_VALUE;
    }
    struct stat info;
    const auto model = pattern ? ObjectOf<File>(pattern) : nullptr;
    // A new file takes the read and write bits of the pattern, without the execute bits, and its
    // owner gets both: 0755 gives 0644, 0440 gives 0640. The process's umask still applies.
    const mode_t rights = model && fstat(*model, &info) == 0 ? (info.st_mode & 0666) | S_IRUSR | S_IWUSR : 0666;
    const int file = open(name.c_str(), mode, rights);
    if (file < 0)
    {
        SetLastError(ErrorFromErrno(errno));
        return INVALID_HANDLE_VALUE;
    }
    // open() lets a folder be opened for reading, so it has to be turned away here.
    if (fstat(file, &info) == 0 && S_ISDIR(info.st_mode))
    {
        close(file);
        SetLastError(ERROR_ACCESS_DENIED);
        return INVALID_HANDLE_VALUE;
    }
    if (flags & FILE_FLAG_SEQUENTIAL_SCAN)
        posix_fadvise(file, 0, 0, POSIX_FADV_SEQUENTIAL);
    else if (flags & FILE_FLAG_RANDOM_ACCESS)
        posix_fadvise(file, 0, 0, POSIX_FADV_RANDOM);
    SetLastError(ERROR_SUCCESS);
    // The full path is worked out now, because the working folder may be another one when the
    // destructor uses the name.
    const std::string deleted = flags & FILE_FLAG_DELETE_ON_CLOSE ? Utf8FromWide(GetFullPathName(path)) : std::string();
    return AddHandle(std::make_shared<File>(file, deleted));
}

BOOL ReadFile(HANDLE file, void* buffer, DWORD size, DWORD* read, void* overlapped)
{
    if (read)
        *read = 0;
    const auto object = ObjectOf<File>(file);
    return object && Succeeded(Transfer(size, read, [&](DWORD offset, size_t count) {
               return ::read(*object, static_cast<char*>(buffer) + offset, count);
           }));
}

BOOL WriteFile(HANDLE file, const void* buffer, DWORD size, DWORD* written, void* overlapped)
{
    if (written)
        *written = 0;
    const auto object = ObjectOf<File>(file);
    if (!object)
        return FALSE;
    const bool success = Transfer(size, written, [&](DWORD offset, size_t count) {
        return ::write(*object, static_cast<const char*>(buffer) + offset, count);
    });
    if (success)
        return TRUE;
    object->NoteRefusedBytes();
    SetLastError(WriteErrorFromErrno(errno));
    return FALSE;
}

BOOL SetFilePointerEx(HANDLE file, LARGE_INTEGER distance, LARGE_INTEGER* position, DWORD method)
{
    const auto object = ObjectOf<File>(file);
    if (!object)
        return FALSE;
    constexpr int origins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
    if (method >= std::size(origins))
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    const off_t now = lseek(*object, distance.QuadPart, origins[method]);
    if (now >= 0 && position)
        position->QuadPart = now;
    return Succeeded(now >= 0);
}

DWORD SetFilePointer(HANDLE file, LONG low, LONG* high, DWORD method)
{
    // With a high half the low one is unsigned, so -1 and 0xFFFFFFFF make -4294967296 + 4294967295
    // = -1. Without it, low is a signed distance of its own.
    const LONGLONG distance = high ? static_cast<LONGLONG>(*high) * 0x100000000 + static_cast<DWORD>(low) : low;
    LARGE_INTEGER position{};
    if (!SetFilePointerEx(file, {distance}, &position, method))
        return INVALID_SET_FILE_POINTER;
    if (high)
        *high = static_cast<LONG>(position.QuadPart >> 32);
    SetLastError(ERROR_SUCCESS); // the low half alone may look like a failure
    return static_cast<DWORD>(position.QuadPart);
}

BOOL GetFileSizeEx(HANDLE file, LARGE_INTEGER* size)
{
    const auto object = ObjectOf<File>(file);
    struct stat info;
    if (!object || !Succeeded(fstat(*object, &info) == 0))
        return FALSE;
    size->QuadPart = info.st_size;
    return TRUE;
}

DWORD GetFileSize(HANDLE file, DWORD* high)
{
    LARGE_INTEGER size{};
    if (!GetFileSizeEx(file, &size))
        return 0xFFFFFFFF;
    if (high)
        *high = static_cast<DWORD>(size.QuadPart >> 32);
    SetLastError(ERROR_SUCCESS);
    return static_cast<DWORD>(size.QuadPart);
}

BOOL SetEndOfFile(HANDLE file)
{
    const auto object = ObjectOf<File>(file);
    // Moving by 0 returns the current position, which becomes the new length. The file is cut
    // there, or lengthened with zeros if it ends before.
    return object && Succeeded(ftruncate(*object, lseek(*object, 0, SEEK_CUR)) == 0);
}

BOOL GetFileTime(HANDLE file, FILETIME* created, FILETIME* accessed, FILETIME* written)
{
    const auto object = ObjectOf<File>(file);
    struct statx info;
    // fstat() doesn't report when a file was created, so statx() is asked, by descriptor with an
    // empty path. Where the file system doesn't know it either, the time of the last write stands
    // in.
    if (!object || !Succeeded(statx(*object, "", AT_EMPTY_PATH, STATX_BASIC_STATS | STATX_BTIME, &info) == 0))
        return FALSE;
    const auto set = [](FILETIME* out, const statx_timestamp& time) {
        if (out)
            *out = FileTimeOf(time.tv_sec, time.tv_nsec);
    };
    set(created, info.stx_mask & STATX_BTIME ? info.stx_btime : info.stx_mtime);
    set(accessed, info.stx_atime);
    set(written, info.stx_mtime);
    return TRUE;
}

DWORD GetFileAttributesW(LPCWSTR path)
{
    const std::string name = NativePath(path);
    struct stat info;
    if (name.empty() || !Succeeded(stat(name.c_str(), &info) == 0))
        return INVALID_FILE_ATTRIBUTES;
    return S_ISDIR(info.st_mode) ? FILE_ATTRIBUTE_DIRECTORY : FILE_ATTRIBUTE_NORMAL;
}

BOOL PathIsDirectoryW(LPCWSTR path)
{
    // Comparing for equality is enough, because GetFileAttributesW() returns no combined flags.
    // INVALID_FILE_ATTRIBUTES has the folder bit set too, so testing that bit would take a missing
    // path for a folder.
    return GetFileAttributesW(path) == FILE_ATTRIBUTE_DIRECTORY;
}

BOOL PathFileExistsW(LPCWSTR path)
{
    return GetFileAttributesW(path) != INVALID_FILE_ATTRIBUTES;
}

std::wstring GetWorkingFolder()
{
    std::error_code error;
    return WideFromUtf8(std::filesystem::current_path(error).native());
}

std::wstring GetFullPathName(std::wstring_view path)
{
    if (path.empty())
        return {};
    const bool absolute = path[0] == '/' || IsWindowsForm(path);
    return PathCanonicalize(absolute ? std::wstring(path) : GetWorkingFolder() + L"/" + std::wstring(path));
}

BOOL DeleteFileW(LPCWSTR path)
{
    const std::string name = NativePath(path);
    return !name.empty() && Succeeded(unlink(name.c_str()) == 0);
}

BOOL MoveFileExW(LPCWSTR from, LPCWSTR to, DWORD flags)
{
    const std::string source = NativePath(from);
    const std::string target = NativePath(to);
    if (source.empty() || target.empty())
        return FALSE;
    const bool replace = flags & MOVEFILE_REPLACE_EXISTING;
    // RENAME_NOREPLACE lets the kernel check and rename in one step, so a target that appears in
    // between isn't overwritten.
    if (renameat2(AT_FDCWD, source.c_str(), AT_FDCWD, target.c_str(), replace ? 0 : RENAME_NOREPLACE) == 0)
        return TRUE;
    if (errno != EXDEV && errno != EBUSY) // the latter: a file that is mounted by itself, as containers have them
        return Succeeded(false);
    // The source is deleted after a complete copy. If deleting it fails, both files exist and the
    // result is FALSE.
    if (CopyFile(source, target, replace))
        return Succeeded(unlink(source.c_str()) == 0);
    SetLastError(WriteErrorFromErrno(errno));
    return FALSE;
}

BOOL CreateDirectoryW(LPCWSTR path, void* security)
{
    const std::string name = NativePath(path);
    if (name.empty())
        return FALSE;
    if (mkdir(name.c_str(), 0777) == 0)
        return TRUE;
    // For mkdir() ENOENT means that a parent folder is missing. A name that is already taken gives
    // ERROR_ALREADY_EXISTS, through the second argument.
    SetLastError(errno == ENOENT ? DWORD{ERROR_PATH_NOT_FOUND} : ErrorFromErrno(errno, true));
    return FALSE;
}

BOOL GetDiskFreeSpaceExW(LPCWSTR path, ULARGE_INTEGER* available, ULARGE_INTEGER* total, ULARGE_INTEGER* free)
{
    if (path && IsWindowsForm(path))
    {
        SetLastError(ERROR_PATH_NOT_FOUND);
        return FALSE;
    }
    std::filesystem::path folder(Utf8FromWide(GetFullPathName(path && *path ? path : L".")));
    struct statvfs info;
    int result;
    // A folder that doesn't exist yet is measured by its nearest existing parent: /data/new/sub
    // gives way to /data/new and then to /data. At the root there is no relative path left, which
    // ends the loop.
    while ((result = statvfs(folder.c_str(), &info)) != 0 && (errno == ENOENT || errno == ENOTDIR) &&
           folder.has_relative_path())
        folder = folder.parent_path();
    if (!Succeeded(result == 0))
        return FALSE;
    const auto set = [&info](ULARGE_INTEGER* out, fsblkcnt_t blocks) {
        if (out)
            out->QuadPart = static_cast<ULONGLONG>(blocks) * info.f_frsize;
    };
    set(available, info.f_bavail);
    set(total, info.f_blocks);
    set(free, info.f_bfree);
    return TRUE;
}

UINT GetDriveTypeW(LPCWSTR root)
{
    if (!root || !IsWindowsForm(root))
        return DRIVE_FIXED;
    return root[0] == '\\' ? DRIVE_REMOTE : DRIVE_NO_ROOT_DIR;
}

std::wstring GetTempFolder()
{
    const char* set = getenv("TMPDIR");
    std::wstring folder = WideFromUtf8(set && *set ? set : "/tmp");
    return folder.ends_with(L'/') ? folder : folder + L'/';
}

std::wstring MakeTempFile(std::wstring_view folder, std::wstring_view prefix)
{
    std::wstring path(folder);
    if (!path.empty() && !path.ends_with(L'/'))
        path += L'/';
    std::string name = NativePath((path.append(prefix) + L"XXXXXX.tmp").c_str());
    if (name.empty())
        return {};
    // The 4 is the length of .tmp behind the six X, which are replaced within name. The file is
    // created in the same step, so nobody else gets its name; it stays behind empty for the
    // caller.
    const int file = mkostemps(name.data(), 4, O_CLOEXEC);
    if (!Succeeded(file >= 0))
        return {};
    close(file);
    return WideFromUtf8(name);
}

HRESULT GetSpecialFolder(int csidl, std::wstring* path)
{
    if (!path)
        return E_POINTER;
    path->clear();
    if (csidl != CSIDL_APPDATA)
        return E_INVALIDARG;
    // The folder from the settings comes first, then XDG_CONFIG_HOME if it is absolute, then
    // .config in the home folder, which is read from the user database when HOME is unset.
    std::string folder = Utf8FromWide(PlatformSettingsScope::Get().applicationDataFolder);
    if (folder.empty())
    {
        const char* config = getenv("XDG_CONFIG_HOME");
        const char* home = getenv("HOME");
        const passwd* user = home ? nullptr : getpwuid(geteuid());
        folder = config && *config == '/' ? config : std::string(home ? home : user ? user->pw_dir : "") + "/.config";
    }
    while (folder.size() > 1 && folder.ends_with('/'))
        folder.pop_back();
    *path = WideFromUtf8(folder);
    return S_OK;
}

std::optional<FileNumber> GetFileNumber(LPCWSTR path)
{
    struct stat file;
    if (!path || stat(NativePath(path).c_str(), &file) != 0)
        return std::nullopt;
    return FileNumber(file.st_dev, file.st_ino);
}

bool IsSameFile(LPCWSTR a, LPCWSTR b)
{
    const std::optional<FileNumber> number = GetFileNumber(a);
    // Two missing files both give nullopt, which would compare equal, so the first has to have a
    // number.
    return number && number == GetFileNumber(b);
}

bool IsSameFile(HANDLE file, LPCWSTR path)
{
    const auto object = ObjectOf<File>(file);
    struct stat ours, named;
    return object && path && fstat(*object, &ours) == 0 && stat(NativePath(path).c_str(), &named) == 0 &&
           AreSame(ours, named);
}

void MarkUnfinished(HANDLE file, bool isUnfinished)
{
    // The lock belongs to the open file, not to the process. It goes away when the last descriptor
    // is closed, even after a crash, so the mark doesn't outlive its writer.
    struct flock mark = UnfinishedMark;
    if (!isUnfinished)
        mark.l_type = F_UNLCK;
    if (const auto object = ObjectOf<File>(file))
        fcntl(*object, F_OFD_SETLK, &mark);
}

bool IsUnfinished(HANDLE file)
{
    struct flock mark = UnfinishedMark;
    const auto object = ObjectOf<File>(file);
    // F_OFD_GETLK puts F_UNLCK into mark when nothing stands in the way. A mark set through this
    // same handle is no obstacle and isn't reported.
    return object && fcntl(*object, F_OFD_GETLK, &mark) == 0 && mark.l_type != F_UNLCK;
}

bool SwapFiles(LPCWSTR one, LPCWSTR other)
{
    // link() fails if the spare name is already taken, and then both files stay as they were.
    const std::string first = NativePath(one), second = NativePath(other), spare = first + "~";
    if (renameat2(AT_FDCWD, first.c_str(), AT_FDCWD, second.c_str(), RENAME_EXCHANGE) == 0)
        return true;
    // Most network folders can't do that. There a second name keeps the other file.
    if (link(second.c_str(), spare.c_str()) != 0)
        return false;
    // Thanks to the spare name, the first rename() can take over the other file's name without
    // losing that file; the second one then gives it the first name.
    if (rename(first.c_str(), second.c_str()) == 0 && rename(spare.c_str(), first.c_str()) == 0)
        return true;
    if (rename(spare.c_str(), second.c_str()) == 0)
        unlink(spare.c_str()); // both names may still be one file's, which stays so then
    return false;
}
