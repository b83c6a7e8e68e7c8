// The encoder part of realtime WMA and WMV.
#include "Helper/FileAccess.h"
#include "KMTTranscoder/GraphBuilders/AsfWriterChain.h"
#include "KMTTranscoder/GraphBuilders/Encode/RealtimeEncoding.h"
#include "KMTTranscoder/GraphBuilders/SourceInfo.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KMTWindowsMedia.h"
#include "KMTTranscoder/ProfileSchema/RealtimeFormats.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMCFPropertyAccessor.h"
#include "Runtime/KMRuntimeLogger.h"

#include <UnfinishedFiles.h>

#include <algorithm>
#include <tuple>

using namespace GraphBuilders;
using KMTWindowsMedia::IsWindowsMediaAvailable;

namespace
{
// These sizes are multiples of 4, so the rounding in AdaptPictures leaves them as they are.
constexpr Limits Widths{720, 32, 2048}, Heights{576, 32, 2048};
constexpr Limits VideoBitrates{5050000, 100000, 10000000}, AudioBitrates{216000, 48000, 384000};

// Separates the WMV profiles, which need pictures, from WMA. Validation, adaptation and graph
// building all ask here, so they cannot disagree.
bool IsFilmProfile(IKMTranscoderProfile* pProfile)
{
    return CProfileWrapper(pProfile).GetRealtimeFormat().isWindowsMediaFilm;
}

// Changes the size and video bitrate in the profile itself. A missing size is taken from the
// source's video stream, then limited by the TV format and rounded; the bitrate is only brought
// into its range.
HRESULT AdaptPictures(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfileRealTime* pProfile)
{
    constexpr wchar_t resolutionKey[] = L"KMDS.MetaData.Resolution";
    CComBSTR bstrTvFormat;
    CComPtr<IKMDSObjectMetaData> pMetaData;
    CComPtr<IKMCFPropertyHolder> pStream;
    LONG width = 0, height = 0, bitrate = 0;
    KM_TRY(pProfile->GetTvFormat(&bstrTvFormat));
    KM_TRY(pObjectInfo->get_ObjectMetaData(&pMetaData));
    KM_TRY(FindStreamByType(pMetaData, L"VIDEO", &pStream));
    KM_TRY(pProfile->GetResolutionX(&width));
    KM_TRY(pProfile->GetResolutionY(&height));
    // One missing side is enough to replace both, so width and height always come from the same
    // place. Without the property the profile's own numbers stay and go through Fit.
    if (const CKMCFPropertyAccessor stream(pStream); (width == 0 || height == 0) && stream.HasProperty(resolutionKey))
        std::tie(width, height) = stream.GetDimension(resolutionKey);

    // The number of lines of the TV standard; another or no TV format leaves only the general
    // limit.
    const LONG lines = IsEqualString(bstrTvFormat, L"NTSC")  ? 480
                       : IsEqualString(bstrTvFormat, L"PAL") ? 576
                                                             : Heights.most;
    // Integer division rounds down to a multiple of 4: a width of 854 becomes 852. The height is
    // cut to the TV lines first, and since 480 and 576 are multiples of 4, a 1080-line source
    // comes out as exactly 576 for PAL.
    KM_TRY(pProfile->SetResolutionX(Widths.Fit(width) / 4 * 4));
    KM_TRY(pProfile->SetResolutionY(std::min(Heights.Fit(height), lines) / 4 * 4));
    KM_TRY(pProfile->GetVideoBitrate(&bitrate));
    return pProfile->SetVideoBitrate(VideoBitrates.Fit(bitrate));
}

// Works on the caller's profile, not on a copy. Failing halfway leaves the values that were
// already set.
HRESULT AdaptRealtimeProfileWindowsMedia(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile)
{
    if (!pObjectInfo || !pProfile)
        return E_POINTER;
    CComPtr<IKMTranscoderProfileRealTime> pRealtime;
    LONG bitrate = 0;
    KM_TRY(pProfile->QueryInterface(&pRealtime));
    // A WMA profile skips this, so its source needs no video stream.
    if (IsFilmProfile(pProfile))
        KM_TRY(AdaptPictures(pObjectInfo, pRealtime));
    KM_TRY(pRealtime->GetAudioBitrate(&bitrate));
    KM_TRY(pRealtime->SetAudioBitrate(AudioBitrates.Fit(bitrate)));
    // Channels and sample rate are overwritten with 0 whatever the profile asked for, so
    // ReadSettings does not see the former choice.
    KM_TRY(pRealtime->SetChannels(0));
    return pRealtime->SetAudioSampleRate(0);
}

// Expects a profile that has been through ValidateProfile, since it copies the values without
// checking ranges. It leaves hasVideo, hasAudio and isLive alone; the caller sets those.
HRESULT ReadSettings(IKMTranscoderProfile* pProfile, AsfWriterSettings& settings)
{
    CComPtr<IKMTranscoderProfileRealTime> pRealtime;
    VARIANT_BOOL isConstant = VARIANT_TRUE;
    KM_TRY(pProfile->QueryInterface(&pRealtime));
    KM_TRY(pRealtime->GetVideoBitrate(&settings.videoBitrate));
    KM_TRY(pRealtime->GetResolutionX(&settings.width));
    KM_TRY(pRealtime->GetResolutionY(&settings.height));
    KM_TRY(pRealtime->GetQuality(&settings.quality));
    KM_TRY(pRealtime->GetVideoFrameRate(&settings.frameRate));
    KM_TRY(pRealtime->GetAudioBitrate(&settings.audioBitrate));
    KM_TRY(pRealtime->GetUseConstantBitrate(&isConstant));
    KM_TRY(pRealtime->GetAudioSampleRate(&settings.sampleRate));
    KM_TRY(pRealtime->GetChannels(&settings.channels));
    // Constant bitrate applies to sound and pictures alike. Otherwise the sound goes by quality,
    // while the pictures still aim at an average bitrate.
    settings.audioMode = isConstant ? cbr : qb;
    settings.videoMode = isConstant ? cbr : vbr_average_bitrate;
    settings.isAdvancedProfile = HasRealtimeName(pProfile, {KMT_PROFILENAME_WMV_ADVANCED_REALTIME});
    return S_OK;
}

// A writer wants a file name before it takes other sinks.
HRESULT PrepareForReader(IBaseFilter* pWriter)
{
    CComPtr<IFileSinkFilter> pFileSink;
    KM_TRY(pWriter->QueryInterface(&pFileSink));
    // A local is enough here: it goes out of scope only after RemoveAllSinks has run, and the
    // writer then no longer has this path as a sink.
    CUnfinishedFile file;
    const std::wstring path = file.Begin(FileAccess::CreateTempFilePath);
    KM_TRY(pFileSink->SetFileName(path.c_str(), nullptr));
    return KMTWindowsMedia::RemoveAllSinks(pWriter);
}

// Has no fields, so one object can build several graphs after each other without carrying anything
// over.
class CKMTEncoderGraphFactoryWindowsMediaRealtime : public IKMTEncoderGraphFactoryRealtime
{
public:
    bool CanCreateEncoderGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                               IKMTranscoderProfile* pProfile) override
    {
        // Building has no conditions beyond those of validation; graph and pins are looked at in
        // CreateEncoderGraph.
        return CanValidateProfile(pOptions, pObjectInfo, pProfile);
    }
    HRESULT CreateEncoderGraph(const GraphTask& task, const GraphPins& pins, IBaseFilter** ppSinkFilter) override;
    bool CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo,
                            IKMTranscoderProfile* pProfile) override
    {
        if (!IsWindowsMediaAvailable())
            return false;
        const CObjectMediaType source = GetSourceMediaType(pObjectInfo);
        // A still image is accepted as a source for WMV but not for WMA. A profile that is neither
        // film nor named WMA is refused.
        return IsFilmProfile(pProfile) ? source.IsVideo() || source.IsImage()
                                       : HasRealtimeName(pProfile, {KMT_PROFILENAME_WMA_REALTIME}) && source.IsAudio();
    }
    // Not just a test: on success the profile has been adapted to the source. The null test comes
    // first because CanValidateProfile asks the object for its media type.
    HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            IKMTranscoderProfile* pProfile) override
    {
        if (!pObjectInfo)
            return E_POINTER;
        return CanValidateProfile(pOptions, pObjectInfo, pProfile)
                   ? AdaptRealtimeProfileWindowsMedia(pObjectInfo, pProfile)
                   : E_FAIL;
    }
};

