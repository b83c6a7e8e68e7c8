/*
 * Converts between the shape of a whole picture and the shape of its pixels, for a given size.
 * Both directions reduce the given ratio, look it up in a table of standard definition sizes, and
 * calculate only when no row fits. The reduction must come first, because the table holds lowest
 * terms and is compared exactly.
 */
#include "KMTTranscoder/Helper/PixelAspect.h"

namespace
{
struct Aspect
{
    DWORD x, y;
    bool operator==(const Aspect&) const = default;
};

// Standard definition: the picture is a little narrower than the lines, which no calculation gives.
struct Shape
{
    DWORD width, height;
    Aspect display, pixel;
};
constexpr Shape PixelAspectTable[] = {
    {720, 576, {4, 3}, {12, 11}},  {720, 480, {4, 3}, {10, 11}},  {720, 576, {16, 9}, {16, 11}},
    {540, 576, {4, 3}, {16, 11}},  {720, 480, {16, 9}, {40, 33}}, {540, 480, {4, 3}, {40, 33}},
    {480, 576, {16, 9}, {24, 11}}, {480, 480, {16, 9}, {20, 11}}, {480, 576, {4, 3}, {18, 11}},
    {480, 480, {4, 3}, {15, 11}},  {540, 576, {16, 9}, {64, 33}}, {540, 480, {16, 9}, {160, 99}},
};

// The one aspect of a shape in the table by the other; false for other shapes.
bool LookUp(DWORD width, DWORD height, Aspect Shape::*given, Aspect value, Aspect Shape::*wanted, DWORD* pX, DWORD* pY)
{
    for (const Shape& shape : PixelAspectTable)
    {
        if (shape.width == width && shape.height == height && shape.*given == value)
        {
            *pX = (shape.*wanted).x;
            *pY = (shape.*wanted).y;
            return true;
        }
    }
    return false;
}
} // namespace

void DisplayToPixelAspect(DWORD width, DWORD height, DWORD displayX, DWORD displayY, DWORD* pPixelX, DWORD* pPixelY)
{
    ReduceRatio(displayX, displayY);
    if (LookUp(width, height, &Shape::display, {displayX, displayY}, &Shape::pixel, pPixelX, pPixelY))
        return;
    // The products are 64 bits wide so that two DWORD factors can't overflow. For 1920x1080 at
    // 16:9 both are 17280, which reduces to 1:1.
    ULONGLONG x = ULONGLONG(height) * displayX, y = ULONGLONG(width) * displayY;
    ReduceRatio(x, y);
    // Halving both terms roughly keeps the ratio; a term that drops to 0 is raised to 1 below.
    // 1000:3 goes through 500:1 to 250:0 and ends as 250:1.
    for (; x > 255 || y > 255; x /= 2)
        y /= 2;
    *pPixelX = x ? static_cast<DWORD>(x) : 1;
    *pPixelY = y ? static_cast<DWORD>(y) : 1;
}

void PixelToDisplayAspect(DWORD width, DWORD height, DWORD pixelX, DWORD pixelY, DWORD* pDisplayX, DWORD* pDisplayY)
{
    ReduceRatio(pixelX, pixelY);
    if (LookUp(width, height, &Shape::pixel, {pixelX, pixelY}, &Shape::display, pDisplayX, pDisplayY))
        return;
    ULONGLONG x = ULONGLONG(width) * pixelX, y = ULONGLONG(height) * pixelY;
    ReduceRatio(x, y);
    *pDisplayX = static_cast<DWORD>(x);
    *pDisplayY = static_cast<DWORD>(y);
}
