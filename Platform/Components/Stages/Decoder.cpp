// Decoders for sound and pictures: whatever the codec library reads becomes PCM or upright YV12.
#include "Media/Component.h"
#include "Media/Library.h"
#include "Media/PictureChain.h"

#include <algorithm>
#include <cmath>

extern "C"
{
#include <libavutil/cpu.h>
}

namespace Media
{
namespace
{
// What both kinds do alike.
class Decoder : public CMediaTransform
{
public:
    Decoder(const wchar_t* name, IUnknown* outer, REFCLSID clsid, AVMediaType kind, const InputOptions& options)
        : CMediaTransform(name, outer, clsid, options), m_kind(kind)
    {
    }

protected:
    HRESULT CheckInput(int input, const CMediaType& type) override
    {
        const MediaStream stream = StreamFromType(type);
        return CanDecode(*stream.parameters) ? S_OK : S_FALSE;
    }
    HRESULT OnInputConnected(int input) override
    {
        return CanDecode(*InputStream(input).parameters) ? S_OK : VFW_E_TYPE_NOT_ACCEPTED;
    }

    HRESULT OnStart() override
    {
        return Guarded([&] {
            const MediaStream stream = InputStream(0);
            m_timeBase = stream.timeBase;
            const AVCodec* codec = avcodec_find_decoder(stream.parameters->codec_id);
            m_codec = NewCodec(codec);
            Check(avcodec_parameters_to_context(m_codec.get(), stream.parameters.Get()));
            m_codec->pkt_timebase = stream.timeBase; // for cutting what the encoder put in front and behind
            // Each thread holds pictures of its own, and what comes behind needs a processor too. Sound takes so little
            // time that more threads only wait for each other.
            m_codec->thread_count = std::clamp(av_cpu_count() - 1, 1, m_kind == AVMEDIA_TYPE_VIDEO ? 15 : 3);
            Check(avcodec_open2(m_codec.get(), codec, nullptr));
            return S_OK;
        });
    }
    HRESULT Process(int input, MediaUnit unit) override
    {
        return Guarded([&]() -> HRESULT {
            if (unit.frame)
                return Give(std::move(unit.frame), unit.timeBase);
            if (av_cmp_q(unit.timeBase, m_timeBase) != 0)
            {
                av_packet_rescale_ts(unit.packet.get(), unit.timeBase, m_timeBase);
                unit.packet->time_base = m_timeBase;
            }
            return Send(unit.packet.get());
        });
    }
    HRESULT OnInputEnd(int input) override
    {
        return Guarded([&] {
            const HRESULT hr = Send(nullptr);
            return hr == S_OK ? GiveRest() : hr;
        });
    }
    void OnStop() override { m_codec.reset(); }

    virtual HRESULT Give(FramePtr frame, AVRational timeBase) = 0;
    virtual HRESULT GiveRest() { return S_OK; }

private:
    bool CanDecode(const AVCodecParameters& parameters) const
    {
        return parameters.codec_type == m_kind && avcodec_find_decoder(parameters.codec_id);
    }
    HRESULT Send(const AVPacket* packet)
    {
        for (;;)
        {
            const int sent = avcodec_send_packet(m_codec.get(), packet);
            HRESULT hr = S_OK;
            while (hr == S_OK)
            {
                FramePtr frame = NewFrame();
                const int received = avcodec_receive_frame(m_codec.get(), frame.get());
                if (received == AVERROR(EAGAIN) || received == AVERROR_EOF)
                    break;
                if (received == AVERROR(ENOMEM))
                    return E_OUTOFMEMORY;
                if (received < 0) // a damaged piece: go on behind it
                    continue;
                frame->pts = frame->best_effort_timestamp;
                hr = Give(std::move(frame), m_timeBase);
            }
            if (sent != AVERROR(EAGAIN) || hr != S_OK)
                return sent == AVERROR(ENOMEM) ? E_OUTOFMEMORY : hr;
        }
    }

