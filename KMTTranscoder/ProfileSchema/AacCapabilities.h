// What can be chosen for the AAC encoder. Encodings and bit-rate modes are value names of typed or generic profiles.
#pragma once

#include <windows.h>

#include <vector>

// Bits per second. The outputs stay as they are when the encoder doesn't take the combination.
void GetAacBitrateRange(const wchar_t* encoding, const wchar_t* bitrateMode, LONG channels, LONG sampleRate,
                        LONG* pMinimum, LONG* pMaximum);
// From 0.0 to 1.0. The minimum stays as it is when the encoder doesn't take the combination.
void GetAacVbrQualityRange(const wchar_t* encoding, const wchar_t* bitrateMode, LONG channels, LONG sampleRate,
                           double* pMinimum, double* pMaximum);
// These add to the list.
void GetAacChannelChoices(std::vector<LONG>& choices, const wchar_t* encoding);
void GetAacSampleRateChoices(std::vector<LONG>& choices, const wchar_t* encoding);
