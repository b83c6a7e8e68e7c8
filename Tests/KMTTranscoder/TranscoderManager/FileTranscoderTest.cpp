/*
 * Converts lists of generated sounds with the file transcoder and compares the job results, the
 * names in the target folder and the decoded sound with what a client should get. The sources
 * differ in pitch or title, so a target can be traced to its source. Many tests place an old
 * target of seven bytes, "earlier", and check whether it was kept or replaced. Beyond single runs
 * they cover pausing and cancelling, callbacks, two transcoders with one target, output to streams
 * and the release of all objects at the end.
 */
#include "Interfaces/KMTProfiles.h"
#include "Support/RecordingLogger.h"
#include "Support/TranscoderClient.h"

// Lets the last test ask whether COM objects are still alive.
extern "C" HRESULT DllCanUnloadNow();

namespace
{
class FileTranscoder : public TranscoderClient
{
protected:
    FileTranscoder() : TranscoderClient(KMT_TRANSCODERID_FILE) {}

    // A sine of its own pitch, so that files can be told apart.
    std::string MakeSound(const std::string& name, int frequency = 440, double seconds = 0.5)
    {
        std::filesystem::create_directories(std::filesystem::path(folder.Path(name)).parent_path());
        return folder.Make(name, "-f lavfi -i sine=frequency=" + std::to_string(frequency) +
                                     ":sample_rate=44100:duration=" + std::to_string(seconds) + " -ac 2");
    }
    // ASSERT_EQ leaves just this helper when it fails; the calling test goes on.
    void SetProfile(LONG item, const wchar_t* type = KMT_PROFILETYPE_AUDIO_WAVE)
    {
        ASSERT_EQ(SetGeneric(item, type), S_OK);
    }
    void AddAsWave(const std::string& path)
    {
        // The count before the add is the index of the new item, because Add appends to the list.
        LONG count = 0;
        ASSERT_EQ(files->GetFilesCount(&count), S_OK);
        ASSERT_EQ(Add(path), S_OK);
        SetProfile(count);
    }
};
} // namespace

TEST_F(FileTranscoder, ConvertsWhatTheListHolds)
{
    // The names hold characters with a meaning in URIs: if a plain path was decoded as one, "%41"
    // would become "A" and "#" would end it.
    const std::string first = MakeSound("a b#%41.wav", 440), second = MakeSound("ü.flac", 550),
                      third = MakeSound("third.wav", 660);
    EXPECT_EQ(Add(folder.Path("missing.wav")), HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND));
    std::ofstream(folder.Path("text.mp3")) << "no sound";
    EXPECT_TRUE(FAILED(Add(folder.Path("text.mp3"))));
    EXPECT_EQ(files->AddFile(-1, nullptr), E_POINTER);
    AddAsWave(first);
    AddAsWave(third);
    // Goes between the other two and comes as a URI, while they came as plain paths.
    EXPECT_EQ(files->AddFile(1, CComBSTR(L"file://" + WideFromUtf8(second))), S_OK);
    SetProfile(1, KMT_PROFILETYPE_AUDIO_FLAC);
    // The third sound is at index 2 only if the insertion moved it and the refused files took no
    // place in the list.
    EXPECT_EQ(Text([&](BSTR* out) { return files->GetFile(2, out); }), WideFromUtf8(third));
    CComBSTR none;
    EXPECT_EQ(files->GetFile(3, &none), E_POINTER);
    // An unused item stays in the list but gets no event, no result and no target.
    Option<IKMTranscoderOptionUseItem>(2, KMT_OPTION_USEITEM)->SetUseItem(0);

    EXPECT_EQ(Run(), (Events{L"Started", L"Item.Completed", L"Item.Completed", L"Completed"}));
    EXPECT_EQ(JobResults(), (Names{"Finished", "Finished"}));
    EXPECT_EQ(Files(), (Names{"a b#%41.wav", "ü.flac"}));
    // Wave and FLAC keep the samples as they are, so the decoded sound can be compared for
    // equality.
    EXPECT_TRUE(DecodeSound(folder.Path("out/a b#%41.wav")) == DecodeSound(first));
    EXPECT_TRUE(DecodeSound(folder.Path("out/ü.flac")) == DecodeSound(second));
}

