// Events, mutexes and semaphores, and the one wait for everything.
#include "Handles.h"
#include "NamedObjects.h"

#include <algorithm>
#include <chrono>
#include <climits>
#include <condition_variable>
#include <csignal>
#include <new>
#include <optional>
#include <unistd.h>

using namespace std::chrono_literals;

// One waiting call. It lives on the stack of WaitForObjects and stands in the list of each of its
// objects. Whoever signals an object tries to take it on behalf of the waiting thread and leaves
// the result here, so the woken thread finds its wait already decided. All of this happens under
// WaitableObject::Lock().
struct Waiter
{
    const std::vector<std::shared_ptr<WaitableObject>>& objects;
    bool all;
    // The thread that waits, since TryTake often runs on the one that signals, and a mutex must
    // get the right owner.
    DWORD thread;
    // Empty while the wait isn't satisfied.
    std::optional<DWORD> result;
    std::condition_variable wake;

    void TryTake()
    {
        // A satisfied waiter stays in the lists until its thread runs again, and must not take a
        // second time.
        if (result)
            return;
        // For all, nothing is taken before everything can be: a partial taking would keep objects
        // from others.
        if (all && !std::ranges::all_of(objects, [this](const auto& object) { return object->IsSignalled(thread); }))
            return;
        bool abandoned = false;
        for (DWORD i = 0; i < objects.size(); ++i)
        {
            const Taken taken = objects[i]->Take(thread);
            abandoned = abandoned || taken == Taken::Abandoned;
            // For any, the first object that can be taken wins, and its index is added: the third
            // one gives WAIT_OBJECT_0 + 2. The return below keeps the later ones untouched.
            if (!all && taken != Taken::No)
                result = (abandoned ? WAIT_ABANDONED : WAIT_OBJECT_0) + i;
            if (result)
                return;
        }
        if (all)
            result = abandoned ? WAIT_ABANDONED : WAIT_OBJECT_0;
    }
};

// One lock for all objects, because a wait can concern several at once. It isn't destroyed, as
// threads may still give up mutexes while the program ends.
std::mutex& WaitableObject::Lock()
{
    static std::mutex& mutex = *new std::mutex;
    return mutex;
}

// To be called with the lock held, after a change that can satisfy someone. Waiters come in the
// order in which they began, so an event that resets itself goes to the first that can take it.
void WaitableObject::ServeWaiters()
{
    for (Waiter* waiter : m_waiters)
    {
        waiter->TryTake();
        if (waiter->result)
            waiter->wake.notify_one();
    }
}

// Takes one or all of the objects, or gives WAIT_TIMEOUT. The caller must not hold the lock. An
// empty list with all false is a plain sleep until the deadline.
DWORD WaitForObjects(const std::vector<std::shared_ptr<WaitableObject>>& objects, bool all, DWORD milliseconds)
{
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
    // Another process changes the shared memory but can't notify this condition variable, so such
    // objects have to be looked at again and again.
    const bool shared = std::ranges::any_of(objects, [](const auto& object) { return object->IsShared(); });
    std::unique_lock lock(WaitableObject::Lock());
    Waiter waiter{objects, all, GetCurrentThreadId(), {}, {}};
    // With 0 ms this one try is the whole wait, and the waiter needn't be listed.
    waiter.TryTake();
    if (waiter.result || milliseconds == 0)
        return waiter.result.value_or(WAIT_TIMEOUT);

    for (const auto& object : objects)
        object->m_waiters.push_back(&waiter);
    // The condition variable may wake without reason; only a result or the deadline ends the loop.
    while (!waiter.result)
    {
        const auto now = std::chrono::steady_clock::now();
        if (milliseconds != INFINITE && now >= deadline)
            break;
        if (shared)
        {
            const auto next = now + 10ms;
            // The last slice ends at the deadline: a wait of 25 ms looks again after about 10, 20
            // and 25.
            waiter.wake.wait_until(lock, milliseconds == INFINITE ? next : std::min(next, deadline));
            waiter.TryTake();
        }
        else if (milliseconds == INFINITE)
            waiter.wake.wait(lock);
        else
            waiter.wake.wait_until(lock, deadline);
    }
    // The lock is held again here. The lists must forget the waiter before it leaves the stack.
    for (const auto& object : objects)
        std::erase(object->m_waiters, &waiter);
    return waiter.result.value_or(WAIT_TIMEOUT);
}

