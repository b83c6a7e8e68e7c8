// Has a DVD analyse its pictures. The results stay with the opened disc, and show in its items.
#include "KMTTranscoder/Options/ValueOptions.h"
#include "KMTTranscoder/TranscoderManager/TranscoderJobDvdOperation.h"
#include "KMTTranscoder/TranscoderManager/TranscoderKinds.h"
#include "KMTTranscoder/TranscoderManager/VideoDiscSource.h"

using KMRuntimeLogger::CheckCall;

namespace
{
// Runs the analysis through the disc's own interface. Start fetches that interface, and the other
// steps use it without a check, so none of them may be called before Start has got it.
class CTranscoderJobDvdAnalysis : public CTranscoderJobDvdOperation
{
public:
    CTranscoderJobDvdAnalysis(CTranscoderProgress* pProgress, KMT_AnalysisMode eAnalysisMode,
                              CKMTranscoderDvdSource* pTranscoder, IKMVideoDvd* pVideoDvd,
                              COptionCallbackRegistry* pOptionCallbackRegistry)
        : CTranscoderJobDvdOperation(pProgress, pVideoDvd, pOptionCallbackRegistry), m_eAnalysisMode(eAnalysisMode),
          m_pTranscoder(pTranscoder)
    {
    }

private:
    HRESULT Start(IKMVideoDvdProgressCallback* pCallbackObj) override
    {
        CComPtr<IKMVideoDvdAnalysis> pDvdAnalysis;
        KM_CHECK_CALL(m_pVideoDvd.QueryInterface(&pDvdAnalysis));
        // Set before the analysis begins, so that the calls to pause, abort or ask for the state
        // find it as soon as there is something to control.
        m_pDvdAnalysis = pDvdAnalysis;
        // The fast mode alone passes VARIANT_TRUE; any other mode passes VARIANT_FALSE.
        return KM_CALL(pDvdAnalysis->StartAnalysis(
            m_eAnalysisMode == KMT_AnalysisMode_Fast ? VARIANT_TRUE : VARIANT_FALSE, pCallbackObj));
    }
    HRESULT IsRunning(VARIANT_BOOL* pRunning) override { return m_pDvdAnalysis->IsAnalysisRunning(pRunning); }
    HRESULT Abort() override { return m_pDvdAnalysis->AbortAnalysis(); }
    HRESULT Pause() override { return m_pDvdAnalysis->PauseAnalysis(); }
    HRESULT Resume() override { return m_pDvdAnalysis->ResumeAnalysis(); }
    HRESULT Finish() override
    {
        // The order matters: the items are read again only after the results have been processed,
        // or they would show the state before that. If the processing fails, the items are not
        // refreshed.
        KM_TRY(CheckCall(m_pDvdAnalysis->PostProcessAnalysis(), L"pDvdAnalysis->PostProcessAnalysis()"));
        return m_pTranscoder->RefreshItems();
    }

    const KMT_AnalysisMode m_eAnalysisMode;
    CKMTranscoderDvdSource* const m_pTranscoder; // it outlives its jobs
    CComPtr<IKMVideoDvdAnalysis> m_pDvdAnalysis;
};

class CKMTranscoderDvdAnalysis : public CKMTranscoderDvdSource
{
public:
    // The empty list means that no folder configurator is offered, as this transcoder writes no
    // target files.
    CKMTranscoderDvdAnalysis() : CKMTranscoderDvdSource({}) {}

    HRESULT FinalConstruct()
    {
        KM_TRY(CKMTranscoderDvdSource::FinalConstruct());
        return AddOption(KMT_OPTION_DVDANALYSISMODE, &m_pOptionDvdAnalysisMode);
    }

protected:
    // Makes a single job for the whole disc, without looking at which items are used. The mode is
    // read here once, so a later change of the option doesn't reach a job that exists.
    HRESULT FindItemsToTranscode() override
    {
        const CComBSTR name(L"Analysis");
        CComPtr<CTranscoderProgress> pProgress;
        KMT_AnalysisMode eAnalysisMode = KMT_AnalysisMode_Fast;
        KM_TRY(m_pRootProgress->AddChild(name, &pProgress));
        KM_TRY(pProgress->SetName(name));
        KM_TRY(m_pOptionDvdAnalysisMode->GetAnalysisMode(&eAnalysisMode));
        m_jobs.push_back(std::make_unique<CTranscoderJobDvdAnalysis>(pProgress, eAnalysisMode, this, GetVideoDvd(),
                                                                     m_pOptionCallbackRegistry));
        return S_OK;
    }
    // Nothing can be returned from here, so a failure to release the tree is only passed to
    // CheckCall and doesn't change the outcome. Without a disc wrapper there is nothing to
    // release.
    void OnFinishTranscode() override
    {
        if (const auto pDiscWrapper = m_pDiscWrapper.Get())
            CheckCall(pDiscWrapper->ReleaseItemTree(), L"pKMTVideoDvdPrivate->ReleaseItemTree()");
    }

private:
    CComPtr<COptionDvdAnalysisMode> m_pOptionDvdAnalysisMode;
};
} // namespace

HRESULT CreateTranscoderDvdAnalysis(IKMTranscoder** ppTranscoder)
{
    return CreateTranscoderOfKind<CKMTranscoderDvdAnalysis>(ppTranscoder);
}
