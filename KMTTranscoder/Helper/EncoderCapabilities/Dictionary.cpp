/*
 * Looks up the value names of profiles in constant tables, one for each target type, and returns
 * the value for the encoder or filter. Names<T> holds the rows and DefaultName<T> the name to fall
 * back to. Lookup tries the given name, then the default name, then the row whose name sorts
 * first. A new target type needs its own table and an explicit instantiation at the end.
 */
#include "KMTTranscoder/Helper/EncoderCapabilities/Dictionary.h"

#include "Interfaces/KMTProfileValues.h"

#include <wmsdk.h>

#include <algorithm>
#include <span>
#include <string_view>

namespace Dictionary
{
namespace
{
// One row of a table. The name is only a view, so the text behind it must have static storage, as
// string literals do.
template <class T> struct Entry
{
    std::wstring_view name;
    T value;
};

// The rows come from the specialisations below. Each table needs at least one row, because Lookup
// dereferences whatever its last search finds.
template <class T> constexpr Entry<T> Names[] = {};

// Several names share a value here: the Thomson and FHG surround names both end as plain
// KaAudioEnc_MP3. The value therefore doesn't tell which name the profile had.
template <>
constexpr Entry<KaAudioEncFormat> Names<KaAudioEncFormat>[] = {
    {L"lc", KaAudioEnc_AAC_LC},
    {L"he", KaAudioEnc_AAC_HE},
    {L"ps", KaAudioEnc_AAC_PS},
    {L"auto", KaAudioEnc_AAC_Auto},
    {L"MP3_Normal", KaAudioEnc_MP3},
    {L"MP3_MP3Pro", KaAudioEnc_MP3Pro},
    {L"MP3_Thomson_MP3Pro", KaAudioEnc_MP3},
    {L"MP3_FHG_Surround", KaAudioEnc_MP3},
    {L"KDX_MPEG_AUDIO", KaAudioEnc_MP2},
    {L"KDX_AC3_AUDIO", KaAudioEnc_AC3},
    {L"KDX_LPCM_AUDIO", KaAudioEnc_LPCM},
    {KMTAudioEncoding::Ac3, KaAudioEnc_AC3},
    {KMTAudioEncoding::Lpcm, KaAudioEnc_LPCM},
    {KMTAudioEncoding::Mpeg2, KaAudioEnc_MP2},
    {KMTAudioEncoding::AacLowComplexity, KaAudioEnc_AAC_LC},
    {KMTAudioEncoding::AacHighEfficiency, KaAudioEnc_AAC_HE},
    {KMTAudioEncoding::AacParametricStereo, KaAudioEnc_AAC_PS},
    {KMTAudioEncoding::AacHighDefinition, KaAudioEnc_AAC_HD},
    {KMTAudioEncoding::Aac, KaAudioEnc_AAC_Auto},
    {KMTAudioEncoding::Mp3, KaAudioEnc_MP3},
    {KMTAudioEncoding::Mp3Pro, KaAudioEnc_MP3Pro},
};

template <>
constexpr Entry<KoEncBitrateMode> Names<KoEncBitrateMode>[] = {
    {L"vbr", KoEncBitrate_Variable},
    {L"cbr", KoEncBitrate_Constant},
    {L"abr", KoEncBitrate_Average},
    {KMTBitrateMode::Variable, KoEncBitrate_Variable},
    {KMTBitrateMode::Constant, KoEncBitrate_Constant},
    {KMTBitrateMode::Average, KoEncBitrate_Average},
};

// The generic Variable means rate control by quality here, while the two variable modes with a
// bitrate have generic names of their own. In the KoEncBitrateMode table the same generic name
// gives KoEncBitrate_Variable.
template <>
constexpr Entry<GraphBuilders::WmEncodingBitrateMode> Names<GraphBuilders::WmEncodingBitrateMode>[] = {
    {L"cbr", GraphBuilders::cbr},
    {L"cbr_2pass", GraphBuilders::cbr_2pass},
    {L"qb", GraphBuilders::qb},
    {L"vbr_average_bitrate", GraphBuilders::vbr_average_bitrate},
    {L"vbr_max_bitrate", GraphBuilders::vbr_max_bitrate},
    {KMTBitrateMode::Constant, GraphBuilders::cbr},
    {KMTBitrateMode::Constant2Pass, GraphBuilders::cbr_2pass},
    {KMTBitrateMode::Variable, GraphBuilders::qb},
    {KMTBitrateMode::VariableUnconstrained, GraphBuilders::vbr_average_bitrate},
    {KMTBitrateMode::VariableConstrained, GraphBuilders::vbr_max_bitrate},
};

// Names are compared whole, so "Interpolate" never catches "InterpolateAdaptive" and the order of
// the two rows doesn't matter.
template <>
constexpr Entry<KaDeinterlaceMethod> Names<KaDeinterlaceMethod>[] = {
    {L"Weave", KaDeinterlace_Weave},
    {L"Blend", KaDeinterlace_Blend},
    {L"Interpolate", KaDeinterlace_Interpolate},
    {L"InterpolateAdaptive", KaDeinterlace_InterpolateAdaptive},
    {L"MotionAdaptive", KaDeinterlace_MotionAdaptive},
    {KMTDeinterlacing::Weave, KaDeinterlace_Weave},
    {KMTDeinterlacing::Blend, KaDeinterlace_Blend},
    {KMTDeinterlacing::Interpolate, KaDeinterlace_Interpolate},
    {KMTDeinterlacing::InterpolateAdaptive, KaDeinterlace_InterpolateAdaptive},
    {KMTDeinterlacing::MotionAdaptive, KaDeinterlace_MotionAdaptive},
};

template <>
constexpr Entry<KaResizeMethod> Names<KaResizeMethod>[] = {
    {KMTResizing::Bilinear, KaResize_Bilinear},
    {KMTResizing::Bicubic, KaResize_Bicubic},
    {KMTResizing::Lanczos, KaResize_Lanczos},
    {KMTResizing::SimpleBilinear, KaResize_SimpleBilinear},
    {KMTResizing::SimpleBicubic, KaResize_SimpleBicubic},
    {KMTResizing::SimpleLanczos, KaResize_SimpleLanczos},
    {KMTResizing::SuperResolution, KaResize_SuperResolution},
    {L"Bilinear", KaResize_Bilinear},
    {L"Bicubic", KaResize_Bicubic},
    {L"Lanczos", KaResize_Lanczos},
    {L"SimpleBilinear", KaResize_SimpleBilinear},
    {L"SimpleBicubic", KaResize_SimpleBicubic},
    {L"SimpleLanczos", KaResize_SimpleLanczos},
    {L"Superresolution", KaResize_SuperResolution}, // spelled so in typed profiles
};

template <>
constexpr Entry<KaFramePlacement> Names<KaFramePlacement>[] = {
    {L"Letterbox", KaPlacement_Letterbox},
    {L"Stretch", KaPlacement_Stretch},
    {L"PanAndScan", KaPlacement_PanAndScan},
    {KMTFramePlacement::Letterbox, KaPlacement_Letterbox},
    {KMTFramePlacement::Stretch, KaPlacement_Stretch},
    {KMTFramePlacement::PanAndScan, KaPlacement_PanAndScan},
};

// KaFramerate_None is reached through its generic name alone; the other two methods have a short
// name as well.
template <>
constexpr Entry<KaFramerateConversionMethod> Names<KaFramerateConversionMethod>[] = {
    {L"Standard", KaFramerate_Standard},
    {L"Interpolate", KaFramerate_Interpolate},
    {KMTFramerateConversion::None, KaFramerate_None},
    {KMTFramerateConversion::Standard, KaFramerate_Standard},
    {KMTFramerateConversion::Interpolate, KaFramerate_Interpolate},
};

template <>
constexpr Entry<KDxStreamTypes> Names<KDxStreamTypes>[] = {
    {L"KDX_TYPE_MPEG1", KDX_TYPE_MPEG1},
    {L"KDX_TYPE_VCD", KDX_TYPE_VCD},
    {L"KDX_TYPE_MPEG2", KDX_TYPE_MPEG2},
    {L"KDX_TYPE_SVCD", KDX_TYPE_SVCD},
    {L"KDX_TYPE_DVD", KDX_TYPE_DVD},
    {L"KDX_TYPE_HD_DVD", KDX_TYPE_HD_DVD},
    {L"KDX_TYPE_BD_HDMV", KDX_TYPE_BD_HDMV},
    {L"KDX_TYPE_BD_SESF", KDX_TYPE_BD_SESF},
    {L"KDX_TYPE_BD_CSESF", KDX_TYPE_BD_CSESF},
    {KMTVideoEncoding::Mpeg1, KDX_TYPE_MPEG1},
    {KMTVideoEncoding::Mpeg2, KDX_TYPE_MPEG2},
    {KMTVideoEncoding::Vcd, KDX_TYPE_VCD},
    {KMTVideoEncoding::Svcd, KDX_TYPE_SVCD},
    {KMTVideoEncoding::Dvd, KDX_TYPE_DVD},
    {KMTVideoEncoding::HdDvd, KDX_TYPE_HD_DVD},
    {KMTVideoEncoding::BdHdmv, KDX_TYPE_BD_HDMV},
    {KMTVideoEncoding::BdSesf, KDX_TYPE_BD_SESF},
    {KMTVideoEncoding::BdCsesf, KDX_TYPE_BD_CSESF},
};

// NTSC and NTSC_I become the same value, so a caller that has to tell them apart must look at the
// name itself.
template <>
constexpr Entry<KDxStreamFormats> Names<KDxStreamFormats>[] = {
    {L"KDX_FORMAT_PAL", KDX_FORMAT_PAL}, {L"KDX_FORMAT_NTSC", KDX_FORMAT_NTSC},
    {L"NTSC", KDX_FORMAT_NTSC}, // these in realtime profiles
    {L"NTSC_I", KDX_FORMAT_NTSC},        {L"", KDX_FORMAT_PAL},
};

// The name that sorts first is the one for 16:9, since '1' comes before '4' and digits come before
// letters. Where the sort decides, the answer is thus 16:9 and not the automatic ratio.
template <>
constexpr Entry<KDxAspectRatio> Names<KDxAspectRatio>[] = {
    {L"KDX_ASPECT_RATIO_4_3", KDX_ASPECT_RATIO_4_3},
    {L"KDX_ASPECT_RATIO_16_9", KDX_ASPECT_RATIO_16_9},
    {L"KDX_ASPECT_RATIO_AUTOMATIC", KDX_ASPECT_RATIO_AUTOMATIC},
};

// KDX_COMPLEXITY_HIGH sorts first, as it is a prefix of KDX_COMPLEXITY_HIGHEST. The order of the
// rows has no say in that.
template <>
constexpr Entry<KDxCodingComplexity> Names<KDxCodingComplexity>[] = {
    {L"KDX_COMPLEXITY_HIGHEST", KDX_COMPLEXITY_HIGHEST}, {L"KDX_COMPLEXITY_HIGH", KDX_COMPLEXITY_HIGH},
    {L"KDX_COMPLEXITY_MIDDLE", KDX_COMPLEXITY_MIDDLE},   {L"KDX_COMPLEXITY_LOW", KDX_COMPLEXITY_LOW},
    {L"KDX_COMPLEXITY_LOWEST", KDX_COMPLEXITY_LOWEST},
};

template <>
constexpr Entry<KDxAudioCodingTypes> Names<KDxAudioCodingTypes>[] = {
    {L"KDX_MPEG_AUDIO", KDX_MPEG_AUDIO},      {L"KDX_AC3_AUDIO", KDX_AC3_AUDIO},
    {L"KDX_LPCM_AUDIO", KDX_LPCM_AUDIO},      {KMTAudioEncoding::Ac3, KDX_AC3_AUDIO},
    {KMTAudioEncoding::Lpcm, KDX_LPCM_AUDIO}, {KMTAudioEncoding::Mpeg2, KDX_MPEG_AUDIO},
};

// "aac" sorts first, before "ac3" and "amr", so the sort gives KD_Audio_AAC although KD_Audio_MP3
// is the enumerator with the value 0.
template <>
constexpr Entry<KD_AudioType> Names<KD_AudioType>[] = {
    {L"mp3", KD_Audio_MP3}, {L"amr", KD_Audio_AMR}, {L"aac", KD_Audio_AAC},
    {L"ac3", KD_Audio_AC3}, {L"mp2", KD_Audio_MP2},
};

// Capital letters sort before small ones, so "H263" comes first here, ahead of "avc".
template <>
constexpr Entry<KD_VideoType> Names<KD_VideoType>[] = {
    {L"mpeg4", KD_Video_MPEG4},
    {L"avc", KD_Video_AVC},
    {L"H263", KD_Video_H263},
    {L"hevc", KD_Video_HEVC},
};

// Templates of one codec family share a subtype: "L1", "L2" and "L3" all give
// WMMEDIASUBTYPE_WMAudioV9. The limits that set the templates apart are not part of the answer.
template <>
constexpr Entry<GUID> Names<GUID>[] = {
    {L"auto", GUID_NULL}, // the codec is left to choose
    {L"L1", WMMEDIASUBTYPE_WMAudioV9},
    {L"L2", WMMEDIASUBTYPE_WMAudioV9},
    {L"L3", WMMEDIASUBTYPE_WMAudioV9},
    {L"L", WMMEDIASUBTYPE_WMAudioV9},
    {L"S3", WMMEDIASUBTYPE_WMAudioVoice},
    {L"S2", WMMEDIASUBTYPE_WMAudioVoice},
    {L"M1", WMMEDIASUBTYPE_WMAudioProfessional},
    {L"M2", WMMEDIASUBTYPE_WMAudioProfessional},
    {L"M", WMMEDIASUBTYPE_WMAudioProfessional},
    {KMTDevAudioCT::Auto, GUID_NULL},
    {KMTDevAudioCT::CodecL1, WMMEDIASUBTYPE_WMAudioV9},
    {KMTDevAudioCT::CodecL2, WMMEDIASUBTYPE_WMAudioV9},
    {KMTDevAudioCT::CodecL3, WMMEDIASUBTYPE_WMAudioV9},
    {KMTDevAudioCT::CodecL, WMMEDIASUBTYPE_WMAudioV9},
    {KMTDevAudioCT::VoiceCodecS1, WMMEDIASUBTYPE_WMAudioVoice},
    {KMTDevAudioCT::VoiceCodecS2, WMMEDIASUBTYPE_WMAudioVoice},
    {KMTDevAudioCT::ProfessionalCodecM1, WMMEDIASUBTYPE_WMAudioProfessional},
    {KMTDevAudioCT::ProfessionalCodecM2, WMMEDIASUBTYPE_WMAudioProfessional},
    {KMTDevAudioCT::ProfessionalCodecM3, WMMEDIASUBTYPE_WMAudioProfessional},
    {KMTDevAudioCT::ProfessionalCodecM, WMMEDIASUBTYPE_WMAudioProfessional},
};

// Answers for names that are not in the table; empty: the name that sorts first.
template <class T> constexpr std::wstring_view DefaultName = L"";
// "auto" is a row of the GUID table, so an unknown or null template name ends at GUID_NULL in the
// second search and the sort order never decides.
template <> constexpr std::wstring_view DefaultName<GUID> = L"auto";
} // namespace

// Searches up to three times and takes the first row that matches. For GUID, L"L2" is found at
// once and gives WMMEDIASUBTYPE_WMAudioV9, while null skips the first search, finds "auto" and
// gives GUID_NULL. The caller can't tell a fallback from a real match.
template <class T> T CKMTDictionary<T>::Lookup(const wchar_t* name)
{
    const std::span<const Entry<T>> entries = Names<T>;
    // Null has to be caught before the view is built, because a wstring_view made from a null
    // pointer is undefined behaviour.
    auto found = name ? std::ranges::find(entries, std::wstring_view(name), &Entry<T>::name) : entries.end();
    if (found == entries.end())
        found = std::ranges::find(entries, DefaultName<T>, &Entry<T>::name);
    // The order is by character code. A new row whose name sorts before all others changes what
    // unknown names give, so check this when adding names to a table that relies on it.
    if (found == entries.end())
        found = std::ranges::min_element(entries, {}, &Entry<T>::name);
    return found->value;
}

// The body of Lookup is visible in this source only, so every type that other sources look up must
// be instantiated here; leaving one out shows up as an unresolved symbol when linking.
template class CKMTDictionary<KaAudioEncFormat>;
template class CKMTDictionary<KoEncBitrateMode>;
template class CKMTDictionary<GraphBuilders::WmEncodingBitrateMode>;
template class CKMTDictionary<KaDeinterlaceMethod>;
template class CKMTDictionary<KaResizeMethod>;
template class CKMTDictionary<KaFramePlacement>;
template class CKMTDictionary<KaFramerateConversionMethod>;
template class CKMTDictionary<KDxStreamTypes>;
template class CKMTDictionary<KDxStreamFormats>;
template class CKMTDictionary<KDxAspectRatio>;
template class CKMTDictionary<KDxCodingComplexity>;
template class CKMTDictionary<KDxAudioCodingTypes>;
template class CKMTDictionary<KD_AudioType>;
template class CKMTDictionary<KD_VideoType>;
template class CKMTDictionary<GUID>;
} // namespace Dictionary
