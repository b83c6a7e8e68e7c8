/*
 * Runs the DirectShowHelper functions on small graphs of fake filters, one fresh graph or more for
 * each test. Filters get their pins from chained Input and Output calls, and a pin's index follows
 * that chain across both directions. Tests then connect pins by index, call a helper and check its
 * result code together with the pin, filter, text or remaining filters it leaves. Many checks
 * build on the connections made by the lines before them, so their order matters.
 */
#include "Helper/DirectShowHelper.h"
#include "Support/FakeFilters.h"
#include "Support/RecordingLogger.h"

#include <KavoFilters.h>

using namespace DirectShowHelper;

namespace
{
const CMediaType audio = TypeOf(MEDIATYPE_Audio, MEDIASUBTYPE_PCM);
const CMediaType video = TypeOf(MEDIATYPE_Video, MEDIASUBTYPE_YV12);
constexpr CLSID testClass = "{0A0F3B52-6A3B-4C51-9D4E-0D6A6E1B7C01}"_guid;

// A null pin gives an empty text, which lets a failed search be compared like a found name.
std::wstring NameOf(IPin* pin)
{
    return pin ? Text([&](BSTR* out) { return GetPinName(pin, out); }) : L"";
}
} // namespace

TEST(Graph, PinsAreFoundByDirectionKindAndConnection)
{
    TestGraph graph;
    FakeFilter& source = graph.Add(L"source")
                             .Input(L"in")
                             .Output(L"plain")
                             .Output(L"audio 1", {audio})
                             .Output(L"video", {video})
                             .Output(L"audio 2", {audio});
    FakeFilter& sink = graph.Add(L"sink").Input(L"in", {audio});
    // Index 2 is "audio 1", because the input pin and "plain" come before it. That leaves "audio
    // 2" as the only free audio output.
    graph.Connect(source, 2, sink, 0);

    // Calls any of the pin finders with the same filter and direction, passing its extra arguments
    // through. It also ties the result to the pointer: S_OK must come with a pin and E_FAIL
    // without one, so an expected empty name stands for E_FAIL as well.
    const auto found = [&](auto find, auto... arguments) {
        CComPtr<IPin> pin;
        const HRESULT hr = find(&source, PINDIR_OUTPUT, arguments..., &pin);
        EXPECT_EQ(hr, pin ? S_OK : E_FAIL);
        return NameOf(pin);
    };
    // Numbers count from zero within the requested direction, so the input is skipped. The four
    // outputs are 0 to 3, and 4 finds nothing.
    EXPECT_EQ(found(GetPinByNumber, 0), L"plain");
    EXPECT_EQ(found(GetPinByNumber, 4), L"");
    EXPECT_EQ(found(FindFirstPinByMajorType, MEDIATYPE_Audio), L"audio 1");
    EXPECT_EQ(found(FindFirstUnconnectedPinByMajorType, MEDIATYPE_Audio), L"audio 2");
    // GUID_NULL accepts any major type, so the first free output wins even though it lists no
    // type.
    EXPECT_EQ(found(FindFirstUnconnectedPinByMajorType, GUID_NULL), L"plain");
    // The index counts audio pins, connected ones included: 0 is "audio 1", 1 is "audio 2" and 2
    // is past the end.
    EXPECT_EQ(found(FindFirstAudioPin, 1), L"audio 2");
    EXPECT_EQ(found(FindFirstAudioPin, 2), L"");
    EXPECT_EQ(found(FindFirstUnconnectedAudioPin), L"audio 2");
    EXPECT_EQ(found(FindFirstVideoPin), L"video");

    // Starts with a pin in the pointer, so the check after the failed call shows that the output
    // is cleared and no old pin is left behind.
    CComPtr<IPin> pin(source.GetPin(0));
    EXPECT_EQ(GetPinByNumber(&source, PINDIR_OUTPUT, -1, &pin), E_INVALIDARG);
    EXPECT_EQ(pin.p, nullptr);
    EXPECT_EQ(FindFirstAudioPin(nullptr, PINDIR_OUTPUT, 0, &pin), E_POINTER);
    // The enumerators are built without complaint from a null filter or a class that lists no
    // devices; the error appears at the first Next.
    EXPECT_EQ(CPinEnumerator(nullptr).Next(&pin), E_POINTER);
    CComPtr<IMoniker> device;
    EXPECT_EQ(CMonikerEnumerator(testClass).Next(&device, nullptr, nullptr), E_POINTER);
}

// Gives the graph query an object whose identity can be compared with the interface it returns.
struct FakeSettings : FakeObject<IKavoFilterSettings>
{
    HRESULT SetSetting(INT id, INT value) override
    {
        settings.emplace_back(id, value);
        return S_OK;
    }
    std::vector<std::pair<INT, INT>> settings;
};

