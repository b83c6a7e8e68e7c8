/*
 * Carries out one run of the list on its worker thread. AddChildJobs must come first: it protects
 * the sources and makes a job with a progress node for each used item. RunJobs then takes the jobs
 * in order; RunJob finds the target path, RunSteps repeats the attempt as long as GetActionOnError
 * asks for it, and WriteTarget does one attempt through TranscoderWorkerStep. A stop travels not
 * as a failure but as the aborted state of the job's node, which WasStopped reads back. EndJob
 * settles the node and sets m_bStopped, after which no further job starts.
 */
#include "KMTTranscoder/TranscoderList/ListWorker.h"

#include "KMTTranscoder/Helper/EditingEngineErrorCallback.h"
#include "KMTTranscoder/TranscoderList/KMTranscoderItem.h"
#include "KMTTranscoder/TranscoderManager/TargetFile.h"
#include "KMTTranscoder/TranscoderManager/TargetNaming.h"
#include "Runtime/Foundation.h"

using KMRuntimeLogger::CheckCall;

namespace
{
constexpr int RetriesByOption = 3;

// An item without the audio-only option counts as not restricted, so a video item then stays
// video.
MediaKind GetTargetKind(CKMTranscoderItemConfigurator* pItem)
{
    CComPtr<IKMTranscoderOptionAudioOnly> pOption;
    VARIANT_BOOL audioOnly = VARIANT_FALSE;
    if (SUCCEEDED(GetOptionById(pItem, KMT_OPTION_AUDIO_ONLY, &pOption)))
        pOption->GetAudioOnly(&audioOnly);
    return pItem->IsVideo() && !audioOnly ? MediaKind::Video : MediaKind::Audio;
}

bool WasStopped(CTranscoderProgress* pProgress)
{
    // The starting value matters if the call fails: the job then counts as not stopped.
    TranscoderJobState state = TranscoderJobState_Pending;
    pProgress->GetDelayedJobState(&state);
    return state == TranscoderJobState_Aborted;
}
} // namespace

// The base is built before the members, so m_existingTargets can already use the pointers that
// were moved into it.
CListWorker::CListWorker(ListRunContext context)
    : ListRunContext(std::move(context)), m_existingTargets(pActionOnError, pCallbackRegistry)
{
}

HRESULT CListWorker::AddChildJobs()
try
{
    ProtectSources();
    for (const auto& [name, pConfigurator] : items)
    {
        if (!pConfigurator->IsItemUsed())
            continue;
        CComPtr<CTranscoderProgress> pProgress;
        CComPtr<CProgressOptionAudioCDTrackNumber> pTrackNumber;
        KM_TRY(pRootProgress->AddChild(name, &pProgress));
        // Stored as soon as the node exists, so that AbortPendingJobs can still end this node if
        // one of the next steps fails.
        m_Jobs.push_back({pConfigurator, pProgress});
        KM_TRY(pProgress->SetName(name));
        KM_TRY(CComUtils::CreateComObject<CProgressOptionAudioCDTrackNumber>(&pTrackNumber));
        KM_TRY(pTrackNumber->SetTrackNumber(pConfigurator->GetTrackNumber()));
        KM_TRY(pProgress->AddOption(KMT_PROGRESS_OPTION_AUDIOCD_TRACKNUMBER, pTrackNumber));
    }
    return S_OK;
}
KM_END_METHOD

// Those of unused items too.
void CListWorker::ProtectSources()
{
    // All sources are registered before the first job runs, because the target of an early job may
    // collide with the source of a later one.
    m_existingTargets.ProtectImage(pCdRipDiscAccess);
    for (const ListItem& item : items)
        for (const std::wstring& uri : item.pConfigurator->GetSourceUris())
            m_existingTargets.ProtectSource(uri);
}

HRESULT CListWorker::GetItemTargetFilePath(CKMTranscoderItemConfigurator* pItemConfigurator, std::wstring& strPath)
{
    const std::wstring name = pItemConfigurator->GetDefaultTargetName();
    // GetTargetFilePath gets the extension as a callback, since it depends on the item's profile
    // and on whether the target has video.
    const auto addExtension = [&](std::wstring& strName) {
        const std::wstring extension =
            GetExtensionForProfile(pItemConfigurator->GetProfileWrapper(), GetTargetKind(pItemConfigurator));
        strName = EnsureExtension(strName.c_str(), extension.c_str());
        return S_OK;
    };
    return GetTargetFilePath(pItemConfigurator, strTargetFolder, name.empty() ? L"file" : name, addExtension, strPath);
}

// Returns the result of the last job that ran. A stopped job isn't a failure, so a run that was
// stopped can still return success; an empty list gives S_OK.
HRESULT CListWorker::RunJobs()
{
    HRESULT hr = S_OK;
    for (auto job = m_Jobs.begin(); job != m_Jobs.end() && !m_bStopped; ++job)
        hr = RunJob(*job);
    // EndJob may have called this already, so it must bear repeated calls. The call here covers an
    // empty list and a last job that was skipped, which doesn't pass through EndJob.
    onLastJobDone();
    if (m_bStopped)
        AbortPendingJobs();
    else
    {
        pRootProgress->SetJobState(TranscoderJobState_Finished);
        pRootProgress->CommitDelayedState();
    }
    return hr;
}

