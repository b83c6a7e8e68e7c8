// What comes out for which extension.
#pragma once

#include "Arguments.h"

#include <KMTProfiles.h>
#include <atlbase.h>

// The profile for the output's extension, with the user's settings.
CComPtr<IKMTranscoderProfileGeneric> MakeProfile(const Arguments& arguments);