TEST_F(FileTranscoder, RefusesAStartWithoutTargetOrSource)
{
    EXPECT_EQ(transcoder->StartTranscoder(), E_FAIL);
    AddAsWave(MakeSound("a.wav"));
    // An item that was added and removed again must count as no source.
    EXPECT_EQ(files->RemoveFile(0), S_OK);
    EXPECT_EQ(transcoder->StartTranscoder(), E_FAIL);

    AddAsWave(folder.Path("a.wav"));
    ASSERT_EQ(TargetFolder()->SetFolderPath(nullptr), S_OK);
    EXPECT_EQ(transcoder->StartTranscoder(), E_FAIL);
    // A refused start tells the client nothing.
    EXPECT_EQ(events->Take(), Events{});

    const auto name = Option<IKMTranscoderOptionSetOutputFileName>(0, KMT_OPTION_SETOUTPUTFILENAME);
    // A full path makes up for the missing target folder, and VARIANT_TRUE lets the extension be
    // added: "out/x" becomes "out/x.wav".
    name->SetOutputFileName(CComBSTR(folder.WidePath("out/x")), VARIANT_TRUE);
    Run();
    // This folder doesn't exist. The start still works, and the job fails with 10.
    name->SetOutputFileName(CComBSTR(folder.WidePath("nowhere/x.wav")), VARIANT_FALSE);
    Run();
    EXPECT_EQ(JobResults(), Names{"Failed 10"});
    EXPECT_EQ(Files(), Names{"x.wav"});
}

TEST_F(FileTranscoder, NeverLosesAFile)
{
    const std::string sound = MakeSound("out/a.wav", 440), twin = MakeSound("more/a.flac", 550),
                      lost = MakeSound("lost.flac", 660);
    const std::string before = DecodeSound(sound);
    // The source of this target will be gone before its turn, so the old file must outlast a job
    // that can't replace it.
    std::ofstream(folder.Path("out/lost.wav")) << "earlier";
    AddAsWave(sound); // into its own folder
    AddAsWave(twin);  // with the same title
    AddAsWave(lost);  // gone before its turn
    std::filesystem::remove(lost);

    // One event for the start, three for the items and one for the end; the failed item has its
    // own event too.
    EXPECT_EQ(Run().size(), 5);
    EXPECT_EQ(JobResults(), (Names{"Finished", "Finished", "Failed 6"}));
    // "a.wav" is itself a source, so its conversion moves on to "a (2).wav" and the one with the
    // same title to "a (3).wav".
    EXPECT_EQ(Files(), (Names{"a (2).wav", "a (3).wav", "a.wav", "lost.wav"}));
    EXPECT_TRUE(DecodeSound(sound) == before);
    EXPECT_TRUE(DecodeSound(folder.Path("out/a (2).wav")) == before);
    EXPECT_TRUE(DecodeSound(folder.Path("out/a (3).wav")) == DecodeSound(twin));
    EXPECT_EQ(ReadBytes(folder.Path("out/lost.wav")), "earlier");
}

TEST_F(FileTranscoder, CutsALongNameInFrontOfItsExtension)
{
    // The source's name has 247 + 8 = 255 characters, which is the most that common file systems
    // take. Its title, "x…x.wav", has 251. The target keeps 244 of them and its whole extension,
    // 248 in all.
    const std::string name(247, 'x');
    AddAsWave(MakeSound(name + ".wav.wav"));
    Run();
    EXPECT_EQ(JobResults(), Names{"Finished"});
    EXPECT_EQ(Files(), Names{name.substr(0, 244) + ".wav"});
}

TEST_F(FileTranscoder, LeavesUnusedSourcesAlone)
{
    AddAsWave(MakeSound("out/a.flac"));
    AddAsWave(MakeSound("out/a.wav", 550));
    // Item 1 isn't converted, but its file has the name that item 0 would take for its target.
    Option<IKMTranscoderOptionUseItem>(1, KMT_OPTION_USEITEM)->SetUseItem(0);
    const std::string before = ReadBytes(folder.Path("out/a.wav"));
    Run();
    EXPECT_EQ(Files(), (Names{"a (2).wav", "a.flac", "a.wav"}));
    EXPECT_TRUE(ReadBytes(folder.Path("out/a.wav")) == before);
}

