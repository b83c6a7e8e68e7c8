/*
 * Exercises the filter blocker from three sides. It is first asked directly about fake monikers,
 * with its results and log lines compared; then a graph consults it while connecting pins that
 * need a decoder; last, its attachment to graphs is checked together with object lifetime. The
 * blocker acts as the graph's site, so a graph reaches it through the callback that the first test
 * calls by hand.
 */
#include "Helper/FilterBlocker.h"
#include "Support/FakeFilters.h"
#include "Support/RecordingLogger.h"

namespace
{
constexpr CLSID added = "{0A0F3B52-6A3B-4C51-9D4E-0D6A6E1B7C03}"_guid;

// A registered filter, as the graph shows it to its site. Null texts are missing properties.
struct FakeMoniker : FakeObject<IMoniker, IPropertyBag>
{
    HRESULT GetClassID(CLSID*) override { return E_NOTIMPL; }
    HRESULT BindToObject(IUnknown*, IMoniker*, REFIID, void**) override { return E_NOTIMPL; }
    HRESULT GetDisplayName(IUnknown*, IMoniker*, LPOLESTR*) override { return E_NOTIMPL; }
    HRESULT Write(LPCOLESTR, VARIANT*) override { return E_NOTIMPL; }
    // The moniker is its own property bag, so the caller can read the properties from the same
    // object.
    HRESULT BindToStorage(IUnknown*, IMoniker*, REFIID id, void** out) override
    {
        return _InternalQueryInterface(id, out);
    }
    // Any property other than "CLSID" is answered with the name, so the fake does not check which
    // name property is requested. A null text gives E_FAIL, as for a property that does not exist.
    HRESULT Read(LPCOLESTR property, VARIANT* value, IErrorLog*) override
    {
        const wchar_t* text = std::wstring_view(property) == L"CLSID" ? clsid : name;
        if (!text)
            return E_FAIL;
        return CComVariant(text).Detach(value);
    }
    const wchar_t *clsid = nullptr, *name = nullptr;
};

CComPtr<CKMDirectShowFilterBlocker> MakeBlocker()
{
    CComPtr<CKMDirectShowFilterBlocker> blocker;
    EXPECT_EQ(CKMDirectShowFilterBlocker::CreateFilterBlocker(&blocker), S_OK);
    return blocker;
}
} // namespace

TEST(FilterBlocker, JudgesCandidatesByClassAndName)
{
    // The first class is blocked without having been added, and is recognised without braces too.
    // The third row matches by both class and name, and its message shows the class, so the class
    // is judged first. A match by name alone logs just the name, and the lowercase "intervideo"
    // passes because case counts. An unreadable class becomes the zero GUID and is let through; if
    // the class is missing, the name is logged as <null> although the moniker has one.
    const struct
    {
        const wchar_t *clsid, *name;
        HRESULT result;
        const wchar_t* message;
    } rows[] = {
        {L"{E1F1A0B8-BEEE-490D-BA7C-066C40B5E2B9}", L"One", E_FAIL,
         L"Filter blocked: {E1F1A0B8-BEEE-490D-BA7C-066C40B5E2B9}, One"},
        {L"E1F1A0B8-BEEE-490D-BA7C-066C40B5E2B9", nullptr, E_FAIL,
         L"Filter blocked: {E1F1A0B8-BEEE-490D-BA7C-066C40B5E2B9}, <null>"},
        {L"{0A0F3B52-6A3B-4C51-9D4E-0D6A6E1B7C03}", L"InterVideo Video Decoder", E_FAIL,
         L"Filter blocked: {0A0F3B52-6A3B-4C51-9D4E-0D6A6E1B7C03}, InterVideo Video Decoder"},
        {L"{11111111-6A3B-4C51-9D4E-0D6A6E1B7C03}", L"InterVideo Video Decoder", E_FAIL,
         L"Filter blocked: InterVideo Video Decoder"},
        {L"{11111111-6A3B-4C51-9D4E-0D6A6E1B7C03}", L"intervideo Video Decoder", S_OK,
         L"Filter selected: {11111111-6A3B-4C51-9D4E-0D6A6E1B7C03}, intervideo Video Decoder"},
        {L"no class", L"Two", S_OK, L"Filter selected: {00000000-0000-0000-0000-000000000000}, Two"},
        {nullptr, L"Three", S_OK, L"Filter selected: {00000000-0000-0000-0000-000000000000}, <null>"},
    };
    const RecordingLogger logger;
    const auto blocker = MakeBlocker();
    blocker->AddFilter(added);
    // Adding a class twice must be accepted and change no verdict.
    blocker->AddFilter(added);
    RecordingLogger::OnNewThread([&] {
        // A null moniker is let through. It must log no line starting with "Filter ", since the
        // expected list has entries for the rows only.
        EXPECT_EQ(blocker->SelectedFilter(nullptr), S_OK);
        for (const auto& row : rows)
        {
            const auto moniker = Make<FakeMoniker>();
            moniker->clsid = row.clsid;
            moniker->name = row.name;
            EXPECT_EQ(blocker->SelectedFilter(moniker), row.result) << Utf8FromWide(row.message);
        }
    });
    std::vector<std::wstring> expected;
    for (const auto& row : rows)
        expected.push_back(row.message);
    std::vector<std::wstring> messages;
    for (const LogLine& line : logger.service->lines)
        if (line.message.starts_with(L"Filter "))
            messages.push_back(line.message);
    EXPECT_EQ(messages, expected);
}

