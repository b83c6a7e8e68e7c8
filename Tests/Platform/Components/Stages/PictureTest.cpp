// Pictures: decoding in graphs, and the chain that all picture stages share.
#include "Media/PictureAnalysis.h"
#include "Media/PictureChain.h"
#include "Support/DisplayMatrix.h"
#include "Support/MediaGraph.h"

#include <algorithm>
#include <functional>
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
    // Takes YV12 alone, and only with a VIDEOINFOHEADER2, so the stage before has to convert
    // whatever it holds, and the tests can read type->VideoInfo2(). S_FALSE refuses a type without
    // being an error.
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

// Reads one 8-bit sample of plane 0. Lines lie linesize bytes apart, which may be more than the
// width because of padding. x and y have to lie inside the picture, for nothing checks them.
int GetLuma(const AVFrame& frame, int x, int y)
{
    return frame.data[0][y * frame.linesize[0] + x];
}

// Left half white, right half black.
constexpr char Halves[] = "-f lavfi -i \"color=white:size=32x48:rate=25:duration=2,pad=64:48:0:0:black,setsar=4/3\" ";

// Each file holds the picture of Halves: 64x48 with pixels of 4:3, which shows as 64 * 4/3 : 48 =
// 16:9. Container, codec, chroma format and bit depth differ, yet the decoder must give the same
// kind of pictures.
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
                 {"e.mov", "-c:v libx264 -pix_fmt yuv420p", CLSID_KavoMP4Splitter, 48, 64, true}};
    for (const auto& file : cases)
    {
        SCOPED_TRACE(file.name);
        const std::string path = folder.Make(file.name, Halves + std::string(file.options));
        if (file.isTurned)
            SetDisplayMatrix(path, TurnedLeft);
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
        // A turn inverts the pixel aspect too: 48 wide with pixels of 3:4 gives 36 : 64 = 9:16.
        EXPECT_NEAR(static_cast<double>(info->dwPictAspectRatioX) / info->dwPictAspectRatioY,
                    file.isTurned ? 9.0 / 16 : 16.0 / 9, 0.01);
        EXPECT_EQ(info->AvgTimePerFrame, 400000);
        ASSERT_EQ(keeper->units.size(), 50u);
        // Picture 3 is due at 1,200,000. The tolerance of 1e4 is one millisecond, the step to
        // which Matroska usually rounds, and far less than the 400,000 between pictures, so a
        // wrong order is noticed.
        for (size_t i = 0; i < keeper->units.size(); ++i)
            EXPECT_NEAR(static_cast<double>(keeper->units[i].Start()), i * 4e5, 1e4);
        const AVFrame& picture = *keeper->units[20].frame;
        EXPECT_EQ(picture.format, AV_PIX_FMT_YUV420P);
        EXPECT_EQ(picture.width, file.width);
        EXPECT_EQ(picture.height, file.height);
        // White is on the left, or below when the picture was turned.
        EXPECT_EQ(GetLuma(picture, 5, 5) > 200, !file.isTurned);
        EXPECT_EQ(GetLuma(picture, file.width - 5, file.height - 5) > 200, file.isTurned);
        // This corner is white and the next one black in both cases, as the lower left belongs to
        // the left half as well as to the lower half. 235 and 16 are white and black in video
        // range, so a wrong range fails too.
        EXPECT_EQ(GetLuma(picture, 5, file.height - 5), 235);
        EXPECT_EQ(GetLuma(picture, file.width - 5, 5), 16);
    }
}

// Makes a picture of one flat luma with neutral colours of 128. The height has to be even, as
// height / 2 rounds down and would leave the last colour line of an odd one unfilled.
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

// Both source pictures show as 16:9: 720 * 64/45 = 1024 to 576, and 640 to 360. In 320x240 with
// square pixels, letterboxing leaves 320 / (16/9) = 180 lines with 30 black ones above and below,
// while the other two placements fill the frame.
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
        // One chain takes both pictures, so it has to adapt when size and pixel aspect change
        // between two calls of Put.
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
            // 150 lies between the black of the bars, 16, and the picture's 200. Row 120 and
            // column 160 run through the middle, so they cross the picture whichever way the bars
            // lie.
            for (int x = 0; x < 320; ++x)
                columns += GetLuma(*out, x, 120) > 150;
            for (int y = 0; y < 240; ++y)
                rows += GetLuma(*out, 160, y) > 150;
            EXPECT_EQ(columns, wanted.innerWidth);
            EXPECT_EQ(rows, wanted.innerHeight);
        }
    }
}

