// How the encoder part of MP4 files and their family is set up.
#include "KMTTranscoder/GraphBuilders/GraphFactories.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KDParameters.h"
#include "KMTTranscoder/Helper/KMTObjectInfo.h"
#include "KMTTranscoder/Options/ListOptions.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "Runtime/KMCFPropertyAccessor.h"
#include "Support/EncoderJob.h"
#include "Support/FakeFilters.h"
#include "Support/FakeItems.h"
#include "Support/RecordingLogger.h"

#include <KMTProfileProperties.h>

namespace
{
namespace General = KMTGeneralProperty;
namespace Video = KMTVideoProperty;

// Checks how the encoder part for the KavoDigital profile type is put together, with a fake
// renderer and a fake media type filter in a real graph. Build clears the log and calls the
// factory with the fixture's pin lists; afterwards the tests read three things: what the Recorder
// logged, the profile it was given, and the names of the pins connected to the sink. The recorder
// keeps the profile of the last SetProfile, so a test has to be sure of its build before it looks
// at parameters. The last tests cover error messages and the types that the factory answers for.
constexpr LONGLONG Second = 10'000'000;
constexpr wchar_t Mkv[] = L"{90000005-E965-440D-9C3E-E04704629F99}";

// Writes down what the renderer and the filter in front of it are told.
struct Recorder : FakeObject<IKDProfileExchange, KavoDigital::IKDRenderer, IKDCrop>
{
    HRESULT GetProfile(IKDProfile** out) override { return profile.CopyTo(out); }
    // Keeps a reference, so the tests can read the parameters after the build. A build that fails
    // before this call leaves the profile of the build before it in place.
    HRESULT SetProfile(IKDProfile* given) override
    {
        profile = given;
        log += "profile ";
        return S_OK;
    }
    HRESULT SetPreview(BOOL preview) override
    {
        log += "preview " + std::to_string(preview) + " ";
        return S_OK;
    }
    HRESULT SetSync(KavoDigital::SyncMode mode) override
    {
        log += "sync " + std::to_string(mode) + " ";
        return S_OK;
    }
    HRESULT GetInnerGraph(IFilterGraph**) override { return E_NOTIMPL; }
    HRESULT Enable() override { return E_FAIL; }
    // The filter is meant to change the aspect alone, so a rectangle given here fails the test.
    // Margins go into the profile's parameters instead.
    HRESULT SetCropRectangle(const RECT* rectangle, LONG aspectX, LONG aspectY) override
    {
        EXPECT_FALSE(rectangle);
        log += "aspect " + std::to_string(aspectX) + ":" + std::to_string(aspectY) + " ";
        return S_OK;
    }
    CComPtr<IKDProfile> profile;
    std::string log;
};

// Gives the picture's own size as its aspect, which means square pixels: 720 by 576 is announced
// as 720:576, or 5:4. A source that says 4:3 for the same size therefore disagrees with the pin.
CMediaType PictureType(LONG width, LONG height)
{
    VIDEOINFOHEADER2 info{};
    info.bmiHeader.biWidth = width;
    info.bmiHeader.biHeight = height;
    info.dwPictAspectRatioX = static_cast<DWORD>(width);
    info.dwPictAspectRatioY = static_cast<DWORD>(height);
    return TypeOf(MEDIATYPE_Video, MEDIASUBTYPE_YV12, FORMAT_VideoInfo2, info);
}

// Fixture with one factory, one recorder and one graph for the whole test. Unless a test replaces
// the graph, the filters of earlier builds stay in it, and it is the pin lists that decide what
// the next build connects.
class KavoDigitalFactory : public testing::Test
{
protected:
    KavoDigitalFactory()
    {
        // A build with a picture fails without this option, even when there is nothing to crop.
        item->AddOption<COptionCrop>(KMT_OPTION_CROP);
        item->AddOption<COptionChapters>(KMT_OPTION_CHAPTERS);
        item->AddOption<COptionRange>(KMT_OPTION_RANGE);
    }
    // Returns the object that belongs to the item, so a change made through it counts for the
    // builds that follow.
    template <class T> CComPtr<T> Option(const wchar_t* key) const
    {
        CComPtr<T> option;
        EXPECT_EQ(GetOptionById(item->options.p, key, &option), S_OK);
        return option;
    }
    // Describes a source by the metadata of a single stream, without a path. A width or aspect of
    // 0 leaves that property out altogether, which isn't the same as storing a 0.
    static CComPtr<IKMRTTObjectInfo> Source(LONG width = 0, LONG height = 0, double aspect = 0, LONG flags = 0)
    {
        CComPtr<IKMDSObjectMetaDataFactory> metaDataFactory;
        CComPtr<IKMDSObjectMetaData> metaData;
        CComPtr<IKMCFPropertyHolder> stream;
        EXPECT_EQ(metaDataFactory.CoCreateInstance(CLSID_KMDSObjectMetaDataFactory), S_OK);
        EXPECT_EQ(metaDataFactory->CreateObjectMetaData(&metaData), S_OK);
        EXPECT_EQ(metaData->AddStream(-1), S_OK);
        EXPECT_EQ(metaData->GetStreamMetaData(0, &stream), S_OK);
        if (width)
            CKMCFPropertyAccessor(stream).SetDimension(L"KMDS.MetaData.Resolution", {width, height});
        if (aspect > 0)
        {
            CComPtr<IKMCFPropertyValue> value;
            // The value object is made by the stream for the type double, filled through its own
            // interface and then stored under the key. Resolution has a setter in the accessor and
            // needs none of this.
            EXPECT_EQ(stream->CreateValue(CComBSTR(L"KMCF.PVT.Double"), &value), S_OK);
            EXPECT_EQ(CComQIPtr<IKMCFPropertyValueDouble>(value)->SetValue(aspect), S_OK);
            EXPECT_EQ(stream->SetValue(CComBSTR(L"KMDS.MetaData.AspectRatio"), value), S_OK);
        }
        CComPtr<IKMRTTObjectInfo> info;
        EXPECT_EQ(CreateObjectInfoFromSource(nullptr, nullptr, metaData, L"CONTAINER.AVI{VIDEO.MPEG4}", flags, &info),
                  S_OK);
        return info;
    }
    HRESULT Build(CProfileWrapper profile, IKMRTTObjectInfo* source)
    {
        recorder->log.clear();
        return factory->CreateEncoderGraph(
            {item->options, source, KMT_PROFILETYPE_KAVODIGITAL_GENERIC, profile, graph.graph},
            {video, audio, subpicture}, &sink);
    }
    // A new output is the filter's last pin, so count minus one finds it. The pin goes to the end
    // of the list, which keeps the order of the calls.
    static void AddPin(PinList& pins, FakeFilter& filter, const wchar_t* name, const CMediaType& type)
    {
        filter.Output(name, {type});
        pins.push_back(filter.GetPin(filter.GetPinCount() - 1));
    }
    // The pins that the sink's inputs are connected to.
    std::string Connections() const
    {
        // Lists the names of the output pins at the other end, in the order of the sink's inputs,
        // and stops at the first input that isn't connected. With three streams on the first three
        // inputs the result has three names; an input used after a gap would not show.
        std::string names;
        DirectShowHelper::CPinEnumerator pins(sink);
        for (CComPtr<IPin> pin, peer; SUCCEEDED(pins.Next(&pin)) && pin->ConnectedTo(&peer) == S_OK; peer = nullptr)
        {
            CComBSTR name;
            EXPECT_EQ(DirectShowHelper::GetPinName(peer, &name), S_OK);
            names += Utf8FromWide(name.Text()) + " ";
        }
        return names;
    }

