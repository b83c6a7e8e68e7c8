#include "NamedObjects.h"

#include <cerrno>
#include <fcntl.h>
#include <locale>
#include <map>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace
{
// The user's own folder for shared names; empty when there is none that only the user can write to. Never destroyed:
// threads may still close names while the process ends.
const std::string& Folder()
{
    static const std::string& folder = *new std::string([] {
        const std::string path = "/dev/shm/kavo-" + std::to_string(geteuid());
        mkdir(path.c_str(), 0700);
        struct stat info;
        const bool ours = lstat(path.c_str(), &info) == 0 && S_ISDIR(info.st_mode) && info.st_uid == geteuid() &&
                          (info.st_mode & 077) == 0;
        return ours ? path + "/" : std::string();
    }());
    return folder;
}

std::string FileName(const std::wstring& name)
{
    std::string file;
    uint64_t hash = 14695981039346656037u;
    for (const char c : Utf8FromWide(name))
    {
        const bool plain =
            std::isalnum(c, std::locale::classic()) || c == '-' || c == '.' || c == '_' || c == '{' || c == '}';
        file += plain ? std::string(1, c) : FormatNarrow("%%%02X", static_cast<uint8_t>(c));
        hash = (hash ^ static_cast<uint8_t>(c)) * 1099511628211u;
    }
    constexpr size_t longest = 200;
    return file.size() <= longest ? file : file.substr(0, longest) + FormatNarrow("%016llX", hash);
}

// Who opens or closes a shared name does it alone. The names themselves are held by shared locks on their files, which
// end with their process, so a name that nobody holds is free again even after a crash.
class FolderLock
{
public:
    FolderLock() : m_file(open((Folder() + "lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600))
    {
        while (m_file >= 0 && flock(m_file, LOCK_EX) != 0 && errno == EINTR)
            ;
    }
    ~FolderLock()
    {
        if (m_file >= 0)
            close(m_file);
    }
    FolderLock(const FolderLock&) = delete;
    FolderLock& operator=(const FolderLock&) = delete;

private:
    int m_file;
};
} // namespace

std::shared_ptr<SharedMemory> SharedMemory::Open(const std::wstring& name, size_t size, bool create, bool* existed)
{
    const auto fail = [](int error) {
        SetLastError(ErrorFromErrno(error));
        return nullptr;
    };
    std::shared_ptr<SharedMemory> memory(new SharedMemory);
    *existed = false;
    if (name.empty())
    {
        memory->m_file = memfd_create("mapping", MFD_CLOEXEC);
        return memory->m_file >= 0 && memory->Map(size) ? memory : fail(errno);
    }
    if (Folder().empty())
        return fail(EACCES);
    const std::string path = Folder() + FileName(name);
    const FolderLock folder;
    memory->m_file = open(path.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW | (create ? O_CREAT : 0), 0600);
    if (memory->m_file < 0)
        return fail(errno);
    const bool unused = flock(memory->m_file, LOCK_EX | LOCK_NB) == 0;
    if (unused && !create)
    {
        unlink(path.c_str());
        return fail(ENOENT);
    }
    if (unused && ftruncate(memory->m_file, 0) != 0)
        return fail(errno);
    if (flock(memory->m_file, LOCK_SH) != 0)
        return fail(errno);
    memory->m_path = path;
    *existed = !unused;
    return memory->Map(size) ? memory : fail(errno);
}

bool SharedMemory::Map(size_t size)
{
    struct stat info;
    if (fstat(m_file, &info) != 0)
        return false;
    while (info.st_size == 0 && (errno = posix_fallocate(m_file, 0, static_cast<off_t>(size))) != 0)
    {
        if (errno != EINTR) // no room: whoever wrote to the memory would get a bus error
            return false;
    }
    // Whoever opens a name gets the size that it was made with.
    m_size = info.st_size == 0 ? size : static_cast<size_t>(info.st_size);
    void* data = mmap(nullptr, m_size, PROT_READ | PROT_WRITE, MAP_SHARED, m_file, 0);
    if (data == MAP_FAILED)
        return false;
    m_data = data;
    return true;
}

SharedMemory::~SharedMemory()
{
    if (m_data)
        munmap(m_data, m_size);
    if (m_path.empty())
    {
        if (m_file >= 0)
            close(m_file);
        return;
    }
    const FolderLock folder;
    if (flock(m_file, LOCK_EX | LOCK_NB) == 0)
        unlink(m_path.c_str());
    close(m_file);
}

std::mutex& NamedObjectTable::Lock()
{
    static std::mutex& mutex = *new std::mutex;
    return mutex;
}

std::weak_ptr<KernelObject>& NamedObjectTable::Slot(const std::wstring& name)
{
    static auto& objects = *new std::map<std::wstring, std::weak_ptr<KernelObject>>;
    std::erase_if(objects, [&name](const auto& object) { return object.second.expired() && object.first != name; });
    return objects[name];
}
