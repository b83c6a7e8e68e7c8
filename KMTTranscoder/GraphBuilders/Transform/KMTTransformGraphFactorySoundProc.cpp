// Puts the sound processor behind every decoded audio pin, set to the profile's format and mixing.
#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "KMTTranscoder/ProfileSchema/RealtimeFormats.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoFilters.h>

using namespace DirectShowHelper;

namespace
{
// Does the client want AC-3 kept, and is the selected stream AC-3? Options that can't be read say no.
bool KeepsAC3(IKMTranscoderOptions* pOptions)
{
    // The two stream kinds that count as AC-3, as the source info option numbers them.
    constexpr LONG kindAC3 = 8, kindAC3OverSpdif = 9;
    CComPtr<IKMTranscoderOptionAudioStream> pAudioStream;
    CComPtr<IKMTranscoderOptionGetSourceInfo> pSourceInfo;
    CComBSTR bstrMode;
    LONG index = 0, kind = 0;
    // Runs from left to right and stops at the first failure or mismatch. The order matters: the
    // stream index must have been read before the kind is asked for it.
    return SUCCEEDED(GetOptionById(pOptions, KMT_OPTION_AUDIOSTREAM, &pAudioStream)) &&
           SUCCEEDED(pAudioStream->GetPassThroughMode(&bstrMode)) && bstrMode == L"PassThroughAC3" &&
           SUCCEEDED(GetOptionById(pOptions, KMT_OPTION_GETSOURCEINFO, &pSourceInfo)) &&
           SUCCEEDED(pAudioStream->GetAudioStreamIndex(&index)) &&
           SUCCEEDED(pSourceInfo->GetAudioStreamKind(index, &kind)) && (kind == kindAC3 || kind == kindAC3OverSpdif);
}

bool NeedsSoundProcessor(IKMTranscoderOptions* pOptions, const CProfileWrapper& profileWrapper)
{
    const RealtimeFormat& ofStream = profileWrapper.GetRealtimeFormat();
    // One reason is enough to leave the processor out. The options are looked into last, and only
    // for a realtime format that can keep AC-3.
    return !profileWrapper.GetTargetFormat().convertsSoundItself && !ofStream.convertsSoundItself &&
           !profileWrapper.IsAudioPassThrough(0) && !(ofStream.canKeepAc3 && KeepsAC3(pOptions));
}

HRESULT ConfigureSoundProcessor(IBaseFilter* pFilter, const CProfileWrapper& profileWrapper)
{
    // All settings come from the profile's first audio stream, index 0, whichever pin the filter
    // stands behind.
    const LONG channels = profileWrapper.GetChannels(0);
    const LONG downMixing = profileWrapper.GetDownMixing(0);
    const BOOL headphone = downMixing == KaDownMix_Headphone || downMixing == KaDownMix_HeadphoneMaxx;
    const LONG sampleRate = profileWrapper.GetSampleRate(0); // realtime profiles may leave it open
    // A rate of 0 becomes 44100, while 48000 stays. The structure lives on the stack, so the
    // pointer given to SetOutputFormat is good only during this method.
    WAVEFORMATEXTENSIBLE format =
        GraphBuilders::MakePcmFormat(channels, sampleRate ? sampleRate : 44100, profileWrapper.GetBitsPerSample(0));
    CComPtr<IKaSoundProcMixer> pMixer;
    CComPtr<IKaSoundProcOutput> pOutput;
    // Both interfaces are fetched before anything is set, so a filter that lacks one fails while
    // it is still unchanged.
    KM_TRY(pFilter->QueryInterface(&pMixer));
    KM_TRY(pFilter->QueryInterface(&pOutput));
    // The format is in place before conversion is switched on, so that conversion has a target
    // from the start.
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
    // Returns S_FALSE when there are no audio pins, else the result for the last pin. The first
    // failure ends it and leaves the caller's list as it was.
    HRESULT CreateTransformGraph(const GraphTask& task, const GraphPins& pins) override;

private:
    static HRESULT InsertSoundProcessor(const GraphTask& task, IPin* pPin, IPin** ppOutPin);
};
} // namespace

HRESULT CKMTTransformGraphFactorySoundProc::CreateTransformGraph(const GraphTask& task, const GraphPins& pins)
{
    if (!task.pGraph)
        return E_POINTER;
    HRESULT hr = S_FALSE;
    PinList processed;
    for (const CComPtr<IPin>& pPin : pins.audio)
    {
        CComPtr<IPin> pOutPin;
        hr = InsertSoundProcessor(task, pPin, &pOutPin);
        if (FAILED(hr))
            return hr;
        // One entry goes in for each pin, in the same order, so a stream's position in the list
        // stays valid for later stages.
        processed.push_back(pOutPin);
    }
    // With no pins there is nothing to hand over, and the list stays untouched.
    if (!processed.empty())
        pins.audio = std::move(processed);
    return hr;
}

HRESULT CKMTTransformGraphFactorySoundProc::InsertSoundProcessor(const GraphTask& task, IPin* pPin, IPin** ppOutPin)
{
    KM_OUT(ppOutPin);
    if (!pPin)
        return E_POINTER;
    // Without need for the processor the pin itself is handed out. CopyTo adds a reference, so the
    // caller owns the result in both cases.
    if (!NeedsSoundProcessor(task.pOptions, task.profileWrapper))
        return CComPtr<IPin>(pPin).CopyTo(ppOutPin);
    CComPtr<IBaseFilter> pFilter;
    KM_TRY(AddFilterByCLSID(task.pGraph, CLSID_KaSoundProc, L"Kavo Sound Processor", &pFilter));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(task.pGraph, pPin, pFilter, GUID_NULL));
    // Set up before the output pin is looked for, so what connects to that pin later meets the
    // profile's format.
    KM_TRY(ConfigureSoundProcessor(pFilter, task.profileWrapper));
    return FindFirstUnconnectedPinByMajorType(pFilter, PINDIR_OUTPUT, GUID_NULL, ppOutPin);
}

std::unique_ptr<IKMTTransformGraphFactory> GraphBuilders::CreateTransformGraphFactorySoundProc()
{
    return std::make_unique<CKMTTransformGraphFactorySoundProc>();
}
