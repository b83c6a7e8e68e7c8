/*
 * Builds graphs from the fake filters and checks what holds before and after streaming: names,
 * enumeration, connections, registered filters and lifetime. Direct connections go through Connect
 * and FreePin, while Intelligent Connect gets converters that are registered for the length of a
 * test and a site callback that keeps other candidates out. Results are read from the graph
 * itself, by counting its filters or asking its pins. The lifetime tests rely on static counters
 * in the site and sink classes, so those must be back at a known value when a round begins.
 */
#include "Fakes.h"

#include "Support/Com.h"

TEST(Graph, NamesFiltersAndListsThemNewestFirst)
{
    const CComPtr<IGraphBuilder> graph = MakeGraph();
    // These references outlive the removal below, so the last check can still name a filter that
    // has left the graph.
    const auto a = MakeFilter<PassStage>(), b = MakeFilter<PassStage>(), c = MakeFilter<PassStage>();
    EXPECT_EQ(graph->AddFilter(a, L"Decoder"), S_OK);
    // A success with a warning: the filter is in the graph, but under another name.
    EXPECT_EQ(graph->AddFilter(b, L"Decoder"), VFW_S_DUPLICATE_NAME);
    EXPECT_EQ(graph->AddFilter(c, nullptr), S_OK);

    CComPtr<IEnumFilters> filters;
    ASSERT_EQ(graph->EnumFilters(&filters), S_OK);
    std::vector<std::wstring> names;
    for (CComPtr<IBaseFilter> filter, same; filters->Next(1, &filter, nullptr) == S_OK;)
    {
        FILTER_INFO info{};
        ASSERT_EQ(filter->QueryFilterInfo(&info), S_OK);
        EXPECT_EQ(info.pGraph, graph.p);
        // QueryFilterInfo hands out a reference to the graph, which the caller must give back.
        info.pGraph->Release();
        names.push_back(info.achName);
        EXPECT_EQ(graph->FindFilterByName(info.achName, &same), S_OK);
        EXPECT_EQ(same, filter);
        EXPECT_EQ(graph->RemoveFilter(filter), S_OK); // does the enumerator no harm
    }
    ASSERT_EQ(names.size(), 3u);
    // Newest first means c, b, a, so the last name belongs to the filter that came first and kept
    // the name it asked for.
    EXPECT_EQ(names[2], L"Decoder");
    EXPECT_EQ(std::set<std::wstring>(names.begin(), names.end()).size(), 3u);
    EXPECT_EQ(graph->RemoveFilter(a), VFW_E_NOT_IN_GRAPH);
}

TEST(Graph, RefusedConnectionsLeaveBothPinsFree)
{
    OpenedFile wrong("RIFF data");
    EXPECT_EQ(wrong.opened, E_INVALIDARG); // the splitter's own reason
    const CComPtr<IPin> output = FreePin(wrong.source, PINDIR_OUTPUT), input = FreePin(wrong.splitter, PINDIR_INPUT);
    ASSERT_TRUE(output && input);
    // The splitter found no header and so added no outputs.
    EXPECT_FALSE(FreePin(wrong.splitter, PINDIR_OUTPUT));
    AM_MEDIA_TYPE type{};
    EXPECT_EQ(output->ConnectionMediaType(&type), VFW_E_NOT_CONNECTED);

    OpenedFile file("FAKE v 1");
    ASSERT_EQ(file.opened, S_OK);
    const auto sink = MakeFilter<RecordingSink>();
    // The file has pictures, so the sink refuses. The same two pins must then connect once the
    // sink wants video, which shows that the refusal left nothing behind.
    sink->accepts = MEDIATYPE_Audio;
    file.graph->AddFilter(sink, L"Sink");
    EXPECT_FALSE(SUCCEEDED(Connect(file.graph, file.splitter, sink)));
    EXPECT_TRUE(FreePin(sink, PINDIR_INPUT));
    sink->accepts = MEDIATYPE_Video;
    EXPECT_EQ(Connect(file.graph, file.splitter, sink), S_OK);
}

TEST(Graph, AnInputIsAlwaysFreeWhereTheyGrow)
{
    OpenedFile file("FAKE vaas 1");
    const auto sink = MakeFilter<RecordingSink>(InputOptions{.grows = true});
    file.graph->AddFilter(sink, L"Sink");
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(Connect(file.graph, file.splitter, sink), S_OK);
    EXPECT_TRUE(FreePin(sink, PINDIR_INPUT));
    // Four connected inputs and the free one that appeared after the fourth connection.
    EXPECT_EQ(sink->GetPinCount(), 5);
}

