// One try at one item of the list: its graph, from the source to the target.
//
// The worker calls SetConfigurator, SetTranscoderProgress, one of the three source setters, SetTargetFile,
// BuildGraph and StartTranscode, each after the one before succeeded.
#pragma once

#include "Interfaces/KMTTranscoders.h"
#include "KMTTranscoder/ItemProcessor/GraphRun.h"
#include "KMTTranscoder/ItemProcessor/StreamLanguages.h"
#include "KMTTranscoder/Options/OptionCallbackRegistry.h"

#include <KavoDiscs.h>

#include <memory>

class CKMTranscoderItemConfigurator;
class CTargetFile;

// Belongs to the list's worker thread and has no lock.
class CKMTranscoderItem : private ItemGraph
{
public:
    CKMTranscoderItem(const TargetFormat& format, const CProfileWrapper& profile);
    ~CKMTranscoderItem();
    CKMTranscoderItem(const CKMTranscoderItem&) = delete;
    CKMTranscoderItem& operator=(const CKMTranscoderItem&) = delete;

    HRESULT SetConfigurator(CKMTranscoderItemConfigurator* pItemConfigurator);
    HRESULT SetTranscoderProgress(CTranscoderProgress* pProgress);
    HRESULT SetTranscoderFileSource(const std::wstring& strUri);
    HRESULT SetTranscoderTimelineSource(IKaTimeline* pTimeline, BSTR bstrEffectsBasePath, bool bHasVideo);
    HRESULT SetTranscoderAudioCDSource(IKMCdRipTrackInfo* pTrackInfo, IKMCdRipBlockAccess* pBlockAccess);
    void SetTargetFile(const CTargetFile& target); // it outlives the item
    HRESULT BuildGraph();
    IFilterGraph* GetGraph() const { return m_pGraphBuilder; }
    // Runs the graph and tears it down. An item that the event stopped gives S_OK, and its node's delayed state is
    // Aborted.
    HRESULT StartTranscode(HANDLE hStopEvent);

    CComPtr<COptionCallbackRegistry> m_pCallbackRegistry; // may stay null

private:
    // Passes the result on; a failure gives the job this code, unless it has one.
    HRESULT Report(HRESULT hr, KMT_Error code);
    HRESULT AdaptProfileToSource();
    HRESULT BuildSourcePart();
    HRESULT SelectStreamPins();
    HRESULT AppendTransformPart();
    HRESULT AppendEncoderPart(const Location& caller = Location::current());

    HRESULT RunGraph(HANDLE hStopEvent);
    HRESULT RestrictDurationByRange();
    bool HasRange() const { return m_nRangeBegin != 0 || m_nRangeEnd != -1; }
    bool ExcusesError();
    void SetEncoderDuration();
    HRESULT WriteVbrHeader();

    const TargetFormat& m_format;
    CComPtr<IKMTranscoderOptions> m_pOptions;
    CComPtr<IKMRTTObjectInfo> m_pObjectInfo;
    PinList m_videoPinList, m_audioPinList;
    std::vector<StreamLanguage> m_audioLanguages;
    std::wstring m_strSourceUri; // empty unless the source is a file
    CGraphRun m_run;
    KMRuntimeLogger::CObjectLifetime m_lifetime;
};

struct CKMTranscoderItemFactory
{
    // Of the class that serves the item's profile; S_OK and null when none does.
    static HRESULT CreateTranscoderItem(CKMTranscoderItemConfigurator* pItemConfigurator,
                                        std::unique_ptr<CKMTranscoderItem>* ppTranscoderItem);
};
