// The sample tables of a track. Files give their sizes, so everything here walks runs, never samples.
#include "Mp4/KM4FConfig.h"
#include "Mp4/KM4FFields.h"
#include "Mp4/KM4FSchema.h"

#include <algorithm>

// Reads, writes, extends and searches the tables that tell when a track's samples play, how large
// they are, in which chunk they lie and where decoding can start. One Fields template per table
// serves both parsing and writing, and the box constants hand these functions to the generic box
// code. Parsing and the Append functions fill the same run lists and arrays in KM4FSampleTable,
// which the lookups then search. Two values link distant steps: compositionShift remembers how far
// composition offsets were moved, so that writing can undo it, and packet marks sound whose chunks
// were turned into single samples. ExpandPcmSampleTables has to run before DivideSoundChunks,
// which does nothing without that packet.
KM4FSampleTable::KM4FSampleTable() = default;
KM4FSampleTable::~KM4FSampleTable() = default;

// Io is either a reader or a writer, and the same calls in the same order serve both, so a change
// here alters what is read and what is written together.
template <class Io> static void Fields(Io& io, KM4FTimeToSampleTable& r)
{
    io.FullBox(r);
    io.Table(r.entries, 8, [](auto& entry, KM4FRun& run) {
        entry.U32(run.sampleCount);
        entry.U32(run.value);
    });
}

// The parent in io.place has to be the sample table that owns this record, because the shift is
// kept there and not in the record.
template <class Io> static void Fields(Io& io, KM4FCompositionOffsetTable& r)
{
    // Offsets that were lifted when the file was read go back as they were.
    const auto& table = *static_cast<KM4FSampleTable*>(io.place.parent);
    // Cut to 32 bits so that the sum below wraps like a signed one: with a shift of -512, a 512 in
    // memory is written as 0 and a 0 as -512.
    const auto shift = static_cast<uint32_t>(Io::reading ? 0 : table.compositionShift);
    io.FullBox(r);
    io.Table(r.entries, 8, [shift](auto& entry, KM4FRun& run) {
        // A local copy, so that writing leaves the lifted value in memory as it is; the result is
        // stored back only when reading.
        uint32_t offset = run.value + shift;
        entry.U32(run.sampleCount);
        entry.U32(offset);
        if constexpr (std::remove_reference_t<decltype(entry)>::reading)
            run.value = offset;
    });
}

template <class Io> static void Fields(Io& io, KM4FSampleToChunkTable& r)
{
    io.FullBox(r);
    io.Table(r.entries, 12, [](auto& entry, KM4FChunkRun& run) {
        entry.U32(run.firstChunk);
        entry.U32(run.samplesPerChunk);
        entry.U32(run.sampleDescriptionIndex);
    });
}

template <class Io> static void Fields(Io& io, KM4FSampleSizeTable& r)
{
    io.FullBox(r);
    io.U32(r.sampleSize);
    io.U32(r.sampleCount);
    // A common size other than zero means that no array follows, in the file as well as in memory.
    if (r.sampleSize)
        return;
    if constexpr (!Io::reading)
        r.entries.resize(r.sampleCount); // samples that are all empty have no array in memory
    io.Entries(r.entries, r.sampleCount, 4, [](auto& entry, uint32_t& size) { entry.U32(size); });
}

// Shared by stco and co64, which differ only in the width of an entry. The caller picks the width,
// and when writing it has to agree with the box type chosen in WriteSampleTable.
template <class Io> static void ChunkOffsets(Io& io, KM4FChunkOffsetTable& r, bool isLarge)
{
    io.FullBox(r);
    io.Table(r.entries, isLarge ? 8 : 4, [isLarge](auto& entry, uint64_t& offset) {
        if (isLarge)
            entry.U64(offset);
        else
            entry.U32(offset);
    });
    // Kept beside the entries so that the choice between 4 and 8 bytes needs no walk over them.
    // Code that changes entries has to keep it up to date, as AppendChunkOffset does.
    if constexpr (Io::reading)
        r.largest = r.entries.empty() ? 0 : std::ranges::max(r.entries);
}

template <class Io> static void Fields(Io& io, KM4FChunkOffsetTable& r)
{
    // A box read through this function has 4-byte entries. A writer uses 8 bytes as soon as one
    // offset exceeds 32 bits, by the same test as NeedsLargeChunkOffsets.
    ChunkOffsets(io, r, !Io::reading && r.largest > UINT32_MAX);
}

template <class Io> static void Fields(Io& io, KM4FSyncSampleTable& r)
{
    io.FullBox(r);
    io.Table(r.entries, 4, [](auto& entry, uint32_t& number) { entry.U32(number); });
}

