// Encoder profiles, typed and generic: their interfaces, extensions, factories and keys.
//
// Clients may change a profile while jobs run: each job keeps what it began with. Whoever receives a BSTR or an
// interface pointer frees it. A VARIANT for a result must be initialized.
#pragma once

#include "KMTProfileValues.h"

#include <objbase.h>
#include <oleauto.h>

// A key or name that is needed is null or empty.
inline constexpr HRESULT KMT_E_EMPTYKEY = MakeHResult(0x8004FFFB);

// Factories

inline constexpr CLSID CLSID_KMTranscoderProfileFactory = "{26B4BF51-B34C-4681-98C2-B19396486AD6}"_guid;
// CoCreateInstance takes this class id together with the iid of IKMProfileFactoryGeneric. The two
// factories are not related by inheritance: both have a CreateProfile, but with different
// arguments and for different kinds of profiles, so a pointer to one can't stand in for the other.
inline constexpr CLSID CLSID_KMProfileFactoryGeneric = "{D5E1B5DD-FD6F-4011-8496-9EA7BC035883}"_guid;

// Profile types. Keys are compared character by character, their GUIDs too. Realtime, Video.FLV, Video.WindowsMedia and
// Audio.WindowsMedia exist only as typed profiles; Audio.Mp3Hd, Audio.Ape and Dvd.Recompilation only as generic ones.

inline constexpr wchar_t KMT_PROFILETYPE_AUDIO_AAC[] =
    L"KMT.ProfileType.Audio.AAC..{2BCD688E-F531-40d3-9431-577B4ECD3454}";
// The key has 45a8 where the iid of IKMTranscoderProfileAC3 has 45A8. StringFromGUID2 writes
// capitals, so a key built from the iid would not match: use the constant. It is a plain array
// without the length that precedes a BSTR's characters, so a BSTR parameter needs a copy from
// SysAllocString.
inline constexpr wchar_t KMT_PROFILETYPE_AUDIO_AC3[] =
    L"KMT.ProfileType.Audio.AC3..{3400C3A3-89DD-45a8-8228-6EA5A2137B66}";
inline constexpr wchar_t KMT_PROFILETYPE_AUDIO_AIFF[] =
    L"KMT.ProfileType.Audio.AIFF..{B6EE74E4-0402-452a-87A0-79A739C31579}";
inline constexpr wchar_t KMT_PROFILETYPE_AUDIO_APE[] =
    L"KMT.ProfileType.Audio.Ape..{C61C6AE2-9C0B-40D2-9E37-C45E339576C3}";
inline constexpr wchar_t KMT_PROFILETYPE_AUDIO_FLAC[] =
    L"KMT.ProfileType.Audio.Flac..{108BA89D-6003-44ea-927C-8A8C9DC25B08}";
// This GUID is not the iid of IKMTranscoderProfileMP3. With AAC, AC3, AIFF, Flac, Ogg Vorbis, FLV
// and KavoDigital the two are equal but for capitals, so a rule learned from those fails here, and
// likewise for Wave.
inline constexpr wchar_t KMT_PROFILETYPE_AUDIO_MP3[] =
    L"KMT.ProfileType.Audio.Mp3..{14B282E9-A688-40d0-B2F9-6267C93ED5FF}";
inline constexpr wchar_t KMT_PROFILETYPE_AUDIO_MP3HD[] =
    L"KMT.ProfileType.Audio.Mp3Hd..{5FFFC79B-AFA7-48C9-8295-6A8353A18A3A}";
inline constexpr wchar_t KMT_PROFILETYPE_AUDIO_OGG_VORBIS[] =
    L"KMT.ProfileType.Audio.OGG.Vorbis..{990E624F-78F5-4861-A5AA-B9BA28DFE609}";
inline constexpr wchar_t KMT_PROFILETYPE_AUDIO_WAVE[] =
    L"KMT.ProfileType.Audio.Wave..{19307486-26A9-4515-A8BF-D1B9A299B41C}";
inline constexpr wchar_t KMT_PROFILETYPE_AUDIO_WINDOWSMEDIA[] =
    L"KMT.ProfileType.Audio.WindowsMedia..{8B3163B2-4DBE-4c5f-9F70-E12C8A3334D0}";
inline constexpr wchar_t KMT_PROFILETYPE_DVD_RECOMPILATION[] =
    L"KMT.ProfileType.Dvd.Recompilation..{614550FC-3CCA-4B74-9411-08141E9743FC}";
// "Generic" belongs to the name of the type, here and in WindowsMedia.Generic, and does not tell
// the kind of profile. Both factories know the key: the typed one makes an IKMTranscoderProfile of
// it, the other an IKMTranscoderProfileGeneric.
inline constexpr wchar_t KMT_PROFILETYPE_KAVODIGITAL_GENERIC[] =
    L"KMT.ProfileType.KavoDigital.Generic..{3A1C53C4-A946-4218-939F-B744F03318F3}";
// One key serves all realtime outputs. Which of them a profile gives is chosen afterwards with
// IKMTranscoderProfileRealTime::SetProfileName; the KMT_PROFILENAME texts are values for that call
// and no type keys.
inline constexpr wchar_t KMT_PROFILETYPE_REALTIME[] =
    L"KMT.ProfileType.Realtime..{1A6FA1EE-3183-46fd-B97C-0306DF361BE1}";
inline constexpr wchar_t KMT_PROFILETYPE_VIDEO_FLV[] =
    L"KMT.ProfileType.Video.FLV..{9113726E-2C11-45ae-A5CD-79FB73E9558E}";
inline constexpr wchar_t KMT_PROFILETYPE_VIDEO_MPEG[] =
    L"KMT.ProfileType.Video.MPEG..{8A09E08B-3357-4107-96EE-31A8418A33F6}";
inline constexpr wchar_t KMT_PROFILETYPE_VIDEO_WINDOWSMEDIA[] =
    L"KMT.ProfileType.Video.WindowsMedia..{8FB0CA04-6467-4f69-9A30-65C6E719F6DA}";
inline constexpr wchar_t KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC[] =
    L"KMT.ProfileType.WindowsMedia.Generic..{C541A5C6-985F-4266-8D6B-BDD107D24900}";

// Values of IKMTranscoderProfileRealTime::SetProfileName, and what they give:
//
//     LCAAC, HEAAC, HEAACV2          AAC LC in ADTS; LCAAC_TTS: in a transport stream
//     MP3, LPCM, PCMWAVE, WMA        MP3, bare samples, a Wave file, Windows Media sound
//     AVCAAC_TTS, MPEG2_TTS          H.264 and AAC, MPEG-2 and MP2 in a transport stream, with packets of 188 bytes
//     MPEG1, VCD, MPEG2, SVCD, DVD   MPEG-1 or MPEG-2 with MP2 in a program stream
//     FLV                            H.263 and MP3, while FLV files have H.264 and AAC
//     WMV, WMV_ADVANCED              WMV 8 and WMA
//     BMP, PNG, JPEG                 photos
//     the three of MPEG4PS           nothing: a start is E_NOTIMPL

inline constexpr wchar_t KMT_PROFILENAME_AVCAAC_TTS_REALTIME[] =
    L"KMT.ProfileName.AVCAAC_TTS.Realtime..{5735AFBF-CB2E-4492-9DA3-08B7E1640430}";
