// Typed profiles as a client makes and keeps them.
#pragma once

#include <KMTProfiles.h>
#include <atlbase.h>

#include <gtest/gtest.h>

namespace TypedProfiles
{
inline CComPtr<IKMTranscoderProfileFactory> Factory()
{
    CComPtr<IKMTranscoderProfileFactory> factory;
    EXPECT_EQ(factory.CoCreateInstance(CLSID_KMTranscoderProfileFactory), S_OK);
    return factory;
}

inline CComPtr<IKMTranscoderProfile> Create(const wchar_t* type)
{
    CComPtr<IKMTranscoderProfile> profile;
    EXPECT_EQ(Factory()->CreateProfile(CComBSTR(type), nullptr, &profile), S_OK);
    return profile;
}

// Hands back the result unchecked, so a test can also try XML that is refused. Pass an empty
// pointer, as its address is given away to be written over.
inline HRESULT Read(const wchar_t* type, const std::wstring& xml, CComPtr<IKMTranscoderProfile>& profile)
{
    return Factory()->CreateProfile(CComBSTR(type), CComBSTR(xml), &profile);
}

inline std::wstring Save(IKMTranscoderProfile* profile)
{
    CComBSTR type, xml;
    EXPECT_EQ(profile->GetXml(&type, &xml), S_OK);
    return xml.Text();
}

template <class T> CComPtr<T> Extension(IKMTranscoderProfile* profile, const wchar_t* key)
{
    CComVariant value;
    EXPECT_EQ(profile->GetExtension(CComBSTR(key), &value), S_OK);
    // Null, without a test failure, when the object lacks this interface. The new pointer has its
    // own reference, so it outlives the variant.
    return CComQIPtr<T>(value.punkVal);
}

// Changes the first match only: "b" for "a" in "aca" gives "bca". Without a match the test fails
// and the text comes back as it was.
inline std::wstring Replace(std::wstring text, std::wstring_view from, std::wstring_view to)
{
    const size_t at = text.find(from);
    EXPECT_NE(at, std::wstring::npos) << std::string(from.begin(), from.end());
    return at == std::wstring::npos ? text : text.replace(at, from.size(), to);
}
} // namespace TypedProfiles