// A header scan leaves the tables alone.
template <class Record> static constexpr KM4FBoxFunctions TableBox()
{
    KM4FBoxFunctions functions = KM4FDescribedBox<Record>::Functions();
    // Replaces parse alone; the other functions stay those of the described box.
    functions.parse = [](KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace& place, void* record) {
        return movie.mode == KM4FOpenScan ? KM4F_Ok : KM4FDescribedBox<Record>::Parse(movie, header, place, record);
    };
    return functions;
}

// Fills the same record type as stco, so later code need not know which of the two boxes the file
// had.
static KM4FError ParseCo64(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace& place, void* record)
{
    KM4FFieldReader io(movie, header.end, place);
    ChunkOffsets(io, *static_cast<KM4FChunkOffsetTable*>(record), true);
    return io.Result();
}

// Unpacks sizes of 4, 8 or 16 bits into the 32-bit array that stsz uses, so that lookups and
// writing know a single form. Another field size is malformed, and a count of zero ends early
// without looking at the field size.
static KM4FError ParseStz2(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace& place, void* record)
{
    auto& table = *static_cast<KM4FSampleSizeTable*>(record);
    KM4FFieldReader io(movie, header.end, place);
    uint8_t fieldSize = 0;
    uint32_t count = 0;
    io.FullBox(table);
    io.Zeros(3);
    io.U8(fieldSize);
    io.U32(count);
    if (!io.Good() || !count)
        return io.Result();
    if (fieldSize == 4)
    {
        std::vector<uint8_t> packed;
        // Two samples share a byte and an odd count still takes a whole last one: 5 samples need
        // (5 + 1) / 2 = 3 bytes. The count is widened first so that adding 1 cannot wrap.
        io.Bytes(packed, (uint64_t{count} + 1) / 2);
        if (!io.Good())
            return io.Result();
        table.entries.resize(count);
        // The high four bits come first: a byte 0x3A holds size 3 for the even index and 10 for
        // the odd one after it.
        for (uint32_t i = 0; i < count; ++i)
            table.entries[i] = i & 1 ? packed[i / 2] & 15 : packed[i / 2] >> 4;
    }
    else if (fieldSize == 8)
        io.Entries(table.entries, count, 1, [](auto& entry, uint32_t& size) { entry.U8(size); });
    else if (fieldSize == 16)
        io.Entries(table.entries, count, 2, [](auto& entry, uint32_t& size) { entry.U16(size); });
    else
        io.Fail(KM4F_Malformed);
    table.sampleSize = 0;
    // Taken from the array and not from the count in the file, so that after a failed read the two
    // still agree and SampleSize stays within the array.
    table.sampleCount = static_cast<uint32_t>(table.entries.size());
    return io.Result();
}

static KM4FError ParseSampleTable(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace& place, void*)
{
    KM4F_TRY(ParseChildren(movie, header, place.track, KM4FStblChildren));
    if (movie.mode == KM4FOpenScan)
        return KM4F_Ok;
    // Needs the children of stbl to be read already, as it rebuilds stts, stsz and stsc from one
    // another and from stco.
    KM4F_TRY(ExpandPcmSampleTables(movie, place.track));
    // Bounds the count that later code works with. It has to follow the expansion, since
    // compressed sound can have more frames than bytes: ima4 packs 64 frames into 34 bytes per
    // channel.
    return SampleCount(place.track) > movie.fileSize ? KM4F_Malformed : KM4F_Ok;
}

// Writes stco or co64 and then stss by hand after the other children, because the type of the
// chunk offset box is known only from the offsets themselves.
static KM4FError WriteSampleTable(KM4FMovie& movie, const KM4FPlace& place, void* record)
{
    auto& table = *static_cast<KM4FSampleTable*>(record);
    // The children's place names this table as their parent, not the parent of stbl.
    const KM4FPlace inside{place.track, record};
    KM4F_TRY(WriteChildren(movie, place.track, KM4FStblChildren));
    // Size and Write get the same place and record, so the size announced in the header belongs to
    // the content that follows.
    const auto box = [&](uint32_t type, auto& child) {
        using Box = KM4FDescribedBox<std::remove_reference_t<decltype(child)>>;
        return WriteBox(movie, type, nullptr, Box::Size(movie, inside, &child),
                        [&] { return Box::Write(movie, inside, &child); });
    };
    if (!table.stco)
        return KM4F_Missing;
    // Type and entry width both follow from largest; if one of the tests changed alone, a box
    // would hold entries of the wrong width.
    KM4F_TRY(box(NeedsLargeChunkOffsets(place.track) ? FourCC("co64") : FourCC("stco"), *table.stco));
    return table.stss ? box(FourCC("stss"), *table.stss) : KM4F_Ok;
}

