// Typed profiles as a client uses them.
#include "Support/TypedProfiles.h"

#include <sstream>

namespace
{
using namespace TypedProfiles;

// The whole text of a new AAC profile, compared character by character, so the tabs and line
// breaks count. The tests below also look for pieces of it to replace. Each new kind of object
// takes the next class_id: 0 for the profile, 1 for the extensions and 2 for the first extension.
constexpr wchar_t NewAac[] = LR"(<?xml version="1.0" encoding="UTF-8" standalone="yes" ?>
<!DOCTYPE boost_serialization>
<boost_serialization signature="serialization::archive" version="13">
<profile class_id="0" tracking_level="0" version="0">
	<encodingmode>auto</encodingmode>
	<bitratemode>vbr</bitratemode>
	<bitrate>192000</bitrate>
	<quality>1.00000000000000000e+00</quality>
	<encoding_pass>1</encoding_pass>
</profile>
<extensions class_id="1" tracking_level="0" version="0">
	<count>1</count>
	<id>KMT.ProfileExtension.Audio..{605F5F5B-0C32-4d56-8083-B1221E0078F5}</id>
	<extension class_id="2" tracking_level="0" version="0">
		<sample_rate>48000</sample_rate>
		<channels>2</channels>
		<bitspersample>16</bitspersample>
	</extension>
</extensions>
</boost_serialization>
)";

// A profile with a nested object and several extensions. The base profile takes class_id 1, so the
// list of extensions gets 2 and the six extensions 3 to 8. Strings without a value are written as
// empty elements, and the frame rate of 25 as 2.5 times ten, with 17 digits after the point.
constexpr wchar_t NewKavoDigital[] = LR"(<?xml version="1.0" encoding="UTF-8" standalone="yes" ?>
<!DOCTYPE boost_serialization>
<boost_serialization signature="serialization::archive" version="13">
<profile class_id="0" tracking_level="0" version="0">
	<base_profile class_id="1" tracking_level="0" version="0">
		<guid>{90000001-E965-440D-9C3E-E04704629F99}</guid>
	</base_profile>
	<rate_ctrl>cbr</rate_ctrl>
	<video_encoding_type></video_encoding_type>
	<resolution_x>0</resolution_x>
	<resolution_y>0</resolution_y>
	<frame_rate>2.50000000000000000e+01</frame_rate>
	<video_bitrate>256000</video_bitrate>
	<aspectratiox>0</aspectratiox>
	<aspectratioy>0</aspectratioy>
	<audiocodingtype></audiocodingtype>
	<audio_encoding_mode></audio_encoding_mode>
	<audio_samplerate>44100</audio_samplerate>
	<audio_bitrate>128000</audio_bitrate>
	<channels>2</channels>
</profile>
<extensions class_id="2" tracking_level="0" version="0">
	<count>6</count>
	<id>KMT.ProfileExtension.ColorCorrection..{C2BEEBF7-609C-4E21-8C14-C7B78CF4DFDE}</id>
	<extension class_id="3" tracking_level="0" version="0">
		<color_correction_contrast>0</color_correction_contrast>
		<color_correction_luminance>0</color_correction_luminance>
		<color_correction_saturation>0</color_correction_saturation>
	</extension>
	<id>KMT.ProfileExtension.Denoise..{B8AA0909-B76E-4D48-AC13-FE0BBCA5294F}</id>
	<extension class_id="4" tracking_level="0" version="0">
		<denoise_strength>50</denoise_strength>
	</extension>
	<id>KMT.ProfileExtension.KavoDigital.ASP..{3FB785BA-1925-4aec-9AD6-DAD463747953}</id>
	<extension class_id="5" tracking_level="0" version="0">
		<fourmv>0</fourmv>
		<umv>0</umv>
		<bvop>0</bvop>
		<qpel>0</qpel>
		<max_h_motion_range>128</max_h_motion_range>
		<max_v_motion_range>128</max_v_motion_range>
	</extension>
	<id>KMT.ProfileExtension.KavoDigital.AVC..{05F14512-E63D-4855-B864-7E0BFC736670}</id>
	<extension class_id="6" tracking_level="0" version="0">
		<macro_blocks>0</macro_blocks>
		<bidirectional_prediction>0</bidirectional_prediction>
		<deblocking>0</deblocking>
		<cabac>0</cabac>
		<weighted_prediction>0</weighted_prediction>
		<eight_transform>0</eight_transform>
		<max_motion_range_x>128</max_motion_range_x>
		<max_motion_range_y>128</max_motion_range_y>
		<max_reference_frames>3</max_reference_frames>
	</extension>
	<id>KMT.ProfileExtension.KavoDigital.FourCC..{F24DBA3F-AB7A-4542-A0F5-6AB7E98FD4CE}</id>
	<extension class_id="7" tracking_level="0" version="0">
		<fourcc></fourcc>
	</extension>
	<id>KMT.ProfileExtension.KavoDigital.HEVC..{D42B2DA4-1894-4035-AE04-25B272D2978B}</id>
	<extension class_id="8" tracking_level="0" version="0">
		<macro_blocks>0</macro_blocks>
		<bidirectional_prediction>0</bidirectional_prediction>
		<deblocking>0</deblocking>
		<weighted_prediction>0</weighted_prediction>
		<max_reference_frames>3</max_reference_frames>
	</extension>
