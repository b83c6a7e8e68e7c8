// What the source tells about itself.
#pragma once

#include <windows.h>

#include <string>

// 0: unknown.
struct SourceFacts
{
    double seconds = 0;
    LONG lines = 0;                                       // of the first picture stream
    LONG channels = 0, sampleRate = 0, bitsPerSample = 0; // of the first sound; lossy sound has no bits
};

SourceFacts ReadSourceFacts(const std::wstring& uri);
