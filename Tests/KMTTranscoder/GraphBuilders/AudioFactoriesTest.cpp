// The chains of the audio formats: which filters stand behind the decoded sound, and what they are told.
#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"
#include "KMTTranscoder/Helper/KMTObjectInfo.h"
#include "Support/EncoderJob.h"
#include "Support/FakeFilters.h"
#include "Support/RecordingLogger.h"
#include "Support/TypedProfiles.h"

#include <KMTProfileProperties.h>

#include <sstream>

namespace
{
namespace Audio = KMTAudioProperty;
using GraphBuilders::BuildEncoderGraphMp3;

// Builds encoder chains for audio formats out of fake filters in a real filter graph, then
// compares two texts: the names of the connected filters and the settings that the encoder was
// told. The fixture registers fake classes under the encoders' class ids, and they hand out one
// shared Recorder, so calls to different filters end up in one log in the order they came. A test
// takes a fresh source pin, builds behind it, walks the connections from that pin and empties the
// log. NewPin has to come before a build, because it also makes the graph that the build works in.
const CMediaType Sound = TypeOf(MEDIATYPE_Audio, MEDIASUBTYPE_PCM);

// All encoders in one: what they are told, in its order.
struct Recorder
    : FakeObject<IKaAudioEnc, IKaAudioEnc2, IKaAudioEncMp3, IKaAudioEncVbr, IKaAudioEncFlac, IKaApeEnc, IKaMP3HDEnc>
{
    // A blank follows each value, the last one too, so expected logs end in a blank. Numbers go
    // through a stream: a quality of 1.0 reads "quality 1", not "quality 1.000000".
    template <class T> HRESULT Add(const char* name, T value)
    {
        log << name << " " << value << " ";
        return S_OK;
    }
    HRESULT SetEncodingFormat(KaAudioEncFormat format) override { return Add("format", format); }
    HRESULT SetBitrate(LONG bitrate) override { return Add("bitrate", bitrate); }
    HRESULT SetBitrateMode(KoEncBitrateMode mode) override { return Add("mode", mode); }
    HRESULT SetQuality(FLOAT quality) override { return Add("quality", quality); }
    HRESULT SetPass(LONG pass) override { return Add("pass", pass); }
    // Fails without a trace in the log, so a call to it shows neither in the expected texts nor as
    // a recorded setting.
    HRESULT SetPassFile(const WCHAR*) override { return E_NOTIMPL; }
    HRESULT SetPlain(LONG plain) override { return Add("plain", plain); }
    HRESULT SetVbrQuality(FLOAT quality) override { return Add("vbr", quality); }
    HRESULT GetHeader(BYTE*, ULONG*) override { return E_NOTIMPL; }
    HRESULT SetLevel(LONG level) override { return Add("level", level); }
    // Logs under the same word as the overload with the enum. A log line "mode 0" therefore
    // doesn't tell which of the two interfaces was used.
    HRESULT SetBitrateMode(LONG mode) override { return Add("mode", mode); }
    HRESULT SetQualityLevel(LONG level) override { return Add("quality level", level); }
    HRESULT SetDuration(LONG, LONG, LONGLONG, LONG) override { return E_NOTIMPL; }

    // Moves the stream out and leaves a fresh one, so the next check sees just the calls made
    // since. A test that skips this would find the settings of the previous build in front of its
    // own.
    std::string Take() { return std::exchange(log, {}).str(); }
    std::ostringstream log;
};

// Makes plain filters in place of the packagers and the file writer.
struct FilterFactory : FakeObject<IKMPCCustomFilterFactory>
{
    // The holder has its own reference while the filter gets its pins, and drops it on return.
    // What stays is the reference that QueryInterface gave to the caller.
    static HRESULT MakeFilter(IUnknown** out)
    {
        auto* const filter = new FakeFilter;
        const CComPtr<IBaseFilter> holder(filter);
        // The file writer gets an output too, though nothing is connected to it. Chain stops there
        // because ConnectedTo doesn't return S_OK.
        filter->Input(L"In").Output(L"Out", {Sound});
        return holder.QueryInterface(out);
    }
    HRESULT CreateCustomFileWriterFilter(IUnknown** out) override { return MakeFilter(out); }
    HRESULT CreateMediaDetectFilter(IUnknown**) override { return E_NOTIMPL; }
    HRESULT CreateAdtsPackager(IUnknown** out) override { return MakeFilter(out); }
    HRESULT CreateWavePackager(IUnknown** out) override { return MakeFilter(out); }
    HRESULT CreateMultipleAudioSource(IUnknown**) override { return E_NOTIMPL; }
    HRESULT CreateTvStreamSource(IUnknown**) override { return E_NOTIMPL; }
    HRESULT CreateTvDemultiplexer(IUnknown**) override { return E_NOTIMPL; }
    HRESULT CreateAiffPackager(IUnknown** out) override { return MakeFilter(out); }
};

// Fixture with the fake classes, a graph and the factories under test. The graph is replaced by
// NewPin, while the recorder stays the same for the whole test and has to be emptied between
// comparisons.
class AudioFactories : public testing::Test
{
protected:
    // The filter made for the class answers for the interfaces of all encoders, whatever the class
    // id. A chain thus can't fail for want of an interface, and the log shows which settings were
    // made. The lambda keeps the fixture's address, so the registration must not outlive the
    // fixture.
    ClassEntry Filter(REFCLSID clsid) const
    {
        return FakeClass(clsid, [this](FakeFilter& filter) {
            filter.Answer<IKaAudioEnc>(recorder)
                .Answer<IKaAudioEnc2>(recorder)
                .Answer<IKaAudioEncMp3>(recorder)
                .Answer<IKaAudioEncVbr>(recorder)
                .Answer<IKaAudioEncFlac>(recorder)
                .Answer<IKaApeEnc>(recorder)
                .Answer<IKaMP3HDEnc>(recorder);
            filter.Input(L"In").Output(L"Out", {Sound});
        });
    }
    static ClassEntry Factory()
    {
        const auto create = [](IUnknown*, REFIID id, void** out) {
            return Make<FilterFactory>()->QueryInterface(id, out);
        };
        return {CLSID_KMPCCustomFilterFactory, create, L"Filters"};
    }
    static CComPtr<IKMRTTObjectInfo> Source()
    {
        CComPtr<IKMRTTObjectInfo> info;
        // Neither path nor metadata is given; the type text is the one description of the source.
        EXPECT_EQ(CreateObjectInfoFromSource(nullptr, nullptr, nullptr, L"CONTAINER.WAVE{AUDIO.PCM}", 0, &info), S_OK);
        return info;
    }
    IKMTEncoderGraphFactory* GetFactory(const wchar_t* type) const { return factories.at(type).get(); }
    // Of a source in a new graph.
    CComPtr<IPin> NewPin()
    {
        // The old graph is let go first. Pins from earlier calls belong to that graph, so they
        // don't fit a build that follows this call.
        graph.graph = nullptr;
        EXPECT_EQ(graph.graph.CoCreateInstance(CLSID_FilterGraph), S_OK);
        FakeFilter& source = graph.Add(L"Source");
        source.Output(L"Out", {Sound});
        return source.GetPin(0);
    }
    // The pin goes into the audio list, and the other two lists stay empty. A null sink here
    // doesn't reach the factory, which would answer it with E_POINTER; a local pointer takes the
    // filter instead and releases it on return.
    HRESULT Build(IKMTEncoderGraphFactory& factory, const wchar_t* type, CProfileWrapper& profile, IPin* pin,
                  IBaseFilter** sink = nullptr)
    {
        PinList none, audio{pin};
        CComPtr<IBaseFilter> made;
        return factory.CreateEncoderGraph({nullptr, Source(), type, profile, graph.graph}, {none, audio, none},
                                          sink ? sink : &made);
    }
    // The filters behind a pin.
    static std::string Chain(CComPtr<IPin> pin)
    {
        // Goes from an output pin to the input it is connected to, adds that input's filter and
        // carries on from the filter's first output. A pin connected to nothing gives an empty
        // text; an encoder with a file writer behind it gives "/Kavo Audio Encoder/Custom File
        // Writer".
        std::string names;
        for (CComPtr<IPin> peer; pin && pin->ConnectedTo(&peer) == S_OK; peer = nullptr)
        {
            CComPtr<IBaseFilter> filter;
            CComBSTR name;
            EXPECT_EQ(DirectShowHelper::GetFilter(peer, &filter), S_OK);
            EXPECT_EQ(DirectShowHelper::GetFilterName(filter, &name), S_OK);
            names += "/" + Utf8FromWide(name.Text());
            // Emptied before the next output is asked for. The result of GetPinByNumber isn't
            // looked at, since a filter without an output leaves the pin null, and that ends the
            // loop.
            pin = nullptr;
            DirectShowHelper::GetPinByNumber(filter, PINDIR_OUTPUT, 0, &pin);
        }
        return names;
    }
    // Stands before the registrations that hand it out. Members are destroyed in reverse order, so
    // it is still there while those go.
    const CComPtr<CComObject<Recorder>> recorder = Make<Recorder>();
    const ClassRegistration classes{std::vector<ClassEntry>{
        Filter(CLSID_KaAudioEnc), Filter(CLSID_KaApeEnc), Filter(CLSID_KaMP3HDEnc), Filter(CLSID_KaAudioQueue),
        Filter(KavoDigital::CLSID_KavoDigital_MP4Muxer), Factory()}};
    // Declared after the class registrations, so the graph with its filters is destroyed before
    // they end.
    TestGraph graph;
    const GraphBuilders::EncoderGraphFactories factories = GraphBuilders::CreateEncoderGraphFactoriesAudio();
};
} // namespace