    const std::unique_ptr<IKMTEncoderGraphFactory> factory = GraphBuilders::CreateEncoderGraphFactoryKavoDigital();
    // Declared before the registrations that hand it out, so it outlives them.
    const CComPtr<CComObject<Recorder>> recorder = Make<Recorder>();
    const CComPtr<CComObject<FakeItem>> item = Make<FakeItem>();
    const ClassRegistration classes{std::vector<ClassEntry>{
        FakeClass(KavoDigital::CLSID_KavoDigital_Renderer,
                  [this](FakeFilter& filter) {
                      filter.Answer<IKDProfileExchange>(recorder).Answer<KavoDigital::IKDRenderer>(recorder);
                      // Six inputs are one more than the largest test needs, so there is a free
                      // one left at which Connections ends.
                      for (const wchar_t* const name : {L"1", L"2", L"3", L"4", L"5", L"6"})
                          filter.Input(name);
                  }),
        FakeClass(KavoDigital::CLSID_KavoDigital_MediaTypeAdjustment, [this](FakeFilter& filter) {
            // The name of the output makes this filter visible: Connections shows "Adjusted" when
            // it stands between source and renderer, and the source pin's own name when it
            // doesn't.
            filter.Answer<IKDCrop>(recorder).Input(L"In").Output(L"Adjusted", {PictureType(720, 576)});
        })}};
    TestGraph graph;
    PinList video, audio, subpicture;
    CComPtr<IBaseFilter> sink;
};
} // namespace

