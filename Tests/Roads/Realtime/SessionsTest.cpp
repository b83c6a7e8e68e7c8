// Sessions beside each other, with readers that are slow or leave, and with sources that fail.
#include "ClientSource.h"
#include "Support/Conversions.h"
#include "Scales.h"
#include "Support/Com.h"
#include "Support/ProcessState.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <ctime>

namespace
{
constexpr const wchar_t *Mp3 = KMT_PROFILENAME_MP3_REALTIME, *Wave = KMT_PROFILENAME_PCMWAVE_REALTIME,
                        *Wma = KMT_PROFILENAME_WMA_REALTIME, *Wmv = KMT_PROFILENAME_WMV_REALTIME,
                        *Mpeg2 = KMT_PROFILENAME_MPEG2_REALTIME, *AvcTs = KMT_PROFILENAME_AVCAAC_TTS_REALTIME,
                        *Flv = KMT_PROFILENAME_FLV_REALTIME;

struct Sessions : testing::Test
{
    MediaFolder folder;
    RealtimeClient client;
};
} // namespace

TEST_F(Sessions, APreparedOneIsStartedOnceAndEachFurtherStartMakesANewOne)
{
    Viewer first = client.Start(Scales::MakeSong(folder, 4), Mp3);
    ASSERT_EQ(first.result, S_OK);
    CComPtr<IKMRTTTranscoderSessionRealtime> prepared;
    ASSERT_EQ(first.starter->PrepareTranscoderRealtime(2000, 2.0, &prepared), S_OK);
    const CComQIPtr<IKMRTTTranscoderSessionStats> stats(prepared);
    EXPECT_EQ(Get(stats, &IKMRTTTranscoderSessionStats::GetCurrentPosition), 2000);
    EXPECT_EQ(Get(stats, &IKMRTTTranscoderSessionStats::GetEstimatedTargetSize), first.Estimate());
    for (const auto& [position, expected] : {std::pair{4000, VARIANT_TRUE}, {4001, VARIANT_FALSE}, {-1, VARIANT_FALSE}})
    {
        VARIANT_BOOL can = 1;
        EXPECT_EQ(prepared->CanSetCurrentPosition(position, &can), S_OK);
        EXPECT_EQ(can, expected);
    }

    Viewer second = client.Start(first.starter, 500), third = client.Start(first.starter, 1000);
    EXPECT_EQ(second.session, prepared);
    Scales::ExpectRest(third.Save(folder.Path("third")), 1, 4, false);
    Scales::ExpectRest(second.Save(folder.Path("second")), 2, 4, false);
    Scales::ExpectRest(first.Save(folder.Path("first")), 0, 4, false);
    EXPECT_EQ(first.stream->Write("", 0, nullptr), E_NOTIMPL);
}

TEST_F(Sessions, ASlowReaderCostsNothingAndLosesNothing)
{
    const std::string song = Scales::MakeSong(folder, 30), film = Scales::MakeFilm(folder, 16);
    const struct
    {
        std::string source;
        const wchar_t* name;
        int from, end;
        bool fills; // else the graph ends before the first read
    } cases[] = {{song, Wave, 0, 30, true},  {film, Wmv, 0, 16, true}, {film, Mpeg2, 0, 16, true},
                 {film, AvcTs, 0, 16, true}, {film, Flv, 0, 16, true}, {song, Mp3, 27, 30, false},
                 {song, Wma, 27, 30, false}};
    for (const auto& [source, name, from, end, fills] : cases)
    {
        SCOPED_TRACE(Utf8FromWide(name));
        Viewer viewer = client.Start(client.Describe(source), Scales::Profile(name), from * 1000);
        ASSERT_EQ(viewer.result, S_OK);
        const auto isIdle = [] {
            const std::clock_t before = std::clock();
            Sleep(300);
            return std::clock() - before < CLOCKS_PER_SEC / 200;
        };
        WaitUntilStill(viewer);
        ASSERT_TRUE(Eventually(isIdle));
        if (fills)
        {
            EXPECT_LT(viewer.Position(), end * 1000 - 2000);
        }
        Scales::ExpectRest(viewer.Save(folder.Path("stream")), from, end, source == film);
    }
}

