/*
 * Opens a video DVD and turns its tables into titles whose angles and chapters are lists of cells.
 * The constructor walks the manager's title list, opens the title set of an entry at its first
 * mention, and makes a title only when that set's tables describe it and its cells fit the room
 * left. Titles point at sets in the map and cells at chains inside them, so neither may be
 * replaced once titles exist. Files are looked up by name, in a folder or in the list taken from
 * an image or a drive.
 */
#include "DvdDisc.h"

#include "DvdStretches.h"

#include <KavoVideoDiscs.h>

#include <algorithm>

namespace Discs
{
namespace
{
constexpr int MostSets = 99, MostAngles = 9;
constexpr int UnitsToCheck = 4;
constexpr uint64_t MostTableSectors = 1 << 12;

// Of an angle block only one cell counts.
DvdCells GetCells(const DvdChain& chain, const DvdChapter& chapter, size_t angle)
{
    DvdCells cells;
    // The inner loop moves last to the final cell of the block, and the angle counts from its
    // first. If cells 2 to 4 are a block, angle 1 gets cell 3 and angle 5 gets cell 4. A cell
    // outside a block is a block of one, the same for each angle. ReadChain never marks a chain's
    // last cell as having a next angle, which keeps last inside the chain.
    for (size_t first = chapter.firstCell, last = first; first < chapter.endCell; first = ++last)
    {
        while (chain.cells[last].hasNextAngle)
            ++last;
        cells.push_back({&chain, &chain.cells[std::min(first + angle, last)]});
    }
    return cells;
}

// Authoring programs count a jump of the clock as playing time. Chains often have the same cells.
void LeaveOutJumps(DvdTitleSet& set, int& unitsLeft)
{
    std::map<DvdCellEntry, Ticks> lengths;
    for (auto& [number, chain] : set.tables.chains)
        for (DvdCellEntry& cell : chain.cells)
            if (HasJump(set, cell, cell.length))
            {
                // The key still has the length from the tables, so cells that are equal there are
                // measured once and use up units once. That length also stays as the value when
                // measuring fails.
                const auto [known, isNew] = lengths.try_emplace(cell, cell.length);
                if (isNew)
                    Guarded([&] {
                        Ticks length = 0;
                        // The gaps between stretches don't count: 0 to 10 s and 500 to 520 s make
                        // 30 s.
                        for (const Stretch& stretch : Locate(set, cell, unitsLeft))
                            length += stretch.last.end - stretch.first.begin;
                        return known->second = length, S_OK;
                    });
                cell.length = known->second;
            }
}

// Whether the tables have room for a title's cells beside those of other titles; damaged ones name some again and
// again.
bool TakeRoom(const std::vector<DvdChapter>& chapters, size_t& room)
{
    size_t count = 0;
    for (const DvdChapter& chapter : chapters)
        count += chapter.endCell - chapter.firstCell;
    // Room is taken only when the whole title fits. With room for 100 cells, titles of 60, 50 and
    // 40 give yes, no and yes.
    const bool fits = count <= room;
    room -= fits ? count : 0;
    return fits;
}

// The caller must have checked entry.numberInSet, since it is used as an index here.
DvdTitle MakeTitle(int number, const DvdTitleEntry& entry, const DvdTitleSet& set)
{
    DvdTitle title{number, &set};
    title.angles.resize(std::clamp(entry.angles, 1, MostAngles));
    for (size_t angle = 0; angle < title.angles.size(); ++angle)
        for (const DvdChapter& chapter : set.tables.titles[entry.numberInSet - 1])
            title.angles[angle].push_back(GetCells(set.tables.chains.at(chapter.chain), chapter, angle));
    return title;
}

// Other damage is left to whoever reads that part.
void RefuseScrambled(const VobFiles& vobs)
{
    const HRESULT hr = Guarded([&] {
        std::vector<uint8_t> packs;
        uint32_t sector = 0;
        // Each unit begins where the one before ends, starting with the first sector of the set's
        // title VOBs. A failure ends the loop, but only that of copy protection is thrown on, and
        // it then ends the opening of the whole disc.
        for (int i = 0; i < UnitsToCheck; ++i)
        {
            const DvdUnit unit = vobs.GetUnit(sector);
            vobs.ReadUnit(unit, packs);
            sector += unit.sectorCount;
        }
        return S_OK;
    });
    if (hr == VIDEODISC_E_COPY_PROTECTED)
        AtlThrow(hr);
}
} // namespace

std::filesystem::path FindInFolder(const std::filesystem::path& folder, const std::string& name)
{
    // With an error code, a folder that can't be opened acts like an empty one.
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(folder, error))
        if (IsSameName(entry.path().filename(), name))
            return entry.path();
    return {};
}

