// What the user is told, and what ends the program.
#pragma once

#include <windows.h>

#include <algorithm>
#include <cstdio>
#include <stdexcept>
#include <string>

// Names may have control characters, which a terminal would obey.
inline std::string Printable(std::wstring text)
{
    std::ranges::replace_if(
        text, [](wchar_t c) { return c < 0x20 || (c >= 0x7F && c < 0xA0); }, L'?');
    return Utf8FromWide(text);
}
// One line.
inline void Tell(const std::wstring& text)
{
    std::fprintf(stderr, "%s\n", Printable(text).c_str());
}

struct Failure : std::runtime_error
{
    // list: whole lines without names, told before the text.
    explicit Failure(const std::wstring& text, const std::wstring& list = {})
        : std::runtime_error(Utf8FromWide(text)), list(Utf8FromWide(list))
    {
    }
    const std::string list;
};

inline void Check(HRESULT hr, const std::wstring& text)
{
    if (FAILED(hr))
        throw Failure{text};
}

// Gives the program's exit status.
inline int Report(const std::exception& failure)
{
    if (const auto* const own = dynamic_cast<const Failure*>(&failure))
        std::fputs(own->list.c_str(), stderr);
    Tell(WideFromUtf8(failure.what()));
    return 1;
}
