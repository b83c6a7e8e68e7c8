/*
 * Turns the command line into an Arguments value and holds the usage and example texts. Parse goes
 * through the words once, from left to right: an option with a value takes the next word too, and
 * words without leading dashes are gathered as names, which are counted only after the loop. Wrong
 * input leaves by a Failure, so what is returned either has wantsHelp set or holds two names that
 * aren't empty.
 */
#include "Arguments.h"

#include "Failure.h"

#include <comutils.h>

const char Usage[] = "usage: transcode [--set PROPERTY=VALUE]... [--range FROM-TO] INPUT OUTPUT";
const char Examples[] = "  transcode --set KMT.VideoProperty.Width=640 film.mkv small.mp4\n"
                        "  transcode --set KMT.AudioProperty.Bitrate=192000 song.flac song.mp3\n"
                        "  transcode --range 10-30 concert.mkv part.m4a    (seconds)\n"
                        "A wrong PROPERTY is answered with all that OUTPUT has, and what they can be.\n";

Arguments Parse(int count, char** values)
{
    Arguments arguments;
    std::vector<std::wstring> names;
    for (int i = 1; i < count; ++i)
    {
        const std::string_view option = values[i];
        if (option == "--set" || option == "--range")
        {
            // Must come before ++i below, which would otherwise step onto the null pointer that
            // ends values.
            if (i + 1 == count)
                throw Failure{WideFromUtf8(option) + L": its value is missing", WideFromUtf8(Usage) + L"\n"};
            const std::wstring value = WideFromUtf8(values[++i]);
            if (option == "--set")
            {
                arguments.settings.push_back(value);
                continue;
            }
            const wchar_t* at = value.c_str();
            const double from = WideToDouble(at, &at);
            if (*at++ != L'-')
                throw Failure{L"--range takes FROM-TO in seconds, not " + value};
            // An end of -1 stands for no end: "10-" gives {10, -1}, "10-30" gives {10, 30}.
            const double to = *at ? WideToDouble(at, &at) : -1;
            // Refuses text after the second number, and an end at or before the start, such as
            // 30-10 or 10-10.
            if (*at || (to >= 0 && to <= from))
                throw Failure{L"--range takes FROM-TO in seconds, not " + value};
            arguments.range = {from, to};
        }
        else if (option == "--help")
            return {.wantsHelp = true};
        else if (option.starts_with("--"))
            throw Failure{WideFromUtf8(option) + L": no such option", WideFromUtf8(Usage) + L"\n"};
        else
        {
            names.push_back(WideFromUtf8(option));
            // Bytes that aren't valid UTF-8 don't survive the way there and back, so such a name
            // is refused here instead of being used in a changed form.
            if (Utf8FromWide(names.back()) != option)
                throw Failure{names.back() + L": only names in UTF-8 are taken"};
        }
    }
    if (names.size() != 2)
        throw Failure{WideFromUtf8(Usage)};
    if (names[0].empty() || names[1].empty())
        throw Failure{names[0].empty() ? L"the name of INPUT is empty" : L"the name of OUTPUT is empty"};
    arguments.input = names[0];
    arguments.output = names[1];
    return arguments;
}
