// The kinds of transcoders that the manager offers. A kind arrives by defining its creator in its own source file;
// until then the manager can't make it.
#pragma once

#include "Interfaces/KMTTranscoders.h"

#include <comutils.h>

#define KMT_CREATOR(name) [[gnu::weak]] HRESULT name(IKMTranscoder** ppTranscoder)

KMT_CREATOR(CreateTranscoderList);         // CKMTranscoderList
KMT_CREATOR(CreateTranscoderBD);           // CKMTranscoderBD
KMT_CREATOR(CreateTranscoderDvd);          // CKMTranscoderDvd
KMT_CREATOR(CreateTranscoderFile);         // CKMTranscoderFile
KMT_CREATOR(CreateTranscoderAudioCD);      // CKMTranscoderAudioCD
KMT_CREATOR(CreateTranscoderTimeline);     // CKMTranscoderTimeline
KMT_CREATOR(CreateTranscoderFileSplit);    // CKMTranscoderFileSplit
KMT_CREATOR(CreateTranscoderDvdToDvd);     // CKMTranscoderDvdToDvd
KMT_CREATOR(CreateTranscoderDvdAnalysis);  // CKMTranscoderDvdAnalysis
KMT_CREATOR(CreateTranscoderFileAnalysis); // CKMTranscoderFileAnalysis

#undef KMT_CREATOR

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
