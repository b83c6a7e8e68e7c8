// What all transcoders have in common that turn each item of their source into a job.
#pragma once

#include "Interfaces/KMTTranscoders.h"
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorBase.h"
#include "KMTTranscoder/TranscoderManager/Configurators.h"
#include "KMTTranscoder/TranscoderManager/TargetNaming.h"
#include "KMTTranscoder/TranscoderManager/TranscoderJob.h"
#include "KMTTranscoder/TranscoderManager/TranscoderRun.h"
#include "Runtime/EventSubscription.h"
#include "Runtime/LockedValue.h"

#include <comutils.h>

#include <atomic>
#include <vector>

// A kind of transcoder names its configurators, answers the interfaces behind its own ones and builds its jobs.
//
// The jobs run one after another on the thread of m_run. Everything else is set up before the start.
class CKMTranscoderBase : public CComObjectRootEx<CComMultiThreadModel>,
                          public IKMTranscoder,
                          public IKMTranscoderOld,
                          public CConfiguratorList<IKMTranscoderSource>,
                          public CConfiguratorList<IKMTranscoderTarget>,
                          public IKMTranscoderController
{
public:
    BEGIN_COM_MAP(CKMTranscoderBase)
    COM_INTERFACE_ENTRY(IKMTranscoder)
    COM_INTERFACE_ENTRY(IKMTranscoderOld)
    COM_INTERFACE_ENTRY(IKMTranscoderSource)
    COM_INTERFACE_ENTRY(IKMTranscoderTarget)
    END_COM_MAP()

    HRESULT FinalConstruct();
    void FinalRelease(); // ends a run that goes on
    ULONG InternalRelease()
    {
        const ULONG left = CComObjectRootEx::InternalRelease();
        return left == 0 && m_run.TakesLastReference(GetUnknown()) ? InternalAddRef() : left;
    }

    HRESULT GetOptions(IKMTranscoderOptions** ppOptions) override;
    HRESULT GetSource(IKMTranscoderSource** ppSource) override;
    HRESULT GetTarget(IKMTranscoderTarget** ppTarget) override;
    HRESULT Subscribe(IKMCFEventHandler* pHandler, IKMCFEventContext* pContext,
                      IKMCFEventSubscription** ppSubscription) override;
    // E_UNEXPECTED while an earlier start has jobs left.
    HRESULT StartTranscoder() override;
    // Returns after the last event of the run, except on the job thread: a handler can't wait for itself.
    HRESULT CancelTranscoder() override;
    HRESULT CanPause(VARIANT_BOOL* pCanPause) override;
    HRESULT Pause() override;
    HRESULT IsPaused(VARIANT_BOOL* pPaused) override;
    HRESULT Resume() override;
    HRESULT GetProgress(IKMTranscoderProgress** ppRoot) override;

    LONG PreventPause() override;
    LONG AllowPause() override;
    bool IsAbortRequested() override;
    bool IsPauseRequested() override;
    void WaitForResume() override; // or for an abort
    HANDLE GetAbortEvent() override { return m_run.GetStopEvent(); }

protected:
    CKMTranscoderBase(CConfiguratorList<IKMTranscoderSource>::Names sources,
                      CConfiguratorList<IKMTranscoderTarget>::Names targets)
        : CConfiguratorList<IKMTranscoderSource>(sources), CConfiguratorList<IKMTranscoderTarget>(targets)
    {
    }

    // Fills m_jobs; a failure or no job at all refuses the start.
    virtual HRESULT FindItemsToTranscode() = 0;
    virtual const wchar_t* GetRootName() const { return L"Root"; } // of the progress tree
    // Opens what is there, also when the path is the same: it may be another disc. A failure leaves no path behind.
    virtual HRESULT OnSetSourcePath(BSTR) { return S_OK; }
    virtual void OnFinishTranscode() {} // after the last job

    template <class Option> HRESULT AddOption(const wchar_t* key, Option** ppOption = nullptr);

    // Calls HRESULT addJob(Item& item, LONG index, CTranscoderProgress* pProgress) for each child that is used; the
    // node has the child's name.
    template <class Item, class AddJob> HRESULT ForEachUsedItem(CKMItemConfiguratorBase* pRoot, AddJob&& addJob);

    std::wstring GetTargetFolder() const;
    // GetTargetFilePath with this transcoder's folder and extensions.
    HRESULT GetItemTargetFilePath(IKMTranscoderItemConfigurator* pItem, const std::wstring& strDefaultName,
                                  MediaKind kind, std::wstring& strPath);
    // Called for a default name, and for the client's when it asks for that.
    virtual HRESULT AppendExtension(IKMTranscoderItemConfigurator* pItem, MediaKind kind, std::wstring& strName);

    CComPtr<COptionContainer> m_pOptionContainer;
    CComPtr<COptionCallbackRegistry> m_pOptionCallbackRegistry;
    CComPtr<CTranscoderProgress> m_pRootProgress;
    std::vector<std::unique_ptr<CTranscoderJob>> m_jobs; // of the last start
    CLockedValue<CComBSTR> m_bstrSourcePath, m_bstrTargetPath;

private:
    HRESULT OpenConfigurator(IKMTranscoderSource*, const std::wstring& name, IUnknown** ppConfigurator) override;
    HRESULT OpenConfigurator(IKMTranscoderTarget*, const std::wstring& name, IUnknown** ppConfigurator) override;
    static HRESULT GetPath(const CLockedValue<CComBSTR>& path, BSTR* pCopy);
    static HRESULT SetPath(CLockedValue<CComBSTR>& path, BSTR newPath);
    HRESULT SetSourcePath(BSTR path);

    void JobStarterThread();
    void JobThread(CTranscoderJob* job);

    CKMCFEventSubscriptionManager m_subscriptionManager;
    std::atomic<LONG> m_nPauseBlockers{0};

    CTranscoderRun m_run{m_pOptionCallbackRegistry};
    CWindowsEvent m_resumed{true, true}; // not set while a pause is wanted
};

template <class Option> HRESULT CKMTranscoderBase::AddOption(const wchar_t* key, Option** ppOption)
{
    CComPtr<Option> pOption;
    KM_TRY(CComUtils::CreateComObject<Option>(&pOption));
    KM_TRY(m_pOptionContainer->AddOptionFromObject(key, pOption));
    return ppOption ? pOption.CopyTo(ppOption) : S_OK;
}

template <class Item, class AddJob>
HRESULT CKMTranscoderBase::ForEachUsedItem(CKMItemConfiguratorBase* pRoot, AddJob&& addJob)
{
    if (!pRoot)
        return E_POINTER;
    const auto children = pRoot->GetChildren();
    for (size_t i = 0; i < children.size(); ++i)
    {
        Item* const pItem = dynamic_cast<Item*>(children[i].item.p);
        if (!pItem)
            return E_POINTER;
        if (!pItem->IsItemUsed())
            continue;
        const CComBSTR name(children[i].name);
        CComPtr<CTranscoderProgress> pProgress;
        KM_TRY(m_pRootProgress->AddChild(name, &pProgress));
        KM_TRY(pProgress->SetName(name));
        KM_TRY(addJob(*pItem, static_cast<LONG>(i), pProgress.p));
    }
    return S_OK;
}
