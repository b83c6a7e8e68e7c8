// The bytes of a disc's tables, which may be damaged.
#pragma once

#include "Programme.h"

#include <span>
#include <utility>

namespace Discs
{
// Reads on through a part of a file, and throws at its end. Numbers are big-endian.
class Bytes
{
public:
    explicit Bytes(std::span<const uint8_t> bytes) : m_bytes(bytes) {}

    Bytes From(size_t place) const
    {
        Bytes rest = *this;
        rest.Take(place);
        return rest;
    }
    Bytes Take(size_t size)
    {
        if (size > m_bytes.size())
            ThrowDamaged();
        return Bytes(std::exchange(m_bytes, m_bytes.subspan(size)).first(size));
    }
    int64_t Number(size_t size)
    {
        int64_t number = 0;
        for (const uint8_t byte : Take(size).m_bytes)
            number = number << 8 | byte;
        return number;
    }
    int64_t At(size_t place, size_t size) const { return From(place).Number(size); }
    std::string Text(size_t size)
    {
        const std::span<const uint8_t> letters = Take(size).m_bytes;
        return {letters.begin(), letters.end()};
    }
    // What stands behind a length of so many bytes.
    Bytes Block(size_t lengthSize) { return Take(Number(lengthSize)); }
    bool IsEmpty() const { return m_bytes.empty(); }

private:
    std::span<const uint8_t> m_bytes;
};
} // namespace Discs