TEST_F(KavoDigitalFactory, ConnectsAllStreamsThatTheContainerTakes)
{
    // The source offers the same five streams in each row. The first container takes four of them
    // and leaves out the subpicture named "other"; the other rows take all five. The Blu-ray flag
    // adds "sync 2" between the two preview calls.
    const struct
    {
        const wchar_t* encoderProfile;
        LONG flags;
        const char *connections, *log;
        // How many pins are left in the list after the build. The factory changes the caller's
        // list: in the first row two go in and one remains.
        size_t subpictures;
    } rows[] = {
        {L"{90000001-E965-440D-9C3E-E04704629F99}", 0, "v a b text ", "profile preview 0 preview 0 ", 1},
        {Mkv, SourceFlagTimeline, "v a b other text ", "profile preview 0 preview 0 ", 2},
        {Mkv, SourceFlagBluRay, "v a b other text ", "profile preview 0 sync 2 preview 0 ", 2},
    };
    for (const auto& row : rows)
    {
        // Each row gets a graph of its own, so the source's pins start unconnected.
        graph.graph = nullptr;
        EXPECT_EQ(graph.graph.CoCreateInstance(CLSID_FilterGraph), S_OK);
        FakeFilter& source = graph.Add(L"Source");
        video = audio = subpicture = {};
        AddPin(video, source, L"v", PictureType(720, 576));
        AddPin(audio, source, L"a", TypeOf(MEDIATYPE_Audio, MEDIASUBTYPE_PCM));
        AddPin(audio, source, L"b", TypeOf(MEDIATYPE_Audio, MEDIASUBTYPE_PCM));
        // Both pins have the subtitle major type and differ in the subtype: this one carries
        // pictures, the next one text.
        AddPin(subpicture, source, L"other", TypeOf(MEDIATYPE_Subtitle, MEDIASUBTYPE_YV12));
        AddPin(subpicture, source, L"text", TypeOf(MEDIATYPE_Subtitle, MEDIASUBTYPE_UTF8));
        EXPECT_EQ(Build(Generic({{General::KDProfileType, row.encoderProfile}}), Source(0, 0, 0, row.flags)), S_OK);
        EXPECT_EQ(Connections(), row.connections);
        EXPECT_EQ(recorder->log, row.log);
        EXPECT_EQ(subpicture.size(), row.subpictures);
        GUID id{};
        EXPECT_EQ(recorder->profile->GetId(&id), S_OK);
        // The encoder profile property holds the id of the profile as text, so the profile that
        // reached the renderer must give the same text back.
        EXPECT_EQ(GuidToText(id), row.encoderProfile);
        sink = nullptr;
    }
}

