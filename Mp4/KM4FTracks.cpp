// Creating, finding and describing tracks, and the sums that are made when a movie was read or is finished.
#include "Mp4/KM4FTracks.h"

#include "Mp4/KM4FConfig.h"
#include "Mp4/KM4FTrackParams.h"

#include <algorithm>

namespace
{

// What BuildTrack fills in for a handler kind: the name used when the caller has none, and the
// media header box to create.
struct KM4FHandlerDefaults
{
    uint32_t kind;
    const char* name;
    uint32_t mediaHeader;
};

// The last row must stay last, because BuildTrack steps back to it from the end when a kind isn't
// listed.
constexpr KM4FHandlerDefaults kHandlerDefaults[] = {
    {KM4FHandlerVideo, "Video Media Handler", KM4FBox_vmhd},
    {KM4FHandlerSound, "Sound Media Handler", KM4FBox_smhd},
    {KM4FHandlerHint, "Hint Media Handler", KM4FBox_hmhd},
    {KM4FHandlerSubpicture, "Subpicture Media Handler", KM4FBox_nmhd},
    {KM4FHandlerSubtitle, "Subtitle Media Handler", KM4FBox_nmhd},
    {KM4FHandlerInterleaved, "Interleaved Media Handler", KM4FBox_vmhd},
    {KM4FHandlerStreamingExtension, "Streaming Extension Media Handler", KM4FBox_nmhd},
    {KM4FHandlerText, "SubtitleHandler", KM4FBox_nmhd},
    {KM4FHandlerUnknown, "Default Media Handler", KM4FBox_nmhd}, // every other kind
};

// Creates the boxes from the outside in, since each list of children needs its parent. On an error
// the track is left half built, and KM4F_CreateTrack removes it.
KM4FError BuildTrack(KM4FMovie& movie, KM4FRoot& root, KM4FTrack* track, uint32_t handlerKind,
                     const KM4FTrackParams* params, uint32_t timescale, const char* handlerName,
                     const KM4FLanguage* language, uint32_t trackId)
{
    const auto create = [&](const KM4FChildList& list, std::initializer_list<uint32_t> boxes) -> KM4FError {
        for (const uint32_t box : boxes)
            KM4F_TRY(CreateChildBox(movie, track, list, box));
        return KM4F_Ok;
    };
    // Needed below for the next free track ID.
    if (!root.moov->mvhd)
        return KM4F_Missing;
    KM4F_TRY(create(KM4FTrakChildren, {KM4FBox_tkhd}));
    // A reference kind with a count of 0 still creates the tref box, with no IDs in it.
    if (params && params->referenceKind)
    {
        KM4F_TRY(create(KM4FTrakChildren, {KM4FBox_tref}));
        track->tref->kind = params->referenceKind;
        for (uint32_t i = 0; i < params->referenceCount; ++i)
            KM4F_TRY(AddTrackReference(track, params->referenceTrackIds[i]));
    }
    KM4F_TRY(create(KM4FTrakChildren, {KM4FBox_mdia}));
    KM4F_TRY(create(KM4FMdiaChildren, {KM4FBox_mdhd, KM4FBox_hdlr, KM4FBox_minf}));
    Handler(track)->kind = handlerKind;
    track->tkhd->trackId = trackId ? trackId : root.moov->mvhd->nextTrackId;
    MediaHeader(track)->timescale = timescale;
    if (language)
        MediaHeader(track)->language = *language;

    const auto* defaults = std::ranges::find(kHandlerDefaults, handlerKind, &KM4FHandlerDefaults::kind);
    // One step back from the end is the row for unknown kinds.
    if (defaults == std::end(kHandlerDefaults))
        --defaults;
    KM4F_TRY(create(KM4FMinfChildren, {KM4FBox_dinf, KM4FBox_stbl, defaults->mediaHeader}));
    KM4F_TRY(create(KM4FDinfChildren, {KM4FBox_dref}));
    AddDataReference(track);
    KM4F_TRY(create(KM4FStblChildren, {KM4FBox_stsd, KM4FBox_stts, KM4FBox_stsc, KM4FBox_stsz, KM4FBox_stco}));
    // An stss box lists the samples at which decoding can start; a track without one says that it
    // can start at any sample. FinishTracks drops the box again where it is trivial.
    if (handlerKind == KM4FHandlerVideo || handlerKind == KM4FHandlerInterleaved)
        KM4F_TRY(create(KM4FStblChildren, {KM4FBox_stss}));
    PrepareSampleDescriptions(track, handlerKind);
    // Volume is 8.8 fixed point, so 0x100 is full volume. The rate is 16.16: 48000 becomes
    // 0xBB800000, while 96000 does not fit.
    if (handlerKind == KM4FHandlerSound)
    {
        track->tkhd->volume = 0x100;
        // A rate that 16 bits cannot hold is 0 here; the timescale tells it.
        AudioEntry(track)->sampleRate = timescale <= UINT16_MAX ? timescale << 16 : 0;
    }
    return SetHandlerName(track, handlerName ? handlerName : defaults->name);
}

// ---- durations

uint64_t MediaDuration(const KM4FTrack* track)
{
    // Without composition offsets the sum of the decoding durations is the answer. With them the
    // span of the composition times counts instead.
    const KM4FSampleTable& table = *SampleTable(track);
    const KM4FCompositionSpan span = MeasureSamples(track);
    uint64_t duration = span.decodeDuration;
    if (table.ctts && span.sampleCount)
    {
        // The span ends where the last shown sample starts, so the mean distance is added for that
        // sample. Four samples at 0, 1000, 2000 and 3000 span 3000, and 3000 / 3 more makes 4000.
        duration = static_cast<uint64_t>(span.largest) - static_cast<uint64_t>(span.smallest);
        if (const uint32_t count = SampleCount(track); count > 1)
            duration += duration / (count - 1);
        // If one nonzero delta holds for the whole track, the estimate is rounded to the nearest
        // multiple of it.
        if (const auto& runs = table.stts->entries; runs.size() == 1 && runs[0].value)
            duration = (duration + runs[0].value / 2) / runs[0].value * runs[0].value;
    }
    // A set top bit means the difference went below zero, which counts as no duration.
    return duration >> 63 ? 0 : duration;
}

// Walks the samples of a track with their decoding times.
class SampleTimes
{
public:
    // Runs with no samples at the start are skipped at once, so that End is right for the first
    // sample.
    explicit SampleTimes(const KM4FTrack* track) : m_runs(SampleTable(track)->stts->entries) { SkipEmptyRuns(); }
    uint64_t Time() const { return m_time; }
    uint64_t End() const { return m_time + Delta(); }
    void Next()
    {
        m_time += Delta();
        ++m_position;
        SkipEmptyRuns();
    }

private:
    // Past the last run the delta is 0 and the time stands still.
    uint32_t Delta() const { return m_run < m_runs.size() ? m_runs[m_run].value : 0; }
    // Restores the rule that m_position lies inside the current run, or that all runs are used up.
    // Runs of {2 samples, 10}, {0, 5} and {1, 20} give the times 0, 10 and 20, and the last sample
    // ends at 40.
    void SkipEmptyRuns()
    {
        for (; m_run < m_runs.size() && m_position >= m_runs[m_run].sampleCount; ++m_run)
            m_position = 0;
    }

