/*
 * Maps profile type keys to the functions that supply their schema definitions, and makes schema
 * objects from them. CreateProfileSchema finds the row of a key, calls its function and hands the
 * definition to a new ProfileBase. Rows that go through Fixed share one constant definition among
 * their profiles, while the first row names its function directly and so doesn't use that cache.
 */
#include "KMTTranscoder/ProfileSchema/ProfileDefinitions.h"

#include <KMTProfiles.h>

#include <algorithm>

namespace KMTProfile
{
namespace
{
// Made once, when the first profile of the type is.
template <ProfileDefinition (*Make)()> ProfileDefinitionPtr Fixed()
{
    // Every Make is a separate instantiation with a static of its own; C++ initialises it once
    // even when threads race for it.
    static const ProfileDefinitionPtr definition = std::make_shared<const ProfileDefinition>(Make());
    return definition;
}

constexpr ProfileType ProfileTypes[] = {
    {KMT_PROFILETYPE_KAVODIGITAL_GENERIC, ProfileKavoDigital},
    {KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC, Fixed<ProfileWindowsMedia>},
    {KMT_PROFILETYPE_VIDEO_MPEG, Fixed<ProfileMpeg>},
    {KMT_PROFILETYPE_AUDIO_MP3, Fixed<ProfileMp3>},
    {KMT_PROFILETYPE_AUDIO_MP3HD, Fixed<ProfileMp3HD>},
    {KMT_PROFILETYPE_AUDIO_WAVE, Fixed<ProfileWave>},
    {KMT_PROFILETYPE_AUDIO_AAC, Fixed<ProfileAac>},
    {KMT_PROFILETYPE_AUDIO_OGG_VORBIS, Fixed<ProfileOgg>},
    {KMT_PROFILETYPE_AUDIO_FLAC, Fixed<ProfileFlac>},
    {KMT_PROFILETYPE_AUDIO_AIFF, Fixed<ProfileAiff>},
    {KMT_PROFILETYPE_AUDIO_AC3, Fixed<ProfileAc3>},
    {KMT_PROFILETYPE_AUDIO_APE, Fixed<ProfileApe>},
    {KMT_PROFILETYPE_DVD_RECOMPILATION, Fixed<ProfileDvdRecompilation>},
};
} // namespace

std::span<const ProfileType> GetProfileTypes()
{
    return ProfileTypes;
}

std::shared_ptr<ProfileBase> CreateProfileSchema(std::wstring_view typeKey)
{
    const auto type = std::ranges::find_if(
        ProfileTypes, [typeKey](const ProfileType& candidate) { return candidate.key == typeKey; });
    // Null when no row has exactly this key, so the result must be tested before use.
    return type == std::end(ProfileTypes) ? nullptr : std::make_shared<ProfileBase>(type->getDefinition());
}
} // namespace KMTProfile
