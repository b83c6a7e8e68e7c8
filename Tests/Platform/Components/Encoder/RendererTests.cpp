// Files made by the renderer, with the codec library's tools as the judge.
#include "Components/Encoder/Profile.h"
#include "Support/MediaGraph.h"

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

// What the engine sends for a new profile.
void SetDefaults(IParamSet* set)
{
    constexpr char encoder[] = "avcenc.0";
    // With nullptr the value belongs to the profile as a whole, with a name to that one part of
    // it.
    SetNumber(set, RateControlKey, nullptr, KDRateControl_Variable, VT_INT);
    SetNumber(set, "video.par.calc.type", nullptr, 2, VT_INT);
    SetNumber(set, "video.dar.calc.type", nullptr, 1, VT_INT);
    // With CABAC, B-frames, weighted prediction and the 8x8 transform off, the stream stays within
    // the Constrained Baseline profile that the test expects.
    for (const char* const feature :
         {"bi_prediction", "deblocking", "cabac", "weighted_prediction", "EightEightTransform"})
        SetNumber(set, std::string("avc.features.") + feature, encoder, 0, VT_INT);
    // An interlacing tool, which Baseline doesn't have. The test still expects Constrained
    // Baseline from a progressive source.
    SetNumber(set, "avc.features.mbaff", encoder, 1, VT_INT);
    SetNumber(set, "avc.max_reference_frames", encoder, 1, VT_UI4);
    SetNumber(set, "avc.quality", encoder, 4, VT_INT);
    SetNumber(set, "video.bitrate", encoder, 256000, VT_UI4);
}

// When the picture turns bright, in seconds.
std::vector<double> FindFlashes(const std::string& path)
{
    // The filter prints two lines for a picture, first its pts_time and then its YAVG, the mean
    // brightness. Reading word by word, time is thus that of the picture whose brightness comes
    // next.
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
            // The background has a brightness of about 66 and white about 235, so 150 parts them
            // clearly even after lossy coding.
            const bool isBrightNow = std::stod(word.substr(value + 5)) > 150;
            // Counts only the change from dark to bright: the five pictures of a flash give one
            // entry, the time of the first.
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
    // The filter fills gaps and a late start with silence from time 0 on. Without that an index
    // wouldn't be a time, and a delayed sound would seem to be in step.
    const std::string bytes =
        DecodeSound(path, "s16le", "-af aresample=async=1:first_pts=0 -ac 1 -ar " + std::to_string(rate));
    std::vector<int16_t> samples(bytes.size() / 2);
    memcpy(samples.data(), bytes.data(), samples.size() * 2);
    std::vector<double> beeps;
    size_t lastLoud = 0;
    for (size_t i = 0; i < samples.size(); ++i)
    {
        // The wave of the tone passes through zero, so there are quiet samples inside a beep too.
        // They are skipped and don't end it.
        if (std::abs(samples[i]) < 3000)
            continue;
        // A new beep needs more than 4000 samples, half a second, since the last loud one. From
        // 0.6 to 3.6 seconds there are 24000, inside a beep just a few. A lastLoud of 0 means none
        // so far.
        if (!lastLoud || i - lastLoud > rate / 2)
            beeps.push_back(static_cast<double>(i) / rate);
        lastLoud = i;
    }
    return beeps;
}
void ExpectInStep(const std::string& path)
{
    const std::vector<double> flashes = FindFlashes(path), beeps = FindBeeps(path);
    // Both counts must be right before the loop below uses the indexes. An ASSERT here leaves this
    // function, not the test that called it.
    ASSERT_EQ(flashes.size(), 2u);
    ASSERT_EQ(beeps.size(), 2u);
    // 0.02 seconds is half a picture at 25 a second.
    for (size_t i = 0; i < 2; ++i)
        EXPECT_NEAR(flashes[i], beeps[i], 0.02);
    // From 0.4 to 3.6 seconds. Sound is timed more finely than pictures, so a drift of over 5 ms
    // shows here.
    EXPECT_NEAR(beeps[1] - beeps[0], 3.2, 0.005);
}

// Red, green and blue of a small part of the picture (as "w:h:x:y") at a time.
std::array<int, 3> GetColor(const std::string& path, const std::string& part = "iw:ih:0:0", double time = 0)
{
    // Scaling to one pixel by area gives the mean colour, so the answer is three bytes. As -ss
    // stands behind the input, the tool decodes up to that time and doesn't jump to a key frame.
    const std::string bytes =
        RunTool("ffmpeg -nostdin -v error -i '" + path + "' -ss " + std::to_string(time) +
                " -frames:v 1 -vf \"crop=" + part + ",format=rgb24,scale=1:1:flags=area\" -f rawvideo -");
    EXPECT_EQ(bytes.size(), 3u) << bytes;
    // A char may be signed, so without uint8_t the byte 0xFF would become -1. With a wrong size
    // the result is black, which keeps the indexes in range after the failure above.
    return bytes.size() == 3 ? std::array{int(uint8_t(bytes[0])), int(uint8_t(bytes[1])), int(uint8_t(bytes[2]))}
                             : std::array<int, 3>{};
}
void ExpectColor(const std::array<int, 3>& color, const std::array<int, 3>& expected)
{
    // Coding and the way through YUV change the values a little. A wrong matrix or range would
    // shift them by more.
    for (size_t i = 0; i < 3; ++i)
        EXPECT_NEAR(color[i], expected[i], 6) << "channel " << i;
}

