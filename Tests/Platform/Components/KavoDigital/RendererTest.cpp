// Files made by the renderer, with the codec library's tools as the judge.
#include "Components/KavoDigital/Profile.h"
#include "Support/DisplayMatrix.h"
#include "Support/MediaGraph.h"
#include "Support/PictureSubtitles.h"

#include <KavoEncoder.h>

#include <algorithm>
#include <functional>
#include <sstream>

using namespace Encoder;

namespace
{
constexpr GUID Mp4 = "{90000001-E965-440D-9C3E-E04704629F99}"_guid;

// A flash and a beep together near the start, and again near the end.
constexpr char Clip[] = "-f lavfi -i \"color=0x204060:s=320x240:r=25:d=4,"
                        "drawbox=c=white:t=fill:enable='between(t,0.4,0.599)+between(t,3.6,3.799)'\" "
                        "-f lavfi -i \"aevalsrc='0.8*sin(2*PI*1000*t)*(between(t,0.4,0.6)+between(t,3.6,3.8))':"
                        "s=48000:d=4\" ";

// The clip, then the other inputs, and last the subtitles.
std::string MakeTracks(const MediaFolder& folder, const char* subtitles, const std::string& inputs,
                       const std::string& options)
{
    const std::string texts = folder.Path("texts.srt");
    // The unnamed stream is closed at the end of this statement, so the text is on disk before the
    // tool reads it.
    std::ofstream(texts) << subtitles;
    // Clip is input 0 for the picture and 1 for the sound, and the subtitles take the number after
    // the extra inputs. The -map options of the callers depend on this: 3 with one extra input, 2
    // with none.
    return folder.Make("tracks.mkv", Clip + inputs + "-i '" + texts + "' " + options);
}

void SetNumbers(IParamSet* set, const char* group, std::initializer_list<std::pair<const char*, LONG>> values)
{
    for (const auto& [key, value] : values)
        SetNumber(set, key, group, value, VT_INT);
}

// What the engine sends for a new profile.
void SetDefaults(IParamSet* set)
{
    constexpr char encoder[] = "avcenc.0";
    SetNumbers(set, nullptr,
               {{RateControlKey, KDRateControl_Variable}, {"video.par.calc.type", 2}, {"video.dar.calc.type", 1}});
    // Makes keys such as avc.features.cabac. With these five off and one reference picture, the
    // default profile test can expect Constrained Baseline.
    for (const char* const feature :
         {"bi_prediction", "deblocking", "cabac", "weighted_prediction", "EightEightTransform"})
        SetNumber(set, std::string("avc.features.") + feature, encoder, 0, VT_INT);
    // Interlaced coding is switched on here, although Constrained Baseline has none: the switch
    // alone must not raise the profile. The quality counts and not the bitrate, as the mode above
    // is the variable one.
    SetNumbers(
        set, encoder,
        {{"avc.features.mbaff", 1}, {"avc.max_reference_frames", 1}, {"avc.quality", 4}, {"video.bitrate", 256000}});
}

// When the picture turns bright, in seconds.
std::vector<double> FindFlashes(const std::string& path)
{
    // For each picture the filter prints its time and then its average brightness, so the loop
    // below can remember the time until the value comes.
    std::istringstream lines(
        RunTool("ffmpeg -nostdin -v error -i '" + path +
                "' -an -vf signalstats,metadata=print:key=lavfi.signalstats.YAVG:file=- -f null -"));
    std::vector<double> flashes;
    bool isBright = false;
    double time = 0;
    for (std::string word; lines >> word;)
    {
        if (word.starts_with("pts_time:"))
            time = std::stod(word.substr(9));
        else if (const size_t value = word.find("YAVG="); value != word.npos)
        {
            // The background has a luma of about 66 and white has 235, so 150 lies midway.
            const bool isBrightNow = std::stod(word.substr(value + 5)) > 150;
            // Counts the change from dark to bright alone: a flash of five pictures, from 0.40 to
            // 0.56, gives the single time 0.4.
            if (isBrightNow && !isBright)
                flashes.push_back(time);
            isBright = isBrightNow;
        }
    }
    return flashes;
}
// When the sound sets in after silence, in seconds.
std::vector<double> FindBeeps(const std::string& path)
{
    constexpr int rate = 8000;
    // Resampling with first_pts=0 puts silence before sound that starts late, so the index of a
    // sample divided by the rate is its time in the file.
    const std::string bytes =
        DecodeSound(path, "s16le", "-af aresample=async=1:first_pts=0 -ac 1 -ar " + std::to_string(rate));
    // Two bytes make a sample; an odd byte at the end is dropped and never copied.
    std::vector<int16_t> samples(bytes.size() / 2);
    memcpy(samples.data(), bytes.data(), samples.size() * 2);
    std::vector<double> beeps;
    size_t lastLoud = 0;
    for (size_t i = 0; i < samples.size(); ++i)
    {
        // The beep peaks at about 26000 of 32767, so 3000 is clear of coding noise. Quiet samples
        // near the zero crossings of the sine are passed over too, which the gap below allows for.
        if (std::abs(samples[i]) < 3000)
            continue;
        // A new beep needs more than 4000 samples, or half a second, since the last loud one. Zero
        // crossings lie half a millisecond apart and don't split a beep, while the second one at
        // sample 28800 comes 3 seconds after the first ended and counts as 3.6.
        if (!lastLoud || i - lastLoud > rate / 2)
            beeps.push_back(static_cast<double>(i) / rate);
        lastLoud = i;
    }
    return beeps;
}
// Compares both lists from the same file, so it finds sound and picture shifted against each
// other, but not a shift of both together.
void ExpectInStep(const std::string& path)
{
    const std::vector<double> flashes = FindFlashes(path), beeps = FindBeeps(path);
    // A failed assertion leaves just this helper; the calling test is marked as failed and goes
    // on.
    ASSERT_EQ(flashes.size(), 2u);
    ASSERT_EQ(beeps.size(), 2u);
    // Half a picture at 25 a second is 0.02.
    for (size_t i = 0; i < 2; ++i)
        EXPECT_NEAR(flashes[i], beeps[i], 0.02);
    // From 0.4 to 3.6 are 3.2 seconds; a larger difference would mean that sound was lost, added
    // or played at another speed.
    EXPECT_NEAR(beeps[1] - beeps[0], 3.2, 0.005);
}

// Red, green and blue of a small part of the picture (as "w:h:x:y") at a time.
std::array<int, 3> GetColor(const std::string& path, const std::string& part = "iw:ih:0:0", double time = 0)
{
    // Cuts out the part and averages it into a single pixel, which makes three bytes. The -ss
    // behind the input decodes from the start and drops what comes earlier, so the time is exact.
    const std::string bytes =
        RunTool("ffmpeg -nostdin -v error -i '" + path + "' -ss " + std::to_string(time) +
                " -frames:v 1 -vf \"crop=" + part + ",format=rgb24,scale=1:1:flags=area\" -f rawvideo -");
    EXPECT_EQ(bytes.size(), 3u) << bytes;
    // Goes through uint8_t because char may be signed, and 254 would otherwise become -2. If the
    // tool failed, black is returned and nothing is read past the end.
    return bytes.size() == 3 ? std::array{int(uint8_t(bytes[0])), int(uint8_t(bytes[1])), int(uint8_t(bytes[2]))}
                             : std::array<int, 3>{};
}
void ExpectColor(const std::array<int, 3>& color, const std::array<int, 3>& expected)
{
    for (size_t i = 0; i < 3; ++i)
        EXPECT_NEAR(color[i], expected[i], 6) << "channel " << i;
}

// One job: a graph with the renderer and a profile of its own. The set is live, so tests change it
// after the constructor has handed the profile over, then call Connect and at last Run. What
// shapes the picture has to be set before Connect, which already fails for an impossible crop.
class Rendering
{
public:
    explicit Rendering(REFGUID profile = Mp4)
    {
        CComPtr<IEnumProfiles> profiles;
        // These are EXPECT checks because an ASSERT returns from its function, which a constructor
        // doesn't allow.
        EXPECT_EQ(profiles.CoCreateInstance(KavoDigital::CLSID_KavoDigital_EnumProfiles), S_OK);
        EXPECT_EQ(profiles->Create(profile, &m_profile), S_OK);
        EXPECT_EQ(CComQIPtr<IObjectParamSet>(m_profile)->GetParamSet(&m_set, nullptr), S_OK);
        m_renderer = graph.Add(KavoDigital::CLSID_KavoDigital_Renderer);
        EXPECT_EQ(CComQIPtr<IKDProfileExchange>(m_renderer)->SetProfile(m_profile), S_OK);
    }
    // Gives a plain pointer without a reference of its own, valid as long as this object lives.
    IParamSet* Set() const { return m_set; }
    IBaseFilter* Filter() const { return m_renderer; }
    // The size and rate of the source.
    void KeepShape() const
    {
        // A zero here stands for the value of the source; without it the profile's own size
        // applies, such as 720x576 for MP4.
        SetNumbers(m_set, "video.resize.0", {{"video.size.width", 0}, {"video.size.height", 0}});
        SetNumber(m_set, "video.time.resolution", "video.framerate.0", 0, VT_UI4);
    }

