// The encoder part of MP4 files and their family. One filter scales, encodes, multiplexes and writes; what it is to do
// stands in an encoder profile, which is filled here.
#include "KMTTranscoder/GraphBuilders/EncoderSetup/KDApplyProfile.h"
#include "KMTTranscoder/GraphBuilders/GraphFactories.h"
#include "KMTTranscoder/GraphBuilders/PictureTarget.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KDParameters.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KDProfiles.h"
#include "KMTTranscoder/Helper/PixelAspect.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "KMTTranscoder/ProfileSchema/PictureLimits.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMCFPropertyAccessor.h"
#include "Runtime/KMRuntimeLogger.h"
#include "Runtime/ObjectMediaType.h"

#include <KavoServices.h>

#include <algorithm>
#include <cfloat>
#include <cmath>

using namespace DirectShowHelper;

namespace
{
// Stands in when the profile's type is GUID_NULL. CreateEncoderGraph keeps the substituted value,
// so the later question about subpictures is also answered for MP4.
constexpr GUID DefaultProfileId = KMTContainer::Mp4;
// Serves twice in LoadKavoDigitalPlugins: as the group under which the plug-in proxy is bound to
// the profile's parameters, and as the start of the group names for the plug-in settings. Both
// uses need the same text, or the settings would land outside the proxy's group.
constexpr char KD_PLUGIN_GROUP[] = "video.plugingraph.0";

// Frees what IKDPluginList::Get hands out. The strings and the block hang on the structure, so
// they have to go before the structure itself. No null check is needed, because unique_ptr does
// not call its deleter for a null pointer, and SysFreeString and CoTaskMemFree both accept null.
struct PluginInfoDeleter
{
    void operator()(KDPluginInfo* pInfo) const
    {
        SysFreeString(pInfo->name);
        for (const BSTR text : pInfo->texts)
            SysFreeString(text);
        CoTaskMemFree(pInfo->block);
        CoTaskMemFree(pInfo);
    }
};

// A chapter that has passed the range check in CollectChapters. The name is a CComBSTR and so a
// copy of its own, which outlives the string the option returned.
struct Chapter
{
    CComBSTR name;
    LONGLONG start; // 100 ns from the start of the item's range
};

// Has no fields: whatever a run needs comes in through the task and the pins, and the helpers are
// static. One IKDProfile is carried through CreateEncoderGraph, the helpers write into it one
// after the other, and the renderer filter gets it when it is filled.
class CKMTEncoderGraphFactoryKavoDigital : public IKMTEncoderGraphFactory
{
public:
    // The profile type alone decides here. Null pointers in the task are found later, in
    // CreateEncoderGraph.
    bool CanCreateEncoderGraph(const GraphTask& task) override
    {
        return IsEqualString(task.wszProfileType, KMT_PROFILETYPE_KAVODIGITAL_GENERIC);
    }
    HRESULT CreateEncoderGraph(const GraphTask& task, const GraphPins& pins, IBaseFilter** ppSinkFilter) override;
    // Beyond the profile type this asks for an object and a profile, so ValidateProfile can use
    // both pointers without further checks once this has returned true.
    bool CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType,
                            IKMTranscoderProfile* pProfile) override
    {
        return pObjectInfo && pProfile && IsEqualString(wszProfileType, KMT_PROFILETYPE_KAVODIGITAL_GENERIC);
    }
    HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) override;

private:
    static HRESULT ApplyHWA(const CProfileWrapper& profileWrapper, IKMTranscoderOptions* pOptions,
                            IKDProfile* pKDProfile);
    static HRESULT ApplyCrop(const CProfileWrapper& profileWrapper, IKMTranscoderOptions* pOptions, IPin* pVideoPin,
                             IKDProfile* pKDProfile);
    static CComPtr<IPin> AdjustMediaType(IGraphBuilder* pGraph, IKMRTTObjectInfo* pObjectInfo, IPin* pPin);
    static HRESULT Connect(IGraphBuilder* pGraph, IPin* pPin, IBaseFilter* pKDRendererFilter);
    static HRESULT ConnectSubpictures(IGraphBuilder* pGraph, bool takesAll, IBaseFilter* pKDRendererFilter,
                                      PinList& subpicturePinList);
    static HRESULT SetChapters(IKMTranscoderOptions* pOptions, IKDProfile* pKDProfile);
    static HRESULT CollectChapters(IKMTranscoderOptions* pOptions, std::vector<Chapter>& chapters);
    static HRESULT LoadKavoDigitalPlugins(const CProfileWrapper& profileWrapper, IKDProfile* pKDProfile);
    static bool GetSourceDisplayAspectRatio(IKMRTTObjectInfo* pObjectInfo, LONG* x, LONG* y, bool* pbDiffers);
    // True for containers that accept every kind of subpicture. For the others ConnectSubpictures
    // lets through subtitle pins alone.
    static bool IsSubpictureProfile(REFGUID id) { return FindTargetContainer(id).takesAllSubpictures; }
};

