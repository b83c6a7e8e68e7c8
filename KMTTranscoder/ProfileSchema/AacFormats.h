// What the AAC encoder accepts.
#pragma once

#include <KavoFilters.h>

// One combination the encoder accepts, with its limits. Format, channels and sample rate together
// are the key: FindFormat returns the first row that matches all three, so a second row with the
// same key would never be found there. A combination without a row counts as not accepted.
struct AacFormat
{
    // LC, HE or PS only. FindFormat turns high definition and automatic into LC before it
    // compares, so rows for these two would never match.
    KaAudioEncFormat format;
    LONG channels;
    LONG sampleRate;
    // Both limits are in bits per second and multiples of 1000, the step of the ranges ProfileAac
    // builds from them. GetAacBitrateRange replaces this minimum for 6 channels and may raise it
    // for 8, so a change here doesn't always show there, while the rules of ProfileAac take it as
    // it stands.
    LONG minimumBitrate;
    // Also bounds the default in ProfileAac: where it is below 128000, as the 69000 of HE mono at
    // 48000 Hz, it becomes the default itself.
    LONG maximumBitrate;
    // LC mono at 8000 Hz begins at 0.42, LC stereo at 96000 Hz at 0.024.
    double lowestQuality; // with a variable bitrate; the highest is 1.0
};

