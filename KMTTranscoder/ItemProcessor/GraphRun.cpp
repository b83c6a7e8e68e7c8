/*
 * Drives a finished filter graph on the calling thread until its passes are done, the user cancels
 * or an error ends it. Wait prepares each pass and leaves it to RunPass, which sleeps until a
 * graph event, an abort, a window message or a timeout, and then looks at progress, errors, abort,
 * pause and standstill in that order. Graph events set m_bPassIsDone or return a failure, and
 * Report turns known failures into the job's error code. The Windows Media writer reports errors
 * on its own thread, so they reach the loop through the graph's event queue and an atomic result.
 * Close takes the graph apart and completes the target if m_bFinished was set.
 */
#include "KMTTranscoder/ItemProcessor/GraphRun.h"

#include "Helper/GraphEvents.h"
#include "Interfaces/KMTTranscoders.h"
#include "KMTTranscoder/GraphBuilders/EncoderSetup/WriterCallbacks.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "Runtime/ClientCall.h"
#include "Runtime/Foundation.h"

#include <KavoEncoder.h>
#include <KavoFilters.h>
#include <KavoVideoDiscs.h>
#include <wmsdk.h>

#include <algorithm>

namespace
{
// Muxers that tell how far they are, in the order in which they are asked.
constexpr CLSID CLSID_MuxerA = "{15F4670D-0564-4916-AF1A-6B5CD36E7792}"_guid;
constexpr CLSID CLSID_MuxerB = "{41DD40F8-B3A5-4246-9637-BDBCE3D9FBA4}"_guid;
constexpr CLSID Muxers[] = {KavoDigital::CLSID_KavoDigital_MP4Muxer, CLSID_MuxerA, CLSID_KavoFLVMuxer, CLSID_MuxerB};

bool HasFilterOfClass(IFilterGraph* graph, REFCLSID clsid)
{
    CComPtr<IBaseFilter> filter;
    return SUCCEEDED(DirectShowHelper::FindFilterByCLSID(graph, clsid, &filter));
}

// The graph inside the MP4/AVC/HEVC encoder; null when the graph has no such encoder.
CComPtr<IFilterGraph> GetInnerGraph(IFilterGraph* graph)
{
    // The result of GetInnerGraph needn't be checked, as a failure leaves the pointer null and
    // callers test for that.
    CComPtr<KavoDigital::IKDRenderer> renderer;
    CComPtr<IFilterGraph> inner;
    if (SUCCEEDED(DirectShowHelper::QueryGraphInterface(graph, &renderer)))
        renderer->GetInnerGraph(&inner);
    return inner;
}

// The reader of Windows Media files can't wait for some writers.
bool CanPauseGraph(IFilterGraph* graph)
{
    // Pausing is ruled out just for a pair: this reader together with the ASF writer, or with one
    // of two muxers in the inner graph. The same reader with the MP4 muxer inside can still be
    // paused.
    if (!HasFilterOfClass(graph, CLSID_WMAsfReader))
        return true;
    const CComPtr<IFilterGraph> inner = GetInnerGraph(graph);
    return !HasFilterOfClass(graph, CLSID_WMAsfWriter) &&
           !(inner && (HasFilterOfClass(inner, CLSID_MuxerB) || HasFilterOfClass(inner, CLSID_MuxerA)));
}

// Keeps the controller from pausing for as long as the object lives, so each way out of Wait
// allows it again. Without the need to prevent anything the pointer is null and both ends do
// nothing.
class CAutoPreventPause
{
public:
    CAutoPreventPause(IKMTranscoderController& controller, bool prevent) : m_controller(prevent ? &controller : nullptr)
    {
        if (m_controller)
            m_controller->PreventPause();
    }
    ~CAutoPreventPause()
    {
        if (m_controller)
            m_controller->AllowPause();
    }
    // A copy would call AllowPause a second time for one PreventPause.
    CAutoPreventPause(const CAutoPreventPause&) = delete;
    CAutoPreventPause& operator=(const CAutoPreventPause&) = delete;

private:
    IKMTranscoderController* m_controller;
};

void PumpMessages()
{
    for (MSG message; PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE);)
    {
        TranslateMessage(&message);
        DispatchMessageW(&message);
    }
}
} // namespace

