/*
 * Makes, converts, scales and turns pictures with the help of swscale. Render is the whole chain:
 * transparency is laid on black, the result is scaled or converted to RGB24, and Turn moves the
 * pixels if a turn is asked for. New pixel buffers come from NewBlackPicture, which also keeps the
 * limit on their size.
 */
#include "Pixels.h"

#include "Media/PixelLimit.h"

#include <cstring>

extern "C"
{
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

using namespace Media;

namespace Gdiplus
{
namespace
{
// By interpolation mode.
constexpr int Methods[] = {SWS_BILINEAR, SWS_BILINEAR, SWS_BICUBIC, SWS_BILINEAR,
                           SWS_BICUBIC,  SWS_POINT,    SWS_BICUBIC, SWS_LANCZOS};

FramePtr Scale(const AVFrame& picture, int width, int height, AVPixelFormat format, int method)
{
    FramePtr result = NewBlackPicture(width, height, format);
    const std::unique_ptr<SwsContext, decltype(&sws_freeContext)> scaler(
        sws_getContext(picture.width, picture.height, static_cast<AVPixelFormat>(picture.format), width, height, format,
                       method | SWS_FULL_CHR_H_INT | SWS_FULL_CHR_H_INP | SWS_ACCURATE_RND, nullptr, nullptr, nullptr),
        sws_freeContext);
    // swscale gives no context for formats or sizes it can't handle.
    if (!scaler)
        AtlThrow(E_FAIL);
    Check(sws_scale(scaler.get(), picture.data, picture.linesize, 0, picture.height, result->data, result->linesize));
    return result;
}

// Null for a format without transparency.
FramePtr LayOnBlack(const AVFrame& picture)
{
    // A palette counts as well, since its entries can be transparent.
    if (!(av_pix_fmt_desc_get(static_cast<AVPixelFormat>(picture.format))->flags &
          (AV_PIX_FMT_FLAG_ALPHA | AV_PIX_FMT_FLAG_PAL)))
        return nullptr;
    FramePtr result = Convert(picture, AV_PIX_FMT_RGBA);
    for (ptrdiff_t y = 0; y < result->height; ++y)
    {
        uint8_t* pixel = result->data[0] + y * result->linesize[0];
        for (int x = 0; x < result->width; ++x, pixel += 4)
        {
            // Adding 127 rounds to the nearest: 200 at alpha 128 gives 25727 / 255 = 100. Alpha
            // 255 keeps a colour and 0 makes it black, so hidden colours can't bleed into their
            // neighbours when the picture is scaled.
            for (int colour = 0; colour < 3; ++colour)
                pixel[colour] = static_cast<uint8_t>((pixel[colour] * pixel[3] + 127) / 255);
        }
    }
    return result;
}

FramePtr Turn(const AVFrame& picture, RotateFlipType turn)
{
    const int quarters = turn % 4;
    const bool swaps = quarters % 2, isFlipped = turn >= RotateNoneFlipX;
    FramePtr result = NewBlackPicture(swaps ? picture.height : picture.width, swaps ? picture.width : picture.height,
                                      AV_PIX_FMT_RGB24);
    for (ptrdiff_t y = 0; y < result->height; ++y)
    {
        for (ptrdiff_t x = 0; x < result->width; ++x)
        {
            // For each pixel of the result, the source pixel is looked up. The flip mirrors the
            // result, so it comes after the turn.
            const ptrdiff_t across = isFlipped ? result->width - 1 - x : x;
            ptrdiff_t column = swaps ? y : across, row = swaps ? across : y;
            // At 90 degrees, the result's top left pixel comes from column 0 of the last row, at
            // 270 degrees from the last column of row 0. 180 degrees mirrors both.
            if (quarters >= 2)
                column = picture.width - 1 - column;
            if (quarters == 1 || quarters == 2)
                row = picture.height - 1 - row;
            std::memcpy(result->data[0] + y * result->linesize[0] + x * 3,
                        picture.data[0] + row * picture.linesize[0] + column * 3, 3);
        }
    }
    return result;
}
} // namespace

FramePtr NewBlackPicture(int width, int height, AVPixelFormat format)
{
    // The product is taken in 64 bits, as 50000 by 50000 would overflow an int.
    if (width < 1 || height < 1 || int64_t{width} * height > MostPixels)
        AtlThrow(E_INVALIDARG);
    FramePtr picture = NewFrame();
    picture->width = width;
    picture->height = height;
    picture->format = format;
    Check(av_frame_get_buffer(picture.get(), 0));
    // Only the first plane is cleared, which is all of a packed format such as RGB24, RGBA or
    // BGRA. A planar one would need its other planes cleared, too.
    std::memset(picture->data[0], 0, static_cast<size_t>(picture->linesize[0]) * height);
    return picture;
}

FramePtr Convert(const AVFrame& picture, AVPixelFormat format)
{
    return Scale(picture, picture.width, picture.height, format, SWS_BICUBIC);
}

// Scaled before it is turned, so that a large photo is never held twice.
FramePtr Render(const AVFrame& picture, RotateFlipType turn, int width, int height, InterpolationMode mode)
{
    // The size is that of the finished picture. For 300 by 400 after a quarter turn, the scaling
    // has to give 400 by 300.
    if (turn % 2)
        std::swap(width, height);
    const FramePtr opaque = LayOnBlack(picture);
    const AVFrame& source = opaque ? *opaque : picture;
    // The mode is an index into Methods, so it must be 0 to 7. It plays no part when the size
    // stays the same.
    FramePtr scaled = width == source.width && height == source.height
                          ? Convert(source, AV_PIX_FMT_RGB24)
                          : Scale(source, width, height, AV_PIX_FMT_RGB24, Methods[mode]);
    return turn == RotateNoneFlipNone ? std::move(scaled) : Turn(*scaled, turn);
}
} // namespace Gdiplus