</extensions>
</boost_serialization>
)";

// The text with another value in every field.
std::wstring ChangeEveryValue(const std::wstring& xml)
{
    std::wstring changed;
    std::wistringstream lines(xml);
    // The line is appended in the loop's last expression, which also runs after a continue. Lines
    // that are skipped below are therefore copied unchanged and not lost.
    for (std::wstring line; std::getline(lines, line); changed += line + L'\n')
    {
        // Without a closing bracket find gives npos, and adding 1 wraps begin to 0. For a line
        // that only closes an element, the last closing tag starts before begin, which the next
        // condition uses to tell it from a field.
        const size_t begin = line.find(L'>') + 1, end = line.rfind(L"</");
        const std::wstring name = line.substr(0, begin);
        // Only indented lines with an opening and a closing tag hold a value. The count and the
        // ids stay as they are, because they tell the reader which extensions follow.
        if (line[0] != L'\t' || end == line.npos || end < begin || name == L"\t<count>" || name == L"\t<id>")
            continue;
        // Each replacement must be text that saving reproduces exactly. An id stays a valid GUID,
        // and a floating-point number becomes 0.1 as 17 digits after the point show it. That case
        // is tested before the integers: a 7 and a minus sign in front of 1.0e+00 would be saved
        // again in another notation. Integers such as 48000 become -748000, 0 and 1 change places,
        // and strings get characters that need escaping.
        std::wstring value = line.substr(begin, end - begin);
        if (name == L"\t\t<guid>")
            value = L"{C000000B-E965-440D-9C3E-E04704629F99}";
        else if (value.find(L"e+") != value.npos)
            value = L"1.00000000000000006e-01";
        else if (value.empty() || !iswdigit(value[0]))
            value += L" &lt;&amp;&quot;&gt;&apos;\u20ac";
        else
            value = value == L"0" ? L"1" : value == L"1" ? L"0" : L"-7" + value;
        line = name + value + line.substr(end);
    }
    return changed;
}
} // namespace

TEST(TypedProfile, IsSavedAsStoredProfilesAre)
{
    EXPECT_EQ(Save(Create(KMT_PROFILETYPE_AUDIO_AAC)), NewAac);
    EXPECT_EQ(Save(Create(KMT_PROFILETYPE_KAVODIGITAL_GENERIC)), NewKavoDigital);
    const std::wstring ac3 = Save(Create(KMT_PROFILETYPE_AUDIO_AC3));
    // A profile without fields of its own is written with both tags on one line, unlike the
    // others.
    EXPECT_NE(ac3.find(L">\n<profile class_id=\"0\" tracking_level=\"0\" version=\"0\"></profile>\n<ext"), ac3.npos);
}

