// The languages of ISO 639-2 with their codes and English names.
#pragma once

#include <string>
#include <string_view>

struct Iso639LanguageRecord
{
    const wchar_t* m_strISO639Alpha3B;         // three letters, as libraries use it
    const wchar_t* m_strISO639Alpha3T;         // where another code comes from the language's own name
    const wchar_t* m_strISO639Alpha2;          // two letters
    const wchar_t* m_strISO639Alpha2Withdrawn; // an older two-letter code that still occurs
    const wchar_t* m_strEnglishName;

    const wchar_t* GetAlpha3Code() const { return *m_strISO639Alpha3T ? m_strISO639Alpha3T : m_strISO639Alpha3B; }
};

namespace Iso639LanguageTable
{
inline constexpr int Count = 485;

// By code; the caller keeps the index below Count.
const Iso639LanguageRecord& GetRecord(int index);
// Null when no language has the code. Letters count as they are written, and an empty code is nobody's.
const Iso639LanguageRecord* FindByAlpha2Code(std::wstring_view code);
const Iso639LanguageRecord* FindByCode(std::wstring_view code); // of two or three letters
// The code in what files and clients write: "de" for "de-AT", "deu" for "DEU".
std::wstring GetCode(std::wstring_view language);
} // namespace Iso639LanguageTable
