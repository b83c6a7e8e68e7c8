// What ends the program: one line for the user.
#pragma once

#include <windows.h>

#include <string>

struct Failure
{
    std::wstring text;
};

inline void Check(HRESULT hr, const std::wstring& text)
{
    if (FAILED(hr))
        throw Failure{text};
}
