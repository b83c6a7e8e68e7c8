// Profile helpers as a client sees them.
#include "HelperClient.h"
#include "Support/Com.h"

#include <algorithm>
#include <cmath>
#include <set>

// Drives the profile helpers through HelperClient and compares their answers as texts. A client
// holds one helper, whose extensions bring helpers of their own, and they work on the client's
// profile, so a setting made through one property can change what another offers. That is why the
// tables store their settings first, ask afterwards and make a new client for each case. Two walks
// describe and try the properties of the types in AllHelperTypes; the other tests pin down chosen
// combinations, adjusted values, stored XML, error codes and lifetimes. DefaultProperties is the
// text that the first walk must give exactly.
extern const char* const DefaultProperties;

namespace
{
using Property = HelperClient::Property;
constexpr const wchar_t *Aac = KMT_PROFILETYPE_AUDIO_AAC, *Flv = KMT_PROFILETYPE_VIDEO_FLV,
                        *Kavo = KMT_PROFILETYPE_KAVODIGITAL_GENERIC, *Mp3 = KMT_PROFILETYPE_AUDIO_MP3,
                        *Mpeg = KMT_PROFILETYPE_VIDEO_MPEG, *Vorbis = KMT_PROFILETYPE_AUDIO_OGG_VORBIS,
                        *Wave = KMT_PROFILETYPE_AUDIO_WAVE, *WindowsMedia = KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC,
                        *Wma = KMT_PROFILETYPE_AUDIO_WINDOWSMEDIA, *Wmv = KMT_PROFILETYPE_VIDEO_WINDOWSMEDIA;

// Ignores the result codes, as some properties refuse to be read, such as HEVC/IsCABAC in
// TryOffers. Callers that describe the defaults or compare XML run this first, so that anything a
// read may settle in the profile is settled before they start.
void ReadAll(const HelperClient& client)
{
    for (const Property& property : client.Properties())
    {
        CComVariant value;
        property.helper->GetValue(property.name, &value);
    }
}

// "Name type/kind unit: values, step <- dependencies"; long lists by their ends.
std::string Describe(const Property& property)
{
    CComBSTR unit;
    EXPECT_EQ(property.helper->GetPropertyUnit(property.name, &unit), S_OK);
    // Type and kind are written as the numbers of their enums, so renumbering an enum changes the
    // expected text as well. A null unit leaves out its blank too.
    std::string line = "  " + property.path + " " + std::to_string(property.type) + "/" +
                       std::to_string(property.kind) + (unit ? " " + Utf8FromWide(unit.Text()) : "") + ":";
    const std::vector<CComVariant> offers = property.Offers();
    for (size_t i = 0; i < offers.size(); ++i)
    {
        // Up to 20 offers are written in full. A longer list shows its first two, its size and its
        // last: the 30 values from 1 to 30 become "1 2 ...(30) 30".
        if (offers.size() <= 20 || i < 2 || i + 1 == offers.size())
            line += " " + Show(offers[i]);
        else if (i == 2)
            line += " ...(" + std::to_string(offers.size()) + ")";
    }
    // Minimum, maximum and step. The ends are already in the line as offers, so just the step is
    // added, and just for S_OK: a helper can also answer S_FALSE for a range that doesn't apply at
    // the moment.
    LONG whole[3];
    double number[3];
    if (property.helper->GetLongRange(property.name, whole, whole + 1, whole + 2) == S_OK)
        line += ", step " + std::to_string(whole[2]);
    if (property.helper->GetDoubleRange(property.name, number, number + 1, number + 2) == S_OK)
        line += ", step " + Show(CComVariant(number[2]));
    const char* separator = " <- ";
    // The exchange hands out the arrow once and a blank from then on, giving " <- A B"; without
    // dependencies the line gets no arrow.
    for (const std::string& dependency : property.Dependencies())
        line += std::exchange(separator, " ") + dependency;
    return line;
}

// Every offer is taken and read back; what lies outside is refused, or adjusted to an offer.
void TryOffers(const HelperClient& client, const Property& property)
{
    SCOPED_TRACE(property.path);
    IKMTranscoderProfileHelper& helper = *property.helper;
    CComVariant before, read;
    // These two are listed as properties but can't be read, so the refusal is checked and the
    // round trips, which need a first value, are left out.
    if (property.path == "HEVC/IsCABAC" || property.path == "HEVC/Is4MotionVectors")
    {
        EXPECT_EQ(helper.GetValue(property.name, &read), E_INVALIDARG);
        return;
    }
    // Without a value to go back to, the rest can't run. ASSERT leaves this function but not the
    // caller's loop, so the next property is still tried.
    ASSERT_EQ(helper.GetValue(property.name, &before), S_OK);
    // Holds the offers by their texts, to skip repeated ones and to look up the outside value
    // later. Repeats do occur: AudioQuality of Wma in mode qb lists 0.1 to 0.98 twice, and a range
    // can have two equal ends.
    std::set<std::string> offered;
    // Each offer is a copy, as SetValue takes a pointer to a variant that it may write to.
    for (CComVariant offer : property.Offers())
    {
        if (!offered.insert(Show(offer)).second)
            continue;
        EXPECT_EQ(helper.SetValue(property.name, &offer, VARIANT_FALSE), S_OK) << Show(offer);
        EXPECT_EQ(helper.GetValue(property.name, &read), S_OK);
        EXPECT_EQ(Show(read), Show(offer));
    }
    // One candidate for each HelperValueType, in the order of the enum, which counts from 1; a new
    // type needs its entry at the matching place. The boolean is the one that isn't offered: with
    // just "0" on offer it is true, with just "-1" it is false. With both it is false too, which
    // is an offer, so the block below is skipped.
    CComVariant outside[] = {L"unheard of", INT32_MAX, !offered.contains("-1"), 1e9,
                             L"{00000001-0000-0000-0000-000000000000}"};
    CComVariant& value = outside[property.type - 1];
    // With no offers there is nothing to adjust to, and a candidate can happen to be an offer, for
    // instance INT32_MAX as the upper end of a range.
    if (!offered.empty() && !offered.contains(Show(value)))
    {
        // The whole XML is compared, not just this property, so a refused value may not have
        // touched a dependent setting either.
        const std::wstring xml = client.Xml();
        EXPECT_EQ(helper.SetValue(property.name, &value, VARIANT_FALSE), E_INVALIDARG);
        EXPECT_EQ(client.Xml(), xml);
        // With adjusting, SetValue writes what it stored back into the variant. From here on value
        // is therefore the adjusted one, which has to be an offer and has to be what a read gives.
        EXPECT_EQ(helper.SetValue(property.name, &value, VARIANT_TRUE), S_OK);
        EXPECT_TRUE(offered.contains(Show(value))) << Show(value);
        EXPECT_EQ(helper.GetValue(property.name, &read), S_OK);
        EXPECT_EQ(Show(read), Show(value));
    }
    // Puts the first value back so that the next property isn't tried under settings left over
    // from this one. It is set without adjusting, so a value that a profile holds must itself be
    // acceptable.
    EXPECT_EQ(helper.SetValue(property.name, &before, VARIANT_FALSE), S_OK);
}

// The list of properties is taken once, but each one is asked for its offers when its turn comes,
// so they fit the profile as it is then.
void TryAllOffers(const HelperClient& client)
{
    ReadAll(client);
    ReadAll(client); // those that depend on an extension
    for (const Property& property : client.Properties())
        TryOffers(client, property);
}
} // namespace

