// A stream of raw PCM as a sequence of sample frames.
#pragma once

#include <KavoFilters.h>
#include <atlcom.h>

// A frame has two bytes for each channel, whatever depth the format reports. No lock: the position is the stream's.
class CKMMAAudioSequencePCM : public CComObjectRootEx<CComMultiThreadModel>, public IKMMAAudioSampleSequence
{
public:
    BEGIN_COM_MAP(CKMMAAudioSequencePCM)
    COM_INTERFACE_ENTRY(IKMMAAudioSampleSequence)
    END_COM_MAP()

    // Mode 0: the bytes as they are; 1: each pair swapped.
    static HRESULT CreateInstance(IStream* pStream, LONG sampleRate, LONG channels, LONG bitsPerSample, LONG mode,
                                  IKMMAAudioSampleSequence** ppSequence);
    static HRESULT CreateInstance(IStream* pStream, LONG sampleRate, LONG channels, LONG bitsPerSample,
                                  VARIANT_BOOL swapBytes, IKMMAAudioSampleSequence** ppSequence);

    HRESULT GetFormat(LONG* pSampleRate, LONG* pChannels, LONG* pBitsPerSample) override;
    // Frames beyond the end are zeros and don't count; S_FALSE when nothing was left. A stream that ends before its
    // size is a read fault.
    HRESULT Read(LONG frames, IUnknown* pSample, LONG* pFramesRead) override;
    HRESULT SetPosition(LONGLONG frame) override;
    HRESULT GetPosition(LONGLONG* pFrame) override;
    HRESULT GetLength(LONGLONG* pFrames) override;
    HRESULT IsEndOfSequence(VARIANT_BOOL* pEnd) override;

private:
    LONGLONG FrameSize() const { return LONGLONG{m_nChannels} * 2; }

    CComPtr<IStream> m_pStream;
    VARIANT_BOOL m_bSwapBytes = VARIANT_TRUE;
    LONG m_nSampleRate = 44100, m_nChannels = 2, m_nBitsPerSample = 16;
};