HRESULT CKMTEncoderGraphFactoryKavoDigital::ValidateProfile(IKMTranscoderOptions* pOptions,
                                                            IKMRTTObjectInfo* pObjectInfo,
                                                            const wchar_t* wszProfileType,
                                                            IKMTranscoderProfile* pProfile)
{
    // A profile of another kind, or a null object or profile, gives S_OK and not an error: this
    // factory has no objection to what it does not handle.
    if (!CanValidateProfile(pOptions, pObjectInfo, wszProfileType, pProfile))
        return S_OK;
    CComBSTR bstrMediaType;
    CObjectMediaType mediaType;
    const HRESULT hr = pObjectInfo->get_MediaType(&bstrMediaType);
    mediaType.Deserialize(bstrMediaType);
    // A failure to read the media type comes before any verdict on the profile. Otherwise the
    // source decides which kind of profile is checked: sound gives AudioOnly, video gives
    // AudioVideo, and anything else, such as a still picture, gives None.
    return FAILED(hr) ? hr
                      : ValidateEncoderProfile(pProfile,
                                               mediaType.IsAudio()   ? ProfileHelperKind_AudioOnly
                                               : mediaType.IsVideo() ? ProfileHelperKind_AudioVideo
                                                                     : ProfileHelperKind_None,
                                               pOptions);
}

