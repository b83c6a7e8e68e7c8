// What the realtime names of MPEG films allow, by TV format, and how a profile is made to fit.
#pragma once

#include "KMTTranscoder/GraphBuilders/Encode/RealtimeEncoding.h"

#include <span>

namespace GraphBuilders
{
struct FilmPreset
{
    const wchar_t* wszProfileName;
    const wchar_t* wszTvFormat; // null: none, PAL and NTSC alike
    Limits width, height, videoBitrate, audioBitrate;
    double frameRate; // 0: the profile's
    LONG sampleRate;
};
struct FilmPresets
{
    std::span<const FilmPreset> rows;
    bool allowsLowerRates;   // of pictures
    bool allowsOpenChannels; // 0 beside 2
};
extern const FilmPresets MpegRealtimePresets, Mpeg4psRealtimePresets;

// Takes sources of pictures, with the names that its presets have.
class CKMTEncoderGraphFactoryPresetRealtime : public IKMTEncoderGraphFactoryRealtime
{
public:
    explicit CKMTEncoderGraphFactoryPresetRealtime(const FilmPresets& presets) : m_presets(presets) {}

    bool CanCreateEncoderGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                               IKMTranscoderProfile* pProfile) override;
    bool CanValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            IKMTranscoderProfile* pProfile) override;
    // A TV format that the name doesn't have leaves the profile as it is.
    HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            IKMTranscoderProfile* pProfile) override;

private:
    const FilmPresets& m_presets;
};
} // namespace GraphBuilders
