// The beginning of a graph: which streams of a real little file come out of the source and how they go on.
#include "Helper/DirectShowHelper.h"
#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"
#include "KMTTranscoder/GraphBuilders/KMTTranscoderDirectShowGraphFactoryRegistry.h"
#include "KMTTranscoder/Helper/KMTObjectInfo.h"
#include "KMTTranscoder/Options/ListOptions.h"
#include "KMTTranscoder/Options/MetaDataOptions.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "Support/EncoderJob.h"
#include "Support/FakeFilters.h"
#include "Support/FakeItems.h"
#include "Support/MediaGraph.h"
#include "Support/RecordingLogger.h"

#include <KMTProfileProperties.h>

#include <cmath>
#include <sstream>

namespace
{
namespace Audio = KMTAudioProperty;
// The inputs begin and end with a blank so that they can be strung together into one command line.
// One second at 10 pictures a second keeps the file tiny.
constexpr char Picture[] = " -f lavfi -i testsrc2=size=64x48:rate=10:duration=1 ";
constexpr char Tone[] = " -f lavfi -i sine=duration=1:sample_rate=48000 ";

// Holds what a job passes along: the options of an item, the source, the graph and the three pin
// lists. A test opens a source, calls BuildSource to fill the lists and then AppendTransforms,
// which continues from the pins it finds there. Options have to be set before the step that reads
// them.
class GraphBeginnings : public testing::Test
{
protected:
    GraphBeginnings()
    {
        chapters = item->AddOption<COptionChapters>(KMT_OPTION_CHAPTERS);
        subtitle = item->AddOption<COptionSubtitle>(KMT_OPTION_SUBTITLE);
        audioOnly = item->AddOption<COptionAudioOnly>(KMT_OPTION_AUDIO_ONLY);
        // The stream is a temporary, so the text is flushed and the file closed at the end of the
        // statement, before another program reads it.
        std::ofstream(folder.Path("a.srt")) << "1\n00:00:00,100 --> 00:00:00,500\ntext\n";
        // Times count in tenths of a second: the second chapter starts at 5, which is 0.5 s.
        std::ofstream(folder.Path("chapters.txt"))
            << ";FFMETADATA1\n[CHAPTER]\nTIMEBASE=1/10\nSTART=0\nEND=5\ntitle=One\n"
               "[CHAPTER]\nTIMEBASE=1/10\nSTART=5\nEND=10\ntitle=Two\n";
    }
    // A film with two sounds, the second AC-3, a subtitle and two chapters.
    void MakeFilm(const std::string& name = "film.mkv")
    {
        // Inputs are numbered in the order given: 0 the picture, 1 and 2 the tones, 3 the
        // subtitle, 4 the chapters. The first four are mapped as streams, and the last gives just
        // metadata and chapters. A new input in between would shift these numbers.
        folder.Make(name, Picture + std::string(Tone) + Tone + "-i " + folder.Path("a.srt") + " -i " +
                              folder.Path("chapters.txt") +
                              " -map 0 -map 1 -map 2 -map 3 -map_metadata 4 -map_chapters 4 -c:a:0 aac -c:a:1 ac3");
        Open(name);
    }
    void Open(const std::string& name)
    {
        // Cleared first, so that a failure leaves no source behind instead of the previous file.
        source = nullptr;
        EXPECT_EQ(CreateObjectInfoFromSource(folder.WidePath(name).c_str(), nullptr, nullptr, nullptr, 0, &source),
                  S_OK);
    }
    HRESULT BuildSource(CProfileWrapper profile)
    {
        // Each build gets an empty graph, so CountFilters doesn't see the filters of the one
        // before. The old graph must go first, because ATL asserts that the pointer is empty in
        // CoCreateInstance. The pin lists are passed as they are; emptying them is up to the
        // registry.
        graph.graph = nullptr;
        EXPECT_EQ(graph.graph.CoCreateInstance(CLSID_FilterGraph), S_OK);
        return registry->BuildSourceGraph(item->options, source, profile, graph.graph, video, audio, subpicture);
    }
    // Needs the graph and the pins of a preceding BuildSource. Subtitle pins aren't passed, so
    // their number stays the same.
    HRESULT AppendTransforms(CProfileWrapper profile)
    {
        return registry->AppendTransformGraph(item->options, source, profile, graph.graph, video, audio);
    }
    // Picture, sound and subtitle pins in this order: "1 2 1" is one picture, two sounds and one
    // subtitle.
    std::string Counts() const
    {
        return std::to_string(video.size()) + " " + std::to_string(audio.size()) + " " +
               std::to_string(subpicture.size());
    }
    LONG CountChapters() const
    {
        // Starts at -1 so that a failed call can't be taken for an empty list.
        LONG count = -1;
        EXPECT_EQ(chapters->GetChapterCount(&count), S_OK);
        return count;
    }
    LONG CountFilters(const std::wstring& name) const
    {
        // Compares the beginning of the name, because names are unique within a filter graph and a
        // second filter of one kind can't be called exactly the same.
        return static_cast<LONG>(
            std::ranges::count_if(graph.Names(), [&](const std::wstring& filter) { return filter.starts_with(name); }));
    }

