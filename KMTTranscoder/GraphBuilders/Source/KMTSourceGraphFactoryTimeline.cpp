// The source part for timelines: the editing engine's filter renders them in the profile's formats.
#include "KMTTranscoder/GraphBuilders/Source/SourceParts.h"
#include "KMTTranscoder/Helper/KMTObjectInfo.h"
#include "KMTTranscoder/Helper/Timelines.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMFUri.h"
#include "Runtime/ObjectMediaType.h"

#include <comutils.h>

using KMRuntimeLogger::CheckCall;

namespace
{
// Sound that passes through is a whole file's: so much its length may differ from the timeline's, in 100 ns.
constexpr LONGLONG PassThroughTolerance = 5'000'000;

// A timeline belongs to its client and may be rendered again with another profile: its groups get their formats back
// once the filter has taken the profile's.
class CKeptOutputFormats
{
public:
    // If the count can't be read it stays 0 and nothing is kept. A group whose format can't be
    // read is left out, and so isn't written to at the end either.
    explicit CKeptOutputFormats(IKaTimeline* pTimeline)
    {
        LONG count = 0;
        pTimeline->get_GroupsCount(&count);
        for (LONG i = 0; i < count; ++i)
        {
            Kept kept;
            if (SUCCEEDED(pTimeline->GetGroup(i, &kept.pGroup)) &&
                SUCCEEDED(kept.pGroup->get_OutputFormat(&kept.format)))
                m_groups.push_back(kept);
        }
    }
    // This runs on each way out of AddEngineFilter, early returns included. Results are ignored
    // because a destructor has no way to report them.
    ~CKeptOutputFormats()
    {
        for (const Kept& kept : m_groups)
            kept.pGroup->put_OutputFormat(kept.format);
    }
    // A copy would write the formats back at the end of its own life, perhaps before the filter
    // has loaded the timeline.
    CKeptOutputFormats(const CKeptOutputFormats&) = delete;
    CKeptOutputFormats& operator=(const CKeptOutputFormats&) = delete;

private:
    struct Kept
    {
        // The reference keeps the group alive until its format has been written back.
        CComPtr<IKaTimelineGroup> pGroup;
        KaTimelineOutputFormat format{};
    };
    std::vector<Kept> m_groups;
};

// CreateSourceGraph works in three steps: TakeTimeline gets the timeline out of the object
// information, AddEngineFilter loads it into the engine's filter with the profile's formats, and
// AssignOutputPins sorts the filter's pins into the caller's lists. Sound that passes through
// takes a detour past the engine, by AddPassThroughSource.
class CKMTSourceGraphFactoryTimeline : public IKMTSourceGraphFactory
{
public:
    bool IsSourceSupported(const GraphTask& task) override
    {
        // The profile type merely has to be named; unlike the live source, this one isn't tied to
        // a particular type.
        return IsTimeline(task.pObjectInfo) && !IsEmptyString(task.wszProfileType);
    }
    HRESULT CreateSourceGraph(const GraphTask& task, const GraphPins& pins) override;
    bool CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType,
                            IKMTranscoderProfile* pProfile) override
    {
        return IsTimeline(pObjectInfo) && pProfile && !IsEmptyString(wszProfileType);
    }
    HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) override
    {
        // The order decides the code: null pointers give E_POINTER, a missing profile type
        // E_INVALIDARG, and a source that isn't a timeline E_FAIL.
        if (!pObjectInfo || !pProfile)
            return E_POINTER;
        if (IsEmptyString(wszProfileType))
            return E_INVALIDARG;
        return CanValidateProfile(pOptions, pObjectInfo, wszProfileType, pProfile) ? S_OK : E_FAIL;
    }