constinit const KM4FBoxFunctions KM4FSttsBox = TableBox<KM4FTimeToSampleTable>();
constinit const KM4FBoxFunctions KM4FCttsBox = TableBox<KM4FCompositionOffsetTable>();
constinit const KM4FBoxFunctions KM4FStscBox = TableBox<KM4FSampleToChunkTable>();
constinit const KM4FBoxFunctions KM4FStszBox = TableBox<KM4FSampleSizeTable>();
// Has a parse function but none for writing or size: sizes read from stz2 go out as stsz. The same
// holds for co64 below, which WriteSampleTable brings back when the offsets need it.
constinit const KM4FBoxFunctions KM4FStz2Box = {nullptr, ParseStz2, nullptr, nullptr};
constinit const KM4FBoxFunctions KM4FStcoBox = TableBox<KM4FChunkOffsetTable>().WrittenByParent();
constinit const KM4FBoxFunctions KM4FCo64Box = {nullptr, ParseCo64, nullptr, nullptr};
constinit const KM4FBoxFunctions KM4FStssBox = TableBox<KM4FSyncSampleTable>().WrittenByParent();
constinit const KM4FBoxFunctions KM4FStblBox = {
    nullptr, ParseSampleTable, WriteSampleTable,
    [](KM4FMovie& movie, const KM4FPlace& place, void*) { return ChildrenSize(movie, place.track, KM4FStblChildren); }};

KM4FError AddSampleTableChild(KM4FMovie& movie, KM4FTrack* track, uint32_t id)
{
    return CreateChildBox(movie, track, KM4FStblChildren, id);
}

KM4FError RemoveSampleTableChild(KM4FMovie& movie, KM4FTrack* track, uint32_t id)
{
    return DestroyChildBox(movie, track, KM4FStblChildren, id);
}

// ---- appending

KM4FError AppendTimeToSample(KM4FRunTable* table, uint32_t count, uint32_t value)
{
    if (!table)
        return KM4F_BadArgument;
    if (!count)
        return KM4F_Ok;
    if (!table->entries.empty())
    {
        KM4FRun& last = table->entries.back();
        // Written as a subtraction because the sum of the two counts could wrap; a run that would
        // overflow is followed by a new one with the same value.
        if (last.value == value && count <= UINT32_MAX - last.sampleCount)
        {
            last.sampleCount += count;
            return KM4F_Ok;
        }
    }
    table->entries.push_back({count, value});
    return KM4F_Ok;
}

// Adds an entry as given, without merging it or checking its order. Callers pass one only where a
// chunk differs from the chunk before, with firstChunk counted from 1.
KM4FError AppendSampleToChunk(KM4FTrack* track, uint32_t firstChunk, uint32_t samplesPerChunk,
                              uint32_t sampleDescriptionIndex)
{
    const KM4FSampleTable* table = SampleTable(track);
    if (!table || !table->stsc)
        return KM4F_Missing;
    table->stsc->entries.push_back({firstChunk, samplesPerChunk, sampleDescriptionIndex});
    return KM4F_Ok;
}

// Keeps the sizes in one of two forms: a common sampleSize with no array, or an array with
// sampleSize zero. In both, sampleCount is the number of samples, and a sum beyond 32 bits is
// refused before anything changes.
KM4FError AppendSampleSize(KM4FTrack* track, uint32_t size, uint32_t count)
{
    const KM4FSampleTable* table = SampleTable(track);
    if (!table || !table->stsz || count > UINT32_MAX - table->stsz->sampleCount)
        return KM4F_BadArgument;
    KM4FSampleSizeTable& sizes = *table->stsz;
    if (!count)
        return KM4F_Ok;
    if (sizes.entries.empty())
    {
        // The first samples set the common size, and more of the same size only raise the count.
        if (!sizes.sampleCount || size == sizes.sampleSize)
        {
            sizes.sampleSize = size;
            sizes.sampleCount += count;
            return KM4F_Ok;
        }
        // The first different size forces the array form. After 3 samples of 100, one of 50 first
        // gives {100, 100, 100}, and the insert below adds the 50.
        sizes.entries.assign(sizes.sampleCount, sizes.sampleSize);
        // Has to become zero, because TotalSampleSize adds the common size and the array together,
        // and writing leaves out the array when this is set.
        sizes.sampleSize = 0;
    }
    sizes.entries.insert(sizes.entries.end(), count, size);
    sizes.sampleCount += count;
    return KM4F_Ok;
}

