/*
 * Sets the language of each pin's stream at the input that the pin is connected to, as far as the
 * caller's lookup knows the code.
 */
#include "KMTTranscoder/ItemProcessor/TargetStreams.h"

#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoFilters.h>

#include <algorithm>

namespace
{
HRESULT SetStreamLanguage(IPin* pPin, const StreamLanguage& language, LanguageLookup& find)
{
    CComPtr<IPin> input;
    CComPtr<KavoDigital::IKDLanguage> target;
    KM_TRY(DirectShowHelper::GetConnectedPin(pPin, &input));
    KM_TRY(input.QueryInterface(&target));
    const Iso639LanguageRecord* const record = find(language.code);
    // A code without a record leaves the input as it is, whatever name came with it.
    if (!record)
        return E_FAIL;
    const wchar_t* const code = record->GetAlpha3Code();
    // The three-letter code doubles as the name when there is none.
    return target->SetLanguageInfo(code, language.name.empty() ? code : language.name.c_str());
}
} // namespace

void SetStreamLanguages(const DirectShowHelper::PinList& pins, const std::vector<StreamLanguage>& languages,
                        LanguageLookup& find)
{
    // Lists of different length are matched up to the end of the shorter one.
    for (size_t i = 0; i < std::min(pins.size(), languages.size()); ++i)
        SetStreamLanguage(pins[i], languages[i], find);
}