private:
    static bool IsTimeline(IKMRTTObjectInfo* pObjectInfo)
    {
        LONG kind = 0;
        if (pObjectInfo)
            pObjectInfo->get_SourceFlags(&kind);
        // The flags are compared as a whole, not bit by bit: a source with a further flag beside
        // SourceFlagTimeline isn't taken for a timeline. For a null object or a failed query the
        // value compared is 0.
        return kind == SourceFlagTimeline;
    }
    static HRESULT TakeTimeline(IKMRTTObjectInfo* pObjectInfo, IKaTimeline** ppTimeline);
    static HRESULT SetEffectsPath(IKMTObjectInfoExtensionTimeline* pTimelineStreamExtension);
    static HRESULT ConfigTimeline(IKaTimeline* pTimeline, CProfileWrapper& profileWrapper);
    static HRESULT AddEngineFilter(IKMTranscoderOptions* pOptions, IKaTimeline* pTimeline,
                                   CProfileWrapper& profileWrapper, IGraphBuilder* pGraph,
                                   CComPtr<IBaseFilter>& pKaeSourceFilter);
    static HRESULT ConfigureEngine(IKMTranscoderOptions* pOptions, const CComPtr<IBaseFilter>& pKaeSourceFilter);
    static HRESULT AssignOutputPins(IBaseFilter* pKaeSourceFilter, IKaTimeline* pTimeline, const GraphTask& task,
                                    const GraphPins& pins, HRESULT hr);
    static HRESULT GetOnlyVideoClip(IKaTimeline* pTimeline, CComBSTR& name);
    static HRESULT AddPassThroughSource(IKaTimeline* pTimeline, CProfileWrapper& profileWrapper, IGraphBuilder* pGraph,
                                        PinList& audioPinList, PinList& subpicturePinList);
    static bool HasLengthOf(IKaTimeline* pTimeline, IPin* pPin);
};

HRESULT CKMTSourceGraphFactoryTimeline::CreateSourceGraph(const GraphTask& task, const GraphPins& pins)
{
    KM_TRACE_SCOPE();
    if (!task.pObjectInfo || !task.pGraph)
        return E_POINTER;
    pins.video.clear();
    pins.audio.clear();
    CComPtr<IKaTimeline> pTimeline;
    CComPtr<IBaseFilter> pKaeSourceFilter;
    HRESULT hr = TakeTimeline(task.pObjectInfo, &pTimeline);
    if (SUCCEEDED(hr))
        hr = AddEngineFilter(task.pOptions, pTimeline, task.profileWrapper, task.pGraph, pKaeSourceFilter);
    // The filter, not hr, decides whether to go on. If the timeline couldn't be taken or
    // configured there is no filter, and the call ends with E_FAIL. If the filter was added but
    // LoadTimeline failed, its pins are still collected, and the failure travels along in hr.
    if (!pKaeSourceFilter)
        return E_FAIL;
    return AssignOutputPins(pKaeSourceFilter, pTimeline, task, pins, hr);
}

// The way to the timeline leads through the object's extensions: the variant holds the timeline
// extension, which hands out an IUnknown that OpenTimeline turns into the interface needed here.
HRESULT CKMTSourceGraphFactoryTimeline::TakeTimeline(IKMRTTObjectInfo* pObjectInfo, IKaTimeline** ppTimeline)
{
    CComPtr<IKMRTTObjectInfoExtension> pObjectInfoExtension;
    CComVariant vObjectExtension;
    CComPtr<IKMTObjectInfoExtensionTimeline> pTimelineStreamExtension;
    CComPtr<IUnknown> pUnknown;
    KM_CHECK_CALL(pObjectInfo->QueryInterface(&pObjectInfoExtension));
    KM_CHECK_CALL(pObjectInfoExtension->GetExtension(CComBSTR(KMT_OBJECTINFOEXTENSION_TIMELINE), &vObjectExtension));
    KM_CHECK_CALL(CComUtils::CopyVariantToComPointer(&vObjectExtension, &pTimelineStreamExtension));
    KM_CHECK_CALL(pTimelineStreamExtension->GetTimeline(&pUnknown));
    // The result is ignored on purpose of the flow: a timeline whose effects path is missing or
    // can't be set is opened all the same.
    SetEffectsPath(pTimelineStreamExtension);
    const HRESULT hr = OpenTimeline(pUnknown, ppTimeline);
    // A missing interface is logged here under the name of the query; other failures of
    // OpenTimeline are passed on without an entry of their own.
    return hr == E_NOINTERFACE ? CheckCall(hr, L"pUnknown.QueryInterface(&pTimelineStream)") : hr;
}

