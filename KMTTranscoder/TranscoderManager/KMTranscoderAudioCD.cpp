// Rips the tracks of an audio CD. There are no items until a disc is loaded.
#include "KMTTranscoder/Helper/EncoderCapabilities/OptionKavoDigitalExtraProfile.h"
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorAudioCD.h"
#include "KMTTranscoder/ItemProcessor/KMItemProcessorAudioCD.h"
#include "KMTTranscoder/TranscoderManager/KMTranscoderBase.h"
#include "KMTTranscoder/TranscoderManager/TargetNaming.h"
#include "KMTTranscoder/TranscoderManager/TranscoderKinds.h"

using KMRuntimeLogger::CheckCall;

namespace
{
// Rips one track. The job holds its own references to the item and the disc access, so it goes on
// with its disc even if the transcoder is given another one during the run.
class CTranscoderJobAudioCD : public CTranscoderGraphJob
{
public:
    CTranscoderJobAudioCD(CTranscoderProgress* pProgress, CKMItemConfiguratorAudioCD* pItem,
                          IKMCdRipDiscAccess* pDiscAccess, std::wstring strTargetPath,
                          std::shared_ptr<CExistingTargets> pExistingTargets)
        : CTranscoderGraphJob(pProgress, std::move(strTargetPath), std::move(pExistingTargets)),
          m_nTrackIndex(pItem->m_nTrackIndex), m_pItem(pItem), m_pCdRipDiscAccess(pDiscAccess)
    {
    }

    HRESULT OnBeginTranscode(bool* bSkipThisJob) override;

private:
    const LONG m_nTrackIndex;
    const CComPtr<CKMItemConfiguratorAudioCD> m_pItem;
    const CComPtr<IKMCdRipDiscAccess> m_pCdRipDiscAccess;
};

// Fetches the track's data access only when its turn comes, on the run's thread. On a failure
// bSkipThisJob stays untouched, so JobThread leaves out OnTranscode but still finishes the job and
// commits its state.
HRESULT CTranscoderJobAudioCD::OnBeginTranscode(bool* bSkipThisJob)
{
    CComPtr<IKMCdRipBlockAccess> pBlockAccess;
    CComPtr<IKMCdRipDiscInfo> pDiscInfo;
    CComPtr<IKMCdRipTrackInfo> pTrackInfo;
    HRESULT hr = KM_CALL(m_pCdRipDiscAccess->GetBlockAccess(&pBlockAccess));
    if (SUCCEEDED(hr))
        hr = KM_CALL(m_pCdRipDiscAccess->GetDiscInfo(&pDiscInfo));
    if (SUCCEEDED(hr))
        hr = KM_CALL(pDiscInfo->GetTrackInfo(m_nTrackIndex, &pTrackInfo));
    if (FAILED(hr))
    {
        m_pProgress->SetErrorCode(KMT_Error_BuildEncoderGraph);
        return hr;
    }
    // The path is a parameter because BeginTranscode passes in the one to write to.
    const auto makeProcessor = [&](const wchar_t* path) {
        return std::make_unique<CKMItemProcessorAudioCD>(m_pProgress, m_pItem, path, pTrackInfo, pBlockAccess);
    };
    return BeginTranscode(bSkipThisJob, makeProcessor, L"m_pItemProcessorAudioCD->CreateGraph()");
}

class CKMTranscoderAudioCD : public CKMTranscoderBase, public IKMTranscoderConfiguratorSourceAudioCd
{
public:
    // ATL takes IUnknown from the first entry, which must be a plain one, so the chain to the base
    // has to come after it.
    BEGIN_COM_MAP(CKMTranscoderAudioCD)
    COM_INTERFACE_ENTRY(IKMTranscoderConfiguratorSourceAudioCd)
    COM_INTERFACE_ENTRY_CHAIN(CKMTranscoderBase)
    END_COM_MAP()

    CKMTranscoderAudioCD()
        : CKMTranscoderBase({KMT_CONFIGURATOR_SOURCE_AUDIOCD, KMT_CONFIGURATOR_FOLDERPATH},
                            {KMT_CONFIGURATOR_FOLDERPATH})
    {
    }

    HRESULT FinalConstruct()
    {
        // Has to be first: the base creates the option container that AddOption puts the options
        // into.
        KM_TRY(CKMTranscoderBase::FinalConstruct());
        KM_TRY(AddOption(KMT_OPTION_ACTIONONERROR, &m_pOptionActionOnError));
        return AddOption<COptionKavoDigitalExtraProfile>(KMT_OPTION_KAVODIGITAL_EXTRA);
    }

    HRESULT GetItemConfigurator(IKMTranscoderItemConfigurator** ppRoot) override
    {
        // E_POINTER as long as no disc has been loaded, since HandOut refuses a null object.
        return HandOut(m_disc.Get().pRootItem, ppRoot);
    }

