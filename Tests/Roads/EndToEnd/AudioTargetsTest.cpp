// Files of all kinds into every audio format, the way a client does it.
#include "Support/Conversions.h"

#include "Interfaces/KMTProfileProperties.h"
#include "Support/MediaGraph.h"
#include "Support/ProbeFile.h"
#include "Support/ProcessState.h"

#include <cmath>
#include <memory>
#include <set>

extern "C" HRESULT DllCanUnloadNow();

namespace
{
namespace Audio = KMTAudioProperty;

// The same length stands as text in the two inputs below; the three must agree. At 44100 Hz it is
// 30870 samples.
constexpr double Seconds = 0.7;
// The two channels differ, so that swapped or mixed ones change the hash of the samples.
constexpr char Sound[] = "-f lavfi -i \"aevalsrc=0.3*sin(2000*t)+0.1*random(0)|0.3*sin(3000*t*t):s=44100:d=0.7\" ";
constexpr char Picture[] = "-f lavfi -i testsrc2=size=64x48:rate=25:duration=0.7 ";

// Goes on after a failure with whatever facts there are, so those who want a stream assert the
// number of streams first.
Media::MediaFacts Probe(const std::string& path)
{
    Media::MediaFacts facts;
    EXPECT_EQ(Media::ProbeFile(WideFromUtf8(path), &facts), S_OK) << path;
    return facts;
}
// Durations count in units of 100 ns, ten million to the second.
double LengthOf(const Media::MediaFacts& facts)
{
    return static_cast<double>(facts.duration) / 1e7;
}

struct SourceRow
{
    const char* name;
    const char* codecs;
    bool hasPicture;
    int frame;             // samples that the codec codes at once: it adds up to two of them, at either end
    bool isFilled = false; // the file tells where the sound ends in its last frame; the tool decodes all of it
};
constexpr SourceRow Sources[] = {
    {"a.wav", "", false, 0},
    {"a.aiff", "", false, 0},
    {"a.flac", "-sample_fmt s16", false, 0},
    {"a.mp3", "", false, 1152},
    {"a.aac", "", false, 1024},
    {"a.m4a", "", false, 1024, true},
    {"a.ogg", "-c:a libvorbis", false, 128},
    {"a.ac3", "", false, 1536},
    {"a.wma", "-c:a wmav2", false, 2048},
    {"a.mkv", "-c:v libx264 -c:a aac", true, 1024},
    {"a.mp4", "-c:v libx264 -c:a aac", true, 1024, true},
    {"a.mov", "-c:v mpeg4 -c:a aac", true, 1024, true},
    {"a.avi", "-c:v mpeg4 -c:a libmp3lame", true, 1152},
    {"a.flv", "-c:v flv1 -c:a libmp3lame", true, 1152},
    {"a.mpg", "-c:v mpeg2video -c:a mp2", true, 1152},
    {"a.ts", "-c:v mpeg2video -c:a mp2", true, 1152},
};

struct TargetRow
{
    const wchar_t* profileType;
    // Is added to the source's whole name, such as a.flac.mp3. The two kinds of MP3 need different
    // ones, or they would write the same file.
    const char* extension;
    const wchar_t* text; // as the probe names it
    LONG sampleRate;
    // Without compression it follows from the rest: 44100 * 2 channels * 16 bits = 1411200.
    LONGLONG bitrate; // 0: varies
    int frame;
    bool isExact; // the samples come back as they were
};
// WAVE stays first: TakeEverySource measures the length of the others against Targets[0].
constexpr TargetRow Targets[] = {
    {KMT_PROFILETYPE_AUDIO_WAVE, ".wav", L"CONTAINER.WAVE{AUDIO.PCM}", 44100, 1411200, 0, true},
    {KMT_PROFILETYPE_AUDIO_AIFF, ".aiff", L"CONTAINER.AIFF{AUDIO.PCM}", 44100, 1411200, 0, true},
    {KMT_PROFILETYPE_AUDIO_FLAC, ".flac", L"CONTAINER.FLAC{AUDIO.FLAC}", 44100, 0, 0, true},
    {KMT_PROFILETYPE_AUDIO_APE, ".ape", L"CONTAINER.APE{AUDIO.APE}", 44100, 0, 0, true},
    {KMT_PROFILETYPE_AUDIO_AAC, ".m4a", L"CONTAINER.MPEG4{AUDIO.AAC}", 48000, 0, 1024, false},
    {KMT_PROFILETYPE_AUDIO_AC3, ".ac3", L"CONTAINER.AC3{AUDIO.AC3}", 48000, 256000, 1536, false},
    {KMT_PROFILETYPE_AUDIO_MP3, ".mp3", L"CONTAINER.MP3{AUDIO.MP3}", 48000, 128000, 1152, false},
    {KMT_PROFILETYPE_AUDIO_MP3HD, ".hd.mp3", L"CONTAINER.MP3{AUDIO.MP3}", 48000, 128000, 1152, false},
    {KMT_PROFILETYPE_AUDIO_OGG_VORBIS, ".ogg", L"CONTAINER.OGG{AUDIO.VORBIS}", 44100, 128000, 2048, false},
};

TEST(AudioTargets, TakeEverySource)
{
    const MediaFolder folder;
    std::string outputs;
    // One run of the tool writes the whole list. Options stand before the output they belong to,
    // so each file repeats which inputs it takes: 0 is the sound, 1 the picture.
    for (const SourceRow& source : Sources)
        outputs += std::string(" -map 0 ") + (source.hasPicture ? "-map 1 " : "") + source.codecs + " '" +
                   folder.Path(source.name) + "'";
    ASSERT_EQ(RunTool("ffmpeg -nostdin -v error " + std::string(Sound) + Picture + outputs), "");

    // The transcoders run side by side, the jobs of each one after another.
    std::vector<std::unique_ptr<Conversions>> conversions;
    for (const SourceRow& source : Sources)
    {
        conversions.push_back(std::make_unique<Conversions>());
        for (const TargetRow& target : Targets)
        {
            ASSERT_EQ(conversions.back()->Add(folder.WidePath(source.name), target.profileType,
                                              folder.WidePath(source.name + std::string(target.extension))),
                      S_OK)
                << source.name;
        }
        conversions.back()->Start();
    }

    for (const SourceRow& source : Sources)
    {
        SCOPED_TRACE(source.name);
        // The place in the array gives the index, which works because source is a reference and no
        // copy. Nine texts are expected, one for each target.
        EXPECT_EQ(conversions[static_cast<size_t>(&source - Sources)]->Wait(),
                  std::vector<std::string>(std::size(Targets), "Finished"));
        std::string inputs = "-i '" + folder.Path(source.name) + "' ", maps = "-map 0:a ";
        const double length = LengthOf(Probe(folder.Path(source.name + std::string(Targets[0].extension))));
        // A codec that works in frames may add up to two of them: for MP3 2 * 1152 / 44100 = 0.052
        // s. Sources without frames have just the 0.1 ms for rounding.
        EXPECT_NEAR(length, Seconds, 2 * source.frame / 44100.0 + 1e-4);
        int exact = 0;
        for (const TargetRow& target : Targets)
        {
            SCOPED_TRACE(target.extension);
            const std::string path = folder.Path(source.name + std::string(target.extension));
            const Media::MediaFacts facts = Probe(path);
            EXPECT_EQ(Media::GetMediaTypeText(facts), target.text);
            ASSERT_EQ(facts.streams.size(), 1u);
            const Media::StreamFacts& stream = facts.streams[0];
            EXPECT_EQ(stream.sampleRate, target.sampleRate);
            EXPECT_EQ(stream.channels, 2);
            EXPECT_EQ(stream.bitsPerSample, target.isExact ? 16 : 0);
            if (target.bitrate)
            {
                EXPECT_EQ(stream.bitrate, target.bitrate);
            }
            // The length that counts is that of the WAVE target, so exact targets must meet it to
            // 0.1 ms. Others get two frames of their own and two of the source: AAC into MP3 has 2
            // * 1152 / 48000 + 2 * 1024 / 44100 = 0.094 s.
            const double slack =
                2.0 * target.frame / target.sampleRate + (target.isExact ? 0 : 2 * source.frame / 44100.0);
            EXPECT_NEAR(LengthOf(facts), length, slack + 1e-4);
            if (target.isExact)
            {
                inputs += "-i '" + path + "' ";
                maps += "-map " + std::to_string(++exact) + " ";
            }
        }
        // "0,a,MD5=…" for the source and each exact target
        const std::string cut = source.isFilled ? "-t " + std::to_string(Seconds) : "";
        // Decoding to the same 16-bit form comes before the hash, so the files compare by their
        // samples and not by their containers. The cut comes after the inputs and so holds for the
        // output, that is for the source and the targets alike.
        std::istringstream hashes(
            RunTool("ffmpeg -nostdin -v error " + inputs + maps + cut + " -c pcm_s16le -f streamhash -hash md5 -"));
        std::set<std::string> different;
        int count = 0;
        // Before the first comma stands the number of the stream, which would make equal hashes
        // look different. A line without a comma would throw.
        for (std::string line; std::getline(hashes, line); ++count)
            different.insert(line.substr(line.find(',')));
        // The count guards the next check: a tool that skipped a stream would still leave a single
        // hash.
        EXPECT_EQ(count, exact + 1);
        EXPECT_EQ(different.size(), 1u);
    }
}

TEST(AudioTargets, AreSourcesAgain)
{
    const MediaFolder folder;
    folder.Make("a.wav", "-f lavfi -i sine=duration=3:sample_rate=44100 -ac 2");
    Conversions there, back;
    for (const TargetRow& target : Targets)
        ASSERT_EQ(there.Add(folder.WidePath("a.wav"), target.profileType, folder.WidePath(target.extension)), S_OK);
    there.Start();
    const std::vector<std::string> finished(std::size(Targets), "Finished");
    EXPECT_EQ(there.Wait(), finished);
    const auto part = [&](const TargetRow& target) { return "part" + std::string(target.extension); };
    // Takes a second out of the middle, so that a reader has to find a place inside the sound and
    // not just start at 0. The results are WAVE, although their names still end like those of the
    // sources.
    for (const TargetRow& target : Targets)
        ASSERT_EQ(back.Add(folder.WidePath(target.extension), KMT_PROFILETYPE_AUDIO_WAVE, folder.WidePath(part(target)),
                           {}, 1.5, 2.5),
                  S_OK)
            << target.extension;
    EXPECT_EQ(back.Run(), finished);
    // The tool cuts the original at the same times: 44100 frames of four bytes, 176400 in all.
    const std::string sound = DecodeSound(folder.Path("a.wav"), "s16le", "-af atrim=1.5:2.5");
    for (const TargetRow& target : Targets)
    {
        // 0.1 ms is less than five samples, so formats with loss must hit the range as well,
        // whatever their frames.
        EXPECT_NEAR(LengthOf(Probe(folder.Path(part(target)))), 1, 1e-4) << target.extension;
        if (target.isExact)
        {
            EXPECT_TRUE(DecodeSound(folder.Path(part(target))) == sound) << target.extension;
        }
    }
}

TEST(AudioTargets, FollowTheProfile)
{
    const MediaFolder folder;
    // The hiss needs the bits that are asked for: a pure tone can't use them.
    folder.Make("a.wav", "-f lavfi -i aevalsrc='0.49*sin(2000*t)+0.01*random(0)|0':s=44100:d=3");
    // Without compression the bitrate is the product of the other numbers, such as 22050 * 2 * 8 =
    // 352800. The loudness follows from the source: the first channel peaks at 0.49 + 0.01 = 0.5
    // and the second is silent, so a mix to one channel halves it to 0.25, and an AmpFactor of 1.5
    // lifts it to 0.75.
    const struct
    {
        const wchar_t* profileType;
        Settings settings;
        LONG sampleRate, channels, bits;
        LONGLONG bitrate; // 0: any
        double loudness;  // peak of the first channel; 0: any
    } cases[] = {
        {KMT_PROFILETYPE_AUDIO_WAVE, {{Audio::SampleRate, 22050}, {Audio::BitsPerSample, 8}}, 22050, 2, 8, 352800, 0.5},
        {KMT_PROFILETYPE_AUDIO_WAVE, {{Audio::AmpFactor, 1.5}}, 44100, 2, 16, 1411200, 0.75},
        {KMT_PROFILETYPE_AUDIO_WAVE, {{Audio::Channels, 1}}, 44100, 1, 16, 705600, 0.25},
        {KMT_PROFILETYPE_AUDIO_AIFF, {{Audio::SampleRate, 48000}}, 48000, 2, 16, 1536000, 0.5},
        {KMT_PROFILETYPE_AUDIO_FLAC, {{Audio::SampleRate, 96000}, {Audio::BitsPerSample, 24}}, 96000, 2, 24, 0, 0.5},
        {KMT_PROFILETYPE_AUDIO_APE, {{Audio::SampleRate, 32000}, {Audio::BitsPerSample, 24}}, 32000, 2, 24, 0, 0.5},
        {KMT_PROFILETYPE_AUDIO_MP3, {{Audio::Bitrate, 256000}, {Audio::Channels, 1}}, 48000, 1, 0, 256000, 0.25},
        {KMT_PROFILETYPE_AUDIO_AC3, {{Audio::Channels, 1}}, 48000, 1, 0, 128000, 0.25},
        {KMT_PROFILETYPE_AUDIO_OGG_VORBIS,
         {{Audio::SampleRate, 32000}, {Audio::Bitrate, 96000}},
         32000,
         2,
         0,
         96000,
         0},
        {KMT_PROFILETYPE_AUDIO_AAC,
         {{Audio::SampleRate, 44100}, {Audio::BitrateMode, L"BitrateMode.Average"}, {Audio::Bitrate, 96000}},
         44100,
         2,
         0,
         96000,
         0},
    };
    Conversions conversions;
    // Takes the index from the address, so it needs the row itself and not a copy. The names have
    // no extension: the profile has to decide the format.
    const auto target = [&](const auto& row) { return "target" + std::to_string(&row - cases); };
    for (const auto& row : cases)
        ASSERT_EQ(
            conversions.Add(folder.WidePath("a.wav"), row.profileType, folder.WidePath(target(row)), row.settings),
            S_OK);
    EXPECT_EQ(conversions.Run(), std::vector<std::string>(std::size(cases), "Finished"));
    for (const auto& row : cases)
    {
        SCOPED_TRACE(Utf8FromWide(row.profileType));
        const std::string path = folder.Path(target(row));
        const Media::MediaFacts facts = Probe(path);
        ASSERT_EQ(facts.streams.size(), 1u);
        const Media::StreamFacts& stream = facts.streams[0];
        EXPECT_EQ(stream.sampleRate, row.sampleRate);
        EXPECT_EQ(stream.channels, row.channels);
        EXPECT_EQ(stream.bitsPerSample, row.bits);
        if (row.bitrate)
        {
            EXPECT_NEAR(static_cast<double>(stream.bitrate), static_cast<double>(row.bitrate), 0.1 * row.bitrate);
        }
        const std::string samples = DecodeSound(path, "f32le", "-af pan='mono|c0=c0'");
        float peak = 0;
        // A rest shorter than a float is left out. With no samples the peak stays 0, which fails
        // where a loudness is set.
        for (size_t at = 0; at + sizeof(float) <= samples.size(); at += sizeof(float))
        {
            float value;
            memcpy(&value, &samples[at], sizeof(float));
            peak = std::max(peak, std::abs(value));
        }
        if (row.loudness)
        {
            EXPECT_NEAR(peak, row.loudness, 0.03);
        }
    }
}

// What can be read is converted; if that is nothing, the job fails and an earlier target stays.
TEST(AudioTargets, MakeTheBestOfDamagedSources)
{
    const MediaFolder folder;
    const std::string sound = "-f lavfi -i sine=duration=2:sample_rate=44100 ";
    folder.Make("a.flac", sound);
    folder.Make("a.mp3", sound);
    folder.Make("a.mpg", "-f lavfi -i testsrc2=size=64x48:rate=25:duration=2 " + sound + "-c:a mp2");
    folder.Make("mute.mp4", "-f lavfi -i testsrc2=size=64x48:rate=25:duration=0.2");
    // Works on a copy, so that the whole file can be cut again by another part: a.flac serves
    // twice.
    const auto cut = [&](const std::string& from, const std::string& name, double part) {
        std::filesystem::copy_file(folder.Path(from), folder.Path(name));
        std::filesystem::resize_file(folder.Path(name),
                                     static_cast<uintmax_t>(part * std::filesystem::file_size(folder.Path(from))));
    };
    cut("a.flac", "half.flac", 0.6);
    cut("a.mp3", "half.mp3", 0.5);
    cut("a.mpg", "half.mpg", 0.5);
    // 8300 bytes, written as a fraction of the file. That is enough for Add to accept it, yet
    // nothing comes out of it: this is the job that fails below.
    cut("a.flac", "head.flac", 8300.0 / static_cast<double>(std::filesystem::file_size(folder.Path("a.flac"))));
    std::filesystem::rename(folder.Path("half.mp3"), folder.Path("half.wav")); // by a wrong name
    std::filesystem::create_directory(folder.Path("folder.mp3"));
    std::ofstream(folder.Path("empty.mp3"));
    std::ofstream(folder.Path("text.mp3")) << std::string(100'000, 'x');

    for (const char* name : {"folder.mp3", "empty.mp3", "text.mp3", "missing.mp3", "mute.mp4"})
    {
        Conversions conversions;
        // These are refused when they are added, before a job runs. mute.mp4 is a whole film but
        // has no sound to give.
        EXPECT_LT(conversions.Add(folder.WidePath(name), KMT_PROFILETYPE_AUDIO_WAVE, folder.WidePath("none.wav")), 0)
            << name;
    }
    const std::string old = "earlier";
    for (const TargetRow& target : Targets)
    {
        SCOPED_TRACE(target.extension);
        const auto path = [&](const char* name) { return folder.Path(name + std::string(target.extension)); };
        Conversions conversions;
        std::ofstream(path("head.flac")) << old;
        for (const char* name : {"half.flac", "half.wav", "half.mpg", "head.flac"})
            ASSERT_EQ(conversions.Add(folder.WidePath(name), target.profileType, WideFromUtf8(path(name))), S_OK);
        EXPECT_EQ(conversions.Run(), (std::vector<std::string>{"Finished", "Finished", "Finished", "Failed 6"}));
        for (const char* name : {"half.flac", "half.wav", "half.mpg"})
            EXPECT_NEAR(LengthOf(Probe(path(name))), 1, 0.3) << name;
        EXPECT_EQ(ReadBytes(path("head.flac")), old);
    }
}

// Long enough for several encoders side by side.
TEST(AudioTargets, PauseResumeAndCancel)
{
    const MediaFolder folder;
    folder.Make("long.flac", "-f lavfi -i anoisesrc=d=150:r=48000:a=0.2:c=pink:seed=1 -ac 2 -sample_fmt s16");
    for (const auto& [type, name] :
         {std::pair{KMT_PROFILETYPE_AUDIO_MP3, "a.mp3"}, {KMT_PROFILETYPE_AUDIO_AAC, "a.m4a"}})
    {
        // Cancelling comes first: no file has the name yet, so one that exists afterwards would be
        // the cancelled job's. The round that resumes then leaves the file that is decoded below.
        for (const bool cancels : {true, false})
        {
            SCOPED_TRACE(std::string(name) + (cancels ? " cancelled" : " resumed"));
            Conversions conversions;
            ASSERT_EQ(conversions.Add(folder.WidePath("long.flac"), type, folder.WidePath(name)), S_OK);
            conversions.Start();
            EXPECT_LT(conversions.PauseOnceBegun(), 1);
            Sleep(300);
            // Both are called while the job is paused, so cancelling must also work on one that
            // stands still.
            EXPECT_EQ(cancels ? conversions.Cancel() : conversions->Resume(), S_OK);
            EXPECT_EQ(conversions.Wait()[0] == "Finished", !cancels);
            ASSERT_EQ(std::filesystem::exists(folder.Path(name)), !cancels);
        }
        // Two channels of 16 bits make 4 bytes a frame. 0.06 s are 2880 frames, so a pause that
        // lost or repeated a larger piece would show.
        EXPECT_NEAR(static_cast<double>(DecodeSound(folder.Path(name)).size()) / (48000 * 4), 150, 0.06);
    }
}

TEST(AudioTargets, LeaveNothingBehind)
{
    const MediaFolder folder;
    folder.Make("a.flac", "-f lavfi -i sine=duration=0.05:sample_rate=44100");
    struct State
    {
        ProcessState held;
        size_t memory;
    };
    // The inner block ends the transcoder before anything is measured; what it still held would
    // otherwise count as left behind.
    const auto run = [&](int jobs) {
        {
            Conversions conversions;
            for (int i = 0; i < jobs; ++i)
            {
                // Goes round the nine targets. 20 and 200 jobs both end two targets into a round,
                // so both runs leave off at the same place.
                const TargetRow& target = Targets[static_cast<size_t>(i) % std::size(Targets)];
                EXPECT_EQ(conversions.Add(folder.WidePath("a.flac"), target.profileType,
                                          folder.WidePath("b" + std::string(target.extension))),
                          S_OK);
            }
            EXPECT_EQ(conversions.Run(), std::vector<std::string>(static_cast<size_t>(jobs), "Finished"));
        }
        EXPECT_EQ(DllCanUnloadNow(), S_OK);
        // The values in braces are worked out from left to right, so the state is taken before the
        // memory is counted.
        return State{ProcessState::Settled(), GetAllocatedBytes()};
    };
    // The first run pays for what is set up once and stays. After it, 200 more jobs may add
    // nothing to what is held and 100000 bytes to the memory, about 500 for each job.
    const State before = run(20);
    const State after = run(200);
    EXPECT_EQ(after.held, before.held);
    EXPECT_NEAR(static_cast<double>(after.memory), static_cast<double>(before.memory), 100'000);
}
} // namespace
