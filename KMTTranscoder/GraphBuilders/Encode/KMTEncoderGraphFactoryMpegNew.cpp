// The encoder part of MPEG-1 and MPEG-2 files, plain ones and those for discs.
#include "KMTTranscoder/GraphBuilders/Encode/MpegEncoding.h"
#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"
#include "KMTTranscoder/GraphBuilders/SourceInfo.h"
#include "KMTTranscoder/GraphBuilders/SubtitleFilter.h"

#include <algorithm>

using namespace GraphBuilders;

namespace
{
// What the sound will take, in bit/s. pPin: the one that goes to the muxer; null without sound.
LONG GetSoundBitrate(const CProfileWrapper& profileWrapper, IPin* pPin)
{
    // Uncompressed sound at 48000 samples, 2 channels and 16 bits takes 1536000 bit/s. The other
    // two are assumptions for coded sound whose real rate is not known.
    constexpr LONG lpcm = 48000 * 2 * 16, mostAc3 = 448'000, usualMpegAudio = 224'000;
    AM_MEDIA_TYPE* pType = nullptr;
    if (!pPin || FAILED(DirectShowHelper::CMediaTypeEnumerator(pPin).Next(&pType)))
        return 0;
    // What is needed later is read before DeleteMediaType frees the type along with its format
    // block. The size of the block is compared first, so that the cast to WAVEFORMATEX does not
    // read past its end.
    const bool isCoded = pType->subtype != MEDIASUBTYPE_PCM;
    const DWORD bytes = pType->formattype == FORMAT_WaveFormatEx && pType->cbFormat >= sizeof(WAVEFORMATEX)
                            ? reinterpret_cast<const WAVEFORMATEX*>(pType->pbFormat)->nAvgBytesPerSec
                            : 0;
    DeleteMediaType(pType);
    // Coded sound reaches the muxer as it is, so its own rate counts: 48000 bytes per second give
    // 384000 bit/s. A rate of 0, or one from 192000 bytes up, which is as much as uncompressed
    // sound takes, is not believed and replaced by 448000.
    if (isCoded)
        return bytes > 0 && bytes < lpcm / 8 ? static_cast<LONG>(bytes * 8) : mostAc3;
    const KDxAudioCodingTypes coding = profileWrapper.GetKDxAudioCodingType(); // the muxer codes it
    // The larger value wins, so that the sound is not estimated too low and the picture given too
    // much room. For MPEG sound a profile with 192000 yields 224000, while one with 384000 keeps
    // it.
    return coding == KDX_LPCM_AUDIO
               ? lpcm
               : std::max(profileWrapper.GetAudioBitrate(), coding == KDX_AC3_AUDIO ? mostAc3 : usualMpegAudio);
}

// Settles the rates for the picture. The sound has to be known beforehand, because both share what
// a disc allows.
MpegBitrates GetBitrates(const CProfileWrapper& profileWrapper, IPin* pVideoPin, LONG soundBitrate)
{
    const LONG average = profileWrapper.GetVideoBitrate();
    const bool isVariable = profileWrapper.IsVideoBitrateVariable();
    // With a constant bitrate the peak is the average, and the maximum in the profile is ignored.
    LONG peak = isVariable ? profileWrapper.GetMaxBitrate() : average;
    // The cast to ULONG makes negative values very large, -1 becoming 4294967295, so they count as
    // unlimited too. A peak is then worked out from the profile and the video pin.
    if (isVariable && static_cast<ULONG>(peak) >= UnlimitedMpegBitrate)
        peak = GetUnlimitedPeak(profileWrapper, pVideoPin);
    peak = FitPeakToDisc(profileWrapper, peak, soundBitrate);
    // Keeps the average from exceeding the peak after the latter was fitted to the disc. If
    // 8000000 is asked for and the peak comes back as 7500000, both are 7500000.
    return {std::min(average, peak), peak};
}

// The three questions whether this factory is responsible all end in Takes, so that validation and
// building go by the same rule.
class CKMTEncoderGraphFactoryMpegNew : public CKMTEncoderGraphFactoryBase
{
public:
    CKMTEncoderGraphFactoryMpegNew()
        : CKMTEncoderGraphFactoryBase(KMT_PROFILETYPE_VIDEO_MPEG, ProfileHelperKind_AudioVideo)
    {
    }