    // Members are destroyed from the last to the first. The pins, the graph and the source
    // therefore let go of their files before the folder is removed, and the registry outlives the
    // graph it has built. Keep the folder on top.
    const MediaFolder folder;
    const CGraphFactoryRegistryHolder registry;
    const CComPtr<CComObject<FakeItem>> item = Make<FakeItem>();
    CComPtr<CComObject<COptionChapters>> chapters;
    CComPtr<CComObject<COptionSubtitle>> subtitle;
    CComPtr<CComObject<COptionAudioOnly>> audioOnly;
    CComPtr<IKMRTTObjectInfo> source;
    TestGraph graph;
    PinList video, audio, subpicture;
};

// A sound processor that writes down how it is set up.
struct SoundRecorder : FakeObject<IKaSoundProcOutput, IKaSoundProcMixer>
{
    // Writes the tag in hexadecimal and the rest in decimal, in the order of the structure. Stereo
    // with 16 bits at 44100 Hz becomes "1 2 44100 176400 4 16 0".
    HRESULT SetOutputFormat(WAVEFORMATEX* format) override
    {
        log << std::hex << format->wFormatTag << std::dec << " " << format->nChannels << " " << format->nSamplesPerSec
            << " " << format->nAvgBytesPerSec << " " << format->nBlockAlign << " " << format->wBitsPerSample << " "
            << format->cbSize;
        // Only this tag promises the longer structure, so the cast is made behind the check. Valid
        // bits and the speaker mask are added to the text.
        if (format->wFormatTag == WAVE_FORMAT_EXTENSIBLE)
        {
            const auto& extensible = *reinterpret_cast<WAVEFORMATEXTENSIBLE*>(format);
            EXPECT_EQ(extensible.SubFormat, MEDIASUBTYPE_PCM);
            log << " " << extensible.Samples.wValidBitsPerSample << " " << std::hex << extensible.dwChannelMask;
        }
        return S_OK;
    }
    HRESULT EnableConversion(BOOL enable) override { return Add("convert", enable); }
    HRESULT SetAmpFactor(FLOAT factor) override { return Add("amp", factor); }
    HRESULT SetSpeakerConfig(BOOL headphone, DWORD mask) override
    {
        Add("headphone", headphone);
        log << " mask " << std::hex << mask << std::dec;
        return S_OK;
    }
    HRESULT SetUpMixMode(LONG, LONG code) override { return Add("up", code); }
    HRESULT SetDownMixMode(LONG, LONG code) override { return Add("down", code); }
    // Each entry starts with a semicolon and is appended, so the text shows the order of the calls
    // besides their values. Being a template, it takes switches, codes and the float factor alike.
    template <class T> HRESULT Add(const char* name, T value)
    {
        log << "; " << name << " " << value;
        return S_OK;
    }
    std::ostringstream log;
};
} // namespace

