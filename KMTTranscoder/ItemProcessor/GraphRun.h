// Runs the graph that was built for an item, pass by pass, until its target is whole.
//
// Call Open, Start and Wait, each after the one before succeeded; then, whatever happened, Close.
#pragma once

#include "KMTTranscoder/ItemProcessor/EncodingPasses.h"

#include <Patience.h>

#include <atomic>
#include <functional>

struct IKMTranscoderController;

// How long a Windows Media encode may stand still.
struct StandstillRule
{
    DWORD longest; // ms
    bool onlyInRange;
    const wchar_t* warning;
};

class CGraphRun
{
public:
    CGraphRun(ItemGraph& graph, const StandstillRule& standstill, const wchar_t* wszTargetFilePath = nullptr)
        : m_graph(graph), m_standstill(standstill), m_target(graph, wszTargetFilePath)
    {
    }

    // Binds the sink to the item's output stream or the target file.
    HRESULT Open(IKMTranscoderOptions* pOptions, bool throughStream);
    HRESULT ListenToAsfWriter(); // nothing for other sinks
    HRESULT Start();
    // Also S_OK when the user cancelled: then the target is deleted.
    HRESULT Wait(IKMTranscoderController& controller);
    // Takes the graph apart and completes the target of a finished run.
    void Close(LONGLONG durationForTags);

    bool IsFinished() const { return m_bFinished; } // all passes are done
    CGraphTarget& GetTarget() { return m_target; }
    // An error of the Windows Media writer, told on the writer's thread: ends the wait, unless it is excused.
    void OnWMError(HRESULT hrError);

    // Asked about the events of errors that a client may excuse. Without it these are ignored, but whatever comes to
    // OnWMError fails the job.
    std::function<bool()> m_excuseError;

private:
    HRESULT RunPass(ULONG pass, IKMTranscoderController& controller);
    HRESULT WaitForEvents(HANDLE hAbortEvent);
    HRESULT HandleEvents();
    HRESULT HandleEvent(LONG code, LONG_PTR parameter1, LONG_PTR parameter2);
    HRESULT HandleErrorAbort(HRESULT hrError);
    // Returns the result. A failure that tells why gives the job its code; for the others whoever runs it guesses.
    HRESULT Report(HRESULT hr);
    HRESULT WaitWhilePaused(IKMTranscoderController& controller);
    HRESULT OnPauseProcessing();
    HRESULT OnResumeProcessing();
    CComPtr<IDataFlowControl> FindDataFlowControl();
    double GetPassProgress(ULONG pass);
    bool GetInnerMuxerPosition(LONGLONG* position);
    bool OnAsfMuxerDeadlockCheck();

    ItemGraph& m_graph;
    const StandstillRule& m_standstill;
    CGraphTarget m_target;
    CEncodingPasses m_passes{m_graph, m_target};
    CComPtr<IUnknown> m_pStatusCallback; // of the Windows Media writer
    bool m_bPassIsDone = false, m_bFinished = false;
    std::atomic<HRESULT> m_hrInternalError{S_OK};
    LONGLONG m_llLastPosition = 0;
    CPatience m_patience{std::chrono::milliseconds(m_standstill.longest)}; // with the graph at this position
};
