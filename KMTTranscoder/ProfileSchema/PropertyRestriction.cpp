/*
 * Tests property values against a description of what is allowed, compares and merges such
 * descriptions, and builds the list kind. Values are compared only within one type, and the kind
 * decides which fields count.
 */
#include "KMTTranscoder/ProfileSchema/PropertyRestriction.h"

#include <objbase.h>

#include <algorithm>

namespace KMTProfile
{
const wchar_t* ValueTypeName(const PropertyValue& value)
{
    // The order must follow the types in PropertyValue; the assertion below checks only the count.
    static constexpr const wchar_t* names[] = {L"", KMTValueType::Int64, KMTValueType::Double, KMTValueType::String};
    static_assert(std::size(names) == std::variant_size_v<PropertyValue>);
    return names[value.index()];
}

bool ProfilePropertyRestriction::Accepts(const PropertyValue& value) const
{
    if (kind == RestrictionTypeList)
        return values.empty() ? std::holds_alternative<std::monostate>(value)
                              : std::ranges::find(values, value) != values.end();
    // Variants of different types compare by their index, so without the type checks the whole
    // number 100 would pass as less than 5.0.
    if (kind == RestrictionTypeRange)
        return IsSameType(minimum, value) && minimum <= value && IsSameType(maximum, value) && value <= maximum;
    return kind == RestrictionTypeInfinite;
}

bool ProfilePropertyRestriction::Equals(const ProfilePropertyRestriction& other) const
{
    if (kind != other.kind)
        return false;
    if (kind == RestrictionTypeList)
        return values == other.values;
    if (kind == RestrictionTypeRange)
        return minimum == other.minimum && maximum == other.maximum && step == other.step;
    return kind == RestrictionTypeInfinite;
}

void ProfilePropertyRestriction::Merge(const ProfilePropertyRestriction& other)
{
    if (kind != other.kind || !IsSameType(defaultValue, other.defaultValue))
        return;
    // Adding to an empty list would turn one that accepts only nothing into one that accepts
    // values.
    if (kind == RestrictionTypeList && !values.empty())
        values.insert(other.values.begin(), other.values.end());
    if (kind == RestrictionTypeRange)
    {
        // The result spans both ranges and the gap between them: 1 to 5 and 10 to 20 become 1 to
        // 20.
        minimum = std::min(minimum, other.minimum, ValueLess());
        maximum = std::max(maximum, other.maximum, ValueLess());
        step = std::min(step, other.step, ValueLess());
    }
}

ProfilePropertyRestriction MakeList(std::initializer_list<PropertyValue> values)
{
    // Needs at least one value, since the first is read unchecked.
    return MakeListFromSet(*values.begin(), values);
}

ProfilePropertyRestriction MakeListFromGuids(REFGUID defaultValue, const std::set<GUID>& values)
{
    std::set<std::wstring> texts;
    for (REFGUID value : values)
        texts.insert(GuidToText(value));
    return MakeListFromSet(GuidToText(defaultValue), texts);
}

ProfilePropertyRestriction MakeEmptyList()
{
    return {.kind = RestrictionTypeList};
}
} // namespace KMTProfile
