// The encoder part of MPEG-1 and MPEG-2 files, plain ones and those for discs.
#include "KMTTranscoder/GraphBuilders/Encode/VideoEncoding.h"
#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"
#include "KMTTranscoder/GraphBuilders/SubtitleFilter.h"

#include <algorithm>

using namespace GraphBuilders;

namespace
{
struct Bitrates
{
    LONG average, peak;
};

double GetFrameRate(const CProfileWrapper& profileWrapper)
{
    double rate = 0;
    profileWrapper.GetFrameRate(&rate);
    return rate > 0 ? rate : profileWrapper.GetMpegFrameRateCode() == 4 ? 29.97 : 25; // typed profiles: NTSC or PAL
}

// What the sound will take, in bit/s. pPin: the one that goes to the muxer; null without sound.
LONG GetSoundBitrate(const CProfileWrapper& profileWrapper, IPin* pPin)
{
    constexpr LONG lpcm = 48000 * 2 * 16, mostAc3 = 448'000, usualMpegAudio = 224'000;
    AM_MEDIA_TYPE* pType = nullptr;
    if (!pPin || FAILED(DirectShowHelper::CMediaTypeEnumerator(pPin).Next(&pType)))
        return 0;
    const bool isCoded = pType->subtype != MEDIASUBTYPE_PCM;
    const DWORD bytes = pType->formattype == FORMAT_WaveFormatEx && pType->cbFormat >= sizeof(WAVEFORMATEX)
                            ? reinterpret_cast<const WAVEFORMATEX*>(pType->pbFormat)->nAvgBytesPerSec
                            : 0;
    DeleteMediaType(pType);
    if (isCoded)
        return bytes > 0 && bytes < lpcm / 8 ? static_cast<LONG>(bytes * 8) : mostAc3;
    const KDxAudioCodingTypes coding = profileWrapper.GetKDxAudioCodingType(); // the muxer codes it
    return coding == KDX_LPCM_AUDIO
               ? lpcm
               : std::max(profileWrapper.GetAudioBitrate(), coding == KDX_AC3_AUDIO ? mostAc3 : usualMpegAudio);
}

Bitrates GetBitrates(const CProfileWrapper& profileWrapper, LONG soundBitrate)
{
    constexpr LONG unlimited = 40'000'000, dvdLimit = 9'800'000, svcdLimit = 2'700'000;
    const LONG average = profileWrapper.GetVideoBitrate();
    const bool isVariable = profileWrapper.IsVideoBitrateVariable();
    LONG peak = isVariable ? profileWrapper.GetMaxBitrate() : average;
    if (isVariable && static_cast<ULONG>(peak) >= unlimited)
        peak = static_cast<LONG>(std::min<double>(
            unlimited, profileWrapper.GetWidth() * 0.75 * profileWrapper.GetHeight() * GetFrameRate(profileWrapper)));

    const KDxStreamTypes kind = profileWrapper.GetKDxStreamType();
    if (kind == KDX_TYPE_DVD || kind == KDX_TYPE_SVCD)
        peak = std::min(peak, (kind == KDX_TYPE_DVD ? dvdLimit : svcdLimit) - soundBitrate);
    if (kind == KDX_TYPE_VCD) // it turns at one speed
        peak = std::min(peak, average);
    return {std::min(average, peak), peak};
}

class CKMTEncoderGraphFactoryMpegNew : public CKMTEncoderGraphFactoryBase
{
public:
    CKMTEncoderGraphFactoryMpegNew()
        : CKMTEncoderGraphFactoryBase(KMT_PROFILETYPE_VIDEO_MPEG, ProfileHelperKind_AudioVideo)
    {
    }

    bool CanCreateEncoderGraph(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType,
                               CProfileWrapper&) override
    {
        return Takes(pObjectInfo, wszProfileType);
    }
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
    HRESULT CreateEncoderGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                               const wchar_t* wszProfileType, CProfileWrapper& profileWrapper, IGraphBuilder* pGraph,
                               PinList& videoPinList, PinList& audioPinList, PinList&,
                               IBaseFilter** ppSinkFilter) override;

private:
    bool Takes(IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType) const
    {
        const CObjectMediaType mediaType = GetSourceMediaType(pObjectInfo);
        return IsMyType(wszProfileType) && (mediaType.IsVideo() || mediaType.IsImage());
    }
};

