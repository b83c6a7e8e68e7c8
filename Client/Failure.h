// What ends the program: one line for the user.
#pragma once

#include <windows.h>

#include <cstdio>
#include <stdexcept>
#include <string>
#include <string_view>

struct Failure : std::runtime_error
{
    explicit Failure(const std::wstring& text) : std::runtime_error(Utf8FromWide(text)) {}
};

inline void Check(HRESULT hr, const std::wstring& text)
{
    if (FAILED(hr))
        throw Failure{text};
}

// Gives the program's exit status.
inline int Report(const std::exception& failure)
{
    const char* const text = failure.what();
    std::fprintf(stderr, "%s%s", text, std::string_view(text).ends_with('\n') ? "" : "\n");
    return 1;
}
