/*
 * Fills in the sound parameters of transport stream tracks that have a decoder but no channel
 * count yet. A second input on the same reader does the jumping and reading, so the caller's stays
 * at its place, and what a decoded packet reveals goes into the caller's streams by their index.
 * The search ends as soon as no such track is left.
 */
#include "LateSound.h"

#include <algorithm>
#include <span>

namespace Media
{
namespace
{
// Broadcasts also name tracks that they never send, or that nobody can decode. So only some places are searched, the
// last one first: what begins late mostly goes on to the end.
constexpr int Places = 4, MostDecoded = 50;
constexpr int64_t BytesOfPlace = 1 << 20;

bool IsUnknown(const AVStream* stream)
{
    const AVCodecParameters& parameters = *stream->codecpar;
    return parameters.codec_type == AVMEDIA_TYPE_AUDIO && parameters.ch_layout.nb_channels == 0 &&
           avcodec_find_decoder(parameters.codec_id);
}

// The decoder has to exist, which IsUnknown has checked. A packet that doesn't decode leaves the
// sound as it was, so the next one is tried.
void Describe(AVCodecParameters& sound, const AVPacket& packet)
{
    const AVCodec* const decoder = avcodec_find_decoder(sound.codec_id);
    const CodecPtr codec = NewCodec(decoder);
    Check(avcodec_parameters_to_context(codec.get(), &sound));
    if (OpenCodec(codec.get(), decoder) >= 0 && avcodec_send_packet(codec.get(), &packet) >= 0 &&
        avcodec_receive_frame(codec.get(), NewFrame().get()) >= 0)
        Check(avcodec_parameters_from_context(&sound, codec.get()));
}
} // namespace

void DescribeLateSound(Input& file, IByteReader* reader, REFCLSID component)
{
    const std::span<AVStream*> streams(file->streams, file->nb_streams);
    Input again;
    if (!av_match_name("mpegts", file->iformat->name) || std::ranges::none_of(streams, IsUnknown) ||
        FAILED(again.Open(reader, component)))
        return;
    const int64_t size = avio_size(again->pb);
    for (int place = Places; place > 0 && std::ranges::any_of(streams, IsUnknown); --place)
    {
        // Of 40 MB, place 4 covers 39 to 40 and place 3 covers 29 to 30. Below 4 MB a place is the
        // whole quarter, so two places never overlap.
        const int64_t end = size / Places * place, begin = std::max(end - BytesOfPlace, end - size / Places);
        int decoded = 0;
        if (av_seek_frame(again.Context(), -1, begin, AVSEEK_FLAG_BYTE) < 0)
            return;
        for (PacketPtr packet = NewPacket();
             decoded < MostDecoded && avio_tell(again->pb) < end && again.Read(packet.get()) == S_OK;
             av_packet_unref(packet.get()))
        {
            const auto index = static_cast<size_t>(packet->stream_index);
            if (index < streams.size() && IsUnknown(streams[index]))
            {
                Describe(*streams[index]->codecpar, *packet);
                ++decoded;
            }
        }
    }
}
} // namespace Media
