// Typed profiles on their way to an encoder: what is repaired, and what arrives in the file.
#include "HelperClient.h"
#include "KMTTranscoder/GraphBuilders/KMTTranscoderDirectShowGraphFactoryRegistry.h"
#include "KMTTranscoder/Helper/KMTObjectInfo.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "Support/FakeItems.h"
#include "Support/Film.h"
#include "Support/MediaGraph.h"

using namespace TypedProfiles;

namespace
{
// Checks what becomes of a typed profile before and during an encoding. Some tests make a short
// clip in the fixture's folder, run it through the graph steps in Encode and look at the finished
// file. The others call ValidateEncoderProfile or NormalizeTypedProfileResolution directly and
// compare the profile itself. Both of these change the profile they are given, while Encode works
// with a valid one made from it and expects the client's to stay as it was. The source has to be
// made before Encode is called.
constexpr const wchar_t* Kavo = KMT_PROFILETYPE_KAVODIGITAL_GENERIC;

class TypedEncoding : public testing::Test
{
protected:
    TypedEncoding() { item->AddOption<COptionCrop>(KMT_OPTION_CROP); }

    HRESULT Validate(IKMTranscoderProfile* profile, ProfileHelperKind kind) const
    {
        return ValidateEncoderProfile(profile, kind, item->options);
    }

    // The steps of a list item.
    void Encode(const std::string& sourceName, IKMTranscoderProfile* profile, const std::string& target) const
    {
        // Noted before the first step, for the comparison at the end.
        const std::wstring xml = Save(profile);
        CComPtr<IKMRTTObjectInfo> source;
        CComPtr<IKMTranscoderProfile> valid;
        CComPtr<IBaseFilter> sink;
        MediaGraph graph;
        PinList video, audio, subpicture;
        IKMTranscoderOptions* const options = item->options;
        ASSERT_EQ(
            CreateObjectInfoFromSource(folder.WidePath(sourceName).c_str(), nullptr, nullptr, nullptr, 0, &source),
            S_OK);
        // From here on the steps get the valid profile through the wrapper, not the one that was
        // passed in. ASSERT leaves just Encode, so after a failed step the caller still goes on to
        // look at the target.
        ASSERT_EQ(registry->CreateValidProfileFromProfile(options, source, profile, &valid), S_OK);
        CProfileWrapper wrapper(valid);
        // The pin lists carry the streams from step to step, so source, transform and encoder must
        // come in this order. Subpictures bypass the transform step and go straight to the
        // encoder.
        ASSERT_EQ(registry->BuildSourceGraph(options, source, wrapper, graph.Get(), video, audio, subpicture), S_OK);
        ASSERT_EQ(registry->AppendTransformGraph(options, source, wrapper, graph.Get(), video, audio), S_OK);
        ASSERT_EQ(registry->AppendEncoderGraph(options, source, wrapper, graph.Get(), video, audio, subpicture, &sink),
                  S_OK);
        // The sink exists once the encoder graph is built, and it needs its file before the graph
        // runs.
        ASSERT_EQ(registry->SetOutputUri(sink, CComBSTR(folder.WidePath(target))), S_OK);
        EXPECT_EQ(graph.RunToEnd(), S_OK);
        EXPECT_EQ(Save(profile), xml) << "the client's profile";
    }