TEST_F(Sessions, AReaderThatLeavesInAnyOrderLeavesNothingBehind)
{
    const auto song = client.Describe(Scales::MakeSong(folder, 30)),
               film = client.Describe(Scales::MakeFilm(folder, 12));
    const std::pair<CComPtr<IKMRTTObjectInfo>, const wchar_t*> kinds[] = {
        {song, Wave}, {film, Wmv}, {film, Mpeg2}, {film, Flv}};
    const OwnTemporaryFiles temporaryFiles;
    for (const auto& [source, name] : kinds)
    {
        client.Start(source, Scales::Profile(name)).Read(1); // what is made once for the process
        const ProcessState before = ProcessState::Settled();
        int round = 0;
        std::string order = "0123";
        do
        {
            const bool fills = round++ % 7 == 0; // each of the four is the first to go once
            if (!fills && name != Wave)
                continue;
            SCOPED_TRACE(Utf8FromWide(name) + order);
            Viewer viewer = client.Start(source, Scales::Profile(name));
            ASSERT_EQ(viewer.Read(10000).size(), 10000u);
            if (fills)
                WaitUntilStill(viewer);
            const DWORD begin = GetTickCount();
            for (const char which : order)
            {
                which == '0'   ? viewer.stream.Release()
                : which == '1' ? viewer.session.Release()
                : which == '2' ? viewer.stats.Release()
                               : viewer.starter.Release();
            }
            EXPECT_LT(GetTickCount() - begin, 5000u); // with room for a loaded machine
        } while (std::ranges::next_permutation(order).found);
        EXPECT_EQ(ProcessState::Settled(), before);
        EXPECT_EQ(temporaryFiles.Count(), 0);
    }
}

TEST_F(Sessions, ManyRunAtOnceBesideAJobAndAStalledOne)
{
    const std::string song = Scales::MakeSong(folder, 10), film = Scales::MakeFilm(folder, 4);
    const struct
    {
        const wchar_t* name;
        bool isFilm;
    } kinds[] = {
        {Mp3, false}, {KMT_PROFILENAME_LCAAC_REALTIME, false}, {Wma, false}, {Wmv, true}, {Mpeg2, true}, {AvcTs, true},
        {Flv, true}};
    std::vector<CComPtr<IKMRTTTranscoderSessionStarterRealtime>> starters;
    for (const auto& [name, isFilm] : kinds)
    {
        starters.push_back(client.Start(client.Describe(isFilm ? film : song), Scales::Profile(name)).starter);
        ASSERT_TRUE(starters.back());
    }
    Viewer stalled = client.Start(song, Wave);
    Conversions job;
    ASSERT_EQ(job.Add(WideFromUtf8(song), KMT_PROFILETYPE_AUDIO_MP3, folder.WidePath("job.mp3")), S_OK);
    job.Start();

    std::vector<std::jthread> viewers;
    for (size_t i = 0; i < 16; ++i)
    {
        viewers.emplace_back([&, i] {
            const size_t kind = i % std::size(kinds);
            const double from = static_cast<double>(i / std::size(kinds)) / 2;
            SCOPED_TRACE(Utf8FromWide(kinds[kind].name));
            Viewer viewer = client.Start(starters[kind], static_cast<LONGLONG>(from * 1000));
            ASSERT_EQ(viewer.result, S_OK);
            const bool isFilm = kinds[kind].isFilm;
            Scales::ExpectRest(viewer.Save(folder.Path(std::to_string(i))), from, isFilm ? 4 : 10, isFilm);
        });
    }
    viewers.clear();
    EXPECT_EQ(job.Wait(), std::vector<std::string>{"Finished"});
    Scales::ExpectRest(folder.Path("job.mp3"), 0, 10, false);
    Scales::ExpectRest(stalled.Save(folder.Path("stalled")), 0, 10, false);
}

