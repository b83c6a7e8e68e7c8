#include <WorkInProgress.h>

#include "UnfinishedFiles.h"

#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <map>
#include <mutex>
#include <pthread.h>
#include <thread>
#include <utility>

namespace
{
constexpr std::chrono::seconds Patience{10};     // encoders take their time, and a client's function may never return
constexpr std::chrono::seconds ShortPatience{1}; // for the other threads of work that can't end

std::mutex lock;
std::condition_variable changed;
struct Work
{
    std::function<bool()> stop;
    std::thread::id thread;
};
std::map<const WorkInProgress*, Work> all;
bool isEnding = false;
std::thread::id endingThread; // the first one
std::chrono::steady_clock::time_point latestEnd;
size_t heldWork = 0;             // that can't end, for a thread of it ends the process
thread_local int depth = 0;      // of work within work
thread_local size_t ownWork = 0; // that can't end before this thread

// At the latest when the libraries have their end.
[[gnu::destructor]] void EndProcess()
{
    std::unique_lock guard(lock);
    if (!std::exchange(isEnding, true))
    {
        endingThread = std::this_thread::get_id();
        latestEnd = std::chrono::steady_clock::now() + Patience;
    }
    std::erase_if(all, [](const auto& entry) {
        const auto& [stop, thread] = entry.second;
        return !stop() || thread == std::this_thread::get_id();
    });
    heldWork += ownWork;
    changed.notify_all();
    changed.wait_until(guard, latestEnd, [] { return all.size() <= heldWork; });
    if (std::exchange(ownWork, 0))
        changed.wait_for(guard, ShortPatience, [] { return all.empty(); });
    DeleteUnfinishedFiles();
}

// `exit` goes backwards, so it comes to this before it destroys what was there already, such as the client's objects.
// Each thread that calls it takes one registration, and only the first one goes on: the list isn't made for two.
void OnExit(int, void*)
{
    EndProcess();
    if (endingThread != std::this_thread::get_id())
        std::this_thread::sleep_until(latestEnd);
    on_exit([](int, void*) {}, nullptr); // so that `exit` looks at the list anew, for others have taken from it
}
bool WatchExit()
{
    constexpr int MostThreads = 16;
    for (int i = 0; i < MostThreads; ++i)
        on_exit(OnExit, nullptr);
    return true;
}

// A forked process has none of the threads.
const int whenForked = pthread_atfork([] { lock.lock(); }, [] { lock.unlock(); },
                                      [] {
                                          all.clear();
                                          lock.unlock();
                                      });
} // namespace

void TellThatWorkNeedsThisThread()
{
    ownWork = 1;
}

bool IsProcessEnding()
{
    const std::lock_guard guard(lock);
    return isEnding;
}

WorkInProgress::WorkInProgress(std::function<bool()> stop)
{
    [[maybe_unused]] static const bool isWatched = WatchExit();
    const std::lock_guard guard(lock);
    m_isTooLate = depth++ == 0 && isEnding;
    if (m_isTooLate)
        stop();
    all[this] = {std::move(stop), std::this_thread::get_id()};
}

WorkInProgress::~WorkInProgress()
{
    --depth;
    const std::lock_guard guard(lock);
    all.erase(this);
    changed.notify_all();
}
