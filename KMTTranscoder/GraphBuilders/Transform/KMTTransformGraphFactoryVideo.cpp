// Puts the picture stages behind every decoded video pin: crop, size and rate, watermark, plug-ins, subtitles.
#include "KMTTranscoder/GraphBuilders/SubtitleFilter.h"
#include "KMTTranscoder/GraphBuilders/Transform/PictureTarget.h"
#include "KMTTranscoder/GraphBuilders/Transform/PluginDmo.h"
#include "KMTTranscoder/Helper/PixelAspect.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "Runtime/Foundation.h"

#include <KavoFilters.h>

#include <utility>

using namespace GraphBuilders;

namespace
{
// The renderer of MP4 files and their family does all of it itself, and a timeline delivers finished pictures.
bool NeedsPictureStages(const CProfileWrapper& profileWrapper, IKMRTTObjectInfo* pObjectInfo)
{
    LONG flags = 0;
    if (pObjectInfo)
        pObjectInfo->get_SourceFlags(&flags);
    return !profileWrapper.IsKdProfile() && flags != SourceFlagTimeline;
}

bool WantsProgressive(const CProfileWrapper& profileWrapper, KaDeinterlaceMethod& method)
{
    CComBSTR bstrSignalType;
    method = KaDeinterlace_Blend;
    profileWrapper.GetSignalType(bstrSignalType, method);
    return IsEqualString(bstrSignalType, KMTSignalType::Progressive);
}

// The video processor's number for a value of one of the enumerations; 0 for what it doesn't know.
LONG ToCode(LONG value, std::initializer_list<LONG> codes)
{
    return value >= 0 && static_cast<size_t>(value) < codes.size() ? codes.begin()[value] : 0;
}

// The video processor has one method that interpolates.
LONG GetDeinterlaceCode(const CProfileWrapper& profileWrapper)
{
    constexpr LONG progressiveOrder = 1;
    KaDeinterlaceMethod method{};
    const bool wantsProgressive = WantsProgressive(profileWrapper, method);
    // A realtime stream is marked as progressive also by its profile's extension, and then no player would remove the
    // combs that "Weave", the method of a new profile, leaves.
    if (profileWrapper.IsRealtimeProfile() && profileWrapper.GetFieldOrder() == progressiveOrder)
        return ToCode(method, {4, 2, 4, 4, 4});
    return wantsProgressive ? ToCode(method, {1, 2, 4, 4, 4}) : 0;
}

KaVideoProcConfig MakeVideoProcConfig(const CProfileWrapper& profileWrapper, const PictureShape& target)
{
    KaVideoProcConfig config{};
    config.deinterlace = GetDeinterlaceCode(profileWrapper);
    config.resize = ToCode(profileWrapper.GetResizeMethod(), {1, 2, 3, 1, 2, 3, 4});
    config.placement = profileWrapper.GetFramePlacement() == KaPlacement_Stretch;
    config.width = target.width;
    config.height = target.height;
    DWORD pixelX = 0, pixelY = 0;
    DisplayToPixelAspect(target.width, target.height, target.aspectX, target.aspectY, &pixelX, &pixelY);
    config.pixelAspectX = static_cast<LONG>(pixelX);
    config.pixelAspectY = static_cast<LONG>(pixelY);

    const LUID adapter = profileWrapper.GetAisrLuid();
    config.aisrModel = profileWrapper.GetAisrModel();
    config.aisrHardware = profileWrapper.GetAisrHwa();
    config.aisrEngine = profileWrapper.GetAisrHwaEngine();
    config.aisrLuidLow = adapter.LowPart;
    config.aisrLuidHigh = adapter.HighPart;

    const KaFramerateConversionMethod conversion = profileWrapper.GetFramerateConversion();
    if (const LONGLONG duration = profileWrapper.GetAvgTimePerFrame(); duration && conversion != KaFramerate_None)
    {
        config.frameRateMethod = ToCode(conversion, {0, 1, 2});
        config.timeBase = 10'000'000;
        config.frameDuration = static_cast<LONG>(duration);
    }
    return config;
}

HRESULT PassOn(IPin* pPin, IPin** ppOutputPin)
{
    return CComPtr<IPin>(pPin).CopyTo(ppOutputPin);
}

// configure: sets the plug-in up through its Settings, before it is connected.
template <class Settings, class Configure>
HRESULT InsertPlugin(REFCLSID clsid, const wchar_t* name, const Configure& configure, IGraphBuilder* pGraph, IPin* pPin,
                     IPin** ppOutputPin)
{
    CComPtr<IBaseFilter> pFilter;
    CComPtr<Settings> pSettings;
    KM_TRY(LoadPluginDmo(clsid, &pFilter));
    KM_TRY(pGraph->AddFilter(pFilter, name));
    KM_TRY(pFilter.QueryInterface(&pSettings));
    KM_TRY(configure(pSettings));
    KM_TRY(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pPin, pFilter, MEDIATYPE_NULL));
    return DirectShowHelper::FindFirstUnconnectedPinByMajorType(pFilter, PINDIR_OUTPUT, MEDIATYPE_NULL, ppOutputPin);
}

