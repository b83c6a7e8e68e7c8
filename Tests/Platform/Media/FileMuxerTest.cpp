/*
 * Puts one packet of PCM through a muxer and a file target, then makes the completion fail in two
 * ways. For mov, what is read back for moving the index yields an error; for wav, the stream
 * refuses to seek to the header. Both have to show in the muxer's Finish, but only the second in
 * the target's.
 */
#include "Media/FileMuxer.h"
#include "Media/FileTarget.h"
#include "Media/LibraryStreams.h"
#include "Support/FakeStreams.h"

namespace Media
{
namespace
{
struct Unreadable : IoSource
{
    int Read(uint8_t*, int) override { return AVERROR(EIO); }
    int64_t Seek(int64_t to) override { return position = to; }
};

struct StuckStream : LimitedStream
{
    HRESULT Seek(LARGE_INTEGER move, DWORD origin, ULARGE_INTEGER* position) override
    {
        // Reads and writes go on as before; just the way back to an earlier place is blocked.
        return isStuck ? E_FAIL : LimitedStream::Seek(move, origin, position);
    }
    bool isStuck = false;
};
} // namespace

// At its end it goes back to the header, or reads everything to get the index in front.
TEST(FileMuxer, FailsWhenItCannotCompleteTheFile)
{
    for (const bool isStuck : {false, true})
    {
        const auto stream = Make<StuckStream>();
        FileTarget target;
        FileMuxer muxer;
        CStreamParameters parameters;
        parameters->codec_type = AVMEDIA_TYPE_AUDIO;
        parameters->codec_id = AV_CODEC_ID_PCM_S16LE;
        parameters->sample_rate = 8000;
        parameters->block_align = 2;
        av_channel_layout_default(&parameters->ch_layout, 1);
        PacketPtr packet = NewPacket();
        Check(av_new_packet(packet.get(), 2000));
        int number = 0;
        ASSERT_EQ(target.SetStream(stream), S_OK);
        ASSERT_EQ(target.Start(), S_OK);
        ASSERT_EQ(muxer.Create(isStuck ? "wav" : "mov", target.Io(), true,
                               [] { return OpenIo(std::make_unique<Unreadable>(), false, true); }),
                  S_OK);
        ASSERT_EQ(muxer.AddStream(*parameters, {1, 8000}, &number), S_OK);
        ASSERT_EQ(muxer.Write(number, std::move(packet), {1, 8000}), S_OK);
        // Set after the packet is written, so that the steps before succeed and the failure falls
        // into Finish.
        stream->isStuck = isStuck;
        EXPECT_TRUE(FAILED(muxer.Finish())) << isStuck;
        EXPECT_EQ(FAILED(target.Finish()), isStuck);
    }
}
} // namespace Media
