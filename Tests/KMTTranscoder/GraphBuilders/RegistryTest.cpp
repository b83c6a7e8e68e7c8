// The registry: its lifetime, whom it chooses, and how the end of a graph is bound to its target.
#include "KMTTranscoder/GraphBuilders/KMTTranscoderDirectShowGraphFactoryRegistry.h"
#include "KMTTranscoder/Helper/KMTObjectInfo.h"
#include "Support/EncoderJob.h"
#include "Support/FakeFilters.h"
#include "Support/RecordingLogger.h"
#include "Support/TempFolder.h"

#include <KMTRealtime.h>
#include <wmsdk.h>

namespace
{
using Registry = CKMTTranscoderDirectShowGraphFactoryRegistry;

// Describes a source by format alone, PCM sound in a wave container, with no path and no stream,
// so the registry can be asked about it without a file on disk. The check is an EXPECT because
// gtest's ASSERT macros need a function that returns void.
CComPtr<IKMRTTObjectInfo> Source()
{
    CComPtr<IKMRTTObjectInfo> info;
    EXPECT_EQ(CreateObjectInfoFromSource(nullptr, nullptr, nullptr, L"CONTAINER.WAVE{AUDIO.PCM}", 0, &info), S_OK);
    return info;
}

// A profile that answers for its type and its cloning and refuses the rest with E_NOTIMPL. A test
// sets the fields directly before it hands the profile over.
struct TypedProfile : FakeObject<IKMTranscoderProfile>
{
    HRESULT GetXml(BSTR*, BSTR*) override { return E_NOTIMPL; }
    HRESULT GetExtensionCount(LONG*) override { return E_NOTIMPL; }
    HRESULT GetExtensionKey(LONG, BSTR*) override { return E_NOTIMPL; }
    HRESULT GetExtension(BSTR, VARIANT*) override { return E_NOTIMPL; }
    HRESULT GetType(BSTR* out) override { return CComBSTR(type).CopyTo(out); }
    // The clone starts with an empty type, not with that of the original. It is remembered in
    // copy, so a test can tell by its address whether a profile it receives is the clone.
    HRESULT CloneProfile(IKMTranscoderProfile** out) override
    {
        // The exception leaves a COM method here, as an allocation that fails in the middle of a
        // job would. The caller has to turn it into an HRESULT.
        if (isOutOfMemory)
            throw std::bad_alloc();
        // The temporary smart pointer lives until the end of the statement, by which time copy has
        // its own reference.
        copy = Make<TypedProfile>().p;
        return copy.CopyTo(out);
    }
    // Just the pointer is stored, so the text must outlive the profile. The tests assign literals
    // and the profile type constants.
    const wchar_t* type = L"";
    bool isOutOfMemory = false;
    CComPtr<IKMTranscoderProfile> copy;
};

// Sinks of all kinds.
struct Target : FakeObject<ICustomKavoDigitalFileWriterSink, ICustomFileWriterSink, IFileSinkFilter>
{
    HRESULT CreateSequentialReader(IKMPCSequentialReader**) override { return Answer("reader"); }
    HRESULT SetSinkStream(IStream*) override { return Answer("stream"); }
    HRESULT SetFileName(LPCOLESTR name, const AM_MEDIA_TYPE* type) override
    {
        EXPECT_FALSE(type);
        return Answer(Utf8FromWide(name));
    }
    HRESULT GetCurFile(LPOLESTR*, AM_MEDIA_TYPE*) override { return E_NOTIMPL; }
    // The words pile up in call order with a blank behind each, so two calls give for example
    // "stream reader ". One log serves the three interfaces, and the order between them can be
    // checked too.
    HRESULT Answer(const std::string& text)
    {
        log += text + " ";
        return S_FALSE; // goes through to the caller
    }
    std::string log;
};

// An ASF writer reduced to its list of sinks. One object serves as configuration, as service
// provider and as advanced writer, so a sink added through the service shows up in the list that
// the test reads.
struct AsfWriter : FakeObject<IConfigAsfWriter, IServiceProvider, IWMWriterAdvanced2>
{
    HRESULT ConfigureFilterUsingProfile(IWMProfile*) override { return E_NOTIMPL; }
    HRESULT GetCurrentProfile(IWMProfile**) override { return E_NOTIMPL; }
    HRESULT SetIndexMode(BOOL) override { return E_NOTIMPL; }
    HRESULT GetIndexMode(BOOL*) override { return E_NOTIMPL; }
    HRESULT QueryService(REFGUID service, REFIID id, void** out) override
    {
        // The service is found when service and interface have the same GUID; other pairs give
        // E_NOINTERFACE.
        return service == id ? _InternalQueryInterface(id, out) : E_NOINTERFACE;
    }
    HRESULT GetSinkCount(DWORD* count) override
    {
        *count = static_cast<DWORD>(sinks.size());
        return S_OK;
    }
    // An index past the end throws out of at() instead of returning an error, so callers have to
    // stay below GetSinkCount.
    HRESULT GetSink(DWORD index, IWMWriterSink** out) override { return sinks.at(index).CopyTo(out); }
    HRESULT AddSink(IWMWriterSink* sink) override
    {
        // The list holds a reference, which keeps the sink usable after the code that created it
        // has let go.
        sinks.push_back(sink);
        return S_OK;
    }
    // Succeeds if exactly one entry was the sink. One that isn't in the list, or is there twice,
    // gives E_FAIL.
    HRESULT RemoveSink(IWMWriterSink* sink) override { return std::erase(sinks, sink) == 1 ? S_OK : E_FAIL; }
    HRESULT SetLiveSource(BOOL) override { return E_NOTIMPL; }
    HRESULT SetInputSetting(DWORD, LPCWSTR, WMT_ATTR_DATATYPE, const BYTE*, WORD) override { return E_NOTIMPL; }