    // All streams of a file, decoded, in their order.
    HRESULT Connect(const std::string& path, REFCLSID splitter = CLSID_KavoMKVSplitter)
    {
        const CComPtr<IBaseFilter> source = graph.AddSource(WideFromUtf8(path), splitter);
        if (!source)
            return E_FAIL;
        HRESULT hr = S_OK;
        CComPtr<IPin> pin;
        // Walks the source's outputs until there is none left or one can't be connected. A failure
        // ends the walk and is returned, with the earlier streams still connected.
        for (int i = 0; SUCCEEDED(hr) && (pin = graph.GetPin(source, PINDIR_OUTPUT, i)); ++i)
        {
            const CMediaType type = graph.GetType(pin);
            const WCHAR *language = nullptr, *name = nullptr;
            // Asked before Decode, because pin then becomes the decoder's output and the
            // splitter's pin with the language is out of reach. Both texts stay null if the pin
            // doesn't offer them.
            if (const CComQIPtr<KavoDigital::IKDLanguage> texts(pin); texts)
                texts->GetLanguage(&language, &name);
            // Pictures and sound are decoded first, except AC-3 when it passes through. Subtitles
            // go to the renderer as they are.
            if (type.majortype == MEDIATYPE_Video ||
                (type.majortype == MEDIATYPE_Audio && !(passesThrough && type.subtype == MEDIASUBTYPE_WAVE_AC3)))
                pin = Decode(graph.Get(), pin);
            const CComPtr<IPin> input = GetFreeInput();
            hr = pin ? graph->ConnectDirect(pin, input, nullptr) : E_FAIL;
            // Language and name belong to the renderer's input, the same one that was just
            // connected.
            if (SUCCEEDED(hr))
                hr = CComQIPtr<KavoDigital::IKDLanguage>(input)->SetLanguage(language, name);
        }
        return hr;
    }
    HRESULT Run(const std::string& path)
    {
        const HRESULT hr = CComQIPtr<IFileSinkFilter>(m_renderer)->SetFileName(WideFromUtf8(path).c_str(), nullptr);
        // Starts nothing if the name was refused, so the caller gets that error and not one of the
        // run.
        return SUCCEEDED(hr) ? graph.RunToEnd() : hr;
    }

    MediaGraph graph;
    // Has to be set before Connect, which decides by it; other kinds of sound are decoded all the
    // same.
    bool passesThrough = false; // AC-3

private:
    // Gives the first input that isn't connected, or null when the renderer has no more. It is
    // asked anew for every stream, as the input used last is taken by then.
    CComPtr<IPin> GetFreeInput()
    {
        for (int i = 0;; ++i)
        {
            // Both pointers are new in every round, since ATL wants an empty one where the address
            // is taken.
            CComPtr<IPin> pin = graph.GetPin(m_renderer, PINDIR_INPUT, i), peer;
            if (!pin || FAILED(pin->ConnectedTo(&peer)))
                return pin;
        }
    }

    CComPtr<IKDProfile> m_profile;
    CComPtr<IParamSet> m_set;
    CComPtr<IBaseFilter> m_renderer;
};
} // namespace

// A new profile: a bitrate beside a quality, no aspect, HE-AAC.
TEST(Renderer, MakesAPlayableFileFromADefaultProfile)
{
    const MediaFolder folder;
    const std::string source = folder.Make("clip.mkv", std::string(Clip) + "-c:v libx264 -c:a flac");
    Rendering job;
    SetDefaults(job.Set());
    ASSERT_EQ(job.Connect(source), S_OK);
    const std::string path = folder.Path("clip.mp4");
    ASSERT_EQ(job.Run(path), S_OK);

    // KeepShape isn't called, so the profile's 720x576 applies. The source's 4:3 survives through
    // pixels of 16:15, as 720/576 is 1.25 and 1.25 times 16/15 is 4/3. Sound comes out as plain
    // LC.
    EXPECT_EQ(AskAbout(path, "stream=codec_name,profile,width,height,display_aspect_ratio,r_frame_rate"),
              "h264,Constrained Baseline,720,576,4:3,25/1\naac,LC,0/0");
    EXPECT_NEAR(std::stod(AskAbout(path, "format=duration")), 4, 0.03);
    ExpectInStep(path);
    ExpectColor(GetColor(path), {0x20, 0x40, 0x60});
    const std::string file = ReadBytes(path);
    // If moov were missing, find would give npos, the largest value, and the check would fail as
    // well.
    EXPECT_LT(file.find("moov"), file.find("mdat")); // plays before it is there as a whole
}

// One container with its codecs. The name serves as file name and, with its dots replaced, as name
// of the test.
struct TargetCase
{
    const char* name; // of the file
    GUID profile;
    // An empty name leaves the choice to the profile: h263 for AviH263 and h264 for Flv.
    const char *video, *audio;
    const char* codecs;         // as the tool names them
    // Null skips the check, for targets where the code isn't pinned down.
    const char* code = nullptr; // of the picture
};
class RendererTargets : public testing::TestWithParam<TargetCase>
{
};

