// How much of a GIF is there: its decoder fills what is missing and says nothing.
#pragma once

#include <cstdint>
#include <span>

namespace Media
{
// The part of the first picture that the file has, from 0 to 1.
double GetGifPart(std::span<const uint8_t> file);
} // namespace Media
