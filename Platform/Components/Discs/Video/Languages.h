// Blu-rays name languages by three letters, the tree of items by two.
#pragma once

#include <string>
#include <string_view>

namespace Discs
{
// ISO 639-1 for either form of ISO 639-2; empty where there is none.
std::wstring GetTwoLetterCode(std::string_view threeLetters);
} // namespace Discs
