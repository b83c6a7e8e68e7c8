// The typed profiles, and the factory that makes them for clients.
#include "KMTTranscoder/Helper/EncoderCapabilities/KMTWindowsMedia.h"
#include "KMTTranscoder/ObjectMap.h"
#include "KMTTranscoder/Profiles/TypedProfileXml.h"
#include "Runtime/Foundation.h"

#include <comutils.h>

#include <algorithm>
#include <initializer_list>

namespace
{
using Extensions = std::initializer_list<const wchar_t*>;

// ------------------------------------------------------------------------------------------------------------ sound
class CKMTranscoderProfileAAC_inner : public ProfileRecordOf<IKMTranscoderProfileAAC>
{
    // The quoted text names the field's XML element, and the last argument is the value in a new
    // profile. The archive checks element names when it reads, so a changed name makes stored
    // profiles unreadable. The bit rate mode starts as vbr, unlike the cbr of the Ogg Vorbis and
    // WMA records.
    PROFILE_FIELD(ProfileText, EncodingMode, "encodingmode", L"auto")
    PROFILE_FIELD(ProfileText, BitrateMode, "bitratemode", L"vbr")
    PROFILE_FIELD(ProfileInteger, Bitrate, "bitrate", 192000)
    PROFILE_FIELD(ProfileNumber, Quality, "quality", 1.0)
    PROFILE_FIELD(ProfileInteger, EncodingPass, "encoding_pass", 1)
};

// Adds no settings of its own. What a client can set beyond the interface comes from the audio
// extension that Types gives to this type.
class CKMTranscoderProfileAC3_inner : public ProfileRecordOf<IKMTranscoderProfileAC3>
{
};

// Without fields too, but a class of its own, since the interface in the template argument is what
// a client asks for.
class CKMTranscoderProfileAIFF_inner : public ProfileRecordOf<IKMTranscoderProfileAIFF>
{
};

// Like AC3 and AIFF, it needs only its interface and the audio extension.
class CKMTranscoderProfileFlac_inner : public ProfileRecordOf<IKMTranscoderProfileFlac>
{
};

// Has no bit rate mode field as its neighbours do: the coder is picked by name in mp3_mode.
class CKMTranscoderProfileMP3_inner : public ProfileRecordOf<IKMTranscoderProfileMP3>
{
    // The quality states no default, in contrast to the 1.0 in the AAC, Ogg Vorbis and WMA
    // records.
    PROFILE_FIELD(ProfileInteger, Bitrate, "bitrate", 192000)
    PROFILE_FIELD(ProfileNumber, Quality, "quality")
    PROFILE_FIELD(ProfileText, Mp3Mode, "mp3_mode", L"MP3_FHG_Surround")
};

// Shares three element names with the AAC record, but lacks encodingmode and encoding_pass, so the
// XML of one cannot be loaded as the other.
class CKMTranscoderProfileOGGVorbis_inner : public ProfileRecordOf<IKMTranscoderProfileOGGVorbis>
{
    // Mode, bit rate and quality are independent fields. Setting the mode to another text does not
    // touch the other two.
    PROFILE_FIELD(ProfileText, BitrateMode, "bitratemode", L"cbr")
    PROFILE_FIELD(ProfileInteger, Bitrate, "bitrate", 192000)
    PROFILE_FIELD(ProfileNumber, Quality, "quality", 1.0)
};

// Describes plain samples, so there is no bit rate to store: it follows from the three fields.
// This is the one type whose row in Types has no extensions.
class CKMTranscoderProfileWave_inner : public ProfileRecordOf<IKMTranscoderProfileWave>
{
    // The defaults give 44100 * 2 * 16 = 1411200 bits for a second of sound.
    PROFILE_FIELD(ProfileInteger, SampleRate, "sample_rate", 44100)
    PROFILE_FIELD(ProfileInteger, Channels, "channels", 2)
    PROFILE_FIELD(ProfileInteger, BitsPerSample, "bitspersample", 16)
};

// Unlike the other compressed sound formats in this group, it stores channels and sample rate as
// fields of the record.
class CKMTranscoderProfileWMA_inner : public ProfileRecordOf<IKMTranscoderProfileWMA>
{
    // The default bit rate of 128000 is lower than the 192000 of AAC, MP3 and Ogg Vorbis, so a
    // default must not be carried over from one record to another.
    PROFILE_FIELD(ProfileInteger, Bitrate, "bitrate", 128000)
    PROFILE_FIELD(ProfileNumber, Quality, "quality", 1.0)
    PROFILE_FIELD(ProfileText, BitrateMode, "bitratemode", L"cbr")
    PROFILE_FIELD(ProfileInteger, Channels, "channels", 2)
    PROFILE_FIELD(ProfileInteger, SampleRate, "sample_rate", 44100)
};

// ---------------------------------------------------------------------------------------------------------- pictures
class CKMTranscoderProfileFLV_inner : public ProfileRecordOf<IKMTranscoderProfileFLV>
{
    // The resolution states no default while the frame rate does. The two bit rates are separate
    // and add up: 256000 + 192000 = 448000 for a new profile.
    PROFILE_FIELD(ProfileInteger, ResolutionX, "resolution_x")
    PROFILE_FIELD(ProfileInteger, ResolutionY, "resolution_y")
    PROFILE_FIELD(ProfileNumber, FrameRate, "frame_rate", 25.0)
    PROFILE_FIELD(ProfileInteger, VideoBitrate, "video_bitrate", 256000)
    PROFILE_FIELD(ProfileInteger, AudioBitrate, "audio_bitrate", 192000)
};

// The choices such as type, format and complexity are kept as symbolic texts, so their exact
// spelling becomes part of stored profiles.
class CKMTranscoderProfileMPEG_inner : public ProfileRecordOf<IKMTranscoderProfileMPEG>
{
    // Maximum and average bit rate both start at 1150000, so whoever raises the average has to
    // look at the maximum too. The group length 15 is a whole multiple of the frame distance 3,
    // five steps to a group. The flags are integer fields, not boolean ones as in the real-time
    // record.
    PROFILE_FIELD(ProfileText, StreamType, "type", L"KDX_TYPE_MPEG1")
    PROFILE_FIELD(ProfileText, VideoFormat, "format", L"KDX_FORMAT_PAL")
    PROFILE_FIELD(ProfileText, CodingComplexity, "codingcomplexity", L"KDX_COMPLEXITY_MIDDLE")
    PROFILE_FIELD(ProfileInteger, AudioBitrate, "audio_bitrate", 320000)
    PROFILE_FIELD(ProfileText, AudioCodingType, "audiocodingtype", L"KDX_MPEG_AUDIO")
    PROFILE_FIELD(ProfileInteger, TopFirstFlag, "topfirstflag")
    PROFILE_FIELD(ProfileInteger, VbrFlag, "vbrflag")
    PROFILE_FIELD(ProfileInteger, DeinterlaceFlag, "deinterlaceflag")
    PROFILE_FIELD(ProfileInteger, ProgEncodingFlag, "progencodingflag")
    PROFILE_FIELD(ProfileInteger, FrameDistance, "m_framedistance", 3)
    PROFILE_FIELD(ProfileInteger, GopLength, "n_goplength", 15)
    PROFILE_FIELD(ProfileInteger, TargetHeight, "targetheight")
    PROFILE_FIELD(ProfileInteger, TargetWidth, "targetwidth")
    PROFILE_FIELD(ProfileText, AspectRatio, "aspectratio", L"KDX_ASPECT_RATIO_AUTOMATIC")
    PROFILE_FIELD(ProfileInteger, MaxVideoBitrate, "maxvideobitrate", 1150000)
    PROFILE_FIELD(ProfileInteger, AvgVideoBitrate, "avgvideobitrate", 1150000)
};

// Covers several containers with one record: base_profile says which one is meant. The settings of
// the single video codecs are in the extensions of its row in Types.
class CKMTranscoderProfileKavoDigital_inner : public ProfileRecordOf<IKMTranscoderProfileKavoDigital>
{
    // The base profile is an id and not a text. In the XML an id gets an element of its own with
    // the text form inside. The coding types for picture and sound state no default, though the
    // bit rates and the frame rate do.
    PROFILE_FIELD(ProfileId, BaseProfile, "base_profile", KMTContainer::Mp4)
    PROFILE_FIELD(ProfileText, RateControl, "rate_ctrl", L"cbr")
    PROFILE_FIELD(ProfileText, VideoEncodingType, "video_encoding_type")
    PROFILE_FIELD(ProfileInteger, ResolutionX, "resolution_x")
    PROFILE_FIELD(ProfileInteger, ResolutionY, "resolution_y")
    PROFILE_FIELD(ProfileNumber, FrameRate, "frame_rate", 25.0)
    PROFILE_FIELD(ProfileInteger, VideoBitrate, "video_bitrate", 256000)
    PROFILE_FIELD(ProfileInteger, AspectRatioX, "aspectratiox")
    PROFILE_FIELD(ProfileInteger, AspectRatioY, "aspectratioy")
    PROFILE_FIELD(ProfileText, AudioCodingType, "audiocodingtype")
    PROFILE_FIELD(ProfileText, AudioEncodingMode, "audio_encoding_mode")
    PROFILE_FIELD(ProfileInteger, AudioSampleRate, "audio_samplerate", 44100)
    PROFILE_FIELD(ProfileInteger, AudioBitrate, "audio_bitrate", 128000)
    PROFILE_FIELD(ProfileInteger, Channels, "channels", 2)
};

// Only four of the fourteen fields state a default: the profile name, the aspect ratio switch, the
// quality and the constant bit rate switch.
class CKMTranscoderProfileRealTime_inner : public ProfileRecordOf<IKMTranscoderProfileRealTime>
{
    // Upper and lower case count in element names, so TV_format has to keep its capitals. The
    // frame rate is called video_framerate, not frame_rate as in the FLV record.
    PROFILE_FIELD(ProfileText, ProfileName, "profile_name", KMT_PROFILENAME_MPEG1_REALTIME)
    PROFILE_FIELD(ProfileText, TvFormat, "TV_format")
    PROFILE_FIELD(ProfileInteger, ResolutionX, "resolution_x")
    PROFILE_FIELD(ProfileInteger, ResolutionY, "resolution_y")
    PROFILE_FIELD(ProfileInteger, VideoBitrate, "video_bitrate")
    PROFILE_FIELD(ProfileNumber, VideoFrameRate, "video_framerate")
    PROFILE_FIELD(ProfileBoolean, VideoDeinterlace, "video_deinterlace")
    PROFILE_FIELD(ProfileInteger, AudioBitrate, "audio_bitrate")
    PROFILE_FIELD(ProfileInteger, AudioSampleRate, "audio_samplerate")
    PROFILE_FIELD(ProfileInteger, Channels, "channels")
    PROFILE_FIELD(ProfileInteger, ImageColorDepth, "image_color_depth")
    PROFILE_FIELD(ProfileBoolean, KeepAspectRatio, "keep_aspectratio", true)
    PROFILE_FIELD(ProfileNumber, Quality, "quality", 1.0)
    PROFILE_FIELD(ProfileBoolean, UseConstantBitrate, "use_constant_bitrate", true)
};

// One quality field serves the whole profile, whereas the generic Windows Media record keeps
// picture and sound quality apart.
class CKMTranscoderProfileWMV_inner : public ProfileRecordOf<IKMTranscoderProfileWMV>
{
    // The default of use_advance_codec is not a constant: it is asked from the system, so new
    // profiles can differ between machines. A value loaded from XML replaces it. The other
    // defaults are fixed.
    PROFILE_FIELD(ProfileInteger, EncodingPass, "encoding_pass", 1)
    PROFILE_FIELD(ProfileText, VideoBitrateMode, "video_bitrate_mode", L"cbr")
    PROFILE_FIELD(ProfileInteger, VideoBitrate, "video_bitrate", 3200000)
    PROFILE_FIELD(ProfileInteger, ResolutionX, "resolution_x")
    PROFILE_FIELD(ProfileInteger, ResolutionY, "resolution_y")
    PROFILE_FIELD(ProfileNumber, FrameRate, "frame_rate", 25.0)
    PROFILE_FIELD(ProfileText, AudioBitrateMode, "audio_bitrate_mode", L"cbr")
    PROFILE_FIELD(ProfileInteger, AudioBitrate, "audio_bitrate", 192000)
    PROFILE_FIELD(ProfileNumber, Quality, "quality", 1.0)
    PROFILE_FIELD(ProfileInteger, Channels, "channels", 2)
    PROFILE_FIELD(ProfileInteger, SampleRate, "sample_rate", 44100)
    PROFILE_FIELD(ProfileLongBoolean, UseAdvanceCodec, "use_advance_codec",
                  KMTWindowsMedia::IsVC1AdvancedProfileAvailable())
};

// Has conformance templates for picture and sound, and no channels or sample rate. Its element
// names differ from those of the WMV record, so XML of the two types cannot be exchanged.
class CKMTranscoderProfileWindowsMedia_inner : public ProfileRecordOf<IKMTranscoderProfileWindowsMedia>
{
    // Both templates start as "auto", with the bit rates filled in all the same: 3200000 for the
    // picture and 192000 for the sound.
    PROFILE_FIELD(ProfileInteger, EncodingPass, "encoding_pass", 1)
    PROFILE_FIELD(ProfileText, VideoDeviceConformanceTemplate, "video_device_conformance_template", L"auto")
    PROFILE_FIELD(ProfileText, VideoBitrateMode, "video_bitrate_mode", L"cbr")
    PROFILE_FIELD(ProfileInteger, VideoBitrate, "video_bitrate", 3200000)
    PROFILE_FIELD(ProfileNumber, VideoQuality, "video_quality", 1.0)
    PROFILE_FIELD(ProfileInteger, ResolutionX, "resolution_x")
    PROFILE_FIELD(ProfileInteger, ResolutionY, "resolution_y")
    PROFILE_FIELD(ProfileNumber, FrameRate, "frame_rate", 25.0)
    PROFILE_FIELD(ProfileText, AudioDeviceConformanceTemplate, "audio_device_conformance_template", L"auto")
    PROFILE_FIELD(ProfileText, AudioBitrateMode, "audio_bitrate_mode", L"cbr")
    PROFILE_FIELD(ProfileInteger, AudioBitrate, "audio_bitrate", 192000)
    PROFILE_FIELD(ProfileNumber, AudioQuality, "audio_quality", 1.0)
};

// ----------------------------------------------------------------------------------------------------------- objects
template <class Record>
class CKMTranscoderProfileTemplate : public CComObjectRootEx<CComMultiThreadModel>, public Record
{
public:
    using Interface = typename Record::Interface;
    // Joins a record, which holds the fields, with the COM object and the methods that are the
    // same for all types. A client can ask for the general interface or the typed one that the
    // record names as Interface.
    BEGIN_COM_MAP(CKMTranscoderProfileTemplate)
    COM_INTERFACE_ENTRY(IKMTranscoderProfile)
    COM_INTERFACE_ENTRY(Interface)
    END_COM_MAP()