std::string ReadFile(const std::string& path)
{
    std::ostringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}

// One job of the renderer. Tests change the parameters through Set, then call Connect and last
// Run: the streams are connected with the settings made by then.
class Rendering
{
public:
    explicit Rendering(REFGUID profile = Mp4)
    {
        CComPtr<IEnumProfiles> profiles;
        EXPECT_EQ(profiles.CoCreateInstance(KavoDigital::CLSID_KavoDigital_EnumProfiles), S_OK);
        EXPECT_EQ(profiles->Create(profile, &m_profile), S_OK);
        EXPECT_EQ(CComQIPtr<IObjectParamSet>(m_profile)->GetParamSet(&m_set, nullptr), S_OK);
        m_renderer = graph.Add(KavoDigital::CLSID_KavoDigital_Renderer);
        // Tests write to the set after this, so the renderer has to see changes in a profile it
        // already holds.
        EXPECT_EQ(CComQIPtr<IKDProfileExchange>(m_renderer)->SetProfile(m_profile), S_OK);
    }
    // Lent without a reference, so it is valid as long as this object holds the set.
    IParamSet* Set() const { return m_set; }
    IBaseFilter* Filter() const { return m_renderer; }
    // The size and rate of the source.
    void KeepShape() const
    {
        // A zero stands for the source's own value. Without these three, the first test gets
        // 720x576 from a source of 320x240.
        SetNumber(m_set, "video.size.width", "video.resize.0", 0, VT_UI4);
        SetNumber(m_set, "video.size.height", "video.resize.0", 0, VT_UI4);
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
        // Ends when the pins run out or at the first failure, which is returned.
        for (int i = 0; SUCCEEDED(hr) && (pin = graph.GetPin(source, PINDIR_OUTPUT, i)); ++i)
        {
            const GUID major = graph.GetType(pin).majortype;
            // Other kinds of streams, such as subtitles, go to the renderer as they are. A null
            // from Decode becomes E_FAIL below.
            if (major == MEDIATYPE_Video || major == MEDIATYPE_Audio)
                pin = Decode(graph.Get(), pin);
            hr = pin ? graph->ConnectDirect(pin, GetFreeInput(), nullptr) : E_FAIL;
        }
        return hr;
    }
    HRESULT Run(const std::string& path)
    {
        // The file is named after the streams are connected. If the name is refused, the graph
        // isn't run and that error is returned.
        const HRESULT hr = CComQIPtr<IFileSinkFilter>(m_renderer)->SetFileName(WideFromUtf8(path).c_str(), nullptr);
        return SUCCEEDED(hr) ? graph.RunToEnd() : hr;
    }

