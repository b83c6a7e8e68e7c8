/*
 * Takes a transcoder from its settings through a run to the closing events. StartTranscoder claims
 * the run, lets the derived class fill m_jobs, links the jobs' progress nodes and starts a thread,
 * on which JobStarterThread passes the jobs one by one to JobThread. Pause, resume and cancel come
 * from other threads and reach the jobs through m_resumed and the stop event of m_run. Source and
 * target settings go through configurators that call back into this object.
 */
#include "KMTTranscoder/TranscoderManager/KMTranscoderBase.h"

#include "Runtime/Foundation.h"

// --------------------------------------------------------------------------------------------------- configurators
HRESULT CKMTranscoderBase::OpenConfigurator(IKMTranscoderSource*, const std::wstring& name, IUnknown** ppConfigurator)
{
    // The list decides for the folder path as well: a kind that doesn't name it has no source path
    // to set. The base is spelled out because both lists have a HasConfigurator.
    if (!CConfiguratorList<IKMTranscoderSource>::HasConfigurator(name))
        return E_INVALIDARG;
    if (name != KMT_CONFIGURATOR_FOLDERPATH)
        return QuerySourceConfigurator(GetUnknown(), name, ppConfigurator);
    // The lambdas hold a plain this; the reference that goes along as GetUnknown() keeps it valid.
    return CreatePathConfigurator(
        GetUnknown(), [this](BSTR* pPath) { return GetPath(m_bstrSourcePath, pPath); },
        [this](BSTR path) { return SetSourcePath(path); }, ppConfigurator);
}

// Every kind has a target folder, also those that don't list it.
HRESULT CKMTranscoderBase::OpenConfigurator(IKMTranscoderTarget*, const std::wstring& name, IUnknown** ppConfigurator)
{
    if (name != KMT_CONFIGURATOR_FOLDERPATH)
        return E_INVALIDARG;
    return CreatePathConfigurator(
        GetUnknown(), [this](BSTR* pPath) { return GetPath(m_bstrTargetPath, pPath); },
        [this](BSTR path) { return SetPath(m_bstrTargetPath, path); }, ppConfigurator);
}

HRESULT CKMTranscoderBase::GetPath(const CLockedValue<CComBSTR>& path, BSTR* pCopy)
{
    return Guarded([&] { return path.Get().CopyTo(pCopy); });
}

HRESULT CKMTranscoderBase::SetPath(CLockedValue<CComBSTR>& path, BSTR newPath)
{
    return Guarded([&] {
        // Takes the length from the BSTR, so embedded nulls survive; a null path is stored as a
        // null string.
        path.Set(newPath ? CComBSTR(static_cast<int>(SysStringLen(newPath)), newPath) : CComBSTR());
        return S_OK;
    });
}

HRESULT CKMTranscoderBase::SetSourcePath(BSTR path)
{
    // Clearing a path that is already empty succeeds without bothering OnSetSourcePath.
    if (IsEmptyString(path) && IsEmptyString(m_bstrSourcePath.Get()))
        return S_OK;
    // The old path goes before the new source is tried, and the new one is stored only after
    // success. If E: fails after D: was set, GetPath answers with an empty path, not with D:.
    KM_TRY(SetPath(m_bstrSourcePath, nullptr));
    KM_TRY(Guarded([&] { return OnSetSourcePath(path); }));
    return SetPath(m_bstrSourcePath, path);
}

// ------------------------------------------------------------------------------------------------------ the object
HRESULT CKMTranscoderBase::FinalConstruct()
{
    // The container must exist before AddOption, which adds to it.
    KM_TRY(CComUtils::CreateComObject<COptionContainer>(&m_pOptionContainer));
    KM_TRY(AddOption(KMT_OPTION_CALLBACKREGISTRY, &m_pOptionCallbackRegistry));
    return CComUtils::CreateComObject<CTranscoderProgress>(&m_pRootProgress);
}

void CKMTranscoderBase::FinalRelease()
{
    // The run ends first because its thread raises events through the subscription manager and
    // uses the jobs.
    m_run.End();
    m_subscriptionManager.Shutdown();
    // Null if FinalConstruct failed early. The client may hold the container longer than the
    // transcoder, so it is told that its owner goes.
    if (m_pOptionContainer)
        m_pOptionContainer->ReleaseOwner();
}

HRESULT CKMTranscoderBase::GetOptions(IKMTranscoderOptions** ppOptions)
{
    return HandOut(m_pOptionContainer, ppOptions);
}

