// Puts the sound processor behind every decoded audio pin, set to the profile's format and mixing.
#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "KMTTranscoder/ProfileSchema/RealtimeFormats.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoFilters.h>

using namespace DirectShowHelper;

namespace
{
// Does the client want AC-3 kept, and is the selected stream AC-3? Options that can't be read say no.
bool KeepsAC3(IKMTranscoderOptions* pOptions)
{
    constexpr LONG kindAC3 = 8, kindAC3OverSpdif = 9;
    CComPtr<IKMTranscoderOptionAudioStream> pAudioStream;
    CComPtr<IKMTranscoderOptionGetSourceInfo> pSourceInfo;
    CComBSTR bstrMode;
    LONG index = 0, kind = 0;
    return SUCCEEDED(GetOptionById(pOptions, KMT_OPTION_AUDIOSTREAM, &pAudioStream)) &&
           SUCCEEDED(pAudioStream->GetPassThroughMode(&bstrMode)) && bstrMode == L"PassThroughAC3" &&
           SUCCEEDED(GetOptionById(pOptions, KMT_OPTION_GETSOURCEINFO, &pSourceInfo)) &&
           SUCCEEDED(pAudioStream->GetAudioStreamIndex(&index)) &&
           SUCCEEDED(pSourceInfo->GetAudioStreamKind(index, &kind)) && (kind == kindAC3 || kind == kindAC3OverSpdif);
}

HRESULT ConfigureSoundProcessor(IBaseFilter* pFilter, const CProfileWrapper& profileWrapper)
{
    const LONG channels = profileWrapper.GetChannels(0);
    const LONG downMixing = profileWrapper.GetDownMixing(0);
    const BOOL headphone = downMixing == KaDownMix_Headphone || downMixing == KaDownMix_HeadphoneMaxx;
    const LONG sampleRate = profileWrapper.GetSampleRate(0); // realtime profiles may leave it open
    WAVEFORMATEXTENSIBLE format =
        GraphBuilders::MakePcmFormat(channels, sampleRate ? sampleRate : 44100, profileWrapper.GetBitsPerSample(0));
    CComPtr<IKaSoundProcMixer> pMixer;
    CComPtr<IKaSoundProcOutput> pOutput;
    KM_TRY(pFilter->QueryInterface(&pMixer));
    KM_TRY(pFilter->QueryInterface(&pOutput));
    KM_TRY(pOutput->SetOutputFormat(&format.Format));
    KM_TRY(pOutput->EnableConversion(TRUE));
    KM_TRY(pMixer->SetSpeakerConfig(headphone, GraphBuilders::GetChannelMask(channels)));
    KM_TRY(pMixer->SetUpMixMode(0, profileWrapper.GetUpMixing(0)));
    KM_TRY(pMixer->SetDownMixMode(0, downMixing));
    return pOutput->SetAmpFactor(static_cast<FLOAT>(profileWrapper.GetAmpFactor(0)));
}

class CKMTTransformGraphFactorySoundProc : public IKMTTransformGraphFactory
{
public:
    HRESULT CreateTransformGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo*, CProfileWrapper& profileWrapper,
                                 IGraphBuilder* pGraph, PinList&, PinList& audioPinList) override
    {
        return CreateAudioFilterChain(pOptions, profileWrapper, pGraph, audioPinList);
    }

private:
    static HRESULT CreateAudioFilterChain(IKMTranscoderOptions* pOptions, CProfileWrapper& profileWrapper,
                                          IGraphBuilder* pGraph, PinList& audioPinList);
    static HRESULT InsertSoundProcessor(IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph,
                                        CProfileWrapper& profileWrapper, IPin* pPin, IPin** ppOutPin);
    static HRESULT NeedsSoundProcessor(IKMTranscoderOptions* pOptions, CProfileWrapper& profileWrapper, bool& needed);
};
} // namespace

HRESULT CKMTTransformGraphFactorySoundProc::CreateAudioFilterChain(IKMTranscoderOptions* pOptions,
                                                                   CProfileWrapper& profileWrapper,
                                                                   IGraphBuilder* pGraph, PinList& audioPinList)
{
    if (!pGraph)
        return E_POINTER;
    HRESULT hr = S_FALSE;
    PinList processed;
    for (const CComPtr<IPin>& pPin : audioPinList)
    {
        CComPtr<IPin> pOutPin;
        hr = InsertSoundProcessor(pOptions, pGraph, profileWrapper, pPin, &pOutPin);
        if (FAILED(hr))
            return hr;
        processed.push_back(pOutPin);
    }
    if (!processed.empty())
        audioPinList = std::move(processed);
    return hr;
}

HRESULT CKMTTransformGraphFactorySoundProc::NeedsSoundProcessor(IKMTranscoderOptions* pOptions,
                                                                CProfileWrapper& profileWrapper, bool& needed)
{
    needed = false;
    CComBSTR bstrProfileType;
    KM_TRY(profileWrapper.GetProfileType(&bstrProfileType));
    if (profileWrapper.GetTargetFormat().convertsSoundItself || profileWrapper.IsAudioPassThrough(0))
        return S_OK;
    if (IsEqualString(bstrProfileType, KMT_PROFILETYPE_REALTIME))
    {
        CComPtr<IKMTranscoderProfileRealTime> pRealtime;
        CComBSTR bstrName;
        KM_TRY(profileWrapper.QueryOldProfile(IKMTranscoderProfileRealTime::iid, reinterpret_cast<void**>(&pRealtime)));
        KM_TRY(pRealtime->GetProfileName(&bstrName));
        const RealtimeFormat& format = FindRealtimeFormat(bstrName.Text());
        if (format.convertsSoundItself || (format.canKeepAc3 && KeepsAC3(pOptions)))
            return S_OK;
    }
    needed = true;
    return S_OK;
}

HRESULT CKMTTransformGraphFactorySoundProc::InsertSoundProcessor(IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph,
                                                                 CProfileWrapper& profileWrapper, IPin* pPin,
                                                                 IPin** ppOutPin)
{
    KM_OUT(ppOutPin);
    if (!pGraph || !pPin)
        return E_POINTER;
    bool needed = false;
    KM_TRY(NeedsSoundProcessor(pOptions, profileWrapper, needed));
    if (!needed)
        return CComPtr<IPin>(pPin).CopyTo(ppOutPin);
    CComPtr<IBaseFilter> pFilter;
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_KaSoundProc, L"Kavo Sound Processor", &pFilter));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pPin, pFilter, GUID_NULL));
    KM_TRY(ConfigureSoundProcessor(pFilter, profileWrapper));
    return FindFirstUnconnectedPinByMajorType(pFilter, PINDIR_OUTPUT, GUID_NULL, ppOutPin);
}

std::unique_ptr<IKMTTransformGraphFactory> GraphBuilders::CreateTransformGraphFactorySoundProc()
{
    return std::make_unique<CKMTTransformGraphFactorySoundProc>();
}
