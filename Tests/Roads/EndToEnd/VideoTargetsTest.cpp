// Films of all kinds into video files, the way a client does it.
#include "Support/Conversions.h"
#include "Support/FlashAndBeep.h"

#include "Interfaces/KMTProfileProperties.h"
#include "Support/DisplayMatrix.h"
#include "Support/MediaGraph.h"
#include "Support/PictureSubtitles.h"
#include "Support/ProcessState.h"

#include <algorithm>
#include <ctime>
#include <memory>

namespace
{
namespace General = KMTGeneralProperty;
namespace Video = KMTVideoProperty;

// The rows below hold pointers to these arrays, and TakeEverySource tells MKV from MP4 by
// comparing such a pointer with Mkv. A row that spelled the same text out again would therefore
// not count as MKV.
constexpr wchar_t Mp4[] = L"{90000001-E965-440D-9C3E-E04704629F99}", Mkv[] = L"{90000005-E965-440D-9C3E-E04704629F99}",
                  Mov[] = L"{A0000001-E965-440D-9C3E-E04704629F99}", Avi[] = L"{80000004-E965-440D-9C3E-E04704629F99}";

// One source film with what is expected of its conversions. The defaults describe the plain test
// film with one sound, so a row names just what differs, and the InMkv fields serve where the two
// containers report different things.
struct SourceRow
{
    const char* name;
    // Null keeps the film out of the common ffmpeg run. That is the case for turned.mp4, which is
    // copied from avc.mkv afterwards.
    const char* options; // inputs: 0 picture, 1 and 2 sounds, 3 text, 4 picture subtitles
    int width = 96, height = 80;
    // Shape of the picture as shown, not as stored: 96 / 80 = 1.2 with square pixels, but 1.2 * 40
    // / 27 = 16 / 9 for the stretched pixels of mpeg2.mpg.
    double aspect = 1.2;
    const char* more = "aac"; // the streams behind the picture, in MP4 and in MKV
    // Null means the same streams as in MP4. A value also marks the film as one with subtitles,
    // because the test counts them only where this is set.
    const char* moreInMkv = nullptr;
    // In the order of the streams behind the picture. The same German sound is "deu" when read
    // from MP4 and "ger" when read from MKV, hence the second field.
    const char* languages = "und";
    const char* languagesInMkv = nullptr;
    // Height at which red is looked for on the left side; blue is looked for on the right at 1 -
    // redY. Turning the picture left brings the upper left corner down, so turned.mp4 has 0.75.
    double redY = 0.25; // of the corner
    // 1.6 s at 25 pictures a second. changing_rate.mkv keeps one in three of the 11 pictures from
    // 0.6 s to 1 s, those numbered 15, 18, 21 and 24, so 40 - 7 = 33 are left. late_picture.mp4
    // loses the 5 pictures before 0.2 s.
    size_t pictures = 40;
};
// The place of a row is also the place of its job list in TakeEverySource. odd.mkv is stored as 97
// x 81 and still expects the default 96 x 80, as the encoded pictures get even sides.
constexpr SourceRow Sources[] = {
    {.name = "avc.mkv", .options = "-map 0 -map 1 -c:v libx264 -c:a aac"},
    {.name = "hevc.mp4", .options = "-map 0 -map 1 -c:v libx265 -x265-params log-level=none -c:a ac3"},
    {.name = "mpeg4.avi", .options = "-map 0 -map 1 -c:v mpeg4 -c:a libmp3lame"},
    {.name = "mpeg2.mpg",
     .options = "-map 0 -map 1 -vf setsar=40/27,setfield=tff -c:v mpeg2video -flags +ilme+ildct -b:v 2M -c:a mp2",
     .aspect = 16 / 9.},
    {.name = "mpeg2.ts", .options = "-map 0 -map 1 -c:v mpeg2video -b:v 2M -c:a ac3"},
    {.name = "recording.wtv", .options = "-map 0 -map 1 -c:v mpeg2video -b:v 2M -c:a mp2"},
    {.name = "vp9.webm", .options = "-map 0 -map 1 -c:v libvpx-vp9 -deadline realtime -cpu-used 8 -c:a libopus"},
    {.name = "changing_rate.mkv",
     .options = "-map 0 -map 1 -vf \"select='not(between(t,0.6,1)*mod(n,3))'\" -fps_mode vfr -c:v libx264",
     .pictures = 33},
    {.name = "turned.mp4", .options = nullptr, .width = 80, .height = 96, .aspect = 1 / 1.2, .redY = 0.75},
    {.name = "odd.mkv", .options = "-map 0 -map 1 -vf pad=97:81 -pix_fmt yuvj444p -c:v libx264"},
    {.name = "mute.mkv", .options = "-map 0 -c:v libx264", .more = "", .languages = ""},
    {.name = "late_sound.mkv", .options = "-map 0 -map 1 -af atrim=0.2 -c:v libx264 -c:a libvorbis"},
    {.name = "late_picture.mp4", .options = "-map 0 -map 1 -vf trim=0.2 -c:v libx264", .pictures = 35},
    {.name = "two_sounds.mkv",
     .options = "-map 0 -map 1 -map 2 -c:v libx264 -c:a:0 ac3 -c:a:1 flac -metadata:s:a:0 language=ger -metadata:s:a:1 "
                "language=fre",
     .more = "aac aac",
     .languages = "deu fra",
     .languagesInMkv = "ger fre"},
    {.name = "texts.mkv",
     .options =
         "-map 0 -map 1 -map 3 -map 3 -c:v libx264 -c:s:0 srt -c:s:1 ass -metadata:s:s:0 language=ger -metadata:s:s:1 "
         "language=ita",
     .more = "aac mov_text mov_text",
     .moreInMkv = "aac subrip ass",
     .languages = "und deu ita",
     .languagesInMkv = "und ger ita"},
    {.name = "pictures.mkv",
     .options =
         "-map 0 -map 1 -map 4 -map 3 -c:v libx264 -c:s:0 copy -c:s:1 srt -metadata:s:s:0 language=ger -metadata:s:s:1 "
         "language=ita",
     .more = "aac mov_text",
     .moreInMkv = "aac hdmv_pgs_subtitle subrip",
     .languages = "und ita",
     .languagesInMkv = "und ger ita"},
};
struct TargetRow
{
    // Appended to the whole name of the source, as in "avc.mkv.hevc.mp4", so that no two
    // conversions write to the same file.
    const char* extension;
    const wchar_t* container;
    const wchar_t* encoding;
    // Name under which the finished film reports its picture stream. It comes first in the list of
    // codecs.
    const char* codec;
};
// Three encodings in two containers, which makes six conversions for a source.
constexpr TargetRow Targets[] = {
    {".avc.mp4", Mp4, L"Encoding.Video.Avc", "h264"},      {".hevc.mp4", Mp4, L"Encoding.Video.Hevc", "hevc"},
    {".mpeg4.mp4", Mp4, L"Encoding.Video.Mpeg4", "mpeg4"}, {".avc.mkv", Mkv, L"Encoding.Video.Avc", "h264"},
    {".hevc.mkv", Mkv, L"Encoding.Video.Hevc", "hevc"},    {".mpeg4.mkv", Mkv, L"Encoding.Video.Mpeg4", "mpeg4"},
};

// Zeros ask for the size and rate of the source. It stands first in the sums of settings below,
// and a row that sets a Width of 160 after it relies on the later entry prevailing.
const Settings AsSource{{Video::Width, 0}, {Video::Height, 0}, {Video::FrameRate, 0.0}};

// Runs each pairing of Sources and Targets. There is one job list per source, and all lists are
// started before the first is waited for, so that they can overlap. The films are examined after
// the list of their source has ended.
TEST(VideoTargets, TakeEverySource)
{
    // Declared before the conversions, so it is destroyed after them and the files outlast the
    // jobs that use them.
    const MediaFolder folder;
    // The stream is a temporary that closes at the end of the statement, so the text is complete
    // on the disk before ffmpeg opens it. It stands from 0.2 s to 1 s.
    std::ofstream(folder.Path("text.srt")) << "1\n00:00:00,200 --> 00:00:01,000\nOne\n";
    std::ofstream(folder.Path("pictures.sup")) << MakeBluRaySubtitle(0.2, 1);
    std::string outputs;
    // Collects the outputs for a single ffmpeg run. Options apply to the output path that follows
    // them, so they have to come before the path.
    for (const SourceRow& source : Sources)
    {
        if (source.options)
            outputs += std::string(source.options) + " '" + folder.Path(source.name) + "' ";
    }
    // The order of the inputs gives them the numbers that the -map options in Sources use: the
    // picture is 0, the two sounds are 1 and 2, the text is 3 and the picture subtitles are 4.
    // With "-v error" a successful run prints nothing, hence the comparison with an empty text.
    ASSERT_EQ(RunTool("ffmpeg -nostdin -v error " + std::string(TestPicture) + Sound + Sound + "-i '" +
                      folder.Path("text.srt") + "' -i '" + folder.Path("pictures.sup") + "' " + outputs),
              "");
    // Needs avc.mkv from the run above. The pictures are copied as 96 x 80 and just the display
    // matrix says that they are to be shown turned, so the conversion has to turn them itself to
    // arrive at 80 x 96.
    SetDisplayMatrix(folder.Make("turned.mp4", "-i '" + folder.Path("avc.mkv") + "' -c copy"), TurnedLeft);

    // Held by pointer, so that a list which is already running stays at its address while the
    // vector grows.
    std::vector<std::unique_ptr<Conversions>> conversions;
    for (const SourceRow& source : Sources)
    {
        conversions.push_back(std::make_unique<Conversions>());
        for (const TargetRow& target : Targets)
        {
            ASSERT_EQ(conversions.back()->Add(folder.WidePath(source.name), KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
                                              folder.WidePath(source.name + std::string(target.extension)),
                                              AsSource + Settings{{General::KDProfileType, target.container},
                                                                  {Video::Encoding, target.encoding}}),
                      S_OK);
        }
        conversions.back()->Start();
    }
    for (const SourceRow& source : Sources)
    {
        // The index comes from the address of the row, which works because the loop variable is a
        // reference into Sources and the lists were added in the same order. Wait gives one result
        // per target, and no film may be opened before it returns.
        EXPECT_EQ(conversions[static_cast<size_t>(&source - Sources)]->Wait(),
                  std::vector<std::string>(std::size(Targets), "Finished"))
            << source.name;
        for (const TargetRow& target : Targets)
        {
            SCOPED_TRACE(source.name + std::string(target.extension));
            const Film film(folder.Path(source.name + std::string(target.extension)));
            const bool isMkv = target.container == Mkv;
            // Pictures as subtitles have a place in MKV but not in MP4, so pictures.mkv has two
            // subtitle streams in one and a single one in the other.
            const char* const more = isMkv && source.moreInMkv ? source.moreInMkv : source.more;
            // The space is left out where nothing follows the picture: "h264 aac" for avc.mkv, but
            // plain "h264" for mute.mkv.
            EXPECT_EQ(film.codecs, target.codec + std::string(*more ? " " : "") + more);
            EXPECT_EQ(film.languages, isMkv && source.languagesInMkv ? source.languagesInMkv : source.languages);
            // Ends the test on a wrong number, since front() on an empty vector would be
            // undefined.
            ASSERT_EQ(film.pictures.size(), source.pictures);
            const Picture& first = film.pictures.front();
            EXPECT_EQ(first.width, source.width);
            EXPECT_EQ(first.height, source.height);
            // The tolerance also covers odd.mkv, whose own shape is 97 / 81 = 1.198.
            EXPECT_NEAR(film.aspect, source.aspect, 0.02);
            // Two opposite corners are enough to notice a picture that is turned or mirrored: red
            // at (0.2, 0.25) and blue at (0.8, 0.75), or at 0.75 and 0.25 for turned.mp4.
            ExpectColor(first.At(0.2, source.redY), Red);
            ExpectColor(first.At(0.8, 1 - source.redY), Blue);
            ExpectInStep(film);
            // The sources flash first at 0.4 s, so this leaves room for about one picture of 0.04
            // s.
            EXPECT_LT(film.Flashes()[0], 0.441); // no more in front than the sources have
            // With one sound in front, the spaces count the subtitles: "aac mov_text mov_text" has
            // 2. "aac aac" has a space as well, but its moreInMkv is null, which makes the product
            // 0.
            const auto subtitles = std::ranges::count(std::string_view(more), ' ') * (source.moreInMkv != nullptr);
            EXPECT_EQ(std::ssize(film.texts), subtitles);
            EXPECT_EQ(film.showsTexts, subtitles == 2); // by the first one, for which MP4 may have no place
            for (const auto& [time, text] : film.texts)
            {
                // Texts are compared by their words. Picture subtitles appear here by their size,
                // 40 by 16.
                EXPECT_TRUE(text == "One" || text == "40x16") << text;
                // The subtitles begin at 0.2 s and the first flash comes at 0.4 s. Measuring from
                // the flash keeps the check independent of a shift of the whole film.
                EXPECT_NEAR(time, film.Flashes()[0] - 0.2, 0.03);
            }
        }
    }
}

// What a client sets is seen in the film.
TEST(VideoTargets, FollowProfileAndOptions)
{
    const MediaFolder folder;
    // Begins together with the first flash at 0.4 s, which "external.mkv" relies on. It ends at 1
    // s, beyond the range that "middle.mp4" cuts out.
    std::ofstream(folder.Path("text.srt")) << "1\n00:00:00,400 --> 00:00:01,000\n####\n";
    folder.Make("mark.png", "-f lavfi -i color=0x00ff00:s=8x8 -frames:v 1");
    // Default source of the cases. The languages and the title tell the two sounds apart, so that
    // the cases which drop, reorder or add streams can see which one went where.
    folder.Make("film.mkv", std::string(TestPicture) + Sound + Sound +
                                "-map 0 -map 1 -map 2 -c:v libx264 -qp 4 -metadata:s:a:0 language=ger "
                                "-metadata:s:a:1 language=fre -metadata:s:a:1 title=Comments");
    // The noise changes from picture to picture, which gives the encoders enough to spend a set
    // bitrate on and the noise filter something to remove. The low -qp keeps it from being
    // smoothed away here already.
    folder.Make("noise.mkv", std::string(TestPicture) + "-vf noise=alls=12:allf=t -c:v libx264 -qp 4");
    // With a single keyframe, and without an index.
    folder.Make("stream.ts", std::string(TestPicture) + Sound + "-c:v libx264 -c:a aac");
    // The picture begins a little later than the sound.
    folder.Make("slow.mkv", std::string(TestPicture) + Sound + "-vf fps=12.5 -c:v libx264 -c:a libmp3lame -ar 44100");
    // The two fields of a picture show different things.
    folder.Make("fields.mkv", "-f lavfi -i color=black:s=96x80:r=50:d=1 -vf \"drawbox=c=white:t=fill:enable="
                              "'mod(n,2)',interlace=scan=bff:lowpass=0\" -c:v libx264 -x264-params bff=1 -qp 4");
    // Same fields as above in a container that does not announce them.
    folder.Make("untold.avi", "-i '" + folder.Path("fields.mkv") + "' -c:v mpeg4 -flags +ildct -qscale 1");

    // Players take the colours of a large picture for others than those of a small one, where the file doesn't tell.
    folder.Make("large.mkv", std::string(TestPicture) + "-vf scale=1280:720:out_color_matrix=bt709,setsar=1 "
                                                        "-frames:v 2 -c:v libx264 -preset ultrafast");

    // The text stands until 1 s, longer than the part that "middle.mp4" takes.
    folder.Make("texts.mkv", std::string(TestPicture) + "-i '" + folder.Path("text.srt") + "' -c:v libx264 -c:s srt");
    // Small enough for other colours than those that players expect when it stands upright.
    folder.Make("lying.mp4", std::string(TestPicture) + "-vf scale=640:360,setsar=1 -frames:v 2 -c:v libx264");
    // Stored as 640 x 360 and shown as 360 x 640.
    SetDisplayMatrix(folder.Make("turned.mp4", "-i '" + folder.Path("lying.mp4") + "' -c copy"), TurnedLeft);
    // With the top field first, the even lines are grey and the odd ones red. "cropped_fields.mp4"
    // depends on this.
    folder.Make("red_fields.mkv", "-f lavfi -i \"color=0x808080:s=96x80:r=50:d=0.4,drawbox=c=red:t=fill:enable="
                                  "'mod(n,2)'\" -vf interlace=lowpass=0 -c:v libx264 -x264-params tff=1 -qp 4");
    // A recording that goes on in another size.
    folder.Make("large.ts", std::string(TestPicture) + "-c:v libx264");
    // The offset of 1.6 s makes the times go on where large.ts ends. A key picture comes after 5
    // pictures, that is 0.2 s, so a start within this part finds one close by.
    folder.Make("small.ts", std::string(TestPicture) + "-vf scale=64:48 -c:v libx264 -g 5 -output_ts_offset 1.6");
    // Transport streams can be joined byte by byte. The result changes from 96 x 80 to 64 x 48 in
    // the middle of one stream.
    std::ofstream(folder.Path("sizes.ts"), std::ios::binary)
        << std::ifstream(folder.Path("large.ts"), std::ios::binary).rdbuf()
        << std::ifstream(folder.Path("small.ts"), std::ios::binary).rdbuf();

    // One conversion: what goes in, what is set and what the film must look like. The loops at the
    // end of the test add all rows to a single list, run it once and then call the checks.
    struct Case
    {
        // Also the name of the target, whose ending decides the container.
        const char* name;
        const char* source = "film.mkv";
        // Put behind AsSource and the container, so a row can override both.
        Settings settings;
        // Gets the number of its file in the list, because options are addressed by it. It runs
        // after the file was added and before the list starts. By default it does nothing.
        std::function<void(Conversions&, LONG)> prepare = [](Conversions&, LONG) {};
        // Has no default. A row without it would throw when its empty function is called.
        std::function<void(const Film&)> check;
    };
    // Builds a prepare function that keeps the start by value, as it is called long after startsAt
    // has returned. Times count in units of 100 ns: 3'300'000 is 0.33 s, which falls between two
    // pictures of 0.04 s.
    const auto startsAt = [](LONGLONG start) {
        return [start](Conversions& conversions, LONG file) {
            conversions.Option<IKMTranscoderOptionRange>(KMT_OPTION_RANGE, {file})->SetRange(start, -1);
        };
    };
    // Mean difference between lines in the red values at column 50 (150 / 3) of the middle
    // picture. Black and white lines in turn give 79 * 255 / 80 = 251, an even area gives 0. The
    // picture has to be wider than 50 and the film must not be empty.
    const auto contrast = [](const Film& film) { // between neighbouring lines
        int sum = 0;
        const Picture& picture = film.pictures[film.pictures.size() / 2];
        for (int y = 1; y < picture.height; ++y)
            sum += std::abs(picture.rgb[static_cast<size_t>(y * picture.width * 3 + 150)] -
                            picture.rgb[static_cast<size_t>((y - 1) * picture.width * 3 + 150)]);
        return sum / picture.height;
    };
    // In bytes. The bitrate cases expect 400000 bits a second * 1.6 s / 8 = 80000.
    const auto size = [&](const char* name) { return std::filesystem::file_size(folder.Path(name)); };
    constexpr std::array Black{0, 0, 0};
    // The place of a row becomes the number of its file. The lambdas capture the folder and the
    // helpers above by reference, which is enough because they are called within this test.
    const Case cases[] = {
        {.name = "letterbox.mp4",
         .settings = {{Video::Width, 160}, {Video::Height, 80}, {Video::AspectRatioX, 2}, {Video::AspectRatioY, 1}},
         .check =
             [&](const Film& film) {
                 // At a height of 80 the film is 96 wide, which leaves 32 columns, or 0.2 of the
                 // width, on each side. So 0.1 and 0.9 fall into the bars and 0.3 into the
                 // picture.
                 const Picture& picture = film.pictures[0];
                 EXPECT_EQ(picture.width, 160);
                 EXPECT_EQ(picture.height, 80);
                 EXPECT_NEAR(film.aspect, 2, 0.01);
                 ExpectColor(picture.At(0.1, 0.2), Black);
                 ExpectColor(picture.At(0.3, 0.2), Red);
                 ExpectColor(picture.At(0.9, 0.2), Black);
             }},
        {.name = "stretched.mp4",
         .settings = {{Video::Width, 160},
                      {Video::Height, 80},
                      {Video::AspectRatioX, 2},
                      {Video::AspectRatioY, 1},
                      {Video::FramePlacement, L"FramePlacement.Stretch"}},
         .check = [&](const Film& film) { ExpectColor(film.pictures[0].At(0.05, 0.2), Red); }},
        {.name = "small.mp4",
         .source = "large.mkv",
         .settings = {{Video::Width, 128}},
         .check =
             [&](const Film& film) {
                 // Only the width was set. The height follows from the source: 128 * 720 / 1280 =
                 // 72.
                 EXPECT_EQ(film.pictures[0].height, 72);
                 ExpectColor(film.pictures[0].At(0.1, 0.1), Red);
                 ExpectColor(film.pictures[0].At(0.9, 0.9), Blue);
             }},
        {.name = "second_size.mp4",
         .source = "sizes.ts",
         .settings = {{Video::Encoding, L"Encoding.Video.Mpeg4"}},
         .prepare = startsAt(23'000'000),
         .check =
             [&](const Film& film) {
                 // The start at 2.3 s lies 0.7 s into the smaller part. Both corners must show
                 // their colours, so that part has to fill the picture.
                 ExpectColor(film.pictures[0].At(0.1, 0.1), Red);
                 ExpectColor(film.pictures[0].At(0.9, 0.9), Blue);
             }},
        {.name = "upright.mp4",
         .source = "turned.mp4",
         .check =
             [&](const Film& film) {
                 // The longer side now stands upright, and the red corner has gone from the upper
                 // left to the lower left.
                 EXPECT_EQ(film.pictures[0].height, 640);
                 ExpectColor(film.pictures[0].At(0.2, 0.8), Red);
                 ExpectColor(film.pictures[0].At(0.8, 0.2), Blue);
             }},
        {.name = "rate12.mp4",
         .settings = {{Video::FrameRate, 12.5}},
         .check =
             [&](const Film& film) {
                 // 1.6 s * 12.5 = 20.
                 EXPECT_EQ(film.pictures.size(), 20u);
                 ExpectInStep(film);
             }},
        {.name = "rate60.mkv",
         .settings = {{Video::FrameRate, 59.94}},
         .check =
             [&](const Film& film) {
                 // 1.6 s * 59.94 = 95.9, so the last picture is not cut off.
                 EXPECT_EQ(film.pictures.size(), 96u);
                 ExpectInStep(film);
             }},
        {.name = "part.mp4", .prepare = startsAt(3'300'000), .check = [](const Film& film) { ExpectInStep(film); }},
        {.name = "part_of_stream.mkv",
         .source = "stream.ts",
         .settings = {{Video::FrameRate, 50.0}},
         .prepare = startsAt(3'300'000),
         .check = [](const Film& film) { ExpectInStep(film); }},
        {.name = "bitrate.mp4",
         .source = "noise.mkv",
         .settings = {{Video::BitrateMode, L"BitrateMode.Average"}, {Video::Bitrate, 400000}},
         .check = [&](const Film&) { EXPECT_NEAR(size("bitrate.mp4"), 80000, 20000); }},
        {.name = "passes.mp4",
         .source = "noise.mkv",
         .settings = {{Video::BitrateMode, L"BitrateMode.Average"},
                      {Video::Bitrate, 400000},
                      {General::EncodingPass, 2}},
         .check = [&](const Film&) { EXPECT_NEAR(size("passes.mp4"), 80000, 8000); }},
        {.name = "passes.avi", // pictures are counted
         .source = "noise.mkv",
         .settings = {{Video::BitrateMode, L"BitrateMode.Constant"},
                      {Video::Bitrate, 400000},
                      {General::EncodingPass, 2}},
         .check =
             [&](const Film& film) {
                 EXPECT_EQ(film.codecs, "h264");
                 EXPECT_EQ(film.pictures.size(), 40u);
                 EXPECT_NEAR(size("passes.avi"), 85000, 15000);
             }},
        {.name = "gop.mp4",
         .settings = {{Video::MaxGopSize, 8}},
         .check =
             [&](const Film& film) {
                 size_t last = 0;
                 for (size_t i = 0; i < film.pictures.size(); ++i)
                 {
                     last = film.pictures[i].type == 'I' ? i : last;
                     EXPECT_LT(i - last, 8u);
                 }
             }},
        {.name = "b_pictures.mkv",
         .settings = {{Video::BiPrediction, 1}, {Video::MaxConsecutiveBFrames, 4}},
         .check =
             [&](const Film& film) {
                 // One letter per picture. A run of four B pictures must occur, to show that the
                 // setting is used, and a run of five must not, to show that it is a limit.
                 std::string types;
                 for (const Picture& picture : film.pictures)
                     types += picture.type;
                 EXPECT_NE(types.find("BBBB"), types.npos) << types;
                 EXPECT_EQ(types.find("BBBBB"), types.npos) << types;
             }},
        {.name = "blocks.mkv",
         .settings = {{Video::Encoding, L"Encoding.Video.Hevc"},
                      {Video::Deblocking, 0},
                      {Video::MaxReferenceFrames, 16}, // what the container's other codecs allow
                      {Video::Threads, 64}},
         .check =
             [&](const Film&) { // the encoder notes its settings in the film
                 // Searched as raw bytes, without decoding. The spaces make it match a whole
                 // option.
                 std::ifstream file(folder.Path("blocks.mkv"), std::ios::binary);
                 const std::string bytes(std::istreambuf_iterator<char>(file), {});
                 EXPECT_NE(bytes.find(" no-deblock "), bytes.npos);
             }},
        {.name = "fields.mp4",
         .source = "fields.mkv",
         .settings = {{Video::SignalType, L"SignalType.PassThrough"}},
         .check =
             [&](const Film& film) {
                 // Passed through, the fields stay woven into each other: the lines keep
                 // alternating between black and white, and the order of the fields is still told.
                 EXPECT_TRUE(film.pictures[0].isInterlaced);
                 EXPECT_EQ(film.fieldOrder, AV_FIELD_BB);
                 EXPECT_GT(contrast(film), 200);
             }},
        {.name = "untold.mp4", // that it is interlaced, before the pictures come
         .source = "untold.avi",
         .check =
             [&](const Film& film) {
                 // Without a signal type in the settings, the film comes out progressive, and the
                 // stripes between the lines must be gone as well.
                 EXPECT_FALSE(film.pictures[0].isInterlaced);
                 EXPECT_LT(contrast(film), 20);
             }},
        {.name = "bottom_first.mp4", // the white field comes second, so it moves from the odd lines to the even ones
         .source = "fields.mkv",
         .settings = {{Video::SignalType, L"SignalType.BottomFieldFirst"}},
         .check =
             [&](const Film& film) {
                 const Picture& picture = film.pictures[5];
                 // Red value at column 50, as in contrast. Looking at two neighbouring lines shows
                 // which of the fields has the white, which contrast alone can't tell.
                 const auto line = [&](int y) { return picture.rgb[static_cast<size_t>(y * picture.width * 3 + 150)]; };
                 EXPECT_GT(line(40), 200);
                 EXPECT_LT(line(41), 50);
             }},
        {.name = "deinterlaced.mp4",
         .source = "fields.mkv",
         .settings = {{Video::SignalType, L"SignalType.Progressive"},
                      {Video::Deinterlacing, L"Deinterlacing.InterpolateAdaptive"}},
         .check =
             [&](const Film& film) {
                 EXPECT_FALSE(film.pictures[0].isInterlaced);
                 EXPECT_LT(contrast(film), 20);
             }},
        {.name = "blended.mp4",
         .source = "fields.mkv",
         .settings = {{Video::SignalType, L"SignalType.Progressive"}, {Video::Deinterlacing, L"Deinterlacing.Blend"}},
         .check = [&](const Film& film) { EXPECT_LT(contrast(film), 20); }},
        {.name = "cropped.mp4",
         .prepare =
             [](Conversions& conversions, LONG file) {
                 // The first number cuts lines from the top and the second columns from the left:
                 // 80 - 40 = 40 high and 96 - 16 = 80 wide. Blue close to the upper left corner
                 // shows that the red upper half is what was cut.
                 conversions.Option<IKMTranscoderOptionCrop>(KMT_OPTION_CROP, {file})->SetCropRect(40, 16, 0, 0);
             },
         .check =
             [&](const Film& film) {
                 EXPECT_EQ(film.pictures[0].width, 80);
                 EXPECT_EQ(film.pictures[0].height, 40);
                 ExpectColor(film.pictures[0].At(0.1, 0.1), Blue);
             }},
        {.name = "cropped_fields.mp4",
         .source = "red_fields.mkv",
         .settings = {{Video::SignalType, L"SignalType.Progressive"},
                      {Video::Deinterlacing, L"Deinterlacing.InterpolateAdaptive"}},
         .prepare =
             [](Conversions& conversions, LONG file) {
                 // Where colour is stored with half the lines, two lines of the picture are one
                 // line of colour. Cutting them before the fields are taken apart would swap the
                 // colours of the fields and tint the grey one red.
                 conversions.Option<IKMTranscoderOptionCrop>(KMT_OPTION_CROP, {file})->SetCropRect(2, 0, 0, 0);
             },
         .check =
             [&](const Film& film) {
                 ExpectColor(film.pictures[5].At(0.5, 0.5), {128, 128, 128});
             }},
        {.name = "marked.mp4",
         .prepare =
             [&](Conversions& conversions, LONG file) {
                 const auto option = conversions.Option<IKMTranscoderOptionWatermark>(KMT_OPTION_WATERMARK, {file});
                 CComPtr<IStream> picture;
                 SHCreateStreamOnFileW(folder.WidePath("mark.png").c_str(), STGM_READ, &picture);
                 EXPECT_EQ(option->put_Bitmap(picture), S_OK);
                 EXPECT_EQ(option->put_Position(64, 48, 16, 16), S_OK);
                 EXPECT_EQ(option->put_Enabled(VARIANT_TRUE), S_OK);
             },
         .check =
             [&](const Film& film) {
                 for (const Picture* picture : {&film.pictures.front(), &film.pictures.back()})
                 {
                     ExpectColor(picture->At(0.75, 0.7), {0, 255, 0});
                     ExpectColor(picture->At(0.75, 0.9), Blue);
                 }
             }},
        {.name = "subtitled.mp4",
         .prepare =
             [&](Conversions& conversions, LONG file) {
                 const auto option = conversions.Option<IKMTranscoderOptionSubtitle>(KMT_OPTION_SUBTITLE, {file});
                 // The 200 delays the text by 0.2 s, from 0.4 s to 0.6 s at its beginning and from
                 // 1 s to 1.2 s at its end.
                 EXPECT_EQ(option->AddSubtitleFile(CComBSTR(folder.WidePath("text.srt")), 0, 0, 200, 0, 0), S_OK);
                 EXPECT_EQ(option->SetFontColor(0xFFFF00), S_OK);
                 // On a picture 80 lines high this comes to 80 * 250 / 576, about 35 lines.
                 EXPECT_EQ(option->SetFontSize(250), S_OK); // of 576
                 EXPECT_EQ(option->SetSubtitleEnabled(VARIANT_TRUE), S_OK);
             },
         .check =
             [&](const Film& film) {
                 for (const Picture& picture : film.pictures)
                 {
                     int yellow = 0;
                     // Counts the pixels with much red and green and little blue, three bytes at a
                     // time.
                     for (size_t i = 0; i < picture.rgb.size(); i += 3)
                         yellow += picture.rgb[i] > 180 && picture.rgb[i + 1] > 180 && picture.rgb[i + 2] < 120;
                     // Counted from the first picture, because the film may not begin at 0.
                     const double time = picture.time - film.pictures[0].time;
                     // Compares two truths, so a text that stays too long fails just like one that
                     // is missing. The bounds lie 0.01 s before 0.6 and 1.2, so that the picture
                     // at 0.60 has the text and the one at 1.20 no longer does.
                     EXPECT_EQ(yellow > 20, time > 0.59 && time < 1.19) << time << " " << yellow;
                 }
             }},
        {.name = "external.mkv",
         .prepare =
             [&](Conversions& conversions, LONG file) {
                 const auto option = conversions.Option<IKMTranscoderOptionSubtitle>(KMT_OPTION_SUBTITLE, {file});
                 // Becomes a stream of its own behind the two sounds instead of being drawn into
                 // the pictures. No delay is given, so the text begins with the first flash.
                 EXPECT_EQ(option->AddSubtitleStream(1, CComBSTR(folder.WidePath("text.srt")), CComBSTR(L"spa"), 0, 0,
                                                     0, 0, 0),
                           S_OK);
             },
         .check =
             [&](const Film& film) {
                 EXPECT_EQ(film.codecs, "h264 aac aac subrip");
                 EXPECT_EQ(film.languages, "ger fre spa");
                 ASSERT_EQ(film.texts.size(), 1u);
                 EXPECT_EQ(film.texts[0].second, "####");
                 EXPECT_NEAR(film.texts[0].first, film.Flashes()[0], 0.01);
             }},
        {.name = "pieces.avi", // without times
         .settings = {{Video::Encoding, L"Encoding.Video.Mpeg4"}, {KMTAudioProperty::Encoding, L"Encoding.Audio.Mp3"}},
         .check =
             [&](const Film& film) {
                 EXPECT_EQ(film.codecs, "mpeg4 mp3 mp3");
                 ExpectInStep(film);
             }},
        {.name = "fast.avi",
         .settings = {{Video::Encoding, L"Encoding.Video.Mpeg4"},
                      {KMTAudioProperty::Encoding, L"Encoding.Audio.Mp3"},
                      {Video::FrameRate, 119.88}},
         .check =
             [&](const Film& film) {
                 // 1.6 s * 119.88 = 191.8.
                 EXPECT_EQ(film.pictures.size(), 192u);
                 ExpectInStep(film);
             }},
        {.name = "slow.avi",
         .source = "slow.mkv",
         .settings = {{Video::Encoding, L"Encoding.Video.Mpeg4"}, {KMTAudioProperty::Encoding, L"Encoding.Audio.Mp3"}},
         .check = [](const Film& film) { ExpectInStep(film); }},
        {.name = "grey.mp4",
         .settings = {{Video::Saturation, -256}, {Video::Luminance, 64}},
         .check =
             [&](const Film& film) {
                 // Equal red and blue mean that the colour is gone; the lower bound on green sees
                 // to it that the picture was brightened as well.
                 const std::array color = film.pictures[0].At(0.5, 0.8);
                 EXPECT_NEAR(color[0], color[2], 3);
                 EXPECT_GT(color[1], 75);
             }},
        {.name = "noisy.mp4",
         .source = "noise.mkv",
         .settings = {{Video::EncodingQuality, 1.0}},
         .check = [&](const Film& film) { EXPECT_GT(contrast(film), 5); }},
        {.name = "quiet.mp4",
         .source = "noise.mkv",
         .settings = {{Video::EncodingQuality, 1.0}, {Video::DenoiseStrength, 100}},
         .check = [&](const Film& film) { EXPECT_LT(contrast(film), 4); }},
        {.name = "chapters.mkv",
         .prepare =
             [&](Conversions& conversions, LONG file) {
                 const auto option = conversions.Option<IKMTranscoderOptionChapters>(KMT_OPTION_CHAPTERS, {file});
                 option->AddChapter(CComBSTR(L"One"), CComBSTR(L""), 0, 0);
                 option->AddChapter(CComBSTR(L"Two"), CComBSTR(L""), 10'000'000, 0);
             },
         .check =
             [&](const Film& film) {
                 ASSERT_EQ(film.chapters.size(), 2u);
                 EXPECT_EQ(film.chapters[0].second, "One");
                 EXPECT_EQ(film.chapters[1].second, "Two");
                 EXPECT_NEAR(film.chapters[1].first, 1, 0.05);
             }},
        {.name = "middle.mp4",
         .source = "texts.mkv",
         .prepare =
             [&](Conversions& conversions, LONG file) {
                 // From 0.2 s to 0.8 s. The second number is the end and not the length, as the
                 // expected 0.6 s shows.
                 conversions.Option<IKMTranscoderOptionRange>(KMT_OPTION_RANGE, {file})->SetRange(2'000'000, 8'000'000);
                 conversions.Option<IKMTranscoderOptionChapters>(KMT_OPTION_CHAPTERS, {file})
                     ->AddChapter(CComBSTR(L"Two"), CComBSTR(L""), 6'000'000, 0);
             },
         .check =
             [&](const Film& film) {
                 EXPECT_NEAR(film.length, 0.6, 0.05); // though the text stands longer
                 // Only "Two" was added, yet another chapter is expected in front of it, for the
                 // time from the beginning. "Two" itself moves with the start of the range: 0.6 -
                 // 0.2 = 0.4 s.
                 ASSERT_EQ(film.chapters.size(), 2u);
                 EXPECT_EQ(film.chapters[1].second, "Two");
                 EXPECT_NEAR(film.chapters[1].first, 0.4, 0.01);
             }},
        {.name = "second_sound.mkv",
         .prepare =
             [&](Conversions& conversions, LONG file) {
                 // Stream 1 is the German sound, behind the picture. Without it the French one
                 // remains and must keep its title.
                 conversions.Option<IKMTranscoderOptionUseItem>(KMT_OPTION_USEITEM, {file, 1})->SetUseItem(0);
             },
         .check =
             [&](const Film& film) {
                 EXPECT_EQ(film.languages, "fre");
                 EXPECT_EQ(film.names, "Comments");
             }},
        {.name = "other_order.mov",
         .prepare =
             [&](Conversions& conversions, LONG file) {
                 // A place behind that of the other sound, so the German one comes last.
                 conversions.Option<IKMTranscoderOptionSetOrder>(KMT_OPTION_SETORDER, {file, 1})->SetOrder(5);
             },
         .check = [&](const Film& film) { EXPECT_EQ(film.languages, "fra deu"); }},
    };
    // A single list for all the cases, so each option has to reach the right file among many.
    Conversions conversions;
    for (const Case& row : cases)
    {
        // Equals the number that the list gives the file, because files are added in the order of
        // the rows and a failed Add ends the test.
        const auto file = static_cast<LONG>(&row - cases);
        const std::string_view name = row.name;
        // Names with other endings, here "mp4", fall through to MP4.
        const wchar_t* const container = name.ends_with("mkv")   ? Mkv
                                         : name.ends_with("avi") ? Avi
                                         : name.ends_with("mov") ? Mov
                                                                 : Mp4;
        ASSERT_EQ(conversions.Add(folder.WidePath(row.source), KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
                                  folder.WidePath(row.name),
                                  AsSource + Settings{{General::KDProfileType, container}} + row.settings),
                  S_OK)
            << row.name;
        // Has to follow Add, since before that there is no file with this number.
        row.prepare(conversions, file);
    }
    EXPECT_EQ(conversions.Run(), std::vector<std::string>(std::size(cases), "Finished"));
    for (const Case& row : cases)
    {
        SCOPED_TRACE(row.name);
        const Film film(folder.Path(row.name));
        // The checks take pictures[0] and the middle picture without looking, so an empty film
        // must stop here.
        ASSERT_FALSE(film.pictures.empty());
        row.check(film);
    }
}

// Both streams pause in the middle.
std::string MakePause(const MediaFolder& folder, const std::string& film, int seconds)
{
    // Packets after 800 ms are moved back by the given seconds; MKV counts in milliseconds. Sound
    // and picture get the same expression, or they would fall out of step. The inner quotes keep
    // its commas from being taken for separators.
    const std::string times = "setts=ts='TS+if(gt(TS,800)," + std::to_string(seconds * 1000) + ",0)'";
    return folder.Make("pause.mkv", "-i '" + film + "' -c copy -bsf:v \"" + times + "\" -bsf:a \"" + times + "\"");
}

// What can be read is converted, but a film without a picture is no film.
TEST(VideoTargets, MakeTheBestOfDamagedFilms)
{
    // Makes a set of films with one kind of damage each and converts them one after another to the
    // same target, which has to be gone again before the next.
    const MediaFolder folder;
    // Without B pictures the packets are stored in the order in which they are shown, so MakePause
    // cuts at one clear place. A key picture comes every 10 pictures, or 0.4 s.
    const std::string film =
        folder.Make("film.mkv", std::string(TestPicture) + Sound + "-c:v libx264 -bf 0 -g 10 -c:a flac");
    // Type 5 in H.264 is the key picture. What is left refers to pictures that are not there.
    folder.Make("no_key_pictures.mkv", "-i '" + film + "' -c copy -bsf:v filter_units=remove_types=5");
    // The picture ends after 0.5 s while the sound goes on to 1.6 s. A start at 1 s therefore
    // meets sound alone, and 0.6 s of it.
    folder.Make("short_picture.mkv", std::string(TestPicture) + Sound + "-vf trim=end=0.5 -c:v libx264");
    MakePause(folder, film, 60);
    std::filesystem::copy_file(film, folder.Path("half.mkv"));
    // Cuts the file in the middle of its data, as a broken download would be.
    std::filesystem::resize_file(folder.Path("half.mkv"), std::filesystem::file_size(film) / 2);
    // Reads the whole file, lets the function change it in place and writes it back. The reading
    // stream has closed by the time the file is opened again.
    const auto damage = [&](const std::string& path, const std::function<void(std::string&)>& change) {
        std::string bytes(std::filesystem::file_size(path), 0);
        std::ifstream(path, std::ios::binary).read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
        change(bytes);
        std::ofstream(path, std::ios::binary) << bytes;
    };
    // Behind the four letters come 4 bytes of version and flags, 4 bytes for a common size and
    // then the number of pictures, highest byte first. So + 15 is its lowest byte, and as 40 fits
    // into it, the number becomes 0. The first such table belongs to the picture.
    damage(folder.Make("no_pictures.mp4", "-i '" + film + "' -c:v copy -c:a aac"),
           [](std::string& bytes) { bytes.at(bytes.find("stsz") + 15) = 0; }); // how many there are
    // After version and count, the first place is at + 12 and the second at + 16. Setting the
    // highest byte of the second to 0x40 makes it point about 1 GiB into a small file, while the
    // other pieces stay readable.
    damage(folder.Make("lost_piece.mp4", "-i '" + film + "' -c:v copy -c:a aac"),
           [](std::string& bytes) { bytes.at(bytes.find("stco") + 16) = 0x40; }); // a place behind the end
    // A single piece comes an hour later.
    damage(folder.Make("leap.flv", "-i '" + film + "' -c:v copy -c:a aac"), [](std::string& bytes) {
        // The file header has 9 bytes, and the first length field behind it another 4.
        size_t tag = 13;
        // Skips 40 pieces and goes on to the next one with sound, type 8. A piece takes 11 bytes
        // of header, its data and 4 bytes of length, hence 15. The two lower bytes of the size are
        // enough for pieces under 64 KiB, and the casts keep a char above 127 from counting as
        // negative.
        for (int i = 0; i < 40 || bytes.at(tag) != 8; ++i)
            tag += 15 + static_cast<BYTE>(bytes.at(tag + 2)) * 256u + static_cast<BYTE>(bytes.at(tag + 3));
        // The highest of the three time bytes: 0x400000 ms is about 70 minutes.
        bytes.at(tag + 4) = 0x40;
    });
    const struct
    {
        const char* source;
        double start;
        const char* result;
        double length = 0; // 0: any
    } cases[] = {
        {"half.mkv", 0, "Finished"},
        {"half.mkv", 1.5, "Failed 6"}, // behind its end
        {"no_key_pictures.mkv", 0, "Failed 6"},
        {"no_pictures.mp4", 0, "Failed 6"},
        {"short_picture.mkv", 1, "Finished", 0.6}, // only sound goes on so long
        {"lost_piece.mp4", 0, "Finished", 1.6},
        {"leap.flv", 0, "Finished", 1.6},
        {"pause.mkv", 0, "Finished", 61.6},
    };
    for (const auto& row : cases)
    {
        SCOPED_TRACE(row.source);
        {
            Conversions conversions;
            ASSERT_EQ(conversions.Add(folder.WidePath(row.source), KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
                                      folder.WidePath("target.mp4"), AsSource, row.start),
                      S_OK);
            EXPECT_EQ(conversions.Run(), std::vector<std::string>{row.result});
        } // ends when the job has cleaned up
        // Rows that fail have no length and no film that could be opened.
        if (row.length)
        {
            EXPECT_NEAR(Film(folder.Path("target.mp4")).length, row.length, 0.1);
        }
        // remove tells whether there was a file. So a finished job must have left one and a failed
        // job none, and the next row starts without a target.
        EXPECT_EQ(std::filesystem::remove(folder.Path("target.mp4")), std::string_view(row.result) == "Finished");
    }
}

// Players of bare pictures and of streams go by the pictures' own header, others by the container's.
TEST(VideoTargets, TellTheFilmsRateAndShapeInBothHeaders)
{
    const MediaFolder folder;
    const std::wstring film =
        WideFromUtf8(folder.Make("film.mkv", "-f lavfi -i testsrc2=s=64x48:r=24000/1001:d=1,setsar=3/2"));
    // The target has the same name in each round and no ending, so the container comes from the
    // settings alone.
    for (const GUID& container : {KMTContainer::Mp4, KMTContainer::Mkv, KMTContainer::Avi, KMTContainer::Flv})
    {
        Conversions conversions;
        const std::string target = folder.Path("target");
        conversions.Add(film, KMT_PROFILETYPE_KAVODIGITAL_GENERIC, WideFromUtf8(target),
                        FilmAsSource(container) + Settings{{Video::Encoding, KMTVideoEncoding::Avc}});
        EXPECT_EQ(conversions.Run(), std::vector<std::string>{"Finished"});
        if (container != KMTContainer::Flv) // its header has no place for it
        {
            // Without this option ffprobe would also look into the pictures and could fill in a
            // shape that the container does not have.
            EXPECT_EQ(AskAbout(target, "stream=sample_aspect_ratio -nofind_stream_info"), "3:2");
        }
        // Copying into a bare stream strips the container, so what is found there can only come
        // from the header of the pictures.
        const std::string bare = folder.Make("bare.h264", "-i '" + target + "' -c copy");
        for (const std::string& path : {target, bare})
            EXPECT_EQ(AskAbout(path, "stream=sample_aspect_ratio,r_frame_rate"), "3:2,24000/1001");
    }
}

TEST(VideoTargets, KeepTheirBitrateWherePicturesComeUnevenly)
{
    const MediaFolder folder;
    // Pictures come just in the first 5 of every 20 seconds, which is 15 s out of 45. An encoder
    // that reckons with pictures instead of time would spend about a third of the bitrate.
    folder.Make("lecture.mp4", "-f lavfi -i \"testsrc2=s=320x180:r=25:d=45,noise=alls=25:allf=t,"
                               "select='lt(mod(t,20),5)'\" -fps_mode vfr -crf 18");
    const struct
    {
        const wchar_t* type;
        const char* target;
        Settings settings;
    } cases[] = {
        {KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
         "hevc.mp4",
         {{Video::Encoding, L"Encoding.Video.Hevc"},
          {Video::BitrateMode, KMTBitrateMode::Average},
          {Video::FrameRate, 0.0},
          {KMTGeneralProperty::EncodingPass, 2}}},
        {KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
         "mpeg4.mp4",
         {{Video::Encoding, L"Encoding.Video.Mpeg4"},
          {Video::BitrateMode, KMTBitrateMode::Average},
          {Video::FrameRate, 0.0}}},
        {KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC, "a.wmv", {}},
    };
    Conversions conversions;
    // Taken by value, so that the bitrate can be appended to a copy while the rows stay constant.
    for (auto [type, target, settings] : cases)
    {
        settings.push_back({Video::Bitrate, 300000});
        ASSERT_EQ(conversions.Add(folder.WidePath("lecture.mp4"), type, folder.WidePath(target), settings), S_OK);
    }
    EXPECT_EQ(conversions.Run(), std::vector<std::string>(std::size(cases), "Finished"));
    // Measured over the whole length of the file, pauses included, with a quarter of tolerance
    // either way.
    for (const auto& row : cases)
        EXPECT_NEAR(std::stod(AskAbout(folder.Path(row.target), "format=bit_rate")), 300000, 75000) << row.target;
}

TEST(VideoTargets, EndAtOnceWhereTheyAreCancelledWithinAStill)
{
    const MediaFolder folder;
    // The picture ends after 0.2 s and the sound after 240 s, so nearly the whole film is one
    // still.
    folder.Make("film.mp4", "-f lavfi -i testsrc2=s=1920x1080:d=0.2 -f lavfi -i sine=d=240");
    for (const auto& [profile, target] :
         {std::pair{KMT_PROFILETYPE_KAVODIGITAL_GENERIC, "a.mp4"}, {KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC, "a.wmv"}})
    {
        Conversions conversions;
        ASSERT_EQ(conversions.Add(folder.WidePath("film.mp4"), profile, folder.WidePath(target)), S_OK);
        conversions.Start();
        // Makes sure that the job is at work. Cancelling earlier would test just the start.
        conversions.WaitForProgress();
        // clock counts the processor time of the process, so the limit is on the work still done
        // after cancelling. AreCancelledAtOnce measures the time that passes instead.
        const std::clock_t before = std::clock();
        EXPECT_EQ(conversions.Cancel(), S_OK);
        EXPECT_LT(std::clock() - before, 3 * CLOCKS_PER_SEC) << target;
    }
}

// Between two passes there is a temporary file, whose disk may be another one than the target's.
TEST(VideoTargets, TellThatTemporaryFilesHaveNoRoom)
{
    const MediaFolder folder;
    folder.Make("film.mkv", std::string(TestPicture) + "-c:v libx264");
    Conversions conversions;
    for (const wchar_t* const encoding : {L"Encoding.Video.Avc", L"Encoding.Video.Hevc", L"Encoding.Video.Mpeg4"})
        ASSERT_EQ(conversions.Add(folder.WidePath("film.mkv"), KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
                                  folder.WidePath(Utf8FromWide(encoding) + ".mp4"),
                                  AsSource + Settings{{Video::Encoding, encoding},
                                                      {Video::BitrateMode, L"BitrateMode.Average"},
                                                      {Video::Bitrate, 100000},
                                                      {General::EncodingPass, 2}}),
                  S_OK);
    // Set up after the film is made and the jobs are added, so it applies to what the jobs write.
    // It ends with the test.
    const FileSizeLimit full(100);
    EXPECT_EQ(conversions.Run(), std::vector<std::string>(3, "Failed " + std::to_string(KMT_Error_NotEnoughSpace)));
}

// As a settings dialog over a running list has it.
TEST(VideoTargets, FollowChangesUntilTheirTurnComes)
{
    const MediaFolder folder;
    // 8 s * 25 = 200 pictures, the number that the first film must still have at the end.
    folder.Make("film.mkv", "-f lavfi -i testsrc2=s=320x240:r=25:d=8 -c:v libx264 -preset ultrafast");
    Conversions conversions;
    for (const char* const name : {"first.mkv", "second.mkv"})
        ASSERT_EQ(conversions.Add(folder.WidePath("film.mkv"), KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
                                  folder.WidePath(name), AsSource + Settings{{General::KDProfileType, Mkv}}),
                  S_OK);
    conversions.Start();
    // From here on the first file has begun and the second has not, which is the state that the
    // rest of the test needs.
    conversions.PauseOnceBegun();
    // Both files get the same changes. They come too late for the first and in time for the
    // second.
    for (const LONG file : {0, 1})
    {
        CComPtr<IKMTranscoderProfileGeneric> profile;
        // The profile is changed where it is and not handed back, so this works only because the
        // job shares the object.
        conversions.Option<IKMTranscoderOptionGenericProfile>(KMT_OPTION_GENERICPROFILE, {file})->GetProfile(&profile);
        EXPECT_EQ(SetProperty(profile, Video::Encoding, L"Encoding.Video.Mpeg4"), S_OK);
        conversions.Option<IKMTranscoderOptionRange>(KMT_OPTION_RANGE, {file})->SetRange(0, 10'000'000);
    }
    EXPECT_EQ(conversions->Resume(), S_OK);
    EXPECT_EQ(conversions.Wait(), std::vector<std::string>(2, "Finished"));
    const Film first(folder.Path("first.mkv")), second(folder.Path("second.mkv"));
    // The first film keeps its old encoding and full length; the second has the new encoding and 1
    // s * 25 = 25 pictures.
    EXPECT_EQ(std::pair(first.codecs, first.pictures.size()), std::pair(std::string("h264"), size_t{200}));
    EXPECT_EQ(std::pair(second.codecs, second.pictures.size()), std::pair(std::string("mpeg4"), size_t{25}));
}

// What was there before is there again, and nothing else.
TEST(VideoTargets, LeaveNothingWhenCancelled)
{
    const MediaFolder folder;
    folder.Make("film.mkv", "-f lavfi -i testsrc2=s=320x240:r=25:d=60 -c:v libx264 -preset ultrafast");
    // A folder of its own, so that the source does not show up among the names that are checked.
    std::filesystem::create_directory(folder.Path("out"));
    const OwnTemporaryFiles temporaryFiles;
    for (const wchar_t* const encoding : {L"Encoding.Video.Avc", L"Encoding.Video.Hevc"})
    {
        // With two passes there are files between the passes to clean up as well, not just the
        // unfinished target.
        for (const int passes : {1, 2})
        {
            // An earlier film under the name of the target. Its 7 bytes are how the test
            // recognises it after the job was cancelled.
            std::ofstream(folder.Path("out/a.mkv")) << "earlier";
            Conversions conversions;
            ASSERT_EQ(conversions.Add(folder.WidePath("film.mkv"), KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
                                      folder.WidePath("out/a.mkv"),
                                      AsSource + Settings{{General::KDProfileType, Mkv},
                                                          {Video::Encoding, encoding},
                                                          {Video::BitrateMode, L"BitrateMode.Average"},
                                                          {Video::Bitrate, 100000},
                                                          {General::EncodingPass, passes}}),
                      S_OK);
            conversions.Start();
            conversions.WaitForProgress();
            EXPECT_EQ(conversions.Cancel(), S_OK);
            // Cancel alone does not give the results. The folder is looked at after Wait, when the
            // job has reported its end.
            EXPECT_EQ(conversions.Wait(), std::vector<std::string>{"Aborted"});
            EXPECT_EQ(NamesIn(folder.Path("out")), std::vector<std::string>{"a.mkv"});
            EXPECT_EQ(std::filesystem::file_size(folder.Path("out/a.mkv")), 7u);
            EXPECT_EQ(temporaryFiles.Count(), 0);
        }
    }
}

// Here the target is a link, to a device or to a file that does not exist yet. Cancelling must
// leave the link in place.
TEST(VideoTargets, LeaveLinksAndDevicesWhenCancelled)
{
    const MediaFolder folder;
    folder.Make("film.mkv", "-f lavfi -i testsrc2=s=320x240:r=25:d=60 -c:v libx264 -preset ultrafast");
    std::filesystem::create_directory(folder.Path("out"));
    for (const char* const leadsTo : {"/dev/null", "nothing yet"})
    {
        std::filesystem::create_symlink(leadsTo, folder.Path("out/a.mkv"));
        Conversions conversions;
        ASSERT_EQ(conversions.Add(folder.WidePath("film.mkv"), KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
                                  folder.WidePath("out/a.mkv"), AsSource + Settings{{General::KDProfileType, Mkv}}),
                  S_OK);
        conversions.Start();
        conversions.WaitForProgress();
        EXPECT_EQ(conversions.Cancel(), S_OK);
        EXPECT_EQ(conversions.Wait(), std::vector<std::string>{"Aborted"});
        // The second link leads to a name in this same folder, so the list would also show a file
        // that was made through it and left behind.
        EXPECT_EQ(NamesIn(folder.Path("out")), std::vector<std::string>{"a.mkv"});
        // Removes the link itself and not what it leads to. The next create_symlink would fail if
        // it were still there.
        std::filesystem::remove(folder.Path("out/a.mkv"));
    }
}

// Hours of silence and of one picture take long to encode.
TEST(VideoTargets, AreCancelledAtOnce)
{
    const MediaFolder folder;
    const std::string film = folder.Make("film.mkv", std::string(TestPicture) + Sound + "-c:v libx264 -bf 0 -c:a flac");
    // At 25 pictures a second, the pause alone has to be filled with 3'500 * 25 = 87500 pictures,
    // along with its silence.
    MakePause(folder, film, 3'500);
    Conversions conversions;
    ASSERT_EQ(conversions.Add(folder.WidePath("pause.mkv"), KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
                              folder.WidePath("target.mp4"), AsSource + Settings{{Video::FrameRate, 25.0}}),
              S_OK);
    conversions.Start();
    conversions.WaitForProgress();
    const DWORD before = GetTickCount();
    EXPECT_EQ(conversions.Cancel(), S_OK);
    EXPECT_EQ(conversions.Wait(), std::vector<std::string>{"Aborted"});
    // Covers Cancel and Wait together. The unsigned difference stays right even when the tick
    // count wraps around in between.
    EXPECT_LT(GetTickCount() - before, 5000u);
}
} // namespace
