#include "KMTTranscoder/TranscoderManager/TranscoderJobDvdOperation.h"

#include "Interfaces/KMTTranscoders.h"
#include "Runtime/KMRuntimeLogger.h"

#include <comutils.h>

HRESULT CTranscoderJobDvdOperation::OnTranscode(IKMTranscoderController* pTranscoderController)
{
    if (!m_pVideoDvd && m_pProgress)
    {
        m_pProgress->SetErrorCode(KMT_Error_NotValidSource);
        m_pProgress->SetJobState(TranscoderJobState_Failed);
    }
    KM_CHECK_POINTER(m_pVideoDvd);
    KM_CHECK_POINTER(m_pProgress);
    KM_CHECK_POINTER(pTranscoderController);

    const HRESULT hr = Guarded([&] {
        KM_TRY(StartWithCallback());
        Poll(*pTranscoderController);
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

HRESULT CTranscoderJobDvdOperation::StartWithCallback()
{
    CComPtr<CComObject<CKMVideoDvdProgressCallback>> pCallbackObj;
    KM_TRY(KMRuntimeLogger::CheckCall(CComUtils::CreateComObject<CKMVideoDvdProgressCallback>(&pCallbackObj),
                                      L"CComUtils::CreateComObject(&pCallbackObj)"));
    KM_CHECK_CALL(pCallbackObj->Initialize(m_pProgress, m_pOptionCallbackRegistry));
    KM_CHECK_CALL(m_pProgress->SetJobState(TranscoderJobState_Running));
    return Start(pCallbackObj);
}

void CTranscoderJobDvdOperation::Poll(IKMTranscoderController& controller)
{
    for (VARIANT_BOOL running = VARIANT_FALSE; SUCCEEDED(IsRunning(&running)) && running == VARIANT_TRUE;)
    {
        if (controller.IsAbortRequested())
        {
            Abort();
            KM_LOG(Info, L"canceled by user");
        }
        else if (controller.IsPauseRequested())
            WaitWhilePaused(controller);
        else
            Sleep(100);
    }
}

void CTranscoderJobDvdOperation::WaitWhilePaused(IKMTranscoderController& controller)
{
    if (FAILED(Pause()))
    {
        KM_LOG(Error, L"pause processing failed");
        return;
    }
    KM_LOG(Info, L"pause event from user");
    controller.WaitForResume();
    KM_LOG(Info, L"resume event from user");
    Resume();
}