TEST_F(GraphBeginnings, HandOutTheStreamsThatTheTargetCanUse)
{
    MakeFilm();
    ASSERT_EQ(BuildSource(Generic()), S_OK);
    EXPECT_EQ(Counts(), "1 2 1");
    // The client's list was empty, so the chapters of the film were put into it.
    EXPECT_EQ(CountChapters(), 2);
    CComBSTR name, language;
    LONGLONG start = 0, end = 0;
    EXPECT_EQ(chapters->GetChapter(1, &name, &language, &start, &end), S_OK);
    EXPECT_EQ(name, L"Two");
    // Half a second, as the file counts; with some versions of the muxer its sound begins a little before 0.
    const double begin = std::stod(AskAbout(folder.Path("film.mkv"), "format=start_time"));
    // DirectShow counts in units of 100 ns, so 0.5 s is 5,000,000. If the file begins at -0.021 s,
    // the chapter lies 0.521 s behind the beginning, which is 5,210,000. Rounding is needed as the
    // difference may come out slightly below the whole number.
    EXPECT_EQ(start, std::llround((0.5 - begin) * 10'000'000));

    // The client's own chapters stay as they are.
    EXPECT_EQ(chapters->RemoveChapter(0), S_OK);
    EXPECT_EQ(BuildSource(Generic()), S_OK);
    EXPECT_EQ(CountChapters(), 1);

    // An empty list is what lets the next build read the chapters from the film again.
    EXPECT_EQ(chapters->RemoveAllChapters(), S_OK);
    EXPECT_EQ(audioOnly->SetAudioOnly(VARIANT_TRUE), S_OK);
    EXPECT_EQ(BuildSource(Generic()), S_OK);
    // Without the picture the chapters still arrive, as the target remains one that can hold them.
    EXPECT_EQ(Counts(), "0 2 1");
    EXPECT_EQ(CountChapters(), 2);

    EXPECT_EQ(chapters->RemoveAllChapters(), S_OK);
    EXPECT_EQ(audioOnly->SetAudioOnly(VARIANT_FALSE), S_OK);
    // Here it is the type of the profile that drops the picture, although audio only is off. The
    // chapters are left out as well, which the empty list before the call makes visible.
    EXPECT_EQ(BuildSource(Generic({}, KMT_PROFILETYPE_AUDIO_AAC)), S_OK);
    EXPECT_EQ(Counts(), "0 2 1");
    EXPECT_EQ(CountChapters(), 0);
}

TEST_F(GraphBeginnings, BringTheClientsSubtitles)
{
    MakeFilm();
    const CComBSTR file(folder.WidePath("a.srt"));
    // Stream 1 is named twice on purpose, and the third name is no language code.
    for (const auto& [stream, name] : {std::pair(1, L"deu"), std::pair(1, L"fra"), std::pair(2, L"For children")})
        ASSERT_EQ(subtitle->AddSubtitleStream(stream, file, CComBSTR(name), 0, 0, 0, 0, 0), S_OK);
    ASSERT_EQ(BuildSource(Generic()), S_OK);
    // One filter brings both of the client's streams.
    EXPECT_EQ(CountFilters(L"KAVO EXTERNAL SUBTITLE SOURCE"), 1);
    // The film has one subtitle of its own and the client adds streams 1 and 2, which makes three.
    // The second entry for stream 1 adds no pin.
    ASSERT_EQ(Counts(), "1 2 3");
    const struct
    {
        size_t pin;
        const wchar_t *code, *name;
    } rows[] = {{1, L"deu", L""}, {2, L"eng", L"For children"}};
    for (const auto& row : rows)
    {
        const WCHAR *code = nullptr, *name = nullptr;
        EXPECT_EQ(CComQIPtr<KavoDigital::IKDLanguage>(subpicture[row.pin])->GetLanguage(&code, &name), S_OK);
        EXPECT_STREQ(code, row.code);
        EXPECT_STREQ(name, row.name);
    }
    // Sound alone has none.
    folder.Make("tone.wav", Tone);
    Open("tone.wav");
    // The client's subtitles are still in the options; without a picture they are not added.
    ASSERT_EQ(BuildSource(Generic()), S_OK);
    EXPECT_EQ(Counts(), "0 1 0");
    EXPECT_EQ(CountFilters(L"KAVO EXTERNAL SUBTITLE SOURCE"), 0);
}

