/*
 * Turns the chosen nodes of a disc's tree into a running source and puts transform and encoder
 * behind it. The nodes are marked on the disc, the derived class has the disc make a source filter
 * from the marks, and the filter's pins are sorted by kind and then arranged by the derived class.
 * BuildBehind connects what is left. Marks and source filter belong to a disc that other jobs may
 * use, so they are touched under one global lock.
 */
#include "KMTTranscoder/ItemProcessor/KMItemProcessorDisc.h"

#include "KMTTranscoder/Helper/KMTObjectInfo.h"
#include "KMTTranscoder/ItemConfigurator/KeptStreams.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"

#include <KavoFilters.h>

#include <algorithm>
#include <mutex>

using KMRuntimeLogger::Location;

namespace
{
// Transcoders may share a disc, and marks and range lie on it until its filter is made.
std::mutex g_marksLock;

// Gives one entry for each stream in the same order, which matters to the DVD code, where nodes
// and pins are matched by index.
DiscNodes GetNodes(const std::vector<KeptStream>& streams)
{
    DiscNodes nodes;
    for (const KeptStream& stream : streams)
        nodes.push_back(dynamic_cast<CKMItemConfiguratorDisc*>(stream.node.p));
    return nodes;
}
} // namespace

CKMItemProcessorDisc::CKMItemProcessorDisc(IVideoDisc* pDisc, CKMItemConfiguratorDisc* pItem,
                                           const wchar_t* wszTargetFilePath, CTranscoderProgress* pProgress,
                                           REFIID selectionId, LONG lSourceFlags)
    : CKMItemProcessorDirectShow(pProgress, pItem, wszTargetFilePath), m_pDisc(pDisc), m_pItem(pItem),
      m_selectionId(selectionId), m_lSourceFlags(lSourceFlags)
{
}

HRESULT CKMItemProcessorDisc::OnCreateCustomGraph()
{
    // The dynamic type makes the log name the derived class, and so the kind of disc.
    const Location location = Location::current().Of(typeid(*this));
    if (!m_pDisc)
        return E_POINTER;
    KeptStreams streams;
    // Reads the profile that CreateGraph has set just before, so this method can't run on its own.
    KM_TRY(GetKeptStreams(m_pItem, m_profileWrapper, streams));
    m_videoItems = GetNodes(streams.video);
    m_audioItems = GetNodes(streams.audio);
    m_subtitleItems = GetNodes(streams.subpicture);
    // Subtitles alone don't make a target: at least one video or audio node is needed.
    if (m_videoItems.empty() && m_audioItems.empty())
        return E_FAIL;
    m_nVideoStreamCount = static_cast<ULONG>(m_videoItems.size());
    m_nAudioStreamCount = static_cast<ULONG>(m_audioItems.size());
    KM_LOG_AT(location, Info, L"Selected stream count: v=%d, a=%d, s=%d", m_nVideoStreamCount, m_nAudioStreamCount,
              static_cast<ULONG>(m_subtitleItems.size()));
    {
        // One lock spans both steps, or another job could change the marks between setting them
        // and making the filter. It ends there, as the rest concerns only this job's graph.
        const std::lock_guard lock(g_marksLock);
        KM_TRY(SelectStreamsOnDisc());
        KM_TRY(CreateSourceFilter());
    }
    m_pSourceControl = CComQIPtr<IDataFlowControl>(m_pSourceFilter);
    Pins pins = GetSourcePins();
    KM_TRY(ArrangePins(pins));
    // Tested again, since chosen nodes don't guarantee that the filter offers pins for them.
    if (pins.video.empty() && pins.audio.empty())
        return E_FAIL;
    // When only audio was chosen, the source may still offer video. Its first pin ends in a null
    // renderer, and the emptied list makes BuildBehind treat the item as pure audio.
    if (m_videoItems.empty() && !pins.video.empty())
        KM_TRY(DirectShowHelper::AddNullRenderer(m_pGraphBuilder, std::exchange(pins.video, {}).front()));
    return BuildBehind(pins, location);
}

HRESULT CKMItemProcessorDisc::GetSelection(IVideoDiscItem* pItem, IVideoDiscItemSelection** ppSelection) const
{
    // The interface id is known only at run time, so the typed form of QueryInterface can't be
    // used.
    return pItem ? pItem->QueryInterface(m_selectionId, reinterpret_cast<void**>(ppSelection)) : E_POINTER;
}