inline constexpr wchar_t KMT_PROFILENAME_BMP_REALTIME[] =
    L"KMT.ProfileName.BMP.Realtime..{E604101B-D301-4993-85CE-67918D8C3D04}";
inline constexpr wchar_t KMT_PROFILENAME_DVD_REALTIME[] =
    L"KMT.ProfileName.DVD.Realtime..{0F687549-D4AC-4e61-9BC4-B620CE7254BC}";
inline constexpr wchar_t KMT_PROFILENAME_FLV_REALTIME[] =
    L"KMT.ProfileName.FLV.Realtime..{468483CD-8CAD-48c5-9D04-E79C70E6CB1B}";
inline constexpr wchar_t KMT_PROFILENAME_HEAAC_REALTIME[] =
    L"KMT.ProfileName.HEAAC.Realtime..{26566766-8CBE-4092-B616-7D0089705D1E}";
// The text has a small v where the constant has a capital, and PCMWAVE and WMV_ADVANCED differ
// from their texts too. Pass the constants and don't rebuild the texts from their names.
inline constexpr wchar_t KMT_PROFILENAME_HEAACV2_REALTIME[] =
    L"KMT.ProfileName.HEAACv2.Realtime..{AE48E475-A29C-4fe1-B40F-32035C559136}";
inline constexpr wchar_t KMT_PROFILENAME_JPEG_REALTIME[] =
    L"KMT.ProfileName.JPEG.Realtime..{4E225F7F-E966-42fa-8245-945320DFE9AE}";
inline constexpr wchar_t KMT_PROFILENAME_LCAAC_REALTIME[] =
    L"KMT.ProfileName.LCAAC.Realtime..{A2842884-E2D2-47e0-BDFE-89058E36AF3A}";
inline constexpr wchar_t KMT_PROFILENAME_LCAAC_TTS_REALTIME[] =
    L"KMT.ProfileName.LCAAC_TTS.Realtime..{F0F7FC72-D4C2-4E5F-877C-2A18708744D5}";
inline constexpr wchar_t KMT_PROFILENAME_LPCM_REALTIME[] =
    L"KMT.ProfileName.LPCM.Realtime..{FCCED338-A60A-4fe1-B129-551888AABA8D}";
inline constexpr wchar_t KMT_PROFILENAME_MP3_REALTIME[] =
    L"KMT.ProfileName.MP3.Realtime..{28B6B35C-D736-4998-8578-D1B1480432D3}";
inline constexpr wchar_t KMT_PROFILENAME_MPEG1_REALTIME[] =
    L"KMT.ProfileName.MPEG1.Realtime..{6A15EF68-B4AD-4bfe-BF28-5C56B15B9ACB}";
inline constexpr wchar_t KMT_PROFILENAME_MPEG2_REALTIME[] =
    L"KMT.ProfileName.MPEG2.Realtime..{B510545B-B192-490e-B6EE-0206AF2F880F}";
inline constexpr wchar_t KMT_PROFILENAME_MPEG2_TTS_REALTIME[] =
    L"KMT.ProfileName.MPEG2_TTS.Realtime..{B0233F65-91A0-4418-B060-75AC2FB56E3E}";
// Setting this name is not what fails. The profile only stores it, and the E_NOTIMPL comes later
// from the start. A client that wants to refuse earlier has to compare the name with all three
// MPEG4PS constants itself.
inline constexpr wchar_t KMT_PROFILENAME_MPEG4PS_REALTIME[] =
    L"KMT.ProfileName.MPEG4PS.Realtime..{9632A4D1-74FA-4b39-A06B-EA3055DCC5E9}";
inline constexpr wchar_t KMT_PROFILENAME_MPEG4PS_MOBILE_REALTIME[] =
    L"KMT.ProfileName.MPEG4PS.Mobile.Realtime..{38D122A8-B53F-41f6-BF36-1C8637DD1940}";
inline constexpr wchar_t KMT_PROFILENAME_MPEG4PS_PORTABLE_REALTIME[] =
    L"KMT.ProfileName.MPEG4PS.Portable.Realtime..{A1C61BF6-EEE8-42b1-8098-4C13786498CC}";
inline constexpr wchar_t KMT_PROFILENAME_PCMWAVE_REALTIME[] =
    L"KMT.ProfileName.PCMWave.Realtime..{B88FC48E-C0F7-4f39-9E96-38D6C842FB17}";
inline constexpr wchar_t KMT_PROFILENAME_PNG_REALTIME[] =
    L"KMT.ProfileName.PNG.Realtime..{90556E77-0041-4867-815D-36DBC27C99A9}";
inline constexpr wchar_t KMT_PROFILENAME_SVCD_REALTIME[] =
    L"KMT.ProfileName.SVCD.Realtime..{C31F0E84-9833-4f92-BEF1-22179A7ABEE2}";
inline constexpr wchar_t KMT_PROFILENAME_VCD_REALTIME[] =
    L"KMT.ProfileName.VCD.Realtime..{28FC1B89-0C4A-4a71-A1C9-67D81EDD6783}";
inline constexpr wchar_t KMT_PROFILENAME_WMA_REALTIME[] =
    L"KMT.ProfileName.WMA.Realtime..{EDA14756-7363-41e4-BD86-EC2EB989FCAF}";
inline constexpr wchar_t KMT_PROFILENAME_WMV_REALTIME[] =
    L"KMT.ProfileName.WMV.Realtime..{8FC79C90-8528-4e8b-9E70-B73845821582}";
inline constexpr wchar_t KMT_PROFILENAME_WMV_ADVANCED_REALTIME[] =
    L"KMT.ProfileName.WMV.Advanced.Realtime..{7193B317-F03F-4296-BEDB-BB76A286AE8A}";

// Profile extensions

inline constexpr wchar_t KMT_PROFILEEXTENSION_AUDIO[] =
    L"KMT.ProfileExtension.Audio..{605F5F5B-0C32-4d56-8083-B1221E0078F5}";
inline constexpr wchar_t KMT_PROFILEEXTENSION_VIDEO[] =
    L"KMT.ProfileExtension.Video..{669F309A-FECA-43ec-AC09-F48FCADDA367}";
// The only extension key whose GUID is written wholly in small letters. Changing it to match the
// others would make it a different key.
inline constexpr wchar_t KMT_PROFILEEXTENSION_RESIZE[] =
    L"KMT.ProfileExtension.Resize..{22019183-5d7b-43ec-8210-50f059241ebb}";
inline constexpr wchar_t KMT_PROFILEEXTENSION_COLORCORRECTION[] =
    L"KMT.ProfileExtension.ColorCorrection..{C2BEEBF7-609C-4E21-8C14-C7B78CF4DFDE}";
inline constexpr wchar_t KMT_PROFILEEXTENSION_DENOISE[] =
    L"KMT.ProfileExtension.Denoise..{B8AA0909-B76E-4D48-AC13-FE0BBCA5294F}";
// The one extension whose key doesn't carry the iid of its interface: the key has 0E21141C, the
// interface F4477A56. Use the key for GetExtension and the iid for QueryInterface.
inline constexpr wchar_t KMT_PROFILEEXTENSION_TSMUXER[] =
    L"KMT.ProfileExtension.TsMuxer..{0E21141C-1DD1-4A24-BF65-EC5293FCA441}";
