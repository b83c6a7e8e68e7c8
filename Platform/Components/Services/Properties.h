// Named, typed values: as plain C++, and as the property holders of the common framework.
#pragma once

#include <KavoServices.h>
#include <atlbase.h>

#include <algorithm>
#include <variant>
#include <vector>

namespace Services
{
// Entries in the order in which their names were stored first.
template <class Value> class NamedValues
{
public:
    struct Entry
    {
        std::wstring name;
        Value value;
    };

    const Value* Find(const std::wstring& name) const
    {
        const auto found = std::ranges::find(m_entries, name, &Entry::name);
        return found == m_entries.end() ? nullptr : &found->value;
    }
    void Set(const std::wstring& name, Value value)
    {
        const auto found = std::ranges::find(m_entries, name, &Entry::name);
        if (found == m_entries.end())
            m_entries.push_back({name, std::move(value)});
        else
            found->value = std::move(value);
    }
    size_t size() const { return m_entries.size(); }
    const Entry& operator[](size_t index) const { return m_entries[index]; }
    auto begin() const { return m_entries.begin(); }
    auto end() const { return m_entries.end(); }

private:
    std::vector<Entry> m_entries;
};

using PropertyValue = std::variant<LONG, double, std::wstring, SIZE>;

// A new empty holder with the typed container on it. Any thread may use it.
HRESULT CreatePropertyHolder(IKMCFPropertyHolder** out);
// The same for every holder, ours or not.
HRESULT SetProperty(IKMCFPropertyHolder* holder, const std::wstring& name, const PropertyValue& value);
} // namespace Services
