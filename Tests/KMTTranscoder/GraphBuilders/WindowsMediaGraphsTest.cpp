// Graphs that end in the ASF writer: typed profiles, its sinks, and its stream through a reader.
#include "FilmGraph.h"
#include "Interfaces/KMTRealtime.h"
#include "KMTTranscoder/GraphBuilders/AsfWriterChain.h"
#include "KMTTranscoder/GraphBuilders/EncoderSetup/WmvDecoderComplexity.h"
#include "KMTTranscoder/GraphBuilders/EncoderSetup/WriterCallbacks.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KMTWindowsMedia.h"
#include "Support/EncoderJob.h"
#include "Support/TypedProfiles.h"

namespace
{
using namespace GraphBuilders;
using namespace KMTWindowsMedia;

// No such rate is on offer: the stream is expected to have 192,000 instead.
constexpr AsfWriterSettings SongSettings{.hasAudio = true, .audioBitrate = 216000, .isLive = true};
constexpr AsfWriterSettings FilmSettings{.hasVideo = true,
                                         .videoBitrate = 5'000'000,
                                         .width = 128,
                                         .height = 64,
                                         .hasAudio = true,
                                         .audioMode = qb,
                                         .quality = 0.8,
                                         .isLive = true};

// Builds graphs around the ASF writer and reads its stream while they run. The helpers share the
// graph and its sink, so a chain has to be built before one of the others is called.
class WindowsMediaGraphs : public FilmGraph
{
protected:
    // Hands the settings straight to the builder, without a profile to translate them. The source
    // needs sound in any case, as its first audio pin is always decoded; the pictures are left
    // undecoded when the settings have none. Only the result of the writer's part is returned, a
    // failing source is reported here.
    HRESULT BuildChain(const AsfWriterSettings& settings, const std::string& name = "film.mkv")
    {
        graph = std::make_unique<MediaGraph>();
        CProfileWrapper profile = Generic();
        PinList video, audio, subpicture;
        EXPECT_EQ(
            registry->BuildSourceGraph(item->options, Source(name), profile, graph->Get(), video, audio, subpicture),
            S_OK);
        const CComPtr<IPin> picture = settings.hasVideo ? Decode(graph->Get(), video.at(0)) : nullptr;
        return BuildEncoderGraphWmAsfWriter(graph->Get(), Decode(graph->Get(), audio.at(0)), picture, &sink, settings);
    }
    // The reader is asked for before the graph runs, so it is in place for the header. Run may
    // answer S_FALSE while filters are still starting, hence the test for any success.
    CComPtr<IKMPCSequentialReader> StartReading()
    {
        CComPtr<IKMPCSequentialReader> reader;
        EXPECT_EQ(registry->GetSequentialReader(sink, &reader), S_OK);
        EXPECT_GE(CComQIPtr<IMediaControl>(graph->Get())->Run(), 0);
        return reader;
    }
    static std::string ReadAll(IKMPCSequentialReader* reader)
    {
        // At least one read is made before the end is asked for. The odd piece size keeps reads
        // from falling on packet borders, and only the bytes that were really read are added.
        std::string bytes;
        for (VARIANT_BOOL end = VARIANT_FALSE; !end; reader->IsEndOfStream(&end))
        {
            char piece[777];
            ULONG read = 0;
            EXPECT_EQ(reader->Read(reinterpret_cast<BYTE*>(piece), sizeof piece, &read, Patience), S_OK);
            bytes.append(piece, read);
        }
        return bytes;
    }
    // Gives the code of the event that ended the graph, or 0 if it was still going when the time
    // ran out.
    LONG WaitForEnd(LONG milliseconds = Patience)
    {
        LONG code = 0;
        CComQIPtr<IMediaEvent>(graph->Get())->WaitForCompletion(milliseconds, &code);
        return code;
    }
    // Until the writer stands still, well behind what the reader's megabyte holds.
    CComPtr<IKMPCSequentialReader> StartAndStall()
    {
        // At 320,000 bits, or 40,000 bytes, a second, a megabyte holds about 26 seconds, far less
        // than the 120 of the source. The writer therefore can't finish while nobody reads.
        folder.Make("long.wav", "-f lavfi -i sine=d=120:r=8000");
        EXPECT_EQ(BuildChain({.hasAudio = true, .audioBitrate = 320000, .sampleRate = 22050}, "long.wav"), S_OK);
        return Stall();
    }
    // Asks for the position every 200 ms until it is past 27 seconds and the same twice in a row.
    // The lower bound keeps a slow start from passing for a standstill. If nothing held the
    // writer, the graph would end and the position would reach the limit. The caller has to keep
    // the reader, as its release lets the writer go on.
    CComPtr<IKMPCSequentialReader> Stall(LONGLONG latest = 600'000'000)
    {
        const CComPtr<IKMPCSequentialReader> reader = StartReading();
        LONGLONG position = 0;
        for (LONGLONG before = -1; (position < 270'000'000 || position != before) && !WaitForEnd(200);)
        {
            before = position;
            CComQIPtr<IMediaSeeking>(sink)->GetCurrentPosition(&position);
        }
        EXPECT_LT(position, latest);
        return reader;
    }
    CComPtr<IWMWriterAdvanced2> Writer() const
    {
        CComPtr<IWMWriterAdvanced2> writer;
        EXPECT_EQ(GetWriterAdvanced(sink, &writer), S_OK);
        return writer;
    }
};

TEST_F(WindowsMediaGraphs, TypedProfilesMakeFilesAndStayAsTheyAre)
{
    folder.Make("song.flac", Sound);
    const auto wma = TypedProfiles::Create(KMT_PROFILETYPE_AUDIO_WINDOWSMEDIA);
    CComQIPtr<IKMTranscoderProfileWMA>(wma)->SetBitrate(130'000);
    const std::wstring before = TypedProfiles::Save(wma);
    ASSERT_EQ(Build(CProfileWrapper(wma), "song.flac"), S_OK);
    // The profile's 130,000 becomes 128,000 in the file, while the saved text shows that the
    // profile itself keeps its own value.
    EXPECT_EQ(AskAbout(Run("song.wma"), "stream=codec_name,bit_rate"), "wmav2,128000");
    EXPECT_EQ(TypedProfiles::Save(wma), before);
    EXPECT_EQ(Build(CProfileWrapper(wma)), E_FAIL) << "a film";

    const auto wmv = TypedProfiles::Create(KMT_PROFILETYPE_VIDEO_WINDOWSMEDIA);
    const CComQIPtr<IKMTranscoderProfileWMV> settings(wmv);
    settings->SetResolutionX(192);
    settings->SetResolutionY(160);
    ASSERT_EQ(Build(CProfileWrapper(wmv)), S_OK);
    const Film film(Run("film.wmv"));
    EXPECT_EQ(film.pictures.at(0).width, 192);
    ExpectInStep(film);
    // This profile has just been built with success, so the failure comes from the two values that
    // are changed here.
    settings->SetEncodingPass(2);
    settings->SetVideoBitrateMode(CComBSTR(L"cbr_2pass"));
    EXPECT_EQ(Build(CProfileWrapper(wmv)), E_UNEXPECTED) << "no sound has two passes";
}

TEST_F(WindowsMediaGraphs, AReaderGetsOneHeaderAndWholePackets)
{
    for (const AsfWriterSettings& settings : {SongSettings, FilmSettings})
    {
        ASSERT_EQ(BuildChain(settings), S_OK);
        const std::string bytes = ReadAll(StartReading());
        EXPECT_EQ(WaitForEnd(), EC_COMPLETE);
        uint32_t header = 0, packet = 0;
        ASSERT_GT(bytes.size(), 1000u);
        // An ASF file begins with a 16-byte GUID and the size of the header object, of which the
        // low four bytes are enough. The packet size is taken from the file properties, which are
        // expected as the first object within the header.
        memcpy(&header, &bytes[16], 4);
        memcpy(&packet, &bytes[122], 4);
        // Skips the header and the 50 bytes that open the data object, then goes from packet to
        // packet by their first byte. A second header would stop the walk early and a cut packet
        // would carry it past the end, so only whole packets land exactly on the size.
        size_t at = header + 50;
        while (at < bytes.size() && bytes[at] == '\x82')
            at += packet;
        EXPECT_EQ(at, bytes.size());

        const std::string path = folder.Path("stream.asf");
        std::ofstream(path, std::ios::binary) << bytes;
        // Through a pipe the decoder can't seek, just like a client that reads the stream as it
        // comes. One channel of 8 bits at 1000 Hz makes a byte per millisecond, so 1660 bytes are
        // 1.66 seconds.
        const std::string piped = RunTool("cat '" + path + "' | ffmpeg -v error -i - -vn -ac 1 -ar 1000 -f u8 -");
        EXPECT_NEAR(static_cast<double>(piped.size()), 1660, 60);
        EXPECT_EQ(AskAbout(path, "stream=sample_rate,channels,bit_rate -select_streams a"),
                  settings.hasVideo ? "44100,2,128000" : "44100,2,192000");
        if (!settings.hasVideo)
            continue;
        const Film film(path);
        ExpectInStep(film);
        EXPECT_EQ(film.pictures.size(), 40u);
        // 128 by 64 would be 2:1 in square pixels. The film's shape is kept by pixels that are 3/5
        // as wide as they are high.
        EXPECT_EQ(AskAbout(path, "stream=width,height,display_aspect_ratio -select_streams v"), "128,64,6:5");
    }
    EXPECT_EQ(BuildChain({.hasAudio = true, .sampleRate = 8000}), E_FAIL);
}

TEST_F(WindowsMediaGraphs, AReaderThatStopsHoldsTheWriterUntilItIsReleased)
{
    CComPtr<IKMPCSequentialReader> reader = StartAndStall();
    // Nothing has been read, so the writer still waits for room; giving up the reader has to free
    // it.
    reader = nullptr;
    EXPECT_EQ(WaitForEnd(), EC_COMPLETE);
}

TEST_F(WindowsMediaGraphs, PicturesDoNotPileUpBehindSoundThatHasEnded)
{
    // Noise compresses badly and keeps the pictures near their bitrate. At 300,000 bits a second a
    // megabyte holds about 28 seconds, so the writer should stand still long before the 120 are
    // over.
    folder.Make("short sound.mkv",
                "-f lavfi -i color=gray:s=128x64:r=10:d=120,noise=alls=80:allf=t -f lavfi -i sine=d=1 "
                "-c:v mpeg4 -q:v 2 -c:a flac");
    ASSERT_EQ(BuildChain({.hasVideo = true, .videoBitrate = 300'000, .hasAudio = true}, "short sound.mkv"), S_OK);
    Stall(900'000'000); // the sound might go on after a long gap
}

TEST_F(WindowsMediaGraphs, TheGraphStopsBeforeItsReaderToo)
{
    const CComPtr<IKMPCSequentialReader> reader = StartAndStall();
    // The writer is blocked at this moment, and Stop must neither hang nor throw away the full
    // megabyte that waits for the reader.
    EXPECT_EQ(CComQIPtr<IMediaControl>(graph->Get())->Stop(), S_OK);
    EXPECT_GE(ReadAll(reader).size(), 1u << 20);
}

TEST_F(WindowsMediaGraphs, TheReadersSinkTakesOneHeaderAndNoMoreThanABufferHolds)
{
    CComPtr<IKMPCSequentialReader> reader;
    CComPtr<IWMWriterSink> writerSink;
    CComPtr<INSSBuffer> buffer;
    ASSERT_EQ(BuildChain(SongSettings), S_OK);
    ASSERT_EQ(registry->GetSequentialReader(sink, &reader), S_OK);
    ASSERT_EQ(Writer()->GetSink(0, &writerSink), S_OK);
    ASSERT_EQ(writerSink->AllocateDataUnit(4, &buffer), S_OK);
    EXPECT_EQ(buffer->SetLength(3), S_OK);
    // A length beyond the 4 bytes allocated is refused and leaves the 3 in place, which the sum at
    // the end depends on.
    EXPECT_EQ(buffer->SetLength(5), E_INVALIDARG);
    EXPECT_EQ(writerSink->OnHeader(buffer), S_OK);
    // The second header is accepted but not passed on: 3 bytes of header and 3 of data make 6,
    // where a repeated header would make 9.
    EXPECT_EQ(writerSink->OnHeader(buffer), S_OK);
    EXPECT_EQ(writerSink->OnDataUnit(buffer), S_OK);
    // The graph never runs here, so the end has to be told by hand, or the reading below would
    // wait for more.
    EXPECT_EQ(writerSink->OnEndWriting(), S_OK);
    EXPECT_EQ(ReadAll(reader).size(), 6u);
}

TEST_F(WindowsMediaGraphs, AnErrorIsToldAndEndsEverySink)
{
    HRESULT told = S_OK;
    CComPtr<IWMStatusCallback> callback;
    ASSERT_EQ(BuildChain(FilmSettings), S_OK);
    // Writing to /dev/full always fails for lack of space. The file and the callback are set
    // before the graph runs, so the first write already meets both.
    ASSERT_EQ(SetFileSink(sink, L"/dev/full"), S_OK);
    ASSERT_EQ(AdviseStatusCallback(
                  sink, [&](HRESULT hr) { told = hr; }, &callback),
              S_OK);
    // The reader's sink shares the writer with the file. It has to come to its end as well, or
    // this read would not return.
    EXPECT_LT(ReadAll(StartReading()).size(), 1000u);
    EXPECT_EQ(told, HRESULT_FROM_WIN32(ERROR_HANDLE_DISK_FULL));
    EXPECT_EQ(WaitForEnd(), EC_ERRORABORT);
    EXPECT_EQ(WaitForEnd(100), 0) << "it isn't complete";
}

TEST_F(WindowsMediaGraphs, NothingLossyStandsInForLossless)
{
    CComPtr<IWMProfile> profile;
    CComPtr<IWMStreamConfig> stream;
    StreamMediaType type;
    ASSERT_EQ(BuildChain(SongSettings), S_OK);
    const CComQIPtr<IConfigAsfWriter> config(sink);
    ASSERT_EQ(config->GetCurrentProfile(&profile), S_OK);
    ASSERT_EQ(profile->GetStream(0, &stream), S_OK);
    ASSERT_EQ(type.Read(stream), S_OK);
    for (const GUID& codec : {WMMEDIASUBTYPE_WMAudioLossless, WMMEDIASUBTYPE_WMAudioVoice})
    {
        // Only the subtype changes and the rest still describes the lossy format. The filter has
        // to refuse the profile rather than take a codec that wasn't asked for.
        type.Get()->subtype = codec;
        ASSERT_EQ(CComQIPtr<IWMMediaProps>(stream)->SetMediaType(type.Get()), S_OK);
        EXPECT_EQ(config->ConfigureFilterUsingProfile(profile), VFW_E_TYPE_NOT_ACCEPTED);
    }
}

TEST(WmvDecoderComplexity, IsThatOfTheFirstLimitsThatHold)
{
    // One more picture a second is enough to leave the first set of limits for the next. When no
    // set holds, as for 1920 by 1080 at 60, the answer is empty.
    EXPECT_EQ(GetWmvDecoderComplexityProfile(384'000, 24, 320, 240), L"SP");
    EXPECT_EQ(GetWmvDecoderComplexityProfile(384'000, 25, 320, 240), L"MP");
    EXPECT_EQ(GetWmvDecoderComplexityProfile(20'000'000, 60, 1280, 720), L"MP");
    EXPECT_EQ(GetWmvDecoderComplexityProfile(20'000'000, 60, 1920, 1080), L"");
}
} // namespace
