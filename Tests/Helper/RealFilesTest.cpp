// The toolkit with the real filters: from a file to the samples in it.
#include "Helper/Decoding.h"
#include "Helper/SourceFilters.h"
#include "Support/FakeFilters.h"
#include "Support/TempFolder.h"
#include "Support/FakeStreams.h"
#include "Support/Waiting.h"

#include <KavoFilters.h>

using namespace DirectShowHelper;

namespace
{
// Copies the value as it lies in memory, which is the little-endian order RIFF needs only on a
// little-endian machine. T must be trivially copyable.
template <class T> void Append(std::string& bytes, T value)
{
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// Gives 200000 bytes. The products fit an int and wrap when cut to 16 bits: sample 5 is 39595 -
// 65536 = -25941. The pattern repeats only after 65536 samples, so lost or shifted ones show in a
// comparison.
std::string Samples()
{
    std::string samples;
    for (int i = 0; i < 100'000; ++i)
        Append(samples, static_cast<int16_t>(i * 7919));
    return samples;
}

// Stereo, 16 bits, 44100 Hz.
std::string WaveFile()
{
    const std::string samples = Samples();
    std::string bytes = "RIFF";
    // The RIFF size leaves out its own first 8 bytes: 4 for WAVE, 24 for the format chunk and 8
    // for the head of the data chunk make 36, here 200036 in all.
    Append(bytes, static_cast<uint32_t>(36 + samples.size()));
    bytes += "WAVEfmt ";
    Append(bytes, uint32_t{16});
    // The 32-bit fields are given as two halves, the low one first: 45328 + 2 * 65536 = 176400,
    // which is 44100 * 4.
    for (const uint16_t value : {1, 2, 44100, 0, 45328, 2, 4, 16}) // 176400 bytes a second
        Append(bytes, value);
    bytes += "data";
    Append(bytes, static_cast<uint32_t>(samples.size()));
    return bytes + samples;
}

// Runs the sound into a Wave file in memory and gives its samples.
std::string Transcode(IStream* stream, const wchar_t* path, const wchar_t* mediaType)
{
    // The checks in this function are EXPECT, as ASSERT can only be used where nothing is
    // returned.
    TestGraph test;
    const CComPtr<IGraphBuilder> graph = test.graph;
    CComPtr<IBaseFilter> source;
    CComPtr<IPin> coded, decoded;
    EXPECT_EQ(AddSourceFilterToGraph(graph, stream, path, mediaType, nullptr, &source), S_OK);
    EXPECT_EQ(FindFirstAudioPin(source, PINDIR_OUTPUT, 0, &coded), S_OK);
    EXPECT_EQ(DecodeAudio(graph, EKAD_NoSoundProcessor, coded, &decoded), S_OK);

    CComPtr<IKMPCCustomFilterFactory> factory;
    CComPtr<IUnknown> packager, writer;
    EXPECT_EQ(factory.CoCreateInstance(CLSID_KMPCCustomFilterFactory), S_OK);
    EXPECT_EQ(factory->CreateWavePackager(&packager), S_OK);
    EXPECT_EQ(factory->CreateCustomFileWriterFilter(&writer), S_OK);
    const CComQIPtr<IBaseFilter> packagerFilter(packager), writerFilter(writer);
    EXPECT_EQ(graph->AddFilter(packagerFilter, L"Packager"), S_OK);
    EXPECT_EQ(graph->AddFilter(writerFilter, L"Writer"), S_OK);
    EXPECT_EQ(ConnectPinToFirstUnconnectedPinByMajorType(graph, decoded, packagerFilter, GUID_NULL), S_OK);
    EXPECT_EQ(ConnectFirstUnconnectedPinsByMajorTypeDirect(graph, packagerFilter, GUID_NULL, writerFilter, GUID_NULL),
              S_OK);

    CComPtr<IStream> target;
    EXPECT_EQ(CreateStreamOnHGlobal(nullptr, TRUE, &target), S_OK);
    // The writer needs its target before the graph runs.
    EXPECT_EQ(CComQIPtr<ICustomKavoDigitalFileWriterSink>(writer)->SetSinkStream(target), S_OK);
    const CComQIPtr<IMediaControl> control(graph);
    EXPECT_EQ(control->Run(), S_OK);
    LONG code = 0;
    LONG_PTR first = 0, second = 0;
    // Waits for the first event only, so another one before the end of the stream would fail the
    // next check.
    EXPECT_EQ(CComQIPtr<IMediaEvent>(graph)->GetEvent(&code, &first, &second, Patience), S_OK);
    EXPECT_EQ(code, EC_COMPLETE);
    EXPECT_EQ(control->Stop(), S_OK);

    const std::string file = BytesOf(target);
    // Skips the marker and the 4 bytes of the chunk's size. Without a marker the whole output
    // comes back, so the caller's comparison fails and shows it.
    const size_t data = file.find("data");
    return data == std::string::npos ? file : file.substr(data + 8);
}
} // namespace

TEST(RealFiles, TheSamplesComeOutBitByBitHoweverTheFileIsGiven)
{
    const TempFolder folder;
    // Blanks, # and % would be changed if the path were treated as a URL, and the extension is
    // wrong for a Wave file, so it must not settle the format.
    const std::wstring path = folder.Write(L"a # 100% \u00e4.mp4", WaveFile());
    CComPtr<IStream> stream;
    ASSERT_EQ(SHCreateStreamOnFileW(path.c_str(), STGM_READ, &stream), S_OK);
    EXPECT_EQ(Transcode(nullptr, path.c_str(), nullptr), Samples());
    EXPECT_EQ(Transcode(stream, nullptr, L"audio/wav"), Samples());
    // The stream has been read by the call before, so this also needs the source to begin at its
    // start again.
    EXPECT_EQ(Transcode(stream, path.c_str(), L"CONTAINER.WAVE{AUDIO.PCM}"), Samples());
}

TEST(RealFiles, WhatIsNoMediaFileLeavesTheGraphEmpty)
{
    const TempFolder folder;
    for (const std::wstring& path : {folder.Write(L"empty.mp3", ""), folder.Write(L"text.mp3", "Dear Sir or Madam"),
                                     folder / L"missing.mp3", WideFromUtf8(folder.Path().native())})
    {
        TestGraph graph;
        CComPtr<IBaseFilter> source;
        EXPECT_TRUE(FAILED(AddSourceFilterToGraph(graph.graph, nullptr, path.c_str(), nullptr, nullptr, &source)));
        EXPECT_EQ(source.p, nullptr);
        // A source that was added before the failure has to be taken out again.
        EXPECT_TRUE(graph.Names().empty());
    }
}
