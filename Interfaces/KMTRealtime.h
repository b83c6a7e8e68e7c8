// Realtime transcoding: encoded bytes that a client reads while they are made, at its own pace and from any position.
//
// The registry describes a source and makes a realtime profile (KMT_PROFILETYPE_REALTIME) valid for it; a starter,
// bound to the two, starts sessions. Positions and durations are in milliseconds, sizes in bytes; the only speed is 1.
//
// Interlaced sources become progressive, also with the method "Weave". When VideoDeinterlace is off and the video
// extension's DeinterlaceFlag is "None" (at first: "Always"), they keep their fields in MPEG-2, and in AVC, where no
// player is told.
//
// Films above 2048 pixels are limited side by side, and the pixel's shape makes up for it: 4K becomes 2048 x 2048. Set
// both sides for square pixels.
//
// Live television: describe it with SourceFlagTvStream, a media type and metadata that have a "VIDEO" stream, and set
// the extension KMT_OBJECTINFOEXTENSION_CREATETVSERVERSTREAM to an IKMRTTObjectInfoExtensionCreateTvStream. That makes
// an IKMTvStream for each session. Such a session has no duration and can't be moved.
#pragma once

#include "KMTItems.h"
#include "KMTProfiles.h"

#include <KavoTv.h>

struct IKMRTTTranscoderSessionStats : IUnknown
{
    static constexpr IID iid = "{1AFC0145-060A-4199-97BD-79EA3B2ECA3F}"_guid;
    virtual HRESULT GetDuration(LONGLONG* pDuration) = 0; // -1: not known
    // Of the whole output, wherever the session began; E_FAIL without a duration. FLV needs both bitrates set for it.
    virtual HRESULT GetEstimatedTargetSize(LONGLONG* pSize) = 0;
    // How far the source is encoded, which is ahead of what has been read.
    virtual HRESULT GetCurrentPosition(LONGLONG* pPosition) = 0;
    virtual HRESULT GetCurrentSpeed(double* pSpeed) = 0;
};

struct IKMRTTTranscoderSessionRealtime : IUnknown
{
    static constexpr IID iid = "{3F527A16-5C8C-4E69-ACF5-571ECCF15725}"_guid;
    virtual HRESULT CanSetCurrentPosition(LONGLONG position, VARIANT_BOOL* pCan) = 0;
    // Drops what is unread, also after the end or a failure; what follows is a new stream from that position. Only
    // Windows Media doesn't repeat a header that has been read, except at position 0. E_FAIL for a refused position,
    // and the stream goes on.
    virtual HRESULT SetCurrentPosition(LONGLONG position) = 0;
    virtual HRESULT CanSetCurrentSpeed(double speed, VARIANT_BOOL* pCan) = 0;
    virtual HRESULT SetCurrentSpeed(double speed) = 0;
};

struct IKMRTTTranscoderSessionStarterRealtime : IUnknown
{
    static constexpr IID iid = "{655A220C-70C2-452B-804B-CDD656856841}"_guid;
    virtual HRESULT CanStartTranscoderRealtime(LONGLONG start, double speed, VARIANT_BOOL* pCan) = 0;
    // Opens the source. The next start takes this session, at the position given here.
    virtual HRESULT PrepareTranscoderRealtime(LONGLONG start, double speed,
                                              IKMRTTTranscoderSessionRealtime** ppSession) = 0;
    // Each start, from any thread, gives a session of its own, which lives while one of the three is held; ppSession
    // may be null.
    //
    // Read waits until its buffer is full, for a minute at most. Go on until it gives no byte: then it succeeds at the
    // end of the stream (or after a silent minute), and fails when the stream broke off. LPCM is little-endian.
    virtual HRESULT StartTranscoderRealtime(LONGLONG start, double speed, ISequentialStream** ppSequentialStream,
                                            IKMRTTTranscoderSessionStats** ppStats,
                                            IKMRTTTranscoderSessionRealtime** ppSession) = 0;
};

