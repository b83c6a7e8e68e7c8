// Films into MPEG files and the streams of discs, judged by decoders and by authoring tools.
#include "MpegJobs.h"

#include "Support/FakeStreams.h"
#include "Support/ProcessState.h"

#include <ClassTable.h>

#include <algorithm>
#include <numeric>
#include <sstream>

// Converts small generated films to MPEG and judges the results from outside the converter. Tests
// build films with command-line tools, list jobs with settings and checks, and hand them to
// RunMpegJobs, which converts them together before the first check runs. The checks decode a
// result into a Film, take its coded stream apart with CodedPictures, or give it to disc authoring
// tools. An UnderflowWatch has to be alive during RunMpegJobs to turn buffer warnings into
// failures. Other tests use Conversions directly, to pause, cancel or provoke errors.
extern "C"
{
#include <libavutil/cpu.h>
#include <libavutil/intreadwrite.h>
}

namespace
{
namespace Video = KMTVideoProperty;
namespace Audio = KMTAudioProperty;

Settings SoundCoding(const std::string& name)
{
    return {{Audio::Encoding, WideFromUtf8("Encoding.Audio." + name).c_str()}};
}
const Settings CdSound{{Audio::SampleRate, 44100}}, PassThrough{{Audio::PassThrough, L"PassThrough.Enabled"}};

uint32_t ReadNumber(const std::string& bytes, size_t at)
{
    // Reads four bytes with the highest first, as MPEG headers store them. Nothing checks the
    // range, so at + 4 must not pass the end of bytes.
    return AV_RB32(bytes.data() + at);
}

// The coded pictures, and what their first header promises.
struct CodedPictures
{
    explicit CodedPictures(const std::string& path)
    {
        // Copying into rawvideo strips the container without coding anew, so the bytes begin with
        // the MPEG sequence header.
        const std::string bytes = RunTool("ffmpeg -nostdin -v fatal -i '" + path + "' -map 0:v -c copy -f rawvideo -");
        EXPECT_EQ(ReadNumber(bytes, 0), 0x1B3u);
        // The word at byte 8 holds 18 bits of bitrate in units of 400 bit/s, a marker bit, 10 bits
        // of buffer size in units of 16384 bits, and 3 other bits. A rate field of 2750 gives
        // 1,100,000 bit/s, and a size field of 20 gives 327,680 bits.
        bitrate = (ReadNumber(bytes, 8) >> 14) * 400.0;
        bufferBits = (ReadNumber(bytes, 8) >> 3 & 0x3FF) * 16384.0;
        // The length is given because the text begins with zero bytes; without it the string would
        // be empty.
        const std::string pictureCode("\0\0\1\0", 4);
        // The first piece starts at byte 0 and so includes the headers before the first picture.
        // Later pieces run from one picture code to the next, so headers between two pictures
        // count with the earlier one.
        for (size_t begin = 0, end = bytes.find(pictureCode); begin < bytes.size(); begin = end)
        {
            // Searching from end + 4 skips the code just found. After the last picture find gives
            // npos, which min turns into the size, and that ends the loop.
            end = std::min(bytes.find(pictureCode, end + 4), bytes.size());
            bits.push_back(static_cast<double>(end - begin) * 8);
        }
    }
    // The least that stays in a player's buffer, which fills at the header's rate.
    double GetLowestLevel(double rate) const
    {
        // The buffer starts full, each picture leaves it at once, and one picture's time of
        // filling follows, up to the brim. With 327,680 bits, 1,100,000 bit/s and 25 pictures a
        // second, 44,000 bits come in each time: a picture of 100,000 leaves 227,680, the level
        // rises to 271,680, and one of 30,000 leaves 241,680, so the lowest is 227,680. A negative
        // result means that a picture came too late.
        double level = bufferBits, lowest = level;
        for (const double picture : bits)
        {
            lowest = std::min(lowest, level -= picture);
            level = std::min(bufferBits, level + bitrate / rate);
        }
        return lowest;
    }
    double GetBitrate(ptrdiff_t first, ptrdiff_t count, double rate) const
    {
        // The mean size of the chosen pictures times the pictures per second. The caller must know
        // that first + count pictures exist, and count must not be 0.
        return std::accumulate(bits.begin() + first, bits.begin() + first + count, 0.0) * rate /
               static_cast<double>(count);
    }

