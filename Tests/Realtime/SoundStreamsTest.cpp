/*
 * Streams a generated FLAC song through the realtime MP3 profile and checks its codec, its
 * duration and its two beeps.
 */
#include "EndToEnd/FlashAndBeep.h"
#include "RealtimeClient.h"

TEST(SoundStreams, ASongIsReadAsMp3)
{
    const MediaFolder folder;
    Viewer viewer = RealtimeClient().Start(folder.Make("song.flac", Sound), KMT_PROFILENAME_MP3_REALTIME);
    ASSERT_EQ(viewer.result, S_OK);
    EXPECT_EQ(viewer.Duration(), 1600);
    Film film(viewer.Save(folder.Path("stream.mp3")));
    EXPECT_EQ(film.codecs, "mp3");
    EXPECT_EQ(film.beeps[0].size(), 2u);
}
