// One viewer's graph: it encodes a source into a FIFO, as fast as the client reads from it.
#pragma once

#include "Helper/DirectShowHelper.h"
#include "Interfaces/KMTProfiles.h"
#include "Interfaces/KMTRealtime.h"
#include "KMTTranscoder/Options/MetaDataOptions.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "Runtime/Foundation.h"
#include "Runtime/RunnableThread.h"
#include "Runtime/SequentialReaderControl.h"
#include "Runtime/WatchedVariable.h"

#include <mutex>

// E_POINTER for a missing argument, E_INVALIDARG for a profile of another type than realtime.
HRESULT CheckSessionArguments(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile);
// Is it a realtime profile, and do graph factories take it and the source?
HRESULT CanCreateSession(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile, VARIANT_BOOL* pCan);

// The lock is held while the graph is built, stopped, moved or asked, and while its events are taken, so an event
// always belongs to the present run. It is free while a read waits for data; the graph's threads never take it.
class CKMTTranscoderDirectShowDefaultSession : public CComObjectRootEx<CComMultiThreadModel>,
                                               public IKMRTTTranscoderSessionStats,
                                               public IKMRTTTranscoderSessionRealtime
{
    using Session = CKMTTranscoderDirectShowDefaultSession;

public:
    BEGIN_COM_MAP(CKMTTranscoderDirectShowDefaultSession)
    COM_INTERFACE_ENTRY(IKMRTTTranscoderSessionStats)
    COM_INTERFACE_ENTRY(IKMRTTTranscoderSessionRealtime)
    END_COM_MAP()

    static HRESULT CreateSession(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                 CComObject<Session>** ppSession);
    static HRESULT CreateValidProfileFromProfile(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                                 IKMTranscoderProfile** ppValidProfile);
    HRESULT FinalConstruct();
    void FinalRelease();
    ULONG InternalRelease()
    {
        const ULONG left = CComObjectRootEx::InternalRelease();
        return left == 0 && IsOfParent() ? InternalAddRef() : left;
    }
    // In a forked process, which has none of its threads: session and stream stay there for good.
    bool IsOfParent() const { return m_workerThread.IsOfParent(); }

    // Each once, in this order: the source part, then the rest of the graph and its first run.
    HRESULT PrepareSessionRealtime();
    HRESULT StartSessionRealtime(ISequentialStream** ppSequentialStream);

    // For the session's stream.
    HRESULT Read(IKMPCSequentialReader& reader, BYTE* pBuffer, ULONG count, ULONG& read);
    void ForgetReader();

    HRESULT GetDuration(LONGLONG* pDuration) override;
    HRESULT GetEstimatedTargetSize(LONGLONG* pSize) override;
    HRESULT GetCurrentPosition(LONGLONG* pPosition) override;
    HRESULT GetCurrentSpeed(double* pSpeed) override;

    HRESULT CanSetCurrentPosition(LONGLONG llPosition, VARIANT_BOOL* pCan) override;
    HRESULT SetCurrentPosition(LONGLONG llPosition) override;
    HRESULT CanSetCurrentSpeed(double dblSpeed, VARIANT_BOOL* pCan) override;
    HRESULT SetCurrentSpeed(double dblSpeed) override;

private:
    template <class T> using Watched = KMRuntimeLogger::CRuntimeLoggerWatchedVariable<T>;
    template <class T> Watched<T> Watch(T value, const wchar_t* name)
    {
        return {value, name, KMRuntimeLogger::Severity::Info, L"KMTTranscoder", this, ClassName};
    }
    static constexpr wchar_t ClassName[] = L"CKMTTranscoderDirectShowDefaultSession";

    HRESULT CompleteGraph(IKMPCSequentialReader** ppReader);
    HRESULT ValidateGraph(IBaseFilter* pSinkFilter);
    void LogGraph(const KMRuntimeLogger::Location& caller = KMRuntimeLogger::Location::current());
    HRESULT DestroyGraph();

    HRESULT RunGraph();
    HRESULT StopGraph();
    HRESULT RestartAt(LONGLONG llPosition);
    void EndRun(HRESULT hrResult);
    LONG HandleEventsUntilStopped();
    void HandleEvents();
    bool IsEmptyRest(HRESULT hrFailure) const;

    LONGLONG FindDuration();

    std::recursive_mutex m_lock;
    CComPtr<IKMRTTObjectInfo> m_pObjectInfo;
    CComPtr<IKMTranscoderProfile> m_pProfile; // the session's own, valid copy
    CComPtr<IGraphBuilder> m_pGraph;
    CComPtr<CComObject<COptionContainer>> m_pOptionContainer;
    CComPtr<CComObject<COptionGetSourceInfo>> m_pOptionGetSourceInfo;
    DirectShowHelper::PinList m_videoPinList, m_audioPinList; // free outputs, between the stages

    Watched<double> m_dblCurrentSpeed = Watch(1.0, L"m_dblCurrentSpeed");
    Watched<LONGLONG> m_llDuration = Watch<LONGLONG>(-1, L"m_llDuration");
    Watched<LONGLONG> m_llEstimatedFileSize = Watch<LONGLONG>(-1, L"m_llEstimatedFileSize");
    Watched<LONGLONG> m_llNextPositionMS = Watch<LONGLONG>(0, L"m_llNextPositionMS"); // also a refused one

    // From one seek to the next.
    struct Run
    {
        bool isStarted = false; // else it is where the session will begin
        LONGLONG startMS = 0;
        CComPtr<ISequentialReaderControl> pFifo; // while the client has the stream
        ULONGLONG received = 0;                  // bytes that the client has
        HRESULT hrEnd = S_OK;                    // why it broke off
    };
    Run m_run;

    CWindowsEvent m_startedEvent, m_stopEvent; // of the worker
    CComThreadRunnableAdapter<Session> m_worker{this, &Session::HandleEventsUntilStopped};
    CRunnableThread m_workerThread{&m_worker, "Event Handler Thread"};
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, ClassName};
};
