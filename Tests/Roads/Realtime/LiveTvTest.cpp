// Sessions whose source is a client's broadcast.
#include "Support/FlashAndBeep.h"
#include "RealtimeClient.h"
#include "Runtime/KMCFPropertyAccessor.h"
#include "Support/Com.h"

#include <KavoServices.h>

#include <atomic>
#include <chrono>
#include <thread>

namespace
{
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
constexpr const wchar_t *Mpeg2Ts = KMT_PROFILENAME_MPEG2_TTS_REALTIME, *Wmv = KMT_PROFILENAME_WMV_REALTIME;

// Sends its bytes evenly over a time, then stays silent until it is told how to end.
struct Channel : FakeObject<IKMTvStream>
{
    HRESULT Read(BYTE* buffer, ULONG count, ULONG* read, DWORD timeout) override
    {
        // Takes a part of the time that the caller would wait, so that a reader which asks again
        // and again doesn't spin while nothing is due.
        std::this_thread::sleep_for(std::chrono::milliseconds(timeout / 4));
        const double part = std::min(1.0, (Clock::now() - start) / playingTime);
        // Bytes due by now: a quarter of them after 1 s of a playing time of 4 s, all once it is
        // over. This must not fall below sent, as the difference is unsigned, so start may not be
        // moved forward after bytes have gone out.
        const auto due = static_cast<size_t>(part * static_cast<double>(bytes.size()));
        *read =
            static_cast<ULONG>(bytes.copy(reinterpret_cast<char*>(buffer), std::min<size_t>(count, due - sent), sent));
        sent += *read;
        // A failure is reported once all bytes are out and a read brings nothing, so no data is
        // lost to it. Otherwise a full buffer gives S_OK and a partly filled or empty one S_FALSE.
        return *read == 0 && sent == bytes.size() && FAILED(end) ? end.load() : *read == count ? S_OK : S_FALSE;
    }
    // With end at S_FALSE this stays false after the last byte: the broadcast is silent but not
    // over.
    HRESULT IsEndOfStream(VARIANT_BOOL* hasEnded) override
    {
        *hasEnded = sent == bytes.size() && end == S_OK ? VARIANT_TRUE : VARIANT_FALSE;
        return S_OK;
    }

