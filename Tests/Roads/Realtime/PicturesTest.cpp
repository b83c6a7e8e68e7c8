// Still pictures through the registry, judged by their decoded pixels.
#include "ClientSource.h"
#include "RealtimeClient.h"
#include "Support/TempFolder.h"

#include <array>
#include <latch>
#include <thread>
#include <tuple>
#include <vector>

namespace
{
// Runs still pictures through the realtime registry, with command-line tools making the sources
// and checking the results. A test writes its sources into a temporary folder, starts a session
// through m_client and mostly lets Look save the stream as the file "out" and reduce it to a size
// and four corner colours. "out" stays behind, so several tests examine it afterwards, and the
// next save overwrites it. Sources come by path or through m_creator, whose fields the tests set
// and read to steer the stream and count its openings.
constexpr const wchar_t *Bmp = KMT_PROFILENAME_BMP_REALTIME, *Png = KMT_PROFILENAME_PNG_REALTIME,
                        *Jpeg = KMT_PROFILENAME_JPEG_REALTIME;

class Pictures : public testing::Test
{
protected:
    // 64 x 48: red and green above, blue and white below.
    void SetUp() override
    {
        // Red is lit where the right-half and lower-half tests agree, green on the right, blue
        // below: X=40, Y=10 gives 0,255,0. Every channel is 0 or 255, which the smoothing test
        // relies on.
        Shell("ffmpeg -v error -f lavfi -i color=red:64x48,format=rgb24 -vf "
              "\"geq=r='255*eq(gte(X,32),gte(Y,24))':g='255*gte(X,32)':b='255*gte(Y,24)'\" -frames:v 1 -pix_fmt rgb24 "
              "a.png");
    }
    std::string Path(const std::string& name) const { return m_folder.Path(name); }
    std::string Shell(const std::string& command) const { return RunTool("cd '" + Path("") + "' && " + command); }
    std::string Pixels(const std::string& name) const
    {
        return Shell("ffmpeg -v error -i " + name + " -f rawvideo -pix_fmt rgb24 -");
    }
    static RealtimeProfile Profile(const wchar_t* name, LONG width = 0, LONG height = 0, bool keepsAspect = true,
                                   double quality = 0.9)
    {
        const RealtimeProfile profile = NewRealtimeProfile(name);
        profile->SetTvFormat(CComBSTR(L""));
        profile->SetResolutionX(width);
        profile->SetResolutionY(height);
        profile->SetKeepAspectRatio(keepsAspect ? VARIANT_TRUE : VARIANT_FALSE);
        profile->SetQuality(quality);
        return profile;
    }
    // settings: those of Profile.
    Viewer Start(const std::string& source, const wchar_t* name, auto... settings)
    {
        return m_client.Start(m_client.Describe(Path(source)), Profile(name, settings...));
    }
    // The file as a stream of m_creator, without a name; null when it is refused.
    CComPtr<IKMRTTObjectInfo> DescribeStream(const std::string& name)
    {
        m_creator->path = Path(name);
        CComPtr<IKMRTTObjectInfo> source;
        m_client->CreateObjectInfo(nullptr, m_creator, nullptr, nullptr, 0, &source);
        return source;
    }
    CComPtr<IKMRTTTranscoderSessionStarterRealtime> NewStarter(const std::string& name)
    {
        CComPtr<IKMRTTTranscoderSessionStarterRealtime> starter;
        EXPECT_EQ(m_client->CreateTranscoderSessionStarterRealtime(DescribeStream(name), Profile(Png), &starter), S_OK);
        return starter;
    }
    // Size and corners, as "64,48 RGBW".
    std::string Look(Viewer viewer)
    {
        if (FAILED(viewer.result))
            return "failed";
        const std::string size = AskAbout(viewer.Save(Path("out")), "stream=width,height"), pixels = Pixels("out");
        EXPECT_EQ(viewer.Estimate(), static_cast<LONGLONG>(std::filesystem::file_size(Path("out"))));
        // stoul stops at the comma, so "64,48" gives 64 and a row of 192 bytes. The corners then
        // begin at 0, 189, 9024 and 9213. In a picture one pixel wide both ends of a row are the
        // same pixel.
        const size_t line = std::stoul(size) * 3;
        std::string corners;
        for (const size_t at : {size_t{0}, line - 3, pixels.size() - line, pixels.size() - 3})
        {
            const auto isLit = [&](size_t colour) { return static_cast<BYTE>(pixels.at(at + colour)) > 127; };
            // Red counts 1, green 2 and blue 4, so pure green picks index 2, G, and white index 7,
            // W. The threshold of 127 absorbs the small errors of JPEG and scaling.
            corners += "KRGYBMCW"[isLit(0) + 2 * isLit(1) + 4 * isLit(2)];
        }
        return size + " " + corners;
    }

