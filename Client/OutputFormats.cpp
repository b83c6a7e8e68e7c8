/*
 * Turns the extension of the output, the facts of the source and the user's settings into a
 * profile for the engine. A table gives each extension its profile type and what should differ
 * from a new profile. MakeProfileWith lays that on a fresh profile, then the user's settings, then
 * the side of the picture that they leave open. MakeProfile hands this step to the search for the
 * nearest profile, which repeats it with trial settings; so it has to start anew each time, and to
 * throw when settings don't go together. GetSideEffects compares the outcome with a profile made
 * without settings.
 */
#include "OutputFormats.h"

#include "Failure.h"
#include "FilmSettings.h"
#include "NearestProfile.h"
#include "Properties.h"

#include <KMTProfileProperties.h>
#include <KMTTranscoders.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <span>

namespace
{
constexpr PictureSetting DiscSettings[] = {{KMTVideoProperty::Resizing, KMTResizing::Bicubic}};
constexpr PictureSetting RateOfSource[] = {{KMTVideoProperty::FramerateConversion, KMTFramerateConversion::None}};

// What becomes of pictures where no encoder profile tells it.
struct PictureRules
{
    std::span<const PictureSetting> settings, settingsOfRate; // the latter unless the user sets the rate
    // The first makes the width follow the source's lines; the second marks a format that takes
    // sound only, though its profile type has pictures.
    bool haveBluRaySizes, areLeftOut;
};
struct OutputType
{
    const wchar_t* extension;
    const wchar_t* profileType;
    // Where it is empty, MakeProfile also limits films to two channels.
    std::optional<GUID> encoderProfile; // of files with a picture: the container
    // Give both or none: only the first is tested before both are used.
    const wchar_t* codecs[2]{};         // picture and sound, where players expect others than usual
    PictureRules pictures{};
};
// The first match counts, and messages list the extensions in this order. One profile type may
// serve several rows: wma and wmv differ only in their rules for pictures.
constexpr OutputType OutputTypes[] = {
    {L"wav", KMT_PROFILETYPE_AUDIO_WAVE},
    {L"mp3", KMT_PROFILETYPE_AUDIO_MP3},
    {L"m4a", KMT_PROFILETYPE_AUDIO_AAC},
    {L"flac", KMT_PROFILETYPE_AUDIO_FLAC},
    {L"ogg", KMT_PROFILETYPE_AUDIO_OGG_VORBIS},
    {L"aiff", KMT_PROFILETYPE_AUDIO_AIFF},
    {L"aif", KMT_PROFILETYPE_AUDIO_AIFF},
    {L"ac3", KMT_PROFILETYPE_AUDIO_AC3},
    {L"ape", KMT_PROFILETYPE_AUDIO_APE},
    {L"wma", KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC, {}, {}, {.areLeftOut = true}},
    {L"wmv", KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC, {}, {}, {FilmSettings, RateOfSource}},
    {L"mp4", KMT_PROFILETYPE_KAVODIGITAL_GENERIC, KMTContainer::Mp4},
    {L"mkv", KMT_PROFILETYPE_KAVODIGITAL_GENERIC, KMTContainer::Mkv},
    {L"mov", KMT_PROFILETYPE_KAVODIGITAL_GENERIC, KMTContainer::Mov},
    {L"avi", KMT_PROFILETYPE_KAVODIGITAL_GENERIC, KMTContainer::Avi, {KMTVideoEncoding::Mpeg4, KMTAudioEncoding::Mp3}},
    {L"flv", KMT_PROFILETYPE_KAVODIGITAL_GENERIC, KMTContainer::Flv},
    {L"mpg", KMT_PROFILETYPE_VIDEO_MPEG, {}, {}, {DiscSettings}},
    {L"mpeg", KMT_PROFILETYPE_VIDEO_MPEG, {}, {}, {DiscSettings}},
    {L"m2ts",
     KMT_PROFILETYPE_VIDEO_MPEG,
     {},
     {KMTVideoEncoding::BdHdmv, KMTAudioEncoding::Ac3},
     {.settings = DiscSettings, .haveBluRaySizes = true}},
};

std::wstring GuidText(REFGUID id)
{
    // 38 characters with braces and hyphens, and the closing zero. In a smaller buffer
    // StringFromGUID2 writes nothing.
    wchar_t text[39];
    StringFromGUID2(id, text, std::size(text));
    return text;
}

// The reference points into the constant table, so it stays valid. An unknown extension throws.
const OutputType& FindOutputType(const std::wstring& output)
{
    // The last dot counts: "a.b.mp4" is an mp4. If it belongs to a folder, as in "x.y\film", the
    // rest matches no row.
    const size_t dot = output.rfind(L'.');
    const std::wstring extension = dot == std::wstring::npos ? L"" : output.substr(dot + 1);
    for (const OutputType& type : OutputTypes)
    {
        if (_wcsicmp(extension.c_str(), type.extension) == 0)
            return type;
    }
    throw Failure{output + L": no format for this extension; known are " + GetKnownExtensions()};
}

// Blu-ray discs have two sizes. The height follows from the width and the rate.
void SetBluRaySize(IKMTranscoderProfileGeneric* profile, LONG sourceLines)
{
    // A source of 576 lines gets a width of 720, one of 720 lines already 1920.
    const bool isHigh = sourceLines > 576;
    SetProperty(profile, std::wstring(KMTVideoProperty::Width) + (isHigh ? L"=1920" : L"=720"));
    if (isHigh)
        SetProperty(profile, std::wstring(KMTVideoProperty::Bitrate) + L"=20000000");
}

// Who sets one side of the picture wants the other one in the source's shape.
void SetMissingSide(IKMTranscoderProfileGeneric* profile, const SourceFacts& source,
                    const std::vector<std::wstring>& settings)
{
    const std::wstring* const width = FindSetting(settings, KMTVideoProperty::Width);
    const std::wstring* const height = FindSetting(settings, KMTVideoProperty::Height);
    // True when both sides are set or neither is: then there is nothing to derive. Without a known
    // shape there is nothing to derive it from.
    if (!width == !height || source.aspect <= 0)
        return;
    const bool hasWidth = width;
    const double side = ReadNumber(profile, hasWidth ? KMTVideoProperty::Width : KMTVideoProperty::Height);
    if (side <= 0) // as the source
        return;
    // The aspect is width by height: at 16:9, a width of 1280 wants a height of 720.
    const double wanted = hasWidth ? side / source.aspect : side * source.aspect;
    const std::wstring missing = hasWidth ? KMTVideoProperty::Height : KMTVideoProperty::Width;
    std::vector<LONGLONG> allowed;
    for (const std::wstring& value : GetAllowedValues(profile, missing, true))
    {
        // 0 would mean the source's size, and has no logarithm for the comparison below.
        if (const LONGLONG number = WideToInt64(value.c_str()); number > 0)
            allowed.push_back(number);
    }
    // Rounded to an even number, and never to 0: a width of 1000 at 1.85 wants 540.54 and gets
    // 540.
    const LONGLONG even = std::max(2LL, 2 * std::llround(wanted / 2));
    // Only where the profile has no list of values; otherwise the nearest of the list is taken,
    // however far it is.
    if (const LONGLONG largest = GetLargestNumber(profile, missing); allowed.empty() && even > largest)
    {
        // Finds the largest even side whose counterpart still rounds to an allowed one. With at
        // most 1080 lines at 16:9, 1081 lines give 1921.8, so 1920 is named.
        const double most = static_cast<double>(largest + 1) * (hasWidth ? source.aspect : 1 / source.aspect);
        throw Failure{
            (hasWidth ? *width : *height) +
            FormatText(L": not possible in the picture's shape; allowed are 0 to %d", static_cast<int>(most / 2) * 2)};
    }
    // Sizes are compared by ratio, not by difference: for 700, 960 is nearer than 480, being 1.37
    // times as large while 700 is 1.46 times 480.
    const LONGLONG nearest = allowed.empty() ? even : std::ranges::min(allowed, {}, [&](LONGLONG value) {
        return std::abs(std::log(static_cast<double>(value) / wanted));
    });
    SetProperty(profile, missing + L"=" + std::to_wstring(nearest));
}

// Later steps overwrite earlier ones, so the order is the precedence: the format's defaults, then
// the user's settings. The missing side comes last, for it is computed from what the profile then
// holds.
CComPtr<IKMTranscoderProfileGeneric> MakeProfileWith(const std::wstring& output, const SourceFacts& source,
                                                     const std::vector<std::wstring>& settings)
{
    CComPtr<IKMProfileFactoryGeneric> factory;
    CComPtr<IKMTranscoderProfileGeneric> profile;
    Check(factory.CoCreateInstance(CLSID_KMProfileFactoryGeneric), L"the engine makes no profiles");
    const OutputType& type = FindOutputType(output);
    Check(factory->CreateProfile(CComBSTR(type.profileType), &profile), L"the engine has no such format");
    const auto set = [&](std::span<const PictureSetting> pictures) {
        Check(SetPictures(profile, pictures), L"the engine lacks a setting of films");
    };
    if (type.encoderProfile)
    {
        SetProperty(profile, std::wstring(KMTGeneralProperty::KDProfileType) + L"=" + GuidText(*type.encoderProfile));
        set(FilmSettings);
        set(EncoderSettings);
        // By itself, a bitrate would be a constant one.
        if (FindSetting(settings, KMTVideoProperty::Bitrate) && !FindSetting(settings, KMTVideoProperty::BitrateMode))
            SetProperty(profile, std::wstring(KMTVideoProperty::BitrateMode) + L"=" + KMTBitrateMode::Average);
    }
    set(type.pictures.settings);
    if (!FindSetting(settings, KMTVideoProperty::FrameRate))
        set(type.pictures.settingsOfRate);
    if (type.codecs[0])
    {
        SetProperty(profile, std::wstring(KMTVideoProperty::Encoding) + L"=" + type.codecs[0]);
        SetProperty(profile, std::wstring(KMTAudioProperty::Encoding) + L"=" + type.codecs[1]);
    }
    // Zero lines mean that no size can be chosen from the source. Done before the user's settings,
    // so that a width of theirs wins.
    if (type.pictures.haveBluRaySizes && source.lines)
        SetBluRaySize(profile, source.lines);
    ApplySettings(profile, settings, output);
    // Windows Media takes such a pair, and ignores the bitrate.
    if (const std::wstring* const bitrate = FindSetting(settings, KMTVideoProperty::Bitrate);
        bitrate && ReadProperty(profile, KMTVideoProperty::BitrateMode) == KMTBitrateMode::Variable)
        throw Conflict{*bitrate + L": not possible in " + output};
    SetMissingSide(profile, source, settings);
    return profile;
}
} // namespace