HRESULT CKMTSourceGraphFactoryTimeline::SetEffectsPath(IKMTObjectInfoExtensionTimeline* pTimelineStreamExtension)
{
    CComBSTR bstrKaeEffectsBasePath;
    CComPtr<IKaConfigPath> pConfigPath;
    KM_CHECK_CALL(pTimelineStreamExtension->GetKaeEffectsBasePath(&bstrKaeEffectsBasePath));
    // No path from the client is no error: the effect manager isn't even created, and its path
    // stays as it is.
    if (IsEmptyString(bstrKaeEffectsBasePath))
        return S_OK;
    KM_CHECK_CALL(pConfigPath.CoCreateInstance(CLSID_EffectManager));
    return KM_CALL(pConfigPath->PutPath(bstrKaeEffectsBasePath));
}

// The groups get the profile's formats, each with sound that of its own stream; what the profile leaves open is the
// timeline's.
HRESULT CKMTSourceGraphFactoryTimeline::ConfigTimeline(IKaTimeline* pTimeline, CProfileWrapper& profileWrapper)
{
    // KavoDigital profiles have no such setting.
    const bool keepsRate = !profileWrapper.IsKdProfile() && profileWrapper.GetFramerateConversion() == KaFramerate_None;
    // lSoundStream counts sound groups, not groups. With the groups video, audio, audio, the sound
    // groups have i = 1 and 2 but take the profile's streams 0 and 1.
    LONG lGroupCount = 0, lSoundStream = 0;
    KM_CHECK_CALL(pTimeline->get_GroupsCount(&lGroupCount));
    for (LONG i = 0; i < lGroupCount; ++i)
    {
        CComPtr<IKaTimelineGroup> pTimelineGroup;
        KaTimelineOutputFormat sTLOutputFormat{};
        KM_CHECK_CALL(pTimeline->GetGroup(i, &pTimelineGroup));
        // The group's present format is the starting point, so fields that aren't set below go
        // back unchanged.
        KM_CHECK_CALL(pTimelineGroup->get_OutputFormat(&sTLOutputFormat));
        if (sTLOutputFormat.kind == KaTimelineGroup_Video)
        {
            // A width of 0 in the profile means open, and then the timeline's width is written
            // into the profile, so that later users of the profile see the real size. Width and
            // height are settled separately: a profile of 1280 x 0 and a group of 1920 x 1080 give
            // 1280 x 1080, and the profile's height becomes 1080.
            if (const LONG width = profileWrapper.GetWidth())
                sTLOutputFormat.width = width;
            else
                profileWrapper.SetWidth(sTLOutputFormat.width);
            if (const LONG height = profileWrapper.GetHeight())
                sTLOutputFormat.height = height;
            else
                profileWrapper.SetHeight(sTLOutputFormat.height);
            // Unlike the size, the frame time isn't read from the group: it is 0 when the profile
            // keeps the rate, otherwise the profile's own value.
            sTLOutputFormat.timePerFrame = keepsRate ? 0 : profileWrapper.GetAvgTimePerFrame();
        }
        else if (profileWrapper.IsAudioPassThrough(0))
            continue;
        else if (sTLOutputFormat.kind == KaTimelineGroup_Audio)
        {
            // Sound groups get here just when the sound is encoded. If the profile's stream 0
            // passes through, the branch above skips every group that isn't video, so their
            // formats stay untouched.
            sTLOutputFormat.bitsPerSample = profileWrapper.GetBitsPerSample(lSoundStream);
            sTLOutputFormat.channels = profileWrapper.GetChannels(lSoundStream);
            sTLOutputFormat.sampleRate = profileWrapper.GetSampleRate(lSoundStream);
            ++lSoundStream;
        }
        // A failure here leaves earlier groups with the profile's formats; the caller's
        // CKeptOutputFormats puts them back.
        KM_CHECK_CALL(pTimelineGroup->put_OutputFormat(sTLOutputFormat));
    }
    return S_OK;
}