// A flash and a beep stay together, and the colours are those of the source.
TEST_P(RendererTargets, HoldsPictureAndSound)
{
    const TargetCase& target = GetParam();
    const MediaFolder folder;
    const std::string source =
        folder.Make("clip.mkv", std::string(Clip) + "-c:v libx264 -preset veryfast -c:a flac -sample_fmt s16");
    Rendering job(target.profile);
    // Written before Connect, like the shape, so that the chain is built for the wanted codecs.
    SetText(job.Set(), "video.stream.codec.0", "filtergraph", WideFromUtf8(target.video));
    SetText(job.Set(), "audio.stream.codec.0", "filtergraph", WideFromUtf8(target.audio));
    job.KeepShape();
    ASSERT_EQ(job.Connect(source), S_OK);
    const std::string path = folder.Path(target.name);
    ASSERT_EQ(job.Run(path), S_OK);
    EXPECT_EQ(AskAbout(path, "stream=codec_name,width,height,r_frame_rate"), target.codecs);
    if (target.code)
    {
        EXPECT_EQ(AskAbout(path, "stream=codec_tag_string -select_streams v"), target.code);
    }
    // Coded sound comes in whole frames, so a file may end a little after 4 seconds.
    EXPECT_NEAR(std::stod(AskAbout(path, "format=duration")), 4, 0.1);
    ExpectInStep(path);
    ExpectColor(GetColor(path), {0x20, 0x40, 0x60});
}
constexpr GUID Mov = "{A0000001-E965-440D-9C3E-E04704629F99}"_guid, Mkv = "{90000005-E965-440D-9C3E-E04704629F99}"_guid,
               Avi = "{80000004-E965-440D-9C3E-E04704629F99}"_guid,
               AviH263 = "{80000002-E965-440D-9C3E-E04704629F99}"_guid,
               Flv = "{70000003-E965-440D-9C3E-E04704629F99}"_guid;
// The mp2 row expects mp3 because MP4 has one object type for the layers of MPEG-1 audio, and the
// tool reads it back as mp3. The 0/0 is the picture rate that it tells for sound.
INSTANTIATE_TEST_SUITE_P(
    Formats, RendererTargets,
    testing::Values(TargetCase{"avc_aac.mp4", Mp4, "avc", "aac", "h264,320,240,25/1\naac,0/0", "avc1"},
                    TargetCase{"hevc_ac3.mp4", Mp4, "hevc", "ac3", "hevc,320,240,25/1\nac3,0/0", "hvc1"},
                    TargetCase{"mpeg4_mp3.mp4", Mp4, "mpeg4", "mp3", "mpeg4,320,240,25/1\nmp3,0/0"},
                    TargetCase{"mjpg_mp2.mp4", Mp4, "mjpg", "mp2", "mjpeg,320,240,25/1\nmp3,0/0"},
                    TargetCase{"avc_pcm.mov", Mov, "avc", "pcm", "h264,320,240,25/1\npcm_s16le,0/0"},
                    TargetCase{"avc_aac.mkv", Mkv, "avc", "aac", "h264,320,240,25/1\naac,0/0"},
                    TargetCase{"hevc_pcm.mkv", Mkv, "hevc", "pcm", "hevc,320,240,25/1\npcm_s16le,0/0"},
                    TargetCase{"mpeg4_mp3.avi", Avi, "mpeg4", "mp3", "mpeg4,320,240,25/1\nmp3,0/0", "XVID"},
                    TargetCase{"avc_ac3.avi", Avi, "avc", "ac3", "h264,320,240,25/1\nac3,0/0"},
                    TargetCase{"h263_pcm.avi", AviH263, "", "pcm", "h263,320,240,25/1\npcm_s16le,0/0"},
                    TargetCase{"avc_mp3.flv", Flv, "", "mp3", "h264,320,240,25/1\nmp3,0/0"}),
    [](const auto& test) {
        std::string name = test.param.name;
        // Names of tests may hold letters, digits and underscores alone, so avc_aac.mp4 becomes
        // avc_aac_mp4.
        std::ranges::replace(name, '.', '_');
        return name;
    });

// One source file: the extension in the name picks the container for the tool, and the splitter
// has to fit it.
struct SourceCase
{
    const char* name;
    const char* options;
    CLSID splitter;
    const char* facts; // width, height, display aspect and rate of what comes out
    // Tells that a rotation is written into the finished file, which leaves the coded pictures
    // lying on their side.
    bool isTurned = false;
};
class RendererSources : public testing::TestWithParam<SourceCase>
{
};

// Whatever it was, it comes out upright, in its shape, at its rate and in step.
TEST_P(RendererSources, BecomeMp4)
{
    const SourceCase& source = GetParam();
    const MediaFolder folder;
    const std::string path = folder.Make(source.name, std::string(Clip) + source.options);
    // Done after encoding, as it changes the file in place. The 320x240 picture then has to come
    // out as 240x320 with an aspect of 3:4.
    if (source.isTurned)
        SetDisplayMatrix(path, TurnedLeft);
    Rendering job;
    job.KeepShape();
    ASSERT_EQ(job.Connect(path, source.splitter), S_OK);
    const std::string out = folder.Path("out.mp4");
    ASSERT_EQ(job.Run(out), S_OK);
    EXPECT_EQ(AskAbout(out, "stream=width,height,display_aspect_ratio,r_frame_rate -select_streams v"), source.facts);
    ExpectInStep(out);
    ExpectColor(GetColor(out), {0x20, 0x40, 0x60});
}
// Some rows need a sum. The odd 321x241 is brought to 320x240. The changing rate keeps one picture
// in three between seconds 1 and 3, yet the result is told at 25. Interlaced 720x576 with pixels
// of 64:45 is as wide as 1024 square ones, and 1024/576 is 16:9. The full range rows show in the
// colour check, which expects the same values from all sources.
INSTANTIATE_TEST_SUITE_P(
    Formats, RendererSources,
    testing::Values(
        SourceCase{"avc.mp4", "-c:v libx264 -c:a aac", CLSID_KavoMP4Splitter, "320,240,4:3,25/1"},
        SourceCase{"odd.mkv", "-vf scale=321:241,setsar=1 -pix_fmt yuv444p -c:v libx264 -c:a aac",
                   CLSID_KavoMKVSplitter, "320,240,4:3,25/1"},
        SourceCase{"hevc_turned.mp4", "-c:v libx265 -preset ultrafast -x265-params log-level=none -c:a aac",
                   CLSID_KavoMP4Splitter, "240,320,3:4,25/1", true},
        SourceCase{"changing_rate.mkv",
                   "-vf \"select='not(gt(t,1)*lt(t,3)*mod(n,3))'\" -fps_mode vfr -c:v libx264 -c:a aac",
                   CLSID_KavoMKVSplitter, "320,240,4:3,25/1"},
        SourceCase{"mpeg4.avi", "-c:v mpeg4 -c:a libmp3lame", CLSID_AviSplitter, "320,240,4:3,25/1"},
        SourceCase{"mpeg2_interlaced.mpg",
                   "-vf scale=720:576,setsar=64/45,setfield=tff -c:v mpeg2video -flags +ilme+ildct -b:v 4M -c:a mp2",
                   CLSID_KavoMPEG2Splitter, "720,576,16:9,25/1"},
        SourceCase{"ntsc.ts", "-r 30000/1001 -c:v mpeg2video -b:v 4M -c:a ac3", CLSID_KavoMPEG2Splitter,
                   "320,240,4:3,30000/1001"},
        SourceCase{"vp9.webm", "-c:v libvpx-vp9 -deadline realtime -cpu-used 8 -c:a libvorbis", CLSID_KavoMKVSplitter,
                   "320,240,4:3,25/1"},
        SourceCase{"mjpeg_full_range.mov", "-c:v mjpeg -pix_fmt yuvj420p -q:v 2 -c:a pcm_s16le", CLSID_KavoMP4Splitter,
                   "320,240,4:3,25/1"},
        SourceCase{"hd.mkv",
                   "-vf scale=1280:720:out_color_matrix=bt709:out_range=pc,setsar=1,format=yuv420p -color_range pc "
                   "-colorspace bt709 -c:v libx264 -preset ultrafast -c:a aac",
                   CLSID_KavoMKVSplitter, "1280,720,16:9,25/1"}),
    [](const auto& test) {
        std::string name = test.param.name;
        std::ranges::replace(name, '.', '_');
        return name;
    });