TEST_F(AudioFactories, BuildTheChainThatTheProfileAsksFor)
{
    constexpr wchar_t variable[] = L"BitrateMode.Variable", constant[] = L"BitrateMode.Constant";
    // A property that a row leaves out shows up in the log with its default. The second AAC row
    // names just the encoding, yet expects mode 2, bitrate 128000 and quality 1. The pairs of
    // neighbouring values mark the steps of a scale: a FLAC compression of 0.2 is still level 0,
    // and 0.21 is level 1.
    const struct
    {
        const wchar_t* type;
        Settings settings;
        // The chain runs from the first filter behind the source pin to the last, with a slash
        // before each name. The log has the order of the calls, so a factory that makes the same
        // settings in another order fails the row.
        const char *chain, *log;
    } rows[] = {
        {KMT_PROFILETYPE_AUDIO_AAC,
         {{Audio::BitrateMode, constant}, {Audio::Bitrate, L"96000"}, {Audio::Quality, L"0.5"}},
         "/Kavo Audio Queue/Kavo Audio Encoder/Kavo Digital MP4 Muxer/Custom File Writer",
         "format 2 mode 0 bitrate 96000 quality 0.5 pass 0 "},
        {KMT_PROFILETYPE_AUDIO_AAC,
         {{Audio::Encoding, L"Encoding.Audio.Aac.HighEfficiency"}},
         "/Kavo Audio Queue/Kavo Audio Encoder/Kavo Digital MP4 Muxer/Custom File Writer",
         "format 1 mode 2 bitrate 128000 quality 1 pass 0 "},
        {KMT_PROFILETYPE_AUDIO_AC3, {}, "/Kavo Audio Encoder/Custom File Writer", "format 4 "},
        {KMT_PROFILETYPE_AUDIO_AIFF, {}, "/Kavo Audio Encoder/Kavo AIFF Packager/Custom File Writer", "format 10 "},
        {KMT_PROFILETYPE_AUDIO_FLAC,
         {{Audio::CompressionLevel, L"0.2"}},
         "/Kavo Audio Encoder/Custom File Writer",
         "level 0 format 14 "},
        {KMT_PROFILETYPE_AUDIO_FLAC,
         {{Audio::CompressionLevel, L"0.21"}},
         "/Kavo Audio Encoder/Custom File Writer",
         "level 1 format 14 "},
        {KMT_PROFILETYPE_AUDIO_APE,
         {{Audio::CompressionLevel, L"1"}},
         "/Kavo APE Encoder/Custom File Writer",
         "level 4 "},
        {KMT_PROFILETYPE_AUDIO_MP3,
         {{Audio::BitrateMode, constant}, {Audio::Bitrate, L"192000"}, {Audio::Quality, L"0"}},
         "/Kavo Audio Queue/Kavo Audio Encoder/Custom File Writer",
         "format 8 bitrate 192000 mode 0 quality -1 plain 1 "},
        {KMT_PROFILETYPE_AUDIO_MP3,
         {{Audio::Encoding, L"Encoding.Audio.Mp3.Pro"}, {Audio::BitrateMode, variable}, {Audio::VbrQuality, L"0.25"}},
         "/Kavo Audio Queue/Kavo Audio Encoder/Custom File Writer",
         "format 9 bitrate 128000 mode 2 quality 1 plain 0 vbr 0.25 "},
        {KMT_PROFILETYPE_AUDIO_OGG_VORBIS,
         {{Audio::BitrateMode, variable}},
         "/Kavo Audio Encoder/Custom File Writer",
         "format 13 mode 2 bitrate 128000 quality 1 "},
        {KMT_PROFILETYPE_AUDIO_WAVE, {}, "/Kavo Wave Packager/Custom File Writer", ""},
        {KMT_PROFILETYPE_AUDIO_MP3HD,
         {{Audio::BitrateMode, constant}, {Audio::Bitrate, L"160000"}},
         "/Kavo Audio Queue/Kavo Audio Encoder",
         "mode 0 bitrate 160000 "},
        {KMT_PROFILETYPE_AUDIO_MP3HD,
         {{Audio::BitrateMode, variable}, {Audio::VbrQuality, L"0.3"}},
         "/Kavo Audio Queue/Kavo Audio Encoder",
         "mode 1 quality level 3 "},
    };
    for (const auto& row : rows)
    {
        // The index of the row, as several rows share a type and a failure would not say which one
        // it was.
        SCOPED_TRACE(&row - rows);
        const CComPtr<IPin> pin = NewPin();
        CProfileWrapper profile = Generic(row.settings, row.type);
        CComPtr<IBaseFilter> sink;
        EXPECT_EQ(Build(*GetFactory(row.type), row.type, profile, pin, &sink), S_OK);
        EXPECT_EQ(Chain(pin), row.chain);
        EXPECT_EQ(recorder->Take(), row.log);
        CComBSTR name;
        EXPECT_EQ(DirectShowHelper::GetFilterName(sink, &name), S_OK);
        // The sink has to be the last filter of the chain. For MP3HD that is the encoder itself,
        // as no file writer follows it.
        EXPECT_TRUE(std::string(row.chain).ends_with(Utf8FromWide(name.Text())));
        sink = nullptr;
    }
}

