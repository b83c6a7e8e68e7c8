/*
 * Loads, inspects and wraps timelines of the editing engine so that they can serve as transcoding
 * sources. A source may be a timeline object or a stream holding a saved one; OpenTimeline turns
 * either into a timeline, and the loaders share one helper that builds an empty timeline and fills
 * it. For the graph, the source is put unopened into an extension object, which is then attached
 * to an object info under a fixed key.
 */
#include "KMTTranscoder/Helper/Timelines.h"

#include "KMTTranscoder/Helper/KMTObjectInfo.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <comutils.h>

#include <set>

namespace
{
// load: HRESULT(IKaTimelineLoader*, IKaTimeline*)
template <class Load> HRESULT LoadNewTimeline(IKaTimeline** ppTimeline, Load load)
{
    CComPtr<IKaTimelineCreator> pCreator;
    CComPtr<IKaTimelineLoader> pLoader;
    CComPtr<IKaTimeline> pTimeline;
    KM_TRY(pCreator.CoCreateInstance(CLSID_KaTimelineCreator));
    KM_TRY(pCreator->CreateTimeline(0, &pTimeline));
    KM_TRY(pLoader.CoCreateInstance(CLSID_KaTimelineLoader));
    KM_TRY(load(pLoader, pTimeline));
    return pTimeline.CopyTo(ppTimeline);
}

// There is no count to go by: the loop ends at the first index for which GetSource fails, or at
// once for a null track. A source whose name can't be read is skipped, and the set drops repeated
// names.
void AddFilesOfTrack(IKaTimelineTrack* pTrack, std::set<std::wstring>& files)
{
    for (LONG i = 0;; ++i)
    {
        CComPtr<IKaTimelineSource> pSource;
        CComBSTR name;
        if (!pTrack || FAILED(pTrack->GetSource(i, &pSource)))
            return;
        if (SUCCEEDED(pSource->get_MediaName(&name)))
            files.insert(name.Text());
    }
}

// Never changes once it is handed out.
class CKMTObjectInfoExtensionTimeline : public CComObjectRootEx<CComMultiThreadModel>,
                                        public IKMTObjectInfoExtensionTimeline
{
public:
    BEGIN_COM_MAP(CKMTObjectInfoExtensionTimeline)
    COM_INTERFACE_ENTRY(IKMTObjectInfoExtensionTimeline)
    END_COM_MAP()

    HRESULT GetTimeline(IUnknown** ppTimeline) override
    {
        KM_OUT(ppTimeline);
        return m_pTimeline.QueryInterface(ppTimeline);
    }
    HRESULT GetEditingTimeline(IUnknown** ppTimeline) override
    {
        KM_OUT(ppTimeline);
        CComPtr<IKaTimeline> pTimeline;
        // When the source is a stream, each call loads a new timeline from it, so two callers get
        // editing objects of different timelines. A timeline object is used directly.
        KM_TRY(OpenTimeline(m_pTimeline, &pTimeline));
        return pTimeline->GetEditingObject(ppTimeline);
    }
    HRESULT GetKaeEffectsBasePath(BSTR* pPath) override { return m_bstrEffectsBasePath.CopyTo(pPath); }

    // Either a timeline object or a stream, kept as it was given.
    CComPtr<IUnknown> m_pTimeline;
    CComBSTR m_bstrEffectsBasePath;
};
} // namespace

HRESULT LoadTimelineFromUri(BSTR bstrUri, IKaTimeline** ppTimeline)
{
    KM_OUT(ppTimeline);
    return LoadNewTimeline(ppTimeline, [&](IKaTimelineLoader* pLoader, IKaTimeline* pTimeline) {
        return pLoader->LoadFromFile(pTimeline, bstrUri);
    });
}

HRESULT LoadTimelineFromStream(IStream* pStream, IKaTimeline** ppTimeline)
{
    KM_OUT(ppTimeline);
    if (!pStream)
        return E_POINTER;
    // The stream may have been read before, for instance by an earlier OpenTimeline, and loading
    // from its present position would miss the start. The caller's position is lost.
    KM_TRY(pStream->Seek({0}, STREAM_SEEK_SET, nullptr));
    return LoadNewTimeline(ppTimeline, [&](IKaTimelineLoader* pLoader, IKaTimeline* pTimeline) {
        return pLoader->LoadFromStream(pTimeline, pStream);
    });
}

HRESULT OpenTimeline(IUnknown* pTimelineOrStream, IKaTimeline** ppTimeline)
{
    KM_OUT(ppTimeline);
    if (!pTimelineOrStream)
        return E_POINTER;
    // The timeline interface is asked for first, so an object that offers both interfaces is not
    // loaded again.
    if (SUCCEEDED(pTimelineOrStream->QueryInterface(ppTimeline)))
        return S_OK;
    const CComQIPtr<IStream> pStream(pTimelineOrStream);
    return pStream ? LoadTimelineFromStream(pStream, ppTimeline) : E_NOINTERFACE;
}

