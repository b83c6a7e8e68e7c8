// Converts timelines of the editing engine, each with the options and the profile of its item.
#include "KMTTranscoder/Helper/EncoderCapabilities/OptionKavoDigitalExtraProfile.h"
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorTimeline.h"
#include "KMTTranscoder/ItemProcessor/KMItemProcessorTimeline.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "KMTTranscoder/TranscoderManager/FilesListSource.h"
#include "KMTTranscoder/TranscoderManager/KMTranscoderBase.h"
#include "KMTTranscoder/TranscoderManager/TranscoderKinds.h"
#include "Runtime/Foundation.h"

namespace
{
// Carries one timeline item through the transcoding. It holds its own references to the item, the
// registry and the error option, so they stay alive as long as the job does.
class CTranscoderJobTimeline : public CTranscoderGraphJob
{
public:
    CTranscoderJobTimeline(CTranscoderProgress* pProgress, CKMItemConfiguratorTimeline* pItem,
                           std::wstring strTargetPath, std::shared_ptr<CExistingTargets> pExistingTargets,
                           COptionCallbackRegistry* pCallbackRegistry, COptionEEActionOnError* pEEActionOnError)
        : CTranscoderGraphJob(pProgress, std::move(strTargetPath), std::move(pExistingTargets)), m_pItem(pItem),
          m_pCallbackRegistry(pCallbackRegistry), m_pEEActionOnError(pEEActionOnError)
    {
    }

