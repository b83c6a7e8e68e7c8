// What the process holds, to see that work leaves nothing behind.
#pragma once

#include <windows.h>

#include <filesystem>
#include <iterator>
#include <ostream>

struct ProcessState
{
    static std::ptrdiff_t CountEntries(const std::filesystem::path& folder)
    {
        return std::distance(std::filesystem::directory_iterator(folder), {});
    }
    // A thread that has been waited for is listed a moment longer.
    static ProcessState Settled()
    {
        for (ProcessState before;; Sleep(100))
        {
            const ProcessState now{CountEntries("/proc/self/task"), CountEntries("/proc/self/fd")};
            if (now == before)
                return now;
            before = now;
        }
    }
    bool operator==(const ProcessState&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const ProcessState& state)
    {
        return out << state.threads << " threads, " << state.files << " open files";
    }

    std::ptrdiff_t threads = 0, files = 0;
};
