// Options of transcoders, items and progress nodes: the container that hands them out, their keys and interfaces, and
// the callbacks that clients register.
//
// Options, profiles and lists of sources can be changed at any time, from any thread. What a running job works with
// stays: a change counts for items whose turn comes later, tags until the end of the item, and a new source counts for
// the next run. Names and folders are read once: when the run starts, in a list when each item begins. So choose them,
// the type of profile and output streams before the start.
//
// Times are in 100-nanosecond units unless a comment says otherwise. Whoever receives a BSTR or an interface pointer
// frees it.
#pragma once

#include <KavoServices.h>

struct IKMTranscoderProfile;
struct IKMTranscoderProfileGeneric;

// Keys, and who has them. Items are what is converted: files, tracks, timelines, a disc's titles, angles and chapters.
// Streams are their children: to choose a film's sound, leave out the other streams with USEITEM.
//
//     USEITEM                            items and streams
//     GENERICPROFILE                     items; for DVD to DVD the transcoder
//     SETOUTPUTFILENAME, SETOUTPUTSTREAM items
//     RANGE, ESTIMATESIZE                items
//     EDITMETADATA                       items but those of video discs
//     CROP, WATERMARK, SUBTITLE          items with pictures
//     CHAPTERS                           files, titles, angles
//     SPLITEBYCHAPTER                    titles and angles of DVDs
//     SETORDER                           streams of sound
//     AUDIO_ONLY                         timelines, items of lists
//     SETENCODERPROFILE, KAVODIGITAL_HWA items of lists
//     SPLITLIMIT                         files that are split
//     VIDEOANALYSISRESULT                files that are analysed, a DVD's streams of pictures
//     GRACENOTECONFIG                    tracks of an audio CD; GRACENOTEDISCCONFIG: their parent
//     CALLBACKREGISTRY                   transcoders
//     ACTIONONERROR, KAVODIGITAL_EXTRA   transcoders that write files, but the splitter and DVD to DVD
//     EEACTIONONERROR                    the timeline transcoder and the list
//     AUTOROTATION                       the timeline transcoder, timelines
//     SERIALIZATION                      transcoders of video discs
//     DVDANALYSISMODE                    the DVD analysis
//     ERROR_REPORT                       nodes of the progress tree; AUDIOCD_TRACKNUMBER: those of a list's tracks
//     AUDIOSTREAM, MULTIPASSENCODING     nobody

inline constexpr wchar_t KMT_OPTION_EDITMETADATA[] = L"KMT.Option.EditMetaData..{FAC4F2CE-304C-480d-BDC1-5C31C3368F88}";
inline constexpr wchar_t KMT_OPTION_USEITEM[] = L"KMT.Option.UseItem..{CC15DC07-B626-4ee8-892C-9B5819C304DA}";
inline constexpr wchar_t KMT_OPTION_SETENCODERPROFILE[] =
    L"KMT.Option.SetEncoderProfile..{2799364E-68E6-420b-846D-7E487967F93E}";
inline constexpr wchar_t KMT_OPTION_GENERICPROFILE[] =
    L"KMT.Option.GenericProfile..{0C4FC8A3-7271-4791-99D7-197377058D9D}";
inline constexpr wchar_t KMT_OPTION_SETOUTPUTFILENAME[] =
    L"KMT.Option.SetOutputFileName..{9A3EF1F8-2EE8-4217-A8F4-DF89A4F4D26A}";
inline constexpr wchar_t KMT_OPTION_SETOUTPUTSTREAM[] =
    L"KMT.Option.SetOutputStream..{98F23219-48D1-4BE4-8CD6-4FA716A2B57E}";
inline constexpr wchar_t KMT_OPTION_MULTIPASSENCODING[] =
    L"KMT.Option.MultipassEncoding..{A3568B6D-46C3-473D-B589-710594DBD11F}";
inline constexpr wchar_t KMT_OPTION_ESTIMATESIZE[] = L"KMT.Option.EstimateSize..{F786BA81-ECA2-4a9e-BE25-5922AC495FFB}";
inline constexpr wchar_t KMT_OPTION_GRACENOTECONFIG[] =
    L"KMT.Option.GracenoteConfig..{E2F7F9F4-70B2-4a02-8066-254037CD3989}";
inline constexpr wchar_t KMT_OPTION_GRACENOTEDISCCONFIG[] =
    L"KMT.Option.GracenoteDiscConfig..{6E09D5EA-3F8C-4d4c-B651-82696A8E1AE2}";
inline constexpr wchar_t KMT_OPTION_CALLBACKREGISTRY[] =
    L"KMT.Option.CallbackRegistry..{14D14527-AE75-4DC2-ABC0-08B0FAC0DED7}";
inline constexpr wchar_t KMT_OPTION_ACTIONONERROR[] =
    L"KMT.Option.ActionOnError..{4BD5787D-77D3-45DB-A417-A8C999190656}";
inline constexpr wchar_t KMT_OPTION_EEACTIONONERROR[] =
    L"KMT.Option.EEActionOnError..{7FDD6AC8-EF8E-48DE-A55F-CEE30956FDF6}";