    // Members are destroyed in reverse order, so the folder outlives the registry and the item.
    const MediaFolder folder;
    const CGraphFactoryRegistryHolder registry;
    const CComPtr<CComObject<FakeItem>> item = Make<FakeItem>();
};

// Every setting gets the number, the texts too. Ids stay, and so does what is 0 and no size: flags can't hold it.
std::wstring WithEverywhere(std::wstring xml, const std::wstring& number)
{
    for (size_t end = 0; (end = xml.find(L"</", end + 1)) != xml.npos;)
    {
        // The text lies between the closing tag just found and the last '>' before it: in
        // "<channels>2</channels>" it is "2", and the name is read from the closing tag.
        const size_t begin = xml.rfind(L'>', end) + 1;
        const std::wstring element = xml.substr(end + 2, xml.find(L'>', end) - end - 2);
        const std::wstring text = xml.substr(begin, end - begin);
        // A closing tag on a line of its own belongs to a container; the text before it has a line
        // break, which keeps nested elements from being overwritten.
        const bool isSetting =
            element != L"profile" && element != L"count" && element != L"id" && text.find(L'\n') == text.npos;
        const bool isSize = element.starts_with(L"resolution") || element.starts_with(L"target");
        if (!isSetting || text.starts_with(L'{') || (text == L"0" && !isSize))
            continue;
        xml.replace(begin, end - begin, number);
        // Moves on to where the closing tag is now. Replacing 48000 by 7 shifts it four places to
        // the left, and the old position could skip the next element.
        end = begin + number.size();
    }
    return xml;
}
} // namespace

TEST_F(TypedEncoding, GivesSoundWithWhatWasRepaired)
{
    folder.Make("tone.flac", "-f lavfi -i sine=duration=2:sample_rate=48000 -ac 2");
    const struct
    {
        const wchar_t* type;
        const char *elements, *target, *stream;
        // Names the columns that stream is compared with. A row that checks something else, such
        // as the bitrate, replaces them.
        const char* entries = "stream=codec_name,sample_rate,channels";
    } cases[] = {
        {KMT_PROFILETYPE_AUDIO_AAC, "", "a.m4a", "aac,48000,2"},
        {KMT_PROFILETYPE_AUDIO_AC3, "", "a.ac3", "ac3,48000,2"},
        {KMT_PROFILETYPE_AUDIO_AIFF, "", "a.aiff", "pcm_s16be,48000,2"},
        {KMT_PROFILETYPE_AUDIO_FLAC, "", "a.flac", "flac,48000,2"},
        {KMT_PROFILETYPE_AUDIO_MP3, "", "a.mp3", "mp3,48000,2"},
        {KMT_PROFILETYPE_AUDIO_OGG_VORBIS, "", "a.ogg", "vorbis,48000,2"},
        {KMT_PROFILETYPE_AUDIO_WAVE, "", "a.wav", "pcm_s16le,44100,2"},
        {Kavo, "", "a.mp4", "aac,44100,2"},
        {KMT_PROFILETYPE_AUDIO_WAVE, "sample_rate=48000 bitspersample=24", "b.wav", "pcm_s16le,44100,2"},
        {KMT_PROFILETYPE_AUDIO_WAVE, "sample_rate=0 channels=-1", "c.wav", "pcm_s16le,8000,1"},
        {KMT_PROFILETYPE_AUDIO_FLAC, "sample_rate=12000", "b.flac", "flac,11025,2"},
        {KMT_PROFILETYPE_AUDIO_MP3, "bitrate=120000", "b.mp3", "112000", "stream=bit_rate"},
        {Kavo, "audiocodingtype=ac3 audio_encoding_mode=lc audio_bitrate=256000", "b.mp4", "ac3,256000",
         "stream=codec_name,bit_rate"},
    };
    for (const auto& [type, elements, target, stream, entries] : cases)
    {
        SCOPED_TRACE(target);
        Encode("tone.flac", ProfileWith(type, elements), target);
        EXPECT_EQ(AskAbout(folder.Path(target), entries), stream);
        // Lossy codecs write whole frames, so the length can't match exactly: 1024 samples of AAC
        // at 44100 Hz are about 0.023 seconds.
        EXPECT_NEAR(SecondsOfSound(folder.Path(target)), 2, 0.06);
    }
}

