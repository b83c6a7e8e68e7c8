// Sound as phones pack it.
#include "Media/StreamDecoders.h"
#include "Support/Tools.h"

#include <algorithm>
#include <random>

namespace Media
{
namespace
{
// Puts the packets through one decoder and gives all samples in a row. Samples of 16 bits keep
// their range and are not scaled to that of floats, which does for comparing two runs and for
// counting.
std::vector<float> Decode(const MediaStream& stream, const std::vector<std::string>& packets)
{
    std::vector<float> sound;
    SoundDecoder decoder(stream, [&](FramePtr frame, AVRational) {
        // The stream's time base is one sample, so a frame's time must equal the number of samples
        // before it: no gap and no overlap.
        EXPECT_EQ(frame->pts, std::ssize(sound));
        const bool isFloat = av_get_packed_sample_fmt(static_cast<AVSampleFormat>(frame->format)) == AV_SAMPLE_FMT_FLT;
        for (int i = 0; i < frame->nb_samples; ++i)
            sound.push_back(isFloat ? reinterpret_cast<const float*>(frame->data[0])[i]
                                    : reinterpret_cast<const int16_t*>(frame->data[0])[i]);
        return S_OK;
    });
    for (const std::string& bytes : packets)
    {
        PacketPtr packet = NewPacket();
        Check(av_new_packet(packet.get(), static_cast<int>(bytes.size())));
        std::ranges::copy(bytes, packet->data);
        // The packet begins where the sound received so far ends.
        packet->pts = std::ssize(sound);
        EXPECT_EQ(decoder.Put({std::move(packet), stream.timeBase}), S_OK);
    }
    EXPECT_EQ(decoder.End(), S_OK);
    return sound;
}
} // namespace

TEST(SoundDecoder, GivesEveryFrameOfAPacketAndItsPauses)
{
    // A frame's first byte tells its kind, and with it the size. For AMR the kind is shifted by 3
    // above a bit that marks the frame as good: 7 << 3 | 4 is 60. The frames of iLBC all have 38
    // bytes, which the stream's block size tells instead.
    struct Kind
    {
        int first; // byte
        size_t size;
    };
    const struct
    {
        AVCodecID codec;
        int rate;
        size_t samples;
        Kind speech, quiet, nothing;
    } cases[] = {
        {AV_CODEC_ID_AMR_NB, 8000, 160, {7 << 3 | 4, 32}, {8 << 3 | 4, 6}, {15 << 3 | 4, 1}},
        {AV_CODEC_ID_AMR_WB, 16000, 320, {2 << 3 | 4, 33}, {9 << 3 | 4, 6}, {15 << 3 | 4, 1}},
        {AV_CODEC_ID_QCELP, 8000, 160, {4, 35}, {1, 4}, {0, 1}},
        {AV_CODEC_ID_EVRC, 8000, 160, {4, 23}, {1, 3}, {0, 1}},
        {AV_CODEC_ID_ILBC, 8000, 160, {0x55, 38}, {0x11, 38}, {0x22, 38}},
    };
    for (const auto& row : cases)
    {
        SCOPED_TRACE(avcodec_get_name(row.codec));
        CStreamParameters parameters;
        parameters->codec_type = AVMEDIA_TYPE_AUDIO;
        parameters->codec_id = row.codec;
        parameters->sample_rate = row.rate;
        parameters->block_align = row.codec == AV_CODEC_ID_ILBC ? 38 : 0;
        av_channel_layout_default(&parameters->ch_layout, 1);
        // Without a seed of its own it gives the same bytes in each run.
        std::minstd_rand random;
        std::vector<std::string> frames;
        std::string joined;
        for (const Kind& kind : {row.speech, row.speech, row.quiet, row.nothing, row.speech})
        {
            std::string frame(kind.size, '\0');
            std::ranges::generate(frame, [&] { return static_cast<char>(random() >> 8); });
            // Set after the random bytes, which would otherwise overwrite the kind.
            frame[0] = static_cast<char>(kind.first);
            joined += frames.emplace_back(std::move(frame));
        }
        const MediaStream stream = StreamFromParameters(*parameters, {1, row.rate});
        const std::vector<float> sound = Decode(stream, frames);
        // Quiet and empty frames last as long as speech: five frames of 160 samples give 800,
        // though one of them may be a single byte.
        EXPECT_EQ(sound.size(), frames.size() * row.samples);
        EXPECT_TRUE(std::ranges::any_of(sound, [](float sample) { return sample != 0; }));
        // All five frames in one packet must give the very same samples as one by one.
        EXPECT_TRUE(Decode(stream, {joined}) == sound);
        if (row.codec == AV_CODEC_ID_QCELP) // some files leave out what tells the kind
        {
            // Without its first byte the frame has 34 bytes, and the kind has to follow from that
            // size.
            EXPECT_EQ(Decode(stream, {frames[0].substr(1)}).size(), row.samples);
        }
    }
}
} // namespace Media
