#include "FilmColors.h"

#include "Containers.h"

#include <algorithm>

namespace Media
{
namespace
{
// MPEG-2 could, but players of discs don't read it there.
constexpr AVCodecID TellingCodecs[] = {AV_CODEC_ID_H264, AV_CODEC_ID_HEVC};
// The same at any size, whatever the container says.
constexpr AVCodecID PhotoCodec = AV_CODEC_ID_MJPEG;

bool SignalsColors(AVCodecID codec, std::string_view container)
{
    return std::ranges::find(TellingCodecs, codec) != std::end(TellingCodecs) ||
           (codec != PhotoCodec && FindContainer(container).signalsColors);
}

// MP4 holds either all that makes up the colours or nothing.
PictureColors Complete(PictureColors colors)
{
    const bool isLarge = colors.matrix == AVCOL_SPC_BT709;
    if (!isLarge && colors.matrix != AVCOL_SPC_SMPTE170M && colors.matrix != AVCOL_SPC_BT470BG)
        return colors;
    const PictureColors usual = isLarge ? GetUsualColors(1920, 1080) : GetUsualColors(0, 0);
    if (colors.primaries == AVCOL_PRI_UNSPECIFIED)
        colors.primaries = usual.primaries;
    if (colors.transfer == AVCOL_TRC_UNSPECIFIED)
        colors.transfer = usual.transfer;
    return colors;
}
} // namespace

void SetFilmColors(AVCodecID codec, std::string_view container, const PictureFormat& source, PictureSteps& steps,
                   PictureFormat& result)
{
    if (SignalsColors(codec, container))
    {
        result.colors = Complete(GetColorsAtNewSize(source, result.width, result.height));
        return;
    }
    result.colors = codec == PhotoCodec ? GetUsualColors(0, 0) : GetUsualColors(result.width, result.height);
    steps.fromColors = GetSourceColors(source);
    steps.toColors = result.colors;
}
} // namespace Media
