/*
 * Keeps the facts about file formats and containers in two constant tables and answers lookups by
 * profile type or GUID. Rows set just the fields that differ from the defaults, and some carry
 * functions that make the profile definition or estimate bitrates, so callers go by a row's fields
 * instead of comparing types. Results refer to the tables themselves and stay valid as long as the
 * program runs. Unknown keys give a fallback row rather than an error.
 */
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"

#include "KMTTranscoder/ProfileSchema/BitrateEstimates.h"
#include "KMTTranscoder/ProfileSchema/ProfileDefinitions.h"

#include <KMTProfileValues.h>
#include <KMTProfiles.h>

#include <algorithm>

using namespace KMTProfile;

namespace
{
// Made once, when the first profile of the type is.
template <ProfileDefinition (*Make)()> ProfileDefinitionPtr Fixed()
{
    // Each function given as Make has its own instantiation and so its own static, which keeps the
    // definitions of different formats apart. Initialization is thread-safe by the language; if
    // Make throws, nothing is kept and the next call tries again. Profiles of a type share the
    // object, which is why it is const.
    static const ProfileDefinitionPtr definition = std::make_shared<const ProfileDefinition>(Make());
    return definition;
}

// The order of rows matters, as clients see it, and so does what a row leaves out. Without
// getDefinition a format has no generic profile, as in the last three rows; without source it
// isn't offered for any item, as with DVD recompilation; without estimate functions its bitrate
// can't be told. The lambdas capture nothing, so they convert to the plain function pointers that
// a constexpr table can hold.
constexpr TargetFormat TargetFormats[] = {
    {
        .profileType = KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
        .getDefinition = ProfileKavoDigital,
        .hasTypedProfile = true,
        .source = TargetFormat::Any,
        .extension = L".mp4", // of sound; films have that of their container
        .convertsSoundItself = true,
        .hasLanguages = true,
        .listClass = L"CKMTranscoderItemKavoDigital",
        .estimateSound = EstimateKavoDigitalSound,
        .estimatePictures = EstimateKavoDigitalPictures,
    },
    {
        .profileType = KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC,
        .getDefinition = Fixed<ProfileWindowsMedia>,
        .hasTypedProfile = true,
        .source = TargetFormat::Any,
        .extension = L".wmv",
        .soundExtension = L".wma",
        .isWindowsMedia = true,
        .readsSourceTwice = true,
        .isProgressive = true,
        .listClass = L"CKMTranscoderItemWindowsMedia",
        .estimateSound = EstimateWindowsMediaSound,
        .estimatePictures = EstimateWindowsMediaPictures,
    },
    {
        .profileType = KMT_PROFILETYPE_VIDEO_MPEG,
        .getDefinition = Fixed<ProfileMpeg>,
        .hasTypedProfile = true,
        .source = TargetFormat::Pictures,
        .extension = L".mpeg",
        .readsSourceTwice = true,
        .isMpegVideo = true,
        .listClass = L"CKMTranscoderItemMPEG",
        .estimateSound = EstimateMpegSound,
        .estimatePictures = EstimateMpegPictures,
    },
    {
        .profileType = KMT_PROFILETYPE_AUDIO_MP3,
        .getDefinition = Fixed<ProfileMp3>,
        .hasTypedProfile = true,
        .source = TargetFormat::Sound,
        .extension = L".mp3",
        .hasVbrHeader = true,
        .tagsLengthOfRange = true,
        .listClass = L"CKMTranscoderItemMP3",
        .estimateSound = EstimateMp3,
    },
    {
        .profileType = KMT_PROFILETYPE_AUDIO_MP3HD,
        .getDefinition = Fixed<ProfileMp3HD>,
        .source = TargetFormat::Sound,
        .extension = L".mp3",
        .tagsLengthOfRange = true,
        .needsLengthAtStart = true,
        .listClass = L"CKMTranscoderItemMp3Hd",
        .estimateSound = EstimateMp3Hd,
    },
    {
        .profileType = KMT_PROFILETYPE_AUDIO_WAVE,
        .getDefinition = Fixed<ProfileWave>,
        .hasTypedProfile = true,
        .source = TargetFormat::Sound,
        .extension = L".wav",
        .listClass = L"CKMTranscoderItemWave",
        .estimateSound = [](const CProfileWrapper& profile) { return EstimatePcm(profile, 2.084467, 0.00907); },
    },
    {
        .profileType = KMT_PROFILETYPE_AUDIO_AAC,
        .getDefinition = Fixed<ProfileAac>,
        .hasTypedProfile = true,
        .source = TargetFormat::Sound,
        .extension = L".mp4",
        .writesFirstPass = true,
        .listClass = L"CKMTranscoderItemAAC",
        .estimateSound = EstimateAac,
    },
    {
        .profileType = KMT_PROFILETYPE_AUDIO_OGG_VORBIS,
        .getDefinition = Fixed<ProfileOgg>,
        .hasTypedProfile = true,
        .source = TargetFormat::Sound,
        .extension = L".ogg",
        .listClass = L"CKMTranscoderItemOGGVorbis",
        .estimateSound = EstimateVorbis,
    },
    {
        .profileType = KMT_PROFILETYPE_AUDIO_FLAC,
        .getDefinition = Fixed<ProfileFlac>,
        .hasTypedProfile = true,
        .source = TargetFormat::Sound,
        .extension = L".flac",
        .listClass = L"CKMTranscoderItemFlac",
        .estimateSound = [](const CProfileWrapper& profile) { return EstimatePcm(profile, 99.935417, 0); },
    },
    {
        .profileType = KMT_PROFILETYPE_AUDIO_AIFF,
        .getDefinition = Fixed<ProfileAiff>,
        .hasTypedProfile = true,
        .source = TargetFormat::Sound,
        .extension = L".aiff",
        .listClass = L"CKMTranscoderItemAIFF",
        .estimateSound = [](const CProfileWrapper& profile) { return EstimatePcm(profile, 2.053125, 0.011338); },
    },
    {
        .profileType = KMT_PROFILETYPE_AUDIO_AC3,
        .getDefinition = Fixed<ProfileAc3>,
        .hasTypedProfile = true,
        .source = TargetFormat::Sound,
        .extension = L".ac3",
        .listClass = L"CKMTranscoderItemAC3",
        .estimateSound = EstimateAc3,
    },
    {
        .profileType = KMT_PROFILETYPE_AUDIO_APE,
        .getDefinition = Fixed<ProfileApe>,
        .source = TargetFormat::Sound,
        .extension = L".ape",
        .needsStream = true,
        .listClass = L"CKMTranscoderItemAPE",
        .estimateSound = [](const CProfileWrapper& profile) { return EstimatePcm(profile, 99.996094, 47.974998); },
    },
    {
        .profileType = KMT_PROFILETYPE_DVD_RECOMPILATION,
        .getDefinition = Fixed<ProfileDvdRecompilation>,
    },
    {
        .profileType = KMT_PROFILETYPE_AUDIO_WINDOWSMEDIA,
        .hasTypedProfile = true,
        .source = TargetFormat::Sound,
        .extension = L".wma",
        .isWindowsMedia = true,
        .listClass = L"CKMTranscoderItemWindowsMedia",
    },
    {
        .profileType = KMT_PROFILETYPE_VIDEO_WINDOWSMEDIA,
        .hasTypedProfile = true,
        .source = TargetFormat::Pictures,
        .extension = L".wmv",
        .isWindowsMedia = true,
        .isProgressive = true,
        .listClass = L"CKMTranscoderItemWindowsMedia",
    },
    {
        .profileType = KMT_PROFILETYPE_VIDEO_FLV,
        .hasTypedProfile = true,
        .source = TargetFormat::Pictures,
        .extension = L".flv",
        .hasSquarePixels = true,
        .isProgressive = true,
        .listClass = L"CKMTranscoderItemFLV",
    },
};

constexpr TargetFormat UnknownFormat;

// The MP4 row has to stay first, because FindTargetContainer falls back to it by its index. It
// takes its extension from the default in the struct.
constexpr TargetContainer TargetContainers[] = {
    {.type = KMTContainer::Mp4},
    {.type = KMTContainer::Mov, .extension = L".mov"},
    {.type = KMTContainer::Mkv, .extension = L".mkv", .takesAllSubpictures = true},
    {.type = KMTContainer::MkvAvc, .extension = L".mkv", .takesAllSubpictures = true},
    {.type = KMTContainer::MkvHevc, .extension = L".mkv", .takesAllSubpictures = true},
    {.type = KMTContainer::MkvMpeg4, .extension = L".mkv", .takesAllSubpictures = true},
    {.type = KMTContainer::Avi, .extension = L".avi"},
    {.type = KMTContainer::AviH263, .extension = L".avi"},
    {.type = KMTContainer::Flv, .extension = L".flv"},
};
} // namespace

