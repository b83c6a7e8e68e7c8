// Where the clock of a DVD's units runs on.
#pragma once

#include "DvdDisc.h"

namespace Discs
{
// Units that follow each other with one clock.
struct Stretch
{
    DvdUnit first, last;
};

// Whether a cell has too few units for such a length: its clock jumps on the way.
bool HasJump(const DvdTitleSet& set, const DvdCellEntry& cell, Ticks length);
// More than the longest disc has. Damaged tables lead through the same ones again and again.
inline constexpr int MostUnits = 200'000;
// The units of a cell. Reads the first and the last, and all of them only where the clock jumps. Throws once none is
// left of those that may be looked at.
std::vector<Stretch> Locate(const DvdTitleSet& set, const DvdCellEntry& cell, int& unitsLeft);
// The unit before (-1) or behind (1) another with the same clock, whichever cell it is in.
std::optional<DvdUnit> FindNeighbour(const DvdTitleSet& set, const DvdUnit& unit, int direction);
} // namespace Discs
