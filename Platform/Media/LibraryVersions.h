// What differs between the versions of the codec libraries (5.1 to 9). Nobody else asks for a version.
#pragma once

#include <cstdint>

extern "C"
{
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

namespace Media
{
// Whether sound in Matroska starts with what is heard, not with what its decoder drops. Version 8 wasn't tried.
inline constexpr bool StartsBehindEncoderDelay = LIBAVFORMAT_VERSION_MAJOR > 61;

#if LIBAVCODEC_VERSION_MAJOR >= 61

// What a write callback of a context is given.
using WrittenBytes = const uint8_t*;

// In the time base of the frame's pts; can be assigned to.
template <class Frame> auto& Duration(Frame& frame)
{
    return frame.duration;
}
inline bool IsKeyFrame(const AVFrame& frame)
{
    return frame.flags & AV_FRAME_FLAG_KEY;
}
inline bool IsInterlaced(const AVFrame& frame)
{
    return frame.flags & AV_FRAME_FLAG_INTERLACED;
}
inline bool IsTopFieldFirst(const AVFrame& frame)
{
    return frame.flags & AV_FRAME_FLAG_TOP_FIELD_FIRST;
}
inline void SetFields(AVFrame& frame, bool isInterlaced, bool isTopFirst)
{
    frame.flags &= ~(AV_FRAME_FLAG_INTERLACED | AV_FRAME_FLAG_TOP_FIELD_FIRST);
    frame.flags |= (isInterlaced ? AV_FRAME_FLAG_INTERLACED : 0) | (isTopFirst ? AV_FRAME_FLAG_TOP_FIELD_FIRST : 0);
}
inline void ClearOpaque(AVFrame& frame)
{
    frame.opaque = nullptr;
}
// The decoder's threads may ask for memory themselves.
inline void LetCallFromThreads(AVCodecContext&) {}
// What a container says of a whole stream, such as its turning, reaches the decoder. Here it comes with the parameters.
inline void GiveSideDataToDecoders(AVFormatContext&) {}

// Null: the stream has none of this type.
inline const uint8_t* FindSideData(const AVStream& stream, AVPacketSideDataType type)
{
    const AVPacketSideData* const found =
        av_packet_side_data_get(stream.codecpar->coded_side_data, stream.codecpar->nb_coded_side_data, type);
    return found ? found->data : nullptr;
}
// Room for the caller to fill; null: no memory.
inline uint8_t* AddSideData(AVStream& stream, AVPacketSideDataType type, size_t size)
{
    const AVPacketSideData* const added =
        av_packet_side_data_new(&stream.codecpar->coded_side_data, &stream.codecpar->nb_coded_side_data, type, size, 0);
    return added ? added->data : nullptr;
}

// What an encoder takes, each list with the library's mark at its end. Null: anything.
template <class T> const T* GetSupported(const AVCodec& codec, AVCodecConfig what)
{
    const void* list = nullptr;
    avcodec_get_supported_config(nullptr, &codec, what, 0, &list, nullptr);
    return static_cast<const T*>(list);
}
inline const int* GetSampleRates(const AVCodec& codec)
{
    return GetSupported<int>(codec, AV_CODEC_CONFIG_SAMPLE_RATE);
}
inline const AVChannelLayout* GetLayouts(const AVCodec& codec)
{
    return GetSupported<AVChannelLayout>(codec, AV_CODEC_CONFIG_CHANNEL_LAYOUT);
}
inline const AVSampleFormat* GetSampleFormats(const AVCodec& codec)
{
    return GetSupported<AVSampleFormat>(codec, AV_CODEC_CONFIG_SAMPLE_FORMAT);
}

#else

using WrittenBytes = uint8_t*;

template <class Frame> auto& Duration(Frame& frame)
{
    return frame.pkt_duration;
}
inline bool IsKeyFrame(const AVFrame& frame)
{
    return frame.key_frame;
}
inline bool IsInterlaced(const AVFrame& frame)
{
    return frame.interlaced_frame;
}
inline bool IsTopFieldFirst(const AVFrame& frame)
{
    return frame.top_field_first;
}
inline void SetFields(AVFrame& frame, bool isInterlaced, bool isTopFirst)
{
    frame.interlaced_frame = isInterlaced;
    frame.top_field_first = isTopFirst;
}
inline void ClearOpaque(AVFrame& frame)
{
    frame.reordered_opaque = 0;
}
inline void LetCallFromThreads(AVCodecContext& decoder)
{
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations" // the default is still the old one
    decoder.thread_safe_callbacks = 1;
#pragma GCC diagnostic pop
}
inline void GiveSideDataToDecoders(AVFormatContext& context)
{
    av_format_inject_global_side_data(&context);
}

inline const uint8_t* FindSideData(const AVStream& stream, AVPacketSideDataType type)
{
    return av_stream_get_side_data(&stream, type, nullptr);
}
inline uint8_t* AddSideData(AVStream& stream, AVPacketSideDataType type, size_t size)
{
    return av_stream_new_side_data(&stream, type, size);
}

inline const int* GetSampleRates(const AVCodec& codec)
{
    return codec.supported_samplerates;
}
inline const AVChannelLayout* GetLayouts(const AVCodec& codec)
{
    return codec.ch_layouts;
}
inline const AVSampleFormat* GetSampleFormats(const AVCodec& codec)
{
    return codec.sample_fmts;
}

#endif
} // namespace Media