TEST(Graph, FiltersAreFoundThroughPinsClassesAndInterfaces)
{
    TestGraph graph;
    FakeFilter& source = graph.Add(L"source", testClass).Output(L"out", {audio});
    FakeFilter& sink = graph.Add(L"sink").Input(L"in");
    graph.Connect(source, 0, sink, 0);

    CComPtr<IBaseFilter> filter;
    EXPECT_EQ(GetConnectedFilter(sink.GetPin(0), &filter), S_OK);
    EXPECT_EQ(filter.p, static_cast<IBaseFilter*>(&source));
    EXPECT_EQ(FindFilterByCLSID(graph.graph, testClass, &filter), S_OK);
    EXPECT_EQ(Text([&](BSTR* out) { return GetFilterName(filter, out); }), L"source");
    // No filter in this graph has the graph's own class, so the search runs through them all and
    // fails.
    EXPECT_EQ(FindFilterByCLSID(graph.graph, CLSID_FilterGraph, &filter), E_FAIL);

    CComPtr<IKavoFilterSettings> settings;
    EXPECT_EQ(QueryGraphInterface(graph.graph, &settings), E_NOINTERFACE);
    const auto answer = Make<FakeSettings>();
    // Until here no filter offers the interface and the query ends in E_NOINTERFACE. From now on
    // the source answers for it with a separate object, and the query must return exactly that
    // one.
    source.Answer<IKavoFilterSettings>(answer);
    EXPECT_EQ(QueryGraphInterface(graph.graph, &settings), S_OK);
    EXPECT_TRUE(settings.IsEqualObject(answer->GetUnknown()));

    CComPtr<IGraphBuilder> back;
    EXPECT_EQ(GetGraph(&source, &back), S_OK);
    EXPECT_TRUE(back.IsEqualObject(graph.graph));
    // Removal drops the graph's reference to the filter, so this one keeps it alive for the
    // GetGraph call that follows.
    const CComPtr<IBaseFilter> removed(&source);
    graph.graph->RemoveFilter(&source);
    EXPECT_EQ(GetGraph(&source, &back), E_FAIL);
    CComPtr<IPin> peer;
    // Removing the source also broke its connection, so the sink's pin has no peer any more.
    EXPECT_EQ(GetConnectedPin(sink.GetPin(0), &peer), VFW_E_NOT_CONNECTED);
}

TEST(Graph, AddingAFilterTellsWhatHappened)
{
    constexpr GUID category = "{0A0F3B52-6A3B-4C51-9D4E-0D6A6E1B7C02}"_guid;
    // Registers the class under the category as well, so the same filter can be added by class id
    // or by searching the category.
    const ClassRegistration registration(FakeClass(
        testClass, [](FakeFilter& filter) { filter.Input(L"in"); }, L"Device", 0, category));
    TestGraph graph;
    const RecordingLogger logger;
    RecordingLogger::OnNewThread([&] {
        CComPtr<IBaseFilter> filter, second;
        EXPECT_EQ(AddFilterByCLSID(graph.graph, testClass, L"one", &filter), S_OK);
        // A name already in use is no failure: the filter is still added, with a success code
        // other than S_OK. Code that compares with S_OK alone would take this for an error.
        EXPECT_EQ(AddFilterByCLSID(graph.graph, testClass, L"one", &second), VFW_S_DUPLICATE_NAME);
        // The category's GUID is not registered as a class, so creation fails. The pointer held
        // the first filter and must come back null.
        EXPECT_EQ(AddFilterByCLSID(graph.graph, category, nullptr, &filter), REGDB_E_CLASSNOTREG);
        EXPECT_EQ(filter.p, nullptr);
        EXPECT_EQ(AddFilterFromCategory(graph.graph, category, testClass, L"device", &filter), S_OK);
        EXPECT_EQ(Text([&](BSTR* out) { return GetFilterName(filter, out); }), L"device");
        // Here the class id is given as the category, which lists no devices, so nothing is found.
        EXPECT_EQ(AddFilterFromCategory(graph.graph, testClass, testClass, L"device", &filter), E_FAIL);
    });
    // The repeated filter is logged under the requested name, and a failed creation is logged with
    // its class id. The two category calls add no lines.
    EXPECT_EQ(logger.Messages(),
              (std::vector<std::wstring>{L"Filter added to graph: one", L"Filter added to graph: one",
                                         L"Filter not available: {0A0F3B52-6A3B-4C51-9D4E-0D6A6E1B7C02}"}));
    EXPECT_EQ(logger.service->lines[0].category, L"KMPCHelper");
    EXPECT_EQ(logger.service->lines[0].function, L"DirectShowHelper::AddFilterByCLSID");
}

