// How the profile wrapper's getters read either kind of profile.
#pragma once

#include "Interfaces/KMTProfileProperties.h"
#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <comutils.h>

namespace ProfileReading
{
using CComUtils::VariantCopyTo;
HRESULT VariantCopyTo(const VARIANT& value, double* out);

// The container that holds a generic profile's property: its name tells whether it is a general, video or audio one.
HRESULT GetSection(const CProfileWrapper& profile, const wchar_t* name, LONG audioStream,
                   IKMProfilePropertyContainer** ppSection);
// As it is stored.
HRESULT ReadProperty(const CProfileWrapper& profile, const wchar_t* name, LONG audioStream, CComVariant& value);
// Writes only on success.
template <class T> HRESULT ReadProperty(const CProfileWrapper& profile, const wchar_t* name, LONG audioStream, T* out)
{
    CComVariant value;
    KM_TRY(ReadProperty(profile, name, audioStream, value));
    return VariantCopyTo(value, out);
}

// False when the profile doesn't have the interface.
template <class T, class I>
bool AskField(IKMTranscoderProfile* pProfile, HRESULT (I::*getter)(T*), T* out, HRESULT* pResult)
{
    const CComQIPtr<I> typed(pProfile);
    if (typed)
        *pResult = (typed->*getter)(out);
    return typed.p != nullptr;
}
// From the one of these interfaces that a typed profile has; S_FALSE when it has none of them.
template <class T, class... Interfaces>
HRESULT ReadField([[maybe_unused]] IKMTranscoderProfile* pProfile, [[maybe_unused]] T* out,
                  HRESULT (Interfaces::*... getters)(T*))
{
    HRESULT hr = S_FALSE;
    static_cast<void>((AskField(pProfile, getters, out, &hr) || ...));
    return hr;
}

// Into the one of these interfaces that a typed profile has; false when it has none of them.
template <class T, class... Interfaces>
bool WriteField(IKMTranscoderProfile* pProfile, T value, HRESULT (Interfaces::*... setters)(T))
{
    const auto write = [&]<class I>(HRESULT (I::*setter)(T)) {
        const CComQIPtr<I> typed(pProfile);
        if (typed)
            (typed->*setter)(value);
        return typed.p != nullptr;
    };
    return (write(setters) || ...);
}

// An extension of a typed profile; E_FAIL when it isn't an object.
template <class I> HRESULT GetExtension(IKMTranscoderProfile* pProfile, const wchar_t* key, I** ppExtension)
{
    CComVariant extension;
    KM_TRY(pProfile->GetExtension(CComBSTR(key), &extension));
    return CComUtils::CopyVariantToComPointer(&extension, ppExtension);
}
template <class T, class I>
HRESULT ReadExtension(IKMTranscoderProfile* pProfile, const wchar_t* key, HRESULT (I::*getter)(T*), T* out)
{
    CComPtr<I> extension;
    KM_TRY(GetExtension(pProfile, key, &extension));
    return (extension->*getter)(out);
}

// The property of a generic profile, or the field of a typed one; the default when there is neither.
template <class T, class... Interfaces>
T ReadValue(const CProfileWrapper& profile, const wchar_t* name, LONG audioStream, T defaultValue,
            HRESULT (Interfaces::*... getters)(T*))
{
    T value = defaultValue;
    const HRESULT hr = profile.HasGenericProfile() ? ReadProperty(profile, name, audioStream, &value)
                                                   : ReadField(profile.GetOldProfile().p, &value, getters...);
    return SUCCEEDED(hr) ? value : defaultValue;
}
// Null when there is neither.
template <class... Interfaces>
CComBSTR ReadText(const CProfileWrapper& profile, const wchar_t* name, LONG audioStream,
                  HRESULT (Interfaces::*... getters)(BSTR*))
{
    CComBSTR text;
    text.Attach(ReadValue<BSTR>(profile, name, audioStream, nullptr, getters...));
    return text;
}

template <class T> T Lookup(const CComBSTR& name)
{
    return Dictionary::CKMTDictionary<T>::Lookup(name);
}
template <class T> T LookupOr(const CComBSTR& name, T absent)
{
    return name ? Lookup<T>(name) : absent;
}
} // namespace ProfileReading