// Tracks in the order of the inputs, with their languages; what was coded already stays as it is.
TEST(Renderer, KeepsTracksAndLanguages)
{
    const MediaFolder folder;
    // Inputs are 0 for the picture, 1 for the beep, 2 for the sine and 3 for the texts. The beep
    // becomes AC-3 and the sine FLAC, so one track can pass through while the other must be
    // encoded.
    const std::string source = MakeTracks(
        folder, "1\n00:00:01,000 --> 00:00:01,500\nOne\n\n2\n00:00:02,000 --> 00:00:03,000\n<i>Two</i>\n",
        "-f lavfi -i sine=300:d=4 ",
        "-map 0 -map 1 -map 2 -map 3 -c:v libx264 -c:a:0 ac3 -c:a:1 flac -c:s srt -metadata:s:a:0 language=ger "
        "-metadata:s:a:1 language=fre -metadata:s:s:0 language=spa -metadata:s:a:1 title=Comment");
    // Facts are one line for each stream in the order of the source. A picture without a language
    // is und in MP4, while Matroska tells none.
    const struct
    {
        const char* name;
        GUID profile;
        const char* facts;
    } targets[] = {
        {"out.mp4", Mp4, "h264,und,VideoHandler\nac3,ger,SoundHandler,\naac,fre,Comment\nmov_text,spa,SubtitleHandler"},
        {"out.mkv", Mkv, "h264\nac3,ger\naac,fre,Comment\nsubrip,spa"},
    };
    for (const auto& target : targets)
    {
        Rendering job(target.profile);
        // Leaves the German AC-3 track undecoded; the French FLAC is decoded and comes out as aac.
        job.passesThrough = true;
        ASSERT_EQ(job.Connect(source), S_OK);
        const std::string path = folder.Path(target.name);
        ASSERT_EQ(job.Run(path), S_OK);
        EXPECT_EQ(AskAbout(path, "stream=codec_name:stream_tags=language,title,handler_name"), target.facts);
        // Sums up the packets of the first sound track without decoding them, so equal sums mean
        // that the coded sound went through byte for byte.
        const auto copySound = [](const std::string& file) {
            return RunTool("ffmpeg -v error -i '" + file + "' -map 0:a:0 -c copy -f md5 -");
        };
        EXPECT_EQ(copySound(path), copySound(source));
        // With times from the first picture on.
        EXPECT_EQ(
            RunTool("ffmpeg -v error -i '" + path +
                    "' -map 0:v -map 0:s -c:v copy -c:s srt -f matroska - | ffmpeg -v error -i - -map 0:s -f srt -"),
            "1\n00:00:01,000 --> 00:00:01,500\nOne\n\n2\n00:00:02,000 --> 00:00:03,000\n<i>Two</i>\n\n");
    }
}

// Settings that show in the picture: a part of it gets another colour.
TEST(Renderer, ChangesPicturesAsAsked)
{
    const MediaFolder folder;
    // Four quarters: red, green, blue, grey.
    const std::string source =
        folder.Make("quarters.mkv", "-f lavfi -i \"color=red:s=320x240:r=25:d=1,drawbox=160:0:160:120:0x008000:fill,"
                                    "drawbox=0:120:160:120:blue:fill,drawbox=160:120:160:120:gray:fill\" "
                                    "-c:v libx264 -qp 1");
    const std::string mark = folder.Make("mark.png", "-f lavfi -i color=yellow:s=64x64 -frames:v 1");
    const std::string texts = folder.Path("texts.srt");
    std::ofstream(texts) << "1\n00:00:00,000 --> 00:00:00,500\n\u2588\u2588\u2588\n"; // full blocks
    // Full red and blue are 254 and not 255 after the way through 8-bit YUV. Green is the 0x008000
    // of the source, and grey its 128.
    constexpr std::array Red{254, 0, 0}, Green{0, 128, 0}, Blue{0, 0, 254}, Gray{128, 128, 128}, Black{0, 0, 0},
        Yellow{254, 254, 0};

    // Each case changes the settings of a fresh job and lists the parts to look at. Parts keep a
    // few pixels away from borders, where coding and scaling mix the colours.
    const struct
    {
        const char* name;
        std::function<void(IParamSet*)> change;
        std::vector<std::tuple<const char*, std::array<int, 3>, double>> parts; // "w:h:x:y", colour, time
    } cases[] = {
        {"as it is", [](IParamSet*) {}, {{"80:60:20:20", Red, 0}, {"80:60:200:160", Gray, 0}}},
        {"crop",
         [](IParamSet* set) {
             // Right and bottom are the edges behind the last pixel: 160 to 320 is the right half,
             // green above grey.
             SetNumbers(set, "video.mediatype.0",
                        {{"video.crop.rect.left", 160},
                         {"video.crop.rect.top", 0},
                         {"video.crop.rect.right", 320},
                         {"video.crop.rect.bottom", 240}});
         },
         {{"iw:ih/2-4:0:0", Green, 0}, {"iw:ih/2-4:0:ih/2+4", Gray, 0}}},
        {"letterbox",
         [](IParamSet* set) {
             // With square pixels a 4:3 picture 240 high is 320 wide, which leaves bars of 160 on
             // both sides of 640. Red then begins at 160, and the right bar at 480.
             SetNumbers(set, "video.resize.0",
                        {{"video.size.width", 640},
                         {"video.size.height", 240},
                         {"video.par.width", 1},
                         {"video.par.height", 1}});
             SetNumber(set, "video.par.calc.type", nullptr, 0, VT_INT);
         },
         {{"150:240:0:0", Black, 0}, {"100:100:170:10", Red, 0}, {"150:240:490:0", Black, 0}}},
        {"stretched",
         [](IParamSet* set) {
             SetNumbers(set, "video.resize.0",
                        {{"video.size.width", 640},
                         {"video.size.height", 240},
                         {"video.par.width", 1},
                         {"video.par.height", 1}});
             SetNumber(set, "video.par.calc.type", nullptr, 0, VT_INT);
             // Same frame as in the letterbox, but the picture fills it: the red quarter grows
             // from 160 to 320 pixels in width, and there are no bars.
             SetNumber(set, "video.resizer.placement", "video.resize.0", KaPlacement_Stretch, VT_UI4);
         },
         {{"300:100:10:10", Red, 0}, {"300:100:330:130", Gray, 0}}},
        {"another aspect of the source's size",
         [](IParamSet* set) {
             // An aspect of 8:3 on 320x240 makes pixels twice as wide as high. The 4:3 picture
             // then needs half the width, 160, and bars of 80 stand on each side.
             SetNumbers(set, "video.resize.0", {{"video.dar.width", 8}, {"video.dar.height", 3}});
             SetNumber(set, "video.par.calc.type", nullptr, 0, VT_INT);
         },
         {{"70:240:0:0", Black, 0}, {"60:100:90:10", Red, 0}, {"70:240:250:0", Black, 0}}},
        {"watermark",
         [&](IParamSet* set) {
             CComPtr<IStream> stream;
             ASSERT_EQ(SHCreateStreamOnFileW(WideFromUtf8(mark).c_str(), STGM_READ, &stream), S_OK);
             // A set can't hold a stream as a value. The object goes into the store under a name,
             // and the setting below refers to it by that name.
             ASSERT_EQ(CComQIPtr<IObjectStore>(set)->AddObject(CComBSTR(L"WatermarkIStream"), stream), S_OK);
             SetText(set, "video.watermark.istream", "watermark.0", L"WatermarkIStream");
             // The square mark of 64x64 is stretched to the whole rectangle of 100x60, and the
             // blue beside it at 126 must stay. Looking at 0.9 seconds shows that the mark is
             // still there near the end.
             SetNumbers(set, "watermark.0",
                        {{"video.watermark.enabled", 1},
                         {"video.watermark.resource.rect.left", 20},
                         {"video.watermark.resource.rect.top", 140},
                         {"video.watermark.resource.rect.right", 120},
                         {"video.watermark.resource.rect.bottom", 200}});
         },
         {{"90:50:25:145", Yellow, 0.9}, {"30:50:126:145", Blue, 0.9}}},
        {"no colour",
         [](IParamSet* set) {
             // The plugin is listed with class and name in the graph's group, and its own settings
             // stand in a group made of graph, name and index: video.plugingraph.0.Color.0.
             SetNumber(set, "plugingraph.type", "video.plugingraph", 1, VT_INT);
             SetNumber(set, "plugin.count", "video.plugingraph.0", 1, VT_UI4);
             SetText(set, "plugin.0.clsid", "video.plugingraph.0", GuidToText(CLSID_KDColorDMO));
             SetText(set, "plugin.0.name", "video.plugingraph.0", L"Color");
             // Takes all colour away, so that red is left with its luma: 0.299 times 255 is 76.
             // Grey doesn't change.
             SetNumber(set, "color.saturation", "video.plugingraph.0.Color.0", -256, VT_INT);
         },
         {{"80:60:20:20", {76, 76, 76}, 0}, {"80:60:200:160", Gray, 0}}},
        {"burnt-in subtitle",
         [&](IParamSet* set) {
             // The text is timed from 0 to 0.5 seconds and the delay of 200 ms moves it to 0.2 to
             // 0.7. So the grey shows at 0.08 and 0.8, and yellow at 0.4.
             SetText(set, "video.subtitle.file.name", "subtitle.0", WideFromUtf8(texts));
             SetNumbers(set, "subtitle.0",
                        {{"video.subtitle.enabled", 1},
                         {"video.subtitle.count", 1},
                         {"video.subtitle.time.delay", 200},
                         {"video.subtitle.font.color", 0xFFFF00},
                         {"video.subtitle.font.size", 115}});
         },
         {{"10:10:164:200", Gray, 0.08}, {"10:10:164:200", Yellow, 0.4}, {"10:10:164:200", Gray, 0.8}}},
    };
    for (const auto& wanted : cases)
    {
        SCOPED_TRACE(wanted.name);
        Rendering job;
        job.KeepShape();
        // The best of the qualities tried in these tests, so that coding hardly moves the colours.
        SetNumber(job.Set(), "avc.quality", "avcenc.0", 6, VT_INT);
        SetNumber(job.Set(), RateControlKey, nullptr, KDRateControl_Variable, VT_INT);
        // Comes after the common settings, so that a case can override them, and before Connect.
        wanted.change(job.Set());
        ASSERT_EQ(job.Connect(source), S_OK);
        const std::string path = folder.Path("out.mp4");
        ASSERT_EQ(job.Run(path), S_OK);
        for (const auto& [part, color, time] : wanted.parts)
            ExpectColor(GetColor(path, part, time), color);
    }
}

