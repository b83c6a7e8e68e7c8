/*
 * Builds one list item from a file, a CD track or a timeline and later hands that source to the
 * transcoder item. Creation goes through FinalConstruct, which adds the options that every kind of
 * source has, then through the Initialize for the source, which adds the options that depend on it
 * and ends in DescribeSource. From then on m_kind decides how the item is counted, named and
 * connected. The typed and the generic profile option write to one shared m_chosenProfile, and the
 * track number lives in the source info option, so that option must be filled before a track can
 * be looked up.
 */
#include "KMTTranscoder/TranscoderList/KMTranscoderItemConfigurator.h"

#include "KMTTranscoder/GraphBuilders/KMTTranscoderDirectShowGraphFactoryRegistry.h"
#include "KMTTranscoder/Helper/KMTObjectInfo.h"
#include "KMTTranscoder/Helper/Timelines.h"
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorAudioCD.h"
#include "KMTTranscoder/ItemConfigurator/OptionEstimatedOutputSize.h"
#include "KMTTranscoder/ItemProcessor/KMItemProcessorFile.h"
#include "KMTTranscoder/Options/ListOptions.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "KMTTranscoder/TranscoderList/KMTranscoderItem.h"
#include "KMTTranscoder/TranscoderManager/TargetNaming.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMFUri.h"

using KMRuntimeLogger::CheckCall;

namespace
{
// A URI of a local file becomes its path; one that can't be parsed or isn't local comes back
// unchanged, so the caller gets a usable text in either case.
std::wstring GetLocalPath(const std::wstring& strUri)
{
    const auto pUri = CKMFUri::Create(strUri.c_str());
    return pUri && pUri->m_bLocalFile ? pUri->m_strLocalPath : strUri;
}
} // namespace

HRESULT CKMTranscoderItemConfigurator::CreateTranscoderItemConfigurator(BSTR wszSourceFileUri,
                                                                        CKMTranscoderItemConfigurator** ppObj)
{
    KM_LOG(Info, L"CreateTranscoderItemConfigurator ( %s, ppObj)", wszSourceFileUri ? wszSourceFileUri : L"<null>");
    KM_CHECK_RETVAL(ppObj);
    // A null or empty URI ends here, before an object is created; the log line above has its own
    // text for null.
    KM_CHECK_CONDITION(!::IsEmptyString(wszSourceFileUri), E_INVALIDARG);
    CComPtr<IKMDSUriAccessFactory> pUriAccessFactory;
    KM_CHECK_CALL(pUriAccessFactory.CoCreateInstance(CLSID_KMDSUriAccessFactory));
    return CheckCall(CreateRoot(ppObj, wszSourceFileUri), L"pObj->Initialize(wszSourceFileUri)");
}

HRESULT CKMTranscoderItemConfigurator::CreateTranscoderItemConfigurator(IKMCdRipDiscAccess* pDiscAccess,
                                                                        LONG trackIndex,
                                                                        CKMTranscoderItemConfigurator** ppObj)
{
    return pDiscAccess ? CreateRoot(ppObj, pDiscAccess, trackIndex) : E_POINTER;
}

HRESULT CKMTranscoderItemConfigurator::CreateTranscoderItemConfigurator(IUnknown* pTimelineStream,
                                                                        BSTR bstrKaeEffectsBasePath, LONG timelineIndex,
                                                                        CKMTranscoderItemConfigurator** ppObj)
{
    return pTimelineStream ? CreateRoot(ppObj, pTimelineStream, bstrKaeEffectsBasePath, timelineIndex) : E_POINTER;
}

