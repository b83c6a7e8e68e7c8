// What the engine reads from profiles of either kind.
#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"

#include "Interfaces/KMTProfileProperties.h"

#include <gtest/gtest.h>

namespace
{
CProfileWrapper Generic(const wchar_t* type)
{
    CProfileWrapper profile;
    CComPtr<IKMProfileFactoryGeneric> factory;
    EXPECT_EQ(factory.CoCreateInstance(CLSID_KMProfileFactoryGeneric), S_OK);
    EXPECT_EQ(factory->CreateProfile(CComBSTR(type), &profile.m_pGenericProfile), S_OK);
    return profile;
}

void SetSound(const CProfileWrapper& profile, const wchar_t* name, const wchar_t* value, LONG stream = 0)
{
    CComPtr<IKMProfilePropertyContainer> section;
    ASSERT_EQ(profile.m_pGenericProfile->GetAudioStreamProperties(stream, &section), S_OK);
    EXPECT_EQ(section->SetValue(CComBSTR(name), CComVariant(value)), S_OK) << CComBSTR(name).Text().size();
}
} // namespace

TEST(ProfileWrapper, ReadsTheSoundOfGenericProfiles)
{
    const CProfileWrapper mp3 = Generic(KMT_PROFILETYPE_AUDIO_MP3);
    SetSound(mp3, KMTAudioProperty::BitrateMode, L"BitrateMode.Constant");
    SetSound(mp3, KMTAudioProperty::SampleRate, L"48000");
    SetSound(mp3, KMTAudioProperty::Bitrate, L"256000");
    SetSound(mp3, KMTAudioProperty::DownMixing, L"DownMixing.HeadphoneMaxx");
    SetSound(mp3, KMTAudioProperty::AmpFactor, L"1.5");
    CComBSTR type, encoding;
    EXPECT_EQ(mp3.GetProfileType(&type), S_OK);
    EXPECT_EQ(type.Text(), KMT_PROFILETYPE_AUDIO_MP3);
    EXPECT_TRUE(mp3.IsAudioOnlyProfile());
    EXPECT_EQ(mp3.GetAudioEncoding(&encoding), S_OK);
    EXPECT_EQ(encoding.Text(), L"Encoding.Audio.Mp3");
    EXPECT_EQ(mp3.GetAudioEncFormat(), KaAudioEnc_MP3);
    EXPECT_EQ(mp3.GetAudioBitrateMode(), KoEncBitrate_Constant);
    EXPECT_EQ(mp3.GetSampleRate(), 48000);
    EXPECT_EQ(mp3.GetAudioBitrate(), 256000);
    EXPECT_EQ(mp3.GetAudioBitrate(3), 256000); // there is one stream
    EXPECT_EQ(mp3.GetAudioBitrate(-1), 0);
    EXPECT_EQ(mp3.GetDownMixing(), KaDownMix_HeadphoneMaxx);
    EXPECT_EQ(mp3.GetUpMixing(), KaMix_None);
    EXPECT_EQ(mp3.GetAmpFactor(), 1.5);
    EXPECT_EQ(mp3.GetEncodingPass(), 1);
}