KM4FError AppendChunkOffset(KM4FTrack* track, uint64_t offset)
{
    const KM4FSampleTable* table = SampleTable(track);
    if (!table || !table->stco)
        return KM4F_BadArgument;
    table->stco->entries.push_back(offset);
    table->stco->largest = std::max(table->stco->largest, offset);
    return KM4F_Ok;
}

// Numbers have to arrive in rising order, as the sync searches take the first match from one end
// of the list.
KM4FError AppendSyncSample(KM4FTrack* track, uint32_t sampleNumber)
{
    const KM4FSampleTable* table = SampleTable(track);
    if (!table || !table->stss)
        return KM4F_BadArgument;
    table->stss->entries.push_back(sampleNumber);
    return KM4F_Ok;
}

// ---- looking up

uint64_t SampleDecodeTime(const KM4FTrack* track, uint32_t sampleNumber)
{
    const KM4FSampleTable* table = SampleTable(track);
    uint64_t time = 0;
    if (table && table->stts && sampleNumber)
    {
        uint32_t left = sampleNumber - 1;
        for (const KM4FRun& run : table->stts->entries)
        {
            const uint32_t now = std::min(left, run.sampleCount);
            time += uint64_t{now} * run.value;
            left -= now;
            if (!left)
                break;
        }
    }
    return time;
}

// Finds the sample whose decode interval holds the time. With runs {2, 100} and {3, 50}, time 260
// lies 60 into the second run, which starts with sample 3, so the result is 3 + 60 / 50 = 4. A
// track without time entries gives 1, a time behind the end gives 0.
uint32_t SampleAtTime(const KM4FTrack* track, uint64_t time)
{
    const KM4FSampleTable* table = SampleTable(track);
    if (!table || !table->stts || table->stts->entries.empty())
        return 1;
    uint64_t start = 0;
    uint64_t number = 1;
    for (const KM4FRun& run : table->stts->entries)
    {
        const uint64_t duration = uint64_t{run.sampleCount} * run.value;
        // Lets a run with zero duration be found at its start; the interval test below can't match
        // one.
        if (run.sampleCount && time == start)
            return static_cast<uint32_t>(number);
        // start never passes time, since a run is left behind only when it ends at or before time,
        // so the subtraction cannot wrap. A match also means that run.value is not zero, which
        // makes the division possible.
        if (time - start < duration)
            return static_cast<uint32_t>(number + (time - start) / run.value);
        start += duration;
        number += run.sampleCount;
    }
    return 0;
}

namespace
{

// Samples in a row with one duration and one composition offset.
struct KM4FEvenSamples
{
    uint64_t firstNumber;
    uint64_t count;
    uint64_t decodeTime;
    uint32_t delta;
    uint32_t offset; // 0 behind the end of the offsets
    bool hasOffset;
};

// Cuts the time runs and the offset runs at each other's borders and calls function once for each
// piece. With time run {5, 10} and offset runs {2, 0} and {3, 20}, it is called for 2 samples at
// time 0 and for 3 at time 20. The table must have an stts; offsets beyond its samples are
// ignored.
template <class Function> void ForEvenSamples(const KM4FSampleTable& table, Function&& function)
{
    // Static, because offsets refers into it when the track has no ctts.
    static const KM4FCompositionOffsetTable none;
    const auto& offsets = (table.ctts ? *table.ctts : none).entries;
    size_t at = 0;
    uint32_t used = 0; // samples of offsets[at]
    uint64_t number = 1;
    uint64_t time = 0;
    for (const KM4FRun& run : table.stts->entries)
        for (uint32_t left = run.sampleCount; left;)
        {
            // A loop and not a single step, so that offset runs without samples are passed over.
            // What remains has at least one sample, so now is above zero and the loop makes
            // progress.
            while (at < offsets.size() && used == offsets[at].sampleCount)
            {
                ++at;
                used = 0;
            }
            const bool hasOffset = at < offsets.size();
            const uint32_t now = hasOffset ? std::min(left, offsets[at].sampleCount - used) : left;
            function(KM4FEvenSamples{number, now, time, run.value, hasOffset ? offsets[at].value : 0, hasOffset});
            used += hasOffset ? now : 0;
            number += now;
            time += uint64_t{now} * run.value;
            left -= now;
        }
}

} // namespace