    // Refers to the entries of the track's table, which must not change while a walk is under way.
    const std::vector<KM4FRun>& m_runs;
    size_t m_run = 0;
    uint32_t m_position = 0;
    uint64_t m_time = 0;
};

// The most bytes in any stretch of a second, measured from the end of a sample; its own bytes count too.
uint64_t LargestSecond(const KM4FTrack* track, uint32_t timescale)
{
    const KM4FSampleTable& table = *SampleTable(track);
    const KM4FSampleSizeTable& sizes = *table.stsz;
    // With one size and one delta the window can be counted directly, rounding up. A delta of 1024
    // at a timescale of 48000 gives (1024 + 48000 + 1023) / 1024 = 48 samples, or fewer if the
    // track is shorter.
    if (sizes.entries.empty() && table.stts->entries.size() == 1 && table.stts->entries[0].value)
    {
        const uint64_t delta = table.stts->entries[0].value;
        return sizes.sampleSize * std::min<uint64_t>(sizes.sampleCount, (delta + timescale + delta - 1) / delta);
    }
    // Two walks over the same samples: first marks the start of the window and last runs ahead to
    // its end. Neither goes back, so the time needed grows only linearly with the number of
    // samples.
    SampleTimes first(track);
    SampleTimes last(track);
    uint64_t bytes = 0;
    uint64_t largest = 0;
    for (uint32_t i = 0, end = 0; i < sizes.sampleCount; ++i)
    {
        // Takes in the samples that start less than a second after the end of sample i. The sum
        // carries over from the previous window, so a sample is added once.
        for (; end < sizes.sampleCount && last.Time() < first.End() + timescale; ++end, last.Next())
            bytes += SampleSize(&sizes, end);
        largest = std::max(largest, bytes);
        // With a delta and a timescale of 0 the window can be empty, and bytes that were not added
        // must not be taken off.
        if (end > i)
            bytes -= SampleSize(&sizes, i);
        first.Next();
    }
    return largest;
}

// Values above 32 bits stay at the maximum instead of wrapping to a small number.
uint32_t Clamp32(uint64_t value)
{
    return static_cast<uint32_t>(std::min<uint64_t>(value, UINT32_MAX));
}

// ---- finishing

// Adds what the table of decoding times still lacks: the duration of the last sample.
void FinishLastSample(KM4FTrack* track)
{
    const KM4FTrackWriteState& state = track->write;
    // The duration of the sample shown last is taken as it was given, else as the distance between
    // the two largest composition times, else as 1.
    uint64_t duration = state.durationOfMax;
    if (!duration)
        duration = state.maxCompositionTime - state.secondMaxCompositionTime;
    if (!duration)
        duration = 1;
    // Chosen so that the decoding times cover as much as the composition times. With compositions
    // from 2000 to 5000, a duration of 1000 and decoding times from 0 to 3000 this is 4000 - 3000
    // = 1000. It can turn out negative.
    const auto last = static_cast<int32_t>((state.maxCompositionTime - state.minCompositionTime + duration) -
                                           (state.lastDecodeTime - state.firstDecodeTime));
    KM4FRunTable* stts = SampleTable(track)->stts.get();
    // In PCM mode the remainder is a number of samples that last 1 each. Otherwise one sample is
    // added: with the previous duration if nothing positive is left, and with the full duration if
    // the remainder is just 1 short of it, so 1000 against 1001 becomes 1001.
    if (state.pcmMode)
        AppendTimeToSample(stts, static_cast<uint32_t>(std::max(last, 0)), 1);
    else if (last <= 0)
        AppendTimeToSample(stts, 1, state.lastDuration);
    else
        AppendTimeToSample(stts, 1, static_cast<uint32_t>(duration - last == 1 ? duration : last));
}

bool IsOfKind(const KM4FTrack* track, std::span<const uint32_t> kinds)
{
    return std::ranges::find(kinds, HandlerKind(track)) != kinds.end();
}

// Only the first referenced ID counts. 0 stands for none, as automatic track IDs start at 1.
uint32_t FirstDependency(const KM4FTrack* track)
{
    const KM4FTrackReference* tref = track->tref.get();
    return tref && tref->kind == KM4FReferenceDepends && !tref->trackIds.empty() ? tref->trackIds[0] : 0;
}

} // namespace

