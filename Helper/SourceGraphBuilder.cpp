/*
 * Turns pins that carry encoded streams into pins with decoded ones, by letting a source graph
 * builder extend the filter graph. The Decode overloads are layers: the one for a single pin wraps
 * it in an enumerator and calls the one that sorts results into video and audio, which in turn
 * calls the one that runs the builder. InitSourceBuilder ties each builder to the graph and to a
 * callback object holding the decoder flags. While the builder works, it reports to that object,
 * which vetoes filters, sets up the known decoders and passes the news on to the client's
 * callback.
 */
#include "Helper/SourceGraphBuilder.h"

#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <comutils.h>

namespace DirectShowHelper
{
using KMRuntimeLogger::CheckCall;

HRESULT EnumPinsToPinList(IEnumPins* pEnumPins, PinList& pins)
{
    if (!pEnumPins)
        return E_POINTER;
    // An enumerator that was already partly read would otherwise yield just its remaining pins.
    KM_CHECK_CALL(pEnumPins->Reset());
    ULONG fetched = 0;
    for (CComPtr<IPin> pPin; pEnumPins->Next(1, &pPin, &fetched) == S_OK && pPin;)
        pins.push_back(pPin);
    return S_OK;
}

HRESULT GetVideoAndAudioPins(const PinList& pins, PinList& videoPins, PinList& audioPins)
{
    for (const auto& pPin : pins)
    {
        // The first audio or video type that a pin offers decides its kind, and later types are
        // not looked at. A pin offering stream, audio, video in that order counts as audio.
        CMediaTypeEnumerator types(pPin);
        GUID major{}, sub{};
        while (SUCCEEDED(types.Next(&major, &sub)) && major != MEDIATYPE_Audio && major != MEDIATYPE_Video)
            major = GUID_NULL;
        if (major == MEDIATYPE_Audio)
            audioPins.push_back(pPin);
        else if (major == MEDIATYPE_Video)
            videoPins.push_back(pPin);
    }
    // Finding no audio or video pin is a success too, so callers have to look at the lists
    // themselves.
    return S_OK;
}

HRESULT CDSSrcBuilderWrapper::InitSourceBuilder(KavoDecoderFlags lKavoVideoDecoderFlags,
                                                KavoDecoderFlags lKavoAudioDecoderFlags,
                                                IKaDSSrcGraphBuilder** ppSourceBuilder)
{
    // The constructor accepts a null graph; it is noticed here, at the first decoding.
    if (!m_pGraph)
        return E_POINTER;
    CComPtr<IKaDSSrcGraphBuilder> pSourceBuilder;
    CComPtr<IKaConfigurationCallbacks> pCallbacks;
    KM_CHECK_CALL(pSourceBuilder.CoCreateInstance(CLSID_KaDSSrcGraphBuilder));
    KM_CHECK_CALL(pSourceBuilder->SetFiltergraph(m_pGraph));
    KM_CHECK_CALL(CDSSrchBuilderCallbacks::CreateDSSrchBuilderCallbacks(m_pCallback, lKavoVideoDecoderFlags,
                                                                        lKavoAudioDecoderFlags, &pCallbacks));
    // The callbacks must be in place before Decode runs, or the flags would neither keep filters
    // out nor reach the decoders.
    KM_CHECK_CALL(pSourceBuilder->AddCallbacks(pCallbacks));
    KM_CHECK_CALL(pSourceBuilder.CopyTo(ppSourceBuilder));
    return S_OK;
}

HRESULT CDSSrcBuilderWrapper::Decode(IEnumPins* pEnumInPins, KavoDecoderFlags lKavoVideoDecoderFlags,
                                     KavoDecoderFlags lKavoAudioDecoderFlags, IEnumPins** ppEnumOutPins)
{
    KM_OUT(ppEnumOutPins);
    if (!pEnumInPins)
        return E_POINTER;
    CComPtr<IKaDSSrcGraphBuilder> pSourceBuilder;
    KM_CHECK_CALL(InitSourceBuilder(lKavoVideoDecoderFlags, lKavoAudioDecoderFlags, &pSourceBuilder));
    KM_CHECK_CALL(pSourceBuilder->Decode(pEnumInPins, ppEnumOutPins));
    return S_OK;
}

// Both lists are appended to, not cleared, so pins from an earlier call stay in front of the new
// ones.
HRESULT CDSSrcBuilderWrapper::Decode(IEnumPins* pEnumInPins, KavoDecoderFlags lKavoVideoDecoderFlags,
                                     KavoDecoderFlags lKavoAudioDecoderFlags, PinList& decodedVideoPins,
                                     PinList& decodedAudioPins)
{
    if (!pEnumInPins)
        return E_POINTER;
    CComPtr<IEnumPins> pEnumOutPins;
    PinList outputPinList;
    KM_CHECK_CALL(Decode(pEnumInPins, lKavoVideoDecoderFlags, lKavoAudioDecoderFlags, &pEnumOutPins));
    KM_CHECK_CALL(EnumPinsToPinList(pEnumOutPins, outputPinList));
    KM_CHECK_CALL(GetVideoAndAudioPins(outputPinList, decodedVideoPins, decodedAudioPins));
    return S_OK;
}

HRESULT CDSSrcBuilderWrapper::Decode(IPin* pPin, KavoDecoderFlags lKavoVideoDecoderFlags,
                                     KavoDecoderFlags lKavoAudioDecoderFlags, PinList& outList)
{
    if (!pPin)
        return E_POINTER;
    const PinList pinInList{pPin};
    CComPtr<IEnumPins> pEnumInPins;
    PinList decodedVideoPins, decodedAudioPins;
    KM_CHECK_CALL(PinListToEnumPins(pinInList, &pEnumInPins));
    KM_CHECK_CALL(
        Decode(pEnumInPins, lKavoVideoDecoderFlags, lKavoAudioDecoderFlags, decodedVideoPins, decodedAudioPins));
    // A decoding that ends with neither kind of pin is a failure for this overload, and outList
    // keeps its old content.
    if (decodedVideoPins.empty() && decodedAudioPins.empty())
        return E_UNEXPECTED;
    // Replaces what outList held. With one video and two audio pins decoded, it receives the video
    // pin alone and the audio pins are dropped.
    outList = std::move(decodedVideoPins.empty() ? decodedAudioPins : decodedVideoPins);
    return S_OK;
}

HRESULT CDSSrcBuilderWrapper::PinListToEnumPins(const PinList& pins, IEnumPins** ppEnumPins)
{
    KM_OUT(ppEnumPins);
    CComPtr<IChangeableEnumPins> pChangeableEnumPins;
    KM_CHECK_CALL(pChangeableEnumPins.CoCreateInstance(CLSID_ChangeableEnumPins));
    for (const auto& pPin : pins)
        KM_TRY(CheckCall(pChangeableEnumPins->Add(pPin), L"pChangeableEnumPins->Add((*it).m_T)"));
    // The caller gets a reference of its own, which keeps the object alive when the local pointer
    // lets go.
    KM_CHECK_CALL(pChangeableEnumPins.QueryInterface(ppEnumPins));
    return S_OK;
}

// ------------------------------------------------------------------------------------------------------- callbacks
HRESULT CDSSrchBuilderCallbacks::CreateDSSrchBuilderCallbacks(IFilterConfigurationCallback* pCallback,
                                                              KavoDecoderFlags lKavoVideoDecoderFlags,
                                                              KavoDecoderFlags lKavoAudioDecoderFlags,
                                                              IKaConfigurationCallbacks** ppCallbacks)
{
    KM_OUT(ppCallbacks);
    CComPtr<CComObject<CDSSrchBuilderCallbacks>> pCallbacks;
    KM_TRY(CComUtils::CreateComObject(&pCallbacks));
    // Plain pointer copy without a reference: the client's callback has to outlive every use of
    // this object.
    pCallbacks->m_pCallback = pCallback;
    pCallbacks->m_lKavoVideoDecoderFlags = lKavoVideoDecoderFlags;
    pCallbacks->m_lKavoAudioDecoderFlags = lKavoAudioDecoderFlags;
    *ppCallbacks = pCallbacks.Detach();
    return S_OK;
}

HRESULT CDSSrchBuilderCallbacks::BeforeFilterAdded(const CLSID* pClsid)
{
    // One flag is enough to restrict both kinds: with it set for video alone, audio filters are
    // checked against the list as well.
    if (!(m_lKavoAudioDecoderFlags & EKAD_FamilyDecodersOnly) && !(m_lKavoVideoDecoderFlags & EKVD_FamilyDecodersOnly))
        return S_OK;
    for (const CLSID& clsid :
         {CLSID_KavoVideoDecoderOld, CLSID_KavoVideoDecoderNew, CLSID_KavoVideoDecoderHD, CLSID_KavoAudioDecoder2})
    {
        if (*pClsid == clsid)
            return S_OK;
    }
    KM_LOG(Info, L"Blocking filter %s as only Kavo Decoders are allowed", KMRuntimeLogger::DescribeGuid(*pClsid));
    return E_FAIL;
}

HRESULT CDSSrchBuilderCallbacks::AfterFilterAdded(const CLSID* pClsid, IBaseFilter* pFilter)
try
{
    if (pFilter)
    {
        KM_LOG(Info, L"Trying filter %s", KMRuntimeLogger::DescribeGuid(*pClsid));
        // The flags are chosen by the decoder's kind, video or audio. A filter with any other
        // class ID gets no setup here and goes straight to the client's callback.
        if (*pClsid == CLSID_KavoVideoDecoderOld || *pClsid == CLSID_KavoVideoDecoderNew)
            KM_CALL(ConfigKavoVideoDecoder(pFilter, m_lKavoVideoDecoderFlags));
        else if (*pClsid == CLSID_KavoVideoDecoderHD)
            KM_CALL(ConfigKavoVideoDecoderHD(pFilter, m_lKavoVideoDecoderFlags));
        else if (*pClsid == CLSID_KavoAudioDecoder)
            KM_CALL(ConfigKavoAudioDecoder(pFilter, m_lKavoAudioDecoderFlags));
        else if (*pClsid == CLSID_SystemVideoDecoder)
            KM_CALL(ConfigSystemVideoDecoder(pFilter, m_lKavoVideoDecoderFlags));
    }
    // Comes after the setup above, so the client sees the decoder with the flags applied and can
    // still change it. It is also called when pFilter is null.
    if (m_pCallback)
        m_pCallback->ConfigureFilter(*pClsid, pFilter);
    return S_OK;
}
// Supplies the handler that the function's try block needs, so it has to stay right behind the
// closing brace.
KM_END_METHOD

HRESULT CDSSrchBuilderCallbacks::PostConfigureFilter(const CLSID* pClsid, IBaseFilter* pFilter, LONG_PTR)
try
{
    // Nothing is set up at this stage; the call is just handed on, without its last argument.
    if (m_pCallback)
        m_pCallback->PostConfigureFilter(*pClsid, pFilter);
    return S_OK;
}
KM_END_METHOD
} // namespace DirectShowHelper
