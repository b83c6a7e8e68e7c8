// A client's source: streams over a file, which can be made to fail from a byte on.
#pragma once

#include "Runtime/ForwardingStream.h"
#include "Runtime/Streams.h"
#include "Support/Com.h"

#include <KavoServices.h>

#include <atomic>
#include <string>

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
            return position.QuadPart >= owner->failsFrom ? STG_E_READFAULT : file->Read(buffer, size, read);
        }
        CComPtr<IStream> file;
        CComPtr<CComObject<ClientSource>> owner;
    };
    HRESULT CreateStream(IStream** out) override
    {
        ++opened;
        const auto stream = Make<Stream>();
        stream->owner = static_cast<CComObject<ClientSource>*>(this);
        const HRESULT hr =
            CLocalFileSystemStream::Create(WideFromUtf8(path).c_str(), KMStreamOpenSource, &stream->file);
        return FAILED(hr) ? hr : stream.QueryInterface(out);
    }
    HRESULT CreateStreamEx(LONG, LONG, IStream** out) override { return CreateStream(out); }

    std::string path;
    std::atomic<uint64_t> failsFrom{UINT64_MAX};
    std::atomic<int> opened{0};
};
