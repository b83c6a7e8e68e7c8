#include "DvdProgramme.h"

#include <algorithm>
#include <bit>
#include <deque>

namespace Discs
{
namespace
{
// Under which ids a chain has the tracks of the first one.
std::vector<int> GetIds(const DvdChain& first, const DvdChain& chain)
{
    std::vector<int> ids;
    for (size_t i = 0; i < first.tracks.size(); ++i)
        if (first.tracks[i].id >= 0)
            ids.push_back(chain.tracks[i].id);
    return ids;
}

// Between two units of an angle lie at most so many of the others.
constexpr int MostInterleaved = 200;

// The units of a cell.
struct Stretch
{
    DvdUnit first, last;
};

constexpr Ticks LargestRounding = 500;
// Some recorders write larger groups of pictures than a DVD may have.
constexpr Ticks LongestUnit = 2 * TicksPerSecond;

bool IsOneBit(Ticks error)
{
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
        const std::optional<DvdUnit> further = FindStored(set, before ? *before : *behind, before ? -1 : 1);
        isDamaged =
            IsOneBit(error) &&
            !(further && (before ? liesBetween(*further, *before, unit) : liesBetween(unit, *behind, *further)));
    }
    if (isDamaged)
    {
        unit.begin -= error;
        unit.end -= error;
    }
    return unit;
}

// The unit before or behind another with the same clock, whichever cell it is in.
std::optional<DvdUnit> FindNeighbour(const DvdTitleSet& set, const DvdUnit& unit, int direction)
{
    const std::vector<uint32_t>& sectors = set.tables.units;
    const ptrdiff_t count = std::ssize(sectors);
    ptrdiff_t index = std::ranges::lower_bound(sectors, unit.sector) - sectors.begin();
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

// Hands out the units of cells that follow each other, from one time to another.
class UnitWalk
{
public:
    UnitWalk(std::shared_ptr<const DvdTitleSet> set, const std::vector<Stretch>& cells, Ticks from, Ticks to)
        : m_set(std::move(set)), m_to(to)
    {
        std::ranges::copy_if(cells, std::back_inserter(m_cells),
                             [&](const Stretch& cell) { return cell.last.end > from || &cell == &cells.back(); });
        m_cells.front().first = m_set->vobs.SeekUnit(m_cells.front().first, from);
        for (std::optional<DvdUnit> unit = m_cells.front().first;
             unit->begin > from && (unit = FindNeighbour(*m_set, *unit, -1));)
            m_cells.push_front({*unit, *unit});
    }

    bool operator()(std::vector<uint8_t>& packs)
    {
        if (m_cells.empty())
            return false;
        const DvdUnit unit = m_cells.front().first;
        m_set->vobs.ReadUnit(unit, packs);
        const bool isPast = unit.end >= m_to; // one alone may tell a wrong time
        if (std::exchange(m_isPast, isPast) && isPast)
            m_cells.clear();
        else if (unit.sector > m_cells.front().last.sector)
            ThrowDamaged();
        else if (unit.sector < m_cells.front().last.sector)
            m_cells.front().first = m_set->vobs.GetNextUnit(unit);
        else
        {
            m_cells.pop_front();
            if (const auto next = m_cells.empty() ? FindNeighbour(*m_set, unit, 1) : std::nullopt)
                m_cells.push_back({*next, *next});
        }
        return true;
    }

private:
    std::shared_ptr<const DvdTitleSet> m_set;
    Ticks m_to;
    bool m_isPast = false;
    std::deque<Stretch> m_cells; // what is left
};

// The units of a cell, in stretches in which the clock runs on.
std::vector<Stretch> Locate(const DvdTitleSet& set, const DvdCell& cell)
{
    const Stretch whole{Steady(set, set.vobs.GetUnit(cell.entry->firstUnit)),
                        Steady(set, set.vobs.GetUnit(cell.entry->lastUnit))};
    if (whole.last.sector < whole.first.sector)
        ThrowDamaged();
    // The tables' times are rounded, and a still picture has one of its own.
    const Ticks length = whole.last.end - whole.first.begin, promised = cell.entry->length;
    const std::vector<uint32_t>& sectors = set.tables.units;
    const ptrdiff_t count =
        std::ranges::upper_bound(sectors, whole.last.sector) - std::ranges::lower_bound(sectors, whole.first.sector);
    if (length >= promised - promised / 100 - TicksPerSecond && length <= LongestPause + count * LongestUnit)
        return {whole};

    std::vector<Stretch> stretches{{whole.first, whole.first}};
    for (DvdUnit unit = whole.first; unit.sector < whole.last.sector;)
    {
        const DvdUnit next = Steady(set, set.vobs.GetNextUnit(unit));
        if (next.GoesOnFrom(unit))
            stretches.back().last = next;
        else
            stretches.push_back({next, next});
        unit = next;
    }
    return stretches;
}

// Some authoring programs let the last unit go on until its sound ends. NTSC may end with any field.
Ticks CutToPictures(Ticks length, const Track& picture)
{
    const AVRational step =
        av_inv_q(picture.frameRate.den == 1 ? picture.frameRate : av_mul_q(picture.frameRate, {2, 1}));
    return av_rescale_q(av_rescale_q_rnd(length + Millisecond, TickBase, step, AV_ROUND_DOWN), step, TickBase);
}
} // namespace

std::vector<Track> GetTracks(const DvdCells& cells)
{
    std::vector<Track> tracks = cells.front().chain->tracks;
    std::erase_if(tracks, [](const Track& track) { return track.id < 0; });
    return tracks;
}

Programme GetProgramme(std::shared_ptr<const DvdDisc> disc, const DvdTitleSet& set, const DvdCells& cells)
{
    const std::shared_ptr<const DvdTitleSet> kept(std::move(disc), &set);
    Programme programme{"mpeg", GetTracks(cells)};
    std::shared_ptr<std::vector<Stretch>> run; // the cells of the last piece
    for (const DvdCell& cell : cells)
    {
        const std::vector<int> ids = GetIds(*cells.front().chain, *cell.chain);
        for (const Stretch& stretch : Locate(set, cell))
        {
            if (!run || !stretch.first.GoesOnFrom(run->back().last) || ids != programme.pieces.back().ids)
            {
                run = std::make_shared<std::vector<Stretch>>();
                const auto open = [kept, run](Ticks from, Ticks to) { return UnitWalk(kept, *run, from, to); };
                programme.pieces.push_back({stretch.first.begin, 0, ids, open});
            }
            run->push_back(stretch);
            programme.pieces.back().end =
                stretch.last.begin + CutToPictures(stretch.last.end - stretch.last.begin, programme.tracks.front());
        }
    }
    return programme;
}
} // namespace Discs
