// A job that has the DVD do the work: it starts an operation there, polls it, and passes the client's requests on.
#pragma once

#include "KMTTranscoder/TranscoderManager/KMVideoDvdProgressCallback.h"
#include "KMTTranscoder/TranscoderManager/TranscoderJob.h"

#include <KavoDvdOperations.h>

class CTranscoderJobDvdOperation : public CTranscoderJob
{
public:
    HRESULT OnBeginTranscode(bool*) override { return S_OK; }
    HRESULT OnTranscode(IKMTranscoderController* pTranscoderController) override;
    HRESULT OnFinishTranscode() override { return S_OK; }

protected:
    // The disc and the registry may be null.
    CTranscoderJobDvdOperation(CTranscoderProgress* pProgress, IKMVideoDvd* pVideoDvd,
                               COptionCallbackRegistry* pOptionCallbackRegistry)
        : CTranscoderJob(pProgress), m_pVideoDvd(pVideoDvd), m_pOptionCallbackRegistry(pOptionCallbackRegistry)
    {
    }

    virtual HRESULT Start(IKMVideoDvdProgressCallback* pCallbackObj) = 0;
    virtual HRESULT IsRunning(VARIANT_BOOL* pRunning) = 0;
    virtual HRESULT Abort() = 0;
    virtual HRESULT Pause() = 0;
    virtual HRESULT Resume() = 0;
    virtual HRESULT Finish() = 0; // not after an abort
    virtual KMT_Error GetError(HRESULT) { return KMT_Error_General; }
    // Whether the result stands already, so that an abort comes too late.
    virtual bool IsDone() { return false; }

    const CComPtr<IKMVideoDvd> m_pVideoDvd;

private:
    using Location = KMRuntimeLogger::Location;
    // The log knows the whole operation as one method.
    HRESULT StartWithCallback(const Location& location);
    void Poll(IKMTranscoderController& controller, const Location& location);
    void WaitWhilePaused(IKMTranscoderController& controller, const Location& location);

    const CComPtr<COptionCallbackRegistry> m_pOptionCallbackRegistry;
};