HRESULT CKMTEncoderGraphFactoryKavoDigital::CreateEncoderGraph(const GraphTask& task, const GraphPins& pins,
                                                               IBaseFilter** ppSinkFilter)
{
    const auto& [pOptions, pObjectInfo, wszProfileType, profileWrapper, pGraph] = task;
    const auto& [videoPinList, audioPinList, subpicturePinList] = pins;
    KM_LOG(Info, L"CreateEncoderGraph");
    HRESULT hr = S_OK;
    // Takes the address of hr, so hr must be declared before it and must hold the final result
    // when the function ends. That is why the work below sits in a lambda: an early return from
    // any of its checks still lands in hr.
    KM_HRESULT_SCOPE(&hr);
    // Cleared before the first check, so the caller finds null after any failure. The real value
    // is written by the last step of the lambda.
    if (ppSinkFilter)
        *ppSinkFilter = nullptr;

    hr = [&]() -> HRESULT {
        KM_CHECK_POINTER(pOptions);
        KM_CHECK_POINTER(pObjectInfo);
        KM_CHECK_POINTER(pGraph);
        KM_CHECK_RETVAL(ppSinkFilter);
        KM_CHECK_CONDITION(::IsEqualString(wszProfileType, KMT_PROFILETYPE_KAVODIGITAL_GENERIC), E_INVALIDARG);

        // The type is kept in a variable of its own because it is needed twice: to create the
        // profile here and to choose the subpictures at the end.
        GUID guidProfile = profileWrapper.GetKdProfileType();
        if (guidProfile == GUID_NULL)
            guidProfile = DefaultProfileId;
        CComPtr<IKDProfile> pKDProfile;
        KM_CHECK_CALL(KDHelper::GetKDProfiles().CreateProfile(guidProfile, &pKDProfile));
        // Lays the ground on which the following steps build. It is told how many video and audio
        // pins there are, since the profile is filled before anything is connected.
        KM_CHECK_CALL(
            KDHelper::ApplyProfile(profileWrapper, pOptions, pKDProfile, videoPinList.size(), audioPinList.size()));
        KM_TRY(ApplyHWA(profileWrapper, pOptions, pKDProfile));
        // The crop needs the size of the picture, which is read from the first video pin. Without
        // video there is nothing to crop, and the option is not even looked up.
        if (!videoPinList.empty())
            KM_TRY(ApplyCrop(profileWrapper, pOptions, videoPinList.front(), pKDProfile));
        KM_CHECK_CALL(LoadKavoDigitalPlugins(profileWrapper, pKDProfile));

        CComPtr<IBaseFilter> pKDRendererFilter;
        CComPtr<IKDProfileExchange> pKDProfileExchange;
        CComPtr<KavoDigital::IKDRenderer> pKDRenderer;
        KM_CHECK_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, KavoDigital::CLSID_KavoDigital_Renderer,
                                                         L"Kavo Digital Renderer", &pKDRendererFilter));
        // Has to come before SetProfile. From that call on nothing more is written to pKDProfile
        // in this method, so the renderer receives it complete with hardware settings, crop,
        // plug-ins and chapters.
        KM_CHECK_CALL(SetChapters(pOptions, pKDProfile));
        KM_CHECK_CALL(pKDRendererFilter.QueryInterface(&pKDProfileExchange));
        KM_CHECK_CALL(pKDProfileExchange->SetProfile(pKDProfile));
        KM_CHECK_CALL(pKDRendererFilter.QueryInterface(&pKDRenderer));
        KM_CHECK_CALL(pKDRenderer->SetPreview(FALSE));
        LONG flags = 0;
        KM_TRY(pObjectInfo->get_SourceFlags(&flags));
        // For sources from DVD or Blu-ray the renderer's synchronisation is switched off; other
        // sources keep the renderer's own setting. This happens before the first pin is connected.
        if (flags & (SourceFlagDvd | SourceFlagBluRay))
            KM_TRY(KMRuntimeLogger::CheckCall(pKDRenderer->SetSync(KavoDigital::SyncMode_Off),
                                              L"pKDRenderer->SetSync(KavoDigital::IKDRenderer::SyncMode_Off)"));

        // Pins are connected kind by kind: video, then audio, then subpictures. Video alone takes
        // the way through AdjustMediaType, which returns either the same pin or the output of a
        // filter put behind it.
        for (const CComPtr<IPin>& pPin : videoPinList)
            KM_TRY(Connect(pGraph, AdjustMediaType(pGraph, pObjectInfo, pPin), pKDRendererFilter));
        for (const CComPtr<IPin>& pPin : audioPinList)
            KM_TRY(Connect(pGraph, pPin, pKDRendererFilter));
        // Goes by guidProfile and not by the type in the profile wrapper, so a profile without a
        // type is treated like the MP4 it has become.
        KM_TRY(ConnectSubpictures(pGraph, IsSubpictureProfile(guidProfile), pKDRendererFilter, subpicturePinList));

        KM_CHECK_CALL(pKDRenderer->SetPreview(FALSE));
        // The renderer is also the sink, as it writes the file. QueryInterface adds the reference
        // that the caller then owns.
        KM_CHECK_CALL(pKDRendererFilter.QueryInterface(ppSinkFilter));
        return S_OK;
    }();
    return hr;
}

// Hardware encoding is optional. Without an old profile in the wrapper, or without the option, the
// result is S_OK and pKDProfile stays as ApplyProfile left it. Otherwise the option's key and
// value go into the profile as they are, with no check of their content here.
HRESULT CKMTEncoderGraphFactoryKavoDigital::ApplyHWA(const CProfileWrapper& profileWrapper,
                                                     IKMTranscoderOptions* pOptions, IKDProfile* pKDProfile)
{
    CComPtr<IKMTranscoderOptionKavoDigitalHWA> pOptionHWA;
    if (!profileWrapper.GetOldProfile() || FAILED(GetOptionById(pOptions, KMT_OPTION_KAVODIGITAL_HWA, &pOptionHWA)))
        return S_OK;
    CComBSTR bstrKey, bstrValue;
    KM_CHECK_CALL(pOptionHWA->GetUsingHWA(&bstrKey, &bstrValue));
    KM_CHECK_CALL(KDHelper::SetHWA(pKDProfile, bstrKey, bstrValue));
    return S_OK;
}