// Clients find their controls by these names. An extension that reads as with an earlier type isn't repeated.
TEST(ProfileHelpers, DescribeTheirDefaultProfiles)
{
    std::string walk = "\n";
    // Shared by all types and kinds, so a line counts as known wherever it was first seen.
    std::set<std::string> seen;
    for (const auto& [type, kind] : AllHelperTypes())
    {
        const HelperClient client(type, kind);
        ReadAll(client);
        // The type is cut at its first ".."; one without it is written whole, because find then
        // gives npos.
        walk += Utf8FromWide(type.substr(0, type.find(L".."))) + ", kind " + std::to_string(kind) + "\n";
        for (const Property& property : client.Properties())
        {
            const std::string line = Describe(property);
            // The order of the conditions matters: properties of the helper itself and of "Audio/"
            // are written for each type and don't enter the set. The others are written once for
            // each distinct line, so an extension whose range differs in one type shows up again
            // there.
            if (property.helper == client.helper || property.path.starts_with("Audio/") || seen.insert(line).second)
                walk += line + "\n";
        }
    }
    EXPECT_EQ(walk, std::string(DefaultProperties));
}

// Tries the offers under default settings. The tests for MPEG types and for encoder profiles
// repeat the same trial under other settings.
TEST(ProfileHelpers, TakeWhatTheyOfferAndNothingElse)
{
    for (const auto& [type, kind] : AllHelperTypes())
    {
        SCOPED_TRACE(Utf8FromWide(type));
        TryAllOffers(HelperClient(type, kind));
    }
}

