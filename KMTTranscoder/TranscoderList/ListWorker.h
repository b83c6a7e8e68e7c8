// One run of the list: its used items become jobs, which are done in order.
#pragma once

#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "KMTTranscoder/TranscoderList/KMTranscoderItemConfigurator.h"
#include "KMTTranscoder/TranscoderManager/TargetFile.h"
#include "Runtime/EventSubscription.h"

#include <functional>
#include <string>
#include <vector>

struct ListItem
{
    CComBSTR name;
    CComPtr<CKMTranscoderItemConfigurator> pConfigurator;
};

// What a run uses of its list, which outlives it.
struct ListRunContext
{
    std::vector<ListItem> items;
    std::wstring strTargetFolder;
    IKMCdRipDiscAccess* pCdRipDiscAccess;
    CTranscoderProgress* pRootProgress;
    CKMCFEventSubscriptionManager* pEvents;
    COptionCallbackRegistry* pCallbackRegistry;
    COptionActionOnError* pActionOnError;
    COptionEEActionOnError* pEEActionOnError;
    HANDLE hStopEvent;
    std::function<void()> onLastJobDone; // before the progress tree shows it
};

// Lives on the list's worker thread and has no lock.
class CListWorker : private ListRunContext
{
public:
    explicit CListWorker(ListRunContext context);

    HRESULT AddChildJobs();
    // Ends with the job that fails or is stopped; the later ones are aborted then.
    HRESULT RunJobs();
    void AbortPendingJobs();

private:
    struct Job
    {
        CComPtr<CKMTranscoderItemConfigurator> pItemConfigurator;
        CComPtr<CTranscoderProgress> pProgress;
    };

    bool IsStopRequested() const { return WaitForSingleObject(hStopEvent, 0) == WAIT_OBJECT_0; }
    void ProtectSources();
    HRESULT GetItemTargetFilePath(CKMTranscoderItemConfigurator* pItemConfigurator, std::wstring& strPath);
    HRESULT RunJob(const Job& job);
    // The path changes when somebody else's file has come there between two tries.
    HRESULT RunSteps(const Job& job, std::wstring& strTargetFilePath, bool* bSkip);
    HRESULT WriteTarget(const Job& job, CTargetFile& target);
    HRESULT TranscoderWorkerStep(CTranscoderProgress* pProgress, CKMTranscoderItemConfigurator* pItemConfigurator,
                                 const CTargetFile& target);
    // Stop, skip or retry. optionRetries: how many more the option may ask for.
    LONG GetActionOnError(const Job& job, KMT_Error codeIfNone, int& optionRetries);
    void EndJob(const Job& job, TranscoderJobState state);

    std::vector<Job> m_Jobs;
    CExistingTargets m_existingTargets;
    bool m_bStopped = false; // no further job runs
};
