/*
 * Tests the external subtitle source in a real filter graph. The fixture adds the source, writes
 * small subtitle files, connects the first output pin to a Recorder and runs the graph until it
 * completes; the Recorder's text then shows which samples came and when. Most tests read real
 * files, while the last two replace or remove the engine library and therefore add a new source
 * after that. Times in the expected texts are milliseconds from the start of the range.
 */
#include "DirectShowFilter/KaExternalSubtitleSource/ExternalSubtitleSource.h"
#include "Helper/DirectShowHelper.h"
#include "Support/FakeFilters.h"
#include "Support/TempFolder.h"
#include "Support/Waiting.h"

#include <BuiltInModules.h>

#include <sstream>

namespace
{
constexpr REFERENCE_TIME Second = 10'000'000;

// Writes down what comes: "1000-1500 text; …" in milliseconds.
class Recorder : public CBaseFilter
{
public:
    // The base class only keeps the address of the lock, which is constructed after it.
    Recorder() : CBaseFilter(L"Recorder", nullptr, &m_lock, GUID_NULL) {}
    int GetPinCount() override { return 1; }
    CBasePin* GetPin(int) override { return &m_pin; }
    // Empties the text as well, so each run is compared alone.
    std::string Take() { return std::exchange(m_pin.text, {}); }

private:
    // This base class reports EC_COMPLETE when the stream ends, which is what the fixture's Run
    // waits for.
    struct Pin : CRenderedInputPin
    {
        using CRenderedInputPin::CRenderedInputPin;
        // Takes any type, so the same pin serves text and pictures.
        HRESULT CheckMediaType(const CMediaType*) override { return S_OK; }
        HRESULT Receive(IMediaSample* sample) override
        {
            BYTE* data = nullptr;
            REFERENCE_TIME start = 0, end = 0;
            sample->GetPointer(&data);
            sample->GetTime(&start, &end);
            // Sample times count 100 ns, so 55'000'000 becomes 5500. The data has no terminator to
            // rely on, hence the explicit length.
            text += std::to_string(start / 10'000) + "-" + std::to_string(end / 10'000) + " " +
                    std::string(reinterpret_cast<char*>(data), static_cast<size_t>(sample->GetActualDataLength())) +
                    "; ";
            return S_OK;
        }
        std::string text;
    };
    CCritSec m_lock;
    HRESULT m_hr = S_OK;
    Pin m_pin{L"Pin", this, &m_lock, &m_hr, L"In"};
};

// Minutes are fixed at 00, so this holds for 0 to 59 seconds.
std::string Time(int seconds)
{
    return "00:00:" + std::string(seconds < 10 ? "0" : "") + std::to_string(seconds) + ",000";
}

class ExternalSubtitles : public testing::Test
{
protected:
    ExternalSubtitles()
    {
        EXPECT_EQ(DirectShowHelper::AddExternalSubtitleSource(graph.graph, &filter), S_OK);
        // Holds no reference: the pointer is good only as long as filter keeps the same object.
        source = dynamic_cast<IExternalSubtitleSource*>(filter.p);
    }
    HRESULT Add(LONG stream, const std::wstring& path, REFERENCE_TIME duration = 20 * Second)
    {
        return source->AddSubtitleFile(stream, 0, 0, path.c_str(), duration, L"eng", L"Name", 0, 0, 0);
    }
    // A subtitle of a second at each of the times.
    std::wstring WriteFile(const std::wstring& name, std::initializer_list<int> starts) const
    {
        std::ostringstream text;
        // The start also serves as the number of the entry: 5 gives "5", "00:00:05,000 -->
        // 00:00:06,000" and "at 5".
        for (const int start : starts)
            text << start << "\n" << Time(start) << " --> " << Time(start + 1) << "\nat " << start << "\n\n";
        return folder.Write(name, text.str());
    }
    std::vector<CComPtr<IPin>> Pins() const
    {
        std::vector<CComPtr<IPin>> pins;
        DirectShowHelper::CPinEnumerator enumerator(filter);
        for (CComPtr<IPin> pin; SUCCEEDED(enumerator.NextByDirection(&pin, PINDIR_OUTPUT));)
            pins.push_back(pin);
        return pins;
    }
    void Connect()
    {
        // A new filter has a reference count of 0; the smart pointer takes the first reference.
        recorder = new Recorder;
        EXPECT_EQ(graph.graph->AddFilter(recorder, L"Recorder"), S_OK);
        EXPECT_EQ(graph.graph->ConnectDirect(Pins().at(0), recorder->GetPin(0), nullptr), S_OK);
    }
    std::string Run() const
    {
        const CComQIPtr<IMediaControl> control(graph.graph);
        // Run may answer S_FALSE while filters are still changing state, so any success will do.
        EXPECT_GE(control->Run(), 0);
        LONG code = 0;
        LONG_PTR first = 0, second = 0;
        EXPECT_EQ(CComQIPtr<IMediaEvent>(graph.graph)->GetEvent(&code, &first, &second, Patience), S_OK);
        EXPECT_EQ(code, EC_COMPLETE);
        EXPECT_EQ(control->Stop(), S_OK);
        // Taken after Stop, when no thread delivers samples into the text any more.
        return recorder->Take();
    }
    void Seek(LONGLONG start, LONGLONG stop, DWORD stopFlags) const
    {
        // Seeks on the source's first pin, not through the graph, and has to be called while the
        // graph is stopped between runs.
        EXPECT_EQ(
            CComQIPtr<IMediaSeeking>(Pins()[0])->SetPositions(&start, AM_SEEKING_AbsolutePositioning, &stop, stopFlags),
            S_OK);
    }

