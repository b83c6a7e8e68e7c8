// A value that several threads read and replace as a whole.
#pragma once

#include <mutex>
#include <utility>

template <class T> class CLockedValue
{
public:
    T Get() const
    {
        const std::lock_guard lock(m_lock);
        return m_value;
    }
    // What was there is released without the lock.
    void Set(T value)
    {
        const std::lock_guard lock(m_lock);
        std::swap(m_value, value);
    }

private:
    mutable std::mutex m_lock;
    T m_value{};
};
