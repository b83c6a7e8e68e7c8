// A list whose items fail, meet existing files or are stopped.
#include "ListClient.h"

#include <future>

namespace
{
using ListFailures = ListClient;

// The answer is a function, so that a test can look at the list, or change its files, while the
// run waits for the client.
struct ErrorCallback : FakeObject<IKMTCallbackGeneralError>
{
    HRESULT OnGeneralError(KMT_Error code, LONG* pAction) override
    {
        // The code is stored before the answer is asked for, so an answer that counts what was
        // heard includes the present call.
        heard.push_back(code);
        *pAction = answer();
        return S_OK;
    }
    std::vector<LONG> heard;
    std::function<LONG()> answer;
};

struct RipCallback : FakeObject<IKMTCallbackAudioCdRipError>
{
    HRESULT OnAudioCdRipError(KMT_Error code, LONG track, LONG* pAction) override
    {
        // Code and track are kept as one text: error 6 in the second track reads "6 in 2".
        heard.push_back(FormatNarrow("%d in %d", code, track));
        *pAction = answer;
        return S_OK;
    }
    Names heard;
    LONG answer = 0;
};

struct SourceCallback : FakeObject<IKMTCallbackSourceFileError>
{
    HRESULT OnSourceFileError(KMT_Error code, BSTR, LONG* pAction) override
    {
        heard.push_back(code);
        *pAction = answer;
        return S_OK;
    }
    std::vector<LONG> heard;
    LONG answer = 0;
};

// The second of three sources vanishes after it was added. The table pairs the client's answer
// with the action set for this error, and the last part retries until the file is back.
TEST_F(ListFailures, ASourceIsGone)
{
    for (const char* name : {"a.wav", "b.wav", "c.wav"})
        ASSERT_EQ(Add(MakeSong(name)), S_OK);
    SetAll(KMT_PROFILETYPE_AUDIO_FLAC);
    std::filesystem::remove(folder.Path("b.wav"));
    const auto callback = Make<ErrorCallback>();
    Register(callback);

    const Names stopped{"Finished", "Failed 6", "Aborted"}, wentOn{"Finished", "Failed 6", "Finished"};
    const struct
    {
        // An answer of 0 leaves the choice to the option, and another answer overrules it: 1 stops
        // although the option is 2, and 2 goes on although the option is 1. Option 3 tries again
        // by itself and gives up after the fourth failure.
        LONG answer, option;
        size_t asked;
        Names results;
    } cases[] = {{0, 1, 1, stopped}, {1, 2, 1, stopped}, {0, 3, 4, stopped}, {2, 1, 1, wentOn}, {0, 2, 1, wentOn}};
    // Rows that stop come first, because files stay from one row to the next and a c.flac would
    // spoil the lists that expect a.flac alone.
    for (const auto& row : cases)
    {
        SCOPED_TRACE(FormatNarrow("%d %d", row.answer, row.option));
        callback->answer = [&] {
            // A client that waits for the end would miss what follows.
            EXPECT_EQ(JobResults(), (Names{"Finished", "Running", "Pending"}));
            EXPECT_EQ(StateOf(AllJobs()), TranscoderJobState_Running);
            return row.answer;
        };
        SetAction(KMT_Error_CannotUseSource, row.option);
        EXPECT_EQ(Run().size(), row.results == stopped ? 3u : 5u);
        EXPECT_EQ(JobResults(), row.results);
        // A run that went on counts as finished, yet the error of the failed item can still be
        // read from the list.
        EXPECT_EQ(StateOf(AllJobs()), row.results == stopped ? TranscoderJobState_Failed : TranscoderJobState_Finished);
        EXPECT_EQ(ErrorOf(AllJobs()), KMT_Error_CannotUseSource);
        EXPECT_EQ(std::exchange(callback->heard, {}), std::vector<LONG>(row.asked, KMT_Error_CannotUseSource));
        EXPECT_EQ(Files(), row.results == stopped ? Names{"a.flac"} : (Names{"a.flac", "c.flac"}));
    }

    ASSERT_EQ(files->RemoveFile(2), S_OK);
    callback->answer = [&] {
        EXPECT_EQ(JobResults(), (Names{"Finished", "Running"}));
        EXPECT_EQ(StateOf(AllJobs()), TranscoderJobState_Running);
        // The source returns with the sixth call, later than the four tries of option 3, so a
        // client may ask for a retry more often than the option does by itself. The table's last
        // row left heard empty.
        if (callback->heard.size() == 6)
            MakeSong("b.wav");
        return KMT_Action_Retry;
    };
    RunAllItems();
    EXPECT_NEAR(SoundLength(Film(Out("b.flac"))), 1, 0.01);
}

// The second track covers sectors 30 to 629, and reads that begin behind 400 fail. So a good part
// of it is written before the error.
TEST_F(ListFailures, ATrackBreaksOffInItsMiddle)
{
    const CdImage image({{30}, {600}, {30}});
    int failures = 1;
    Insert(image)->afterRead = [&](ULONG first, ULONG, ULONG&) {
        // Each failing read takes one from the counter, and at 0 the disc reads well again: with
        // 1, the first read behind sector 400 fails and its repetition succeeds.
        if (first <= 400 || first >= 630 || !std::exchange(failures, std::max(failures - 1, 0)))
            return S_OK;
        Sleep(200); // drives try for a while, and what was read is written meanwhile
        return E_FAIL;
    };
    SetAll(KMT_PROFILETYPE_AUDIO_WAVE);
    const auto callback = Make<RipCallback>();
    Register(callback);
    const auto run = [&](LONG answer, int failingReads) {
        callback->answer = answer;
        failures = failingReads;
        Run();
        // The client is asked once for each run, even if a thousand reads would fail.
        EXPECT_EQ(std::exchange(callback->heard, {}), Names{"6 in 2"});
        return JobResults();
    };
    const Names all{"Track 01.wav", "Track 02.wav", "Track 03.wav"};
    // The wave file holds the samples unchanged, so a whole track can be found in it as one piece.
    const auto isWhole = [&] { return ReadBytes(Out(all[1])).find(image.samples[1]) != std::string::npos; };

    EXPECT_EQ(run(KMT_Action_Stop, 1000), (Names{"Finished", "Failed 6", "Aborted"}));
    EXPECT_EQ(Files(), Names{all[0]});
    // Skipping keeps what was read so far, while stopping above removed it.
    EXPECT_EQ(run(KMT_Action_Skip, 1000), (Names{"Finished", "Failed 6", "Finished"}));
    EXPECT_EQ(Files(), all);
    EXPECT_FALSE(isWhole());
    EXPECT_EQ(run(KMT_Action_Retry, 1), Names(3, "Finished"));
    EXPECT_TRUE(isWhole());
    // The whole file of the run before is still there, and a rip that breaks off must not take its
    // place.
    run(KMT_Action_Skip, 1000);
    EXPECT_TRUE(isWhole());
    EXPECT_EQ(Files(), all);

    // The second try begins where the first one did.
    CComPtr<IStream> stream;
    SHCreateStreamOnFileW(folder.WidePath("stream.wav").c_str(), STGM_CREATE | STGM_READWRITE, &stream);
    Option<IKMTranscoderOptionSetOutputStream>(1, KMT_OPTION_SETOUTPUTSTREAM)->SetOutputStream(stream);
    // The file of the successful retry is the measure: if the new try were appended to what the
    // first one wrote, the stream would differ from it.
    EXPECT_EQ(run(KMT_Action_Retry, 1), Names(3, "Finished"));
    EXPECT_TRUE(ReadBytes(folder.Path("stream.wav")) == ReadBytes(Out(all[1])));
}

// Our Windows Media writer never reports the two errors, so the disc does.
TEST_F(ListFailures, TheClientCanExcuseTwoErrors)
{
    // The disc's hook holds this by reference, so each row changes what reads behind sector 100
    // return.
    HRESULT error = S_OK;
    Insert(CdImage({{150}}))->afterRead = [&](ULONG first, ULONG, ULONG&) { return first > 100 ? error : S_OK; };
    SetAll(KMT_PROFILETYPE_AUDIO_WAVE);
    const auto callback = Make<SourceCallback>();
    Register(callback);
    // Two of the three codes reach the client, and only the answer to skip turns them into
    // success. A retry is not carried out here: the client is asked once and the item fails. Rows
    // that finish come last, as their file stays in the folder.
    const struct
    {
        ULONG error;
        LONG answer;
        size_t asked;
        std::string result;
    } cases[] = {{0xC00D002F, KMT_Action_None, 1, "Failed 6"},
                 {0xC00D080D, KMT_Action_Retry, 1, "Failed 6"},
                 {0xC00D0030, KMT_Action_Skip, 0, "Failed 6"},
                 {0xC00D002F, KMT_Action_Skip, 1, "Finished"},
                 {0xC00D080D, KMT_Action_Skip, 1, "Finished"}};
    for (const auto& row : cases)
    {
        SCOPED_TRACE(FormatNarrow("%X %d", row.error, row.answer));
        error = static_cast<HRESULT>(row.error);
        callback->answer = row.answer;
        Run();
        EXPECT_EQ(JobResults(), Names{row.result});
        EXPECT_EQ(std::exchange(callback->heard, {}), std::vector<LONG>(row.asked, KMT_Error_CannotUseSource));
        EXPECT_EQ(Files().empty(), row.result != "Finished");
    }
}

// The disc holds back a read for as long as the item counts as running. So the item can only fail
// in time if something other than the reading notices that nothing moves.
TEST_F(ListFailures, AWindowsMediaItemThatStandsStillForTenSecondsFails)
{
    DWORD stoodFor = 0;
    Insert(CdImage({{300}}))->afterRead = [&](ULONG first, ULONG count, ULONG&) {
        if (first > 200 && count && !stoodFor)
        {
            const DWORD start = GetTickCount();
            // The limit of 40 s lets the test end even if nobody gives the item up.
            while (JobResults() == Names{"Running"} && GetTickCount() - start < 40'000)
                Sleep(50);
            stoodFor = GetTickCount() - start;
        }
        return S_OK;
    };
    SetAll(KMT_PROFILETYPE_AUDIO_WINDOWSMEDIA);
    Run();
    EXPECT_EQ(JobResults(), Names{"Failed 6"});
    // The lower bound shows that the item failed for standing still and not at once. It is well
    // below ten seconds, since the clock of the list may have started before this read.
    EXPECT_GT(stoodFor, 5000u);
    EXPECT_EQ(Files(), Names{});
}

// The project has a clip of one second and a missing one of the same length. The first run has to
// get through with the usual settings, the second is stopped by the option, the third by the
// client's answer although the option says to continue.
TEST_F(ListFailures, AMissingClipStopsTheRunOnlyWhenAskedTo)
{
    AddProject(AudioGroup({{MakeSong("a.wav"), 0, 1}, {folder.Path("gone.wav"), 0, 1}}));
    ASSERT_EQ(Add(folder.Path("a.wav")), S_OK);
    SetAll(KMT_PROFILETYPE_AUDIO_WAVE);
    RunAllItems();
    const auto option = TranscoderOption<IKMTranscoderOptionEEActionOnError>(KMT_OPTION_EEACTIONONERROR);
    option->SetEEAction(KMT_Action_Stop);
    Run();
    EXPECT_EQ(JobResults(), (Names{"Aborted 4", "Aborted"}));

    const auto callback = Make<ClipCallback>();
    callback->answer = KMT_Action_Stop;
    Register(callback);
    option->SetEEAction(KMT_Action_Continue);
    Run();
    EXPECT_EQ(JobResults(), (Names{"Aborted 4", "Aborted"}));
    // This is still the file of the first run: the missing clip keeps its second, and the two
    // aborted runs left the file alone.
    EXPECT_NEAR(SoundLength(Film(Out("Timeline 0.wav"))), 2, 0.01);
}

TEST_F(ListFailures, ExistingTargets)
{
    ASSERT_EQ(Add(MakeSong("a.wav")), S_OK);
    SetAll(KMT_PROFILETYPE_AUDIO_MP3);
    // Actions 1, 2 and 3 fail and keep the old file, and 4 replaces it. Actions 0 and 5 write a
    // further file beside it, so they come last and the count grows to 2 and then 3.
    const struct
    {
        LONG action;
        std::string result;
        size_t files;
    } cases[] = {{1, "Failed 6", 1}, {3, "Failed 6", 1}, {2, "Failed 10", 1},
                 {4, "Finished", 1}, {0, "Finished", 2}, {5, "Finished", 3}};
    for (const auto& row : cases)
    {
        SCOPED_TRACE(row.action);
        // Written anew for each row, because the row that overwrites leaves a real song here.
        std::ofstream(Out("a.mp3")) << "old";
        SetAction(KMT_Error_FileExists, row.action);
        Run();
        EXPECT_EQ(JobResults(), Names{row.result});
        EXPECT_EQ(Files().size(), row.files);
        EXPECT_EQ(ReadBytes(Out("a.mp3")) == "old", row.action != KMT_Action_Overwrite);
    }
}

TEST_F(ListFailures, ANewTryLeavesAFileThatCameMeanwhile)
{
    const auto cd = Insert(CdImage({{30}}));
    cd->afterRead = [&](ULONG, ULONG, ULONG&) {
        std::ofstream(Out("other")) << "other";
        // A second file beside "other" means that the item has begun to write. Then "other" moves
        // to the name the item is meant to get, as if another program had saved there meanwhile.
        if (Files().size() == 2)
            std::filesystem::rename(Out("other"), Out("Track 01.wav"));
        return S_OK;
    };
    const auto callback = Make<ErrorCallback>();
    callback->answer = [&] {
        // The disc stops meddling before the retry, so the new try meets the foreign file and
        // nothing else.
        cd->afterRead = nullptr;
        return KMT_Action_Retry;
    };
    Register(callback);
    SetAll(KMT_PROFILETYPE_AUDIO_WAVE);
    RunAllItems();
    EXPECT_EQ(callback->heard, std::vector<LONG>{KMT_Error_NotValidTarget});
    EXPECT_EQ(Files(), (Names{"Track 01 (2).wav", "Track 01.wav"}));
    EXPECT_EQ(ReadBytes(Out("Track 01.wav")), "other");
}

// Three cases meet here: a.flac and a.wav want the same name, b.wav wants the name of a source
// that lies in the target folder, and that source, b.mp3, would be written over itself. Each gives
// way to the next free number.
TEST_F(ListFailures, NoItemWritesOverASourceOrAResult)
{
    for (const char* name : {"a.flac", "a.wav", "b.wav", "out/b.mp3"})
        ASSERT_EQ(Add(MakeSong(name)), S_OK);
    const std::string source = ReadBytes(Out("b.mp3"));
    SetAll(KMT_PROFILETYPE_AUDIO_MP3);
    RunAllItems();
    EXPECT_EQ(Files(), (Names{"a (2).mp3", "a.mp3", "b (2).mp3", "b (3).mp3", "b.mp3"}));
    EXPECT_TRUE(ReadBytes(Out("b.mp3")) == source);
}

TEST_F(ListFailures, ACancelOrTheLastReleaseEndsTheItemThatRuns)
{
    // The release has to come second, because it leaves no list for another turn.
    for (const bool release : {false, true})
    {
        std::promise<void> inTheMiddle;
        std::once_flag once;
        const auto cd = Insert(CdImage({{30}, {3000}, {30}}));
        // Sector 100 lies in the long second track. The pause in each read there keeps the item
        // running until the cancel or release arrives.
        cd->afterRead = [&](ULONG first, ULONG, ULONG&) {
            if (first > 100)
            {
                // The reads go on after the first signal, and setting a promise twice would throw.
                std::call_once(once, [&] { inTheMiddle.set_value(); });
                Sleep(200);
            }
            return S_OK;
        };
        SetAll(KMT_PROFILETYPE_AUDIO_WAVE);
        std::ofstream(Out("Track 02.wav")) << "old";
        ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
        inTheMiddle.get_future().wait();
        EXPECT_EQ(transcoder->StartTranscoder(), E_UNEXPECTED);
        if (release)
        {
            // With both references gone, the list has to end the run itself. Its results can't be
            // asked for any more, but the events and the files must be the same as after a cancel.
            files = nullptr;
            transcoder = nullptr;
        }
        else
        {
            transcoder->CancelTranscoder();
            EXPECT_EQ(JobResults(), (Names{"Finished", "Aborted 4", "Aborted"}));
        }
        // The item that was broken off reports its end too, the one that never began doesn't.
        EXPECT_EQ(events->Take(), (Events{L"Started", L"Item.Completed", L"Item.Completed", L"Completed"}));
        EXPECT_EQ(Files(), (Names{"Track 01.wav", "Track 02.wav"}));
        EXPECT_EQ(ReadBytes(Out("Track 02.wav")), "old");
    }
}

// The cancel comes from inside the list's own event, so it must not wait for that handler to
// return.
TEST_F(ListFailures, AHandlerCanCancel)
{
    ASSERT_EQ(Add(MakeSong("a.wav")), S_OK);
    ASSERT_EQ(Add(MakeSong("b.wav")), S_OK);
    std::promise<void> completed;
    events->then = [&](const std::wstring& event) {
        if (event == L"Started")
            transcoder->CancelTranscoder();
        if (event == L"Completed")
            completed.set_value();
    };
    ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
    completed.get_future().wait();
    // A further cancel, after the end was reported, must neither hang nor change the results.
    transcoder->CancelTranscoder();
    EXPECT_EQ(JobResults(), (Names{"Aborted 4", "Aborted"}));
    EXPECT_EQ(Files(), Names{});
}

// The last references are dropped while the list is still calling the handler. The list must
// neither wait for this call to end nor be destroyed under it, and the promise is set only after
// both releases have returned.
TEST_F(ListFailures, TheLastHandlerCanReleaseTheList)
{
    ASSERT_EQ(Add(MakeSong("a.wav")), S_OK);
    std::promise<void> released;
    events->then = [&](const std::wstring& event) {
        if (event != L"Completed")
            return;
        files = nullptr;
        transcoder = nullptr;
        released.set_value();
    };
    ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
    released.get_future().wait();
}
} // namespace
