/*
 * Compares text formatting, code page conversion, system error texts, language lookup and date
 * fields with literal results. Two helpers wrap the bounded formatters, so that tests can pass
 * arguments directly and see where a text was cut. Some tests change state of the whole process or
 * thread, namely the user's locale, the thread's locale and LC_ALL, and later tests depend on its
 * being put back. Expected wide texts rely on wchar_t holding a whole character.
 */
#include "Support/UserLocale.h"
#include "Windows/ThreadLocale.h"

#include <cstdio>

namespace
{
// Formats into a buffer with one guard character behind the size that the formatter is told. With
// size 5 the sixth character has to stay '#', and the returned length has to point at the
// terminator. Returning c_str() drops whatever lies behind that terminator.
std::wstring Bounded(size_t size, const wchar_t* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    std::wstring buffer(size + 1, L'#');
    const int length = FormatBufferV(buffer.data(), size, format, arguments);
    va_end(arguments);
    EXPECT_EQ(buffer[static_cast<size_t>(length)], L'\0');
    EXPECT_EQ(buffer[size], L'#');
    return buffer.c_str();
}

std::wstring Short(const wchar_t* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    // wvsprintfW is told no size and relies on its fixed limit of 1024 characters with the
    // terminator, so this buffer must not be smaller.
    wchar_t buffer[1024];
    wvsprintfW(buffer, format, arguments);
    va_end(arguments);
    return buffer;
}
} // namespace

TEST(Formatter, ReadsEveryConversion)
{
    // Variadic arguments are not converted to what the format expects, hence the int64_t values: a
    // plain -1 would pass an int where %I64X reads 64 bits. In a wide format %s takes wide text
    // and %S narrow text. %p writes 16 digits without a prefix.
    const std::pair<std::wstring, std::wstring> cases[] = {
        {FormatText(L"%s|%S|%hs|%ls", L"wide ü", "narrow ü", "h", L"l"), L"wide ü|narrow ü|h|l"},
        {FormatText(L"%s|%S", static_cast<const wchar_t*>(nullptr), static_cast<const char*>(nullptr)),
         L"(null)|(null)"},
        {FormatText(L"[%6s][%-6s][%.2s][%*s]", L"ab", L"ab", L"abc", 4, L"x"), L"[    ab][ab    ][ab][   x]"},
        {FormatText(L"%d %u %x %X %ld %lu %i", -1, 4000000000u, 0xABCD, 0xABCD, -2, 5u, 7),
         L"-1 4000000000 abcd ABCD -2 5 7"},
        {FormatText(L"%08X %.8X %02X %04d %+d %#x", 0x1Fu, 0x1Fu, 5, 42, 3, 255), L"0000001F 0000001F 05 0042 +3 0xff"},
        {FormatText(L"%I64d %I64X %0I64X %016I64X %lld %llu", INT64_MIN, int64_t{-1}, int64_t{0x1F}, int64_t{0x1F},
                    int64_t{-5}, UINT64_MAX),
         L"-9223372036854775808 FFFFFFFFFFFFFFFF 1F 000000000000001F -5 18446744073709551615"},
        {FormatText(L"%f %8.4f %.3f %A", 0.5, 3.14159, 2.0, 1.0), L"0.500000   3.1416 2.000 0X1P+0"},
        {FormatText(L"0x%p", reinterpret_cast<void*>(0xAB)), L"0x00000000000000AB"},
        {FormatText(L"%c%c 100%%", L'a', L'ü'), L"aü 100%"},
    };
    for (const auto& [made, wanted] : cases)
        EXPECT_EQ(made, wanted);
    // In a narrow format the two swap: %s takes narrow text and %S wide text.
    EXPECT_EQ(FormatNarrow("%s.%S.%d", "ü", L"ü", 3), "ü.ü.3");
}

TEST(Formatter, WritesNumbersWithAPointInEveryLocale)
{
    const UserLocale german("de_DE");
    EXPECT_EQ(FormatText(L"%.2f", 1.5), L"1.50");
    EXPECT_EQ(DoubleToWide(0.1), L"0.1");
    EXPECT_EQ(WideToDouble(L"2.5"), 2.5);
}

