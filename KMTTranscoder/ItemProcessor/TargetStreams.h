// How many streams a target takes, and their languages; whatever the source is.
#pragma once

#include "Helper/DirectShowHelper.h"
#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"
#include "KMTTranscoder/System/Iso639LanguageTable.h"

struct StreamLimits
{
    LONG video = 0, audio = 0, subpicture = 0;
};
// E_POINTER without a generic profile.
HRESULT GetStreamLimits(CProfileWrapper& profileWrapper, StreamLimits& limits);

struct StreamLanguage
{
    std::wstring code, name;
};
using LanguageLookup = const Iso639LanguageRecord*(std::wstring_view code);
// Tells them to the encoder's inputs that the pins are connected to. A language that can't be set is left out.
void SetStreamLanguages(const DirectShowHelper::PinList& pins, const std::vector<StreamLanguage>& languages,
                        LanguageLookup& find);
