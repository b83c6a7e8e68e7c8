/*
 * Checks KM4F_Remux by splitting movies and reading the parts back. Most tests write a source into
 * the storage of a Split, which also holds the arguments and callbacks of the call, alter it with
 * ChangeEdits or by patching its bytes, call Run and then open the parts by the names that Run
 * recorded. Presentation turns the samples of a track into times and Seen into the numbers that
 * its edit list shows, so that the parts can be compared with the source. The source has to be
 * closed before Run, which opens it again by name. The last test brings its own sparse storage,
 * because its movie is larger than 4 GB.
 */
#include "Mp4/KM4FMetadata.h"
#include "Mp4/MovieTools.h"

#include <gtest/gtest.h>

#include <climits>
#include <functional>

namespace
{

// One split with everything that its callbacks saw.
struct Split : MemoryFiles
{
    // The fields down to stopAfter are set by a test before Run; parts and progress are filled
    // during it. Run doesn't clear them, so a second Run on the same object would go on counting
    // from the parts of the first.
    uint32_t mode = KM4FSplitByTime;
    std::vector<uint64_t> limits;
    bool perPart = false;
    bool reserve = true;
    // Counted from zero: 1 lets part0 through and refuses part1.
    unsigned refuseName = UINT_MAX; // the part whose name is refused
    // So many calls are answered with "go on". With 0 the first call already stops the split, with
    // 2 the third.
    unsigned stopAfter = UINT_MAX;  // calls of the progress callback
    // A name gets in here when it is handed out, before the part is written, so a part that fails
    // halfway is counted too.
    std::vector<std::string> parts;
    std::vector<uint32_t> progress;