inline constexpr wchar_t KMT_OPTION_SETORDER[] = L"KMT.Option.SetOrder..{06AE771C-C052-47F4-A437-2A2BF92359DA}";
inline constexpr wchar_t KMT_OPTION_WATERMARK[] = L"KMT.Option.Watermark..{C6D06343-CA24-4817-A7F5-B688CCBC4A5F}";
inline constexpr wchar_t KMT_OPTION_AUDIO_ONLY[] = L"KMT.Option.Audio.Only..{17DCF920-C6D3-458B-8DDC-61B5DD73B293}";
inline constexpr wchar_t KMT_OPTION_GETSOURCEINFO[] =
    L"KMT.Option.GetSourceInfo..{3CF10200-7730-4c8a-AE9D-FD035B5FCC3E}";
inline constexpr wchar_t KMT_OPTION_AUDIOSTREAM[] = L"KMT.Option.AudioStream..{C742AE0F-41B9-40bc-9620-547046AC6035}";
inline constexpr wchar_t KMT_OPTION_RANGE[] = L"KMT.Option.Range..{90A21290-3F23-4786-A246-3D4C8E64AB30}";
inline constexpr wchar_t KMT_OPTION_CROP[] = L"KMT.Option.Crop..{7CC64DC8-AA47-4825-9231-72CAD6B82E2A}";
inline constexpr wchar_t KMT_OPTION_KAVODIGITAL_EXTRA[] =
    L"KMT.Option.KavoDigital.Extra..{2A559108-381C-413d-AD73-E8DD495A3B57}";
inline constexpr wchar_t KMT_OPTION_KAVODIGITAL_HWA[] =
    L"KMT.Option.KavoDigital.HWA..{0FA3F977-400F-48a4-B973-43771C28A11C}";
inline constexpr wchar_t KMT_OPTION_SPLITLIMIT[] = L"KMT.Option.SplitLimit..{D17A81E1-A4C5-409A-B2EB-D272A12C5AB3}";
inline constexpr wchar_t KMT_OPTION_DVDANALYSISMODE[] =
    L"KMT.Option.DvdAnalysisMode..{87060AEF-D22D-4070-BC8F-194A27F88132}";
inline constexpr wchar_t KMT_OPTION_SERIALIZATION[] =
    L"KMT.Option.Serialization..{689DEBDB-2DDF-45E3-85B6-E3197C122BD7}";
inline constexpr wchar_t KMT_OPTION_REDUCIBILITY[] = L"KMT.Option.Reducibility..{E238BA44-E189-4D38-9C36-EFB0FADA198B}";
inline constexpr wchar_t KMT_OPTION_DISABLESTRATEGY[] =
    L"KMT.Option.DisableStrategy..{7EF2E3D6-704F-4EA7-B237-3592E4E086CB}";
inline constexpr wchar_t KMT_OPTION_VIDEOANALYSISRESULT[] =
    L"KMT.Option.VideoAnalysisResult..{E4D4EFB9-5831-45FF-B2FD-EE109CD8572D}";
inline constexpr wchar_t KMT_OPTION_CHAPTERS[] = L"KMT.Option.Chapters..{C6394028-4D19-4B1B-9CBA-46DFA0923CEE}";
inline constexpr wchar_t KMT_OPTION_AUTOROTATION[] = L"KMT.Optoin.AutoRotation..{bd2bd4c3-ad1e-4eda-9fd3-191027442868}";
inline constexpr wchar_t KMT_OPTION_SPLITEBYCHAPTER[] =
    L"KMT.Option.SpliteByChapter..{88965D6C-129D-4EDB-BA7F-03300A35989C}";
inline constexpr wchar_t KMT_PROGRESS_OPTION_AUDIOCD_TRACKNUMBER[] =
    L"KMT.Progress.Option.AudioCD.TrackNumber..{2B3D81B5-2E23-42ce-9613-7D2AE42B438C}";
inline constexpr wchar_t KMT_OPTION_ERROR_REPORT[] = L"KMT.Option.Error.Report..{B009C759-BB1F-4619-918D-8EC4B6532A24}";
inline constexpr wchar_t KMT_OPTION_SUBTITLE[] = L"KMT.Option.Subtitle..{3569A0D1-4C97-4077-82A0-1C1CD35208F1}";

// Enumerations

// What went wrong; codes without a name occur too.
enum KMT_Error : LONG
{
    KMT_Error_NoError = 0,
    KMT_Error_General = 1,
    KMT_Error_NotValidSource = 2,
    KMT_Error_CannotRestart = 3,
    KMT_Error_ItemAborted = 4, // an item of a list was cancelled while it ran
    KMT_Error_NotValidCD = 5,
    KMT_Error_CannotUseSource = 6, // also a watermark or a subtitle file that can't be read
    KMT_Error_NotValidProfile = 7,
    KMT_Error_NotValidDriver = 8,
    KMT_Error_NotValidPath = 9,
    KMT_Error_NotValidTarget = 10, // also: another file has got its name while the job ran, and stays
    KMT_Error_BuildEncoderGraph = 11,
    KMT_Error_NotEnoughSpace = 13,
    KMT_Error_ComponentMissing = 15,
    KMT_Error_FileExists = 16,
    KMT_Error_Mp3HDFormatLimit = 17,
    KMT_Error_CopyProtected = 18,
    KMT_Error_OutOfMemory = 19,
    KMT_Error_Last = 20,
};