// The profiles of films are the ones that ask for them.
TEST_F(AudioFactories, EncodeAacInTwoPassesWithoutTheQueue)
{
    const CComPtr<IPin> pin = NewPin();
    // The properties come from the video and general groups, not from the audio ones. With pass 2
    // the encoder is expected to hear "pass 1", where the AAC rows of the table, without a second
    // pass, end in "pass 0".
    CProfileWrapper profile =
        Generic({{KMTVideoProperty::BitrateMode, KMTBitrateMode::Average}, {KMTGeneralProperty::EncodingPass, L"2"}});
    EXPECT_EQ(Build(*GetFactory(KMT_PROFILETYPE_AUDIO_AAC), KMT_PROFILETYPE_AUDIO_AAC, profile, pin), S_OK);
    EXPECT_EQ(Chain(pin), "/Kavo Audio Encoder/Kavo Digital MP4 Muxer/Custom File Writer");
    // Just the end is compared, since the rest comes from defaults. The blank in front keeps the
    // match to a whole entry.
    EXPECT_TRUE(recorder->Take().ends_with(" pass 1 "));
}

TEST_F(AudioFactories, DoWithoutTheQueueButNotWithoutTheEncoder)
{
    for (const wchar_t* const type :
         {KMT_PROFILETYPE_AUDIO_AAC, KMT_PROFILETYPE_AUDIO_MP3, KMT_PROFILETYPE_AUDIO_MP3HD})
    {
        const auto factory = GetFactory(type);
        CProfileWrapper profile = Generic({}, type);
        // Lives to the end of the loop body, so the second build below has to do without the queue
        // as well.
        const ClassRemoval queue(CLSID_KaAudioQueue);
        const CComPtr<IPin> pin = NewPin();
        EXPECT_EQ(Build(*factory, type, profile, pin), S_OK);
        // The first filter is the encoder, which shows that the queue was left out and not
        // replaced or added further back.
        EXPECT_TRUE(Chain(pin).starts_with("/Kavo Audio Encoder"));
        // Both encoders go, because the type decides which one is needed: MP3HD has a class id of
        // its own, although its filter carries the same name in the chain.
        const ClassRemoval encoder(CLSID_KaAudioEnc), mp3HDEncoder(CLSID_KaMP3HDEnc);
        // NewPin runs before the body of Build reads the graph, so pin and graph belong together.
        // The first pin already has a chain behind it and would not do.
        EXPECT_EQ(Build(*factory, type, profile, NewPin()), REGDB_E_CLASSNOTREG);
    }
}

