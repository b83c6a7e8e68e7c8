// What the profile types consist of: one function for each type.
#pragma once

#include "KMTTranscoder/ProfileSchema/ProfileBase.h"

namespace KMTProfile
{
ProfileDefinition ProfileAac();
ProfileDefinition ProfileAc3();
ProfileDefinition ProfileAiff();
ProfileDefinition ProfileApe();
ProfileDefinition ProfileFlac();
ProfileDefinition ProfileMp3();
ProfileDefinition ProfileMp3HD();
ProfileDefinition ProfileOgg();
ProfileDefinition ProfileWave();

using PropertyDescriptions = decltype(ProfileDefinition::descriptions);
// How the sound is mixed and how loud it becomes.
PropertyDescriptions GetMixingProperties();
} // namespace KMTProfile
