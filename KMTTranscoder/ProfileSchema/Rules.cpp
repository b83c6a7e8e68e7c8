/*
 * Searches and combines rules, which are ordered lists of properties with the values they accept.
 * Adding keeps the list short by folding a rule into a similar one; collecting unites what is
 * allowed by those rules that fit the given conditions. Testing and collecting share one lookup by
 * name, and a property that a rule doesn't list counts as not accepted.
 */
#include "KMTTranscoder/ProfileSchema/Rules.h"

#include <algorithm>

namespace KMTProfile
{
namespace
{
// A condition on a property that the rule doesn't list rules it out. Without conditions, it is
// enough that the rule lists the name.
bool RuleApplies(const Rule& rule, std::wstring_view name, const PropertyValues& conditions)
{
    const auto isMet = [&rule](const auto& condition) { return RuleAccepts(rule, condition.first, condition.second); };
    return RuleRestrictionFor(rule, name) && std::ranges::all_of(conditions, isMet);
}
} // namespace

const ProfilePropertyRestriction* RuleRestrictionFor(const Rule& rule, std::wstring_view name)
{
    const auto entry = std::ranges::find(rule, name, &RuleEntry::name);
    return entry == rule.end() ? nullptr : &entry->restriction;
}

bool RuleAccepts(const Rule& rule, std::wstring_view name, const PropertyValue& value)
{
    const ProfilePropertyRestriction* restriction = RuleRestrictionFor(rule, name);
    return restriction && restriction->Accepts(value);
}

void AddRule(RuleList& rules, const Rule& rule)
{
    // One difference can be united without allowing anything new: A=1, B=1 and A=1, B=2 become A=1
    // with B=1 or 2. Two can't: uniting A=1, B=1 with A=2, B=2 would also allow A=1 with B=2.
    const auto canMerge = [&rule](const Rule& other) {
        if (!std::ranges::equal(rule, other, {}, &RuleEntry::name, &RuleEntry::name))
            return false;
        int differences = 0;
        // Equal names imply equal lengths, so the index fits both rules.
        for (size_t i = 0; i < rule.size(); ++i)
            differences += !rule[i].restriction.Equals(other[i].restriction);
        return differences <= 1;
    };
    const auto existing = std::ranges::find_if(rules, canMerge);
    if (existing == rules.end())
    {
        rules.push_back(rule);
        return;
    }
    for (size_t i = 0; i < rule.size(); ++i)
        (*existing)[i].restriction.Merge(rule[i].restriction);
}

std::optional<ProfilePropertyRestriction> CollectAllowedValues(const RuleList& rules, std::wstring_view name,
                                                               const PropertyValues& conditions)
{
    std::optional<ProfilePropertyRestriction> allowed;
    for (const Rule& rule : rules)
    {
        if (!RuleApplies(rule, name, conditions))
            continue;
        // Not null, since RuleApplies has just found this entry.
        const ProfilePropertyRestriction* restriction = RuleRestrictionFor(rule, name);
        if (allowed)
            allowed->Merge(*restriction);
        else
            allowed = *restriction;
    }
    return allowed;
}
} // namespace KMTProfile