// The first pass leaves the target alone and tells where its statistics are; the second makes the file from the start.
TEST(Renderer, EncodesInTwoPasses)
{
    const MediaFolder folder;
    // Noise makes the pictures costly enough to need 400000 bits a second; the plain clip would
    // stay far below and say nothing about the rate.
    const std::string source = folder.Make(
        "noise.mkv", std::string(Clip) + "-vf noise=alls=40:allf=t -c:v libx264 -preset ultrafast -c:a flac");
    for (const char* const codec : {"avc", "hevc", "mpeg4"})
    {
        SCOPED_TRACE(codec);
        // Gives avcenc.0, hevcenc.0 or mpeg4enc.0, the group for the bitrate and later for the
        // statistics.
        const std::string encoder = std::string(codec) + "enc.0";
        Rendering job;
        job.KeepShape();
        SetText(job.Set(), "video.stream.codec.0", "filtergraph", WideFromUtf8(codec));
        SetNumber(job.Set(), "video.bitrate", encoder.c_str(), 400000, VT_UI4);
        ASSERT_EQ(job.Connect(source), S_OK);
        const std::string path = folder.Path("out.mp4");
        const CComQIPtr<IKDProfileExchange> exchange(job.Filter());
        CComPtr<IKDProfile> profile;
        // This is the profile that the renderer works with, and both passes go through it. The
        // mode can be changed after Connect, so the chain is built once.
        ASSERT_EQ(exchange->GetProfile(&profile), S_OK);

        ASSERT_EQ(profile->SetRateControlMode(KDRateControl_TwoPassFirst), S_OK);
        ASSERT_EQ(job.Run(path), S_OK);
        // The file must exist, since file_size throws otherwise, but nothing may have been written
        // to it.
        EXPECT_EQ(std::filesystem::file_size(path), 0u);
        // The renderer tells the path by writing it into the profile's set, in the encoder's
        // group. From there the second pass can read it.
        const std::string statistics =
            Utf8FromWide(GetText(job.Set(), "rate_control.temporary_two_pass_file", encoder.c_str()));
        EXPECT_GT(std::filesystem::file_size(statistics), 500u);
        // Nobody else can put something there that the encoder would write to.
        const std::filesystem::path own = std::filesystem::path(statistics).parent_path();
        // The statistics lie in a folder of their own with rights for the owner alone.
        EXPECT_EQ(std::filesystem::status(own).permissions(), std::filesystem::perms::owner_all);

        ASSERT_EQ(profile->SetRateControlMode(KDRateControl_TwoPassSecond), S_OK);
        // The changed profile is handed over once more before the second run; file name and
        // connections stay from the first, so RunToEnd is called directly and not Run.
        ASSERT_EQ(exchange->SetProfile(profile), S_OK);
        ASSERT_EQ(job.graph.RunToEnd(), S_OK);
        ExpectInStep(path);
        // Two passes have to meet the rate within a tenth.
        EXPECT_NEAR(std::stod(AskAbout(path, "stream=bit_rate -select_streams v")), 400000, 40000);
        // The whole folder goes away with the second pass, not just the file in it.
        EXPECT_FALSE(std::filesystem::exists(own));
    }
}

