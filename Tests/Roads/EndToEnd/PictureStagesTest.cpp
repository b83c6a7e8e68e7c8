// What profile and options do to the pictures on their way to an encoder, as seen in MPEG files.
#include "MpegJobs.h"
#include "Support/UserLocale.h"

#include <algorithm>
#include <set>

namespace
{
namespace Video = KMTVideoProperty;

// Small pictures get few bits where the peak is left open.
const Settings Fine{{Video::Bitrate, 3'000'000}, {Video::MaxBitrate, 6'000'000}};
// Tests that loop over a plain chain and this one build their target names from chain.size() or a
// suffix, so it has to stay a list of one entry, and the plain one empty.
const Settings SuperResolution{{Video::AisrModel, L"KMT.AISR.Model.espcn"}};
constexpr std::array Black{0, 0, 0};

// The rows run twice, without and with the model, so both ways through the stages have to give the
// same placement, colours and overlays. Checks and setups hold references to locals of this test,
// which is why the jobs run before it returns.
TEST(PictureStages, AreFoundInThePictures)
{
    const UserLocale german("de_DE"); // numbers with a comma
    const MediaFolder folder;
    folder.Make("film.mkv", std::string(TestPicture) + "-c:v libx264");
    folder.Make("grain.mkv", "-f lavfi -i color=gray:s=96x80:d=0.6,noise=c0s=6:c0f=t -c:v ffv1");
    folder.Make("mark.png", "-f lavfi -i color=lime:s=8x8 -frames:v 1");
    // The times are those of the source. The job that uses the text begins at 0.4 s, so the text
    // has to move with the range.
    std::ofstream(folder.Path("text.srt")) << "1\n00:00:00,600 --> 00:00:01,000\n####\n";
    const auto wide = [](const wchar_t* placement) {
        return Settings{
            {Video::Width, 192}, {Video::Height, 112}, {Video::AspectRatioX, 16}, {Video::FramePlacement, placement}};
    };
    // The edges are named in the order top, left, bottom, right: a picture of 96 x 80 loses 24
    // columns at the right and 40 lines at the bottom, which leaves 72 x 40.
    const auto crop = [](Conversions& conversions, LONG file) {
        EXPECT_EQ(conversions.Option<IKMTranscoderOptionCrop>(KMT_OPTION_CROP, {file})->SetCropRect(0, 0, 40, 24),
                  S_OK);
    };
    // Measures noise as the mean difference between a byte and the same colour of the pixel to its
    // left, three bytes before. An even picture gives 0, and smoothing or soft scaling lowers the
    // value. The last picture is taken, so the film must have one.
    const auto grain = [](const Film& film) {
        const std::vector<uint8_t>& rgb = film.pictures.back().rgb;
        double sum = 0;
        // Begins at the second pixel, as the first has none before it. The first pixel of a later
        // line is compared with the last one of the line above, which hardly matters in an evenly
        // grey picture.
        for (size_t i = 3; i < rgb.size(); ++i)
            sum += std::abs(rgb[i] - rgb[i - 3]);
        return sum / static_cast<double>(rgb.size());
    };
    // Set by the check of the row "grain" and read by the denoising rows after it, so that row has
    // to stay first and the checks have to run in the order of the jobs. As the chains are the
    // outer loop below, each chain is measured against its own undenoised film.
    double fullGrain = 0;
    const std::vector<Job> rows{
        {"film.mkv", "letterbox", wide(L"FramePlacement.Letterbox"), Shown([](const Film& film) {
             // A picture of 96 x 80 is 1.2 times as wide as high. In a frame of about 16:9 it
             // fills about two thirds of the width, with a bar of about 0.16 on either side, so
             // 0.08 lies in the bar and 0.25 in the red half.
             ExpectColor(film.pictures[0].At(0.08, 0.25), Black);
             ExpectColor(film.pictures[0].At(0.25, 0.25), Red);
         })},
        {"film.mkv", "stretch", wide(L"FramePlacement.Stretch"), Shown([](const Film& film) {
             // The points lie close to the left and right edges, where the letterbox row has its
             // bars. Colour there shows that the picture was widened to the whole frame.
             ExpectColor(film.pictures[0].At(0.03, 0.25), Red);
             ExpectColor(film.pictures[0].At(0.97, 0.75), Blue);
         })},
        // What is left is 72 x 40, and two thirds of it are red.
        {"film.mkv",
         "crop",
         {{Video::AspectRatioX, -1}},
         Shown([](const Film& film) {
             // 72 : 40 is 1.8 and misses 16 / 9 by 0.022, more than is allowed here. So the film
             // has to tell 16:9 and not the bare ratio of the pixels that are left.
             EXPECT_NEAR(film.aspect, 16 / 9., 0.01);
             // Red ends at 48 of 72 columns, or 0.67 of the width. 0.58 would be blue and this
             // check would fail if the right edge had not been cut, as red would then end at 0.5.
             ExpectColor(film.pictures[0].At(0.58, 0.85), Red);
             ExpectColor(film.pictures[0].At(0.8, 0.15), Blue);
         }),
         crop},
        {"film.mkv", "colour", {{Video::Saturation, -256}, {Video::Luminance, 100}}, Shown([](const Film& film) {
             // Without saturation the red half has to turn grey, so its red and blue come out
             // nearly alike. Pure red has a brightness of about 0.299 x 255 = 76, so more than 110
             // shows that the luminance setting worked as well.
             const auto [red, green, blue] = film.pictures[0].At(0.25, 0.25);
             EXPECT_NEAR(red, blue, 4);
             EXPECT_GT(green, 110);
         })},
        {"grain.mkv", "grain", {}, Shown([&](const Film& film) { fullGrain = grain(film); })},
        {"grain.mkv", "denoised", {{Video::DenoiseStrength, 100}}, Shown([&](const Film& film) {
             // The three denoising rows use the same film and differ in strength alone: 100 has to
             // take away more than 30 % of the grain, 51 may change it by 5 % and 0 by 1 %.
             EXPECT_LT(grain(film), fullGrain * 0.7);
         })},
        {"grain.mkv", "hardly denoised", {{Video::DenoiseStrength, 51}}, Shown([&](const Film& film) {
             EXPECT_NEAR(grain(film), fullGrain, fullGrain * 0.05);
         })},
        {"grain.mkv", "not denoised", {{Video::DenoiseStrength, 0}}, Shown([&](const Film& film) {
             EXPECT_NEAR(grain(film), fullGrain, fullGrain * 0.01);
         })},
        {"film.mkv",
         "watermark",
         {},
         Shown([](const Film& film) {
             // The mark of 8 x 8 is stretched over 16 x 16 at 64, 48. In a picture of 96 x 80 the
             // point 0.75, 0.7 is pixel 72, 56, the middle of the mark.
             ExpectColor(film.pictures.back().At(0.75, 0.7), {0, 255, 0});
             ExpectColor(film.pictures.back().At(0.75, 0.9), Blue);
         }),
         [&](Conversions& conversions, LONG file) {
             const auto option = conversions.Option<IKMTranscoderOptionWatermark>(KMT_OPTION_WATERMARK, {file});
             CComPtr<IStream> picture;
             SHCreateStreamOnFileW(folder.WidePath("mark.png").c_str(), STGM_READ, &picture);
             EXPECT_EQ(option->put_Bitmap(picture), S_OK);
             EXPECT_EQ(option->put_Position(64, 48, 16, 16), S_OK);
             EXPECT_EQ(option->put_Enabled(VARIANT_TRUE), S_OK);
         }},
        {"film.mkv",
         "subtitle in a range",
         {},
         Shown([](const Film& film) {
             // The range from 0.4 s to 1.4 s lasts one second, which is 25 pictures.
             EXPECT_EQ(film.pictures.size(), 25u);
             for (size_t number = 0; const Picture& picture : film.pictures)
             {
                 int yellow = 0;
                 // Counts pixels with much red and green and little blue. Neither half of the test
                 // picture is like that, so what is counted comes from the yellow text.
                 for (size_t i = 0; i < picture.rgb.size(); i += 3)
                     yellow += picture.rgb[i] > 180 && picture.rgb[i + 1] > 180 && picture.rgb[i + 2] < 120;
                 // The text stands from 0.6 s to 1.0 s in the source, which is 0.2 s to 0.6 s
                 // after the start of the range. At 25 pictures a second these are pictures 5 to
                 // 14. The limit of 20 pixels keeps a few stray ones from counting as text.
                 EXPECT_EQ(yellow > 20, number >= 5 && number < 15) << number;
                 ++number;
             }
         }),
         [&](Conversions& conversions, LONG file) {
             const auto option = conversions.Option<IKMTranscoderOptionSubtitle>(KMT_OPTION_SUBTITLE, {file});
             EXPECT_EQ(option->AddSubtitleFile(CComBSTR(folder.WidePath("text.srt")), 0, 0, 0, 0, 0), S_OK);
             EXPECT_EQ(option->SetFontColor(0xFFFF00), S_OK);
             EXPECT_EQ(option->SetFontSize(250), S_OK);
             EXPECT_EQ(option->SetSubtitleEnabled(VARIANT_TRUE), S_OK);
         },
         0.4,
         1.4},
    };
    std::vector<Job> jobs;
    for (const Settings& chain : {Settings{}, SuperResolution})
    {
        // Taken by value, as target and settings are changed for each chain while the rows have to
        // stay as they are for the next one.
        for (Job job : rows)
        {
            // Both chains write into the same folder, so their targets need names of their own.
            job.target += chain.empty() ? ".mpg" : " with a model.mpg";
            job.settings = Fine + chain + job.settings;
            jobs.push_back(job);
        }
    }
    // The video processor has no such placement.
    jobs.push_back({"film.mkv", "pan and scan.mpg", Fine + wide(L"FramePlacement.PanAndScan"),
                    Shown([](const Film& film) { ExpectColor(film.pictures[0].At(0.03, 0.25), Red); })});
    // A model enlarges more sharply than the usual method.
    const Settings doubled = Fine + Settings{{Video::Width, 192}, {Video::Height, 160}};
    // Works as fullGrain does: the job without the model sets it and the next one compares with
    // it, so the two must not change places. Sharper edges between the grains give larger
    // differences between neighbours, here by at least a fifth.
    double softGrain = 0;
    jobs.push_back({"grain.mkv", "doubled.mpg", doubled, Shown([&](const Film& film) { softGrain = grain(film); })});
    jobs.push_back({"grain.mkv", "doubled with a model.mpg", doubled + SuperResolution,
                    Shown([&](const Film& film) { EXPECT_GT(grain(film), softGrain * 1.2); })});
    // 4:3 fills a television picture, though that is 2 % wider by its pixels.
    folder.Make("pal.mkv", "-f lavfi -i color=white:s=720x576:d=0.08,setsar=16/15 -c:v ffv1");
    // With pixels of 16:15 the width is 720 x 16 / 15 = 768, exactly 4:3 to 576 lines. With 12:11
    // it is 785, and fitting that strictly into 4:3 would leave about 563 lines of picture and
    // bars of about 6 lines above and below.
    folder.Make("pal by its pixels.mkv", "-f lavfi -i color=white:s=720x576:d=0.08,setsar=12/11 -c:v ffv1");
    for (const std::string source : {"pal", "pal by its pixels"})
    {
        for (const Settings& chain : {Settings{}, SuperResolution})
            jobs.push_back({source + ".mkv", source + std::to_string(chain.size()) + " without bars.mpg",
                            MpegKind("Dvd") + chain + Settings{{Video::FramePlacement, L"FramePlacement.Letterbox"}},
                            Shown([](const Film& film) {
                                // The source is white all over, so the bright box is the whole
                                // picture without bars. One pixel of tolerance is far less than
                                // the 13 lines that bars would take.
                                const RECT box = FindBright(film.pictures[0]);
                                EXPECT_NEAR(box.right - box.left, 720, 1);
                                EXPECT_NEAR(box.bottom - box.top, 576, 1);
                            })});
    }
    RunMpegJobs(folder, jobs);
}

// Each source shows a white disc that is round on the screen. Whatever size and pixel shape a kind
// of MPEG demands, the disc's bright box has to be as wide as high again once the shape of the
// pixels is counted in.
TEST(PictureStages, KeepCirclesRound)
{
    const MediaFolder folder;
    const struct
    {
        const char* size;
        // The first is for kinds that can follow the shape of the source, the second for those
        // that have just 4:3 and 16:9. So 564 x 240 becomes 16:9 and the upright 240 x 432 becomes
        // 4:3. 560 is the multiple of 16 nearest to 564.
        double plain, dvd; // aspects
    } sources[] = {{"320x240", 4 / 3., 4 / 3.},
                   {"512x288", 16 / 9., 16 / 9.},
                   {"564x240", 560 / 240., 16 / 9.},
                   {"240x432", 240 / 432., 4 / 3.},
                   {"333x251", 4 / 3., 4 / 3.}};
    std::vector<Job> jobs;
    for (const auto& source : sources)
    {
        const std::string name = source.size + std::string(".mkv");
        // The disc has a radius of 110 and so measures 220 pixels. The shortest side among the
        // sources is 240, so it fits into each of them and its box isn't cut at an edge.
        folder.Make(name,
                    "-f lavfi -i \"color=s=64x64:d=0.08,scale=s=" + std::string(source.size) +
                        ",setsar=1,format=gray,geq='255*lt(hypot(X-W/2,Y-H/2),110)'\" -pix_fmt yuv444p -c:v ffv1");
        // The number of jobs so far goes into the target's name and keeps the names apart. The
        // check captures by value, because the parameters of this lambda are gone when the jobs
        // run.
        const auto add = [&](const std::string& kind, const Settings& more, double aspect) {
            jobs.push_back(
                {name, name + std::to_string(jobs.size()) + kind, MpegKind(kind) + more, Shown([=](const Film& film) {
                     const Picture& picture = film.pictures[0];
                     const RECT box = FindBright(picture);
                     // Gives the width of a pixel in relation to its height. With 4:3 in 720 x 576
                     // it is 1.333 x 576 / 720 = 1.067. A disc of 528 lines then takes 495
                     // columns, and 495 x 1.067 is 528 again.
                     const double pixel = film.aspect * picture.height / picture.width;
                     EXPECT_NEAR(film.aspect / aspect, 1, 0.02);
                     EXPECT_NEAR(pixel * (box.right - box.left) / (box.bottom - box.top), 1, 0.035);
                 })});
        };
        add("Mpeg2", Fine, source.plain);
        add("Mpeg1", Fine, source.plain);
        // This kind has a single shape, so even the wide and the upright sources have to come out
        // as 4:3, with the disc still round.
        add("Vcd", {}, 4 / 3.);
        add("Dvd", {}, source.dvd);
        add("Svcd", SuperResolution, source.dvd);
    }
    // MPEG-1 can't tell pixels that are so wide.
    folder.Make("narrow.mkv", "-f lavfi -i \"color=s=352x576:d=0.08,setdar=4/3,format=gray,"
                              "geq='255*lt(hypot((X-W/2)*24/11,Y-H/2),110)'\" -pix_fmt yuv444p -c:v ffv1");
    // 4:3 in 352 x 576 makes a pixel 24 / 11 as wide as high. The source's disc is drawn for that:
    // 220 lines high, but just 220 x 11 / 24 = 101 columns wide.
    jobs.push_back({"narrow.mkv", "narrow", MpegKind("Mpeg1") + Fine, Shown([](const Film& film) {
                        const RECT box = FindBright(film.pictures[0]);
                        // Reckons with the size of the source, so the check also fails if the
                        // target gets another number of columns or lines without the disc
                        // following.
                        const double pixel = film.aspect * 576 / 352;
                        EXPECT_NEAR(pixel * (box.right - box.left) / (box.bottom - box.top), 1, 0.035);
                    })});
    RunMpegJobs(folder, jobs);
}

// Each film has flashes in the picture and beeps in the sound. Their distance in the target is
// compared with that in the source, so a picture that runs ahead or lags behind is noticed
// whatever the rate of the source.
TEST(PictureStages, KeepLengthAndStepAtAnyRate)
{
    const MediaFolder folder;
    std::vector<Job> jobs;
    for (const auto& [name, options] : UnevenFilms)
    {
        const Film source(folder.Make(name, std::string(TestPicture) + Sound + options + " -c:v libx264 -c:a aac"));
        // Measured in the source file itself and not taken from the way it was made, as uneven
        // times may already shift a flash there. The sound is stream 1 here; in the target the
        // check takes the one entry there is, whatever its number.
        const std::vector<double> flashes = source.Flashes(), beeps = source.beeps.at(1);
        for (const std::wstring method : {L"None", L"Standard", L"Interpolate"})
        {
            jobs.push_back({name, name + Utf8FromWide(method),
                            Fine + Settings{{Video::Width, 352}, // of smaller ones dozens share a time stamp
                                            {Video::Height, 288},
                                            {Video::FramerateConversion, (L"FramerateConversion." + method).c_str()}},
                            Shown([=](const Film& film) {
                                EXPECT_NEAR(static_cast<double>(film.pictures.size()), 40, 1);
                                // The loop below reads two flashes and the beeps of the first
                                // sound, so the check has to stop here if they are missing.
                                // Interpolation gets a wider limit, about one picture at 25 a
                                // second instead of half a picture.
                                ASSERT_EQ(film.Flashes().size(), 2u);
                                ASSERT_EQ(film.beeps.size(), 1u);
                                // A picture that is mixed of two turns bright between them.
                                for (size_t i = 0; i < 2; ++i)
                                    EXPECT_NEAR(film.Flashes()[i] - film.beeps.begin()->second.at(i),
                                                flashes[i] - beeps[i], method == L"Interpolate" ? 0.041 : 0.022);
                            })});
        }
    }
    // One picture stands for 5 s. The range from 7 s to 12 s begins in the middle of the second
    // one, so that picture has to be there from the start although its own time lies before the
    // range. 5 s at 25 pictures a second are the 125 that are expected.
    folder.Make("slides.mkv", "-f lavfi -i testsrc2=s=96x80:r=0.2:d=20 -c:v libx264");
    for (const std::wstring method : {L"None", L"Standard"})
        jobs.push_back({"slides.mkv",
                        "range" + Utf8FromWide(method),
                        {{Video::FramerateConversion, (L"FramerateConversion." + method).c_str()}},
                        Shown([](const Film& film) { EXPECT_EQ(film.pictures.size(), 125u); }),
                        {},
                        7,
                        12});
    RunMpegJobs(folder, jobs);
}

// Times of 100 ns can't hold the length of a picture at most rates.
TEST(PictureStages, InterpolateToAnyRate)
{
    const MediaFolder folder;
    folder.Make("film.mkv", "-f lavfi -i testsrc2=s=96x80:r=25:d=2 -c:v libx264");
    // The same pictures, but with time stamps in units of 100 ns instead of the milliseconds of
    // Matroska, so that interpolation meets both coarse and fine times.
    folder.Make("fine times.mp4", "-i '" + folder.Path("film.mkv") + "' -c copy -video_track_timescale 10000000");
    const auto makeJobs = [&](const char* extension, const Settings& settings, std::initializer_list<double> rates) {
        std::vector<Job> jobs;
        for (const char* source : {"film.mkv", "fine times.mp4"})
        {
            for (const double rate : rates)
                jobs.push_back({source, source + std::to_string(rate) + extension,
                                settings + Settings{{Video::FramerateConversion, L"FramerateConversion.Interpolate"},
                                                    {Video::FrameRate, rate}},
                                Shown([=](const Film& film) {
                                    EXPECT_NEAR(static_cast<double>(film.pictures.size()), 2 * rate, 1);
                                    // The number of the last picture that begins within the first
                                    // second. For 27.31 it is 27, due at 27 / 27.31 = 0.989 s. An
                                    // error in the length of a picture adds up over these steps
                                    // and would pass the limit of 2 ms.
                                    const auto second = static_cast<size_t>(rate);
                                    ASSERT_GT(film.pictures.size(), second);
                                    EXPECT_NEAR(film.pictures[second].time - film.pictures[0].time, second / rate,
                                                0.002);
                                    // The source moves all the time, so pictures two places apart
                                    // must not be the same.
                                    EXPECT_NE(film.pictures[3].rgb, film.pictures[5].rgb);
                                })});
        }
        return jobs;
    };
    RunMpegJobs(folder, makeJobs(".mpg", Fine, {24, 25, 30, 60}));
    RunMpegJobs(folder, makeJobs(" by a model.mpg", Fine + SuperResolution, {24, 30}));
    // MPEG video knows just a short list of rates, so rates such as 27.31 are tried with Windows
    // Media.
    RunJobs(folder, KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC, makeJobs(".wmv", {}, {15, 27.31, 29.97, 45}));
}

// Matroska counts in milliseconds, so a picture that stands halfway between two places may be told on either side.
// Each picture shows a bar further to the right.
TEST(PictureStages, TakeEvenStepsFromRoundedTimes)
{
    const MediaFolder folder;
    // The bar is 16 pixels wide and moves by 4 with each picture, so its left edge divided by 4 is
    // the number of the picture. 60 pictures end at 59 x 4 + 16 = 252, well within the width of
    // 320.
    const std::string bars =
        "color=s=320x32:r=60:d=1,format=gray,geq='255*between(X,4*N,4*N+16)',format=yuv420p,settb=1/60000";
    folder.Make("screen.mkv", "-f lavfi -i \"" + bars + "\"");
    // A step of 1001 / 60000 s gives 59.94 pictures a second. The times are passed through, as the
    // tool would otherwise fit them to a constant rate.
    folder.Make("ntsc screen.mkv", "-f lavfi -i \"" + bars + ",setpts=N*1001\" -fps_mode passthrough");
    // As a film on DVD: pictures of three and of two fields take turns.
    std::string ofFilm = bars;
    ofFilm.replace(ofFilm.find("r=60:d=1"), 8, "r=30000/1001:d=2");
    // Older versions of the tool write only a rate that they are told, newer ones refuse to be told.
    const std::string rate = RunTool("ffmpeg -version").starts_with("ffmpeg version 5") ? " -r 30000/1001" : "";
    // Counted in fields, the pictures begin at 0, 3, 5, 8, 10 and so on. A target of 29.97 takes
    // one every two fields: at 0 and 2 it shows picture 0, at 4 picture 1, at 6 picture 2, at 8
    // picture 3. So one step in five is 0 and the others are 1.
    folder.Make("film.mkv",
                "-f lavfi -i \"" + ofFilm + ",setpts='(floor(N/2)*5+mod(N,2)*3)*1001'\" -fps_mode passthrough" + rate);
    // Collects the different steps between neighbouring pictures, counted in pictures of the
    // source. Halving the rate has to give 2 throughout; times rounded to the wrong side would
    // show up as 1 and 3. A set is enough, as one uneven step already makes it differ.
    const auto steps = [](const std::set<LONG>& wanted) {
        return Shown([=](const Film& film) {
            std::set<LONG> taken;
            for (size_t i = 1; i < film.pictures.size(); ++i)
                taken.insert((FindBright(film.pictures[i]).left - FindBright(film.pictures[i - 1]).left) / 4);
            EXPECT_EQ(taken, wanted);
        });
    };
    const auto makeJobs = [&](const std::string& extension, const Settings& settings) {
        std::vector<Job> jobs;
        // Each target has half the rate of its source, 30 for 60 and 29.97 for 59.94, so every
        // second picture is wanted.
        for (const auto& [source, rate] : {std::pair("screen.mkv", 30.0), {"ntsc screen.mkv", 29.97}})
            jobs.push_back({source, source + extension, settings + Settings{{Video::FrameRate, rate}}, steps({2})});
        return jobs;
    };
    const Settings standard{{Video::FramerateConversion, L"FramerateConversion.Standard"}};
    RunMpegJobs(folder, makeJobs(".mpg", Fine));
    RunMpegJobs(folder, makeJobs(" by a stage.mpg", Fine + standard));
    RunJobs(folder, KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC,
            makeJobs(".wmv", standard + Settings{{Video::Width, 0}, {Video::Height, 0}}));
    std::vector<Job> jobs = makeJobs(".mp4", FilmAsSource(KMTContainer::Mp4));
    jobs.push_back({"film.mkv", "film.avi", FilmAsSource(KMTContainer::Avi), steps({0, 1})});
    RunJobs(folder, KMT_PROFILETYPE_KAVODIGITAL_GENERIC, jobs);
}

// The edges are those of the range and of the film: the first pictures of a range that begins
// within a picture, and the single picture of a film that has no more.
TEST(PictureStages, LoseNoPictureAtTheEdges)
{
    const MediaFolder folder;
    // Marked as interlaced, so that every stage has work to do.
    folder.Make("film.mkv", "-f lavfi -i \"color=s=160x96:r=25:d=1,format=gray,geq='255*between(X,4*N,4*N+16)',"
                            "format=yuv420p,setfield=tff\" -flags +ildct -c:v mpeg2video -q:v 2");
    folder.Make("still.wmv", "-f lavfi -i color=white:s=64x48:r=25 -frames:v 1 -c:v wmv2"); // tells no length
    const auto count = [](size_t wanted) {
        return Shown([=](const Film& film) { EXPECT_EQ(film.pictures.size(), wanted); });
    };
    // The range begins late in picture 10.
    const auto isWhole = Shown([](const Film& film) {
        // Picture 10 lasts from 0.40 s to 0.44 s and the range begins at 0.435 s, so picture 10
        // still has to come first. Its bar stands at 40 and 40 / 4 = 10. If it were dropped, each
        // value would be 1 too high. With fewer than ten pictures at() throws and the test fails.
        for (size_t i = 0; i < 10; ++i)
            EXPECT_NEAR(FindBright(film.pictures.at(i)).left / 4., 10. + static_cast<double>(i), 0.5) << i;
    });
    const auto makeJobs = [&](const std::string& extension, const Settings& settings) {
        return std::vector<Job>{{"film.mkv", "film" + extension, settings, isWhole, {}, 0.435, 0.9},
                                {"still.wmv", "still" + extension, settings, count(1)}};
    };
    const Settings rate{{Video::FrameRate, 25.0}};
    RunMpegJobs(folder, makeJobs(".mpg", Fine));
    RunJobs(folder, KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC, makeJobs(".wmv", {{Video::Width, 0}, {Video::Height, 0}}));
    RunJobs(folder, KMT_PROFILETYPE_KAVODIGITAL_GENERIC, makeJobs(".avi", FilmAsSource(KMTContainer::Avi)));
    RunJobs(folder, KMT_PROFILETYPE_KAVODIGITAL_GENERIC, makeJobs(".mp4", FilmAsSource(KMTContainer::Mp4) + rate));
}

// A film with red top and blue bottom fields.
std::string RedAndBlueFields(const std::string& size, const std::string& pixelAspect, const std::string& format)
{
    // Six pictures, red and blue in turn, are woven into three that have red in the top lines and
    // blue in the bottom ones. The conversion to the wanted format comes before the weaving, so
    // that each field keeps its own lines of colour. After it, red and blue would be mixed.
    return "-f lavfi -i \"color=red:s=" + size +
           ":r=50:d=0.12,format=yuv444p,drawbox=c=blue:t=fill:enable='mod(n,2)'," + "format=" + format +
           ",tinterlace=interleave_top\" -vf setfield=tff,setsar=" + pixelAspect + " -c:v ffv1";
}
// From lines that show their own colours also to those who don't know about fields.
std::array<int, 3> GetFieldColor(const Picture& picture, int field)
{
    const int line = picture.height / 8 * 4 + (field ? 3 : 0);
    const size_t middle = static_cast<size_t>((line * picture.width + picture.width / 2) * 3);
    return {picture.rgb[middle], picture.rgb[middle + 1], picture.rgb[middle + 2]};
}

TEST(PictureStages, LeaveEachFieldItsColours)
{
    const MediaFolder folder;
    folder.Make("pal.mkv", RedAndBlueFields("720x576", "12/11", "yuv420p"));
    folder.Make("normal.mkv", RedAndBlueFields("160x120", "1", "yuv420p"));
    folder.Make("wide.mkv", RedAndBlueFields("160x120", "4/3", "yuv420p"));
    folder.Make("411.mkv", RedAndBlueFields("160x120", "1", "yuv411p"));
    folder.Make("422.mkv", RedAndBlueFields("160x120", "1", "yuv422p"));
    // Each field has 61 lines, an odd number, so the fields can't be halved evenly.
    folder.Make("odd fields.mkv", RedAndBlueFields("160x122", "1", "yuv422p"));
    folder.Make("camcorder.avi", RedAndBlueFields("720x576", "16/15", "yuv420p") + " -c:v dvvideo");
    const auto check = Shown([](const Film& film) {
        const Picture& picture = film.pictures.back();
        EXPECT_TRUE(picture.isInterlaced);
        const auto top = GetFieldColor(picture, 0), bottom = GetFieldColor(picture, 1);
        // Fields that were blended or had swapped their colours would bring red and blue close
        // together or the wrong way round, and miss these limits.
        EXPECT_GT(top[0], 200);
        EXPECT_LT(top[2], 60);
        EXPECT_LT(bottom[0], 60);
        EXPECT_GT(bottom[2], 200);
    });
    // Takes the lines off at the top and at the bottom. The rows use 2 and 6, which are even but
    // no multiples of 4: in 4:2:0 that removes an odd number of colour lines, so the colours of
    // the bottom field would come first if nobody took care.
    const auto crop = [](LONG lines) {
        return [=](Conversions& conversions, LONG file) {
            const auto option = conversions.Option<IKMTranscoderOptionCrop>(KMT_OPTION_CROP, {file});
            EXPECT_EQ(option->SetCropRect(lines, 0, lines, 0), S_OK);
        };
    };
    const auto shape = [](LONG x, LONG y, const wchar_t* placement) {
        return Settings{{Video::AspectRatioX, x}, {Video::AspectRatioY, y}, {Video::FramePlacement, placement}};
    };
    // Both change the height, which has to be done for each field by itself. 160 x 120 with pixels
    // of 4:3 is 16:9 and fills three quarters of the height of a 4:3 frame. The other way round, a
    // 4:3 picture keeps three quarters of its height when cut to 16:9.
    const Settings bars = shape(4, 3, L"FramePlacement.Letterbox"), cut = shape(16, 9, L"FramePlacement.PanAndScan");
    const std::vector<Job> rows{{"normal.mkv", "as it is", {}, check},
                                {"pal.mkv", "of television", {}, check},
                                {"normal.mkv", "2 lines less", {}, check, crop(2)},
                                {"normal.mkv", "6 lines less", {}, check, crop(6)},
                                {"wide.mkv", "with bars", bars, check},
                                {"normal.mkv", "cut to shape", cut, check},
                                {"411.mkv", "from 4 to 1 to 1", {}, check},
                                {"422.mkv", "from 4 to 2 to 2", {}, check},
                                {"odd fields.mkv", "of 61 lines", {}, check},
                                {"camcorder.avi", "from DV", {}, check}};
    const auto makeJobs = [&](const std::string& extension, const Settings& settings) {
        std::vector<Job> jobs = rows;
        for (Job& job : jobs)
        {
            job.target += extension;
            job.settings = settings + Settings{{Video::SignalType, L"SignalType.PassThrough"}} + job.settings;
        }
        return jobs;
    };
    RunMpegJobs(folder, makeJobs(".mpg", Fine));
    RunMpegJobs(folder, makeJobs(" by a model.mpg", Fine + SuperResolution));
    RunJobs(folder, KMT_PROFILETYPE_KAVODIGITAL_GENERIC, makeJobs(".mp4", FilmAsSource(KMTContainer::Mp4)));
}

// The bar moves from field to field, so its place tells which field is the earlier one. Sources of
// both orders go to each signal type, which includes turning one order into the other.
TEST(PictureStages, KeepFieldsMovingForwards)
{
    const MediaFolder folder;
    std::vector<Job> jobs;
    for (const std::string order : {"tff", "bff"})
    {
        folder.Make(order + ".ts", MovingFields(order));
        for (const std::string signal : {"PassThrough", "TopFieldFirst", "BottomFieldFirst", "Progressive"})
        {
            const auto check = [=](const Film& film) {
                // Passing through keeps the order of the source, while the two named orders hold
                // whatever the source has.
                const bool isTopFirst = signal == "TopFieldFirst" || (signal == "PassThrough" && order == "tff");
                ASSERT_EQ(film.pictures.size(), 15u);
                const Picture& picture = film.pictures[7];
                EXPECT_EQ(picture.isInterlaced, signal != "Progressive");
                // The bar is 4 pixels further on in the later field. With the top field first the
                // bottom one is ahead, which gives 4, and otherwise -4. In a progressive picture
                // both sets of lines show the same moment, so the difference is 0.
                EXPECT_EQ(FindBar(picture, 1) - FindBar(picture, 0), signal == "Progressive" ? 0 : isTopFirst ? 4 : -4);
                if (picture.isInterlaced)
                {
                    EXPECT_EQ(film.fieldOrder, isTopFirst ? AV_FIELD_TT : AV_FIELD_BB);
                }
            };
            for (const Settings& chain : {Settings{}, SuperResolution})
                jobs.push_back({order + ".ts", order + signal + std::to_string(chain.size()),
                                Fine + chain +
                                    Settings{{Video::SignalType, WideFromUtf8("SignalType." + signal).c_str()},
                                             {Video::Deinterlacing, L"Deinterlacing.InterpolateAdaptive"}},
                                Shown(check)});
        }
    }
    RunMpegJobs(folder, jobs);
}

TEST(PictureStages, KeepFieldsMovingForwardsWherePicturesAreRepeated)
{
    const MediaFolder folder;
    std::vector<Job> jobs;
    for (const std::string order : {"tff", "bff"})
    {
        folder.Make(order + ".ts", MovingFields(order));
        const auto check = [=](const Film& film) {
            // 15 pictures at 25 a second last 0.6 s, and 0.6 x 29.97 is about 18. So three
            // pictures more are needed than the source has.
            EXPECT_EQ(film.pictures.size(), 18u);
            // Holds the place of the bar for each field in the order of showing: for "tff" the top
            // field 0 and then the bottom field 1, for "bff" the other way round.
            std::vector<LONG> places;
            for (const Picture& picture : film.pictures)
                places.insert(places.end(), {FindBar(picture, order == "bff"), FindBar(picture, order == "tff")});
            // Equal neighbours pass, so a field may be shown again, but showing a whole picture
            // twice would give places such as 0, 4, 0, 4 and go backwards. The 18 pictures have 36
            // fields for 30 places, so six fields are repeats.
            EXPECT_TRUE(std::ranges::is_sorted(places)) << testing::PrintToString(places);
            EXPECT_EQ(std::set(places.begin(), places.end()).size(), 30u); // no field is lost
        };
        for (const std::wstring method : {L"None", L"Standard"})
            jobs.push_back({order + ".ts", order + Utf8FromWide(method),
                            Fine + Settings{{Video::FrameRate, 29.97},
                                            {Video::SignalType, L"SignalType.PassThrough"},
                                            {Video::FramerateConversion, (L"FramerateConversion." + method).c_str()}},
                            Shown(check)});
    }
    RunMpegJobs(folder, jobs);
}

TEST(PictureStages, NeverGetAPictureBeyondThePixelLimit)
{
    const MediaFolder folder;
    for (const char* name : {"1.png", "3.png"})
        folder.Make(name, "-f lavfi -i color=s=64x64 -frames:v 1 -pix_fmt monob");
    // 10016 x 10016 is a little more than 100 million pixels. One bit per pixel keeps the making
    // of it cheap.
    folder.Make("2.png", "-f lavfi -i color=white:s=10016x10016 -frames:v 1 -pix_fmt monob");
    // Copied without decoding, so the large picture stands between two small ones in a single
    // stream and its size shows up in the middle of the film.
    folder.Make("film.mov", "-i " + folder.Path("%d.png") + " -c copy");
    RunMpegJobs(folder, {{"film.mov", "film.mpg", {}, Shown([](const Film& film) {
                              ASSERT_EQ(film.pictures.size(), 3u);
                              // The large picture is white and its neighbours are black. Black
                              // here shows that the white one wasn't used, while the count of
                              // three shows that its place in time was kept.
                              ExpectColor(film.pictures[1].At(0.5, 0.5), Black);
                          })}});
}

TEST(PictureStages, LeaveTheClientsProfileOpen)
{
    const MediaFolder folder;
    folder.Make("small.mkv", "-f lavfi -i color=s=64x48:d=0.1");
    folder.Make("large.mkv", "-f lavfi -i color=s=126x100:d=0.1");
    CComPtr<IKMTranscoderProfileGeneric> profile;
    // The first job finds no profile yet and fetches its own; the later ones are given that same
    // object. So the jobs have to be set up in the order of the list.
    const auto share = [&](Conversions& conversions, LONG file) {
        const auto option = conversions.Option<IKMTranscoderOptionGenericProfile>(KMT_OPTION_GENERICPROFILE, {file});
        EXPECT_EQ(profile ? option->SetProfile(profile) : option->GetProfile(&profile), S_OK);
    };
    const auto hasSize = [](int width, int height) {
        return Shown([=](const Film& film) {
            EXPECT_EQ(std::pair(film.pictures[0].width, film.pictures[0].height), std::pair(width, height));
        });
    };
    folder.Make("too large.mkv", "-f lavfi -i color=s=3840x2160 -frames:v 1 -preset ultrafast");
    // If the first job left its size in the shared profile, the second would come out as 64 x 48
    // too. 126 x 100 goes to the nearest multiples of 16, 128 x 96, and 3840 x 2160 is reduced to
    // 2048 x 1152, which is 16:9 as well.
    RunMpegJobs(folder, {{"small.mkv", "small.mpg", {}, hasSize(64, 48), share},
                         {"large.mkv", "large.mpg", {}, hasSize(128, 96), share},
                         {"too large.mkv", "too large.mpg", {}, hasSize(2048, 1152), share}});
}
} // namespace
