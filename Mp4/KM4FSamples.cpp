// Reading samples one after the other, and writing them.
#include "Mp4/KM4FConfig.h"
#include "Mp4/KM4FTracks.h"

#include <algorithm>

namespace
{

// Returns null both when the track is absent and when it has no read cursor, so callers test one
// pointer and answer KM4F_Missing for either.
KM4FTrack* TrackWithCursor(KM4FMovie* movie, uint32_t trackId)
{
    KM4FTrack* track = KM4F_FindTrack(movie->root.get(), trackId);
    return track && track->cursor ? track : nullptr;
}

// How the edit list moves a track against the movie: an empty stretch first, and media that is passed over.
struct KM4FTimeMap
{
    // Counted in media time units, not movie units: KM4F_SeekSample rescales it when it fills the
    // map, so it can be added to and subtracted from decode times directly.
    uint64_t delay;
    uint64_t mediaStart;
};

// Turns a presentation time into a one-based sample number. With a delay of 100 and a mediaStart
// of 40, time 150 becomes media time 90, while a time inside the empty stretch, such as 60, gives
// sample 1.
uint32_t SampleForTime(const KM4FTrack* track, const KM4FTimeMap& map, uint64_t time)
{
    if (time < map.delay)
        return 1;
    const uint64_t target = time + map.mediaStart - map.delay;
    const KM4FSampleTable& table = *SampleTable(track);
    // With a ctts table the shift is subtracted with its sign, so a negative one moves the target
    // later. Without the table a negative shift counts as 0, and the subtraction stops at 0
    // instead of wrapping.
    const int64_t shift = table.compositionShift;
    if (table.ctts)
        return SampleAtCompositionTime(track, static_cast<int64_t>(target - static_cast<uint64_t>(shift)));
    return SampleAtTime(track, target - std::min(target, static_cast<uint64_t>(std::max<int64_t>(shift, 0))));
}

// Fills in the cursor's table positions and file offset from its sampleNumber alone. That must
// already lie between 1 and the sample count, because the size loop below indexes with it. The
// time is left to the caller.
KM4FError LocateSample(const KM4FTrack* track, KM4FTrackReadIndex& cursor)
{
    const KM4FSampleTable& table = *SampleTable(track);
    const uint32_t number = cursor.sampleNumber;
    uint32_t first = 0;
    KM4F_TRY(LocateSampleInChunks(track, number, &cursor.stscEntry, &cursor.chunkIndex, &cursor.indexInChunk, &first));
    KM4F_TRY(LocateSampleInTimeTable(table.stts.get(), number, &cursor.sttsRun, &cursor.positionInSttsRun));
    cursor.cttsRun = cursor.positionInCttsRun = 0;
    if (table.ctts)
        KM4F_TRY(LocateSampleInTimeTable(table.ctts.get(), number, &cursor.cttsRun, &cursor.positionInCttsRun));
    // Holds the index of the next sync sample at or after this one, not the previous one.
    // DescribeSample relies on that when it compares the entry with the sample number.
    cursor.syncIndex = table.stss ? SyncSampleIndex(track, FindSyncForward(track, number)) : 0;
    // The chunk index comes from the stsc runs, which may describe more chunks than stco lists, so
    // it is checked before it is used as an index.
    if (cursor.chunkIndex >= table.stco->entries.size())
        return KM4F_Malformed;
    cursor.offset = table.stco->entries[cursor.chunkIndex];
    // An empty list means that the samples share one size, so the distance into the chunk is a
    // product. Otherwise the sizes of the samples before this one in its chunk are added: with
    // first 5 and number 7, entries 4 and 5, which are samples 5 and 6.
    const auto& sizes = table.stsz->entries;
    if (sizes.empty())
        cursor.offset += uint64_t{table.stsz->sampleSize} * cursor.indexInChunk;
    else
        for (uint32_t i = first - 1; i < number - 1; ++i)
            cursor.offset += sizes[i];
    return KM4F_Ok;
}

// The next position in a run table. A table that covers too few samples goes on with its last run.
void StepRun(const std::vector<KM4FRun>& runs, uint32_t& run, uint32_t& position)
{
    // With run counts 2, 0, 3 and the cursor on the second sample of run 0, the step lands on run
    // 2 at position 0, since runs without samples are passed over.
    if (++position < runs[run].sampleCount)
        return;
    const uint32_t last = run;
    position = 0;
    while (++run < runs.size())
        if (runs[run].sampleCount)
            return;
    run = last;
}

// An update that appends to a track that has samples goes on from the last of them.
void ResumeTrack(KM4FTrack* track)
{
    KM4FTrackWriteState& state = track->write;
    KM4FSampleTable& table = *SampleTable(track);
    // Measured before the run table is shortened below, since the total has to include the last
    // sample's duration.
    const KM4FCompositionSpan span = MeasureSamples(track);
    auto& runs = table.stts->entries;
    // Trailing runs without samples would hide the last sample's real duration from back().
    while (!runs.empty() && !runs.back().sampleCount)
        runs.pop_back();
    state.resumed = true;
    if (runs.empty())
        return;
    // The duration of the last sample is known again when the next one comes.
    state.lastDuration = runs.back().value;
    // Three samples of duration 10 give a total of 30, so the last one starts at 20.
    state.lastDecodeTime = span.decodeDuration - state.lastDuration;
    // The time table now covers one sample fewer than the size table. WriteSample keeps the same
    // state between calls, so its next delta fills the gap.
    --runs.back().sampleCount;
    if (!runs.back().sampleCount)
        runs.pop_back();
    state.minCompositionTime = static_cast<uint64_t>(span.smallest);
    state.maxCompositionTime = state.secondMaxCompositionTime = static_cast<uint64_t>(span.largest);
    state.durationOfMax = span.durationOfLargest;
}

KM4FError BeginMediaData(KM4FMovie& movie)
{
    KM4FBoxHeader header;
    // The 16 bytes cover the box header together with its 64-bit size field.
    SetBoxHeader(&header, FourCC("mdat"), nullptr, 0, 0, movie.expectedMediaSize + 16);
    KM4F_TRY(BeginBox(&movie, &header));
    if (header.size <= UINT32_MAX)
        KM4F_TRY(WriteU64BE(&movie, 0)); // becomes the size if the box outgrows 32 bits
    // Stored only after the writes above succeeded. WriteSample looks at this type to tell whether
    // the media box is already open.
    movie.mediaData = header;
    return KM4F_Ok;
}

// Keeps the running extremes of composition time. Times 0, 30, 10, 20 end with a minimum of 0, a
// maximum of 30 and a second maximum of 20. A time equal to the maximum raises only the second
// one.
void NoteSample(KM4FTrackWriteState& state, const KM4FWriteSample& sample, bool isFirst)
{
    const uint64_t time = sample.decodeTime + sample.compositionOffset;
    if (isFirst)
    {
        state.firstDecodeTime = sample.decodeTime;
        state.minCompositionTime = state.secondMaxCompositionTime = state.maxCompositionTime = time;
        state.durationOfMax = sample.duration;
    }
    else if (time > state.maxCompositionTime)
    {
        state.secondMaxCompositionTime = state.maxCompositionTime;
        state.maxCompositionTime = time;
        state.durationOfMax = sample.duration;
    }
    else
        state.secondMaxCompositionTime = std::max(state.secondMaxCompositionTime, time);
    state.minCompositionTime = std::min(state.minCompositionTime, time);
    state.lastDecodeTime = sample.decodeTime;
    state.lastDuration = sample.duration;
}

// Adds one sample to the track's tables and its bytes to the media box. Its own duration does not
// go into the time table yet: that entry is written when the next sample's decode time is known.
KM4FError WriteSample(KM4FMovie& movie, KM4FTrack* track, const KM4FWriteSample& sample)
{
    KM4FSampleTable* table = SampleTable(track);
    if (!table || !table->stts || !table->stsz || !table->stsc || !table->stco)
        return KM4F_Missing;
    KM4FTrackWriteState& state = track->write;
    const uint32_t before = table->stsz->sampleCount;
    const bool isNew = !before;
    if (!isNew && !state.hasSamples && movie.mode == KM4FOpenUpdate && !state.resumed)
        ResumeTrack(track);
    // Equal decode times are accepted, earlier ones are not, which keeps the unsigned delta below
    // from wrapping. ResumeTrack has to run first, as it supplies lastDecodeTime for a track from
    // an existing file.
    if (!isNew && sample.decodeTime < state.lastDecodeTime)
        return KM4F_WrongState;
    // The box has to be open before Tell is used for a chunk offset, or that offset would point at
    // the box header.
    if (movie.mediaData.type != FourCC("mdat"))
        KM4F_TRY(BeginMediaData(movie));

    // A chunk holds samples of one track, so a change of track ends it just as reaching
    // samplesPerChunk does.
    const uint32_t trackId = track->tkhd->trackId;
    if (trackId != movie.chunkTrackId || movie.chunkSamples >= movie.samplesPerChunk)
    {
        // Closing comes before the new offset is appended, because CloseChunk takes the old
        // chunk's number from the count of offsets in stco.
        KM4F_TRY(CloseChunk(movie));
        KM4F_TRY(AppendChunkOffset(track, Tell(&movie)));
        movie.chunkTrackId = trackId;
        state.hasSamples = true;
    }
    if (isNew)
    {
        const KM4FMovieHeader* mvhd = movie.root->moov->mvhd.get();
        const KM4FMediaHeader* mdhd = MediaHeader(track);
        if (!mvhd || !mdhd)
            return KM4F_Missing;
        // A first sample that starts later than 0 is expressed in movie units: decode time 48000
        // at timescale 48000 becomes 1000 in a movie with timescale 1000.
        ShowMedia(track, Rescale(sample.decodeTime, mdhd->timescale, mvhd->timescale), 0);
        const KM4FAudioSampleEntry* entry = AudioEntry(track);
        state.pcmMode = table->packet.frames || (entry && entry->fourcc == FourCC("twos") && !entry->isVerbatim);
    }
    else
    {
        // This is the duration of the previous sample. In pcmMode a delta of 1024 is entered as
        // 1024 samples lasting 1 each, otherwise as one sample lasting 1024.
        const auto delta = static_cast<uint32_t>(sample.decodeTime - state.lastDecodeTime);
        AppendTimeToSample(table->stts.get(), state.pcmMode ? delta : 1, state.pcmMode ? 1 : delta);
    }
    // Must follow the delta above, since it overwrites lastDecodeTime with this sample's time.
    NoteSample(state, sample, isNew);

    // Uncompressed sound counts every audio frame as a sample. That its size is 1 means what the entry says.
    const uint32_t count = state.pcmMode ? sample.duration : 1;
    // With packet.frames set, 4096 bytes lasting 1024 are entered as 1024 samples of 4 bytes. The
    // test for a nonzero count keeps the remainder from dividing by zero.
    const bool hasFrameSize = table->packet.frames && count && sample.size % count == 0;
    KM4F_TRY(AppendSampleSize(track, hasFrameSize ? sample.size / count : state.pcmMode ? 1 : sample.size, count));
    if (sample.flags & 1 && table->stss)
        KM4F_TRY(AppendSyncSample(track, before + 1));
    // The ctts table appears only with the first nonzero offset, and the earlier samples then get
    // an offset of 0. If the fifth sample brings 512, the table reads 4 times 0, then once 512.
    if (sample.compositionOffset && !table->ctts)
    {
        KM4F_TRY(AddSampleTableChild(movie, track, KM4FBox_ctts));
        AppendTimeToSample(table->ctts.get(), before, 0);
    }
    if (table->ctts)
        AppendTimeToSample(table->ctts.get(), count, sample.compositionOffset);
    if (sample.size)
        KM4F_TRY(WriteBytes(&movie, sample.data, sample.size));
    // In pcmMode this counts audio frames, so samplesPerChunk is a limit in frames there.
    movie.chunkSamples += count;
    return KM4F_Ok;
}

} // namespace