TEST(Renderer, WritesChaptersFromTheStartOfTheRange)
{
    const MediaFolder folder;
    const std::string source = folder.Make("clip.mkv", std::string(Clip) + "-c:v libx264 -c:a flac");
    for (const auto& [name, id] : {std::pair("out.mp4", Mp4), std::pair("out.mkv", Mkv)})
    {
        Rendering job(id);
        CComPtr<IKDChapterList> chapters;
        ASSERT_EQ(chapters.CoCreateInstance(KavoDigital::CLSID_KavoDigital_Chapters), S_OK);
        // Binds the list to the job's set, so the chapters added next reach the renderer with the
        // profile.
        ASSERT_EQ(CComQIPtr<IObjectParamSet>(chapters)->SetParamSet(job.Set(), nullptr), S_OK);
        ASSERT_EQ(chapters->AddChapter(0, CComBSTR(L"Öne")), S_OK);
        // In units of 100 ns, so 1.5 seconds.
        ASSERT_EQ(chapters->AddChapter(15'000'000, CComBSTR(L"Two")), S_OK);
        ASSERT_EQ(job.Connect(source), S_OK);
        // From 1.0 to 3.7 seconds of the source, which leaves 2.7.
        LONGLONG start = 10'000'000, stop = 37'000'000;
        ASSERT_EQ(CComQIPtr<IMediaSeeking>(job.graph.Get())->SetPositions(&start, 1, &stop, 1), S_OK);
        const std::string path = folder.Path(name);
        ASSERT_EQ(job.Run(path), S_OK);
        EXPECT_NEAR(std::stod(AskAbout(path, "format=duration")), 2.7, 0.05);
        // Chapter times count from the start of the range and aren't moved by it: the second stays
        // at 1.5, though that is second 2.5 of the source. The last chapter ends with the file.
        EXPECT_EQ(AskAbout(path, "chapter=start_time,end_time:chapter_tags=title"),
                  "0.000000,1.500000,Öne\n1.500000,2.700000,Two");
        // What was at 3.6 seconds.
        const std::vector<double> flashes = FindFlashes(path), beeps = FindBeeps(path);
        // The flash at 0.4 lies before the range, so one is left, and 3.6 less 1.0 is 2.6.
        ASSERT_EQ(flashes.size(), 1u);
        ASSERT_EQ(beeps.size(), 1u);
        EXPECT_NEAR(flashes[0], 2.6, 0.025);
        EXPECT_NEAR(beeps[0], 2.6, 0.025);
    }
}

// Somebody's stream, with a way back or without.
TEST(Renderer, WritesIntoStreams)
{
    const MediaFolder folder;
    const std::string source = folder.Make("clip.mkv", std::string(Clip) + "-c:v libx264 -c:a flac");
    for (const bool canSeek : {true, false})
    {
        Rendering job;
        ASSERT_EQ(job.Connect(source), S_OK);
        const std::string path = folder.Path("out.mp4");
        const CComPtr<IBaseFilter> writer(new TestWriter(WideFromUtf8(path), canSeek));
        const CComQIPtr<IStream> stream(MediaGraph::GetPin(writer, PINDIR_INPUT));
        // Takes the place of a file name, so the graph is run directly and not through Run.
        ASSERT_EQ(CComQIPtr<ICustomFileWriterSink>(job.Filter())->SetSinkStream(stream), S_OK);
        ASSERT_EQ(job.graph.RunToEnd(), S_OK);
        EXPECT_EQ(AskAbout(path, "stream=codec_name"), "h264\naac");
        // A plain MP4 needs a way back to fill in what is known at the end. Where the stream can't
        // seek, the file must be made of fragments, which moof marks; where it can, there must be
        // none.
        EXPECT_EQ(ReadBytes(path).find("moof") != std::string::npos, !canSeek);
        ExpectInStep(path);
    }
}

TEST(Renderer, MakesSoundFilesByTheirExtension)
{
    const MediaFolder folder;
    const std::string source = folder.Make("song.mkv", "-f lavfi -i sine=440:d=2 -c:a flac");
    // The profile is the Matroska one in all rows, so the container can come only from the
    // extension. An unknown extension gives MP4. PCM in a file called mp4 is written as QuickTime,
    // whose brand is qt with two spaces, as brands have four characters.
    const struct
    {
        const char *name, *codec, *format;
    } targets[] = {
        {"a.mp4", "aac", "\"mov,mp4,m4a,3gp,3g2,mj2\",isom"},
        {"a.mkv", "mp3", "\"matroska,webm\""},
        {"a.avi", "ac3", "avi"},
        {"a.unknown", "aac", "\"mov,mp4,m4a,3gp,3g2,mj2\",isom"},
        {"b.mp4", "pcm", "\"mov,mp4,m4a,3gp,3g2,mj2\",qt  "},
    };
    for (const auto& target : targets)
    {
        SCOPED_TRACE(target.name);
        Rendering job(Mkv);
        SetText(job.Set(), "audio.stream.codec.0", "filtergraph", WideFromUtf8(target.codec));
        ASSERT_EQ(job.Connect(source), S_OK);
        const std::string path = folder.Path(target.name);
        ASSERT_EQ(job.Run(path), S_OK);
        EXPECT_EQ(AskAbout(path, "format=format_name:format_tags=major_brand"), target.format);
        EXPECT_NEAR(std::stod(AskAbout(path, "format=duration")), 2, 0.05);
    }
}

TEST(Renderer, FinishesTheFileWhenStopped)
{
    const MediaFolder folder;
    const std::string source = folder.Make(
        "long.mkv", "-f lavfi -i testsrc2=s=640x480:r=25:d=60 -f lavfi -i sine=440:d=60 -c:v mpeg4 -c:a flac");
    Rendering job;
    ASSERT_EQ(job.Connect(source), S_OK);
    const std::string path = folder.Path("out.mp4");
    ASSERT_EQ(CComQIPtr<IFileSinkFilter>(job.Filter())->SetFileName(WideFromUtf8(path).c_str(), nullptr), S_OK);
    const CComQIPtr<IMediaControl> control(job.graph.Get());
    const CComQIPtr<IMediaSeeking> seeking(job.Filter());
    // Starts at -1 so that the 0 expected before the run must really have been written.
    LONGLONG position = -1;
    EXPECT_EQ(seeking->GetCurrentPosition(&position), S_OK);
    EXPECT_EQ(position, 0);
    ASSERT_EQ(control->Run(), S_OK);
    // Waits until 2 seconds of the source are done, so that there is something to finish when the
    // graph is stopped.
    ASSERT_TRUE(Eventually([&] { return seeking->GetCurrentPosition(&position) == S_OK && position >= 20'000'000; }));
    CComPtr<IFilterGraph> inner;
    // The renderer runs a graph of its own inside, and the muxer is found there by its name.
    ASSERT_EQ(CComQIPtr<KavoDigital::IKDRenderer>(job.Filter())->GetInnerGraph(&inner), S_OK);
    CComPtr<IBaseFilter> muxer;
    ASSERT_EQ(inner->FindFilterByName(L"Muxer", &muxer), S_OK);
    LONGLONG duration = 0, written = 0;
    EXPECT_EQ(CComQIPtr<IMediaSeeking>(muxer)->GetDuration(&duration), S_OK);
    EXPECT_EQ(CComQIPtr<IMediaSeeking>(muxer)->GetCurrentPosition(&written), S_OK);
    // 60 seconds in units of 100 ns, within a tenth of a second.
    EXPECT_NEAR(static_cast<double>(duration), 6e8, 1e6);
    // Asked later than position while the graph still runs, so it can't be smaller.
    EXPECT_GE(written, position);
    const DWORD before = GetTickCount();
    ASSERT_EQ(control->Stop(), S_OK);
    // The difference of unsigned ticks is right even if the counter wraps in between. Stop has to
    // finish the file without encoding the rest first.
    EXPECT_LT(GetTickCount() - before, 10000u);
    const double length = std::stod(AskAbout(path, "format=duration"));
    // At least what was done before the stop must be in the file. The upper bound shows that the
    // source wasn't run to its 60 seconds.
    EXPECT_GT(length, 2);
    EXPECT_LT(length, 55);
    // The tool prints errors alone, so no output means that the stopped file decodes from start to
    // end.
    EXPECT_EQ(RunTool("ffmpeg -v error -i '" + path + "' -f null -"), "");
}

