#include "Mp4/KM4FRemux.h"

#include "Mp4/KM4FCopiedTracks.h"
#include "Mp4/KM4FCountingStream.h"
#include "Mp4/KM4FMetadata.h"

#include <algorithm>
#include <utility>

namespace
{

constexpr int64_t kNanoseconds = 1000000000;
constexpr int64_t kChapterUnit = 100; // ns
constexpr int64_t kAudioRun = kNanoseconds / 4;
constexpr int64_t kAudioLead = kNanoseconds / 2;
constexpr int64_t kSoundLead = kNanoseconds / 10;
constexpr uint32_t kMostReordered = 64;     // no codec decodes so many pictures before one that is seen earlier
constexpr uint32_t kMostSoundFrames = 1024; // of a sample: a part's sound begins that close to its picture
// No film is longer; a file that says so would only make the sums below overflow.
constexpr uint64_t kLongestSeconds = uint64_t{50} * 365 * 24 * 3600;
constexpr uint32_t kSmallestTimescale = 600; // of a part
constexpr uint64_t kTablesPerSample = 40;    // a row in every table
constexpr const char* kCreator = "media part ";

// A subpicture unit whose only control sequence ends at once.
constexpr uint8_t kEmptySubpicture[] = {0, 9, 0, 4, 0, 0, 0, 4, 0xFF};

struct CloseMovie
{
    void operator()(KM4FMovie* movie) const { KM4F_Close(movie); }
};
using MoviePointer = std::unique_ptr<KM4FMovie, CloseMovie>;

int64_t RescaleSigned(int64_t value, uint64_t from, uint64_t to)
{
    // To the nearest, so that there and back again gives the same.
    const __int128 scaled = static_cast<__int128>(value) * static_cast<__int128>(to) * 2;
    const auto divisor = static_cast<__int128>(std::max<uint64_t>(from, 1));
    return static_cast<int64_t>((scaled + (value < 0 ? -divisor : divisor)) / (divisor * 2));
}

// How a track goes from one part to the next: this one shows all that begins before the cut, the next one the rest.
// Each also has what that needs to be decoded, so some samples are in both.
struct KM4FJoin
{
    KM4FTrackReadIndex first;     // the next part's first sample: it needs no other
    uint32_t flushed = 0;         // the first sample that isn't in this part yet
    uint32_t end = 0;             // the first that this part doesn't need
    uint32_t early = 0;           // samples between them that are seen before the cut
    std::optional<int64_t> shown; // ns, where the next part begins to show it
};

struct KM4FRemuxTrack
{
    KM4FTrackInfo info;
    const KM4FCopiedCodec* codec = nullptr;
    KM4FAc3Config syncframe;
    uint32_t usualDuration = 0; // of a sample
    int64_t origin = 0;         // where the time line of the movie has a sample with decoding time and offset 0
    int64_t start = 0;          // of what the source shows, there
    std::optional<int64_t> end; // the same
    uint32_t first = 1;         // the samples for it
    uint32_t last = 0;
    int64_t reorder = 0; // offset of the first of them

    KM4FTrackReadIndex cursor; // at the next sample to be queued
    KM4FReadSample next;
    uint64_t flushedTime = 0; // decoding time of the next sample to be written
    uint32_t partTrackId = 0;
    KM4FTrack* partTrack = nullptr;
    bool hasPartSamples = false;
    uint64_t partBase = 0;          // decoding time that is 0 in the part
    int64_t partTime = 0;           // where the part's time line has it
    uint32_t partFirst = 0;         // the part's first sample
    int64_t partShown = 0;          // where the part begins to show it, on the time line of the source
    std::optional<int64_t> partEnd; // where it ends

    bool IsVideo() const { return codec->role == KM4FCopiedRole::Video; }
    bool IsAudio() const { return codec->role == KM4FCopiedRole::Audio; }
    bool HasNext() const { return cursor.sampleNumber <= cursor.sampleCount; }
    int64_t ToNs(int64_t ticks) const { return RescaleSigned(ticks, info.timescale, kNanoseconds); }
    int64_t FromNs(int64_t ns) const { return RescaleSigned(ns, kNanoseconds, info.timescale); }

    // Picture and sound are kept in step by these: when the sample would be seen if nothing were reordered.
    int64_t NextTime(uint32_t later = 0) const
    {
        return ToNs(origin + reorder + static_cast<int64_t>(cursor.time) + later);
    }
    int64_t NextPresentation() const
    {
        return ToNs(origin + static_cast<int64_t>(cursor.time) + next.compositionOffset);
    }
    // Nothing is seen before it is decoded.
    bool MayShowBefore(int64_t ns) const { return HasNext() && ToNs(origin + static_cast<int64_t>(cursor.time)) < ns; }

    // Sound that seems to last much longer than usual stands before a pause.
    uint32_t SoundDuration(uint32_t duration) const
    {
        return usualDuration && duration / 2 > usualDuration ? usualDuration : duration;
    }

    // Describes the sample at the cursor.
    KM4FError Look()
    {
        const KM4FError result = DescribeSample(info.track, cursor, next);
        return result == KM4F_End ? KM4F_Ok : result;
    }
    KM4FError Step()
    {
        Advance(info.track, cursor, next);
        return Look();
    }
};

struct QueuedSample
{
    uint32_t track;
    int64_t time;         // ns, for the order
    int64_t presentation; // ns, where a part that starts here begins
    uint64_t bytesBefore; // of the whole source
};

struct KM4FPartPlan
{
    uint64_t mediaBytes = 0;
    uint32_t reserve = 0;
};

class KM4FRemuxContext
{
public:
    KM4FRemuxContext(KM4FPartNameCallback partName, KM4FProgressCallback progress, uint32_t splitMode,
                     std::span<const uint64_t> splitPoints, bool perPartLimits, bool reserveMovieHeader,
                     const KM4FIoCallbacks* io, void* user)
        : m_partName(partName), m_progress(progress), m_splitMode(splitMode),
          m_splitPoints(splitPoints.begin(), splitPoints.end()), m_perPartLimits(perPartLimits),
          m_reserveMovieHeader(reserveMovieHeader), m_user(user)
    {
        m_target.io = io ? UsableCallbacks(*io, true) : KM4FStdioCallbacks;
        m_target.user = user;
    }

