// The properties of a profile as texts.
#pragma once

#include <KMTProfiles.h>

#include <string>
#include <vector>

// Sets "PROPERTY=VALUE" in the section of the profile that has the property.
void SetProperty(IKMTranscoderProfileGeneric* profile, const std::wstring& setting);
// 0 where the section has no such number.
LONGLONG GetNumber(IKMProfilePropertyContainer* section, const std::wstring& name);
// Empty where they aren't a list.
std::vector<LONGLONG> GetAllowedNumbers(IKMProfilePropertyContainer* section, const std::wstring& name,
                                        bool besideOtherSettings = false);
// The encoder profile decides the container. Other settings may bring another one with them.
std::wstring GetContainer(IKMTranscoderProfileGeneric* profile);