inline constexpr wchar_t KMT_PROFILEEXTENSION_KAVODIGITAL_ASP[] =
    L"KMT.ProfileExtension.KavoDigital.ASP..{3FB785BA-1925-4aec-9AD6-DAD463747953}";
inline constexpr wchar_t KMT_PROFILEEXTENSION_KAVODIGITAL_AVC[] =
    L"KMT.ProfileExtension.KavoDigital.AVC..{05F14512-E63D-4855-B864-7E0BFC736670}";
inline constexpr wchar_t KMT_PROFILEEXTENSION_KAVODIGITAL_HEVC[] =
    L"KMT.ProfileExtension.KavoDigital.HEVC..{D42B2DA4-1894-4035-AE04-25B272D2978B}";
inline constexpr wchar_t KMT_PROFILEEXTENSION_KAVODIGITAL_FOURCC[] =
    L"KMT.ProfileExtension.KavoDigital.FourCC..{F24DBA3F-AB7A-4542-A0F5-6AB7E98FD4CE}";

// Typed profiles

struct IKMTranscoderProfile : IUnknown
{
    // Each derived interface declares an iid of its own, which hides this one. Without it the name
    // would mean this iid: QueryInterface would succeed for any typed profile, and a call through
    // the derived pointer could run past the end of its table of methods. The order of the methods
    // is binary contract as well. With the three of IUnknown these six fill the first nine
    // entries, so one method more here would move those of all derived interfaces.
    static constexpr IID iid = "{E3C44FE8-5D6C-4930-B654-041BFE5D97EA}"_guid;
    // The text does not hold the type: keep both.
    virtual HRESULT GetXml(BSTR* pType, BSTR* pXml) = 0;
    // The key that CreateProfile wants beside the text of GetXml; it is also the way to tell which
    // derived interface to ask for.
    virtual HRESULT GetType(BSTR* pType) = 0;
    virtual HRESULT GetExtensionCount(LONG* pCount) = 0;
    // The keys listed here are those to pass to GetExtension. Go by them and not by the constants
    // alone, since types differ in the extensions they have.
    virtual HRESULT GetExtensionKey(LONG index, BSTR* pKey) = 0;
    // VT_UNKNOWN with the extension itself: what is changed there changes the profile.
    virtual HRESULT GetExtension(BSTR key, VARIANT* pExtension) = 0;
    // The way to try settings without touching the original, for instance before handing a profile
    // to a helper, which works on the very object it is given. The extensions are copied through
    // IKMProfileExtensionSerialize::Clone.
    virtual HRESULT CloneProfile(IKMTranscoderProfile** ppClone) = 0;
};

// A typed profile is saved and restored in two steps: GetXml gives type and text, and
// CreateProfile takes both again. With a null or empty type there is no profile to make, as the
// text alone doesn't tell which one it belongs to.
struct IKMTranscoderProfileFactory : IUnknown
{
    static constexpr IID iid = "{F0F6E8F7-5D43-4103-8374-25153FA1220B}"_guid;
    // Without text the profile has its type's defaults.
    virtual HRESULT CreateProfile(BSTR typeKey, BSTR xml, IKMTranscoderProfile** ppProfile) = 0;
    virtual HRESULT GetProfileTypeCount(LONG* pCount) = 0;
    // The keys that CreateProfile of this factory takes. The generic factory has its own list, and
    // neither contains the other.
    virtual HRESULT GetProfileTypeKey(LONG index, BSTR* pTypeKey) = 0;
};

// The profiles store what they are given; whether an encoder can use it shows when the profile is used. Bit rates are
// in bits per second.

struct IKMTranscoderProfileAAC : IKMTranscoderProfile
{
    static constexpr IID iid = "{2BCD688E-F531-40D3-9431-577B4ECD3454}"_guid;
    // The modes are texts and the setters check nothing, so a misspelt one is accepted here and
    // shows only when a job uses the profile.
    virtual HRESULT GetEncodingMode(BSTR* pValue) = 0;
    virtual HRESULT SetEncodingMode(BSTR value) = 0;
    virtual HRESULT GetBitrateMode(BSTR* pValue) = 0;
    virtual HRESULT SetBitrateMode(BSTR value) = 0;
    // In bits, not kilobits: 128 kbit/s is 128000. The same holds for the other bit rates of typed
    // profiles. A LONG ends at 2147483647.
    virtual HRESULT GetBitrate(LONG* pValue) = 0;
    virtual HRESULT SetBitrate(LONG value) = 0;
    virtual HRESULT GetQuality(double* pValue) = 0;
    virtual HRESULT SetQuality(double value) = 0;
    virtual HRESULT GetEncodingPass(LONG* pValue) = 0;
    virtual HRESULT SetEncodingPass(LONG value) = 0;
};

// Adds no methods, and neither do the interfaces for AIFF and Flac. QueryInterface for it only
// tells the type; whatever can be set is reached through the extensions of the base interface.
struct IKMTranscoderProfileAC3 : IKMTranscoderProfile
{
    static constexpr IID iid = "{3400C3A3-89DD-45A8-8228-6EA5A2137B66}"_guid;
};

struct IKMTranscoderProfileAIFF : IKMTranscoderProfile
{
    static constexpr IID iid = "{B6EE74E4-0402-452A-87A0-79A739C31579}"_guid;
};

struct IKMTranscoderProfileFlac : IKMTranscoderProfile
{
    static constexpr IID iid = "{108BA89D-6003-44EA-927C-8A8C9DC25B08}"_guid;
};

struct IKMTranscoderProfileMP3 : IKMTranscoderProfile
{
    static constexpr IID iid = "{DCAF83F5-0216-419C-9380-98EA1DCE9447}"_guid;
    // There is no bitrate mode and no number of passes as in AAC; the mode is the separate text of
    // SetMp3Mode.
    virtual HRESULT GetBitrate(LONG* pValue) = 0;
    virtual HRESULT SetBitrate(LONG value) = 0;
    virtual HRESULT GetQuality(double* pValue) = 0;
    virtual HRESULT SetQuality(double value) = 0;
    virtual HRESULT GetMp3Mode(BSTR* pValue) = 0;
    virtual HRESULT SetMp3Mode(BSTR value) = 0;
};

struct IKMTranscoderProfileOGGVorbis : IKMTranscoderProfile
{
    static constexpr IID iid = "{990E624F-78F5-4861-A5AA-B9BA28DFE609}"_guid;
    // Mode, bit rate and quality are stored side by side. Setting one is no sign that it counts:
    // which of bit rate and quality is used depends on the mode, so set the mode along with its
    // value.
    virtual HRESULT GetBitrateMode(BSTR* pValue) = 0;
    virtual HRESULT SetBitrateMode(BSTR value) = 0;
    virtual HRESULT GetBitrate(LONG* pValue) = 0;
    virtual HRESULT SetBitrate(LONG value) = 0;
    virtual HRESULT GetQuality(double* pValue) = 0;
    virtual HRESULT SetQuality(double value) = 0;
};

