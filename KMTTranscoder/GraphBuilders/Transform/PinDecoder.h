// Decodes the pins of one source. For as long as it lives, automatic connections skip the blocked filters.
#pragma once

#include "Helper/FilterBlocker.h"
#include "KMTTranscoder/GraphBuilders/GraphFactories.h"
#include "Runtime/KMRuntimeLogger.h"
#include "Runtime/ObjectMediaType.h"

class CPinDecoder
{
public:
    // Failed calls are logged as those of the function that makes the decoder.
    explicit CPinDecoder(const KMRuntimeLogger::Location& owner = KMRuntimeLogger::Location::current()) : m_owner(owner)
    {
    }
    HRESULT Attach(IGraphBuilder* pGraph, IKMRTTObjectInfo* pObjectInfo);
    // Appends the decoded pins in their order; ends at the first failure.
    HRESULT DecodeVideo(const PinList& videoPinList, PinList& decodedPinList);

    CObjectMediaType m_mediaType; // of the source

private:
    KMRuntimeLogger::Location m_owner;
    CComPtr<IGraphBuilder> m_pGraph;
    CComPtr<CKMDirectShowFilterBlocker> m_pBlocker;
};