// Keeps typed pointers to three of the options, because each Initialize fills them without looking
// them up by key. Both profile options receive the address of m_chosenProfile, so a choice made
// through one is visible to the other and to GetProfileWrapper. The base class comes first, since
// the options go into its container.
HRESULT CKMTranscoderItemConfigurator::FinalConstruct()
{
    KM_TRY(CKMItemConfiguratorBase::FinalConstruct());
    KM_TRY(AddOption<COptionSetEncoderProfileEx>(KMT_OPTION_SETENCODERPROFILE, [&](auto& option) {
        m_pEncoderProfile = &option;
        option.SetItem(m_pOptionContainer, &m_chosenProfile);
        return S_OK;
    }));
    KM_TRY(AddOption<COptionGetSourceInfo>(KMT_OPTION_GETSOURCEINFO, [&](auto& option) {
        m_pSourceInfo = &option;
        return S_OK;
    }));
    KM_TRY(AddOption<COptionSetOutputFileName>(KMT_OPTION_SETOUTPUTFILENAME));
    KM_TRY(AddOption<COptionSetOutputStream>(KMT_OPTION_SETOUTPUTSTREAM));
    KM_TRY(AddOption<COptionUseItem>(KMT_OPTION_USEITEM));
    KM_TRY(AddOption<COptionGenericProfileEx>(KMT_OPTION_GENERICPROFILE, [&](auto& option) {
        m_pGenericProfile = &option;
        option.SetChosenProfile(&m_chosenProfile);
        return S_OK;
    }));
    KM_TRY(AddOption<COptionEditMetaData>(KMT_OPTION_EDITMETADATA,
                                          [&](auto& option) { return option.Initialize(&m_MetaData); }));
    return KM_CALL(AddOption<COptionRange>(KMT_OPTION_RANGE));
}

HRESULT CKMTranscoderItemConfigurator::Initialize(BSTR wszSourceFileUri)
{
    KM_TRACE_SCOPE();
    KM_LOG(Info, L"Initialize ( %s )", wszSourceFileUri);
    StreamCountInfo streams;
    KM_TRY(ReadSource(wszSourceFileUri, streams));
    m_audioLanguages = streams.audioLanguages;
    // The results of both reads are ignored, as a file without these tags is still a valid source.
    // The variables therefore start at one second, which keeps the size estimate from beginning at
    // zero, and at track 0.
    LONG seconds = 1, trackNumber = 0;
    m_MetaData.GetMetaDataValue(KMT_METADATA_DURATION, &seconds);
    m_MetaData.GetMetaDataValue(KMT_METADATA_TRACKNUMBER, &trackNumber);
    m_pSourceInfo->SetSource({.uri = m_strSourceUri, .trackNumber = trackNumber});
    // Crop, watermark and subtitle need a picture. The audio-only option is added just when there
    // is sound as well, because leaving out the video of a silent file would leave nothing.
    if (streams.videoStreamCount > 0)
        KM_TRY(AddPictureOptions(streams.audioStreamCount > 0));
    KM_CHECK_CALL(AddOption<COptionKDHWA>(KMT_OPTION_KAVODIGITAL_HWA));

    CComPtr<IKMRTTObjectInfo> pObjectInfo;
    KM_TRY(GetSourceFileInfo(m_strSourceUri, &pObjectInfo));
    return DescribeSource(SourceKind::File, pObjectInfo, seconds, static_cast<LONG>(streams.videoStreamCount),
                          static_cast<LONG>(streams.audioStreamCount));
}

HRESULT CKMTranscoderItemConfigurator::AddPictureOptions(bool hasAudio, const KMRuntimeLogger::Location& location)
{
    KM_CHECK_CALL_AT(location, AddOption<COptionCrop>(KMT_OPTION_CROP));
    KM_CHECK_CALL_AT(location, AddOption<COptionWatermark>(KMT_OPTION_WATERMARK));
    KM_CHECK_CALL_AT(location, AddOption<COptionSubtitle>(KMT_OPTION_SUBTITLE));
    return hasAudio ? KM_CALL_AT(location, AddOption<COptionAudioOnly>(KMT_OPTION_AUDIO_ONLY)) : S_OK;
}

