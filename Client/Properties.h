// The properties of a profile as texts.
#pragma once

#include <KMTProfiles.h>

#include <string>

// Sets "PROPERTY=VALUE" in the section of the profile that has the property.
void SetProperty(IKMTranscoderProfileGeneric* profile, const std::wstring& setting);
// The encoder profile decides the container. Other settings may bring another one with them.
std::wstring GetContainer(IKMTranscoderProfileGeneric* profile);
