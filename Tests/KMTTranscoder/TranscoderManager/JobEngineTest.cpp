/*
 * Tests how the transcoder base class runs its jobs, with scripted functions in place of real
 * work. At a start, ScriptedTranscoder makes one job from each Script, and the jobs write their
 * steps into a list they share. The tests compare this list with the recorded events and the state
 * of the root progress. Many call back into the transcoder from a step or an event handler, where
 * a wait for the end of the run could never return. The last test leaves jobs aside and checks the
 * configurators for source and target.
 */
#include "Support/EventRecorder.h"
#include "KMTTranscoder/TranscoderManager/KMTranscoderBase.h"
#include "Support/RecordingLogger.h"
#include "Support/TranscoderDriver.h"

#include <latch>

namespace
{
using Events = std::vector<std::wstring>;
using Steps = std::vector<std::string>;

// What a job does in its steps.
struct Script
{
    // An empty Script is a job that succeeds. Setting *skip leaves out the job's two other steps.
    std::function<HRESULT(bool* skip)> begin = [](bool*) { return S_OK; };
    std::function<HRESULT(IKMTranscoderController*)> transcode = [](auto*) { return S_OK; };
    std::function<HRESULT()> finish = [] { return S_OK; };
};

class ScriptedTranscoder : public CKMTranscoderBase
{
public:
    // The first list names the configurators of the source in the order of their indexes, the
    // second those of the target.
    ScriptedTranscoder() : CKMTranscoderBase({KMT_CONFIGURATOR_FOLDERPATH, KMT_CONFIGURATOR_SOURCE_VIDEOBD}, {}) {}
    HRESULT GetItemConfigurator(IKMTranscoderItemConfigurator**) override { return E_NOTIMPL; }

    // Valid once a start has filled m_jobs, so it is meant to be called from a running step.
    void SetErrorCode(size_t job) { m_jobs[job]->m_pProgress->SetErrorCode(KMT_Error_General); }

    std::vector<Script> scripts;
    // The jobs append without a lock, so a test reads this when the run has ended or a pause holds
    // it.
    Steps steps;
    HRESULT pathAnswer = S_OK;
    int pathCalls = 0;

protected:
    HRESULT FindItemsToTranscode() override
    {
        // Every start looks for the items anew, so the list holds the steps of the latest run
        // alone.
        steps.clear();
        for (size_t i = 0; i < scripts.size(); ++i)
        {
            CComPtr<CTranscoderProgress> progress;
            KM_TRY(m_pRootProgress->AddChild(CComBSTR(L""), &progress));
            // The job gets a copy of its script, so a change to scripts takes effect at the next
            // start.
            m_jobs.push_back(std::make_unique<Job>(progress, *this, std::to_string(i), scripts[i]));
        }
        return S_OK;
    }
    HRESULT OnSetSourcePath(BSTR) override
    {
        ++pathCalls;
        return pathAnswer;
    }

private:
    class Job : public CTranscoderJob
    {
    public:
        Job(CTranscoderProgress* progress, ScriptedTranscoder& owner, std::string name, Script script)
            : CTranscoderJob(progress), m_owner(owner), m_name(std::move(name)), m_script(std::move(script))
        {
        }
        HRESULT OnBeginTranscode(bool* skip) override
        {
            // Noted before the script runs, so that a step which fails or throws is in the list
            // too.
            m_owner.steps.push_back("begin " + m_name);
            return m_script.begin(skip);
        }
        HRESULT OnTranscode(IKMTranscoderController* controller) override
        {
            m_owner.steps.push_back("transcode " + m_name);
            m_pProgress->SetJobState(TranscoderJobState_Running);
            const HRESULT hr = m_script.transcode(controller);
            // The state depends on the abort request alone. A failure goes back to the engine as
            // hr, and an exception leaves the job in the running state, so the engine has to make
            // the final result of either.
            m_pProgress->SetJobState(controller->IsAbortRequested() ? TranscoderJobState_Aborted
                                                                    : TranscoderJobState_Finished);
            return hr;
        }
        HRESULT OnFinishTranscode() override
        {
            m_owner.steps.push_back("finish " + m_name);
            return m_script.finish();
        }

