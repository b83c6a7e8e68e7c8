/*
 * Presents a session as a stream that a client reads and seeks by bytes, although the data are
 * made on the fly and the total size is an estimate. Reads go straight to the session's output and
 * move a byte counter on. A seek turns the wanted byte into a time, moves the session there and
 * then sets the counter. Size and duration are read once, when the stream is made, and all later
 * answers rest on them. A small factory makes the streams, for clients through COM and for callers
 * in this process through a plain function.
 */
#include "KMTTranscoder/Realtime/TranscodedStream.h"

#include "KMTTranscoder/ObjectMap.h"
#include "Runtime/ForwardingStream.h"
#include "Runtime/Foundation.h"
#include "Runtime/WatchedVariable.h"

#include <KavoServices.h>
#include <comutils.h>

#include <algorithm>

namespace
{
constexpr LONG FormatBytes = 1, FormatTime = 2;
constexpr LONGLONG UnitsPerMS = 10000;
constexpr LONGLONG ShortestRestMS = 5000; // the size is a guess: a seek near its end still gets something to play

// For one thread at a time.
class CTranscodedStream : public CComObjectRootEx<CComMultiThreadModel>,
                          public CForwardingStream,
                          public IKMDSStreamSeekInfo
{
public:
    BEGIN_COM_MAP(CTranscodedStream)
    COM_INTERFACE_ENTRY(IStream)
    COM_INTERFACE_ENTRY(ISequentialStream)
    COM_INTERFACE_ENTRY(IKMDSStreamSeekInfo)
    END_COM_MAP()

    static HRESULT CreateTranscodedStream(ISequentialStream* pSequentialStream, IKMRTTTranscoderSessionStats* pStats,
                                          IKMRTTTranscoderSessionRealtime* pSession, LONGLONG llStartBytes,
                                          CComObject<CTranscodedStream>** ppStream);
    // Lets go of the output first and of the session last. Left to the destructors, the members
    // would go in the reverse order of their declaration, with the session first.
    void FinalRelease()
    {
        m_pStream.Release();
        m_pStats.Release();
        m_pSession.Release();
    }

    HRESULT Read(void* pv, ULONG cb, ULONG* pcbRead) override;
    HRESULT Write(const void*, ULONG, ULONG* pcbWritten) override
    {
        if (pcbWritten)
            *pcbWritten = 0;
        return E_NOTIMPL;
    }
    HRESULT Seek(LARGE_INTEGER dlibMove, DWORD dwOrigin, ULARGE_INTEGER* plibNewPosition) override;
    HRESULT Stat(STATSTG* pstatstg, DWORD) override;

    // Bytes are the one format with any capabilities, which fits SetCurrentPosition: it moves
    // nothing for other formats.
    HRESULT GetCapabilities(LONG format, LONG* pCapabilities) override
    {
        KM_OUT(pCapabilities);
        *pCapabilities = format == FormatBytes ? 15 : 0;
        return S_OK;
    }
    HRESULT GetAvailableRange(LONG, LONGLONG* pFirst, LONGLONG* pLast) override;
    HRESULT GetSeekableRange(LONG format, LONGLONG* pFirst, LONGLONG* pLast) override;
    HRESULT SetCurrentPosition(LONG format, LONGLONG position, LONG origin) override;
    HRESULT GetCurrentPosition(LONG format, LONGLONG* pPosition) override;
    // The duration is kept in milliseconds and told in units of 100 ns, so 90000 ms become
    // 900000000. Unknown formats get 0 and S_OK.
    HRESULT GetLength(LONG format, LONGLONG* pLength) override
    {
        KM_OUT(pLength);
        *pLength = format == FormatBytes  ? m_llEstimatedSizeBytes.Get()
                   : format == FormatTime ? m_llDurationMS * UnitsPerMS
                                          : 0;
        return S_OK;
    }

private:
    using Watched = KMRuntimeLogger::CRuntimeLoggerWatchedVariable<LONGLONG>;
    Watched Watch(const wchar_t* name)
    {
        return {0, name, KMRuntimeLogger::Severity::Info, L"KMTTranscoder", this, L"CTranscodedStream"};
    }
    HRESULT GetTargetStream(IStream**) override { return E_NOTIMPL; } // the answer of all other methods
    LONGLONG GetTimeOfByte(LONGLONG position) const;

    CComPtr<ISequentialStream> m_pStream;
    CComPtr<IKMRTTTranscoderSessionStats> m_pStats;
    CComPtr<IKMRTTTranscoderSessionRealtime> m_pSession;
    Watched m_llCurrentPosBytes = Watch(L"m_llCurrentPosBytes");
    Watched m_llEstimatedSizeBytes = Watch(L"m_llEstimatedSizeBytes");
    Watched m_llDurationMS = Watch(L"m_llDurationMS");
};

// Both figures are read before the object is made, so a session that can't tell them yields no
// half-filled stream. llStartBytes only sets the counter; nothing is moved to that place.
HRESULT CTranscodedStream::CreateTranscodedStream(ISequentialStream* pSequentialStream,
                                                  IKMRTTTranscoderSessionStats* pStats,
                                                  IKMRTTTranscoderSessionRealtime* pSession, LONGLONG llStartBytes,
                                                  CComObject<CTranscodedStream>** ppStream)
{
    KM_OUT(ppStream);
    if (!pSequentialStream || !pStats || !pSession)
        return E_POINTER;
    LONGLONG llEstimatedSizeBytes = 0, llDurationMS = 0;
    CComPtr<CComObject<CTranscodedStream>> pResult;
    KM_CHECK_CALL(pStats->GetEstimatedTargetSize(&llEstimatedSizeBytes));
    KM_CHECK_CALL(pStats->GetDuration(&llDurationMS));
    KM_CHECK_CALL(CComUtils::CreateComObject(&pResult));
    pResult->m_pStream = pSequentialStream;
    pResult->m_pStats = pStats;
    pResult->m_pSession = pSession;
    pResult->m_llEstimatedSizeBytes = llEstimatedSizeBytes;
    pResult->m_llCurrentPosBytes = llStartBytes;
    pResult->m_llDurationMS = llDurationMS;
    return pResult.CopyTo(ppStream);
}

HRESULT CTranscodedStream::Read(void* pv, ULONG cb, ULONG* pcbRead)
{
    KM_OUT(pcbRead);
    ULONG cbRead = 0;
    const HRESULT hr = KM_CALL(m_pStream->Read(pv, cb, &cbRead));
    *pcbRead = SUCCEEDED(hr) ? cbRead : 0;
    // The cap keeps the counter from overflowing: 10 below the largest value, a read of 100 bytes
    // adds 10. The estimated size is no limit here, so the counter can pass it when the estimate
    // was too low.
    m_llCurrentPosBytes += std::min<LONGLONG>(cbRead, INT64_MAX - m_llCurrentPosBytes);
    return hr;
}

HRESULT CTranscodedStream::Seek(LARGE_INTEGER dlibMove, DWORD dwOrigin, ULARGE_INTEGER* plibNewPosition)
{
    // STREAM_SEEK_SET is 0, so an origin that is neither relative kind is handled as an absolute
    // one.
    const bool isRelative = dwOrigin == STREAM_SEEK_CUR || dwOrigin == STREAM_SEEK_END;
    KM_TRY(SetCurrentPosition(FormatBytes, dlibMove.QuadPart, isRelative ? static_cast<LONG>(dwOrigin) : 0));
    if (plibNewPosition)
        plibNewPosition->QuadPart = static_cast<ULONGLONG>(m_llCurrentPosBytes.Get());
    return S_OK;
}

HRESULT CTranscodedStream::Stat(STATSTG* pstatstg, DWORD)
{
    KM_OUT(pstatstg);
    *pstatstg = {};
    // The size is the estimate, so the data may end before or after it. The name stays null from
    // the clearing above, which leaves the client no string to free.
    pstatstg->type = STGTY_STREAM;
    pstatstg->cbSize.QuadPart = static_cast<ULONGLONG>(m_llEstimatedSizeBytes.Get());
    KM_LOG(Info, L"### state: size is %I64d bytes", m_llEstimatedSizeBytes.Get());
    return S_OK;
}

HRESULT CTranscodedStream::GetAvailableRange(LONG, LONGLONG* pFirst, LONGLONG* pLast)
{
    // Reports an empty range for each format. A pointer that isn't null is cleared even when the
    // other one is null and the call fails.
    for (LONGLONG* pLimit : {pFirst, pLast})
    {
        if (pLimit)
            *pLimit = 0;
    }
    return pFirst && pLast ? S_OK : E_POINTER;
}

HRESULT CTranscodedStream::GetSeekableRange(LONG format, LONGLONG* pFirst, LONGLONG* pLast)
{
    // Called for its null check and its zeros; the true limits follow. The range starts at the
    // current position and ends at the length.
    KM_TRY(GetAvailableRange(format, pFirst, pLast));
    GetLength(format, pLast);
    return GetCurrentPosition(format, pFirst);
}

LONGLONG CTranscodedStream::GetTimeOfByte(LONGLONG position) const
{
    // Assumes that bytes are spread evenly over time. With 10000000 bytes and 100000 ms, byte
    // 5000000 is at 50000 ms, while byte 9900000 would be at 99000 and is held at 95000. The size
    // must not be 0, which SetCurrentPosition makes sure of.
    const double time = static_cast<double>(position) / static_cast<double>(m_llEstimatedSizeBytes.Get()) *
                        static_cast<double>(m_llDurationMS.Get());
    // For a duration of 5000 ms or less this is 0, so a seek in such a short stream starts it
    // again from the beginning.
    const auto latest = static_cast<double>(std::max<LONGLONG>(0, m_llDurationMS - ShortestRestMS));
    return static_cast<LONGLONG>(std::clamp(time, 0.0, latest));
}

HRESULT CTranscodedStream::SetCurrentPosition(LONG format, LONGLONG position, LONG origin)
{
    KM_LOG(Info, L"SetCurrentPosition( %d, %I64d, %d)", format, position, origin);
    if (format != FormatBytes)
        return S_OK;
    // A relative move is turned into an absolute one, and the second call does the work. From the
    // end, -1000 with a size of 1000000 becomes 999000. A sum that overflows is refused before
    // anything moves.
    if (origin == STREAM_SEEK_CUR || origin == STREAM_SEEK_END)
    {
        const LONGLONG base = origin == STREAM_SEEK_CUR ? m_llCurrentPosBytes : m_llEstimatedSizeBytes;
        return __builtin_add_overflow(base, position, &position)
                   ? E_NOTIMPL
                   : SetCurrentPosition(format, position, STREAM_SEEK_SET);
    }
    if (origin != STREAM_SEEK_SET)
        return E_UNEXPECTED;
    // Comes before the size check, so asking for the position with a relative move of 0 works
    // without a known size and doesn't disturb the session.
    if (position == m_llCurrentPosBytes)
        return S_OK;
    // A byte beyond the estimated size isn't refused here, since GetTimeOfByte pulls it back to
    // the latest time allowed.
    if (position < 0 || m_llEstimatedSizeBytes <= 0)
        return E_NOTIMPL;

    const LONGLONG target = GetTimeOfByte(position);
    VARIANT_BOOL can = VARIANT_FALSE;
    // Asked before the move, because CKMTTranscoderDirectShowDefaultSession notes a position even
    // when it refuses it. E_NOTIMPL tells the client that this seek can't be done; E_FAIL below
    // tells it that the move was tried and failed.
    if (FAILED(m_pSession->CanSetCurrentPosition(target, &can)) || !can)
        return E_NOTIMPL;
    if (FAILED(m_pSession->SetCurrentPosition(target)))
    {
        KM_LOG(Warning, L"!\"Seeking not supported even if transcoder engine tells us it would.\"");
        return E_FAIL;
    }
    // Takes the byte that was asked for, not the one matching the time used. After a seek to byte
    // 9900000 that was held at 95000 ms, the counter still says 9900000. A failed move leaves it
    // unchanged.
    m_llCurrentPosBytes = position;
    return S_OK;
}

HRESULT CTranscodedStream::GetCurrentPosition(LONG format, LONGLONG* pPosition)
{
    KM_OUT(pPosition);
    *pPosition = format == FormatBytes ? m_llCurrentPosBytes.Get() : 0;
    if (format != FormatTime)
        return S_OK;
    LONGLONG llPosition = 0;
    // The time comes from the session, in milliseconds, and not from the byte counter, so the two
    // positions needn't agree. In bytes the session isn't asked at all.
    KM_CHECK_CALL(m_pStats->GetCurrentPosition(&llPosition));
    *pPosition = llPosition * UnitsPerMS;
    return S_OK;
}

class CStreamWrapperFactory : public CComObjectRootEx<CComMultiThreadModel>,
                              public CComCoClass<CStreamWrapperFactory, &CLSID_KMRTTStreamWrapperFactory>,
                              public IKMRTTStreamWrapperFactory
{
public:
    BEGIN_COM_MAP(CStreamWrapperFactory)
    COM_INTERFACE_ENTRY(IKMRTTStreamWrapperFactory)
    END_COM_MAP()

    HRESULT CreateStreamFromTranscoderSession(ISequentialStream* pSequentialStream,
                                              IKMRTTTranscoderSessionStats* pStats,
                                              IKMRTTTranscoderSessionRealtime* pSession, IStream** ppStream) override;
};

HRESULT CStreamWrapperFactory::CreateStreamFromTranscoderSession(ISequentialStream* pSequentialStream,
                                                                 IKMRTTTranscoderSessionStats* pStats,
                                                                 IKMRTTTranscoderSessionRealtime* pSession,
                                                                 IStream** ppStream)
try
{
    HRESULT hr = S_OK;
    KM_HRESULT_SCOPE(&hr);
    if (ppStream)
        *ppStream = nullptr;
    // The lambda lets each check return early while its result still lands in hr, whose address
    // the scope above was given.
    return hr = [&]() -> HRESULT {
        KM_CHECK_POINTER(pSequentialStream);
        KM_CHECK_POINTER(pStats);
        KM_CHECK_POINTER(pSession);
        KM_CHECK_RETVAL(ppStream);
        CComPtr<CComObject<CTranscodedStream>> pStreamWrapper;
        // The counter starts at 0 wherever the session itself was started, so bytes are counted
        // from the first one this stream delivers.
        KM_CHECK_CALL(
            CTranscodedStream::CreateTranscodedStream(pSequentialStream, pStats, pSession, 0, &pStreamWrapper));
        KM_CHECK_POINTER(pStreamWrapper);
        return KM_CALL(pStreamWrapper.QueryInterface(ppStream));
    }();
}
KM_END_METHOD
} // namespace

HRESULT CreateStreamInThisProcess(ISequentialStream* pSequentialStream, IKMRTTTranscoderSessionStats* pStats,
                                  IKMRTTTranscoderSessionRealtime* pSession, IStream** ppStream,
                                  const KMRuntimeLogger::Location& caller)
try
{
    using CComUtils::CreateComObject;
    // The factory lives for this call alone; the stream it makes keeps no reference to it.
    CComPtr<CComObject<CStreamWrapperFactory>> pFactory;
    KM_CHECK_CALL_AT(caller, CreateComObject(&pFactory));
    return KM_CALL_AT(caller,
                      pFactory->CreateStreamFromTranscoderSession(pSequentialStream, pStats, pSession, ppStream));
}
KM_END_METHOD

HRESULT CreateStreamWrapperFactory(void* pOuter, REFIID id, void** out)
{
    return CStreamWrapperFactory::_CreatorClass::CreateInstance(pOuter, id, out);
}