TEST(Renderer, TellsWhenTheDiskIsFull)
{
    const MediaFolder folder;
    const std::string source =
        folder.Make("clip.mkv", std::string(Clip) + "-vf noise=alls=40:allf=t -c:v mpeg4 -c:a flac");
    Rendering job;
    job.KeepShape();
    ASSERT_EQ(job.Connect(source), S_OK);
    // Each write to this device fails for lack of space, and the error has to arrive as the
    // Windows code for a full disk.
    EXPECT_EQ(job.Run("/dev/full"), HRESULT_FROM_WIN32(ERROR_HANDLE_DISK_FULL));
    // The same job is used again after its failure, this time with a folder that doesn't exist.
    EXPECT_TRUE(FAILED(job.Run(folder.Path("no/folder.mp4"))));
}

// Streams that there is no room for don't disturb the others, nor does a subtitle that never comes.
TEST(Renderer, LeavesOutWhatTheContainerCannotHold)
{
    const MediaFolder folder;
    // Without extra inputs the subtitles are input 2. The beep is mapped twice, so there are two
    // sound tracks and a text for a container that takes one sound track and no text. The only
    // text comes at 3.9 seconds, and waiting for it would hold up the others.
    const std::string source = MakeTracks(folder, "1\n00:00:03,900 --> 00:00:04,000\nOne\n", "",
                                          "-map 0 -map 1 -map 1 -map 2 -c:v libx264 -c:a ac3 -c:s srt");
    Rendering job(Flv);
    // FLV has no place for AC-3, but the track goes in undecoded. As the result is aac, the
    // renderer has to convert it itself.
    job.passesThrough = true;
    // Streams that will be left out are still accepted here, so a missing stream in the file is no
    // error of the connection.
    ASSERT_EQ(job.Connect(source), S_OK);
    const std::string path = folder.Path("out.flv");
    ASSERT_EQ(job.Run(path), S_OK);
    EXPECT_EQ(AskAbout(path, "stream=codec_name"), "h264\naac");
    ExpectInStep(path);
}

TEST(Renderer, RefusesAnImpossibleCrop)
{
    const MediaFolder folder;
    const std::string source = folder.Make("clip.mkv", std::string(Clip) + "-c:v libx264 -c:a flac");
    Rendering job;
    // The left edge at 200 lies behind the right one at 120, so no width is left. The error must
    // come on connecting, before a file is named.
    SetNumbers(job.Set(), "video.mediatype.0",
               {{"video.crop.rect.left", 200},
                {"video.crop.rect.top", 0},
                {"video.crop.rect.right", 120},
                {"video.crop.rect.bottom", 240}});
    EXPECT_EQ(job.Connect(source), E_INVALIDARG);
}

// Settings that show in the stream.
TEST(Renderer, EncodesAsAsked)
{
    const MediaFolder folder;
    const std::string source =
        folder.Make("noise.mkv", "-f lavfi -i testsrc2=s=320x240:r=30:d=4 -vf noise=alls=10:allf=t -c:v mpeg4 -q:v 2");
    // Gives one letter for each picture, such as IPPP, by dropping commas and line ends.
    const auto readFrames = [](const std::string& path) {
        return RunTool("ffprobe -v error -select_streams v -show_entries frame=pict_type -of csv=p=0 '" + path +
                       "' | tr -d ',\\n'");
    };
    const auto countRate = [](const std::string& path) { return std::stod(AskAbout(path, "stream=bit_rate")); };
    const struct
    {
        const char* name;
        std::vector<std::tuple<const char*, const char*, LONG>> settings; // group, key, value
        std::function<void(const std::string& path)> check;
    } cases[] = {
        {"one picture type in a row",
         {{"avcenc.0", "avc.max_gop_size", 10}, {"avcenc.0", "avc.features.bi_prediction", 0}},
         [&](const std::string& path) { EXPECT_EQ(readFrames(path).substr(0, 21), "IPPPPPPPPPIPPPPPPPPPI"); }},
        {"B-frames",
         {{"avcenc.0", "avc.max_consecutive_b_frames", 2}},
         [&](const std::string& path) {
             EXPECT_NE(readFrames(path).find("B"), std::string::npos);
             // Two B-frames in a row are the limit, so a third must not occur anywhere.
             EXPECT_EQ(readFrames(path).find("BBB"), std::string::npos);
         }},
        {"average bitrate",
         {{"avcenc.0", "video.bitrate", 300000}},
         [&](const std::string& path) { EXPECT_NEAR(countRate(path), 300000, 60000); }},
        {"frame rate",
         {{"video.framerate.0", "video.time.resolution", 2398}, {"video.framerate.0", "video.time.increment", 100}},
         [&](const std::string& path) {
             // The rate 2398/100 is taken as the exact 24000/1001, and 4 seconds of it are 95.9,
             // so 96 pictures.
             EXPECT_EQ(AskAbout(path, "stream=r_frame_rate,nb_frames"), "24000/1001,96");
             EXPECT_NEAR(std::stod(AskAbout(path, "format=duration")), 4, 0.05);
         }},
        {"baseline features",
         {{"avcenc.0", "avc.features.cabac", 0},
          {"avcenc.0", "avc.features.EightEightTransform", 0},
          {"avcenc.0", "avc.features.bi_prediction", 0},
          {"avcenc.0", "avc.features.weighted_prediction", 0},
          {"avcenc.0", "avc.max_reference_frames", 1}},
         [&](const std::string& path) {
             EXPECT_EQ(AskAbout(path, "stream=profile"), "Constrained Baseline");
             EXPECT_NE(ReadBytes(path).find("cabac=0 ref=1 "), std::string::npos); // the encoder's own words
         }},
        {"width alone",
         {{"video.resize.0", "video.size.width", 160}},
         [&](const std::string& path) { EXPECT_EQ(AskAbout(path, "stream=width,height"), "160,120"); }},
        {"too small",
         {{"video.resize.0", "video.size.width", 3}, {"video.resize.0", "video.size.height", 5}},
         [&](const std::string& path) { EXPECT_EQ(AskAbout(path, "stream=width,height"), "16,16"); }},
    };
    for (const auto& wanted : cases)
    {
        SCOPED_TRACE(wanted.name);
        Rendering job;
        job.KeepShape();
        for (const auto& [group, key, value] : wanted.settings)
            SetNumber(job.Set(), key, group, value, VT_UI4);
        ASSERT_EQ(job.Connect(source), S_OK);
        const std::string path = folder.Path("out.mp4");
        ASSERT_EQ(job.Run(path), S_OK);
        wanted.check(path);
    }
    // By quality: the better, the larger.
    double before = 0;
    // The source stays the same and only the quality rises, so the measured rate must grow by more
    // than a tenth with every step.
    for (LONG quality = 1; quality <= 6; ++quality)
    {
        Rendering job;
        job.KeepShape();
        SetNumber(job.Set(), RateControlKey, nullptr, KDRateControl_Variable, VT_INT);
        SetNumber(job.Set(), "avc.quality", "avcenc.0", quality, VT_INT);
        ASSERT_EQ(job.Connect(source), S_OK);
        const std::string path = folder.Path("out.mp4");
        ASSERT_EQ(job.Run(path), S_OK);
        EXPECT_GT(countRate(path), before * 1.1);
        before = countRate(path);
    }
}

