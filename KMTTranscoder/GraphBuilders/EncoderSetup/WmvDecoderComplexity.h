// What a decoder must be able to do for a Windows Media video stream.
#pragma once

#include <windows.h>

#include <string>

namespace GraphBuilders
{
// "SP" or "MP"; empty when neither covers it.
std::wstring GetWmvDecoderComplexityProfile(LONG bitrate, LONG framesPerSecond, LONG width, LONG height);
} // namespace GraphBuilders
