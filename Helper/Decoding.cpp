#include "Helper/Decoding.h"

#include "DirectShowFilter/KaMediaDetectRenderer/KaMediaDetectRenderer.h"
#include "Helper/SourceGraphBuilder.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoFilters.h>

namespace DirectShowHelper
{
namespace
{
constexpr wchar_t AtomUseOldVideoDecoder[] = L"KMPC.Atom.UseOldVideoDecoder..{CCC35BDD-3317-45D6-817B-FFF6535CB6B4}";

// The pin goes into the decoder, and the decoder's first output pin is the result. One that doesn't take the pin leaves
// the graph again.
HRESULT TryDecoder(IGraphBuilder* pGraph, IPin* pPin, IBaseFilter* pDecoder, IPin** ppOutPin)
{
    HRESULT hr = ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pPin, pDecoder, MEDIATYPE_NULL);
    if (SUCCEEDED(hr))
        hr = GetPinByNumber(pDecoder, PINDIR_OUTPUT, 0, ppOutPin);
    if (FAILED(hr))
    {
        DisconnectAllPins(pGraph, pDecoder);
        pGraph->RemoveFilter(pDecoder);
    }
    return hr;
}

// The graph puts in what it needs to reach the renderer. That stays; its last output pin is the result.
HRESULT DetectMedia(IGraphBuilder* pGraph, IPin* pPin, IBaseFilter* pRenderer, IPin** ppOutPin)
{
    KM_TRY(pGraph->AddFilter(pRenderer, L"Kavo Media Detect"));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pPin, pRenderer, MEDIATYPE_NULL));
    CComPtr<IPin> pInput;
    KM_TRY(GetPinByNumber(pRenderer, PINDIR_INPUT, 0, &pInput));
    KM_TRY(GetConnectedPin(pInput, ppOutPin));
    KM_TRY(DisconnectAllPins(pGraph, pRenderer));
    return pGraph->RemoveFilter(pRenderer);
}

// Where decoding by known decoders begins.
CComPtr<IPin> GetWorkingPin(IGraphBuilder* pGraph, IPin* pPin)
{
    CComPtr<IPin> pDecrypted;
    InsertDecrypterIfNeeded(pGraph, pPin, &pDecrypted);
    return pDecrypted ? pDecrypted : CComPtr<IPin>(pPin);
}
} // namespace

// ----------------------------------------------------------------------------------------------------------- audio
HRESULT DecodeAudio(IGraphBuilder* pGraph, KavoDecoderFlags flags, IPin* pSourcePin, IPin** ppOutPin)
{
    KM_OUT(ppOutPin);
    if (!pGraph || !pSourcePin)
        return E_POINTER;
    return DecodeListOfAudioPins(pGraph, flags, {pSourcePin}, ppOutPin);
}

HRESULT DecodeListOfAudioPins(IGraphBuilder* pGraph, KavoDecoderFlags eFlags, const PinList& listUnconnectedAudioPins,
                              IPin** ppAudioOutputPin)
{
    HRESULT hr = S_OK;
    KM_HRESULT_SCOPE(&hr);
    return hr = [&]() -> HRESULT {
        KM_CHECK_POINTER(pGraph);
        KM_CHECK_CONDITION(listUnconnectedAudioPins.size() > 0, E_INVALIDARG);
        PinList decodedPinList;
        for (const auto& pPin : listUnconnectedAudioPins)
        {
            CComPtr<IPin> pNewOutputPin;
            if (SUCCEEDED(
                    KMRuntimeLogger::CheckCall(DecodeAudio_internal(pGraph, eFlags, pPin, &pNewOutputPin),
                                               L"DecodeAudio_internal(pGraph, eFlags, (*it).m_T, &pNewOutputPin)")))
                decodedPinList.push_back(pNewOutputPin);
        }
        if (decodedPinList.empty())
        {
            KM_LOG(Error, L"None of the given audio pins could be decoded");
            return E_FAIL;
        }
        if (decodedPinList.size() < listUnconnectedAudioPins.size())
            KM_LOG(Warning, L"Only %s of the given %s audio pins could be decoded",
                   KMRuntimeLogger::ToLogString(decodedPinList.size()),
                   KMRuntimeLogger::ToLogString(listUnconnectedAudioPins.size()));
        return KM_CALL(ProcessAudioPinListAfterDecode(pGraph, eFlags, decodedPinList, ppAudioOutputPin));
    }();
}

