// Jobs for encoders, and what arrives of them.
#pragma once

#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"
#include "Support/GenericProfiles.h"
#include "Support/TypedProfiles.h"

#include <KMTProfiles.h>
#include <KavoEncoder.h>

#include <gtest/gtest.h>

#include <initializer_list>
#include <string>

// A generic profile with some settings.
inline CProfileWrapper Generic(const Settings& settings = {}, const wchar_t* type = KMT_PROFILETYPE_KAVODIGITAL_GENERIC)
{
    // The profile comes from MakeGenericProfile with the settings in it already; the wrapper is
    // built around that object.
    return CProfileWrapper(nullptr, MakeGenericProfile(type, settings));
}
inline CComPtr<IKMTranscoderProfileKavoDigital> Typed()
{
    return CComQIPtr<IKMTranscoderProfileKavoDigital>(TypedProfiles::Create(KMT_PROFILETYPE_KAVODIGITAL_GENERIC));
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
    // The assertion leaves the function on failure, since the rows below would call through a null
    // set.
    ASSERT_EQ(CComQIPtr<IObjectParamSet>(profile)->GetParamSet(&set, nullptr), S_OK);
    for (const Expected& row : rows)
    {
        // Names the row in failure messages. A null group gets a word of its own, as std::string
        // can't be built from null.
        SCOPED_TRACE(std::string(row.group ? row.group : "null") + " " + row.key);
        CComVariant value;
        EXPECT_EQ(set->GetValue(row.key, &value, row.group), row.value ? S_OK : S_FALSE);
        if (!row.value)
            continue;
        // Has to come before ChangeType, which overwrites the type: a VT_I4 of 5 becomes the
        // VT_BSTR "5".
        EXPECT_EQ(value.vt, row.type);
        EXPECT_EQ(value.ChangeType(VT_BSTR), S_OK);
        // A null BSTR counts as an empty string; EXPECT_STREQ would tell the two apart.
        EXPECT_STREQ(value.bstrVal ? value.bstrVal : L"", row.value);
    }
}