// Each row stores its settings and compares the offers of one property. As Set doesn't adjust, a
// setting must be allowed by those before it: 8000 is chosen while Channels is 1, and going to 2
// channels afterwards leaves AudioBitrate with no offers.
TEST(ProfileHelpers, OfferWhatTheOtherSettingsAllow)
{
    const struct
    {
        const wchar_t* type;
        // How to read the offers depends on the property: "1 2 6" is a list, "16000 400000" are
        // the ends of a range, and "3200000 3200000" is a range that has shrunk to one value.
        // FrameDistance follows GOPLength: 12 can be divided by 1, 2 and 3 and offers all three,
        // while 11 offers 1.
        const char *settings, *property, *offers;
    } cases[] = {
        {Mp3, "Mode=MP3_MP3Pro", "Audio/SampleRate", "32000 44100 48000"},
        {Mp3, "Mode=MP3_MP3Pro Audio/SampleRate=44100", "AudioBitrate", "32000 40000 48000 56000 64000 80000 96000"},
        {Mp3, "Mode=MP3_Thomson_MP3Pro Audio/SampleRate=22050", "AudioBitrate", "48000 56000 64000 80000"},
        {Mp3, "Audio/Channels=1 Audio/SampleRate=11025", "AudioBitrate", "8000 16000"},
        {Mp3, "Audio/Channels=1 Audio/SampleRate=8000 Audio/Channels=2", "AudioBitrate", ""},
        {Flv, "Audio/Channels=1 Audio/SampleRate=22050", "AudioBitrate", "24000 32000 40000 48000"},
        {Aac, "EncodingMode=he", "Audio/SampleRate", "16000 22050 24000 32000 44100 48000"},
        {Aac, "EncodingMode=lc AudioBitrateMode=cbr Audio/SampleRate=44100", "AudioBitrate", "16000 400000"},
        {Aac, "EncodingMode=lc", "AudioQuality", "0.024 1"},
        {Aac, "AudioBitrateMode=abr", "EncodingPass", "1 2"},
        {Vorbis, "AudioBitrateMode=vbr", "AudioBitrate", "96000"},
        {Vorbis, "AudioBitrateMode=vbr", "AudioQuality", "0.5 1"},
        {Vorbis, "Audio/Channels=1 Audio/SampleRate=8000", "AudioBitrate", "16000 24000 32000 40000"},
        {Flv, "Video/DeinterlaceFlag=None", "Video/DeinterlaceMethod", "Weave"},
        {Flv, "Video/AspectRatioFlag=Force", "Video/AspcetRatioY", "1 4096"},
        {Mpeg, "VideoEncodingType=KDX_TYPE_DVD ResolutionX=352", "ResolutionY", "0 576 288"},
        {Mpeg, "VideoEncodingType=KDX_TYPE_DVD ProgEncodingFlag=0", "DeinterlaceFlag", "0"},
        {Mpeg, "VideoEncodingType=KDX_TYPE_DVD ProgEncodingFlag=1", "TopFieldFirstFlag", "0"},
        {Mpeg, "VideoEncodingType=KDX_TYPE_DVD AudioEncodingType=KDX_LPCM_AUDIO", "AudioBitrate", "1536000"},
        {Mpeg, "VideoEncodingType=KDX_TYPE_DVD VideoBitrateMax=9700000", "VideoBitrateAverage", "0 9700000"},
        {Mpeg, "VideoEncodingType=KDX_TYPE_VCD", "VideoBitrateAverage", "900000 1100000"},
        {Mpeg, "VideoEncodingType=KDX_TYPE_VCD", "AudioBitrate", "224000"},
        {Mpeg, "VideoEncodingType=KDX_TYPE_VCD", "AspectRatio", "KDX_ASPECT_RATIO_4_3"},
        {Mpeg, "VideoEncodingType=KDX_TYPE_BD_HDMV ResolutionX=1920", "ProgEncodingFlag", "0"},
        {Mpeg, "VideoEncodingType=KDX_TYPE_BD_HDMV ResolutionX=1920", "VideoBitrateMax", "40000000"},
        {Mpeg, "VideoEncodingType=KDX_TYPE_HD_DVD ResolutionX=960", "AspectRatio",
         "KDX_ASPECT_RATIO_16_9 KDX_ASPECT_RATIO_AUTOMATIC"},
        {Mpeg, "GOPLength=12", "FrameDistance", "1 2 3"},
        {Mpeg, "GOPLength=11", "FrameDistance", "1"},
        {WindowsMedia, "EncodingPass=2", "VideoBitrateMode", "cbr_2pass vbr_average_bitrate vbr_max_bitrate"},
        {WindowsMedia, "VideoBitrateMode=qb", "VideoBitrate", "3200000 3200000"},
        {WindowsMedia, "VideoBitrateMode=qb", "VideoQuality", "0 1"},
        {WindowsMedia, "AudioBitrateMode=qb", "AudioBitrate", "96000"},
        {Wmv, "EncodingPass=2", "AudioBitrateMode", "cbr_2pass vbr_average_bitrate vbr_max_bitrate"},
        {Wmv, "EncodingPass=2 AudioBitrateMode=vbr_max_bitrate", "SampleRate", "44100 48000"},
        {Wmv, "SampleRate=48000", "Channels", "2"},
        {Wma, "AudioBitrateMode=qb", "AudioQuality", "0.1 0.25 0.5 0.75 0.9 0.98 0.1 0.25 0.5 0.75 0.9 0.98"},
        {Wma, "AudioBitrateMode=cbr_2pass", "SampleRate", ""},
        {Kavo, "AudioEncodingType=aac AudioEncodingMode=he", "Channels", "1 2 6"},
        {Kavo, "AudioEncodingType=ac3", "SampleRate", "32000 44100 48000"},
        {Kavo, "AudioEncodingType=ac3 Channels=6", "AudioBitrate", "224000 640000"},
        {Kavo, "VideoEncodingType=mpeg4", "ASP/IsQuarterPixel", "0 -1"},
        {Kavo, "VideoEncodingType=mpeg4", "AVC/MaxReferenceFrames", "1 1"},
        {Kavo, "VideoEncodingType=hevc", "HEVC/IsCABAC", "0"},
    };
    for (const auto& [type, settings, property, offers] : cases)
    {
        const HelperClient client(type);
        client.Set(settings);
        EXPECT_EQ(client.Offers(property), offers) << settings << ": " << property;
    }
}

