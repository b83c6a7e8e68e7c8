/*
 * Passes items from pushing to popping threads within a limit of units and bytes. Push waits while
 * the queue is full, Pop while it is empty or not running, and stopping releases both with false.
 * State changes under m_lock, and waiting threads are woken after it is released.
 */
#include "Media/FlowQueue.h"

void CFlowQueue::SetState(FILTER_STATE state)
{
    std::deque<FlowItem> old; // freed outside the lock
    {
        const std::lock_guard lock(m_lock);
        // Entering or leaving the stopped state empties the queue; between paused and running the
        // items stay.
        if (m_state == State_Stopped || state == State_Stopped)
        {
            m_items.swap(old);
            m_bytes = m_taken = 0;
            m_dropsData = false;
        }
        m_state = state;
    }
    m_canPush.notify_all();
    m_canPop.notify_all();
}

bool CFlowQueue::Push(FlowItem item)
{
    bool wakes;
    {
        std::unique_lock lock(m_lock);
        m_canPush.wait(lock, [&] {
            return m_state == State_Stopped || !IsFull() || (m_dropsData && item.kind == FlowItem::Data);
        });
        if (m_state == State_Stopped)
            return false;
        // Dropped data counts as accepted, so the caller goes on.
        if (m_dropsData && item.kind == FlowItem::Data)
            return true;
        m_bytes += item.unit.Size();
        m_items.push_back(std::move(item));
        // A gathering Pop is left asleep until a batch is there.
        wakes = !m_isGathering || HasBatch();
    }
    if (wakes)
        m_canPop.notify_one();
    return true;
}

bool CFlowQueue::Pop(FlowItem* item)
{
    bool isRoomy;
    {
        std::unique_lock lock(m_lock);
        // Gathers only once m_maxUnits items have been taken, so the start isn't delayed.
        if (m_items.empty() && m_maxUnits >= FewestToGather && m_taken >= m_maxUnits)
        {
            m_isGathering = true;
            m_canPop.wait_for(lock, GatherTime, [&] { return m_state == State_Stopped || HasBatch(); });
            m_isGathering = false;
        }
        m_canPop.wait(lock, [&] { return m_state == State_Stopped || (m_state == State_Running && !m_items.empty()); });
        if (m_state == State_Stopped)
            return false;
        *item = std::move(m_items.front());
        m_items.pop_front();
        m_bytes -= item->unit.Size();
        ++m_taken;
        // A full queue is filled again when it is half empty: threads take turns less often.
        isRoomy = m_items.size() <= m_maxUnits / 2 && (m_items.empty() || m_bytes <= MaxBytes / 2);
    }
    if (isRoomy)
        m_canPush.notify_one();
    return true;
}

bool CFlowQueue::HasBatch() const
{
    // An item other than data ends the gathering at once.
    return !m_items.empty() &&
           (m_items.size() >= m_maxUnits / 2 || m_bytes >= MaxBytes / 2 || m_items.back().kind != FlowItem::Data);
}

void CFlowQueue::DropData()
{
    {
        const std::lock_guard lock(m_lock);
        m_dropsData = true;
        std::erase_if(m_items, [](const FlowItem& item) { return item.kind == FlowItem::Data; });
        // Items that stay must have empty units, since Pop subtracts their size.
        m_bytes = 0;
    }
    m_canPush.notify_all();
}
