// Converts files, tracks of an audio CD and timelines in the order of one list, on a thread of its own.
#include "KMTTranscoder/Helper/EditingEngineErrorCallback.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/OptionKavoDigitalExtraProfile.h"
#include "KMTTranscoder/TranscoderList/ListSources.h"
#include "KMTTranscoder/TranscoderManager/Configurators.h"
#include "KMTTranscoder/TranscoderManager/TranscoderKinds.h"
#include "KMTTranscoder/TranscoderManager/TranscoderRun.h"
#include "Runtime/Foundation.h"

#include <iterator>

namespace
{
// One COM object plays all the roles: transcoder, source, target, root configurator and receiver
// of the editing engine's errors. CListSources holds the items, m_run owns the thread and the stop
// event, and a CListWorker made for each run does the jobs. StartTranscoder claims the run and
// starts TranscoderWorker, which calls RunItems and finally raises Completed.
class CKMTranscoderList : public IKMTranscoder,
                          public IKMTranscoderOld,
                          public CConfiguratorList<IKMTranscoderSource>,
                          public CConfiguratorList<IKMTranscoderTarget>,
                          public CListSources,
                          public IKaEditingEngineErrorEventHandler
{
public:
    BEGIN_COM_MAP(CKMTranscoderList)
    COM_INTERFACE_ENTRY(IKMTranscoder)
    COM_INTERFACE_ENTRY(IKMTranscoderOld)
    COM_INTERFACE_ENTRY(IKMTranscoderSource)
    COM_INTERFACE_ENTRY(IKMTranscoderTarget)
    COM_INTERFACE_ENTRY(IKMTranscoderConfiguratorSourceFilesList)
    COM_INTERFACE_ENTRY(IKMTranscoderConfiguratorSourceAudioCd)
    COM_INTERFACE_ENTRY(IKMTranscoderItemConfigurator)
    COM_INTERFACE_ENTRY(IKMTranscoderConfiguratorTimeline)
    COM_INTERFACE_ENTRY(IKaEditingEngineErrorEventHandler)
    END_COM_MAP()

    CKMTranscoderList()
        : CConfiguratorList<IKMTranscoderSource>({KMT_CONFIGURATOR_SOURCE_FILESLIST, KMT_CONFIGURATOR_FOLDERPATH,
                                                  KMT_CONFIGURATOR_SOURCE_AUDIOCD, KMT_CONFIGURATOR_SOURCE_TIMELINE}),
          CConfiguratorList<IKMTranscoderTarget>({KMT_CONFIGURATOR_FOLDERPATH})
    {
    }
    HRESULT FinalConstruct();
    void FinalRelease(); // ends a run that goes on
    ULONG InternalRelease()
    {
        // When the count falls to 0, m_run may take over the last reference. The count then goes
        // back to 1 and that is what is returned, so ATL doesn't delete the object while the run
        // still needs it. Otherwise 0 goes through and the object is destroyed.
        const ULONG left = CListSources::InternalRelease();
        return left == 0 && m_run.TakesLastReference(GetUnknown()) ? InternalAddRef() : left;
    }

    HRESULT GetOptions(IKMTranscoderOptions** ppOptions) override { return GetItemOptions(ppOptions); }
    // Source, target and item configurator are further interfaces of this same object, so holding
    // one of them keeps the whole list alive.
    HRESULT GetSource(IKMTranscoderSource** ppSource) override { return HandOut(GetUnknown(), ppSource); }
    HRESULT GetTarget(IKMTranscoderTarget** ppTarget) override { return HandOut(GetUnknown(), ppTarget); }
    HRESULT GetItemConfigurator(IKMTranscoderItemConfigurator** ppRoot) override
    {
        return HandOut(GetUnknown(), ppRoot);
    }
    HRESULT GetProgress(IKMTranscoderProgress** ppRoot) override { return HandOut(m_pRootProgress, ppRoot); }
    HRESULT Subscribe(IKMCFEventHandler* pHandler, IKMCFEventContext* pContext,
                      IKMCFEventSubscription** ppSubscription) override
    {
        return m_EventSubscriptionManager.Subscribe(pHandler, pContext, ppSubscription);
    }
    HRESULT StartTranscoder() override;
    HRESULT CancelTranscoder() override;
    HRESULT CanPause(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT Pause() override { return E_NOTIMPL; }
    HRESULT IsPaused(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT Resume() override { return E_NOTIMPL; }

    // Each error gets a callback made for it alone. The engine hears S_OK even when none could be
    // made; a stop is requested through m_run and not through this result.
    HRESULT OnEditingEngineErrorText(const WCHAR* text, LONG number, LONG errorCode, BSTR context) override
    {
        if (const auto pCallback = MakeEditingEngineCallback())
            pCallback->OnEditingEngineErrorText(text, number, errorCode, context);
        return S_OK;
    }
    HRESULT OnEditingEngineErrorId(GUID id, LONG errorCode, BSTR context) override
    {
        if (const auto pCallback = MakeEditingEngineCallback())
            pCallback->OnEditingEngineErrorId(id, errorCode, context);
        return S_OK;
    }

private:
    HRESULT OpenConfigurator(IKMTranscoderSource*, const std::wstring& name, IUnknown** ppConfigurator) override;
    HRESULT OpenConfigurator(IKMTranscoderTarget*, const std::wstring& name, IUnknown** ppConfigurator) override;
    HRESULT GetTargetFolder(BSTR* pPath) const;
    HRESULT SetTargetFolder(BSTR path);
    // The container serves clients by key, while the typed pointer lets the run and the error
    // callback use the option directly.
    template <class Option> HRESULT AddAndKeepOption(const wchar_t* key, CComPtr<Option>& pOption)
    {
        KM_TRY(CComUtils::CreateComObject<Option>(&pOption));
        return m_pOptionContainer->AddOptionFromObject(key, pOption);
    }
    CComPtr<CEditingEngineErrorCallback> MakeEditingEngineCallback();

    void TranscoderWorker();
    HRESULT RunItems();

    CWindowsEvent m_started{false, true};
    CKMCFEventSubscriptionManager m_EventSubscriptionManager;
    // Locked because a client may set the folder while the worker's thread reads it. RunItems
    // takes its value once, so a change during a run counts for the next one.
    CLockedValue<std::wstring> m_strTargetFolder;
    CComPtr<COptionCallbackRegistry> m_pOptionCallbackRegistry;
    // Built from the registry pointer, which must therefore be declared above it; FinalConstruct
    // creates the registry itself only later.
    CTranscoderRun m_run{m_pOptionCallbackRegistry};
    CComPtr<COptionActionOnError> m_pActionOnError;
    CComPtr<COptionEEActionOnError> m_pEEActionOnError;
    KMRuntimeLogger::CRuntimeLoggerWatchedVariable<bool> m_bIsThreadRunning{
        false, L"m_bIsThreadRunning", KMRuntimeLogger::Severity::Trace, L"KMTTranscoder", this, L"CKMTranscoderList"};
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CKMTranscoderList"};
};

HRESULT CKMTranscoderList::FinalConstruct()
{
    KM_TRY(CListSources::FinalConstruct());
    KM_TRY(AddAndKeepOption(KMT_OPTION_CALLBACKREGISTRY, m_pOptionCallbackRegistry));
    KM_TRY(AddAndKeepOption(KMT_OPTION_ACTIONONERROR, m_pActionOnError));
    KM_TRY(AddAndKeepOption(KMT_OPTION_EEACTIONONERROR, m_pEEActionOnError));
    return AddOption<COptionKavoDigitalExtraProfile>(KMT_OPTION_KAVODIGITAL_EXTRA);
}

void CKMTranscoderList::FinalRelease()
{
    // The run must end first, because its worker uses the subscriptions, the progress and the
    // items that the next lines take down.
    m_run.End();
    m_EventSubscriptionManager.Shutdown();
    // ATL also calls FinalRelease after a FinalConstruct that failed, possibly before there was a
    // progress object.
    if (m_pRootProgress)
        m_pRootProgress->Reset();
    CListSources::FinalRelease();
}

// Returns null if the callback can't be created, so callers test it. The callback gets a way to
// stop the run that only requests the stop and doesn't wait for the end.
CComPtr<CEditingEngineErrorCallback> CKMTranscoderList::MakeEditingEngineCallback()
{
    CComPtr<CEditingEngineErrorCallback> pCallback;
    CEditingEngineErrorCallback::Create(
        m_pOptionCallbackRegistry, m_pEEActionOnError, [this] { m_run.RequestStop(); }, &pCallback);
    return pCallback;
}

// --------------------------------------------------------------------------------------------------- configurators
HRESULT CKMTranscoderList::OpenConfigurator(IKMTranscoderSource*, const std::wstring& name, IUnknown** ppConfigurator)
{
    if (!CConfiguratorList<IKMTranscoderSource>::HasConfigurator(name))
        return E_INVALIDARG;
    // As a source, the folder path means the drive of the disc; the target's configurator of the
    // same name means the output folder. The other source names are answered by this object's own
    // interfaces.
    if (name != KMT_CONFIGURATOR_FOLDERPATH)
        return QuerySourceConfigurator(GetUnknown(), name, ppConfigurator);
    return CreatePathConfigurator(
        GetUnknown(), [this](BSTR* pPath) { return GetDrivePath(pPath); },
        [this](BSTR path) { return SetDrivePath(path); }, ppConfigurator);
}

HRESULT CKMTranscoderList::OpenConfigurator(IKMTranscoderTarget*, const std::wstring& name, IUnknown** ppConfigurator)
{
    if (name != KMT_CONFIGURATOR_FOLDERPATH)
        return E_INVALIDARG;
    // The lambdas hold a bare pointer to the list, so they may be called only while it lives.
    return CreatePathConfigurator(
        GetUnknown(), [this](BSTR* pPath) { return GetTargetFolder(pPath); },
        [this](BSTR path) { return SetTargetFolder(path); }, ppConfigurator);
}

HRESULT CKMTranscoderList::GetTargetFolder(BSTR* pPath) const
{
    KM_OUT(pPath);
    return CopyText(m_strTargetFolder.Get().c_str(), pPath);
}

// Takes only a folder that already exists; a refused path leaves the former one in place. The try
// covers the whole body, since copying the path can throw and no exception may cross a COM call.
HRESULT CKMTranscoderList::SetTargetFolder(BSTR path)
try
{
    if (!path)
        return E_POINTER;
    if (!PathIsDirectoryW(path))
        return CO_E_BAD_PATH;
    m_strTargetFolder.Set(path);
    return S_OK;
}
KM_END_METHOD

// --------------------------------------------------------------------------------------------------------- the run
// Returns once the jobs are built and Started is raised, so a handler can't call it.
HRESULT CKMTranscoderList::StartTranscoder()
{
    KM_PROFILE_SCOPE();
    KM_LOG(Info, L"StartTranscoder");
    HRESULT hr = S_OK;
    KM_HRESULT_SCOPE(&hr);
    // A call out of a handler is turned down before Claim is tried, as it would wait for a thread
    // that is itself waiting for the handler. A failed claim returns without GiveUp, because the
    // run in progress belongs to someone else.
    hr = m_run.IsCallingClient() ? E_UNEXPECTED : m_run.Claim();
    if (FAILED(hr))
    {
        m_pRootProgress->SetErrorCode(KMT_Error_CannotRestart);
        return hr;
    }
    hr = Guarded([this] {
        // Reset before the thread exists: later, it could wipe out the signal of a fast worker,
        // and without it the signal of the previous run would end the wait at once.
        m_started.Reset();
        m_run.Start([this] { TranscoderWorker(); });
        return S_OK;
    });
    // Without a thread nobody would signal m_started, so the wait is only for a successful start.
    // The result tells whether the thread started, not whether its jobs could be built or
    // succeeded.
    if (FAILED(hr))
        m_run.GiveUp();
    else
        m_started.Wait(INFINITE);
    return hr;
}

HRESULT CKMTranscoderList::CancelTranscoder()
{
    KM_PROFILE_SCOPE();
    KM_LOG(Info, L"CancelTranscoder");
    // The request comes first; otherwise the wait would last until all items were converted.
    m_run.RequestStop();
    m_run.WaitForEnd();
    return S_OK;
}

void CKMTranscoderList::TranscoderWorker()
{
    KM_PROFILE_SCOPE();
    KM_LOG(Info, L"TranscoderWorker started");
    m_bIsThreadRunning = true;
    HRESULT hr = S_OK;
    KM_HRESULT_SCOPE(&hr);
    // Guarded turns an exception into a result, so the steps below are reached in any case. The
    // signal may then be set a second time, which changes nothing, but without it StartTranscoder
    // would hang if RunItems threw before setting it.
    hr = Guarded([this] { return RunItems(); });
    m_started.Set(); // whatever came in between
    m_bIsThreadRunning = false;
    // Marked as done before the event, so that a handler of Completed already finds the run
    // finished.
    m_run.SetDone();
    m_EventSubscriptionManager.RaiseNamedEvent(KMT_EVENT_COMPLETED);
}

HRESULT CKMTranscoderList::RunItems()
{
    m_pRootProgress->Reset();
    // This reference keeps the disc access alive to the end of the run, even if a client changes
    // the drive meanwhile.
    const CComPtr<IKMCdRipDiscAccess> pDiscAccess = m_pCdRipDiscAccess.Get();
    CListWorker worker({.items = GetItems(),
                        .strTargetFolder = m_strTargetFolder.Get(),
                        .pCdRipDiscAccess = pDiscAccess,
                        .pRootProgress = m_pRootProgress,
                        .pEvents = &m_EventSubscriptionManager,
                        .pCallbackRegistry = m_pOptionCallbackRegistry,
                        .pActionOnError = m_pActionOnError,
                        .pEEActionOnError = m_pEEActionOnError,
                        .hStopEvent = m_run.GetStopEvent(),
                        .onLastJobDone = [this] { m_run.SetLastJobDone(); }});
    m_pRootProgress->SetJobState(TranscoderJobState_Running); // whatever its jobs tell, until the worker is done
    HRESULT hr = KMRuntimeLogger::CheckCall(worker.AddChildJobs(), L"AddChildJobs()");
    // Started is raised only when the jobs exist, so its handlers can look at them.
    if (SUCCEEDED(hr))
        hr = KM_CALL(m_EventSubscriptionManager.RaiseNamedEvent(KMT_EVENT_STARTED));
    // Set on failure too, since StartTranscoder waits for it either way, and before RunJobs, so
    // that the client isn't held up for the whole conversion.
    m_started.Set();
    if (SUCCEEDED(hr))
        return worker.RunJobs();
    // Reached when the jobs couldn't all be added or Started couldn't be raised. Those already
    // added will not run, so they are aborted instead of staying pending, and the first error is
    // kept.
    worker.AbortPendingJobs();
    return hr;
}
} // namespace

// The class is local to this file, so other code can create a list only through this function.
HRESULT CreateTranscoderList(IKMTranscoder** ppTranscoder)
{
    return CreateTranscoderOfKind<CKMTranscoderList>(ppTranscoder);
}