HRESULT CKMTranscoderItemConfigurator::Initialize(IKMCdRipDiscAccess* pDiscAccess, LONG trackIndex)
{
    // The disc access and the track number must both be stored before GetTrackInfo, which reads
    // them from the members. The index counts from 0 and the number from 1: index 4 is stored as
    // 5, and GetTrackInfo turns it back into 4.
    m_pCdRipDiscAccess = pDiscAccess;
    m_pSourceInfo->SetSource({.trackNumber = trackIndex + 1, .isAudioCd = true});
    CComPtr<IKMCdRipTrackInfo> pTrackInfo;
    LONG blocks = 0;
    KM_TRY(GetTrackInfo(&pTrackInfo));
    KM_TRY(pTrackInfo->GetTrackLength(&blocks));
    KM_TRY(ReloadMetaDataFromDisc());
    KM_TRY(AddOption<COptionGracenoteConfig>(KMT_OPTION_GRACENOTECONFIG, [&](auto& option) {
        return option.Initialize(pTrackInfo, trackIndex, &m_MetaData);
    }));

    CComPtr<IKMRTTObjectInfo> pObjectInfo;
    KM_TRY(CreateObjectInfoFromSource(nullptr, nullptr, nullptr, L"CONTAINER.UNKNOWN{AUDIO.UNKNOWN}", 0, &pObjectInfo));
    // The division drops a started second. A track counts as no video and one audio stream, so it
    // gets only profiles for sound.
    return DescribeSource(SourceKind::AudioCdTrack, pObjectInfo, blocks / BlocksPerSecond, 0, 1);
}

HRESULT CKMTranscoderItemConfigurator::Initialize(IUnknown* pTimelineStream, BSTR bstrKaeEffectsBasePath,
                                                  LONG timelineIndex)
{
    // An own copy, because GiveSourceTo needs the path long after the caller's string may be gone.
    m_bstrKaeEffectsBasePath = CComBSTR(bstrKaeEffectsBasePath);
    TimelineFacts facts;
    KM_TRY(OpenTimeline(pTimelineStream, &m_pTimeline));
    KM_TRY(DescribeTimeline(m_pTimeline, facts));
    m_pSourceInfo->SetSource({.trackNumber = timelineIndex, .isTimeline = true});
    if (facts.hasVideo)
        KM_CHECK_CALL(AddOption<COptionCrop>(KMT_OPTION_CROP));

    CComPtr<IKMRTTObjectInfo> pObjectInfo;
    KM_TRY(CreateTimelineObjectInfo(m_pTimeline, m_bstrKaeEffectsBasePath, facts.hasVideo, &pObjectInfo));
    // Ten million duration units make a second, so 25'000'000 gives 2. The two flags turn into
    // stream counts of 0 or 1, however many tracks the timeline has.
    return DescribeSource(SourceKind::Timeline, pObjectInfo, facts.duration / 10'000'000, facts.hasVideo,
                          facts.hasAudio);
}

// Brings the three kinds of source to the same state. The supported types and the default profile
// are set before the validation is installed, so the default doesn't pass through it. The size
// estimate comes last and asks for the profile through a callback, so that it follows later
// choices instead of keeping the default.
HRESULT CKMTranscoderItemConfigurator::DescribeSource(SourceKind kind, IKMRTTObjectInfo* pObjectInfo, LONGLONG seconds,
                                                      LONG videoStreams, LONG audioStreams)
{
    m_kind = kind;
    m_bIsVideo = videoStreams > 0;
    KM_TRY(SetSupportedProfileTypes(m_bIsVideo, audioStreams > 0));
    // The lambda holds its own reference to the object info, which would otherwise end with the
    // local pointer of Initialize. It takes the registry anew for each check; if there is none,
    // the profile is refused with the holder's error.
    m_pEncoderProfile->SetValidation([this, pInfo = CComPtr<IKMRTTObjectInfo>(pObjectInfo)](
                                         IKMTranscoderProfile* pProfile, auto** ppValidProfile) {
        const CGraphFactoryRegistryHolder registry;
        return registry ? registry->CreateValidProfileFromProfile(m_pOptionContainer, pInfo, pProfile, ppValidProfile)
                        : registry.Result();
    });
    const auto getProfile = [this](CProfileWrapper* pProfile) {
        *pProfile = GetProfileWrapper();
        return S_OK;
    };
    return AddOption<COptionEstimatedOutputSize>(KMT_OPTION_ESTIMATESIZE, [&](auto& option) {
        // The estimate takes milliseconds: 90 seconds are passed as 90000.
        return option.InitializeForListItem(this, static_cast<ULONG>(seconds) * 1000, videoStreams, audioStreams,
                                            getProfile);
    });
}