    HRESULT Initialize(const wchar_t* type, Extensions extensions)
    {
        // Only the pointer is kept, so the key has to last longer than the object. The constants
        // in Types do.
        m_type = type;
        // Makes a new object for each key, so a profile created without XML already has the
        // extensions of its type. The first failure ends the loop, and CreateTypedProfile then
        // drops the half-built object.
        for (const wchar_t* key : extensions)
            KM_TRY(AddExtension(CComBSTR(key)));
        return S_OK;
    }
    // Writes straight into the fields. When reading fails half way, those before the fault already
    // have new values, so the object must not be used any further.
    HRESULT Load(BSTR xml) { return LoadProfileFromXml(*this, m_extensions, xml); }

    // Gives what CreateProfile needs to make the profile again: the type key and the XML. The XML
    // alone does not say which type it belongs to.
    HRESULT GetXml(BSTR* pType, BSTR* pXml) override
    {
        KM_OUT(pType);
        KM_OUT(pXml);
        // The XML comes first: if saving fails, the type is not copied either.
        KM_TRY(SaveProfileToXml(*this, m_extensions, pXml));
        return GetType(pType);
    }
    HRESULT GetType(BSTR* pType) override
    {
        KM_OUT(pType);
        // The client gets a text of its own, not the pointer in m_type.
        return CopyText(m_type, pType);
    }
    // Counts what the profile holds at the moment, not the keys in its row of Types.
    HRESULT GetExtensionCount(LONG* pCount) override { return m_extensions.GetCount(pCount); }
    HRESULT GetExtensionKey(LONG index, BSTR* pKey) override
    {
        KM_OUT(pKey);
        return m_extensions.GetKey(index, pKey);
    }
    HRESULT GetExtension(BSTR key, VARIANT* pExtension) override
    {
        KM_OUT(pExtension);
        // Sets the variant to empty without freeing old content, so it may come in uninitialised.
        // An empty key thus fails with an empty variant.
        VariantInit(pExtension);
        return IsEmptyString(key) ? KMT_E_EMPTYKEY : m_extensions.Get(key, pExtension);
    }
    HRESULT CloneProfile(IKMTranscoderProfile** ppClone) override
    try
    {
        KM_OUT(ppClone);
        // Held by a smart pointer until the end, so a failing step releases the clone and the
        // client gets nothing.
        CComPtr<CComObject<CKMTranscoderProfileTemplate>> clone;
        KM_TRY(CComUtils::CreateComObject<CKMTranscoderProfileTemplate>(&clone));
        // Stands in for Initialize, which is not called: it would make new extensions, while the
        // clone takes over those of this profile.
        clone->m_type = m_type;
        // Both objects have the same record class, so their field lists match entry by entry. No
        // lock spans the whole copy: a field that another thread sets meanwhile may arrive with
        // its old or new value.
        clone->ProfileRecord::CopyFrom(*this);
        KM_TRY(clone->m_extensions.CopyFrom(m_extensions));
        *ppClone = clone.Detach();
        return S_OK;
    }
    KM_END_METHOD

private:
    // Used only while the profile is set up, through Initialize.
    HRESULT AddExtension(BSTR key)
    {
        CComPtr<IUnknown> extension;
        KM_TRY(CreateExtensionByKey(key, &extension));
        // The variant takes a reference of its own to the extension. The one in the smart pointer
        // ends with this method.
        return m_extensions.Put(key, CComVariant(extension.p));
    }

