/*
 * Turns the settings of a profile into the names and codes that the MP4/AVC/HEVC and MPEG encoders
 * take. The settings come either from the named properties of a generic profile or from the
 * getters of a typed one, and a set m_pGenericProfile decides between the two. Texts are looked up
 * in tables with a fallback, so a missing or unknown MPEG setting still gives a usable code. The
 * stream type comes first in importance: the MPEG version is derived from it.
 */
#include "KMTTranscoder/ProfileSchema/ProfileReading.h"

#include "KMTTranscoder/Helper/EncoderCapabilities/KDProfiles.h"
#include "KMTTranscoder/ProfileSchema/RealtimeFormats.h"

#include <algorithm>
#include <cmath>

using namespace ProfileReading;
namespace Audio = KMTAudioProperty;
namespace Video = KMTVideoProperty;
using MPEG = IKMTranscoderProfileMPEG;
using RealTime = IKMTranscoderProfileRealTime;
using Kavo = IKMTranscoderProfileKavoDigital;

namespace
{
// Without a generic profile: what a typed MP4/AVC/HEVC profile says, if it is one.
HRESULT ReadKdField(IKMTranscoderProfile* pProfile, BSTR* out, HRESULT (Kavo::*getter)(BSTR*))
{
    const HRESULT hr = ReadField(pProfile, out, getter);
    // S_FALSE means that the profile isn't of the Kavo type. It becomes success with nothing
    // written, so callers should pass in an empty text.
    return hr == S_FALSE ? S_OK : hr;
}
} // namespace

// ------------------------------------------------------------------------------------------ the MP4/AVC/HEVC encoder
HRESULT CProfileWrapper::GetKdVideoCodecName(BSTR* pCodec) const
{
    if (!m_pGenericProfile)
        return ReadKdField(m_pTypedProfile, pCodec, &Kavo::GetVideoEncodingType);
    CComBSTR encoding;
    std::wstring codec;
    KM_TRY(ReadProperty(*this, Video::Encoding, 0, &encoding));
    KDHelper::EncodingToVideoCodec(encoding.Text(), codec);
    return CComBSTR(codec).CopyTo(pCodec);
}

HRESULT CProfileWrapper::GetKdAudioCodecName(BSTR* pCodec, LONG stream) const
{
    // The stream number counts for generic profiles only; a typed profile has one audio setting
    // for the whole file.
    if (!m_pGenericProfile)
        return ReadKdField(m_pTypedProfile, pCodec, &Kavo::GetAudioCodingType);
    CComBSTR encoding;
    std::wstring codec, mode;
    KM_TRY(ReadProperty(*this, Audio::Encoding, stream, &encoding));
    KDHelper::EncodingToAudioCodec(encoding.Text(), codec, mode);
    return CComBSTR(codec).CopyTo(pCodec);
}

HRESULT CProfileWrapper::GetKdAudioCodecMode(BSTR* pMode, LONG stream) const
{
    if (!m_pGenericProfile)
        return ReadKdField(m_pTypedProfile, pMode, &Kavo::GetAudioEncodingMode);
    CComBSTR encoding;
    std::wstring codec, mode;
    KM_TRY(ReadProperty(*this, Audio::Encoding, stream, &encoding));
    // One lookup gives both codec and mode. GetKdAudioCodecName makes the same call and keeps the
    // other half, so the two answers always belong together.
    KDHelper::EncodingToAudioCodec(encoding.Text(), codec, mode);
    return CComBSTR(mode).CopyTo(pMode);
}

// ------------------------------------------------------------------------------------------------- the MPEG encoder
KDxStreamTypes CProfileWrapper::GetKDxStreamType() const
{
    if (!m_pGenericProfile && IsRealtimeProfile())
        return GetRealtimeFormat().streamType;
    // A text that isn't in the table counts as DVD, which also makes GetMpegVersion answer MPEG-2.
    return LookupOr(ReadText(*this, Video::Encoding, 0, &MPEG::GetStreamType), KDX_TYPE_DVD);
}

MpegVersion CProfileWrapper::GetMpegVersion() const
{
    const KDxStreamTypes type = GetKDxStreamType();
    return type == KDX_TYPE_MPEG1 || type == KDX_TYPE_VCD ? MpegVersion_1 : MpegVersion_2;
}

KDxStreamFormats CProfileWrapper::GetKDxStreamFormat() const
{
    if (!m_pGenericProfile)
        return LookupOr(ReadText(*this, nullptr, 0, &RealTime::GetTvFormat, &MPEG::GetVideoFormat), KDX_FORMAT_PAL);
    // The rates are compared exactly: 25.0 gives PAL, while 23.97 or 29.97 gives NTSC. A profile
    // without a rate falls back to 25.0 and so to PAL.
    const double rate = ReadValue(*this, Video::FrameRate, 0, 25.0);
    return rate == 24.0 || rate == 25.0 || rate == 50.0 ? KDX_FORMAT_PAL : KDX_FORMAT_NTSC;
}

KDxAspectRatio CProfileWrapper::GetKDxAspectRatio() const
{
    if (!m_pGenericProfile)
        return IsRealtimeProfile() ? KDX_ASPECT_RATIO_AUTOMATIC
                                   : LookupOr(ReadText(*this, nullptr, 0, &MPEG::GetAspectRatio), KDX_ASPECT_RATIO_4_3);
    LONG x = 0, y = 0;
    // An unreadable ratio counts as 4:3, but one that was read and is neither 4:3 nor 16:9, such
    // as 0:0, is left to the encoder as automatic.
    if (FAILED(GetAspectRatio(&x, &y)) || (x == 4 && y == 3))
        return KDX_ASPECT_RATIO_4_3;
    return x == 16 && y == 9 ? KDX_ASPECT_RATIO_16_9 : KDX_ASPECT_RATIO_AUTOMATIC;
}