// Finds the sample with the smallest composition time at or after the given one; of equal times
// the first in decode order wins. Samples without an offset entry don't take part, so the result
// is 0 without a ctts or when nothing is late enough. Times are compared with the offsets as they
// stand in memory, including a lift by NormalizeCompositionOffsets.
uint32_t SampleAtCompositionTime(const KM4FTrack* track, int64_t time)
{
    const KM4FSampleTable* table = SampleTable(track);
    if (!table || !table->stts)
        return 0;
    uint64_t best = 0;
    int64_t bestTime = 0;
    ForEvenSamples(*table, [&](const KM4FEvenSamples& samples) {
        if (!samples.hasOffset)
            return;
        auto first = static_cast<int64_t>(samples.decodeTime + samples.offset);
        uint64_t skipped = 0;
        if (first < time)
        {
            // Without a duration the whole piece sits at one time, which is too early; this also
            // guards the division.
            if (!samples.delta)
                return;
            const uint64_t short_ = static_cast<uint64_t>(time) - static_cast<uint64_t>(first);
            // Rounds up to the first sample that is not too early. For time 25 in a piece that
            // starts at 0 with steps of 10, (25 + 9) / 10 = 3 samples are skipped and the
            // candidate is at 30.
            skipped = (short_ + samples.delta - 1) / samples.delta;
            if (skipped >= samples.count)
                return;
            first += static_cast<int64_t>(skipped * samples.delta);
        }
        if (!best || first < bestTime)
        {
            best = samples.firstNumber + skipped;
            bestTime = first;
        }
    });
    return static_cast<uint32_t>(best);
}

// Composition time can't fall within a piece, so its first and last samples are enough to find the
// extremes. Samples without an offset count as having 0. Without an stts the span is returned as
// it was constructed.
KM4FCompositionSpan MeasureSamples(const KM4FTrack* track)
{
    KM4FCompositionSpan span;
    const KM4FSampleTable* table = SampleTable(track);
    if (!table || !table->stts)
        return span;
    ForEvenSamples(*table, [&](const KM4FEvenSamples& samples) {
        const auto first = static_cast<int64_t>(samples.decodeTime + samples.offset);
        const auto last =
            static_cast<int64_t>(samples.decodeTime + (samples.count - 1) * samples.delta + samples.offset);
        // A sampleCount of zero marks the first piece, so the count must be raised only after both
        // comparisons.
        if (!span.sampleCount || first < span.smallest)
            span.smallest = first;
        if (!span.sampleCount || last > span.largest)
        {
            span.largest = last;
            span.durationOfLargest = samples.delta;
        }
        span.sampleCount += samples.count;
        // Saturates: a table can claim more than any counter holds.
        const uint64_t duration = samples.count * samples.delta;
        span.decodeDuration += std::min(duration, UINT64_MAX - span.decodeDuration);
    });
    return span;
}

// Gives the index of the run and the position in it, both from 0. Both outputs stay untouched on
// failure, which includes number 0 and a number behind the last run.
KM4FError LocateSampleInTimeTable(const KM4FRunTable* table, uint32_t sampleNumber, uint32_t* run, uint32_t* position)
{
    if (!table)
        return KM4F_Missing;
    if (!sampleNumber)
        return KM4F_BadArgument;
    uint32_t left = sampleNumber - 1;
    for (size_t i = 0; i < table->entries.size(); ++i)
    {
        if (left < table->entries[i].sampleCount)
        {
            *run = static_cast<uint32_t>(i);
            *position = left;
            return KM4F_Ok;
        }
        left -= table->entries[i].sampleCount;
    }
    return KM4F_BadArgument;
}

