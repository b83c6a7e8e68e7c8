#include "GifPixels.h"

#include <algorithm>
#include <array>

namespace Media
{
namespace
{
constexpr int PictureMark = 0x2C, ExtensionMark = 0x21;
constexpr int MostCodeBits = 12;

// Behind the end it gives zeros, which also end each list of blocks.
class Bytes
{
public:
    explicit Bytes(std::span<const uint8_t> bytes) : m_rest(bytes) {}
    bool IsAtEnd() const { return m_rest.empty(); }
    int Next()
    {
        const int byte = m_rest.empty() ? 0 : m_rest.front();
        Skip(1);
        return byte;
    }
    int NextPair()
    {
        const int low = Next();
        return low | Next() << 8;
    }
    void Skip(int count) { m_rest = m_rest.subspan(std::min(static_cast<size_t>(count), m_rest.size())); }
    void SkipPalette(int flags) { Skip(flags & 0x80 ? 3 << ((flags & 7) + 1) : 0); }

private:
    std::span<const uint8_t> m_rest;
};

// The codes of a picture, which lie across its blocks.
class Codes
{
public:
    explicit Codes(Bytes& bytes) : m_bytes(bytes) {}
    int Next(int size) // in bits; -1 at the end
    {
        for (; m_count < size; m_count += 8, --m_block)
        {
            if (m_block == 0)
                m_block = m_bytes.Next();
            if (m_block == 0 || m_bytes.IsAtEnd())
                return -1;
            m_bits |= m_bytes.Next() << m_count;
        }
        const int code = m_bits & ((1 << size) - 1);
        m_bits >>= size;
        m_count -= size;
        return code;
    }

private:
    Bytes& m_bytes;
    int m_block = 0; // bytes that are left of it
    int m_bits = 0, m_count = 0;
};

// Each code stands for a row of pixels: the one before and one more, or a single one.
int64_t CountPixels(Bytes& bytes, int64_t most)
{
    const int colorBits = bytes.Next();
    if (colorBits < 1 || colorBits >= MostCodeBits)
        return 0;
    const int restart = 1 << colorBits, end = restart + 1;
    std::array<int, 1 << MostCodeBits> lengths{};
    Codes codes(bytes);
    int64_t total = 0;
    int known = end + 1, size = colorBits + 1, before = 0;
    while (total < most)
    {
        const int code = codes.Next(size);
        if (code == restart)
        {
            known = end + 1;
            size = colorBits + 1;
            before = 0;
            continue;
        }
        if (code < 0 || code == end || code > known || (code == known && before == 0))
            break;
        if (before > 0 && known < static_cast<int>(lengths.size()))
        {
            lengths[known++] = before + 1;
            if (known == 1 << size && size < MostCodeBits)
                ++size;
        }
        before = code < restart ? 1 : lengths[code];
        total += before;
    }
    return std::min(total, most);
}
} // namespace

double GetGifPart(std::span<const uint8_t> file)
{
    Bytes bytes(file);
    bytes.Skip(10); // up to the flags
    const int flags = bytes.Next();
    bytes.Skip(2);
    bytes.SkipPalette(flags);
    int mark = bytes.Next();
    for (; mark == ExtensionMark; mark = bytes.Next())
    {
        bytes.Skip(1);
        while (const int size = bytes.Next())
            bytes.Skip(size);
    }
    if (mark != PictureMark)
        return 0;
    bytes.Skip(4); // its place
    const int64_t width = bytes.NextPair(), height = bytes.NextPair();
    bytes.SkipPalette(bytes.Next());
    return width * height > 0 ? static_cast<double>(CountPixels(bytes, width * height)) / (width * height) : 0;
}
} // namespace Media