void EndingObject::End(DWORD exitCode)
{
    const std::lock_guard lock(Lock());
    // Set before the waiters are served, so a woken thread reads the final code.
    m_exitCode = exitCode;
    m_ended = true;
    ServeWaiters();
}

DWORD EndingObject::ExitCode() const
{
    const std::lock_guard lock(Lock());
    return m_exitCode;
}

namespace
{
using Memory = std::shared_ptr<SharedMemory>;

// The state of a named object stands in memory that other processes see; every change is one atomic step.
class NameableObject : public WaitableObject
{
public:
    using Word = std::atomic<uint64_t>;
    // With a name, the state is the word in shared memory; without one, it is the object's own.
    explicit NameableObject(Memory shared)
        : m_shared(std::move(shared)), m_state(m_shared ? *static_cast<Word*>(m_shared->Data()) : m_own)
    {
    }
    bool IsShared() const override { return m_shared != nullptr; }

private:
    // Keeps the memory alive as long as m_state refers to it.
    Memory m_shared;
    Word m_own{0};

protected:
    // Must stay behind m_shared and m_own, because members are initialized in this order and its
    // initializer reads both.
    Word& m_state;
};

// Two bits in one word: whether it is signalled, and whether it stays so until Reset.
class Event final : public NameableObject
{
public:
    static constexpr const wchar_t* kind = L"event";
    using NameableObject::NameableObject;
    void Init(bool manualReset, bool isSignalled)
    {
        m_state = (manualReset ? manual : 0) | (isSignalled ? signalled : 0);
    }
    bool IsSignalled(DWORD) const override { return m_state & signalled; }
    // A manual event stays signalled for everyone. Otherwise the exchange clears the bit, and of
    // several processes that try at once only one succeeds.
    Taken Take(DWORD) override
    {
        uint64_t state = m_state;
        const bool taken =
            state & signalled && (state & manual || m_state.compare_exchange_strong(state, state & ~signalled));
        return taken ? Taken::Yes : Taken::No;
    }
    bool Set()
    {
        // Leaves the manual bit as it is.
        m_state |= signalled;
        ServeWaiters();
        return true;
    }
    bool Reset()
    {
        // Nobody can gain from this change, so no waiters are served.
        m_state &= ~signalled;
        return true;
    }

private:
    static constexpr uint64_t signalled = 1, manual = 2;
};

// The maximum stands in the upper 32 bits and the count in the lower: 2 of 5 is
// 0x0000000500000002. One exchange thus checks and changes both together.
class Semaphore final : public NameableObject
{
public:
    static constexpr const wchar_t* kind = L"semaphore";
    using NameableObject::NameableObject;
    void Init(LONG count, LONG maximum)
    {
        m_state = static_cast<uint64_t>(maximum) << 32 | static_cast<uint64_t>(count);
    }
    bool IsSignalled(DWORD) const override { return Count(m_state) > 0; }
    Taken Take(DWORD) override
    {
        uint64_t state = m_state;
        // A failed exchange loads the new state, so the count is tested afresh. As it is above 0,
        // the subtraction can't borrow from the maximum.
        while (Count(state) > 0)
            if (m_state.compare_exchange_weak(state, state - 1))
                return Taken::Yes;
        return Taken::No;
    }
    bool Release(LONG count, LONG* previous)
    {
        uint64_t state = m_state;
        do
        {
            // All or nothing: at 4 of 5, a release of 2 is refused and changes neither the count
            // nor *previous. The sum is made in 64 bits and can't overflow.
            if (count <= 0 || Count(state) + static_cast<uint64_t>(count) > state >> 32)
                return false;
        } while (!m_state.compare_exchange_weak(state, state + static_cast<uint64_t>(count)));
        // After a successful exchange, state still has the value from before.
        if (previous)
            *previous = static_cast<LONG>(Count(state));
        ServeWaiters();
        return true;
    }

private:
    static uint64_t Count(uint64_t state) { return state & 0xFFFFFFFF; }
};

// The state is the owner: process and thread id.
class Mutex final : public NameableObject, public std::enable_shared_from_this<Mutex>
{
public:
    static constexpr const wchar_t* kind = L"mutex";
    explicit Mutex(Memory shared) : NameableObject(std::move(shared)) {}
    // Its owner may take it again, so for that thread it counts as signalled.
    bool IsSignalled(DWORD thread) const override
    {
        const uint64_t owner = m_state;
        return owner == 0 || owner == Id(thread) || IsAbandoned(owner);
    }
    Taken Take(DWORD thread) override;
    bool Release(DWORD thread);
    // Leaves a mark instead of 0, by which the next owner learns that the mutex wasn't released.
    void Abandon()
    {
        m_state = abandoned;
        m_depth = 0;
        ServeWaiters();
    }

private:
    // Can't be confused with an owner, whose upper half holds a process id.
    static constexpr uint64_t abandoned = 1;
    // Process 5 and thread 7 give 0x0000000500000007.
    static uint64_t Id(DWORD thread) { return static_cast<uint64_t>(GetCurrentProcessId()) << 32 | thread; }
    static bool IsAbandoned(uint64_t owner)
    {
        // A process that was cut off leaves its id behind. Signal 0 only asks whether the process
        // exists, and any error but ESRCH means that it does. This process isn't asked about, as
        // its threads give up their mutexes themselves.
        return owner == abandoned || (owner >> 32 && owner >> 32 != GetCurrentProcessId() &&
                                      kill(static_cast<pid_t>(owner >> 32), 0) != 0 && errno == ESRCH);
    }

