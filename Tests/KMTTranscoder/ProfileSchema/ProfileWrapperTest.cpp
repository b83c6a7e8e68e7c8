// What the engine reads from profiles of either kind.
#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"

#include "Interfaces/KMTProfileProperties.h"
#include "KMTTranscoder/ProfileSchema/BitrateEstimates.h"
#include "Support/GenericProfiles.h"
#include "Support/TypedProfiles.h"

#include <gtest/gtest.h>

#include <cmath>

namespace
{
// Only the second argument is filled, so the wrapper has no typed profile and each answer comes
// from the generic properties.
CProfileWrapper Generic(const wchar_t* type)
{
    return CProfileWrapper(nullptr, MakeGenericProfile(type));
}

// The counterpart of Generic: only the typed profile is given. Tests reach it again through
// GetOldProfile to change its fields.
CProfileWrapper Typed(const wchar_t* type)
{
    return CProfileWrapper(TypedProfiles::Create(type));
}
// Queries the typed profile inside the wrapper for one of its interfaces. The result points at the
// same object, so a setter called on it changes what the wrapper reads next. T has to fit the type
// given to Typed, because a failed query leaves the pointer null.
template <class T> CComQIPtr<T> As(const CProfileWrapper& profile)
{
    return CComQIPtr<T>(profile.GetOldProfile());
}
// Works like As, but for an extension object that the typed profile keeps under a key. Changes to
// the extension also show up in later reads through the wrapper.
template <class T> CComQIPtr<T> Extension(const CProfileWrapper& profile, const wchar_t* key)
{
    return CComQIPtr<T>(TypedProfiles::Extension<T>(profile.GetOldProfile(), key));
}

// Numbers are passed as text too, such as "48000". The wrapper can be const because the write goes
// to the generic profile it refers to. A refused value fails the test under the property's name,
// yet the test goes on.
void Set(const CProfileWrapper& profile, const wchar_t* name, const wchar_t* value)
{
    CComPtr<IKMTranscoderProfileGeneric> generic;
    profile.GetGenericProfile(&generic);
    EXPECT_EQ(SetProperty(generic, name, value), S_OK) << Utf8FromWide(name);
}

// Holds the three results of an estimate function so that one comparison checks them together. The
// values are bytes per second: a bitrate of 128,000 bits gives an expected 16,000.
struct Estimate
{
    // Initializers follow this order, with the maximum before the expected value, while PrintTo
    // shows the expected value in the middle. The zeros matter: a function that writes nothing
    // compares equal to Estimate{}.
    ULONG minimum = 0, maximum = 0, expected = 0;
    bool operator==(const Estimate&) const = default;
};
// Takes the audio or the video estimate function, since both have the same parameters. Only the
// three output values are kept for the comparison.
template <class Function> Estimate Estimated(Function estimate, const CProfileWrapper& profile)
{
    Estimate result;
    estimate(profile, &result.minimum, &result.maximum, &result.expected);
    return result;
}
// GoogleTest finds this by its name and parameter type and uses it to show both sides of a failed
// comparison.
void PrintTo(const Estimate& estimate, std::ostream* out)
{
    *out << estimate.minimum << " <= " << estimate.expected << " <= " << estimate.maximum;
}
} // namespace