// What is to happen after an error; options and callbacks pass it as a LONG.
enum KMT_Action : LONG
{
    KMT_Action_None = 0, // a callback leaves it to the option; an existing target gets another name
    // Ends this job, in a list the run; CancelTranscoder ends every run. At an existing target the job's code is
    // KMT_Error_BuildEncoderGraph, in a list KMT_Error_CannotUseSource.
    KMT_Action_Stop = 1,
    // An existing target stays and its job is left out: it reads Failed with KMT_Error_NotValidTarget. A list goes on
    // after a failed item, and the part that was written stays (Docs/lists.md).
    KMT_Action_Skip = 2,
    KMT_Action_Retry = 3,
    KMT_Action_Overwrite = 4, // an existing target; a failed item of a list is tried again
    KMT_Action_NewName = 5,   // an existing target; a failed item of a list is tried again
    // Only for clips of timelines. Both go on; the second also sets the editing engine's own flag for errors.
    KMT_Action_Continue = 6,
    KMT_Action_ContinueWithErrorFlag = 7,
};

enum KMT_SplitMode : LONG
{
    KMT_SplitMode_Size = 0, // the limit counts bytes
    KMT_SplitMode_Time = 1, // milliseconds; any other value counts as this one
};

enum KMT_AnalysisMode : LONG
{
    KMT_AnalysisMode_Fast = 0,
    KMT_AnalysisMode_Full = 1,
};

enum KMT_SerializationType : LONG
{
    KMT_SerializationType_Xml = 0,
    KMT_SerializationType_Binary = 1,
};

// The container

struct IKMTranscoderOptions : IUnknown
{
    static constexpr IID iid = "{BC256B5E-43B7-4CA3-96A1-0552847DB3E9}"_guid;
    virtual HRESULT GetCount(LONG* pCount) = 0;
    // Keys stand in the order of their characters.
    virtual HRESULT GetKey(LONG index, BSTR* pKey) = 0;
    // VT_UNKNOWN with the option's interface.
    virtual HRESULT GetOption(BSTR key, VARIANT* pValue) = 0;
};

// Options with plain values

struct IKMTranscoderOptionUseItem : IUnknown
{
    static constexpr IID iid = "{60260963-E73B-4654-A434-9B99B94F2898}"_guid;
    virtual HRESULT IsUseItemSupported(VARIANT_BOOL* pSupported) = 0;
    // 1: the item takes part; any other value leaves it out. Chapters of a disc begin with 1, its titles and streams
    // with 0.
    virtual HRESULT SetUseItem(LONG use) = 0;
    virtual HRESULT GetUseItem(LONG* pUse) = 0;
};

struct IKMTranscoderOptionAudioOnly : IUnknown
{
    static constexpr IID iid = "{17DCF920-C6D3-458B-8DDC-61B5DD73B293}"_guid;
    virtual HRESULT GetAudioOnly(VARIANT_BOOL* pAudioOnly) = 0;
    virtual HRESULT SetAudioOnly(VARIANT_BOOL audioOnly) = 0;
};

// The timeline transcoder's SetAutoRotation replaces that of its items at each start.
struct IKMTranscoderOptionAutoRotation : IUnknown
{
    static constexpr IID iid = "{BD2BD4C3-AD1E-4EDA-9FD3-191027442868}"_guid;
    virtual HRESULT SetAutoRotation(VARIANT_BOOL autoRotation) = 0;
    virtual HRESULT GetAutoRotation(VARIANT_BOOL* pAutoRotation) = 0;
};

struct IKMTranscoderOptionSetOrder : IUnknown
{
    static constexpr IID iid = "{C9ACEA07-DBF5-4E5E-8D26-E0D1E7F3A250}"_guid;
    virtual HRESULT GetOrder(LONG* pOrder) = 0;
    virtual HRESULT SetOrder(LONG order) = 0;
};

struct IKMTranscoderOptionSpliteByChapter : IUnknown
{
    static constexpr IID iid = "{0621D57E-6B5A-4873-9840-27F15B307243}"_guid;
    // 1: every chapter of the title becomes a file of its own.
    virtual HRESULT SetSplitByChapter(LONG split) = 0;
    virtual HRESULT GetSplitByChapter(LONG* pSplit) = 0;
};

struct IKMTranscoderOptionDvdAnalysisMode : IUnknown
{
    static constexpr IID iid = "{1DF139AC-EAB7-4F07-9813-10940D02FEAE}"_guid;
    virtual HRESULT SetAnalysisMode(KMT_AnalysisMode mode) = 0;
    virtual HRESULT GetAnalysisMode(KMT_AnalysisMode* pMode) = 0;
};

