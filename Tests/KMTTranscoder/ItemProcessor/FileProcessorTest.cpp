/*
 * Converts small generated files from end to end and compares the results with the decoded source.
 * A test makes a source in its folder, adds it to the root, gives the item a profile and perhaps
 * other options, and then converts. The profile has to be set before the conversion, and options
 * stay on the item, so later conversions in a test build on what earlier ones set. Failures are
 * checked by their error code and by what they leave on the disk.
 */
#include "Support/ItemFixture.h"
#include "Support/ProcessState.h"

#include "Runtime/Foundation.h"

#include <algorithm>
#include <cmath>

namespace
{
// Tags that each container stores in its own way. Read back in a fixed order they give
// "Tone,Nobody,Tests,3,2001,Noise,", with the date as the production year.
constexpr char Tags[] = " -metadata title=Tone -metadata artist=Nobody -metadata album=Tests -metadata track=3 "
                        "-metadata date=2001 -metadata genre=Noise ";

// A generic profile whose general section also asks for two passes, as none of the sound formats' own profiles does.
class TwoPassProfile : public CComObjectRootEx<CComMultiThreadModel>,
                       public IKMTranscoderProfileGeneric,
                       public IKMProfilePropertyContainer
{
public:
    BEGIN_COM_MAP(TwoPassProfile)
    COM_INTERFACE_ENTRY(IKMTranscoderProfileGeneric)
    COM_INTERFACE_ENTRY(IKMProfilePropertyContainer)
    END_COM_MAP()
    CComPtr<IKMTranscoderProfileGeneric> inner;
    CComPtr<IKMProfilePropertyContainer> general; // the sound formats have no such section: any other one

    // Hands out this same object as the general section, so that reading the number of passes ends
    // up in GetValue below.
    HRESULT GetGeneralProperties(IKMProfilePropertyContainer** out) override
    {
        return CComPtr<IKMProfilePropertyContainer>(this).CopyTo(out);
    }
    // Answers the one property itself, with a LONGLONG of 2, and leaves every other name to the
    // borrowed section. Detach moves the variant to the caller, who then has to clear it.
    HRESULT GetValue(BSTR name, VARIANT* value) override
    {
        return IsEqualString(name, KMTGeneralProperty::EncodingPass) ? CComVariant(LONGLONG{2}).Detach(value)
                                                                     : general->GetValue(name, value);
    }

// Writes a method that passes its call on. Parameters and Arguments come in their own parentheses,
// so that the commas inside them do not split the macro's arguments. GetValueType, for one,
// becomes a method that returns general->GetValueType(a, b). Both inner and general have to be set
// before the profile is used.
#define FORWARD(object, Method, Parameters, Arguments)                                                                 \
    HRESULT Method Parameters override                                                                                 \
    {                                                                                                                  \
        return object->Method Arguments;                                                                               \
    }
    // The stream sections and the saved XML are those of the inner profile, which knows nothing of
    // the two passes.
    FORWARD(inner, GetType, (BSTR * a), (a))
    FORWARD(inner, GetDescription, (BSTR * a), (a))
    FORWARD(inner, SetDescription, (BSTR a), (a))
    FORWARD(inner, GetMaxVideoStreamCount, (LONG * a), (a))
    FORWARD(inner, GetVideoStreamCount, (LONG * a), (a))
    FORWARD(inner, AddVideoStream, (), ())
    FORWARD(inner, RemoveVideoStream, (LONG a), (a))
    FORWARD(inner, GetMaxAudioStreamCount, (LONG * a), (a))
    FORWARD(inner, GetAudioStreamCount, (LONG * a), (a))
    FORWARD(inner, AddAudioStream, (), ())
    FORWARD(inner, RemoveAudioStream, (LONG a), (a))
    FORWARD(inner, GetMaxSubpictureStreamCount, (LONG * a), (a))
    FORWARD(inner, GetSubpictureStreamCount, (LONG * a), (a))
    FORWARD(inner, AddSubpictureStream, (), ())
    FORWARD(inner, RemoveSubpictureStream, (LONG a), (a))
    FORWARD(inner, GetVideoStreamProperties, (LONG a, IKMProfilePropertyContainer** b), (a, b))
    FORWARD(inner, GetAudioStreamProperties, (LONG a, IKMProfilePropertyContainer** b), (a, b))
    FORWARD(inner, GetSubpictureStreamProperties, (LONG a, IKMProfilePropertyContainer** b), (a, b))
    FORWARD(inner, SaveToXml, (BSTR * a), (a))
    FORWARD(general, GetCount, (LONG * a), (a))
    FORWARD(general, GetName, (LONG a, BSTR* b), (a, b))
    FORWARD(general, HasProperty, (BSTR a, VARIANT_BOOL* b), (a, b))
    FORWARD(general, IsReadOnly, (BSTR a, VARIANT_BOOL* b), (a, b))
    FORWARD(general, SetValue, (BSTR a, VARIANT b), (a, b))
    FORWARD(general, GetValueType, (BSTR a, BSTR* b), (a, b))
    FORWARD(general, GetSchemaRestriction, (BSTR a, IKMProfilePropertyValues** b), (a, b))
    FORWARD(general, GetEffectiveRestriction, (BSTR a, IKMProfilePropertyValues** b), (a, b))
#undef FORWARD
};
} // namespace