    ULONG m_depth = 0; // how often its owner took it; only while that is a thread of this process
};

// Mutexes owned by threads of this process, with the lock held.
std::vector<std::pair<DWORD, std::shared_ptr<Mutex>>>& OwnedMutexes()
{
    // Not destroyed, for threads that end while the program does. An entry also keeps a mutex
    // alive whose handles are closed while it is owned.
    static auto& owned = *new std::vector<std::pair<DWORD, std::shared_ptr<Mutex>>>;
    return owned;
}

// A thread that could get a mutex gives it up when it ends.
void WatchThreadEnd()
{
    struct ThreadEnd
    {
        ~ThreadEnd() { AbandonMutexes(); }
    };
    // Made when a thread first comes here and destroyed when it ends, whoever started it.
    thread_local const ThreadEnd end;
    static_cast<void>(end);
}

Taken Mutex::Take(DWORD thread)
{
    uint64_t owner = m_state;
    // Taking it again just counts; each taking needs a Release.
    if (owner == Id(thread))
    {
        ++m_depth;
        return Taken::Yes;
    }
    const bool wasAbandoned = IsAbandoned(owner);
    // Another process may have been faster since the state was read; then the exchange fails and
    // nothing is changed.
    if ((owner != 0 && !wasAbandoned) || !m_state.compare_exchange_strong(owner, Id(thread)))
        return Taken::No;
    m_depth = 1;
    // By this entry AbandonMutexes finds the mutex. It needs an object that is held by a
    // shared_ptr.
    OwnedMutexes().emplace_back(thread, shared_from_this());
    return wasAbandoned ? Taken::Abandoned : Taken::Yes;
}

bool Mutex::Release(DWORD thread)
{
    if (m_state != Id(thread))
        return false;
    if (--m_depth == 0)
    {
        // Before the waiters are served: one of them may take the mutex at once and add its own
        // entry, which must remain.
        std::erase_if(OwnedMutexes(), [this](const auto& owned) { return owned.second.get() == this; });
        m_state = 0;
        ServeWaiters();
    }
    return true;
}

// Makes an object, or finds the one that has the name already: then the last error says so.
template <class Object, class Init> HANDLE CreateNameable(LPCWSTR name, const Init& init)
{
    const auto make = [&](Memory memory, bool isNew) {
        // The object is in its shared_ptr before init runs, as Mutex::Take asks for that pointer.
        auto object = std::make_shared<Object>(std::move(memory));
        const std::lock_guard lock(WaitableObject::Lock());
        // An object found by its name keeps its state, whatever the second creator asked for.
        if (isNew)
            init(*object);
        return object;
    };
    bool existed = false;
    const auto object =
        name && *name ? FindOrMakeNamed<Object>(name, sizeof(uint64_t), true, &existed, make) : make(nullptr, true);
    if (!object)
        return nullptr;
    // Set on success, too, so an older error can't look like a name that existed.
    SetLastError(existed ? ERROR_ALREADY_EXISTS : ERROR_SUCCESS);
    return AddHandle(object);
}

template <class Object, class Change> BOOL ChangeObject(HANDLE handle, const Change& change)
{
    // Declared before the lock, so the object can't be destroyed while the lock is held.
    const auto object = ObjectOf<Object>(handle);
    if (!object)
        return FALSE;
    // The changes serve waiters, which needs the lock.
    const std::lock_guard lock(WaitableObject::Lock());
    return change(*object);
}
} // namespace