    std::string bytes;
    // So short that everything is due at once, unless a test sets a longer time.
    std::chrono::duration<double> playingTime = 1ms;
    Clock::time_point start = Clock::now();
    size_t sent = 0;
    // S_OK ends the stream, a failure code breaks it, and S_FALSE leaves it silent. It is atomic
    // because a test may change it while a session reads; the other members are plain and are set
    // before the start.
    std::atomic<HRESULT> end{S_FALSE};
};

struct Tuner : FakeObject<IKMRTTObjectInfoExtensionCreateTvStream>
{
    // Hands out the same channel each time with a reference added. Without a channel it succeeds
    // with a null stream.
    HRESULT CreateTvStream(IUnknown** out) override { return channel.CopyTo(out); }
    CComPtr<IUnknown> channel;
};

struct LiveTv : testing::Test
{
    // Flashes and beeps at 1.2 s and every 0.8 s from there; keyframes every 0.48 s.
    std::string MakeBroadcast(const std::string& arguments, double seconds = 4)
    {
        // On at 1.2, 2.0, 2.8 and 3.6 s, so four times in 4 s, for three pictures each. The 1.199
        // in place of 1.2 keeps a time that is rounded down a little from missing its start.
        const std::string on = "gte(t,1.2)*lt(mod(t-1.199,0.8),0.119)";
        // Returns the bytes, but the file stays in the folder under its name until the next call.
        // The arguments come last and so can replace the codecs. The huge threshold stops the
        // encoder from adding keyframes at the flashes.
        return ReadBytes(
            folder.Make("broadcast",
                        FormatNarrow("-f lavfi -i "
                                     "\"color=0x204060:s=160x128:r=25,noise=c0s=30:c0f=t,drawbox=c=white:t=fill:enable="
                                     "'%s'\" -f lavfi -i \"aevalsrc='0.7*sin(2*PI*1000*t)*%s':s=48000\" -t %f -g 12 "
                                     "-bf 2 -sc_threshold 1000000000 -b:v 1M -c:v mpeg2video -c:a mp2 ",
                                     on.c_str(), on.c_str(), seconds) +
                            arguments));
    }
    Viewer Start(const wchar_t* name, IUnknown* stream)
    {
        const auto tuner = Make<Tuner>();
        tuner->channel = stream;
        // The cast to IUnknown picks the other overload, which takes a variant.
        return Start(name, CComVariant(static_cast<IUnknown*>(tuner)));
    }
    Viewer Start(const wchar_t* name, CComVariant creator)
    {
        CComPtr<IKMDSObjectMetaDataFactory> factory;
        CComPtr<IKMDSObjectMetaData> metaData;
        CComPtr<IKMCFPropertyHolder> stream;
        factory.CoCreateInstance(CLSID_KMDSObjectMetaDataFactory);
        factory->CreateObjectMetaData(&metaData);
        // The description has to have a stream before number 0 can be asked for.
        metaData->AddStream(-1);
        metaData->GetStreamMetaData(0, &stream);
        CKMCFPropertyAccessor(stream).SetString(L"KMDS.MetaData.StreamType", L"VIDEO");
        CKMCFPropertyAccessor(stream).SetDimension(L"KMDS.MetaData.Resolution", {160, 128});
        CComPtr<IKMRTTObjectInfo> source;
        // All broadcasts are announced as an MPEG-2 program stream, also those that tests send as
        // a transport stream or with H.264, so the session has to find out from the bytes.
        EXPECT_EQ(client->CreateObjectInfo(nullptr, nullptr, metaData,
                                           CComBSTR(L"CONTAINER.MPEG2_PS{VIDEO.MPEG2,AUDIO.MP2}"), SourceFlagTvStream,
                                           &source),
                  S_OK);
        // The session gets its stream through this object, so it has to be attached before the
        // start.
        CComQIPtr<IKMRTTObjectInfoExtension>(source)->SetExtension(
            CComBSTR(KMT_OBJECTINFOEXTENSION_CREATETVSERVERSTREAM), &creator);
        const RealtimeProfile profile = NewRealtimeProfile(name);
        profile->SetVideoBitrate(1000000);
        return client.Start(source, profile);
    }

    MediaFolder folder;
    RealtimeClient client;
    // Silent at its end unless a test says otherwise. Tests that need several streams make their
    // own.
    const CComPtr<CComObject<Channel>> channel = Make<Channel>();
};
} // namespace

