// How many bytes per second a profile will produce.
#pragma once

#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"

// Where the rate can't be told the outputs stay as they are.
void EstimateVideoBitrate(const CProfileWrapper& profile, ULONG* pMinimum, ULONG* pMaximum, ULONG* pExpected);
void EstimateAudioBitrate(const CProfileWrapper& profile, ULONG* pMinimum, ULONG* pMaximum, ULONG* pExpected);

struct BitrateEstimate
{
    double rate = 0;           // bytes per second, 0 when it can't be told
    double less = 0, more = 0; // how far the real one may be off, in percent
};
// What a target format names as its own.
BitrateEstimate EstimatePcm(const CProfileWrapper& profile, double less, double more);
using BitrateEstimator = BitrateEstimate(const CProfileWrapper& profile);
BitrateEstimator EstimateAac, EstimateAc3, EstimateMp3, EstimateMp3Hd, EstimateVorbis, EstimateKavoDigitalSound,
    EstimateKavoDigitalPictures, EstimateMpegSound, EstimateMpegPictures, EstimateWindowsMediaSound,
    EstimateWindowsMediaPictures;