TEST_F(ItemTest, ConvertsToEverySoundFormatWithTheTagsOfTheSource)
{
    // Two seconds of stereo at 44100 Hz, with the tags that the converted files are expected to
    // carry.
    const std::string song =
        folder.Make("song.flac", "-f lavfi -i sine=duration=2:sample_rate=44100 -ac 2" + std::string(Tags));
    ASSERT_EQ(Add(folder.WidePath("song.flac")), S_OK);
    const std::string sound = DecodeSound(song);
    // The FLAC target is called copy.flac because song.flac is the source. The AC-3 row expects
    // the sound without its tags.
    const struct
    {
        const wchar_t* type;
        const char* name;
        bool isLossless, hasTags;
    } targets[] = {
        {KMT_PROFILETYPE_AUDIO_WAVE, "song.wav", true, true},
        {KMT_PROFILETYPE_AUDIO_AIFF, "song.aiff", true, true},
        {KMT_PROFILETYPE_AUDIO_FLAC, "copy.flac", true, true},
        {KMT_PROFILETYPE_AUDIO_APE, "song.ape", true, true},
        {KMT_PROFILETYPE_AUDIO_MP3, "song.mp3", false, true},
        {KMT_PROFILETYPE_AUDIO_AAC, "song.m4a", false, true},
        {KMT_PROFILETYPE_AUDIO_OGG_VORBIS, "song.ogg", false, true},
        {KMT_PROFILETYPE_AUDIO_AC3, "song.ac3", false, false},
    };
    // One item serves for all the formats; setting the next profile replaces the one before.
    for (const auto& target : targets)
    {
        SetProfile(GetItem(), target.type);
        ASSERT_EQ(Convert(folder.WidePath(target.name)), S_OK) << target.name;
        EXPECT_EQ(GetProgress(), 1.0);
        const std::string path = folder.Path(target.name);
        // Checks both ways: a lossless format has to give back the very same samples, and a lossy
        // one has to differ, which shows that it was really encoded.
        EXPECT_EQ(target.isLossless, DecodeSound(path) == sound) << target.name;
        // Lossy formats work in whole frames and may add some silence, so the length is not
        // compared exactly.
        EXPECT_NEAR(SecondsOfSound(path), 2, 0.1) << target.name;
        MetadataList metaData;
        StreamCountInfo streams;
        EXPECT_EQ(MetadataHelper::ExtractMetadataFromFile(WideFromUtf8(path).c_str(), metaData, streams, true), S_OK);
        std::wstring tags;
        for (const wchar_t* const key : {KMT_METADATA_TITLE, KMT_METADATA_ARTIST, KMT_METADATA_ALBUM,
                                         KMT_METADATA_TRACKNUMBER, KMT_METADATA_PRODUCTIONYEAR, KMT_METADATA_GENRE})
        {
            CComBSTR text;
            // A missing key gives an empty text and adds just its comma, so a file without tags
            // reads as six commas.
            CComUtils::VariantCopyTo(metaData[key], &text);
            tags += text.Text() + L",";
        }
        EXPECT_EQ(Utf8FromWide(tags), target.hasTags ? "Tone,Nobody,Tests,3,2001,Noise," : ",,,,,,") << target.name;
    }
}

