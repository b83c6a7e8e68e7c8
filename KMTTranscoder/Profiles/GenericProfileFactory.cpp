// Makes generic profiles for clients.
#include "KMTTranscoder/ObjectMap.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "KMTTranscoder/Profiles/GenericProfile.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <comutils.h>

#include <algorithm>
#include <ranges>

namespace
{
// Hands out generic transcoder profiles, set up from a type key or filled from an XML text, and
// lists the type keys that have one. Both ways of making a profile go through Create, which gives
// the object out only after it was filled. Counting and indexing walk the same filtered view of
// the target formats, so a client asks for the count first and then for each key below it.
auto GetFormats()
{
    // An index counts within this filtered view, not within the full table: if the second of four
    // formats has no generic profile, indexes 0, 1 and 2 give the first, third and fourth.
    return GetTargetFormats() | std::views::filter(&TargetFormat::HasGenericProfile);
}

// Has no state: any thread can use it.
class CKMProfileFactoryGeneric : public CComObjectRootEx<CComMultiThreadModel>,
                                 public CComCoClass<CKMProfileFactoryGeneric, &CLSID_KMProfileFactoryGeneric>,
                                 public IKMProfileFactoryGeneric
{
    BEGIN_COM_MAP(CKMProfileFactoryGeneric)
    COM_INTERFACE_ENTRY(IKMProfileFactoryGeneric)
    END_COM_MAP()

public:
    HRESULT CreateProfile(BSTR typeKey, IKMTranscoderProfileGeneric** ppProfile) override
    {
        if (!ppProfile)
            return E_INVALIDARG;
        *ppProfile = nullptr;
        VARIANT_BOOL supported = VARIANT_FALSE;
        if (!typeKey || FAILED(IsSupportedType(typeKey, &supported)) || !supported)
            return E_INVALIDARG;
        return Create(ppProfile, [typeKey](auto& profile) { return profile.Initialize(typeKey); });
    }

    HRESULT CreateProfileFromVariant(VARIANT, IKMTranscoderProfileGeneric** ppProfile) override
    {
        KM_OUT(ppProfile);
        return E_NOTIMPL;
    }

    HRESULT CreateProfileFromXml(BSTR xml, IKMTranscoderProfileGeneric** ppProfile) override
    {
        KM_OUT(ppProfile);
        if (!xml)
            return E_POINTER;
        return Create(ppProfile, [xml](auto& profile) { return profile.ReadGenericProfileXml(xml); });
    }

    HRESULT GetTypeCount(LONG* pCount) override
    {
        KM_OUT(pCount);
        *pCount = static_cast<LONG>(std::ranges::distance(GetFormats()));
        return S_OK;
    }

    HRESULT GetTypeKey(LONG index, BSTR* pTypeKey) override
    {
        auto formats = GetFormats();
        if (index < 0 || index >= std::ranges::distance(formats))
            return E_INVALIDARG;
        KM_OUT(pTypeKey);
        return CopyText(std::ranges::next(formats.begin(), index)->profileType, pTypeKey);
    }

    HRESULT IsSupportedType(BSTR typeKey, VARIANT_BOOL* pSupported) override
    {
        KM_OUT(pSupported);
        *pSupported = VARIANT_FALSE;
        if (!typeKey)
            return E_POINTER;
        // A type without a generic profile is an answer, not a failure: S_OK with VARIANT_FALSE.
        // So CreateProfile has to test both the result and the flag.
        if (FindTargetFormat(typeKey).HasGenericProfile())
            *pSupported = VARIANT_TRUE;
        return S_OK;
    }

private:
    template <class Fill> static HRESULT Create(IKMTranscoderProfileGeneric** ppProfile, const Fill& fill)
    {
        CComPtr<CComObject<CKMTranscoderProfileGeneric>> profile;
        KM_TRY(CComUtils::CreateComObject<CKMTranscoderProfileGeneric>(&profile));
        // If filling fails, the smart pointer drops the half-filled object and *ppProfile is not
        // written here.
        KM_TRY(fill(*profile));
        *ppProfile = profile.Detach();
        return S_OK;
    }
};
} // namespace

HRESULT CreateKMProfileFactoryGeneric(void* pOuter, REFIID id, void** out)
{
    return CKMProfileFactoryGeneric::_CreatorClass::CreateInstance(pOuter, id, out);
}
