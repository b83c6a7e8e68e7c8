// Sessions that are moved, by time and by bytes.
#include "Scales.h"

#include <atomic>
#include <mutex>
#include <random>
#include <string_view>
#include <vector>

namespace
{
struct Kind
{
    const char* label;
    const wchar_t* name;
    bool isFilm;
    std::string_view beginning = {}; // of every stream; empty: not the same
    bool repeatsIt = false;          // inside
    bool keepsHeader = false;
    friend void PrintTo(const Kind& kind, std::ostream* out) { *out << kind.label; }
};

struct Seeking : testing::TestWithParam<Kind>
{
    Viewer Start(LONGLONG position = 0) { return client.Start(source, Scales::Profile(GetParam().name), position); }
    // header: what the viewer has kept from before.
    void ExpectRest(Viewer& viewer, double from, const std::string& header = "")
    {
        SCOPED_TRACE(from);
        const std::string path = folder.Path("stream");
        std::ofstream(path, std::ios::binary) << header << viewer.Read();
        EXPECT_GE(viewer.result, 0);
        Scales::ExpectRest(path, from, seconds, GetParam().isFilm);
    }
    // Reads the first bytes. Returns the header among them that won't come again.
    std::string ReadBeginning(Viewer& viewer)
    {
        const std::string bytes = viewer.Read(20000);
        uint32_t size = 0;
        bytes.copy(reinterpret_cast<char*>(&size), 4, 16);
        return GetParam().keepsHeader ? bytes.substr(0, size + 50) : ""; // with the head of the data object
    }

    MediaFolder folder;
    RealtimeClient client;
    const int seconds = GetParam().isFilm ? 16 : 36;
    const CComPtr<IKMRTTObjectInfo> source =
        client.Describe(GetParam().isFilm ? Scales::MakeFilm(folder, seconds) : Scales::MakeSong(folder, seconds));
};

const Kind kinds[] = {
    {"Mp3", KMT_PROFILENAME_MP3_REALTIME, false},
    {"Wave", KMT_PROFILENAME_PCMWAVE_REALTIME, false, "RIFF"},
    {"ProgramStream", KMT_PROFILENAME_MPEG2_REALTIME, true, {"\0\0\1\xBA", 4}, true},
    {"TransportStream", KMT_PROFILENAME_AVCAAC_TTS_REALTIME, true},
    {"Flv", KMT_PROFILENAME_FLV_REALTIME, true, "FLV\1"},
    {"Wmv", KMT_PROFILENAME_WMV_REALTIME, true, {}, false, true},
};
INSTANTIATE_TEST_SUITE_P(, Seeking, testing::ValuesIn(kinds), [](const auto& info) { return info.param.label; });
} // namespace

TEST_P(Seeking, WhatFollowsIsThatPositionAndNothingFromBefore)
{
    Viewer viewer = Start((seconds - 3) * 1000 + 500);
    ASSERT_EQ(viewer.result, S_OK);
    EXPECT_GE(viewer.Position(), (seconds - 3) * 1000 + 500);
    const LONGLONG estimate = viewer.Estimate();
    ExpectRest(viewer, seconds - 2.5);
    EXPECT_NEAR(static_cast<double>(viewer.Position()), seconds * 1000, 500);

    // After the end, back to the beginning; forwards from a full FIFO, before the first read.
    ASSERT_EQ(viewer.session->SetCurrentPosition(0), S_OK);
    WaitUntilStill(viewer);
    EXPECT_LT(viewer.Position(), seconds * 1000 - 1000);
    ASSERT_EQ(viewer.session->SetCurrentPosition((seconds - 2) * 1000), S_OK);
    ExpectRest(viewer, seconds - 2);

    // Forwards and backwards in mid-stream.
    ASSERT_EQ(viewer.session->SetCurrentPosition(0), S_OK);
    const std::string header = ReadBeginning(viewer);
    ASSERT_EQ(viewer.session->SetCurrentPosition((seconds - 3) * 1000), S_OK);
    viewer.Read(10000);
    ASSERT_EQ(viewer.session->SetCurrentPosition((seconds - 6) * 1000 + 500), S_OK);

    // What is refused changes nothing.
    for (const LONGLONG position : {LONGLONG{-1}, viewer.Duration() + 1, LONGLONG{INT64_MAX}, LONGLONG{INT64_MIN}})
        EXPECT_EQ(viewer.session->SetCurrentPosition(position), E_FAIL);
    EXPECT_EQ(viewer.session->SetCurrentSpeed(2), E_INVALIDARG);
    EXPECT_EQ(Get(viewer.stats, &IKMRTTTranscoderSessionStats::GetCurrentSpeed), 1);
    EXPECT_LE(viewer.Position(), seconds * 1000);
    ExpectRest(viewer, seconds - 5.5, header);
    EXPECT_EQ(viewer.Estimate(), estimate);
}