HRESULT DecodeAudio_internal(IGraphBuilder* pGraph, KavoDecoderFlags eFlags, IPin* pPin, IPin** ppNewOutputPin)
{
    KM_OUT(ppNewOutputPin);
    if (!pGraph || !pPin)
        return E_POINTER;
    if (!(eFlags & EKAD_UseDecoderChain))
    {
        CDSSrcBuilderWrapper SrcBuilder(pGraph, nullptr);
        PinList listDecodedAudioPins;
        KM_CHECK_CALL(SrcBuilder.Decode(pPin, 0, eFlags, listDecodedAudioPins));
        KM_CHECK_CONDITION(listDecodedAudioPins.size() == 1, E_UNEXPECTED);
        return listDecodedAudioPins.front().CopyTo(ppNewOutputPin);
    }

    const CComPtr<IPin> pWorkingPin = GetWorkingPin(pGraph, pPin);
    CComPtr<IPin> pDecoded;
    CComPtr<IBaseFilter> pDecoder;
    HRESULT hr = AddKavoAudioDecoder(pGraph, eFlags, &pDecoder);
    if (SUCCEEDED(hr))
        hr = TryDecoder(pGraph, pWorkingPin, pDecoder, &pDecoded);
    if (FAILED(hr))
        KM_LOG(Warning, L"Cannot decode audio pin using KaAudio");

    if (FAILED(hr) && (eFlags & EKAD_TryQuickTimeDecoder))
    {
        hr = AddFilterByCLSID(pGraph, CLSID_KavoQuicktimeAudioDecoder, L"Kavo Quicktime Audio Decoder", &pDecoder);
        if (FAILED(hr))
            KM_LOG(Warning, L"Kavo Quicktime Audio Decoder could not be loaded, maybe Quicktime is not installed.");
        else
            hr = TryDecoder(pGraph, pWorkingPin, pDecoder, &pDecoded);
        if (FAILED(hr))
            KM_LOG(Warning, L"Cannot decode pin using KaQTAudioDecoder");
    }

    if (FAILED(hr) && !(eFlags & EKAD_FamilyDecodersOnly))
    {
        KM_LOG(Info, L"Trying media detection for audio pin");
        CComPtr<IBaseFilter> pRenderer;
        hr = CKaMediaDetectRenderer::CreateMediaDetectRenderer(&pRenderer);
        if (SUCCEEDED(hr))
            hr = DetectMedia(pGraph, pWorkingPin, pRenderer, &pDecoded);
        KM_LOG(Info, SUCCEEDED(hr) ? L"Media detection succeeded" : L"Media detection failed");
    }

    if (FAILED(hr))
    {
        KM_LOG(Error, L"Could not decode audio pin");
        return hr;
    }
    *ppNewOutputPin = pDecoded.Detach();
    return S_OK;
}

HRESULT InsertDecrypterIfNeeded(IGraphBuilder* pGraph, IPin* pPin, IPin** ppOutPin)
{
    static constexpr struct
    {
        GUID subtype, category;
        CLSID clsid;
        const wchar_t* name;
    } decrypters[] = {
        {MEDIASUBTYPE_DecryptTagging, CATEGORY_DecryptTagging, CLSID_DecryptTagging, L"Decrypt/Tagging"},
        {MEDIASUBTYPE_PBDADTFilter, CATEGORY_PBDADTFilter, CLSID_PBDADTFilter, L"PBDA DTFilter"},
    };

    KM_OUT(ppOutPin);
    if (!pGraph || !pPin)
        return E_POINTER;
    GUID major{}, sub{};
    KM_TRY(CMediaTypeEnumerator(pPin).Next(&major, &sub));
    for (const auto& row : decrypters)
    {
        CComPtr<IBaseFilter> pFilter;
        if (sub == row.subtype &&
            SUCCEEDED(AddFilterFromCategory(pGraph, row.category, row.clsid, row.name, &pFilter)) &&
            SUCCEEDED(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pPin, pFilter, MEDIATYPE_NULL)) &&
            SUCCEEDED(FindFirstUnconnectedPinByMajorType(pFilter, PINDIR_OUTPUT, MEDIATYPE_NULL, ppOutPin)))
            return S_OK;
    }
    return CComPtr<IPin>(pPin).CopyTo(ppOutPin);
}

