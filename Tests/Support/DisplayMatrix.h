// Films that are to be shown turned or mirrored; each version of the tool has another way to make them.
#pragma once

#include "Support/TempFolder.h"

#include <array>

// A point (x, y) is shown at (x * [0] + y * [2], x * [1] + y * [3]).
using DisplayMatrix = std::array<int, 4>;
inline constexpr DisplayMatrix TurnedLeft{0, -1, 1, 0};

// Of the first track of an MP4 or MOV file.
inline void SetDisplayMatrix(const std::string& path, const DisplayMatrix& matrix)
{
    std::string bytes = ReadBytes(path);
    const size_t first = bytes.find("tkhd", bytes.rfind("moov")) + 44;
    constexpr size_t places[] = {0, 4, 12, 16};
    for (size_t i = 0; i < matrix.size(); ++i)
        bytes.replace(first + places[i], 2, {static_cast<char>(matrix[i] >> 8), static_cast<char>(matrix[i])});
    std::ofstream(path, std::ios::binary) << bytes;
}
