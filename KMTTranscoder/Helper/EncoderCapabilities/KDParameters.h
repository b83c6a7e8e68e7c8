// Single values in the parameter set of an encoder profile or filter.
//
// A value has a key and a group; a null group is none. The getters give the default for whatever can't be read, the
// setters keep quiet about failures; an object without a parameter set has no values and takes none.
#pragma once

#include <KavoEncoder.h>
#include <atlbase.h>

#include <string>

namespace KDHelper
{
int GetParamInt(IUnknown* pObject, const char* key, const char* group, int missing = 0);
unsigned GetParamUInt(IUnknown* pObject, const char* key, const char* group, unsigned missing = 0);
CComBSTR GetParamString(IUnknown* pObject, const char* key, const char* group, const CComBSTR& missing = {});
// The key is "key.index", or "key.subKey.index".
CComBSTR GetParamStringAt(IUnknown* pObject, const char* key, int index, const char* group,
                          const CComBSTR& missing = {}, const char* subKey = nullptr);
CComBSTR GetParamSetString(IParamSet* pParamSet, const char* key, const char* group, const CComBSTR& missing = {});

// The encoder gets exactly the type that stands here.
void SetParam(IUnknown* pObject, const VARIANT& value, const char* key, const char* group);
inline void SetParamInt(IUnknown* pObject, int value, const char* key, const char* group)
{
    SetParam(pObject, CComVariant(value, VT_INT), key, group);
}
inline void SetParamUInt(IUnknown* pObject, unsigned value, const char* key, const char* group)
{
    SetParam(pObject, CComVariant(value, VT_UI4), key, group);
}
inline void SetParamUnsigned(IUnknown* pObject, unsigned value, const char* key, const char* group)
{
    SetParam(pObject, CComVariant(value, VT_UINT), key, group);
}
inline void SetParamLong(IUnknown* pObject, LONG value, const char* key, const char* group)
{
    SetParam(pObject, CComVariant(value, VT_I4), key, group);
}
inline void SetParamDouble(IUnknown* pObject, double value, const char* key, const char* group)
{
    SetParam(pObject, CComVariant(value), key, group);
}
inline void SetParamInt64(IUnknown* pObject, LONGLONG value, const char* key, const char* group)
{
    SetParam(pObject, CComVariant(value), key, group);
}
inline void SetParamString(IUnknown* pObject, const CComBSTR& value, const char* key, const char* group)
{
    SetParam(pObject, CComVariant(value), key, group);
}
void SetParamStringAt(IUnknown* pObject, const CComBSTR& value, const char* key, int index, const char* group,
                      const char* subKey = nullptr);
// Not used by the engine.
void SetParamSetString(IParamSet* pParamSet, const CComBSTR& value, const char* key, const char* group);

// "prefix.name"; one of them alone when the other is null.
std::string MakeParamKey(const char* prefix, const char* name);
// A text of the encoder as part of a key.
std::string ToParamText(const wchar_t* text);

// The group of the settings of one component of the encoder: its name stands in "filtergraph", for each codec and
// stream. Null when the profile doesn't name it.
class ParamGroup
{
public:
    // nameKey: "video.encoder.name", "audio.encoder.name", …
    ParamGroup(IUnknown* pObject, const char* nameKey, const wchar_t* codec, int stream = 0);
    operator const char*() const { return m_isNamed ? m_name.c_str() : nullptr; }

private:
    bool m_isNamed;
    std::string m_name;
};
} // namespace KDHelper