// Gives the entry, chunk and index in the chunk from 0, but the first sample of the chunk from 1.
// With 3 samples per chunk from chunk 1 and 2 from chunk 3, sample 8 has 7 before it; 6 fill two
// chunks, so it is at index 1 of chunk 2, whose first sample is 7. Number 0 is treated as 1.
KM4FError LocateSampleInChunks(const KM4FTrack* track, uint32_t sampleNumber, uint32_t* entry, uint32_t* chunk,
                               uint32_t* indexInChunk, uint32_t* firstSampleOfChunk)
{
    const KM4FSampleTable* table = SampleTable(track);
    if (!table || !table->stsc || table->stsc->entries.empty())
        return KM4F_Missing;
    const auto& runs = table->stsc->entries;
    uint64_t left = sampleNumber ? sampleNumber - 1 : 0;
    uint64_t chunkNumber = 1;
    // Needs no end condition, because the last entry is open-ended and returns. The chunk found is
    // therefore not checked against the number of chunk offsets.
    for (size_t e = 0;; ++e)
    {
        const uint64_t perChunk = runs[e].samplesPerChunk;
        if (!perChunk)
            return KM4F_Malformed;
        const bool isLast = e + 1 == runs.size();
        // Every run has at least one chunk, whatever the file says.
        const uint64_t chunks =
            isLast ? UINT32_MAX
                   : std::max<int64_t>(1, int64_t{runs[e + 1].firstChunk} - static_cast<int64_t>(chunkNumber));
        if (!isLast && left >= chunks * perChunk)
        {
            left -= chunks * perChunk;
            chunkNumber += chunks;
            continue;
        }
        *entry = static_cast<uint32_t>(e);
        *chunk = static_cast<uint32_t>(chunkNumber - 1 + left / perChunk);
        *indexInChunk = static_cast<uint32_t>(left % perChunk);
        *firstSampleOfChunk = std::max(sampleNumber, 1u) - *indexInChunk;
        return KM4F_Ok;
    }
}

// The index counts from 0, unlike sample numbers elsewhere here; an index past the end has size 0.
uint32_t SampleSize(const KM4FSampleSizeTable* table, uint32_t index)
{
    if (!table || index >= table->sampleCount)
        return 0;
    return table->entries.empty() ? table->sampleSize : table->entries[index];
}

uint64_t TotalSampleSize(const KM4FTrack* track)
{
    const KM4FSampleTable* table = SampleTable(track);
    if (!table || !table->stsz)
        return 0;
    // One of the two parts is zero, as the array form keeps sampleSize at zero.
    uint64_t total = uint64_t{table->stsz->sampleSize} * table->stsz->sampleCount;
    for (const uint32_t size : table->stsz->entries)
        total += size;
    return total;
}

uint32_t MaxSampleSize(const KM4FTrack* track)
{
    const KM4FSampleTable* table = SampleTable(track);
    if (!table || !table->stsz || !table->stsz->sampleCount)
        return 0;
    return table->stsz->entries.empty() ? table->stsz->sampleSize : std::ranges::max(table->stsz->entries);
}

// UINT32_MAX means that there are no time entries.
uint32_t MinSampleDelta(const KM4FTrack* track)
{
    const KM4FSampleTable* table = SampleTable(track);
    uint32_t smallest = UINT32_MAX;
    if (table && table->stts)
        for (const KM4FRun& run : table->stts->entries)
            smallest = std::min(smallest, run.value);
    return smallest;
}

bool HasVariableSampleDelta(const KM4FTrack* track)
{
    const KM4FSampleTable* table = SampleTable(track);
    return table && table->stts && table->stts->entries.size() > 1;
}

// Returns null for an empty list as well as for a missing one. The searches then hand back the
// number they were given, as if each sample were a sync sample. The pointer refers into the table.
static const std::vector<uint32_t>* SyncSamples(const KM4FTrack* track)
{
    const KM4FSampleTable* table = SampleTable(track);
    return table && table->stss && !table->stss->entries.empty() ? &table->stss->entries : nullptr;
}

// Takes the first sync sample at or after the number. Behind the last one it falls back to that
// last one, so the result can lie before the number asked for.
uint32_t FindSyncForward(const KM4FTrack* track, uint32_t sampleNumber)
{
    const auto* samples = SyncSamples(track);
    if (!samples || !sampleNumber)
        return sampleNumber;
    const auto next = std::ranges::find_if(*samples, [=](uint32_t number) { return number >= sampleNumber; });
    if (next == samples->end())
        return samples->back();
    // A first sync sample that comes so late means that the start is not marked.
    return sampleNumber == 1 && next == samples->begin() && *next >= 16 ? 1 : *next;
}

// Takes the last sync sample at or before the number. When there is none, the first sync sample
// decides: with 10 as the first, asking for 5 gives 10, while with 20 as the first it gives 1.
uint32_t FindSyncBackward(const KM4FTrack* track, uint32_t sampleNumber)
{
    const auto* samples = SyncSamples(track);
    if (!samples || !sampleNumber)
        return sampleNumber;
    const auto previous =
        std::find_if(samples->rbegin(), samples->rend(), [=](uint32_t number) { return number <= sampleNumber; });
    if (previous != samples->rend())
        return *previous;
    return samples->front() < 15 ? samples->front() : 1;
}

