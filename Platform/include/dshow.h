// Filter graphs: interfaces, records, media types.
#pragma once

#include <oleauto.h>

using REFERENCE_TIME = LONGLONG; // 100 ns
using OAFilterState = LONG;
using OAEVENT = LONG_PTR;

enum PIN_DIRECTION : LONG
{
    PINDIR_INPUT = 0,
    PINDIR_OUTPUT = 1,
};
enum FILTER_STATE : LONG
{
    State_Stopped = 0,
    State_Paused = 1,
    State_Running = 2,
};
enum : DWORD
{
    AM_SEEKING_CanSeekAbsolute = 1,
    AM_SEEKING_CanSeekForwards = 2,
    AM_SEEKING_CanSeekBackwards = 4,
    AM_SEEKING_CanGetCurrentPos = 8,
    AM_SEEKING_CanGetStopPos = 0x10,
    AM_SEEKING_CanGetDuration = 0x20,
    AM_SEEKING_NoPositioning = 0,
    AM_SEEKING_AbsolutePositioning = 1,
};
inline constexpr HRESULT VFW_E_NOT_CONNECTED = MakeHResult(0x80040209);
inline constexpr HRESULT VFW_E_TYPE_NOT_ACCEPTED = MakeHResult(0x8004022A);
inline constexpr HRESULT VFW_E_ALREADY_CONNECTED = MakeHResult(0x80040204);
inline constexpr HRESULT VFW_E_NO_ACCEPTABLE_TYPES = MakeHResult(0x80040207);
inline constexpr HRESULT VFW_E_INVALID_DIRECTION = MakeHResult(0x80040208);
inline constexpr HRESULT VFW_E_CANNOT_CONNECT = MakeHResult(0x80040217);
inline constexpr HRESULT VFW_E_NOT_FOUND = MakeHResult(0x80040216);
inline constexpr HRESULT VFW_E_NOT_COMMITTED = MakeHResult(0x80040211);
inline constexpr HRESULT VFW_E_WRONG_STATE = MakeHResult(0x80040227);
inline constexpr HRESULT VFW_E_NOT_STOPPED = MakeHResult(0x80040224);
inline constexpr HRESULT VFW_E_SAMPLE_TIME_NOT_SET = MakeHResult(0x80040249);
inline constexpr HRESULT VFW_E_MEDIA_TIME_NOT_SET = MakeHResult(0x80040251);
inline constexpr HRESULT VFW_E_BUFFER_OVERFLOW = MakeHResult(0x8004020D);
inline constexpr HRESULT VFW_E_ALREADY_COMMITTED = MakeHResult(0x8004020F);
inline constexpr HRESULT VFW_E_SIZENOTSET = MakeHResult(0x80040212);
inline constexpr HRESULT VFW_E_TIMEOUT = MakeHResult(0x8004022E);
inline constexpr HRESULT VFW_S_NO_STOP_TIME = 0x00040270;
inline constexpr HRESULT VFW_E_NOT_IN_GRAPH = MakeHResult(0x8004025F);
inline constexpr HRESULT VFW_S_DUPLICATE_NAME = 0x0004022D;
inline constexpr HRESULT VFW_S_STATE_INTERMEDIATE = 0x00040237;

enum : LONG
{
    EC_COMPLETE = 0x01,
    EC_USERABORT = 0x02,
    EC_ERRORABORT = 0x03,
    EC_PREPROCESS_COMPLETE = 0x56,
    EC_USER = 0x8000,
    EC_ANALYSIS_COMPLETE = EC_USER + 0x2A,
};

// ----------------------------------------------------------------------------------------------------- media types
struct AM_MEDIA_TYPE
{
    GUID majortype;
    GUID subtype;
    BOOL bFixedSizeSamples;
    BOOL bTemporalCompression;
    ULONG lSampleSize;
    GUID formattype;
    IUnknown* pUnk;
    ULONG cbFormat;
    BYTE* pbFormat; // CoTaskMem
};

struct ALLOCATOR_PROPERTIES
{
    LONG cBuffers, cbBuffer, cbAlign, cbPrefix;
};

