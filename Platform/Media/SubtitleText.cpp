#include "SubtitleText.h"

#include <algorithm>

namespace Media
{
SubtitleText::SubtitleText(const AVCodecParameters& source, AVRational timeBase, AVCodecID target)
{
    // Texts of old files are in the Western code page.
    for (const char* const charset : {static_cast<const char*>(nullptr), "CP1252"})
    {
        const AVCodec* const codec = avcodec_find_decoder(source.codec_id);
        Check(codec ? 0 : AVERROR_DECODER_NOT_FOUND);
        CodecPtr decoder = NewCodec(codec);
        Check(avcodec_parameters_to_context(decoder.get(), &source));
        decoder->pkt_timebase = timeBase;
        Dictionary options;
        if (charset && codec->id != AV_CODEC_ID_DVD_SUBTITLE)
            options.Set("sub_charenc", charset);
        Check(avcodec_open2(decoder.get(), codec, &options));
        m_decoders.push_back(std::move(decoder));
    }
    const AVCodec* const encoder = avcodec_find_encoder(target);
    Check(encoder ? 0 : AVERROR_ENCODER_NOT_FOUND);
    m_encoder = NewCodec(encoder);
    m_encoder->time_base = {1, 1000};
    if (const int size = m_decoders[0]->subtitle_header_size; size > 0)
    {
        m_encoder->subtitle_header = static_cast<uint8_t*>(av_mallocz(static_cast<size_t>(size) + 1));
        Check(m_encoder->subtitle_header ? 0 : AVERROR(ENOMEM));
        memcpy(m_encoder->subtitle_header, m_decoders[0]->subtitle_header, static_cast<size_t>(size));
        m_encoder->subtitle_header_size = size;
        Check(avcodec_open2(m_encoder.get(), encoder, nullptr));
    }
}

bool SubtitleText::Decode(const AVPacket& packet, Subtitle& out)
{
    return std::ranges::any_of(m_decoders, [&](const CodecPtr& decoder) {
        int got = 0;
        return avcodec_decode_subtitle2(decoder.get(), &out, &got, const_cast<AVPacket*>(&packet)) >= 0 && got;
    });
}

std::string SubtitleText::Encode(const Subtitle& subtitle)
{
    if (!avcodec_is_open(m_encoder.get()))
        return {};
    m_buffer.resize(LongestText);
    const int size = avcodec_encode_subtitle(m_encoder.get(), m_buffer.data(), LongestText, &subtitle);
    return size > 0 ? std::string(reinterpret_cast<const char*>(m_buffer.data()), static_cast<size_t>(size))
                    : std::string();
}
} // namespace Media