HRESULT CKMTranscoderBase::GetSource(IKMTranscoderSource** ppSource)
{
    // Source and target are interfaces of this same object, so holding one of them keeps the whole
    // transcoder alive.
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
HRESULT CKMTranscoderBase::Pause()
{
    if (m_nPauseBlockers > 0)
        return E_UNEXPECTED;
    m_resumed.Reset();
    return S_OK;
}

HRESULT CKMTranscoderBase::Resume()
{
    m_resumed.Set();
    return S_OK;
}

HRESULT CKMTranscoderBase::CancelTranscoder()
{
    m_run.RequestStop(); // before a job that is held can begin
    // Also takes back a pause, so that code which polls IsPauseRequested doesn't go on holding the
    // job.
    Resume();
    m_run.WaitForEnd();
    return S_OK;
}

HRESULT CKMTranscoderBase::CanPause(VARIANT_BOOL* pCanPause)
{
    if (!pCanPause)
        return E_POINTER;
    *pCanPause = m_nPauseBlockers <= 0 ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}

// Tells that a pause is wanted and permitted, not that the running job has already come to a halt.
HRESULT CKMTranscoderBase::IsPaused(VARIANT_BOOL* pPaused)
{
    if (!pPaused)
        return E_POINTER;
    *pPaused = IsPauseRequested() && m_nPauseBlockers == 0 ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}

LONG CKMTranscoderBase::PreventPause()
{
    // Calls nest, and only the step from 0 to 1 changes what CanPause answers, so only that one
    // raises the event. A second call just returns 2.
    const LONG count = ++m_nPauseBlockers;
    return count == 1 ? m_subscriptionManager.RaiseNamedEvent(KMT_EVENT_CANPAUSE_STATE_CHANGED) : count;
}

LONG CKMTranscoderBase::AllowPause()
{
    // The decrement yields the old count: going from 2 to 1 gives 2 and no event, going from 1 to
    // 0 gives 1 and raises it.
    const LONG count = m_nPauseBlockers--;
    return count == 1 ? m_subscriptionManager.RaiseNamedEvent(KMT_EVENT_CANPAUSE_STATE_CHANGED) : count;
}

bool CKMTranscoderBase::IsAbortRequested()
{
    return m_run.IsStopRequested();
}

bool CKMTranscoderBase::IsPauseRequested()
{
    // Wait(0) only polls. A pause requested before PreventPause is hidden while blockers exist and
    // shows again once the last is gone.
    return m_nPauseBlockers <= 0 && !m_resumed.Wait(0);
}

void CKMTranscoderBase::WaitForResume()
{
    // Either event ends the wait, otherwise a cancelled run could hang in a pause. The result
    // doesn't tell which it was, so callers must check IsAbortRequested afterwards.
    const HANDLE handles[] = {m_resumed.GetHandle(), m_run.GetStopEvent()};
    WaitForMultipleObjects(std::size(handles), handles, FALSE, INFINITE);
}

// --------------------------------------------------------------------------------------------------------- the run
HRESULT CKMTranscoderBase::StartTranscoder()
{
    // Comes before anything is touched: a refused second start must not reset the progress or
    // clear m_jobs under the running thread, nor reach GiveUp below.
    KM_TRY(m_run.Claim());
    // A pause left over from before would hold the first job.
    Resume();
    m_pRootProgress->Reset();
    const HRESULT hr = Guarded([this] {
        KM_TRY(m_pRootProgress->SetName(CComBSTR(GetRootName())));
        m_jobs.clear();
        KM_TRY(FindItemsToTranscode());
        if (m_jobs.empty())
            return E_FAIL;
        // Links each node to its successor: with three jobs 0 to 1 and 1 to 2, while the last one
        // gets the end callback instead.
        for (size_t i = 1; i < m_jobs.size(); ++i)
            m_jobs[i - 1]->m_pProgress->SetNextJob(m_jobs[i]->m_pProgress);
        m_jobs.back()->m_pProgress->SetEndCallback([this] { m_run.SetLastJobDone(); });
        // Must stay last, as the thread may run through the jobs at once and needs the links and
        // the callback in place.
        m_run.Start([this] { JobStarterThread(); });
        return S_OK;
    });
    if (FAILED(hr))
    {
        m_pRootProgress->Reset(); // nodes of jobs that never run
        m_pRootProgress->SetErrorCode(KMT_Error_NotValidSource);
        m_run.GiveUp();
    }
    return hr;
}

void CKMTranscoderBase::JobStarterThread()
{
    // The unsigned difference stays right when the tick count wraps: from 0xFFFFFFF0 to 0x10 it is
    // 0x20, which is 32 ms.
    const DWORD start = GetTickCount();
    m_subscriptionManager.RaiseNamedEvent(KMT_EVENT_STARTED);
    for (const auto& job : m_jobs)
    {
        if (IsAbortRequested())
            break;
        JobThread(job.get());
    }
    // Needed when the loop ends before the last job, whose end callback then may not come; after a
    // full run this can be the second call.
    m_run.SetLastJobDone();
    for (const auto& job : m_jobs)
        if (TranscoderJobState state{};
            SUCCEEDED(job->m_pProgress->GetJobState(&state)) && state == TranscoderJobState_Running)
            job->m_pProgress->SetJobState(TranscoderJobState_Pending); // it never began
    KM_LOG(Info, L"All jobs finished, elapsed time: %d ms.", static_cast<LONG>(GetTickCount() - start));
    // The result is ignored, so a failing clean-up doesn't keep the closing events from being
    // raised.
    Guarded([this] {
        OnFinishTranscode();
        return S_OK;
    });
    // A cancelled run raises both events, this one first and the completed event after it.
    if (IsAbortRequested())
        m_subscriptionManager.RaiseNamedEvent(KMT_EVENT_ABORTED);
    m_run.SetDone();
    // A handler may start the transcoder again or release it: nothing of it is used from here on.
    m_subscriptionManager.RaiseNamedEvent(KMT_EVENT_COMPLETED);
}

void CKMTranscoderBase::JobThread(CTranscoderJob* job)
{
    // A pause between two jobs holds here, before the job opens anything. If an abort ends the
    // wait, the job is left without a state change or event from this method.
    WaitForResume();
    if (IsAbortRequested())
        return;
    bool bSkipThisJob = false;
    HRESULT hr = KMRuntimeLogger::CheckCall(Guarded([&] { return job->OnBeginTranscode(&bSkipThisJob); }),
                                            L"job->OnBeginTranscode( bSkipThisJob )");
    // Neither OnFinishTranscode nor the commit nor the item event follows, so a job that sets the
    // flag must have settled its own state.
    if (bSkipThisJob)
        return;
    // Catches a pause or cancel that came while the job was being set up. Only a successful setup
    // is marked as aborted; a failed one keeps its error. OnFinishTranscode is called in either
    // case.
    WaitForResume();
    if (SUCCEEDED(hr) && IsAbortRequested())
        job->m_pProgress->SetJobState(TranscoderJobState_Aborted);
    else if (SUCCEEDED(hr))
        hr = KMRuntimeLogger::CheckCall(Guarded([&] { return job->OnTranscode(this); }), L"job->OnTranscode(this)");
    TranscoderJobState state = TranscoderJobState_Pending;
    // An error while finishing counts only against a job that would otherwise be Finished, turning
    // it into Failed. One that already failed or was aborted keeps its first cause.
    if (FAILED(Guarded([&] { return job->OnFinishTranscode(); })) &&
        SUCCEEDED(job->m_pProgress->GetDelayedJobState(&state)) && state == TranscoderJobState_Finished)
    {
        job->m_pProgress->SetErrorCode(KMT_Error_NotValidTarget);
        job->m_pProgress->SetJobState(TranscoderJobState_Failed);
    }
    // Publishes the state held back until now, before the event, so that a handler sees the final
    // one.
    job->m_pProgress->CommitDelayedState();
    m_subscriptionManager.RaiseNamedEvent(KMT_EVENT_ITEM_COMPLETED);
}

// ----------------------------------------------------------------------------------------------------- target names
std::wstring CKMTranscoderBase::GetTargetFolder() const
{
    return m_bstrTargetPath.Get().Text();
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
    // The extension comes from the item's own profile. An item without that option fails here, and
    // if that happens in FindItemsToTranscode, the start is refused.
    KM_TRY(GetOptionById(pItem, KMT_OPTION_GENERICPROFILE, &pOption));
    KM_TRY(pOption->GetProfile(&pProfile));
    const CProfileWrapper profile(nullptr, pProfile);
    strName = EnsureExtension(strName.c_str(), GetExtensionForProfile(profile, kind).c_str());
    return S_OK;
}