TEST_F(FileTranscoder, AsksWhatToDoWithAnExistingTarget)
{
    AddAsWave(MakeSound("a.flac"));
    const std::string target = folder.Path("out/a.wav");
    const auto option = TranscoderOption<IKMTranscoderOptionActionOnError>(KMT_OPTION_ACTIONONERROR);
    // Starts from a folder that holds just the old target, runs with the action set for existing
    // files and returns the number of events.
    const auto run = [&](LONG action, const char* result, const Names& left) {
        std::filesystem::remove_all(folder.Path("out"));
        std::filesystem::create_directory(folder.Path("out"));
        std::ofstream(target) << "earlier";
        option->SetAction(KMT_Error_FileExists, action);
        const Events told = Run();
        EXPECT_EQ(JobResults(), Names{result});
        EXPECT_EQ(Files(), left);
        // "earlier" has seven bytes, so another size means that the target was overwritten, which
        // action 4 alone may do.
        EXPECT_EQ(std::filesystem::file_size(target) != 7, action == 4);
        return told.size();
    };
    // Action 0 moves on to a free name, 1 and 2 keep the old file and fail with different codes,
    // and 4 overwrites. A skipped item has no event of its own, which leaves two instead of three.
    EXPECT_EQ(run(0, "Finished", {"a (2).wav", "a.wav"}), 3);
    EXPECT_EQ(run(1, "Failed 11", {"a.wav"}), 3);
    EXPECT_EQ(run(2, "Failed 10", {"a.wav"}), 2); // skipped
    EXPECT_EQ(run(4, "Finished", {"a.wav"}), 3);

    // A client that answers itself comes before the option.
    const auto callback = Make<TargetCallback>();
    Register(callback->GetUnknown());
    callback->action = 5;
    callback->newPath = folder.WidePath("out/new.wav").c_str();
    // The option still says to skip, but the callback answers with a new path and wins.
    EXPECT_EQ(run(2, "Finished", {"a.wav", "new.wav"}), 3);
    EXPECT_EQ(callback->asked, std::vector{WideFromUtf8(target)});
}

TEST_F(FileTranscoder, PausesResumesAndCancels)
{
    // Twenty minutes of sound, so that the job is still at work when the pause and the cancel
    // come.
    AddAsWave(MakeSound("long.flac", 440, 1200));
    const std::string target = folder.Path("out/long.wav");
    std::ofstream(target) << "earlier";
    const auto progress = [&] { return ProgressOf(AllJobs()); };
    const auto waitFor = [&](double value) { return Eventually([&] { return progress() > value; }); };
    // The job writes to a file of this name and leaves the target alone until it has finished.
    // file_size throws if there is no such file yet.
    const auto written = [&] { return std::filesystem::file_size(folder.Path("out/unfinished 1.wav")); };

    ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
    ASSERT_TRUE(waitFor(0));
    ASSERT_EQ(transcoder->Pause(), S_OK);
    // The job looks for requests every 200 ms.
    const auto [paused, size] = WaitUntilStill([&] { return std::pair(progress(), written()); }, 500);
    // Longer than the interval at which the job looks for requests, so a job that went on would
    // show in the progress or the size.
    Sleep(300);
    EXPECT_EQ(progress(), paused);
    EXPECT_EQ(written(), size);
    // Below 1, the job was really held in the middle and had not simply finished.
    EXPECT_LT(paused, 1);
    ASSERT_EQ(transcoder->Resume(), S_OK);
    EXPECT_TRUE(waitFor(paused));
    ASSERT_EQ(transcoder->Pause(), S_OK);
    // Gives the job time to reach the pause, so that the cancel has to wake a waiting job.
    Sleep(300);
    ASSERT_EQ(transcoder->CancelTranscoder(), S_OK);
    EXPECT_EQ(events->Take(), (Events{L"Started", L"Item.Completed", L"Aborted", L"Completed"}));
    EXPECT_EQ(JobResults(), Names{"Aborted"});
    // The unfinished file has been removed and the old target wasn't touched.
    EXPECT_EQ(Files(), Names{"long.wav"});
    EXPECT_EQ(ReadBytes(target), "earlier");

    // The range is in units of 100 ns: 100'000'000 is second 10 and 300'000'000 is second 30, as
    // in the atrim filter below. It also shows that the same transcoder can run again after a
    // cancel.
    Option<IKMTranscoderOptionRange>(0, KMT_OPTION_RANGE)->SetRange(100'000'000, 300'000'000);
    Run();
    EXPECT_EQ(JobResults(), Names{"Finished"});
    EXPECT_TRUE(DecodeSound(target) == DecodeSound(folder.Path("long.flac"), "s16le", "-af atrim=10:30"));
}