// --------------------------------------------------------------------------------------------------- start and end
HRESULT CGraphRun::Open(IKMTranscoderOptions* pOptions, bool throughStream)
{
    // Has to come first, because Bind prefers a stream found here to the file.
    m_target.FindOutputStream(pOptions);
    return m_passes.BindTarget(throughStream);
}

HRESULT CGraphRun::ListenToAsfWriter()
{
    if (!m_graph.m_pFileWriter || !m_graph.IsWindowsMedia())
        return S_OK;
    CComPtr<IWMStatusCallback> pStatusCallback;
    CComPtr<IAMWMBufferPassCallback> pBufferPassCallback; // lives on with the writer's input
    CComBSTR signalType;
    KM_TRY(KMTWindowsMedia::AdviseStatusCallback(
        m_graph.m_pFileWriter, [this](HRESULT hrError) { OnWMError(hrError); }, &pStatusCallback));
    // Kept before the next call that can fail, so that Close finds the callback and lets it go.
    // The callback holds a bare this, which is why it must not outlive the run.
    m_pStatusCallback = pStatusCallback.p;
    KM_TRY(m_graph.m_profileWrapper.GetSignalType(signalType));
    if (KMTWindowsMedia::IsInterlacedSignal(signalType))
        KMTWindowsMedia::SetBufferPassCallback(m_graph.m_pFileWriter, signalType, &pBufferPassCallback);
    return S_OK;
}

HRESULT CGraphRun::Start()
{
    // Without a clock the graph runs as fast as its filters can.
    KM_TRY(CComQIPtr<IMediaFilter>(m_graph.m_pGraphBuilder)->SetSyncSource(nullptr));
    return Report(CComQIPtr<IMediaControl>(m_graph.m_pGraphBuilder)->Run());
}

void CGraphRun::Close(LONGLONG durationForTags)
{
    // The order matters. The encoder's files are found through the writer, so they go while it is
    // still there; then the references to the sink are dropped, the graph is cleared, and the tags
    // are written into a file that the sink has let go.
    m_passes.DeleteEncoderFiles();
    m_pStatusCallback = nullptr;
    m_target.Close();
    m_graph.m_pFileWriter = nullptr; // closes the target
    if (m_graph.m_pGraphBuilder)
    {
        DirectShowHelper::ClearGraph(m_graph.m_pGraphBuilder);
        m_graph.m_pGraphBuilder = nullptr;
        // A cancelled or failed run skips this. Since the graph pointer is null by now, a second
        // Close doesn't complete the target again.
        if (m_bFinished)
            m_target.Complete(durationForTags);
    }
    m_passes.DeleteFiles();
}

// -------------------------------------------------------------------------------------------------------- the wait
HRESULT CGraphRun::Wait(IKMTranscoderController& controller)
{
    if (!m_graph.m_pGraphBuilder || !m_graph.m_pProgress)
        return E_POINTER;
    // Lives until Wait returns, so it covers all passes.
    const CAutoPreventPause preventPause(controller, !CanPauseGraph(m_graph.m_pGraphBuilder));
    m_graph.m_pProgress->SetProgress(0.0);
    for (ULONG pass = 1; pass <= m_graph.m_nPassCount; ++pass)
    {
        KM_TRY(Report(m_passes.Prepare(pass)));
        KM_TRY(RunPass(pass, controller));
        // Cancelled: m_bFinished stays false, so Close won't complete the target, though the
        // result is S_OK.
        if (!m_bPassIsDone)
            return S_OK;
    }
    m_graph.m_pProgress->SetProgress(1.0);
    m_bFinished = true;
    return S_OK;
}