    private:
        ScriptedTranscoder& m_owner;
        const std::string m_name;
        const Script m_script;
    };
};
using Transcoder = CComPtr<CComObject<ScriptedTranscoder>>;

Transcoder MakeTranscoder(std::vector<Script> scripts)
{
    const Transcoder transcoder = Make<ScriptedTranscoder>();
    transcoder->scripts = std::move(scripts);
    return transcoder;
}

TranscoderJobState RootState(IKMTranscoder* transcoder)
{
    CComPtr<IKMTranscoderProgress> root;
    EXPECT_EQ(transcoder->GetProgress(&root), S_OK);
    return StateOf(root);
}

void WaitForEnd(const CComPtr<CComObject<EventRecorder>>& recorder, Events* events)
{
    // Take() empties the recorder, so the events are gathered over several looks until "Completed"
    // is the last one. The caller passes an empty list, or an old "Completed" could end the wait
    // at once.
    EXPECT_TRUE(Eventually([&] {
        const Events more = recorder->Take();
        events->insert(events->end(), more.begin(), more.end());
        return !events->empty() && events->back() == L"Completed";
    }));
}

// Goes on until it is aborted.
HRESULT RunUntilAbort(IKMTranscoderController* controller)
{
    EXPECT_TRUE(Eventually([&] { return controller->IsAbortRequested(); }));
    return S_OK;
}
} // namespace

TEST(JobEngine, RunsJobsInTheirOrder)
{
    const RecordingLogger logger;
    Events events;
    Steps steps;
    RecordingLogger::OnNewThread([&] {
        const Transcoder transcoder = MakeTranscoder({
            {},
            {.begin = [](bool*) { return E_FAIL; }},
            {.begin =
                 [](bool* skip) {
                     *skip = true;
                     return S_OK;
                 }},
            {.transcode = [](auto*) -> HRESULT { throw std::bad_alloc(); }},
        });
        const auto recorder = Record(transcoder);
        ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
        WaitForEnd(recorder, &events);
        steps = transcoder->steps;
    });
    // Four jobs give three item events, as the skipped job has none.
    EXPECT_EQ(events, (Events{L"Started", L"Item.Completed", L"Item.Completed", L"Item.Completed", L"Completed"}));
    // A failed begin leaves out the transcoding but not the finish, a skipped job has neither, and
    // a job that throws is still finished. None of them keeps the next job from its turn.
    EXPECT_EQ(steps, (Steps{"begin 0", "transcode 0", "finish 0", "begin 1", "finish 1", "begin 2", "begin 3",
                            "transcode 3", "finish 3"}));
    const std::vector<std::wstring> lines = logger.Messages();
    // One line each for the failed begin and the exception, and one for the end of the run;
    // skipping isn't logged.
    ASSERT_EQ(lines.size(), 3);
    EXPECT_EQ(lines[0],
              L"ERROR: hr=0x80004005 (\"Unspecified error\"), from call job->OnBeginTranscode( bSkipThisJob )");
    EXPECT_TRUE(lines[1].ends_with(L"from call job->OnTranscode(this)"));
    EXPECT_TRUE(lines[2].starts_with(L"All jobs finished, elapsed time: "));
    EXPECT_EQ(logger.service->lines[0].function, L"CKMTranscoderBase::JobThread");
    EXPECT_EQ(logger.service->lines[2].function, L"CKMTranscoderBase::JobStarterThread");
}

TEST(JobEngine, RefusesAStartWithoutJobs)
{
    const Transcoder transcoder = MakeTranscoder({});
    const auto recorder = Record(transcoder);
    EXPECT_EQ(transcoder->StartTranscoder(), E_FAIL);
    EXPECT_EQ(RootState(transcoder), TranscoderJobState_Failed);
    EXPECT_EQ(recorder->Take(), Events{});
    // Adds an empty script. The refused start must not have left the transcoder in a state that
    // blocks this one. The test doesn't wait for the end, since the last release ends a run.
    transcoder->scripts.resize(1);
    EXPECT_EQ(transcoder->StartTranscoder(), S_OK);
}

