// The one implementation of all profile helpers.
#pragma once

#include "KMTTranscoder/ProfileHelpers/HelperClass.h"

#include <atlcom.h>

#include <map>
#include <memory>

namespace ProfileHelpers
{
// Has no lock: one thread uses it at a time.
class CKMTranscoderProfileHelperTemplate : public CComObjectRootEx<CComMultiThreadModel>,
                                           public IKMTranscoderProfileHelper
{
public:
    // Clients can query only for the helper interface; there is no CLSID here, and objects come
    // from CreateFormatHelper or, for extensions, from their parent.
    BEGIN_COM_MAP(CKMTranscoderProfileHelperTemplate)
    COM_INTERFACE_ENTRY(IKMTranscoderProfileHelper)
    END_COM_MAP()

    static HRESULT CreateFormatHelper(const HelperClass& helperClass, ProfileHelperKind kind,
                                      IKMTranscoderProfileHelper** ppHelper);

    HRESULT GetPropertyCount(LONG* pCount) override;
    HRESULT GetPropertyName(LONG index, BSTR* pName) override;
    // Ask for type and kind first: the typed getters below refuse a property of another type or
    // kind with E_INVALIDARG.
    HRESULT GetPropertyInfo(BSTR name, HelperValueType* pType, HelperRestrictionKind* pKind) override;
    HRESULT GetPropertyUnit(BSTR name, BSTR* pUnit) override;
    HRESULT GetDependencyCount(BSTR name, LONG* pCount) override;
    HRESULT GetDependencyName(BSTR name, LONG index, BSTR* pDependency) override;
    HRESULT GetLongRange(BSTR name, LONG* pMinimum, LONG* pMaximum, LONG* pStep) override;
    HRESULT GetDoubleRange(BSTR name, double* pMinimum, double* pMaximum, double* pStep) override;
    // Indexes from 0 to this count less one are the listed values. Some lists also answer indexes
    // beyond it.
    HRESULT GetValueCount(BSTR name, LONG* pCount) override;
    HRESULT GetStringValue(BSTR name, LONG index, BSTR* pValue) override;
    HRESULT GetLongValue(BSTR name, LONG index, LONG* pValue) override;
    HRESULT GetDoubleValue(BSTR name, LONG index, double* pValue) override;
    HRESULT GetGuidValue(BSTR name, LONG index, GUID* pValue) override;
    HRESULT GuidToString(GUID value, BSTR* pText) override;
    HRESULT StringToGuid(BSTR text, GUID* pValue) override;
    HRESULT GetBoolMode(BSTR name, HelperBoolMode* pMode) override;
    HRESULT GetExtensionCount(LONG* pCount) override;
    HRESULT GetExtensionKey(LONG index, BSTR* pKey) override;
    HRESULT GetExtensionHelper(BSTR key, IKMTranscoderProfileHelper** ppHelper) override;
    HRESULT GetExtensionInfo(BSTR key, BSTR* pProperty) override;
    HRESULT IsExtensionSupported(BSTR key, VARIANT_BOOL* pSupported) override;
    // With adjust, pValue is both input and output and comes back holding the value as adjusted.
    HRESULT SetValue(BSTR name, VARIANT* pValue, VARIANT_BOOL adjust) override;
    // Not a plain read: it can write a fitted value back to the profile.
    HRESULT GetValue(BSTR name, VARIANT* pValue) override;
    HRESULT SetProfile(IKMTranscoderProfile* pProfile) override;
    HRESULT GetProfile(IKMTranscoderProfile** ppProfile) override;

private:
    using ProfilePtr = CComPtr<IKMTranscoderProfile>;

    // Needs m_pClass to be set.
    HRESULT CreateDefaultProfileForHelper();
    // Call only for a class with a video part, as it dereferences that pointer unchecked.
    HRESULT ApplyHelperKind(ProfileHelperKind kind);
    HRESULT TakeProfile(IKMTranscoderProfile* pProfile);
    HRESULT TakeExtension(IKMTranscoderProfile* pProfile);
    HRESULT CollectExtensionHelpers();
    HRESULT CreateExtensionHelper(const wchar_t* key);
    bool IsInVideoPart(const wchar_t* extensionKey) const;

    // Null until a profile is taken, and for good in an extension helper whose class does not hold
    // one.
    IKMTranscoderProfile* Profile() const { return *m_profile; }
    // Made anew for each call, so a failure recorded in one does not carry over to the next.
    Settings GetSettings() { return {m_pOwner, Profile(), m_extra}; }
    const PropertyInfo* FindProperty(const wchar_t* name) const;
    // With a failure the restriction is what follows from the settings that could be read.
    HRESULT GetRestriction(const PropertyInfo& property, Restriction& restriction);
    HRESULT Store(const PropertyInfo& property, const Value& value);
    template <class T> HRESULT GetRange(BSTR name, HelperValueType type, T* pMinimum, T* pMaximum, T* pStep);
    template <class T> HRESULT GetListValue(BSTR name, HelperValueType type, LONG index, T* pValue);

    // Set right after creation and not owned. Classes are compared by address, so there must be
    // one object for each.
    const HelperClass* m_pClass = nullptr;
    // Decides in SetProfile whether a profile is taken whole or searched for one extension.
    bool m_isExtension = false;
    // Each helper has its own copy, because ApplyHelperKind may remove rows and dependencies from
    // it.
    PropertyTable m_properties;
    CComPtr<IUnknown> m_pOwner; // the typed interface of the profile or the extension; null when there is none
    // Extension helpers look at their parent's without keeping it: it expires with the parent.
    const std::shared_ptr<ProfilePtr> m_profile = std::make_shared<ProfilePtr>();
    // Set by CreateExtensionHelper alone; in a format helper it stays empty.
    std::weak_ptr<ProfilePtr> m_parentProfile;
    // Keyed by extension key. The map keeps the helpers alive, but a client that holds one can
    // outlive the parent, which is why the link back is weak.
    std::map<std::wstring, CComPtr<IKMTranscoderProfileHelper>> m_extensionHelpers;
    // Filled only for extensions of the video part, with the property that goes with each.
    std::map<std::wstring, std::wstring> m_extensionProperties;
    ExtraProfile m_extra;
};
} // namespace ProfileHelpers