TEST_F(ItemTest, ConvertsTheRangeOfTheItem)
{
    // The pitch rises all the time, so no second sounds like another one. With a steady tone a cut
    // at the wrong place could pass unnoticed.
    folder.Make("long.wav", "-f lavfi -i aevalsrc='sin(300*t*t)':duration=8:sample_rate=44100 -ac 2");
    ASSERT_EQ(Add(folder.WidePath("long.wav")), S_OK);
    SetProfile(GetItem(), KMT_PROFILETYPE_AUDIO_WAVE);
    const auto range = GetOption<IKMTranscoderOptionRange>(GetItem(), KMT_OPTION_RANGE);
    const std::string sound = DecodeSound(folder.Path("long.wav"));
    const struct
    {
        // An end of -1 means the end of the file. An end before the start, as in 5 to 2, gives the
        // whole file, and an end past the last second stops there, so 6 to 90 gives seconds 6 to
        // 8.
        int start, end, firstSecond, lastSecond;
    } cases[] = {{2, 5, 2, 5}, {6, -1, 6, 8}, {0, -1, 0, 8}, {5, 2, 0, 8}, {0, 90, 0, 8}, {6, 90, 6, 8}};
    for (const auto& [start, end, firstSecond, lastSecond] : cases)
    {
        const LONGLONG second = 10'000'000;
        ASSERT_EQ(range->SetRange(start * second, end < 0 ? -1 : end * second), S_OK);
        ASSERT_EQ(Convert(folder.WidePath("part.wav")), S_OK);
        // Two channels of 16 bits make 4 bytes for each sample time, or 176'400 bytes a second.
        // The range from 2 to 5 is thus the 529'200 bytes from offset 352'800.
        const size_t bytes = 44100 * 4;
        // Compared inside EXPECT_TRUE, as a failing EXPECT_EQ would print the raw samples, more
        // than a megabyte for the whole file.
        EXPECT_TRUE(DecodeSound(folder.Path("part.wav")) ==
                    sound.substr(firstSecond * bytes, (lastSecond - firstSecond) * bytes))
            << start << "-" << end;
    }
}