TEST(ProfileHelpers, FollowEachMpegTypeInBothStandards)
{
    const char *const all = "KDX_MPEG_AUDIO KDX_AC3_AUDIO KDX_LPCM_AUDIO", *const mpeg = "KDX_MPEG_AUDIO",
                      *const others = "KDX_AC3_AUDIO KDX_LPCM_AUDIO";
    // Arrays of two are indexed by the loop's ntsc flag, so PAL comes first and NTSC second.
    const struct
    {
        std::string type, widths; // the first ones
        const char* heights[2];   // of the last width
        LONG longestGop[2];
        const char* sound;
    } formats[] = {
        {"MPEG1", "0 16 32 48", {"2048", "2048"}, {15, 18}, mpeg},
        {"VCD", "352", {"288", "240"}, {15, 18}, mpeg},
        {"MPEG2", "0 16 32 48", {"2048", "2048"}, {15, 18}, all},
        {"SVCD", "480", {"576", "480"}, {15, 18}, mpeg},
        {"DVD", "0 720 704 352", {"0 576 288", "0 480 240"}, {15, 18}, all},
        {"HD_DVD", "0 1920 1440 1280 960 720 704 544 480 352", {"0 576", "0 480"}, {15, 18}, others},
        {"BD_HDMV", "0 1920 720", {"0 576", "0 480"}, {12, 15}, others},
        {"BD_SESF", "0 1920 1440 1280 960 720 704 544 480 352", {"0 576 288", "0 480 240"}, {12, 15}, all},
        {"BD_CSESF", "0 720 704 544 480 352", {"0 576", "0 480"}, {12, 15}, all},
    };
    for (const auto& format : formats)
        for (const int ntsc : {0, 1})
        {
            SCOPED_TRACE(format.type + (ntsc ? " NTSC" : " PAL"));
            const HelperClient client(Mpeg);
            client.Set("VideoEncodingType=KDX_TYPE_" + format.type + " VideoFormat=KDX_FORMAT_" +
                       (ntsc ? "NTSC" : "PAL"));
            // Compares the beginning, since the rows for MPEG1 and MPEG2 give just the first
            // widths of a longer list.
            EXPECT_TRUE(client.Offers("ResolutionX").starts_with(format.widths));
            // The heights depend on the width, so the last width is stored before they are asked
            // for. For DVD that is 352, which also allows half the height: 288 in PAL, 240 in
            // NTSC.
            client.Set("ResolutionX=" + Show(client.Find("ResolutionX").Offers().back()));
            EXPECT_TRUE(client.Offers("ResolutionY").ends_with(format.heights[ntsc]));
            EXPECT_EQ(client.Find("GOPLength").Offers().front().lVal, ntsc ? 12 : 10);
            EXPECT_EQ(client.Find("GOPLength").Offers().back().lVal, format.longestGop[ntsc]);
            EXPECT_EQ(client.Offers("AudioEncodingType"), format.sound);
            // Runs with the type, the standard and the last width still set, so the dependent
            // properties are tried under limits that the default profile doesn't have.
            TryAllOffers(client);
        }
}

TEST(ProfileHelpers, FollowEachEncoderProfileWithEachCodec)
{
    const HelperClient client(Kavo);
    std::string names;
    // The offers are copied before the loop, so changing the base profile inside it doesn't
    // disturb the iteration.
    for (const CComVariant& base : client.Find("BasicProfileGUID").Offers())
    {
        GUID id{}, named{};
        CComBSTR name;
        ASSERT_EQ(CLSIDFromString(base.bstrVal, &id), S_OK);
        // The name must lead back to the id it came from, so two base profiles can't share a name.
        EXPECT_EQ(client->GuidToString(id, &name), S_OK);
        EXPECT_EQ(client->StringToGuid(name, &named), S_OK);
        EXPECT_EQ(named, id);
        client.Set("BasicProfileGUID=" + Show(base));
        names += Utf8FromWide(name.Text()) + ": " + client.Offers("VideoEncodingType") + ", " +
                 client.Offers("AudioEncodingType") + "\n";
        // Storing the base profile may change both codec lists, so they are asked for afterwards.
        // Each choice is stored in turn, and the video codec tried last stays set while the audio
        // codecs are walked.
        for (const std::string codec : {"VideoEncodingType", "AudioEncodingType"})
            for (const CComVariant& choice : client.Find(codec).Offers())
            {
                SCOPED_TRACE(Utf8FromWide(name.Text()) + " " + Show(choice));
                client.Set(codec + "=" + Show(choice));
                for (const Property& property : client.Properties())
                {
                    // Just the properties that name this codec as a dependency are tried again. A
                    // property that follows the codec without saying so would be missed here.
                    if (std::ranges::count(property.Dependencies(), codec))
                        TryOffers(client, property);
                }
            }
    }
    EXPECT_EQ(std::ranges::count(names, '\n'), 10);
    // The leading line break means that neither of the two is the first base profile, and the text
    // between them that FLV comes directly after AVI H.263.
    EXPECT_NE(names.find("\nAVI H.263: h263, mp3 pcm\nFLV: avc, aac mp3\n"), std::string::npos) << names;
}

