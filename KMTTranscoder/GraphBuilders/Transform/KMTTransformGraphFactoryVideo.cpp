// Puts the picture stages behind every decoded video pin: crop, size and rate, watermark, plug-ins, subtitles.
#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"
#include "KMTTranscoder/GraphBuilders/PictureTarget.h"
#include "KMTTranscoder/GraphBuilders/SubtitleFilter.h"
#include "KMTTranscoder/GraphBuilders/Transform/PluginDmo.h"
#include "KMTTranscoder/Helper/PixelAspect.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "KMTTranscoder/ProfileSchema/PictureLimits.h"
#include "KMTTranscoder/ProfileSchema/RealtimeFormats.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "Runtime/Foundation.h"

#include <KavoFilters.h>

#include <optional>
#include <utility>

using namespace GraphBuilders;
using KMRuntimeLogger::FormatString;
using KMRuntimeLogger::Location;

namespace
{
bool IsTimeline(IKMRTTObjectInfo* pObjectInfo)
{
    // Stays 0 when there is no object info or when the call leaves it alone. The flags are
    // compared as a whole, not bit by bit.
    LONG flags = 0;
    if (pObjectInfo)
        pObjectInfo->get_SourceFlags(&flags);
    return flags == SourceFlagTimeline;
}

// The renderer of MP4 files and their family does all of it itself, and a timeline delivers finished pictures.
bool NeedsPictureStages(const CProfileWrapper& profileWrapper, IKMRTTObjectInfo* pObjectInfo)
{
    return !profileWrapper.IsKdProfile() && !IsTimeline(pObjectInfo);
}

// By which method pictures lose their fields, before anything else is done to them; none: they keep them.
std::optional<KaDeinterlaceMethod> GetDeinterlaceMethod(const CProfileWrapper& profileWrapper)
{
    constexpr LONG progressiveOrder = 1;
    constexpr KaDeinterlaceMethod usualMethod = KaDeinterlace_InterpolateAdaptive;
    const bool isMpeg1 = profileWrapper.GetMpegVersion() == MpegVersion_1;
    const bool isProgressive =
        profileWrapper.GetTargetFormat().isProgressive || profileWrapper.GetRealtimeFormat().isProgressive;
    // Pictures that may keep their fields end here. Example: MPEG-2 with field order 2 and no
    // progressive format gets no method, MPEG-1 with the same order gets the usual one, and order
    // 1 goes on to the signal type below.
    if (!isProgressive && profileWrapper.GetFieldOrder() != progressiveOrder)
        return isMpeg1 ? std::optional(usualMethod) : std::nullopt; // which has none, whatever the profile says
    CComBSTR bstrSignalType;
    // Blend is what remains if the profile's signal type doesn't name a method.
    KaDeinterlaceMethod method = KaDeinterlace_Blend;
    profileWrapper.GetSignalType(bstrSignalType, method);
    // What "Weave" leaves, an encoder without fields would have to do, after the pictures were scaled.
    return method == KaDeinterlace_Weave && (isProgressive || isMpeg1) ? usualMethod : method;
}

// The video processor's number for a value of one of the enumerations; 0 for what it doesn't know.
LONG ToCode(LONG value, std::initializer_list<LONG> codes)
{
    // The value is a position in the list: 3 in {1, 2, 4, 4, 4} gives 4, while 5 and -1 give 0. A
    // value added to an enumeration therefore needs an entry in its list, at the right place.
    return value >= 0 && static_cast<size_t>(value) < codes.size() ? codes.begin()[value] : 0;
}

KaVideoProcConfig MakeVideoProcConfig(const CProfileWrapper& profileWrapper, const PictureShape& target)
{
    // Zeroed first, because several fields are filled only under a condition and 0 has to stand
    // for "not asked for" in the others.
    KaVideoProcConfig config{};
    if (const auto method = GetDeinterlaceMethod(profileWrapper))
        config.deinterlace = ToCode(*method, {1, 2, 4, 4, 4}); // it has one that interpolates
    // Values 0 to 2 and 3 to 5 share the numbers 1 to 3, value 6 becomes 4, and anything above
    // becomes 0.
    config.resize = ToCode(profileWrapper.GetResizeMethod(), {1, 2, 3, 1, 2, 3, 4});
    // Only stretching is told apart, as 1; every other placement becomes 0.
    config.placement = profileWrapper.GetFramePlacement() == KaPlacement_Stretch;
    config.width = target.width;
    config.height = target.height;
    DWORD pixelX = 0, pixelY = 0;
    // The processor takes the shape of a pixel, not of the picture. A 720x576 picture shown at
    // 16:9 has pixels of 16*576 to 9*720, which is 64:45.
    DisplayToPixelAspect(target.width, target.height, target.aspectX, target.aspectY, &pixelX, &pixelY);
    config.pixelAspectX = static_cast<LONG>(pixelX);
    config.pixelAspectY = static_cast<LONG>(pixelY);

    // The adapter's LUID travels as two halves, so both must be set together to name the same
    // adapter.
    const LUID adapter = profileWrapper.GetAisrLuid();
    config.aisrModel = profileWrapper.GetAisrModel();
    config.aisrHardware = profileWrapper.GetAisrHwa();
    config.aisrEngine = profileWrapper.GetAisrHwaEngine();
    config.aisrLuidLow = adapter.LowPart;
    config.aisrLuidHigh = adapter.HighPart;

    const KaFramerateConversionMethod conversion = profileWrapper.GetFramerateConversion();
    // Without a duration or with conversion off, all three rate fields stay 0. The same two
    // conditions decide in InsertFramerateConvertor, so both approaches convert in the same cases.
    if (const LONGLONG duration = profileWrapper.GetAvgTimePerFrame(); duration && conversion != KaFramerate_None)
    {
        config.frameRateMethod = ToCode(conversion, {0, 1, 2});
        // DirectShow counts time in units of 100 ns, ten million to the second. A duration of
        // 400000 is then 10000000 / 400000 = 25 pictures a second.
        config.timeBase = 10'000'000;
        config.frameDuration = static_cast<LONG>(duration);
    }
    return config;
}

HRESULT PassOn(IPin* pPin, IPin** ppOutputPin)
{
    // CopyTo adds a reference, so the caller releases a passed-on pin just as it does one from a
    // new filter.
    return CComPtr<IPin>(pPin).CopyTo(ppOutputPin);
}

// A filter behind a pin, with the names that the log has for it and its settings.
struct Stage
{
    CLSID clsid;
    // Only name reaches the graph. The other three are spelled as identifiers and serve the log's
    // call texts.
    const wchar_t *id, *name, *filter, *settings;
    bool isDirect = true; // connected without filters between
};
// Gives the class ID and its spelling from one token, so the two can't drift apart. The empty wide
// literal in front makes the joined string a wide one.
#define CLASS_ID(clsid) clsid, L"" #clsid
// The stages marked false, for crop, size and video processor, let the graph put converters in
// front of them. The others must accept the previous output as it is.
constexpr Stage CropStage{CLASS_ID(KavoDigital::CLSID_KavoDigital_MediaTypeAdjustment), L"Media Type Adjustment",
                          L"pMediaTypeAdjustment", L"pKDCrop", false},
    ColorspaceStage{CLASS_ID(CLSID_KaColorspace), L"Kavo Colorspace Converter", L"pColorSpaceFlt", L"pColorSpace"},
    DeinterlaceStage{CLASS_ID(CLSID_KaDeinterlace), L"Kavo Deinterlacer", L"pDeinterlaceFlt", L"pDeinterlace"},
    ResizeStage{CLASS_ID(CLSID_KaResize), L"Kavo Resize", L"pResizerFlt", L"pResize", false},
    FramerateStage{CLASS_ID(CLSID_KaFramerate), L"FrameRate Converter", L"pFrameRateFlt", L"pFramerateConversion"},
    VideoProcStage{CLASS_ID(CLSID_KaVideoProc), L"KavoVideoProc", L"pVideoProcFilter", L"pKaVideoProc", false},
    WatermarkStage{CLASS_ID(CLSID_WatermarkFilter), L"Watermark", L"pWatermarkFlt", L"pKDWatermark"},
    SubtitleStage{CLASS_ID(CLSID_KaSubtitleFilter), L"Subtitle", L"pSubtitleFlt", L"pSubtitleFlt"};
#undef CLASS_ID

// Adds and connects the filter, sets it up through its Settings, and hands out its output. The steps log their failures
// as those of the caller.
template <class Settings, class SetUp>
HRESULT Insert(const Stage& stage, IGraphBuilder* pGraph, IPin* pPin, IPin** ppOutputPin, const SetUp& setUp,
               const Location& location = Location::current())
{
    // Builds the text only for a failure; success codes, S_FALSE included, go straight through.
    // The default argument for location is evaluated where Insert is called, so the log names the
    // stage's own method.
    const auto check = [&](HRESULT hr, const wchar_t* call, const auto&... names) {
        return SUCCEEDED(hr) ? hr : KMRuntimeLogger::CheckCall(hr, FormatString(call, names...).c_str(), location);
    };
    CComPtr<IBaseFilter> pFilter;
    CComPtr<Settings> pSettings;
    // The filter has to be in the graph before its pins can be connected there.
    KM_TRY(check(DirectShowHelper::AddFilterByCLSID(pGraph, stage.clsid, stage.name, &pFilter),
                 L"DirectShowHelper::AddFilterByCLSID(pGraph, %s, L\"%s\", &%s)", stage.id, stage.name, stage.filter));
    KM_TRY(check(
        stage.isDirect
            ? DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pPin, pFilter, MEDIATYPE_NULL)
            : DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pPin, pFilter, MEDIATYPE_NULL),
        L"DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType%s(pGraph, pPin, %s, MEDIATYPE_NULL)",
        stage.isDirect ? L"Direct" : L"", stage.filter));
    KM_TRY(check(pFilter.QueryInterface(&pSettings), L"%s.QueryInterface(&%s)", stage.filter, stage.settings));
    // Runs on a connected filter, and before its output pin is handed out, so the next filter
    // connects to what these settings produce. Its failure is returned without a log entry from
    // here; the callbacks that want one write it themselves.
    KM_TRY(setUp(pSettings));
    return check(
        DirectShowHelper::FindFirstUnconnectedPinByMajorType(pFilter, PINDIR_OUTPUT, MEDIATYPE_NULL, ppOutputPin),
        L"DirectShowHelper::FindFirstUnconnectedPinByMajorType(%s, PINDIR_OUTPUT, MEDIATYPE_NULL, ppOutputPin)",
        stage.filter);
}

