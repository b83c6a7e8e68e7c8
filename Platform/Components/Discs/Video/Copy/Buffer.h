// Numbers in tables and packs: the highest byte first. A place outside the bytes is damage.
#pragma once

#include "../DvdUnits.h"
#include "../TableBytes.h"

#include <span>

namespace Discs
{
using Buffer = std::vector<uint8_t>;
using ByteView = std::span<const uint8_t>;

inline uint32_t Get(ByteView bytes, size_t at, size_t size = 4)
{
    return static_cast<uint32_t>(Bytes(bytes).At(at, size));
}

inline void Put(std::span<uint8_t> bytes, size_t at, uint32_t value, size_t size = 4)
{
    if (at + size > bytes.size())
        ThrowDamaged();
    for (size_t i = size; i-- > 0; value >>= 8)
        bytes[at + i] = static_cast<uint8_t>(value);
}

inline void Append(Buffer& bytes, ByteView more)
{
    bytes.insert(bytes.end(), more.begin(), more.end());
}
} // namespace Discs
