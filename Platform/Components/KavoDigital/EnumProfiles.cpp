// The profile enumerator.
#include "Profile.h"

#include "DirectShow/Objects.h"

#include <ClassTable.h>

#include <algorithm>

namespace Encoder
{
namespace
{
constexpr GUID StandardView = "{DE98ECE5-6D19-48A3-9CEE-DF186C57E0F8}"_guid;

// Holds the list that the last Open made; until then it is empty, and GetCount gives 0. Create
// works even so, because it falls back on the shipped profiles.
class EnumProfiles : public CComObjectRoot, public IEnumProfiles, public IEnumProfilesView
{
public:
    BEGIN_COM_MAP(EnumProfiles)
    COM_INTERFACE_ENTRY(IEnumProfiles)
    COM_INTERFACE_ENTRY(IEnumProfilesView)
    END_COM_MAP()

    // Every enumerator makes the shipped profiles, one with a file first those of the file.
    HRESULT Create(REFGUID id, IKDProfile** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            ProfilePtr opened;
            {
                // The lock covers only the search. The pointer copied here keeps the profile alive
                // if another thread calls Open and swaps the list before the clone is made.
                const ObjectLock lock(this);
                const auto found =
                    std::ranges::find_if(m_profiles, [&](const ProfilePtr& profile) { return profile->id == id; });
                if (found != m_profiles.end())
                    opened = *found;
            }
            // The caller gets a copy, so changes to it don't reach the list. GetItem, in contrast,
            // hands out the listed object itself.
            if (opened)
                return opened->Clone(out);
            const ProfilePtr made = MakeShippedProfile(id);
            return made ? made.QueryInterface(out) : E_INVALIDARG;
        });
    }
    HRESULT Open(BSTR path) override
    {
        return Guarded([&] {
            std::vector<ProfilePtr> profiles;
            HRESULT hr = S_OK;
            if (path)
                hr = ReadProfileFile(path, &profiles);
            else
                profiles = MakeShippedProfiles();
            // Reading is done before the lock is taken, so other calls don't wait for the file.
            // The swap happens whatever the result was: after a failure the list holds what the
            // reading left in the vector. The old profiles are released after the lock, as the
            // vector was declared before it.
            const ObjectLock lock(this);
            m_profiles.swap(profiles);
            return hr;
        });
    }
    HRESULT GetCount(LONG* count) override
    {
        if (!count)
            return E_POINTER;
        const ObjectLock lock(this);
        *count = static_cast<LONG>(m_profiles.size());
        return S_OK;
    }
    HRESULT GetItem(LONG index, IKDProfile** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        const ObjectLock lock(this);
        // Indexes run from 0, so in a list of three, 2 is the last and 3 is refused.
        if (index < 0 || static_cast<size_t>(index) >= m_profiles.size())
            return E_INVALIDARG;
        return m_profiles[static_cast<size_t>(index)].QueryInterface(out);
    }
    HRESULT SetViewGuid(REFGUID view) override { return view == StandardView ? S_OK : E_INVALIDARG; }

private:
    std::vector<ProfilePtr> m_profiles;
};

const ClassRegistration registration({KavoDigital::CLSID_KavoDigital_EnumProfiles, CreateComponent<EnumProfiles>,
                                      L"Encoder profiles"});
} // namespace
} // namespace Encoder