// configure: sets the plug-in up through its Settings, before it is connected.
template <class Settings, class Configure>
HRESULT InsertPlugin(REFCLSID clsid, const wchar_t* name, const Configure& configure, IGraphBuilder* pGraph, IPin* pPin,
                     IPin** ppOutputPin)
{
    CComPtr<IBaseFilter> pFilter;
    CComPtr<Settings> pSettings;
    // The plug-in comes as a ready filter object from LoadPluginDmo, not from a class ID lookup by
    // the graph helper, so it is added to the graph by hand.
    KM_TRY(LoadPluginDmo(clsid, &pFilter));
    KM_TRY(pGraph->AddFilter(pFilter, name));
    KM_TRY(pFilter.QueryInterface(&pSettings));
    KM_TRY(configure(pSettings));
    // Unlike in Insert, this comes after the settings. Connecting isn't limited to a direct match,
    // so converters may come between.
    KM_TRY(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pPin, pFilter, MEDIATYPE_NULL));
    return DirectShowHelper::FindFirstUnconnectedPinByMajorType(pFilter, PINDIR_OUTPUT, MEDIATYPE_NULL, ppOutputPin);
}

// The registry's lock guards the members, which describe the source of the chain that is being built.
class CKMTTransformGraphFactoryVideo : public IKMTTransformGraphFactory
{
public:
    // Timelines only get their shape fitted, and profiles that need no picture stages are left
    // alone; both return S_FALSE. Otherwise each video pin is replaced by the end of its own
    // filter chain. Without video pins the result is S_FALSE too.
    HRESULT CreateTransformGraph(const GraphTask& task, const GraphPins& pins) override
    {
        if (IsTimeline(task.pObjectInfo))
        {
            for (CComPtr<IPin>& pPin : pins.video)
                KM_TRY(FitTimeline(task.profileWrapper, task.pGraph, pPin));
            return S_FALSE;
        }
        if (!NeedsPictureStages(task.profileWrapper, task.pObjectInfo))
            return S_FALSE;
        if (!task.pGraph)
            return E_POINTER;
        HRESULT hr = S_FALSE;
        for (CComPtr<IPin>& pPin : pins.video)
        {
            // Taking the pin out empties the slot, which then receives the chain's end through its
            // address; CComPtr expects to be empty for that. The local pointer keeps the old pin
            // alive meanwhile.
            const CComPtr<IPin> pVideoPin = std::exchange(pPin, nullptr);
            // After a failure the loop still runs on, but only to empty the remaining slots. The
            // caller then finds null from the failed pin onwards and finished chains before it.
            if (SUCCEEDED(hr))
                hr = CreateVideoFilterChain(task, pVideoPin, &pPin);
        }
        return hr;
    }
    bool CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo,
                            IKMTranscoderProfile* pProfile) override
    {
        // Asks the same question as CreateTransformGraph, so the answer is yes just for those
        // profiles whose pictures go through the stages.
        return NeedsPictureStages(CProfileWrapper(pProfile), pObjectInfo);
    }

