// The fast level of the APE format: sound into frames that decode on their own.
#pragma once

#include <windows.h>

#include <span>
#include <vector>

namespace Media
{
struct ApeFormat
{
    int sampleRate = 0, channels = 0, bits = 0; // 1 or 2 channels; 8, 16 or 24 bits
};

inline constexpr uint32_t ApeBlocksPerFrame = 73728 * 4;

// A block is one value of each channel; values interleaved and signed, 8 bits too. All frames but the last have
// ApeBlocksPerFrame blocks. The bytes of one frame follow those of the one before, whatever their number.
std::vector<BYTE> EncodeApeFrame(const ApeFormat& format, std::span<const int32_t> values);

// What stands in front of the frames. The format keeps their bytes in groups of four, each turned round.
struct ApeIndex
{
    std::vector<uint32_t> frames; // where each begins, counted from the start of the file
    uint32_t room = 0;            // entries that the table has place for
    uint32_t lastBlocks = 0;      // in the last frame
    uint64_t size = 0;            // of all frames in bytes
    BYTE hash[16]{};              // MD5 of frames, header and table
};
// The part that the hash covers, and the whole with the hash in it.
std::vector<BYTE> MakeApeHeader(const ApeFormat& format, const ApeIndex& index, bool onlyHashed);
size_t GetApeHeaderSize(uint32_t room);
} // namespace Media