struct IKMTranscoderProfileWMA : IKMTranscoderProfile
{
    static constexpr IID iid = "{66037725-04B6-4AEA-89E1-973016D1EA1F}"_guid;
    virtual HRESULT GetBitrateMode(BSTR* pValue) = 0;
    virtual HRESULT SetBitrateMode(BSTR value) = 0;
    virtual HRESULT GetBitrate(LONG* pValue) = 0;
    virtual HRESULT SetBitrate(LONG value) = 0;
    virtual HRESULT GetQuality(double* pValue) = 0;
    virtual HRESULT SetQuality(double value) = 0;
    // Channels stand before the sample rate here and after it in Wave. Both are LONG, so the
    // compiler doesn't notice when the two are mixed up in copied code.
    virtual HRESULT GetChannels(LONG* pValue) = 0;
    virtual HRESULT SetChannels(LONG value) = 0;
    virtual HRESULT GetSampleRate(LONG* pValue) = 0;
    virtual HRESULT SetSampleRate(LONG value) = 0;
};

struct IKMTranscoderProfileWave : IKMTranscoderProfile
{
    static constexpr IID iid = "{51117495-1D2A-4B6B-9E0D-67C864B684A1}"_guid;
    // There is no bit rate to set, because for plain samples these three values give it: 44100 a
    // second x 2 channels x 16 bits are 1411200 bits a second, or 176400 bytes.
    virtual HRESULT GetSampleRate(LONG* pValue) = 0;
    virtual HRESULT SetSampleRate(LONG value) = 0;
    virtual HRESULT GetChannels(LONG* pValue) = 0;
    virtual HRESULT SetChannels(LONG value) = 0;
    virtual HRESULT GetBitsPerSample(LONG* pValue) = 0;
    virtual HRESULT SetBitsPerSample(LONG value) = 0;
};

// New typed profiles of films have 25 pictures a second; SetFrameRate(0) keeps the source's. 50 become 60, and in MP4
// and its family 24 become 25.
struct IKMTranscoderProfileFLV : IKMTranscoderProfile
{
    static constexpr IID iid = "{9113726E-2C11-45AE-A5CD-79FB73E9558E}"_guid;
    virtual HRESULT GetResolutionX(LONG* pValue) = 0;
    virtual HRESULT SetResolutionX(LONG value) = 0;
    virtual HRESULT GetResolutionY(LONG* pValue) = 0;
    virtual HRESULT SetResolutionY(LONG value) = 0;
    // The setter stands before the getter, unlike the other pairs of this interface. Don't sort
    // them: SetFrameRate is entry 14 of the table and GetFrameRate entry 15, and a client built
    // with the old order would call one for the other.
    virtual HRESULT SetFrameRate(double value) = 0;
    virtual HRESULT GetFrameRate(double* pValue) = 0;
    virtual HRESULT GetVideoBitrate(LONG* pValue) = 0;
    virtual HRESULT SetVideoBitrate(LONG value) = 0;
    virtual HRESULT GetAudioBitrate(LONG* pValue) = 0;
    virtual HRESULT SetAudioBitrate(LONG value) = 0;
};

struct IKMTranscoderProfileMPEG : IKMTranscoderProfile
{
    static constexpr IID iid = "{9647E177-3757-47D6-BBB4-D3E86647FC58}"_guid;
    // Stream type, video format, complexity and aspect ratio are texts here, while KavoDigital has
    // the aspect ratio as two numbers. Values can't be carried over from one interface to the
    // other as they are.
    virtual HRESULT GetStreamType(BSTR* pValue) = 0;
    virtual HRESULT SetStreamType(BSTR value) = 0;
    virtual HRESULT GetVideoFormat(BSTR* pValue) = 0;
    virtual HRESULT SetVideoFormat(BSTR value) = 0;
    virtual HRESULT GetCodingComplexity(BSTR* pValue) = 0;
    virtual HRESULT SetCodingComplexity(BSTR value) = 0;
    // Average and maximum are set by separate calls and not compared with each other, so a maximum
    // below the average is stored without an error.
    virtual HRESULT GetAvgVideoBitrate(LONG* pValue) = 0;
    virtual HRESULT SetAvgVideoBitrate(LONG value) = 0;
    virtual HRESULT GetMaxVideoBitrate(LONG* pValue) = 0;
    virtual HRESULT SetMaxVideoBitrate(LONG value) = 0;
    virtual HRESULT GetAspectRatio(BSTR* pValue) = 0;
    virtual HRESULT SetAspectRatio(BSTR value) = 0;
    virtual HRESULT GetTargetWidth(LONG* pValue) = 0;
    virtual HRESULT SetTargetWidth(LONG value) = 0;
    virtual HRESULT GetTargetHeight(LONG* pValue) = 0;
    virtual HRESULT SetTargetHeight(LONG value) = 0;
    virtual HRESULT GetGopLength(LONG* pValue) = 0;
    virtual HRESULT SetGopLength(LONG value) = 0;
    virtual HRESULT GetFrameDistance(LONG* pValue) = 0;
    virtual HRESULT SetFrameDistance(LONG value) = 0;
    // The four flags of this interface are LONG, not VARIANT_BOOL. VARIANT_TRUE is -1 and would be
    // stored as -1, not as 1.
    virtual HRESULT GetProgEncodingFlag(LONG* pValue) = 0;
    virtual HRESULT SetProgEncodingFlag(LONG value) = 0;
    virtual HRESULT GetDeinterlaceFlag(LONG* pValue) = 0;
    virtual HRESULT SetDeinterlaceFlag(LONG value) = 0;
    virtual HRESULT GetVbrFlag(LONG* pValue) = 0;
    virtual HRESULT SetVbrFlag(LONG value) = 0;
    virtual HRESULT GetTopFirstFlag(LONG* pValue) = 0;
    virtual HRESULT SetTopFirstFlag(LONG value) = 0;
    virtual HRESULT GetAudioCodingType(BSTR* pValue) = 0;
    virtual HRESULT SetAudioCodingType(BSTR value) = 0;
    virtual HRESULT GetAudioBitrate(LONG* pValue) = 0;
    virtual HRESULT SetAudioBitrate(LONG value) = 0;
};

