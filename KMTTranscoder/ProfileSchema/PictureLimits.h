// Limits of picture settings that hold for generic and typed profiles alike.
#pragma once

#include <windows.h>

struct LongRange
{
    LONG minimum, maximum, step;
};

inline constexpr LongRange ColorCorrectionRange = {-256, 256, 1};
inline constexpr LongRange DenoiseStrengthRange = {0, 100, 1};
inline constexpr LONG NeutralDenoiseStrength = 50;
inline constexpr LongRange WindowsMediaSizeRange = {0, 2048, 4};
inline constexpr LongRange WindowsMediaVideoBitrateRange = {100000, 50000000, 1000};