TEST(FilterBlocker, ConnectPassesOverBlockedFilters)
{
    // The source offers MP3 and the sink takes PCM, so the two pins can connect only with a
    // decoder between them.
    const CMediaType coded = TypeOf(MEDIATYPE_Audio, MEDIASUBTYPE_MP3), pcm = TypeOf(MEDIATYPE_Audio, MEDIASUBTYPE_PCM);
    const auto decoder = [&](FakeFilter& filter) { filter.Input(L"in", {coded}).Output(L"out", {pcm}); };
    const ClassRegistration registration(FakeClass(added, decoder, L"Decoder", 0x7FFFFFFF));

    // The round without blocking is the control: it shows that the graph can find and use the
    // registered decoder, so the failure in the other round comes from AddFilter.
    for (const bool blocks : {false, true})
    {
        TestGraph graph;
        FakeFilter& source = graph.Add(L"source").Output(L"out", {coded});
        FakeFilter& sink = graph.Add(L"sink").Input(L"in", {pcm});
        const auto blocker = MakeBlocker();
        if (blocks)
            blocker->AddFilter(added);
        EXPECT_EQ(blocker->AttachToGraph(graph.graph), S_OK);
        EXPECT_EQ(SUCCEEDED(graph.graph->Connect(source.GetPin(0), sink.GetPin(0))), !blocks);
    }
}

// Graph and blocker hold each other; neither may outlive the last user of the graph.
TEST(FilterBlocker, GoesWithItsGraph)
{
    CAtlModule* const module = _pAtlModule;
    ASSERT_NE(module, nullptr);
    // ATL objects made through CComObject lock the module while they live, so a leaked one leaves
    // this count raised.
    const LONG before = module->GetLockCount();
    {
        // The inner scope releases graphs, blockers and site pointers before the count is compared
        // again.
        TestGraph first, second;
        const auto blocker = MakeBlocker();
        EXPECT_EQ(blocker->AttachToGraph(nullptr), E_POINTER);
        EXPECT_EQ(blocker->AttachToGraph(first.graph), S_OK);
        EXPECT_EQ(blocker->AttachToGraph(first.graph), S_OK);
        // Attaching to another graph moves the blocker: the first graph must be left without a
        // site. Attaching again to the same graph, just above, is harmless.
        EXPECT_EQ(blocker->AttachToGraph(second.graph), S_OK);

        const CComQIPtr<IObjectWithSite> firstSite(first.graph), secondSite(second.graph);
        CComPtr<IUnknown> site;
        EXPECT_TRUE(FAILED(firstSite->GetSite(IID_PPV_ARGS(&site))));
        EXPECT_EQ(secondSite->GetSite(IID_PPV_ARGS(&site)), S_OK);
        // IsEqualObject compares COM identity, so it does not matter through which interface the
        // site was returned.
        EXPECT_TRUE(site.IsEqualObject(static_cast<IAMGraphBuilderCallback*>(blocker)));

        // A graph that got another site keeps it.
        const auto other = MakeBlocker();
        EXPECT_EQ(other->AttachToGraph(second.graph), S_OK);
        // The second graph now has the other blocker as its site, so this detach must not clear
        // it. Repeating the detach is allowed and also returns S_OK.
        EXPECT_EQ(blocker->DetachFromGraph(), S_OK);
        EXPECT_EQ(blocker->DetachFromGraph(), S_OK);
        EXPECT_EQ(secondSite->GetSite(IID_PPV_ARGS(&site)), S_OK);
        EXPECT_TRUE(site.IsEqualObject(static_cast<IAMGraphBuilderCallback*>(other)));
        // Proves that the count does react to live objects; otherwise the final comparison could
        // pass without showing anything.
        EXPECT_GT(module->GetLockCount(), before);
    }
    EXPECT_EQ(module->GetLockCount(), before);
}
