// The nine profile types with one audio stream. Bit rates are in bits per second, sample rates in Hz.
#include "KMTTranscoder/ProfileSchema/AacFormats.h"
#include "KMTTranscoder/ProfileSchema/ProfileDefinitions.h"

#include <KMTProfileProperties.h>

#include <algorithm>
#include <iterator>

namespace KMTProfile
{
namespace
{
namespace Audio = KMTAudioProperty;

constexpr wchar_t Average[] = L"BitrateMode.Average";
constexpr wchar_t Constant[] = L"BitrateMode.Constant";
constexpr wchar_t Variable[] = L"BitrateMode.Variable";

constexpr wchar_t AacAuto[] = L"Encoding.Audio.Aac";
constexpr wchar_t AacLc[] = L"Encoding.Audio.Aac.LowComplexity";
constexpr wchar_t AacHe[] = L"Encoding.Audio.Aac.HighEfficiency";
constexpr wchar_t AacPs[] = L"Encoding.Audio.Aac.ParametricStereo";
constexpr wchar_t AacHd[] = L"Encoding.Audio.Aac.HighDefinition";
constexpr wchar_t Mp3[] = L"Encoding.Audio.Mp3";
constexpr wchar_t Mp3Pro[] = L"Encoding.Audio.Mp3.Pro";

ProfileDefinition MakeAudioDefinition(PropertyDescriptions properties)
{
    properties.merge(GetMixingProperties());
    return {.defaultStreams = {StreamKind_Audio}, .descriptions = std::move(properties)};
}

// The bit rates of MPEG audio and Vorbis that lie within two limits; the smallest is the default.
ProfilePropertyRestriction MakeBitrateList(LONG minimum, LONG maximum)
{
    static constexpr LONG bitrates[] = {8000,   16000,  24000,  32000,  40000,  48000,  56000,
                                        64000,  80000,  96000,  112000, 128000, 160000, 192000,
                                        224000, 256000, 320000, 448000, 512000, 640000, 768000};
    std::set<LONG> chosen;
    std::ranges::copy_if(bitrates, std::inserter(chosen, chosen.end()),
                         [=](LONG bitrate) { return minimum <= bitrate && bitrate <= maximum; });
    return MakeListFromSet(chosen);
}
ProfilePropertyRestriction MakeBitrateList(LONG defaultBitrate, LONG minimum, LONG maximum)
{
    ProfilePropertyRestriction list = MakeBitrateList(minimum, maximum);
    list.defaultValue = defaultBitrate;
    return list;
}

ProfilePropertyRestriction MakeQualityRange(double defaultQuality = 1.0)
{
    return MakeRange(defaultQuality, 0.0, 1.0, 0.001);
}
} // namespace

PropertyDescriptions GetMixingProperties()
{
    return {
        {Audio::UpMixing, MakeList({L"UpMixing.Default", L"UpMixing.Plain", L"UpMixing.Music", L"UpMixing.Movie"})},
        {Audio::DownMixing,
         MakeList({L"DownMixing.Default", L"DownMixing.Music", L"DownMixing.MusicMaxx", L"DownMixing.Movie",
                   L"DownMixing.MovieMaxx", L"DownMixing.Headphone", L"DownMixing.HeadphoneMaxx",
                   L"DownMixing.VirtualSpeaker", L"DownMixing.VirtualSpeakerMaxx"})},
        {Audio::AmpFactor, MakeRange(1.0, 0.0, 5.0, 0.001)},
    };
}

// ----------------------------------------------------------------------------------------------------- uncompressed
ProfileDefinition ProfileWave()
{
    return MakeAudioDefinition({
        {Audio::Channels, MakeList({2, 1})},
        {Audio::SampleRate, MakeList({44100, 8000, 11025, 22050})},
        {Audio::BitsPerSample, MakeList({16, 8})},
    });
}

ProfileDefinition ProfileAiff()
{
    return MakeAudioDefinition({
        {Audio::Channels, MakeList({2, 1})},
        {Audio::SampleRate, MakeList({44100, 48000})},
        {Audio::BitsPerSample, MakeList({16})},
    });
}

// --------------------------------------------------------------------------------------------------------- lossless
ProfileDefinition ProfileFlac()
{
    return MakeAudioDefinition({
        {Audio::Channels, MakeList({2, 1})},
        {Audio::BitsPerSample, MakeList({16, 8, 24})},
        {Audio::SampleRate, MakeList({44100, 8000, 11025, 22050, 24000, 32000, 48000, 64000, 88200, 96000})},
        {Audio::CompressionLevel, MakeQualityRange(0.4)},
    });
}

ProfileDefinition ProfileApe()
{
    ProfileDefinition ape = ProfileFlac();
    ape.descriptions.erase(Audio::AmpFactor);
    return ape;
}

// ------------------------------------------------------------------------------------------------------------ lossy
ProfileDefinition ProfileAc3()
{
    return MakeAudioDefinition({
        {Audio::Channels, MakeList({2, 1, 5})},
        {Audio::SampleRate, MakeList({48000})},
        {Audio::BitsPerSample, MakeList({16, 8, 24, 32})},
    });
}

ProfileDefinition ProfileMp3()
{
    ProfileDefinition mp3 = MakeAudioDefinition({
        {Audio::BitrateMode, MakeList({Constant, Variable})},
        {Audio::Encoding, MakeList({Mp3, Mp3Pro})},
        {Audio::Channels, MakeList({2, 1})},
        {Audio::BitsPerSample, MakeList({16})},
        {Audio::SampleRate, MakeList({48000, 8000, 11025, 12000, 16000, 22050, 24000, 32000, 44100})},
        {Audio::Bitrate, MakeBitrateList(128000, 8000, 320000)},
        {Audio::Quality, MakeQualityRange()},
        {Audio::VbrQuality, MakeQualityRange()},
    });

    static constexpr struct
    {
        const wchar_t* encoding;
        LONG channels, sampleRate, minimumBitrate, maximumBitrate;
    } formats[] = {
        {Mp3Pro, 1, 32000, 24000, 56000}, {Mp3Pro, 1, 44100, 32000, 56000}, {Mp3Pro, 1, 48000, 32000, 56000},
        {Mp3Pro, 2, 32000, 24000, 96000}, {Mp3Pro, 2, 44100, 32000, 96000}, {Mp3Pro, 2, 48000, 32000, 96000},
        {Mp3, 1, 8000, 8000, 8000},       {Mp3, 1, 11025, 8000, 16000},     {Mp3, 1, 12000, 16000, 16000},
        {Mp3, 1, 16000, 16000, 32000},    {Mp3, 1, 22050, 24000, 48000},    {Mp3, 1, 24000, 24000, 48000},
        {Mp3, 1, 32000, 48000, 320000},   {Mp3, 1, 44100, 56000, 320000},   {Mp3, 1, 48000, 64000, 320000},
        {Mp3, 2, 16000, 48000, 56000},    {Mp3, 2, 22050, 48000, 80000},    {Mp3, 2, 24000, 48000, 80000},
        {Mp3, 2, 32000, 80000, 320000},   {Mp3, 2, 44100, 96000, 320000},   {Mp3, 2, 48000, 112000, 320000},
    };
    AddRule(mp3.rules, {{Audio::BitrateMode, MakeList({Variable})},
                        {Audio::Encoding, MakeList({Mp3, Mp3Pro})},
                        {Audio::Channels, MakeList({2, 1})},
                        {Audio::SampleRate, MakeList({32000, 44100, 48000})},
                        {Audio::Bitrate, MakeEmptyList()}});
    AddRule(mp3.rules, {{Audio::BitrateMode, MakeList({Variable})}, {Audio::VbrQuality, MakeQualityRange()}});
    for (const auto& format : formats)
        AddRule(mp3.rules, {{Audio::BitrateMode, MakeList({Constant})},
                            {Audio::Encoding, MakeList({format.encoding})},
                            {Audio::Channels, MakeList({format.channels})},
                            {Audio::SampleRate, MakeList({format.sampleRate})},
                            {Audio::Bitrate, MakeBitrateList(format.minimumBitrate, format.maximumBitrate)}});
    AddRule(mp3.rules,
            {{Audio::BitrateMode, MakeList({Constant})}, {Audio::VbrQuality, MakeRange(0.0, 0.0, 0.0, 0.0)}});
    return mp3;
}

namespace
{
// What an encoder accepts with a constant or average bit rate.
struct BitrateLimits
{
    LONG channels, sampleRate, minimumBitrate, maximumBitrate;
};

// A variable bit rate goes with all channels and sample rates and leaves no bit rate to choose.
void AddBitrateRules(ProfileDefinition& definition, std::span<const BitrateLimits> formats)
{
    for (const BitrateLimits& format : formats)
        AddRule(definition.rules, {{Audio::BitrateMode, MakeList({Constant, Average})},
                                   {Audio::Channels, MakeList({format.channels})},
                                   {Audio::SampleRate, MakeList({format.sampleRate})},
                                   {Audio::Bitrate, MakeBitrateList(format.minimumBitrate, format.maximumBitrate)}});
    AddRule(definition.rules, {{Audio::BitrateMode, MakeList({Variable})},
                               {Audio::Channels, definition.descriptions.at(Audio::Channels)},
                               {Audio::SampleRate, definition.descriptions.at(Audio::SampleRate)},
                               {Audio::Bitrate, MakeEmptyList()}});
}
} // namespace

ProfileDefinition ProfileMp3HD()
{
    ProfileDefinition mp3hd = MakeAudioDefinition({
        {Audio::BitrateMode, MakeList({Constant, Average, Variable})},
        {Audio::Channels, MakeList({2, 1})},
        {Audio::BitsPerSample, MakeList({16})},
        {Audio::SampleRate, MakeList({48000, 32000, 44100})},
        {Audio::Bitrate, MakeBitrateList(128000, 40000, 320000)},
        {Audio::VbrQuality, MakeQualityRange()},
    });

    static constexpr BitrateLimits formats[] = {
        {1, 32000, 40000, 320000}, {1, 44100, 56000, 320000}, {1, 48000, 56000, 320000},
        {2, 32000, 80000, 320000}, {2, 44100, 96000, 320000}, {2, 48000, 112000, 320000},
    };
    AddBitrateRules(mp3hd, formats);
    AddRule(mp3hd.rules,
            {{Audio::BitrateMode, MakeList({Constant, Average})}, {Audio::VbrQuality, MakeRange(0.0, 0.0, 0.0, 0.0)}});
    AddRule(mp3hd.rules, {{Audio::BitrateMode, MakeList({Variable})}, {Audio::VbrQuality, MakeQualityRange()}});
    return mp3hd;
}

ProfileDefinition ProfileOgg()
{
    ProfileDefinition ogg = MakeAudioDefinition({
        {Audio::BitrateMode, MakeList({Constant, Average, Variable})},
        {Audio::Channels, MakeList({2, 1, 3, 4, 5, 6})},
        {Audio::BitsPerSample, MakeList({16, 8, 24, 32})},
        {Audio::SampleRate, MakeList({44100, 8000, 11025, 12000, 16000, 22050, 24000, 32000, 48000})},
        {Audio::Bitrate, MakeBitrateList(128000, 16000, 768000)},
        {Audio::Quality, MakeRange(1.0, 0.5, 1.0, 0.001)},
    });

    static constexpr BitrateLimits formats[] = {
        {1, 48000, 32000, 224000},  {1, 44100, 32000, 224000},  {1, 32000, 32000, 160000},  {1, 24000, 16000, 80000},
        {1, 22050, 16000, 80000},   {1, 16000, 16000, 96000},   {1, 12000, 16000, 48000},   {1, 11025, 16000, 48000},
        {1, 8000, 16000, 40000},    {2, 48000, 48000, 448000},  {2, 44100, 48000, 448000},  {2, 32000, 40000, 320000},
        {2, 24000, 32000, 160000},  {2, 22050, 32000, 160000},  {2, 16000, 24000, 192000},  {2, 12000, 16000, 96000},
        {2, 11025, 16000, 96000},   {2, 8000, 16000, 80000},    {3, 48000, 96000, 640000},  {3, 44100, 96000, 640000},
        {3, 32000, 96000, 512000},  {3, 24000, 48000, 256000},  {3, 22050, 48000, 256000},  {3, 16000, 48000, 256000},
        {3, 12000, 40000, 128000},  {3, 11025, 40000, 128000},  {3, 8000, 24000, 112000},   {4, 48000, 128000, 768000},
        {4, 44100, 128000, 768000}, {4, 32000, 128000, 640000}, {4, 24000, 64000, 320000},  {4, 22050, 64000, 320000},
        {4, 16000, 64000, 320000},  {4, 12000, 48000, 192000},  {4, 11025, 48000, 192000},  {4, 8000, 32000, 160000},
        {5, 48000, 160000, 768000}, {5, 44100, 160000, 768000}, {5, 32000, 160000, 768000}, {5, 24000, 80000, 448000},
        {5, 22050, 80000, 448000},  {5, 16000, 80000, 448000},  {5, 12000, 64000, 224000},  {5, 11025, 64000, 224000},
        {5, 8000, 40000, 192000},   {6, 48000, 192000, 768000}, {6, 44100, 192000, 768000}, {6, 32000, 192000, 768000},
        {6, 24000, 96000, 512000},  {6, 22050, 96000, 512000},  {6, 16000, 96000, 512000},  {6, 12000, 80000, 256000},
        {6, 11025, 80000, 256000},  {6, 8000, 48000, 224000},
    };
    AddBitrateRules(ogg, formats);
    return ogg;
}

ProfileDefinition ProfileAac()
{
    ProfileDefinition aac = MakeAudioDefinition({
        {Audio::BitrateMode, MakeList({Variable, Average, Constant})},
        {Audio::Encoding, MakeList({AacLc, AacAuto, AacHe, AacPs, AacHd})},
        {Audio::EncodingPass, MakeList({1, 2})},
        {Audio::Channels, MakeList({2, 1, 6, 8})},
        {Audio::BitsPerSample, MakeList({16, 8, 24, 32})},
        {Audio::Bitrate, MakeRange(128000, 16000, 448000, 1000)},
        {Audio::SampleRate,
         MakeList({48000, 8000, 11025, 12000, 16000, 22050, 24000, 32000, 44100, 64000, 88200, 96000})},
        {Audio::Quality, MakeQualityRange()},
    });

    // Two passes go with an average bit rate only.
    const RuleEntry twoPasses[] = {{Audio::EncodingPass, MakeList({2})}, {Audio::BitrateMode, MakeList({Average})}};
    const RuleEntry onePass = {Audio::EncodingPass, MakeList({1})};

    for (const bool hd : {false, true})
    {
        const RuleEntry encoding = {Audio::Encoding, hd ? MakeList({AacHd}) : MakeList({AacAuto, AacLc, AacHe, AacPs})};
        const RuleEntry bits = {Audio::BitsPerSample, hd ? MakeList({16, 8, 24}) : MakeList({16, 8, 24, 32})};
        AddRule(aac.rules, {twoPasses[0], twoPasses[1], encoding, bits});
        AddRule(aac.rules, {onePass, {Audio::BitrateMode, MakeList({Constant, Average, Variable})}, encoding, bits});
    }

    for (const AacFormat& format : AacFormats)
    {
        const RuleEntry encoding = {Audio::Encoding, format.format == KaAudioEnc_AAC_HE ? MakeList({AacHe})
                                                     : format.format == KaAudioEnc_AAC_PS
                                                         ? MakeList({AacPs})
                                                         : MakeList({AacAuto, AacLc, AacHd})};
        const RuleEntry channels = {Audio::Channels, MakeList({format.channels})};
        const RuleEntry sampleRate = {Audio::SampleRate, MakeList({format.sampleRate})};
        const RuleEntry bitrate = {Audio::Bitrate, MakeRange(std::min(128000, format.maximumBitrate),
                                                             format.minimumBitrate, format.maximumBitrate, 1000)};
        AddRule(aac.rules, {twoPasses[0], twoPasses[1], encoding, channels, sampleRate, bitrate});
        AddRule(
            aac.rules,
            {onePass, {Audio::BitrateMode, MakeList({Constant, Average})}, encoding, channels, sampleRate, bitrate});
    }

    // A variable bit rate leaves none to choose.
    const ProfilePropertyRestriction allChannels = aac.descriptions.at(Audio::Channels);
    const ProfilePropertyRestriction allSampleRates = aac.descriptions.at(Audio::SampleRate);
    const ProfilePropertyRestriction lowSampleRates = MakeList({16000, 22050, 24000, 32000, 44100, 48000});
    const struct
    {
        ProfilePropertyRestriction encoding, channels, sampleRate;
    } variable[] = {
        {MakeList({AacAuto, AacLc, AacHd}), allChannels, allSampleRates},
        {MakeList({AacHe}), allChannels, lowSampleRates},
        {MakeList({AacPs}), MakeList({2}), lowSampleRates},
    };
    for (const auto& format : variable)
        AddRule(aac.rules, {onePass,
                            {Audio::BitrateMode, MakeList({Variable})},
                            {Audio::Encoding, format.encoding},
                            {Audio::Channels, format.channels},
                            {Audio::SampleRate, format.sampleRate},
                            {Audio::Bitrate, MakeRange(0, 0, 0, 0)}});
    return aac;
}
} // namespace KMTProfile
