/*
 * Turns byte-wise reads of a CD track into reads of whole blocks from the disc. Read copies out of
 * a buffer and calls FillBuffer whenever the position lies outside it; Seek only moves the
 * position, so a fetch waits until the next Read. Positions count bytes from the track's start,
 * and the start block is added only when the disc is asked.
 */
#include "KMTTranscoder/Helper/KMTCdRipAudioStream.h"

#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <comutils.h>

#include <algorithm>

namespace
{
constexpr ULONG BlocksPerFetch = 32;
}

HRESULT CKMTCdRipAudioStream::CreateCdRipAudioStream(IKMCdRipBlockAccess* pSource, ULONG startBlock, ULONG blockCount,
                                                     IStream** ppStream)
{
    KM_OUT(ppStream);
    if (!pSource)
        return E_POINTER;
    CComPtr<CKMTCdRipAudioStream> pStream;
    KM_TRY(CComUtils::CreateComObject<CKMTCdRipAudioStream>(&pStream));
    KM_LOG(Info, L"Initializing Audio CD rip stream: StartBlock: %d, BlockCount: %d", startBlock, blockCount);
    pStream->m_pSource = pSource;
    pStream->m_startBlock = startBlock;
    pStream->m_blockCount = blockCount;
    *ppStream = pStream.Detach();
    return S_OK;
}

// A read of no blocks tells the disc that the track is done with.
void CKMTCdRipAudioStream::FinalRelease()
{
    BYTE scratch[BlockSize];
    ULONG read = 0;
    if (m_pSource)
        m_pSource->ReadBlocks(m_startBlock + CurrentBlock(), 0, BlockSize, scratch, &read, 0);
}

HRESULT CKMTCdRipAudioStream::FillBuffer()
{
    constexpr HRESULT readFault = HRESULT_FROM_WIN32(ERROR_READ_FAULT);
    if (!m_pSource)
        return readFault;
    // Still inside the last fetch, so the disc isn't asked again; short reads in sequence share
    // one fetch.
    if (m_position >= m_bufferPosition && m_position < m_bufferPosition + std::ssize(m_buffer))
        return S_OK;
    // The position must lie before the track's end, which Read ensures; otherwise the subtraction
    // would wrap around. With 100 blocks and position 100000, block is 42 and count is min(58, 32)
    // = 32, so 75264 bytes are fetched.
    const ULONG block = CurrentBlock(), count = std::min(m_blockCount - block, BlocksPerFetch);
    const ULONG size = count * BlockSize;
    ULONG read = 0;
    m_buffer.resize(size);
    HRESULT hr = m_pSource->ReadBlocks(m_startBlock + block, count, size, m_buffer.data(), &read, 0);
    if (SUCCEEDED(hr) && read > size)
        hr = readFault;
    m_bufferPosition = LONGLONG{block} * BlockSize;
    // Only whole blocks are kept: 5000 bytes read leave 4704, two blocks. After a failure the
    // buffer is empty, so the next call can't mistake old bytes for the new position's.
    m_buffer.resize(FAILED(hr) ? 0 : read - read % BlockSize);
    return FAILED(hr) ? hr : m_buffer.empty() ? S_FALSE : S_OK;
}

HRESULT CKMTCdRipAudioStream::Read(void* pv, ULONG cb, ULONG* pcbRead)
try
{
    if (pcbRead)
        *pcbRead = 0;
    if (!pv)
        return E_POINTER;
    auto* pOut = static_cast<BYTE*>(pv);
    // The end is cut to the track, so a read at the track's end gives S_OK and 0 bytes.
    for (const LONGLONG end = std::min(m_position + cb, Size()); m_position < end;)
    {
        // Bytes copied in earlier rounds stay counted in pcbRead and in the position, even when
        // this round ends the read.
        if (const HRESULT hr = FillBuffer(); hr != S_OK)
            return hr;
        const LONGLONG count = std::min(end, m_bufferPosition + std::ssize(m_buffer)) - m_position;
        pOut = std::copy_n(m_buffer.data() + (m_position - m_bufferPosition), count, pOut);
        m_position += count;
        if (pcbRead)
            *pcbRead += static_cast<ULONG>(count);
    }
    return S_OK;
}
KM_END_METHOD

HRESULT CKMTCdRipAudioStream::Seek(LARGE_INTEGER dlibMove, DWORD dwOrigin, ULARGE_INTEGER* plibNewPosition)
{
    const LONGLONG origin = dwOrigin == STREAM_SEEK_CUR ? m_position : dwOrigin == STREAM_SEEK_END ? Size() : 0;
    // Limits the distance rather than the sum, so a huge move can't overflow. In a track of 235200
    // bytes, 10 beyond the end becomes a move of 0 and the position is 235200.
    m_position = origin + std::clamp(dlibMove.QuadPart, -origin, Size() - origin);
    if (plibNewPosition)
        plibNewPosition->QuadPart = m_position;
    return S_OK;
}

HRESULT CKMTCdRipAudioStream::Stat(STATSTG* pstatstg, DWORD)
{
    KM_OUT(pstatstg);
    *pstatstg = {};
    // Only the size is filled in; the name stays null, so the caller has none to free.
    pstatstg->cbSize.QuadPart = Size();
    return S_OK;
}