// Each value is first offered without adjusting, then with it. 1000 lies midway between 992 and
// 1008, the neighbouring multiples of 16, and becomes 992. Zero can be valid without being a
// target: VideoBitrate takes 0 as it is, yet -20 becomes 1000, and a ResolutionX of 3 becomes 16.
// Doubles have a small tolerance: 1.000009 passes as 1, 1.00002 needs adjusting.
TEST(ProfileHelpers, AdjustToTheNearestThatIsAllowed)
{
    const struct
    {
        const wchar_t* type;
        const char *settings, *property;
        CComVariant given;
        const char* stored;
        // Rows that say S_OK hold values that are taken as they are or after a mere conversion,
        // such as 1.2 channels, which are stored as 1.
        HRESULT withoutAdjust = E_INVALIDARG;
    } cases[] = {
        {Wave, "", "SampleRate", 16000, "11025"},
        {Wave, "", "SampleRate", INT32_MIN, "8000"},
        {Wave, "", "Channels", L"7", "2"},
        {Wave, "", "Channels", 1.2, "1", S_OK},
        {Mp3, "", "AudioBitrate", 120000, "112000"},
        {Mp3, "", "Mode", L"mp3_mp3pro", "MP3_Normal"},
        {Mp3, "", "Mode", 5, "MP3_Normal"},
        {Mp3, "", "AudioQuality", 1.000009, "1", S_OK},
        {Mp3, "", "AudioQuality", 1.00002, "1"},
        {Mp3, "", "AudioQuality", std::nan(""), "0"},
        {Flv, "", "ResolutionX", 1000, "992"},
        {Flv, "", "VideoBitrate", -20, "1000"},
        {Flv, "", "VideoBitrate", 0, "0", S_OK},
        {Flv, "", "FrameRate", 23.976, "24"},
        {Flv, "", "FrameRate", 29.9705, "29.9705", S_OK},
        {Flv, "", "FrameRate", 75, "60"},
        {Flv, "", "FrameRate", 0.0, "0", S_OK},
        {Wmv, "", "FrameRate", 0.0, "0", S_OK},
        {Flv, "", "ColorCorrection/Contrast", -300, "-256"},
        {Mpeg, "", "ResolutionX", 3, "16"},
        {Mpeg, "VideoEncodingType=KDX_TYPE_DVD", "ResolutionY", 576, "0"},
        {Mpeg, "", "ProgEncodingFlag", L"0", "-1"},
        {Kavo, "AudioEncodingType=ac3", "AudioEncodingMode", L"lc", ""},
        {Kavo, "", "BasicProfileGUID", L"{a0000001-e965-440d-9c3e-e04704629f99}",
         "{A0000001-E965-440D-9C3E-E04704629F99}", S_OK},
        {Kavo, "", "FourCC/FourCC", L"XVID", "XVID", S_OK},
    };
    for (const auto& [type, settings, path, given, stored, withoutAdjust] : cases)
    {
        SCOPED_TRACE(path + (" " + std::string(stored)));
        const HelperClient client(type);
        client.Set(settings);
        const Property property = client.Find(path);
        // SetValue may write to its argument, while given is still needed for the comparison of
        // types.
        CComVariant value = given;
        EXPECT_EQ(property.helper->SetValue(property.name, &value, VARIANT_FALSE), withoutAdjust);
        // Without adjusting, the caller's variant keeps its type even when the value was converted
        // on its way in: the 1.2 stays a double.
        EXPECT_EQ(value.vt, given.vt);
        EXPECT_EQ(property.helper->SetValue(property.name, &value, VARIANT_TRUE), S_OK);
        // With adjusting, the caller learns from its own variant what was stored: 120000 comes
        // back as 112000.
        EXPECT_EQ(Show(value), stored);
        EXPECT_EQ(client.Get(path), stored);
    }
}

// A getter and a setter of the wrong field would still read back what was set.
TEST(ProfileHelpers, WriteToTheFieldsThatTheyName)
{
    const struct
    {
        const wchar_t* type;
        // Names of properties and elements can differ: Is4MotionVectors writes eight_transform for
        // AVC but fourmv for ASP. Booleans end up as 1 whether -1 or 5 was given. UseExtraProfile
        // has no element in its row, so the XML has to be the same as without it.
        const char *settings, *elements;
    } cases[] = {
        {Kavo, "VideoEncodingType=avc AVC/Is4MotionVectors=1 AVC/IsDeblocking=1 ResolutionY=8 SampleRate=48000",
         "video_encoding_type=avc eight_transform=1 deblocking=1 resolution_y=8 audio_samplerate=48000"},
        {Kavo, "VideoEncodingType=mpeg4 ASP/Is4MotionVectors=1 ASP/IsBidirectionalPrediction=1 UseExtraProfile=/a",
         "video_encoding_type=mpeg4 fourmv=1 bvop=1"},
        {Mpeg, "VideoEncodingType=KDX_TYPE_DVD VBRFlag=-1 TopFieldFirstFlag=5 VideoBitrateAverage=9000",
         "type=KDX_TYPE_DVD vbrflag=1 topfirstflag=1 avgvideobitrate=9000"},
        {Wmv, "ColorCorrection/Contrast=1 ColorCorrection/Luminance=2 AudioBitrateMode=qb Video/AspcetRatioY=1",
         "color_correction_contrast=1 color_correction_luminance=2 audio_bitrate_mode=qb aspectratioy=1"},
    };
    for (const auto& [type, settings, elements] : cases)
    {
        const HelperClient client(type);
        client.Set(settings);
        // Both sides are written by the same Save, and all of the XML is compared, so a setter
        // that also changes another element fails here.
        EXPECT_EQ(Utf8FromWide(client.Xml()), Utf8FromWide(TypedProfiles::Save(ProfileWith(type, elements))));
    }
}