// The registry's lock guards the members, which describe the source of the chain that is being built.
class CKMTTransformGraphFactoryVideo : public IKMTTransformGraphFactory
{
public:
    HRESULT CreateTransformGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                 CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, PinList& videoPinList,
                                 PinList&) override
    {
        if (!NeedsPictureStages(profileWrapper, pObjectInfo))
            return S_FALSE;
        if (!pGraph)
            return E_POINTER;
        HRESULT hr = S_FALSE;
        for (CComPtr<IPin>& pPin : videoPinList)
        {
            const CComPtr<IPin> pVideoPin = std::exchange(pPin, nullptr);
            if (SUCCEEDED(hr))
                hr = CreateVideoFilterChain(pOptions, pObjectInfo, profileWrapper, pGraph, pVideoPin, &pPin);
        }
        return hr;
    }
    bool CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo,
                            IKMTranscoderProfile* pProfile) override
    {
        return NeedsPictureStages(CProfileWrapper(pProfile), pObjectInfo);
    }

private:
    HRESULT CreateVideoFilterChain(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                   CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, IPin* pVideoPin,
                                   IPin** ppOutputPin)
    {
        if (!pOptions || !pObjectInfo || !pVideoPin)
            return E_POINTER;
        if (profileWrapper.GetAisrModel() || profileWrapper.IsRealtimeProfile())
            return KM_CALL(CreateVideoFilterChainNewApproach(pOptions, profileWrapper, pGraph, pVideoPin, ppOutputPin));
        return KM_CALL(CreateVideoFilterChainOldApproach(pOptions, profileWrapper, pGraph, pVideoPin, ppOutputPin));
    }