// Places the track's read cursor for KM4F_ReadSample. The caller's index is zero-based, while
// sample numbers inside are one-based. The index, time and offset are written back only on
// success.
KM4FError KM4F_SeekSample(KM4FMovie* movie, uint32_t trackId, uint32_t mode, uint32_t* index, uint64_t* time,
                          uint32_t sync, uint32_t forward, uint64_t* offset)
{
    if (!movie || !index || !time)
        return KM4F_BadArgument;
    KM4FTrack* track = TrackWithCursor(movie, trackId);
    const KM4FMediaHeader* mdhd = MediaHeader(track);
    const KM4FSampleTable* table = SampleTable(track);
    if (!track || !track->moov->mvhd || !mdhd || !table || !table->stts)
        return KM4F_Missing;
    const KM4FTimeMap map{
        track->moov->mvhd->timescale ? Rescale(InitialDelay(track), track->moov->mvhd->timescale, mdhd->timescale) : 0,
        FirstMediaTime(track)};
    uint32_t number = 0;
    if (mode == KM4FSeekByIndex)
        number = *index + 1;
    else if (mode == KM4FSeekByTime)
        number = SampleForTime(track, map, *time);
    else
        return KM4F_BadArgument;
    if (sync)
        number = forward ? FindSyncForward(track, number) : FindSyncBackward(track, number);

    KM4FTrackReadIndex cursor;
    cursor.sampleNumber = number;
    cursor.sampleCount = SampleCount(track);
    // The out-of-range position is stored as well, so a read that follows a failed seek reports
    // KM4F_End instead of continuing from the old place.
    if (!number || number > cursor.sampleCount)
    {
        *track->cursor = cursor;
        return KM4F_End;
    }
    if (!table->stsc || !table->stco || !table->stsz)
        return KM4F_Missing;
    cursor.time = SampleDecodeTime(track, number);
    // The subtraction may wrap below 0 when mediaStart is less than delay, but adding the delay
    // brings it back: time 0, mediaStart 10 and delay 30 give 20.
    if (map.mediaStart < map.delay || (!table->ctts && map.mediaStart < cursor.time))
        cursor.time -= map.mediaStart;
    cursor.time += map.delay;
    if (const KM4FError result = LocateSample(track, cursor))
    {
        *track->cursor = {}; // at no sample
        return result;
    }
    *track->cursor = cursor;
    *index = number - 1;
    *time = cursor.time;
    if (offset)
        *offset = cursor.offset;
    return KM4F_Ok;
}