TEST_F(FileTranscoder, ACallbackWaitsForTheEndOfAnotherOne)
{
    AddAsWave(MakeSound("long.flac", 440, 600));
    // Copies the driver part of the fixture, which keeps hold of the first transcoder while
    // SetUp() below gives the fixture another one.
    TranscoderDriver other = *this;
    ASSERT_EQ(other.transcoder->StartTranscoder(), S_OK);
    other.WaitForProgress();
    EXPECT_EQ(other.transcoder->Pause(), S_OK);

    std::filesystem::create_directory(folder.Path("second"));
    ASSERT_NO_FATAL_FAILURE(SetUp());
    SetTargetFolder(folder.WidePath("second"));
    AddAsWave(MakeSound("a.flac"));
    std::ofstream(folder.Path("second/a.wav")) << "earlier";
    const auto callback = Make<TargetCallback>();
    callback->action = KMT_Action_Overwrite;
    // Cancelling the other transcoder from here has to last until its run is over, so its result
    // and the removal of its unfinished file can be checked right away.
    callback->then = [&] {
        other.transcoder->CancelTranscoder();
        EXPECT_EQ(other.JobResults(), std::vector<std::string>{"Aborted"});
        EXPECT_EQ(Files(), Names{});
        transcoder->CancelTranscoder(); // its own one can't be waited for
    };
    Register(callback->GetUnknown());
    Run();
    // The cancel counts more than the callback's answer to overwrite.
    EXPECT_EQ(JobResults(), Names{"Aborted"});
}

TEST_F(FileTranscoder, TheFirstOfTwoToFinishHasTheTarget)
{
    std::string sounds[2];
    for (size_t i = 0; i < 2; ++i)
    {
        const std::string name = std::to_string(i);
        std::filesystem::create_directory(folder.Path(name));
        // The title tag tells later which of the two sources the target came from, as both have
        // the same name and sound.
        sounds[i] = folder.Make(name + "/a.flac", "-f lavfi -i sine=duration=300 -metadata title=" + name);
    }
    // Either one may finish first, regardless of which was started first.
    for (const size_t first : {0, 1})
    {
        TranscoderDriver both[2]; // in the order of their starts
        for (size_t i = 0; i < 2; ++i)
        {
            ASSERT_NO_FATAL_FAILURE(both[i].Create(kind));
            both[i].SetTargetFolder(folder.WidePath("out"));
            // Add works on the fixture's list, so this points it to the list of the current
            // transcoder.
            files = both[i].Source<IKMTranscoderConfiguratorSourceFilesList>(KMT_CONFIGURATOR_SOURCE_FILESLIST);
            ASSERT_EQ(Add(sounds[i]), S_OK);
            both[i]
                .Option<IKMTranscoderOptionGenericProfile>(0, KMT_OPTION_GENERICPROFILE)
                ->SetProfile(MakeGenericProfile(KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC));
            ASSERT_EQ(both[i].transcoder->StartTranscoder(), S_OK);
            both[i].WaitForProgress();
            both[i].transcoder->Pause();
        }
        Sleep(300); // the jobs look for requests every 200 ms
        // The second one stays paused until the first has put its file in place. It then finds the
        // name taken and fails with 10 instead of replacing the other's result.
        for (const size_t i : {first, 1 - first})
        {
            EXPECT_EQ(both[i].JobResults(), Names{"Running"});
            both[i].transcoder->Resume();
            EXPECT_TRUE(Eventually([&] { return HasEnded(both[i].AllJobs()); }));
            EXPECT_EQ(both[i].JobResults(), Names{i == first ? "Finished" : "Failed 10"});
            both[i].transcoder->CancelTranscoder();
        }
        EXPECT_EQ(Files(), Names{"a.wma"});
        EXPECT_EQ(AskAbout(Out("a.wma"), "format_tags=title"), std::to_string(first));
        EXPECT_NEAR(SecondsOfSound(Out("a.wma")), 300, 0.1);
        // Otherwise the next round would find an old target before either transcoder has started.
        std::filesystem::remove(Out("a.wma"));
    }
}

TEST_F(FileTranscoder, GoesOnAfterACancelInTheMiddleOfTheList)
{
    const std::string sound = MakeSound("song.wav");
    // Counts the old targets that are still untouched, by their size of seven bytes.
    const auto earlier = [&] {
        return std::ranges::count_if(std::filesystem::directory_iterator(folder.Path("out")),
                                     [](const auto& entry) { return entry.file_size() == 7; });
    };
    for (int i = 0; i < 6; ++i)
    {
        const std::string name = std::to_string(i) + ".wav";
        std::filesystem::copy_file(sound, folder.Path(name));
        std::ofstream(folder.Path("out/" + name)) << "earlier";
        AddAsWave(folder.Path(name));
    }
    EXPECT_EQ(Run(2), (Events{L"Started", L"Item.Completed", L"Item.Completed", L"Aborted", L"Completed"}));
    // Items whose turn never came read as pending, not as aborted, and their 6 - 2 = 4 old targets
    // are still there.
    EXPECT_EQ(JobResults(), (Names{"Finished", "Finished", "Pending", "Pending", "Pending", "Pending"}));
    EXPECT_EQ(earlier(), 4);
    // The next run takes the list from its beginning, so the two finished items are converted
    // again, over their own targets.
    Run();
    EXPECT_EQ(JobResults(), Names(6, "Finished"));
    EXPECT_EQ(earlier(), 0);
    EXPECT_EQ(Files().size(), 6);
}