// The option has margins, the encoder takes edges.
HRESULT CKMTEncoderGraphFactoryKavoDigital::ApplyCrop(const CProfileWrapper& profileWrapper,
                                                      IKMTranscoderOptions* pOptions, IPin* pVideoPin,
                                                      IKDProfile* pKDProfile)
{
    CComPtr<IKMTranscoderOptionCrop> pOptionCrop;
    LONG lCropTop = 0, lCropLeft = 0, lCropBottom = 0, lCropRight = 0, lVideoWidth = 0, lVideoHeight = 0;
    // Unlike the options for hardware and chapters, this one is expected to exist; if it cannot be
    // fetched, the graph is not built.
    KM_CHECK_CALL(GetOptionById(pOptions, KMT_OPTION_CROP, &pOptionCrop));
    KM_CHECK_CALL(pOptionCrop->GetCropRect(&lCropTop, &lCropLeft, &lCropBottom, &lCropRight));
    // With four zero margins no rectangle is set at all, and the pin need not tell its picture
    // size.
    if (!lCropTop && !lCropLeft && !lCropBottom && !lCropRight)
        return S_OK;
    KM_CHECK_CALL(DirectShowHelper::GetVideoDimension(pVideoPin, lVideoWidth, lVideoHeight));
    // Must be tested while the two values are still margins. A negative right or bottom margin
    // would put the edge beyond the picture's width or height.
    if (lCropRight < 0 || lCropBottom < 0)
        return E_INVALIDARG; // edges outside the picture
    // The margins go in as top, left, bottom, right. The frame placement of the profile has a say
    // in the result, so the edges cannot simply be taken as size minus margin.
    const RECT edges = GraphBuilders::GetCropRectangle({lCropTop, lCropLeft, lCropBottom, lCropRight}, lVideoWidth,
                                                       lVideoHeight, profileWrapper.GetFramePlacement());
    // From here on these two variables hold edges, counted from the left and the top, and no
    // longer margins. The top and left values are passed on as the option gave them.
    lCropRight = edges.right;
    lCropBottom = edges.bottom;
    KM_CHECK_CALL(
        KDHelper::SetCroppingRectangle(profileWrapper, pKDProfile, lCropTop, lCropLeft, lCropRight, lCropBottom));
    return S_OK;
}

// Pictures with other than square pixels pass a filter that tells their aspect; without it they go as they are.
CComPtr<IPin> CKMTEncoderGraphFactoryKavoDigital::AdjustMediaType(IGraphBuilder* pGraph, IKMRTTObjectInfo* pObjectInfo,
                                                                  IPin* pPin)
{
    // These stay unused unless GetSourceDisplayAspectRatio returns true; it fills in the numbers
    // and the flag together.
    LONG x = 0, y = 0;
    bool differs = false;
    CComPtr<IBaseFilter> pMediaTypeAdjustment;
    CComPtr<IPin> pOutPin;
    // The order of the conditions matters: the filter is added to the graph only after the aspect
    // is known and found to differ from that of the stored picture. A source with square pixels
    // therefore gets no additional filter.
    if (!GetSourceDisplayAspectRatio(pObjectInfo, &x, &y, &differs) || !differs ||
        FAILED(KM_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, KavoDigital::CLSID_KavoDigital_MediaTypeAdjustment,
                                                          L"Media Type Adjustment", &pMediaTypeAdjustment))))
        return pPin;
    // No rectangle is given, just the two numbers of the aspect, so nothing is cut off. They are
    // set before the filter is connected on either side.
    if (const CComQIPtr<IKDCrop> pCrop(pMediaTypeAdjustment); pCrop)
        pCrop->SetCropRectangle(nullptr, x, y);
    if (SUCCEEDED(KM_CALL(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(
            pGraph, pPin, pMediaTypeAdjustment, MEDIATYPE_NULL))) &&
        SUCCEEDED(KM_CALL(DirectShowHelper::FindFirstUnconnectedPinByMajorType(pMediaTypeAdjustment, PINDIR_OUTPUT,
                                                                               MEDIATYPE_NULL, &pOutPin))))
        return pOutPin;
    return pPin;
}

// One rule for all kinds of pins: the next free input of the renderer is taken. The order of the
// calls in CreateEncoderGraph thus decides which input a pin meets first.
HRESULT CKMTEncoderGraphFactoryKavoDigital::Connect(IGraphBuilder* pGraph, IPin* pPin, IBaseFilter* pKDRendererFilter)
{
    KM_CHECK_CALL(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pPin, pKDRendererFilter,
                                                                                     MEDIATYPE_NULL));
    return S_OK;
}

