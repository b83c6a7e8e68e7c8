// A film as a player shows it: all its pictures, and its sound, with their times in seconds.
#pragma once

#include "Media/Library.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <map>
#include <string>
#include <vector>

// Decodes a whole media file in the constructor of Film and keeps the results as plain data.
// AddStream notes what the headers say and opens a decoder; then the packets go through Decode to
// ReadPicture, ReadSound or ReadSubtitle, which fill the public lists, and a last round with null
// packets empties the decoders. Decoders, scaler and the times of the last loud samples carry over
// from packet to packet. Flashes and Picture::At work on the stored pictures afterwards. If the
// file can't be opened, a test failure is noted and the lists stay empty.
extern "C"
{
#include <libswscale/swscale.h>
}

struct Picture
{
    double time = 0;
    int width = 0, height = 0;
    char type = '?'; // I, P or B
    bool isInterlaced = false;
    std::vector<uint8_t> rgb;

    // Red, green and blue of the pixel at a part of the width and height, the mean of its surroundings.
    std::array<int, 3> At(double x, double y) const
    {
        // Keeps the square of 3 by 3 pixels inside the picture: at a width of 96, x = 0 gives 1
        // and x = 1 gives 94, the middle of columns 93 to 95. The picture needs at least 3 pixels
        // each way, as std::clamp wants its limits in order.
        const int left = std::clamp(static_cast<int>(x * width), 1, width - 2);
        const int top = std::clamp(static_cast<int>(y * height), 1, height - 2);
        std::array<int, 3> sum{};
        // One index for row (i / 9), column (i / 3 % 3) and channel (i % 3): 14 is row 1, column
        // 1, channel 2, the blue of the middle pixel.
        for (int i = 0; i < 9 * 3; ++i)
            sum[static_cast<size_t>(i % 3)] +=
                rgb[static_cast<size_t>(((top - 1 + i / 9) * width + left - 1 + i / 3 % 3) * 3 + i % 3)];
        // Adding 4 rounds to the nearest: a sum of 40 gives 4, and 41 gives 5.
        for (int& value : sum)
            value = (value + 4) / 9;
        return sum;
    }
};

class Film
{
public:
    explicit Film(const std::string& path)
    {
        AVFormatContext* opened = nullptr;
        const int code = avformat_open_input(&opened, path.c_str(), nullptr, nullptr);
        EXPECT_GE(code, 0) << path;
        if (code < 0)
            return;
        const std::unique_ptr<AVFormatContext, Media::LibraryDeleter<avformat_close_input>> file(opened);
        avformat_find_stream_info(file.get(), nullptr);
        // The container's duration is in microseconds; where it is unknown, length stays 0.
        if (file->duration != AV_NOPTS_VALUE)
            length = static_cast<double>(file->duration) / AV_TIME_BASE;
        for (unsigned i = 0; i < file->nb_streams; ++i)
            AddStream(*file->streams[i]);
        for (unsigned i = 0; i < file->nb_chapters; ++i)
        {
            const AVChapter& chapter = *file->chapters[i];
            const AVDictionaryEntry* const title = av_dict_get(chapter.metadata, "title", nullptr, 0);
            chapters.emplace_back(static_cast<double>(chapter.start) * av_q2d(chapter.time_base),
                                  title ? title->value : "");
        }
        const PacketPtr packet = Media::NewPacket();
        while (av_read_frame(file.get(), packet.get()) >= 0)
        {
            Decode(*file->streams[packet->stream_index], packet.get());
            // The packet is used again for the next read, so its data has to be released here.
            av_packet_unref(packet.get());
        }
        // A null packet tells a decoder that the end has come. Without it, the pictures that it
        // holds back for reordering would be missing at the end of the film.
        for (unsigned i = 0; i < file->nb_streams; ++i)
            Decode(*file->streams[i], nullptr);
        m_decoders.clear();
    }

    // When the picture turns bright.
    std::vector<double> Flashes() const
    {
        std::vector<double> flashes;
        bool wasBright = false;
        for (const Picture& picture : pictures)
        {
            // Green at a spot in the lower right quarter, which the red corner of the test film
            // doesn't reach: about 64 on its ground, 255 in a flash. A film that starts bright has
            // a flash at its first picture.
            const bool isBright = picture.At(0.75, 0.75)[1] > 160;
            if (isBright && !wasBright)
                flashes.push_back(picture.time);
            wasBright = isBright;
        }
        return flashes;
    }

