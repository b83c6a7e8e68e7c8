// Still pictures through the registry, judged by their decoded pixels.
#include "RealtimeClient.h"
#include "Support/TempFolder.h"

namespace
{
constexpr const wchar_t *Bmp = KMT_PROFILENAME_BMP_REALTIME, *Png = KMT_PROFILENAME_PNG_REALTIME,
                        *Jpeg = KMT_PROFILENAME_JPEG_REALTIME;

// Each test makes its sources from one PNG whose four quarters have different colours, runs them
// through a realtime profile and looks at the four corners of the result. The corners alone tell
// whether a picture was turned, mirrored or lost its colours.
class Pictures : public testing::Test
{
protected:
    // 64 x 48: red and green above, blue and white below.
    void SetUp() override
    {
        // Red is lit where both comparisons agree, green in the right half and blue in the lower
        // half. At the lower right all three are lit, which makes white.
        Shell("ffmpeg -v error -f lavfi -i color=red:64x48,format=rgb24 -vf "
              "\"geq=r='255*eq(gte(X,32),gte(Y,24))':g='255*gte(X,32)':b='255*gte(Y,24)'\" -frames:v 1 -pix_fmt rgb24 "
              "a.png");
    }
    std::string Path(const std::string& name) const { return m_folder.Path() / name; }
    // Commands run inside the temporary folder, so the tests can use bare file names. The output
    // comes back as a string, which Pixels uses for raw bytes too.
    std::string Shell(const std::string& command) const { return RunTool("cd '" + Path("") + "' && " + command); }
    std::string Pixels(const std::string& name) const
    {
        return Shell("ffmpeg -v error -i " + name + " -f rawvideo -pix_fmt rgb24 -");
    }
    // With width and height left at 0 the picture keeps the size of its source.
    Viewer Start(const std::string& source, const wchar_t* name, LONG width = 0, LONG height = 0,
                 bool keepsAspect = true, double quality = 0.9)
    {
        const RealtimeProfile profile = NewRealtimeProfile(name);
        profile->SetTvFormat(CComBSTR(L""));
        profile->SetResolutionX(width);
        profile->SetResolutionY(height);
        profile->SetKeepAspectRatio(keepsAspect ? VARIANT_TRUE : VARIANT_FALSE);
        profile->SetQuality(quality);
        return m_client.Start(m_client.Describe(Path(source)), profile);
    }
    // Size and corners, as "64,48 RGBW".
    std::string Look(Viewer viewer)
    {
        if (FAILED(viewer.result))
            return "failed";
        // Save has to come first, since Pixels decodes the file that it writes. The two
        // declarations are evaluated from left to right.
        const std::string size = AskAbout(viewer.Save(Path("out")), "stream=width,height"), pixels = Pixels("out");
        EXPECT_EQ(viewer.Estimate(), static_cast<LONGLONG>(std::filesystem::file_size(Path("out"))));
        // stoul stops at the comma, so "64,48" gives 64 and a row of 192 bytes. The corners of
        // that picture then start at bytes 0, 189, 9024 and 9213.
        const size_t line = std::stoul(size) * 3;
        std::string corners;
        for (const size_t at : {size_t{0}, line - 3, pixels.size() - line, pixels.size() - 3})
        {
            // Half brightness is the limit, which leaves room for the losses of JPEG. Without the
            // cast, bytes above 127 could be negative.
            const auto isLit = [&](size_t colour) { return static_cast<BYTE>(pixels.at(at + colour)) > 127; };
            // Red counts 1, green 2 and blue 4, and the sum picks the letter: green with blue is
            // 6, a C, and nothing lit is 0, a K.
            corners += "KRGYBMCW"[isLit(0) + 2 * isLit(1) + 4 * isLit(2)];
        }
        return size + " " + corners;
    }

