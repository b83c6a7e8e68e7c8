// A sound target keeps the channels, the rate and the depth of its source.
#pragma once

#include "Source.h"

#include <KMTProfiles.h>
#include <atlbase.h>

#include <functional>
#include <vector>

// Makes a new profile with settings "PROPERTY=VALUE", or throws the failure of one.
using ProfileMaker = std::function<CComPtr<IKMTranscoderProfileGeneric>(const std::vector<std::wstring>& settings)>;

// The profile that is nearest to the source among those that the format and the user's settings allow.
CComPtr<IKMTranscoderProfileGeneric> MakeProfileLikeSource(const ProfileMaker& make, const SourceFacts& source,
                                                           const std::vector<std::wstring>& settings);
