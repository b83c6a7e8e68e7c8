// The family's services beside the engine: logger service, DLL host, URI access, common framework, metadata, system
// information, subtitle engine. Slots count the three methods of IUnknown as 0 to 2. A VARIANT for a result must be
// initialized.
#pragma once

#include <KavoSlot.h>
#include <oleauto.h>

// -------------------------------------------------------------------------------------------------- runtime logger
struct IKMRuntimeLogger : IUnknown
{
    static constexpr IID iid = "{14AB8D36-E802-4597-A36E-50157516D2E1}"_guid;
    virtual HRESULT Log(LONG severity, BSTR category, LONG process, LONG thread, BSTR file, LONG line, BSTR function,
                        BSTR message) = 0;
    virtual HRESULT LogProfile(LONG severity, BSTR category, LONG process, BSTR file, LONG line, BSTR function,
                               BSTR profile, ULONGLONG calls, double first, double longest, double total) = 0;
    virtual HRESULT LogVariable(LONG severity, BSTR category, LONG process, LONG thread, BSTR className, LONGLONG owner,
                                BSTR variable, BSTR value, VARIANT_BOOL alive) = 0;
};
struct IKMRuntimeLoggerQuestion : IUnknown
{
    static constexpr IID iid = "{BEE42572-D519-4DEC-9A1C-26B186DE29B1}"_guid;
    virtual HRESULT AskQuestion(LONG severity, BSTR category, LONG process, LONG thread, BSTR file, LONG line,
                                BSTR function, BSTR question, BSTR second, LONG defaultAnswer, LONG* answer) = 0;
};
struct IKMRuntimeLoggerDump : IUnknown
{
    static constexpr IID iid = "{75C3C29B-8990-41F2-904B-8C5A4178CE42}"_guid;
    virtual HRESULT LogWithDump(LONG severity, BSTR category, LONG process, LONG thread, BSTR file, LONG line,
                                BSTR function, BSTR message) = 0;
};

// -------------------------------------------------------------------------------------------------------- DLL host
inline constexpr DISPID DISPID_KMDllHost_CreateObject = 0xF20; // one text " TargetCLSID={…}", answers VT_UNKNOWN

// ------------------------------------------------------------------------------------------------ common framework
// A list of texts; its constant view is a face of its own.
struct IKMCFConstStringList : IUnknown
{
    static constexpr IID iid = "{D2F0C6A1-5B7E-4C39-9E43-6F1B7C0A9D10}"_guid;
    virtual HRESULT GetCount(LONG* count) = 0;
    virtual HRESULT GetItem(LONG index, BSTR* text) = 0;
};
inline constexpr CLSID CLSID_KMCFStringList = "{8FA621A8-EC44-40FB-A37F-9DCFCAEF2A64}"_guid;
struct IKMCFStringList : IUnknown
{
    static constexpr IID iid = "{84DCE33E-7598-44D5-982B-7E13479591C3}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    virtual HRESULT Add(BSTR text) = 0;
    KAVO_SLOT(9)
    KAVO_SLOT(10)
    virtual HRESULT GetConstAccessor(IKMCFConstStringList** out) = 0;
};

// Values of a property holder: each kind has its interface; a value is created by its type name.
struct IKMCFPropertyType : IUnknown
{
    static constexpr IID iid = "{3F0C8A52-7E1D-4B64-8D0A-1C5B92E7F411}"_guid;
    virtual HRESULT GetTypeName(BSTR* name) = 0;
};
struct IKMCFPropertyValue : IUnknown
{
    static constexpr IID iid = "{3F0C8A52-7E1D-4B64-8D0A-1C5B92E7F412}"_guid;
    virtual HRESULT GetType(IKMCFPropertyType** type) = 0;
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    KAVO_SLOT(7)
};
struct IKMCFPropertyValueLong : IKMCFPropertyValue // "KMCF.PVT.Long"
{
    static constexpr IID iid = "{F301C645-2FFE-41AF-8E42-F40C34F260B9}"_guid;
    virtual HRESULT GetValue(LONG* value) = 0;
    virtual HRESULT SetValue(LONG value) = 0;
};
struct IKMCFPropertyValueString : IKMCFPropertyValue // "KMCF.PVT.String"
{
    static constexpr IID iid = "{A0083E5A-12F0-4EA2-AD54-6102E5EB3FDF}"_guid;
    virtual HRESULT GetValue(BSTR* value) = 0;
    virtual HRESULT SetValue(BSTR value) = 0;
};
struct IKMCFPropertyValueDouble : IKMCFPropertyValue // "KMCF.PVT.Double"
{
    static constexpr IID iid = "{A8789909-143A-41BB-B9FE-89F84C6548B2}"_guid;
    virtual HRESULT GetValue(double* value) = 0;
    virtual HRESULT SetValue(double value) = 0;
};
struct IKMCFPropertyValueDimension : IKMCFPropertyValue // "KMCF.PVT.Dimension": "Width" and "Height" are Longs
{
    static constexpr IID iid = "{6EBFCE2E-3F3B-42BE-A543-052F0E278628}"_guid;
    virtual HRESULT GetSubValue(BSTR name, IKMCFPropertyValue** value) = 0;
    virtual HRESULT SetSubValue(BSTR name, IKMCFPropertyValue* value) = 0;
};

