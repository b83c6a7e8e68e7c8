// The family's disc components. Slots count the three methods of IUnknown as 0 to 2.
#pragma once

#include <KavoServices.h>

// -------------------------------------------------------------------------------------------------------- audio CD
inline constexpr wchar_t KMCDRIP_TRACKTYPE_AUDIOTRACK[] = L"KMCdRip.TrackType.AudioTrack";

// Audio has blocks of 2352 bytes: 588 stereo samples of 16 bits.
struct IKMCdRipBlockAccess : IUnknown
{
    static constexpr IID iid = "{5A0C7C3E-2D0B-4E0E-9C4A-6B1D3F5E7A01}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    // Success with 0 bytes: nothing more.
    virtual HRESULT ReadBlocks(ULONG first, ULONG count, ULONG bufferSize, BYTE* buffer, ULONG* bytesRead,
                               ULONG reserved) = 0;
};
struct IKMCdRipTrackInfo : IUnknown
{
    static constexpr IID iid = "{5A0C7C3E-2D0B-4E0E-9C4A-6B1D3F5E7A02}"_guid;
    virtual HRESULT GetTrackType(BSTR* type) = 0;
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    virtual HRESULT GetTrackMetaData(IKMCFPropertyView** metaData) = 0;
    virtual HRESULT GetFirstBlock(LONG* block) = 0;
    virtual HRESULT GetTrackLength(LONG* blocks) = 0;
    virtual HRESULT GetBlockSize(LONG* bytes) = 0;
};
struct IKMCdRipDiscInfo : IUnknown
{
    static constexpr IID iid = "{5A0C7C3E-2D0B-4E0E-9C4A-6B1D3F5E7A03}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    virtual HRESULT GetDiscMetaData(IKMCFPropertyView** metaData) = 0;
    virtual HRESULT GetTrackCount(LONG* count) = 0; // of all types
    virtual HRESULT GetTrackInfo(LONG index, IKMCdRipTrackInfo** track) = 0;
};
// An opened disc: from the factory below, or the client's own.
struct IKMCdRipDiscAccess : IUnknown
{
    static constexpr IID iid = "{AC983F64-362A-4401-9EDC-8FFC2C555BE0}"_guid;
    virtual HRESULT GetDiscInfo(IKMCdRipDiscInfo** disc) = 0;
    virtual HRESULT GetBlockAccess(IKMCdRipBlockAccess** blocks) = 0;
};
inline constexpr CLSID CLSID_KMCdRipDiscAccessFactory = "{062A09B4-6BAB-4694-9199-A717DB3EB466}"_guid;
struct IKMCdRipDiscAccessFactory : IUnknown
{
    static constexpr IID iid = "{819F4EA6-E2E5-4F95-A8D1-0EDE05B93753}"_guid;
    virtual HRESULT CreateDiscAccessFromDrive(BSTR path, LONG reserved, IUnknown* unused, IKMCdRipDiscAccess** out) = 0;
};

// ----------------------------------------------------------------------------------------------- music recognition
// Objects that clients hand in. Tracks count from 0.
struct IGracenoteDiscConfiguration : IUnknown
{
    static constexpr IID iid = "{D30B2B64-F9C9-4B28-B401-3A6399C82497}"_guid;
    virtual HRESULT GetTrackConfiguration(LONG track, IUnknown** configuration) = 0;
};
struct IGracenoteDiscMetaData : IUnknown
{
    static constexpr IID iid = "{BFE68D6B-5227-458B-9185-0EA275FDF5A0}"_guid;
    virtual HRESULT GetDiscMetaData(IKMCFPropertyView** metaData) = 0;
    KAVO_SLOT(4)
    virtual HRESULT GetTrackMetaData(LONG track, IKMCFPropertyView** metaData) = 0;
};

// -------------------------------------------------------------------------------------------------- editing engine
// Docs/timelines.md describes the project text and what is rendered from it. Indexes count from 0; one past the end
// gives E_INVALIDARG.
enum KaTimelineGroupType : LONG
{
    KaTimelineGroup_Video = 0,
    KaTimelineGroup_Audio = 1,
};
// What a group is rendered to. A 0 that is put stands for the project's own value.
struct KaTimelineOutputFormat
{
    LONG kind; // KaTimelineGroupType
    LONG reserved1;
    LONG width, height;
    LONGLONG timePerFrame; // 100 ns
    LONG reserved2[4];
    LONG sampleRate, bitsPerSample, channels;
    LONG reserved3;
};
static_assert(sizeof(KaTimelineOutputFormat) == 56 && offsetof(KaTimelineOutputFormat, timePerFrame) == 16 &&
              offsetof(KaTimelineOutputFormat, sampleRate) == 40);