// Reads the tables at the cursor without moving it, so a failed read can be tried again from the
// same sample.
KM4FError DescribeSample(const KM4FTrack* track, const KM4FTrackReadIndex& cursor, KM4FReadSample& sample)
{
    const KM4FSampleTable* table = SampleTable(track);
    if (!table || !table->stts || !table->stsz || !table->stsc || !table->stco)
        return KM4F_Missing;
    if (!cursor.sampleNumber || cursor.sampleNumber > cursor.sampleCount)
        return KM4F_End;
    // Tables that describe fewer samples than there are sizes.
    if (cursor.sttsRun >= table->stts->entries.size() || cursor.stscEntry >= table->stsc->entries.size() ||
        cursor.chunkIndex >= table->stco->entries.size() ||
        (table->ctts && cursor.cttsRun >= table->ctts->entries.size()))
        return KM4F_Malformed;
    sample.size = SampleSize(table->stsz.get(), cursor.sampleNumber - 1);
    sample.index = cursor.sampleNumber - 1;
    sample.time = cursor.time;
    sample.duration = table->stts->entries[cursor.sttsRun].value;
    sample.sampleDescriptionIndex = table->stsc->entries[cursor.stscEntry].sampleDescriptionIndex;
    sample.compositionOffset = table->ctts ? table->ctts->entries[cursor.cttsRun].value : 0;
    const auto* sync = table->stss ? &table->stss->entries : nullptr;
    // Without an stss table every sample is a sync sample. With entries 1 and 11, sample 5 has
    // syncIndex 1, and 11 differs from 5, so it is not one.
    sample.isSync = !sync || (cursor.syncIndex < sync->size() && (*sync)[cursor.syncIndex] == cursor.sampleNumber);
    return KM4F_Ok;
}