TEST_F(ItemTest, TakesTheStreamsThatTheItemSelects)
{
    // Tones of 300 and 700 Hz, so that the two sound streams cannot be mistaken for each other.
    folder.Make("film.mkv", "-f lavfi -i testsrc=size=64x48:duration=1 -f lavfi -i sine=300:duration=1 "
                            "-f lavfi -i sine=700:duration=1 -map 0 -map 1 -map 2 -c:v libx264 -c:a flac -ac 2");
    ASSERT_EQ(Add(folder.WidePath("film.mkv")), S_OK);
    const auto item = GetItem();
    SetProfile(item, KMT_PROFILETYPE_AUDIO_FLAC);
    // The expected sounds are decoded straight from the source, one stream at a time, without the
    // item's options having a say.
    const std::string first = DecodeSound(folder.Path("film.mkv"), "s16le", "-map 0:a:0");
    const std::string second = DecodeSound(folder.Path("film.mkv"), "s16le", "-map 0:a:1");
    const auto convert = [&] {
        EXPECT_EQ(Convert(folder.WidePath("sound.flac")), S_OK);
        return DecodeSound(folder.Path("sound.flac"));
    };
    // Child 0 is the video, so the sounds are children 1 and 2.
    const auto firstStream = item->GetChildAs<CKMItemConfiguratorFileStreamAudio>(1);
    const auto secondStream = item->GetChildAs<CKMItemConfiguratorFileStreamAudio>(2);
    EXPECT_TRUE(convert() == first);
    GetOption<IKMTranscoderOptionSetOrder>(firstStream, KMT_OPTION_SETORDER)->SetOrder(2);
    EXPECT_TRUE(convert() == second) << "the lower number goes first";
    // The first stream still has the higher number, but it is the only one left, so it is taken
    // again.
    GetOption<IKMTranscoderOptionUseItem>(secondStream, KMT_OPTION_USEITEM)->SetUseItem(0);
    EXPECT_TRUE(convert() == first);
    // With neither sound in use there is nothing to convert. This has to be found out before the
    // target is created, as the last check shows.
    GetOption<IKMTranscoderOptionUseItem>(firstStream, KMT_OPTION_USEITEM)->SetUseItem(0);
    EXPECT_EQ(Convert(folder.WidePath("none.flac")), E_FAIL);
    EXPECT_EQ(GetError(), KMT_Error_CannotUseSource);
    EXPECT_FALSE(std::filesystem::exists(folder.Path("none.flac")));
}

TEST_F(ItemTest, OpensFileUrisAndOddNames)
{
    // In a URI a # starts the fragment and a % starts an escape, so both have to be escaped on the
    // way in and restored on the way out, as do the space and the letters outside ASCII.
    folder.Make("Größe #1 100%.wav", "-f lavfi -i sine=duration=1 -ac 2");
    const CComBSTR uri(CKMFUri::Create(folder.WidePath("Größe #1 100%.wav").c_str())->m_strUri);
    ASSERT_EQ(Add(uri.Text()), S_OK) << Utf8FromWide(uri.Text());
    SetProfile(GetItem(), KMT_PROFILETYPE_AUDIO_WAVE);
    // The target is a plain path, in which the same characters stand for themselves and must not
    // be unescaped.
    EXPECT_EQ(Convert(folder.WidePath("copy #2 50%.wav")), S_OK);
    EXPECT_TRUE(DecodeSound(folder.Path("copy #2 50%.wav")) == DecodeSound(folder.Path("Größe #1 100%.wav")));
}

TEST_F(ItemTest, LeavesTheTargetAloneUntilTheGraphIsReady)
{
    folder.Make("song.wav", "-f lavfi -i sine=duration=1");
    ASSERT_EQ(Add(folder.WidePath("song.wav")), S_OK);
    SetProfile(GetItem(), KMT_PROFILETYPE_AUDIO_WAVE);
    // The source is fine here and the folder of the target does not exist, so the error must name
    // the encoder's side.
    EXPECT_TRUE(FAILED(Convert(folder.WidePath("missing/song.wav"))));
    EXPECT_EQ(GetError(), KMT_Error_BuildEncoderGraph);

    // The item was added while its file was there and still refers to it, so the loss is noticed
    // only when the processor runs.
    std::filesystem::remove(folder.Path("song.wav"));
    std::ofstream(folder.Path("old.wav")) << "old";
    // Built by hand, as the item is to be run against a target that already has contents. The new
    // progress object is also stored in the fixture, where GetError can find the outcome.
    CKMItemProcessorFile processor(progress = Make<CTranscoderProgress>().p, GetItem(),
                                   GetItem()->GetSourceUri().c_str(), folder.WidePath("old.wav").c_str());
    EXPECT_EQ(Run(processor), E_FAIL);
    EXPECT_EQ(GetError(), KMT_Error_CannotUseSource);
    // Still the three bytes of "old": a source that cannot be opened must not cost the user the
    // existing file.
    EXPECT_EQ(std::filesystem::file_size(folder.Path("old.wav")), 3u);
}

