// What the engine reads from profiles of either kind.
#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"

#include "Interfaces/KMTProfileProperties.h"
#include "KMTTranscoder/ProfileSchema/BitrateEstimates.h"

#include <gtest/gtest.h>

namespace
{
// Wraps a new generic profile of the given type. Nothing is set on it, so a getter called right
// afterwards shows a default.
CProfileWrapper Generic(const wchar_t* type)
{
    CProfileWrapper profile;
    CComPtr<IKMProfileFactoryGeneric> factory;
    EXPECT_EQ(factory.CoCreateInstance(CLSID_KMProfileFactoryGeneric), S_OK);
    EXPECT_EQ(factory->CreateProfile(CComBSTR(type), &profile.m_pGenericProfile), S_OK);
    return profile;
}

// Into the section that the name belongs to; streams are the first ones.
void Set(const CProfileWrapper& profile, const wchar_t* name, const wchar_t* value)
{
    CComPtr<IKMProfilePropertyContainer> section;
    IKMTranscoderProfileGeneric* const generic = profile.m_pGenericProfile;
    const std::wstring_view property(name);
    // The prefix of the name picks the section: KMT.Audio goes to audio stream 0, KMT.Video to
    // video stream 0 and the rest to the general properties. A failure here leaves Set but not the
    // test that called it.
    ASSERT_EQ(property.starts_with(L"KMT.Audio")   ? generic->GetAudioStreamProperties(0, &section)
              : property.starts_with(L"KMT.Video") ? generic->GetVideoStreamProperties(0, &section)
                                                   : generic->GetGeneralProperties(&section),
              S_OK);
    EXPECT_EQ(section->SetValue(CComBSTR(name), CComVariant(value)), S_OK)
        << std::string(property.begin(), property.end());
}

// The three results of an estimate in one value, so that a test can compare them at once. The
// zeros it starts with are also what the tests expect when no estimate is possible.
struct Estimate
{
    ULONG minimum = 0, maximum = 0, expected = 0;
    bool operator==(const Estimate&) const = default;
};
// The estimate functions write through pointers in the order minimum, maximum, expected, and the
// braces in the tests follow that order too.
template <class Function> Estimate Estimated(Function estimate, const CProfileWrapper& profile)
{
    Estimate result;
    estimate(profile, &result.minimum, &result.maximum, &result.expected);
    return result;
}
// GoogleTest finds this overload by its argument type and uses it when a comparison fails. It
// prints the expected value in the middle, unlike the order of the fields.
void PrintTo(const Estimate& estimate, std::ostream* out)
{
    *out << estimate.minimum << " <= " << estimate.expected << " <= " << estimate.maximum;
}
} // namespace

TEST(ProfileWrapper, ReadsTheSoundOfGenericProfiles)
{
    const CProfileWrapper mp3 = Generic(KMT_PROFILETYPE_AUDIO_MP3);
    Set(mp3, KMTAudioProperty::BitrateMode, L"BitrateMode.Constant");
    Set(mp3, KMTAudioProperty::SampleRate, L"48000");
    Set(mp3, KMTAudioProperty::Bitrate, L"256000");
    Set(mp3, KMTAudioProperty::DownMixing, L"DownMixing.HeadphoneMaxx");
    Set(mp3, KMTAudioProperty::AmpFactor, L"1.5");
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
    // An index past the end still finds the single stream, but a negative one gives 0.
    EXPECT_EQ(mp3.GetAudioBitrate(-1), 0);
    EXPECT_EQ(mp3.GetDownMixing(), KaDownMix_HeadphoneMaxx);
    // Neither up-mixing nor the encoding pass is set above, so this check and the one for the pass
    // below show defaults.
    EXPECT_EQ(mp3.GetUpMixing(), KaMix_None);
    EXPECT_EQ(mp3.GetAmpFactor(), 1.5);
    EXPECT_EQ(mp3.GetEncodingPass(), 1);
}