// A pass that the user cancelled isn't done.
HRESULT CGraphRun::RunPass(ULONG pass, IKMTranscoderController& controller)
{
    // A pass that has just ended still goes through the checks below, so an error or an abort that
    // came at the same moment wins over its completion.
    for (m_bPassIsDone = false; !m_bPassIsDone;)
    {
        KM_TRY(WaitForEvents(controller.GetAbortEvent()));
        // A value of 0.0 means that the position isn't known, and is not shown, so that the
        // display doesn't fall back to the start.
        if (const double progress = m_bPassIsDone ? 0.0 : GetPassProgress(pass); progress > 0.0)
            m_graph.m_pProgress->SetProgress(progress);
        // Read once, because the writer's thread may set it at any time: the value tested is then
        // the value returned.
        if (const HRESULT hr = m_hrInternalError; FAILED(hr))
        {
            KM_LOG(Info, L"internal error was set by the derived class");
            HandleEvents(); // its event may have come just now, and gives the job its error code
            return hr;
        }
        if (controller.IsAbortRequested())
        {
            KM_LOG(Info, L"canceled by user");
            m_target.Delete();
            // The last event may have ended the pass already; without this Wait would go on to the
            // next pass or report a finished run.
            m_bPassIsDone = false;
            return S_OK;
        }
        if (controller.IsPauseRequested())
            KM_TRY(WaitWhilePaused(controller));
        if (!m_bPassIsDone && m_graph.IsWindowsMedia() && OnAsfMuxerDeadlockCheck())
            return E_FAIL;
    }
    return S_OK;
}

// Until something happens, at most 200 ms.
HRESULT CGraphRun::WaitForEvents(HANDLE hAbortEvent)
{
    const CComQIPtr<IMediaEventEx> pEvents(m_graph.m_pGraphBuilder);
    LONG_PTR eventHandle = 0;
    KM_TRY(pEvents ? pEvents->GetEventHandle(&eventHandle) : E_NOINTERFACE);
    const HANDLE handles[] = {reinterpret_cast<HANDLE>(eventHandle), hAbortEvent};
    // Without an abort event the second handle is null and must not be waited for.
    const DWORD handleCount = hAbortEvent ? 2 : 1;
    const DWORD outcome = MsgWaitForMultipleObjects(handleCount, handles, FALSE, 200, QS_ALLINPUT);
    if (outcome == WAIT_OBJECT_0)
        return HandleEvents();
    // The index for messages follows the last handle: 2 with an abort event, 1 without. It is
    // therefore tested before the abort event's index 1, which would otherwise take a message for
    // an abort when there is one handle.
    if (outcome == WAIT_OBJECT_0 + handleCount)
        PumpMessages();
    else if (outcome != WAIT_OBJECT_0 + 1 && outcome != WAIT_TIMEOUT)
        return E_FAIL;
    // An abort and a timeout need nothing here, as RunPass asks the controller itself after each
    // wait.
    return S_OK;
}

// All that have come; the first failure stays.
HRESULT CGraphRun::HandleEvents()
{
    // Events after a failed one are still handled. An EC_COMPLETE behind an EC_ERRORABORT sets
    // m_bPassIsDone, yet the failure is what comes back.
    HRESULT hr = S_OK;
    DirectShowHelper::TakeGraphEvents(CComQIPtr<IMediaEvent>(m_graph.m_pGraphBuilder),
                                      [&](LONG code, LONG_PTR parameter1, LONG_PTR parameter2) {
                                          const HRESULT hrEvent = HandleEvent(code, parameter1, parameter2);
                                          hr = FAILED(hr) ? hr : hrEvent;
                                      });
    return hr;
}

HRESULT CGraphRun::HandleEvent(LONG code, LONG_PTR parameter1, LONG_PTR parameter2)
{
    switch (code)
    {
    // Which of these three codes ends a pass depends on the filter and the pass, so they are
    // treated alike.
    case EC_COMPLETE:
        KM_LOG(Info, L"EC_COMPLETE");
        m_bPassIsDone = true;
        return S_OK;
    case EC_ANALYSIS_COMPLETE:
        KM_LOG(Info, L"EC_ANALYSIS_COMPLETE");
        m_bPassIsDone = true;
        return S_OK;
    case EC_PREPROCESS_COMPLETE:
        KM_LOG(Info, L"EC_PREPROCESS_COMPLETE");
        m_bPassIsDone = true;
        return S_OK;
    case EC_USERABORT:
        KM_LOG(Info, L"EC_USERABORT");
        return E_FAIL;
    case EC_ERRORABORT:
        KM_LOG(Info, L"EC_ERRORABORT");
        // The first parameter of this event is the HRESULT of the filter that gave up.
        return HandleErrorAbort(static_cast<HRESULT>(parameter1));
    default:
        KM_LOG(Info, L"EventCode: 0x%08X, Param1: %I64d, Param2: %I64d", code, static_cast<LONGLONG>(parameter1),
               static_cast<LONGLONG>(parameter2));
        return S_OK;
    }
}

