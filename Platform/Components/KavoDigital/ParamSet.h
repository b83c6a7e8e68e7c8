// The parameter sets of the encoder component, and how the component itself reads and writes any set.
#pragma once

#include <KavoEncoder.h>
#include <atlcom.h>

#include <map>
#include <optional>
#include <string>

namespace Encoder
{
// Values by exact key and group; a null group is a place of its own. Any thread may use a set.
class ParamSet : public CComObjectRoot, public IParamSet, public IObjectStore, public IKDParamEnumerator
{
public:
    BEGIN_COM_MAP(ParamSet)
    COM_INTERFACE_ENTRY(IParamSet)
    COM_INTERFACE_ENTRY(IObjectStore)
    COM_INTERFACE_ENTRY(IKDParamEnumerator)
    END_COM_MAP()

    HRESULT GetValue(const char* key, VARIANT* value, const char* group) override;
    HRESULT SetValue(const char* key, const VARIANT* value, const char* group) override;
    HRESULT AddObject(BSTR name, IUnknown* object) override;
    HRESULT GetObject(BSTR name, IUnknown** object) override;
    // What is written meanwhile doesn't disturb the walk.
    HRESULT Next(KDParamEntry* entry) override;
    HRESULT Reset() override;
    HRESULT FreeEntry(KDParamEntry* entry) override;

    HRESULT Copy(IParamSet** out); // values and objects

private:
    using Name = std::pair<std::optional<std::string>, std::string>; // group, key
    static Name MakeName(const char* key, const char* group);

    std::map<Name, CComVariant> m_values;
    std::map<std::wstring, CComPtr<IUnknown>> m_objects;
    std::optional<Name> m_last; // handed out by Next
};

// A value of any set as another type; empty when it is missing or can't be converted.
CComVariant GetValue(IParamSet* set, const std::string& key, const char* group, VARTYPE type);
// Values of any set. A missing one, or one that can't be converted, gives the default.
LONG GetNumber(IParamSet* set, const std::string& key, const char* group, LONG missing = 0);
std::wstring GetText(IParamSet* set, const std::string& key, const char* group);
void SetNumber(IParamSet* set, const std::string& key, const char* group, LONG value, VARTYPE type);
void SetText(IParamSet* set, const std::string& key, const char* group, const std::wstring& value);

// What holds a set for its settings: it has one from the start, and takes that of its owner.
class ParamSetHolder : public IObjectParamSet
{
public:
    HRESULT SetParamSet(IParamSet* set, const char* group) override;
    HRESULT GetParamSet(IParamSet** set, const char* group) override;

protected:
    ParamSetHolder();
    CComPtr<IParamSet> Set();
    std::optional<std::string> Group(); // under which the owner keeps the holder's settings

private:
    CComCriticalSection m_setLock;
    CComPtr<IParamSet> m_set;
    std::optional<std::string> m_group;
};
} // namespace Encoder