TEST_F(KavoDigitalFactory, TurnsMarginsIntoEdges)
{
    constexpr wchar_t letterbox[] = L"FramePlacement.Letterbox", stretch[] = L"FramePlacement.Stretch";
    // Margins count from the edges, while the parameters hold positions. For a height of 576, a
    // bottom margin of 30 becomes 546, and for the width of 1920 a right margin of 40 becomes
    // 1880. Top and left stay as they are.
    const struct
    {
        // At 1088 lines the placement matters. With stretch and a left margin of 8 the bottom edge
        // is 1080 although the bottom margin is 0, while letterbox keeps 1088. With a top margin
        // of 1080 stretch keeps 1088 too, as an edge at 1080 would leave no lines.
        LONG height;
        const wchar_t* placement;
        LONG top, left, bottom, right;
        const wchar_t *bottomEdge, *rightEdge; // null: no crop
        // Margins that leave nothing fail: 300 and 276 add up to exactly 576, and 4000 is more
        // than the width. So does a negative margin.
        HRESULT hr = S_OK;
    } rows[] = {
        {576, letterbox, 0, 0, 0, 0, nullptr, nullptr},
        {576, letterbox, 10, 20, 30, 40, L"546", L"1880"},
        {1088, stretch, 0, 8, 0, 0, L"1080", L"1920"},
        {1088, letterbox, 0, 8, 0, 0, L"1088", L"1920"},
        {1088, stretch, 1080, 0, 0, 0, L"1088", L"1920"},
        {576, letterbox, 300, 0, 276, 0, nullptr, nullptr, E_INVALIDARG},
        {576, letterbox, 0, 0, 0, 4000, nullptr, nullptr, E_INVALIDARG},
        {576, letterbox, 0, 0, -2, 0, nullptr, nullptr, E_INVALIDARG},
    };
    FakeFilter& source = graph.Add(L"Source");
    for (const auto& row : rows)
    {
        SCOPED_TRACE(&row - rows);
        // The source and the graph serve all rows, and each row adds another output. Clearing the
        // list keeps the pins of earlier rows, which may be connected by now, out of the build.
        video.clear();
        AddPin(video, source, L"v", PictureType(1920, row.height));
        const auto crop = Option<IKMTranscoderOptionCrop>(KMT_OPTION_CROP);
        // The option takes the impossible margins without complaint; it is the build that turns
        // them down.
        ASSERT_EQ(crop->SetCropRect(row.top, row.left, row.bottom, row.right), S_OK);
        const CProfileWrapper job =
            Generic({{Video::Encoding, L"Encoding.Video.Avc"}, {Video::FramePlacement, row.placement}});
        ASSERT_EQ(Build(job, Source()), row.hr);
        // The sink may still be set from the row before, so this also asks that a failed build
        // leaves it null.
        EXPECT_EQ(sink != nullptr, row.hr == S_OK);
        if (row.hr == S_OK)
        {
            const KDHelper::ParamGroup group(recorder->profile, "video.mediatype.name", L"avc");
            const std::wstring top = std::to_wstring(row.top), left = std::to_wstring(row.left);
            // The crop parameters stand together or not at all. Without a bottom edge, top and
            // left are expected to be missing as well, not to be 0.
            ExpectParameters(recorder->profile,
                             {{group, "video.crop.rect.top", VT_UI4, row.bottomEdge ? top.c_str() : nullptr},
                              {group, "video.crop.rect.left", VT_UI4, row.bottomEdge ? left.c_str() : nullptr},
                              {group, "video.crop.rect.bottom", VT_UI4, row.bottomEdge},
                              {group, "video.crop.rect.right", VT_UI4, row.rightEdge}});
        }
    }
}