HRESULT CKMTSourceGraphFactoryTimeline::AddEngineFilter(IKMTranscoderOptions* pOptions, IKaTimeline* pTimeline,
                                                        CProfileWrapper& profileWrapper, IGraphBuilder* pGraph,
                                                        CComPtr<IBaseFilter>& pKaeSourceFilter)
{
    // This must stand before ConfigTimeline, which overwrites the formats, and live until
    // LoadTimeline has returned. As the first local it is destroyed last.
    const CKeptOutputFormats keptFormats(pTimeline);
    KM_CHECK_CALL(ConfigTimeline(pTimeline, profileWrapper));
    // The filter goes straight into the caller's pointer. It stays set if a later step fails, and
    // CreateSourceGraph relies on that to tell a missing filter from a timeline that didn't load.
    KM_TRY(CheckCall(DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaEditingEngineFilter, L"Edit Engine Source",
                                                        &pKaeSourceFilter),
                     L"DirectShowHelper::AddFilterByCLSID(pGraph, __uuidof(KaEditingEngineFilter), L\"Edit Engine "
                     L"Source\", &pKaeSourceFilter)"));
    ConfigureEngine(pOptions, pKaeSourceFilter); // a filter that takes no settings renders all the same
    CComPtr<IKaEditingEngineFilter> pKaEditingEngineFilter;
    KM_CHECK_CALL(pKaeSourceFilter.QueryInterface(&pKaEditingEngineFilter));
    // The formats are in place and the engine is configured by now; the filter has to take the
    // timeline before the kept formats return.
    return KM_CALL(pKaEditingEngineFilter->LoadTimeline(pTimeline));
}

HRESULT CKMTSourceGraphFactoryTimeline::ConfigureEngine(IKMTranscoderOptions* pOptions,
                                                        const CComPtr<IBaseFilter>& pKaeSourceFilter)
{
    CComPtr<IKaEngineModeEx> pModeEx;
    CComPtr<IKaEngineSetting> pSetting;
    KM_CHECK_CALL(pKaeSourceFilter.QueryInterface(&pModeEx));
    // Without the mode nothing further is set. The deinterlacing below is less strict: its failure
    // is not returned, and rotation is still handled.
    KM_CHECK_CALL(pModeEx->put_EngineMode(KAS_ProduceMode));
    KM_CHECK_CALL(pKaeSourceFilter.QueryInterface(&pSetting));
    KM_CALL(pSetting->put_DeinterlaceMethod(KAS_Dnt_Interpolate));

    CComPtr<IKMTranscoderOptionAutoRotation> pAutoRotation;
    // If the option exists but can't be read, rotation is switched on. If there is no such option,
    // the filter's own setting isn't touched.
    VARIANT_BOOL bEnableRotation = VARIANT_TRUE;
    if (FAILED(GetOptionById(pOptions, KMT_OPTION_AUTOROTATION, &pAutoRotation)))
        return S_OK;
    pAutoRotation->GetAutoRotation(&bEnableRotation);
    return KM_CALL(pSetting->put_EnableRotation(bEnableRotation));
}

