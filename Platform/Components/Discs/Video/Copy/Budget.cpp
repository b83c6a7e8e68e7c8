#include "Budget.h"

#include <algorithm>
#include <cmath>

namespace Discs
{
namespace
{
constexpr double Favour = 1.3;
// Sizes fall with about this power of the quantisers.
constexpr double Slope = 1.1;
constexpr double Finest = 0.25, Coarsest = 64;
// How much of what was learnt still counts after a unit.
constexpr double Memory = 0.8;
} // namespace

double Budget::GetShare(bool isFavoured) const
{
    const double others = m_source[0], favoured = m_source[1];
    const double share = m_left / (others + Favour * favoured);
    if (isFavoured)
        return Favour * share;
    return Favour * share > 1 ? (m_left - favoured) / others : share; // the favoured take no more than they have
}

Budget::Grant Budget::Take(uint32_t sourceSectors, bool isFavoured)
{
    const double share = std::clamp(GetShare(isFavoured), 1e-6, 1.0);
    Grant grant{static_cast<double>(sourceSectors), share * sourceSectors, {}};
    if (share < 1)
        grant.coarseness = std::clamp(std::exp((m_level - std::log(share)) / Slope), Finest, Coarsest);
    m_left -= grant.expected;
    m_source[isFavoured] -= sourceSectors;
    return grant;
}

void Budget::Settle(const Grant& grant, uint32_t usedSectors, bool isEncoded)
{
    m_left += grant.expected - usedSectors;
    if (!isEncoded)
        return;
    const double level = std::log(usedSectors / grant.source) + Slope * std::log(*grant.coarseness);
    m_weight = Memory * m_weight + grant.source;
    m_level += (level - m_level) * grant.source / m_weight;
}
} // namespace Discs
