/*
 * Tells where the clock of a cell's units runs on and where it jumps, and finds the unit that
 * plays before or behind another. Times pass through Steady, which compares a unit with its stored
 * neighbours, so that one wrong bit isn't taken for a jump. Locate looks at a cell's two ends
 * first and goes through all its units only when the length between them doesn't fit. The searches
 * are binary and need the set's list of units in rising order.
 */
#include "DvdStretches.h"

#include <algorithm>
#include <bit>

namespace Discs
{
namespace
{
constexpr Ticks LargestRounding = 500;
// Some recorders write larger groups of pictures than a DVD may have.
constexpr Ticks LongestUnit = 2 * TicksPerSecond;

bool IsOneBit(Ticks error)
{
    // The tolerance is added first, so an error just below a power of two finds that power. 65,300
    // finds 65,536, which is 236 away, and passes; 50,000 finds 32,768 and doesn't.
    const Ticks bit = std::bit_floor(static_cast<uint64_t>(std::abs(error) + LargestRounding));
    return std::abs(std::abs(error) - bit) <= LargestRounding;
}

// The unit that is stored before or behind another in its VOB.
std::optional<DvdUnit> FindStored(const DvdTitleSet& set, const DvdUnit& unit, int direction)
{
    const std::vector<uint32_t>& sectors = set.tables.units;
    const ptrdiff_t index = std::ranges::lower_bound(sectors, unit.sector) - sectors.begin() + direction;
    std::optional<DvdUnit> other;
    if (!unit.isInterleaved && index >= 0 && index < std::ssize(sectors))
        other = set.vobs.FindUnit(sectors[index]);
    return other && other->vobId == unit.vobId ? other : std::nullopt;
}

// Authoring programs take a unit's times from its first picture. Where that has a wrong bit, the neighbours tell them.
DvdUnit Steady(const DvdTitleSet& set, DvdUnit unit)
{
    // Compares the gap between the outer two with the length of the middle one, whatever time the
    // middle one claims. A gap from 100,000 to 145,000 fits a unit of 45,000.
    const auto liesBetween = [](const DvdUnit& before, const DvdUnit& middle, const DvdUnit& behind) {
        return std::abs(behind.begin - before.end - (middle.end - middle.begin)) <= LargestRounding;
    };
    const std::optional<DvdUnit> before = FindStored(set, unit, -1);
    if (before && unit.Continues(*before))
        return unit;
    const std::optional<DvdUnit> behind = FindStored(set, unit, 1);
    if ((!before && !behind) || (behind && behind->Continues(unit)))
        return unit;
    const Ticks error = before ? unit.begin - before->end : unit.end - behind->begin;
    bool isDamaged = before && behind && liesBetween(*before, unit, *behind);
    if (!before || !behind) // it may also be the neighbour
    {
        // If the neighbour doesn't fit between the further unit and this one, the error is put
        // down to this one. If it does fit, those two agree and the neighbour is wrong, so this
        // unit is left alone.
        const std::optional<DvdUnit> further = FindStored(set, before ? *before : *behind, before ? -1 : 1);
        isDamaged =
            IsOneBit(error) &&
            !(further && (before ? liesBetween(*further, *before, unit) : liesBetween(unit, *behind, *further)));
    }
    if (isDamaged)
    {
        // Both ends move by the same amount, which keeps the unit's length and joins it to its
        // neighbour.
        unit.begin -= error;
        unit.end -= error;
    }
    return unit;
}
} // namespace

bool HasJump(const DvdTitleSet& set, const DvdCellEntry& cell, Ticks length)
{
    const std::vector<uint32_t>& sectors = set.tables.units;
    const ptrdiff_t count =
        std::ranges::upper_bound(sectors, cell.lastUnit) - std::ranges::lower_bound(sectors, cell.firstUnit);
    // Ten units allow 20 s and the longest pause. A single unit never counts as a jump, since it
    // may be a long still picture.
    return count > 1 && length > LongestPause + count * LongestUnit;
}

std::optional<DvdUnit> FindNeighbour(const DvdTitleSet& set, const DvdUnit& unit, int direction)
{
    const std::vector<uint32_t>& sectors = set.tables.units;
    const ptrdiff_t count = std::ssize(sectors);
    ptrdiff_t index = std::ranges::lower_bound(sectors, unit.sector) - sectors.begin();
    // Interleaved units have those of other angles between them, so several entries are tried
    // until one shares the clock.
    for (int left = unit.isInterleaved ? MostInterleaved : 1; left > 0; --left)
    {
        index += direction;
        const std::optional<DvdUnit> found =
            index >= 0 && index < count ? set.vobs.FindUnit(sectors[index]) : std::nullopt;
        if (!found || found->end == found->begin)
            return {};
        const DvdUnit other = Steady(set, *found);
        if (direction > 0 ? other.GoesOnFrom(unit) : unit.GoesOnFrom(other))
            return other;
    }
    return {};
}

std::vector<Stretch> Locate(const DvdTitleSet& set, const DvdCellEntry& cell, int& unitsLeft)
{
    const Stretch whole{Steady(set, set.vobs.GetUnit(cell.firstUnit)), Steady(set, set.vobs.GetUnit(cell.lastUnit))};
    if (whole.last.sector < whole.first.sector)
        ThrowDamaged();
    // The tables' times are rounded, and a still picture has one of its own.
    const Ticks length = whole.last.end - whole.first.begin, promised = cell.length;
    // A cell of 100 s by the tables has to span at least 98 s.
    const bool isShort = length < promised - promised / 100 - TicksPerSecond;
    // A single unit has no room for a jump that could explain the missing time.
    if (isShort && whole.first.sector == whole.last.sector)
        ThrowDamaged();
    if (!isShort && !HasJump(set, cell, length))
        return {whole};

    std::vector<Stretch> stretches{{whole.first, whole.first}};
    for (DvdUnit unit = whole.first; unit.sector < whole.last.sector; --unitsLeft)
    {
        if (unitsLeft <= 0)
            ThrowDamaged();
        // A unit that continues the one before needs no correction, which spares the search for
        // its neighbours.
        const DvdUnit found = set.vobs.GetNextUnit(unit), next = found.Continues(unit) ? found : Steady(set, found);
        if (next.GoesOnFrom(unit))
            stretches.back().last = next;
        else
            stretches.push_back({next, next});
        unit = next;
    }
    return stretches;
}
} // namespace Discs
