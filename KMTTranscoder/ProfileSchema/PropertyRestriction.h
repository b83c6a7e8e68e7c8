// The values of profile properties, and the description of the values that a property can have.
#pragma once

#include "Interfaces/KMTProfileValues.h"

#include <initializer_list>
#include <set>
#include <string>
#include <string_view>
#include <variant>

namespace KMTProfile
{
// Nothing, a whole number, a floating-point number or a text.
using PropertyValue = std::variant<std::monostate, int64_t, double, std::wstring>;

// "ValueType.Int64", "ValueType.Double", "ValueType.String", or empty for nothing.
const wchar_t* ValueTypeName(const PropertyValue& value);

// Values of different types are neither less, equal nor greater.
inline bool IsSameType(const PropertyValue& a, const PropertyValue& b)
{
    return a.index() == b.index();
}
struct ValueLess
{
    bool operator()(const PropertyValue& a, const PropertyValue& b) const { return IsSameType(a, b) && a < b; }
};

inline constexpr std::wstring_view RestrictionTypeList = KMTRestrictionType::List;
inline constexpr std::wstring_view RestrictionTypeRange = KMTRestrictionType::Range;
inline constexpr std::wstring_view RestrictionTypeInfinite = KMTRestrictionType::Infinite;

using PropertyValueSet = std::set<PropertyValue, ValueLess>;

struct ProfilePropertyRestriction
{
    PropertyValue defaultValue; // its type is the type of the property; needn't be one of the values
    PropertyValue minimum, maximum;
    PropertyValue step;      // for display only: values between the steps are accepted
    PropertyValueSet values; // of a list; an empty list accepts only nothing
    std::wstring_view kind;  // one of the three above; empty: accepts no value

    bool Accepts(const PropertyValue& value) const;
    // The same kind and the same values, whatever the defaults.
    bool Equals(const ProfilePropertyRestriction& other) const;
    // Takes in the values of the other one, when both are of one kind and type and neither is an empty list.
    void Merge(const ProfilePropertyRestriction& other);
};

// A list; the first value is the default.
ProfilePropertyRestriction MakeList(std::initializer_list<PropertyValue> values);

template <class Values> ProfilePropertyRestriction MakeListFromSet(PropertyValue defaultValue, const Values& values)
{
    ProfilePropertyRestriction list{.defaultValue = std::move(defaultValue), .kind = RestrictionTypeList};
    list.values.insert(std::begin(values), std::end(values));
    return list;
}
// The smallest value is the default.
template <class Values> ProfilePropertyRestriction MakeListFromSet(const Values& values)
{
    ProfilePropertyRestriction list = MakeListFromSet(PropertyValue(), values);
    if (!list.values.empty())
        list.defaultValue = *list.values.begin();
    return list;
}
// Each GUID as its text with braces and upper-case digits.
ProfilePropertyRestriction MakeListFromGuids(REFGUID defaultValue, const std::set<GUID>& values);
ProfilePropertyRestriction MakeEmptyList();

template <class Default> using NumberType = std::conditional_t<std::is_integral_v<Default>, int64_t, double>;
template <class Default>
ProfilePropertyRestriction MakeRange(Default defaultValue, NumberType<Default> minimum, NumberType<Default> maximum,
                                     NumberType<Default> step)
{
    return {.defaultValue = NumberType<Default>(defaultValue),
            .minimum = minimum,
            .maximum = maximum,
            .step = step,
            .kind = RestrictionTypeRange};
}
} // namespace KMTProfile
