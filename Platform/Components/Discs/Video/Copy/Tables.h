// The IFO file of a title set or of the manager, on its way into a copy.
#pragma once

#include "Buffer.h"
#include "CopySettings.h"
#include "SectorMap.h"

#include <set>

namespace Discs
{
// Menus and titles each have VOB files and tables of their own.
enum class Domain
{
    Menus,
    Titles,
};

// Changes go by what the source says, so a table that is named twice is moved once.
class Tables
{
public:
    Tables(Buffer bytes, bool isManager) : m_source(std::move(bytes)), m_copy(m_source), m_isManager(isManager) {}

    uint32_t GetSectorCount() const { return static_cast<uint32_t>(m_source.size() / SectorSize); }
    int GetTitleSetCount() const; // of the manager
    // Where units begin, by the map of units and by the cells.
    std::set<uint32_t> GetUnitSectors(Domain domain) const;

    void MoveAddresses(Domain domain, const SectorMap& map);
    // Takes out what the settings don't keep.
    void Apply(const CopySettings& settings, const VobFiles& titles);
    void SetSizes(uint32_t menuSectors, uint32_t titleSectors);
    void SetTitleSetStarts(const std::vector<uint32_t>& starts); // of the manager; by the sets' numbers
    const Buffer& GetCopy() const { return m_copy; }

private:
    // Each gives places in the file.
    size_t FindTable(size_t pointer) const;
    std::vector<size_t> GetRows(size_t table, size_t headSize, size_t rowSize) const;
    std::vector<size_t> GetParts(size_t table, size_t rowSize) const;
    std::vector<size_t> GetUnitRows(Domain domain) const;
    std::set<size_t> GetChains(Domain domain) const;
    std::vector<size_t> GetCells(size_t chain) const;
    std::vector<size_t> GetTitleRows() const;

    void ClearProhibitions();
    void CloseLayerBreak(const VobFiles& titles);
    void RemoveMenus();
    void RemoveCommands(size_t chain);
    void LinkChains();
    void StartWithFirstTitle();
    void ChangeFlags(size_t at, uint32_t cleared, uint32_t set = 0);

    const Buffer m_source;
    Buffer m_copy;
    const bool m_isManager;
};
} // namespace Discs