struct BITMAPINFOHEADER
{
    DWORD biSize;
    LONG biWidth, biHeight;
    WORD biPlanes, biBitCount;
    DWORD biCompression, biSizeImage;
    LONG biXPelsPerMeter, biYPelsPerMeter;
    DWORD biClrUsed, biClrImportant;
};
static_assert(sizeof(BITMAPINFOHEADER) == 40);

struct VIDEOINFOHEADER
{
    RECT rcSource, rcTarget;
    DWORD dwBitRate, dwBitErrorRate;
    REFERENCE_TIME AvgTimePerFrame;
    BITMAPINFOHEADER bmiHeader;
};
static_assert(sizeof(VIDEOINFOHEADER) == 88 && offsetof(VIDEOINFOHEADER, bmiHeader) == 48);

#define AMINTERLACE_IsInterlaced 0x00000001
#define AMINTERLACE_1FieldPerSample 0x00000002
#define AMINTERLACE_Field1First 0x00000004
struct VIDEOINFOHEADER2
{
    RECT rcSource, rcTarget;
    DWORD dwBitRate, dwBitErrorRate;
    REFERENCE_TIME AvgTimePerFrame;
    DWORD dwInterlaceFlags, dwCopyProtectFlags;
    DWORD dwPictAspectRatioX, dwPictAspectRatioY;
    DWORD dwControlFlags, dwReserved2;
    BITMAPINFOHEADER bmiHeader;
};
static_assert(sizeof(VIDEOINFOHEADER2) == 112 && offsetof(VIDEOINFOHEADER2, dwPictAspectRatioX) == 56 &&
              offsetof(VIDEOINFOHEADER2, bmiHeader) == 72);

#define WAVE_FORMAT_PCM 1
#define WAVE_FORMAT_IEEE_FLOAT 3
#define WAVE_FORMAT_EXTENSIBLE 0xFFFE
#pragma pack(push, 1)
struct WAVEFORMATEX
{
    WORD wFormatTag, nChannels;
    DWORD nSamplesPerSec, nAvgBytesPerSec;
    WORD nBlockAlign, wBitsPerSample, cbSize;
};
struct WAVEFORMATEXTENSIBLE
{
    WAVEFORMATEX Format;
    union {
        WORD wValidBitsPerSample, wSamplesPerBlock, wReserved;
    } Samples;
    DWORD dwChannelMask;
    GUID SubFormat;
};
#pragma pack(pop)
static_assert(sizeof(WAVEFORMATEX) == 18 && sizeof(WAVEFORMATEXTENSIBLE) == 40);

constexpr DWORD MAKEFOURCC(char a, char b, char c, char d)
{
    return static_cast<BYTE>(a) | static_cast<DWORD>(static_cast<BYTE>(b)) << 8 |
           static_cast<DWORD>(static_cast<BYTE>(c)) << 16 | static_cast<DWORD>(static_cast<BYTE>(d)) << 24;
}
// The subtype of a four-character code or a wave-format tag.
constexpr GUID SubtypeFromCode(DWORD code)
{
    return {code, 0x0000, 0x0010, {0x80, 0x00, 0x00, 0xAA, 0x00, 0x38, 0x9B, 0x71}};
}

