#include "Navigation.h"

#include <algorithm>

namespace Discs
{
namespace
{
constexpr size_t Pci = 0x2D, PciSector = Pci, Prohibitions = Pci + 8, OtherAngles = Pci + 60, Buttons = Pci + 96;
constexpr size_t Dsi = 0x407, DsiSector = Dsi + 4, UnitEnd = Dsi + 8, ReferenceEnds = Dsi + 12, BlockEnd = Dsi + 34,
                 NextBlock = Dsi + 38, AngleBlocks = Dsi + 180, Search = Dsi + 234, Sounds = Dsi + 402,
                 Subtitles = Dsi + 418;
constexpr size_t ButtonBytes = 694, Angles = 9, SearchesEachWay = 21;

// Addresses count from the pack. Two flags stand above them, and all bits set means that there is none.
class Addresses
{
public:
    Addresses(std::span<uint8_t> pack, const SectorMap& map) : m_pack(pack), m_map(map), m_old(Get(pack, DsiSector)) {}

    uint32_t GetSector() const { return m_map.First(m_old); }
    void MoveEnd(size_t at) const
    {
        if (const uint32_t offset = Get(m_pack, at))
            Put(m_pack, at, m_map.Last(m_old + offset) - GetSector());
    }
    // Returns the source's sector that it led to.
    std::optional<int64_t> Move(size_t at, bool leadsBack, size_t size = 4) const
    {
        const uint32_t mask = size == 4 ? 0x3FFFFFFF : 0x3FFF, value = Get(m_pack, at, size), offset = value & mask;
        if (offset == 0 || offset == mask)
            return {};
        const int64_t target = leadsBack ? m_old - offset : m_old + offset;
        const uint32_t moved = m_map.First(target);
        Put(m_pack, at, (value & ~mask) | (leadsBack ? GetSector() - moved : moved - GetSector()), size);
        return target;
    }
    // The upper flag tells the direction.
    std::optional<int64_t> MoveSigned(size_t at, size_t size = 4) const { return Move(at, m_pack[at] & 0x80, size); }
    // Of interleaved units, with their length behind it.
    void MoveBlock(size_t at) const
    {
        const std::optional<int64_t> first = MoveSigned(at);
        if (const uint32_t length = Get(m_pack, at + 4, 2); first && length != 0xFFFF)
            Put(m_pack, at + 4, m_map.First(*first + length) - m_map.First(*first), 2);
    }

private:
    const std::span<uint8_t> m_pack;
    const SectorMap& m_map;
    const int64_t m_old;
};
} // namespace

void PatchNavigation(std::span<uint8_t> pack, const SectorMap& map, const CopySettings& settings)
{
    const Addresses addresses(pack, map);
    for (const size_t at : {PciSector, DsiSector})
        Put(pack, at, addresses.GetSector());
    for (const size_t at : {UnitEnd, ReferenceEnds, ReferenceEnds + 4, ReferenceEnds + 8, BlockEnd})
        addresses.MoveEnd(at);
    addresses.MoveBlock(NextBlock);
    for (size_t i = 0; i < Angles; ++i)
    {
        addresses.MoveSigned(OtherAngles + 4 * i);
        addresses.MoveBlock(AngleBlocks + 6 * i);
    }
    for (size_t i = 0; i < 2 * SearchesEachWay; ++i)
        addresses.Move(Search + 4 * i, i >= SearchesEachWay);
    for (size_t i = 0; i < 8; ++i)
        addresses.MoveSigned(Sounds + 2 * i, 2);
    for (size_t i = 0; i < 32; ++i)
        addresses.MoveSigned(Subtitles + 4 * i);

    if (!settings.keepsProhibitions)
        Put(pack, Prohibitions, 0);
    if (!settings.keepsMenus)
        std::ranges::fill(pack.subspan(Buttons, ButtonBytes), 0);
}

void SetReferenceEnd(std::span<uint8_t> pack, size_t index, uint32_t end)
{
    Put(pack, ReferenceEnds + 4 * index, end);
}
} // namespace Discs
