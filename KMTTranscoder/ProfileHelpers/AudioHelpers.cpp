// The helpers of the audio formats, each with the properties of its Audio extension; and FLV, whose sound is MP3.
#include "KMTTranscoder/ProfileHelpers/HelperClass.h"
#include "KMTTranscoder/ProfileSchema/AacCapabilities.h"
#include "KMTTranscoder/ProfileSchema/AudioFormats.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/Dictionary.h"

namespace ProfileHelpers
{
namespace
{
using AAC = IKMTranscoderProfileAAC;
using FLV = IKMTranscoderProfileFLV;
using MP3 = IKMTranscoderProfileMP3;
using Vorbis = IKMTranscoderProfileOGGVorbis;
using Wave = IKMTranscoderProfileWave;
using Audio = IKMTranscoderProfileExtensionAudio;
using Dictionary::CKMTDictionary;

// ------------------------------------------------------------------------------------------------------- fixed lists
PropertyTable WaveProperties()
{
    // These fields belong to the wave profile itself, not to its Audio extension, which is why the
    // Wave helper below has no audio table.
    return {
        {L"SampleRate", LONG_FIELD(Wave, SampleRate), List(OneOf(WaveSampleRates))},
        {L"Channels", LONG_FIELD(Wave, Channels), List(OneOf(MonoAndStereo))},
        {L"BitsPerSample", LONG_FIELD(Wave, BitsPerSample), List(OneOf(WaveBitsPerSample))},
    };
}

// For formats whose three lists don't depend on any other setting. The parameters share one type,
// so lists passed in the wrong order would still compile.
PropertyTable FixedAudio(Restriction channels, Restriction sampleRates, Restriction bits)
{
    return {
        {L"Channels", LONG_FIELD(Audio, Channels), List(channels)},
        {L"SampleRate", LONG_FIELD(Audio, SampleRate), List(sampleRates)},
        {L"BitsPerSample", LONG_FIELD(Audio, BitsPerSample), List(bits)},
    };
}

// --------------------------------------------------------------------------------------------------------------- AAC
template <class T, auto GetRange> Restriction AacRange(Settings& settings, double step)
{
    // The range depends on four settings: two from the AAC profile here and two from its Audio
    // extension below. They are the ones that AacProperties names in its format list, and the two
    // places have to agree.
    const CComBSTR encoding = settings.Read(&AAC::GetEncodingMode), mode = settings.Read(&AAC::GetBitrateMode);
    const Settings::Audio audio = settings.ReadAudioExtension();
    // T follows the result type of GetRange, LONG for bitrates and double for qualities. Starting
    // at 0 gives a range of 0 to 0 if GetRange leaves the results alone.
    T minimum = 0, maximum = 0;
    GetRange(encoding, mode, audio.channels, audio.sampleRate, &minimum, &maximum);
    return {.minimum = double(minimum), .maximum = double(maximum), .step = step};
}

PropertyTable AacProperties()
{
    const auto bitrates = [](Settings& settings) { return AacRange<LONG, GetAacBitrateRange>(settings, 1000); };
    const auto qualities = [](Settings& settings) { return AacRange<double, GetAacVbrQualityRange>(settings, 0.001); };
    const auto passes = [](Settings& settings) {
        // Only average bitrate allows a second pass: "abr" offers 1 and 2, while "vbr" and "cbr"
        // offer just 1.
        return settings.Read(&AAC::GetBitrateMode) == L"abr" ? OneOf({1, 2}) : OneOf({1});
    };
    // Names the settings from which a row's allowed values are computed; Channels and SampleRate
    // are rows of AacAudio. A row whose function reads another setting has to name it too. Rows
    // with fixed lists name none.
    const Names format = {L"EncodingMode", L"AudioBitrateMode", L"Channels", L"SampleRate"};
    return {
        {L"EncodingMode", TEXT_FIELD(AAC, EncodingMode), List(OneOf({L"lc", L"he", L"auto"}))},
        {L"AudioBitrateMode", TEXT_FIELD(AAC, BitrateMode), List(OneOf({L"vbr", L"abr", L"cbr"}))},
        {L"AudioBitrate", LONG_FIELD(AAC, Bitrate), Range(bitrates), format, BitsPerSec},
        {L"AudioQuality", DOUBLE_FIELD(AAC, Quality), Range(qualities), format},
        {L"EncodingPass", LONG_FIELD(AAC, EncodingPass), List(passes), {L"AudioBitrateMode"}},
    };
}

// The template argument picks the function that fills the list, so channels and sample rates share
// this code. Both depend on the encoding mode alone.
template <auto GetChoices> Restriction AacChoices(Settings& settings)
{
    std::vector<LONG> choices;
    GetChoices(choices, settings.Read(&AAC::GetEncodingMode));
    return OneOf(choices);
}

PropertyTable AacAudio()
{
    return {
        {L"Channels", LONG_FIELD(Audio, Channels), List(AacChoices<GetAacChannelChoices>), {L"EncodingMode"}},
        {L"SampleRate", LONG_FIELD(Audio, SampleRate), List(AacChoices<GetAacSampleRateChoices>), {L"EncodingMode"}},
    };
}

// ------------------------------------------------------------------------------------------------------- MP3 and FLV
constexpr wchar_t FlvMp3Mode[] = L"MP3_FHG_Surround";

bool IsMp3Pro(const wchar_t* mode)
{
    // Goes by the encoder format that the dictionary gives for the name, not by the text, so
    // different names can count as the same format.
    return CKMTDictionary<KaAudioEncFormat>::Lookup(mode) == KaAudioEnc_MP3Pro;
}

// The mode is a parameter because an MP3 profile has one to read and FLV passes its fixed one. The
// mode picks the table; channels and sample rate then pick the steps in it.
Restriction GetMp3BitrateList(const wchar_t* mode, Settings& settings)
{
    const Settings::Audio audio = settings.ReadAudioExtension();
    return OneOf(IsMp3Pro(mode) ? GetBitrateSteps(Mp3ProBitrateRangeTable, audio.channels, audio.sampleRate)
                                : GetBitrateSteps(Mp3BitrateRangeTable, audio.channels, audio.sampleRate));
}

Restriction GetMp3SampleRateList(const wchar_t* mode, Settings& settings)
{
    // MP3Pro starts at 32000 whatever the channels; otherwise stereo starts at 16000 and other
    // channel counts have no lower limit.
    const LONG lowest = IsMp3Pro(mode) ? 32000 : settings.Read(&Audio::GetChannels) == 2 ? 16000 : 0;
    Restriction list = OneOf(Mp3SampleRates);
    // A rate equal to the limit stays. In stereo without MP3Pro, 11025 would be dropped and 16000
    // kept; in mono both would stay.
    std::erase_if(list.values, [lowest](const Value& rate) { return std::get<LONG>(rate) < lowest; });
    return list;
}

PropertyTable Mp3Properties()
{
    // Reads the mode on each call, so the list follows the profile's current mode.
    const auto bitrates = [](Settings& settings) {
        return GetMp3BitrateList(settings.Read(&MP3::GetMp3Mode), settings);
    };
    const Restriction modes = OneOf({L"MP3_Normal", L"MP3_MP3Pro", L"MP3_Thomson_MP3Pro", L"MP3_FHG_Surround"});
    // The choices build on each other in one direction: mode and channels limit the sample rate,
    // and all three limit the bitrate. A dependency the other way would make a circle.
    return {
        {L"Mode", TEXT_FIELD(MP3, Mp3Mode), List(modes)},
        {L"AudioQuality", DOUBLE_FIELD(MP3, Quality), Range(Restriction{0.0, 1.0, 1.0})},
        {L"AudioBitrate", LONG_FIELD(MP3, Bitrate), List(bitrates), {L"Mode", L"Channels", L"SampleRate"}, BitsPerSec},
    };
}

PropertyTable Mp3Audio()
{
    const auto rates = [](Settings& settings) {
        return GetMp3SampleRateList(settings.Read(&MP3::GetMp3Mode), settings);
    };
    // Channels are free of the mode, so they can be settled first; the sample rates then follow
    // from both.
    return {
        {L"Channels", LONG_FIELD(Audio, Channels), List(OneOf(MonoAndStereo))},
        {L"SampleRate", LONG_FIELD(Audio, SampleRate), List(rates), {L"Mode", L"Channels"}},
    };
}

PropertyTable FlvProperties()
{
    const auto bitrates = [](Settings& settings) { return GetMp3BitrateList(FlvMp3Mode, settings); };
    // Width and height share one range, 0 to 2048 in steps of 16. For example, 720 is 45 steps,
    // while 1080 falls between 1072 and 1088.
    const Allowed size = Range(Between({0, 2048, 16}));
    // The audio bitrate names no mode as a dependency, unlike the MP3 row, because the mode is a
    // constant here.
    return {
        {L"ResolutionX", LONG_FIELD(FLV, ResolutionX), size, {}, Pixel},
        {L"ResolutionY", LONG_FIELD(FLV, ResolutionY), size, {}, Pixel},
        {L"FrameRate", DOUBLE_FIELD(FLV, FrameRate), List(CommonFrameRates())},
        {L"VideoBitrate", LONG_FIELD(FLV, VideoBitrate), Range(Between({1000, 30000000, 1000})), {}, BitsPerSec},
        {L"AudioBitrate", LONG_FIELD(FLV, AudioBitrate), List(bitrates), {L"Channels", L"SampleRate"}, BitsPerSec},
    };
}

PropertyTable FlvAudio()
{
    // Uses the same constant mode as the bitrates in FlvProperties. If the two differed, a sample
    // rate could be offered that the bitrate list wasn't made for.
    const auto rates = [](Settings& settings) { return GetMp3SampleRateList(FlvMp3Mode, settings); };
    return {
        {L"Channels", LONG_FIELD(Audio, Channels), List(OneOf(MonoAndStereo))},
        {L"SampleRate", LONG_FIELD(Audio, SampleRate), List(rates), {L"Channels"}},
    };
}

// ------------------------------------------------------------------------------------------------------------ Vorbis
bool IsVorbisVariable(Settings& settings)
{
    // Compares the dictionary's value for the mode, so the bitrate list and the quality range
    // agree on what counts as variable.
    return CKMTDictionary<KoEncBitrateMode>::Lookup(settings.Read(&Vorbis::GetBitrateMode)) == KoEncBitrate_Variable;
}

Restriction GetVorbisBitrateList(Settings& settings)
{
    const bool isVariable = IsVorbisVariable(settings);
    const Settings::Audio audio = settings.ReadAudioExtension();
    // With a variable bitrate, 96000 is the only choice and channels and sample rate don't matter;
    // otherwise they pick the steps from the table.
    return isVariable ? OneOf({96000})
                      : OneOf(GetBitrateSteps(VorbisBitrateRangeTable, audio.channels, audio.sampleRate));
}

Restriction GetVorbisQualityRange(Settings& settings)
{
    // A variable bitrate allows qualities from 0.5 to 1.0 in steps of 0.001. In the other mode
    // both ends are 1.0, which leaves a single value.
    return {IsVorbisVariable(settings) ? 0.5 : 1.0, 1.0, 0.001};
}

PropertyTable VorbisProperties()
{
    // The bitrate needs all three settings because its table goes by channels and sample rate; the
    // quality depends on the mode alone.
    const Names format = {L"AudioBitrateMode", L"Channels", L"SampleRate"};
    return {
        {L"AudioBitrateMode", TEXT_FIELD(Vorbis, BitrateMode), List(OneOf({L"abr", L"vbr"}))},
        {L"AudioBitrate", LONG_FIELD(Vorbis, Bitrate), List(GetVorbisBitrateList), format, BitsPerSec},
        {L"AudioQuality", DOUBLE_FIELD(Vorbis, Quality), Range(GetVorbisQualityRange), {L"AudioBitrateMode"}},
    };
}

// Both lists are fixed, so they name no dependencies, and the bitrates can build on them without a
// circle.
PropertyTable VorbisAudio()
{
    return {
        {L"Channels", LONG_FIELD(Audio, Channels), List(OneOf(VorbisChannels))},
        {L"SampleRate", LONG_FIELD(Audio, SampleRate), List(OneOf(VorbisSampleRates))},
    };
}
} // namespace

// Constant initialization makes the helpers usable from other static initializers. They hold
// functions, not tables, so a table is built when its function is called.
constinit const HelperClass CKMTranscoderProfileHelperAAC = {
    .key = KMT_PROFILETYPE_AUDIO_AAC,
    .iid = AAC::iid,
    .getProperties = AacProperties,
    .needsStep = true,
    .getAudioProperties = AacAudio,
};
// This format has no properties of its own in the table, only those of its Audio extension, so
// getProperties is left out. AIFF and Flac do the same.
constinit const HelperClass CKMTranscoderProfileHelperAC3 = {
    .key = KMT_PROFILETYPE_AUDIO_AC3,
    .iid = IKMTranscoderProfileAC3::iid,
    .getAudioProperties = [] { return FixedAudio(OneOf(Ac3Channels), OneOf(Ac3SampleRates), OneOf(Ac3BitsPerSample)); },
};
constinit const HelperClass CKMTranscoderProfileHelperAIFF = {
    .key = KMT_PROFILETYPE_AUDIO_AIFF,
    .iid = IKMTranscoderProfileAIFF::iid,
    .getAudioProperties =
        [] { return FixedAudio(OneOf(MonoAndStereo), OneOf(AiffSampleRates), OneOf(AiffBitsPerSample)); },
};
// The bit depth is a list with one entry, so 16 is the only choice.
constinit const HelperClass CKMTranscoderProfileHelperFlac = {
    .key = KMT_PROFILETYPE_AUDIO_FLAC,
    .iid = IKMTranscoderProfileFlac::iid,
    .getAudioProperties = [] { return FixedAudio(OneOf(MonoAndStereo), OneOf(FlacSampleRates), OneOf({16})); },
};
// The video settings and the audio bitrate are in the first table; channels and sample rate come
// from the Audio extension in the second.
constinit const HelperClass CKMTranscoderProfileHelperFLV = {
    .key = KMT_PROFILETYPE_VIDEO_FLV,
    .iid = FLV::iid,
    .getProperties = FlvProperties,
    .needsStep = true,
    .getAudioProperties = FlvAudio,
};
constinit const HelperClass CKMTranscoderProfileHelperMP3 = {
    .key = KMT_PROFILETYPE_AUDIO_MP3,
    .iid = MP3::iid,
    .getProperties = Mp3Properties,
    .getAudioProperties = Mp3Audio,
};
constinit const HelperClass CKMTranscoderProfileHelperOGGVorbis = {
    .key = KMT_PROFILETYPE_AUDIO_OGG_VORBIS,
    .iid = Vorbis::iid,
    .getProperties = VorbisProperties,
    .needsStep = true,
    .getAudioProperties = VorbisAudio,
};
// Has no getAudioProperties, because WaveProperties already covers channels, sample rate and bits
// per sample.
constinit const HelperClass CKMTranscoderProfileHelperWave = {
    .key = KMT_PROFILETYPE_AUDIO_WAVE,
    .iid = Wave::iid,
    .getProperties = WaveProperties,
};
// Stands for the extension itself and not for a format, so it carries only the key and the
// interface. What its fields allow depends on the format, and each format's helper above that uses
// the extension brings its own table for it.
constinit const HelperClass CKMTranscoderProfileExtensionHelperAudio = {
    .key = KMT_PROFILEEXTENSION_AUDIO,
    .iid = Audio::iid,
};
} // namespace ProfileHelpers
