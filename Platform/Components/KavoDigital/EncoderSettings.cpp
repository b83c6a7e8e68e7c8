/*
 * Turns the keys of a parameter set into the settings of a picture encoder. Numbers that have a
 * field of their own are clamped and stored there; switches are looked up in a table and become
 * words in one option string, joined by colons. What the caller has already put into the settings
 * serves as the default for some values, and options are added to those present.
 */
#include "EncoderSettings.h"

#include <algorithm>

namespace Encoder
{
namespace
{
constexpr PictureCodec PictureCodecs[] = {
    {"avc", AV_CODEC_ID_H264, "avc"},     {"hevc", AV_CODEC_ID_HEVC, "hevc"},  {"mpeg4", AV_CODEC_ID_MPEG4, "mpeg4"},
    {"h263", AV_CODEC_ID_H263P, "mpeg4"}, {"mjpg", AV_CODEC_ID_MJPEG, "mjpg"},
};

// Switches in the words of the encoders.
struct FeatureRow
{
    // A row counts only for this codec, since two codecs can share a key: "mpeg4.features.4mv"
    // stands in the table for both MPEG4 and H263P.
    AVCodecID codec;
    // The key is complete, with its prefix. An empty word means that this position of the switch
    // needs no option.
    const char *key, *on, *off;
};
// The library's masks would belong here, too, but damage pictures between others and those with four motion vectors.
constexpr char PsychoVisualPicture[] = "mbcmp=nsse";
constexpr char PsychoVisualMacroBlock[] = "quantizer_noise_shaping=1";
constexpr FeatureRow Features[] = {
    {AV_CODEC_ID_H264, "avc.features.cabac", "cabac=1", "cabac=0"},
    {AV_CODEC_ID_H264, "avc.features.EightEightTransform", "8x8dct=1", "8x8dct=0"},
    {AV_CODEC_ID_H264, "avc.features.weighted_prediction", "weightp=2:weightb=1", "weightp=0:weightb=0"},
    {AV_CODEC_ID_H264, "avc.features.deblocking", "", "no-deblock=1"},
    {AV_CODEC_ID_H264, "avc.psychovisual_flags.picture_level", "psy=1", "psy=0"},
    {AV_CODEC_ID_H264, "avc.psychovisual_flags.macroblock_level", "aq-mode=1", "aq-mode=0"},
    {AV_CODEC_ID_HEVC, "hevc.features.weighted_prediction", "weightp=1:weightb=1", "weightp=0:weightb=0"},
    // The encoder hangs with small pictures where only one of its two filters behind the coding is off.
    {AV_CODEC_ID_HEVC, "hevc.features.deblocking", "", "no-deblock=1:no-sao=1"},
    {AV_CODEC_ID_MPEG4, "mpeg4.features.4mv", "flags=+mv4", ""},
    {AV_CODEC_ID_MPEG4, "mpeg4.features.quarter_pixel", "flags=+qpel", ""},
    {AV_CODEC_ID_MPEG4, "mpeg4.mpeg_quantization", "mpeg_quant=1", ""},
    {AV_CODEC_ID_MPEG4, "mpeg4.psychovisual_flags.picture", PsychoVisualPicture, ""},
    {AV_CODEC_ID_MPEG4, "mpeg4.psychovisual_flags.macroblock", PsychoVisualMacroBlock, ""},
    {AV_CODEC_ID_H263P, "mpeg4.features.4mv", "flags=+mv4", ""},
    {AV_CODEC_ID_H263P, "mpeg4.features.unrestricted_motion_vectors", "umv=1", ""},
    {AV_CODEC_ID_H263P, "mpeg4.psychovisual_flags.picture", PsychoVisualPicture, ""},
    {AV_CODEC_ID_H263P, "mpeg4.psychovisual_flags.macroblock", PsychoVisualMacroBlock, ""},
};
} // namespace

const PictureCodec& FindPictureCodec(std::string_view name)
{
    const auto* const row = std::ranges::find(PictureCodecs, name, &PictureCodec::name);
    // An unknown name throws, so the reference that is returned is good for the life of the
    // process.
    if (row == std::end(PictureCodecs))
        AtlThrow(E_INVALIDARG);
    return *row;
}

void ReadEncoderSettings(const PictureCodec& codec, const SettingsGroup& group, KDRateControlMode mode,
                         Media::PictureEncoderSettings& encoder)
{
    const auto key = [&](const char* name) { return std::string(codec.prefix) + "." + name; };
    encoder.codec = codec.codec;
    // By quality where one is given: a bitrate beside it is only a leftover.
    const bool byQuality = mode == KDRateControl_Variable && group.Has(key("quality"));
    // Zero leaves the rate open when quality decides; negative numbers are treated like a missing
    // one.
    encoder.bitrate = byQuality ? 0 : std::max(0, group.Number("video.bitrate"));
    encoder.isConstant = mode == KDRateControl_Constant;
    encoder.quality = group.Number(key("quality"), encoder.quality);
    encoder.threads = std::max(0, group.Number(key("system.number_threads")));
    // Has to come before the shortest distance is read, for it is the upper limit there: with 50
    // as the longest, a shortest of 80 becomes 50. Zero or less keeps the value the caller
    // brought.
    if (const LONG longest = group.Number(key("max_gop_size")); longest > 0)
        encoder.longestGop = longest;
    encoder.shortestGop = std::clamp(group.Number(key("min_gop_size")), 0, encoder.longestGop);
    encoder.references = std::clamp(group.Number(key("max_reference_frames")), 0, 16);
    encoder.repeatsHeaders = group.Number(key("features.sps_every_i_frame")) != 0;
    // H263P reads its keys under the prefix "mpeg4", so a set meant for MPEG-4 may ask for B
    // pictures here; for that codec the request is ignored. Where they are allowed but not
    // counted, two in a row are the limit.
    if (group.Number(key("features.bi_prediction")) && codec.codec != AV_CODEC_ID_H263P)
        encoder.longestBRun = std::clamp(group.Number(key("max_consecutive_b_frames"), 2), 0, 16);

    const auto add = [&](const std::string& words) {
        if (!words.empty())
            encoder.options += (encoder.options.empty() ? "" : ":") + words;
    };
    for (const FeatureRow& feature : Features)
    {
        // A key that is absent adds nothing, which leaves the encoder's own default in force; that
        // is different from a key set to 0. For "avc.features.cabac", 0 adds "cabac=0" and any
        // other number "cabac=1".
        if (feature.codec == codec.codec && group.Has(feature.key))
            add(group.Number(feature.key) ? feature.on : feature.off);
    }
    // A strength of 9 is cut to 6 and gives "deblock=6,6"; 0 adds nothing. The filter counts as on
    // unless its switch says 0, and a strength is left out when it is off, so as not to contradict
    // "no-deblock=1".
    if (const LONG strength = std::clamp(group.Number(key("deblocking_strength")), -6, 6);
        strength && group.Number(key("features.deblocking"), 1))
        add(FormatNarrow("deblock=%d,%d", strength, strength));
}
} // namespace Encoder
