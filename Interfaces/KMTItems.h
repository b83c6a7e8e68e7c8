// What a job converts: the tree of items with their metadata and options, the configurators that take sources and
// targets, and the description of one source.
//
// Whoever receives a BSTR or an interface pointer frees it.
#pragma once

#include <KavoServices.h>

struct IKMTranscoderOptions;
struct IKMTCallbackProgress;

// Metadata of items

inline constexpr wchar_t KMT_METADATA_ITEM_TYPE[] = L"KMT.MetaData.Item.Type"; // KMT_ITEM_TYPE_…
inline constexpr wchar_t KMT_METADATA_TITLE[] = L"KMT.MetaData.Title";
inline constexpr wchar_t KMT_METADATA_ARTIST[] = L"KMT.MetaData.Artist";
inline constexpr wchar_t KMT_METADATA_ALBUM[] = L"KMT.MetaData.Album";
inline constexpr wchar_t KMT_METADATA_GENRE[] = L"KMT.MetaData.Genre";
inline constexpr wchar_t KMT_METADATA_COMPOSER[] = L"KMT.MetaData.Composer";
inline constexpr wchar_t KMT_METADATA_COMMENT[] = L"KMT.MetaData.Comment";
inline constexpr wchar_t KMT_METADATA_TRACKNUMBER[] = L"KMT.MetaData.TrackNumber";
inline constexpr wchar_t KMT_METADATA_PRODUCTIONYEAR[] = L"KMT.MetaData.ProductionYear";
inline constexpr wchar_t KMT_METADATA_DURATION[] = L"KMT.MetaData.Duration"; // whole seconds
inline constexpr wchar_t KMT_METADATA_GRACENOTE_FILEID[] = L"KMT.MetaData.GraceNote.FileId";
inline constexpr wchar_t KMT_METADATA_GRACENOTE_EXTDATA[] = L"KMT.MetaData.GraceNote.ExtData";
inline constexpr wchar_t KMT_METADATA_ALBUMARTIST[] = L"KMT.MetaDta.AlbumArtist";
inline constexpr wchar_t KMT_METADATA_STREAMFORMAT[] = L"KMT.MetaData.StreamFormat";
inline constexpr wchar_t KMT_METADATA_STREAMLANGUAGE[] = L"KMT.MetaData.StreamLanguage";

inline constexpr wchar_t KMT_ITEM_TYPE_ROOT[] = L"Item.Type.Root";
inline constexpr wchar_t KMT_ITEM_TYPE_FILE[] = L"Item.Type.File";
inline constexpr wchar_t KMT_ITEM_TYPE_STREAMVIDEO[] = L"Item.Type.StreamVideo";
inline constexpr wchar_t KMT_ITEM_TYPE_STREAMAUDIO[] = L"Item.Type.StreamAudio";
inline constexpr wchar_t KMT_ITEM_TYPE_STREAMSUBPICTURE[] = L"Item.Type.StreamSubpicture";

// Metadata of Blu-ray items; durations in milliseconds

inline constexpr wchar_t KMT_BDITEM_METADATA_TYPE[] = L"BdItem.MetaData.Type";
inline constexpr wchar_t KMT_BDITEM_METADATA_ID[] = L"BdItem.MetaData.Id";
inline constexpr wchar_t KMT_BDITEM_METADATA_NAME[] = L"BdItem.MetaData.Name";
inline constexpr wchar_t KMT_BDITEM_METADATA_DURATION[] = L"BdItem.MetaData.Duration";
inline constexpr wchar_t KMT_BDITEM_METADATA_STREAM_PID[] = L"BdItem.MetaData.Stream.PID";
inline constexpr wchar_t KMT_BDITEM_METADATA_AUDIO_ISO639ALPHA2[] = L"BdItem.MetaData.Audio.ISO639Alpha2";

inline constexpr wchar_t KMT_BDITEM_METADATA_TYPE_TITLE[] = L"BdItem.MetaData.Type.Title";
inline constexpr wchar_t KMT_BDITEM_METADATA_TYPE_TITLEMULTIANGLE[] = L"BdItem.MetaData.Type.TitleMultiAngle";
inline constexpr wchar_t KMT_BDITEM_METADATA_TYPE_ANGLE[] = L"BdItem.MetaData.Type.Angle";
inline constexpr wchar_t KMT_BDITEM_METADATA_TYPE_STREAMVIDEO[] = L"BdItem.MetaData.Type.StreamVideo";
inline constexpr wchar_t KMT_BDITEM_METADATA_TYPE_STREAMAUDIO[] = L"BdItem.MetaData.Type.StreamAudio";

