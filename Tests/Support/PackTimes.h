// The time stamps in a program stream of 2048 bytes a pack, as DVDs and their recordings have it.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <string>

inline constexpr uint8_t PicturePacks = 0xE0, SoundPacks = 0xBD, SubtitlePacks = 0xBD;

// Turns one of the 33 bits around, in the first stamp of a stream's pictures or sound that stands behind a place.
inline void TurnTimeBit(std::string& packs, size_t behind, uint8_t stream, int bit)
{
    for (size_t at = behind / 2048 * 2048; at < packs.size(); at += 2048)
    {
        const size_t packet = at + 14 + (packs[at + 13] & 7);
        if (static_cast<uint8_t>(packs[packet + 3]) != stream || !(packs[packet + 7] & 0x80))
            continue;
        // Bits that are always set stand behind the third, the 18th and the last.
        const int place = 32 - bit + (bit < 30) + (bit < 15) + 4;
        packs[packet + 9 + place / 8] ^= static_cast<char>(0x80 >> place % 8);
        return;
    }
    ADD_FAILURE() << "no time stamp there";
}