// ------------------------------------------------------------------------------------------------- Intelligent Connect
namespace
{
constexpr CLSID ConverterId = "{B4A3E3B0-4F6B-4B0E-9C1B-000000000001}"_guid;
constexpr CLSID RefusedId = "{B4A3E3B0-4F6B-4B0E-9C1B-000000000002}"_guid;

// Makes PCM out of coded sound, or coded sound out of pictures.
template <char From> class Converter : public CMediaTransform
{
public:
    Converter(IUnknown* outer, HRESULT*) : CMediaTransform(L"Converter", outer, ConverterId) {}

protected:
    HRESULT CheckInput(int, const CMediaType& type) override
    {
        // Refusing PCM keeps the sound converter from taking its own output, so it can't be put in
        // twice in a row.
        return type.majortype == (From == 'v' ? MEDIATYPE_Video : MEDIATYPE_Audio) && type.subtype != MEDIASUBTYPE_PCM
                   ? S_OK
                   : S_FALSE;
    }
    std::vector<MediaStream> GetOutputs() override
    {
        AVCodecParameters parameters{};
        parameters.codec_type = AVMEDIA_TYPE_AUDIO;
        parameters.codec_id = AV_CODEC_ID_MP3;
        // The picture converter gives coded sound, not PCM. Pictures therefore need both
        // converters to reach a PCM sink: video to MP3, then MP3 to PCM.
        return {From == 'v' ? StreamFromParameters(parameters, MediaTimeBase) : PcmStream(8000, 1, 16)};
    }
    HRESULT Process(int, MediaUnit) override { return S_OK; }
};

class PcmSink final : public CMediaSink
{
public:
    PcmSink() : CMediaSink(L"PCM", nullptr, GUID{5}) {}

protected:
    HRESULT CheckInput(int, const CMediaType& type) override
    {
        // Anything but PCM is refused, which forces the graph to look for a filter between.
        return type.subtype == MEDIASUBTYPE_PCM ? S_OK : S_FALSE;
    }
    HRESULT Process(int, MediaUnit) override { return S_OK; }
};

// Holds its graph for as long as it lives, and asks it at the end, as the engine's does.
class RingSite : public FakeObject<IAMGraphBuilderCallback>
{
public:
    ~RingSite()
    {
        CComPtr<IUnknown> site;
        // By now the graph must have let go of this site: it has none, or another one. The graph
        // can still be asked, since the member holds it until this body is done.
        EXPECT_TRUE(FAILED(Query<IObjectWithSite>(graph)->GetSite(IID_PPV_ARGS(&site))) || site != GetUnknown());
        ++destroyed;
    }
    HRESULT SelectedFilter(IMoniker*) override { return S_OK; }
    HRESULT CreatedFilter(IBaseFilter*) override { return S_OK; }
    void Attach(IGraphBuilder* to)
    {
        // Set before SetSite, which closes the ring: the site holds the graph and the graph holds
        // the site. Reference counts alone would free neither.
        graph = to;
        EXPECT_EQ(Query<IObjectWithSite>(to)->SetSite(GetUnknown()), S_OK);
    }
    CComPtr<IGraphBuilder> graph;
    static inline std::atomic<int> destroyed{0};
};

class Chooser : public RingSite
{
public:
    // Asked about a candidate before it is created; a failure passes it over. The candidate is
    // known by the CLSID in its property bag, as text.
    HRESULT SelectedFilter(IMoniker* moniker) override
    {
        CComPtr<IPropertyBag> bag;
        CComVariant clsid;
        EXPECT_EQ(moniker->BindToStorage(nullptr, nullptr, IID_PPV_ARGS(&bag)), S_OK);
        EXPECT_EQ(bag->Read(L"CLSID", &clsid, nullptr), S_OK);
        EXPECT_EQ(clsid.vt, VT_BSTR);
        // The real decoders stay out of it.
        const std::wstring text = clsid.bstrVal;
        const bool isOurs = text == GuidToText(ConverterId) || text == GuidToText(RefusedId);
        return isOurs && text != GuidToText(refused) ? S_OK : E_FAIL;
    }
    HRESULT CreatedFilter(IBaseFilter*) override
    {
        ++created;
        return S_OK;
    }
    // The null value refuses neither converter, as neither has that CLSID.
    CLSID refused = CLSID_NULL;
    int created = 0;
};

int CountFilters(IGraphBuilder* graph)
{
    CComPtr<IEnumFilters> filters;
    graph->EnumFilters(&filters);
    int count = 0;
    for (CComPtr<IBaseFilter> filter; filters->Next(1, &filter, nullptr) == S_OK;)
        ++count;
    return count;
}
} // namespace

TEST(Graph, ConnectPutsRegisteredFiltersBetween)
{
    // The registrations end with these objects, so the converters are out of the table again after
    // the test.
    const ClassRegistration fromSound({ConverterId, CreateComponent<Converter<'a'>>, L"Sound converter", 0x700000});
    const ClassRegistration fromPictures({RefusedId, CreateComponent<Converter<'v'>>, L"Picture converter", 0x700000});
    const struct
    {
        const char* file;
        CLSID refused;
        bool connects;
        int filters; // put in
    } cases[] = {
        {"FAKE p 1", CLSID_NULL, true, 0},  {"FAKE a 1", CLSID_NULL, true, 1},   {"FAKE v 1", CLSID_NULL, true, 2},
        {"FAKE s 1", CLSID_NULL, false, 0}, {"FAKE a 1", ConverterId, false, 0}, {"FAKE v 1", RefusedId, false, 0},
    };
    for (const auto& row : cases)
    {
        OpenedFile file(row.file);
        const auto chooser = Make<Chooser>();
        chooser->refused = row.refused;
        chooser->Attach(file.graph);
        const auto sink = MakeFilter<PcmSink>();
        file.graph->AddFilter(sink, L"Sink");
        // Source, splitter and sink, so 3; a file of pictures ends with 5.
        const int before = CountFilters(file.graph);
        const HRESULT hr = file.graph->Connect(FreePin(file.splitter, PINDIR_OUTPUT), FreePin(sink, PINDIR_INPUT));
        EXPECT_EQ(SUCCEEDED(hr), row.connects) << row.file;
        EXPECT_EQ(CountFilters(file.graph) - before, row.filters) << row.file;
        // Not equal, because a filter may be created, tried and thrown away.
        EXPECT_GE(chooser->created, row.filters);
    }
}