TEST(ThreadLocale, IsTheClientsOwnWhereALibraryCallsBack)
{
    const UserLocale german("de_DE");
    // snprintf takes its decimal separator from the calling thread's locale, so the result tells
    // which locale is in force.
    const auto half = [] {
        char text[10];
        std::snprintf(text, sizeof(text), "%.1f", 0.5);
        return std::string(text);
    };
    const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr); // a thread may have one of its own
    // The thread first follows the global German locale and then has a plain one of its own.
    // CPlainLocale has to give a point in both cases, CClientLocale has to bring back what the
    // client had, and each has to undo its change at the end of its scope.
    for (const auto& [own, written] : {std::pair{LC_GLOBAL_LOCALE, "0,5"}, {plain, "0.5"}})
    {
        const locale_t before = uselocale(own);
        {
            const CPlainLocale library;
            EXPECT_EQ(half(), "0.5");
            {
                const CClientLocale client;
                EXPECT_EQ(half(), written);
                const CPlainLocale again;
                EXPECT_EQ(half(), "0.5");
            }
            EXPECT_EQ(half(), "0.5");
        }
        // With no CPlainLocale around it there is nothing to go back to, and the thread's locale
        // has to stay in force.
        const CClientLocale outside;
        EXPECT_EQ(half(), written);
        uselocale(before);
    }
}

TEST(Formatter, CutsOnlyBoundedTexts)
{
    const std::wstring longText(5000, L'x');
    EXPECT_EQ(FormatText(L"%s", longText.c_str()).size(), 5000u);
    // The size counts the terminator, so 5 leaves room for "abcd".
    EXPECT_EQ(Bounded(5, L"%s", L"abcdefgh"), L"abcd");
    EXPECT_EQ(Bounded(60, L"%d", 12), L"12");
    EXPECT_EQ(Short(L"%s", longText.c_str()).size(), 1023u);
    // The unknown %f is written without its percent sign and reads no argument, which is why none
    // is passed for it.
    EXPECT_EQ(Short(L"%d %f", 1), L"1 f"); // knows no floating point
}

TEST(CodePages, ConvertBothWays)
{
    struct Case
    {
        UINT codePage;
        std::string bytes;
        std::wstring text;
    };
    // CP_ACP has to behave as UTF-8: the seven bytes of the first row are one, two and four bytes
    // for three characters. Code page 54936 also mixes lengths, with two bytes for the first
    // character and four for the second.
    const Case cases[] = {
        {CP_ACP, "a\xC3\xBC\xF0\x9F\x98\x80", L"aü\U0001F600"},
        {CP_UTF8, "\xE2\x82\xAC", L"€"},
        {1252, "\x80\xFC", L"€ü"},
        {1251, "\xCF\xF0", L"Пр"},
        {1255, "\xF9\xEC", L"של"},
        {866, "\x8F\xE0", L"Пр"},
        {874, "\xA1\xD2", L"กา"},
        {932, "\x93\xFA\x96\x7B", L"日本"},
        {936, "\xD6\xD0", L"中"},
        {949, "\xC7\xD1", L"한"},
        {950, "\xA4\xA4", L"中"},
        {20866, "\xF0\xD2", L"Пр"},
        {28592, "\xB1\xE6", L"ąć"},
        {51932, "\xC6\xFC\xCB\xDC", L"日本"},
        {54936, "\xD6\xD0\x81\x30\x84\x36", L"中¥"},
    };
    for (const Case& c : cases)
    {
        wchar_t wide[16];
        char narrow[16];
        // Length -1 converts up to and including the zero, so the returned count covers the
        // terminator and the expected text needs one too. The way back passes an explicit length
        // and gets none.
        const int wideLength = MultiByteToWideChar(c.codePage, 0, c.bytes.c_str(), -1, wide, 16);
        EXPECT_EQ(std::wstring(wide, static_cast<size_t>(wideLength)), c.text + L'\0') << c.codePage;
        const int length = static_cast<int>(c.text.size());
        // Without an output buffer the call just returns the number of bytes needed.
        EXPECT_EQ(WideCharToMultiByte(c.codePage, 0, c.text.c_str(), length, nullptr, 0, nullptr, nullptr),
                  static_cast<int>(c.bytes.size()));
        const int narrowLength =
            WideCharToMultiByte(c.codePage, 0, c.text.c_str(), length, narrow, 16, nullptr, nullptr);
        EXPECT_EQ(std::string(narrow, static_cast<size_t>(narrowLength)), c.bytes) << c.codePage;
    }
    EXPECT_EQ(MultiByteToWideChar(4711, 0, "a", 1, nullptr, 0), 0);
}