    // Declared first, so the constructor can use it, and destroyed last, after the references to
    // the renderer and its profile are released.
    MediaGraph graph;

private:
    CComPtr<IPin> GetFreeInput()
    {
        for (int i = 0;; ++i)
        {
            // Both are new in each turn, so peer is empty when ConnectedTo fills it. That call
            // fails for an unconnected pin, which is the one wanted. Null comes back if all are
            // taken.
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

    // KeepShape isn't called, so the size is the profile's. The sound has no width, height or
    // aspect to print, which leaves its codec, its profile and a rate of 0/0.
    EXPECT_EQ(AskAbout(path, "stream=codec_name,profile,width,height,display_aspect_ratio,r_frame_rate"),
              "h264,Constrained Baseline,720,576,4:3,25/1\naac,LC,0/0");
    EXPECT_NEAR(std::stod(AskAbout(path, "format=duration")), 4, 0.03);
    ExpectInStep(path);
    ExpectColor(GetColor(path), {0x20, 0x40, 0x60});
    const std::string file = ReadFile(path);
    // A missing moov gives npos, the largest value, and fails as well.
    EXPECT_LT(file.find("moov"), file.find("mdat")); // plays before it is there as a whole
}

struct TargetCase
{
    const char* name; // of the file
    GUID profile;
    // Names for the profile's filtergraph parameters. Where the video name is empty, a codec is
    // still expected: h263 in one AVI row and h264 in FLV.
    const char *video, *audio;
    // One line for each stream, the picture first. The tool may name a codec differently from the
    // row: MP2 sound in MP4 is reported as mp3.
    const char* codecs; // as the tool names them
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
    SetText(job.Set(), "video.stream.codec.0", "filtergraph", WideFromUtf8(target.video));
    SetText(job.Set(), "audio.stream.codec.0", "filtergraph", WideFromUtf8(target.audio));
    job.KeepShape();
    ASSERT_EQ(job.Connect(source), S_OK);
    const std::string path = folder.Path(target.name);
    ASSERT_EQ(job.Run(path), S_OK);
    EXPECT_EQ(AskAbout(path, "stream=codec_name,width,height,r_frame_rate"), target.codecs);
    // Wider than in the first test, as these containers and codecs round and pad the end
    // differently.
    EXPECT_NEAR(std::stod(AskAbout(path, "format=duration")), 4, 0.1);
    ExpectInStep(path);
    ExpectColor(GetColor(path), {0x20, 0x40, 0x60});
}
constexpr GUID Mov = "{A0000001-E965-440D-9C3E-E04704629F99}"_guid, Mkv = "{90000005-E965-440D-9C3E-E04704629F99}"_guid,
               Avi = "{80000004-E965-440D-9C3E-E04704629F99}"_guid,
               AviH263 = "{80000002-E965-440D-9C3E-E04704629F99}"_guid,
               Flv = "{70000003-E965-440D-9C3E-E04704629F99}"_guid;
INSTANTIATE_TEST_SUITE_P(
    Formats, RendererTargets,
    testing::Values(TargetCase{"avc_aac.mp4", Mp4, "avc", "aac", "h264,320,240,25/1\naac,0/0"},
                    TargetCase{"hevc_ac3.mp4", Mp4, "hevc", "ac3", "hevc,320,240,25/1\nac3,0/0"},
                    TargetCase{"mpeg4_mp3.mp4", Mp4, "mpeg4", "mp3", "mpeg4,320,240,25/1\nmp3,0/0"},
                    TargetCase{"mjpg_mp2.mp4", Mp4, "mjpg", "mp2", "mjpeg,320,240,25/1\nmp3,0/0"},
                    TargetCase{"avc_pcm.mov", Mov, "avc", "pcm", "h264,320,240,25/1\npcm_s16le,0/0"},
                    TargetCase{"avc_aac.mkv", Mkv, "avc", "aac", "h264,320,240,25/1\naac,0/0"},
                    TargetCase{"hevc_pcm.mkv", Mkv, "hevc", "pcm", "hevc,320,240,25/1\npcm_s16le,0/0"},
                    TargetCase{"mpeg4_mp3.avi", Avi, "mpeg4", "mp3", "mpeg4,320,240,25/1\nmp3,0/0"},
                    TargetCase{"avc_ac3.avi", Avi, "avc", "ac3", "h264,320,240,25/1\nac3,0/0"},
                    TargetCase{"h263_pcm.avi", AviH263, "", "pcm", "h263,320,240,25/1\npcm_s16le,0/0"},
                    TargetCase{"avc_mp3.flv", Flv, "", "mp3", "h264,320,240,25/1\nmp3,0/0"}),
    [](const auto& test) {
        std::string name = test.param.name;
        std::ranges::replace(name, '.', '_');
        return name;
    });

struct SourceCase
{
    const char* name;
    const char* options;
    CLSID splitter;
    // The shape counts, not just the size: 720 pixels at 64/45 are 1024 wide, and 1024 to 576 is
    // 16:9. An odd 321x241 becomes 320x240, since 4:2:0 needs even sides.
    const char* facts; // width, height, display aspect and rate of what comes out
    const char* input = Clip;
};
class RendererSources : public testing::TestWithParam<SourceCase>
{
};

// Whatever it was, it comes out upright, in its shape, at its rate and in step.
TEST_P(RendererSources, BecomeMp4)
{
    const SourceCase& source = GetParam();
    const MediaFolder folder;
    const std::string path = folder.Make(source.name, std::string(source.input) + source.options);
    Rendering job;
    job.KeepShape();
    ASSERT_EQ(job.Connect(path, source.splitter), S_OK);
    const std::string out = folder.Path("out.mp4");
    ASSERT_EQ(job.Run(out), S_OK);
    // Restricted to the video, so the answer is a single line. The file with dropped pictures must
    // come out at a steady 25/1 too.
    EXPECT_EQ(AskAbout(out, "stream=width,height,display_aspect_ratio,r_frame_rate -select_streams v"), source.facts);
    ExpectInStep(out);
    // The sources differ in range and matrix, as with full-range MJPEG or BT.709, yet the same
    // colour must come out.
    ExpectColor(GetColor(out), {0x20, 0x40, 0x60});
}
INSTANTIATE_TEST_SUITE_P(
    Formats, RendererSources,
    testing::Values(
        SourceCase{"avc.mp4", "-c:v libx264 -c:a aac", CLSID_KavoMP4Splitter, "320,240,4:3,25/1"},
        SourceCase{"odd.mkv", "-vf scale=321:241,setsar=1 -pix_fmt yuv444p -c:v libx264 -c:a aac",
                   CLSID_KavoMKVSplitter, "320,240,4:3,25/1"},
        SourceCase{"hevc_turned.mp4",
                   "-c:v libx265 -preset ultrafast -x265-params log-level=none -c:a aac",
                   CLSID_KavoMP4Splitter, "240,320,3:4,25/1"},
        SourceCase{"changing_rate.mkv",
                   "-vf \"select='not(gt(t,1)*lt(t,3)*mod(n,3))'\" -vsync vfr -c:v libx264 -c:a aac",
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
