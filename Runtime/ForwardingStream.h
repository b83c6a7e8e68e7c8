// A stream whose methods go to another one. Derive from it and override the methods that do more.
#pragma once

#include <atlbase.h>

class CForwardingStream : public IStream
{
public:
    HRESULT Read(void* buffer, ULONG size, ULONG* read) override { return Forward(&IStream::Read, buffer, size, read); }
    HRESULT Write(const void* buffer, ULONG size, ULONG* written) override
    {
        return Forward(&IStream::Write, buffer, size, written);
    }
    HRESULT Seek(LARGE_INTEGER move, DWORD origin, ULARGE_INTEGER* position) override
    {
        return Forward(&IStream::Seek, move, origin, position);
    }
    HRESULT SetSize(ULARGE_INTEGER size) override { return Forward(&IStream::SetSize, size); }
    HRESULT CopyTo(IStream* target, ULARGE_INTEGER size, ULARGE_INTEGER* read, ULARGE_INTEGER* written) override
    {
        return Forward(&IStream::CopyTo, target, size, read, written);
    }
    HRESULT Commit(DWORD flags) override { return Forward(&IStream::Commit, flags); }
    HRESULT Revert() override { return Forward(&IStream::Revert); }
    HRESULT LockRegion(ULARGE_INTEGER offset, ULARGE_INTEGER size, DWORD type) override
    {
        return Forward(&IStream::LockRegion, offset, size, type);
    }
    HRESULT UnlockRegion(ULARGE_INTEGER offset, ULARGE_INTEGER size, DWORD type) override
    {
        return Forward(&IStream::UnlockRegion, offset, size, type);
    }
    HRESULT Stat(STATSTG* stat, DWORD flags) override { return Forward(&IStream::Stat, stat, flags); }
    HRESULT Clone(IStream** out) override { return Forward(&IStream::Clone, out); }

protected:
    // The other stream, or why there is none.
    virtual HRESULT GetTargetStream(IStream** out) = 0;

    template <class Method, class... Arguments> HRESULT Forward(Method method, Arguments... arguments)
    {
        CComPtr<IStream> stream;
        const HRESULT hr = GetTargetStream(&stream);
        return SUCCEEDED(hr) ? (stream.p->*method)(arguments...) : hr;
    }
};
