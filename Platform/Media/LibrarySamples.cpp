// Samples that carry the codec library's frames and packets, and their look as plain bytes.
#include "Media/LibraryTypes.h"
#include "DirectShow/Samples.h"

#include <algorithm>
#include <climits>

extern "C"
{
#include <libavformat/avformat.h>
#include <libavutil/imgutils.h>
#include <libswresample/swresample.h>
#include <libswscale/swscale.h>
}

// Converts to units of 100 ns: 90000 at 1/90000 gives 10000000. The marker for a missing time is
// swapped first, since av_rescale_q would scale it like a number.
REFERENCE_TIME ToMediaTime(int64_t value, AVRational timeBase)
{
    return value == AV_NOPTS_VALUE ? NoMediaTime : av_rescale_q(value, timeBase, MediaTimeBase);
}
// The way back, rounded to the nearest unit: 333667 at 1/1000 becomes 33, so a coarse time base
// loses precision.
int64_t FromMediaTime(REFERENCE_TIME time, AVRational timeBase)
{
    return time == NoMediaTime ? AV_NOPTS_VALUE : av_rescale_q(time, MediaTimeBase, timeBase);
}

// Counts and other results from 0 up become S_OK. The end of the data becomes S_FALSE, which
// SUCCEEDED accepts, so callers have to test for it themselves.
HRESULT HResultFromAv(int error)
{
    if (error >= 0)
        return S_OK;
    switch (error)
    {
    case AVERROR_EOF:
        return S_FALSE;
    case AVERROR(ENOMEM):
        return E_OUTOFMEMORY;
    // ByteReaderSource reports an interrupted read as AVERROR_EXIT; here it becomes E_ABORT again.
    case AVERROR_EXIT:
        return E_ABORT;
    case AVERROR_INVALIDDATA:
        return HRESULT_FROM_WIN32(ERROR_INVALID_DATA);
    case AVERROR(EINVAL):
        return E_INVALIDARG;
    case AVERROR(ENOSYS):
    case AVERROR_PATCHWELCOME:
        return E_NOTIMPL;
    case AVERROR(ENOSPC):
    case AVERROR(EACCES):
    case AVERROR(EIO):
        // AVERROR holds the errno value negated, and AVUNERROR turns it positive again for
        // ErrorFromErrno.
        return HRESULT_FROM_WIN32(static_cast<LONG>(ErrorFromErrno(AVUNERROR(error))));
    default:
        return E_FAIL;
    }
}

// ------------------------------------------------------------------------------------------------------------ the unit
REFERENCE_TIME MediaUnit::Start() const
{
    if (frame)
        return ToMediaTime(frame->pts, timeBase);
    if (!packet)
        return NoMediaTime;
    // A packet without a presentation time is placed by its decoding time.
    return ToMediaTime(packet->pts != AV_NOPTS_VALUE ? packet->pts : packet->dts, timeBase);
}
// Gives the start again when no length is known, so an end equal to the start means "unknown".
// Sound is measured by its samples: 1024 at 48000 Hz last 213333 units. An empty unit leaves at
// the first test, because Start has no time for it; that keeps the later use of packet valid.
REFERENCE_TIME MediaUnit::End() const
{
    const REFERENCE_TIME start = Start();
    if (start == NoMediaTime)
        return start;
    if (frame && frame->nb_samples > 0 && frame->sample_rate > 0)
        return start + av_rescale(frame->nb_samples, 10'000'000, frame->sample_rate);
    const int64_t duration = frame ? Media::Duration(*frame) : packet->duration;
    return duration > 0 ? start + ToMediaTime(duration, timeBase) : start;
}
size_t MediaUnit::Size() const
{
    if (packet)
        return static_cast<size_t>(packet->size);
    // Adds up whole buffers with their padding, so this is the memory that the frame refers to and
    // can exceed the bytes of the visible picture.
    size_t size = 0;
    for (size_t i = 0; frame && i < AV_NUM_DATA_POINTERS && frame->buf[i]; ++i)
        size += frame->buf[i]->size;
    return size;
}