    double bitrate = 0, bufferBits = 0;
    std::vector<double> bits;
};

// While it lives, a buffer that the codec libraries see run empty is a failure. Each number of threads makes other
// streams, and rarely a Video CD's sound comes a moment late: so that number is the same on every machine.
struct UnderflowWatch
{
    UnderflowWatch()
    {
        av_cpu_force_count(8);
        // The callback belongs to the whole process and replaces the default one, so other
        // messages of the libraries are dropped while the watch lives. It has no captures, as the
        // library takes a plain function pointer.
        av_log_set_callback([](void* from, int, const char* text, va_list values) {
            // This looks at the format string, before values are filled in, so most messages cost
            // no formatting.
            if (!strstr(text, "underflow") && !strstr(text, "dts < pcr"))
                return;
            char line[200];
            // The library reads this to decide whether to put the name of the reporting component
            // in front, and writes it back, hence a variable.
            int hasPrefix = 1;
            av_log_format_line(from, AV_LOG_ERROR, text, values, line, sizeof(line), &hasPrefix);
            ADD_FAILURE() << line;
        });
    }
    ~UnderflowWatch()
    {
        // A count below 1 ends the forcing, so tests that follow get the machine's own number
        // again.
        av_cpu_force_count(0);
        av_log_set_callback(av_log_default_callback);
    }
};

void ExpectBluRay(const std::string& path, int soundType)
{
    const std::string bytes = ReadBytes(path);
    // Blu-ray streams come in units of 32 packets of 192 bytes, which makes 6144.
    EXPECT_EQ(bytes.size() % 6144, 0u);
    std::map<uint32_t, uint32_t> types; // by PID
    for (size_t at = 0; at < bytes.size(); at += 192)
    {
        // Each packet is a 4-byte arrival time followed by an ordinary transport packet of 188
        // bytes, which begins with 0x47.
        ASSERT_EQ(bytes[at + 4], 0x47);
        // The time has 30 bits and the two above it must be zero. At 27 MHz it would wrap after
        // about 39.8 seconds, so the growing times asked for below only hold for shorter films.
        ASSERT_LT(ReadNumber(bytes, at), 1u << 30);
        if (at) // no faster than 48 Mbit/s
        {
            // The 188 bytes are 1504 bits, which take 846 ticks of 27 MHz at 48 Mbit/s, so 845
            // leaves one tick to spare.
            ASSERT_GE(ReadNumber(bytes, at), ReadNumber(bytes, at - 192) + 845);
        }
        // The lower 13 bits of the packet's second and third bytes are its PID. A header 47 41 00
        // 10 gives 0x100, the one that carries the program's table of streams.
        if ((ReadNumber(bytes, at + 4) >> 8 & 0x1FFF) != 0x100)
            continue;
        // Lengths in this table are the lower 12 bits of two bytes; the four bytes read are
        // shifted down to the first two.
        const auto length = [&](size_t field) { return ReadNumber(bytes, field) >> 16 & 0xFFF; };
        // The table starts after 4 bytes of time, 4 of packet header and 1 of pointer, which is
        // taken to be zero. Its length counts from the third byte on and includes 4 bytes of
        // checksum: 3 + length - 4 is the length - 1 used here.
        const size_t table = at + 9, end = table + length(table + 1) - 1;
        // The descriptors of the program come before the first entry. An entry has a type byte,
        // two bytes of PID and two of length, then its own descriptors, so the step is 5 plus that
        // length.
        for (size_t entry = table + 12 + length(table + 10); entry < end; entry += 5 + length(entry + 3))
            types[ReadNumber(bytes, entry) >> 8 & 0x1FFF] = ReadNumber(bytes, entry) >> 24;
    }
    // Comparing whole maps also catches a stream too many, or no table at all.
    EXPECT_EQ(types, (std::map<uint32_t, uint32_t>{{0x1011, 2}, {0x1100, soundType}}));
    EXPECT_EQ(RunTool("mediainfo '--Inform=General;%Format%' " + path), "BDAV\n");
}

void ExpectAuthored(const std::string& kind, const std::string& path, double rate, bool mayWarn = false)
{
    std::string command;
    // The tool gets the television norm from the environment. Only exactly 25 means PAL, so
    // callers must pass the nominal rate and not a measured one.
    if (kind == "Dvd")
        command = std::string("VIDEO_FORMAT=") + (rate == 25 ? "PAL" : "NTSC") + " dvdauthor -o " + path + ".disc -t ";
    else if (kind == "Vcd" || kind == "Svcd")
        command = "vcdimager -t " + std::string(kind == "Vcd" ? "vcd2" : "svcd") + " -c " + path + ".cue -b " + path +
                  ".bin ";
    else
        return;
    // The word is printed only if the tool ends with success, so its exit status can be read from
    // the end of the text. Kinds without an authoring tool have returned before this.
    const std::string said = RunTool("(" + command + path + " && echo taken)");
    EXPECT_TRUE(said.ends_with("taken\n")) << said;
    EXPECT_TRUE(mayWarn || said.find("WARN") == said.npos) << said;
}

// What a kind of target is asked for and must then show. The pairs are indexed with isNtsc, so 0
// is the value at 25 and 1 the one at 29.97.
struct KindRow
{
    std::string name;
    int width, heights[2];              // at 25 and at 29.97
    std::vector<std::string> sounds[2]; // the same
    int bitrate;
};
// Each sound at each rate becomes one job, 34 in all. Bitrates here must be multiples of 400,
// because ExpectKind compares them exactly with a header that counts in such units.
const KindRow Kinds[] = {
    {"Mpeg1", 96, {80, 80}, {{"Mpeg2"}, {"Mpeg2"}}, 500'000},
    {"Vcd", 352, {288, 240}, {{"Mpeg2"}, {"Mpeg2"}}, 1'100'000},
    {"Mpeg2", 96, {80, 80}, {{"Mpeg2", "Lpcm", "Ac3"}, {"Lpcm", "Ac3"}}, 1'000'000},
    {"Svcd", 480, {576, 480}, {{"Mpeg2"}, {"Mpeg2"}}, 2'000'000},
    {"Dvd", 720, {576, 480}, {{"Mpeg2", "Lpcm", "Ac3"}, {"Lpcm", "Ac3"}}, 6'000'000},
    {"HdDvd", 352, {576, 480}, {{"Lpcm", "Ac3"}, {"Lpcm", "Ac3"}}, 3'000'000},
    {"BdHdmv", 720, {576, 480}, {{"Lpcm", "Ac3"}, {"Lpcm", "Ac3"}}, 8'000'000},
    {"BdSesf", 352, {576, 480}, {{"Mpeg2", "Lpcm", "Ac3"}, {"Lpcm", "Ac3"}}, 3'000'000},
    {"BdCsesf", 352, {576, 480}, {{"Mpeg2", "Lpcm", "Ac3"}, {"Lpcm", "Ac3"}}, 3'000'000},
};

void ExpectKind(const KindRow& kind, bool isNtsc, const std::string& sound, const std::string& path)
{
    const double rate = isNtsc ? 30 / 1.001 : 25;
    const bool isBluRay = kind.name.starts_with("Bd"), isMpeg1 = kind.name == "Mpeg1" || kind.name == "Vcd";
    const Film film(path);
    // The 40 pictures at 25 last 1.6 seconds, and 1.6 × 29.97 is 47.95, so 48 at the other rate.
    // It is an ASSERT because picture 30 is read below.
    ASSERT_EQ(film.pictures.size(), isNtsc ? 48u : 40u);
    // Uncompressed sound is packed differently in the two containers, so its codec has another
    // name in each.
    const std::string soundCodec = sound == "Mpeg2" ? "mp2"
                                   : sound == "Ac3" ? "ac3"
                                   : isBluRay       ? "pcm_bluray"
                                                    : "pcm_dvd";
    EXPECT_NE(film.codecs.find(isMpeg1 ? "mpeg1video" : "mpeg2video"), std::string::npos) << film.codecs;
    EXPECT_NE(film.codecs.find(soundCodec), std::string::npos) << film.codecs;
    EXPECT_EQ(film.pictures[0].width, kind.width);
    EXPECT_EQ(film.pictures[0].height, kind.heights[isNtsc]);
    // MPEG-1 picks the shape of a pixel from a short list and only comes near 4:3, while MPEG-2
    // can name 4:3 itself.
    EXPECT_NEAR(film.aspect, 4 / 3., isMpeg1 ? 0.03 : 0.001);
    // Thirty pictures take 1.2 seconds at 25 and 1.001 seconds at 29.97. The narrow tolerance
    // shows a rate that is only nearly right.
    EXPECT_NEAR(film.pictures[30].time - film.pictures[0].time, 30 / rate, 0.0001);
    EXPECT_EQ(film.beeps.size(), 1u);
    ExpectInStep(film);

    std::string types;
    for (const Picture& picture : film.pictures)
        types += picture.type;
    // The jobs allow one B-picture in a row at 29.97 and two at 25. The first check wants that
    // number to be reached, the second that it isn't exceeded.
    EXPECT_NE(types.find(isNtsc ? "PBP" : "BB"), types.npos) << types;
    EXPECT_EQ(types.find(isNtsc ? "BB" : "BBB"), types.npos) << types;
    for (size_t begin = 0, end = 0; begin < types.size();
         begin = end) // a group begins with the B-pictures before its I
    {
        const size_t next = types.find('I', types.find('I', begin) + 1);
        end = next == types.npos ? types.size() : types.find_last_not_of('B', next - 1) + 1;
        EXPECT_LE(end - begin, 12u) << types;
    }
    EXPECT_EQ(CodedPictures(path).bitrate, kind.bitrate);

    // Transport streams are judged by their packets and table of streams; mpeg2dec and the
    // authoring tools below get the other kinds.
    if (isBluRay)
        return ExpectBluRay(path, sound == "Mpeg2" ? 3 : sound == "Ac3" ? 0x81 : 0x80);
    // A second decoder with its own demuxer has to find as many pictures as Film did.
    const std::string decoded = RunTool("mpeg2dec -s -o null " + path);
    EXPECT_NE(decoded.find(std::to_string(film.pictures.size()) + " frames decoded"), decoded.npos) << decoded;
    // Only uncompressed sound may draw a warning from the authoring tool.
    ExpectAuthored(kind.name, path, rate, sound == "Lpcm");
}

TEST(MpegTargets, AreOfEveryKind)
{
    const MediaFolder folder;
    folder.Make("film.mkv", std::string(TestPicture) + Sound + "-c:v libx264 -c:a ac3");
    std::vector<Job> jobs;
    for (const KindRow& kind : Kinds)
    {
        for (const bool isNtsc : {false, true})
        {
            for (const std::string& sound : kind.sounds[isNtsc])
            {
                // The B-picture limits match the patterns that ExpectKind looks for, and the two
                // rates also try two quality settings.
                Settings settings = MpegKind(kind.name, isNtsc ? 29.97 : 25) + SoundCoding(sound) +
                                    Settings{{Video::Width, kind.width},
                                             {Video::Height, kind.heights[isNtsc]},
                                             {Video::AspectRatioX, 4},
                                             {Video::MaxConsecutiveBFrames, isNtsc ? 1 : 2},
                                             {Video::EncodingQuality, isNtsc ? 0.0 : 0.5},
                                             {Video::BitrateMode, L"BitrateMode.Constant"},
                                             {Video::Bitrate, kind.bitrate}};
                if (kind.name == "Vcd" || kind.name == "Svcd")
                    settings = settings + CdSound;
                // The targets share a folder and are checked after the whole run, so each needs
                // its own name, such as "Dvd30Ac3". The check captures by value because the loop
                // variables are gone when it is called.
                jobs.push_back({"film.mkv", kind.name + (isNtsc ? "30" : "25") + sound, settings,
                                [=](const std::string& path) { ExpectKind(kind, isNtsc, sound, path); }});
            }
        }
    }
    // Declared last, so that it covers the conversions and is gone again even if a check leaves
    // the test early.
    const UnderflowWatch watch;
    RunMpegJobs(folder, jobs);
}

// Calm, then heavy noise, then black.
TEST(MpegTargets, KeepToTheBuffersOfDiscs)
{
    const MediaFolder folder;
    // The 3.4 seconds are 85 pictures. Noise from 0.4 to 1.4 seconds drains the buffer, and the
    // black after it tempts the encoder to send far too little.
    folder.Make("film.mkv",
                "-f lavfi -i \"testsrc2=s=720x576:d=3.4,noise=alls=90:allf=t:enable='between(t,0.4,1.4)',"
                "drawbox=c=black:t=fill:enable='gt(t,1.4)'\" -f lavfi -i sine=d=3.4 -c:v mpeg2video -q:v 2 -c:a flac");
    // The header must show peak, which is lower than asked where sound has to fit beside the
    // pictures. For "Dvd" with "Lpcm", 9,800,000 - 8,264,000 leaves 1,536,000, which is 48,000 ×
    // 16 bits × 2 channels.
    const struct
    {
        const char *kind, *sound;
        int asked, peak;
        bool isConstant;
    } rows[] = {{"Vcd", "Mpeg2", 900'000, 900'000, false},     {"Vcd", "Mpeg2", 1'100'000, 1'100'000, true},
                {"Svcd", "Mpeg2", 1'600'000, 1'600'000, true}, {"Svcd", "Mpeg2", 2'600'000, 2'476'000, false},
                {"Dvd", "Ac3", 2'000'000, 2'000'000, false},   {"Dvd", "Lpcm", 9'800'000, 8'264'000, true},
                {"Dvd", "Mpeg2", 9'800'000, 9'576'000, true},  {"BdCsesf", "Ac3", 2'000'000, 2'000'000, false}};
    std::vector<Job> jobs;
    for (const auto& row : rows)
    {
        jobs.push_back(
            {"film.mkv", row.kind + std::to_string(row.peak),
             MpegKind(row.kind) + SoundCoding(row.sound) +
                 Settings{{Video::BitrateMode, row.isConstant ? L"BitrateMode.Constant" : L"BitrateMode.Average"},
                          {Video::EncodingQuality, 0.5},
                          {Video::Bitrate, row.asked},
                          {Video::MaxBitrate, row.asked}},
             [=](const std::string& path) {
                 const CodedPictures pictures(path);
                 // The bitrate below is taken from pictures 60 to 83, so this has to stop the
                 // check if there are fewer.
                 ASSERT_EQ(pictures.bits.size(), 85u);
                 EXPECT_EQ(pictures.bitrate, row.peak);
                 EXPECT_GE(pictures.GetLowestLevel(25), 0);
                 // Converting to a string compares the letters; two char pointers would compare
                 // addresses.
                 if (row.isConstant || row.kind == std::string("Vcd"))
                 {
                     // These pictures are from the black part, which needs hardly any bits, so the
                     // rate is only reached if the encoder fills the stream up.
                     EXPECT_NEAR(pictures.GetBitrate(60, 24, 25) / row.peak, 1, 0.08);
                 }
             }});
    }
    const UnderflowWatch watch;
    RunMpegJobs(folder, jobs);
}

TEST(MpegTargets, ComeOutAtAnyBitrate)
{
    const MediaFolder folder;
    folder.Make("noise.mkv", "-f lavfi -i color=gray:s=480x272:d=0.12,noise=alls=100:allf=t -c:v mpeg2video -q:v 2");
    std::vector<Job> jobs;
    // At 1000 bit/s a picture has 40 bits, far too few for noise, and the high rates are more than
    // 3 small pictures may need. So only the number of pictures is judged here, not the bitrate.
    for (const auto& [kind, bitrate] : {std::pair("Mpeg1", 1000),
                                        {"Mpeg1", 100'000},
                                        {"Mpeg1", 10'000'000},
                                        {"Mpeg2", 1'000'000},
                                        {"Mpeg2", 40'000'000}})
        jobs.push_back(
            {"noise.mkv", kind + std::to_string(bitrate),
             MpegKind(kind) + Settings{{Video::BitrateMode, L"BitrateMode.Constant"}, {Video::Bitrate, bitrate}},
             Shown([](const Film& film) { EXPECT_EQ(film.pictures.size(), 3u); })});
    RunMpegJobs(folder, jobs);
}

// The encoder takes two rows of blocks at a time, and here there is half a pair at the end.
TEST(MpegTargets, HaveFieldsAtEachHeightOfDiscs)
{
    const MediaFolder folder;
    // The 240 lines are 15 rows of 16, which is seven pairs and a single row. At 29.97 the 0.3
    // seconds make 9 pictures.
    folder.Make("film.mkv", "-f lavfi -i testsrc2=s=352x240:r=30000/1001:d=0.3 -c:v mpeg2video -q:v 2");
    RunMpegJobs(folder, {{"film.mkv", "fields.mpg",
                          MpegKind("Dvd", 29.97) + Settings{{Video::Width, 352},
                                                            {Video::Height, 240},
                                                            {Video::SignalType, L"SignalType.TopFieldFirst"}},
                          Shown([](const Film& film) {
                              EXPECT_EQ(film.pictures.size(), 9u);
                              EXPECT_TRUE(film.pictures[0].isInterlaced);
                          })}});
}

// As recordings of television do.
TEST(MpegTargets, HaveNoCombsWhereAFilmBecomesInterlaced)
{
    const MediaFolder folder;
    // A white bar moves 12 pixels per picture over black, so two fields of different times would
    // show jagged edges. The fields argument also has to close the quote that the filter text
    // opens.
    const auto make = [&](const char* name, const std::string& rate, const std::string& fields) {
        return folder.Make(
            name, "-f lavfi -i color=black:s=352x288:d=0.4:r=" + rate + " -f lavfi -i color=white:s=40x288:r=" + rate +
                      " -filter_complex \"overlay=x=12*n:shortest=1" + fields + " -c:v mpeg2video -q:v 2");
    };
    // The second part is made at 50 and woven into 25 interlaced pictures a second. Its times
    // start at 0.4, where the first part ends, so the joined transport streams read as one film.
    const std::string begin = make("begin.ts", "25", "\""),
                      rest = make("rest.ts", "50",
                                  ",tinterlace=interleave_top\" -flags +ildct+ilme -output_ts_offset 0.4");
    RunTool("cat " + begin + " " + rest + " > " + folder.Path("film.ts"));
    RunMpegJobs(folder, {{"film.ts", "film.mpg", MpegKind("Mpeg2"), Shown([](const Film& film) {
                              EXPECT_GE(film.pictures.size(), 19u);
                              int combs = 0;
                              for (const Picture& picture : film.pictures)
                              {
                                  // A comb is a colour value more than 100 above the same one in
                                  // the rows above and below. The first and last rows lack a
                                  // neighbour and are left out. An upright bar gives none, as its
                                  // rows are alike.
                                  const size_t line = static_cast<size_t>(picture.width) * 3;
                                  for (size_t i = line; i + line < picture.rgb.size(); ++i)
                                      combs += picture.rgb[i] > picture.rgb[i - line] + 100 &&
                                               picture.rgb[i] > picture.rgb[i + line] + 100;
                              }
                              EXPECT_EQ(combs, 0);
                          })}});
}

TEST(MpegTargets, CarryTheSoundAsAsked)
{
    const MediaFolder folder;
    // The first sound is noise on one channel and a tone on the other, so lost samples or swapped
    // channels show. The beeps, needed to judge whether sound and pictures are in step, are the
    // second sound.
    const std::string film =
        folder.Make("film.mkv", std::string(TestPicture) + Sound +
                                    "-f lavfi -i \"aevalsrc=random(0)-0.5|sin(900*t)/2:s=48000:d=1.6\" -map 0 -map 2 "
                                    "-map 1 -c:v libx264 -c:a:0 pcm_s16le -c:a:1 ac3");
    // With older versions of the tool the pictures begin 5 ms behind the sound, so a range shows the end of one more.
    double pictures = 0, all = 0;
    // The tool prints the start of the pictures and then that of the whole film, one per line. The
    // range from 0.2 to 1.4 is 30 pictures at 25, or 31 if they begin late.
    std::istringstream(RunTool("ffprobe -v error -select_streams v -show_entries stream=start_time:format=start_time "
                               "-of csv=p=0 '" +
                               film + "'")) >>
        pictures >> all;
    const bool isLate = pictures > all;
    folder.Make("mute.mkv", std::string(TestPicture) + "-c:v libx264");
    folder.Make("low.mkv", std::string(TestPicture) + Sound + "-ar 22050 -c:v libx264 -c:a flac");
    // The jobs prepared with this expect the beeps, which are the film's second sound.
    const auto second = [](Conversions& conversions, LONG file) {
        conversions.Option<IKMTranscoderOptionUseItem>(KMT_OPTION_USEITEM, {file, 1})->SetUseItem(0);
    };
    const auto sameSamples = [&](const std::string& path) {
        const std::string given = DecodeSound(film, "s16le", "-map 0:a:0"), taken = DecodeSound(path);
        // At 48,000 samples of 4 bytes, 5 ms are 960 bytes. The next check wants the given samples
        // in one unbroken piece.
        EXPECT_LE(taken.size(), given.size() + 1000); // it begins 5 ms after the other one
        EXPECT_NE(taken.find(given), taken.npos);
    };
    const auto sameFrames = [&](const std::string& path) {
        const std::string given = DecodeSound(film, "ac3", "-map 0:a:1 -c copy");
        // Without this, two empty results would pass as equal.
        EXPECT_GT(given.size(), 10000u);
        EXPECT_TRUE(DecodeSound(path, "ac3", "-c copy") == given);
        ExpectInStep(Film(path));
    };
    const auto has = [](std::string codecs, size_t pictures, size_t beeps) {
        return Shown([=](const Film& result) {
            EXPECT_EQ(result.codecs, codecs);
            EXPECT_EQ(result.pictures.size(), pictures);
            EXPECT_EQ(result.beeps.size(), beeps);
            ExpectInStep(result);
        });
    };
    // The last two sources have sound at 22050 Hz in FLAC, which can't be copied into these
    // targets, so asking for a copy must end in encoding instead.
    RunMpegJobs(folder,
                {
                    {"film.mkv", "lpcm.mpg", MpegKind("Dvd") + SoundCoding("Lpcm"), sameSamples},
                    {"film.mkv", "lpcm.m2ts", MpegKind("BdCsesf") + SoundCoding("Lpcm"), sameSamples},
                    {"film.mkv", "copied.mpg", MpegKind("Dvd") + PassThrough, sameFrames, second},
                    {"film.mkv", "copied.m2ts", MpegKind("BdCsesf") + PassThrough, sameFrames, second},
                    {"film.mkv", "range.mpg", {}, has("mpeg2video mp2", isLate ? 31 : 30, 1), second, 0.2, 1.4},
                    {"mute.mkv", "mute.mpg", {}, has("mpeg2video", 40, 0)},
                    {"low.mkv", "nothing to copy.mpg", SoundCoding("Ac3") + PassThrough, has("mpeg2video ac3", 40, 1)},
                    {"low.mkv", "vcd.mpg", MpegKind("Vcd") + PassThrough,
                     [](const std::string& path) { ExpectAuthored("Vcd", path, 25); }},
                });
}

// The muxer would keep all pictures in memory while it waits for sound, and players would go out of step.
TEST(MpegTargets, HaveSilenceWhereSoundIsMissing)
{
    const auto expectSound = [](const std::string& path, double seconds) {
        EXPECT_NEAR(static_cast<double>(DecodeSound(path).size()) / (48000 * 4), seconds, 0.1);
        std::istringstream times(AskAbout(path, "packet=pts_time -select_streams a"));
        int count = 0;
        // The first packet is due near 0.5. Each later one must follow by more than 0.1 ms and
        // less than 40 ms, so neither a repeated time nor a hole passes.
        for (double time = 0, before = 0; times >> time; before = time, ++count)
            ASSERT_NEAR(time, count ? before + 0.02 : 0.5, count ? 0.0199 : 0.1)
                << count; // without holes, or steps back
        // Packets may last 33 ms on average, which 40 seconds turn into more than 1212 of them.
        EXPECT_GT(count, seconds / 0.033);
    };
    const MediaFolder folder;
    // The sound is moved to begin at 20 seconds, and what comes after its first 0.8 seconds is
    // moved by 2 more. Moments 0.4 and 1.2 of it land at 20.4 and 23.2, where the flashes are.
    // That leaves silence to fill before, within and after the sound.
    folder.Make(
        "film.mkv",
        "-f lavfi -i "
        "\"color=s=32x32:d=40,drawbox=c=white:t=fill:enable='between(t,20.4,20.519)+between(t,23.2,23.319)'\" " +
            std::string(Sound) + "-af \"asetpts='PTS+(20+2*gt(T,0.8))/TB'\" -c:v libx264 -c:a flac");
    // Discs and cameras may tell of a sound that a film hasn't got.
    folder.Make("silent.mkv", "-i '" + folder.Path("film.mkv") + "' -c copy -bsf:a noise=drop=1");
    const auto check = [&](const std::string& path) {
        const Film film(path);
        EXPECT_EQ(film.pictures.size(), 1000u);
        EXPECT_EQ(film.beeps.size(), 1u);
        ExpectInStep(film, 2.8);
        expectSound(path, 40);
    };
    // The two ranges lie wholly outside the sound: one starts at 38 and runs to the end at 40, the
    // other ends at 3, long before the sound begins at 20.
    RunMpegJobs(
        folder,
        {{"film.mkv", "mp2.mpg", {}, check},
         {"silent.mkv", "silent.mpg", {}, [&](const std::string& path) { expectSound(path, 40); }},
         {"film.mkv", "behind the sound.mpg", {}, [&](const std::string& path) { expectSound(path, 2); }, nullptr, 38},
         {"film.mkv", "before it.mpg", {}, [&](const std::string& path) { expectSound(path, 3); }, nullptr, 0, 3},
         {"film.mkv", "ac3.mpg", SoundCoding("Ac3"), check},
         {"film.mkv", "lpcm.mpg", SoundCoding("Lpcm"), check}});
}

// The muxer would keep all sound in memory while it waits for more pictures.
TEST(MpegTargets, AreWrittenOnWhereThePicturesEndLongBeforeTheSound)
{
    struct WatchedStream : LimitedStream
    {
        HRESULT Write(const void* data, ULONG size, ULONG* written) override
        {
            // The stream's own buffer holds the result and grows with it, so it is taken off. What
            // remains shows how much the conversion itself keeps.
            mostMemory = std::max(mostMemory, GetAllocatedBytes() - bytes.capacity());
            return LimitedStream::Write(data, size, written);
        }
        size_t mostMemory = 0;
    };
    const MediaFolder folder;
    const auto convert = [&](int seconds) {
        folder.Make("film.mkv", std::string(TestPicture) + Sound + "-af apad=whole_dur=" + std::to_string(seconds) +
                                    " -c:v libx264 -c:a flac");
        const auto stream = Make<WatchedStream>();
        // 130 seconds of uncompressed sound are about 25 MB, so the buffer needn't grow and
        // disturb the measuring.
        stream->bytes.reserve(32 << 20);
        const auto check = [&](const std::string& path) {
            // The result went into the stream and not to the path, so it is written there for Film
            // to read. The temporary ofstream closes at the end of this statement, before Film
            // opens the path.
            std::ofstream(path, std::ios::binary) << stream->bytes;
            const Film film(path);
            EXPECT_NEAR(static_cast<double>(film.pictures.size()), 25 * seconds, 1) << "the last one stands so long";
            ExpectInStep(film);
            EXPECT_NEAR(static_cast<double>(film.sounds.at(1).samples.size()) / 48000, seconds, 0.1);
        };
        RunMpegJobs(folder, {{"film.mkv", "film.mpg", SoundCoding("Lpcm"), check, [&](Conversions& conversions, LONG) {
                                  conversions
                                      .Option<IKMTranscoderOptionSetOutputStream>(KMT_OPTION_SETOUTPUTSTREAM, {0})
                                      ->SetOutputStream(stream);
                              }}});
        return stream->mostMemory;
    };
    const UnderflowWatch watch;
    // The short run gives the memory that a conversion needs anyway. The longer one has 100
    // seconds more of 192,000 bytes each, so keeping the sound would go far beyond the allowed 8
    // MB.
    const size_t forShort = convert(30);
    EXPECT_LT(convert(130), forShort + 8'000'000); // the longer one has 19 MB more
}

TEST(MpegTargets, GoIntoStreamsThatCannotSeek)
{
    const MediaFolder folder;
    folder.Make("film.mkv", std::string(TestPicture) + Sound + "-c:v libx264 -c:a flac");
    // One kind of each container, as program streams and transport streams are written
    // differently.
    for (const char* const kind : {"Dvd", "BdCsesf"})
    {
        // Each kind gets a new stream, since check takes the whole content as one film.
        const auto stream = Make<LimitedStream>();
        stream->tellsPosition = false;
        const auto check = [&](const std::string& path) {
            std::ofstream(path, std::ios::binary) << stream->bytes;
            const Film film(path);
            EXPECT_EQ(film.pictures.size(), 40u);
            ExpectInStep(film);
        };
        RunMpegJobs(folder, {{"film.mkv", kind, MpegKind(kind), check, [&](Conversions& conversions, LONG file) {
                                  conversions
                                      .Option<IKMTranscoderOptionSetOutputStream>(KMT_OPTION_SETOUTPUTSTREAM, {file})
                                      ->SetOutputStream(stream);
                              }}});
    }
}

TEST(MpegTargets, PauseResumeAndCancel)
{
    const MediaFolder folder;
    folder.Make("film.mkv",
                "-f lavfi -i testsrc2=s=96x80:d=30 -f lavfi -i sine=d=30 -c:v libx264 -preset ultrafast -c:a flac");
    // The cancelled round comes first: both write film.mpg, and a finished one from before would
    // spoil the check that none is left.
    for (const bool cancels : {true, false})
    {
        Conversions conversions;
        ASSERT_EQ(conversions.Add(folder.WidePath("film.mkv"), KMT_PROFILETYPE_VIDEO_MPEG, folder.WidePath("film.mpg"),
                                  MpegKind("Vcd")),
                  S_OK);
        conversions.Start();
        // A value below 1 shows that the pause came before the end, so that resuming or cancelling
        // still has something to act on.
        EXPECT_LT(conversions.PauseOnceBegun(), 1);
        Sleep(300);
        EXPECT_EQ(cancels ? conversions.Cancel() : conversions->Resume(), S_OK);
        EXPECT_EQ(conversions.Wait()[0] == "Finished", !cancels);
        ASSERT_EQ(std::filesystem::exists(folder.Path("film.mpg")), !cancels);
        if (cancels)
            continue;
        EXPECT_EQ(ProgressOf(conversions.AllJobs()), 1);
        // 30 seconds at 25 are 750 pictures, so none was lost or doubled by the pause.
        EXPECT_EQ(CodedPictures(folder.Path("film.mpg")).bits.size(), 750u);
    }
}

TEST(MpegTargets, FailClearlyAndLeaveNoFile)
{
    const MediaFolder folder;
    const std::string film = folder.Make("film.mkv", std::string(TestPicture) + Sound + "-c:v libx264 -c:a ac3");
    folder.Make("song.flac", Sound);
    // The filter damages the coded pictures but leaves the container whole, so the source can be
    // added and the failure comes only while it is converted.
    folder.Make("lost.mkv", "-i " + film + " -c copy -bsf:v noise=amount=1");
    const std::string lossless = folder.Make("lossless.mkv", "-i " + film + " -c:v copy -c:a flac");
    folder.Make("lost sound.mkv", "-i " + lossless + " -c copy -bsf:a noise=amount=1");
    // The results get a folder of their own, so that anything left behind can be seen whatever its
    // name.
    std::filesystem::create_directory(folder.Path("out"));
    // Gives "Refused" if the source can't even be added, else the result, with a note if something
    // lies in the folder. Leftovers of one run would also show in the runs after it.
    const auto run = [&](const char* source, const Settings& settings,
                         const std::function<void(Conversions&)>& prepare = {}) -> std::string {
        Conversions conversions;
        if (FAILED(conversions.Add(folder.WidePath(source), KMT_PROFILETYPE_VIDEO_MPEG, folder.WidePath("out/a.mpg"),
                                   settings)))
            return "Refused";
        if (prepare)
            prepare(conversions);
        const std::string result = conversions.Run().at(0);
        return std::filesystem::is_empty(folder.Path("out")) ? result : result + " with a file";
    };
    const auto failed = [](KMT_Error code) { return "Failed " + std::to_string(code); };
    EXPECT_EQ(run("song.flac", {}), "Refused");
    EXPECT_EQ(run("lost.mkv", {}), failed(KMT_Error_CannotUseSource));
    EXPECT_EQ(run("lost sound.mkv", {}), failed(KMT_Error_CannotUseSource));
    // The source has AC-3 sound, which this target doesn't take. Here the copy fails, whereas
    // sound that can't be copied at all is encoded in the test above.
    EXPECT_EQ(run("film.mkv", MpegKind("Svcd") + PassThrough), failed(KMT_Error_BuildEncoderGraph));
    EXPECT_EQ(run("film.mkv", {},
                  [](Conversions& conversions) {
                      conversions.Option<IKMTranscoderOptionCrop>(KMT_OPTION_CROP, {0})->SetCropRect(0, 48, 0, 48);
                  }),
              failed(KMT_Error_CannotUseSource));
    EXPECT_EQ(run("film.mkv", {},
                  [&](Conversions& conversions) {
                      const auto option = conversions.Option<IKMTranscoderOptionSubtitle>(KMT_OPTION_SUBTITLE, {0});
                      option->AddSubtitleFile(CComBSTR(folder.WidePath("missing.srt")), 0, 0, 0, 0, 0);
                      option->SetSubtitleEnabled(VARIANT_TRUE);
                  }),
              failed(KMT_Error_CannotUseSource));
    // Both containers must report a full stream as lack of space, and must not create the path
    // that was given to Add.
    for (const char* const kind : {"Dvd", "BdCsesf"})
    {
        EXPECT_EQ(run("film.mkv", MpegKind(kind),
                      [](Conversions& conversions) {
                          const auto stream = Make<LimitedStream>();
                          stream->room = 5000;
                          conversions.Option<IKMTranscoderOptionSetOutputStream>(KMT_OPTION_SETOUTPUTSTREAM, {0})
                              ->SetOutputStream(stream);
                      }),
                  failed(KMT_Error_NotEnoughSpace));
    }
    // This lasts until the end of the test, so it has to stay behind the runs that need the
    // encoder.
    const ClassRemoval missing(CLSID_KavoMpegVideoEncoder);
    EXPECT_EQ(run("film.mkv", {}), failed(KMT_Error_BuildEncoderGraph));
}
} // namespace
