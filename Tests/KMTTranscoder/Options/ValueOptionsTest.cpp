#include "KMTTranscoder/Options/ListOptions.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "Support/Com.h"

#include <array>

TEST(ValueOptions, StartWithTheirDefaults)
{
    LONG number = 0;
    VARIANT_BOOL flag = 0;
    EXPECT_EQ(Make<COptionAutoRotation>()->GetAutoRotation(&flag), S_OK);
    EXPECT_EQ(flag, VARIANT_TRUE);
    EXPECT_EQ(Make<COptionAutoRotation>()->GetAutoRotation(nullptr), E_INVALIDARG);
    EXPECT_EQ(Make<COptionSetOrder>()->GetOrder(&number), S_OK);
    EXPECT_EQ(number, -1);
    EXPECT_EQ(Make<COptionUseItem>()->GetUseItem(&number), S_OK);
    EXPECT_EQ(number, 1);
    const auto audio = Make<COptionAudioStream>();
    EXPECT_EQ(Text([&](BSTR* out) { return audio->GetPassThroughMode(out); }), L"NoPassThrough");
    audio->SetPassThroughMode(nullptr);
    EXPECT_EQ(Text([&](BSTR* out) { return audio->GetPassThroughMode(out); }), L"");
}

TEST(ValueOptions, KeepRangesWithinTheSource)
{
    const LONGLONG cases[][4] = {{-5, -7, 0, -1}, {100, 50, 100, 50}, {0, -1, 0, -1}, {1, 0, 1, 0}};
    for (const auto& [start, end, storedStart, storedEnd] : cases)
    {
        const auto range = Make<COptionRange>();
        LONGLONG gotStart = 0, gotEnd = 0;
        EXPECT_EQ(range->SetRange(start, end), S_OK);
        EXPECT_EQ(range->GetRange(&gotStart, &gotEnd), S_OK);
        EXPECT_EQ(std::pair(gotStart, gotEnd), std::pair(storedStart, storedEnd));
    }
}

TEST(ValueOptions, TellThatNothingWasSet)
{
    VARIANT_BOOL append = VARIANT_TRUE;
    CComBSTR name;
    const auto fileName = Make<COptionSetOutputFileName>();
    EXPECT_EQ(fileName->GetOutputFileName(&name, &append), E_POINTER);
    EXPECT_EQ(append, VARIANT_FALSE);
    EXPECT_EQ(fileName->SetOutputFileName(nullptr, VARIANT_TRUE), E_POINTER);

    // A caller's old pointer must not survive a failed call.
    IStream* stale = reinterpret_cast<IStream*>(0x10);
    EXPECT_EQ(Make<COptionSetOutputStream>()->GetOutputStream(&stale), E_POINTER);
    EXPECT_EQ(stale, nullptr);
    stale = reinterpret_cast<IStream*>(0x10);
    EXPECT_EQ(Make<COptionWatermark>()->get_Bitmap(&stale), E_POINTER);
    EXPECT_EQ(stale, nullptr);
}

TEST(ValueOptions, TakeTheirOwnTextAgain)
{
    const auto fileName = Make<COptionSetOutputFileName>();
    CComBSTR name(L"/out/a b.mp4");
    VARIANT_BOOL append = 0;
    fileName->SetOutputFileName(name, VARIANT_FALSE);
    CComBSTR held;
    ASSERT_EQ(fileName->GetOutputFileName(&held, &append), S_OK);
    fileName->SetOutputFileName(held, VARIANT_TRUE);
    ASSERT_EQ(fileName->GetOutputFileName(&held, &append), S_OK);
    EXPECT_EQ(held.Text(), L"/out/a b.mp4");
    EXPECT_EQ(append, VARIANT_TRUE);
}

