// The encoder part for MP3 HD, whose encoder writes the file itself.
#include "Helper/FilterBlocker.h"
#include "KMTTranscoder/GraphBuilders/GraphFactories.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoFilters.h>

namespace
{
// 1 is the best level. Qualities outside 0 to 1 give level 3.
LONG QualityLevel(double quality)
{
    // Each upper bound belongs to its own step: 0.25 still gives 4, 0.6 gives 2, and 1.0 gives 1.
    // A value such as 1.5 passes all comparisons and ends at 3, and so does NaN, for which none of
    // them is true.
    return quality <= 0.25 ? 4 : quality <= 0.5 ? 3 : quality <= 0.75 ? 2 : quality <= 1.0 ? 1 : 3;
}

// The base class is told the profile type and that this is a format for sound alone. Nothing is
// stored here, so a factory can build several graphs one after the other.
class CKMTEncoderGraphFactoryMp3Hd : public CKMTEncoderGraphFactoryBase
{
public:
    CKMTEncoderGraphFactoryMp3Hd()
        : CKMTEncoderGraphFactoryBase(KMT_PROFILETYPE_AUDIO_MP3HD, ProfileHelperKind_AudioOnly)
    {
    }
    HRESULT CreateEncoderGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                               const wchar_t* wszProfileType, CProfileWrapper& profileWrapper, IGraphBuilder* pGraph,
                               PinList& videoPinList, PinList& audioPinList, PinList& subpicturePinList,
                               IBaseFilter** ppSinkFilter) override;
    // Tells two cases apart: E_POINTER for a missing object or profile, E_FAIL for a profile that
    // CanValidateProfile turns down. The single values in the profile are not looked at here.
    HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) override
    {
        if (!pObjectInfo || !pProfile)
            return E_POINTER;
        return CanValidateProfile(pOptions, pObjectInfo, wszProfileType, pProfile) ? S_OK : E_FAIL;
    }
};
} // namespace

// Builds the chain from the first audio pin over an optional queue to the encoder, which is
// returned as the sink. The options and the pins for video and subpictures are not used.
HRESULT CKMTEncoderGraphFactoryMp3Hd::CreateEncoderGraph(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo,
                                                         const wchar_t* wszProfileType, CProfileWrapper& profileWrapper,
                                                         IGraphBuilder* pGraph, PinList&, PinList& audioPinList,
                                                         PinList&, IBaseFilter** ppSinkFilter)
{
    KM_TRACE_SCOPE();
    if (!pObjectInfo || !pGraph)
        return E_POINTER;
    // Comes before front(), which must not be called on an empty list.
    if (audioPinList.empty() || !IsMyType(wszProfileType))
        return E_INVALIDARG;
    const CComPtr<IPin> pAudioPin = audioPinList.front();

    // Keeps the ACM Wrapper, the DirectShow filter for conversion with ACM codecs, from being
    // drawn in when pins are connected. It is attached before the first connection, so that it
    // counts for the queue as well as for the encoder.
    CComPtr<CKMDirectShowFilterBlocker> pBlocker;
    KM_TRY(CKMDirectShowFilterBlocker::CreateFilterBlocker(&pBlocker));
    KM_TRY(pBlocker->AddFilter(CLSID_ACMWrapper));
    KM_TRY(pBlocker->AttachToGraph(pGraph));

    CComPtr<IBaseFilter> pEncoder, pAudioQueue;
    CComPtr<IKaMP3HDEnc> pKaMP3HDEnc;
    KM_CHECK_CALL(
        DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaMP3HDEnc, L"Kavo Audio Encoder", &pEncoder));
    KM_CHECK_CALL(pEncoder.QueryInterface(&pKaMP3HDEnc));
    // The bool becomes 1 for a variable bitrate and 0 for a constant one, and this number is at
    // the same time the mode the encoder is given.
    const LONG eBitrateMode = profileWrapper.IsAudioBitrateVariable(0);
    KM_CHECK_CALL(pKaMP3HDEnc->SetBitrateMode(eBitrateMode));
    // The two modes need different values: with a variable bitrate a level made from the quality
    // of the profile, otherwise the bitrate itself. They are set before the encoder is connected.
    if (eBitrateMode == 1)
    {
        const LONG eLevel = QualityLevel(profileWrapper.GetVbrQuality(0));
        KM_CHECK_CALL(pKaMP3HDEnc->SetQualityLevel(eLevel));
    }
    else
        KM_CHECK_CALL(pKaMP3HDEnc->SetBitrate(profileWrapper.GetAudioBitrate()));

    // The queue is a help, not a need; but once it is connected, its output must be found.
    CComPtr<IPin> pNewOutputPin = pAudioPin;
    // Since pNewOutputPin starts out as the audio pin, a queue that cannot be added or connected
    // leaves the direct way to the encoder open.
    if (SUCCEEDED(KM_CALL(
            DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaAudioQueue, L"Kavo Audio Queue", &pAudioQueue))) &&
        SUCCEEDED(KM_CALL(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pAudioPin, pAudioQueue,
                                                                                       MEDIATYPE_NULL))))
        KM_CALL(DirectShowHelper::FindFirstPinByMajorType(pAudioQueue, PINDIR_OUTPUT, MEDIATYPE_NULL, &pNewOutputPin));
    KM_CHECK_CALL(
        DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pNewOutputPin, pEncoder, MEDIATYPE_NULL));
    // CopyTo adds a reference for the caller, as pEncoder releases its own at the end. It is also
    // what rejects a null ppSinkFilter, with E_POINTER.
    KM_CHECK_CALL(pEncoder.CopyTo(ppSinkFilter));
    return S_OK;
}

// Gives other source files access to the class, which is hidden in the unnamed namespace. The
// caller owns the new object.
std::unique_ptr<IKMTEncoderGraphFactory> GraphBuilders::CreateEncoderGraphFactoryMp3Hd()
{
    return std::make_unique<CKMTEncoderGraphFactoryMp3Hd>();
}