std::span<const TargetFormat> GetTargetFormats()
{
    return TargetFormats;
}

// With sound but no pictures, for example, this gives the rows marked Any and Sound and leaves out
// those marked Pictures. Types in the list are a wish for the order, not a demand: one that
// doesn't fit the source is skipped like any other.
std::vector<const TargetFormat*> GetTargetFormatsFor(bool hasPictures, bool hasSound,
                                                     std::initializer_list<const wchar_t*> first)
{
    std::vector<const TargetFormat*> formats;
    const auto add = [&](const TargetFormat& format) {
        // Any fits even when the source has neither pictures nor sound. None matches no branch, so
        // such a row is never added.
        const bool fits = format.source == TargetFormat::Any ||
                          (format.source == TargetFormat::Pictures && hasPictures) ||
                          (format.source == TargetFormat::Sound && hasSound);
        // Comparing addresses is enough to find duplicates, as the formats are references into the
        // one table. It drops a type named twice in the list and keeps the pass over the whole
        // table from adding the first ones again.
        if (fits && std::ranges::find(formats, &format) == formats.end())
            formats.push_back(&format);
    };
    // An unknown type yields the empty row, whose source is None, so it drops out in the test
    // above and needs no check here.
    for (const wchar_t* const profileType : first)
        add(FindTargetFormat(profileType));
    // The rest follow in table order. If the list names FLAC and there is sound, FLAC comes first
    // and the others keep their order behind it.
    std::ranges::for_each(TargetFormats, add);
    return formats;
}

const TargetFormat& FindTargetFormat(std::wstring_view profileType)
{
    // Compares the text of the types, with its case, not the pointers.
    const auto format = std::ranges::find(TargetFormats, profileType, &TargetFormat::profileType);
    return format == std::end(TargetFormats) ? UnknownFormat : *format;
}

const TargetContainer& FindTargetContainer(REFGUID type)
{
    const auto container = std::ranges::find(TargetContainers, type, &TargetContainer::type);
    // Unlike an unknown format, an unknown container still gets a usable row, with the extension
    // .mp4.
    return container == std::end(TargetContainers) ? TargetContainers[0] : *container;
}
