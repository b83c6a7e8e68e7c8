/*
 * Puts a filter blocker on a graph and then decodes source pins one after another in that graph.
 * Attach has to come first: it keeps the graph and reads the media type from which DecodeVideo
 * picks its decoder flags.
 */
#include "KMTTranscoder/GraphBuilders/Transform/PinDecoder.h"

#include "Helper/Decoding.h"

HRESULT CPinDecoder::Attach(IGraphBuilder* pGraph, IKMRTTObjectInfo* pObjectInfo)
{
    KM_CHECK_POINTER(pGraph);
    KM_CHECK_POINTER(pObjectInfo);
    CComPtr<CKMDirectShowFilterBlocker> pBlocker;
    KM_CHECK_CALL_AT(m_owner, CKMDirectShowFilterBlocker::CreateFilterBlocker(&pBlocker));
    KM_CHECK_CALL_AT(m_owner, pBlocker->AttachToGraph(pGraph));
    m_pBlocker = pBlocker;
    m_pGraph = pGraph;

    CComBSTR bstrMediaType;
    pObjectInfo->get_MediaType(&bstrMediaType);
    m_mediaType.Deserialize(bstrMediaType);
    return S_OK;
}

HRESULT CPinDecoder::DecodeVideo(const PinList& videoPinList, PinList& decodedPinList)
{
    IGraphBuilder* const pGraph = m_pGraph;
    const KavoDecoderFlags nFlags = (m_mediaType.IsContainerAVI() ? EKVD_TryAviDecompressor : 0) |
                                    (m_mediaType.IsContainerMP4() ? EKVD_TryQuickTimeDecoder : 0);
    for (const CComPtr<IPin>& pSourcePin : videoPinList)
    {
        CComPtr<IPin> pOutPin;
        KM_CHECK_CALL_AT(m_owner, DirectShowHelper::DecodeVideo(pGraph, nFlags, pSourcePin, NULL, &pOutPin, NULL));
        // A call can succeed without giving a pin; nothing is added then, so the output list can
        // be shorter than the input.
        if (pOutPin)
            decodedPinList.push_back(pOutPin);
    }
    return S_OK;
}