void CListWorker::AbortPendingJobs()
{
    // Relies on the enum's order: the states before Finished are those of jobs that haven't ended.
    // Jobs with a later state keep it.
    for (const Job& job : m_Jobs)
        if (TranscoderJobState state{};
            SUCCEEDED(job.pProgress->GetJobState(&state)) && state < TranscoderJobState_Finished)
            EndJob(job, TranscoderJobState_Aborted);
    pRootProgress->SetJobState(TranscoderJobState_Pending); // from now on it tells how its jobs have ended
}

void CListWorker::EndJob(const Job& job, TranscoderJobState state)
{
    // Once set, the flag stays: any end other than Finished stops the run.
    m_bStopped |= state != TranscoderJobState_Finished;
    // The last job is recognised by its address, so callers must pass the element of m_Jobs itself
    // and not a copy, and the vector must not grow during the run. The callback comes before the
    // commit, so that whoever sees the last node end finds the list done already.
    if (m_bStopped || &job == &m_Jobs.back())
        onLastJobDone();
    job.pProgress->SetJobState(state);
    job.pProgress->CommitDelayedState();
}

HRESULT CListWorker::RunJob(const Job& job)
{
    // Kept outside the lambda, because the failure branch needs the path, which RunSteps may have
    // changed.
    std::wstring strTargetFilePath;
    bool bSkip = false;
    const HRESULT hr = Guarded([&]() -> HRESULT {
        // The aborted state is set but success is returned, so the code below takes the branch for
        // stopped jobs and not the one for failures.
        if (IsStopRequested())
            return job.pProgress->SetJobState(TranscoderJobState_Aborted);
        const auto& pItemConfigurator = job.pItemConfigurator;
        KM_CHECK_CALL(GetItemTargetFilePath(pItemConfigurator, strTargetFilePath));
        KM_TRY(m_existingTargets.ResolveExistingTarget(strTargetFilePath, &bSkip, job.pProgress));
        return bSkip ? S_OK : RunSteps(job, strTargetFilePath, &bSkip);
    });
    if (FAILED(hr))
    {
        job.pProgress->SetErrorCode(CTargetFile(strTargetFilePath).GuessErrorCode());
        EndJob(job, TranscoderJobState_Failed);
    }
    else if (!bSkip)
    {
        // A job the client chose to skip after an error also arrives here, as bSkip stays false
        // for it: it ends as Finished, keeps its error code, and the run goes on. The event is
        // raised for aborted jobs too, but not for failed ones.
        const bool wasStopped = WasStopped(job.pProgress);
        if (wasStopped)
            job.pProgress->SetErrorCode(KMT_Error_ItemAborted);
        EndJob(job, wasStopped ? TranscoderJobState_Aborted : TranscoderJobState_Finished);
        pEvents->RaiseNamedEvent(KMT_EVENT_ITEM_COMPLETED);
    }
    return hr;
}

// Tries the job until it succeeds or the client gives up. Where it wants to go on, the node alone tells the failure.
HRESULT CListWorker::RunSteps(const Job& job, std::wstring& strTargetFilePath, bool* bSkip)
{
    CMetFile existing; // what may be replaced, if there is any
    existing.Note(strTargetFilePath);
    // The count belongs to the whole job, not to one try. The loop has no end condition; it is
    // left through its returns alone.
    for (int optionRetries = RetriesByOption;;)
    {
        job.pProgress->BeginTry();
        job.pProgress->SetJobState(TranscoderJobState_Running);
        CTargetFile target(strTargetFilePath);
        const HRESULT hr = Guarded([&] { return WriteTarget(job, target); });
        // A stopped job also leaves here, since WriteTarget reports it as success.
        if (SUCCEEDED(hr))
            return hr;

        const KMT_Error code = target.GuessErrorCode(); // while the file still takes its room
        const LONG action = GetActionOnError(job, code, optionRetries);
        if (action == KMT_Action_Skip)
        {
            job.pProgress->SetErrorCode(code);
            // What was written so far is kept, so the path is protected from later jobs of this
            // run.
            m_existingTargets.Protect(strTargetFilePath);
            return target.KeepUnfinished();
        }
        target.Discard();
        // Every answer but skip and retry ends the job. So does a retry once a stop is requested;
        // the job then counts as failed, not as aborted.
        if (action != KMT_Action_Retry || IsStopRequested())
        {
            job.pProgress->SetErrorCode(code);
            return hr;
        }
        // If the path still holds what was noted, the earlier decision about it stands and the
        // next try uses the same path. Otherwise the newcomer is protected first and the path is
        // resolved again, which may change it or skip the job.
        if (existing.Has(strTargetFilePath))
            continue;
        m_existingTargets.Protect(strTargetFilePath);
        KM_TRY(m_existingTargets.ResolveExistingTarget(strTargetFilePath, bSkip, job.pProgress));
        if (*bSkip)
            return job.pProgress->CommitDelayedState();
        // The next comparison must be with the file at the path just chosen, not with the earlier
        // one.
        existing.Note(strTargetFilePath);
    }
}

