// The end of the process destroys what other libraries keep, while threads run on. So it first stops the work that
// needs them, and waits for it, for a while.
#pragma once

#include <functional>

// Stands for a job, a stream or a shorter use of such a library, for as long as it lives.
class WorkInProgress
{
public:
    // stop: called by the thread that ends the process. It doesn't wait, and is false when the work waits for that
    // thread.
    explicit WorkInProgress(std::function<bool()> stop = [] { return true; });
    ~WorkInProgress();
    WorkInProgress(const WorkInProgress&) = delete;
    WorkInProgress& operator=(const WorkInProgress&) = delete;

    // The process is ending, and this isn't a part of other work on this thread: it must not begin.
    bool IsTooLate() const { return m_isTooLate; }

private:
    bool m_isTooLate = false;
};

// Called on a thread of which some work consists: where that thread ends the process, it doesn't wait for itself.
void TellThatWorkNeedsThisThread();

bool IsProcessEnding();
