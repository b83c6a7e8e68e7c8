// The speakers that coded sound is meant for.
#include "Media/SoundEncoder.h"

#include <gtest/gtest.h>

namespace
{
// Players know the layouts that AAC has a number for, up to 7.1. Each speaker finds a place there.
TEST(SoundEncoder, CodesAacInLayoutsThatPlayersKnow)
{
    const struct
    {
        AVChannelLayout source;
        const char* coded;
    } cases[] = {
        {AV_CHANNEL_LAYOUT_MONO, "mono"},        {AV_CHANNEL_LAYOUT_2POINT1, "5.1"},
        {AV_CHANNEL_LAYOUT_2_1, "4.0"},          {AV_CHANNEL_LAYOUT_SURROUND, "3.0"},
        {AV_CHANNEL_LAYOUT_2_2, "5.0"},          {AV_CHANNEL_LAYOUT_4POINT0, "4.0"},
        {AV_CHANNEL_LAYOUT_4POINT1, "5.1"},      {AV_CHANNEL_LAYOUT_5POINT0, "5.0"},
        {AV_CHANNEL_LAYOUT_5POINT1, "5.1"},      {AV_CHANNEL_LAYOUT_6POINT1, "7.1"},
        {AV_CHANNEL_LAYOUT_7POINT1_WIDE, "7.1"}, {AV_CHANNEL_LAYOUT_HEXADECAGONAL, "7.1"},
    };
    for (const auto& [source, coded] : cases)
    {
        Media::SoundEncoder encoder;
        ASSERT_EQ(
            encoder.Open({.codec = AV_CODEC_ID_AAC}, {AV_SAMPLE_FMT_S16, 48000, source.nb_channels, source.u.mask}),
            S_OK);
        char name[64]{};
        av_channel_layout_describe(&encoder.Codec().ch_layout, name, sizeof(name));
        EXPECT_STREQ(name, coded);
    }
}
} // namespace