TEST_F(LiveTv, ComesOutInStepWhileItGoesOn)
{
    const struct
    {
        const char *first, *second; // a part with other times follows
        const wchar_t* name;
    } cases[] = {
        {"-f vob", nullptr, Mpeg2Ts},
        {"-f mpegts", nullptr, Wmv},
        {"-f mpegts -output_ts_offset 500", "-f mpegts", Mpeg2Ts},
        {"-f vob", "-f vob -output_ts_offset 3000", Wmv},
        {"-f mpegts -c:v libx264 -sc_threshold 0 -c:a ac3", nullptr, Mpeg2Ts},
    };
    for (const auto& test : cases)
    {
        SCOPED_TRACE(&test - cases);
        const auto live = Make<Channel>();
        // Cuts off the beginning at a place that is no multiple of 188, as if the viewer had tuned
        // in midway through a packet.
        live->bytes = MakeBroadcast(test.first).substr(9001) + (test.second ? MakeBroadcast(test.second) : "");
        // A single part comes at its true speed, to see that output appears while it goes on. With
        // two parts the change of times matters, and they come at once.
        live->playingTime = test.second ? 1ms : 4s;
        // Making the film took time after the channel was created. Without this, part of the
        // broadcast would be due at once.
        live->start = Clock::now();
        Viewer viewer = Start(test.name, live);
        ASSERT_EQ(viewer.result, S_OK);
        LONGLONG size = 0;
        // A broadcast has no known length, so there is no duration, no estimate and no seeking.
        EXPECT_EQ(viewer.Duration(), -1);
        EXPECT_EQ(viewer.stats->GetEstimatedTargetSize(&size), E_FAIL);
        EXPECT_EQ(viewer.session->SetCurrentPosition(0), E_FAIL);

        std::string bytes = viewer.Read(150000); // more than a second, before the broadcast has ended
        EXPECT_EQ(bytes.size(), 150000u);
        EXPECT_GT(viewer.Position(), 500);
        // Lets the stream end once its bytes are out; until now it would have stayed silent. The
        // read that follows goes on to the end.
        live->end = S_OK;
        bytes += viewer.Read();
        EXPECT_GE(viewer.result, 0);
        std::ofstream(folder.Path("stream"), std::ios::binary) << bytes;

        const Film film(folder.Path("stream"));
        const std::vector<double> flashes = film.Flashes();
        ASSERT_EQ(film.beeps.size(), 1u);
        const std::vector<double>& beeps = film.beeps.begin()->second;
        // Each part has four flashes. The first is at 1.2 s, well after the piece that was cut
        // off.
        ASSERT_EQ(flashes.size(), test.second ? 8u : 4u);
        ASSERT_EQ(beeps.size(), flashes.size());
        for (size_t i = 0; i < flashes.size(); ++i)
            EXPECT_NEAR(beeps[i], flashes[i], 0.02) << i;
        // The cut loses the first keyframe, so pictures begin with the next at 0.48 s, which is
        // 1.2 - 0.48 = 0.72 s before the first flash.
        EXPECT_NEAR(flashes[0] - film.pictures[0].time, 0.72, 0.05); // from the second keyframe
        // The last picture of 4 s is at 3.96 s, and 3.96 - 0.48 = 3.48. A second part adds its 4 s
        // without a gap or overlap.
        EXPECT_NEAR(film.pictures.back().time - film.pictures[0].time, test.second ? 7.48 : 3.48, 0.13);
    }
}

// Nothing waits for it. All but the latest moment comes out, though the broadcast doesn't go on.
TEST_F(LiveTv, ASecondSoundTrackMayComeAndGo)
{
    // Called for the file that it leaves, which is put into the next one together with a second
    // track that sounds from 3 to 5 s.
    MakeBroadcast("-f vob", 12);
    const std::string second = "-i '" + folder.Path("broadcast") +
                               "' -itsoffset 3 -f lavfi -i sine=d=2 -map 0 -map 1 "
                               "-c copy -c:a:1 mp2 -f ";
    for (const char* container : {"vob", "mpegts"})
    {
        const auto whole = Make<Channel>(), silent = Make<Channel>();
        whole->bytes = silent->bytes = ReadBytes(folder.Make("two", second + container));
        whole->end = S_OK;
        // The same bytes with a proper end tell how much there is to get. The silent channel has
        // to bring four fifths of that, which it couldn't if the session waited for the track that
        // has stopped.
        const size_t most = Start(Mpeg2Ts, whole).Read().size() * 4 / 5;
        EXPECT_EQ(Start(Mpeg2Ts, silent).Read(most).size(), most) << container;
    }
}

