// What callers of the MP4 library need: result codes, the table of file callbacks and the enumerations.
// The library stands on its own: the engine uses only a part of it.
#pragma once

#include <cstdint>

using KM4FError = int32_t;

enum : KM4FError
{
    KM4F_Ok = 0,
    KM4F_BadArgument = 1,
    KM4F_OutOfMemory = 2,
    KM4F_IoError = 3,
    KM4F_Unsupported = 4,
    KM4F_Malformed = 6,
    KM4F_AlreadyPresent = 7,
    KM4F_UnknownCompression = 8,
    KM4F_BadCompression = 9,
    KM4F_Missing = 10,
    KM4F_WrongState = 11,
    KM4F_Refused = 12,
    KM4F_NoIndex = 14,
    KM4F_End = 15,
};

enum KM4FOpenMode : uint32_t
{
    KM4FOpenRead = 0,
    KM4FOpenScan = 1, // headers only: no sample tables, no reading of samples
    KM4FOpenCreate = 2,
    KM4FOpenUpdate = 3,
};

// The library reaches files only through these. Every function returns 0 or a KM4FError; the path is never looked at.
struct KM4FIoCallbacks
{
    KM4FError (*open)(const void* path, void** handle, uint32_t mode, void* user);
    KM4FError (*close)(void* handle, void* user);
    KM4FError (*seek)(void* handle, const uint64_t* position, void* user);
    KM4FError (*tell)(void* handle, uint64_t* position, void* user);
    KM4FError (*size)(void* handle, uint64_t* size, void* user);
    KM4FError (*read)(void* handle, void* buffer, uint32_t count, void* user);
    KM4FError (*write)(void* handle, const void* buffer, uint32_t count, void* user);
};

// Per mille done; 0 as answer stops.
using KM4FProgressCallback = int (*)(uint32_t perMille, void* user);

// Returns from the calling function with the first failing result.
#define KM4F_TRY(call)                                                                                                 \
    do                                                                                                                 \
    {                                                                                                                  \
        if (const KM4FError km4fResult = (call))                                                                       \
            return km4fResult;                                                                                         \
    } while (0)
