// Movie fragments: each is folded into the sample tables of the tracks while the file is opened.
#include "Mp4/KM4FFields.h"
#include "Mp4/KM4FSchema.h"
#include "Mp4/KM4FTracks.h"

#include <algorithm>

namespace
{

// Flag bits that say which optional fields a tfhd or trun box holds, and at the end one bit of a
// sample's own flags. A set bit means that the field is in the file, so a wrong test shifts the
// fields read after it.
enum : uint32_t
{
    kTfhdBaseDataOffset = 0x01,
    kTfhdDescriptionIndex = 0x02,
    kTfhdDuration = 0x08,
    kTfhdSize = 0x10,
    kTfhdFlags = 0x20,
    // Has no field of its own in the box; it just moves the base to the start of the moof.
    kTfhdBaseIsMoof = 0x20000,

    kTrunDataOffset = 0x001,
    kTrunFirstFlags = 0x004,
    kTrunDuration = 0x100,
    kTrunSize = 0x200,
    kTrunFlags = 0x400,
    kTrunCompositionOffset = 0x800,

    kNonSyncSample = 0x10000,
};

// What the boxes of one moof hand on to each other. The two positions carry over from one traf to
// the next, while the defaults for samples are filled anew by each tfhd.
struct KM4FFragmentState
{
    uint64_t moofStart = 0;
    uint32_t trackId = 0;
    // Data offsets of runs are counted from here. It stays put while runs are read, whereas
    // dataPosition moves on behind each of them.
    uint64_t baseDataOffset = 0;
    uint64_t dataPosition = 0;
    uint32_t sampleDescriptionIndex = 0;
    uint32_t sampleDuration = 0;
    uint32_t sampleSize = 0;
    uint32_t sampleFlags = 0;
};

// Turns trex boxes into rows that FindTrackExtends looks up later, so fragments can be folded in
// only after this has run. A mehd replaces the duration in the movie header, and is dropped if no
// such header has been read yet.
KM4FError ParseMovieExtends(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace&, void* record)
{
    auto& mvex = *static_cast<KM4FMovieExtends*>(record);
    KM4FBoxWalker children(movie, header.end);
    for (KM4FBoxHeader box; children.Next(box);)
    {
        KM4FFieldReader io(movie, box.end);
        if (box.type == FourCC("mehd"))
        {
            KM4FFullBox head;
            uint64_t duration = 0;
            io.FullBox(head);
            io.Wide(head, duration);
            if (io.Good() && movie.root->moov->mvhd)
                movie.root->moov->mvhd->duration = duration;
        }
        else if (box.type == FourCC("trex"))
        {
            KM4FTrackExtends& track = mvex.tracks.emplace_back();
            io.FullBox(track);
            io.U32(track.trackId);
            io.U32(track.defaultSampleDescriptionIndex);
            io.U32(track.defaultSampleDuration);
            io.U32(track.defaultSampleSize);
            io.U32(track.defaultSampleFlags);
        }
        KM4F_TRY(io.Result());
    }
    return KM4F_Ok;
}

// Reads the track id first, since the trex row with the defaults is found by it. Without such a
// row the result is KM4F_Missing, which ends the parsing of the whole moof.
KM4FError ParseTrackFragmentHeader(KM4FMovie& movie, const KM4FBoxHeader& box, KM4FFragmentState& state)
{
    KM4FFieldReader io(movie, box.end);
    KM4FFullBox head;
    io.FullBox(head);
    io.U32(state.trackId);
    KM4F_TRY(io.Result());
    const KM4FTrackExtends* defaults = FindTrackExtends(movie.root->moov.get(), state.trackId);
    if (!defaults)
        return KM4F_Missing;
    // Some muxers list the times of the first fragment's sound in front, too.
    if (KM4FSampleTable* table = SampleTable(KM4F_FindTrack(movie.root.get(), state.trackId));
        table && table->stts && table->stsz && !table->stsz->sampleCount)
        table->stts->entries.clear();
    // An explicit base wins over the moof flag. With neither, both positions stay as the preceding
    // traf left them, or at the start of the moof for the first.
    if (head.flags & kTfhdBaseDataOffset)
    {
        io.U64(state.baseDataOffset);
        state.dataPosition = state.baseDataOffset;
    }
    else if (head.flags & kTfhdBaseIsMoof)
        state.baseDataOffset = state.dataPosition = state.moofStart;
    // Has to be called in the order in which the box stores the fields. A field whose bit is not
    // set takes the track's default and reads nothing.
    const auto field = [&](uint32_t flag, uint32_t& value, uint32_t fallback) {
        value = fallback;
        if (head.flags & flag)
            io.U32(value);
    };
    field(kTfhdDescriptionIndex, state.sampleDescriptionIndex, defaults->defaultSampleDescriptionIndex);
    field(kTfhdDuration, state.sampleDuration, defaults->defaultSampleDuration);
    field(kTfhdSize, state.sampleSize, defaults->defaultSampleSize);
    field(kTfhdFlags, state.sampleFlags, defaults->defaultSampleFlags);
    return io.Result();
}

// Samples of a run that are alike.
struct KM4FRunSamples
{
    uint32_t count;
    uint32_t duration;
    uint32_t size;
    uint32_t flags;
    uint32_t compositionOffset;
};

// Keeps the tables for times, sizes, sync samples and composition offsets in step; the caller must
// have checked that stts and stsz exist. The optional tables are made at the first sample that
// needs them: after 30 sync samples, a non-sync one creates stss, which then lists samples 1 to
// 30.
KM4FError AppendSamples(KM4FMovie& movie, KM4FTrack* track, const KM4FRunSamples& samples)
{
    KM4FSampleTable& table = *SampleTable(track);
    // Taken before stsz grows, because sample numbers count from 1 and the new samples start at
    // before + 1.
    const uint32_t before = table.stsz->sampleCount;
    AppendTimeToSample(table.stts.get(), samples.count, samples.duration);
    KM4F_TRY(AppendSampleSize(track, samples.size, samples.count));

    const auto markAsSync = [&](uint32_t first, uint32_t count) {
        for (uint32_t i = 0; i < count; ++i)
            AppendSyncSample(track, first + i);
    };
    const bool isSync = !(samples.flags & kNonSyncSample);
    if (!isSync && !table.stss)
    {
        // All samples so far were sync samples.
        KM4F_TRY(AddSampleTableChild(movie, track, KM4FBox_stss));
        markAsSync(1, before);
    }
    // While there is no stss, every sample counts as a sync sample and nothing needs to be listed.
    if (isSync && table.stss)
        markAsSync(before + 1, samples.count);
    if (samples.compositionOffset && !table.ctts)
    {
        // The samples so far were presented when they were decoded.
        KM4F_TRY(AddSampleTableChild(movie, track, KM4FBox_ctts));
        AppendTimeToSample(table.ctts.get(), before, 0);
    }
    // Once the table exists, samples with an offset of 0 need an entry too; otherwise later
    // offsets would fall on the wrong samples.
    if (table.ctts)
        AppendTimeToSample(table.ctts.get(), samples.count, samples.compositionOffset);
    return KM4F_Ok;
}

// Every run becomes a chunk.
KM4FError ParseTrackRun(KM4FMovie& movie, const KM4FBoxHeader& box, KM4FFragmentState& state)
{
    KM4FTrack* track = KM4F_FindTrack(movie.root.get(), state.trackId);
    if (!track)
        return KM4F_Missing;
    KM4FFieldReader io(movie, box.end);
    KM4FFullBox head;
    uint32_t count = 0;
    io.FullBox(head);
    io.U32(count);
    if (!io.Good() || !count)
        return io.Result();
    KM4FSampleTable* table = SampleTable(track);
    if (!table || !table->stts || !table->stsz || !table->stsc || !table->stco)
        return KM4F_Missing;

    if (head.flags & kTrunDataOffset)
    {
        int32_t offset = 0;
        io.U32(offset);
        // The offset is signed: with a base of 1000 and an offset of -200, the 64-bit sum wraps
        // round to 800. A run without an offset goes on where the run before it ended.
        state.dataPosition = state.baseDataOffset + static_cast<uint64_t>(int64_t{offset});
    }
    // Replaces the default for the first sample alone, and gives way in turn when the run has
    // flags for each sample.
    uint32_t firstFlags = state.sampleFlags;
    if (head.flags & kTrunFirstFlags)
        io.U32(firstFlags);
    // Bytes that one sample takes in the box: 8 with a duration and a size, 0 when everything
    // comes from the defaults.
    unsigned width = 0;
    for (const uint32_t flag : {kTrunDuration, kTrunSize, kTrunFlags, kTrunCompositionOffset})
        width += head.flags & flag ? 4 : 0;
    // A run without fields can claim billions of samples in a few bytes, which Fits is not asked
    // about. The running total of the movie is therefore held to the size of the file as well.
    movie.fragmentSamples += count;
    if ((width && !io.Fits(count, width)) || movie.fragmentSamples > movie.fileSize)
        return KM4F_Malformed;

    // Chunk numbers count from 1 and the offset is appended afterwards: with 5 chunks in stco,
    // this run becomes chunk 6. Swapping the two calls would number it 7.
    KM4F_TRY(AppendSampleToChunk(track, static_cast<uint32_t>(table->stco->entries.size() + 1), count,
                                 state.sampleDescriptionIndex));
    KM4F_TRY(AppendChunkOffset(track, state.dataPosition));
    table->packet = {}; // fragments count packets of frames, and may leave gaps
    uint64_t duration = 0;
    // With fields, a turn takes one sample. Without them, a run of 50 takes two turns: one for the
    // first sample, which may have flags of its own, and one for the other 49.
    for (uint32_t i = 0; i < count;)
    {
        // Without fields of their own, all samples but the first are alike.
        KM4FRunSamples samples{width || !i ? 1 : count - i, state.sampleDuration, state.sampleSize,
                               i ? state.sampleFlags : firstFlags, 0};
        if (head.flags & kTrunDuration)
            io.U32(samples.duration);
        if (head.flags & kTrunSize)
            io.U32(samples.size);
        if (head.flags & kTrunFlags)
            io.U32(samples.flags);
        if (head.flags & kTrunCompositionOffset)
            io.U32(samples.compositionOffset);
        // Checked before the append, so that a sample cut off by the end of the box does not reach
        // the tables.
        KM4F_TRY(io.Result());
        KM4F_TRY(AppendSamples(movie, track, samples));
        state.dataPosition += uint64_t{samples.size} * samples.count;
        duration += uint64_t{samples.duration} * samples.count;
        i += samples.count;
    }
    movie.isDamaged |= width && io.Remaining(); // more samples than were counted
    // Only a time that a tfdt has set is moved on. While there is none, PlaceFragment measures the
    // samples in the table instead.
    if (KM4FTrackExtends* extends = FindTrackExtends(movie.root->moov.get(), state.trackId);
        extends && extends->nextDecodeTime)
        *extends->nextDecodeTime += duration;
    return KM4F_Ok;
}

// A fragment may stand behind the end of the last: then that one's last sample lasts until here.
KM4FError PlaceFragment(KM4FMovie& movie, const KM4FBoxHeader& box, const KM4FFragmentState& state)
{
    KM4FFieldReader io(movie, box.end);
    KM4FFullBox head;
    uint64_t time = 0;
    io.FullBox(head);
    io.Wide(head, time);
    KM4F_TRY(io.Result());
    const KM4FTrack* track = KM4F_FindTrack(movie.root.get(), state.trackId);
    KM4FSampleTable* table = SampleTable(track);
    KM4FTrackExtends* extends = FindTrackExtends(movie.root->moov.get(), state.trackId);
    if (!table || !table->stts || !extends)
        return KM4F_Ok;
    auto& runs = table->stts->entries;
    // Runs without samples are dropped so that back() holds the track's last sample.
    while (!runs.empty() && !runs.back().sampleCount)
        runs.pop_back();
    if (runs.empty())
        table->decodeStart = time;
    else
    {
        const uint64_t end = extends->nextDecodeTime.value_or(MeasureSamples(track).decodeDuration);
        const uint32_t duration = runs.back().value;
        // The difference may be negative and wraps. If the last sample lasts 1000 and ends at
        // 90000, a fragment at 93000 stretches it to 4000 and one at 89500 shortens it to 500. At
        // 88000 the result wraps beyond 32 bits and the sample keeps its duration.
        if (const uint64_t now = duration + (time - end); time != end && now && now <= UINT32_MAX)
        {
            // The last sample leaves its run first, so that the others in that run keep their
            // duration.
            if (!--runs.back().sampleCount)
                runs.pop_back();
            AppendTimeToSample(table->stts.get(), 1, static_cast<uint32_t>(now));
        }
    }
    extends->nextDecodeTime = time;
    return KM4F_Ok;
}

// The tfhd names the track for the boxes behind it. Resetting the id keeps a tfdt or trun in front
// of the tfhd from being added to the track of the preceding traf.
KM4FError ParseTrackFragment(KM4FMovie& movie, const KM4FBoxHeader& header, KM4FFragmentState& state)
{
    KM4FBoxWalker children(movie, header.end);
    state.trackId = 0;
    for (KM4FBoxHeader box; children.Next(box);)
    {
        movie.isDamaged |= IsMisspelled(box.type, FourCC("trun")) || IsMisspelled(box.type, FourCC("tfdt"));
        if (box.type == FourCC("tfhd"))
            KM4F_TRY(ParseTrackFragmentHeader(movie, box, state));
        else if (box.type == FourCC("tfdt"))
            KM4F_TRY(PlaceFragment(movie, box, state));
        else if (box.type == FourCC("trun"))
            KM4F_TRY(ParseTrackRun(movie, box, state));
    }
    movie.isDamaged |= !children.IsAtEnd();
    return KM4F_Ok;
}

KM4FError ParseMovieFragment(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace&, void*)
{
    if (movie.mode == KM4FOpenScan)
        return KM4F_Ok;
    KM4FFragmentState state;
    // The first traf counts its offsets from the start of the moof unless its tfhd sets another
    // base.
    state.moofStart = state.baseDataOffset = state.dataPosition = header.start;
    KM4FBoxWalker children(movie, header.end);
    for (KM4FBoxHeader box; children.Next(box);)
    {
        movie.isDamaged |= IsMisspelled(box.type, FourCC("traf"));
        if (box.type != FourCC("traf"))
            continue;
        KM4F_TRY(ParseTrackFragment(movie, box, state));
        state.baseDataOffset = state.dataPosition; // the next track's data follows, unless it says otherwise
    }
    movie.isDamaged |= !children.IsAtEnd();
    return KM4F_Ok;
}

// The regions between media data are what an update may write to.
KM4FError ParseMediaData(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace&, void*)
{
    if (movie.mode != KM4FOpenUpdate || movie.freeRegions.empty())
        return KM4F_Ok;
    // The last region is cut off where the media data starts and a new one is opened behind it.
    // For media data from 4000 to 9000, the last region ends at 4000 and the next begins at 9000;
    // its end is set when more media data follows.
    KM4FBoxHeader& last = movie.freeRegions.back();
    last.end = header.start;
    last.size = last.end - last.start;
    KM4FBoxHeader next;
    SetBoxHeader(&next, FourCC("free"), nullptr, header.end, 0, 0);
    movie.freeRegions.push_back(next);
    return KM4F_Ok;
}

} // namespace

constinit const KM4FBoxFunctions KM4FMvexBox = {nullptr, ParseMovieExtends, nullptr, nullptr};
constinit const KM4FBoxFunctions KM4FMoofBox = {nullptr, ParseMovieFragment, nullptr, nullptr};
constinit const KM4FBoxFunctions KM4FMdatBox = {nullptr, ParseMediaData, nullptr, nullptr};

// Gives the first row with this id, or null when there is no moov, no mvex or no such row. The
// pointer leads into the list of mvex, so changes to nextDecodeTime stay there for the next
// fragment.
KM4FTrackExtends* FindTrackExtends(const KM4FMoov* moov, uint32_t trackId)
{
    if (!moov || !moov->mvex)
        return nullptr;
    const auto track = std::ranges::find(moov->mvex->tracks, trackId, &KM4FTrackExtends::trackId);
    return track == moov->mvex->tracks.end() ? nullptr : &*track;
}
