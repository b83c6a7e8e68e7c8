// Facts about a source, and its metadata. The metadata itself stands in the owner's map.
#pragma once

#include "Interfaces/KMTOptions.h"
#include "KMTTranscoder/Options/OptionObject.h"

#include <KavoDiscs.h>

#include <string>
#include <vector>

// The map belongs to the owner and reaches three of the options below through Initialize, as a
// plain pointer that counts no reference. ReleaseOwner cuts that link, so an option that a client
// still holds can outlive the map without reaching it. The facts about a source don't use the map:
// their option holds them itself.
class CMetaDataMap;

// The realtime session fills it while clients read.
class COptionGetSourceInfo : public COptionObject<IKMTranscoderOptionGetSourceInfo>
{
public:
    HRESULT GetSourceType(LONG* pType) override;
    HRESULT HasVideo(VARIANT_BOOL* pHasVideo) override;
    HRESULT HasAudio(VARIANT_BOOL* pHasAudio) override;
    HRESULT GetRemainingDuration(LONG* pSeconds) override;
    HRESULT GetTotalDuration(LONG* pSeconds) override;
    HRESULT GetVideoSize(LONG* pWidth, LONG* pHeight) override;
    HRESULT GetAudioStreamCount(LONG* pCount) override;
    HRESULT GetAudioStreamKind(LONG index, LONG* pKind) override;
    HRESULT GetAudioStreamFormat(LONG index, LONG* pSamplesPerSecond, LONG* pChannels, LONG* pBitsPerSample) override;

    // Everything that a graph learned; the source itself stays.
    HRESULT Reset();
    HRESULT SetHasVideo(bool hasVideo);
    HRESULT SetHasAudio(bool hasAudio);
    HRESULT SetRemainingDuration(LONG seconds);
    HRESULT SetTotalDuration(LONG seconds);
    HRESULT SetVideoSize(LONG width, LONG height);
    // All four parameters are LONG, so swapped arguments still compile. Their order is that of the
    // fields of AudioStream.
    HRESULT AddStreamInfo(LONG kind, LONG samplesPerSecond, LONG channels, LONG bitsPerSample);

    // What the item stands for.
    struct Source
    {
        std::wstring uri;
        LONG trackNumber = 0;
        bool isAudioCd = false;
        bool isTimeline = false;
    };
    // Returned by value: the caller's copy stays whole when SetSource runs afterwards on another
    // thread.
    Source GetSource();
    void SetSource(Source source);

private:
    struct AudioStream
    {
        LONG kind, samplesPerSecond, channels, bitsPerSample;
    };
    struct Facts
    {
        // Plain bool here but VARIANT_BOOL in the getters, where true is -1 and not 1, so the
        // value has to be converted on its way out.
        bool hasVideo = false, hasAudio = false;
        LONG remainingDuration = 0, totalDuration = 0; // seconds
        LONG videoWidth = 0, videoHeight = 0;
        std::vector<AudioStream> audioStreams;
    };
    template <class Body, class... Outputs> HRESULT Read(Body&& body, Outputs*... outputs);

    Facts m_facts;
    Source m_source;
};

// IOwnedOption is what the container looks for by dynamic_cast. A class that had a ReleaseOwner
// without this base would never be told that its owner goes.
class COptionEditMetaData : public COptionObject<IKMTranscoderOptionEditMetaData>, public IOwnedOption
{
public:
    HRESULT GetMetaData(IKMCFPropertyCollection** ppMetaData) override;
    HRESULT SetMetaData(IKMCFPropertyView* pMetaData) override;

    HRESULT Initialize(CMetaDataMap* map);
    void ReleaseOwner() override { m_map.Set(nullptr); }

private:
    COwnerLink<CMetaDataMap*> m_map;
};

// One track of an audio CD.
class COptionGracenoteConfig : public COptionObject<IKMTranscoderOptionGracenoteConfig>, public IOwnedOption
{
public:
    HRESULT SetConfiguration(IUnknown* pConfiguration) override;
    HRESULT GetConfiguration(IUnknown** ppConfiguration) override;
    HRESULT MergeMetaData(IKMCFPropertyView* pMetaData) override;
    HRESULT ReplaceMetaData(IKMCFPropertyView* pMetaData) override;
    HRESULT RestoreMetaData() override;
    HRESULT GetTrackIndex(LONG* pIndex) override;

    HRESULT Initialize(IKMCdRipTrackInfo* track, LONG trackIndex, CMetaDataMap* map);
    // Only the map is let go. The configuration and the track are counted references and stay
    // usable for a client that keeps the option.
    void ReleaseOwner() override { m_map.Set(nullptr); }

private:
    CComPtr<IUnknown> m_pConfiguration;
    COwnerLink<CMetaDataMap*> m_map;
    CComPtr<IKMCdRipTrackInfo> m_pTrack;
    LONG m_trackIndex = 0;
};

// The disc; what it is given also reaches its tracks.
class COptionGracenoteDiscConfig : public COptionObject<IKMTranscoderOptionGracenoteDiscConfig>, public IOwnedOption
{
public:
    HRESULT SetConfiguration(IUnknown* pConfiguration) override;
    HRESULT MergeDiscMetaData(IUnknown* pMetaData) override;
    HRESULT ReplaceDiscMetaData(IUnknown* pMetaData) override;
    HRESULT RestoreMetaData() override;

    HRESULT Initialize(CMetaDataMap* map);
    void AddTrackConfig(IKMTranscoderOptionGracenoteConfig* track);
    void ReleaseOwner() override { m_map.Set(nullptr); }

private:
    HRESULT TakeDiscMetaData(IUnknown* pMetaData, bool replace);

    CComPtr<IUnknown> m_pConfiguration;
    COwnerLink<CMetaDataMap*> m_map;
    // Strong references from the disc to its tracks. A track option holds nothing that points back
    // to the disc, so no cycle keeps them alive. A track option can stay in this list after it has
    // lost its own map.
    std::vector<CComPtr<IKMTranscoderOptionGracenoteConfig>> m_tracks;
};