HRESULT AddKavoAudioDecoder(IGraphBuilder* pGraph, KavoDecoderFlags eFlags, IBaseFilter** ppFilter)
{
    KM_OUT(ppFilter);
    if (!pGraph)
        return E_POINTER;
    CComPtr<IBaseFilter> pFilter;
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_KavoAudioDecoder2, L"Kavo Audio Decoder 2", &pFilter));
    KM_CHECK_CALL(ConfigKavoAudioDecoder(pFilter, eFlags));
    *ppFilter = pFilter.Detach();
    return S_OK;
}

HRESULT ProcessAudioPinListAfterDecode(IGraphBuilder* pGraph, KavoDecoderFlags eFlags, const PinList& decodedPinList,
                                       IPin** ppAudioOutputPin)
{
    HRESULT hr = S_OK;
    KM_HRESULT_SCOPE(&hr);
    return hr = [&]() -> HRESULT {
        KM_CHECK_POINTER(pGraph);
        KM_CHECK_CONDITION(decodedPinList.size() > 0, E_INVALIDARG);

        // Without a sound processor the sound goes on as it is.
        CComPtr<IBaseFilter> pKaSoundProc, pKaSoundSwitch;
        if (!(eFlags & EKAD_NoSoundProcessor))
            KM_CALL(AddFilterByCLSID(pGraph, CLSID_KaSoundProc, L"Kavo Sound Processor", &pKaSoundProc));

        CComPtr<IPin> pOutput = decodedPinList.front();
        if (decodedPinList.size() > 1)
        {
            KM_LOG(Info, L"Detected more than one audio pin, using KaSoundSwitch");
            KM_CHECK_CALL(AddFilterByCLSID(pGraph, CLSID_KaSoundSwitch, L"Kavo Sound Switcher", &pKaSoundSwitch));
            for (const auto& pPin : decodedPinList)
                KM_CHECK_CALL(
                    ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pPin, pKaSoundSwitch, MEDIATYPE_NULL));
            KM_CHECK_CALL(FindFirstUnconnectedPinByMajorType(pKaSoundSwitch, PINDIR_OUTPUT, MEDIATYPE_NULL, &pOutput));
        }
        if (pKaSoundProc)
        {
            KM_CHECK_CALL(
                ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pOutput, pKaSoundProc, MEDIATYPE_NULL));
            KM_CHECK_CALL(FindFirstUnconnectedPinByMajorType(pKaSoundProc, PINDIR_OUTPUT, MEDIATYPE_NULL, &pOutput));
        }
        return KM_CALL(pOutput.CopyTo(ppAudioOutputPin));
    }();
}

