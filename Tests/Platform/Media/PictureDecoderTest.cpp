/*
 * Sends short films made with ffmpeg through the demuxer and the picture decoder, and checks what
 * comes out. One helper opens a film, seeks, feeds its units to the decoder and gives the
 * decoder's result, while the test's receiver gets the pictures. The receivers cut the memory once
 * decoding has begun, keep the last picture, or count. Changes within a film come from joining the
 * bytes of two, lost beginnings from cutting them.
 */
#include "Media/MediaFile.h"
#include "Media/StreamDecoders.h"
#include "Support/ProcessState.h"
#include "Support/Tools.h"

#include <optional>

namespace Media
{
namespace
{
HRESULT DecodePictures(const std::string& path, const StreamDecoder::Receiver& receive, REFERENCE_TIME position = 0)
{
    CComPtr<IStream> stream;
    CComPtr<IByteReader> reader;
    EXPECT_EQ(OpenFileStream(WideFromUtf8(path), &stream), S_OK);
    EXPECT_EQ(CreateStreamReader(stream, &reader), S_OK);
    MediaFile film([](unsigned) { return true; });
    EXPECT_EQ(film.Open(reader), S_OK);
    EXPECT_EQ(film.Seek(position), S_OK);
    PictureDecoder decoder(film.Describe(film.GetFacts().streams[0]), receive);
    HRESULT hr = S_OK;
    MediaUnit unit;
    // A result other than S_OK ends the loop before another unit is read, and End is then left
    // out, so the test sees the first failure. The index is not looked at, as each film here has a
    // single stream.
    for (unsigned index = 0; hr == S_OK && film.Read(&index, &unit) == S_OK;)
        hr = unit ? decoder.Put(std::move(unit)) : S_OK;
    return hr == S_OK ? decoder.End() : hr;
}
} // namespace

// The codec library leaves such pictures out, and says nothing. Here those of another size need new memory.
TEST(PictureDecoder, FailsWithoutMemoryForAPicture)
{
    const MediaFolder folder;
    for (const char* const name : {"small.h264", "large.h264"})
        folder.Make(name, std::string("-f lavfi -i testsrc=d=2:s=") + (*name == 's' ? "64x48" : "96x64"));
    const std::string path =
        folder.Write("film.h264", ReadBytes(folder.Path("small.h264")) + ReadBytes(folder.Path("large.h264")));
    std::optional<MemoryLimit> limit;
    const HRESULT hr = DecodePictures(path, [&](FramePtr, AVRational) {
        // Set at the first picture only, when decoding of the small ones is already under way.
        if (!limit)
            limit.emplace(1 << 20); // less than new pictures take
        return S_OK;
    });
    // Lifted before the check, whose message needs memory if it fails.
    limit.reset();
    EXPECT_EQ(hr, E_OUTOFMEMORY);
}

// Wider ones than the container or the film's beginning tells get bars above and below, wherever decoding begins.
TEST(PictureDecoder, ShowsPicturesThatChangeTheirShapeInTheirOwn)
{
    const MediaFolder folder;
    // The same 720x576 pixels are shown as 768x576 with 16/15, which is 4:3, and as 1024x576 with
    // 64/45, which is 16:9.
    const auto make = [&](const char* name, const char* aspect, const char* seconds, const char* codec) {
        return ReadBytes(folder.Make(name, std::string("-f lavfi -i color=white:s=720x576:r=25:d=") + seconds +
                                               " -pix_fmt yuv420p -vf setsar=" + aspect + " -c:v " + codec));
    };
    const std::string tape =
        folder.Write("film.dv", make("a.dv", "16/15", "2", "dvvideo") + make("b.dv", "64/45", "2", "dvvideo"));
    const std::string copy = folder.Make("film.mkv", "-i '" + tape + "' -c copy");
    constexpr char Codec[] = "libx264 -preset ultrafast"; // for whose order the library decodes some pictures first
    folder.Write("short.ts", make("a.ts", "16/15", "0.2", Codec) + make("b.ts", "64/45", "2", Codec));
    const std::string shortPart = folder.Make("short.mkv", "-i '" + folder.Path("short.ts") + "' -c copy -aspect 4:3");
    // Positions count 100 ns: 30'000'000 is 3 s, within the wide half that begins at 2 s.
    for (const auto& [film, position] : {std::pair(tape, 0), {tape, 30'000'000}, {copy, 30'000'000}, {shortPart, 0}})
    {
        FramePtr last;
        const auto keep = [&](FramePtr picture, AVRational) {
            last = std::move(picture);
            return S_OK;
        };
        ASSERT_EQ(DecodePictures(film, keep, position), S_OK);
        ASSERT_TRUE(last);
        EXPECT_LT(last->data[0][20 * last->linesize[0] + 360], 30) << film << " " << position;
        EXPECT_GT(last->data[0][288 * last->linesize[0] + 360], 200) << film << " " << position;
    }
}

// What comes before the first keyframe lacks others, and would be grey. Without any keyframe it is all that there is.
TEST(PictureDecoder, BeginsARecordingOfHevcWithAWholePicture)
{
    const MediaFolder folder;
    // Of 100 pictures with a keyframe at each 25th, a cut between 25 and 50 leaves the 50 from the
    // next keyframe on. With intra refresh about three fifths of the 100 are left.
    for (const auto& [keys, fewest, most] :
         {std::tuple("keyint=25:min-keyint=25:scenecut=0", 50, 74), {"keyint=25:intra-refresh=1", 60, 64}})
    {
        const std::string film = ReadBytes(folder.Make(
            "film.ts",
            std::string("-f lavfi -i color=white:s=320x240:r=25:d=4 -c:v libx265 -x265-params log-level=error:") +
                keys));
        int count = 0, white = 0;
        const auto look = [&](const FramePtr& picture, AVRational) {
            white += picture->data[0][0] > 200;
            ++count;
            return S_OK;
        };
        // Rounded down to whole transport packets of 188 bytes: of 1000 bytes, 400 would become
        // 376.
        const std::string part = film.substr(film.size() * 2 / 5 / 188 * 188);
        EXPECT_EQ(DecodePictures(folder.Write("part.ts", part), look), S_OK);
        EXPECT_GE(count, fewest);
        EXPECT_LE(count, most);
        // Pictures that are not white pass only in the case without keyframes, told by its 60.
        EXPECT_TRUE(white == count || fewest == 60) << count - white;
    }
}
} // namespace Media