// Starters of sound and films answer it too.
inline constexpr CLSID CLSID_KMRTTStreamWrapperFactory = "{1154753E-1C9C-428A-BC31-536B14A166BC}"_guid;
struct IKMRTTStreamWrapperFactory : IUnknown
{
    static constexpr IID iid = "{04778190-6697-47FC-BD0F-F4B3C4E23E05}"_guid;
    // A stream that tells the estimated size and also answers IKMDSStreamSeekInfo. Its bytes can end earlier or later,
    // so the size is no Content-Length. A seek goes to the time that is as far into the duration, but no later than 5 s
    // before the end.
    virtual HRESULT CreateStreamFromTranscoderSession(ISequentialStream* pSequentialStream,
                                                      IKMRTTTranscoderSessionStats* pStats,
                                                      IKMRTTTranscoderSessionRealtime* pSession,
                                                      IStream** ppStream) = 0;
};

// A client may register one of its own.
struct IKMRTTTranscoder : IUnknown
{
    static constexpr IID iid = "{05A51EC9-678B-466B-9F52-4E5603E584DA}"_guid;
    virtual HRESULT CreateTranscoderSessionStarterRealtime(IKMRTTObjectInfo* pObjectInfo,
                                                           IKMTranscoderProfile* pProfile,
                                                           IKMRTTTranscoderSessionStarterRealtime** ppStarter) = 0;
    virtual HRESULT CanCreateTranscoderSessionStarterRealtime(IKMRTTObjectInfo* pObjectInfo,
                                                              IKMTranscoderProfile* pProfile, VARIANT_BOOL* pCan) = 0;
    virtual HRESULT CreateValidProfileFromProfile(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                                  IKMTranscoderProfile** ppValidProfile) = 0;
};

inline constexpr CLSID CLSID_KMRTTTranscoderRegistry = "{805164C5-0A51-49BC-AC04-8D6593EEA7E6}"_guid;
struct IKMRTTTranscoderRegistry : IUnknown
{
    static constexpr IID iid = "{C092E55D-8D23-4715-9087-F5D772108DEB}"_guid;
    // It is asked before all earlier ones.
    virtual HRESULT RegisterTranscoder(IKMRTTTranscoder* pTranscoder) = 0;
    // Each of the first four may be null: what is missing is asked of the source. flags: SourceFlag…, 0 for a file or
    // a stream.
    virtual HRESULT CreateObjectInfo(BSTR uri, IKMDSCreateStream* pCreateStream, IKMDSObjectMetaData* pMetaData,
                                     BSTR mediaType, LONG flags, IKMRTTObjectInfo** ppObjectInfo) = 0;
    // pTimeline: a timeline with pictures, or an IStream with a saved one. A width or height of 0 in the profile
    // becomes the timeline's, for FLV both.
    virtual HRESULT CreateObjectInfoFromTimeline(IUnknown* pTimeline, BSTR effectsBasePath,
                                                 IKMTranscoderProfile* pProfile, IKMRTTObjectInfo** ppObjectInfo) = 0;
    // E_FAIL when no transcoder takes the two. Names of sound want a source of sound, names of films one of pictures.
    // FLV wants both: the session of a source that lacks one doesn't start.
    virtual HRESULT CreateTranscoderSessionStarterRealtime(IKMRTTObjectInfo* pObjectInfo,
                                                           IKMTranscoderProfile* pProfile,
                                                           IKMRTTTranscoderSessionStarterRealtime** ppStarter) = 0;
    virtual HRESULT CanCreateTranscoderSessionStarterRealtime(IKMRTTObjectInfo* pObjectInfo,
                                                              IKMTranscoderProfile* pProfile, VARIANT_BOOL* pCan) = 0;
    // A copy with defaults for what is 0 and the nearest possible values for the rest; E_FAIL when there is none.
    virtual HRESULT CreateValidProfileFromProfile(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                                  IKMTranscoderProfile** ppValidProfile) = 0;
};

// Bytes of a stream that is being written, in order.
struct IKMPCSequentialReader : IUnknown
{
    static constexpr IID iid = "{F44BD3B3-D08A-488D-B54E-0B776189516E}"_guid;
    // S_OK: all bytes asked for; S_FALSE: fewer, at the end of the stream or of the time (milliseconds, or INFINITE).
    virtual HRESULT Read(BYTE* buffer, ULONG count, ULONG* read, DWORD timeout) = 0;
    virtual HRESULT IsEndOfStream(VARIANT_BOOL* end) = 0;
};
