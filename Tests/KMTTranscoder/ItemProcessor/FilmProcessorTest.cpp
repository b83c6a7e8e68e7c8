// Films keep their streams, in the order and with the languages of the item.
#include "Support/ItemFixture.h"

#include <algorithm>

namespace
{
// AddFilm() has to come first in a test, as profile stays null until it has run.
class Film : public ItemTest
{
protected:
    void AddFilm()
    {
        // The subtitle file has to exist before the film is made, because it is the third input of
        // that command.
        std::ofstream(folder.Path("text.srt")) << "1\n00:00:00,000 --> 00:00:01,000\nHello\n";
        // Input 1, the tone, is mapped twice, so the two sound tracks differ in nothing but their
        // language. A key frame every 5 pictures, or 0.2 s, lets a range start close to where it
        // is asked for.
        folder.Make("film.mkv", "-f lavfi -i testsrc=size=160x120:rate=25:duration=4 -f lavfi -i sine=duration=4 -i " +
                                    folder.Path("text.srt") +
                                    " -map 0 -map 1 -map 1 -map 2 -c:v libx264 -g 5 -c:a flac "
                                    "-metadata:s:a:0 language=ger -metadata:s:a:1 language=fr "
                                    "-metadata:s:s:0 language=eng -metadata title=Film");
        ASSERT_EQ(Add(folder.WidePath("film.mkv")), S_OK);
        profile = SetProfile(GetItem(), KMT_PROFILETYPE_KAVODIGITAL_GENERIC);
    }
    CComPtr<IKMTranscoderProfileGeneric> profile;
};
} // namespace

TEST_F(Film, KeepsLanguagesAndTheOrderOfItsStreams)
{
    AddFilm();
    // German comes first in the source, so French can only lead if the order given here takes
    // effect. The expected text also shows that "ger" and "fr" are written as "deu" and "fra".
    GetOption<IKMTranscoderOptionSetOrder>(GetItem()->GetChildAs<CKMItemConfiguratorBase>(1), KMT_OPTION_SETORDER)
        ->SetOrder(1);
    ASSERT_EQ(Convert(folder.WidePath("film.mp4")), S_OK);
    const std::string streams = AskAbout(folder.Path("film.mp4"), "stream=codec_type:stream_tags=language");
    EXPECT_NE(streams.find("audio,fra\naudio,deu"), std::string::npos) << streams;
}

TEST_F(Film, HasItsTagsInEveryContainer)
{
    AddFilm();
    CComPtr<IKMProfilePropertyContainer> general;
    ASSERT_EQ(profile->GetGeneralProperties(&general), S_OK);
    // One profile serves all four rounds, with only the container changed in between. The Matroska
    // result is called copy.mkv because film.mkv is the source.
    for (const auto& [container, name] : std::initializer_list<std::pair<const wchar_t*, const char*>>{
             {L"{90000001-E965-440D-9C3E-E04704629F99}", "film.mp4"},
             {L"{A0000001-E965-440D-9C3E-E04704629F99}", "film.mov"},
             {L"{90000005-E965-440D-9C3E-E04704629F99}", "copy.mkv"},
             {L"{80000004-E965-440D-9C3E-E04704629F99}", "film.avi"}})
    {
        ASSERT_EQ(general->SetValue(CComBSTR(KMTGeneralProperty::KDProfileType), CComVariant(container)), S_OK);
        ASSERT_EQ(Convert(folder.WidePath(name)), S_OK) << name;
        EXPECT_EQ(AskAbout(folder.Path(name), "format_tags=title"), "Film") << name;
    }
}

TEST_F(Film, IsEncodedInTwoPassesOverItsRange)
{
    AddFilm();
    CComPtr<IKMProfilePropertyContainer> general;
    ASSERT_EQ(profile->GetGeneralProperties(&general), S_OK);
    ASSERT_EQ(general->SetValue(CComBSTR(KMTGeneralProperty::EncodingPass), CComVariant(LONGLONG{2})), S_OK);
    // Times count in units of 100 ns, so this is second 1 to second 3, and 2 of the 4 seconds
    // remain.
    GetOption<IKMTranscoderOptionRange>(GetItem(), KMT_OPTION_RANGE)->SetRange(10'000'000, 30'000'000);
    std::vector<double> steps;
    // Both passes share one progress value. If the second began again at zero, the collected steps
    // would not be sorted.
    controller.onPoll = [&] { steps.push_back(GetProgress()); };
    ASSERT_EQ(Convert(folder.WidePath("film.mp4")), S_OK);
    EXPECT_TRUE(std::ranges::is_sorted(steps));
    const std::string streams = AskAbout(folder.Path("film.mp4"), "stream=codec_type,duration");
    EXPECT_TRUE(streams.starts_with("video,2.000000\naudio,2.000000")) << streams;
}
