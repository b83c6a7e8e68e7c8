#include "KMTTranscoder/TranscoderManager/KMTranscoderBase.h"

#include "Runtime/Foundation.h"

namespace
{
// Whose jobs this thread runs.
thread_local const CKMTranscoderBase* t_pTranscoder = nullptr;

void LeaveThread(std::thread thread)
{
    if (thread.get_id() == std::this_thread::get_id())
        thread.detach(); // it is in its last event
    else if (thread.joinable())
        thread.join();
}
} // namespace

// --------------------------------------------------------------------------------------------------- configurators
HRESULT CKMTranscoderBase::OpenConfigurator(IKMTranscoderSource*, const std::wstring& name, IUnknown** ppConfigurator)
{
    if (!CConfiguratorList<IKMTranscoderSource>::HasConfigurator(name))
        return E_INVALIDARG;
    if (name != KMT_CONFIGURATOR_FOLDERPATH)
        return QuerySourceConfigurator(GetUnknown(), name, ppConfigurator);
    return OpenFolderPath(m_bstrSourcePath, &CKMTranscoderBase::OnSetSourcePath, ppConfigurator);
}

// Every kind has a target folder, also those that don't list it.
HRESULT CKMTranscoderBase::OpenConfigurator(IKMTranscoderTarget*, const std::wstring& name, IUnknown** ppConfigurator)
{
    return name == KMT_CONFIGURATOR_FOLDERPATH
               ? OpenFolderPath(m_bstrTargetPath, &CKMTranscoderBase::OnSetTargetPath, ppConfigurator)
               : E_INVALIDARG;
}

HRESULT CKMTranscoderBase::OpenFolderPath(CComBSTR& path, HRESULT (CKMTranscoderBase::*onSet)(BSTR),
                                          IUnknown** ppConfigurator)
{
    const auto get = [this, &path](BSTR* pPath) {
        const ObjectLock lock(this);
        return path.CopyTo(pPath);
    };
    const auto set = [this, &path, onSet](BSTR newPath) {
        return Guarded([&] {
            if (IsEqualString(newPath, path))
                return S_OK;
            CComBSTR copy;
            if (newPath)
                copy = CComBSTR(static_cast<int>(SysStringLen(newPath)), newPath);
            const HRESULT hr = (this->*onSet)(newPath);
            const ObjectLock lock(this);
            if (SUCCEEDED(hr))
                std::swap(path, copy);
            return hr;
        });
    };
    return CreatePathConfigurator(GetUnknown(), get, set, ppConfigurator);
}

// ------------------------------------------------------------------------------------------------------ the object
HRESULT CKMTranscoderBase::FinalConstruct()
{
    KM_TRY(CComUtils::CreateComObject<COptionContainer>(&m_pOptionContainer));
    return CComUtils::CreateComObject<CTranscoderProgress>(&m_pRootProgress);
}

void CKMTranscoderBase::FinalRelease()
{
    CancelTranscoder();
    LeaveThread(std::move(m_jobThread));
    m_subscriptionManager.Shutdown();
    if (m_pOptionContainer)
        m_pOptionContainer->ReleaseOwner();
}

HRESULT CKMTranscoderBase::GetOptions(IKMTranscoderOptions** ppOptions)
{
    return HandOut(m_pOptionContainer, ppOptions);
}

HRESULT CKMTranscoderBase::GetSource(IKMTranscoderSource** ppSource)
{
    return HandOut(GetUnknown(), ppSource);
}

HRESULT CKMTranscoderBase::GetTarget(IKMTranscoderTarget** ppTarget)
{
    return HandOut(GetUnknown(), ppTarget);
}

HRESULT CKMTranscoderBase::GetProgress(IKMTranscoderProgress** ppRoot)
{
    return HandOut(m_pRootProgress, ppRoot);
}

HRESULT CKMTranscoderBase::Subscribe(IKMCFEventHandler* pHandler, IKMCFEventContext* pContext,
                                     IKMCFEventSubscription** ppSubscription)
{
    return m_subscriptionManager.Subscribe(pHandler, pContext, ppSubscription);
}

