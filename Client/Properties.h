// The properties of a profile as texts.
#pragma once

#include "Failure.h"

#include <KMTProfiles.h>

#include <string>
#include <vector>

// Sets "PROPERTY=VALUE" in the section of the profile that has the property.
void SetProperty(IKMTranscoderProfileGeneric* profile, const std::wstring& setting);
std::wstring NameOf(const std::wstring& setting);
// A setting doesn't go with those before it, or needs another container than the output has.
struct Conflict : Failure
{
    using Failure::Failure;
};
void ApplySettings(IKMTranscoderProfileGeneric* profile, const std::vector<std::wstring>& settings,
                   const std::wstring& output);
// As it stands in the profile; empty when that has no such property.
std::wstring ReadProperty(IKMTranscoderProfileGeneric* profile, const std::wstring& name);
// 0 when it has no such number.
double ReadNumber(IKMTranscoderProfileGeneric* profile, const std::wstring& name);
// One more sound track, set as the first one of the model.
void AddSound(IKMTranscoderProfileGeneric* profile, IKMTranscoderProfileGeneric* model);
// The last word on a property; null when there is none.
const std::wstring* FindSetting(const std::vector<std::wstring>& settings, const std::wstring& name);
// Of a range, beside the other settings; 0 where there is none.
LONGLONG GetLargestNumber(IKMTranscoderProfileGeneric* profile, const std::wstring& name);
// As texts, by size or name; empty where there is no list.
std::vector<std::wstring> GetAllowedValues(IKMTranscoderProfileGeneric* profile, const std::wstring& name,
                                           bool besideOtherSettings = false);