// ---------------------------------------------------------------------------------------------------- frames and bytes
namespace
{
PacketPtr NewBytes(int64_t size)
{
    PacketPtr packet(av_packet_alloc());
    // av_new_packet puts padding behind the data, so the limit leaves room for it and also keeps
    // the cast to int in range. A size beyond it is reported as lack of memory too.
    if (size > INT_MAX - AV_INPUT_BUFFER_PADDING_SIZE || !packet ||
        av_new_packet(packet.get(), static_cast<int>(size)) < 0)
        AtlThrow(E_OUTOFMEMORY);
    return packet;
}
FramePtr NewFrame()
{
    FramePtr frame(av_frame_alloc());
    if (!frame)
        AtlThrow(E_OUTOFMEMORY);
    return frame;
}
void Check(int result)
{
    // AVERROR_EOF would become S_FALSE, and an exception carrying a success code could pass for
    // success; it is thrown as E_FAIL.
    if (result < 0)
        AtlThrow(HResultFromAv(result) == S_FALSE ? E_FAIL : HResultFromAv(result));
}

// The planes of a picture as it stands in a sample's bytes.
struct Picture
{
    uint8_t* data[4]{};
    int lines[4]{};

    // Computes pointers into the caller's bytes and owns nothing, so the bytes must outlive it.
    // They must also hold PictureSize bytes for the same format and stream, which isn't checked
    // here.
    Picture(BYTE* bytes, const PixelLayout& format, const MediaStream& stream)
    {
        const int width = stream.parameters->width, height = stream.parameters->height;
        Check(av_image_fill_arrays(data, lines, bytes, format.format, width, height, 1));
        // YV12 stores V before U, but the library looks for U in data[1]. In a picture of 4 by 2,
        // V starts at byte 8 and U at 10; after the swap data[1] points to 10. Both planes have
        // equal line lengths, so those stay.
        if (format.subtype == MEDIASUBTYPE_YV12)
            std::swap(data[1], data[2]);
        // RGB pictures stand upside down unless their height says otherwise.
        const VIDEOINFOHEADER2* extended = stream.type.VideoInfo2();
        const VIDEOINFOHEADER* plain = stream.type.VideoInfo();
        const LONG told = extended ? extended->bmiHeader.biHeight : plain ? plain->bmiHeader.biHeight : 0;
        // Starts at the last line and walks back: with 480 lines of 1920 bytes, data[0] moves on
        // by 1920 * 479 and lines[0] becomes -1920. Copying and scaling then turn the picture over
        // without a step of their own.
        if (format.compression == 0 && told > 0)
        {
            data[0] += static_cast<ptrdiff_t>(lines[0]) * (height - 1);
            lines[0] = -lines[0];
        }
    }
};
int64_t PictureSize(const PixelLayout& format, const AVCodecParameters& stream)
{
    // The alignment of 1 must match the one in Picture, or its planes would reach beyond a buffer
    // of this size.
    const int size = av_image_get_buffer_size(format.format, stream.width, stream.height, 1);
    Check(size);
    return size;
}

struct ScalerDeleter
{
    void operator()(SwsContext* scaler) const { sws_freeContext(scaler); }
};
struct ResamplerDeleter
{
    void operator()(SwrContext* resampler) const { swr_free(&resampler); }
};

// The result has the size and format of the stream, not of the frame: equal ones are copied plane
// by plane, others go through the scaler.
PacketPtr PictureToBytes(const AVFrame& frame, const MediaStream& stream, const PixelLayout& format)
{
    const int width = stream.parameters->width, height = stream.parameters->height;
    PacketPtr bytes = NewBytes(PictureSize(format, *stream.parameters));
    Picture picture(bytes->data, format, stream);
    // YUVJ420P has the same planes as YUV420P and differs in its colour range, so its values are
    // copied as they are, without range conversion.
    const bool isSame =
        frame.width == width && frame.height == height &&
        (frame.format == format.format || (frame.format == AV_PIX_FMT_YUVJ420P && format.format == AV_PIX_FMT_YUV420P));
    if (isSame)
    {
        av_image_copy(picture.data, picture.lines, const_cast<const uint8_t**>(frame.data), frame.linesize,
                      format.format, width, height);
        return bytes;
    }
    const std::unique_ptr<SwsContext, ScalerDeleter> scaler(
        sws_getContext(frame.width, frame.height, static_cast<AVPixelFormat>(frame.format), width, height,
                       format.format, SWS_BICUBIC, nullptr, nullptr, nullptr));
    if (!scaler)
        AtlThrow(VFW_E_TYPE_NOT_ACCEPTED);
    Check(sws_scale(scaler.get(), frame.data, frame.linesize, 0, frame.height, picture.data, picture.lines));
    return bytes;
}

// Copies the bytes, so the frame doesn't depend on the buffer they came from. The size is tested
// first because Picture derives its pointers from the stream's dimensions alone.
FramePtr BytesToPicture(const BYTE* bytes, int64_t size, const MediaStream& stream, const PixelLayout& format)
{
    if (size < PictureSize(format, *stream.parameters))
        AtlThrow(E_INVALIDARG);
    FramePtr frame = NewFrame();
    frame->format = format.format;
    frame->width = stream.parameters->width;
    frame->height = stream.parameters->height;
    frame->sample_aspect_ratio = stream.parameters->sample_aspect_ratio;
    Check(av_frame_get_buffer(frame.get(), 0));
    // Picture wants writable bytes, but here it is the source of the copy and nothing is written
    // through it.
    Picture picture(const_cast<BYTE*>(bytes), format, stream);
    av_image_copy(frame->data, frame->linesize, const_cast<const uint8_t**>(picture.data), picture.lines, format.format,
                  frame->width, frame->height);
    return frame;
}

// Makes room for values as wide as pcm.format, which takes 4 bytes for 24-bit sound, and packs
// those to 3 bytes in place at the end.
PacketPtr SoundToBytes(const AVFrame& frame, const PcmFormat& pcm)
{
    const int channels = frame.ch_layout.nb_channels;
    const int64_t values = static_cast<int64_t>(frame.nb_samples) * channels;
    PacketPtr bytes = NewBytes(values * av_get_bytes_per_sample(pcm.format));
    // pcm.format keeps the channels interleaved, so with equal formats all values are in data[0].
    if (frame.format == pcm.format)
        std::memcpy(bytes->data, frame.data[0], static_cast<size_t>(bytes->size));
    else
    {
        SwrContext* made = nullptr;
        const auto layout = const_cast<AVChannelLayout*>(&frame.ch_layout);
        Check(swr_alloc_set_opts2(&made, layout, pcm.format, frame.sample_rate, layout,
                                  static_cast<AVSampleFormat>(frame.format), frame.sample_rate, 0, nullptr));
        const std::unique_ptr<SwrContext, ResamplerDeleter> resampler(made);
        Check(swr_init(resampler.get()));
        // Rate and channel layout are the same on both sides, so as many samples come out as go in
        // and the buffer suffices. extended_data also reaches the planes of channels beyond those
        // that fit in data.
        Check(swr_convert(resampler.get(), &bytes->data, frame.nb_samples,
                          const_cast<const uint8_t**>(frame.extended_data), frame.nb_samples));
    }
    if (pcm.bits == 24) // the upper three bytes of each value
    {
        // Value 1 moves from bytes 5-7 to 3-5: the areas overlap, hence memmove. Going upwards is
        // essential, as each write ends before the next value to be read.
        for (int64_t i = 0; i < values; ++i)
            std::memmove(bytes->data + 3 * i, bytes->data + 4 * i + 1, 3);
        av_shrink_packet(bytes.get(), static_cast<int>(values * 3));
    }
    return bytes;
}

// The reverse of SoundToBytes, with rate and channels taken from the stream.
FramePtr BytesToSound(const BYTE* bytes, int64_t size, const MediaStream& stream, const PcmFormat& pcm)
{
    const int channels = stream.parameters->ch_layout.nb_channels;
    const int64_t width = pcm.bits / 8, block = width * channels;
    // Without channels or whole bytes per value the block would be 0, and the division below would
    // fail.
    if (block <= 0 || stream.parameters->sample_rate <= 0)
        AtlThrow(E_INVALIDARG);
    FramePtr frame = NewFrame();
    frame->format = pcm.format;
    // An incomplete block at the end is dropped: 1003 bytes of 16-bit stereo give 250 samples and
    // leave 3 bytes out.
    frame->nb_samples = static_cast<int>(std::min<int64_t>(size / block, INT_MAX));
    frame->sample_rate = stream.parameters->sample_rate;
    Check(av_channel_layout_copy(&frame->ch_layout, &stream.parameters->ch_layout));
    // av_frame_get_buffer refuses a frame without samples, so an empty one goes back without a
    // buffer.
    if (frame->nb_samples == 0)
        return frame;
    Check(av_frame_get_buffer(frame.get(), 0));
    const int64_t values = frame->nb_samples * static_cast<int64_t>(channels);
    if (pcm.bits != 24)
        std::memcpy(frame->data[0], bytes, static_cast<size_t>(values * width));
    else
    {
        // Puts three bytes above a zero low byte: 56 34 12 becomes 00 56 34 12, the layout that
        // SoundToBytes takes apart again.
        for (int64_t i = 0; i < values; ++i)
        {
            frame->data[0][4 * i] = 0;
            std::memcpy(frame->data[0] + 4 * i + 1, bytes + 3 * i, 3);
        }
    }
    return frame;
}

// Decoded data as a frame; null for coded ones.
FramePtr BytesToFrame(const BYTE* bytes, int64_t size, const CMediaType& type)
{
    if (const PcmFormat* pcm = FindPcmFormat(type))
        return BytesToSound(bytes, size, StreamFromType(type), *pcm);
    // A known pixel layout counts only with the video major type; otherwise the data is treated as
    // coded.
    const PixelLayout* format = FindPixelLayout(type.subtype);
    return format && type.majortype == MEDIATYPE_Video ? BytesToPicture(bytes, size, StreamFromType(type), *format)
                                                       : nullptr;
}

// ---------------------------------------------------------------------------------------------------------- the sample
class CLibrarySample final : public CSampleBase, public ILibrarySample
{
public:
    // Needs a unit with a frame or a packet, since without a frame the packet is read unchecked;
    // CreateLibrarySample sees to that.
    CLibrarySample(MediaUnit unit, const CMediaType& type) : m_unit(std::move(unit)), m_streamType(type)
    {
        const REFERENCE_TIME start = m_unit.Start(), end = m_unit.End();
        // End equals start when the length is unknown, and then the sample gets a start time
        // alone.
        if (start != NoMediaTime)
            m_time.Set(&start, end > start ? &end : nullptr);
        m_isSyncPoint = m_unit.frame || m_unit.packet->flags & AV_PKT_FLAG_KEY;
        // Preroll lies wholly before time 0: -400000 to -66667 counts, -100000 to 233333 doesn't,
        // because part of it is still due.
        m_isPreroll = start != NoMediaTime && start < 0 && end <= 0;
    }

