// The languages of the streams that a target takes, whatever the source is.
#pragma once

#include "Helper/DirectShowHelper.h"
#include "KMTTranscoder/System/Iso639LanguageTable.h"

struct StreamLanguage
{
    std::wstring code, name;
};
StreamLanguage ReadPinLanguage(IPin* pPin); // what a source tells itself, as external subtitles do

using LanguageLookup = const Iso639LanguageRecord*(std::wstring_view code);
// Tells them to the encoder's inputs that the pins are connected to. A language that can't be set is left out.
void SetStreamLanguages(const DirectShowHelper::PinList& pins, const std::vector<StreamLanguage>& languages,
                        LanguageLookup& find);
