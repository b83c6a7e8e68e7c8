// Streams over local files and URIs.
#pragma once

#include <atlcom.h>
#include <comutils.h>

#include <string>

// How a stream is opened; at least one of the first two.
enum KMStreamMode : DWORD
{
    KMStreamRead = 0x1,
    KMStreamWrite = 0x2,
    KMStreamCreate = 0x4, // a new or emptied file; else it must exist
    KMStreamShareRead = 0x8,
    KMStreamShareWrite = 0x10,
    KMStreamShareDelete = 0x20,
    KMStreamDeleteOnClose = 0x40,
    KMStreamTemporary = 0x80,
    KMStreamSequential = 0x100,
    KMStreamWriteThrough = 0x200,
    KMStreamOpenReparsePoint = 0x400, // a link itself, on systems where it can be opened

    KMStreamOpenSource = KMStreamRead | KMStreamShareRead | KMStreamShareDelete,
};

// A local file is opened directly, everything else through URI access. pFactorySupplier may answer the URI-access
// factory; the one that was used goes to ppFactory. Both may be null.
HRESULT CreateStreamForUri(const wchar_t* uri, DWORD mode, IStream** ppStream, IUnknown* pFactorySupplier = nullptr,
                           IUnknown** ppFactory = nullptr);

// A file. Free-threaded, no lock of its own: all users of one stream share its position.
class CLocalFileSystemStream : public CComObjectRootEx<CComMultiThreadModel>, public IStream
{
public:
    BEGIN_COM_MAP(CLocalFileSystemStream)
    COM_INTERFACE_ENTRY(IStream)
    COM_INTERFACE_ENTRY(ISequentialStream)
    COM_INTERFACE_ENTRY_AGGREGATE(IMarshal::iid, m_pMarshaler.p)
    END_COM_MAP()

    static HRESULT Create(const wchar_t* path, DWORD mode, IStream** ppStream);

    HRESULT FinalConstruct();

    HRESULT Read(void* buffer, ULONG size, ULONG* read) override;
    HRESULT Write(const void* buffer, ULONG size, ULONG* written) override;
    HRESULT Seek(LARGE_INTEGER move, DWORD origin, ULARGE_INTEGER* position) override;
    HRESULT SetSize(ULARGE_INTEGER size) override;
    HRESULT CopyTo(IStream* target, ULARGE_INTEGER size, ULARGE_INTEGER* read, ULARGE_INTEGER* written) override;
    HRESULT Commit(DWORD flags) override;
    HRESULT Revert() override;
    HRESULT LockRegion(ULARGE_INTEGER offset, ULARGE_INTEGER size, DWORD type) override;
    HRESULT UnlockRegion(ULARGE_INTEGER offset, ULARGE_INTEGER size, DWORD type) override;
    HRESULT Stat(STATSTG* stat, DWORD flags) override;
    HRESULT Clone(IStream** out) override;

private:
    HRESULT Open(const wchar_t* path, DWORD mode);

    CComPtr<IUnknown> m_pMarshaler;
    CAutoHandle m_hFile{INVALID_HANDLE_VALUE};
    std::wstring m_strPath;
    DWORD m_mode = 0;
};

// IStream::CopyTo, done with the source's Read.
HRESULT CopyStreamTo(IStream* source, IStream* target, ULARGE_INTEGER size, ULARGE_INTEGER* read,
                     ULARGE_INTEGER* written);

// Uses a stream with 64-bit offsets and keeps the result of the last operation. For one thread at a time.
class CStream
{
public:
    explicit CStream(IStream* pStream) : m_pStream(pStream) {}
    virtual ~CStream() = default;

    bool Seek(LONGLONG offset);
    bool SetSize(LONGLONG size);
    LONGLONG Write(const void* buffer, LONGLONG size); // bytes written, -1 on failure
    // The bytes from an offset to the end of the stream start at another offset afterwards; the stream grows or
    // shrinks.
    bool MoveData(LONGLONG from, LONGLONG to);
    HRESULT GetLastResult() const { return m_hrLast; } // not used by the engine

private:
    bool GetSize(LONGLONG* size);
    bool MoveBlock(LONGLONG from, LONGLONG to, void* buffer, ULONG size);

    CComPtr<IStream> m_pStream;
    HRESULT m_hrLast = S_OK;
};
