// The stream behind every movie of the splitter. It knows position and size by itself, so that a dry run needs no file,
// and moves data in large pieces.
#pragma once

#include "Mp4/KM4FStream.h"

#include <array>

// What the user pointer of KM4FCountingCallbacks points to.
struct KM4FCountingTarget
{
    KM4FIoCallbacks io{};
    void* user = nullptr;
    bool isReal =
        true; // false: nothing is forwarded, reads leave the buffer as it is, and only new files can be opened
};

extern const KM4FIoCallbacks KM4FCountingCallbacks;