TEST_F(AudioFactories, CheckTheirArguments)
{
    const auto factory = GetFactory(KMT_PROFILETYPE_AUDIO_AC3);
    constexpr auto type = KMT_PROFILETYPE_AUDIO_AC3;
    const RecordingLogger logger;
    // The lambda uses locals by reference, and the lines are read after this call, so the thread
    // must have finished by the time it returns.
    RecordingLogger::OnNewThread([&] {
        // NewPin also makes the graph that the task below carries, so it has to run before the
        // task is put together.
        PinList none, audio{NewPin()};
        CProfileWrapper profile = Generic({}, type);
        CComPtr<IBaseFilter> sink;
        EXPECT_FALSE(factory->CanCreateEncoderGraph({nullptr, nullptr, type, profile}));
        EXPECT_FALSE(factory->CanCreateEncoderGraph({nullptr, Source(), KMT_PROFILETYPE_AUDIO_AAC, profile}));
        EXPECT_TRUE(factory->CanCreateEncoderGraph({nullptr, Source(), type, profile}));
        const CComPtr<IKMRTTObjectInfo> source = Source();
        const GraphTask task{nullptr, source, type, profile, graph.graph};
        // The last member of the task is left out and so is null, which makes the graph the
        // missing pointer here.
        EXPECT_EQ(factory->CreateEncoderGraph({nullptr, source, type, profile}, {none, audio, none}, &sink), E_POINTER);
        EXPECT_EQ(factory->CreateEncoderGraph(task, {none, none, none}, &sink), E_INVALIDARG);
        // Found out when the chain stands.
        EXPECT_EQ(factory->CreateEncoderGraph(task, {none, audio, none}, nullptr), E_POINTER);
        // The failed call doesn't take its filters back: the chain is still connected to the pin.
        // Another build would need a new pin.
        EXPECT_EQ(Chain(audio[0]), "/Kavo Audio Encoder/Custom File Writer");
    });
    std::vector<std::wstring> errors;
    // Keeps the error lines and shortens them to method and message. The class name goes up to and
    // including "::", and 7 is the length of "ERROR: ", so an entry reads like
    // "CreateEncoderGraph: pointer pGraph is null".
    for (const LogLine& line : logger.service->lines)
        if (line.severity == 3 && line.message.starts_with(L"ERROR: "))
            errors.push_back(line.function.substr(line.function.find(L"::") + 2) + L": " + line.message.substr(7));
    // Five calls above fail, two questions and three builds, with one line each. It is an ASSERT
    // because the entries are read by index right after.
    ASSERT_EQ(errors.size(), 5u);
    EXPECT_EQ(errors[0], L"CanCreateEncoderGraph: pointer pObjectInfo is null");
    EXPECT_EQ(errors[1], L"CanCreateEncoderGraph: ::IsEqualString(wszProfileType, KMT_PROFILETYPE_AUDIO_AC3) is false");
    EXPECT_EQ(errors[2], L"CreateEncoderGraph: pointer pGraph is null");
    EXPECT_EQ(errors[3], L"CreateEncoderGraph: audioPinList.size() > 0 is false");
    EXPECT_TRUE(errors[4].ends_with(L"from call pCustomFileWriter.CopyTo(ppSinkFilter)"));
}