struct IKMTranscoderOptionSplitLimit : IUnknown
{
    static constexpr IID iid = "{40A16649-4568-4403-BAAA-B6599A8D7EF8}"_guid;
    // A KMT_SplitMode. In both modes a limit of less than 2^20 counts as 2^20.
    virtual HRESULT SetSplitMode(LONG mode) = 0;
    virtual HRESULT GetSplitMode(LONG* pMode) = 0;
    virtual HRESULT SetSplitLimit(LONGLONG limit) = 0;
    virtual HRESULT GetSplitLimit(LONGLONG* pLimit) = 0;
};

// Pixels to cut from each edge of the picture. A timeline is cropped only for a KavoDigital profile (MP4 and its kin).
struct IKMTranscoderOptionCrop : IUnknown
{
    static constexpr IID iid = "{7CC64DC8-AA47-4825-9231-72CAD6B82E2A}"_guid;
    virtual HRESULT GetCropRect(LONG* pTop, LONG* pLeft, LONG* pBottom, LONG* pRight) = 0;
    virtual HRESULT SetCropRect(LONG top, LONG left, LONG bottom, LONG right) = 0;
};

struct IKMTranscoderOptionRange : IUnknown
{
    static constexpr IID iid = "{90A21290-3F23-4786-A246-3D4C8E64AB30}"_guid;
    // An end of -1 is the end of the source.
    virtual HRESULT GetRange(LONGLONG* pStart, LONGLONG* pEnd) = 0;
    virtual HRESULT SetRange(LONGLONG start, LONGLONG end) = 0;
};

struct IKMTranscoderOptionSetOutputFileName : IUnknown
{
    static constexpr IID iid = "{68C3A5F6-3129-4C5B-9035-4A6C59D9DE8F}"_guid;
    virtual HRESULT GetOutputFileName(BSTR* pName, VARIANT_BOOL* pAppendExtension) = 0;
    // Slashes become "_": for another folder, which must exist, give an absolute path. The extension of AAC songs is
    // .mp4: for .m4a, end the name with it and append none.
    virtual HRESULT SetOutputFileName(BSTR name, VARIANT_BOOL appendExtension) = 0;
};

// The target in place of a file, for all formats but WMA and WMV, whose jobs fail. SHCreateStreamOnFileW (objbase.h)
// makes a stream of a file.
// - The file begins where the stream stands when the first job after SetOutputStream starts, and each later job begins
//   it anew there. The bytes in front of it are never read or written. Setting the same stream again changes nothing:
//   for a file at another place, set null in between.
// - The stream ends with the file, and stands there after a finished job. The job fails with KMT_Error_NotValidTarget
//   where that can't be: older content is longer and SetSize fails, or an earlier job has written and Seek fails.
// - Write may take a part of the bytes; taking none means that the stream is full.
// - Without Seek, headers don't tell the length. Tags need Read, Seek and SetSize; the job finishes without them.
struct IKMTranscoderOptionSetOutputStream : IUnknown
{
    static constexpr IID iid = "{7A0386FA-008A-4F0D-964C-F9E735DA0C5A}"_guid;
    virtual HRESULT GetOutputStream(IStream** ppStream) = 0;
    virtual HRESULT SetOutputStream(IStream* pStream) = 0;
};

struct IKMTranscoderOptionAudioStream : IUnknown
{
    static constexpr IID iid = "{C742AE0F-41B9-40BC-9620-547046AC6035}"_guid;
    virtual HRESULT SetAudioStreamIndex(LONG index) = 0;
    virtual HRESULT GetAudioStreamIndex(LONG* pIndex) = 0;
    // "NoPassThrough" or "PassThroughAC3".
    virtual HRESULT SetPassThroughMode(BSTR mode) = 0;
    virtual HRESULT GetPassThroughMode(BSTR* pMode) = 0;
};

// A JPEG, PNG, BMP, TIFF or GIF picture. Its place counts the target's pixels.
// A timeline gets one only with a KavoDigital profile (MP4 and its kin).
struct IKMTranscoderOptionWatermark : IUnknown
{
    static constexpr IID iid = "{DF3105EF-1527-48AD-AB6E-9945E67A5D77}"_guid;
    virtual HRESULT put_Enabled(VARIANT_BOOL enabled) = 0;
    virtual HRESULT get_Enabled(VARIANT_BOOL* pEnabled) = 0;
    virtual HRESULT put_Bitmap(IStream* pBitmap) = 0;
    virtual HRESULT get_Bitmap(IStream** ppBitmap) = 0;
    virtual HRESULT put_Position(LONG x, LONG y, LONG width, LONG height) = 0;
    virtual HRESULT get_Position(LONG* pX, LONG* pY, LONG* pWidth, LONG* pHeight) = 0;
};

// Hardware acceleration of the KavoDigital encoder, as a name and its value.
struct IKMTranscoderOptionKavoDigitalHWA : IUnknown
{
    static constexpr IID iid = "{0FA3F977-400F-48A4-B973-43771C28A11C}"_guid;
    virtual HRESULT GetUsingHWA(BSTR* pKey, BSTR* pValue) = 0;
    virtual HRESULT SetUsingHWA(BSTR key, BSTR value) = 0;
};

struct IKMTranscoderOptionMultipassEncoding : IUnknown
{
    static constexpr IID iid = "{F415CADE-D886-45DF-B6DF-A401AE04C42D}"_guid;
};