// As regional programmes do. Where those have other codecs, the last picture stands meanwhile.
TEST_F(LiveTv, FollowsPicturesAndSoundToOtherStreamsAndBack)
{
    // Parts of 4, 16, 4 and 4 s have 4 + 19 + 4 + 4 = 31 flashes. With other codecs the 19 of the
    // long part are missing, which leaves 12.
    for (const auto& [codecs, count] : {std::pair{"", 31u}, {"-c:v libx264 -c:a ac3 ", 12u}})
    {
        SCOPED_TRACE(codecs);
        const auto whole = Make<Channel>(), silent = Make<Channel>();
        const std::string moved =
            codecs + std::string("-f mpegts -mpegts_start_pid 0x200 -tables_version 1 -output_ts_offset 4");
        // The offsets continue the clock from part to part, at 4, 20 and 24 s. Each has a new
        // table version, without which a reader may take the tables as already known, and two of
        // them move to other packet ids.
        whole->bytes = MakeBroadcast("-f mpegts") + MakeBroadcast(moved, 16) +
                       MakeBroadcast("-f mpegts -tables_version 2 -output_ts_offset 20") +
                       MakeBroadcast("-f mpegts -mpegts_start_pid 0x300 -tables_version 3 -output_ts_offset 24");
        silent->bytes = whole->bytes;
        whole->end = S_OK;
        const std::string path = Start(Mpeg2Ts, whole).Save(folder.Path("stream"));
        const Film film(path);
        const std::vector<double> flashes = film.Flashes(), beeps = film.beeps.begin()->second;
        ASSERT_EQ(flashes.size(), count);
        ASSERT_EQ(beeps.size(), count);
        // The first flash of the last part, which starts 24 s after the first part. This holds for
        // both counts, so the time passes also while the last picture stands.
        EXPECT_NEAR(flashes[count - 4] - flashes[0], 24, 0.05);
        EXPECT_NEAR(film.pictures.back().time - film.pictures[0].time, 27.92, 0.13);
        for (size_t i = 0; i < count; ++i)
            EXPECT_NEAR(beeps[i], flashes[i], 0.05) << i;
        const size_t half = std::filesystem::file_size(path) / 2;
        EXPECT_EQ(Start(Mpeg2Ts, silent).Read(half).size(), half);
    }
}

// Tables may also name streams that never come.
TEST_F(LiveTv, LeavesStreamsThatGoOnForOthersOnceItsOwnCome)
{
    constexpr size_t PacketSize = 188;
    // Tests the low four of the upper id bits. They are zero for the tables at 0 and 0x1000, but
    // not for the streams, which start at 0x100 or 0x200.
    const auto isTable = [](const std::string& packet) { return (packet[1] & 0x0F) == 0; };
    const std::string first = MakeBroadcast("-f mpegts"), others = MakeBroadcast("-f mpegts -output_ts_offset 4"),
                      own = MakeBroadcast("-f mpegts -mpegts_start_pid 0x200 -tables_version 1 -output_ts_offset 4.4",
                                          3.6),
                      last = MakeBroadcast("-f mpegts -tables_version 2 -output_ts_offset 8");
    // In the first row the streams at 0x200 take over at 4.4 s; their 3.6 s hold three flashes, at
    // 4.4, 5.2 and 6 after the first. In the second they are announced but never come, and the
    // four flashes of the old streams stay, from 4 to 6.4.
    for (const auto& [comes, expected] :
         {std::pair<bool, std::vector<double>>{true, {0, 0.8, 1.6, 2.4, 4.4, 5.2, 6, 8, 8.8, 9.6, 10.4}},
          {false, {0, 0.8, 1.6, 2.4, 4, 4.8, 5.6, 6.4, 8, 8.8, 9.6, 10.4}}})
    {
        const auto live = Make<Channel>();
        live->bytes = first;
        for (size_t i = 0, sent = 0; i < others.size(); i += PacketSize)
        {
            // Mixes both by their share: packets of the new streams are added until their part
            // sent is as great as that of the old ones. The tables pass in either row, the rest
            // only if the streams are to come.
            for (; sent * others.size() < own.size() * (i + PacketSize) && sent < own.size(); sent += PacketSize)
                if (const std::string packet = own.substr(sent, PacketSize); comes || isTable(packet))
                    live->bytes += packet;
            // The old streams go on without their tables, so the new tables are the ones in force.
            if (const std::string packet = others.substr(i, PacketSize); !isTable(packet))
                live->bytes += packet;
        }
        live->bytes += last;
        live->end = S_OK;
        const Film film(Start(Mpeg2Ts, live).Save(folder.Path("stream")));
        const std::vector<double> flashes = film.Flashes(), beeps = film.beeps.begin()->second;
        ASSERT_EQ(flashes.size(), expected.size());
        ASSERT_EQ(beeps.size(), expected.size());
        for (size_t i = 0; i < expected.size(); ++i)
        {
            EXPECT_NEAR(flashes[i] - flashes[0], expected[i], 0.05);
            EXPECT_NEAR(beeps[i], flashes[i], 0.05);
        }
    }
}