    TempFolder m_folder;
    RealtimeClient m_client;
    const CComPtr<CComObject<ClientSource>> m_creator = Make<ClientSource>();
};

TEST_F(Pictures, EveryFormatBecomesEveryOther)
{
    Shell("ffmpeg -v error -i a.png a.bmp a.tif a.gif a.ppm -pix_fmt pal8 palette.png -pix_fmt rgb48be deep.png && "
          "cjpeg a.ppm >a.jpg && cjpeg -progressive a.ppm >progressive.jpg");
    Shell("cjpeg -grayscale a.ppm >grey.jpg");
    for (const std::string source :
         {"a.bmp", "a.tif", "a.gif", "palette.png", "deep.png", "a.jpg", "progressive.jpg", "grey.jpg"})
    {
        // In grey, red becomes about 76 and blue 29, both below Look's threshold, while green
        // becomes about 150 and counts as white.
        const std::string corners = source == "grey.jpg" ? "KWKW" : "RGBW";
        EXPECT_EQ(Look(m_client.Start(DescribeStream(source), Profile(Png, 32, 32))), "32,24 " + corners) << source;
    }
    EXPECT_EQ(Shell("pngcheck -q out 2>/dev/null && echo sound"), "sound\n");
    EXPECT_EQ(AskAbout(Path("out"), "stream=sample_aspect_ratio"), "1:1");
    EXPECT_EQ(Look(Start("a.png", Jpeg)), "64,48 RGBW");
    EXPECT_EQ(Shell("djpeg -outfile b.ppm out"), "");
}

TEST_F(Pictures, AtItsOwnSizeNoPixelChanges)
{
    // Noise makes neighbouring pixels differ, so a shifted row cannot hide. A width of 67 gives
    // rows of 201 bytes, which a BMP has to pad to 204.
    Shell("ffmpeg -v error -f lavfi -i testsrc=67x45,format=gbrp,noise=alls=80 -frames:v 1 -pix_fmt rgb24 fine.png && "
          "ffmpeg -v error -i fine.png -pix_fmt rgba opaque.png -pix_fmt gray grey.png -pix_fmt pal8 palette.png");
    for (const auto& [source, name] :
         {std::pair{"fine.png", Bmp}, {"fine.png", Png}, {"opaque.png", Png}, {"grey.png", Png}, {"palette.png", Png}})
    {
        Viewer viewer = Start(source, name);
        ASSERT_EQ(viewer.result, S_OK) << source;
        viewer.Save(Path("out"));
        EXPECT_TRUE(Pixels("out") == Pixels(source)) << source;
    }
}

// What is compared with has its colours as they look on black.
TEST_F(Pictures, EveryKindOfTiffLooksAsItsOwnLibraryShowsIt)
{
    // 61 x 47 is no multiple of the tile sizes below: with 16 x 16 tiles the last column holds 13
    // pixels and the last row 15, so partly filled tiles are covered.
    const std::string make = "ffmpeg -nostdin -v error -f lavfi -i testsrc=s=61x47 -frames:v 1 ";
    Shell(make + "-pix_fmt rgb24 rgb.tif && " + make + "-pix_fmt rgb48le deep.tif && " + make +
          "-pix_fmt gray16le grey.tif && " + make + "-pix_fmt monob mono.tif && " + make +
          "-pix_fmt pal8 palette.tif && " + make +
          "-vf \"format=rgba,geq=r='r(X,Y)':g='g(X,Y)':b='b(X,Y)':a='4*X'\" -pix_fmt rgba alpha.tif");
    // The target x.tif is appended to each command below. The four-ink entry changes alpha.tif
    // itself, so it has to come after the one that copies alpha.tif with its transparency.
    for (const std::string command : {
             "tiffcp -c none rgb.tif", "tiffcp -c jpeg -r 16 rgb.tif", "tiffcp -c jpeg -t -w 32 -l 16 rgb.tif",
             "tiffcp -c lzw:2 -t -w 16 -l 16 rgb.tif", "tiffcp -c none -t -w 16 -l 16 rgb.tif",
             "tiffcp -c zip -p separate rgb.tif", "tiffcp -8 rgb.tif", "tiffcp -B -c none deep.tif",
             "tiffcp -L -c lzw deep.tif", "tiffcp -B grey.tif", "tiffcp -c g4 -f lsb2msb mono.tif",
             "tiffcp -c g3 -f msb2lsb mono.tif", "tiffcp palette.tif", "tiffcp alpha.tif",
             "tiffset -u 338 alpha.tif && tiffset -s 262 5 alpha.tif && tiffcp alpha.tif", // four inks
         })
    {
        SCOPED_TRACE(command);
        // Removing x.tif and out first keeps a failed command from leaving the last round's files
        // to be compared.
        Shell("rm -f x.tif out; " + command + " x.tif 2>/dev/null && tiff2rgba -c none x.tif shown.tif 2>/dev/null");
        Viewer viewer = m_client.Start(DescribeStream("x.tif"), Profile(Png));
        ASSERT_EQ(viewer.result, S_OK);
        viewer.Save(Path("out"));
        const std::string pixels = Pixels("out"), shown = Pixels("shown.tif");
        ASSERT_EQ(pixels.size(), 3u * 61 * 47);
        ASSERT_EQ(shown.size(), pixels.size());
        int largest = 0;
        // The casts matter where char is signed: 0xFF would otherwise count as -1 and seem close
        // to 0.
        for (size_t i = 0; i < pixels.size(); ++i)
            largest = std::max(largest, std::abs(static_cast<BYTE>(pixels[i]) - static_cast<BYTE>(shown[i])));
        EXPECT_LE(largest, 2);
    }
}

TEST_F(Pictures, ASavedSelectionOfATiffHidesNothing)
{
    // The fourth channel is 0 everywhere, but tag 338 (ExtraSamples) declares it unspecified data,
    // not transparency. Blending with it would give KKKK, as it does for clear.png.
    Shell("ffmpeg -v error -i a.png -vf format=rgba,colorchannelmixer=aa=0 -pix_fmt rgba a.tif && "
          "tiffset -s 338 1 0 a.tif");
    EXPECT_EQ(Look(Start("a.tif", Png)), "64,48 RGBW");
}

TEST_F(Pictures, APreviewBehindTheEndOfAJpegChangesNothing)
{
    Shell("ffmpeg -v error -i a.png a.jpg && ffmpeg -v error -f lavfi -i color=black:16x12 -frames:v 1 preview.jpg && "
          "cat a.jpg preview.jpg >both.jpg");
    EXPECT_EQ(Look(Start("both.jpg", Png)), "64,48 RGBW");
}

TEST_F(Pictures, AnAnimatedPngGivesItsFirstPicture)
{
    Shell("ffmpeg -nostdin -v error -i a.png -f lavfi -i color=black:64x48 -filter_complex "
          "\"[0]format=rgb24[a];[1]format=rgb24,trim=end_frame=3[b];[a][b]concat\" -f apng animated.png");
    EXPECT_EQ(Look(Start("animated.png", Png)), "64,48 RGBW");
}

TEST_F(Pictures, ComeOutUpright)
{
    // Indexed by the Orientation value. Only 1 to 8 are defined, so 0 and 9 must leave the picture
    // as it is. Value 6 is a quarter turn clockwise: the left column, R over B, becomes the top
    // row BR, and the right column, G over W, the bottom row WG.
    const char* const upright[] = {"64,48 RGBW", "64,48 RGBW", "64,48 GRWB", "64,48 WBGR", "64,48 BWRG",
                                   "48,64 RBGW", "48,64 BRWG", "48,64 WGBR", "48,64 GWRB", "64,48 RGBW"};
    Shell("ffmpeg -v error -i a.png a.jpg a.tif");
    for (const std::string kind : {".jpg", ".png", ".tif"})
    {
        for (int value = kind == ".tif" ? 4 : 0; value < 10; ++value)
        {
            const std::string name = std::to_string(value) + kind;
            Shell("exiftool -n -Orientation=" + std::to_string(value) +
                  (value % 2 ? " -ExifByteOrder=II" : " -ExifByteOrder=MM") + " -o " + name + " a" + kind);
            EXPECT_EQ(Look(Start(name, Png)), upright[value]) << name;
        }
    }
}

TEST_F(Pictures, OnlyAShortTagTurnsAndNoTagIsPassedOn)
{
    Shell("ffmpeg -v error -i a.png a.jpg");
    const std::string plain = Shell("cat a.jpg");
    constexpr char Short = 3, Long = 4;
    // The 6 is stored in the same bytes for both types, so the type alone decides whether the
    // picture turns.
    for (const auto& [type, name, look] :
         {std::tuple{Short, Jpeg, "48,64 BRWG"}, {Short, Png, "48,64 BRWG"}, {Long, Jpeg, "64,48 RGBW"}})
    {
        using namespace std::string_literals;
        // The length 0x22 (34) covers itself, the Exif mark and a little-endian directory with one
        // entry, tag 0x0112. The literal is split before Exif because E is a hex digit and would
        // be drawn into \x22; the s suffix keeps the embedded zeros.
        const std::string exif = "\xFF\xE1\0\x22"
                                 "Exif\0\0II*\0\x08\0\0\0\1\0\x12\1"s +
                                 type + "\0\1\0\0\0\6\0\0\0\0\0\0\0"s;
        std::ofstream(Path("tagged.jpg"), std::ios::binary) << plain.substr(0, 2) << exif << plain.substr(2);
        EXPECT_EQ(Look(Start("tagged.jpg", name)), look);
        EXPECT_EQ(Shell("exiftool -n -s3 -q -Orientation tagged.jpg out"), "6\n"); // the source's alone
    }
}

TEST_F(Pictures, ATvFormatStandsInForTheSizeOfTheSource)
{
    // With 360 x 360 and the aspect kept, the height follows the TV format, not the 4:3 source:
    // 360 * 576 / 720 = 288 and 360 * 480 / 720 = 240. The black corners show that the picture
    // does not fill that frame.
    for (const auto& [format, side, keepsAspect, look] : {std::tuple{L"PAL", 0, false, "720,576 RGBW"},
                                                          {L"NTSC", 0, false, "720,480 RGBW"},
                                                          {L"PAL", 360, true, "360,288 KKKK"},
                                                          {L"NTSC", 360, true, "360,240 KKKK"}})
    {
        const RealtimeProfile profile = Profile(Png, side, side, keepsAspect);
        profile->SetTvFormat(CComBSTR(format));
        EXPECT_EQ(Look(m_client.Start(m_client.Describe(Path("a.png")), profile)), look);
    }
}

TEST_F(Pictures, LowQualityKeepsEdgesHardAndHighQualitySmoothsThem)
{
    // 151 enlarges and 27 reduces. The colour edge at 32 of 64 falls at 75.5 or 13.5, inside a
    // pixel, so smoothing has to leave in-between values.
    for (const auto& [quality, width, isSmooth] :
         {std::tuple{0.1, 151, false}, {0.1, 27, false}, {1.0, 151, true}, {1.0, 27, true}})
    {
        Viewer viewer = Start("a.png", Png, width, width, false, quality);
        ASSERT_EQ(viewer.result, S_OK);
        viewer.Save(Path("out"));
        const std::string pixels = Pixels("out");
        ASSERT_EQ(pixels.size(), 3u * width * width);
        // The explicit length 2 is needed because the set begins with a zero byte. A byte other
        // than 0 and 255 can only come from smoothing.
        EXPECT_EQ(pixels.find_first_not_of("\0\xFF", 0, 2) != std::string::npos, isSmooth) << quality << " " << width;
    }
}

TEST_F(Pictures, TakeTheSizeAskedFor)
{
    // Solid red, 10000 x 10: fitted into a width of 100 its height would be 0.1, and a side must
    // not fall below 1.
    Shell("ffmpeg -v error -i a.png -vf crop=8:8:0:0,scale=10000:10 strip.png");
    EXPECT_EQ(Look(Start("a.png", Png, 101, 33, false)), "101,33 RGBW");
    EXPECT_EQ(Look(Start("a.png", Png, 1280, 720)), "960,720 RGBW");
    EXPECT_EQ(Look(Start("strip.png", Png, 100, 100)), "100,1 RRRR");
    EXPECT_EQ(Look(Start("strip.png", Jpeg, 1, 1)), "1,1 RRRR");
}

TEST_F(Pictures, HiddenColoursDoNotShow)
{
    Shell("ffmpeg -v error -i a.png -vf format=rgba,colorchannelmixer=aa=0 clear.png");
    EXPECT_EQ(Look(Start("clear.png", Png)), "64,48 KKKK");
    EXPECT_EQ(Look(Start("clear.png", Bmp, 32, 24)), "32,24 KKKK");
}

TEST_F(Pictures, JpegHasTheQualityAskedFor)
{
    // The fraction becomes a percentage by cutting, not rounding: 0.29 * 100 is slightly less than
    // 29 in a double, hence 28. Above 1 it is held at 100.
    for (const auto& [quality, found] : {std::pair{0.29, "28\n"}, {0.75, "75\n"}, {7.0, "100\n"}})
    {
        Look(Start("a.png", Jpeg, 0, 0, true, quality));
        EXPECT_EQ(Shell("exiftool -s3 -JPEGQualityEstimate out"), found);
    }
}

TEST_F(Pictures, WhatIsCutOrTooLargeFails)
{
    // A negative count makes head drop that many bytes from the end. A JPEG lacking its last 900
    // bytes still passes, but a PNG lacking as many does not, nor does a JPEG cut to 3000.
    Shell("ffmpeg -v error -f lavfi -i testsrc -frames:v 1 b.jpg -frames:v 1 b.png && head -c -900 b.jpg >most.jpg && "
          "head -c 3000 b.jpg >cut.jpg && head -c -900 b.png >cut.png");
    EXPECT_EQ(Start("most.jpg", Png).result, S_OK);
    EXPECT_EQ(Start("cut.jpg", Png).result, E_FAIL);
    EXPECT_EQ(Start("cut.png", Png).result, E_FAIL);
    EXPECT_EQ(Start("a.png", Png, 100000, 100000, false).result, E_FAIL);
    EXPECT_EQ(Start("a.png", Jpeg, 70000, 1, false).result, E_FAIL); // wider than the format allows
}

TEST_F(Pictures, OnlyPicturesWithAPicturesProfileAreTaken)
{
    Shell("ffmpeg -v error -f lavfi -i testsrc=64x48:d=0.2 film.avi");
    // A depth of 24 is refused only later, although SetImageColorDepth takes it; the film fails
    // even with a depth that suits a picture.
    for (const auto& [source, depth, isTaken] :
         {std::tuple{"a.png", 0, true}, {"a.png", 32, true}, {"a.png", 24, false}, {"film.avi", 32, false}})
    {
        const RealtimeProfile profile = Profile(Jpeg);
        ASSERT_EQ(profile->SetImageColorDepth(depth), S_OK);
        const auto described = m_client.Describe(Path(source));
        EXPECT_EQ(m_client.Accepts(described, profile), isTaken) << source << depth;
        EXPECT_EQ(m_client.Start(described, profile).result, isTaken ? S_OK : E_FAIL) << source << depth;
    }
}

TEST_F(Pictures, AStreamThatFailsGivesNoPictureAndTheNextStartTriesAgain)
{
    Shell("ffmpeg -v error -f lavfi -i testsrc=640x480,noise=alls=80 -frames:v 1 -q:v 1 b.jpg -frames:v 1 b.png "
          "-frames:v 1 b.bmp -frames:v 1 b.gif -frames:v 1 b.tif");
    for (const char* source : {"b.jpg", "b.png", "b.bmp", "b.gif", "b.tif"})
    {
        const auto starter = NewStarter(source);
        ASSERT_TRUE(starter);
        // One starter serves all three rounds, so a failed attempt must leave nothing behind:
        // after two failures the start with UINT64_MAX has to succeed.
        for (const uint64_t failsFrom : {uint64_t{0}, uint64_t{1000}, UINT64_MAX})
        {
            m_creator->failsFrom = failsFrom;
            EXPECT_EQ(RealtimeClient::Start(starter).result, failsFrom == UINT64_MAX ? S_OK : E_FAIL)
                << source << " " << failsFrom;
        }
    }
}

TEST_F(Pictures, TheStreamWrapperGivesTheSameBytes)
{
    Viewer plain = Start("a.png", Bmp, 320, 240), wrapped = Start("a.png", Bmp, 320, 240);
    CComPtr<IKMRTTStreamWrapperFactory> factory;
    CComPtr<IStream> stream;
    STATSTG stat{};
    ASSERT_EQ(factory.CoCreateInstance(CLSID_KMRTTStreamWrapperFactory), S_OK);
    ASSERT_EQ(factory->CreateStreamFromTranscoderSession(wrapped.stream, wrapped.stats, wrapped.session, &stream),
              S_OK);
    ASSERT_EQ(stream->Stat(&stat, STATFLAG_NONAME), S_OK);
    // From here Read goes through the wrapper. The raw pointer converts to its base
    // ISequentialStream, and CComPtr takes its own reference.
    wrapped.stream = stream.p;
    const std::string bytes = wrapped.Read();
    EXPECT_GE(wrapped.result, 0);
    EXPECT_EQ(bytes.size(), stat.cbSize.QuadPart);
    EXPECT_TRUE(bytes == plain.Read());
}

TEST_F(Pictures, PreparingMakesThePicture)
{
    const auto starter = NewStarter("a.png");
    ASSERT_TRUE(starter);
    CComPtr<IKMRTTTranscoderSessionRealtime> session;
    m_creator->failsFrom = 0;
    EXPECT_EQ(starter->PrepareTranscoderRealtime(0, 1, &session), E_FAIL);
    m_creator->failsFrom = UINT64_MAX;
    EXPECT_EQ(starter->PrepareTranscoderRealtime(0, 1, &session), S_OK);
    EXPECT_TRUE(session);
    // The source fails again from here, so the start can succeed only with the picture kept from
    // the preparation.
    m_creator->failsFrom = 0;
    EXPECT_EQ(Look(RealtimeClient::Start(starter)), "64,48 RGBW");
}

TEST_F(Pictures, AStarterMakesItsPictureOnceForAllThreads)
{
    auto starter = NewStarter("a.png");
    ASSERT_TRUE(starter);
    m_creator->opened = 0;
    std::array<Viewer, 8> viewers;
    std::latch ready(viewers.size());
    std::vector<std::jthread> threads;
    for (Viewer& viewer : viewers)
    {
        // viewer refers to an array element, so the capture stays valid after the loop round ends,
        // and each thread writes only its own element.
        threads.emplace_back([&] {
            ready.arrive_and_wait();
            viewer = RealtimeClient::Start(starter);
            viewer.starter.Release();
        });
    }
    // Destroying a jthread joins it, so the viewers are complete before they are read. With the
    // last starter reference released next, the streams must keep the picture alive on their own.
    threads.clear();
    starter.Release();
    EXPECT_EQ(m_creator->opened, 1);
    ASSERT_EQ(Look(viewers[0]), "64,48 RGBW");
    // Look's copy of the viewer shares its stream, so viewers[0] is used up; its bytes come from
    // out, and the loop begins at 1.
    const std::string bytes = Shell("cat out");
    for (size_t i = 1; i < viewers.size(); ++i)
    {
        ASSERT_EQ(viewers[i].result, S_OK);
        EXPECT_EQ(viewers[i].Read(), bytes);
    }
}
} // namespace
