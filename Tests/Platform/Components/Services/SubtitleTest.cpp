/*
 * Writes small subtitle files to a temporary folder, has the subtitle engine open them and
 * compares what comes back with expected text. The fixture makes one engine for each test. Open
 * adds a track behind those already there, and ReadAll drains one track into a single string.
 * Track numbers follow the order of successful opens, so tests that open many files keep a counter
 * in step and stop at the first file that is refused.
 */
#include "Support/UserLocale.h"

#include <KavoServices.h>

#include <filesystem>
#include <memory>

namespace
{
using namespace std::string_literals;

std::string Utf16(std::u16string_view text, bool isBigEndian = false)
{
    std::string bytes;
    for (const char16_t unit : text)
        for (const int shift : {isBigEndian ? 8 : 0, isBigEndian ? 0 : 8})
            bytes += static_cast<char>(unit >> shift);
    return bytes;
}

class Subtitles : public testing::Test
{
protected:
    Subtitles()
    {
        const HMODULE library = LoadLibraryW(L"KaSubtitle.dll");
        const auto create = reinterpret_cast<CreateKaSubtitleFunction>(GetProcAddress(library, "CreateKaSubtitle"));
        // Success is nonzero here, unlike an HRESULT, where S_OK is 0.
        EXPECT_NE(create(&engine), 0);
    }
    // The body runs before the members are destroyed, so the engine ends while folder still
    // exists.
    ~Subtitles() override { engine->Destroy(); }

    bool Open(std::wstring_view name, std::string_view text)
    {
        return engine->Open(folder.Write(name, text).c_str(), 0);
    }
    // "1000+500 text; …"
    std::string ReadAll(LONGLONG track)
    {
        std::string all;
        LONGLONG start = 0, duration = 0;
        for (KaSubtitleItem* item = nullptr; engine->GetNextItem(track, &start, &duration, &item);)
        {
            // Each item belongs to the receiver and is freed before the next one is fetched.
            const std::unique_ptr<KaSubtitleItem> owned(item);
            EXPECT_TRUE(item->receiverOwns);
            // Text and data are both appended: text subtitles are expected to bring no data and
            // pictures no text. The data is copied by its size, since pictures contain zero bytes.
            all += std::to_string(start) + "+" + std::to_string(duration) + " " + Utf8FromWide(item->text) +
                   std::string(reinterpret_cast<const char*>(item->data), static_cast<size_t>(item->size)) + "; ";
        }
        return all;
    }