std::string GetDvdFileName(int set, int part, const char* extension)
{
    if (set == 0)
        return std::string("VIDEO_TS") + extension;
    // Set 3 and part 1 with .VOB give VTS_03_1.VOB.
    return (set < 10 ? "VTS_0" : "VTS_") + std::to_string(set) + "_" + std::to_string(part) + extension;
}

Ticks GetLength(const DvdCells& cells)
{
    Ticks length = 0;
    for (const DvdCell& cell : cells)
        length += cell.entry->length;
    return length;
}

DvdDisc::DvdDisc(const std::filesystem::path& path)
    : m_path(path), m_stored(is_directory(path) ? std::vector<StoredFile>() : ListFiles(path, "VIDEO_TS"))
{
    int number = 0;
    // One count for all title sets, so a disc with many damaged sets can't start afresh with each.
    int unitsLeft = MostUnits;
    for (const DvdTitleEntry& entry : ReadTitleList(ReadSoundTables(0)))
    {
        // Entries that make no title are counted too, so titles keep the numbers of the disc:
        // without a sound second one, the others are 1 and 3.
        ++number;
        DvdTitleSet& set = OpenTitleSet(entry.set, unitsLeft);
        const auto& titles = set.tables.titles;
        // TakeRoom has to come last, because it uses up room when it says yes.
        if (entry.numberInSet >= 1 && entry.numberInSet <= std::ssize(titles) &&
            !titles[entry.numberInSet - 1].empty() && TakeRoom(titles[entry.numberInSet - 1], set.tables.roomForCells))
            m_titles.push_back(MakeTitle(number, entry, set));
    }
    if (m_titles.empty())
        ThrowDamaged();
}

// It has no titles when its tables can't be read.
DvdTitleSet& DvdDisc::OpenTitleSet(int number, int& unitsLeft)
{
    // A number out of range gets an empty set, whose lack of titles makes the constructor skip the
    // entry.
    const auto [entry, isNew] = m_sets.try_emplace(number);
    DvdTitleSet& set = entry->second;
    if (isNew && number >= 1 && number <= MostSets)
    {
        set.number = number;
        Guarded([&] { return set.tables = ReadSetTables(ReadSoundTables(number)), S_OK; });
        set.vobs = FindTitleVobs(number);
        RefuseScrambled(set.vobs);
        // Needs both the tables and the VOBs, as it reads the units that the cells name.
        LeaveOutJumps(set, unitsLeft);
    }
    return set;
}

// The tables of the manager and of each title set are on the disc twice.
std::vector<uint8_t> DvdDisc::ReadSoundTables(int set) const
{
    for (const char* const extension : {".IFO", ".BUP"})
    {
        VobFiles file;
        AppendFile(file, GetDvdFileName(set, 0, extension));
        const uint64_t count = std::min(file.GetSectorCount(), MostTableSectors);
        std::vector<uint8_t> bytes(count * SectorSize);
        // A copy is sound when it parses as a whole. The result is dropped here, and callers parse
        // the bytes again.
        const auto check = [&] { return set ? void(ReadSetTables(bytes)) : void(ReadTitleList(bytes)), S_OK; };
        if (file.ReadSectors(0, count, bytes.data()) && SUCCEEDED(Guarded(check)))
            return bytes;
    }
    ThrowDamaged();
}

std::filesystem::path DvdDisc::GetFolder() const
{
    if (!is_directory(m_path))
        return {};
    const std::filesystem::path inner = FindInFolder(m_path, "VIDEO_TS");
    return inner.empty() ? m_path : inner;
}

// False when it is missing.
bool DvdDisc::AppendFile(VobFiles& files, const std::string& name) const
{
    if (const std::filesystem::path folder = GetFolder(); !folder.empty())
    {
        std::error_code error;
        const std::filesystem::path file = FindInFolder(folder, name);
        // The empty path of a file that wasn't found sets the error as well. The division drops a
        // last sector that isn't whole.
        const uint64_t size = file_size(file, error);
        if (!error)
            files.Append(file, 0, size / SectorSize);
        return !error;
    }
    const auto stored =
        std::ranges::find_if(m_stored, [&](const StoredFile& file) { return IsSameName(file.name, name); });
    if (stored != m_stored.end())
        files.Append(m_path, stored->firstSector, stored->sectorCount);
    return stored != m_stored.end();
}

VobFiles DvdDisc::FindMenuVob(int set) const
{
    VobFiles vob;
    AppendFile(vob, GetDvdFileName(set, 0, ".VOB"));
    return vob;
}

// Up to the first that is missing.
VobFiles DvdDisc::FindTitleVobs(int set) const
{
    VobFiles vobs;
    // With parts 1, 2 and 4 in place, only 1 and 2 are taken.
    for (int part = 1; part <= MostVobFiles && AppendFile(vobs, GetDvdFileName(set, part, ".VOB"));)
        ++part;
    return vobs;
}
} // namespace Discs
