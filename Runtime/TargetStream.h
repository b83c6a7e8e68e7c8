// A client's stream as the target of jobs, by the rule at IKMTranscoderOptionSetOutputStream.
#pragma once

#include "Runtime/ClientCall.h"
#include "Runtime/ForwardingStream.h"

#include <atlcom.h>

#include <atomic>
#include <memory>

// Shows sinks and tag writers the file alone: it begins at 0, and Write takes all bytes or fails. Lives as long as the
// client's stream is the target, for it remembers where the file begins. For one thread at a time.
class CTargetStream : public CComObjectRootEx<CComMultiThreadModel>, public CForwardingStream
{
public:
    BEGIN_COM_MAP(CTargetStream)
    COM_INTERFACE_ENTRY(IStream)
    COM_INTERFACE_ENTRY(ISequentialStream)
    END_COM_MAP()

    static HRESULT Create(IStream* pClientStream, CTargetStream** ppTarget);

    // Before a job writes: the file is empty. Fails when an earlier one can't be taken back.
    HRESULT BeginFile();
    // When the file is whole, tags and all: the stream stands at its end. Fails when the stream goes on behind it.
    HRESULT EndFile();
    bool HasRefusedBytes() const { return m_file->hasRefused; } // of this file

    HRESULT Read(void* buffer, ULONG size, ULONG* read) override;
    HRESULT Write(const void* buffer, ULONG size, ULONG* written) override;
    HRESULT Seek(LARGE_INTEGER move, DWORD origin, ULARGE_INTEGER* position) override;
    HRESULT SetSize(ULARGE_INTEGER size) override;
    HRESULT Stat(STATSTG* stat, DWORD flags) override;
    HRESULT CopyTo(IStream* target, ULARGE_INTEGER size, ULARGE_INTEGER* read, ULARGE_INTEGER* written) override;
    HRESULT Clone(IStream** out) override; // where the client's stream can be cloned

private:
    HRESULT GetTargetStream(IStream** out) override { return m_pStream.CopyTo(out); }
    // The client may throw, and may cancel the job or release its transcoder.
    template <class Function> HRESULT CallClient(const Function& function) const
    {
        const CClientCall call(m_pCaller);
        return Guarded(function);
    }

    // What clones share.
    struct File
    {
        LONGLONG size = 0;
        std::atomic<bool> hasRefused = false; // also read while a thread writes
    };

    CComPtr<IStream> m_pStream;
    const void* m_pCaller = nullptr; // whose job writes
    std::shared_ptr<File> m_file = std::make_shared<File>();
    LONGLONG m_begin = -1;   // in the client's stream; -1: not known
    LONGLONG m_position = 0; // in the file
    bool m_canSeek = false;
};
