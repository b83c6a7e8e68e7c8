// The stream of an ASF writer, for a client that reads it while the graph runs.
#include "Interfaces/KMTRealtime.h"
#include "KMTTranscoder/GraphBuilders/GraphFactories.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KMTWindowsMedia.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMFifoRingBuffer.h"
#include "Runtime/SequentialReaderControl.h"
#include "Runtime/WatchedVariable.h"

#include <comutils.h>

namespace
{
// A buffer with a fixed capacity and a separate count of used bytes. The count starts at zero, so
// whoever fills the buffer has to call SetLength before the data can be seen through
// GetBufferAndLength.
class CKMNSSBuffer : public CComObjectRootEx<CComMultiThreadModel>, public INSSBuffer
{
public:
    BEGIN_COM_MAP(CKMNSSBuffer)
    COM_INTERFACE_ENTRY(INSSBuffer)
    END_COM_MAP()

    static HRESULT Create(DWORD size, INSSBuffer** ppBuffer)
    try
    {
        KM_OUT(ppBuffer);
        CComPtr<CComObject<CKMNSSBuffer>> pBuffer;
        KM_TRY(CComUtils::CreateComObject(&pBuffer));
        pBuffer->m_data.resize(size);
        return pBuffer.QueryInterface(ppBuffer);
    }
    // Catches what the allocation in resize may throw, so that no C++ exception leaves a COM
    // method.
    KM_END_METHOD

    HRESULT GetLength(DWORD* pLength) override
    {
        KM_OUT(pLength);
        *pLength = m_length;
        return S_OK;
    }
    HRESULT SetLength(DWORD length) override
    {
        // The capacity itself is still allowed: a buffer of 100 bytes takes a length of 100 and
        // refuses 101, keeping its old length.
        if (length > m_data.size())
            return E_INVALIDARG;
        m_length = length;
        return S_OK;
    }
    HRESULT GetMaxLength(DWORD* pLength) override
    {
        KM_OUT(pLength);
        *pLength = static_cast<DWORD>(m_data.size());
        return S_OK;
    }
    // The pointer leads into the buffer's own memory. It holds as long as the buffer object lives,
    // because the vector is not resized after Create.
    HRESULT GetBuffer(BYTE** ppBuffer) override
    {
        KM_OUT(ppBuffer);
        *ppBuffer = m_data.data();
        return S_OK;
    }
    HRESULT GetBufferAndLength(BYTE** ppBuffer, DWORD* pLength) override
    {
        // Cleared before the length pointer is checked, so a call that fails there doesn't leave
        // an old address with the caller.
        if (ppBuffer)
            *ppBuffer = nullptr;
        KM_OUT(pLength);
        *pLength = 0;
        KM_TRY(GetBuffer(ppBuffer));
        return GetLength(pLength);
    }

private:
    std::vector<BYTE> m_data;
    DWORD m_length = 0;
};

// The FIFO's lock guards all that the writer's thread and the reader share. Restart comes while no writer
// runs.
class CKMWMWriterSink : public CComObjectRootEx<CComMultiThreadModel>, public IWMWriterSink
{
public:
    BEGIN_COM_MAP(CKMWMWriterSink)
    COM_INTERFACE_ENTRY(IWMWriterSink)
    END_COM_MAP()

    // A stream has no way back to its header.
    HRESULT OnHeader(INSSBuffer* pHeader) override
    {
        if (!pHeader)
            return E_POINTER;
        // A header that comes again is answered with success but not written; otherwise it would
        // land in the middle of the packets.
        if (m_bHeaderWritten)
            return S_OK;
        // The header takes the same way as the packets, so the reader gets it in its place ahead
        // of them.
        const HRESULT hr = OnDataUnit(pHeader);
        pHeader->GetLength(&m_headerSize);
        m_bHeaderWritten = true;
        return hr;
    }
    HRESULT IsRealTime(BOOL* pfRealTime) override
    {
        KM_OUT(pfRealTime);
        *pfRealTime = FALSE;
        return S_OK;
    }
    // A new buffer for each request; reference counting frees it after its last user.
    HRESULT AllocateDataUnit(DWORD cbDataUnit, INSSBuffer** ppDataUnit) override
    {
        return CKMNSSBuffer::Create(cbDataUnit, ppDataUnit);
    }
    // Waits until the reader makes room, or is gone.
    HRESULT OnDataUnit(INSSBuffer* pDataUnit) override
    {
        if (!pDataUnit)
            return E_POINTER;
        BYTE* pBytes = nullptr;
        DWORD length = 0;
        KM_TRY(pDataUnit->GetBufferAndLength(&pBytes, &length));
        // The wait has no time limit, so a reader that stops reading without being released holds
        // up the writer's thread until something aborts the FIFO. The result is success even then,
        // which lets a writer without a reader run to its end instead of failing.
        m_fifo.Write(length, pBytes, nullptr, INFINITE);
        return S_OK;
    }
    HRESULT OnEndWriting() override
    {
        KM_LOG(Info, L"End of writing reached in WM Writer Sink");
        // Without this mark a reader couldn't tell a finished stream from a slow one, as Read may
        // return few or no bytes in both cases.
        m_fifo.SetEndOfData();
        return S_OK;
    }

