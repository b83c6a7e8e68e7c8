// Which pictures of a film have a place at another rate.
#include "Media/EvenPictures.h"

#include <gtest/gtest.h>

#include <vector>

namespace
{
// What comes out at 25 a second of pictures that come at these 60ths.
std::vector<int> Take(const std::vector<int>& times)
{
    Media::EvenPictures even({25, 1}, 0, {60, 1});
    std::vector<int> taken;
    const auto takeAll = [&] {
        while (const FramePtr picture = even.Take())
            taken.push_back(picture->quality);
    };
    for (const int time : times)
    {
        FramePtr picture = Media::NewFrame();
        picture->format = AV_PIX_FMT_YUV420P;
        picture->width = picture->height = 16;
        Media::Check(av_frame_get_buffer(picture.get(), 0));
        picture->pts = picture->quality = time;
        even.Put(std::move(picture), {1, 60}, false);
        takeAll();
    }
    even.End(ToMediaTime(times.back() + 1, {1, 60}));
    takeAll();
    return taken;
}
} // namespace

TEST(EvenPictures, OfAFastFilmKeepTheirTimeWhereTheFirstStandsForLonger)
{
    EXPECT_EQ(Take({0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13}), (std::vector{1, 3, 5, 8, 10, 13}));
    EXPECT_EQ(Take({0, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13}), (std::vector{0, 3, 5, 8, 10, 13}));
}
