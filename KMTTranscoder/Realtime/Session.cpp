// A session's life: its graph is built, run, read and destroyed.
#include "KMTTranscoder/Realtime/Session.h"

#include "Helper/GraphEvents.h"
#include "KMTTranscoder/GraphBuilders/KMTTranscoderDirectShowGraphFactoryRegistry.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "KMTTranscoder/Realtime/SourcePins.h"

#include <WorkInProgress.h>
#include <comutils.h>

#include <iterator>

namespace
{
constexpr DWORD ReadTimeoutMS = 60000;

// Keeps the session alive while the client reads.
class CKMTTranscoderSessionHoldingISequentialStreamWrapper : public CComObjectRootEx<CComMultiThreadModel>,
                                                             public ISequentialStream
{
public:
    BEGIN_COM_MAP(CKMTTranscoderSessionHoldingISequentialStreamWrapper)
    COM_INTERFACE_ENTRY(ISequentialStream)
    END_COM_MAP()

    // The reader goes first: that frees a writer at a full FIFO, for which the end of the session would wait.
    void FinalRelease()
    {
        m_pReader.Release();
        // The session has a second reference to the same FIFO in m_run.pFifo, which would
        // otherwise keep it alive until the graph is destroyed.
        if (m_pSession)
            m_pSession->ForgetReader();
    }
    // In a forked process the last reference is given back at once, so the count goes from 0 to 1
    // and FinalRelease does not run. The destruction would otherwise deal with a worker thread
    // that this process does not have.
    ULONG InternalRelease()
    {
        const ULONG left = CComObjectRootEx::InternalRelease();
        return left == 0 && m_pSession && m_pSession->IsOfParent() ? InternalAddRef() : left;
    }

    HRESULT Read(void* pv, ULONG cb, ULONG* pcbRead) override
    try
    {
        ULONG ignored = 0;
        // Callers may pass null for pcbRead. The count is cleared first, so a failure reports 0
        // bytes.
        ULONG& read = pcbRead ? *pcbRead : ignored;
        read = 0;
        return m_pReader ? m_pSession->Read(*m_pReader, static_cast<BYTE*>(pv), cb, read) : E_UNEXPECTED;
    }
    KM_END_METHOD
    HRESULT Write(const void*, ULONG, ULONG*) override { return E_NOTIMPL; }

    CComPtr<IKMPCSequentialReader> m_pReader;
    // The session holds the FIFO but not this wrapper, so the two do not keep each other alive in
    // a circle.
    CComPtr<CComObject<CKMTTranscoderDirectShowDefaultSession>> m_pSession;

private:
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CKMTTranscoderSessionHoldingISequentialStreamWrapper"};
};

bool IsSessionSupported(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile)
{
    const CGraphFactoryRegistryHolder registry;
    CProfileWrapper profileWrapper(pProfile);
    return registry && registry->IsSourceSupported(nullptr, pObjectInfo, profileWrapper) &&
           registry->IsEncodingSupported(nullptr, pObjectInfo, profileWrapper);
}
} // namespace

HRESULT CheckSessionArguments(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile)
{
    if (!pObjectInfo || !pProfile)
        return E_POINTER;
    CComBSTR bstrType;
    KM_TRY(pProfile->GetType(&bstrType));
    return IsEqualString(bstrType, KMT_PROFILETYPE_REALTIME) ? S_OK : E_INVALIDARG;
}

// A profile of another type is an answer here, S_OK with VARIANT_FALSE, whereas
// CheckSessionArguments makes it an error. The answer is set to false before anything can fail.
HRESULT CanCreateSession(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile, VARIANT_BOOL* pCan)
{
    KM_OUT(pCan);
    *pCan = VARIANT_FALSE;
    if (!pObjectInfo || !pProfile)
        return E_POINTER;
    CComBSTR bstrType;
    KM_TRY(pProfile->GetType(&bstrType));
    if (IsEqualString(bstrType, KMT_PROFILETYPE_REALTIME) && IsSessionSupported(pObjectInfo, pProfile))
        *pCan = VARIANT_TRUE;
    return S_OK;
}

