// Photos of which a part is missing.
#include "Media/StillPicture.h"
#include "Support/FakeStreams.h"
#include "Support/Tools.h"

namespace
{
constexpr char Detailed[] = "-f lavfi -i testsrc2=s=320x240 -frames:v 1 ";
// A drawing that fills its upper third, on the colour that a reader also fills missing parts with.
constexpr char MostlyPlain[] =
    "-f lavfi -i testsrc2=s=320x240:d=0.04 -frames:v 1 -vf "
    "\"drawbox=y=80:c=white:t=fill,split[a][b];[a]palettegen=reserve_transparent=0[p];[b][p]paletteuse=dither=none\" ";

// Of the photo's first so many percent; null when it is refused.
FramePtr Load(const std::string& photo, size_t percent)
{
    FramePtr picture;
    const HRESULT hr = Media::LoadPicture(StreamWith(photo.substr(0, photo.size() * percent / 100)), &picture);
    EXPECT_EQ(SUCCEEDED(hr), picture != nullptr);
    return picture;
}

TEST(StillPicture, OfAJpegOrGifMostMustBeThereAndOfOthersAll)
{
    const struct
    {
        const char* name;
        std::string arguments;
        std::vector<size_t> taken, refused; // percent
    } cases[] = {
        {"photo.jpg", Detailed, {100, 90, 60}, {30, 1}}, {"photo.gif", Detailed, {100, 90, 60}, {30, 1}},
        {"plain.gif", MostlyPlain, {100, 99}, {10}},     {"photo.png", Detailed, {100}, {99, 60}},
        {"photo.bmp", Detailed, {100}, {99, 60}},        {"photo.tif", Detailed, {100}, {60}},
    };
    const MediaFolder folder;
    for (const auto& [name, arguments, taken, refused] : cases)
    {
        const std::string photo = ReadBytes(folder.Make(name, arguments));
        const FramePtr whole = Load(photo, 100);
        ASSERT_TRUE(whole) << name;
        for (const size_t percent : taken)
        {
            SCOPED_TRACE(name + std::to_string(percent));
            const FramePtr picture = Load(photo, percent);
            ASSERT_TRUE(picture);
            const ptrdiff_t row = 100;
            EXPECT_EQ(
                memcmp(picture->data[0] + row * picture->linesize[0], whole->data[0] + row * whole->linesize[0], 320),
                0);
        }
        for (const size_t percent : refused)
            EXPECT_FALSE(Load(photo, percent)) << name << percent;
    }
}
} // namespace