    std::vector<CComPtr<IWMWriterSink>> sinks;
};

// Sends text to the sink the way a writer does: the sink allocates the buffer, the text is copied
// in and the used length is set. OnHeader and OnDataUnit have the same signature, so a member
// pointer chooses between them. The text must fit into the 100 bytes asked for.
void Write(IWMWriterSink* sink, HRESULT (IWMWriterSink::*write)(INSSBuffer*), std::string_view text)
{
    CComPtr<INSSBuffer> buffer;
    BYTE* data = nullptr;
    ASSERT_EQ(sink->AllocateDataUnit(100, &buffer), S_OK);
    ASSERT_EQ(buffer->GetBuffer(&data), S_OK);
    std::copy(text.begin(), text.end(), data);
    ASSERT_EQ(buffer->SetLength(static_cast<DWORD>(text.size())), S_OK);
    EXPECT_EQ((sink->*write)(buffer), S_OK);
}
} // namespace

TEST(GraphFactoryRegistry, LivesAsLongAsSomebodyHoldsIt)
{
    Registry *first = nullptr, *second = nullptr;
    EXPECT_EQ(Registry::GetTranscoderDirectShowGraphFactoryRegistry(nullptr), E_POINTER);
    ASSERT_EQ(Registry::GetTranscoderDirectShowGraphFactoryRegistry(&first), S_OK);
    ASSERT_EQ(Registry::GetTranscoderDirectShowGraphFactoryRegistry(&second), S_OK);
    EXPECT_EQ(first, second);
    // Two successful calls took two references, so one is left here. The call with the null
    // pointer before them took none, or this would be 2.
    EXPECT_EQ(Registry::ReleaseTranscoderDirectShowGraphFactoryRegistry(), 1u);
    EXPECT_EQ(Registry::ReleaseTranscoderDirectShowGraphFactoryRegistry(), 0u);
}

