// The picture encoders that stand in front of other muxers.
#include "Components/KavoDigital/Profile.h"
#include "Media/PictureEncoder.h"
#include "Media/SoundEncoder.h"
#include "Support/MediaGraph.h"

#include <KavoEncoder.h>
#include <wmsdk.h>

using namespace Encoder;

namespace
{
// Three seconds at 25 pictures a second give the 75 pictures that both filter tests count on. The
// odd 321x241 and the 4:4:4 samples are there on purpose: both tests expect 320x240, so the chain
// has to bring the size down to an even one.
constexpr char Clip[] = "-f lavfi -i testsrc2=s=321x241:r=25:d=3 -pix_fmt yuv444p -c:v ffv1";

// What a realtime transport stream sends: a profile's whole set, with a few settings in a group of their own.
TEST(AvcEncoderFilter, RepeatsItsHeadersForStreams)
{
    const MediaFolder folder;
    const std::string source = folder.Make("clip.mkv", Clip);
    CComPtr<IEnumProfiles> profiles;
    CComPtr<IKDProfile> profile;
    CComPtr<IParamSet> set;
    ASSERT_EQ(profiles.CoCreateInstance(KavoDigital::CLSID_KavoDigital_EnumProfiles), S_OK);
    ASSERT_EQ(profiles->Create("{90000001-E965-440D-9C3E-E04704629F99}"_guid, &profile), S_OK);
    ASSERT_EQ(profile->SetRateControlMode(KDRateControl_Constant), S_OK);
    ASSERT_EQ(CComQIPtr<IObjectParamSet>(profile)->GetParamSet(&set, nullptr), S_OK);
    // These three go to group avcenc without a stream number, beside the profile's own avcenc.0.
    // Encoder has to find them there when it is handed the whole set with a null group.
    SetNumber(set, "avc.max_gop_size", "avcenc", 10, VT_UI4);
    SetNumber(set, "avc.features.sps_every_i_frame", "avcenc", 1, VT_INT);
    SetNumber(set, "video.bitrate", "avcenc", 300000, VT_UI4);

    MediaGraph graph;
    const CComPtr<IBaseFilter> encoder = graph.Add(KavoDigital::CLSID_KavoDigital_AVCSharedEnc);
    ASSERT_EQ(CComQIPtr<IObjectParamSet>(encoder)->SetParamSet(set, nullptr), S_OK);
    graph.Chain({graph.AddSource(WideFromUtf8(source), CLSID_KavoMKVSplitter), graph.Add(CLSID_KavoVideoDecoderNew),
                 encoder, graph.AddWriter(folder.WidePath("out.h264"))});
    ASSERT_EQ(graph.RunToEnd(), S_OK);
    const std::string path = folder.Path("out.h264");
    EXPECT_EQ(AskAbout(path, "stream=codec_name,width,height -count_packets"), "h264,320,240");
    // 300000 bits a second for 3 seconds are 900000 bits, or 112500 bytes; 82500 to 142500 pass.
    EXPECT_NEAR(static_cast<double>(std::filesystem::file_size(path)), 300000 * 3 / 8, 30000);
    // 75 pictures in groups of 10.
    const std::string units = RunTool("ffmpeg -nostdin -v verbose -i '" + path +
                                      "' -c copy -bsf:v trace_headers -f null - 2>&1 | "
                                      "grep -c 'Sequence Parameter Set$'");
    // Groups begin at pictures 0, 10 and so on up to 70, which makes 8. With headers at the start
    // alone the count would be 1.
    EXPECT_GE(std::stoi(units), 8);
}

// A job tells its client that it was the encoder.
TEST(Encoders, TellThatTheyRefuse)
{
    Media::PictureEncoder pictures;
    Media::SoundEncoder sound;
    // MPEG-4 keeps the width in 13 bits, so 8191 is the most it can code and 9000 must fail.
    // Below, 96000 Hz is beyond the 48000 Hz that the WMA encoder takes.
    EXPECT_EQ(pictures.Open({.codec = AV_CODEC_ID_MPEG4}, {.width = 9000, .height = 64}), NS_E_INVALID_CODEC_SETTING);
    EXPECT_EQ(sound.Open({.codec = AV_CODEC_ID_WMAV2}, {AV_SAMPLE_FMT_FLTP, 96000, 2}), NS_E_INVALID_CODEC_SETTING);
}

// Ends a chain in memory: it accepts whatever type it is offered and keeps the units in the order
// they come, for the test to read after the run.
class PacketKeeper : public CMediaSink
{
public:
    PacketKeeper() : CMediaSink(L"Keeper", nullptr, CLSID_NULL) {}
    std::vector<MediaUnit> units;

protected:
    HRESULT CheckInput(int, const CMediaType&) override { return S_OK; }
    HRESULT Process(int, MediaUnit unit) override
    {
        units.push_back(std::move(unit));
        return S_OK;
    }
};

TEST(Mpeg4EncoderFilter, MakesTheKindThatFlashFilesHold)
{
    const MediaFolder folder;
    const std::string source = folder.Make("clip.mkv", Clip);
    CComPtr<IParamSet> set;
    ASSERT_EQ(set.CoCreateInstance(KavoDigital::CLSID_KavoDigital_ParamSet), S_OK);
    SetNumber(set, "mpeg4.sorensonh263", "mpeg4enc", 1, VT_INT);
    SetNumber(set, "mpeg4.shortheader", "mpeg4enc", 1, VT_INT);
    SetNumber(set, "video.bitrate", "mpeg4enc", 500000, VT_UI4);
    SetNumber(set, RateControlKey, nullptr, KDRateControl_Average, VT_INT);
    MediaGraph graph;
    const CComPtr<IBaseFilter> encoder = graph.Add(KavoDigital::CLSID_KavoDigital_MPEG4Enc);
    // The group named here is the one that the codec's settings were written to; the rate control
    // mode stands in the null group of the same set.
    ASSERT_EQ(CComQIPtr<IObjectParamSet>(encoder)->SetParamSet(set, "mpeg4enc"), S_OK);
    // Kept as a plain pointer to reach units later. The graph holds the filter once it is added,
    // so units may be read as long as graph lives.
    const auto keeper = new PacketKeeper;
    graph.Chain({graph.AddSource(WideFromUtf8(source), CLSID_KavoMKVSplitter), graph.Add(CLSID_KavoVideoDecoderNew),
                 encoder, graph.Add(CComPtr<IBaseFilter>(keeper))});
    ASSERT_EQ(graph.RunToEnd(), S_OK);

    ASSERT_EQ(keeper->units.size(), 75u);
    // At 25 pictures a second one lasts 400000 units of 100 ns, so picture 50 starts at 20000000;
    // the tolerance is 1 ms.
    EXPECT_NEAR(static_cast<double>(keeper->units[50].Start()), 2e7, 1e4);
    const AVCodec* const codec = avcodec_find_decoder(AV_CODEC_ID_FLV1);
    const Media::CodecPtr decoder = Media::NewCodec(codec);
    const FramePtr picture = Media::NewFrame();
    ASSERT_GE(avcodec_open2(decoder.get(), codec, nullptr), 0);
    ASSERT_GE(avcodec_send_packet(decoder.get(), keeper->units[0].packet.get()), 0);
    // The null packet starts draining, so the decoder gives out its single picture without waiting
    // for more input.
    ASSERT_GE(avcodec_send_packet(decoder.get(), nullptr), 0);
    ASSERT_GE(avcodec_receive_frame(decoder.get(), picture.get()), 0);
    EXPECT_EQ(picture->width, 320);
    EXPECT_EQ(picture->height, 240);
}
} // namespace