// The index counts from 0, and 0 is also the answer when the sample is not in the list, so callers
// can't tell the two apart by the result.
uint32_t SyncSampleIndex(const KM4FTrack* track, uint32_t sampleNumber)
{
    const auto* samples = SyncSamples(track);
    if (!samples || !sampleNumber)
        return 0;
    const auto at = std::ranges::find(*samples, sampleNumber);
    return at == samples->end() ? 0 : static_cast<uint32_t>(at - samples->begin());
}

// ---- changing whole tables

bool NeedsLargeChunkOffsets(const KM4FTrack* track)
{
    const KM4FSampleTable* table = SampleTable(track);
    return table && table->stco && table->stco->largest > UINT32_MAX;
}

// Lifts the offsets so that the lowest negative one becomes 0: -512, 0 and 1024 turn into 0, 512
// and 1536, and compositionShift falls by 512. Starting from 0 leaves a table without negative
// offsets unchanged.
void NormalizeCompositionOffsets(KM4FTrack* track)
{
    KM4FSampleTable* table = SampleTable(track);
    if (!table || !table->ctts)
        return;
    int32_t smallest = 0;
    for (const KM4FRun& run : table->ctts->entries)
        smallest = std::min(smallest, static_cast<int32_t>(run.value));
    for (KM4FRun& run : table->ctts->entries)
        run.value -= static_cast<uint32_t>(smallest);
    table->compositionShift += smallest;
}

// A table that lists as many samples as the track has tells no more than a missing one, and the
// sync searches treat an empty one as missing too.
void DropTrivialSyncSamples(KM4FMovie& movie, KM4FTrack* track)
{
    const KM4FSampleTable* table = SampleTable(track);
    if (table && table->stss && (table->stss->entries.empty() || table->stss->entries.size() == SampleCount(track)))
        RemoveSampleTableChild(movie, track, KM4FBox_stss);
}

void DropTrivialCompositionOffsets(KM4FMovie& movie, KM4FTrack* track)
{
    KM4FSampleTable* table = SampleTable(track);
    if (!table || !table->ctts || table->ctts->entries.size() != 1)
        return;
    // The offset has to be saved before the table is removed. A single run of 1024 thus lives on
    // as 1024 more in compositionShift.
    table->compositionShift += table->ctts->entries[0].value;
    RemoveSampleTableChild(movie, track, KM4FBox_ctts);
}

namespace
{

struct KM4FPcmFormat
{
    uint32_t fourcc;
    uint8_t bytesPerChannel;
    uint8_t frames; // that those bytes hold
};

constexpr KM4FPcmFormat kPcmFormats[] = {
    {FourCC("ima4"), 34, 64}, {FourCC("MAC6"), 1, 6}, {FourCC("MAC3"), 2, 6}, {FourCC("alaw"), 1, 1},
    {FourCC("ulaw"), 1, 1},   {FourCC("raw "), 1, 1}, {FourCC("sowt"), 2, 1}, {FourCC("twos"), 2, 1},
    {FourCC("in24"), 3, 1},   {FourCC("in32"), 4, 1}, {FourCC("fl32"), 4, 1}, {FourCC("fl64"), 8, 1},
};
// The entry tells how many bytes a sample of these has.
constexpr uint32_t kPcmOfAnySize[] = {FourCC("lpcm"), FourCC("ipcm"), FourCC("fpcm")};

// Without frames when the sound is no such format.
KM4FSoundPacket FindPacket(const KM4FAudioSampleEntry& entry)
{
    if (entry.version == 1 && entry.extension[0] && entry.extension[2])
        return {entry.extension[0], entry.extension[2]};
    if (std::ranges::find(kPcmOfAnySize, entry.fourcc) != std::end(kPcmOfAnySize))
        return {1, uint32_t{entry.sampleSize} / 8 * entry.channelCount};
    const auto format = std::ranges::find(kPcmFormats, entry.fourcc, &KM4FPcmFormat::fourcc);
    if (format == std::end(kPcmFormats))
        return {};
    // These two codes stand for 8 bits as well as for 16.
    const bool isNarrow = entry.sampleSize == 8 && (entry.fourcc == FourCC("twos") || entry.fourcc == FourCC("sowt"));
    // For 8-bit stereo in twos this gives 2 bytes per frame, and 4 for 16-bit.
    return {format->frames, (isNarrow ? 1u : format->bytesPerChannel) * entry.channelCount};
}

} // namespace