// Chapters and subtitles

// Chapters stand in the order of their start.
struct IKMTranscoderOptionChapters : IUnknown
{
    static constexpr IID iid = "{C6394028-4D19-4B1B-9CBA-46DFA0923CEE}"_guid;
    virtual HRESULT GetChapterCount(LONG* pCount) = 0;
    virtual HRESULT GetChapter(LONG index, BSTR* pName, BSTR* pLanguage, LONGLONG* pStart, LONGLONG* pEnd) = 0;
    virtual HRESULT AddChapter(BSTR name, BSTR language, LONGLONG start, LONGLONG end) = 0;
    virtual HRESULT RemoveChapter(LONG index) = 0;
    virtual HRESULT RemoveAllChapters() = 0;
};

// Subtitle files are burnt into the picture when the option is enabled; subtitle streams are always added to the
// source. An index behind the last entry gives S_FALSE and writes nothing. Begin, end and delay are milliseconds.
// Zeros take the whole file as it stands: from its start to its end, at its own frame rate.
// Into a timeline they are burnt only for KavoDigital and MPEG profiles. Discs and lists leave out subtitle streams.
struct IKMTranscoderOptionSubtitle : IUnknown
{
    static constexpr IID iid = "{F9951F54-05E9-414D-A12D-8E898C731AEB}"_guid;
    virtual HRESULT SetSubtitleEnabled(VARIANT_BOOL enabled) = 0;
    virtual HRESULT GetSubtitleEnabled(VARIANT_BOOL* pEnabled) = 0;
    // Files with the same stream number feed one stream, one after the other. The language is a code such as "deu",
    // "de" or "de-AT", in any case; any other text is the title of English subtitles. Unreadable files are left out.
    virtual HRESULT AddSubtitleStream(LONG streamNumber, BSTR fileName, BSTR language, LONGLONG timeBegin,
                                      LONGLONG timeEnd, LONG timeDelay, double frameRateFrom, double frameRateTo) = 0;
    virtual HRESULT GetSubtitleStreamCount(LONG* pCount) = 0;
    virtual HRESULT GetSubtitleStream(LONG index, LONG* pStreamNumber, BSTR* pFileName, BSTR* pLanguage,
                                      LONGLONG* pTimeBegin, LONGLONG* pTimeEnd, LONG* pTimeDelay,
                                      double* pFrameRateFrom, double* pFrameRateTo) = 0;
    virtual HRESULT AddSubtitleFile(BSTR fileName, LONGLONG timeBegin, LONGLONG timeEnd, LONG timeDelay,
                                    double frameRateFrom, double frameRateTo) = 0;
    virtual HRESULT GetSubtitleFileCount(LONG* pCount) = 0;
    virtual HRESULT GetSubtitleFile(LONG index, BSTR* pFileName, LONGLONG* pTimeBegin, LONGLONG* pTimeEnd,
                                    LONG* pTimeDelay, double* pFrameRateFrom, double* pFrameRateTo) = 0;
    // 0x00RRGGBB
    virtual HRESULT SetFontColor(LONG color) = 0;
    virtual HRESULT GetFontColor(LONG* pColor) = 0;
    virtual HRESULT SetFontName(BSTR name) = 0;
    virtual HRESULT GetFontName(BSTR* pName) = 0;
    virtual HRESULT SetFontSize(LONG size) = 0;
    virtual HRESULT GetFontSize(LONG* pSize) = 0;
    // The entries are those that the subtitle filter itself offers.
    virtual HRESULT GetSubtitleFilterEntryCount(LONG* pCount) = 0;
    virtual HRESULT GetSubtitleFilterEntryName(LONG index, BSTR* pName) = 0;
    // A value that clients keep here; only positive ones are taken, others give S_FALSE.
    virtual HRESULT SetSubtitleInt64(LONGLONG value) = 0;
    virtual HRESULT GetSubtitleInt64(LONGLONG* pValue) = 0;
};

// Profiles

struct IKMTranscoderOptionGenericProfile : IUnknown
{
    static constexpr IID iid = "{C1D4E312-86C8-4869-AD5A-2DC3E2440A31}"_guid;
    // Makes the item's default profile when none was set. New profiles don't keep the source's format. That of a film
    // makes it 720 x 576 at 25 pictures a second: set width, height and frame rate to 0 to keep the source's
    // (Client/FilmSettings.h). Sound is converted to the default rate, channels and depth of its format, such as
    // 44100 Hz, two channels and 16 bits in FLAC: set them to the source's (Client/Examples/Files.cpp).
    virtual HRESULT GetProfile(IKMTranscoderProfileGeneric** ppProfile) = 0;
    virtual HRESULT SetProfile(IKMTranscoderProfileGeneric* pProfile) = 0;
    virtual HRESULT GetProfileTypeCount(LONG* pCount) = 0;
    virtual HRESULT GetProfileTypeKey(LONG index, BSTR* pType) = 0;
    virtual HRESULT IsSupportedType(BSTR type, VARIANT_BOOL* pSupported) = 0;
};