TEST(CodePages, ReplaceWhatIsInvalid)
{
    // A stray byte, an overlong form, a surrogate, a value beyond the last character, an unfinished character.
    const std::pair<const char*, const wchar_t*> cases[] = {
        {"a\x80z", L"a\xFFFDz"},           {"\xC0\xAFz", L"\xFFFD\xFFFDz"}, {"\xED\xA0\x80z", L"\xFFFDz"},
        {"\xF4\x90\x80\x80z", L"\xFFFDz"}, {"\xE2\x82", L"\xFFFD"},         {"\xE2z", L"\xFFFDz"},
    };
    // The number of replacement characters matters: C0 AF gives two, ED A0 80 gives one. After the
    // unfinished E2 the "z" has to survive, as it is not part of the bad character.
    for (const auto& [bytes, text] : cases)
        EXPECT_EQ(WideFromUtf8(bytes), text);
    // The literal is split because "\xBDa" would be read as a single hex escape. The three bytes
    // are U+FFFD in UTF-8.
    EXPECT_EQ(Utf8FromWide(std::wstring{static_cast<wchar_t>(0xD800), L'a'}), "\xEF\xBF\xBD"
                                                                              "a");
    BOOL replaced = FALSE;
    char out[4]{};
    EXPECT_EQ(WideCharToMultiByte(1252, 0, L"д", 1, out, 4, nullptr, &replaced), 1);
    EXPECT_EQ(out[0], '?');
    EXPECT_TRUE(replaced);
}

TEST(CodePages, NeverCutACharacter)
{
    char out[] = "####";
    // The text needs 1 + 2 + 3 = 6 bytes and has 4. What fits whole is written, three bytes, and
    // the fourth stays '#' instead of taking the first byte of the euro sign. The result is 0 all
    // the same.
    EXPECT_EQ(WideCharToMultiByte(CP_UTF8, 0, L"aü€", 3, out, 4, nullptr, nullptr), 0);
    EXPECT_EQ(GetLastError(), static_cast<DWORD>(ERROR_INSUFFICIENT_BUFFER));
    EXPECT_STREQ(out, "aü#");
}

