// The values of the helpers' properties, what a property allows, and how a value is brought into that.
#pragma once

#include "KMTTranscoder/ProfileSchema/PictureLimits.h"

#include <KMTProfileHelpers.h>
#include <atlbase.h>

#include <functional>
#include <optional>
#include <variant>
#include <vector>

namespace ProfileHelpers
{
// In the order of HelperValueType.
using Value = std::variant<CComBSTR, LONG, bool, double, GUID>;

// A VARIANT of another type is converted, except to a GUID, which must be a text.
HRESULT ValueFromVariant(const VARIANT& variant, HelperValueType type, Value& value);
CComVariant VariantFromValue(const Value& value);

// What a list allows besides its values.
enum class ListRule
{
    Plain,
    ZeroPasses,       // a frame rate: 0 is the source's
    ZeroIsNoSize,     // a listed 0 leaves the size open, so it is near to nothing
    EmptyTextIfEmpty, // without values there is nothing to choose
};

// What a property allows at one moment; its HelperRestrictionKind tells which members count.
struct Restriction
{
    double minimum = 0, maximum = 0, step = 0;
    bool needsStep = false; // who asks for the range must take the step

    std::vector<Value> values;
    ListRule rule = ListRule::Plain;
    // What an index outside the list gives; without a value the error.
    std::function<std::optional<Value>(LONG index)> outside;
    HRESULT outsideError = E_INVALIDARG;

    HelperBoolMode mode = HelperBoolMode_Any;
};

inline Restriction Between(const LongRange& range)
{
    return {.minimum = double(range.minimum), .maximum = double(range.maximum), .step = double(range.step)};
}
template <class Values> Restriction OneOf(const Values& values, ListRule rule = ListRule::Plain)
{
    return {.values = std::vector<Value>(std::begin(values), std::end(values)), .rule = rule};
}
inline Restriction OneOf(std::initializer_list<Value> values, ListRule rule = ListRule::Plain)
{
    return {.values = values, .rule = rule};
}
inline Restriction WithMode(HelperBoolMode mode)
{
    return {.mode = mode};
}
// The list, answering every index outside it with this value.
inline Restriction Otherwise(Restriction list, Value value)
{
    list.outside = [value](LONG) { return value; };
    return list;
}

// E_INVALIDARG for a value that isn't allowed; with adjust it is replaced, if there is one to take its place.
HRESULT ConvertPropertyValue(HelperRestrictionKind kind, const Restriction& restriction, Value& value, bool adjust);
} // namespace ProfileHelpers
