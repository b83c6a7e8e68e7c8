// One track of an audio CD as a stream of its raw blocks.
#pragma once

#include <KavoDiscs.h>
#include <atlcom.h>

#include <vector>

// Read-only, for one reader at a time: there is no lock.
class CKMTCdRipAudioStream : public CComObjectRootEx<CComMultiThreadModel>, public IStream
{
public:
    BEGIN_COM_MAP(CKMTCdRipAudioStream)
    COM_INTERFACE_ENTRY(IStream)
    COM_INTERFACE_ENTRY(ISequentialStream)
    END_COM_MAP()

    static constexpr LONG BlockSize = 2352;

    static HRESULT CreateCdRipAudioStream(IKMCdRipBlockAccess* pSource, ULONG startBlock, ULONG blockCount,
                                          IStream** ppStream);
    void FinalRelease();

    // S_FALSE: the disc gives nothing more, although the track goes on.
    HRESULT Read(void* pv, ULONG cb, ULONG* pcbRead) override;
    // A position outside the track becomes its nearest end.
    HRESULT Seek(LARGE_INTEGER dlibMove, DWORD dwOrigin, ULARGE_INTEGER* plibNewPosition) override;
    HRESULT Stat(STATSTG* pstatstg, DWORD) override;

    HRESULT Write(const void*, ULONG, ULONG*) override { return E_NOTIMPL; }
    HRESULT SetSize(ULARGE_INTEGER) override { return E_NOTIMPL; }
    HRESULT CopyTo(IStream*, ULARGE_INTEGER, ULARGE_INTEGER*, ULARGE_INTEGER*) override { return E_NOTIMPL; }
    HRESULT Commit(DWORD) override { return E_NOTIMPL; }
    HRESULT Revert() override { return E_NOTIMPL; }
    HRESULT LockRegion(ULARGE_INTEGER, ULARGE_INTEGER, DWORD) override { return E_NOTIMPL; }
    HRESULT UnlockRegion(ULARGE_INTEGER, ULARGE_INTEGER, DWORD) override { return E_NOTIMPL; }
    HRESULT Clone(IStream**) override { return E_NOTIMPL; }

private:
    LONGLONG Size() const { return LONGLONG{m_blockCount} * BlockSize; }
    ULONG CurrentBlock() const { return static_cast<ULONG>(m_position / BlockSize); } // within the track
    // S_OK: the buffer holds the position.
    HRESULT FillBuffer();

    CComPtr<IKMCdRipBlockAccess> m_pSource;
    ULONG m_startBlock = 0, m_blockCount = 0;
    std::vector<BYTE> m_buffer;    // the whole blocks of the last fetch
    LONGLONG m_bufferPosition = 0; // this and the next in bytes from the track's start
    LONGLONG m_position = 0;
};
