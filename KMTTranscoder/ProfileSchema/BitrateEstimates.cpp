#include "KMTTranscoder/ProfileSchema/BitrateEstimates.h"

// No profile type has an estimate yet.
void EstimateVideoBitrate(const CProfileWrapper&, ULONG*, ULONG*, ULONG*) {}
void EstimateAudioBitrate(const CProfileWrapper&, ULONG*, ULONG*, ULONG*) {}