TEST(JobEngine, CancelEndsTheRunAndTheNextStartIsNew)
{
    const Transcoder transcoder = MakeTranscoder({{.transcode = RunUntilAbort}, {}, {}});
    const auto recorder = Record(transcoder);
    for (int run = 0; run < 2; ++run)
    {
        ASSERT_EQ(transcoder->CancelTranscoder(), S_OK); // nothing runs: no effect on the next run
        // A pause from before the start must not last into the run either, or job 0 would be held
        // before it begins.
        ASSERT_EQ(transcoder->Pause(), S_OK);
        ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
        EXPECT_TRUE(Eventually([&] { return RootState(transcoder) == TranscoderJobState_Running; }));
        // A second start during a run is refused and must leave the run as it is.
        EXPECT_EQ(transcoder->StartTranscoder(), E_UNEXPECTED);
        EXPECT_EQ(RootState(transcoder), TranscoderJobState_Running);
        EXPECT_EQ(transcoder->CancelTranscoder(), S_OK);
        // CancelTranscoder returns when the run is over, so events and steps are complete here
        // without waiting. Jobs 1 and 2 never begin.
        EXPECT_EQ(recorder->Take(), (Events{L"Started", L"Item.Completed", L"Aborted", L"Completed"}));
        EXPECT_EQ(transcoder->steps, (Steps{"begin 0", "transcode 0", "finish 0"}));
        // The request remains set after the run; the next start clears it.
        EXPECT_TRUE(transcoder->IsAbortRequested());
        EXPECT_EQ(RootState(transcoder), TranscoderJobState_Aborted);
    }
}

TEST(JobEngine, ReadsRunningUntilTheLastJobHasEnded)
{
    // Declared before it is made, because the scripts it gets refer to it.
    Transcoder transcoder;
    std::vector<TranscoderJobState> states;
    const auto look = [&] { states.push_back(RootState(transcoder)); };
    const auto fail = [&](size_t job) {
        return Script{.transcode = [&, job](auto*) {
            // The error is recorded before the look, so the root has a failed job below it and
            // must still read as running.
            transcoder->SetErrorCode(job);
            look();
            return E_FAIL;
        }};
    };
    transcoder = MakeTranscoder({fail(0), fail(1), {}});
    const auto recorder = Record(transcoder);
    recorder->then = [&](const std::wstring& event) {
        if (event == L"Item.Completed")
            look();
    };
    Events events;
    ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
    WaitForEnd(recorder, &events);
    // Five looks: in the steps of jobs 0 and 1, and at the item events of all three jobs. Only at
    // the last event has every job ended, so there the failure may show for the first time.
    std::vector<TranscoderJobState> expected(5, TranscoderJobState_Running);
    expected.back() = TranscoderJobState_Failed;
    EXPECT_EQ(states, expected);
}

TEST(JobEngine, FailsWhenTheResultIsNotInItsPlace)
{
    for (const bool throws : {false, true})
    {
        // The finish step fails once with an error code and once with an exception, and the run
        // must treat both alike.
        const auto finish = [=]() -> HRESULT { return throws ? throw std::bad_alloc() : E_FAIL; };
        const Transcoder transcoder = MakeTranscoder({{.finish = finish}, {}});
        const auto recorder = Record(transcoder);
        Events events;
        ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
        WaitForEnd(recorder, &events);
        // The second job still has its turn, although the run as a whole fails.
        EXPECT_EQ(events, (Events{L"Started", L"Item.Completed", L"Item.Completed", L"Completed"}));
        EXPECT_EQ(RootState(transcoder), TranscoderJobState_Failed);
    }
}

