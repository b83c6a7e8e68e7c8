// The unit of a transcoder's work: one item of its source.
#pragma once

#include "KMTTranscoder/ItemProcessor/KMItemProcessorDirectShow.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "KMTTranscoder/TranscoderManager/TargetFile.h"
#include "Runtime/KMRuntimeLogger.h"

#include <functional>
#include <memory>

// The transcoder calls the steps in this order, all on its job thread. A failed beginning leaves out the transcode
// step, never the last one; a job that asks to be skipped gets no further step. A finished job whose last step fails
// has failed: its result isn't where it belongs.
class CTranscoderJob
{
public:
    explicit CTranscoderJob(CTranscoderProgress* pProgress) : m_pProgress(pProgress) {}
    virtual ~CTranscoderJob() = default;
    CTranscoderJob(const CTranscoderJob&) = delete;
    CTranscoderJob& operator=(const CTranscoderJob&) = delete;

    virtual HRESULT OnBeginTranscode(bool* bSkipThisJob) = 0;
    virtual HRESULT OnTranscode(IKMTranscoderController* pTranscoderController) = 0;
    virtual HRESULT OnFinishTranscode() = 0;

    const CComPtr<CTranscoderProgress> m_pProgress;
};

// A job whose item processor runs a graph that writes a file or stream.
class CTranscoderGraphJob : public CTranscoderJob
{
public:
    // An empty path: the job writes no file. A kind of job that never does has no existing targets either.
    CTranscoderGraphJob(CTranscoderProgress* pProgress, std::wstring strTargetPath,
                        std::shared_ptr<CExistingTargets> pExistingTargets)
        : CTranscoderJob(pProgress), m_target(std::move(strTargetPath)), m_pExistingTargets(std::move(pExistingTargets))
    {
    }

    HRESULT OnTranscode(IKMTranscoderController* pTranscoderController) override;
    HRESULT OnFinishTranscode() override;

protected:
    using ProcessorPtr = std::unique_ptr<CKMItemProcessorDirectShow>;
    // The beginning, given how to make the processor for the path that it writes to; the text names the call that
    // builds its graph in the log.
    HRESULT BeginTranscode(bool* bSkipThisJob, const std::function<ProcessorPtr(const wchar_t* path)>& makeProcessor,
                           const wchar_t* createGraphText,
                           const KMRuntimeLogger::Location& caller = KMRuntimeLogger::Location::current());
    // For what the processor has found out.
    virtual void OnGraphDeleted(CKMItemProcessorDirectShow& processor) {}

private:
    HRESULT RunGraph(IKMTranscoderController* pTranscoderController);
    HRESULT DeleteGraph();

    CTargetFile m_target;
    const std::shared_ptr<CExistingTargets> m_pExistingTargets;
    ProcessorPtr m_pItemProcessor; // between the first and the last step
};