    // Null until Initialize or CloneProfile sets it. Both do so before a client gets the object.
    const wchar_t* m_type = nullptr;
    // Lives inside the profile, so the extension set goes when the profile goes.
    CKMTranscoderProfileExtensions m_extensions;
};

using CKMTranscoderProfileAAC = CKMTranscoderProfileTemplate<CKMTranscoderProfileAAC_inner>;
using CKMTranscoderProfileAC3 = CKMTranscoderProfileTemplate<CKMTranscoderProfileAC3_inner>;
using CKMTranscoderProfileAIFF = CKMTranscoderProfileTemplate<CKMTranscoderProfileAIFF_inner>;
using CKMTranscoderProfileFlac = CKMTranscoderProfileTemplate<CKMTranscoderProfileFlac_inner>;
using CKMTranscoderProfileMP3 = CKMTranscoderProfileTemplate<CKMTranscoderProfileMP3_inner>;
using CKMTranscoderProfileOGGVorbis = CKMTranscoderProfileTemplate<CKMTranscoderProfileOGGVorbis_inner>;
using CKMTranscoderProfileWave = CKMTranscoderProfileTemplate<CKMTranscoderProfileWave_inner>;
using CKMTranscoderProfileWMA = CKMTranscoderProfileTemplate<CKMTranscoderProfileWMA_inner>;
using CKMTranscoderProfileFLV = CKMTranscoderProfileTemplate<CKMTranscoderProfileFLV_inner>;
using CKMTranscoderProfileMPEG = CKMTranscoderProfileTemplate<CKMTranscoderProfileMPEG_inner>;
using CKMTranscoderProfileKavoDigital = CKMTranscoderProfileTemplate<CKMTranscoderProfileKavoDigital_inner>;
using CKMTranscoderProfileRealTime = CKMTranscoderProfileTemplate<CKMTranscoderProfileRealTime_inner>;
using CKMTranscoderProfileWMV = CKMTranscoderProfileTemplate<CKMTranscoderProfileWMV_inner>;
using CKMTranscoderProfileWindowsMedia = CKMTranscoderProfileTemplate<CKMTranscoderProfileWindowsMedia_inner>;

// A row of the table that drives the factory. A new type needs an interface, a record, an alias
// and a row, and no change to the factory's methods.
struct ProfileType
{
    // Identifies the type for clients, and becomes the m_type of the profiles made from the row.
    const wchar_t* key;
    // Gets its own row as first argument, so that one template can read the key and extensions of
    // whatever type it makes.
    HRESULT (*create)(const ProfileType& type, BSTR xml, IKMTranscoderProfile** ppProfile);
    // An initializer_list only refers to its array. That works because the rows are
    // brace-initialised in place in a static table. A row copied from a local one would point to
    // an array that is gone.
    Extensions extensions;
};

// Instantiated once for each profile class, which gives the rows functions of one signature for
// different classes.
template <class Profile> HRESULT CreateTypedProfile(const ProfileType& type, BSTR xml, IKMTranscoderProfile** ppProfile)
{
    CComPtr<CComObject<Profile>> profile;
    KM_TRY(CComUtils::CreateComObject<Profile>(&profile));
    // Has to come before Load, so that the extensions of the type exist when the XML is read.
    // Without XML this step and the field defaults make up the whole profile.
    KM_TRY(profile->Initialize(type.key, type.extensions));
    if (!IsEmptyString(xml))
        KM_TRY(profile->Load(xml));
    *ppProfile = profile.Detach();
    return S_OK;
}

// In key order.
const ProfileType Types[] = {
    {KMT_PROFILETYPE_AUDIO_AAC, CreateTypedProfile<CKMTranscoderProfileAAC>, {KMT_PROFILEEXTENSION_AUDIO}},
    {KMT_PROFILETYPE_AUDIO_AC3, CreateTypedProfile<CKMTranscoderProfileAC3>, {KMT_PROFILEEXTENSION_AUDIO}},
    {KMT_PROFILETYPE_AUDIO_AIFF, CreateTypedProfile<CKMTranscoderProfileAIFF>, {KMT_PROFILEEXTENSION_AUDIO}},
    {KMT_PROFILETYPE_AUDIO_FLAC, CreateTypedProfile<CKMTranscoderProfileFlac>, {KMT_PROFILEEXTENSION_AUDIO}},
    {KMT_PROFILETYPE_AUDIO_MP3, CreateTypedProfile<CKMTranscoderProfileMP3>, {KMT_PROFILEEXTENSION_AUDIO}},
    {KMT_PROFILETYPE_AUDIO_OGG_VORBIS, CreateTypedProfile<CKMTranscoderProfileOGGVorbis>, {KMT_PROFILEEXTENSION_AUDIO}},
    {KMT_PROFILETYPE_AUDIO_WAVE, CreateTypedProfile<CKMTranscoderProfileWave>, {}},
    {KMT_PROFILETYPE_AUDIO_WINDOWSMEDIA, CreateTypedProfile<CKMTranscoderProfileWMA>, {KMT_PROFILEEXTENSION_AUDIO}},
    {KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
     CreateTypedProfile<CKMTranscoderProfileKavoDigital>,
     {KMT_PROFILEEXTENSION_KAVODIGITAL_ASP, KMT_PROFILEEXTENSION_KAVODIGITAL_AVC, KMT_PROFILEEXTENSION_KAVODIGITAL_HEVC,
      KMT_PROFILEEXTENSION_KAVODIGITAL_FOURCC, KMT_PROFILEEXTENSION_COLORCORRECTION, KMT_PROFILEEXTENSION_DENOISE}},
    {KMT_PROFILETYPE_REALTIME,
     CreateTypedProfile<CKMTranscoderProfileRealTime>,
     {KMT_PROFILEEXTENSION_VIDEO, KMT_PROFILEEXTENSION_COLORCORRECTION, KMT_PROFILEEXTENSION_DENOISE,
      KMT_PROFILEEXTENSION_TSMUXER}},
    {KMT_PROFILETYPE_VIDEO_FLV,
     CreateTypedProfile<CKMTranscoderProfileFLV>,
     {KMT_PROFILEEXTENSION_AUDIO, KMT_PROFILEEXTENSION_VIDEO, KMT_PROFILEEXTENSION_COLORCORRECTION,
      KMT_PROFILEEXTENSION_DENOISE}},
    {KMT_PROFILETYPE_VIDEO_MPEG,
     CreateTypedProfile<CKMTranscoderProfileMPEG>,
     {KMT_PROFILEEXTENSION_RESIZE, KMT_PROFILEEXTENSION_VIDEO, KMT_PROFILEEXTENSION_COLORCORRECTION,
      KMT_PROFILEEXTENSION_DENOISE}},
    {KMT_PROFILETYPE_VIDEO_WINDOWSMEDIA,
     CreateTypedProfile<CKMTranscoderProfileWMV>,
     {KMT_PROFILEEXTENSION_AUDIO, KMT_PROFILEEXTENSION_VIDEO, KMT_PROFILEEXTENSION_COLORCORRECTION,
      KMT_PROFILEEXTENSION_DENOISE}},
    {KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC,
     CreateTypedProfile<CKMTranscoderProfileWindowsMedia>,
     {KMT_PROFILEEXTENSION_VIDEO, KMT_PROFILEEXTENSION_AUDIO, KMT_PROFILEEXTENSION_COLORCORRECTION,
      KMT_PROFILEEXTENSION_DENOISE}},
};

// Has no state: any thread can use it.
class CKMTranscoderProfileFactory : public CComObjectRootEx<CComMultiThreadModel>,
                                    public CComCoClass<CKMTranscoderProfileFactory, &CLSID_KMTranscoderProfileFactory>,
                                    public IKMTranscoderProfileFactory
{
    // The factory works from the constant table only, which is why its methods need no lock.
    BEGIN_COM_MAP(CKMTranscoderProfileFactory)
    COM_INTERFACE_ENTRY(IKMTranscoderProfileFactory)
    END_COM_MAP()

public:
    HRESULT CreateProfile(BSTR typeKey, BSTR xml, IKMTranscoderProfile** ppProfile) override
    {
        KM_OUT(ppProfile);
        // Takes the first row whose key fits, so a key that appeared twice would hide the later
        // row.
        const auto type = std::ranges::find_if(Types, [&](const auto& row) { return IsEqualString(row.key, typeKey); });
        // A type that is not in the table gives E_INVALIDARG. Other errors come from making or
        // loading the profile.
        return type == std::end(Types) ? E_INVALIDARG : type->create(*type, xml, ppProfile);
    }
    HRESULT GetProfileTypeCount(LONG* pCount) override
    {
        KM_OUT(pCount);
        *pCount = static_cast<LONG>(std::size(Types));
        // With the fourteen rows above the count is 14, and GetProfileTypeKey accepts 0 to 13.
        return S_OK;
    }
    HRESULT GetProfileTypeKey(LONG index, BSTR* pTypeKey) override
    {
        KM_OUT(pTypeKey);
        // The index is a position in the table, and a row put in between moves those after it. A
        // client should keep the key, not the index.
        if (index < 0 || static_cast<size_t>(index) >= std::size(Types))
            return E_INVALIDARG;
        return CopyText(Types[index].key, pTypeKey);
    }
};
} // namespace

// The class is in an unnamed namespace, so other files can reach it only through this function.
// ATL's creator makes a plain object when pOuter is null and an aggregated one otherwise.
HRESULT CreateKMTranscoderProfileFactory(void* pOuter, REFIID id, void** out)
{
    return CKMTranscoderProfileFactory::_CreatorClass::CreateInstance(pOuter, id, out);
}
