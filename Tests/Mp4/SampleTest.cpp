/*
 * Checks the sample tables of a track, the writing and reading of samples, and the taking in of
 * fragments. The table tests fill the tables by hand through Tables and call the lookup functions
 * directly. The sample tests go the whole way: write into MemoryFiles, close, open the same name
 * again and compare. The fragment tests join boxes as strings behind the result of
 * FragmentedHeader. A new movie has to be closed before its bytes are searched or opened again.
 */
#include "Mp4/MovieTools.h"

#include <gtest/gtest.h>

#include <numeric>

namespace
{

// A track that only has tables.
struct Tables
{
    // Declared before the movie, which works on it: members are destroyed in reverse order, so the
    // movie closes while its files still exist.
    MemoryFiles files;
    MoviePtr movie = CreateMovie(NewMovieParams(files, "movie"));
    KM4FTrack* track = nullptr;
    KM4FSampleTable* table = nullptr;

    explicit Tables(uint32_t kind = KM4FHandlerVideo)
    {
        track = KM4F_CreateTrack(movie.get(), movie->root.get(), kind, nullptr, 1000, nullptr, nullptr, 0);
        table = SampleTable(track);
    }
};

TEST(Mp4SampleTables, SizesStayOneNumberWhileTheyAreAlike)
{
    Tables t;
    // One number serves 999 samples of 100 bytes. The one of 7 bytes ends that: the common size
    // becomes 0, and the list has to be filled in for the 999 earlier samples too.
    AppendSampleSize(t.track, 100, 999);
    EXPECT_TRUE(t.table->stsz->entries.empty());
    EXPECT_EQ(t.table->stsz->sampleSize, 100u);
    AppendSampleSize(t.track, 7, 1);
    EXPECT_EQ(t.table->stsz->entries.size(), 1000u);
    EXPECT_EQ(t.table->stsz->sampleSize, 0u);
    EXPECT_EQ(SampleSize(t.table->stsz.get(), 998), 100u);
    EXPECT_EQ(SampleSize(t.table->stsz.get(), 999), 7u);
    EXPECT_EQ(SampleSize(t.table->stsz.get(), 1000), 0u);
}

TEST(Mp4SampleTables, SyncSamplesAround)
{
    struct Case
    {
        std::vector<uint32_t> sync;
        uint32_t from;
        uint32_t forward;
        uint32_t backward;
    };
    // Samples count from 1. With an empty list each sample is a sync sample, so 5 stays 5. Past
    // the last entry, from 45, the forward search falls back to 40. Backward from 5 gives 10 if
    // the list begins with 10, but sample 1 if it begins with 20.
    for (const Case& c :
         {Case{{20, 40}, 1, 1, 1}, Case{{10, 40}, 1, 10, 10}, Case{{20, 40}, 5, 20, 1}, Case{{10, 40}, 5, 10, 10},
          Case{{20, 40}, 45, 40, 40}, Case{{20, 40}, 40, 40, 40}, Case{{}, 5, 5, 5}})
    {
        Tables t;
        t.table->stss->entries = c.sync;
        EXPECT_EQ(FindSyncForward(t.track, c.from), c.forward) << c.from;
        EXPECT_EQ(FindSyncBackward(t.track, c.from), c.backward) << c.from;
    }
}

// The runs are walked in large steps; here every sample is counted one by one.
TEST(Mp4SampleTables, ChunksAreFoundAsByCounting)
{
    Tables t;
    // First chunk, samples per chunk, description. Two entries claim chunk 4; by the count below
    // the first of them still gets one chunk, samples 8 to 12, and the chunks of 2 begin after it.
    t.table->stsc->entries = {{1, 3, 1}, {3, 1, 1}, {4, 5, 1}, {4, 2, 1}};
    uint32_t sample = 1;
    uint32_t entry = 0;
    for (uint32_t chunk = 0; chunk < 12; ++chunk)
    {
        const auto& runs = t.table->stsc->entries;
        const uint32_t first = sample;
        for (uint32_t i = 0; i < runs[entry].samplesPerChunk; ++i, ++sample)
        {
            // In order: index of the entry, chunk from 0, place within the chunk from 0, number of
            // the chunk's first sample. Sample 5 gives 0, 1, 1, 4.
            uint32_t found[4] = {};
            ASSERT_EQ(LocateSampleInChunks(t.track, sample, &found[0], &found[1], &found[2], &found[3]), KM4F_Ok);
            EXPECT_EQ(std::vector<uint32_t>(found, found + 4), (std::vector<uint32_t>{entry, chunk, i, first}))
                << sample;
        }
        // chunk counts from 0 and firstChunk from 1, so the next chunk has the number chunk + 2.
        // It takes <= because of the doubled entry: after chunk index 3 the next number is 5, and
        // the second entry for 4 is still due.
        if (entry + 1 < runs.size() && runs[entry + 1].firstChunk <= chunk + 2)
            ++entry;
    }
    // Chunks without samples never add up to sample 2, so the lookup has to end with an error.
    t.table->stsc->entries = {{1, 0, 1}};
    uint32_t unused = 0;
    EXPECT_EQ(LocateSampleInChunks(t.track, 2, &unused, &unused, &unused, &unused), KM4F_Malformed);
}

TEST(Mp4SampleTables, TimesOfReorderedPictures)
{
    Tables t;
    t.table->ctts = std::make_unique<KM4FCompositionOffsetTable>();
    // The samples are decoded at 0, 1000 and 2000; the offsets below present them at 0, 1000 and
    // 2100.
    AppendTimeToSample(t.table->stts.get(), 3, 1000);
    t.table->ctts->entries = {{2, 0}, {1, 100}};
    AppendSampleSize(t.track, 1, 3);
    ComputeDurations(*t.movie, *t.movie->root);
    EXPECT_EQ(MediaHeader(t.track)->duration, 3000u); // 2100 between first and last, rounded to whole pictures
    // A sample number past the end gives the end of the track, 3000, whereas a time past the end
    // finds no sample and gives 0.
    EXPECT_EQ(SampleDecodeTime(t.track, 3), 2000u);
    EXPECT_EQ(SampleDecodeTime(t.track, 9), 3000u);
    EXPECT_EQ(SampleAtTime(t.track, 1999), 2u);
    EXPECT_EQ(SampleAtTime(t.track, 3000), 0u);
    // The first that is presented at or after the time.
    EXPECT_EQ(SampleAtCompositionTime(t.track, 500), 2u);
    EXPECT_EQ(SampleAtCompositionTime(t.track, 1001), 3u);
    EXPECT_EQ(SampleAtCompositionTime(t.track, 2101), 0u);

    // Offsets are stored unsigned, so -2 goes in as its two's complement. Normalizing raises them
    // by 2 so that the lowest is 0: -2, 0, 3 become 0, 2, 5. The shift is kept beside the table.
    t.table->ctts->entries = {{1, static_cast<uint32_t>(-2)}, {1, 0}, {1, 3}};
    NormalizeCompositionOffsets(t.track);
    EXPECT_EQ(t.table->ctts->entries[0].value, 0u);
    EXPECT_EQ(t.table->ctts->entries[2].value, 5u);
    EXPECT_EQ(t.table->compositionShift, -2);
}

TEST(Mp4SampleTables, QuickTimeSoundBecomesASampleAChunk)
{
    Tables t(KM4FHandlerSound);
    AudioEntry(t.track)->fourcc = FourCC("twos");
    // 244 chunks of 4096 frames make up the 999424. Each chunk becomes one sample that lasts 4096
    // and has 16384 bytes, 4 for a frame.
    t.table->stts->entries = {{999424, 1}};
    t.table->stsc->entries = {{1, 4096, 1}};
    t.table->stco->entries.resize(244);
    ASSERT_EQ(ExpandPcmSampleTables(*t.movie, t.track), KM4F_Ok);
    EXPECT_EQ(SampleCount(t.track), 244u);
    EXPECT_EQ(t.table->stsz->sampleSize, 16384u);
    EXPECT_EQ(t.table->stts->entries.at(0).value, 4096u);

    t.table->stts->entries = {{999424, 1}};
    t.table->stsc->entries = {{1, 4096, 1}, {0xFFFFFFF0, 1, 1}}; // more chunks than there are
    EXPECT_EQ(ExpandPcmSampleTables(*t.movie, t.track), KM4F_Malformed);
}

TEST(Mp4SampleTables, OffsetsGrowWithTheFile)
{
    MemoryFiles files;
    MoviePtr movie = CreateMovie(NewMovieParams(files, "movie"));
    const KM4FTrackParams audio = AacParams();
    const uint32_t id = KM4F_AddTrack(movie.get(), &audio);
    Write(movie, id, "sample", 0, 1024);
    // Added by hand, so that 32 bits are too few without 4 GiB of data. One such offset moves the
    // whole table to co64, and the small offset of the real sample has to survive this.
    AppendChunkOffset(KM4F_FindTrack(movie->root.get(), id), uint64_t{1} << 32);
    movie.reset();
    EXPECT_NE(files["movie"].find("co64"), std::string::npos);
    EXPECT_EQ(files["movie"].find("stco"), std::string::npos);
    EXPECT_EQ(ReadAll(OpenMovie(files, "movie").get(), id).at(0).data, "sample");
}

// ---- reading and writing

TEST(Mp4Samples, ComeBackAsTheyWereWritten)
{
    MemoryFiles files;
    WriteClip(files, "movie", 3);
    MoviePtr movie = OpenMovie(files, "movie");
    const auto pictures = ReadAll(movie.get(), 1);
    const auto sound = ReadAll(movie.get(), 2);
    ASSERT_EQ(pictures.size(), 75u);
    EXPECT_EQ(sound.size(), 141u);
    for (uint32_t i = 0; i < pictures.size(); ++i)
    {
        const KM4FReadSample& sample = pictures[i].sample;
        // The text before the colon names the sample. The length varies with i % 7, so that a size
        // taken from a neighbour would show.
        EXPECT_EQ(pictures[i].data.substr(0, pictures[i].data.find(':')), "v" + std::to_string(i));
        EXPECT_EQ(pictures[i].data.size(), 200 + i % 7);
        EXPECT_EQ(sample.time - pictures[0].sample.time, i * 512);
        EXPECT_EQ(sample.duration, 512u);
        EXPECT_EQ(sample.isSync, i % 25 == 0);
        // Picture 0 is shown at 512. Picture 1 is decoded at 512 but shown at 2048, after picture
        // 2 at 1024 and picture 3 at 1536; this repeats every three pictures within a group of 25.
        EXPECT_EQ(sample.compositionOffset, i % 25 == 0 ? 512 : i % 25 % 3 == 1 ? 1536 : 0);
    }
    const KM4FTrack* track = KM4F_FindTrack(movie->root.get(), 1);
    EXPECT_EQ(FirstMediaTime(track), 512u); // the first picture is seen at once
    // The track header counts in units of the movie, the samples in units of the track: 75 * 512 =
    // 38400 there are 3000 here.
    EXPECT_EQ(track->tkhd->duration, 3000u);
}

TEST(Mp4Samples, ChunksHoldUpToSixteenOfOneTrack)
{
    MemoryFiles files;
    MoviePtr movie = CreateMovie(NewMovieParams(files, "movie"));
    const KM4FTrackParams audio = AacParams();
    const uint32_t id = KM4F_AddTrack(movie.get(), &audio);
    // This makes chunks of 16, 16 and 8. An entry is needed only where the count changes, so the
    // second chunk has none and the next entry starts with chunk 3.
    for (unsigned i = 0; i < 40; ++i)
        Write(movie, id, "abc", i * 1024, 1024);
    KM4F_Finalize(movie.get());
    const KM4FSampleTable& table = *SampleTable(KM4F_FindTrack(movie->root.get(), id));
    ASSERT_EQ(table.stsc->entries.size(), 2u);
    EXPECT_EQ(table.stsc->entries[0].samplesPerChunk, 16u);
    EXPECT_EQ(table.stsc->entries[1].firstChunk, 3u);
    EXPECT_EQ(table.stsc->entries[1].samplesPerChunk, 8u);
}

TEST(Mp4Samples, WritingRefusesWhatWouldBreakTheTables)
{
    MemoryFiles files;
    MoviePtr movie = CreateMovie(NewMovieParams(files, "movie"));
    const KM4FTrackParams audio = AacParams(1000);
    const uint32_t id = KM4F_AddTrack(movie.get(), &audio);
    EXPECT_EQ(Write(movie, id + 1, "x", 0, 1), KM4F_Missing);
    // Times may stand still but not go back: after 3000, 2999 is refused and leaves no trace,
    // while a second 3000 is taken. Hence two samples at the end, and a delay of 3000 from the
    // first.
    EXPECT_EQ(Write(movie, id, "first", 3000, 10), KM4F_Ok);
    EXPECT_EQ(Write(movie, id, "earlier", 2999, 10), KM4F_WrongState);
    EXPECT_EQ(Write(movie, id, "same", 3000, 10), KM4F_Ok);
    const KM4FTrack* track = KM4F_FindTrack(movie->root.get(), id);
    EXPECT_EQ(InitialDelay(track), 3000u);
    KM4F_Finalize(movie.get());
    EXPECT_EQ(Write(movie, id, "late", 4000, 10), KM4F_WrongState);
    EXPECT_EQ(KM4F_Close(movie.release()), KM4F_Ok);
    movie = OpenMovie(files, "movie");
    EXPECT_EQ(ReadAll(movie.get(), id).size(), 2u);
    EXPECT_EQ(Write(movie, id, "x", 9000, 1), KM4F_WrongState);
}

// Reordering that starts after the first picture still counts for all of them.
TEST(Mp4Samples, LateCompositionOffsets)
{
    MemoryFiles files;
    MoviePtr movie = CreateMovie(NewMovieParams(files, "movie"));
    const KM4FTrackParams video = AvcParams();
    const uint32_t id = KM4F_AddTrack(movie.get(), &video);
    const uint32_t offsets[] = {0, 0, 1024, 0};
    // No offset is needed until picture 2. When its 1024 arrives, the two before it have to count
    // as 0, or the 1024 would be read back for picture 0.
    for (uint32_t i = 0; i < 4; ++i)
        Write(movie, id, "picture", i * 512, 512, offsets[i], !i);
    movie.reset();
    const auto pictures = ReadAll(OpenMovie(files, "movie").get(), id);
    ASSERT_EQ(pictures.size(), 4u);
    for (uint32_t i = 0; i < 4; ++i)
        EXPECT_EQ(pictures[i].sample.compositionOffset, offsets[i]) << i;
}

TEST(Mp4Samples, ASmallBufferLosesNothing)
{
    MemoryFiles files;
    WriteClip(files, "movie", 1);
    MoviePtr movie = OpenMovie(files, "movie");
    std::string buffer(300, '\0');
    KM4FReadSample sample;
    sample.buffer = buffer.data();
    // The first picture has 200 bytes. A read that fails for lack of room doesn't move on, so the
    // next call delivers the same picture.
    sample.capacity = 199;
    EXPECT_EQ(KM4F_ReadSample(movie.get(), 1, &sample), KM4F_OutOfMemory);
    sample.capacity = 200;
    EXPECT_EQ(KM4F_ReadSample(movie.get(), 1, &sample), KM4F_Ok);
    EXPECT_EQ(buffer.substr(0, 3), "v0:");
}

TEST(Mp4Samples, Seeking)
{
    MemoryFiles files;
    WriteClip(files, "movie", 3);
    MoviePtr movie = OpenMovie(files, "movie");
    struct Case
    {
        uint32_t track;
        uint64_t time;
        uint32_t sync;
        uint32_t forward;
        KM4FError result;
        uint32_t index;
    };
    // Picture 10 is decoded at 10 * 512 and held back by 3 * 512. Less the one step by which the
    // first picture is late, it is seen at 12 * 512. From there the sync sample before is 0 and
    // the one after is 25.
    for (const Case& c : {Case{2, 0, 0, 0, KM4F_Ok, 0}, Case{2, 1500, 0, 0, KM4F_Ok, 1},
                          Case{2, 150000, 0, 0, KM4F_End, 0}, Case{2, 150000, 1, 1, KM4F_End, 0},
                          // Of the pictures, the twelfth to be seen is the tenth in the file.
                          Case{1, 12 * 512, 0, 0, KM4F_Ok, 10}, Case{1, 12 * 512, 1, 0, KM4F_Ok, 0},
                          Case{1, 12 * 512, 1, 1, KM4F_Ok, 25}})
    {
        uint32_t index = 0;
        uint64_t time = c.time;
        ASSERT_EQ(KM4F_SeekSample(movie.get(), c.track, KM4FSeekByTime, &index, &time, c.sync, c.forward, nullptr),
                  c.result)
            << c.time;
        if (c.result)
            continue;
        EXPECT_EQ(index, c.index) << c.time;
        // A seek also sets where reading goes on. The colon closes short numbers: index 1 has to
        // read "1:", so sample 10 wouldn't pass for it.
        EXPECT_EQ(ReadAll(movie.get(), c.track).at(0).data.substr(1, 2), (std::to_string(c.index) + ":").substr(0, 2));
    }
}

// Sizes for five samples, chunks for two.
TEST(Mp4Samples, TablesThatDisagreeEndWithAnError)
{
    MemoryFiles files;
    WriteClip(files, "movie", 1);
    MoviePtr movie = OpenMovie(files, "movie");
    KM4FTrack* track = KM4F_FindTrack(movie->root.get(), 2);
    SampleTable(track)->stco->entries.resize(1);
    std::string buffer(300, '\0');
    KM4FReadSample sample;
    sample.buffer = buffer.data();
    sample.capacity = 300;
    KM4FError result = KM4F_Ok;
    // KM4F_End would stop the loop as well but fail the check: lost chunks must not pass for the
    // end of the track. The limit of 100 guards against reads that go on succeeding, and the last
    // call checks that the error stays.
    for (unsigned i = 0; i < 100 && !result; ++i)
        result = KM4F_ReadSample(movie.get(), 2, &sample);
    EXPECT_EQ(result, KM4F_Malformed);
    EXPECT_EQ(KM4F_ReadSample(movie.get(), 2, &sample), KM4F_Malformed);
}

// ---- fragments

// A track without samples, to be filled by fragments.
std::string FragmentedHeader(bool hasSync)
{
    MemoryFiles files;
    MoviePtr movie = CreateMovie(NewMovieParams(files, "movie"));
    const KM4FTrackParams video = AvcParams(1000);
    KM4F_AddTrack(movie.get(), &video);
    KM4F_AddTrack(movie.get(), &video);
    if (!hasSync)
        for (uint32_t id : {1, 2})
            SampleTable(KM4F_FindTrack(movie->root.get(), id))->stss.reset();
    movie.reset();
    const std::string& file = files["movie"];
    // A box is 4 bytes of size, 4 of name, then its content, so it starts 4 before the name. The
    // content is taken up to the end of the file, which needs moov to be the last box; Box() then
    // works out the larger size.
    const size_t moov = file.find("moov") - 4;
    std::string extends;
    // Defaults for the samples of each track: description 1, duration 40, size 3 and flags
    // 0x10000, no sync sample. The fragments below state only what differs.
    for (const uint32_t id : {1, 2})
        extends += Box("trex", Big(0, 4) + Big(id, 4) + Big(1, 4) + Big(40, 4) + Big(3, 4) + Big(0x10000, 4));
    return file.substr(0, moov) + Box("moov", file.substr(moov + 8) + Box("mvex", extends));
}

std::string Track(uint32_t id, uint32_t flags, const std::string& fields, const std::string& runs)
{
    return Box("traf", Box("tfhd", Big(flags, 4) + Big(id, 4) + fields) + runs);
}

std::string SampleRun(uint32_t flags, uint32_t count, const std::string& fields)
{
    // The count is written as given, whatever the fields hold, which lets ErrorsAreReported
    // promise more than there is.
    return Box("trun", Big(flags, 4) + Big(count, 4) + fields);
}

// Reading begins at the first sync sample.
TEST(Mp4Fragments, MayBeginInsideAGroup)
{
    for (const auto& [first, expected] : {std::pair{0u, "S--S--"}, {0x10000u, "S--"}})
    {
        MemoryFiles files;
        files["movie"] = FragmentedHeader(false);
        // Flag 0x4 gives the first sample of a run its own flags; the other two keep the default,
        // no sync sample. With 0x10000 the first fragment has no sync sample at all, and its three
        // samples are skipped.
        for (const uint32_t flags : {first, 0u})
            files["movie"] +=
                Box("moof", Track(1, 0x20000, "", SampleRun(0x4, 3, Big(flags, 4)))) + Box("mdat", "AAABBBCCC");
        std::string sync;
        for (const ReadBack& sample : ReadAll(OpenMovie(files, "movie").get(), 1))
            sync += sample.sample.isSync ? 'S' : '-';
        EXPECT_EQ(sync, expected);
    }
}

TEST(Mp4Fragments, BecomePartOfTheTables)
{
    const std::string header = FragmentedHeader(false);
    // Two tracks that follow each other in the data, offsets counted from the start of the fragment.
    const auto fragment = [](uint32_t first, uint32_t second) {
        // 0x805 announces a data offset, flags for the first sample and a composition offset for
        // each. Track 2 replaces the default size of 3 by 5, which flag 0x10 announces.
        return Box("moof",
                   Box("mfhd", Big(0, 8)) +
                       Track(1, 0x20000, "",
                             SampleRun(0x805, 3, Big(first, 4) + Big(0, 4) + Big(40, 4) + Big(80, 4) + Big(0, 4))) +
                       Track(2, 0x20000 | 0x10, Big(5, 4), SampleRun(0x1, 2, Big(second, 4))));
    };
    // The offsets have a fixed width, so a trial with zeros already has the final size. The data
    // starts 8 bytes behind the moof, after the header of mdat, and track 2 another 9 later, after
    // three samples of 3 bytes.
    const auto size = static_cast<uint32_t>(fragment(0, 0).size());
    MemoryFiles files;
    files["movie"] = header;
    for (const char* data : {"AAABBBCCC1111122222", "DDDEEEFFF3333344444"})
        files["movie"] += fragment(size + 8, size + 8 + 9) + Box("mdat", data);
    MoviePtr movie = OpenMovie(files, "movie");
    ASSERT_TRUE(movie);
    std::string first;
    std::string second;
    std::string sync;
    for (const ReadBack& sample : ReadAll(movie.get(), 1))
    {
        first += sample.data;
        sync += sample.sample.isSync ? 'S' : '-';
    }
    for (const ReadBack& sample : ReadAll(movie.get(), 2))
        second += sample.data;
    EXPECT_EQ(first, "AAABBBCCCDDDEEEFFF");
    EXPECT_EQ(sync, "S--S--");
    EXPECT_EQ(second, "11111222223333344444");
    // Six samples of 40. The composition offsets change their order but don't lengthen the track.
    EXPECT_EQ(MediaHeader(KM4F_FindTrack(movie->root.get(), 1))->duration, 240u);
    // A scan sees the header only.
    EXPECT_EQ(SampleCount(KM4F_FindTrack(OpenMovie(files, "movie", KM4FOpenScan)->root.get(), 1)), 0u);
}

// A bit of the name or size of any box: the file isn't opened, the movie says so, or all samples are there.
TEST(Mp4Fragments, DamageIsNoticed)
{
    std::string film = FragmentedHeader(false);
    const size_t start = film.size();
    // Each fragment has two samples for track 1 and one for track 2, 3 bytes each, which fills the
    // 9 bytes of data. Three fragments give the 6 and 3 expected below.
    for (const char* data : {"AAABBBCCC", "DDDEEEFFF", "GGGHHHIII"})
        film += Box("moof", Box("mfhd", Big(0, 8)) + Track(1, 0x20000, "", SampleRun(0x200, 2, Big(3, 4) + Big(3, 4))) +
                                Track(2, 0x20000, "", SampleRun(0, 1, ""))) +
                Box("mdat", data);
    for (const char* name : {"moof", "mfhd", "traf", "tfhd", "trun", "mdat"})
        for (size_t at = start; (at = film.find(name, at)) != std::string::npos; ++at)
            for (size_t byte = at - 4; byte < at + 4; ++byte)
                for (const int bit : {1, 4, 32, 128}) // 16 makes a moof a moov, which live streams repeat
                {
                    MemoryFiles files;
                    files["movie"] = film;
                    files["movie"][byte] = static_cast<char>(film[byte] ^ bit);
                    const MoviePtr movie = OpenMovie(files, "movie");
                    // Reads when called, not here; the order of the || below keeps it from running
                    // on a null movie.
                    const auto count = [&](uint32_t id) { return ReadAll(movie.get(), id).size(); };
                    EXPECT_TRUE(!movie || movie->isDamaged || (count(1) == 6 && count(2) == 3))
                        << name << " " << byte << " " << bit;
                }
}

TEST(Mp4Fragments, ErrorsAreReported)
{
    const std::string header = FragmentedHeader(true);
    struct Case
    {
        const char* name;
        std::string track;
        KM4FError result;
    };
    // Only tracks 1 and 2 have defaults, so 9 is missing. The second run needs no bytes of its own
    // for its samples, so its count has to be held against something else than its fields. The
    // third promises 100 sizes and brings one.
    for (const Case& c :
         {Case{"track without defaults", Track(9, 0, "", ""), KM4F_Missing},
          Case{"more samples than bytes", Track(1, 0, "", SampleRun(0, 0xFFFFFFFF, "")), KM4F_Malformed},
          Case{"more fields than bytes", Track(1, 0, "", SampleRun(0x200, 100, Big(1, 4))), KM4F_Malformed}})
    {
        MemoryFiles files;
        files["movie"] = header + Box("moof", c.track);
        KM4FError result = KM4F_Ok;
        EXPECT_FALSE(OpenMovie(files, "movie", KM4FOpenRead, &result)) << c.name;
        EXPECT_EQ(result, c.result) << c.name;
    }
}

} // namespace