inline constexpr GUID MEDIATYPE_NULL{};
inline constexpr GUID MEDIASUBTYPE_NULL{};
inline constexpr GUID MEDIATYPE_Video = "{73646976-0000-0010-8000-00AA00389B71}"_guid;
inline constexpr GUID MEDIATYPE_Audio = "{73647561-0000-0010-8000-00AA00389B71}"_guid;
inline constexpr GUID MEDIATYPE_AnalogAudio = "{0482DEE1-7817-11CF-8A03-00AA006ECB65}"_guid;
inline constexpr GUID MEDIATYPE_Text = "{73747874-0000-0010-8000-00AA00389B71}"_guid;
inline constexpr GUID MEDIATYPE_Interleaved = "{73766169-0000-0010-8000-00AA00389B71}"_guid;
inline constexpr GUID MEDIATYPE_Midi = "{7364696D-0000-0010-8000-00AA00389B71}"_guid;
inline constexpr GUID MEDIATYPE_Stream = "{E436EB83-524F-11CE-9F53-0020AF0BA770}"_guid;
inline constexpr GUID MEDIATYPE_MPEG2_PES = "{E06D8020-DB46-11CF-B4D1-00805F6CBBEA}"_guid;
inline constexpr GUID MEDIATYPE_DVD_ENCRYPTED_PACK = "{ED0B916A-044D-11D1-AA78-00C04FC31D60}"_guid;
inline constexpr GUID MEDIATYPE_AUXLine21Data = "{670AEA80-3A82-11D0-B79B-00AA003767A7}"_guid;
inline constexpr GUID MEDIATYPE_Subtitle = "{E487EB08-6B26-4BE9-9DD3-993434D313FD}"_guid;
inline constexpr GUID MEDIATYPE_ASFStream = "{18056900-C406-11D0-A520-000000000000}"_guid;

inline constexpr GUID FORMAT_None = "{0F6417D6-C318-11D0-A43F-00A0C9223196}"_guid;
inline constexpr GUID FORMAT_VideoInfo = "{05589F80-C356-11CE-BF01-00AA0055595A}"_guid;
inline constexpr GUID FORMAT_VideoInfo2 = "{F72A76A0-EB0A-11D0-ACE4-0000C0CC16BA}"_guid;
inline constexpr GUID FORMAT_MPEGVideo = "{05589F82-C356-11CE-BF01-00AA0055595A}"_guid;
inline constexpr GUID FORMAT_MPEG2Video = "{E06D80E3-DB46-11CF-B4D1-00805F6CBBEA}"_guid;
inline constexpr GUID FORMAT_WaveFormatEx = "{05589F81-C356-11CE-BF01-00AA0055595A}"_guid;
inline constexpr GUID FORMAT_VobSubTrack = "{A33D2F7D-96BC-4337-B23B-A8B9FBC295E9}"_guid;

inline constexpr GUID MEDIASUBTYPE_YV12 = SubtypeFromCode(MAKEFOURCC('Y', 'V', '1', '2'));
inline constexpr GUID MEDIASUBTYPE_IYUV = SubtypeFromCode(MAKEFOURCC('I', 'Y', 'U', 'V'));
inline constexpr GUID MEDIASUBTYPE_I420 = SubtypeFromCode(MAKEFOURCC('I', '4', '2', '0'));
inline constexpr GUID MEDIASUBTYPE_YUY2 = SubtypeFromCode(MAKEFOURCC('Y', 'U', 'Y', '2'));
inline constexpr GUID MEDIASUBTYPE_YVYU = SubtypeFromCode(MAKEFOURCC('Y', 'V', 'Y', 'U'));
inline constexpr GUID MEDIASUBTYPE_UYVY = SubtypeFromCode(MAKEFOURCC('U', 'Y', 'V', 'Y'));
inline constexpr GUID MEDIASUBTYPE_NV12 = SubtypeFromCode(MAKEFOURCC('N', 'V', '1', '2'));
inline constexpr GUID MEDIASUBTYPE_RGB24 = "{E436EB7D-524F-11CE-9F53-0020AF0BA770}"_guid;
inline constexpr GUID MEDIASUBTYPE_RGB32 = "{E436EB7E-524F-11CE-9F53-0020AF0BA770}"_guid;
inline constexpr GUID MEDIASUBTYPE_RGB565 = "{E436EB7B-524F-11CE-9F53-0020AF0BA770}"_guid;