    HRESULT QueryInterface(REFIID id, void** out) override
    {
        if (!out)
            return E_POINTER;
        return id == ILibrarySample::iid ? GetInterface(static_cast<ILibrarySample*>(this), out)
                                         : CSampleBase::QueryInterface(id, out);
    }
    ULONG AddRef() override { return static_cast<ULONG>(++m_count); }
    ULONG Release() override
    {
        // The count is kept in a local because the members are gone after the delete.
        const LONG count = --m_count;
        if (count == 0)
            delete this;
        return static_cast<ULONG>(count);
    }

    const AVFrame* GetFrame() override { return m_unit.frame.get(); }
    const AVPacket* GetPacket() override { return m_unit.packet.get(); }
    AVRational GetTimeBase() override { return m_unit.timeBase; }

    // For a packet these are its own bytes, which clones from GetSampleUnit may share. For a frame
    // they are a converted copy, so writing there doesn't change what GetFrame returns.
    HRESULT GetPointer(BYTE** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        const AVPacket* bytes = nullptr;
        const HRESULT hr = GetBytes(&bytes);
        if (SUCCEEDED(hr))
            *out = bytes->data;
        return hr;
    }
    // The first call on a frame converts it, as the size comes from the finished bytes. A failed
    // conversion reads as 0.
    LONG GetSize() override
    {
        const AVPacket* bytes = nullptr;
        return SUCCEEDED(GetBytes(&bytes)) ? bytes->size : 0;
    }
    LONG GetActualDataLength() override
    {
        const LONG size = GetSize();
        return m_length < 0 ? size : std::min<LONG>(m_length, size);
    }
    HRESULT SetActualDataLength(LONG length) override
    {
        // GetSize gives the full size whatever length was set before, so a shortened sample can be
        // lengthened again.
        if (length < 0 || length > GetSize())
            return VFW_E_BUFFER_OVERFLOW;
        m_length = length;
        return S_OK;
    }

private:
    // Made when somebody asks for the first time.
    HRESULT GetBytes(const AVPacket** bytes)
    {
        // A packet already is bytes, and m_unit is const, so this way needs no lock.
        if (!m_unit.frame)
        {
            *bytes = m_unit.packet.get();
            return S_OK;
        }
        // Two threads may ask at once; the lock lets one convert and the other find the result.
        // Once made, m_bytes isn't replaced, so the pointers handed out hold as long as the
        // sample. After a failure it stays null and the next call tries again.
        const std::lock_guard lock(m_bytesLock);
        const HRESULT hr = m_bytes ? S_OK : GetFrameBytes(*m_unit.frame, m_streamType, &m_bytes);
        *bytes = m_bytes.get();
        return hr;
    }

