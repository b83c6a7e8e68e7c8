/*
 * Gives COM clients access to the properties of one section of a shared ProfileBase, and to the
 * restrictions on their values. A container keeps only the schema, a kind and a stream number, so
 * a method that needs the section looks it up again under the schema's lock. Restrictions go out
 * as separate objects with a copy of their own, and value lists as further copies, so these need
 * no lock. Values leave through CopyValue and come in through ConvertValue, which fits them to the
 * type of the property's default.
 */
#include "KMTTranscoder/Profiles/PropertyContainer.h"

#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <comutils.h>

using namespace KMTProfile;

namespace
{
// The length comes from the BSTR itself, so zeros inside the text are kept. A null BSTR has length
// 0 and becomes an empty view. The view owns nothing and must not outlive the BSTR.
std::wstring_view ViewOf(BSTR text)
{
    return {text ? text : L"", SysStringLen(text)};
}

// E_FAIL when there is no value.
HRESULT CopyValue(const PropertyValue& value, VARIANT* pOut)
{
    // Built apart from pOut, so that a value of no known type returns E_FAIL with the caller's
    // variant untouched.
    CComVariant copy;
    if (const int64_t* integer = std::get_if<int64_t>(&value))
        copy = CComVariant(LONGLONG(*integer));
    else if (const double* number = std::get_if<double>(&value))
        copy = CComVariant(*number);
    else if (const std::wstring* text = std::get_if<std::wstring>(&value))
        copy = CComVariant(CComBSTR(*text));
    else
        return E_FAIL;
    // Frees what the variant held before, so pOut has to be an initialised VARIANT.
    KM_TRY(VariantClear(pOut));
    return copy.Detach(pOut);
}

// The value as one of the same type as the model; an empty model gives nothing.
HRESULT ConvertValue(const VARIANT& source, const PropertyValue& model, PropertyValue* pOut)
{
    // Indexed by the position of the alternative in PropertyValue, so the order must match: a
    // model holding a double has index 2 and gives VT_R8.
    static constexpr VARTYPE types[] = {VT_EMPTY, VT_I8, VT_R8, VT_BSTR};
    // Catches an alternative that is added without a row above, but not two rows that are swapped.
    static_assert(std::size(types) == std::variant_size_v<PropertyValue>);
    const VARTYPE type = types[model.index()];
    *pOut = {};
    // Without a type to convert to, the source is not looked at and the result stays empty.
    if (type == VT_EMPTY)
        return S_OK;
    CComVariant converted;
    // Text is read by the user's locale, and VARIANT_ALPHABOOL turns a boolean into a word instead
    // of a number. The text "25" for an integer model becomes 25. On failure pOut stays without a
    // value, as it was cleared before.
    KM_TRY(VariantChangeTypeEx(&converted, &source, LOCALE_USER_DEFAULT, VARIANT_ALPHABOOL, type));
    if (type == VT_I8)
        *pOut = converted.llVal;
    else if (type == VT_R8)
        *pOut = converted.dblVal;
    else
        *pOut = std::wstring(ViewOf(converted.bstrVal));
    return S_OK;
}

// What stands for a property without a value: 0, 0.0 or an empty text.
PropertyValue ZeroLike(const PropertyValue& model)
{
    if (std::holds_alternative<int64_t>(model))
        return 0;
    if (std::holds_alternative<double>(model))
        return 0.0;
    // Also reached for a model that has no value itself.
    return L"";
}
} // namespace

// ------------------------------------------------------------------------------------------------------- container
HRESULT CKMProfilePropertyContainer::Create(std::shared_ptr<ProfileBase> schema, StreamKind kind, LONG streamIndex,
                                            IKMProfilePropertyContainer** ppContainer)
{
    CComPtr<CComObject<CKMProfilePropertyContainer>> container;
    KM_TRY(CComUtils::CreateComObject<CKMProfilePropertyContainer>(&container));
    container->m_schema = std::move(schema);
    container->m_kind = kind;
    container->m_streamIndex = streamIndex;
    *ppContainer = container.Detach();
    // The section is not checked for existence: the methods find that out when they are called.
    return S_OK;
}

// Needs no lock, as the kind and number do not change after Create.
PropertyKey CKMProfilePropertyContainer::MakeKey(BSTR name) const
{
    return {m_kind, m_streamIndex, ViewOf(name)};
}