// What a client sees of a collection; discs, CD tracks and clients hand in the same.
struct IKMCFPropertyViewEnumerator : IUnknown
{
    static constexpr IID iid = "{3F0C8A52-7E1D-4B64-8D0A-1C5B92E7F413}"_guid;
    virtual HRESULT Next(VARIANT_BOOL* current) = 0; // the first call goes to the first entry
    virtual HRESULT GetName(BSTR* name) = 0;
    virtual HRESULT GetValue(VARIANT* value) = 0;
};
struct IKMCFPropertyView : IUnknown
{
    static constexpr IID iid = "{D9DC05AD-BFB3-4EE9-BB52-7CE373D050DF}"_guid;
    virtual HRESULT Read(BSTR name, VARIANT* value) = 0; // E_INVALIDARG: there is none
    virtual HRESULT GetEnumerator(IKMCFPropertyViewEnumerator** out) = 0;
};
// Named values that can be changed, such as the tags of an item.
inline constexpr CLSID CLSID_KMCFPropertyCollection = "{CDF2DC2A-6EF6-4806-A4A8-C1878DB3AE1A}"_guid;
struct IKMCFPropertyCollection : IUnknown
{
    static constexpr IID iid = "{F91E119B-0DF0-4BB1-8BC9-0038B94A4A37}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    virtual HRESULT Add(BSTR name, VARIANT value) = 0;    // takes the place of a value of that name
    virtual HRESULT GetView(IKMCFPropertyView** out) = 0; // to read them, or to hand them in
};

// Named values of several types. Ask it for IKMCFTypedContainer, which reads one in a single call.
struct IKMCFPropertyHolder : IUnknown
{
    static constexpr IID iid = "{3F0C8A52-7E1D-4B64-8D0A-1C5B92E7F414}"_guid;
    virtual HRESULT GetValue(BSTR name, IKMCFPropertyValue** value) = 0; // null when absent
    virtual HRESULT CreateValue(BSTR type, IKMCFPropertyValue** value) = 0;
    virtual HRESULT SetValue(BSTR name, IKMCFPropertyValue* value) = 0;
    virtual HRESULT GetPropertyCollection(IKMCFPropertyCollection** out) = 0;
};
// The same properties by type; optional on a holder.
struct IKMCFTypedContainer : IUnknown
{
    static constexpr IID iid = "{C5E8248C-637C-4CD9-BC04-D18888E136E2}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    KAVO_SLOT(8)
    KAVO_SLOT(9)
    KAVO_SLOT(10)
    KAVO_SLOT(11)
    virtual HRESULT SetString(BSTR name, BSTR value) = 0;
    virtual HRESULT SetLong(BSTR name, LONG value) = 0;
    KAVO_SLOT(14)
    KAVO_SLOT(15)
    KAVO_SLOT(16)
    KAVO_SLOT(17)
    virtual HRESULT SetDimension(BSTR name, LONG width, LONG height) = 0;
    KAVO_SLOT(19)
    virtual HRESULT GetString(BSTR name, BSTR* value) = 0;
    virtual HRESULT GetLong(BSTR name, LONG* value) = 0;
    KAVO_SLOT(22)
    virtual HRESULT GetDouble(BSTR name, double* value) = 0;
    KAVO_SLOT(24)
    KAVO_SLOT(25)
    KAVO_SLOT(26)
    KAVO_SLOT(27)
    virtual HRESULT HasProperty(BSTR name, VARIANT_BOOL* has) = 0;
};

