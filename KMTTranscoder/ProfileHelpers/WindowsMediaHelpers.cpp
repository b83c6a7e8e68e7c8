// The helpers of the three Windows Media types. Their audio lists are those of the installed codecs, with an entry for
// each format: values repeat, and a mode without formats has none.
#include "KMTTranscoder/Helper/EncoderCapabilities/KMTWindowsMedia.h"
#include "KMTTranscoder/ProfileHelpers/HelperClass.h"
#include "KMTTranscoder/ProfileSchema/AudioFormats.h"

namespace ProfileHelpers
{
namespace
{
using WindowsMedia = IKMTranscoderProfileWindowsMedia;
using WMA = IKMTranscoderProfileWMA;
using WMV = IKMTranscoderProfileWMV;
using Audio = IKMTranscoderProfileExtensionAudio;
using namespace KMTWindowsMedia;

// In this mode the quality is chosen and the bit rate is fixed; in the other modes it is the
// reverse.
constexpr wchar_t QualityBased[] = L"qb";

// What the catalogue has of all codecs for a mode and the values chosen so far; 0 outside the list.
template <class T> Restriction ListCatalogue(auto getCount, auto getValue, const wchar_t* mode, auto... chosen)
{
    // The count and each value are asked for with the same mode and chosen values, because an
    // index only has a meaning within that selection. A count of 0 leaves the list empty;
    // FitToList then refuses a LONG but keeps a double.
    Restriction list;
    const int count = getCount(L"", mode, chosen...);
    for (int i = 0; i < count; ++i)
        list.values.emplace_back(static_cast<T>(getValue(L"", mode, chosen..., i)));
    // This only answers queries by index. It doesn't make 0 an allowed value.
    return Otherwise(list, T{});
}

// The branch that isn't taken is not instantiated, so each profile interface needs only the getter
// named in its own branch.
template <class Profile> CComBSTR ReadAudioMode(Settings& settings)
{
    if constexpr (std::is_same_v<Profile, WMA>)
        return settings.Read(&WMA::GetBitrateMode);
    else
        return settings.Read(&Profile::GetAudioBitrateMode);
}

// WMA and WMV have a sample rate and channels of their own.
template <class Profile> Settings::Audio ReadAudioFormat(Settings& settings)
{
    // The extension is read for all three types, since the bits per sample come from there. For
    // WMA and WMV the sample rate and channels are then replaced by the profile's own.
    Settings::Audio audio = settings.ReadAudioExtension();
    if constexpr (!std::is_same_v<Profile, WindowsMedia>)
    {
        audio.sampleRate = settings.Read(&Profile::GetSampleRate);
        audio.channels = settings.Read(&Profile::GetChannels);
    }
    return audio;
}

// The list for both the video and the audio mode, chosen by the number of passes. The two lists
// share no entry, so a mode always has to change with the passes: after a switch from 1 to 2,
// adjusting "qb" finds no match and takes the first entry, "cbr_2pass".
template <class Profile> Restriction GetWmBitrateModeList(Settings& settings)
{
    const LONG passes = settings.Read(&Profile::GetEncodingPass);
    // A failed read also ends here, so that settings.result keeps its error instead of being
    // overwritten with E_UNEXPECTED below.
    if (passes == 1 || FAILED(settings.result))
        return OneOf({L"cbr", QualityBased});
    if (passes == 2)
        return OneOf({L"cbr_2pass", L"vbr_average_bitrate", L"vbr_max_bitrate"});
    // Any number of passes but 1 and 2 is reported through settings; the empty list alone would
    // not say why.
    settings.result = E_UNEXPECTED;
    return {};
}

// The counterpart of GetWmAudioQualityList: by mode, one of the two lists has a single fixed value
// while the other comes from the catalogue.
template <class Profile> Restriction GetWmAudioBitrateList(Settings& settings)
{
    const CComBSTR mode = ReadAudioMode<Profile>(settings);
    // Every index answers 96000 here, inside the list or outside it, so a caller going through the
    // indexes gets no error.
    if (mode == QualityBased)
        return Otherwise(OneOf({96000}), 96000);
    // The names are bound by position and must follow the order of the members of Settings::Audio.
    const auto [sampleRate, channels, bits] = ReadAudioFormat<Profile>(settings);
    return ListCatalogue<LONG>(GetAudioBitrateCount, GetAudioBitrate, mode, sampleRate, channels, bits);
}

// Without the quality-based mode only 1.0 is left, and adjusting turns any other quality into it.
// With that mode, FitToList moves a quality that isn't listed to the first greater entry, or to
// the last if none is greater.
template <class Profile> Restriction GetWmAudioQualityList(Settings& settings)
{
    const CComBSTR mode = ReadAudioMode<Profile>(settings);
    if (mode != QualityBased)
        return Otherwise(OneOf({1.0}), 1.0);
    const auto [sampleRate, channels, bits] = ReadAudioFormat<Profile>(settings);
    return ListCatalogue<double>(GetAudioQualityCount, GetAudioQuality, mode, sampleRate, channels, bits);
}

// The audio part for WMA and WMV. They have the sample rate and channels in their own tables, so
// only the bits per sample remain to be read from the audio extension.
template <class Profile> PropertyTable BitsPerSampleAlone()
{
    // The list is worked out at each request from the settings of that moment. The current bits
    // per sample are not passed on, as they are what is being chosen.
    const auto bits = [](Settings& settings) {
        const CComBSTR mode = ReadAudioMode<Profile>(settings);
        const Settings::Audio audio = ReadAudioFormat<Profile>(settings);
        // Only the values are taken over. The answer of 0 that ListCatalogue gives outside the
        // list is dropped with the rest of its Restriction.
        return OneOf(ListCatalogue<LONG>(GetAudioBitsPerSampleCount, GetAudioBitsPerSample, mode, audio.sampleRate,
                                         audio.channels)
                         .values);
    };
    const Names format = {L"AudioBitrateMode", L"SampleRate", L"Channels"};
    return {{L"BitsPerSample", LONG_FIELD(Audio, BitsPerSample), List(bits), format}};
}

// Names that others depend on.
constexpr std::wstring_view Passes = L"EncodingPass", VideoMode = L"VideoBitrateMode", AudioMode = L"AudioBitrateMode",
                            SampleRate = L"SampleRate", Channels = L"Channels", Bits = L"BitsPerSample",
                            VideoTemplate = L"VideoDeviceConformanceTemplate",
                            AudioTemplate = L"AudioDeviceConformanceTemplate";

// --------------------------------------------------------------------------------------------------------------- WMA
PropertyTable WmaProperties()
{
    // The lists form a chain in which each asks the catalogue with the choices before it: mode,
    // sample rate, channels, bits per sample, and finally bit rate or quality. The names at the
    // end of each row below repeat that chain and must be kept in step with what the list reads.
    const auto sampleRates = [](Settings& settings) {
        return ListCatalogue<LONG>(GetAudioSampleRateCount, GetAudioSampleRate, ReadAudioMode<WMA>(settings));
    };
    const auto channels = [](Settings& settings) {
        const CComBSTR mode = ReadAudioMode<WMA>(settings);
        return ListCatalogue<LONG>(GetAudioChannelsCount, GetAudioChannels, mode, settings.Read(&WMA::GetSampleRate));
    };
    const auto qualities = [](Settings& settings) {
        Restriction list = GetWmAudioQualityList<WMA>(settings);
        // A negative index gives no value and thus the list's error; other indexes are answered as
        // before. The former function is captured as a copy, because a call through list.outside
        // would end up in this lambda again.
        list.outside = [outside = list.outside](LONG index) { return index < 0 ? std::nullopt : outside(index); };
        return list;
    };
    // WMA has no number of passes in its table, so the modes for one and for two passes are
    // offered together. A text that isn't listed is adjusted to the first entry, "cbr".
    const Restriction modes = OneOf({L"cbr", L"cbr_2pass", QualityBased, L"vbr_average_bitrate", L"vbr_max_bitrate"});
    const Names format = {AudioMode, SampleRate, Channels, Bits};
    return {
        {AudioMode, TEXT_FIELD(WMA, BitrateMode), List(modes)},
        {SampleRate, LONG_FIELD(WMA, SampleRate), List(sampleRates), {AudioMode}},
        {Channels, LONG_FIELD(WMA, Channels), List(channels), {AudioMode, SampleRate}},
        {L"AudioBitrate", LONG_FIELD(WMA, Bitrate), List(GetWmAudioBitrateList<WMA>), format, BitsPerSec},
        {L"AudioQuality", DOUBLE_FIELD(WMA, Quality), List(qualities), format},
    };
}

// --------------------------------------------------------------------------------------------------------------- WMV
bool HasConstantAudio(Settings& settings)
{
    // The number of passes doesn't matter here, just that the rate is constant.
    const CComBSTR mode = ReadAudioMode<WMV>(settings);
    return mode == L"cbr" || mode == L"cbr_2pass";
}

PropertyTable WmvProperties()
{
    // Asked for at each request, not once when the table is built. Without the advanced profile,
    // adjusting turns true into false, and true is refused otherwise.
    const auto advanced = [](Settings&) {
        return WithMode(IsVC1AdvancedProfileAvailable() ? HelperBoolMode_Any : HelperBoolMode_FalseOnly);
    };
    // Fixed lists, not the catalogue. After a change to a variable mode, 32000 is no longer listed
    // and is adjusted to the nearest rate, 44100.
    const auto sampleRates = [](Settings& settings) {
        return HasConstantAudio(settings) ? OneOf({8000, 11025, 16000, 22050, 32000, 44100, 48000})
                                          : OneOf({44100, 48000});
    };
    const auto channels = [](Settings& settings) {
        // The sample rate is read only with constant audio. "cbr" at 44100 offers the
        // MonoAndStereo list, "cbr" at 48000 just 2 channels.
        const bool hasMono = HasConstantAudio(settings) && settings.Read(&WMV::GetSampleRate) != 48000;
        return hasMono ? OneOf(MonoAndStereo) : OneOf({2});
    };
    const Allowed modes = List(GetWmBitrateModeList<WMV>), size = Range(Between(WindowsMediaSizeRange));
    // The passes belong here although the audio bit rate doesn't read them: they decide which
    // audio modes there are, and the mode decides the rest.
    const Names format = {Passes, AudioMode, SampleRate, Channels, Bits};
    return {
        {Passes, LONG_FIELD(WMV, EncodingPass), List(OneOf({1, 2}))},
        {L"Quality", DOUBLE_FIELD(WMV, Quality), Range(Restriction{0.0, 1.0, 0.1})},
        {VideoMode, TEXT_FIELD(WMV, VideoBitrateMode), modes, {Passes}},
        {L"VideoBitrate", LONG_FIELD(WMV, VideoBitrate), Range(Between(WindowsMediaVideoBitrateRange)), {}, BitsPerSec},
        {L"ResolutionX", LONG_FIELD(WMV, ResolutionX), size, {}, Pixel},
        {L"ResolutionY", LONG_FIELD(WMV, ResolutionY), size, {}, Pixel},
        {L"FrameRate", DOUBLE_FIELD(WMV, FrameRate), List(CommonFrameRates())},
        {L"UseAdvanceProfile", BOOL_FIELD(WMV, UseAdvanceCodec), Boolean(advanced)},
        {AudioMode, TEXT_FIELD(WMV, AudioBitrateMode), modes, {Passes}},
        {L"AudioBitrate", LONG_FIELD(WMV, AudioBitrate), List(GetWmAudioBitrateList<WMV>), format, BitsPerSec},
        {SampleRate, LONG_FIELD(WMV, SampleRate), List(sampleRates), {Passes, AudioMode}},
        {Channels, LONG_FIELD(WMV, Channels), List(channels), {Passes, AudioMode, SampleRate}},
    };
}

// ---------------------------------------------------------------------------------------- with or without a picture
Restriction VideoBitrateRange(Settings& settings)
{
    // Minimum and maximum are equal, so adjusting brings every bit rate to 3200000, except 0,
    // which FitToRange lets through.
    if (settings.Read(&WindowsMedia::GetVideoBitrateMode) == QualityBased)
        return {.minimum = 3200000, .maximum = 3200000, .step = 1000, .needsStep = true};
    return Between(WindowsMediaVideoBitrateRange);
}

Restriction VideoQualityRange(Settings& settings)
{
    // Outside the quality-based mode the range shrinks to 1.0: a quality of 0.5 is refused, or
    // raised to 1.0 when adjusting.
    const bool byQuality = settings.Read(&WindowsMedia::GetVideoBitrateMode) == QualityBased;
    return {.minimum = byQuality ? 0.0 : 1.0, .maximum = 1.0, .step = 0.01, .needsStep = true};
}

PropertyTable WindowsMediaProperties()
{
    using WM = WindowsMedia;
    // "auto" must stay first in both template lists, as an unknown text is adjusted to the first
    // entry.
    const Restriction videoTemplates =
        OneOf({L"auto", L"SP@LL", L"SP@ML", L"SP", L"MP@LL", L"MP@ML", L"MP@HL", L"MP", L"CP"});
    const Restriction audioTemplates = OneOf({L"auto", L"L1", L"L2", L"L3", L"L", L"S3", L"S2", L"M1", L"M2", L"M"});
    const Allowed modes = List(GetWmBitrateModeList<WM>), size = Range(Between(WindowsMediaSizeRange));
    const Names video = {Passes, VideoMode, VideoTemplate};
    // Sample rate, channels and bits per sample are named here but have no row below;
    // WindowsMediaAudio describes them.
    const Names audio = {Passes, AudioMode, SampleRate, Channels, Bits, AudioTemplate};
    return {
        {Passes, LONG_FIELD(WM, EncodingPass), List(OneOf({1, 2}))},
        {VideoTemplate, TEXT_FIELD(WM, VideoDeviceConformanceTemplate), List(videoTemplates)},
        {VideoMode, TEXT_FIELD(WM, VideoBitrateMode), modes, {Passes}},
        {L"VideoBitrate", LONG_FIELD(WM, VideoBitrate), Range(VideoBitrateRange), video, BitsPerSec},
        {L"VideoQuality", DOUBLE_FIELD(WM, VideoQuality), Range(VideoQualityRange), {Passes, VideoMode}},
        {L"ResolutionX", LONG_FIELD(WM, ResolutionX), size, {VideoTemplate}, Pixel},
        {L"ResolutionY", LONG_FIELD(WM, ResolutionY), size, {}, Pixel},
        {L"FrameRate", DOUBLE_FIELD(WM, FrameRate), List(CommonFrameRates()), {VideoTemplate}},
        {AudioTemplate, TEXT_FIELD(WM, AudioDeviceConformanceTemplate), List(audioTemplates), {VideoTemplate}},
        {AudioMode, TEXT_FIELD(WM, AudioBitrateMode), modes, {Passes}},
        {L"AudioBitrate", LONG_FIELD(WM, AudioBitrate), List(GetWmAudioBitrateList<WM>), audio, BitsPerSec},
        {L"AudioQuality", DOUBLE_FIELD(WM, AudioQuality), List(GetWmAudioQualityList<WM>), audio},
    };
}

PropertyTable WindowsMediaAudio()
{
    // Equally near values go to the earlier entry, so the order counts: 4 channels are as far from
    // 2 as from 6 and become 2, while 5 become 6.
    return {
        {SampleRate, LONG_FIELD(Audio, SampleRate), List(OneOf({44100})), {Passes, AudioMode}},
        {Channels, LONG_FIELD(Audio, Channels), List(OneOf({1, 2, 6})), {Passes, AudioMode, SampleRate}},
        {Bits, LONG_FIELD(Audio, BitsPerSample), List(OneOf({16, 24})), {Passes, AudioMode, SampleRate, Channels}},
    };
}

// These must be spelled like the names in WindowsMediaProperties. The passes are not among them;
// the audio mode depends on them too.
constexpr std::wstring_view VideoProperties[] = {VideoTemplate,  VideoMode,      L"VideoBitrate", L"VideoQuality",
                                                 L"ResolutionX", L"ResolutionY", L"FrameRate"};
constexpr VideoExtension VideoExtensions[] = {{KMT_PROFILEEXTENSION_VIDEO}};
constexpr VideoPart Video = {VideoProperties, VideoExtensions};
} // namespace

// constinit has these objects ready before any code runs, whatever the order in which files are
// initialized. The tables can't be constants of that kind, so the class holds functions that build
// them.
constinit const HelperClass CKMTranscoderProfileHelperWMA = {
    .key = KMT_PROFILETYPE_AUDIO_WINDOWSMEDIA,
    .iid = WMA::iid,
    .getProperties = WmaProperties,
    .getAudioProperties = BitsPerSampleAlone<WMA>,
};
constinit const HelperClass CKMTranscoderProfileHelperWMV = {
    .key = KMT_PROFILETYPE_VIDEO_WINDOWSMEDIA,
    .iid = WMV::iid,
    .getProperties = WmvProperties,
    .getAudioProperties = BitsPerSampleAlone<WMV>,
};
// The only one of the three with a video part. It points to a constant of static lifetime, so
// nobody has to release it.
constinit const HelperClass CKMTranscoderProfileHelperWindowsMedia = {
    .key = KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC,
    .iid = WindowsMedia::iid,
    .getProperties = WindowsMediaProperties,
    .getAudioProperties = WindowsMediaAudio,
    .pVideoPart = &Video,
    .needsDefaultProfile = true,
};
} // namespace ProfileHelpers
