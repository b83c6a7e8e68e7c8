// Projects, items and jobs of the timeline transcoder, and what goes wrong with them.
#include "Support/TimelineClient.h"

#include <sys/stat.h>

namespace
{
using TimelineTranscoder = TimelineClient;

// Adds one project in three ways, as a file, as a saved stream and as a loaded object, and expects
// the same film from each.
TEST_F(TimelineTranscoder, TakesFilesStreamsAndObjects)
{
    const std::string clip = MakeClip("a & \"b\".mp4");
    // The file name has characters that XML reserves, so the project needs it escaped while the
    // list of files gives it back plain.
    const std::string project = WriteProject(BothGroups({{"a &amp; &quot;b&quot;.mp4", 1, 2.2}}));
    CComPtr<IKaTimeline> timeline;
    CComPtr<IKaTimelineLoader> loader;
    CComPtr<IStream> saved;
    ASSERT_EQ(LoadTimelineFromUri(CComBSTR(WideFromUtf8("file://" + project)), &timeline), S_OK);
    EXPECT_EQ(GetTimelineFiles(timeline), std::vector{WideFromUtf8(clip)});
    ASSERT_EQ(loader.CoCreateInstance(CLSID_KaTimelineLoader), S_OK);
    ASSERT_EQ(loader->SaveToStream(timeline, &saved), S_OK);

    ASSERT_EQ(Add(project), S_OK);
    ASSERT_EQ(Timelines()->SetKaeEffectsBasePath(CComBSTR(L"/effects")), S_OK);
    ASSERT_EQ(Timelines()->AddTimeline(-1, saved), S_OK);
    ASSERT_EQ(Timelines()->AddTimeline(-1, timeline), S_OK);
    // A loader is a valid COM object but neither a stream nor a timeline.
    EXPECT_EQ(Timelines()->AddTimeline(-1, loader), E_NOINTERFACE);
    // Three items exist, with indices 0 to 2, so 3 is the first one out of range.
    EXPECT_EQ(Timelines()->AddTimeline(3, timeline), E_INVALIDARG);
    CComBSTR text;
    EXPECT_EQ(Timelines()->GetTimelineName(3, &text), E_POINTER);
    for (LONG i = 0; i < 3; ++i)
    {
        EXPECT_EQ(Text([&](BSTR* name) { return Timelines()->GetTimelineName(i, name); }),
                  L"Timeline " + std::to_wstring(i + 1));
        // Just the first item came from a file; the other two have no address to report.
        EXPECT_EQ(Text([&](BSTR* uri) { return files->GetFile(i, uri); }), i ? L"" : WideFromUtf8(project));
    }

    EXPECT_EQ(Run(), (Events{L"Started", L"Item.Completed", L"Item.Completed", L"Item.Completed", L"Completed"}));
    // No target was set, so the files are named after the timelines.
    ASSERT_EQ(Files(), (Names{"Timeline 1.mp4", "Timeline 2.mp4", "Timeline 3.mp4"}));
    const std::vector<int> numbers = Numbers(Film(Out("Timeline 1.mp4")));
    ASSERT_FALSE(numbers.empty());
    // The clip runs from 1 to 2.2 s at 25 per second, thus indices 25 to 54, which are the numbers
    // 26 to 55.
    EXPECT_EQ(std::pair(numbers.front(), numbers.back()), std::pair(26, 55));
    EXPECT_EQ(Numbers(Film(Out("Timeline 2.mp4"))), numbers);
    EXPECT_EQ(Numbers(Film(Out("Timeline 3.mp4"))), numbers);
    CComPtr<IKMTranscoderProgress> root;
    double done = 0;
    transcoder->GetProgress(&root);
    root->GetProgress(&done);
    EXPECT_EQ(done, 1);

    LONGLONG size = 0;
    Option<IKMTranscoderOptionEstimatedOutputSize>(SetTarget("a.wav"), KMT_OPTION_ESTIMATESIZE)
        ->GetEstimatedSize(&size);
    // The timeline lasts 1.2 s, but the estimate is for one second of 16-bit stereo, 176400 bytes;
    // 1.2 s would give 211680, far outside the tolerance.
    EXPECT_NEAR(static_cast<double>(size), 44100 * 4, 2000) << "whole seconds count";
}

TEST_F(TimelineTranscoder, RefusesWhatIsNoProject)
{
    const auto project = [](const std::string& groups) { return "<timeline>" + groups + "</timeline>"; };
    const auto clip = [&](const std::string& attributes) {
        return project("<audio rate='8000' channels='1'><clip " + attributes + "/></audio>");
    };
    const auto times = [](int count, const std::string& text) {
        std::string all;
        while (count--)
            all += text;
        return all;
    };
    // The base for the broken texts is itself accepted: an unknown attribute is ignored, and a
    // clip may end at 360000 s.
    const std::string good = clip("file='a' out='360000' other='x'");
    // Covers broken or oversized XML, unknown elements, too many groups, formats out of range and
    // malformed times. Some miss by the smallest step: the second audio clip starts 100 ns before
    // the first ends at 2 s, and the last text moves an allowed clip 100 ns past 360000 s.
    const std::string texts[] = {
        "",
        good.substr(0, good.size() - 3),
        good + std::string(8 << 20, ' '),
        project(times(100000, "<audio>") + times(100000, "</audio>")),
        "<!DOCTYPE timeline [<!ENTITY a 'b'>]>" + good,
        "<film/>",
        project("<effect/>"),
        project("<audio rate='8000' channels='1'><clip file='a' out='1'><fade/></clip></audio>"),
        project(AudioGroup({{"a", 0, 2}, {"a", 0, 1, 1.9999999}})),
        project(times(2, VideoGroup({}))),
        project(times(9, AudioGroup({}))),
        project(VideoGroup({}, "width='161' height='90' rate='25'")),
        project(VideoGroup({}, "width='160' height='8194' rate='25'")),
        project(VideoGroup({}, "width='160' height='90' rate='25/0'")),
        project(VideoGroup({}, "width='160' height='90' rate='1/2'")),
        project(AudioGroup({}, "rate='48000' channels='0'")),
        project(AudioGroup({}, "rate='48000' channels='2' bits='12'")),
        project(AudioGroup({}, "channels='2'")),
        clip("file='' out='1'"),
        clip("file='\xFF' out='1'"),
        clip("file='a' in='1' out='1'"),
        clip("file='a' in='-1' out='1'"),
        clip("file='a' out='1e3'"),
        clip("file='a' out='1.'"),
        clip("file='a' out='1.00000001'"),
        clip("file='a' out='99999999999999999999999'"),
        clip("file='a' out='360000' place='0.0000001'"),
    };
    // A byte order mark, an XML declaration and a comment may come before the root. This item also
    // gives the loop an existing index 0 to aim at.
    ASSERT_EQ(Timelines()->AddTimeline(-1, StreamWith("\xEF\xBB\xBF<?xml version='1.0'?><!-- fine -->" + good)), S_OK);
    for (const std::string& text : texts)
    {
        // One text is over 8 MiB long, so the trace shows just its beginning.
        SCOPED_TRACE(text.substr(0, 200));
        std::ofstream(folder.Path("bad.timeline")) << text;
        EXPECT_EQ(Add(folder.Path("bad.timeline")), HRESULT_FROM_WIN32(ERROR_INVALID_DATA));
        // The same text goes in by both ways, first as a new item from a file, then as a stream
        // for the existing item.
        EXPECT_EQ(Timelines()->AddTimeline(0, StreamWith(text)), HRESULT_FROM_WIN32(ERROR_INVALID_DATA));
    }
    EXPECT_TRUE(FAILED(Add(folder.Path("missing.timeline"))));
    // Refused projects leave no item behind, so the good one is still alone.
    EXPECT_EQ(Count(), 1);
}

TEST_F(TimelineTranscoder, AStreamTellsTheStartOfSubtitles)
{
    // Fills the text up with spaces to an exact size. The size must not be below the length of the
    // text, since resize would then cut off its end.
    const auto padded = [](const std::string& attributes, size_t size = 200) {
        std::string text = "<timeline " + attributes + ">" + VideoGroup({}) + "</timeline>";
        text.resize(size, ' ');
        return text;
    };
    // Negative and unreadable values count as 0. A stream of exactly 1 MiB is still searched for
    // the start; one byte more gives 0, though the project itself is accepted.
    const std::pair<std::string, LONGLONG> cases[] = {
        {padded("mStart=\"4000\" xmStart=\"7\""), 4000},
        {padded("mStart=\"-5\""), 0},
        {padded("mStart=\"abc\""), 0},
        {padded("mStart=\"9\"", 1 << 20), 9},
        {padded("mStart=\"9\"", (1 << 20) + 1), 0},
    };
    for (const auto& [text, expected] : cases)
    {
        const CComPtr<IStream> stream = StreamWith(text);
        ULARGE_INTEGER position{};
        // -1 can't be mistaken for the 0 that some cases expect.
        LONGLONG start = -1;
        ASSERT_EQ(Timelines()->AddTimeline(-1, stream), S_OK);
        Option<IKMTranscoderOptionSubtitle>(Count() - 1, KMT_OPTION_SUBTITLE)->GetSubtitleInt64(&start);
        EXPECT_EQ(start, expected) << text.substr(0, 40);
        // Seeking by nothing from the current place tells the position, which has to be back at
        // the start after the stream was read.
        stream->Seek({0}, STREAM_SEEK_CUR, &position);
        EXPECT_EQ(position.QuadPart, 0u);
    }
}

TEST(TimelineExtension, LoadsAStreamAnewForEachCaller)
{
    const CComPtr<IStream> stream = StreamWith("<timeline>" + AudioGroup({{"/a.wav", 1, 3.5}}) + "</timeline>");
    CComPtr<IKMTObjectInfoExtensionTimeline> extension;
    EXPECT_EQ(CreateObjectInfoExtensionTimeline(nullptr, nullptr, &extension), E_POINTER);
    ASSERT_EQ(CreateObjectInfoExtensionTimeline(stream, nullptr, &extension), S_OK);
    CComPtr<IUnknown> held, first, second;
    CComBSTR path;
    EXPECT_EQ(extension->GetKaeEffectsBasePath(&path), S_OK);
    EXPECT_EQ(path.m_str, nullptr);
    EXPECT_EQ(extension->GetTimeline(&held), S_OK);
    // GetTimeline hands back the very stream that was put in, while GetEditingTimeline loads it.
    EXPECT_EQ(CComQIPtr<IStream>(held).p, stream.p);
    ASSERT_EQ(extension->GetEditingTimeline(&first), S_OK);
    ASSERT_EQ(extension->GetEditingTimeline(&second), S_OK);
    EXPECT_NE(first.p, second.p);
    TimelineFacts facts;
    // Describing the second timeline shows that the stream could be read again from its start. The
    // clip runs from 1 to 3.5 s, so it lasts 25,000,000 units of 100 ns.
    EXPECT_EQ(DescribeTimeline(CComQIPtr<IKaTimeline>(second), facts), S_OK);
    EXPECT_EQ(facts.duration, 25'000'000);
}

TEST_F(TimelineTranscoder, TheClientDecidesAboutClipsThatCantBeRead)
{
    std::filesystem::copy_file(MakeClip("a.mkv", "-c:v mpeg4 -g 1 -q:v 2 -c:a flac"), folder.Path("short.mkv"));
    // Every picture is a key frame of constant quality, so a third of the bytes holds roughly a
    // third of the 100 pictures.
    std::filesystem::resize_file(folder.Path("short.mkv"), std::filesystem::file_size(folder.Path("a.mkv")) / 3);
    std::ofstream(folder.Path("text.mp4")) << "no film";
    folder.Make("song.wav", "-f lavfi -i sine=d=1");
    // Opening a pipe that has no writer would normally block, so the job has to notice that this
    // is no regular file.
    ASSERT_EQ(mkfifo(folder.Path("pipe").c_str(), 0600), 0);
    // The codes: 1 for what can't be opened as a film, 2 for a file without the wanted kind of
    // stream, 3 for one that ends too early.
    const std::pair<std::string, int> bad[] = {
        {"missing.mp4", 1}, {"text.mp4", 1}, {"pipe", 1}, {"song.wav", 2}, {"short.mkv", 3}};
    Names told, targets;
    for (const auto& [file, code] : bad)
    {
        targets.push_back(std::to_string(targets.size()) + ".mp4");
        AddJob(VideoGroup({{"a.mkv", 0, 0.2}, {file, 3, 3.2}, {"a.mkv", 1, 1.2}}), targets.back());
        // The callback notes the code, the index of the clip in its group and the path; the bad
        // clip is the second of three, hence 1.
        told.push_back(std::to_string(code) + " 1 " + folder.Path(file));
    }
    AddJob(AudioGroup({{"short.mkv", 0, 4}}), "5.wav");
    told.push_back("3 0 " + folder.Path("short.mkv"));
    const LONG good = AddJob(BothGroups({{"a.mkv", 0, 0.2}, {"missing.mp4", 0, 1}}), "6.mp4");
    // The range ends at 0.2 s, where the missing clip begins, so this job never needs it and
    // finishes in every round without a report.
    Option<IKMTranscoderOptionRange>(good, KMT_OPTION_RANGE)->SetRange(0, 2'000'000);
    targets.insert(targets.end(), {"5.wav", "6.mp4"});
    const auto callback = Make<ClipCallback>();
    Register(callback->GetUnknown());

    // An answer of 1 stops and 2 goes on, whatever the action. An answer of 0 leaves it to the
    // action, where 1 stops and 6 goes on.
    const struct
    {
        LONG answer, action;
        bool stops;
    } cases[] = {{1, 6, true}, {0, 1, true}, {2, 1, false}, {0, 6, false}};
    for (const auto& [answer, action, stops] : cases)
    {
        SCOPED_TRACE(FormatNarrow("answer %d, action %d", answer, action));
        callback->answer = answer;
        TranscoderOption<IKMTranscoderOptionEEActionOnError>(KMT_OPTION_EEACTIONONERROR)->SetEEAction(action);
        Run();
        Names results(6, stops ? "Failed 6" : "Finished");
        results.push_back("Finished");
        EXPECT_EQ(JobResults(), results);
        // exchange also empties the list, so the next round starts from nothing.
        EXPECT_EQ(std::exchange(callback->heard, {}), told);
        EXPECT_EQ(Files(), stops ? Names{"6.mp4"} : targets);
    }
    // Each piece gives 5 pictures: 1 to 5, then black for the missing clip, read as 0, then 26 to
    // 30 from 1.0 s on.
    EXPECT_EQ(Numbers(Film(Out("0.mp4"))), (std::vector{1, 2, 3, 4, 5, 0, 0, 0, 0, 0, 26, 27, 28, 29, 30}));
    EXPECT_NEAR(Numbers(Film(Out("4.mp4"))).at(7), 33, 10) << "the last picture that the file has";
    // The sound ends early in the file, but the track keeps the full 4 s of its clip.
    EXPECT_NEAR(Film(Out("5.wav")).length, 4, 1e-4);
}

// Gaps can stand in for some clips, but a job without one readable clip fails, and so does an
// empty project.
TEST_F(TimelineTranscoder, AProjectWithNothingToReadFails)
{
    std::ofstream(Out("a.mp4")) << "earlier";
    AddJob(BothGroups({{"missing.mp4", 0, 0.4}}), "a.mp4");
    AddJob(AudioGroup({{"missing.mp4", 0, 0.4}}), "b.wav");
    AddJob(BothGroups({}), "c.mp4");
    Run();
    EXPECT_EQ(JobResults(), Names(3, "Failed 6"));
    EXPECT_EQ(Files(), Names{"a.mp4"});
    // A failed job leaves the earlier file at its target as it was, with the 7 bytes of its text.
    EXPECT_EQ(std::filesystem::file_size(Out("a.mp4")), 7u);
}

TEST_F(TimelineTranscoder, ACancelEndsALongGapAlsoFromTheCallback)
{
    // The second clip is placed at 300000 s, more than 83 hours in, so the test would hardly end
    // if the cancel weren't noticed while the gap is filled.
    AddJob(BothGroups({{"missing.mp4", 0, 1}, {"missing.mp4", 0, 1, 300000}}), "a.mp4");
    const auto callback = Make<ClipCallback>();
    callback->then = [&] { transcoder->CancelTranscoder(); };
    Register(callback->GetUnknown());
    Run();
    EXPECT_EQ(JobResults(), Names{"Aborted"});
    EXPECT_EQ(Files(), Names{});
}

// Windows Media jobs end when they stand still for 18 s.
TEST_F(TimelineTranscoder, TheClientMayAskItsUserForLong)
{
    const std::string song = folder.Make("a.wav", "-f lavfi -i sine=d=20");
    AddJob(AudioGroup({{song, 0, 20}, {"missing.wav", 0, 2}}), "a.wmv");
    const auto callback = Make<ClipCallback>();
    callback->answer = KMT_Action_Continue;
    // 20 s are longer than the 18 s limit, so waiting for an answer must not count as standing
    // still.
    callback->then = [] { Sleep(20000); };
    Register(callback->GetUnknown());
    RunAll();
}

// The clips and a project lie in the folder that the targets go to, so each target would overwrite
// something that a job reads.
TEST_F(TimelineTranscoder, NoTargetReplacesAClipOrAProject)
{
    const std::string first = DecodeSound(folder.Make("out/a.wav", "-f lavfi -i sine=d=1"));
    const std::string second = DecodeSound(folder.Make("out/b.wav", "-f lavfi -i sine=880:d=1"));
    AddJob(AudioGroup({{"out/a.wav", 0, 0.5}}), "a.wav");
    AddJob(AudioGroup({{"out/a.wav", 0, 0.5}}), "b.wav"); // of a later job
    // The name is relative, so it means out/b.wav once the project has moved into that folder.
    const std::string project = WriteProject(AudioGroup({{"b.wav", 0, 0.5}}));
    std::filesystem::rename(project, Out("project.wav"));
    ASSERT_EQ(Add(Out("project.wav")), S_OK);
    SetTarget("project.wav");
    RunAll();
    // Each target gets a free name with (2), also b.wav, which is no clip of its own job but of
    // the item added after it.
    EXPECT_EQ(Files(), (Names{"a (2).wav", "a.wav", "b (2).wav", "b.wav", "project (2).wav", "project.wav"}));
    EXPECT_TRUE(DecodeSound(Out("a.wav")) == first);
    EXPECT_TRUE(DecodeSound(Out("b.wav")) == second);
}
} // namespace
