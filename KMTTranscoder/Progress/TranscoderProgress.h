// The progress tree of a transcoder: jobs write its nodes, clients read them.
#pragma once

#include "Interfaces/KMTProgress.h"
#include "KMTTranscoder/Options/ErrorOptions.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "Runtime/WatchedVariable.h"

#include <functional>
#include <optional>
#include <vector>

std::wstring JobStateToString(TranscoderJobState state);
inline std::wstring ToLogString(TranscoderJobState state)
{
    return JobStateToString(state);
}

// Every operation takes the node's lock; a parent takes its children's after its own.
class CTranscoderProgress : public CComObjectRootEx<CComMultiThreadModel>, public IKMTranscoderProgress
{
public:
    BEGIN_COM_MAP(CTranscoderProgress)
    COM_INTERFACE_ENTRY(IKMTranscoderProgress)
    END_COM_MAP()

    HRESULT FinalConstruct();
    void FinalRelease();

    HRESULT GetName(BSTR* pName) override;
    HRESULT GetJobState(TranscoderJobState* pState) override;
    HRESULT GetProgress(double* pProgress) override;
    HRESULT GetChildCount(LONG* pCount) override;
    HRESULT GetChild(LONG index, IKMTranscoderProgress** ppChild) override;
    HRESULT GetOptions(IKMTranscoderOptions** ppOptions) override;

    // Drops the children with their errors; the name stays.
    HRESULT Reset();
    HRESULT SetName(BSTR name);
    HRESULT AddChild(BSTR name, CTranscoderProgress** ppChild);
    HRESULT AddOption(const wchar_t* key, IUnknown* option);
    // Final states show once they are committed, when the job's graph is gone.
    HRESULT SetJobState(TranscoderJobState state);
    HRESULT CommitDelayedState();
    // Called once, before the node reads Finished, Aborted or Failed.
    void SetEndCallback(std::function<void()> onEnd);
    // That one reads Running before the end of this one shows, so their parent doesn't seem to have ended in between.
    void SetNextJob(CTranscoderProgress* pNext);
    HRESULT GetDelayedJobState(TranscoderJobState* pState);
    // The first error stays.
    HRESULT SetErrorCode(KMT_Error code);
    HRESULT GetErrorCode(KMT_Error* pCode);
    // Errors of a try show with the final state, for another try may forget them.
    void BeginTry();
    KMT_Error GetTryError();
    // -1: the average of the children.
    HRESULT SetProgress(double progress);

private:
    void AnnounceEnd();

    std::vector<CComPtr<CTranscoderProgress>> m_children;
    CComPtr<COptionContainer> m_pOptionContainer;
    CComPtr<CProgressOptionErrorReport> m_pErrorReport;
    std::function<void()> m_onEnd;
    std::optional<KMT_Error> m_tryError; // during a try
    double m_progress = -1.0;
    CComBSTR m_name;
    KMRuntimeLogger::CRuntimeLoggerWatchedVariable<TranscoderJobState> m_eJobState{
        TranscoderJobState_Pending, L"m_eJobState", KMRuntimeLogger::Severity::Trace,
        L"KMTTranscoder",           this,           L"CTranscoderProgress"};
    KMRuntimeLogger::CRuntimeLoggerWatchedVariable<TranscoderJobState> m_eDelayedJobState{
        TranscoderJobState_Pending, L"m_eDelayedJobState", KMRuntimeLogger::Severity::Trace, L"KMTTranscoder", this,
        L"CTranscoderProgress"};
};
