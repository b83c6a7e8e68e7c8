/*
 * Predicts the byte size of a realtime stream from its duration and the bitrates in the profile.
 * The bitrates of the tracks that the source has are read first, and the profile's realtime format
 * then picks the formula. Compressed formats get a factor or a fixed allowance on top, and
 * transport streams are rounded up to whole packets.
 */
#include "KMTTranscoder/Realtime/SizeEstimate.h"

#include "KMTTranscoder/GraphBuilders/SourceInfo.h"
#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"
#include "KMTTranscoder/ProfileSchema/RealtimeFormats.h"

namespace
{
constexpr LONGLONG FilmAllowance = 131072, SoundAllowance = 32768; // bytes, for the container

// A double beyond the range of LONGLONG, about 9.22e18, must not be cast. NaN fails the comparison
// and so ends at the limit too.
LONGLONG Truncate(double size)
{
    constexpr double most = 9e18;
    return static_cast<LONGLONG>(size < most ? size : most);
}

LONGLONG EstimatePcm(IKMTranscoderProfileRealTime* pProfile, const EstimatedSource& source)
{
    LONG channels = 2, sampleRate = 44100;
    pProfile->GetChannels(&channels);
    pProfile->GetAudioSampleRate(&sampleRate);
    const auto stated = GraphBuilders::GetStatedDuration(source.pObjectInfo);
    // A duration that isn't precise gets one more second. If nothing usable is stated, the
    // duration of the session is taken.
    double seconds = !stated ? 0 : stated->isPrecise ? stated->seconds : stated->seconds + 1;
    if (seconds <= 0)
        seconds = static_cast<double>(source.durationMS) / 1000.0;
    // Two bytes a sample. The cut comes before the multiplication, so the size holds whole sample
    // frames: 10 seconds of stereo at 44100 Hz give 441000 frames and 1764000 bytes.
    return 2 * channels * Truncate(sampleRate * seconds + 0.5);
}

LONGLONG EstimateByBitrate(const EstimatedSource& source, double factor, LONGLONG bitrate, LONGLONG allowance)
{
    // Milliseconds times bits a second, divided by 8000, are bytes: 60000 ms at 128000 make
    // 960000, and with a factor of 1.01 969600.
    return Truncate(static_cast<double>(source.durationMS) * factor * static_cast<double>(bitrate) / 8000.0 +
                    static_cast<double>(allowance));
}

LONGLONG EstimateFilm(const EstimatedSource& source, double factor, LONGLONG bitrate)
{
    // The factor counts only when there are both pictures and sound. For 10000 ms at 4000000 bits
    // a second and a factor of 1.1 that gives 5631072 bytes, against 5131072 with one track.
    return source.hasVideo && source.hasAudio ? EstimateByBitrate(source, factor, bitrate, FilmAllowance)
                                              : bitrate * source.durationMS / 8000 + FilmAllowance;
}

LONGLONG RoundUpToPackets(LONGLONG size, IKMTranscoderProfile* pProfile)
{
    // With packets of 188 bytes, 1000 leaves a remainder of 60 and becomes 1128, six packets. An
    // exact multiple stays as it is.
    const LONGLONG packet = CProfileWrapper(pProfile).GetTtsMode() ? 192 : 188;
    return size % packet == 0 ? size : size + packet - size % packet;
}
} // namespace

HRESULT EstimateStreamSize(IKMTranscoderProfile* pProfile, const EstimatedSource& source, LONGLONG& size)
{
    const CComQIPtr<IKMTranscoderProfileRealTime> pRealtime(pProfile);
    if (!pRealtime)
        return E_POINTER;
    LONG videoBitrate = 0, audioBitrate = 0;
    if (source.hasVideo)
        pRealtime->GetVideoBitrate(&videoBitrate);
    if (source.hasAudio)
        pRealtime->GetAudioBitrate(&audioBitrate);
    const LONGLONG bitrate = LONGLONG{videoBitrate} + audioBitrate;

    switch (CProfileWrapper(pProfile).GetRealtimeFormat().size)
    {
    case RealtimeFormat::Pcm:
        size = EstimatePcm(pRealtime, source);
        break;
    case RealtimeFormat::AdtsSound:
        size = EstimateByBitrate(source, 1.01, audioBitrate, 0);
        break;
    case RealtimeFormat::TransportSound:
        size = RoundUpToPackets(EstimateByBitrate(source, 1.02, audioBitrate, SoundAllowance), pProfile);
        break;
    case RealtimeFormat::TransportFilm:
        size = RoundUpToPackets(EstimateFilm(source, 1.1, bitrate), pProfile);
        break;
    case RealtimeFormat::Usual:
        size = EstimateFilm(source, 1.02, bitrate);
        break;
    }
    return S_OK;
}
