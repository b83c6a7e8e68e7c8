/*
 * Loads dictionaries from module resources into the merged one, copies the texts of one language
 * out of it and answers lookups from that copy. The copy is made when a language is selected:
 * texts loaded later can't be found until SetLocalizationLanguage runs again. g_lock guards both
 * dictionaries and isn't recursive, so a function that holds it must not call another that takes
 * it.
 */
#include "KMTTranscoder/System/Localization/Dictionaries.h"

#include "KMTTranscoder/System/Localization/Utf16.h"

#include <algorithm>
#include <mutex>

namespace
{
constexpr UINT KeyCodePage = 1252;

std::mutex g_lock;
CMergedLocalizationDictionary g_merged;
CLocalizationDictionary g_selected;

std::wstring ToWide(const std::string& text, UINT codePage)
{
    // One character for each byte is room enough where a character takes one or more bytes; the
    // text then shrinks to the count that the conversion returns, 0 for an empty text.
    std::wstring wide(text.size(), L'\0');
    const int length = static_cast<int>(text.size());
    wide.resize(MultiByteToWideChar(codePage, 0, text.data(), length, wide.data(), length));
    return wide;
}

// Dictionaries have the Spanish of Spain under its traditional code.
CLanguage GetDictionaryLanguage(CLanguage language)
{
    return language == CLanguage::FromCode(L"ESN", false) ? CLanguage::FromCode(L"ESP", false) : language;
}

// Empty when it is missing.
std::span<const BYTE> GetBytes(HINSTANCE module, HRSRC resource)
{
    const void* const data = resource ? LockResource(LoadResource(module, resource)) : nullptr;
    return {static_cast<const BYTE*>(data), data ? SizeofResource(module, resource) : 0};
}

// A block holds 16 texts, each behind the number of its units. Empty when it is missing or the block ends too early.
std::wstring LoadTableString(HINSTANCE module, UINT id)
{
    // Blocks are numbered from 1: id 100 is in block 7 (100 >> 4 is 6, plus 1), as entry 4 (100 &
    // 15).
    std::span<const BYTE> block = GetBytes(module, FindResourceW(module, (id >> 4) + 1, RT_STRING));
    for (UINT entry = 0; block.size() >= 2; ++entry)
    {
        const size_t size = 2 * (block[0] | block[1] << 8);
        // The loop condition leaves at least 2 bytes here, so the subtraction can't wrap.
        if (size > block.size() - 2)
            break;
        if (entry == (id & 15))
            return WideFromUtf16(block.subspan(2, size));
        block = block.subspan(2 + size);
    }
    return {};
}
} // namespace

void CMergedLocalizationDictionary::Serialize(IArchive& archive)
{
    constexpr char Header[] = "Multiglossary merged dictionary file";
    std::string header = Header;
    SerializeValue(archive, header);
    // Loading has replaced the header by what the archive holds; storing leaves it as it was and
    // passes.
    if (header != Header)
        throw IArchive::WrongHeader;
    uint32_t version = 0x01000000;
    SerializeValue(archive, version);
    m_texts.Serialize(archive);
}

bool CLocalizationDictionary::SetLanguage(CLanguage language)
{
    if (!m_texts.empty())
        return false;
    m_language = language;
    m_codePage = language.GetAnsiCodePage();
    return true;
}

bool CLocalizationDictionary::Translate(const wchar_t* key, std::wstring& out) const
{
    std::wstring wanted = key ? key : L"";
    auto found = m_texts.find(wanted);
    // "&File" is looked up as it stands and then as "File". Without an '&' to remove there is no
    // second search.
    if (found == m_texts.end() && std::erase(wanted, L'&') > 0)
        found = m_texts.find(wanted);
    if (found == m_texts.end())
        return false;
    out = found->second;
    return true;
}

int LoadMergedDictionary(HINSTANCE module, UINT id)
try
{
    CArchive archive(GetBytes(module, FindResourceW(module, id, DictionaryResourceType)));
    const std::lock_guard lock(g_lock);
    // A missing resource makes an empty archive: the length of the header already throws
    // EndOfData, and the result is 0.
    g_merged.Serialize(archive);
    return 1;
}
catch (IArchive::EXCEPTION)
{
    return 0;
}

bool SetLocalizationLanguage(CLanguage language)
{
    const std::lock_guard lock(g_lock);
    // The texts go first, as SetLanguage refuses while there are any. For none it ends here, and
    // GetLocalizationLanguage still gives the language selected before.
    g_selected.Clear();
    if (language.IsNone())
        return true;
    language = GetDictionaryLanguage(language);
    g_selected.SetLanguage(language);
    bool hasTexts = false;
    // The map compares languages by code, so an invalid language would find a text stored under
    // the empty code; IsValid prevents that.
    for (const auto& [key, texts] : g_merged.m_texts)
        if (const auto text = texts.find(language); language.IsValid() && text != texts.end())
        {
            g_selected.Add(ToWide(key, KeyCodePage), ToWide(text->second, g_selected.GetCodePage()));
            hasTexts = true;
        }
    return hasTexts;
}

CLanguage GetLocalizationLanguage()
{
    const std::lock_guard lock(g_lock);
    return g_selected.GetLanguage();
}

bool IsLocalizationLanguageAvailable(CLanguage language)
{
    if (!language.IsValid())
        return language.IsNone();
    language = GetDictionaryLanguage(language);
    const std::lock_guard lock(g_lock);
    return std::ranges::any_of(g_merged.m_texts, [&](const auto& entry) { return entry.second.contains(language); });
}

bool TranslateOrKey(const wchar_t* key, std::wstring& out)
{
    // The key may point into the output, as it does for LoadLocalizedString. Translate therefore
    // works on its own copy of the key and writes only at the end.
    const std::lock_guard lock(g_lock);
    if (g_selected.Translate(key, out))
        return true;
    out = key ? key : L"";
    return false;
}

bool LoadLocalizedString(HINSTANCE module, UINT id, std::wstring& out)
{
    if (std::wstring text = LoadTableString(module, id); !text.empty())
        out = std::move(text);
    return !out.empty() && TranslateOrKey(out, out);
}
