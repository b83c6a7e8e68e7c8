/*
 * Checks which filters are tried for a file or stream, in which order, and what is left in the
 * graph afterwards. The order is read from the log while the real filter classes are removed, so
 * that a search fails at each step and goes on as far as it can. Another test registers fake
 * classes in their place and follows one search to its success, from the source through two
 * splitters. The removals and registrations are objects that have to stay alive while the search
 * runs. The last test maps media type texts to the types given to byte streams.
 */
#include "Helper/DirectShowHelper.h"
#include "Helper/SourceFilters.h"
#include "Support/FakeFilters.h"
#include "Support/RecordingLogger.h"

#include <KavoFilters.h>

#include <algorithm>

using namespace DirectShowHelper;
using Names = std::vector<std::wstring>;

namespace
{
// None of the real filters is there, nor a test's own but for the given ones.
class NoFilters
{
public:
    // Classes named in the exception list are left alone, which lets a test register its own fakes
    // under them.
    explicit NoFilters(const std::vector<CLSID>& except = {})
    {
        for (const CLSID& clsid :
             {CLSID_KavoFileSource, CLSID_WMAsfReader, CLSID_KavoPhotoSource, CLSID_KavoMP4Splitter,
              CLSID_KavoMPEG2Splitter, CLSID_KavoOggSplitter, CLSID_KavoFLVSplitter, CLSID_KavoMKVSplitter,
              CLSID_KavoESParser, CLSID_AviSplitter, CLSID_WaveParser, CLSID_KavoDVSplitter,
              CLSID_KMPCCustomFilterFactory, CLSID_KMStreamAddressProvider})
            if (std::find(except.begin(), except.end(), clsid) == except.end())
                m_removals.push_back(std::make_unique<ClassRemoval>(clsid));
    }

private:
    // The removals last as long as they are held, so a test has to keep the object in a named
    // variable and not in a temporary.
    std::vector<std::unique_ptr<ClassRemoval>> m_removals;
};

// What a search tries, in order.
Names Tried(const wchar_t* kind, const std::function<void()>& search)
{
    // The logger has to be there before the search starts. The search runs on a new thread, and
    // its messages are read as soon as that call returns.
    const RecordingLogger logger;
    RecordingLogger::OnNewThread(search);
    const std::wstring start = L"Trying " + std::wstring(kind) + L" filter: ";
    Names names;
    // Keeps the order of the log and drops other messages: "Trying source filter: WM ASF Reader"
    // becomes "WM ASF Reader" when the kind is "source".
    for (const std::wstring& message : logger.Messages())
        if (message.starts_with(start))
            names.push_back(message.substr(start.size()));
    return names;
}

// Takes the place of the object behind both ways of opening, by path or by stream, and remembers
// what it was given, so a test can see which way was taken.
struct FakeSource : FakeObject<IFileSourceFilter, IKavoIStreamFileSource>
{
    HRESULT Load(LPCOLESTR newPath, const AM_MEDIA_TYPE* newType) override
    {
        path = newPath;
        // CLSID_FilterGraph is no media subtype and stands for a call without a type, which keeps
        // it apart from a type whose subtype is GUID_NULL.
        subtype = newType ? newType->subtype : CLSID_FilterGraph;
        return S_OK;
    }
    HRESULT OpenStream(IStream* newStream, const AM_MEDIA_TYPE*) override
    {
        stream = newStream;
        return S_OK;
    }
    HRESULT GetCurFile(LPOLESTR*, AM_MEDIA_TYPE*) override { return E_NOTIMPL; }
    std::wstring path;
    GUID subtype{};
    CComPtr<IStream> stream;
};

// Notes the calls in the order they come. Both methods report a failure, and the search in
// TheFirstThatWorksStaysWithItsSplitter still has to succeed.
struct Configuration : IFilterConfigurationCallback
{
    HRESULT ConfigureFilter(REFCLSID clsid, IBaseFilter*) override
    {
        calls.emplace_back("before", clsid);
        return E_FAIL; // nobody looks
    }
    HRESULT PostConfigureFilter(REFCLSID clsid, IBaseFilter*) override
    {
        calls.emplace_back("after", clsid);
        return E_FAIL;
    }
    std::vector<std::pair<std::string, CLSID>> calls;
};
} // namespace

