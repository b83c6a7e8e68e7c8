// A client's source: streams over a file, which can be made to fail from a byte on.
#pragma once

#include "Runtime/ForwardingStream.h"
#include "Runtime/Streams.h"
#include "Support/Com.h"

#include <KavoServices.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <string>

// Hands out streams over one file and counts the requests. Each stream opens the file for itself
// and so has its own position, but all share the failure point and callback of the source. Set the
// path and the callback before streams are in use, as neither is guarded against other threads.
struct ClientSource : FakeObject<IKMDSCreateStream>
{
    struct Stream : CComObjectRootEx<CComMultiThreadModel>, CForwardingStream
    {
        BEGIN_COM_MAP(Stream)
        COM_INTERFACE_ENTRY(IStream)
        END_COM_MAP()
        HRESULT GetTargetStream(IStream** out) override { return file.CopyTo(out); }
        HRESULT Read(void* buffer, ULONG size, ULONG* read) override
        {
            ULARGE_INTEGER position{};
            file->Seek({}, STREAM_SEEK_CUR, &position);
            if (position.QuadPart >= owner->failsFrom)
            {
                owner->onFailure();
                return STG_E_READFAULT;
            }
            // Shortens the read that would cross the limit: with failsFrom 1000, 200 bytes asked
            // for at 900 give 100, and the next read fails.
            return file->Read(buffer,
                              static_cast<ULONG>(std::min<uint64_t>(size, owner->failsFrom - position.QuadPart)), read);
        }
        CComPtr<IStream> file;
        CComPtr<CComObject<ClientSource>> owner;
    };
    HRESULT CreateStream(IStream** out) override
    {
        ++opened;
        const auto stream = Make<Stream>();
        // The reference keeps the source alive as long as its stream. The cast needs a source
        // created as a CComObject.
        stream->owner = static_cast<CComObject<ClientSource>*>(this);
        const HRESULT hr =
            CLocalFileSystemStream::Create(WideFromUtf8(path).c_str(), KMStreamOpenSource, &stream->file);
        return FAILED(hr) ? hr : stream.QueryInterface(out);
    }
    HRESULT CreateStreamEx(LONG, LONG, IStream** out) override { return CreateStream(out); }

    std::string path;
    // The largest value means that no read fails.
    std::atomic<uint64_t> failsFrom{UINT64_MAX};
    std::function<void()> onFailure = [] {};
    std::atomic<int> opened{0};
};