TEST_F(GraphBeginnings, OpenTheFileTwiceForTargetsThatReadTwice)
{
    MakeFilm();
    ASSERT_EQ(BuildSource(Generic({}, KMT_PROFILETYPE_VIDEO_MPEG)), S_OK);
    EXPECT_EQ(Counts(), "1 2 0");
    // The picture comes from one source filter and the sound from the other, which the comparison
    // of the two pins' filters confirms below.
    EXPECT_EQ(CountFilters(L"Kavo File Source"), 2);
    CComPtr<IBaseFilter> first, second;
    EXPECT_EQ(DirectShowHelper::GetFilter(video[0], &first), S_OK);
    EXPECT_EQ(DirectShowHelper::GetFilter(audio[0], &second), S_OK);
    EXPECT_NE(first, second);

    folder.Make("tone.wav", Tone);
    Open("tone.wav");
    ASSERT_EQ(BuildSource(Generic({}, KMT_PROFILETYPE_VIDEO_MPEG)), S_OK);
    EXPECT_EQ(Counts(), "0 1 0");
    // With no picture to read separately, the file is opened once.
    EXPECT_EQ(CountFilters(L"Kavo File Source"), 1);
}

TEST_F(GraphBeginnings, OpenTheUriWhenThereIsNoStream)
{
    folder.Make("tone.wav", Tone);
    CProfileWrapper profile = Generic();
    GraphBuilders::ChapterList list;
    const CComBSTR path(folder.WidePath("tone.wav"));
    EXPECT_EQ(
        GraphBuilders::AddSourceFilter(graph.graph, path, nullptr, nullptr, profile, video, audio, subpicture, list),
        S_OK);
    EXPECT_EQ(Counts(), "0 1 0");
    // With neither a path nor a stream there is nothing to open.
    EXPECT_EQ(
        GraphBuilders::AddSourceFilter(graph.graph, nullptr, nullptr, nullptr, profile, video, audio, subpicture, list),
        E_INVALIDARG);
    // Pins from before are gone, also when the source can't be opened.
    CComPtr<IKMRTTObjectInfo> nothing;
    // An info about nothing can be created without an error; it is the build that refuses it.
    ASSERT_EQ(CreateObjectInfoFromSource(nullptr, nullptr, nullptr, L"", 0, &nothing), S_OK);
    source = nothing;
    EXPECT_EQ(BuildSource(profile), E_INVALIDARG);
    EXPECT_EQ(Counts(), "0 0 0");
}

TEST_F(GraphBeginnings, DecodeAllButSoundThatPassesThrough)
{
    using DirectShowHelper::PinSupportsMediaType;
    MakeFilm();
    ASSERT_EQ(BuildSource(Generic()), S_OK);
    ASSERT_EQ(AppendTransforms(Generic()), S_OK);
    ASSERT_EQ(Counts(), "1 2 1");
    EXPECT_TRUE(PinSupportsMediaType(video[0], MEDIATYPE_Video, MEDIASUBTYPE_YV12));
    for (const CComPtr<IPin>& pin : audio)
        EXPECT_TRUE(PinSupportsMediaType(pin, MEDIATYPE_Audio, MEDIASUBTYPE_PCM));
    EXPECT_EQ(CountFilters(L"Kavo Sound Processor"), 0); // the encoder does that

    // Passed through is what is AC-3; the rest is decoded all the same.
    const CProfileWrapper passing = Generic({{Audio::PassThrough, L"PassThrough.Enabled"}});
    // The film has AAC first and AC-3 second. In the first round the AAC pin is replaced by a
    // decoded one. In the second round the swap puts AC-3 in front, and the very same pin has to
    // be there afterwards.
    for (const bool isAC3First : {false, true})
    {
        // Built anew in each round, because AppendTransforms has replaced pins in the lists.
        ASSERT_EQ(BuildSource(passing), S_OK);
        if (isAC3First)
            std::swap(audio[0], audio[1]);
        const CComPtr<IPin> first = audio[0];
        ASSERT_EQ(AppendTransforms(passing), S_OK);
        EXPECT_EQ(audio[0] == first, isAC3First);
        EXPECT_EQ(PinSupportsMediaType(audio[0], MEDIATYPE_Audio, MEDIASUBTYPE_WAVE_AC3), isAC3First);
    }

    // Everything else gets a sound processor behind each sound.
    const CProfileWrapper aac = Generic({}, KMT_PROFILETYPE_AUDIO_AAC);
    ASSERT_EQ(BuildSource(aac), S_OK);
    ASSERT_EQ(AppendTransforms(aac), S_OK);
    EXPECT_EQ(CountFilters(L"Kavo Sound Processor"), 2);
}