TEST(SourceFilters, SourcesAreTriedInTheOrderForTheMediaType)
{
    // With the classes gone no source can be created, so the log shows the whole order instead of
    // ending at the first success.
    const NoFilters none;
    const Names file{L"Kavo File Source (Async.)"}, asf{L"WM ASF Reader"};
    // The same format can lead to different orders by the way it is written:
    // CONTAINER.JPEG{IMAGE.JPEG} puts the photo source between the other two, image/jpeg doesn't.
    // The address counts too: audio/x-ksla gets the seamless source for a local path but not for
    // one with http.
    const struct
    {
        const wchar_t *mediaType, *path; // null path: a stream
        Names tried;
    } rows[] = {
        {L"video/mp4; codecs=x", L"/none/a.mp4", {L"Kavo File Source (Async.)", L"WM ASF Reader"}},
        {nullptr, L"/none/a", {L"Kavo File Source (Async.)", L"WM ASF Reader"}},
        {L"CONTAINER.KSLA{AUDIO.PCM}",
         L"/none/a",
         {L"Kavo Seamless Audio Source", L"Kavo File Source (Async.)", L"WM ASF Reader"}},
        {L"audio/x-ksla", L"/none/a", {L"Kavo Seamless Audio Source"}}, // doesn't go on
        {L"audio/x-ksla", L"http://host/a", {L"Kavo File Source (Async.)", L"WM ASF Reader"}},
        {L"CONTAINER.JPEG{IMAGE.JPEG}",
         L"http://host/a",
         {L"Kavo File Source (Async.)", L"Kavo Photo Source", L"WM ASF Reader"}},
        {L"image/jpeg", L"/none/a", {L"Kavo File Source (Async.)", L"WM ASF Reader"}},
        {L"audio/l16", nullptr, {L"Kavo Multiple Audio Source", L"Kavo File Source (Async.)"}},
        {L"CONTAINER.WTV{VIDEO.MPEG2}", L"/none/a", {L"Stream Buffer Source Filter"}}, // doesn't go on
        {L"audio/x-ms-wma", nullptr, {L"Kavo File Source (Async.)"}},                  // no address for the stream
    };
    for (const auto& row : rows)
    {
        TestGraph graph;
        CComPtr<IStream> stream;
        if (!row.path)
        {
            EXPECT_EQ(CreateStreamOnHGlobal(nullptr, TRUE, &stream), S_OK);
        }
        const Names tried = Tried(L"source", [&] {
            CComPtr<IBaseFilter> source;
            EXPECT_EQ(AddSourceFilterToGraph(graph.graph, stream, row.path, row.mediaType, nullptr, &source), E_FAIL);
        });
        EXPECT_EQ(tried, row.tried) << "row " << &row - rows;
    }
    CComPtr<IBaseFilter> source;
    // With neither a stream nor a path there is nothing to try, so the result differs from the
    // E_FAIL of a search that found nothing.
    EXPECT_EQ(AddSourceFilterToGraph(TestGraph().graph, nullptr, nullptr, nullptr, nullptr, &source), E_POINTER);
}