HRESULT CKMTranscoderItemConfigurator::SetSupportedProfileTypes(bool hasVideo, bool hasAudio)
{
    for (const TargetFormat* const format :
         GetTargetFormatsFor(hasVideo, hasAudio,
                             {KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC, KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
                              KMT_PROFILETYPE_VIDEO_WINDOWSMEDIA, KMT_PROFILETYPE_VIDEO_MPEG, KMT_PROFILETYPE_VIDEO_FLV,
                              KMT_PROFILETYPE_AUDIO_WINDOWSMEDIA, KMT_PROFILETYPE_AUDIO_WAVE}))
    {
        // The two tests are independent, so a format with both forms is offered by both options.
        if (format->hasTypedProfile)
            KM_TRY(m_pEncoderProfile->AddSupportedType(format->profileType));
        if (format->HasGenericProfile())
            KM_TRY(m_pGenericProfile->AddSupportedType(format->profileType));
    }
    KM_TRY(m_pEncoderProfile->SelectDefaultProfile(CComBSTR(KMT_PROFILETYPE_KAVODIGITAL_GENERIC)));
    KM_TRY(m_pGenericProfile->SetDefaultType(KMT_PROFILETYPE_KAVODIGITAL_GENERIC));
    CComPtr<IKMTranscoderProfile> pDefault;
    KM_TRY(m_pEncoderProfile->GetProfile(&pDefault));
    // Set after the calls above, so that the pair ends up as a typed profile without a generic
    // one, and GetProfileWrapper has something to return before a client chooses.
    m_chosenProfile.Set({pDefault, nullptr});
    return S_OK;
}

// ------------------------------------------------------------------------------------------------- kinds of source
// Each switch names every kind, so the compiler asks for a new one.
CKMTranscoderItemConfigurator::Kind CKMTranscoderItemConfigurator::GetKind() const
{
    switch (m_kind)
    {
    case SourceKind::File:
    case SourceKind::AudioCdTrack:
        // Clients know no separate kind for tracks; IsAudioCD tells them apart from files.
        return Kind::File;
    case SourceKind::Timeline:
        return Kind::Timeline;
    }
    return Kind::File;
}

std::vector<std::wstring> CKMTranscoderItemConfigurator::GetSourceUris() const
{
    switch (m_kind)
    {
    case SourceKind::File:
        return {m_strSourceUri};
    case SourceKind::AudioCdTrack:
        return {};
    case SourceKind::Timeline:
        // A timeline has no URI of its own, so the files it uses stand in for it.
        return GetTimelineFiles(m_pTimeline);
    }
    return {};
}

std::wstring CKMTranscoderItemConfigurator::GetDefaultTargetName()
{
    switch (m_kind)
    {
    case SourceKind::File:
        return GetFileTitle(GetLocalPath(m_strSourceUri).c_str());
    case SourceKind::AudioCdTrack:
        return GetDefaultTrackName(GetTrackNumber(), m_MetaData, TrackNameForm::Short);
    case SourceKind::Timeline:
        // Timelines are numbered from 0, so the first is called "Timeline 0".
        return KMRuntimeLogger::FormatString(L"Timeline %d", GetTrackNumber());
    }
    return {};
}

