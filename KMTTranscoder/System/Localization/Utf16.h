// Text as other processes and resources have it: 16-bit units, little-endian.
#pragma once

#include <span>
#include <string>
#include <vector>

std::wstring WideFromUtf16(std::span<const unsigned char> bytes);
std::vector<unsigned char> Utf16FromWide(std::wstring_view text);