// Given an ID, the track goes before the first one with a larger ID: 3 among 1, 2 and 5 lands
// before 5. An ID of 0 puts it at the end. The list owns tracks through pointers, so earlier track
// pointers survive the insertion.
KM4FTrack* InsertTrackSlot(KM4FMovie& movie, KM4FRoot& root, uint32_t trackId)
{
    auto& tracks = root.moov->tracks;
    auto at = tracks.end();
    if (trackId)
        at = std::ranges::find_if(tracks,
                                  [=](const auto& track) { return track->tkhd && track->tkhd->trackId > trackId; });
    const auto slot = tracks.insert(at, std::make_unique<KM4FTrack>());
    (*slot)->moov = root.moov.get();
    // Makes FinishTracks renew the modification time of the movie header.
    if (movie.mode == KM4FOpenCreate || movie.mode == KM4FOpenUpdate)
        movie.modified = true;
    return slot->get();
}

// Returns a track with its full set of boxes but no codec details, or null with the list of tracks
// as before. The movie owns the result.
KM4FTrack* KM4F_CreateTrack(KM4FMovie* movie, KM4FRoot* root, uint32_t handlerKind, const KM4FTrackParams* params,
                            uint32_t timescale, const char* handlerName, const KM4FLanguage* language, uint32_t trackId)
{
    if (!movie || !root || !root->moov)
        return nullptr;
    // Parameters, when given, win over all the separate arguments.
    if (params)
    {
        timescale = params->timescale;
        language = &params->language;
        handlerName = params->handlerName;
        trackId = params->trackId;
    }
    // Track IDs must be unique within a movie. With 0 BuildTrack picks the next free one, so there
    // is nothing to compare.
    if (trackId && KM4F_FindTrack(root, trackId))
        return nullptr;
    // Declared outside the lambda so that the cleanup can reach a track that was inserted but not
    // finished. If the insertion itself failed it is still null, which RemoveTrack accepts.
    KM4FTrack* track = nullptr;
    const KM4FError result = WithoutExceptions([&] {
        track = InsertTrackSlot(*movie, *root, trackId);
        return BuildTrack(*movie, *root, track, handlerKind, params, timescale, handlerName, language, trackId);
    });
    if (result)
    {
        RemoveTrack(*movie, *root, track);
        return nullptr;
    }
    SetNextTrackId(*movie, *root);
    return track;
}