// Moves every table position on by one sample, which avoids a fresh search for each read. The
// sample passed in must be the one DescribeSample filled at this cursor, as its size, duration and
// sync flag drive the steps.
void Advance(const KM4FTrack* track, KM4FTrackReadIndex& cursor, const KM4FReadSample& sample)
{
    // After the last sample only the number moves, to one past the count, which DescribeSample
    // reports as KM4F_End.
    if (++cursor.sampleNumber > cursor.sampleCount)
        return;
    const KM4FSampleTable& table = *SampleTable(track);
    const auto& chunkRuns = table.stsc->entries;
    cursor.offset += sample.size;
    if (++cursor.indexInChunk >= chunkRuns[cursor.stscEntry].samplesPerChunk)
    {
        cursor.indexInChunk = 0;
        if (++cursor.chunkIndex < table.stco->entries.size())
            cursor.offset = table.stco->entries[cursor.chunkIndex];
        // firstChunk is one-based and chunkIndex zero-based. With runs starting at chunks 1 and 3,
        // moving to index 2 means chunk 3, so the second run takes over.
        if (cursor.stscEntry + 1 < chunkRuns.size() &&
            chunkRuns[cursor.stscEntry + 1].firstChunk <= cursor.chunkIndex + 1)
            ++cursor.stscEntry;
    }
    cursor.time += sample.duration;
    StepRun(table.stts->entries, cursor.sttsRun, cursor.positionInSttsRun);
    if (table.ctts)
        StepRun(table.ctts->entries, cursor.cttsRun, cursor.positionInCttsRun);
    // The index stays on the last entry once that is reached, and later samples no longer match
    // it.
    if (table.stss && sample.isSync && cursor.syncIndex + 1 < table.stss->entries.size())
        ++cursor.syncIndex;
}

