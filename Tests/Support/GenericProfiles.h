// Generic profiles as a client makes them.
#pragma once

#include <KMTProfileProperties.h>
#include <KMTProfileValues.h>
#include <KMTProfiles.h>
#include <atlbase.h>

#include <gtest/gtest.h>

#include <string_view>
#include <utility>
#include <vector>

using Settings = std::vector<std::pair<const wchar_t*, CComVariant>>;

// A property that is in both lists stays in the result twice. MakeGenericProfile sets them in list
// order, so the value from the right-hand list is set last, behind defaults such as those of
// FilmAsSource.
inline Settings operator+(Settings settings, const Settings& more)
{
    settings.insert(settings.end(), more.begin(), more.end());
    return settings;
}

// A film in that container, at the source's size and rate.
inline Settings FilmAsSource(REFGUID container)
{
    // CComVariant copies the text, so the temporary string may go at the end of the statement. The
    // sizes become integers and the rate a double, which is why its zero is written 0.0.
    return {{KMTGeneralProperty::KDProfileType, GuidToText(container).c_str()},
            {KMTVideoProperty::Width, 0},
            {KMTVideoProperty::Height, 0},
            {KMTVideoProperty::FrameRate, 0.0}};
}

// Into the section that the name belongs to; streams are the first ones.
inline HRESULT SetProperty(IKMTranscoderProfileGeneric* profile, const wchar_t* property, const CComVariant& value)
{
    CComPtr<IKMProfilePropertyContainer> section;
    const std::wstring_view name(property);
    const HRESULT hr = name.starts_with(L"KMT.Audio")   ? profile->GetAudioStreamProperties(0, &section)
                       : name.starts_with(L"KMT.Video") ? profile->GetVideoStreamProperties(0, &section)
                                                        : profile->GetGeneralProperties(&section);
    EXPECT_EQ(hr, S_OK) << Utf8FromWide(property);
    // Without a section the failure of the getter goes back to the caller; the expectation above
    // has named the property by then.
    return section ? section->SetValue(CComBSTR(property), value) : hr;
}

inline CComPtr<IKMProfileFactoryGeneric> GenericProfileFactory()
{
    CComPtr<IKMProfileFactoryGeneric> factory;
    EXPECT_EQ(factory.CoCreateInstance(CLSID_KMProfileFactoryGeneric), S_OK);
    return factory;
}

inline CComPtr<IKMTranscoderProfileGeneric> MakeGenericProfile(const wchar_t* type, const Settings& settings = {})
{
    CComPtr<IKMTranscoderProfileGeneric> profile;
    EXPECT_EQ(GenericProfileFactory()->CreateProfile(CComBSTR(type), &profile), S_OK);
    // A setting that fails is reported with its name, and the ones behind it are still tried.
    for (const auto& [property, value] : settings)
        EXPECT_EQ(SetProperty(profile, property, value), S_OK) << Utf8FromWide(property);
    return profile;
}