TEST_F(TypedEncoding, KeepsEveryPictureWithoutAFrameRate)
{
    folder.Make("film.mkv",
                "-f lavfi -i testsrc2=size=96x64:rate=50:duration=2 -f lavfi -i sine=duration=2 -c:v mpeg4 -c:a flac");
    // The source has 50 pictures a second for 2 seconds, so 100 in all. The default profile keeps
    // 50 of them, a rate of 0 keeps each one.
    for (const auto& [elements, pictures] : {std::pair("", "50"), std::pair("frame_rate=0", "100")})
    {
        Encode("film.mkv", ProfileWith(Kavo, elements), "film.mp4");
        EXPECT_EQ(AskAbout(folder.Path("film.mp4"),
                           "stream=codec_name,width,height,nb_read_frames -count_frames -select_streams v"),
                  std::string("h264,96,64,") + pictures);
        EXPECT_NEAR(SecondsOfSound(folder.Path("film.mp4")), 2, 0.06);
    }
}

// No player can remove the combs of codecs without fields.
TEST_F(TypedEncoding, LeavesNoCombsWhereTheCodecHasNoFields)
{
    // Both clips show black and white lines in turn. In "fields" whole pictures alternate by their
    // number N, and interlace weaves two of them into one, so the lines are combs that must
    // vanish. In "whole" the lines belong to the picture, by their row Y, and must survive. The
    // pair shows that fields are removed where they exist and not everywhere.
    const std::string lines = "-f lavfi -i \"color=white:s=352x288:r=50:d=0.4,format=gray,geq=255*mod(";
    folder.Make("fields.mkv", lines + "N\\,2),interlace=lowpass=0\" -vf setfield=tff -c:v ffv1");
    folder.Make("whole.mkv", lines + "Y\\,2)\" -r 25 -c:v ffv1");
    const struct
    {
        const wchar_t* type;
        const char *elements, *target;
    } cases[] = {{KMT_PROFILETYPE_VIDEO_FLV, "", "a.flv"},
                 {KMT_PROFILETYPE_VIDEO_MPEG, "", "mpeg1.mpg"},
                 {KMT_PROFILETYPE_VIDEO_MPEG, "type=KDX_TYPE_VCD", "vcd.mpg"}};
    for (const auto& [type, elements, target] : cases)
    {
        for (const std::string source : {"fields", "whole"})
        {
            SCOPED_TRACE(source + target);
            Encode(source + ".mkv", ProfileWith(type, elements), source + target);
            const Film film(folder.Path(source + target));
            // Guards the index below; 0.4 seconds at 25 pictures a second give about 10.
            ASSERT_GT(film.pictures.size(), 5u);
            const Picture& picture = film.pictures[4];
            // Three bytes make a pixel, so byte 300 of a row is the first channel of pixel 100.
            // One channel is enough, as the picture is grey.
            const auto luma = [&](int line) {
                return picture.rgb[static_cast<size_t>(line * picture.width * 3 + 300)];
            };
            const int difference = std::abs(luma(144) - luma(145));
            EXPECT_TRUE(source == "fields" ? difference < 30 : difference > 100) << difference;
        }
    }
}

TEST_F(TypedEncoding, TakesTheReferenceFramesOfItsCodec)
{
    folder.Make("film.mkv", "-f lavfi -i testsrc2=s=96x64:r=25:d=0.2 -c:v ffv1");
    for (const std::string codec : {"avc", "hevc"})
    {
        // Both extensions get a number, 2 for AVC and 1 for HEVC, so taking the wrong one shows in
        // the file.
        const CComPtr<IKMTranscoderProfile> profile = ProfileWith(Kavo, "video_encoding_type=" + codec);
        Extension<IKMTranscoderProfileExtensionKavoDigitalAVC>(profile, KMT_PROFILEEXTENSION_KAVODIGITAL_AVC)
            ->SetMaxReferenceFrames(2);
        Extension<IKMTranscoderProfileExtensionKavoDigitalHEVC>(profile, KMT_PROFILEEXTENSION_KAVODIGITAL_HEVC)
            ->SetMaxReferenceFrames(1);
        Encode("film.mkv", profile, codec + ".mp4");
        // The encoders note their settings in the stream.
        EXPECT_NE(ReadBytes(folder.Path(codec + ".mp4")).find(codec == "avc" ? " ref=2 " : " ref=1 "),
                  std::string::npos);
    }
}

