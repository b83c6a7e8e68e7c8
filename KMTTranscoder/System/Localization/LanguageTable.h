// The languages of user interfaces. Lookups take the first row that fits, so the order counts.
#pragma once

#include <windows.h>

#include <array>

struct LanguageTableRow
{
    LANGID id;
    const wchar_t* languageConstant;
    const wchar_t* subLanguageConstant;
    const wchar_t* culture; // "en-US"
    const wchar_t* code;    // "ENU"
    wchar_t country[3];
    const wchar_t* iso639B;
    const wchar_t* iso639T;
    const wchar_t* englishName;
    LONG languageClass;                   // 1 to 3
    const wchar_t* redirectCulture = L""; // the base language, where it has another primary language
    const wchar_t* alternativeName = L"";
};

extern const std::array<LanguageTableRow, 73> LanguageTable;
