// How the filters of this folder come into the class table: one class for each role, one row for each component.
#pragma once

#include <ClassTable.h>
#include <streams.h>

#include <span>

namespace Media
{
// A filter class that answers for more interfaces than its base.
template <class Base, class... Interfaces> class With : public Base, public Interfaces...
{
public:
    using Base::Base;
    HRESULT QueryInterface(REFIID id, void** out) override { return this->GetOwner()->QueryInterface(id, out); }
    ULONG AddRef() override { return this->GetOwner()->AddRef(); }
    ULONG Release() override { return this->GetOwner()->Release(); }
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override
    {
        HRESULT hr = E_NOINTERFACE;
        const bool isOurs =
            ((id == Interfaces::iid && (hr = GetInterface(static_cast<Interfaces*>(this), out), true)) || ...);
        return isOurs ? hr : Base::NonDelegatingQueryInterface(id, out);
    }
};

// A new T(outer, arguments…) of the base classes, asked for an interface.
template <class T, class... Arguments>
HRESULT CreateFilter(IUnknown* outer, REFIID id, void** out, const Arguments&... arguments)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    if (outer && id != IUnknown::iid)
        return E_NOINTERFACE;
    return Guarded([&] {
        IUnknown* inner = (new T(outer, arguments...))->GetNonDelegatingUnknown();
        inner->AddRef();
        const HRESULT hr = inner->QueryInterface(id, out);
        inner->Release();
        return hr;
    });
}

// Rows have at least: CLSID clsid, const wchar_t* name.
template <class T, class Row> std::vector<ClassEntry> MakeEntries(std::span<const Row> rows, DWORD merit = 0)
{
    std::vector<ClassEntry> entries;
    for (const Row& row : rows)
    {
        entries.push_back(
            {row.clsid, [&row](IUnknown* outer, REFIID id, void** out) { return CreateFilter<T>(outer, id, out, row); },
             row.name, merit});
    }
    return entries;
}
} // namespace Media
