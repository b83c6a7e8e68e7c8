/*
 * Holds one table of what sets containers apart and looks rows up by the library's name or by file
 * extension. Both lookups return references to constants that live as long as the program, so
 * callers may keep them and needn't check for null. They differ for what isn't found: an unknown
 * name gets an empty row, an unknown extension the first row.
 */
#include "Containers.h"

#include <algorithm>

namespace Media
{
namespace
{
// Pieces that each carry their own index. Whatever stands in a stream, one is written at least so often (in
// microseconds).
constexpr Container::Option InPieces[] = {
    {"movflags", "frag_keyframe+delay_moov+default_base_moof"},
    {"frag_duration", "10000000"},
};
// Length and file size would be filled in at the end by going back to the header, which a target
// that can't seek doesn't allow.
constexpr Container::Option FlvWithoutLength[] = {{"flvflags", "no_duration_filesize"}};
constexpr Container::Option Mp3WithoutTags[] = {{"id3v2_version", "0"}}; // they come later, from whoever has them
constexpr Container::Option Mp3WithoutLength[] = {{"write_xing", "0"}};

constexpr Container::Code KnownHevc{AV_CODEC_ID_HEVC, MKTAG('h', 'v', 'c', '1')};
constexpr Container::Code KnownMpeg4{AV_CODEC_ID_MPEG4, MKTAG('X', 'V', 'I', 'D')};

// The MP4 row must stay first, as FindContainerByExtension falls back to it. Rows only point to
// their options, so those arrays must be constants outside of any function.
constexpr Container Containers[] = {
    {.name = "mp4",
     .extension = L".mp4",
     .takesAnyOrder = true,
     .signalsColors = true,
     .code = KnownHevc,
     .containerOfPcm = "mov",
     .optionsOfStream = InPieces},
    {.name = "ipod", .takesAnyOrder = true, .optionsOfStream = InPieces},
    {.name = "mov",
     .extension = L".mov",
     .takesAnyOrder = true,
     .signalsColors = true,
     .code = KnownHevc,
     .optionsOfStream = InPieces},
    {.name = "matroska",
     .extension = L".mkv",
     .soundExtension = L".mka",
     .takesAnyOrder = true,
     .signalsColors = true,
     .hasOlderLanguages = true,
     .takesAllDefaults = true},
    {.name = "avi", .extension = L".avi", .countsPictures = true, .takesAnyOrder = true, .code = KnownMpeg4},
    {.name = "flv", .extension = L".flv", .rareSound = AV_CODEC_ID_AC3, .optionsOfStream = FlvWithoutLength},
    {.name = "mp3", .options = Mp3WithoutTags, .optionsOfStream = Mp3WithoutLength},
};
constexpr Container Unknown;
} // namespace

const Container& FindContainer(std::string_view name)
{
    const auto* const row = std::ranges::find(Containers, name, &Container::name);
    return row == std::end(Containers) ? Unknown : *row;
}

const Container& FindContainerByExtension(const std::wstring& extension)
{
    // Rows such as "ipod" have no extension, and _wcsicmp mustn't get null. Case doesn't count:
    // ".MKA" finds the Matroska row by its second extension.
    const auto isIt = [&](const wchar_t* own) { return own && !_wcsicmp(own, extension.c_str()); };
    const auto* const row = std::ranges::find_if(
        Containers, [&](const Container& known) { return isIt(known.extension) || isIt(known.soundExtension); });
    return row == std::end(Containers) ? Containers[0] : *row;
}
} // namespace Media