// Destroys the track, so pointers to it or into it are dead afterwards. The next track ID is left
// alone, and a caller that wants the number back has to call SetNextTrackId.
void RemoveTrack(KM4FMovie&, KM4FRoot& root, KM4FTrack* track)
{
    if (track && root.moov)
        std::erase_if(root.moov->tracks, [track](const auto& owned) { return owned.get() == track; });
}

// Tracks without a header have no ID and are passed over. A null root finds nothing.
KM4FTrack* KM4F_FindTrack(const KM4FRoot* root, uint32_t trackId)
{
    if (root && root->moov)
        for (const auto& track : root->moov->tracks)
            if (track->tkhd && track->tkhd->trackId == trackId)
                return track.get();
    return nullptr;
}

KM4FTrack* KM4F_GetTrackByIndex(const KM4FRoot* root, uint32_t index)
{
    return index < KM4F_GetTrackCount(root) ? root->moov->tracks[index].get() : nullptr;
}

uint32_t KM4F_GetTrackCount(const KM4FRoot* root)
{
    return root && root->moov ? static_cast<uint32_t>(root->moov->tracks.size()) : 0;
}

// An unknown ID yields 0, just as the first track does, so it should be asked only about tracks
// that exist.
uint32_t TrackIndexOf(const KM4FRoot* root, uint32_t trackId)
{
    for (uint32_t i = 0; i < KM4F_GetTrackCount(root); ++i)
        if (const auto& track = root->moov->tracks[i]; track->tkhd && track->tkhd->trackId == trackId)
            return i;
    return 0;
}