TEST_F(TypedEncoding, RepairsEverythingInOneValidation)
{
    for (const auto& [type, kind] : AllHelperTypes())
    {
        const std::wstring defaults = Save(Create(type.c_str()));
        // The empty text stands for the untouched defaults. The others go into each setting at
        // once, so that settings which limit each other are wrong together.
        for (const std::wstring number : {L"", L"0", L"-1", L"7", L"2147483647", L"-2147483648"})
        {
            SCOPED_TRACE(Utf8FromWide(type + L" " + number));
            CComPtr<IKMTranscoderProfile> profile;
            ASSERT_EQ(Read(type.c_str(), number.empty() ? defaults : WithEverywhere(defaults, number), profile), S_OK);
            const std::wstring given = Save(profile);
            EXPECT_EQ(Validate(profile, kind), S_OK);
            const std::wstring repaired = Save(profile);
            // With a number something must have been repaired; the defaults may stay as they are.
            EXPECT_TRUE(number.empty() || repaired != given);
            // The second validation must find nothing left to change. It would if a setting were
            // repaired before another one that it depends on.
            EXPECT_EQ(Validate(profile, kind), S_OK);
            EXPECT_EQ(Utf8FromWide(Save(profile)), Utf8FromWide(repaired));
        }
    }
    EXPECT_EQ(Validate(Create(KMT_PROFILETYPE_REALTIME), AudioVideo), E_INVALIDARG);
    EXPECT_EQ(Validate(Create(Kavo), ProfileHelperKind_None), E_INVALIDARG);

    // The bitrate follows the sample rate as it is repaired.
    const auto flv = ProfileWith(KMT_PROFILETYPE_VIDEO_FLV, "sample_rate=23000 audio_bitrate=320000");
    EXPECT_EQ(Validate(flv, AudioVideo), S_OK);
    EXPECT_EQ(CProfileWrapper(flv).GetAudioBitrate(), 80000);
}

TEST_F(TypedEncoding, NormalizesTheSize)
{
    const struct
    {
        const wchar_t* type;
        const char* elements;
        // The height is chosen from those that the new width allows. 640 becomes 704, and 272 then
        // becomes 576, although 288 would be nearer; 160 becomes 352, where 288 is allowed. A size
        // of 0 stays 0.
        std::pair<LONG, LONG> size;
    } cases[] = {
        {KMT_PROFILETYPE_VIDEO_MPEG, "type=KDX_TYPE_DVD targetwidth=640 targetheight=272", {704, 576}},
        {KMT_PROFILETYPE_VIDEO_MPEG, "type=KDX_TYPE_DVD targetwidth=160 targetheight=96", {352, 288}},
        {KMT_PROFILETYPE_VIDEO_MPEG, "type=KDX_TYPE_DVD", {0, 0}},
        {KMT_PROFILETYPE_VIDEO_FLV, "resolution_x=721 resolution_y=405", {720, 400}},
    };
    for (const auto& [type, elements, size] : cases)
    {
        const CProfileWrapper profile(ProfileWith(type, elements));
        // The profile is changed in place, so the wrapper reads the new size from the same object.
        EXPECT_EQ(NormalizeTypedProfileResolution(profile.GetOldProfile()), S_OK);
        EXPECT_EQ(std::pair(profile.GetWidth(), profile.GetHeight()), size) << elements;
    }
    EXPECT_EQ(NormalizeTypedProfileResolution(Create(KMT_PROFILETYPE_AUDIO_MP3)), E_INVALIDARG);
}