// hr: the result so far.
HRESULT CKMTSourceGraphFactoryTimeline::AssignOutputPins(IBaseFilter* pKaeSourceFilter, IKaTimeline* pTimeline,
                                                         const GraphTask& task, const GraphPins& pins, HRESULT hr)
{
    // These names are bound by position, so they must follow the order of the members in GraphTask
    // and GraphPins. A member added or moved there has to be added or moved here.
    const auto& [pOptions, pObjectInfo, wszProfileType, profileWrapper, pGraph] = task;
    const auto& [videoPinList, audioPinList, subpicturePinList] = pins;
    CComPtr<IPin> pVideoPin;
    // A missing video pin is no error yet, as the timeline may have sound alone; the test for two
    // empty lists comes further down.
    if (SUCCEEDED(DirectShowHelper::FindFirstUnconnectedVideoPin(pKaeSourceFilter, PINDIR_OUTPUT, &pVideoPin)))
        videoPinList.push_back(pVideoPin);
    // Stream 0 decides for the sound as a whole. Encoded sound comes from the engine's pins;
    // untouched sound needs a source of its own, which is tried only if the timeline has loaded.
    // Otherwise the call ends with E_FAIL, even if a video pin was found.
    if (!profileWrapper.IsAudioPassThrough(0))
        GraphBuilders::CollectAudioPins(pKaeSourceFilter, audioPinList);
    else
        KM_TRY(FAILED(hr) ? E_FAIL
                          : AddPassThroughSource(pTimeline, profileWrapper, pGraph, audioPinList, subpicturePinList));

    // The clips of a pin that stays free are never opened.
    if (profileWrapper.IsAudioOnlyProfile())
    {
        // An audio-only profile gets one sound pin at most: three become one. The minimum also
        // keeps an empty list empty, where a plain resize to 1 would add a null pin. For other
        // profiles the item's option is applied below, but not after a failure, because its result
        // would replace the earlier one in hr.
        videoPinList.clear();
        audioPinList.resize(std::min<size_t>(audioPinList.size(), 1));
    }
    else if (SUCCEEDED(hr))
        hr = GraphBuilders::ApplyAudioOnlyOption(pOptions, profileWrapper, videoPinList);
    if (videoPinList.empty() && audioPinList.empty())
        return E_FAIL;
    // This comes after the video list is final, because the subtitles take their duration from its
    // first pin. If the pictures were left out, no external subtitles are added.
    GraphBuilders::AddExternalSubtitles(pOptions, pGraph, videoPinList, subpicturePinList);
    // This can still be a failure from loading the timeline, although the lists hold pins.
    return hr;
}

// The file of the last video group. Fails for a group of several clips: no single file has their sound.
HRESULT CKMTSourceGraphFactoryTimeline::GetOnlyVideoClip(IKaTimeline* pTimeline, CComBSTR& name)
{
    LONG groupCnt = 0;
    KM_CHECK_CALL(pTimeline->get_GroupsCount(&groupCnt));
    for (LONG i = 0; i < groupCnt; ++i)
    {
        CComPtr<IKaTimelineGroup> pTimeLineGroup;
        LONG groupType = 0;
        KM_CHECK_CALL(pTimeline->GetGroup(i, &pTimeLineGroup));
        KM_CHECK_CALL(pTimeLineGroup->get_Type(&groupType));
        if (groupType != KaTimelineGroup_Video)
            continue;
        CComPtr<IKaTimelineVTrack> pTimelineVTrack;
        CComPtr<IKaTimelineTrack> pTimelineTrack;
        CComPtr<IKaTimelineSource> pTimelineSource, pSecondSource;
        // The name may hold the string of an earlier video group, which get_MediaName would
        // overwrite and leak.
        name.Empty();
        // Just the first track of the group is looked at.
        KM_CHECK_CALL(pTimeLineGroup->GetVTrack(0, &pTimelineVTrack));
        KM_CHECK_CALL(pTimelineVTrack->QueryInterface(&pTimelineTrack));
        KM_CHECK_CALL(pTimelineTrack->GetSource(0, &pTimelineSource));
        KM_CHECK_CALL(pTimelineSource->get_MediaName(&name));
        // Sources count from 0, so success for index 1 means a second clip. A group of clips A and
        // B therefore fails here, while a group of A alone goes on.
        KM_CHECK_CONDITION(FAILED(pTimelineTrack->GetSource(1, &pSecondSource)), E_FAIL);
    }
    // The name is also empty when the timeline has no video group, or when its clip has no file
    // name.
    return name.Length() ? S_OK : E_FAIL;
}

