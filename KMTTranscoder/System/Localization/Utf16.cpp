/*
 * Converts between 16-bit units and wide text in which one wchar_t holds a whole character,
 * joining or splitting the halves of those from 0x10000 on. Reading never fails: an odd last byte
 * is dropped, and a half without its partner becomes the replacement character.
 */
#include "KMTTranscoder/System/Localization/Utf16.h"

namespace
{
constexpr wchar_t FirstHalf = 0xD800, SecondHalf = 0xDC00, FirstPaired = 0x10000, Replacement = 0xFFFD;

bool IsHalf(wchar_t unit, wchar_t half)
{
    return (unit & ~0x3FF) == half;
}
} // namespace

std::wstring WideFromUtf16(std::span<const unsigned char> bytes)
{
    const auto unit = [&](size_t at) -> wchar_t { return at + 1 < bytes.size() ? bytes[at] | bytes[at + 1] << 8 : 0; };
    std::wstring text;
    for (size_t at = 0; at + 1 < bytes.size(); at += 2)
    {
        const wchar_t first = unit(at);
        // 0xD83D and 0xDE00 give 0x10000 + (0x3D << 10) + 0x200, which is 0x1F600; "at += 2" skips
        // the second half. Beyond the end unit gives 0, so a first half there stays alone.
        if (IsHalf(first, FirstHalf) && IsHalf(unit(at + 2), SecondHalf))
            text += FirstPaired + ((first - FirstHalf) << 10) + (unit(at += 2) - SecondHalf);
        else
            text += IsHalf(first, FirstHalf) || IsHalf(first, SecondHalf) ? Replacement : first;
    }
    return text;
}

std::vector<unsigned char> Utf16FromWide(std::wstring_view text)
{
    std::vector<unsigned char> bytes;
    const auto add = [&](wchar_t unit) {
        bytes.push_back(static_cast<unsigned char>(unit));
        bytes.push_back(static_cast<unsigned char>(unit >> 8));
    };
    for (const wchar_t character : text)
    {
        if (character >= FirstPaired)
            add(FirstHalf + ((character - FirstPaired) >> 10));
        add(character >= FirstPaired ? SecondHalf + (character & 0x3FF) : character);
    }
    return bytes;
}