// Its streams appear on the way.
TEST_F(LiveTv, GoesOnBesideAnotherProgrammeWithAClockOfItsOwn)
{
    constexpr size_t PacketSize = 188;
    const std::string two = "-map 0 -map 1 -map 0 -map 1 -program st=0:st=1 -program st=2:st=3 -f mpegts ";
    const std::string own = MakeBroadcast(two, 12), others = MakeBroadcast(two + "-output_ts_offset 6", 12);
    // Both are cut at the same places below, so a packet of one has to have its counterpart at the
    // same offset in the other.
    ASSERT_EQ(own.size(), others.size());
    for (size_t i = 0; i < own.size(); i += PacketSize)
    {
        // The packet id has 13 bits, the low five of the second byte and all of the third. The
        // cast keeps a third byte above 0x7F from becoming negative and setting the upper bits.
        const int id = (own[i + 1] & 0x1F) << 8 | static_cast<uint8_t>(own[i + 2]);
        const bool isOther = id == 0x1001 || id == 0x102 || id == 0x103;
        // The second programme's table and streams are left out for the first quarter and then
        // come from the copy whose clock is 6 s ahead.
        if (!isOther || i > own.size() / 4)
            channel->bytes += (isOther ? others : own).substr(i, PacketSize);
    }
    channel->end = S_OK;
    const Film film(Start(Mpeg2Ts, channel).Save(folder.Path("stream")));
    const std::vector<double> flashes = film.Flashes(), beeps = film.beeps.begin()->second;
    // 12 s hold 14 flashes, from 1.2 to 11.6 s. More or uneven ones would mean that the other
    // programme or its clock got in.
    ASSERT_EQ(flashes.size(), 14u);
    ASSERT_EQ(beeps.size(), flashes.size());
    for (size_t i = 0; i < flashes.size(); ++i)
    {
        EXPECT_NEAR(flashes[i] - flashes[0], 0.8 * static_cast<double>(i), 0.05);
        EXPECT_NEAR(beeps[i], flashes[i], 0.05);
    }
}

TEST_F(LiveTv, ASilentOneHoldsUpNoRelease)
{
    channel->bytes = MakeBroadcast("-f mpegts");
    for (const wchar_t* name : {Mpeg2Ts, Wmv})
    {
        // Both rounds share the channel, so it starts again from its first byte. The viewer of the
        // round before has been dropped by then.
        channel->sent = 0;
        Viewer viewer = Start(name, channel);
        ASSERT_EQ(viewer.result, S_OK);
        EXPECT_EQ(viewer.Read(150000).size(), 150000u);
        const auto before = Clock::now();
        // Drops the session while the channel is silent and hasn't ended, so that it may be in the
        // middle of waiting for more.
        viewer = {};
        EXPECT_LT(Clock::now() - before, 5s);
    }
}

TEST_F(LiveTv, AFailureReachesTheReader)
{
    channel->bytes = MakeBroadcast("-f vob");
    // Set before the start, yet it comes out only after the last byte, so the session starts
    // normally and the read to the end meets it.
    channel->end = STG_E_READFAULT;
    Viewer viewer = Start(Mpeg2Ts, channel);
    ASSERT_EQ(viewer.result, S_OK);
    viewer.Read();
    EXPECT_EQ(viewer.result, STG_E_READFAULT);
}

TEST_F(LiveTv, DoesNotStartWithoutPicturesAndSound)
{
    // The channel is still empty, with end at S_FALSE: each read brings nothing, and the start has
    // to give up by itself.
    EXPECT_LT(Start(Mpeg2Ts, channel).result, 0); // it never delivers
    channel->bytes = MakeBroadcast("-an -f mpegts");
    channel->end = S_OK;
    EXPECT_LT(Start(Mpeg2Ts, channel).result, 0);
    // Here the tuner exists but gives a null stream, while in the next line there is no tuner at
    // all. The two have different errors.
    EXPECT_EQ(Start(Mpeg2Ts, static_cast<IUnknown*>(nullptr)).result, E_POINTER);
    EXPECT_EQ(Start(Mpeg2Ts, CComVariant()).result, E_FAIL);
}
