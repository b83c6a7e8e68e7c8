// What the audio encoders accept, for generic and typed profiles alike. Lists ascend; bit rates are in bits per second.
#pragma once

#include <windows.h>

#include <span>
#include <vector>

// Being inline, each array here is one object shared by the sources that include it.
inline constexpr LONG MonoAndStereo[] = {1, 2};

inline constexpr LONG WaveSampleRates[] = {8000, 11025, 22050, 44100};
inline constexpr LONG WaveBitsPerSample[] = {8, 16};
inline constexpr LONG AiffSampleRates[] = {44100, 48000};
inline constexpr LONG AiffBitsPerSample[] = {16};
inline constexpr LONG FlacSampleRates[] = {8000, 11025, 22050, 24000, 32000, 44100, 48000, 64000, 88200, 96000};
// Not a full range: 3 and 4 are missing. EstimateAc3 likewise treats 5 channels apart from the
// smaller counts.
inline constexpr LONG Ac3Channels[] = {1, 2, 5};
inline constexpr LONG Ac3SampleRates[] = {48000};
inline constexpr LONG Ac3BitsPerSample[] = {8, 16, 24, 32};
inline constexpr LONG Mp3SampleRates[] = {8000, 11025, 12000, 16000, 22050, 24000, 32000, 44100, 48000};
inline constexpr LONG VorbisChannels[] = {1, 2, 3, 4, 5, 6};
// A reference, not a copy: a rate added for MP3 appears for Vorbis too and then needs a row for
// each of the six channel counts in VorbisBitrateRangeTable.
inline constexpr auto& VorbisSampleRates = Mp3SampleRates;

// What an encoder accepts with a constant or average bit rate.
struct BitrateLimits
{
    // The tables fill these by position and all four are LONG, so swapped values would still
    // compile. Both limits are inclusive.
    LONG channels, sampleRate, minimumBitrate, maximumBitrate;
};

// Stereo has no rows below 16000 Hz, so 2 channels at 8000 Hz give an empty list. Where both
// limits are equal, as for mono at 8000 Hz, one bit rate remains.
inline constexpr BitrateLimits Mp3BitrateRangeTable[] = {
    {1, 8000, 8000, 8000},     {1, 11025, 8000, 16000},   {1, 12000, 16000, 16000},   {1, 16000, 16000, 32000},
    {1, 22050, 24000, 48000},  {1, 24000, 24000, 48000},  {1, 32000, 48000, 320000},  {1, 44100, 56000, 320000},
    {1, 48000, 64000, 320000}, {2, 16000, 48000, 56000},  {2, 22050, 48000, 80000},   {2, 24000, 48000, 80000},
    {2, 32000, 80000, 320000}, {2, 44100, 96000, 320000}, {2, 48000, 112000, 320000},
};
// Covers just the three highest sample rates. Stereo at 44100 Hz runs from 32000 to 96000, which
// gives seven steps.
inline constexpr BitrateLimits Mp3ProBitrateRangeTable[] = {
    {1, 32000, 24000, 56000}, {1, 44100, 32000, 56000}, {1, 48000, 32000, 56000},
    {2, 32000, 24000, 96000}, {2, 44100, 32000, 96000}, {2, 48000, 32000, 96000},
};
// Has one row for each pair of VorbisChannels and VorbisSampleRates. The order of rows is free,
// but a pair must not occur twice, as the first match wins. The limits are themselves steps of the
// ladder in GetBitrateSteps; one between two steps would never be offered itself.
inline constexpr BitrateLimits VorbisBitrateRangeTable[] = {
    {1, 48000, 32000, 224000},  {1, 44100, 32000, 224000},  {1, 32000, 32000, 160000},  {1, 24000, 16000, 80000},
    {1, 22050, 16000, 80000},   {1, 16000, 16000, 96000},   {1, 12000, 16000, 48000},   {1, 11025, 16000, 48000},
    {1, 8000, 16000, 40000},    {2, 48000, 48000, 448000},  {2, 44100, 48000, 448000},  {2, 32000, 40000, 320000},
    {2, 24000, 32000, 160000},  {2, 22050, 32000, 160000},  {2, 16000, 24000, 192000},  {2, 12000, 16000, 96000},
    {2, 11025, 16000, 96000},   {2, 8000, 16000, 80000},    {3, 48000, 96000, 640000},  {3, 44100, 96000, 640000},
    {3, 32000, 96000, 512000},  {3, 24000, 48000, 256000},  {3, 22050, 48000, 256000},  {3, 16000, 48000, 256000},
    {3, 12000, 40000, 128000},  {3, 11025, 40000, 128000},  {3, 8000, 24000, 112000},   {4, 48000, 128000, 768000},
    {4, 44100, 128000, 768000}, {4, 32000, 128000, 640000}, {4, 24000, 64000, 320000},  {4, 22050, 64000, 320000},
    {4, 16000, 64000, 320000},  {4, 12000, 48000, 192000},  {4, 11025, 48000, 192000},  {4, 8000, 32000, 160000},
    {5, 48000, 160000, 768000}, {5, 44100, 160000, 768000}, {5, 32000, 160000, 768000}, {5, 24000, 80000, 448000},
    {5, 22050, 80000, 448000},  {5, 16000, 80000, 448000},  {5, 12000, 64000, 224000},  {5, 11025, 64000, 224000},
    {5, 8000, 40000, 192000},   {6, 48000, 192000, 768000}, {6, 44100, 192000, 768000}, {6, 32000, 192000, 768000},
    {6, 24000, 96000, 512000},  {6, 22050, 96000, 512000},  {6, 16000, 96000, 512000},  {6, 12000, 80000, 256000},
    {6, 11025, 80000, 256000},  {6, 8000, 48000, 224000},
};

// The bit rates of MPEG audio and Vorbis that lie within two limits, or within those of a table's row.
std::vector<LONG> GetBitrateSteps(LONG minimum, LONG maximum);
// Takes a table of whatever length without copying it. With the Vorbis table, 2 channels at 8000
// Hz have the limits 16000 and 80000 and give eight steps, from 16000 to 80000.
std::vector<LONG> GetBitrateSteps(std::span<const BitrateLimits> table, LONG channels, LONG sampleRate);