// Gives up whatever the current thread still owns. It takes the lock itself, so the caller must
// not hold it. A second call at the end of a thread finds nothing and does no harm.
void AbandonMutexes()
{
    std::vector<std::shared_ptr<KernelObject>> given; // go after the lock
    const std::lock_guard lock(WaitableObject::Lock());
    const DWORD thread = GetCurrentThreadId();
    auto& all = OwnedMutexes();
    // Backwards, so erasing moves no entry that is still to be seen. Waiters who take a mutex in
    // Abandon add theirs at the end, behind this index.
    for (size_t i = all.size(); i-- > 0;)
        if (all[i].first == thread)
        {
            const auto mutex = std::move(all[i].second);
            all.erase(all.begin() + static_cast<ptrdiff_t>(i));
            mutex->Abandon();
            given.push_back(mutex);
        }
}

HANDLE CreateEventW(void* security, BOOL manualReset, BOOL signalled, LPCWSTR name)
{
    return CreateNameable<Event>(name, [=](Event& event) { event.Init(manualReset, signalled); });
}

HANDLE OpenEventW(DWORD access, BOOL inherit, LPCWSTR name)
{
    if (!name || !*name)
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    bool existed = false;
    // Doesn't call Init, so the event keeps the state that its creator gave it.
    const auto make = [](Memory memory, bool) { return std::make_shared<Event>(std::move(memory)); };
    const auto event = FindOrMakeNamed<Event>(name, sizeof(uint64_t), false, &existed, make);
    return event ? AddHandle(event) : nullptr;
}

BOOL SetEvent(HANDLE event)
{
    return ChangeObject<Event>(event, [](Event& object) { return object.Set(); });
}

BOOL ResetEvent(HANDLE event)
{
    return ChangeObject<Event>(event, [](Event& object) { return object.Reset(); });
}

HANDLE CreateMutexW(void* security, BOOL owned, LPCWSTR name)
{
    // The thread may own the mutex from now on.
    WatchThreadEnd();
    return CreateNameable<Mutex>(name, [owned](Mutex& mutex) {
        // Holds for a new mutex only. With ERROR_ALREADY_EXISTS the caller doesn't own it and has
        // to wait for it.
        if (owned)
            mutex.Take(GetCurrentThreadId());
    });
}

BOOL ReleaseMutex(HANDLE mutex)
{
    return ChangeObject<Mutex>(mutex, [](Mutex& object) {
        const bool released = object.Release(GetCurrentThreadId());
        if (!released)
            SetLastError(ERROR_NOT_OWNER);
        return released;
    });
}

