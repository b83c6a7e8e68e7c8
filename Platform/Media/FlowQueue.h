// A stream on its way from one thread to another.
#pragma once

#include "Media/LibrarySamples.h"

#include <chrono>
#include <deque>

// One step of a stream.
struct FlowItem
{
    enum Kind
    {
        Data,
        Segment,
        End,
    };
    Kind kind = Data;
    MediaUnit unit;                     // Data
    REFERENCE_TIME start = 0, stop = 0; // Segment
    double rate = 1;
};

// Bounded: whoever pushes waits while it is full. Both sides come back when it is stopped.
class CFlowQueue
{
public:
    explicit CFlowQueue(size_t maxUnits) : m_maxUnits(maxUnits) {}

    void SetState(FILTER_STATE state); // from stopped: empty
    bool Push(FlowItem item);          // false: stopped
    bool Pop(FlowItem* item);          // waits while paused or empty; false: stopped
    // The reader needs no more data: what is there and what comes is thrown away, but for the end.
    void DropData();

private:
    // Whatever the units are, so much memory holds them up too.
    static constexpr size_t MaxBytes = 1 << 20;
    bool IsFull() const { return m_items.size() >= m_maxUnits || (m_bytes >= MaxBytes && !m_items.empty()); }
    // A reader that has emptied a long queue waits a moment for a batch: else it would be woken for every unit. Not at
    // the beginning: somebody may be waiting for the first bytes.
    static constexpr size_t FewestToGather = 16;
    static constexpr std::chrono::milliseconds GatherTime{4};
    bool HasBatch() const;

    const size_t m_maxUnits;
    std::mutex m_lock;
    std::condition_variable m_canPush, m_canPop;
    std::deque<FlowItem> m_items;
    size_t m_bytes = 0;
    size_t m_taken = 0; // units since the start
    FILTER_STATE m_state = State_Stopped;
    bool m_dropsData = false;
    bool m_isGathering = false;
};
