// Pictures: decoding in graphs, and the chain that all picture stages share.
#include "Components/Media/PictureChain.h"
#include "Support/MediaGraph.h"

#include <algorithm>
#include <mutex>

namespace
{
using namespace Media;

// Takes decoded pictures and keeps them.
class PictureKeeper : public CMediaSink
{
public:
    PictureKeeper() : CMediaSink(L"Keeper", nullptr, CLSID_NULL) {}
    std::vector<MediaUnit> units;
    CMediaType type;

protected:
    HRESULT CheckInput(int, const CMediaType& offered) override
    {
        return offered.subtype == MEDIASUBTYPE_YV12 && offered.VideoInfo2() ? S_OK : S_FALSE;
    }
    HRESULT OnStart() override
    {
        type = InputStream(0).type;
        return S_OK;
    }
    HRESULT Process(int, MediaUnit unit) override
    {
        units.push_back(std::move(unit));
        return S_OK;
    }
};

int GetLuma(const AVFrame& frame, int x, int y)
{
    return frame.data[0][y * frame.linesize[0] + x];
}

// Left half white, right half black.
constexpr char Halves[] = "-f lavfi -i \"color=white:size=32x48:rate=25:duration=2,pad=64:48:0:0:black,setsar=4/3\" ";

TEST(VideoDecoder, GivesUprightPicturesFromAnyFormat)
{
    const MediaFolder folder;
    const struct
    {
        const char *name, *options;
        CLSID splitter;
        int width, height;
        bool isTurned;
    } cases[] = {{"a.mp4", "-c:v libx264 -pix_fmt yuv420p", CLSID_KavoMP4Splitter, 64, 48, false},
                 {"b.mkv", "-c:v libx264 -pix_fmt yuv444p10le", CLSID_KavoMKVSplitter, 64, 48, false},
                 {"c.mpg", "-f vob -c:v mpeg2video", CLSID_KavoMPEG2Splitter, 64, 48, false},
                 {"d.avi", "-c:v mpeg4", CLSID_AviSplitter, 64, 48, false},
                 {"e.mov", "-i '%' -c copy -metadata:s:v rotate=90", CLSID_KavoMP4Splitter, 48, 64, true}};
    for (const auto& file : cases)
    {
        SCOPED_TRACE(file.name);
        std::string options = file.options;
        const size_t place = options.find('%');
        if (place != options.npos)
            folder.Make(file.name, options.replace(place, 1, folder.Path("a.mp4")));
        else
            folder.Make(file.name, Halves + options);
        MediaGraph graph;
        const CComPtr<IBaseFilter> source = graph.AddSource(folder.WidePath(file.name), file.splitter);
        ASSERT_TRUE(source);
        const CComPtr<IBaseFilter> decoder = graph.Add(CLSID_KavoVideoDecoderNew);
        const auto keeper = new PictureKeeper;
        const CComPtr<IBaseFilter> sink = graph.Add(CComPtr<IBaseFilter>(keeper));
        graph.Chain({source, decoder, sink});
        ASSERT_EQ(graph.RunToEnd(), S_OK);

        const VIDEOINFOHEADER2* info = keeper->type.VideoInfo2();
        ASSERT_TRUE(info);
        EXPECT_EQ(info->bmiHeader.biWidth, file.width);
        EXPECT_EQ(info->bmiHeader.biHeight, file.height);
        EXPECT_NEAR(static_cast<double>(info->dwPictAspectRatioX) / info->dwPictAspectRatioY,
                    file.isTurned ? 9.0 / 16 : 16.0 / 9, 0.01);
        EXPECT_EQ(info->AvgTimePerFrame, 400000);
        ASSERT_EQ(keeper->units.size(), 50u);
        for (size_t i = 0; i < keeper->units.size(); ++i)
            EXPECT_NEAR(static_cast<double>(keeper->units[i].Start()), i * 4e5, 1e4);
        const AVFrame& picture = *keeper->units[20].frame;
        EXPECT_EQ(picture.format, AV_PIX_FMT_YUV420P);
        EXPECT_EQ(picture.width, file.width);
        EXPECT_EQ(picture.height, file.height);
        // White is on the left, or below when the picture was turned.
        EXPECT_EQ(GetLuma(picture, 5, 5) > 200, !file.isTurned);
        EXPECT_EQ(GetLuma(picture, file.width - 5, file.height - 5) > 200, file.isTurned);
        EXPECT_EQ(GetLuma(picture, 5, file.height - 5), 235);
        EXPECT_EQ(GetLuma(picture, file.width - 5, 5), 16);
    }
}

FramePtr MakePicture(int width, int height, AVRational aspect, int luma)
{
    FramePtr frame = NewFrame();
    frame->format = AV_PIX_FMT_YUV420P;
    frame->width = width;
    frame->height = height;
    frame->sample_aspect_ratio = aspect;
    Check(av_frame_get_buffer(frame.get(), 0));
    const int values[] = {luma, 128, 128};
    for (int plane = 0; plane < 3; ++plane)
        memset(frame->data[plane], values[plane],
               static_cast<size_t>(frame->linesize[plane]) * static_cast<size_t>(plane ? height / 2 : height));
    return frame;
}

TEST(PictureChain, PlacesPicturesByTheirDisplayAspect)
{
    const struct
    {
        KaFramePlacement placement;
        int innerWidth, innerHeight; // of what isn't black
        double aspect;               // of the display
    } cases[] = {
        {KaPlacement_Letterbox, 320, 180, 4.0 / 3}, // 16:9 in 4:3
        {KaPlacement_Stretch, 320, 240, 4.0 / 3},
        {KaPlacement_PanAndScan, 320, 240, 4.0 / 3},
    };
    for (const auto& wanted : cases)
    {
        PictureSteps steps;
        steps.width = 320;
        steps.height = 240;
        steps.placement = wanted.placement;
        PictureChain chain(steps);
        // Anamorphic, then square pixels of another size: the result stays the same.
        for (const FramePtr& picture : {MakePicture(720, 576, {64, 45}, 200), MakePicture(640, 360, {1, 1}, 200)})
        {
            ASSERT_EQ(chain.Put(picture.get(), {1, 25}), S_OK);
            FramePtr out;
            ASSERT_EQ(chain.Take(&out), S_OK);
            ASSERT_EQ(out->width, 320);
            ASSERT_EQ(out->height, 240);
            EXPECT_NEAR(av_q2d(out->sample_aspect_ratio) * 320 / 240, wanted.aspect, 1e-6);
            int columns = 0, rows = 0;
            for (int x = 0; x < 320; ++x)
                columns += GetLuma(*out, x, 120) > 150;
            for (int y = 0; y < 240; ++y)
                rows += GetLuma(*out, 160, y) > 150;
            EXPECT_EQ(columns, wanted.innerWidth);
            EXPECT_EQ(rows, wanted.innerHeight);
        }
    }
}

TEST(PictureChain, TellsItsResultBeforehand)
{
    PictureFormat source, result;
    source.width = 720;
    source.height = 576;
    source.pixelAspect = {16, 15};
    source.frameRate = {50, 1};
    PictureSteps steps;
    ASSERT_EQ(PictureChain::GetResult(steps, source, &result), S_OK);
    EXPECT_EQ(result.width, 720);
    EXPECT_EQ(av_cmp_q(result.pixelAspect, {16, 15}), 0);

    steps.rotation = 90;
    steps.frameRate = {25, 1};
    steps.deinterlace = KaDeinterlace_MotionAdaptive;
    steps.luminance = 30;
    steps.denoise = 20;
    steps.crop = {0, 10, 576, 710};
    steps.mark = std::shared_ptr<AVFrame>(MakePicture(16, 16, {1, 1}, 50));
    steps.markPlace = {10, 10, 40, 40};
    ASSERT_EQ(PictureChain::GetResult(steps, source, &result), S_OK);
    EXPECT_EQ(result.width, 576);
    EXPECT_EQ(result.height, 700);
    EXPECT_EQ(av_cmp_q(result.pixelAspect, {15, 16}), 0);
    EXPECT_EQ(av_cmp_q(result.frameRate, {25, 1}), 0);

    steps.crop = {800, 0, 900, 100};
    EXPECT_EQ(PictureChain::GetResult(steps, source, &result), E_INVALIDARG);
}
} // namespace
