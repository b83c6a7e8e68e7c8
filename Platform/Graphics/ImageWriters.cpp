/*
 * Writes pictures to a stream as BMP, PNG or JPEG. The first two go through Encode, where an
 * FFmpeg encoder makes one packet that is written in one go. JPEG goes through libjpeg, which
 * fills JpegWriter's buffer again and again and has it flushed. Both ways end in WriteAll.
 */
#include "Pixels.h"

#include <csetjmp>
#include <cstdio>

#include <jpeglib.h>

using namespace Media;

namespace Gdiplus
{
namespace
{
HRESULT WriteAll(IStream* stream, const void* bytes, size_t size)
{
    ULONG written = 0;
    const HRESULT hr = stream->Write(bytes, static_cast<ULONG>(size), &written);
    // A stream may report success after taking only part of the bytes; that counts as a failure
    // here.
    return SUCCEEDED(hr) && written != size ? E_FAIL : hr;
}

HRESULT Encode(const AVFrame& picture, AVCodecID id, IStream* stream)
{
    const AVCodec* const codec = avcodec_find_encoder(id);
    const CodecPtr encoder = NewCodec(codec);
    encoder->width = picture.width;
    encoder->height = picture.height;
    encoder->pix_fmt = static_cast<AVPixelFormat>(picture.format);
    // FFmpeg doesn't open a video encoder without a time base; for a single picture its value has
    // no effect.
    encoder->time_base = encoder->sample_aspect_ratio = {1, 1};
    const PacketPtr packet = NewPacket();
    Check(OpenCodec(encoder.get(), codec));
    Check(avcodec_send_frame(encoder.get(), &picture));
    // The null frame says that no more will come, so an encoder that holds pictures back gives out
    // its packet now.
    Check(avcodec_send_frame(encoder.get(), nullptr));
    Check(avcodec_receive_packet(encoder.get(), packet.get()));
    return WriteAll(stream, packet->data, packet->size);
}

// The library's own error handler would end the process: this one jumps back into Write.
class JpegWriter : jpeg_compress_struct
{
public:
    explicit JpegWriter(IStream* stream) : jpeg_compress_struct{}, m_stream(stream)
    {
        client_data = this;
        // The standard handlers are filled in first, so that the replacement below isn't
        // overwritten.
        err = jpeg_std_error(&m_errors);
        m_errors.error_exit = [](j_common_ptr jpeg) {
            std::longjmp(static_cast<JpegWriter*>(jpeg->client_data)->m_failure, 1);
        };
        m_target.init_destination = [](j_compress_ptr jpeg) { static_cast<JpegWriter*>(jpeg)->Flush(0); };
        m_target.empty_output_buffer = [](j_compress_ptr jpeg) -> boolean {
            // The library wants the whole buffer written here, whatever its counters say.
            static_cast<JpegWriter*>(jpeg)->Flush(BufferSize);
            return TRUE;
        };
        m_target.term_destination = [](j_compress_ptr jpeg) {
            // Only the used part is left to write: with 16000 of 16384 bytes free, that is 384.
            static_cast<JpegWriter*>(jpeg)->Flush(BufferSize - jpeg->dest->free_in_buffer);
        };
    }
    ~JpegWriter() { jpeg_destroy_compress(this); }

    HRESULT Write(const AVFrame& picture, int quality)
    {
        // The jump target must be set before the first call of the library. A jump runs no
        // destructors, so no local object here may need one.
        if (setjmp(m_failure))
            return E_FAIL;
        jpeg_create_compress(this);
        // jpeg_create_compress clears the structure except for the error handler and client_data,
        // so the target is set after it.
        dest = &m_target;
        image_width = picture.width;
        image_height = picture.height;
        input_components = 3;
        in_color_space = JCS_RGB;
        jpeg_set_defaults(this);
        jpeg_set_quality(this, quality, TRUE);
        jpeg_start_compress(this, TRUE);
        // jpeg_write_scanlines moves next_scanline on.
        while (next_scanline < image_height)
        {
            JSAMPROW row = picture.data[0] + static_cast<size_t>(next_scanline) * picture.linesize[0];
            jpeg_write_scanlines(this, &row, 1);
        }
        jpeg_finish_compress(this);
        return S_OK;
    }

private:
    static constexpr size_t BufferSize = 16384;
    void Flush(size_t size)
    {
        // A failed write leaves through the same jump as the library's errors, as the callbacks
        // can't return one.
        if (size > 0 && FAILED(WriteAll(m_stream, m_buffer, size)))
            std::longjmp(m_failure, 1);
        m_target.next_output_byte = m_buffer;
        m_target.free_in_buffer = BufferSize;
    }

    IStream* m_stream;
    jpeg_error_mgr m_errors{};
    jpeg_destination_mgr m_target{};
    std::jmp_buf m_failure;
    JOCTET m_buffer[BufferSize];
};
} // namespace

HRESULT WriteBmp(const AVFrame& picture, int, IStream* stream)
{
    // The converted picture lives until the end of the statement, so Encode can still read it.
    return Encode(*Convert(picture, AV_PIX_FMT_BGRA), AV_CODEC_ID_BMP, stream);
}

HRESULT WritePng(const AVFrame& picture, int, IStream* stream)
{
    return Encode(picture, AV_CODEC_ID_PNG, stream);
}

HRESULT WriteJpeg(const AVFrame& picture, int quality, IStream* stream)
{
    return JpegWriter(stream).Write(picture, quality);
}
} // namespace Gdiplus
