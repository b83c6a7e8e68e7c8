/*
 * Holds the encoder profile that a client picks for an item, typed or generic. A client's profile
 * is stored after its type is found in the option's list. The generic option makes its default on
 * the first read, while the typed one has no profile until SelectDefaultProfile or SetProfile
 * stores one. The Ex classes also record the choice in a pair that belongs to the item, reached
 * through owner links, so choosing fails once ReleaseOwner has cut them. The type lists and the
 * default type are used without a common lock, so they have to be filled before clients get the
 * option.
 */
#include "KMTTranscoder/Options/ProfileOptions.h"

#include "KMTTranscoder/Options/OptionContainer.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "Runtime/Foundation.h"

#include <comutils.h>

#include <algorithm>

HRESULT CProfileTypes::Add(const wchar_t* type)
try
{
    if (!type)
        return E_POINTER;
    // Copying the text throws when memory runs out; the function is a try block for that, and
    // KM_END_METHOD supplies the handler.
    m_types.emplace_back(type);
    return S_OK;
}
KM_END_METHOD

HRESULT CProfileTypes::GetCount(LONG* pCount) const
{
    if (!pCount)
        return E_POINTER;
    *pCount = static_cast<LONG>(m_types.size());
    return S_OK;
}

HRESULT CProfileTypes::GetKey(LONG index, BSTR* pType) const
{
    // With two types, the keys 0 and 1 pass and 2 is refused.
    if (index < 0 || index >= static_cast<LONG>(m_types.size()))
        return E_INVALIDARG;
    return m_types[index].CopyTo(pType);
}

bool CProfileTypes::Contains(BSTR type) const
{
    return std::ranges::any_of(m_types, [&](const CComBSTR& known) { return IsEqualString(known, type); });
}

HRESULT COptionGenericProfile::GetProfile(IKMTranscoderProfileGeneric** ppProfile)
{
    if (!ppProfile)
        return E_POINTER;
    *ppProfile = nullptr;
    const ObjectLock lock(this);
    // The lock is held from this test until the new profile is stored, so two first readers can't
    // each make one. Later reads get the same object until SetProfile replaces it.
    if (!m_pProfile)
    {
        CComPtr<IKMProfileFactoryGeneric> factory;
        HRESULT hr = factory.CoCreateInstance(CLSID_KMProfileFactoryGeneric);
        if (SUCCEEDED(hr))
            hr = factory->CreateProfile(m_defaultType, &m_pProfile);
        if (FAILED(hr))
            return hr;
    }
    return m_pProfile.CopyTo(ppProfile);
}

HRESULT COptionGenericProfile::SetProfile(IKMTranscoderProfileGeneric* pProfile)
{
    if (!pProfile)
        return E_POINTER;
    CComBSTR type;
    // A profile that can't name its type is refused like one of an unaccepted type.
    if (FAILED(pProfile->GetType(&type)) || !m_types.Contains(type))
        return E_INVALIDARG;
    HRESULT hr = Set(m_pProfile, CComPtr<IKMTranscoderProfileGeneric>(pProfile));
    // Without a callback, Use fails, but its result is dropped and hr keeps the S_OK from Set.
    // With one, hr becomes the callback's result; the profile stays stored even if that is a
    // failure.
    m_onChange.Use([&](const ChangeCallback& onChange) { return hr = onChange(pProfile); });
    return hr;
}

// An unaccepted type is an answer, not an error: S_OK with VARIANT_FALSE.
HRESULT COptionGenericProfile::IsSupportedType(BSTR type, VARIANT_BOOL* pSupported)
{
    if (!pSupported)
        return E_POINTER;
    *pSupported = VARIANT_FALSE;
    if (!type)
        return E_POINTER;
    if (m_types.Contains(type))
        *pSupported = VARIANT_TRUE;
    return S_OK;
}

HRESULT COptionGenericProfile::SetDefaultType(const wchar_t* type)
try
{
    if (!type)
        return E_POINTER;
    m_defaultType = type;
    return S_OK;
}
KM_END_METHOD

HRESULT COptionSetEncoderProfile::CreateDefaultProfile(BSTR type, IKMTranscoderProfile** ppProfile)
{
    if (!ppProfile)
        return E_POINTER;
    *ppProfile = nullptr;
    if (!type)
        return E_POINTER;
    CComPtr<IKMTranscoderProfileFactory> factory;
    const HRESULT hr = factory.CoCreateInstance(CLSID_KMTranscoderProfileFactory);
    return FAILED(hr) ? hr : factory->CreateProfile(type, nullptr, ppProfile);
}

HRESULT COptionSetEncoderProfile::GetProfile(IKMTranscoderProfile** ppProfile)
{
    return GetObject(m_pProfile, ppProfile);
}

HRESULT COptionSetEncoderProfile::IsSupportedProfile(IKMTranscoderProfile* pProfile, VARIANT_BOOL* pSupported)
{
    if (!pSupported)
        return E_POINTER;
    *pSupported = VARIANT_FALSE;
    if (!pProfile)
        return E_POINTER;
    CComBSTR type;
    const HRESULT hr = pProfile->GetType(&type);
    if (SUCCEEDED(hr) && m_types.Contains(type))
        *pSupported = VARIANT_TRUE;
    return hr;
}

