// The program behind ./transcode.
#include "Support/MediaGraph.h"
#include "Support/PictureSubtitles.h"

#include <cmath>
#include <cstring>

#include <sys/stat.h>

namespace
{
class CommandLine : public testing::Test
{
protected:
    // What it prints, and its status. Names are those of the folder.
    std::string Run(const std::string& arguments, const std::string& environment = "")
    {
        // The subshell keeps the change of folder to itself. The arguments are read by a shell, so
        // names with spaces need quotes of their own, and LC_ALL=C keeps the system's messages in
        // English. The status is printed last, which is why an expected text ends with it.
        return RunTool("(cd '" + folder.Path("") + "'; LC_ALL=C " + environment + " '" + Program() + "' " + arguments +
                       "; echo status $?)");
    }
    static std::string Program()
    {
        return std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../transcode";
    }
    const MediaFolder folder;
};
// Compared with the whole output, this also says that nothing else was printed.
constexpr char Success[] = "status 0\n";

TEST_F(CommandLine, KeepsTheSoundOfTheSourceUnlessItIsSet)
{
    folder.Make("fine.flac", "-f lavfi -i anoisesrc=d=0.2:r=96000 -sample_fmt s32");
    folder.Make("finest.flac", "-f lavfi -i anoisesrc=d=0.2:r=192000 -sample_fmt s32");
    folder.Make("speech.wav", "-f lavfi -i sine=d=0.2:r=16000");
    folder.Make("surround.ac3", "-f lavfi -i sine=d=0.2:r=48000 -ac 4");
    // A target takes over the rate, the channels and the depth of its source as far as it can. 16
    // bits at 22050 Hz in one channel give 352800 bits a second. An MP3 of 192000 needs at least
    // 32000 Hz, so there the setting brings a second one.
    const struct
    {
        const char *arguments, *target, *format; // rate, channels, and depth or bitrate
        // What the program must say. A loss that wasn't asked for is told, as when 4 channels
        // become 2, while b.flac loses bits in silence because that was set.
        const char* loss = "";
    } cases[] = {
        {"fine.flac", "a.flac", "96000,1,24"},
        {"--set KMT.AudioProperty.BitsPerSample=16 --set KMT.AudioProperty.Channels=2 fine.flac", "b.flac",
         "96000,2,16"},
        {"fine.flac", "a.mp3", "48000,1,128000"},
        {"speech.wav", "a.wav", "22050,1,352800"},
        {"speech.wav", "b.mp3", "16000,1,32000"},
        {"--set KMT.AudioProperty.Bitrate=192000 speech.wav", "c.mp3", "32000,1,192000",
         "speech.wav: the settings also bring KMT.AudioProperty.SampleRate=32000\n"},
        {"surround.ac3", "a.ogg", "48000,4,256000"},
        {"surround.ac3", "c.flac", "48000,2,16", "surround.ac3: 4 channels become 2\n"},
        {"finest.flac", "d.flac", "96000,1,24", "finest.flac: 192000 Hz become 96000\n"},
    };
    for (const auto& row : cases)
    {
        // FLAC is asked for its depth and the others for their bitrate; either comes after the
        // rate and the channels.
        const std::string target = row.target, last = target.ends_with("flac") ? "bits_per_raw_sample" : "bit_rate";
        EXPECT_EQ(Run(row.arguments + (" " + target)), std::string(row.loss) + Success);
        EXPECT_EQ(AskAbout(folder.Path(target), "stream=sample_rate,channels," + last), row.format) << target;
    }
    // At 32 bits the comparison also covers the lowest of the 24 bits, which a 16-bit one would
    // drop.
    EXPECT_TRUE(DecodeSound(folder.Path("a.flac"), "s32le") == DecodeSound(folder.Path("fine.flac"), "s32le"));
    // A new profile for AAC has a variable bitrate, which leaves none to choose.
    EXPECT_EQ(Run("--set KMT.AudioProperty.Bitrate=48000 speech.wav a.m4a"), Success);
    EXPECT_EQ(AskAbout(folder.Path("a.m4a"), "stream=sample_rate,channels"), "16000,1");
    EXPECT_EQ(Run("--set KMT.AudioProperty.EncodingPass=2 --set KMT.AudioProperty.Bitrate=48000 speech.wav b.m4a"),
              Success);
}

// AAC begins with a packet that lies before the sound.
TEST_F(CommandLine, LosesNothingOfASong)
{
    // The click lasts from sample 96 to 120, well within the first 1024 that an AAC packet holds:
    // a beginning that is cut off or late misses it.
    folder.Make("a.wav", "-f lavfi -i \"aevalsrc='0.7*between(t,0.002,0.0025)+0.1*sin(2000*t)':s=48000:d=2\" -ac 2");
    const auto decode = [&](const std::string& name) {
        const std::string bytes = DecodeSound(folder.Path(name));
        std::vector<int16_t> samples(bytes.size() / 2);
        std::memcpy(samples.data(), bytes.data(), samples.size() * 2);
        return samples;
    };
    const std::vector<int16_t> source = decode("a.wav");
    // Compares the sound from its start with the source from first on. Were it shifted, the click
    // of about 0.7 * 32768 = 22900 would meet the quiet tone and pass the 4000 that the codec's
    // own noise may reach. The assertion leaves the lambda, not the test, and keeps the loop
    // inside the vector.
    const auto expectSound = [&](const std::vector<int16_t>& sound, size_t first, size_t count) {
        ASSERT_GE(sound.size(), count);
        double noise = 0;
        for (size_t i = 0; i < count; ++i)
            noise = std::max(noise, std::abs(0.0 + sound[i] - source[first + i]));
        EXPECT_LT(noise, 4000);
    };
    for (const std::string target : {"a.m4a", "a.mp4", "a.mov"})
    {
        SCOPED_TRACE(target);
        EXPECT_EQ(Run("a.wav " + target), Success);
        expectSound(decode(target), 0, 4800);
    }
    // One second of two channels. The two ranges must join at 1 s without a gap, so the second
    // file is compared from there.
    constexpr size_t half = 2 * 48000;
    EXPECT_EQ(Run("--range 0-1 a.wav first.m4a") + Run("--range 1- a.wav second.m4a"), std::string(Success) + Success);
    expectSound(decode("first.m4a"), 0, half);
    expectSound(decode("second.m4a"), half, half);
    // Where it ends is told to the sample.
    folder.Make("odd.wav", "-f lavfi -i sine=d=1 -af atrim=end_sample=12345");
    EXPECT_EQ(Run("odd.wav odd.m4a"), Success);
    // 12345 isn't a multiple of 1024, so the last packet is partly filled and the file has to say
    // how much of it counts. The way back to WAVE must respect that.
    EXPECT_EQ(AskAbout(folder.Path("odd.m4a"), "stream=duration_ts"), "12345");
    EXPECT_EQ(Run("odd.m4a back.wav"), Success);
    EXPECT_EQ(AskAbout(folder.Path("back.wav"), "stream=duration_ts"), "12345");
    // Also where it begins a little after the pictures.
    folder.Make("late.mp4", "-f lavfi -i color=s=64x48:d=0.5 -itsoffset 0.01 -f lavfi -i sine=d=0.5 -c:a alac");
    EXPECT_EQ(Run("late.mp4 late.wav"), Success);
    // The sound itself is 0.5 * 44100 samples; the 10 ms before it are neither added as silence
    // nor taken off its end.
    EXPECT_EQ(AskAbout(folder.Path("late.wav"), "stream=duration_ts"), "22050");
}

TEST_F(CommandLine, SetsTheEffortOfTheMp3Encoder)
{
    folder.Make("a.wav", "-f lavfi -i anoisesrc=d=0.5");
    const auto encode = [&](const std::string& quality) {
        EXPECT_EQ(Run("--set KMT.AudioProperty.Quality=" + quality + " a.wav a.mp3"), Success);
        return DecodeSound(folder.Path("a.mp3"));
    };
    const std::string usual = encode("1");
    // 0 gives the same as 1 and isn't the bottom of the scale; a small value such as 0.05 is what
    // changes the sound.
    EXPECT_TRUE(encode("0") == usual);
    EXPECT_FALSE(encode("0.05") == usual);
}

TEST_F(CommandLine, KeepsWhatAFilmHasUnlessItIsSet)
{
    folder.Make("film.mkv", "-f lavfi -i testsrc2=s=320x180:d=0.5 -f lavfi -i sine=d=0.5:r=48000 -ac 6 -c:a ac3");
    folder.Make("mono.mkv", "-f lavfi -i testsrc2=s=320x180:d=0.5 -f lavfi -i sine=d=0.5");
    // The sound of the timeline has two channels although that of its clip has six, which is why
    // d.mp4 gets 2.
    const auto writeTimeline =
        [&](const std::string& name, const std::string& size) {
            std::ofstream(folder.Path(name))
                << "<timeline><video " << size << " rate='25'><clip file='film.mkv' out='0.2'/>"
                << "</video><audio rate='48000' channels='2'><clip file='film.mkv' out='0.2'/></audio></timeline>";
        };
    writeTimeline("small.timeline", "width='320' height='180'");
    writeTimeline("large.timeline", "width='3840' height='2160'");
    // One setting keeps the picture's shape: a width of 160 gives 160 * 180 / 320 = 90. For c.mpg
    // a height of 96 would give 170.7, which goes up to 176 = 11 * 16. Pictures too large for the
    // format shrink, 3840 by 2160 to 2048 by 1152 in d.mpg. The order of the rows counts, as a.avi
    // is the target of one and the source of the next.
    const struct
    {
        const char *arguments, *target, *picture, *channels;
    } cases[] = {
        {"film.mkv", "a.mp4", "320\n180", "6"},
        {"mono.mkv", "b.mkv", "320\n180", "1"},
        {"film.mkv", "a.avi", "320\n180", "2"}, // its MP3 has no more
        {"--set KMT.AudioProperty.Bitrate=192000 a.avi", "b.mp4", "320\n180", "2"},
        {"--set KMT.VideoProperty.Width=160 film.mkv", "c.mp4", "160\n90", "6"},
        {"--set KMT.VideoProperty.Width=160 film.mkv", "c.wmv", "160\n90", "2"},
        {"--set KMT.VideoProperty.Height=96 film.mkv", "c.mpg", "176\n96", "2"}, // whole blocks
        {"film.mkv", "a.m2ts", "720\n576", "2"},
        {"--set KMT.VideoProperty.Width=160 small.timeline", "d.mp4", "160\n90", "2"},
        {"large.timeline", "d.mpg", "2048\n1152", "2"},
        {"large.timeline", "d.m2ts", "1920\n1080", "2"},
    };
    for (const auto& row : cases)
    {
        const std::string target = row.target;
        EXPECT_EQ(Run(row.arguments + (" " + target)), Success);
        const auto ask = [&](const std::string& what) {
            return AskAbout(folder.Path(target), what + " -of default=nw=1:nk=1");
        };
        const std::string size = ask("stream=width,height -select_streams v:0");
        EXPECT_TRUE(size.starts_with(row.picture)) << target << size;
        EXPECT_TRUE(ask("stream=channels -select_streams a:0").starts_with(row.channels)) << target;
    }
}

TEST_F(CommandLine, ChangesNothingUnsetThatCanStay)
{
    folder.Make("film.mkv", "-f lavfi -i testsrc2=s=320x180:d=0.5 -f lavfi -i sine=d=0.5:r=48000 -ac 2");
    // The effects are the settings that the program names as brought along by the one that is set.
    // In a.mpg the frame rate brings another sound codec, yet the sound keeps its 48000 Hz and two
    // channels. Empty: nothing is printed but the status.
    const struct
    {
        const char *settings, *target, *sound, *rate, *effects;
    } cases[] = {
        {"KMT.VideoProperty.FrameRate=29.97", "a.mpg", "ac3,48000,2", "30000/1001",
         "KMT.AudioProperty.Encoding=Encoding.Audio.Ac3"},
        {"KMT.VideoProperty.MaxGopSize=15", "b.m2ts", "ac3,48000,2", "30000/1001",
         "KMT.VideoProperty.FrameRate=29.97, KMT.VideoProperty.Height=480"},
        {"KMT.AudioProperty.Encoding=Encoding.Audio.Mp3", "c.flv", "mp3,44100,2", "25/1",
         "KMT.AudioProperty.SampleRate=44100"},
        {"KMT.AudioProperty.Channels=1", "d.wmv", "wmav2,44100,1,160000", "25/1", ""},
    };
    for (const auto& row : cases)
    {
        const std::string effects = row.effects, target = row.target;
        EXPECT_EQ(Run(std::string("--set ") + row.settings + " film.mkv " + target),
                  (effects.empty() ? "" : "film.mkv: the settings also bring " + effects + "\n") + Success);
        const std::string sound = AskAbout(folder.Path(target), "stream=codec_name,sample_rate,channels,bit_rate "
                                                                "-select_streams a:0");
        EXPECT_TRUE(sound.starts_with(row.sound)) << sound;
        EXPECT_TRUE(AskAbout(folder.Path(target), "stream=r_frame_rate -select_streams v:0").starts_with(row.rate));
    }
}

TEST_F(CommandLine, TellsOfNoEffectThatNobodyHasOrMisses)
{
    folder.Make("silent.mp4", "-f lavfi -i testsrc2=s=64x48:d=0.2");
    folder.Make("six.wav", "-f lavfi -i sine=d=0.2:r=48000 -ac 6");
    // The first setting brings another sound codec in the test above, but this film has no sound,
    // and in the last row fewer channels are just what was asked for. So the output is the bare
    // status.
    for (const char* const conversion :
         {"KMT.VideoProperty.FrameRate=29.97 silent.mp4 a.mpg", "KMT.AudioProperty.Bitrate=192000 silent.mp4 b.mp4",
          "KMT.GeneralProperty.KDProfileType={D0000008-E965-440D-9C3E-E04704629F99} six.wav c.mkv",
          "KMT.AudioProperty.Channels=2 six.wav d.ogg"})
        EXPECT_EQ(Run(std::string("--set ") + conversion), Success) << conversion;
}

TEST_F(CommandLine, GivesAFilmItsBitrateOnAverage)
{
    // A constant one leaves unused what the first half doesn't need.
    folder.Make("film.mkv",
                "-f lavfi -i \"color=s=160x120:d=3[still];testsrc2=s=160x120:d=3,noise=alls=20:allf=t[busy];"
                "[still][busy]concat\"");
    EXPECT_EQ(Run("--set KMT.VideoProperty.Bitrate=200000 film.mkv a.mp4"), Success);
    // The still half needs little, so the busy one has to get more than 200000 for the whole film
    // to come near it.
    EXPECT_GT(std::stoi(AskAbout(folder.Path("a.mp4"), "stream=bit_rate")), 180000);
}

TEST_F(CommandLine, MakesMpeg4WithoutDamage)
{
    folder.Make("film.mkv", "-f lavfi -i testsrc2=s=640x360:d=2 -c:v libx264 -preset ultrafast -qp 10");
    EXPECT_EQ(Run("--set KMT.VideoProperty.Bitrate=1000000 --set KMT.VideoProperty.4MotionVectors=1 "
                  "--set KMT.VideoProperty.PsychoVisualPicture=0 film.mkv a.avi"),
              Success);
    // The tool decodes the whole file into nothing and prints errors alone, so an empty text means
    // that it met none.
    EXPECT_EQ(RunTool("ffmpeg -nostdin -v error -i '" + folder.Path("a.avi") + "' -f null -"), "");
}

TEST_F(CommandLine, GivesEachTrackItsChannels)
{
    // The same tone three times. The text breaks off where the channels of the first track are
    // due; the two films below add them and those of the other tracks.
    const std::string tones = "-f lavfi -i testsrc2=s=64x48:r=50:d=0.5 -f lavfi -i sine=d=0.5:r=48000 "
                              "-map 0 -map 1 -map 1 -map 1 -c:a ac3 -ac:a:0 ";
    folder.Make("rising.mkv", tones + "2 -ac:a:1 6 -ac:a:2 1");
    folder.Make("falling.mkv", tones + "6 -ac:a:1 2 -ac:a:2 6");
    std::ofstream(folder.Path("cut.timeline"))
        << "<timeline><video width='64' height='48' rate='50'><clip file='rising.mkv' out='0.5'/></video>"
           "<audio rate='48000' channels='2'><clip file='rising.mkv' out='0.5'/></audio>"
           "<audio rate='48000' channels='6'><clip file='falling.mkv' out='0.5'/></audio></timeline>";
    // A setting holds for the three tracks alike and even widens the one with a single channel.
    // Without it, AVI narrows 6 to 2 and leaves 1 as it is.
    const struct
    {
        const char *arguments, *target, *channels;
    } cases[] = {
        {"rising.mkv", "a.mp4", "2\n6\n1"},
        {"falling.mkv", "a.mkv", "6\n2\n6"},
        {"--range 0.1-0.3 falling.mkv", "a.mov", "6\n2\n6"},
        {"--set KMT.AudioProperty.Channels=2 rising.mkv", "b.mp4", "2\n2\n2"},
        {"rising.mkv", "a.avi", "2\n2\n1"},
        {"cut.timeline", "c.mp4", "2\n6"},
    };
    for (const auto& row : cases)
    {
        const std::string target = row.target;
        EXPECT_EQ(Run(row.arguments + (" " + target)), Success);
        EXPECT_EQ(AskAbout(folder.Path(target), "stream=channels -select_streams a -of default=nw=1:nk=1"),
                  row.channels)
            << target;
    }
    // No centre came from a sound with two channels on its way.
    const std::string surround = DecodeSound(folder.Path("c.mp4"), "f32le", "-map 0:a:1 -af 'pan=1c|c0=c2'");
    // The filter takes the third channel, the centre. An empty decode has no byte that isn't zero
    // and fails too.
    EXPECT_TRUE(std::ranges::any_of(surround, [](char byte) { return byte != 0; }));
    // Without a rate of its own, Windows Media takes the timeline's.
    EXPECT_EQ(Run("cut.timeline c.wmv"), Success);
    // Half a second at 50 pictures a second.
    EXPECT_EQ(AskAbout(folder.Path("c.wmv"), "stream=nb_read_packets -count_packets -select_streams v"), "25");
}

TEST_F(CommandLine, LeavesNothingUnfinishedWhenASignalEndsIt)
{
    folder.Make("a.mkv", "-f lavfi -i testsrc2=s=64x48:d=60");
    // At first there is no b.mp4, and the program writes straight to that name. The write at the
    // loop's end puts a file there, so the second time the work goes to a name of its own, and
    // that is the one to wait for.
    for (const std::string begun : {"b.mp4", "unfinished 1.mp4"})
    {
        // What a shell begins in the background ignores the signal, unless it is told otherwise.
        const std::string text = RunTool("(cd '" + folder.Path("") + "'; env --default-signal=INT '" + Program() +
                                         "' --set KMT.VideoProperty.Width=3840 a.mkv b.mp4 2>&1 & pid=$!; "
                                         "while [ ! -e '" +
                                         folder.Path(begun) +
                                         "' ] && kill -0 $pid; do sleep 0.1; done; "
                                         "kill -INT $pid; wait $pid; echo status $?)");
        // 128 + 2, the number of SIGINT, and no message.
        EXPECT_EQ(text, "status 130\n");
        EXPECT_FALSE(std::filesystem::exists(folder.Path(begun)));
        folder.Write("b.mp4", "earlier");
    }
    EXPECT_EQ(ReadBytes(folder.Path("b.mp4")), "earlier");
}

TEST_F(CommandLine, SaysWhatIsWrong)
{
    folder.Make("a.mp4", "-f lavfi -i testsrc2=s=64x48:d=1 -f lavfi -i sine=d=1");
    // These files are whole at first and then lose their second half. AVI and MP4 carry pictures,
    // the others noise. The MP4 is written in fragments, since an ordinary one has its index at
    // the end and couldn't be read after the cut.
    for (const std::string name : {"half.flac", "half.wav", "half.caf", "half.ogg", "half.wma", "half.avi", "half.mp4"})
    {
        const std::string half = folder.Make(name, name == "half.avi"   ? "-f lavfi -i testsrc2=s=64x48:d=4"
                                                   : name == "half.mp4" ? "-f lavfi -i testsrc2=s=64x48:d=4 -g 10 "
                                                                          "-movflags frag_keyframe+empty_moov"
                                                                        : "-f lavfi -i anoisesrc=d=4");
        std::filesystem::resize_file(half, std::filesystem::file_size(half) / 2);
    }
    folder.Write("chapters",
                 ";FFMETADATA1\n[CHAPTER]\nTIMEBASE=1/1\nSTART=0\nEND=3\n[CHAPTER]\nTIMEBASE=1/1\nSTART=3\nEND=4\n");
    const std::string film = folder.Make("half.mkv", "-f lavfi -i testsrc2=s=64x48:d=4 -i '" + folder.Path("chapters") +
                                                         "' -map 0 -map_metadata 1");
    std::filesystem::resize_file(film, std::filesystem::file_size(film) / 2);
    folder.Make("disc.wav", "-f lavfi -i sine=d=1");
    // ISO 9660 has its first descriptor in sector 16, and after one byte of type comes this mark:
    // 16 * 2048 + 1 = 32769. Opened for reading and writing, the file keeps the rest, so it is a
    // sound file that also looks like a disc.
    std::fstream(folder.Path("disc.wav"), std::ios::in | std::ios::out | std::ios::binary).seekp(32769) << "CD001";
    folder.Make("photo.jpg", "-f lavfi -i testsrc2=s=64x48 -frames:v 1");
    folder.Make("book.m4a", "-f lavfi -i sine=d=4 -i '" + folder.Path("photo.jpg") + "' -i '" +
                                folder.Path("chapters") +
                                "' -map 0 -map 1 -map_chapters 2 -c:v copy -disposition:v attached_pic");
    // There is no disc.bin; the row below wants its answer from the sheet alone.
    std::ofstream(folder.Path("disc.cue")) << "FILE \"disc.bin\" BINARY\n";
    std::ofstream(folder.Path("cut.timeline"))
        << "<timeline><video width='64' height='48' rate='25'><clip file='a.mp4' out='1'/></video></timeline>";
    std::ofstream(folder.Path("endless.timeline"))
        << "<timeline><audio rate='8000' channels='1'><clip file='a.mp4'/></audio></timeline>";
    std::ofstream(folder.Path("odd.timeline")) << "<timeline><video width='63' height='48' rate='25'/></timeline>";
    // Keeps the first and the last half second of three, which is the 1.0 s of 3.0 s in the
    // message.
    folder.Make("gaps.mka", "-f lavfi -i sine=d=3:r=48000 -af \"aselect='lt(t,0.5)+gte(t,2.5)'\" -c:a libopus");
    // The inner file is made first, then copied packet by packet with damage done to the bytes, so
    // that the container stays in order while the sound in it doesn't.
    folder.Make("noise.mkv",
                "-i '" + folder.Make("clear.mkv", "-f lavfi -i testsrc2=s=64x48:d=4 -f lavfi -i sine=d=4 -c:a aac") +
                    "' -c copy -bsf:a noise=amount=1");
    const std::string subtitled =
        "-i '" + folder.Path("a.mp4") + "' -i '" + MakeBoxSubtitles(folder) + "' -map 0 -map 1 -c copy ";
    folder.Make("dvb.mkv", subtitled + "-c:s dvbsub");
    // Must stand between the two films: dvb.mkv needs the size that the index tells, and
    // sizeless.mkv is made from the same index without it.
    RunTool("sed -i 's/720x576/0x0/' '" + folder.Path("box.idx") + "'");
    folder.Make("sizeless.mkv", subtitled);
    std::filesystem::create_symlink("loop.mp4", folder.Path("loop.mp4"));
    // Other names for the same file. The first shows that a clip is known by what it is and not by
    // its name; the second has letters outside ASCII.
    for (const char* const name : {"same.mp4", "größe ё.mp4"})
        std::filesystem::create_hard_link(folder.Path("a.mp4"), folder.Path(name));
    // A pipe without a reader would block whoever opens it for writing, so the program has to
    // refuse it beforehand.
    ASSERT_EQ(mkfifo(folder.Path("pipe.mp4").c_str(), 0600), 0);
    const struct
    {
        // Searched for anywhere in the output. One that runs on to the status says that nothing
        // comes between, as with the chapters and the cover art.
        const char *arguments, *text;
        int status = 1;
        // Stands before the program's name and holds for that run alone. The rows that use it name
        // a folder for temporary files that isn't there, and show that two passes and WMA need
        // one.
        const char* environment = "";
    } cases[] = {
        {"--help", "extensions of OUTPUT: wav, mp3, m4a, flac", 0},
        {"a.mp4 b.aac", "b.aac: no format for this extension"},
        {"--set KMT.AudioProperty.SampleRate=1 a.mp4 b.mp3", "SampleRate=1: not possible"},
        {"--set Width=1 a.mp4 b.mp4", "\nWidth: no such property; those above can be set\nstatus"},
        {"--range 5- a.mp4 b.wav", "a.mp4: the range begins at 5 s, but the source ends at 1"},
        {"--range 5-6 a.mp4 b.mp4", "a.mp4: the range begins at 5 s, but the source ends at 1"},
        {"a.mp4 pipe.mp4", "pipe.mp4: the target can't be written"},
        {"a.mp4 missing/b.mp4", "missing/b.mp4: there is no folder /"},
        {"a.mp4 .", ".: this is a folder"},
        {"a.mp4 ''", "the name of OUTPUT is empty"},
        {"--rnage 2-5 a.mp4 b.mp4", "--rnage: no such option"},
        {"--range=2-5 a.mp4 b.mp4", "--range=2-5: no such option"},
        {". b.mp4", "the example Disc"},
        {"disc.wav b.mp4", "the example Disc"},
        {"disc.cue b.mp4", "the example AudioCd"},
        {"photo.jpg b.mp4", "the example Stream"},
        {"loop.mp4 b.mp4", "loop.mp4: Too many levels of symbolic links"},
        {"missing.mp4 b.mp4", "missing.mp4: No such file or directory"},
        {"\"$(printf 'clear\\033[2J\\nit.mp4')\" b.mp4", "clear?[2J?it.mp4: No such file or directory"},
        {"cut.timeline same.mp4", "same.mp4: this is a clip of the timeline"},
        {"endless.timeline b.mp4", "endless.timeline: no timeline: <clip> needs out; possible is a time"},
        {"odd.timeline b.mp4",
         "odd.timeline: no timeline: <video> can't have width=\"63\"; possible is 16 to 8192, even"},
        {"--set KMT.GeneralProperty.DevAudioCT=DCT.VoiceCodecS1 a.mp4 b.wma",
         "VoiceCodecS1: not possible with what else is set"},
        {"'größe ё.mp4' größe.avi", Success, 0},
        {"half.flac b.wav", "half.flac: ends at ", 0},
        {"half.wav b.flac", "half.wav: ends at 2.0 s of 4.0 s", 0},
        {"half.caf b.flac", "half.caf: ends at 2.0 s of 4.0 s", 0},
        {"half.ogg b.flac", " s, where it was cut off", 0},
        {"--range 0-0.5 half.ogg b.flac", "status 0", 0},
        {"half.wma b.flac", " s of 4.0 s", 0},
        {"half.avi b.mkv", " s of 4.0 s", 0},
        {"half.mp4 b.mkv", " s, where it was cut off", 0},
        {"dvb.mkv b.mp4", "dvb.mkv: left out: subtitles (DVB_SUBTITLE)", 0},
        {"sizeless.mkv b.mkv", "sizeless.mkv: left out: subtitles (VOBSUB)", 0},
        {"--set KMT.VideoProperty.Height=4000 a.mp4 b.mp4",
         "Height=4000: not possible in the picture's shape; allowed are 0 to 3072"},
        {"book.m4a b.mp3", "book.m4a: left out: chapters, cover art\nstatus", 0},
        {"half.mkv b.mp4", "half.mkv: ends at ", 0},
        {"gaps.mka b.wav", "gaps.mka: there is sound for 1.0 s of 3.0 s", 0},
        {"noise.mkv b.mp4", "noise.mkv: there is sound for ", 0},
        {"--set KMT.AudioProperty.Bitrate=192000 a.mp4 b.m2ts", "Bitrate=192000: not possible in b.m2ts"},
        {"--set KMT.VideoProperty.Encoding=Encoding.Video.Vcd --set KMT.VideoProperty.Width=640 a.mp4 b.mpg",
         "Encoding.Video.Vcd doesn't go with KMT.VideoProperty.Width=640; KMT.VideoProperty.Width can be 0, 352\n"},
        {"--set KMT.VideoProperty.Width=1280 a.mp4 b.m2ts",
         "Width=1280: not possible in b.m2ts; KMT.VideoProperty.Width can be 0, 720, 1920\n"},
        {"--set KMT.VideoProperty.Width=8000 a.mp4 b.mp4",
         "Width=8000: not possible in b.mp4; KMT.VideoProperty.Width can be 4096 at most\n"},
        {"--set KMT.AudioProperty.Bitrate=192000 --set KMT.AudioProperty.BitrateMode=BitrateMode.Variable a.mp4 b.m4a",
         "; KMT.AudioProperty.BitrateMode can be BitrateMode.Average, BitrateMode.Constant\n"},
        {"--set KMT.VideoProperty.BitrateMode=BitrateMode.Variable --set KMT.VideoProperty.Bitrate=500000 a.mp4 b.wmv",
         "; KMT.VideoProperty.BitrateMode can be BitrateMode.Constant\n"},
        {"--set KMT.AudioProperty.SampleRate=22050 --set KMT.AudioProperty.VbrQuality=0.8 a.mp4 b.mp3",
         "VbrQuality=0.8; KMT.AudioProperty.SampleRate can be 32000, 44100, 48000\n"},
        {"--set KMT.AudioProperty.Bitrate=192000 --set KMT.AudioProperty.Quality=0.5 a.mp4 b.wmv",
         "KMT.AudioProperty.Bitrate=192000 doesn't go with KMT.AudioProperty.Quality=0.5\n"},
        {"--set KMT.AudioProperty.Channels=2 --set KMT.AudioProperty.Bitrate=384000 a.mp4 b.mp4",
         "; KMT.AudioProperty.Bitrate can be 64000, 96000, 128000, 160000, 192000, 256000, 320000\n"},
        {"--set KMT.VideoProperty.BitrateMode=BitrateMode.Average --set KMT.GeneralProperty.EncodingPass=2 a.mp4 b.mp4",
         "(TMPDIR)", 1, "TMPDIR=missing"},
        {"a.mp4 b.wma", "(TMPDIR)", 1, "TMPDIR=missing"},
    };
    for (const auto& row : cases)
    {
        const std::string text = Run(row.arguments, row.environment);
        EXPECT_NE(text.find(row.text), text.npos) << text;
        EXPECT_TRUE(text.ends_with("status " + std::to_string(row.status) + "\n")) << text;
    }
    // Nothing is missing of a film that begins late, and whose sound is shorter and last subtitle longer than its
    // pictures.
    folder.Write("long.srt", "1\n00:00:00,500 --> 00:00:05,000\ntext\n");
    // The film runs from 2 to 4 s, with sound for its first second and a subtitle that ends 3 s
    // after the pictures. None of that is a loss to report.
    folder.Make("long.mkv", "-f lavfi -i testsrc2=s=64x48:d=2 -f lavfi -i sine=d=1 -i '" + folder.Path("long.srt") +
                                "' -output_ts_offset 2");
    EXPECT_EQ(Run("long.mkv long.avi"), std::string("long.mkv: left out: subtitles (text)\n") + Success);
    for (const char* const target : {"long.mp4", "long.wav"})
        EXPECT_EQ(Run(std::string("long.mkv ") + target), Success) << target;
}

TEST_F(CommandLine, MissesNothingOfAFileThatIsWhole)
{
    const std::string quietFirst = "-f lavfi -i \"aevalsrc='if(lt(t,2),0,random(0))':d=6\" ",
                      film = "-f lavfi -i testsrc2=s=64x48:d=2 -f lavfi -i sine=d=2 ";
    // Without the header that tells the length, a guess from the two quiet seconds at the start
    // comes out too long, as the noise after them takes more bits. The file mustn't look cut off
    // for that.
    folder.Make("guessed.mp3", quietFirst + "-q:a 4 -write_xing 0");
    // As behind a tag editor that adds a cover.
    const std::string edited = folder.Make("edited.wma", quietFirst);
    // Zeros fill the added two thirds, which hold no sound.
    std::filesystem::resize_file(edited, 3 * std::filesystem::file_size(edited));
    folder.Make("first.ts", film);
    folder.Make("later.ts", film + "-output_ts_offset 100");
    // In shortened.ts the time jumps by some 100 s where the second film begins. Through a pipe
    // the tool can't go back to fill in the lengths at the head of piped.avi.
    ExpectSuccess("cd '" + folder.Path("") + "' && cat first.ts later.ts > shortened.ts && ffmpeg -nostdin -v error " +
                  film + "-f avi - | cat > piped.avi");
    for (const char* const conversion :
         {"guessed.mp3 a.wav", "edited.wma b.wav", "shortened.ts c.wav", "shortened.ts c.mkv", "piped.avi d.mkv"})
        EXPECT_EQ(Run(conversion), Success) << conversion;
}
} // namespace
