/*
 * Reads language texts from a source's pin, and sets them at the inputs to which the pins are
 * connected. Codes are brought to three letters on the way, by the caller's lookup or, failing
 * that, by their form. A pin that isn't connected, or whose input takes no language, is passed
 * over without an error.
 */
#include "KMTTranscoder/ItemProcessor/StreamLanguages.h"

#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoFilters.h>

#include <algorithm>

namespace
{
// Three letters; empty: it is none. The table has the languages of libraries, and not every other one.
std::wstring GetAlpha3Code(const std::wstring& language, LanguageLookup& find)
{
    const std::wstring code = Iso639LanguageTable::GetCode(language);
    if (const Iso639LanguageRecord* const record = find(code))
        return record->GetAlpha3Code();
    // Without a record, a code of three small letters such as "qaa" goes through unchanged; two
    // letters, or a digit among them, give an empty text.
    const bool isCode = code.size() == 3 && std::ranges::all_of(code, [](wchar_t c) { return c >= L'a' && c <= L'z'; });
    return isCode ? code : L"";
}

HRESULT SetStreamLanguage(IPin* pPin, const StreamLanguage& language, LanguageLookup& find)
{
    CComPtr<IPin> input;
    CComPtr<KavoDigital::IKDLanguage> target;
    KM_TRY(DirectShowHelper::GetConnectedPin(pPin, &input));
    KM_TRY(input.QueryInterface(&target));
    const std::wstring code = GetAlpha3Code(language.code, find);
    if (code.empty())
        return E_FAIL;
    // The code stands in for a missing name. The temporary string lives until the call returns.
    return target->SetLanguageInfo(code.c_str(), (language.name.empty() ? code : language.name).c_str());
}
} // namespace

StreamLanguage ReadPinLanguage(IPin* pPin)
{
    // Preset to null and tested below, because a std::wstring can't be made from a null pointer.
    // The texts are copied and not freed here.
    const WCHAR *language = nullptr, *name = nullptr;
    const CComQIPtr<KavoDigital::IKDLanguage> texts(pPin);
    if (!texts || FAILED(texts->GetLanguageInfo(&language, &name)))
        return {};
    return {language ? language : L"", name ? name : L""};
}

void SetStreamLanguages(const DirectShowHelper::PinList& pins, const std::vector<StreamLanguage>& languages,
                        LanguageLookup& find)
{
    // The shorter list sets the end, and a failure at one pin doesn't keep the next from its
    // language.
    for (size_t i = 0; i < std::min(pins.size(), languages.size()); ++i)
        SetStreamLanguage(pins[i], languages[i], find);
}