TEST_F(AudioFactories, CheckTypedProfilesOfTheirOwnType)
{
    const auto make = TypedProfiles::Create;
    const auto aac = GetFactory(KMT_PROFILETYPE_AUDIO_AAC), mp3Hd = GetFactory(KMT_PROFILETYPE_AUDIO_MP3HD),
               ape = GetFactory(KMT_PROFILETYPE_AUDIO_APE), wave = GetFactory(KMT_PROFILETYPE_AUDIO_WAVE);
    const auto source = Source();
    // One AAC profile serves the checks of all four factories. The type text passed next to it
    // decides the answer, not the profile's own kind: MP3HD and APE accept it under their own
    // type.
    const auto typed = make(KMT_PROFILETYPE_AUDIO_AAC);
    // Both the profile and the type are wrong here. E_POINTER shows that the profile is looked at
    // before the type.
    EXPECT_EQ(aac->ValidateProfile(nullptr, source, KMT_PROFILETYPE_AUDIO_MP3, nullptr), E_POINTER);
    EXPECT_EQ(aac->ValidateProfile(nullptr, source, KMT_PROFILETYPE_AUDIO_MP3, typed), E_INVALIDARG);
    // This factory answers a foreign type with E_FAIL, unlike the AAC and wave factories with
    // their E_INVALIDARG.
    EXPECT_EQ(mp3Hd->ValidateProfile(nullptr, source, KMT_PROFILETYPE_AUDIO_MP3, typed), E_FAIL);
    EXPECT_EQ(mp3Hd->ValidateProfile(nullptr, source, KMT_PROFILETYPE_AUDIO_MP3HD, typed), S_OK);
    EXPECT_EQ(ape->ValidateProfile(nullptr, source, KMT_PROFILETYPE_AUDIO_APE, typed), S_OK);
    EXPECT_TRUE(wave->CanValidateProfile(nullptr, nullptr, nullptr, nullptr));
    EXPECT_EQ(wave->ValidateProfile(nullptr, source, KMT_PROFILETYPE_AUDIO_AAC, typed), E_INVALIDARG);

    // The job goes on with a copy.
    CProfileWrapper job(typed);
    const CComPtr<IPin> pin = NewPin();
    const HRESULT hr = Build(*aac, KMT_PROFILETYPE_AUDIO_AAC, job, pin);
    EXPECT_NE(job.GetOldProfile(), typed);
    // Either result of the build is accepted, but the two must agree: a success leaves a chain
    // behind the pin, a failure leaves the pin unconnected.
    EXPECT_EQ(Chain(pin).empty(), FAILED(hr));
}