HRESULT CGraphRun::HandleErrorAbort(HRESULT hrError)
{
    switch (static_cast<ULONG>(hrError))
    {
    case 0xC00D080D: // of the Windows Media writer; the file is fine
    case 0xC00D002F:
        // Without a callback the event is passed over. With one its answer decides, and a refusal
        // ends the wait without an error code from here.
        return !m_excuseError || m_excuseError() ? S_OK : E_FAIL;
    default:
        // The cause survives as the job's error code; the caller gets a plain E_FAIL.
        Report(hrError);
        return E_FAIL;
    }
}

// Gives the result back unchanged, so it can be wrapped around a call. Successful results set no
// code.
HRESULT CGraphRun::Report(HRESULT hr)
{
    const auto tell = [this](KMT_Error code) { m_graph.m_pProgress->SetErrorCode(code); };
    // Compared as unsigned, since the hexadecimal labels don't fit into a signed HRESULT.
    switch (static_cast<ULONG>(hr))
    {
    case 0x800700DF: // the file is too large
        tell(KMT_Error_Mp3HDFormatLimit);
        break;
    case static_cast<ULONG>(NS_E_INVALID_CODEC_SETTING):
        tell(KMT_Error_BuildEncoderGraph);
        break;
    case static_cast<ULONG>(VIDEODISC_E_COPY_PROTECTED):
        tell(KMT_Error_CopyProtected);
        break;
    case static_cast<ULONG>(E_OUTOFMEMORY):
        tell(KMT_Error_OutOfMemory);
        break;
    case static_cast<ULONG>(STG_E_MEDIUMFULL): // that of the target, or of the temporary files
    case static_cast<ULONG>(HRESULT_FROM_WIN32(ERROR_DISK_FULL)):
    case static_cast<ULONG>(HRESULT_FROM_WIN32(ERROR_HANDLE_DISK_FULL)):
        tell(KMT_Error_NotEnoughSpace);
        break;
    default:
        // Reached by failures without a case of their own: a full disk keeps its code even if the
        // client's stream has refused bytes.
        if (FAILED(hr) && m_target.HasRefusedBytes())
            tell(KMT_Error_NotValidTarget);
    }
    return hr;
}

void CGraphRun::OnWMError(HRESULT hrError)
{
    KM_LOG(Error, L"WM Error: 0x%08X -> generate EC_ERRORABORT", hrError);
    // The event goes out before m_hrInternalError is set. RunPass fetches the events once more
    // when it sees that value, and so finds this one and its error code.
    if (const CComQIPtr<IMediaEventSink> sink(m_graph.m_pGraphBuilder); sink)
        sink->Notify(EC_ERRORABORT, hrError, 0);
    // With a callback the event alone decides, through HandleErrorAbort on the waiting thread.
    if (!m_excuseError)
        m_hrInternalError = hrError;
}

// ----------------------------------------------------------------------------------------------------------- pauses
HRESULT CGraphRun::WaitWhilePaused(IKMTranscoderController& controller)
{
    // RunPass comes back here after its next wait if the pause is still wanted.
    if (FAILED(OnPauseProcessing()))
    {
        KM_LOG(Error, L"pause processing failed");
        return S_OK; // tried again as long as the client wants it
    }
    KM_LOG(Info, L"pause event from user");
    controller.WaitForResume();
    KM_LOG(Info, L"resume event from user");
    return OnResumeProcessing();
}

// A filter that can hold the data back; the graph goes on running then.
CComPtr<IDataFlowControl> CGraphRun::FindDataFlowControl()
{
    // Pause and resume both search in this order, source, writer, then any filter of the graph, so
    // that the resume reaches the filter that was paused.
    if (m_graph.m_pSourceControl)
        return m_graph.m_pSourceControl;
    CComPtr<IDataFlowControl> control = CComQIPtr<IDataFlowControl>(m_graph.m_pFileWriter);
    if (!control)
        DirectShowHelper::QueryGraphInterface(m_graph.m_pGraphBuilder, &control);
    return control;
}