HRESULT COptionSetEncoderProfile::CheckProfile(IKMTranscoderProfile* pProfile)
{
    if (!pProfile)
        return E_POINTER;
    VARIANT_BOOL supported = VARIANT_FALSE;
    const HRESULT hr = IsSupportedProfile(pProfile, &supported);
    // The flag is set only if the type was read and found in the list, so a failed GetType also
    // ends as E_INVALIDARG.
    return supported ? hr : E_INVALIDARG;
}

HRESULT COptionSetEncoderProfile::CreateValidProfileFromProfile(IKMTranscoderProfile*, IKMTranscoderProfile**)
{
    // This class has no validation function to fit a profile with; COptionSetEncoderProfileEx adds
    // one.
    return E_NOTIMPL;
}

HRESULT COptionSetEncoderProfile::SetProfile(IKMTranscoderProfile* pProfile)
{
    const HRESULT hr = CheckProfile(pProfile);
    return FAILED(hr) ? hr : Set(m_pProfile, CComPtr<IKMTranscoderProfile>(pProfile));
}

// Stores the new profile without comparing its type with the list, and touches neither the item's
// pair nor its options, even in the Ex class. If creation fails, the old profile stays.
HRESULT COptionSetEncoderProfile::SelectDefaultProfile(BSTR type)
{
    CComPtr<IKMTranscoderProfile> profile;
    const HRESULT hr = CreateDefaultProfile(type, &profile);
    return FAILED(hr) ? hr : Set(m_pProfile, std::move(profile));
}

HRESULT COptionGenericProfileEx::GetProfile(IKMTranscoderProfileGeneric** ppProfile)
{
    if (!ppProfile)
        return E_POINTER;
    *ppProfile = nullptr;
    // Reading counts as choosing: the returned profile goes into the item's pair and the typed one
    // there is cleared. The link stays locked throughout, so the owner can't take the pair away in
    // between.
    return m_chosen.Use([&](CChosenProfile* chosen) {
        const HRESULT hr = COptionGenericProfile::GetProfile(ppProfile);
        if (SUCCEEDED(hr))
            chosen->Set({nullptr, *ppProfile});
        return hr;
    });
}

HRESULT COptionGenericProfileEx::SetProfile(IKMTranscoderProfileGeneric* pProfile)
{
    return m_chosen.Use([&](CChosenProfile* chosen) {
        const HRESULT hr = COptionGenericProfile::SetProfile(pProfile);
        // The base call includes the change callback, so a failing callback leaves the pair as it
        // was.
        if (SUCCEEDED(hr))
            chosen->Set({nullptr, pProfile});
        return hr;
    });
}

void COptionGenericProfileEx::ReleaseOwner()
{
    COptionGenericProfile::ReleaseOwner();
    m_chosen.Set(nullptr);
}

HRESULT COptionSetEncoderProfileEx::CreateValidProfileFromProfile(IKMTranscoderProfile* pProfile,
                                                                  IKMTranscoderProfile** ppValidProfile)
{
    if (!ppValidProfile)
        return E_POINTER;
    *ppValidProfile = nullptr;
    const HRESULT hr = CheckProfile(pProfile);
    if (FAILED(hr))
        return hr;
    return m_validation.Use([&](const Validation& validate) { return validate(pProfile, ppValidProfile); });
}

HRESULT COptionSetEncoderProfileEx::SetProfile(IKMTranscoderProfile* pProfile)
{
    HRESULT hr = CheckProfile(pProfile);
    if (FAILED(hr))
        return hr;
    return m_item.Use([&](const Item& item) {
        // Clears the generic profile in the pair. This comes before the option changes below and
        // isn't undone if they fail.
        item.chosen->Set({pProfile, nullptr});
        CComBSTR type;
        hr = pProfile->GetType(&type);
        // If GetType failed, type is still null and doesn't match, so the option is removed and hr
        // carries the failure to the caller.
        if (!IsEqualString(type, KMT_PROFILETYPE_KAVODIGITAL_GENERIC))
            item.options->RemoveOption(KMT_OPTION_KAVODIGITAL_HWA);
        else if (SUCCEEDED(hr) && !item.options->HasOption(KMT_OPTION_KAVODIGITAL_HWA))
        {
            CComPtr<IUnknown> acceleration;
            hr = CComUtils::CreateComObject<COptionKDHWA>(&acceleration);
            if (SUCCEEDED(hr))
                hr = item.options->AddOptionFromObject(KMT_OPTION_KAVODIGITAL_HWA, acceleration);
        }
        // Runs whatever hr holds, so that the stored profile agrees with the pair set above.
        Set(m_pProfile, CComPtr<IKMTranscoderProfile>(pProfile));
        return hr;
    });
}

void COptionSetEncoderProfileEx::ReleaseOwner()
{
    // An empty Item tests false, so SetProfile fails from here on, while GetProfile still returns
    // the last stored profile.
    m_item.Set({});
    m_validation.Set(nullptr);
}
