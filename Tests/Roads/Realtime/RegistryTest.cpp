// The registry with a client's own transcoder and with timelines, and the seekable stream over a client's own session.
#include "Scales.h"
#include "Support/Com.h"

#include <KavoDiscs.h>

namespace
{
// Checks the registry with a transcoder and timelines supplied by the client, and the stream
// wrapper over a fake session. This fake transcoder answers E_ABORT to every call, yet hands out
// its starter when it has one, so a test can tell a bare failure from one that brings a starter.
// OwnSession plays stream, stats and session at once; tests set its fields to steer the wrapper,
// and its position shows whether and where a seek arrived. LoadTimeline turns XML text into a
// timeline by way of a file.
struct OwnTranscoder : FakeObject<IKMRTTTranscoder>
{
    HRESULT CreateTranscoderSessionStarterRealtime(IKMRTTObjectInfo*, IKMTranscoderProfile*,
                                                   IKMRTTTranscoderSessionStarterRealtime** out) override
    {
        starter.CopyTo(out);
        return E_ABORT;
    }
    HRESULT CanCreateTranscoderSessionStarterRealtime(IKMRTTObjectInfo*, IKMTranscoderProfile*, VARIANT_BOOL*) override
    {
        return E_ABORT;
    }
    HRESULT CreateValidProfileFromProfile(IKMRTTObjectInfo*, IKMTranscoderProfile*, IKMTranscoderProfile**) override
    {
        return E_ABORT;
    }
    CComPtr<IKMRTTTranscoderSessionStarterRealtime> starter;
};

struct OwnSession : FakeObject<ISequentialStream, IKMRTTTranscoderSessionStats, IKMRTTTranscoderSessionRealtime>
{
    // Reports half of what is asked, with S_FALSE, and leaves the buffer untouched: 100 asked
    // gives 50.
    HRESULT Read(void*, ULONG count, ULONG* read) override { return *read = count / 2, S_FALSE; }
    HRESULT Write(const void*, ULONG, ULONG*) override { return E_NOTIMPL; }
    HRESULT GetDuration(LONGLONG* out) override { return *out = duration, S_OK; }
    HRESULT GetEstimatedTargetSize(LONGLONG* out) override { return *out = size, size < 0 ? E_FAIL : S_OK; }
    HRESULT GetCurrentPosition(LONGLONG* out) override { return *out = position, S_OK; }
    HRESULT GetCurrentSpeed(double*) override { return E_NOTIMPL; }
    HRESULT CanSetCurrentPosition(LONGLONG, VARIANT_BOOL* out) override { return *out = can, S_OK; }
    // A failing answer leaves position as it was, so a remaining -1 means that no seek got
    // through.
    HRESULT SetCurrentPosition(LONGLONG to) override { return FAILED(answer) ? answer : (position = to, S_OK); }
    HRESULT CanSetCurrentSpeed(double, VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT SetCurrentSpeed(double) override { return E_NOTIMPL; }

    HRESULT Wrap(IStream** out)
    {
        CComPtr<IKMRTTStreamWrapperFactory> factory;
        EXPECT_EQ(factory.CoCreateInstance(CLSID_KMRTTStreamWrapperFactory), S_OK);
        return factory->CreateStreamFromTranscoderSession(this, this, this, out);
    }
    LONGLONG duration = 600'000, size = 100'000'000, position = -1;
    VARIANT_BOOL can = VARIANT_TRUE;
    HRESULT answer = S_OK;
};

CComPtr<IKaTimeline> LoadTimeline(const MediaFolder& folder, const std::string& groups)
{
    std::ofstream(folder.Path("cut.timeline")) << "<timeline>" << groups << "</timeline>";
    CComPtr<IKaTimelineCreator> creator;
    CComPtr<IKaTimelineLoader> loader;
    CComPtr<IKaTimeline> timeline;
    creator.CoCreateInstance(CLSID_KaTimelineCreator);
    loader.CoCreateInstance(CLSID_KaTimelineLoader);
    creator->CreateTimeline(0, &timeline);
    EXPECT_EQ(loader->LoadFromFile(timeline, CComBSTR(folder.WidePath("cut.timeline"))), S_OK);
    return timeline;
}
} // namespace

TEST(RealtimeRegistry, AClientsTranscoderIsAskedFirst)
{
    const MediaFolder folder;
    const RealtimeClient client;
    const auto song = client.Describe(Scales::MakeSong(folder, 1));
    const RealtimeProfile profile = Scales::Profile(KMT_PROFILENAME_MP3_REALTIME);
    const auto own = Make<OwnTranscoder>();
    ASSERT_EQ(client->RegisterTranscoder(own), S_OK);

    // Its failure ends the question, but not the search.
    VARIANT_BOOL can = VARIANT_TRUE;
    // can starts as VARIANT_TRUE, so the check below proves that the registry writes it even while
    // passing on the client's E_ABORT.
    EXPECT_EQ(client->CanCreateTranscoderSessionStarterRealtime(song, profile, &can), E_ABORT);
    EXPECT_EQ(can, VARIANT_FALSE);
    // The client's transcoder also refuses the profile and has no starter yet, so this start
    // succeeds only because the registry goes on to others.
    const Viewer viewer = client.Start(song, profile);
    ASSERT_EQ(viewer.result, S_OK);
    own->starter = viewer.starter;
    // Now a starter comes out together with E_ABORT. The registry must go by the starter, not the
    // code, since Start returns a viewer without one when creation fails.
    EXPECT_EQ(client.Start(song, profile).starter, own->starter);
}

TEST(RealtimeRegistry, ATimelineIsStreamedInItsOwnSize)
{
    const MediaFolder folder;
    const RealtimeClient client;
    const std::string clip = "<clip file='" + Scales::MakeFilm(folder, 5) + "' in='0' out='4'/>";
    const std::string video = "<video width='192' height='144' rate='25'>" + clip + "</video>";
    const std::string audio = "<audio rate='48000' channels='2'>" + clip + "</audio>";
    const RealtimeProfile profile = NewRealtimeProfile(KMT_PROFILENAME_WMV_REALTIME);
    CComPtr<IKMRTTObjectInfo> source;
    EXPECT_EQ(client->CreateObjectInfoFromTimeline(LoadTimeline(folder, audio), nullptr, profile, &source), E_FAIL);
    EXPECT_EQ(client->CreateObjectInfoFromTimeline(profile, nullptr, profile, &source), E_FAIL);
    ASSERT_EQ(client->CreateObjectInfoFromTimeline(LoadTimeline(folder, video), nullptr, profile, &source), S_OK);
    EXPECT_EQ(Text([&](BSTR* out) { return source->get_MediaType(out); }), L"CONTAINER.UNKNOWN{VIDEO.UNKNOWN}");
    // The profile was made without a size; creating the source wrote the timeline's own into it.
    EXPECT_EQ(Get(profile, &IKMTranscoderProfileRealTime::GetResolutionX), 192);

    const CComPtr<IKaTimeline> timeline = LoadTimeline(folder, video + audio);
    CComPtr<IKaTimelineLoader> loader;
    CComPtr<IStream> saved;
    loader.CoCreateInstance(CLSID_KaTimelineLoader);
    ASSERT_EQ(loader->SaveToStream(timeline, &saved), S_OK);
    for (IUnknown* given : std::initializer_list<IUnknown*>{timeline, saved})
    {
        ASSERT_EQ(client->CreateObjectInfoFromTimeline(given, nullptr, profile, &source), S_OK);
        Viewer viewer = client.Start(source, profile, 1500);
        ASSERT_EQ(viewer.result, S_OK);
        // Starting at 1500 ms shortens what is streamed to 1.5 to 4 s, but the duration stays that
        // of the whole timeline.
        EXPECT_EQ(viewer.Duration(), 4000);
        Scales::ExpectRest(viewer.Save(folder.Path("stream")), 1.5, 4, true);
        EXPECT_EQ(Film(folder.Path("stream")).pictures.at(0).height, 144);
    }
}

TEST(TranscodedStream, BytesBecomeTimes)
{
    // The time is byte / size * duration, held between 0 and 5000 ms before the end: 99,500,000 of
    // 100,000,000 would be 597,000 and becomes 595,000, while a duration of 3000 puts the limit
    // below 0 and gives 0. INT64_MAX times the duration exceeds 64 bits and must still end at the
    // limit. A target below 0 or beyond INT64_MAX, or a size of 0, gives E_NOTIMPL and changes
    // nothing.
    const struct
    {
        LONGLONG size, duration, move;
        DWORD origin;
        HRESULT result;
        LONGLONG time, byte; // afterwards
    } cases[] = {
        {100'000'000, 600'000, 50'000'000, STREAM_SEEK_SET, S_OK, 300'000, 50'000'000},
        {100'000'000, 600'000, 99'500'000, STREAM_SEEK_SET, S_OK, 595'000, 99'500'000},
        {100'000'000, 600'000, -25'000'000, STREAM_SEEK_END, S_OK, 450'000, 75'000'000},
        {100'000'000, 600'000, 24'999'950, STREAM_SEEK_CUR, S_OK, 150'000, 25'000'000},
        {100'000'000, 600'000, 0, STREAM_SEEK_CUR, S_OK, -1, 50},
        {100'000'000, 3'000, 50'000'000, STREAM_SEEK_SET, S_OK, 0, 50'000'000},
        {1, 600'000, INT64_MAX, STREAM_SEEK_SET, S_OK, 595'000, INT64_MAX},
        {100'000'000, 600'000, INT64_MAX, STREAM_SEEK_END, E_NOTIMPL, -1, 50},
        {100'000'000, 600'000, -51, STREAM_SEEK_CUR, E_NOTIMPL, -1, 50},
        {0, 600'000, 10, STREAM_SEEK_SET, E_NOTIMPL, -1, 50},
    };
    for (const auto& [size, duration, move, origin, result, time, byte] : cases)
    {
        SCOPED_TRACE(move);
        const auto session = Make<OwnSession>();
        session->size = size;
        session->duration = duration;
        CComPtr<IStream> stream;
        ASSERT_EQ(session->Wrap(&stream), S_OK);
        char buffer[100];
        ULONG read = 0;
        // Puts the stream at byte 50, so a move of 24,999,950 from there reaches 25,000,000 and
        // one of -51 would land before the start.
        EXPECT_EQ(stream->Read(buffer, sizeof buffer, &read), S_FALSE);
        EXPECT_EQ(stream->Seek({.QuadPart = move}, origin, nullptr), result);
        EXPECT_EQ(session->position, time);
        ULARGE_INTEGER position{};
        EXPECT_EQ(stream->Seek({}, STREAM_SEEK_CUR, &position), S_OK);
        EXPECT_EQ(static_cast<LONGLONG>(position.QuadPart), byte);
    }
}

TEST(TranscodedStream, TellsItsRangesAndWhyItCannotSeek)
{
    const auto session = Make<OwnSession>();
    CComPtr<IStream> stream;
    ASSERT_EQ(session->Wrap(&stream), S_OK);
    ASSERT_EQ(stream->Seek({.QuadPart = 25'000'000}, STREAM_SEEK_SET, nullptr), S_OK);
    // A session that agrees to seek and then fails gives E_FAIL, not its own code; one that says
    // beforehand that it cannot gives E_NOTIMPL.
    session->answer = E_ABORT;
    EXPECT_EQ(stream->Seek({}, STREAM_SEEK_SET, nullptr), E_FAIL);
    session->can = VARIANT_FALSE;
    EXPECT_EQ(stream->Seek({}, STREAM_SEEK_SET, nullptr), E_NOTIMPL);

    STATSTG stat{};
    EXPECT_EQ(stream->Stat(&stat, 0), S_OK);
    EXPECT_EQ(stat.cbSize.QuadPart, 100'000'000u);
    const CComQIPtr<IKMDSStreamSeekInfo> info(stream);
    using Range = std::pair<LONGLONG, LONGLONG>;
    // Format 1 counts bytes and format 2 units of 100 ns. The failed seeks left the place at
    // 25,000,000, a quarter of the stream, so 150,000 ms * 10,000 = 1,500,000,000; the end is
    // 600,000 * 10,000.
    const Range ranges[] = {{0, 0}, {25'000'000, 100'000'000}, {1'500'000'000, 6'000'000'000}};
    for (LONG format = 0; format < 3; ++format)
    {
        Range range;
        EXPECT_EQ(info->GetSeekableRange(format, &range.first, &range.second), S_OK);
        EXPECT_EQ(range, ranges[format]);
    }
    // A negative size makes GetEstimatedTargetSize fail, and without an estimate no wrapper is
    // made.
    session->size = -1;
    EXPECT_EQ(session->Wrap(&stream), E_FAIL);
}
