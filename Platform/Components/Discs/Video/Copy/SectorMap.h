// Where the sectors of a row of VOB files stand in its copy, which leaves some out and keeps their order.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <vector>

namespace Discs
{
class SectorMap
{
public:
    // In rising order.
    void Keep(uint32_t sector)
    {
        m_blocks.resize(sector / 64 + 1, {0, m_count});
        m_blocks.back().kept |= uint64_t{1} << sector % 64;
        ++m_count;
    }
    uint32_t GetCount() const { return m_count; }

    // For a sector where something begins, and for one where something ends.
    uint32_t First(int64_t sector) const
    {
        const auto place = static_cast<uint64_t>(std::max<int64_t>(sector, 0));
        if (place / 64 >= m_blocks.size())
            return m_count;
        const Block& block = m_blocks[place / 64];
        return block.before + std::popcount(block.kept & ((uint64_t{1} << place % 64) - 1));
    }
    uint32_t Last(int64_t sector) const { return std::max(First(sector + 1), 1u) - 1; }

private:
    struct Block // of 64 sectors
    {
        uint64_t kept;
        uint32_t before;
    };
    std::vector<Block> m_blocks;
    uint32_t m_count = 0;
};
} // namespace Discs
