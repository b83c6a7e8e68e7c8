/*
 * Computes bitrates and supplies the steps from which a factory puts together an MPEG graph:
 * fitting the pixel format, adding sound, setting up encoder and muxer, and joining them to a file
 * writer. The functions keep no state; what one step finds is carried to the next by the caller,
 * such as the sound encoder's output pin or the pair of bitrates. The pixel format must be settled
 * before the video encoder is connected, and the muxer joined last. Where a Location is passed,
 * failures are logged under the caller's place.
 */
#include "KMTTranscoder/GraphBuilders/Encode/MpegEncoding.h"

#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"

#include <algorithm>

using KMRuntimeLogger::Location;

namespace GraphBuilders
{
namespace
{
constexpr LONG MainProfile = 4;
// The two values of the field order that mean top field first. ConfigureMpegMuxer also uses them
// as the ends of the interlaced range.
constexpr LONG TopFieldFirst = 2, AnyFieldOrder = 4;

double GetFrameRate(const CProfileWrapper& profileWrapper)
{
    double rate = 0;
    profileWrapper.GetFrameRate(&rate);
    // Without a usable rate the frame rate code decides: 4 gives 29.97, another code 25. The
    // result is therefore always above 0.
    return rate > 0 ? rate : profileWrapper.GetMpegFrameRateCode() == 4 ? 29.97 : 25; // typed profiles: NTSC or PAL
}
} // namespace

// Estimates the peak from the picture alone, at 0.75 bits per pixel, before a disc's limit is
// applied.
LONG GetUnlimitedPeak(const CProfileWrapper& profileWrapper, IPin* pVideoPin)
{
    // These stay 0 without a pin. If the profile has no size either, the peak becomes 0, and the
    // caller has to raise it.
    INT width = 0, height = 0, aspectX = 0, aspectY = 0;
    if (pVideoPin)
        DirectShowHelper::GetVideoFormatProperties(pVideoPin, width, height, aspectX, aspectY);
    // Decided for each side on its own: the profile's value wins, and 0 there means "as the
    // source".
    const auto side = [](LONG wanted, INT given) -> double { return wanted ? wanted : given; };
    const double pixels = side(profileWrapper.GetWidth(), width) * side(profileWrapper.GetHeight(), height);
    // 720 x 576 at 25 frames gives 7,776,000, unless the general limit is lower. The smaller value
    // is chosen while still a double, so a huge picture cannot overflow the LONG.
    return static_cast<LONG>(std::min<double>(UnlimitedMpegBitrate, 0.75 * pixels * GetFrameRate(profileWrapper)));
}

// On DVD and SVCD the limit covers picture and sound together, so the sound is taken off first.
// With sound at 448,000 a DVD leaves 9,352,000 for the pictures; with 224,000 an SVCD leaves
// 2,476,000. Both rates must be in bits per second.
LONG FitPeakToDisc(const CProfileWrapper& profileWrapper, LONG peak, LONG soundBitrate)
{
    constexpr LONG dvdLimit = 9'800'000, svcdLimit = 2'700'000;
    switch (profileWrapper.GetKDxStreamType())
    {
    case KDX_TYPE_DVD:
        return std::min(peak, dvdLimit - soundBitrate);
    case KDX_TYPE_SVCD:
        return std::min(peak, svcdLimit - soundBitrate);
    case KDX_TYPE_VCD: // it turns at one speed
        return std::min(peak, profileWrapper.GetVideoBitrate());
    default:
        return peak;
    }
}

// Makes pVPin deliver YV12. It is left alone if it already can, or if its filter is a colorspace
// converter that can be switched over; otherwise a new converter is added behind it.
HRESULT EnsureVideoMediaSubType(IGraphBuilder* pGraph, CComPtr<IPin>& pVPin, const Location& build)
{
    if (DirectShowHelper::PinSupportsMediaType(pVPin, MEDIATYPE_Video, MEDIASUBTYPE_YV12))
        return S_OK;
    CComPtr<IBaseFilter> pUpStreamFilter, pKaColorSpace;
    CComPtr<IKaColorspace> pColorSpace;
    KM_CHECK_CALL_AT(build, DirectShowHelper::GetFilter(pVPin, &pUpStreamFilter));
    // A converter already in front is reused, which avoids a second one in a row.
    if (FAILED(pUpStreamFilter.QueryInterface(&pColorSpace)))
    {
        KM_CHECK_CALL_AT(build, DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaColorspace,
                                                                   L"Kavo Colorspace Converter", &pKaColorSpace));
        KM_CHECK_CALL_AT(build, DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(
                                    pGraph, pVPin, pKaColorSpace, MEDIATYPE_NULL));
        KM_CHECK_CALL_AT(build, pKaColorSpace.QueryInterface(&pColorSpace));
        // From here on the caller's pin is the converter's output. The old pin is connected by now
        // and no longer free for the encoder.
        KM_CHECK_CALL_AT(build, DirectShowHelper::FindFirstUnconnectedPinByMajorType(pKaColorSpace, PINDIR_OUTPUT,
                                                                                     MEDIATYPE_Video, &pVPin));
    }
    // Reached for an old and a new converter alike, before the caller connects the pin.
    return SetToYV12(pColorSpace, build);
}