    // Declared first and so destroyed last, after the graph and the filter that read its files.
    const TempFolder folder;
    TestGraph graph;
    CComPtr<IBaseFilter> filter;
    IExternalSubtitleSource* source = nullptr;
    CComPtr<Recorder> recorder;
};

TEST_F(ExternalSubtitles, KeepTheStreamGoingBeforeTheFirstAndBehindTheLast)
{
    // The last one lies behind the end of the picture.
    EXPECT_EQ(Add(1, WriteFile(L"a.srt", {5, 10, 14}), 14 * Second), S_OK);
    Connect();
    // Blanks of half a second, each a single space, come before the first subtitle and behind the
    // last, but not between 6000 and 10000. None is expected at 4000 or 13000, a second before the
    // next subtitle or the end. The subtitle at 14 starts where the duration ends and is left out.
    EXPECT_EQ(Run(), "1000-1500  ; 2000-2500  ; 3000-3500  ; 5000-6000 at 5; 10000-11000 at 10; 12000-12500  ; ");
}

TEST_F(ExternalSubtitles, EveryRunBeginsAtItsRange)
{
    EXPECT_EQ(Add(1, WriteFile(L"a.srt", {1, 5, 9, 18})), S_OK);
    Connect();
    const std::string all = "1000-2000 at 1; 5000-6000 at 5; 9000-10000 at 9; 18000-19000 at 18; ";
    EXPECT_EQ(Run(), all);
    EXPECT_EQ(Run(), all); // the second of two passes
    // The order matters, as a range can build on the one before. In the first, the subtitle from 5
    // to 6 s is cut by the start at 5.5 s and becomes 0-500, and the one at 9 s comes at 3500. The
    // second keeps the end at 11 s, so 18 stays out. The fourth cuts the subtitle at 9 s to half a
    // second, and in the last an absolute -1 opens the range up to 18 again.
    const struct
    {
        LONGLONG start, stop;
        DWORD stopFlags;
        const char* text;
    } ranges[] = {
        {5 * Second + Second / 2, 11 * Second, AM_SEEKING_AbsolutePositioning, "0-500 at 5; 3500-4500 at 9; "},
        {8 * Second, -1, AM_SEEKING_NoPositioning, "1000-2000 at 9; "},               // keeps the end
        {8 * Second, 7 * Second, AM_SEEKING_AbsolutePositioning, "1000-2000 at 9; "}, // no range
        {4 * Second, 9 * Second + Second / 2, AM_SEEKING_AbsolutePositioning, "1000-2000 at 5; 5000-5500 at 9; "},
        {9 * Second, -1, AM_SEEKING_AbsolutePositioning, "0-1000 at 9; 9000-10000 at 18; "},
    };
    for (const auto& range : ranges)
    {
        Seek(range.start, range.stop, range.stopFlags);
        EXPECT_EQ(Run(), range.text) << range.start;
    }
}

TEST_F(ExternalSubtitles, AreAllThereWhereNobodyKnowsTheEnd)
{
    // A duration of 0 means unknown. Both subtitles must come, with no blanks behind them, and a
    // seek without an end must work too.
    EXPECT_EQ(Add(1, WriteFile(L"a.srt", {1, 5}), 0), S_OK);
    Connect();
    EXPECT_EQ(Run(), "1000-2000 at 1; 5000-6000 at 5; ");
    Seek(4 * Second, -1, AM_SEEKING_AbsolutePositioning);
    EXPECT_EQ(Run(), "1000-2000 at 5; ");
}

TEST_F(ExternalSubtitles, FilesOfOneStreamShareItsPin)
{
    // A file without subtitles gives S_FALSE and must not leave an empty pin behind.
    EXPECT_EQ(Add(7, folder.Write(L"none.srt", "nothing")), S_FALSE);
    EXPECT_EQ(Pins().size(), 0u);
    EXPECT_EQ(Add(7, WriteFile(L"a.srt", {1}), 5 * Second), S_OK);
    EXPECT_EQ(Add(7, WriteFile(L"b.srt", {3})), S_OK);
    // The stream has its pin by now, so even a missing file is answered with S_OK.
    EXPECT_EQ(Add(7, L"/none.srt"), S_OK);
    EXPECT_EQ(Pins().size(), 1u);
    EXPECT_EQ(Add(8, WriteFile(L"c.IDX", {1})), S_OK); // not the name of an index file
    ASSERT_EQ(Pins().size(), 2u);
    for (const CComPtr<IPin>& pin : Pins())
    {
        EXPECT_TRUE(DirectShowHelper::PinSupportsMediaType(pin, MEDIATYPE_Subtitle, MEDIASUBTYPE_UTF8));
        const WCHAR *code = nullptr, *name = nullptr;
        EXPECT_EQ(CComQIPtr<KavoDigital::IKDLanguage>(pin)->GetLanguage(&code, &name), S_OK);
        EXPECT_EQ(std::wstring(code) + L" " + name, L"eng Name");
    }
    Connect();
    // The first pin is that of stream 7 and brings both files merged by time. No blanks follow,
    // although b.srt was added with 20 seconds.
    EXPECT_EQ(Run(), "1000-2000 at 1; 3000-4000 at 3; ");
}

// An engine whose tracks hold one picture each and which writes down what it is told.
struct PictureEngine final : IKaSubtitleEngine
{
    struct Picture : KaSubtitleItem
    {
        // The item's pointer leads into its own string, so the bytes live exactly as long as the
        // item.
        explicit Picture(std::string content) : bytes(std::move(content))
        {
            data = reinterpret_cast<const BYTE*>(bytes.data());
            size = static_cast<LONGLONG>(bytes.size());
        }
        const std::string bytes;
    };
    // Frees the engine, so it must come from new and can't be used afterwards.
    void Destroy() override { delete this; }
    // Each file becomes a track, the first 0 and the second 1. The new count is never 0, so
    // opening succeeds.
    bool Open(const WCHAR*, LONG) override { return ++tracks; }
    bool GetNextItem(LONGLONG, LONGLONG* start, LONGLONG* duration, KaSubtitleItem** item) override
    {
        *start = -500;
        *duration = 1500;
        // Only the first call finds isRead false and gives a picture. It runs from -500 for 1500
        // ms, so the part from 0 to 1000 is left to show.
        return !std::exchange(isRead, true) && (*item = new Picture("picture"));
    }
    bool GetHeaderItem(LONG, KaSubtitleItem** item) override
    {
        *item = new Picture("header");
        return true;
    }
    void SetTimeDelay(LONG track, LONG, LONGLONG delay) override { log << "delay " << track << " " << delay << "; "; }
    void GetTrackCount(LONG* count) override { *count = tracks; }
    void SetFrameRate(float rate) override { log << "rate " << rate << "; "; }
    void SetFramerateConversion(LONG track, LONG, float from, float to) override
    {
        log << "conversion " << track << " " << from << " " << to << "; ";
    }
    void SetTimeRange(LONG target, LONG track, LONGLONG begin, LONGLONG end) override
    {
        log << "range " << target << " " << track << " " << begin << " " << end << "; ";
    }
    LONG tracks = 0;
    bool isRead = false;
    std::ostringstream log;
};
// The library entry is a plain function pointer that can't carry a state, so the test passes its
// engine through this variable.
PictureEngine* nextEngine = nullptr;
LONG CreateEngine(IKaSubtitleEngine** engine)
{
    *engine = nextEngine;
    return nextEngine != nullptr;
}

TEST_F(ExternalSubtitles, PicturesBringTheirIndexHeader)
{
    const ModuleRegistration library(
        {L"KaSubtitle.dll", {{"CreateKaSubtitle", reinterpret_cast<FARPROC>(&CreateEngine)}}, {}}, ModuleKind::Test);
    PictureEngine* const engine = nextEngine = new PictureEngine;
    // The fixture's source was made before the fake library was registered. It is released first,
    // since the address of a CComPtr should be taken only when it is empty, and source is fetched
    // again for the new object.
    filter = nullptr;
    EXPECT_EQ(DirectShowHelper::AddExternalSubtitleSource(graph.graph, &filter), S_OK);
    source = dynamic_cast<IExternalSubtitleSource*>(filter.p);
    EXPECT_EQ(source->AddSubtitleFile(1, 10, 20, L"a.idx", 4 * Second, L"eng", L"", 30, 25, 24), S_OK);
    EXPECT_EQ(source->AddSubtitleFile(1, 40, 50, L"b.idx", 0, L"eng", L"", 60, 0, 24), S_OK);
    // The second file has a frame rate of 0, so neither rate nor conversion is set for track 1.
    // Delay and range are set for both, with the track's own number.
    EXPECT_EQ(engine->log.str(),
              "rate 25; conversion 0 25 24; delay 0 30; range 0 0 10 20; delay 1 60; range 0 1 40 50; ");

    Connect();
    AM_MEDIA_TYPE connected{};
    ASSERT_EQ(Pins()[0]->ConnectionMediaType(&connected), S_OK);
    // CMediaType makes its own copy of the format block, so the connection's copy can be freed at
    // once.
    const CMediaType type(connected);
    FreeMediaType(connected);
    EXPECT_EQ(type.subtype, MEDIASUBTYPE_VOBSUB);
    // 526 is 520 plus the 6 bytes of "header"; the first DWORD tells where those begin. The size
    // is asserted because the next lines read that far.
    ASSERT_EQ(type.cbFormat, 526u);
    EXPECT_EQ(*reinterpret_cast<const DWORD*>(type.pbFormat), 520u);
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(type.pbFormat) + 520, 6), "header");
    // Within the 4 seconds of the first file, one blank follows the picture a second after its
    // end.
    EXPECT_EQ(Run(), "0-1000 picture; 2000-2500  ; ");
}

TEST_F(ExternalSubtitles, WithoutAnEngineEveryFileIsRefused)
{
    // Must come before the new source is added, as the fixture's own source was made with the
    // library in place.
    const ModuleSwitchedOff missing(L"KaSubtitle.dll");
    filter = nullptr;
    EXPECT_EQ(DirectShowHelper::AddExternalSubtitleSource(graph.graph, &filter), S_OK);
    source = dynamic_cast<IExternalSubtitleSource*>(filter.p);
    EXPECT_EQ(Add(1, WriteFile(L"a.srt", {1})), S_FALSE);
    EXPECT_EQ(Pins().size(), 0u);
}
} // namespace
