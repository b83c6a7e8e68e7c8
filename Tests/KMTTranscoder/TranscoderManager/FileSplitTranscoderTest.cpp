/*
 * Runs the transcoder that cuts a film into numbered parts on clips generated with ffmpeg, and
 * reads the parts back from the target folder. The fixture makes the clips and sets the limit
 * through the same COM options a client would use. ReadPackets reduces a file to the times, key
 * flags and hashes of its packets, so a part can be matched with its source without decoding
 * either. The other tests deal with refused input, name collisions in the target folder and a
 * client callback that decides about them, cancels or pauses.
 */
#include "Support/TranscoderClient.h"

#include <sstream>

namespace
{
struct Packet
{
    double time = 0;
    bool isSync = false;
    std::string hash;
};

std::vector<Packet> ReadPackets(const std::string& path, const std::string& stream)
{
    std::istringstream lines(RunTool("ffprobe -v error -select_streams " + stream +
                                     " -show_data_hash md5 -show_entries packet=pts_time,flags,data_hash"
                                     " -of default=nw=1 '" +
                                     path + "'"));
    std::vector<Packet> packets;
    // The first getline stops at '=' and the second takes the rest of the line, so "flags=K__"
    // gives the key "flags" and the value "K__". A pts_time line opens a new packet and the other
    // two keys fill it through back(), so pts_time has to come first for each packet. A time that
    // is no number makes std::stod throw.
    for (std::string key, value; std::getline(lines, key, '=') && std::getline(lines, value);)
        if (key == "pts_time")
            packets.push_back({std::stod(value)});
        else if (key == "flags")
            packets.back().isSync = value.starts_with('K');
        else if (key == "data_hash")
            packets.back().hash = value;
    return packets;
}

class FileSplitTranscoder : public TranscoderClient
{
protected:
    FileSplitTranscoder() : TranscoderClient(KMT_TRANSCODERID_FILESPLIT) {}

    // Five pictures' groups, each too large to share a part with another.
    std::string MakeClip(const std::string& name)
    {
        std::filesystem::create_directories(std::filesystem::path(folder.Path(name)).parent_path());
        // With 25 pictures a second, -g 25 starts a group every second, which makes five groups in
        // five seconds. At 5 Mbit/s a group takes about 625'000 bytes, so two of them exceed a
        // limit of 2^20 = 1'048'576 bytes. The noise keeps the encoder from staying far below that
        // rate.
        return folder.Make(name, "-f lavfi -i testsrc2=s=160x120:r=25:d=5,noise=alls=100:allf=t"
                                 " -c:v libx264 -preset ultrafast -g 25 -b:v 5M");
    }
    // The mode decides the unit of the limit: bytes for 0, milliseconds for 1 and 2.
    void SetLimit(LONG mode, LONGLONG limit)
    {
        const auto option = Option<IKMTranscoderOptionSplitLimit>(0, KMT_OPTION_SPLITLIMIT);
        EXPECT_EQ(option->SetSplitMode(mode), S_OK);
        EXPECT_EQ(option->SetSplitLimit(limit), S_OK);
    }
    std::string ReadFile(const std::string& name) { return ReadBytes(folder.Path(name)); }
};

// "clip (0001).mp4" to the given number.
Names PartNames(int count, const std::string& title = "clip")
{
    Names names;
    // The fixed zeros fit one digit only, so count has to stay below 10.
    for (int i = 1; i <= count; ++i)
        names.push_back(title + " (000" + std::to_string(i) + ").mp4");
    return names;
}
} // namespace

// The folder goes after the file was added, so the error has to come out as the result of the job.
TEST_F(FileSplitTranscoder, NamesAMissingTargetFolder)
{
    ASSERT_EQ(Add(folder.Make("sound.m4a", "-f lavfi -i sine=d=1")), S_OK);
    std::filesystem::remove_all(folder.Path("out"));
    Run();
    EXPECT_EQ(JobResults(), Names{"Failed " + std::to_string(KMT_Error_NotValidTarget)});
}

