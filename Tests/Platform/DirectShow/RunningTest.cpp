/*
 * Runs graphs with real threads and checks what the sinks received, in which order, and which
 * events came out. A test opens a fake file, chains filters behind the splitter's outputs in the
 * order of the letters, runs, and waits for an event before it compares times. Hooks in the stages
 * and sinks slow, block, fail or end a stream at a chosen unit. The hooks run on streaming
 * threads, so what they share with the test is atomic or behind the sink's lock. Times are
 * relative to the start of the played range, while positions are places in the file.
 */
#include "Fakes.h"

static std::vector<REFERENCE_TIME> Steps(int from, int to, int origin = 0)
{
    std::vector<REFERENCE_TIME> times;
    // The end is left out: from 0 to 3 gives 0, 400,000 and 800,000.
    for (int i = from; i < to; ++i)
        times.push_back((i - origin) * Step);
    return times;
}

TEST(Running, EndsOnceWhenAllRenderersHaveEnded)
{
    OpenedFile file("FAKE vas 100");
    const auto sink = MakeFilter<RecordingSink>();
    const auto slow = MakeFilter<RecordingSink>(InputOptions{.queue = 4});
    // Makes this branch end last. An end told after the first branch would leave its list too
    // short.
    slow->onUnit = [](int, const MediaUnit&) {
        Sleep(1);
        return S_OK;
    };
    // The later arguments of Chain are deduced as pointers, so a Held isn't converted there and
    // its raw pointer has to be passed.
    file.Chain(MakeFilter<PassStage>(InputOptions{.queue = 4}), sink.object.p);
    file.Chain(slow);
    CComPtr<IBaseFilter> null;
    ASSERT_EQ(null.CoCreateInstance(CLSID_NullRenderer), S_OK);
    file.Chain(null);

    for (int run = 0; run < 2; ++run) // a second run begins at the start again
    {
        ASSERT_EQ(file.Run(), S_OK);
        EXPECT_EQ(file.Run(), S_OK);
        EXPECT_EQ(NextEvent(file.graph), EC_COMPLETE);
        EXPECT_EQ(sink->Times(), Steps(0, 100));
        EXPECT_EQ(slow->Times(), Steps(0, 100));
        // The start of the last unit, not its end.
        EXPECT_EQ(file.Position(), 99 * Step);
        ASSERT_EQ(file.Stop(), S_OK);
        // The three renderers gave one end together, and stopping adds no other.
        EXPECT_EQ(NextEvent(file.graph, 0), 0);
    }
}

TEST(Running, DropsAnEndThatNobodyReadBeforeTheNextRun)
{
    OpenedFile file("FAKE a 5");
    const auto sink = MakeFilter<RecordingSink>();
    file.Chain(sink);
    ASSERT_EQ(file.Run(), S_OK);
    LONG_PTR handle = 0;
    ASSERT_EQ(Query<IMediaEventEx>(file.graph)->GetEventHandle(&handle), S_OK);
    // Waits by the handle, so that the event is known to be there but stays unread.
    ASSERT_EQ(WaitForSingleObject(reinterpret_cast<HANDLE>(handle), Patience), WAIT_OBJECT_0);
    ASSERT_EQ(file.Stop(), S_OK);

    std::atomic<bool> goesOn{false};
    sink->onUnit = [&](int, const MediaUnit&) {
        // Holds the first unit back, so the second run can't have ended when the next check looks.
        // An event seen there would be the old one. IsStopping lets the thread out if the test
        // ends early.
        while (!goesOn && !sink->IsStopping())
            Sleep(1);
        return S_OK;
    };
    ASSERT_EQ(file.Run(), S_OK);
    EXPECT_EQ(NextEvent(file.graph, 50), 0);
    goesOn = true;
    EXPECT_EQ(NextEvent(file.graph), EC_COMPLETE);
}

TEST(Running, StaysStoppedWithoutARenderer)
{
    OpenedFile file("FAKE v 10");
    EXPECT_EQ(file.Run(), S_OK);
    // No valid state, so the check below can't pass unless GetState writes one.
    OAFilterState state = -1;
    EXPECT_EQ(Query<IMediaControl>(file.graph)->GetState(static_cast<LONG>(INFINITE), &state), S_OK);
    EXPECT_EQ(state, State_Stopped);
    // A stage with a free output doesn't make a renderer either, and the building goes on.
    const auto stage = MakeFilter<PassStage>();
    file.Chain(stage);
    EXPECT_EQ(file.Run(), S_OK);
    const auto sink = MakeFilter<RecordingSink>();
    file.graph->AddFilter(sink, L"Sink");
    // The graph still accepts a connection, so the Run before has left the filters stopped.
    EXPECT_EQ(Connect(file.graph, stage, sink), S_OK);
}

