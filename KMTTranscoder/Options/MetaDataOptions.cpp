/*
 * Answers questions about a source and moves metadata between clients and the CMetaDataMap of an
 * item. COptionGetSourceInfo is filled through its setters and read through one template. The
 * metadata options reach their map through a link that Initialize has to set first. Incoming
 * property views become a local list, which is then merged into the map or replaces its content;
 * the edit option lets only editable keys through, both ways. The disc option updates its own map,
 * then hands each track option its share.
 */
#include "KMTTranscoder/Options/MetaDataOptions.h"

#include "KMTTranscoder/Options/MetaDataMap.h"
#include "Runtime/Foundation.h"

namespace
{
// Puts a view's values into the owner's map under the engine's own keys.
HRESULT TakeMetaData(COwnerLink<CMetaDataMap*>& owner, IKMCFPropertyView* view, bool replace)
try
{
    // Reading and translating happen on a local list, so a view that can't be read leaves the map
    // as it was.
    MetadataList values;
    const HRESULT hr = PropertyContainerToMap(view, values);
    if (FAILED(hr))
        return hr;
    TranslateMetadataKeys(values);
    return owner.Use([&](CMetaDataMap* map) {
        // Replacing drops the keys that the view lacks; merging keeps them.
        replace ? map->SetMetaData(values) : map->MergeMetaDataValues(values);
        return S_OK;
    });
}
KM_END_METHOD
} // namespace

// The outputs are cleared before anything else; then the body reads the facts under the lock.
template <class Body, class... Outputs> HRESULT COptionGetSourceInfo::Read(Body&& body, Outputs*... outputs)
{
    ((outputs ? void(*outputs = 0) : void()), ...);
    // Valid outputs are already 0 at this point: GetVideoSize with a null height sets the width to
    // 0 and returns E_POINTER.
    if (!(outputs && ...))
        return E_POINTER;
    const ObjectLock lock(this);
    return body(m_facts);
}

HRESULT COptionGetSourceInfo::GetSourceType(LONG* pType)
{
    // Video goes before audio: a source with both gives 1, one with only audio 2. With neither,
    // the type is 0 and the call fails with E_UNEXPECTED, so facts that were never filled in
    // aren't taken for a source type.
    return Read(
        [&](const Facts& facts) {
            *pType = facts.hasVideo ? 1 : facts.hasAudio ? 2 : 0;
            return *pType ? S_OK : E_UNEXPECTED;
        },
        pType);
}

HRESULT COptionGetSourceInfo::HasVideo(VARIANT_BOOL* pHasVideo)
{
    return Read([&](const Facts& facts) { return Get(facts.hasVideo ? VARIANT_TRUE : VARIANT_FALSE, pHasVideo); },
                pHasVideo);
}

HRESULT COptionGetSourceInfo::HasAudio(VARIANT_BOOL* pHasAudio)
{
    return Read([&](const Facts& facts) { return Get(facts.hasAudio ? VARIANT_TRUE : VARIANT_FALSE, pHasAudio); },
                pHasAudio);
}

HRESULT COptionGetSourceInfo::GetRemainingDuration(LONG* pSeconds)
{
    return Read([&](const Facts& facts) { return Get(facts.remainingDuration, pSeconds); }, pSeconds);
}

HRESULT COptionGetSourceInfo::GetTotalDuration(LONG* pSeconds)
{
    return Read([&](const Facts& facts) { return Get(facts.totalDuration, pSeconds); }, pSeconds);
}

HRESULT COptionGetSourceInfo::GetVideoSize(LONG* pWidth, LONG* pHeight)
{
    return Read(
        [&](const Facts& facts) {
            *pWidth = facts.videoWidth;
            *pHeight = facts.videoHeight;
            return S_OK;
        },
        pWidth, pHeight);
}

HRESULT COptionGetSourceInfo::GetAudioStreamCount(LONG* pCount)
{
    return Read([&](const Facts& facts) { return Get(static_cast<LONG>(facts.audioStreams.size()), pCount); }, pCount);
}

HRESULT COptionGetSourceInfo::GetAudioStreamKind(LONG index, LONG* pKind)
{
    return Read(
        [&](const Facts& facts) {
            // A negative index turns into a huge unsigned one and is refused here as well. The
            // output has been cleared by then, so it holds 0 after a refusal.
            if (static_cast<ULONG>(index) >= facts.audioStreams.size())
                return E_INVALIDARG;
            *pKind = facts.audioStreams[index].kind;
            return S_OK;
        },
        pKind);
}

