#include "UnfinishedFiles.h"

#include "OpenFile.h"

#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

// A signal handler may read it at any moment, so it is used again, but never destroyed.
struct UnfinishedEntry
{
    std::atomic<bool> isTaken = true, isValid = false;
    char path[PATH_MAX];
    pid_t process; // a forked one doesn't delete the files of its parent
    dev_t device;
    ino_t number;
    std::atomic<bool> hasRefusedBytes, hasLostBytes;
    UnfinishedEntry* next;
};

namespace
{
constinit std::atomic<UnfinishedEntry*> entries = nullptr;
constinit std::atomic<int> steps = 0;
constinit std::atomic<bool> isEnding = false; // by a signal
constinit sigset_t handledSignals{};

UnfinishedEntry* TakeEntry()
{
    for (UnfinishedEntry* entry = entries; entry; entry = entry->next)
    {
        if (!entry->isTaken.exchange(true))
            return entry;
    }
    auto* const entry = new UnfinishedEntry;
    entry->next = entries;
    while (!entries.compare_exchange_weak(entry->next, entry))
        ;
    return entry;
}

// This and what it calls is for signal handlers, too.
void DeleteFolder(const char* path)
{
    const int folder = open(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    alignas(dirent64) char buffer[4096];
    for (ssize_t size; (size = getdents64(folder, buffer, sizeof buffer)) > 0;)
    {
        for (ssize_t at = 0; at < size;)
        {
            const auto* const file = reinterpret_cast<const dirent64*>(buffer + at);
            unlinkat(folder, file->d_name, 0);
            at += file->d_reclen;
        }
    }
    close(folder);
    rmdir(path);
}
void Delete(const UnfinishedEntry& entry)
{
    struct stat now;
    if (entry.process != getpid() || lstat(entry.path, &now) != 0 || now.st_dev != entry.device ||
        now.st_ino != entry.number)
        return;
    if (S_ISDIR(now.st_mode))
        DeleteFolder(entry.path);
    else if (S_ISREG(now.st_mode))
        unlink(entry.path);
}

void Note(const struct stat& file, std::atomic<bool> UnfinishedEntry::*fact)
{
    for (UnfinishedEntry* entry = entries; entry; entry = entry->next)
    {
        if (entry->isValid && entry->device == file.st_dev && entry->number == file.st_ino)
            entry->*fact = true;
    }
}

void OnSignal(int signal)
{
    // The write fails. In the first process of a container a SIGPIPE does no more than that.
    if (signal == SIGXFSZ || (signal == SIGPIPE && getpid() == 1))
        return;
    constexpr int Patience = 1000; // ms; a forked process lacks the threads that were in a step
    isEnding = true;
    for (int i = 0; steps > 0 && i < Patience; ++i)
        usleep(1000);
    DeleteUnfinishedFiles();
    std::signal(signal, SIG_DFL);
    pthread_sigmask(SIG_UNBLOCK, &handledSignals, nullptr);
    raise(signal);
    _exit(128 + signal); // the first process of a container outlives it
}
} // namespace

void CleanUpOnSignals()
{
    // Those by which users, shells and services end a program, and that of a file beyond its limit.
    for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGPIPE, SIGTERM, SIGXFSZ})
    {
        struct sigaction now;
        if (sigaction(signal, nullptr, &now) != 0 || now.sa_handler != SIG_DFL)
            continue;
        sigaddset(&handledSignals, signal);
        std::signal(signal, OnSignal);
    }
}

void DeleteUnfinishedFiles()
{
    for (const UnfinishedEntry* entry = entries; entry; entry = entry->next)
    {
        if (entry->isValid)
            Delete(*entry);
    }
}

// On this thread the signals wait. Where they come on another one, their handler waits for the end of the step; whoever
// begins one later has no end.
CUncutStep::CUncutStep()
{
    pthread_sigmask(SIG_BLOCK, &handledSignals, &m_before);
    ++steps;
    if (!isEnding)
        return;
    --steps;
    for (;;)
        pause();
}

CUncutStep::~CUncutStep()
{
    --steps;
    pthread_sigmask(SIG_SETMASK, &m_before, nullptr);
}

std::wstring CUnfinishedFile::Begin(const std::function<std::wstring()>& make)
{
    Delete();
    const CUncutStep step;
    const std::wstring path = make();
    std::error_code error;
    const std::filesystem::path made = std::filesystem::absolute(Utf8FromWide(path), error);
    const std::string name = std::filesystem::canonical(made.parent_path(), error) / made.filename();
    struct stat now;
    if (path.empty() || error || name.size() >= PATH_MAX || lstat(name.c_str(), &now) != 0)
        return path;
    m_entry = TakeEntry();
    std::strcpy(m_entry->path, name.c_str());
    m_entry->process = getpid();
    m_entry->device = now.st_dev;
    m_entry->number = now.st_ino;
    m_entry->hasRefusedBytes = m_entry->hasLostBytes = false;
    m_entry->isValid = true;
    return path;
}

void CUnfinishedFile::Keep()
{
    if (!m_entry)
        return;
    m_entry->isValid = false;
    std::exchange(m_entry, nullptr)->isTaken = false;
}

void CUnfinishedFile::Delete()
{
    if (m_entry)
        ::Delete(*m_entry);
    Keep();
}

bool CUnfinishedFile::HasRefusedBytes() const
{
    return m_entry && m_entry->hasRefusedBytes;
}

bool CUnfinishedFile::HasLostBytes() const
{
    return m_entry && m_entry->hasLostBytes;
}

OpenFile::OpenFile(int file) : m_file(file)
{
    fstat(file, &m_info);
}

OpenFile::~OpenFile()
{
    if (close(m_file) != 0 && errno != EINTR)
        Note(m_info, &UnfinishedEntry::hasLostBytes);
}

void OpenFile::NoteRefusedBytes() const
{
    Note(m_info, &UnfinishedEntry::hasRefusedBytes);
}