TEST(PictureChain, HasBarsAtAnySize)
{
    // The source's 5:4 fits none of these sizes. In 400x225 the picture is 281 wide, with bars at
    // the sides; in 225x400 it is 180 high, with bars above and below. The corner is black either
    // way. Odd sizes matter because colours have half the lines and columns.
    for (const auto& [width, height] : {std::pair{400, 225}, {402, 225}, {225, 400}, {321, 241}})
    {
        SCOPED_TRACE(width);
        PictureSteps steps;
        steps.width = width;
        steps.height = height;
        PictureChain chain(steps);
        FramePtr out;
        ASSERT_EQ(chain.Put(MakePicture(720, 576, {1, 1}, 200).get(), {1, 25}), S_OK);
        ASSERT_EQ(chain.Take(&out), S_OK);
        EXPECT_EQ(std::pair(out->width, out->height), std::pair(width, height));
        EXPECT_GT(GetLuma(*out, width / 2, height / 2), 190);
        EXPECT_LT(GetLuma(*out, 0, 0), 20);
    }
}

// A field of 486 lines has 243, and so 122 of colours: the library writes one line more than the picture has.
TEST(PictureChain, HasRoomForTheColoursOfOddFields)
{
    for (const int height : {478, 486})
    {
        const FramePtr picture = MakePicture(720, 480, {1, 1}, 200);
        SetFields(*picture, true, true);
        PictureSteps steps;
        steps.width = 720;
        steps.height = height;
        PictureChain chain(steps);
        FramePtr out;
        ASSERT_EQ(chain.Put(picture.get(), {1, 25}), S_OK);
        ASSERT_EQ(chain.Take(&out), S_OK);
        ASSERT_EQ(out->height, height);
        EXPECT_GT(GetLuma(*out, 360, height - 1), 190);
        const AVBufferRef* const colours = av_frame_get_plane_buffer(out.get(), 1);
        // Measures from the start of the plane to the end of its buffer. For 486 lines that has to
        // be 488 / 2 = 244 colour lines, two fields of 122, though the picture has only 243; for
        // 478 it is 240 against 239.
        EXPECT_GE(colours->data + colours->size - out->data[1], ptrdiff_t{out->linesize[1]} * (height + 2) / 2);
    }
}

