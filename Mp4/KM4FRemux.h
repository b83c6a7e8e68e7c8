// Cuts one MP4 or QuickTime file into MP4 files that play on their own, without encoding anything again.
#pragma once

#include "Mp4/KM4FTypes.h"

// Names the next part. Called with a null buffer to store the size of the name in bytes (its terminating zero counts),
// then with a buffer of that size and a null size. The library hands the name to the open callback and does not look at
// it. 0 fails the split.
using KM4FPartNameCallback = int (*)(void* buffer, uint32_t* size, void* user);

enum KM4FSplitMode : uint32_t
{
    KM4FSplitNever = 0,
    KM4FSplitBySize = 1, // limits in bytes
    KM4FSplitByTime = 2, // limits in milliseconds
};

// A part ends before it would pass its limit, and only where every track can go on in the next part. What both sides of
// a cut need to be decoded is in both parts, and edit lists show it once. Every part of a film has pictures, whatever
// the limit: sound that goes on behind the last of them stays in the last part. The first limit holds for every part;
// with perPartLimits each part has its own, and parts without one are not cut. reserveMovieHeader puts the header of
// every part in front of its media data.
//
// All callbacks get the user pointer and run on the calling thread. A progress callback that answers 0 ends the split
// after the part under way, which is completed; that is no error.
KM4FError KM4F_Remux(const void* inputPath, KM4FPartNameCallback partName, KM4FProgressCallback progress,
                     uint32_t splitMode, const uint64_t* splitPoints, uint32_t splitPointCount, uint32_t perPartLimits,
                     uint32_t reserveMovieHeader, const KM4FIoCallbacks* io, void* user);
