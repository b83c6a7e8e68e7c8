// What everybody needs who takes timelines of the editing engine as sources. All of it may throw.
#pragma once

#include "Interfaces/KMTItems.h"

#include <KavoDiscs.h>

#include <string>
#include <vector>

HRESULT LoadTimelineFromUri(BSTR bstrUri, IKaTimeline** ppTimeline);
// Rewinds the stream first.
HRESULT LoadTimelineFromStream(IStream* pStream, IKaTimeline** ppTimeline);
// Clients hand in a timeline object, which is taken as it is, or a stream with a saved one. E_NOINTERFACE for others.
HRESULT OpenTimeline(IUnknown* pTimelineOrStream, IKaTimeline** ppTimeline);

struct TimelineFacts
{
    bool hasVideo = false, hasAudio = false; // groups of these kinds
    LONGLONG duration = 0;                   // 100 ns
};
HRESULT DescribeTimeline(IKaTimeline* pTimeline, TimelineFacts& facts);
// The paths or URIs of all clips, each once.
std::vector<std::wstring> GetTimelineFiles(IKaTimeline* pTimeline);

// pTimeline: a timeline object or a stream. The path may be null.
HRESULT CreateObjectInfoExtensionTimeline(IUnknown* pTimeline, BSTR bstrEffectsBasePath,
                                          IKMTObjectInfoExtensionTimeline** ppExtension);
// The description of such a source for the graph factories, with that extension.
HRESULT CreateTimelineObjectInfo(IUnknown* pTimeline, BSTR bstrEffectsBasePath, bool bHasVideo,
                                 IKMRTTObjectInfo** ppObjectInfo);
// The same with a media type and metadata of the caller's.
HRESULT CreateTimelineObjectInfo(IUnknown* pTimeline, BSTR bstrEffectsBasePath, const wchar_t* wszMediaType,
                                 IKMDSObjectMetaData* pMetaData, IKMRTTObjectInfo** ppObjectInfo);
