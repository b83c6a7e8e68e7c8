// What encoders get for the value names of profiles, and what the AAC encoder takes.
#include "KMTTranscoder/ProfileSchema/AacCapabilities.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/Dictionary.h"

#include <gtest/gtest.h>

using Dictionary::CKMTDictionary;

// No lookup here fails or throws. A name the dictionary doesn't know yields a fixed value that
// differs from type to type, so a misspelled name in a profile silently selects that value.
TEST(Dictionary, AnswersForUnknownNames)
{
    EXPECT_EQ(CKMTDictionary<KoEncBitrateMode>::Lookup(L"BitrateMode.Variable"), KoEncBitrate_Variable);
    // Case matters: the name that gives Variable in the line above is unknown in lower case and
    // falls back to Average.
    EXPECT_EQ(CKMTDictionary<KoEncBitrateMode>::Lookup(L"bitratemode.variable"), KoEncBitrate_Average);
    EXPECT_EQ(CKMTDictionary<KaAudioEncFormat>::Lookup(L"he"), KaAudioEnc_AAC_HE);
    EXPECT_EQ(CKMTDictionary<KaAudioEncFormat>::Lookup(nullptr), KaAudioEnc_AAC_Auto);
    EXPECT_EQ(CKMTDictionary<GraphBuilders::WmEncodingBitrateMode>::Lookup(L"?"), GraphBuilders::cbr);
    // Names aren't trimmed, so the trailing space alone makes this one unknown.
    EXPECT_EQ(CKMTDictionary<KaDeinterlaceMethod>::Lookup(L"Weave "), KaDeinterlace_Blend);
    EXPECT_EQ(CKMTDictionary<KaResizeMethod>::Lookup(L"SuperResolution"), KaResize_Bicubic);
    EXPECT_EQ(CKMTDictionary<KaFramePlacement>::Lookup(L"?"), KaPlacement_Letterbox);
    EXPECT_EQ(CKMTDictionary<KaFramerateConversionMethod>::Lookup(L"?"), KaFramerate_Interpolate);
    EXPECT_EQ(CKMTDictionary<KDxStreamTypes>::Lookup(L"?"), KDX_TYPE_BD_CSESF);
    EXPECT_EQ(CKMTDictionary<KDxStreamFormats>::Lookup(L"?"), KDX_FORMAT_PAL);
    EXPECT_EQ(CKMTDictionary<KDxAspectRatio>::Lookup(L"?"), KDX_ASPECT_RATIO_16_9);
    EXPECT_EQ(CKMTDictionary<KDxCodingComplexity>::Lookup(L"?"), KDX_COMPLEXITY_HIGH);
    EXPECT_EQ(CKMTDictionary<KDxAudioCodingTypes>::Lookup(L"?"), KDX_AC3_AUDIO);
    EXPECT_EQ(CKMTDictionary<GUID>::Lookup(L"S2"), "{0000000A-0000-0010-8000-00AA00389B71}"_guid);
    EXPECT_EQ(CKMTDictionary<GUID>::Lookup(L"S1"), GUID_NULL);
}

TEST(AacCapabilities, LimitBitrates)
{
    // With vbr the channels and the sample rate play no part: 9 channels at 1 Hz still give 96000
    // for both limits. In the other modes they do. For lc, cbr and 6 channels, going from 96000 to
    // 44100 Hz lowers the minimum from 79000 to 36000.
    const struct
    {
        const wchar_t *encoding, *mode;
        LONG channels, sampleRate, minimum, maximum;
    } cases[] = {
        {L"lc", L"cbr", 2, 44100, 16000, 400000},
        {L"lc", L"vbr", 9, 1, 96000, 96000},
        {L"Encoding.Audio.Aac.HighDefinition", L"cbr", 6, 44100, 36000, 448000},
        {L"lc", L"cbr", 6, 96000, 79000, 448000},
        {L"auto", L"BitrateMode.Average", 6, 16000, 36000, 418000},
        {L"he", L"abr", 6, 16000, 36000, 139000},
        {L"lc", L"cbr", 8, 32000, 48000, 448000},
        {L"lc", L"abr", 8, 32000, 35000, 448000},
        {L"he", L"cbr", 2, 96000, -1, -1},
    };
    for (const auto& [encoding, mode, channels, sampleRate, minimum, maximum] : cases)
    {
        // Both start at -1, the pair expected for HE at 96000 Hz, where there is no range to
        // report.
        LONG low = -1, high = -1;
        GetAacBitrateRange(encoding, mode, channels, sampleRate, &low, &high);
        EXPECT_EQ(std::pair(low, high), std::pair(minimum, maximum)) << channels << " channels, " << sampleRate;
    }
}

TEST(AacCapabilities, LimitQualitiesAndFormats)
{
    const struct
    {
        const wchar_t *encoding, *mode;
        LONG channels, sampleRate;
        // Only the minimum varies by row. The maximum is compared with 1.0 throughout, even for HE
        // at 96000 Hz, where the minimum stays at -1.0. With cbr both ends are 1.0, which leaves
        // no choice of quality.
        double minimum;
    } cases[] = {
        {L"auto", L"vbr", 2, 44100, 0.0}, {L"lc", L"vbr", 1, 8000, 0.42},  {L"lc", L"cbr", 1, 8000, 1.0},
        {L"he", L"vbr", 8, 16000, 0.152}, {L"he", L"vbr", 2, 96000, -1.0},
    };
    for (const auto& [encoding, mode, channels, sampleRate, minimum] : cases)
    {
        double low = -1.0, high = -1.0;
        GetAacVbrQualityRange(encoding, mode, channels, sampleRate, &low, &high);
        EXPECT_EQ(std::pair(low, high), std::pair(minimum, 1.0)) << channels << " channels, " << sampleRate;
    }

    std::vector<LONG> channels, sampleRates;
    GetAacChannelChoices(channels, L"Encoding.Audio.Aac.ParametricStereo");
    GetAacSampleRateChoices(sampleRates, L"he");
    EXPECT_EQ(channels, std::vector<LONG>{2});
    EXPECT_EQ(sampleRates, (std::vector<LONG>{16000, 22050, 24000, 32000, 44100, 48000}));
    // Emptied so that the six rates of the HE call can't be counted among the 12 expected next.
    sampleRates.clear();
    GetAacSampleRateChoices(sampleRates, L"Encoding.Audio.Aac.HighDefinition");
    EXPECT_EQ(sampleRates.size(), 12u);
}