HRESULT CKMProfilePropertyContainer::GetCount(LONG* pCount)
{
    KM_OUT(pCount);
    const std::lock_guard lock(m_schema->m_lock);
    // The pointer leads into the schema's own data, so it is used only while the lock is held. A
    // missing section counts as 0 properties and is no error.
    const ProfileBase::Stream* stream = m_schema->FindStream(m_kind, m_streamIndex);
    *pCount = stream ? static_cast<LONG>(stream->size()) : 0;
    return S_OK;
}

HRESULT CKMProfilePropertyContainer::GetName(LONG index, BSTR* pName)
{
    KM_OUT(pName);
    const std::lock_guard lock(m_schema->m_lock);
    const ProfileBase::Stream* stream = m_schema->FindStream(m_kind, m_streamIndex);
    // The sign is tested first, because a negative index would turn into a huge size_t in the
    // cast.
    if (!stream || index < 0 || static_cast<size_t>(index) >= stream->size())
        return E_INVALIDARG;
    // Walks to the entry from the start. The lock is released between calls, so a client that
    // counts and then asks for names can meet a changed section.
    return CopyText(std::next(stream->begin(), index)->first, pName);
}

HRESULT CKMProfilePropertyContainer::HasProperty(BSTR name, VARIANT_BOOL* pHas)
{
    KM_OUT(pHas);
    *pHas = VARIANT_FALSE;
    if (!name)
        return E_POINTER;
    const std::lock_guard lock(m_schema->m_lock);
    *pHas = m_schema->FindProperty(MakeKey(name)) ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}

HRESULT CKMProfilePropertyContainer::IsReadOnly(BSTR name, VARIANT_BOOL* pReadOnly)
{
    KM_OUT(pReadOnly);
    *pReadOnly = VARIANT_FALSE;
    // The answer depends on the name alone: there is no lookup, so a name that the section does
    // not have gets an answer too.
    if (!name)
        return E_POINTER;
    *pReadOnly = IsReadOnlyProperty(ViewOf(name)) ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}

HRESULT CKMProfilePropertyContainer::GetValue(BSTR name, VARIANT* pValue)
try
{
    // Tested ahead of the out pointer, so an empty name gives KMT_E_EMPTYKEY whatever pValue is.
    if (IsEmptyString(name))
        return KMT_E_EMPTYKEY;
    KM_OUT(pValue);
    const PropertyKey key = MakeKey(name);
    const std::lock_guard lock(m_schema->m_lock);
    const PropertyValue* value = m_schema->FindProperty(key);
    if (!value)
        return E_FAIL;
    // A property that exists without a value is no failure. Its default only lends the type: with
    // a default of 25.0 the client gets 0.0, not 25.0. This counts on a found property having a
    // description.
    if (std::holds_alternative<std::monostate>(*value))
        return CopyValue(ZeroLike(m_schema->GetPropertyDescription(key.name)->defaultValue), pValue);
    return CopyValue(*value, pValue);
}
// The body is a function try block, and this macro supplies the handlers that it must have.
KM_END_METHOD

HRESULT CKMProfilePropertyContainer::SetValue(BSTR name, VARIANT value)
try
{
    if (IsEmptyString(name))
        return KMT_E_EMPTYKEY;
    const PropertyKey key = MakeKey(name);
    const std::lock_guard lock(m_schema->m_lock);
    // The lock is held from this test to the write, so the property cannot vanish in between.
    if (!m_schema->FindProperty(key) || IsReadOnlyProperty(key.name))
        return E_FAIL;
    PropertyValue converted;
    // The target type is that of the default and not of the present value, which may be empty.
    KM_TRY(ConvertValue(value, m_schema->GetPropertyDescription(key.name)->defaultValue, &converted));
    // The schema has the last word: a value of the right type can still be refused, which gives
    // E_FAIL.
    return m_schema->SetValue(key, converted) ? S_OK : E_FAIL;
}
KM_END_METHOD

HRESULT CKMProfilePropertyContainer::GetValueType(BSTR name, BSTR* pTypeName)
{
    KM_OUT(pTypeName);
    if (!name)
        return E_POINTER;
    const PropertyKey key = MakeKey(name);
    const std::lock_guard lock(m_schema->m_lock);
    if (!m_schema->FindProperty(key))
        return E_FAIL;
    // Taken from the default, so a property without a value has a type name as well.
    return CopyText(ValueTypeName(m_schema->GetPropertyDescription(key.name)->defaultValue), pTypeName);
}