// Sound alone follows the source in channels, rate and depth. With pictures, only the channels do,
// and the sample rate stays the format's usual one; each further track then gets a sound format
// for its own channels, as far as the format has room.
CComPtr<IKMTranscoderProfileGeneric> MakeProfile(const Arguments& arguments, const SourceFacts& source)
{
    const ProfileMaker make = [&](const auto& settings) { return MakeProfileWith(arguments.output, source, settings); };
    const CComPtr<IKMTranscoderProfileGeneric> usual = make({});
    CComPtr<IKMProfilePropertyContainer> picture;
    usual->GetVideoStreamProperties(0, &picture);
    // No picture properties means a format of sound only.
    if (!picture || MustLeaveOutPictures(arguments))
        return MakeNearestProfile(make, source, arguments.settings);
    const OutputType& type = FindOutputType(arguments.output);
    const LONG sampleRate = std::stoi(ReadProperty(usual, KMTAudioProperty::SampleRate));
    // Tracks with equally many channels share one search: 6, 2 and 6 in an mp4 need two.
    std::map<LONG, CComPtr<IKMTranscoderProfileGeneric>> made;
    const auto makeFor = [&](LONG channels) {
        if (!type.encoderProfile) // for discs, or Windows Media
            channels = 2;
        else if (type.codecs[1]) // more channels would bring another codec
            channels = std::min<LONG>(channels, 2);
        // Looked up after the limit above, so in an avi tracks of 6 and 2 channels share the entry
        // for 2. A new entry is null until its profile is made.
        auto& profile = made[channels];
        if (!profile)
            profile = MakeNearestProfile(make, {.channels = channels, .sampleRate = sampleRate}, arguments.settings);
        return profile;
    };
    const CComPtr<IKMTranscoderProfileGeneric> profile = makeFor(source.channels);
    LONG most = 0;
    profile->GetMaxAudioStreamCount(&most);
    // If the engine tells no maximum, it stays 0 and no track is added. A negative one has to be
    // raised to 0 first, or it would become huge as a size_t.
    const size_t count = std::min<size_t>(source.channelsOfTracks.size(), std::max<LONG>(most, 0));
    // Starts at 1, for the first track's sound is already in the profile.
    for (size_t i = 1; i < count; ++i) // without one of its own, a track has the first one's format
        AddSound(profile, makeFor(source.channelsOfTracks[i]));
    return profile;
}