TEST(SourceFilters, SplittersAreTriedInTheOrderForTheMediaType)
{
    const NoFilters none;
    // The common tail of the expected lists, in the order of the search. Changing the order in the
    // helper means changing it here.
    const Names rest{L"Kavo FLV Splitter", L"Kavo MKV Splitter",   L"Kavo SMV Splitter",
                     L"MPEG Splitter",     L"MPEG2 Demultiplexer", L"AVI Splitter",
                     L"Wave Parser",       L"Midi Parser",         L"Kavo ES Parser"};
    // Puts the names a media type prefers before the common tail and leaves out the one that was
    // moved to the front. For Matroska that makes 4 names and 8 of the 9 in the tail, 12 in all.
    const auto with = [&](Names first, const wchar_t* without = L"") {
        for (const std::wstring& name : rest)
            if (name != without)
                first.push_back(name);
        return first;
    };
    // Without a media type the search begins with MPEG2, Ogg and MP4. A known container is moved
    // ahead of these, whatever its case, and for AVI with MPEG-4 video the MP4 splitter comes even
    // before the AVI splitter.
    const struct
    {
        const wchar_t* mediaType;
        Names tried;
    } rows[] = {
        {L"", with({L"Kavo MPEG2 Splitter", L"Kavo Ogg Splitter", L"Kavo MP4 Splitter"})},
        {L"video/mp4", with({L"Kavo MP4 Splitter", L"Kavo MPEG2 Splitter", L"Kavo Ogg Splitter"})},
        {L"VIDEO/X-MATROSKA",
         with({L"Kavo MKV Splitter", L"Kavo MPEG2 Splitter", L"Kavo Ogg Splitter", L"Kavo MP4 Splitter"},
              L"Kavo MKV Splitter")},
        {L"CONTAINER.AVI{VIDEO.MPEG4}",
         with({L"Kavo MP4 Splitter", L"AVI Splitter", L"Kavo MPEG2 Splitter", L"Kavo Ogg Splitter"}, L"AVI Splitter")},
        {L"CONTAINER.AIFF{AUDIO.PCM}", {L"Kavo ES Parser"}}, // doesn't go on
        {L"CONTAINER.DV{VIDEO.DV}", with({L"Kavo ES Parser", L"Kavo ES Parser", L"Kavo MPEG2 Splitter",
                                          L"Kavo Ogg Splitter", L"Kavo MP4 Splitter"},
                                         L"Kavo ES Parser")},
    };
    for (const auto& row : rows)
    {
        TestGraph graph;
        // The splitters are looked for behind this pin, which offers a byte stream without saying
        // which kind.
        FakeFilter& source = graph.Add(L"source").Output(L"out", {TypeOf(MEDIATYPE_Stream)});
        const Names tried = Tried(L"splitter", [&] {
            CComPtr<IBaseFilter> splitter;
            EXPECT_EQ(AddSplitter(graph.graph, &source, row.mediaType, nullptr, &splitter), E_FAIL);
        });
        EXPECT_EQ(tried, row.tried) << "row " << &row - rows;
    }
}