TEST(Running, DeadBranchesHoldNobodyUp)
{
    // The stage takes the first pictures and the sink the second; both sound outputs stay free. If
    // the stage's queue of 2 filled up with nobody to empty it, the splitter would wait there and
    // the end wouldn't come.
    OpenedFile file("FAKE vvaa 2000"); // longer than all queues
    const auto sink = MakeFilter<RecordingSink>(InputOptions{.queue = 2});
    const auto dead = MakeFilter<PassStage>(InputOptions{.queue = 2});
    dead->onUnit = [](int, const MediaUnit&) {
        ADD_FAILURE() << "works for nobody";
        return S_OK;
    };
    file.Chain(dead);
    file.Chain(sink);
    ASSERT_EQ(file.Run(), S_OK);
    EXPECT_EQ(NextEvent(file.graph), EC_COMPLETE);
    EXPECT_EQ(sink->Times().size(), 2000u);
}

// Every place where a thread can be stuck at the moment of Stop.
TEST(Running, StopEndsABlockedStream)
{
    const struct
    {
        // Queues of 0 and 3 at both places move the point where a thread waits: within the sink's
        // call, or before a full queue at the stage or the sink.
        int stageQueue, sinkQueue;
    } cases[] = {{0, 0}, {0, 3}, {3, 0}, {3, 3}};
    for (const auto& [stageQueue, sinkQueue] : cases)
    {
        OpenedFile file("FAKE va 100000");
        // One sink takes both streams, one through the stage and one straight from the splitter.
        const auto sink = MakeFilter<RecordingSink>(InputOptions{.grows = true, .queue = sinkQueue});
        sink->onUnit = [&](int, const MediaUnit&) {
            while (!sink->IsStopping())
                Sleep(1);
            return S_OK;
        };
        const auto stage = MakeFilter<PassStage>(InputOptions{.queue = stageQueue});
        file.Chain(stage, sink.object.p);
        ASSERT_EQ(Connect(file.graph, file.splitter, sink), S_OK);
        ASSERT_EQ(file.Run(), S_OK);
        int before = -1;
        EXPECT_TRUE(Eventually([&] { // all queues are full
            // Compares with the count of the try before: 5, 9, 9 ends at the third try. The first
            // can't succeed, as before is -1.
            const int reads = file.splitter->reads;
            Sleep(20);
            return std::exchange(before, reads) == reads && reads > 0;
        }));
        // Of 200,000 units in the file.
        EXPECT_LT(before, 1000); // and the file isn't in memory
        EXPECT_EQ(file.Stop(), S_OK);
        EXPECT_EQ(NextEvent(file.graph, 0), 0);
    }
}

TEST(Running, StopInterruptsAReaderThatWaits)
{
    OpenedFile file("FAKE a 100");
    const auto sink = MakeFilter<RecordingSink>();
    file.Chain(sink);
    // Units 0 to 49 arrive and the next read hangs until Stop interrupts it.
    file.splitter->stallsAt = 50;
    ASSERT_EQ(file.Run(), S_OK);
    EXPECT_TRUE(Eventually([&] { return sink->Times().size() == 50; }));
    EXPECT_EQ(file.Stop(), S_OK);
    EXPECT_EQ(NextEvent(file.graph, 0), 0); // that isn't a failure
    // The count of reads is past 50 now, so this run goes through, from the beginning.
    ASSERT_EQ(file.Run(), S_OK);
    EXPECT_EQ(NextEvent(file.graph), EC_COMPLETE);
    EXPECT_EQ(sink->Times(), Steps(0, 100));
}

TEST(Running, PauseLosesAndRepeatsNothing)
{
    OpenedFile file("FAKE a 3000");
    const auto sink = MakeFilter<RecordingSink>();
    file.Chain(MakeFilter<PassStage>(InputOptions{.queue = 8}), sink.object.p);
    sink->onUnit = [](int, const MediaUnit&) {
        std::this_thread::yield();
        return S_OK;
    };
    ASSERT_EQ(file.Run(), S_OK);
    for (int i = 0; i < 20; ++i)
    {
        ASSERT_EQ(file.Pause(), S_OK);
        // Taken after Pause has returned, so a unit already on its way may still be added.
        const size_t halted = sink->Times().size();
        Sleep(10);
        EXPECT_LE(sink->Times().size(), halted + 1); // one may have been under way
        ASSERT_EQ(file.Run(), S_OK);
    }
    EXPECT_EQ(NextEvent(file.graph), EC_COMPLETE);
    // One list without gaps or repeats over 20 pauses. It also shows that going on after a pause
    // doesn't call OnStart, which would clear the list.
    EXPECT_EQ(sink->Times(), Steps(0, 3000));
}

