// MPEG-1 and MPEG-2 with their disc formats, and the recompilation of DVDs.
#include "KMTTranscoder/ProfileSchema/ProfileDefinitions.h"

#include <KMTProfileProperties.h>

namespace KMTProfile
{
namespace
{
namespace General = KMTGeneralProperty;
namespace Video = KMTVideoProperty;
namespace Audio = KMTAudioProperty;

constexpr wchar_t Mpeg1[] = L"Encoding.Video.Mpeg1";
constexpr wchar_t Mpeg2[] = L"Encoding.Video.Mpeg2";
constexpr wchar_t Vcd[] = L"Encoding.Video.Vcd";
constexpr wchar_t Svcd[] = L"Encoding.Video.Svcd";
constexpr wchar_t Dvd[] = L"Encoding.Video.Dvd";
constexpr wchar_t HdDvd[] = L"Encoding.Video.HdDvd";
constexpr wchar_t BdHdmv[] = L"Encoding.Video.BdHdmv";
constexpr wchar_t BdSesf[] = L"Encoding.Video.BdSesf";
constexpr wchar_t BdCsesf[] = L"Encoding.Video.BdCsesf";

constexpr wchar_t MpegAudio[] = L"Encoding.Audio.Mpeg2";
constexpr wchar_t Ac3[] = L"Encoding.Audio.Ac3";
constexpr wchar_t Lpcm[] = L"Encoding.Audio.Lpcm";

constexpr wchar_t PassThroughDisabled[] = L"PassThrough.Disabled";
constexpr wchar_t PassThroughEnabled[] = L"PassThrough.Enabled";

// Frame rates that a format takes.
enum FrameRates
{
    Film25, // 24 Hz and the rates of 50 Hz countries
    Film30, // the rates of 60 Hz countries
    Pal,
    Ntsc,
};
ProfilePropertyRestriction MakeFrameRateList(FrameRates rates)
{
    switch (rates)
    {
    case Film25:
        return MakeList({24.0, 25.0, 50.0});
    case Film30:
        return MakeList({23.97, 29.97, 30.0, 59.94, 60.0});
    case Pal:
        return MakeList({25.0});
    case Ntsc:
        return MakeList({29.97});
    }
    return MakeEmptyList();
}

std::set<LONG> MultiplesOf16(LONG maximum)
{
    std::set<LONG> values;
    for (LONG value = 0; value <= maximum; value += 16)
        values.insert(value);
    return values;
}

// ---------------------------------------------------------------------------------------------------------- picture
struct Size
{
    LONG width, height;
};
struct Aspect
{
    LONG x, y;
};
// 0:0 and -1:-1 leave the aspect ratio open.
constexpr Aspect OpenAspects[] = {{0, 0}, {-1, -1}};

void AddSizeRules(RuleList& rules)
{
    const struct
    {
        const wchar_t* encoding;
        FrameRates rates;
        std::vector<Aspect> aspects;
        std::vector<Size> sizes;
    } formats[] = {
        {Vcd, Film25, {{4, 3}}, {{352, 288}}},
        {Vcd, Film30, {{4, 3}}, {{352, 240}}},
        {Svcd, Film25, {{4, 3}, {16, 9}}, {{480, 576}}},
        {Svcd, Film30, {{4, 3}, {16, 9}}, {{480, 480}}},
        {Dvd, Pal, {{4, 3}, {16, 9}}, {{720, 576}, {704, 576}, {352, 576}, {352, 288}}},
        {Dvd, Ntsc, {{4, 3}, {16, 9}}, {{720, 480}, {704, 480}, {352, 480}, {352, 240}}},
        {HdDvd, Film25, {{16, 9}}, {{1920, 1080}, {1440, 1080}, {1280, 1080}, {960, 1080}}},
        {HdDvd, Film25, {{4, 3}, {16, 9}}, {{720, 576}, {704, 576}, {544, 576}, {480, 576}, {352, 576}}},
        {HdDvd, Film30, {{16, 9}}, {{1920, 1080}, {1440, 1080}, {1280, 1080}, {960, 1080}}},
        {HdDvd, Film30, {{4, 3}, {16, 9}}, {{720, 480}, {704, 480}, {544, 480}, {480, 480}, {352, 480}}},
        {BdHdmv, Film25, {{16, 9}}, {{1920, 1080}}},
        {BdHdmv, Film25, {{4, 3}, {16, 9}}, {{720, 576}}},
        {BdHdmv, Film30, {{16, 9}}, {{1920, 1080}}},
        {BdHdmv, Film30, {{4, 3}, {16, 9}}, {{720, 480}}},
        {BdSesf, Film25, {{16, 9}}, {{1920, 1080}, {1440, 1080}, {1280, 1080}, {960, 1080}}},
        {BdSesf, Film25, {{4, 3}, {16, 9}}, {{720, 576}, {704, 576}, {544, 576}, {480, 576}, {352, 576}, {352, 288}}},
        {BdSesf, Film30, {{16, 9}}, {{1920, 1080}, {1440, 1080}, {1280, 1080}, {960, 1080}}},
        {BdSesf, Film30, {{4, 3}, {16, 9}}, {{720, 480}, {704, 480}, {544, 480}, {480, 480}, {352, 480}, {352, 240}}},
        {BdCsesf, Film25, {{4, 3}, {16, 9}}, {{720, 576}, {704, 576}, {544, 576}, {480, 576}, {352, 576}}},
        {BdCsesf, Film30, {{4, 3}, {16, 9}}, {{720, 480}, {704, 480}, {544, 480}, {480, 480}, {352, 480}}},
    };
    for (const auto& format : formats)
    {
        std::vector<Aspect> aspects = format.aspects;
        aspects.insert(aspects.end(), std::begin(OpenAspects), std::end(OpenAspects));
        for (const Size& size : format.sizes)
            for (const Aspect& aspect : aspects)
                for (const Size& allowed : {size, Size{0, 0}}) // 0 x 0: the source's
                    AddRule(rules, {{Video::Encoding, MakeList({format.encoding})},
                                    {Video::FrameRate, MakeFrameRateList(format.rates)},
                                    {Video::Width, MakeList({allowed.width})},
                                    {Video::Height, MakeList({allowed.height})},
                                    {Video::AspectRatioX, MakeList({aspect.x})},
                                    {Video::AspectRatioY, MakeList({aspect.y})}});
    }
}

void AddGopRules(RuleList& rules)
{
    const ProfilePropertyRestriction dvd = MakeList({Dvd});
    const ProfilePropertyRestriction common = MakeList({Mpeg1, Mpeg2, Vcd, Svcd, HdDvd});
    const ProfilePropertyRestriction bluRay = MakeList({BdHdmv, BdSesf, BdCsesf});
    const struct
    {
        const ProfilePropertyRestriction& encodings;
        FrameRates rates;
        LONG minimum, maximum;
    } limits[] = {
        {dvd, Pal, 10, 15},       {common, Film25, 10, 15}, {dvd, Ntsc, 12, 18},
        {common, Film30, 12, 18}, {bluRay, Film25, 10, 12}, {bluRay, Film30, 12, 15},
    };
    for (const auto& limit : limits)
        AddRule(rules, {{Video::Encoding, limit.encodings},
                        {Video::FrameRate, MakeFrameRateList(limit.rates)},
                        {Video::MaxGopSize, MakeRange(12, limit.minimum, limit.maximum, 1)}});
}

void AddBitrateRules(RuleList& rules)
{
    const struct
    {
        ProfilePropertyRestriction encodings;
        LONG bitrate, peakBitrate; // defaults
        LONG minimum, maximum;
    } limits[] = {
        {MakeList({Vcd}), 1100000, 1100000, 900000, 1100000},
        {MakeList({Svcd}), 2100000, 2100000, 1600000, 2600000},
        {MakeList({Dvd, BdCsesf}), 4800000, 9800000, 2000000, 9800000},
        {MakeList({Mpeg2}), 4800000, 40000000, 1000000, 40000000},
        {MakeList({BdHdmv, BdSesf}), 20000000, 20000000, 1000000, 40000000},
        {MakeList({HdDvd}), 10000000, 10000000, 1000000, 29400000},
        {MakeList({Mpeg1}), 5000000, 5000000, 1000, 10000000},
    };
    for (const auto& limit : limits)
    {
        AddRule(rules, {{Video::Encoding, limit.encodings},
                        {Video::Bitrate, MakeRange(limit.bitrate, limit.minimum, limit.maximum, 1000)}});
        AddRule(rules, {{Video::Encoding, limit.encodings},
                        {Video::MaxBitrate, MakeRange(limit.peakBitrate, limit.minimum, limit.maximum, 1000)}});
    }
}

// ------------------------------------------------------------------------------------------------------------ sound
void AddAudioRules(ProfileDefinition& mpeg)
{
    const struct
    {
        const wchar_t* videoEncoding;
        FrameRates rates;
        std::vector<const wchar_t*> audioEncodings;
    } formats[] = {
        {Mpeg1, Film25, {MpegAudio}},
        {Mpeg1, Film30, {MpegAudio}},
        {Vcd, Film25, {MpegAudio}},
        {Vcd, Film30, {MpegAudio}},
        {Svcd, Film25, {MpegAudio}},
        {Svcd, Film30, {MpegAudio}},
        {HdDvd, Film25, {Lpcm, Ac3}},
        {HdDvd, Film30, {Lpcm, Ac3}},
        {BdHdmv, Film25, {Lpcm, Ac3}},
        {BdHdmv, Film30, {Lpcm, Ac3}},
        {Mpeg2, Film25, {MpegAudio, Lpcm, Ac3}},
        {Mpeg2, Film30, {Lpcm, Ac3}},
        {Dvd, Pal, {MpegAudio, Lpcm, Ac3}},
        {Dvd, Ntsc, {Lpcm, Ac3}},
        {BdSesf, Film25, {MpegAudio, Lpcm, Ac3}},
        {BdSesf, Film30, {Lpcm, Ac3}},
        {BdCsesf, Film25, {MpegAudio, Lpcm, Ac3}},
        {BdCsesf, Film30, {Lpcm, Ac3}},
    };
    const ProfilePropertyRestriction none = MakeEmptyList();
    const ProfilePropertyRestriction sampleRate48 = MakeList({48000});
    const auto& all = mpeg.descriptions;

    for (const auto& format : formats)
        for (const wchar_t* audioEncoding : format.audioEncodings)
        {
            const auto add = [&](const wchar_t* passThrough, std::initializer_list<RuleEntry> entries) {
                Rule rule = {{Video::Encoding, MakeList({format.videoEncoding})},
                             {Video::FrameRate, MakeFrameRateList(format.rates)},
                             {Audio::PassThrough, MakeList({passThrough})},
                             {Audio::Encoding, MakeList({audioEncoding})}};
                rule.insert(rule.end(), entries);
                AddRule(mpeg.rules, rule);
            };
            // Copied sound stays as it is.
            add(PassThroughEnabled, {{Audio::BitsPerSample, none}});
            add(PassThroughEnabled, {{Audio::SampleRate, none}});
            add(PassThroughEnabled, {{Audio::Channels, none}, {Audio::Bitrate, none}});
            if (audioEncoding == MpegAudio)
            {
                add(PassThroughDisabled, {{Audio::BitsPerSample, MakeList({16})}});
                add(PassThroughDisabled, {{Audio::SampleRate, all.at(Audio::SampleRate)}});
                add(PassThroughDisabled, {{Audio::Channels, MakeList({2})}, {Audio::Bitrate, all.at(Audio::Bitrate)}});
                add(PassThroughDisabled, {{Audio::Channels, MakeList({1})},
                                          {Audio::Bitrate, MakeList({192000, 32000, 48000, 56000, 64000, 80000, 96000,
                                                                     112000, 128000, 160000})}});
            }
            else if (audioEncoding == Ac3)
            {
                add(PassThroughDisabled, {{Audio::BitsPerSample, all.at(Audio::BitsPerSample)}});
                add(PassThroughDisabled, {{Audio::SampleRate, sampleRate48}});
                add(PassThroughDisabled, {{Audio::Channels, all.at(Audio::Channels)}, {Audio::Bitrate, none}});
            }
            else
            {
                add(PassThroughDisabled, {{Audio::BitsPerSample, MakeList({16})}});
                add(PassThroughDisabled, {{Audio::SampleRate, sampleRate48}});
                add(PassThroughDisabled, {{Audio::Channels, MakeList({2})}, {Audio::Bitrate, none}});
            }
        }
}
} // namespace

ProfilePropertyRestriction GetPassThroughDescription()
{
    return MakeList({PassThroughDisabled, PassThroughEnabled});
}

PropertyDescriptions GetPictureProperties()
{
    const ProfilePropertyRestriction correction = MakeRange(0, -256, 256, 1);
    const ProfilePropertyRestriction flag = MakeList({0, -1}); // -1: on
    return {
        {Video::Contrast, correction},
        {Video::Luminance, correction},
        {Video::Saturation, correction},
        {Video::DenoiseStrength, MakeRange(50, 0, 100, 1)},
        {Video::SignalType, MakeList({L"SignalType.PassThrough", L"SignalType.Progressive", L"SignalType.TopFieldFirst",
                                      L"SignalType.BottomFieldFirst"})},
        {Video::Deinterlacing, MakeList({L"Deinterlacing.Blend", L"Deinterlacing.Weave",
                                         L"Deinterlacing.InterpolateAdaptive", L"Deinterlacing.MotionAdaptive"})},
        {Video::Resizing,
         MakeList({L"Resizing.Bilinear", L"Resizing.Bicubic", L"Resizing.Lanczos", L"Resizing.SimpleBilinear",
                   L"Resizing.SimpleBicubic", L"Resizing.SimpleLanczos", L"Resizing.SuperResolution"})},
        {Video::FramePlacement,
         MakeList({L"FramePlacement.Letterbox", L"FramePlacement.Stretch", L"FramePlacement.PanAndScan"})},
        {Video::FramerateConversion,
         MakeList({L"FramerateConversion.Standard", L"FramerateConversion.None", L"FramerateConversion.Interpolate"})},
        {Video::AisrModel, MakeList({L"KMT.AISR.Model.none", L"KMT.AISR.Model.upconv7", L"KMT.AISR.Model.espcn"})},
        {Video::AisrHwa, flag},
        {Video::AisrHwaEngine, flag},
        {Video::AisrLuidLow, MakeRange(0, 0, 0xFFFFFFFF, 1)}, // the two halves of a display adapter's id
        {Video::AisrLuidHigh, MakeRange(0, INT32_MIN, INT32_MAX, 1)},
    };
}

ProfileDefinition ProfileMpeg()
{
    const std::set<LONG> widths = MultiplesOf16(2048);
    std::set<LONG> heights = widths;
    heights.insert(1080);
    ProfileDefinition mpeg = {
        .defaultStreams = {StreamKind_Video, StreamKind_Audio},
        .descriptions = {
            {Video::Encoding, MakeList({Mpeg2, Mpeg1, Vcd, Svcd, Dvd, HdDvd, BdHdmv, BdSesf, BdCsesf})},
            {Video::Width, MakeListFromSet(widths)},
            {Video::Height, MakeListFromSet(heights)},
            {Video::AspectRatioX, MakeList({0, 4, 16, -1})},
            {Video::AspectRatioY, MakeList({0, 3, 9, -1})},
            {Video::SquarePixel, MakeList({0})},
            {Video::MaxGopSize, MakeRange(12, 10, 18, 1)},
            {Video::MaxConsecutiveBFrames, MakeList({2, 0, 1})},
            {Video::BitrateMode, MakeList({L"BitrateMode.Average", L"BitrateMode.Constant"})},
            {Video::Bitrate, MakeRange(8500000, 1000, 40000000, 1000)},
            {Video::MaxBitrate, MakeRange(40000000, 1000, 40000000, 1000)},
            {Video::EncodingQuality, MakeRange(1.0, 0.0, 1.0, 0.001)},
            {Video::FrameRate, MakeList({25.0, 23.97, 24.0, 29.97, 30.0, 50.0, 59.94, 60.0})},
            {Audio::Encoding, MakeList({MpegAudio, Ac3, Lpcm})},
            {Audio::Channels, MakeList({2, 1, 5, 6})},
            {Audio::BitsPerSample, MakeList({16, 8, 24, 32})},
            {Audio::SampleRate, MakeList({48000, 32000, 44100})},
            {Audio::Bitrate, MakeList({224000, 32000, 48000, 56000, 64000, 80000, 96000, 112000, 128000, 160000, 192000,
                                       256000, 320000, 384000})},
            {Audio::PassThrough, GetPassThroughDescription()},
        }};
    mpeg.descriptions.merge(GetPictureProperties());
    mpeg.descriptions.merge(GetMixingProperties());

    AddSizeRules(mpeg.rules);
    for (const Aspect& aspect : {Aspect{4, 3}, Aspect{16, 9}, OpenAspects[0], OpenAspects[1]})
        AddRule(mpeg.rules, {{Video::Encoding, MakeList({Mpeg1, Mpeg2})},
                             {Video::FrameRate, mpeg.descriptions.at(Video::FrameRate)},
                             {Video::Width, mpeg.descriptions.at(Video::Width)},
                             {Video::Height, mpeg.descriptions.at(Video::Height)},
                             {Video::AspectRatioX, MakeList({aspect.x})},
                             {Video::AspectRatioY, MakeList({aspect.y})}});
    AddGopRules(mpeg.rules);
    AddBitrateRules(mpeg.rules);
    AddAudioRules(mpeg);
    return mpeg;
}

ProfileDefinition ProfileDvdRecompilation()
{
    const ProfilePropertyRestriction flag = MakeList({0, 1});
    return {.defaultStreams = {StreamKind_General},
            .descriptions = {
                {General::TargetSize, MakeRange(4675430400, 0, INT64_MAX, 1)}, // bytes
                {General::SplitSize, MakeRange(1073739776, 0, INT64_MAX, 1)},  // 1 GiB less a sector
                {General::Threads, MakeRange(0, 0, 64, 1)},
                {General::QualityFocus, MakeList({L"QualityFocus.MainMovie", L"QualityFocus.ExtraTitles"})},
                {General::Puo, flag},
                {General::LayerBreak, flag},
                {General::KeepMenus, flag},
                {General::AecMode, MakeList({L"AecMode.Sharp", L"AecMode.SharpMax", L"AecMode.Smooth",
                                             L"AecMode.SmoothMax", L"AecMode.None"})},
            }};
}
} // namespace KMTProfile