// Runs a stage and goes on from the pin behind it.
#define STAGE(call)                                                                                                    \
    KM_TRY(call);                                                                                                      \
    pVideoOutputPin = std::exchange(pOutPin, nullptr)
    static constexpr wchar_t CropCall[] =
        L"InsertMediaTypeAdjustment(profileWrapper,pOptions, pGraph, pVideoOutputPin, &pOutPin)";

    // One filter deinterlaces, scales and converts the rate.
    HRESULT CreateVideoFilterChainNewApproach(IKMTranscoderOptions* pOptions, CProfileWrapper& profileWrapper,
                                              IGraphBuilder* pGraph, IPin* pVideoPin, IPin** ppOutputPin)
    {
        CComPtr<IPin> pVideoOutputPin(pVideoPin), pOutPin;
        KM_CHECK_CALL(DirectShowHelper::GetVideoFormatProperties(pVideoOutputPin, m_nVideoSourceWidth,
                                                                 m_nVideoSourceHeight, m_nSourceDarX, m_nSourceDarY));
        STAGE(KMRuntimeLogger::CheckCall(
            InsertMediaTypeAdjustment(profileWrapper, pOptions, pGraph, pVideoOutputPin, &pOutPin), CropCall));
        STAGE(KM_CALL(InsertVideoProc(profileWrapper, pOptions, pGraph, pVideoOutputPin, &pOutPin)));
        STAGE(KM_CALL(InsertWatermark(profileWrapper, pOptions, pGraph, pVideoOutputPin, &pOutPin)));
        STAGE(InsertColorDMO(profileWrapper, pGraph, pVideoOutputPin, &pOutPin));
        STAGE(InsertDenoiseDMO(profileWrapper, pGraph, pVideoOutputPin, &pOutPin));
        STAGE(KM_CALL(InsertSubtitle(profileWrapper, pOptions, pGraph, pVideoOutputPin, &pOutPin)));
        return pVideoOutputPin.CopyTo(ppOutputPin);
    }
    // A filter for each job.
    HRESULT CreateVideoFilterChainOldApproach(IKMTranscoderOptions* pOptions, CProfileWrapper& profileWrapper,
                                              IGraphBuilder* pGraph, IPin* pVideoPin, IPin** ppOutputPin)
    {
        CComPtr<IPin> pVideoOutputPin(pVideoPin), pOutPin;
        KM_CHECK_CALL(DirectShowHelper::GetVideoFormatProperties(pVideoOutputPin, m_nVideoSourceWidth,
                                                                 m_nVideoSourceHeight, m_nSourceDarX, m_nSourceDarY));
        STAGE(KMRuntimeLogger::CheckCall(
            InsertMediaTypeAdjustment(profileWrapper, pOptions, pGraph, pVideoOutputPin, &pOutPin), CropCall));
        STAGE(KM_CALL(InsertColorSpaceConvertor(pGraph, pVideoOutputPin, &pOutPin)));
        STAGE(KM_CALL(InsertDeinterlacer(profileWrapper, pGraph, pVideoOutputPin, &pOutPin)));
        STAGE(KM_CALL(InsertResizer(profileWrapper, pOptions, pGraph, pVideoOutputPin, &pOutPin)));
        STAGE(KM_CALL(InsertFramerateConvertor(profileWrapper, pGraph, pVideoOutputPin, &pOutPin)));
        STAGE(KM_CALL(InsertWatermark(profileWrapper, pOptions, pGraph, pVideoOutputPin, &pOutPin)));
        STAGE(InsertColorDMO(profileWrapper, pGraph, pVideoOutputPin, &pOutPin));
        STAGE(InsertDenoiseDMO(profileWrapper, pGraph, pVideoOutputPin, &pOutPin));
        STAGE(KM_CALL(InsertSubtitle(profileWrapper, pOptions, pGraph, pVideoOutputPin, &pOutPin)));
        return pVideoOutputPin.CopyTo(ppOutputPin);
    }