    TempFolder m_folder;
    RealtimeClient m_client;
};

TEST_F(Pictures, EveryFormatBecomesEveryOther)
{
    Shell("ffmpeg -v error -i a.png a.bmp a.tif a.gif a.ppm -pix_fmt pal8 palette.png -pix_fmt rgb48be deep.png && "
          "cjpeg a.ppm >a.jpg && cjpeg -progressive a.ppm >progressive.jpg");
    // A box of 32 x 32 with the aspect kept turns 64 x 48 into 32 x 24.
    for (const char* source : {"a.bmp", "a.tif", "a.gif", "palette.png", "deep.png", "a.jpg", "progressive.jpg"})
        EXPECT_EQ(Look(Start(source, Png, 32, 32)), "32,24 RGBW") << source;
    EXPECT_EQ(Shell("pngcheck -q out"), "");
    EXPECT_EQ(Look(Start("a.png", Bmp)), "64,48 RGBW");
    // BMP loses nothing, so here the whole picture has to match and not just its corners.
    EXPECT_EQ(Pixels("out"), Pixels("a.png"));
    EXPECT_EQ(Look(Start("a.png", Jpeg)), "64,48 RGBW");
    EXPECT_EQ(Shell("djpeg -outfile b.ppm out"), "");
}

TEST_F(Pictures, ComeOutUpright)
{
    // The index is the Orientation value of the Exif data. Values 5 to 8 swap width and height; 0
    // and 9 are outside the defined range and leave the picture as it is.
    const char* const upright[] = {"64,48 RGBW", "64,48 RGBW", "64,48 GRWB", "64,48 WBGR", "64,48 BWRG",
                                   "48,64 RBGW", "48,64 BRWG", "48,64 WGBR", "48,64 GWRB", "64,48 RGBW"};
    Shell("ffmpeg -v error -i a.png a.jpg a.tif");
    for (int value = 0; value < 10; ++value)
    {
        // Value 7 is tested in a TIFF, the others in JPEGs. Odd values are written in
        // little-endian order and even ones in big-endian, so both byte orders are read.
        const std::string name = std::to_string(value) + (value == 7 ? ".tif" : ".jpg");
        Shell("exiftool -n -Orientation=" + std::to_string(value) +
              (value % 2 ? " -ExifByteOrder=II" : " -ExifByteOrder=MM") + " -o " + name + " a" + name.substr(1));
        EXPECT_EQ(Look(Start(name, Png)), upright[value]) << name;
    }
}

TEST_F(Pictures, TakeTheSizeAskedFor)
{
    Shell("ffmpeg -v error -i a.png -vf crop=8:8:0:0,scale=10000:10 strip.png");
    EXPECT_EQ(Look(Start("a.png", Png, 101, 33, false)), "101,33 RGBW");
    // The factors are 20 across and 15 down; the smaller one wins and gives 960 x 720.
    EXPECT_EQ(Look(Start("a.png", Png, 1280, 720)), "960,720 RGBW");
    // 10000 x 10 scaled to a width of 100 would be a tenth of a pixel high, so the height has to
    // stop at 1.
    EXPECT_EQ(Look(Start("strip.png", Png, 100, 100)), "100,1 RRRR");
    EXPECT_EQ(Look(Start("strip.png", Jpeg, 1, 1)), "1,1 RRRR");
}

TEST_F(Pictures, HiddenColoursDoNotShow)
{
    // The alpha is set to 0 while the colours stay in the file; they must come out black.
    Shell("ffmpeg -v error -i a.png -vf format=rgba,colorchannelmixer=aa=0 clear.png");
    EXPECT_EQ(Look(Start("clear.png", Png)), "64,48 KKKK");
    EXPECT_EQ(Look(Start("clear.png", Bmp, 32, 24)), "32,24 KKKK");
}

TEST_F(Pictures, JpegHasTheQualityAskedFor)
{
    // 0.29 * 100 is slightly below 29 in floating point and is cut to 28, not rounded. Values
    // above 1 end at 100.
    for (const auto& [quality, found] : {std::pair{0.29, "28\n"}, {0.75, "75\n"}, {7.0, "100\n"}})
    {
        Look(Start("a.png", Jpeg, 0, 0, true, quality));
        EXPECT_EQ(Shell("exiftool -s3 -JPEGQualityEstimate out"), found);
    }
}

TEST_F(Pictures, WhatIsCutOrTooLargeFails)
{
    // Only the last 900 bytes are dropped, so the headers are still good and the fault shows up
    // during decoding.
    Shell("ffmpeg -v error -f lavfi -i testsrc -frames:v 1 b.jpg -frames:v 1 b.png && head -c -900 b.jpg >cut.jpg && "
          "head -c -900 b.png >cut.png");
    EXPECT_EQ(Start("cut.jpg", Png).result, E_FAIL);
    EXPECT_EQ(Start("cut.png", Png).result, E_FAIL);
    EXPECT_EQ(Start("a.png", Png, 100000, 100000, false).result, E_FAIL);
    EXPECT_EQ(Start("a.png", Jpeg, 70000, 1, false).result, E_FAIL); // wider than the format allows
}

TEST_F(Pictures, AStarterMakesItsPictureOnce)
{
    Viewer first = Start("a.png", Png);
    ASSERT_EQ(first.result, S_OK);
    // With the source now empty, the second start can succeed only with the picture already made.
    Shell(": >a.png");
    Viewer second = RealtimeClient::Start(first.starter);
    ASSERT_EQ(second.result, S_OK);
    // Both viewers must still be able to read after the starters have been released.
    first.starter.Release();
    second.starter.Release();
    EXPECT_EQ(first.Read(), second.Read());
}
} // namespace