// The list keeps those that were connected.
HRESULT CKMTEncoderGraphFactoryKavoDigital::ConnectSubpictures(IGraphBuilder* pGraph, bool takesAll,
                                                               IBaseFilter* pKDRendererFilter,
                                                               PinList& subpicturePinList)
{
    // std::exchange empties the caller's list and loops over the old content, so the list can be
    // filled again inside the loop without disturbing it. If a connection fails midway, the list
    // holds the pins connected up to then.
    for (const CComPtr<IPin>& pPin : std::exchange(subpicturePinList, {}))
    {
        VARIANT_BOOL isSubtitle = VARIANT_FALSE;
        // A pin whose kind cannot be determined counts as no subtitle and is left out without an
        // error. If the container takes everything, the question is not asked.
        if (!takesAll && (FAILED(IsSubtitlePin(pPin, &isSubtitle)) || !isSubtitle))
            continue;
        KM_TRY(Connect(pGraph, pPin, pKDRendererFilter));
        subpicturePinList.push_back(pPin);
    }
    return S_OK;
}

// Works out the shape in which the picture is to be shown, as a reduced ratio, and whether the
// stored size has another shape. On false the output values are left untouched, so the caller must
// look at the result first.
bool CKMTEncoderGraphFactoryKavoDigital::GetSourceDisplayAspectRatio(IKMRTTObjectInfo* pObjectInfo, LONG* x, LONG* y,
                                                                     bool* pbDiffers)
{
    CComPtr<IKMDSObjectMetaData> pMetaData;
    CComPtr<IKMCFPropertyHolder> pStream;
    // Only stream 0 is asked. Missing metadata is no error for the caller, it merely means that no
    // aspect is known.
    if (FAILED(pObjectInfo->get_ObjectMetaData(&pMetaData)) || !pMetaData ||
        FAILED(pMetaData->GetStreamMetaData(0, &pStream)))
        return false;
    const CKMCFPropertyAccessor properties(pStream);
    const double aspect = properties.GetDouble(L"KMDS.MetaData.AspectRatio");
    const auto [width, height] = properties.GetDimension(L"KMDS.MetaData.Resolution");
    // Width of the picture with square pixels at the same height, rounded up. For 720 by 576 shown
    // at 16:9 this is 576 * 16 / 9 = 1024. The stored shape is 720 / 576 = 1.25 against about
    // 1.78, so it counts as different.
    const double displayWidth = std::ceil(height * aspect);
    // Guards the division by height and the cast to LONG that follow. The condition on
    // displayWidth is written as a negation so that NaN, for which every comparison is false, is
    // turned away as well.
    if (height <= 0 || !(displayWidth > 0 && displayWidth <= INT32_MAX))
        return false;
    *pbDiffers = std::abs(static_cast<double>(width) / height - aspect) > FLT_EPSILON;
    *x = static_cast<LONG>(displayWidth);
    *y = height;
    // Turns 1024 and 576 from the example into 16 and 9.
    ReduceRatio(*x, *y);
    return true;
}

// ---------------------------------------------------------------------------------------------------------- chapters
HRESULT CKMTEncoderGraphFactoryKavoDigital::CollectChapters(IKMTranscoderOptions* pOptions,
                                                            std::vector<Chapter>& chapters)
{
    CComPtr<IKMTranscoderOptionChapters> pOptionChapters;
    // No chapter option means no chapters, which is a normal case; the list stays empty and
    // SetChapters then does nothing.
    if (FAILED(GetOptionById(pOptions, KMT_OPTION_CHAPTERS, &pOptionChapters)))
        return S_OK;
    LONG count = 0;
    KM_TRY(pOptionChapters->GetChapterCount(&count));
    // A negative rangeEnd means that the range is open and runs to the end of the item.
    const auto [rangeStart, rangeEnd] = GetItemRange(pOptions);
    for (LONG i = 0; i < count; ++i)
    {
        CComBSTR name, language;
        LONGLONG start = 0, end = 0;
        // Language and end have to be fetched along with the rest, but are not used: a chapter is
        // passed on by name and start.
        KM_TRY(pOptionChapters->GetChapter(i, &name, &language, &start, &end));
        // The start of the range belongs to it, the end does not. With a range from 600000000 to
        // 1200000000, which is 60 to 120 s, a chapter at 900000000 is kept and moved to 300000000,
        // while one at 1200000000 is dropped. A chapter that begins before the range is dropped
        // too, even if it reaches into it.
        if (rangeStart <= start && (rangeEnd < 0 || start < rangeEnd))
            chapters.push_back({name, start - rangeStart});
    }
    return S_OK;
}

