// The kinds of transcoders that the manager offers. Each defines its creator in its own source file.
#pragma once

#include "Interfaces/KMTTranscoders.h"

#include <comutils.h>

using TranscoderCreator = HRESULT(IKMTranscoder** ppTranscoder);

TranscoderCreator CreateTranscoderList;         // CKMTranscoderList
TranscoderCreator CreateTranscoderBD;           // CKMTranscoderBD
TranscoderCreator CreateTranscoderDvd;          // CKMTranscoderDvd
TranscoderCreator CreateTranscoderFile;         // CKMTranscoderFile
TranscoderCreator CreateTranscoderAudioCD;      // CKMTranscoderAudioCD
TranscoderCreator CreateTranscoderTimeline;     // CKMTranscoderTimeline
TranscoderCreator CreateTranscoderFileSplit;    // CKMTranscoderFileSplit
TranscoderCreator CreateTranscoderDvdToDvd;     // CKMTranscoderDvdToDvd
TranscoderCreator CreateTranscoderDvdAnalysis;  // CKMTranscoderDvdAnalysis
TranscoderCreator CreateTranscoderFileAnalysis; // CKMTranscoderFileAnalysis

// What each of them does.
template <class Transcoder> HRESULT CreateTranscoderOfKind(IKMTranscoder** ppTranscoder)
{
    if (!ppTranscoder)
        return E_POINTER;
    *ppTranscoder = nullptr;
    CComPtr<CComObject<Transcoder>> pTranscoder;
    const HRESULT hr = CComUtils::CreateComObject<Transcoder>(&pTranscoder);
    return FAILED(hr) ? hr : pTranscoder->QueryInterface(ppTranscoder);
}
