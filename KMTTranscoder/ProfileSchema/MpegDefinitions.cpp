// MPEG-1 and MPEG-2 with their disc formats, and the recompilation of DVDs.
#include "Interfaces/KMTProfileValues.h"
#include "KMTTranscoder/ProfileSchema/MpegFormats.h"
#include "KMTTranscoder/ProfileSchema/ProfileDefinitions.h"

#include <KMTProfileProperties.h>

namespace KMTProfile
{
namespace
{
namespace General = KMTGeneralProperty;
namespace Video = KMTVideoProperty;
namespace Audio = KMTAudioProperty;

using KMTVideoEncoding::BdCsesf;
using KMTVideoEncoding::BdHdmv;
using KMTVideoEncoding::BdSesf;
using KMTVideoEncoding::Dvd;
using KMTVideoEncoding::HdDvd;
using KMTVideoEncoding::Mpeg1;
using KMTVideoEncoding::Mpeg2;
using KMTVideoEncoding::Svcd;
using KMTVideoEncoding::Vcd;

// Has a name of its own because Mpeg2 already means the video encoding here. As a reference it
// keeps the address of the original, on which the pointer comparisons below rely.
constexpr auto& MpegAudio = KMTAudioEncoding::Mpeg2;
using KMTAudioEncoding::Ac3;
using KMTAudioEncoding::Lpcm;

constexpr auto& PassThroughDisabled = KMTPassThrough::Disabled;
constexpr auto& PassThroughEnabled = KMTPassThrough::Enabled;

// The rules have no property for the TV standard. They tell it by the frame rate, so most are
// added once for each of the two.
constexpr KDxStreamFormats Standards[] = {KDX_FORMAT_PAL, KDX_FORMAT_NTSC};

KDxStreamTypes TypeOf(const wchar_t* encoding)
{
    return Dictionary::CKMTDictionary<KDxStreamTypes>::Lookup(encoding);
}

// The frame rates of 50 Hz countries with 24 Hz, or those of 60 Hz countries; a DVD has one of each.
ProfilePropertyRestriction MakeFrameRateList(const wchar_t* encoding, KDxStreamFormats standard)
{
    // The two longer lists share no value: 24.0 belongs to PAL and 23.97 to NTSC. A frame rate
    // therefore picks the rules of one standard only. Together they hold the same eight rates as
    // the description of FrameRate in ProfileMpeg, and a rate added there needs a place here as
    // well.
    if (TypeOf(encoding) == KDX_TYPE_DVD)
        return MakeList({standard == KDX_FORMAT_PAL ? 25.0 : 29.97});
    return standard == KDX_FORMAT_PAL ? MakeList({24.0, 25.0, 50.0}) : MakeList({23.97, 29.97, 30.0, 59.94, 60.0});
}

// ---------------------------------------------------------------------------------------------------------- picture
struct Aspect
{
    LONG x, y;
};
// 0:0 and -1:-1 leave the aspect ratio open.
constexpr Aspect OpenAspects[] = {{0, 0}, {-1, -1}};

// Lists the aspect ratios allowed for a type at a given width. Each ratio other than 4:3 is taken
// as 16:9. A width with both gives four entries: 4:3, 16:9, 0:0 and -1:-1.
std::vector<Aspect> GetAspects(KDxStreamTypes type, LONG width)
{
    std::vector<Aspect> aspects;
    for (const KDxAspectRatio ratio : GetMpegAspectRatios(type, width))
        aspects.push_back(ratio == KDX_ASPECT_RATIO_4_3 ? Aspect{4, 3} : Aspect{16, 9});
    // Added even if the type names no ratio, so the result is never empty.
    aspects.insert(aspects.end(), std::begin(OpenAspects), std::end(OpenAspects));
    return aspects;
}

// Adds one rule for each combination of disc size and aspect ratio, and the same again for 0 x 0.
// A size with four ratios thus leads to eight rules. Width, height and both parts of the ratio
// stand in one rule because they are valid only together; apart, they would allow a ratio such as
// 4:9.
void AddSizeRules(RuleList& rules, const wchar_t* encoding, KDxStreamFormats standard)
{
    // The ratios depend on the width, so 0 x 0 is added within each size and takes over the ratios
    // of that size.
    for (const MpegSize& size : GetMpegDiscSizes(TypeOf(encoding), standard))
        for (const Aspect& aspect : GetAspects(TypeOf(encoding), size.width))
            for (const MpegSize& allowed : {size, MpegSize{0, 0}}) // 0 x 0: the source's
                AddRule(rules, {{Video::Encoding, MakeList({encoding})},
                                {Video::FrameRate, MakeFrameRateList(encoding, standard)},
                                {Video::Width, MakeList({allowed.width})},
                                {Video::Height, MakeList({allowed.height})},
                                {Video::AspectRatioX, MakeList({aspect.x})},
                                {Video::AspectRatioY, MakeList({aspect.y})}});
}

void AddGopRules(RuleList& rules)
{
    // The encodings of a rule have the same limits.
    const auto add = [&rules](std::initializer_list<const wchar_t*> encodings, KDxStreamFormats standard) {
        // The first encoding supplies both the frame rates and the GOP limits for the whole call,
        // so only encodings that agree in both may be listed together.
        const wchar_t* const first = *encodings.begin();
        AddRule(rules, {{Video::Encoding, MakeListFromSet(first, encodings)},
                        {Video::FrameRate, MakeFrameRateList(first, standard)},
                        {Video::MaxGopSize, MakeRange(12, GetMpegGopRange(TypeOf(first), standard))}});
    };
    for (const KDxStreamFormats standard : Standards)
    {
        // DVD stands alone because it has a single frame rate per standard. Listed after Mpeg1, it
        // would also be given 24 and 50.
        add({Dvd}, standard);
        add({Mpeg1, Mpeg2, Vcd, Svcd, HdDvd}, standard);
    }
    for (const KDxStreamFormats standard : Standards)
        add({BdHdmv, BdSesf, BdCsesf}, standard);
}

// Limits the bit rate and its peak for each encoding. Every encoding of ProfileMpeg stands in
// exactly one row, and the limits stay within those of the descriptions there, 1000 to 40000000.
void AddBitrateRules(RuleList& rules)
{
    const struct
    {
        ProfilePropertyRestriction encodings;
        LONG bitrate, peakBitrate; // defaults
        // Hold for the bit rate and the peak alike; only the defaults differ. For DVD both may go
        // from 2000000 to 9800000, but the first starts at 4800000 and the second at 9800000.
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
    // Two rules per row, so a choice of bit rate doesn't restrict the peak to certain values.
    for (const auto& limit : limits)
    {
        AddRule(rules, {{Video::Encoding, limit.encodings},
                        {Video::Bitrate, MakeRange(limit.bitrate, limit.minimum, limit.maximum, 1000)}});
        AddRule(rules, {{Video::Encoding, limit.encodings},
                        {Video::MaxBitrate, MakeRange(limit.peakBitrate, limit.minimum, limit.maximum, 1000)}});
    }
}

// ------------------------------------------------------------------------------------------------------------ sound
// With the frame rates of 60 Hz countries there is MPEG sound only where nothing else is allowed.
std::vector<const wchar_t*> GetAudioEncodings(KDxStreamTypes type, KDxStreamFormats standard)
{
    // Holds the pointers of the constants themselves, not copies of their text. AddAudioRules
    // compares these pointers.
    std::vector<const wchar_t*> encodings;
    for (const wchar_t* encoding : {MpegAudio, Lpcm, Ac3})
    {
        if (IsMpegAudioCodingAllowed(type, Dictionary::CKMTDictionary<KDxAudioCodingTypes>::Lookup(encoding)))
            encodings.push_back(encoding);
    }
    // The size is checked so that a type with MPEG sound alone keeps it; otherwise its list would
    // end up empty. The removal compares addresses, for which the array has to become a pointer.
    if (standard == KDX_FORMAT_NTSC && encodings.size() > 1)
        std::erase(encodings, &MpegAudio[0]);
    return encodings;
}

// Adds the sound rules for one video encoding and one standard: for each audio encoding three for
// copied sound and three for encoded sound. Channels and bit rate share a rule, as the bit rates
// can depend on the channel count, while sample size and sample rate are independent and get their
// own. The descriptions must be complete before the call, because some rules take their full lists
// from there.
void AddAudioRules(ProfileDefinition& mpeg, const wchar_t* videoEncoding, KDxStreamFormats standard)
{
    const ProfilePropertyRestriction none = MakeEmptyList();
    const ProfilePropertyRestriction sampleRate48 = MakeList({48000});
    // Refers to the descriptions while rules are being added. The two are separate members, so the
    // reference stays valid.
    const auto& all = mpeg.descriptions;

    for (const wchar_t* audioEncoding : GetAudioEncodings(TypeOf(videoEncoding), standard))
    {
        // The four conditions are the same for each rule of an audio encoding except for
        // PassThrough, which is therefore a parameter.
        const auto add = [&](const wchar_t* passThrough, std::initializer_list<RuleEntry> entries) {
            Rule rule = {{Video::Encoding, MakeList({videoEncoding})},
                         {Video::FrameRate, MakeFrameRateList(videoEncoding, standard)},
                         {Audio::PassThrough, MakeList({passThrough})},
                         {Audio::Encoding, MakeList({audioEncoding})}};
            rule.insert(rule.end(), entries);
            AddRule(mpeg.rules, rule);
        };
        // Copied sound stays as it is.
        add(PassThroughEnabled, {{Audio::BitsPerSample, none}});
        add(PassThroughEnabled, {{Audio::SampleRate, none}});
        add(PassThroughEnabled, {{Audio::Channels, none}, {Audio::Bitrate, none}});
        // Compares addresses, not text. That works because GetAudioEncodings returns the very
        // pointers of these constants.
        if (audioEncoding == MpegAudio)
        {
            add(PassThroughDisabled, {{Audio::BitsPerSample, MakeList({16})}});
            add(PassThroughDisabled, {{Audio::SampleRate, all.at(Audio::SampleRate)}});
            add(PassThroughDisabled, {{Audio::Channels, MakeList({2})}, {Audio::Bitrate, all.at(Audio::Bitrate)}});
            // Mono goes up to 192000 and starts there, while stereo can also have 224000, 256000,
            // 320000 and 384000.
            add(PassThroughDisabled, {{Audio::Channels, MakeList({1})},
                                      {Audio::Bitrate, MakeList({192000, 32000, 48000, 56000, 64000, 80000, 96000,
                                                                 112000, 128000, 160000})}});
        }
        else if (audioEncoding == Ac3)
        {
            add(PassThroughDisabled, {{Audio::BitsPerSample, all.at(Audio::BitsPerSample)}});
            add(PassThroughDisabled, {{Audio::SampleRate, sampleRate48}});
            // All channel counts of the description are possible, but there is no bit rate to
            // choose.
            add(PassThroughDisabled, {{Audio::Channels, all.at(Audio::Channels)}, {Audio::Bitrate, none}});
        }
        else
        {
            add(PassThroughDisabled, {{Audio::BitsPerSample, MakeList({16})}});
            add(PassThroughDisabled, {{Audio::SampleRate, sampleRate48}});
            // The bit rate of uncompressed sound follows from the rest: 48000 Hz, 2 channels and
            // 16 bits always make 1536000, so none is offered.
            add(PassThroughDisabled, {{Audio::Channels, MakeList({2})}, {Audio::Bitrate, none}});
        }
    }
}
} // namespace

// Outside the unnamed namespace because the definition of the MP4/AVC/HEVC encoder uses it too.
ProfilePropertyRestriction GetPassThroughDescription()
{
    return MakeList({PassThroughDisabled, PassThroughEnabled});
}

// Describes the picture processing that both the MPEG and the MP4/AVC/HEVC definitions offer. Each
// call returns a new collection, so callers may merge it into their own and drop what they don't
// support. The low half of the adapter's id is unsigned and the high half signed, as in the LUID
// of Windows, hence their different ranges.
PropertyDescriptions GetPictureProperties()
{
    const ProfilePropertyRestriction correction = MakeRange(0, ColorCorrectionRange);
    const ProfilePropertyRestriction flag = MakeList({0, -1}); // -1: on
    return {
        {Video::Contrast, correction},
        {Video::Luminance, correction},
        {Video::Saturation, correction},
        {Video::DenoiseStrength, MakeRange(NeutralDenoiseStrength, DenoiseStrengthRange)},
        {Video::SignalType, MakeList({KMTSignalType::PassThrough, KMTSignalType::Progressive,
                                      KMTSignalType::TopFieldFirst, KMTSignalType::BottomFieldFirst})},
        {Video::Deinterlacing, MakeList({KMTDeinterlacing::Blend, KMTDeinterlacing::Weave,
                                         KMTDeinterlacing::InterpolateAdaptive, KMTDeinterlacing::MotionAdaptive})},
        {Video::Resizing,
         MakeList({KMTResizing::Bilinear, KMTResizing::Bicubic, KMTResizing::Lanczos, KMTResizing::SimpleBilinear,
                   KMTResizing::SimpleBicubic, KMTResizing::SimpleLanczos, KMTResizing::SuperResolution})},
        {Video::FramePlacement,
         MakeList({KMTFramePlacement::Letterbox, KMTFramePlacement::Stretch, KMTFramePlacement::PanAndScan})},
        {Video::FramerateConversion, MakeList({KMTFramerateConversion::Standard, KMTFramerateConversion::None,
                                               KMTFramerateConversion::Interpolate})},
        {Video::AisrModel, MakeList({KMTAisrModel::None, KMTAisrModel::Upconv7, KMTAisrModel::Espcn})},
        {Video::AisrHwa, flag},
        {Video::AisrHwaEngine, flag},
        {Video::AisrLuidLow, MakeRange(0, 0, 0xFFFFFFFF, 1)}, // the two halves of a display adapter's id
        {Video::AisrLuidHigh, MakeRange(0, INT32_MIN, INT32_MAX, 1)},
    };
}

// Puts the descriptions together first and adds the rules afterwards, since several rules copy
// lists from the descriptions. These hold what any of the encodings can take, and the rules cut
// that down for each encoding. The default bit rate of 8500000, for instance, lies above the
// 1100000 that VCD allows, so the VCD rule brings its own.
ProfileDefinition ProfileMpeg()
{
    const std::vector<LONG> widths = GetMpegFreeSizes();
    std::vector<LONG> heights = widths;
    // Widths and heights share the free sizes; 1080 is added for the heights alone.
    heights.push_back(1080);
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
            {Video::BitrateMode, MakeList({KMTBitrateMode::Average, KMTBitrateMode::Constant})},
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
    // Both merges have to come before the rules below, so that these find the descriptions
    // complete.
    mpeg.descriptions.merge(GetPictureProperties());
    mpeg.descriptions.merge(GetMixingProperties());

    // Only the disc formats have fixed sizes. Mpeg1 and Mpeg2 are left out here and get the rules
    // of the next loop.
    for (const wchar_t* encoding : {Vcd, Svcd, Dvd, HdDvd, BdHdmv, BdSesf, BdCsesf})
        for (const KDxStreamFormats standard : Standards)
            AddSizeRules(mpeg.rules, encoding, standard);
    // There is no disc size to ask for, so the width is 0. Each rule carries the full lists of
    // widths and heights, which lets them combine freely; only the two parts of the aspect ratio
    // stay tied.
    for (const Aspect& aspect : GetAspects(KDX_TYPE_MPEG2, 0))
        AddRule(mpeg.rules, {{Video::Encoding, MakeList({Mpeg1, Mpeg2})},
                             {Video::FrameRate, mpeg.descriptions.at(Video::FrameRate)},
                             {Video::Width, mpeg.descriptions.at(Video::Width)},
                             {Video::Height, mpeg.descriptions.at(Video::Height)},
                             {Video::AspectRatioX, MakeList({aspect.x})},
                             {Video::AspectRatioY, MakeList({aspect.y})}});
    AddGopRules(mpeg.rules);
    AddBitrateRules(mpeg.rules);
    // Here all nine encodings take part, each with both standards, which makes 18 calls.
    for (const wchar_t* encoding : {Mpeg1, Vcd, Svcd, HdDvd, BdHdmv, Mpeg2, Dvd, BdSesf, BdCsesf})
        for (const KDxStreamFormats standard : Standards)
            AddAudioRules(mpeg, encoding, standard);
    return mpeg;
}

// Needs no rules, as no setting limits another, and has a general section but no streams of sound
// or pictures. The default target size of 4675430400 bytes is more than 32 bits can hold, so sizes
// have to be handled as 64-bit values.
ProfileDefinition ProfileDvdRecompilation()
{
    // On is 1 here, not the -1 of the picture properties.
    const ProfilePropertyRestriction flag = MakeList({0, 1});
    return {.defaultStreams = {StreamKind_General},
            .descriptions = {
                {General::TargetSize, MakeRange(4675430400, 0, INT64_MAX, 1)}, // bytes
                {General::SplitSize, MakeRange(1073739776, 0, INT64_MAX, 1)},  // 1 GiB less a sector
                {General::Threads, MakeRange(0, 0, 64, 1)},
                {General::QualityFocus, MakeList({KMTQualityFocus::MainMovie, KMTQualityFocus::ExtraTitles})},
                {General::Puo, flag},
                {General::LayerBreak, flag},
                {General::KeepMenus, flag},
                {General::AecMode, MakeList({KMTAecMode::Sharp, KMTAecMode::SharpMax, KMTAecMode::Smooth,
                                             KMTAecMode::SmoothMax, KMTAecMode::None})},
            }};
}
} // namespace KMTProfile