struct IKaTimelineSource : IUnknown
{
    static constexpr IID iid = "{7E1D52B4-6C3A-4F58-9B07-2A4C8D91E301}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    virtual HRESULT get_MediaName(BSTR* name) = 0; // the clip's file
};
struct IKaTimelineTrack : IUnknown
{
    static constexpr IID iid = "{55027492-018A-47C4-8E23-D2998D6C58AB}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    virtual HRESULT GetSource(LONG index, IKaTimelineSource** source) = 0;
};
// Answers IKaTimelineTrack.
struct IKaTimelineVTrack : IUnknown
{
    static constexpr IID iid = "{7E1D52B4-6C3A-4F58-9B07-2A4C8D91E302}"_guid;
};
struct IKaTimelineGroup : IUnknown
{
    static constexpr IID iid = "{7E1D52B4-6C3A-4F58-9B07-2A4C8D91E303}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    virtual HRESULT GetVTrack(LONG index, IKaTimelineVTrack** track) = 0; // of audio groups too
    KAVO_SLOT(8)
    virtual HRESULT get_Type(LONG* type) = 0; // KaTimelineGroupType
    KAVO_SLOT(10)
    virtual HRESULT get_OutputFormat(KaTimelineOutputFormat* format) = 0;
    virtual HRESULT put_OutputFormat(KaTimelineOutputFormat format) = 0;
};
// Also answers IKaTimelineDuration.
struct IKaTimeline : IUnknown
{
    static constexpr IID iid = "{FDFA5B03-4473-4FC8-A612-9885A7FD5E2A}"_guid;
    virtual HRESULT GetEditingObject(IUnknown** object) = 0;
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    virtual HRESULT get_GroupsCount(LONG* count) = 0;
    virtual HRESULT GetGroup(LONG index, IKaTimelineGroup** group) = 0;
};
struct IKaTimelineDuration : IUnknown
{
    static constexpr IID iid = "{149C5763-1949-4DC3-8235-4A2F88F0ADB8}"_guid;
    virtual HRESULT get_Duration(LONGLONG* duration) = 0; // 100 ns
};

inline constexpr CLSID CLSID_KaTimelineCreator = "{08763E54-05E7-4B12-B3DF-57F6E2444B02}"_guid;
struct IKaTimelineCreator : IUnknown
{
    static constexpr IID iid = "{B1872620-35D5-459C-99EB-A09117C707A0}"_guid;
    virtual HRESULT CreateTimeline(LONG reserved, IKaTimeline** timeline) = 0; // an empty one
};
inline constexpr CLSID CLSID_KaTimelineLoader = "{AA8D5BA2-7971-429A-9ABB-7512007842D5}"_guid;
// A project that is refused, with ERROR_INVALID_DATA, leaves the timeline as it was. Also answers
// IKaTimelineLoaderFault.
struct IKaTimelineLoader : IUnknown
{
    static constexpr IID iid = "{F56C73D8-8287-4DBE-A21D-F92A71E2E81B}"_guid;
    virtual HRESULT LoadFromFile(IKaTimeline* timeline, BSTR project) = 0; // path or file URL
    KAVO_SLOT(4)
    virtual HRESULT LoadFromStream(IKaTimeline* timeline, IStream* stream) = 0; // from its start
    virtual HRESULT SaveToStream(IKaTimeline* timeline, IStream** stream) = 0;
};
struct IKaTimelineLoaderFault : IUnknown
{
    static constexpr IID iid = "{7D5C2A31-5E0B-4B66-9D2C-1B7C4F0E93A8}"_guid;
    virtual HRESULT GetText(BSTR* text) = 0; // why the last project was refused; empty when it wasn't
};
inline constexpr CLSID CLSID_EffectManager = "{18DBDF84-FE38-4E80-9AA7-A0EFAB1B3000}"_guid;
struct IKaConfigPath : IUnknown
{
    static constexpr IID iid = "{D0BFF19C-C956-4B94-8ED9-6E96EEF1C6B1}"_guid;
    virtual HRESULT PutPath(BSTR folder) = 0;
};

enum KaEditingEngineError : LONG
{
    KaEditingError_None = 0,
    KaEditingError_NoMediaFile = 1,
    KaEditingError_NoStream = 2,
    KaEditingError_EndsEarly = 3,
};
// Called on any thread. For an error in a clip, the number is its index in its group and the context its path.
struct IKaEditingEngineErrorEventHandler : IUnknown
{
    static constexpr IID iid = "{750B4553-2651-4C34-9F58-06533F7B577A}"_guid;
    virtual HRESULT OnEditingEngineErrorText(const WCHAR* text, LONG number, LONG errorCode, BSTR context) = 0;
    virtual HRESULT OnEditingEngineErrorId(GUID id, LONG errorCode, BSTR context) = 0;
};

// The source filter that renders a timeline.
inline constexpr CLSID CLSID_KaEditingEngineFilter = "{20ABDB5A-9F0E-4DB7-AD33-B2B0C3F572BA}"_guid;
inline constexpr LONG KAS_ProduceMode = 1;
inline constexpr LONG KAS_Dnt_Interpolate = 2;
struct IKaEditingEngineFilter : IUnknown
{
    static constexpr IID iid = "{9402416C-8810-4CE7-B9EC-BAEDC7687F40}"_guid;
    // Makes the pins, the picture's first, in the formats that the groups have now.
    virtual HRESULT LoadTimeline(IKaTimeline* timeline) = 0;
};
struct IKaEngineModeEx : IUnknown
{
    static constexpr IID iid = "{2F9A3B58-6039-4743-8FD8-2312207AEEDC}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT put_EngineMode(LONG mode) = 0;
};
struct IKaEngineSetting : IUnknown
{
    static constexpr IID iid = "{DD35B4DA-D68B-4403-BDEB-A8BC91AD5BC8}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    virtual HRESULT put_DeinterlaceMethod(LONG method) = 0;
    KAVO_SLOT(9)
    virtual HRESULT put_ErrorAction(BOOL action) = 0; // rendering goes on either way
    virtual HRESULT put_ErrorHandler(IKaEditingEngineErrorEventHandler* handler) = 0;
    virtual HRESULT put_EnableRotation(VARIANT_BOOL enable) = 0; // on at first
};
using IKaEditingEngineSettings = IKaEngineSetting;
