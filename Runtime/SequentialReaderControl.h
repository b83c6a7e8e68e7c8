// What the owner of a graph does to the FIFO behind a sequential reader when it stops the graph and runs it again.
#pragma once

#include <objbase.h>

struct ISequentialReaderControl : IUnknown
{
    static constexpr IID iid = "{6C1D7A0E-3B52-4F86-9D47-A2E85C90F31B}"_guid;
    // Before the graph stops: the writer waits no longer, and what it still writes is dropped.
    virtual void FreeWriter() = 0;
    // The graph has stopped: reads get the rest and wait no longer.
    virtual void EndStream() = 0;
    // Before the graph runs again: the FIFO is empty and open. received: how much of the run before the client has.
    virtual void RestartStream(bool isAtBeginning, ULONGLONG received) = 0;
    // Has that happened since the last read?
    virtual bool HasRestarted() = 0;
};
