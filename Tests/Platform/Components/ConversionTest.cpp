// Whole roads from a file to a file, with the codec library's tool as the judge.
#include "Media/MediaSplitter.h"
#include "Media/SoundChain.h"
#include "Support/MediaGraph.h"

#include <atlcom.h>

#include <algorithm>

namespace
{
// The left channel is a steady 440 Hz tone. The right one is a sweep, whose sin(660*2*PI*t*t)
// rises at 1320 Hz a second to 2772 Hz at the end. A steady tone looks the same when shifted by a
// whole period, but the sweep doesn't, so lost or moved samples show, and so do swapped channels.
constexpr char Song[] = "-f lavfi -i \"aevalsrc=0.4*sin(440*2*PI*t)|0.4*sin(660*2*PI*t*t):s=44100:d=2.1\"";

// The member pointer picks which of the factory's Create methods to call, so one helper serves the
// packagers and the raw sound source alike. The result is asked for IBaseFilter and is null if it
// has no such interface. EXPECT is used because ASSERT returns without a value and so doesn't
// compile here.
CComPtr<IBaseFilter> MakeCustom(HRESULT (IKMPCCustomFilterFactory::*make)(IUnknown**))
{
    CComPtr<IKMPCCustomFilterFactory> factory;
    CComPtr<IUnknown> made;
    EXPECT_EQ(factory.CoCreateInstance(CLSID_KMPCCustomFilterFactory), S_OK);
    EXPECT_EQ((factory->*make)(&made), S_OK);
    return CComQIPtr<IBaseFilter>(made);
}

// For 44100 Hz, 2 channels and 16 bits the block is 2 * 16 / 8 = 4 bytes and the rate 176400 bytes
// a second.
WAVEFORMATEX MakePcmFormat(DWORD rate, WORD channels, WORD bits)
{
    // The product of two WORDs is an int, and the braces below refuse a narrowing from int, so it
    // is cast here.
    const auto block = static_cast<WORD>(channels * bits / 8);
    return {WAVE_FORMAT_PCM, channels, rate, rate * block, block, bits, 0};
}

// A source, its first sound decoded, and the sound processor behind it.
CComPtr<IBaseFilter> AddSound(MediaGraph& graph, const std::wstring& path, REFCLSID splitter, WAVEFORMATEX format)
{
    // A null result means that the source, its sound or the decoder is missing. Callers must check
    // for it before they chain anything to the result.
    const CComPtr<IBaseFilter> source = graph.AddSource(path, splitter);
    if (!source)
        return nullptr;
    CComPtr<IPin> audio;
    // Walks the output pins until one carries sound. When the pins run out, GetPin gives null,
    // which ends the loop and leaves audio null for the check below.
    for (int i = 0;
         (audio = graph.GetPin(source, PINDIR_OUTPUT, i)) && graph.GetType(audio).majortype != MEDIATYPE_Audio; ++i)
    {
    }
    const CComPtr<IPin> decoded = audio ? Decode(graph.Get(), audio) : nullptr;
    if (!decoded)
        return nullptr;
    const CComPtr<IBaseFilter> processor = graph.Add(CLSID_KaSoundProc);
    // The null type leaves it to the two pins to agree on one. The processor's output stays
    // unconnected here: its format is set first, and the callers connect what follows.
    EXPECT_EQ(graph->ConnectDirect(decoded, graph.GetPin(processor, PINDIR_INPUT), nullptr), S_OK);
    const CComQIPtr<IKaSoundProcOutput> output(processor);
    EXPECT_EQ(output->SetOutputFormat(&format), S_OK);
    EXPECT_EQ(output->EnableConversion(TRUE), S_OK);
    return processor;
}

// 2.1 seconds in whole numbers: 44100 * 21 / 10 = 92610 frames of 4 bytes, 370440 bytes in all.
// Multiplying before dividing keeps it exact.
constexpr size_t SongBytes = 44100 * 21 / 10 * 4;

// As the tool decodes it, but without the silence that fills the last frame of an M4A: the file tells where it ends.
std::string DecodeSource(const std::string& path)
{
    std::string sound = DecodeSound(path);
    // The min keeps resize from growing a sound that is too short. It would be filled up with
    // zeros, and the missing end would pass for silence.
    if (path.ends_with(".m4a"))
        sound.resize(std::min(sound.size(), SongBytes));
    return sound;
}

// One row of the table: the file to make, the tool's options to make it with, and the splitter
// that has to read it.
struct SourceCase
{
    // The file name as well, so its ending tells the tool which container to write. The name of
    // the test is made from it too.
    const char* name;
    const char* options;
    CLSID splitter;
    bool isExact = false; // the samples come back bit by bit
};
class SoundSources : public testing::TestWithParam<SourceCase>
{
};

// The expected sound is the same file decoded by the tool, not the song itself. What a lossy codec
// changes is therefore in both, and even MP3 or AAC must match byte for byte.
TEST_P(SoundSources, ToWave)
{
    const MediaFolder folder;
    const SourceCase& source = GetParam();
    const std::string path = folder.Make(source.name, std::string(Song) + " " + source.options);
    MediaGraph graph;
    // The processor is set to 16-bit stereo at 44100 Hz, the form in which SongBytes counts,
    // whatever the decoder gives.
    const CComPtr<IBaseFilter> sound =
        AddSound(graph, WideFromUtf8(path), source.splitter, MakePcmFormat(44100, 2, 16));
    ASSERT_TRUE(sound);
    const CComPtr<IBaseFilter> packager = graph.Add(MakeCustom(&IKMPCCustomFilterFactory::CreateWavePackager));
    graph.Chain({sound, packager, graph.AddWriter(folder.WidePath("out.wav"))});
    ASSERT_EQ(graph.RunToEnd(), S_OK);

    const std::string expected = DecodeSource(path), got = DecodeSound(folder.Path("out.wav"));
    // The sizes are compared on their own to give a readable failure. The contents go through
    // EXPECT_TRUE, as EXPECT_EQ would print hundreds of kilobytes.
    EXPECT_EQ(got.size(), expected.size());
    EXPECT_TRUE(got == expected);
    // Both decoders could agree on surplus samples in front or behind. These rows must also have
    // the length of the song, 370440 bytes.
    if (source.isExact)
    {
        EXPECT_EQ(got.size(), SongBytes);
    }
}
// A row without the last value leaves isExact false: the two decoders must still agree, but the
// length may differ from that of the song.
INSTANTIATE_TEST_SUITE_P(Formats, SoundSources,
                         testing::Values(SourceCase{"a.wav", "", CLSID_KavoESParser, true},
                                         SourceCase{"a.flac", "-sample_fmt s16", CLSID_KavoESParser, true},
                                         SourceCase{"a.aiff", "", CLSID_KavoESParser, true},
                                         SourceCase{"a.mp3", "-c:a libmp3lame -b:a 128k", CLSID_KavoESParser, true},
                                         SourceCase{"a.aac", "-c:a aac", CLSID_KavoESParser},
                                         SourceCase{"a.ac3", "-c:a ac3", CLSID_KavoESParser},
                                         SourceCase{"a.m4a", "-c:a aac", CLSID_KavoMP4Splitter},
                                         SourceCase{"a.ogg", "-c:a libvorbis", CLSID_KavoOggSplitter, true},
                                         SourceCase{"a.mka", "-c:a libvorbis", CLSID_KavoMKVSplitter},
                                         SourceCase{"a.ts", "-c:a mp2", CLSID_KavoMPEG2Splitter},
                                         SourceCase{"a.flv", "-c:a libmp3lame", CLSID_KavoFLVSplitter},
                                         SourceCase{"a.avi", "-c:a libmp3lame", CLSID_AviSplitter}),
                         [](const auto& test) {
                             // Test names may hold letters, digits and underscores, so a.wav
                             // becomes a_wav.
                             std::string name = test.param.name;
                             std::ranges::replace(name, '.', '_');
                             return name;
                         });

// One row describes the chain behind the sound processor: an encoder, then a packager or a muxer
// or neither, then the writer.
struct TargetCase
{
    const char* name;
    KaAudioEncFormat format;
    bool isExact = false; // the samples come back bit by bit
    const char* codec;    // as the tool names it
    // Passed to the encoder even when it is 0, but then the size of the file isn't checked against
    // it.
    LONG bitrate = 0;
    // Takes precedence over the muxer. With neither, the encoder is connected straight to the
    // writer.
    HRESULT (IKMPCCustomFilterFactory::*packager)(IUnknown**) = nullptr;
    CLSID muxer = CLSID_NULL;
    CLSID encoder = CLSID_KaAudioEnc;
};
// The bool says whether the writer can seek. Combine pairs it with the rows, so 9 targets make 18
// tests.
class SoundTargets : public testing::TestWithParam<std::tuple<TargetCase, bool>>
{
};

// With a target that can seek and with one that can't.
TEST_P(SoundTargets, FromWave)
{
    const auto& [target, canSeek] = GetParam();
    const MediaFolder folder;
    const std::string path = folder.Make("a.wav", Song);
    MediaGraph graph;
    const CComPtr<IBaseFilter> sound =
        AddSound(graph, WideFromUtf8(path), CLSID_KavoESParser, MakePcmFormat(44100, 2, 16));
    ASSERT_TRUE(sound);
    CComPtr<IBaseFilter> last = graph.Add(target.encoder);
    ASSERT_EQ(graph.Connect(sound, last), S_OK);
    // Null for an encoder without this interface, which then runs with the settings it has. The
    // settings are made after the encoder's input is connected and before its output is.
    const CComQIPtr<IKaAudioEnc> encoder(last);
    if (encoder)
    {
        ASSERT_EQ(encoder->SetEncodingFormat(target.format), S_OK);
        ASSERT_EQ(encoder->SetBitrate(target.bitrate), S_OK);
    }
    if (target.packager || target.muxer != CLSID_NULL)
    {
        const CComPtr<IBaseFilter> next =
            target.packager ? graph.Add(MakeCustom(target.packager)) : graph.Add(target.muxer);
        ASSERT_EQ(graph.Connect(last, next), S_OK);
        // From here on last is the filter whose output goes to the writer, whether something was
        // put in between or not.
        last = next;
    }
    ASSERT_EQ(graph.Connect(last, graph.AddWriter(folder.WidePath(target.name), canSeek)), S_OK);
    ASSERT_EQ(graph.RunToEnd(), S_OK);

    const std::string out = folder.Path(target.name);
    // The tool's answer must match as a whole, for example "mp3,44100,2", so a changed rate or
    // channel count fails as well as a wrong codec.
    EXPECT_EQ(AskAbout(out, "stream=codec_name,sample_rate,channels"), std::string(target.codec) + ",44100,2");
    const std::string got = DecodeSound(out), expected = DecodeSound(path);
    // Lossless rows must give back the wave file's own samples. Since this compares whole strings,
    // it covers their length too.
    if (target.isExact)
    {
        EXPECT_TRUE(got == expected) << got.size() << " bytes, not " << expected.size();
    }
    // One frame of the codec is added in front and behind at most, and nothing is lost.
    EXPECT_GE(got.size(), expected.size());
    // 1536 frames of 4 bytes on both sides are 12288 bytes, so from 370440 up to 382728 bytes
    // pass.
    EXPECT_LE(got.size(), expected.size() + 2 * 1536 * 4);
    if (target.bitrate)
    {
        // The bits of the whole file over its 2.1 seconds, headers and added frames included,
        // hence the margin. For 128000 anything from 112640 to 143360 passes, where 33600 bytes
        // would be the exact size.
        const double bitrate = std::filesystem::file_size(out) * 8 / 2.1;
        EXPECT_NEAR(bitrate, target.bitrate, target.bitrate * 0.12);
    }
}
// Rows without a packager or a muxer write what the encoder gives as it is. The APE row replaces
// the encoder as well.
INSTANTIATE_TEST_SUITE_P(
    Formats, SoundTargets,
    testing::Combine(testing::Values(TargetCase{"a.mp3", KaAudioEnc_MP3, false, "mp3", 160000},
                                     TargetCase{"a.flac", KaAudioEnc_FLAC, true, "flac"},
                                     TargetCase{"a.ogg", KaAudioEnc_Vorbis, false, "vorbis", 128000},
                                     TargetCase{"a.ac3", KaAudioEnc_AC3, false, "ac3", 192000},
                                     TargetCase{"a.mp2", KaAudioEnc_MP2, false, "mp2", 192000},
                                     TargetCase{"a.aac", KaAudioEnc_AAC_LC, false, "aac", 128000,
                                                &IKMPCCustomFilterFactory::CreateAdtsPackager},
                                     TargetCase{"a.m4a", KaAudioEnc_AAC_HE, false, "aac", 128000, nullptr,
                                                "{00000005-E965-440D-9C3E-E04704629F99}"_guid},
                                     TargetCase{"a.aiff", KaAudioEnc_AIFF, true, "pcm_s16be", 0,
                                                &IKMPCCustomFilterFactory::CreateAiffPackager},
                                     TargetCase{"a.ape", KaAudioEnc_LPCM, true, "ape", 0, nullptr, CLSID_NULL,
                                                CLSID_KaApeEnc}),
                     testing::Bool()),
    [](const auto& test) {
        // Names must differ between the two values of the bool: a_mp3 can seek, a_mp3_in_order
        // can't.
        std::string name = std::get<0>(test.param).name;
        std::ranges::replace(name, '.', '_');
        return name + (std::get<1>(test.param) ? "" : "_in_order");
    });

// The sink is encoder and writer in one, so no writer follows it. The same graph runs twice, with
// a new file name in between.
TEST(SoundSinks, Mp3WritesItsFileItselfAndAgain)
{
    const MediaFolder folder;
    const std::string path = folder.Make("a.wav", Song);
    MediaGraph graph;
    const CComPtr<IBaseFilter> sound =
        AddSound(graph, WideFromUtf8(path), CLSID_KavoESParser, MakePcmFormat(44100, 2, 16));
    const CComPtr<IBaseFilter> queue = graph.Add(CLSID_KaAudioQueue), sink = graph.Add(CLSID_KaMP3HDEnc);
    const CComQIPtr<IKaMP3HDEnc> settings(sink);
    // The bitrate settings are made once, before the graph is connected, and must hold for both
    // files.
    ASSERT_EQ(settings->SetBitrateMode(0), S_OK);
    ASSERT_EQ(settings->SetBitrate(192000), S_OK);
    graph.Chain({sound, queue, sink});
    const CComQIPtr<IFileSinkFilter> file(sink);
    // The space is there for the URL, which writes it as %20. The file is then looked for under
    // its plain name, so the sink has to turn the URL back into a path.
    for (const char* name : {"a b.mp3", "b.mp3"})
    {
        std::wstring url;
        ASSERT_EQ(UrlCreateFromPath(folder.WidePath(name), &url), S_OK);
        ASSERT_EQ(file->SetFileName(url.c_str(), nullptr), S_OK);
        ASSERT_EQ(graph.RunToEnd(), S_OK);
        // The name is taken away before the tool reads the file and before the next turn sets
        // another.
        ASSERT_EQ(file->SetFileName(nullptr, nullptr), S_OK);
        EXPECT_EQ(AskAbout(folder.Path(name), "stream=codec_name,bit_rate"), "mp3,192000");
        // Only the length can be compared, since MP3 changes the samples. It must equal the wave
        // file's, without what the codec adds in front and behind.
        EXPECT_EQ(DecodeSound(folder.Path(name)).size(), DecodeSound(path).size());
    }
    // The folder doesn't exist, so this must fail at once and not first in a run. Any error code
    // will do.
    EXPECT_LT(file->SetFileName(folder.WidePath("missing/c.mp3").c_str(), nullptr), 0);
}

// From the middle, again from the same place, then whole: each run gives exactly its part.
int GetLargestDifference(const std::string& a, const std::string& b)
{
    int largest = 0;
    // Compares up to the end of the shorter one, so the caller has to check the lengths first. The
    // i + 1 keeps an odd last byte from being read as half a sample.
    for (size_t i = 0; i + 1 < std::min(a.size(), b.size()); i += 2)
    {
        // Copied, because the bytes of a string needn't be aligned for an int16_t.
        int16_t x = 0, y = 0;
        memcpy(&x, &a[i], 2);
        memcpy(&y, &b[i], 2);
        // The subtraction is done in int, so even 32767 - -32768 = 65535 doesn't overflow.
        largest = std::max(largest, std::abs(x - y));
    }
    return largest;
}

TEST(SoundRanges, AreExactToTheSample)
{
    const MediaFolder folder;
    const struct
    {
        SourceCase source;
        // The largest difference of two 16-bit samples is 65535, so 0xFFFF lets any samples pass
        // and leaves the length as the test.
        int difference; // of a sample, where decoders guess after a jump; Matroska counts in milliseconds
    } cases[] = {{{"a.wav", "", CLSID_KavoESParser}, 0},
                 {{"adpcm.wav", "-c:a adpcm_ima_wav", CLSID_KavoESParser}, 0},
                 {{"a.dts", "-c:a dca -strict -2", CLSID_KavoESParser}, 0},
                 {{"flac.ogg", "-c:a flac", CLSID_KavoOggSplitter}, 0},
                 {{"a.flac", "-sample_fmt s16", CLSID_KavoESParser}, 0},
                 {{"a.mp3", "-b:a 128k", CLSID_KavoESParser}, 0},
                 {{"a.m4a", "-c:a aac", CLSID_KavoMP4Splitter}, 2000},
                 {{"a.ogg", "-c:a libvorbis", CLSID_KavoOggSplitter}, 0},
                 {{"a.mka", "-c:a aac", CLSID_KavoMKVSplitter}, 0xFFFF}};
    for (const auto& [source, difference] : cases)
    {
        SCOPED_TRACE(source.name);
        const std::string path = folder.Make(source.name, std::string(Song) + " " + source.options);
        // Decoded once from the start. The parts below are cut from it, so a run from the middle
        // is held against what the tool gives without a jump.
        const std::string whole = DecodeSource(path);
        MediaGraph graph;
        const CComPtr<IBaseFilter> sound =
            AddSound(graph, WideFromUtf8(path), source.splitter, MakePcmFormat(44100, 2, 16));
        ASSERT_TRUE(sound);
        const CComPtr<IBaseFilter> packager = graph.Add(MakeCustom(&IKMPCCustomFilterFactory::CreateWavePackager));
        // Not const, because it is replaced after each run.
        CComPtr<IBaseFilter> writer = graph.AddWriter(folder.WidePath("out.wav"));
        graph.Chain({sound, packager, writer});
        const CComQIPtr<IMediaSeeking> seeking(graph.Get());
        for (int run = 0; run < 3; ++run)
        {
            // Times are in units of 100 ns: from 1 second to 1.5 seconds in runs 0 and 1, and from
            // 0 in run 2, which must give the whole sound.
            LONGLONG start = run < 2 ? 10000000 : 0, stop = run < 2 ? 15000000 : -1;
            // Run 1 sets no positions. It must give the same part as run 0, which shows that the
            // range outlasts a run and that the source goes back to its start.
            if (run != 1)
            {
                ASSERT_EQ(seeking->SetPositions(&start, 1, &stop, 1), S_OK);
            }
            ASSERT_EQ(graph.RunToEnd(), S_OK);
            // One second is 44100 * 4 = 176400 bytes in, and the half second that follows is 22050
            // * 4 = 88200 bytes long.
            const std::string part = run < 2 ? whole.substr(44100 * 4, 22050 * 4) : whole;
            const std::string got = DecodeSound(folder.Path("out.wav"));
            // Must stop here on a wrong length, as GetLargestDifference looks no further than the
            // shorter sound.
            ASSERT_EQ(got.size(), part.size()) << "run " << run;
            EXPECT_LE(GetLargestDifference(got, part), difference) << "run " << run;
            // Taking the old writer out of the graph also disconnects it from the packager, whose
            // output the new one needs. The file is written anew under the same name, while the
            // source and the processor stay connected.
            graph->RemoveFilter(writer);
            writer = graph.AddWriter(folder.WidePath("out.wav"));
            graph.Chain({packager, writer});
        }
    }
}

TEST(AsfReader, ReadsPathsAndAddressedStreams)
{
    const MediaFolder folder;
    const std::string path = folder.Make("a.wma", std::string(Song) + " -c:a wmav2");
    // The first turn loads the file by its path. The second hides it behind a stream and loads it
    // by the address that the provider gives out for that stream.
    for (const bool isAddressed : {false, true})
    {
        MediaGraph graph;
        const CComPtr<IBaseFilter> reader = graph.Add(CLSID_WMAsfReader);
        CComBSTR address(WideFromUtf8(path));
        CComPtr<IKMStreamAddressProvider> provider;
        if (isAddressed)
        {
            CComPtr<IStream> stream;
            ASSERT_EQ(SHCreateStreamOnFileW(WideFromUtf8(path).c_str(), STGM_READ, &stream), S_OK);
            ASSERT_EQ(provider.CoCreateInstance(CLSID_KMStreamAddressProvider), S_OK);
            ASSERT_EQ(provider->GetAddressForStream(stream, &address), S_OK);
        }
        const CComQIPtr<IFileSourceFilter> file(reader);
        ASSERT_EQ(file->Load(address, nullptr), S_OK);
        // Released right after Load, so the reader has to get on without the test's hold on the
        // provider. In the turn with a path it is null and this does nothing.
        provider.Release();
        const CComPtr<IPin> decoded = Decode(graph.Get(), graph.GetPin(reader, PINDIR_OUTPUT));
        ASSERT_TRUE(decoded);
        const CComPtr<IBaseFilter> packager = graph.Add(MakeCustom(&IKMPCCustomFilterFactory::CreateWavePackager));
        // No sound processor here: the wave file gets what the decoder gives, in the decoder's own
        // format.
        ASSERT_EQ(graph->ConnectDirect(decoded, graph.GetPin(packager, PINDIR_INPUT), nullptr), S_OK);
        graph.Chain({packager, graph.AddWriter(folder.WidePath("out.wav"))});
        ASSERT_EQ(graph.RunToEnd(), S_OK);
        EXPECT_TRUE(DecodeSound(folder.Path("out.wav")) == DecodeSound(path));
        // A fresh reader, as the first has its file already. An address that is made up must be
        // refused by Load itself.
        EXPECT_LT(CComQIPtr<IFileSourceFilter>(graph.Add(CLSID_WMAsfReader))->Load(L"http://localhost/1", nullptr), 0);
    }
}

// Counts up in the first channel and down in the second.
class CountingSequence : public CComObjectRoot, public IKMMAAudioSampleSequence
{
public:
    BEGIN_COM_MAP(CountingSequence)
    COM_INTERFACE_ENTRY(IKMMAAudioSampleSequence)
    END_COM_MAP()
    static constexpr LONGLONG Length = 30000;

