// The helper of MPEG profiles. Nearly all that it allows follows from the stream type.
#include "KMTTranscoder/ProfileHelpers/HelperClass.h"
#include "KMTTranscoder/ProfileSchema/MpegFormats.h"
#include "Runtime/Foundation.h"

namespace ProfileHelpers
{
namespace
{
using MPEG = IKMTranscoderProfileMPEG;
using Dictionary::CKMTDictionary;

KDxStreamTypes ReadType(Settings& settings)
{
    // The profile stores the type as text, such as KDX_TYPE_VCD. The lookup turns it into the enum
    // value that the functions below compare.
    return CKMTDictionary<KDxStreamTypes>::Lookup(settings.Read(&MPEG::GetStreamType));
}
KDxStreamFormats ReadStandard(Settings& settings)
{
    return CKMTDictionary<KDxStreamFormats>::Lookup(settings.Read(&MPEG::GetVideoFormat));
}
bool IsMpeg1(KDxStreamTypes type)
{
    // VCD counts as MPEG-1 here, SVCD doesn't. The modes for VBR, progressive coding and
    // deinterlacing rely on this.
    return type == KDX_TYPE_MPEG1 || type == KDX_TYPE_VCD;
}

// ----------------------------------------------------------------------------------------------------------- picture
// The widths, or the heights that go with a width. A format with one size has no 0 and gives that size at any index.
Restriction ListSizes(Settings& settings, LONG MpegSize::*side, std::optional<LONG> width)
{
    const KDxStreamTypes type = ReadType(settings);
    const std::vector<MpegSize> sizes = GetMpegDiscSizes(type, ReadStandard(settings));
    // The width plays no part here: with a single size both sides are fixed, whatever the profile
    // holds now.
    if (sizes.size() == 1)
        return Otherwise(OneOf({sizes.front().*side}), sizes.front().*side);
    // A type without a table of sizes gets the free ones, and the loop then adds nothing.
    // Otherwise the list starts with 0, which also makes values.back() valid in the first round.
    std::vector<LONG> values = sizes.empty() ? GetMpegFreeSizes() : std::vector<LONG>{0};
    for (const MpegSize& size : sizes)
    {
        // Only neighbours are compared, so equal sizes must stand together in the table. Sizes
        // 720x576, 352x576 and 352x288 give the widths 0, 720 and 352, and for width 352 the
        // heights 0, 576 and 288.
        if ((!width || size.width == *width) && size.*side != values.back())
            values.push_back(size.*side);
    }
    return Otherwise(OneOf(values, ListRule::ZeroIsNoSize), 0);
}

Restriction GetMpegWidth(Settings& settings)
{
    return ListSizes(settings, &MpegSize::width, std::nullopt);
}

Restriction GetMpegHeight(Settings& settings)
{
    // A width that isn't in the table of a type with several sizes leaves 0 as the only height.
    return ListSizes(settings, &MpegSize::height, settings.Read(&MPEG::GetTargetWidth));
}

Restriction GetMpegAspectRatio(Settings& settings)
{
    const KDxStreamTypes type = ReadType(settings);
    Restriction list;
    // Every ratio other than 4:3 is named 16:9, so a further enum value would need its own name
    // here.
    for (const KDxAspectRatio ratio : GetMpegAspectRatios(type, settings.Read(&MPEG::GetTargetWidth)))
        list.values.emplace_back(ratio == KDX_ASPECT_RATIO_4_3 ? L"KDX_ASPECT_RATIO_4_3" : L"KDX_ASPECT_RATIO_16_9");
    // Only VCD must state its ratio; the other types may leave it automatic, which is last in the
    // list.
    if (type != KDX_TYPE_VCD)
        list.values.emplace_back(L"KDX_ASPECT_RATIO_AUTOMATIC");
    return list;
}

// ------------------------------------------------------------------------------------------------------------ coding
Restriction GetMpegComplexityName(Settings& settings)
{
    Restriction list = OneOf({L"KDX_COMPLEXITY_HIGHEST", L"KDX_COMPLEXITY_HIGH", L"KDX_COMPLEXITY_MIDDLE",
                              L"KDX_COMPLEXITY_LOW", L"KDX_COMPLEXITY_LOWEST"});
    // Removes KDX_COMPLEXITY_LOWEST, which therefore has to stay last in the list above.
    if (ReadType(settings) == KDX_TYPE_VCD)
        list.values.pop_back();
    return list;
}

Restriction GetMpegGopLength(Settings& settings)
{
    const KDxStreamTypes type = ReadType(settings);
    const LongRange range = GetMpegGopRange(type, ReadStandard(settings));
    Restriction list;
    // Both ends are included: a range of 12 to 15 gives four lengths. If the minimum exceeds the
    // maximum, the list stays empty.
    for (LONG length = range.minimum; length <= range.maximum; ++length)
        list.values.emplace_back(length);
    return list;
}

Restriction GetMpegFrameDistance(Settings& settings)
{
    const LONG gopLength = settings.Read(&MPEG::GetGopLength);
    Restriction list;
    for (const LONG distance : {1, 2, 3})
    {
        // The distance must divide the GOP length: 15 allows 1 and 3, 12 allows all three, and 7
        // only 1. A length of 0, as after a failed read, also allows all three.
        if (gopLength % distance == 0)
            list.values.emplace_back(distance);
    }
    return list;
}

Restriction GetMpegVbrMode(Settings& settings)
{
    // Variable bit rate can't be turned on for MPEG-1 and VCD.
    return WithMode(IsMpeg1(ReadType(settings)) ? HelperBoolMode_FalseOnly : HelperBoolMode_Any);
}

Restriction GetMpegProgressiveMode(Settings& settings)
{
    const KDxStreamTypes type = ReadType(settings);
    if (IsMpeg1(type))
        return WithMode(HelperBoolMode_TrueOnly);
    // Only this Blu-ray type at a width of 1920 is bound to interlaced coding; at 1280 both are
    // allowed. The width isn't read for other types, so a failure to read it can't affect them.
    const bool isInterlaced = type == KDX_TYPE_BD_HDMV && settings.Read(&MPEG::GetTargetWidth) == 1920;
    return WithMode(isInterlaced ? HelperBoolMode_FalseOnly : HelperBoolMode_Any);
}

Restriction GetMpegTopFieldFirstMode(Settings& settings)
{
    // Progressive pictures have no field order to choose. MPEG-1 needs no test of its own: its
    // progressive flag may only be true, and once it is set the answer is the same.
    const bool hasNoFields = ReadType(settings) == KDX_TYPE_VCD || settings.Read(&MPEG::GetProgEncodingFlag);
    return WithMode(hasNoFields ? HelperBoolMode_FalseOnly : HelperBoolMode_Any);
}

Restriction GetMpegDeinterlaceMode(Settings& settings)
{
    if (IsMpeg1(ReadType(settings)))
        return WithMode(HelperBoolMode_TrueOnly);
    // The reverse of the field order: with the progressive flag set deinterlacing may be chosen,
    // without it the flag can only be off.
    return WithMode(settings.Read(&MPEG::GetProgEncodingFlag) ? HelperBoolMode_Any : HelperBoolMode_FalseOnly);
}

// --------------------------------------------------------------------------------------------------------- bit rates
struct VideoBitrates
{
    // The lowest average doesn't depend on the width. The maxima must not be empty, because
    // GetMpegMaxVideoBitrate takes the first as its fallback.
    LONG lowestAverage;
    std::vector<LONG> maxima;
};
VideoBitrates GetVideoBitrates(KDxStreamTypes type, bool isWide)
{
    // isWide matters only for HD DVD and the two Blu-ray types named here.
    switch (type)
    {
    case KDX_TYPE_MPEG1:
        return {1000, {10000000}};
    case KDX_TYPE_VCD:
        return {900000, {1150000}};
    case KDX_TYPE_SVCD:
        return {0, {2500000, 2550000, 2600000}};
    case KDX_TYPE_HD_DVD:
        return {1000000, {isWide ? 29400000 : 15000000}};
    case KDX_TYPE_BD_HDMV:
    case KDX_TYPE_BD_SESF:
        return {1000000, {isWide ? 40000000 : 15000000}};
    // Takes in MPEG-2, DVD and KDX_TYPE_BD_CSESF, which has no case of its own, as well as any
    // value that isn't named.
    default:
        return {0, {8500000, 9700000, 9750000, 9800000}};
    }
}

Restriction GetMpegMaxVideoBitrate(Settings& settings)
{
    const KDxStreamTypes type = ReadType(settings);
    const std::vector<LONG> maxima = GetVideoBitrates(type, IsMpegWide(settings.Read(&MPEG::GetTargetWidth))).maxima;
    // The first maximum also answers where the list has no value. For DVD that is 8500000, the
    // lowest of the four.
    return Otherwise(OneOf(maxima), maxima.front());
}

Restriction GetMpegAverageBitrate(Settings& settings)
{
    const KDxStreamTypes type = ReadType(settings);
    // The average can't exceed the peak that is set now. VCD is the exception: its limit is fixed
    // at 1100000, below its peak of 1150000, and the profile's peak isn't read.
    const LONG maximum = type == KDX_TYPE_VCD ? 1100000 : settings.Read(&MPEG::GetMaxVideoBitrate);
    // Passing false for the width is harmless, as only lowestAverage is used. VCD gets 900000 to
    // 1100000 in steps of 1000.
    return Between({GetVideoBitrates(type, false).lowestAverage, maximum, 1000});
}

// ------------------------------------------------------------------------------------------------------------- sound
Restriction GetMpegAudioCoding(Settings& settings)
{
    const KDxStreamTypes type = ReadType(settings);
    Restriction list;
    for (const wchar_t* name : {L"KDX_MPEG_AUDIO", L"KDX_AC3_AUDIO", L"KDX_LPCM_AUDIO"})
    {
        // The names are tried in a fixed order, so the allowed ones keep it whatever the type.
        if (IsMpegAudioCodingAllowed(type, CKMTDictionary<KDxAudioCodingTypes>::Lookup(name)))
            list.values.emplace_back(name);
    }
    return Otherwise(list, L"");
}

Restriction GetMpegAudioBitrate(Settings& settings)
{
    const KDxStreamTypes type = ReadType(settings);
    const auto coding = CKMTDictionary<KDxAudioCodingTypes>::Lookup(settings.Read(&MPEG::GetAudioCodingType));
    // Tested first because LPCM has one rate with every stream type, VCD included.
    if (coding == KDX_LPCM_AUDIO)
        return Otherwise(OneOf({1536000}), 0);
    if (coding == KDX_MPEG_AUDIO && type == KDX_TYPE_VCD)
        return Otherwise(OneOf({224000}), 0);
    // Only MPEG sound in an MPEG-1 stream goes up to 448000, which makes 13 rates from 64000 in
    // steps of 32000. All other pairs that get here end at 384000, with 11 rates.
    const LONG highest = coding == KDX_MPEG_AUDIO && type == KDX_TYPE_MPEG1 ? 448000 : 384000;
    Restriction list;
    for (LONG bitrate = 64000; bitrate <= highest; bitrate += 32000)
        list.values.emplace_back(bitrate);
    return Otherwise(list, 0);
}

PropertyTable MpegProperties()
{
    // Stream types and video formats are the only fixed lists. All other rows compute theirs at
    // each query, starting from the type, so these texts must be ones that CKMTDictionary knows.
    const Restriction types =
        OneOf({L"KDX_TYPE_MPEG1", L"KDX_TYPE_VCD", L"KDX_TYPE_MPEG2", L"KDX_TYPE_SVCD", L"KDX_TYPE_DVD",
               L"KDX_TYPE_HD_DVD", L"KDX_TYPE_BD_HDMV", L"KDX_TYPE_BD_SESF", L"KDX_TYPE_BD_CSESF"});
    // Some public names differ from the interface's: VideoEncodingType is kept as StreamType, and
    // VideoBitrateMax as MaxVideoBitrate. Dependencies use the public names, and no row depends on
    // a later one.
    constexpr std::wstring_view type = L"VideoEncodingType", standard = L"VideoFormat", width = L"ResolutionX",
                                gop = L"GOPLength", progressive = L"ProgEncodingFlag", peak = L"VideoBitrateMax",
                                coding = L"AudioEncodingType";
    // clang-format off
    return {
        {type, TEXT_FIELD(MPEG, StreamType), List(types)},
        {standard, TEXT_FIELD(MPEG, VideoFormat), List(OneOf({L"KDX_FORMAT_PAL", L"KDX_FORMAT_NTSC"}))},
        {L"CodingComplexity", TEXT_FIELD(MPEG, CodingComplexity), List(GetMpegComplexityName), {type}},
        {width, LONG_FIELD(MPEG, TargetWidth), List(GetMpegWidth), {type, standard}, Pixel},
        {L"ResolutionY", LONG_FIELD(MPEG, TargetHeight), List(GetMpegHeight), {type, standard, width}, Pixel},
        {L"AspectRatio", TEXT_FIELD(MPEG, AspectRatio), List(GetMpegAspectRatio), {type, width}},
        {gop, LONG_FIELD(MPEG, GopLength), List(GetMpegGopLength), {type, standard}},
        {L"FrameDistance", LONG_FIELD(MPEG, FrameDistance), List(GetMpegFrameDistance), {type, standard, gop}},
        {L"VBRFlag", FLAG_FIELD(MPEG, VbrFlag), Boolean(GetMpegVbrMode), {type}},
        {progressive, FLAG_FIELD(MPEG, ProgEncodingFlag), Boolean(GetMpegProgressiveMode), {type, width}},
        {L"TopFieldFirstFlag", FLAG_FIELD(MPEG, TopFirstFlag), Boolean(GetMpegTopFieldFirstMode),
         {type, width, progressive}},
        {L"DeinterlaceFlag", FLAG_FIELD(MPEG, DeinterlaceFlag), Boolean(GetMpegDeinterlaceMode),
         {type, width, progressive}},
        {peak, LONG_FIELD(MPEG, MaxVideoBitrate), List(GetMpegMaxVideoBitrate), {type, width}, BitsPerSec},
        {L"VideoBitrateAverage", LONG_FIELD(MPEG, AvgVideoBitrate), Range(GetMpegAverageBitrate),
         {type, width, peak}, BitsPerSec},
        {coding, TEXT_FIELD(MPEG, AudioCodingType), List(GetMpegAudioCoding), {type}},
        {L"AudioBitrate", LONG_FIELD(MPEG, AudioBitrate), List(GetMpegAudioBitrate), {type, coding}, BitsPerSec},
    };
    // clang-format on
}

std::optional<bool> IsExtensionSupported(Settings&, const wchar_t* key)
{
    // Resizing is refused for any MPEG profile without reading a setting; other extensions follow
    // the usual rule.
    return IsEqualString(key, KMT_PROFILEEXTENSION_RESIZE) ? std::optional(false) : std::nullopt;
}
} // namespace

// The step serves the average video bit rate, the only range in the table. With no pVideoPart, the
// kind of helper makes no difference.
constinit const HelperClass CKMTranscoderProfileHelperMPEG = {
    .key = KMT_PROFILETYPE_VIDEO_MPEG,
    .iid = MPEG::iid,
    .getProperties = MpegProperties,
    .needsStep = true,
    .needsDefaultProfile = true,
    .isExtensionSupported = IsExtensionSupported,
};
} // namespace ProfileHelpers