TEST_F(GraphBeginnings, SayWhenNothingCanBeDecoded)
{
    const RecordingLogger logger;
    folder.Make("tone.wav", Tone);
    Open("tone.wav");
    RecordingLogger::OnNewThread([&] {
        const auto decode = GraphBuilders::CreateTransformGraphFactoryDecode();
        CProfileWrapper profile = Generic();
        const GraphTask task{item->options, source, nullptr, profile, graph.graph};
        // Refers to the lists of the fixture, so the pin put into video further down is seen by
        // the next call.
        const GraphPins pins{video, audio, subpicture};
        EXPECT_EQ(decode->CreateTransformGraph({nullptr, source, nullptr, profile, graph.graph}, pins), E_POINTER);
        // All three lists are empty here, so there is nothing to decode, and that counts as a
        // failure.
        EXPECT_EQ(decode->CreateTransformGraph(task, pins), E_FAIL);
        // What can't be decoded stays in the list.
        FakeFilter& strange = graph.Add(L"Strange");
        // The subtype is the class ID of a filter, not a video format, so no decoder can accept
        // it.
        strange.Output(L"Out", {TypeOf(MEDIATYPE_Video, CLSID_KaSoundProc)});
        video = {strange.GetPin(0)};
        EXPECT_LT(decode->CreateTransformGraph(task, pins), 0);
        EXPECT_EQ(video[0], strange.GetPin(0));
    });
    std::string errors;
    for (const LogLine& line : logger.service->lines)
        if (line.severity == 3 && line.function == L"CKMTTransformGraphFactoryDecode::CreateTransformGraph")
            errors += Utf8FromWide(line.message) + "\n";
    EXPECT_TRUE(errors.starts_with("ERROR: pointer pOptions is null\n")) << errors;
    EXPECT_NE(errors.find("Could not decode the source!"), std::string::npos) << errors;
    EXPECT_NE(errors.find("from call DirectShowHelper::DecodeVideo(pGraph, nFlags, pSourcePin, NULL, &pOutPin, NULL)"),
              std::string::npos)
        << errors;
}

TEST_F(GraphBeginnings, SetUpTheSoundProcessorByTheProfile)
{
    const struct
    {
        const wchar_t* type;
        Settings settings;
        const char* log;
    } rows[] = {
        {KMT_PROFILETYPE_AUDIO_MP3,
         {{Audio::SampleRate, L"44100"}},
         "1 2 44100 176400 4 16 0; convert 1; headphone 0 mask 3; up 501; down 501; amp 1"},
        {KMT_PROFILETYPE_AUDIO_AAC,
         {{Audio::Channels, L"6"},
          {Audio::SampleRate, L"48000"},
          {Audio::BitsPerSample, L"24"},
          {Audio::DownMixing, L"DownMixing.HeadphoneMaxx"},
          {Audio::UpMixing, L"UpMixing.Movie"},
          {Audio::AmpFactor, L"0.5"}},
         "fffe 6 48000 864000 18 24 22 24 3f; convert 1; headphone 1 mask 3f; up 504; down 510; amp 0.5"},
        {KMT_PROFILETYPE_AUDIO_WAVE,
         {{Audio::Channels, L"1"}, {Audio::BitsPerSample, L"8"}, {Audio::DownMixing, L"DownMixing.VirtualSpeaker"}},
         "1 1 44100 44100 1 8 0; convert 1; headphone 0 mask 4; up 501; down 511; amp 1"},
    };
    const auto recorder = Make<SoundRecorder>();
    // While this object lives, creating the sound processor gives a fake whose two interfaces lead
    // to the recorder. It has to stay in scope until the last row is done.
    const ClassRegistration processor(FakeClass(CLSID_KaSoundProc, [&](FakeFilter& filter) {
        filter.Answer<IKaSoundProcOutput>(recorder).Answer<IKaSoundProcMixer>(recorder).Input(L"In").Output(L"Out");
    }));
    const auto factory = GraphBuilders::CreateTransformGraphFactorySoundProc();
    FakeFilter& sounds = graph.Add(L"Source");
    for (const auto& row : rows)
    {
        // The pin of the row before is already connected, so each row adds a new output and takes
        // the last one.
        sounds.Output(L"Out", {TypeOf(MEDIATYPE_Audio, MEDIASUBTYPE_PCM)});
        audio = {sounds.GetPin(sounds.GetPinCount() - 1)};
        CProfileWrapper profile = Generic(row.settings, row.type);
        EXPECT_EQ(factory->CreateTransformGraph({nullptr, nullptr, nullptr, profile, graph.graph},
                                                {video, audio, subpicture}),
                  S_OK);
        // Takes the stream away and leaves a fresh one, without text and with default number
        // formatting, so no row affects the next.
        EXPECT_EQ(std::exchange(recorder->log, {}).str(), row.log);
    }
}