TEST_F(KavoDigitalFactory, TellsTheAspectOfPicturesWithOtherPixels)
{
    // The aspect is told as a reduced ratio. For 720 by 576 at 4:3 the width would be 768, and
    // 768:576 is 4:3. For 720 by 480 at 16:9 it would be 853.33; the expected 427:240 is 854:480
    // reduced. Square pixels, an absent size or aspect and an absurd aspect of 1e300 leave the pin
    // connected directly.
    const struct
    {
        LONG width, height;
        double aspect;
        const char* log; // empty: connected as they are
    } rows[] = {
        {720, 576, 4.0 / 3, "aspect 4:3 "},
        {720, 480, 16.0 / 9, "aspect 427:240 "},
        {1920, 1080, 16.0 / 9, ""},
        {720, 576, 0, ""},
        {0, 0, 4.0 / 3, ""},
        {720, 576, 1e300, ""},
    };
    FakeFilter& source = graph.Add(L"Source");
    for (const auto& row : rows)
    {
        video.clear();
        // The pin has the same type in all rows, so what differs comes from the source's metadata
        // alone.
        AddPin(video, source, L"v", PictureType(720, 576));
        ASSERT_EQ(Build(Generic(), Source(row.width, row.height, row.aspect)), S_OK);
        // The aspect is told between the two preview calls, after the renderer has its profile.
        EXPECT_EQ(recorder->log, "profile preview 0 " + std::string(row.log) + "preview 0 ");
        EXPECT_EQ(Connections(), *row.log ? "Adjusted " : "v ");
    }
    // Without the filter they are connected as they are.
    const ClassRemoval missing(KavoDigital::CLSID_KavoDigital_MediaTypeAdjustment);
    video.clear();
    AddPin(video, source, L"v", PictureType(720, 576));
    EXPECT_EQ(Build(Generic(), Source(720, 576, 4.0 / 3)), S_OK);
    // The same size and aspect as in the first row, but the missing class is no error: the build
    // succeeds with the source pin connected directly.
    EXPECT_EQ(Connections(), "v ");
}

TEST_F(KavoDigitalFactory, ChaptersCountFromTheStartOfTheRange)
{
    const auto chapters = Option<IKMTranscoderOptionChapters>(KMT_OPTION_CHAPTERS);
    // The name of a chapter is its time in seconds, so the rows show at a glance which one has
    // moved. DirectShow counts in units of 100 nanoseconds, so 10 seconds are 100000000.
    for (const LONGLONG start : {10, 30, 60})
        EXPECT_EQ(chapters->AddChapter(CComBSTR(std::to_wstring(start)), CComBSTR(L"eng"), start * Second, 0), S_OK);
    // Chapters before the start are dropped and the others move forward by it: with a start at 30
    // seconds, the chapter at 30 lands on 0 and the one at 60 on 300000000. The end doesn't belong
    // to the range, so 20 to 60 loses the chapter at 60. An end of -1 leaves the range open. A
    // range that ends before it starts counts as none, and the chapters keep their times.
    const struct
    {
        LONGLONG start, end;
        std::vector<std::pair<const wchar_t*, const wchar_t*>> chapters;
    } rows[] = {
        {0, -1, {{L"10", L"100000000"}, {L"30", L"300000000"}, {L"60", L"600000000"}}},
        {30 * Second, -1, {{L"30", L"0"}, {L"60", L"300000000"}}},
        {20 * Second, 60 * Second, {{L"30", L"100000000"}}},
        {40 * Second, 50 * Second, {}},
        {40 * Second, 20 * Second, {{L"10", L"100000000"}, {L"30", L"300000000"}, {L"60", L"600000000"}}},
    };
    for (const auto& row : rows)
    {
        EXPECT_EQ(Option<IKMTranscoderOptionRange>(KMT_OPTION_RANGE)->SetRange(row.start, row.end), S_OK);
        ASSERT_EQ(Build(Generic(), Source()), S_OK);
        const size_t count = row.chapters.size();
        // Compared for the empty range as well, where the loop below has nothing to check.
        EXPECT_EQ(KDHelper::GetParamInt(recorder->profile, "chapter.count", "chapters"), static_cast<int>(count));
        for (size_t i = 0; i < count; ++i)
        {
            // Numbers run from 0 over the chapters that remain, not over those of the option: with
            // a start at 30 seconds, "chapter.0" is the second chapter added above.
            const std::string key = "chapter." + std::to_string(i);
            ExpectParameters(recorder->profile,
                             {{"chapters", (key + ".name").c_str(), VT_BSTR, row.chapters[i].first},
                              {"chapters", (key + ".start").c_str(), VT_I8, row.chapters[i].second}});
        }
    }
}

