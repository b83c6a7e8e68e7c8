/*
 * Keeps metadata as variants by key under one mutex. Writers replace or merge whole values, and
 * the typed getters all go through Read, which converts a copy and leaves the stored value in its
 * own type.
 */
#include "KMTTranscoder/Options/MetaDataMap.h"

#include "Runtime/Foundation.h"

void CMetaDataMap::SetMetaDataValue(const wchar_t* key, const VARIANT& value)
{
    if (!key)
        return;
    // Copied before locking, so a copy that throws leaves the map unchanged.
    CComVariant copy(value);
    std::lock_guard lock(m_lock);
    m_values[key] = std::move(copy);
}

void CMetaDataMap::SetMetaData(const MetadataList& list)
{
    MetadataList copy(list);
    std::lock_guard lock(m_lock);
    // The old values end up in the local, which is destroyed after the lock is released.
    m_values.swap(copy);
}

void CMetaDataMap::GetMetaData(MetadataList& out)
{
    std::lock_guard lock(m_lock);
    out = m_values;
}

void CMetaDataMap::MergeMetaDataValues(const MetadataList& list)
{
    std::lock_guard lock(m_lock);
    for (const auto& [key, value] : list)
        m_values[key] = value;
}

template <class T> HRESULT CMetaDataMap::Read(const wchar_t* key, VARTYPE type, T VARIANT::*member, T* out)
try
{
    std::lock_guard lock(m_lock);
    // A null key counts as missing, and this is tested before the output pointer.
    const auto found = key ? m_values.find(key) : m_values.end();
    if (found == m_values.end())
        return E_FAIL;
    if (!out)
        return E_POINTER;
    CComVariant converted;
    const VARIANT& value = found->second;
    // VARIANT_ALPHABOOL makes a boolean read as text come out as a word instead of a number.
    const HRESULT hr = value.vt == type
                           ? converted.Copy(&value)
                           : VariantChangeTypeEx(&converted, &value, LOCALE_USER_DEFAULT, VARIANT_ALPHABOOL, type);
    if (FAILED(hr))
        return hr;
    *out = converted.*member;
    VariantInit(&converted); // a text now belongs to the caller
    return S_OK;
}
KM_END_METHOD

HRESULT CMetaDataMap::GetMetaDataValue(const wchar_t* key, VARIANT_BOOL* out)
{
    // VARIANT_BOOL is a 16-bit integer; a stored VT_BOOL true converts to -1, which is
    // VARIANT_TRUE.
    return Read(key, VT_I2, &VARIANT::iVal, out);
}

HRESULT CMetaDataMap::GetMetaDataValue(const wchar_t* key, LONG* out)
{
    return Read(key, VT_I4, &VARIANT::lVal, out);
}

HRESULT CMetaDataMap::GetMetaDataValue(const wchar_t* key, ULONG* out)
{
    return Read(key, VT_UI4, &VARIANT::ulVal, out);
}

HRESULT CMetaDataMap::GetMetaDataValue(const wchar_t* key, double* out)
{
    return Read(key, VT_R8, &VARIANT::dblVal, out);
}

HRESULT CMetaDataMap::GetMetaDataValue(const wchar_t* key, BSTR* out)
{
    return Read(key, VT_BSTR, &VARIANT::bstrVal, out);
}
