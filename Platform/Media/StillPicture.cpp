#include "StillPicture.h"

#include <KavoFilters.h>

#include <algorithm>
#include <cstring>

namespace Media
{
namespace
{
constexpr uint8_t Grey = 128; // also what a JPEG decoder makes of parts that are missing

int GetGreyBuffer(AVCodecContext* decoder, AVFrame* frame, int flags)
{
    const int code = avcodec_default_get_buffer2(decoder, frame, flags);
    if (code >= 0)
        std::memset(frame->data[0], Grey, static_cast<size_t>(frame->linesize[0]) * frame->height);
    return code;
}

bool IsMostThere(const AVFrame& picture)
{
    int rows = picture.height;
    const auto isMissing = [&](const uint8_t* row) {
        return std::all_of(row, row + picture.width, [](uint8_t value) { return value == Grey; });
    };
    while (rows > 0 && isMissing(picture.data[0] + ptrdiff_t{rows - 1} * picture.linesize[0]))
        --rows;
    return rows * 2 > picture.height;
}

HRESULT Decode(IStream* stream, FramePtr* picture, bool refusesDamage)
{
    return Guarded([&]() -> HRESULT {
        CComPtr<IByteReader> reader;
        Input input;
        HRESULT hr = CreateStreamReader(stream, &reader);
        if (SUCCEEDED(hr))
            hr = input.Open(reader, CLSID_KavoPhotoSource);
        if (FAILED(hr))
            return hr;
        const int index = av_find_best_stream(input.Context(), AVMEDIA_TYPE_VIDEO, -1, -1, nullptr, 0);
        Check(index);
        const AVCodecParameters& parameters = *input->streams[index]->codecpar;
        const AVCodec* const codec = avcodec_find_decoder(parameters.codec_id);
        if (!codec)
            return E_INVALIDARG;
        const CodecPtr decoder = NewCodec(codec);
        Check(avcodec_parameters_to_context(decoder.get(), &parameters));
        const bool mustBeChecked = !refusesDamage && codec->id == AV_CODEC_ID_MJPEG;
        if (refusesDamage)
            decoder->err_recognition |= AV_EF_EXPLODE;
        if (mustBeChecked)
            decoder->get_buffer2 = GetGreyBuffer;
        Check(avcodec_open2(decoder.get(), codec, nullptr));
        const PacketPtr packet = NewPacket();
        FramePtr frame = NewFrame();
        for (int code = AVERROR(EAGAIN); code < 0; code = avcodec_receive_frame(decoder.get(), frame.get()))
        {
            hr = input.Read(packet.get());
            if (FAILED(hr))
                return hr;
            Check(avcodec_send_packet(decoder.get(), hr == S_OK ? packet.get() : nullptr)); // the end twice: no picture
            av_packet_unref(packet.get());
        }
        hr = input.GetReadFailure(); // a decoder may make a picture of the first bytes alone
        if (SUCCEEDED(hr) && mustBeChecked && !IsMostThere(*frame))
            hr = HRESULT_FROM_WIN32(ERROR_INVALID_DATA);
        if (SUCCEEDED(hr))
            *picture = std::move(frame);
        return hr;
    });
}
} // namespace

HRESULT LoadPicture(IStream* stream, FramePtr* picture, Damage damage)
{
    const HRESULT hr = Decode(stream, picture, true);
    return SUCCEEDED(hr) || damage == Damage::Refuse ? hr : Decode(stream, picture, false);
}
} // namespace Media
