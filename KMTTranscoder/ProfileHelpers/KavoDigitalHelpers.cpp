// The helpers of KavoDigital profiles and of their codecs' extensions. What they allow comes from the encoder profile
// that the profile names as its base.
#include "KMTTranscoder/Helper/EncoderCapabilities/KDProfiles.h"
#include "KMTTranscoder/ProfileHelpers/HelperClass.h"
#include "Runtime/Foundation.h"

#include <algorithm>
#include <cmath>

namespace ProfileHelpers
{
namespace
{
using Kavo = IKMTranscoderProfileKavoDigital;
using ASP = IKMTranscoderProfileExtensionKavoDigitalASP;
using AVC = IKMTranscoderProfileExtensionKavoDigitalAVC;
using HEVC = IKMTranscoderProfileExtensionKavoDigitalHEVC;
using FourCC = IKMTranscoderProfileExtensionKavoDigitalFourCC;
using namespace KDHelper;

// -------------------------------------------------------------------------------------------------- encoder profiles
// Null when the encoder has none of that id.
CComPtr<IKDProfile> ReadBase(Settings& settings)
{
    // The lookup is made anew at each call, so a changed base profile takes effect at the next
    // query without any notice to the helper.
    return GetKDProfiles().FindProfile(settings.Read(&Kavo::GetBaseProfile));
}

// Nothing of the settings is used. List gets this as a function so that each query shows what
// GetKDProfiles() holds at that moment, in its order.
Restriction BaseProfiles(Settings&)
{
    KDProfiles& profiles = GetKDProfiles();
    Restriction list;
    for (int i = 0; i < profiles.GetCount(); ++i)
        list.values.emplace_back(profiles.GetProfileId(i));
    return list;
}

HRESULT GetBaseProfileName(REFGUID id, BSTR* pName)
{
    const CComPtr<IKDProfile> profile = GetKDProfiles().FindProfile(id);
    // An unknown id gives S_OK and leaves *pName as it was, so the caller must initialise it
    // beforehand and can't tell a missing name by the result.
    return profile ? profile->GetName(pName) : S_OK;
}

// Of codecs, or of the modes of one.
Restriction ListNames(Settings& settings, auto getCount, auto getName, const auto&... codec)
{
    // The pack `codec` is empty for a list of codecs and holds one codec name for a list of its
    // modes. It stands between the base and the index in both calls, so getCount and getName must
    // take their parameters in that order.
    const CComPtr<IKDProfile> base = ReadBase(settings);
    // The error that goes with the list tells the two cases apart: E_POINTER when no encoder
    // profile was found for the base, E_INVALIDARG when there is one.
    Restriction list = {.outsideError = base ? E_INVALIDARG : E_POINTER};
    const int count = getCount(base, codec...);
    for (int i = 0; i < count; ++i)
    {
        CComBSTR name;
        // After a failure the remaining names aren't asked for, but the loop goes on. If the
        // second of three names fails, the list still has three entries, the third is empty, and
        // settings.result keeps the error.
        settings.Try([&] { return getName(base, codec..., i, &name); });
        list.values.emplace_back(name);
    }
    return list;
}

// ----------------------------------------------------------------------------------------------------------- picture
KDVideoConstraints ReadConstraints(Settings& settings)
{
    const CComPtr<IKDProfile> base = ReadBase(settings);
    const CComBSTR codec = settings.Read(&Kavo::GetVideoEncodingType);
    KDVideoConstraints constraints;
    // If the codec couldn't be read, this step is skipped and the constraints keep their initial
    // values. Callers therefore get a usable structure in any case and find the failure in
    // settings.result.
    settings.Try([&] { return GetVideoConstraints(base, codec.Text(), constraints); });
    return constraints;
}

Restriction VideoCodecs(Settings& settings)
{
    return ListNames(settings, GetVideoCodecCount, GetVideoCodecName);
}

Restriction Widths(Settings& settings)
{
    const KDVideoConstraints video = ReadConstraints(settings);
    // The step is the codec's alignment, not a constant, so it changes with the codec just as the
    // limits do. Heights works alike with its own alignment.
    return Between({video.widthMin, video.widthMax, video.widthAlign});
}

Restriction Heights(Settings& settings)
{
    const KDVideoConstraints video = ReadConstraints(settings);
    return Between({video.heightMin, video.heightMax, video.heightAlign});
}

Restriction VideoBitrates(Settings& settings)
{
    const KDVideoConstraints video = ReadConstraints(settings);
    // The limits are the codec's, but the step is 1000 for all codecs.
    return Between({video.bitrateMin, video.bitrateMax, 1000});
}

Restriction FrameRates(Settings& settings)
{
    // Rates are floating-point numbers, so a limit may differ slightly from the rate that it
    // means. With a maximum of 29.97, the rate 29.97 stays because it is below 29.98, and 30 is
    // left out.
    constexpr double tolerance = 0.01;
    const KDVideoConstraints video = ReadConstraints(settings);
    Restriction list = {.rule = ListRule::ZeroPasses};
    for (const double rate : {1.0, 5.0, 10.0, 15.0, 20.0, 22.0, 25.0, 29.97, 30.0, 45.0, 60.0})
    {
        // Nothing is added for limits between two neighbours: 12 to 14 gives an empty list, as 10
        // is too low and 15 too high.
        if (rate > video.frameRateMin - tolerance && rate < video.frameRateMax + tolerance)
            list.values.emplace_back(rate);
    }
    return list;
}

// ------------------------------------------------------------------------------------------------------------- sound
struct AudioRange
{
    int lowest = 0, highest = 0; // 0 when there is no format
};
// Of the formats of the profile's codec and mode.
AudioRange ReadAudioRange(Settings& settings, auto getRange, auto... channels)
{
    // The channel count is passed only by the callers whose range depends on it. ChannelCounts
    // passes none, since the count is what it asks for.
    const CComPtr<IKDProfile> base = ReadBase(settings);
    // Read returns a temporary CComBSTR that ends with the statement, so codec and mode are kept
    // as strings of their own until getRange runs.
    const std::wstring codec = settings.Read(&Kavo::GetAudioCodingType).Text();
    const std::wstring mode = settings.Read(&Kavo::GetAudioEncodingMode).Text();
    AudioRange range;
    // When one of the reads has failed, getRange isn't called and both ends stay 0, which callers
    // treat as no format.
    settings.Try([&] { return getRange(base, codec, mode, channels..., &range.lowest, &range.highest); });
    return range;
}

Restriction AudioCodecs(Settings& settings)
{
    return ListNames(settings, GetAudioCodecCount, GetAudioCodecName);
}

Restriction AudioModes(Settings& settings)
{
    const std::wstring codec = settings.Read(&Kavo::GetAudioCodingType).Text();
    Restriction list = ListNames(settings, GetAudioCodecModeCount, GetAudioCodecModeName, codec);
    // Set after the call because ListNames also serves the codecs, which keep the default rule.
    list.rule = ListRule::EmptyTextIfEmpty;
    return list;
}

// A list that goes on with zeros.
std::optional<Value> ZeroPastTheEnd(LONG index)
{
    // The length of the list isn't known here: index 5 gives 0, index 0 would too, and only a
    // negative index gives nothing.
    return index < 0 ? std::nullopt : std::optional<Value>(0);
}

// Up to the largest count, which must be one of them.
Restriction ChannelCounts(Settings& settings)
{
    static constexpr LONG candidates[] = {1, 2, 6, 8};
    // Only the upper end counts; the lower end of the range is ignored.
    const int largest = ReadAudioRange(settings, GetAudioChannelsRange).highest;
    // This must come before the search. 0 isn't a candidate, so without the test a missing format
    // would end as the empty restriction below instead of a single 0.
    if (largest < 1)
        return {.values = {0}, .outside = ZeroPastTheEnd};
    const LONG* const last = std::ranges::find(candidates, largest);
    // The candidates up to and including the largest are offered: 6 gives 1, 2 and 6. A largest
    // count of 5 isn't found and gives a restriction without values.
    return last == std::end(candidates) ? Restriction() : OneOf(std::span(candidates, last + 1));
}

// Never empty. The first rate above the range stands behind the list, or in it when there is no other.
Restriction SampleRates(Settings& settings)
{
    const AudioRange range = ReadAudioRange(settings, GetAudioSampleRateRange, settings.Read(&Kavo::GetChannels));
    // The zeros past the end remain only when no rate lies above the range; otherwise the loop
    // replaces them.
    Restriction list = {.outside = ZeroPastTheEnd};
    for (const LONG rate : {8000, 11025, 12000, 16000, 22050, 24000, 32000, 44100, 48000, 64000, 88200, 96000})
    {
        if (rate < range.lowest)
            continue;
        // A highest rate of 0 means no upper limit here, so a range of 0 to 0 lists all twelve
        // rates.
        if (range.highest && rate > range.highest)
        {
            // The range lies wholly between two rates or below the first. For 5000 to 7000 the
            // only answer is 8000.
            if (list.values.empty())
                return OneOf({rate});
            // `end` is the length at this point, so exactly one index past the list has a value.
            // For 32000 to 48000 the list is 32000, 44100 and 48000, index 3 gives 64000, and
            // index 4 gives nothing.
            list.outside = [rate, end = std::ssize(list.values)](LONG index) {
                return index == end ? std::optional<Value>(rate) : std::nullopt;
            };
            break;
        }
        list.values.emplace_back(rate);
    }
    // Reached with no values when the lowest rate is above 96000. The single 0 keeps the promise
    // that the list is never empty.
    if (list.values.empty())
        list.values.emplace_back(0);
    return list;
}

Restriction AudioBitrates(Settings& settings)
{
    // Adapts GetAudioBitrateRange, which takes one more argument after the base, to the order in
    // which ReadAudioRange passes its own.
    const auto getRange = [](IKDProfile* pBase, auto... rest) { return GetAudioBitrateRange(pBase, 0, rest...); };
    const auto [lowest, highest] = ReadAudioRange(settings, getRange, settings.Read(&Kavo::GetChannels));
    // The step is the coarsest of 1000, 100, 50 and 1 that divides the lowest rate: 64000 gives
    // 1000, 32500 gives 100, 8150 gives 50 and 8001 gives 1. Without a format the lowest is 0,
    // which gives 1000.
    return Between({lowest, highest, lowest % 1000 == 0 ? 1000 : lowest % 100 == 0 ? 100 : lowest % 50 == 0 ? 50 : 1});
}

// ------------------------------------------------------------------------------------------------------- the profile
template <auto Member, class Held> constexpr Field ExtraField(HelperValueType type)
{
    // These values live in settings.extra, so neither function goes through Call: they need no
    // interface and leave settings.result alone. The setter expects the Value to hold exactly the
    // type Held.
    return {type, [](Settings& settings) { return Value(settings.extra.*Member); },
            [](Settings& settings, const Value& value) { settings.extra.*Member = std::get<Held>(value); }};
}

// The names that choose the encoder profile, and more.
Names BaseAnd(const Names& more)
{
    // Names holds views that don't own their text, so whatever is passed as `more` must be
    // literals or outlive the table.
    Names names = {L"UseExtraProfile", L"UseOnlyExtraProfile", L"BasicProfileGUID"};
    for (const std::wstring_view name : more)
        names.push_back(name);
    return names;
}

// VideoExtensions passes data() of this on as a plain C string. It must therefore cover a whole
// literal, with the terminating zero right behind it.
constexpr std::wstring_view VideoCodec = L"VideoEncodingType";

PropertyTable KavoDigitalProperties()
{
    // The kind lets the user enter any path; the one value listed is the current path.
    const Allowed anyPath = {HelperRestrictionKind_FreeValue,
                             [](Settings& settings) { return OneOf({settings.extra.path}); }};
    // The flag can't be chosen until a path is set, which is why its row depends on the path.
    const auto onlyExtra = [](Settings& settings) {
        return WithMode(IsEmptyString(settings.extra.path) ? HelperBoolMode_Unavailable : HelperBoolMode_Any);
    };
    // The same constants name the rows and stand in the dependency lists, so the two can't drift
    // apart. They are the helper's public names and may differ from the interface's, as with
    // AudioEncodingType and AudioCodingType.
    constexpr std::wstring_view path = L"UseExtraProfile", only = L"UseOnlyExtraProfile", rateControl = L"RateControl",
                                codec = L"AudioEncodingType", mode = L"AudioEncodingMode", channels = L"Channels",
                                sampleRate = L"SampleRate";
    // A row has to list what its restriction function reads. The picture functions read the base
    // profile and the video codec; AudioBitrates reads the base, codec, mode and channels.
    const Names video = BaseAnd({VideoCodec}), audio = BaseAnd({rateControl, codec, mode, sampleRate, channels});
    // No row depends on a later one. In the sound part the codec decides the modes, both decide
    // the channels, and these three decide the sample rates.
    return {
        {path, ExtraField<&ExtraProfile::path, CComBSTR>(HelperValueType_String), anyPath},
        {only, ExtraField<&ExtraProfile::useOnly, bool>(HelperValueType_Boolean), Boolean(onlyExtra), {path}},
        {L"BasicProfileGUID", GUID_FIELD(Kavo, BaseProfile), List(BaseProfiles), {path, only}},
        {rateControl, TEXT_FIELD(Kavo, RateControl), List(OneOf({L"cbr", L"vbr", L"abr", L"2_pass"}))},
        {VideoCodec, TEXT_FIELD(Kavo, VideoEncodingType), List(VideoCodecs), BaseAnd({})},
        {L"ResolutionX", LONG_FIELD(Kavo, ResolutionX), Range(Widths), video, Pixel},
        {L"ResolutionY", LONG_FIELD(Kavo, ResolutionY), Range(Heights), video, Pixel},
        {L"FrameRate", DOUBLE_FIELD(Kavo, FrameRate), List(FrameRates), video},
        {L"VideoBitrate", LONG_FIELD(Kavo, VideoBitrate), Range(VideoBitrates), video, BitsPerSec},
        {codec, TEXT_FIELD(Kavo, AudioCodingType), List(AudioCodecs), BaseAnd({})},
        {mode, TEXT_FIELD(Kavo, AudioEncodingMode), List(AudioModes), BaseAnd({codec})},
        {channels, LONG_FIELD(Kavo, Channels), List(ChannelCounts), BaseAnd({codec, mode})},
        {sampleRate, LONG_FIELD(Kavo, AudioSampleRate), List(SampleRates), BaseAnd({codec, mode, channels})},
        {L"AudioBitrate", LONG_FIELD(Kavo, AudioBitrate), Range(AudioBitrates), audio, BitsPerSec},
    };
}

// Only ASP and AVC are decided here, by the codec that the profile has now. For any other key the
// empty optional leaves the decision to the usual rule.
std::optional<bool> IsExtensionSupported(Settings& settings, const wchar_t* key)
{
    if (IsEqualString(key, KMT_PROFILEEXTENSION_KAVODIGITAL_ASP))
        return IsEqualString(settings.Read(&Kavo::GetVideoEncodingType), L"mpeg4");
    if (IsEqualString(key, KMT_PROFILEEXTENSION_KAVODIGITAL_AVC))
        return IsEqualString(settings.Read(&Kavo::GetVideoEncodingType), L"avc");
    return std::nullopt;
}

// These must be spelled as in the rows of KavoDigitalProperties, since they refer to them by name.
constexpr std::wstring_view VideoProperties[] = {VideoCodec, L"ResolutionX", L"ResolutionY", L"FrameRate",
                                                 L"VideoBitrate"};
// ASP and AVC name the codec property because IsExtensionSupported decides by it, so the two must
// change together. FourCC isn't decided there and keeps the empty default.
constexpr VideoExtension VideoExtensions[] = {
    {KMT_PROFILEEXTENSION_KAVODIGITAL_ASP, VideoCodec.data()},
    {KMT_PROFILEEXTENSION_KAVODIGITAL_AVC, VideoCodec.data()},
    {KMT_PROFILEEXTENSION_KAVODIGITAL_FOURCC},
};
// Holds only spans over the two arrays, and the helper class holds only its address. All of them
// have static storage, so there is nothing to free.
constexpr VideoPart Video = {VideoProperties, VideoExtensions};

// -------------------------------------------------------------------------------------------------------- extensions
// All follow the codec that the parent's profile has now, also when it isn't theirs.
using Limits = KDVideoConstraints;
using Feature = KDVideoFeature Limits::*;

Restriction FeatureMode(Settings& settings, Feature feature)
{
    // A feature that the codec can't adjust stays visible but can only be off, unlike Unavailable,
    // which AvcFeature uses when no codec can be read.
    return WithMode((ReadConstraints(settings).*feature).adjustable ? HelperBoolMode_Any : HelperBoolMode_FalseOnly);
}

PropertyInfo AspFeature(std::wstring_view name, Field field, Feature feature)
{
    // The member pointer is captured by value because the function is kept in the table and runs
    // long after this call. A failed read stays an error here.
    const auto mode = [feature](Settings& settings) { return FeatureMode(settings, feature); };
    return {name, field, Boolean(mode), BaseAnd({VideoCodec})};
}

// Of AVC and HEVC: a parent without a codec to read is no error here.
PropertyInfo AvcFeature(std::wstring_view name, Field field, Feature feature)
{
    const auto mode = [feature](Settings& settings) {
        // Called only for its effect on settings.result; the text isn't used.
        settings.Read(&Kavo::GetVideoEncodingType);
        if (SUCCEEDED(settings.result))
            return FeatureMode(settings, feature);
        // S_FALSE counts as success, so it clears the failure and later steps run again. A failure
        // inside FeatureMode comes after the test and remains an error.
        settings.result = S_FALSE;
        return WithMode(HelperBoolMode_Unavailable);
    };
    return {name, field, Boolean(mode), BaseAnd({VideoCodec})};
}

// Up to what the encoder profile is set to, not to the codec's limit.
Restriction ReferenceFrames(Settings& settings)
{
    const int frames = ReadConstraints(settings).referenceFrames;
    // This covers a failure of the constraints too, not only of the codec as in AvcFeature.
    if (FAILED(settings.result))
        settings.result = S_FALSE;
    // The lower bound of 1 keeps the range from turning upside down: 4 frames give 1 to 4, and 0
    // gives 1 to 1.
    return Between({1, std::max(frames, 1), 1});
}

PropertyTable AspProperties()
{
    // The values are read from and written to the extension, while the modes come from the
    // parent's profile.
    return {
        AspFeature(L"Is4MotionVectors", BOOL_FIELD(ASP, FourMotionVectors), &Limits::fourMotionVectors),
        AspFeature(L"IsUnrestrictedMotionVectors", BOOL_FIELD(ASP, UnrestrictedMotionVectors),
                   &Limits::unrestrictedMotionVectors),
        AspFeature(L"IsBidirectionalPrediction", BOOL_FIELD(ASP, BidirectionalPrediction), &Limits::biPrediction),
        AspFeature(L"IsQuarterPixel", BOOL_FIELD(ASP, QuarterPixel), &Limits::quarterPixel),
    };
}

// "Is4MotionVectors" is the 8x8 transform here.
template <class Codec> PropertyTable AvcOrHevcProperties(Field cabac, Field eightTransform)
{
    // Two fields come in as parameters because HEVC has no place to store them; the others exist
    // under the same names in both interfaces.
    return {
        AvcFeature(L"IsBidirectionalPrediction", BOOL_FIELD(Codec, BidirectionalPrediction), &Limits::biPrediction),
        AvcFeature(L"IsDeblocking", BOOL_FIELD(Codec, Deblocking), &Limits::deblocking),
        AvcFeature(L"IsCABAC", cabac, &Limits::cabac),
        AvcFeature(L"IsWeightedPrediction", BOOL_FIELD(Codec, WeightedPrediction), &Limits::weightedPrediction),
        AvcFeature(L"Is4MotionVectors", eightTransform, &Limits::eightTransform),
        {L"MaxReferenceFrames", LONG_FIELD(Codec, MaxReferenceFrames), Range(ReferenceFrames), BaseAnd({VideoCodec})},
    };
}

PropertyTable AvcProperties()
{
    return AvcOrHevcProperties<AVC>(BOOL_FIELD(AVC, CABAC), BOOL_FIELD(AVC, EightTransform));
}

PropertyTable HevcProperties()
{
    // Both rows still appear for HEVC with a type and a mode, but get and set are null, so a
    // caller must test them before use.
    constexpr Field none = {HelperValueType_Boolean};
    return AvcOrHevcProperties<HEVC>(none, none);
}

PropertyTable FourCCProperties()
{
    // Without a restriction or dependencies, any text is accepted and no other property affects
    // it.
    return {{L"FourCC", TEXT_FIELD(FourCC, FourCC)}};
}
} // namespace

// constinit guarantees initialisation at compile time, so this object can be used even while other
// files' globals are being constructed.
constinit const HelperClass CKMTranscoderProfileHelperKavoDigital = {
    .key = KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
    .iid = Kavo::iid,
    .getProperties = KavoDigitalProperties,
    .needsStep = true,
    .pVideoPart = &Video,
    .isExtensionSupported = IsExtensionSupported,
    .guidToString = GetBaseProfileName,
    .stringToGuid = [](BSTR name) { return GetKDProfiles().FindProfileIdByName(name); },
};
// Its restrictions need the codec, which only the parent's profile has, hence holdsProfile is
// false. All its rows are Boolean, so no step is asked for.
constinit const HelperClass CKMTranscoderProfileExtensionHelperKDASP = {
    .key = KMT_PROFILEEXTENSION_KAVODIGITAL_ASP,
    .iid = ASP::iid,
    .getProperties = AspProperties,
    .holdsProfile = false,
};
// The step is needed for MaxReferenceFrames, the one range among its rows.
constinit const HelperClass CKMTranscoderProfileExtensionHelperKDAVC = {
    .key = KMT_PROFILEEXTENSION_KAVODIGITAL_AVC,
    .iid = AVC::iid,
    .getProperties = AvcProperties,
    .needsStep = true,
    .holdsProfile = false,
    .onlyInVideoPart = true,
};
// Not listed in VideoExtensions and not marked onlyInVideoPart, so unlike AVC it can be made
// because a profile carries the extension.
constinit const HelperClass CKMTranscoderProfileExtensionHelperKDHEVC = {
    .key = KMT_PROFILEEXTENSION_KAVODIGITAL_HEVC,
    .iid = HEVC::iid,
    .getProperties = HevcProperties,
    .needsStep = true,
    .holdsProfile = false,
};
constinit const HelperClass CKMTranscoderProfileExtensionHelperKDFourCC = {
    .key = KMT_PROFILEEXTENSION_KAVODIGITAL_FOURCC,
    .iid = FourCC::iid,
    .getProperties = FourCCProperties,
    .holdsProfile = false,
    .onlyInVideoPart = true,
};
} // namespace ProfileHelpers