TEST(Graph, DevicesComeFromTheClassTable)
{
    constexpr GUID category = "{B4A3E3B0-4F6B-4B0E-9C1B-0000000000FF}"_guid;
    CComPtr<ICreateDevEnum> devices;
    ASSERT_EQ(devices.CoCreateInstance(CLSID_SystemDeviceEnum), S_OK);
    CComPtr<IEnumMoniker> monikers;
    // An empty category gives S_FALSE and no enumerator, so a caller can't go by SUCCEEDED alone.
    EXPECT_EQ(devices->CreateClassEnumerator(category, &monikers, 0), S_FALSE);
    EXPECT_FALSE(monikers);
    const ClassRegistration registration(
        {ConverterId, CreateComponent<Converter<'a'>>, L"Sound converter", 0, category});
    // The same device enumerator now finds the class, so it looks into the table at each request
    // and not when it is made.
    ASSERT_EQ(devices->CreateClassEnumerator(category, &monikers, 0), S_OK);
    CComPtr<IMoniker> moniker;
    ASSERT_EQ(monikers->Next(1, &moniker, nullptr), S_OK);
    CComPtr<IPropertyBag> bag;
    CComVariant name;
    ASSERT_EQ(moniker->BindToStorage(nullptr, nullptr, IID_PPV_ARGS(&bag)), S_OK);
    EXPECT_EQ(bag->Read(L"FriendlyName", &name, nullptr), S_OK);
    EXPECT_STREQ(name.bstrVal, L"Sound converter");
    CComPtr<IBaseFilter> filter;
    EXPECT_EQ(moniker->BindToObject(nullptr, nullptr, IID_PPV_ARGS(&filter)), S_OK);
    EXPECT_TRUE(filter);
}

// -------------------------------------------------------------------------------------------------------- the last one
namespace
{
class CountedSink final : public CMediaSink
{
public:
    CountedSink() : CMediaSink(L"Sink", nullptr, GUID{6}) { ++alive; }
    ~CountedSink() override { --alive; }
    static inline std::atomic<int> alive{0};

protected:
    HRESULT CheckInput(int, const CMediaType&) override { return S_OK; }
    HRESULT Process(int, MediaUnit) override { return S_OK; }
};
} // namespace

TEST(Graph, IsFreedWithItsSiteAndFiltersWhileItRuns)
{
    // The releases below race with each other, and one round would seldom meet the bad moment.
    for (int i = 0; i < 50; ++i)
    {
        RingSite::destroyed = 0;
        {
            OpenedFile file("FAKE va 100000");
            // The temporary reference ends with the statement, so from here on the graph alone
            // holds its site.
            Make<RingSite>()->Attach(file.graph);
            Make<RingSite>()->Attach(file.graph); // another one takes its place
            EXPECT_EQ(RingSite::destroyed, 1);
            // These sinks too are left to the graph. The file lasts over an hour, so the graph is
            // still running when it is let go.
            file.Chain(MakeFilter<CountedSink>());
            file.Chain(MakeFilter<CountedSink>());
            // Other holders than the site let go at the same moment.
            CComPtr<IGraphBuilder> second = file.graph;
            std::thread other([&] { second.Release(); });
            ASSERT_EQ(file.Run(), S_OK);
            // After this and the other thread's release, the one holder left is the site within
            // the ring. The graph has to notice that, stop, and free the site, whichever release
            // comes last.
            file.graph.Release();
            other.join();
            EXPECT_EQ(RingSite::destroyed, 2);
        }
        EXPECT_EQ(CountedSink::alive, 0);
    }
}

TEST(Graph, APinKeepsItsFilterAlive)
{
    CComPtr<IPin> pin;
    {
        OpenedFile file("FAKE v 1");
        pin = FreePin(file.splitter, PINDIR_OUTPUT);
    }
    PIN_INFO info{};
    ASSERT_EQ(pin->QueryPinInfo(&info), S_OK);
    FILTER_INFO filter{};
    ASSERT_EQ(info.pFilter->QueryFilterInfo(&filter), S_OK);
    // The filter lives through its pin, but the graph is gone, and the filter must not keep a
    // pointer to it.
    EXPECT_FALSE(filter.pGraph);
    info.pFilter->Release();
}