TEST(Errors, HaveTexts)
{
    // Plain system codes and HRESULTs are both accepted, and the two forms of "access denied" give
    // the same text.
    const std::pair<HRESULT, const wchar_t*> cases[] = {
        {E_FAIL, L"Unspecified error\r\n"},
        {E_INVALIDARG, L"The parameter is incorrect.\r\n"},
        {ERROR_ACCESS_DENIED, L"Access is denied.\r\n"},
        {E_ACCESSDENIED, L"Access is denied.\r\n"},
        {ERROR_OUTOFMEMORY, L"Not enough storage is available to complete this operation.\r\n"},
        {ERROR_FILE_NOT_FOUND, L"No such file or directory\r\n"},
        {HRESULT_FROM_WIN32(ERROR_HANDLE_DISK_FULL), L"No space left on device\r\n"},
    };
    constexpr DWORD flags = FORMAT_MESSAGE_FROM_SYSTEM | FORMAT_MESSAGE_IGNORE_INSERTS;
    for (const auto& [code, wanted] : cases)
    {
        // With FORMAT_MESSAGE_ALLOCATE_BUFFER the text parameter is really the address of a
        // pointer, hence the cast. The caller owns the memory and frees it with LocalFree.
        LPWSTR text = nullptr;
        const DWORD length = FormatMessageW(flags | FORMAT_MESSAGE_ALLOCATE_BUFFER, nullptr, static_cast<DWORD>(code),
                                            LOCALE_USER_DEFAULT, reinterpret_cast<LPWSTR>(&text), 0, nullptr);
        ASSERT_NE(length, 0u) << std::hex << code;
        EXPECT_STREQ(text, wanted);
        LocalFree(text);
    }
    wchar_t text[64];
    const auto format = [&text](DWORD moreFlags, HRESULT code) {
        return FormatMessageW(flags | moreFlags, nullptr, static_cast<DWORD>(code), 0x0400, text, 64, nullptr);
    };
    // The mask leaves out the closing line break, so the length is the 15 characters of the text
    // alone. A code without a text gives 0.
    EXPECT_EQ(format(FORMAT_MESSAGE_MAX_WIDTH_MASK, E_POINTER), 15u);
    EXPECT_STREQ(text, L"Invalid pointer");
    EXPECT_EQ(format(0, MakeHResult(0x8004FFFB)), 0u);
}

TEST(Languages, ComeFromTheEnvironment)
{
    struct Case
    {
        const char* name;
        LANGID id;
        const wchar_t* codePage;
    };
    const Case cases[] = {{"de_DE.UTF-8", 0x0407, L"1252"}, {"pt_BR", 0x0416, L"1252"},   {"pt_PT", 0x0816, L"1252"},
                          {"zh_TW", 0x0404, L"950"},        {"zh_CN", 0x0804, L"936"},    {"th", 0x041E, L"874"},
                          {"C", 0x0409, L"1252"},           {"C.UTF-8", 0x0409, L"1252"}, {"tr_TR", 0x041F, L"1254"}};
    const char* before = getenv("LC_ALL");
    // The text is copied because setenv may invalidate what getenv returned. Afterwards the old
    // pointer is just tested for null, to tell an unset variable from an empty one.
    const std::string kept = before ? before : "";
    for (const Case& c : cases)
    {
        setenv("LC_ALL", c.name, 1);
        EXPECT_EQ(GetUserDefaultUILanguage(), c.id) << c.name;
        wchar_t codePage[7]{};
        EXPECT_GT(GetLocaleInfoW(c.id, LOCALE_IDEFAULTANSICODEPAGE, codePage, 7), 0);
        EXPECT_STREQ(codePage, c.codePage) << c.name;
    }
    before ? setenv("LC_ALL", kept.c_str(), 1) : unsetenv("LC_ALL");
}

TEST(Times, BecomeFields)
{
    // 2024-02-29 13:45:06.789
    const uint64_t time = 133536879067890000;
    const FILETIME fileTime{static_cast<DWORD>(time), static_cast<DWORD>(time >> 32)};
    SYSTEMTIME fields{};
    ASSERT_TRUE(FileTimeToSystemTime(&fileTime, &fields));
    // The third field is the day of the week counted from Sunday, so 4 is Thursday.
    const SYSTEMTIME wanted{2024, 2, 4, 29, 13, 45, 6, 789};
    EXPECT_EQ(memcmp(&fields, &wanted, sizeof(fields)), 0);
    wchar_t text[64];
    EXPECT_GT(GetDateFormatW(0x0400, 0, &fields, nullptr, text, 64), 1);
    EXPECT_NE(std::wstring(text).find(L"29"), std::wstring::npos);
    // A time of day does not show the month, yet an invalid one has to make the call fail and
    // clear the date still in the buffer.
    fields.wMonth = 13;
    EXPECT_EQ(GetTimeFormatW(0x0400, 0, &fields, nullptr, text, 64), 0);
    EXPECT_STREQ(text, L"");
}
