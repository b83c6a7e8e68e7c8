// Old texts, which don't tell in which code page they are.
#pragma once

#include <string>

namespace Media
{
// In UTF-8, where all of a file makes sure what its letters are. Everything else stays as it is: UTF-8, the Western
// code page, and what is no text.
std::string ReadCodePage(std::string text);
} // namespace Media