// Puts the encoder behind the given pin and returns its free output in pAudioOutputPin, which the
// caller passes on to ConnectMuxerAndWriter.
HRESULT AddSoundEncoder(const CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, IPin* pAudioInputPin,
                        CComPtr<IPin>& pAudioOutputPin, const Location& build)
{
    const KaAudioEncFormat eAudioEncFormat = profileWrapper.GetAudioEncFormat();
    CComPtr<IBaseFilter> pAudioEncoder;
    CComPtr<IKaAudioEnc> pKaAudioEnc;
    KM_CHECK_CALL_AT(build,
                     DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaAudioEnc, L"Audio Encoder", &pAudioEncoder));
    KM_CHECK_CALL_AT(build, DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(
                                pGraph, pAudioInputPin, pAudioEncoder, MEDIATYPE_NULL));
    KM_CHECK_CALL_AT(build, DirectShowHelper::FindFirstUnconnectedPinByMajorType(pAudioEncoder, PINDIR_OUTPUT,
                                                                                 MEDIATYPE_Audio, &pAudioOutputPin));
    KM_CHECK_CALL_AT(build, pAudioEncoder.QueryInterface(&pKaAudioEnc));
    KM_CHECK_CALL_AT(build, pKaAudioEnc->SetEncodingFormat(eAudioEncFormat));
    // Other formats in profiles that are not realtime keep the encoder's own bitrate.
    if (eAudioEncFormat == KaAudioEnc_MP2 || profileWrapper.IsRealtimeProfile())
        KM_CHECK_CALL_AT(build, pKaAudioEnc->SetBitrate(profileWrapper.GetAudioBitrate()));
    return S_OK;
}

// Reads the encoder's parameters, replaces those the profile knows and writes the whole set back.
// Fields not named here keep the encoder's values, so GetParams must come first.
HRESULT ConfigureMpegEncoder(const CProfileWrapper& profileWrapper, MpegBitrates bitrates, LONG level,
                             IBaseFilter* pEncoder, const Location& build)
{
    CComPtr<IKDxMpegVideoEncoder> pIKDxMpegVideoEncoder;
    MpegVideoEncoderParams params{};
    KM_TRY(pEncoder->QueryInterface(&pIKDxMpegVideoEncoder));
    KM_TRY(pIKDxMpegVideoEncoder->GetParams(&params));
    params.standard = profileWrapper.GetKDxStreamFormat();
    params.mpeg1 = profileWrapper.GetMpegVersion();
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
    if (profileWrapper.IsRealtimeProfile())
        params.profile = MainProfile;
    // 0 means that the caller found no level, and the one from GetParams stays.
    if (level)
        params.level = level;
    KM_CHECK_CALL_AT(build, pIKDxMpegVideoEncoder->SetParams(&params));
    return S_OK;
}

HRESULT ConfigureMpegMuxer(const CProfileWrapper& profileWrapper, MpegBitrates bitrates, IBaseFilter* pMuxer,
                           const Location& build)
{
    CComPtr<IKDxMpegEncoder> pIKDxMpegEncoder;
    MpegMuxerParams params{};
    KM_TRY(pMuxer->QueryInterface(&pIKDxMpegEncoder));
    KM_TRY(pIKDxMpegEncoder->GetParams(&params));
    params.kind = profileWrapper.GetKDxStreamType();
    params.standard = profileWrapper.GetKDxStreamFormat();
    params.averageVideoBitrate = bitrates.average;
    params.peakVideoBitrate = bitrates.peak;
    params.variableBitrate = profileWrapper.IsVideoBitrateVariable();
    params.audioKind = profileWrapper.GetKDxAudioCodingType();
    // The muxer takes sound in kilobits, 224,000 becoming 224, while the video rates above are
    // passed in bits.
    params.audioBitrate = profileWrapper.GetAudioBitrate() / 1000;
    if (profileWrapper.IsRealtimeProfile())
    {
        const LONG order = profileWrapper.GetFieldOrder();
        // Orders 2 to 4 are interlaced, the rest progressive. Of these, 2 and 4 have the top field
        // first, so 3 is interlaced with the bottom field first.
        params.progressive = params.progressive2 = order < TopFieldFirst || order > AnyFieldOrder;
        params.topFieldFirst = order == TopFieldFirst || order == AnyFieldOrder;
    }
    KM_CHECK_CALL_AT(build, pIKDxMpegEncoder->SetParams(&params));
    return S_OK;
}

// Joins the encoders to the muxer and the muxer to a new file writer, which is returned with a
// reference for the caller. It expects the encoders' outputs to be unconnected.
HRESULT ConnectMuxerAndWriter(IGraphBuilder* pGraph, IBaseFilter* pMpegVideoEncoder, IPin* pAudioOutputPin,
                              IBaseFilter* pMpegMuxer, IBaseFilter** ppSinkFilter, const Location& build)
{
    CComPtr<IPin> pVideoPin;
    CComPtr<IBaseFilter> pWriter;
    KM_CHECK_CALL_AT(build, DirectShowHelper::FindFirstUnconnectedPinByMajorType(pMpegVideoEncoder, PINDIR_OUTPUT,
                                                                                 MEDIATYPE_Video, &pVideoPin));
    // Video is connected before sound, so it gets the muxer's first free pin.
    KM_CHECK_CALL_AT(build, DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorTypeDirect(
                                pGraph, pVideoPin, pMpegMuxer, MEDIATYPE_NULL));
    // Null for a graph without sound.
    if (pAudioOutputPin)
        KM_CHECK_CALL_AT(build, DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorTypeDirect(
                                    pGraph, pAudioOutputPin, pMpegMuxer, MEDIATYPE_NULL));

    KM_TRY(AddCustomFilter(pGraph, &IKMPCCustomFilterFactory::CreateCustomFileWriterFilter, L"Custom File Writer",
                           &pWriter));
    KM_TRY(DirectShowHelper::ConnectFirstUnconnectedPinsByMajorType(pGraph, pMpegMuxer, MEDIATYPE_NULL, pWriter,
                                                                    MEDIATYPE_NULL));
    return pWriter.CopyTo(ppSinkFilter);
}
} // namespace GraphBuilders
