// The little-endian fields of AVI and ASF headers, read from memory. Behind the end everything is 0.
#pragma once

#include "Mp4/KM4FStream.h"
#include "Mp4/KM4FStreamFormats.h"

#include <algorithm>
#include <span>

// Walks a block of bytes from front to back: a read takes its bytes off the front of the span, so
// the order of calls has to follow the layout of the header. Numbers go through Load and character
// codes through Code. A short read doesn't fail but yields zeros, so a caller that must tell a
// missing field from a zero one asks Left first. The bytes are borrowed and must outlive the
// reader.
class KM4FLittleEndian
{
public:
    explicit KM4FLittleEndian(std::span<const uint8_t> bytes) : m_bytes(bytes) {}

    size_t Left() const { return m_bytes.size(); }
    std::span<const uint8_t> Take(uint64_t count)
    {
        // Compared in 64 bits, so a huge count from a file is cut to what is left: Take(10) with 3
        // bytes left returns 3.
        const auto taken = m_bytes.first(std::min<uint64_t>(count, m_bytes.size()));
        m_bytes = m_bytes.subspan(taken.size());
        return taken;
    }
    void Skip(uint64_t count) { Take(count); }
    uint8_t U8() { return static_cast<uint8_t>(Load(1)); }
    uint16_t U16() { return static_cast<uint16_t>(Load(2)); }
    uint32_t U32() { return static_cast<uint32_t>(Load(4)); }
    uint64_t U64() { return Load(8); }
    uint32_t Code()
    {
        // Codes keep the first byte highest, unlike the numbers.
        uint8_t bytes[4] = {};
        std::ranges::copy(Take(4), bytes);
        return static_cast<uint32_t>(LoadBE(bytes, 4));
    }

    KM4FBitmapInfo ReadBitmapInfoHeader()
    {
        KM4FBitmapInfo info;
        info.size = U32();
        info.width = U32();
        info.height = U32();
        // A negative height marks a picture stored top-down; just the amount is kept, so
        // 0xFFFFFF10 becomes 240.
        if (info.height >> 31)
            info.height = 0 - info.height;
        info.planes = U16();
        info.bitCount = U16();
        info.compression = Code();
        info.imageSize = U32();
        info.xPelsPerMeter = U32();
        info.yPelsPerMeter = U32();
        info.colorsUsed = U32();
        info.colorsImportant = U32();
        return info;
    }
    KM4FWaveFormat ReadWaveFormatEx()
    {
        KM4FWaveFormat wave;
        wave.formatTag = U16();
        wave.channels = U16();
        wave.samplesPerSec = U32();
        wave.averageBytesPerSec = U32();
        wave.blockAlign = U16();
        wave.bitsPerSample = U16();
        wave.extraSize = U16();
        return wave;
    }

private:
    uint64_t Load(unsigned count)
    {
        // Zeroed first because Take may return less: if just 34 12 is left, U32 gives 0x1234.
        uint8_t bytes[8] = {};
        std::ranges::copy(Take(count), bytes);
        return LoadLE(bytes, count);
    }

    std::span<const uint8_t> m_bytes;
};