// Metadata of DVD items (languages: KMTVideoDiscs.h); durations in milliseconds. What tells about the picture is there
// after an analysis. A title with angles has neither a duration nor a profile: its angles have them.

inline constexpr wchar_t KMT_DVDITEM_METADATA_TYPE[] = L"DvdItem.MetaData.Type";
inline constexpr wchar_t KMT_DVDITEM_METADATA_NAME[] = L"DvdItem.MetaData.Name";
inline constexpr wchar_t KMT_DVDITEM_METADATA_DURATION[] = L"DvdItem.MetaData.Duration";
inline constexpr wchar_t KMT_DVDITEM_METADATA_VIDEO_FRAMERATE[] = L"DvdItem.MetaData.Video.FrameRate";
inline constexpr wchar_t KMT_DVDITEM_METADATA_VIDEO_TELECINE[] = L"DvdItem.MetaData.Video.Telecine";
inline constexpr wchar_t KMT_DVDITEM_METADATA_VIDEO_INTERLACED[] = L"DvdItem.MetaData.Video.Interlaced";
inline constexpr wchar_t KMT_DVDITEM_METADATA_VIDEO_TOPFIELDFIRST[] = L"DvdItem.MetaData.Video.TopFieldFirst";
inline constexpr wchar_t KMT_DVDITEM_METADATA_VIDEO_WIDTH[] = L"DvdItem.MetaData.Video.Width";
inline constexpr wchar_t KMT_DVDITEM_METADATA_VIDEO_HEIGHT[] = L"DvdItem.MetaData.Video.Height";
inline constexpr wchar_t KMT_DVDITEM_METADATA_VIDEO_CROPTOP[] = L"DvdItem.MetaData.Video.CropTop";
inline constexpr wchar_t KMT_DVDITEM_METADATA_VIDEO_CROPLEFT[] = L"DvdItem.MetaData.Video.CropLeft";
inline constexpr wchar_t KMT_DVDITEM_METADATA_VIDEO_CROPRIGHT[] = L"DvdItem.MetaData.Video.CropRight";
inline constexpr wchar_t KMT_DVDITEM_METADATA_VIDEO_CROPBOTTOM[] = L"DvdItem.MetaData.Video.CropBottom";

inline constexpr wchar_t KMT_DVDITEM_METADATA_TYPE_TITLE[] = L"DvdItem.MetaData.Type.Title";
inline constexpr wchar_t KMT_DVDITEM_METADATA_TYPE_TITLEMULTIANGLE[] = L"DvdItem.MetaData.Type.TitleMultiAngle";
inline constexpr wchar_t KMT_DVDITEM_METADATA_TYPE_ANGLE[] = L"DvdItem.MetaData.Type.Angle";
inline constexpr wchar_t KMT_DVDITEM_METADATA_TYPE_CHAPTER[] = L"DvdItem.MetaData.Type.Chapter";
inline constexpr wchar_t KMT_DVDITEM_METADATA_TYPE_STREAMVIDEO[] = L"DvdItem.MetaData.Type.StreamVideo";
inline constexpr wchar_t KMT_DVDITEM_METADATA_TYPE_STREAMAUDIO[] = L"DvdItem.MetaData.Type.StreamAudio";
inline constexpr wchar_t KMT_DVDITEM_METADATA_TYPE_STREAMSUBTITLE[] = L"DvdItem.MetaData.Type.StreamSubtitle";

// The item tree

struct IKMTranscoderItemConfigurator : IUnknown
{
    static constexpr IID iid = "{8DB830C9-3FAB-45A2-93C7-F12E2349BE24}"_guid;
    // A copy of the item's metadata.
    virtual HRESULT GetItemMetaData(IKMCFPropertyView** ppMetaData) = 0;
    virtual HRESULT GetItemOptions(IKMTranscoderOptions** ppOptions) = 0;
    virtual HRESULT GetChildCount(LONG* pCount) = 0;
    virtual HRESULT GetChildName(LONG index, BSTR* pName) = 0;
    // Succeeds with null when no child has the name.
    virtual HRESULT GetChild(BSTR name, IKMTranscoderItemConfigurator** ppChild) = 0;
};

// Configurators of sources and targets

inline constexpr wchar_t KMT_CONFIGURATOR_SOURCE_FILESLIST[] =
    L"KMT.Configurator.Source.FilesList..{AC731C3E-B4CB-4369-9966-84BC8EA84F77}";
inline constexpr wchar_t KMT_CONFIGURATOR_SOURCE_AUDIOCD[] =
    L"KMT.Configurator.Source.AudioCd..{4005957F-31B8-4ea4-9929-0CCB503B4B15}";
