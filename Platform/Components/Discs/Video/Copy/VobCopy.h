// Copies the VOB files of some menus or titles unit by unit.
#pragma once

#include "Budget.h"
#include "CopyFiles.h"
#include "CopySettings.h"
#include "SectorMap.h"

#include <set>

namespace Discs
{
// Told how many more of the source's sectors are done. It may throw.
using SectorProgress = std::function<void(uint32_t sectors)>;

class VobCopy
{
public:
    VobCopy() = default;
    // Finds the units: those that the tables name, which must be there, and all that follow one.
    VobCopy(VobFiles source, const std::set<uint32_t>& named, const std::function<void()>& checkpoint);

    const VobFiles& GetSource() const { return m_source; }
    int64_t GetSectorCount() const;

    // Reads all units, to find those whose pictures can be encoded again. Without this, all stay as they are.
    void Survey(const SectorProgress& progress);
    void SetFavoured(bool isFavoured);
    void SetFavoured(bool isFavoured, uint32_t firstUnit, uint32_t lastUnit); // of a cell
    int64_t GetPictureSectors(bool isFavoured) const;
    int64_t GetLeastSectors() const; // no copy has fewer

    SectorMap Write(SectorFiles& files, const CopySettings& settings, Budget& budget,
                    const SectorProgress& progress) const;

private:
    struct Unit
    {
        uint32_t sector, sectorCount;
        int vobId;
        uint32_t pictureSectors = 0; // 0: they can't be encoded again
        bool endsRun = true;         // no later unit goes on with its pictures
        bool isFavoured = false;
    };
    void ReadUnit(const Unit& unit, Buffer& packs) const;

    VobFiles m_source;
    std::vector<Unit> m_units;
};
} // namespace Discs
