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
constexpr size_t PciPacket = 0x26, DsiPacket = 0x400, PacketHeader = 7;
constexpr uint32_t OffsetBits = 0x3FFFFFFF;
// A unit of 1.2 seconds at the highest rate has 740.
constexpr uint32_t MostSectors = 8192;
// How far the forward addresses of a unit lead, in half seconds.
constexpr int Hops[] = {240, 120, 60, 20, 15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1};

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

// No file stays open: a drive can give its disc back.
bool VobFiles::ReadSectors(uint64_t sector, size_t count, uint8_t* data) const
{
    for (const Part& part : m_parts)
    {
        if (count && sector < part.sectorCount)
        {
            const size_t here = std::min<uint64_t>(count, part.sectorCount - sector);
            std::ifstream file;
            file.rdbuf()->pubsetbuf(nullptr, 0);
            file.open(part.path, std::ios::binary);
            file.seekg(static_cast<std::streamoff>((part.firstSector + sector) * SectorSize));
            if (!file.read(reinterpret_cast<char*>(data), static_cast<std::streamsize>(here * SectorSize)))
                return false;
            data += here * SectorSize;
            count -= here;
        }
        sector -= std::min(sector, part.sectorCount);
    }
    return count == 0;
}

std::optional<DvdUnit> VobFiles::FindUnit(uint32_t sector) const
{
    uint8_t pack[SectorSize];
    if (!ReadSectors(sector, 1, pack) || AV_RB32(pack) != PackStart || AV_RB32(pack + PciPacket) != NavigationStart ||
        AV_RB32(pack + DsiPacket) != NavigationStart)
        return {};
    DvdUnit unit;
    pci_t presentation{};
    navRead_PCI(&presentation, pack + PciPacket + PacketHeader);
    navRead_DSI(&unit.search, pack + DsiPacket + PacketHeader);
    unit.sector = sector;
    unit.sectorCount = unit.search.dsi_gi.vobu_ea + 1;
    unit.begin = presentation.pci_gi.vobu_s_ptm;
    unit.end = presentation.pci_gi.vobu_e_ptm;
    // Behind a file that is cut, units aren't where they say they are.
    if (unit.search.dsi_gi.nv_pck_lbn != sector || unit.search.dsi_gi.vobu_ea >= MostSectors || unit.end < unit.begin)
        return {};
    return unit;
}

DvdUnit VobFiles::GetUnit(uint32_t sector) const
{
    const std::optional<DvdUnit> unit = FindUnit(sector);
    if (!unit)
        ThrowDamaged();
    return *unit;
}

DvdUnit VobFiles::GetNextUnit(const DvdUnit& unit) const
{
    const uint32_t told = unit.search.vobu_sri.next_vobu & OffsetBits;
    const uint32_t next = unit.sector + (told == SRI_END_OF_CELL ? unit.sectorCount : told);
    if (next < unit.sector + unit.sectorCount)
        ThrowDamaged();
    const DvdUnit found = GetUnit(next);
    // Units that were left out, or a clock that jumps, would lose pictures unnoticed.
    if (std::abs(found.begin - unit.end) > TicksPerSecond / 5)
        ThrowDamaged();
    return found;
}

DvdUnit VobFiles::SeekUnit(DvdUnit unit, Ticks time) const
{
    for (size_t hop = 0; hop < std::size(Hops);)
    {
        const uint32_t offset = unit.search.vobu_sri.fwda[hop] & OffsetBits;
        const bool isWorthTrying = offset != SRI_END_OF_CELL && unit.begin + Hops[hop] * TicksPerSecond / 2 <= time;
        const std::optional<DvdUnit> found = isWorthTrying ? FindUnit(unit.sector + offset) : std::nullopt;
        if (found && found->GetVobId() == unit.GetVobId() &&
            found->search.dsi_gi.vobu_c_idn == unit.search.dsi_gi.vobu_c_idn && found->begin > unit.begin &&
            found->begin <= time)
            unit = *found;
        else
            ++hop;
    }
    return unit;
}

void VobFiles::ReadUnit(const DvdUnit& unit, std::vector<uint8_t>& packs) const
{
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