TEST(Chapters, StandInTheOrderOfTheirStart)
{
    const auto chapters = Make<COptionChapters>();
    const std::pair<const wchar_t*, LONGLONG> added[] = {{L"c", 30}, {L"a", 10}, {L"b", 20}, {L"b2", 20}};
    for (const auto& [name, start] : added)
        EXPECT_EQ(chapters->AddChapter(CComBSTR(name), CComBSTR(L""), start, start + 5), S_OK);
    EXPECT_EQ(chapters->AddChapter(CComBSTR(L"x"), nullptr, 0, 0), E_POINTER);

    auto names = [&] {
        std::wstring all;
        LONG count = 0;
        EXPECT_EQ(chapters->GetChapterCount(&count), S_OK);
        for (LONG i = 0; i < count; ++i)
        {
            CComBSTR name, language;
            LONGLONG start = 0, end = 0;
            EXPECT_EQ(chapters->GetChapter(i, &name, &language, &start, &end), S_OK);
            EXPECT_EQ(end, start + 5);
            all += name.Text() + L" ";
        }
        return all;
    };
    EXPECT_EQ(names(), L"a b b2 c ");
    EXPECT_EQ(chapters->RemoveChapter(1), S_OK);
    EXPECT_EQ(chapters->RemoveChapter(3), E_INVALIDARG);
    EXPECT_EQ(names(), L"a b2 c ");
    EXPECT_EQ(chapters->GetChapter(3, nullptr, nullptr, nullptr, nullptr), E_INVALIDARG);
}

TEST(Subtitles, GiveBackWhatWasAdded)
{
    const auto subtitle = Make<COptionSubtitle>();
    EXPECT_EQ(subtitle->AddSubtitleFile(nullptr, 0, 0, 0, 0, 0), E_POINTER);
    ASSERT_EQ(subtitle->AddSubtitleFile(CComBSTR(L"a.srt"), 1, 1LL << 40, -3, 25, 23.976), S_OK);
    ASSERT_EQ(subtitle->AddSubtitleStream(2, CComBSTR(L"b.srt"), nullptr, 5, 6, -7, 1, 2), S_OK);

    CComBSTR name, language;
    LONG number = 0, delay = 0;
    LONGLONG begin = 0, end = 0;
    double from = 0, to = 0;
    for (const LONG index : {-1, 1})
    {
        EXPECT_EQ(subtitle->GetSubtitleFile(index, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), S_FALSE);
        EXPECT_EQ(
            subtitle->GetSubtitleStream(index, &number, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
            S_FALSE);
    }
    ASSERT_EQ(subtitle->GetSubtitleFile(0, &name, &begin, &end, &delay, &from, &to), S_OK);
    EXPECT_EQ(std::tuple(name.Text(), begin, end, delay, from, to),
              std::tuple(std::wstring(L"a.srt"), 1LL, 1LL << 40, -3, 25.0, 23.976));
    ASSERT_EQ(subtitle->GetSubtitleStream(0, &number, &name, &language, &begin, &end, &delay, &from, &to), S_OK);
    EXPECT_EQ(std::tuple(number, name.Text(), language.Text(), begin, end, delay, from, to),
              std::tuple(2, std::wstring(L"b.srt"), std::wstring(), 5LL, 6LL, -7, 1.0, 2.0));
}

TEST(Subtitles, TakeOnlyPositiveNumbersAndAskForAFont)
{
    const auto subtitle = Make<COptionSubtitle>();
    LONGLONG value = 0;
    EXPECT_EQ(subtitle->SetSubtitleInt64(1), S_OK);
    EXPECT_EQ(subtitle->SetSubtitleInt64(0), S_FALSE);
    EXPECT_EQ(subtitle->GetSubtitleInt64(&value), S_OK);
    EXPECT_EQ(value, 1);
    CComBSTR font;
    EXPECT_EQ(subtitle->GetFontName(&font), E_POINTER);
    subtitle->SetFontName(CComBSTR(L"Sans"));
    EXPECT_EQ(Text([&](BSTR* out) { return subtitle->GetFontName(out); }), L"Sans");
}
