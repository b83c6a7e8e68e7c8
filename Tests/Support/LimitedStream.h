/*
 * Acts as an output that fills up: Write gathers bytes in a string until the room is used, Seek
 * can at most tell the position, and the other stream calls answer E_NOTIMPL.
 */
#pragma once

#include "Tests/Support/Com.h"

#include <algorithm>
#include <string>

// A target with room for a number of bytes.
struct LimitedStream : FakeObject<IStream>
{
    // A full target shows in the count and not in the result: with room for 10 and 8 held, a write
    // of 5 stores 2, sets written to 2 and gives S_OK. Room must not be set below what is held, or
    // the subtraction wraps.
    HRESULT Write(const void* buffer, ULONG size, ULONG* written) override
    {
        *written = static_cast<ULONG>(std::min<size_t>(size, room - bytes.size()));
        bytes.append(static_cast<const char*>(buffer), *written);
        return S_OK;
    }
    HRESULT Read(void*, ULONG, ULONG*) override { return E_NOTIMPL; }
    HRESULT Seek(LARGE_INTEGER, DWORD, ULARGE_INTEGER* position) override
    {
        if (!tellsPosition)
            return E_NOTIMPL;
        // The move is ignored: the position told is the end, where Write appends.
        if (position)
            position->QuadPart = bytes.size();
        return S_OK;
    }
    HRESULT SetSize(ULARGE_INTEGER) override { return E_NOTIMPL; }
    HRESULT CopyTo(IStream*, ULARGE_INTEGER, ULARGE_INTEGER*, ULARGE_INTEGER*) override { return E_NOTIMPL; }
    HRESULT Commit(DWORD) override { return E_NOTIMPL; }
    HRESULT Revert() override { return E_NOTIMPL; }
    HRESULT LockRegion(ULARGE_INTEGER, ULARGE_INTEGER, DWORD) override { return E_NOTIMPL; }
    HRESULT UnlockRegion(ULARGE_INTEGER, ULARGE_INTEGER, DWORD) override { return E_NOTIMPL; }
    HRESULT Stat(STATSTG*, DWORD) override { return E_NOTIMPL; }
    HRESULT Clone(IStream**) override { return E_NOTIMPL; }
    std::string bytes;
    size_t room = SIZE_MAX;
    bool tellsPosition = true; // false: as a pipe
};
