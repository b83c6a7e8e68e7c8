/*
 * Copies VOB files unit by unit, with the pictures of some units encoded again to take fewer
 * sectors. The constructor lists the units by ascending sector and links those whose pictures go
 * on in a later one. Survey finds how many sectors of each hold pictures that can shrink, and must
 * come before Write if any are to do so. Write reads the units again, passes them through recoders
 * as the budget asks, and queues them so that they are written in source order. The addresses are
 * patched last, with the map of kept sectors.
 */
#include "VobCopy.h"

#include "Navigation.h"
#include "Recoder.h"

#include <algorithm>
#include <map>

namespace Discs
{
namespace
{
// Writes units in their order as they get done.
class UnitQueue
{
public:
    UnitQueue(SectorFiles& files, Budget& budget) : m_files(files), m_budget(budget) {}

    // A deque keeps references to its entries good while others are added behind or removed in
    // front, so the unit can be worked on after this returns.
    UnitInWork& Add(uint32_t sector, Buffer packs, const Budget::Grant& grant)
    {
        return m_entries.emplace_back(Entry{sector, grant, {UnitPacks(std::move(packs))}}).unit;
    }
    // Stops at the first unit that isn't done, even if later ones are, since each is written
    // behind the one before.
    void WriteDone()
    {
        for (; !m_entries.empty() && m_entries.front().unit.isDone; m_entries.pop_front())
            Write(m_entries.front());
    }

    SectorMap map;

private:
    struct Entry
    {
        uint32_t sector;
        Budget::Grant grant;
        UnitInWork unit;
    };
    void Write(const Entry& entry)
    {
        const uint32_t first = map.GetCount();
        m_packs.clear();
        entry.unit.packs.ForEachPack([&](uint32_t index, ByteView pack) {
            map.Keep(entry.sector + index);
            Append(m_packs, pack);
        });
        m_files.Write(first, m_packs);
        // Settles what was really used: a grant for 150 sectors with 40 packs dropped counts as
        // 110.
        if (entry.grant.source > 0)
            m_budget.Settle(entry.grant, entry.grant.source - entry.unit.packs.GetDroppedCount(), entry.unit.isEncoded);
    }