    std::string codecs;      // "h264 aac aac"
    std::string languages;   // of sounds and subtitles: "deu fra"
    std::string names;       // of the same
    bool showsTexts = false; // without being asked
    double length = 0, aspect = 0;
    AVFieldOrder fieldOrder = AV_FIELD_UNKNOWN; // by the headers
    AVColorSpace matrix = AVCOL_SPC_UNSPECIFIED;
    std::vector<std::pair<double, std::string>> chapters;
    std::vector<Picture> pictures;
    std::map<int, std::vector<double>> beeps;          // when a sound sets in after silence, by the stream's index
    std::vector<std::pair<double, std::string>> texts; // subtitles; "120x40" for a picture
    struct Sound
    {
        double start = 0;
        int rate = 0;
        std::vector<float> samples; // of the first channel
    };
    std::map<int, Sound> sounds; // by the stream's index
    // Made from a bitmap subtitle: data[0] of its rectangle holds palette indexes, data[1] the
    // colours they stand for. The middle is at row h / 2 and column w / 2; rows are linesize bytes
    // apart, which can be more than the width.
    struct Subpicture
    {
        double length;
        int left, top;
        uint32_t color; // ARGB, in its middle
    };
    std::vector<Subpicture> subpictures;

private:
    void AddStream(const AVStream& stream)
    {
        const AVCodecParameters& parameters = *stream.codecpar;
        if (parameters.codec_type == AVMEDIA_TYPE_DATA) // chapters
            return;
        codecs += (codecs.empty() ? "" : " ") + std::string(avcodec_get_name(parameters.codec_id));
        if (parameters.codec_type != AVMEDIA_TYPE_VIDEO)
        {
            // "und" keeps the words in step with the streams when a language is missing. Titles
            // are joined without a space, and a missing one leaves no trace.
            const AVDictionaryEntry* const entry = av_dict_get(stream.metadata, "language", nullptr, 0);
            languages += (languages.empty() ? "" : " ") + std::string(entry ? entry->value : "und");
            const AVDictionaryEntry* const name = av_dict_get(stream.metadata, "title", nullptr, 0);
            names += name ? name->value : "";
        }
        else
            fieldOrder = parameters.field_order;
        // One subtitle stream with the default flag is enough; & binds tighter than &&, so the
        // flag is tested first.
        showsTexts |= parameters.codec_type == AVMEDIA_TYPE_SUBTITLE && stream.disposition & AV_DISPOSITION_DEFAULT;
        const AVCodec* const codec = avcodec_find_decoder(parameters.codec_id);
        Media::CodecPtr decoder = Media::NewCodec(codec);
        avcodec_parameters_to_context(decoder.get(), &parameters);
        decoder->pkt_timebase = stream.time_base;
        decoder->thread_count = 1;
        EXPECT_GE(avcodec_open2(decoder.get(), codec, nullptr), 0);
        m_decoders[stream.index] = std::move(decoder);
    }