// Whatever can be switched changes the pictures, also where they are encoded by quality.
TEST(Renderer, HasNoIdleSwitches)
{
    const MediaFolder folder;
    // The fade gives weighted prediction something to do, the cut to the second scene concerns the
    // placing of key pictures, and the noise gives the other switches detail to work on.
    const std::string source = folder.Make(
        "scenes.mkv", "-f lavfi -i testsrc2=s=160x128:d=0.6,fade=out:d=0.8 -f lavfi -i mandelbrot=s=160x128 "
                      "-filter_complex \"[1]trim=duration=0.6[b];[0][b]concat,noise=alls=4:allf=t\" "
                      "-c:v mpeg4 -q:v 2");
    const struct
    {
        const char* codec;
        std::vector<const char*> switches;
    } encoders[] = {
        {"avc",
         {"features.bi_prediction", "features.deblocking", "features.cabac", "features.weighted_prediction",
          "features.EightEightTransform", "psychovisual_flags.picture_level", "psychovisual_flags.macroblock_level"}},
        {"hevc", {"features.bi_prediction", "features.deblocking", "features.weighted_prediction"}},
        {"mpeg4",
         {"features.4mv", "features.quarter_pixel", "features.bi_prediction", "mpeg_quantization",
          "psychovisual_flags.picture", "psychovisual_flags.macroblock", "min_gop_size"}},
    };
    for (const auto& encoder : encoders)
    {
        // Makes the group, such as avcenc.0, and the start of the keys, avc. with its dot.
        const std::string group = std::string(encoder.codec) + "enc.0", prefix = std::string(encoder.codec) + ".";
        // Encodes with all switches of the codec at 0 but the one named, and returns a sum over
        // the decoded pictures. Settings that change nothing but the headers therefore don't count
        // as a difference.
        const auto encode = [&](const std::string& on) {
            Rendering job;
            job.KeepShape();
            SetText(job.Set(), "video.stream.codec.0", "filtergraph", WideFromUtf8(encoder.codec));
            SetNumber(job.Set(), RateControlKey, nullptr, KDRateControl_Variable, VT_INT);
            SetNumber(job.Set(), prefix + "quality", group.c_str(), 4, VT_INT);
            // Since on is a std::string, this compares the texts and not the pointers. An empty
            // name matches none, which gives the plain run. For min_gop_size the 100 is longer
            // than the clip of 1.2 seconds.
            for (const char* const key : encoder.switches)
                SetNumber(job.Set(), prefix + key, group.c_str(), key == on ? 100 : 0, VT_INT);
            // The lambda returns a string, so it can't use ASSERT, which returns nothing.
            EXPECT_EQ(job.Connect(source), S_OK);
            const std::string path = folder.Path("out.mp4");
            EXPECT_EQ(job.Run(path), S_OK);
            return RunTool("ffmpeg -v error -i '" + path + "' -f md5 -");
        };
        const std::string plain = encode("");
        for (const char* const key : encoder.switches)
            EXPECT_NE(encode(key), plain) << prefix << key;
    }
}

// Subtitles of DVDs, as a file to burn in and as a track.
TEST(Renderer, TakesPictureSubtitles)
{
    const MediaFolder folder;
    // Also leaves box.idx in the folder, which the first part burns in; the second copies the same
    // subtitles as a track.
    const std::string texts = MakeBoxSubtitles(folder);
    const std::string film = "-f lavfi -i color=blue:s=720x576:r=5:d=3 ";
    const std::string plain = folder.Make("plain.mkv", film + "-c:v libx264 -preset ultrafast");
    const std::string withTrack =
        folder.Make("track.mkv", film + "-i '" + texts + "' -map 0 -map 1 -c:v libx264 -c:s copy");
    constexpr std::array Blue{0, 0, 254}, Yellow{254, 254, 0};
    // Two strips of the same height: the first lies in the box, the second to the right of it,
    // where the film must stay blue.
    constexpr char Inside[] = "48:8:108:104", Beside[] = "48:8:180:104";
    {
        Rendering job;
        job.KeepShape();
        SetText(job.Set(), "video.subtitle.file.name", "subtitle.0", folder.WidePath("box.idx"));
        SetNumbers(job.Set(), "subtitle.0", {{"video.subtitle.enabled", 1}, {"video.subtitle.count", 1}});
        ASSERT_EQ(job.Connect(plain), S_OK);
        const std::string path = folder.Path("burnt.mp4");
        ASSERT_EQ(job.Run(path), S_OK);
        // Before, during and after the subtitle, with the look beside it showing that the box
        // doesn't spread.
        ExpectColor(GetColor(path, Inside, 0.5), Blue);
        ExpectColor(GetColor(path, Inside, 1.5), Yellow);
        ExpectColor(GetColor(path, Beside, 1.5), Blue);
        ExpectColor(GetColor(path, Inside, 2.5), Blue);
    }
    for (const auto& [name, id] : {std::pair("out.mp4", Mp4), std::pair("out.mkv", Mkv)})
    {
        Rendering job(id);
        job.KeepShape();
        ASSERT_EQ(job.Connect(withTrack), S_OK);
        const std::string path = folder.Path(name);
        ASSERT_EQ(job.Run(path), S_OK);
        // The track stays pictures in both containers and isn't turned into text.
        EXPECT_EQ(AskAbout(path, "stream=codec_name"), "h264\ndvd_subtitle");
        // Read twice: from one input, the tool of version 7 lays subtitles over later pictures than their own.
        const std::string input = "-i '" + path + "' ";
        // Lays the subtitle of the second input over the picture of the first and stores it
        // without loss, so that GetColor can look at it as at any other film.
        const std::string shown =
            folder.Make("shown.mkv", input + input + "-filter_complex [0:v][1:s]overlay -c:v ffv1");
        ExpectColor(GetColor(shown, Inside, 1.5), Yellow);
        ExpectColor(GetColor(shown, Inside, 0.5), Blue);
        ExpectColor(GetColor(shown, Inside, 2.8), Yellow);
    }
}

// A recording of two parts, the second of which counts from elsewhere, or again from the same time.
TEST(Renderer, JoinsThePartsOfARecording)
{
    // The second part starts at 5 in both rounds. With 1000 the time falls back from 1004 to 5,
    // with 5 it jumps back to where the first part began.
    for (const char* const start : {"1000", "5"})
    {
        SCOPED_TRACE(start);
        const MediaFolder folder;
        const std::string options = std::string(Clip) + "-c:v mpeg2video -b:v 1M -c:a mp2 -output_ts_offset ";
        const std::string first = folder.Make("first.ts", options + start),
                          second = folder.Make("second.ts", options + "5");
        // A transport stream is a row of packets that stand for themselves, so two files can be
        // joined by writing one behind the other.
        std::ofstream(folder.Path("all.ts"), std::ios::binary) << ReadBytes(first) << ReadBytes(second);
        Rendering job;
        job.KeepShape();
        ASSERT_EQ(job.Connect(folder.Path("all.ts"), CLSID_KavoMPEG2Splitter), S_OK);
        const std::string path = folder.Path("out.mp4");
        ASSERT_EQ(job.Run(path), S_OK);
        // Two parts of 4 seconds each; a gap taken over from the times or parts laid on each other
        // would show here.
        EXPECT_NEAR(std::stod(AskAbout(path, "format=duration")), 8, 0.1);
        const std::vector<double> flashes = FindFlashes(path), beeps = FindBeeps(path);
        // Two flashes and two beeps from each part, so none may be lost at the joint.
        ASSERT_EQ(flashes.size(), 4u);
        ASSERT_EQ(beeps.size(), 4u);
        // The first two belong to the first part and keep the usual half picture. Behind the joint
        // a little more than one picture, 0.05, is allowed.
        for (size_t i = 0; i < 4; ++i)
            EXPECT_NEAR(flashes[i], beeps[i], i < 2 ? 0.02 : 0.05);
    }
}