    const AVMediaType m_kind;
    AVRational m_timeBase = MediaTimeBase;
    CodecPtr m_codec;
};

// ----------------------------------------------------------------------------------------------------------- sound
class AudioDecoder : public With<Decoder, IFallbackHandling>
{
public:
    AudioDecoder(IUnknown* outer, HRESULT*)
        : With(L"Kavo Audio Decoder 2", outer, CLSID_KavoAudioDecoder2, AVMEDIA_TYPE_AUDIO, {.decodes = true})
    {
    }
    HRESULT SetAbortOnMissingFallback(BOOL) override { return S_OK; }

protected:
    std::vector<MediaStream> GetOutputs() override
    {
        if (!IsInputConnected(0))
            return {};
        const MediaStream stream = InputStream(0);
        const AVCodecParameters& parameters = *stream.parameters;
        const AVChannelLayout& layout = parameters.ch_layout;
        const uint64_t mask = layout.order == AV_CHANNEL_ORDER_NATIVE ? layout.u.mask : 0;
        return {PcmStream(parameters.sample_rate, layout.nb_channels, GetBits(parameters), false, mask)};
    }
    HRESULT OnStart() override
    {
        m_next = AV_NOPTS_VALUE;
        return Decoder::OnStart();
    }
    // Many containers count in milliseconds: the samples follow each other without the gaps that their times would
    // show.
    HRESULT Give(FramePtr frame, AVRational timeBase) override
    {
        if (frame->sample_rate <= 0)
            return S_OK;
        const AVRational samples{1, frame->sample_rate};
        const bool hasNext = m_next != AV_NOPTS_VALUE && m_rate == frame->sample_rate;
        if (frame->pts != AV_NOPTS_VALUE)
        {
            const int64_t told = av_rescale_q(frame->pts, timeBase, samples);
            frame->pts = hasNext && std::abs(told - m_next) <= frame->sample_rate / 500 ? m_next : told;
        }
        else if (hasNext)
            frame->pts = m_next;
        Duration(*frame) = frame->nb_samples;
        m_rate = frame->sample_rate;
        m_next = frame->pts == AV_NOPTS_VALUE ? AV_NOPTS_VALUE : frame->pts + frame->nb_samples;
        return Deliver(std::move(frame), samples);
    }

private:
    // The depth that the stream names; lossy codecs have none.
    static int GetBits(const AVCodecParameters& parameters)
    {
        const AVCodecDescriptor* codec = avcodec_descriptor_get(parameters.codec_id);
        if (!codec || codec->props & AV_CODEC_PROP_LOSSY)
            return 16;
        const int bits =
            parameters.bits_per_raw_sample ? parameters.bits_per_raw_sample : parameters.bits_per_coded_sample;
        return bits <= 0 ? 16 : std::min((bits + 7) / 8 * 8, 32);
    }

    int m_rate = 0;
    int64_t m_next = AV_NOPTS_VALUE; // time of the sample that should come next
};

// -------------------------------------------------------------------------------------------------------- pictures
constexpr REFERENCE_TIME LongGap = 20'000'000;
constexpr size_t MostHeld = 4;

class VideoDecoder : public With<Decoder, ICodecAPI, IVideoDecoderDXVA, ISubpictureDisplay>
{
public:
    struct Row
    {
        CLSID clsid;
        const wchar_t* name;
    };
    VideoDecoder(IUnknown* outer, const Row& row)
        : With(row.name, outer, row.clsid, AVMEDIA_TYPE_VIDEO, {.count = 2, .decodes = true})
    {
    }
    // Decoding always runs on the processor: these settings are taken and have nothing to change.
    HRESULT SetEnabled(BOOL) override { return S_OK; }
    HRESULT FirstMode() override { return S_OK; }
    HRESULT SecondMode() override { return S_OK; }
    HRESULT IsSupported(const GUID*) override { return S_OK; }
    HRESULT IsModifiable(const GUID*) override { return S_OK; }
    HRESULT GetParameterRange(const GUID*, VARIANT*, VARIANT*, VARIANT*) override { return E_NOTIMPL; }
    HRESULT GetParameterValues(const GUID*, VARIANT**, ULONG*) override { return E_NOTIMPL; }
    HRESULT GetDefaultValue(const GUID*, VARIANT*) override { return E_NOTIMPL; }
    HRESULT GetValue(const GUID*, VARIANT*) override { return E_NOTIMPL; }
    HRESULT SetValue(const GUID* api, VARIANT* value) override { return api && value ? S_OK : E_POINTER; }

protected:
    // The second pin takes the subpictures of discs. They are let through on pins of their own, so here they end.
    HRESULT CheckInput(int input, const CMediaType& type) override
    {
        if (input == 0)
            return Decoder::CheckInput(input, type);
        return StreamFromType(type).parameters->codec_id == AV_CODEC_ID_DVD_SUBTITLE ? S_OK : S_FALSE;
    }
    HRESULT OnInputConnected(int input) override { return input == 0 ? Decoder::OnInputConnected(input) : S_OK; }
    HRESULT Process(int input, MediaUnit unit) override
    {
        m_hasData |= input == 0;
        return input == 0 ? Decoder::Process(input, std::move(unit)) : S_FALSE;
    }
    HRESULT OnInputEnd(int input) override
    {
        const HRESULT hr = input == 0 ? Decoder::OnInputEnd(input) : S_OK;
        // Damaged pieces are left out, but a film without any picture is none.
        return input == 0 && hr == S_OK && m_hasData && !m_chain ? HRESULT_FROM_WIN32(ERROR_INVALID_DATA) : hr;
    }

