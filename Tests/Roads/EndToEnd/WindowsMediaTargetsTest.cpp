// Songs and films into Windows Media files, the way a client does it.
#include "Jobs.h"

#include "Support/ProcessState.h"

#include <BuiltInModules.h>

#include <algorithm>
#include <optional>
#include <sstream>

namespace
{
namespace Audio = KMTAudioProperty;
namespace Video = KMTVideoProperty;
using Results = std::vector<std::string>;
constexpr const wchar_t* Type = KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC;
// Tests that count pictures or compare their times with the source use these settings, as a
// converted frame rate would change both.
const Settings AsSource{
    {Video::Width, 0}, {Video::Height, 0}, {Video::FramerateConversion, L"FramerateConversion.None"}};

// Text that doesn't start with a number becomes 0, so a file that can't be read shows up as a
// missed expectation and not as an exception.
double AskNumber(const std::string& path, const std::string& entry)
{
    return std::atof(AskAbout(path, entry).c_str());
}
// Builds the list that a run of equally failing jobs returns: the same text once for each job,
// ready to be compared with Run().
Results Failed(KMT_Error code, size_t jobs = 1)
{
    return Results(jobs, "Failed " + std::to_string(code));
}

// The source has a click of 6 ms right behind its start and another right before its end. If the
// encoder's delay stayed in the file, or its last block were lost, the first or last loud sample
// would be off by more than the 1 ms allowed.
TEST(WindowsMediaTargets, HoldEverySoundFormatFromFirstToLastSample)
{
    const MediaFolder folder;
    // 1500 Hz lies far below half of 22050, the lowest rate used here, so the clicks survive each
    // of the resamplings.
    folder.Make("clicks.flac",
                "-f lavfi -i \"aevalsrc='0.8*sin(2*PI*1500*t)*(between(t,0.002,0.008)+between(t,0.992,0.998))':"
                "s=44100:d=1:c=stereo\" -sample_fmt s16");
    std::vector<Job> jobs;
    // Queues one job. The facts serve both as the start of the file name and as the answer
    // expected from the finished file.
    const auto add = [&](int rate, int channels, const Settings& mode, int bitrate) {
        const std::string facts = FormatNarrow("wmav2,%d,%d,%d", rate, channels, bitrate);
        const auto check = [=](const std::string& path) {
            EXPECT_EQ(AskAbout(path, "stream=codec_name,sample_rate,channels,bit_rate"), facts);
            // One channel of signed bytes makes an index the same as a sample number, so index /
            // rate is a time: at 44100 the first click begins near sample 88.
            const std::string bytes = DecodeSound(path, "s8", "-ac 1");
            // The clicks peak at about 0.8 * 127 = 102, so 40 finds them early and still passes
            // over faint coding noise.
            const auto isLoud = [](signed char value) { return std::abs(value) > 40; };
            const auto first = std::ranges::find_if(bytes, isLoud) - bytes.begin();
            // This is the index just behind the last loud sample. If nothing is loud, first
            // becomes the full length and last becomes 0, and both expectations fail.
            const auto last = bytes.rend() - std::find_if(bytes.rbegin(), bytes.rend(), isLoud);
            EXPECT_NEAR(static_cast<double>(first) / rate, 0.002, 0.001);
            EXPECT_NEAR(static_cast<double>(last) / rate, 0.998, 0.001);
        };
        // What mode holds has to win over the settings before it: the rows that ask for 32000
        // expect that rate and not the 128000 given here.
        jobs.push_back(
            {"clicks.flac", facts + std::to_string(jobs.size()) + ".wma",
             Settings{{Audio::Bitrate, 128000}, {Audio::SampleRate, rate}, {Audio::Channels, channels}} + mode, check});
    };
    const auto quality = [](double value) {
        return Settings{{Audio::BitrateMode, L"BitrateMode.Variable"}, {Audio::Quality, value}};
    };
    for (const int rate : {22050, 32000, 44100, 48000})
    {
        add(rate, 1, {{Audio::Bitrate, 32000}}, 32000);
        add(rate, 2, {{Audio::Bitrate, 320000}}, 320000);
    }
    add(48000, 2, {{Audio::Bitrate, 32000}}, 32000);
    // With a variable rate the quality decides: 0 has to end at 24000 for one channel and 1 at
    // 256000 for two, although a bitrate of 128000 is set as well.
    add(44100, 1, quality(0), 24000);
    add(44100, 2, quality(1), 256000);
    // Asking for the professional codec must still give wmav2, at the usual 128000.
    add(44100, 2, {{KMTGeneralProperty::DevAudioCT, L"DCT.ProfessionalCodecM"}}, 128000);
    RunJobs(folder, Type, jobs);
}

// Noise gives the encoder no chance to save bits, so the size shows what the container adds.
TEST(WindowsMediaTargets, WasteLittleRoom)
{
    const MediaFolder folder;
    folder.Make("minute.wav", "-f lavfi -i anoisesrc=r=44100:d=60:a=0.2 -ac 2");
    std::vector<Job> jobs;
    for (const int bitrate : {128000, 320000})
        jobs.push_back(
            {"minute.wav", std::to_string(bitrate) + ".wma", {{Audio::Bitrate, bitrate}}, [=](const auto& path) {
                 // Five percent may come on top of the sound itself: at 128000 that is 16000 * 60
                 // * 1.05 = 1,008,000 bytes.
                 EXPECT_LT(static_cast<double>(std::filesystem::file_size(path)), bitrate / 8 * 60 * 1.05);
                 EXPECT_NEAR(AskNumber(path, "format=duration"), 60.1, 0.1);
             }});
    RunJobs(folder, Type, jobs);
}

// Several independent readers have to agree on the same file, since a header that one of them
// forgives can stop another. The title has a letter outside ASCII to show that tags keep their
// encoding.
TEST(WindowsMediaTargets, AreReadByOthersWithTagsAndIndex)
{
    const MediaFolder folder;
    folder.Make("film.mp4",
                "-f lavfi -i testsrc2=s=96x80:d=7 -f lavfi -i sine=d=7 -metadata title=Título -metadata artist=Band");
    const auto check = [](const std::string& path) {
        EXPECT_EQ(AskAbout(path, "format_tags=title"), "Título");
        EXPECT_EQ(AskAbout(path, "format_tags=artist"), "Band");
        EXPECT_NEAR(AskNumber(path, "format=duration"), 7.15, 0.15);
        const auto info = [&](const std::string& what) {
            return RunTool("mediainfo '--Output=" + what + "' '" + path + "'");
        };
        EXPECT_EQ(info("Video;%Format%") + info("Audio;%Format% %Format_Version%"), "WMV2\nWMA Version 2\n");
        EXPECT_NEAR(std::atof(info("General;%Duration%").c_str()), 7150, 150);
        // The sink prints a line with "chain" for each buffer it gets, so the count is the number
        // of pictures that the demuxer hands on: 7 s at 25 a second are 175.
        const std::string pieces =
            RunTool("gst-launch-1.0 -v filesrc location='" + path +
                    "' ! asfdemux ! video/x-wmv,wmvversion=2 ! fakesink silent=false | grep -c chain");
        EXPECT_EQ(pieces, "175\n");

        const Film film(path);
        ASSERT_EQ(film.pictures.size(), 175u);
        // Key pictures stand at 0, 75 and 150, which is one in three seconds.
        for (size_t i = 0; i < film.pictures.size(); ++i)
            EXPECT_EQ(film.pictures[i].type, i % 75 ? 'P' : 'I') << i;
        // The length of 8 has to be given, because the pattern has a zero byte in it and would
        // otherwise end after two bytes.
        EXPECT_NE(ReadBytes(path).find("\x90\x08\0\x33\xB1\xE5\xCF\x11", 0, 8), std::string::npos) << "index";
        // A jump to 5 s must land on the last key picture before it, number 75 at about 3 s, and
        // not on the start of the file or on number 150.
        const std::string sought = AskAbout(path, "packet=pts_time,flags -select_streams v -read_intervals 5%+#1");
        EXPECT_NEAR(std::atof(sought.c_str()), film.pictures[75].time, 0.001);
        EXPECT_NE(sought.find(",K"), std::string::npos);
    };
    RunJobs(folder, Type, {{"film.mp4", "film.wmv", AsSource, check}});
}

// Flashes and beeps in the source mark moments that belong together. The distance between each
// flash and its beep is measured before and after the conversion and may change by 5 ms at most.
TEST(WindowsMediaTargets, KeepPictureAndSoundTogether)
{
    const MediaFolder folder;
    std::vector<std::pair<const char*, const char*>> sources = {
        {"short sound.ts", "-af atrim=0:1.35"},
        {"six.mkv", "-af 'pan=5.1|FL=c0|FR=c0' -c:a ac3"},
        {"odd.mkv", "-vf format=yuv444p,pad=97:81"},
        {"source.wmv", "-c:v wmv2 -c:a wmav2"},
    };
    // The loop below is what makes the files, so 60.mkv, which is converted once more further
    // down, has to be among these.
    sources.insert(sources.end(), std::begin(UnevenFilms), std::end(UnevenFilms));
    std::vector<Job> jobs;
    for (const auto& [name, options] : sources)
    {
        const Film source(folder.Make(name, std::string(TestPicture) + Sound + options));
        // The numbers are copied because the checks run in RunJobs, long after this turn's source
        // is gone.
        const auto check = [pictures = source.pictures.size(), flashes = source.Flashes(),
                            beeps = source.beeps.at(1)](const Film& film) {
            EXPECT_EQ(film.codecs, "wmav2 wmv2");
            EXPECT_EQ(film.pictures.size(), pictures);
            ASSERT_EQ(film.Flashes().size(), 2u);
            ASSERT_EQ(film.beeps.size(), 1u);
            // Distances are compared and not times, so a shift that moves picture and sound alike
            // is allowed.
            for (size_t i = 0; i < 2; ++i)
                EXPECT_NEAR(film.Flashes()[i] - film.beeps.at(0).at(i), flashes[i] - beeps.at(i), 0.005);
        };
        jobs.push_back({name, name + std::string(".wmv"), AsSource, Shown(check)});
    }
    // The part from 0.8 to 1.5 s holds one flash, 0.4 s behind its start. From first to last
    // picture it is a little less than 0.7 s, as the time for which the last picture stands isn't
    // counted.
    for (const char* const name : {"60.mkv", "source.wmv"})
        jobs.push_back({name, name + std::string(" part.wmv"), AsSource, Shown([](const Film& film) {
                            ASSERT_EQ(film.Flashes().size(), 1u);
                            EXPECT_NEAR(film.Flashes()[0] - film.pictures[0].time, 0.4, 0.06);
                            EXPECT_NEAR(film.Flashes()[0], film.beeps.at(0).at(0), 0.02);
                            EXPECT_NEAR(film.pictures.back().time - film.pictures[0].time, 0.66, 0.05);
                        }),
                        nullptr, 0.8, 1.5});
    RunJobs(folder, Type, jobs);
}

// Silence for so long a gap would come behind pictures that are written already.
TEST(WindowsMediaTargets, StayInOrderAroundLongGapsInTheSound)
{
    const MediaFolder folder;
    // The sound is there from 20 to 21 s and from 45 to 46 s. The packets in between are dropped
    // and the others keep their times, which leaves gaps of 20 s or more around them.
    folder.Make("gaps.mkv", "-f lavfi -i color=s=32x32:r=2:d=70 -f lavfi -i sine=d=70 -c:a pcm_s16le "
                            "-af \"volume=4,aselect='between(t,20,21)+between(t,45,46)'\"");
    const auto check = [](const std::string& path) {
        const Film film(path);
        ASSERT_EQ(film.pictures.size(), 140u);
        ASSERT_EQ(film.beeps.at(0).size(), 2u);
        EXPECT_NEAR(film.beeps.at(0)[0] - film.pictures[0].time, 20, 0.03);
        EXPECT_NEAR(film.beeps.at(0)[1] - film.pictures[0].time, 45, 0.03);
        // The times of all packets, sound and pictures mixed, come in the order in which they lie
        // in the file.
        std::istringstream times(AskAbout(path, "packet=pts_time"));
        int late = 0;
        // A packet is late if it lies more than a second behind the latest one before it: after
        // 21.5, a packet of 20.0 counts and one of 20.6 doesn't. The latest time is updated after
        // the comparison.
        for (double time = 0, latest = 0; times >> time; latest = std::max(latest, time))
            late += time < latest - 1;
        EXPECT_LT(late, 20) << "only what the encoder held when the gap began";
    };
    RunJobs(folder, Type, {{"gaps.mkv", "gaps.wmv", AsSource, check}});
}

// The two long films check size, rate and spacing of key pictures, the grainy one the limits of
// bitrate and frame rate and the effect of the quality setting.
TEST(WindowsMediaTargets, HaveTheSizeRateAndQualityOfTheirProfile)
{
    const MediaFolder folder;
    folder.Make("long.mkv", "-f lavfi -i testsrc2=s=320x240:r=30:d=20 -preset ultrafast");
    folder.Make("grain.mkv", "-f lavfi -i testsrc2=s=160x120:d=0.4,noise=alls=60:allf=t -c:v ffv1");
    // The spacing is in seconds. The source has no sound, so both the file size and the packet
    // flags speak for the pictures alone.
    const auto hasBitrate = [](double bitrate, size_t keySpacing) {
        return [=](const std::string& path) {
            EXPECT_EQ(AskAbout(path, "stream=codec_name,width,height,r_frame_rate"), "wmv2,256,192,20/1");
            EXPECT_NEAR(static_cast<double>(std::filesystem::file_size(path)) * 8 / 20 / bitrate, 1, 0.1);
            const std::string flags = AskAbout(path, "packet=flags");
            // The division rounds up, because the first picture is a key picture too: a spacing of
            // 8 gives 3 of them in 20 s (0, 8, 16), and 6 gives 4 (0, 6, 12, 18).
            EXPECT_EQ(static_cast<size_t>(std::ranges::count(flags, 'K')), (20 + keySpacing - 1) / keySpacing);
        };
    };
    const Settings small{{Video::Width, 256}, {Video::Height, 192}, {Video::FrameRate, 20.0}};
    std::vector<Job> jobs{
        {"long.mkv", "150.wmv", small + Settings{{Video::Bitrate, 150'000}}, hasBitrate(150'000, 8)},
        {"long.mkv", "500.wmv", small + Settings{{Video::Bitrate, 500'000}}, hasBitrate(500'000, 6)},
    };
    // For the extreme pairs of bitrate and frame rate it is enough that pictures can be decoded.
    // At one picture a second, a source of 0.4 s must still give at least one.
    const auto isWhole = Shown([](const Film& film) { EXPECT_FALSE(film.pictures.empty()); });
    for (const int bitrate : {100'000, 50'000'000})
    {
        for (const double rate : {1.0, 60.0})
            jobs.push_back({"grain.mkv", FormatNarrow("%d at %f.wmv", bitrate, rate),
                            AsSource + Settings{{Video::Bitrate, bitrate}, {Video::FrameRate, rate}}, isWhole});
    }
    const Film source(folder.Path("grain.mkv"));
    // The start value lies far above any error a picture of 160x120 can have, so the first quality
    // passes. Both this and the source are captured by reference and have to outlive RunJobs.
    double worse = 1e9;
    // The order matters: each check compares its error with the one the check before it left in
    // worse, so the qualities have to rise.
    for (const double quality : {0.0, 0.5, 1.0})
        jobs.push_back(
            {"grain.mkv", std::to_string(quality) + ".wmv",
             AsSource + Settings{{Video::BitrateMode, L"BitrateMode.Variable"}, {Video::EncodingQuality, quality}},
             Shown([&](const Film& film) {
                 double error = 0;
                 for (size_t i = 0; i < source.pictures.back().rgb.size(); ++i)
                     error += std::abs(source.pictures.back().rgb[i] - film.pictures.back().rgb.at(i));
                 // The exchange hands out the previous error and stores the new one. After an
                 // error of 1,000,000, the next quality has to stay below 700,000.
                 EXPECT_LT(error, std::exchange(worse, error) * 0.7);
             })});
    RunJobs(folder, Type, jobs);
}

TEST(WindowsMediaTargets, ShowThePicturesAsTheyAreMeant)
{
    const MediaFolder folder;
    // The circle is squeezed from 256 to 180 columns, and the scaler notes pixels of 64:45 to make
    // up for it. It looks round only if that shape reaches the target or the picture is stretched
    // back.
    folder.Make("wide.mkv", "-f lavfi -i \"color=s=256x144:d=0.08,format=gray,geq='255*lt(hypot(X-W/2,Y-H/2),60)',"
                            "scale=180:144\" -pix_fmt yuv420p -c:v ffv1");
    // The bar moves 4 pixels with each of the 50 pictures a second, and two of these are woven
    // into one frame. So neighbouring lines show it 4 pixels apart, and 0.6 s give 15 frames.
    folder.Make("fields.ts", "-f lavfi -i \"color=s=160x96:r=50:d=0.6,format=gray,geq='255*between(X,4*N,4*N+16)',"
                             "format=yuv420p,interlace=lowpass=0\" -flags +ilme+ildct -c:v mpeg2video -q:v 2");
    folder.Make("film.mkv", std::string(TestPicture) + "-vf scale=out_color_matrix=bt709 -colorspace bt709");
    folder.Make("mark.png", "-f lavfi -i color=white:s=8x8 -frames:v 1");
    std::ofstream(folder.Path("text.srt")) << "1\n00:00:00,600 --> 00:00:01,000\n####\n";

    // In stored pixels the circle is about 84 wide and 120 high, and 84 * 64 / 45 is again about
    // 120. A file that names no pixel shape counts as 1:1.
    const auto isRound = [](const std::string& path) {
        int across = 1, down = 1;
        std::sscanf(AskAbout(path, "stream=sample_aspect_ratio").c_str(), "%d:%d", &across, &down);
        const RECT box = FindBright(Film(path).pictures.at(0));
        EXPECT_NEAR(1.0 * across / down * (box.right - box.left) / (box.bottom - box.top), 1, 0.035);
    };
    // Sets what the profile can't express, through the options of the job with this index: a mark
    // in the corner from the start, a subtitle from 0.6 s on, and a crop.
    const auto decorate = [&](Conversions& conversions, LONG file) {
        const auto mark = conversions.Option<IKMTranscoderOptionWatermark>(KMT_OPTION_WATERMARK, {file});
        const auto texts = conversions.Option<IKMTranscoderOptionSubtitle>(KMT_OPTION_SUBTITLE, {file});
        CComPtr<IStream> picture;
        SHCreateStreamOnFileW(folder.WidePath("mark.png").c_str(), STGM_READ, &picture);
        mark->put_Bitmap(picture);
        mark->put_Position(0, 0, 8, 8);
        mark->put_Enabled(VARIANT_TRUE);
        texts->AddSubtitleFile(CComBSTR(folder.WidePath("text.srt")), 0, 0, 0, 0, 0);
        texts->SetFontSize(250);
        texts->SetSubtitleEnabled(VARIANT_TRUE);
        conversions.Option<IKMTranscoderOptionCrop>(KMT_OPTION_CROP, {file})->SetCropRect(0, 0, 0, 32);
    };
    std::vector<Job> jobs{
        {"wide.mkv", "as source.wmv", AsSource, isRound},
        {"wide.mkv", "usual.wmv", {}, isRound},
        {"film.mkv", "colours.wmv", AsSource,
         Shown([](const Film& film) { ExpectColor(film.pictures[0].At(0.25, 0.25), Red); })},
        {"film.mkv", "decorated.wmv", AsSource, Shown([](const Film& film) {
             ExpectColor(film.pictures[0].At(0.6, 0.25), Red); // half of the width at first
             EXPECT_NEAR(FindBright(film.pictures[0]).bottom, 8, 1);
             EXPECT_GT(FindBright(film.pictures.at(20)).bottom, 50);
         }),
         decorate},
    };
    // Whatever the client says about the fields, the result has to be 15 pictures without combing.
    // In woven fields, the left edges compared here would be 4 apart instead of at most 1.
    for (const std::wstring signal : {L"PassThrough", L"TopFieldFirst", L"BottomFieldFirst", L"Progressive"})
        jobs.push_back(
            {"fields.ts", Utf8FromWide(signal) + ".wmv",
             AsSource + Settings{{Video::SignalType, (L"SignalType." + signal).c_str()}}, Shown([](const Film& film) {
                 ASSERT_EQ(film.pictures.size(), 15u);
                 EXPECT_NEAR(FindBright(film.pictures[7], 16, 32).left, FindBright(film.pictures[7], 17, 32).left, 1);
             })});
    RunJobs(folder, Type, jobs);
}

// Each test makes a run fail or stops it, and the destructor then checks that neither a target nor
// a temporary file was left behind.
class WindowsMediaFailures : public testing::Test
{
protected:
    WindowsMediaFailures()
    {
        folder.Make("film.mkv",
                    "-f lavfi -i testsrc2=s=160x120:d=30 -f lavfi -i sine=d=30 -preset ultrafast -c:a flac");
        std::filesystem::create_directory(folder.Path("out"));
        conversions.emplace();
    }
    ~WindowsMediaFailures() override
    {
        // The conversions have to be gone before the checks, which ask what remains after the
        // client has let go of everything.
        conversions.reset();
        EXPECT_TRUE(std::filesystem::is_empty(folder.Path("out")));
        EXPECT_EQ(temporaryFiles.Count(), 0);
    }
    void Add(const std::string& target = "out/a.wmv")
    {
        EXPECT_EQ(conversions->Add(folder.WidePath("film.mkv"), Type, folder.WidePath(target)), S_OK);
    }
    // Also what the other settings rule out is stored.
    void Force(LONG file, const wchar_t* property, const CComVariant& value)
    {
        CComPtr<IKMTranscoderProfileGeneric> profile;
        conversions->Option<IKMTranscoderOptionGenericProfile>(KMT_OPTION_GENERICPROFILE, {file})->GetProfile(&profile);
        EXPECT_NE(SetProperty(profile, property, value), S_OK);
    }
    Results Run() { return conversions->Run(); }

    // Members are destroyed from the last to the first, so the folder outlives whatever still
    // works in it.
    const MediaFolder folder;
    const OwnTemporaryFiles temporaryFiles;
    std::optional<Conversions> conversions;
};

// The first job asks for the voice codec, the second for a bitrate of 130000 and a stream as its
// target. Both have to fail while the graph is built, so the stream must still be empty.
TEST_F(WindowsMediaFailures, WhatNoCodecHasAndAStreamAreRefused)
{
    for (const char* const name : {"out/voice.wmv", "out/stream.wmv"})
        Add(name);
    Force(0, KMTGeneralProperty::DevAudioCT, L"DCT.VoiceCodecS1");
    Force(1, Audio::Bitrate, 130000);
    CComPtr<IStream> stream;
    STATSTG facts{};
    ASSERT_EQ(CreateStreamOnHGlobal(nullptr, TRUE, &stream), S_OK);
    conversions->Option<IKMTranscoderOptionSetOutputStream>(KMT_OPTION_SETOUTPUTSTREAM, {1})->SetOutputStream(stream);
    EXPECT_EQ(Run(), Failed(KMT_Error_BuildEncoderGraph, 2));
    // Without the name, Stat allocates nothing that would have to be freed here.
    EXPECT_EQ(stream->Stat(&facts, STATFLAG_NONAME), S_OK);
    EXPECT_EQ(facts.cbSize.QuadPart, 0u);
}

// The target's folder is the name of a file, so it can't be created. Only the kind of result is
// checked, not the code.
TEST_F(WindowsMediaFailures, ATargetThatCannotBeMade)
{
    Add("film.mkv/a.wmv");
    EXPECT_TRUE(Run().at(0).starts_with("Failed"));
}

TEST_F(WindowsMediaFailures, AFileThatCannotGrow)
{
    Add();
    // The limit begins after the job is added and ends with the test's body, before the destructor
    // looks at the folder.
    const FileSizeLimit full(20000);
    EXPECT_EQ(Run(), Failed(KMT_Error_Mp3HDFormatLimit));
}

TEST_F(WindowsMediaFailures, AMissingRuntime)
{
    Add();
    const ModuleSwitchedOff missing(L"wmvcore.dll");
    EXPECT_EQ(Run(), Failed(KMT_Error_BuildEncoderGraph));
}

TEST_F(WindowsMediaFailures, ACancel)
{
    Add();
    conversions->Start();
    // Without this wait, the cancel could come before anything is written, and the empty folder
    // would prove nothing.
    conversions->WaitForProgress();
    EXPECT_EQ(conversions->Cancel(), S_OK);
    EXPECT_EQ(StateOf(conversions->Job(0)), TranscoderJobState_Aborted);
}
} // namespace