using KMRuntimeLogger::Location;
// The steps log their failures as those of the build.
#define BUILD_CALL(...) KM_TRY(KMRuntimeLogger::CheckCall((__VA_ARGS__), L"" #__VA_ARGS__, build))

HRESULT MakeYV12(IGraphBuilder* pGraph, CComPtr<IPin>& pVPin, const Location& build)
{
    constexpr KaColorspaceType KaColorspaceType_YV12 = KaColorspace_YV12;
    if (DirectShowHelper::PinSupportsMediaType(pVPin, MEDIATYPE_Video, MEDIASUBTYPE_YV12))
        return S_OK;
    CComPtr<IBaseFilter> pUpStreamFilter, pKaColorSpace;
    CComPtr<IKaColorspace> pColorSpace;
    BUILD_CALL(DirectShowHelper::GetFilter(pVPin, &pUpStreamFilter));
    if (FAILED(pUpStreamFilter.QueryInterface(&pColorSpace)))
    {
        BUILD_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaColorspace, L"Kavo Colorspace Converter",
                                                      &pKaColorSpace));
        BUILD_CALL(
            DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pVPin, pKaColorSpace, MEDIATYPE_NULL));
        BUILD_CALL(pKaColorSpace.QueryInterface(&pColorSpace));
        BUILD_CALL(DirectShowHelper::FindFirstUnconnectedPinByMajorType(pKaColorSpace, PINDIR_OUTPUT, MEDIATYPE_Video,
                                                                        &pVPin));
    }
    BUILD_CALL(pColorSpace->ResetColorspace());
    BUILD_CALL(pColorSpace->AddColorspace(KaColorspaceType_YV12));
    return S_OK;
}

HRESULT AddSoundEncoder(const CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, IPin* pAudioInputPin,
                        CComPtr<IPin>& pAudioOutputPin, const Location& build)
{
    const KaAudioEncFormat eAudioEncFormat = profileWrapper.GetAudioEncFormat();
    CComPtr<IBaseFilter> pAudioEncoder;
    CComPtr<IKaAudioEnc> pKaAudioEnc;
    BUILD_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaAudioEnc, L"Audio Encoder", &pAudioEncoder));
    BUILD_CALL(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pAudioInputPin, pAudioEncoder,
                                                                            MEDIATYPE_NULL));
    BUILD_CALL(DirectShowHelper::FindFirstUnconnectedPinByMajorType(pAudioEncoder, PINDIR_OUTPUT, MEDIATYPE_Audio,
                                                                    &pAudioOutputPin));
    BUILD_CALL(pAudioEncoder.QueryInterface(&pKaAudioEnc));
    BUILD_CALL(pKaAudioEnc->SetEncodingFormat(eAudioEncFormat));
    if (eAudioEncFormat == KaAudioEnc_MP2)
        BUILD_CALL(pKaAudioEnc->SetBitrate(profileWrapper.GetAudioBitrate()));
    return S_OK;
}

HRESULT ConfigureEncoder(const CProfileWrapper& profileWrapper, Bitrates bitrates, IBaseFilter* pEncoder,
                         const Location& build)
{
    CComPtr<IKDxMpegVideoEncoder> pIKDxMpegVideoEncoder;
    KDxMpegVideoEncoderParams params{};
    KM_TRY(pEncoder->QueryInterface(&pIKDxMpegVideoEncoder));
    KM_TRY(pIKDxMpegVideoEncoder->GetParams(&params));
    params.standard = profileWrapper.GetKDxStreamFormat();
    params.mpeg1 = profileWrapper.IsVideoEncodingMpeg1();
    params.aspect = profileWrapper.GetKDxAspectRatio();
    params.frameRate = profileWrapper.GetMpegFrameRateCode();
    params.complexity = profileWrapper.GetKDxCodingComplexity();
    params.bitrateMode = profileWrapper.IsVideoBitrateVariable() ? 2 : 1;
    params.maxGop = profileWrapper.GetMaxGopSize();
    params.maxBFrames = profileWrapper.GetMaxConsecutiveBFrames();
    params.signal = profileWrapper.GetFieldOrder();
    params.averageBitrate = bitrates.average;
    params.peakBitrate = bitrates.peak;
    params.width = profileWrapper.GetWidth();
    params.height = profileWrapper.GetHeight();
    BUILD_CALL(pIKDxMpegVideoEncoder->SetParams(&params));
    return S_OK;
}

