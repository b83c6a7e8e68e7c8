/*
 * Makes short films with ffmpeg, has the file analysis transcoder examine them and compares what
 * it found with how they were made. Found writes an item's size, picture time, field flags and
 * black bars as one string, and Expect takes a table of films through adding, running and
 * comparing. Results belong to the item and are there only after a run. One test hands the bars
 * found to a real conversion to show that they fit its crop option.
 */
#include "Support/Conversions.h"
#include "Support/Film.h"
#include "Support/TranscoderClient.h"

namespace
{
const std::string Fast = " -c:v libx264 -preset ultrafast -qp 12 ";
// Leaves bars of 10 on the left and 4 on top, and so 200 - 160 - 10 = 30 on the right and 160 -
// 120 - 4 = 36 at the bottom.
const std::string Bars = "pad=200:160:10:4"; // around 160 x 120

// Arguments for a moving test picture as input, ending in a space so that further options can
// follow.
std::string Pattern(const std::string& size = "160x120", const std::string& rate = "25",
                    const std::string& seconds = "2")
{
    return "-f lavfi -i testsrc2=s=" + size + ":r=" + rate + ":d=" + seconds + " ";
}

class FileAnalysis : public TranscoderClient
{
protected:
    FileAnalysis() : TranscoderClient(KMT_TRANSCODERID_FILEANALYSIS) {}

    using Result = IKMTranscoderOptionVideoAnalysisResult;
    template <class T> T Get(LONG item, HRESULT (Result::*get)(T*))
    {
        const CComPtr<Result> result = Option<Result>(item, KMT_OPTION_VIDEOANALYSISRESULT);
        // A value that no film here produces, so a getter that writes nothing is noticed.
        T value = 77;
        EXPECT_EQ((result.p->*get)(nullptr), E_POINTER);
        EXPECT_EQ((result.p->*get)(&value), S_OK);
        return value;
    }
    // "160x120 400000 interlaced top-first 4,10,36,30": the bars from the top on, against the clock.
    std::string Found(LONG item)
    {
        // Only VARIANT_TRUE itself counts as set.
        const auto flag = [&](auto get, const char* text) { return Get(item, get) == VARIANT_TRUE ? text : ""; };
        return FormatNarrow(
            "%dx%d %I64d %s%s%s%d,%d,%d,%d", Get(item, &Result::get_Width), Get(item, &Result::get_Height),
            Get(item, &Result::get_AvgTimePerFrame), flag(&Result::get_IsTelecined, "telecined "),
            flag(&Result::get_IsInterlaced, "interlaced "), flag(&Result::get_IsTopFieldFirst, "top-first "),
            Get(item, &Result::get_CropTop), Get(item, &Result::get_CropLeft), Get(item, &Result::get_CropBottom),
            Get(item, &Result::get_CropRight));
    }

    // A file name, the ffmpeg arguments that make it and the text that Found should give. The
    // extension chooses the container.
    struct Case
    {
        std::string name, making, expected;
    };
    void Expect(const std::vector<Case>& cases)
    {
        for (const Case& film : cases)
            ASSERT_EQ(Add(folder.Make(film.name, film.making)), S_OK) << film.name;
        // Listed after the films are made, so the same listing after the run proves that the
        // analysis adds no file.
        const Names before = Files(".");
        Run();
        EXPECT_EQ(JobResults(), Names(cases.size(), "Finished"));
        for (LONG i = 0; i < std::ssize(cases); ++i)
            EXPECT_EQ(Found(i), cases[i].expected) << cases[i].name;
        EXPECT_EQ(Files("."), before);
        EXPECT_EQ(Files(), Names());
    }

