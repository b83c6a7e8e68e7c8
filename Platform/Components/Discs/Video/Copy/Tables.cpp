#include "Tables.h"

#include <algorithm>

namespace Discs
{
namespace
{
// In the first sector.
constexpr size_t LastSector = 0x0C, LastTableSector = 0x1C, HeadEnd = 0x80, MenuVob = 0xC0, MenuCellTable = 0xD8,
                 MenuUnitMap = 0xDC, MenuAttributes = 0x100, MenuAttributesEnd = 0x200;
constexpr size_t TitleSetCount = 0x3E, FirstPlay = 0x84, TitleTable = 0xC4, ManagerMenus = 0xC8; // manager
constexpr size_t TitleVobs = 0xC4, ChapterTable = 0xC8, TitleChains = 0xCC, SetMenus = 0xD0, TimeMaps = 0xD4,
                 TitleCellTable = 0xE0, TitleUnitMap = 0xE4; // title set
// In a chain.
constexpr size_t CellCount = 3, ChainProhibitions = 8, NextChain = 0x9C, Commands = 0xE4, Cells = 0xE8,
                 ChainSize = 0xEC;
// In a cell.
constexpr size_t StillTime = 2, CellCommand = 3, CellFirst = 8, CellBlockEnd = 12, CellLastUnit = 16, CellLast = 20,
                 CellSize = 24;
constexpr uint32_t InAngleBlock = 0xF0, Seamless = 0x08, NewClock = 0x02;
// In a row of the title table.
constexpr size_t TitleSetNumber = 6, TitleSetStart = 8;
constexpr uint32_t TitleProhibitions = 0x03, TitleHasCommands = 0x3C;
} // namespace

// ----------------------------------------------------------------------------------------------------------- finding
// 0: there is none.
size_t Tables::FindTable(size_t pointer) const
{
    return Get(m_source, pointer) * SectorSize;
}

// Of a table whose head ends with the place of its last byte.
std::vector<size_t> Tables::GetRows(size_t table, size_t headSize, size_t rowSize) const
{
    std::vector<size_t> rows;
    const size_t end = table ? table + Get(m_source, table + headSize - 4) + 1 : 0;
    if (end > m_source.size())
        ThrowDamaged();
    for (size_t row = table + headSize; row + rowSize <= end; row += rowSize)
        rows.push_back(row);
    return rows;
}

// Of a table that counts its rows, each of which ends with the place of a part.
std::vector<size_t> Tables::GetParts(size_t table, size_t rowSize) const
{
    std::vector<size_t> parts;
    for (size_t i = 0; table && i < Get(m_source, table, 2); ++i)
        parts.push_back(table + Get(m_source, table + 8 + (i + 1) * rowSize - 4));
    return parts;
}

std::vector<size_t> Tables::GetUnitRows(Domain domain) const
{
    if (domain == Domain::Titles && m_isManager)
        return {};
    return GetRows(FindTable(domain == Domain::Menus ? MenuUnitMap : TitleUnitMap), 4, 4);
}

std::set<size_t> Tables::GetChains(Domain domain) const
{
    std::set<size_t> chains, lists;
    if (domain == Domain::Menus)
        for (const size_t language : GetParts(FindTable(m_isManager ? ManagerMenus : SetMenus), 8))
            lists.insert(language);
    else if (!m_isManager)
        lists.insert(FindTable(TitleChains));
    size_t rows = 0;
    for (const size_t list : lists)
    {
        const std::vector<size_t> parts = GetParts(list, 8);
        chains.insert(parts.begin(), parts.end());
        rows += parts.size();
        // Lists don't overlap, nor do chains.
        if (rows * 8 + chains.size() * ChainSize > m_source.size())
            ThrowDamaged();
    }
    return chains;
}

std::vector<size_t> Tables::GetCells(size_t chain) const
{
    std::vector<size_t> cells;
    const size_t first = Get(m_source, chain + Cells, 2);
    for (size_t i = 0; first && i < Get(m_source, chain + CellCount, 1); ++i)
        cells.push_back(chain + first + i * CellSize);
    return cells;
}

std::vector<size_t> Tables::GetTitleRows() const
{
    if (!m_isManager)
        return {};
    std::vector<size_t> rows = GetRows(FindTable(TitleTable), 8, 12);
    rows.resize(std::min<size_t>(rows.size(), Get(m_source, FindTable(TitleTable), 2)));
    return rows;
}

int Tables::GetTitleSetCount() const
{
    return static_cast<int>(std::min(Get(m_source, TitleSetCount, 2), 99u));
}

std::set<uint32_t> Tables::GetUnitSectors(Domain domain) const
{
    std::set<uint32_t> sectors;
    for (const size_t row : GetUnitRows(domain))
        sectors.insert(Get(m_source, row));
    for (const size_t chain : GetChains(domain))
        for (const size_t cell : GetCells(chain))
            sectors.insert({Get(m_source, cell + CellFirst), Get(m_source, cell + CellLastUnit)});
    return sectors;
}

// --------------------------------------------------------------------------------------------------------- addresses
void Tables::MoveAddresses(Domain domain, const SectorMap& map)
{
    const auto moveFirst = [&](size_t at) { Put(m_copy, at, map.First(Get(m_source, at))); };
    const auto moveLast = [&](size_t at) { Put(m_copy, at, map.Last(Get(m_source, at))); };
    std::ranges::for_each(GetUnitRows(domain), moveFirst);
    for (const size_t chain : GetChains(domain))
    {
        for (const size_t cell : GetCells(chain))
        {
            moveFirst(cell + CellFirst);
            moveLast(cell + CellBlockEnd);
            moveFirst(cell + CellLastUnit);
            moveLast(cell + CellLast);
        }
    }
    if (domain == Domain::Titles && m_isManager)
        return;
    for (const size_t row : GetRows(FindTable(domain == Domain::Menus ? MenuCellTable : TitleCellTable), 8, 12))
    {
        moveFirst(row + 4);
        moveLast(row + 8);
    }
    for (const size_t times : GetParts(domain == Domain::Titles ? FindTable(TimeMaps) : 0, 4))
    {
        for (size_t i = 1; i <= Get(m_source, times + 2, 2); ++i)
        {
            constexpr uint32_t gap = 0x80000000;
            const uint32_t entry = Get(m_source, times + 4 * i);
            Put(m_copy, times + 4 * i, (entry & gap) | map.First(entry & ~gap));
        }
    }
}

// The files follow each other: tables, menus, titles, backup.
void Tables::SetSizes(uint32_t menuSectors, uint32_t titleSectors)
{
    Put(m_copy, LastSector, 2 * GetSectorCount() + menuSectors + titleSectors - 1);
    Put(m_copy, LastTableSector, GetSectorCount() - 1);
    Put(m_copy, MenuVob, menuSectors ? GetSectorCount() : 0);
    if (!m_isManager)
        Put(m_copy, TitleVobs, GetSectorCount() + menuSectors);
}

void Tables::SetTitleSetStarts(const std::vector<uint32_t>& starts)
{
    for (const size_t row : GetTitleRows())
    {
        const size_t set = Get(m_source, row + TitleSetNumber, 1);
        if (set == 0 || set >= starts.size())
            ThrowDamaged();
        Put(m_copy, row + TitleSetStart, starts[set]);
    }
}

// ---------------------------------------------------------------------------------------------------------- settings
void Tables::Apply(const CopySettings& settings, const VobFiles& titles)
{
    if (!settings.keepsProhibitions)
        ClearProhibitions();
    if (!settings.keepsLayerBreak)
        CloseLayerBreak(titles);
    if (!settings.keepsMenus)
        RemoveMenus();
}

void Tables::ChangeFlags(size_t at, uint32_t cleared, uint32_t set)
{
    Put(m_copy, at, (Get(m_copy, at, 1) & ~cleared) | set, 1);
}

void Tables::ClearProhibitions()
{
    for (const Domain domain : {Domain::Menus, Domain::Titles})
        for (const size_t chain : GetChains(domain))
            Put(m_copy, chain + ChainProhibitions, 0);
    for (const size_t row : GetTitleRows())
        ChangeFlags(row, TitleProhibitions);
    if (const size_t chain = m_isManager ? Get(m_source, FirstPlay) : 0)
        Put(m_copy, chain + ChainProhibitions, 0);
}

// It is a cell where the film goes on with the same clock, and yet the player is told to stop for it.
void Tables::CloseLayerBreak(const VobFiles& titles)
{
    for (const size_t chain : GetChains(Domain::Titles))
    {
        const std::vector<size_t> cells = GetCells(chain);
        for (size_t i = 1; i < cells.size(); ++i)
        {
            const size_t before = cells[i - 1], cell = cells[i];
            if (Get(m_source, cell, 1) & (InAngleBlock | Seamless) || Get(m_source, before + StillTime, 1) ||
                Get(m_source, before + CellCommand, 1))
                continue;
            const DvdUnit last = titles.GetUnit(Get(m_source, before + CellLastUnit));
            if (titles.GetUnit(Get(m_source, cell + CellFirst)).Continues(last))
                ChangeFlags(cell, NewClock, Seamless);
        }
    }
}

void Tables::RemoveMenus()
{
    for (const size_t pointer : {m_isManager ? ManagerMenus : SetMenus, MenuCellTable, MenuUnitMap})
        Put(m_copy, pointer, 0);
    std::fill(m_copy.begin() + MenuAttributes, m_copy.begin() + MenuAttributesEnd, 0);
    for (const size_t chain : GetChains(Domain::Titles))
        RemoveCommands(chain);
    for (const size_t row : GetTitleRows())
        ChangeFlags(row, TitleHasCommands);
    if (m_isManager)
        StartWithFirstTitle();
    else
        LinkChains();
}

void Tables::RemoveCommands(size_t chain)
{
    if (const size_t commands = Get(m_source, chain + Commands, 2))
    {
        Put(m_copy, chain + commands, 0);     // how many come before and after the cells
        Put(m_copy, chain + commands + 4, 7); // none for cells, and the table's last byte
    }
    for (const size_t cell : GetCells(chain))
        Put(m_copy, cell + CellCommand, 0, 1);
}

// Where commands led from one chain of a title to the next, the chain now names it.
void Tables::LinkChains()
{
    const size_t table = FindTable(ChapterTable);
    const std::vector<size_t> chains = GetParts(FindTable(TitleChains), 8);
    std::vector<size_t> titles = GetParts(table, 4);
    titles.push_back(table + Get(m_source, table + 4) + 1);
    for (size_t i = 1; i < titles.size(); ++i)
    {
        for (size_t chapter = titles[i - 1]; chapter + 8 <= titles[i]; chapter += 4)
        {
            const uint32_t from = Get(m_source, chapter, 2), to = Get(m_source, chapter + 4, 2);
            if (from >= 1 && from < to && to <= chains.size() && !Get(m_copy, chains[from - 1] + NextChain, 2))
                Put(m_copy, chains[from - 1] + NextChain, to, 2);
        }
    }
}

// A chain without cells, in the usual place behind the manager's head, with one command.
void Tables::StartWithFirstTitle()
{
    constexpr size_t chain = 0x400;
    constexpr uint8_t commands[] = {0, 1, 0, 0, 0, 0, 0, 15, /* jump to title 1 */ 0x30, 2, 0, 0, 0, 1, 0, 0};
    std::fill(m_copy.begin() + chain, m_copy.begin() + SectorSize, 0);
    Put(m_copy, chain + Commands, ChainSize, 2);
    std::ranges::copy(commands, m_copy.begin() + chain + ChainSize);
    Put(m_copy, FirstPlay, chain);
    Put(m_copy, HeadEnd, chain + ChainSize + sizeof(commands) - 1);
}
} // namespace Discs
