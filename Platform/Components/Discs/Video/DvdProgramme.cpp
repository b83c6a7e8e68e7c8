#include "DvdProgramme.h"

#include "DvdStretches.h"

#include <algorithm>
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

// Some authoring programs let the last unit go on until its sound ends. NTSC may end with any field.
Ticks CutToPictures(Ticks length, const Track& picture)
{
    const AVRational step =
        av_inv_q(picture.frameRate.den == 1 ? picture.frameRate : av_mul_q(picture.frameRate, {2, 1}));
    return av_rescale_q(av_rescale_q_rnd(length + Millisecond, TickBase, step, AV_ROUND_DOWN), step, TickBase);
}

// Where pictures are lost, authoring programs let a unit begin too late for its first one.
Ticks FindBegin(const DvdTitleSet& set, const DvdUnit& unit)
{
    const std::optional<DvdUnit> before = FindNeighbour(set, unit, -1);
    return before && unit.Continues(*before) ? std::min(unit.begin, before->end) : unit.begin;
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
    int unitsLeft = MostUnits;
    for (const DvdCell& cell : cells)
    {
        const std::vector<int> ids = GetIds(*cells.front().chain, *cell.chain);
        for (const Stretch& stretch : Locate(set, *cell.entry, unitsLeft))
        {
            if (!run || !stretch.first.GoesOnFrom(run->back().last) || ids != programme.pieces.back().ids)
            {
                run = std::make_shared<std::vector<Stretch>>();
                const auto open = [kept, run](Ticks from, Ticks to) { return UnitWalk(kept, *run, from, to); };
                programme.pieces.push_back({FindBegin(set, stretch.first), 0, ids, open});
            }
            run->push_back(stretch);
            programme.pieces.back().end =
                stretch.last.begin + CutToPictures(stretch.last.end - stretch.last.begin, programme.tracks.front());
        }
    }
    // Where the last unit lacks a picture, its end can't be told from that of its sound.
    if (const DvdUnit& last = run->back().last; !FindNeighbour(set, last, 1))
        programme.pieces.back().rest = last.end - programme.pieces.back().end;
    return programme;
}
} // namespace Discs