// The source is a copy, so the channels can be changed here without touching the caller's.
std::wstring GetSideEffects(const Arguments& arguments, SourceFacts source, IKMTranscoderProfileGeneric* profile)
{
    if (arguments.settings.empty())
        return {};
    if (FindSetting(arguments.settings, KMTAudioProperty::Channels))
        source.channels = 2; // of more, the usual bitrate is rounded up
    // Same output and source but no settings, so that what differs comes from the settings.
    const CComPtr<IKMTranscoderProfileGeneric> usual = MakeProfile({.output = arguments.output}, source);
    // A stream that the source lacks is taken out of the comparison, or changes to it would be
    // reported.
    if (!source.lines)
        usual->RemoveVideoStream(0);
    if (source.channelsOfTracks.empty())
        usual->RemoveAudioStream(0);
    return GetSideEffects(usual, profile, arguments.settings);
}

std::wstring GetKnownExtensions()
{
    std::wstring known;
    for (const OutputType& type : OutputTypes)
        known += std::wstring(known.empty() ? L"" : L", ") + type.extension;
    return known;
}

// Throws for an unknown extension, as FindOutputType does.
bool MustLeaveOutPictures(const Arguments& arguments)
{
    return FindOutputType(arguments.output).pictures.areLeftOut;
}
