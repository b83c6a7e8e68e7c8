// Small filters for tests of graph building: pins that offer and take what a test says.
#pragma once

#include "Support/Com.h"

#include <ClassTable.h>
#include <streams.h>

#include <algorithm>
#include <map>

// Builds DirectShow filters and graphs out of what a test lists. FakeFilter collects its pins
// through chained calls of Input and Output, and FakePin answers type negotiation from the list
// given there. Answer redirects an interface to another object, FakeClass wraps the set-up of a
// filter in a class entry, and TestGraph puts filters in a real filter graph and connects them.
// Pins are addressed by the order in which they were added, from 0.
inline CMediaType TypeOf(REFGUID major, REFGUID sub = GUID_NULL)
{
    CMediaType type(&major);
    type.SetSubtype(&sub);
    return type;
}
template <class Format> CMediaType TypeOf(REFGUID major, REFGUID sub, REFGUID formatType, const Format& format)
{
    CMediaType type = TypeOf(major, sub);
    type.SetFormatType(&formatType);
    type.SetFormat(reinterpret_cast<const BYTE*>(&format), sizeof format);
    return type;
}

// Takes the types that it offers; an input without types takes everything.
template <class Base> class FakePin : public Base
{
public:
    FakePin(CBaseFilter* filter, CCritSec* lock, HRESULT* hr, const std::wstring& name, std::vector<CMediaType> types)
        : Base(L"FakePin", filter, lock, hr, name.c_str()), m_types(std::move(types))
    {
    }
    HRESULT GetMediaType(int position, CMediaType* type) override
    {
        // Anything but S_OK ends the base class's enumeration of types; with two types, position 2
        // is the first to get S_FALSE.
        if (position < 0 || position >= static_cast<int>(m_types.size()))
            return S_FALSE;
        *type = m_types[static_cast<size_t>(position)];
        return S_OK;
    }
    HRESULT CheckMediaType(const CMediaType* type) override
    {
        // Format blocks don't count: types with the same major and subtype match even if their
        // picture sizes differ.
        for (const CMediaType& own : m_types)
            if (own.majortype == type->majortype && own.subtype == type->subtype)
                return S_OK;
        // An output without types refuses everything. this-> is needed, as m_dir belongs to a base
        // that depends on the template argument.
        return m_types.empty() && this->m_dir == PINDIR_INPUT ? S_OK : S_FALSE;
    }

private:
    std::vector<CMediaType> m_types;
};

class FakeFilter : public CBaseFilter
{
public:
    explicit FakeFilter(REFCLSID clsid = GUID_NULL) : CBaseFilter(L"FakeFilter", nullptr, &m_lock, clsid) {}
    FakeFilter& Input(const std::wstring& name, std::vector<CMediaType> types = {})
    {
        return Add<CBaseInputPin>(name, std::move(types));
    }
    FakeFilter& Output(const std::wstring& name, std::vector<CMediaType> types = {})
    {
        return Add<CBaseOutputPin>(name, std::move(types));
    }
    // An interface that another object answers.
    template <class T> FakeFilter& Answer(T* object)
    {
        m_answers[T::iid] = object;
        return *this;
    }
    int GetPinCount() override { return static_cast<int>(m_pins.size()); }
    CBasePin* GetPin(int index) override { return m_pins[static_cast<size_t>(index)].get(); }
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override
    {
        // Answers come first, so they can also replace an interface that CBaseFilter has itself.
        const auto found = m_answers.find(id);
        return found == m_answers.end() ? CBaseFilter::NonDelegatingQueryInterface(id, out)
                                        : found->second->QueryInterface(id, out);
    }

private:
    template <class Base> FakeFilter& Add(const std::wstring& name, std::vector<CMediaType> types)
    {
        HRESULT hr = S_OK;
        m_pins.push_back(std::make_unique<FakePin<Base>>(this, &m_lock, &hr, name, std::move(types)));
        return *this;
    }
    // Declared before m_pins, whose pins keep its address: members go in reverse order, so the
    // lock outlives the pins.
    CCritSec m_lock;
    std::vector<std::unique_ptr<CBasePin>> m_pins;
    std::map<IID, CComPtr<IUnknown>> m_answers;
};

// A filter that CoCreateInstance makes as the test sets it up.
inline ClassEntry FakeClass(REFCLSID clsid, std::function<void(FakeFilter&)> setUp, const std::wstring& name = L"Fake",
                            DWORD merit = 0, REFGUID category = GUID_NULL)
{
    const auto create = [=](IUnknown*, REFIID id, void** out) {
        auto* filter = new FakeFilter(clsid);
        // A new filter has a count of 0. The holder makes it 1, so a failed QueryInterface deletes
        // the filter on return, and a successful one leaves the caller's reference.
        const CComPtr<IBaseFilter> holder(filter);
        setUp(*filter);
        return holder->QueryInterface(id, out);
    };
    return {clsid, create, name, merit, category};
}

// A graph with named filters in it.
class TestGraph
{
public:
    TestGraph() { EXPECT_EQ(graph.CoCreateInstance(CLSID_FilterGraph), S_OK); }
    FakeFilter& Add(const std::wstring& name, REFCLSID clsid = GUID_NULL)
    {
        auto* filter = new FakeFilter(clsid);
        // The graph's reference keeps the filter alive, so the returned one is valid while the
        // filter stays in the graph. A name that is taken gives VFW_S_DUPLICATE_NAME and fails
        // here.
        EXPECT_EQ(graph->AddFilter(filter, name.c_str()), S_OK);
        return *filter;
    }
    void Connect(FakeFilter& from, int output, FakeFilter& to, int input)
    {
        EXPECT_EQ(graph->ConnectDirect(from.GetPin(output), to.GetPin(input), nullptr), S_OK);
    }
    // Names in alphabetical order.
    std::vector<std::wstring> Names() const
    {
        std::vector<std::wstring> names;
        CComPtr<IEnumFilters> filters;
        EXPECT_EQ(graph->EnumFilters(&filters), S_OK);
        for (CComPtr<IBaseFilter> filter; filters->Next(1, &filter, nullptr) == S_OK;)
        {
            FILTER_INFO info{};
            filter->QueryFilterInfo(&info);
            // QueryFilterInfo adds a reference to the graph, which would stay for good without
            // this.
            info.pGraph->Release();
            names.push_back(info.achName);
        }
        std::sort(names.begin(), names.end());
        return names;
    }

    CComPtr<IGraphBuilder> graph;
};