TEST(GraphFactoryRegistry, SaysWhatIsWrongWithAnEncoderPart)
{
    const RecordingLogger logger;
    RecordingLogger::OnNewThread([] {
        const CGraphFactoryRegistryHolder registry;
        const TestGraph graph;
        const auto source = Source();
        PinList none;
        CComPtr<IBaseFilter> sink;
        const auto append = [&](IKMRTTObjectInfo* info, IGraphBuilder* builder, CProfileWrapper profile,
                                IBaseFilter** out) {
            return registry->AppendEncoderGraph(nullptr, info, profile, builder, none, none, none, out);
        };
        const CProfileWrapper disc = Generic({}, KMT_PROFILETYPE_DVD_RECOMPILATION); // no file format
        // With everything missing, the object info is what gets reported. The next two calls
        // supply one more argument at a time to reach the following checks.
        EXPECT_EQ(append(nullptr, nullptr, disc, nullptr), E_POINTER);
        EXPECT_EQ(append(source, nullptr, disc, &sink), E_POINTER);
        EXPECT_EQ(append(source, graph.graph, disc, nullptr), E_POINTER);
        // An empty profile has no type to search by. Any failure code will do here; the log has to
        // name bstrProfileType.
        EXPECT_LT(append(source, graph.graph, {}, &sink), 0);
        EXPECT_EQ(append(source, graph.graph, disc, &sink), E_FAIL);
        EXPECT_FALSE(sink);
        // For AAC a factory is found, and it is the factory that refuses. Its own code comes
        // through, unlike the E_FAIL of a search that found nobody.
        EXPECT_EQ(append(source, graph.graph, Generic({}, KMT_PROFILETYPE_AUDIO_AAC), &sink), E_INVALIDARG);
    });
    std::vector<std::wstring> messages;
    // Messages that begin with the name of their function are dropped. What remains is one line
    // for each of the first four calls and two for each of the last two, 8 in all.
    for (const LogLine& line : logger.service->lines)
        if (line.function.ends_with(L"::AppendEncoderGraph") && !line.message.starts_with(line.function))
            messages.push_back(line.message);
    // Has to be an ASSERT, as the lines below index the vector and would read past the end of a
    // shorter one.
    ASSERT_EQ(messages.size(), 8u);
    EXPECT_EQ(messages[0], L"ERROR: pointer pObjectInfo is null");
    EXPECT_EQ(messages[1], L"ERROR: pointer pGraph is null");
    EXPECT_EQ(messages[2], L"ERROR: retval pointer ppFileSinkFilter is null");
    EXPECT_NE(messages[3].find(L"bstrProfileType"), std::wstring::npos);
    EXPECT_EQ(messages[4], L"No suitable encoder graph factory found for the profile");
    EXPECT_NE(messages[5].find(KMT_PROFILETYPE_DVD_RECOMPILATION), std::wstring::npos); // the profile
    EXPECT_NE(messages[6].find(L"from call pFactory->CreateEncoderGraph(pOptions, pObjectInfo, bstrProfileType, "
                               L"profileWrapper, pGraph, videoPinList, audioPinList, subpicturePinList, "
                               L"ppFileSinkFilter)"),
              std::wstring::npos);
}

TEST(GraphFactoryRegistry, ItsSourcesTakeEveryProfileWithAType)
{
    const RecordingLogger logger;
    RecordingLogger::OnNewThread([] {
        const auto factory = GraphBuilders::CreateSourceGraphFactoryDefault();
        const auto source = Source();
        const auto profile = Make<TypedProfile>();
        EXPECT_EQ(factory->ValidateProfile(nullptr, source, L"any", profile), S_OK);
        EXPECT_EQ(factory->ValidateProfile(nullptr, source, L"", profile), E_INVALIDARG);
        EXPECT_EQ(factory->ValidateProfile(nullptr, source, L"any", nullptr), E_POINTER);
        EXPECT_FALSE(factory->CanValidateProfile(nullptr, nullptr, L"any", nullptr));
    });
    std::wstring lines;
    for (const LogLine& line : logger.service->lines)
        lines += line.function + L" " + line.message + L"\n";
    // Two lines for four calls: the null pointers are logged, while the valid profile and the
    // empty type leave no trace, although the latter fails with E_INVALIDARG.
    EXPECT_EQ(lines, L"CKMTSourceGraphFactoryDefault::ValidateProfile ERROR: pointer pProfile is null\n"
                     L"CKMTSourceGraphFactoryDefault::CanValidateProfile ERROR: pointer pObjectInfo is null\n");
}

