/*
 * Checks a property value against what the property allows and, if asked, replaces it with one
 * that fits; it also moves values in and out of VARIANTs. ConvertPropertyValue picks the check by
 * the kind of restriction. Without adjust a value that doesn't fit is refused and left as it was;
 * with adjust it is overwritten in place. The alternative held by the Value decides how it is
 * compared and replaced, so it must already have the property's type, which ValueFromVariant sees
 * to.
 */
#include "KMTTranscoder/ProfileHelpers/Restriction.h"

#include "Runtime/KMRuntimeLogger.h"

#include <algorithm>
#include <cmath>

namespace ProfileHelpers
{
namespace
{
constexpr double RangeTolerance = 1e-5;
// Wide enough for rounded frame rates: 29.97 matches an entry of 30000/1001, about 29.97003.
constexpr double ListTolerance = 0.001;

// ------------------------------------------------------------------------------------------------------------ ranges
HRESULT FitToRange(const Restriction& range, LONG& value, bool adjust)
{
    // 0 passes whatever the limits are, so adjusting never turns it into the minimum.
    if (value == 0)
        return S_OK;
    const auto minimum = static_cast<LONG>(range.minimum), maximum = static_cast<LONG>(range.maximum);
    // A step of 0 means no grid. Any other step must be at least 1 here, since its fraction is cut
    // off before the division.
    const auto remainder = static_cast<LONG>(range.step ? value % static_cast<LONGLONG>(range.step) : 0);
    if (!adjust)
        return remainder || value < minimum || value > maximum ? E_INVALIDARG : S_OK;
    // Rounds towards zero first and applies the limits afterwards: with a step of 1000, 3200999
    // becomes 3200000.
    value -= remainder;
    value = value < minimum ? minimum : std::min(value, maximum);
    return S_OK;
}

// The comparisons are false for NaN.
HRESULT FitToRange(const Restriction& range, double& value, bool adjust)
{
    // The step isn't applied to a double, only the limits are.
    if (!adjust)
        return value > range.minimum - RangeTolerance && value < range.maximum + RangeTolerance ? S_OK : E_INVALIDARG;
    // Written so that NaN fails the first comparison and becomes the minimum.
    value = value >= range.minimum ? std::min(value, range.maximum) : range.minimum;
    return S_OK;
}

// ------------------------------------------------------------------------------------------------------------- lists
bool IsListed(const Restriction& list, const Value& value)
{
    if (const double* number = std::get_if<double>(&value))
        return (list.rule == ListRule::ZeroPasses && *number == 0) ||
               std::ranges::any_of(list.values, [number](const Value& entry) {
                   return std::abs(std::get<double>(entry) - *number) < ListTolerance;
               });
    return std::ranges::find(list.values, value) != list.values.end();
}

// The first of equally near ones.
const Value& FindNearest(const Restriction& list, LONG number)
{
    // The subtraction is done in 64 bits, so distant LONGs can't overflow. Of 16 and 24, 20 takes
    // 16.
    return *std::ranges::min_element(list.values, {}, [&](const Value& entry) -> LONGLONG {
        const LONGLONG candidate = std::get<LONG>(entry);
        return list.rule == ListRule::ZeroIsNoSize && candidate == 0 ? INT64_MAX : std::abs(candidate - number);
    });
}

// The last one when none is greater.
const Value& FindGreater(const Restriction& list, double number)
{
    // The search leaves out the last entry and so ends on it at the latest; the list must not be
    // empty. This is the next higher value only if the list ascends.
    return *std::find_if(list.values.begin(), list.values.end() - 1,
                         [number](const Value& entry) { return std::get<double>(entry) > number; });
}

HRESULT FitToList(const Restriction& list, Value& value, bool adjust)
{
    // The substitute list has a value and the plain rule, so this calls itself just once.
    if (list.values.empty() && list.rule == ListRule::EmptyTextIfEmpty)
        return FitToList(OneOf({L""}), value, adjust);
    if (IsListed(list, value))
        return S_OK;
    if (!adjust)
        return E_INVALIDARG;
    // With nothing to choose from, a double is kept as it is, while other types report the list's
    // own error.
    if (list.values.empty())
        return std::holds_alternative<double>(value) ? S_OK : list.outsideError;
    if (const LONG* whole = std::get_if<LONG>(&value))
        value = FindNearest(list, *whole);
    else if (const double* number = std::get_if<double>(&value))
        value = FindGreater(list, *number);
    else
        value = list.values.front();
    return S_OK;
}

HRESULT FitToMode(HelperBoolMode mode, bool& value, bool adjust)
{
    // Any keeps the value; the other two modes dictate it.
    const bool allowed = mode == HelperBoolMode_TrueOnly || (mode != HelperBoolMode_FalseOnly && value);
    if (!adjust && value != allowed)
        return E_INVALIDARG;
    value = allowed;
    return S_OK;
}
} // namespace

// A range needs a LONG or a double and a boolean mode a bool; std::get throws for another
// alternative. Kinds without a case accept everything.
HRESULT ConvertPropertyValue(HelperRestrictionKind kind, const Restriction& restriction, Value& value, bool adjust)
{
    switch (kind)
    {
    case HelperRestrictionKind_Range:
        return std::holds_alternative<LONG>(value) ? FitToRange(restriction, std::get<LONG>(value), adjust)
                                                   : FitToRange(restriction, std::get<double>(value), adjust);
    case HelperRestrictionKind_List:
        return FitToList(restriction, value, adjust);
    case HelperRestrictionKind_Boolean:
        return FitToMode(restriction.mode, std::get<bool>(value), adjust);
    default:
        return S_OK;
    }
}

// ---------------------------------------------------------------------------------------------------------- VARIANTs
HRESULT ValueFromVariant(const VARIANT& variant, HelperValueType type, Value& value)
{
    CComVariant changed;
    switch (type)
    {
    case HelperValueType_String:
        KM_TRY(changed.ChangeType(VT_BSTR, &variant));
        value = CComBSTR(changed.bstrVal);
        return S_OK;
    case HelperValueType_Long:
        KM_TRY(changed.ChangeType(VT_I4, &variant));
        value = changed.lVal;
        return S_OK;
    case HelperValueType_Boolean:
        KM_TRY(changed.ChangeType(VT_BOOL, &variant));
        value = changed.boolVal != VARIANT_FALSE;
        return S_OK;
    case HelperValueType_Double:
        KM_TRY(changed.ChangeType(VT_R8, &variant));
        value = changed.dblVal;
        return S_OK;
    case HelperValueType_Guid:
        // The GUID is put in place before the text is parsed, so value has changed even if parsing
        // fails.
        return variant.vt == VT_BSTR ? CLSIDFromString(variant.bstrVal, &value.emplace<GUID>()) : DISP_E_TYPEMISMATCH;
    }
    return E_UNEXPECTED;
}

CComVariant VariantFromValue(const Value& value)
{
    return std::visit(
        []<class T>(const T& held) {
            // A GUID leaves as text, the form in which ValueFromVariant takes it back.
            if constexpr (std::is_same_v<T, GUID>)
                return CComVariant(GuidToText(held).c_str());
            else
                return CComVariant(held);
        },
        value);
}
} // namespace ProfileHelpers