TEST_F(Sessions, ASourceThatFailsHalfwayEndsInAFailingReadUntilASeek)
{
    const std::string song = Scales::MakeSong(folder, 30), film = Scales::MakeFilm(folder, 12);
    for (const auto& [path, name] : {std::pair{song, Mp3}, {song, Wave}, {song, Wma}, {film, Wmv}})
    {
        SCOPED_TRACE(Utf8FromWide(name));
        const auto creator = Make<ClientSource>();
        creator->path = path;
        CComPtr<IKMRTTObjectInfo> source;
        ASSERT_EQ(client->CreateObjectInfo(nullptr, creator, nullptr, nullptr, 0, &source), S_OK);
        CComPtr<IKMRTTTranscoderSessionStarterRealtime> starter;
        CComPtr<IKMRTTTranscoderSessionRealtime> prepared;
        ASSERT_EQ(client->CreateTranscoderSessionStarterRealtime(
                      source, client.MakeValid(source, Scales::Profile(name)), &starter),
                  S_OK);
        ASSERT_EQ(starter->PrepareTranscoderRealtime(0, 1, &prepared), S_OK);
        creator->failsFrom = std::filesystem::file_size(path) / 2;

        Viewer viewer = client.Start(starter);
        ASSERT_EQ(viewer.result, S_OK);
        for (ULONG read = 0; viewer.result == S_OK;) // a client that ends at the first other result
        {
            char buffer[5000];
            viewer.result = viewer.stream->Read(buffer, sizeof buffer, &read);
            ASSERT_EQ(read > 0, SUCCEEDED(viewer.result));
        }
        EXPECT_LT(viewer.result, 0);
        EXPECT_EQ(viewer.Read(), "");
        EXPECT_LT(viewer.result, 0);

        creator->failsFrom = UINT64_MAX;
        ASSERT_EQ(viewer.session->SetCurrentPosition(0), S_OK);
        Scales::ExpectRest(viewer.Save(folder.Path("stream")), 0, name == Wmv ? 12 : 30, name == Wmv);
    }
}

TEST_F(Sessions, BadInputIsRefused)
{
    const auto song = client.Describe(Scales::MakeSong(folder, 2)), film = client.Describe(Scales::MakeFilm(folder, 1));
    std::wstring otherCase = KMT_PROFILENAME_LCAAC_REALTIME;
    otherCase[otherCase.find(L"47e0") + 2] = L'E';
    const std::pair<CComPtr<IKMRTTObjectInfo>, CComPtr<IKMTranscoderProfile>> cases[] = {
        {film, Scales::Profile(Mp3).p},
        {film, Scales::Profile(Wma).p},
        {song, Scales::Profile(Wmv).p},
        {song, Scales::Profile(otherCase.c_str()).p},
        {song, Scales::Profile(L"").p},
        {song, TypedProfiles::Create(KMT_PROFILETYPE_AUDIO_MP3)},
        {client.Describe(folder.Path("missing.flac")), Scales::Profile(Mp3).p},
    };
    for (int i = 0; const auto& [source, profile] : cases)
    {
        SCOPED_TRACE(i++);
        CComPtr<IKMTranscoderProfile> valid;
        CComPtr<IKMRTTTranscoderSessionStarterRealtime> starter;
        EXPECT_FALSE(client.Accepts(source, profile));
        EXPECT_EQ(client->CreateValidProfileFromProfile(source, profile, &valid), E_FAIL);
        EXPECT_EQ(client->CreateTranscoderSessionStarterRealtime(source, profile, &starter), E_FAIL);
    }

    Viewer late = client.Start(song, Scales::Profile(Mp3), 2001);
    EXPECT_EQ(late.result, E_FAIL);
    EXPECT_FALSE(late.stream || late.stats || late.session);
    EXPECT_EQ(late.starter->StartTranscoderRealtime(0, 1, &late.stream, nullptr, nullptr), E_POINTER);
    EXPECT_EQ(late.starter->StartTranscoderRealtime(0, 1, &late.stream, &late.stats, nullptr), S_OK);
    Scales::ExpectRest(late.Save(folder.Path("stream")), 0, 2, false);
    std::filesystem::remove(folder.Path("scale.flac"));
    EXPECT_LT(client.Start(late.starter).result, 0);
}

