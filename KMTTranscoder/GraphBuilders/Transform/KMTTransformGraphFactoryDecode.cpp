// Puts a decoder behind every pin of the source; sound that passes through stays as it is.
#include "Helper/Decoding.h"
#include "Helper/FilterBlocker.h"
#include "KMTTranscoder/GraphBuilders/GraphFactories.h"
#include "Runtime/KMRuntimeLogger.h"
#include "Runtime/ObjectMediaType.h"

namespace
{
class CKMTTransformGraphFactoryDecode : public IKMTTransformGraphFactory
{
public:
    HRESULT CreateTransformGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                 CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, PinList& videoPinList,
                                 PinList& audioPinList) override;
};
} // namespace

HRESULT CKMTTransformGraphFactoryDecode::CreateTransformGraph(IKMTranscoderOptions* pOptions,
                                                              IKMRTTObjectInfo* pObjectInfo,
                                                              CProfileWrapper& profileWrapper, IGraphBuilder* pGraph,
                                                              PinList& videoPinList, PinList& audioPinList)
{
    KM_TRACE_SCOPE();
    HRESULT hr = S_OK;
    KM_HRESULT_SCOPE(&hr);
    hr = [&]() -> HRESULT {
        KM_CHECK_POINTER(pOptions);
        KM_CHECK_POINTER(pObjectInfo);
        KM_CHECK_POINTER(pGraph);

        CComPtr<CKMDirectShowFilterBlocker> pBlocker;
        KM_CHECK_CALL(CKMDirectShowFilterBlocker::CreateFilterBlocker(&pBlocker));
        KM_CHECK_CALL(pBlocker->AttachToGraph(pGraph));

        CComBSTR bstrMediaType;
        CObjectMediaType mediaType;
        pObjectInfo->get_MediaType(&bstrMediaType);
        mediaType.Deserialize(bstrMediaType);

        PinList decodedVideo, decodedAudio;
        for (const CComPtr<IPin>& pSourcePin : videoPinList)
        {
            const KavoDecoderFlags nFlags = (mediaType.IsContainerAVI() ? EKVD_TryAviDecompressor : 0) |
                                            (mediaType.IsContainerMP4() ? EKVD_TryQuickTimeDecoder : 0);
            CComPtr<IPin> pOutPin;
            KM_CHECK_CALL(DirectShowHelper::DecodeVideo(pGraph, nFlags, pSourcePin, NULL, &pOutPin, NULL));
            if (pOutPin)
                decodedVideo.push_back(pOutPin);
        }
        for (size_t i = 0; i < audioPinList.size(); ++i)
        {
            IPin* pSourcePin = audioPinList[i];
            if (profileWrapper.IsAudioPassThrough(static_cast<LONG>(i)) &&
                (DirectShowHelper::PinSupportsMediaType(pSourcePin, MEDIATYPE_Audio, MEDIASUBTYPE_WAVE_AC3) ||
                 DirectShowHelper::PinSupportsMediaType(pSourcePin, MEDIATYPE_Audio, MEDIASUBTYPE_DOLBY_AC3)))
            {
                decodedAudio.push_back(audioPinList[i]);
                continue;
            }
            const KavoDecoderFlags nFlags = EKAD_NoSoundProcessor | EKAD_ForceAbortOnMissingDecoderFallback |
                                            (mediaType.IsContainerMP4() ? EKAD_TryQuickTimeDecoder : 0);
            CComPtr<IPin> pOutPin;
            KM_CHECK_CALL(DirectShowHelper::DecodeAudio(pGraph, nFlags, pSourcePin, &pOutPin));
            if (pOutPin)
                decodedAudio.push_back(pOutPin);
        }
        if (decodedVideo.empty() && decodedAudio.empty())
        {
            KM_LOG(Error, L"Could not decode the source!");
            return E_FAIL;
        }
        videoPinList = std::move(decodedVideo);
        audioPinList = std::move(decodedAudio);
        return S_OK;
    }();
    return hr;
}

std::unique_ptr<IKMTTransformGraphFactory> GraphBuilders::CreateTransformGraphFactoryDecode()
{
    return std::make_unique<CKMTTransformGraphFactoryDecode>();
}