    // Starts at 0: the CComPtr in CreateLibrarySample takes the first reference.
    std::atomic<LONG> m_count{0};
    const MediaUnit m_unit;
    const CMediaType m_streamType;
    std::mutex m_bytesLock;
    PacketPtr m_bytes;
    LONG m_length = -1; // all
};
} // namespace

// The helpers report failures by AtlThrow, hence the call within Guarded. out is assigned only
// when the conversion has succeeded.
HRESULT GetFrameBytes(const AVFrame& frame, const CMediaType& type, PacketPtr* out)
{
    return Guarded([&] {
        if (const PcmFormat* pcm = FindPcmFormat(type))
            *out = SoundToBytes(frame, *pcm);
        else if (const PixelLayout* format = FindPixelLayout(type.subtype))
            *out = PictureToBytes(frame, StreamFromType(type), *format);
        else
            return VFW_E_TYPE_NOT_ACCEPTED;
        return S_OK;
    });
}

HRESULT CreateLibrarySample(MediaUnit unit, const CMediaType& type, IMediaSample** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    if (!unit)
        return E_INVALIDARG;
    return Guarded([&] { return CComPtr<IMediaSample>(new CLibrarySample(std::move(unit), type)).CopyTo(out); });
}

// Turns a sample into a unit. One of our own shares its frame or packet where it can; from others
// the bytes are copied. Uncompressed data comes out as a frame either way, coded data as a packet.
// out is left alone on failure.
HRESULT GetSampleUnit(IMediaSample* sample, const CMediaType& type, MediaUnit* out)
{
    if (!sample || !out)
        return E_POINTER;
    return Guarded([&] {
        MediaUnit unit;
        if (CComQIPtr<ILibrarySample> shared{sample})
        {
            unit.timeBase = shared->GetTimeBase();
            // The clone refers to the same buffers, so no picture or sound is converted or copied
            // for a frame that has them.
            if (const AVFrame* frame = shared->GetFrame())
                unit.frame.reset(av_frame_clone(frame));
            else
            {
                const AVPacket* packet = shared->GetPacket();
                unit.frame = BytesToFrame(packet->data, packet->size, type);
                // A packet can hold plain PCM or pixels. The new frame takes over its times
                // unscaled, which is right because unit.timeBase is the packet's.
                if (unit.frame)
                {
                    unit.frame->pts = packet->pts != AV_NOPTS_VALUE ? packet->pts : packet->dts;
                    Media::Duration(*unit.frame) = packet->duration;
                }
                else
                    unit.packet.reset(av_packet_clone(packet));
            }
            // Both clone functions return null when memory runs out, and the unit is then empty.
            if (!unit)
                return E_OUTOFMEMORY;
            *out = std::move(unit);
            return S_OK;
        }

        BYTE* bytes = nullptr;
        const HRESULT hr = sample->GetPointer(&bytes);
        const LONG size = sample->GetActualDataLength();
        if (FAILED(hr) || size < 0)
            return FAILED(hr) ? hr : E_FAIL;
        REFERENCE_TIME start = NoMediaTime, end = NoMediaTime;
        const HRESULT timed = sample->GetTime(&start, &end);
        // GetTime may have written something before it failed, so the start is reset.
        if (FAILED(timed))
            start = NoMediaTime;
        // VFW_S_NO_STOP_TIME is a success as well, but its end means nothing; only S_OK gives a
        // duration.
        const int64_t duration = timed == S_OK ? end - start : 0;
        unit.frame = BytesToFrame(bytes, size, type);
        if (unit.frame)
        {
            // These times are already in REFERENCE_TIME units and go in unscaled, with
            // unit.timeBase left as MediaUnit sets it up.
            unit.frame->pts = start;
            Media::Duration(*unit.frame) = duration;
        }
        else
        {
            // The buffer belongs to the sample and may be used again after its release, so the
            // unit gets a copy.
            unit.packet = NewBytes(size);
            std::memcpy(unit.packet->data, bytes, static_cast<size_t>(size));
            unit.packet->pts = start;
            unit.packet->duration = duration;
            // IsSyncPoint answers no with S_FALSE, which SUCCEEDED would take for yes.
            if (sample->IsSyncPoint() == S_OK)
                unit.packet->flags |= AV_PKT_FLAG_KEY;
        }
        *out = std::move(unit);
        return S_OK;
    });
}
