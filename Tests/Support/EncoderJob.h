// Jobs for encoders, and what arrives of them.
#pragma once

#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"

#include <KMTProfiles.h>
#include <KavoEncoder.h>

#include <gtest/gtest.h>

#include <vector>

using Settings = std::vector<std::pair<const wchar_t*, const wchar_t*>>;
// A generic profile with some settings.
inline CProfileWrapper Generic(const Settings& settings = {}, const wchar_t* type = KMT_PROFILETYPE_KAVODIGITAL_GENERIC)
{
    CProfileWrapper profile;
    CComPtr<IKMProfileFactoryGeneric> factory;
    EXPECT_EQ(factory.CoCreateInstance(CLSID_KMProfileFactoryGeneric), S_OK);
    EXPECT_EQ(factory->CreateProfile(CComBSTR(type), &profile.m_pGenericProfile), S_OK);
    CComPtr<IKMProfilePropertyContainer> general, video, audio;
    profile.m_pGenericProfile->GetGeneralProperties(&general);
    profile.m_pGenericProfile->GetVideoStreamProperties(0, &video);
    profile.m_pGenericProfile->GetAudioStreamProperties(0, &audio);
    for (const auto& [name, value] : settings)
    {
        const std::wstring_view property(name);
        const auto& section = property.starts_with(L"KMT.Audio")   ? audio
                              : property.starts_with(L"KMT.Video") ? video
                                                                   : general;
        EXPECT_EQ(section->SetValue(CComBSTR(name), CComVariant(value)), S_OK) << Utf8FromWide(name);
    }
    return profile;
}
inline CComPtr<IKMTranscoderProfileKavoDigital> Typed()
{
    CComPtr<IKMTranscoderProfileFactory> factory;
    CComPtr<IKMTranscoderProfile> profile;
    EXPECT_EQ(factory.CoCreateInstance(CLSID_KMTranscoderProfileFactory), S_OK);
    EXPECT_EQ(factory->CreateProfile(CComBSTR(KMT_PROFILETYPE_KAVODIGITAL_GENERIC), nullptr, &profile), S_OK);
    return CComQIPtr<IKMTranscoderProfileKavoDigital>(profile);
}

// A parameter of an encoder profile.
struct Expected
{
    const char* group;
    const char* key;
    VARTYPE type;
    const wchar_t* value; // null: the key is missing
};
inline void ExpectParameters(IUnknown* profile, std::initializer_list<Expected> rows)
{
    CComPtr<IParamSet> set;
    ASSERT_EQ(CComQIPtr<IObjectParamSet>(profile)->GetParamSet(&set, nullptr), S_OK);
    for (const Expected& row : rows)
    {
        SCOPED_TRACE(std::string(row.group ? row.group : "null") + " " + row.key);
        CComVariant value;
        EXPECT_EQ(set->GetValue(row.key, &value, row.group), row.value ? S_OK : S_FALSE);
        if (!row.value)
            continue;
        EXPECT_EQ(value.vt, row.type);
        EXPECT_EQ(value.ChangeType(VT_BSTR), S_OK);
        EXPECT_STREQ(value.bstrVal ? value.bstrVal : L"", row.value);
    }
}