// -------------------------------------------------------------------------------------------------- beginning and end
HRESULT CKMTTranscoderDirectShowDefaultSession::CreateValidProfileFromProfile(IKMRTTObjectInfo* pObjectInfo,
                                                                              IKMTranscoderProfile* pProfile,
                                                                              IKMTranscoderProfile** ppValidProfile)
{
    KM_PROFILE_SCOPE();
    KM_OUT(ppValidProfile);
    KM_TRY(CheckSessionArguments(pObjectInfo, pProfile));
    const CGraphFactoryRegistryHolder registry;
    KM_TRY(registry.Result());
    return registry->CreateValidProfileFromProfile(nullptr, pObjectInfo, pProfile, ppValidProfile);
}

HRESULT CKMTTranscoderDirectShowDefaultSession::CreateSession(IKMRTTObjectInfo* pObjectInfo,
                                                              IKMTranscoderProfile* pProfile,
                                                              CComObject<Session>** ppSession)
{
    KM_PROFILE_SCOPE();
    KM_OUT(ppSession);
    // Owned locally until the profile is settled, so a failure on the way releases the new
    // session.
    CComPtr<CComObject<Session>> pSession;
    KM_TRY(CComUtils::CreateComObject(&pSession));
    // Stages and encoders must read the same values, and other sessions share the client's profile.
    KM_TRY(CreateValidProfileFromProfile(pObjectInfo, pProfile, &pSession->m_pProfile));
    pSession->m_pObjectInfo = pObjectInfo;
    return pSession.CopyTo(ppSession);
}

// The container goes to each stage of graph building, so the options must be in it before
// PrepareSessionRealtime. The source info is also kept as a member because the session itself
// fills it in.
HRESULT CKMTTranscoderDirectShowDefaultSession::FinalConstruct()
{
    CComPtr<CComObject<COptionAudioStream>> pOptionAudioStream;
    KM_TRY(CComUtils::CreateComObject(&m_pOptionContainer));
    KM_TRY(CComUtils::CreateComObject(&m_pOptionGetSourceInfo));
    KM_TRY(m_pOptionContainer->AddOptionFromObject(KMT_OPTION_GETSOURCEINFO, m_pOptionGetSourceInfo));
    KM_TRY(CComUtils::CreateComObject(&pOptionAudioStream));
    return m_pOptionContainer->AddOptionFromObject(KMT_OPTION_AUDIOSTREAM, pOptionAudioStream);
}

void CKMTTranscoderDirectShowDefaultSession::FinalRelease()
{
    KM_LOG(Info, L"Releasing CKMTTranscoderDirectShowDefaultSession");
    DestroyGraph();
    m_pObjectInfo.Release();
    KM_LOG(Info, L"Transcodersession successfully terminated");
}

// Must be called without m_lock: the worker takes the lock for its last EndRun, so waiting for it
// with the lock held would never end. The graph is stopped again afterwards for the case that no
// worker ran. A failed stop is returned, but everything is released all the same.
HRESULT CKMTTranscoderDirectShowDefaultSession::DestroyGraph()
{
    KM_PROFILE_SCOPE();
    if (m_workerThread.IsRunning())
    {
        m_stopEvent.Set();
        m_workerThread.Wait();
    }
    const HRESULT hr = m_pGraph ? StopGraph() : S_OK;
    m_run.pFifo.Release();
    m_videoPinList.clear();
    m_audioPinList.clear();
    m_pGraph.Release();
    return hr;
}

// ------------------------------------------------------------------------------------------------------------ building
HRESULT CKMTTranscoderDirectShowDefaultSession::PrepareSessionRealtime()
{
    KM_PROFILE_SCOPE();
    const WorkInProgress work;
    if (work.IsTooLate())
        return E_ABORT;
    // StartSessionRealtime calls this with the lock already held, which works because the mutex is
    // recursive.
    const std::lock_guard lock(m_lock);
    KM_TRY(m_pGraph.CoCreateInstance(CLSID_FilterGraph));
    const CGraphFactoryRegistryHolder registry;
    KM_TRY(registry.Result());

    KM_LOG(Info, L"Building source graph");
    CProfileWrapper profileWrapper(m_pProfile);
    PinList subpicturePinList;
    // A failure is returned only after LogGraph, so the log also shows a graph that was left half
    // built.
    const HRESULT hr = registry->BuildSourceGraph(m_pOptionContainer, m_pObjectInfo, profileWrapper, m_pGraph,
                                                  m_videoPinList, m_audioPinList, subpicturePinList);
    LogGraph();
    LeaveOutDts(m_audioPinList);
    m_pOptionGetSourceInfo->Reset();
    return FAILED(hr) ? hr : DescribeSourcePins(m_videoPinList, m_audioPinList, *m_pOptionGetSourceInfo);
}

