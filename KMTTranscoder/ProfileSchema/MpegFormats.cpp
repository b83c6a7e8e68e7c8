/*
 * Answers what an MPEG stream or disc type allows: picture sizes, aspect ratios, GOP lengths,
 * audio codings and a sample rate. GetFormat holds one row per type, and the functions for disc
 * sizes, ratios, square pixels, audio and sample rate derive their answers from that row. An empty
 * size list marks a type without fixed sizes, which also decides about square pixels and the
 * sample rate. No state is kept between calls.
 */
#include "KMTTranscoder/ProfileSchema/MpegFormats.h"

namespace
{
// Heights that follow the video standard: 576 or 480, and 288 or 240.
constexpr LONG Full = -1, Half = -2;

enum class Aspects // that the pictures of a disc can have
{
    Normal,       // 4:3
    NormalOrWide, // or 16:9
    ByWidth,      // 16:9 where they are wider than a television's
};

struct MpegFormat
{
    std::vector<MpegSize> sizes;
    Aspects aspects;
    bool hasMpegAudio;
    bool hasAc3AndLpcm;
};

MpegFormat GetFormat(KDxStreamTypes type)
{
    switch (type)
    {
    case KDX_TYPE_MPEG1:
        return {{}, Aspects::NormalOrWide, true, false};
    case KDX_TYPE_VCD:
        return {{{352, Half}}, Aspects::Normal, true, false};
    case KDX_TYPE_SVCD:
        return {{{480, Full}}, Aspects::NormalOrWide, true, false};
    case KDX_TYPE_DVD:
        return {{{720, Full}, {704, Full}, {352, Full}, {352, Half}}, Aspects::NormalOrWide, true, true};
    // clang-format off
    case KDX_TYPE_HD_DVD:
        return {{{1920, 1080}, {1440, 1080}, {1280, 1080}, {960, 1080},
                 {720, Full}, {704, Full}, {544, Full}, {480, Full}, {352, Full}}, Aspects::ByWidth, false, true};
    case KDX_TYPE_BD_SESF:
        return {{{1920, 1080}, {1440, 1080}, {1280, 1080}, {960, 1080},
                 {720, Full}, {704, Full}, {544, Full}, {480, Full}, {352, Full}, {352, Half}},
                Aspects::ByWidth, true, true};
    // clang-format on
    case KDX_TYPE_BD_HDMV:
        return {{{1920, 1080}, {720, Full}}, Aspects::ByWidth, false, true};
    case KDX_TYPE_BD_CSESF:
        return {{{720, Full}, {704, Full}, {544, Full}, {480, Full}, {352, Full}}, Aspects::NormalOrWide, true, true};
    // Types without a case of their own have no fixed sizes and may use either group of audio
    // codings.
    default:
        return {{}, Aspects::NormalOrWide, true, true};
    }
}
} // namespace

std::vector<MpegSize> GetMpegDiscSizes(KDxStreamTypes type, KDxStreamFormats format)
{
    // Any format other than NTSC counts as 576 lines.
    const LONG lines = format == KDX_FORMAT_NTSC ? 480 : 576;
    std::vector<MpegSize> sizes = GetFormat(type).sizes;
    // Replaces the markers in this copy of the row: {352, Half} becomes 352 x 240 for NTSC and 352
    // x 288 otherwise, while a height such as 1080 is kept.
    for (MpegSize& size : sizes)
        size.height = size.height == Full ? lines : size.height == Half ? lines / 2 : size.height;
    return sizes;
}

std::vector<LONG> GetMpegFreeSizes()
{
    std::vector<LONG> sizes;
    for (LONG size = 0; size <= 2048; size += 16)
        sizes.push_back(size);
    return sizes;
}

std::vector<KDxAspectRatio> GetMpegAspectRatios(KDxStreamTypes type, LONG width)
{
    const Aspects aspects = GetFormat(type).aspects;
    if (aspects == Aspects::Normal)
        return {KDX_ASPECT_RATIO_4_3};
    // A width of 1920 leaves only 16:9, but 720 is not above the limit and falls through to both
    // ratios.
    if (aspects == Aspects::ByWidth && IsMpegWide(width))
        return {KDX_ASPECT_RATIO_16_9};
    return {KDX_ASPECT_RATIO_4_3, KDX_ASPECT_RATIO_16_9};
}

bool CanMpegHaveSquarePixels(KDxStreamTypes type)
{
    return GetFormat(type).sizes.empty();
}

LongRange GetMpegGopRange(KDxStreamTypes type, KDxStreamFormats format)
{
    // HD DVD is not in this group, so with NTSC its range ends at 18 like that of a DVD, not at
    // 15.
    const bool isBluRay = type == KDX_TYPE_BD_HDMV || type == KDX_TYPE_BD_SESF || type == KDX_TYPE_BD_CSESF;
    return format == KDX_FORMAT_NTSC ? LongRange{12, isBluRay ? 15 : 18, 1} : LongRange{10, isBluRay ? 12 : 15, 1};
}

bool IsMpegAudioCodingAllowed(KDxStreamTypes type, KDxAudioCodingTypes coding)
{
    const MpegFormat format = GetFormat(type);
    // Any coding other than MPEG audio is answered by the common flag for AC-3 and LPCM.
    return coding == KDX_MPEG_AUDIO ? format.hasMpegAudio : format.hasAc3AndLpcm;
}

LONG GetMpegSampleRate(KDxStreamTypes type)
{
    const MpegFormat format = GetFormat(type);
    // Both tests matter: VCD and SVCD have sizes but no AC-3, and the default row has AC-3 but no
    // sizes, so they get 44100. DVD passes both and gets 48000.
    return !format.sizes.empty() && format.hasAc3AndLpcm ? 48000 : 44100;
}