HRESULT CKMItemProcessorDisc::SelectStreamsOnDisc()
{
    CComPtr<IVideoDiscItem> pRoot;
    CComPtr<IVideoDiscItemSelection> pAll;
    KM_TRY(m_pDisc->GetRootItem(&pRoot));
    KM_TRY(GetSelection(pRoot, &pAll));
    // Marks of an earlier job may still lie on the disc, so all are cleared before the chosen
    // nodes are set with -1, the COM value for true.
    KM_TRY(pAll->SelectAll(0));
    for (const DiscNodes* const items : {&m_videoItems, &m_audioItems, &m_subtitleItems})
        for (const auto& pNode : *items)
        {
            CComPtr<IVideoDiscItem> pItem;
            CComPtr<IVideoDiscItemSelection> pSelection;
            KM_TRY(pNode->GetDiscItem(&pItem));
            KM_TRY(GetSelection(pItem, &pSelection));
            KM_TRY(pSelection->Select(-1));
        }
    return S_OK;
}

// The first of a pin's types that is of a known kind decides.
CKMItemProcessorDisc::Pins CKMItemProcessorDisc::GetSourcePins() const
{
    using namespace DirectShowHelper;
    Pins pins;
    CPinEnumerator outputs(m_pSourceFilter);
    // The pin is reset after each round because its address is taken again for the next one.
    for (CComPtr<IPin> pPin; SUCCEEDED(outputs.NextByDirection(&pPin, PINDIR_OUTPUT)); pPin = nullptr)
    {
        CMediaTypeEnumerator types(pPin);
        PinList* list = nullptr;
        // Ends at the first known type or when the types run out. A pin with an unknown type
        // followed by an audio type counts as audio; one without any known type is left out.
        for (GUID major, sub; !list && SUCCEEDED(types.Next(&major, &sub));)
            list = IsVideoMediaType(major, sub)        ? &pins.video
                   : IsAudioMediaType(major, sub)      ? &pins.audio
                   : IsSubpictureMediaType(major, sub) ? &pins.subpicture
                                                       : nullptr;
        if (list)
            list->push_back(pPin);
    }
    return pins;
}

HRESULT CKMItemProcessorDisc::BuildBehind(Pins& pins, const Location& location)
{
    CComPtr<IKMTranscoderOptions> pOptions;
    CComPtr<IKMRTTObjectInfo> pObjectInfo;
    // Goes by the pins, not by the nodes. The caller has ruled out that both lists are empty, so
    // the first case does mean audio.
    const wchar_t* const mediaType = pins.video.empty()   ? L"CONTAINER.UNKNOWN{AUDIO.UNKNOWN}"
                                     : pins.audio.empty() ? L"CONTAINER.UNKNOWN{VIDEO.UNKNOWN}"
                                                          : L"CONTAINER.UNKNOWN{VIDEO.UNKNOWN,AUDIO.UNKNOWN}";
    KM_TRY(GetGraphOptions(&pOptions));
    KM_TRY(CreateObjectInfoFromSource(nullptr, nullptr, nullptr, mediaType, m_lSourceFlags, &pObjectInfo));
    // Subtitle pins aren't handed to the transform part; they go directly to the encoder below.
    KM_CHECK_CALL_AT(location, m_pGraphFactoryRegistry->AppendTransformGraph(pOptions, pObjectInfo, m_profileWrapper,
                                                                             m_pGraphBuilder, pins.video, pins.audio));
    KM_CHECK_CALL_AT(location, BuildEncoderPart(pOptions, pObjectInfo, pins.video, pins.audio, pins.subpicture));
    if (m_profileWrapper.GetTargetFormat().hasLanguages)
    {
        // The languages were listed in pin order by ArrangePins. A Blu-ray fills only those of the
        // audio pins, so its subtitle list is empty.
        SetStreamLanguages(pins.audio, pins.audioLanguages, Iso639LanguageTable::FindByAlpha2Code);
        SetStreamLanguages(pins.subpicture, pins.subpictureLanguages, Iso639LanguageTable::FindByAlpha2Code);
    }
    return S_OK;
}

HRESULT CKMItemProcessorDisc::GetOrder(CKMItemConfiguratorDisc* pItem, LONG* pOrder)
{
    CComPtr<IKMTranscoderOptionSetOrder> option;
    // A node without this option is an error, which ends the building of the graph.
    KM_TRY(GetOptionById(pItem, KMT_OPTION_SETORDER, &option));
    return option->GetOrder(pOrder);
}

HRESULT CKMItemProcessorDisc::DeleteGraph()
{
    const Location location = Location::current().Of(typeid(*this));
    // Our references go first, so that they don't keep the source filter alive while the graph is
    // closed and the disc deletes it.
    m_pSourceFilter = nullptr;
    m_pSourceControl = nullptr;
    const HRESULT hr = CKMItemProcessorDirectShow::DeleteGraph();
    if (FAILED(hr))
        KM_LOG_AT(location, Error, L"DeleteGraph failed with 0x%08X", hr);
    const std::lock_guard lock(g_marksLock);
    // Follows the closing of the graph, which used the filter. A failure here is only logged and
    // doesn't change the result.
    if (const HRESULT hrDisc = DeleteSourceFilter(); FAILED(hrDisc))
        KM_LOG_AT(location, Error, L"DeleteSourceFilter failed with 0x%08X", hrDisc);
    return hr;
}
