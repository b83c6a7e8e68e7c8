// What follows when values of generic profiles change.
#include "KMTTranscoder/ProfileSchema/ProfileBase.h"

#include <KMTProfileProperties.h>
#include <KMTProfiles.h>

#include <gtest/gtest.h>

#include <functional>

using namespace KMTProfile;
namespace General = KMTGeneralProperty;
namespace Video = KMTVideoProperty;
namespace Audio = KMTAudioProperty;

namespace
{
using Values = std::vector<PropertyValue>;
using Step = std::function<void(ProfileBase&)>;
// A default-constructed value means that the property has no value at all. This differs from 0: in
// variable mode the AAC bitrate is 0, while the MP3 bitrate is Nothing.
const PropertyValue Nothing;

// The name alone tells the kind of stream, and the stream number is fixed at 0. Tests with several
// streams build their keys by hand.
PropertyKey Key(std::wstring_view name)
{
    return {GetStreamKind(name), 0, name};
}
// Cuts each character to a char, which is right only for ASCII. It serves only the failure
// messages.
std::string Narrow(std::wstring_view text)
{
    return {text.begin(), text.end()};
}

// Returns a function that makes the change later, when the scenario runs. It therefore captures
// copies, but the name is copied as a view: its text must outlive the step, as the property name
// constants do.
Step Set(std::wstring_view name, PropertyValue value)
{
    return [=](ProfileBase& profile) { EXPECT_TRUE(profile.SetValue(Key(name), value)) << Narrow(name); };
}
// Expects the profile to reject the value and to keep the old one. The type counts as well as the
// number: 128000.0 is refused for a bitrate that accepts 128000.
Step Refuse(std::wstring_view name, PropertyValue value)
{
    return [=](ProfileBase& profile) {
        // A copy, because the property itself is what the next call might change.
        const PropertyValue before = *profile.FindProperty(Key(name));
        EXPECT_FALSE(profile.SetValue(Key(name), value)) << Narrow(name);
        EXPECT_EQ(*profile.FindProperty(Key(name)), before) << Narrow(name);
    };
}
// Mostly used for properties that the scenario did not set directly, to check how they followed an
// earlier change.
Step Is(std::wstring_view name, PropertyValue value)
{
    return [=](ProfileBase& profile) { EXPECT_EQ(*profile.FindProperty(Key(name)), value) << Narrow(name); };
}
Step Validate()
{
    return [](ProfileBase& profile) { EXPECT_TRUE(profile.Validate()); };
}
// The values are compared in order, so the expected list must be written in the order in which the
// profile gives it. An empty list is a proper answer: DVD sound that is passed through allows no
// sample rate.
Step AllowsList(std::wstring_view name, Values values)
{
    return [=](ProfileBase& profile) {
        const auto allowed = profile.GetAllowedValues(Key(name));
        // Ends this step only, before the pointer is used. The remaining steps of the scenario
        // still run.
        ASSERT_TRUE(allowed) << Narrow(name);
        EXPECT_EQ(allowed->kind, RestrictionTypeList) << Narrow(name);
        EXPECT_EQ(Values(allowed->values.begin(), allowed->values.end()), values) << Narrow(name);
    };
}
// Both limits may be equal, which leaves one value: H.263 allows 0 to 0 consecutive B-frames.
Step AllowsRange(std::wstring_view name, PropertyValue minimum, PropertyValue maximum)
{
    return [=](ProfileBase& profile) {
        const auto allowed = profile.GetAllowedValues(Key(name));
        ASSERT_TRUE(allowed) << Narrow(name);
        EXPECT_EQ(allowed->kind, RestrictionTypeRange) << Narrow(name);
        EXPECT_EQ(allowed->minimum, minimum) << Narrow(name);
        EXPECT_EQ(allowed->maximum, maximum) << Narrow(name);
    };
}
// The limits depend on the values set: the encoder profile starts with 8 audio and 32 subpicture
// streams, and choosing FLV cuts this to 1 and 0.
Step MaxStreams(LONG audio, LONG subpictures)
{
    return [=](ProfileBase& profile) {
        EXPECT_EQ(profile.GetMaxStreamCount(StreamKind_Audio), audio);
        EXPECT_EQ(profile.GetMaxStreamCount(StreamKind_Subpicture), subpictures);
    };
}

// One row of the table below. Its steps share a profile, so each starts from the state that the
// previous one left, and reordering them changes what is tested.
struct Scenario
{
    const char* name;
    const wchar_t* type;
    std::vector<Step> steps;
};
// Without this, GoogleTest would print the bytes of the structure for a failing scenario.
void PrintTo(const Scenario& scenario, std::ostream* out)
{
    *out << scenario.name;
}

class ProfileValues : public testing::TestWithParam<Scenario>
{
};

// Runs once for each scenario, with a new profile each time, so scenarios cannot influence each
// other.
TEST_P(ProfileValues, FollowTheRules)
{
    const auto profile = CreateProfileSchema(GetParam().type);
    ASSERT_TRUE(profile);
    // Must come before the steps, because their keys address stream 0 of each kind.
    profile->CreateDefaultStreams();
    for (const Step& step : GetParam().steps)
        step(*profile);
}

// The value just set wins and dependent ones move to something allowed. For MP3, a sample rate of
// 22050 lowers the bitrate from 128000 to 48000; setting 320000 then raises the sample rate to
// 32000. For DVD, changing from 25 to 29.97 frames turns a height of 576 into 480. A value that
// becomes meaningless turns into Nothing, and the old one does not return: MP3 goes to variable
// and back and ends with 112000, not 128000. Only values outside what the type knows at all are
// refused, such as a sample rate of 44000.
const Scenario scenarios[] = {
    {"Mp3KeepsItsDefaults",
     KMT_PROFILETYPE_AUDIO_MP3,
     {AllowsList(Audio::Bitrate, {112000, 128000, 160000, 192000, 224000, 256000, 320000}), Validate(),
      Is(Audio::Bitrate, 128000), Is(Audio::VbrQuality, 0.0)}},
    {"Mp3BitrateFollowsSampleRate",
     KMT_PROFILETYPE_AUDIO_MP3,
     {Set(Audio::SampleRate, 22050), Is(Audio::Bitrate, 48000),
      AllowsList(Audio::Bitrate, {48000, 56000, 64000, 80000}), Set(Audio::Bitrate, 320000), Is(Audio::Bitrate, 320000),
      Is(Audio::SampleRate, 32000), Is(Audio::Channels, 2)}},
    {"Mp3VariableRaisesSampleRate",
     KMT_PROFILETYPE_AUDIO_MP3,
     {Set(Audio::SampleRate, 22050), Set(Audio::BitrateMode, L"BitrateMode.Variable"), Is(Audio::SampleRate, 32000),
      Is(Audio::Bitrate, Nothing), AllowsRange(Audio::VbrQuality, 0.0, 1.0)}},
    {"Mp3VariableAndBack",
     KMT_PROFILETYPE_AUDIO_MP3,
     {Set(Audio::BitrateMode, L"BitrateMode.Variable"), Is(Audio::Bitrate, Nothing),
      Set(Audio::BitrateMode, L"BitrateMode.Constant"), Is(Audio::Bitrate, 112000)}},
    {"Mp3LowSampleRateIsMono",
     KMT_PROFILETYPE_AUDIO_MP3,
     {Validate(), Set(Audio::SampleRate, 8000), Is(Audio::Channels, 1), Is(Audio::Bitrate, 8000),
      Is(Audio::Encoding, L"Encoding.Audio.Mp3")}},
    {"Mp3UnknownValues",
     KMT_PROFILETYPE_AUDIO_MP3,
     {Refuse(Audio::SampleRate, 44000), Refuse(Audio::Bitrate, 128000.0), Refuse(Audio::Bitrate, Nothing),
      Refuse(Audio::AmpFactor, 5.1), Set(Audio::AmpFactor, 4.99995)}},
    {"AacVariableHasNoBitrate",
     KMT_PROFILETYPE_AUDIO_AAC,
     {Validate(), Is(Audio::Bitrate, 0), Is(Audio::Channels, 2), Is(Audio::SampleRate, 48000),
      Is(Audio::Encoding, L"Encoding.Audio.Aac.LowComplexity"), Is(Audio::BitrateMode, L"BitrateMode.Variable"),
      Set(Audio::EncodingPass, 2), Is(Audio::BitrateMode, L"BitrateMode.Average"), Is(Audio::Bitrate, 128000)}},
    {"AacHighEfficiency",
     KMT_PROFILETYPE_AUDIO_AAC,
     {Set(Audio::BitrateMode, L"BitrateMode.Constant"), Set(Audio::Encoding, L"Encoding.Audio.Aac.HighEfficiency"),
      AllowsRange(Audio::Bitrate, 16000, 139000), Set(Audio::Channels, 1), Is(Audio::Bitrate, 69000)}},
    {"Mp3HdVariable",
     KMT_PROFILETYPE_AUDIO_MP3HD,
     {Validate(), Is(Audio::Bitrate, 128000),
      AllowsList(Audio::Bitrate, {112000, 128000, 160000, 192000, 224000, 256000, 320000}),
      Set(Audio::BitrateMode, L"BitrateMode.Variable"), Is(Audio::Bitrate, Nothing),
      AllowsRange(Audio::VbrQuality, 0.0, 1.0)}},
    {"OggChannels",
     KMT_PROFILETYPE_AUDIO_OGG_VORBIS,
     {Set(Audio::Channels, 6), Is(Audio::Bitrate, 192000), Set(Audio::SampleRate, 8000),
      AllowsList(Audio::Bitrate, {48000, 56000, 64000, 80000, 96000, 112000, 128000, 160000, 192000, 224000}),
      Is(Audio::Bitrate, 192000), Set(Audio::BitrateMode, L"BitrateMode.Variable"), Is(Audio::Bitrate, Nothing)}},
    {"DvdSizes",
     KMT_PROFILETYPE_VIDEO_MPEG,
     {Set(Video::Encoding, L"Encoding.Video.Dvd"), Set(Video::FrameRate, 25.0),
      AllowsList(Video::Width, {0, 352, 704, 720}), AllowsRange(Video::MaxGopSize, 10, 15), Set(Video::Width, 352),
      AllowsList(Video::Height, {288, 576}), Set(Video::Width, 720), Set(Video::Height, 576),
      AllowsList(Video::AspectRatioX, {-1, 0, 4, 16}), Set(Video::AspectRatioX, 16),
      AllowsList(Video::AspectRatioY, {9}), Is(Video::AspectRatioY, 9), Set(Video::FrameRate, 29.97),
      AllowsRange(Video::MaxGopSize, 12, 18), Is(Video::Height, 480)}},
    {"DvdSound",
     KMT_PROFILETYPE_VIDEO_MPEG,
     {Set(Video::Encoding, L"Encoding.Video.Dvd"), Set(Audio::Encoding, L"Encoding.Audio.Ac3"),
      AllowsList(Audio::SampleRate, {48000}), Is(Audio::Bitrate, Nothing),
      Set(Audio::PassThrough, L"PassThrough.Enabled"), AllowsList(Audio::BitsPerSample, {}),
      AllowsList(Audio::SampleRate, {}), Set(Audio::PassThrough, L"PassThrough.Disabled"),
      Set(Audio::Encoding, L"Encoding.Audio.Mpeg2"), Is(Audio::Bitrate, 224000), Set(Video::FrameRate, 29.97),
      AllowsList(Audio::Encoding, {L"Encoding.Audio.Ac3", L"Encoding.Audio.Lpcm"})}},
    {"MpegSizes",
     KMT_PROFILETYPE_VIDEO_MPEG,
     {Set(Video::Height, 1080), Refuse(Video::Width, 1080), Set(Video::Bitrate, 1500), Refuse(Video::SquarePixel, 1)}},
    // The encoder's own profiles decide: FLV takes one codec and one audio stream, H.263 has no frames between frames.
    {"EncoderProfileFlv",
     KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
     {MaxStreams(8, 32), Set(Video::Encoding, L"Encoding.Video.Hevc"), Set(Audio::Encoding, L"Encoding.Audio.Ac3"),
      Set(General::KDProfileType, L"{70000003-E965-440D-9C3E-E04704629F99}"), MaxStreams(1, 0),
      Is(Video::Encoding, L"Encoding.Video.Avc"), Is(Audio::Encoding, L"Encoding.Audio.Aac.HighEfficiency"),
      Set(Audio::Encoding, L"Encoding.Audio.Mp3"), Refuse(General::KDProfileType, L"MP4")}},
    {"EncoderProfileH263",
     KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
     {Validate(), Is(Video::Bitrate, 0), Set(Video::BitrateMode, L"BitrateMode.Constant"),
      AllowsRange(Video::Bitrate, 16000, 200000000), Is(Video::Bitrate, 2000000),
      AllowsRange(Video::MaxConsecutiveBFrames, 0, 16),
      Set(General::KDProfileType, L"{80000002-E965-440D-9C3E-E04704629F99}"),
      AllowsRange(Video::MaxConsecutiveBFrames, 0, 0), Is(Video::MaxConsecutiveBFrames, 0),
      AllowsList(Video::Cabac, {0})}},
    {"EncoderProfilePcm",
     KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
     {Set(Audio::Encoding, L"Encoding.Audio.Pcm"),
      Is(General::KDProfileType, L"{A0000001-E965-440D-9C3E-E04704629F99}"), Is(Audio::Bitrate, Nothing),
      AllowsList(Audio::BitrateMode, {}), Set(Audio::Encoding, L"Encoding.Audio.Aac.LowComplexity"),
      Set(Audio::BitrateMode, L"BitrateMode.Constant"), Is(Audio::Bitrate, 128000)}},
    {"WindowsMediaSound",
     KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC,
     {Validate(), AllowsRange(Audio::Quality, 0.0, 0.0), Set(Audio::BitrateMode, L"BitrateMode.Variable"),
      AllowsRange(Audio::Quality, 0.0, 1.0), Is(Audio::Bitrate, Nothing), Refuse(General::EncodingPass, 2)}},
};
// The last argument names each test after its scenario, as in
// Types/ProfileValues.FollowTheRules/DvdSizes. GoogleTest requires these names to be unique and to
// consist of letters and digits.
INSTANTIATE_TEST_SUITE_P(Types, ProfileValues, testing::ValuesIn(scenarios),
                         [](const auto& info) { return std::string(info.param.name); });

// A type of two properties, the second of which depends on the first.
ProfileDefinitionPtr MakeDefinition(RuleList rules)
{
    // The descriptions list what each property may hold at all; the rules then say which
    // combinations go together. The definition is shared and const, so a profile cannot change it.
    return std::make_shared<const ProfileDefinition>(ProfileDefinition{
        .defaultStreams = {StreamKind_Audio},
        .descriptions = {{Audio::Channels, MakeList({1, 2, 3})}, {Audio::Bitrate, MakeList({10, 20, 30})}},
        .rules = std::move(rules)});
}

TEST(Rules, UniteWhenTheyDifferInOnePlace)
{
    // The first two rules differ only in the bitrate and become one: channels 1 with 20 or 10. The
    // third differs in both places and stays separate, since uniting it would also permit channels
    // 2 with 10. That leaves two rules.
    RuleList rules;
    AddRule(rules, {{Audio::Channels, MakeList({1})}, {Audio::Bitrate, MakeList({20})}});
    AddRule(rules, {{Audio::Channels, MakeList({1})}, {Audio::Bitrate, MakeList({10})}});
    AddRule(rules, {{Audio::Channels, MakeList({2})}, {Audio::Bitrate, MakeList({30})}});
    ASSERT_EQ(rules.size(), 2u);

    ProfileBase profile(MakeDefinition(rules));
    profile.CreateDefaultStreams();
    // The channels start at 1, so the united rule applies. The bitrates come back in ascending
    // order although 20 was added first.
    const auto allowed = profile.GetAllowedValues(Key(Audio::Bitrate));
    ASSERT_TRUE(allowed);
    EXPECT_EQ(Values(allowed->values.begin(), allowed->values.end()), (Values{10, 20}));
    EXPECT_EQ(allowed->defaultValue, PropertyValue(20)); // that of the first

    // No rule goes with three channels: the value stays, the change is reported.
    EXPECT_FALSE(profile.SetValue(Key(Audio::Channels), 3));
    // The profile now holds a combination without a rule, so there is no set of allowed values to
    // return. A false from SetValue thus does not prove that the old value is still there.
    EXPECT_FALSE(profile.GetAllowedValues(Key(Audio::Bitrate)));
    EXPECT_FALSE(profile.Validate());
}

TEST(Streams, MoveUpWhenOneIsRemoved)
{
    // No default streams are created here, so the streams added in the loop are numbered from 0.
    const auto profile = CreateProfileSchema(KMT_PROFILETYPE_AUDIO_OGG_VORBIS);
    for (const LONG channels : {1, 2, 3})
    {
        profile->CreateStreamProperties(StreamKind_Audio);
        // Stream n gets n + 1 channels, which marks each stream and makes it recognizable after
        // the removal.
        EXPECT_TRUE(profile->SetValue({StreamKind_Audio, channels - 1, Audio::Channels}, channels));
    }
    // There is no stream 5, and removing it must change nothing; the count of 2 below includes
    // this check.
    profile->RemoveStream(StreamKind_Audio, 5);
    profile->RemoveStream(StreamKind_Audio, 1);
    // Stops the test if the count is wrong, because the next line dereferences a property of
    // stream 1.
    ASSERT_EQ(profile->GetStreamCount(StreamKind_Audio), 2);
    // The stream with 3 channels was number 2 and has taken the place of the removed one, so
    // stream numbers kept from before a removal are no longer valid.
    EXPECT_EQ(*profile->FindProperty({StreamKind_Audio, 1, Audio::Channels}), PropertyValue(3));

    // Rules stay within a stream.
    EXPECT_TRUE(profile->SetValue({StreamKind_Audio, 1, Audio::BitrateMode}, L"BitrateMode.Variable"));
    EXPECT_EQ(*profile->FindProperty({StreamKind_Audio, 1, Audio::Bitrate}), Nothing);
    // Stream 0 remains in its old mode, so it keeps its bitrate while stream 1 loses its own.
    EXPECT_EQ(*profile->FindProperty({StreamKind_Audio, 0, Audio::Bitrate}), PropertyValue(128000));
}
} // namespace