HRESULT CKMTTranscoderDirectShowDefaultSession::StartSessionRealtime(ISequentialStream** ppSequentialStream)
{
    KM_PROFILE_SCOPE();
    KM_OUT(ppSequentialStream);
    const WorkInProgress work;
    if (work.IsTooLate())
        return E_ABORT;
    const std::lock_guard lock(m_lock);
    if (!m_pGraph)
        KM_TRY(PrepareSessionRealtime());
    CComPtr<IKMPCSequentialReader> pReader;
    CComPtr<IMediaFilter> pMediaFilter;
    CComPtr<CComObject<CKMTTranscoderSessionHoldingISequentialStreamWrapper>> pStream;
    KM_TRY(CompleteGraph(&pReader));
    KM_TRY(pReader.QueryInterface(&m_run.pFifo));
    KM_TRY(m_pGraph.QueryInterface(&pMediaFilter));
    // Without a clock the filters do not wait for presentation times, so encoding runs as fast as
    // data flows. The full FIFO is then what slows it to the client's pace. The graph must still
    // be stopped for this call.
    KM_TRY(pMediaFilter->SetSyncSource(nullptr));
    KM_TRY(CComUtils::CreateComObject(&pStream));
    pStream->m_pReader = pReader;
    // From here on a failing return destroys pStream, whose FinalRelease calls ForgetReader. That
    // takes m_lock again on this same thread, which the recursive mutex allows.
    pStream->m_pSession = static_cast<CComObject<Session>*>(this);

    m_run.isStarted = true;
    m_run.startMS = 0;
    // This waits with m_lock held, so the worker has to set the event before it first takes the
    // lock. Once it is set, the worker's own WorkInProgress is in place.
    if (m_workerThread.Start()) // without it, events are taken only when a read comes short
        m_startedEvent.Wait(INFINITE);
    KM_TRY(m_llNextPositionMS != 0 ? SetCurrentPosition(m_llNextPositionMS) : RunGraph());
    return pStream.QueryInterface(ppSequentialStream);
}

HRESULT CKMTTranscoderDirectShowDefaultSession::CompleteGraph(IKMPCSequentialReader** ppReader)
{
    const CGraphFactoryRegistryHolder registry;
    KM_TRY(registry.Result());
    CProfileWrapper profileWrapper(m_pProfile);

    KM_LOG(Info, L"Building transforming graph");
    // Each stage takes the open pins that the one before left in the two lists and puts its own
    // there. A failure is carried along in hr, which skips the later stages but not LogGraph.
    HRESULT hr = registry->AppendTransformGraph(m_pOptionContainer, m_pObjectInfo, profileWrapper, m_pGraph,
                                                m_videoPinList, m_audioPinList);
    // Read between the stages, while the lists show what came through the transforms and the
    // encoders have not yet used the pins.
    m_pOptionGetSourceInfo->SetHasVideo(!m_videoPinList.empty());
    m_pOptionGetSourceInfo->SetHasAudio(!m_audioPinList.empty());

    KM_LOG(Info, L"Building encoder graph");
    PinList noSubpictures;
    CComPtr<IBaseFilter> pSinkFilter;
    if (SUCCEEDED(hr))
        hr = registry->AppendEncoderGraph(m_pOptionContainer, m_pObjectInfo, profileWrapper, m_pGraph, m_videoPinList,
                                          m_audioPinList, noSubpictures, &pSinkFilter);
    if (SUCCEEDED(hr))
        hr = ValidateGraph(pSinkFilter);
    LogGraph();
    return FAILED(hr) ? hr : registry->GetSequentialReader(pSinkFilter, ppReader);
}

