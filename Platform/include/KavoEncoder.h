// The MP4/AVC/HEVC encoder component: profiles, parameter sets, the renderer. Slots count the three methods of IUnknown
// as 0 to 2.
#pragma once

#include <KavoFilters.h>

namespace KavoDigital
{
// These class ids differ only in the first field, and the tail comes back in KavoFilters.h for the
// crop and wrapper helpers. One wrong digit there still parses but names another component.
inline constexpr CLSID CLSID_KavoDigital_EnumProfiles = "{40000004-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr CLSID CLSID_KavoDigital_ParamSet = "{40000001-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr CLSID CLSID_KavoDigital_Renderer = "{00000002-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr CLSID CLSID_KavoDigital_Chapters = "{00000016-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr CLSID CLSID_KavoDigital_PluginLoader = "{00000019-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr CLSID CLSID_KavoDigital_PluginProxy = "{0000001A-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr CLSID CLSID_KavoDigital_AVCSharedEnc = "{0000002F-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr CLSID CLSID_KavoDigital_MPEG4Enc = "{00000015-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr CLSID CLSID_KavoDigital_MP4Muxer = "{00000005-E965-440D-9C3E-E04704629F99}"_guid;
} // namespace KavoDigital

// The id sits in the type as a constant, so callers write IParamSet::iid and need no __uuidof. A
// value is addressed by key and group together, so the same key may stand in two groups.
struct IParamSet : IUnknown
{
    static constexpr IID iid = "{8868837C-7400-4929-A4BA-7A05BAA66288}"_guid;
    // S_FALSE passes SUCCEEDED, so a caller has to compare with S_OK before it uses the VARIANT.
    virtual HRESULT GetValue(const char* key, VARIANT* value, const char* group) = 0; // S_FALSE: missing
    virtual HRESULT SetValue(const char* key, const VARIANT* value, const char* group) = 0;
};
struct IObjectParamSet : IUnknown
{
    static constexpr IID iid = "{0F2B56E7-0493-444B-8D78-EA3B48481688}"_guid;
    virtual HRESULT SetParamSet(IParamSet* set, const char* group = nullptr) = 0;
    // Since this is the live set, a SetValue on it reaches the object without another SetParamSet.
    // The caller releases the pointer.
    virtual HRESULT GetParamSet(IParamSet** set, const char* group = nullptr) = 0; // the live set
};
struct IObjectStore : IUnknown
{
    static constexpr IID iid = "{F5CBB84B-FF3A-49C5-A8C1-850C21A9B2B0}"_guid;
    virtual HRESULT AddObject(BSTR name, IUnknown* object) = 0;
    // The Windows headers define GetObject as a macro, so the compiler may see GetObjectW here.
    // That does no harm as long as implementers and callers include the same headers; the slot
    // stays 4.
    virtual HRESULT GetObject(BSTR name, IUnknown** object) = 0;
};
struct KDParamEntry
{
    char* key;
    char* group; // null: the null group
    VARIANT value;
};
// Next stands in slot 7, after four placeholders. A walk calls Reset, then Next for as long as it
// returns exactly S_OK, and gives each entry to FreeEntry before the record is used again.
struct IKDParamEnumerator : IUnknown
{
    static constexpr IID iid = "{801EEF3E-8302-4DB0-9747-FB5D66BF5488}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    virtual HRESULT Next(KDParamEntry* entry) = 0; // S_OK while there is one
    virtual HRESULT Reset() = 0;
    virtual HRESULT FreeEntry(KDParamEntry* entry) = 0;
};

// The numbering is this component's own. Constant is 2 here, 0 in KoEncBitrateMode and 1 in
// MpegVideoEncoderParams, so a mode has to be translated and never cast from one to the other.
enum KDRateControlMode : LONG
{
    KDRateControl_Average = 0,
    KDRateControl_Variable = 1,
    KDRateControl_Constant = 2,
    KDRateControl_TwoPassFirst = 3,
    KDRateControl_TwoPassSecond = 4,
};
// The placeholders keep GetName in slot 7, SetRateControlMode in 11 and Clone in 17. Dropping one
// would shift the later calls to the wrong method without a compiler error.
struct IKDProfile : IUnknown
{
    static constexpr IID iid = "{6B1E4C70-2C5D-4F0B-9B1E-7D8A3F5C6E01}"_guid;
    virtual HRESULT GetId(GUID* id) = 0;
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    virtual HRESULT GetName(BSTR* name) = 0;
    KAVO_SLOT(8)
    KAVO_SLOT(9)
    KAVO_SLOT(10)
    virtual HRESULT SetRateControlMode(LONG mode) = 0;
    KAVO_SLOT(12)
    KAVO_SLOT(13)
    KAVO_SLOT(14)
    KAVO_SLOT(15)
    KAVO_SLOT(16)
    virtual HRESULT Clone(IKDProfile** out) = 0;
};
// Open chooses the profiles that GetCount and GetItem then work on, while Create takes a profile
// directly by its id. Profiles come back as counted pointers, which the caller releases.
struct IEnumProfiles : IUnknown
{
    static constexpr IID iid = "{3E41CB53-126F-4269-8A42-2118D2D2AE88}"_guid;
    virtual HRESULT Create(REFGUID id, IKDProfile** out) = 0;
    virtual HRESULT Open(BSTR path) = 0; // null: the standard profiles
    KAVO_SLOT(5)
    virtual HRESULT GetCount(LONG* count) = 0;
    virtual HRESULT GetItem(LONG index, IKDProfile** out) = 0;
};
struct IEnumProfilesView : IUnknown
{
    static constexpr IID iid = "{22BCDFBC-1C9C-49A2-A2F7-0A632E1CE100}"_guid;
    virtual HRESULT SetViewGuid(REFGUID view) = 0;
};
struct IKDBitrateLimits : IUnknown
{
    static constexpr IID iid = "{85319B92-6FC4-4D69-9AA4-BCD2E4EBFD15}"_guid;
    virtual HRESULT GetBitrateLimits(LONG width, LONG height, ULONG timeIncrement, ULONG timeResolution,
                                     LONG interlaced, ULONG* minimum, ULONG* maximum, ULONG* unused, LONG stream) = 0;
};
struct IKDProfileBitrate : IUnknown
{
    static constexpr IID iid = "{4DEDDACA-56D7-41E9-AEAE-B94486ED0266}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    KAVO_SLOT(8)
    KAVO_SLOT(9)
    KAVO_SLOT(10)
    virtual HRESULT SetBitrate(ULONG bitrate, LONG stream, LONG constant) = 0;
};
// One record can cover several sample rates. With 44100 at bit 7 and 48000 at bit 8, a record for
// both has 0x180 in sampleRates. The channel field is a code as well: 4 means six channels.
struct KDAudioFormatRecord
{
    LONG channels; // code: 2 = 2, 3 = 4, 4 = 6, 5 = 8 channels, any other 1
    LONG reserved0;
    ULONG sampleRates; // bits 0-11: 8000 11025 12000 16000 22050 24000 32000 44100 48000 64000 88200 96000
    LONG bitrate;      // 0: none
    LONG reserved1;
    char codec[256];
    char mode[256];
};
// Five LONG-sized fields make 20 bytes, and two texts of 256 bytes bring that to 532. The records
// arrive as one array, so a wrong size would misread the second and later ones.
static_assert(sizeof(KDAudioFormatRecord) == 532 && offsetof(KDAudioFormatRecord, codec) == 20);
struct IKDAudioFormats : IUnknown
{
    static constexpr IID iid = "{A8E25D3D-6E1E-4198-B1CB-98FA86F02466}"_guid;
    virtual HRESULT GetAudioFormats(ULONG* count, KDAudioFormatRecord** records) = 0; // CoTaskMem
};

// Groups of texts; lists and texts belong to the object that hands them out.
struct KDCapabilityEntry
{
    LPWSTR name;
    LPWSTR value;
};
// Next is in slot 4, unlike the usual COM enumerators, which have it in slot 3. The texts in a
// fetched entry are borrowed: copy them to keep them, and don't free them.
struct IKDCapabilityList : IUnknown
{
    static constexpr IID iid = "{6B1E4C70-2C5D-4F0B-9B1E-7D8A3F5C6E02}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT Next(ULONG count, KDCapabilityEntry* entry, ULONG* fetched) = 0;
};
struct KDCapabilityGroup
{
    LONG reserved[4];
    // Check for null before querying for IKDCapabilityList.
    IUnknown* list; // an IKDCapabilityList or null
};
struct IKDCapabilityGroups : IUnknown
{
    static constexpr IID iid = "{6B1E4C70-2C5D-4F0B-9B1E-7D8A3F5C6E03}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT Next(ULONG count, KDCapabilityGroup* group, ULONG* fetched) = 0;
};
struct KDHardwareAccelerationValue
{
    BSTR key;
    BSTR value;
};
struct IKDHardwareAcceleration : IUnknown
{
    static constexpr IID iid = "{2B3AD5C5-7C5E-4F2E-B5A3-F8711E0EEEE8}"_guid;
    virtual HRESULT GetCapabilities(BSTR area, LONG reserved, IUnknown** groups) = 0; // an IKDCapabilityGroups
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    virtual HRESULT SetValues(ULONG count, KDHardwareAccelerationValue* values) = 0;
};
struct IKDProfileExchange : IUnknown
{
    static constexpr IID iid = "{EF64E227-D74E-48F1-A2A0-6503FCF65E77}"_guid;
    virtual HRESULT GetProfile(IKDProfile** out) = 0;
    virtual HRESULT SetProfile(IKDProfile* profile) = 0;
};

namespace KavoDigital
{
enum SyncMode : LONG
{
    // Off is 2, so a zeroed variable doesn't switch syncing off.
    SyncMode_Off = 2,
};
struct IKDRenderer : IUnknown
{
    static constexpr IID iid = "{322451A7-9AF5-42BB-9121-2D9F58093FAA}"_guid;
    virtual HRESULT SetPreview(BOOL preview) = 0;
    KAVO_SLOT(4)
    virtual HRESULT SetSync(SyncMode mode) = 0;
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    KAVO_SLOT(8)
    KAVO_SLOT(9)
    KAVO_SLOT(10)
    virtual HRESULT GetInnerGraph(IFilterGraph** out) = 0;
};
} // namespace KavoDigital

// A chapter has a start but no end. At 90 seconds the start is 900000000.
struct IKDChapterList : IUnknown
{
    static constexpr IID iid = "{F03727EE-FB2E-4D8E-9F93-57B7964FDD99}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    virtual HRESULT AddChapter(LONGLONG start, BSTR name) = 0; // 100 ns
};
// Freeing a record takes several steps: the BSTRs with SysFreeString, the block with
// CoTaskMemFree, then the record itself with CoTaskMemFree.
struct KDPluginInfo // from CoTaskMemAlloc, like its block
{
    BSTR name;
    BSTR texts[5];
    BYTE reserved[8];
    CLSID clsid;
    ULONG count;
    void* block;
};
struct IKDPluginList : IUnknown
{
    static constexpr IID iid = "{0E99C318-BE47-4CE4-9D1B-89217577D555}"_guid;
    virtual HRESULT Count(ULONG* count) = 0;
    virtual HRESULT Get(ULONG index, KDPluginInfo** info) = 0;   // new record, the caller frees it
    // As the list copies, the caller still owns info afterwards and has to free it.
    virtual HRESULT Insert(ULONG index, KDPluginInfo* info) = 0; // copies
};
