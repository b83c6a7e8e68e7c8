/*
 * Sees a DVD operation through on the calling thread. OnTranscode starts it with a progress
 * callback, Poll watches it and turns the client's requests into Abort, Pause and Resume, and then
 * the job is marked aborted or Finish settles it. A failed start or finish makes a failed job with
 * the error that GetError picks.
 */
#include "KMTTranscoder/TranscoderManager/TranscoderJobDvdOperation.h"

#include "Interfaces/KMTTranscoders.h"
#include "Runtime/KMRuntimeLogger.h"

#include <comutils.h>

HRESULT CTranscoderJobDvdOperation::OnTranscode(IKMTranscoderController* pTranscoderController)
{
    const Location location = Location::current().Of(typeid(*this));
    // A missing disc has to show as a failed job, so this is recorded before the checks below.
    if (!m_pVideoDvd && m_pProgress)
    {
        m_pProgress->SetErrorCode(KMT_Error_NotValidSource);
        m_pProgress->SetJobState(TranscoderJobState_Failed);
    }
    KM_CHECK_POINTER_AT(location, m_pVideoDvd);
    KM_CHECK_POINTER_AT(location, m_pProgress);
    KM_CHECK_POINTER_AT(location, pTranscoderController);

    const HRESULT hr = Guarded([&] {
        KM_TRY(StartWithCallback(location));
        Poll(*pTranscoderController, location);
        // An abort that comes once the result stands is ignored, and Finish runs as usual.
        if (pTranscoderController->IsAbortRequested() && !IsDone())
            return m_pProgress->SetJobState(TranscoderJobState_Aborted);
        return Finish();
    });
    if (FAILED(hr))
    {
        m_pProgress->SetErrorCode(GetError(hr));
        m_pProgress->SetJobState(TranscoderJobState_Failed);
    }
    return hr;
}

HRESULT CTranscoderJobDvdOperation::StartWithCallback(const Location& location)
{
    CComPtr<CComObject<CKMVideoDvdProgressCallback>> pCallbackObj;
    KM_TRY(KMRuntimeLogger::CheckCall(CComUtils::CreateComObject<CKMVideoDvdProgressCallback>(&pCallbackObj),
                                      L"CComUtils::CreateComObject(&pCallbackObj)", location));
    KM_CHECK_CALL_AT(location, pCallbackObj->Initialize(m_pProgress, m_pOptionCallbackRegistry));
    // Set before Start, so that the job is Running before the operation can report progress.
    KM_CHECK_CALL_AT(location, m_pProgress->SetJobState(TranscoderJobState_Running));
    return Start(pCallbackObj);
}

void CTranscoderJobDvdOperation::Poll(IKMTranscoderController& controller, const Location& location)
{
    // A failed query ends the loop just as a stopped operation does.
    for (VARIANT_BOOL running = VARIANT_FALSE; SUCCEEDED(IsRunning(&running)) && running == VARIANT_TRUE;)
    {
        // Tested before the pause, so that an abort wins when both are requested.
        if (controller.IsAbortRequested())
        {
            Abort();
            KM_LOG_AT(location, Info, L"canceled by user");
        }
        else if (controller.IsPauseRequested())
            WaitWhilePaused(controller, location);
        else
            Sleep(100);
    }
}

void CTranscoderJobDvdOperation::WaitWhilePaused(IKMTranscoderController& controller, const Location& location)
{
    if (FAILED(Pause()))
    {
        KM_LOG_AT(location, Error, L"pause processing failed");
        return;
    }
    KM_LOG_AT(location, Info, L"pause event from user");
    controller.WaitForResume();
    KM_LOG_AT(location, Info, L"resume event from user");
    // Follows only a successful Pause. An abort requested meanwhile is handled in Poll's next
    // round.
    Resume();
}