TEST(JobEngine, PauseHoldsTheNextStep)
{
    const Transcoder transcoder = MakeTranscoder({{}, {}});
    const auto recorder = Record(transcoder);
    // Pauses between two jobs, so that the next one is held before its begin step.
    recorder->then = [&](const std::wstring& event) {
        if (event == L"Item.Completed")
            transcoder->Pause();
    };
    const auto isHeld = [&](size_t steps) {
        // Gives an engine that ignored the pause the time to go on and be noticed by its extra
        // steps.
        Sleep(30);
        VARIANT_BOOL paused = VARIANT_FALSE;
        return transcoder->IsPaused(&paused) == S_OK && paused == VARIANT_TRUE && transcoder->steps.size() == steps;
    };
    ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
    EXPECT_TRUE(Eventually([&] { return transcoder->IsPauseRequested(); }));
    // Three steps: begin, transcode and finish of job 0.
    EXPECT_TRUE(isHeld(3));
    transcoder->Resume();
    // The handler pauses again after job 1, but then no step is left to hold, so the run must end
    // all the same.
    EXPECT_TRUE(Eventually([&] { return RootState(transcoder) == TranscoderJobState_Finished; }));
    EXPECT_EQ(transcoder->steps.size(), 6);

    // Repeated because the cancel may come before or after the engine has reached the pause. In
    // both cases job 1 must stay without steps, which leaves three.
    for (int i = 0; i < 200; ++i) // a cancel never lets the held one begin
    {
        ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
        EXPECT_TRUE(Eventually([&] { return transcoder->IsPauseRequested(); }));
        transcoder->CancelTranscoder();
        ASSERT_EQ(transcoder->steps.size(), 3);
    }
}

TEST(JobEngine, PauseAndCancelNeverBlockEachOther)
{
    const Transcoder transcoder = MakeTranscoder({{.transcode = [](IKMTranscoderController* controller) {
        // WaitForResume has to return on an abort as well as on a resume. Otherwise a pause that
        // comes just before the cancel would keep the job waiting, and the cancel waiting for the
        // job.
        while (!controller->IsAbortRequested())
            controller->WaitForResume();
        return S_OK;
    }}});
    std::atomic<bool> done = false;
    std::thread pauses([&] {
        while (!done)
            transcoder->Pause();
    });
    for (int i = 0; i < 200; ++i)
    {
        ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
        ASSERT_EQ(transcoder->CancelTranscoder(), S_OK);
    }
    // Has to come before join(), as the thread goes on pausing until it sees this.
    done = true;
    pauses.join();
}

TEST(JobEngine, StartsAgainAsSoonAsTheEndShows)
{
    const Transcoder transcoder = MakeTranscoder({{}, {}});
    for (int i = 0; i < 200; ++i)
    {
        // There is no pause between seeing the end and starting again. If the state changed to
        // finished before the engine was ready, some of the 200 starts would be refused.
        ASSERT_EQ(transcoder->StartTranscoder(), S_OK) << i;
        EXPECT_TRUE(Eventually([&] { return RootState(transcoder) == TranscoderJobState_Finished; }));
    }
}

TEST(JobEngine, HandlersMayCancelStartAndRelease)
{
    IKMTranscoder* transcoder = MakeTranscoder({{}, {}}).Detach(); // released by the handler
    const auto recorder = Record(transcoder);
    std::atomic<bool> released = false;
    int runs = 0;
    // Runs the transcoder three times from its own events: the first two "Completed" events start
    // it again, and the third gives up the last reference.
    recorder->then = [&](const std::wstring& event) {
        HRESULT hr = S_OK;
        // A refusal is the right answer here, so it is turned into S_OK for the common check at
        // the end.
        if (event == L"Started")
            hr = transcoder->StartTranscoder() == E_UNEXPECTED ? S_OK : E_FAIL;
        else if (event == L"Item.Completed")
            hr = transcoder->CancelTranscoder();
        else if (event == L"Completed" && ++runs < 3)
            hr = transcoder->StartTranscoder();
        else if (event == L"Completed")
        {
            // A result of 0 shows that the engine holds no reference to itself. The object is thus
            // released for good while it is still delivering its last event.
            EXPECT_EQ(transcoder->Release(), 0);
            released = true;
        }
        EXPECT_EQ(hr, S_OK) << Utf8FromWide(event);
    };
    ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
    EXPECT_TRUE(Eventually([&] { return released.load(); }));
    // The cancel at the first item event keeps job 1 from beginning, so a run has a single item
    // event.
    const Events run = {L"Started", L"Item.Completed", L"Aborted", L"Completed"};
    Events all;
    for (int i = 0; i < 3; ++i)
        all.insert(all.end(), run.begin(), run.end());
    EXPECT_EQ(recorder->Take(), all);
}