HRESULT CGraphRun::OnPauseProcessing()
{
    if (const auto pDataFlowControl = FindDataFlowControl())
        return KM_CALL(pDataFlowControl->PauseDataFlow());
    const CComQIPtr<IMediaControl> pMediaControl(m_graph.m_pGraphBuilder);
    return KM_CALL(pMediaControl->Pause());
}

HRESULT CGraphRun::OnResumeProcessing()
{
    if (const auto pDataFlowControl = FindDataFlowControl())
        return KM_CALL(pDataFlowControl->ResumeDataFlow());
    const CComQIPtr<IMediaControl> pMediaControl(m_graph.m_pGraphBuilder);
    OAFilterState fs = State_Stopped;
    // Waits until a change of state is complete. A graph that was stopped meanwhile is not started
    // again.
    KM_CHECK_CALL(pMediaControl->GetState(INFINITE, &fs));
    return fs == State_Stopped ? S_OK : KM_CALL(pMediaControl->Run());
}

// -------------------------------------------------------------------------------------------------------- positions
double CGraphRun::GetPassProgress(ULONG pass)
{
    const CComQIPtr<IMediaSeeking> seeking(m_graph.m_pGraphBuilder);
    const LONGLONG duration = m_graph.m_llDuration;
    LONGLONG position = 0, begin = m_graph.m_nRangeBegin;
    if (!seeking || FAILED(seeking->GetCurrentPosition(&position)))
        return 0.0;
    // Some graphs stay at 0 while the encoder's inner graph does the work. The muxer's position is
    // then used, and counted from 0 instead of from the start of the range.
    if (position == 0 && GetInnerMuxerPosition(&position))
        begin = 0;
    // Here 0.0 stands for unknown. The test of the pass also keeps pass - 1 from wrapping around.
    if (duration <= 0 || position <= 0 || position - begin > duration || pass == 0)
        return 0.0;
    // Each pass takes an equal share. With two passes, a duration of 100 and a range from 20,
    // position 70 in pass 2 gives (100 + 50) / 200 = 0.75.
    return (static_cast<double>((pass - 1) * duration) + static_cast<double>(position - begin)) /
           static_cast<double>(m_graph.m_nPassCount * duration);
}

bool CGraphRun::GetInnerMuxerPosition(LONGLONG* position)
{
    const CComPtr<IFilterGraph> inner = GetInnerGraph(m_graph.m_pGraphBuilder);
    // Stops at the first muxer that tells its position; one that is absent or fails leaves the
    // question to the next.
    return inner && std::ranges::any_of(Muxers, [&](const CLSID& clsid) {
               CComPtr<IBaseFilter> muxer;
               if (FAILED(DirectShowHelper::FindFilterByCLSID(inner, clsid, &muxer)))
                   return false;
               const CComQIPtr<IMediaSeeking> seeking(muxer);
               return seeking && SUCCEEDED(seeking->GetCurrentPosition(position));
           });
}

bool CGraphRun::OnAsfMuxerDeadlockCheck()
{
    const CComQIPtr<IMediaSeeking> seeking(m_graph.m_pGraphBuilder);
    const LONGLONG begin = m_graph.m_nRangeBegin, duration = m_graph.m_llDuration;
    LONGLONG position = 0;
    if (!seeking || FAILED(seeking->GetCurrentPosition(&position)))
        return false;
    // With onlyInRange, a range from 100 with a duration of 50 is watched from 100 to 150, both
    // included. Otherwise watching begins as soon as the position has left 0.
    const bool isWatched =
        m_standstill.onlyInRange ? duration > 0 && position >= begin && position <= begin + duration : position != 0;
    if (!isWatched)
        return false;
    // While the client is asked on a thread of the graph, that waits for the answer.
    if (std::exchange(m_llLastPosition, position) != position || CClientCall::IsOnOtherThreads())
        m_patience = CPatience(std::chrono::milliseconds(m_standstill.longest));
    if (!m_patience.IsOver())
        return false;
    KM_LOG(Warning, m_standstill.warning);
    m_graph.m_pProgress->SetErrorCode(KMT_Error_CannotUseSource); // stopping may take long
    return true;
}
