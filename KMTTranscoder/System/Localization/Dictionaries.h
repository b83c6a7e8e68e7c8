// Localized texts. The process has one merged dictionary, with every text in every language, and one localization
// dictionary, with those of the selected language. Both are empty until somebody loads and selects.
// The engine itself only selects a language.
#pragma once

#include "KMTTranscoder/System/Localization/Archive.h"

inline constexpr wchar_t DictionaryResourceType[] = L"Dictionary";
inline constexpr UINT IDR_DICTIONARY = 201; // this library's

class CMergedLocalizationDictionary : public ISerializableObject
{
public:
    void Serialize(IArchive& archive) override;
    virtual ~CMergedLocalizationDictionary() = default;

    // Keys are in code page 1252, texts in that of their language.
    serializable_map<std::string, serializable_map<CLanguage, std::string>> m_texts;
};

class CLocalizationDictionary
{
public:
    virtual ~CLocalizationDictionary() = default;

    void Clear() { m_texts.clear(); }
    bool SetLanguage(CLanguage language); // refused while there are texts
    CLanguage GetLanguage() const { return m_language; }
    LONG GetCodePage() const { return m_codePage; }
    void Add(const std::wstring& key, const std::wstring& text) { m_texts.emplace(key, text); }
    // A key that isn't there is tried without its '&'. False leaves the output as it is.
    bool Translate(const wchar_t* key, std::wstring& out) const;

private:
    std::map<std::wstring, std::wstring> m_texts;
    CLanguage m_language;
    LONG m_codePage = 0;
};

// These work on the dictionaries of the process, under one lock.

// Adds the resource's texts. 1, or 0 when it is missing or damaged; what was read before the damage stays.
int LoadMergedDictionary(HINSTANCE module, UINT id);
inline bool TryLoadMergedDictionary(HINSTANCE module, UINT id)
{
    return LoadMergedDictionary(module, id) > 0;
}
// False when the language has no texts; it is selected all the same. None only takes the texts away.
bool SetLocalizationLanguage(CLanguage language);
CLanguage GetLocalizationLanguage();
bool IsLocalizationLanguageAvailable(CLanguage language);
// False: there is no translation, and the output is the key.
bool TranslateOrKey(const wchar_t* key, std::wstring& out);
inline bool TranslateOrKey(const std::wstring& key, std::wstring& out)
{
    return TranslateOrKey(key.c_str(), out);
}
// Translates a text of the module's string table, or else what the output holds.
bool LoadLocalizedString(HINSTANCE module, UINT id, std::wstring& out);