inline constexpr GUID MEDIASUBTYPE_PCM = SubtypeFromCode(WAVE_FORMAT_PCM);
inline constexpr GUID MEDIASUBTYPE_IEEE_FLOAT = SubtypeFromCode(WAVE_FORMAT_IEEE_FLOAT);
inline constexpr GUID MEDIASUBTYPE_MP3 = SubtypeFromCode(0x55);
inline constexpr GUID MEDIASUBTYPE_MPEG1Packet = "{E436EB80-524F-11CE-9F53-0020AF0BA770}"_guid;
inline constexpr GUID MEDIASUBTYPE_MPEG1Payload = "{E436EB81-524F-11CE-9F53-0020AF0BA770}"_guid;
inline constexpr GUID MEDIASUBTYPE_MPEG2_AUDIO = "{E06D802B-DB46-11CF-B4D1-00805F6CBBEA}"_guid;
inline constexpr GUID MEDIASUBTYPE_WAVE_AC3 = SubtypeFromCode(0x2000);
inline constexpr GUID MEDIASUBTYPE_DOLBY_AC3 = "{E06D802C-DB46-11CF-B4D1-00805F6CBBEA}"_guid;
inline constexpr GUID MEDIASUBTYPE_DOLBY_AC3_SPDIF = SubtypeFromCode(0x92);
inline constexpr GUID MEDIASUBTYPE_DTS = "{E06D8033-DB46-11CF-B4D1-00805F6CBBEA}"_guid;
inline constexpr GUID MEDIASUBTYPE_WAVE_DTS = SubtypeFromCode(0x2001);
inline constexpr GUID MEDIASUBTYPE_RAW_AAC1 = SubtypeFromCode(0xFF);
inline constexpr GUID MEDIASUBTYPE_MP4A = "{6134706D-0000-0010-8000-00AA00389B71}"_guid;
inline constexpr GUID MEDIASUBTYPE_AAC_KAVO = "{000000FF-8746-4C1B-BC94-C8F7C725E896}"_guid;
inline constexpr GUID MEDIASUBTYPE_Vorbis = "{8D2FD10B-5841-4A6B-8905-588FEC1ADED9}"_guid;
inline constexpr GUID MEDIASUBTYPE_DVD_LPCM_AUDIO = "{E06D8032-DB46-11CF-B4D1-00805F6CBBEA}"_guid;
inline constexpr GUID MEDIASUBTYPE_SDDS = "{E06D8034-DB46-11CF-B4D1-00805F6CBBEA}"_guid;

inline constexpr GUID MEDIASUBTYPE_UTF8 = "{87C0B230-03A8-4FDF-8010-B27A5848200D}"_guid;
inline constexpr GUID MEDIASUBTYPE_SSA = "{3020560F-255A-4DDC-806E-6C5CC6DCD70A}"_guid;
inline constexpr GUID MEDIASUBTYPE_ASS = "{326444F7-686F-47FF-A4B2-C8C96307B4C2}"_guid;
inline constexpr GUID MEDIASUBTYPE_USF = "{B753B29A-0A96-45BE-985F-68351D9CAB90}"_guid;
inline constexpr GUID MEDIASUBTYPE_TextKind = "{4A7450D8-F2AB-4F5C-B1E6-843E42FCB159}"_guid;
inline constexpr GUID MEDIASUBTYPE_VOBSUB = "{F7239E31-9599-4E43-8DD5-FBAF75CF37F1}"_guid;
inline constexpr GUID MEDIASUBTYPE_PGS = "{04EBA53E-9330-436C-9133-553EC87031DC}"_guid;
inline constexpr GUID MEDIASUBTYPE_DVB_SUBTITLES = "{34FFCBC3-D5B3-4171-9002-D4C60301697F}"_guid;
inline constexpr GUID MEDIASUBTYPE_DVD_SUBPICTURE = "{E06D802D-DB46-11CF-B4D1-00805F6CBBEA}"_guid;

// Kinds of byte streams (major type Stream).
inline constexpr GUID MEDIASUBTYPE_MPEG1Audio = "{E436EB87-524F-11CE-9F53-0020AF0BA770}"_guid;
inline constexpr GUID MEDIASUBTYPE_Ogg = "{D2855FA9-61A7-4DB0-B979-71F297C17A04}"_guid;
inline constexpr GUID MEDIASUBTYPE_WAVE = "{E436EB8B-524F-11CE-9F53-0020AF0BA770}"_guid;
inline constexpr GUID MEDIASUBTYPE_AIFF = "{E436EB8D-524F-11CE-9F53-0020AF0BA770}"_guid;
inline constexpr GUID MEDIASUBTYPE_Avi = "{E436EB88-524F-11CE-9F53-0020AF0BA770}"_guid;
inline constexpr GUID MEDIASUBTYPE_MPEG1System = "{E436EB84-524F-11CE-9F53-0020AF0BA770}"_guid;
inline constexpr GUID MEDIASUBTYPE_MPEG2_PROGRAM = "{E06D8022-DB46-11CF-B4D1-00805F6CBBEA}"_guid;
inline constexpr GUID MEDIASUBTYPE_MPEG2_TRANSPORT = "{E06D8023-DB46-11CF-B4D1-00805F6CBBEA}"_guid;

