// The work behind the imaging library. Failures are thrown.
#pragma once

#include "Media/Library.h"

#include <gdiplus.h>

namespace Gdiplus
{
FramePtr NewBlackPicture(int width, int height, AVPixelFormat format);
// The picture on black, turned, as RGB24 of that size.
FramePtr Render(const AVFrame& picture, RotateFlipType turn, int width, int height, InterpolationMode mode);
FramePtr Convert(const AVFrame& picture, AVPixelFormat format);

// Each takes RGB24.
HRESULT WriteBmp(const AVFrame& picture, int quality, IStream* stream);
HRESULT WritePng(const AVFrame& picture, int quality, IStream* stream);
HRESULT WriteJpeg(const AVFrame& picture, int quality, IStream* stream);
} // namespace Gdiplus