TEST(ProfileHelpers, RefuseWrongArguments)
{
    for (const auto& [type, kind] : AllHelperTypes())
    {
        const HelperClient client(type, kind);
        ReadAll(client);
        // Noted after ReadAll, so that a difference at the end can come from the wrong calls
        // alone.
        const std::wstring xml = client.Xml();
        for (const auto& [helper, name, path, valueType, restriction] : client.Properties())
        {
            SCOPED_TRACE(path);
            // The huge number is 4294967298, whose lower 32 bits are 2. A plain cast to LONG would
            // turn it into a harmless looking 2, so it has to be refused and not cut.
            CComVariant object(static_cast<IUnknown*>(helper)), text(L"no number"), huge(LONGLONG{1} << 32 | 2);
            EXPECT_TRUE(FAILED(helper->SetValue(name, &object, VARIANT_TRUE)));
            // Even with adjusting allowed, a failed call leaves the caller's object in the
            // variant.
            EXPECT_EQ(object.punkVal, helper.p);
            // The type is tested first, so SetValue isn't called for strings at all; a string
            // property might store the text and spoil the comparison of the XML.
            EXPECT_TRUE(valueType == HelperValueType_String || FAILED(helper->SetValue(name, &text, VARIANT_TRUE)));
            EXPECT_TRUE(valueType != HelperValueType_Long || FAILED(helper->SetValue(name, &huge, VARIANT_TRUE)));
            LONG whole = 0;
            double number = 0;
            GUID id{};
            CComBSTR out;
            // A null output gives E_POINTER whatever the type of the property, so that check comes
            // before those of type and index: GetStringValue answers this way for a number too.
            for (const HRESULT hr :
                 {helper->SetValue(name, nullptr, 0), helper->GetValue(name, nullptr),
                  helper->GetValueCount(name, nullptr), helper->GetStringValue(name, 0, nullptr),
                  helper->GetLongRange(name, &whole, nullptr, &whole), helper->GetBoolMode(name, nullptr),
                  helper->GetDependencyName(name, 0, nullptr), helper->SetProfile(nullptr)})
                EXPECT_EQ(hr, E_POINTER);
            for (const HRESULT hr :
                 {helper->SetValue(nullptr, &text, 0), helper->GetValue(nullptr, &text),
                  helper->GetValueCount(nullptr, &whole), helper->GetPropertyName(-1, &out),
                  helper->GetDependencyName(name, -1, &out), helper->GetGuidValue(name, INT32_MAX, &id)})
                EXPECT_EQ(hr, E_INVALIDARG);
            EXPECT_EQ(helper->GetPropertyUnit(nullptr, &out), E_UNEXPECTED);
            // Some lists answer beyond their end, so both results are fine here; what counts is
            // that extreme indexes give no other code.
            for (const LONG index : {INT32_MIN, INT32_MAX})
                for (const HRESULT hr :
                     {helper->GetStringValue(name, index, &out), helper->GetLongValue(name, index, &whole),
                      helper->GetDoubleValue(name, index, &number)})
                    EXPECT_TRUE(hr == S_OK || hr == E_INVALIDARG);
        }
        EXPECT_EQ(client.Xml(), xml);
    }

    const auto factory = HelperFactory();
    CComPtr<IKMTranscoderProfileHelper> helper;
    LONG count = 1;
    EXPECT_EQ(factory->CreateHelper(CComBSTR(KMT_PROFILETYPE_REALTIME), AudioVideo, &helper), E_INVALIDARG);
    EXPECT_EQ(factory->CreateHelper(CComBSTR(WindowsMedia), ProfileHelperKind(3), &helper), E_INVALIDARG);
    // Kind 3 is refused for WindowsMedia but accepted for Mp3, so the check of the kind depends on
    // the type.
    EXPECT_EQ(factory->CreateHelper(CComBSTR(Mp3), ProfileHelperKind(3), &helper), S_OK);
    EXPECT_EQ(factory->GetKind(2, nullptr), E_INVALIDARG);
    // The count starts at 1 to show that a failing call still sets it to 0.
    EXPECT_EQ(factory->GetProfileTypeCount(ProfileHelperKind_None, &count), E_INVALIDARG);
    EXPECT_EQ(count, 0);
}