// Shared by the range functions of AacCapabilities.cpp and the rules of ProfileAac. All bit rates
// lie within 16000 to 448000, the range ProfileAac describes for the property, so a row beyond it
// needs a change there too. LC has twelve sample rates for 1, 2, 6 and 8 channels, HE six for the
// same channels, and PS those six for 2 channels. The lists of channels and sample rates in both
// files repeat this and must follow when rows are added or removed.
inline constexpr AacFormat AacFormats[] = {
    {KaAudioEnc_AAC_LC, 1, 96000, 16000, 435000, 0.024},  {KaAudioEnc_AAC_LC, 1, 88200, 16000, 400000, 0.024},
    {KaAudioEnc_AAC_LC, 1, 64000, 16000, 290000, 0.051},  {KaAudioEnc_AAC_LC, 1, 48000, 16000, 217000, 0.083},
    {KaAudioEnc_AAC_LC, 1, 44100, 16000, 200000, 0.096},  {KaAudioEnc_AAC_LC, 1, 32000, 16000, 145000, 0.15},
    {KaAudioEnc_AAC_LC, 1, 24000, 16000, 108000, 0.183},  {KaAudioEnc_AAC_LC, 1, 22050, 16000, 100000, 0.195},
    {KaAudioEnc_AAC_LC, 1, 16000, 16000, 72000, 0.249},   {KaAudioEnc_AAC_LC, 1, 12000, 16000, 54000, 0.315},
    {KaAudioEnc_AAC_LC, 1, 11025, 16000, 50000, 0.338},   {KaAudioEnc_AAC_LC, 1, 8000, 16000, 36000, 0.42},
    {KaAudioEnc_AAC_LC, 2, 96000, 27000, 448000, 0.024},  {KaAudioEnc_AAC_LC, 2, 88200, 24000, 448000, 0.024},
    {KaAudioEnc_AAC_LC, 2, 64000, 18000, 448000, 0.024},  {KaAudioEnc_AAC_LC, 2, 48000, 16000, 435000, 0.024},
    {KaAudioEnc_AAC_LC, 2, 44100, 16000, 400000, 0.024},  {KaAudioEnc_AAC_LC, 2, 32000, 16000, 290000, 0.051},
    {KaAudioEnc_AAC_LC, 2, 24000, 16000, 217000, 0.084},  {KaAudioEnc_AAC_LC, 2, 22050, 16000, 200000, 0.096},
    {KaAudioEnc_AAC_LC, 2, 16000, 16000, 145000, 0.15},   {KaAudioEnc_AAC_LC, 2, 12000, 16000, 108000, 0.183},
    {KaAudioEnc_AAC_LC, 2, 11025, 16000, 100000, 0.195},  {KaAudioEnc_AAC_LC, 2, 8000, 16000, 72000, 0.249},
    {KaAudioEnc_AAC_LC, 6, 96000, 79000, 448000, 0.024},  {KaAudioEnc_AAC_LC, 6, 88200, 72000, 448000, 0.024},
    {KaAudioEnc_AAC_LC, 6, 64000, 53000, 448000, 0.024},  {KaAudioEnc_AAC_LC, 6, 48000, 40000, 448000, 0.024},
    {KaAudioEnc_AAC_LC, 6, 44100, 36000, 448000, 0.024},  {KaAudioEnc_AAC_LC, 6, 32000, 27000, 448000, 0.024},
    {KaAudioEnc_AAC_LC, 6, 24000, 20000, 448000, 0.024},  {KaAudioEnc_AAC_LC, 6, 22050, 18000, 448000, 0.024},
    {KaAudioEnc_AAC_LC, 6, 16000, 16000, 435000, 0.024},  {KaAudioEnc_AAC_LC, 6, 12000, 16000, 326000, 0.04},
    {KaAudioEnc_AAC_LC, 6, 11025, 16000, 300000, 0.051},  {KaAudioEnc_AAC_LC, 6, 8000, 16000, 217000, 0.084},
    {KaAudioEnc_AAC_LC, 8, 96000, 105000, 448000, 0.024}, {KaAudioEnc_AAC_LC, 8, 88200, 96000, 448000, 0.024},
    {KaAudioEnc_AAC_LC, 8, 64000, 70000, 448000, 0.024},  {KaAudioEnc_AAC_LC, 8, 48000, 53000, 448000, 0.024},
    {KaAudioEnc_AAC_LC, 8, 44100, 48000, 448000, 0.024},  {KaAudioEnc_AAC_LC, 8, 32000, 35000, 448000, 0.024},
    {KaAudioEnc_AAC_LC, 8, 24000, 27000, 448000, 0.024},  {KaAudioEnc_AAC_LC, 8, 22050, 24000, 448000, 0.024},
    {KaAudioEnc_AAC_LC, 8, 16000, 18000, 448000, 0.024},  {KaAudioEnc_AAC_LC, 8, 12000, 16000, 435000, 0.024},
    {KaAudioEnc_AAC_LC, 8, 11025, 16000, 400000, 0.024},  {KaAudioEnc_AAC_LC, 8, 8000, 16000, 290000, 0.051},
    {KaAudioEnc_AAC_HE, 1, 48000, 16000, 69000, 0.084},   {KaAudioEnc_AAC_HE, 1, 44100, 16000, 64000, 0.084},
    {KaAudioEnc_AAC_HE, 1, 32000, 16000, 46000, 0.096},   {KaAudioEnc_AAC_HE, 1, 24000, 16000, 34000, 0.15},
    {KaAudioEnc_AAC_HE, 1, 22050, 16000, 32000, 0.195},   {KaAudioEnc_AAC_HE, 1, 16000, 16000, 23000, 0.249},
    {KaAudioEnc_AAC_HE, 2, 48000, 16000, 139000, 0.024},  {KaAudioEnc_AAC_HE, 2, 44100, 16000, 128000, 0.024},
    {KaAudioEnc_AAC_HE, 2, 32000, 16000, 92000, 0.051},   {KaAudioEnc_AAC_HE, 2, 24000, 16000, 69000, 0.084},
    {KaAudioEnc_AAC_HE, 2, 22050, 16000, 64000, 0.096},   {KaAudioEnc_AAC_HE, 2, 16000, 16000, 46000, 0.15},
    {KaAudioEnc_AAC_HE, 6, 48000, 40000, 417000, 0.024},  {KaAudioEnc_AAC_HE, 6, 44100, 36000, 384000, 0.024},
    {KaAudioEnc_AAC_HE, 6, 32000, 27000, 278000, 0.024},  {KaAudioEnc_AAC_HE, 6, 24000, 20000, 208000, 0.024},
    {KaAudioEnc_AAC_HE, 6, 22050, 18000, 192000, 0.024},  {KaAudioEnc_AAC_HE, 6, 16000, 16000, 139000, 0.024},
    {KaAudioEnc_AAC_HE, 8, 48000, 53000, 448000, 0.024},  {KaAudioEnc_AAC_HE, 8, 44100, 48000, 448000, 0.026},
    {KaAudioEnc_AAC_HE, 8, 32000, 35000, 371000, 0.053},  {KaAudioEnc_AAC_HE, 8, 24000, 27000, 278000, 0.087},
    {KaAudioEnc_AAC_HE, 8, 22050, 24000, 256000, 0.099},  {KaAudioEnc_AAC_HE, 8, 16000, 18000, 185000, 0.152},
    {KaAudioEnc_AAC_PS, 2, 48000, 16000, 139000, 0.024},  {KaAudioEnc_AAC_PS, 2, 44100, 16000, 128000, 0.024},
    {KaAudioEnc_AAC_PS, 2, 32000, 16000, 92000, 0.024},   {KaAudioEnc_AAC_PS, 2, 24000, 16000, 69000, 0.024},
    {KaAudioEnc_AAC_PS, 2, 22050, 16000, 64000, 0.024},   {KaAudioEnc_AAC_PS, 2, 16000, 16000, 46000, 0.024},
};