TEST_F(Sessions, TheEndOfTheProcessStopsThemAndItsJobs)
{
    const std::string song = Scales::MakeSong(folder, 20), film = Scales::MakeFilm(folder, 20);
    const auto endAtWork = [&] {
        Viewer unread = client.Start(film, AvcTs), read = client.Start(song, Mp3);
        std::thread([&] {
            while (!read.Read(1000).empty())
                ;
        }).detach();
        Conversions files, list(KMT_TRANSCODERID_LIST);
        EXPECT_EQ(files.Add(WideFromUtf8(film), KMT_PROFILETYPE_KAVODIGITAL_GENERIC, folder.WidePath("file.mp4"),
                            {{L"KMT.VideoProperty.Encoding", L"Encoding.Video.Hevc"}}),
                  S_OK);
        EXPECT_EQ(list.Add(WideFromUtf8(song), KMT_PROFILETYPE_AUDIO_APE, folder.WidePath("list.ape")), S_OK);
        files.Start();
        list.Start();
        files.WaitForProgress();
        std::thread([&] {
            while (SUCCEEDED(client.Start(song, Mp3).result)) // no new ones
                ;
        }).detach();
        std::thread([] { std::exit(EXIT_FAILURE); }).detach(); // with this thread
        ExitWith([&] {
            const bool isQuiet = ProcessState::Settled().threads <= 2;
            const bool isTidy = !std::filesystem::exists(folder.Path("file.mp4"));
            const bool isOver = files->StartTranscoder() == E_ABORT;
            return isQuiet && isTidy && isOver && !HasFailure() ? EXIT_SUCCESS : EXIT_FAILURE;
        });
    };
    EXPECT_EXIT(endAtWork(), testing::ExitedWithCode(EXIT_SUCCESS), "");
}

TEST_F(Sessions, AForkedProcessCanReleaseThemAndTheJobsOfItsParent)
{
    const std::string film = Scales::MakeFilm(folder, 20);
    Viewer viewer = client.Start(film, AvcTs);
    Conversions files;
    EXPECT_EQ(files.Add(WideFromUtf8(film), KMT_PROFILETYPE_KAVODIGITAL_GENERIC, folder.WidePath("file.mp4")), S_OK);
    files.Start();
    files.WaitForProgress();
    const auto releaseAll = [&] {
        alarm(60);
        viewer = {};
        files.transcoder = nullptr;
        _exit(EXIT_SUCCESS);
    };
    EXPECT_EXIT(releaseAll(), testing::ExitedWithCode(EXIT_SUCCESS), "");
    EXPECT_FALSE(viewer.Read().empty());
    EXPECT_GE(viewer.result, 0);
    EXPECT_EQ(files.Wait(), std::vector<std::string>{"Finished"});
}

TEST_F(Sessions, AClientCanEndTheProcessWhereItsSourceIsRead)
{
    const auto creator = Make<ClientSource>();
    creator->path = Scales::MakeSong(folder, 30);
    const auto endInSource = [&] {
        CComPtr<IKMRTTObjectInfo> source;
        EXPECT_EQ(client->CreateObjectInfo(nullptr, creator, nullptr, nullptr, 0, &source), S_OK);
        creator->onFailure = [] {
            const auto begin = std::chrono::steady_clock::now();
            ExitWith([begin] { return std::chrono::steady_clock::now() - begin < std::chrono::seconds(8) ? 0 : 1; });
        };
        Viewer viewer = client.Start(source, Scales::Profile(Mp3));
        creator->failsFrom = std::filesystem::file_size(creator->path) / 2;
        viewer.Read();
    };
    EXPECT_EXIT(endInSource(), testing::ExitedWithCode(EXIT_SUCCESS), "");
}