TEST(Running, DataFlowCanBeHeldAtTheSink)
{
    OpenedFile file("FAKE a 500");
    const auto sink = MakeFilter<RecordingSink>();
    file.Chain(sink);
    const auto flow = Query<IDataFlowControl>(sink);
    sink->onUnit = [&](int, const MediaUnit&) {
        // Called on the streaming thread, from within the sink's own Process. The 100th unit is
        // already noted, so the flow stops behind it, with the count at 100.
        if (sink->Times().size() == 100)
            flow->PauseDataFlow();
        return S_OK;
    };
    ASSERT_EQ(file.Run(), S_OK);
    EXPECT_TRUE(Eventually([&] { return sink->Times().size() == 100; }));
    Sleep(20);
    EXPECT_EQ(sink->Times().size(), 100u);
    flow->ResumeDataFlow();
    EXPECT_EQ(NextEvent(file.graph), EC_COMPLETE);

    ASSERT_EQ(file.Stop(), S_OK);
    ASSERT_EQ(file.Run(), S_OK);
    // The list was cleared at the start, so the count meets 100 again and the flow is held a
    // second time.
    EXPECT_TRUE(Eventually([&] { return sink->Times().size() == 100; }));
    EXPECT_EQ(file.Stop(), S_OK); // while it is held
}

