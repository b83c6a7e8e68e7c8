// The encoder of MPEG-1 and MPEG-2 pictures. Whatever comes is brought to the size, aspect and rate of its record.
#include "Media/Component.h"
#include "Media/EvenPictures.h"
#include "Media/FilmColors.h"
#include "Media/MpegVideo.h"
#include "PictureEncoderFilter.h"

#include <algorithm>
#include <cmath>
#include <optional>

extern "C"
{
#include <libavutil/cpu.h>
}

namespace Media
{
namespace
{
using Params = MpegVideoEncoderParams;
enum : LONG
{
    Aspect_Normal = 2,
    Aspect_Wide = 3,
    Aspect_OfPicture = 99,
    Rate_OfSource = 9,
    Bitrate_Constant = 1,
    Bitrate_Variable = 2,
    Signal_Progressive = 1,
    Signal_TopFirst = 2,
    Signal_BottomFirst = 3,
    Signal_OfPictures = 4,
    Profile_Main = 4,
};
// By their codes, from 1.
constexpr AVRational Rates[] = {{24000, 1001}, {24, 1}, {25, 1},       {30000, 1001},
                                {30, 1},       {50, 1}, {60000, 1001}, {60, 1}};
// How thoroughly motion is looked for, by complexity.
constexpr const char* Searches[] = {"subcmp=satd:mbcmp=satd", "subcmp=satd", "subcmp=sad", "bidir_refine=0",
                                    "bidir_refine=0:me_range=32"};
// The coarsest quantiser alone doesn't keep noise within the buffer: with these, detail is dropped until it fits.
constexpr char KeepsToBuffer[] = "trellis=1:lmax=260000";
constexpr int64_t UsualBitrate = 6'000'000, MostBitrate = 80'000'000;
constexpr int LargestSide = 4094;
// Of a pixel, width to height; MPEG-1 has a few steps between them.
constexpr double NarrowestPixel = 1 / 1.2015, WidestPixel = 1 / 0.6735;
constexpr int BufferReserve = 49'152; // bits
constexpr AVRational Clock{1, 90000};

AVRational ChooseRate(const Params& params, AVRational source)
{
    if (params.frameRate >= 1 && params.frameRate < Rate_OfSource)
        return Rates[params.frameRate - 1];
    const double wanted = source.num > 0 ? av_q2d(source) : params.standard == 2 ? 29.97 : 25;
    return std::ranges::min(Rates, {}, [&](AVRational rate) { return std::abs(av_q2d(rate) - wanted); });
}

void ChooseShape(const Params& params, const PictureFormat& source, PictureSteps& steps)
{
    const auto side = [](LONG wanted, int given) {
        return std::clamp(wanted > 0 ? wanted : given, 2, LargestSide) & ~1;
    };
    steps.width = side(params.width, source.width);
    steps.height = side(params.height, source.height);
    const auto distance = [&](AVRational aspect) { return GetShapeDistance(source, aspect); };
    const AVRational normal{4, 3}, wide{16, 9}, squarePixels{steps.width, steps.height};
    AVRational aspect = params.aspect == Aspect_Normal ? normal
                        : params.aspect == Aspect_Wide ? wide
                                                       : std::ranges::min({normal, wide, squarePixels}, {}, distance);
    const double pixel = av_q2d(av_div_q(aspect, squarePixels));
    if (params.mpeg1 == 1 && (pixel < NarrowestPixel || pixel > WidestPixel)) // what remains gets bars
        aspect = av_mul_q(av_d2q(std::clamp(pixel, NarrowestPixel, WidestPixel), 10'000), squarePixels);
    steps.aspectX = aspect.num;
    steps.aspectY = aspect.den;
}

// All that follows from a record and a source.
struct Plan
{
    Plan() = default;
    Plan(const Params& record, const PictureFormat& source) : params(record)
    {
        const AVCodecID codec = params.mpeg1 == 1 ? AV_CODEC_ID_MPEG1VIDEO : AV_CODEC_ID_MPEG2VIDEO;
        ChooseShape(params, source, steps);
        PictureEncoder::SetNeeds(codec, steps);
        if (steps.deinterlace != KaDeinterlace_Weave)
            params.signal = Signal_Progressive;
        if (params.signal == Signal_TopFirst || params.signal == Signal_BottomFirst)
            steps.fieldOrder = params.signal == Signal_TopFirst ? AV_FIELD_TT : AV_FIELD_BB;
        if (const HRESULT hr = PictureChain::GetResult(steps, source, &result); FAILED(hr))
            AtlThrow(hr);
        result.frameRate = ChooseRate(params, source.frameRate);
        result.averageRate = {0, 1};
        SetFilmColors(codec, "mpeg", source, steps, result);

        // Even a still picture takes a few bits for each block of 16 x 16.
        const double rate = av_q2d(result.frameRate);
        const auto least = static_cast<int64_t>(rate * result.width * result.height / 64) + 10'000;
        // A constant rate is kept by stuffing, for which the library has so much room behind a picture: little where
        // one thread encodes it, as with a single row of blocks.
        const int columns = (result.width + 15) / 16, rows = (result.height + 15) / 16;
        const double room = columns * rows * (rows > 1 ? 22'000.0 : 500.0) + 70'000;
        const int64_t most = std::min(MostBitrate, static_cast<int64_t>(rate * room));
        average = std::clamp(params.averageBitrate > 0 ? params.averageBitrate : UsualBitrate, least, most);
        const bool hasPeak = params.bitrateMode != Bitrate_Constant;
        stream->bit_rate = hasPeak ? std::clamp<int64_t>(params.peakBitrate, average, MostBitrate) : average;
        stream->codec_type = AVMEDIA_TYPE_VIDEO;
        stream->codec_id = codec;
        stream->format = result.pixelFormat;
        stream->width = result.width;
        stream->height = result.height;
        stream->sample_aspect_ratio = result.pixelAspect;
        stream->level = GetMpegLevel(result.width, result.height, result.frameRate, stream->bit_rate, params.level);
    }

    PictureEncoderSettings GetSettings(bool codesFields) const
    {
        const bool isMpeg1 = stream->codec_id == AV_CODEC_ID_MPEG1VIDEO;
        PictureEncoderSettings settings;
        settings.codec = stream->codec_id;
        settings.bitrate = average;
        settings.longestGop = std::clamp(params.maxGop, 1, 600);
        settings.longestBRun = std::clamp(params.maxBFrames, 0, std::min(settings.longestGop - 1, 16));
        settings.codesFields = codesFields;
        settings.hasFixedRate = settings.repeatsHeaders = true;
        if (av_cpu_count() == 1)
            settings.threads = 2; // for the room behind its pictures
        const auto peak = static_cast<int>(stream->bit_rate);
        // On a Video CD the muxer has no time to spare: while the buffer of the pictures is nearly empty, sound comes
        // late.
        const int buffer = GetMpegBufferBits(*stream) - (isMpeg1 ? BufferReserve : 0);
        settings.options = FormatNarrow("%s:%s:mpv_flags=+strict_gop:maxrate=%d:bufsize=%d", KeepsToBuffer,
                                        Searches[std::clamp(params.complexity, 0, 4)], peak, buffer);
        // One less: at an exactly constant rate the library ends the process over a picture that overruns the buffer.
        if (params.bitrateMode == Bitrate_Constant || (isMpeg1 && average == peak))
            settings.options += FormatNarrow(":minrate=%d", peak - 1);
        if (!isMpeg1)
            settings.options += FormatNarrow(":profile=%d:level=%d", Profile_Main, stream->level);
        if (!isMpeg1 && result.width == 480) // Super Video CDs want room for their scan information
            settings.options += ":scan_offset=1";
        return settings;
    }

    Params params{};
    PictureSteps steps;
    PictureFormat result;
    int64_t average = 0;
    CStreamParameters stream; // its bit_rate is the peak
};

// The stream has a picture in every place of an even row, which begins less than one picture from time 0: each
// picture that comes fills the places up to the next one's, the first one also those before it.
class MpegEncoder : public With<PictureEncoderFilter, IKDxMpegVideoEncoder>
{
public:
    MpegEncoder(IUnknown* outer, HRESULT*) : With(L"Kavo MPEG Encoder", outer, CLSID_KavoMpegVideoEncoder) {}

    HRESULT GetParams(Params* params) override
    {
        if (!params)
            return E_POINTER;
        const CAutoLock lock(&m_settingsLock);
        *params = m_params;
        return S_OK;
    }
    HRESULT SetParams(Params* params) override
    {
        if (!params)
            return E_POINTER;
        {
            const CAutoLock lock(&m_settingsLock);
            m_params = *params;
        }
        return OutputChanged();
    }

protected:
    std::vector<MediaStream> GetOutputs() override
    {
        if (InputStream(0).parameters->codec_id != AV_CODEC_ID_RAWVIDEO)
            return {};
        const Plan plan = MakePlan();
        return {StreamFromParameters(*plan.stream, Clock, plan.result.frameRate)};
    }

    HRESULT OnStart() override
    {
        m_plan = MakePlan();
        m_sourceRate = InputStream(0).frameRate;
        m_chain = std::make_unique<PictureChain>(m_plan.steps, m_sourceRate);
        return S_OK;
    }
    HRESULT Process(int input, MediaUnit unit) override
    {
        // A film that begins without fields has none to its end: what comes interlaced later is deinterlaced.
        if (!m_pictures && m_plan.params.signal == Signal_OfPictures && !CodesFields(*unit.frame))
        {
            m_plan.steps.deinterlace = KaDeinterlace_InterpolateAdaptive;
            m_chain = std::make_unique<PictureChain>(m_plan.steps, m_sourceRate);
        }
        return With::Process(input, std::move(unit));
    }
    HRESULT OnPicture(FramePtr picture, AVRational timeBase) override
    {
        if (picture->pts == AV_NOPTS_VALUE)
            picture->pts = m_pictures ? FromMediaTime(m_end, timeBase) : 0;
        const REFERENCE_TIME start = ToMediaTime(picture->pts, timeBase);
        if (const HRESULT hr = m_pictures ? S_OK : Begin(*picture, start); FAILED(hr))
            return hr;
        m_end =
            start + (Duration(*picture) > 0 ? ToMediaTime(Duration(*picture), timeBase)
                                            : ToMediaTime(1, av_inv_q(m_sourceRate.num > 0 ? m_sourceRate : Rate())));
        const LONG signal = m_plan.params.signal;
        const bool hasFields = IsInterlaced(*picture) && signal != Signal_Progressive;
        if (signal != Signal_OfPictures)
            SetFields(*picture, signal != Signal_Progressive, signal == Signal_TopFirst);
        else if (IsInterlaced(*picture))
            m_isTopFirst = IsTopFieldFirst(*picture);
        else // between interlaced pictures the order stays
            SetFields(*picture, false, m_isTopFirst);
        m_pictures->Put(std::move(picture), timeBase, hasFields);
        return EncodeReady();
    }
    HRESULT OnPicturesEnd() override
    {
        if (!m_pictures)
            return HRESULT_FROM_WIN32(ERROR_INVALID_DATA);
        m_pictures->End(std::min(m_end, SegmentStop() - SegmentStart()));
        HRESULT hr = EncodeReady();
        if (hr == S_OK)
            hr = Encode(nullptr, MediaTimeBase);
        return hr == S_OK && m_lastPacket ? EndSequence() : hr;
    }
    HRESULT OnPacket(PacketPtr packet) override
    {
        av_packet_rescale_ts(packet.get(), m_encoder.TimeBase(), Clock);
        packet->pts += FromMediaTime(m_origin, Clock);
        packet->dts += FromMediaTime(m_origin, Clock);
        m_lastPacket.swap(packet);
        return packet ? Deliver(std::move(packet), Clock) : S_OK;
    }
    void OnStop() override
    {
        PictureEncoderFilter::OnStop();
        m_pictures.reset();
        m_lastPacket.reset();
    }

private:
    Plan MakePlan()
    {
        Params params{};
        GetParams(&params);
        return {params, GetPictureFormat(InputStream(0))};
    }
    AVRational Rate() const { return m_plan.result.frameRate; }

    // Streams don't always tell that they have fields, so the first picture has a say.
    bool CodesFields(const AVFrame& first) const
    {
        const LONG signal = m_plan.params.signal;
        return signal == Signal_OfPictures ? IsInterlaced(first) || m_plan.result.fieldOrder != AV_FIELD_PROGRESSIVE
                                           : signal != Signal_Progressive;
    }
    HRESULT Begin(const AVFrame& first, REFERENCE_TIME start)
    {
        const AVRational onePicture = av_inv_q(Rate());
        m_origin = start - ToMediaTime(std::max<int64_t>(0, FromMediaTime(start, onePicture)), onePicture);
        m_pictures.emplace(Rate(), m_origin, m_sourceRate);
        const AVFieldOrder told = m_plan.result.fieldOrder;
        m_isTopFirst = told == AV_FIELD_TT || told == AV_FIELD_TB;
        return m_encoder.Open(m_plan.GetSettings(CodesFields(first)), m_plan.result);
    }
    HRESULT EncodeReady()
    {
        HRESULT hr = S_OK;
        for (FramePtr picture; hr == S_OK && (picture = m_pictures->Take());)
            hr = IsStopping() ? S_FALSE : Encode(picture.get(), av_inv_q(Rate()));
        return hr;
    }
    // The library leaves the end code out, and some decoders wait for it before they show the last pictures.
    HRESULT EndSequence()
    {
        constexpr uint8_t endCode[] = {0x00, 0x00, 0x01, 0xB7};
        const int size = m_lastPacket->size;
        Check(av_grow_packet(m_lastPacket.get(), sizeof(endCode)));
        std::ranges::copy(endCode, m_lastPacket->data + size);
        return Deliver(std::move(m_lastPacket), Clock);
    }

    CCritSec m_settingsLock; // guards the record
    Params m_params{.standard = 1,
                    .mpeg1 = 2,
                    .aspect = Aspect_OfPicture,
                    .frameRate = Rate_OfSource,
                    .complexity = 2,
                    .bitrateMode = Bitrate_Variable,
                    .maxGop = 12,
                    .maxBFrames = 2,
                    .signal = Signal_OfPictures,
                    .averageBitrate = UsualBitrate,
                    .peakBitrate = 9'000'000,
                    .profile = Profile_Main};

    // A run.
    Plan m_plan;
    AVRational m_sourceRate{0, 1};
    REFERENCE_TIME m_origin = 0;            // of place 0
    std::optional<EvenPictures> m_pictures; // from the first one on
    REFERENCE_TIME m_end = 0;               // of the latest one
    bool m_isTopFirst = false;
    PacketPtr m_lastPacket; // held back, for it may be the last of all
};

const ClassRegistration registration(ClassEntry{CLSID_KavoMpegVideoEncoder, CreateComponent<MpegEncoder>,
                                                L"Kavo MPEG Encoder"});
} // namespace
} // namespace Media
