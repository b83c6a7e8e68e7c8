// The encoder knows constant bitrates only: each quality level that is listed stands for one.
#pragma once

#include <windows.h>

namespace WindowsMedia
{
struct SoundQuality
{
    DWORD level;
    DWORD channelBitrate;
};
inline constexpr SoundQuality SoundQualities[] = {{10, 24000}, {25, 32000}, {50, 48000},
                                                  {75, 64000}, {90, 96000}, {98, 128000}};
inline constexpr DWORD QualityMark = 0x7FFFFF00; // in nAvgBytesPerSec, the level in the low byte
} // namespace WindowsMedia