TEST(Graph, FreePinsAreConnectedByMajorType)
{
    TestGraph graph;
    FakeFilter& source = graph.Add(L"source").Output(L"video", {video}).Output(L"audio", {audio});
    FakeFilter& sink = graph.Add(L"sink").Input(L"a", {audio}).Input(L"b");
    // The audio output is the source's second pin; the sink's side takes any type, so its first
    // free input, "a", is used.
    EXPECT_EQ(ConnectFirstUnconnectedPinsByMajorTypeDirect(graph.graph, &source, MEDIATYPE_Audio, &sink, GUID_NULL),
              S_OK);
    EXPECT_TRUE(sink.GetPin(0)->IsConnected());
    // Input "b" is still free, but the source has no unconnected audio output left, so the call
    // fails.
    EXPECT_EQ(ConnectFirstUnconnectedPinsByMajorType(graph.graph, &source, MEDIATYPE_Audio, &sink, GUID_NULL), E_FAIL);
    EXPECT_EQ(ConnectPinToPinById(graph.graph, source.GetPin(0), &sink, L"b"), S_OK);
    // Both inputs are taken by now, so even a search for any type finds no pin.
    EXPECT_EQ(ConnectPinToFirstUnconnectedPinByMajorType(graph.graph, source.GetPin(0), &sink, GUID_NULL), E_FAIL);

    EXPECT_EQ(DisconnectAllPins(graph.graph, &sink), S_OK);
    // Disconnecting the sink must free the far ends too, otherwise the source's pins would still
    // count as connected.
    EXPECT_FALSE(source.GetPin(0)->IsConnected() || source.GetPin(1)->IsConnected() || sink.GetPin(0)->IsConnected());
}

TEST(Graph, ADescriptionNamesFiltersConnectionsAndFreePins)
{
    TestGraph graph;
    std::wstring text;
    EXPECT_EQ(GetGraphDescription(graph.graph, text), S_OK);
    EXPECT_EQ(text, L"Filters (  ) - Connections (  ) - Unconnected Pins (  )");

    FakeFilter& source = graph.Add(L"File Source").Output(L"Output", {audio});
    FakeFilter& splitter = graph.Add(L"Splitter").Input(L"In").Output(L"Video").Output(L"Audio");
    graph.Connect(source, 0, splitter, 0);
    text.clear();
    EXPECT_EQ(GetGraphDescription(graph.graph, text), S_OK);
    // The description orders filters by their pointer values, which can differ from run to run, so
    // the expected order is worked out here. Both are cast to IBaseFilter because another base of
    // the same object may have a different address.
    const bool sourceFirst = static_cast<IBaseFilter*>(&source) < static_cast<IBaseFilter*>(&splitter);
    // Each connection is written once, from output to input, and its pins are left out of the
    // unconnected list.
    EXPECT_EQ(text, std::wstring(L"Filters ( ") +
                        (sourceFirst ? L"File Source;  Splitter" : L"Splitter;  File Source") +
                        L" ) - Connections ( File Source(Output) --> Splitter(In) ) - Unconnected Pins ( "
                        L"Splitter(Video) <output>;  Splitter(Audio) <output> )");
}

TEST(Graph, WhatNoConnectionLinksIsPruned)
{
    TestGraph graph;
    FakeFilter* filters[6];
    for (int i = 0; i < 6; ++i)
        filters[i] = &graph.Add(std::wstring(1, static_cast<wchar_t>(L'A' + i))).Input(L"in").Output(L"out", {audio});
    // In each filter, pin 0 is the input and pin 1 the output.
    for (const auto& [from, to] : {std::pair{0, 1}, {1, 2}, {3, 4}}) // A-B-C, D-E, F
        graph.Connect(*filters[from], 1, *filters[to], 0);
    EXPECT_EQ(RemoveUnconnectedFilters(nullptr, 0, nullptr), E_INVALIDARG);
    // Starting from B, connections are followed both ways, which keeps A and C. D and E are
    // connected to each other but not to B, so they go together with the lone F.
    IBaseFilter* given[] = {filters[1]};
    EXPECT_EQ(RemoveUnconnectedFilters(graph.graph, 1, given), S_OK);
    EXPECT_EQ(graph.Names(), (std::vector<std::wstring>{L"A", L"B", L"C"}));

    // Counts filters that have no output pin at all. C's output is unconnected but exists, so the
    // result is 0 until the sink, with only an input, is added.
    EXPECT_EQ(CountFiltersWithoutOutputPins(graph.graph), 0);
    graph.Add(L"sink").Input(L"in");
    EXPECT_EQ(CountFiltersWithoutOutputPins(graph.graph), 1);
    EXPECT_EQ(ClearGraph(graph.graph), S_OK);
    EXPECT_TRUE(graph.Names().empty());
}