// The editing engine only has decoded sound: untouched sound comes from the file of the picture.
HRESULT CKMTSourceGraphFactoryTimeline::AddPassThroughSource(IKaTimeline* pTimeline, CProfileWrapper& profileWrapper,
                                                             IGraphBuilder* pGraph, PinList& audioPinList,
                                                             PinList& subpicturePinList)
{
    CComBSTR name;
    if (FAILED(GetOnlyVideoClip(pTimeline, name)))
        return E_FAIL;
    const auto pUri = CKMFUri::Create(name);
    // Existence can be checked beforehand only for a local file. Any other address goes on and
    // shows when it is opened whether it can be reached.
    if (!pUri || (pUri->m_bLocalFile && !PathFileExistsW(pUri->m_strLocalPath.c_str())))
        return E_FAIL;
    CComPtr<IKMRTTObjectInfo> pObjectInfoLocal;
    const std::wstring mediaType = CObjectMediaType::FromUri(name).Serialize();
    // The clip gets object information of its own, so that it can be opened by the same steps as
    // an ordinary source.
    if (FAILED(CreateObjectInfoFromSource(name, nullptr, nullptr, mediaType.c_str(), 0, &pObjectInfoLocal)))
        return E_FAIL;

    // The names bound below refer into this object, so it has to live until AddSourceFilter is
    // done.
    GraphBuilders::OpenedSource source;
    KM_TRY(GraphBuilders::OpenSource(pObjectInfoLocal, L"pObjectInfoLocal", source));
    const auto& [bstrUri, bstrMediaType, pStream] = source;
    // The file's video pins and chapters end in local lists and are dropped, because the picture
    // comes from the engine. Its sound and subpicture pins go to the caller's lists.
    PinList tmpVideoPins;
    GraphBuilders::ChapterList chapterList;
    KM_CHECK_CALL(GraphBuilders::AddSourceFilter(pGraph, bstrUri, bstrMediaType, pStream, profileWrapper, tmpVideoPins,
                                                 audioPinList, subpicturePinList, chapterList));
    // A file without sound passes, and the result then has no sound pin. Otherwise the first sound
    // pin must be about as long as the timeline, since a trimmed clip would get the sound of the
    // whole file.
    KM_CHECK_CONDITION(audioPinList.empty() || HasLengthOf(pTimeline, audioPinList.front()), E_FAIL);
    return S_OK;
}

// With a timeline of 60 s, or 600,000,000 units, a sound of 60.4 s differs by 4,000,000 and fits,
// while one of 61 s differs by 10,000,000 and doesn't. The difference counts in both directions. A
// pin that can't seek or tell its duration doesn't fit.
bool CKMTSourceGraphFactoryTimeline::HasLengthOf(IKaTimeline* pTimeline, IPin* pPin)
{
    const CComQIPtr<IMediaSeeking> pSeeking(pPin);
    TimelineFacts timeline;
    LONGLONG duration = 0;
    return pSeeking && SUCCEEDED(pSeeking->GetDuration(&duration)) &&
           SUCCEEDED(DescribeTimeline(pTimeline, timeline)) &&
           std::abs(duration - timeline.duration) <= PassThroughTolerance;
}
} // namespace

std::unique_ptr<IKMTSourceGraphFactory> GraphBuilders::CreateSourceGraphFactoryTimeline()
{
    return std::make_unique<CKMTSourceGraphFactoryTimeline>();
}