TEST(ProfileHelpers, AnswerAtTheEdgesAsClientsKnowThem)
{
    // Gives -1 for a failure, which keeps it apart from a success that delivers 0.
    const auto at = [](const HelperClient& client, const wchar_t* name, LONG index) {
        LONG value = 0;
        return SUCCEEDED(client->GetLongValue(CComBSTR(name), index, &value)) ? value : -1;
    };
    const HelperClient mpeg(Mpeg), kavo(Kavo), windowsMedia(WindowsMedia);
    EXPECT_EQ(at(mpeg, L"ResolutionX", 129), 0);
    EXPECT_EQ(at(mpeg, L"GOPLength", 6), -1);
    mpeg.Set("VideoEncodingType=KDX_TYPE_SVCD");
    EXPECT_EQ(at(mpeg, L"ResolutionX", 5), 480);
    EXPECT_EQ(at(mpeg, L"VideoBitrateMax", 5), 2500000);
    kavo.Set("AudioEncodingType=ac3");
    // The list for ac3 has three rates, 32000, 44100 and 48000, at the indexes 0 to 2. Index 3
    // still answers, with 64000, and index 4 is the first to fail.
    EXPECT_EQ(at(kavo, L"SampleRate", 3), 64000);
    EXPECT_EQ(at(kavo, L"SampleRate", 4), -1);

    LONG low = 0, high = 0, step = 0;
    const CComBSTR bitrate(L"VideoBitrate");
    // Whether the step may be left out depends on the helper and on its state: Kavo refuses a null
    // step, WindowsMedia accepts it until its mode is qb.
    EXPECT_EQ(kavo->GetLongRange(bitrate, &low, &high, nullptr), E_POINTER);
    EXPECT_EQ(windowsMedia->GetLongRange(bitrate, &low, &high, nullptr), S_OK);
    windowsMedia.Set("VideoBitrateMode=qb");
    EXPECT_EQ(windowsMedia->GetLongRange(bitrate, &low, &high, nullptr), E_POINTER);
    // The pass comes in with the XML and so gets round the checks of SetValue.
    ASSERT_EQ(windowsMedia->SetProfile(ProfileWith(WindowsMedia, "encoding_pass=3")), S_OK);
    EXPECT_EQ(windowsMedia->GetValueCount(CComBSTR(L"AudioBitrateMode"), &low), E_UNEXPECTED);

    CComVariant flag;
    HelperBoolMode mode{};
    const CComBSTR only(L"UseOnlyExtraProfile");
    EXPECT_EQ(kavo->GetValue(only, &flag), S_OK);
    // Clients see a VT_I2 here and not a VT_BOOL.
    EXPECT_EQ(flag.vt, VT_I2);
    EXPECT_EQ(kavo->GetBoolMode(only, &mode), S_OK);
    EXPECT_EQ(mode, HelperBoolMode_Unavailable);
    // The text alone makes the second flag available; nothing in this test creates such a file.
    kavo.Set("UseExtraProfile=/nowhere");
    EXPECT_EQ(kavo->GetBoolMode(only, &mode), S_OK);
    EXPECT_EQ(mode, HelperBoolMode_Any);

    // A base profile that the encoder doesn't have.
    CComQIPtr<IKMTranscoderProfileKavoDigital>(kavo.Profile())->SetBaseProfile(GUID_NULL);
    EXPECT_EQ(kavo.Offers("VideoEncodingType"), "");
    // The call fails and still delivers a count, so the number is checked along with the code.
    EXPECT_EQ(kavo->GetValueCount(CComBSTR(L"SampleRate"), &low), E_POINTER);
    EXPECT_EQ(low, 12);
    const Property frames = kavo.Find("AVC/MaxReferenceFrames");
    EXPECT_EQ(frames.helper->GetLongRange(frames.name, &low, &high, &step), S_FALSE);
    EXPECT_EQ(high, 1);
    // GUID_NULL was stored, but the read names a base profile that exists.
    EXPECT_EQ(kavo.Get("BasicProfileGUID"), "{90000001-E965-440D-9C3E-E04704629F99}");
}

TEST(ProfileHelpers, TellWhichExtensionsCount)
{
    // Joins the answer with the property that decides it, so "noVideoEncodingType" means no
    // because of the codec. A bare "yes" or "no" depends on no property. GetExtensionInfo succeeds
    // for unknown keys as well, so "unknown" rests on the E_INVALIDARG of IsExtensionSupported.
    const auto supports = [](const HelperClient& client, const wchar_t* key) -> std::string {
        VARIANT_BOOL supported = VARIANT_FALSE;
        CComBSTR property;
        EXPECT_EQ(client->GetExtensionInfo(CComBSTR(key), &property), S_OK);
        const HRESULT hr = client->IsExtensionSupported(CComBSTR(key), &supported);
        return (hr == E_INVALIDARG ? "unknown" : supported ? "yes" : "no") + Utf8FromWide(property.Text());
    };
    const HelperClient kavo(Kavo), mpeg(Mpeg);
    kavo.Set("VideoEncodingType=mpeg4");
    EXPECT_EQ(supports(kavo, KMT_PROFILEEXTENSION_KAVODIGITAL_ASP), "yesVideoEncodingType");
    EXPECT_EQ(supports(kavo, KMT_PROFILEEXTENSION_KAVODIGITAL_AVC), "noVideoEncodingType");
    EXPECT_EQ(supports(kavo, KMT_PROFILEEXTENSION_KAVODIGITAL_FOURCC), "yes");
    EXPECT_EQ(supports(HelperClient(Kavo, AudioOnly), KMT_PROFILEEXTENSION_KAVODIGITAL_FOURCC), "unknown");
    EXPECT_EQ(supports(HelperClient(WindowsMedia, AudioOnly), KMT_PROFILEEXTENSION_VIDEO), "unknown");
    EXPECT_EQ(supports(mpeg, KMT_PROFILEEXTENSION_RESIZE), "no");
    EXPECT_EQ(supports(mpeg, KMT_PROFILEEXTENSION_VIDEO), "yes");

    CComPtr<IKMTranscoderProfileHelper> resize;
    CComPtr<IKMTranscoderProfile> profile;
    CComVariant value;
    // An extension that doesn't count for this type still hands out a helper; its calls are what
    // fails.
    ASSERT_EQ(mpeg->GetExtensionHelper(CComBSTR(KMT_PROFILEEXTENSION_RESIZE), &resize), S_OK);
    EXPECT_EQ(resize->GetValue(CComBSTR(L"MinWidth"), &value), E_NOTIMPL);
    EXPECT_EQ(resize->GetProfile(&profile), E_POINTER);
}