// Validates, collects the settings, builds the writer and frees it from its file, so that the
// caller gets a connected writer without a sink.
HRESULT CKMTEncoderGraphFactoryWindowsMediaRealtime::CreateEncoderGraph(const GraphTask& task, const GraphPins& pins,
                                                                        IBaseFilter** ppSinkFilter)
{
    KM_TRACE_SCOPE();
    if (!IsWindowsMediaAvailable())
        return E_FAIL;
    const CComPtr<IKMTranscoderProfile> pProfile = task.profileWrapper.GetOldProfile();
    if (!task.pObjectInfo || !pProfile || !task.pGraph)
        return E_POINTER;
    // Must come before ReadSettings, which would otherwise copy sizes and bitrates that have not
    // been adapted.
    KM_TRY(ValidateProfile(task.pOptions, task.pObjectInfo, pProfile));
    // Pictures are decided by the profile, sound by the pins. A WMA profile therefore ignores
    // video pins, and a WMV profile without an audio pin is encoded silent.
    AsfWriterSettings settings{.hasVideo = IsFilmProfile(pProfile), .hasAudio = !pins.audio.empty(), .isLive = true};
    // Also guards the front() below, which must not be called on an empty list.
    if (settings.hasVideo && pins.video.empty())
        return E_FAIL;
    KM_TRY(ReadSettings(pProfile, settings));

    CComPtr<IBaseFilter> pWriter;
    // Null stands for a stream that is left out, in step with hasAudio and hasVideo in the
    // settings.
    KM_TRY(BuildEncoderGraphWmAsfWriter(task.pGraph, settings.hasAudio ? pins.audio.front().p : nullptr,
                                        settings.hasVideo ? pins.video.front().p : nullptr, &pWriter, settings));
    KM_TRY(PrepareForReader(pWriter));
    return pWriter.CopyTo(ppSinkFilter);
}
} // namespace

std::unique_ptr<IKMTEncoderGraphFactoryRealtime> GraphBuilders::CreateEncoderGraphFactoryWindowsMediaRealtime()
{
    return std::make_unique<CKMTEncoderGraphFactoryWindowsMediaRealtime>();
}