    void Decode(const AVStream& stream, AVPacket* packet)
    {
        // Streams that AddStream passed over have no decoder; the lookup gives an empty pointer
        // for them.
        if (!m_decoders[stream.index])
            return;
        AVCodecContext& decoder = *m_decoders[stream.index];
        if (decoder.codec_type == AVMEDIA_TYPE_SUBTITLE)
        {
            // Subtitles have a call of their own instead of send and receive. The null packet at
            // the end is passed over here.
            if (packet)
                ReadSubtitle(decoder, *packet, stream.time_base);
            return;
        }
        EXPECT_GE(avcodec_send_packet(&decoder, packet), 0) << "damaged data";
        // A packet can give no frame, one or several. The loop ends on a negative code, whether
        // the decoder wants more data or is at its end.
        for (FramePtr frame = Media::NewFrame(); avcodec_receive_frame(&decoder, frame.get()) >= 0;)
        {
            const double time = static_cast<double>(frame->best_effort_timestamp) * av_q2d(stream.time_base);
            if (decoder.codec_type == AVMEDIA_TYPE_VIDEO)
                ReadPicture(*frame, time);
            else
                ReadSound(*frame, time, stream.index);
        }
    }
    void ReadPicture(const AVFrame& frame, double time)
    {
        Picture& picture = pictures.emplace_back();
        picture.time = time;
        picture.width = frame.width;
        picture.height = frame.height;
        picture.type = av_get_picture_type_char(frame.pict_type);
        picture.isInterlaced = Media::IsInterlaced(frame);
        const size_t size = static_cast<size_t>(frame.width * frame.height * 3);
        picture.rgb.resize(size + 64); // the scaler writes whole vectors, up to 32 bytes further
        matrix = frame.colorspace;
        const AVRational pixel = frame.sample_aspect_ratio;
        // A pixel shape of 0 means unknown and counts as square. 720x576 with pixels of 16:15
        // gives 1.33. The value of the last picture stays.
        aspect = (pixel.num ? av_q2d(pixel) : 1) * frame.width / frame.height;

        // Where the file doesn't tell the colours, players go by the size.
        const int colors = frame.colorspace != AVCOL_SPC_UNSPECIFIED ? frame.colorspace
                           : frame.height > 576                      ? AVCOL_SPC_BT709
                                                                     : AVCOL_SPC_SMPTE170M;
        // The library either gives the old context back or frees it and makes a new one, so the
        // smart pointer has to let go of it first; otherwise it would be freed twice.
        m_scaler.reset(sws_getCachedContext(m_scaler.release(), frame.width, frame.height,
                                            static_cast<AVPixelFormat>(frame.format), frame.width, frame.height,
                                            AV_PIX_FMT_RGB24, SWS_BILINEAR, nullptr, nullptr, nullptr));
        ASSERT_TRUE(m_scaler);
        // Input range as the frame tells it, output in full range. Brightness stays at 0; contrast
        // and saturation are in 16.16 fixed point, so 1 << 16 leaves them unchanged.
        sws_setColorspaceDetails(m_scaler.get(), sws_getCoefficients(colors), frame.color_range == AVCOL_RANGE_JPEG,
                                 sws_getCoefficients(SWS_CS_DEFAULT), 1, 0, 1 << 16, 1 << 16);
        uint8_t* const lines[] = {picture.rgb.data()};
        const int sizes[] = {frame.width * 3};
        sws_scale(m_scaler.get(), frame.data, frame.linesize, 0, frame.height, lines, sizes);
        picture.rgb.resize(size);
    }
    void ReadSound(const AVFrame& frame, double time, int stream)
    {
        constexpr double silence = 0.25;
        const auto format = static_cast<AVSampleFormat>(frame.format);
        // Planar formats keep the first channel alone in data[0]. Packed ones alternate: in
        // stereo, sample 3 of the first channel is at index 6.
        const int step = av_sample_fmt_is_planar(format) ? 1 : frame.ch_layout.nb_channels;
        // Makes an entry at the stream's first frame only, so start and rate are those of that
        // frame; later frames append their samples.
        Sound& sound = sounds.try_emplace(stream, Sound{time, frame.sample_rate}).first->second;
        for (int i = 0; i < frame.nb_samples; ++i)
        {
            const int at = i * step;
            // Brings integer samples to the range from -1 to 1: a 16-bit 16384 becomes 0.5.
            const double value = av_get_packed_sample_fmt(format) == AV_SAMPLE_FMT_FLT
                                     ? reinterpret_cast<const float*>(frame.data[0])[at]
                                 : av_get_packed_sample_fmt(format) == AV_SAMPLE_FMT_S32
                                     ? reinterpret_cast<const int32_t*>(frame.data[0])[at] / 2147483648.0
                                     : reinterpret_cast<const int16_t*>(frame.data[0])[at] / 32768.0;
            sound.samples.push_back(static_cast<float>(value));
            if (std::abs(value) < 0.1)
                continue;
            const double now = time + static_cast<double>(i) / frame.sample_rate;
            const auto last = m_lastLoud.find(stream);
            // A sine falls below 0.1 within a beep too, so quiet counts as a gap only when it
            // outlasts the limit. Beeps from 0.4 to 0.52 and from 1.2 on are 0.68 seconds apart,
            // which gives two entries.
            if (last == m_lastLoud.end() || now - last->second > silence)
                beeps[stream].push_back(now);
            m_lastLoud[stream] = now;
        }
    }
    void ReadSubtitle(AVCodecContext& decoder, const AVPacket& packet, AVRational timeBase)
    {
        AVSubtitle subtitle{};
        int isThere = 0;
        avcodec_decode_subtitle2(&decoder, &subtitle, &isThere, const_cast<AVPacket*>(&packet));
        for (unsigned i = 0; isThere && i < subtitle.num_rects; ++i)
        {
            const AVSubtitleRect& part = *subtitle.rects[i];
            std::string text = std::to_string(part.w) + "x" + std::to_string(part.h);
            if (part.ass)
            {
                text = part.ass;
                // Cuts after the first comma eight times, so commas in the text itself stay:
                // "0,0,Default,,0,0,0,,Yes, now" becomes "Yes, now".
                for (int comma = 0; comma < 8; ++comma) // what stands before the text
                    text.erase(0, text.find(',') + 1);
            }
            else if (part.w > 0 && part.h > 0)
                subpictures.push_back({subtitle.end_display_time / 1000.0, part.x, part.y,
                                       reinterpret_cast<const uint32_t*>(
                                           part.data[1])[part.data[0][part.h / 2 * part.linesize[0] + part.w / 2]]});
            texts.emplace_back(static_cast<double>(packet.pts) * av_q2d(timeBase), text);
        }
        // Frees the rectangles, whose text and colours have been copied by now.
        avsubtitle_free(&subtitle);
    }

    struct ScalerDeleter
    {
        void operator()(SwsContext* scaler) const { sws_freeContext(scaler); }
    };
    std::map<int, Media::CodecPtr> m_decoders;
    // By the stream's index. Kept between frames, so a beep that runs across several of them is
    // noted once.
    std::map<int, double> m_lastLoud;
    std::unique_ptr<SwsContext, ScalerDeleter> m_scaler;
};