// ------------------------------------------------------------------------------------------------- object metadata
// What is known about a source as a whole and about each of its streams, under the names at the end of this header.
struct IKMDSObjectMetaData : IUnknown
{
    static constexpr IID iid = "{6ADE587F-2A95-4616-8FC3-CB15CD5AADDF}"_guid;
    virtual HRESULT GetGeneralMetaData(IKMCFPropertyHolder** out) = 0;
    virtual HRESULT GetStreamMetaData(LONG index, IKMCFPropertyHolder** out) = 0;
    virtual HRESULT GetStreamCount(LONG* count) = 0;
    virtual HRESULT AddStream(LONG index) = 0; // -1: at the end
};
inline constexpr CLSID CLSID_KMDSObjectMetaDataFactory = "{6DDE464D-BC7D-420E-A24D-55B89084C32B}"_guid;
struct IKMDSObjectMetaDataFactory : IUnknown
{
    static constexpr IID iid = "{4F6C962C-B6E0-45A5-BE63-DBB67D8A9258}"_guid;
    virtual HRESULT CreateObjectMetaData(IKMDSObjectMetaData** out) = 0; // an empty one
};
inline constexpr CLSID CLSID_KMDSMetaDataExtractor = "{DACE6A42-9423-4FF7-9712-A158A19B65EE}"_guid;
// Reads what a file tells about itself into object metadata from the factory above.
struct IKMDSMetaDataExtractor : IUnknown
{
    static constexpr IID iid = "{6B998740-DF04-4ACD-990C-D6FA0F01078A}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    // names: the string list or its constant view, null = all; source: an IStream
    virtual HRESULT Extract(IUnknown* names, IUnknown* source, IKMDSObjectMetaData* out) = 0;
};