inline constexpr wchar_t KMT_CONFIGURATOR_SOURCE_TIMELINE[] =
    L"KMT.Configurator.Source.Timeline..{EEFF1FFA-B69B-4420-ADC9-BAA3DA0213BF}";
inline constexpr wchar_t KMT_CONFIGURATOR_SOURCE_VIDEOBD[] =
    L"KMT.Configurator.Source.VideoBD..{AD507ED5-2C09-4020-ABA8-60DD9DCA31B5}";
inline constexpr wchar_t KMT_CONFIGURATOR_SOURCE_VIDEODVD[] =
    L"KMT.Configurator.Source.VideoDvd..{CF02FBBE-4D0C-49D1-B0F6-63B54D4CA390}";
inline constexpr wchar_t KMT_CONFIGURATOR_FOLDERPATH[] =
    L"KMT.Configurator.FolderPath..{89A43AF7-51A1-48a3-B6FE-A144745657D5}";

struct IKMTranscoderConfiguratorSourceFilesList : IUnknown
{
    static constexpr IID iid = "{BBEBF650-AFFC-4CC2-ADB6-E418EB6AA2C4}"_guid;
    virtual HRESULT GetFilesCount(LONG* pCount) = 0;
    virtual HRESULT GetFile(LONG index, BSTR* pUri) = 0;
    // Takes a path or a URI; -1 adds it at the end. A file that is missing or can't be read fails here and becomes no
    // item. Jobs stand in the order of the items.
    virtual HRESULT AddFile(LONG insertBefore, BSTR uri) = 0;
    virtual HRESULT RemoveFile(LONG index) = 0;
};

// An audio CD is named by the source's folder path (a drive, or the .cue or .bin of an image), or handed in here as an
// IKMCdRipDiscAccess of KavoDiscs.h. Its sound is encoded as it is: the rate, channels, depth and volume of a sound
// profile don't apply. Only the list transcoder has the three metadata methods.
struct IKMTranscoderConfiguratorSourceAudioCd : IUnknown
{
    static constexpr IID iid = "{D2BE5C86-EC5E-4781-AD3B-46FEF4CB059E}"_guid;
    // Null: no disc.
    virtual HRESULT SetCdRipDiscAccess(IUnknown* pDiscAccess) = 0;
    virtual HRESULT SetMetaDataFromSource(IUnknown* pMetaDataSource) = 0;
    virtual HRESULT MergeMetaDataFromSource(IUnknown* pMetaDataSource) = 0;
    virtual HRESULT RefreshMetaDataFromDisc() = 0;
};

struct IKMTranscoderConfiguratorTimeline : IUnknown
{
    static constexpr IID iid = "{EEFF1FFA-B69B-4420-ADC9-BAA3DA0213BF}"_guid;
    virtual HRESULT GetTimelinesCount(LONG* pCount) = 0;
    virtual HRESULT GetTimelineName(LONG index, BSTR* pName) = 0;
    // Takes an IStream with the project (Docs/timelines.md) or an IKaTimeline (KavoDiscs.h); -1 adds it at the end.
    virtual HRESULT AddTimeline(LONG insertBefore, IUnknown* pTimelineStream) = 0;
    virtual HRESULT RemoveTimeline(LONG index) = 0;
    // Folder of the editing engine's effects, for timelines added from now on.
    virtual HRESULT SetKaeEffectsBasePath(BSTR path) = 0;
    // Each start hands it to all items, whatever their own option says.
    virtual HRESULT SetAutoRotation(VARIANT_BOOL autoRotation) = 0;
};

struct IKMTranscoderConfiguratorFolderPath : IUnknown
{
    static constexpr IID iid = "{061E956D-49AE-49B8-909A-3EBFBE74A97E}"_guid;
    virtual HRESULT SetFolderPath(BSTR path) = 0;
    virtual HRESULT GetFolderPath(BSTR* pPath) = 0;
};

// Video discs. An opened disc can be the source of several transcoders.

inline constexpr CLSID CLSID_KMTVideoBD = "{D2A8018E-30A3-40E2-9715-520C415B7B74}"_guid;
inline constexpr CLSID CLSID_KMTVideoDvd = "{765F7CE9-ABC6-4D56-AC50-627D3A2790A4}"_guid;

struct IKMTVideoBD : IUnknown
{
    static constexpr IID iid = "{AED87717-13C9-4596-8A0F-68F5E0216171}"_guid;
    virtual HRESULT OpenVideoBD(BSTR path, IKMTCallbackProgress* pImportProgress) = 0;
    // Passed on to the Blu-ray component, which alone knows what the numbers mean.
    virtual HRESULT QueryVideoBD(LONG first, LONG second, LONG* pNumber, BSTR* pText) = 0;
    virtual HRESULT GetSourcePath(BSTR* pPath) = 0;
    virtual HRESULT GetItemConfigurator(IKMTranscoderItemConfigurator** ppRoot) = 0;
};