    bool CanCreateEncoderGraph(const GraphTask& task) override { return Takes(task.pObjectInfo, task.wszProfileType); }
    bool CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType,
                            IKMTranscoderProfile*) override
    {
        return Takes(pObjectInfo, wszProfileType);
    }
    HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) override
    {
        return Takes(pObjectInfo, wszProfileType) ? ValidateSettings(pOptions, pObjectInfo, pProfile) : E_FAIL;
    }
    HRESULT CreateEncoderGraph(const GraphTask& task, const GraphPins& pins, IBaseFilter** ppSinkFilter) override;

private:
    // Accepts video and still pictures as the source, and only together with the MPEG profile
    // type. A source with sound alone is refused.
    bool Takes(IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType) const
    {
        const CObjectMediaType mediaType = GetSourceMediaType(pObjectInfo);
        return IsMyType(wszProfileType) && (mediaType.IsVideo() || mediaType.IsImage());
    }
};

HRESULT CKMTEncoderGraphFactoryMpegNew::CreateEncoderGraph(const GraphTask& task, const GraphPins& pins,
                                                           IBaseFilter** ppSinkFilter)
{
    KM_TRACE_SCOPE();
    const auto& [pOptions, pObjectInfo, wszProfileType, profileWrapper, pGraph] = task;
    if (!pObjectInfo || !pGraph)
        return E_POINTER;
    if (pins.video.empty() || !IsMyType(wszProfileType))
        return E_INVALIDARG;
    // Stands before the first setting is read from profileWrapper, and a failure ends the work
    // while the graph is still untouched.
    KM_TRY(TakeValidCopy(*this, task));
    const auto build = KMRuntimeLogger::Location::current();

    CComPtr<IBaseFilter> pMpegVideoEncoder, pMpegMuxer;
    CComPtr<IPin> pVPin = pins.video.front(), pAudioOutputPin;
    KM_CHECK_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KavoMpegVideoEncoder, L"Kavo MPEG Encoder",
                                                     &pMpegVideoEncoder));
    // The order forms the chain for the picture: first the media subtype, then the subtitles, then
    // the encoder. Subtitles come from the options here; the subpicture pins are not used.
    KM_TRY(EnsureVideoMediaSubType(pGraph, pVPin, build));
    KM_TRY(AppendSubtitleFilter(pOptions, pGraph, pVPin));
    KM_CHECK_CALL(
        DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pVPin, pMpegVideoEncoder, MEDIATYPE_NULL));

    // Only the first audio pin is used. With pass-through it goes to the muxer directly, otherwise
    // AddSoundEncoder supplies the pin. Without sound pAudioOutputPin stays null, which
    // GetSoundBitrate counts as 0.
    if (!pins.audio.empty() && profileWrapper.IsAudioPassThrough())
        pAudioOutputPin = pins.audio.front();
    else if (!pins.audio.empty())
        KM_TRY(AddSoundEncoder(profileWrapper, pGraph, pins.audio.front(), pAudioOutputPin, build));

    // Possible only now, since the rate of the sound is read from the very pin that will go to the
    // muxer. Encoder and muxer are then configured with the same bitrates, so the two cannot
    // disagree.
    const MpegBitrates bitrates = GetBitrates(profileWrapper, pVPin, GetSoundBitrate(profileWrapper, pAudioOutputPin));
    KM_TRY(ConfigureMpegEncoder(profileWrapper, bitrates, 0, pMpegVideoEncoder, build));
    KM_CHECK_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KDxMpegEncoder, L"Mpeg Muxer", &pMpegMuxer));
    KM_TRY(ConfigureMpegMuxer(profileWrapper, bitrates, pMpegMuxer, build));
    // Joins picture and sound at the end, when both encoders and the muxer have their settings,
    // and passes ppSinkFilter on to be filled.
    return ConnectMuxerAndWriter(pGraph, pMpegVideoEncoder, pAudioOutputPin, pMpegMuxer, ppSinkFilter, build);
}
} // namespace

// The way for other source files to get at the class in the unnamed namespace; the new object
// belongs to the caller.
std::unique_ptr<IKMTEncoderGraphFactory> GraphBuilders::CreateEncoderGraphFactoryMpegNew()
{
    return std::make_unique<CKMTEncoderGraphFactoryMpegNew>();
}