// QuickTime counts every audio frame of such tracks as a sample; from here on each chunk is one.
KM4FError ExpandPcmSampleTables(KM4FMovie& movie, KM4FTrack* track)
{
    KM4FSampleTable* table = SampleTable(track);
    if (HandlerKind(track) != KM4FHandlerSound || !table || !table->stts || table->stts->entries.size() != 1 ||
        table->stts->entries[0].value != 1)
        return KM4F_Ok;
    const KM4FAudioSampleEntry* entry = AudioEntry(track);
    if (!table->stsz || !table->stsc || !table->stco || !entry)
        return KM4F_Missing;
    const KM4FSoundPacket packet = FindPacket(*entry);
    if (!packet.frames || table->stco->entries.empty()) // fragments bring their own samples
        return KM4F_Ok;

    // The old runs are moved out first, because stsc is rebuilt from them in place.
    const std::vector<KM4FChunkRun> runs = std::move(table->stsc->entries);
    const uint64_t chunkCount = table->stco->entries.size();
    *table->stts = {};
    *table->stsz = {};
    // With one sample per chunk a single entry serves the whole track until the sample description
    // changes.
    table->stsc->entries = {{1, 1, 1}};
    for (size_t i = 0; i < runs.size(); ++i)
    {
        // The last run reaches to the last chunk, so its end is one past the chunk count.
        const uint64_t next = i + 1 < runs.size() ? runs[i + 1].firstChunk : chunkCount + 1;
        // Entries have to start at 1 or later, not go backwards and stay within the chunks;
        // otherwise the subtraction below would wrap.
        if (!runs[i].firstChunk || next < runs[i].firstChunk || next > chunkCount + 1)
            return KM4F_Malformed;
        const auto count = static_cast<uint32_t>(next - runs[i].firstChunk);
        const uint64_t size = uint64_t{runs[i].samplesPerChunk} * packet.bytes / packet.frames;
        if (size > UINT32_MAX)
            return KM4F_Malformed;
        AppendTimeToSample(table->stts.get(), count, runs[i].samplesPerChunk);
        KM4F_TRY(AppendSampleSize(track, static_cast<uint32_t>(size), count));
        if (runs[i].sampleDescriptionIndex != table->stsc->entries.back().sampleDescriptionIndex)
            KM4F_TRY(AppendSampleToChunk(track, runs[i].firstChunk, 1, runs[i].sampleDescriptionIndex));
    }
    // Set only after the rebuild has succeeded, so a packet with frames tells DivideSoundChunks
    // that a sample is a whole chunk.
    table->packet = packet;
    return KM4F_Ok;
}

// Splits the one sample per chunk into samples of at most the given frames, rounded up to whole
// packets. The sample table must exist, and frames must be at least 1, because the inner loop ends
// only when steps take something from left. The chunks keep their number and offsets.
KM4FError DivideSoundChunks(KM4FTrack* track, uint32_t frames)
{
    KM4FSampleTable& table = *SampleTable(track);
    const KM4FSoundPacket packet = table.packet;
    const auto& chunkRuns = table.stsc->entries;
    // After the expansion a lone entry is {1, 1, 1}, so the chunks share description 1, which is
    // what the new entries get.
    if (!packet.frames || !packet.bytes || chunkRuns.size() != 1)
        return KM4F_Ok;
    // Rounding up keeps packets whole: 1000 frames with packets of 64 give 16 * 64 = 1024.
    const uint64_t most = (uint64_t{frames} + packet.frames - 1) / packet.frames * packet.frames;
    // A run here means sampleCount chunks of value frames each. It is moved out because stts is
    // refilled while the loop runs.
    const std::vector<KM4FRun> chunks = std::move(table.stts->entries);
    *table.stts = {};
    *table.stsz = {};
    table.stsc->entries.clear();
    uint32_t number = 0;
    for (const KM4FRun& run : chunks)
        for (uint32_t i = 0; i < run.sampleCount; ++i)
        {
            uint32_t samples = 0;
            uint64_t left = run.value;
            // The body runs at least once, so a chunk without frames still gets an empty sample
            // and the chunk numbers stay in step with the offsets. A chunk of 2500 frames split at
            // 1024 gives 1024, 1024 and 452.
            do
            {
                const uint64_t now = std::min(left, most);
                AppendTimeToSample(table.stts.get(), 1, static_cast<uint32_t>(now));
                KM4F_TRY(AppendSampleSize(track, static_cast<uint32_t>(now * packet.bytes / packet.frames), 1));
                ++samples;
                left -= now;
            } while (left);
            ++number;
            // chunkRuns refers to the list being refilled, so back() is the entry added last. A
            // new one is needed only where the number of samples per chunk changes.
            if (chunkRuns.empty() || chunkRuns.back().samplesPerChunk != samples)
                KM4F_TRY(AppendSampleToChunk(track, number, samples, 1));
        }
    return KM4F_Ok;
}