// Clears the result first, so a failure leaves no old values, though it may leave some fields
// filled. The pointers in the result lead into the movie and last only as long as what they point
// to.
KM4FError KM4F_GetTrackInfo(KM4FMovie* movie, uint32_t trackId, KM4FTrackInfo* info)
{
    if (!movie || !info)
        return KM4F_BadArgument;
    *info = {};
    KM4FTrack* track = KM4F_FindTrack(movie->root.get(), trackId);
    const KM4FMediaHeader* mdhd = MediaHeader(track);
    const KM4FHandler* hdlr = Handler(track);
    const KM4FSampleDescriptions* stsd = SampleDescriptions(track);
    // The accessors above run before this check, so they have to accept a null track.
    if (!track || !track->moov->mvhd || !mdhd || !hdlr || !stsd)
        return KM4F_Missing;
    const uint32_t movieTimescale = track->moov->mvhd->timescale;
    const bool isBoxFile = movie->kind == KM4FFileMp4 || movie->kind == KM4FFileQuickTime;
    const KM4FSampleTable& table = *SampleTable(track);

    info->track = track;
    info->trackId = trackId;
    info->flags = track->tkhd->flags;
    info->layer = track->tkhd->layer;
    info->handlerKind = hdlr->kind;
    if (!hdlr->kind) // then the entries tell
        info->handlerKind = VisualEntry(track) ? KM4FHandlerVideo : AudioEntry(track) ? KM4FHandlerSound : 0u;
    info->handlerName = hdlr->name ? hdlr->name->c_str() : nullptr;
    info->language = mdhd->language;
    info->timescale = mdhd->timescale;
    info->initialDelay = InitialDelay(track);
    // The track header counts in movie time and the result in media time: 5000 at 1000 a second
    // becomes 240000 at 48000.
    info->duration = Rescale(track->tkhd->duration, movieTimescale, mdhd->timescale);
    info->sampleCount = SampleCount(track);
    info->maxSampleSize = MaxSampleSize(track);
    info->descriptionCount = stsd->entryCount;
    if (const KM4FSampleEntry* entry = AnyEntry(track))
        info->fourcc = entry->fourcc;
    if (const KM4FEsDescriptor* descriptor = GetEntryEsDescriptor(track))
    {
        info->objectType = descriptor->objectType;
        info->averageBitrate = descriptor->averageBitrate;
        info->maximumBitrate = descriptor->maxBitrate;
        info->configuration = descriptor->decoderInfo.data();
        info->configurationSize = static_cast<uint32_t>(descriptor->decoderInfo.size());
        // For ASF the size comes from the descriptor's buffer and not from the sample table.
        if (movie->kind == KM4FFileAsf)
            info->maxSampleSize = descriptor->bufferSize;
    }
    // Replaces a configuration already taken from the ES descriptor. Empty input sets a null
    // pointer.
    const auto configure = [info](std::span<const uint8_t> bytes) {
        info->configuration = bytes.empty() ? nullptr : bytes.data();
        info->configurationSize = static_cast<uint32_t>(bytes.size());
    };

    if (info->handlerKind == KM4FHandlerVideo || info->handlerKind == KM4FHandlerInterleaved)
    {
        const KM4FVisualSampleEntry* entry = VisualEntry(track);
        if (!entry)
            return KM4F_Missing;
        const bool isAvc = entry->fourcc == FourCC("avc1");
        // The third word is the number of bytes in an AVC length field, so a stored 3 is reported
        // as 4. It is 0 for other codecs.
        info->codecWords = {entry->width, entry->height,
                            isAvc && entry->avcC ? entry->avcC->lengthSizeMinusOne + 1u : 0};
        // Everything below reads records that only MP4 and QuickTime files have.
        if (!isBoxFile)
            return KM4F_Ok;
        if (table.ctts && !table.ctts->entries.empty())
        {
            // The start of the first edit is preferred. If it is 0, the first composition offset
            // is used.
            const uint64_t mediaTime = FirstMediaTime(track);
            info->compositionShift = mediaTime ? Clamp32(mediaTime) : table.ctts->entries[0].value;
        }
        // For AVC the rates come from btrt alone. A missing one sets them to 0.
        if (isAvc)
        {
            info->averageBitrate = entry->btrt ? entry->btrt->averageBitrate : 0;
            info->maximumBitrate = entry->btrt ? entry->btrt->maxBitrate : 0;
            configure(entry->avcC ? std::span<const uint8_t>(entry->avcC->parameterSets) : std::span<const uint8_t>());
        }
        else if (entry->fourcc == FourCC("vc-1"))
        {
            if (entry->dvc1 && entry->dvc1->profile == 12)
                configure(entry->dvc1->header);
        }
        else if (entry->fourcc == FourCC("hvc1") || entry->fourcc == FourCC("hev1"))
        {
            // The first eight bytes are left out here, unlike in the last branch, which hands out
            // all of them. Exactly eight bytes give a null configuration.
            if (entry->extra.size() >= 8)
                configure(std::span(entry->extra).subspan(8));
        }
        else if (!entry->extra.empty())
            configure(entry->extra);
    }
    else if (info->handlerKind == KM4FHandlerSound)
    {
        const KM4FAudioSampleEntry* entry = AudioEntry(track);
        if (!entry)
            return KM4F_Missing;
        info->codecWords = {entry->Rate(), entry->sampleSize, entry->channelCount};
        if (!entry->extra.empty())
            configure(entry->extra);
    }
    else if (info->handlerKind == KM4FHandlerSubpicture)
    {
        if (!GenericEntry(track))
            return KM4F_Missing;
        // A generic entry has no size, so it is read from the track header, without its fraction.
        info->codecWords = {track->tkhd->width >> 16, track->tkhd->height >> 16, 0};
    }
    return KM4F_Ok;
}