// ----------------------------------------------------------------------------------------------------------- video
HRESULT DecodeVideo(IGraphBuilder* pGraph, KavoDecoderFlags eFlags, IPin* pSourcePin, IPin* pSubpicturePin,
                    IPin** ppOutPin, IPin** ppLine21Pin)
{
    KM_OUT(ppOutPin);
    if (!pGraph || !pSourcePin)
        return E_POINTER;
    if (!(eFlags & EKVD_UseDecoderChain))
    {
        PinList listSourceVideoPins{pSourcePin}, listDecodedVideoPins, listDecodedAudioPins;
        if (pSubpicturePin)
            listSourceVideoPins.push_back(pSubpicturePin);
        CComPtr<IEnumPins> pEnumPins;
        KM_CHECK_CALL(DirectShowHelper::CDSSrcBuilderWrapper::PinListToEnumPins(listSourceVideoPins, &pEnumPins));
        CDSSrcBuilderWrapper SrcBuilder(pGraph, nullptr);
        KM_CHECK_CALL(SrcBuilder.Decode(pEnumPins, eFlags, 0, listDecodedVideoPins, listDecodedAudioPins));
        KM_CHECK_CONDITION((listDecodedVideoPins.size() == 1) || (listDecodedVideoPins.size() == 2), E_UNEXPECTED);
        if (ppLine21Pin && listDecodedVideoPins.size() == 2)
            listDecodedVideoPins[1].CopyTo(ppLine21Pin);
        return listDecodedVideoPins[0].CopyTo(ppOutPin);
    }

    const CComPtr<IPin> pWorkingPin = GetWorkingPin(pGraph, pSourcePin);
    CComPtr<IPin> pDecoded;
    CComPtr<IBaseFilter> pFamilyDecoder;
    HRESULT hr = AddKavoVideoDecoder(pGraph, eFlags, &pFamilyDecoder);
    if (SUCCEEDED(hr))
        hr = TryDecoder(pGraph, pWorkingPin, pFamilyDecoder, &pDecoded);
    if (FAILED(hr))
    {
        KM_LOG(Error, L"Cannot decode video pin with KaVideo");
        pFamilyDecoder = nullptr;
    }
    else if (pSubpicturePin)
    {
        CComPtr<IPin> pSubpictureInput;
        if (SUCCEEDED(GetPinByNumber(pFamilyDecoder, PINDIR_INPUT, 1, &pSubpictureInput)))
            pGraph->ConnectDirect(pSubpicturePin, pSubpictureInput, nullptr);
    }

    static constexpr struct
    {
        KavoDecoderFlags flag;
        CLSID clsid;
        const wchar_t *name, *missing;
    } otherDecoders[] = {
        {EKVD_TryQuickTimeDecoder, CLSID_KavoQuicktimeVideoDecoder, L"Kavo Quicktime Video Decoder",
         L"Kavo Quicktime Video Decoder could not be loaded, maybe Quicktime is not installed."},
        {EKVD_TryAviDecompressor, CLSID_AVIDec, L"AVI Decompressor", L"AVI Decompressor could not be loaded."},
        {EKVD_TryColorspaceConverter, CLSID_KaColorspace, L"Kavo Colorspace Converter",
         L"Kavo Colorspace Converter could not be loaded."},
    };
    for (const auto& row : otherDecoders)
    {
        if (SUCCEEDED(hr) || !(eFlags & row.flag))
            continue;
        CComPtr<IBaseFilter> pDecoder;
        hr = AddFilterByCLSID(pGraph, row.clsid, row.name, &pDecoder);
        if (FAILED(hr))
            KM_LOG(Warning, row.missing);
        else
            hr = TryDecoder(pGraph, pWorkingPin, pDecoder, &pDecoded);
    }

    if (FAILED(hr) && !(eFlags & EKVD_FamilyDecodersOnly))
    {
        KM_LOG(Info, L"None of the known decoder filter worked. Trying automatic video decoding.");
        hr = S_OK;
        KM_HRESULT_SCOPE(&hr, L"decoding video pin using automatic graphbuilding");
        hr = [&]() -> HRESULT {
            CComPtr<IKMPCCustomFilterFactory> pFactory;
            CComPtr<IUnknown> pObject;
            CComPtr<IBaseFilter> pRenderer;
            KM_TRY(pFactory.CoCreateInstance(CLSID_KMPCCustomFilterFactory));
            KM_TRY(pFactory->CreateMediaDetectFilter(&pObject));
            KM_TRY(pObject.QueryInterface(&pRenderer));
            return DetectMedia(pGraph, pWorkingPin, pRenderer, &pDecoded);
        }();
    }
    if (FAILED(hr))
        return hr;
    if (ppLine21Pin && pFamilyDecoder)
        FindFirstPinByMajorType(pFamilyDecoder, PINDIR_OUTPUT, MEDIATYPE_AUXLine21Data, ppLine21Pin);
    *ppOutPin = pDecoded.Detach();
    return S_OK;
}

HRESULT AddKavoVideoDecoder(IGraphBuilder* pGraph, KavoDecoderFlags eFlags, IBaseFilter** ppFilter)
{
    KM_OUT(ppFilter);
    if (!pGraph)
        return E_POINTER;
    CLSID guidFirstDecoder = CLSID_KavoVideoDecoderNew, guidSecondDecoder = CLSID_KavoVideoDecoderOld;
    if (FindAtomW(AtomUseOldVideoDecoder))
        std::swap(guidFirstDecoder, guidSecondDecoder);
    CComPtr<IBaseFilter> pVideoDecoder;
    if (FAILED(KM_CALL(
            DirectShowHelper::AddFilterByCLSID(pGraph, guidFirstDecoder, L"Kavo Video Decoder", &pVideoDecoder))))
        KM_CHECK_CALL(
            DirectShowHelper::AddFilterByCLSID(pGraph, guidSecondDecoder, L"Kavo Video Decoder", &pVideoDecoder));
    KM_CHECK_CALL(ConfigKavoVideoDecoder(pVideoDecoder, eFlags));
    *ppFilter = pVideoDecoder.Detach();
    return S_OK;
}
} // namespace DirectShowHelper
