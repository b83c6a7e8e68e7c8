// The thread on which a DVD is analysed or copied, with progress, pause and abort.
#pragma once

#include <KavoVideoDiscs.h>
#include <atlbase.h>

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>

namespace Discs
{
// Work calls it often, with how far it has come from 0 to 1. It waits during a pause, and throws on an abort.
using Checkpoint = std::function<void(double progress)>;

// One operation at a time. The lock guards all members; it isn't held while the callback is called.
class DvdWorker
{
public:
    enum Operation
    {
        Analysis,
        Recompilation,
    };
    using Work = std::function<void(const Checkpoint&)>;

    ~DvdWorker(); // aborts, and waits for the end

    // E_UNEXPECTED while one runs. The callback may be null.
    HRESULT Start(Operation operation, IKMVideoDvdProgressCallback* callback, Work work);
    HRESULT Abort(Operation operation);
    HRESULT SetPaused(Operation operation, bool isPaused);
    HRESULT IsRunning(Operation operation, VARIANT_BOOL* running);
    // Of its last run; E_UNEXPECTED before that has ended.
    HRESULT GetOutcome(Operation operation);

private:
    HRESULT Run(IKMVideoDvdProgressCallback* callback, const Work& work);
    void Hold(IKMVideoDvdProgressCallback* callback);

    std::mutex m_lock;
    std::condition_variable m_changed;
    std::optional<Operation> m_running;
    bool m_isPaused = false, m_isAborted = false;
    HRESULT m_outcomes[2] = {E_UNEXPECTED, E_UNEXPECTED};
    std::thread m_thread;
};
} // namespace Discs