// Returns null when there is nothing to walk or no memory. The iterator only borrows the movie,
// and it has to be released with KM4F_FreeTrackIterator.
KM4FTrackIterator* KM4F_CreateTrackIterator(KM4FMovie* movie, uint32_t filter, uint32_t handlerKind)
{
    return movie && movie->root ? new (std::nothrow) KM4FTrackIterator{movie, filter != 0, handlerKind, 0} : nullptr;
}

KM4FError KM4F_NextTrack(KM4FTrackIterator* iterator, KM4FTrackInfo* info)
{
    if (!iterator || !info)
        return KM4F_BadArgument;
    // The list is looked up on each call, so tracks appended during the walk are still met.
    // Removing one that was already passed shifts the rest, and the next track is skipped.
    const KM4FRoot* root = iterator->movie->root.get();
    while (iterator->next < KM4F_GetTrackCount(root))
    {
        const KM4FTrack* track = KM4F_GetTrackByIndex(root, iterator->next);
        // Advanced before the track is examined, so after an error the next call goes on with the
        // following track.
        ++iterator->next;
        if (iterator->filter && HandlerKind(track) != iterator->handlerKind)
            continue;
        return track->tkhd ? KM4F_GetTrackInfo(iterator->movie, track->tkhd->trackId, info) : KM4F_Missing;
    }
    return KM4F_End;
}

void KM4F_FreeTrackIterator(KM4FTrackIterator* iterator)
{
    delete iterator;
}

// Gaps are not filled: tracks 1 and 5 give 6. Without tracks the next ID is 1.
void SetNextTrackId(KM4FMovie&, KM4FRoot& root)
{
    uint32_t largest = 0;
    for (const auto& track : root.moov->tracks)
        if (track->tkhd)
            largest = std::max(largest, track->tkhd->trackId);
    if (root.moov->mvhd)
        root.moov->mvhd->nextTrackId = largest + 1;
}

