// The VOB files of a DVD, unit by unit. They are read here, for the library would decrypt them where it can.
#pragma once

#include "DvdTables.h"

#include <array>
#include <optional>

namespace Discs
{
// In a recording; a clock that steps by more counts anew.
inline constexpr Ticks LongestPause = 10 * TicksPerSecond;

// Between two units of an angle lie at most so many of the others.
inline constexpr int MostInterleaved = 200;

// A navigation pack and the packs that belong to it: a group of pictures or two, and what is stored between them.
struct DvdUnit
{
    uint32_t sector = 0, sectorCount = 0;
    Ticks begin = 0, end = 0; // of its pictures
    int vobId = 0, cellId = 0;
    bool isInterleaved = false;
    // Sectors from here to later units of its cell, the farthest first, and to the next; 0: there is none.
    std::array<uint32_t, 19> hops{};
    uint32_t next = 0;

    // Whether its pictures follow those of another with the same clock, which may be rounded.
    bool Continues(const DvdUnit& before) const
    {
        return vobId == before.vobId && std::abs(begin - before.end) <= TicksPerSecond / 5;
    }
    // Or after a pause, as where a recording lacks some.
    bool GoesOnFrom(const DvdUnit& before) const
    {
        const bool isNext = vobId == before.vobId && sector == before.sector + before.sectorCount;
        return Continues(before) || (isNext && begin > before.end && begin - before.end <= LongestPause);
    }
};

// The VOB files of a title set as one row of sectors. Any thread may read.
class VobFiles
{
public:
    // Adds a part of a file or drive behind what is there.
    void Append(const std::filesystem::path& path, uint64_t firstSector, uint64_t sectorCount);
    uint64_t GetSectorCount() const;
    bool ReadSectors(uint64_t sector, size_t count, uint8_t* data) const;

    // Nothing where no unit begins.
    std::optional<DvdUnit> FindUnit(uint32_t sector) const;
    DvdUnit GetUnit(uint32_t sector) const;
    // The unit behind it in its cell, past those of other angles.
    DvdUnit GetNextUnit(const DvdUnit& unit) const;
    // The last unit of a cell, from the given one on, that doesn't begin after a time. Reads only a few.
    DvdUnit SeekUnit(DvdUnit unit, Ticks time) const;
    // All its packs. Scrambled ones throw VIDEODISC_E_COPY_PROTECTED.
    void ReadUnit(const DvdUnit& unit, std::vector<uint8_t>& packs) const;

private:
    struct Part
    {
        std::filesystem::path path;
        uint64_t firstSector, sectorCount;
    };

    std::vector<Part> m_parts;
};
} // namespace Discs