    // The splitter's type tells the upright size, the stream the stored one.
    std::vector<MediaStream> GetOutputs() override
    {
        if (!IsInputConnected(0))
            return {};
        const MediaStream stream = InputStream(0);
        const AVCodecParameters& parameters = *stream.parameters;
        int width = parameters.width, height = parameters.height;
        AVRational aspect = parameters.sample_aspect_ratio;
        if (IsOnItsSide(stream))
        {
            std::swap(width, height);
            aspect = av_inv_q(aspect);
        }
        DWORD interlace = 0;
        if (parameters.field_order > AV_FIELD_PROGRESSIVE)
        {
            const bool topFirst = parameters.field_order == AV_FIELD_TT || parameters.field_order == AV_FIELD_TB;
            interlace = AMINTERLACE_IsInterlaced | (topFirst ? AMINTERLACE_Field1First : 0);
        }
        MediaStream decoded = VideoStream(width, height, aspect, stream.frameRate, interlace);
        CopyColors(parameters, *decoded.parameters);
        // Players go by the size where nobody tells the colours: it is the stored one that counts.
        if (width != parameters.width && parameters.color_space == AVCOL_SPC_UNSPECIFIED)
        {
            const PictureColors usual = GetUsualColors(parameters.width, parameters.height);
            decoded.parameters->color_primaries = usual.primaries;
            decoded.parameters->color_trc = usual.transfer;
            decoded.parameters->color_space = usual.matrix;
        }
        return {std::move(decoded)};
    }
    HRESULT OnStart() override
    {
        m_chain.reset();
        m_held.clear();
        m_next = AV_NOPTS_VALUE;
        m_hasData = false;
        const MediaStream stream = InputStream(0);
        m_frameRate = stream.frameRate;
        m_aspect = stream.parameters->sample_aspect_ratio;
        return Decoder::OnStart();
    }
    HRESULT Give(FramePtr frame, AVRational timeBase) override
    {
        // Some containers give times to a part of the pictures only, bare streams to none.
        if (frame->pts == AV_NOPTS_VALUE)
            frame->pts = m_next == AV_NOPTS_VALUE ? 0 : m_next;
        if (Duration(*frame) <= 0 && m_frameRate.num > 0 && m_frameRate.den > 0)
            Duration(*frame) = av_rescale_q(1, av_inv_q(m_frameRate), timeBase);
        if (!m_held.empty() && frame->pts < m_held.front()->pts)
        {
            for (const FramePtr& held : m_held)
                held->pts = std::exchange(m_next, m_next + Duration(*held));
            const HRESULT hr = ShowHeld(timeBase);
            if (hr != S_OK)
                return hr;
        }
        else if (!m_held.empty() ||
                 (m_next != AV_NOPTS_VALUE && frame->pts > m_next + FromMediaTime(LongGap, timeBase)))
        {
            m_held.push_back(std::move(frame));
            return m_held.size() < MostHeld ? S_OK : ShowHeld(timeBase);
        }
        return Show(std::move(frame), timeBase);
    }
    HRESULT ShowHeld(AVRational timeBase)
    {
        HRESULT hr = S_OK;
        for (FramePtr& held : std::exchange(m_held, {}))
            hr = hr == S_OK ? Show(std::move(held), timeBase) : hr;
        return hr;
    }
    HRESULT Show(FramePtr frame, AVRational timeBase)
    {
        m_heldBase = timeBase;
        m_next = frame->pts + Duration(*frame);
        // The container's word on the aspect counts, until the pictures change theirs.
        if (!m_chain)
            m_firstAspect = frame->sample_aspect_ratio;
        if (m_aspect.num > 0 && frame->sample_aspect_ratio.num == m_firstAspect.num &&
            frame->sample_aspect_ratio.den == m_firstAspect.den)
            frame->sample_aspect_ratio = m_aspect;
        if (!m_chain)
        {
            PictureSteps steps;
            const AVFrameSideData* const matrix = av_frame_get_side_data(frame.get(), AV_FRAME_DATA_DISPLAYMATRIX);
            steps.rotation = GetRotation(matrix ? matrix->data : nullptr);
            // Damaged files, and recordings of several parts, may begin in another size than the one that was told.
            const PictureFormat told = GetPictureFormat(OutputStream());
            int width = frame->width, height = frame->height;
            if (steps.rotation % 180 != 0)
                std::swap(width, height);
            if (width != told.width || height != told.height)
                steps.KeepSize(told);
            m_chain = std::make_unique<PictureChain>(steps);
        }
        const HRESULT hr = m_chain->Put(frame.get(), timeBase);
        return SUCCEEDED(hr) ? GiveReady() : hr;
    }
    HRESULT GiveRest() override
    {
        HRESULT hr = ShowHeld(m_heldBase);
        if (hr != S_OK || !m_chain)
            return hr;
        hr = m_chain->Put(nullptr, MediaTimeBase);
        return SUCCEEDED(hr) ? GiveReady() : hr;
    }
    void OnStop() override
    {
        m_chain.reset();
        Decoder::OnStop();
    }

private:
    static bool IsOnItsSide(const MediaStream& stream)
    {
        const VIDEOINFOHEADER2* info = stream.type.VideoInfo2();
        return info && stream.parameters->width != stream.parameters->height &&
               info->bmiHeader.biWidth == stream.parameters->height &&
               info->bmiHeader.biHeight == stream.parameters->width;
    }
    HRESULT GiveReady()
    {
        FramePtr picture;
        HRESULT taken = S_OK;
        while ((taken = m_chain->Take(&picture)) == S_OK)
        {
            av_frame_remove_side_data(picture.get(), AV_FRAME_DATA_DISPLAYMATRIX);
            const HRESULT hr = Deliver(std::move(picture), m_chain->TimeBase());
            if (hr != S_OK)
                return hr;
        }
        return FAILED(taken) ? taken : S_OK;
    }

    std::unique_ptr<PictureChain> m_chain; // there from the first picture on
    bool m_hasData = false;
    AVRational m_frameRate{0, 1};
    AVRational m_aspect{0, 1}, m_firstAspect{0, 1}; // of the pixels: as described, as the first picture has it
    int64_t m_next = AV_NOPTS_VALUE;                // when the next picture should come
    // Far behind the one before: when the next ones turn back, their times were damaged.
    std::vector<FramePtr> m_held;
    AVRational m_heldBase = MediaTimeBase;
};
constexpr VideoDecoder::Row VideoDecoders[] = {
    {CLSID_KavoVideoDecoderNew, L"Kavo Video Decoder"},
    {CLSID_KavoVideoDecoderOld, L"Kavo Video Decoder (old)"},
};

const ClassRegistration audio(ClassEntry{CLSID_KavoAudioDecoder2, CreateComponent<AudioDecoder>,
                                         L"Kavo Audio Decoder 2", 0x600000});
const ClassRegistration video(MakeEntries<VideoDecoder, VideoDecoder::Row>(VideoDecoders, 0x600000));
} // namespace
} // namespace Media