// Typed profiles, only for the items of lists. All others take generic ones (IKMProfileFactoryGeneric).
struct IKMTranscoderOptionSetEncoderProfile : IUnknown
{
    static constexpr IID iid = "{61FE3FFD-883C-4790-BC69-417C4A151FB7}"_guid;
    virtual HRESULT GetProfileTypeCount(LONG* pCount) = 0;
    virtual HRESULT GetProfileTypeKey(LONG index, BSTR* pType) = 0;
    // The option does not keep the new profile.
    virtual HRESULT CreateDefaultProfile(BSTR type, IKMTranscoderProfile** ppProfile) = 0;
    virtual HRESULT GetProfile(IKMTranscoderProfile** ppProfile) = 0;
    virtual HRESULT IsSetProfileSupported(VARIANT_BOOL* pSupported) = 0;
    virtual HRESULT IsSupportedProfile(IKMTranscoderProfile* pProfile, VARIANT_BOOL* pSupported) = 0;
    // A copy of the profile, changed where the item's source needs it.
    virtual HRESULT CreateValidProfileFromProfile(IKMTranscoderProfile* pProfile,
                                                  IKMTranscoderProfile** ppValidProfile) = 0;
    virtual HRESULT SetProfile(IKMTranscoderProfile* pProfile) = 0;
};

// A file with further profiles of the KavoDigital encoder; it counts for the whole process. It is UTF-8 text with a
// section for each:
//
//     # comment
//     [profile]
//     id = {9D1E4C70-2C5D-4F0B-9B1E-7D8A3F5C6E01}
//     name = Small MP4
//     base = {90000001-E965-440D-9C3E-E04704629F99}
//     constraints.avc video.size.width.max = 640
//     rate_control = 1
//
// The base is one of the encoder's own profiles, as in KMTContainer. The lines behind it change its numbers: group, if
// there is one, key and value. Texts stay, and counts can only become smaller.
struct IKMTranscoderOptionKavoDigitalExtraProfile : IUnknown
{
    static constexpr IID iid = "{2A559108-381C-413D-AD73-E8DD495A3B57}"_guid;
    virtual HRESULT GetExtraProfilePath(BSTR* pPath) = 0;
    virtual HRESULT SetExtraProfilePath(BSTR path) = 0;
    virtual HRESULT GetUseOnlyExtraProfile(VARIANT_BOOL* pOnlyExtra) = 0;
    virtual HRESULT SetUseOnlyExtraProfile(VARIANT_BOOL onlyExtra) = 0;
};

// Sizes in bytes, computed anew from the item's options at each call. 0 where the profile has no bitrate, as a film's
// default profile, which encodes by quality.
struct IKMTranscoderOptionEstimatedOutputSize : IUnknown
{
    static constexpr IID iid = "{6101A685-6C76-4C89-B94A-1DF45C96F522}"_guid;
    virtual HRESULT GetEstimatedSize(LONGLONG* pSize) = 0;
    virtual HRESULT GetEstimatedSizeRange(LONGLONG* pMinimum, LONGLONG* pMaximum) = 0;
};

// Errors

// Takes the KMT_Action values up to KMT_Action_NewName. Unless they are set, an existing target is written over (never
// a source, nor an earlier target of the run), and every other error ends its job: a list stops there, the other
// transcoders go on with the next one.
struct IKMTranscoderOptionActionOnError : IUnknown
{
    static constexpr IID iid = "{451B0C0A-2197-4DA2-8DDF-51B6D78F520A}"_guid;
    virtual HRESULT GetAction(KMT_Error code, LONG* pAction) = 0;
    virtual HRESULT SetAction(KMT_Error code, LONG action) = 0;
};

// For a clip of a timeline that can't be read, unless the callback answers other than 0. 1: the job leaves no file and
// fails with KMT_Error_CannotUseSource; later jobs run, but a list ends as Aborted. Others: go on, black or silent.
struct IKMTranscoderOptionEEActionOnError : IUnknown
{
    static constexpr IID iid = "{AE2D3425-80B6-4993-BC94-699613797BD7}"_guid;
    virtual HRESULT GetEEAction(LONG* pAction) = 0;
    virtual HRESULT SetEEAction(LONG action) = 0;
};

struct IKMTranscoderProgressOptionErrorReport : IUnknown
{
    static constexpr IID iid = "{B009C759-BB1F-4619-918D-8EC4B6532A24}"_guid;
    // The node's own code, else the first one among its children.
    virtual HRESULT GetErrorCode(KMT_Error* pCode) = 0;
};

struct IKMTranscoderProgressOptionAudioCDTrackNumber : IUnknown
{
    static constexpr IID iid = "{2B3D81B5-2E23-42CE-9613-7D2AE42B438C}"_guid;
    virtual HRESULT GetTrackNumber(LONG* pTrackNumber) = 0;
};

// Source facts and metadata