HRESULT COptionGetSourceInfo::GetAudioStreamFormat(LONG index, LONG* pSamplesPerSecond, LONG* pChannels,
                                                   LONG* pBitsPerSample)
{
    return Read(
        [&](const Facts& facts) {
            if (static_cast<ULONG>(index) >= facts.audioStreams.size())
                return E_INVALIDARG;
            const AudioStream& stream = facts.audioStreams[index];
            *pSamplesPerSecond = stream.samplesPerSecond;
            *pChannels = stream.channels;
            *pBitsPerSample = stream.bitsPerSample;
            return S_OK;
        },
        pSamplesPerSecond, pChannels, pBitsPerSample);
}

HRESULT COptionGetSourceInfo::Reset()
{
    // Assigning empty facts also drops the list of audio streams. m_source is a separate member
    // and stays.
    return Set(m_facts, {});
}

HRESULT COptionGetSourceInfo::SetHasVideo(bool hasVideo)
{
    return Set(m_facts.hasVideo, hasVideo);
}

HRESULT COptionGetSourceInfo::SetHasAudio(bool hasAudio)
{
    return Set(m_facts.hasAudio, hasAudio);
}

HRESULT COptionGetSourceInfo::SetRemainingDuration(LONG seconds)
{
    return Set(m_facts.remainingDuration, seconds);
}

HRESULT COptionGetSourceInfo::SetTotalDuration(LONG seconds)
{
    return Set(m_facts.totalDuration, seconds);
}

HRESULT COptionGetSourceInfo::SetVideoSize(LONG width, LONG height)
{
    // Both values change under one lock, so GetVideoSize can't return the width of one size with
    // the height of another.
    const ObjectLock lock(this);
    m_facts.videoWidth = width;
    m_facts.videoHeight = height;
    return S_OK;
}

HRESULT COptionGetSourceInfo::AddStreamInfo(LONG kind, LONG samplesPerSecond, LONG channels, LONG bitsPerSample)
try
{
    const ObjectLock lock(this);
    // The order of these calls gives the streams their indexes, and a refill without Reset would
    // append to the old list.
    m_facts.audioStreams.push_back({kind, samplesPerSecond, channels, bitsPerSample});
    return S_OK;
}
KM_END_METHOD

COptionGetSourceInfo::Source COptionGetSourceInfo::GetSource()
{
    // The returned copy is made before the lock is released.
    const ObjectLock lock(this);
    return m_source;
}

void COptionGetSourceInfo::SetSource(Source source)
{
    Set(m_source, std::move(source));
}

HRESULT COptionEditMetaData::GetMetaData(IKMCFPropertyCollection** ppMetaData)
try
{
    if (!ppMetaData)
        return E_POINTER;
    *ppMetaData = nullptr;
    // The map is only copied inside Use; filtering and building the collection work on that copy.
    // The client gets a snapshot, and its changes reach the map only through SetMetaData.
    MetadataList values, editable;
    const HRESULT hr = m_map.Use([&](CMetaDataMap* map) {
        map->GetMetaData(values);
        return S_OK;
    });
    if (FAILED(hr))
        return hr;
    CopyEditableMetadata(values, editable);
    return CreatePropertyCollectionFromMap(editable, ppMetaData);
}
KM_END_METHOD

HRESULT COptionEditMetaData::SetMetaData(IKMCFPropertyView* pMetaData)
try
{
    if (!pMetaData)
        return E_POINTER;
    MetadataList values, editable;
    const HRESULT hr = PropertyContainerToMap(pMetaData, values);
    // When the view can't be read, the editable list stays empty: the merge below then changes
    // nothing, and the lambda passes the error on.
    if (SUCCEEDED(hr))
        CopyEditableMetadata(values, editable);
    return m_map.Use([&](CMetaDataMap* map) {
        // Merging keeps the keys that clients may not edit. It also means that a key left out of
        // the view keeps its value and is not removed.
        map->MergeMetaDataValues(editable);
        return hr;
    });
}
KM_END_METHOD

HRESULT COptionEditMetaData::Initialize(CMetaDataMap* map)
{
    if (!map)
        return E_POINTER;
    m_map.Set(map);
    return S_OK;
}

HRESULT COptionGracenoteConfig::SetConfiguration(IUnknown* pConfiguration)
{
    // The old configuration stays when null is passed. The disc option counts on this refusal when
    // it hands configurations to its tracks.
    if (!pConfiguration)
        return E_POINTER;
    return Set(m_pConfiguration, CComPtr<IUnknown>(pConfiguration));
}

HRESULT COptionGracenoteConfig::GetConfiguration(IUnknown** ppConfiguration)
{
    return GetObject(m_pConfiguration, ppConfiguration);
}

HRESULT COptionGracenoteConfig::MergeMetaData(IKMCFPropertyView* pMetaData)
{
    return TakeMetaData(m_map, pMetaData, false);
}

HRESULT COptionGracenoteConfig::ReplaceMetaData(IKMCFPropertyView* pMetaData)
{
    return TakeMetaData(m_map, pMetaData, true);
}

