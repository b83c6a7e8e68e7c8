// A ring of fixed size that one thread fills and another one drains, each waiting for the other up to a time limit.
#pragma once

#include <Patience.h>
#include <windows.h>

#include <algorithm>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <utility>

enum KMFifoResult : LONG
{
    KMFifo_Done = 0,     // also when the end of the data or an abort cut it short
    KMFifo_TimedOut = 1, // what was moved until then is reported
    KMFifo_Error = 2,    // no buffer, no place for the count with a time limit, or a write behind the end of the data
    KMFifo_Aborted = 3,  // a write that began after an abort
};

// Where the elements are. Ranges never cross the end.
template <class T> class IKMFifoElementsHandler
{
public:
    virtual ~IKMFifoElementsHandler() = default;
    virtual ULONGLONG GetCapacity() = 0;
    virtual void Write(const T* source, LONGLONG position, ULONG count) = 0;
    virtual void Read(T* destination, LONGLONG position, ULONG count) = 0;
};

template <class T> class CKMFifoElementsHandlerMemory : public IKMFifoElementsHandler<T>
{
public:
    explicit CKMFifoElementsHandlerMemory(ULONG capacity)
        : m_elements(std::make_unique_for_overwrite<T[]>(capacity)), m_capacity(capacity)
    {
    }
    ULONGLONG GetCapacity() override { return m_capacity; }
    void Write(const T* source, LONGLONG position, ULONG count) override
    {
        if (IsInside(position, count))
            std::copy_n(source, count, m_elements.get() + position);
    }
    void Read(T* destination, LONGLONG position, ULONG count) override
    {
        if (IsInside(position, count))
            std::copy_n(m_elements.get() + position, count, destination);
    }

private:
    bool IsInside(LONGLONG position, ULONG count) const
    {
        return position >= 0 && position + LONGLONG{count} <= LONGLONG{m_capacity};
    }
    const std::unique_ptr<T[]> m_elements; // not cleared: most streams need little of it at first
    const ULONG m_capacity;
};