// Of the engine's profiles only the realtime one has this extension, and it has no helper.
TEST(ProfileHelpers, ServeTheTransportStreamExtensionOfAClientsProfile)
{
    // Claims to be an Mpeg profile, which gets it past the type check of SetProfile, while its XML
    // and extensions come from a realtime profile inside.
    struct Disguised : FakeObject<IKMTranscoderProfile>
    {
        HRESULT GetXml(BSTR* pType, BSTR* pXml) override { return inner->GetXml(pType, pXml); }
        HRESULT GetType(BSTR* pType) override { return CComBSTR(Mpeg).CopyTo(pType); }
        HRESULT GetExtensionCount(LONG* pCount) override { return inner->GetExtensionCount(pCount); }
        HRESULT GetExtensionKey(LONG index, BSTR* pKey) override { return inner->GetExtensionKey(index, pKey); }
        HRESULT GetExtension(BSTR key, VARIANT* pValue) override { return inner->GetExtension(key, pValue); }
        // SetProfile has to work without cloning, as the helper is to serve the very object that
        // the client gave it.
        HRESULT CloneProfile(IKMTranscoderProfile**) override { return E_NOTIMPL; }

        const CComPtr<IKMTranscoderProfile> inner = TypedProfiles::Create(KMT_PROFILETYPE_REALTIME);
    };
    const HelperClient client(Mpeg);
    CComVariant value;
    ASSERT_EQ(client->SetProfile(Make<Disguised>()), S_OK);
    client.Set("TsMuxer/TTSMode=5");
    EXPECT_EQ(client.Get("TsMuxer/TTSMode"), "-1");
    EXPECT_EQ(client->GetValue(CComBSTR(L"GOPLength"), &value), E_POINTER); // it lacks the typed interface
}

TEST(ProfileHelpers, FollowANewProfileAndOutliveTheirParent)
{
    // The module counts its live objects. The inner block ends the client and its properties
    // before the second look, so a reference that is still held, such as a cycle between parent
    // and extension, shows as a higher count.
    const LONG locks = _pAtlModule->GetLockCount();
    {
        HelperClient client(Kavo);
        // All three are fetched under the default profile and keep references of their own, which
        // lets them be compared after SetProfile and used after the parent is gone.
        const Property kept = client.Find("AVC/MaxReferenceFrames"), dropped = client.Find("HEVC/IsDeblocking"),
                       denoise = client.Find("Denoise/Strength");
        const auto profile = ProfileWith(Kavo, "video_encoding_type=avc max_reference_frames=2 denoise_strength=7");
        EXPECT_EQ(client->SetProfile(profile), S_OK);
        // A profile of another type is refused, and the one set before stays in place.
        EXPECT_EQ(client->SetProfile(TypedProfiles::Create(Mp3)), E_INVALIDARG);
        EXPECT_EQ(client.Profile(), profile);
        // A new profile keeps the AVC helper object but replaces the HEVC one, so a client has to
        // fetch extension helpers again after SetProfile.
        EXPECT_EQ(client.Find(kept.path).helper, kept.helper);
        EXPECT_NE(client.Find(dropped.path).helper, dropped.helper);
        EXPECT_EQ(client.Get(kept.path) + " " + client.Get(denoise.path), "2 7");

        CComVariant value;
        HelperBoolMode mode{};
        EXPECT_EQ(dropped.helper->GetBoolMode(dropped.name, &mode), S_OK);
        // Releases the parent while its extensions live on. Those of the codecs then answer
        // E_POINTER instead of reaching for a parent that is gone, whereas Denoise can still read
        // its value.
        client.helper = nullptr;
        EXPECT_EQ(dropped.helper->GetBoolMode(dropped.name, &mode), E_POINTER);
        EXPECT_EQ(kept.helper->GetValue(kept.name, &value), E_POINTER);
        EXPECT_EQ(denoise.helper->GetValue(denoise.name, &value), S_OK);
    }
    EXPECT_EQ(_pAtlModule->GetLockCount(), locks);
}