// Films on American discs are slower than they say, for the player is to repeat fields.
TEST(PictureChain, LeavesPicturesOutOnlyWhereTheyComeFaster)
{
    // Times count fields of 1001/60000 s. At 2 fields a picture, 150 pictures last 5.005 s, which
    // makes 125 at 25 a second, so 25 are left out. At 2.5 fields they last 6.256 s, which makes
    // 156, so all are shown and about 6 results are repeats.
    constexpr int pictures = 150;
    for (const auto& [fields, shown, results] : {std::tuple(2.0, 125, 125), {2.5, pictures, 156}})
    {
        PictureSteps steps;
        steps.frameRate = {25, 1};
        // The second argument is the rate that the source claims, 29.97 in both cases. Only the
        // times tell that the second one is slower, so the chain has to go by them.
        PictureChain chain(steps, {30000, 1001});
        std::vector<int> numbers;
        const auto take = [&] {
            for (FramePtr out; chain.Take(&out) == S_OK;)
                numbers.push_back(GetLuma(*out, 0, 0));
        };
        for (int number = 0; number < pictures; ++number)
        {
            // The luma is the picture's number, so each result tells which source picture it came
            // from. Numbers have to fit a byte.
            const FramePtr picture = MakePicture(16, 16, {1, 1}, number);
            picture->pts = static_cast<int64_t>(number * fields);
            ASSERT_EQ(chain.Put(picture.get(), {1001, 60000}), S_OK);
            take();
        }
        ASSERT_EQ(chain.Put(nullptr, {1001, 60000}), S_OK);
        take();
        EXPECT_NEAR(static_cast<double>(numbers.size()), results, 1);
        EXPECT_TRUE(std::ranges::is_sorted(numbers));
        // unique only joins equal neighbours, which is enough as the numbers are sorted, and it
        // reorders the vector, so the size is checked before. The bool serves as tolerance: 1
        // where pictures are left out, 0 where all 150 must appear.
        EXPECT_NEAR(static_cast<double>(std::ranges::distance(numbers.begin(), std::ranges::unique(numbers).begin())),
                    shown, fields == 2);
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

    // The turn makes 720x576 into 576x720 and 16:15 into 15:16. The crop counts in the turned
    // picture, as its bottom of 710 would lie outside the source's 576 lines, and leaves 710 - 10
    // = 700 lines. Mark, luminance and denoising leave the format as it is.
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

    // Its left edge of 800 is past the turned picture's width of 576, so nothing would be left.
    steps.crop = {800, 0, 900, 100};
    EXPECT_EQ(PictureChain::GetResult(steps, source, &result), E_INVALIDARG);
}

template <class Interface> CComPtr<Interface> Ask(IBaseFilter* filter)
{
    CComQIPtr<Interface> found(filter);
    EXPECT_TRUE(found);
    return found;
}

// Each filter changes the type that it offers and the pictures that it gives, set before or after its input is there.
TEST(PictureStages, DoWhatTheyAreSetTo)
{
    const MediaFolder folder;
    const std::string source = folder.Make("halves.mkv", std::string(Halves) + "-c:v ffv1");
    const std::string mark = folder.Make("mark.png", "-f lavfi -i color=gray:s=8x8 -frames:v 1");
    const std::string text = folder.Path("text.srt");
    // The unnamed stream is closed at the end of this statement, so the text is written out before
    // a filter opens it.
    std::ofstream(text) << "1\n00:00:00,000 --> 00:00:01,000\n\u2588\u2588\u2588\u2588\n"; // full blocks
    CComPtr<IStream> markStream;
    ASSERT_EQ(SHCreateStreamOnFileW(WideFromUtf8(mark).c_str(), STGM_READ, &markStream), S_OK);

    const struct
    {
        CLSID clsid;
        std::function<HRESULT(IBaseFilter*)> set;
        int width, height;
        double aspect;
        int count; // pictures of 2 seconds
        int x, y, luma;
    } cases[] = {
        {KavoDigital::CLSID_KavoDigital_MediaTypeAdjustment,
         [](IBaseFilter* filter) { return Ask<IKDCrop>(filter)->SetCropRectangle(nullptr, 4, 3); }, 64, 48, 4.0 / 3, 50,
         10, 10, 235},
        {KavoDigital::CLSID_KavoDigital_MediaTypeAdjustment,
         [](IBaseFilter* filter) {
             // The upper part of the right half: 64 - 32 = 32 by 24, all black, so 16 at (10, 10),
             // where the whole picture is white. The case above passes null, which keeps the whole
             // picture and sets only the aspect.
             const RECT right{32, 0, 64, 24};
             return Ask<IKDCrop>(filter)->SetCropRectangle(&right, 16, 9);
         },
         32, 24, 16.0 / 9, 50, 10, 10, 16},
        {CLSID_KaColorspace,
         [](IBaseFilter* filter) { return Ask<IKaColorspace>(filter)->AddColorspace(KaColorspaceType_YV12); }, 64, 48,
         16.0 / 9, 50, 10, 10, 235},
        {CLSID_KaDeinterlace,
         [](IBaseFilter* filter) { return Ask<IKaDeinterlace>(filter)->SetMethod(KaDeinterlace_Blend); }, 64, 48,
         16.0 / 9, 50, 10, 10, 235},
        {CLSID_KaFramerate,
         [](IBaseFilter* filter) { return Ask<IKaFramerateConversion>(filter)->SetFrameDuration(1'000'000); }, 64, 48,
         16.0 / 9, 20, 10, 10, 235},
        {CLSID_KaResize,
         [](IBaseFilter* filter) {
             return Ask<IKaResize>(filter)->SetTarget(64, 64, 0, 0, KaResize_Bilinear, KaPlacement_Letterbox);
         },
         64, 64, 1, 50, 10, 5, 16},
        {CLSID_KaVideoProc,
         [](IBaseFilter* filter) {
             KaVideoProcConfig config{};
             config.placement = 1;
             config.width = 32;
             config.height = 32;
             config.pixelAspectX = config.pixelAspectY = 1;
             config.frameRateMethod = 1;
             config.timeBase = 10'000'000;
             config.frameDuration = 200'000;
             return Ask<IKaVideoProc>(filter)->SetConfig(&config);
         },
         32, 32, 1, 100, 5, 2, 235},
        {CLSID_WatermarkFilter,
         [&](IBaseFilter* filter) {
             // (10, 10) lies on the mark, and full-range grey 128 becomes 16 + 128 * 219 / 255 =
             // 126 there instead of the white 235.
             KDWatermarkSettings settings{sizeof(settings), 2, markStream, {}, 4, 4, 20, 20, 1};
             return Ask<IKDWatermark>(filter)->PutSettings(&settings);
         },
         64, 48, 16.0 / 9, 50, 10, 10, 126},
        {CLSID_KaSubtitle,
         [&](IBaseFilter* filter) {
             const auto subtitles = Ask<IKaSubtitleFilter>(filter);
             EXPECT_TRUE(FAILED(subtitles->AddFile(nullptr, 0, 0, 0)));
             EXPECT_TRUE(FAILED(subtitles->SetFontName(nullptr)));
             // Far larger than the 48 lines of the picture, so that the blocks cover (40, 36),
             // which is black without subtitles.
             EXPECT_EQ(subtitles->SetFontSize(240), S_OK);
             return subtitles->AddFile(CComBSTR(WideFromUtf8(text)), 0, 0, 0);
         },
         64, 48, 16.0 / 9, 50, 40, 36, 235},
        {KavoDigital::CLSID_KavoDigital_DMOWrapper,
         [](IBaseFilter* filter) {
             // Takes the class factory from the library itself, so the object needs no
             // registration. The library stays loaded, as the filter goes on running the object's
             // code after this function returns.
             const HMODULE library = LoadLibraryW(L"KDColorDMO.dll");
             const auto get =
                 reinterpret_cast<HRESULT (*)(REFCLSID, REFIID, void**)>(GetProcAddress(library, "DllGetClassObject"));
             CComPtr<IClassFactory> factory;
             CComPtr<IMediaObject> object;
             EXPECT_EQ(get(CLSID_KDColorDMO, IID_PPV_ARGS(&factory)), S_OK);
             EXPECT_EQ(factory->CreateInstance(nullptr, IID_PPV_ARGS(&object)), S_OK);
             // The object has to be in the wrapper first, since the next line asks the wrapper for
             // the object's own interface.
             EXPECT_EQ(Ask<IKDDMOWrapper>(filter)->SetMediaObject(object), S_OK);
             return Ask<IKDColorDMO>(filter)->SetLuminance(-256);
         },
         64, 48, 16.0 / 9, 50, 10, 10, 107},
    };
    for (const auto& stage : cases)
    {
        for (const bool isSetFirst : {true, false})
        {
            MediaGraph graph;
            const CComPtr<IBaseFilter> splitter = graph.AddSource(WideFromUtf8(source), CLSID_KavoMKVSplitter);
            const CComPtr<IBaseFilter> decoder = graph.Add(CLSID_KavoVideoDecoderNew), filter = graph.Add(stage.clsid);
            SCOPED_TRACE(testing::Message() << "case " << &stage - cases << (isSetFirst ? ", set first" : ""));
            // Set first, the stage has no input yet. Otherwise its input is connected but its
            // output isn't, so it has to work out anew the type that it offers to the keeper.
            if (isSetFirst)
            {
                ASSERT_EQ(stage.set(filter), S_OK);
            }
            graph.Chain({splitter, decoder, filter});
            if (!isSetFirst)
            {
                ASSERT_EQ(stage.set(filter), S_OK);
            }
            const auto keeper = new PictureKeeper;
            const CComPtr<IBaseFilter> sink = graph.Add(CComPtr<IBaseFilter>(keeper));
            graph.Chain({filter, sink});
            ASSERT_EQ(graph.RunToEnd(), S_OK);
            const VIDEOINFOHEADER2* info = keeper->type.VideoInfo2();
            EXPECT_EQ(info->bmiHeader.biWidth, stage.width);
            EXPECT_EQ(info->bmiHeader.biHeight, stage.height);
            EXPECT_NEAR(static_cast<double>(info->dwPictAspectRatioX) / info->dwPictAspectRatioY, stage.aspect, 0.01);
            ASSERT_EQ(keeper->units.size(), static_cast<size_t>(stage.count));
            EXPECT_EQ(info->AvgTimePerFrame, 20'000'000 / stage.count);
            const AVFrame& picture = *keeper->units[5].frame;
            EXPECT_NEAR(GetLuma(picture, stage.x, stage.y), stage.luma, 4);
            EXPECT_NEAR(av_q2d(picture.sample_aspect_ratio) * picture.width / picture.height, stage.aspect, 0.01);
        }
    }
}

TEST(PictureStages, RefuseAnEmptyCrop)
{
    MediaGraph graph;
    const CComPtr<IBaseFilter> filter = graph.Add(KavoDigital::CLSID_KavoDigital_MediaTypeAdjustment);
    // No width, right before left, bottom above top, and a start outside the picture. No input is
    // connected, so the rectangle is refused by itself.
    for (const RECT& rectangle : {RECT{10, 0, 10, 20}, RECT{20, 0, 10, 20}, RECT{0, 30, 10, 20}, RECT{-1, 0, 10, 20}})
        EXPECT_EQ(Ask<IKDCrop>(filter)->SetCropRectangle(&rectangle, 4, 3), E_INVALIDARG);
}

// Interlacing joins two pictures into one, so 50 a second become 25; telecine spreads 23.976 film
// pictures over 29.97. Both happen before 20 black lines are added above and below: 200 + 40 =
// 240.
TEST(VideoAnalyzer, FindsFieldsAndBlackBars)
{
    const MediaFolder folder;
    const struct
    {
        const char *name, *options;
        bool isTelecined, isInterlaced, isTopFirst;
    } cases[] = {
        {"progressive.mkv", "-r 25 -vf pad=320:240:0:20", false, false, false},
        {"top.mkv", "-r 50 -vf interlace=scan=tff:lowpass=off,pad=320:240:0:20", false, true, true},
        {"bottom.mkv", "-r 50 -vf interlace=scan=bff:lowpass=off,pad=320:240:0:20", false, true, false},
        {"telecined.mkv", "-r 24000/1001 -vf telecine,pad=320:240:0:20", true, false, true},
    };
    for (const auto& source : cases)
    {
        SCOPED_TRACE(source.name);
        const std::string rate = std::string(source.options).substr(0, std::string(source.options).find(" -vf"));
        const std::string filters = std::string(source.options).substr(rate.size());
        folder.Make(source.name,
                    "-f lavfi -i testsrc2=s=320x200:r=" + rate.substr(3) + ":d=5 " + filters + " -c:v ffv1 -t 5");
        MediaGraph graph;
        const CComPtr<IBaseFilter> analyzer = graph.Add(CLSID_VideoAnalyzer);
        graph.Chain({graph.AddSource(folder.WidePath(source.name), CLSID_KavoMKVSplitter),
                     graph.Add(CLSID_KavoVideoDecoderNew), analyzer, graph.Add(CLSID_NullRenderer)});
        const CComQIPtr<IMediaEvent> events(graph.Get());
        const CComQIPtr<IMediaControl> control(graph.Get());
        ASSERT_GE(control->Run(), 0);
        LONG code = 0;
        LONG_PTR first = 0, second = 0;
        ASSERT_EQ(events->GetEvent(&code, &first, &second, Patience), S_OK);
        EXPECT_EQ(code, EC_ANALYSIS_COMPLETE);
        ASSERT_EQ(control->Stop(), S_OK);
        VideoAnalysisResults results{};
        // cbSize is still 0 here: the caller has to state the size of the structure before it is
        // filled.
        EXPECT_EQ(Ask<IKMVideoAnalysisResults>(analyzer)->GetResults(&results), E_INVALIDARG);
        results.cbSize = sizeof(results);
        ASSERT_EQ(Ask<IKMVideoAnalysisResults>(analyzer)->GetResults(&results), S_OK);
        EXPECT_EQ(results.Telecined != 0, source.isTelecined);
        EXPECT_EQ(results.Interlaced != 0, source.isInterlaced);
        EXPECT_EQ(results.TopFieldFirst != 0, source.isTopFirst);
        EXPECT_EQ(results.Width, 320);
        EXPECT_EQ(results.Height, 240);
        // Bars are counted in lines from their own edge, so the lower one is 20 and not 220.
        EXPECT_EQ(results.CropTop, 20);
        EXPECT_EQ(results.CropBottom, 20);
        EXPECT_EQ(results.CropLeft, 0);
        EXPECT_EQ(results.CropRight, 0);
    }
}

// Discs hold films as they were shot, and let the player repeat the fields.
TEST(PictureAnalysis, TakesPulldownFlagsForTelecineAndTimesForARate)
{
    for (const bool isPulledDown : {false, true})
    {
        Media::PictureAnalysis analysis;
        const FramePtr picture = Media::NewFrame();
        picture->format = AV_PIX_FMT_GRAY8;
        picture->width = picture->height = 32;
        ASSERT_GE(av_frame_get_buffer(picture.get(), 0), 0);
        // Flat and unchanging, so the content can't hint at telecine and only the flags can.
        std::memset(picture->data[0], 128, picture->linesize[0] * picture->height);
        for (picture->pts = 0; picture->pts < 20; ++picture->pts)
        {
            // Odd pictures repeat a field: 2 and 3 fields by turns, as in 2:3 pulldown.
            picture->repeat_pict = isPulledDown && picture->pts % 2;
            ASSERT_EQ(analysis.Put(picture.get(), {1, 20}), S_OK);
        }
        ASSERT_EQ(analysis.Put(nullptr, {1, 20}), S_OK);
        EXPECT_EQ(analysis.Count(), 20);
        EXPECT_EQ(analysis.GetResults().Telecined != 0, isPulledDown);
        EXPECT_EQ(analysis.GetResults().AvgTimePerFrame, 500000);
    }
}
} // namespace