// Filters that nothing is connected to go first, or they could be counted below. Then exactly one
// filter without output pins may be left: a second one would mean that a stream ends somewhere
// other than in the sink.
HRESULT CKMTTranscoderDirectShowDefaultSession::ValidateGraph(IBaseFilter* pSinkFilter)
{
    KM_PROFILE_SCOPE();
    if (!m_pGraph || !pSinkFilter)
        return E_POINTER;
    KM_TRY(DirectShowHelper::RemoveUnconnectedFilters(m_pGraph, 1, &pSinkFilter));
    return DirectShowHelper::CountFiltersWithoutOutputPins(m_pGraph) == 1 ? S_OK : E_FAIL;
}

void CKMTTranscoderDirectShowDefaultSession::LogGraph(const KMRuntimeLogger::Location& caller)
{
    std::wstring description;
    if (KMRuntimeLogger::IsLoggerAvailable() && SUCCEEDED(DirectShowHelper::GetGraphDescription(m_pGraph, description)))
        KMRuntimeLogger::LogSite(KMRuntimeLogger::Severity::Info, caller,
                                 [&] { return KMRuntimeLogger::FormatString(L"Graph: %s", description); });
}

// ---------------------------------------------------------------------------------------------------------------- runs
HRESULT CKMTTranscoderDirectShowDefaultSession::RunGraph()
{
    CComPtr<IMediaControl> pControl;
    KM_TRY(m_pGraph.QueryInterface(&pControl));
    KM_TRY(pControl->Run());
    OAFilterState state{};
    // Run may return while filters are still changing state. This gives them up to 2000 ms, and
    // taking longer is not treated as a failure.
    pControl->GetState(2000, &state);
    return S_OK;
}

HRESULT CKMTTranscoderDirectShowDefaultSession::StopGraph()
{
    // A streaming thread may be blocked writing to a full FIFO, and Stop would wait for that
    // thread, so the writer is freed first.
    if (m_run.pFifo)
        m_run.pFifo->FreeWriter();
    CComPtr<IMediaControl> pControl;
    KM_TRY(m_pGraph.QueryInterface(&pControl));
    return pControl->Stop();
}

// What is in the FIFO stays readable.
void CKMTTranscoderDirectShowDefaultSession::EndRun(HRESULT hrResult)
{
    // The first failure is kept: after an encoder's E_FAIL, the worker's closing E_ABORT changes
    // nothing. A success can still be replaced.
    if (SUCCEEDED(m_run.hrEnd))
        m_run.hrEnd = hrResult;
    StopGraph();
    // Comes after the stop, when the filters have ceased to write, so the end follows the last
    // byte.
    if (m_run.pFifo)
        m_run.pFifo->EndStream();
}

// Handling the old events may call EndRun, which ends the FIFO's stream, so RestartStream comes
// after that. It also needs the old count of received bytes, so m_run is replaced only then. The
// new run keeps the FIFO but starts with no bytes received and no failure.
HRESULT CKMTTranscoderDirectShowDefaultSession::RestartAt(LONGLONG llPosition)
{
    HRESULT hr = StopGraph();
    HandleEvents(); // the last ones of the run before
    if (m_run.pFifo)
        m_run.pFifo->RestartStream(llPosition == 0, m_run.received);
    m_run = {.isStarted = true, .startMS = llPosition, .pFifo = m_run.pFifo};

    CComPtr<IMediaSeeking> pSeeking;
    // DirectShow counts in units of 100 ns, 10000 to the millisecond: 1500 ms becomes 15000000.
    LONGLONG start = llPosition * 10000;
    if (SUCCEEDED(hr))
        hr = m_pGraph.QueryInterface(&pSeeking);
    if (SUCCEEDED(hr))
        hr = pSeeking->SetPositions(&start, AM_SEEKING_AbsolutePositioning, nullptr, AM_SEEKING_NoPositioning);
    if (SUCCEEDED(hr))
        hr = RunGraph();
    // Ends the FIFO's stream too, so a reader waiting in it learns of the failure from hrEnd
    // instead of sitting out its timeout.
    if (FAILED(hr))
        EndRun(hr);
    return hr;
}