// Empty, before and after a run: ask IKMDSMetaDataExtractor (KavoServices.h) about the file.
struct IKMTranscoderOptionGetSourceInfo : IUnknown
{
    static constexpr IID iid = "{75DB7E75-D5EE-4584-8036-7734C9CFF7D3}"_guid;
    // 1 video, 2 audio only.
    virtual HRESULT GetSourceType(LONG* pType) = 0;
    virtual HRESULT HasVideo(VARIANT_BOOL* pHasVideo) = 0;
    virtual HRESULT HasAudio(VARIANT_BOOL* pHasAudio) = 0;
    // Durations in seconds.
    virtual HRESULT GetRemainingDuration(LONG* pSeconds) = 0;
    virtual HRESULT GetTotalDuration(LONG* pSeconds) = 0;
    virtual HRESULT GetVideoSize(LONG* pWidth, LONG* pHeight) = 0;
    virtual HRESULT GetAudioStreamCount(LONG* pCount) = 0;
    // 8 AC-3, 9 AC-3 over S/PDIF, 0 a kind without a number.
    virtual HRESULT GetAudioStreamKind(LONG index, LONG* pKind) = 0;
    virtual HRESULT GetAudioStreamFormat(LONG index, LONG* pSamplesPerSecond, LONG* pChannels,
                                         LONG* pBitsPerSample) = 0;
};

struct IKMTranscoderOptionEditMetaData : IUnknown
{
    static constexpr IID iid = "{50966B92-208B-49D0-9493-542304777FA5}"_guid;
    // A copy under the KMT_METADATA_… keys: Add what is to change, and hand its view to SetMetaData. The target gets
    // them as tags (Client/Examples/Files.cpp).
    virtual HRESULT GetMetaData(IKMCFPropertyCollection** ppMetaData) = 0;
    // Values that can't be edited are left as they are.
    virtual HRESULT SetMetaData(IKMCFPropertyView* pMetaData) = 0;
};

// Music recognition: its settings and what it found out about one track of an audio CD.
struct IKMTranscoderOptionGracenoteConfig : IUnknown
{
    static constexpr IID iid = "{CD63DA7F-2EFF-440A-8149-9634ED99A934}"_guid;
    virtual HRESULT SetConfiguration(IUnknown* pConfiguration) = 0;
    virtual HRESULT GetConfiguration(IUnknown** ppConfiguration) = 0;
    virtual HRESULT MergeMetaData(IKMCFPropertyView* pMetaData) = 0;
    virtual HRESULT ReplaceMetaData(IKMCFPropertyView* pMetaData) = 0;
    // Back to what the disc itself tells.
    virtual HRESULT RestoreMetaData() = 0;
    // Counts from 0.
    virtual HRESULT GetTrackIndex(LONG* pIndex) = 0;
};

// The same for the disc; each call also reaches its tracks.
struct IKMTranscoderOptionGracenoteDiscConfig : IUnknown
{
    static constexpr IID iid = "{F0C44990-C8DE-4750-BBA3-7339170DF162}"_guid;
    virtual HRESULT SetConfiguration(IUnknown* pConfiguration) = 0;
    virtual HRESULT MergeDiscMetaData(IUnknown* pMetaData) = 0;
    virtual HRESULT ReplaceDiscMetaData(IUnknown* pMetaData) = 0;
    virtual HRESULT RestoreMetaData() = 0;
};

// Options that transcoders and items answer themselves

struct IKMTranscoderOptionSerialization : IUnknown
{
    static constexpr IID iid = "{58273F80-7232-4034-89E1-34A393C3821E}"_guid;
    virtual HRESULT Serialize(IStream* pStream, KMT_SerializationType type) = 0;
    virtual HRESULT Deserialize(IStream* pStream, KMT_SerializationType type) = 0;
};

// The next two pass each call on to the DVD component, which alone knows what the numbers mean.

struct IKMTranscoderOptionReducibility : IUnknown
{
    static constexpr IID iid = "{7A037D0C-FD33-4208-8C9A-61EF1369DB1C}"_guid;
    virtual HRESULT GetReductionValues(double* pFirst, double* pSecond, double* pThird) = 0;
    virtual HRESULT GetReductionFlag(VARIANT_BOOL* pFlag) = 0;
    virtual HRESULT SetReductionValue(double value) = 0;
    virtual HRESULT GetFirstReductionInt64(LONGLONG* pValue) = 0;
    virtual HRESULT GetSecondReductionInt64(LONGLONG* pValue) = 0;
};

struct IKMTranscoderOptionDisableStrategy : IUnknown
{
    static constexpr IID iid = "{92CB24D9-912D-49DF-9CF2-4142DDA7DB21}"_guid;
    // 1 to 4, or 0 for any other.
    virtual HRESULT GetStrategy(LONG* pStrategy) = 0;
    virtual HRESULT InvokeStrategy2() = 0;
    virtual HRESULT InvokeStrategy3() = 0;
    virtual HRESULT InvokeStrategy4(LONG value) = 0;
    virtual HRESULT InvokeStrategy5(LONG first, LONG second, LONG third, SAFEARRAY* pData) = 0;
    virtual HRESULT InvokeStrategy6() = 0;
};

