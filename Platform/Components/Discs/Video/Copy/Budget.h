// Shares out the sectors that the pictures of a copy may take, and learns on the way how coarse they must be for that.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace Discs
{
class Budget
{
public:
    // What a unit was given.
    struct Grant
    {
        double source = 0, expected = 0;  // sectors
        std::optional<double> coarseness; // none: it may stay as it is
    };

    // The source's sectors are counted apart: the others, and those that keep a larger share.
    Budget(double sectors, std::array<int64_t, 2> source) : m_left(sectors), m_source(source) {}

    Grant Take(uint32_t sourceSectors, bool isFavoured);
    void Settle(const Grant& grant, uint32_t usedSectors, bool isEncoded);

private:
    double GetShare(bool isFavoured) const;

    double m_left;
    std::array<int64_t, 2> m_source; // what is still to come
    // The logarithm of the share that the source's own quantisers would give, and on how many sectors that rests.
    double m_level = 0, m_weight = 0;
};
} // namespace Discs
