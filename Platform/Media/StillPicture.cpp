#include "StillPicture.h"

#include <KavoFilters.h>

namespace Media
{
HRESULT LoadPicture(IStream* stream, FramePtr* picture, Damage damage)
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
        if (damage == Damage::Refuse)
            decoder->err_recognition |= AV_EF_EXPLODE;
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
        if (SUCCEEDED(hr))
            *picture = std::move(frame);
        return hr;
    });
}
} // namespace Media