// After a failure, what was written is left to the caller.
HRESULT CListWorker::WriteTarget(const Job& job, CTargetFile& target)
{
    HRESULT hr = target.Prepare();
    if (SUCCEEDED(hr))
    {
        // A failed transcoding returns at once, so KMT_Error_NotValidTarget below stands for a
        // failure of Prepare or Keep alone.
        KM_TRY(CheckCall(TranscoderWorkerStep(job.pProgress, job.pItemConfigurator, target),
                         L"TranscoderWorkerStep(pProgress, pItemConfigurator, strTargetFilePath)"));
        // Has to be checked before Keep: a stopped step also returns success, and its incomplete
        // file must not become the target.
        if (WasStopped(job.pProgress))
        {
            target.Discard();
            return S_OK;
        }
        hr = KM_CALL(target.Keep());
    }
    if (FAILED(hr))
        job.pProgress->SetErrorCode(KMT_Error_NotValidTarget);
    else
        m_existingTargets.Protect(target.m_strPath);
    return hr;
}

HRESULT CListWorker::TranscoderWorkerStep(CTranscoderProgress* pProgress,
                                          CKMTranscoderItemConfigurator* pItemConfigurator, const CTargetFile& target)
{
    KM_PROFILE_SCOPE();
    std::unique_ptr<CKMTranscoderItem> pTranscoderItem;
    KM_CHECK_CALL(CKMTranscoderItemFactory::CreateTranscoderItem(pItemConfigurator, &pTranscoderItem));
    KM_CHECK_POINTER(pTranscoderItem);
    pTranscoderItem->m_pCallbackRegistry = pCallbackRegistry;
    KM_CHECK_CALL(pTranscoderItem->SetConfigurator(pItemConfigurator));
    KM_CHECK_CALL(pTranscoderItem->SetTranscoderProgress(pProgress));
    // Source and target must be given to the item before BuildGraph, and the error callback can be
    // installed only afterwards, because it needs the finished graph.
    KM_TRY(pItemConfigurator->GiveSourceTo(pTranscoderItem.get()));
    pTranscoderItem->SetTargetFile(target);
    KM_CHECK_CALL(pTranscoderItem->BuildGraph());

    // Not the list itself: a graph that held the list would keep its last release from stopping the run.
    CComPtr<CEditingEngineErrorCallback> pErrorCallback;
    KM_CHECK_CALL(CEditingEngineErrorCallback::Install(
        pTranscoderItem->GetGraph(), pCallbackRegistry, pEEActionOnError, [hStop = hStopEvent] { SetEvent(hStop); },
        &pErrorCallback));
    // The result is held back instead of returned at once, so that the callback is detached after
    // a failed transcoding as well.
    const HRESULT hr = CheckCall(pTranscoderItem->StartTranscode(hStopEvent),
                                 L"pTranscoderItem->StartTranscode(m_hETranscoderWorkerStop)");
    pErrorCallback->Detach();
    return hr;
}

// Asks the audio CD callback first, for CD tracks alone, then the general callback, and last the
// option. The first usable answer from a callback wins and uses up no retries, so a client may ask
// for as many as it likes.
LONG CListWorker::GetActionOnError(const Job& job, KMT_Error codeIfNone, int& optionRetries)
{
    // An error recorded during the try is more exact than the guess made from the target file, so
    // the guess only fills a gap.
    KMT_Error code = job.pProgress->GetTryError();
    if (code == KMT_Error_NoError)
        code = codeIfNone;

    LONG action = KMT_Action_None;
    const auto isAnswer = [&] { return action >= KMT_Action_Stop && action <= KMT_Action_Retry; };
    if (job.pItemConfigurator->IsAudioCD())
        pCallbackRegistry->FireAudioCdRipError(code, job.pItemConfigurator->GetTrackNumber(), &action);
    if (!isAnswer())
    {
        // Reset, so that an unusable answer from the first callback isn't taken for one from the
        // second.
        action = KMT_Action_None;
        pCallbackRegistry->FireGeneralError(code, &action);
    }
    if (isAnswer())
        return action;

    action = pActionOnError->GetActionForError(code);
    // Retry and the values up to NewName all mean another try here. Starting from 3, the first
    // three failures find 3, 2 and 1 and give a retry; the fourth finds 0 and gives a stop, so the
    // option allows four tries in all.
    if (action >= KMT_Action_Retry && action <= KMT_Action_NewName)
        return optionRetries-- > 0 ? KMT_Action_Retry : KMT_Action_Stop;
    return action;
}