TEST(ProfileWrapper, ReadsTheSoundOfGenericProfiles)
{
    // One profile is filled completely before the first read, so the checks also show that a later
    // write did not disturb an earlier one.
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
    // A negative index is not treated like one past the end: it gives 0 instead of the rate of the
    // existing stream.
    EXPECT_EQ(mp3.GetAudioBitrate(-1), 0);
    EXPECT_EQ(mp3.GetDownMixing(), KaDownMix_HeadphoneMaxx);
    // Up-mixing was not set above, so this shows that the down-mixing value does not leak into it.
    EXPECT_EQ(mp3.GetUpMixing(), KaMix_None);
    // 1.5 has an exact binary form, so the parsed text can be compared without a tolerance.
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
    // Contrast starts at 0 so that the -7 read below proves that the call wrote it.
    LONG x = 0, y = 0, contrast = 0, luminance = 0, saturation = 0;
    EXPECT_EQ(mpeg.GetAspectRatio(&x, &y), S_OK);
    EXPECT_EQ(std::pair(x, y), std::pair(16, 9));
    EXPECT_EQ(mpeg.GetKDxAspectRatio(), KDX_ASPECT_RATIO_16_9);
    // The duration counts units of 100 ns: 10,000,000 / 29.97 is 333,667.0003, and the fraction is
    // dropped.
    EXPECT_EQ(mpeg.GetAvgTimePerFrame(), 333'667);
    // 4 is the MPEG frame rate code for 30000/1001, which 29.97 stands for.
    EXPECT_EQ(mpeg.GetMpegFrameRateCode(), 4);
    EXPECT_EQ(mpeg.GetKDxStreamFormat(), KDX_FORMAT_NTSC);
    EXPECT_EQ(mpeg.GetKDxStreamType(), KDX_TYPE_MPEG2);
    EXPECT_EQ(mpeg.GetMpegVersion(), 2);
    // The order follows from the signal type set above. Compare the 3 that the typed profile gives
    // for a signal passed through.
    EXPECT_EQ(mpeg.GetFieldOrder(), 2);
    EXPECT_EQ(mpeg.GetKDxCodingComplexity(), KDX_COMPLEXITY_MIDDLE);
    // A missing output pointer makes the call fail, yet the contrast is still written. A caller
    // cannot take the outputs as untouched after an error.
    EXPECT_EQ(mpeg.GetColorCorrection(&contrast, nullptr, &saturation), E_INVALIDARG);
    EXPECT_EQ(contrast, -7);
    EXPECT_EQ(mpeg.GetColorCorrection(&contrast, &luminance, &saturation), S_OK);
    CComBSTR signal;
    // Starts with a method other than the expected one, so the check below fails if the call
    // leaves it alone.
    KaDeinterlaceMethod method = KaDeinterlace_Weave;
    EXPECT_EQ(mpeg.GetSignalType(signal, method), S_OK);
    EXPECT_EQ(signal.Text(), L"SignalType.TopFieldFirst");
    EXPECT_EQ(method, KaDeinterlace_MotionAdaptive);
    EXPECT_FALSE(mpeg.IsAudioOnlyProfile());
}

TEST(ProfileWrapper, EstimatesRates)
{
    const CProfileWrapper wave = Generic(KMT_PROFILETYPE_AUDIO_WAVE);
    // Uncompressed sound: 44,100 samples x 2 channels x 2 bytes gives the expected 176,400 bytes
    // per second.
    EXPECT_EQ(Estimated(EstimateAudioBitrate, wave), (Estimate{172'723, 176'415, 176'400}));
    // A profile without a picture gives zeros for the video estimate.
    EXPECT_EQ(Estimated(EstimateVideoBitrate, wave), Estimate{});

    const CProfileWrapper ac3 = Generic(KMT_PROFILETYPE_AUDIO_AC3);
    Set(ac3, KMTAudioProperty::SampleRate, L"48000");
    // The bitrate is not set here. The expected 32,000 bytes correspond to 256,000 bits per
    // second.
    EXPECT_EQ(Estimated(EstimateAudioBitrate, ac3), (Estimate{31'358, 32'004, 32'000}));

    const CProfileWrapper mp3 = Generic(KMT_PROFILETYPE_AUDIO_MP3);
    Set(mp3, KMTAudioProperty::BitrateMode, L"BitrateMode.Constant");
    Set(mp3, KMTAudioProperty::Bitrate, L"128000");
    EXPECT_EQ(Estimated(EstimateAudioBitrate, mp3), (Estimate{15'604, 16'012, 16'000}));
    // In variable mode an MP3 profile has no bitrate value to calculate from, so the estimate
    // falls back to zeros although 128000 was set before.
    Set(mp3, KMTAudioProperty::BitrateMode, L"BitrateMode.Variable");
    EXPECT_EQ(Estimated(EstimateAudioBitrate, mp3), Estimate{});

    const CProfileWrapper mpeg = Generic(KMT_PROFILETYPE_VIDEO_MPEG);
    Set(mpeg, KMTVideoProperty::BitrateMode, L"BitrateMode.Constant");
    Set(mpeg, KMTVideoProperty::Bitrate, L"4000000");
    // 4,000,000 bits are 500,000 bytes. At a constant video bitrate the maximum equals the
    // expected value, while the minimum lies well below.
    EXPECT_EQ(Estimated(EstimateVideoBitrate, mpeg), (Estimate{407'555, 500'000, 500'000}));
    // A wrapper without any profile is valid input and gives zeros.
    EXPECT_EQ(Estimated(EstimateVideoBitrate, CProfileWrapper()), Estimate{});
}

TEST(ProfileWrapper, ReadsTheSoundOfTypedProfiles)
{
    // The loop below writes one channel into the audio extension of each profile that has one. A 1
    // in the channels column therefore marks a type whose count is read from the extension, as for
    // AAC; a 2 means that the write did not affect the reading, as for MPEG.
    const struct
    {
        const wchar_t* type;
        LONG bitrate, sampleRate, channels, bits;
        double quality;
        KaAudioEncFormat format;
        KoEncBitrateMode mode;
    } cases[] = {
        {KMT_PROFILETYPE_AUDIO_AAC, 192000, 48000, 1, 16, 1.0, KaAudioEnc_AAC_Auto, KoEncBitrate_Variable},
        {KMT_PROFILETYPE_AUDIO_MP3, 192000, 48000, 1, 16, 0.0, KaAudioEnc_LPCM, KoEncBitrate_Variable},
        {KMT_PROFILETYPE_AUDIO_OGG_VORBIS, 192000, 48000, 1, 16, 1.0, KaAudioEnc_LPCM, KoEncBitrate_Constant},
        {KMT_PROFILETYPE_AUDIO_WAVE, 0, 44100, 2, 16, 1.0, KaAudioEnc_LPCM, KoEncBitrate_Variable},
        {KMT_PROFILETYPE_AUDIO_WINDOWSMEDIA, 128000, 44100, 2, 16, 1.0, KaAudioEnc_LPCM, KoEncBitrate_Variable},
        {KMT_PROFILETYPE_VIDEO_MPEG, 320000, 44100, 2, 16, 1.0, KaAudioEnc_MP2, KoEncBitrate_Variable},
        {KMT_PROFILETYPE_REALTIME, 0, 0, 2, 16, 1.0, KaAudioEnc_MP2, KoEncBitrate_Variable},
        {KMT_PROFILETYPE_KAVODIGITAL_GENERIC, 128000, 44100, 2, 16, 1.0, KaAudioEnc_LPCM, KoEncBitrate_Variable},
    };
    for (const auto& expected : cases)
    {
        const CProfileWrapper profile = Typed(expected.type);
        // Declared inside the loop so that each row starts with an empty variant. It holds the
        // reference to the extension while the channels are set. Where the type has no such
        // extension, the call fails and the write is skipped.
        CComVariant extension;
        // Fields of its own win over the extension.
        if (SUCCEEDED(profile.GetOldProfile()->GetExtension(CComBSTR(KMT_PROFILEEXTENSION_AUDIO), &extension)))
            CComQIPtr<IKMTranscoderProfileExtensionAudio>(extension.punkVal)->SetChannels(1);
        // Gives the row number in failure messages. The subtraction works only because the loop
        // binds a reference to the array element and not a copy.
        SCOPED_TRACE(&expected - cases);
        EXPECT_EQ(profile.GetAudioBitrate(), expected.bitrate);
        // A stream number far past the first still gives the profile's one rate.
        EXPECT_EQ(profile.GetSampleRate(7), expected.sampleRate);
        EXPECT_EQ(profile.GetChannels(), expected.channels);
        EXPECT_EQ(profile.GetBitsPerSample(), expected.bits);
        EXPECT_EQ(profile.GetAudioQuality(), expected.quality);
        EXPECT_EQ(profile.GetAudioEncFormat(), expected.format);
        EXPECT_EQ(profile.GetAudioBitrateMode(), expected.mode);
    }
}

// Their profiles have no field for it.
TEST(ProfileWrapper, GivesDiscsTheSampleRateThatTheyAllow)
{
    const CProfileWrapper mpeg = Typed(KMT_PROFILETYPE_VIDEO_MPEG);
    // The first entry spells out std::pair so that the element type of the list can be deduced;
    // the plain braces after it then convert to that type. The other lists of pairs in these tests
    // rely on the same thing.
    for (const auto& [type, sampleRate] : {std::pair(L"KDX_TYPE_VCD", 44100),
                                           {L"KDX_TYPE_SVCD", 44100},
                                           {L"KDX_TYPE_MPEG1", 44100},
                                           {L"KDX_TYPE_DVD", 48000},
                                           {L"KDX_TYPE_HD_DVD", 48000},
                                           {L"KDX_TYPE_BD_HDMV", 48000},
                                           {L"KDX_TYPE_BD_SESF", 48000},
                                           {L"KDX_TYPE_BD_CSESF", 48000}})
    {
        // Changes the object that the wrapper already refers to, so one wrapper serves for all
        // rows and must work out the rate anew at each read.
        As<IKMTranscoderProfileMPEG>(mpeg)->SetStreamType(CComBSTR(type));
        EXPECT_EQ(mpeg.GetSampleRate(), sampleRate) << CComBSTR(type).Text().size();
    }
}

TEST(ProfileWrapper, ReadsThePictureOfTypedProfiles)
{
    CProfileWrapper mpeg = Typed(KMT_PROFILETYPE_VIDEO_MPEG);
    // 400,000 units of 100 ns are 25 frames per second, the rate before a video format is chosen.
    EXPECT_EQ(mpeg.GetAvgTimePerFrame(), 400'000);
    // The profile gets no frame rate of its own here; the duration and the rate code below follow
    // from the format alone.
    As<IKMTranscoderProfileMPEG>(mpeg)->SetVideoFormat(CComBSTR(L"KDX_FORMAT_NTSC"));
    EXPECT_EQ(mpeg.GetAvgTimePerFrame(), 333'667);
    EXPECT_EQ(mpeg.GetMpegFrameRateCode(), 4);
    EXPECT_EQ(mpeg.GetKDxStreamFormat(), KDX_FORMAT_NTSC);
    EXPECT_EQ(mpeg.GetKDxAspectRatio(), KDX_ASPECT_RATIO_AUTOMATIC);
    EXPECT_EQ(mpeg.GetKDxCodingComplexity(), KDX_COMPLEXITY_MIDDLE);
    EXPECT_EQ(mpeg.GetMpegVersion(), 1);
    EXPECT_EQ(mpeg.GetFieldOrder(), 3);
    EXPECT_EQ(mpeg.GetMaxGopSize(), 15);
    EXPECT_EQ(mpeg.GetMaxConsecutiveBFrames(), 2);
    // The setter returns the width that is in effect afterwards, which lets a caller see whether
    // it was taken. The MP3 profile below returns 0.
    EXPECT_EQ(mpeg.SetWidth(720), 720);
    EXPECT_EQ(mpeg.GetWidth(), 720);
    // Both start at 1 so that the 0:0 read below, which goes with the automatic aspect ratio, is
    // known to be written by the call.
    LONG x = 1, y = 1;
    EXPECT_EQ(mpeg.GetAspectRatio(&x, &y), S_OK);
    EXPECT_EQ(std::pair(x, y), std::pair(0, 0));
    CComBSTR signal;
    KaDeinterlaceMethod method = KaDeinterlace_Blend;
    EXPECT_EQ(mpeg.GetSignalType(signal, method), S_OK);
    EXPECT_EQ(signal.Text(), L"SignalType.PassThrough");
    EXPECT_EQ(method, KaDeinterlace_InterpolateAdaptive);

    const CProfileWrapper flv = Typed(KMT_PROFILETYPE_VIDEO_FLV);
    const auto video = Extension<IKMTranscoderProfileExtensionVideo>(flv, KMT_PROFILEEXTENSION_VIDEO);
    // Only the flag is set. It makes the wrapper report the extension's ratio, 4:3, where x and y
    // still hold 0:0 from the call above.
    video->SetAspectRatioFlag(CComBSTR(L"Force"));
    video->SetResizerMethod(CComBSTR(L"Lanczos"));
    EXPECT_EQ(flv.GetAspectRatio(&x, &y), S_OK);
    EXPECT_EQ(std::pair(x, y), std::pair(4, 3));
    EXPECT_EQ(flv.GetResizeMethod(), KaResize_Lanczos);
    EXPECT_EQ(flv.GetFramerateConversion(), KaFramerate_Standard);

    CProfileWrapper mp3 = Typed(KMT_PROFILETYPE_AUDIO_MP3);
    EXPECT_EQ(mp3.SetWidth(720), 0);
    // Without a picture there is no frame rate, and the duration is 0.
    EXPECT_EQ(mp3.GetAvgTimePerFrame(), 0);
}

TEST(ProfileWrapper, ReadsRealtimeProfiles)
{
    const CProfileWrapper profile = Typed(KMT_PROFILETYPE_REALTIME);
    const auto realtime = As<IKMTranscoderProfileRealTime>(profile);
    // Only the profile's name changes from row to row, so the stream type, the MPEG version and
    // the sound format are all derived from it. For example, the two names with TTS share a stream
    // type and differ in the sound.
    const struct
    {
        const wchar_t* name;
        LONG streamType, version;
        KaAudioEncFormat sound;
    } names[] = {
        {KMT_PROFILENAME_VCD_REALTIME, KDX_TYPE_VCD, 1, KaAudioEnc_MP2},
        {KMT_PROFILENAME_MPEG2_TTS_REALTIME, 13, 2, KaAudioEnc_MP2},
        {KMT_PROFILENAME_AVCAAC_TTS_REALTIME, 13, 2, KaAudioEnc_AAC_LC},
        {KMT_PROFILENAME_FLV_REALTIME, KDX_TYPE_DVD, 2, KaAudioEnc_LPCM},
    };
    for (const auto& [name, streamType, version, sound] : names)
    {
        realtime->SetProfileName(CComBSTR(name));
        EXPECT_EQ(profile.GetKDxStreamType(), streamType);
        EXPECT_EQ(profile.GetMpegVersion(), version);
        EXPECT_EQ(profile.GetAudioEncFormat(), sound);
    }
    // A higher quality gives a lower number. Values outside 0 to 1 end up at the nearest end: 1.2
    // gives 0 like 0.8, and -0.5 gives 4 like 0.19. NaN gives 0.
    for (const auto& [quality, complexity] : {std::pair(0.19, 4), {0.5, 2}, {0.8, 0}, {1.2, 0}, {-0.5, 4}, {NAN, 0}})
    {
        realtime->SetQuality(quality);
        EXPECT_EQ(profile.GetKDxCodingComplexity(), complexity) << quality;
    }
    // Durations are 10,000,000 / rate with the fraction dropped: 11 gives 909,090.9 and reads as
    // 909,090. A rate midway between two standard ones takes the lower: 24.5 gives code 2 (24) and
    // 40 gives code 5 (30, not 50). Code 9 is the answer where no standard rate is taken, with the
    // upper limit between 1059 and 1060. Zero and NaN give no duration, nor does 1e-300, whose
    // quotient would not fit a LONGLONG.
    const struct
    {
        double rate;
        LONG code;
        LONGLONG duration;
    } rates[] = {{24.5, 2, 408'163}, {40.0, 5, 250'000}, {11.0, 9, 909'090}, {23.976, 1, 417'083}, {1059.0, 8, 9442},
                 {1060.0, 9, 9433},  {0.0, 9, 0},        {NAN, 9, 0},        {1e-300, 9, 0},       {1e300, 9, 0}};
    for (const auto& [rate, code, duration] : rates)
    {
        realtime->SetVideoFrameRate(rate);
        EXPECT_EQ(profile.GetMpegFrameRateCode(), code) << rate;
        EXPECT_EQ(profile.GetAvgTimePerFrame(), duration) << rate;
    }
    realtime->SetTvFormat(CComBSTR(L"NTSC"));
    EXPECT_EQ(profile.GetKDxStreamFormat(), KDX_FORMAT_NTSC);
    EXPECT_EQ(profile.GetFieldOrder(), 1); // the video extension says "Always"
    EXPECT_FALSE(profile.GetTtsMode());
    // The mode is read from the muxer extension, so the same wrapper changes its answer after this
    // write.
    Extension<IKMTranscoderProfileExtensionTsMuxer>(profile, KMT_PROFILEEXTENSION_TSMUXER)->SetTTSMode(VARIANT_TRUE);
    EXPECT_TRUE(profile.GetTtsMode());
    EXPECT_TRUE(profile.IsRealtimeProfile());
    EXPECT_TRUE(profile.IsVideoBitrateConstant());
}

TEST(ProfileWrapper, ReadsTypedProfilesOfTheKavoDigitalEncoder)
{
    const CProfileWrapper profile = Typed(KMT_PROFILETYPE_KAVODIGITAL_GENERIC);
    const auto kavo = As<IKMTranscoderProfileKavoDigital>(profile);
    // This one setting decides both the number of passes and the bitrate mode checked below.
    kavo->SetRateControl(CComBSTR(L"2_pass"));
    kavo->SetVideoEncodingType(CComBSTR(L"mpeg4"));
    kavo->SetVideoBitrate(1'000'000);
    EXPECT_TRUE(profile.IsKdProfile());
    EXPECT_EQ(profile.GetEncodingPass(), 2);
    EXPECT_EQ(profile.GetVideoBitrateMode(), 3);
    EXPECT_EQ(profile.GetKdProfileType(), "{90000001-E965-440D-9C3E-E04704629F99}"_guid);
    // 1,000,000 bits are 125,000 bytes. Here the maximum is three times that and the minimum 11
    // percent, a much wider span than for the constant MPEG bitrate.
    EXPECT_EQ(Estimated(EstimateVideoBitrate, profile), (Estimate{13'750, 375'000, 125'000}));
    EXPECT_EQ(profile.GetMaxReferenceFrames(), 3);
    CComBSTR codec;
    EXPECT_EQ(profile.GetKdVideoCodecName(&codec), S_OK);
    EXPECT_EQ(codec.Text(), L"mpeg4");
}

TEST(ProfileWrapper, ReadsGenericProfilesOfTheKavoDigitalEncoder)
{
    CProfileWrapper profile = Generic(KMT_PROFILETYPE_KAVODIGITAL_GENERIC);
    Set(profile, KMTVideoProperty::Encoding, L"Encoding.Video.Avc");
    // One encoding name carries two answers: the codec "aac" and its mode "he", which are read by
    // separate calls below.
    Set(profile, KMTAudioProperty::Encoding, L"Encoding.Audio.Aac.HighEfficiency");
    // Any doubt about -1 is settled below: it counts as true, as VARIANT_TRUE does.
    Set(profile, KMTVideoProperty::AisrHwa, L"-1");
    Set(profile, KMTVideoProperty::AisrModel, L"KMT.AISR.Model.espcn");
    // The largest unsigned 32-bit number. It would not fit a signed LONG, whereas the high part is
    // signed and may be negative.
    Set(profile, KMTVideoProperty::AisrLuidLow, L"4294967295");
    Set(profile, KMTVideoProperty::AisrLuidHigh, L"-5");
    CComBSTR video, audio, mode;
    EXPECT_EQ(profile.GetKdVideoCodecName(&video), S_OK);
    EXPECT_EQ(profile.GetKdAudioCodecName(&audio), S_OK);
    EXPECT_EQ(profile.GetKdAudioCodecMode(&mode), S_OK);
    EXPECT_EQ(video.Text() + L"/" + audio.Text() + L"/" + mode.Text(), L"avc/aac/he");
    EXPECT_EQ(profile.GetKdVideoCodecName(nullptr), E_POINTER);
    EXPECT_TRUE(profile.GetAisrHwa());
    EXPECT_FALSE(profile.GetAisrHwaEngine());
    EXPECT_EQ(profile.GetAisrModel(), 2);
    EXPECT_EQ(profile.GetAisrLuid().LowPart, 0xFFFFFFFF);
    EXPECT_EQ(profile.GetAisrLuid().HighPart, -5);
    EXPECT_EQ(profile.GetHardwareAcceleration(), L"HardwareAcceleration.None");
    // The bitrate mode combines two properties: constant gives 2 with one pass and 3 with two
    // passes.
    Set(profile, KMTVideoProperty::BitrateMode, L"BitrateMode.Constant");
    EXPECT_EQ(profile.GetVideoBitrateMode(), 2);
    Set(profile, KMTGeneralProperty::EncodingPass, L"2");
    EXPECT_EQ(profile.GetVideoBitrateMode(), 3);
    Set(profile, KMTVideoProperty::BitrateMode, L"BitrateMode.Variable");
    EXPECT_EQ(profile.GetVideoBitrateMode(), 1); // the quality counts, which needs one pass
    EXPECT_EQ(profile.GetEncodingPass(), 1);
    // Both sides are odd and come down by one to an even number: 725 to 724 and 407 to 406.
    EXPECT_EQ(profile.FitResolutionToSource(725, 407), S_OK);
    EXPECT_EQ(std::pair(profile.GetWidth(), profile.GetHeight()), std::pair(724, 406));
}

TEST(ProfileWrapper, FitsTheSizeToAList)
{
    CProfileWrapper dvd = Generic(KMT_PROFILETYPE_VIDEO_MPEG);
    Set(dvd, KMTVideoProperty::Encoding, L"Encoding.Video.Dvd");
    // The width goes to an entry of the allowed list and not merely to an even number: 1920 is cut
    // to the largest, 700 moves up to 704, and 10 is raised to 352. Each round starts with the
    // width left by the one before, which must not affect the result.
    for (const auto& [source, fitted] : {std::pair(1920, 720), {700, 704}, {10, 352}})
    {
        EXPECT_EQ(dvd.FitResolutionToSource(source, 576), S_OK);
        EXPECT_EQ(dvd.GetWidth(), fitted);
    }
    EXPECT_EQ(CProfileWrapper().FitResolutionToSource(1, 1), E_POINTER);
}

TEST(ProfileWrapper, AsksOnlyTheGenericOneOfTwoProfiles)
{
    // The two profiles contradict each other on purpose, one being video and the other sound.
    // Zeros below mean that a value absent from the generic profile is not looked up in the typed
    // one.
    const CProfileWrapper both(TypedProfiles::Create(KMT_PROFILETYPE_VIDEO_FLV),
                               MakeGenericProfile(KMT_PROFILETYPE_AUDIO_WAVE));
    EXPECT_EQ(both.GetAudioBitrate(), 0);
    EXPECT_EQ(both.GetVideoBitrate(), 0);
    EXPECT_EQ(both.GetAudioQuality(), 0.0);
    EXPECT_TRUE(both.IsAudioOnlyProfile());

    const CProfileWrapper none;
    CComBSTR text;
    // GetFrameRate succeeds without a profile but leaves the variable alone, so callers must
    // initialize it themselves. The 5.0 makes that visible.
    double rate = 5.0;
    LONG x = 1, y = 1;
    EXPECT_EQ(none.GetProfileType(&text), E_POINTER);
    EXPECT_EQ(none.GetXml(&text), E_POINTER);
    // The error differs from the E_POINTER of the calls above, so callers should test for failure
    // and not for one code.
    EXPECT_EQ(none.GetAspectRatio(&x, &y), E_FAIL);
    EXPECT_EQ(none.GetFrameRate(&rate), S_OK);
    EXPECT_EQ(rate, 5.0);
    EXPECT_EQ(none.GetAudioBitrateMode(), KoEncBitrate_Average);
    EXPECT_EQ(none.GetDownMixing(), KaMix_None);
    EXPECT_FALSE(none.IsKdProfile() || none.IsRealtimeProfile() || none.IsAudioOnlyProfile() || none.GetTtsMode());
}