TEST(Running, AFailureIsToldOnceAndEndsTheStream)
{
    OpenedFile file("FAKE va 1000");
    const auto stage = MakeFilter<PassStage>(InputOptions{.queue = 4});
    const auto sink = MakeFilter<RecordingSink>(), other = MakeFilter<RecordingSink>();
    stage->onUnit = [](int, const MediaUnit& unit) { return unit.Start() == 50 * Step ? E_OUTOFMEMORY : S_OK; };
    file.Chain(stage, sink.object.p);
    file.Chain(other);
    ASSERT_EQ(file.Run(), S_OK);
    LONG_PTR reason = 0;
    // EC_ERRORABORT carries the HRESULT as its first parameter.
    EXPECT_EQ(NextEvent(file.graph, 20'000, &reason), EC_ERRORABORT);
    EXPECT_EQ(reason, static_cast<LONG_PTR>(E_OUTOFMEMORY)); // sign-extended
    // The failed branch counts as ended, and the graph waits for the other one, which gets its
    // 1000 units.
    EXPECT_EQ(NextEvent(file.graph), EC_COMPLETE);
    EXPECT_EQ(sink->Times(), Steps(0, 50));
    EXPECT_EQ(other->Times().size(), 1000u);
    EXPECT_EQ(NextEvent(file.graph, 20), 0);
    // A stream that failed is not finished in the ordinary way, unlike one that has had enough.
    EXPECT_EQ(stage->finished, 0);
}

TEST(Running, AnInputThatHasEnoughEndsEarly)
{
    OpenedFile file("FAKE a 100000");
    const auto stage = MakeFilter<PassStage>();
    const auto sink = MakeFilter<RecordingSink>();
    // S_FALSE says that no more is wanted. Unit 50 isn't passed on, the stage finishes once, and
    // no error is told.
    stage->onUnit = [](int, const MediaUnit& unit) { return unit.Start() == 50 * Step ? S_FALSE : S_OK; };
    file.Chain(stage, sink.object.p);
    ASSERT_EQ(file.Run(), S_OK);
    EXPECT_EQ(NextEvent(file.graph), EC_COMPLETE);
    EXPECT_EQ(sink->Times(), Steps(0, 50));
    EXPECT_EQ(stage->finished, 1);
    EXPECT_TRUE(Eventually([&] { return file.Stop() == S_OK; }));
    // The answer reaches the splitter, which otherwise would go on to 100,000.
    EXPECT_LT(file.splitter->reads, 1000); // the rest of the file isn't read
}

TEST(Running, SeeksOnceForAllBranchesAndKeepsTheRange)
{
    OpenedFile file("FAKE vap 200");
    const auto pictures = MakeFilter<RecordingSink>(InputOptions{.decodes = true}), sound = MakeFilter<RecordingSink>();
    const auto pcm = MakeFilter<RecordingSink>();
    std::atomic<int> first{-1}, last{-1};
    pcm->onUnit = [&](int, const MediaUnit& unit) {
        // PCM comes as a frame, not a packet. The first value is kept once per run and the last is
        // overwritten with every unit, so both ends of the range remain.
        const auto values = reinterpret_cast<const int16_t*>(unit.frame->data[0]);
        if (first < 0)
            first = values[0];
        last = values[unit.frame->nb_samples - 1];
        return S_OK;
    };
    file.Chain(pictures);
    file.Chain(sound);
    file.Chain(pcm);
    EXPECT_EQ(file.Position(), 0);

    LONGLONG duration = 0;
    EXPECT_EQ(Query<IMediaSeeking>(file.graph)->GetDuration(&duration), S_OK);
    EXPECT_EQ(duration, 200 * Step);

    // From the middle of a step to the middle of another one.
    ASSERT_EQ(file.Seek(55 * Step + Step / 2, 90 * Step + Step / 2), S_OK);
    for (int run = 1; run <= 2; ++run)
    {
        // Otherwise the second run would keep the value of the first.
        first = -1;
        ASSERT_EQ(file.Run(), S_OK);
        EXPECT_EQ(NextEvent(file.graph), EC_COMPLETE);
        ASSERT_EQ(file.Stop(), S_OK);
        // Three sinks hang on the splitter, yet a seek reaches it once.
        EXPECT_EQ(file.splitter->seeks, run);
        // Decoding starts at the picture before that can stand alone. At last it is told that none follows in the
        // range.
        ASSERT_EQ(pictures->Times().size(), 42u);
        EXPECT_EQ(pictures->Times().front(), -(5 * Step + Step / 2));
        EXPECT_EQ(sound->Times().front(), -Step / 2);
        EXPECT_EQ(sound->Times().size(), 36u);
        // The range starts half a step into step 55, at sample 160 of 320, and ends before sample
        // 160 of step 90.
        EXPECT_EQ(first, static_cast<int16_t>(55 * 320 + 160)); // uncompressed sound to the sample
        EXPECT_EQ(last, static_cast<int16_t>(90 * 320 + 159));
        EXPECT_EQ(file.Position(), 90 * Step);
        // The stop stays what it was.
        ASSERT_EQ(file.Seek(55 * Step + Step / 2, -1, AM_SEEKING_NoPositioning), S_OK);
    }
    ASSERT_EQ(file.Seek(0, -1), S_OK); // to the end
    ASSERT_EQ(file.Run(), S_OK);
    EXPECT_EQ(NextEvent(file.graph), EC_COMPLETE);
    EXPECT_EQ(sound->Times(), Steps(0, 200));
}

TEST(Running, ATextThatIsShownWhenTheRangeStartsIsKept)
{
    OpenedFile file("FAKE s 100"); // at 0, 25, 50 and 75 steps, one step long
    const auto sink = MakeFilter<RecordingSink>();
    file.Chain(sink);
    ASSERT_EQ(file.Seek(25 * Step + Step / 2, 70 * Step), S_OK);
    ASSERT_EQ(file.Run(), S_OK);
    EXPECT_EQ(NextEvent(file.graph), EC_COMPLETE);
    // The text at 25 lasts until 26 and so is still shown at 25.5; its start is moved up to 0. The
    // one at 50 comes 24.5 steps later, and the one at 75 lies behind the stop.
    EXPECT_EQ(sink->Times(), (std::vector<REFERENCE_TIME>{0, 24 * Step + Step / 2}));
}

TEST(Running, SeekingARunningGraphStartsItAnew)
{
    OpenedFile file("FAKE a 100000");
    const auto sink = MakeFilter<RecordingSink>();
    file.Chain(sink);
    ASSERT_EQ(file.Run(), S_OK);
    ASSERT_EQ(file.Seek(99'990 * Step, -1), S_OK);
    EXPECT_EQ(NextEvent(file.graph), EC_COMPLETE);
    // Ten steps are left behind 99,990. Units from before the seek are gone from the list, as the
    // new start cleared it.
    EXPECT_EQ(sink->Times(), Steps(0, 10));
}

// Clients ask and stop from other threads than the one that builds and runs.
TEST(Running, ManyThreadsUseOneGraph)
{
    OpenedFile file("FAKE va 1000");
    file.Chain(MakeFilter<PassStage>(InputOptions{.queue = 2}), MakeFilter<RecordingSink>().object.p);
    file.Chain(MakeFilter<RecordingSink>(InputOptions{.queue = 2}));
    std::atomic<bool> isOver{false};
    std::thread asks([&] {
        while (!isOver)
        {
            EXPECT_GE(file.Position(), 0);
            // Takes events away while the others run and stop, so no check here may count on one.
            NextEvent(file.graph, 1);
            CComPtr<IBaseFilter> found;
            EXPECT_EQ(file.graph->FindFilterByName(L"Splitter", &found), S_OK);
        }
    });
    std::thread stops([&] {
        while (!isOver)
        {
            EXPECT_EQ(file.Stop(), S_OK);
            Sleep(1);
        }
    });
    for (int i = 0; i < 100; ++i)
    {
        // The stopping thread may get in between any two calls, so what is played is left open.
        // The calls must succeed and return. EXPECT lets the loop reach the joins even after a
        // failure.
        EXPECT_EQ(file.Run(), S_OK);
        EXPECT_EQ(file.Seek(i * Step, -1), S_OK);
    }
    isOver = true;
    asks.join();
    stops.join();
}