    HRESULT OnBeginTranscode(bool* bSkipThisJob) override
    {
        // The path is a parameter rather than the constructor's strTargetPath, so BeginTranscode
        // in the base class settles where the processor writes.
        const auto makeProcessor = [this](const wchar_t* path) {
            return std::make_unique<CKMItemProcessorTimeline>(m_pProgress, m_pItem, m_pItem->GetTimeline(),
                                                              m_pItem->GetKaeEffectsBasePath(), m_pItem->IsVideo(),
                                                              path, m_pCallbackRegistry, m_pEEActionOnError);
        };
        return BeginTranscode(bSkipThisJob, makeProcessor, L"m_pItemProcessorTimeline->CreateGraph()");
    }

private:
    const CComPtr<CKMItemConfiguratorTimeline> m_pItem;
    const CComPtr<COptionCallbackRegistry> m_pCallbackRegistry;
    const CComPtr<COptionEEActionOnError> m_pEEActionOnError;
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CTranscoderJobTimeline"};
};

// Treats timelines as the entries of a files list. AddFile and AddTimeline insert into the same
// root item, one by URI and one by object, so both kinds share one row of indices, and the count
// and removal calls for timelines simply pass on to those for files.
class CKMTranscoderTimeline : public CKMTranscoderBase,
                              public CFilesListSource<CKMItemConfiguratorTimelineRoot, CKMItemConfiguratorTimeline>,
                              public IKMTranscoderConfiguratorTimeline
{
public:
    // ATL answers IUnknown from the first entry, which has to be a plain interface entry, so the
    // chain to the base class comes after these.
    BEGIN_COM_MAP(CKMTranscoderTimeline)
    COM_INTERFACE_ENTRY(IKMTranscoderConfiguratorSourceFilesList)
    COM_INTERFACE_ENTRY(IKMTranscoderConfiguratorTimeline)
    COM_INTERFACE_ENTRY_CHAIN(CKMTranscoderBase)
    END_COM_MAP()

    CKMTranscoderTimeline()
        : CKMTranscoderBase({KMT_CONFIGURATOR_SOURCE_TIMELINE, KMT_CONFIGURATOR_SOURCE_FILESLIST},
                            {KMT_CONFIGURATOR_FOLDERPATH})
    {
    }

    HRESULT FinalConstruct()
    {
        // The base class is set up before options are added to it. The root item comes last; the
        // add and name methods use it without a null check and so depend on this method having
        // succeeded.
        KM_TRY(CKMTranscoderBase::FinalConstruct());
        KM_TRY(AddOption(KMT_OPTION_ACTIONONERROR, &m_pOptionActionOnError));
        KM_TRY(AddOption(KMT_OPTION_EEACTIONONERROR, &m_pOptionEEActionOnError));
        // No method here reads this option later, so no pointer to it is kept.
        KM_TRY(AddOption<COptionKavoDigitalExtraProfile>(KMT_OPTION_KAVODIGITAL_EXTRA));
        KM_TRY(AddOption(KMT_OPTION_AUTOROTATION, &m_pOptionAutoRotation));
        return CKMItemConfiguratorTimelineRoot::Create(&m_pRootFileItem);
    }

    HRESULT GetItemConfigurator(IKMTranscoderItemConfigurator** ppRoot) override { return GetRootItem(ppRoot); }
    HRESULT AddFile(LONG lInsertBefore, BSTR bstrUri) override;

    HRESULT GetTimelinesCount(LONG* pCount) override { return GetFilesCount(pCount); }
    HRESULT GetTimelineName(LONG index, BSTR* pName) override;
    HRESULT AddTimeline(LONG lInsertBefore, IUnknown* pTimelineStream) override;
    HRESULT RemoveTimeline(LONG index) override { return RemoveFile(index); }
    HRESULT SetKaeEffectsBasePath(BSTR path) override;
    HRESULT SetAutoRotation(VARIANT_BOOL autoRotation) override
    {
        // Changes the transcoder's option alone. The items get the value in PrepareItems, when the
        // jobs are put together, so the order of this call and AddTimeline doesn't matter.
        return m_pOptionAutoRotation->SetAutoRotation(autoRotation);
    }

protected:
    HRESULT FindItemsToTranscode() override;

private:
    HRESULT PrepareItems(CProtectedFiles& protectedFiles);

    CComPtr<COptionActionOnError> m_pOptionActionOnError;
    CComPtr<COptionEEActionOnError> m_pOptionEEActionOnError;
    CComPtr<COptionAutoRotation> m_pOptionAutoRotation;
    // Read and replaced as a whole under its lock, since a client may set it while another call
    // adds an item.
    CLockedValue<CComBSTR> m_bstrKaeEffectsBasePath;
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CKMTranscoderTimeline"};
};

HRESULT CKMTranscoderTimeline::AddFile(LONG lInsertBefore, BSTR bstrUri)
{
    if (!bstrUri)
        return E_POINTER;
    return KMRuntimeLogger::CheckCall(
        m_pRootFileItem->AddChildItemConfigurator(lInsertBefore, bstrUri, m_bstrKaeEffectsBasePath.Get()),
        L"m_pRootTimelineItem->AddChildItemConfigurator(lInsertBefore, bstrUri, m_bstrKaeEffectsBasePath)");
}

HRESULT CKMTranscoderTimeline::AddTimeline(LONG lInsertBefore, IUnknown* pTimelineStream)
{
    if (!pTimelineStream)
        return E_POINTER;
    return KMRuntimeLogger::CheckCall(
        m_pRootFileItem->AddChildItemConfigurator(lInsertBefore, pTimelineStream, m_bstrKaeEffectsBasePath.Get()),
        L"m_pRootTimelineItem->AddChildItemConfigurator(lInsertBefore, pTimelineStream, m_bstrKaeEffectsBasePath)");
}

HRESULT CKMTranscoderTimeline::GetTimelineName(LONG index, BSTR* pName)
{
    KM_OUT(pName);
    const HRESULT hr = m_pRootFileItem->GetChildName(index, pName);
    // An index the root item refuses is reported as E_POINTER to the client; other results pass
    // through unchanged.
    return hr == E_INVALIDARG ? E_POINTER : hr;
}

HRESULT CKMTranscoderTimeline::SetKaeEffectsBasePath(BSTR path)
try
{
    // The path is handed to an item at the moment it is added. Items already in the list aren't
    // told of a later change, so it has to be set before AddFile or AddTimeline.
    m_bstrKaeEffectsBasePath.Set(CComBSTR(path));
    return S_OK;
}
KM_END_METHOD

// All items, used or not, get the transcoder's rotation and have their project and clips protected.
HRESULT CKMTranscoderTimeline::PrepareItems(CProtectedFiles& protectedFiles)
{
    VARIANT_BOOL autoRotation = VARIANT_TRUE;
    KM_TRY(m_pOptionAutoRotation->GetAutoRotation(&autoRotation));
    // Stops at the first index without a child, so it needs no count.
    for (LONG i = 0; const auto pItem = m_pRootFileItem->GetChildAs<CKMItemConfiguratorTimeline>(i); ++i)
    {
        CComPtr<IKMTranscoderOptionAutoRotation> pOption; // sound alone has none
        // An item without the option is passed over and is no error. Where it exists, a value set
        // on the item itself is overwritten here.
        if (SUCCEEDED(GetOptionById(pItem.p, KMT_OPTION_AUTOROTATION, &pOption)))
            pOption->SetAutoRotation(autoRotation);
        // The set is shared by the jobs, so the target of the first timeline can't replace a clip
        // that the third still has to read. The returned local path isn't needed here.
        protectedFiles.ProtectSource(pItem->GetSourceUri());
        for (const std::wstring& file : GetTimelineFiles(pItem->GetTimeline()))
            protectedFiles.ProtectSource(file);
    }
    return S_OK;
}

HRESULT CKMTranscoderTimeline::FindItemsToTranscode()
{
    // One object serves the whole run, and the shared pointer keeps it until the last job that
    // holds it is gone.
    const auto pExistingTargets = std::make_shared<CExistingTargets>(m_pOptionActionOnError, m_pOptionCallbackRegistry);
    // Has to come before the jobs: a target may only be judged once the sources of the whole list
    // are known, not just those of the items before it.
    KM_TRY(PrepareItems(*pExistingTargets));
    return ForEachUsedItem<CKMItemConfiguratorTimeline>(
        m_pRootFileItem, [&](CKMItemConfiguratorTimeline& item, LONG index, CTranscoderProgress* pProgress) {
            // Indices start at 0, names at 1: index 0 gives "Timeline 1".
            const std::wstring name = KMRuntimeLogger::FormatString(L"Timeline %d", index + 1);
            std::wstring target;
            // Whether the item has a picture decides the media kind that is passed on for the file
            // name.
            KM_TRY(GetItemTargetFilePath(&item, name, item.IsVideo() ? MediaKind::Video : MediaKind::Audio, target));
            // The plain pointer to the item is enough, as the job's constructor takes a reference
            // of its own.
            m_jobs.push_back(std::make_unique<CTranscoderJobTimeline>(
                pProgress, &item, target, pExistingTargets, m_pOptionCallbackRegistry, m_pOptionEEActionOnError));
            return S_OK;
        });
}
} // namespace

HRESULT CreateTranscoderTimeline(IKMTranscoder** ppTranscoder)
{
    return CreateTranscoderOfKind<CKMTranscoderTimeline>(ppTranscoder);
}