// The encoder's own component turns the chapters into parameters; all of them go into the profile.
HRESULT CKMTEncoderGraphFactoryKavoDigital::SetChapters(IKMTranscoderOptions* pOptions, IKDProfile* pKDProfile)
{
    std::vector<Chapter> chapters;
    KM_TRY(CollectChapters(pOptions, chapters));
    // Leaves before any component is created, so an item without chapters does not need the
    // chapter component at all.
    if (chapters.empty())
        return S_OK;
    CComPtr<IObjectParamSet> pProfileObject, pChapterObject;
    CComPtr<IParamSet> pProfileParams, pChapterParams;
    CComPtr<IKDChapterList> pChapterList;
    KM_TRY(pKDProfile->QueryInterface(&pProfileObject));
    KM_TRY(pProfileObject->GetParamSet(&pProfileParams));
    KM_TRY(pChapterList.CoCreateInstance(KavoDigital::CLSID_KavoDigital_Chapters));
    KM_TRY(pChapterList.QueryInterface(&pChapterObject));
    KM_TRY(pChapterParams.CoCreateInstance(KavoDigital::CLSID_KavoDigital_ParamSet));
    // The chapter component gets an empty parameter set of its own first. Its entries can then be
    // read as a whole and copied, without being mixed with those already in the profile.
    KM_TRY(pChapterObject->SetParamSet(pChapterParams));
    for (const Chapter& chapter : chapters)
        KM_TRY(pChapterList->AddChapter(chapter.start, chapter.name));

    CComPtr<IKDParamEnumerator> pEntries;
    // Lets go of the set before the pointer is filled again: operator& of CComPtr expects an empty
    // pointer, and an old reference would otherwise be lost. The set is then asked for anew, so
    // that the entries are read from what the component holds after AddChapter.
    pChapterParams = nullptr;
    KM_TRY(pChapterObject->GetParamSet(&pChapterParams));
    KM_TRY(pChapterParams.QueryInterface(&pEntries));
    pEntries->Reset();
    HRESULT hr = S_OK;
    // FreeEntry stands in the loop's step, so it follows each entry that was fetched, including
    // one whose SetValue failed; the condition then ends the loop and that error is returned. The
    // normal end, when Next no longer gives S_OK, leaves hr at S_OK.
    for (KDParamEntry entry{}; SUCCEEDED(hr) && pEntries->Next(&entry) == S_OK; pEntries->FreeEntry(&entry))
        hr = pProfileParams->SetValue(entry.key, &entry.value, entry.group);
    return hr;
}

