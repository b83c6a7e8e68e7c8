// The property sets that the metadata library fills and reads: named values of several types, one set for a file and
// one for each of its streams. The library calls them by their slots.
#pragma once

#include <KavoServices.h>
#include <atlbase.h>

#include <atomic>
#include <map>
#include <string>
#include <variant>
#include <vector>

namespace KaMetaData
{
// Counts from 0, so whoever makes an object takes the first reference. Only the count may be used by several threads.
template <class Interface> class CReferenceCounted : public Interface
{
public:
    ULONG AddRef() override { return ++m_references == 0x7FFFFFFF ? E_FAIL : S_OK; }
    ULONG Release() override
    {
        if (--m_references == 0)
            delete this;
        return 0;
    }

private:
    std::atomic<LONG> m_references{0};
};

class CPropertyContainerImpl : public CReferenceCounted<IPropertyContainer>
{
public:
    static IPropertyContainer* Create() { return new CPropertyContainerImpl; }

    bool HasProperty(const WCHAR* name) override { return m_properties.contains(name); }
    // A value of another type reads as empty, false or 0.
    LONG GetString(const WCHAR* name, IStringReceiver* receiver) override;
    LONG GetBytes(const WCHAR* name, IDataReceiver* receiver) override;
    LONG GetInt32(const WCHAR* name) override { return Read<LONG>(name); }
    MetaDataIntPair GetIntPair(const WCHAR* name) override { return Read<MetaDataIntPair>(name); }
    bool GetBool(const WCHAR* name) override { return Read<bool>(name); }
    double GetDouble(const WCHAR* name) override { return Read<double>(name); }
    FILETIME GetFileTime(const WCHAR* name) override { return Read<FILETIME>(name); }
    LONGLONG GetInt64(const WCHAR* name) override { return Read<LONGLONG>(name); }
    bool SetString(const WCHAR* name, const WCHAR* value) override;
    bool SetBytes(const WCHAR* name, const void* data, ULONG size) override;
    bool SetInt32(const WCHAR* name, LONG value) override { return Store(name, value); }
    bool SetIntPair(const WCHAR* name, const MetaDataIntPair& value) override { return Store(name, value); }
    bool SetBool(const WCHAR* name, bool value) override { return Store(name, value); }
    bool SetDouble(const WCHAR* name, double value) override { return Store(name, value); }
    bool SetFileTime(const WCHAR* name, const FILETIME& value) override { return Store(name, value); }
    bool SetInt64(const WCHAR* name, const LONGLONG& value) override { return Store(name, value); }
    LONG RemoveProperty(const WCHAR* name) override;
    LONG Clear() override;
    int GetCount() override { return static_cast<int>(m_properties.size()); }
    // Properties are numbered in the order of their names. A negative index is the first one, a large one is empty.
    LONG GetPropertyName(int index, IStringReceiver* receiver) override;
    void GetValueText(int index, IStringReceiver* receiver) override;

    // While usage is tracked, reading and storing a value marks it as used.
    void ResetUsedFlags() override;
    void SetTrackUsage(BOOL track) override { m_trackUsage = track; }
    // Known keys as texts that end with a zero character each; nothing is sent when there is none.
    void GetUsedKeys(IDataReceiver* receiver) override { SendKeys(receiver, true); }
    void GetUnusedKeys(IDataReceiver* receiver) override { SendKeys(receiver, false); }
    HRESULT GetKeyUsage(const WCHAR* name, ULONG* usage) override; // 0 used, 1 not used, 2 no known key

private:
    using Value = std::variant<std::monostate, std::wstring, LONG, MetaDataIntPair, bool, double, FILETIME, LONGLONG,
                               std::vector<BYTE>>;
    struct MetaDataPropertyValue
    {
        Value value;
        bool used = false;
    };
    using Properties = std::map<std::wstring, MetaDataPropertyValue, std::less<>>;

    MetaDataPropertyValue* Find(const WCHAR* name);
    Properties::iterator At(int index);
    void MarkUsed(MetaDataPropertyValue& property) const { property.used |= m_trackUsage != FALSE; }
    template <class T> T Read(const WCHAR* name);
    template <class T> bool Store(const WCHAR* name, T value);
    void SendKeys(IDataReceiver* receiver, bool used);

    Properties m_properties;
    BOOL m_trackUsage = FALSE;
};

template <class T> T CPropertyContainerImpl::Read(const WCHAR* name)
{
    MetaDataPropertyValue* const property = Find(name);
    if (!property)
        return T{};
    MarkUsed(*property);
    const T* const value = std::get_if<T>(&property->value);
    return value ? *value : T{};
}

template <class T> bool CPropertyContainerImpl::Store(const WCHAR* name, T value)
try
{
    m_properties[name] = {std::move(value), m_trackUsage != FALSE};
    return true;
}
catch (const std::bad_alloc&)
{
    return false;
}

class CMetaDataContainerImpl : public CReferenceCounted<IMetaDataContainer>
{
public:
    static IMetaDataContainer* Create() { return new CMetaDataContainerImpl; }
    ~CMetaDataContainerImpl() override { Clear(); }

    HRESULT GetGeneralMetaData(IPropertyContainer** out) override { return m_general.CopyTo(out); }
    HRESULT GetStreamCount(int* count) override;
    HRESULT GetStreamMetaData(int index, IPropertyContainer** out) override;
    HRESULT InsertStreamMetaData(int index) override;
    HRESULT RemoveStreamMetaData(int index) override;
    // Also empties the sets that somebody else still holds.
    HRESULT Clear() override;

private:
    bool HasStream(int index) const { return index >= 0 && static_cast<size_t>(index) < m_streams.size(); }

    const CComPtr<IPropertyContainer> m_general{CPropertyContainerImpl::Create()};
    std::vector<CComPtr<IPropertyContainer>> m_streams;
};
} // namespace KaMetaData
