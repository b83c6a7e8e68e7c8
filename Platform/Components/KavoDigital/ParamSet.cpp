/*
 * Stores variants under a pair of group and key, and COM objects under a name, and gives the rest
 * of the encoder typed access to such sets. The free functions work through IParamSet alone, so
 * they suit sets of any make, and turn a missing or unsuitable value into a default. Next walks
 * the values in the order of the map and remembers the last name, until Reset. ParamSetHolder
 * keeps the current set and group under a lock of its own and hands out a reference or a copy, so
 * its users work without holding that lock.
 */
#include "ParamSet.h"

#include "DirectShow/Objects.h"

#include <ClassTable.h>

namespace Encoder
{
namespace
{
const ClassRegistration registration({KavoDigital::CLSID_KavoDigital_ParamSet, CreateComponent<ParamSet>,
                                      L"Parameter set"});

// Comes from the COM allocator because FreeEntry returns it there. Throws instead of giving null,
// so Next needs no test after each text.
char* CopyText(const std::string& text)
{
    char* const copy = static_cast<char*>(CoTaskMemAlloc(text.size() + 1));
    if (!copy)
        throw std::bad_alloc();
    memcpy(copy, text.c_str(), text.size() + 1);
    return copy;
}
} // namespace

ParamSet::Name ParamSet::MakeName(const char* key, const char* group)
{
    // An empty optional sorts before any text, so a walk starts with the null group. It also
    // differs from a group named "".
    return {group ? std::optional<std::string>(group) : std::nullopt, key};
}

HRESULT ParamSet::GetValue(const char* key, VARIANT* value, const char* group)
{
    if (!key || !value)
        return E_POINTER;
    // Initialises without clearing: what the caller's variant held before isn't released.
    VariantInit(value);
    return Guarded([&] {
        const ObjectLock lock(this);
        const auto found = m_values.find(MakeName(key, group));
        // S_FALSE counts as success for SUCCEEDED, so a caller that needs the value has to compare
        // with S_OK.
        return found == m_values.end() ? S_FALSE : VariantCopy(value, &found->second);
    });
}

HRESULT ParamSet::SetValue(const char* key, const VARIANT* value, const char* group)
{
    if (!key || !value)
        return E_POINTER;
    return Guarded([&] {
        // Copied before the lock is taken. After the swap it holds the old value, which is
        // destroyed once the lock is gone; for an object this keeps its Release outside.
        CComVariant copy(*value);
        const ObjectLock lock(this);
        std::swap(m_values[MakeName(key, group)], copy);
        return S_OK;
    });
}

HRESULT ParamSet::AddObject(BSTR name, IUnknown* object)
{
    if (!object)
        return E_POINTER;
    return Guarded([&] {
        CComPtr<IUnknown> added(object);
        const ObjectLock lock(this);
        // A name already in use gets the new object, and the old one is released after the lock.
        m_objects[CComBSTR(name).Text()].Swap(added);
        return S_OK;
    });
}

HRESULT ParamSet::GetObject(BSTR name, IUnknown** object)
{
    if (!object)
        return E_POINTER;
    *object = nullptr;
    return Guarded([&] {
        const ObjectLock lock(this);
        const auto found = m_objects.find(CComBSTR(name).Text());
        return found == m_objects.end() ? S_FALSE : found->second.CopyTo(object);
    });
}

HRESULT ParamSet::Next(KDParamEntry* entry)
{
    if (!entry)
        return E_POINTER;
    *entry = {};
    const HRESULT hr = Guarded([&] {
        const ObjectLock lock(this);
        // The position is a name rather than an iterator. A value added meanwhile is met if it
        // sorts behind the last one handed out, and passed over if it sorts before.
        const auto next = m_last ? m_values.upper_bound(*m_last) : m_values.begin();
        if (next == m_values.end())
            return S_FALSE;
        const auto& [group, key] = next->first;
        entry->key = CopyText(key);
        entry->group = group ? CopyText(*group) : nullptr;
        const HRESULT copied = VariantCopy(&entry->value, &next->second);
        // Moves on only after a complete copy, so a failed call can be repeated for the same
        // entry.
        if (SUCCEEDED(copied))
            m_last = next->first;
        return copied;
    });
    // Works on a half-filled entry too, since it was zeroed at the start and freeing null does
    // nothing.
    if (FAILED(hr))
        FreeEntry(entry);
    return hr;
}

HRESULT ParamSet::Reset()
{
    const ObjectLock lock(this);
    m_last.reset();
    return S_OK;
}

HRESULT ParamSet::FreeEntry(KDParamEntry* entry)
{
    if (!entry)
        return E_POINTER;
    CoTaskMemFree(entry->key);
    CoTaskMemFree(entry->group);
    VariantClear(&entry->value);
    *entry = {};
    return S_OK;
}

HRESULT ParamSet::Copy(IParamSet** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return Guarded([&] {
        const auto copy = MakeObject<ParamSet>();
        const ObjectLock lock(this);
        // The objects are shared, as only their pointers are copied. The position of the walk
        // isn't taken over, so the copy starts from its beginning.
        copy->m_values = m_values;
        copy->m_objects = m_objects;
        return copy.QueryInterface(out);
    });
}

CComVariant GetValue(IParamSet* set, const std::string& key, const char* group, VARTYPE type)
{
    CComVariant value;
    // Counts are written as VT_UI4 and read as VT_I4, so conversion is the usual case. One that
    // doesn't fit, such as 4000000000, fails and counts as missing.
    if (!set || set->GetValue(key.c_str(), &value, group) != S_OK ||
        (value.vt != type && FAILED(value.ChangeType(type))))
        return {};
    return value;
}
LONG GetNumber(IParamSet* set, const std::string& key, const char* group, LONG missing)
{
    const CComVariant value = GetValue(set, key, group, VT_I4);
    // The type tells a stored 0, which is returned, from a missing value, which gives the default.
    return value.vt == VT_I4 ? value.lVal : missing;
}
std::wstring GetText(IParamSet* set, const std::string& key, const char* group)
{
    const CComVariant value = GetValue(set, key, group, VT_BSTR);
    return value.vt == VT_BSTR && value.bstrVal ? value.bstrVal : L"";
}
void SetNumber(IParamSet* set, const std::string& key, const char* group, LONG value, VARTYPE type)
{
    // The type stays with the value, and ChangeNumber goes by it: a file may put a negative number
    // only where a VT_INT stands.
    const CComVariant number(value, type);
    set->SetValue(key.c_str(), &number, group);
}
void SetText(IParamSet* set, const std::string& key, const char* group, const std::wstring& value)
{
    const CComVariant text(value.c_str());
    set->SetValue(key.c_str(), &text, group);
}

// Throws rather than leaving the holder without a set. As SetParamSet refuses null, Set() can
// count on having one.
ParamSetHolder::ParamSetHolder()
{
    const HRESULT hr = MakeObject<ParamSet>().QueryInterface(&m_set);
    if (FAILED(hr))
        AtlThrow(hr);
}

HRESULT ParamSetHolder::SetParamSet(IParamSet* set, const char* group)
{
    if (!set)
        return E_POINTER;
    return Guarded([&] {
        CComPtr<IParamSet> taken(set);
        std::optional<std::string> name = group ? std::optional<std::string>(group) : std::nullopt;
        const std::lock_guard lock(m_setLock);
        // Set and group change together under one lock. The strings were made before it, and the
        // old set is released after it.
        m_set.Swap(taken);
        m_group.swap(name);
        return S_OK;
    });
}

HRESULT ParamSetHolder::GetParamSet(IParamSet** set, const char* group)
{
    const std::lock_guard lock(m_setLock);
    return m_set.CopyTo(set);
}

CComPtr<IParamSet> ParamSetHolder::Set()
{
    const std::lock_guard lock(m_setLock);
    return m_set;
}
std::optional<std::string> ParamSetHolder::Group()
{
    const std::lock_guard lock(m_setLock);
    return m_group;
}
} // namespace Encoder