// ------------------------------------------------------------------------------------------------------ URI access
inline constexpr CLSID CLSID_KMDSUriAccessFactory = "{8DEF38CF-43CC-44C3-A8D8-A69395CE9022}"_guid;
// Opens a path or URI for one purpose, a KMDS_ACCESSOR_…; the answer is VT_UNKNOWN with that accessor's interface.
struct IKMDSUriAccessFactory : IUnknown
{
    static constexpr IID iid = "{0337F680-61BB-4D47-AE3D-195DFF936E6E}"_guid;
    virtual HRESULT OpenUriAs(BSTR uri, BSTR accessor, VARIANT* out) = 0;
};
inline constexpr wchar_t KMDS_ACCESSOR_CREATE_STREAM[] = L"KMDS.Accessor.CreateStream";
inline constexpr wchar_t KMDS_ACCESSOR_GET_OBJECT_MEDIA_TYPE[] = L"KMDS.Accessor.GetObjectMediaType";
inline constexpr wchar_t KMDS_ACCESSOR_GET_OBJECT_META_DATA[] = L"KMDS.Accessor.GetObjectMetaData";
inline constexpr wchar_t KMDS_ACCESSOR_GET_PARENT_INFO[] = L"KMDS.Accessor.GetParentInfoForUri";
inline constexpr wchar_t KMDS_ACCESSOR_DIRECTORY[] = L"KMDS.Accessor.Directory";
inline constexpr wchar_t KMDS_ACCESSOR_SOURCE_INFO[] = L"KMDS.Accessor.SourceInfo";
enum KMDSStreamAccess : LONG
{
    StreamAccessModeRead = 1,
    StreamAccessModeWrite = 2, // the file is created or emptied
};
enum KMDSStreamShare : LONG // what others may do meanwhile
{
    StreamShareModeRead = 1,
    StreamShareModeWrite = 2,
};
enum KMDSStreamCreation : LONG
{
    SC_UseDefault = 1,
};
// Each call gives a new stream over the same source. A client may implement it for a source without a URI.
struct IKMDSCreateStream : IUnknown
{
    static constexpr IID iid = "{39291607-E7DD-4A69-BA45-71156E2846B8}"_guid;
    virtual HRESULT CreateStream(IStream** out) = 0; // for reading
    virtual HRESULT CreateStreamEx(LONG access, LONG share, IStream** out) = 0;
};
struct IKMDSCreateStream2 : IKMDSCreateStream
{
    static constexpr IID iid = "{F8B06904-186D-43D3-9842-6C9B034A9EC3}"_guid;
    virtual HRESULT CreateStreamEx2(LONG creation, IStream** out) = 0; // for reading
};
struct IKMDSGetObjectMediaType : IUnknown
{
    static constexpr IID iid = "{483F24E9-5CDF-49AF-B130-E52347C1E6A1}"_guid;
    virtual HRESULT GetObjectMediaType(LONG mode, BSTR* text) = 0; // the mode can be 0
};
struct IKMDSGetObjectMetaDataSimple : IUnknown
{
    static constexpr IID iid = "{24081B7F-5039-45CC-B063-860A7F3C5A19}"_guid;
    virtual HRESULT GetObjectMetaData(LONG mode, IKMDSObjectMetaData** out) = 0; // the same
};
struct IKMDSGetObjectMetaData : IUnknown
{
    static constexpr IID iid = "{4044BAE5-733A-4E6B-BEB9-FC01C41BCAC8}"_guid;
    virtual HRESULT GetObjectMetaData(LONG mode, IKMCFConstStringList* names, IKMDSObjectMetaData** out) = 0;
};
struct IKMDSDirectory : IUnknown
{
    static constexpr IID iid = "{9069664E-745A-4A9B-ADCA-675FA137C56C}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    virtual HRESULT OpenEntryAs(BSTR entry, BSTR accessor, VARIANT* out) = 0;
};
struct IKMDSGetParentInfoForUri : IUnknown
{
    static constexpr IID iid = "{BF4DAAD1-67E0-40CF-8B8E-05AB147979EF}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT GetParentDirectory(IKMDSDirectory** out) = 0;
    virtual HRESULT GetEntryId(BSTR* id) = 0;
};
struct IKMDSSourceInfo : IUnknown
{
    static constexpr IID iid = "{B265EBBC-27FD-434D-B247-548404B72DBB}"_guid;
    virtual HRESULT GetUri(BSTR* uri) = 0;
};
struct IKMDSVirtualDirectoryItem : IUnknown
{
    static constexpr IID iid = "{3F0C8A52-7E1D-4B64-8D0A-1C5B92E7F415}"_guid;
};
struct IKMDSVirtualDirectory : IUnknown // answers IKMDSDirectory too
{
    static constexpr IID iid = "{3F0C8A52-7E1D-4B64-8D0A-1C5B92E7F416}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    virtual HRESULT AppendChildWithId(IKMDSVirtualDirectoryItem* item, BSTR id, BSTR name) = 0;
};
inline constexpr CLSID CLSID_KMDSVirtualDirectoryFactory = "{67CE680C-9310-4515-83E7-27CF29B1BF80}"_guid;
struct IKMDSVirtualDirectoryFactory : IUnknown
{
    static constexpr IID iid = "{5F752A5C-0099-4C51-B3A5-B4A329815D6B}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    KAVO_SLOT(8)
    virtual HRESULT CreateVirtualDirectoryItemFromUri(BSTR uri, IKMDSVirtualDirectoryItem** out) = 0;
    virtual HRESULT CreateVirtualDirectory(IKMDSVirtualDirectory** out) = 0;
};
struct IKMDSStreamSeekInfo : IUnknown // format 1: bytes, 2: 100 ns
{
    static constexpr IID iid = "{0A826ABB-EF3E-42B0-8322-3DD31720CCCD}"_guid;
    virtual HRESULT GetCapabilities(LONG format, LONG* capabilities) = 0;
    virtual HRESULT GetAvailableRange(LONG format, LONGLONG* start, LONGLONG* end) = 0;
    virtual HRESULT GetSeekableRange(LONG format, LONGLONG* start, LONGLONG* end) = 0;
    virtual HRESULT SetCurrentPosition(LONG format, LONGLONG position, LONG origin) = 0;
    virtual HRESULT GetCurrentPosition(LONG format, LONGLONG* position) = 0;
    virtual HRESULT GetLength(LONG format, LONGLONG* length) = 0;
};

