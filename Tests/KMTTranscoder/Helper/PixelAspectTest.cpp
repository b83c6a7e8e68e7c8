/*
 * Runs tables of sizes and aspects through both conversions and compares the pairs they write.
 */
#include "KMTTranscoder/Helper/PixelAspect.h"

#include <gtest/gtest.h>

#include <array>

using Numbers = std::array<DWORD, 6>; // width, height, given aspect, wanted aspect

TEST(PixelAspect, OfADisplayAspect)
{
    // 720 is reckoned as 704 at a height of 576: 8*576 : 6*704 gives 12:11. In the last row the
    // products need more than 32 bits; the ratio 4294967295:1 is halved down to 255, and a side
    // that falls to 0 becomes 1.
    const Numbers cases[] = {
        {720, 576, 8, 6, 12, 11},     {480, 576, 16, 9, 24, 11},
        {540, 576, 16, 9, 64, 33},    {1920, 1080, 16, 9, 1, 1},
        {1440, 1080, 16, 9, 4, 3},    {1280, 544, 21, 9, 119, 120},
        {1000, 563, 16, 9, 140, 140}, // halved until both fit
        {720, 576, 0, 0, 1, 1},       {720, 576, 0, 3, 1, 135},
        {0, 576, 4, 3, 144, 1},       {0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF, 1, 255, 1},
    };
    for (const auto& [width, height, x, y, pixelX, pixelY] : cases)
    {
        DWORD gotX = 0, gotY = 0;
        DisplayToPixelAspect(width, height, x, y, &gotX, &gotY);
        EXPECT_EQ(std::pair(gotX, gotY), std::pair(pixelX, pixelY)) << width << "x" << height << " " << x << ":" << y;
    }
}

TEST(PixelAspect, GivesTheDisplayAspect)
{
    // 540 is not narrowed in this direction: 540*24 : 576*11 is 45:22. A zero stays, and 576*11 =
    // 6336 is left unreduced beside it.
    const Numbers cases[] = {
        {720, 576, 24, 22, 4, 3},   {480, 576, 24, 11, 16, 9}, {544, 576, 16, 11, 136, 99}, {704, 576, 16, 11, 16, 9},
        {540, 576, 24, 11, 45, 22}, {720, 576, 0, 0, 0, 0},    {720, 576, 0, 11, 0, 6336},
    };
    for (const auto& [width, height, x, y, displayX, displayY] : cases)
    {
        DWORD gotX = 9, gotY = 9;
        PixelToDisplayAspect(width, height, x, y, &gotX, &gotY);
        EXPECT_EQ(std::pair(gotX, gotY), std::pair(displayX, displayY)) << width << "x" << height;
    }
}
