// Tracks of a movie: their records, sample tables, and the reading and writing of samples.
#pragma once

#include "Mp4/KM4FBoxes.h"

struct KM4FTrackParams;

// ---- the records below a track, null where one is missing

inline KM4FMediaHeader* MediaHeader(const KM4FTrack* track)
{
    return track && track->mdia ? track->mdia->mdhd.get() : nullptr;
}
inline KM4FHandler* Handler(const KM4FTrack* track)
{
    return track && track->mdia ? track->mdia->hdlr.get() : nullptr;
}
inline KM4FMediaInformation* MediaInformation(const KM4FTrack* track)
{
    return track && track->mdia ? track->mdia->minf.get() : nullptr;
}
inline KM4FSampleTable* SampleTable(const KM4FTrack* track)
{
    auto* minf = MediaInformation(track);
    return minf ? minf->stbl.get() : nullptr;
}
inline KM4FEditList* EditList(const KM4FTrack* track)
{
    return track && track->edts ? track->edts->elst.get() : nullptr;
}
inline uint32_t HandlerKind(const KM4FTrack* track)
{
    auto* handler = Handler(track);
    return handler ? handler->kind : KM4FHandlerUnknown;
}
// Whether a track has pictures, sound or subpictures for its viewer.
bool MayBeShown(const KM4FTrack* track);
// The same of one that can't be read, by its bytes: in doubt it has.
bool MayBeShown(std::span<const uint8_t> bytes);
inline uint32_t SampleCount(const KM4FTrack* track)
{
    auto* stbl = SampleTable(track);
    return stbl && stbl->stsz ? stbl->stsz->sampleCount : 0;
}

// ---- tracks

struct KM4FTrackInfo
{
    KM4FTrack* track = nullptr;
    uint32_t trackId = 0;
    uint32_t flags = 0;
    int16_t layer = 0;
    uint32_t handlerKind = 0;
    uint32_t fourcc = 0;
    uint32_t objectType = 0;
    const char* handlerName = nullptr;
    KM4FLanguage language{};
    uint32_t timescale = 0;
    uint32_t compositionShift = 0;
    uint64_t initialDelay = 0; // movie timescale
    uint64_t duration = 0;     // media timescale
    uint32_t sampleCount = 0;
    uint32_t maxSampleSize = 0;
    uint32_t descriptionCount = 0;
    // video: width, height, NAL length size; audio: sample rate, bits, channels; subpicture: width, height
    std::array<uint32_t, 3> codecWords{};
    uint32_t averageBitrate = 0;
    uint32_t maximumBitrate = 0;
    const uint8_t* configuration = nullptr;
    uint32_t configurationSize = 0;
};

struct KM4FTrackIterator
{
    KM4FMovie* movie;
    bool filter;
    uint32_t handlerKind;
    uint32_t next;
};

KM4FTrack* KM4F_CreateTrack(KM4FMovie* movie, KM4FRoot* root, uint32_t handlerKind, const KM4FTrackParams* params,
                            uint32_t timescale, const char* handlerName, const KM4FLanguage* language,
                            uint32_t trackId);
KM4FTrack* KM4F_FindTrack(const KM4FRoot* root, uint32_t trackId);
KM4FTrack* KM4F_GetTrackByIndex(const KM4FRoot* root, uint32_t index);
uint32_t KM4F_GetTrackCount(const KM4FRoot* root);
uint32_t TrackIndexOf(const KM4FRoot* root, uint32_t trackId);
// A track ID of 0 appends; otherwise the slot goes where ascending IDs put it.
KM4FTrack* InsertTrackSlot(KM4FMovie& movie, KM4FRoot& root, uint32_t trackId);
void RemoveTrack(KM4FMovie& movie, KM4FRoot& root, KM4FTrack* track);

KM4FError KM4F_GetTrackInfo(KM4FMovie* movie, uint32_t trackId, KM4FTrackInfo* info);
KM4FTrackIterator* KM4F_CreateTrackIterator(KM4FMovie* movie, uint32_t filter, uint32_t handlerKind);
KM4FError KM4F_NextTrack(KM4FTrackIterator* iterator, KM4FTrackInfo* info);
void KM4F_FreeTrackIterator(KM4FTrackIterator* iterator);

void SetNextTrackId(KM4FMovie& movie, KM4FRoot& root);
KM4FError ComputeDurations(KM4FMovie& movie, KM4FRoot& root);
void ComputeBitrates(KM4FMovie& movie, KM4FRoot& root);
KM4FError FinishTracks(KM4FMovie& movie, KM4FRoot& root);
void ApplyAlternateGroups(KM4FMovie& movie, std::span<const uint32_t> handlerKinds);

KM4FTrackExtends* FindTrackExtends(const KM4FMoov* moov, uint32_t trackId);

// ---- header boxes

KM4FError SetHandlerName(KM4FTrack* track, const char* name);
KM4FDataReference* AddDataReference(KM4FTrack* track);
KM4FError AddTrackReference(KM4FTrack* track, uint32_t trackId);
KM4FError SetTrackReferenceKind(KM4FTrack* track, uint32_t kind);

KM4FError AppendEdit(KM4FTrack* track, uint64_t segmentDuration, int64_t mediaTime, int16_t rateInteger = 1,
                     int16_t rateFraction = 0);
