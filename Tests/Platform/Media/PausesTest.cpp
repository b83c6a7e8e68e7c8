// Pictures and sound that pause for long, without films that last so long.
#include "Media/MediaFile.h"
#include "Media/StreamDecoders.h"
#include "Media/StreamsInStep.h"
#include "Support/Tools.h"

#include <algorithm>
#include <random>
#include <tuple>

namespace Media
{
namespace
{
// The context is only allocated and opens no input, so freeing it, which frees its streams as
// well, is all that is needed.
struct FileDeleter
{
    void operator()(AVFormatContext* file) const { avformat_free_context(file); }
};

// What comes out of a file whose packets are letters, in seconds: P tells a time of pictures, S and T of sound, and
// they stand for so many bytes. A time alone is a pause up to there, "|" an end.
std::string Order(const std::vector<std::tuple<char, double, int>>& packets, const std::string& kinds = "PS")
{
    // A kind's place in the string is the index of its stream, which the packets use below and the
    // result is translated back with.
    const std::unique_ptr<AVFormatContext, FileDeleter> file(avformat_alloc_context());
    for (const char kind : kinds)
    {
        AVStream* const stream = avformat_new_stream(file.get(), nullptr);
        stream->codecpar->codec_type = kind == 'P' ? AVMEDIA_TYPE_VIDEO : AVMEDIA_TYPE_AUDIO;
        stream->time_base = MediaTimeBase;
    }
    size_t next = 0;
    // This stands in for reading a file: it gives the packets in the order of the list, whatever
    // their times are, and S_FALSE once they are used up.
    StreamsInStep streams([&](PacketPtr* packet, REFERENCE_TIME* place) {
        if (next == packets.size())
            return S_FALSE;
        const auto& [kind, seconds, size] = packets[next++];
        *packet = NewPacket();
        Check(av_new_packet(packet->get(), size));
        (*packet)->stream_index = static_cast<int>(kinds.find(kind));
        *place = (*packet)->pts = (*packet)->dts = std::llround(seconds * 1e7);
        return S_OK;
    });
    streams.Restart(0);
    std::string text;
    size_t count = 0;
    for (PacketPtr packet; streams.Read(*file, &packet) == S_OK;)
    {
        // A fault that repeats pauses forever would hang the test, so it gives up after 50 results
        // for each packet put in.
        if (++count > 50 * packets.size())
            return "it never ends";
        text += kinds[static_cast<size_t>(packet->stream_index)];
        // An end has no time, and a pause is a packet without bytes. Size 0 in the list would
        // therefore read as a pause.
        text += packet->pts == AV_NOPTS_VALUE
                    ? "| "
                    : FormatNarrow(packet->size ? "%g " : "(%g) ", static_cast<double>(packet->pts) / 1e7);
    }
    return text;
}
} // namespace

TEST(StreamsInStep, BringTheNextPictureBeforeTheSoundOfTheOneThatStands)
{
    // The picture at 0 stands until 30, so P30 overtakes the sounds from 0 to 20 that lie before
    // it in the file.
    EXPECT_EQ(Order({{'P', 0, 9}, {'S', 0, 9}, {'S', 10, 9}, {'S', 20, 9}, {'P', 30, 9}, {'S', 30, 9}}),
              "P0 P30 P| S0 S10 S20 S30 S| ");
    EXPECT_EQ(Order({{'P', 0, 9}, {'P', 1, 9}, {'P', 2, 9}, {'S', 0, 9}, {'S', 2, 9}, {'S', 9, 9}}),
              "P0 P1 P2 P(9) P| S0 S2 S9 S| ")
        << "the last one stands to the end";
}

TEST(StreamsInStep, TellThatAPicturePausesWhereNoMoreSoundFitsIntoMemory)
{
    std::vector<std::tuple<char, double, int>> packets{{'P', 0, 9}};
    // The next picture lies behind 60 sounds of 1 MiB each. Reading ahead stops before it is
    // found, so a pause up to 15.5 seconds is told in its place and the sound can go on.
    for (int i = 0; i < 60; ++i)
        packets.emplace_back('S', i, 1 << 20);
    packets.emplace_back('P', 60, 9);
    const std::string order = Order(packets);
    EXPECT_EQ(order.substr(0, 17), "P0 P(15.5) S0 S1 ");
    EXPECT_LT(order.find("P60 "), order.find("S59 ")) << order;
    // The space after the number keeps "S5 " from being found in "S50 ".
    for (int i = 0; i < 60; ++i)
        EXPECT_NE(order.find(FormatNarrow("S%d ", i)), order.npos) << order;
}

TEST(StreamsInStep, TakeNoSoundForAPauseThatLiesBehindLargePictures)
{
    std::vector<std::tuple<char, double, int>> packets;
    for (const int second : {0, 1, 2})
    {
        // Each second has 80 MiB of pictures before its first sound, so the sound seems to be
        // missing for long although it is there.
        for (int i = 0; i < 10; ++i)
            packets.emplace_back('P', second + i / 10., 8 << 20);
        for (int i = 0; i < 10; ++i)
            packets.emplace_back('S', second + i / 10., 9);
    }
    const std::string order = Order(packets);
    EXPECT_EQ(order.find("S("), order.npos) << order;
    // Each result ends with one space: 60 packets and 2 ends make 62, which leaves no room for a
    // pause of either kind.
    EXPECT_EQ(std::ranges::count(order, ' '), 62) << order;
}

// Further apart than memory reaches, and whatever is there.
TEST(StreamsInStep, GiveAllThatAFileHasHoweverFarItLiesApart)
{
    const auto only = [](char kind, const std::string& text) {
        std::string found;
        for (size_t at = 0, end = 0; (end = text.find(' ', at)) != text.npos; at = end + 1)
            if (text[at] == kind && std::isdigit(text[at + 1]))
                found += text.substr(at, end + 1 - at);
        return found;
    };
    for (unsigned seed = 0; seed < 200; ++seed)
    {
        std::mt19937 random(seed);
        std::vector<std::pair<double, std::tuple<char, double, int>>> file; // by its places
        for (const char kind : {'P', 'S', 'T'})
        {
            // The whole stream lies up to 38 seconds behind its times in the file. As the shift is
            // the same for all its packets, sorting by place keeps each kind in the order of its
            // times.
            const double late = random() % 3 * (random() % 20), step = 0.05 * (1 + random() % 20);
            // At least one byte, since an empty packet would count as a pause. Pictures go up to 2
            // MiB, sounds up to 128 KiB.
            const int size = 1 + static_cast<int>(random() % (kind == 'P' ? 2 << 20 : 1 << 17));
            for (double time = random() % 20; time < 60; time += step)
                file.push_back({time + late, {kind, time, size}});
        }
        std::ranges::stable_sort(file, {}, [](const auto& packet) { return packet.first; });
        std::vector<std::tuple<char, double, int>> packets;
        std::string all;
        for (const auto& [place, packet] : file)
        {
            packets.push_back(packet);
            all += std::get<0>(packet) + FormatNarrow("%g ", std::get<1>(packet));
        }
        const std::string order = Order(packets, "PST");
        // Only the order within a kind is compared, since how the kinds alternate depends on how
        // far memory reaches.
        for (const char kind : {'P', 'S', 'T'})
            ASSERT_EQ(only(kind, order), only(kind, all)) << seed;
    }
}

// Though what follows needs pictures from before the pause, and some that are decoded before it show behind it.
TEST(PictureDecoder, GivesWhatItHasAtAPauseAndGoesOn)
{
    const MediaFolder folder;
    for (const std::string codec : {"libx264 -g 6", "libx264 -bf 0", "mpeg4 -bf 2 -q:v 2", "mpeg2video -bf 2 -q:v 2"})
    {
        // Picture N has the brightness 20 + 12 * N, so the 15 pictures can be told apart after
        // lossy coding. The filter stretches their distance from 40 ms to 10 seconds without
        // encoding anew.
        const std::string path =
            folder.Make("slides.mkv", "-f lavfi -i \"color=s=64x48:r=25:d=0.6,geq=lum='20+12*N':cb=128:cr=128\" -c:v " +
                                          codec + " -bsf:v setts=pts=PTS*250:dts=DTS*250");
        CComPtr<IStream> stream;
        CComPtr<IByteReader> reader;
        ASSERT_EQ(OpenFileStream(WideFromUtf8(path), &stream), S_OK);
        ASSERT_EQ(CreateStreamReader(stream, &reader), S_OK);
        MediaFile file([](unsigned) { return true; });
        ASSERT_EQ(file.Open(reader), S_OK);
        std::vector<MediaUnit> packets;
        MediaUnit unit;
        for (unsigned index = 0; file.Read(&index, &unit) == S_OK;)
            if (unit && !IsEmpty(*unit.packet))
                packets.push_back(std::move(unit));
        ASSERT_EQ(packets.size(), 15U);
        for (size_t pause = 1; pause <= packets.size(); ++pause) // the last time there is none
        {
            SCOPED_TRACE(codec + " with a pause before packet " + std::to_string(pause));
            REFERENCE_TIME end = 0;
            std::vector<long> shown;
            PictureDecoder decoder(file.Describe(file.GetFacts().streams[0]), [&](FramePtr frame, AVRational timeBase) {
                const MediaUnit picture(std::move(frame), timeBase);
                // Each picture must begin where the one before ended, within 2 ms, so a pause
                // leaves neither a gap nor an overlap.
                EXPECT_NEAR(static_cast<double>(picture.Start()), static_cast<double>(end), 20'000);
                end = picture.End();
                // Brightness 56 gives (56 - 20) / 12 = 3, and rounding forgives an error of up to
                // 5. A picture that is given in several pieces over a pause counts once.
                const long number = std::lround((picture.frame->data[0][0] - 20) / 12.);
                if (shown.empty() || shown.back() != number)
                    shown.push_back(number);
                return S_OK;
            });
            for (size_t i = 0; i < packets.size(); ++i)
            {
                if (i == pause)
                {
                    // Packets come in decoding order, so with B-frames the next picture to be
                    // shown needn't be the next packet. The pause reaches to the earliest start of
                    // all that remain.
                    const MediaUnit& next = *std::ranges::min_element(packets.begin() + std::ptrdiff_t(i),
                                                                      packets.end(), {}, &MediaUnit::Start);
                    for (const int64_t time : {packets[i - 1].packet->dts, next.packet->pts}) // known bit by bit
                    {
                        PacketPtr empty = NewPacket();
                        empty->pts = empty->dts = time;
                        ASSERT_EQ(decoder.Put({std::move(empty), next.timeBase}), S_OK);
                    }
                    // Where the decoding time has already reached the next start, the pause adds
                    // nothing, and no exact end is expected.
                    if (ToMediaTime(packets[i - 1].packet->dts, next.timeBase) < next.Start())
                    {
                        EXPECT_EQ(end, next.Start()) << "all that stands until then";
                    }
                }
                // Put takes the packet over, and each round needs all of them again, so it gets a
                // clone.
                ASSERT_EQ(decoder.Put({PacketPtr(av_packet_clone(packets[i].packet.get())), packets[i].timeBase}),
                          S_OK);
            }
            ASSERT_EQ(decoder.End(), S_OK);
            EXPECT_EQ(shown, (std::vector<long>{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14}));
        }
    }
}
} // namespace Media