    // The storage callbacks in io and the two callbacks given here share one user pointer. It is
    // passed as MemoryFiles*, and whoever reads it has to cast the void pointer back to just that
    // type before going on to Split.
    KM4FError Run(const char* source)
    {
        // A lambda becomes a plain function pointer only if it captures nothing. The callbacks
        // below can still use this helper because its copy is static, and a static needs no
        // capture.
        const auto self = [](void* user) -> Split& { return static_cast<Split&>(*static_cast<MemoryFiles*>(user)); };
        static const auto of = self;
        return KM4F_Remux(
            source,
            [](void* buffer, uint32_t* size, void* user) {
                Split& split = of(user);
                // The name depends on the number of parts handed out so far, so asking for the
                // size and then for the text gives the same name.
                const std::string name = "part" + std::to_string(split.parts.size());
                // A refusal comes at the first question for this part, even if that asks for
                // nothing but the size. Nothing is recorded then.
                if (split.parts.size() == split.refuseName)
                    return 0;
                // The size counts the terminating zero: "part0" needs 6 bytes.
                if (size)
                    *size = static_cast<uint32_t>(name.size() + 1);
                // Without a buffer this is a question for the size. Returning before the push_back
                // keeps a part from being counted twice.
                if (!buffer)
                    return 1;
                std::memcpy(buffer, name.c_str(), name.size() + 1);
                split.parts.push_back(name);
                return 1;
            },
            [](uint32_t perMille, void* user) {
                // The call is recorded before it is answered, so the size compared with stopAfter
                // includes this call.
                of(user).progress.push_back(perMille);
                return of(user).progress.size() <= of(user).stopAfter ? 1 : 0;
            },
            mode, limits.empty() ? nullptr : limits.data(), static_cast<uint32_t>(limits.size()), perPart, reserve, &io,
            static_cast<MemoryFiles*>(this));
    }
};

// Where a sample is presented, in seconds from the start of its movie.
std::vector<double> Presentation(KM4FMovie* movie, uint32_t id)
{
    // The edit list moves the whole track: its empty time delays it, counted in ticks of the
    // movie, and the media time at which it begins is taken off, counted in ticks of the track.
    // With no delay and a media time of 512 at 12800 ticks a second, a sample composed at tick 512
    // comes out at 0 seconds.
    const KM4FTrack* track = KM4F_FindTrack(movie->root.get(), id);
    const double timescale = MediaHeader(track)->timescale;
    const double start = static_cast<double>(InitialDelay(track)) / movie->root->moov->mvhd->timescale -
                         static_cast<double>(FirstMediaTime(track)) / timescale;
    std::vector<double> times;
    // Decode times begin at the shift and grow by the durations; the offset of a sample counts for
    // that sample alone and must not be added to the sum.
    double decodeTime = static_cast<double>(SampleTable(track)->compositionShift);
    for (const ReadBack& sample : ReadAll(movie, id))
    {
        times.push_back(start + (decodeTime + sample.sample.compositionOffset) / timescale);
        decodeTime += sample.sample.duration;
    }
    return times;
}

// Writes the clip again with edit lists of its own.
void ChangeEdits(MemoryFiles& files, const std::function<void(KM4FTrack* video, KM4FTrack* audio)>& change)
{
    // The movie is opened for updating, so the changes to the boxes in memory reach the file when
    // it is closed. A failed ASSERT leaves this function but not the test that called it.
    MoviePtr movie = OpenMovie(files, "source", KM4FOpenUpdate);
    ASSERT_TRUE(movie);
    change(KM4F_FindTrack(movie->root.get(), 1), KM4F_FindTrack(movie->root.get(), 2));
    // KM4F_Close takes the movie over; release() keeps the smart pointer from giving it up a
    // second time.
    ASSERT_EQ(KM4F_Close(movie.release()), KM4F_Ok);
}

// Walks the boxes at the top level by their 32-bit sizes and joins their types, each followed by a
// space. The loop ends where fewer than 8 bytes, a size and a type, are left.
std::string FirstBoxes(const std::string& file)
{
    std::string types;
    for (size_t at = 0; at + 8 <= file.size(); at += LoadBE(Bytes(file) + at, 4))
        types += file.substr(at + 4, 4) + " ";
    return types;
}

// A way to shift picture and sound against each other in the source. The split has to keep that
// distance in each part.
struct SyncCase
{
    const char* name;
    std::function<void(KM4FTrack* video, KM4FTrack* audio)> edits;
};

// The first case leaves the edits of WriteClip as they are. Times in an edit are counted in two
// clocks: the length in ticks of the movie, the start in ticks of the track.
const SyncCase kSyncCases[] = {
    {"reordered pictures", [](KM4FTrack*, KM4FTrack*) {}},
    {"priming in front of the sound", [](KM4FTrack*, KM4FTrack* audio) { SetFirstEditMediaTime(audio, 1024); }},
    {"sound without an edit list", [](KM4FTrack*, KM4FTrack* audio) { audio->edts.reset(); }},
    {"sound that starts late",
     [](KM4FTrack*, KM4FTrack* audio) {
         // An edit with media time -1 shows nothing. Here it lasts 300 ticks of a clock of 1000,
         // so the sound begins 0.3 seconds after the picture, and the second edit then plays ten
         // seconds from the start of the media.
         EditList(audio)->entries = {{300, -1, 1, 0}, {10000, 0, 1, 0}};
     }},
    {"a start that is cut off",
     [](KM4FTrack* video, KM4FTrack* audio) {
         // 512 is where the first picture is composed, and 12800 / 2 is half a second more. The
         // sound skips 24000 of its 48000 ticks a second, also half a second, so both begin at the
         // same moment, which lies between two keyframes.
         SetFirstEditMediaTime(video, 512 + 12800 / 2);
         SetFirstEditMediaTime(audio, 24000);
     }},
    {"offsets below zero",
     [](KM4FTrack* video, KM4FTrack*) {
         // Version 1 of this box has signed offsets. With the shift of -512 a sample whose offset
         // was 512 is composed at 0, so the edit has to begin at 0 as well.
         SampleTable(video)->ctts->version = 1;
         SampleTable(video)->compositionShift = -512;
         SetFirstEditMediaTime(video, 0);
     }},
};

// Every part plays alone, and together they are the source: the same samples, picture and sound as far apart.
TEST(Mp4Split, KeepsSamplesAndTheirTimes)
{
    for (const SyncCase& c : kSyncCases)
        for (const uint32_t mode : {KM4FSplitByTime, KM4FSplitBySize})
        {
            Split split;
            WriteClip(split, "source", 10);
            ChangeEdits(split, c.edits);
            split.mode = mode;
            // Milliseconds or bytes, depending on the mode. A keyframe comes once a second, so
            // 3100 ms leave room for three whole groups, and ten seconds become parts of 3, 3, 3
            // and 1.
            split.limits = {mode == KM4FSplitByTime ? 3100u : 50000u};
            ASSERT_EQ(split.Run("source"), KM4F_Ok) << c.name;
            EXPECT_GE(split.parts.size(), 3u) << c.name;
            EXPECT_EQ(split.open, 0);
            MoviePtr source = OpenMovie(split, "source");
            // How many samples of each track the parts before this one had. Track IDs 1 and 2 are
            // the indexes; element 0 stays idle.
            std::vector<size_t> done(3);
            for (const std::string& name : split.parts)
            {
                EXPECT_EQ(FirstBoxes(split[name]), "ftyp moov mdat ") << c.name;
                if (mode == KM4FSplitBySize)
                {
                    EXPECT_LE(split[name].size(), split.limits[0]) << c.name;
                }
                MoviePtr part = OpenMovie(split, name.c_str());
                ASSERT_TRUE(part);
                // Source time minus part time for each track, again by track ID. It says how far
                // into the source this part begins.
                double apart[3] = {};
                for (const uint32_t track : {1, 2})
                {
                    source = OpenMovie(split, "source");
                    const auto samples = ReadAll(source.get(), track);
                    const auto times = Presentation(OpenMovie(split, "source").get(), track);
                    const auto partTimes = Presentation(OpenMovie(split, name.c_str()).get(), track);
                    const auto partSamples = ReadAll(part.get(), track);
                    // Has to be an ASSERT, since the loop below reads samples and times of the
                    // source at these positions.
                    ASSERT_LE(done[track] + partSamples.size(), samples.size());
                    // A part has to be playable from its first sample on, so the cut must lie in
                    // front of a sync sample in both tracks.
                    EXPECT_EQ(partSamples.at(0).sample.isSync, 1u);
                    for (size_t i = 0; i < partSamples.size(); ++i)
                    {
                        ASSERT_EQ(partSamples[i].data, samples[done[track] + i].data) << c.name;
                        // Inside a part all samples have to be moved by the same amount. The first
                        // sample sets it and the others are held against it, which would reveal a
                        // wrong duration or composition offset anywhere in the part.
                        const double difference = times[done[track] + i] - partTimes[i];
                        if (!i)
                            apart[track] = difference;
                        EXPECT_NEAR(difference, apart[track], 1e-6) << c.name << " " << name << " " << i;
                    }
                    done[track] += partSamples.size();
                }
                EXPECT_NEAR(apart[1], apart[2], 0.00051) << c.name << " " << name; // half a tick of the movie's clock
            }
            // Ten seconds at 25 pictures. Together with the comparison by position above, the full
            // counts prove that no sample was lost or written twice.
            EXPECT_EQ(done[1], 250u);
            EXPECT_EQ(done[2], SampleCount(KM4F_FindTrack(source->root.get(), 2)));
        }
}

// ---- what is seen, with the edit lists in force

struct TrackOfClip
{
    // The timescale in here is the clock in which duration is counted.
    KM4FTrackParams params;
    uint32_t duration; // of a sample
    unsigned group;    // one sample in so many needs no other; 0: the track has no samples
    unsigned early;    // so many samples behind it are seen before it, and need the group before, too
};

// Twenty seconds. Each sample says which it is.
void WriteTracks(MemoryFiles& files, uint32_t timescale, const std::vector<TrackOfClip>& tracks)
{
    // The timescale set here is that of the movie, in which the lengths of edits are given. The
    // tests choose coarse ones to see how the split copes with rounding.
    KM4FOpenParams params = NewMovieParams(files, "source");
    params.timescale = timescale;
    MoviePtr movie = CreateMovie(params);
    std::vector<uint32_t> ids;
    for (const TrackOfClip& track : tracks)
    {
        ids.push_back(KM4F_AddTrack(movie.get(), &track.params));
        // By the file format a track without this table has sync samples throughout. Adding it
        // lets sound, too, have samples that aren't marked.
        if (!SampleTable(KM4F_FindTrack(movie->root.get(), ids.back()))->stss)
            AddSampleTableChild(*movie, KM4F_FindTrack(movie->root.get(), ids.back()), KM4FBox_stss);
    }
    // The tracks are interleaved by seconds: those samples of each track that start in this
    // second, then the next track.
    for (unsigned second = 0; second < 20; ++second)
        for (size_t i = 0; i < tracks.size(); ++i)
        {
            const auto& [trackParams, duration, group, early] = tracks[i];
            const auto first = [&](unsigned at) {
                // The number of the first sample that starts at or after the given second, rounded
                // up. Sound with 48000 ticks a second and 1024 a frame gives 46.875, so 47: second
                // 0 gets the samples 0 to 46. For group 0 both bounds are 0, which also keeps the
                // loop below from dividing by zero.
                return !group ? 0 : (at * trackParams.timescale + duration - 1) / duration;
            };
            for (unsigned number = first(second); number < first(second + 1); ++number)
            {
                const unsigned inGroup = number % group;
                // How many durations a sample is seen after its decode time. With groups of 25 and
                // early 2, picture 25 is a keyframe and waits 3, so it is seen at 28; 26 and 27
                // wait 0 and are seen before it; 28 waits 1 and is seen at 29. In the first group
                // each waits 1, so 24 is seen at 25. No two pictures share a time and none is left
                // out.
                const unsigned later = !early || number < group ? early != 0 : !inGroup ? early + 1 : inGroup > early;
                // The number at the front is what Seen reads back with std::stoi, which stops at
                // the colon. The filling gives the samples enough bytes for limits by size to
                // matter.
                Write(movie, ids[i], std::to_string(number) + ":" + std::string(200, 'x'), uint64_t{number} * duration,
                      duration, later * duration, !inGroup);
            }
        }
    ASSERT_EQ(KM4F_Close(movie.release()), KM4F_Ok);
}

// The numbers of a track's samples in the order in which they are seen. Each must have all that it needs.
std::vector<int> Seen(MemoryFiles& files, const std::string& name, uint32_t id)
{
    const MoviePtr movie = OpenMovie(files, name.c_str());
    const KM4FTrack* track = KM4F_FindTrack(movie->root.get(), id);
    // The first edit that shows media gives the span that is looked at. Empty edits in front of it
    // only delay the track and don't matter here.
    const KM4FEdit* edit = FirstMediaEdit(track);
    // The length is converted from the clock of the movie to that of the track, rounded down: 3000
    // ticks of 1000 a second are 38400 of 12800.
    const int64_t end = edit->mediaTime + static_cast<int64_t>(edit->segmentDuration * MediaHeader(track)->timescale /
                                                               movie->root->moov->mvhd->timescale);
    struct Sample
    {
        int number;
        int64_t time;
        bool isSync;
    };
    // Kept in the order of decoding, as a decoder would receive them.
    std::vector<Sample> samples;
    int64_t time = SampleTable(track)->compositionShift;
    for (const ReadBack& sample : ReadAll(movie.get(), id))
    {
        samples.push_back({std::stoi(sample.data), time + sample.sample.compositionOffset, sample.sample.isSync != 0});
        time += sample.sample.duration;
    }
    // The map sorts by time. Two samples at the same time would leave one number, and the
    // comparison with the source would then fail.
    std::map<int64_t, int> seen;
    // The end itself is not in the span: a sample at that very time belongs to the next part,
    // otherwise it would be seen twice.
    for (size_t i = 0; i < samples.size(); ++i)
        if (samples[i].time >= edit->mediaTime && samples[i].time < end)
        {
            seen[samples[i].time] = samples[i].number;
            // Goes back to a sync sample that is itself seen no later than this one. Picture 26 of
            // the example in WriteTracks is seen before its keyframe 25, so the search passes that
            // and goes on to keyframe 0; picture 28 stops at 25.
            size_t needed = i;
            while (needed && !(samples[needed].isSync && samples[needed].time <= samples[i].time))
                --needed;
            // The loop also ends at the first sample, whether that fits or not, hence this check.
            EXPECT_TRUE(samples[needed].isSync && samples[needed].time <= samples[i].time) << name << " " << id;
            // Only behind its first sample a part may lack some: those that are seen before it.
            const size_t missing = static_cast<size_t>(samples[i].number - samples[needed].number) - (i - needed);
            // If a part starts with keyframe 25 and lacks 26 and 27, then for picture 28 the
            // numbers differ by 3 and the positions by 1, so 2 are missing. That is allowed
            // because the search ended at position 0; further inside a part it would be a hole.
            EXPECT_TRUE(!missing || !needed) << name << " " << id;
        }
    std::vector<int> numbers;
    for (const auto& [at, number] : seen)
        numbers.push_back(number);
    return numbers;
}

// Parts may hold samples that are needed for decoding but hidden by the edit list. So the stored
// samples aren't compared here, but what is seen in all parts, one after the other.
TEST(Mp4Split, EverySampleIsSeenOnce)
{
    const TrackOfClip open{AvcParams(), 512, 25, 2};
    const TrackOfClip closed{AvcParams(), 512, 25, 0};
    const TrackOfClip sound{AacParams(), 1024, 1, 0};
    TrackOfClip marked{AacParams(), 1024, 20, 0};
    const std::string setup = "\xF9\x40"; // of xHE-AAC
    // The parameters only point into the string, so it has to live until the tracks have been
    // written.
    marked.params.decoderInfo = Bytes(setup);
    struct Case
    {
        const char* name;
        uint32_t timescale;
        std::vector<TrackOfClip> tracks;
    };
    // Clocks and groups are chosen so that cuts don't fall on whole ticks or on keyframes of all
    // tracks at once. A clock of 90 gives 3.6 ticks a picture. The camera with 15360 / 512 = 30
    // pictures a second and groups of 37 has a keyframe every 1.23 seconds, while the other has
    // one each second.
    for (const Case& c :
         {Case{"pictures seen before their keyframe", 1000, {open, sound}},
          Case{"a clock of whole seconds", 1, {open, sound}}, Case{"a clock of pictures", 25, {closed, sound}},
          Case{"a clock that divides no picture", 90, {open, sound}},
          Case{"two cameras", 1000, {open, {AvcParams(15360), 512, 37, 0}, sound}},
          Case{"two cameras with open groups", 600, {closed, {AvcParams(15000), 501, 30, 3}}},
          Case{"two cameras in step", 600, {open, open, sound}},
          Case{"sound that starts at some frames", 1000, {open, marked}},
          Case{"such sound alone", 1000, {marked, sound}}})
        for (const auto& [mode, limit] : {std::pair{KM4FSplitByTime, 3100u}, {KM4FSplitBySize, 50000u}})
        {
            Split split;
            WriteTracks(split, c.timescale, c.tracks);
            split.mode = mode;
            split.limits = {limit};
            ASSERT_EQ(split.Run("source"), KM4F_Ok) << c.name;
            EXPECT_GE(split.parts.size(), 4u) << c.name;
            for (uint32_t id = 1; id <= c.tracks.size(); ++id)
            {
                // The parts in their order must show the same numbers as the source: a repeated,
                // lost or swapped sample at a cut changes this list.
                std::vector<int> joined;
                for (const std::string& part : split.parts)
                    std::ranges::copy(Seen(split, part, id), std::back_inserter(joined));
                EXPECT_EQ(joined, Seen(split, "source", id)) << c.name << " " << id;
                // Tells whether the track has a table of sync samples. The movie opened here lives
                // to the end of the return statement, so the result is a bool and not a pointer
                // into it.
                const auto hasMarks = [&](const char* name) {
                    return SampleTable(KM4F_FindTrack(OpenMovie(split, name)->root.get(), id))->stss != nullptr;
                };
                EXPECT_EQ(hasMarks("part1"), hasMarks("source")) << c.name << " " << id;
            }
            for (const std::string& part : split.parts)
            {
                // The limit in bytes is a hard one for these sources, since even a single group is
                // much smaller. By time there is no limit on the bytes.
                EXPECT_TRUE(mode == KM4FSplitByTime || split[part].size() <= limit) << c.name;
            }
        }
}

// Renames boxes and handlers in the finished file. The names are four bytes before and after, so
// sizes and offsets in the file stay right.
TEST(Mp4Split, CarelesslyMadeTracks)
{
    // The handler that is spoilt in this round; the empty one leaves both as they are.
    for (const char* handler : {"", "vide", "soun"})
    {
        Split split;
        // Of the sound only the first sample is marked. The last track has neither samples nor descriptions.
        WriteTracks(split, 1000, {{AvcParams(), 512, 25, 0}, {AacParams(), 1024, 10000, 0}, {AacParams(), 1024, 0, 0}});
        std::string& source = split["source"];
        // The last occurrence belongs to the last track, the one without samples. It must not keep
        // the other tracks from being copied.
        source.replace(source.rfind("stsd"), 4, "stse");
        if (*handler)
            source.replace(source.find(handler), 4, "none");
        split.mode = KM4FSplitByTime;
        split.limits = {3100};
        ASSERT_EQ(split.Run("source"), KM4F_Ok) << handler;
        // The picture decides where to cut: twenty seconds in groups of one second, three to a
        // part, give six parts of 3 seconds and one of 2.
        EXPECT_EQ(split.parts.size(), 7u) << handler;
        for (const uint32_t id : {1u, 2u})
        {
            size_t seen = 0;
            for (const std::string& part : split.parts)
                seen += Seen(split, part, id).size();
            // Twenty seconds are 500 pictures, and 937.5 frames of sound, rounded up.
            EXPECT_EQ(seen, id == 1 ? 500u : 938u) << handler << " " << id;
            KM4FTrackInfo info;
            ASSERT_EQ(KM4F_GetTrackInfo(OpenMovie(split, "part1").get(), id, &info), KM4F_Ok) << handler;
            // The part has to name the right kind of track even where the handler of the source
            // said "none".
            EXPECT_EQ(info.handlerKind, id == 1 ? KM4FHandlerVideo : KM4FHandlerSound) << handler;
            // The first of these words is the width for pictures and the sampling rate for sound.
            EXPECT_EQ(info.codecWords[0], id == 1 ? AvcParams().width : 48000u) << handler;
        }
    }
}

// Shows how limits are applied. Without perPart one limit holds for all parts; with it each limit
// is for one part, and when they are used up the rest goes into a last part.
TEST(Mp4Split, Limits)
{
    struct Case
    {
        const char* name;
        uint32_t mode;
        std::vector<uint64_t> limits;
        bool perPart;
        std::vector<uint32_t> pictures; // in every part
    };
    // A keyframe comes every 25 pictures. 2100 and 1100 ms take two groups and one, and the other
    // 175 pictures follow in one piece. A limit below a group, or even below the size of the
    // header, still gives a part one whole group.
    for (const Case& c : {Case{"one part", KM4FSplitNever, {}, false, {250}},
                          Case{"every part", KM4FSplitByTime, {3100}, false, {75, 75, 75, 25}},
                          Case{"parts of their own", KM4FSplitByTime, {2100, 1100}, true, {50, 25, 175}},
                          Case{"less than a group", KM4FSplitByTime, {10}, true, {25, 225}},
                          Case{"less than the header", KM4FSplitBySize, {1}, true, {25, 225}}})
    {
        Split split;
        WriteClip(split, "source", 10);
        split.mode = c.mode;
        split.limits = c.limits;
        split.perPart = c.perPart;
        ASSERT_EQ(split.Run("source"), KM4F_Ok) << c.name;
        std::vector<uint32_t> pictures;
        for (const std::string& name : split.parts)
            pictures.push_back(SampleCount(KM4F_FindTrack(OpenMovie(split, name.c_str())->root.get(), 1)));
        EXPECT_EQ(pictures, c.pictures) << c.name;
        // Progress may repeat a value but never go back, and it ends at 1000 per mille.
        EXPECT_TRUE(std::ranges::is_sorted(split.progress)) << c.name;
        EXPECT_EQ(split.progress.back(), 1000u) << c.name;
    }
    Split split;
    WriteClip(split, "source", 1);
    EXPECT_EQ(split.Run("source"), KM4F_BadArgument); // a mode without limits
}

// Sound begins before the picture, and goes on a little behind it: neither is a part of its own.
TEST(Mp4Split, EveryPartOfAFilmHasPictures)
{
    for (const auto& [mode, limit] : {std::pair{KM4FSplitByTime, 1000u}, {KM4FSplitBySize, 1000u}})
    {
        Split split;
        WriteClip(split, "source", 4);
        MoviePtr movie = OpenMovie(split, "source", KM4FOpenUpdate);
        // The count is also the number of the next frame, so the added one starts at before *
        // 1024, where the last one ends, and the sound goes on past the picture.
        const uint32_t before = SampleCount(KM4F_FindTrack(movie->root.get(), 2));
        Write(movie, 2, "more", before * 1024, 1024);
        ASSERT_EQ(KM4F_Close(movie.release()), KM4F_Ok);
        // Hides the first frame of the sound, which is then due before the first picture. The
        // movie had to be closed above, since ChangeEdits opens the file for itself.
        ChangeEdits(split, [](KM4FTrack*, KM4FTrack* audio) { SetFirstEditMediaTime(audio, 1024); });
        split.mode = mode;
        split.limits = {limit};
        ASSERT_EQ(split.Run("source"), KM4F_Ok);
        // One second and 1000 bytes both come down to one group for each part. More than four
        // parts would mean that sound at either end got a part without pictures.
        EXPECT_EQ(split.parts.size(), 4u);
        uint32_t sound = 0;
        for (const std::string& name : split.parts)
        {
            movie = OpenMovie(split, name.c_str());
            EXPECT_EQ(SampleCount(KM4F_FindTrack(movie->root.get(), 1)), 25u) << name;
            sound += SampleCount(KM4F_FindTrack(movie->root.get(), 2));
        }
        // All frames arrive, the hidden first one and the added last one included.
        EXPECT_EQ(sound, before + 1);
    }
}

// A split works on one uninterrupted stretch of media, with or without empty time in front. Edits
// that continue each other count as one stretch; a gap or a pause between them is refused.
TEST(Mp4Split, PartsShowWhatTheSourceShows)
{
    struct Case
    {
        const char* name;
        // Each is a length and a start; a start of -1 shows nothing for that long.
        std::vector<KM4FEdit> edits; // of both tracks, in seconds
        // Empty where the split has to be refused.
        std::vector<uint32_t> pictures;
        double duration; // of all parts
    };
    // The edits {1, 5} and {2, 6} show seconds 5 to 6 and 6 to 8, which is the same as 5 to 8.
    // With {2, 8} in second place, the seconds from 6 to 8 would be missing. Empty time in front
    // counts for the duration: 2 + 3 = 5.
    for (const Case& c :
         {Case{"the start", {{3, 0}}, {25, 25, 25}, 3},
          Case{"from a group to the middle of another", {{3, 5}}, {25, 25, 25}, 3},
          Case{"later", {{2, -1}, {3, 5}}, {25, 25, 25}, 5},
          Case{"two that follow each other", {{1, 5}, {2, 6}}, {25, 25, 25}, 3},
          Case{"two apart", {{1, 5}, {2, 8}}, {}, 0}, Case{"a pause", {{1, 5}, {1, -1}, {2, 6}}, {}, 0}})
    {
        Split split;
        WriteClip(split, "source", 12);
        ChangeEdits(split, [&c](KM4FTrack* video, KM4FTrack* audio) {
            for (KM4FTrack* track : {video, audio})
            {
                // Has to be read before the entries are cleared. It is the media time at which the
                // clip begins, and the starts in the cases count from there.
                const auto first = static_cast<int64_t>(FirstMediaTime(track));
                EditList(track)->entries.clear();
                // Lengths go into the movie's clock of 1000, starts into the clock of the track:
                // five seconds of video are 5 * 12800 ticks behind the first one.
                for (const KM4FEdit& edit : c.edits)
                    AppendEdit(track, edit.segmentDuration * 1000,
                               edit.mediaTime < 0 ? -1 : first + edit.mediaTime * MediaHeader(track)->timescale);
            }
        });
        split.limits = {1000};
        EXPECT_EQ(split.Run("source"), c.pictures.empty() ? KM4F_Unsupported : KM4F_Ok) << c.name;
        std::vector<uint32_t> pictures;
        double duration = 0;
        for (const std::string& name : split.parts)
        {
            const MoviePtr part = OpenMovie(split, name.c_str());
            pictures.push_back(SampleCount(KM4F_FindTrack(part->root.get(), 1)));
            duration += static_cast<double>(TotalEditDuration(KM4F_FindTrack(part->root.get(), 1))) / 1000;
        }
        EXPECT_EQ(pictures, c.pictures) << c.name;
        // Allows for one tick of 1/1000 second in each of the three parts.
        EXPECT_NEAR(duration, c.duration, 0.003) << c.name;
    }
}

// Without room reserved in front, the header can only follow the media, whose size is known last.
// With reserve, as in the other tests, it comes before mdat.
TEST(Mp4Split, HeaderBehindTheMediaWithoutReserve)
{
    Split split;
    WriteClip(split, "source", 2);
    split.limits = {1100};
    split.reserve = false;
    ASSERT_EQ(split.Run("source"), KM4F_Ok);
    EXPECT_EQ(FirstBoxes(split["part0"]), "ftyp mdat moov ");
}

TEST(Mp4Split, PartsForThePsp)
{
    Split split;
    WriteClip(split, "source", 4);
    // The major brand stands behind the size and the type of the first box, at byte 8. It alone
    // makes the split write the extra uuid box with the profile.
    split["source"].replace(8, 4, "MSNV");
    split.limits = {2100};
    ASSERT_EQ(split.Run("source"), KM4F_Ok);
    ASSERT_EQ(split.parts.size(), 2u);
    EXPECT_EQ(FirstBoxes(split["part1"]), "ftyp uuid moov mdat ");
    MoviePtr part = OpenMovie(split, "part1");
    const KM4FPspProfile& profile = *part->root->prof;
    ASSERT_EQ(profile.video.size(), 1u);
    // A fixed-point number with 16 bits behind the point, so 25 pictures a second are 25 << 16.
    // The frame size packs the width into the upper half and the height into the lower.
    EXPECT_EQ(profile.video[0].averageFrameRate, 25u << 16);
    EXPECT_EQ(profile.video[0].frameSize, 320u << 16 | 240);
    EXPECT_EQ(profile.audio.at(0).codecWord, 2 * 256u + 15);
}

// Without pictures there are no groups to keep whole, so each part is filled as far as the limit
// allows, with both tracks.
TEST(Mp4Split, SoundAloneIsCutAnywhere)
{
    Split split;
    MoviePtr movie = CreateMovie(NewMovieParams(split, "source"));
    const KM4FTrackParams params = AacParams();
    const uint32_t first = KM4F_AddTrack(movie.get(), &params);
    const uint32_t second = KM4F_AddTrack(movie.get(), &params);
    for (uint32_t i = 0; i < 470; ++i)
        for (const uint32_t track : {first, second})
            Write(movie, track, std::string(100, 's'), i * 1024, 1024);
    // Gives up the source before Run opens it.
    movie.reset();
    split.limits = {1000};
    ASSERT_EQ(split.Run("source"), KM4F_Ok);
    // A frame lasts 21.33 ms, so 46 of them take 981 ms and a 47th would pass 1000. 470 frames in
    // parts of 46 need 11 parts. The bounds below follow from the same numbers.
    ASSERT_EQ(split.parts.size(), 11u);
    movie = OpenMovie(split, "part3");
    EXPECT_LE(movie->root->moov->mvhd->duration, 1000u);
    EXPECT_GT(movie->root->moov->mvhd->duration, 950u);
    // In runs of a quarter of a second.
    EXPECT_EQ(SampleTable(KM4F_FindTrack(movie->root.get(), first))->stsc->entries.at(0).samplesPerChunk, 12u);
}

// The picture ends after ten seconds and the sound after about thirty. The tail must not become
// parts without pictures, so it stays with the last part, which may then be longer than the limit.
TEST(Mp4Split, SoundThatOutlastsThePicture)
{
    Split split;
    WriteClip(split, "source", 10);
    MoviePtr movie = OpenMovie(split, "source", KM4FOpenUpdate);
    // The clip has 469 frames of sound, so the new ones follow without a gap, and 469 + 940 = 1409
    // have to arrive.
    for (uint32_t i = 0; i < 940; ++i)
        Write(movie, 2, "more", (469 + i) * 1024, 1024);
    ASSERT_EQ(KM4F_Close(movie.release()), KM4F_Ok);
    split.limits = {3100};
    ASSERT_EQ(split.Run("source"), KM4F_Ok);
    EXPECT_EQ(split.parts.size(), 4u);
    uint32_t sound = 0;
    for (const std::string& name : split.parts)
    {
        movie = OpenMovie(split, name.c_str());
        EXPECT_GE(SampleCount(KM4F_FindTrack(movie->root.get(), 1)), 25u) << name;
        EXPECT_TRUE(movie->root->moov->mvhd->duration <= 3100 || name == split.parts.back()) << name;
        sound += SampleCount(KM4F_FindTrack(movie->root.get(), 2));
    }
    EXPECT_EQ(sound, 1409u);
}

// The descriptions of the samples come out as they went in, whatever the codec.
TEST(Mp4Split, EveryCodec)
{
    // Static, because the parameters keep pointers to these structures and because the lambdas in
    // the list of cases can then use them without a capture.
    static const KM4FVc1Config vc1 = [] {
        KM4FVc1Config config;
        config.profile = 12;
        config.header = {1, 2, 3};
        return config;
    }();
    static const KM4FEac3Config eac3 = [] {
        KM4FEac3Config config;
        config.dataRate = 192;
        config.substreams[0].acmod = 2;
        return config;
    }();
    // Three 16-bit values, 9, 16 and 9, and a closing byte; the check of the colr box below spells
    // out the same seven bytes.
    static const KM4FColours colours{FourCC("nclx"), {0, 9, 0, 16, 0, 9, 0}};
    struct Case
    {
        const char* entry;
        const char* configuration; // null: none
        std::function<void(KM4FTrackParams&)> change;
    };
    // Returns a function that holds copies of its arguments, so it can be called after this one
    // has returned.
    const auto codec = [](int32_t id, int32_t variant = 0) {
        return [=](KM4FTrackParams& p) {
            p.codecId = id;
            p.variant = variant;
        };
    };
    const auto jpeg = [](int32_t variant, uint8_t a, uint8_t b) {
        return [=](KM4FTrackParams& p) {
            p.codecId = KM4FCodecMotionJpeg;
            p.variant = variant, p.interlaced = 1, p.flagA = a, p.flagB = b;
        };
    };
    for (const Case& c :
         {Case{"avc1", "avcC", codec(KM4FCodecAvc)}, Case{"mp4v", nullptr, codec(KM4FCodecMpeg4Visual)},
          Case{"mp4a", nullptr, codec(KM4FCodecMpeg4Audio)}, Case{"mp4a", nullptr, codec(KM4FCodecMpegAudio)},
          Case{"twos", nullptr, codec(KM4FCodecPcm)}, Case{"s263", "d263", codec(KM4FCodecH263)},
          Case{"samr", "damr", codec(KM4FCodecAmr)}, Case{"sawb", "damr", codec(KM4FCodecAmr, 1)},
          Case{"sawp", "dawp", codec(KM4FCodecAmr, 2)}, Case{"ac-3", "dac3", codec(KM4FCodecAc3)},
          Case{"vc-1", "dvc1", [](auto& p) { p.codecId = KM4FCodecVc1, p.vc1 = &vc1; }},
          Case{"ec-3", "dec3", [](auto& p) { p.codecId = KM4FCodecEac3, p.eac3 = &eac3; }},
          Case{"jpeg", "fiel", jpeg(0, 0, 0)}, Case{"jpeg", "fiel", jpeg(0, 1, 1)}, Case{"mjpa", "fiel", jpeg(1, 1, 0)},
          Case{"mjpb", "fiel", jpeg(2, 0, 1)}, Case{"sac3", "dac3", codec(KM4FCodecAc3, 1)}})
    {
        Split split;
        // The parameters carry the settings of all codecs at once, and the change of the case
        // picks one by its codecId. With a clock of 1000 and samples of 100 ticks, 30 samples are
        // three seconds, hence three parts.
        KM4FTrackParams params = AvcParams(1000);
        params.channelCount = 2;
        params.decoderInfo = Bytes(kAacConfig);
        params.decoderInfoLength = 2;
        params.h263 = {0x41424344, 1, 10, 0};
        params.amr = {0x41424344, 1, 0x81FF, 0, 1};
        params.ac3 = {0, 8, 0, 2, 0, 10};
        params.colours = &colours;
        c.change(params);
        MoviePtr movie = CreateMovie(NewMovieParams(split, "source"));
        const uint32_t id = KM4F_AddTrack(movie.get(), &params);
        // An ID of 0 means that the track wasn't added.
        ASSERT_TRUE(id) << c.entry;
        // A frame of AC-3 as it starts, for the entry that only its frames describe; four bytes for each of PCM.
        const std::string frame = FromHex("0b771234 14 40 43 00") + std::string(392, 'x');
        for (uint32_t i = 0; i < 30; ++i)
            Write(movie, id, frame, i * 100, 100);
        movie.reset();
        split.limits = {1000};
        ASSERT_EQ(split.Run("source"), KM4F_Ok) << c.entry;
        ASSERT_EQ(split.parts.size(), 3u) << c.entry;
        // Cuts a whole box out of a file by its first occurrence: the size is in the four bytes in
        // front of the type. The type has to be present in the file.
        const auto box = [&](const std::string& file, const char* type) {
            const size_t at = file.find(type) - 4;
            return file.substr(at, LoadBE(Bytes(file) + at, 4));
        };
        const std::string& part = split["part1"];
        EXPECT_NE(part.find(c.entry), std::string::npos) << c.entry;
        // The box that describes the codec must be the same, byte for byte. Where there is none,
        // only the name of the entry and the samples are checked.
        if (c.configuration)
        {
            EXPECT_EQ(box(part, c.configuration), box(split["source"], c.configuration)) << c.entry;
        }
        if (VisualEntry(KM4F_FindTrack(OpenMovie(split, "part1")->root.get(), id)))
        {
            // Sound entries have no colours. The length of 11 is given because the text contains
            // zeros, at which a plain string would end.
            EXPECT_EQ(box(part, "colr"), Box("colr", std::string("nclx\0\x9\0\x10\0\x9\0", 11))) << c.entry;
        }
        EXPECT_EQ(ReadAll(OpenMovie(split, "part1").get(), id).at(3).data, frame) << c.entry;
    }
}

// Sound with the code of pictures is copied as it stands; pictures with the code of sound can't be.
TEST(Mp4Split, CodesOfTheOtherKindOfTrack)
{
    const auto change = [](const char* from, const char* to, KM4FError result) {
        Split split;
        WriteClip(split, "source", 2);
        std::string& file = split["source"];
        // The search starts at the header, so that no bytes of the samples are mistaken for the
        // code.
        file.replace(file.find(from, file.find("moov")), 4, to);
        split.limits = {1100};
        EXPECT_EQ(split.Run("source"), result) << to;
        // One second of sound is 46.9 frames, so neither half of the two-second clip may have
        // fewer than 46. A refused split leaves no parts to look at.
        for (const std::string& name : split.parts)
            EXPECT_GE(ReadAll(OpenMovie(split, name.c_str()).get(), 2).size(), 46u) << to;
    };
    for (const char* code : {"avc1", "mp4v", "vc-1", "jpeg", "mjpa", "mjpb", "s263"})
        change("mp4a", code, KM4F_Ok);
    for (const char* code : {"mp4a", "twos", "samr", "sawb", "sawp", "ac-3", "sac3", "ec-3"})
        change("avc1", code, KM4F_Unsupported);
}

// Cameras store half a second or more of it at a time.
TEST(Mp4Split, UncompressedSoundIsCutWithinItsChunks)
{
    // The sound is stored in chunks of one second, and the cuts have to fall inside them, on a
    // whole sample of one or two bytes.
    for (const uint16_t bits : {8, 16})
    {
        Split split;
        KM4FTrackParams params;
        params.codecId = KM4FCodecPcm;
        params.sampleRate = params.timescale = 8000;
        params.channelCount = 1;
        params.sampleSize = bits;
        WriteClip(split, "source", 4);
        ChangeEdits(split, [](KM4FTrack* video, KM4FTrack*) {
            // Delays the picture by 0.3 seconds. Its keyframes then come at 1.3, 2.3 and 3.3
            // seconds, while the chunks of sound begin at whole seconds, so no cut coincides with
            // the start of a chunk.
            EditList(video)->entries.insert(EditList(video)->entries.begin(), {300, -1, 1, 0});
        });
        MoviePtr movie = OpenMovie(split, "source", KM4FOpenUpdate);
        const uint32_t id = KM4F_AddTrack(movie.get(), &params);
        std::string sound;
        for (uint32_t second = 0; second < 4; ++second)
        {
            std::string chunk(8000u * bits / 8, '\0');
            // The pattern goes on from chunk to chunk because the bytes written so far are counted
            // in. A cut in the wrong place would thus show when the pieces are joined.
            for (size_t i = 0; i < chunk.size(); ++i)
                chunk[i] = static_cast<char>((sound.size() + i) * 31 >> 4);
            // One call writes a whole chunk: 8000 samples, each one tick long.
            ASSERT_EQ(Write(movie, id, chunk, second * 8000, 8000), KM4F_Ok);
            sound += chunk;
        }
        ASSERT_EQ(KM4F_Close(movie.release()), KM4F_Ok);
        split.limits = {1500};
        ASSERT_EQ(split.Run("source"), KM4F_Ok);
        ASSERT_EQ(split.parts.size(), 4u);
        std::string joined;
        for (const std::string& name : split.parts)
        {
            const MoviePtr part = OpenMovie(split, name.c_str());
            const KM4FTrack* track = KM4F_FindTrack(part->root.get(), id);
            EXPECT_EQ(AudioEntry(track)->sampleSize, bits);
            // 1024 samples at 8000 a second are 128 ms, or 128 ticks of the movie. The sound of a
            // part may start that much late, but not wait for the next chunk.
            EXPECT_LE(InitialDelay(track), 1024u / 8) << name;
            for (const ReadBack& sample : ReadAll(part.get(), id))
                joined += sample.data;
        }
        EXPECT_TRUE(joined == sound) << bits;
    }
}

TEST(Mp4Split, RefusesATrackThatChangesItsDecoderSetup)
{
    // A second description with the same setup can be merged with the first; with another setup
    // the parts couldn't be described, and the split is refused.
    for (const auto& [second, expected] : {std::pair{kAacConfig, KM4F_Ok}, {FromHex("1188"), KM4F_Unsupported}})
    {
        Split split;
        WriteClip(split, "source", 2);
        ChangeEdits(split, [&second](KM4FTrack*, KM4FTrack* audio) {
            PrepareSampleDescriptions(audio, KM4FHandlerSound);
            // Entries are counted from 0 here, so this is the second one.
            AudioEntry(audio, 1)->fourcc = FourCC("mp4a");
            AddAudioEntryConfig(nullptr, audio, 1, KM4FConfig_esds);
            SetDecoderSpecificInfo(nullptr, audio, 1, Bytes(second), static_cast<uint32_t>(second.size()));
            // In the table of chunks the descriptions are counted from 1, so 2 stands for entry 1
            // from above. Only the last run of chunks uses it.
            SampleTable(audio)->stsc->entries.back().sampleDescriptionIndex = 2;
        });
        split.limits = {1100};
        EXPECT_EQ(split.Run("source"), expected);
        // The refusal comes before the first name is asked for, so no half-finished part is left.
        EXPECT_EQ(split.parts.empty(), expected != KM4F_Ok);
    }
}

TEST(Mp4Split, SubpicturesWaitForTheirTime)
{
    Split split; // they have no palette
    WriteClip(split, "source", 6);
    MoviePtr movie = OpenMovie(split, "source", KM4FOpenUpdate);
    KM4FTrackParams params;
    params.codecId = KM4FCodecSubpicture;
    params.width = 320;
    params.height = 240;
    params.timescale = 90000;
    const uint32_t id = KM4F_AddTrack(movie.get(), &params);
    Write(movie, id, "first", 0, 90000);
    // Due at five seconds, which is two seconds into the second part.
    Write(movie, id, "second", 5 * 90000, 90000);
    ASSERT_EQ(KM4F_Close(movie.release()), KM4F_Ok);
    split.limits = {3100};
    ASSERT_EQ(split.Run("source"), KM4F_Ok);
    ASSERT_EQ(split.parts.size(), 2u);
    movie = OpenMovie(split, "part0");
    EXPECT_EQ(ReadAll(movie.get(), id).size(), 1u);
    movie = OpenMovie(split, "part1");
    const auto samples = ReadAll(movie.get(), id);
    // The track has to start with its part, so a short filler covers the time until the real
    // subpicture. Without it "second" would appear two seconds early.
    ASSERT_EQ(samples.size(), 2u);
    EXPECT_EQ(samples[0].data, FromHex("0009 0004 0000 0004 ff"));
    EXPECT_EQ(samples[0].sample.duration, 2 * 90000u); // the part starts at three seconds
    EXPECT_EQ(samples[1].data, "second");
}

// Sound that pauses, subpictures and stills beside the film last until their next sample, which may be far away.
TEST(Mp4Split, PartsEndWhereTheyAreCut)
{
    Split split;
    MoviePtr movie = CreateMovie(NewMovieParams(split, "source"));
    const KM4FTrackParams video = AvcParams(), audio = AacParams();
    KM4FTrackParams subpicture;
    subpicture.codecId = KM4FCodecSubpicture;
    subpicture.width = 320;
    subpicture.height = 240;
    subpicture.timescale = 90000;
    std::vector<uint32_t> ids;
    for (const KM4FTrackParams& params : {video, audio, subpicture, video})
        ids.push_back(KM4F_AddTrack(movie.get(), &params));
    // The run that begins at frame 0 ends with a frame of 8 * 48000 ticks, eight seconds, which
    // stands for the pause. The other run ends with a frame of normal length.
    const auto writeSound = [&](uint32_t first, uint32_t end) {
        for (uint32_t i = first; i < end; ++i)
            Write(movie, ids[1], "sound", i * 1024, i + 1 == end && !first ? 8 * 48000 : 1024);
    };
    for (uint32_t picture = 0; picture < 12 * 25; ++picture)
        Write(movie, ids[0], "picture", picture * 512, 512, 0, picture % 25 == 0);
    writeSound(0, 94);    // two seconds
    writeSound(469, 563); // from ten seconds on
    Write(movie, ids[2], "subpicture", 90000, 10 * 90000);
    // The stills last eight seconds each, so the first reaches over a cut at four seconds and ends
    // just at the next.
    for (const uint32_t second : {0, 8})
        Write(movie, ids[3], "still", second * 12800, 8 * 12800);
    movie.reset();
    split.limits = {4100};
    ASSERT_EQ(split.Run("source"), KM4F_Ok);
    ASSERT_EQ(split.parts.size(), 3u);
    size_t sounds = 0;
    for (const char* const name : {"part0", "part1", "part2"})
    {
        movie = OpenMovie(split, name);
        sounds += ReadAll(movie.get(), ids[1]).size();
        // The text is compared, not the pointer, because one side is a std::string. The last part
        // is left out, as nothing cuts it off.
        if (name != split.parts.back())
        {
            // 4100 ms have room for four groups of a second. Neither the subpicture of ten seconds
            // nor the stills may stretch the part beyond the cut.
            EXPECT_EQ(movie->root->moov->mvhd->duration, 4000u) << name;
        }
    }
    EXPECT_EQ(sounds, 188u);
    movie = OpenMovie(split, "part0");
    // 94 frames of 1024 ticks at 48000 a second are 2005 ms. The edit ends there, although the
    // last frame was written with eight seconds.
    EXPECT_NEAR(static_cast<double>(FirstMediaEdit(KM4F_FindTrack(movie->root.get(), ids[1]))->segmentDuration), 2005,
                1);
}

TEST(Mp4Split, ChaptersGoWhereTheyStart)
{
    Split split;
    WriteClip(split, "source", 6);
    MoviePtr movie = OpenMovie(split, "source", KM4FOpenUpdate);
    for (const uint64_t second : {0, 2, 3, 5})
        AddChapter(movie.get(), second * 10000000, ("At " + std::to_string(second)).c_str());
    ASSERT_EQ(KM4F_Close(movie.release()), KM4F_Ok);
    split.limits = {3100};
    ASSERT_EQ(split.Run("source"), KM4F_Ok);
    // Reads chapters until GetChapter reports that there is no further one. Start times are
    // rounded down to seconds.
    const auto chapters = [&](const char* name) {
        MoviePtr part = OpenMovie(split, name);
        std::string text;
        KM4FChapter chapter;
        for (uint32_t i = 0; !GetChapter(part.get(), i, &chapter); ++i)
            text += chapter.title + " as " + std::to_string(chapter.startTime / 10000000) + ";";
        return text;
    };
    // The second part begins at three seconds, so its chapters move forward by three: 3 becomes 0
    // and 5 becomes 2. The chapter right at the cut belongs to the part that it opens.
    EXPECT_EQ(chapters("part0"), "At 0 as 0;At 2 as 2;");
    EXPECT_EQ(chapters("part1"), "At 3 as 0;At 5 as 2;");
}

// Players show a film whatever happened to its timecodes, and nobody sees its depth.
TEST(Mp4Split, OnlyTracksThatAreMissedMustBeWhole)
{
    struct Case
    {
        // Handler and media header replace those of the third track. A damaged track may be
        // dropped only if these show that it isn't one that viewers would miss.
        const char* handler;
        const char* mediaHeader;
        bool isCutOff; // the track's head
        KM4FError result;
    };
    for (const Case& c : {Case{"tmcd", "gmhd", true, KM4F_Ok}, Case{"auxv", "vmhd", false, KM4F_Ok},
                          Case{"auxv", "vmhd", true, KM4F_Ok}, Case{"vide", "vmhd", true, KM4F_Malformed},
                          Case{"none", "vmhd", true, KM4F_Malformed}})
        for (const char* entry : {"avc1", "hvc1"})
        {
            Split split;
            WriteTracks(split, 1000, {{AvcParams(), 512, 25, 0}, {AacParams(), 1024, 1, 0}, {AvcParams(), 512, 25, 0}});
            std::string& film = split["source"];
            // The third track was written last, so the last occurrence of each name is the one in
            // its header.
            film.replace(film.rfind("vide"), 4, c.handler);
            film.replace(film.rfind("vmhd"), 4, c.mediaHeader);
            film.replace(film.rfind("avc1"), 4, entry);
            // The byte in front of a type is the lowest of the size of the box. 40 is too little
            // for all the fields of this box.
            if (c.isCutOff)
                film[film.rfind("tkhd") - 1] = 40;
            split.limits = {3100};
            EXPECT_EQ(split.Run("source"), c.result) << c.handler << " " << entry;
            for (const std::string& part : split.parts)
            {
                // The third track is left out, and the film and its sound remain.
                EXPECT_EQ(KM4F_GetTrackCount(OpenMovie(split, part.c_str())->root.get()), 2u) << c.handler;
            }
        }
}

TEST(Mp4Split, ReportsWhatWentWrong)
{
    struct Case
    {
        const char* name;
        std::function<void(Split&)> prepare;
        KM4FError result;
        // Names handed out before the split ended, the one of a part that failed included.
        size_t parts;
    };
    // Replaces every occurrence in the file. Both names have four letters, so the boxes around
    // them keep their sizes.
    const auto replace = [](const char* from, const char* to) {
        return [=](Split& split) {
            std::string& file = split["source"];
            for (size_t at = 0; (at = file.find(from, at)) != std::string::npos; ++at)
                file.replace(at, 4, to);
        };
    };
    // Single bytes are patched by their distance from the type of a box: -1 is the lowest byte of
    // its size, mvhd + 16 the first byte of the clock, stts + 16 the duration in the first entry,
    // tkhd + 19 the last byte of the track ID. rfind reaches the last track, the sound. An
    // undamaged source would give three parts, of 2, 2 and 1 seconds.
    const Case cases[] = {
        {"a name refused", [](Split& s) { s.refuseName = 1; }, KM4F_Refused, 1},
        {"a full disk", [](Split& s) { s.room = 60000; }, KM4F_IoError, 2},
        {"a disk that is full at the very end",
         [](Split& s) {
             // A first split with plenty of room measures how many bytes are written, as room goes
             // down with each. The real one then gets one byte less, so it fails when all three
             // names have been given out.
             Split whole;
             whole["source"] = s["source"];
             whole.limits = s.limits;
             whole.room = 1000000;
             whole.Run("source");
             s.room = 1000000 - whole.room - 1;
         },
         KM4F_IoError, 3},
        {"no such file", [](Split& s) { s.files.erase("source"); }, KM4F_IoError, 0},
        {"no file type", replace("ftyp", "free"), KM4F_Missing, 0},
        {"nothing that can be copied",
         [&](Split& s) {
             replace("avc1", "hvc1")(s);
             replace("mp4a", "Opus")(s);
         },
         KM4F_Unsupported, 0},
        {"encrypted sound alone", replace("mp4a", "enca"), KM4F_Unsupported, 0},
        {"pictures that nothing tells of",
         [&](Split& s) {
             replace("vide", "vidg")(s);
             replace("avc1", "avcl")(s);
         },
         KM4F_Malformed, 0},
        {"a track whose box has another name", [](Split& s) { s["source"][s["source"].rfind("trak")] ^= 1; },
         KM4F_Malformed, 0},
        {"a track whose box is too short", [](Split& s) { s["source"][s["source"].rfind("trak") - 1] ^= 32; },
         KM4F_Missing, 0},
        {"a handler that is cut off", [](Split& s) { s["source"][s["source"].rfind("hdlr") - 1] = 13; }, KM4F_Malformed,
         0},
        {"a description that is cut off", [](Split& s) { s["source"][s["source"].rfind("mp4a") - 1] = 60; },
         KM4F_Malformed, 0},
        {"a clock beyond all", [](Split& s) { s["source"][s["source"].find("mvhd") + 16] = '\xFF'; }, KM4F_Malformed,
         0},
        {"no samples",
         [](Split& s) {
             // Writes another source over the first, with a track whose group of 0 means that it
             // has no samples.
             WriteTracks(s, 1000, {{AvcParams(), 512, 0, 0}});
         },
         KM4F_Unsupported, 0},
        {"tracks without headers", replace("tkhd", "tkhe"), KM4F_Malformed, 0},
        {"tracks without descriptions", replace("stsd", "stse"), KM4F_Malformed, 0},
        {"a step back in time", [](Split& s) { s["source"].replace(s["source"].find("stts") + 16, 4, 4, '\xFF'); },
         KM4F_Malformed, 0},
        {"two tracks with one ID", [](Split& s) { s["source"][s["source"].rfind("tkhd") + 19] = 1; }, KM4F_Malformed,
         0},
        {"stopped after the first part", [](Split& s) { s.stopAfter = 0; }, KM4F_Ok, 1},
        {"stopped later", [](Split& s) { s.stopAfter = 2; }, KM4F_Ok, 1},
    };
    for (const Case& c : cases)
    {
        Split split;
        WriteClip(split, "source", 5);
        split.limits = {2100};
        // Runs when the source and the limits are set, because some cases patch the file and one
        // repeats the split with the same limits.
        c.prepare(split);
        EXPECT_EQ(split.Run("source"), c.result) << c.name;
        EXPECT_EQ(split.parts.size(), c.parts) << c.name;
        // No file may stay open, whether the split was finished, stopped or failed.
        EXPECT_EQ(split.open, 0) << c.name;
        if (c.result == KM4F_Ok)
        {
            // Stopping is no error, so the part that was being written has to be a complete movie.
            EXPECT_TRUE(OpenMovie(split, split.parts.back().c_str())) << c.name;
        }
    }
}

// ---- a part beyond 4 GB: only small writes are kept, the samples in between are never looked at

struct SparseFiles
{
    struct File
    {
        // The bytes that were kept, by the position at which they were written. The size is held
        // apart from them, since it also counts what was dropped.
        std::map<uint64_t, std::string> pieces;
        uint64_t size = 0;
    };
    struct Handle
    {
        // The reference stays valid while other files are added, because std::map doesn't move its
        // elements. Each handle has a position of its own, so two handles on a file don't disturb
        // each other.
        File& file;
        uint64_t position;
    };
    std::map<std::string, File> files;
};

TEST(Mp4Split, HeaderOfAPartBeyondFourGigabytes)
{
    static constexpr auto at = [](void* handle) -> SparseFiles::Handle& {
        return *static_cast<SparseFiles::Handle*>(handle);
    };
    // The order is open, close, set position, get position, get size, read, write. They can't
    // capture anything, so the files come through the user pointer and the static helper above
    // turns a handle into its structure.
    static const KM4FIoCallbacks io = {[](const void* path, void** handle, uint32_t mode, void* user) -> KM4FError {
                                           auto& file =
                                               static_cast<SparseFiles*>(user)->files[static_cast<const char*>(path)];
                                           // Creating empties a file that exists. The lookup above
                                           // adds a name that it doesn't know, so opening for
                                           // reading doesn't fail here.
                                           if (mode == KM4FOpenCreate)
                                               file = {};
                                           *handle = new SparseFiles::Handle{file, 0};
                                           return KM4F_Ok;
                                       },
                                       [](void* handle, void*) -> KM4FError {
                                           // Only the handle goes; what was written stays in
                                           // SparseFiles for the next open.
                                           delete &at(handle);
                                           return KM4F_Ok;
                                       },
                                       [](void* handle, const uint64_t* position, void*) -> KM4FError {
                                           at(handle).position = *position;
                                           return KM4F_Ok;
                                       },
                                       [](void* handle, uint64_t* position, void*) -> KM4FError {
                                           *position = at(handle).position;
                                           return KM4F_Ok;
                                       },
                                       [](void* handle, uint64_t* size, void*) -> KM4FError {
                                           *size = at(handle).file.size;
                                           return KM4F_Ok;
                                       },
                                       [](void* handle, void* buffer, uint32_t count, void*) -> KM4FError {
                                           auto& [file, position] = at(handle);
                                           // Reads of 1 MB and more leave the buffer as it is and
                                           // just move on, since the bytes of such samples were
                                           // never kept. Smaller ones are put together from all
                                           // pieces that overlap them.
                                           if (count < 1 << 20)
                                               for (const auto& [start, piece] : file.pieces)
                                                   for (uint32_t i = 0; i < count; ++i)
                                                       if (position + i >= start && position + i < start + piece.size())
                                                           static_cast<char*>(buffer)[i] = piece[position + i - start];
                                           position += count;
                                           return KM4F_Ok;
                                       },
                                       [](void* handle, const void* buffer, uint32_t count, void*) -> KM4FError {
                                           auto& [file, position] = at(handle);
                                           // Same limit as for reading: headers are kept, samples
                                           // are dropped but still counted in the position and the
                                           // size.
                                           if (count < 1 << 20)
                                               file.pieces[position] =
                                                   std::string(static_cast<const char*>(buffer), count);
                                           position += count;
                                           // Writing may go back to fill in a header, so the size
                                           // must not shrink to the position.
                                           file.size = std::max(file.size, position);
                                           return KM4F_Ok;
                                       }};
    SparseFiles files;
    KM4FOpenParams params;
    MemoryFiles unused;
    // The other storage only serves to get the usual parameters; its callbacks and user pointer
    // are replaced before anything is opened.
    params = NewMovieParams(unused, "source");
    params.io = io;
    params.user = &files;
    MoviePtr movie = CreateMovie(params);
    const KM4FTrackParams video = AvcParams();
    const uint32_t id = KM4F_AddTrack(movie.get(), &video);
    // The last chunk starts just below the limit, and beyond it with the header in front.
    const std::string sample((64 << 20) - 4, 'x');
    // 64 samples of 64 MiB less 4 bytes take 4 GiB less 256 bytes. One more therefore starts below
    // the limit only as long as fewer than 256 bytes stand in front of the samples. Each is above
    // 1 MB, so the storage drops it.
    for (uint32_t i = 0; i < 66; ++i)
        ASSERT_EQ(Write(movie, id, sample, i * 512, 512), KM4F_Ok);
    ASSERT_EQ(KM4F_Close(movie.release()), KM4F_Ok);

    // Answers a question for the size with 5, the four letters and the zero, and otherwise fills
    // the buffer. One name is enough because the movie isn't divided.
    const auto name = [](void* buffer, uint32_t* size, void*) {
        if (size)
            *size = 5;
        else
            std::memcpy(buffer, "part", 5);
        return 1;
    };
    ASSERT_EQ(KM4F_Remux("source", name, nullptr, KM4FSplitNever, nullptr, 0, 0, 1, &io, &files), KM4F_Ok);
    const auto& part = files.files["part"];
    EXPECT_GT(part.size, uint64_t{4} << 30);
    EXPECT_EQ(part.pieces.at(0).substr(4, 4), "ftyp");
    // Puts the small writes at the start of the part together into one string, so that box names
    // can be searched for. Later pieces are laid over earlier ones where they overlap.
    std::string head;
    for (const auto& [position, piece] : part.pieces)
        if (position < 10000)
            head.resize(std::max<size_t>(head.size(), position + piece.size())),
                head.replace(position, piece.size(), piece);
    EXPECT_NE(head.find("moov"), std::string::npos);
    // The table with 64-bit chunk offsets, which is needed as soon as an offset doesn't fit into
    // 32 bits.
    EXPECT_NE(head.find("co64"), std::string::npos);
    // The same parameters open the part, so it is read through the sparse storage as well.
    params.path = "part";
    KM4FMovie* opened = nullptr;
    ASSERT_EQ(KM4F_Open(&opened, &params, KM4FOpenRead), KM4F_Ok);
    movie.reset(opened);
    EXPECT_EQ(SampleCount(KM4F_FindTrack(movie->root.get(), id)), 66u);
    // The samples begin 12 bytes behind the type of mdat: 4 for the type and 8 for the 64-bit size
    // that such a large box needs. As the offset is taken modulo 1000, this holds only while the
    // header ends within the first 1000 bytes.
    EXPECT_EQ(SampleTable(KM4F_FindTrack(movie->root.get(), id))->stco->entries[0] % 1000, head.find("mdat") + 12);
}

} // namespace