    KM4FError Run(const void* inputPath)
    {
        KM4F_TRY(OpenSource(inputPath));
        m_target.isReal = false;
        KM4F_TRY(WriteAllParts());
        m_target.isReal = true;
        return WriteAllParts();
    }

private:
    KM4FError OpenSource(const void* inputPath);
    KM4FError AddSourceTrack(const KM4FTrackInfo& info);
    KM4FError FindShownSamples(KM4FRemuxTrack& track, int64_t start);
    KM4FError MeasureSource();
    KM4FError MoveTo(KM4FRemuxTrack& track, uint32_t sampleNumber);
    KM4FError Rewind();

    KM4FError WriteAllParts();
    bool MayBeginPart(const KM4FRemuxTrack& next) const;
    KM4FError WriteQueue(bool isWhole);
    KM4FError FindJoin(const KM4FRemuxTrack& track, int64_t time, KM4FJoin& join);
    static KM4FError JoinAtCursor(KM4FRemuxTrack& track, int64_t time, KM4FJoin& join);
    KM4FError BeginNextPart();
    KM4FError PassOverEarly(KM4FRemuxTrack& track, const KM4FJoin& join);
    KM4FError MeasureTail(int64_t time);
    const KM4FRemuxTrack* Pictures() const { return m_pictures < m_tracks.size() ? &m_tracks[m_pictures] : nullptr; }
    KM4FRemuxTrack* PickTrack();
    KM4FError Queue(KM4FRemuxTrack& track);
    bool IsPartFull() const;
    uint64_t PartOverhead() const;
    void MeasurePart();
    std::vector<uint32_t> ChunkOrder(size_t count) const;
    KM4FError Flush(size_t count);
    KM4FError CopySample(KM4FRemuxTrack& track, uint32_t decodedLater = 0);
    KM4FError CopyUntil(KM4FRemuxTrack& track, uint32_t sampleNumber);
    uint64_t PerMilleDone() const;
    bool ReportProgress(uint64_t perMille);

    KM4FError StartPart(int64_t startTime);
    KM4FError AddPartTrack(KM4FRemuxTrack& track);
    void PlaceOnTimeLine(const KM4FRemuxTrack& track, std::optional<int64_t> cut);
    KM4FError FinishPart(std::optional<int64_t> endTime);
    KM4FError PlanPart();

    const KM4FPartNameCallback m_partName;
    const KM4FProgressCallback m_progress;
    const uint32_t m_splitMode;
    const std::vector<uint64_t> m_splitPoints;
    const bool m_perPartLimits;
    const bool m_reserveMovieHeader;
    void* const m_user;
    KM4FCountingTarget m_target; // before the movies: their streams use it until they are closed

    MoviePointer m_source;
    KM4FMovieInfo m_info;
    std::vector<KM4FRemuxTrack> m_tracks;
    std::vector<uint8_t> m_sample;
    uint64_t m_sourceBytes = 0;
    std::vector<KM4FChapter> m_chapters;
    size_t m_pictures = SIZE_MAX; // the track that parts are cut at

    std::vector<QueuedSample> m_queue;
    int64_t m_queuedEnd = 0; // the largest end time, ns
    uint64_t m_queuedBytes = 0;

