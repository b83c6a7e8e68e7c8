// What the profile types consist of: one function for each type.
#pragma once

#include "KMTTranscoder/ProfileSchema/PictureLimits.h"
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
ProfileDefinition ProfileMpeg();
ProfileDefinition ProfileDvdRecompilation();
ProfileDefinition ProfileWindowsMedia();
// Follows the encoder's profile database: after a reload new profiles get a new definition.
ProfileDefinitionPtr ProfileKavoDigital();

inline ProfilePropertyRestriction MakeRange(LONG defaultValue, const LongRange& range)
{
    return MakeRange(defaultValue, range.minimum, range.maximum, range.step);
}

using PropertyDescriptions = decltype(ProfileDefinition::descriptions);
// How the sound is mixed and how loud it becomes.
PropertyDescriptions GetMixingProperties();
// How the source's sound becomes the target's: copied or encoded.
ProfilePropertyRestriction GetPassThroughDescription();
// What happens to the picture before it is encoded.
PropertyDescriptions GetPictureProperties();
} // namespace KMTProfile