// One lock guards everything; it is free while somebody waits. Time limits are in milliseconds, INFINITE for none.
template <class T> class CKMFifoRingBuffer
{
public:
    explicit CKMFifoRingBuffer(ULONG capacity)
    {
        SetElementsHandler(std::make_unique<CKMFifoElementsHandlerMemory<T>>(capacity));
    }
    CKMFifoRingBuffer(const CKMFifoRingBuffer&) = delete;
    CKMFifoRingBuffer& operator=(const CKMFifoRingBuffer&) = delete;

    // Before anybody reads or writes.
    void SetElementsHandler(std::unique_ptr<IKMFifoElementsHandler<T>> handler)
    {
        m_handler = std::move(handler);
        m_capacity = m_handler ? static_cast<LONGLONG>(m_handler->GetCapacity()) : 0;
        m_fill = m_readPosition = m_writePosition = 0;
        m_endOfData = m_aborted = false;
    }

    // Waits for all elements, or for the end of the data. An abort doesn't end it, and a new run makes it begin again:
    // what it had belongs to the run before.
    KMFifoResult Read(ULONG count, T* buffer, ULONG* pRead, DWORD timeout)
    {
        TimeLimit limit(timeout);
        std::unique_lock lock(m_lock);
        m_restarted = false;
        if (!m_handler || !buffer || (!pRead && timeout != INFINITE))
            return KMFifo_Error;
        ULONG total = 0;
        KMFifoResult result = KMFifo_Done;
        while (total < count)
        {
            const bool isInTime = limit.Wait(lock, m_dataChanged, [&] { return m_fill > 0 || m_endOfData; });
            if (std::exchange(m_restarted, false))
                total = 0;
            if (!isInTime)
            {
                result = KMFifo_TimedOut;
                break;
            }
            if (m_fill == 0)
                break;
            const auto part =
                static_cast<ULONG>(std::min({LONGLONG{count - total}, m_fill, m_capacity - m_readPosition}));
            m_handler->Read(buffer + total, m_readPosition, part);
            m_readPosition = (m_readPosition + part) % m_capacity;
            m_fill -= part;
            total += part;
            m_spaceChanged.notify_all();
        }
        if (pRead)
            *pRead = total;
        return result;
    }

    // Waits until everything is stored, or until an abort.
    KMFifoResult Write(ULONG count, const T* buffer, ULONG* pWritten, DWORD timeout)
    {
        TimeLimit limit(timeout);
        std::unique_lock lock(m_lock);
        if (m_aborted)
            return KMFifo_Aborted;
        if (!m_handler || !buffer || (!pWritten && timeout != INFINITE) || m_endOfData)
            return KMFifo_Error;
        const auto run = m_run;
        ULONG total = 0;
        KMFifoResult result = KMFifo_Done;
        while (total < count)
        {
            if (!limit.Wait(lock, m_spaceChanged, [&] { return m_fill < m_capacity || m_run != run; }))
            {
                result = KMFifo_TimedOut;
                break;
            }
            if (m_run != run)
                break;
            const auto part = static_cast<ULONG>(
                std::min({LONGLONG{count - total}, m_capacity - m_fill, m_capacity - m_writePosition}));
            m_handler->Write(buffer + total, m_writePosition, part);
            m_writePosition = (m_writePosition + part) % m_capacity;
            m_fill += part;
            total += part;
            m_dataChanged.notify_all();
        }
        if (pWritten)
            *pWritten = total;
        return result;
    }

    // Nothing follows: readers get the rest and wait no longer.
    void SetEndOfData()
    {
        const std::lock_guard lock(m_lock);
        m_endOfData = true;
        m_dataChanged.notify_all();
    }
    // Has everything been read, and nothing follows?
    bool IsEndOfData()
    {
        const std::lock_guard lock(m_lock);
        return m_endOfData && m_fill == 0;
    }
    // Has a new run begun since the last read? Then the reader may want to forget what that gave.
    bool HasRestarted()
    {
        const std::lock_guard lock(m_lock);
        return m_restarted;
    }
    // Writers stop waiting, and later writes store nothing.
    void Abort()
    {
        const std::lock_guard lock(m_lock);
        AbortLocked();
    }
    void DiscardAll() // not used by the engine
    {
        const std::lock_guard lock(m_lock);
        DiscardAllLocked();
    }
    // A new run: empty and open again. A write that still waits belongs to the run before and ends.
    void Reset()
    {
        const std::lock_guard lock(m_lock);
        AbortLocked();
        DiscardAllLocked();
        m_endOfData = false;
        m_restarted = true;
    }

private:
    class TimeLimit
    {
    public:
        explicit TimeLimit(DWORD timeout)
            : m_endless(timeout == INFINITE), m_patience(std::chrono::milliseconds(timeout))
        {
        }
        template <class Condition>
        bool Wait(std::unique_lock<std::mutex>& lock, std::condition_variable& changed, Condition condition)
        {
            if (!m_endless)
                return m_patience.Wait(lock, changed, condition);
            changed.wait(lock, condition);
            return true;
        }

    private:
        bool m_endless;
        CPatience m_patience;
    };

    void AbortLocked()
    {
        m_aborted = true;
        ++m_run;
        m_spaceChanged.notify_all();
    }
    void DiscardAllLocked()
    {
        m_readPosition = m_writePosition;
        m_fill = 0;
        m_aborted = false;
        m_spaceChanged.notify_all();
    }

    std::mutex m_lock;
    std::condition_variable m_dataChanged, m_spaceChanged;
    std::unique_ptr<IKMFifoElementsHandler<T>> m_handler;
    LONGLONG m_capacity = 0, m_fill = 0, m_readPosition = 0, m_writePosition = 0;
    ULONGLONG m_run = 0; // counts the aborts, so that a waiting write sees one that is over already
    bool m_endOfData = false, m_aborted = false, m_restarted = false;
};