// Calls the one source setter that fits m_kind and passes the caller's location on, so that a
// failure is logged at the place that asked for the source. For a track, the block access and the
// track info are fetched anew from the disc at this moment and not kept from Initialize.
HRESULT CKMTranscoderItemConfigurator::GiveSourceTo(CKMTranscoderItem* pTranscoderItem,
                                                    const KMRuntimeLogger::Location& caller)
{
    CComPtr<IKMCdRipBlockAccess> pBlockAccess;
    CComPtr<IKMCdRipTrackInfo> pTrackInfo;
    switch (m_kind)
    {
    case SourceKind::File:
        return CheckCall(pTranscoderItem->SetTranscoderFileSource(m_strSourceUri),
                         L"pTranscoderItem->SetTranscoderFileSource(pItemConfigurator->GetSourceUri())", caller);
    case SourceKind::AudioCdTrack:
        KM_CHECK_CALL_AT(caller, m_pCdRipDiscAccess->GetBlockAccess(&pBlockAccess));
        KM_TRY(GetTrackInfo(&pTrackInfo));
        return KM_CALL_AT(caller, pTranscoderItem->SetTranscoderAudioCDSource(pTrackInfo, pBlockAccess));
    case SourceKind::Timeline:
        return CheckCall(
            pTranscoderItem->SetTranscoderTimelineSource(m_pTimeline, m_bstrKaeEffectsBasePath, m_bIsVideo),
            L"pTranscoderItem->SetTranscoderTimelineSource( pItemConfigurator->GetTimeline(), "
            L"pItemConfigurator->GetKaeEffectsBasePath(), pItemConfigurator->IsVideo())",
            caller);
    }
    return E_UNEXPECTED;
}

// ---------------------------------------------------------------------------------------------------------- tracks
HRESULT CKMTranscoderItemConfigurator::GetTrackInfo(IKMCdRipTrackInfo** ppTrackInfo) const
{
    // Only tracks have a disc access, so files and timelines fail here.
    KM_CHECK_POINTER(m_pCdRipDiscAccess);
    CComPtr<IKMCdRipDiscInfo> pDiscInfo;
    LONG count = 0;
    KM_CHECK_CALL(m_pCdRipDiscAccess->GetDiscInfo(&pDiscInfo));
    KM_TRY(pDiscInfo->GetTrackCount(&count));
    // Checked against the disc as it is now. With 12 tracks, numbers 1 to 12 pass and become
    // indexes 0 to 11; 0 and 13 give E_INVALIDARG.
    if (GetTrackNumber() < 1 || GetTrackNumber() > count)
        return E_INVALIDARG;
    return CheckCall(pDiscInfo->GetTrackInfo(GetTrackNumber() - 1, ppTrackInfo),
                     L"pDiscInfo->GetTrackInfo(pItemConfigurator->GetTrackNumber() - 1, &pTrackInfo)");
}

// Looks the track up again instead of using a stored copy, so it also serves after Initialize, to
// return to what the disc itself says.
HRESULT CKMTranscoderItemConfigurator::ReloadMetaDataFromDisc()
{
    CComPtr<IKMCdRipTrackInfo> pTrackInfo;
    CComPtr<IKMCFPropertyView> pMetaData;
    KM_TRY(GetTrackInfo(&pTrackInfo));
    KM_TRY(pTrackInfo->GetTrackMetaData(&pMetaData));
    return TakeCdMetaData(pMetaData, m_MetaData);
}

HRESULT CKMTranscoderItemConfigurator::TakeMetaDataFromSource(IGracenoteDiscMetaData* pSource, bool replace)
{
    CComPtr<IKMCFPropertyView> pMetaData;
    // The source counts tracks from 0: for track 3 it is asked for index 2. If the read fails,
    // m_MetaData stays as it was.
    KM_TRY(pSource->GetTrackMetaData(GetTrackNumber() - 1, &pMetaData));
    return TakeCdMetaData(pMetaData, m_MetaData, replace);
}