TEST_F(GraphBeginnings, LeaveSoundOfRealtimeTargetsThatKeepIt)
{
    const auto stream = item->AddOption<COptionAudioStream>(KMT_OPTION_AUDIOSTREAM);
    const auto info = item->AddOption<COptionGetSourceInfo>(KMT_OPTION_GETSOURCEINFO);
    // The two calls make the streams 0 and 1 that the rows choose from.
    ASSERT_EQ(info->AddStreamInfo(0, 48000, 2, 16), S_OK);
    ASSERT_EQ(info->AddStreamInfo(9, 48000, 6, 16), S_OK); // AC-3 over S/PDIF
    const auto profile = TypedProfiles::Create(KMT_PROFILETYPE_REALTIME);
    const struct
    {
        const wchar_t* name;
        const wchar_t* mode;
        LONG stream;
        bool isKept;
    } rows[] = {
        {KMT_PROFILENAME_LPCM_REALTIME, L"NoPassThrough", 0, true},
        {KMT_PROFILENAME_DVD_REALTIME, L"PassThroughAC3", 1, true},
        {KMT_PROFILENAME_DVD_REALTIME, L"PassThroughAC3", 0, false},
        {KMT_PROFILENAME_DVD_REALTIME, L"NoPassThrough", 1, false},
        {KMT_PROFILENAME_MP3_REALTIME, L"PassThroughAC3", 1, false},
    };
    const auto factory = GraphBuilders::CreateTransformGraphFactorySoundProc();
    FakeFilter& sounds = graph.Add(L"Source");
    for (const auto& row : rows)
    {
        // One profile is renamed for every row, so the wrapper is made afterwards, from the
        // profile as it is then.
        ASSERT_EQ(CComQIPtr<IKMTranscoderProfileRealTime>(profile)->SetProfileName(CComBSTR(row.name)), S_OK);
        ASSERT_EQ(stream->SetPassThroughMode(CComBSTR(row.mode)), S_OK);
        ASSERT_EQ(stream->SetAudioStreamIndex(row.stream), S_OK);
        sounds.Output(L"Out", {TypeOf(MEDIATYPE_Audio, MEDIASUBTYPE_WAVE_AC3)}); // nothing that a processor takes
        const CComPtr<IPin> pin = sounds.GetPin(sounds.GetPinCount() - 1);
        audio = {pin};
        CProfileWrapper wrapper(profile);
        const HRESULT hr = factory->CreateTransformGraph({item->options, nullptr, nullptr, wrapper, graph.graph},
                                                         {video, audio, subpicture});
        // Kept means that the call succeeded and the very same pin is still in the list. In the
        // other rows the factory tries to put a processor behind it, and either a failure or
        // another pin will do.
        EXPECT_EQ(SUCCEEDED(hr) && audio[0] == pin, row.isKept) << Utf8FromWide(row.name) << row.stream;
    }
}