HANDLE CreateSemaphoreW(void* security, LONG initial, LONG maximum, LPCWSTR name)
{
    // The count must fit between 0 and the maximum, since both are packed into one word without a
    // further check.
    if (maximum <= 0 || initial < 0 || initial > maximum)
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    return CreateNameable<Semaphore>(name, [=](Semaphore& semaphore) { semaphore.Init(initial, maximum); });
}

// All of count is added or nothing; previous may be null and otherwise gets the count from before.
BOOL ReleaseSemaphore(HANDLE semaphore, LONG count, LONG* previous)
{
    return ChangeObject<Semaphore>(semaphore, [count, previous](Semaphore& object) {
        const bool released = object.Release(count, previous);
        if (!released)
            SetLastError(ERROR_TOO_MANY_POSTS);
        return released;
    });
}

DWORD WaitForMultipleObjects(DWORD count, const HANDLE* handles, BOOL all, DWORD milliseconds)
{
    if (count == 0 || count > MAXIMUM_WAIT_OBJECTS || !handles)
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return WAIT_FAILED;
    }
    std::vector<std::shared_ptr<WaitableObject>> objects;
    for (DWORD i = 0; i < count; ++i)
    {
        // Keeps the object alive during the wait, even if its handle is closed meanwhile.
        objects.push_back(ObjectOf<WaitableObject>(handles[i]));
        if (!objects.back())
            return WAIT_FAILED;
        if (all && count > 1 && objects.back()->IsShared())
        {
            // Another process could take one of them between the look and the taking.
            SetLastError(ERROR_INVALID_PARAMETER);
            return WAIT_FAILED;
        }
    }
    // The wait may make this thread the owner of a mutex.
    WatchThreadEnd();
    return WaitForObjects(objects, all, milliseconds);
}

DWORD WaitForSingleObject(HANDLE handle, DWORD milliseconds)
{
    return WaitForMultipleObjects(1, &handle, FALSE, milliseconds);
}

DWORD MsgWaitForMultipleObjects(DWORD count, const HANDLE* handles, BOOL all, DWORD milliseconds, DWORD mask)
{
    // Without handles it just lets the time pass and gives WAIT_TIMEOUT; messages don't end the
    // wait.
    return count ? WaitForMultipleObjects(count, handles, all, milliseconds) : WaitForObjects({}, false, milliseconds);
}

BOOL PeekMessageW(MSG* message, HWND window, UINT first, UINT last, UINT remove)
{
    // There are no messages, so a loop that fetches them ends at once.
    return FALSE;
}

BOOL TranslateMessage(const MSG* message)
{
    return FALSE;
}

LRESULT DispatchMessageW(const MSG* message)
{
    return 0;
}

// ---------------------------------------------------------------------------------------------- critical sections
static_assert(sizeof(std::recursive_mutex) <= sizeof(CRITICAL_SECTION) &&
              alignof(std::recursive_mutex) <= alignof(CRITICAL_SECTION));

// The mutex is built inside the caller's bytes; launder gives a valid pointer to the object that
// was created there.
static std::recursive_mutex& MutexOf(CRITICAL_SECTION* section)
{
    return *std::launder(reinterpret_cast<std::recursive_mutex*>(section->storage));
}

void InitializeCriticalSection(CRITICAL_SECTION* section)
{
    // Recursive, because a thread may enter a section that it holds already. This must come before
    // any other call with the section.
    new (section->storage) std::recursive_mutex;
}

void EnterCriticalSection(CRITICAL_SECTION* section)
{
    MutexOf(section).lock();
}

void LeaveCriticalSection(CRITICAL_SECTION* section)
{
    // By the thread that entered, and as often as it did.
    MutexOf(section).unlock();
}

void DeleteCriticalSection(CRITICAL_SECTION* section)
{
    // Ends the mutex only, while the memory stays with the caller. No thread may hold the section
    // then.
    std::destroy_at(&MutexOf(section));
}
