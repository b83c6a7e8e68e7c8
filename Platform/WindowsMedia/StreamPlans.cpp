/*
 * Turns the streams of a profile into plans for the WMV2 and WMAV2 encoders. ReadStreams goes
 * through the profile and lets ReadStream sort each stream by major type into the one place for a
 * picture or the one for sound. PlanPicture and PlanSound later work from those structs alone,
 * without the profile. For pictures, the size is settled first, then the resulting format, and
 * last the encoder options, which are reckoned from that format.
 */
#include "StreamPlans.h"

#include "SoundQualities.h"

#include "Media/FilmColors.h"

#include <algorithm>
#include <climits>
#include <cmath>

namespace WindowsMedia
{
namespace
{
// ------------------------------------------------------------------------------------------------------------ reading
HRESULT ReadMediaType(IWMStreamConfig* stream, CMediaType* type)
{
    const CComQIPtr<IWMMediaProps> properties(stream);
    DWORD size = 0;
    HRESULT hr = properties ? properties->GetMediaType(nullptr, &size) : E_NOINTERFACE;
    // One element more than the division gives makes up for its remainder and keeps the vector
    // from being empty. With 88-byte types, a size of 160 gives 2 elements, or 176 bytes. Elements
    // of this type also keep the structure aligned.
    std::vector<WM_MEDIA_TYPE> room(size / sizeof(WM_MEDIA_TYPE) + 1); // the format follows the type
    if (SUCCEEDED(hr))
        hr = properties->GetMediaType(room.data(), &size);
    return FAILED(hr) ? hr : type->Set(room.front());
}

std::optional<DWORD> ReadProperty(IWMStreamConfig* stream, const wchar_t* name)
{
    const CComQIPtr<IWMPropertyVault> vault(stream);
    WMT_ATTR_DATATYPE type{};
    DWORD value = 0, size = sizeof value;
    if (!vault || FAILED(vault->GetPropertyByName(name, &type, reinterpret_cast<BYTE*>(&value), &size)))
        return std::nullopt;
    return value;
}

HRESULT ReadPicture(IWMStreamConfig* stream, const CMediaType& type, PictureStream& picture)
{
    const CComQIPtr<IWMVideoMediaProps> video(stream);
    const bool isKnown = type.subtype == WMMEDIASUBTYPE_WMV3 || type.subtype == WMMEDIASUBTYPE_WVC1 ||
                         type.subtype == WMMEDIASUBTYPE_WMVA;
    if (!isKnown || !video || type.formattype != FORMAT_VideoInfo || type.cbFormat < sizeof(VIDEOINFOHEADER))
        return VFW_E_TYPE_NOT_ACCEPTED;
    const auto& header = *reinterpret_cast<const VIDEOINFOHEADER*>(type.pbFormat);
    picture.width = header.bmiHeader.biWidth;
    picture.height = header.bmiHeader.biHeight;
    picture.frameRate = Media::GetFrameRate(MediaTimeBase.den, header.AvgTimePerFrame);
    stream->GetStreamNumber(&picture.number);
    stream->GetBitrate(&picture.bitrate);
    stream->GetBufferWindow(&picture.window);
    video->GetMaxKeyFrameSpacing(&picture.keySpacing);
    // Without variable bitrate the peak is the bitrate itself. With it, the peak comes from the
    // property, and 0 then means that there is none.
    picture.peakBitrate = picture.bitrate;
    if (ReadProperty(stream, g_wszVBREnabled).value_or(FALSE))
    {
        picture.quality = ReadProperty(stream, g_wszVBRQuality);
        picture.peakBitrate = ReadProperty(stream, g_wszVBRBitrateMax).value_or(0);
        // A window of 0 or INFINITE sets no limit that could be used, so the stream's own buffer
        // window stays.
        if (const DWORD window = ReadProperty(stream, g_wszVBRBufferWindowMax).value_or(0);
            window && window != INFINITE)
            picture.window = window;
    }
    // What counts is that a quality is present, not its value: level 0 is accepted without a
    // bitrate. Negative heights, which mark top-down bitmaps, are refused.
    return picture.width >= 0 && picture.height >= 0 && (picture.quality || picture.bitrate) ? S_OK : E_INVALIDARG;
}

HRESULT ReadSound(IWMStreamConfig* stream, const CMediaType& type, SoundStream& sound)
{
    const bool isKnown = type.subtype == WMMEDIASUBTYPE_WMAudioV9 || type.subtype == WMMEDIASUBTYPE_WMAudioProfessional;
    if (!isKnown || type.formattype != FORMAT_WaveFormatEx || type.cbFormat < sizeof(WAVEFORMATEX))
        return VFW_E_TYPE_NOT_ACCEPTED;
    const auto& format = *reinterpret_cast<const WAVEFORMATEX*>(type.pbFormat);
    stream->GetStreamNumber(&sound.number);
    sound.sampleRate = static_cast<int>(format.nSamplesPerSec);
    sound.channels = std::min<int>(format.nChannels, 2);
    sound.bitrate = format.nAvgBytesPerSec * 8;
    // The list ascends and the last match wins, so a level between two entries takes the lower
    // one: mark + 60 in stereo gives 48000 * 2 = 96000. A plain rate such as 16000 bytes per
    // second lies below the mark, matches nothing and stays at 128000 bits.
    for (const SoundQuality& quality : SoundQualities)
    {
        if (format.nAvgBytesPerSec >= QualityMark + quality.level)
            sound.bitrate = quality.channelBitrate * static_cast<DWORD>(sound.channels);
    }
    return S_OK;
}

HRESULT ReadStream(IWMStreamConfig* stream, Streams& streams)
{
    CMediaType type;
    const HRESULT hr = ReadMediaType(stream, &type);
    if (FAILED(hr))
        return hr;
    // The place is filled before the stream is read, so a second stream of the same kind falls
    // through to E_INVALIDARG, as does any other major type.
    if (type.majortype == WMMEDIATYPE_Video && !streams.picture)
        return ReadPicture(stream, type, streams.picture.emplace());
    if (type.majortype == WMMEDIATYPE_Audio && !streams.sound)
        return ReadSound(stream, type, streams.sound.emplace());
    return E_INVALIDARG;
}

// ----------------------------------------------------------------------------------------------------------- pictures
constexpr double FinestQuantiser = 2, CoarsestQuantiser = 31; // 1 can't hold hard edges
constexpr double FewBitsOfPixel = 0.06;
constexpr int LongestGop = 600; // of the encoder

void AddSize(const PictureStream& stream, const Media::PictureFormat& source, Media::PictureSteps& steps)
{
    const int step = Media::PictureEncoder::GetSizeStep(AV_CODEC_ID_WMV2);
    // Rounds down to a multiple of the step, but never below one step: with a step of 2, 853
    // becomes 852 and 1 becomes 2.
    const auto fit = [&](int size) { return std::max(step, size - size % step); };
    Media::PictureFormat kept = source;
    kept.width = fit(source.width);
    kept.height = fit(source.height);
    // Only a source that loses columns or rows is cropped; one smaller than a step isn't.
    if (kept.width < source.width || kept.height < source.height)
        steps.crop = {0, 0, kept.width, kept.height};
    steps.KeepSize(kept);
    steps.width = stream.width ? fit(stream.width) : kept.width;
    steps.height = stream.height ? fit(stream.height) : kept.height;
}

std::string DescribeQuality(DWORD quality)
{
    // Goes from 31 at quality 0 to 2 at 100 by equal ratios, not equal differences. Quality 50
    // gives the square root of 2 * 31, about 7.87, which times FF_QP2LAMBDA (118) is written as
    // 929. Values above 100 count as 100.
    const double quantiser =
        CoarsestQuantiser * std::pow(FinestQuantiser / CoarsestQuantiser, std::min<DWORD>(quality, 100) / 100.0);
    return "global_quality=" + std::to_string(std::lround(quantiser * FF_QP2LAMBDA));
}

std::string DescribeRate(const PictureStream& stream, const Media::PictureFormat& format)
{
    // The rate must be above 0, as it is divided by below; PlanPicture sees to that before it
    // calls.
    const double rate = av_q2d(format.frameRate);
    // The encoder reckons with a picture in each place of the film: so many for one that is there.
    const double places = format.averageRate.num > 0 ? std::max(1.0, rate / av_q2d(format.averageRate)) : 1;
    std::string words =
        "bt=" + std::to_string(std::min<int64_t>(stream.bitrate * int64_t{places > 1 ? 1 : 2}, INT_MAX));
    if (stream.peakBitrate)
    {
        // With 30 places a second but 10 pictures on average, places is 3. A peak of 1,000,000
        // then becomes a maxrate of 3,000,000, and a window of 3000 ms a bufsize of 9,000,000.
        // Both are capped at INT_MAX.
        const double peak = std::min<double>(std::max(stream.peakBitrate, stream.bitrate) * places, INT_MAX);
        const double seconds = std::max(stream.window / 1000.0, 2 / rate); // the encoder wants room for a picture
        words += ":maxrate=" + std::to_string(std::lround(peak)) +
                 ":bufsize=" + std::to_string(std::lround(std::min<double>(peak * seconds, INT_MAX)));
    }
    // The coarsest quantiser may not be enough: it takes time to find out what else can be left out.
    if (stream.bitrate < FewBitsOfPixel * rate * format.width * format.height)
        words += ":trellis=1:lmax=260000";
    return words;
}

// Pictures wait 10 s for the sound that belongs between them, and may be 5 s ahead of it anyway.
constexpr REFERENCE_TIME LongestSilenceInFilm = 40'000'000;
} // namespace

HRESULT ReadStreams(IWMProfile& profile, Streams* streams)
{
    *streams = {};
    DWORD count = 0;
    HRESULT hr = profile.GetStreamCount(&count);
    // Stops at the first stream that fails; what was read up to then stays in streams, so callers
    // must go by the result.
    for (DWORD i = 0; SUCCEEDED(hr) && i < count; ++i)
    {
        CComPtr<IWMStreamConfig> stream;
        hr = profile.GetStream(i, &stream);
        if (SUCCEEDED(hr))
            hr = Guarded([&] { return ReadStream(stream, *streams); });
    }
    // With no streams the loop never runs and hr is still a success, so the count has to be
    // tested.
    return FAILED(hr) || count ? hr : E_INVALIDARG;
}

Media::PicturePlan PlanPicture(const PictureStream& stream, const Media::PictureFormat& source)
{
    Media::PicturePlan plan;
    plan.encoder.codec = AV_CODEC_ID_WMV2;
    Media::PictureEncoder::SetNeeds(plan.encoder.codec, plan.steps);
    AddSize(stream, source, plan.steps);
    const HRESULT hr = Media::PictureChain::GetResult(plan.steps, source, &plan.result);
    if (FAILED(hr))
        AtlThrow(hr);
    Media::SetFilmColors(plan.encoder.codec, "asf", source, plan.steps, plan.result);
    // The pictures' own rate comes first, then the profile's, then 25. This must precede
    // DescribeRate, which needs a rate.
    if (plan.result.frameRate.num <= 0)
        plan.result.frameRate = stream.frameRate.num > 0 ? stream.frameRate : AVRational{25, 1};

    plan.encoder.threads = 1;
    plan.encoder.longestGop = LongestGop;
    plan.encoder.keySpacing = stream.keySpacing;
    // Quality and bitrate exclude each other: with a quality, the bitrate is 0 and the options
    // carry only the quantiser.
    plan.encoder.bitrate = stream.quality ? 0 : stream.bitrate;
    plan.encoder.options = stream.quality ? DescribeQuality(*stream.quality) : DescribeRate(stream, plan.result);
    return plan;
}

Media::SoundPlan PlanSound(const SoundStream& stream, bool hasPicture)
{
    Media::SoundPlan plan;
    plan.encoder.codec = AV_CODEC_ID_WMAV2;
    plan.encoder.bitrate = stream.bitrate;
    plan.format = {AV_SAMPLE_FMT_S16, stream.sampleRate, stream.channels};
    // In units of 100 ns this is 4 s, which stays below both limits named there. Sound without
    // pictures keeps the plan's default.
    if (hasPicture)
        plan.longestSilence = LongestSilenceInFilm;
    return plan;
}
} // namespace WindowsMedia
