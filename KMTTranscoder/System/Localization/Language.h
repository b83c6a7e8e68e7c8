// A language of the user interface, as a row of the language table. A value: any thread may use it.
// The engine itself names languages by their LANGID only.
#pragma once

#include "KMTTranscoder/System/Localization/LanguageTable.h"

// A lookup that finds nothing gives the invalid language; an empty code or culture gives none. With allowFallback, a
// well-formed name that isn't in the table gives the first row of its language, else English (U.S.).
class CLanguage
{
public:
    CLanguage() = default; // none
    explicit CLanguage(LANGID id, bool allowFallback = false);
    static CLanguage FromSystemDefault(bool allowFallback)
    {
        return CLanguage(GetSystemDefaultLangID(), allowFallback);
    }
    static CLanguage FromUserDefault(bool allowFallback) { return CLanguage(GetUserDefaultLangID(), allowFallback); }
    static CLanguage FromSystemDefaultUI(bool allowFallback)
    {
        return CLanguage(GetSystemDefaultUILanguage(), allowFallback);
    }
    static CLanguage FromUserDefaultUI(bool allowFallback)
    {
        return CLanguage(GetUserDefaultUILanguage(), allowFallback);
    }
    static CLanguage FromCulture(const wchar_t* culture, bool allowFallback); // "en-US", case ignored
    static CLanguage FromCode(const wchar_t* code, bool allowFallback);       // "ENU", case ignored
    static CLanguage FromCodeOrCulture(const wchar_t* text, bool allowFallback);
    static CLanguage FromName(const wchar_t* name); // "German", exactly
    static bool FromIndex(unsigned index, CLanguage* pLanguage);
    static CLanguage GetDefault() { return At(0); } // English (U.S.)

    bool IsValid() const { return m_index >= 0; }
    bool IsNone() const { return m_index == None; }
    bool IsDefault() const { return *this == GetDefault(); }
    bool IsEnglish() const; // not that of Canada
    bool HasSamePrimaryLanguage(CLanguage other) const;
    bool operator==(const CLanguage&) const = default;
    bool operator<(const CLanguage& other) const; // by code: invalid and none come first, and rank alike

    // Unless the language is valid, culture and code are empty and everything else is null or 0.
    LANGID GetLangId() const { return Row().id; }
    const wchar_t* GetLanguageConstant() const { return Row().languageConstant; }
    const wchar_t* GetSubLanguageConstant() const { return Row().subLanguageConstant; }
    const wchar_t* GetCulture() const { return Row().culture; }
    const wchar_t* GetCode() const { return Row().code; }
    const wchar_t* GetCountry() const { return IsValid() ? Row().country : nullptr; }
    const wchar_t* GetIso639B() const { return Row().iso639B; }
    const wchar_t* GetIso639T() const { return Row().iso639T; }
    const wchar_t* GetEnglishName() const { return Row().englishName; }
    const wchar_t* GetDisplayName() const { return *Row().alternativeName ? Row().alternativeName : GetEnglishName(); }
    LONG GetClass() const { return Row().languageClass; }
    LONG GetAnsiCodePage() const;
    // What stands in for this language. With preferOther, English (U.S.) where that would be the language itself.
    CLanguage GetBaseLanguage(bool preferOther) const;

private:
    static constexpr LONG Invalid = -1, None = -2;

    static CLanguage At(LONG index);
    template <class Fits> static CLanguage Find(const Fits& fits);
    static CLanguage FromText(const wchar_t* text, const wchar_t* LanguageTableRow::*column, size_t shortest,
                              size_t longest, bool allowFallback);
    static CLanguage FromPrimary(LANGID primary, int excludedSubLanguage = -1);
    const LanguageTableRow& Row() const;

    LONG m_index = None;
};

// 0 when the user's language isn't in the table.
LONG GetUserDefaultLanguageClass();
