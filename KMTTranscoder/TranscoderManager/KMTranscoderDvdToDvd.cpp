// Has a DVD write a copy of itself, shrunk to a size, into the target folder.
#include "Interfaces/KMTProfileProperties.h"
#include "KMTTranscoder/Options/ProfileOptions.h"
#include "KMTTranscoder/TranscoderManager/TranscoderJobDvdOperation.h"
#include "KMTTranscoder/TranscoderManager/TranscoderKinds.h"
#include "KMTTranscoder/TranscoderManager/VideoDiscSource.h"

#include <algorithm>
#include <span>
#include <string_view>

using KMRuntimeLogger::CheckCall;

namespace
{
// The disc counts these from 1, and has 0 for any other.
constexpr std::wstring_view QualityFocuses[] = {KMTQualityFocus::MainMovie, KMTQualityFocus::ExtraTitles};
// The position decides the number: Smooth goes out as 1, SmoothMax as 2, Sharp as 3 and SharpMax
// as 4. Moving an entry changes what the disc is told.
constexpr std::wstring_view AecModes[] = {KMTAecMode::Smooth, KMTAecMode::SmoothMax, KMTAecMode::Sharp,
                                          KMTAecMode::SharpMax};
// In the order in which they are sent.
constexpr struct
{
    // The key under which the profile's general properties hold the value.
    const wchar_t* name;
    VideoDvdSetting id;
    std::span<const std::wstring_view> values = {}; // none: it goes as it is
} RecompilationProperties[] = {
    {KMTGeneralProperty::AecMode, VideoDvdSetting_AecMode, AecModes},
    {KMTGeneralProperty::KeepMenus, VideoDvdSetting_KeepMenus},
    {KMTGeneralProperty::LayerBreak, VideoDvdSetting_LayerBreak},
    {KMTGeneralProperty::Puo, VideoDvdSetting_Puo},
    {KMTGeneralProperty::QualityFocus, VideoDvdSetting_QualityFocus, QualityFocuses},
    {KMTGeneralProperty::SplitSize, VideoDvdSetting_SplitSize},
    {KMTGeneralProperty::TargetSize, VideoDvdSetting_TargetSize},
    {KMTGeneralProperty::Threads, VideoDvdSetting_Threads},
};

// Gives the position of a text in the list, counted from 1, so ExtraTitles at index 1 becomes 2.
// The comparison is exact, including upper and lower case. A value that isn't in the list, or
// can't be turned into text, gives 0. The value is taken by copy because ChangeType alters it.
LONG FindNumber(CComVariant value, std::span<const std::wstring_view> values)
{
    // A BSTR may be null and still count as an empty string, but a string view must not be made
    // from a null pointer.
    if (FAILED(value.ChangeType(VT_BSTR)) || !value.bstrVal)
        return 0;
    const auto found = std::ranges::find(values, std::wstring_view(value.bstrVal));
    return found == values.end() ? 0 : static_cast<LONG>(found - values.begin()) + 1;
}

// Runs the copy through the disc's own interface, which Start fetches first and all later steps
// rely on. The whole disc is one job.
class CTranscoderJobDvdToDvd : public CTranscoderJobDvdOperation
{
public:
    CTranscoderJobDvdToDvd(IKMVideoDvd* pVideoDvd, const CComBSTR& bstrFolder, CTranscoderProgress* pProgress)
        : CTranscoderJobDvdOperation(pProgress, pVideoDvd, nullptr), m_bstrFolder(bstrFolder)
    {
    }

private:
    HRESULT Start(IKMVideoDvdProgressCallback* pCallbackObj) override
    {
        KM_TRY(m_pVideoDvd.QueryInterface(&m_pRecompilation));
        return m_pRecompilation->StartRecompilation(m_bstrFolder, pCallbackObj);
    }
    HRESULT IsRunning(VARIANT_BOOL* pRunning) override { return m_pRecompilation->IsRecompilationRunning(pRunning); }
    HRESULT Abort() override { return m_pRecompilation->AbortRecompilation(); }
    HRESULT Pause() override { return m_pRecompilation->PauseRecompilation(); }
    HRESULT Resume() override { return m_pRecompilation->ResumeRecompilation(); }
    HRESULT Finish() override { return m_pRecompilation->FinishRecompilation(); }
    // Only a bad target has a code of its own. For any other failure the free space in the target
    // folder is checked at this moment, to tell a full disk from a general error.
    KMT_Error GetError(HRESULT hr) override
    {
        if (hr == VIDEODVD_E_BAD_TARGET)
            return KMT_Error_NotValidTarget;
        return HasEnoughDiskSpace(m_bstrFolder) ? KMT_Error_General : KMT_Error_NotEnoughSpace;
    }
    // Reads the outcome from the progress object, so a job that was aborted or has failed doesn't
    // count as done.
    bool IsDone() override
    {
        TranscoderJobState state = TranscoderJobState_Pending;
        m_pProgress->GetDelayedJobState(&state);
        return state == TranscoderJobState_Finished;
    }