    SectorFiles& m_files;
    Budget& m_budget;
    std::deque<Entry> m_entries;
    Buffer m_packs;
};
} // namespace

VobCopy::VobCopy(VobFiles source, const std::set<uint32_t>& named, const std::function<void()>& checkpoint)
    : m_source(std::move(source))
{
    std::map<int, std::pair<size_t, DvdUnit>> latest; // of each VOB id
    uint32_t sector = 0;
    for (auto next = named.begin();;)
    {
        checkpoint();
        std::optional<DvdUnit> unit = m_source.FindUnit(sector);
        if (!unit && next == named.end())
            break;
        if (!unit)
            unit = m_source.GetUnit(*next);
        if (next != named.end() && *next == unit->sector)
            ++next;
        sector = unit->sector + unit->sectorCount;
        // A named sector must begin a unit. After a unit of sectors 100 to 149, a named 120 is
        // below 150 and so was passed over.
        if (next != named.end() && *next < sector)
            ThrowDamaged();

        auto& [index, before] = latest[unit->vobId];
        // An id that is new here has a count of 0. The distance is in units: from index 4 to the
        // coming index 6 it is 2. Too far apart, the earlier unit keeps endsRun, and Write drains
        // its recoder there.
        if (before.sectorCount && m_units.size() - index <= MostInterleaved && unit->Continues(before))
            m_units[index].endsRun = false;
        index = m_units.size();
        before = *unit;
        m_units.push_back({unit->sector, unit->sectorCount, unit->vobId});
    }
}

void VobCopy::ReadUnit(const Unit& unit, Buffer& packs) const
{
    m_source.ReadUnit({.sector = unit.sector, .sectorCount = unit.sectorCount}, packs);
}

void VobCopy::Survey(const SectorProgress& progress)
{
    std::map<int, Unit*> latest; // of each VOB id, with pictures
    for (Unit& unit : m_units)
    {
        Buffer bytes;
        ReadUnit(unit, bytes);
        const UnitPacks packs(std::move(bytes));
        progress(unit.sectorCount);
        if (!packs.HasPictures())
            continue;
        Unit* const before = std::exchange(latest[unit.vobId], &unit);
        // A unit that isn't self-contained keeps its 0, so Write takes no grant for it.
        if (packs.IsSelfContained())
            unit.pictureSectors = static_cast<uint32_t>(packs.GetVideoPackCount());
        else if (before) // its last picture may end here
            before->pictureSectors = 0;
    }
}

void VobCopy::SetFavoured(bool isFavoured)
{
    for (Unit& unit : m_units)
        unit.isFavoured = isFavoured;
}

void VobCopy::SetFavoured(bool isFavoured, uint32_t firstUnit, uint32_t lastUnit)
{
    // This needs the units sorted by sector, as the constructor leaves them. Units of other VOB
    // ids in the range are interleaved with the cell's and keep their mark.
    const auto first = std::ranges::lower_bound(m_units, firstUnit, {}, &Unit::sector);
    for (auto unit = first; unit != m_units.end() && unit->sector <= lastUnit; ++unit)
        if (unit->vobId == first->vobId)
            unit->isFavoured = isFavoured;
}

int64_t VobCopy::GetSectorCount() const
{
    int64_t count = 0;
    for (const Unit& unit : m_units)
        count += unit.sectorCount;
    return count;
}

int64_t VobCopy::GetPictureSectors(bool isFavoured) const
{
    int64_t count = 0;
    for (const Unit& unit : m_units)
        count += unit.isFavoured == isFavoured ? unit.pictureSectors : 0;
    return count;
}

int64_t VobCopy::GetLeastSectors() const
{
    // One pack of pictures must stay in each unit that can shrink: of 200 sectors with 150 of
    // pictures, 51 are left.
    return GetSectorCount() - GetPictureSectors(false) - GetPictureSectors(true) +
           std::ranges::count_if(m_units, &Unit::pictureSectors);
}

SectorMap VobCopy::Write(SectorFiles& files, const CopySettings& settings, Budget& budget,
                         const SectorProgress& progress) const
{
    UnitQueue queue(files, budget);
    std::map<int, Recoder> recoders; // by VOB id, which parts the angles
    for (const Unit& unit : m_units)
    {
        Buffer packs;
        ReadUnit(unit, packs);
        const Budget::Grant grant =
            unit.pictureSectors ? budget.Take(unit.pictureSectors, unit.isFavoured) : Budget::Grant{};
        UnitInWork& work = queue.Add(unit.sector, std::move(packs), grant);
        work.endsRun = unit.endsRun;
        // Only a grant with some coarseness starts a recoder. Once there, it also gets the later
        // units of its VOB id, even those with a coarseness of 0, until the run ends.
        auto recoder = grant.coarseness ? recoders.try_emplace(unit.vobId, settings).first : recoders.find(unit.vobId);
        if (recoder == recoders.end())
            work.isDone = true;
        else
            recoder->second.Put(work, grant.coarseness);
        if (recoder != recoders.end() && unit.endsRun)
        {
            recoder->second.Drain();
            recoders.erase(recoder);
        }
        queue.WriteDone();
        progress(unit.sectorCount);
    }

    // Addresses lead forward too, so they are known only now.
    for (const Unit& unit : m_units)
    {
        std::array<uint8_t, SectorSize> pack;
        files.Read(queue.map.First(unit.sector), pack);
        PatchNavigation(pack, queue.map, settings);
        files.Write(queue.map.First(unit.sector), pack);
        // Adds no sectors, but still gives the callback its chance to throw.
        progress(0);
    }
    files.Close();
    return std::move(queue.map);
}
} // namespace Discs
