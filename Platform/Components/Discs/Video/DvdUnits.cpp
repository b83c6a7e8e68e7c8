/*
 * Addresses the VOB files by one running sector number, and reads units from the navigation packs
 * found there. FindUnit parses and checks one such pack; GetUnit, GetNextUnit and SeekUnit rest on
 * it, and ReadUnit then fetches the whole stretch that a unit describes. All bytes come through
 * ReadSectors, which maps the running number to a part. The parts have no lock, so appending has
 * to be over before several threads read.
 */
#include "DvdUnits.h"

#include <KavoVideoDiscs.h>

#include <algorithm>
#include <fstream>

extern "C"
{
#include <libavutil/intreadwrite.h>
}

namespace Discs
{
namespace
{
constexpr uint32_t PackStart = 0x1BA, NavigationStart = 0x1BF;
// Where the two packets of a navigation pack begin. Their fields lie behind four bytes of start
// code, two of length and one that tells the packets apart, hence 7.
constexpr size_t PciPacket = 0x26, DsiPacket = 0x400, PacketHeader = 7;
// A unit of 1.2 seconds at the highest rate has 740.
constexpr uint32_t MostSectors = 8192;
// How far the forward addresses of a unit lead, in half seconds.
constexpr int Hops[] = {240, 120, 60, 20, 15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1};

// The two highest bits are flags, and all ones in the others mean that there is no such unit.
// 0x80000010 gives 16, 0xBFFFFFFF gives 0.
uint32_t ReadOffset(const uint8_t* address)
{
    constexpr uint32_t endOfCell = 0x3FFFFFFF;
    const uint32_t offset = AV_RB32(address) & endOfCell;
    return offset == endOfCell ? 0 : offset;
}

// The library's reader prints where a reserved byte isn't 0.
DvdUnit ReadNavigation(const uint8_t* pack)
{
    const uint8_t *const presentation = pack + PciPacket + PacketHeader, *const search =
                                                                             pack + DsiPacket + PacketHeader;
    // The pack stores the distance to the unit's last sector, hence the + 1: 499 means 500
    // sectors. 0xFFFFFFFF wraps to 0, which FindUnit refuses.
    DvdUnit unit{.sector = AV_RB32(search + 4),
                 .sectorCount = AV_RB32(search + 8) + 1,
                 .begin = AV_RB32(presentation + 12),
                 .end = AV_RB32(presentation + 16),
                 .vobId = AV_RB16(search + 24),
                 .cellId = search[27],
                 .isInterleaved = (search[32] & 0x40) != 0,
                 .next = ReadOffset(search + 314)};
    // 19 addresses of four bytes fill 238 to 313, right before that of the next unit. SeekUnit
    // needs them in the order of Hops.
    for (size_t i = 0; i < unit.hops.size(); ++i)
        unit.hops[i] = ReadOffset(search + 238 + 4 * i);
    return unit;
}

// Looks at the first packet behind the pack header, whose 14 bytes may be followed by up to 7 of
// stuffing. Only private stream 1, sound and pictures have the flags; 0x80 marks such a header,
// and 0x30 are the bits for scrambling. So 0xA0 is scrambled, 0x80 isn't.
bool IsScrambled(const uint8_t* pack)
{
    const uint8_t* const packet = pack + 14 + (pack[13] & 7);
    const uint8_t stream = packet[3];
    const bool hasFlags = stream == 0xBD || (stream >= 0xC0 && stream <= 0xEF);
    return hasFlags && (packet[6] & 0xC0) == 0x80 && packet[6] & 0x30;
}
} // namespace

void VobFiles::Append(const std::filesystem::path& path, uint64_t firstSector, uint64_t sectorCount)
{
    m_parts.push_back({path, firstSector, sectorCount});
}

uint64_t VobFiles::GetSectorCount() const
{
    uint64_t count = 0;
    for (const Part& part : m_parts)
        count += part.sectorCount;
    return count;
}

// No file stays open: a drive can give its disc back.
bool VobFiles::ReadSectors(uint64_t sector, size_t count, uint8_t* data) const
{
    // With parts of 100 and 50 sectors, 20 from sector 90 on are the last 10 of the first and the
    // first 10 of the second. Where the parts end too early, the result is false, though data may
    // be partly filled.
    for (const Part& part : m_parts)
    {
        if (count && sector < part.sectorCount)
        {
            const size_t here = std::min<uint64_t>(count, part.sectorCount - sector);
            std::ifstream file;
            // Without a buffer, whole sectors go straight to the caller's memory. It has to come
            // before opening, as it may have no effect afterwards.
            file.rdbuf()->pubsetbuf(nullptr, 0);
            file.open(part.path, std::ios::binary);
            file.seekg(static_cast<std::streamoff>((part.firstSector + sector) * SectorSize));
            if (!file.read(reinterpret_cast<char*>(data), static_cast<std::streamsize>(here * SectorSize)))
                return false;
            data += here * SectorSize;
            count -= here;
        }
        // Makes the number relative to the next part; behind a part that was read from, it becomes
        // 0.
        sector -= std::min(sector, part.sectorCount);
    }
    return count == 0;
}

std::optional<DvdUnit> VobFiles::FindUnit(uint32_t sector) const
{
    uint8_t pack[SectorSize];
    // The read stands first, for pack holds nothing before it succeeds.
    if (!ReadSectors(sector, 1, pack) || AV_RB32(pack) != PackStart || AV_RB32(pack + PciPacket) != NavigationStart ||
        AV_RB32(pack + DsiPacket) != NavigationStart)
        return {};
    const DvdUnit unit = ReadNavigation(pack);
    // Behind a file that is cut, units aren't where they say they are.
    if (unit.sector != sector || !unit.sectorCount || unit.sectorCount > MostSectors || unit.end < unit.begin)
        return {};
    return unit;
}

// For sectors where a unit must begin, so that its absence counts as damage.
DvdUnit VobFiles::GetUnit(uint32_t sector) const
{
    const std::optional<DvdUnit> unit = FindUnit(sector);
    if (!unit)
        ThrowDamaged();
    return *unit;
}

// A unit directly behind may start a new clock or VOB; one that is reached by a jump has to
// continue this one.
DvdUnit VobFiles::GetNextUnit(const DvdUnit& unit) const
{
    const uint32_t next = unit.sector + (unit.next ? unit.next : unit.sectorCount);
    if (next < unit.sector + unit.sectorCount)
        ThrowDamaged();
    const DvdUnit found = GetUnit(next);
    // Units that were left out would lose pictures unnoticed.
    if (next != unit.sector + unit.sectorCount && !found.Continues(unit))
        ThrowDamaged();
    return found;
}

// Takes the longest hop as often as it fits, then shorter ones: 300 seconds ahead are two hops of
// 120 and one of 60. A hop that is missing or leads to no fitting unit only costs a shorter try.
// As each accepted unit begins later than the one before, the loop ends.
DvdUnit VobFiles::SeekUnit(DvdUnit unit, Ticks time) const
{
    for (size_t hop = 0; hop < std::size(Hops);)
    {
        const uint32_t offset = unit.hops[hop];
        const bool isWorthTrying = offset && unit.begin + Hops[hop] * TicksPerSecond / 2 <= time;
        const std::optional<DvdUnit> found = isWorthTrying ? FindUnit(unit.sector + offset) : std::nullopt;
        if (found && found->vobId == unit.vobId && found->cellId == unit.cellId && found->begin > unit.begin &&
            found->begin <= time)
            unit = *found;
        else
            ++hop;
    }
    return unit;
}

void VobFiles::ReadUnit(const DvdUnit& unit, std::vector<uint8_t>& packs) const
{
    // At most 16 MiB for a unit from FindUnit, which allows 8192 sectors.
    packs.resize(unit.sectorCount * SectorSize);
    if (!ReadSectors(unit.sector, unit.sectorCount, packs.data()))
        ThrowDamaged();
    for (size_t at = 0; at < packs.size(); at += SectorSize)
    {
        if (AV_RB32(&packs[at]) != PackStart)
            ThrowDamaged();
        if (IsScrambled(&packs[at]))
            AtlThrow(VIDEODISC_E_COPY_PROTECTED);
    }
}
} // namespace Discs
