/*
 * Passes editing engine errors to the callback registry and turns the answer into a possible stop
 * of the run. Both event methods end in OnEditingEngineError, which asks the client first and the
 * option second. m_stop also marks a living owner: Detach or the first stop empties it, and later
 * errors get E_POINTER.
 */
#include "KMTTranscoder/Helper/EditingEngineErrorCallback.h"

#include "Helper/DirectShowHelper.h"
#include "Runtime/Foundation.h"

#include <comutils.h>

HRESULT CEditingEngineErrorCallback::Install(IFilterGraph* pGraph, COptionCallbackRegistry* pCallbackRegistry,
                                             IKMTranscoderOptionEEActionOnError* pEEActionOnError,
                                             std::function<void()> stop, CEditingEngineErrorCallback** ppCallback)
{
    KM_OUT(ppCallback);
    if (!pGraph || !pCallbackRegistry || !pEEActionOnError)
        return E_POINTER;
    CComPtr<CEditingEngineErrorCallback> pCallback;
    KM_TRY(Create(pCallbackRegistry, pEEActionOnError, std::move(stop), &pCallback));

    CComPtr<IKaEditingEngineFilter> pFilter;
    CComPtr<IKaEditingEngineSettings> pSettings;
    LONG action = KMT_Action_ContinueWithErrorFlag;
    // Each step runs only if the one before it succeeded, and a failure here is not returned. If
    // just GetEEAction fails, the handler stays installed and the engine's error action is left as
    // it was.
    if (SUCCEEDED(DirectShowHelper::QueryGraphInterface(pGraph, &pFilter)) &&
        SUCCEEDED(pFilter.QueryInterface(&pSettings)) && SUCCEEDED(pSettings->put_ErrorHandler(pCallback)) &&
        SUCCEEDED(pEEActionOnError->GetEEAction(&action)))
        pSettings->put_ErrorAction(action == KMT_Action_ContinueWithErrorFlag);
    return pCallback.CopyTo(ppCallback);
}

HRESULT CEditingEngineErrorCallback::Create(COptionCallbackRegistry* pCallbackRegistry,
                                            IKMTranscoderOptionEEActionOnError* pEEActionOnError,
                                            std::function<void()> stop, CEditingEngineErrorCallback** ppCallback)
{
    CComPtr<CEditingEngineErrorCallback> pCallback;
    KM_TRY(CComUtils::CreateComObject<CEditingEngineErrorCallback>(&pCallback));
    pCallback->m_pCallbackRegistry = pCallbackRegistry;
    pCallback->m_pEEActionOnError = pEEActionOnError;
    pCallback->m_stop = std::move(stop);
    return pCallback.CopyTo(ppCallback);
}

void CEditingEngineErrorCallback::Detach()
{
    const std::lock_guard lock(m_lock);
    m_stop = nullptr;
}

bool CEditingEngineErrorCallback::HasOwner()
{
    const std::lock_guard lock(m_lock);
    return m_stop != nullptr;
}

HRESULT CEditingEngineErrorCallback::OnEditingEngineErrorText(const WCHAR* text, LONG number, LONG errorCode,
                                                              BSTR context)
{
    return OnEditingEngineError(errorCode, text, GUID_NULL, number, context);
}

HRESULT CEditingEngineErrorCallback::OnEditingEngineErrorId(GUID id, LONG errorCode, BSTR context)
{
    return OnEditingEngineError(errorCode, L"", id, 0, context);
}

HRESULT CEditingEngineErrorCallback::OnEditingEngineError(LONG errorCode, const WCHAR* text, GUID id, LONG number,
                                                          BSTR context)
try
{
    if (!HasOwner())
        return E_POINTER;
    if (errorCode == KaEditingError_None)
        return S_OK;
    LONG action = KMT_Action_None;
    // m_lock is not held during this call, so a client that answers slowly, or whose answer leads
    // to Detach, does not block on it.
    m_pCallbackRegistry->FireEditingEngineError(errorCode, CComBSTR(text), id, number, context, &action);
    if (action == KMT_Action_None)
        m_pEEActionOnError->GetEEAction(&action);
    const std::lock_guard lock(m_lock);
    // Tested again because Detach or another thread's stop may have come while the client was
    // answering. The exchange empties m_stop before calling it, so a second error can't stop
    // twice. As the lock is held meanwhile, Detach waits for a running stop, and stop itself must
    // not call Detach.
    if (action == KMT_Action_Stop && m_stop)
        std::exchange(m_stop, nullptr)();
    return S_OK;
}
KM_END_METHOD