HRESULT DescribeTimeline(IKaTimeline* pTimeline, TimelineFacts& facts)
{
    // Clears the facts of an earlier use. After a failure further down they hold only what was
    // found until then.
    facts = {};
    CComPtr<IKaTimelineDuration> pDuration;
    LONG count = 0;
    KM_TRY(pTimeline->QueryInterface(&pDuration));
    KM_TRY(pDuration->get_Duration(&facts.duration));
    KM_TRY(pTimeline->get_GroupsCount(&count));
    for (LONG i = 0; i < count; ++i)
    {
        CComPtr<IKaTimelineGroup> pGroup;
        LONG type = 0;
        KM_TRY(pTimeline->GetGroup(i, &pGroup));
        KM_TRY(pGroup->get_Type(&type));
        // Flags add up over the groups; a group of another type sets neither.
        facts.hasVideo |= type == KaTimelineGroup_Video;
        facts.hasAudio |= type == KaTimelineGroup_Audio;
    }
    return S_OK;
}

// Failures don't surface here: if the count can't be read the list is empty, and a group or track
// that can't be reached is left out. Only track 0 from GetVTrack is searched in each group. The
// names come back in sorted order, not in that of the timeline.
std::vector<std::wstring> GetTimelineFiles(IKaTimeline* pTimeline)
{
    std::set<std::wstring> files;
    LONG count = 0;
    pTimeline->get_GroupsCount(&count);
    for (LONG i = 0; i < count; ++i)
    {
        CComPtr<IKaTimelineGroup> pGroup;
        CComPtr<IKaTimelineVTrack> pTrack;
        if (SUCCEEDED(pTimeline->GetGroup(i, &pGroup)) && SUCCEEDED(pGroup->GetVTrack(0, &pTrack)))
            AddFilesOfTrack(CComQIPtr<IKaTimelineTrack>(pTrack), files);
    }
    return {files.begin(), files.end()};
}

HRESULT CreateObjectInfoExtensionTimeline(IUnknown* pTimeline, BSTR bstrEffectsBasePath,
                                          IKMTObjectInfoExtensionTimeline** ppExtension)
try
{
    KM_OUT(ppExtension);
    if (!pTimeline)
        return E_POINTER;
    CComPtr<CComObject<CKMTObjectInfoExtensionTimeline>> pExtension;
    KM_TRY(CComUtils::CreateComObject<CKMTObjectInfoExtensionTimeline>(&pExtension));
    // Both members are set before the interface is handed out, which is what keeps the object
    // unchanging for its users. The kind of the source is not examined here; an unsuitable one
    // shows when GetEditingTimeline opens it.
    pExtension->m_pTimeline = pTimeline;
    pExtension->m_bstrEffectsBasePath = CComBSTR(bstrEffectsBasePath);
    return pExtension->QueryInterface(ppExtension);
}
KM_END_METHOD

HRESULT CreateTimelineObjectInfo(IUnknown* pTimeline, BSTR bstrEffectsBasePath, bool bHasVideo,
                                 IKMRTTObjectInfo** ppObjectInfo)
{
    // Audio is named in both cases; only video depends on the flag.
    const wchar_t* const mediaType =
        bHasVideo ? L"CONTAINER.UNKNOWN{VIDEO.UNKNOWN,AUDIO.UNKNOWN}" : L"CONTAINER.UNKNOWN{AUDIO.UNKNOWN}";
    return CreateTimelineObjectInfo(pTimeline, bstrEffectsBasePath, mediaType, nullptr, ppObjectInfo);
}

HRESULT CreateTimelineObjectInfo(IUnknown* pTimeline, BSTR bstrEffectsBasePath, const wchar_t* wszMediaType,
                                 IKMDSObjectMetaData* pMetaData, IKMRTTObjectInfo** ppObjectInfo)
{
    KM_OUT(ppObjectInfo);
    CComPtr<IKMRTTObjectInfo> pObjectInfo;
    CComPtr<IKMRTTObjectInfoExtension> pExtensions;
    CComPtr<IKMTObjectInfoExtensionTimeline> pExtension;
    KM_TRY(CreateObjectInfoFromSource(nullptr, nullptr, pMetaData, wszMediaType, SourceFlagTimeline, &pObjectInfo));
    KM_TRY(CreateObjectInfoExtensionTimeline(pTimeline, bstrEffectsBasePath, &pExtension));
    KM_TRY(pObjectInfo.QueryInterface(&pExtensions));
    CComVariant vExtension(pExtension.p);
    // The object info goes to the caller only once the extension is attached, since without it the
    // description would not lead to the timeline.
    KM_TRY(pExtensions->SetExtension(CComBSTR(KMT_OBJECTINFOEXTENSION_TIMELINE), &vExtension));
    return pObjectInfo.CopyTo(ppObjectInfo);
}