LONG CKMTTranscoderDirectShowDefaultSession::HandleEventsUntilStopped()
{
    const WorkInProgress work([this] {
        m_stopEvent.Set();
        return true;
    });
    // Comes before any use of m_lock, which StartSessionRealtime holds while it waits for this
    // event.
    m_startedEvent.Set();
    const CComQIPtr<IMediaEventEx> pEvents(m_pGraph);
    LONG_PTR graphEvent = 0;
    if (!pEvents || FAILED(pEvents->GetEventHandle(&graphEvent)) || !graphEvent)
        return 0;
    const HANDLE handles[] = {reinterpret_cast<HANDLE>(graphEvent), m_stopEvent.GetHandle()};
    // The wait itself is done without the lock, so seeks and reads can go on. If both handles are
    // signalled, the lower index wins: graph events are taken before the stop is obeyed.
    while (WaitForMultipleObjects(std::size(handles), handles, FALSE, INFINITE) == WAIT_OBJECT_0)
    {
        const std::lock_guard lock(m_lock);
        HandleEvents();
    }
    const std::lock_guard lock(m_lock);
    EndRun(E_ABORT);
    return 0;
}

// Called by the worker, by Read and by RestartAt, each time with m_lock held. Whoever comes first
// empties the queue; the others find the outcome in m_run.
void CKMTTranscoderDirectShowDefaultSession::HandleEvents()
{
    const CComQIPtr<IMediaEventEx> pEvents(m_pGraph);
    DirectShowHelper::TakeGraphEvents(pEvents, [this](LONG code, LONG_PTR parameter1, LONG_PTR) {
        const auto hrEvent = static_cast<HRESULT>(parameter1);
        // For an abort the first parameter is the error. Should it hold a success code, E_FAIL
        // stands in, or EndRun would record a good end.
        if (code == EC_COMPLETE)
            EndRun(S_OK);
        else if (code == EC_ERRORABORT && !IsEmptyRest(hrEvent))
            EndRun(FAILED(hrEvent) ? hrEvent : E_FAIL);
    });
}

// Encoders take it for a failure when they get nothing, but after a seek to the very end that is all there is.
bool CKMTTranscoderDirectShowDefaultSession::IsEmptyRest(HRESULT hrFailure) const
{
    constexpr LONGLONG toleranceMS = 1000; // streams end a little before the duration that their file tells
    // With a duration of 90000 ms, a start at 89500 leaves 500 and counts as an empty rest, while
    // one at 60000 leaves 30000 and does not. A run from 0 that yields nothing remains a failure.
    return hrFailure == HRESULT_FROM_WIN32(ERROR_INVALID_DATA) && m_run.startMS > 0 &&
           m_llDuration - m_run.startMS <= toleranceMS;
}

// ------------------------------------------------------------------------------------------------------------- reading
HRESULT CKMTTranscoderDirectShowDefaultSession::Read(IKMPCSequentialReader& reader, BYTE* pBuffer, ULONG count,
                                                     ULONG& read)
{
    // Goes round again only when a seek came in between; the bytes are then dropped and the whole
    // buffer is filled anew. They are counted after that check, so received covers just what the
    // client gets from the present run.
    for (;;)
    {
        read = 0;
        const HRESULT hr = reader.Read(pBuffer, count, &read, ReadTimeoutMS);
        if (FAILED(hr))
            return hr;
        const std::lock_guard lock(m_lock);
        if (m_run.pFifo && m_run.pFifo->HasRestarted()) // another thread's seek: these bytes are from before
            continue;
        m_run.received += read;
        if (read == count)
            return hr;
        HandleEvents(); // a failure is told before the end that follows from it
        // If 1000 of 4096 bytes arrive before a failure, the client gets them with S_OK, and its
        // next read, with 0 bytes, returns hrEnd. Without a failure the reader's own result is
        // passed on.
        if (SUCCEEDED(m_run.hrEnd))
            return hr;
        // S_FALSE would look like the end of a whole stream: the client shall read once more.
        return read > 0 ? S_OK : m_run.hrEnd;
    }
}

// The graph may go on after this, which is why StopGraph, EndRun and RestartAt test pFifo for
// null.
void CKMTTranscoderDirectShowDefaultSession::ForgetReader()
{
    const std::lock_guard lock(m_lock);
    m_run.pFifo.Release();
}
