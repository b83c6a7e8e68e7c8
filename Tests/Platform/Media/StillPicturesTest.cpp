// What an encoder gets of pictures that stand for long.
#include "Media/PictureChain.h"
#include "Support/Tools.h"

#include <vector>

namespace
{
constexpr AVRational Ticks{1, 25};

class StillPictures : public testing::Test
{
protected:
    // Pictures of these lengths, one behind the other; gives those that come out.
    std::vector<FramePtr> Encode(const std::vector<int64_t>& lengths, bool isInterlaced = false)
    {
        // Both the chain and Ticks run at 25 a second, so a length of 1 is one picture at the
        // film's rate and 1500 is a minute.
        Media::PictureChain chain({}, {25, 1}, FilmPace{{25, 1}});
        std::vector<FramePtr> taken;
        int64_t time = 0;
        for (const int64_t length : lengths)
        {
            const FramePtr picture = Media::NewFrame();
            picture->format = AV_PIX_FMT_YUV420P;
            picture->width = picture->height = 16;
            Media::Check(av_frame_get_buffer(picture.get(), 0));
            for (int y = 0; y < 16; ++y) // the fields differ
                memset(picture->data[0] + ptrdiff_t{y} * picture->linesize[0], y % 2 ? 200 : 50, 16);
            Media::SetFields(*picture, isInterlaced, true);
            // None of the pictures taken may keep this type; the keyframe test expects I, P or
            // NONE.
            picture->pict_type = AV_PICTURE_TYPE_B; // the source's
            picture->pts = time;
            Media::Duration(*picture) = length;
            time += length;
            EXPECT_EQ(chain.Put(picture.get(), Ticks), S_OK);
            // One long picture can yield many, so the chain is emptied after each Put.
            for (FramePtr next; chain.Take(&next) == S_OK;)
                taken.push_back(std::move(next));
        }
        int64_t end = 0;
        for (const FramePtr& picture : taken)
        {
            // Each picture has to begin where the one before it ended, and the sum has to match
            // the input: splitting may leave neither gaps nor overlaps.
            EXPECT_EQ(picture->pts, end);
            end += Media::Duration(*picture);
        }
        EXPECT_EQ(end, time);
        return taken;
    }
};

TEST_F(StillPictures, ComeAtTheFilmsRateForAMinuteBehindMotionAndThenOnceASecond)
{
    constexpr int64_t Minute = 60 * 25;
    const std::vector<int64_t> film(50, 1);
    const auto count = [&](std::vector<int64_t> lengths) { return static_cast<double>(Encode(lengths).size()); };
    // An hour is 3600 seconds: 250 pictures cover the first 10 at 25 a second, the other 3590
    // seconds get one each.
    EXPECT_NEAR(count({60 * Minute}), 250 + 3590, 5); // a song
    std::vector<int64_t> parts = film;
    parts.insert(parts.end(), {Minute, Minute, 20, 2 * Minute}); // as decoders give them out
    // The 50 moving pictures are followed by a minute at full rate, 1500. What remains, 20 ticks
    // and two times a minute or more, is about 180 seconds at one a second; the new pictures in
    // between do not start the full rate again.
    EXPECT_NEAR(count(parts), 50 + 1500 + 180, 10);
}

TEST_F(StillPictures, BeginWithAKeyframeAndDoNotTremble)
{
    const std::vector<FramePtr> pictures = Encode({1, 1, 100, 1, 1}, true);
    ASSERT_EQ(pictures.size(), 104u);
    for (size_t i = 0; i < pictures.size(); ++i)
    {
        EXPECT_EQ(pictures[i]->pict_type, i == 2 || i == 102 ? AV_PICTURE_TYPE_I
                                          : i > 2 && i < 102 ? AV_PICTURE_TYPE_P
                                                             : AV_PICTURE_TYPE_NONE);
        // Row 4 is even and holds 50 in the source. Finding 200 there means it now shows the odd
        // lines, so that a standing picture does not flicker between its fields; the first one,
        // the keyframe, still has both.
        EXPECT_EQ(pictures[i]->data[0][4 * pictures[i]->linesize[0]], i > 2 && i < 102 ? 200 : 50) << i;
    }
}
} // namespace
