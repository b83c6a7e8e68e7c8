/*
 * Shows a client's stream as a file that begins at 0, by adding m_begin to places on their way to
 * the client. BeginFile finds out what the stream can do and empties the file, then the job
 * writes, and EndFile goes to the end and checks that nothing is left behind the file. The size is
 * counted here and not asked of the client. Clones share it, but each has its own position.
 */
#include "Runtime/TargetStream.h"

#include "Runtime/KMRuntimeLogger.h"
#include "Runtime/Streams.h"

#include <comutils.h>

#include <algorithm>

HRESULT CTargetStream::Create(IStream* pClientStream, CTargetStream** ppTarget)
{
    KM_OUT(ppTarget);
    if (!pClientStream)
        return E_POINTER;
    KM_TRY(CComUtils::CreateComObject<CTargetStream>(ppTarget));
    (*ppTarget)->m_pStream = pClientStream;
    return S_OK;
}

HRESULT CTargetStream::BeginFile()
{
    m_pCaller = CClientCall::GetCaller();
    m_file->hasRefused = false;
    // Asked only while no file has been written, as the stream would otherwise stand behind older
    // bytes. Later jobs keep the place found first.
    if (ULARGE_INTEGER now{}; m_begin < 0 && !m_file->size &&
                              SUCCEEDED(CallClient([&] { return m_pStream->Seek({0}, STREAM_SEEK_CUR, &now); })))
        m_begin = static_cast<LONGLONG>(now.QuadPart);
    const auto canReach = [&](LONGLONG place) { return SUCCEEDED(Seek({place}, STREAM_SEEK_SET, nullptr)); };
    m_canSeek = m_begin >= 0;
    // Seek refuses while m_canSeek is false, so the line above sets it for this trial.
    m_canSeek = canReach(0);
    if (!m_canSeek)
        return m_file->size ? STG_E_INVALIDFUNCTION : S_OK;
    // Some only confirm the place where they are. Others just don't go behind their end, or fill up to where they go
    // and never come back.
    const bool canMove = (SUCCEEDED(SetSize({1})) && canReach(1)) ||
                         SUCCEEDED(CallClient([&] { return m_pStream->Seek({0}, STREAM_SEEK_END, nullptr); }));
    SetSize({0}); // a stream that can't may still be outgrown by the file
    // The trials may have left the stream at 1 or at its end.
    if (!canReach(0))
        return STG_E_INVALIDFUNCTION;
    m_canSeek = canMove;
    // SetSize keeps the old size when the client refuses, so it is cleared here.
    m_position = m_file->size = 0;
    return S_OK;
}

HRESULT CTargetStream::EndFile()
{
    ULARGE_INTEGER end{};
    if (!m_canSeek || FAILED(CallClient([&] { return m_pStream->Seek({0}, STREAM_SEEK_END, &end); })))
        return S_OK;
    m_position = static_cast<LONGLONG>(end.QuadPart) - m_begin;
    // With the beginning at 100 and a file of 50 bytes, an end at 170 gives 70: 20 old bytes are
    // left, and the job fails.
    return m_position > m_file->size ? STG_E_INVALIDFUNCTION : S_OK;
}

HRESULT CTargetStream::Read(void* buffer, ULONG size, ULONG* read)
{
    ULONG done = 0;
    // Hides what lies behind the file: at 90 of 100 bytes, a request for 20 gets 10. Behind the
    // end the difference is negative and becomes 0.
    const auto wanted = static_cast<ULONG>(std::clamp<LONGLONG>(m_file->size - m_position, 0, size));
    const HRESULT hr = wanted ? CallClient([&] { return m_pStream->Read(buffer, wanted, &done); }) : S_OK;
    m_position += done;
    if (read)
        *read = done;
    return hr;
}

HRESULT CTargetStream::Write(const void* buffer, ULONG size, ULONG* written)
{
    HRESULT hr = S_OK;
    ULONG total = 0;
    while (SUCCEEDED(hr) && total < size)
    {
        ULONG taken = size - total; // for a stream that doesn't tell
        hr = CallClient(
            [&] { return m_pStream->Write(static_cast<const BYTE*>(buffer) + total, size - total, &taken); });
        // Success without progress would keep the loop going forever.
        if (SUCCEEDED(hr) && !taken)
            hr = STG_E_MEDIUMFULL;
        if (SUCCEEDED(hr))
            total += std::min(taken, size - total);
    }
    if (FAILED(hr))
        m_file->hasRefused = true;
    // Bytes taken before a failure count too, so the position still matches the client's.
    m_position += total;
    if (total)
        m_file->size = std::max(m_file->size, m_position);
    if (written)
        *written = total;
    return FAILED(hr) ? hr : S_OK;
}

HRESULT CTargetStream::Seek(LARGE_INTEGER move, DWORD origin, ULARGE_INTEGER* position)
{
    const LONGLONG base = origin == STREAM_SEEK_CUR ? m_position : origin == STREAM_SEEK_END ? m_file->size : 0;
    // Refuses places before the file and sums beyond 64 bits, written so that the check can't
    // overflow. From the end of 50 bytes, -50 is allowed and -51 is not.
    if (!m_canSeek || move.QuadPart < -base || move.QuadPart > INT64_MAX - m_begin - base)
        return STG_E_INVALIDFUNCTION;
    KM_TRY(CallClient([&] { return m_pStream->Seek({m_begin + base + move.QuadPart}, STREAM_SEEK_SET, nullptr); }));
    m_position = base + move.QuadPart;
    if (position)
        position->QuadPart = static_cast<ULONGLONG>(m_position);
    return S_OK;
}

HRESULT CTargetStream::SetSize(ULARGE_INTEGER size)
{
    if (!m_canSeek)
        return STG_E_INVALIDFUNCTION;
    // What the client has in front of the file is kept. The position doesn't move.
    KM_TRY(CallClient([&] { return m_pStream->SetSize({static_cast<ULONGLONG>(m_begin) + size.QuadPart}); }));
    m_file->size = static_cast<LONGLONG>(size.QuadPart);
    return S_OK;
}

HRESULT CTargetStream::Stat(STATSTG* stat, DWORD flags)
{
    KM_TRY(CallClient([&] { return m_pStream->Stat(stat, flags); }));
    stat->cbSize.QuadPart = static_cast<ULONGLONG>(m_file->size);
    return S_OK;
}

HRESULT CTargetStream::CopyTo(IStream* target, ULARGE_INTEGER size, ULARGE_INTEGER* read, ULARGE_INTEGER* written)
{
    // Reads through this object, so the copy ends with the file.
    return CopyStreamTo(this, target, size, read, written);
}

HRESULT CTargetStream::Clone(IStream** out)
{
    KM_OUT(out);
    CComPtr<IStream> pStream;
    CComPtr<CTargetStream> pClone;
    KM_TRY(CallClient([&] { return m_pStream->Clone(&pStream); }));
    KM_TRY(Create(pStream, &pClone));
    pClone->m_pCaller = m_pCaller;
    // Shared, not copied: a write through one clone lengthens the file for the others.
    pClone->m_file = m_file;
    pClone->m_begin = m_begin;
    pClone->m_position = m_position;
    pClone->m_canSeek = m_canSeek;
    *out = pClone.Detach();
    return S_OK;
}
