// Tells whether two streams read the same file, unchanged.
#pragma once

#include <objbase.h>

struct FileIdentity
{
    ULONGLONG device = 0, number = 0; // of the file
    ULONGLONG size = 0;
    LONGLONG changed = 0; // nanoseconds since 1970; any change of the file moves it on
    bool operator==(const FileIdentity&) const = default;
};

// On our own streams. Others may look like a file and be none.
struct IFileIdentity : IUnknown
{
    static constexpr IID iid = "{5B0C6C1E-93C4-4B5A-8F0B-6A1D2E7743A4}"_guid;
    virtual HRESULT GetIdentity(FileIdentity* identity) = 0; // a failure for what is no file
};
