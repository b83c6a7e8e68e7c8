// The MP4/AVC/HEVC encoder's formats. What is allowed comes from the encoder's own profiles: a generic profile names
// one of them, and the rules keep the settings within what that one offers.
#include "Interfaces/KMTProfileValues.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KDProfiles.h"
#include "KMTTranscoder/ProfileSchema/ProfileDefinitions.h"

#include <KMTProfileProperties.h>

#include <mutex>

namespace KMTProfile
{
namespace
{
namespace General = KMTGeneralProperty;
namespace Video = KMTVideoProperty;
namespace Audio = KMTAudioProperty;
using namespace KDHelper;

// Goes into the description of KDProfileType beside the ids of the encoder profiles, as the one to
// start with.
constexpr GUID DefaultEncoderProfile = KMTContainer::Mp4;

using KMTBitrateMode::Average;
using KMTBitrateMode::Constant;
using KMTBitrateMode::Variable;
constexpr auto& NoAcceleration = KMTHardwareAcceleration::None;

// Properties that switch a feature of a codec.
constexpr struct
{
    const wchar_t* name;
    // A pointer to a member lets one loop read the same feature from the constraints of whichever
    // codec is at hand. DefineProperties and AddVideoRules both walk this table, so a row added
    // here gets its description and its rules without further code.
    KDVideoFeature KDVideoConstraints::*feature;
} Features[] = {
    {Video::FourMotionVectors, &KDVideoConstraints::fourMotionVectors},
    {Video::UnrestrictedMotionVectors, &KDVideoConstraints::unrestrictedMotionVectors},
    {Video::QuarterPixel, &KDVideoConstraints::quarterPixel},
    {Video::BiPrediction, &KDVideoConstraints::biPrediction},
    {Video::Deblocking, &KDVideoConstraints::deblocking},
    {Video::Cabac, &KDVideoConstraints::cabac},
    {Video::WeightedPrediction, &KDVideoConstraints::weightedPrediction},
    {Video::EightTransformation, &KDVideoConstraints::eightTransform},
    {Video::MpegQuantization, &KDVideoConstraints::mpegQuantization},
    {Video::GlobalMotionCompensation, &KDVideoConstraints::globalMotionCompensation},
    {Video::PsychoVisualPicture, &KDVideoConstraints::psychoVisualPicture},
    {Video::PsychoVisualMacroBlock, &KDVideoConstraints::psychoVisualMacroBlock},
};

// Describes each property with the widest values that the encoder profiles offer together. The
// limits come from the combined constraints, so a value allowed here may still be refused by one
// encoder profile; DefineRules narrows them for each.
PropertyDescriptions DefineProperties(KDProfiles& profiles)
{
    std::set<GUID> ids;
    profiles.GetProfileIds(ids);
    KDCombinedVideoConstraints video;
    profiles.GetCombinedVideoConstraints(video);
    std::set<std::wstring> videoEncodings, audioEncodings;
    GetAllVideoEncodings(videoEncodings);
    GetAllAudioEncodings(audioEncodings);
    std::set<int> channels, audioBitrates, sampleRates;
    profiles.GetAllAudioFormatValues(channels, audioBitrates, sampleRates);

    // Switches are 0 and 1 here, whereas those from GetPictureProperties are 0 and -1.
    const ProfilePropertyRestriction flag = MakeList({0, 1});
    const ProfilePropertyRestriction bitrateMode = MakeList({Variable, Constant, Average});
    // Begins at -1 because 0 and -1 are also values of an aspect ratio, the open ones that the
    // MPEG rules know.
    const ProfilePropertyRestriction aspect = MakeRange(0, -1, 10000, 1);
    PropertyDescriptions properties = {
        {General::KDProfileType, MakeListFromGuids(DefaultEncoderProfile, ids)},
        {General::EncodingPass, MakeList({1, 2})},
        {General::FourCC, MakeList({L""})},
        {General::HardwareAcceleration,
         MakeList({NoAcceleration, KMTHardwareAcceleration::NVidiaCuda, KMTHardwareAcceleration::IntelMsdk,
                   KMTHardwareAcceleration::AtiStream})},
        {Video::Encoding, MakeListFromSet(videoEncodings)},
        {Video::MaxReferenceFrames, MakeRange(1, 0, video.referenceFramesMax, 1)},
        {Video::MaxConsecutiveBFrames, MakeRange(1, 0, video.bFramesMax, 1)},
        {Video::MaxGopSize, MakeRange(video.gopSizeMax, 1, video.gopSizeMax, 1)},
        {Video::MinGopSize, MakeRange(1, 1, video.gopSizeMax, 1)},
        {Video::DeblockingStrength, MakeRange(0, -6, 6, 1)},
        {Video::Threads, MakeRange(0, 0, 64, 1)},
        {Video::EncodingQuality, MakeRange(0.6, 0.0, 1.0, 0.001)},
        {Video::BitrateMode, bitrateMode},
        {Video::Bitrate, MakeRange(256000, video.bitrateMin, video.bitrateMax, 1000)},
        {Video::Width, MakeRange(720, video.widthMin, video.widthMax, video.widthAlign)},
        {Video::Height, MakeRange(576, video.heightMin, video.heightMax, video.heightAlign)},
        {Video::AspectRatioX, aspect},
        {Video::AspectRatioY, aspect},
        {Video::SquarePixel, flag},
        {Video::FrameRate, MakeRange(25.0, video.frameRateMin, video.frameRateMax, 0.001)},
        {Audio::Encoding, MakeListFromSet(audioEncodings)},
        {Audio::Channels, MakeListFromSet(2, channels)},
        {Audio::BitrateMode, bitrateMode},
        {Audio::Bitrate, MakeListFromSet(128000, audioBitrates)},
        {Audio::SampleRate, MakeListFromSet(48000, sampleRates)},
        {Audio::BitsPerSample, MakeList({16, 8, 24, 32})},
        {Audio::PassThrough, GetPassThroughDescription()},
    };
    // The switches share one description; which of them a codec really has is settled in
    // AddVideoRules.
    for (const auto& feature : Features)
        properties.emplace(feature.name, flag);
    properties.merge(GetPictureProperties());
    // Must come after the merge above, which brings this property in with the others; erased
    // earlier, it would return.
    properties.erase(Video::FramerateConversion);
    properties.merge(GetMixingProperties());
    return properties;
}

// From 0 or 1 to a limit; a limit of 0 leaves nothing to choose.
ProfilePropertyRestriction MakeLimitedRange(int current, int minimum, int maximum)
{
    // Without the special case a minimum of 1 with a maximum of 0 would make a range that ends
    // before it begins. Two B frames with a maximum of 3 give the range 0 to 3, set to 2.
    return maximum == 0 ? MakeRange(0, 0, 0, 0) : MakeRange(current, minimum, maximum, 1);
}

// Adds the rules for one encoder profile, once per video encoding it supports. Each rule opens
// with the encoder profile and the full list of encodings and ends with the properties it limits.
// With two encodings there are thus two rules for MaxGopSize, which differ in their range but not
// in their conditions.
void AddVideoRules(RuleList& rules, const RuleEntry& profileType, IKDProfile* pProfile)
{
    std::set<std::wstring> encodings;
    GetSupportedVideoEncodings(pProfile, encodings);
    // All codecs stand in every rule: their limits become one.
    const RuleEntry allEncodings = {Video::Encoding, MakeListFromSet(encodings)};
    // Puts the two shared entries in front, so the calls below name only what they limit.
    // Properties that depend on each other have to go into one call; independent ones get a call
    // each.
    const auto add = [&](std::initializer_list<RuleEntry> entries) {
        Rule rule = {profileType, allEncodings};
        rule.insert(rule.end(), entries);
        AddRule(rules, rule);
    };
    for (const std::wstring& encoding : encodings)
    {
        std::wstring codec;
        // The constraints are kept by codec, not by the encoding's text, so the name is translated
        // first.
        EncodingToVideoCodec(encoding, codec);
        KDVideoConstraints video;
        GetVideoConstraints(pProfile, codec, video);

        add({{Video::MaxReferenceFrames, MakeLimitedRange(video.referenceFrames, 0, video.referenceFramesMax)}});
        add({{Video::MaxConsecutiveBFrames, MakeLimitedRange(video.bFrames, 0, video.bFramesMax)}});
        // A group of pictures has at least one frame, hence 1 as the lower limit here and 0 for
        // the frame counts above.
        add({{Video::MaxGopSize, MakeLimitedRange(video.gopSize, 1, video.gopSizeMax)}});
        add({{Video::MinGopSize, MakeLimitedRange(video.gopSizeMin, 1, video.gopSizeMax)}});
        // A list of one value: the codec decides and the user has no choice.
        add({{Video::SquarePixel, MakeList({video.squarePixel ? 1 : 0})}});
        for (const auto& [name, member] : Features)
        {
            const KDVideoFeature& feature = video.*member;
            // A feature that can't be adjusted is offered as 0 alone, whatever its on member says.
            // Otherwise both values are allowed, and the list begins with the state the codec has
            // set.
            add({{name, !feature.adjustable ? MakeList({0}) : feature.on ? MakeList({1, 0}) : MakeList({0, 1})}});
        }
        add({{Video::DeblockingStrength,
              MakeRange(video.deblockingStrength, video.deblockingStrengthMin, video.deblockingStrengthMax, 1)}});
        // Mode and bit rate share a rule because the second depends on the first: constant and
        // average need a number within the codec's limits.
        add({{Video::BitrateMode, MakeList({Constant, Average})},
             {Video::Bitrate, MakeRange(video.bitrate, video.bitrateMin, video.bitrateMax, 1000)}});
        // With a variable bit rate there is no number to choose, so it is pinned to 0.
        add({{Video::BitrateMode, MakeList({Variable})}, {Video::Bitrate, MakeRange(0, 0, 0, 0)}});
        // Where the codec lists fixed sizes, each gets a rule of its own that ties width to
        // height. Two separate lists would let 1280 x 720 and 1920 x 1080 mix into 1280 x 1080.
        for (const auto& [width, height] : video.sizes)
            add({{Video::Width, MakeList({width})}, {Video::Height, MakeList({height})}});
        // Only without fixed sizes are width and height free, each within its range and alignment.
        if (video.sizes.empty())
            add({{Video::Width, MakeRange(video.width, video.widthMin, video.widthMax, video.widthAlign)},
                 {Video::Height, MakeRange(video.height, video.heightMin, video.heightMax, video.heightAlign)}});
        add({{Video::FrameRate, MakeRange(video.frameRate, video.frameRateMin, video.frameRateMax, 0.001)}});
    }
}

// Unlike the video rules, these keep the encodings apart: each rule names one encoding and one
// channel count, because the sample rates and bit rates depend on both.
void AddAudioRules(RuleList& rules, const RuleEntry& profileType, IKDProfile* pProfile)
{
    std::set<std::wstring> encodings;
    GetSupportedAudioEncodings(pProfile, encodings);
    for (const std::wstring& encoding : encodings)
    {
        std::wstring codec, mode;
        // One encoding text yields both a codec and a mode, and only the two together select the
        // formats.
        EncodingToAudioCodec(encoding, codec, mode);
        std::map<int, KDAudioChannelFormats> formats;
        // Groups the formats by channel count, so each pass of the loop below sees the rates
        // possible for that count.
        CollectAudioFormats(pProfile, codec, mode, formats);
        for (const auto& [channels, format] : formats)
        {
            const auto add = [&, count = channels](std::initializer_list<RuleEntry> entries) {
                Rule rule = {
                    profileType, {Audio::Encoding, MakeList({encoding})}, {Audio::Channels, MakeList({count})}};
                rule.insert(rule.end(), entries);
                AddRule(rules, rule);
            };
            add({{Audio::SampleRate, MakeListFromSet(format.sampleRate, format.sampleRates)}});
            // Formats without bit rates offer neither mode nor bit rate. The continue keeps the
            // two rules below from offering modes all the same.
            if (format.bitrates.empty())
            {
                add({{Audio::BitrateMode, MakeEmptyList()}, {Audio::Bitrate, MakeEmptyList()}});
                continue;
            }
            add({{Audio::BitrateMode, MakeList({Constant, Average})},
                 {Audio::Bitrate, MakeListFromSet(format.bitrate, format.bitrates)}});
            // For sound the variable mode leaves the bit rate without a value, while the video
            // rule sets it to 0.
            add({{Audio::BitrateMode, MakeList({Variable})}, {Audio::Bitrate, MakeEmptyList()}});
        }
    }
}

// Builds the rules of each encoder profile in turn: acceleration and passes first, then video,
// then audio. They all start with the same profileType entry, which keeps the limits of one
// encoder profile from applying to another.
RuleList DefineRules(KDProfiles& profiles)
{
    RuleList rules;
    for (int i = 0; i < profiles.GetCount(); ++i)
    {
        const CComPtr<IKDProfile> profile = profiles.GetProfile(i);
        // A profile that can't be had adds no rules; the others still count.
        if (!profile)
            continue;
        // The id is stored as text, and GetMaxStreamCount turns the text back into a GUID.
        const RuleEntry profileType = {General::KDProfileType, MakeList({GuidToText(profiles.GetProfileId(i))})};
        // Two passes are possible only without acceleration; the rule for accelerated encoding
        // allows a single one.
        AddRule(rules, {profileType,
                        {General::HardwareAcceleration, MakeList({NoAcceleration})},
                        {General::EncodingPass, MakeList({1, 2})}});
        std::set<std::wstring> accelerations;
        GetProfileHardwareAccelerations(profile, accelerations);
        // An encoder profile without acceleration gets no second rule, which would have an empty
        // list.
        if (!accelerations.empty())
            AddRule(rules, {profileType,
                            {General::HardwareAcceleration, MakeListFromSet(accelerations)},
                            {General::EncodingPass, MakeList({1})}});
        AddVideoRules(rules, profileType, profile);
        AddAudioRules(rules, profileType, profile);
    }
    return rules;
}

// As many as the encoder profile takes that the general section names.
LONG GetMaxStreamCount(const ProfileBase& schema, StreamKind kind)
{
    const PropertyValue* type = schema.FindProperty({StreamKind_General, 0, General::KDProfileType});
    // Gives null when the property holds something other than text, so a missing value and one of
    // the wrong type end alike.
    const std::wstring* text = type ? std::get_if<std::wstring>(type) : nullptr;
    GUID id;
    // With no usable encoder profile id a fixed limit of 8 applies to each kind of stream.
    if (!text || FAILED(CLSIDFromString(text->c_str(), &id)))
        return 8;
    const CComPtr<IKDProfile> profile = GetKDProfiles().FindProfile(id);
    // Kinds other than audio are all answered with the number of subpictures.
    return kind == StreamKind_Audio ? GetAudioStreamCount(profile) : GetMaxSubpictureCount(profile);
}
} // namespace

// Builds the definition on the first call and keeps it for later ones, until the encoder profiles
// are loaded again. Callers share ownership, so one who still holds the old definition can go on
// using it after a new one has replaced it. The content is const and can be read without the lock.
ProfileDefinitionPtr ProfileKavoDigital()
{
    // Guards the definition below. It is held while building too, so that threads arriving
    // together don't build it twice.
    static std::mutex lock;
    static ProfileDefinitionPtr definition;
    KDProfiles& profiles = GetKDProfiles();
    const std::lock_guard guard(lock);
    // Reset before reading: a reload in the meantime sets it again.
    if (profiles.m_bChanged.exchange(false))
        definition = nullptr;
    // If building throws, the pointer is still null and the next call tries again.
    if (!definition)
        definition = std::make_shared<const ProfileDefinition>(
            ProfileDefinition{.defaultStreams = {StreamKind_General, StreamKind_Video, StreamKind_Audio},
                              .descriptions = DefineProperties(profiles),
                              .rules = DefineRules(profiles),
                              .getMaxStreamCount = GetMaxStreamCount});
    return definition;
}
} // namespace KMTProfile