TEST(ProfileWrapper, ReadsThePictureOfGenericProfiles)
{
    CProfileWrapper mpeg = Generic(KMT_PROFILETYPE_VIDEO_MPEG);
    Set(mpeg, KMTVideoProperty::Encoding, L"Encoding.Video.Mpeg2");
    Set(mpeg, KMTVideoProperty::FrameRate, L"29.97");
    Set(mpeg, KMTVideoProperty::AspectRatioX, L"16");
    Set(mpeg, KMTVideoProperty::AspectRatioY, L"9");
    Set(mpeg, KMTVideoProperty::SignalType, L"SignalType.TopFieldFirst");
    Set(mpeg, KMTVideoProperty::Deinterlacing, L"Deinterlacing.MotionAdaptive");
    Set(mpeg, KMTVideoProperty::EncodingQuality, L"0.5");
    Set(mpeg, KMTVideoProperty::Contrast, L"-7");
    LONG x = 0, y = 0, contrast = 0, luminance = 0, saturation = 0;
    EXPECT_EQ(mpeg.GetAspectRatio(&x, &y), S_OK);
    EXPECT_EQ(std::pair(x, y), std::pair(16, 9));
    EXPECT_EQ(mpeg.GetKDxAspectRatio(), KDX_ASPECT_RATIO_16_9);
    // The time is in units of 100 ns: 10,000,000 / 29.97 is 333,667 when rounded.
    EXPECT_EQ(mpeg.GetAvgTimePerFrame(), 333'667);
    // Code 4 is the MPEG number for 30000/1001 frames a second.
    EXPECT_EQ(mpeg.GetMpegFrameRateCode(), 4);
    EXPECT_EQ(mpeg.GetKDxStreamFormat(), KDX_FORMAT_NTSC);
    EXPECT_EQ(mpeg.GetKDxStreamType(), KDX_TYPE_MPEG2);
    // The answer is a number and not a yes or no; for the MPEG-2 encoding set above it is 2.
    EXPECT_EQ(mpeg.IsVideoEncodingMpeg1(), 2);
    EXPECT_EQ(mpeg.GetFieldOrder(), 2);
    EXPECT_EQ(mpeg.GetKDxCodingComplexity(), KDX_COMPLEXITY_MIDDLE);
    // One missing pointer makes the call fail, yet the contrast has been written by then. A caller
    // can't take its variables to be untouched after an error.
    EXPECT_EQ(mpeg.GetColorCorrection(&contrast, nullptr, &saturation), E_INVALIDARG);
    EXPECT_EQ(contrast, -7);
    EXPECT_EQ(mpeg.GetColorCorrection(&contrast, &luminance, &saturation), S_OK);
    CComBSTR signal;
    // Starts with a value other than the expected one, so the check below proves that the call
    // wrote it.
    KaDeinterlaceMethod method = KaDeinterlace_Weave;
    EXPECT_EQ(mpeg.GetSignalType(signal, method), S_OK);
    EXPECT_EQ(signal.Text(), L"SignalType.TopFieldFirst");
    EXPECT_EQ(method, KaDeinterlace_MotionAdaptive);
    EXPECT_FALSE(mpeg.IsAudioOnlyProfile());
}

TEST(ProfileWrapper, EstimatesRates)
{
    const CProfileWrapper wave = Generic(KMT_PROFILETYPE_AUDIO_WAVE);
    // Estimates are in bytes a second: 44,100 samples of 2 channels with 2 bytes each make
    // 176,400. The margins differ by format; the maximum is 15 above the expected value here, 4
    // for AC3 and 12 for MP3.
    EXPECT_EQ(Estimated(EstimateAudioBitrate, wave), (Estimate{172'723, 176'415, 176'400}));
    // A profile without a picture gives zeros, not an error.
    EXPECT_EQ(Estimated(EstimateVideoBitrate, wave), Estimate{});

    const CProfileWrapper ac3 = Generic(KMT_PROFILETYPE_AUDIO_AC3);
    Set(ac3, KMTAudioProperty::SampleRate, L"48000");
    // No bitrate is set, so the 32,000 bytes, or 256,000 bits, a second come from a default.
    EXPECT_EQ(Estimated(EstimateAudioBitrate, ac3), (Estimate{31'358, 32'004, 32'000}));

    const CProfileWrapper mp3 = Generic(KMT_PROFILETYPE_AUDIO_MP3);
    Set(mp3, KMTAudioProperty::BitrateMode, L"BitrateMode.Constant");
    Set(mp3, KMTAudioProperty::Bitrate, L"128000");
    // 128,000 bits a second are 16,000 bytes.
    EXPECT_EQ(Estimated(EstimateAudioBitrate, mp3), (Estimate{15'604, 16'012, 16'000}));
    // The bitrate of 128,000 is still in the profile, but with a variable mode it no longer gives
    // an estimate.
    Set(mp3, KMTAudioProperty::BitrateMode, L"BitrateMode.Variable");
    EXPECT_EQ(Estimated(EstimateAudioBitrate, mp3), Estimate{});

    const CProfileWrapper mpeg = Generic(KMT_PROFILETYPE_VIDEO_MPEG);
    Set(mpeg, KMTVideoProperty::BitrateMode, L"BitrateMode.Constant");
    Set(mpeg, KMTVideoProperty::Bitrate, L"4000000");
    // 4,000,000 / 8 is 500,000. For the picture the maximum equals the expected value, and only
    // the minimum leaves room.
    EXPECT_EQ(Estimated(EstimateVideoBitrate, mpeg), (Estimate{407'555, 500'000, 500'000}));
    // A wrapper that holds no profile at all must give zeros as well.
    EXPECT_EQ(Estimated(EstimateVideoBitrate, CProfileWrapper()), Estimate{});
}