    HRESULT SetCdRipDiscAccess(IUnknown* pDiscAccess) override;
    HRESULT SetMetaDataFromSource(IUnknown*) override { return E_NOTIMPL; }
    HRESULT MergeMetaDataFromSource(IUnknown*) override { return E_NOTIMPL; }
    HRESULT RefreshMetaDataFromDisc() override { return E_NOTIMPL; }

protected:
    HRESULT OnSetSourcePath(BSTR bstrPath) override;
    HRESULT FindItemsToTranscode() override;

private:
    // After a refused path the items stay without their access: their disc may come back.
    struct Disc
    {
        // Null means that the items can be looked at and changed but not ripped:
        // FindItemsToTranscode refuses the start.
        CComPtr<IKMCdRipDiscAccess> pAccess;
        CComPtr<CKMItemConfiguratorAudioCDRoot> pRootItem;
        // The key by which LoadAudioCD recognises a disc that comes back.
        std::wstring description; // of the items' disc
    };
    HRESULT LoadAudioCD(IKMCdRipDiscAccess* pDiscAccess);
    HRESULT ReportDisc(HRESULT hr)
    {
        if (FAILED(hr))
            m_pRootProgress->SetErrorCode(KMT_Error_NotValidCD);
        return hr;
    }

    // Read and replaced as a whole, so that a reader never sees the access of one disc with the
    // items of another.
    CLockedValue<Disc> m_disc;
    CComPtr<COptionActionOnError> m_pOptionActionOnError;
};

HRESULT CKMTranscoderAudioCD::SetCdRipDiscAccess(IUnknown* pDiscAccess)
{
    // Unlike a new source path, this forgets the description and the items too, so even the same
    // disc starts with a fresh tree. A null access just clears.
    m_disc.Set({});
    if (!pDiscAccess)
        return S_OK;
    CComPtr<IKMCdRipDiscAccess> pCdRipDiscAccess;
    const HRESULT hr = pDiscAccess->QueryInterface(&pCdRipDiscAccess);
    return ReportDisc(FAILED(hr) ? hr : LoadAudioCD(pCdRipDiscAccess));
}

HRESULT CKMTranscoderAudioCD::OnSetSourcePath(BSTR bstrPath)
{
    // Only the access is dropped, and before the path is checked, so a null path gives up the disc
    // too. Description and items stay for the comparison in LoadAudioCD.
    Disc earlier = m_disc.Get();
    earlier.pAccess = nullptr;
    m_disc.Set(std::move(earlier));
    if (!bstrPath)
        return E_POINTER;
    CComPtr<IKMCdRipDiscAccess> pCdRipDiscAccess;
    KM_TRY(OpenAudioCd(bstrPath, *m_pRootProgress, &pCdRipDiscAccess));
    return ReportDisc(LoadAudioCD(pCdRipDiscAccess));
}

// Works on a local Disc and stores it as the last step, so a failure leaves m_disc as the caller
// prepared it.
HRESULT CKMTranscoderAudioCD::LoadAudioCD(IKMCdRipDiscAccess* pDiscAccess)
{
    CComPtr<IKMCdRipDiscInfo> pDiscInfo;
    Disc disc{pDiscAccess};
    KM_TRY(CheckCall(pDiscAccess->GetDiscInfo(&pDiscInfo), L"m_pCdRipDiscAccess->GetDiscInfo(&pDiscInfo)"));
    KM_TRY(DescribeAudioCd(pDiscInfo, disc.description));
    // Same description, same tree: after disc A is taken out and put back, the items with their
    // changes are used again, whereas disc B gets new ones. On the first load the earlier root is
    // null, so the check below creates one whatever the descriptions are.
    if (const Disc earlier = m_disc.Get(); earlier.description == disc.description)
        disc.pRootItem = earlier.pRootItem; // with the client's choices
    if (!disc.pRootItem)
        KM_TRY(CKMItemConfiguratorAudioCDRoot::Create(pDiscInfo, &disc.pRootItem));
    m_disc.Set(std::move(disc));
    return S_OK;
}

HRESULT CKMTranscoderAudioCD::FindItemsToTranscode()
{
    // One copy for the whole search: the jobs share this access even if the client changes the
    // disc meanwhile.
    const Disc disc = m_disc.Get();
    if (!disc.pAccess)
        return E_POINTER;
    // Shared by the jobs of this run, hence the shared_ptr; the last job to go releases it.
    const auto pExistingTargets = std::make_shared<CExistingTargets>(m_pOptionActionOnError, m_pOptionCallbackRegistry);
    pExistingTargets->ProtectImage(disc.pAccess);
    return ForEachUsedItem<CKMItemConfiguratorAudioCD>(
        disc.pRootItem, [&](CKMItemConfiguratorAudioCD& item, LONG index, CTranscoderProgress* pProgress) {
            std::wstring target;
            // The index counts unused tracks too. If only the first and third are used, the
            // indexes are 0 and 2 and the default names are made for 1 and 3. A failure here ends
            // the search and refuses the whole start.
            KM_TRY(GetItemTargetFilePath(&item, GetDefaultTrackName(index + 1, item.m_MetaData, TrackNameForm::Long),
                                         MediaKind::Audio, target));
            m_jobs.push_back(
                std::make_unique<CTranscoderJobAudioCD>(pProgress, &item, disc.pAccess, target, pExistingTargets));
            return S_OK;
        });
}
} // namespace

HRESULT CreateTranscoderAudioCD(IKMTranscoder** ppTranscoder)
{
    return CreateTranscoderOfKind<CKMTranscoderAudioCD>(ppTranscoder);
}
