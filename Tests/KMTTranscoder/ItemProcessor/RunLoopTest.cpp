// What happens while a graph runs: its events, pauses and the end.
#include "Support/FakeFilters.h"
#include "Support/ItemFixture.h"

#include <wmsdk.h>

namespace
{
// Sends events to the graph before the job waits for them.
class EventProcessor : public CKMItemProcessorFile
{
public:
    using CKMItemProcessorFile::CKMItemProcessorFile;

    // An event waits in the queue of the graph until WaitForGraphStop() fetches it, so it can be
    // sent ahead of that call.
    void Send(LONG code, LONG_PTR parameter)
    {
        EXPECT_EQ(CComQIPtr<IMediaEventSink>(m_pGraphBuilder)->Notify(code, parameter, 0), S_OK);
    }
    void Add(IBaseFilter* filter) { EXPECT_EQ(m_pGraphBuilder->AddFilter(filter, L"added"), S_OK); }
};

// A graph pauses its filters on the way to running, so this one makes the start fail and not the
// building.
class RefusingEncoder : public FakeFilter
{
public:
    HRESULT Pause() override { return NS_E_INVALID_CODEC_SETTING; }
};

class RunLoop : public ItemTest
{
protected:
    // Tests that need only a start or an end take 1 second. Those that must catch the graph at
    // work take 600.
    void AddSound(int seconds)
    {
        folder.Make("song.wav", "-f lavfi -i anullsrc=r=44100:cl=stereo -t " + std::to_string(seconds));
        ASSERT_EQ(Add(folder.WidePath("song.wav")), S_OK);
        SetProfile(GetItem(), KMT_PROFILETYPE_AUDIO_WAVE);
    }
};
} // namespace

TEST_F(RunLoop, EndsWithTheFirstFatalEvent)
{
    AddSound(1);
    const LONG ignorable = static_cast<LONG>(0xC00D002F), tooLarge = static_cast<LONG>(0x800700DF);
    // A row has the events in the order they are sent, then the result of the wait and the
    // reported error. In the last row E_ACCESSDENIED decides, and neither the ignorable error nor
    // the completion after it turns the failure into a success. E_ACCESSDENIED fails the job but
    // leaves the error at 0.
    const struct
    {
        std::vector<std::pair<LONG, LONG>> events;
        HRESULT result;
        LONG error;
    } cases[] = {
        {{{EC_ERRORABORT, ignorable}}, S_OK, 0},
        {{{EC_ERRORABORT, tooLarge}}, E_FAIL, KMT_Error_Mp3HDFormatLimit},
        {{{EC_ERRORABORT, E_OUTOFMEMORY}}, E_FAIL, 19},
        {{{EC_ERRORABORT, NS_E_INVALID_CODEC_SETTING}}, E_FAIL, KMT_Error_BuildEncoderGraph},
        {{{EC_ERRORABORT, E_ACCESSDENIED}}, E_FAIL, 0},
        {{{EC_USERABORT, 0}}, E_FAIL, 0},
        {{{EC_ERRORABORT, E_ACCESSDENIED}, {EC_ERRORABORT, ignorable}, {EC_COMPLETE, 0}}, E_FAIL, 0},
    };
    for (const auto& [events, result, error] : cases)
    {
        // Each round gets a new progress object, so no error or finished progress is carried over
        // from the row before.
        progress = Make<CTranscoderProgress>().p;
        EventProcessor processor(progress, GetItem(), folder.WidePath("song.wav").c_str(),
                                 folder.WidePath("out.wav").c_str());
        ASSERT_EQ(processor.CreateGraph(), S_OK);
        // A graph may answer with a success code other than S_OK while it is still starting, hence
        // the comparison with 0.
        ASSERT_GE(processor.StartGraph(), 0);
        for (const auto& [code, parameter] : events)
            processor.Send(code, parameter);
        EXPECT_EQ(processor.WaitForGraphStop(&controller), result);
        EXPECT_EQ(GetError(), error);
        EXPECT_EQ(GetProgress() == 1.0, result == S_OK);
        EXPECT_EQ(processor.StopGraph(), S_OK);
    }
}

TEST_F(RunLoop, TellsWhyItCannotStart)
{
    AddSound(1);
    progress = Make<CTranscoderProgress>().p;
    EventProcessor processor(progress, GetItem(), folder.WidePath("song.wav").c_str(),
                             folder.WidePath("out.wav").c_str());
    ASSERT_EQ(processor.CreateGraph(), S_OK);
    // The filter joins after CreateGraph() and stays unconnected, so it matters only when the
    // graph changes its state.
    processor.Add(new RefusingEncoder);
    EXPECT_EQ(processor.StartGraph(), NS_E_INVALID_CODEC_SETTING);
    EXPECT_EQ(GetError(), KMT_Error_BuildEncoderGraph);
    EXPECT_EQ(processor.StopGraph(), S_OK);
}

TEST_F(RunLoop, FailsWithTheErrorOfTheWindowsMediaWriter)
{
    AddSound(600);
    // The wait has to notice the error before it asks the controller even once. With 600 seconds
    // of sound the graph is not expected to end by itself first.
    controller.onPoll = [&] { ADD_FAILURE() << "the error comes first"; };
    progress = Make<CTranscoderProgress>().p;
    CKMItemProcessorFile processor(progress, GetItem(), folder.WidePath("song.wav").c_str(),
                                   folder.WidePath("out.wav").c_str());
    ASSERT_EQ(processor.CreateGraph(), S_OK);
    ASSERT_GE(processor.StartGraph(), 0);
    // The same code is ignored when it arrives as an EC_ERRORABORT event, but from the writer it
    // ends the job and is returned as it is.
    processor.OnWMError(static_cast<HRESULT>(0xC00D002F));
    EXPECT_EQ(processor.WaitForGraphStop(&controller), static_cast<HRESULT>(0xC00D002F));
    EXPECT_EQ(processor.StopGraph(), S_OK);
}

TEST_F(RunLoop, HoldsStillWhilePausedAndCanBeCancelledThen)
{
    AddSound(600);
    controller.isPaused = true;
    int pauses = 0;
    controller.onWait = [&] {
        const auto size = [&] { return std::filesystem::file_size(folder.Path("out.wav")); };
        // The size is compared only after it has settled, since samples already on their way may
        // still be written after the pause.
        const auto paused = WaitUntilStill(size, 300); // what is under way ends
        Sleep(300);
        EXPECT_EQ(size(), paused);
        // The whole sound would be 600 * 44100 * 4 = 105,840,000 bytes, so a smaller file shows
        // that the pause came before the end.
        EXPECT_LT(paused, 600 * 44100 * 4u);
        ++pauses;
        // isPaused remains set, so the cancellation has to get through to a job that is still
        // paused.
        controller.onPoll = [&] { controller.isAborted = true; };
    };
    // Cancelling counts as success: the result is S_OK, no error is reported, and the progress
    // stays between 0 and 1.
    EXPECT_EQ(Convert(folder.WidePath("out.wav")), S_OK);
    EXPECT_EQ(pauses, 1);
    EXPECT_EQ(controller.blockers, 0);
    EXPECT_GT(GetProgress(), 0.0);
    EXPECT_LT(GetProgress(), 1.0);
    EXPECT_EQ(GetError(), KMT_Error_NoError);
}