HRESULT ConfigureMuxer(const CProfileWrapper& profileWrapper, Bitrates bitrates, IBaseFilter* pMuxer,
                       const Location& build)
{
    CComPtr<IKDxMpegEncoder> pIKDxMpegEncoder;
    KDxMpegEncoderParams params{};
    KM_TRY(pMuxer->QueryInterface(&pIKDxMpegEncoder));
    KM_TRY(pIKDxMpegEncoder->GetParams(&params));
    params.kind = profileWrapper.GetKDxStreamType();
    params.standard = profileWrapper.GetKDxStreamFormat();
    params.averageVideoBitrate = bitrates.average;
    params.peakVideoBitrate = bitrates.peak;
    params.variableBitrate = profileWrapper.IsVideoBitrateVariable();
    params.audioKind = profileWrapper.GetKDxAudioCodingType();
    params.audioBitrate = profileWrapper.GetAudioBitrate() / 1000;
    BUILD_CALL(pIKDxMpegEncoder->SetParams(&params));
    return S_OK;
}
#undef BUILD_CALL

HRESULT CKMTEncoderGraphFactoryMpegNew::CreateEncoderGraph(IKMTranscoderOptions* pOptions,
                                                           IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType,
                                                           CProfileWrapper& profileWrapper, IGraphBuilder* pGraph,
                                                           PinList& videoPinList, PinList& audioPinList, PinList&,
                                                           IBaseFilter** ppSinkFilter)
{
    KM_TRACE_SCOPE();
    if (!pObjectInfo || !pGraph)
        return E_POINTER;
    if (videoPinList.empty() || !IsMyType(wszProfileType))
        return E_INVALIDARG;
    KM_TRY(TakeValidCopy(*this, pOptions, pObjectInfo, wszProfileType, profileWrapper));
    const Location build = Location::current();

    CComPtr<IBaseFilter> pMpegVideoEncoder, pMpegMuxer, pWriter;
    CComPtr<IPin> pVPin = videoPinList.front(), pVideoPin, pAudioOutputPin;
    KM_CHECK_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KavoMpegVideoEncoder, L"Kavo MPEG Encoder",
                                                     &pMpegVideoEncoder));
    KM_TRY(MakeYV12(pGraph, pVPin, build));
    KM_TRY(AppendSubtitleFilter(pOptions, pGraph, pVPin));
    KM_CHECK_CALL(
        DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pVPin, pMpegVideoEncoder, MEDIATYPE_NULL));

    if (!audioPinList.empty() && profileWrapper.IsAudioPassThrough())
        pAudioOutputPin = audioPinList.front();
    else if (!audioPinList.empty())
        KM_TRY(AddSoundEncoder(profileWrapper, pGraph, audioPinList.front(), pAudioOutputPin, build));

    const Bitrates bitrates = GetBitrates(profileWrapper, GetSoundBitrate(profileWrapper, pAudioOutputPin));
    KM_TRY(ConfigureEncoder(profileWrapper, bitrates, pMpegVideoEncoder, build));
    KM_CHECK_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KDxMpegEncoder, L"Mpeg Muxer", &pMpegMuxer));
    KM_TRY(ConfigureMuxer(profileWrapper, bitrates, pMpegMuxer, build));
    KM_CHECK_CALL(DirectShowHelper::FindFirstUnconnectedPinByMajorType(pMpegVideoEncoder, PINDIR_OUTPUT,
                                                                       MEDIATYPE_Video, &pVideoPin));
    KM_CHECK_CALL(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pVideoPin, pMpegMuxer,
                                                                                     MEDIATYPE_NULL));
    if (pAudioOutputPin)
        KM_CHECK_CALL(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pAudioOutputPin,
                                                                                         pMpegMuxer, MEDIATYPE_NULL));

    KM_TRY(AddCustomFilter(pGraph, &IKMPCCustomFilterFactory::CreateCustomFileWriterFilter, L"Custom File Writer",
                           &pWriter));
    KM_TRY(DirectShowHelper::ConnectFirstUnconnectedPinsByMajorType(pGraph, pMpegMuxer, MEDIATYPE_NULL, pWriter,
                                                                    MEDIATYPE_NULL));
    return pWriter.CopyTo(ppSinkFilter);
}
} // namespace

std::unique_ptr<IKMTEncoderGraphFactory> GraphBuilders::CreateEncoderGraphFactoryMpegNew()
{
    return std::make_unique<CKMTEncoderGraphFactoryMpegNew>();
}
