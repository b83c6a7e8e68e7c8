// Tasks on worker threads and the event that jobs wait for.
#pragma once

#include <windows.h>

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace Concurrency
{
inline constexpr unsigned COOPERATIVE_TIMEOUT_INFINITE = 0xFFFFFFFFu;
inline constexpr size_t COOPERATIVE_WAIT_TIMEOUT = static_cast<size_t>(-1);

// Every task runs on a thread of its own until it ends; wait before the group goes.
class task_group
{
public:
    task_group() = default;
    ~task_group() { wait(); }
    task_group(const task_group&) = delete;
    task_group& operator=(const task_group&) = delete;
    void run(std::function<void()> task);
    void wait();

private:
    std::mutex m_mutex;
    std::vector<std::thread> m_threads;
};

// Manual-reset. set releases everyone who waits at that moment, even when reset follows at once.
class event
{
public:
    void set();
    void reset();
    size_t wait(unsigned milliseconds = COOPERATIVE_TIMEOUT_INFINITE); // 0, or COOPERATIVE_WAIT_TIMEOUT

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_set = false;
    uint64_t m_generation = 0;
};
} // namespace Concurrency