KDxCodingComplexity CProfileWrapper::GetKDxCodingComplexity() const
{
    // Generic profiles have four steps, and the lowest only for 0; realtime profiles have five equal ones.
    static constexpr double genericSteps[] = {0.75, 0.5, 0.25, 0.0}, realtimeSteps[] = {0.8, 0.6, 0.4, 0.2};
    // Starts at the highest complexity and goes one step down for each threshold that the quality
    // doesn't clear. A generic quality of 0.6 fails only 0.75 and gives one step; 0 fails all
    // four.
    LONG complexity = KDX_COMPLEXITY_HIGHEST;
    if (m_pGenericProfile)
    {
        const double quality = ReadValue(*this, Video::EncodingQuality, 0, 1.0);
        complexity += static_cast<LONG>(std::ranges::count_if(genericSteps, [&](double s) { return quality <= s; }));
    }
    else if (IsRealtimeProfile())
    {
        double quality = 0;
        ReadField(m_pTypedProfile.p, &quality, &RealTime::GetQuality);
        // Strictly less here, unlike above: a quality of 0.8 keeps the highest complexity, and 0.5
        // is below 0.8 and 0.6 and goes down two steps.
        complexity += static_cast<LONG>(std::ranges::count_if(realtimeSteps, [&](double s) { return quality < s; }));
    }
    else
        return LookupOr(ReadText(*this, nullptr, 0, &MPEG::GetCodingComplexity), KDX_COMPLEXITY_HIGHEST);
    return static_cast<KDxCodingComplexity>(complexity);
}

KDxAudioCodingTypes CProfileWrapper::GetKDxAudioCodingType() const
{
    return LookupOr(ReadText(*this, Audio::Encoding, 0, &MPEG::GetAudioCodingType), KDX_MPEG_AUDIO);
}

LONG CProfileWrapper::GetFieldOrder() const
{
    enum : LONG
    {
        Progressive = 1,
        TopFirst = 2,
        BottomFirst = 3,
        Any = 4,
    };
    if (m_pGenericProfile)
    {
        const CComBSTR type = ReadText(*this, Video::SignalType, 0);
        return IsEqualString(type, KMTSignalType::Progressive)        ? Progressive
               : IsEqualString(type, KMTSignalType::TopFieldFirst)    ? TopFirst
               : IsEqualString(type, KMTSignalType::BottomFieldFirst) ? BottomFirst
                                                                      : Any;
    }
    if (IsRealtimeProfile())
    {
        VARIANT_BOOL deinterlace = VARIANT_FALSE;
        CComBSTR flag;
        ReadField(m_pTypedProfile.p, &deinterlace, &RealTime::GetVideoDeinterlace);
        ReadExtension(m_pTypedProfile.p, KMT_PROFILEEXTENSION_VIDEO,
                      &IKMTranscoderProfileExtensionVideo::GetDeinterlaceFlag, &flag);
        // A realtime profile is asked only about deinterlacing. Either switch makes the output
        // progressive; otherwise the order stays open.
        return deinterlace || IsEqualString(flag, L"Always") ? Progressive : Any;
    }
    LONG progressive = 0, topFirst = 0;
    if (ReadField(m_pTypedProfile.p, &progressive, &MPEG::GetProgEncodingFlag) == S_FALSE)
        return Any;
    ReadField(m_pTypedProfile.p, &topFirst, &MPEG::GetTopFirstFlag);
    // The progressive flag wins, so the top-first flag matters only for interlaced video.
    return progressive ? Progressive : topFirst ? TopFirst : BottomFirst;
}

LONG CProfileWrapper::GetMpegFrameRateCode() const
{
    CComBSTR format;
    // An MPEG profile names a TV format instead of a rate, so only 29.97 (code 4) and 25 (code 3)
    // can come out. Only S_FALSE, for a profile of another type, goes on to the search below.
    if (!m_pGenericProfile && ReadField(m_pTypedProfile.p, &format, &MPEG::GetVideoFormat) != S_FALSE)
        return IsEqualString(format, L"KDX_FORMAT_NTSC") ? 4 : 3;
    const double rate = ReadValue(*this, Video::FrameRate, 0, 0.0, &RealTime::GetVideoFrameRate);
    static constexpr struct
    {
        double rate;
        LONG code;
    } codes[] = {{0.0, 9}, {23.97, 1}, {24.0, 2}, {25.0, 3}, {29.97, 4}, {30.0, 5}, {50.0, 6}, {59.94, 7}, {60.0, 8}};
    // Finds the nearest listed rate: 23.976 is 0.006 from 23.97 and 0.024 from 24.0, so it gets
    // code 1. On a tie the earlier entry stays. A missing rate is read as 0.0 and gets code 9, as
    // does a rate 1000 or more away from all entries.
    double distance = 1000.0;
    LONG nearest = 9;
    for (const auto& candidate : codes)
        if (const double away = std::abs(rate - candidate.rate); away < distance)
        {
            distance = away;
            nearest = candidate.code;
        }
    return nearest;
}