// ------------------------------------------------------------------------------------------------ metadata library
// Plain objects of "KaMetaData.dll"; the containers are the caller's, the library calls them.
namespace KaMetaData
{
struct MetaDataIntPair
{
    LONG first, second;
};
struct IStringReceiver
{
    virtual LONG Receive(const WCHAR* text) = 0;
};
struct IDataReceiver
{
    virtual LONG Receive(const void* data, ULONG size) = 0;
};

struct IPropertyContainer
{
    virtual ULONG AddRef() = 0;
    virtual ULONG Release() = 0;
    virtual bool HasProperty(const WCHAR* name) = 0;
    virtual LONG GetString(const WCHAR* name, IStringReceiver* receiver) = 0;
    virtual LONG GetBytes(const WCHAR* name, IDataReceiver* receiver) = 0;
    virtual LONG GetInt32(const WCHAR* name) = 0;
    virtual MetaDataIntPair GetIntPair(const WCHAR* name) = 0;
    virtual bool GetBool(const WCHAR* name) = 0;
    virtual double GetDouble(const WCHAR* name) = 0;
    virtual FILETIME GetFileTime(const WCHAR* name) = 0;
    virtual LONGLONG GetInt64(const WCHAR* name) = 0;
    virtual bool SetString(const WCHAR* name, const WCHAR* value) = 0;
    virtual bool SetBytes(const WCHAR* name, const void* data, ULONG size) = 0;
    virtual bool SetInt32(const WCHAR* name, LONG value) = 0;
    virtual bool SetIntPair(const WCHAR* name, const MetaDataIntPair& value) = 0;
    virtual bool SetBool(const WCHAR* name, bool value) = 0;
    virtual bool SetDouble(const WCHAR* name, double value) = 0;
    virtual bool SetFileTime(const WCHAR* name, const FILETIME& value) = 0;
    virtual bool SetInt64(const WCHAR* name, const LONGLONG& value) = 0;
    virtual LONG RemoveProperty(const WCHAR* name) = 0;
    virtual LONG Clear() = 0;
    virtual int GetCount() = 0;
    virtual LONG GetPropertyName(int index, IStringReceiver* receiver) = 0;
    virtual void GetValueText(int index, IStringReceiver* receiver) = 0;
    virtual void ResetUsedFlags() = 0;
    virtual void SetTrackUsage(BOOL track) = 0;
    virtual void GetUsedKeys(IDataReceiver* receiver) = 0;
    virtual void GetUnusedKeys(IDataReceiver* receiver) = 0;
    virtual HRESULT GetKeyUsage(const WCHAR* name, ULONG* usage) = 0;
    virtual ~IPropertyContainer() = default;
};

struct IMetaDataContainer
{
    virtual ULONG AddRef() = 0;
    virtual ULONG Release() = 0;
    virtual HRESULT GetGeneralMetaData(IPropertyContainer** out) = 0;
    virtual HRESULT GetStreamCount(int* count) = 0;
    virtual HRESULT GetStreamMetaData(int index, IPropertyContainer** out) = 0;
    virtual HRESULT InsertStreamMetaData(int index) = 0; // out of range: at the end
    virtual HRESULT RemoveStreamMetaData(int index) = 0;
    virtual HRESULT Clear() = 0;
    virtual ~IMetaDataContainer() = default;
};

struct IMetaDataHandler
{
    virtual HRESULT ExtractMetaDataFromStream(void* reserved, IStream* source, IMetaDataContainer* out) = 0;
    virtual HRESULT WriteToStream(IStream* target, IMetaDataContainer* data) = 0;
    virtual HRESULT WriteToFile(const WCHAR* path, IMetaDataContainer* data) = 0; // exactly S_OK: written
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    KAVO_SLOT(8)
    virtual HRESULT SetOptions(IPropertyContainer* options) = 0;
};
struct IMimeTypeDictionary
{
    KAVO_SLOT(0)
    KAVO_SLOT(1)
    KAVO_SLOT(2)
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    virtual LONG IsSame(const WCHAR* key, const WCHAR* mediaType) = 0;
};
using GetMetaDataHandler2Function = IMetaDataHandler* (*)();
using ReleaseMetaDataHandler2Function = void (*)(IMetaDataHandler*);
using GetMimeTypeDictionaryFunction = IMimeTypeDictionary* (*)();
} // namespace KaMetaData

// ---------------------------------------------------------------------------------------------- system information
struct KDSystemInformationEntry
{
    LPWSTR name; // owned by the enumerator
    LPWSTR value;
};
struct IEnumSystemInformationEntries : IUnknown
{
    static constexpr IID iid = "{3F0C8A52-7E1D-4B64-8D0A-1C5B92E7F417}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT Next(ULONG count, KDSystemInformationEntry* entry, ULONG* fetched) = 0;
};
inline constexpr CLSID CLSID_SystemInformation = "{00000022-E965-440D-9C3E-E04704629F99}"_guid;
struct ISystemInformation : IUnknown
{
    static constexpr IID iid = "{8AEE3713-E69C-4109-A9B5-C71383BD73F2}"_guid;
    virtual HRESULT GetEntries(IEnumSystemInformationEntries** out) = 0;
};

