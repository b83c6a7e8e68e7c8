// Display aspects and pixel aspects of pictures with a given size.
#pragma once

#include <windows.h>

#include <numeric>

// A ratio with a zero in it stays as it is.
template <class T> void ReduceRatio(T& x, T& y)
{
    if (!x || !y)
        return;
    const T divisor = std::gcd(x, y);
    x /= divisor;
    y /= divisor;
}

// The terms are between 1 and 255.
void DisplayToPixelAspect(DWORD width, DWORD height, DWORD displayX, DWORD displayY, DWORD* pPixelX, DWORD* pPixelY);
void PixelToDisplayAspect(DWORD width, DWORD height, DWORD pixelX, DWORD pixelY, DWORD* pDisplayX, DWORD* pDisplayY);
