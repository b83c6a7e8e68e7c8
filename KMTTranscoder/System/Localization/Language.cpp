/*
 * Finds rows of the language table by LANGID, code, culture or name and answers questions about
 * them. A CLanguage holds just an index: Find sets it to the first row that fits or to Invalid,
 * and Row turns it back into data, with an empty row for a negative index. Fallbacks go from the
 * exact row to the first one of the same language and then to row 0.
 */
#include "KMTTranscoder/System/Localization/Language.h"

#include <algorithm>
#include <cwchar>

namespace
{
LANGID PrimaryLanguage(LANGID id)
{
    // The low ten bits are the language, the rest the region: 0x0C07, German of Austria, splits
    // into 7 and 3.
    return id & 0x3FF;
}
int SubLanguage(LANGID id)
{
    return id >> 10;
}
} // namespace

CLanguage CLanguage::At(LONG index)
{
    CLanguage language;
    language.m_index = index;
    return language;
}

template <class Fits> CLanguage CLanguage::Find(const Fits& fits)
{
    const auto row = std::ranges::find_if(LanguageTable, fits);
    return At(row == LanguageTable.end() ? Invalid : static_cast<LONG>(row - LanguageTable.begin()));
}

const LanguageTableRow& CLanguage::Row() const
{
    // Culture and code are empty rather than null, since operator< and the comparisons read them
    // without a check.
    static constexpr LanguageTableRow noRow{.culture = L"", .code = L""};
    return IsValid() ? LanguageTable[m_index] : noRow;
}

CLanguage::CLanguage(LANGID id, bool allowFallback)
    : CLanguage(Find([id](const LanguageTableRow& row) { return row.id == id; }))
{
    if (!IsValid() && allowFallback)
        *this = FromPrimary(PrimaryLanguage(id));
}

CLanguage CLanguage::FromPrimary(LANGID primary, int excludedSubLanguage)
{
    const CLanguage first = Find([&](const LanguageTableRow& row) { return PrimaryLanguage(row.id) == primary; });
    // Only the first row of the language is looked at: if it has the excluded sublanguage, the
    // default follows, not the next row. Sublanguages are never negative, so -1 excludes nothing.
    return first.IsValid() && SubLanguage(first.GetLangId()) != excludedSubLanguage ? first : GetDefault();
}

CLanguage CLanguage::FromText(const wchar_t* text, const wchar_t* LanguageTableRow::*column, size_t shortest,
                              size_t longest, bool allowFallback)
{
    if (text && !*text)
        return {};
    // The length decides what is well-formed. "de" as a culture is too short and gives the invalid
    // language even with allowFallback.
    if (!text || std::wcslen(text) < shortest || std::wcslen(text) > longest)
        return At(Invalid);
    const CLanguage exact = Find([&](const LanguageTableRow& row) { return _wcsicmp(row.*column, text) == 0; });
    if (exact.IsValid() || !allowFallback)
        return exact;
    // The first two letters are compared with the culture whichever column was searched, so an
    // unknown code "DEX" fits a row with "de-DE".
    const CLanguage related = Find([&](const LanguageTableRow& row) { return _wcsnicmp(row.culture, text, 2) == 0; });
    return related.IsValid() ? related : GetDefault();
}

CLanguage CLanguage::FromCulture(const wchar_t* culture, bool allowFallback)
{
    return FromText(culture, &LanguageTableRow::culture, 5, 19, allowFallback);
}

CLanguage CLanguage::FromCode(const wchar_t* code, bool allowFallback)
{
    return FromText(code, &LanguageTableRow::code, 3, 3, allowFallback);
}

CLanguage CLanguage::FromCodeOrCulture(const wchar_t* text, bool allowFallback)
{
    const CLanguage byCode = FromCode(text, false);
    return byCode.IsValid() ? byCode : FromCulture(text, allowFallback);
}

CLanguage CLanguage::FromName(const wchar_t* name)
{
    return Find([name](const LanguageTableRow& row) {
        return name && (std::wcscmp(row.alternativeName, name) == 0 || std::wcscmp(row.englishName, name) == 0);
    });
}

bool CLanguage::FromIndex(unsigned index, CLanguage* pLanguage)
{
    if (!pLanguage || index >= LanguageTable.size())
        return false;
    *pLanguage = At(static_cast<LONG>(index));
    return true;
}

bool CLanguage::IsEnglish() const
{
    const std::wstring_view code = GetCode();
    return code == L"ENU" || code == L"ENG" || code == L"ENA";
}

bool CLanguage::HasSamePrimaryLanguage(CLanguage other) const
{
    return PrimaryLanguage(GetLangId()) == PrimaryLanguage(other.GetLangId());
}

bool CLanguage::operator<(const CLanguage& other) const
{
    return _wcsicmp(GetCode(), other.GetCode()) < 0;
}

LONG CLanguage::GetAnsiCodePage() const
{
    // The system gives the number as text, "1252" for English (U.S.).
    wchar_t text[7];
    return IsValid() && GetLocaleInfoW(GetLangId(), LOCALE_IDEFAULTANSICODEPAGE, text, std::size(text))
               ? static_cast<LONG>(WideToInt64(text))
               : 0;
}

CLanguage CLanguage::GetBaseLanguage(bool preferOther) const
{
    if (!IsValid())
        return preferOther ? GetDefault() : *this;
    if (*Row().redirectCulture)
        return FromCulture(Row().redirectCulture, true);
    // With preferOther, German of Austria excludes sublanguage 3, so a first German row with
    // sublanguage 1 is taken. German of Germany excludes 1, and the same row gives way to English
    // (U.S.).
    return FromPrimary(PrimaryLanguage(GetLangId()), preferOther ? SubLanguage(GetLangId()) : -1);
}

LONG GetUserDefaultLanguageClass()
{
    return CLanguage::FromUserDefault(false).GetClass();
}