struct IKMTranscoderProfileKavoDigital : IKMTranscoderProfile
{
    static constexpr IID iid = "{3A1C53C4-A946-4218-939F-B744F03318F3}"_guid;
    // Takes the GUID itself, one of KMTContainer, where a generic profile wants its text. The base
    // profile decides the container and so which encodings go with it: choose it first. In this
    // interface every setter stands before its getter, the reverse of most others, and that order
    // has to stay.
    virtual HRESULT SetBaseProfile(GUID value) = 0;
    virtual HRESULT GetBaseProfile(GUID* pValue) = 0;
    virtual HRESULT SetRateControl(BSTR value) = 0;
    virtual HRESULT GetRateControl(BSTR* pValue) = 0;
    // Has to go with the base profile. KMTContainer::MkvHevc, for example, holds only HEVC;
    // another encoding is stored nevertheless, and the conflict shows when the profile is used.
    virtual HRESULT SetVideoEncodingType(BSTR value) = 0;
    virtual HRESULT GetVideoEncodingType(BSTR* pValue) = 0;
    // Width and height come in two calls, and between them the profile holds the new width with
    // the old height. A job keeps what it finds at its start, so make both calls before starting
    // one. The same goes for the two halves of the aspect ratio.
    virtual HRESULT SetResolutionX(LONG value) = 0;
    virtual HRESULT GetResolutionX(LONG* pValue) = 0;
    virtual HRESULT SetResolutionY(LONG value) = 0;
    virtual HRESULT GetResolutionY(LONG* pValue) = 0;
    virtual HRESULT SetFrameRate(double value) = 0;
    virtual HRESULT GetFrameRate(double* pValue) = 0;
    // Bits a second for the pictures alone. With 1500000 here and 128000 for the sound, a minute
    // takes 1628000 x 60 / 8 = 12210000 bytes, before what the container adds.
    virtual HRESULT SetVideoBitrate(LONG value) = 0;
    virtual HRESULT GetVideoBitrate(LONG* pValue) = 0;
    virtual HRESULT SetAspectRatioX(LONG value) = 0;
    virtual HRESULT GetAspectRatioX(LONG* pValue) = 0;
    virtual HRESULT SetAspectRatioY(LONG value) = 0;
    virtual HRESULT GetAspectRatioY(LONG* pValue) = 0;
    virtual HRESULT SetAudioCodingType(BSTR value) = 0;
    virtual HRESULT GetAudioCodingType(BSTR* pValue) = 0;
    virtual HRESULT SetAudioEncodingMode(BSTR value) = 0;
    virtual HRESULT GetAudioEncodingMode(BSTR* pValue) = 0;
    virtual HRESULT SetAudioSampleRate(LONG value) = 0;
    virtual HRESULT GetAudioSampleRate(LONG* pValue) = 0;
    virtual HRESULT SetAudioBitrate(LONG value) = 0;
    virtual HRESULT GetAudioBitrate(LONG* pValue) = 0;
    virtual HRESULT SetChannels(LONG value) = 0;
    virtual HRESULT GetChannels(LONG* pValue) = 0;
};