    const CComBSTR m_bstrFolder;
    CComPtr<IKMVideoDvdRecompilation> m_pRecompilation;
};

class CKMTranscoderDvdToDvd : public CKMTranscoderDvdSource
{
public:
    CKMTranscoderDvdToDvd() : CKMTranscoderDvdSource({KMT_CONFIGURATOR_FOLDERPATH}) {}

    HRESULT FinalConstruct()
    {
        CComPtr<COptionGenericProfile> pProfileOption;
        KM_TRY(CKMTranscoderDvdSource::FinalConstruct());
        KM_TRY(AddOption(KMT_OPTION_GENERICPROFILE, &pProfileOption));
        KM_TRY(pProfileOption->AddSupportedType(KMT_PROFILETYPE_DVD_RECOMPILATION));
        // The callback holds a plain pointer to this transcoder, so the option must not call it
        // once the transcoder is gone.
        pProfileOption->SetChangeCallback([this](auto* pProfile) { return OnGenericProfileChanged(pProfile); });
        return pProfileOption->SetDefaultType(KMT_PROFILETYPE_DVD_RECOMPILATION);
    }

    // The base has to take the disc first, as PrepareDisc asks it for the current one. A failure
    // to prepare is returned and also left in the progress as a source that isn't valid.
    HRESULT put_VideoDvd(IKMTVideoDvd* pVideoDvd) override
    {
        KM_TRY(CKMTranscoderDvdSource::put_VideoDvd(pVideoDvd));
        const HRESULT hr = PrepareDisc();
        if (FAILED(hr))
            m_pRootProgress->SetErrorCode(KMT_Error_NotValidSource);
        return hr;
    }
    // The result can be dropped because PrepareDisc marks a disc only after full success.
    // FindItemsToTranscode calls it again, repeats the failed work and returns the error.
    HRESULT GetItemConfigurator(IKMTranscoderItemConfigurator** ppRoot) override
    {
        PrepareDisc(); // a failure shows at the start
        return CKMTranscoderDvdSource::GetItemConfigurator(ppRoot);
    }
    // The disc is prepared before the stored settings are read, so that they come on top of the
    // client's profile. In the other order a later PrepareDisc would apply the profile over what
    // was just loaded. The items are read again at the end because the loaded settings may have
    // changed them.
    HRESULT Deserialize(IStream* pStream, KMT_SerializationType eType) override
    {
        if (!GetVideoDvd())
            return E_POINTER;
        KM_TRY(PrepareDisc());
        KM_TRY(CheckCall(
            CKMTranscoderDvdSource::Deserialize(pStream, eType),
            L"m_pVideoDvd->Deserialize(pStream, eType == KMT_SerializationType_Xml ? VDST_Xml : VDST_Binary)"));
        return RefreshItems();
    }
    // The copy always needs a folder, so a missing one is refused before anything is started.
    HRESULT StartTranscoder() override
    {
        return m_bstrTargetPath.Get() ? CKMTranscoderDvdSource::StartTranscoder() : E_POINTER;
    }

protected:
    // Makes one job for the whole disc. PrepareDisc is called here once more to catch a disc that
    // was opened in the wrapper after the last call; for a disc already prepared it returns at
    // once.
    HRESULT FindItemsToTranscode() override
    {
        const CComBSTR name(L"Shrinking");
        CComPtr<CTranscoderProgress> pProgress;
        KM_TRY(PrepareDisc());
        KM_TRY(m_pRootProgress->AddChild(name, &pProgress));
        KM_TRY(pProgress->SetName(name));
        m_jobs.push_back(
            std::make_unique<CTranscoderJobDvdToDvd>(GetVideoDvd(), CComBSTR(GetTargetFolder()), pProgress));
        return S_OK;
    }

private:
    // Asks for the current disc on each call, so the result belongs to the disc that is open now.
    // Without a disc it returns E_POINTER, which OnGenericProfileChanged then passes on.
    HRESULT GetConfig(IKMVideoDvdConfig** ppConfig)
    {
        const CComPtr<IKMVideoDvd> pVideoDvd = GetVideoDvd();
        return pVideoDvd ? pVideoDvd.QueryInterface(ppConfig) : E_POINTER;
    }
    // The client may open another disc in its wrapper at any time. Each one gets the client's settings once.
    HRESULT PrepareDisc(const KMRuntimeLogger::Location& caller = KMRuntimeLogger::Location::current())
    {
        const CComPtr<IKMVideoDvd> pVideoDvd = GetVideoDvd();
        // Having no disc is no error, as there is nothing to prepare yet. Otherwise the address
        // tells whether this disc has had its settings.
        if (!pVideoDvd || pVideoDvd.p == m_pPreparedDisc.Get().p)
            return S_OK;
        // The caller's location is passed on so that the log names the public method that needed
        // the disc, not this helper.
        KM_TRY(RegisterItemChangeCallback(caller));
        if (const auto pClientProfile = m_pClientProfile.Get())
            KM_TRY(ApplyProfile(pClientProfile));
        // Marked last, so that a disc whose callback or profile failed is tried again from the
        // beginning on the next call.
        m_pPreparedDisc.Set(pVideoDvd);
        return S_OK;
    }
    HRESULT RegisterItemChangeCallback(const KMRuntimeLogger::Location& caller)
    {
        CComPtr<CComObject<CKMVideoDvdProgressCallback>> pCallbackObj;
        CComPtr<IKMVideoDvdConfig> pVideoDvdConfig;
        KM_TRY(CComUtils::CreateComObject<CKMVideoDvdProgressCallback>(&pCallbackObj));
        KM_TRY(pCallbackObj->Initialize(nullptr, m_pOptionCallbackRegistry));
        KM_TRY(CheckCall(GetConfig(&pVideoDvdConfig), L"m_pVideoDvd.QueryInterface(&pVideoDvdConfig)", caller));
        return KM_CALL_AT(caller, pVideoDvdConfig->put_ItemChangeCallback(pCallbackObj));
    }
    // A profile is kept if the disc accepted all of it, or if there is no disc to ask. A profile
    // refused by an open disc is not kept, so the next disc gets the one accepted before. Without
    // a disc the call still returns E_POINTER, although the profile is stored and will be applied
    // by PrepareDisc.
    HRESULT OnGenericProfileChanged(IKMTranscoderProfileGeneric* pProfile)
    {
        const HRESULT hr = ApplyProfile(pProfile);
        if (SUCCEEDED(hr) || !GetVideoDvd()) // without a disc it waits for one
            m_pClientProfile.Set(pProfile);
        return hr;
    }
    // Sends the rows of the table one after the other and stops at the first failure. The rows
    // before it stay set on the disc, as nothing is taken back.
    HRESULT ApplyProfile(IKMTranscoderProfileGeneric* pProfile)
    {
        CComPtr<IKMVideoDvdConfig> pConfig;
        CComPtr<IKMProfilePropertyContainer> pGeneral;
        // The profile is checked before the disc is asked for, as the next line uses it directly.
        KM_TRY(pProfile ? GetConfig(&pConfig) : E_POINTER);
        KM_TRY(pProfile->GetGeneralProperties(&pGeneral));
        for (const auto& row : RecompilationProperties)
        {
            CComVariant value;
            // A row without a list sends the value just as the profile holds it. A row with one
            // sends a number instead, so an AecMode of Sharp goes out as 3.
            KM_TRY(pGeneral->GetValue(CComBSTR(row.name), &value));
            KM_TRY(
                pConfig->SetProperty(row.id, row.values.empty() ? value : CComVariant(FindNumber(value, row.values))));
        }
        return S_OK;
    }

    CLockedValue<CComPtr<IKMTranscoderProfileGeneric>> m_pClientProfile; // for each new disc
    // The reference keeps the disc alive, so its address can't be given to a new disc that would
    // then be mistaken for this one.
    CLockedValue<CComPtr<IKMVideoDvd>> m_pPreparedDisc;
};
} // namespace

HRESULT CreateTranscoderDvdToDvd(IKMTranscoder** ppTranscoder)
{
    return CreateTranscoderOfKind<CKMTranscoderDvdToDvd>(ppTranscoder);
}
