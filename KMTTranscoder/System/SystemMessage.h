#pragma once

#include <windows.h>

#include <iterator>

// The system's words for an error number or result, on one line; empty when it has none.
inline std::wstring GetSystemMessage(DWORD code)
{
    wchar_t text[512];
    const DWORD flags = FORMAT_MESSAGE_FROM_SYSTEM | FORMAT_MESSAGE_IGNORE_INSERTS | FORMAT_MESSAGE_MAX_WIDTH_MASK;
    return {text, FormatMessageW(flags, nullptr, code, LOCALE_USER_DEFAULT, text, std::size(text), nullptr)};
}