TEST(TypedProfile, ReadsBackEveryValueOfEveryType)
{
    const auto factory = Factory();
    LONG count = 0;
    ASSERT_EQ(factory->GetProfileTypeCount(&count), S_OK);
    EXPECT_EQ(count, 14);
    for (LONG i = 0; i < count; ++i)
    {
        CComBSTR type, typeRead, xmlRead;
        ASSERT_EQ(factory->GetProfileTypeKey(i, &type), S_OK);
        // With each value changed, a field that is forgotten when reading, saving or cloning shows
        // up with its default and makes the texts differ.
        const std::wstring changed = ChangeEveryValue(Save(Create(type)));
        CComPtr<IKMTranscoderProfile> profile, clone;
        ASSERT_EQ(Read(type, changed, profile), S_OK) << i;
        EXPECT_EQ(profile->GetXml(&typeRead, &xmlRead), S_OK);
        EXPECT_EQ(typeRead.Text(), type.Text());
        EXPECT_EQ(xmlRead.Text(), changed);
        EXPECT_EQ(profile->CloneProfile(&clone), S_OK);
        EXPECT_EQ(Save(clone), changed);
    }
    // Filled beforehand, so that the null pointer checked below proves the failed call cleared it.
    CComBSTR type(L"x");
    EXPECT_EQ(factory->GetProfileTypeKey(count, &type), E_INVALIDARG);
    EXPECT_EQ(type.m_str, nullptr);
    CComPtr<IKMTranscoderProfile> profile;
    // The factory for typed profiles doesn't offer this type.
    EXPECT_EQ(factory->CreateProfile(CComBSTR(KMT_PROFILETYPE_AUDIO_APE), nullptr, &profile), E_INVALIDARG);
}

