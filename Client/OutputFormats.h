// What comes out for which extension.
#pragma once

#include "Arguments.h"
#include "Source.h"

#include <KMTProfiles.h>
#include <atlbase.h>

// The profile for the output's extension, with the user's settings.
CComPtr<IKMTranscoderProfileGeneric> MakeProfile(const Arguments& arguments, const SourceFacts& source);
// What the settings have changed in it beside themselves: "PROPERTY=VALUE, …", or empty.
std::wstring GetSideEffects(const Arguments& arguments, SourceFacts source, IKMTranscoderProfileGeneric* profile);
// "wav, mp3, …"
std::wstring GetKnownExtensions();
// The format is one for sound, but its profile would take pictures too.
bool MustLeaveOutPictures(const Arguments& arguments);
