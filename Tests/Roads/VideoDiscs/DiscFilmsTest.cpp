// What comes out of DVDs and Blu-rays, judged by decoding it.
#include "DiscClient.h"

#include "Interfaces/KMTVideoDiscs.h"
#include "Support/PackTimes.h"
#include "Support/PictureSubtitles.h"

#include <sys/resource.h>

namespace
{
// What Run gives when exactly one job ran and went well. Tests with two or more jobs compare with
// Results(count, "Finished") instead.
const Results Finished{"Finished"};

// Rows fill this by position, so a new field has to go behind the others and have a default, or
// the existing rows change their meaning.
struct FilmRow
{
    const char* disc;
    // Counts from 0, title first and then the angle if there is one, while file names count from
    // 1: {2, 1} becomes "Title 3 Angle 2".
    TranscoderDriver::Path item;
    // The ending also chooses the container: "mkv" asks for MKV, anything else for MP4.
    std::string file;
    const char* pictures;
    // Seconds from the start of the range, not of the title. A range from 1.4 turns the chapters
    // at 1.84 and 3.76 into 0.44 and 2.36, and the one it begins in into 0.
    std::vector<double> chapters;
    int width, height;
    double aspect, rate = 25;
    double start = 0, stop = -1;
    // 2 adds an average bitrate and a second encoding pass; with any other value the settings stay
    // as Choose makes them.
    int passes = 1;
};
// GoogleTest finds this by its name and argument, so it must stay in the namespace of FilmRow.
// Without it a failing row would be shown as raw bytes.
void PrintTo(const FilmRow& row, std::ostream* out)
{
    *out << row.disc << " " << row.file << " " << row.pictures;
}
// In the form that GetPictures returns. At 25 pictures per second the scenes of Whole change at 46
// / 25 = 1.84 s and 94 / 25 = 3.76 s. Range is Whole from 1.4 to 4.4 s: 1.4 * 25 = 35 is its first
// picture, and 4.4 * 25 = 110 is the first one left out. The two angles differ in pictures 30 to
// 75 alone.
constexpr char Whole[] = "r0-45 g46-93 b94-149", FirstAngle[] = "r0-29 g30-75 b76-105",
               SecondAngle[] = "r0-29 m30-75 b76-105", Range[] = "r35-45 g46-93 b94-109";
// The rates also explain chapters in the table: 46 pictures at FilmRate last 1.92 s, and 34 at
// NtscRate last 1.134 s.
constexpr double Narrow = 4 / 3., Wide = 16 / 9., FilmRate = 24000 / 1001., NtscRate = 30000 / 1001.;
// A range from 2.8 to 3.6 holds pictures 70 to 89, and the chapter at 3.04 moves to 0.24. In 00004
// the second scene begins with g7 right behind the 45 pictures of the first, so 1.92 s, which is
// picture 48, shows g10, and the 50 pictures from there end with g59.
const FilmRow Films[] = {
    {"pal", {0}, "Title 1.mp4", Whole, {0, 1.84, 3.76}, 352, 288, Narrow},
    {"pal.iso", {0}, "Title 1.mkv", Whole, {0, 1.84, 3.76}, 352, 288, Narrow, 25, 3, 2}, // no range
    {"pal/VIDEO_TS", {1}, "Title 2.mp4", "y0-29 c30-59", {0, 1.2}, 720, 576, Wide},
    {"pal.iso", {1}, "Title 2.mkv", "y0-29 c30-59", {0, 1.2}, 720, 576, Wide},
    {"pal", {2, 0}, "Title 3 Angle 1.mp4", FirstAngle, {0, 1.2, 3.04}, 352, 288, Narrow},
    {"pal.iso", {2, 1}, "Title 3 Angle 2.mkv", SecondAngle, {0, 1.2, 3.04}, 352, 288, Narrow},
    {"pal", {2, 1}, "Title 3 Angle 2.mp4", "m70-75 b76-89", {0, 0.24}, 352, 288, Narrow, 25, 2.8, 3.6},
    {"pal", {0}, "Title 1.mkv", Range, {0.44, 2.36}, 352, 288, Narrow, 25, 1.4, 4.4, 2},
    {"ntsc", {0}, "Title 1.mp4", "r0-45 g46-93", {0, 1.92}, 352, 480, Narrow, FilmRate},
    {"ntsc.iso", {0}, "Title 1.mkv", "r0-45 g46-93", {0, 1.92}, 352, 480, Narrow, FilmRate},
    {"home", {0}, "Title 1.mp4", Whole, {0, 1.134, 3.537}, 352, 480, Narrow, NtscRate},
    {"bluray", {0}, "00001.mp4", Whole, {0, 1.84, 3.76}, 320, 180, Wide},
    {"bluray.iso", {0}, "00001.mkv", Range, {0.44, 2.36}, 320, 180, Wide, 25, 1.4, 4.4, 2},
    {"bluray/BDMV", {1, 0}, "00002-1.mp4", FirstAngle, {0, 1.2, 3.04}, 320, 180, Wide},
    {"bluray.iso", {1, 1}, "00002-2.mkv", SecondAngle, {0, 1.2, 3.04}, 320, 180, Wide},
    {"bluray", {1, 1}, "00002-2.mp4", "m70-75 b76-89", {0, 0.24}, 320, 180, Wide, 25, 2.8, 3.6},
    {"bluray.iso", {2}, "00003.mp4", "r41-45 g46-93 b94-100", {0}, 320, 180, Wide},
    {"bluray", {3}, "00004.mp4", "r0-44 g7-95", {0}, 320, 180, Wide},
    {"bluray", {3}, "00004.mp4", "g10-59", {}, 320, 180, Wide, 25, 1.92, 3.92},
};

class DiscFilms : public testing::TestWithParam<FilmRow>
{
};
// Converts one row's item and decodes the file. The pictures carry their scene and number, so a
// lost, doubled or swapped one changes the text that GetPictures makes, and the tones show whether
// the sound belongs to them.
TEST_P(DiscFilms, HoldEachPictureOnceWithItsSound)
{
    const FilmRow& row = GetParam();
    DiscClient client{std::string(row.disc)};
    ASSERT_EQ(client.opened, S_OK);
    const Settings passes{{KMTVideoProperty::BitrateMode, L"BitrateMode.Average"},
                          {KMTVideoProperty::Bitrate, 400000},
                          {KMTGeneralProperty::EncodingPass, 2}};
    client.Choose(row.item, row.file.ends_with("mkv"), row.passes == 2 ? passes : Settings(), row.start, row.stop);
    ASSERT_EQ(client.Run(), Finished);
    const Film film = client.Result(row.file);
    // Has to stop the test on failure: the lines below read pictures[0], which exists once the
    // text equals a row's, as none of those is empty.
    ASSERT_EQ(GetPictures(film), row.pictures);
    EXPECT_EQ(film.pictures[0].width, row.width);
    EXPECT_EQ(film.pictures[0].height, row.height);
    EXPECT_NEAR(film.aspect, row.aspect, 0.01);
    // No stream was chosen, just the title, and then a single sound in the first language is
    // expected.
    ExpectSoundWithPictures(film, {0}, row.rate);
    ExpectChapters(film, row.chapters);
}
INSTANTIATE_TEST_SUITE_P(Items, DiscFilms, testing::ValuesIn(Films));

// Between them the clock pauses or jumps, and the first picture of the second may have been missed.
TEST(DvdRecordings, InOneVobStayInStep)
{
    // Items count from 0, so these are the second and third title.
    for (const LONG title : {1, 2})
    {
        DiscClient client{std::string("home")};
        client.Choose({title});
        ASSERT_EQ(client.Run(), Finished);
        const Film film = client.Result("Title " + std::to_string(title + 1) + ".mp4");
        ASSERT_EQ(GetPictures(film), "y0-45 c46-105");
        // 106 pictures at NtscRate last about 3.54 s. A pause or jump of the clock that went into
        // the film would put the last picture later.
        EXPECT_LT(film.pictures.back().time, 5);
        // 0.734 s is 22 pictures at NtscRate, so this chapter starts inside the first scene and
        // not at the change of scene.
        ExpectChapters(film, {0, 0.734});
        // Checks the tones alone, since ExpectSoundWithPictures would also demand evenly spaced
        // pictures and a sound that ends with them.
        ExpectTones(film.sounds.begin()->second, film, 0, NtscRate);
    }
}

// A picture stands until the next one that there is, in parts of the title too.
TEST(DvdRecordings, ThatLackPicturesKeepAllOthers)
{
    // Picture n is due at n / NtscRate, and 61 to 119 are missing. So 2.5 to 3.5 s lies wholly in
    // the gap and shows picture 60 from before it. From 3.5 to 4.5 s, 60 stands until 120 comes at
    // 4.004 s, and the last, 134, comes at 4.471 s, which is 0.971 in the film.
    const struct
    {
        double start, stop;
        const char* pictures;
        double last; // since when it stands
    } rows[] = {
        {0, -1, "m0-34 m36-60 m120-144 m146-149", 4.971},
        {1.5, 3.5, "m45-60", 0.501},
        {2.5, 3.5, "m60-60", 0},
        {3.5, 4.5, "m60-60 m120-134", 0.971},
    };
    for (const auto& row : rows)
    {
        SCOPED_TRACE(row.start);
        DiscClient client{std::string("home")};
        client.Choose({3}, false, {}, row.start, row.stop);
        client.Use({3, 0}); // without sound, which would tell a length of its own
        ASSERT_EQ(client.Run(), Finished);
        const Film film = client.Result("Title 4.mp4");
        ASSERT_EQ(GetPictures(film), row.pictures);
        EXPECT_NEAR(film.pictures.front().time, 0, 0.02);
        // GetDifferent keeps the first of equal pictures that span more than 0.9 s, so this is the
        // time since when the last one stands, even if the film repeats it.
        EXPECT_NEAR(GetDifferent(film).back().time, row.last, 0.02);
        // The whole title is 150 pictures long, 150 / NtscRate = 5.005 s, although some of them
        // are missing. A range must keep its full length even if it ends in a gap.
        EXPECT_NEAR(film.length, row.stop < 0 ? 5.005 : row.stop - row.start, 0.02);
    }
    DiscClient client{std::string("home")};
    // Makes the chapters of the title items that can be chosen, so it comes before they are
    // configured. They stand behind the title's streams, here from 2 on.
    client.Option<IKMTranscoderOptionSpliteByChapter>(KMT_OPTION_SPLITEBYCHAPTER, {3})->SetSplitByChapter(1);
    client.Choose({3, 2});
    client.Choose({3, 3});
    ASSERT_EQ(client.Run(), Results(2, "Finished"));
    EXPECT_EQ(GetPictures(client.Result("Title 4 Chapter 1.mp4")), "m0-33");
    // The missing picture 35 follows directly on the chapter's first one, so 34 stands alone in
    // the text.
    EXPECT_EQ(GetPictures(client.Result("Title 4 Chapter 2.mp4")), "m34-34 m36-60 m120-144 m146-149");
}

TEST(DvdTimes, WithAWrongBitLoseNothing)
{
    for (const uint8_t stream : {PicturePacks, SoundPacks})
        for (const int bit : {16, 20, 29})
        {
            SCOPED_TRACE(testing::Message() << int{stream} << " " << bit);
            // A fresh copy for each round, as the wrong bits would otherwise add up.
            const DiscCopy copy("pal");
            // Turns the bit in the middle of the second file, so there are good times before and
            // behind it. The film must then equal the one from an undamaged disc.
            copy.Patch(L"VIDEO_TS/VTS_01_2.VOB",
                       [&](std::string& vob) { TurnTimeBit(vob, vob.size() / 2, stream, bit); });
            DiscClient client("pal", copy / L"");
            client.Choose({0});
            ASSERT_EQ(client.Run(), Finished);
            const Film film = client.Result("Title 1.mp4");
            EXPECT_EQ(GetPictures(film), Whole);
            ExpectSoundWithPictures(film, {0});
        }
}

// Picture numbers run on through the title, so a picture lost or doubled where two chapters meet
// shows at the end of one text or the start of the next: r0-45, then g46-93.
TEST(DvdChapters, TogetherHoldEachPictureOnce)
{
    const struct
    {
        std::string disc;
        LONG firstChapter; // behind the streams
        std::vector<const char*> pictures;
        double rate;
    } rows[] = {{"pal", 4, {"r0-45", "g46-93", "b94-149"}, 25}, {"ntsc", 2, {"r0-45", "g46-93"}, FilmRate}};
    for (const auto& row : rows)
    {
        DiscClient client(row.disc);
        client.Option<IKMTranscoderOptionSpliteByChapter>(KMT_OPTION_SPLITEBYCHAPTER, {0})->SetSplitByChapter(1);
        // Each chapter is a job of its own with its own file, whose pictures and sound start at 0
        // again.
        for (size_t i = 0; i < row.pictures.size(); ++i)
            client.Choose({0, row.firstChapter + static_cast<LONG>(i)});
        ASSERT_EQ(client.Run(), Results(row.pictures.size(), "Finished"));
        for (size_t i = 0; i < row.pictures.size(); ++i)
        {
            SCOPED_TRACE(row.pictures[i]);
            const Film film = client.Result("Title 1 Chapter " + std::to_string(i + 1) + ".mp4");
            EXPECT_EQ(GetPictures(film), row.pictures[i]);
            ExpectSoundWithPictures(film, {0}, row.rate);
        }
    }
}

TEST(DiscSounds, ComeAsChosenAndOrderedWithTheirLanguages)
{
    const struct
    {
        std::string disc, file;
        std::vector<LONG> streams;
        // -1 leaves the order to the transcoder. In the Blu-ray row with -1 and 0 just the second
        // sound is given a place, and it then comes before the first.
        LONG orderOfFirst, orderOfSecond;
        // The languages by tone, in the order of the film's tracks. They are checked apart from
        // the names in the next field, so sounds that swap places without their labels are
        // noticed.
        std::vector<int> heard;
        const char* languages;
    } rows[] = {
        {"pal", "Title 1.mp4", {0, 1, 2}, -1, -1, {0, 1}, "eng deu"},
        {"pal", "Title 1.mp4", {0, 1, 2}, 1, 0, {1, 0}, "deu eng"},
        {"pal", "Title 1.mp4", {0, 2}, -1, -1, {1}, "deu"},
        {"bluray", "00001.mp4", {0, 1, 2}, -1, 0, {1, 0}, "deu eng"},
        {"bluray", "00001.mp4", {0, 2}, -1, -1, {1}, "deu"},
    };
    for (const auto& row : rows)
    {
        SCOPED_TRACE(row.disc + " " + row.languages);
        DiscClient client(row.disc);
        // 1.6 to 2.4 s are pictures 40 to 59, across the change of scene at 46, so the tone has to
        // change within the range.
        client.Choose({0}, false, {}, 1.6, 2.4);
        for (const LONG stream : row.streams)
            client.Use({0, stream});
        client.Option<IKMTranscoderOptionSetOrder>(KMT_OPTION_SETORDER, {0, 1})->SetOrder(row.orderOfFirst);
        client.Option<IKMTranscoderOptionSetOrder>(KMT_OPTION_SETORDER, {0, 2})->SetOrder(row.orderOfSecond);
        ASSERT_EQ(client.Run(), Finished);
        const Film film = client.Result(row.file);
        EXPECT_EQ(film.languages, row.languages);
        ExpectSoundWithPictures(film, row.heard);
    }
}

TEST(DiscSounds, BecomeSoundFilesWithoutSlippingAtJoints)
{
    const struct
    {
        std::string disc;
        TranscoderDriver::Path item;
        const wchar_t* type;
        const char* file;
    } rows[] = {
        {"pal", {2, 1}, KMT_PROFILETYPE_AUDIO_MP3, "Title 3 Angle 2.mp3"},
        {"bluray", {1, 1}, KMT_PROFILETYPE_AUDIO_FLAC, "00002-2.flac"},
    };
    for (const auto& row : rows)
    {
        DiscClient client(row.disc);
        client.Use({row.item[0]});
        client.Use(row.item);
        ASSERT_EQ(client.Configure(row.item, row.type, L""), S_OK);
        ASSERT_EQ(client.Run(), Finished);
        const Film film = client.Result(row.file);
        // Seconds in the title. Only distances from the first beep are compared, 1.08 - 0.12 =
        // 0.96 for the second, so a delay that the encoder puts in front of everything does not
        // matter.
        const std::vector<double> expected{0.12, 1.08, 2.28, 3.16, 4.12};
        ASSERT_EQ(film.beeps.at(0).size(), expected.size()) << row.file;
        for (size_t i = 0; i < expected.size(); ++i)
            EXPECT_NEAR(film.beeps.at(0)[i] - film.beeps.at(0)[0], expected[i] - expected[0], 0.003) << row.file;
        // At 2 s the second angle shows scene m, the sixth in ExpectTones' list: 400 + 5 * 200 =
        // 1400. The first angle would give 600 here, for g.
        EXPECT_EQ(GetTone(film.sounds.at(0), 2), 1400);
    }
}

TEST(DiscSounds, PassThroughJointsAndStandAloneWhenNoPictureIsChosen)
{
    DiscClient client{std::string("pal")};
    client.Choose({0});
    // This names a sound but not stream 0, the pictures, so the film must hold the sound alone:
    // "aac" and no video codec.
    client.Use({0, 2});
    client.Choose(
        {2, 0}, true,
        {{KMTAudioProperty::Encoding, L"Encoding.Audio.Ac3"}, {KMTAudioProperty::PassThrough, L"PassThrough.Enabled"}});
    ASSERT_EQ(client.Run(), Results(2, "Finished"));
    EXPECT_EQ(client.Result("Title 1.mp4").codecs, "aac");
    const Film film = client.Result("Title 3 Angle 1.mkv");
    EXPECT_EQ(film.codecs, "h264 ac3");
    ASSERT_FALSE(film.beeps.empty());
    // The last beep is compared because a shift at any joint before it would still be there at the
    // end.
    EXPECT_NEAR(film.beeps.at(1).back(), film.Flashes().back(), 0.02);
}

TEST(DiscSounds, ComeFromAllClipsThatHaveThem)
{
    DiscClient client{std::string("bluray")};
    client.Choose({4});
    for (const LONG stream : {0, 1, 2})
        client.Use({4, stream});
    ASSERT_EQ(client.Run(), Finished);
    const Film film = client.Result("00005.mp4");
    // The clips last 60, 30 and 48 pictures, so the scenes change at 2.4 and 3.6 s. The times 1.2,
    // 3.0 and 4.5 below fall into one scene each.
    EXPECT_EQ(GetPictures(film), "y0-59 r0-29 g46-93");
    EXPECT_EQ(film.languages, "eng deu");
    ASSERT_EQ(film.sounds.size(), 2U);
    std::string tones;
    for (const auto& [stream, sound] : film.sounds)
        for (const double time : {1.2, 3.0, 4.5})
            tones += std::to_string(GetTone(sound, time)) + " ";
    // Track by track: the first has 400 for r and 600 for g, the second just 700 for g in the
    // other language. Where a clip lacks a sound, its track must be silent and not shift what
    // follows.
    EXPECT_EQ(tones, "0 400 600 0 0 700 ");
}

TEST(DvdSubtitle, HasItsTimePlaceAndColour)
{
    // The second range begins while it is shown.
    for (const auto& [start, time] : {std::pair{0.0, 4.4}, {4.8, 0.0}})
    {
        DiscClient client{std::string("pal")};
        client.Choose({0}, true, {}, start);
        // Stream 3 is the subtitle. Once streams are chosen one by one, pictures and sound have to
        // be named too.
        for (const LONG stream : {0, 1, 3})
            client.Use({0, stream});
        ASSERT_EQ(client.Run(), Finished);
        const Film film = client.Result("Title 1.mkv");
        EXPECT_EQ(film.languages, "eng fre");
        ASSERT_EQ(film.subpictures.size(), 1u);
        EXPECT_NEAR(film.texts[0].first, time, 0.04);
        EXPECT_EQ(film.texts[0].second, "80x20");
        const Film::Subpicture& box = film.subpictures[0];
        EXPECT_NEAR(box.length, 0.8, 0.04);
        EXPECT_EQ(box.left, 100);
        EXPECT_EQ(box.top, 200);
        // Compares the four bytes of the colour one by one, as each may be off by up to 6. A shift
        // of 8, for example, compares with 0x80.
        for (const int shift : {0, 8, 16, 24})
            EXPECT_NEAR(box.color >> shift & 0xFF, 0xFFE08020 >> shift & 0xFF, 6);
    }
}

// Their times are those of the whole title, whoever cuts the range: a box in the second second, and from 2.8 to 3.8.
TEST(DiscRanges, GetBurntSubtitlesAtTheirTimes)
{
    const MediaFolder folder;
    const CComBSTR box(WideFromUtf8(MakeBoxSubtitles(folder)));
    for (const std::string disc : {"pal", "bluray"})
        for (const wchar_t* const type : {KMT_PROFILETYPE_KAVODIGITAL_GENERIC, KMT_PROFILETYPE_VIDEO_MPEG})
        {
            SCOPED_TRACE(disc + " " + Utf8FromWide(type));
            DiscClient client{disc};
            // 2 s at 25 pictures per second make the 50 pictures expected below.
            ASSERT_EQ(client.Configure({0}, type, L"film", {}, 2.04, 4.04), S_OK);
            client.Use({0});
            const auto option = client.Option<IKMTranscoderOptionSubtitle>(KMT_OPTION_SUBTITLE, {0});
            EXPECT_EQ(option->AddSubtitleFile(box, 0, 0, 0, 0, 0), S_OK);
            EXPECT_EQ(option->AddSubtitleFile(box, 0, 1900, 1000, 0, 0), S_OK); // over before the range
            EXPECT_EQ(option->SetSubtitleEnabled(VARIANT_TRUE), S_OK);
            ASSERT_EQ(client.Run(), Finished);
            // The ending of the name depends on the profile, so this takes the one file in the
            // folder.
            const Film film(std::filesystem::directory_iterator(client.out.Path())->path());
            ASSERT_EQ(film.pictures.size(), 50u);
            for (size_t i = 0; i < film.pictures.size(); ++i)
            {
                const auto [red, green, blue] = film.pictures[i].At(132 / 720., 108 / 576.);
                // Picture i shows the title at 2.04 + i / 25 s. So 19 is at 2.8 s, where the box
                // appears, and 44 at 3.8 s, the last that still shows it. Times counted from the
                // start of the range would put it elsewhere.
                EXPECT_EQ(red > 150 && green > 150 && blue < 110, i >= 19 && i < 45) << i;
            }
        }
}

// The second transcoder is never configured itself: it finds profiles and ranges in the tree it
// takes over from the first.
TEST(SharedDisc, GivesEachTranscoderItsOwnTitle)
{
    // They share the tree, so the second start sees another choice than the first.
    DiscClient first{std::string("pal")}, second(KMT_TRANSCODERID_DVDTOFILE);
    CComPtr<IKMTVideoDvd> disc;
    ASSERT_EQ(
        first.Source<IKMTranscoderConfiguratorSourceVideoDvd>(KMT_CONFIGURATOR_SOURCE_VIDEODVD)->get_VideoDvd(&disc),
        S_OK);
    ASSERT_EQ(
        second.Source<IKMTranscoderConfiguratorSourceVideoDvd>(KMT_CONFIGURATOR_SOURCE_VIDEODVD)->put_VideoDvd(disc),
        S_OK);
    // The constructor that takes a kind opens no disc and sets no folder, so this has to be done
    // here.
    second.SetTargetFolder(second.out / L"");
    // The ranges differ as well as the angles, 30 to 34 against 35 to 39, so a mix-up of either
    // shows in the pictures.
    first.Choose({2, 0}, false, {}, 1.2, 1.4);
    first.Choose({2, 1}, false, {}, 1.4, 1.6);
    for (int round = 0; round < 6; ++round)
    {
        first.Use({2, 0}, 1);
        first.Use({2, 1}, 0);
        first.Start();
        // Changes the choice right after the first start, while that job may still be at work. It
        // must keep the choice it was started with.
        first.Use({2, 0}, 0);
        first.Use({2, 1}, 1);
        second.Start();
        ASSERT_EQ(first.Wait(), Finished);
        ASSERT_EQ(second.Wait(), Finished);
        EXPECT_EQ(GetPictures(first.Result("Title 3 Angle 1.mp4")), "g30-34");
        EXPECT_EQ(GetPictures(second.Result("Title 3 Angle 2.mp4")), "m35-39");
        // Otherwise the next round could pass on the files of this one.
        std::filesystem::remove(first.out.Path() / "Title 3 Angle 1.mp4");
        std::filesystem::remove(second.out.Path() / "Title 3 Angle 2.mp4");
    }
}

// --------------------------------------------------------------------------------------------------------- damage
void Scramble(std::string& vob)
{
    for (size_t at = 0; at < vob.size(); at += 2048)
        if (vob[at + 17] == '\xE0')
            vob[at + 20] |= 0x10;
}
// Takes the unit of 6144 bytes that holds the middle of the clip: of 100000 bytes, the one at 8 *
// 6144 = 49152. Its first 16 bytes stay, apart from the mark in the first. The clip needs 12288
// bytes or more to keep its length.
void Encrypt(std::string& clip)
{
    const size_t unit = clip.size() / 2 / 6144 * 6144;
    clip[unit] |= '\xC0';
    clip.replace(unit + 16, 6128, 6128, 'x');
}
// Rounds down to whole sectors: 10000 bytes become 4096, and a file below 4096 bytes becomes
// empty.
void Halve(std::string& bytes)
{
    bytes.resize(bytes.size() / 4096 * 2048);
}
// Clears two sectors from the middle on. From 8192 bytes on the length stays the same, so the size
// gives nothing away.
void Blank(std::string& bytes)
{
    bytes.replace(bytes.size() / 4096 * 2048, 4096, 4096, '\0');
}
// The first unit names a sector of its own as the next.
void Loop(std::string& vob)
{
    // The length has to be given, as the text would otherwise end at its first zero byte.
    vob.replace(0x407 + 314, 4, std::string("\x80\0\0\1", 4));
}

TEST(DamagedDiscs, FailAndLeaveNoFile)
{
    const struct
    {
        std::string disc;
        const wchar_t* file;
        void (*change)(std::string&); // null: the file is missing
        const char* result;
    } rows[] = {
        {"pal", L"VIDEO_TS/VTS_01_2.VOB", nullptr, "Failed 11"},
        {"pal", L"VIDEO_TS/VTS_01_2.VOB", Halve, "Failed 11"},
        {"pal", L"VIDEO_TS/VTS_01_3.VOB", [](std::string& vob) { vob.resize(vob.size() - 2048); }, "Failed 6"},
        {"pal", L"VIDEO_TS/VTS_01_1.VOB", Blank, "Failed 6"},
        {"ntsc", L"VIDEO_TS/VTS_01_1.VOB", Loop, "Failed 6"},
        {"pal", L"VIDEO_TS/VTS_01_3.VOB", Scramble, "Failed 18"},
        {"bluray", L"BDMV/STREAM/00001.m2ts", nullptr, "Failed 6"},
        {"bluray", L"BDMV/STREAM/00001.m2ts", Halve, "Failed 6"},
        {"bluray", L"BDMV/STREAM/00001.m2ts", Blank, "Failed 6"},
        {"bluray", L"BDMV/STREAM/00001.m2ts", Encrypt, "Failed 18"},
        {"bluray", L"BDMV/CLIPINF/00001.clpi", nullptr, "Failed 11"},
        {"bluray", L"BDMV/CLIPINF/00001.clpi", [](std::string& clip) { clip.resize(200); }, "Failed 11"},
    };
    // Nothing may be written to stderr until the check behind the loop, by any row.
    testing::internal::CaptureStderr();
    for (const auto& row : rows)
    {
        SCOPED_TRACE(testing::Message() << "row " << &row - rows);
        const DiscCopy copy(row.disc);
        if (row.change)
            copy.Patch(row.file, row.change);
        else
            std::filesystem::remove(Utf8FromWide(copy / row.file));
        DiscClient client(row.disc, copy / L"");
        // Each of these damages must go unnoticed at opening and come up when the job reads the
        // title.
        EXPECT_EQ(client.opened, S_OK);
        // EXPECT_EQ does not end the test, so this goes on to the next row when there is no disc
        // to work with.
        if (FAILED(client.opened))
            continue;
        client.Use({0});
        client.Configure({0}, KMT_PROFILETYPE_AUDIO_WAVE, L"");
        EXPECT_EQ(client.Run(), Results{row.result});
        // Not even a part of the sound file may stay behind.
        EXPECT_TRUE(std::filesystem::is_empty(client.out.Path()));
    }
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST(DamagedDiscs, TablesAreTakenFromTheBackupOrRefused)
{
    const DiscCopy copy("pal");
    // Keeps the length but clears the contents, so the third chapter can only come from the
    // backup.
    copy.Patch(L"VIDEO_TS/VTS_01_0.IFO", [](std::string& tables) { tables.assign(tables.size(), '\0'); });
    EXPECT_TRUE(DiscClient("pal", copy / L"").Item({0, 6})); // its third chapter
    const DiscCopy bluRay("bluray");
    bluRay.Patch(L"BDMV/PLAYLIST/00001.mpls", [](std::string& list) { list[list.size() - 12] = 9; }); // a mark's item
    bluRay.Patch(L"BDMV/PLAYLIST/00002.mpls", Halve);
    DiscClient client("bluray", bluRay / L"");
    LONG count = 0;
    client.Option<IKMTranscoderOptionChapters>(KMT_OPTION_CHAPTERS, {0})->GetChapterCount(&count);
    // The title has three chapters; the one whose mark names an item that is not there is dropped,
    // and the others stay.
    EXPECT_EQ(count, 2);
    client.Item({})->GetChildCount(&count);
    // Of the five titles the one with the cut playlist is missing, and the disc still opens.
    EXPECT_EQ(count, 4);
    // The list of titles lies behind the end of both copies.
    for (const wchar_t* const file : {L"VIDEO_TS/VIDEO_TS.IFO", L"VIDEO_TS/VIDEO_TS.BUP"})
        copy.Patch(file, [](std::string& tables) { tables[0xC5] = 1; });
    EXPECT_TRUE(FAILED(DiscClient("pal", copy / L"").opened));
}

TEST(DamagedDiscs, AreRefusedWhereANameInAnImageHasNoEnd)
{
    const DiscCopy copy("pal.iso");
    copy.Patch(L"pal.iso", [](std::string& image) {
        const size_t length = image.find(std::string("\0\0\x08VIDEO_TS", 11)); // of what stands before the name
        // Leaves just the lambda on failure. Patch then writes the image back unchanged and the
        // test goes on, already marked as failed.
        ASSERT_NE(length, image.npos);
        image.replace(length, 2, "\xFF\xFF");
    });
    EXPECT_TRUE(FAILED(DiscClient("pal", copy / L"pal.iso").opened));
}

TEST(DamagedDiscs, AreRefusedWithoutMuchMemoryWhereATableOfAnImageClaimsToBeLong)
{
    for (const auto& [disc, folder] : {std::pair("pal", "VIDEO_TS"), std::pair("bluray", "PLAYLIST")})
    {
        const std::string file = std::string(disc) + ".iso";
        const DiscCopy copy(file);
        copy.Patch(WideFromUtf8(file), [&](std::string& image) {
            // Both folder names have eight letters, which is the 8 before them.
            const size_t name = image.find(std::string("\0\0\x08", 3) + folder);
            ASSERT_NE(name, image.npos);
            image[name - 13] = '\x3F'; // the length of its table: 1 GB
        });
        // With 2 GB the claimed table would fit into the image, so comparing it with the file's
        // size is not enough to refuse it.
        std::filesystem::resize_file(copy.Path() / file, 2LL << 30);
        rusage before, after;
        getrusage(RUSAGE_SELF, &before);
        EXPECT_TRUE(FAILED(DiscClient(disc, copy / WideFromUtf8(file)).opened)) << disc;
        getrusage(RUSAGE_SELF, &after);
        // ru_maxrss is the highest use so far, in KB on Linux, so memory that was freed again
        // before the second call still counts. Reading the claimed table whole would add about a
        // million.
        EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 200'000) << "KB";
    }
}

// Small files may stand in the tables of an image, and nobody needs them.
TEST(DamagedDiscs, OpenWithoutAFileBesideTheFoldersOfABluRay)
{
    const DiscCopy copy("bluray");
    std::filesystem::remove(copy.Path() / "BDMV/index.bdmv");
    const TempFolder image;
    const std::string path = image.Path() / "disc.iso";
    ASSERT_EQ(RunTool("genisoimage -quiet -udf -o " + path + " " + copy.Path().native()), "");
    EXPECT_EQ(DiscClient("bluray", WideFromUtf8(path)).opened, S_OK);
}

// The reverse of Number, highest byte first: 01 02 gives 258. The cast keeps bytes from 0x80 on
// from becoming negative and filling the upper bits.
size_t GetNumber(const std::string& bytes, size_t at, int size)
{
    size_t value = 0;
    for (const char byte : bytes.substr(at, size))
        value = value << 8 | static_cast<uint8_t>(byte);
    return value;
}

// 99 titles with nine angles of 999 chapters; each has a chain with 255 cells, which are all the one with a jump.
TEST(DamagedDiscs, AreRefusedSoonWhenTheyNameTheSameCellsAgainAndAgain)
{
    const DiscCopy copy("home");
    copy.Patch(L"VIDEO_TS/VIDEO_TS.IFO", [](std::string& tables) {
        std::string titles = Number(99, 2) + Number(0, 6);
        // In the number, 0009 are the angles, 03E7 the 999 chapters, and 03 the title set whose
        // tables are changed below.
        for (int i = 0; i < 99; ++i)
            titles += Number(0x0009'03E7'0000'0301, 8) + Number(0, 4);
        SetTable(tables, 0xC4, titles);
    });
    copy.Patch(L"VIDEO_TS/VTS_03_0.IFO", [](std::string& tables) {
        // Both places are read before SetTable points 0xCC at the new table. The cell copied next
        // is the second of the old chain, each being 24 bytes long.
        const size_t old = GetNumber(tables, 0xCC, 4) * 2048, chain = old + GetNumber(tables, old + 12, 4);
        const std::string cell = tables.substr(chain + GetNumber(tables, chain + 0xE8, 2) + 24, 24);
        // 11 + 4 * 999 is the offset of the last byte: 12 bytes of header and 4 for each chapter,
        // counted from 0.
        std::string chapters = Number(1, 2) + Number(0, 2) + Number(11 + 4 * 999, 4) + Number(12, 4);
        std::string chains = Number(999, 2) + Number(0, 6);
        for (int i = 1; i <= 999; ++i)
        {
            chapters += Number(i, 2) + Number(1, 2);
            // All 999 entries give the same offset, just behind the 8 bytes of header and 8 for
            // each entry, so a single chain stands for all. Followed blindly, 99 * 9 * 999 * 255
            // makes about 227 million cells.
            chains += Number(0, 4) + Number(8 + 8 * 999, 4);
        }
        // 0x1FF means one program and 255 cells. The offsets follow from the lengths: 4 + 0xE2 + 3
        // * 2 = 0xEC is where the final '\1' stands, and the cells begin behind it at 0xED.
        chains +=
            Number(0x1FF, 4) + tables.substr(chain + 4, 0xE2) + Number(0xEC, 2) + Number(0xED, 2) + Number(0, 2) + '\1';
        for (int i = 0; i < 255; ++i)
            chains += cell;
        SetTable(tables, 0xC8, chapters);
        SetTable(tables, 0xCC, chains);
    });
    EXPECT_TRUE(FAILED(DiscClient("home", copy / L"").opened));
}

TEST(DamagedDiscs, EncryptedOnesAndOthersAreNotOpened)
{
    const DiscCopy dvd("pal"), bluRay("bluray");
    // Here the marks already show at opening, unlike those in VTS_01_3.VOB above, which come up
    // during the work.
    dvd.Patch(L"VIDEO_TS/VTS_02_1.VOB", Scramble);
    std::filesystem::create_directory(bluRay.Path() / "AACS");
    bluRay.Write(L"AACS/Unit_Key_RO.inf", std::string(2048, '\0'));
    testing::internal::CaptureStderr();
    EXPECT_EQ(DiscClient("pal", dvd / L"").opened, KMT_E_DISC_COPY_PROTECTED);
    EXPECT_EQ(DiscClient("bluray", bluRay / L"").opened, KMT_E_DISC_COPY_PROTECTED);
    // The first argument just picks the transcoder when a path is given, so this offers Blu-rays
    // to the one for DVDs, and the next loop does the reverse.
    for (const std::wstring& path : {TestDisc("bluray"), TestDisc("bluray.iso"), TestDisc("made"), TestDisc("none")})
        EXPECT_TRUE(FAILED(DiscClient("pal", path).opened));
    for (const std::wstring& path : {TestDisc("pal"), TestDisc("pal.iso"), TestDisc("made"), TestDisc("none")})
        EXPECT_TRUE(FAILED(DiscClient("bluray", path).opened));
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}
} // namespace
