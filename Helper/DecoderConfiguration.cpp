// The flags as the decoders' own settings.
#include "Helper/Decoding.h"

#include "Runtime/KMRuntimeLogger.h"

#include <KavoFilters.h>

namespace DirectShowHelper
{
namespace
{
constexpr GUID PropertyDXVA = "{0AFC39C6-2A3B-4099-AEDB-E7C26B4D5D6B}"_guid;
constexpr GUID PropertySecondValue = "{B0DF9346-2F13-454B-8177-868BA120A3D2}"_guid;
constexpr GUID CODECAPI_AVDecVideoAcceleration_MPEG2 = "{F7DB8A2E-4F48-4EE8-AE31-8B6EBE558AE2}"_guid;
constexpr GUID CODECAPI_AVDecVideoAcceleration_H264 = "{F7DB8A2F-4F48-4EE8-AE31-8B6EBE558AE2}"_guid;
constexpr GUID CODECAPI_AVDecVideoAcceleration_VC1 = "{F7DB8A30-4F48-4EE8-AE31-8B6EBE558AE2}"_guid;

HRESULT SetCodecValue(ICodecAPI* pCodecAPI, const GUID& property, bool on)
{
    CComVariant value(static_cast<LONG>(on));
    return pCodecAPI ? pCodecAPI->SetValue(&property, &value) : E_NOINTERFACE;
}
} // namespace

HRESULT ConfigKavoAudioDecoder(IBaseFilter* pFilter, KavoDecoderFlags eFlags)
{
    KM_CHECK_POINTER(pFilter);
    CComPtr<IFallbackHandling> pFallbackHandling;
    KM_CHECK_CALL(pFilter->QueryInterface(&pFallbackHandling));
    return KMRuntimeLogger::CheckCall(
        pFallbackHandling->SetAbortOnMissingFallback(eFlags & EKAD_ForceAbortOnMissingDecoderFallback ? TRUE : FALSE),
        L"pFallbackHandling->SetAbortOnMissingFallback(ISFLAGSET(eFlags, EKAD_ForceAbortOnMissingDecoderFallback) ? "
        L"TRUE : FALSE)");
}

HRESULT ConfigKavoVideoDecoder(IBaseFilter* pFilter, KavoDecoderFlags eFlags)
{
    KM_CHECK_POINTER(pFilter);
    const CComQIPtr<ICodecAPI> pCodecAPI(pFilter);
    const CComQIPtr<IVideoDecoderDXVA> pDXVA(pFilter);
    const bool useDXVA = eFlags & EKVD_UseDXVA;
    if (SUCCEEDED(SetCodecValue(pCodecAPI, PropertyDXVA, useDXVA)) || (pDXVA && SUCCEEDED(pDXVA->SetEnabled(useDXVA))))
        SetCodecValue(pCodecAPI, PropertySecondValue, eFlags & EKVD_SecondCodecValue);
    else
        KM_LOG(Warning, L"Cannot configure DXVA on the Kavo Video Decoder");

    const CComQIPtr<ISubpictureDisplay> pSubpictures(pFilter);
    if (!pSubpictures ||
        FAILED(eFlags & EKVD_SubpictureDisplay ? pSubpictures->SecondMode() : pSubpictures->FirstMode()))
        KM_LOG(Warning, L"Cannot configure subpicture display on the Kavo Video Decoder");
    return S_OK;
}

HRESULT ConfigKavoVideoDecoderHD(IBaseFilter* pFilter, KavoDecoderFlags eFlags)
{
    KM_CHECK_POINTER(pFilter);
    if (const CComQIPtr<IVideoDecoderDXVA> pDXVA(pFilter); pDXVA)
        pDXVA->SetEnabled(eFlags & EKVD_UseDXVA);
    else
        KM_LOG(Warning, L"Cannot configure DXVA on KaVideoHD");
    return S_OK;
}

HRESULT ConfigSystemVideoDecoder(IBaseFilter* pFilter, KavoDecoderFlags eFlags)
{
    KM_CHECK_POINTER(pFilter);
    CComPtr<ICodecAPI> pCodecAPI;
    if (FAILED(KM_CALL(pFilter->QueryInterface(&pCodecAPI))))
        return S_OK;
    CComVariant var(static_cast<ULONG>(eFlags & EKVD_UseDXVA));
    KM_EXPRESSION(pCodecAPI->SetValue(&CODECAPI_AVDecVideoAcceleration_MPEG2, &var));
    KM_EXPRESSION(pCodecAPI->SetValue(&CODECAPI_AVDecVideoAcceleration_VC1, &var));
    KM_EXPRESSION(pCodecAPI->SetValue(&CODECAPI_AVDecVideoAcceleration_H264, &var));
    return S_OK;
}
} // namespace DirectShowHelper