// Every part plays in another player, and together they are the source.
TEST_F(FileSplitTranscoder, CutsBySizeAndByTime)
{
    // One picture a second with -g 20 allows a cut every 20 seconds, and -bf 2 makes the order of
    // decoding differ from that of showing. The low rates keep 40 minutes of film small.
    const std::string clip = folder.Make("clip.mp4", "-f lavfi -i testsrc2=s=32x32:r=1:d=2400"
                                                     " -f lavfi -i anoisesrc=r=8000:d=2400"
                                                     " -c:v libx264 -bf 2 -g 20 -c:a aac -b:a 12k");
    ASSERT_EQ(Add(clip), S_OK);
    const std::vector<Packet> pictures = ReadPackets(clip, "v"), sound = ReadPackets(clip, "a");
    // The expected starts follow from the key pictures. 600'000 ms is raised to 1'048'576 ms, and
    // the last key picture within 1048.576 s is at 1040; from there 2088.576 s is the bound, which
    // gives 2080. With 1'310'000 ms the cut falls at 1300, and the remaining 1100 s fit into one
    // part.
    struct Case
    {
        LONG mode;
        LONGLONG limit;
        std::vector<double> starts; // of the parts, in seconds; empty: as they come
    };
    // Neither bytes nor milliseconds go below 2^20.
    for (const Case& c : {Case{0, 0, {}}, Case{1, 600'000, {0, 1040, 2080}}, Case{2, 1'310'000, {0, 1300}}})
    {
        SCOPED_TRACE(std::to_string(c.mode) + " " + std::to_string(c.limit));
        // Parts left by the previous case would be counted with the new ones.
        std::filesystem::remove_all(folder.Path("out"));
        std::filesystem::create_directory(folder.Path("out"));
        SetLimit(c.mode, c.limit);
        Run();
        ASSERT_EQ(JobResults(), Names{"Finished"});

        const Names parts = Files();
        EXPECT_EQ(parts, PartNames(static_cast<int>(parts.size())));
        std::vector<double> starts;
        // Both counts run on from part to part, so a packet lost or doubled at a cut shows as a
        // wrong hash or a wrong total.
        size_t pictureCount = 0, soundCount = 0;
        for (const std::string& name : parts)
        {
            const std::string path = folder.Path("out/" + name);
            EXPECT_EQ(RunTool("ffmpeg -nostdin -v error -i '" + path + "' -f null -"), "");
            // Matches a part's packets with those of the source from index done on and moves done
            // behind them. The result is the part's start on the source's clock: a first packet at
            // 0 that was at 1040 in the source gives 1040, and the packets after it must be
            // shifted by the same amount.
            const auto compare = [&](const std::vector<Packet>& source, const char* stream, size_t& done) {
                const std::vector<Packet> packets = ReadPackets(path, stream);
                EXPECT_LE(done + packets.size(), source.size());
                // A part that began between key pictures could not be decoded from its start. at()
                // throws if the part has no packets of this stream.
                EXPECT_TRUE(packets.at(0).isSync);
                const double start = source.at(done).time - packets[0].time;
                for (const Packet& packet : packets)
                {
                    const Packet& original = source.at(done++);
                    EXPECT_EQ(packet.hash, original.hash);
                    EXPECT_NEAR(original.time - packet.time, start, 0.00001);
                }
                return start;
            };
            starts.push_back(compare(pictures, "v", pictureCount));
            EXPECT_NEAR(compare(sound, "a", soundCount), starts.back(), 0.0006); // the movie's clock has milliseconds
            if (!c.mode)
            {
                const auto size = static_cast<LONGLONG>(std::filesystem::file_size(path));
                EXPECT_LE(size, std::max<LONGLONG>(c.limit, 1 << 20));
                // The lower bound proves that a part is filled up before the next one begins. The
                // last part takes what is left and may be smaller.
                EXPECT_TRUE(size > 900'000 || name == parts.back()) << size;
            }
        }
        EXPECT_EQ(pictureCount, pictures.size());
        EXPECT_EQ(soundCount, sound.size());
        // Where cuts by size fall depends on how well the clip was compressed, so just the cuts by
        // time have fixed starts.
        if (c.mode)
        {
            EXPECT_EQ(starts, c.starts);
        }
    }
}

TEST_F(FileSplitTranscoder, RefusesWhatItCannotSplit)
{
    std::ofstream(folder.Path("text.mp4")) << "no film";
    EXPECT_TRUE(FAILED(Add(folder.Path("text.mp4"))));
    EXPECT_EQ(files->AddFile(-1, nullptr), E_POINTER);
    // The refused files must not have entered the list, which leaves nothing to start with.
    EXPECT_EQ(transcoder->StartTranscoder(), E_FAIL);

    ASSERT_EQ(Add(folder.Make("a.avi", "-f lavfi -i sine=d=1")), S_OK);
    Run();
    EXPECT_EQ(JobResults(), Names{"Failed 2"});
    ASSERT_EQ(Add(folder.Make("sound.m4a", "-f lavfi -i sine=d=1")), S_OK);
    // Takes out the AVI file, so that the sound is the only item of the next run.
    ASSERT_EQ(files->RemoveFile(0), S_OK);
    Run();
    EXPECT_EQ(JobResults(), Names{"Finished"});
    EXPECT_EQ(Files(), PartNames(1, "sound"));

    // A stream can't take several parts.
    CComPtr<IStream> stream;
    ASSERT_EQ(SHCreateStreamOnFileW(folder.WidePath("stream").c_str(), STGM_CREATE | STGM_READWRITE, &stream), S_OK);
    Option<IKMTranscoderOptionSetOutputStream>(0, KMT_OPTION_SETOUTPUTSTREAM)->SetOutputStream(stream);
    // The refusal comes from the start itself and not as the result of a job.
    EXPECT_EQ(transcoder->StartTranscoder(), E_FAIL);
}

TEST_F(FileSplitTranscoder, NeverLosesAFile)
{
    // The source lies in the target folder under the name that the second part would get.
    const std::string source = MakeClip("out/clip (0002).mp4"), before = ReadFile("out/clip (0002).mp4");
    ASSERT_EQ(Add(source), S_OK);
    ASSERT_EQ(Add(MakeClip("more/clip.mp4")), S_OK);
    Option<IKMTranscoderOptionSetOutputFileName>(0, KMT_OPTION_SETOUTPUTFILENAME)
        ->SetOutputFileName(CComBSTR(L"clip"), VARIANT_TRUE);
    std::ofstream(folder.Path("out/clip (0001).mp4")) << "earlier";
    Run();
    EXPECT_EQ(JobResults(), (Names{"Finished", "Finished"}));
    EXPECT_TRUE(ReadFile("out/clip (0002).mp4") == before);
    EXPECT_GT(std::filesystem::file_size(folder.Path("out/clip (0001).mp4")), 500'000);
    // Five parts of each clip and the source make 11. The earlier "clip (0001).mp4" adds none,
    // since a part has replaced it.
    EXPECT_EQ(Files().size(), 11);

    // Item 0 is no longer converted, but its file still has a name that the parts of the other
    // clip would take.
    Option<IKMTranscoderOptionUseItem>(0, KMT_OPTION_USEITEM)->SetUseItem(0);
    Run();
    EXPECT_EQ(JobResults(), Names{"Finished"});
    EXPECT_TRUE(ReadFile("out/clip (0002).mp4") == before);
}

// Sound alone can be split, so this makes sure that a film isn't delivered without its pictures.
TEST_F(FileSplitTranscoder, RefusesAFilmWhosePicturesItCannotCopy)
{
    ASSERT_EQ(Add(folder.Make("hevc.mp4", "-f lavfi -i testsrc2=s=64x64:d=0.2 -f lavfi -i sine=d=0.2 -c:v libx265"
                                          " -x265-params log-level=none")),
              S_OK);
    Run();
    EXPECT_EQ(JobResults(), Names{"Failed 2"});
    EXPECT_EQ(Files(), Names{});
}

TEST_F(FileSplitTranscoder, AsksAboutPartsThatExist)
{
    ASSERT_EQ(Add(MakeClip("clip.mp4")), S_OK);
    const auto callback = Make<TargetCallback>();
    Register(callback->GetUnknown());
    callback->newPath = folder.WidePath("out/new.mp4").c_str();
    // Runs with an older third part in place, answers the question with the given action and
    // returns whether the older file is still intact. The client must be asked once, about that
    // part alone.
    const auto run = [&](LONG action, const char* result, const Names& left) {
        std::filesystem::remove_all(folder.Path("out"));
        std::filesystem::create_directory(folder.Path("out"));
        std::ofstream(folder.Path("out/clip (0003).mp4")) << "earlier";
        callback->action = action;
        callback->asked.clear();
        Run();
        EXPECT_EQ(JobResults(), Names{result});
        EXPECT_EQ(Files(), left);
        EXPECT_EQ(callback->asked, std::vector{folder.WidePath("out/clip (0003).mp4")});
        return ReadFile("out/clip (0003).mp4") == "earlier";
    };
    Names withNew = PartNames(5);
    withNew.push_back("new.mp4");
    // Action 0 replaces the older file and 5 sends the third part to newPath. After 1 and 2 the
    // job fails, and the two parts already made must be gone again.
    EXPECT_FALSE(run(0, "Finished", PartNames(5)));
    EXPECT_TRUE(run(1, "Failed 2", {"clip (0003).mp4"}));
    EXPECT_TRUE(run(2, "Failed 10", {"clip (0003).mp4"}));
    EXPECT_TRUE(run(5, "Finished", withNew));

    // A cancel during the question outweighs the answer to overwrite.
    callback->then = [&] { transcoder->CancelTranscoder(); };
    EXPECT_TRUE(run(0, "Aborted", {"clip (0003).mp4"}));

    callback->then = [&] { transcoder->Pause(); };
    // Run() doesn't return while the job is paused, so another thread has to resume it.
    std::thread client([&] {
        VARIANT_BOOL isPaused = VARIANT_FALSE;
        EXPECT_TRUE(Eventually([&] { return transcoder->IsPaused(&isPaused) == S_OK && isPaused; }));
        // Two parts, the earlier file and what is to take its place.
        EXPECT_TRUE(Eventually([&] { return Files().size() >= 4; }));
        // Long enough for a job that ignored the pause to go on with further parts.
        Sleep(200);
        EXPECT_EQ(Files().size(), 4);
        transcoder->Resume();
    });
    EXPECT_FALSE(run(0, "Finished", PartNames(5)));
    client.join();
}
