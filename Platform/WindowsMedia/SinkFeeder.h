// Hands the stream of one run to the writer's sinks, on a thread of its own: a sink may block as long as it likes.
#pragma once

#include <atlbase.h>
#include <wmsdk.h>

#include <memory>
#include <thread>
#include <vector>

namespace WindowsMedia
{
using Sinks = std::vector<CComPtr<IWMWriterSink>>;

// Any thread may call; no lock is held while a sink is called. However the run ends, OnEndWriting is the last call.
class SinkFeeder
{
public:
    explicit SinkFeeder(Sinks sinks);
    ~SinkFeeder(); // breaks off; a sink that doesn't come back is left to its thread

    // These wait while the sinks are far behind. A failure is the first one of the run.
    HRESULT PutHeader(std::vector<BYTE> bytes);
    HRESULT PutDataUnit(std::vector<BYTE> bytes);
    HRESULT Finish(); // waits until the sinks have everything

    void Fail(HRESULT error); // the sinks' callbacks are told
    void BreakOff();          // what waits is dropped, and nobody is told
    HRESULT Result() const;

private:
    struct State;
    const std::shared_ptr<State> m_state;
    std::thread m_thread;
};
} // namespace WindowsMedia
