// What the process holds, to see that work leaves nothing behind.
#pragma once

#include "Support/TempFolder.h"
#include "Support/Waiting.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <iterator>
#include <ostream>
#include <string>

#include <malloc.h>
#include <sys/resource.h>
#include <unistd.h>

// Counts without what the sanitizer keeps back for a while.
extern "C" __attribute__((weak)) size_t __sanitizer_get_current_allocated_bytes();
inline size_t GetAllocatedBytes()
{
    return __sanitizer_get_current_allocated_bytes ? __sanitizer_get_current_allocated_bytes() : mallinfo2().uordblks;
}

struct ProcessState
{
    static std::ptrdiff_t CountEntries(const std::filesystem::path& folder)
    {
        return std::distance(std::filesystem::directory_iterator(folder), {});
    }
    // A thread that has been waited for is listed a moment longer.
    static ProcessState Settled()
    {
        return WaitUntilStill(
            [] {
                return ProcessState{CountEntries("/proc/self/task"), CountEntries("/proc/self/fd")};
            },
            100);
    }
    bool operator==(const ProcessState&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const ProcessState& state)
    {
        return out << state.threads << " threads, " << state.files << " open files";
    }

    std::ptrdiff_t threads = 0, files = 0;
};

// For as long as it lives, the process keeps its temporary files in a folder that no other process uses.
class OwnTemporaryFiles
{
public:
    OwnTemporaryFiles() { setenv("TMPDIR", m_folder.Path().c_str(), 1); }
    ~OwnTemporaryFiles() { setenv("TMPDIR", m_before.c_str(), 1); }
    std::ptrdiff_t Count() const { return ProcessState::CountEntries(m_folder.Path()); }

private:
    const std::string m_before = std::filesystem::temp_directory_path();
    const TempFolder m_folder;
};

// For as long as it lives, no file of the process grows beyond so many bytes.
class FileSizeLimit
{
public:
    explicit FileSizeLimit(rlim_t bytes)
    {
        getrlimit(RLIMIT_FSIZE, &m_before);
        const rlimit limit{bytes, m_before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FileSizeLimit()
    {
        setrlimit(RLIMIT_FSIZE, &m_before);
        std::signal(SIGXFSZ, m_handler);
    }

private:
    const sighandler_t m_handler = std::signal(SIGXFSZ, SIG_IGN);
    rlimit m_before{};
};

// For as long as it lives, the process gets no more than so many bytes of memory.
class MemoryLimit
{
public:
    explicit MemoryLimit(rlim_t more)
    {
        rlim_t pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        getrlimit(RLIMIT_AS, &m_before);
        const rlimit limit{pages * static_cast<rlim_t>(getpagesize()) + more, m_before.rlim_max};
        setrlimit(RLIMIT_AS, &limit);
    }
    ~MemoryLimit() { setrlimit(RLIMIT_AS, &m_before); }

private:
    rlimit m_before{};
};

// Ends the process. The last step, which gives its status, runs when all libraries have had their end, as a thread may
// that is still at work: the system writes then what is left in the buffers of files.
[[noreturn]] inline void ExitWith(const std::function<int()>& lastStep)
{
    cookie_io_functions_t file{};
    file.write = [](void* step, const char*, size_t) -> ssize_t {
        _exit((*static_cast<const std::function<int()>*>(step))());
    };
    std::fputc(' ', fopencookie(const_cast<std::function<int()>*>(&lastStep), "w", file));
    std::exit(EXIT_FAILURE);
}
