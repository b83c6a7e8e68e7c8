// What the timeline transcoder converts: a root, and an item for each project of the editing engine.
#pragma once

#include "KMTTranscoder/Helper/Timelines.h"
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorBase.h"
#include "Runtime/KMRuntimeLogger.h"

class CKMItemConfiguratorTimelineRoot : public CKMItemConfiguratorBase
{
public:
    static HRESULT Create(CKMItemConfiguratorTimelineRoot** ppRoot) { return CreateRoot(ppRoot); }
    HRESULT Initialize() { return InitializeRoot(); }

    // Loads the project; -1 adds it at the end. The path may be null.
    HRESULT AddChildItemConfigurator(LONG lInsertBefore, BSTR bstrUri, BSTR bstrKaeEffectsBasePath);
    // Takes a timeline object in place of a stream too.
    HRESULT AddChildItemConfigurator(LONG lInsertBefore, IUnknown* pTimelineStream, BSTR bstrKaeEffectsBasePath);
};

class CKMItemConfiguratorTimeline : public CKMItemConfiguratorBase
{
public:
    HRESULT Initialize(BSTR bstrUri, BSTR bstrKaeEffectsBasePath)
    {
        return InitializeFromUri(bstrUri, bstrKaeEffectsBasePath);
    }
    // A stream is loaded first.
    HRESULT Initialize(IUnknown* pTimeline, BSTR bstrKaeEffectsBasePath);

    CComPtr<IKaTimeline> GetTimeline() const { return m_pTimeline; }
    CComBSTR GetKaeEffectsBasePath() const { return m_bstrKaeEffectsBasePath; }
    bool IsVideo() const { return m_bVideo; }
    const std::wstring& GetSourceUri() const { return m_strSourceUri; } // empty unless it came from a file

private:
    HRESULT InitializeFromUri(BSTR bstrUri, BSTR bstrKaeEffectsBasePath);
    HRESULT InitializeFromStream(IStream* pTimelineStream, BSTR bstrKaeEffectsBasePath);
    // They log as their caller.
    HRESULT AddPictureOptions(const KMRuntimeLogger::Location& location = KMRuntimeLogger::Location::current());
    HRESULT AddCommonOptions(const TimelineFacts& facts,
                             const KMRuntimeLogger::Location& location = KMRuntimeLogger::Location::current());

    std::wstring m_strSourceUri;
    bool m_bVideo = false;
    CComPtr<IKaTimeline> m_pTimeline;
    CComBSTR m_bstrKaeEffectsBasePath;
    LONGLONG m_llStart = 0; // what a project in a stream tells the subtitle option
};