struct IKMTVideoDvd : IUnknown
{
    static constexpr IID iid = "{22890069-43CE-404D-8AB7-3367F6BCA83B}"_guid;
    virtual HRESULT OpenVideoDvd(BSTR path) = 0;
    virtual HRESULT GetSourcePath(BSTR* pPath) = 0;
    virtual HRESULT GetItemConfigurator(IKMTranscoderItemConfigurator** ppRoot) = 0;
};

struct IKMTranscoderConfiguratorSourceVideoBD : IUnknown
{
    static constexpr IID iid = "{B2B7B19E-1DFD-4C91-9B14-B3C1473BD788}"_guid;
    virtual HRESULT get_VideoBD(IKMTVideoBD** ppVideoBD) = 0;
    virtual HRESULT put_VideoBD(IKMTVideoBD* pVideoBD) = 0;
};

struct IKMTranscoderConfiguratorSourceVideoDvd : IUnknown
{
    static constexpr IID iid = "{2136CAE4-363C-4189-BB85-F311369DE525}"_guid;
    virtual HRESULT get_VideoDvd(IKMTVideoDvd** ppVideoDvd) = 0;
    virtual HRESULT put_VideoDvd(IKMTVideoDvd* pVideoDvd) = 0;
};

// Object information: one source as the graph factories see it

// Bits; 0 is a plain file or an audio-CD track.
enum ObjectInfoSourceFlags : LONG
{
    SourceFlagTvStream = 1,
    SourceFlagTimeline = 2,
    SourceFlagDvd = 4,
    SourceFlagBluRay = 8,
};

struct IKMRTTObjectInfo : IUnknown
{
    static constexpr IID iid = "{C0DFA5D4-1009-4F46-BD02-B63FD4F16067}"_guid;
    // Each of the next four may succeed with null.
    virtual HRESULT get_SourceUri(BSTR* pUri) = 0;
    virtual HRESULT get_CreateStream(IKMDSCreateStream** ppCreateStream) = 0;
    virtual HRESULT get_ObjectMetaData(IKMDSObjectMetaData** ppMetaData) = 0;
    // For example "CONTAINER.MPEG4{VIDEO.AVC,AUDIO.AAC}".
    virtual HRESULT get_MediaType(BSTR* pMediaType) = 0;
    virtual HRESULT get_SourceFlags(LONG* pFlags) = 0;
};

// Anything else that a source needs, by name.
struct IKMRTTObjectInfoExtension : IUnknown
{
    static constexpr IID iid = "{42E80993-9FE8-4108-BBB7-658DC1686B72}"_guid;
    // Replaces an extension of the same name and puts it at the end.
    virtual HRESULT SetExtension(BSTR name, VARIANT* pValue) = 0;
    virtual HRESULT GetExtensionCount(LONG* pCount) = 0;
    virtual HRESULT GetExtensionName(LONG index, BSTR* pName) = 0;
    virtual HRESULT GetExtension(BSTR name, VARIANT* pValue) = 0;
    virtual HRESULT RemoveExtension(BSTR name) = 0;
    virtual HRESULT RemoveAllExtensions() = 0;
};

inline constexpr wchar_t KMT_OBJECTINFOEXTENSION_TIMELINE[] =
    L"KMT.ObjectInfoExtension.Timeline..{8119797D-CEB8-4f6c-A64D-79D236466B01}";
inline constexpr wchar_t KMT_OBJECTINFOEXTENSION_CREATETVSERVERSTREAM[] =
    L"KMT.ObjectInfoExtension.CreateTvServerStream..{021E4CC0-9B4C-4E23-9CCB-38EAE026BCF6}";

struct IKMTObjectInfoExtensionTimeline : IUnknown
{
    static constexpr IID iid = "{8119797D-CEB8-4F6C-A64D-79D236466B01}"_guid;
    // A timeline of the editing engine, or an IStream that holds a saved one.
    virtual HRESULT GetTimeline(IUnknown** ppTimeline) = 0;
    // What the editing engine itself plays; a saved timeline is loaded for it.
    virtual HRESULT GetEditingTimeline(IUnknown** ppTimeline) = 0;
    virtual HRESULT GetKaeEffectsBasePath(BSTR* pPath) = 0;
};

// Implemented by clients that offer live television.
struct IKMRTTObjectInfoExtensionCreateTvStream : IUnknown
{
    static constexpr IID iid = "{A481A0DE-90A3-4A76-A4C9-A786D76A8984}"_guid;
    virtual HRESULT CreateTvStream(IUnknown** ppStream) = 0;
};
