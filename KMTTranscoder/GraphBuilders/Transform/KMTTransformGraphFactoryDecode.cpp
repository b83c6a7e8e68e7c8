// Puts a decoder behind every pin of the source; sound that passes through stays as it is.
#include "Helper/Decoding.h"
#include "KMTTranscoder/GraphBuilders/GraphFactories.h"
#include "KMTTranscoder/GraphBuilders/Transform/PinDecoder.h"
#include "Runtime/KMRuntimeLogger.h"

namespace
{
class CKMTTransformGraphFactoryDecode : public IKMTTransformGraphFactory
{
public:
    // Works through all pins first and hands over the new lists at the end. Fails only if a step
    // fails or nothing at all could be decoded.
    HRESULT CreateTransformGraph(const GraphTask& task, const GraphPins& pins) override;
};
} // namespace

HRESULT CKMTTransformGraphFactoryDecode::CreateTransformGraph(const GraphTask& task, const GraphPins& pins)
{
    KM_TRACE_SCOPE();
    const auto& [pOptions, pObjectInfo, wszProfileType, profileWrapper, pGraph] = task;
    HRESULT hr = S_OK;
    KM_HRESULT_SCOPE(&hr);
    // The checking macros return from the lambda, not from the method, so the outcome of every
    // early exit lands in hr, whose address was handed out above.
    hr = [&]() -> HRESULT {
        KM_CHECK_POINTER(pOptions);
        KM_CHECK_POINTER(pObjectInfo);
        KM_CHECK_POINTER(pGraph);

        CPinDecoder decoder;
        PinList decodedVideo, decodedAudio;
        KM_TRY(decoder.Attach(pGraph, pObjectInfo));
        KM_TRY(decoder.DecodeVideo(pins.video, decodedVideo));
        for (size_t i = 0; i < pins.audio.size(); ++i)
        {
            IPin* pSourcePin = pins.audio[i];
            // Both must hold: the profile passes this stream through and its pin offers AC-3 in
            // one of two subtypes. Otherwise the stream is decoded after all.
            if (profileWrapper.IsAudioPassThrough(static_cast<LONG>(i)) &&
                (DirectShowHelper::PinSupportsMediaType(pSourcePin, MEDIATYPE_Audio, MEDIASUBTYPE_WAVE_AC3) ||
                 DirectShowHelper::PinSupportsMediaType(pSourcePin, MEDIATYPE_Audio, MEDIASUBTYPE_DOLBY_AC3)))
            {
                decodedAudio.push_back(pins.audio[i]);
                continue;
            }
            const KavoDecoderFlags nFlags = EKAD_NoSoundProcessor | EKAD_ForceAbortOnMissingDecoderFallback |
                                            (decoder.m_mediaType.IsContainerMP4() ? EKAD_TryQuickTimeDecoder : 0);
            CComPtr<IPin> pOutPin;
            KM_CHECK_CALL(DirectShowHelper::DecodeAudio(pGraph, nFlags, pSourcePin, &pOutPin));
            // Success without a pin drops the stream, and later ones move up: of three streams,
            // the third becomes the second if the second gives nothing.
            if (pOutPin)
                decodedAudio.push_back(pOutPin);
        }
        // One kind is enough: a source with sound only goes on with an empty video list. Streams
        // passed through count as sound here.
        if (decodedVideo.empty() && decodedAudio.empty())
        {
            KM_LOG(Error, L"Could not decode the source!");
            return E_FAIL;
        }
        // Assigned only after the last step that can fail, so both lists change together.
        pins.video = std::move(decodedVideo);
        pins.audio = std::move(decodedAudio);
        return S_OK;
    }();
    return hr;
}

std::unique_ptr<IKMTTransformGraphFactory> GraphBuilders::CreateTransformGraphFactoryDecode()
{
    return std::make_unique<CKMTTransformGraphFactoryDecode>();
}
