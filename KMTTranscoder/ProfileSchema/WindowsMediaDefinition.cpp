// Windows Media video and audio, as far as codecs are installed.
#include "Interfaces/KMTProfileValues.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KMTWindowsMedia.h"
#include "KMTTranscoder/ProfileSchema/ProfileDefinitions.h"

#include <KMTProfileProperties.h>

namespace KMTProfile
{
namespace
{
namespace General = KMTGeneralProperty;
namespace Video = KMTVideoProperty;
namespace Audio = KMTAudioProperty;
using namespace KMTWindowsMedia;

using KMTBitrateMode::Constant;
using KMTBitrateMode::Constant2Pass;
using KMTBitrateMode::Variable;
using KMTBitrateMode::VariableConstrained;
using KMTBitrateMode::VariableUnconstrained;

// Translates the codec's view, a number of passes and a VBR flag, into the modes of the profile.
// One pass with VBR gives Variable, two passes with VBR give both the constrained and the
// unconstrained mode, and any count other than 1 is treated like two.
ProfilePropertyRestriction GetWmAudioBitrateModes(DWORD passes, bool vbr)
{
    if (passes == 1)
        return vbr ? MakeList({Variable}) : MakeList({Constant});
    return vbr ? MakeList({VariableConstrained, VariableUnconstrained}) : MakeList({Constant2Pass});
}

// The values of all formats of a codec, each with what goes with it.
void AddAudioRules(RuleList& rules, REFGUID codec, DWORD passes, bool vbr, const Rule& start)
{
    // Each level asks just for values that exist together with those chosen outside it, so the
    // loops reach real formats instead of every product of the four lists. The order of the loops
    // is also the order of entries in the rule, where a property depends on those to its left.
    std::set<DWORD> channelCounts;
    CollectAudioChannels(codec, passes, vbr, channelCounts);
    for (const DWORD channels : channelCounts)
    {
        std::set<DWORD> bitDepths;
        CollectAudioBitsPerSample(codec, passes, vbr, channels, bitDepths);
        for (const DWORD bits : bitDepths)
        {
            std::set<DWORD> sampleRates;
            CollectAudioSampleRates(codec, passes, vbr, channels, bits, sampleRates);
            for (const DWORD sampleRate : sampleRates)
            {
                std::set<DWORD> bitrates;
                CollectAudioBitrates(codec, passes, vbr, channels, bits, sampleRate, bitrates);
                Rule rule = start;
                rule.push_back({Audio::Channels, MakeList({channels})});
                rule.push_back({Audio::BitsPerSample, MakeList({bits})});
                rule.push_back({Audio::SampleRate, MakeList({sampleRate})});
                // The bitrates go in as one list, since nothing after them depends on which one is
                // chosen.
                rule.push_back({Audio::Bitrate, MakeListFromSet(bitrates)});
                // AddRule folds neighbours together: if 44100 and 48000 Hz have the same bitrates
                // at 2 channels and 16 bits, one rule with both sample rates remains. If their
                // bitrates differ too, that makes two differences and the rules stay separate.
                AddRule(rules, rule);
            }
        }
    }
}

// Builds the rules for each audio codec and pass count. They all begin with the codec names and
// the pass count, then branch into the video bitrate mode or the audio bitrate mode, and the
// latter into quality or the format values. Keeping this prefix the same is what lets the rules
// for one property be united.
RuleList DefineRules()
{
    const struct
    {
        GUID codec;
        ProfilePropertyRestriction names; // of its device conformance templates
    } codecs[] = {
        {WMMEDIASUBTYPE_WMAudioVoice, MakeList({KMTDevAudioCT::VoiceCodecS1, KMTDevAudioCT::VoiceCodecS2})},
        {WMMEDIASUBTYPE_WMAudioV9,
         MakeList({KMTDevAudioCT::CodecL, KMTDevAudioCT::CodecL1, KMTDevAudioCT::CodecL2, KMTDevAudioCT::CodecL3})},
        {WMMEDIASUBTYPE_WMAudioProfessional,
         MakeList({KMTDevAudioCT::ProfessionalCodecM, KMTDevAudioCT::ProfessionalCodecM1,
                   KMTDevAudioCT::ProfessionalCodecM2, KMTDevAudioCT::ProfessionalCodecM3})},
        {GUID_NULL, MakeList({KMTDevAudioCT::Auto})}, // every codec
    };
    RuleList rules;
    for (const auto& [codec, names] : codecs)
    {
        std::set<DWORD> passCounts;
        CollectAudioPassCounts(codec, passCounts);
        for (const DWORD passes : passCounts)
        {
            const Rule start = {{General::DevAudioCT, names}, {General::EncodingPass, MakeList({passes})}};
            // The number of passes limits the video modes too, although the counts come from the
            // audio codec. Codecs with the same count differ just in their names here, so AddRule
            // unites their video rules into one.
            Rule video = start;
            video.push_back({Video::BitrateMode,
                             passes == 1 ? MakeList({Constant, Variable})
                                         : MakeList({Constant2Pass, VariableUnconstrained, VariableConstrained})});
            AddRule(rules, video);
            for (const bool vbr : {false, true})
            {
                // Needed because the quality rule below doesn't look at formats: without this
                // test, a bitrate mode would be allowed for a codec that has no format for it.
                if (!HasAudioFormat(codec, passes, vbr))
                    continue;
                Rule audio = start;
                audio.push_back({Audio::BitrateMode, GetWmAudioBitrateModes(passes, vbr)});
                Rule quality = audio;
                // Quality has a rule of its own, as it depends on the bitrate mode but not on
                // channels or sample rate. With a constant bitrate, 0 is the one value left. The
                // rules for Constant and Variable differ in both mode and quality, so they aren't
                // united, and a quality of 0.5 stays out of reach for Constant.
                quality.push_back(
                    {Audio::Quality, vbr ? MakeRange(1.0, 0.0, 1.0, 0.001) : MakeRange(0.0, 0.0, 0.0, 0.0)});
                AddRule(rules, quality);
                AddAudioRules(rules, codec, passes, vbr, audio);
            }
        }
    }
    return rules;
}

ProfilePropertyRestriction GetInstalledEncodings()
{
    std::set<std::wstring> names;
    GetInstalledVideoCodecs(names);
    return MakeListFromSet(names);
}
} // namespace

ProfileDefinition ProfileWindowsMedia()
{
    // These sets cover all audio formats together. The descriptions made from them list what
    // occurs anywhere, and only the rules tell which of the values go together.
    std::set<DWORD> channels, bits, sampleRates, bitrates;
    CollectAllAudioFormatValues(channels, bits, sampleRates, bitrates);

    const ProfilePropertyRestriction bitrateMode =
        MakeList({Constant, Variable, Constant2Pass, VariableUnconstrained, VariableConstrained});
    const ProfilePropertyRestriction aspect = MakeRange(0, -1, 10000, 1);
    const ProfilePropertyRestriction quality = MakeRange(1.0, 0.0, 1.0, 0.001);
    // The rules are worked out here and now, but GetInstalledEncodings is handed over uncalled, so
    // building the definition doesn't ask for the installed video codecs.
    ProfileDefinition windowsMedia = {
        .defaultStreams = {StreamKind_General, StreamKind_Video, StreamKind_Audio},
        .descriptions =
            {
                {General::DevAudioCT,
                 MakeList({KMTDevAudioCT::Auto, KMTDevAudioCT::CodecL1, KMTDevAudioCT::CodecL2, KMTDevAudioCT::CodecL3,
                           KMTDevAudioCT::CodecL, KMTDevAudioCT::VoiceCodecS1, KMTDevAudioCT::VoiceCodecS2,
                           KMTDevAudioCT::ProfessionalCodecM1, KMTDevAudioCT::ProfessionalCodecM2,
                           KMTDevAudioCT::ProfessionalCodecM3, KMTDevAudioCT::ProfessionalCodecM})},
                {General::EncodingPass, MakeList({1})},
                {Video::Encoding, MakeList({KMTVideoEncoding::Wmv9AdvancedProfile, KMTVideoEncoding::Wmv9MainProfile})},
                {Video::BitrateMode, bitrateMode},
                {Video::Bitrate, MakeRange(3200000, WindowsMediaVideoBitrateRange)},
                {Video::Width, MakeRange(720, WindowsMediaSizeRange)},
                {Video::Height, MakeRange(576, WindowsMediaSizeRange)},
                {Video::AspectRatioX, aspect},
                {Video::AspectRatioY, aspect},
                {Video::SquarePixel, MakeList({1})},
                {Video::FrameRate, MakeRange(25.0, 1.0, 60.0, 0.001)},
                {Video::EncodingQuality, quality},
                {Audio::BitrateMode, bitrateMode},
                {Audio::Channels, MakeListFromSet(2, channels)},
                {Audio::Bitrate, MakeListFromSet(192000, bitrates)},
                {Audio::SampleRate, MakeListFromSet(44100, sampleRates)},
                {Audio::BitsPerSample, MakeListFromSet(16, bits)},
                {Audio::Quality, quality},
            },
        .rules = DefineRules(),
        .installedValues = {{Video::Encoding, GetInstalledEncodings}},
    };
    // Merging maps leaves entries alone whose key is already there, so the descriptions above win
    // over the shared ones.
    windowsMedia.descriptions.merge(GetPictureProperties());
    windowsMedia.descriptions.merge(GetMixingProperties());
    // Has to come after both merges, or one of them could bring the property in again.
    windowsMedia.descriptions.erase(Audio::AmpFactor);
    return windowsMedia;
}
} // namespace KMTProfile
