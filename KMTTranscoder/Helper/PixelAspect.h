// Display aspects and pixel aspects of pictures with a given size.
#pragma once

#include <windows.h>

// The terms are between 1 and 255.
void DisplayToPixelAspect(DWORD width, DWORD height, DWORD displayX, DWORD displayY, DWORD* pPixelX, DWORD* pPixelY);
void PixelToDisplayAspect(DWORD width, DWORD height, DWORD pixelX, DWORD pixelY, DWORD* pDisplayX, DWORD* pDisplayY);