TEST(GraphFactoryRegistry, TellsWhatItCanDo)
{
    const CGraphFactoryRegistryHolder registry;
    const auto source = Source();
    CComPtr<IKMRTTObjectInfo> dvd;
    ASSERT_EQ(CreateObjectInfoFromSource(nullptr, nullptr, nullptr, L"", SourceFlagDvd, &dvd), S_OK);
    CProfileWrapper mp4 = Generic(), disc = Generic({}, KMT_PROFILETYPE_DVD_RECOMPILATION), none;
    EXPECT_TRUE(registry->IsEncodingSupported(nullptr, source, mp4));
    EXPECT_FALSE(registry->IsEncodingSupported(nullptr, source, disc));
    EXPECT_FALSE(registry->IsEncodingSupported(nullptr, nullptr, mp4));
    EXPECT_FALSE(registry->IsEncodingSupported(nullptr, source, none));
    EXPECT_TRUE(registry->IsSourceSupported(nullptr, source, mp4));
    // The same profile is accepted with the wave source above, so it is the DVD source that makes
    // the difference.
    EXPECT_FALSE(registry->IsSourceSupported(nullptr, dvd, mp4));
    EXPECT_FALSE(registry->IsSourceSupported(nullptr, source, none));
}

TEST(GraphFactoryRegistry, ValidatesACopyOfTheProfile)
{
    const CGraphFactoryRegistryHolder registry;
    const auto source = Source();
    const auto profile = Make<TypedProfile>();
    CComPtr<IKMTranscoderProfile> valid;
    profile->type = KMT_PROFILETYPE_AUDIO_MP3HD;
    EXPECT_EQ(registry->CreateValidProfileFromProfile(nullptr, source, profile, &valid), S_OK);
    // What comes out is the clone, so validation has no need to change the profile that the client
    // holds.
    EXPECT_TRUE(valid && valid == profile->copy);
    EXPECT_EQ(registry->CreateValidProfileFromProfile(nullptr, source, profile, nullptr), E_POINTER);
    EXPECT_EQ(registry->CreateValidProfileFromProfile(nullptr, source, nullptr, &valid), E_POINTER);
    // Emptied so that the loop can see whether a refused profile still hands something out.
    valid = nullptr;
    for (const auto& [type, hr] : {std::pair(KMT_PROFILETYPE_AUDIO_AAC, E_POINTER), // can't be checked without options
                                   std::pair(KMT_PROFILETYPE_DVD_RECOMPILATION, E_FAIL), std::pair(L"", E_INVALIDARG)})
    {
        profile->type = type;
        EXPECT_EQ(registry->CreateValidProfileFromProfile(nullptr, source, profile, &valid), hr);
        EXPECT_FALSE(valid);
    }
}

TEST(GraphFactoryRegistry, IsFreeForOthersAfterAJobRanOutOfMemory)
{
    const CGraphFactoryRegistryHolder registry;
    const auto source = Source();
    const auto profile = Make<TypedProfile>();
    CComPtr<IKMTranscoderProfile> valid;
    // This type gets as far as the cloning without any options, and the cloning is where the
    // exception waits.
    profile->type = KMT_PROFILETYPE_AUDIO_MP3HD;
    profile->isOutOfMemory = true;
    EXPECT_EQ(registry->CreateValidProfileFromProfile(nullptr, source, profile, &valid), E_OUTOFMEMORY);
    // A lock left behind by the failed call might go unnoticed on this thread, since a Windows
    // critical section lets its owner in again. Another thread would wait for it, and join would
    // not return.
    std::thread([&] {
        CProfileWrapper mp4 = Generic();
        EXPECT_TRUE(registry->IsEncodingSupported(nullptr, source, mp4));
    }).join();
}

