// The profile database of the MP4/AVC/HEVC encoder.
#include "KMTTranscoder/Helper/EncoderCapabilities/KDProfiles.h"

#include "Runtime/KMRuntimeLogger.h"

#include <algorithm>

namespace KDHelper
{
namespace
{
constexpr GUID ProfileView = "{DE98ECE5-6D19-48A3-9CEE-DF186C57E0F8}"_guid;
}

KDProfiles& GetKDProfiles()
{
    static KDProfiles profiles;
    // The initializer of a local static runs once, and other threads wait for it, so no caller
    // gets the database before Init has returned.
    [[maybe_unused]] static const bool isFilled = (profiles.Init(), true);
    return profiles;
}

void KDProfiles::Clear()
{
    m_entries.clear();
    m_bChanged = true;
}

// An entry for each place, also where the encoder doesn't deliver a profile.
HRESULT KDProfiles::AddEntries(IEnumProfiles* pEnumProfiles)
{
    LONG count = 0;
    // Only a failure of GetCount reaches the caller. A place whose profile can't be fetched still
    // gets its entry, with a null profile and a zero id, which keeps the entries in step with the
    // encoder's indexes.
    const HRESULT hr = pEnumProfiles->GetCount(&count);
    for (LONG i = 0; i < count; ++i)
    {
        KDProfileEntry entry;
        entry.enumerator = pEnumProfiles;
        if (SUCCEEDED(pEnumProfiles->GetItem(i, &entry.profile)) && entry.profile)
            entry.profile->GetId(&entry.id);
        m_entries.push_back(std::move(entry));
    }
    return hr;
}

void KDProfiles::Init()
{
    // LoadProfilesFromFile calls this with the lock already held, so the lock has to be
    // re-entrant.
    const std::lock_guard guard(m_lock);
    Clear();
    CComPtr<IEnumProfiles> pEnumProfiles;
    CComPtr<IEnumProfilesView> pEnumProfilesView;
    HRESULT hr = KM_CALL(pEnumProfiles.CoCreateInstance(KavoDigital::CLSID_KavoDigital_EnumProfiles));
    if (SUCCEEDED(hr))
        hr = KM_CALL(pEnumProfiles.QueryInterface(&pEnumProfilesView));
    if (SUCCEEDED(hr))
        hr = KM_CALL(pEnumProfilesView->SetViewGuid(ProfileView));
    if (SUCCEEDED(hr))
        hr = KMRuntimeLogger::CheckCall(pEnumProfiles->Open(nullptr), L"pEnumProfiles->Open()");
    if (SUCCEEDED(hr))
        AddEntries(pEnumProfiles);
    // Clear has set this already, but a consumer may have reset the flag, which needs no lock,
    // while the entries were still being read.
    m_bChanged = true;
}

HRESULT KDProfiles::LoadProfilesFromFile(const BSTR& bstrExtraProfilePathName, bool keepStandard)
{
    const std::lock_guard guard(m_lock);
    if (!SysStringLen(bstrExtraProfilePathName))
        return E_INVALIDARG;
    // From here on the old entries are gone, even if the file can't be opened; an empty path has
    // returned before that. Standard profiles come first, so a lookup by id prefers them to a
    // profile of the file with the same id.
    Clear();
    if (keepStandard)
        Init();
    CComPtr<IEnumProfiles> pEnumProfilesExtra;
    HRESULT hr = KM_CALL(pEnumProfilesExtra.CoCreateInstance(KavoDigital::CLSID_KavoDigital_EnumProfiles));
    if (SUCCEEDED(hr))
        hr = KM_CALL(pEnumProfilesExtra->Open(bstrExtraProfilePathName));
    if (SUCCEEDED(hr))
        hr = AddEntries(pEnumProfilesExtra);
    m_bChanged = true;
    return hr;
}

HRESULT KDProfiles::CreateProfile(REFGUID id, IKDProfile** ppKDProfile)
{
    const std::lock_guard guard(m_lock);
    const auto it = std::ranges::find(m_entries, id, &KDProfileEntry::id);
    if (it != m_entries.end())
    {
        CComPtr<IKDProfile> pProfile;
        HRESULT hr =
            KMRuntimeLogger::CheckCall(it->enumerator->Create(id, &pProfile), L"it->pEnum->Create(guid, &pProfile)");
        // The caller gets a clone of the newly made profile and owns that reference. If Create or
        // Clone fails, the result is E_UNEXPECTED, as for an unknown id.
        if (SUCCEEDED(hr))
            hr = KM_CALL(pProfile->Clone(ppKDProfile));
        if (SUCCEEDED(hr))
            return S_OK;
    }
    KM_LOG(Error, L"Profile not found with given ID %s", KMRuntimeLogger::ToLogString(id));
    return E_UNEXPECTED;
}

CComPtr<IKDProfile> KDProfiles::FindProfile(REFGUID id)
{
    const std::lock_guard guard(m_lock);
    const auto found = std::ranges::find(m_entries, id, &KDProfileEntry::id);
    // Null means an unknown id or an entry without a profile. The returned pointer holds its own
    // reference, so it outlives a later Clear.
    return found == m_entries.end() ? nullptr : found->profile;
}

CComPtr<IKDProfile> KDProfiles::GetProfile(int index)
{
    const std::lock_guard guard(m_lock);
    return index < 0 || index >= GetCount() ? nullptr : m_entries[static_cast<size_t>(index)].profile;
}

int KDProfiles::GetCount()
{
    const std::lock_guard guard(m_lock);
    return static_cast<int>(m_entries.size());
}

GUID KDProfiles::FindProfileIdByName(BSTR name)
{
    const std::lock_guard guard(m_lock);
    for (const KDProfileEntry& entry : m_entries)
    {
        CComBSTR profileName;
        const bool isNamed = entry.profile && SUCCEEDED(entry.profile->GetName(&profileName));
        // Compares with case, by the user's locale; the first match wins.
        if (!entry.profile || VarBstrCmp(profileName, name, LOCALE_USER_DEFAULT, 0) != VARCMP_EQ)
            continue;
        GUID id = GUID_NULL;
        if (isNamed)
            entry.profile->GetId(&id);
        return id;
    }
    return GUID_NULL;
}

GUID KDProfiles::GetProfileId(int index)
{
    const std::lock_guard guard(m_lock);
    return index < 0 || index >= GetCount() ? GUID_NULL : m_entries[static_cast<size_t>(index)].id;
}

void KDProfiles::GetProfileIds(std::set<GUID>& ids)
{
    const std::lock_guard guard(m_lock);
    // Adds to what the set holds. Equal ids merge, so the set can end up smaller than GetCount().
    for (const KDProfileEntry& entry : m_entries)
        ids.insert(entry.id);
}
} // namespace KDHelper
