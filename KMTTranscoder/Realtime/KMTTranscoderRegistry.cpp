// Where a client of realtime streams begins: it describes sources and finds the transcoder for a source and a profile.
#include "KMTTranscoder/Helper/KMTObjectInfo.h"
#include "KMTTranscoder/Helper/Timelines.h"
#include "KMTTranscoder/ObjectMap.h"
#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"
#include "KMTTranscoder/Realtime/RealtimeTranscoders.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMCFPropertyAccessor.h"
#include "Runtime/WatchedVariable.h"

#include <mutex>
#include <vector>

namespace
{
// In the order of registration: the last one is asked first.
constexpr HRESULT (*BuiltInTranscoders[])(IKMRTTTranscoder**) = {
    CreateTranscoderDirectShowDefault,
    CreateTranscoderPictureGdiPlus,
};

// The client has given one of the two. Sessions play the saved one, which later edits don't reach.
HRESULT GetTimelineAndStream(IUnknown* pObject, CComPtr<IKaTimeline>& pTimeline, CComPtr<IStream>& pStream)
{
    if (!pObject)
        return E_FAIL;
    // The timeline is tried first, so an object with both interfaces counts as a timeline. A
    // stream is loaded to get a timeline from it and is itself passed on as the saved form.
    if (FAILED(pObject->QueryInterface(&pTimeline)))
        return SUCCEEDED(pObject->QueryInterface(&pStream)) ? LoadTimelineFromStream(pStream, &pTimeline) : E_FAIL;
    // On success both outputs are set whichever one the client gave: the timeline to be examined,
    // the stream to be played.
    CComPtr<IKaTimelineLoader> pSerializer;
    KM_TRY(pSerializer.CoCreateInstance(CLSID_KaTimelineLoader));
    return pSerializer->SaveToStream(pTimeline, &pStream);
}

// One stream of pictures in the profile's size.
HRESULT CreateVideoMetaData(const CProfileWrapper& profileWrapper, IKMDSObjectMetaData** ppMetaData)
{
    CComPtr<IKMDSObjectMetaDataFactory> pFactory;
    CComPtr<IKMDSObjectMetaData> pMetaData;
    CComPtr<IKMCFPropertyHolder> pStream;
    LONG count = 0;
    KM_TRY(pFactory.CoCreateInstance(CLSID_KMDSObjectMetaDataFactory));
    KM_TRY(pFactory->CreateObjectMetaData(&pMetaData));
    KM_TRY(pMetaData->AddStream(-1));
    // The stream just added is the last one, so its index is the count minus 1: with a count of 1
    // that is index 0.
    KM_TRY(pMetaData->GetStreamCount(&count));
    KM_TRY(pMetaData->GetStreamMetaData(count - 1, &pStream));
    // Checked apart from the result, because the accessor below needs a real object.
    if (!pStream)
        return E_POINTER;
    CKMCFPropertyAccessor stream(pStream);
    // The chain stops at the first property that can't be set, and then no metadata is handed out.
    // Width and height are taken as the wrapper has them now, so a resolution from the timeline
    // must have been set before.
    const bool isSet =
        stream.SetLong(L"KMDS.MetaData.OriginalStreamNumber", 0) &&
        stream.SetString(L"KMDS.MetaData.StreamType", L"VIDEO") &&
        stream.SetDimension(L"KMDS.MetaData.Resolution", {profileWrapper.GetWidth(), profileWrapper.GetHeight()});
    return isSet ? pMetaData.CopyTo(ppMetaData) : E_FAIL;
}

// The lock guards the list; transcoders are called without it.
class CKMTTranscoderRegistry : public CComObjectRootEx<CComMultiThreadModel>,
                               public CComCoClass<CKMTTranscoderRegistry, &CLSID_KMRTTTranscoderRegistry>,
                               public IKMRTTTranscoderRegistry
{
public:
    BEGIN_COM_MAP(CKMTTranscoderRegistry)
    COM_INTERFACE_ENTRY(IKMRTTTranscoderRegistry)
    END_COM_MAP()

    HRESULT FinalConstruct();

    HRESULT RegisterTranscoder(IKMRTTTranscoder* pTranscoder) override;
    HRESULT CreateObjectInfo(BSTR uri, IKMDSCreateStream* pCreateStream, IKMDSObjectMetaData* pMetaData, BSTR mediaType,
                             LONG flags, IKMRTTObjectInfo** ppObjectInfo) override
    {
        KM_OUT(ppObjectInfo);
        return CreateObjectInfoFromSource(uri, pCreateStream, pMetaData, mediaType, flags, ppObjectInfo);
    }
    HRESULT CreateObjectInfoFromTimeline(IUnknown* pObject, BSTR bstrEffectsBasePath, IKMTranscoderProfile* pProfile,
                                         IKMRTTObjectInfo** ppObjectInfo) override;
    HRESULT CreateTranscoderSessionStarterRealtime(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                                   IKMRTTTranscoderSessionStarterRealtime** ppStarter) override;
    HRESULT CanCreateTranscoderSessionStarterRealtime(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                                      VARIANT_BOOL* pCan) override;
    HRESULT CreateValidProfileFromProfile(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                          IKMTranscoderProfile** ppValidProfile) override;

private:
    using Transcoders = std::vector<CComPtr<IKMRTTTranscoder>>;
    // Copies the list with its references. The callers can then loop without the lock, and a
    // transcoder registered in the meantime doesn't disturb them; it is seen from the next call
    // on.
    Transcoders GetTranscoders()
    {
        const std::lock_guard lock(m_listLock);
        return m_transcoders;
    }

    std::mutex m_listLock;
    Transcoders m_transcoders;
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CKMTTranscoderRegistry"};
};

HRESULT CKMTTranscoderRegistry::FinalConstruct()
{
    // RegisterTranscoder puts each one in front, so after the loop the picture transcoder stands
    // before the DirectShow one and gets the first look at a source. If one can't be created, the
    // registry isn't created either.
    for (const auto create : BuiltInTranscoders)
    {
        CComPtr<IKMRTTTranscoder> pTranscoder;
        KM_TRY(create(&pTranscoder));
        KM_TRY(RegisterTranscoder(pTranscoder));
    }
    return S_OK;
}

HRESULT CKMTTranscoderRegistry::RegisterTranscoder(IKMRTTTranscoder* pTranscoder)
try
{
    if (!pTranscoder)
        return E_POINTER;
    const std::lock_guard lock(m_listLock);
    // Registering A and then B gives B, A. A client's transcoder thus comes before the built-in
    // ones and can take over sources that they would handle too. One that is registered twice is
    // listed twice.
    m_transcoders.emplace(m_transcoders.begin(), pTranscoder);
    return S_OK;
}
KM_END_METHOD

HRESULT CKMTTranscoderRegistry::CreateObjectInfoFromTimeline(IUnknown* pObject, BSTR bstrEffectsBasePath,
                                                             IKMTranscoderProfile* pProfile,
                                                             IKMRTTObjectInfo** ppObjectInfo)
try
{
    KM_OUT(ppObjectInfo);
    CComPtr<IKaTimeline> pTimeline;
    CComPtr<IStream> pStream;
    TimelineFacts facts;
    KM_TRY(GetTimelineAndStream(pObject, pTimeline, pStream));
    KM_TRY(DescribeTimeline(pTimeline, facts));
    // The metadata below describes a stream of pictures, so a timeline with sound alone is
    // refused.
    if (!facts.hasVideo)
        return E_FAIL;

    // The order matters: CreateVideoMetaData reads width and height from the wrapper, so the
    // timeline's resolution has to be in it by then. The other way round, the metadata would carry
    // the size from before.
    CProfileWrapper profileWrapper(pProfile);
    CComPtr<IKMDSObjectMetaData> pMetaData;
    KM_TRY(profileWrapper.SetResolutionFromTimeline(pTimeline));
    KM_TRY(CreateVideoMetaData(profileWrapper, &pMetaData));
    // Sound is named only if the timeline has some, so that one with pictures alone doesn't
    // announce an audio stream.
    const wchar_t* const wszMediaType =
        facts.hasAudio ? L"CONTAINER.UNKNOWN{VIDEO.UNKNOWN,AUDIO.UNKNOWN}" : L"CONTAINER.UNKNOWN{VIDEO.UNKNOWN}";
    // Only the saved stream goes into the description. The timeline object served for the facts
    // and the resolution, and its reference ends with this function.
    return CreateTimelineObjectInfo(pStream, bstrEffectsBasePath, wszMediaType, pMetaData, ppObjectInfo);
}
KM_END_METHOD

HRESULT CKMTTranscoderRegistry::CreateTranscoderSessionStarterRealtime(
    IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile, IKMRTTTranscoderSessionStarterRealtime** ppStarter)
try
{
    KM_OUT(ppStarter);
    if (!pObjectInfo || !pProfile)
        return E_POINTER;
    // The temporary list lives until the loop ends and holds a reference to each transcoder, so a
    // plain pointer is enough here.
    for (IKMRTTTranscoder* pTranscoder : GetTranscoders())
    {
        CComPtr<IKMRTTTranscoderSessionStarterRealtime> pStarter;
        // The result is left aside; what counts is whether a starter came back. A transcoder that
        // refuses or fails just passes the turn to the next, and E_FAIL is returned once all have
        // been asked without success.
        pTranscoder->CreateTranscoderSessionStarterRealtime(pObjectInfo, pProfile, &pStarter);
        if (pStarter)
            return pStarter.CopyTo(ppStarter);
    }
    return E_FAIL;
}
KM_END_METHOD

HRESULT CKMTTranscoderRegistry::CanCreateTranscoderSessionStarterRealtime(IKMRTTObjectInfo* pObjectInfo,
                                                                          IKMTranscoderProfile* pProfile,
                                                                          VARIANT_BOOL* pCan)
try
{
    KM_OUT(pCan);
    *pCan = VARIANT_FALSE;
    // With a null argument the caller gets the error and also a defined answer, for the false is
    // already written.
    if (!pObjectInfo || !pProfile)
        return E_POINTER;
    for (IKMRTTTranscoder* pTranscoder : GetTranscoders())
    {
        VARIANT_BOOL can = VARIANT_FALSE;
        // A failure ends the search here, unlike in the two methods that create something, where
        // the next transcoder gets its turn. A transcoder that merely can't handle the pair
        // therefore has to answer S_OK with false.
        KM_TRY(pTranscoder->CanCreateTranscoderSessionStarterRealtime(pObjectInfo, pProfile, &can));
        if (can)
        {
            *pCan = VARIANT_TRUE;
            // One yes is enough, so the transcoders further down the list aren't asked.
            break;
        }
    }
    return S_OK;
}
KM_END_METHOD

HRESULT CKMTTranscoderRegistry::CreateValidProfileFromProfile(IKMRTTObjectInfo* pObjectInfo,
                                                              IKMTranscoderProfile* pProfile,
                                                              IKMTranscoderProfile** ppValidProfile)
try
{
    KM_OUT(ppValidProfile);
    if (!pObjectInfo || !pProfile)
        return E_POINTER;
    for (IKMRTTTranscoder* pTranscoder : GetTranscoders())
    {
        CComPtr<IKMTranscoderProfile> pValidProfile;
        // The first success wins, so the profile suits that transcoder, and the order of the list
        // decides between several. Whatever failed attempts returned is dropped in favour of a
        // plain E_FAIL at the end.
        if (SUCCEEDED(pTranscoder->CreateValidProfileFromProfile(pObjectInfo, pProfile, &pValidProfile)))
            return pValidProfile.CopyTo(ppValidProfile);
    }
    return E_FAIL;
}
KM_END_METHOD
} // namespace

HRESULT CreateKMTTranscoderRegistry(void* pOuter, REFIID id, void** out)
{
    // The creator class comes from ATL's CComCoClass, which by default makes a plain object for a
    // null pOuter and an aggregated one otherwise. FinalConstruct runs inside this call, so the
    // built-in transcoders are registered before the client gets its pointer.
    return CKMTTranscoderRegistry::_CreatorClass::CreateInstance(pOuter, id, out);
}