TEST_F(FileTranscoder, LogsWhatFails)
{
    const RecordingLogger logger;
    AddAsWave(MakeSound("a.flac"));
    RecordingLogger::OnNewThread([&] { EXPECT_TRUE(FAILED(Add(folder.Path("missing.wav")))); });
    // The source vanishes after it was added, so the failure comes up inside the job.
    std::filesystem::remove(folder.Path("a.flac"));
    Run();
    std::vector<std::wstring> lines;
    // Keeps the entries of severity 3 from TranscoderManager and cuts off what precedes the failed
    // call, so the test doesn't depend on the error text. substr throws if an entry names no call.
    for (const LogLine& line : logger.service->lines)
        if (line.file.starts_with(L"TranscoderManager") && line.severity == 3)
            lines.push_back(line.function + L": " + line.message.substr(line.message.rfind(L"from call ")));
    // One failure in the job is logged twice, first where it occurs and then by the thread that
    // called the job.
    EXPECT_EQ(lines, (std::vector<std::wstring>{
                         L"CKMTranscoderFile::AddFile: from call "
                         L"m_pRootFileItem->AddChildItemConfigurator(lInsertBefore, bstrUri)",
                         L"CTranscoderJobFile::OnBeginTranscode: from call m_pItemProcessorFile->CreateGraph()",
                         L"CKMTranscoderBase::JobThread: from call job->OnBeginTranscode( bSkipThisJob )",
                     }));
}

TEST_F(FileTranscoder, WritesToAStream)
{
    const std::string sound = MakeSound("a.flac");
    AddAsWave(sound);
    CComPtr<IStream> stream;
    ASSERT_EQ(SHCreateStreamOnFileW(folder.WidePath("stream.wav").c_str(), STGM_CREATE | STGM_READWRITE, &stream),
              S_OK);
    Option<IKMTranscoderOptionSetOutputStream>(0, KMT_OPTION_SETOUTPUTSTREAM)->SetOutputStream(stream);
    Run();
    EXPECT_EQ(JobResults(), Names{"Finished"});
    // With a stream set, nothing may appear in the target folder.
    EXPECT_EQ(Files(), Names{});
    EXPECT_TRUE(DecodeSound(folder.Path("stream.wav")) == DecodeSound(sound));
}

TEST_F(FileTranscoder, KeepsPreparedFilesWhenStreamsComeLate)
{
    const std::string sound = MakeSound("b.flac");
    for (const std::string& path : {MakeSound("a.flac"), sound, MakeSound("c.flac")})
        AddAsWave(path);
    CComPtr<IStream> stream;
    ASSERT_EQ(SHCreateStreamOnFileW(folder.WidePath("stream").c_str(), STGM_CREATE | STGM_READWRITE, &stream), S_OK);
    const auto setStream = [&](LONG item, IStream* target) {
        Option<IKMTranscoderOptionSetOutputStream>(item, KMT_OPTION_SETOUTPUTSTREAM)->SetOutputStream(target);
    };
    // When the run starts, item 2 is meant for the stream and the other two for files.
    setStream(2, stream);
    std::ofstream(Out("a.wav")) << "earlier";
    const auto callback = Make<TargetCallback>();
    callback->action = KMT_Action_Overwrite;
    // Item 0 asks about its old target here, after the run was prepared. Item 1 then gets the
    // stream and item 2 loses it.
    callback->then = [&] { // while the other items wait
        setStream(1, stream);
        setStream(2, nullptr);
    };
    Register(callback->GetUnknown());
    Run();
    // Item 1 keeps the file prepared for it. Item 2 had none prepared, because it was to go to the
    // stream, so it fails with 10.
    EXPECT_EQ(JobResults(), (Names{"Finished", "Finished", "Failed 10"}));
    EXPECT_TRUE(DecodeSound(Out("b.wav")) == DecodeSound(sound));
    EXPECT_EQ(ReadBytes(folder.Path("stream")), "");
}

TEST_F(FileTranscoder, LeavesNothingBehind)
{
    AddAsWave(MakeSound("a.flac"));
    Run();
    EXPECT_EQ(JobResults(), Names{"Finished"});
    // The fixture gives up its own references. Any object that the run left alive would keep
    // DllCanUnloadNow from returning S_OK.
    files = nullptr;
    transcoder = nullptr;
    events = nullptr;
    EXPECT_EQ(DllCanUnloadNow(), S_OK);
}