// ---------------------------------------------------------------------------------------------------------- plug-ins
// Colour correction and denoising are plug-ins of the encoder. They are announced in the profile when they have
// anything to do.
HRESULT CKMTEncoderGraphFactoryKavoDigital::LoadKavoDigitalPlugins(const CProfileWrapper& profileWrapper,
                                                                   IKDProfile* pKDProfile)
{
    if (!pKDProfile)
        return E_POINTER;
    LONG contrast = 0, luminance = 0, saturation = 0, strength = 0;
    profileWrapper.GetColorCorrection(&contrast, &luminance, &saturation);
    profileWrapper.GetDenoiseStrength(&strength);
    struct Setting
    {
        const char* key;
        LONG value;
    };
    // One row for each plug-in this factory knows: its class, whether the profile asks for it, and
    // the values to write. Another plug-in needs just a new row, as the search and the writing
    // below go by this table.
    const struct
    {
        CLSID clsid;
        // Colour is wanted as soon as one of the three values is not zero, and then all three are
        // written. With contrast 10 and the others 0, the zeros for luminosity and saturation go
        // into the profile too. Denoising compares with its neutral strength instead.
        bool isWanted;
        std::vector<Setting> settings;
    } plugins[] = {
        {CLSID_KDColorDMO,
         contrast || luminance || saturation,
         {{"color.luminosity", luminance}, {"color.contrast", contrast}, {"color.saturation", saturation}}},
        {CLSID_KDDenoiseDMO, strength != NeutralDenoiseStrength, {{"denoise.strength", strength}}},
    };
    // If no row is wanted, the profile gets no plug-in parameters whatsoever and neither of the
    // two components is created.
    if (std::ranges::none_of(plugins, [](const auto& plugin) { return plugin.isWanted; }))
        return S_OK;

    CComPtr<IKDPluginList> pPluginLoader, pPluginProxy;
    CComPtr<IKDProfileExchange> pKDProfileExchange;
    CComPtr<IObjectParamSet> pProfileObjectParamSet, pObjectParamSet;
    CComPtr<IParamSet> pParamSet;
    // The loader lists the plug-ins that are available, the proxy collects the ones chosen. Both
    // have the same interface, so take care not to mix them up.
    KM_CHECK_CALL(pPluginLoader.CoCreateInstance(KavoDigital::CLSID_KavoDigital_PluginLoader));
    KM_CHECK_CALL(pPluginProxy.CoCreateInstance(KavoDigital::CLSID_KavoDigital_PluginProxy));
    KM_CHECK_CALL(pPluginProxy.QueryInterface(&pKDProfileExchange));
    KM_CHECK_CALL(pKDProfileExchange->SetProfile(pKDProfile));
    KM_CHECK_CALL(pKDProfile->QueryInterface(&pProfileObjectParamSet));
    KM_CHECK_CALL(pProfileObjectParamSet->GetParamSet(&pParamSet));
    KDHelper::SetParamInt(pKDProfile, 1, "plugingraph.type", "video.plugingraph");
    KM_CHECK_CALL(pPluginProxy.QueryInterface(&pObjectParamSet));
    // Binds the proxy to the parameter set of the profile itself, within the plug-in group. This
    // has to precede the Count and Insert calls on the proxy, so that they work on this profile.
    KM_CHECK_CALL(pObjectParamSet->SetParamSet(pParamSet, KD_PLUGIN_GROUP));

    ULONG ulStartIndex = 0, ulPluginCount = 0;
    // The number of plug-ins already there is the first free index, so new ones are appended. With
    // 2 present, the next ones get 2 and 3.
    KM_CHECK_CALL(pPluginProxy->Count(&ulStartIndex));
    KM_CHECK_CALL(pPluginLoader->Count(&ulPluginCount));
    for (ULONG i = 0; i < ulPluginCount; ++i)
    {
        KDPluginInfo* pPluginInfo = nullptr;
        KM_CHECK_CALL(pPluginLoader->Get(i, &pPluginInfo));
        // Takes ownership at once, so the structure is freed on every way out of this round: by
        // continue, by a failing Insert and at the normal end.
        const std::unique_ptr<KDPluginInfo, PluginInfoDeleter> owner(pPluginInfo);
        // The pointer is tested before its clsid is read. A null entry therefore matches no row
        // and is skipped below, which also makes the later use of the name possible without
        // another test. A wanted plug-in that the loader does not list is left out, and the result
        // is still S_OK.
        const auto plugin = std::ranges::find_if(
            plugins, [&](const auto& row) { return row.isWanted && pPluginInfo && row.clsid == pPluginInfo->clsid; });
        if (plugin == std::end(plugins))
            continue;
        // Forms a group for this one plug-in from the common group, its name and its index. A
        // plug-in called Abc at index 0 gets video.plugingraph.0.Abc.0.
        const std::string group = std::string(KD_PLUGIN_GROUP) + "." + KDHelper::ToParamText(pPluginInfo->name) + "." +
                                  std::to_string(ulStartIndex);
        for (const Setting& setting : plugin->settings)
            KDHelper::SetParamInt(pKDProfile, setting.value, setting.key, group.c_str());
        // The index grows only here, after it has served for the group name, so that name and
        // position agree. Plug-ins that are skipped do not use up a number.
        KM_CHECK_CALL(pPluginProxy->Insert(ulStartIndex++, pPluginInfo));
    }
    return S_OK;
}
} // namespace

// The class sits in an unnamed namespace, so other source files obtain it through this function.
// Each call makes a new object, which belongs to the caller.
std::unique_ptr<IKMTEncoderGraphFactory> GraphBuilders::CreateEncoderGraphFactoryKavoDigital()
{
    return std::make_unique<CKMTEncoderGraphFactoryKavoDigital>();
}
