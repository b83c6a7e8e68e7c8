// The user's language, and dates and times as the user writes them.
#include "ThreadLocale.h"

#include <PlatformSettings.h>

#include <algorithm>
#include <ctime>

namespace
{
struct LanguageRow
{
    const char* name; // as LANG begins; a longer name goes before its beginning
    LANGID id;
    int codePage;
};
constexpr LANGID English = 0x0409;
// Searched from the top, by name in UserLanguage and by id in GetLocaleInfoW, and the first match
// wins. Some ids occur twice, such as 0x0414 for "nb" and "no"; their rows must agree on the code
// page, since the search by id sees the first one alone.
constexpr LanguageRow Languages[] = {
    {"zh_TW", 0x0404, 950},  {"zh_HK", 0x0C04, 950},  {"zh_MO", 0x1404, 950},  {"zh_SG", 0x1004, 936},
    {"zh", 0x0804, 936},     {"ja", 0x0411, 932},     {"ko", 0x0412, 949},     {"th", 0x041E, 874},
    {"cs", 0x0405, 1250},    {"hu", 0x040E, 1250},    {"pl", 0x0415, 1250},    {"sk", 0x041B, 1250},
    {"sl", 0x0424, 1250},    {"hr", 0x041A, 1250},    {"ru", 0x0419, 1251},    {"uk", 0x0422, 1251},
    {"el", 0x0408, 1253},    {"tr", 0x041F, 1254},    {"he", 0x040D, 1255},    {"ar_SA", 0x0401, 1256},
    {"ar_IQ", 0x0801, 1256}, {"ar_EG", 0x0C01, 1256}, {"ar_LY", 0x1001, 1256}, {"ar_DZ", 0x1401, 1256},
    {"ar_MA", 0x1801, 1256}, {"ar_TN", 0x1C01, 1256}, {"ar_OM", 0x2001, 1256}, {"ar_YE", 0x2401, 1256},
    {"ar_SY", 0x2801, 1256}, {"ar_JO", 0x2C01, 1256}, {"ar_LB", 0x3001, 1256}, {"ar_KW", 0x3401, 1256},
    {"ar_AE", 0x3801, 1256}, {"ar_BH", 0x3C01, 1256}, {"ar_QA", 0x4001, 1256}, {"ar", 0x0401, 1256},
    {"da", 0x0406, 1252},    {"de_CH", 0x0807, 1252}, {"de_AT", 0x0C07, 1252}, {"de_LU", 0x1007, 1252},
    {"de", 0x0407, 1252},    {"en_GB", 0x0809, 1252}, {"en_AU", 0x0C09, 1252}, {"en_CA", 0x1009, 1252},
    {"en_NZ", 0x1409, 1252}, {"en_IE", 0x1809, 1252}, {"en_ZA", 0x1C09, 1252}, {"en", English, 1252},
    {"es_MX", 0x080A, 1252}, {"es_AR", 0x2C0A, 1252}, {"es", 0x0C0A, 1252},    {"fi", 0x040B, 1252},
    {"fr_BE", 0x080C, 1252}, {"fr_CA", 0x0C0C, 1252}, {"fr_CH", 0x100C, 1252}, {"fr", 0x040C, 1252},
    {"it_CH", 0x0810, 1252}, {"it", 0x0410, 1252},    {"nl_BE", 0x0813, 1252}, {"nl", 0x0413, 1252},
    {"nn", 0x0814, 1252},    {"nb", 0x0414, 1252},    {"no", 0x0414, 1252},    {"pt_BR", 0x0416, 1252},
    {"pt", 0x0816, 1252},    {"sv", 0x041D, 1252},
};

// Zero means that the thread has set nothing, and GetThreadLocale then answers with the user's
// language. Setting zero goes back to that.
thread_local LCID g_threadLocale = 0;

LANGID UserLanguage()
{
    // The program's own setting comes first, then LC_ALL, then LANG. An empty value counts as
    // unset, so the next source is asked.
    std::string name = Utf8FromWide(PlatformSettingsScope::Get().language);
    for (const char* variable : {"LC_ALL", "LANG"})
        if (const char* value = name.empty() ? getenv(variable) : nullptr)
            name = value;
    for (const LanguageRow& row : Languages)
    {
        const size_t length = strlen(row.name);
        // The name must not go on with a letter after the match: "de_AT.UTF-8" fits "de_AT", and
        // "de_BE" falls through to "de", but "fil_PH" isn't taken for "fi".
        if (name.compare(0, length, row.name) == 0 &&
            (name.size() == length || !isalpha(static_cast<uint8_t>(name[length]))))
            return row.id;
    }
    return English;
}

// Sizes count characters including the final zero, so "1252" needs 5. A size of 0 asks for that
// number; a buffer that is too small stays untouched and gives 0.
int CopyText(const std::wstring& text, LPWSTR buffer, int size)
{
    const int needed = static_cast<int>(text.size()) + 1;
    if (size == 0)
        return needed;
    if (!buffer || size < needed)
    {
        SetLastError(ERROR_INSUFFICIENT_BUFFER);
        return 0;
    }
    text.copy(buffer, text.size());
    buffer[text.size()] = 0;
    return needed;
}

int FormatTime(const SYSTEMTIME* time, const char* format, LPWSTR buffer, int size)
{
    // Emptied first, so a caller that ignores the failure still finds a terminated string.
    if (buffer && size > 0)
        *buffer = 0;
    if (!time || time->wMonth < 1 || time->wMonth > 12 || time->wDay < 1 || time->wDay > 31 || time->wHour > 23 ||
        time->wMinute > 59 || time->wSecond > 59 || time->wYear < 1601)
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    std::tm fields{};
    // tm counts years from 1900 and months from 0: March 2024 becomes 124 and 2.
    fields.tm_year = time->wYear - 1900;
    fields.tm_mon = time->wMonth - 1;
    fields.tm_mday = time->wDay;
    fields.tm_hour = time->wHour;
    fields.tm_min = time->wMinute;
    fields.tm_sec = time->wSecond;
    // Made from the environment on the first call and kept from then on. newlocale gives null when
    // the environment names a locale that isn't installed, and the plain one stands in.
    static const locale_t user = [] {
        const locale_t own = newlocale(LC_ALL_MASK, "", nullptr);
        return own ? own : GetPlainLocale();
    }();
    char text[200];
    // strftime_l returns 0 when the text doesn't fit, and the array's content is then undefined;
    // taking the returned length makes that an empty text.
    return CopyText(WideFromUtf8({text, strftime_l(text, sizeof(text), format, &fields, user)}), buffer, size);
}
} // namespace