struct IKMTranscoderOptionVideoAnalysisResult : IUnknown
{
    static constexpr IID iid = "{B87839FD-28DA-4DDA-82C3-9B6CE98EDB2C}"_guid;
    virtual HRESULT get_AvgTimePerFrame(LONGLONG* pTime) = 0;
    virtual HRESULT get_IsTelecined(VARIANT_BOOL* pTelecined) = 0;
    virtual HRESULT get_IsInterlaced(VARIANT_BOOL* pInterlaced) = 0;
    virtual HRESULT get_IsTopFieldFirst(VARIANT_BOOL* pTopFieldFirst) = 0;
    virtual HRESULT get_Width(LONG* pWidth) = 0;
    virtual HRESULT get_Height(LONG* pHeight) = 0;
    virtual HRESULT get_CropTop(LONG* pCropTop) = 0;
    virtual HRESULT get_CropLeft(LONG* pCropLeft) = 0;
    virtual HRESULT get_CropRight(LONG* pCropRight) = 0;
    virtual HRESULT get_CropBottom(LONG* pCropBottom) = 0;
};

// Callbacks

struct IKMTranscoderOptionCallbackRegistry : IUnknown
{
    static constexpr IID iid = "{99BACD55-8066-43FE-AED2-BF6F632C50A8}"_guid;
    // Takes the place of earlier callbacks for every IKMTCallback… interface that the object answers.
    virtual HRESULT Register(VARIANT callback, LONG* pCookie) = 0;
    virtual HRESULT Unregister(LONG cookie) = 0;
};

// Implemented by clients. A callback must not wait for another thread that uses the same transcoder's registry. Actions
// are KMT_Action values.
//
//     callback                          is called by
//     TargetFileError                   every transcoder that writes files, but DVD to DVD
//     GeneralError, SourceFileError     the list
//     AudioCdRipError                   the list, for tracks of an audio CD
//     EditingEngineError                the timeline transcoder and the list
//     Preview, Thumbnail, DvdItemChange the DVD transcoders, when the DVD component sends them; ours doesn't

struct IKMTCallbackGeneralError : IUnknown
{
    static constexpr IID iid = "{762DBC1F-1494-486E-92AD-8216EAEA6BAF}"_guid;
    virtual HRESULT OnGeneralError(KMT_Error code, LONG* pAction) = 0;
};

struct IKMTCallbackAudioCdRipError : IUnknown
{
    static constexpr IID iid = "{5E26BF0F-34D2-464A-B5E0-40C217192352}"_guid;
    virtual HRESULT OnAudioCdRipError(KMT_Error code, LONG track, LONG* pAction) = 0;
};

struct IKMTCallbackTargetFileError : IUnknown
{
    static constexpr IID iid = "{9CDEC3A6-A68D-4496-8C67-2FC0F4FAAD24}"_guid;
    // The new path is used when the action asks for another name; a file that has it already is written over. The file
    // splitter asks for each part and differs: 1 and 2 end the job as Failed (2 with KMT_Error_NotValidTarget) and
    // leave all files as they were, 5 takes the new path if there is one, and every other answer, 0 too, writes over
    // the part.
    virtual HRESULT OnTargetFileError(KMT_Error code, BSTR text, BSTR targetPath, LONG* pAction, BSTR* pNewPath) = 0;
};

// Only for two flaws that a Windows Media writer can find in its input; ours never reports them. KMT_Action_Skip goes
// on with the same item, any other answer fails it.
struct IKMTCallbackSourceFileError : IUnknown
{
    static constexpr IID iid = "{A2BDE311-EEB3-46C6-9BE9-83F9B5A3FC54}"_guid;
    virtual HRESULT OnSourceFileError(KMT_Error code, BSTR source, LONG* pAction) = 0;
};

struct IKMTCallbackEditingEngineError : IUnknown
{
    static constexpr IID iid = "{55E01564-23D3-4014-BE24-CF5695CF3DAC}"_guid;
    // Code, id, number and context are those of the editing engine (Docs/timelines.md), whose thread calls. The answer
    // counts as that of IKMTranscoderOptionEEActionOnError; 0 leaves it to that option.
    virtual HRESULT OnEditingEngineError(LONG code, BSTR text, GUID id, LONG number, BSTR context, LONG* pAction) = 0;
};

struct IKMTCallbackPreview : IUnknown
{
    static constexpr IID iid = "{A68E47C9-6D4A-4D85-A99E-B5C46E853251}"_guid;
    virtual HRESULT OnPreview(LONG width, LONG height, SAFEARRAY* pPicture) = 0;
};

struct IKMTCallbackThumbnail : IUnknown
{
    static constexpr IID iid = "{9D0089AB-50FC-4FAE-99CA-837975700129}"_guid;
    virtual HRESULT OnThumbnail(LONG width, LONG height, SAFEARRAY* pPicture) = 0;
};

struct IKMTCallbackVideoDvdItemChange : IUnknown
{
    static constexpr IID iid = "{BA985961-D985-412A-BC32-940F1F6F3CB7}"_guid;
    virtual HRESULT OnVideoDvdItemChange(BSTR item) = 0;
};

// Called while a Blu-ray disc is opened.
struct IKMTCallbackProgress : IUnknown
{
    static constexpr IID iid = "{131721AA-1A56-4FFD-A20A-1CBC09B7040E}"_guid;
    virtual HRESULT OnProgress(double progress, VARIANT_BOOL* pFlag) = 0;
};