KM4FError KM4F_ReadSample(KM4FMovie* movie, uint32_t trackId, KM4FReadSample* sample)
{
    if (!movie || !sample)
        return KM4F_BadArgument;
    const KM4FTrack* track = TrackWithCursor(movie, trackId);
    if (!track)
        return KM4F_Missing;
    KM4FTrackReadIndex& cursor = *track->cursor;
    KM4F_TRY(DescribeSample(track, cursor, *sample));
    // The size is already filled in and the cursor has not moved, so the caller can supply a
    // larger buffer and call again.
    if (sample->size > sample->capacity)
        return KM4F_OutOfMemory;
    if (sample->size)
    {
        // Comparing with the space left after the offset avoids a sum that could overflow.
        if (cursor.offset > movie->fileSize || sample->size > movie->fileSize - cursor.offset)
            return KM4F_IoError;
        KM4F_TRY(Seek(movie, cursor.offset));
        KM4F_TRY(ReadBytes(movie, sample->buffer, sample->size));
    }
    Advance(track, cursor, *sample);
    return KM4F_Ok;
}

// Enters the open chunk in stsc, which has a new run only where the sample count changes: chunks
// of 10, 10 and 4 samples give runs starting at chunks 1 and 3. With no open chunk it only resets
// the two fields.
KM4FError CloseChunk(KM4FMovie& movie)
{
    if (movie.chunkTrackId && movie.chunkSamples)
    {
        KM4FTrack* track = KM4F_FindTrack(movie.root.get(), movie.chunkTrackId);
        const KM4FSampleTable* table = SampleTable(track);
        if (!table || !table->stsc || !table->stco)
            return KM4F_Missing;
        const auto& runs = table->stsc->entries;
        if (runs.empty() || runs.back().samplesPerChunk != movie.chunkSamples ||
            runs.back().sampleDescriptionIndex != 1)
            KM4F_TRY(
                AppendSampleToChunk(track, static_cast<uint32_t>(table->stco->entries.size()), movie.chunkSamples, 1));
    }
    movie.chunkTrackId = 0;
    movie.chunkSamples = 0;
    return KM4F_Ok;
}

// The data pointer is required even for a sample of size 0, which adds table entries but no bytes.
KM4FError KM4F_WriteSample(KM4FMovie* movie, uint32_t trackId, const KM4FWriteSample* sample)
{
    if (!movie || !trackId || !sample || !sample->data)
        return KM4F_BadArgument;
    if ((movie->mode != KM4FOpenCreate && movie->mode != KM4FOpenUpdate) || movie->finalized)
        return KM4F_WrongState;
    KM4FTrack* track = KM4F_FindTrack(movie->root.get(), trackId);
    if (!track)
        return KM4F_Missing;
    return WithoutExceptions([&] { return WriteSample(*movie, track, *sample); });
}
