// What comes out of timelines, judged by decoding it.
#include "Support/TimelineClient.h"

#include "KMTTranscoder/Options/MetadataKeys.h"

#include <algorithm>
#include <thread>

namespace
{
using Rendering = TimelineClient;

// Compares the beeps of one stream by count, then one by one in order. ASSERT leaves only this
// helper, so the calling test goes on after a mismatch; the size check keeps the loop within both
// lists.
void ExpectBeeps(const Film& film, int stream, const std::vector<double>& expected, double tolerance = 0.002)
{
    ASSERT_TRUE(film.beeps.contains(stream));
    const std::vector<double>& beeps = film.beeps.at(stream);
    ASSERT_EQ(beeps.size(), expected.size());
    for (size_t i = 0; i < beeps.size(); ++i)
        EXPECT_NEAR(beeps[i], expected[i], tolerance) << "beep " << i;
}

// Counts white pixels along a row and a column through (80, 60) and wants about 40 in both, so a
// film stretched in one direction fails. The 52 samples each way run from 26 before the centre to
// 25 after it, so the picture must be at least 106 wide and 86 high.
void ExpectRoundCircleOnGreen(const Picture& picture)
{
    // The first colour byte is enough to tell white from the green ground, whose red is near zero.
    const auto isWhite = [&](int x, int y) {
        return picture.rgb[static_cast<size_t>(y * picture.width + x) * 3] > 128;
    };
    int across = 0, down = 0;
    for (int i = -26; i < 26; ++i)
    {
        across += isWhite(80 + i, 60);
        down += isWhite(80, 60 + i);
    }
    EXPECT_NEAR(across, 40, 2);
    EXPECT_NEAR(down, 40, 2);
    const std::array color = picture.At(0.25, 0.8);
    EXPECT_NEAR(color[1], 192, 8);
    EXPECT_LT(std::max(color[0], color[2]), 12);
}

// Cuts eight pieces from seven clips that differ in picture and sound format, and checks film
// pictures against the source picture on show at the same moment. The expected numbers and beeps
// come from decoding the sources themselves.
TEST_F(Rendering, JoinsFilmsOfAllKindsExactly)
{
    // B-pictures are stored out of showing order, and -g 45 allows 1.8 s between key frames, so a
    // cut such as 2.613 s can lie well inside a group and reading has to begin earlier.
    MakeClip("hd.mp4", "-c:v libx264 -preset veryfast -bf 3 -g 45 -colorspace bt709 -c:a aac -ac 2", "25",
             "scale=1056:594:out_color_matrix=bt709");
    MakeClip("hevc.mkv", "-c:v libx265 -x265-params log-level=none:keyint=40 -c:a flac -ar 44100 -ac 1", "30000/1001");
    MakeClip("wide.mpg", "-c:v mpeg2video -flags +ilme+ildct -bf 2 -q:v 2 -c:a mp2 -ac 2", "25",
             "scale=176:144,setfield=tff");
    MakeClip("fast.ts", "-c:v libx264 -g 70 -c:a ac3 -ac 6", "50");
    MakeClip("narrow.avi", "-c:v mpeg4 -q:v 2 -g 30 -c:a libmp3lame -ar 44100", "25", "null", 120);
    MakeClip("vp9.webm", "-c:v libvpx-vp9 -deadline realtime -cpu-used 8 -g 35 -c:a libopus", "24");
    MakeTurnedClip("turned.mp4");
    // The times are in, out and place on the timeline, in seconds. The pieces lie end to end
    // except after wide.mpg, which ends at 2.4 while fast.ts starts at 2.9.
    const Pieces pieces = {
        {"hd.mp4", 2.613, 3.413, 0},       {"hevc.mkv", 1.707, 2.507, 0.8},   {"wide.mpg", 2.555, 3.355, 1.6},
        {"fast.ts", 2.745, 3.545, 2.9},    {"narrow.avi", 1.611, 2.411, 3.7}, {"vp9.webm", 2.717, 3.517, 4.5},
        {"turned.mp4", 1.809, 2.609, 5.3}, {"hd.mp4", 0.533, 1.333, 6.1},
    };
    AddJob(BothGroups(pieces), "all.mp4");
    RunAll();

    const Film film(Out("all.mp4"));
    // 6.9 s at 25 per second are 172.5 pictures. The middle of picture 172 falls exactly on the
    // end and doesn't count, which leaves 0 to 171.
    ASSERT_EQ(film.pictures.size(), 172u); // middles before 6.9 s
    std::vector<double> beeps;
    for (const Piece& piece : pieces)
    {
        SCOPED_TRACE(piece.file);
        const Film source(folder.Path(piece.file));
        // Adding this turns a source time into a timeline time. In points count from the start of
        // the file, whose own clock may not begin at zero, so that start is taken off too. With a
        // start of 0, hevc.mkv gets 0.8 - 1.707 = -0.907.
        const double toTimeline =
            piece.place - piece.in - std::stod(AskAbout(folder.Path(piece.file), "format=start_time"));
        // The slack moves both borders slightly earlier, so a middle on a border goes to the piece
        // that begins there whatever the rounding: picture 72 has its middle at 2.9 and belongs to
        // fast.ts.
        const auto isInside = [&](double time) {
            return time >= piece.place - 1e-6 && time < piece.place + piece.out - piece.in - 1e-6;
        };
        for (size_t n = 0; n < film.pictures.size(); ++n)
        {
            const double middle = (static_cast<double>(n) + 0.5) / 25;
            if (!isInside(middle))
                continue;
            // The first source picture that starts after the middle follows the one on show, so
            // its index from zero equals the number, from one, of the visible picture: if index 66
            // is the first later one, picture 66 is on show.
            const auto later = std::ranges::find_if(
                source.pictures, [&](const Picture& picture) { return picture.time + toTimeline > middle; });
            // narrow.avi fills 120 of the film's 160 columns, so its number is looked for at 0.75
            // of the usual width.
            EXPECT_EQ(NumberOf(film.pictures[n], piece.file == "narrow.avi" ? 0.75 : 1),
                      later - source.pictures.begin())
                << n;
            EXPECT_NEAR(film.pictures[n].time, static_cast<double>(n) / 25, 1e-4);
            EXPECT_FALSE(film.pictures[n].isInterlaced);
            // A piece covers 20 pictures, so every tenth gives two shape checks per piece.
            if (n % 10 == 0)
                ExpectRoundCircleOnGreen(film.pictures[n]);
        }
        for (const double beep : source.beeps.begin()->second)
            if (isInside(beep + toTimeline))
                beeps.push_back(beep + toTimeline);
    }
    // One beep per piece makes sure that the comparison below tests the sound of every piece.
    EXPECT_EQ(beeps.size(), pieces.size());
    ExpectBeeps(film, 1, beeps);
    // The gap runs from 2.4 to 2.9 s: picture 60 has its middle at 2.42, picture 71 at 2.86.
    for (size_t n = 60; n < 72; ++n)
        EXPECT_LT(film.pictures[n].At(0.5, 0.66)[1], 8) << "the gap, picture " << n;
    EXPECT_LT(film.pictures[100].At(0.05, 0.8)[1], 8) << "the bar beside the narrow clip";
}

TEST_F(Rendering, NearestPictureOrSilenceStandsInForWhatAClipLacks)
{
    // trim leaves the pictures 41 to 90, from 1.6 to 3.6 s, while the sound keeps its beep at 1.0
    // s, before the first picture.
    MakeClip("late.mkv", "-c:v libx264 -fps_mode vfr -c:a flac", "25", "trim=1.6:3.6");
    // The pictures 11 to 85 are dropped, so number 10 has to stay on show until 86 begins at 3.4
    // s.
    MakeClip("still.mkv", "-c:v libx264 -g 1 -fps_mode vfr -c:a flac", "25", "select='not(between(n,10,84))'");
    // The clock of this file starts near 5000 s, yet in and out points still count from its
    // beginning.
    MakeClip("rising.ts", "-c:v libx264 -g 20 -c:a mp2 -output_ts_offset 5000");
    AddJob(VideoGroup({{"late.mkv", 1.48, 1.72},
                       {"late.mkv", 3.52, 3.68},
                       {"late.mkv", 3.8, 3.88},
                       {"still.mkv", 3.32, 3.48},
                       {"rising.ts", 2.41, 2.49}}) +
               AudioGroup({{"late.mkv", 3.9, 4.2}, {"late.mkv", 0.9, 1.4}}),
           "a.mkv");
    RunAll();
    const Film film(Out("a.mkv"));
    // The first piece has middles at 1.50, 1.54 and 1.58, before the first picture, and they get
    // 41 just as 1.62 does. The second and third pieces run past the last picture and repeat 90.
    // The video pieces make 18 pictures, but the sound lasts 0.8 s or 20 pictures, so two black
    // ones, read as 0, fill the end.
    EXPECT_EQ(Numbers(film),
              (std::vector{41, 41, 41, 41, 42, 43, 89, 90, 90, 90, 90, 90, 10, 10, 86, 87, 61, 62, 0, 0}));
    // The first sound piece takes 0.3 s and has no beep. The second starts 0.1 s before the one at
    // 1.0 s, which puts it at 0.4 s, where picture 10 begins.
    ExpectBeeps(film, 1, {film.pictures.at(10).time}, 0.003);
}

TEST_F(Rendering, LosslessSoundIsJoinedBitForBit)
{
    // Noise differs from sample to sample and between the channels, so a part that is shifted by
    // one sample or has its channels swapped doesn't match.
    const std::string noise = "-f lavfi -i \"aevalsrc='random(0)-0.5|random(1)*0.6':s=44100:d=8\" -sample_fmt s16";
    const std::string flac = DecodeSound(folder.Make("a.flac", noise)),
                      wave = DecodeSound(folder.Make("b.wav", noise + " -af areverse"));
    // One sample of both channels takes 4 bytes, two of 16 bits each.
    const auto part = [](const std::string& samples, size_t first, size_t count) {
        return samples.substr(4 * first, 4 * count);
    };
    const std::string groups = AudioGroup({{"a.flac", 6.1, 7.3}, {"b.wav", 3.00001, 3.50002}, {"a.flac", 0, 0.25, 2}},
                                          "rate='44100' channels='2'") +
                               AudioGroup({{"missing.wav", 0, 1}});
    // Cuts become sample positions at 44100 per second: 6.1 s is 269010 and 1.2 s is 52920.
    // 3.00001 s is 132300.44, which becomes 132300, and 0.50001 s becomes 22050 likewise. The
    // third clip is placed at 2 s, sample 88200, so 88200 - 52920 - 22050 = 13230 silent samples
    // come before it.
    const std::string whole =
        part(flac, 269010, 52920) + part(wave, 132300, 22050) + std::string(4 * 13230, '\0') + part(flac, 0, 11025);
    const auto callback = Make<ClipCallback>();
    Register(callback->GetUnknown());
    AddJob(groups, "all.wav");
    AddJob(groups, "all.flac");
    // A range is a start and an end in units of 100 ns, here 0.5 to 2.1 s, hence 22050 samples
    // skipped and 70560 kept.
    Option<IKMTranscoderOptionRange>(AddJob(groups, "part.wav"), KMT_OPTION_RANGE)->SetRange(5'000'000, 21'000'000);
    RunAll();
    // Comparing inside EXPECT_TRUE keeps a mismatch from printing the whole binary sound.
    EXPECT_TRUE(DecodeSound(Out("all.wav")) == whole);
    EXPECT_TRUE(DecodeSound(Out("all.flac")) == whole);
    EXPECT_TRUE(DecodeSound(Out("part.wav")) == part(whole, 22050, 70560));
    EXPECT_EQ(callback->heard, Names{}) << "the second group has no track to go to";
}

// Each short piece lasts 0.0517 s, or 1.29 film pictures. Rounding piece by piece would add up: at
// one picture each, 299 pieces would take 11.96 s instead of 15.4583 s.
TEST_F(Rendering, StaysInStepOverHundredsOfClips)
{
    MakeClip("a.mov", "-c:v mpeg4 -q:v 2 -g 5 -c:a pcm_s16le", "100", "trim=0:2");
    Pieces pieces(299, {"a.mov", 0.3, 0.3517});
    pieces.push_back({"a.mov", 0.7, 1.3});
    AddJob(BothGroups(pieces), "a.mp4");
    RunAll();
    const Film film(Out("a.mp4"));
    ASSERT_EQ(film.pictures.size(), 401u); // 16.0583 s
    ExpectBeeps(film, 1, {299 * 0.0517 + 0.3});
    // At 100 pictures per second, number 101 starts together with the beep at 1.0 s. The short
    // pieces show just 31 to 36, so the search ends in the last piece.
    const auto ofBeep =
        std::ranges::find_if(film.pictures, [](const Picture& picture) { return NumberOf(picture) > 100; });
    ASSERT_NE(ofBeep, film.pictures.end());
    // A film picture lasts 40 ms and is chosen by its middle, so its start can be 20 ms away from
    // the beep; the other 2 ms are the usual tolerance for a beep.
    EXPECT_NEAR(film.beeps.at(1).at(0), ofBeep->time, 0.022);
}

TEST_F(Rendering, FormatsAreTheProfilesOrElseTheProjects)
{
    MakeClip("a.mp4");
    const Pieces pieces = {{"a.mp4", 2.6, 3.4}, {"a.mp4", 0.8, 1.2}};
    CComPtr<IKaTimeline> timeline;
    ASSERT_EQ(LoadTimelineFromUri(CComBSTR(WideFromUtf8(WriteProject(BothGroups(pieces)))), &timeline), S_OK);
    // -1 appends a new item for the same timeline object; the returned index is what Option needs
    // later.
    const auto add = [&](const std::string& target, const Settings& settings = {}) {
        EXPECT_EQ(Timelines()->AddTimeline(-1, timeline), S_OK);
        return SetTarget(target, settings);
    };
    add("square.mp4", {{Video::Width, 96}, {Video::Height, 96}, {Video::FrameRate, 50.0}});
    const LONG open = add("own.mp4"); // not what the same timeline had before
    add("a.mp3");
    const LONG other = AddJob(VideoGroup(pieces, "width='128' height='96' rate='30000/1001'") + AudioGroup(pieces) +
                                  AudioGroup({{"a.mp4", 1.9, 2.4}}),
                              "two.mkv");
    // The open item receives the profile of the 128 by 96 item and must still come out as 160 by
    // 90 at 25 per second. A profile without a format of its own may not bring along that of
    // another item's project.
    CComPtr<IKMTranscoderProfileGeneric> shared;
    Option<IKMTranscoderOptionGenericProfile>(other, KMT_OPTION_GENERICPROFILE)->GetProfile(&shared);
    Option<IKMTranscoderOptionGenericProfile>(open, KMT_OPTION_GENERICPROFILE)->SetProfile(shared);
    RunAll();

    const std::string format = "stream=width,height,r_frame_rate -select_streams v";
    EXPECT_EQ(AskAbout(Out("square.mp4"), format), "96,96,50/1");
    // 96 by 96 pixels are still shown as 16:9, so the shape has to be kept in the pixel aspect
    // ratio.
    EXPECT_NEAR(Film(Out("square.mp4")).aspect, 16 / 9., 0.01);
    EXPECT_EQ(AskAbout(Out("own.mp4"), format), "160,90,25/1");
    EXPECT_EQ(Numbers(Film(Out("own.mp4"))), Counting({{66, 85}, {21, 30}}));
    EXPECT_EQ(AskAbout(Out("two.mkv"), format), "128,96,30000/1001");
    const Film two(Out("two.mkv"));
    EXPECT_EQ(two.codecs, "h264 aac aac");
    const double start = two.pictures.at(0).time;
    // The beep at 3.0 s is 0.4 s into the first piece. The one at 1.0 s is 0.2 s into the second,
    // which begins at 0.8 s.
    ExpectBeeps(two, 1, {start + 0.4, start + 1.0}, 0.003);
    ExpectBeeps(two, 2, {start + 0.1}, 0.003);
    // Sound is stream 0 here, as there is no video. Comparing the distance between the beeps makes
    // a constant delay at the start irrelevant.
    const std::vector<double> beeps = Film(Out("a.mp3")).beeps[0];
    ASSERT_EQ(beeps.size(), 2u);
    EXPECT_NEAR(beeps[1] - beeps[0], 0.6, 0.002);
}

TEST_F(Rendering, BecomesMpegWithBurntInSubtitles)
{
    MakeClip("a.mp4");
    // The text stands from 0.8 to 1.2 s, so picture 15 at 0.6 s must be free of it and picture 25
    // at 1.0 s must show it.
    std::ofstream(folder.Path("text.srt")) << "1\n00:00:00,800 --> 00:00:01,200\nWWWW\n";
    const Pieces pieces = {{"a.mp4", 2.6, 3.4}, {"a.mp4", 0.8, 1.2}};
    const auto subtitles =
        Option<IKMTranscoderOptionSubtitle>(AddJob(BothGroups(pieces), "a.mpg"), KMT_OPTION_SUBTITLE);
    subtitles->AddSubtitleFile(CComBSTR(folder.WidePath("text.srt")), 0, 0, 0, 0, 0);
    subtitles->SetFontColor(0xFF0000);
    subtitles->SetFontSize(180);
    subtitles->SetSubtitleEnabled(VARIANT_TRUE);
    AddJob(BothGroups(pieces), "mpeg2.mpg", {{Video::Encoding, L"Encoding.Video.Mpeg2"}, {Video::FrameRate, 25.0}});
    AddJob(BothGroups(pieces), "dvd.mpg", {{Video::Encoding, L"Encoding.Video.Dvd"}, {Video::FrameRate, 25.0}});
    AddJob(BothGroups(pieces), "vcd.mpg", {{Video::Encoding, L"Encoding.Video.Vcd"}, {Video::FrameRate, 25.0}});
    RunAll();
    const Film film(Out("a.mpg"));
    ASSERT_EQ(Numbers(film), Counting({{66, 85}, {21, 30}}));
    ExpectBeeps(film, 1, {film.pictures[10].time, film.pictures[25].time}, 0.012);
    // Red has to exceed green by more than 100, which neither the white nor the green of the clip
    // does.
    const auto countRed = [](const Picture& picture) {
        int count = 0;
        for (size_t i = 0; i < picture.rgb.size(); i += 3)
            count += picture.rgb[i] > picture.rgb[i + 1] + 100;
        return count;
    };
    EXPECT_EQ(countRed(film.pictures[15]), 0);
    EXPECT_GT(countRed(film.pictures[25]), 20);
    EXPECT_NEAR(film.aspect, 16 / 9., 0.02);
    // The profile can't hold a height of 90; the open peak follows from the picture's size all the same.
    const std::string bytes = ReadBytes(Out("mpeg2.mpg"));
    // The sequence header begins with 00 00 01 B3. The explicit length is needed because the
    // literal starts with zero bytes and would otherwise make an empty string.
    const std::string header = bytes.substr(bytes.find(std::string("\0\0\1\xB3", 4)), 12);
    const auto at = [&](size_t i) { return static_cast<uint8_t>(header.at(i)); };
    // After the start code come three bytes of width and height and one of shape and picture rate.
    // The next 18 bits are the bit rate in units of 400 bit/s, so the tolerance is one unit around
    // 675.
    EXPECT_NEAR((at(8) << 10 | at(9) << 2 | at(10) >> 6) * 400, 270'000, 400);

    // Discs have sizes and shapes of their own.
    for (const auto& [name, aspect] : {std::pair("dvd.mpg", 16 / 9.), std::pair("vcd.mpg", 4 / 3.)})
    {
        SCOPED_TRACE(name);
        const Film disc(Out(name));
        ASSERT_EQ(disc.pictures.size(), 30u);
        const Picture& picture = disc.pictures[0];
        EXPECT_EQ(picture.width, 352);
        EXPECT_EQ(picture.height, 288);
        EXPECT_NEAR(disc.aspect, aspect, 0.02);
        // A 16:9 picture fills three quarters of the height of a 4:3 frame and leaves an eighth
        // dark at the bottom, so this point lies in a bar on the VCD and on green on the DVD.
        EXPECT_EQ(picture.At(0.5, 0.95)[1] < 30, aspect < 1.5) << "a bar";
    }
}

TEST_F(Rendering, BecomesWindowsMedia)
{
    MakeClip("a.mp4");
    const LONG item =
        AddJob(BothGroups({{"a.mp4", 2.4, 3.4}, {"a.mp4", 0.8, 1.6}}), "a.wmv", {{Video::FrameRate, 25.0}});
    // From 0.2 to 1.6 s of the timeline, the first piece starts at 2.6 s with number 66 and the
    // second ends at 1.4 s with number 35.
    Option<IKMTranscoderOptionRange>(item, KMT_OPTION_RANGE)->SetRange(2'000'000, 16'000'000);
    RunAll();
    const Film film(Out("a.wmv"));
    ASSERT_EQ(Numbers(film), Counting({{66, 85}, {21, 35}}));
    ExpectBeeps(film, 0, {film.pictures[10].time, film.pictures[25].time}, 0.02);
}

// Both recordings last 4 s and are made alike, so time stamps repeat after the join. 6.41 s has to
// mean 2.41 s into the second part.
TEST_F(Rendering, FindsItsPlaceInRecordingsThatWerePutTogether)
{
    const std::string first = MakeClip("first.ts", "-c:v libx264 -g 10 -c:a mp2");
    // Inverting turns number n into 255 - n, which tells the parts apart.
    const std::string second = MakeClip("second.ts", "-c:v libx264 -g 10 -c:a mp2", "25", "negate");
    std::ofstream(folder.Path("both.ts")) << std::ifstream(first).rdbuf() << std::ifstream(second).rdbuf();
    AddJob(VideoGroup({{"both.ts", 2.41, 2.49}, {"both.ts", 6.41, 6.49}}), "a.mp4");
    RunAll();
    EXPECT_EQ(Numbers(Film(Out("a.mp4"))), (std::vector{61, 62, 255 - 61, 255 - 62}));
}

TEST_F(Rendering, OptionsOfAnItemAreFoundInTheResult)
{
    MakeClip("a.mp4");
    folder.Make("mark.png", "-f lavfi -i color=red:s=16x16 -frames:v 1");
    std::ofstream(folder.Path("text.srt")) << "1\n00:00:00,400 --> 00:00:00,800\nHello\n";
    const std::string groups = BothGroups({{"a.mp4", 2.6, 3.4}, {"a.mp4", 0.8, 1.6}});
    const std::vector<int> whole = Counting({{66, 85}, {21, 40}});

    // The first middle is 0.21 + 0.02 = 0.23 s, or 2.83 s in the clip, so the film begins with 71.
    // The beeps move from 0.4 and 1.0 s to 0.19 and 0.79 s.
    Option<IKMTranscoderOptionRange>(AddJob(groups, "range.mp4"), KMT_OPTION_RANGE)->SetRange(2'100'000, 12'100'000);
    const LONG passes =
        AddJob(groups, "passes.mp4",
               {{Video::BitrateMode, L"BitrateMode.Average"}, {Video::Bitrate, 400000}, {General::EncodingPass, 2}});
    // An end of -1 means the end of the timeline. Starting at 0.4 s drops ten pictures, so 76
    // comes first.
    Option<IKMTranscoderOptionRange>(passes, KMT_OPTION_RANGE)->SetRange(4'000'000, -1);
    Option<IKMTranscoderOptionCrop>(AddJob(groups, "crop.mp4"), KMT_OPTION_CROP)->SetCropRect(44, 0, 0, 80);
    const auto mark = Option<IKMTranscoderOptionWatermark>(AddJob(groups, "mark.mp4"), KMT_OPTION_WATERMARK);
    CComPtr<IStream> picture, target;
    SHCreateStreamOnFileW(folder.WidePath("mark.png").c_str(), STGM_READ, &picture);
    mark->put_Bitmap(picture);
    // The mark covers columns 128 to 143 and rows 64 to 79 of the 160 by 90 film; the point (0.85,
    // 0.8) checked below is its middle.
    mark->put_Position(128, 64, 16, 16);
    mark->put_Enabled(VARIANT_TRUE);
    const auto texts = Option<IKMTranscoderOptionSubtitle>(AddJob(groups, "text.mkv"), KMT_OPTION_SUBTITLE);
    // Greetings comes back as a stream name, while de is understood as a language and comes back
    // as ger.
    for (const wchar_t* const name : {L"Greetings", L"de"})
        texts->AddSubtitleStream(*name, CComBSTR(folder.WidePath("text.srt")), CComBSTR(name), 0, 0, 0, 0, 0);
    Option<IKMTranscoderOptionAudioOnly>(AddJob(groups, "sound.mp4"), KMT_OPTION_AUDIO_ONLY)
        ->SetAudioOnly(VARIANT_TRUE);
    CComPtr<IKMCFPropertyView> tags;
    ASSERT_EQ(MapToPropertyCollection({{KMT_METADATA_TITLE, CComVariant(L"Holidays")}}, &tags), S_OK);
    Option<IKMTranscoderOptionEditMetaData>(AddJob(groups, "tags.flac"), KMT_OPTION_EDITMETADATA)->SetMetaData(tags);
    // The film goes into this stream instead of the item's target, so unused.mp4 must not appear.
    SHCreateStreamOnFileW(folder.WidePath("stream.mp4").c_str(), STGM_CREATE | STGM_READWRITE, &target);
    Option<IKMTranscoderOptionSetOutputStream>(AddJob(groups, "unused.mp4"), KMT_OPTION_SETOUTPUTSTREAM)
        ->SetOutputStream(target);
    RunAll();

    const Film range(Out("range.mp4")), text(Out("text.mkv"));
    EXPECT_EQ(Numbers(range), Counting({{71, 85}, {21, 30}}));
    ExpectBeeps(range, 1, {0.19, 0.79});
    EXPECT_EQ(Numbers(Film(Out("passes.mp4"))), Counting({{76, 85}, {21, 40}}));
    EXPECT_NEAR(Film(Out("crop.mp4")).pictures.at(0).At(0.1, 0.16)[1], 192, 10) << "green in place of a bar";
    EXPECT_GT(Film(Out("mark.mp4")).pictures.at(30).At(0.85, 0.8)[0], 220);
    ASSERT_EQ(text.texts.size(), 2u);
    EXPECT_NEAR(text.texts[0].first - text.pictures.at(0).time, 0.4, 0.002);
    EXPECT_EQ(text.names, "Greetings");
    EXPECT_EQ(text.languages, "und eng ger");
    EXPECT_EQ(Film(Out("sound.mp4")).codecs, "aac");
    EXPECT_EQ(AskAbout(Out("tags.flac"), "format_tags=title"), "Holidays");
    EXPECT_EQ(Numbers(Film(folder.Path("stream.mp4"))), whole);
    EXPECT_FALSE(std::filesystem::exists(Out("unused.mp4")));
}

TEST_F(Rendering, TheTranscodersRotationHoldsForAllItems)
{
    MakeTurnedClip("a.mp4");
    const auto option = Option<IKMTranscoderOptionAutoRotation>(AddJob(VideoGroup({{"a.mp4", 0, 0.2}}), "a.mp4"),
                                                                KMT_OPTION_AUTOROTATION);
    AddJob(AudioGroup({{"a.mp4", 0, 0.2}}), "a.wav"); // has no such option
    // Both items exist and the option is already fetched, so the new value has to reach what was
    // added before.
    Timelines()->SetAutoRotation(VARIANT_FALSE);
    RunAll();
    // Starting from true keeps a getter that writes nothing from passing.
    VARIANT_BOOL isOn = VARIANT_TRUE;
    option->GetAutoRotation(&isOn);
    EXPECT_EQ(isOn, VARIANT_FALSE);
    const Picture picture = Film(Out("a.mp4")).pictures.at(0);
    // An upright clip is green at this point, as the circle check expects; one left as stored is
    // dark here.
    EXPECT_LT(picture.At(0.25, 0.8)[1], 8);
    EXPECT_NEAR(picture.At(0.4, 0.1)[1], 192, 10);
}

TEST_F(Rendering, OnlyTheSoundOfOneWholeClipPassesThrough)
{
    const std::string source = MakeClip("a.mkv", "-c:v libx264 -c:a ac3 -ac 6");
    const Settings untouched = {{Audio::PassThrough, L"PassThrough.Enabled"}};
    AddJob(BothGroups({{"a.mkv", 0, 4}}), "whole.mkv", untouched);
    // The two pieces cover the whole clip but not in its order, which is enough to refuse
    // untouched sound.
    AddJob(BothGroups({{"a.mkv", 2, 4}, {"a.mkv", 0, 2}}), "swapped.mkv", untouched);
    AddJob(BothGroups({{"a.mkv", 1, 4}}), "cut.mkv", untouched);
    Run();
    EXPECT_EQ(JobResults(), (Names{"Finished", "Failed 6", "Failed 6"}));
    EXPECT_EQ(Files(), Names{"whole.mkv"});
    // Copying compares the stored packets, so sound that was decoded and encoded again would
    // differ.
    EXPECT_TRUE(DecodeSound(Out("whole.mkv"), "ac3", "-c copy") == DecodeSound(source, "ac3", "-c copy"));
    EXPECT_EQ(Numbers(Film(Out("whole.mkv"))), Counting({{1, 100}}));
}

TEST_F(Rendering, ASecondStartWithPausesGivesTheSameFilm)
{
    MakeClip("a.mp4");
    // The missing clip leaves a gap of 20 s, or 500 pictures, so there is work left when the
    // second run is paused.
    AddJob(BothGroups({{"a.mp4", 2.6, 3.4}, {"missing.mp4", 0, 20}, {"a.mp4", 0.8, 1.6}}), "a.mp4");
    RunAll();
    const auto digest = [&] { return RunTool("ffmpeg -nostdin -v error -i '" + Out("a.mp4") + "' -f md5 -"); };
    const std::string first = digest();
    // With the first film gone, the second digest can only come from the second run.
    std::filesystem::remove(Out("a.mp4"));

    // The missing clip tells when the run is under way.
    const auto callback = Make<ClipCallback>();
    // A jthread joins when destroyed and before it takes over another thread, so a repeated
    // callback can assign it again; a std::thread still joinable would end the program.
    std::jthread resumer;
    callback->then = [&] {
        transcoder->Pause();
        Sleep(300); // the job looks for requests five times a second
        // Resuming from another thread lets the callback return while the pause is still on.
        resumer = std::jthread([&] {
            Sleep(200);
            transcoder->Resume();
        });
    };
    Register(callback->GetUnknown());
    RunAll();
    // The missing clip is told once for the pictures and once for the sound.
    EXPECT_EQ(callback->heard.size(), 2u);
    EXPECT_EQ(digest(), first);
}
} // namespace
