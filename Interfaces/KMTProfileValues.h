// The values of those properties of generic profiles that are texts, a namespace for each property. Which of them a
// profile takes depends on its type and its other settings: its restrictions list them.
#pragma once

#include <objbase.h>

// The encoder profiles of the type KavoDigital.Generic; they decide the container. A typed profile takes one as its
// base profile, a generic one as KMTGeneralProperty::KDProfileType, in the text that StringFromGUID2 gives. Those with a
// codec in their name hold only that one, the others several.
namespace KMTContainer
{
// The ten ids share everything from E965 on and differ only in the first eight digits, so a
// comparison or a log must keep that group. StringFromGUID2 writes 38 characters, with braces and
// capitals, and wants room for 39 with the closing null; with less it returns 0.
inline constexpr GUID Mp4 = "{90000001-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr GUID Mp4Avc = "{C000000B-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr GUID Mov = "{A0000001-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr GUID Mkv = "{90000005-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr GUID MkvAvc = "{B000000B-E965-440D-9C3E-E04704629F99}"_guid;
// The codec of such a container is the only one, not a default: a video encoding other than HEVC
// doesn't go with this id. Take Mkv where the choice of the encoding is to stay open.
inline constexpr GUID MkvHevc = "{C0000009-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr GUID MkvMpeg4 = "{D0000008-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr GUID Avi = "{80000004-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr GUID AviH263 = "{80000002-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr GUID Flv = "{70000003-E965-440D-9C3E-E04704629F99}"_guid;
} // namespace KMTContainer

namespace KMTVideoEncoding
{
// Mpeg2 exists here and in KMTAudioEncoding, with different texts. Write the namespace with it:
// after a using-directive for both, the bare name is ambiguous.
inline constexpr wchar_t Avc[] = L"Encoding.Video.Avc";
inline constexpr wchar_t BdCsesf[] = L"Encoding.Video.BdCsesf";
inline constexpr wchar_t BdHdmv[] = L"Encoding.Video.BdHdmv";
inline constexpr wchar_t BdSesf[] = L"Encoding.Video.BdSesf";
inline constexpr wchar_t Dvd[] = L"Encoding.Video.Dvd";
inline constexpr wchar_t H263[] = L"Encoding.Video.H263";
inline constexpr wchar_t HdDvd[] = L"Encoding.Video.HdDvd";
inline constexpr wchar_t Hevc[] = L"Encoding.Video.Hevc";
inline constexpr wchar_t Mjpg[] = L"Encoding.Video.Mjpg";
inline constexpr wchar_t Mpeg1[] = L"Encoding.Video.Mpeg1";
inline constexpr wchar_t Mpeg2[] = L"Encoding.Video.Mpeg2";
inline constexpr wchar_t Mpeg4[] = L"Encoding.Video.Mpeg4";
inline constexpr wchar_t Svcd[] = L"Encoding.Video.Svcd";
inline constexpr wchar_t Vcd[] = L"Encoding.Video.Vcd";
// The text goes on with .VC-1 after AdvancedProfile, which the main profile's does not. A text put
// together from the constant's name would miss this one.
inline constexpr wchar_t Wmv9AdvancedProfile[] = L"Encoding.Video.Wmv9.AdvancedProfile.VC-1";
inline constexpr wchar_t Wmv9MainProfile[] = L"Encoding.Video.Wmv9.MainProfile";
} // namespace KMTVideoEncoding

namespace KMTAudioEncoding
{
// The next four texts begin with this one. A test of its 18 characters alone would find any of the
// five, so compare whole texts.
inline constexpr wchar_t Aac[] = L"Encoding.Audio.Aac";
inline constexpr wchar_t AacHighDefinition[] = L"Encoding.Audio.Aac.HighDefinition";
inline constexpr wchar_t AacHighEfficiency[] = L"Encoding.Audio.Aac.HighEfficiency";
inline constexpr wchar_t AacLowComplexity[] = L"Encoding.Audio.Aac.LowComplexity";
inline constexpr wchar_t AacParametricStereo[] = L"Encoding.Audio.Aac.ParametricStereo";
inline constexpr wchar_t Ac3[] = L"Encoding.Audio.Ac3";
inline constexpr wchar_t Lpcm[] = L"Encoding.Audio.Lpcm";
inline constexpr wchar_t Mp3[] = L"Encoding.Audio.Mp3";
inline constexpr wchar_t Mp3Pro[] = L"Encoding.Audio.Mp3.Pro";
inline constexpr wchar_t Mpeg2[] = L"Encoding.Audio.Mpeg2";
inline constexpr wchar_t Pcm[] = L"Encoding.Audio.Pcm";
} // namespace KMTAudioEncoding

namespace KMTBitrateMode
{
// The limit that KMTVideoProperty names for MPEG counts with this mode. At 720 x 576 and 25
// pictures a second it is 414720 x 25 x 0.75 = 7776000 bits a second: 9000000 is lowered to that,
// 6000000 stays.
inline constexpr wchar_t Average[] = L"BitrateMode.Average";
inline constexpr wchar_t Constant[] = L"BitrateMode.Constant";
inline constexpr wchar_t Constant2Pass[] = L"BitrateMode.Constant2Pass";
// The two texts after this one begin with it, as Constant2Pass begins with Constant. Code that
// looks at beginnings has to try the longer ones first.
inline constexpr wchar_t Variable[] = L"BitrateMode.Variable";
inline constexpr wchar_t VariableConstrained[] = L"BitrateMode.VariableConstrained";
inline constexpr wchar_t VariableUnconstrained[] = L"BitrateMode.VariableUnconstrained";
} // namespace KMTBitrateMode

namespace KMTSignalType
{
// An interlaced picture holds two fields from different moments, and the name says which is the
// earlier. With the wrong order motion jumps back and forth, although each still picture looks
// right.
inline constexpr wchar_t BottomFieldFirst[] = L"SignalType.BottomFieldFirst";
// A value of the signal type, with its own text. It is not one of the values in KMTPassThrough.
inline constexpr wchar_t PassThrough[] = L"SignalType.PassThrough";
inline constexpr wchar_t Progressive[] = L"SignalType.Progressive";
inline constexpr wchar_t TopFieldFirst[] = L"SignalType.TopFieldFirst";
} // namespace KMTSignalType

namespace KMTDeinterlacing
{
inline constexpr wchar_t Blend[] = L"Deinterlacing.Blend";
inline constexpr wchar_t Interpolate[] = L"Deinterlacing.Interpolate";
inline constexpr wchar_t InterpolateAdaptive[] = L"Deinterlacing.InterpolateAdaptive";
inline constexpr wchar_t MotionAdaptive[] = L"Deinterlacing.MotionAdaptive";
inline constexpr wchar_t Weave[] = L"Deinterlacing.Weave"; // not at all: for films that were stored as fields
} // namespace KMTDeinterlacing

namespace KMTResizing
{
inline constexpr wchar_t Bicubic[] = L"Resizing.Bicubic";
inline constexpr wchar_t Bilinear[] = L"Resizing.Bilinear";
inline constexpr wchar_t Lanczos[] = L"Resizing.Lanczos";
inline constexpr wchar_t SimpleBicubic[] = L"Resizing.SimpleBicubic";
inline constexpr wchar_t SimpleBilinear[] = L"Resizing.SimpleBilinear";
inline constexpr wchar_t SimpleLanczos[] = L"Resizing.SimpleLanczos";
inline constexpr wchar_t SuperResolution[] = L"Resizing.SuperResolution";
} // namespace KMTResizing

// Models of AI super resolution.
namespace KMTAisrModel
{
// The models are the exception in spelling: the text starts with KMT. and ends in small letters,
// so that None here is "none" and not "None".
inline constexpr wchar_t Espcn[] = L"KMT.AISR.Model.espcn";
inline constexpr wchar_t None[] = L"KMT.AISR.Model.none";
inline constexpr wchar_t Upconv7[] = L"KMT.AISR.Model.upconv7";
} // namespace KMTAisrModel

namespace KMTFramePlacement
{
// A 4:3 source in a picture of 1280 x 720 becomes 960 x 720 with 160 black columns on either side.
// PanAndScan would fill the width with 1280 x 960 and lose 240 lines; Stretch would keep
// everything and change the shape.
inline constexpr wchar_t Letterbox[] = L"FramePlacement.Letterbox";
inline constexpr wchar_t PanAndScan[] = L"FramePlacement.PanAndScan";
inline constexpr wchar_t Stretch[] = L"FramePlacement.Stretch";
} // namespace KMTFramePlacement

namespace KMTFramerateConversion
{
inline constexpr wchar_t Interpolate[] = L"FramerateConversion.Interpolate";
inline constexpr wchar_t None[] = L"FramerateConversion.None";
inline constexpr wchar_t Standard[] = L"FramerateConversion.Standard";
} // namespace KMTFramerateConversion

namespace KMTHardwareAcceleration
{
inline constexpr wchar_t AtiStream[] = L"HardwareAcceleration.AtiStream";
inline constexpr wchar_t IntelMsdk[] = L"HardwareAcceleration.IntelMsdk";
inline constexpr wchar_t NVidiaCuda[] = L"HardwareAcceleration.NVidiaCuda";
inline constexpr wchar_t None[] = L"HardwareAcceleration.None";
} // namespace KMTHardwareAcceleration

namespace KMTPassThrough
{
// This switch is a text, where others such as Cabac take the number 1.
inline constexpr wchar_t Disabled[] = L"PassThrough.Disabled";
inline constexpr wchar_t Enabled[] = L"PassThrough.Enabled";
} // namespace KMTPassThrough

namespace KMTUpMixing
{
inline constexpr wchar_t Default[] = L"UpMixing.Default";
inline constexpr wchar_t Movie[] = L"UpMixing.Movie";
inline constexpr wchar_t Music[] = L"UpMixing.Music";
inline constexpr wchar_t Plain[] = L"UpMixing.Plain";
} // namespace KMTUpMixing

namespace KMTDownMixing
{
// The default is the only mode besides its neighbours that has no Maxx twin; Headphone, Movie,
// Music and VirtualSpeaker each have one. Default, Movie and Music are also names in KMTUpMixing,
// with other texts.
inline constexpr wchar_t Default[] = L"DownMixing.Default";
inline constexpr wchar_t Headphone[] = L"DownMixing.Headphone";
inline constexpr wchar_t HeadphoneMaxx[] = L"DownMixing.HeadphoneMaxx";
inline constexpr wchar_t Movie[] = L"DownMixing.Movie";
inline constexpr wchar_t MovieMaxx[] = L"DownMixing.MovieMaxx";
inline constexpr wchar_t Music[] = L"DownMixing.Music";
inline constexpr wchar_t MusicMaxx[] = L"DownMixing.MusicMaxx";
inline constexpr wchar_t VirtualSpeaker[] = L"DownMixing.VirtualSpeaker";
inline constexpr wchar_t VirtualSpeakerMaxx[] = L"DownMixing.VirtualSpeakerMaxx";
} // namespace KMTDownMixing

// Device templates of Windows Media sound.
namespace KMTDevAudioCT
{
// The prefix is DCT., not the name of the property or of the namespace.
inline constexpr wchar_t Auto[] = L"DCT.Auto";
inline constexpr wchar_t CodecL[] = L"DCT.CodecL";
inline constexpr wchar_t CodecL1[] = L"DCT.CodecL1";
inline constexpr wchar_t CodecL2[] = L"DCT.CodecL2";
inline constexpr wchar_t CodecL3[] = L"DCT.CodecL3";
inline constexpr wchar_t ProfessionalCodecM[] = L"DCT.ProfessionalCodecM";
inline constexpr wchar_t ProfessionalCodecM1[] = L"DCT.ProfessionalCodecM1";
inline constexpr wchar_t ProfessionalCodecM2[] = L"DCT.ProfessionalCodecM2";
inline constexpr wchar_t ProfessionalCodecM3[] = L"DCT.ProfessionalCodecM3";
inline constexpr wchar_t VoiceCodecS1[] = L"DCT.VoiceCodecS1";
inline constexpr wchar_t VoiceCodecS2[] = L"DCT.VoiceCodecS2";
} // namespace KMTDevAudioCT

namespace KMTAecMode
{
// Four namespaces of this header have a None, each with another text, so None of one property is
// no value of another.
inline constexpr wchar_t None[] = L"AecMode.None";
inline constexpr wchar_t Sharp[] = L"AecMode.Sharp";
inline constexpr wchar_t SharpMax[] = L"AecMode.SharpMax";
inline constexpr wchar_t Smooth[] = L"AecMode.Smooth";
inline constexpr wchar_t SmoothMax[] = L"AecMode.SmoothMax";
} // namespace KMTAecMode

namespace KMTQualityFocus
{
inline constexpr wchar_t ExtraTitles[] = L"QualityFocus.ExtraTitles";
inline constexpr wchar_t MainMovie[] = L"QualityFocus.MainMovie";
} // namespace KMTQualityFocus

// What GetValueType of a container answers.
namespace KMTValueType
{
// The answers stand for the VARIANT types of a container's values: Double for VT_R8, Int64 for
// VT_I8, String for VT_BSTR. There is none for booleans. The answer can also be empty, which
// equals none of the three, so a chain of comparisons needs a last branch.
inline constexpr wchar_t Double[] = L"ValueType.Double";
inline constexpr wchar_t Int64[] = L"ValueType.Int64";
inline constexpr wchar_t String[] = L"ValueType.String";
} // namespace KMTValueType

// What GetRestrictionType answers.
namespace KMTRestrictionType
{
// The answer decides what to ask next: GetValueList for List; GetMinimum, GetMaximum and GetStep
// for Range. With Infinite there are no limits to show. An empty answer has no constant here and
// needs a branch of its own.
inline constexpr wchar_t Infinite[] = L"RestrictionType.Infinite";
inline constexpr wchar_t List[] = L"RestrictionType.List";
inline constexpr wchar_t Range[] = L"RestrictionType.Range";
} // namespace KMTRestrictionType
