// Time limits that a stopped process doesn't use up.
#pragma once

#include <algorithm>
#include <chrono>
#include <utility>

// How long somebody still waits. Between two looks at it one second counts at most: where more lies between them, the
// process was stopped, as by Ctrl-Z, or something else held up whoever waits. For one thread.
class CPatience
{
public:
    explicit CPatience(std::chrono::milliseconds limit) : m_left(limit) {}

    bool IsOver()
    {
        const Clock::time_point now = Clock::now();
        m_left -= std::min<Clock::duration>(now - std::exchange(m_lastLook, now), MostBetweenLooks);
        return m_left <= Clock::duration::zero();
    }
    // False when the time is over, and the condition still isn't true.
    template <class Lock, class Variable, class Condition>
    bool Wait(Lock& lock, Variable& changed, const Condition& condition)
    {
        while (!condition())
        {
            if (IsOver())
                return false;
            changed.wait_for(lock, std::min<Clock::duration>(m_left, MostBetweenLooks));
        }
        return true;
    }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr std::chrono::seconds MostBetweenLooks{1};

    Clock::duration m_left;
    Clock::time_point m_lastLook = Clock::now();
};
