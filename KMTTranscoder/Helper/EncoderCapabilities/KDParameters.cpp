/*
 * Reads and writes single values in the parameter set that an object hands out through
 * IObjectParamSet. The getters run through GetParam, which returns either a VARIANT of exactly the
 * requested type or an empty one, so one type test decides between value and default. The setters
 * pass the VARIANT on with the type it has. ParamGroup reads a component's name from
 * "filtergraph", and that name then serves as the group for further reads.
 */
#include "KMTTranscoder/Helper/EncoderCapabilities/KDParameters.h"

#include "Runtime/StringManager.h"

namespace KDHelper
{
namespace
{
CComPtr<IParamSet> GetParamSet(IUnknown* pObject)
{
    const CComQIPtr<IObjectParamSet> pObjectParamSet(pObject);
    CComPtr<IParamSet> pParamSet;
    if (!pObjectParamSet || FAILED(pObjectParamSet->GetParamSet(&pParamSet)))
        return nullptr;
    return pParamSet;
}

// VT_EMPTY when there is no such value.
CComVariant GetParam(IParamSet* pParamSet, const char* key, const char* group, VARTYPE type)
{
    CComVariant value;
    if (!pParamSet || pParamSet->GetValue(key, &value, group) != S_OK)
        return {};
    // Converts in place, so a number stored as VT_I4 still satisfies a caller that asks for
    // VT_INT, and a failed conversion looks like a missing value.
    if (value.vt != type && FAILED(VariantChangeTypeEx(&value, &value, LOCALE_USER_DEFAULT, 0, type)))
        return {};
    return value;
}

std::string MakeIndexedKey(const char* key, int index, const char* subKey)
{
    // Key "video.encoder.name", subKey "avc" and index 0 give "video.encoder.name.avc.0"; a null
    // subKey leaves "video.encoder.name.0".
    return MakeParamKey(MakeParamKey(key, subKey).c_str(), std::to_string(index).c_str());
}
} // namespace

int GetParamInt(IUnknown* pObject, const char* key, const char* group, int missing)
{
    const CComVariant value = GetParam(GetParamSet(pObject), key, group, VT_INT);
    return value.vt == VT_INT ? value.intVal : missing;
}
unsigned GetParamUInt(IUnknown* pObject, const char* key, const char* group, unsigned missing)
{
    const CComVariant value = GetParam(GetParamSet(pObject), key, group, VT_UI4);
    return value.vt == VT_UI4 ? value.ulVal : missing;
}
CComBSTR GetParamString(IUnknown* pObject, const char* key, const char* group, const CComBSTR& missing)
{
    return GetParamSetString(GetParamSet(pObject), key, group, missing);
}
CComBSTR GetParamStringAt(IUnknown* pObject, const char* key, int index, const char* group, const CComBSTR& missing,
                          const char* subKey)
{
    return GetParamString(pObject, MakeIndexedKey(key, index, subKey).c_str(), group, missing);
}
CComBSTR GetParamSetString(IParamSet* pParamSet, const char* key, const char* group, const CComBSTR& missing)
{
    CComVariant value = GetParam(pParamSet, key, group, VT_BSTR);
    if (value.vt != VT_BSTR)
        return missing;
    CComBSTR text;
    // Hands the BSTR over without copying it; the null left in value keeps its destructor from
    // freeing the text that now belongs to the result.
    text.Attach(std::exchange(value.bstrVal, nullptr));
    return text;
}

void SetParam(IUnknown* pObject, const VARIANT& value, const char* key, const char* group)
{
    if (const CComPtr<IParamSet> pParamSet = GetParamSet(pObject))
        pParamSet->SetValue(key, &value, group);
}
void SetParamStringAt(IUnknown* pObject, const CComBSTR& value, const char* key, int index, const char* group,
                      const char* subKey)
{
    SetParamString(pObject, value, MakeIndexedKey(key, index, subKey).c_str(), group);
}
void SetParamSetString(IParamSet* pParamSet, const CComBSTR& value, const char* key, const char* group)
{
    const CComVariant text(value);
    pParamSet->SetValue(key, &text, group);
}

std::string MakeParamKey(const char* prefix, const char* name)
{
    if (!prefix || !name)
        return prefix ? prefix : name ? name : "";
    return std::string(prefix) + "." + name;
}
std::string ToParamText(const wchar_t* text)
{
    return CStringManager<0>(text).GetNarrowString();
}

ParamGroup::ParamGroup(IUnknown* pObject, const char* nameKey, const wchar_t* codec, int stream)
{
    const CComBSTR name = GetParamStringAt(pObject, nameKey, stream, "filtergraph", {}, ToParamText(codec).c_str());
    // Keeps a missing name apart from an empty one, which m_name alone couldn't do: the first
    // makes the group null.
    m_isNamed = name.m_str != nullptr;
    m_name = ToParamText(name);
}
} // namespace KDHelper