#undef STAGE

    // Each stage hands out the pin behind its filter, or the one that it was given when it has nothing to do.
    HRESULT InsertMediaTypeAdjustment(CProfileWrapper& profileWrapper, IKMTranscoderOptions* pOptions,
                                      IGraphBuilder* pGraph, IPin* pPin, IPin** ppOutputPin) const
    {
        CropMargins margins;
        KM_TRY(ReadCropMargins(pOptions, margins));
        if (margins.IsNone())
            return PassOn(pPin, ppOutputPin);
        const RECT rect =
            GetCropRectangle(margins, m_nVideoSourceWidth, m_nVideoSourceHeight, profileWrapper.GetFramePlacement());
        CComPtr<IBaseFilter> pMediaTypeAdjustment;
        CComPtr<IKDCrop> pKDCrop;
        KM_CHECK_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, KavoDigital::CLSID_KavoDigital_MediaTypeAdjustment,
                                                         L"Media Type Adjustment", &pMediaTypeAdjustment));
        KM_CHECK_CALL(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pPin, pMediaTypeAdjustment,
                                                                                   MEDIATYPE_NULL));
        KM_CHECK_CALL(pMediaTypeAdjustment.QueryInterface(&pKDCrop));
        KM_CHECK_CALL(pKDCrop->SetCropRectangle(&rect, m_nSourceDarX, m_nSourceDarY));
        KM_CHECK_CALL(pKDCrop->Enable());
        return KM_CALL(DirectShowHelper::FindFirstUnconnectedPinByMajorType(pMediaTypeAdjustment, PINDIR_OUTPUT,
                                                                            MEDIATYPE_NULL, ppOutputPin));
    }

    static HRESULT InsertColorSpaceConvertor(IGraphBuilder* pGraph, IPin* pPin, IPin** ppOutputPin)
    {
        CComPtr<IBaseFilter> pColorSpaceFlt;
        CComPtr<IKaColorspace> pColorSpace;
        KM_CHECK_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaColorspace, L"Kavo Colorspace Converter",
                                                         &pColorSpaceFlt));
        KM_CHECK_CALL(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pPin, pColorSpaceFlt,
                                                                                         MEDIATYPE_NULL));
        KM_CHECK_CALL(pColorSpaceFlt.QueryInterface(&pColorSpace));
        KM_CHECK_CALL(pColorSpace->ResetColorspace());
        KM_CHECK_CALL(pColorSpace->AddColorspace(KaColorspaceType_YV12));
        return KM_CALL(DirectShowHelper::FindFirstUnconnectedPinByMajorType(pColorSpaceFlt, PINDIR_OUTPUT,
                                                                            MEDIATYPE_NULL, ppOutputPin));
    }

    static HRESULT InsertDeinterlacer(CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, IPin* pPin,
                                      IPin** ppOutputPin)
    {
        CComBSTR bstrProfileType;
        KaDeinterlaceMethod eDeinterlaceMethod{};
        if (FAILED(profileWrapper.GetProfileType(&bstrProfileType)) ||
            !(WantsProgressive(profileWrapper, eDeinterlaceMethod) ||
              IsEqualString(bstrProfileType, KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC)))
            return PassOn(pPin, ppOutputPin);
        CComPtr<IBaseFilter> pDeinterlaceFlt;
        CComPtr<IKaDeinterlace> pDeinterlace;
        KM_CHECK_CALL(
            DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaDeinterlace, L"Kavo Deinterlacer", &pDeinterlaceFlt));
        KM_CHECK_CALL(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pPin, pDeinterlaceFlt,
                                                                                         MEDIATYPE_NULL));
        KM_CHECK_CALL(pDeinterlaceFlt.QueryInterface(&pDeinterlace));
        KM_CHECK_CALL(pDeinterlace->SetEnabled(TRUE));
        KM_CHECK_CALL(pDeinterlace->SetMethod(eDeinterlaceMethod));
        return KM_CALL(DirectShowHelper::FindFirstUnconnectedPinByMajorType(pDeinterlaceFlt, PINDIR_OUTPUT,
                                                                            MEDIATYPE_NULL, ppOutputPin));
    }

    HRESULT InsertResizer(CProfileWrapper& profileWrapper, IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph,
                          IPin* pPin, IPin** ppOutputPin) const
    {
        PictureShape target;
        KM_TRY(GetPictureTarget(profileWrapper, pOptions, GetSource(), target));
        const auto [lTargetWidth, lTargetHeight, lTargetDarX, lTargetDarY] = target;
        const KaResizeMethod eKAResizeMethod = profileWrapper.GetResizeMethod();
        const KaFramePlacement eKAFramePlacement = profileWrapper.GetFramePlacement();
        CComPtr<IBaseFilter> pResizerFlt;
        CComPtr<IKaResize> pResize;
        KM_CHECK_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaResize, L"Kavo Resize", &pResizerFlt));
        KM_CHECK_CALL(
            DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pPin, pResizerFlt, MEDIATYPE_NULL));
        KM_CHECK_CALL(pResizerFlt.QueryInterface(&pResize));
        KM_CHECK_CALL(pResize->SetTarget(lTargetWidth, lTargetHeight, lTargetDarX, lTargetDarY, eKAResizeMethod,
                                         eKAFramePlacement));
        return KM_CALL(DirectShowHelper::FindFirstUnconnectedPinByMajorType(pResizerFlt, PINDIR_OUTPUT, MEDIATYPE_NULL,
                                                                            ppOutputPin));
    }

    static HRESULT InsertFramerateConvertor(CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, IPin* pPin,
                                            IPin** ppOutputPin)
    {
        const KaFramerateConversionMethod eMethod = profileWrapper.GetFramerateConversion();
        const LONGLONG llTargetAvgFrameTime = profileWrapper.GetAvgTimePerFrame();
        if (eMethod == KaFramerate_None || !llTargetAvgFrameTime)
            return PassOn(pPin, ppOutputPin);
        CComPtr<IBaseFilter> pFrameRateFlt;
        CComPtr<IKaFramerateConversion> pFramerateConversion;
        KM_CHECK_CALL(
            DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaFramerate, L"FrameRate Converter", &pFrameRateFlt));
        KM_CHECK_CALL(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pPin, pFrameRateFlt,
                                                                                         MEDIATYPE_NULL));
        KM_CHECK_CALL(pFrameRateFlt.QueryInterface(&pFramerateConversion));
        KM_CHECK_CALL(pFramerateConversion->SetFrameDuration(llTargetAvgFrameTime));
        KM_CHECK_CALL(pFramerateConversion->SetMethod(eMethod));
        return KM_CALL(DirectShowHelper::FindFirstUnconnectedPinByMajorType(pFrameRateFlt, PINDIR_OUTPUT,
                                                                            MEDIATYPE_NULL, ppOutputPin));
    }

    HRESULT InsertVideoProc(CProfileWrapper& profileWrapper, IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph,
                            IPin* pPin, IPin** ppOutputPin) const
    {
        CComPtr<IBaseFilter> pVideoProcFilter;
        CComPtr<IKaVideoProc> pKaVideoProc;
        PictureShape target;
        KM_CHECK_CALL(
            DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaVideoProc, L"KavoVideoProc", &pVideoProcFilter));
        KM_CHECK_CALL(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pPin, pVideoProcFilter,
                                                                                   MEDIATYPE_NULL));
        KM_TRY(GetPictureTarget(profileWrapper, pOptions, GetSource(), target));
        KaVideoProcConfig config = MakeVideoProcConfig(profileWrapper, target);
        KM_CHECK_CALL(pVideoProcFilter.QueryInterface(&pKaVideoProc));
        KM_CHECK_CALL(pKaVideoProc->SetConfig(&config));
        return KM_CALL(DirectShowHelper::FindFirstUnconnectedPinByMajorType(pVideoProcFilter, PINDIR_OUTPUT,
                                                                            MEDIATYPE_NULL, ppOutputPin));
    }

    static HRESULT InsertWatermark(CProfileWrapper&, IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph, IPin* pPin,
                                   IPin** ppOutputPin)
    {
        CComPtr<IKMTranscoderOptionWatermark> pOptionWatermark;
        VARIANT_BOOL enabled = VARIANT_FALSE;
        if (SUCCEEDED(GetOptionById(pOptions, KMT_OPTION_WATERMARK, &pOptionWatermark)))
            KM_TRY(pOptionWatermark->get_Enabled(&enabled));
        if (!enabled)
            return PassOn(pPin, ppOutputPin);
        CComPtr<IBaseFilter> pWatermarkFlt;
        CComPtr<IKDWatermark> pKDWatermark;
        CComPtr<IStream> pFileStream;
        LONG lPosX = 0, lPosY = 0, lWidth = 0, lHeight = 0;
        KM_CHECK_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_WatermarkFilter, L"Watermark", &pWatermarkFlt));
        KM_CHECK_CALL(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pPin, pWatermarkFlt,
                                                                                         MEDIATYPE_NULL));
        KM_CHECK_CALL(pWatermarkFlt.QueryInterface(&pKDWatermark));
        KM_CHECK_CALL(pOptionWatermark->get_Bitmap(&pFileStream));
        KM_CHECK_CALL(pOptionWatermark->get_Position(&lPosX, &lPosY, &lWidth, &lHeight));
        constexpr ULONG fromStream = 2;
        KDWatermarkSettings record{.size = sizeof(record),
                                   .sourceKind = fromStream,
                                   .stream = pFileStream,
                                   .left = lPosX,
                                   .top = lPosY,
                                   .right = static_cast<LONG>(LONGLONG(lPosX) + lWidth),
                                   .bottom = static_cast<LONG>(LONGLONG(lPosY) + lHeight),
                                   .enabled = TRUE};
        KDWatermarkSettings* const settings = &record;
        KM_CHECK_CALL(pKDWatermark->PutSettings(settings));
        return KM_CALL(DirectShowHelper::FindFirstUnconnectedPinByMajorType(pWatermarkFlt, PINDIR_OUTPUT,
                                                                            MEDIATYPE_NULL, ppOutputPin));
    }

    static HRESULT InsertColorDMO(CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, IPin* pPin,
                                  IPin** ppOutputPin)
    {
        LONG contrast = 0, luminance = 0, saturation = 0;
        profileWrapper.GetColorCorrection(&contrast, &luminance, &saturation);
        if (!contrast && !luminance && !saturation)
            return PassOn(pPin, ppOutputPin);
        const auto configure = [&](IKDColorDMO* pColor) -> HRESULT {
            KM_TRY(pColor->SetContrast(contrast));
            KM_TRY(pColor->SetLuminance(luminance));
            return pColor->SetSaturation(saturation);
        };
        return InsertPlugin<IKDColorDMO>(CLSID_KDColorDMO, L"ColorDMO", configure, pGraph, pPin, ppOutputPin);
    }

    static HRESULT InsertDenoiseDMO(CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, IPin* pPin,
                                    IPin** ppOutputPin)
    {
        constexpr LONG neutralStrength = 50;
        LONG strength = 0;
        profileWrapper.GetDenoiseStrength(&strength);
        if (strength == neutralStrength)
            return PassOn(pPin, ppOutputPin);
        const auto configure = [&](IKDDenoiseDMO* pDenoise) { return pDenoise->SetStrength(strength); };
        return InsertPlugin<IKDDenoiseDMO>(CLSID_KDDenoiseDMO, L"DenoiseDMO", configure, pGraph, pPin, ppOutputPin);
    }

    static HRESULT InsertSubtitle(CProfileWrapper&, IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph, IPin* pPin,
                                  IPin** ppOutputPin)
    {
        CComPtr<IKMTranscoderOptionSubtitle> pOption;
        KM_TRY(GetEnabledSubtitleOption(pOptions, &pOption));
        if (!pOption)
            return PassOn(pPin, ppOutputPin);
        CComPtr<IBaseFilter> pSubtitleFlt;
        KM_CHECK_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaSubtitleFilter, L"Subtitle", &pSubtitleFlt));
        KM_CHECK_CALL(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pPin, pSubtitleFlt,
                                                                                         MEDIATYPE_NULL));
        KM_TRY(ConfigureSubtitleFilter(pSubtitleFlt, pOption));
        return KM_CALL(DirectShowHelper::FindFirstUnconnectedPinByMajorType(pSubtitleFlt, PINDIR_OUTPUT, MEDIATYPE_NULL,
                                                                            ppOutputPin));
    }

    PictureShape GetSource() const
    {
        return {m_nVideoSourceWidth, m_nVideoSourceHeight, m_nSourceDarX, m_nSourceDarY};
    }

    INT m_nVideoSourceWidth = 0, m_nVideoSourceHeight = 0, m_nSourceDarX = 0, m_nSourceDarY = 0;
};
} // namespace

std::unique_ptr<IKMTTransformGraphFactory> GraphBuilders::CreateTransformGraphFactoryVideo()
{
    return std::make_unique<CKMTTransformGraphFactoryVideo>();
}
