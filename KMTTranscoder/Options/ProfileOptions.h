// The encoder profile of an item, typed or generic.
#pragma once

#include "Interfaces/KMTItems.h"
#include "Interfaces/KMTOptions.h"
#include "Interfaces/KMTProfiles.h"
#include "KMTTranscoder/Options/OptionObject.h"
#include "Runtime/LockedValue.h"

#include <functional>
#include <vector>

class COptionContainer;

// The profile types that an item accepts, in the order they were added.
class CProfileTypes
{
public:
    HRESULT Add(const wchar_t* type);
    HRESULT GetCount(LONG* pCount) const;
    HRESULT GetKey(LONG index, BSTR* pType) const;
    // By character, case too; null is empty.
    bool Contains(BSTR type) const;

private:
    std::vector<CComBSTR> m_types;
};

class COptionGenericProfile : public COptionObject<IKMTranscoderOptionGenericProfile>, public IOwnedOption
{
public:
    HRESULT GetProfile(IKMTranscoderProfileGeneric** ppProfile) override;
    HRESULT SetProfile(IKMTranscoderProfileGeneric* pProfile) override;
    HRESULT GetProfileTypeCount(LONG* pCount) override { return m_types.GetCount(pCount); }
    HRESULT GetProfileTypeKey(LONG index, BSTR* pType) override { return m_types.GetKey(index, pType); }
    HRESULT IsSupportedType(BSTR type, VARIANT_BOOL* pSupported) override;

    HRESULT AddSupportedType(const wchar_t* type) { return m_types.Add(type); }
    HRESULT SetDefaultType(const wchar_t* type);
    // Called by SetProfile once the new profile is stored; its result becomes SetProfile's.
    using ChangeCallback = std::function<HRESULT(IKMTranscoderProfileGeneric*)>;
    void SetChangeCallback(ChangeCallback callback) { m_onChange.Set(std::move(callback)); }
    void ReleaseOwner() override { m_onChange.Set(nullptr); }

private:
    CProfileTypes m_types;
    CComBSTR m_defaultType;
    CComPtr<IKMTranscoderProfileGeneric> m_pProfile;
    COwnerLink<ChangeCallback> m_onChange;
};

class COptionSetEncoderProfile : public COptionObject<IKMTranscoderOptionSetEncoderProfile>
{
public:
    HRESULT GetProfileTypeCount(LONG* pCount) override { return m_types.GetCount(pCount); }
    HRESULT GetProfileTypeKey(LONG index, BSTR* pType) override { return m_types.GetKey(index, pType); }
    HRESULT CreateDefaultProfile(BSTR type, IKMTranscoderProfile** ppProfile) override;
    HRESULT GetProfile(IKMTranscoderProfile** ppProfile) override;
    HRESULT IsSetProfileSupported(VARIANT_BOOL* pSupported) override { return Get(VARIANT_TRUE, pSupported); }
    HRESULT IsSupportedProfile(IKMTranscoderProfile* pProfile, VARIANT_BOOL* pSupported) override;
    HRESULT CreateValidProfileFromProfile(IKMTranscoderProfile* pProfile,
                                          IKMTranscoderProfile** ppValidProfile) override;
    HRESULT SetProfile(IKMTranscoderProfile* pProfile) override;

    HRESULT AddSupportedType(const wchar_t* type) { return m_types.Add(type); }
    HRESULT SelectDefaultProfile(BSTR type);

protected:
    // E_INVALIDARG for a profile of a type that the item doesn't accept.
    HRESULT CheckProfile(IKMTranscoderProfile* pProfile);

    CComPtr<IKMTranscoderProfile> m_pProfile;

private:
    CProfileTypes m_types;
};

// The one profile that a list item uses, of either kind: setting one clears the other.
struct ProfilePair
{
    CComPtr<IKMTranscoderProfile> typed;
    CComPtr<IKMTranscoderProfileGeneric> generic;
};
using CChosenProfile = CLockedValue<ProfilePair>;

class COptionGenericProfileEx : public COptionGenericProfile
{
public:
    HRESULT GetProfile(IKMTranscoderProfileGeneric** ppProfile) override;
    HRESULT SetProfile(IKMTranscoderProfileGeneric* pProfile) override;

    void SetChosenProfile(CChosenProfile* chosen) { m_chosen.Set(chosen); }
    void ReleaseOwner() override;

private:
    COwnerLink<CChosenProfile*> m_chosen;
};

class COptionSetEncoderProfileEx : public COptionSetEncoderProfile, public IOwnedOption
{
public:
    HRESULT CreateValidProfileFromProfile(IKMTranscoderProfile* pProfile,
                                          IKMTranscoderProfile** ppValidProfile) override;
    // Also adds or removes the hardware-acceleration option of the KavoDigital encoder.
    HRESULT SetProfile(IKMTranscoderProfile* pProfile) override;

    // Makes a copy of a profile that fits the item's source.
    using Validation = std::function<HRESULT(IKMTranscoderProfile*, IKMTranscoderProfile**)>;
    void SetValidation(Validation validation) { m_validation.Set(std::move(validation)); }
    // Both belong to the item.
    void SetItem(COptionContainer* options, CChosenProfile* chosen) { m_item.Set({options, chosen}); }
    void ReleaseOwner() override;

private:
    struct Item
    {
        COptionContainer* options = nullptr;
        CChosenProfile* chosen = nullptr;
        explicit operator bool() const { return options && chosen; }
    };
    COwnerLink<Item> m_item;
    COwnerLink<Validation> m_validation;
};