    HRESULT GetFormat(LONG* sampleRate, LONG* channels, LONG* bitsPerSample) override
    {
        *sampleRate = 44100;
        *channels = 2;
        *bitsPerSample = 16;
        return S_OK;
    }
    // Gives as many frames as are left when fewer than asked for, and 0 at the end. That is still
    // S_OK: the end shows in the count and in IsEndOfSequence.
    HRESULT Read(LONG frames, IUnknown* sample, LONG* read) override
    {
        BYTE* data = nullptr;
        // A plain cast without QueryInterface, so the caller has to pass the object's IMediaSample
        // pointer. No reference is taken and none has to be released.
        static_cast<IMediaSample*>(sample)->GetPointer(&data);
        *read = static_cast<LONG>(std::min<LONGLONG>(frames, Length - m_position));
        for (LONG i = 0; i < *read; ++i, ++m_position)
        {
            // Positions end at 29999, so both values fit into 16 bits. Frame 5 is the pair 5 and
            // -5, and a lost, doubled or swapped sample shows at once.
            const int16_t values[] = {static_cast<int16_t>(m_position), static_cast<int16_t>(-m_position)};
            memcpy(data + i * 4, values, 4);
        }
        return S_OK;
    }
    HRESULT SetPosition(LONGLONG position) override
    {
        // In frames, not bytes. Read and IsEndOfSequence count on a position from 0 to Length.
        m_position = position;
        return S_OK;
    }
    HRESULT GetPosition(LONGLONG* position) override
    {
        *position = m_position;
        return S_OK;
    }
    HRESULT GetLength(LONGLONG* length) override
    {
        *length = Length;
        return S_OK;
    }
    // Needs VARIANT_TRUE, which is -1 and not 1.
    HRESULT IsEndOfSequence(VARIANT_BOOL* end) override
    {
        *end = m_position == Length ? VARIANT_TRUE : VARIANT_FALSE;
        return S_OK;
    }

private:
    LONGLONG m_position = 0;
};

TEST(LpcmSource, ReadsSequencesAndRawFiles)
{
    const MediaFolder folder;
    // The same 30000 frames as CountingSequence gives, 120000 bytes. They serve as the contents of
    // the raw file and as the result of both turns.
    std::string expected;
    for (int i = 0; i < CountingSequence::Length; ++i)
    {
        const int16_t values[] = {static_cast<int16_t>(i), static_cast<int16_t>(-i)};
        expected.append(reinterpret_cast<const char*>(values), 4);
    }
    // The stream is a temporary, closed at the end of this statement, so the file is complete
    // before the source loads it.
    std::ofstream(folder.Path("a.raw"), std::ios::binary) << expected;
    for (const bool isFile : {false, true})
    {
        MediaGraph graph;
        const CComPtr<IBaseFilter> source = graph.Add(MakeCustom(&IKMPCCustomFilterFactory::CreateMultipleAudioSource));
        if (isFile)
        {
            ASSERT_EQ(CComQIPtr<IFileSourceFilter>(source)->Load(folder.WidePath("a.raw").c_str(), nullptr), S_OK);
        }
        else
        {
            CComObjectNoLock<CountingSequence>* sequence = nullptr;
            ASSERT_EQ(CComObjectNoLock<CountingSequence>::Construct(&sequence), S_OK);
            ASSERT_EQ(CComQIPtr<IKMLpcmSourceSequence>(source)->SetSequence(sequence), S_OK);
        }
        // Raw samples carry no header, so rate, channels and bits have to be told before the
        // source is connected. They are the same ones that the sequence reports.
        const CComQIPtr<IKMLpcmSourceFormat> format(source);
        ASSERT_EQ(format->SetSampleRate(44100), S_OK);
        ASSERT_EQ(format->SetChannels(2), S_OK);
        ASSERT_EQ(format->SetBitsPerSample(16), S_OK);
        const CComPtr<IBaseFilter> packager = graph.Add(MakeCustom(&IKMPCCustomFilterFactory::CreateWavePackager));
        graph.Chain({source, packager, graph.AddWriter(folder.WidePath("out.wav"))});
        ASSERT_EQ(graph.RunToEnd(), S_OK);
        EXPECT_TRUE(DecodeSound(folder.Path("out.wav")) == expected);
    }
}

// Some silence, whose length is told or guessed.
class Silence final : public CMediaSplitter
{
public:
    Silence(AVCodecID codec, REFERENCE_TIME length, bool isGuess)
        : CMediaSplitter(L"Silence", nullptr, CLSID_NULL, false)
    {
        CStreamParameters parameters;
        parameters->codec_type = AVMEDIA_TYPE_AUDIO;
        parameters->codec_id = codec;
        parameters->format = AV_SAMPLE_FMT_S16;
        parameters->sample_rate = 44100;
        parameters->bits_per_coded_sample = 16;
        av_channel_layout_default(&parameters->ch_layout, 2);
        // The time base is 1/44100, so times count in frames.
        EXPECT_EQ(AddOutput(L"Sound", StreamFromParameters(*parameters, {1, 44100})), S_OK);
        SetDuration(length, isGuess);
    }

protected:
    // One packet of 4000 bytes, 1000 frames or about 23 ms, whatever length was told. A day of
    // sound can thus be announced without being written.
    HRESULT Read(int* output, MediaUnit* unit) override
    {
        *output = 0;
        PacketPtr packet = Media::NewPacket();
        Media::Check(av_new_packet(packet.get(), 4000));
        memset(packet->data, 0, 4000);
        *unit = MediaUnit(std::move(packet), {1, 44100});
        // The exchange returns the old value, so the first call gives S_OK and later ones S_FALSE.
        return std::exchange(m_hasEnded, true) ? S_FALSE : S_OK;
    }
    HRESULT Seek(REFERENCE_TIME) override { return E_NOTIMPL; }

private:
    bool m_hasEnded = false;
};

TEST(Packagers, KeepRoomForALargeFileAndRefuseNoneWhereTheLengthIsAGuess)
{
    // A day at 176400 bytes a second is about 15.2 billion bytes, far beyond the 4294967295 that a
    // 32-bit chunk size can hold.
    constexpr REFERENCE_TIME Second = 10'000'000, Day = 86400 * Second;
    constexpr auto wave = &IKMPCCustomFilterFactory::CreateWavePackager;
    constexpr auto aiff = &IKMPCCustomFilterFactory::CreateAiffPackager;
    const struct
    {
        HRESULT (IKMPCCustomFilterFactory::*packager)(IUnknown**);
        REFERENCE_TIME length;
        bool isGuess;
        // Of the run, not of connecting: a length that is known to be too large must stop the
        // graph with this error.
        HRESULT result;
        // A wave file of guessed length starts with a JUNK chunk even for one second, since the
        // guess may be too low. With a sure length the format comes first.
        const char* first; // part of the file
    } cases[] = {{wave, Second, true, S_OK, "JUNK"},
                 {wave, Second, false, S_OK, "fmt "},
                 {aiff, Day, true, S_OK, "COMM"},
                 {aiff, Day, false, HRESULT_FROM_WIN32(ERROR_FILE_TOO_LARGE), ""}};
    const MediaFolder folder;
    for (const auto& row : cases)
    {
        SCOPED_TRACE(&row - cases);
        MediaGraph graph;
        // The codec must fit the container: WAV holds little-endian samples, AIFF big-endian ones.
        const CComPtr<IBaseFilter> source(
            new Silence(row.packager == wave ? AV_CODEC_ID_PCM_S16LE : AV_CODEC_ID_PCM_S16BE, row.length, row.isGuess));
        graph.Chain({graph.Add(source), graph.Add(MakeCustom(row.packager)), graph.AddWriter(folder.WidePath("out"))});
        ASSERT_EQ(graph.RunToEnd(), row.result);
        if (SUCCEEDED(row.result))
        {
            // The first 12 bytes are the outer chunk's name, its size and the form type, so the
            // name of the first inner chunk is at 12.
            EXPECT_EQ(ReadBytes(folder.Path("out")).substr(12, 4), row.first);
        }
    }
}

// A format that can't be converted, as damaged files have it, is refused each time, and others still pass.
TEST(SoundChain, GoesOnBehindAnImpossibleFormat)
{
    Media::SoundChain chain({.sampleFormat = AV_SAMPLE_FMT_S16P, .channels = 2}, {}, 1152);
    // The impossible format comes twice in a row, so that its second frame isn't taken for one the
    // chain already knows. The mono frame then has to pass in the same chain.
    for (const auto& [channels, isPossible] : {std::pair{230, false}, {230, false}, {1, true}})
    {
        const FramePtr frame = Media::NewFrame();
        frame->format = AV_SAMPLE_FMT_S16;
        frame->sample_rate = 44100;
        frame->nb_samples = 2000;
        av_channel_layout_default(&frame->ch_layout, channels);
        // The buffer's size follows from the format, the channels and the number of samples, so
        // these must be set before.
        ASSERT_GE(av_frame_get_buffer(frame.get(), 0), 0);
        EXPECT_EQ(SUCCEEDED(chain.Put(frame.get(), {1, 44100})), isPossible);
    }
    FramePtr converted;
    // The mono frame alone must be enough for output. Its 2000 samples are more than the 1152
    // given to the chain.
    EXPECT_EQ(chain.Take(&converted), S_OK);
}

TEST(SoundChain, TakesEachChannelToItsSpeakers)
{
    constexpr uint64_t Mono = AV_CH_LAYOUT_MONO, Stereo = AV_CH_LAYOUT_STEREO, Bass = AV_CH_LAYOUT_2POINT1,
                       Three = AV_CH_LAYOUT_SURROUND, Film = AV_CH_LAYOUT_5POINT1_BACK, Unknown = 0;
    // Left in stereo gets front left at 1 and centre and back left at 0.707 each, 2.414 together.
    // Dividing by that gives 0.414, and the centre comes to 0.414 * 0.707 = 0.293.
    constexpr float Loudest = 1 / (1 + 2 * static_cast<float>(M_SQRT1_2)); // so that all of them together fit
    const struct
    {
        int channels, channel; // the one that sounds
        // As channel masks. A source of 0 means that the speakers are not known: the row's three
        // channels then keep their places.
        uint64_t source, target;
        // The level at each speaker of the target, in order. Its length also sets the chain's
        // channel count, so silent speakers must be listed too. Bass has no place in stereo, hence
        // the row of two zeros.
        std::vector<float> expected;
    } cases[] = {
        {1, 0, Mono, Stereo, {1, 1}},
        {1, 0, Mono, Film, {0, 0, 1, 0, 0, 0}},
        {2, 0, Stereo, Mono, {0.5}},
        {2, 1, Stereo, Film, {0, 1, 0, 0, 0, 0}},
        {6, 0, Film, Stereo, {Loudest, 0}},
        {6, 2, Film, Stereo, {Loudest * static_cast<float>(M_SQRT1_2), Loudest * static_cast<float>(M_SQRT1_2)}},
        {6, 2, Film, Three, {0, 0, 1 / (1 + static_cast<float>(M_SQRT1_2))}},
        {3, 2, Bass, Three, {0, 0, 1}},
        {3, 2, Bass, Stereo, {0, 0}},
        {3, 2, Unknown, Three, {0, 0, 1}},
        {3, 2, Unknown, Film, {0, 0, 1, 0, 0, 0}},
    };
    for (const auto& row : cases)
    {
        SCOPED_TRACE(&row - cases);
        const int speakers = static_cast<int>(row.expected.size());
        Media::SoundChain chain({AV_SAMPLE_FMT_FLT, 48000, speakers, row.target});
        // Starts as a bare count of channels without speakers, which is what the rows with an
        // unknown source need. A mask replaces it.
        AVChannelLayout layout{AV_CHANNEL_ORDER_UNSPEC, row.channels};
        if (row.source)
            av_channel_layout_from_mask(&layout, row.source);
        const FramePtr frame = Media::NewSilence(AV_SAMPLE_FMT_FLT, 48000, layout, 1);
        // The samples are interleaved, so in a frame of one sample the index is the channel. With
        // a single 1 among zeros, the output shows directly how much of that channel goes to each
        // speaker.
        reinterpret_cast<float*>(frame->data[0])[row.channel] = 1;
        FramePtr mixed;
        ASSERT_EQ(chain.Put(frame.get(), {1, 48000}), S_OK);
        ASSERT_EQ(chain.Take(&mixed), S_OK);
        for (int i = 0; i < speakers; ++i)
            EXPECT_NEAR(reinterpret_cast<float*>(mixed->data[0])[i], row.expected[static_cast<size_t>(i)], 0.001) << i;
    }
}
} // namespace
