/*
 * Takes one item from its target path to a finished file by way of a processor's graph.
 * BeginTranscode settles the path, prepares the target and builds the graph, OnTranscode runs it,
 * and OnFinishTranscode takes it down and keeps or discards the file. The outcome passes through
 * m_pProgress: the last step reads the job state there.
 */
#include "KMTTranscoder/TranscoderManager/TranscoderJob.h"

#include "Interfaces/KMTTranscoders.h"

HRESULT CTranscoderGraphJob::BeginTranscode(bool* bSkipThisJob,
                                            const std::function<ProcessorPtr(const wchar_t* path)>& makeProcessor,
                                            const wchar_t* createGraphText, const KMRuntimeLogger::Location& caller)
{
    const HRESULT hr = Guarded([&] {
        // Comes before Prepare because it can change m_strPath, and because a skipped job must not
        // make a file.
        if (m_pExistingTargets)
            KM_TRY(m_pExistingTargets->ResolveExistingTarget(m_target.m_strPath, bSkipThisJob, m_pProgress));
        if (*bSkipThisJob)
            return S_OK;
        if (const HRESULT hrTarget = m_target.Prepare(); FAILED(hrTarget))
        {
            m_pProgress->SetErrorCode(KMT_Error_NotValidTarget);
            return hrTarget;
        }
        // The write path differs from m_strPath while an earlier file still has that name.
        m_pItemProcessor = makeProcessor(m_target.GetWritePath().c_str());
        m_pItemProcessor->GetTarget().m_isFileThere = [this] { return m_target.IsThere(); };
        return KMRuntimeLogger::CheckCall(m_pItemProcessor->CreateGraph(), createGraphText, caller);
    });
    if (FAILED(hr))
        m_pProgress->SetErrorCode(KMT_Error_BuildEncoderGraph);
    return hr;
}

HRESULT CTranscoderGraphJob::RunGraph(IKMTranscoderController* pTranscoderController)
{
    const auto& pItemProcessor = m_pItemProcessor;
    KM_CHECK_CALL(pItemProcessor->StartGraph());
    KM_CHECK_CALL(pItemProcessor->WaitForGraphStop(pTranscoderController));
    return S_OK;
}

HRESULT CTranscoderGraphJob::OnTranscode(IKMTranscoderController* pTranscoderController)
{
    const auto& pItemProcessor = m_pItemProcessor;
    const auto& pProgress = m_pProgress;
    KM_CHECK_POINTER(pItemProcessor);
    KM_CHECK_POINTER(pProgress);
    KM_CHECK_POINTER(pTranscoderController);

    pProgress->SetJobState(TranscoderJobState_Running);
    const HRESULT hr = Guarded([&] { return RunGraph(pTranscoderController); });
    // An abort is no failure: after a good result the controller tells Aborted from Finished, and
    // only Finished lets the file be kept.
    if (FAILED(hr))
    {
        pProgress->SetErrorCode(m_target.GuessErrorCode());
        pProgress->SetJobState(TranscoderJobState_Failed);
    }
    else
        pProgress->SetJobState(pTranscoderController->IsAbortRequested() ? TranscoderJobState_Aborted
                                                                         : TranscoderJobState_Finished);
    return hr;
}

HRESULT CTranscoderGraphJob::DeleteGraph()
{
    const auto& pItemProcessor = m_pItemProcessor;
    // So it is after a beginning that failed early; OnFinishTranscode ignores this result and goes
    // on.
    if (!pItemProcessor)
        return E_POINTER;
    KM_CHECK_CALL(pItemProcessor->StopGraph());
    KM_CHECK_CALL(pItemProcessor->DeleteGraph());
    OnGraphDeleted(*pItemProcessor);
    return S_OK;
}

HRESULT CTranscoderGraphJob::OnFinishTranscode()
{
    Guarded([this] { return DeleteGraph(); }); // a target without its tags is still a good one
    m_pItemProcessor.reset();                  // whatever went wrong, nobody writes to the target from now on

    // Starts as Pending so that the file is discarded unless the query reports Finished.
    TranscoderJobState state = TranscoderJobState_Pending;
    HRESULT hr = m_pProgress->GetDelayedJobState(&state);
    if (state == TranscoderJobState_Finished)
        hr = Guarded([this] { return KM_CALL(m_target.Keep()); });
    // The path is protected from later jobs only once Keep has succeeded; failing to protect it
    // doesn't change the result.
    if (state != TranscoderJobState_Finished || FAILED(hr))
        m_target.Discard();
    else if (m_pExistingTargets)
        Guarded([this] { return m_pExistingTargets->Protect(m_target.m_strPath), S_OK; });
    return hr;
}
