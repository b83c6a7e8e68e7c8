// The encoder part of realtime program and transport streams.
#include "Interfaces/KMTProfileValues.h"
#include "KMTTranscoder/GraphBuilders/Encode/FilmPresets.h"
#include "KMTTranscoder/GraphBuilders/Encode/MpegEncoding.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KDParameters.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KDProfiles.h"

#include <KavoEncoder.h>
#include <KavoFilters.h>

#include <algorithm>

using namespace GraphBuilders;
using KMRuntimeLogger::Location;

namespace
{
// Of the Main profile of MPEG-2.
struct MpegVideoLevel
{
    // Handed to the encoder as its level by ConfigMpegVideoEncoder. No row may use 0, because
    // ConfigureMpegEncoder takes 0 as "leave the level alone".
    LONG code;
    double frameRate;
    // The upper bounds of the level, themselves allowed. The luma rate is in pixels per second:
    // 720 x 576 at 25 frames and 720 x 480 at 30 both give 10,368,000, the whole of the second
    // row.
    LONG width, height, bitrate, lumaRate;
};
// Must stay sorted from the lowest level to the highest, since FindLevel takes the first row that
// fits.
constexpr MpegVideoLevel MpegVideoLevelTable[] = {
    {10, 30, 352, 288, 4'000'000, 3'041'280},    // Low
    {8, 30, 720, 576, 15'000'000, 10'368'000},   // Main
    {6, 60, 1440, 1152, 60'000'000, 47'001'600}, // High 1440
    {4, 60, 1920, 1152, 80'000'000, 62'668'800}, // High
};

// The lowest one that is enough; null: none is.
const MpegVideoLevel* FindLevel(const CProfileWrapper& profileWrapper)
{
    // If the profile gives no rate, this stays 0. The rate and luma tests then pass, and size and
    // bitrate alone pick the level.
    double rate = 0;
    profileWrapper.GetFrameRate(&rate);
    const LONG width = profileWrapper.GetWidth(), height = profileWrapper.GetHeight();
    const auto found = std::ranges::find_if(MpegVideoLevelTable, [&](const MpegVideoLevel& level) {
        // The small margins let a value equal to the limit pass in spite of rounding in the
        // doubles. Example: 1280 x 720 at 60 is too wide for the second row, and its 55,296,000
        // pixels per second are too many for the third, so the fourth row is taken.
        return rate <= level.frameRate + 0.01 && width <= level.width && height <= level.height &&
               profileWrapper.GetVideoBitrate() <= level.bitrate && rate * width * height < level.lumaRate + 1.0;
    });
    // Points into the constant table, so the caller has nothing to free and may keep it.
    return found == std::end(MpegVideoLevelTable) ? nullptr : found;
}

// A realtime profile names no peak.
MpegBitrates GetBitrates(const CProfileWrapper& profileWrapper)
{
    const LONG average = profileWrapper.GetVideoBitrate();
    // No pin is given here, so the picture size comes from the profile alone. The sound bitrate is
    // needed because on some discs picture and sound share one limit.
    const LONG peak = FitPeakToDisc(profileWrapper, GetUnlimitedPeak(profileWrapper), profileWrapper.GetAudioBitrate());
    // The peak never ends below the average. Example: 352 x 288 at 25 frames gives an estimate of
    // at most 1,900,800, so a variable profile with an average of 3,000,000 gets 3,000,000 as its
    // peak too. At a constant bitrate the estimate is dropped.
    return {average, profileWrapper.IsVideoBitrateVariable() ? std::max(average, peak) : average};
}

// Logs under its own name. Where it fails, the encoder's connection tells.
void EnsureVideoMediaSubType(IGraphBuilder* pGraph, CComPtr<IPin>& pVPin)
{
    // May replace pVPin with the output pin of a newly added converter, so the caller must go on
    // with the pin as it is after this call.
    GraphBuilders::EnsureVideoMediaSubType(pGraph, pVPin, Location::current());
}

// Builds encoder, optional sound encoder, muxer and writer for the MPEG-1, MPEG-2, disc and AVC
// transport stream names. The base class gets the presets and supplies the validation that
// CreateEncoderGraph starts with.
class CKMTEncoderGraphFactoryMpegRealtime : public CKMTEncoderGraphFactoryPresetRealtime
{
public:
    CKMTEncoderGraphFactoryMpegRealtime() : CKMTEncoderGraphFactoryPresetRealtime(MpegRealtimePresets) {}
    HRESULT CreateEncoderGraph(const GraphTask& task, const GraphPins& pins, IBaseFilter** ppSinkFilter) override;

private:
    static HRESULT ConfigMpegVideoEncoder(IBaseFilter* pVideoEncoderFilter, const CProfileWrapper& profileWrapper);
    static HRESULT ConfigAvcVideoEncoder(IBaseFilter* pVideoEncoderFilter, const CProfileWrapper& profileWrapper);
};

// Turns the profile into bitrates and a level, and leaves the writing of the parameters to
// ConfigureMpegEncoder.
HRESULT CKMTEncoderGraphFactoryMpegRealtime::ConfigMpegVideoEncoder(IBaseFilter* pVideoEncoderFilter,
                                                                    const CProfileWrapper& profileWrapper)
{
    KM_CHECK_POINTER(pVideoEncoderFilter);
    MpegBitrates bitrates = GetBitrates(profileWrapper);
    const MpegVideoLevel* const pLevel = FindLevel(profileWrapper);
    // FindLevel has already held the average against this same bitrate, so the cap cannot push the
    // peak below the average. Without a level there is no cap, and the 0 passed on keeps the level
    // that the encoder already has.
    if (pLevel)
        bitrates.peak = std::min(bitrates.peak, pLevel->bitrate);
    return ConfigureMpegEncoder(profileWrapper, bitrates, pLevel ? pLevel->code : 0, pVideoEncoderFilter,
                                Location::current());
}

// Fills a KD profile with the settings and then hands its parameter set to the encoder in one
// call. Nothing reaches the filter before that last step.
HRESULT CKMTEncoderGraphFactoryMpegRealtime::ConfigAvcVideoEncoder(IBaseFilter* pVideoEncoderFilter,
                                                                   const CProfileWrapper& profileWrapper)
{
    constexpr char group[] = "avcenc";
    KM_CHECK_POINTER(pVideoEncoderFilter);
    // Needed only as a test: a profile without the realtime interface ends here with E_UNEXPECTED.
    const CComQIPtr<IKMTranscoderProfileRealTime> pProfile(profileWrapper.GetOldProfile());
    KM_CHECK_CONDITION(pProfile != nullptr, E_UNEXPECTED);
    const auto bitrate = static_cast<unsigned>(profileWrapper.GetVideoBitrate());
    CComPtr<IKDProfile> pKDProfile;
    // Supplies the starting values for whatever is not set below. The container named here does
    // not decide the output, which goes to the transport stream muxer.
    KM_TRY(KDHelper::GetKDProfiles().CreateProfile(KMTContainer::Mp4, &pKDProfile));
    if (!profileWrapper.IsVideoBitrateVariable())
    {
        pKDProfile->SetRateControlMode(KDRateControl_Constant);
        // Optional: if the profile object lacks this interface, the bitrate still arrives through
        // "video.bitrate" further down.
        if (const CComQIPtr<IKDProfileBitrate> pBitrate(pKDProfile); pBitrate)
            pBitrate->SetBitrate(bitrate, 0, 1);
        KDHelper::SetParamInt(pKDProfile, 1, "video.dar.calc.type", nullptr);
        KDHelper::SetParamInt(pKDProfile, 2, "video.par.calc.type", nullptr);
    }
    KDHelper::SetParamUInt(pKDProfile, static_cast<unsigned>(profileWrapper.GetMaxGopSize()), "avc.max_gop_size",
                           group);
    // Repeating the sequence parameters lets a decoder that joins a running stream find them
    // without having seen its start.
    KDHelper::SetParamInt(pKDProfile, 1, "avc.features.sps_every_i_frame", group);

    CComPtr<IObjectParamSet> pObjectParamSet, pProfileParamSet;
    CComPtr<IParamSet> pParams;
    KM_CHECK_CALL(pVideoEncoderFilter->QueryInterface(&pObjectParamSet));
    KM_CHECK_CALL(pKDProfile->QueryInterface(&pProfileParamSet));
    KM_CHECK_CALL(pProfileParamSet->GetParamSet(&pParams));
    // Set in both modes. For a variable bitrate this is the only place where the wanted rate is
    // passed on.
    CComVariant value(bitrate, VT_UI4);
    pParams->SetValue("video.bitrate", &value, group);
    return KM_CALL(pObjectParamSet->SetParamSet(pParams));
}

// Works from the source pins towards the writer: video encoder, sound encoder, muxer, file writer.
// Of several video or audio pins only the first is used. Video is required, sound is not.
HRESULT CKMTEncoderGraphFactoryMpegRealtime::CreateEncoderGraph(const GraphTask& task, const GraphPins& pins,
                                                                IBaseFilter** ppSinkFilter)
{
    KM_TRACE_SCOPE();
    // Binds by position, so the names must follow the order of the members of GraphTask.
    const auto& [pOptions, pObjectInfo, wszProfileType, profileWrapper, pGraph] = task;
    const CComPtr<IKMTranscoderProfile> pProfile = profileWrapper.GetOldProfile();
    if (!pObjectInfo || !pProfile || !pGraph)
        return E_POINTER;
    if (pins.video.empty())
        return E_INVALIDARG;
    // Comes before the profile is read for a name, size or bitrate, so a refused profile leaves
    // the graph as it was.
    KM_TRY(ValidateProfile(pOptions, pObjectInfo, pProfile));
    // Passed to the shared helpers so that their log entries name this method instead of the
    // helper.
    const Location build = Location::current();
    const bool isAvc = HasRealtimeName(pProfile, {KMT_PROFILENAME_AVCAAC_TTS_REALTIME});

    CComPtr<IBaseFilter> pVideoEncoderFilter, pMpegMuxer;
    CComPtr<IPin> pVPin = pins.video.front(), pVideoInPin, pAudioOutputPin;
    if (isAvc)
        KM_CHECK_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, KavoDigital::CLSID_KavoDigital_AVCSharedEnc,
                                                         L"Kavo AVC Software Encoder", &pVideoEncoderFilter));
    else
        KM_CHECK_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KavoMpegVideoEncoder, L"Kavo MPEG Encoder",
                                                         &pVideoEncoderFilter));
    // Has to come before the connection below: ConnectDirect puts no converter in between, so the
    // pin must already offer a type that the encoder takes.
    EnsureVideoMediaSubType(pGraph, pVPin);
    KM_CHECK_CALL(DirectShowHelper::GetPinByNumber(pVideoEncoderFilter, PINDIR_INPUT, 0, &pVideoInPin));
    KM_CHECK_CALL(pGraph->ConnectDirect(pVPin, pVideoInPin, NULL));
    // The encoder is set up while its input is connected and its output is still free; the muxer
    // is joined to it at the end.
    if (isAvc)
        KM_CHECK_CALL(ConfigAvcVideoEncoder(pVideoEncoderFilter, profileWrapper));
    else
        KM_CHECK_CALL(ConfigMpegVideoEncoder(pVideoEncoderFilter, profileWrapper));

    if (!pins.audio.empty())
        KM_TRY(AddSoundEncoder(profileWrapper, pGraph, pins.audio.front(), pAudioOutputPin, build));

    // Both transport stream names share one muxer, whichever video encoder was chosen. The
    // remaining names go to the other muxer, which also needs the bitrates and stream type.
    if (isAvc || HasRealtimeName(pProfile, {KMT_PROFILENAME_MPEG2_TTS_REALTIME}))
    {
        KM_CHECK_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KavoTSMuxer, L"Kavo TS Muxer", &pMpegMuxer));
        ApplyTtsMode(pMpegMuxer, pProfile);
    }
    else
    {
        KM_CHECK_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KDxMpegEncoder, L"Mpeg Muxer", &pMpegMuxer));
        KM_TRY(ConfigureMpegMuxer(profileWrapper, GetBitrates(profileWrapper), pMpegMuxer, build));
    }
    // Without sound pAudioOutputPin is still null here, and the helper then connects the video
    // alone.
    return ConnectMuxerAndWriter(pGraph, pVideoEncoderFilter, pAudioOutputPin, pMpegMuxer, ppSinkFilter, build);
}

// Its profiles are made valid, but there is no encoder for them.
class CKMTEncoderGraphFactoryMpeg4psRealtime : public CKMTEncoderGraphFactoryPresetRealtime
{
public:
    CKMTEncoderGraphFactoryMpeg4psRealtime() : CKMTEncoderGraphFactoryPresetRealtime(Mpeg4psRealtimePresets) {}
    // Answers before touching the graph, so this failure leaves no filters behind.
    HRESULT CreateEncoderGraph(const GraphTask&, const GraphPins&, IBaseFilter**) override { return E_NOTIMPL; }
};
} // namespace

std::unique_ptr<IKMTEncoderGraphFactoryRealtime> GraphBuilders::CreateEncoderGraphFactoryMpegRealtime()
{
    return std::make_unique<CKMTEncoderGraphFactoryMpegRealtime>();
}
std::unique_ptr<IKMTEncoderGraphFactoryRealtime> GraphBuilders::CreateEncoderGraphFactoryMpeg4psRealtime()
{
    return std::make_unique<CKMTEncoderGraphFactoryMpeg4psRealtime>();
}
