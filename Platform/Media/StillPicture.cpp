/*
 * Decodes the first picture of an image stream and sets the caller's frame only on success.
 * LoadPicture sends a GIF to DecodeGif, which hands the file's bytes straight to the decoder.
 * Other formats go through DecodeFirst with a decoder that stops at damage. If that fails for a
 * JPEG, the file is opened again and decoded leniently into grey buffers, and IsMostThere judges
 * by the grey left over whether the result will do.
 */
#include "StillPicture.h"

#include "GifPixels.h"

#include <KavoFilters.h>

#include <algorithm>
#include <cstring>

namespace Media
{
namespace
{
constexpr uint8_t Grey = 128; // also what a JPEG decoder makes of parts that are missing

// Rows that the decoder never writes keep this grey, and IsMostThere looks for it. Only the first
// plane is filled, as only that one is examined.
int GetGreyBuffer(AVCodecContext* decoder, AVFrame* frame, int flags)
{
    const int code = avcodec_default_get_buffer2(decoder, frame, flags);
    if (code >= 0)
        std::memset(frame->data[0], Grey, static_cast<size_t>(frame->linesize[0]) * frame->height);
    return code;
}

// Counts missing rows from the bottom up and stops at the first with another value, so grey rows
// further up do no harm. Of 100 rows, 51 must remain: 50 * 2 isn't more than 100. A picture that
// is wholly of this grey counts as missing.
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

CodecPtr NewDecoder(const Input& input, int stream)
{
    const AVCodecParameters& parameters = *input->streams[stream]->codecpar;
    CodecPtr decoder = NewCodec(avcodec_find_decoder(parameters.codec_id));
    Check(avcodec_parameters_to_context(decoder.get(), &parameters));
    return decoder;
}

HRESULT DecodeFirst(Input& input, AVCodecContext* decoder, FramePtr* picture)
{
    Check(OpenCodec(decoder, nullptr));
    const PacketPtr packet = NewPacket();
    FramePtr frame = NewFrame();
    // Starts as if the decoder had asked for input, so that a packet is sent before the first
    // attempt to receive. An error in receiving also leads to the next packet.
    for (int code = AVERROR(EAGAIN); code < 0; code = avcodec_receive_frame(decoder, frame.get()))
    {
        const HRESULT hr = input.Read(packet.get());
        if (FAILED(hr))
            return hr;
        Check(avcodec_send_packet(decoder, hr == S_OK ? packet.get() : nullptr)); // the end twice: no picture
        av_packet_unref(packet.get());
    }
    const HRESULT hr = input.GetReadFailure(); // a decoder may make a picture of the first bytes alone
    if (SUCCEEDED(hr))
        *picture = std::move(frame);
    return hr;
}

// The library's reader gives nothing of a file that is cut off, but its decoder takes the bytes as they are.
HRESULT DecodeGif(IByteReader* file, AVCodecContext* decoder, FramePtr* picture)
{
    constexpr int64_t mostBeforePicture = 1 << 20;
    LONGLONG length = 0;
    ULONG read = 0;
    HRESULT hr = file->GetLength(&length);
    if (FAILED(hr))
        return hr;
    const PacketPtr packet = NewPacket();
    // Bounds the memory for long animations, of which only the first picture is needed: 1000 x
    // 1000 pixels allow 1,048,576 + 2,000,000 bytes at most.
    const int64_t longest = mostBeforePicture + int64_t{2} * decoder->width * decoder->height;
    Check(av_new_packet(packet.get(), static_cast<int>(std::min<int64_t>(length, longest))));
    hr = file->ReadAt(0, packet->data, static_cast<ULONG>(packet->size), &read);
    if (FAILED(hr))
        return hr;
    av_shrink_packet(packet.get(), static_cast<int>(read));
    if (GetGifPart({packet->data, read}) <= 0.5)
        return HRESULT_FROM_WIN32(ERROR_INVALID_DATA);
    FramePtr frame = NewFrame();
    Check(OpenCodec(decoder, nullptr));
    Check(avcodec_send_packet(decoder, packet.get()));
    Check(avcodec_receive_frame(decoder, frame.get()));
    *picture = std::move(frame);
    return S_OK;
}
} // namespace

HRESULT LoadPicture(IStream* stream, FramePtr* picture)
{
    return Guarded([&]() -> HRESULT {
        CComPtr<IByteReader> file;
        Input input;
        HRESULT hr = CreateStreamReader(stream, &file);
        if (SUCCEEDED(hr))
            hr = input.Open(file, CLSID_KavoPhotoSource);
        if (FAILED(hr))
            return hr;
        const int index = av_find_best_stream(input.Context(), AVMEDIA_TYPE_VIDEO, -1, -1, nullptr, 0);
        Check(index);
        const CodecPtr decoder = NewDecoder(input, index);
        if (decoder->codec_id == AV_CODEC_ID_GIF)
            return DecodeGif(file, decoder.get(), picture);
        decoder->err_recognition |= AV_EF_EXPLODE; // else it says nothing of damage
        hr = Guarded([&] { return DecodeFirst(input, decoder.get(), picture); });
        // The first attempt has used up packets, so the input must be opened anew for the second.
        // If that fails, the error of the first attempt stands.
        if (SUCCEEDED(hr) || decoder->codec_id != AV_CODEC_ID_MJPEG || FAILED(input.Open(file, CLSID_KavoPhotoSource)))
            return hr;

        FramePtr rest;
        const CodecPtr lenient = NewDecoder(input, index);
        // Must be set before DecodeFirst opens the decoder. This decoder also goes without
        // AV_EF_EXPLODE, so that it can carry on past damage.
        lenient->get_buffer2 = GetGreyBuffer;
        const HRESULT hrRest = Guarded([&] { return DecodeFirst(input, lenient.get(), &rest); });
        // The caller gets the strict attempt's error, not the lenient one's. rest may be looked at
        // only once hrRest is known to be a success.
        if (FAILED(hrRest) || !IsMostThere(*rest))
            return hr;
        *picture = std::move(rest);
        return S_OK;
    });
}
} // namespace Media
