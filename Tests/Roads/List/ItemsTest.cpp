// What the items of a list become.
#include "ListClient.h"
#include "Support/FakeItems.h"
#include "Support/ProcessState.h"

#include <algorithm>

namespace
{
using ListItems = ListClient;

// Items keep the order in which they are added, whatever their kind, unless an index says
// otherwise. The song is added last but at index 0, so it leads. Files and timelines share one
// count, which gives File 1, Timeline 2 and File 3; the disc's tracks take no number from it.
TEST_F(ListItems, FilesTracksAndTimelinesRunInOrder)
{
    const std::string clip = MakeClip("film.mkv");
    // The second track holds data, so it becomes no item, yet the audio tracks after it keep their
    // disc numbers 3 and 4.
    const CdImage image({{30}, {30, "", "MODE1/2352"}, {40, "TITLE \"Song\"\r\nPERFORMER \"Band\""}, {30}});
    ASSERT_EQ(Add(clip), S_OK);
    Insert(image);
    AddProject(BothGroups({{clip, 1, 2}}));
    ASSERT_EQ(files->AddFile(0, CComBSTR(WideFromUtf8(MakeSong("song.flac")))), S_OK);
    ASSERT_EQ(Items(),
              (Names{"File 3", "File 1", "Audio CD track 1", "Audio CD track 3", "Audio CD track 4", "Timeline 2"}));
    EXPECT_EQ(SetGeneric(0, KMT_PROFILETYPE_AUDIO_OGG_VORBIS), S_OK);
    SetTyped(2, KMT_PROFILETYPE_AUDIO_WAVE);
    SetTyped(3, KMT_PROFILETYPE_AUDIO_MP3);
    // Item 4 is Audio CD track 4. Once switched off it has no job, no event, no file and no share
    // in the estimate below.
    Option<IKMTranscoderOptionUseItem>(4, KMT_OPTION_USEITEM)->SetUseItem(0);

    LONGLONG sum = 0, size = 0;
    for (const LONG item : {0, 1, 2, 3, 5})
    {
        EXPECT_EQ(
            Option<IKMTranscoderOptionEstimatedOutputSize>(item, KMT_OPTION_ESTIMATESIZE)->GetEstimatedSize(&size),
            S_OK);
        sum += size;
    }
    // The estimate for the whole list must equal the sum over the items in use, which is why the
    // loop above leaves out item 4.
    TranscoderOption<IKMTranscoderOptionEstimatedOutputSize>(KMT_OPTION_ESTIMATESIZE)->GetEstimatedSize(&size);
    EXPECT_GT(sum, 0);
    EXPECT_EQ(size, sum);

    // Seven events: one start, five completed items and one end.
    Events expected(7, L"Item.Completed");
    expected.front() = L"Started";
    expected.back() = L"Completed";
    EXPECT_EQ(Run(), expected);
    // Taken after the first run, so that anything set up just once is already counted and the
    // second run alone has to leave no trace.
    const ProcessState before = ProcessState::Settled();
    EXPECT_EQ(Run(), expected);
    EXPECT_EQ(ProcessState::Settled(), before);
    EXPECT_EQ(JobResults(), Names(5, "Finished"));
    // Two runs leave one set of names, so a later run writes over the files of an earlier one. The
    // disc's own title and performer name track 3, while track 1 has neither and gets its number
    // alone.
    ASSERT_EQ(Files(), (Names{"Timeline 0.mp4", "Track 01.wav", "Track 03 - Song (Band).mp3", "film.mp4", "song.ogg"}));
    // A wave file takes the disc's samples unchanged, so the raw bytes of the track must appear in
    // it.
    EXPECT_NE(ReadBytes(Out("Track 01.wav")).find(image.samples[0]), std::string::npos);
    EXPECT_NEAR(SoundLength(Film(Out("film.mp4"))), 4, 0.15);
    EXPECT_NEAR(Film(Out("Timeline 0.mp4")).length, 1, 0.15);

    CComPtr<IKMTranscoderOptions> options;
    CComPtr<IKMTranscoderProgressOptionAudioCDTrackNumber> number;
    LONG track = 0;
    Job(3)->GetOptions(&options);
    // Track 3 is the second audio track, but the job reports its number on the disc.
    ASSERT_EQ(GetOptionById(options.p, KMT_PROGRESS_OPTION_AUDIOCD_TRACKNUMBER, &number), S_OK);
    number->GetTrackNumber(&track);
    EXPECT_EQ(track, 3);
    EXPECT_EQ(Text([&](BSTR* name) { return Job(3)->GetName(name); }), L"Audio CD track 3");
}

TEST_F(ListItems, SourcesAreNumberedAndChecked)
{
    EXPECT_EQ(Run(), (Events{L"Started", L"Completed"}));
    const CComBSTR song(WideFromUtf8(MakeSong("song.wav")));
    // An index past the end is refused, and on an empty list that already holds for 0 here; -1,
    // used below, appends.
    EXPECT_EQ(files->AddFile(0, song), E_INVALIDARG);
    for (int i = 0; i < 8; ++i)
        EXPECT_TRUE(FAILED(Add(folder.Path("missing.wav"))));
    EXPECT_EQ(Timelines()->AddTimeline(5, StreamWith("<timeline/>")), E_INVALIDARG);
    EXPECT_EQ(files->AddFile(-1, song), S_OK);
    // The number is in hexadecimal: A is ten, although the song is the one file that stays.
    // Additions that fail therefore use up numbers too.
    EXPECT_EQ(Items(), Names{"File A"});
    // Starts from a value that is not the answer, so that a call which succeeds without writing
    // the count is noticed.
    LONG count = 7;
    EXPECT_EQ(files->GetFilesCount(&count), S_OK);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(Timelines()->GetTimelinesCount(&count), S_OK);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(files->RemoveFile(1), E_INVALIDARG);
    EXPECT_EQ(Timelines()->RemoveTimeline(0), E_INVALIDARG);

    // The path of a file is no folder. The refusal leaves the earlier target in place, as the run
    // below still writes there.
    EXPECT_EQ(TargetFolder()->SetFolderPath(song), CO_E_BAD_PATH);
    RunAllItems();
    EXPECT_EQ(Files(), Names{"song.mp4"});
}

TEST_F(ListItems, EveryFormatPlays)
{
    const struct
    {
        const wchar_t* type;
        std::string extension;
        // Some formats can be set through a typed profile object, some through the generic profile
        // and some through both. A pair marked false is skipped below, not expected to fail.
        bool typed, generic, hasPictures = false;
    } formats[] = {
        {KMT_PROFILETYPE_AUDIO_MP3, ".mp3", true, true},
        {KMT_PROFILETYPE_AUDIO_AAC, ".mp4", true, true},
        {KMT_PROFILETYPE_AUDIO_WAVE, ".wav", true, true},
        {KMT_PROFILETYPE_AUDIO_OGG_VORBIS, ".ogg", true, true},
        {KMT_PROFILETYPE_AUDIO_FLAC, ".flac", true, true},
        {KMT_PROFILETYPE_AUDIO_AIFF, ".aiff", true, true},
        {KMT_PROFILETYPE_AUDIO_AC3, ".ac3", true, true},
        {KMT_PROFILETYPE_AUDIO_APE, ".ape", false, true},
        {KMT_PROFILETYPE_AUDIO_MP3HD, ".mp3", false, true},
        {KMT_PROFILETYPE_AUDIO_WINDOWSMEDIA, ".wma", true, false},
        {KMT_PROFILETYPE_VIDEO_WINDOWSMEDIA, ".wmv", true, false, true},
        {KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC, ".wmv", true, true, true},
        {KMT_PROFILETYPE_VIDEO_MPEG, ".mpeg", true, true, true},
        {KMT_PROFILETYPE_VIDEO_FLV, ".flv", true, false, true},
        {KMT_PROFILETYPE_KAVODIGITAL_GENERIC, ".mp4", true, true, true},
    };
    // One second of pictures with two sounds, so that each format given this film also has to cope
    // with a second sound.
    const std::string source = folder.Make(
        "two sounds.mkv", "-f lavfi -i testsrc=s=160x120:d=1 -f lavfi -i sine=440:d=1 -f lavfi -i sine=880:d=1 "
                          "-map 0 -map 1 -map 2 -ac 2 -pix_fmt yuv420p -c:v mpeg4 -c:a flac");
    const std::string song = folder.Make("song.wav", "-f lavfi -i sine=440:d=1");
    std::vector<std::pair<std::string, bool>> targets;
    for (const auto& format : formats)
        for (const bool typed : {true, false})
        {
            if (!(typed ? format.typed : format.generic))
                continue;
            ASSERT_EQ(Add(format.extension == ".wma" ? song : source), S_OK); // this profile refuses films
            if (typed)
                SetTyped(Last(), format.type);
            else
                EXPECT_EQ(SetGeneric(Last(), format.type), S_OK);
            // The item's index keeps names apart where formats share an extension: the first two
            // items become "typed 0.mp3" and "generic 1.mp3".
            const std::string name = (typed ? "typed " : "generic ") + std::to_string(Last());
            SetName(Last(), name);
            targets.emplace_back(name + format.extension, format.hasPictures);
        }
    RunAllItems();
    for (const auto& [name, hasPictures] : targets)
    {
        SCOPED_TRACE(name);
        const Film film(Out(name));
        EXPECT_NEAR(SoundLength(film), 1, 0.2);
        // Takes the latest time instead of the last picture, so the order in which pictures are
        // read doesn't matter. A target without pictures counts as 0, which also catches pictures
        // in a sound format.
        EXPECT_NEAR(film.pictures.empty() ? 0
                                          : std::ranges::max_element(film.pictures, {}, &Picture::time)->time -
                                                film.pictures.front().time,
                    hasPictures ? 1 : 0, 0.2);
    }
}

TEST_F(ListItems, ASoundKeepsItsLanguage)
{
    const std::string source = folder.Make("film.mkv", "-f lavfi -i testsrc=s=160x120:d=1 -f lavfi -i sine=d=1 -ac 2 "
                                                       "-c:v mpeg4 -c:a flac -metadata:s:a:0 language=ita");
    ASSERT_EQ(Add(source), S_OK);
    // The same source twice, once for each kind of profile. Both would be called film.mp4, so
    // within one run the second becomes "film (2).mp4".
    ASSERT_EQ(Add(source), S_OK);
    SetTyped(0, KMT_PROFILETYPE_KAVODIGITAL_GENERIC);
    SetGeneric(1, KMT_PROFILETYPE_KAVODIGITAL_GENERIC);
    RunAllItems();
    for (const char* name : {"film.mp4", "film (2).mp4"})
        EXPECT_NE(AskAbout(Out(name), "stream_tags=language").find("ita"), std::string::npos) << name;
}

// Flash players know square pixels only.
TEST_F(ListItems, FlashFilmsKeepTheirShape)
{
    ASSERT_EQ(Add(folder.Make("huge.mkv", "-f lavfi -i color=white:s=4096x1024:d=0.2 -c:v mpeg4")), S_OK);
    AddProject(VideoGroup({{MakeClip("film.mkv"), 1, 1.2}}));
    // Side 0 goes to the huge film and sets no size; side 96 goes to the timeline and asks for a
    // square.
    for (const LONG side : {0, 96})
    {
        const CComQIPtr<IKMTranscoderProfileFLV> profile(SetTyped(side ? 1 : 0, KMT_PROFILETYPE_VIDEO_FLV));
        profile->SetResolutionX(side);
        profile->SetResolutionY(side);
    }
    RunAllItems();
    const Picture huge = Film(Out("huge.flv")).pictures.at(0), edited = Film(Out("Timeline 0.flv")).pictures.at(0);
    // Both sides are halved, from 4096x1024 to 2048x512, so the shape stays 4:1 although no size
    // was asked for.
    EXPECT_EQ(std::pair(huge.width, huge.height), std::pair(2048, 512));
    // White right up to the top edge shows that the film was scaled and not padded with a bar.
    // Index 1 is the green channel.
    EXPECT_GT(huge.At(0.5, 0.02)[1], 200);
    EXPECT_EQ(std::pair(edited.width, edited.height), std::pair(96, 96));
    EXPECT_LT(edited.At(0.1, 0.15)[1], 30) << "the bar above";
    EXPECT_GT(edited.At(0.1, 0.7)[1], 150) << "green beside the circle";
}

TEST_F(ListItems, TypedSettingsAndTwoPassesReachTheFile)
{
    const std::string clip = MakeClip("film.mkv");
    for (const std::string& source :
         {clip, clip, clip, folder.Make("silent.mkv", "-i '" + clip + "' -an -c copy"), clip})
        ASSERT_EQ(Add(source), S_OK);
    CComQIPtr<IKMTranscoderProfileMP3>(SetTyped(0, KMT_PROFILETYPE_AUDIO_MP3))->SetBitrate(256000);
    CComQIPtr<IKMTranscoderProfileAAC>(SetTyped(1, KMT_PROFILETYPE_AUDIO_AAC))->SetEncodingPass(2);
    // Without a name of its own this target would compete with item 2 for film.mp4.
    SetName(1, "sound");
    const CComQIPtr<IKMTranscoderProfileKavoDigital> mp4(SetTyped(2, KMT_PROFILETYPE_KAVODIGITAL_GENERIC));
    mp4->SetRateControl(CComBSTR(L"2_pass"));
    mp4->SetResolutionX(320);
    mp4->SetResolutionY(180);
    CComQIPtr<IKMTranscoderProfileWindowsMedia>(SetTyped(3, KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC))->SetEncodingPass(2);
    SetTyped(4, KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC);
    // With the pictures left out, the same profile that gives .wmv for item 3 gives .wma here.
    Option<IKMTranscoderOptionAudioOnly>(4, KMT_OPTION_AUDIO_ONLY)->SetAudioOnly(VARIANT_TRUE);

    // Started directly, so that progress can be watched while the jobs are at work.
    ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
    for (LONG i = 0; i < 5; ++i)
    {
        double before = 0, now = 0;
        ASSERT_TRUE(Eventually([&] {
            // The end is asked for before the progress. The other way round, a job could finish
            // between the two calls and leave an old value below 1 in now.
            const bool hasEnded = HasEnded(Job(i));
            before = std::exchange(now, ProgressOf(Job(i)));
            return hasEnded || now < before;
        }));
        // The wait also stops as soon as progress falls, and this line then reports it: a drop
        // from 0.6 to 0.1, as at a second pass that starts over, would fail.
        ASSERT_GE(now, before) << i;
        EXPECT_EQ(now, 1) << i;
    }
    ASSERT_EQ(JobResults(), Names(5, "Finished"));
    // 256000 bits a second are 32000 bytes, and the clip lasts 4 seconds, so about 128000 bytes
    // are due.
    EXPECT_NEAR(static_cast<double>(ReadBytes(Out("film.mp3")).size()), 4 * 32000, 6000);
    EXPECT_NEAR(SoundLength(Film(Out("sound.mp4"))), 4, 0.15);
    // Picture 90 exists only if the film is nearly whole; at() throws when there are fewer than 91
    // pictures.
    EXPECT_EQ(Film(Out("film.mp4")).pictures.at(90).width, 320);
    EXPECT_NEAR(Film(Out("silent.wmv")).length, 4, 0.3);
    EXPECT_EQ(Film(Out("film.wma")).codecs, "wmav2");
}

// Without the header, a reader takes the bitrate of the silence for that of the whole file.
TEST_F(ListItems, AVariableMp3TellsItsLength)
{
    // Two seconds of silence and then two of noise: the bitrate at the start says little about the
    // rest.
    ASSERT_EQ(Add(folder.Make("a.wav", "-f lavfi -i anoisesrc=d=2 -af adelay=2000 -ac 2")), S_OK);
    SetGeneric(0, KMT_PROFILETYPE_AUDIO_MP3, {{Audio::BitrateMode, KMTBitrateMode::Variable}});
    RunAllItems();
    const std::string bytes = ReadBytes(Out("a.mp3"));
    EXPECT_NE(bytes.find("Xing"), bytes.npos);
    EXPECT_NEAR(std::stod(AskAbout(Out("a.mp3"), "format=duration")), 4, 0.1);
    // Stricter than the duration above, as this counts decoded samples. A frame of 1152 samples
    // lasts 24 ms at 48000 a second, so one frame too many would already fail.
    EXPECT_NEAR(SoundLength(Film(Out("a.mp3"))), 4, 0.01);
}

TEST_F(ListItems, ARangeGivesThatPartOfEverySource)
{
    const std::string clip = MakeClip("film.mkv"), asf = MakeClip("film.wmv", "-c:v wmv2 -q:v 2 -c:a wmav2");
    const CdImage image({{300}});
    Insert(image);
    // The track is the sole item now and stays item 0, since the sources below are appended after
    // it.
    SetTyped(0, KMT_PROFILETYPE_AUDIO_WAVE);
    Names targets;
    for (const std::string& source : {clip, asf, std::string()})
        for (const auto& [type, extension] :
             {std::pair<const wchar_t*, std::string>{KMT_PROFILETYPE_AUDIO_FLAC, ".flac"},
              {KMT_PROFILETYPE_KAVODIGITAL_GENERIC, ".mp4"},
              {KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC, ".wmv"}})
        {
            // The empty entry stands for a project over the whole clip. Three sources in three
            // formats become items 1 to 9, named by their index: 1.flac, 2.mp4, 3.wmv and so on.
            source.empty() ? AddProject(BothGroups({{clip, 0, 4}})) : void(Add(source));
            SetTyped(Last(), type);
            SetName(Last(), std::to_string(Last()));
            targets.push_back(std::to_string(Last()) + extension);
        }
    ASSERT_EQ(Add(folder.Make("silent.wmv", "-i '" + asf + "' -an -c copy")), S_OK);
    CComQIPtr<IKMTranscoderProfileWindowsMedia>(SetTyped(Last(), KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC))
        ->SetEncodingPass(2);
    for (LONG item = 0; item <= Last(); ++item)
        Option<IKMTranscoderOptionRange>(item, KMT_OPTION_RANGE)->SetRange(16'000'000, 28'000'000);
    RunAllItems();

    // A disc has 75 sectors of 2352 bytes a second. 1.6 seconds are 120 sectors and 1.2 seconds
    // are 90, so the cut has to be exact to the byte.
    EXPECT_NE(ReadBytes(Out("Track 01.wav")).find(image.samples[0].substr(120 * 2352, 90 * 2352)), std::string::npos);
    EXPECT_NEAR(SoundLength(Film(Out("Track 01.wav"))), 1.2, 0.001);
    for (const std::string& name : targets)
    {
        SCOPED_TRACE(name);
        const Film film(Out(name));
        EXPECT_NEAR(SoundLength(film), 1.2, 0.15);
        ASSERT_EQ(film.beeps.size(), 1u);
        // The beep has to come 0.4 seconds into the range, which is 2 seconds into the source.
        // Measuring from the start of the sound allows for a target whose times don't begin at 0.
        EXPECT_NEAR(film.beeps.begin()->second.at(0) - film.sounds.begin()->second.start, 0.4, 0.1);
        EXPECT_EQ(film.pictures.empty(), name.ends_with(".flac"));
        if (!film.pictures.empty())
        {
            // The last picture's time is when it begins, so the span is 1.2 seconds less one
            // picture of 0.04.
            EXPECT_NEAR(film.pictures.back().time - film.pictures.front().time, 1.16, 0.1);
        }
    }
    EXPECT_NEAR(Film(Out("silent.wmv")).length, 1.2, 0.15);

    // Removes the timelines first and then the files behind the track. The track counts as file 0
    // here, so removing index 1 until that fails leaves it alone.
    while (Timelines()->RemoveTimeline(0) == S_OK || files->RemoveFile(1) == S_OK)
        continue;
    // The range was set on the item and not on its profile, so it still holds after the profile is
    // replaced, twice.
    SetTyped(0, KMT_PROFILETYPE_KAVODIGITAL_GENERIC);
    RunAllItems();
    SetTyped(0, KMT_PROFILETYPE_AUDIO_WINDOWSMEDIA);
    RunAllItems();
    for (const char* name : {"Track 01.mp4", "Track 01.wma"})
        EXPECT_NEAR(SoundLength(Film(Out(name))), 1.2, 0.15) << name;
}

TEST_F(ListItems, PictureOptionsAndAStreamAreUsed)
{
    // Blue with a red strip over the top 40 rows and no green at all, so each option below shows
    // up as a change in red or green.
    const std::string source = folder.Make(
        "blue.mkv",
        "-f lavfi -i color=blue:s=160x120:d=1,drawbox=h=40:c=red:t=fill -f lavfi -i sine=d=1 -c:v mpeg4 -c:a flac");
    for (const char* name : {"cropped", "marked", "subtitled", "stream"})
    {
        ASSERT_EQ(Add(source), S_OK);
        EXPECT_EQ(SetGeneric(Last(), KMT_PROFILETYPE_KAVODIGITAL_GENERIC, {{Video::Width, 0}, {Video::Height, 0}}),
                  S_OK);
        SetName(Last(), name);
    }
    // Cuts 40 rows from the top, which is exactly the red strip.
    Option<IKMTranscoderOptionCrop>(0, KMT_OPTION_CROP)->SetCropRect(40, 0, 0, 0);
    const auto mark = Option<IKMTranscoderOptionWatermark>(1, KMT_OPTION_WATERMARK);
    mark->put_Bitmap(StreamWith(ReadBytes(folder.Make("mark.png", "-f lavfi -i color=lime:s=40x40 -frames:v 1"))));
    mark->put_Position(60, 40, 40, 40);
    mark->put_Enabled(VARIANT_TRUE);
    // The temporary closes the file at the end of this statement, so the text is on disk before
    // the subtitle option gets its path.
    std::ofstream(folder.Path("text.srt")) << "1\n00:00:00,000 --> 00:00:01,000\nHHH\n";
    const auto subtitle = Option<IKMTranscoderOptionSubtitle>(2, KMT_OPTION_SUBTITLE);
    subtitle->AddSubtitleFile(CComBSTR(folder.WidePath("text.srt")), 0, 0, 0, 0, 0);
    subtitle->SetFontColor(0x00FF00);
    subtitle->SetFontSize(250);
    subtitle->SetSubtitleEnabled(VARIANT_TRUE);
    CComPtr<IStream> stream;
    SHCreateStreamOnFileW(folder.WidePath("stream.mp3").c_str(), STGM_CREATE | STGM_READWRITE, &stream);
    SetTyped(3, KMT_PROFILETYPE_AUDIO_MP3);
    // This target goes to the stream alone: the list of files below has no fourth name.
    ASSERT_EQ(Option<IKMTranscoderOptionSetOutputStream>(3, KMT_OPTION_SETOUTPUTSTREAM)->SetOutputStream(stream), S_OK);
    RunAllItems();

    ASSERT_EQ(Files(), (Names{"cropped.mp4", "marked.mp4", "subtitled.mp4"}));
    // Counts the pixels of picture 10 that are strong in one channel, 0 for red and 1 for green,
    // stepping three bytes at a time. The mark covers 40x40, or 1600 pixels; the limit of 1000
    // leaves room for edges blurred by compression.
    const auto count = [&](const std::string& name, size_t color) {
        const std::vector<uint8_t> rgb = Film(Out(name)).pictures.at(10).rgb;
        int pixels = 0;
        for (size_t i = color; i < rgb.size(); i += 3)
            pixels += rgb[i] > 180;
        return pixels;
    };
    EXPECT_EQ(count("cropped.mp4", 0) + count("cropped.mp4", 1), 0);
    EXPECT_GT(count("marked.mp4", 1), 1000);
    EXPECT_GT(count("subtitled.mp4", 1), 100);
    EXPECT_NEAR(SoundLength(Film(folder.Path("stream.mp3"))), 1, 0.1);
}

// A lookup service that knows nothing about the disc and a title for each track. Tracks are
// counted from 0, so the first one becomes Found0.
struct Lookup : FakeObject<IGracenoteDiscMetaData>
{
    HRESULT GetDiscMetaData(IKMCFPropertyView** view) override { return MakeView({})->QueryInterface(view); }
    HRESULT GetTrackMetaData(LONG track, IKMCFPropertyView** view) override
    {
        return MakeView({{KMT_METADATA_TITLE, CComVariant((L"Found" + std::to_wstring(track)).c_str())}})
            ->QueryInterface(view);
    }
};

TEST_F(ListItems, TracksTakeMetaDataAndMakeWayForAnotherDisc)
{
    const auto lookup = Make<Lookup>();
    // There is no disc yet whose tracks could take the data.
    EXPECT_EQ(Cd()->SetMetaDataFromSource(lookup), E_POINTER);
    Insert(CdImage({{20, "TITLE \"Song\"\r\nPERFORMER \"Band\""}}));
    SetAll(KMT_PROFILETYPE_AUDIO_FLAC);
    // Three ways to name the same track, each followed by a run. Merging takes the found title but
    // keeps the disc's performer, setting drops the performer, and refreshing brings back the
    // disc's own text. The names differ, so all three files remain.
    EXPECT_EQ(Cd()->MergeMetaDataFromSource(lookup), S_OK);
    RunAllItems();
    EXPECT_EQ(Cd()->SetMetaDataFromSource(lookup), S_OK);
    RunAllItems();
    EXPECT_EQ(Cd()->RefreshMetaDataFromDisc(), S_OK);
    RunAllItems();
    ASSERT_EQ(Files(),
              (Names{"Track 01 - Found0 (Band).flac", "Track 01 - Found0.flac", "Track 01 - Song (Band).flac"}));
    // FLAC stores its tags as NAME=value, so this finds the title in the tags of the file itself.
    EXPECT_NE(ReadBytes(Out("Track 01 - Found0.flac")).find("=Found0"), std::string::npos);

    ASSERT_EQ(Add(MakeSong("song.wav")), S_OK);
    // The new disc replaces the track of the old one and appends its own two, so the song moves to
    // the front.
    Insert(CdImage({{20}, {20}}));
    EXPECT_EQ(Items(), (Names{"File 1", "Audio CD track 1", "Audio CD track 2"}));
    // Files and tracks share these indexes: after the first call the second track has moved up to
    // index 1. With both gone, the list no longer has a disc to refresh from.
    files->RemoveFile(1);
    files->RemoveFile(1);
    EXPECT_EQ(Cd()->RefreshMetaDataFromDisc(), E_POINTER);
    const auto drive = Source<IKMTranscoderConfiguratorFolderPath>(KMT_CONFIGURATOR_FOLDERPATH);
    EXPECT_EQ(drive->SetFolderPath(CComBSTR(folder.WidePath("disc.cue"))), S_OK);
    EXPECT_EQ(Items().size(), 3u);
    // Overwrites the image in place. Setting the same path again must read it anew and swap two
    // tracks for one, which with the song makes two items.
    CdImage({{20}}).Write(folder.Path(""));
    EXPECT_EQ(drive->SetFolderPath(CComBSTR(folder.WidePath("disc.cue"))), S_OK);
    EXPECT_EQ(Items().size(), 2u);
}
} // namespace