    MoviePointer m_part;
    uint32_t m_partIndex = 0;
    int64_t m_partStart = 0; // on the time line of the source, ns
    bool m_partHasSamples = false;
    uint64_t m_partBytes = 0; // of its samples so far
    uint64_t m_partBoxes = 0; // of its file-level boxes so far
    uint64_t m_tailBytes = 0; // that it needs of what comes behind the queue, if it ends there
    std::vector<KM4FPartPlan> m_plans;
};

// Tracks with something to show, by their heads alone: where the box of a track is damaged, or the one before it, the
// track is never seen as one.
static ptrdiff_t CountShownHeads(KM4FMovie* film)
{
    KM4FBoxHeader box;
    for (Seek(film, 0); box.type != FourCC("moov"); Seek(film, box.end))
        if (box.end >= film->fileSize || ReadBoxHeader(film, &box))
            return 0;
    const uint64_t begin = box.start + 8, end = std::min(box.end, film->fileSize);
    std::vector<uint8_t> tables(end > begin ? end - begin : 0);
    Seek(film, begin);
    ReadBytes(film, tables.data(), static_cast<uint32_t>(tables.size()));

    constexpr std::string_view head = "tkhd";
    constexpr ptrdiff_t parentType = 8; // in front of that
    ptrdiff_t count = 0;
    const auto next = [&](auto from) { return std::search(from, tables.end(), head.begin(), head.end()); };
    for (auto at = next(tables.begin()), after = at; at != tables.end(); at = after)
    {
        after = next(at + 1);
        // Some editors leave what they have taken out as free space.
        const auto isParent = [&](const char* type) {
            return at - tables.begin() >= parentType && std::equal(type, type + 4, at - parentType);
        };
        count += !isParent("free") && !isParent("skip") && MayBeShown(std::span(at, after));
    }
    return count;
}

// Of the samples, half are shorter or like this one.
static uint32_t MedianDuration(std::vector<KM4FRun> runs)
{
    std::ranges::sort(runs, {}, &KM4FRun::value);
    uint64_t count = 0, passed = 0;
    for (const KM4FRun& run : runs)
        count += run.sampleCount;
    const auto middle =
        std::ranges::find_if(runs, [&](const KM4FRun& run) { return (passed += run.sampleCount) > count / 2; });
    return middle == runs.end() ? 0 : middle->value;
}

KM4FError KM4FRemuxContext::OpenSource(const void* inputPath)
{
    KM4FOpenParams params;
    params.io = KM4FCountingCallbacks;
    params.user = &m_target;
    params.path = inputPath;
    KM4FMovie* source = nullptr;
    KM4F_TRY(KM4F_Open(&source, &params, KM4FOpenRead));
    m_source.reset(source);
    if (source->kind != KM4FFileMp4 && source->kind != KM4FFileQuickTime)
        return KM4F_Unsupported;
    if (!source->root->ftyp)
        return KM4F_Missing;
    KM4F_TRY(KM4F_GetMovieInfo(source, &m_info));

    bool isFilm = false;
    bool hasSound = false;
    const auto& tracks = source->root->moov->tracks;
    const auto mayBeShown = [](const auto& track) { return MayBeShown(track.get()); };
    bool isDamaged = source->isDamaged || CountShownHeads(source) > std::ranges::count_if(tracks, mayBeShown);
    for (const auto& track : tracks)
    {
        KM4FTrackInfo info;
        // Not one with the ID of another.
        const bool isRead = !KM4F_GetTrackInfo(source, track->tkhd->trackId, &info) && info.track == track.get();
        const KM4FSampleTable* tables = SampleTable(track.get());
        const bool isEmpty = tables && tables->stsz && !tables->stsz->sampleCount;
        isDamaged |= !isEmpty && mayBeShown(track) && (!isRead || !info.handlerKind);
        isFilm |= info.handlerKind == KM4FHandlerVideo;
        hasSound |= info.handlerKind == KM4FHandlerSound && info.sampleCount;
        if (isRead && !isDamaged)
            KM4F_TRY(AddSourceTrack(info));
    }
    if (isDamaged) // players may still show all of it, so parts that lack a track would be a loss
        return KM4F_Malformed;
    const auto copies = [this](KM4FCopiedRole role) {
        return std::ranges::any_of(m_tracks, [=](const KM4FRemuxTrack& track) { return track.codec->role == role; });
    };
    // Parts of a film without its pictures, or without any of its sound, are no use.
    if ((isFilm && !copies(KM4FCopiedRole::Video)) || (hasSound && !copies(KM4FCopiedRole::Audio)))
        return KM4F_Unsupported;
    KM4F_TRY(MeasureSource());
    KM4FChapter chapter;
    for (uint32_t i = 0; !GetChapter(source, i, &chapter); ++i)
        if (chapter.startTime / (kNanoseconds / kChapterUnit) <= kLongestSeconds)
            m_chapters.push_back(chapter);
    const auto hasSamples = [](const KM4FRemuxTrack& track) { return track.first <= track.last; };
    return std::ranges::any_of(m_tracks, hasSamples) ? KM4F_Ok : KM4F_Unsupported;
}

KM4FError KM4FRemuxContext::AddSourceTrack(const KM4FTrackInfo& info)
{
    if (!IsCopied(info))
        return KM4F_Ok;
    KM4FRemuxTrack track;
    track.info = info;
    track.codec = FindCodec(info);
    const KM4FSampleTable& tables = *SampleTable(info.track);
    if (!track.codec || !tables.stts || !tables.stsz || !tables.stsc || !tables.stco || !info.timescale)
        return KM4F_Missing;
    const bool hasEmptySound = tables.packet.frames && !tables.packet.bytes; // of no channel
    if (hasEmptySound || std::max(info.timescale, m_info.timescale) > INT32_MAX)
        return KM4F_Malformed;
    // Steps back in time. Fragments may leave gaps that long, and behind the last sample it makes no difference.
    const std::span<const KM4FRun> steps(tables.stts->entries);
    if (!m_source->root->moov->mvex && std::ranges::any_of(steps, [&](const KM4FRun& run) {
            return run.value > INT32_MAX && (&run != &steps.back() || run.sampleCount > 1);
        }))
        return KM4F_Malformed;
    if (StartsAtAnySample(info) && tables.stss)
        RemoveSampleTableChild(*m_source, info.track, KM4FBox_stss);
    if (NeedsSeveralDescriptions(info.track))
        return KM4F_Unsupported;
    if (TotalSampleSize(info.track) > m_source->fileSize)
        return KM4F_Malformed; // samples on top of each other: a small file would fill the disk
    KM4F_TRY(DivideSoundChunks(info.track, kMostSoundFrames));
    track.usualDuration = MedianDuration(tables.stts->entries);
    const std::optional<KM4FStretch> shown = FindShownStretch(info.track);
    if (!shown)
        return KM4F_Unsupported; // several pieces of the media would have to be put together

    const uint32_t movieTimescale = m_info.timescale;
    const uint64_t longest = kLongestSeconds * info.timescale;
    if (MeasureSamples(info.track).decodeDuration > longest || shown->mediaTime > longest ||
        TotalEditDuration(info.track) > kLongestSeconds * movieTimescale ||
        tables.decodeStart / info.timescale > kLongestSeconds * 5 || tables.decodeStart > INT64_MAX / 4)
        return KM4F_Malformed;
    const auto fromMovie = [&](uint64_t time) {
        return RescaleSigned(static_cast<int64_t>(time), movieTimescale, info.timescale);
    };
    track.start = fromMovie(shown->delay);
    track.origin = track.start - static_cast<int64_t>(shown->mediaTime) + tables.compositionShift +
                   static_cast<int64_t>(tables.decodeStart);
    // The edits of a fragmented movie were made before its samples were known.
    if (shown->duration && !m_source->root->moov->mvex)
        track.end = fromMovie(shown->delay + shown->duration);

    if (m_sample.size() < info.maxSampleSize)
        m_sample.resize(info.maxSampleSize);
    if (info.fourcc == FourCC("sac3"))
    {
        KM4FReadSample sample;
        sample.buffer = m_sample.data();
        sample.capacity = static_cast<uint32_t>(m_sample.size());
        if (info.sampleCount)
            KM4F_TRY(KM4F_ReadSample(m_source.get(), info.trackId, &sample));
        track.syncframe = Ac3FromSyncframe(std::span(m_sample).first(sample.size));
    }
    m_tracks.push_back(track);
    return KM4F_Ok;
}

// Finds the samples that show what the source shows: from the last that is needed at a time to the last that is seen.
KM4FError KM4FRemuxContext::FindShownSamples(KM4FRemuxTrack& track, int64_t start)
{
    KM4F_TRY(MoveTo(track, 1));
    track.last = 0;
    uint64_t bytes = 0;
    uint64_t bytesBefore = 0;
    uint64_t bytesShown = 0;
    while (track.HasNext())
    {
        const int64_t time = track.origin + static_cast<int64_t>(track.cursor.time) + track.next.compositionOffset;
        if (track.cursor.sampleNumber == 1 || (track.next.isSync && time <= start))
        {
            track.first = track.cursor.sampleNumber;
            track.reorder = track.next.compositionOffset;
            bytesBefore = bytes;
        }
        bytes += track.next.size;
        if (!track.end || time < *track.end)
        {
            track.last = track.cursor.sampleNumber;
            bytesShown = bytes;
        }
        KM4F_TRY(track.Step());
    }
    m_sourceBytes += bytesShown - std::min(bytesShown, bytesBefore);
    return KM4F_Ok;
}

KM4FError KM4FRemuxContext::MeasureSource()
{
    // A saved live stream began long ago; for its viewer it begins where it was saved.
    int64_t begin = INT64_MAX;
    for (const KM4FRemuxTrack& track : m_tracks)
        if (track.info.sampleCount)
            begin = std::min(begin, track.ToNs(static_cast<int64_t>(SampleTable(track.info.track)->decodeStart)));
    for (KM4FRemuxTrack& track : m_tracks)
        if (track.info.sampleCount)
        {
            track.origin -= track.FromNs(begin);
            if (track.origin / track.info.timescale > static_cast<int64_t>(kLongestSeconds))
                return KM4F_Malformed;
        }

    int64_t start = INT64_MAX; // the earliest picture that is needed
    for (const bool isVideo : {true, false})
        for (size_t i = 0; i < m_tracks.size(); ++i)
            if (KM4FRemuxTrack& track = m_tracks[i]; track.IsVideo() == isVideo)
            {
                // Decoders of sound need a while until they are right.
                const int64_t from = std::min(track.ToNs(track.start), start) - (isVideo ? 0 : kSoundLead);
                KM4F_TRY(FindShownSamples(track, track.FromNs(from)));
                if (!isVideo || track.last < track.first)
                    continue;
                KM4F_TRY(MoveTo(track, track.first));
                start = std::min(start, track.NextTime());
                // Of several tracks with pictures the others have a few stills.
                if (!Pictures() || track.last - track.first > Pictures()->last - Pictures()->first)
                    m_pictures = i;
            }
    return KM4F_Ok;
}

KM4FError KM4FRemuxContext::MoveTo(KM4FRemuxTrack& track, uint32_t sampleNumber)
{
    uint32_t index = sampleNumber - 1;
    uint64_t time = 0;
    const KM4FError result =
        KM4F_SeekSample(m_source.get(), track.info.trackId, KM4FSeekByIndex, &index, &time, 0, 0, nullptr);
    if (result && result != KM4F_End)
        return result;
    track.cursor = *track.info.track->cursor;
    track.cursor.time = SampleDecodeTime(track.info.track, sampleNumber); // without the edit list
    return track.Look();
}

KM4FError KM4FRemuxContext::Rewind()
{
    for (KM4FRemuxTrack& track : m_tracks)
    {
        KM4F_TRY(MoveTo(track, track.first));
        track.cursor.sampleCount = track.last;
        track.flushedTime = track.cursor.time;
    }
    m_queue.clear();
    m_queuedEnd = m_partStart = 0;
    m_queuedBytes = 0;
    m_partIndex = 0;
    return KM4F_Ok;
}

KM4FError KM4FRemuxContext::WriteAllParts()
{
    KM4F_TRY(Rewind());
    KM4F_TRY(StartPart(0));
    while (KM4FRemuxTrack* track = PickTrack())
    {
        if (MayBeginPart(*track))
        {
            if (Pictures())
                KM4F_TRY(MeasureTail(track->NextPresentation()));
            const bool isRun = !m_queue.empty() && track->NextTime() - m_queue.front().time >= kAudioRun;
            const bool isWhole = Pictures() || isRun;
            KM4F_TRY(WriteQueue(isWhole));
            if (isWhole && !ReportProgress(PerMilleDone()))
                return FinishPart(m_queuedEnd);
        }
        KM4F_TRY(Queue(*track));
    }
    m_tailBytes = 0;
    KM4F_TRY(WriteQueue(true));
    ReportProgress(1000);
    return FinishPart({});
}

// Every part of a film starts with a picture that is seen and needs no other; sound alone can be cut anywhere.
bool KM4FRemuxContext::MayBeginPart(const KM4FRemuxTrack& next) const
{
    return !Pictures() ||
           (&next == Pictures() && next.next.isSync && (!next.end || next.NextPresentation() < next.ToNs(*next.end)));
}

// Begins the next part when the queued samples are too much for this one. A group of pictures stays together; of sound
// alone, all but the sample that was too much still fit.
KM4FError KM4FRemuxContext::WriteQueue(bool isWhole)
{
    if (IsPartFull())
    {
        if (!Pictures() && m_queue.size() > 1)
            KM4F_TRY(Flush(m_queue.size() - 1));
        // What comes before the first picture is no part.
        if (Pictures() ? Pictures()->hasPartSamples : m_partHasSamples)
            KM4F_TRY(BeginNextPart());
    }
    return isWhole ? Flush(m_queue.size()) : KM4F_Ok;
}

// Finds the join of a track for a cut in front of the queue.
KM4FError KM4FRemuxContext::FindJoin(const KM4FRemuxTrack& track, int64_t time, KM4FJoin& join)
{
    KM4FTrackReadIndex& reader = *track.info.track->cursor;
    const KM4FTrackReadIndex flushed = reader;
    KM4FRemuxTrack at = track;
    at.cursor = flushed;
    at.cursor.time = track.flushedTime;
    at.cursor.sampleCount = track.last;
    KM4F_TRY(at.Look());
    join = {at.cursor, flushed.sampleNumber, flushed.sampleNumber, 0, {}};
    if (!at.HasNext())
        return KM4F_Ok;
    if (!SampleTable(track.info.track)->ctts)
        time = at.NextPresentation(); // all that this part has begins before the cut
    const uint32_t before = NeedsSampleBefore(track.info) && flushed.sampleNumber > track.first;
    for (uint32_t number = flushed.sampleNumber - before;; --number)
    {
        const uint32_t sync = FindSyncBackward(track.info.track, number);
        number = sync > number ? track.first : std::max(sync, track.first);
        KM4F_TRY(MoveTo(at, number));
        at.cursor.sampleCount = track.last;
        const int64_t key = at.NextPresentation();
        KM4F_TRY(JoinAtCursor(at, time, join));
        // What is seen before a picture that needs no other may need the ones in front of it.
        if (number == track.first || !join.shown || key <= *join.shown)
            break;
    }
    reader = flushed;
    return KM4F_Ok;
}

// What a part is like that begins with the sample at the cursor: when its first one is seen, and which samples behind
// the cut are seen before it.
KM4FError KM4FRemuxContext::JoinAtCursor(KM4FRemuxTrack& track, int64_t time, KM4FJoin& join)
{
    join.first = track.cursor;
    join.shown.reset();
    join.early = 0;
    for (uint32_t ahead = 0; ahead < kMostReordered && track.MayShowBefore(join.shown.value_or(INT64_MAX));)
    {
        const bool isFlushed = track.cursor.sampleNumber < join.flushed;
        if (const int64_t shown = track.NextPresentation(); shown >= time)
            join.shown = std::min(shown, join.shown.value_or(shown));
        else if (!isFlushed)
        {
            join.end = track.cursor.sampleNumber + 1;
            ++join.early;
        }
        ahead += !isFlushed;
        KM4F_TRY(track.Step());
    }
    return KM4F_Ok;
}

// Cuts in front of the queue, unless the next part would have to begin with all that this one has of a track.
KM4FError KM4FRemuxContext::BeginNextPart()
{
    const int64_t time = m_queue.front().presentation;
    std::vector<KM4FJoin> joins(m_tracks.size());
    for (size_t i = 0; i < joins.size(); ++i)
    {
        const KM4FRemuxTrack& track = m_tracks[i];
        KM4F_TRY(FindJoin(track, time, joins[i]));
        if (track.hasPartSamples && joins[i].first.sampleNumber <= track.partFirst)
            return KM4F_Ok;
    }
    for (size_t i = 0; i < joins.size(); ++i)
    {
        KM4F_TRY(CopyUntil(m_tracks[i], joins[i].end));
        if (joins[i].shown)
            m_tracks[i].partEnd = m_tracks[i].FromNs(*joins[i].shown);
    }
    KM4F_TRY(FinishPart(time));
    KM4F_TRY(StartPart(time));
    for (size_t i = 0; i < joins.size(); ++i)
    {
        KM4FRemuxTrack& track = m_tracks[i];
        *track.info.track->cursor = joins[i].first;
        track.flushedTime = joins[i].first.time;
        if (joins[i].first.sampleNumber < joins[i].flushed)
            track.partShown = track.FromNs(joins[i].shown.value_or(time));
        KM4F_TRY(CopyUntil(track, joins[i].flushed));
        if (joins[i].early && joins[i].first.sampleNumber == joins[i].flushed)
            KM4F_TRY(PassOverEarly(track, joins[i]));
    }
    MeasurePart();
    return KM4F_Ok;
}

// Pictures that are seen before the part's first can't be decoded here, and confuse players: the first is decoded in
// the place of the last of them.
KM4FError KM4FRemuxContext::PassOverEarly(KM4FRemuxTrack& track, const KM4FJoin& join)
{
    const KM4FTrack* source = track.info.track;
    const uint64_t passed = SampleDecodeTime(source, join.end) - SampleDecodeTime(source, join.flushed + 1);
    KM4FReadSample first;
    KM4F_TRY(DescribeSample(source, join.first, first));
    if (join.early != join.end - join.flushed - 1 || passed > first.compositionOffset)
        return KM4F_Ok;
    track.flushedTime += passed;
    KM4F_TRY(CopySample(track, static_cast<uint32_t>(passed)));
    KM4FRemuxTrack at = track;
    KM4F_TRY(MoveTo(at, join.end));
    const auto index = static_cast<uint32_t>(&track - m_tracks.data());
    uint32_t left = join.early + 1;
    std::erase_if(m_queue, [&](const QueuedSample& queued) { return queued.track == index && left && left--; });
    return KM4F_Ok;
}

// Looks ahead for pictures that are seen before a time, but decoded behind the one that is seen then.
KM4FError KM4FRemuxContext::MeasureTail(int64_t time)
{
    m_queuedEnd = std::max(m_queuedEnd, time);
    m_tailBytes = 0;
    for (KM4FRemuxTrack track : m_tracks)
    {
        uint64_t bytes = 0;
        for (uint32_t ahead = 0; ahead < kMostReordered && track.MayShowBefore(time); ++ahead)
        {
            bytes += track.next.size + kTablesPerSample;
            if (track.NextPresentation() < time)
                m_tailBytes += std::exchange(bytes, 0);
            KM4F_TRY(track.Step());
        }
    }
    return KM4F_Ok;
}

uint64_t KM4FRemuxContext::PerMilleDone() const
{
    if (!m_info.duration)
        return m_sourceBytes ? Rescale(m_queuedBytes, m_sourceBytes, 1000) : 0;
    const auto end = static_cast<uint64_t>(std::max<int64_t>(m_queuedEnd, 0));
    return Rescale(Rescale(end, kNanoseconds, m_info.timescale), m_info.duration, 1000);
}

bool KM4FRemuxContext::ReportProgress(uint64_t perMille)
{
    return !m_target.isReal || !m_progress ||
           m_progress(static_cast<uint32_t>(std::min<uint64_t>(perMille, 1000)), m_user);
}

// The track whose next sample comes first; of equals the first track. Where a part may begin it begins with what is
// seen: all sound until then belongs to the part before.
KM4FRemuxTrack* KM4FRemuxContext::PickTrack()
{
    KM4FRemuxTrack* picked = nullptr;
    int64_t earliest = 0;
    for (KM4FRemuxTrack& track : m_tracks)
    {
        if (!track.HasNext())
            continue;
        const int64_t time = MayBeginPart(track) ? track.NextPresentation() : track.NextTime();
        if (!picked || time < earliest)
        {
            picked = &track;
            earliest = time;
        }
    }
    return picked;
}

KM4FError KM4FRemuxContext::Queue(KM4FRemuxTrack& track)
{
    m_queue.push_back(
        {static_cast<uint32_t>(&track - m_tracks.data()), track.NextTime(), track.NextPresentation(), m_queuedBytes});
    m_queuedBytes += track.next.size;
    // Subpictures, and stills beside the film, last until the next one, which may be far away; the part does not.
    const uint32_t duration = track.IsAudio()        ? track.SoundDuration(track.next.duration)
                              : &track == Pictures() ? track.next.duration
                                                     : 0;
    m_queuedEnd = std::max(m_queuedEnd, track.NextTime(duration));
    return track.Step();
}

// What the part will have besides the media: its boxes so far, and at most what the queued samples and the end of the
// part add to them.
uint64_t KM4FRemuxContext::PartOverhead() const
{
    constexpr uint64_t mediaDataHeader = 16;
    constexpr uint64_t perTrack = 64; // last durations, edits, last chunk
    uint64_t total = m_partBoxes + mediaDataHeader + perTrack * m_tracks.size() + kTablesPerSample * m_queue.size();
    for (const KM4FChapter& chapter : m_chapters)
        if (const auto time = static_cast<int64_t>(chapter.startTime) * kChapterUnit;
            time >= m_partStart && time < m_queuedEnd)
            total += 9 + chapter.title.size();
    return total;
}

void KM4FRemuxContext::MeasurePart()
{
    KM4FMovieSize size;
    KM4F_GetMovieSize(m_part.get(), &size, KM4FSizeOfBoxes);
    m_partBoxes = size.boxesSize;
}

bool KM4FRemuxContext::IsPartFull() const
{
    const uint32_t point = m_perPartLimits ? m_partIndex : 0;
    if (point >= m_splitPoints.size() || m_queue.empty())
        return false;
    if (m_splitMode == KM4FSplitBySize)
        return m_partBytes + m_queuedBytes - m_queue.front().bytesBefore + m_tailBytes + PartOverhead() >
               m_splitPoints[point];
    const int64_t milliseconds = std::max<int64_t>((m_queuedEnd - m_partStart) / 1000000, 0);
    return m_splitMode == KM4FSplitByTime && static_cast<uint64_t>(milliseconds) > m_splitPoints[point];
}

// Sound is written in runs of up to a quarter of a second, up to half a second ahead of the pictures around it.
std::vector<uint32_t> KM4FRemuxContext::ChunkOrder(size_t count) const
{
    std::vector<uint32_t> order;
    std::vector<bool> isTaken(count);
    size_t audio = 0; // the first sound sample that is not taken
    const auto isAudio = [this](const QueuedSample& sample) { return m_tracks[sample.track].IsAudio(); };
    const int64_t lead = Pictures() ? kAudioLead : 0;
    for (size_t first = 0; first < count;)
    {
        if (isTaken[first])
        {
            ++first;
            continue;
        }
        audio = std::max(audio, first);
        while (audio < count && (isTaken[audio] || !isAudio(m_queue[audio])))
            ++audio;
        if (audio == count || m_queue[audio].time > m_queue[first].time + lead)
        {
            order.push_back(m_queue[first].track);
            isTaken[first] = true;
            continue;
        }
        const QueuedSample& start = m_queue[audio];
        for (size_t i = audio; i < count && m_queue[i].time < start.time + kAudioRun; ++i)
            if (!isTaken[i] && m_queue[i].track == start.track)
            {
                order.push_back(start.track);
                isTaken[i] = true;
            }
    }
    return order;
}

KM4FError KM4FRemuxContext::Flush(size_t count)
{
    for (const uint32_t track : ChunkOrder(count))
        KM4F_TRY(CopySample(m_tracks[track]));
    m_partHasSamples |= count != 0;
    m_queue.erase(m_queue.begin(), m_queue.begin() + static_cast<ptrdiff_t>(count));
    MeasurePart();
    return KM4F_Ok;
}

KM4FError KM4FRemuxContext::CopySample(KM4FRemuxTrack& track, uint32_t decodedLater)
{
    KM4FReadSample source;
    source.buffer = m_sample.data();
    source.capacity = static_cast<uint32_t>(m_sample.size());
    KM4F_TRY(KM4F_ReadSample(m_source.get(), track.info.trackId, &source));
    KM4FWriteSample sample;
    sample.flags = 1;
    if (!track.hasPartSamples)
    {
        track.partFirst = source.index + 1;
        if (source.index)
            ForgetPriming(track.partTrack);
        track.partBase = track.flushedTime;
        // Where the part's time line has the track's first decoding time.
        int64_t start = track.origin + static_cast<int64_t>(track.flushedTime) - track.FromNs(m_partStart);
        if (track.codec->role == KM4FCopiedRole::Subpicture && m_partIndex && start > 0)
        {
            // Subpictures stay on the screen until the next one comes: an empty one holds the place.
            sample.data = kEmptySubpicture;
            sample.size = sizeof kEmptySubpicture;
            sample.duration = static_cast<uint32_t>(std::min<int64_t>(start, UINT32_MAX));
            KM4F_TRY(KM4F_WriteSample(m_part.get(), track.partTrackId, &sample));
            track.partBase -= static_cast<uint64_t>(start);
            start = 0;
        }
        track.partTime = start;
        track.hasPartSamples = true;
    }
    static constexpr uint8_t nothing = 0;
    sample.data = source.size ? static_cast<const void*>(m_sample.data()) : &nothing;
    sample.size = source.size;
    sample.decodeTime = track.flushedTime - track.partBase;
    sample.duration = source.duration;
    sample.compositionOffset = source.compositionOffset - decodedLater;
    sample.flags = source.isSync;
    track.flushedTime += source.duration;
    m_partBytes += sample.size;
    return KM4F_WriteSample(m_part.get(), track.partTrackId, &sample);
}

KM4FError KM4FRemuxContext::CopyUntil(KM4FRemuxTrack& track, uint32_t sampleNumber)
{
    while (track.info.track->cursor->sampleNumber < sampleNumber)
        KM4F_TRY(CopySample(track));
    return KM4F_Ok;
}

KM4FError KM4FRemuxContext::StartPart(int64_t startTime)
{
    m_partStart = startTime;
    m_partHasSamples = false;
    m_partBytes = 0;
    std::vector<uint8_t> name;
    if (m_target.isReal)
    {
        uint32_t size = 0;
        if (!m_partName(nullptr, &size, m_user))
            return KM4F_Refused;
        name.resize(std::max(size, 1u));
        if (!m_partName(name.data(), nullptr, m_user))
            return KM4F_Refused;
    }
    const KM4FFileType& ftyp = *m_source->root->ftyp;
    const KM4FPartPlan plan = m_target.isReal ? m_plans.at(m_partIndex) : KM4FPartPlan{};
    KM4FOpenParams params;
    params.io = KM4FCountingCallbacks;
    params.user = &m_target;
    params.path = name.data();
    params.majorBrand = ftyp.majorBrand;
    params.minorVersion = ftyp.minorVersion;
    params.compatibleBrands = ftyp.compatibleBrands.empty() ? &ftyp.majorBrand : ftyp.compatibleBrands.data();
    params.compatibleBrandCount = std::max<uint32_t>(1, static_cast<uint32_t>(ftyp.compatibleBrands.size()));
    // A coarse clock would shift the tracks against each other, and cut into them.
    params.timescale = m_info.timescale * (m_info.timescale ? (kSmallestTimescale - 1) / m_info.timescale + 1 : 1);
    params.flags = m_info.flags;
    params.reserveSize = m_reserveMovieHeader ? plan.reserve : 0;
    params.expectedMediaSize = plan.mediaBytes;
    params.creator = kCreator;
    params.samplesPerChunk = 16;
    KM4FMovie* part = nullptr;
    KM4F_TRY(KM4F_Open(&part, &params, KM4FOpenCreate));
    m_part.reset(part);
    for (KM4FRemuxTrack& track : m_tracks)
        KM4F_TRY(AddPartTrack(track));
    MeasurePart();
    return KM4F_Ok;
}

KM4FError KM4FRemuxContext::AddPartTrack(KM4FRemuxTrack& track)
{
    const KM4FTrackInfo& info = track.info;
    const KM4FTrack* source = info.track;
    KM4FTrackParams params;
    params.codecId = track.codec->codecId;
    if (track.codec->role == KM4FCopiedRole::Audio)
    {
        params.sampleRate = info.codecWords[0];
        params.channelCount = static_cast<uint16_t>(info.codecWords[2]);
    }
    else
    {
        params.width = info.codecWords[0];
        params.height = info.codecWords[1];
    }
    params.ac3 = track.syncframe;
    if (!track.codec->fill(source, params))
        return KM4F_Missing;
    params.placement = source->tkhd.get();
    if (const KM4FVisualSampleEntry* entry = VisualEntry(source))
    {
        params.pixelAspect = entry->pasp.get();
        params.colours = entry->colr.get();
    }
    params.timescale = info.timescale;
    params.language = info.language;
    params.handlerName = info.handlerName;
    params.trackId = info.trackId;
    // References to tracks that stay behind would lead nowhere.
    std::vector<uint32_t> references;
    if (source->tref)
        std::ranges::copy_if(source->tref->trackIds, std::back_inserter(references), [this](uint32_t id) {
            return std::ranges::any_of(m_tracks,
                                       [id](const KM4FRemuxTrack& other) { return other.info.trackId == id; });
        });
    if (!references.empty())
    {
        params.referenceKind = source->tref->kind;
        params.referenceCount = static_cast<uint32_t>(references.size());
        params.referenceTrackIds = references.data();
    }
    track.partTrackId = KM4F_AddTrack(m_part.get(), &params);
    track.partTrack = KM4F_FindTrack(m_part->root.get(), track.partTrackId);
    track.hasPartSamples = false;
    track.partShown = track.FromNs(m_partStart);
    track.partEnd.reset();
    if (!track.partTrack)
        return KM4F_Missing;
    // Some sound, too, can't start at every frame.
    if (SampleTable(source)->stss && !SampleTable(track.partTrack)->stss)
        return AddSampleTableChild(*m_part, track.partTrack, KM4FBox_stss);
    return KM4F_Ok;
}

// Shows the samples when the source does, and hides those that the part only has for others. cut: where the source goes
// on in another part, ns; what would still be seen then ends there.
void KM4FRemuxContext::PlaceOnTimeLine(const KM4FRemuxTrack& track, std::optional<int64_t> cut)
{
    const KM4FSampleTable& table = *SampleTable(track.partTrack);
    const KM4FCompositionSpan span = MeasureSamples(track.partTrack);
    // Of the first picture: in the media, and on the source's time line. Offsets that were all alike are gone from the
    // table, but not from the times.
    const int64_t reorder = table.ctts ? span.smallest : 0;
    const int64_t partStart = track.FromNs(m_partStart);
    const int64_t first = partStart + track.partTime + reorder + table.compositionShift;
    int64_t end = first + static_cast<int64_t>(MediaHeader(track.partTrack)->duration);
    int64_t start = std::max({first, track.start, track.partShown});
    if (start >= end)
        start = first; // else nothing would be left to show
    std::optional<int64_t> last;
    if (cut)
        last = track.IsAudio() ? first + span.largest - span.smallest + track.SoundDuration(span.durationOfLargest)
                               : track.FromNs(*cut);
    for (const std::optional<int64_t>& limit : {track.end, track.partEnd, last})
        if (limit && *limit > start)
            end = std::min(end, *limit);
    // Rounded to the movie's clock so that the last sample is there to its end, and none that is hidden behind it.
    const int64_t timescale = track.info.timescale;
    const int64_t movieTimescale = m_part->root->moov->mvhd->timescale;
    const bool hidesSamples = first + span.largest - span.smallest >= end;
    const __int128 duration = static_cast<__int128>(end - start) * movieTimescale + (hidesSamples ? 0 : timescale - 1);
    ShowMedia(track.partTrack,
              static_cast<uint64_t>(RescaleSigned(std::max<int64_t>(start - partStart, 0), timescale, movieTimescale)),
              reorder + start - first, static_cast<uint64_t>(duration / timescale));
}

KM4FError KM4FRemuxContext::FinishPart(std::optional<int64_t> endTime)
{
    const int64_t start = RescaleSigned(m_partStart, kChapterUnit, 1);
    const int64_t end = endTime ? RescaleSigned(*endTime, kChapterUnit, 1) : INT64_MAX;
    for (const KM4FChapter& chapter : m_chapters)
        if (const auto time = static_cast<int64_t>(chapter.startTime); time >= start && time < end)
            KM4F_TRY(AddChapter(m_part.get(), static_cast<uint64_t>(time - start), chapter.title.c_str()));
    KM4F_TRY(KM4F_Finalize(m_part.get()));
    for (const KM4FRemuxTrack& track : m_tracks)
    {
        // Of several tracks of a kind, players begin with those that the source has on.
        track.partTrack->tkhd->flags = track.info.track->tkhd->flags;
        track.partTrack->tkhd->alternateGroup = track.info.track->tkhd->alternateGroup;
        if (track.hasPartSamples)
            PlaceOnTimeLine(track, endTime);
    }
    KM4F_TRY(ComputeDurations(*m_part, *m_part->root));
    if (!m_target.isReal)
        KM4F_TRY(PlanPart());
    ++m_partIndex;
    return KM4F_Close(m_part.release());
}

KM4FError KM4FRemuxContext::PlanPart()
{
    KM4FMovieSize size;
    KM4F_TRY(KM4F_GetMovieSize(m_part.get(), &size, KM4FSizeOfBoxes));
    uint64_t reserve = size.boxesSize - size.fileTypeSize;
    // The header in front moves the media data back, and may take chunk offsets beyond 32 bits.
    if (m_reserveMovieHeader)
        for (uint64_t before = 0; before != reserve;)
        {
            before = reserve;
            reserve = size.boxesSize - size.fileTypeSize;
            for (const auto& track : m_part->root->moov->tracks)
                if (const auto& stco = *SampleTable(track.get())->stco;
                    stco.largest <= UINT32_MAX && stco.largest + before > UINT32_MAX)
                    reserve += 4 * stco.entries.size();
        }
    m_plans.push_back({m_partBytes, static_cast<uint32_t>(reserve)});
    return KM4F_Ok;
}

} // namespace

KM4FError KM4F_Remux(const void* inputPath, KM4FPartNameCallback partName, KM4FProgressCallback progress,
                     uint32_t splitMode, const uint64_t* splitPoints, uint32_t splitPointCount, uint32_t perPartLimits,
                     uint32_t reserveMovieHeader, const KM4FIoCallbacks* io, void* user)
{
    if (!partName || (splitMode && (!splitPoints || !splitPointCount)))
        return KM4F_BadArgument;
    return WithoutExceptions([&] {
        const std::span points(splitPoints, splitPoints ? splitPointCount : 0);
        return KM4FRemuxContext(partName, progress, splitMode, points, perPartLimits != 0, reserveMovieHeader != 0, io,
                                user)
            .Run(inputPath);
    });
}
