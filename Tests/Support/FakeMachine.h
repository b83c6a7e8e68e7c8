// A system-information component that tells what the test says, for as long as the object lives.
#pragma once

#include "Support/Com.h"

#include <ClassTable.h>
#include <KavoServices.h>

// Registers a class for CLSID_SystemInformation whose objects list the given pairs of strings. The
// lambda keeps a copy of the pairs and gives one to each Component it makes, so a new Component
// starts at the first pair. A Component is its own enumerator: GetEntries hands out the same
// object and doesn't reset its position.
class FakeMachine
{
public:
    using Entries = std::vector<std::pair<std::wstring, std::wstring>>;
    explicit FakeMachine(const Entries& entries)
        : m_registration(ClassEntry{CLSID_SystemInformation, [entries](IUnknown*, REFIID id, void** out) {
                                        const auto component = Make<Component>();
                                        component->entries = entries;
                                        return component->QueryInterface(id, out);
                                    }})
    {
    }

private:
    struct Component : FakeObject<ISystemInformation, IEnumSystemInformationEntries>
    {
        HRESULT GetEntries(IEnumSystemInformationEntries** out) override
        {
            return CComPtr<IEnumSystemInformationEntries>(this).CopyTo(out);
        }
        HRESULT Next(ULONG, KDSystemInformationEntry* entry, ULONG* fetched) override
        {
            if (next == entries.size())
                return S_FALSE;
            *entry = {entries[next].first.data(), entries[next].second.data()};
            ++next;
            // One entry a call, whatever number is asked for. Its pointers lead into entries, so
            // they hold no longer than the component.
            return *fetched = 1, S_OK;
        }

        Entries entries;
        size_t next = 0;
    };

    ClassRegistration m_registration;
};