LCID GetThreadLocale()
{
    return g_threadLocale ? g_threadLocale : UserLanguage();
}

BOOL SetThreadLocale(LCID locale)
{
    g_threadLocale = locale;
    return TRUE;
}

LANGID GetSystemDefaultLangID()
{
    return UserLanguage();
}

LANGID GetUserDefaultLangID()
{
    return UserLanguage();
}

LANGID GetSystemDefaultUILanguage()
{
    return UserLanguage();
}

LANGID GetUserDefaultUILanguage()
{
    return UserLanguage();
}

int GetLocaleInfoW(LCID locale, DWORD type, LPWSTR buffer, int size)
{
    const bool isDefault = locale == 0 || locale == LOCALE_USER_DEFAULT || locale == LOCALE_SYSTEM_DEFAULT;
    // The low 16 bits of a locale are its language and the bits above them the sort order, so
    // 0x10407 is looked up as 0x0407.
    const LANGID id = isDefault ? UserLanguage() : static_cast<LANGID>(locale);
    if (type != LOCALE_IDEFAULTANSICODEPAGE || locale > 0xFFFFF)
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    // The number is handed out as text. A language without a row gets 1252.
    const auto row = std::ranges::find(Languages, id, &LanguageRow::id);
    return CopyText(std::to_wstring(row == std::end(Languages) ? 1252 : row->codePage), buffer, size);
}

BOOL FileTimeToSystemTime(const FILETIME* fileTime, SYSTEMTIME* systemTime)
{
    // A null file time becomes a value with the top bit set, so the check below rejects it
    // together with times that are too large.
    const uint64_t time =
        fileTime ? static_cast<uint64_t>(fileTime->dwHighDateTime) << 32 | fileTime->dwLowDateTime : UINT64_MAX;
    if (!systemTime || time >> 63)
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    // File times count steps of 100 nanoseconds from 1601, and time_t counts seconds from 1970.
    // For example, 116444736000000000 / 10000000 - 11644473600 is 0, the start of 1970; earlier
    // dates turn negative, which gmtime_r accepts. As the time is below 2^63, the year is at most
    // 30828 and fits a WORD.
    constexpr int64_t secondsFrom1601 = 11644473600;
    const time_t seconds = static_cast<time_t>(time / 10000000) - secondsFrom1601;
    std::tm fields{};
    gmtime_r(&seconds, &fields);
    *systemTime = {static_cast<WORD>(fields.tm_year + 1900), static_cast<WORD>(fields.tm_mon + 1),
                   static_cast<WORD>(fields.tm_wday),        static_cast<WORD>(fields.tm_mday),
                   static_cast<WORD>(fields.tm_hour),        static_cast<WORD>(fields.tm_min),
                   static_cast<WORD>(fields.tm_sec),         static_cast<WORD>(time / 10000 % 1000)};
    return TRUE;
}

int GetDateFormatW(LCID locale, DWORD flags, const SYSTEMTIME* time, LPCWSTR format, LPWSTR buffer, int size)
{
    return FormatTime(time, "%x", buffer, size);
}

int GetTimeFormatW(LCID locale, DWORD flags, const SYSTEMTIME* time, LPCWSTR format, LPWSTR buffer, int size)
{
    return FormatTime(time, "%X", buffer, size);
}
