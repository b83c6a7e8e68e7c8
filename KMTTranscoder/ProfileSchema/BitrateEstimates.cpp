#include "KMTTranscoder/ProfileSchema/BitrateEstimates.h"

#include "Runtime/Foundation.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace
{
struct Estimate
{
    double rate = 0;           // bytes per second, 0 when it can't be told
    double less = 0, more = 0; // how far the real one may be off, in percent
};

double ToBytes(LONG bitrate)
{
    const LONG wholeBytes = bitrate / 8;
    return wholeBytes;
}

void Write(const Estimate& estimate, ULONG* pMinimum, ULONG* pMaximum, ULONG* pExpected)
{
    const auto [rate, less, more] = estimate;
    const auto limited = [](double value) {
        return static_cast<ULONG>(std::min<double>(value, std::numeric_limits<ULONG>::max()));
    };
    if (rate < 1)
        return;
    *pMinimum = limited(rate - rate * less / 100);
    *pMaximum = limited(rate + rate * more / 100);
    *pExpected = limited(rate);
}

Estimate EstimateAudio(const CProfileWrapper& profile, const CComBSTR& type)
{
    const auto is = [&](const wchar_t* other) { return IsEqualString(type, other); };
    const double bitrate = ToBytes(profile.GetAudioBitrate());
    const double channels = profile.GetChannels();
    const double samples = profile.GetSampleRate() * channels;
    const double pcm = ToBytes(profile.GetBitsPerSample()) * samples;
    const KoEncBitrateMode mode = profile.GetAudioBitrateMode();

    if (is(KMT_PROFILETYPE_AUDIO_WAVE))
        return {pcm, 2.084467, 0.00907};
    if (is(KMT_PROFILETYPE_AUDIO_AIFF))
        return {pcm, 2.053125, 0.011338};
    if (is(KMT_PROFILETYPE_AUDIO_FLAC))
        return {pcm, 99.935417, 0};
    if (is(KMT_PROFILETYPE_AUDIO_APE))
        return {pcm, 99.996094, 47.974998};
    if (is(KMT_PROFILETYPE_AUDIO_AC3))
        return {channels < 5 ? std::floor(samples / 3) : 56000, 2.00625, 0.0125};
    if (is(KMT_PROFILETYPE_AUDIO_OGG_VORBIS) && mode == KoEncBitrate_Constant)
        return {bitrate, 1.801563, 10.3};
    if (is(KMT_PROFILETYPE_AUDIO_OGG_VORBIS) && mode == KoEncBitrate_Average)
        return {bitrate, 5.0, 79.199997};
    if (is(KMT_PROFILETYPE_AUDIO_MP3) && mode == KoEncBitrate_Constant)
        return {bitrate, 2.475, 0.075};
    if (is(KMT_PROFILETYPE_AUDIO_MP3HD) && mode != KoEncBitrate_Variable)
        return {pcm, 85.78125, 24.35};
    if (is(KMT_PROFILETYPE_AUDIO_AAC) && mode == KoEncBitrate_Constant && channels < 8)
        return {bitrate, 0.7875, 20.549999};
    if (is(KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC) && profile.GetWmAudioBitrateMode() == GraphBuilders::cbr)
        return {bitrate, 0, 86.0};
    if ((is(KMT_PROFILETYPE_KAVODIGITAL_GENERIC) && profile.GetVideoBitrateMode() != 1) ||
        (is(KMT_PROFILETYPE_VIDEO_MPEG) && profile.IsVideoBitrateConstant()))
        return {bitrate, 10.0, 10.0};
    return {};
}

Estimate EstimateKdVideo(const CProfileWrapper& profile)
{
    static constexpr struct
    {
        const wchar_t* codec;
        Estimate constant, average;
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
    if (codec == std::end(codecs) || mode == 1)
        return {};
    Estimate estimate = mode == 2 ? codec->constant : codec->average;
    estimate.rate = ToBytes(profile.GetVideoBitrate());
    return estimate;
}

Estimate EstimateVideo(const CProfileWrapper& profile, const CComBSTR& type)
{
    if (IsEqualString(type, KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC) &&
        profile.GetWmVideoBitrateMode() == GraphBuilders::cbr)
        return {ToBytes(profile.GetVideoBitrate()), 68.303757, 0.976};
    if (IsEqualString(type, KMT_PROFILETYPE_KAVODIGITAL_GENERIC))
        return EstimateKdVideo(profile);
    if (IsEqualString(type, KMT_PROFILETYPE_VIDEO_MPEG) && profile.IsVideoBitrateConstant())
        return {ToBytes(profile.GetVideoBitrate()), 18.488897, 0};
    return {};
}
} // namespace

void EstimateAudioBitrate(const CProfileWrapper& profile, ULONG* pMinimum, ULONG* pMaximum, ULONG* pExpected)
{
    CComBSTR type;
    profile.GetProfileType(&type);
    Write(EstimateAudio(profile, type), pMinimum, pMaximum, pExpected);
}

void EstimateVideoBitrate(const CProfileWrapper& profile, ULONG* pMinimum, ULONG* pMaximum, ULONG* pExpected)
{
    CComBSTR type;
    profile.GetProfileType(&type);
    Write(EstimateVideo(profile, type), pMinimum, pMaximum, pExpected);
}
