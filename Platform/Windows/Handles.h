// One table for every kind of handle, and what can be waited for.
#pragma once

#include <windows.h>

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

class KernelObject
{
public:
    KernelObject() = default;
    virtual ~KernelObject() = default;
    KernelObject(const KernelObject&) = delete;
    KernelObject& operator=(const KernelObject&) = delete;
};

// Handle values aren't used again, so a closed handle is an error and never another object.
HANDLE AddHandle(std::shared_ptr<KernelObject> object);
std::shared_ptr<KernelObject> FindHandle(HANDLE handle);

// The object behind a handle; null and ERROR_INVALID_HANDLE when it is of another kind.
template <class T> std::shared_ptr<T> ObjectOf(HANDLE handle)
{
    auto object = std::dynamic_pointer_cast<T>(FindHandle(handle));
    if (!object)
        SetLastError(ERROR_INVALID_HANDLE);
    return object;
}

struct Waiter;

enum class Taken
{
    No,
    Yes,
    Abandoned, // taken from a thread that ended with it
};

// What a wait ends on. Whoever signals an object hands it to the threads that wait at that moment, in their order, so a
// signal that is taken back at once has still released them. One lock guards the state of all objects and their
// waiters.
class WaitableObject : public KernelObject
{
public:
    virtual bool IsSignalled(DWORD thread) const = 0;
    virtual Taken Take(DWORD thread) = 0;
    // State that other processes change too: waits look at it again every few milliseconds.
    virtual bool IsShared() const { return false; }

    static std::mutex& Lock();
    // With the lock held, after the object became signalled.
    void ServeWaiters();

private:
    friend DWORD WaitForObjects(const std::vector<std::shared_ptr<WaitableObject>>& objects, bool all,
                                DWORD milliseconds);
    std::vector<Waiter*> m_waiters;
};

// Signalled for good once what it stands for has ended: a thread or a process.
class EndingObject : public WaitableObject
{
public:
    bool IsSignalled(DWORD) const override { return m_ended; }
    Taken Take(DWORD) override { return m_ended ? Taken::Yes : Taken::No; }
    void End(DWORD exitCode);
    DWORD ExitCode() const;

private:
    static constexpr DWORD stillActive = 259;
    bool m_ended = false;
    DWORD m_exitCode = stillActive;
};

// Gives up the mutexes that the calling thread still owns; whoever gets one of them is told.
void AbandonMutexes();

// Runs a function on a thread of its own that nobody has to join.
bool StartThread(std::function<void()> main, size_t stackSize = 0);