TEST_F(KavoDigitalFactory, AnnouncesPluginsThatHaveSomethingToDo)
{
    ASSERT_EQ(Build(Generic(), Source()), S_OK);
    // With no picture setting in the profile, the plugin graph isn't announced at all.
    ExpectParameters(recorder->profile, {{"video.plugingraph", "plugingraph.type", VT_INT, nullptr}});

    ASSERT_EQ(Build(Generic({{Video::Saturation, L"10"}, {Video::DenoiseStrength, L"70"}}), Source()), S_OK);
    // One colour setting brings all three with it, the untouched ones as 0. The number at the end
    // of a group counts through the plugins, whatever their kind, so Denoise is 1 behind Color 0.
    ExpectParameters(recorder->profile, {{"video.plugingraph", "plugingraph.type", VT_INT, L"1"},
                                         {"video.plugingraph.0.Color.0", "color.luminosity", VT_INT, L"0"},
                                         {"video.plugingraph.0.Color.0", "color.contrast", VT_INT, L"0"},
                                         {"video.plugingraph.0.Color.0", "color.saturation", VT_INT, L"10"},
                                         {"video.plugingraph.0.Denoise.1", "denoise.strength", VT_INT, L"70"}});
    CComPtr<IKDPluginList> proxy;
    CComPtr<IParamSet> set;
    ULONG count = 0;
    EXPECT_EQ(proxy.CoCreateInstance(KavoDigital::CLSID_KavoDigital_PluginProxy), S_OK);
    EXPECT_EQ(CComQIPtr<IObjectParamSet>(recorder->profile)->GetParamSet(&set, nullptr), S_OK);
    // Reads the parameters back through the real plugin list, from the group that the names above
    // begin with. A wrong group name would show here as a wrong count.
    EXPECT_EQ(CComQIPtr<IObjectParamSet>(proxy)->SetParamSet(set, "video.plugingraph.0"), S_OK);
    EXPECT_EQ(proxy->Count(&count), S_OK);
    EXPECT_EQ(count, 2u);

    // The loader matters only to a profile that needs a plugin: the plain build still succeeds,
    // and the one with a contrast fails with the missing class.
    const ClassRemoval missing(KavoDigital::CLSID_KavoDigital_PluginLoader);
    EXPECT_EQ(Build(Generic(), Source()), S_OK);
    EXPECT_EQ(Build(Generic({{Video::Contrast, L"-5"}}), Source()), REGDB_E_CLASSNOTREG);
}

// Generic profiles have a property of their own for it.
TEST_F(KavoDigitalFactory, AcceleratesTypedProfilesByTheOption)
{
    // Not among the options of the fixture, since this is the one test that needs it.
    item->AddOption<COptionKDHWA>(KMT_OPTION_KAVODIGITAL_HWA);
    const auto option = Option<IKMTranscoderOptionKavoDigitalHWA>(KMT_OPTION_KAVODIGITAL_HWA);
    // Built before the option is set, to show that its mere presence doesn't announce an
    // acceleration.
    ASSERT_EQ(Build(CProfileWrapper(Typed()), Source()), S_OK); // as it is
    const auto expect = [&](const wchar_t* name) {
        ExpectParameters(recorder->profile, {{nullptr, "video.encoder.acceleration", VT_BSTR, name}});
    };
    expect(nullptr);
    ASSERT_EQ(option->SetUsingHWA(CComBSTR(L"NVIDIA CUDA"), CComBSTR(L"1")), S_OK);
    // The option is set by now, but a generic profile isn't touched by it.
    ASSERT_EQ(Build(Generic(), Source()), S_OK);
    expect(nullptr);
    ASSERT_EQ(Build(CProfileWrapper(Typed()), Source()), S_OK);
    expect(L"NVIDIA CUDA");
}