TEST(TypedProfile, RefusesTextsOfAnotherForm)
{
    // Far longer than any real element name, to check that such a name is refused like other wrong
    // ones.
    const std::wstring longName(100'000, L'q');
    const struct
    {
        // Each row replaces one piece of the stored text. Another archive version, extra white
        // space and missing closing tags after the extensions are accepted. The header and the
        // fields are strict: names must match in full, so both rate and bitrate_ are refused in
        // place of bitrate, and 99999999999 fails because it doesn't fit into 32 bits.
        std::wstring_view from;
        std::wstring to;
        HRESULT result;
    } cases[] = {
        {L"version=\"13\"", L"version=\"19\"", S_OK},
        {L"</boost_serialization>\n", L"", S_OK},
        {L"</extensions>\n</boost_serialization>\n", L"", S_OK},
        {L"\t<bitrate>192000", L"\r\n\n    <bitrate>192000", S_OK},
        {L"serialization::archive", L"serialization::other", E_FAIL},
        {L"<?xml version=\"1.0\" encoding=\"UTF-8\" standalone=\"yes\" ?>\n", L"", E_FAIL},
        {L"<!DOCTYPE boost_serialization>", L"<!DOCTYPE boost_serialization [<!ENTITY a \"b\">]>", E_FAIL},
        {L"\t<bitrate>192000</bitrate>\n", L"", E_FAIL},
        {L"<bitrate>192000</bitrate>", L"<rate>192000</rate>", E_FAIL},
        {L"<bitrate>192000</bitrate>", L"<bitrate_>192000</bitrate_>", E_FAIL},
        {L"<bitrate>192000</bitrate>", L"<" + longName + L">192000</" + longName + L">", E_FAIL},
        {L"192000", L"99999999999", E_FAIL},
        {L"192000", L"many", E_FAIL},
        {L"</encoding_pass>", L"</encoding_pass><more>1</more>", E_FAIL},
        {L"<count>1", L"<count>2147483647", E_FAIL},
        {L"KMT.ProfileExtension.Audio", L"KMT.ProfileExtension.Radio", E_FAIL}, // nobody can read it
        {L"<channels>2", L"<channels>two", E_FAIL},
        {L"</boost_", L"</boost\xFFFFFFFF", E_FAIL}, // looks like the end of a stream
        {NewAac, L"AAC", E_FAIL},
    };
    for (const auto& [from, to, result] : cases)
    {
        CComPtr<IKMTranscoderProfile> profile;
        // The printed replacement is cut to 80 characters because of the long name.
        EXPECT_EQ(Read(KMT_PROFILETYPE_AUDIO_AAC, Replace(NewAac, from, to), profile), result)
            << std::string(from.begin(), from.end()) << " -> " << std::string(to.begin(), to.end()).substr(0, 80);
        // There is a profile exactly when reading succeeded.
        EXPECT_EQ(profile.p != nullptr, result == S_OK);
        // Texts accepted in a looser form are saved in the usual one again, so version 19 or the
        // extra line breaks don't survive. For refused texts there is nothing to save, and the
        // constant is compared with itself.
        EXPECT_EQ(profile ? Save(profile) : NewAac, NewAac);
    }
    CComPtr<IKMTranscoderProfile> profile;
    // The text doesn't say which type it belongs to, so the caller names it. With the wrong type
    // the fields don't match and reading fails.
    EXPECT_EQ(Read(KMT_PROFILETYPE_VIDEO_MPEG, NewAac, profile), E_FAIL);
}

TEST(TypedProfile, KeepsDefaultsThatTheTextLeavesOut)
{
    std::wstring xml = Save(Create(KMT_PROFILETYPE_VIDEO_FLV));
    const size_t first = xml.find(L"\t<id>"), second = xml.find(L"\t<id>", first + 1), end = xml.find(L"</extensions>");
    // Keeps everything before the second id and continues at the end of the list, so only the
    // first extension is left. The count has to be lowered with it, or the reader would expect
    // three more.
    xml = Replace(xml.substr(0, second) + xml.substr(end), L"<count>4", L"<count>1");
    xml = Replace(xml, L"<sample_rate>48000", L"<sample_rate>22050");
    CComPtr<IKMTranscoderProfile> profile;
    ASSERT_EQ(Read(KMT_PROFILETYPE_VIDEO_FLV, xml, profile), S_OK);
    LONG count = 0, sampleRate = 0, strength = 0;
    EXPECT_EQ(profile->GetExtensionCount(&count), S_OK);
    // All four extensions are there although the text has one, since reading fills in a profile
    // that already holds its defaults. The audio extension takes 22050 from the text, and the
    // denoise extension keeps its strength of 50.
    EXPECT_EQ(count, 4);
    Extension<IKMTranscoderProfileExtensionAudio>(profile, KMT_PROFILEEXTENSION_AUDIO)->GetSampleRate(&sampleRate);
    Extension<IKMTranscoderProfileExtensionDenoise>(profile, KMT_PROFILEEXTENSION_DENOISE)->GetStrength(&strength);
    EXPECT_EQ(sampleRate, 22050);
    EXPECT_EQ(strength, 50);

    // An id that can't be read is none.
    GUID id{};
    // Only the start of the id is damaged. Reading still succeeds, unlike with a number that can't
    // be read.
    ASSERT_EQ(Read(KMT_PROFILETYPE_KAVODIGITAL_GENERIC, Replace(NewKavoDigital, L"{90000001-E965", L"{what"), profile),
              S_OK);
    EXPECT_EQ(CComQIPtr<IKMTranscoderProfileKavoDigital>(profile)->GetBaseProfile(&id), S_OK);
    EXPECT_EQ(id, GUID_NULL);
}

TEST(TypedProfile, SharesItsExtensionsAndCopiesThemForClones)
{
    const auto profile = Create(KMT_PROFILETYPE_VIDEO_MPEG);
    // The extension is the profile's own object and not a copy, so the change made through it
    // appears when the profile is saved.
    const auto video = Extension<IKMTranscoderProfileExtensionVideo>(profile, KMT_PROFILEEXTENSION_VIDEO);
    EXPECT_EQ(video->SetDeinterlaceMethod(CComBSTR(L"Blend")), S_OK);
    // A null string is accepted and saved as an empty element.
    EXPECT_EQ(CComQIPtr<IKMTranscoderProfileMPEG>(profile)->SetAspectRatio(nullptr), S_OK);
    const std::wstring before = Save(profile);
    EXPECT_NE(before.find(L"<deinterlace_method>Blend<"), before.npos);
    EXPECT_NE(before.find(L"<aspectratio></aspectratio>"), before.npos);

    CComPtr<IKMTranscoderProfile> clone;
    ASSERT_EQ(profile->CloneProfile(&clone), S_OK);
    // Changes both an extension and a field of the clone itself. A clone that shared either with
    // its source would alter the text saved before.
    Extension<IKMTranscoderProfileExtensionVideo>(clone, KMT_PROFILEEXTENSION_VIDEO)->SetAspectRatioX(16);
    CComQIPtr<IKMTranscoderProfileMPEG>(clone)->SetGopLength(1);
    EXPECT_EQ(Save(profile), before);

    // Starts with a number so that VT_EMPTY at the end shows the variant was cleared although both
    // calls fail. A missing extension and a missing key have different errors.
    CComVariant value(1);
    EXPECT_EQ(profile->GetExtension(CComBSTR(KMT_PROFILEEXTENSION_AUDIO), &value), E_FAIL);
    EXPECT_EQ(profile->GetExtension(nullptr, &value), KMT_E_EMPTYKEY);
    EXPECT_EQ(value.vt, VT_EMPTY);
}