inline constexpr GUID TIME_FORMAT_NONE{};
inline constexpr GUID TIME_FORMAT_MEDIA_TIME = "{7B785574-8C82-11CF-BC0C-00AA00AC74F6}"_guid;

// ------------------------------------------------------------------------------------------------------ interfaces
struct IBaseFilter;
struct IPin;
struct IFilterGraph;
struct IMediaSample;

struct FILTER_INFO
{
    WCHAR achName[128];
    IFilterGraph* pGraph; // counted; null outside a graph
};
struct PIN_INFO
{
    IBaseFilter* pFilter; // counted
    PIN_DIRECTION dir;
    WCHAR achName[128];
};

// The enumerators: S_FALSE at the end.
template <class Item> struct IEnumOf : IUnknown
{
    virtual HRESULT Next(ULONG count, Item* out, ULONG* fetched) = 0;
    virtual HRESULT Skip(ULONG count) = 0;
    virtual HRESULT Reset() = 0;
};
struct IEnumPins : IEnumOf<IPin*>
{
    static constexpr IID iid = "{56A86892-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT Clone(IEnumPins** out) = 0;
};
struct IEnumFilters : IEnumOf<IBaseFilter*>
{
    static constexpr IID iid = "{56A86893-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT Clone(IEnumFilters** out) = 0;
};
struct IEnumMediaTypes : IEnumOf<AM_MEDIA_TYPE*>
{
    static constexpr IID iid = "{89C31040-846B-11CE-97D3-00AA0055595A}"_guid;
    virtual HRESULT Clone(IEnumMediaTypes** out) = 0;
};

struct IReferenceClock : IUnknown
{
    static constexpr IID iid = "{56A86897-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT GetTime(REFERENCE_TIME* time) = 0;
};

struct IMediaFilter : IPersist
{
    static constexpr IID iid = "{56A86899-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT Stop() = 0;
    virtual HRESULT Pause() = 0;
    virtual HRESULT Run(REFERENCE_TIME start) = 0;
    virtual HRESULT GetState(DWORD milliseconds, FILTER_STATE* state) = 0;
    virtual HRESULT SetSyncSource(IReferenceClock* clock) = 0;
    virtual HRESULT GetSyncSource(IReferenceClock** clock) = 0;
};

struct IBaseFilter : IMediaFilter
{
    static constexpr IID iid = "{56A86895-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT EnumPins(IEnumPins** out) = 0;
    virtual HRESULT FindPin(LPCWSTR id, IPin** out) = 0;
    virtual HRESULT QueryFilterInfo(FILTER_INFO* info) = 0;
    virtual HRESULT JoinFilterGraph(IFilterGraph* graph, LPCWSTR name) = 0;
    virtual HRESULT QueryVendorInfo(LPWSTR* info) = 0;
};