TEST(SourceFilters, TheFirstThatWorksStaysWithItsSplitter)
{
    // These five are registered again below as fakes; the rest stay away, so nothing installed on
    // the machine can take part.
    const NoFilters noOthers({CLSID_KavoFileSource, CLSID_KavoMPEG2Splitter, CLSID_KavoMP4Splitter, CLSID_AviSplitter,
                              CLSID_KavoDVSplitter});
    // Made outside the fake class because the test looks at it after the search. The class refers
    // to this variable, so it has to be declared before the registration.
    const auto opened = Make<FakeSource>();
    const ClassRegistration registration({
        FakeClass(CLSID_KavoFileSource,
                  [&](FakeFilter& filter) {
                      filter.Output(L"out", {TypeOf(MEDIATYPE_Stream)});
                      filter.Answer<IFileSourceFilter>(opened.p).Answer<IKavoIStreamFileSource>(opened.p);
                  }),
        // Refuses the connection, then one that lacks the settings it is asked for.
        FakeClass(CLSID_KavoMPEG2Splitter, [](FakeFilter& filter) { filter.Input(L"in", {TypeOf(MEDIATYPE_Video)}); }),
        FakeClass(CLSID_KavoMP4Splitter, [](FakeFilter& filter) { filter.Input(L"in"); }),
        FakeClass(CLSID_AviSplitter,
                  [](FakeFilter& filter) { filter.Input(L"in").Output(L"dv", {TypeOf(MEDIATYPE_Interleaved)}); }),
        FakeClass(CLSID_KavoDVSplitter,
                  [](FakeFilter& filter) { filter.Input(L"in").Output(L"video", {TypeOf(MEDIATYPE_Video)}); }),
    });

    TestGraph graph;
    Configuration configuration;
    CComPtr<IBaseFilter> filter;
    ASSERT_EQ(AddSourceFilterToGraph(graph.graph, nullptr, L"/media/a b.avi", L"video/avi", &configuration, &filter),
              S_OK);
    // The filter handed back is the last one of the chain. The AVI splitter offers only
    // interleaved DV, so a DV splitter is put behind it, and that is the one the caller goes on
    // with.
    EXPECT_EQ(Text([&](BSTR* out) { return GetFilterName(filter, out); }), L"Kavo DV Splitter");
    // The MPEG2 and MP4 splitters were tried before and must not stay behind.
    EXPECT_EQ(graph.Names(), (Names{L"AVI Splitter", L"Kavo DV Splitter", L"Kavo File Source (Async.)"}));
    EXPECT_EQ(opened->path, L"/media/a b.avi");
    EXPECT_EQ(opened->subtype, MEDIASUBTYPE_Avi);
    // Each filter that stays is announced before and after, one filter at a time. The splitters
    // that were given up don't appear at all.
    EXPECT_EQ(configuration.calls, (std::vector<std::pair<std::string, CLSID>>{
                                       {"before", CLSID_KavoFileSource},
                                       {"after", CLSID_KavoFileSource},
                                       {"before", CLSID_AviSplitter},
                                       {"after", CLSID_AviSplitter},
                                       {"before", CLSID_KavoDVSplitter},
                                       {"after", CLSID_KavoDVSplitter},
                                   }));

    // A stream is preferred to its path, and starts at 0.
    ClearGraph(graph.graph);
    CComPtr<IStream> stream;
    EXPECT_EQ(CreateStreamOnHGlobal(nullptr, TRUE, &stream), S_OK);
    // Leaves the stream at position 3, so the 0 found below shows that it was set back.
    EXPECT_EQ(stream->Write("abc", 3, nullptr), S_OK);
    // Cleared so that a path found afterwards could only come from a new call of Load.
    opened->path.clear();
    ASSERT_EQ(AddSourceFilterToGraph(graph.graph, stream, L"/media/a.xyz", L"image/xyz", nullptr, &filter), S_OK);
    EXPECT_EQ(opened->path, L"");
    EXPECT_EQ(opened->stream.p, stream.p);
    // Starts at 1 so that the 0 has to come from Seek, which moves by nothing and just reports
    // where the stream stands.
    ULARGE_INTEGER position{1};
    EXPECT_EQ(stream->Seek({0}, STREAM_SEEK_CUR, &position), S_OK);
    EXPECT_EQ(position.QuadPart, 0u);
}

TEST(SourceFilters, MediaTypesOfByteStreams)
{
    // What follows a semicolon is ignored, and for the CONTAINER form the container decides, so
    // Vorbis in Ogg gives Ogg. The Windows Media type succeeds without a subtype, but only in
    // small letters. An empty text is a wrong argument, an unknown one a plain failure.
    const struct
    {
        const wchar_t* mediaType;
        HRESULT result;
        GUID subtype;
    } rows[] = {
        {L"audio/wav", S_OK, MEDIASUBTYPE_WAVE},
        {L"video/mp2t;x=y", S_OK, MEDIASUBTYPE_MPEG2_TRANSPORT},
        {L"CONTAINER.OGG{AUDIO.VORBIS}", S_OK, MEDIASUBTYPE_Ogg},
        {L"video/x-ms-wmv", S_OK, GUID_NULL},
        {L"VIDEO/X-MS-WMV", E_FAIL, GUID_NULL},
        {L"image/jpeg", E_FAIL, GUID_NULL},
        {L"", E_INVALIDARG, GUID_NULL},
    };
    for (const auto& row : rows)
    {
        AM_MEDIA_TYPE* type = nullptr;
        EXPECT_EQ(GetAMMediaTypeFromMediaType(row.mediaType, &type), row.result);
        // A type is handed out on success alone, and then the caller has to free it.
        EXPECT_EQ(type != nullptr, row.result == S_OK);
        if (type)
        {
            EXPECT_TRUE(type->majortype == MEDIATYPE_Stream && type->subtype == row.subtype);
        }
        DeleteMediaType(type);
    }
    // The comparison ignores case but knows no synonyms, and a null text equals an empty one.
    EXPECT_TRUE(MediaTypeMatches(L"audio/mpeg", L"AUDIO/MPEG"));
    EXPECT_FALSE(MediaTypeMatches(L"audio/mp3", L"audio/mpeg"));
    EXPECT_TRUE(MediaTypeMatches(nullptr, L""));
}
