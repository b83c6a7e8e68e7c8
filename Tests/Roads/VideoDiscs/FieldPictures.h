// MPEG-2 with each field as a picture of its own, which no encoder here makes. The slices of I-fields are those of
// frames of half the height; P- and B-fields repeat the field before them.
#pragma once

#include "Support/MediaGraph.h"

#include <initializer_list>
#include <string>
#include <utility>

namespace FieldPictures
{
enum Type
{
    I = 1,
    P,
    B
};
constexpr int Width = 352, Height = 576;

// A start code and what follows it, up to a whole byte.
class Piece
{
public:
    explicit Piece(int code) : bytes{0, 0, 1, static_cast<char>(code)} {}
    // Values, each with its count of bits.
    Piece& Add(std::initializer_list<std::pair<int, int>> values)
    {
        for (const auto& [value, bits] : values)
        {
            for (int bit = bits - 1; bit >= 0; --bit, ++m_count)
            {
                if (m_count % 8 == 0)
                    bytes += '\0';
                bytes.back() = static_cast<char>(bytes.back() | (value >> bit & 1) << (7 - m_count % 8));
            }
        }
        return *this;
    }

    std::string bytes;

private:
    int m_count = 0;
};

// An interlaced PAL sequence of 4:3, and a closed group.
inline std::string GroupHeaders()
{
    return Piece(0xB3).Add({{Width, 12}, {Height, 12}, {2, 4}, {3, 4}, {20000, 18}, {1, 1}, {112, 10}, {0, 3}}).bytes +
           Piece(0xB5).Add({{1, 4}, {0x48, 8}, {0, 1}, {1, 2}, {0, 16}, {1, 1}, {0, 16}}).bytes +
           Piece(0xB8).Add({{1 << 12, 25}, {1, 1}, {0, 1}}).bytes;
}

inline std::string FieldHeaders(Type type, int number, bool isTop)
{
    const int vectorBits = 4 * (type - 1), ranges = type == I ? 0xFFFF : type == P ? 0x11FF : 0x1111;
    return Piece(0).Add({{number, 10}, {type, 3}, {0xFFFF, 16}, {0x77, vectorBits}, {0, 1}}).bytes +
           Piece(0xB5).Add({{8, 4}, {ranges, 16}, {0, 2}, {isTop ? 1 : 2, 2}, {0, 10}}).bytes;
}

// Each block is predicted forwards, from the field of its own side, with no motion and no rest.
inline std::string RepeatingSlices(Type type, bool isTop)
{
    std::string slices;
    for (int row = 1; row <= Height / 32; ++row)
    {
        Piece slice(row);
        slice.Add({{2, 5}, {0, 1}});
        for (int block = 0; block < Width / 16; ++block)
            slice.Add({{1, 1}, type == P ? std::pair(1, 3) : std::pair(2, 4), {1, 2}, {!isTop, 1}, {3, 2}});
        slices += slice.bytes;
    }
    return slices;
}

// 48 frames, in groups of I, P and B.
inline std::string Make(bool isTopFirst)
{
    const std::string halves = RunTool("ffmpeg -nostdin -v fatal -f lavfi -i testsrc2=s=352x288:d=2 -threads 1 "
                                       "-c:v mpeg2video -g 1 -q:v 1 -qmin 1 -f rawvideo -");
    size_t end = 0;
    const auto nextSlices = [&] {
        const size_t begin = halves.find(Piece(1).bytes, end);
        end = halves.find(Piece(0xB3).bytes, begin);
        return halves.substr(begin, end - begin);
    };
    std::string stream;
    for (int group = 0; group < 16; ++group)
    {
        stream += GroupHeaders();
        for (const auto& [type, number] : {std::pair{I, 0}, {P, 2}, {B, 1}})
        {
            for (const bool isTop : {isTopFirst, !isTopFirst})
                stream += FieldHeaders(type, number, isTop) + (type == I ? nextSlices() : RepeatingSlices(type, isTop));
        }
    }
    return stream + Piece(0xB7).bytes;
}
} // namespace FieldPictures
