/*
 * Runs each task on a thread of its own and lets threads wait for events. Threads stay listed
 * until a waiter joins them, in rounds, until a round finds the list empty. An event also counts
 * how often it was set, so that a reset right afterwards doesn't hold its waiters back.
 */
#include <concrt.h>

#include <chrono>

namespace Concurrency
{
void task_group::run(std::function<void()> task)
{
    const std::lock_guard lock(m_mutex);
    m_threads.emplace_back(std::move(task));
}

void task_group::wait()
{
    // Tasks may start others while they run.
    for (;;)
    {
        // Joining happens without the lock, since a running task may call run(), which takes it.
        std::vector<std::thread> threads;
        {
            const std::lock_guard lock(m_mutex);
            threads.swap(m_threads);
        }
        if (threads.empty())
            return;
        for (std::thread& thread : threads)
            thread.join();
    }
}

void event::set()
{
    const std::lock_guard lock(m_mutex);
    m_set = true;
    ++m_generation;
    m_changed.notify_all();
}

void event::reset()
{
    const std::lock_guard lock(m_mutex);
    m_set = false;
}

size_t event::wait(unsigned milliseconds)
{
    std::unique_lock lock(m_mutex);
    const uint64_t generation = m_generation;
    // With generation 4 on entry, 5 releases the waiter even if m_set is false again.
    const auto isReleased = [&] { return m_set || m_generation != generation; };
    if (milliseconds == COOPERATIVE_TIMEOUT_INFINITE)
        m_changed.wait(lock, isReleased);
    else if (!m_changed.wait_for(lock, std::chrono::milliseconds(milliseconds), isReleased))
        return COOPERATIVE_WAIT_TIMEOUT;
    return 0;
}
} // namespace Concurrency