TEST(JobEngine, TwoCanCancelEachOther)
{
    Transcoder both[2];
    std::latch meeting(2);
    for (int i = 0; i < 2; ++i)
        both[i] = MakeTranscoder({{.transcode = [&, i](auto*) {
            // Holds each job until the other one is running too, so that the cancels really cross.
            meeting.arrive_and_wait();
            // If both calls waited for the other's run to end, neither job could return and
            // neither run would end.
            return both[1 - i]->CancelTranscoder();
        }}});
    for (const auto& transcoder : both)
        ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
    for (const auto& transcoder : both)
        EXPECT_TRUE(Eventually([&] { return RootState(transcoder) == TranscoderJobState_Aborted; }));
}

TEST(JobEngine, TheLastReleaseEndsTheRun)
{
    Transcoder transcoder = MakeTranscoder({{.transcode = RunUntilAbort}, {}});
    const auto recorder = Record(transcoder);
    ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
    EXPECT_TRUE(Eventually([&] { return RootState(transcoder) == TranscoderJobState_Running; }));
    // The release has to abort the job and wait for the end, since the events are expected
    // complete on the next line.
    transcoder = nullptr;
    EXPECT_EQ(recorder->Take(), (Events{L"Started", L"Item.Completed", L"Aborted", L"Completed"}));
}

TEST(JobEngine, TheLastReleaseMayComeFromAHandlerBetweenJobs)
{
    IKMTranscoder* const transcoder = MakeTranscoder({{}, {}}).Detach();
    const auto recorder = Record(transcoder);
    // The only reference goes while the engine is between two jobs. Job 1 must not begin, so there
    // is no second item event, which would release the object again.
    recorder->then = [&](const std::wstring& event) {
        if (event == L"Item.Completed")
            transcoder->Release();
    };
    Events events;
    ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
    WaitForEnd(recorder, &events);
    // The client is still told of the abort and the end, although it has already let go of the
    // transcoder.
    EXPECT_EQ(events, (Events{L"Started", L"Item.Completed", L"Aborted", L"Completed"}));
}

TEST(JobEngine, TellsWhenItCanPause)
{
    const Transcoder transcoder = MakeTranscoder({});
    const auto recorder = Record(transcoder);
    // Asks one of the methods that answer through a VARIANT_BOOL. The call through a pointer to a
    // method needs the raw pointer in p.
    const auto ask = [&](auto method) {
        VARIANT_BOOL answer = VARIANT_FALSE;
        EXPECT_EQ((transcoder.p->*method)(&answer), S_OK);
        return answer == VARIANT_TRUE;
    };
    transcoder->Pause();
    EXPECT_TRUE(ask(&IKMTranscoder::CanPause));
    transcoder->PreventPause();
    // Calls of PreventPause add up, and the result is the number after this one.
    EXPECT_EQ(transcoder->PreventPause(), 2);
    EXPECT_FALSE(ask(&IKMTranscoder::CanPause));
    // The pause requested above is kept but has no effect while pausing is prevented.
    EXPECT_FALSE(ask(&IKMTranscoder::IsPaused));
    EXPECT_FALSE(transcoder->IsPauseRequested()); // so the job goes on
    EXPECT_EQ(transcoder->Pause(), E_UNEXPECTED);
    // The result is the number before this call lowers it, so one PreventPause is still in force
    // and it takes the next call to lift the last one.
    EXPECT_EQ(transcoder->AllowPause(), 2);
    transcoder->AllowPause();
    EXPECT_TRUE(ask(&IKMTranscoder::CanPause));
    EXPECT_TRUE(ask(&IKMTranscoder::IsPaused));
    // The client hears of the first PreventPause and the last AllowPause; the ones in between
    // change nothing for it.
    EXPECT_EQ(recorder->Take(), (Events{L"CanPause.State.Changed", L"CanPause.State.Changed"}));
}

