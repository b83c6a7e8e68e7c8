// What is true of each container that files are written in: who treats containers differently asks here.
//
// A new fact is a field. A container needs a row only where it differs, or where sound files are named by it; what the
// codec library can say itself isn't here.
#pragma once

#include "Library.h"

#include <span>

namespace Media
{
struct Container
{
    struct Option
    {
        const char *key, *value;
    };
    struct Code
    {
        AVCodecID codec;
        unsigned code;
    };

    const char* name = ""; // the codec library's
    const wchar_t* extension = nullptr;
    const wchar_t* soundExtension = nullptr; // a second one, without pictures

    bool countsPictures = false;             // instead of giving them times
    bool takesAnyOrder = false;              // of its streams; else players go by one clock, which never steps back
    bool signalsColors = false;              // whatever the codec does
    bool hasOlderLanguages = false;          // the older one of two codes
    bool takesAllDefaults = false;           // players choose among them; else one track of each kind has the mark
    Code code{};                             // of a codec; more players know it than the library's own
    const char* containerOfPcm = nullptr;    // of the same family, where this one doesn't know plain samples
    AVCodecID rareSound = AV_CODEC_ID_NONE;  // newer versions of the library write it, but hardly any player knows it
    std::span<const Option> options;         // in the library's words
    std::span<const Option> optionsOfStream; // also, where the target can't seek
};

// An empty row for a name that has none.
const Container& FindContainer(std::string_view name);
// That of MP4 for an unknown one. extension: with its dot.
const Container& FindContainerByExtension(const std::wstring& extension);
} // namespace Media
