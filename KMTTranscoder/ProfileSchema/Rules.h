// Rules say which values of profile properties go together.
//
// Read from left to right, a rule tells which values a property can have while the properties before it have values
// that the rule accepts. What several rules allow is united. All rules with a property list the same properties before
// it, and a rule lists a property once.
#pragma once

#include "KMTTranscoder/ProfileSchema/PropertyRestriction.h"

#include <map>
#include <optional>
#include <vector>

namespace KMTProfile
{
struct RuleEntry
{
    std::wstring_view name; // of a property, one of the constants
    ProfilePropertyRestriction restriction;
};
using Rule = std::vector<RuleEntry>;
using RuleList = std::vector<Rule>;

// The restriction of a property in a rule; null when the rule doesn't list it.
const ProfilePropertyRestriction* RuleRestrictionFor(const Rule& rule, std::wstring_view name);
bool RuleAccepts(const Rule& rule, std::wstring_view name, const PropertyValue& value);

// Adds a rule, or unites it with the first one that lists the same properties and differs in one restriction at most.
void AddRule(RuleList& rules, const Rule& rule);

using PropertyValues = std::map<std::wstring_view, PropertyValue>;
// What the rules allow for a property while others have these values; nothing when no rule fits them.
std::optional<ProfilePropertyRestriction> CollectAllowedValues(const RuleList& rules, std::wstring_view name,
                                                               const PropertyValues& conditions);
} // namespace KMTProfile