// -------------------------------------------------------------------------------------------------------- requests
void CKMTranscoderBase::Request(bool CKMTranscoderBase::*request, bool value)
{
    const std::lock_guard lock(m_runLock);
    this->*request = value;
    m_runChanged.notify_all();
}

HRESULT CKMTranscoderBase::Pause()
{
    Request(&CKMTranscoderBase::m_bPauseRequested, true);
    return S_OK;
}

HRESULT CKMTranscoderBase::Resume()
{
    Request(&CKMTranscoderBase::m_bPauseRequested, false);
    return S_OK;
}

HRESULT CKMTranscoderBase::CancelTranscoder()
{
    Resume();
    Request(&CKMTranscoderBase::m_bAbortRequested, true);
    std::unique_lock lock(m_runLock);
    const std::shared_future<void> end = m_runEnd;
    lock.unlock();
    // Callbacks also come on threads of the graph, which the job waits for.
    if (end.valid() && !IsJobThread() && !COptionCallbackRegistry::IsCallingClient())
        end.wait();
    return S_OK;
}

HRESULT CKMTranscoderBase::CanPause(VARIANT_BOOL* pCanPause)
{
    if (!pCanPause)
        return E_POINTER;
    *pCanPause = m_nPauseBlockers <= 0 ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}

HRESULT CKMTranscoderBase::IsPaused(VARIANT_BOOL* pPaused)
{
    if (!pPaused)
        return E_POINTER;
    *pPaused = IsPauseRequested() && m_nPauseBlockers == 0 ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}

LONG CKMTranscoderBase::PreventPause()
{
    const LONG count = ++m_nPauseBlockers;
    return count == 1 ? m_subscriptionManager.RaiseNamedEvent(KMT_EVENT_CANPAUSE_STATE_CHANGED) : count;
}

LONG CKMTranscoderBase::AllowPause()
{
    const LONG count = m_nPauseBlockers--;
    return count == 1 ? m_subscriptionManager.RaiseNamedEvent(KMT_EVENT_CANPAUSE_STATE_CHANGED) : count;
}

bool CKMTranscoderBase::IsAbortRequested()
{
    const std::lock_guard lock(m_runLock);
    return m_bAbortRequested;
}

bool CKMTranscoderBase::IsPauseRequested()
{
    const std::lock_guard lock(m_runLock);
    return m_bPauseRequested;
}

void CKMTranscoderBase::WaitForResume()
{
    std::unique_lock lock(m_runLock);
    m_runChanged.wait(lock, [this] { return !m_bPauseRequested || m_bAbortRequested; });
}

// --------------------------------------------------------------------------------------------------------- the run
bool CKMTranscoderBase::IsJobThread() const
{
    return t_pTranscoder == this;
}

void CKMTranscoderBase::SetRun(Run run)
{
    const std::lock_guard lock(m_runLock);
    m_run = run;
}

// Makes this thread the one that starts the next run.
HRESULT CKMTranscoderBase::ClaimRun()
{
    std::unique_lock lock(m_runLock);
    if (m_run == Run::Jobs && !IsJobThread())
    {
        // A client that reads the last job's end from the progress tree may start again at once.
        TranscoderJobState state = TranscoderJobState_Pending;
        m_jobs.back()->m_pProgress->GetJobState(&state);
        if (state >= TranscoderJobState_Finished)
        {
            const std::shared_future<void> end = m_runEnd;
            lock.unlock();
            end.wait();
            lock.lock();
        }
    }
    if (m_run != Run::None)
        return E_UNEXPECTED;
    m_run = Run::Starting;
    m_bAbortRequested = m_bPauseRequested = false;
    std::thread last = std::move(m_jobThread);
    lock.unlock();
    LeaveThread(std::move(last));
    return S_OK;
}