TEST_P(Seeking, ByBytes)
{
    Viewer viewer = Start();
    ASSERT_EQ(viewer.result, S_OK);
    CComPtr<IStream> stream;
    ASSERT_EQ(CComQIPtr<IKMRTTStreamWrapperFactory>(viewer.starter)
                  ->CreateStreamFromTranscoderSession(viewer.stream, viewer.stats, viewer.session, &stream),
              S_OK);
    viewer.stream = stream.p;
    const std::string header = ReadBeginning(viewer);
    ASSERT_EQ(stream->Seek({.QuadPart = viewer.Estimate() / 2 + 1}, STREAM_SEEK_SET, nullptr), S_OK);
    ExpectRest(viewer, seconds / 2, header);
}

TEST_P(Seeking, ManyAtRandomNeverHangOrFail)
{
    Viewer viewer = Start();
    ASSERT_EQ(viewer.result, S_OK);
    const LONGLONG duration = viewer.Duration();
    std::mt19937 random(7);
    const int count = GetParam().isFilm ? 40 : 200; // a film starts many threads, which is dear under the sanitizers
    for (int i = 0; i < count; ++i)
    {
        const bool isNearEnd = i % 2;
        const LONGLONG position = i == 1 ? duration : duration - random() % (isNearEnd ? 200 : duration);
        SCOPED_TRACE(position);
        const DWORD begin = GetTickCount();
        ASSERT_EQ(viewer.session->SetCurrentPosition(position), S_OK);
        if (i == 1 || random() % 3)
        {
            const std::string bytes = viewer.Read(isNearEnd ? SIZE_MAX : 2000);
            ASSERT_GE(viewer.result, 0);
            ASSERT_TRUE(position > duration - 500 || bytes.size() == 2000);
        }
        ASSERT_LT(GetTickCount() - begin, 30000u);
    }
    ASSERT_EQ(viewer.session->SetCurrentPosition(0), S_OK);
    ASSERT_EQ(viewer.session->SetCurrentPosition((seconds - 2) * 1000), S_OK);
    ExpectRest(viewer, seconds - 2);
}

// As a server does it: one thread reads all the time, another one seeks.
TEST_P(Seeking, AnotherThreadReadsEachStreamFromItsBeginningAndNeverToAnEnd)
{
    Viewer viewer = Start();
    ASSERT_EQ(viewer.result, S_OK);
    std::mutex lock;
    std::vector<std::string> streams;
    std::atomic<bool> isSeeking = true;
    std::thread reader([&] {
        const std::string_view beginning = GetParam().beginning;
        for (char buffer[4099]; isSeeking;) // no packet's size, so that later buffers don't begin like a stream
        {
            ULONG read = 0;
            EXPECT_GE(viewer.stream->Read(buffer, sizeof buffer, &read), 0);
            EXPECT_EQ(read, sizeof buffer);
            const std::lock_guard guard(lock);
            if (streams.empty() || (!beginning.empty() && std::string_view(buffer, read).starts_with(beginning)))
                streams.emplace_back();
            streams.back().append(buffer, read);
            Sleep(1); // slower than would reach the end
        }
    });
    const auto hasStreams = [&](size_t count) {
        const std::lock_guard guard(lock);
        return streams.size() >= count;
    };
    const bool isTold = !GetParam().beginning.empty();
    size_t count = 1;
    for (; count <= 20 && (!isTold || Eventually([&] { return hasStreams(count); }, 20000)); ++count)
    {
        EXPECT_EQ(viewer.session->SetCurrentPosition(static_cast<LONGLONG>(count) * 100), S_OK);
        Sleep(count % 4 * 10);
    }
    isSeeking = false;
    reader.join();
    if (!isTold)
        return;
    EXPECT_GE(streams.size(), 20u) << "a stream began inside of a buffer";
    for (const std::string& stream : streams)
    {
        EXPECT_TRUE(stream.starts_with(GetParam().beginning));
        EXPECT_EQ(stream.find(GetParam().beginning, 1) == stream.npos, !GetParam().repeatsIt);
    }
}