private:
    // Its pictures have the profile's size, but the project's shape: where the target can't tell players that shape,
    // they get bars. A shape that the profile names is the encoder's business.
    static HRESULT FitTimeline(CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, CComPtr<IPin>& pPin)
    {
        LONG x = 0, y = 0;
        PictureShape shape;
        profileWrapper.GetAspectRatio(&x, &y);
        // Nothing is changed if the profile names a full ratio, or if the pin's format can't be
        // read. A ratio with only one positive half doesn't count as named.
        if ((x > 0 && y > 0) || FAILED(DirectShowHelper::GetVideoFormatProperties(pPin, shape.width, shape.height,
                                                                                  shape.aspectX, shape.aspectY)))
            return S_OK;
        const PictureShape target = GetPossibleShape(profileWrapper, shape);
        // Cross-multiplied, so unreduced ratios compare equal: 16:9 and 1920:1080 both give 17280.
        // The wide type keeps large values from overflowing. A shape of 0:0 also counts as equal
        // and leaves the pin alone.
        if (LONGLONG(target.aspectX) * shape.aspectY == LONGLONG(target.aspectY) * shape.aspectX)
            return S_OK;
        // MPEG video gets bars whatever the profile says; the others follow the profile's
        // placement.
        const KaFramePlacement placement =
            profileWrapper.IsMpegVideo() ? KaPlacement_Letterbox : profileWrapper.GetFramePlacement();
        // Empties the caller's pin before its address is passed on. If the resizer fails, the
        // caller is left with null.
        const CComPtr<IPin> pTimelinePin = std::exchange(pPin, nullptr);
        return InsertResizer(profileWrapper, target, placement, pGraph, pTimelinePin, &pPin);
    }

    HRESULT CreateVideoFilterChain(const GraphTask& task, IPin* pVideoPin, IPin** ppOutputPin)
    {
        const auto& [pOptions, pObjectInfo, wszProfileType, profileWrapper, pGraph] = task;
        if (!pOptions || !pObjectInfo || !pVideoPin)
            return E_POINTER;
        // The combined filter is the only stage that is given the model, its hardware settings and
        // the adapter, so a profile with a model has to go this way. Realtime profiles go this way
        // as well.
        if (profileWrapper.GetAisrModel() || profileWrapper.IsRealtimeProfile())
            return KM_CALL(CreateVideoFilterChainNewApproach(pOptions, profileWrapper, pGraph, pVideoPin, ppOutputPin));
        return KM_CALL(CreateVideoFilterChainOldApproach(pOptions, profileWrapper, pGraph, pVideoPin, ppOutputPin));
    }

    // One filter deinterlaces, scales and converts the rate.
    HRESULT CreateVideoFilterChainNewApproach(IKMTranscoderOptions* pOptions, CProfileWrapper& profileWrapper,
                                              IGraphBuilder* pGraph, IPin* pVideoPin, IPin** ppOutputPin)
    {
        // Evaluated here and not in AppendStages, so that log entries tell which of the two
        // approaches failed.
        return AppendStages(pOptions, profileWrapper, pGraph, pVideoPin, ppOutputPin, true, Location::current());
    }
    // A filter for each job.
    HRESULT CreateVideoFilterChainOldApproach(IKMTranscoderOptions* pOptions, CProfileWrapper& profileWrapper,
                                              IGraphBuilder* pGraph, IPin* pVideoPin, IPin** ppOutputPin)
    {
        return AppendStages(pOptions, profileWrapper, pGraph, pVideoPin, ppOutputPin, false, Location::current());
    }

    HRESULT AppendStages(IKMTranscoderOptions* pOptions, CProfileWrapper& profileWrapper, IGraphBuilder* pGraph,
                         IPin* pVideoPin, IPin** ppOutputPin, bool hasVideoProc, const Location& approach)
    {
        // pVideoOutputPin is the current end of the chain. It starts with the decoder's pin and
        // moves on after each stage.
        CComPtr<IPin> pVideoOutputPin(pVideoPin), pOutPin;
        // Fills the members that the crop and size stages read later, so it must precede them.
        // They describe the pin before cropping, and a second video pin overwrites them.
        KM_CHECK_CALL_AT(approach, DirectShowHelper::GetVideoFormatProperties(pVideoOutputPin, m_nVideoSourceWidth,
                                                                              m_nVideoSourceHeight, m_nSourceDarX,
                                                                              m_nSourceDarY));
// Runs a stage and goes on from the pin behind it.
#define STAGE(call)                                                                                                    \
    KM_TRY(call);                                                                                                      \
    pVideoOutputPin = std::exchange(pOutPin, nullptr)
        // Cropping comes first because the margins are turned into a rectangle with the source's
        // measures, which no longer fit once the pictures are scaled.
        STAGE(KMRuntimeLogger::CheckCall(
            InsertMediaTypeAdjustment(profileWrapper, pOptions, pGraph, pVideoOutputPin, &pOutPin),
            L"InsertMediaTypeAdjustment(profileWrapper,pOptions, pGraph, pVideoOutputPin, &pOutPin)", approach));
        if (hasVideoProc)
        {
            // The braces are needed: STAGE expands to two statements, and without them the else
            // would lose its if.
            STAGE(KM_CALL_AT(approach, InsertVideoProc(profileWrapper, pOptions, pGraph, pVideoOutputPin, &pOutPin)));
        }
        else
        {
            STAGE(KM_CALL_AT(approach, InsertColorSpaceConvertor(pGraph, pVideoOutputPin, &pOutPin)));
            // Fields have to go before the resizer, since scaling would mix the lines of two
            // fields beyond repair.
            STAGE(KM_CALL_AT(approach, InsertDeinterlacer(profileWrapper, pGraph, pVideoOutputPin, &pOutPin)));
            STAGE(KM_CALL_AT(approach, InsertResizer(profileWrapper, pOptions, pGraph, pVideoOutputPin, &pOutPin)));
            STAGE(KM_CALL_AT(approach, InsertFramerateConvertor(profileWrapper, pGraph, pVideoOutputPin, &pOutPin)));
        }
        // Drawn after sizing, so the watermark keeps its own size instead of being scaled along
        // with the source.
        STAGE(KM_CALL_AT(approach, InsertWatermark(profileWrapper, pOptions, pGraph, pVideoOutputPin, &pOutPin)));
        // Colour correction and denoising stand behind the watermark and so affect it too.
        STAGE(InsertColorDMO(profileWrapper, pGraph, pVideoOutputPin, &pOutPin));
        STAGE(InsertDenoiseDMO(profileWrapper, pGraph, pVideoOutputPin, &pOutPin));
        // Comes last, so that no other stage alters the text.
        STAGE(KM_CALL_AT(approach, InsertSubtitle(profileWrapper, pOptions, pGraph, pVideoOutputPin, &pOutPin)));
#undef STAGE
        // The caller's pointer is written only here. A stage that fails leaves it as it was, and
        // CreateTransformGraph relies on that for its empty slots.
        return pVideoOutputPin.CopyTo(ppOutputPin);
    }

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
        // The lambdas given to Insert may capture locals by reference, because Insert calls them
        // before it returns.
        return Insert<IKDCrop>(CropStage, pGraph, pPin, ppOutputPin, [&](IKDCrop* pKDCrop) -> HRESULT {
            // The source's display ratio goes along with the rectangle, and both are set before
            // cropping is enabled.
            KM_CHECK_CALL(pKDCrop->SetCropRectangle(&rect, m_nSourceDarX, m_nSourceDarY));
            return KM_CALL(pKDCrop->Enable());
        });
    }

    static HRESULT InsertColorSpaceConvertor(IGraphBuilder* pGraph, IPin* pPin, IPin** ppOutputPin)
    {
        // The location is taken while the lambda is made, so a failure inside SetToYV12 is logged
        // as one of this method.
        return Insert<IKaColorspace>(
            ColorspaceStage, pGraph, pPin, ppOutputPin,
            [location = Location::current()](IKaColorspace* pColorSpace) { return SetToYV12(pColorSpace, location); });
    }

    static HRESULT InsertDeinterlacer(CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, IPin* pPin,
                                      IPin** ppOutputPin)
    {
        const auto method = GetDeinterlaceMethod(profileWrapper);
        // No method means that the pictures keep their fields, so no filter is added at all.
        if (!method)
            return PassOn(pPin, ppOutputPin);
        return Insert<IKaDeinterlace>(DeinterlaceStage, pGraph, pPin, ppOutputPin,
                                      [eDeinterlaceMethod = *method](IKaDeinterlace* pDeinterlace) -> HRESULT {
                                          KM_CHECK_CALL(pDeinterlace->SetEnabled(TRUE));
                                          return KM_CALL(pDeinterlace->SetMethod(eDeinterlaceMethod));
                                      });
    }

    HRESULT InsertResizer(CProfileWrapper& profileWrapper, IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph,
                          IPin* pPin, IPin** ppOutputPin) const
    {
        // The target is worked out before a filter is added, so a failure here leaves the graph as
        // it was. This stage has no way to pass the pin on: the resizer is inserted even if the
        // size stays the same.
        PictureShape target;
        KM_TRY(GetPictureTarget(profileWrapper, pOptions, GetSource(), target));
        return InsertResizer(profileWrapper, target, profileWrapper.GetFramePlacement(), pGraph, pPin, ppOutputPin);
    }
    // Shared with FitTimeline, which brings its own target and placement and has no measured
    // source. That is why it is static and takes both as arguments.
    static HRESULT InsertResizer(const CProfileWrapper& profileWrapper, const PictureShape& target,
                                 KaFramePlacement eKAFramePlacement, IGraphBuilder* pGraph, IPin* pPin,
                                 IPin** ppOutputPin)
    {
        const auto [lTargetWidth, lTargetHeight, lTargetDarX, lTargetDarY] = target;
        const KaResizeMethod eKAResizeMethod = profileWrapper.GetResizeMethod();
        return Insert<IKaResize>(ResizeStage, pGraph, pPin, ppOutputPin, [&](IKaResize* pResize) {
            return KM_CALL(pResize->SetTarget(lTargetWidth, lTargetHeight, lTargetDarX, lTargetDarY, eKAResizeMethod,
                                              eKAFramePlacement));
        });
    }

    static HRESULT InsertFramerateConvertor(CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, IPin* pPin,
                                            IPin** ppOutputPin)
    {
        const KaFramerateConversionMethod eMethod = profileWrapper.GetFramerateConversion();
        const LONGLONG llTargetAvgFrameTime = profileWrapper.GetAvgTimePerFrame();
        // A method without a duration has no rate to convert to, and a duration without a method
        // has no way to get there, so either gap leaves the rate alone.
        if (eMethod == KaFramerate_None || !llTargetAvgFrameTime)
            return PassOn(pPin, ppOutputPin);
        return Insert<IKaFramerateConversion>(
            FramerateStage, pGraph, pPin, ppOutputPin, [&](IKaFramerateConversion* pFramerateConversion) -> HRESULT {
                KM_CHECK_CALL(pFramerateConversion->SetFrameDuration(llTargetAvgFrameTime));
                return KM_CALL(pFramerateConversion->SetMethod(eMethod));
            });
    }

    HRESULT InsertVideoProc(CProfileWrapper& profileWrapper, IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph,
                            IPin* pPin, IPin** ppOutputPin) const
    {
        return Insert<IKaVideoProc>(VideoProcStage, pGraph, pPin, ppOutputPin,
                                    [&](IKaVideoProc* pKaVideoProc) -> HRESULT {
                                        // Worked out only once the filter is connected; a failure
                                        // here comes back through Insert as that of the set-up.
                                        // Size, fields and rate go over in one structure, so there
                                        // is no partly configured state.
                                        PictureShape target;
                                        KM_TRY(GetPictureTarget(profileWrapper, pOptions, GetSource(), target));
                                        KaVideoProcConfig config = MakeVideoProcConfig(profileWrapper, target);
                                        return KM_CALL(pKaVideoProc->SetConfig(&config));
                                    });
    }

    static HRESULT InsertWatermark(CProfileWrapper&, IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph, IPin* pPin,
                                   IPin** ppOutputPin)
    {
        CComPtr<IKMTranscoderOptionWatermark> pOptionWatermark;
        VARIANT_BOOL enabled = VARIANT_FALSE;
        // A missing option leaves enabled false and passes the pin on. An option that is there but
        // can't be asked fails the chain.
        if (SUCCEEDED(GetOptionById(pOptions, KMT_OPTION_WATERMARK, &pOptionWatermark)))
            KM_TRY(pOptionWatermark->get_Enabled(&enabled));
        if (!enabled)
            return PassOn(pPin, ppOutputPin);
        return Insert<IKDWatermark>(
            WatermarkStage, pGraph, pPin, ppOutputPin, [&](IKDWatermark* pKDWatermark) -> HRESULT {
                CComPtr<IStream> pFileStream;
                LONG lPosX = 0, lPosY = 0, lWidth = 0, lHeight = 0;
                KM_CHECK_CALL(pOptionWatermark->get_Bitmap(&pFileStream));
                KM_CHECK_CALL(pOptionWatermark->get_Position(&lPosX, &lPosY, &lWidth, &lHeight));
                constexpr ULONG fromStream = 2;
                // The structure carries its own size and says by sourceKind that the picture comes
                // from the stream field. Both it and pFileStream's reference last only until this
                // lambda returns.
                KDWatermarkSettings record{.size = sizeof(record),
                                           .sourceKind = fromStream,
                                           .stream = pFileStream,
                                           .left = lPosX,
                                           .top = lPosY,
                                           .right = static_cast<LONG>(LONGLONG(lPosX) + lWidth),
                                           .bottom = static_cast<LONG>(LONGLONG(lPosY) + lHeight),
                                           .enabled = TRUE};
                KDWatermarkSettings* const settings = &record;
                return KM_CALL(pKDWatermark->PutSettings(settings));
            });
    }

    static HRESULT InsertColorDMO(CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, IPin* pPin,
                                  IPin** ppOutputPin)
    {
        LONG contrast = 0, luminance = 0, saturation = 0;
        profileWrapper.GetColorCorrection(&contrast, &luminance, &saturation);
        // Zero is neutral for all three. One other value is enough to insert the plug-in, which
        // then gets the zeros as well: contrast 10 alone sets 10, 0 and 0.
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
        LONG strength = 0;
        profileWrapper.GetDenoiseStrength(&strength);
        // Neutral is a named constant here, not a plain zero as in the colour stage. A profile
        // that gives no strength is judged by the 0 above.
        if (strength == NeutralDenoiseStrength)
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
        // Asks for IBaseFilter as the settings interface because ConfigureSubtitleFilter takes the
        // filter itself and queries the subtitle interface on its own.
        return Insert<IBaseFilter>(SubtitleStage, pGraph, pPin, ppOutputPin,
                                   [&](IBaseFilter* pFilter) { return ConfigureSubtitleFilter(pFilter, pOption); });
    }

    PictureShape GetSource() const
    {
        // The order must match PictureShape: width, height, then the two halves of the display
        // ratio. These are the measures before cropping.
        return {m_nVideoSourceWidth, m_nVideoSourceHeight, m_nSourceDarX, m_nSourceDarY};
    }

    // Valid only after AppendStages has read them from the current pin. The timeline path neither
    // sets nor uses them.
    INT m_nVideoSourceWidth = 0, m_nVideoSourceHeight = 0, m_nSourceDarX = 0, m_nSourceDarY = 0;
};
} // namespace

// Every call makes a new factory, so the measures kept in one are not shared with another.
std::unique_ptr<IKMTTransformGraphFactory> GraphBuilders::CreateTransformGraphFactoryVideo()
{
    return std::make_unique<CKMTTransformGraphFactoryVideo>();
}