TEST_F(ItemTest, WritesIntoTheClientsStream)
{
    folder.Make("song.wav", "-f lavfi -i sine=duration=1 -metadata title=Tone");
    ASSERT_EQ(Add(folder.WidePath("song.wav")), S_OK);
    for (const wchar_t* const type : {KMT_PROFILETYPE_AUDIO_FLAC, KMT_PROFILETYPE_AUDIO_AAC})
    {
        SetProfile(GetItem(), type);
        CComPtr<IStream> stream;
        // STGM_CREATE empties the file, so the second format does not write over the remains of
        // the first.
        ASSERT_EQ(SHCreateStreamOnFileW(folder.WidePath("stream").c_str(), STGM_CREATE | STGM_READWRITE, &stream),
                  S_OK);
        GetOption<IKMTranscoderOptionSetOutputStream>(GetItem(), KMT_OPTION_SETOUTPUTSTREAM)->SetOutputStream(stream);
        // The name is empty, as the output goes to the stream set on the item.
        ASSERT_EQ(Convert(L""), S_OK);
        EXPECT_NEAR(SecondsOfSound(folder.Path("stream")), 1, 0.1);
        EXPECT_EQ(AskAbout(folder.Path("stream"), "format_tags=title"), "Tone");
    }
}

TEST_F(ItemTest, EncodesAacInTwoPasses)
{
    folder.Make("song.wav", "-f lavfi -i sine=duration=4 -metadata title=Tone");
    ASSERT_EQ(Add(folder.WidePath("song.wav")), S_OK);
    CComObject<TwoPassProfile>* made = nullptr;
    ASSERT_EQ(CComUtils::CreateComObject(&made), S_OK);
    CComPtr<CComObject<TwoPassProfile>> profile;
    // Attach adds no reference of its own, so the object must come with one already counted, which
    // profile then releases.
    profile.Attach(made);
    // SetProfile also returns the profile it chose. That one becomes the inner profile, and the
    // wrapper takes its place on the item below.
    profile->inner = SetProfile(GetItem(), KMT_PROFILETYPE_AUDIO_AAC);
    ASSERT_EQ(profile->inner->GetAudioStreamProperties(0, &profile->general), S_OK);
    ASSERT_EQ(GetOption<IKMTranscoderOptionGenericProfile>(GetItem(), KMT_OPTION_GENERICPROFILE)->SetProfile(profile.p),
              S_OK);
    // Seconds 1 to 3 of the four. Both passes have to read this same part, and two seconds are
    // expected at the end.
    GetOption<IKMTranscoderOptionRange>(GetItem(), KMT_OPTION_RANGE)->SetRange(10'000'000, 30'000'000);

    const OwnTemporaryFiles temporaryFiles;
    // Counts the files in the temporary folder whose names start with AAC. The number is taken
    // before and after, so that files left behind by the passes show up.
    const auto countPassFiles = [] {
        const std::filesystem::directory_iterator files(Utf8FromWide(GetTempFolder()));
        return std::count_if(begin(files), end(files),
                             [](const auto& file) { return file.path().filename().native().starts_with("AAC"); });
    };
    const auto before = countPassFiles();
    double lastOfFirstPass = 0;
    // Keeps the progress for as long as there is no target file. The last value kept is from
    // before the encoder wrote any output, so it belongs to the first pass and may not exceed half
    // of the whole.
    controller.onPoll = [&] {
        if (!std::filesystem::exists(folder.Path("song.m4a")))
            lastOfFirstPass = GetProgress();
    };
    ASSERT_EQ(Convert(folder.WidePath("song.m4a")), S_OK);
    EXPECT_LE(lastOfFirstPass, 0.5);
    EXPECT_EQ(GetProgress(), 1.0);
    // What the first pass wrote down for the second has to be gone once the conversion is over.
    EXPECT_EQ(countPassFiles(), before);
    EXPECT_NEAR(SecondsOfSound(folder.Path("song.m4a")), 2, 0.1);
    EXPECT_EQ(AskAbout(folder.Path("song.m4a"), "format_tags=title"), "Tone");
}