TEST(GraphFactoryRegistry, BindsSinksByTheirInterfaces)
{
    const CGraphFactoryRegistryHolder registry;
    const auto target = Make<Target>();
    const struct
    {
        bool isWriter, isStreamSink, isFileSink;
        HRESULT stream, uri, reader;
        // The first row offers all interfaces and the others at most one, which shows that each
        // call depends on its own: the reader on the writer, the stream on the stream sink, the
        // name on the file sink. S_FALSE is the target's own answer passed on, E_FAIL means that
        // no fitting interface was there.
        const char* log;
    } rows[] = {
        {true, true, true, S_FALSE, S_FALSE, S_FALSE, "stream file:///a.mp4 reader "},
        {false, true, false, S_FALSE, E_FAIL, E_FAIL, "stream "},
        {false, false, true, E_FAIL, S_FALSE, E_FAIL, "file:///a.mp4 "},
        {false, false, false, E_FAIL, E_FAIL, E_FAIL, ""},
    };
    for (const auto& row : rows)
    {
        // The raw pointer is for setting up the answers; the smart pointer below keeps the filter
        // alive for one row.
        auto* const filter = new FakeFilter;
        const CComPtr<IBaseFilter> sink(filter);
        if (row.isWriter)
            filter->Answer<ICustomKavoDigitalFileWriterSink>(target);
        if (row.isStreamSink)
            filter->Answer<ICustomFileWriterSink>(target);
        if (row.isFileSink)
            filter->Answer<IFileSinkFilter>(target);
        CComPtr<IKMPCSequentialReader> reader;
        EXPECT_EQ(registry->SetOutputStream(sink, nullptr), row.stream);
        EXPECT_EQ(registry->SetOutputUri(sink, CComBSTR(L"file:///a.mp4")), row.uri);
        EXPECT_EQ(registry->GetSequentialReader(sink, &reader), row.reader);
        // The target is shared by all rows, so its log is emptied while it is compared.
        EXPECT_EQ(std::exchange(target->log, {}), row.log);
    }
    CComPtr<IKMPCSequentialReader> reader;
    EXPECT_EQ(registry->SetOutputStream(nullptr, nullptr), E_POINTER);
    EXPECT_EQ(registry->SetOutputUri(nullptr, nullptr), E_POINTER);
    EXPECT_EQ(registry->GetSequentialReader(nullptr, &reader), E_POINTER);
}

TEST(GraphFactoryRegistry, GivesTheAsfWriterAFileSink)
{
    const CGraphFactoryRegistryHolder registry;
    const TempFolder folder;
    const auto writer = Make<AsfWriter>();
    const auto target = Make<Target>();
    auto* const filter = new FakeFilter;
    const CComPtr<IBaseFilter> sink(filter);
    // The filter could also take the name through its file sink interface. That target answers
    // S_FALSE and logs, so S_OK below shows that the ASF way was chosen.
    filter->Answer<IConfigAsfWriter>(writer).Answer<IServiceProvider>(writer).Answer<IFileSinkFilter>(target);

    EXPECT_EQ(registry->SetOutputUri(sink, CComBSTR(folder / L"first.wmv")), S_OK);
    // The second name replaces the first: one sink is left, not two. The slash binds before the
    // plus, so the prefix goes in front of the finished path, and the blank in the name stays
    // unescaped.
    EXPECT_EQ(registry->SetOutputUri(sink, CComBSTR(L"file://" + folder / L"a b.wmv")), S_OK);
    ASSERT_EQ(writer->sinks.size(), 1u);
    Write(writer->sinks[0], &IWMWriterSink::OnHeader, "header");
    Write(writer->sinks[0], &IWMWriterSink::OnDataUnit, "one");
    // An ASF header is written again at the end, when its final values are known. The sink has to
    // go back to the beginning for it and then continue behind the data. Without the return the
    // file would be "headeroneHEADERtwo", without the way forward "HEADERtwo".
    Write(writer->sinks[0], &IWMWriterSink::OnHeader, "HEADER");
    Write(writer->sinks[0], &IWMWriterSink::OnDataUnit, "two");
    EXPECT_EQ(writer->sinks[0]->OnEndWriting(), S_OK);
    // The writer still holds the sink here, so the bytes have to be readable after OnEndWriting
    // and can't wait for the sink's destruction.
    EXPECT_EQ(ReadBytes(folder / L"a b.wmv"), "HEADERonetwo");

    // What is no local file is left to the filter itself.
    EXPECT_EQ(registry->SetOutputUri(sink, CComBSTR(L"http://localhost/a.wmv")), S_FALSE);
    EXPECT_EQ(target->log, "http://localhost/a.wmv ");
}