TEST_F(KavoDigitalFactory, SaysWhatIsWrong)
{
    const RecordingLogger logger;
    const auto source = Source();
    CProfileWrapper job = Generic();
    RecordingLogger::OnNewThread([&] {
        // The job and the pin lists stay the same for the calls. The lists are empty at first, so
        // the early checks run without a picture.
        const auto build = [&](IKMTranscoderOptions* options, IKMRTTObjectInfo* info, const wchar_t* type,
                               IGraphBuilder* builder, IBaseFilter** out) {
            return factory->CreateEncoderGraph({options, info, type, job, builder}, {video, audio, subpicture}, out);
        };
        constexpr auto type = KMT_PROFILETYPE_KAVODIGITAL_GENERIC;
        // Options and source are both null, yet one error is expected, for the options. They are
        // checked first, and the first failure ends the call.
        EXPECT_EQ(build(nullptr, nullptr, type, graph.graph, &sink), E_POINTER);
        EXPECT_EQ(build(item->options, nullptr, type, graph.graph, &sink), E_POINTER);
        // Graph and sink are both null, and the graph is the one reported.
        EXPECT_EQ(build(item->options, source, type, nullptr, nullptr), E_POINTER);
        EXPECT_EQ(build(item->options, source, type, graph.graph, nullptr), E_POINTER);
        EXPECT_EQ(build(item->options, source, nullptr, graph.graph, &sink), E_INVALIDARG);
        // An item with a picture has margins, though they may be 0.
        EXPECT_EQ(item->options->RemoveOption(KMT_OPTION_CROP), S_OK);
        EXPECT_EQ(build(item->options, source, type, graph.graph, &sink), S_OK);
        AddPin(video, graph.Add(L"Source"), L"v", PictureType(720, 576));
        // Any failure code will do here; the message checked below tells which call it came from.
        EXPECT_LT(build(item->options, source, type, graph.graph, &sink), 0);
    });
    std::vector<std::wstring> errors;
    for (const LogLine& line : logger.service->lines)
    {
        // Lines of error severity must come from CreateEncoderGraph itself. Lines below severity 3
        // may come from anywhere.
        EXPECT_EQ(line.function.starts_with(L"CKMTEncoderGraphFactoryKavoDigital::CreateEncoderGraph") ||
                      line.severity < 3,
                  true)
            << Utf8FromWide(line.function);
        if (line.severity == 3 && line.message.starts_with(L"ERROR: "))
            errors.push_back(line.message);
    }
    // Six of the seven builds fail, with one error each. The messages are read by index next,
    // hence the ASSERT.
    ASSERT_EQ(errors.size(), 6u);
    EXPECT_EQ(errors[0], L"ERROR: pointer pOptions is null");
    EXPECT_EQ(errors[1], L"ERROR: pointer pObjectInfo is null");
    EXPECT_EQ(errors[2], L"ERROR: pointer pGraph is null");
    EXPECT_EQ(errors[3], L"ERROR: retval pointer ppSinkFilter is null");
    EXPECT_EQ(errors[4], L"ERROR: ::IsEqualString(wszProfileType, KMT_PROFILETYPE_KAVODIGITAL_GENERIC) is false");
    EXPECT_TRUE(errors[5].ends_with(L"from call GetOptionById(pOptions, KMT_OPTION_CROP, &pOptionCrop)"))
        << Utf8FromWide(errors[5]);
}

TEST_F(KavoDigitalFactory, AnswersForItsOwnTypeOnly)
{
    CProfileWrapper job;
    // Neither options nor source are needed for the answer, as the type alone decides.
    EXPECT_TRUE(factory->CanCreateEncoderGraph({nullptr, nullptr, KMT_PROFILETYPE_KAVODIGITAL_GENERIC, job}));
    EXPECT_FALSE(factory->CanCreateEncoderGraph({nullptr, nullptr, KMT_PROFILETYPE_AUDIO_AAC, job}));
    // A profile that it doesn't check is none of its business.
    EXPECT_EQ(factory->ValidateProfile(nullptr, Source(), KMT_PROFILETYPE_KAVODIGITAL_GENERIC, nullptr), S_OK);
    EXPECT_EQ(factory->ValidateProfile(nullptr, Source(), KMT_PROFILETYPE_AUDIO_AAC, Typed()), S_OK);
    // A null profile or a foreign type ended in S_OK above. With its own type and a profile
    // together the factory does check, and the call fails.
    EXPECT_EQ(factory->ValidateProfile(nullptr, Source(), KMT_PROFILETYPE_KAVODIGITAL_GENERIC, Typed()), E_POINTER);
}
