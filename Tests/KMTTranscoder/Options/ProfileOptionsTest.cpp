#include "KMTTranscoder/Options/ProfileOptions.h"

#include "KMTTranscoder/Options/OptionContainer.h"
#include "Support/Com.h"
#include "Support/GenericProfiles.h"

namespace
{
class TypedProfile : public FakeObject<IKMTranscoderProfile>
{
public:
    HRESULT GetXml(BSTR*, BSTR*) override { return E_NOTIMPL; }
    HRESULT GetType(BSTR* pType) override { return CComBSTR(type).CopyTo(pType); }
    HRESULT GetExtensionCount(LONG*) override { return E_NOTIMPL; }
    HRESULT GetExtensionKey(LONG, BSTR*) override { return E_NOTIMPL; }
    HRESULT GetExtension(BSTR, VARIANT*) override { return E_NOTIMPL; }
    HRESULT CloneProfile(IKMTranscoderProfile**) override { return E_NOTIMPL; }

    std::wstring type;
};

CComPtr<CComObject<TypedProfile>> MakeProfile(const wchar_t* type)
{
    auto profile = Make<TypedProfile>();
    profile->type = type;
    return profile;
}
} // namespace

TEST(GenericProfileOption, MakesTheDefaultProfileOnce)
{
    const auto option = Make<COptionGenericProfile>();
    CComPtr<IKMTranscoderProfileGeneric> first, second;
    EXPECT_TRUE(FAILED(option->GetProfile(&first)));
    EXPECT_EQ(first.p, nullptr);
    option->SetDefaultType(KMT_PROFILETYPE_AUDIO_WAVE);
    ASSERT_EQ(option->GetProfile(&first), S_OK);
    ASSERT_EQ(option->GetProfile(&second), S_OK);
    EXPECT_EQ(first.p, second.p);
    EXPECT_EQ(Text([&](BSTR* out) { return first->GetType(out); }), KMT_PROFILETYPE_AUDIO_WAVE);
}

TEST(GenericProfileOption, TakesAcceptedTypesAndTellsItsOwner)
{
    const auto option = Make<COptionGenericProfile>();
    const auto wave = MakeGenericProfile(KMT_PROFILETYPE_AUDIO_WAVE);
    EXPECT_EQ(option->SetProfile(wave), E_INVALIDARG);
    option->AddSupportedType(KMT_PROFILETYPE_AUDIO_WAVE);
    EXPECT_EQ(option->SetProfile(wave), S_OK);

    IKMTranscoderProfileGeneric* told = nullptr;
    option->SetChangeCallback([&](IKMTranscoderProfileGeneric* profile) {
        told = profile;
        return E_ABORT;
    });
    EXPECT_EQ(option->SetProfile(wave), E_ABORT);
    EXPECT_EQ(told, wave.p);

    std::wstring otherCase(KMT_PROFILETYPE_AUDIO_WAVE);
    otherCase[0] = L'k';
    VARIANT_BOOL supported = VARIANT_TRUE;
    EXPECT_EQ(option->IsSupportedType(CComBSTR(otherCase), &supported), S_OK);
    EXPECT_EQ(supported, VARIANT_FALSE);
    EXPECT_EQ(option->GetProfileTypeKey(1, nullptr), E_INVALIDARG);
}

TEST(ListItemProfile, IsOneOfBothKinds)
{
    CChosenProfile chosen;
    const auto options = Make<COptionContainer>();
    const auto typed = Make<COptionSetEncoderProfileEx>();
    const auto generic = Make<COptionGenericProfileEx>();
    const auto kavoDigital = MakeProfile(KMT_PROFILETYPE_KAVODIGITAL_GENERIC);
    typed->AddSupportedType(KMT_PROFILETYPE_KAVODIGITAL_GENERIC);
    typed->AddSupportedType(KMT_PROFILETYPE_AUDIO_MP3);
    EXPECT_EQ(typed->SetProfile(kavoDigital), E_POINTER);
    options->AddOptionFromObject(KMT_OPTION_SETENCODERPROFILE, typed);
    options->AddOptionFromObject(KMT_OPTION_GENERICPROFILE, generic);
    typed->SetItem(options, &chosen);
    generic->SetChosenProfile(&chosen);

    EXPECT_EQ(typed->SetProfile(kavoDigital), S_OK);
    EXPECT_EQ(typed->SetProfile(kavoDigital), S_OK);
    EXPECT_EQ(chosen.Get().typed.p, kavoDigital.p);
    EXPECT_TRUE(options->HasOption(KMT_OPTION_KAVODIGITAL_HWA));
    EXPECT_EQ(typed->SetProfile(MakeProfile(KMT_PROFILETYPE_AUDIO_AAC)), E_INVALIDARG);
    EXPECT_EQ(typed->SetProfile(MakeProfile(KMT_PROFILETYPE_AUDIO_MP3)), S_OK);
    EXPECT_FALSE(options->HasOption(KMT_OPTION_KAVODIGITAL_HWA));

    CComPtr<IKMTranscoderProfileGeneric> profile;
    generic->SetDefaultType(KMT_PROFILETYPE_AUDIO_WAVE);
    EXPECT_EQ(generic->GetProfile(&profile), S_OK);
    EXPECT_EQ(chosen.Get().typed.p, nullptr);
    EXPECT_EQ(chosen.Get().generic.p, profile.p);

    options->ReleaseOwner();
    EXPECT_EQ(generic->GetProfile(&profile), E_POINTER);
    EXPECT_EQ(typed->SetProfile(kavoDigital), E_POINTER);
}
