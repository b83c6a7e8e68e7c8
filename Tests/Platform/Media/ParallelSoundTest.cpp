// Sound that is encoded in stretches, against that of one encoder.
#include "Media/FileMuxer.h"
#include "Media/ParallelSoundEncoder.h"
#include "Media/SoundJoints.h"
#include "Support/MediaGraph.h"
#include "Support/TempFolder.h"

#include <KavoEncoder.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <future>
#include <random>

using namespace Media;

namespace
{
// One row of parameters from which a test makes its sound and opens its encoder. The lengths below
// count samples per channel, whereas Samples is interleaved, so an index into it is such a length
// times the channels.
struct Case
{
    const char* name;
    AVCodecID codec;
    KoEncBitrateMode mode;
    int bitrate, rate, channels;
    double quality = -1;

    bool IsMp3() const { return codec == AV_CODEC_ID_MP3; }
    size_t FrameSize() const { return !IsMp3() ? 1024 : rate < 32000 ? 576 : 1152; }
    // At 44100 Hz, 768 MP3 frames of 1152 are 884736 samples, about 20 seconds, and 432 AAC frames
    // of 1024 are 442368, about 10. The tests place clicks and measure noise at multiples of this.
    size_t Stretch() const { return FrameSize() * (IsMp3() ? 768 : 432); }
    // Two and a quarter stretches have borders at one and at two. The odd 77 samples leave the
    // last frame partly filled: AAC gets 972 whole frames and 77 samples more.
    size_t Length() const { return Stretch() * 9 / 4 + 77; } // with two joints
};
void PrintTo(const Case& row, std::ostream* out)
{
    *out << row.name;
}
using Samples = std::vector<int16_t>;

// Tones under noise, with clicks on the borders of the stretches and all through their overlaps.
Samples MakeSound(const Case& row, size_t length)
{
    // The default seed gives the same noise on each call, so files that are encoded in different
    // ways can be compared byte by byte.
    std::minstd_rand random;
    Samples sound;
    for (size_t i = 0; i < length; ++i)
    {
        // The remainder within the stretch is taken first, so a click of 12 samples begins exactly
        // at each border and then every 5003 samples. As 5003 is no multiple of a frame, the
        // clicks fall on changing places in the frames.
        const bool isClick = i % row.Stretch() % 5003 < 12;
        for (int channel = 0; channel < row.channels; ++channel)
        {
            const double tone = 5000 * std::sin(static_cast<double>(i) * (0.06 + 0.03 * channel));
            // The peak is 5000 + 599 + 20000 = 25599, which still fits into 16 bits.
            sound.push_back(static_cast<int16_t>(tone + static_cast<double>(random() % 600) + (isClick ? 20000 : 0)));
        }
    }
    return sound;
}

// Struck strings: a note each half second, whose overtones fade.
Samples MakeStrings(const Case& row, size_t length)
{
    Samples sound;
    for (size_t i = 0; i < length; ++i)
    {
        // The age runs from 0 to just below half a second and then starts anew with the next note.
        // Five pitches take turns, from 0.04 to 0.06 radians per sample.
        const size_t half = static_cast<size_t>(row.rate) / 2;
        const double age = static_cast<double>(i % half) / row.rate,
                     step = 0.04 + 0.005 * static_cast<double>(i / half % 5);
        for (int channel = 0; channel < row.channels; ++channel)
        {
            double sum = 0;
            // Overtone n starts at 1/n and fades at the rate 1 + n, so the high ones go first.
            // Twelve such starts add up to about 3.1, which keeps 10000 times the sum below 32767.
            // The second channel is 1% higher, so the two differ.
            for (int overtone = 1; overtone <= 12; ++overtone)
                sum += std::exp(-age * (1 + overtone)) / overtone *
                       std::sin(static_cast<double>(i) * step * overtone * (1 + 0.01 * channel));
            sound.push_back(static_cast<int16_t>(10000 * sum));
        }
    }
    return sound;
}

// The tests pass 0 cores for the one encoder that serves as reference, and 1 or 8 for sound in
// stretches.
HRESULT Open(ParallelSoundEncoder& encoder, const Case& row, int cores)
{
    return encoder.Open({.codec = row.codec, .bitrate = row.bitrate, .mode = row.mode, .quality = row.quality},
                        {AV_SAMPLE_FMT_S16, row.rate, row.channels}, 16, cores);
}
// This format keeps all channels interleaved in the first plane, so a single copy fills the frame.
// The samples must be a whole multiple of the channels, or the copy would be longer than the
// frame.
FramePtr MakeFrame(const Case& row, std::span<const int16_t> samples)
{
    AVChannelLayout layout{};
    av_channel_layout_default(&layout, row.channels);
    FramePtr frame = NewSilence(AV_SAMPLE_FMT_S16, row.rate, layout, static_cast<int>(samples.size()) / row.channels);
    std::memcpy(frame->data[0], samples.data(), samples.size_bytes());
    return frame;
}

// The bytes of the file.
std::string Encode(const Case& row, std::span<const int16_t> sound, int cores, const std::string& path)
{
    ParallelSoundEncoder encoder;
    FileMuxer muxer;
    AVIOContext* file = nullptr;
    CStreamParameters parameters;
    int stream = 0;
    // The function returns a value, so it can't use ASSERT, which needs a void one. A failure here
    // is noted and the work goes on.
    EXPECT_EQ(Open(encoder, row, cores), S_OK);
    Check(avio_open(&file, path.c_str(), AVIO_FLAG_WRITE));
    Check(avcodec_parameters_from_context(parameters.Get(), &encoder.Codec()));
    EXPECT_EQ(muxer.Create(row.IsMp3() ? "mp3" : "mp4", file, true), S_OK);
    EXPECT_EQ(muxer.AddStream(*parameters, encoder.TimeBase(), &stream), S_OK);
    for (bool isEnd = false; !isEnd;)
    {
        // 9000 values divide evenly among 1, 2 or 6 channels, so no part splits a sample. They
        // don't match the codecs' frames: 4500 stereo samples are 4.4 AAC frames, and the encoder
        // has to gather whole ones itself.
        const auto part = sound.first(std::min<size_t>(sound.size(), 9000));
        sound = sound.subspan(part.size());
        // The empty part after the last sound becomes a null frame, which tells the encoder that
        // this is the end. The loop below then runs once more and collects what was held back
        // until then.
        isEnd = part.empty();
        EXPECT_EQ(encoder.Put(isEnd ? nullptr : MakeFrame(row, part).get(), MediaTimeBase), S_OK);
        for (PacketPtr packet; encoder.Take(&packet) == S_OK;)
            EXPECT_EQ(muxer.Write(stream, std::move(packet), encoder.TimeBase()), S_OK);
    }
    EXPECT_EQ(muxer.Finish(), S_OK);
    // Finish still writes through this file, so it is closed afterwards. Closing flushes the
    // buffer, without which the bytes read next could lack their end.
    avio_closep(&file);
    return ReadBytes(path);
}

Samples DecodeStrictly(const std::string& path)
{
    // With "explode", ffmpeg gives up at damage that it would otherwise conceal, so a bad joint
    // shows as missing sound in the comparisons of size.
    const std::string bytes = RunTool("ffmpeg -nostdin -v error -err_detect explode -i '" + path + "' -f s16le -");
    Samples sound(bytes.size() / 2);
    std::memcpy(sound.data(), bytes.data(), sound.size() * 2);
    return sound;
}

// In dB.
double GetNoise(const Samples& source, const Samples& decoded, size_t first, size_t count)
{
    // The sum starts at 1 so that equal sounds give 0 dB and not the logarithm of zero. It isn't
    // divided by the count, so only results over equally many values can be compared; twice the
    // error energy is 3 dB more. The range counts interleaved values and must lie within both
    // sounds.
    double sum = 1;
    for (size_t i = first; i < first + count; ++i)
        sum += std::pow(source[i] - decoded[i], 2);
    return 10 * std::log10(sum);
}
// Of the worst frame around the overlap that begins at a border.
double GetWorstNoise(const Case& row, const Samples& source, const Samples& decoded, size_t border)
{
    const size_t channels = static_cast<size_t>(row.channels), frame = row.FrameSize() * channels;
    double worst = 0;
    // The 50 frames reach from five before the border to 44 behind it. For stereo AAC, the border
    // at sample 442368 is index 884736, and the first frame measured begins 5 * 2048 earlier, at
    // 874496. A border must therefore lie at least five frames into the sound.
    for (size_t i = 0; i < 50; ++i)
        worst = std::max(worst, GetNoise(source, decoded, border * channels + i * frame - 5 * frame, frame));
    return worst;
}

// The names become parts of the tests' names through PrintTo, so they have to be unique and
// consist of letters and digits only. The MP3 rows lie on both sides of the 32000 Hz at which the
// frame size changes.
constexpr Case Cases[] = {
    {"Mp3Constant", AV_CODEC_ID_MP3, KoEncBitrate_Constant, 128000, 44100, 2},
    {"Mp3ConstantLowRate", AV_CODEC_ID_MP3, KoEncBitrate_Constant, 64000, 22050, 2},
    {"Mp3AverageMono", AV_CODEC_ID_MP3, KoEncBitrate_Average, 80000, 48000, 1},
    {"Mp3Variable", AV_CODEC_ID_MP3, KoEncBitrate_Variable, 0, 32000, 2},
    {"Mp3VariableLowRateMono", AV_CODEC_ID_MP3, KoEncBitrate_Variable, 0, 24000, 1},
    {"AacConstant", AV_CODEC_ID_AAC, KoEncBitrate_Constant, 128000, 44100, 2},
    {"AacAverageMono", AV_CODEC_ID_AAC, KoEncBitrate_Average, 48000, 22050, 1},
    {"AacVariable", AV_CODEC_ID_AAC, KoEncBitrate_Variable, 0, 48000, 2},
};
// These go by position: a row inserted before either of them makes the references name another
// case.
constexpr const Case &Mp3 = Cases[0], &Aac = Cases[5];

class ParallelSound : public testing::TestWithParam<Case>
{
};
INSTANTIATE_TEST_SUITE_P(, ParallelSound, testing::ValuesIn(Cases), testing::PrintToStringParamName());

TEST_P(ParallelSound, IsAsGoodAsThatOfOneEncoderOnAnyNumberOfCores)
{
    const Case& row = GetParam();
    const MediaFolder folder;
    const std::string path = folder.Path("joined"), singlePath = folder.Path("single");
    const Samples source = MakeSound(row, row.Length());
    const std::string single = Encode(row, source, 0, singlePath), joined = Encode(row, source, 8, path);
    // If no joint were made, the files would be equal and the comparisons below would hold without
    // testing anything.
    EXPECT_TRUE(joined != single);
    // The number of cores may change the speed but not one byte, so the joints can't depend on
    // which stretch is done first.
    EXPECT_TRUE(joined == Encode(row, source, 1, folder.Path("slow")));
    EXPECT_NEAR(static_cast<double>(joined.size()) / static_cast<double>(single.size()), 1, 0.015);

    const Samples decoded = DecodeStrictly(path), singleDecoded = DecodeStrictly(singlePath);
    // The noise is measured at the same index in source and result, so a wrong length has to end
    // the test before that.
    ASSERT_EQ(decoded.size(), singleDecoded.size());
    if (row.IsMp3())
    {
        // The decoder returns exactly the source's length only if the file tells it how much delay
        // and padding to cut, and the joined file must tell this for the whole sound.
        ASSERT_EQ(decoded.size(), source.size());
        EXPECT_EQ(RunTool("mpg123 -q -s '" + path + "'").size(), source.size() * 2);
        // mpg123 reports on stderr, hence the redirection. An empty result means that grep found
        // no complaint.
        EXPECT_EQ(RunTool("mpg123 -t '" + path + "' 2>&1 | grep -iE 'error|note|warning'"), "");
    }
    else // not every decoder minds the end of the edit list
    {
        ASSERT_GE(decoded.size(), source.size());
        EXPECT_EQ(AskAbout(path, "stream=duration_ts"), AskAbout(singlePath, "stream=duration_ts"));
        EXPECT_EQ(RunTool("faad -q -o /dev/null '" + path + "'"), "");
    }
    // One decibel more is about 26% more error energy over the whole sound. Near the borders the
    // worst single frame counts, with 2 dB allowed, as the average would hide a short disturbance.
    EXPECT_LT(GetNoise(source, decoded, 0, source.size()), GetNoise(source, singleDecoded, 0, source.size()) + 1);
    for (const size_t border : {row.Stretch(), 2 * row.Stretch()})
        EXPECT_LT(GetWorstNoise(row, source, decoded, border), GetWorstNoise(row, source, singleDecoded, border) + 2);
}

TEST(ParallelSoundEncoder, KeepsStringsAsCleanAsOneEncoder)
{
    const MediaFolder folder;
    for (const int bitrate : {96000, 192000, 256000})
    {
        const Case row{"", AV_CODEC_ID_AAC, KoEncBitrate_Constant, bitrate, 44100, 2};
        const Samples source = MakeStrings(row, row.Length());
        double noise[2] = {};
        for (const int cores : {0, 8})
        {
            Encode(row, source, cores, folder.Path("strings"));
            // Index 0 holds the noise of the one encoder, index 1 that of the stretches. The 0.5
            // dB allowed between them are about 12% of error energy.
            noise[cores > 0] = GetNoise(source, DecodeStrictly(folder.Path("strings")), 0, source.size());
        }
        EXPECT_LT(noise[1], noise[0] + 0.5) << bitrate;
    }
}

// The quality of AAC chooses a bitrate. The libraries' tool has another way of coding.
TEST(SoundEncoder, HasLessNoiseInAacThanTheLibrariesToolAtTheSameSize)
{
    // The rows must rise in quality, because each file is expected to be larger than the one
    // before.
    constexpr struct
    {
        double quality;
        int bitrate;
    } rows[] = {{0.25, 72951}, {0.5, 110851}, {1, 256000}};
    const MediaFolder folder;
    size_t size = 0;
    for (const auto& [quality, bitrate] : rows)
    {
        const Case row{"", AV_CODEC_ID_AAC, KoEncBitrate_Variable, 0, 44100, 2, quality};
        const Samples source = MakeStrings(row, 4 * 44100);
        const std::string ours = Encode(row, source, 0, folder.Path("ours"));
        // The temporary stream closes at the end of this statement, so the tool that reads the
        // file next finds it complete.
        std::ofstream(folder.Path("raw"), std::ios::binary)
            .write(reinterpret_cast<const char*>(source.data()), std::ssize(source) * 2);
        const std::string theirs = folder.Make("theirs.m4a", "-f s16le -ar 44100 -ac 2 -i '" + folder.Path("raw") +
                                                                 "' -c:a aac -b:a " + std::to_string(bitrate));
        // Less noise proves little if it is paid for with more bytes, so the size may exceed the
        // other's by 3% at most. The 3 dB below then ask for half the error energy.
        EXPECT_LT(static_cast<double>(ours.size()), 1.03 * static_cast<double>(ReadBytes(theirs).size()));
        EXPECT_LT(GetNoise(source, DecodeStrictly(folder.Path("ours")), 0, source.size()) + 3,
                  GetNoise(source, DecodeStrictly(theirs), 0, source.size()))
            << quality;
        EXPECT_GT(ours.size(), size);
        size = ours.size();
    }
}

// Loud tones take turns with noise, for which they are coded in another way.
TEST(SoundEncoder, CutsNothingOffLoudTonesInAac)
{
    constexpr struct
    {
        int channels, bitrate, rate = 44100;
        double level = 29000, pitch = 0.01;
    } rows[] = {{1, 128000}, {2, 128000}, {2, 256000}, {6, 448000}, {6, 256000, 22050, 9000, 0.0245}};
    const MediaFolder folder;
    for (const auto& [channels, bitrate, rate, level, pitch] : rows)
    {
        const Case row{"", AV_CODEC_ID_AAC, KoEncBitrate_Constant, bitrate, rate, channels};
        std::minstd_rand random;
        Samples source;
        for (int i = 0; i < 3 * rate; ++i)
        {
            for (int channel = 0; channel < channels; ++channel)
            {
                const double tone = level * std::sin(i * pitch * (1 + channel % 3));
                // Tones fill the half seconds that begin at 0, 1 and 2 seconds, noise those
                // between. The fourth channel keeps its low tone throughout, about 70 Hz at 44100
                // Hz and 86 Hz in the last row.
                const bool isNoise = i / (rate / 2) % 2 && channel != 3; // the fourth of six is for deep sound
                source.push_back(static_cast<int16_t>(isNoise ? static_cast<double>(random() % 4000) : tone));
            }
        }
        Encode(row, source, 0, folder.Path("tones"));
        const Samples decoded = DecodeStrictly(folder.Path("tones")), silence(source.size());
        const auto second = static_cast<size_t>(rate * channels);
        // Measured are 1.125 to 1.375 seconds and the same a second later, well inside the tones.
        // The noise against silence is the energy of the tone itself, so the error may be about a
        // thirtieth of it.
        for (const size_t tone : {second, 2 * second}) // without its beginning and end
            EXPECT_LT(GetNoise(source, decoded, tone + second / 8, second / 4),
                      GetNoise(source, silence, tone + second / 8, second / 4) - 15)
                << channels << " " << bitrate << " " << rate;
    }
}

TEST(SoundEncoder, KeepsTheStartOfSuddenBassInAac)
{
    constexpr Case Film{"", AV_CODEC_ID_AAC, KoEncBitrate_Constant, 448000, 48000, 6};
    const MediaFolder folder;
    Samples source(size_t{2} * Film.rate * 6);
    // One second of silence comes first, then about 45 Hz in the fourth channel alone.
    for (int i = 0; i < Film.rate; ++i)
        source[static_cast<size_t>((Film.rate + i) * 6 + 3)] = static_cast<int16_t>(13000 * std::sin(i * 0.0059));
    Encode(Film, source, 0, folder.Path("boom"));
    const Samples decoded = DecodeStrictly(folder.Path("boom")), silence(source.size());
    // The 720 samples are the first 15 ms of the bass, less than one period. An onset that is
    // smeared or comes late would miss the 20 dB, a hundredth of its energy.
    const size_t start = source.size() / 2, length = 6 * 720;
    ASSERT_GT(decoded.size(), start + length);
    EXPECT_LT(GetNoise(source, decoded, start, length), GetNoise(source, silence, start, length) - 20);
}

TEST(SoundEncoder, KeepsTonesInVorbisAtLowSampleRates)
{
    const MediaFolder folder;
    for (const auto& [rate, channels, bitrate] : {std::tuple(8000, 1, 0), {8000, 2, 64000}, {12000, 1, 48000}})
    {
        const Case row{"", AV_CODEC_ID_VORBIS, KoEncBitrate_Constant, bitrate, rate, channels};
        Samples source;
        // The integer division gives both channels of a stereo sample the same value. The tone is
        // about 1400 Hz at 8000 Hz and 2100 Hz at 12000 Hz.
        for (int i = 0; i < 2 * rate * channels; ++i)
            source.push_back(static_cast<int16_t>(30000 * std::sin(i / channels * 1.1)));
        Encode(row, source, 0, folder.Path("tone"));
        const Samples decoded = DecodeStrictly(folder.Path("tone")), silence(source.size());
        const auto second = static_cast<size_t>(rate * channels);
        ASSERT_GT(decoded.size(), 3 * second / 2);
        // The second from 0.5 to 1.5 leaves out the start and the end. 30 dB allow a thousandth of
        // the tone's energy as error.
        EXPECT_LT(GetNoise(source, decoded, second / 2, second), GetNoise(source, silence, second / 2, second) - 30)
            << rate << " " << channels;
    }
}

TEST(ParallelSoundEncoder, LeavesShortSoundInOnePiece)
{
    const MediaFolder folder;
    // The longer sound has 863 AAC frames, one short of two stretches. It passes the first border
    // and must still equal the file of one encoder.
    for (const size_t length : {size_t{10}, 2 * Aac.Stretch() - Aac.FrameSize()})
    {
        const Samples source = MakeSound(Aac, length);
        EXPECT_TRUE(Encode(Aac, source, 8, folder.Path("a")) == Encode(Aac, source, 0, folder.Path("b"))) << length;
    }
}

// Steady clicks in one channel: the two never have a common window.
TEST(ParallelSoundEncoder, GoesOnWithOneEncoderWhereThereIsNoJoint)
{
    const MediaFolder folder;
    Samples source(2 * Aac.Length());
    // Even indices are the left channel, and a step of 2048 values is 1024 samples, so each frame
    // length has one click, at the same place.
    for (size_t i = 600; i < source.size(); i += 2 * 1024)
        source[i] = 30000;
    const std::string single = Encode(Aac, source, 0, folder.Path("single"));
    for (const int cores : {1, 8})
        EXPECT_TRUE(Encode(Aac, source, cores, folder.Path("joined")) == single) << cores;
}

TEST(ParallelSoundEncoder, DoesNotWaitForAStretchWhenStopped)
{
    // The callback says from the start that the work is stopped. Take must then return E_ABORT
    // rather than wait for the stretches that Put has begun.
    ParallelSoundEncoder encoder([] { return true; });
    ASSERT_EQ(Open(encoder, Mp3, 1), S_OK);
    ASSERT_EQ(encoder.Put(MakeFrame(Mp3, MakeSound(Mp3, Mp3.Length())).get(), MediaTimeBase), S_OK);
    HRESULT hr = S_OK;
    for (PacketPtr packet; hr == S_OK;)
        hr = encoder.Take(&packet);
    EXPECT_EQ(hr, E_ABORT);
}

// A file is made in stretches, and the graph's position is that of its end; a stream waits for none.
TEST(AudioEncoderFilter, EncodesInStretchesOnlyForFiles)
{
    const MediaFolder folder;
    const Samples source = MakeSound(Mp3, Mp3.Length());
    std::ofstream(folder.Path("raw"), std::ios::binary)
        .write(reinterpret_cast<const char*>(source.data()), std::ssize(source) * 2);
    const std::string wave = folder.Make("a.wav", "-f s16le -ar 44100 -ac 2 -i '" + folder.Path("raw") + "'");
    for (const bool canSeek : {true, false})
    {
        MediaGraph graph;
        const CComPtr<IBaseFilter> splitter = graph.AddSource(WideFromUtf8(wave), CLSID_KavoESParser);
        const CComPtr<IBaseFilter> encoder = graph.Add(CLSID_KaAudioEnc);
        ASSERT_EQ(CComQIPtr<IKaAudioEnc>(encoder)->SetEncodingFormat(KaAudioEnc_MP3), S_OK);
        const CComPtr<IPin> sound = Decode(graph.Get(), MediaGraph::GetPin(splitter, PINDIR_OUTPUT));
        ASSERT_EQ(graph->ConnectDirect(sound, MediaGraph::GetPin(encoder, PINDIR_INPUT), nullptr), S_OK);
        graph.Chain({encoder, graph.AddWriter(folder.WidePath("out.mp3"), canSeek)});
        const CComQIPtr<IMediaSeeking> seeking(MediaGraph::GetPin(encoder, PINDIR_OUTPUT));

        // The future is declared after the graph and so destroyed before it. As that of std::async
        // waits for its thread, the graph outlives the run even if an assertion leaves the loop
        // body early.
        std::future<HRESULT> result = std::async(std::launch::async, [&] { return graph.RunToEnd(); });
        double lead = 0; // of the position over the file, in seconds
        for (LONGLONG position = 0; result.wait_for(std::chrono::milliseconds(5)) != std::future_status::ready;)
        {
            EXPECT_EQ(seeking->GetCurrentPosition(&position), S_OK);
            const auto bytes = static_cast<double>(std::filesystem::file_size(folder.Path("out.mp3")));
            // The position is in units of 100 ns, and at a constant bitrate the bytes tell how
            // many seconds the file holds. A position that followed the input would be ahead by a
            // stretch, about 20 seconds.
            lead = std::max(lead, static_cast<double>(position) / 1e7 - bytes * 8 / Mp3.bitrate);
        }
        ASSERT_EQ(result.get(), S_OK);
        EXPECT_TRUE(!canSeek || lead < 20) << lead; // the file has a buffer
        const std::string expected = Encode(Mp3, source, canSeek ? 8 : 0, folder.Path("expected"));
        constexpr size_t InfoFrame = 1000;
        // The start of the file may differ between the two ways of writing, so only what follows
        // the first 1000 bytes is compared, and from the end, which lets the starts differ in
        // length too.
        EXPECT_TRUE(ReadBytes(folder.WidePath("out.mp3")).ends_with(expected.substr(InfoFrame))) << canSeek;
    }
}

// The joining functions take plain packet pointers, which this class lends them while it owns the
// packets. The pointers stay valid when the vectors grow, as only the owners move, not the
// packets.
class Frames
{
public:
    void Add(const std::vector<uint8_t>& bytes)
    {
        m_owners.push_back(NewPacket());
        packets.push_back(m_owners.back().get());
        Check(av_new_packet(packets.back(), static_cast<int>(bytes.size())));
        std::ranges::copy(bytes, packets.back()->data);
    }
    // MPEG-2, mono, with 7 bytes of room. blockType 0: the long one.
    void AddMp3(uint8_t reservoir, int blockType, uint8_t fill)
    {
        // Four bytes of header and nine of side information come first, so the fill begins at byte
        // 13 and ends at 20. Bytes 9 and 10 carry the flag for a block other than the long one,
        // and its type in the top two bits.
        std::vector<uint8_t> bytes{0xFF, 0xF3, 0x10, 0xC0, reservoir, 0, 0, 0, 0, 0, 0, 0, 0};
        bytes[9] = blockType != 0;
        bytes[10] = static_cast<uint8_t>(blockType << 6);
        bytes.resize(20, fill);
        Add(bytes);
    }
    std::vector<AVPacket*> packets;

private:
    std::vector<PacketPtr> m_owners;
};

TEST(SoundJoints, AacNeedsTheSameWindowInTheFrameBefore)
{
    const std::vector<uint8_t> longSine{0x21, 0x00}, longKaiser{0x21, 0x10}, start{0x21, 0x20}, separate{0x20, 0x00};
    Frames earlier, later;
    for (const auto& frame : {longSine, start, longSine, longSine, separate, longSine})
        earlier.Add(frame);
    for (const auto& frame : {longSine, start, start, longKaiser, separate, longSine})
        later.Add(frame);
    // Before frame 2 both have the window "start". Before 3 and 4 the windows differ, and before 5
    // the channels have separate ones. Without the first two frames just these are left, so there
    // is no joint.
    EXPECT_EQ(JoinAac(earlier.packets, later.packets), 2U);
    EXPECT_EQ(JoinAac(std::span(earlier.packets).subspan(2), std::span(later.packets).subspan(2)), std::nullopt);
}

TEST(SoundJoints, Mp3NeedsTheSameBlocksAndRoomForTheReservoir)
{
    // At row 2 the later frame needs 9 bytes of reservoir and the earlier encoder left 10. Row 3
    // offers 3 bytes for 4 and has different block types, and row 4 comes right behind it.
    constexpr struct
    {
        uint8_t earlierReservoir, laterReservoir;
        int earlierType, laterType;
    } rows[] = {{0, 0, 0, 0}, {0, 0, 1, 1}, {10, 9, 2, 2}, {3, 4, 2, 3}, {5, 5, 0, 0}};
    Frames earlier, later;
    for (const auto& row : rows)
    {
        earlier.AddMp3(row.earlierReservoir, row.earlierType, 'e');
        later.AddMp3(row.laterReservoir, row.laterType, 'l');
    }
    // The reservoir begins in a frame that isn't there.
    EXPECT_EQ(JoinMp3(std::span(earlier.packets).subspan(1), std::span(later.packets).subspan(1)), std::nullopt);
    ASSERT_EQ(JoinMp3(earlier.packets, later.packets), 2U);
    const auto room = [&](size_t i) {
        return std::string(earlier.packets[i]->data + 13, earlier.packets[i]->data + 20);
    };
    // The 9 bytes of the later reservoir end right at the joint: they fill the 7 of frame 1 and
    // the last 2 of frame 0, whose other 5 stay as they were.
    EXPECT_EQ(room(0) + room(1), "eeeeelllllllll");
}
} // namespace