    const TempFolder folder;
    IKaSubtitleEngine* engine = nullptr;
};

TEST_F(Subtitles, ComeAsTextFromAllTextFormats)
{
    // Some rows hide a rule. The literal in western.srt is split after \xDF because the following
    // e would count as another hex digit. The colour in a.ass is written blue, green, red, so
    // 00FFFF comes out as #ffff00. In wide.smi a text lasts until the next sync, 2000 - 1000 =
    // 1000. Line breaks of every kind come out as \r\n.
    const struct
    {
        const wchar_t* name;
        // What ReadAll must give; empty marks the file whose times are frame numbers, which the
        // loop checks by itself.
        std::string text, events;
    } files[] = {
        {L"a.srt", "1\n00:00:01,000 --> 00:00:01,500\n<i>Größe</i>\nzwei\n\n2\n00:00:03,000 --> 00:00:04,000\nend\n",
         "1000+500 <i>Größe</i>\r\nzwei; 3000+1000 end; "},
        {L"western.srt",
         "1\n00:00:01,000 --> 00:00:01,500\nGr\xF6\xDF"
         "e \x9D\n", // the last isn't in the code page
         "1000+500 Größe �; "},
        {L"a.ass",
         "[Script Info]\nScriptType: v4.00+\nPlayResY: 1080\n\n[V4+ Styles]\nFormat: Name, Fontname, Fontsize, "
         "PrimaryColour, Alignment\nStyle: Default,Impact,60,&H0000FFFF,2\n\n[Events]\nFormat: Layer, Start, End, "
         "Style, Name, "
         "MarginL, MarginR, "
         "MarginV, Effect, Text\nDialogue: 0,0:00:01.00,0:00:02.00,Default,,0,0,0,,{\\pos(1,2)}a, b\n",
         "1000+1000 <font color=\"#ffff00\">a, b</font>; "},
        {L"a.vtt", "WEBVTT\n\n00:01.000 --> 00:02.000\ntext\n", "1000+1000 text; "},
        {L"captions.vtt", "WEBVTT\n\n00:01.000 --> 00:02.000\n \none\n \ntwo\n", "1000+1000 one\r\ntwo; "},
        {L"braces.vtt", "WEBVTT\n\n00:01.000 --> 00:02.000\na {note} b\n", "1000+1000 a {note} b; "},
        {L"wide.srt", Utf16(u"\uFEFF1\n00:00:01,000 --> 00:00:01,500\nça\nêtre 😀\n"), "1000+500 ça\r\nêtre 😀; "},
        {L"wide.smi", Utf16(u"\uFEFF\n<sami><body>\n<sync start=1000><p>안녕\n<sync start=2000><p>&nbsp;\n"),
         "1000+1000 안녕; "},
        {L"old.vtt", "WEBVTT\r\r00:01.000 --> 00:02.000\rone\rtwo\r", "1000+1000 one\r\ntwo; "},
        {L"open.srt", "1\n00:00:01,000 --> 00:00:01,500\na {\n<i>b</i>\n", "1000+500 a {\r\n<i>b</i>; "},
        {L"unmarked.srt", Utf16(u"1\n00:00:01,000 --> 00:00:01,500\nà\n", true), "1000+500 à; "},
        {L"a.sub", "{25}{50}one|two\n{75}{100}three\n{125}{150}four\n", ""},
    };
    for (LONG track = 0; const auto& file : files)
    {
        // A refused file would shift the track numbers of all later ones, so the test ends here.
        ASSERT_TRUE(Open(file.name, file.text)) << file.events;
        if (file.events.empty()) // counts frames
        {
            // At 25 frames a second one frame lasts 40 ms, so {25}{50} is 1000 to 2000 and {75}
            // starts at 3000. The rate is set after opening and still applies.
            engine->SetFrameRate(25);
            EXPECT_EQ(ReadAll(track), "1000+1000 one\r\ntwo; 3000+1000 three; 5000+1000 four; ");
        }
        else
            EXPECT_EQ(ReadAll(track), file.events);
        ++track;
    }
    // Refused files must leave no track behind; the count below is still that of the table.
    EXPECT_FALSE(Open(L"b.srt", "no subtitles at all"));
    EXPECT_FALSE(engine->Open(L"/none.srt", 0));
    LONG count = 0;
    engine->GetTrackCount(&count);
    EXPECT_EQ(count, std::ssize(files));
}

// Each text is a whole file of one subtitle.
TEST_F(Subtitles, AreReadInTheirCodePage)
{
    // Windows-1250 and ISO 8859-2 agree on most Polish letters but not on ą, ś and ź, so the text
    // has many of these.
    const std::string polish =
        "Dzień dobry, panie Wiśniewski. Proszę usiąść.\r\nGdzie pan był wczoraj wieczorem?\r\n"
        "Byłem w domu, oglądałem telewizję z żoną.\r\nCzy ktoś może to potwierdzić?\r\n"
        "Moja żona, sąsiadka i mój młodszy brat.\r\nŚwietnie. Będziemy musieli z nimi porozmawiać.\r\n"
        "Przecież już wszystko powiedziałem!\r\nWięc dlaczego znaleźliśmy tam pańską książkę?\r\n"
        "Zgubiłem ją w zeszłym tygodniu, przysięgam.\r\nNie wierzę w ani jedno pańskie słowo.\r\n"
        "Chcę zadzwonić do mojego adwokata.\r\nProszę bardzo. Ma pan pięć minut.";
    const std::pair<UINT, std::string> files[] = {
        {1251, "Привет, как дела?"},
        {866, "Привет, как дела?"},
        {20866, "Привет, как дела?"},
        {1253, "Άντε, τι κάνεις;"},
        {1255, "שלום, מה שלומך?"},
        {1256, "مرحبا، كيف حالك؟"},
        {874, "สวัสดีครับ\u00A0คุณเป็นอย่างไรบ้าง"},
        {54936, "什么\r\n我不知道。"},
        {950, "我不知道你在說什麼。"},
        {932, "どうしたの？"},
        {51932, "どうしたの？"},
        {949, "안녕하세요. 뭐라고요?"},
        {1250, polish},
        {28592, polish},
        {1252, "Äußerst schön! NÖÖÖÖÖÖÖ!"},
        {1252, "Où ça ?\r\n«Là-bas, à côté»"},
        {1252, "¿Qué pasó, señor?"},
        {CP_UTF8, "什么"},
    };
    for (LONG track = 0; const auto& [page, text] : files)
    {
        const std::wstring wide = WideFromUtf8(text);
        // Twice the UTF-8 size is enough for every page: a character of two UTF-8 bytes takes at
        // most four, in GB 18030.
        std::string bytes(2 * text.size(), '\0');
        // The length is passed explicitly, so the result counts no terminator and is exactly what
        // the file needs.
        bytes.resize(
            static_cast<size_t>(WideCharToMultiByte(page, 0, wide.data(), static_cast<int>(wide.size()), bytes.data(),
                                                    static_cast<int>(bytes.size()), nullptr, nullptr)));
        ASSERT_TRUE(Open(L"a.srt", "1\n00:00:01,000 --> 00:00:02,000\n" + bytes + "\n"));
        EXPECT_EQ(ReadAll(track++), "1000+1000 " + text + "; ") << page;
    }
    // The lone \xD0 makes the file invalid as UTF-8, yet only the second subtitle may fall back to
    // the Western code page, where that byte is Ð. The loop used the tracks below the table's
    // size, so this one has that number.
    ASSERT_TRUE(
        Open(L"damaged.srt", "1\n00:00:01,000 --> 00:00:02,000\nПривет\n\n2\n00:00:03,000 --> 00:00:04,000\n\xD0\n"));
    EXPECT_EQ(ReadAll(std::ssize(files)), "1000+1000 Привет; 3000+1000 Ð; ");
}

TEST_F(Subtitles, TellTheirRateInEveryLocale)
{
    // German uses a decimal comma; a number read by the locale would end at 23.
    const UserLocale german("de_DE");
    ASSERT_TRUE(Open(L"a.sub", "{1}{1}23.976\n{24}{48}one\n{72}{96}two\n"));
    // The first line only tells the rate. 24 / 23.976 s is 1001 ms and 72 / 23.976 s is 3003 ms.
    EXPECT_EQ(ReadAll(0), "1001+1001 one; 3003+1001 two; ");
}

// Files that look small, for they are packed or full of holes.
TEST_F(Subtitles, AreBounded)
{
    const std::string head = "1\n00:00:01,000 --> 00:00:02,000\n";
    std::string braces;
    for (int line = 0; line < 900; ++line)
        braces += std::string(1000, '{') + "x\n";
    ASSERT_TRUE(Open(L"long.srt", head + braces + "\n" + head + "text\n"));
    const std::string texts = ReadAll(0);
    // The first text has about 900,000 bytes and must be cut near 65,535, while the subtitle after
    // it still comes.
    EXPECT_NEAR(static_cast<double>(texts.size()), UINT16_MAX, 100);
    EXPECT_TRUE(texts.ends_with(" text; "));
    const std::wstring sparse = folder.Write(L"sparse.srt", head);
    // Growing the file fills it with zeros, which take hardly any disk space where the file system
    // supports holes.
    std::filesystem::resize_file(Utf8FromWide(sparse), 2'000'000'000);
    EXPECT_FALSE(engine->Open(sparse.c_str(), 0));
}

TEST_F(Subtitles, AreMovedStretchedCutAndContinued)
{
    ASSERT_TRUE(Open(L"a.srt", "1\n00:00:01,000 --> 00:00:02,000\na\n\n2\n00:00:10,000 --> 00:00:12,000\nb\n"));
    ASSERT_TRUE(Open(L"b.srt", "1\n00:00:04,000 --> 00:00:06,000\nc\n\n2\n00:00:20,000 --> 00:00:21,000\nd\n"));
    engine->SetFramerateConversion(0, 0, 25, 50);
    engine->SetTimeDelay(0, 0, 100);
    engine->SetTimeRange(0, 0, 700, 0);
    // Conversion from 25 to 50 halves the times and the delay adds 100: a runs from 600 to 1100, b
    // from 5100 to 6100. The range then cuts a to begin at 700; its end of 0 means no limit.
    EXPECT_EQ(ReadAll(0), "700+400 a; 5100+1000 b; ");
    // Naming file 1 joins it to track 0: c is cut at 5500, d lies beyond it, and track 1 has
    // nothing left to give.
    engine->SetTimeRange(0, 1, 0, 5500);
    EXPECT_EQ(ReadAll(0), "700+400 a; 4000+1500 c; 5100+1000 b; ");
    EXPECT_EQ(ReadAll(1), "");
}

TEST_F(Subtitles, ComeAsPicturesFromVobSub)
{
    // Two lines of one colour, shown for 88 units of 1024/90 milliseconds.
    const std::string picture = "\0\x26\0\x08\0\x01\0\x01" // size, commands, lines
                                "\0\0\0\x20\x03\x32\x10\x04\xFF\xFF\x05\0\0\x07\0\0\x01\x06\0\x04\0\x06\x01\xFF" // show
                                "\0\x58\0\x20\x02\xFF"s;                                                         // hide
    // The size is also written in the picture's first two bytes. The s suffix matters: without it
    // the string would end at the first zero byte.
    ASSERT_EQ(picture.size(), 0x26u);
    // The length byte counts the nine bytes written between it and the picture, plus the picture:
    // 38 + 9 = 47.
    const std::string packet = "\0\0\x01\xBA\x44\0\x04\0\x04\x01\x01\x89\xC3\xF8"
                               "\0\0\x01\xBD\0"s +
                               static_cast<char>(picture.size() + 9) + "\x81\x80\x05\x21\0\x01\0\x01\x20"s + picture;
    // Only the index is opened below; the engine finds this file by the shared base name.
    folder.Write(L"a.sub", packet);
    const std::string header = "# VobSub index file, v7 (do not modify this line!)\nsize: 720x576\n";
    ASSERT_TRUE(Open(
        L"a.idx",
        header + "# \xD0\xF3\xF1\xF1\xEA\xE8\xE9\nid: ru, index: 0\ntimestamp: 00:00:02:000, filepos: 000000000\n"));
    // The packet's wrapping must be gone. 88 * 1024 / 90 gives the 1001 ms.
    EXPECT_TRUE(ReadAll(0) == "2000+1001 " + picture + "; ");
    KaSubtitleItem* item = nullptr;
    ASSERT_TRUE(engine->GetHeaderItem(0, &item));
    const std::unique_ptr<KaSubtitleItem> owned(item);
    EXPECT_TRUE(
        std::string(reinterpret_cast<const char*>(item->data), static_cast<size_t>(item->size)).find("size: 720x576") !=
        std::string::npos);
}
} // namespace
