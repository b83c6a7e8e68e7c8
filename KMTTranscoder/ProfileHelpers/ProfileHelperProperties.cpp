// What a helper answers from its table: the properties, what they allow, and their values.
#include "KMTTranscoder/ProfileHelpers/ProfileHelperTemplate.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <algorithm>

namespace ProfileHelpers
{
using Helper = CKMTranscoderProfileHelperTemplate;

namespace
{
bool IsIndexOf(LONG index, const auto& list)
{
    // The signed size lets a LONG be compared without a conversion that would turn -1 into a huge
    // index. For an empty list no index passes.
    return index >= 0 && index < std::ssize(list);
}

// A free value lists what it is now.
bool HasList(const PropertyInfo* pProperty)
{
    // Taking null here lets callers check the lookup and the kind in one test.
    return pProperty && (pProperty->allowed.kind == HelperRestrictionKind_List ||
                         pProperty->allowed.kind == HelperRestrictionKind_FreeValue);
}

HRESULT Replace(VARIANT* pVariant, const Value& value, VARTYPE booleanType)
{
    // The new variant is complete before the caller's old content is cleared.
    CComVariant variant = VariantFromValue(value);
    // Only the tag changes. VARIANT_BOOL is a 16-bit integer in the same place as the VT_I2
    // member, so true reads as -1 there.
    if (variant.vt == VT_BOOL)
        variant.vt = booleanType;
    KM_TRY(VariantClear(pVariant));
    return variant.Detach(pVariant);
}
} // namespace

// -------------------------------------------------------------------------------------------------------- properties
const PropertyInfo* Helper::FindProperty(const wchar_t* name) const
{
    // A null name is looked up as an empty one. The comparison is exact, with upper and lower case
    // distinct. The pointer returned points into m_properties and holds only as long as that table
    // is left unchanged.
    const auto found = std::ranges::find(m_properties, std::wstring_view(name ? name : L""), &PropertyInfo::name);
    return found == m_properties.end() ? nullptr : &*found;
}

HRESULT Helper::GetPropertyCount(LONG* pCount)
{
    KM_OUT(pCount);
    *pCount = static_cast<LONG>(m_properties.size());
    return S_OK;
}

HRESULT Helper::GetPropertyName(LONG index, BSTR* pName)
{
    KM_OUT(pName);
    return IsIndexOf(index, m_properties) ? CopyText(m_properties[index].name, pName) : E_INVALIDARG;
}

HRESULT Helper::GetPropertyInfo(BSTR name, HelperValueType* pType, HelperRestrictionKind* pKind)
{
    KM_OUT(pType);
    KM_OUT(pKind);
    // An unknown name is E_UNEXPECTED here and in GetPropertyUnit, but E_INVALIDARG in the other
    // methods that look one up.
    const PropertyInfo* const pProperty = FindProperty(name);
    if (!pProperty)
        return E_UNEXPECTED;
    *pType = pProperty->field.type;
    *pKind = pProperty->allowed.kind;
    return S_OK;
}

HRESULT Helper::GetPropertyUnit(BSTR name, BSTR* pUnit)
{
    KM_OUT(pUnit);
    const PropertyInfo* const pProperty = FindProperty(name);
    if (!pProperty)
        return E_UNEXPECTED;
    // Having no unit is no error: the call succeeds without a text.
    return pProperty->unit ? CopyText(pProperty->unit, pUnit) : S_OK;
}

HRESULT Helper::GetDependencyCount(BSTR name, LONG* pCount)
{
    KM_OUT(pCount);
    const PropertyInfo* const pProperty = FindProperty(name);
    if (!pProperty)
        return E_INVALIDARG;
    *pCount = static_cast<LONG>(pProperty->dependencies.size());
    return S_OK;
}

HRESULT Helper::GetDependencyName(BSTR name, LONG index, BSTR* pDependency)
{
    KM_OUT(pDependency);
    const PropertyInfo* const pProperty = FindProperty(name);
    if (!pProperty || !IsIndexOf(index, pProperty->dependencies))
        return E_INVALIDARG;
    return CopyText(pProperty->dependencies[index], pDependency);
}

// ------------------------------------------------------------------------------------------------------ restrictions
HRESULT Helper::GetRestriction(const PropertyInfo& property, Restriction& restriction)
{
    // A fixed restriction needs neither profile nor owner, so it can be asked for even when the
    // helper has none.
    if (const auto* const pFixed = std::get_if<Restriction>(&property.allowed.restriction))
    {
        restriction = *pFixed;
        return S_OK;
    }
    // The shared pointer keeps the holder of the profile alive while the restriction is computed.
    // An extension helper whose class holds no profile borrows its parent's; once the parent is
    // gone, lock gives null and the answer is E_POINTER.
    const std::shared_ptr<ProfilePtr> profile = m_pClass->holdsProfile ? m_profile : m_parentProfile.lock();
    if (!profile || !m_pOwner)
        return E_POINTER;
    // The restriction is filled in before the result is returned, so callers can use it together
    // with a failure code.
    Settings settings = {m_pOwner, *profile, m_extra};
    restriction = std::get<Allowed::Compute>(property.allowed.restriction)(settings);
    return settings.result;
}

template <class T> HRESULT Helper::GetRange(BSTR name, HelperValueType type, T* pMinimum, T* pMaximum, T* pStep)
try
{
    // Outputs that were given are cleared before the checks, so a call refused by a check leaves
    // zeros and no stale numbers.
    for (T* const pOut : {pMinimum, pMaximum, pStep})
    {
        if (pOut)
            *pOut = 0;
    }
    if (!pMinimum || !pMaximum || (!pStep && m_pClass->needsStep))
        return E_POINTER;
    const PropertyInfo* const pProperty = FindProperty(name);
    // The type must match exactly: GetLongRange on a double property is refused, not converted.
    if (!pProperty || pProperty->allowed.kind != HelperRestrictionKind_Range || pProperty->field.type != type)
        return E_INVALIDARG;
    Restriction range;
    // The code is kept for the end, because the range is handed out even when some setting could
    // not be read.
    const HRESULT hr = GetRestriction(*pProperty, range);
    // A computed range may itself demand the step, which is known only now; this test goes before
    // the failure kept in hr.
    if (!pStep && range.needsStep)
        return E_POINTER;
    *pMinimum = static_cast<T>(range.minimum);
    *pMaximum = static_cast<T>(range.maximum);
    if (pStep)
        *pStep = static_cast<T>(range.step);
    return hr;
}
KM_END_METHOD

HRESULT Helper::GetLongRange(BSTR name, LONG* pMinimum, LONG* pMaximum, LONG* pStep)
{
    return GetRange(name, HelperValueType_Long, pMinimum, pMaximum, pStep);
}

HRESULT Helper::GetDoubleRange(BSTR name, double* pMinimum, double* pMaximum, double* pStep)
{
    return GetRange(name, HelperValueType_Double, pMinimum, pMaximum, pStep);
}

HRESULT Helper::GetValueCount(BSTR name, LONG* pCount)
try
{
    KM_OUT(pCount);
    const PropertyInfo* const pProperty = FindProperty(name);
    if (!HasList(pProperty))
        return E_INVALIDARG;
    Restriction list;
    // The count is written even when this failed, and then counts what the readable settings
    // allow.
    const HRESULT hr = GetRestriction(*pProperty, list);
    *pCount = static_cast<LONG>(list.values.size());
    return hr;
}
KM_END_METHOD

template <class T> HRESULT Helper::GetListValue(BSTR name, HelperValueType type, LONG index, T* pValue)
try
{
    KM_OUT(pValue);
    const PropertyInfo* const pProperty = FindProperty(name);
    if (!HasList(pProperty) || pProperty->field.type != type)
        return E_INVALIDARG;
    Restriction list;
    const HRESULT hr = GetRestriction(*pProperty, list);
    // An index in the list is answered from it, and the rest go to the outside function if there
    // is one. Negative indexes reach that function too, so it must check its own bounds.
    std::optional<Value> value;
    if (IsIndexOf(index, list.values))
        value = list.values[index];
    else if (list.outside)
        value = list.outside(index);
    // A failed read explains the missing value better than the list's own error, so it goes first.
    if (!value)
        return FAILED(hr) ? hr : list.outsideError;
    // Numbers and GUIDs are handed out even with a failure code. A string passes into the caller's
    // ownership through Detach, and only when the call succeeds.
    if constexpr (!std::is_same_v<T, BSTR>)
        *pValue = std::get<T>(*value);
    else if (SUCCEEDED(hr)) // nobody frees the text of a failed call
        *pValue = std::get<CComBSTR>(*value).Detach();
    return hr;
}
KM_END_METHOD

HRESULT Helper::GetStringValue(BSTR name, LONG index, BSTR* pValue)
{
    return GetListValue(name, HelperValueType_String, index, pValue);
}

HRESULT Helper::GetLongValue(BSTR name, LONG index, LONG* pValue)
{
    return GetListValue(name, HelperValueType_Long, index, pValue);
}

HRESULT Helper::GetDoubleValue(BSTR name, LONG index, double* pValue)
{
    return GetListValue(name, HelperValueType_Double, index, pValue);
}

HRESULT Helper::GetGuidValue(BSTR name, LONG index, GUID* pValue)
{
    return GetListValue(name, HelperValueType_Guid, index, pValue);
}

HRESULT Helper::GuidToString(GUID value, BSTR* pText)
try
{
    KM_OUT(pText);
    return m_pClass->guidToString ? m_pClass->guidToString(value, pText) : CopyText(GuidToText(value), pText);
}
KM_END_METHOD

HRESULT Helper::StringToGuid(BSTR text, GUID* pValue)
try
{
    KM_OUT(pValue);
    // Text that the standard conversion can't read gives GUID_NULL with S_OK, so the return code
    // does not tell a caller that it was malformed.
    if (m_pClass->stringToGuid)
        *pValue = m_pClass->stringToGuid(text);
    else if (FAILED(CLSIDFromString(text, pValue)))
        *pValue = GUID_NULL;
    return S_OK;
}
KM_END_METHOD

HRESULT Helper::GetBoolMode(BSTR name, HelperBoolMode* pMode)
try
{
    KM_OUT(pMode);
    const PropertyInfo* const pProperty = FindProperty(name);
    if (!pProperty || pProperty->allowed.kind != HelperRestrictionKind_Boolean)
        return E_INVALIDARG;
    Restriction restriction;
    const HRESULT hr = GetRestriction(*pProperty, restriction);
    *pMode = restriction.mode;
    return hr;
}
KM_END_METHOD

// ------------------------------------------------------------------------------------------------------------ values
HRESULT Helper::Store(const PropertyInfo& property, const Value& value)
{
    // The setter reports trouble through the settings, so their result has to be read after it has
    // run.
    Settings settings = GetSettings();
    property.field.set(settings, value);
    return settings.result;
}

// Conversion, restriction and check all come before the one write, so a value that is refused at
// any of them leaves the profile as it was.
HRESULT Helper::SetValue(BSTR name, VARIANT* pValue, VARIANT_BOOL adjust)
try
{
    if (!m_pClass->hasValues)
        return E_NOTIMPL;
    if (!pValue || !m_pOwner)
        return E_POINTER;
    const PropertyInfo* const pProperty = FindProperty(name);
    if (!pProperty || !pProperty->field.set)
        return E_INVALIDARG;
    Value value;
    Restriction restriction;
    KM_TRY(ValueFromVariant(*pValue, pProperty->field.type, value));
    KM_TRY(GetRestriction(*pProperty, restriction));
    KM_TRY(ConvertPropertyValue(pProperty->allowed.kind, restriction, value, adjust));
    // The caller gets the adjusted value back in its own variant, before it is stored; if storing
    // fails, the variant has already changed. A boolean that came as VT_I2 goes back as VT_I2,
    // otherwise as VT_BOOL.
    if (adjust)
        KM_TRY(Replace(pValue, value, pValue->vt == VT_I2 ? VT_I2 : VT_BOOL));
    return Store(*pProperty, value);
}
KM_END_METHOD

HRESULT Helper::GetValue(BSTR name, VARIANT* pValue)
try
{
    if (!pValue)
        return E_POINTER;
    if (!m_pClass->hasValues)
        return E_NOTIMPL;
    if (!m_pOwner)
        return E_POINTER;
    const PropertyInfo* const pProperty = FindProperty(name);
    if (!pProperty || !pProperty->field.get)
        return E_INVALIDARG;
    // Reading can also write: the value is fetched, fitted to what the other settings now allow,
    // and stored again. A value that no longer fits after a change of another property is thus
    // dealt with at the next read.
    Settings settings = GetSettings();
    Value value = pProperty->field.get(settings);
    KM_TRY(settings.result);
    Restriction restriction;
    KM_TRY(GetRestriction(*pProperty, restriction));
    // Two passes: the first may change the value, the second only checks the outcome and stops
    // before the write.
    KM_TRY(ConvertPropertyValue(pProperty->allowed.kind, restriction, value, true));
    // Where the other settings leave nothing that is allowed, the profile keeps what it has.
    KM_TRY(ConvertPropertyValue(pProperty->allowed.kind, restriction, value, false));
    KM_TRY(Store(*pProperty, value));
    // Booleans go out as VT_I2 here, unlike in SetValue, where the tag follows the caller's
    // variant.
    return Replace(pValue, value, VT_I2);
}
KM_END_METHOD
} // namespace ProfileHelpers