TEST(JobEngine, HandsOutConfigurators)
{
    Transcoder transcoder = MakeTranscoder({});
    CComPtr<IKMTranscoderSource> source;
    CComPtr<IKMTranscoderTarget> target;
    CComPtr<IKMTranscoderOld> old;
    ASSERT_EQ(transcoder->GetSource(&source), S_OK);
    ASSERT_EQ(transcoder->GetTarget(&target), S_OK);
    EXPECT_EQ(transcoder->QueryInterface(&old), S_OK);

    LONG count = 0;
    EXPECT_EQ(source->GetConfiguratorCount(&count), S_OK);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(target->GetConfiguratorCount(&count), S_OK);
    // The target lists no configurator, and yet its folder path can be had by name below.
    EXPECT_EQ(count, 0);
    EXPECT_EQ(Text([&](BSTR* out) { return source->GetConfiguratorName(1, out); }), KMT_CONFIGURATOR_SOURCE_VIDEOBD);
    // Index 2 is one past the end, and this is noticed before the null pointer.
    EXPECT_EQ(source->GetConfiguratorName(2, nullptr), E_INVALIDARG);

    CComVariant value;
    // The constructor didn't list the audio CD source, so even a known name is refused if this
    // transcoder doesn't offer it.
    for (const wchar_t* name :
         {L"", L"kmt.configurator.folderpath..{89A43AF7-51A1-48a3-B6FE-A144745657D5}", KMT_CONFIGURATOR_SOURCE_AUDIOCD})
        EXPECT_EQ(source->GetConfigurator(CComBSTR(name), &value), E_INVALIDARG);
    EXPECT_EQ(source->GetConfigurator(nullptr, nullptr), E_POINTER);

    CComPtr<IKMTranscoderConfiguratorFolderPath> sourcePath, targetPath;
    ASSERT_EQ(target->GetConfigurator(CComBSTR(KMT_CONFIGURATOR_FOLDERPATH), &value), S_OK);
    ASSERT_EQ(CComUtils::CopyVariantToComPointer(&value, &targetPath), S_OK);
    // The variant holds a reference of its own, which has to be given up before the variant is
    // filled again.
    value.Clear();
    ASSERT_EQ(source->GetConfigurator(CComBSTR(KMT_CONFIGURATOR_FOLDERPATH), &value), S_OK);
    ASSERT_EQ(CComUtils::CopyVariantToComPointer(&value, &sourcePath), S_OK);
    value.Clear();
    EXPECT_EQ(sourcePath->SetFolderPath(CComBSTR(L"")), S_OK); // as none
    // An empty path counts as no path and isn't passed on to OnSetSourcePath.
    EXPECT_EQ(transcoder->pathCalls, 0);
    EXPECT_EQ(sourcePath->SetFolderPath(CComBSTR(L"/disc")), S_OK);
    transcoder->pathAnswer = E_ACCESSDENIED;
    EXPECT_EQ(sourcePath->SetFolderPath(CComBSTR(L"/other")), E_ACCESSDENIED); // and leaves no path behind
    // The refused path isn't kept, and "/disc" from before is gone as well.
    EXPECT_EQ(Text([&](BSTR* out) { return sourcePath->GetFolderPath(out); }), L"");
    transcoder->pathAnswer = S_OK;
    for (int time = 0; time < 2; ++time) // there may be another disc
        EXPECT_EQ(sourcePath->SetFolderPath(CComBSTR(L"/disc")), S_OK);
    // One call each for "/disc" and the refused "/other", and two for "/disc" again: the same path
    // is passed on anew each time.
    EXPECT_EQ(transcoder->pathCalls, 4);
    EXPECT_EQ(targetPath->SetFolderPath(CComBSTR(L"/out")), S_OK);

    // A configurator keeps its transcoder.
    source = nullptr;
    target = nullptr;
    old = nullptr;
    transcoder = nullptr;
    EXPECT_EQ(Text([&](BSTR* out) { return sourcePath->GetFolderPath(out); }), L"/disc");
    EXPECT_EQ(Text([&](BSTR* out) { return targetPath->GetFolderPath(out); }), L"/out");
}