    ULONG Read(BYTE* pBuffer, ULONG count, DWORD timeout)
    {
        ULONG read = 0;
        m_fifo.Read(count, pBuffer, &read, timeout);
        return read;
    }
    bool IsEndOfData() { return m_fifo.IsEndOfData(); }
    // From now on the writer's data are dropped.
    void Disconnect()
    {
        KM_LOG(Info, L"Disconnecting WM Writer Sink");
        m_fifo.Abort();
    }
    CKMFifoRingBuffer<BYTE>& GetFifo() { return m_fifo; }
    // The header of one run fits the packets of the next, so a reader that has it whole needs no other.
    void Restart(bool isAtBeginning, ULONGLONG received)
    {
        // With a header of 5000 bytes, a reader that has received 3000 gets the header again, and
        // one that has received 5000 does not. If the flag stays set, the next run writes no
        // header and its size stays 0, so a further restart in mid-stream doesn't ask for one
        // either.
        m_fifo.Reset();
        if (isAtBeginning || received < m_headerSize)
            m_bHeaderWritten = false;
        m_headerSize = 0;
    }

private:
    // Room for 1,048,576 bytes, which bounds how far the writer can run ahead of the reader.
    CKMFifoRingBuffer<BYTE> m_fifo{1 << 20};
    DWORD m_headerSize = 0; // 0: this run has written none
    KMRuntimeLogger::CRuntimeLoggerWatchedVariable<bool> m_bHeaderWritten{
        false, L"m_bHeaderWritten", KMRuntimeLogger::Severity::Info, L"KMTTranscoder", this, L"CKMWMWriterSink"};
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CKMWMWriterSink"};
};

// The client holds this object and the writer is given the sink inside it. Being separate, the
// proxy notices the client's last release even while the writer still uses the sink.
class CKMWMWriterSinkSequentialReaderProxy : public CComObjectRootEx<CComMultiThreadModel>,
                                             public IKMPCSequentialReader,
                                             public ISequentialReaderControl
{
public:
    BEGIN_COM_MAP(CKMWMWriterSinkSequentialReaderProxy)
    COM_INTERFACE_ENTRY(IKMPCSequentialReader)
    COM_INTERFACE_ENTRY(ISequentialReaderControl)
    END_COM_MAP()

    HRESULT FinalConstruct() { return CComUtils::CreateComObject(&m_pSink); }
    void FinalRelease()
    {
        // Frees a writer that waits for room, since nobody will read any more. The sink is null if
        // its creation in FinalConstruct failed.
        if (m_pSink)
            m_pSink->Disconnect();
    }
    // No reference is added, so a caller that keeps the sink beyond the proxy's life needs its
    // own.
    IWMWriterSink* GetSink() const { return m_pSink; }

    // S_OK also with fewer bytes than asked for.
    HRESULT Read(BYTE* pBuffer, ULONG count, ULONG* pRead, DWORD timeout) override
    {
        KM_OUT(pRead);
        *pRead = 0;
        if (!pBuffer)
            return E_POINTER;
        *pRead = m_pSink->Read(pBuffer, count, timeout);
        return S_OK;
    }
    HRESULT IsEndOfStream(VARIANT_BOOL* pEnd) override
    {
        KM_OUT(pEnd);
        *pEnd = m_pSink->IsEndOfData() ? VARIANT_TRUE : VARIANT_FALSE;
        return S_OK;
    }

    // Aborts the FIFO as Disconnect does, but the proxy stays in use: RestartStream can reset the
    // FIFO for another run.
    void FreeWriter() override { m_pSink->GetFifo().Abort(); }
    void EndStream() override { m_pSink->GetFifo().SetEndOfData(); }
    void RestartStream(bool isAtBeginning, ULONGLONG received) override { m_pSink->Restart(isAtBeginning, received); }
    bool HasRestarted() override { return m_pSink->GetFifo().HasRestarted(); }

private:
    // Set in FinalConstruct and not replaced later. An object whose FinalConstruct fails isn't
    // handed out, so the methods use it unchecked.
    CComPtr<CComObject<CKMWMWriterSink>> m_pSink;
};

class CKMTSequentialReaderProviderWmAsfWriter : public IKMTSequentialReaderProvider
{
public:
    bool CanProvideSequentialReader(IBaseFilter* pSinkFilter) override
    {
        return KMTWindowsMedia::IsAsfWriter(pSinkFilter);
    }
    HRESULT ProvideSequentialReader(IBaseFilter* pSinkFilter, IKMPCSequentialReader** ppReader) override
    {
        KM_OUT(ppReader);
        CComPtr<IWMWriterAdvanced2> pWriter;
        CComPtr<CComObject<CKMWMWriterSinkSequentialReaderProxy>> pProxy;
        KM_TRY(KMTWindowsMedia::GetWriterAdvanced(pSinkFilter, &pWriter));
        KM_TRY(pWriter->SetLiveSource(FALSE));
        KM_TRY(CComUtils::CreateComObject(&pProxy));
        // The sink is with the writer before the client gets its reader. If this or an earlier
        // step fails, the proxy is released on return and disconnects its sink.
        KM_TRY(pWriter->AddSink(pProxy->GetSink()));
        // From here on the client's reference alone keeps the proxy alive, as pProxy gives up its
        // own on return.
        return pProxy.QueryInterface(ppReader);
    }
};
} // namespace

std::unique_ptr<IKMTSequentialReaderProvider> GraphBuilders::CreateSequentialReaderProviderWmAsfWriter()
{
    return std::make_unique<CKMTSequentialReaderProviderWmAsfWriter>();
}
