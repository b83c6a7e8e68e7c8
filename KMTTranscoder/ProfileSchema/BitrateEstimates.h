// How many bytes per second a profile will produce.
#pragma once

#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"

// Where the rate can't be told the outputs stay as they are.
void EstimateVideoBitrate(const CProfileWrapper& profile, ULONG* pMinimum, ULONG* pMaximum, ULONG* pExpected);
void EstimateAudioBitrate(const CProfileWrapper& profile, ULONG* pMinimum, ULONG* pMaximum, ULONG* pExpected);