    // The margins follow the order of Found: top, left, bottom, right.
    const std::string nothing = "0x0 0 0,0,0,0", plain = "160x120 400000 0,0,0,0", barred = "200x160 400000 4,10,36,30";
};

TEST_F(FileAnalysis, TellsFieldsByWhatThePicturesShow)
{
    // tinterlace weaves two pictures into one, so 50 a second become 25, or 400000 units of 100 ns
    // each. telecine turns 24000/1001 into 30000/1001 pictures, which gives 333667.
    const std::string fields = Pattern("320x240", "50"), film = Pattern("320x240", "24000/1001", "4");
    const std::string mpeg = " -c:v mpeg2video -q:v 2 -flags +ildct+ilme ";
    // In the unmarked films setfield=prog declares the pictures progressive, so only their content
    // can reveal the fields and which comes first.
    Expect({
        {"small.mp4", Pattern() + Fast, plain},
        {"sd.mkv", Pattern("720x576") + Fast, "720x576 400000 0,0,0,0"},
        {"hd.mp4", Pattern("1280x720") + Fast, "1280x720 400000 0,0,0,0"},
        {"top.mpg", fields + "-vf tinterlace=interleave_top,setfield=tff" + mpeg,
         "320x240 400000 interlaced top-first 0,0,0,0"},
        {"bottom.ts", fields + "-vf tinterlace=interleave_bottom,setfield=bff" + mpeg,
         "320x240 400000 interlaced 0,0,0,0"},
        {"unmarked-top.mkv", fields + "-vf tinterlace=interleave_top,setfield=prog" + Fast,
         "320x240 400000 interlaced top-first 0,0,0,0"},
        {"unmarked-bottom.mp4", fields + "-vf tinterlace=interleave_bottom,setfield=prog" + Fast,
         "320x240 400000 interlaced 0,0,0,0"},
        {"telecined.mpg", film + "-vf telecine" + mpeg, "320x240 333667 telecined top-first 0,0,0,0"},
    });
}

TEST_F(FileAnalysis, FindsSizeAndBars)
{
    const std::string upright = folder.Make("upright.mp4", Pattern() + "-vf " + Bars + Fast);
    // Newer ffmpeg versions set the rotation with an option, older ones with a tag. The pictures
    // are copied as they are, so only the container says that they are turned.
    const std::string turn = RunTool("ffmpeg -h long").find("-display_rotation") != std::string::npos
                                 ? "-display_rotation 90 -i " + upright + " -c copy"
                                 : "-i " + upright + " -c copy -metadata:s:v rotate=90";
    // The turned film is measured as it is shown: 160x200, with the right bar of 30 now on top. A
    // black film has no bars rather than nothing but bars. In odd-bars.mkv each margin is one more
    // than the bar, 6 for 5 on top, and 158x118 remain. halves.mkv is white until 1.8 s, but its
    // middle is at 2 s, so those pictures do not count.
    Expect({
        {"bars.avi", Pattern() + "-vf " + Bars + " -c:v mpeg4 -q:v 1", barred},
        {"bars.asf", Pattern() + "-vf " + Bars + " -c:v wmv2 -q:v 1", barred},
        {"bars.flv", Pattern() + "-vf " + Bars + Fast, barred},
        {"ten-bits.mkv", Pattern() + "-vf " + Bars + " -pix_fmt yuv420p10le -c:v ffv1", barred},
        {"turned.mp4", turn, "160x200 400000 30,4,10,36"},
        {"black.mp4", "-f lavfi -i color=black:s=160x120:d=1" + Fast, plain},
        {"odd.mkv", Pattern() + "-vf scale=321:201 -c:v ffv1", "321x201 400000 0,0,0,0"},
        {"odd-bars.mkv", Pattern() + "-vf format=yuv444p,pad=171:131:3:5 -c:v ffv1", "171x131 400000 6,4,7,9"},
        {"halves.mkv",
         Pattern("160x120", "25", "4") + "-vf \"" + Bars + ",drawbox=c=white:t=fill:enable='lt(t,1.8)'\"" + Fast,
         barred},
    });
}

TEST_F(FileAnalysis, TakesUntidyFiles)
{
    // The sound lasts 20 s and the picture 2 s, so the middle of the file lies far behind the last
    // picture. The analysis still has to find pictures to look at.
    const std::string longSound = "-f lavfi -i sine=r=8000:d=20 -vf " + Bars + Fast + "-g 10 -c:a aac";
    // two.mkv has two picture streams, and the first one counts. late.ts starts at 5000 s, so
    // times must be taken relative to the start. In long.mkv the middle is at 12 s and 250
    // pictures last 10 s, so the white from 22.5 s on is not reached.
    Expect({
        {"single.mkv", Pattern() + "-frames:v 1 -vf " + Bars + Fast, barred},
        {"two.mkv", Pattern() + Pattern("64x48", "10") + "-map 0 -map 1" + Fast, plain},
        {"raw.h264", Pattern() + "-vf " + Bars + Fast, barred},
        {"short.mp4", Pattern() + longSound, barred},
        {"short.mkv", Pattern() + longSound, barred},
        {"short.ts", Pattern() + longSound, barred},
        {"late.ts", Pattern() + "-output_ts_offset 5000 -vf " + Bars + Fast, barred},
        // The bars go after 250 pictures from the middle on.
        {"long.mkv",
         Pattern("160x120", "25", "24") + "-vf \"" + Bars + ",drawbox=c=white:t=fill:enable='gt(t,22.5)'\"" + Fast,
         barred},
    });
}

TEST_F(FileAnalysis, ItsMarginsCropTheBarsAway)
{
    // White inside black bars of odd width, so that any bar left after cropping shows up as dark
    // pixels.
    const std::string source =
        folder.Make("bars.mkv", "-f lavfi -i color=white:s=160x120:d=1 -vf format=yuv444p,pad=200:160:11:5 -c:v ffv1");
    ASSERT_EQ(Add(source), S_OK);
    Run();
    Conversions conversions;
    ASSERT_EQ(
        conversions.Add(WideFromUtf8(source), KMT_PROFILETYPE_KAVODIGITAL_GENERIC, folder.WidePath("cropped.mp4")),
        S_OK);
    // The margins go over unchanged, in the order top, left, bottom, right.
    ASSERT_EQ(conversions.Option<IKMTranscoderOptionCrop>(KMT_OPTION_CROP, {0})
                  ->SetCropRect(Get(0, &Result::get_CropTop), Get(0, &Result::get_CropLeft),
                                Get(0, &Result::get_CropBottom), Get(0, &Result::get_CropRight)),
              S_OK);
    ASSERT_EQ(conversions.Run(), Names{"Finished"});
    const Film film(folder.Path("cropped.mp4"));
    ASSERT_FALSE(film.pictures.empty());
    // The darkest value of the whole first picture; a single remaining black row would pull it
    // down.
    EXPECT_GT(std::ranges::min(film.pictures.front().rgb), 200);
}

TEST_F(FileAnalysis, AFileThatFailsKeepsItsResults)
{
    // A file without pictures is refused when it is added and takes up no item, so the next film
    // becomes item 0.
    EXPECT_EQ(Add(folder.Make("sound.flac", "-f lavfi -i sine=d=0.2")), E_FAIL);
    const std::string film = folder.Make("film.mkv", Pattern() + "-f lavfi -i sine=d=2" + Fast + "-c:a flac");
    // Four copies of the same film, named after what happens to them between the two runs.
    for (const char* name : {"deleted.mkv", "text.mkv", "blind.mkv", "good.mkv"})
    {
        std::filesystem::copy_file(film, folder.Path(name));
        ASSERT_EQ(Add(folder.Path(name)), S_OK);
    }
    EXPECT_EQ(Found(0), nothing);
    // The first run succeeds for all four and leaves the results that the failed items must still
    // show after the second.
    Run();
    std::filesystem::remove(folder.Path("deleted.mkv"));
    std::ofstream(folder.Path("text.mkv")) << "no film any more";
    folder.Make("blind.mkv", "-i " + film + " -c copy -bsf:v noise=drop=1"); // a picture stream without pictures
    folder.Make("good.mkv", Pattern() + "-vf " + Bars + Fast);
    Run();
    // A failure does not stop the items after it: the last one finishes and gets the new bars,
    // while the other three keep their old results.
    EXPECT_EQ(JobResults(), (Names{"Failed 6", "Failed 6", "Failed 6", "Finished"}));
    EXPECT_EQ((Names{Found(0), Found(1), Found(2), Found(3)}), (Names{plain, plain, plain, barred}));
}

TEST_F(FileAnalysis, LeavesUnusedAndCancelledItemsAlone)
{
    const std::string film = folder.Make("film.mkv", Pattern() + Fast);
    for (int i = 0; i < 3; ++i)
        ASSERT_EQ(Add(film), S_OK);
    // Item 0 is left out and gets no job, so the two jobs below belong to items 1 and 2.
    ASSERT_EQ(Option<IKMTranscoderOptionUseItem>(0, KMT_OPTION_USEITEM)->SetUseItem(0), S_OK);
    Run(1);
    EXPECT_EQ(JobResults(), (Names{"Finished", "Pending"}));
    // Neither the unused item nor the one still pending has any results; only item 1 was analysed.
    EXPECT_EQ((Names{Found(0), Found(1), Found(2)}), (Names{nothing, plain, nothing}));
}
} // namespace
