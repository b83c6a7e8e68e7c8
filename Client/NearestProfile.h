// What nobody has set stays as the source has it, or as the format usually does; else it becomes the nearest possible.
#pragma once

#include "Source.h"

#include <KMTProfiles.h>
#include <atlbase.h>

#include <functional>
#include <vector>

// Makes a new profile with settings "PROPERTY=VALUE", or throws the failure of one.
using ProfileMaker = std::function<CComPtr<IKMTranscoderProfileGeneric>(const std::vector<std::wstring>& settings)>;

// The profile that is nearest to the source among those that the format and the user's settings allow. Of the source
// only the sound's channels, rate and depth count, where they are known.
CComPtr<IKMTranscoderProfileGeneric> MakeNearestProfile(const ProfileMaker& make, const SourceFacts& source,
                                                        const std::vector<std::wstring>& settings);
// What the settings have changed beside themselves: "PROPERTY=VALUE, …", or empty. usual: the profile without them.
std::wstring GetSideEffects(IKMTranscoderProfileGeneric* usual, IKMTranscoderProfileGeneric* profile,
                            const std::vector<std::wstring>& settings);
