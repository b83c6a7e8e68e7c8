// Streams that tests hand in.
#pragma once

#include "Support/Com.h"

#include <algorithm>
#include <string>

// Can do nothing; a test overrides what its stream can.
struct StubStream : IStream
{
    // The methods of IUnknown are left open here; FakeObject adds them, as for LimitedStream.
    HRESULT Read(void*, ULONG, ULONG*) override { return E_NOTIMPL; }
    HRESULT Write(const void*, ULONG, ULONG*) override { return E_NOTIMPL; }
    HRESULT Seek(LARGE_INTEGER, DWORD, ULARGE_INTEGER*) override { return E_NOTIMPL; }
    HRESULT SetSize(ULARGE_INTEGER) override { return E_NOTIMPL; }
    HRESULT CopyTo(IStream*, ULARGE_INTEGER, ULARGE_INTEGER*, ULARGE_INTEGER*) override { return E_NOTIMPL; }
    HRESULT Commit(DWORD) override { return E_NOTIMPL; }
    HRESULT Revert() override { return E_NOTIMPL; }
    HRESULT LockRegion(ULARGE_INTEGER, ULARGE_INTEGER, DWORD) override { return E_NOTIMPL; }
    HRESULT UnlockRegion(ULARGE_INTEGER, ULARGE_INTEGER, DWORD) override { return E_NOTIMPL; }
    HRESULT Stat(STATSTG*, DWORD) override { return E_NOTIMPL; }
    HRESULT Clone(IStream**) override { return E_NOTIMPL; }
};

// A target with room for a number of bytes.
struct LimitedStream : FakeObject<StubStream>
{
    // A full target is no error: it takes what fits and returns S_OK, and only written tells how
    // much. With room for 10 bytes and 8 stored, a Write of 5 stores 2 and the next one 0. written
    // must not be null, and room not less than what is stored, as the difference is unsigned.
    HRESULT Write(const void* buffer, ULONG size, ULONG* written) override
    {
        *written = static_cast<ULONG>(std::min<size_t>(size, room - bytes.size()));
        bytes.append(static_cast<const char*>(buffer), *written);
        return S_OK;
    }
    // Moves nothing: whatever offset and origin are asked for, the answer is the end of the bytes,
    // where Write appends.
    HRESULT Seek(LARGE_INTEGER, DWORD, ULARGE_INTEGER* position) override
    {
        if (!tellsPosition)
            return E_NOTIMPL;
        if (position)
            position->QuadPart = bytes.size();
        return S_OK;
    }
    std::string bytes;
    size_t room = SIZE_MAX;
    bool tellsPosition = true; // false: as a pipe
};

// In memory. It stands behind the bytes.
inline CComPtr<IStream> StreamWith(const std::string& bytes)
{
    CComPtr<IStream> stream;
    // TRUE: the memory is freed with the last reference to the stream.
    EXPECT_EQ(CreateStreamOnHGlobal(nullptr, TRUE, &stream), S_OK);
    EXPECT_EQ(stream->Write(bytes.data(), static_cast<ULONG>(bytes.size()), nullptr), S_OK);
    return stream;
}
// All of it, wherever it stands.
inline std::string BytesOf(IStream* stream)
{
    ULARGE_INTEGER size{};
    // The position at the end is the size. Read begins where the stream stands, so it has to go
    // back to 0 first; the position it had before the call is lost.
    EXPECT_EQ(stream->Seek({}, STREAM_SEEK_END, &size), S_OK);
    std::string bytes(size.QuadPart, '\0');
    EXPECT_EQ(stream->Seek({}, STREAM_SEEK_SET, nullptr), S_OK);
    EXPECT_EQ(stream->Read(bytes.data(), static_cast<ULONG>(bytes.size()), nullptr), S_OK);
    return bytes;
}