HRESULT CKMTranscoderBase::StartTranscoder()
{
    KM_TRY(ClaimRun());
    m_pRootProgress->Reset();
    const HRESULT hr = Guarded([this] {
        KM_TRY(m_pRootProgress->SetName(CComBSTR(GetRootName())));
        m_jobs.clear();
        KM_TRY(FindItemsToTranscode());
        if (m_jobs.empty())
            return E_FAIL;
        StartJobs();
        return S_OK;
    });
    if (FAILED(hr))
    {
        m_pRootProgress->Reset(); // nodes of jobs that never run
        m_pRootProgress->SetErrorCode(KMT_Error_NotValidSource);
        SetRun(Run::None);
    }
    return hr;
}

void CKMTranscoderBase::StartJobs()
{
    std::promise<void> end;
    const std::lock_guard lock(m_runLock);
    m_runEnd = end.get_future().share();
    m_jobThread = std::thread([this, end = std::move(end)]() mutable {
        t_pTranscoder = this;
        JobStarterThread();
        end.set_value(); // the transcoder may be gone
    });
    m_run = Run::Jobs;
}

void CKMTranscoderBase::JobStarterThread()
{
    const DWORD start = GetTickCount();
    m_subscriptionManager.RaiseNamedEvent(KMT_EVENT_STARTED);
    for (const auto& job : m_jobs)
    {
        if (IsAbortRequested())
            break;
        JobThread(job.get());
    }
    KM_LOG(Info, L"All jobs finished, elapsed time: %d ms.", static_cast<LONG>(GetTickCount() - start));
    Guarded([this] {
        OnFinishTranscode();
        return S_OK;
    });
    if (IsAbortRequested())
        m_subscriptionManager.RaiseNamedEvent(KMT_EVENT_ABORTED);
    SetRun(Run::None);
    // A handler may start the transcoder again or release it: nothing of it is used from here on.
    m_subscriptionManager.RaiseNamedEvent(KMT_EVENT_COMPLETED);
}

void CKMTranscoderBase::JobThread(CTranscoderJob* job)
{
    WaitForResume();
    if (IsAbortRequested())
        return;
    bool bSkipThisJob = false;
    HRESULT hr = KMRuntimeLogger::CheckCall(Guarded([&] { return job->OnBeginTranscode(&bSkipThisJob); }),
                                            L"job->OnBeginTranscode( bSkipThisJob )");
    if (bSkipThisJob)
        return;
    WaitForResume();
    if (SUCCEEDED(hr) && IsAbortRequested())
        job->m_pProgress->SetJobState(TranscoderJobState_Aborted);
    else if (SUCCEEDED(hr))
        hr = KMRuntimeLogger::CheckCall(Guarded([&] { return job->OnTranscode(this); }), L"job->OnTranscode(this)");
    Guarded([&] { return job->OnFinishTranscode(); });
    job->m_pProgress->CommitDelayedState();
    m_subscriptionManager.RaiseNamedEvent(KMT_EVENT_ITEM_COMPLETED);
}

// ----------------------------------------------------------------------------------------------------- target names
std::wstring CKMTranscoderBase::GetTargetFolder() const
{
    const ObjectLock lock(this);
    return m_bstrTargetPath.Text();
}

HRESULT CKMTranscoderBase::GetItemTargetFilePath(IKMTranscoderItemConfigurator* pItem,
                                                 const std::wstring& strDefaultName, MediaKind kind,
                                                 std::wstring& strPath)
{
    return GetTargetFilePath(
        pItem, GetTargetFolder(), strDefaultName,
        [&](std::wstring& strName) { return AppendExtension(pItem, kind, strName); }, strPath);
}

HRESULT CKMTranscoderBase::AppendExtension(IKMTranscoderItemConfigurator* pItem, MediaKind kind, std::wstring& strName)
{
    CComPtr<IKMTranscoderOptionGenericProfile> pOption;
    CComPtr<IKMTranscoderProfileGeneric> pProfile;
    KM_TRY(GetOptionById(pItem, KMT_OPTION_GENERICPROFILE, &pOption));
    KM_TRY(pOption->GetProfile(&pProfile));
    const CProfileWrapper profile(nullptr, pProfile);
    strName = EnsureExtension(strName.c_str(), GetExtensionForProfile(profile, kind).c_str());
    return S_OK;
}
