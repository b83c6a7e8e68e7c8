/*
 * Predicts how many bytes per second the sound and the pictures of a profile will take. The two
 * public functions ask the profile for its target format and hand the estimator found there to
 * Estimate. That one calls it and turns the resulting rate and its two percentages into a minimum,
 * a maximum and an expected value. An estimator returns an empty estimate where the bit rate mode
 * or the codec leaves the rate open, and the caller's values then stay untouched.
 */
#include "KMTTranscoder/ProfileSchema/BitrateEstimates.h"

#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "Runtime/Foundation.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace
{
// Whole bytes only, the remainder is dropped: 128000 bits give 16000 bytes, 12 bits give 1.
// EstimatePcm uses it for the sample size too.
double ToBytes(LONG bitrate)
{
    const LONG wholeBytes = bitrate / 8;
    return wholeBytes;
}

double GetSoundRate(const CProfileWrapper& profile)
{
    return ToBytes(profile.GetAudioBitrate());
}

double GetPictureRate(const CProfileWrapper& profile)
{
    return ToBytes(profile.GetVideoBitrate());
}

void Estimate(BitrateEstimator* pEstimator, const CProfileWrapper& profile, ULONG* pMinimum, ULONG* pMaximum,
              ULONG* pExpected)
{
    // A format without an estimator gets the default estimate, whose rate of 0 ends the function
    // below.
    const auto [rate, less, more] = pEstimator ? pEstimator(profile) : BitrateEstimate();
    // Converting a double that ULONG can't hold is undefined, so the value is capped first.
    const auto limited = [](double value) {
        return static_cast<ULONG>(std::min<double>(value, std::numeric_limits<ULONG>::max()));
    };
    // Also catches a bit rate below 8, which ToBytes makes 0. For MPEG sound of 128000 bits the
    // rate is 16000, and 10 percent either way gives 14400 and 17600.
    if (rate < 1)
        return;
    *pMinimum = limited(rate - rate * less / 100);
    *pMaximum = limited(rate + rate * more / 100);
    *pExpected = limited(rate);
}
} // namespace

void EstimateAudioBitrate(const CProfileWrapper& profile, ULONG* pMinimum, ULONG* pMaximum, ULONG* pExpected)
{
    Estimate(profile.GetTargetFormat().estimateSound, profile, pMinimum, pMaximum, pExpected);
}

void EstimateVideoBitrate(const CProfileWrapper& profile, ULONG* pMinimum, ULONG* pMaximum, ULONG* pExpected)
{
    Estimate(profile.GetTargetFormat().estimatePictures, profile, pMinimum, pMaximum, pExpected);
}

// ------------------------------------------------------------------------------------------------------------ sound
BitrateEstimate EstimatePcm(const CProfileWrapper& profile, double less, double more)
{
    // The product is formed in double, so high rates with many channels can't overflow a LONG.
    // 48000 Hz, 2 channels and 16 bits give 192000 bytes.
    const double samples = static_cast<double>(profile.GetSampleRate()) * profile.GetChannels();
    return {ToBytes(profile.GetBitsPerSample()) * samples, less, more};
}

BitrateEstimate EstimateAac(const CProfileWrapper& profile)
{
    if (profile.GetAudioBitrateMode() != KoEncBitrate_Constant || profile.GetChannels() >= 8)
        return {};
    return {GetSoundRate(profile), 0.7875, 20.549999};
}

BitrateEstimate EstimateAc3(const CProfileWrapper& profile)
{
    const double channels = profile.GetChannels();
    // Doesn't use the profile's bit rate. Stereo at 48000 Hz gives 48000 * 2 / 3 = 32000 bytes;
    // from 5 channels on the rate is fixed at 56000 bytes, which is 448000 bits.
    return {channels < 5 ? std::floor(profile.GetSampleRate() * channels / 3) : 56000, 2.00625, 0.0125};
}

BitrateEstimate EstimateMp3(const CProfileWrapper& profile)
{
    if (profile.GetAudioBitrateMode() != KoEncBitrate_Constant)
        return {};
    return {GetSoundRate(profile), 2.475, 0.075};
}

BitrateEstimate EstimateMp3Hd(const CProfileWrapper& profile)
{
    // Starts from the uncompressed size, hence the wide margin below: 44100 Hz, stereo and 16 bits
    // are 176400 bytes, and the minimum comes to about 25082.
    return profile.GetAudioBitrateMode() == KoEncBitrate_Variable ? BitrateEstimate()
                                                                  : EstimatePcm(profile, 85.78125, 24.35);
}

BitrateEstimate EstimateVorbis(const CProfileWrapper& profile)
{
    // With an average bit rate the real one may be far higher, so the upper margin grows from 10.3
    // to about 79 percent.
    switch (profile.GetAudioBitrateMode())
    {
    case KoEncBitrate_Constant:
        return {GetSoundRate(profile), 1.801563, 10.3};
    case KoEncBitrate_Average:
        return {GetSoundRate(profile), 5.0, 79.199997};
    default:
        return {};
    }
}

BitrateEstimate EstimateKavoDigitalSound(const CProfileWrapper& profile)
{
    // The mode of the pictures decides here, not that of the sound; EstimateMpegSound does the
    // same.
    if (profile.GetVideoBitrateMode() == 1)
        return {};
    return {GetSoundRate(profile), 10.0, 10.0};
}

BitrateEstimate EstimateMpegSound(const CProfileWrapper& profile)
{
    if (!profile.IsVideoBitrateConstant())
        return {};
    return {GetSoundRate(profile), 10.0, 10.0};
}

BitrateEstimate EstimateWindowsMediaSound(const CProfileWrapper& profile)
{
    if (profile.GetWmAudioBitrateMode() != GraphBuilders::cbr)
        return {};
    return {GetSoundRate(profile), 0, 86.0};
}

// --------------------------------------------------------------------------------------------------------- pictures
BitrateEstimate EstimateKavoDigitalPictures(const CProfileWrapper& profile)
{
    // The rates are 0 in the table as they depend on the profile; only the margins are looked up.
    static constexpr struct
    {
        const wchar_t* codec;
        BitrateEstimate constant, average;
    } codecs[] = {
        {L"avc", {0, 0, 1.1625}, {0, 72.360802, 0}},
        {L"hevc", {0, 0, 1.1625}, {0, 72.360802, 0}},
        {L"mpeg4", {0, 60.0, 6.0}, {0, 89.0, 200.0}},
        {L"h263", {0, 1.0, 3.0}, {0, 1.0, 100.0}},
    };
    CComBSTR name;
    profile.GetKdVideoCodecName(&name);
    const LONG mode = profile.GetVideoBitrateMode();
    const auto codec = std::ranges::find_if(codecs, [&](const auto& row) { return IsEqualString(row.codec, name); });
    // Mode 1 has no estimate, 2 takes the constant margins, and other modes take the average ones.
    if (codec == std::end(codecs) || mode == 1)
        return {};
    // A copy, because the table is constant and the rate still has to be filled in.
    BitrateEstimate estimate = mode == 2 ? codec->constant : codec->average;
    estimate.rate = GetPictureRate(profile);
    return estimate;
}

BitrateEstimate EstimateMpegPictures(const CProfileWrapper& profile)
{
    if (!profile.IsVideoBitrateConstant())
        return {};
    return {GetPictureRate(profile), 18.488897, 0};
}

BitrateEstimate EstimateWindowsMediaPictures(const CProfileWrapper& profile)
{
    if (profile.GetWmVideoBitrateMode() != GraphBuilders::cbr)
        return {};
    return {GetPictureRate(profile), 68.303757, 0.976};
}
