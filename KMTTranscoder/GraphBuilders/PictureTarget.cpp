/*
 * Settles the size and display aspect of the output pictures and the part of the source that
 * cropping leaves. The crop margins are read first, then an open size is fitted to the source, and
 * the aspect comes last because the ratios a stream can signal depend on the final width. An
 * aspect that the profile leaves open is taken from the source or from its cropped part and moved
 * to the nearest one the stream can signal. No state is kept between calls, but the profile
 * wrapper passed in may be changed.
 */
#include "KMTTranscoder/GraphBuilders/PictureTarget.h"

#include "KMTTranscoder/Helper/PixelAspect.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "KMTTranscoder/ProfileSchema/MpegFormats.h"
#include "KMTTranscoder/ProfileSchema/RealtimeFormats.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <algorithm>
#include <cmath>

namespace GraphBuilders
{
namespace
{
// Just the quotient counts: 4:3 and 640:480 are the same aspect.
struct Aspect
{
    LONG x, y;
};

// Cropping keeps the shape of the pixels and changes that of the picture, so the way goes through
// the pixel aspect. A 1920x1080 source at 16:9 has square pixels; with 240 cut off left and right,
// 1440x1080 remains, which is 4:3.
Aspect GetCroppedAspect(const PictureShape& source, const CropMargins& margins)
{
    DWORD pixelX = 0, pixelY = 0, x = 0, y = 0;
    const auto width = static_cast<DWORD>(source.width), height = static_cast<DWORD>(source.height);
    DisplayToPixelAspect(width, height, source.aspectX, source.aspectY, &pixelX, &pixelY);
    PixelToDisplayAspect(width - margins.right - margins.left, height - margins.bottom - margins.top, pixelX, pixelY,
                         &x, &y);
    return {static_cast<LONG>(x), static_cast<LONG>(y)};
}

// The display aspects that the target's stream can tell a player; none: any.
std::vector<Aspect> GetPossibleAspects(const CProfileWrapper& profileWrapper, const PictureShape& target)
{
    const Aspect squarePixels{target.width, target.height};
    if (profileWrapper.HasSquarePixels())
        return {squarePixels};
    // The empty list makes FindNearest hand back the wanted aspect unchanged.
    if (!profileWrapper.IsMpegVideo())
        return {};
    const KDxStreamTypes kind = profileWrapper.GetKDxStreamType();
    std::vector<Aspect> possible;
    for (const KDxAspectRatio ratio : GetMpegAspectRatios(kind, target.width))
        possible.push_back(ratio == KDX_ASPECT_RATIO_4_3 ? Aspect{4, 3} : Aspect{16, 9});
    if (CanMpegHaveSquarePixels(kind))
        possible.push_back(squarePixels);
    return possible;
}

// The logarithm makes twice as wide and half as wide equally far off. For a wanted 3:2, 4:3 is at
// |ln 0.889| = 0.118 and 16:9 at |ln 1.185| = 0.170, so 4:3 wins. In a tie the earlier entry is
// taken.
Aspect FindNearest(const std::vector<Aspect>& possible, Aspect wanted)
{
    const auto distance = [&](Aspect aspect) {
        return std::abs(std::log(static_cast<double>(aspect.x) * wanted.y / aspect.y / wanted.x));
    };
    return possible.empty() ? wanted : std::ranges::min(possible, {}, distance);
}
} // namespace

// Without a crop option the margins keep what the caller put in, zero for a fresh CropMargins, and
// that is a success. An option that can't give its rectangle is an error.
HRESULT ReadCropMargins(IKMTranscoderOptions* pOptions, CropMargins& margins)
{
    CComPtr<IKMTranscoderOptionCrop> pOption;
    return SUCCEEDED(GetOptionById(pOptions, KMT_OPTION_CROP, &pOption))
               ? pOption->GetCropRect(&margins.top, &margins.left, &margins.bottom, &margins.right)
               : S_OK;
}

RECT GetCropRectangle(const CropMargins& margins, LONG width, LONG height, KaFramePlacement placement)
{
    // Turns a margin into a coordinate: width 720 with a right margin of 8 gives 712. The
    // subtraction is done in 64 bits, where two LONGs can't overflow.
    const auto inward = [](LONG edge, LONG margin) { return static_cast<LONG>(LONGLONG(edge) - margin); };
    RECT rect{margins.left, margins.top, inward(width, margins.right), inward(height, margins.bottom)};
    // Full HD comes with eight lines of padding, which would be stretched with the picture.
    if (height == 1088 && placement == KaPlacement_Stretch && rect.bottom > LONGLONG(rect.top) + 8)
        rect.bottom -= 8;
    return rect;
}

HRESULT GetPictureTarget(CProfileWrapper& profileWrapper, IKMTranscoderOptions* pOptions, const PictureShape& source,
                         PictureShape& target)
{
    CropMargins margins;
    KM_TRY(ReadCropMargins(pOptions, margins));
    if (profileWrapper.GetWidth() <= 0 || profileWrapper.GetHeight() <= 0)
    {
        // The copy has to come before FitSize, which changes whatever profile the wrapper holds at
        // that moment.
        KM_TRY(profileWrapper.IsRealtimeProfile() ? S_OK : profileWrapper.UseOwnCopy());
        KM_TRY(profileWrapper.FitSize(source.width, source.height));
    }
    target = {profileWrapper.GetWidth(), profileWrapper.GetHeight()};

    Aspect aspect{0, 0};
    profileWrapper.GetAspectRatio(&aspect.x, &aspect.y);
    if (aspect.x <= 0 || aspect.y <= 0)
    {
        // Positive numbers are a fixed aspect and stay as they are. Two negative ones ask for the
        // shape of the cropped picture, which matters only if something is cropped; otherwise the
        // source's own aspect is wanted.
        const bool followsCrop = aspect.x < 0 && aspect.y < 0 && !margins.IsNone();
        aspect = FindNearest(GetPossibleAspects(profileWrapper, target),
                             followsCrop ? GetCroppedAspect(source, margins) : Aspect{source.aspectX, source.aspectY});
    }
    target.aspectX = aspect.x;
    target.aspectY = aspect.y;
    return S_OK;
}

// The size stays and just the aspect moves: for a profile with square pixels, 640x480 at 16:9
// comes back as 640x480 at 640:480.
PictureShape GetPossibleShape(const CProfileWrapper& profileWrapper, const PictureShape& shape)
{
    const Aspect aspect = FindNearest(GetPossibleAspects(profileWrapper, shape), {shape.aspectX, shape.aspectY});
    return {shape.width, shape.height, aspect.x, aspect.y};
}
} // namespace GraphBuilders