// ------------------------------------------------------------------------------------------------- subtitle engine
// Plain objects of "KaSubtitle.dll". Times in milliseconds, an end of 0 is open.
struct KaSubtitleItem
{
    virtual ~KaSubtitleItem() = default;
    std::wstring text;
    bool receiverOwns = true;
    const BYTE* data = nullptr; // belongs to the item
    LONGLONG size = 0;          // 0: text
};
struct IKaSubtitleEngine
{
    virtual void Destroy() = 0;
    virtual bool Open(const WCHAR* path, LONG reserved) = 0; // adds a track
    KAVO_SLOT(2)
    virtual bool GetNextItem(LONGLONG track, LONGLONG* start, LONGLONG* duration, KaSubtitleItem** item) = 0;
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    virtual bool GetHeaderItem(LONG track, KaSubtitleItem** item) = 0; // index-file header of VobSub
    KAVO_SLOT(9)
    KAVO_SLOT(10)
    KAVO_SLOT(11)
    KAVO_SLOT(12)
    KAVO_SLOT(13)
    virtual void SetTimeDelay(LONG track, LONG reserved, LONGLONG delay) = 0;
    KAVO_SLOT(15)
    KAVO_SLOT(16)
    virtual void GetTrackCount(LONG* count) = 0;
    KAVO_SLOT(18)
    KAVO_SLOT(19)
    KAVO_SLOT(20)
    KAVO_SLOT(21)
    KAVO_SLOT(22)
    KAVO_SLOT(23)
    KAVO_SLOT(24)
    KAVO_SLOT(25)
    KAVO_SLOT(26)
    KAVO_SLOT(27)
    KAVO_SLOT(28)
    virtual void SetFrameRate(float rate) = 0;
    virtual void SetFramerateConversion(LONG track, LONG reserved, float from, float to) = 0;
    // The new track goes on in the target; equal numbers: only the track's own range.
    virtual void SetTimeRange(LONG targetTrack, LONG newTrack, LONGLONG begin, LONGLONG end) = 0;
};
using CreateKaSubtitleFunction = LONG (*)(IKaSubtitleEngine**); // not 0: success

// ------------------------------------------------------------------------------------------------- super-resolution
// Plain objects of "Pelmora.dll" and "Vintaro.dll". This layer has neither: tests bring their own.
struct IPelmora
{
    virtual void Destroy(INT free) = 0; // 1
    KAVO_SLOT(1)
    KAVO_SLOT(2)
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    KAVO_SLOT(8)
    virtual bool CanRunOnAdapter(DWORD low, LONG high) = 0; // the adapter's LUID
};
using CreatePelmoraFunction = IPelmora* (*)();

struct VintaroCapabilities
{
    LONG canSupportAISR, driverNeedUpdate, runtimeNeedInstall, engineNeedBuild;
    char name[256]; // of the device, UTF-8
};
static_assert(sizeof(VintaroCapabilities) == 272);
struct IVintaro
{
    KAVO_SLOT(0)
    virtual HRESULT Run() = 0;
    virtual HRESULT GetCapabilities(VintaroCapabilities* capabilities) = 0;
};
using CreateVintaroFunction = IVintaro* (*)(); // never freed

// ----------------------------------------------------------------------------------------- names of object metadata
// Ask a holder for IKMCFTypedContainer; what isn't known is a failure. All names begin with "KMDS.MetaData.":
//
//     both        DurationPrecise (a double, in seconds)
//     the source  ContainerFormat ("MPEG4", "MATROSKA", …), Title, Creator, Album, AlbumArtist, Genre, Composer and
//                 Comment are texts; TrackNumber and ProductionYear are longs
//     a stream    StreamType ("VIDEO", "AUDIO", "IMAGE", "SUBPICTURE" or "SUBTITLE"), StreamFormat (the codec: "AVC",
//                 "AAC", …) and StreamLanguage ("eng", …) are texts; Channels, SampleRate in Hz and BitsPerSample (not
//                 of lossy sound) are longs; AspectRatio is a double: width / height, as it is shown. Resolution, in
//                 pixels, is an IKMCFPropertyValueDimension, which the holder's GetValue gives
