// The tables of a DVD that playing needs, from the bytes of its IFO files. The library's own reader of them ends the
// process on damaged ones.
#pragma once

#include "Programme.h"

#include <map>
#include <span>

namespace Discs
{
inline constexpr size_t SectorSize = 2048;

struct DvdTitleEntry
{
    int set = 0, numberInSet = 0; // from 1
    int angles = 0;
};
// From the manager's file.
std::vector<DvdTitleEntry> ReadTitleList(std::span<const uint8_t> file);

struct DvdCellEntry
{
    bool hasNextAngle = false; // the next cell is another angle of the same
    Ticks length = 0;
    uint32_t firstUnit = 0, lastUnit = 0; // sectors

    auto operator<=>(const DvdCellEntry&) const = default;
};

struct DvdChain
{
    // All that a DVD can have, each in its place: picture, sounds, subtitles. Those that it lacks have the id -1.
    std::vector<Track> tracks;
    std::vector<DvdCellEntry> cells;
};

// Some cells of a chain, counted from 0; at least one.
struct DvdChapter
{
    int chain = 0;
    size_t firstCell = 0, endCell = 0;
};

struct DvdSetTables
{
    std::vector<std::vector<DvdChapter>> titles; // a damaged one has no chapters
    std::map<int, DvdChain> chains;              // those that chapters name, by their numbers
    std::vector<uint32_t> units;                 // the sectors where they begin, rising
    size_t roomForCells = 0;                     // no file of that size can have more
};
DvdSetTables ReadSetTables(std::span<const uint8_t> file);
} // namespace Discs