// The track shows its media from a time in it on, a while after the movie's start. The other times are the movie's. A
// duration of 0 becomes that of the written samples when the movie is finished.
void ShowMedia(KM4FTrack* track, uint64_t delay, int64_t mediaTime, uint64_t duration = 0);
uint64_t InitialDelay(const KM4FTrack* track);
uint64_t FirstMediaTime(const KM4FTrack* track);
uint64_t TotalEditDuration(const KM4FTrack* track);
void SetFirstEditDuration(KM4FTrack* track, uint64_t duration);
void SetFirstEditMediaTime(KM4FTrack* track, int64_t mediaTime);
KM4FEdit* FirstMediaEdit(const KM4FTrack* track); // the first that shows something, or null

// ---- sample tables: appending

KM4FError AppendTimeToSample(KM4FRunTable* table, uint32_t count, uint32_t value);
KM4FError AppendSampleToChunk(KM4FTrack* track, uint32_t firstChunk, uint32_t samplesPerChunk,
                              uint32_t sampleDescriptionIndex);
KM4FError AppendSampleSize(KM4FTrack* track, uint32_t size, uint32_t count);
KM4FError AppendChunkOffset(KM4FTrack* track, uint64_t offset);
KM4FError AppendSyncSample(KM4FTrack* track, uint32_t sampleNumber);

// ---- sample tables: looking up. Sample numbers are 1-based.

uint64_t SampleDecodeTime(const KM4FTrack* track, uint32_t sampleNumber);
uint32_t SampleAtTime(const KM4FTrack* track, uint64_t time); // 0: at or after the end
// The first sample presented at or after a time, 0 when there is none. Composition offsets are needed.
uint32_t SampleAtCompositionTime(const KM4FTrack* track, int64_t time);
KM4FError LocateSampleInTimeTable(const KM4FRunTable* table, uint32_t sampleNumber, uint32_t* run, uint32_t* position);
KM4FError LocateSampleInChunks(const KM4FTrack* track, uint32_t sampleNumber, uint32_t* entry, uint32_t* chunk,
                               uint32_t* indexInChunk, uint32_t* firstSampleOfChunk);
uint32_t SampleSize(const KM4FSampleSizeTable* table, uint32_t index); // 0-based
uint64_t TotalSampleSize(const KM4FTrack* track);
uint32_t MaxSampleSize(const KM4FTrack* track);
uint32_t MinSampleDelta(const KM4FTrack* track);
bool HasVariableSampleDelta(const KM4FTrack* track);
uint32_t FindSyncForward(const KM4FTrack* track, uint32_t sampleNumber);
uint32_t FindSyncBackward(const KM4FTrack* track, uint32_t sampleNumber);
uint32_t SyncSampleIndex(const KM4FTrack* track, uint32_t sampleNumber);

struct KM4FCompositionSpan
{
    uint64_t sampleCount = 0;
    uint64_t decodeDuration = 0;
    int64_t smallest = 0; // composition times
    int64_t largest = 0;
    uint32_t durationOfLargest = 0;
};
KM4FCompositionSpan MeasureSamples(const KM4FTrack* track);

bool NeedsLargeChunkOffsets(const KM4FTrack* track);
void NormalizeCompositionOffsets(KM4FTrack* track);
void DropTrivialSyncSamples(KM4FMovie& movie, KM4FTrack* track);
void DropTrivialCompositionOffsets(KM4FMovie& movie, KM4FTrack* track);
KM4FError ExpandPcmSampleTables(KM4FMovie& movie, KM4FTrack* track);
// Afterwards no sample has more than about so many audio frames. Cursors have to be set again.
KM4FError DivideSoundChunks(KM4FTrack* track, uint32_t frames);
KM4FError AddSampleTableChild(KM4FMovie& movie, KM4FTrack* track, uint32_t id);
KM4FError RemoveSampleTableChild(KM4FMovie& movie, KM4FTrack* track, uint32_t id);

// ---- samples

struct KM4FReadSample
{
    void* buffer = nullptr; // the caller's
    uint32_t capacity = 0;
    uint32_t size = 0;
    uint32_t index = 0; // 0-based
    uint64_t time = 0;
    uint32_t duration = 0;
    uint32_t sampleDescriptionIndex = 0;
    uint32_t compositionOffset = 0;
    uint32_t isSync = 0;
};

struct KM4FWriteSample
{
    const void* data = nullptr;
    uint32_t size = 0;
    uint64_t decodeTime = 0;
    uint32_t duration = 0;
    uint32_t compositionOffset = 0;
    uint32_t flags = 0; // 1: sync sample
};

enum : uint32_t
{
    KM4FSeekByIndex = 0,
    KM4FSeekByTime = 1,
};

KM4FError KM4F_SeekSample(KM4FMovie* movie, uint32_t trackId, uint32_t mode, uint32_t* index, uint64_t* time,
                          uint32_t sync, uint32_t forward, uint64_t* offset);
KM4FError KM4F_ReadSample(KM4FMovie* movie, uint32_t trackId, KM4FReadSample* sample);
// Its two halves, for walking the tables alone: what they say of the sample at the cursor, and on to the next one.
KM4FError DescribeSample(const KM4FTrack* track, const KM4FTrackReadIndex& cursor, KM4FReadSample& sample);
void Advance(const KM4FTrack* track, KM4FTrackReadIndex& cursor, const KM4FReadSample& sample);
KM4FError KM4F_WriteSample(KM4FMovie* movie, uint32_t trackId, const KM4FWriteSample* sample);
KM4FError CloseChunk(KM4FMovie& movie);