struct IPin : IUnknown
{
    static constexpr IID iid = "{56A86891-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT Connect(IPin* receiver, const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT ReceiveConnection(IPin* connector, const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT Disconnect() = 0;
    virtual HRESULT ConnectedTo(IPin** out) = 0;
    virtual HRESULT ConnectionMediaType(AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT QueryPinInfo(PIN_INFO* info) = 0;
    virtual HRESULT QueryDirection(PIN_DIRECTION* direction) = 0;
    virtual HRESULT QueryId(LPWSTR* id) = 0;
    virtual HRESULT QueryAccept(const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT EnumMediaTypes(IEnumMediaTypes** out) = 0;
    virtual HRESULT QueryInternalConnections(IPin** pins, ULONG* count) = 0;
    virtual HRESULT EndOfStream() = 0;
    virtual HRESULT BeginFlush() = 0;
    virtual HRESULT EndFlush() = 0;
    virtual HRESULT NewSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate) = 0;
};

#define AM_GBF_NOWAIT 4
struct IMemAllocator : IUnknown
{
    static constexpr IID iid = "{56A8689C-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT SetProperties(ALLOCATOR_PROPERTIES* request, ALLOCATOR_PROPERTIES* actual) = 0;
    virtual HRESULT GetProperties(ALLOCATOR_PROPERTIES* properties) = 0;
    virtual HRESULT Commit() = 0;
    virtual HRESULT Decommit() = 0;
    virtual HRESULT GetBuffer(IMediaSample** sample, REFERENCE_TIME* start, REFERENCE_TIME* end, DWORD flags) = 0;
    virtual HRESULT ReleaseBuffer(IMediaSample* sample) = 0;
};

struct IMemInputPin : IUnknown
{
    static constexpr IID iid = "{56A8689D-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT GetAllocator(IMemAllocator** out) = 0;
    virtual HRESULT NotifyAllocator(IMemAllocator* allocator, BOOL readOnly) = 0;
    virtual HRESULT GetAllocatorRequirements(ALLOCATOR_PROPERTIES* properties) = 0;
    virtual HRESULT Receive(IMediaSample* sample) = 0;
    virtual HRESULT ReceiveMultiple(IMediaSample** samples, LONG count, LONG* processed) = 0;
    virtual HRESULT ReceiveCanBlock() = 0;
};

struct IMediaSample : IUnknown
{
    static constexpr IID iid = "{56A8689A-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT GetPointer(BYTE** out) = 0;
    virtual LONG GetSize() = 0;
    virtual HRESULT GetTime(REFERENCE_TIME* start, REFERENCE_TIME* end) = 0;
    virtual HRESULT SetTime(REFERENCE_TIME* start, REFERENCE_TIME* end) = 0;
    virtual HRESULT IsSyncPoint() = 0;
    virtual HRESULT SetSyncPoint(BOOL isSyncPoint) = 0;
    virtual HRESULT IsPreroll() = 0;
    virtual HRESULT SetPreroll(BOOL isPreroll) = 0;
    virtual LONG GetActualDataLength() = 0;
    virtual HRESULT SetActualDataLength(LONG length) = 0;
    virtual HRESULT GetMediaType(AM_MEDIA_TYPE** type) = 0;
    virtual HRESULT SetMediaType(AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT IsDiscontinuity() = 0;
    virtual HRESULT SetDiscontinuity(BOOL discontinuity) = 0;
    virtual HRESULT GetMediaTime(LONGLONG* start, LONGLONG* end) = 0;
    virtual HRESULT SetMediaTime(LONGLONG* start, LONGLONG* end) = 0;
};

struct IFilterGraph : IUnknown
{
    static constexpr IID iid = "{56A8689F-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT AddFilter(IBaseFilter* filter, LPCWSTR name) = 0;
    virtual HRESULT RemoveFilter(IBaseFilter* filter) = 0;
    virtual HRESULT EnumFilters(IEnumFilters** out) = 0;
    virtual HRESULT FindFilterByName(LPCWSTR name, IBaseFilter** out) = 0;
    virtual HRESULT ConnectDirect(IPin* output, IPin* input, const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT Reconnect(IPin* pin) = 0;
    virtual HRESULT Disconnect(IPin* pin) = 0; // one side only
    virtual HRESULT SetDefaultSyncSource() = 0;
};

struct IGraphBuilder : IFilterGraph
{
    static constexpr IID iid = "{56A868A9-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT Connect(IPin* output, IPin* input) = 0;
    virtual HRESULT Render(IPin* output) = 0;
    virtual HRESULT RenderFile(LPCWSTR path, LPCWSTR playList) = 0;
    virtual HRESULT AddSourceFilter(LPCWSTR path, LPCWSTR name, IBaseFilter** out) = 0;
    virtual HRESULT SetLogFile(DWORD_PTR file) = 0;
    virtual HRESULT Abort() = 0;
    virtual HRESULT ShouldOperationContinue() = 0;
};
inline constexpr CLSID CLSID_FilterGraph = "{E436EBB3-524F-11CE-9F53-0020AF0BA770}"_guid;

struct IMediaControl : IDispatch
{
    static constexpr IID iid = "{56A868B1-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT Run() = 0;
    virtual HRESULT Pause() = 0;
    virtual HRESULT Stop() = 0;
    virtual HRESULT GetState(LONG milliseconds, OAFilterState* state) = 0;
    virtual HRESULT RenderFile(BSTR path) = 0;
    virtual HRESULT AddSourceFilter(BSTR path, IDispatch** out) = 0;
    virtual HRESULT get_FilterCollection(IDispatch** out) = 0;
    virtual HRESULT get_RegFilterCollection(IDispatch** out) = 0;
    virtual HRESULT StopWhenReady() = 0;
};

struct IMediaEvent : IDispatch
{
    static constexpr IID iid = "{56A868B6-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT GetEventHandle(LONG_PTR* handle) = 0;
    virtual HRESULT GetEvent(LONG* code, LONG_PTR* parameter1, LONG_PTR* parameter2, LONG milliseconds) = 0;
    virtual HRESULT WaitForCompletion(LONG milliseconds, LONG* code) = 0;
    virtual HRESULT CancelDefaultHandling(LONG code) = 0;
    virtual HRESULT RestoreDefaultHandling(LONG code) = 0;
    virtual HRESULT FreeEventParams(LONG code, LONG_PTR parameter1, LONG_PTR parameter2) = 0;
};
struct IMediaEventEx : IMediaEvent
{
    static constexpr IID iid = "{56A868C0-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT SetNotifyWindow(LONG_PTR window, LONG message, LONG_PTR data) = 0;
    virtual HRESULT SetNotifyFlags(LONG flags) = 0;
    virtual HRESULT GetNotifyFlags(LONG* flags) = 0;
};
struct IMediaEventSink : IUnknown
{
    static constexpr IID iid = "{56A868A2-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT Notify(LONG code, LONG_PTR parameter1, LONG_PTR parameter2) = 0;
};

struct IMediaSeeking : IUnknown
{
    static constexpr IID iid = "{36B73880-C2C8-11CF-8B46-00805F6CEF60}"_guid;
    virtual HRESULT GetCapabilities(DWORD* capabilities) = 0;
    virtual HRESULT CheckCapabilities(DWORD* capabilities) = 0;
    virtual HRESULT IsFormatSupported(const GUID* format) = 0;
    virtual HRESULT QueryPreferredFormat(GUID* format) = 0;
    virtual HRESULT GetTimeFormat(GUID* format) = 0;
    virtual HRESULT IsUsingTimeFormat(const GUID* format) = 0;
    virtual HRESULT SetTimeFormat(const GUID* format) = 0;
    virtual HRESULT GetDuration(LONGLONG* duration) = 0;
    virtual HRESULT GetStopPosition(LONGLONG* stop) = 0;
    virtual HRESULT GetCurrentPosition(LONGLONG* current) = 0;
    virtual HRESULT ConvertTimeFormat(LONGLONG* target, const GUID* targetFormat, LONGLONG source,
                                      const GUID* sourceFormat) = 0;
    virtual HRESULT SetPositions(LONGLONG* current, DWORD currentFlags, LONGLONG* stop, DWORD stopFlags) = 0;
    virtual HRESULT GetPositions(LONGLONG* current, LONGLONG* stop) = 0;
    virtual HRESULT GetAvailable(LONGLONG* earliest, LONGLONG* latest) = 0;
    virtual HRESULT SetRate(double rate) = 0;
    virtual HRESULT GetRate(double* rate) = 0;
    virtual HRESULT GetPreroll(LONGLONG* preroll) = 0;
};

struct IMediaPosition : IDispatch
{
    static constexpr IID iid = "{56A868B2-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT get_Duration(double* seconds) = 0;
    virtual HRESULT put_CurrentPosition(double seconds) = 0;
    virtual HRESULT get_CurrentPosition(double* seconds) = 0;
    virtual HRESULT get_StopTime(double* seconds) = 0;
    virtual HRESULT put_StopTime(double seconds) = 0;
    virtual HRESULT get_PrerollTime(double* seconds) = 0;
    virtual HRESULT put_PrerollTime(double seconds) = 0;
    virtual HRESULT put_Rate(double rate) = 0;
    virtual HRESULT get_Rate(double* rate) = 0;
    virtual HRESULT CanSeekForward(LONG* can) = 0;
    virtual HRESULT CanSeekBackward(LONG* can) = 0;
};

struct IFileSourceFilter : IUnknown
{
    static constexpr IID iid = "{56A868A6-0AD4-11CE-B03A-0020AF0BA770}"_guid;
    virtual HRESULT Load(LPCOLESTR path, const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT GetCurFile(LPOLESTR* path, AM_MEDIA_TYPE* type) = 0;
};
struct IFileSinkFilter : IUnknown
{
    static constexpr IID iid = "{A2104830-7C70-11CF-8BCE-00AA00A3F1A6}"_guid;
    virtual HRESULT SetFileName(LPCOLESTR name, const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT GetCurFile(LPOLESTR* path, AM_MEDIA_TYPE* type) = 0;
};
struct IFileSinkFilter2 : IFileSinkFilter
{
    static constexpr IID iid = "{00855B90-CE1B-11D0-BD4F-00A0C911CE86}"_guid;
    virtual HRESULT SetMode(DWORD flags) = 0;
    virtual HRESULT GetMode(DWORD* flags) = 0;
};
#define AM_FILE_OVERWRITE 1

#define AM_FILTER_MISC_FLAGS_IS_RENDERER 1
struct IAMFilterMiscFlags : IUnknown
{
    static constexpr IID iid = "{2DD74950-A890-11D1-ABE8-00A0C905F375}"_guid;
    virtual ULONG GetMiscFlags() = 0;
};

struct IAMGraphBuilderCallback : IUnknown
{
    static constexpr IID iid = "{4995F511-9DDB-4F12-BD3B-F04611807B79}"_guid;
    virtual HRESULT SelectedFilter(IMoniker* moniker) = 0;
    virtual HRESULT CreatedFilter(IBaseFilter* filter) = 0;
};

struct ICodecAPI : IUnknown
{
    static constexpr IID iid = "{901DB4C7-31CE-41A2-85DC-8FA0BF41B8DA}"_guid;
    virtual HRESULT IsSupported(const GUID* api) = 0;
    virtual HRESULT IsModifiable(const GUID* api) = 0;
    virtual HRESULT GetParameterRange(const GUID* api, VARIANT* minimum, VARIANT* maximum, VARIANT* step) = 0;
    virtual HRESULT GetParameterValues(const GUID* api, VARIANT** values, ULONG* count) = 0;
    virtual HRESULT GetDefaultValue(const GUID* api, VARIANT* value) = 0;
    virtual HRESULT GetValue(const GUID* api, VARIANT* value) = 0;
    virtual HRESULT SetValue(const GUID* api, VARIANT* value) = 0;
};

inline constexpr CLSID CLSID_SystemDeviceEnum = "{62BE5D10-60EB-11D0-BD3B-00A0C911CE86}"_guid;
struct ICreateDevEnum : IUnknown
{
    static constexpr IID iid = "{29840822-5B84-11D0-BD3B-00A0C911CE86}"_guid;
    virtual HRESULT CreateClassEnumerator(REFCLSID category, IEnumMoniker** out, DWORD flags) = 0;
};

// ------------------------------------------------------------------------------------------- handling media types
void FreeMediaType(AM_MEDIA_TYPE& type);   // what it holds, not the record
void DeleteMediaType(AM_MEDIA_TYPE* type); // null allowed
HRESULT CopyMediaType(AM_MEDIA_TYPE* target, const AM_MEDIA_TYPE* source);
AM_MEDIA_TYPE* CreateMediaType(const AM_MEDIA_TYPE* source);