HRESULT COptionGracenoteConfig::RestoreMetaData()
{
    // The track is set by Initialize, together with the index and the map.
    if (!m_pTrack)
        return E_POINTER;
    CComPtr<IKMCFPropertyView> metaData;
    const HRESULT hr = m_pTrack->GetTrackMetaData(&metaData);
    // Goes through ReplaceMetaData, so everything merged or edited since is lost, including keys
    // that the track's own metadata lacks.
    return FAILED(hr) ? hr : ReplaceMetaData(metaData);
}

HRESULT COptionGracenoteConfig::GetTrackIndex(LONG* pIndex)
{
    return Get(m_trackIndex, pIndex);
}

HRESULT COptionGracenoteConfig::Initialize(IKMCdRipTrackInfo* track, LONG trackIndex, CMetaDataMap* map)
{
    // Both pointers are checked before anything is stored, so a refused call leaves the option as
    // it was.
    if (!track || !map)
        return E_POINTER;
    m_pTrack = track;
    m_trackIndex = trackIndex;
    m_map.Set(map);
    return S_OK;
}

HRESULT COptionGracenoteDiscConfig::SetConfiguration(IUnknown* pConfiguration)
{
    // Null is allowed here and clears the disc's own configuration. So does an object whose
    // QueryInterface fails, because the empty pointer is stored before the error is looked at.
    CComPtr<IUnknown> held;
    HRESULT hr = pConfiguration ? pConfiguration->QueryInterface(&held) : S_OK;
    Set(m_pConfiguration, held);
    // Stops at the first failure and returns it; tracks before that one already have their new
    // configuration.
    for (size_t i = 0; SUCCEEDED(hr) && i < m_tracks.size(); ++i)
    {
        LONG index = 0;
        CComPtr<IGracenoteDiscConfiguration> disc;
        // Made anew in each round, so that a track can't be given the configuration of the one
        // before it.
        CComPtr<IUnknown> configuration;
        // The disc configuration is asked by the track's own index, not by its position in
        // m_tracks, so the order of AddTrackConfig calls doesn't matter.
        hr = m_tracks[i]->GetTrackIndex(&index);
        if (SUCCEEDED(hr) && held)
        {
            hr = held.QueryInterface(&disc);
            if (SUCCEEDED(hr))
                hr = disc->GetTrackConfiguration(index, &configuration);
        }
        // A track refuses to be without a configuration and keeps the one it has.
        if (SUCCEEDED(hr))
            hr = m_tracks[i]->SetConfiguration(configuration);
    }
    return hr;
}

HRESULT COptionGracenoteDiscConfig::TakeDiscMetaData(IUnknown* pMetaData, bool replace)
{
    if (!pMetaData)
        return E_POINTER;
    CComPtr<IGracenoteDiscMetaData> disc;
    CComPtr<IKMCFPropertyView> view;
    // The disc's own part has to succeed before any track is touched, and it alone decides the
    // result.
    HRESULT hr = pMetaData->QueryInterface(&disc);
    if (SUCCEEDED(hr))
        hr = disc->GetDiscMetaData(&view);
    if (SUCCEEDED(hr))
        hr = TakeMetaData(m_map, view, replace);
    if (FAILED(hr))
        return hr;
    // Tracks that the service doesn't know keep what they have.
    for (const auto& track : m_tracks)
    {
        LONG index = 0;
        if (FAILED(track->GetTrackIndex(&index)) || FAILED(disc->GetTrackMetaData(index, &view)))
            continue;
        replace ? track->ReplaceMetaData(view) : track->MergeMetaData(view);
    }
    return hr;
}

HRESULT COptionGracenoteDiscConfig::MergeDiscMetaData(IUnknown* pMetaData)
{
    return TakeDiscMetaData(pMetaData, false);
}

HRESULT COptionGracenoteDiscConfig::ReplaceDiscMetaData(IUnknown* pMetaData)
{
    return TakeDiscMetaData(pMetaData, true);
}

HRESULT COptionGracenoteDiscConfig::RestoreMetaData()
{
    // Tracks are restored independently: one that fails doesn't stop the others and doesn't show
    // in the result. The disc's own map is not changed.
    for (const auto& track : m_tracks)
        track->RestoreMetaData();
    return S_OK;
}

HRESULT COptionGracenoteDiscConfig::Initialize(CMetaDataMap* map)
{
    if (!map)
        return E_POINTER;
    m_map.Set(map);
    return S_OK;
}

void COptionGracenoteDiscConfig::AddTrackConfig(IKMTranscoderOptionGracenoteConfig* track)
{
    // Null is ignored. A track added after SetConfiguration or a metadata update gets nothing from
    // that earlier call, so tracks should be added first.
    if (track)
        m_tracks.emplace_back(track);
}
