// The nine profile types with one audio stream. Bit rates are in bits per second, sample rates in Hz.
#include "Interfaces/KMTProfileValues.h"
#include "KMTTranscoder/ProfileSchema/AacFormats.h"
#include "KMTTranscoder/ProfileSchema/AudioFormats.h"
#include "KMTTranscoder/ProfileSchema/ProfileDefinitions.h"

#include <KMTProfileProperties.h>

#include <algorithm>

namespace KMTProfile
{
namespace
{
namespace Audio = KMTAudioProperty;

using KMTBitrateMode::Average;
using KMTBitrateMode::Constant;
using KMTBitrateMode::Variable;

// AacAuto is the value that KMTAudioEncoding calls plain Aac. These are references to the values
// there, not copies.
constexpr auto& AacAuto = KMTAudioEncoding::Aac;
constexpr auto& AacLc = KMTAudioEncoding::AacLowComplexity;
constexpr auto& AacHe = KMTAudioEncoding::AacHighEfficiency;
constexpr auto& AacPs = KMTAudioEncoding::AacParametricStereo;
constexpr auto& AacHd = KMTAudioEncoding::AacHighDefinition;
using KMTAudioEncoding::Mp3;
using KMTAudioEncoding::Mp3Pro;

// The common frame of all nine types: one audio stream, the type's own properties and the mixing
// properties.
ProfileDefinition MakeAudioDefinition(PropertyDescriptions properties)
{
    // merge keeps an entry that is already there, so a type can describe a mixing property in its
    // own way.
    properties.merge(GetMixingProperties());
    return {.defaultStreams = {StreamKind_Audio}, .descriptions = std::move(properties)};
}

// The bit rates of MPEG audio and Vorbis that lie within two limits; the smallest is the default.
ProfilePropertyRestriction MakeBitrateList(LONG minimum, LONG maximum)
{
    return MakeListFromSet(GetBitrateSteps(minimum, maximum));
}
ProfilePropertyRestriction MakeBitrateList(LONG defaultBitrate, LONG minimum, LONG maximum)
{
    ProfilePropertyRestriction list = MakeBitrateList(minimum, maximum);
    // Replaces the smallest value as the default. Nothing here checks that it lies within the
    // limits; the caller has to choose it so.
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
        {Audio::UpMixing, MakeList({KMTUpMixing::Default, KMTUpMixing::Plain, KMTUpMixing::Music, KMTUpMixing::Movie})},
        {Audio::DownMixing,
         MakeList({KMTDownMixing::Default, KMTDownMixing::Music, KMTDownMixing::MusicMaxx, KMTDownMixing::Movie,
                   KMTDownMixing::MovieMaxx, KMTDownMixing::Headphone, KMTDownMixing::HeadphoneMaxx,
                   KMTDownMixing::VirtualSpeaker, KMTDownMixing::VirtualSpeakerMaxx})},
        {Audio::AmpFactor, MakeRange(1.0, 0.0, 5.0, 0.001)},
    };
}

// ----------------------------------------------------------------------------------------------------- uncompressed
ProfileDefinition ProfileWave()
{
    // No rules are added, so every listed channel count goes with every sample rate and sample
    // size. The same holds for AIFF, FLAC, APE and AC-3.
    return MakeAudioDefinition({
        {Audio::Channels, MakeListFromSet(2, MonoAndStereo)},
        {Audio::SampleRate, MakeListFromSet(44100, WaveSampleRates)},
        {Audio::BitsPerSample, MakeListFromSet(16, WaveBitsPerSample)},
    });
}

ProfileDefinition ProfileAiff()
{
    return MakeAudioDefinition({
        {Audio::Channels, MakeListFromSet(2, MonoAndStereo)},
        {Audio::SampleRate, MakeListFromSet(44100, AiffSampleRates)},
        {Audio::BitsPerSample, MakeListFromSet(16, AiffBitsPerSample)},
    });
}

// --------------------------------------------------------------------------------------------------------- lossless
ProfileDefinition ProfileFlac()
{
    return MakeAudioDefinition({
        {Audio::Channels, MakeListFromSet(2, MonoAndStereo)},
        {Audio::BitsPerSample, MakeList({16, 8, 24})},
        {Audio::SampleRate, MakeListFromSet(44100, FlacSampleRates)},
        {Audio::CompressionLevel, MakeQualityRange(0.4)},
    });
}

ProfileDefinition ProfileApe()
{
    // Built from FLAC, so a change to ProfileFlac shows up here as well. Only the amplification,
    // which MakeAudioDefinition merged in, is taken out again; the up and down mixing stay.
    ProfileDefinition ape = ProfileFlac();
    ape.descriptions.erase(Audio::AmpFactor);
    return ape;
}

// ------------------------------------------------------------------------------------------------------------ lossy
ProfileDefinition ProfileAc3()
{
    // No bit rate is described for this type, only the format of the samples.
    return MakeAudioDefinition({
        {Audio::Channels, MakeListFromSet(2, Ac3Channels)},
        {Audio::SampleRate, MakeListFromSet(48000, Ac3SampleRates)},
        {Audio::BitsPerSample, MakeListFromSet(16, Ac3BitsPerSample)},
    });
}

ProfileDefinition ProfileMp3()
{
    // The descriptions give the widest choice of each property on its own. The rules added below
    // say which of these values go together.
    ProfileDefinition mp3 = MakeAudioDefinition({
        {Audio::BitrateMode, MakeList({Constant, Variable})},
        {Audio::Encoding, MakeList({Mp3, Mp3Pro})},
        {Audio::Channels, MakeListFromSet(2, MonoAndStereo)},
        {Audio::BitsPerSample, MakeList({16})},
        {Audio::SampleRate, MakeListFromSet(48000, Mp3SampleRates)},
        {Audio::Bitrate, MakeBitrateList(128000, 8000, 320000)},
        {Audio::Quality, MakeQualityRange()},
        {Audio::VbrQuality, MakeQualityRange()},
    });

    // A variable bit rate goes with three sample rates only, for both encodings, and leaves no bit
    // rate to choose.
    AddRule(mp3.rules, {{Audio::BitrateMode, MakeList({Variable})},
                        {Audio::Encoding, MakeList({Mp3, Mp3Pro})},
                        {Audio::Channels, MakeListFromSet(2, MonoAndStereo)},
                        {Audio::SampleRate, MakeList({32000, 44100, 48000})},
                        {Audio::Bitrate, MakeEmptyList()}});
    // Kept apart from the rule above, as the quality depends on the mode alone. Its counterpart
    // for a constant bit rate comes last.
    AddRule(mp3.rules, {{Audio::BitrateMode, MakeList({Variable})}, {Audio::VbrQuality, MakeQualityRange()}});
    // Adds one rule for each row of a table. A row has one channel count and one sample rate, and
    // its two limits become the list of the bit rates between them, the smallest being the
    // default.
    const auto addConstantRules = [&mp3](const wchar_t* encoding, std::span<const BitrateLimits> formats) {
        for (const BitrateLimits& format : formats)
            AddRule(mp3.rules, {{Audio::BitrateMode, MakeList({Constant})},
                                {Audio::Encoding, MakeList({encoding})},
                                {Audio::Channels, MakeList({format.channels})},
                                {Audio::SampleRate, MakeList({format.sampleRate})},
                                {Audio::Bitrate, MakeBitrateList(format.minimumBitrate, format.maximumBitrate)}});
    };
    // The two encodings have tables of their own, so the same channels and sample rate can have
    // different bit rates in each.
    addConstantRules(Mp3Pro, Mp3ProBitrateRangeTable);
    addConstantRules(Mp3, Mp3BitrateRangeTable);
    // With a constant bit rate this quality has no effect to choose, so its range shrinks to the
    // single value 0.
    AddRule(mp3.rules,
            {{Audio::BitrateMode, MakeList({Constant})}, {Audio::VbrQuality, MakeRange(0.0, 0.0, 0.0, 0.0)}});
    return mp3;
}

namespace
{
// A variable bit rate goes with all channels and sample rates and leaves no bit rate to choose.
void AddBitrateRules(ProfileDefinition& definition, std::span<const BitrateLimits> formats)
{
    // Constant and average share the limits of a row, so one rule serves both modes.
    for (const BitrateLimits& format : formats)
        AddRule(definition.rules, {{Audio::BitrateMode, MakeList({Constant, Average})},
                                   {Audio::Channels, MakeList({format.channels})},
                                   {Audio::SampleRate, MakeList({format.sampleRate})},
                                   {Audio::Bitrate, MakeBitrateList(format.minimumBitrate, format.maximumBitrate)}});
    // Channels and sample rates are copied from the descriptions, which must therefore be filled
    // in before this is called; at throws if one is missing.
    AddRule(definition.rules, {{Audio::BitrateMode, MakeList({Variable})},
                               {Audio::Channels, definition.descriptions.at(Audio::Channels)},
                               {Audio::SampleRate, definition.descriptions.at(Audio::SampleRate)},
                               {Audio::Bitrate, MakeEmptyList()}});
}
} // namespace

ProfileDefinition ProfileMp3HD()
{
    // The bit rates run from 40000 to 320000 and so take in the limits of all rows below.
    ProfileDefinition mp3hd = MakeAudioDefinition({
        {Audio::BitrateMode, MakeList({Constant, Average, Variable})},
        {Audio::Channels, MakeListFromSet(2, MonoAndStereo)},
        {Audio::BitsPerSample, MakeList({16})},
        {Audio::SampleRate, MakeList({48000, 32000, 44100})},
        {Audio::Bitrate, MakeBitrateList(128000, 40000, 320000)},
        {Audio::VbrQuality, MakeQualityRange()},
    });

    // Channels, sample rate, lowest and highest bit rate: stereo at 48000 Hz begins at 112000,
    // mono at 32000 Hz at 40000. The sample rates are the three listed above; a new one needs a
    // row for each channel count.
    static constexpr BitrateLimits formats[] = {
        {1, 32000, 40000, 320000}, {1, 44100, 56000, 320000}, {1, 48000, 56000, 320000},
        {2, 32000, 80000, 320000}, {2, 44100, 96000, 320000}, {2, 48000, 112000, 320000},
    };
    // Six rows give six rules, and one more follows for the variable bit rate.
    AddBitrateRules(mp3hd, formats);
    // The quality belongs to the variable bit rate. In the other two modes it is held at 0, and
    // the next rule opens the full range again.
    AddRule(mp3hd.rules,
            {{Audio::BitrateMode, MakeList({Constant, Average})}, {Audio::VbrQuality, MakeRange(0.0, 0.0, 0.0, 0.0)}});
    AddRule(mp3hd.rules, {{Audio::BitrateMode, MakeList({Variable})}, {Audio::VbrQuality, MakeQualityRange()}});
    return mp3hd;
}

ProfileDefinition ProfileOgg()
{
    // The quality starts at 0.5, not at 0.0 as with the other types, and no rule ties it to the
    // bit-rate mode.
    ProfileDefinition ogg = MakeAudioDefinition({
        {Audio::BitrateMode, MakeList({Constant, Average, Variable})},
        {Audio::Channels, MakeListFromSet(2, VorbisChannels)},
        {Audio::BitsPerSample, MakeList({16, 8, 24, 32})},
        {Audio::SampleRate, MakeListFromSet(44100, VorbisSampleRates)},
        {Audio::Bitrate, MakeBitrateList(128000, 16000, 768000)},
        {Audio::Quality, MakeRange(1.0, 0.5, 1.0, 0.001)},
    });

    AddBitrateRules(ogg, VorbisBitrateRangeTable);
    return ogg;
}

ProfileDefinition ProfileAac()
{
    // The bit-rate range spans the lowest minimum and the highest maximum of AacFormats. The rules
    // narrow it down to the limits of a single row.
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
    // Used with all modes or a part of them, whereas two passes always come with the average mode.
    // That is why the rules below are mostly added in pairs.
    const RuleEntry onePass = {Audio::EncodingPass, MakeList({1})};

    // These four rules settle the bits per sample for each number of passes, independently of
    // channels and sample rate. High definition is kept apart because it doesn't take 32 bits.
    for (const bool hd : {false, true})
    {
        const RuleEntry encoding = {Audio::Encoding, hd ? MakeList({AacHd}) : MakeList({AacAuto, AacLc, AacHe, AacPs})};
        const RuleEntry bits = {Audio::BitsPerSample, hd ? MakeList({16, 8, 24}) : MakeList({16, 8, 24, 32})};
        AddRule(aac.rules, {twoPasses[0], twoPasses[1], encoding, bits});
        AddRule(aac.rules, {onePass, {Audio::BitrateMode, MakeList({Constant, Average, Variable})}, encoding, bits});
    }

    // Two rules for each row, with the same limits: one for two passes, one for a single pass. The
    // variable mode is missing from both and is dealt with after the loop.
    for (const AacFormat& format : AacFormats)
    {
        // An LC row also stands for automatic and high definition, just as FindFormat looks these
        // two up as LC.
        const RuleEntry encoding = {Audio::Encoding, format.format == KaAudioEnc_AAC_HE ? MakeList({AacHe})
                                                     : format.format == KaAudioEnc_AAC_PS
                                                         ? MakeList({AacPs})
                                                         : MakeList({AacAuto, AacLc, AacHd})};
        const RuleEntry channels = {Audio::Channels, MakeList({format.channels})};
        const RuleEntry sampleRate = {Audio::SampleRate, MakeList({format.sampleRate})};
        // The default is 128000 or, if the row doesn't reach that, its maximum: 128000 for LC
        // stereo at 44100 Hz, but 69000 for HE mono at 48000 Hz. As no row has a minimum above
        // 105000, the default can't fall below the range.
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
    // The sample rates of the HE and PS rows in AacFormats, which have to be kept the same by
    // hand.
    const ProfilePropertyRestriction lowSampleRates = MakeList({16000, 22050, 24000, 32000, 44100, 48000});
    // The encodings are grouped by what they allow: the LC group takes everything, HE just the six
    // lower rates, and PS these rates with two channels.
    const struct
    {
        ProfilePropertyRestriction encoding, channels, sampleRate;
    } variable[] = {
        {MakeList({AacAuto, AacLc, AacHd}), allChannels, allSampleRates},
        {MakeList({AacHe}), allChannels, lowSampleRates},
        {MakeList({AacPs}), MakeList({2}), lowSampleRates},
    };
    // One rule for each group, with a single pass only. The bit rate is a range for AAC, so a
    // range from 0 to 0 takes the place of the empty list that the other types use here.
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