TEST_F(AudioFactories, RealtimeChains)
{
    using namespace GraphBuilders;
    // Fits the builders that share this signature and always passes a bitrate of 64000.
    // BuildEncoderGraphMp3 takes a quality and a flag instead, so it gets a loop of its own below.
    const auto expect = [&](HRESULT (*build)(IGraphBuilder*, IPin*, IPin**, LONG, LONG, LONG), LONG kind, LONG control,
                            const char* chain, const char* log) {
        const CComPtr<IPin> pin = NewPin();
        CComPtr<IPin> out;
        EXPECT_EQ(build(graph.graph, pin, &out, 64000, kind, control), S_OK);
        EXPECT_EQ(Chain(pin), chain);
        EXPECT_EQ(recorder->Take(), log);
        EXPECT_TRUE(out);
    };
    // Kind and control aren't passed on as they are. Kinds 0, 1 and 2 become formats 2, 1 and 3,
    // and controls 0, 1 and 2 become modes 0, 2 and 1.
    expect(BuildEncoderGraphAdts, 0, 0, "/Kavo Audio Encoder/ADTS Packager", "format 2 bitrate 64000 mode 0 ");
    expect(BuildEncoderGraphAdts, 1, 1, "/Kavo Audio Encoder/ADTS Packager", "format 1 bitrate 64000 mode 2 ");
    expect(BuildEncoderGraphAdts, 2, 2, "/Kavo Audio Encoder/ADTS Packager", "format 3 bitrate 64000 mode 1 ");
    {
        // The TS muxer isn't among the fixture's classes and is registered for this block alone.
        const ClassRegistration muxer(Filter(CLSID_KavoTSMuxer));
        expect(BuildEncoderGraphAacTs, 5, 3, "/Kavo Audio Encoder/Kavo TS Muxer", "format 12 bitrate 64000 mode 0 ");
    }
    // A quality of 0 reaches the encoder as -1, while 0.5 arrives unchanged.
    for (const auto& [quality, pro, log] : {std::tuple(0.0, false, "format 8 bitrate 64000 quality -1 "),
                                            std::tuple(0.5, true, "format 9 bitrate 64000 quality 0.5 ")})
    {
        const CComPtr<IPin> pin = NewPin();
        CComPtr<IPin> out;
        EXPECT_EQ(BuildEncoderGraphMp3(graph.graph, pin, &out, 64000, quality, pro), S_OK);
        EXPECT_EQ(recorder->Take(), log);
    }
    const CComPtr<IPin> pin = NewPin();
    EXPECT_EQ(BuildEncoderGraphAdts(graph.graph, pin, nullptr, 0, 0, 0), E_POINTER);
    // The missing output pointer is noticed before the encoder is told anything.
    EXPECT_EQ(recorder->Take(), "");
}
