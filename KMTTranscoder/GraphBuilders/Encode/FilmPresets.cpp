/*
 * Decides whether a realtime profile for MPEG film fits its preset, and adjusts it when it
 * doesn't. Two tables hold the presets, with limits for size and bitrates by profile name and TV
 * format. ReadValues looks up the row and takes the profile's current values;
 * CanCreateEncoderGraph just compares the two, while ValidateProfile writes fitted values into the
 * profile. A factory works on the table it is constructed with. A profile outside the limits is
 * refused by CanCreateEncoderGraph until it has been adjusted.
 */
#include "KMTTranscoder/GraphBuilders/Encode/FilmPresets.h"

#include "KMTTranscoder/GraphBuilders/SourceInfo.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMCFPropertyAccessor.h"
#include "Runtime/KMRuntimeLogger.h"

#include <algorithm>
#include <string>

namespace GraphBuilders
{
namespace
{
// Leaves no choice: Only(352) is the usual, least and most value in one, so another width lies
// outside.
constexpr Limits Only(LONG value)
{
    return {value, value, value};
}
// AnySide(720) gives a usual 720 with 16 to 2048 allowed. The two sides are limited separately,
// not by their ratio.
constexpr Limits AnySide(LONG usual)
{
    return {usual, 16, 2048};
}

constexpr const wchar_t *Vcd = KMT_PROFILENAME_VCD_REALTIME, *Svcd = KMT_PROFILENAME_SVCD_REALTIME,
                        *Dvd = KMT_PROFILENAME_DVD_REALTIME, *Mpeg1 = KMT_PROFILENAME_MPEG1_REALTIME,
                        *Mpeg2 = KMT_PROFILENAME_MPEG2_REALTIME, *Mpeg2Tts = KMT_PROFILENAME_MPEG2_TTS_REALTIME,
                        *AvcTts = KMT_PROFILENAME_AVCAAC_TTS_REALTIME;
constexpr Limits SvcdVideo{2'000'000, 100'000, 2'550'000}, DvdVideo{6'000'000, 500'000, 10'000'000},
    Mpeg1Video{1'150'000, 150'000, 10'000'000}, Mpeg2Video{5'000'000, 300'000, 40'000'000},
    TtsVideo{15'000'000, 300'000, 40'000'000}, AvcVideo{8'000'000, 200'000, 40'000'000},
    TtsAudio{384'000, 192'000, 640'000};

// clang-format off
constexpr FilmPreset MpegRows[] = {
    // name, TV format; width, height, video and audio bitrate as {usual, least, most}; frame rate, sample rate
    {Vcd,      L"",       Only(352),       Only(288),       Only(1'150'000), Only(224'000), 25,    44100},
    {Vcd,      L"PAL",    Only(352),       Only(288),       Only(1'150'000), Only(224'000), 25,    44100},
    {Vcd,      L"NTSC",   Only(352),       Only(240),       Only(1'150'000), Only(224'000), 29.97, 44100},
    {Svcd,     L"",       Only(480),       Only(576),       SvcdVideo,       Only(192'000), 25,    0},
    {Svcd,     L"PAL",    Only(480),       Only(576),       SvcdVideo,       Only(192'000), 25,    44100},
    {Svcd,     L"NTSC",   Only(480),       Only(480),       SvcdVideo,       Only(192'000), 29.97, 44100},
    {Dvd,      L"",       Only(720),       Only(576),       DvdVideo,        Only(192'000), 25,    48000},
    {Dvd,      L"PAL",    Only(720),       Only(576),       DvdVideo,        Only(192'000), 25,    48000},
    {Dvd,      L"NTSC",   Only(720),       Only(480),       DvdVideo,        Only(192'000), 29.97, 48000},
    {Mpeg1,    L"",       AnySide(352),    AnySide(288),    Mpeg1Video,      Only(224'000), 25,    44100},
    {Mpeg1,    L"PAL",    {352, 352, 720}, {288, 288, 576}, Mpeg1Video,      Only(224'000), 25,    44100},
    {Mpeg1,    L"NTSC",   {352, 352, 720}, {240, 240, 480}, Mpeg1Video,      Only(224'000), 29.97, 44100},
    {Mpeg2,    L"",       AnySide(720),    AnySide(576),    Mpeg2Video,      Only(192'000), 0,     48000},
    {Mpeg2,    L"PAL",    {720, 480, 720}, Only(576),       Mpeg2Video,      Only(192'000), 25,    48000},
    {Mpeg2,    L"NTSC",   {720, 480, 720}, Only(480),       Mpeg2Video,      Only(192'000), 29.97, 48000},
    {Mpeg2,    L"NTSC_I", Only(720),       Only(480),       Mpeg2Video,      Only(192'000), 29.97, 48000},
    {Mpeg2Tts, L"",       AnySide(1920),   AnySide(1080),   TtsVideo,        TtsAudio,      0,     48000},
    {Mpeg2Tts, L"PAL",    AnySide(1920),   AnySide(1080),   TtsVideo,        TtsAudio,      25,    48000},
    {Mpeg2Tts, L"NTSC",   AnySide(1920),   AnySide(1080),   TtsVideo,        TtsAudio,      29.97, 48000},
    {AvcTts,   L"",       AnySide(1920),   AnySide(1080),   AvcVideo,        Only(192'000), 0,     48000},
    {AvcTts,   L"PAL",    AnySide(1920),   AnySide(1080),   AvcVideo,        Only(192'000), 25,    48000},
    {AvcTts,   L"NTSC",   AnySide(1920),   AnySide(1080),   AvcVideo,        Only(192'000), 29.97, 48000},
};
// A null TV format makes one row serve profiles with none, PAL or NTSC. NTSC_I isn't among them
// and finds no row here.
constexpr FilmPreset Mpeg4psRows[] = {
    {KMT_PROFILENAME_MPEG4PS_REALTIME, nullptr,
     Only(640), Only(480), {1'500'000, 500'000, 5'000'000}, {128'000, 64'000, 192'000}, 30, 0},
    {KMT_PROFILENAME_MPEG4PS_PORTABLE_REALTIME, nullptr,
     Only(320), Only(240), {300'000, 100'000, 500'000},     {64'000, 32'000, 96'000},   30, 0},
    {KMT_PROFILENAME_MPEG4PS_MOBILE_REALTIME, nullptr,
     Only(160), Only(112), {150'000, 50'000, 300'000},      {64'000, 32'000, 96'000},   15, 0},
};
// clang-format on

struct FilmValues
{
    const FilmPreset* pPreset = nullptr; // null: there is none for the name and TV format
    LONG width = 0, height = 0, videoBitrate = 0, audioBitrate = 0, channels = 0;
    double frameRate = 0;
};

// Takes a snapshot of the profile and writes nothing to it. A name and TV format without a row are
// no failure: pPreset is null then and the callers decide, one refusing the profile and the other
// leaving it unchanged.
HRESULT ReadValues(IKMTranscoderProfileRealTime* pProfile, const FilmPresets& presets, FilmValues& values)
{
    CComBSTR bstrName, bstrTvFormat;
    KM_TRY(pProfile->GetProfileName(&bstrName));
    KM_TRY(pProfile->GetTvFormat(&bstrTvFormat));
    const std::wstring format = bstrTvFormat.Text();
    const auto found = std::ranges::find_if(presets.rows, [&](const FilmPreset& row) {
        return IsEqualString(bstrName, row.wszProfileName) &&
               (row.wszTvFormat ? format == row.wszTvFormat : format.empty() || format == L"PAL" || format == L"NTSC");
    });
    values.pPreset = found == presets.rows.end() ? nullptr : &*found;
    KM_TRY(pProfile->GetResolutionX(&values.width));
    KM_TRY(pProfile->GetResolutionY(&values.height));
    KM_TRY(pProfile->GetVideoBitrate(&values.videoBitrate));
    KM_TRY(pProfile->GetAudioBitrate(&values.audioBitrate));
    KM_TRY(pProfile->GetChannels(&values.channels));
    return pProfile->GetVideoFrameRate(&values.frameRate);
}

// The values are read before the setters run, so the fitted ones are worked out from what the
// profile first held. The setters then change the caller's profile one by one; a failure halfway
// leaves the earlier changes in place.
HRESULT AdaptRealtimeProfile(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfileRealTime* pProfile,
                             const FilmPresets& presets)
{
    CComPtr<IKMDSObjectMetaData> pMetaData;
    CComPtr<IKMCFPropertyHolder> pStream;
    FilmValues values;
    KM_TRY(ReadValues(pProfile, presets, values));
    KM_TRY(pObjectInfo->get_ObjectMetaData(&pMetaData));
    KM_TRY(FindPictureStream(pMetaData, &pStream));
    if (!values.pPreset)
        return S_OK;
    const FilmPreset& preset = *values.pPreset;
    const auto [sourceWidth, sourceHeight] = CKMCFPropertyAccessor(pStream).GetDimension(L"KMDS.MetaData.Resolution");
    // Width and height come from the same place, so that sides of two different pictures aren't
    // mixed. A profile of 640 by 0 with a 1280 by 720 source uses 1280 and 720, not 640 and 720.
    // Without a known source size the profile's own values are fitted.
    const bool takesSourceSize = (!values.width || !values.height) && sourceWidth && sourceHeight;
    KM_TRY(pProfile->SetResolutionX(preset.width.Fit(takesSourceSize ? sourceWidth : values.width)));
    KM_TRY(pProfile->SetResolutionY(preset.height.Fit(takesSourceSize ? sourceHeight : values.height)));
    KM_TRY(pProfile->SetVideoBitrate(preset.videoBitrate.Fit(values.videoBitrate)));
    KM_TRY(pProfile->SetAudioBitrate(preset.audioBitrate.Fit(values.audioBitrate)));
    KM_TRY(pProfile->SetAudioSampleRate(preset.sampleRate));
    KM_TRY(pProfile->SetChannels(2));
    // A preset rate of 0 leaves the profile's rate alone. With allowsLowerRates and a preset of
    // 30, a profile at 24 stays at 24, while 0 and 60 both become 30. Without the flag the 24
    // would be replaced too.
    const bool keepsRate = preset.frameRate == 0 ||
                           (presets.allowsLowerRates && values.frameRate != 0 && values.frameRate < preset.frameRate);
    return keepsRate ? S_OK : pProfile->SetVideoFrameRate(preset.frameRate);
}
} // namespace

// The extern declarations in the header give these external linkage, which constants at namespace
// scope wouldn't have otherwise. The flags let just the second set keep lower frame rates and an
// open channel count.
constexpr FilmPresets MpegRealtimePresets{MpegRows, false, false}, Mpeg4psRealtimePresets{Mpeg4psRows, true, true};

// Changes nothing and compares the values as they stand. Source and name are checked first, then
// the row and its limits: a PAL DVD profile with a video bitrate of 12,000,000 is refused, as its
// row ends at 10,000,000. Frame rate and sample rate aren't compared.
bool CKMTEncoderGraphFactoryPresetRealtime::CanCreateEncoderGraph(IKMTranscoderOptions* pOptions,
                                                                  IKMRTTObjectInfo* pObjectInfo,
                                                                  IKMTranscoderProfile* pProfile)
{
    FilmValues values;
    if (!CanValidateProfile(pOptions, pObjectInfo, pProfile) ||
        FAILED(ReadValues(CComQIPtr<IKMTranscoderProfileRealTime>(pProfile), m_presets, values)) || !values.pPreset)
        return false;
    const FilmPreset& preset = *values.pPreset;
    return (values.channels == 2 || (values.channels == 0 && m_presets.allowsOpenChannels)) &&
           preset.width.Holds(values.width) && preset.height.Holds(values.height) &&
           preset.videoBitrate.Holds(values.videoBitrate) && preset.audioBitrate.Holds(values.audioBitrate);
}

// The TV format plays no part here. A VCD name with NTSC_I therefore passes, ValidateProfile can
// then succeed without changing anything, and CanCreateEncoderGraph still says no because there is
// no row.
bool CKMTEncoderGraphFactoryPresetRealtime::CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo,
                                                               IKMTranscoderProfile* pProfile)
{
    const CObjectMediaType source = GetSourceMediaType(pObjectInfo);
    return (source.IsVideo() || source.IsImage()) && std::ranges::any_of(m_presets.rows, [&](const FilmPreset& row) {
               return HasRealtimeName(pProfile, {row.wszProfileName});
           });
}

HRESULT CKMTEncoderGraphFactoryPresetRealtime::ValidateProfile(IKMTranscoderOptions* pOptions,
                                                               IKMRTTObjectInfo* pObjectInfo,
                                                               IKMTranscoderProfile* pProfile)
{
    // Checked here, because AdaptRealtimeProfile uses both pointers without a test.
    if (!pObjectInfo || !pProfile)
        return E_POINTER;
    if (!CanValidateProfile(pOptions, pObjectInfo, pProfile))
        return E_FAIL;
    return AdaptRealtimeProfile(pObjectInfo, CComQIPtr<IKMTranscoderProfileRealTime>(pProfile), m_presets);
}
} // namespace GraphBuilders
