// What the options of a film's item do to the finished file.
#include "Support/ItemFixture.h"

#include <algorithm>

namespace
{
// Holds an item whose source has known colours, sound and length, so a test only sets options,
// converts and looks at the file.
class WholeFilm : public ItemTest
{
protected:
    WholeFilm()
    {
        // The times are chosen for a range that starts at 1 second: the first text is on screen
        // when it begins, the second starts after it.
        std::ofstream(folder.Path("a.srt")) << "1\n00:00:00,500 --> 00:00:01,500\nearly\n\n"
                                               "2\n00:00:03,000 --> 00:00:04,000\nlate\n";
        // The right half is red.
        folder.Make("film.mkv", "-f lavfi -i color=blue:size=160x96:rate=25:duration=6 -f lavfi -i sine=duration=6 "
                                "-vf drawbox=x=80:w=80:h=96:color=red:t=fill -c:v libx264 -c:a flac");
        EXPECT_EQ(Add(folder.WidePath("film.mkv")), S_OK);
        CComPtr<IKMProfilePropertyContainer> video;
        SetProfile(GetItem(), KMT_PROFILETYPE_KAVODIGITAL_GENERIC)->GetVideoStreamProperties(0, &video);
        for (const wchar_t* const size : {KMTVideoProperty::Width, KMTVideoProperty::Height})
            EXPECT_EQ(video->SetValue(CComBSTR(size), CComVariant(LONGLONG{0})), S_OK); // as the source
    }
    template <class T> CComPtr<T> Option(const wchar_t* key) const { return GetOption<T>(GetItem(), key); }
    std::string Subtitles(const std::string& path, int stream) const
    {
        // The stream number counts subtitle streams only. With -copyts the times are printed as
        // they stand in the file, so a wrong shift isn't hidden.
        return RunTool("ffmpeg -nostdin -v error -copyts -i '" + path + "' -map 0:s:" + std::to_string(stream) +
                       " -f srt -");
    }
};
} // namespace

TEST_F(WholeFilm, HasTheClientsSubtitlesAndTheChaptersOfItsRange)
{
    const CComBSTR file(folder.WidePath("a.srt"));
    const auto subtitles = Option<IKMTranscoderOptionSubtitle>(KMT_OPTION_SUBTITLE);
    ASSERT_EQ(subtitles->AddSubtitleStream(1, file, CComBSTR(L"deu"), 0, 0, 0, 0, 0), S_OK);
    // The second stream is the same file 500 ms later, which puts "early" at 1 to 2 seconds of the
    // source.
    ASSERT_EQ(subtitles->AddSubtitleStream(2, file, CComBSTR(L"fra"), 0, 0, 500, 0, 0), S_OK);
    const auto chapters = Option<IKMTranscoderOptionChapters>(KMT_OPTION_CHAPTERS);
    // Times are in units of 100 ns, so second 3 is 30,000,000. Each chapter is named after its
    // second, which tells below which ones were kept.
    for (const LONGLONG second : {0, 1, 3})
        ASSERT_EQ(chapters->AddChapter(CComBSTR(std::to_wstring(second)), CComBSTR(L""), second * 10'000'000, 0), S_OK);
    ASSERT_EQ(Option<IKMTranscoderOptionRange>(KMT_OPTION_RANGE)->SetRange(10'000'000, 55'000'000), S_OK);
    ASSERT_EQ(Convert(folder.WidePath("film.mp4")), S_OK);

    const std::string film = folder.Path("film.mp4");
    const std::string streams = AskAbout(film, "stream=codec_name:stream_tags=language");
    // Only the start is compared, as further streams may follow the subtitles.
    EXPECT_TRUE(streams.starts_with("h264,und\naac,und\nmov_text,deu\nmov_text,fra")) << streams;
    // The range starts at 1 second, so that much is taken from each time. The chapter at 0 lies
    // before it and is dropped; those at 1 and 3 move to 0 and 2.
    EXPECT_EQ(AskAbout(film, "chapter=start_time:chapter_tags=title"), "0.000000,1\n2.000000,3");
    const std::string first = Subtitles(film, 0), second = Subtitles(film, 1);
    // "early" ran from 0.5 to 1.5 seconds. Moved by 1 second it would start at -0.5, so it is cut
    // to 0 to 0.5. In the second stream the delay and the shift give 0 to 1.
    EXPECT_NE(first.find("00:00:00,000 --> 00:00:00,500\nearly"), std::string::npos) << first;
    EXPECT_NE(first.find("00:00:02,000 --> 00:00:03,000\nlate"), std::string::npos) << first;
    EXPECT_NE(second.find("00:00:00,000 --> 00:00:01,000\nearly"), std::string::npos) << second;
}

TEST_F(WholeFilm, LosesItsMargins)
{
    // The first number takes 16 of the 96 lines, the last takes 80 of the 160 columns from the
    // right, where the red is.
    ASSERT_EQ(Option<IKMTranscoderOptionCrop>(KMT_OPTION_CROP)->SetCropRect(16, 0, 0, 80), S_OK);
    ASSERT_EQ(Convert(folder.WidePath("film.mp4")), S_OK);
    const std::string film = folder.Path("film.mp4");
    EXPECT_EQ(AskAbout(film, "stream=width,height"), "80,80");
    // Nothing of the red half is left.
    const std::string pixels = RunTool("ffmpeg -nostdin -v error -i '" + film +
                                       "' -frames:v 1 -f rawvideo -pix_fmt gray -vf extractplanes=v -");
    // The V plane has a quarter of the pixels, 40 by 40. The check also makes sure that there is a
    // largest element to look at below.
    ASSERT_EQ(pixels.size(), 80u * 80 / 4);
    // V is high for red and lies below the neutral 128 for blue, so a maximum under 140 rules out
    // red. Without the cast a signed char would turn 240 into -16 and hide it.
    EXPECT_LT(static_cast<BYTE>(*std::ranges::max_element(pixels, {}, [](char c) { return static_cast<BYTE>(c); })),
              140);
}