// Works from the inside out: media duration from the samples, track duration from that or the
// edits, and movie duration from the longest track.
KM4FError ComputeDurations(KM4FMovie& movie, KM4FRoot& root)
{
    KM4FMovieHeader* mvhd = root.moov ? root.moov->mvhd.get() : nullptr;
    if (!mvhd)
        return KM4F_Missing;
    uint64_t longest = 0;
    for (const auto& track : root.moov->tracks)
    {
        KM4FMediaHeader* mdhd = MediaHeader(track.get());
        if (!track->tkhd || !mdhd)
            continue;
        const KM4FSampleTable* table = SampleTable(track.get());
        // In scan mode the duration that was read from the media header stands.
        if (movie.mode != KM4FOpenScan && table && table->stts)
            mdhd->duration = MediaDuration(track.get());
        const auto toMovie = [&](uint64_t duration) {
            // Rescale would answer a zero timescale with all ones, so that case is turned into 0
            // here. Otherwise 96000 at 48000 a second becomes 2000 in a movie that counts 1000.
            return mdhd->timescale ? Rescale(duration, mdhd->timescale, mvhd->timescale) : 0;
        };
        uint64_t duration = toMovie(mdhd->duration);
        if (EditList(track.get()))
        {
            // The edits of a movie that is read stay as they are, unless they were made before its samples were known.
            const bool isFragmented = root.moov->mvex && movie.mode != KM4FOpenScan;
            if (track->write.hasSamples || movie.kind == KM4FFileAvi || isFragmented)
                SetFirstEditDuration(track.get(), duration);
            // Edits decide how long a track plays, even where that differs from its media. A total
            // of 0 is ignored and the media duration stays.
            if (const uint64_t total = TotalEditDuration(track.get()))
                duration = total;
        }
        track->tkhd->duration = duration;
        longest = std::max(longest, duration);
    }
    // The headers of a fragmented file know nothing of its samples; then the announced duration is all there is.
    if (longest || movie.mode != KM4FOpenScan)
        mvhd->duration = longest;
    return KM4F_Ok;
}

// Needs the media durations that ComputeDurations sets, so it has to run after it.
void ComputeBitrates(KM4FMovie&, KM4FRoot& root)
{
    for (const auto& track : root.moov->tracks)
    {
        const KM4FMediaHeader* mdhd = MediaHeader(track.get());
        const KM4FSampleTable* table = SampleTable(track.get());
        if (!mdhd || !table || !table->stsz || !table->stts)
            continue;
        const uint64_t bytes = TotalSampleSize(track.get());
        const uint64_t timescale = mdhd->timescale;
        const uint64_t duration = mdhd->duration;
        // Bytes per second times eight: 1000000 bytes over 480000 units at 48000 a second are
        // 100000 bytes, or 800000 bits. The test for 0 keeps Rescale from returning all ones.
        const uint32_t average = duration ? Clamp32(Rescale(bytes, duration, timescale) * 8) : 0;
        const uint32_t maximum = Clamp32(LargestSecond(track.get(), mdhd->timescale) * 8);
        const uint32_t bufferSize = MaxSampleSize(track.get());
        // Generic because the ES descriptor and the btrt record are different types with the same
        // three fields. A track may have either, both or neither.
        const auto fill = [&](auto* record) {
            if (!record)
                return;
            record->bufferSize = bufferSize;
            record->maxBitrate = maximum;
            record->averageBitrate = average;
        };
        fill(GetEntryEsDescriptor(track.get()));
        const KM4FVisualSampleEntry* entry = VisualEntry(track.get());
        fill(entry ? entry->btrt.get() : nullptr);

        if (!root.prof || !track->tkhd)
            continue;
        // Profile entries hold thousands of bits per second, rounded down.
        const auto summarize = [&](auto& profile) {
            profile.flagWord |= 2;
            profile.averageBitrate = average / 1000;
            profile.maximumBitrate = maximum / 1000;
        };
        for (KM4FPspAudioProfile& profile : root.prof->audio)
            if (profile.trackId == track->tkhd->trackId)
                summarize(profile);
        for (KM4FPspVideoProfile& profile : root.prof->video)
            if (profile.trackId == track->tkhd->trackId)
            {
                const uint32_t delta = MinSampleDelta(track.get());
                summarize(profile);
                // Frame rates are 16.16 fixed point, so 25 pictures a second are 25 x 65536 =
                // 1638400. The average comes from the number of samples, the maximum from the
                // shortest delta.
                profile.averageFrameRate =
                    duration ? Clamp32(Rescale(SampleCount(track.get()), duration, timescale * 65536)) : 0;
                profile.maximumFrameRate = delta ? Clamp32(timescale * 65536 / delta) : 0;
                if (HasVariableSampleDelta(track.get()))
                    profile.flagWord |= 4;
            }
    }
}