HRESULT CKMProfilePropertyContainer::GetSchemaRestriction(BSTR name, IKMProfilePropertyValues** ppValues)
try
{
    KM_OUT(ppValues);
    if (!name)
        return E_POINTER;
    // Asks for the description by name only, so the section need not contain the property.
    // GetEffectiveRestriction does demand that and fails with E_FAIL.
    const ProfilePropertyRestriction* description = m_schema->GetPropertyDescription(ViewOf(name));
    return description ? CKMProfilePropertyValues::Create(*description, ppValues) : E_UNEXPECTED;
}
KM_END_METHOD

HRESULT CKMProfilePropertyContainer::GetEffectiveRestriction(BSTR name, IKMProfilePropertyValues** ppValues)
try
{
    KM_OUT(ppValues);
    if (!name)
        return E_POINTER;
    const PropertyKey key = MakeKey(name);
    const std::lock_guard lock(m_schema->m_lock);
    if (!m_schema->FindProperty(key))
        return E_FAIL;
    // Depends on the present state of the profile, hence the lock. Without a result the client
    // gets an object with a default restriction instead of an error.
    const auto allowed = m_schema->GetAllowedValues(key);
    return CKMProfilePropertyValues::Create(allowed ? *allowed : ProfilePropertyRestriction(), ppValues);
}
KM_END_METHOD

// ---------------------------------------------------------------------------------------------------------- values
HRESULT CKMProfilePropertyValues::Create(ProfilePropertyRestriction restriction, IKMProfilePropertyValues** ppValues)
{
    CComPtr<CComObject<CKMProfilePropertyValues>> values;
    KM_TRY(CComUtils::CreateComObject<CKMProfilePropertyValues>(&values));
    // The object owns its restriction, so later changes to the profile do not show in it.
    values->m_restriction = std::move(restriction);
    *ppValues = values.Detach();
    return S_OK;
}

HRESULT CKMProfilePropertyValues::GetRestrictionType(BSTR* pType)
{
    return CopyText(m_restriction.kind, pType);
}

HRESULT CKMProfilePropertyValues::GetValueList(IKMVariantList** ppList)
try
{
    KM_OUT(ppList);
    return CKMVariantList::Create(m_restriction.values, ppList);
}
KM_END_METHOD

HRESULT CKMProfilePropertyValues::GetMinimum(VARIANT* pValue)
try
{
    KM_OUT(pValue);
    // A restriction without a minimum has an empty value, for which CopyValue returns E_FAIL.
    // Maximum and step work in the same way.
    return CopyValue(m_restriction.minimum, pValue);
}
KM_END_METHOD

HRESULT CKMProfilePropertyValues::GetMaximum(VARIANT* pValue)
try
{
    KM_OUT(pValue);
    return CopyValue(m_restriction.maximum, pValue);
}
KM_END_METHOD

HRESULT CKMProfilePropertyValues::GetStep(VARIANT* pValue)
try
{
    KM_OUT(pValue);
    return CopyValue(m_restriction.step, pValue);
}
KM_END_METHOD

// ------------------------------------------------------------------------------------------------------------ list
HRESULT CKMVariantList::Create(const PropertyValueSet& values, IKMVariantList** ppList)
{
    CComPtr<CComObject<CKMVariantList>> list;
    KM_TRY(CComUtils::CreateComObject<CKMVariantList>(&list));
    // Copies the set into a vector, in the set's order, so that GetItem can reach an entry by its
    // index.
    list->m_values.assign(values.begin(), values.end());
    *ppList = list.Detach();
    return S_OK;
}

HRESULT CKMVariantList::GetCount(LONG* pCount)
{
    KM_OUT(pCount);
    *pCount = static_cast<LONG>(m_values.size());
    return S_OK;
}

HRESULT CKMVariantList::GetItem(LONG index, VARIANT* pValue)
try
{
    KM_OUT(pValue);
    if (index < 0 || static_cast<size_t>(index) >= m_values.size())
        return E_INVALIDARG;
    // E_FAIL from this call means an entry without a value, while a wrong index gives
    // E_INVALIDARG.
    return CopyValue(m_values[index], pValue);
}
KM_END_METHOD
