// The film that shows whether picture and sound stay together, as inputs of the codec libraries' tool.
#pragma once

#include "Support/Film.h"

// A picture with a red corner at its upper left. It turns white when a beep sets in, near the start and near the end.
inline constexpr char TestPicture[] = "-f lavfi -i \"color=0x204060:s=96x80:r=25:d=1.6,drawbox=w=48:h=40:c=red:t=fill,"
                                      "drawbox=c=white:t=fill:enable='between(t,0.4,0.519)+between(t,1.2,1.319)'\" ";
inline constexpr char Sound[] =
    "-f lavfi -i \"aevalsrc='0.7*sin(2*PI*1000*t)*(between(t,0.4,0.52)+between(t,1.2,1.32))':"
    "s=48000:d=1.6\" ";
inline constexpr double Interval = 0.8;

// Names and options of films whose pictures come at other rates, or don't begin with the sound.
inline constexpr std::pair<const char*, const char*> UnevenFilms[] = {
    {"15.mkv", "-vf fps=15"},
    {"24.mp4", "-vf fps=24000/1001"},
    {"60.mkv", "-vf fps=60"},
    {"changing.mkv", "-vf \"select='not(between(t,0.6,1)*mod(n,3))'\" -fps_mode vfr"},
    {"late picture.mkv", "-vf trim=0.2"},
    {"late sound.mkv", "-af atrim=0.213"},
};

inline void ExpectInStep(const Film& film, double interval = Interval)
{
    const std::vector<double> flashes = film.Flashes();
    ASSERT_EQ(flashes.size(), 2u);
    EXPECT_NEAR(flashes[1] - flashes[0], interval, 0.03);
    for (const auto& [stream, beeps] : film.beeps)
    {
        ASSERT_EQ(beeps.size(), 2u);
        for (size_t i = 0; i < 2; ++i)
            EXPECT_NEAR(beeps[i], flashes[i], 0.02);
    }
}
inline void ExpectColor(const std::array<int, 3>& color, const std::array<int, 3>& expected)
{
    for (size_t i = 0; i < 3; ++i)
        EXPECT_NEAR(color[i], expected[i], 12) << "channel " << i;
}
inline constexpr std::array Red{255, 0, 0}, Blue{0x20, 0x40, 0x60};

// The box around what is bright, in pixels.
inline RECT FindBright(const Picture& picture, int firstLine = 0, int lineStep = 1)
{
    RECT box{picture.width, picture.height, 0, 0};
    for (int y = firstLine; y < picture.height; y += lineStep)
    {
        for (int x = 0; x < picture.width; ++x)
        {
            if (picture.rgb[static_cast<size_t>((y * picture.width + x) * 3 + 1)] > 128)
                box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x + 1),
                       std::max(box.bottom, y + 1)};
        }
    }
    return box;
}

// A bar that moves to the right, by 4 pixels from field to field: 15 pictures of MPEG-2. order: "tff" or "bff".
inline std::string MovingFields(const std::string& order)
{
    return "-f lavfi -i \"color=s=160x96:r=50:d=0.6,format=gray,geq='255*between(X,4*N,4*N+16)',format=yuv420p,"
           "interlace=lowpass=0:scan=" +
           order + "\" -vf setfield=" + order + " -flags +ilme+ildct -c:v mpeg2video -q:v 2";
}
// Where it stands in the top (0) or the bottom field (1).
inline LONG FindBar(const Picture& picture, int field)
{
    return FindBright(picture, field + 16, 32).left;
}
