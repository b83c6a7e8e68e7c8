#include "Helper/AudioSequencePCM.h"

#include "Runtime/KMRuntimeLogger.h"

#include <comutils.h>
#include <dshow.h>

#include <algorithm>
#include <cstdint>

namespace
{
// A sample need not be a media sample: it only has this method in the same slot.
__attribute__((no_sanitize("vptr"))) HRESULT GetSampleData(IUnknown* pSample, BYTE** ppData)
{
    return static_cast<IMediaSample*>(pSample)->GetPointer(ppData);
}
} // namespace

HRESULT CKMMAAudioSequencePCM::CreateInstance(IStream* pStream, LONG sampleRate, LONG channels, LONG bitsPerSample,
                                              LONG mode, IKMMAAudioSampleSequence** ppSequence)
{
    if (mode != 0 && mode != 1)
        return E_INVALIDARG;
    const VARIANT_BOOL swapBytes = mode ? VARIANT_TRUE : VARIANT_FALSE;
    return CreateInstance(pStream, sampleRate, channels, bitsPerSample, swapBytes, ppSequence);
}

HRESULT CKMMAAudioSequencePCM::CreateInstance(IStream* pStream, LONG sampleRate, LONG channels, LONG bitsPerSample,
                                              VARIANT_BOOL swapBytes, IKMMAAudioSampleSequence** ppSequence)
{
    if (ppSequence)
        *ppSequence = nullptr;
    if (bitsPerSample < 1 || sampleRate < 1 || channels < 1)
        return E_INVALIDARG;
    if (!pStream || !ppSequence)
        return E_POINTER;
    CComPtr<CKMMAAudioSequencePCM> pSequence;
    KM_TRY(CComUtils::CreateComObject<CKMMAAudioSequencePCM>(&pSequence));
    pSequence->m_pStream = pStream;
    pSequence->m_bSwapBytes = swapBytes;
    pSequence->m_nSampleRate = sampleRate;
    pSequence->m_nChannels = channels;
    pSequence->m_nBitsPerSample = bitsPerSample;
    *ppSequence = pSequence.Detach();
    return S_OK;
}

HRESULT CKMMAAudioSequencePCM::GetFormat(LONG* pSampleRate, LONG* pChannels, LONG* pBitsPerSample)
{
    const bool hasAll = pSampleRate && pChannels && pBitsPerSample;
    if (pSampleRate)
        *pSampleRate = hasAll ? m_nSampleRate : 44100;
    if (pChannels)
        *pChannels = hasAll ? m_nChannels : 2;
    if (pBitsPerSample)
        *pBitsPerSample = hasAll ? m_nBitsPerSample : 16;
    return hasAll ? S_OK : E_POINTER;
}

HRESULT CKMMAAudioSequencePCM::Read(LONG frames, IUnknown* pSample, LONG* pFramesRead)
{
    KM_OUT(pFramesRead);
    *pFramesRead = 0;
    if (frames < 0 || frames * FrameSize() > UINT32_MAX)
        return E_INVALIDARG;
    if (!pSample)
        return E_POINTER;
    BYTE* pData = nullptr;
    KM_TRY(GetSampleData(pSample, &pData));
    if (!pData)
        return E_POINTER;

    const auto wanted = static_cast<ULONG>(frames * FrameSize());
    ULONG read = 0;
    HRESULT hr = m_pStream->Read(pData, wanted, &read);
    KM_TRY(hr);
    read = std::min(read, wanted);
    if (read < wanted)
    {
        VARIANT_BOOL isEnd = VARIANT_TRUE;
        KM_TRY(IsEndOfSequence(&isEnd));
        if (!isEnd)
            return HRESULT_FROM_WIN32(ERROR_READ_FAULT);
        std::fill(pData + read, pData + wanted, BYTE{0});
        hr = read ? S_OK : S_FALSE;
    }
    for (ULONG i = 0; m_bSwapBytes && i < read; i += 2)
        std::swap(pData[i], pData[i + 1]);
    *pFramesRead = static_cast<LONG>(read / FrameSize());
    return hr;
}

HRESULT CKMMAAudioSequencePCM::SetPosition(LONGLONG frame)
{
    if (frame < 0 || frame > INT64_MAX / FrameSize())
        return E_INVALIDARG;
    return m_pStream->Seek({.QuadPart = frame * FrameSize()}, STREAM_SEEK_SET, nullptr);
}

HRESULT CKMMAAudioSequencePCM::GetPosition(LONGLONG* pFrame)
{
    KM_OUT(pFrame);
    *pFrame = -1;
    ULARGE_INTEGER position{};
    KM_TRY(m_pStream->Seek({}, STREAM_SEEK_CUR, &position));
    *pFrame = static_cast<LONGLONG>(position.QuadPart / FrameSize());
    return S_OK;
}

HRESULT CKMMAAudioSequencePCM::GetLength(LONGLONG* pFrames)
{
    KM_OUT(pFrames);
    *pFrames = 0;
    STATSTG stat{};
    KM_TRY(m_pStream->Stat(&stat, STATFLAG_NONAME));
    *pFrames = static_cast<LONGLONG>(stat.cbSize.QuadPart / FrameSize());
    return S_OK;
}

HRESULT CKMMAAudioSequencePCM::IsEndOfSequence(VARIANT_BOOL* pEnd)
{
    KM_OUT(pEnd);
    *pEnd = VARIANT_TRUE;
    LONGLONG length = 0, position = 0;
    KM_TRY(GetLength(&length));
    KM_TRY(GetPosition(&position));
    if (position < length)
        *pEnd = VARIANT_FALSE;
    return S_OK;
}