struct IKMTranscoderProfileRealTime : IKMTranscoderProfile
{
    static constexpr IID iid = "{DE391EC1-2205-4893-B906-CC14B9B46399}"_guid;
    virtual HRESULT GetProfileName(BSTR* pValue) = 0;
    // The name decides the output, and the other settings are stored whatever it is. There is no
    // helper for realtime profiles and no generic form with restrictions, so nothing lists the
    // values allowed for a name: errors show only at the start.
    virtual HRESULT SetProfileName(BSTR value) = 0;
    virtual HRESULT GetTvFormat(BSTR* pValue) = 0;
    virtual HRESULT SetTvFormat(BSTR value) = 0;
    virtual HRESULT GetResolutionX(LONG* pValue) = 0;
    virtual HRESULT SetResolutionX(LONG value) = 0;
    virtual HRESULT GetResolutionY(LONG* pValue) = 0;
    virtual HRESULT SetResolutionY(LONG value) = 0;
    virtual HRESULT GetVideoBitrate(LONG* pValue) = 0;
    virtual HRESULT SetVideoBitrate(LONG value) = 0;
    // The rate is a double because some aren't whole: NTSC's is 30000/1001, about 29.97. Compare
    // it with a tolerance.
    virtual HRESULT GetVideoFrameRate(double* pValue) = 0;
    virtual HRESULT SetVideoFrameRate(double value) = 0;
    virtual HRESULT GetAudioBitrate(LONG* pValue) = 0;
    virtual HRESULT SetAudioBitrate(LONG value) = 0;
    virtual HRESULT GetAudioSampleRate(LONG* pValue) = 0;
    virtual HRESULT SetAudioSampleRate(LONG value) = 0;
    virtual HRESULT GetChannels(LONG* pValue) = 0;
    virtual HRESULT SetChannels(LONG value) = 0;
    virtual HRESULT GetImageColorDepth(LONG* pValue) = 0;
    virtual HRESULT SetImageColorDepth(LONG value) = 0;
    virtual HRESULT GetQuality(double* pValue) = 0;
    virtual HRESULT SetQuality(double value) = 0;
    // From here on the switches are VARIANT_BOOL, with -1 for true. Pass VARIANT_TRUE or
    // VARIANT_FALSE, and test a result against VARIANT_FALSE rather than against 1.
    virtual HRESULT GetVideoDeinterlace(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetVideoDeinterlace(VARIANT_BOOL value) = 0;
    virtual HRESULT GetKeepAspectRatio(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetKeepAspectRatio(VARIANT_BOOL value) = 0;
    virtual HRESULT GetUseConstantBitrate(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetUseConstantBitrate(VARIANT_BOOL value) = 0;
};

struct IKMTranscoderProfileWindowsMedia : IKMTranscoderProfile
{
    static constexpr IID iid = "{E4428111-B752-4142-BFF3-86483ECDB8E9}"_guid;
    // One number of passes serves pictures and sound together, while bitrate mode, bit rate and
    // quality are set for each of them.
    virtual HRESULT GetEncodingPass(LONG* pValue) = 0;
    virtual HRESULT SetEncodingPass(LONG value) = 0;
    // Pictures and sound have separate templates, both as texts. Channels and sample rate of the
    // sound have no methods in this interface, in contrast to IKMTranscoderProfileWMV.
    virtual HRESULT GetVideoDeviceConformanceTemplate(BSTR* pValue) = 0;
    virtual HRESULT SetVideoDeviceConformanceTemplate(BSTR value) = 0;
    virtual HRESULT GetVideoBitrateMode(BSTR* pValue) = 0;
    virtual HRESULT SetVideoBitrateMode(BSTR value) = 0;
    virtual HRESULT GetVideoBitrate(LONG* pValue) = 0;
    virtual HRESULT SetVideoBitrate(LONG value) = 0;
    virtual HRESULT GetVideoQuality(double* pValue) = 0;
    virtual HRESULT SetVideoQuality(double value) = 0;
    virtual HRESULT GetResolutionX(LONG* pValue) = 0;
    virtual HRESULT SetResolutionX(LONG value) = 0;
    virtual HRESULT GetResolutionY(LONG* pValue) = 0;
    virtual HRESULT SetResolutionY(LONG value) = 0;
    virtual HRESULT GetFrameRate(double* pValue) = 0;
    virtual HRESULT SetFrameRate(double value) = 0;
    virtual HRESULT GetAudioDeviceConformanceTemplate(BSTR* pValue) = 0;
    virtual HRESULT SetAudioDeviceConformanceTemplate(BSTR value) = 0;
    virtual HRESULT GetAudioBitrateMode(BSTR* pValue) = 0;
    virtual HRESULT SetAudioBitrateMode(BSTR value) = 0;
    virtual HRESULT GetAudioBitrate(LONG* pValue) = 0;
    virtual HRESULT SetAudioBitrate(LONG value) = 0;
    virtual HRESULT GetAudioQuality(double* pValue) = 0;
    virtual HRESULT SetAudioQuality(double value) = 0;
};

struct IKMTranscoderProfileWMV : IKMTranscoderProfile
{
    static constexpr IID iid = "{64356B78-4217-4596-858C-1B5BFC6262B6}"_guid;
    // Close to IKMTranscoderProfileWindowsMedia but not interchangeable with it: there are no
    // device templates, and a switch chooses the codec. The two interfaces aren't related, so ask
    // for the one that is meant by its iid.
    virtual HRESULT GetEncodingPass(LONG* pValue) = 0;
    virtual HRESULT SetEncodingPass(LONG value) = 0;
    virtual HRESULT GetVideoBitrateMode(BSTR* pValue) = 0;
    virtual HRESULT SetVideoBitrateMode(BSTR value) = 0;
    virtual HRESULT GetVideoBitrate(LONG* pValue) = 0;
    virtual HRESULT SetVideoBitrate(LONG value) = 0;
    virtual HRESULT GetResolutionX(LONG* pValue) = 0;
    virtual HRESULT SetResolutionX(LONG value) = 0;
    virtual HRESULT GetResolutionY(LONG* pValue) = 0;
    virtual HRESULT SetResolutionY(LONG value) = 0;
    virtual HRESULT GetFrameRate(double* pValue) = 0;
    virtual HRESULT SetFrameRate(double value) = 0;
    virtual HRESULT GetAudioBitrateMode(BSTR* pValue) = 0;
    virtual HRESULT SetAudioBitrateMode(BSTR value) = 0;
    virtual HRESULT GetAudioBitrate(LONG* pValue) = 0;
    virtual HRESULT SetAudioBitrate(LONG value) = 0;
    // A single quality, where IKMTranscoderProfileWindowsMedia has one for pictures and one for
    // sound, although this interface too has a bitrate mode for each.
    virtual HRESULT GetQuality(double* pValue) = 0;
    virtual HRESULT SetQuality(double value) = 0;
    virtual HRESULT GetChannels(LONG* pValue) = 0;
    virtual HRESULT SetChannels(LONG value) = 0;
    virtual HRESULT GetSampleRate(LONG* pValue) = 0;
    virtual HRESULT SetSampleRate(LONG value) = 0;
    virtual HRESULT GetUseAdvanceCodec(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetUseAdvanceCodec(VARIANT_BOOL value) = 0;
};

// Extensions of typed profiles

struct IKMTranscoderProfileExtensionAudio : IUnknown
{
    // GetExtension gives an IUnknown in the VARIANT; QueryInterface with this iid leads to the
    // methods. The pointer it returns has its own reference, so VariantClear may follow at once,
    // and the pointer is released at the end. The setters change the profile directly; nothing has
    // to be put back.
    static constexpr IID iid = "{605F5F5B-0C32-4D56-8083-B1221E0078F5}"_guid;
    virtual HRESULT GetSampleRate(LONG* pValue) = 0;
    virtual HRESULT SetSampleRate(LONG value) = 0;
    virtual HRESULT GetChannels(LONG* pValue) = 0;
    virtual HRESULT SetChannels(LONG value) = 0;
    virtual HRESULT GetBitsPerSample(LONG* pValue) = 0;
    virtual HRESULT SetBitsPerSample(LONG value) = 0;
};

// Where interlaced pictures become progressive, the method "Weave", which a new extension has, means
// "InterpolateAdaptive".
struct IKMTranscoderProfileExtensionVideo : IUnknown
{
    static constexpr IID iid = "{669F309A-FECA-43EC-AC09-F48FCADDA367}"_guid;
    // A text, although the name resembles the LONG flag of IKMTranscoderProfileMPEG and the
    // VARIANT_BOOL of the realtime profile. The method of deinterlacing is a second value beside
    // it.
    virtual HRESULT GetDeinterlaceFlag(BSTR* pValue) = 0;
    virtual HRESULT SetDeinterlaceFlag(BSTR value) = 0;
    virtual HRESULT GetDeinterlaceMethod(BSTR* pValue) = 0;
    virtual HRESULT SetDeinterlaceMethod(BSTR value) = 0;
    virtual HRESULT GetFramerateConvertorMethod(BSTR* pValue) = 0;
    virtual HRESULT SetFramerateConvertorMethod(BSTR value) = 0;
    virtual HRESULT GetResizerFramePlacement(BSTR* pValue) = 0;
    virtual HRESULT SetResizerFramePlacement(BSTR value) = 0;
    virtual HRESULT GetResizerMethod(BSTR* pValue) = 0;
    virtual HRESULT SetResizerMethod(BSTR value) = 0;
    // The aspect ratio has three parts, a text and two numbers, stored by three calls. Set them
    // together, as the profile doesn't make them agree.
    virtual HRESULT GetAspectRatioFlag(BSTR* pValue) = 0;
    virtual HRESULT SetAspectRatioFlag(BSTR value) = 0;
    virtual HRESULT GetAspectRatioX(LONG* pValue) = 0;
    virtual HRESULT SetAspectRatioX(LONG value) = 0;
    virtual HRESULT GetAspectRatioY(LONG* pValue) = 0;
    virtual HRESULT SetAspectRatioY(LONG value) = 0;
};

struct IKMTranscoderProfileExtensionResize : IUnknown
{
    static constexpr IID iid = "{22019183-5D7B-43EC-8210-50F059241EBB}"_guid;
    // Bounds in place of a fixed size. The four values are independent when stored, so keep each
    // minimum at or below its maximum.
    virtual HRESULT GetMinWidth(LONG* pValue) = 0;
    virtual HRESULT SetMinWidth(LONG value) = 0;
    virtual HRESULT GetMaxWidth(LONG* pValue) = 0;
    virtual HRESULT SetMaxWidth(LONG value) = 0;
    virtual HRESULT GetMinHeight(LONG* pValue) = 0;
    virtual HRESULT SetMinHeight(LONG value) = 0;
    virtual HRESULT GetMaxHeight(LONG* pValue) = 0;
    virtual HRESULT SetMaxHeight(LONG value) = 0;
};

struct IKMTranscoderProfileExtensionColorCorrection : IUnknown
{
    static constexpr IID iid = "{C2BEEBF7-609C-4E21-8C14-C7B78CF4DFDE}"_guid;
    // The order is luminance, contrast, saturation; KMTVideoProperty lists contrast first. All
    // three are LONG, so nothing but the name tells them apart.
    virtual HRESULT GetLuminance(LONG* pValue) = 0;
    virtual HRESULT SetLuminance(LONG value) = 0;
    virtual HRESULT GetContrast(LONG* pValue) = 0;
    virtual HRESULT SetContrast(LONG value) = 0;
    virtual HRESULT GetSaturation(LONG* pValue) = 0;
    virtual HRESULT SetSaturation(LONG value) = 0;
};

struct IKMTranscoderProfileExtensionDenoise : IUnknown
{
    static constexpr IID iid = "{B8AA0909-B76E-4D48-AC13-FE0BBCA5294F}"_guid;
    virtual HRESULT GetStrength(LONG* pValue) = 0;
    virtual HRESULT SetStrength(LONG value) = 0;
};

struct IKMTranscoderProfileExtensionTsMuxer : IUnknown
{
    // Not the GUID of KMT_PROFILEEXTENSION_TSMUXER, in contrast to the other extensions. Code that
    // makes the iid out of the key gets E_NOINTERFACE here.
    static constexpr IID iid = "{F4477A56-981B-4881-B300-ADA9E2C69324}"_guid;
    virtual HRESULT GetTTSMode(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetTTSMode(VARIANT_BOOL value) = 0;
};

struct IKMTranscoderProfileExtensionKavoDigitalASP : IUnknown
{
    static constexpr IID iid = "{3FB785BA-1925-4AEC-9AD6-DAD463747953}"_guid;
    // The switches are VARIANT_BOOL, while the properties of the same purpose in generic profiles
    // take whole numbers. A value copied from here turns from -1 into 1 on the way.
    virtual HRESULT GetFourMotionVectors(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetFourMotionVectors(VARIANT_BOOL value) = 0;
    virtual HRESULT GetUnrestrictedMotionVectors(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetUnrestrictedMotionVectors(VARIANT_BOOL value) = 0;
    virtual HRESULT GetBidirectionalPrediction(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetBidirectionalPrediction(VARIANT_BOOL value) = 0;
    virtual HRESULT GetQuarterPixel(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetQuarterPixel(VARIANT_BOOL value) = 0;
    // The ranges of motion are called horizontal and vertical here, X and Y in the extension for
    // AVC. Generic code over both needs a case for each.
    virtual HRESULT GetMaxHorizontalMotionRange(LONG* pValue) = 0;
    virtual HRESULT SetMaxHorizontalMotionRange(LONG value) = 0;
    virtual HRESULT GetMaxVerticalMotionRange(LONG* pValue) = 0;
    virtual HRESULT SetMaxVerticalMotionRange(LONG value) = 0;
};

struct IKMTranscoderProfileExtensionKavoDigitalAVC : IUnknown
{
    static constexpr IID iid = "{05F14512-E63D-4855-B864-7E0BFC736670}"_guid;
    // In H.264 B pictures, CABAC and weighted prediction are outside the Baseline profile, so a
    // stream for a decoder that knows only that one needs all three off.
    virtual HRESULT GetBidirectionalPrediction(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetBidirectionalPrediction(VARIANT_BOOL value) = 0;
    virtual HRESULT GetDeblocking(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetDeblocking(VARIANT_BOOL value) = 0;
    virtual HRESULT GetCABAC(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetCABAC(VARIANT_BOOL value) = 0;
    virtual HRESULT GetWeightedPrediction(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetWeightedPrediction(VARIANT_BOOL value) = 0;
    // The 8x8 transform belongs to H.264's High profiles; with it a decoder for the Main profile
    // can't play the stream.
    virtual HRESULT GetEightTransform(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetEightTransform(VARIANT_BOOL value) = 0;
    // H.264 allows 16 at most, and fewer with large pictures. Level 4 has room for 32768
    // macroblocks; 1920 x 1080 takes 120 x 68 = 8160 of them, so 4 pictures fit. The setter
    // doesn't check this.
    virtual HRESULT GetMaxReferenceFrames(LONG* pValue) = 0;
    virtual HRESULT SetMaxReferenceFrames(LONG value) = 0;
    virtual HRESULT GetMacroBlocks(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetMacroBlocks(VARIANT_BOOL value) = 0;
    virtual HRESULT GetMaxMotionRangeX(LONG* pValue) = 0;
    virtual HRESULT SetMaxMotionRangeX(LONG value) = 0;
    virtual HRESULT GetMaxMotionRangeY(LONG* pValue) = 0;
    virtual HRESULT SetMaxMotionRangeY(LONG value) = 0;
};

struct IKMTranscoderProfileExtensionKavoDigitalHEVC : IUnknown
{
    static constexpr IID iid = "{D42B2DA4-1894-4035-AE04-25B272D2978B}"_guid;
    // There is no switch for CABAC, which HEVC always uses, and none for the 8x8 transform. Code
    // shared with the extension for AVC has to leave those out, just as the helper's property
    // "IsCABAC" is empty for HEVC.
    virtual HRESULT GetBidirectionalPrediction(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetBidirectionalPrediction(VARIANT_BOOL value) = 0;
    virtual HRESULT GetDeblocking(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetDeblocking(VARIANT_BOOL value) = 0;
    virtual HRESULT GetWeightedPrediction(VARIANT_BOOL* pValue) = 0;
    virtual HRESULT SetWeightedPrediction(VARIANT_BOOL value) = 0;
    virtual HRESULT GetMaxReferenceFrames(LONG* pValue) = 0;
    virtual HRESULT SetMaxReferenceFrames(LONG value) = 0;
};

struct IKMTranscoderProfileExtensionKavoDigitalFourCC : IUnknown
{
    static constexpr IID iid = "{F24DBA3F-AB7A-4542-A0F5-6AB7E98FD4CE}"_guid;
    // The code is a text here, not the number into which a FOURCC packs its four characters. A
    // client that has the number must turn it into characters first, lowest byte first.
    virtual HRESULT GetFourCC(BSTR* pValue) = 0;
    virtual HRESULT SetFourCC(BSTR value) = 0;
};

// Declared for profiles of pictures; no profile has them.

struct IKMTranscoderProfileExtensionTIFF : IUnknown
{
    static constexpr IID iid = "{64404568-E186-473D-A837-3EF6BDB56FB3}"_guid;
    virtual HRESULT GetCompression(BSTR* pValue) = 0;
    virtual HRESULT SetCompression(BSTR value) = 0;
};

struct IKMTranscoderProfileExtensionJPEG : IUnknown
{
    static constexpr IID iid = "{E1103F6B-A7EC-4455-B40F-1585FA739135}"_guid;
    virtual HRESULT GetQuality(double* pValue) = 0;
    virtual HRESULT SetQuality(double value) = 0;
};

struct IKMTranscoderProfileExtensionMultiplePage : IUnknown
{
    static constexpr IID iid = "{7D43E87A-E743-49B6-9380-6B25407478F3}"_guid;
    virtual HRESULT GetPageMode(BSTR* pValue) = 0;
    virtual HRESULT SetPageMode(BSTR value) = 0;
    // First and last page are two calls and aren't compared with each other.
    virtual HRESULT GetFirstPage(LONG* pValue) = 0;
    virtual HRESULT SetFirstPage(LONG value) = 0;
    virtual HRESULT GetLastPage(LONG* pValue) = 0;
    virtual HRESULT SetLastPage(LONG value) = 0;
};

// How a profile stores and copies its extensions. The archive is a VT_PTR to the boost XML archive in use.
struct IKMProfileExtensionSerialize : IUnknown
{
    // An extension has this interface beside the one with its settings. It is meant for the
    // profile that owns the extension; clients save through GetXml and copy through CloneProfile.
    static constexpr IID iid = "{81A4753F-0CE5-4AF4-B3AA-516EC6F93248}"_guid;
    // VT_PTR carries neither the archive's type nor its ownership. Save has to cast to the writing
    // archive and Load to the reading one, and a wrong cast still compiles. Caller and extension
    // must use the same Boost build. VariantClear doesn't free the archive, and the pointer must
    // not be kept after the call.
    virtual HRESULT Save(VARIANT archive, LONG version) = 0;
    // Boost's XML archives are read in the order in which they were written, and names of elements
    // are checked. Load must therefore read the same fields in the same order as Save, and a field
    // that is added needs a new version, so that older texts still load.
    virtual HRESULT Load(VARIANT archive, LONG version) = 0;
    // The copy must be an object of its own: if both profiles held the same one, a change in the
    // clone would reach the original. It comes back as this interface, and QueryInterface leads to
    // its settings.
    virtual HRESULT Clone(IKMProfileExtensionSerialize** ppClone) = 0;
};

// Generic profiles

struct IKMVariantList : IUnknown
{
    static constexpr IID iid = "{266D5432-BFC7-4C35-88E7-F01861DCC8D9}"_guid;
    virtual HRESULT GetCount(LONG* pCount) = 0;
    // Clear the VARIANT before using it for the next item. With texts each item is a new BSTR, and
    // overwriting the old one loses it.
    virtual HRESULT GetItem(LONG index, VARIANT* pValue) = 0;
};

// What values a property can have.
struct IKMProfilePropertyValues : IUnknown
{
    static constexpr IID iid = "{BA71E817-866C-4395-81C7-E78D9CED3BB2}"_guid;
    // "RestrictionType.List", "RestrictionType.Range", "RestrictionType.Infinite" or empty.
    virtual HRESULT GetRestrictionType(BSTR* pType) = 0;
    // With an empty list the property has no value beside the other settings.
    virtual HRESULT GetValueList(IKMVariantList** ppList) = 0;
    // Limits and step arrive as VARIANTs like the values themselves. Look at vt before reading:
    // whole numbers are in llVal, fractions in dblVal. They have a meaning for a range only.
    virtual HRESULT GetMinimum(VARIANT* pValue) = 0;
    virtual HRESULT GetMaximum(VARIANT* pValue) = 0;
    virtual HRESULT GetStep(VARIANT* pValue) = 0;
};

// The properties of one section of a profile: its general settings or one of its streams. Values are VT_I8, VT_R8 or
// VT_BSTR.
struct IKMProfilePropertyContainer : IUnknown
{
    static constexpr IID iid = "{75226A92-E46A-4EA2-B670-25341543EB90}"_guid;
    // Count and names list what this section has. Walk through them instead of trying all
    // constants, since the set depends on the type of the profile.
    virtual HRESULT GetCount(LONG* pCount) = 0;
    virtual HRESULT GetName(LONG index, BSTR* pName) = 0;
    virtual HRESULT HasProperty(BSTR name, VARIANT_BOOL* pHas) = 0;
    // Ask before offering a property for editing: that it exists and has a value doesn't mean that
    // it can be set.
    virtual HRESULT IsReadOnly(BSTR name, VARIANT_BOOL* pReadOnly) = 0;
    // Read again after the last SetValue, because a later setting may have moved an earlier one.
    // What comes back needs VariantClear, as it can be a text.
    virtual HRESULT GetValue(BSTR name, VARIANT* pValue) = 0;
    // Other values may follow the new one. A value that only the other settings rule out fails, but is stored.
    virtual HRESULT SetValue(BSTR name, VARIANT value) = 0;
    // "ValueType.Int64", "ValueType.Double", "ValueType.String" or empty.
    virtual HRESULT GetValueType(BSTR name, BSTR* pTypeName) = 0;
    // All values that the profile type knows for the name, whatever the other settings are.
    virtual HRESULT GetSchemaRestriction(BSTR name, IKMProfilePropertyValues** ppValues) = 0;
    // The values that can be set now.
    virtual HRESULT GetEffectiveRestriction(BSTR name, IKMProfilePropertyValues** ppValues) = 0;
};

struct IKMTranscoderProfileGeneric : IUnknown
{
    // Not derived from IKMTranscoderProfile, so neither kind of profile can be passed where the
    // other is wanted. There are no extensions here: what typed profiles keep in them are
    // properties of the sections. There is no method for cloning either; SaveToXml followed by
    // CreateProfileFromXml makes a copy.
    static constexpr IID iid = "{22856C89-D14F-4B32-8DFB-335BFFB5D78B}"_guid;
    virtual HRESULT GetType(BSTR* pType) = 0;
    virtual HRESULT GetDescription(BSTR* pDescription) = 0;
    virtual HRESULT SetDescription(BSTR description) = 0;
    // Compare the count with this before adding a stream. Pictures, sound and subpictures each
    // have a limit of their own.
    virtual HRESULT GetMaxVideoStreamCount(LONG* pCount) = 0;
    virtual HRESULT GetVideoStreamCount(LONG* pCount) = 0;
    virtual HRESULT AddVideoStream() = 0;
    virtual HRESULT RemoveVideoStream(LONG index) = 0;
    virtual HRESULT GetMaxAudioStreamCount(LONG* pCount) = 0;
    virtual HRESULT GetAudioStreamCount(LONG* pCount) = 0;
    virtual HRESULT AddAudioStream() = 0; // for the next sound track; one without a stream has the first one's settings
    // An index is a place in the list, not a lasting name for a stream. To remove several, go from
    // the last to the first, which works whether or not the later ones move up. Ask for the
    // properties again afterwards.
    virtual HRESULT RemoveAudioStream(LONG index) = 0;
    virtual HRESULT GetMaxSubpictureStreamCount(LONG* pCount) = 0;
    virtual HRESULT GetSubpictureStreamCount(LONG* pCount) = 0;
    virtual HRESULT AddSubpictureStream() = 0;
    virtual HRESULT RemoveSubpictureStream(LONG index) = 0;
    // E_INVALIDARG where the format has no such section, as most for sound.
    virtual HRESULT GetGeneralProperties(IKMProfilePropertyContainer** ppContainer) = 0;
    // The container acts on the profile itself: there is no call that puts it back, so SetValue on
    // it is all that is needed.
    virtual HRESULT GetVideoStreamProperties(LONG index, IKMProfilePropertyContainer** ppContainer) = 0;
    virtual HRESULT GetAudioStreamProperties(LONG index, IKMProfilePropertyContainer** ppContainer) = 0;
    virtual HRESULT GetSubpictureStreamProperties(LONG index, IKMProfilePropertyContainer** ppContainer) = 0;
    // One text holds everything, the type included, as CreateProfileFromXml takes no key. That
    // differs from GetXml of typed profiles, and the two texts belong to different factories.
    virtual HRESULT SaveToXml(BSTR* pXml) = 0;
};

struct IKMProfileFactoryGeneric : IUnknown
{
    static constexpr IID iid = "{792C8CAD-914A-48AE-BAE2-CC276FE7D498}"_guid;
    // Films begin with 720 x 576 at 25 pictures a second: 0 for width, height and frame rate keeps the source's
    // (Client/FilmSettings.h). Sound begins with a rate, channels and depth of the format's own; there is no 0 for the
    // source's (Client/Examples/Files.cpp).
    virtual HRESULT CreateProfile(BSTR typeKey, IKMTranscoderProfileGeneric** ppProfile) = 0;
    virtual HRESULT CreateProfileFromVariant(VARIANT source, IKMTranscoderProfileGeneric** ppProfile) = 0; // E_NOTIMPL
    // Needs only what SaveToXml gave. A text from IKMTranscoderProfile::GetXml belongs to the
    // typed factory's CreateProfile, together with its key.
    virtual HRESULT CreateProfileFromXml(BSTR xml, IKMTranscoderProfileGeneric** ppProfile) = 0;
    virtual HRESULT GetTypeCount(LONG* pCount) = 0;
    // The list has types that the typed factory doesn't know, such as Dvd.Recompilation, and lacks
    // Realtime among others.
    virtual HRESULT GetTypeKey(LONG index, BSTR* pTypeKey) = 0;
    // The answer is in *pSupported; the HRESULT only tells whether the question could be answered.
    // Check both, and compare with VARIANT_FALSE, since true is -1.
    virtual HRESULT IsSupportedType(BSTR typeKey, VARIANT_BOOL* pSupported) = 0;
};