// Completes the sample tables first, then the durations that follow from them, then the bitrates,
// which need both. The time stamps come last.
KM4FError FinishTracks(KM4FMovie& movie, KM4FRoot& root)
{
    if (!root.moov || !root.moov->mvhd)
        return KM4F_Missing;
    for (const auto& owned : root.moov->tracks)
    {
        KM4FTrack* track = owned.get();
        DropTrivialSyncSamples(movie, track);
        if (!track->write.hasSamples)
            continue;
        // A resumed track keeps the offsets and the edit it already had. For others this comes
        // before the test of ctts below, so offsets that prove trivial cause no edit.
        if (!track->write.resumed)
            DropTrivialCompositionOffsets(movie, track);
        FinishLastSample(track);
        const KM4FTrackWriteState& state = track->write;
        // The delay between the first decoding time and the first picture shown. With 2000 the
        // first edit starts at media time 2000, and the track begins with a picture instead of a
        // gap.
        const uint64_t reorder = state.minCompositionTime - state.firstDecodeTime;
        if (reorder && SampleTable(track)->ctts && !state.resumed)
            SetFirstEditMediaTime(track, static_cast<int64_t>(reorder));
    }
    KM4F_TRY(ComputeDurations(movie, root));
    ComputeBitrates(movie, root);
    // Taken once, so that all headers changed by this call bear the same time.
    const uint64_t now = CurrentTime1904();
    for (const auto& track : root.moov->tracks)
        if (track->write.hasSamples)
        {
            track->tkhd->modificationTime = MediaHeader(track.get())->modificationTime = now;
            // Cleared only now, as ComputeDurations still reads it. It also keeps a second call
            // from adding the last sample again.
            track->write.hasSamples = false;
        }
    if (movie.modified)
        root.moov->mvhd->modificationTime = now;
    return KM4F_Ok;
}

// Puts the tracks of the given kinds into one group of alternatives, of which a player is to
// choose one.
void ApplyAlternateGroups(KM4FMovie& movie, std::span<const uint32_t> handlerKinds)
{
    const auto& tracks = movie.root->moov->tracks;
    const KM4FTrack* first = nullptr;
    uint32_t independent = 0;
    for (const auto& track : tracks)
        if (track->tkhd && IsOfKind(track.get(), handlerKinds) && !FirstDependency(track.get()))
        {
            first = first ? first : track.get();
            ++independent;
        }
    // Tracks that depend on another are no alternatives of their own, so at least two independent
    // ones are needed.
    if (independent < 2)
        return;
    for (const auto& track : tracks)
        if (track->tkhd && IsOfKind(track.get(), handlerKinds))
        {
            track->tkhd->alternateGroup = 1;
            // Bit 0 of the flags marks a track as enabled. It stays for the first independent
            // track and for those that depend on it: if 3 depends on 1, then 1 and 3 keep it and 2
            // loses it.
            if (track.get() != first && FirstDependency(track.get()) != first->tkhd->trackId)
                track->tkhd->flags &= ~1u;
        }
}
