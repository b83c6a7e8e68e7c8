// The boxes of a movie as records. Each record owns what hangs below it; an absent box is a null pointer.
#pragma once

#include "Mp4/KM4FTypes.h"

#include <array>
#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// A four-character code, its first character in the top byte.
constexpr uint32_t FourCC(std::string_view text)
{
    uint32_t code = 0;
    for (unsigned i = 0; i < 4; ++i)
        code = code << 8 | static_cast<uint8_t>(text[i]);
    return code;
}

using KM4FUuid = std::array<uint8_t, 16>;

// Also describes RIFF chunks and the regions of a file that hold no media.
struct KM4FBoxHeader
{
    uint64_t start = 0;
    uint64_t end = 0;
    uint64_t size = 0;
    uint32_t type = 0;
    KM4FUuid uuid{};
};

struct KM4FFullBox
{
    uint8_t version = 0;
    uint32_t flags = 0;
};

using KM4FLanguage = std::array<char, 3>;
inline constexpr KM4FLanguage KM4FUndefinedLanguage = {'u', 'n', 'd'};
inline constexpr std::array<uint32_t, 9> KM4FUnityMatrix = {0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000};

enum KM4FHandlerKind : uint32_t
{
    KM4FHandlerUnknown = 0,
    KM4FHandlerVideo = 1,
    KM4FHandlerSound = 2,
    KM4FHandlerHint = 3,
    KM4FHandlerObjectDescriptor = 4,
    KM4FHandlerClockReference = 5,
    KM4FHandlerScene = 6,
    KM4FHandlerMpeg7 = 7,
    KM4FHandlerContentInfo = 8,
    KM4FHandlerIpmp = 9,
    KM4FHandlerMpegJ = 10,
    KM4FHandlerSubpicture = 11,
    KM4FHandlerSubtitle = 12,
    KM4FHandlerInterleaved = 13, // AVI input only
    KM4FHandlerStreamingExtension = 14,
    KM4FHandlerText = 15,
    KM4FHandlerAuxiliary = 16, // pictures that aren't seen, such as depth
};

enum KM4FDataReferenceKind : uint32_t
{
    KM4FDataReferenceOther = 0,
    KM4FDataReferenceUrl = 1,
    KM4FDataReferenceUrn = 2,
    KM4FDataReferenceAlias = 3,
};

enum KM4FReferenceKind : uint32_t
{
    KM4FReferenceNone = 0,
    KM4FReferenceHint = 1,
    KM4FReferenceDescription = 2,
    KM4FReferenceDepends = 3,
    KM4FReferenceIpi = 4,
    KM4FReferenceMpod = 5,
    KM4FReferenceSync = 6,
    KM4FReferenceChapters = 7,
};

// ---- file and movie level

struct KM4FFileType
{
    uint32_t majorBrand = 0;
    uint32_t minorVersion = 0;
    std::vector<uint32_t> compatibleBrands;
};

struct KM4FMovieHeader : KM4FFullBox
{
    uint64_t creationTime = 0;
    uint64_t modificationTime = 0;
    uint32_t timescale = 90000;
    uint64_t duration = 0;
    uint32_t rate = 0x10000;
    uint16_t volume = 0x100;
    std::array<uint32_t, 9> matrix = KM4FUnityMatrix;
    uint32_t nextTrackId = 1;
};

struct KM4FInitialObjectDescriptor : KM4FFullBox
{
    uint16_t objectDescriptorId = 1;
    uint8_t urlFlag = 0;
    uint8_t includeInlineProfileLevelFlag = 0;
    std::string url;
    uint8_t odProfileLevel = 0xFF;
    uint8_t sceneProfileLevel = 0xFF;
    uint8_t audioProfileLevel = 0xFF;
    uint8_t visualProfileLevel = 0xFF;
    uint8_t graphicsProfileLevel = 0xFF;
    std::vector<uint32_t> trackIds;
};

struct KM4FTrackExtends : KM4FFullBox
{
    uint32_t trackId = 0;
    uint32_t defaultSampleDescriptionIndex = 0;
    uint32_t defaultSampleDuration = 0;
    uint32_t defaultSampleSize = 0;
    uint32_t defaultSampleFlags = 0;
    std::optional<uint64_t> nextDecodeTime; // where the track's fragments have come to
};

struct KM4FMovieExtends
{
    std::vector<KM4FTrackExtends> tracks;
};

// ---- boxes made for the PSP

struct KM4FPspAudioProfile : KM4FFullBox
{
    uint32_t trackId = 0;
    uint32_t codec = 0;
    uint32_t codecWord = 0;
    uint32_t flagWord = 0;       // 2: bitrates are filled
    uint32_t averageBitrate = 0; // kbit/s
    uint32_t maximumBitrate = 0;
    uint32_t sampleRate = 0;
    uint32_t channelCount = 0;
};

struct KM4FPspVideoProfile : KM4FFullBox
{
    uint32_t trackId = 0;
    uint32_t codec = 0;
    uint32_t profileWord = 0;
    uint32_t flagWord = 0;       // 2: bitrates are filled, 4: the frame rate varies
    uint32_t averageBitrate = 0; // kbit/s
    uint32_t maximumBitrate = 0;
    uint32_t averageFrameRate = 0; // 16.16
    uint32_t maximumFrameRate = 0;
    uint32_t frameSize = 0;   // width in the high half
    uint32_t pixelAspect = 0; // the same
};

struct KM4FPspProfile : KM4FFullBox
{
    KM4FFullBox fileProfile;
    uint32_t fileWord1 = 0;
    uint32_t fileWord2 = 0;
    std::vector<KM4FPspAudioProfile> audio;
    std::vector<KM4FPspVideoProfile> video;
};

struct KM4FMtdfEntry
{
    uint32_t type = 0;
    KM4FLanguage language = KM4FUndefinedLanguage;
    uint16_t encoding = 0;
    std::vector<uint8_t> data; // text with its terminating zero, at most 32 bytes
};

struct KM4FMtdtEntry
{
    uint32_t type = 0;
    uint8_t languageFlag = 0;
    KM4FLanguage language = KM4FUndefinedLanguage;
    uint16_t encoding = 0;
    std::vector<uint8_t> data;
};

struct KM4FMtdf
{
    std::vector<KM4FMtdfEntry> entries;
};

struct KM4FMtdt
{
    std::vector<KM4FMtdtEntry> entries;
};

struct KM4FPspMetadata
{
    std::unique_ptr<KM4FMtdf> mtdf;
    std::unique_ptr<KM4FMtdt> mtdt;
};

struct KM4FKdrmRecord
{
    uint32_t version = 1;
    std::array<uint8_t, 3> bytes{};
};

// ---- user data

struct KM4FChapter
{
    std::string title;      // at most 255 bytes
    uint64_t startTime = 0; // 100 ns
};

struct KM4FChapterList
{
    std::vector<KM4FChapter> chapters;
};

// The items that both kinds of "meta" box hold stand in the movie; these records only say that the box is there.
struct KM4FItunesMetadata
{
};

struct KM4FQuickTimeMetadata
{
};

struct KM4FUserData
{
    std::unique_ptr<KM4FKdrmRecord> kdrm;
    std::unique_ptr<KM4FItunesMetadata> meta;
    std::unique_ptr<KM4FChapterList> chpl;
    uint64_t start = 0;
    uint64_t size = 0;
};

// ---- track headers

struct KM4FTrackHeader : KM4FFullBox
{
    uint64_t creationTime = 0;
    uint64_t modificationTime = 0;
    uint32_t trackId = 0;
    uint64_t duration = 0; // movie timescale
    int16_t layer = 0;
    int16_t alternateGroup = 0;
    uint16_t volume = 0;
    std::array<uint32_t, 9> matrix = KM4FUnityMatrix;
    uint32_t width = 0; // 16.16
    uint32_t height = 0;
};

struct KM4FTrackReference
{
    uint32_t kind = KM4FReferenceNone;
    std::vector<uint32_t> trackIds;
};

struct KM4FEdit
{
    uint64_t segmentDuration = 0; // movie timescale
    int64_t mediaTime = 0;        // media timescale; -1: nothing is shown
    int16_t rateInteger = 1;
    int16_t rateFraction = 0;
};

struct KM4FEditList : KM4FFullBox
{
    std::vector<KM4FEdit> entries;
};

struct KM4FEdits
{
    std::unique_ptr<KM4FEditList> elst;
};

struct KM4FMediaHeader : KM4FFullBox
{
    uint64_t creationTime = 0;
    uint64_t modificationTime = 0;
    uint32_t timescale = 90000;
    uint64_t duration = 0;
    KM4FLanguage language = KM4FUndefinedLanguage;
};

struct KM4FHandler : KM4FFullBox
{
    uint32_t preDefined = 0; // component type in QuickTime files
    uint32_t kind = KM4FHandlerUnknown;
    uint32_t manufacturer = 0;
    std::optional<std::string> name;
};

struct KM4FVideoMediaHeader : KM4FFullBox
{
    uint16_t graphicsMode = 0;
    std::array<uint16_t, 3> opColor{};
};

struct KM4FSoundMediaHeader : KM4FFullBox
{
    uint16_t balance = 0;
};

struct KM4FHintMediaHeader : KM4FFullBox
{
    uint16_t maxPduSize = 0;
    uint16_t averagePduSize = 0;
    uint32_t maxBitrate = 0;
    uint32_t averageBitrate = 0;
};

struct KM4FNullMediaHeader : KM4FFullBox
{
};

struct KM4FDataReference : KM4FFullBox
{
    uint32_t kind = KM4FDataReferenceOther;
    std::optional<std::string> name; // urn only
    std::optional<std::string> location;
};

struct KM4FDataReferences : KM4FFullBox
{
    std::vector<KM4FDataReference> entries;
};

struct KM4FDataInformation
{
    std::unique_ptr<KM4FDataReferences> dref;
};

// ---- sample tables

struct KM4FRun
{
    uint32_t sampleCount = 0;
    uint32_t value = 0; // delta or composition offset
};

struct KM4FRunTable : KM4FFullBox
{
    std::vector<KM4FRun> entries;
};

struct KM4FTimeToSampleTable : KM4FRunTable
{
};

struct KM4FCompositionOffsetTable : KM4FRunTable
{
};

struct KM4FChunkRun
{
    uint32_t firstChunk = 0; // 1-based
    uint32_t samplesPerChunk = 0;
    uint32_t sampleDescriptionIndex = 0; // 1-based
};

struct KM4FSampleToChunkTable : KM4FFullBox
{
    std::vector<KM4FChunkRun> entries;
};

// While all samples have one size, that stands in sampleSize and there are no entries.
struct KM4FSampleSizeTable : KM4FFullBox
{
    uint32_t sampleSize = 0;
    uint32_t sampleCount = 0;
    std::vector<uint32_t> entries;
};

struct KM4FChunkOffsetTable : KM4FFullBox
{
    std::vector<uint64_t> entries;
    uint64_t largest = 0;
};

struct KM4FSyncSampleTable : KM4FFullBox
{
    std::vector<uint32_t> entries; // 1-based
};

struct KM4FSampleDescriptions;

// Audio frames that are stored together, and their bytes.
struct KM4FSoundPacket
{
    uint32_t frames = 0;
    uint32_t bytes = 0;
};

struct KM4FSampleTable
{
    KM4FSampleTable();
    ~KM4FSampleTable();

    std::unique_ptr<KM4FSampleDescriptions> stsd;
    std::unique_ptr<KM4FTimeToSampleTable> stts;
    std::unique_ptr<KM4FCompositionOffsetTable> ctts;
    std::unique_ptr<KM4FSampleToChunkTable> stsc;
    std::unique_ptr<KM4FSampleSizeTable> stsz;
    std::unique_ptr<KM4FChunkOffsetTable> stco;
    std::unique_ptr<KM4FSyncSampleTable> stss;
    // What the stored offsets lack: offset + this is the true one. Not 0 after negative offsets were lifted to 0, or
    // after a table with one constant offset was dropped.
    int64_t compositionShift = 0;
    KM4FSoundPacket packet;   // in the file each audio frame is a sample; without frames here: not so
    uint64_t decodeStart = 0; // decoding time of the first sample, where movie fragments tell it
};

struct KM4FMediaInformation
{
    std::unique_ptr<KM4FVideoMediaHeader> vmhd;
    std::unique_ptr<KM4FSoundMediaHeader> smhd;
    std::unique_ptr<KM4FHintMediaHeader> hmhd;
    std::unique_ptr<KM4FNullMediaHeader> nmhd;
    std::unique_ptr<KM4FDataInformation> dinf;
    std::unique_ptr<KM4FSampleTable> stbl;
};

struct KM4FMedia
{
    std::unique_ptr<KM4FMediaHeader> mdhd;
    std::unique_ptr<KM4FHandler> hdlr;
    std::unique_ptr<KM4FMediaInformation> minf;
};

// ---- tracks

// Where the next sample of a track is read (movies opened in mode 0).
struct KM4FTrackReadIndex
{
    uint32_t sampleNumber = 0; // 1-based
    uint32_t sampleCount = 0;
    uint32_t stscEntry = 0;
    uint32_t chunkIndex = 0;
    uint32_t indexInChunk = 0;
    uint64_t offset = 0;
    uint32_t sttsRun = 0;
    uint32_t positionInSttsRun = 0;
    uint32_t cttsRun = 0;
    uint32_t positionInCttsRun = 0;
    uint64_t time = 0;
    uint32_t syncIndex = 0;
};

// What finalization needs to know of the samples written to a track.
struct KM4FTrackWriteState
{
    bool hasSamples = false;
    bool pcmMode = false;
    bool resumed = false; // the track had samples before this movie was opened for update
    uint64_t lastDecodeTime = 0;
    uint64_t firstDecodeTime = 0;
    uint64_t minCompositionTime = 0;
    uint64_t secondMaxCompositionTime = 0;
    uint64_t maxCompositionTime = 0;
    uint32_t durationOfMax = 0;
    uint32_t lastDuration = 0;
};

struct KM4FMoov;

struct KM4FTrack
{
    KM4FMoov* moov = nullptr; // that holds the track
    std::unique_ptr<KM4FTrackHeader> tkhd;
    std::unique_ptr<KM4FTrackReference> tref;
    std::unique_ptr<KM4FEdits> edts;
    std::unique_ptr<KM4FMedia> mdia;
    std::unique_ptr<KM4FPspMetadata> usmt;
    std::unique_ptr<KM4FTrackReadIndex> cursor;
    KM4FTrackWriteState write;
};

struct KM4FMoov
{
    std::unique_ptr<KM4FMovieHeader> mvhd;
    std::unique_ptr<KM4FInitialObjectDescriptor> iods;
    std::vector<std::unique_ptr<KM4FTrack>> tracks; // by ascending track ID
    std::unique_ptr<KM4FMovieExtends> mvex;
    std::unique_ptr<KM4FPspMetadata> usmt;
    std::unique_ptr<KM4FUserData> udta;
    std::unique_ptr<KM4FQuickTimeMetadata> meta;
};

struct KM4FRoot
{
    std::unique_ptr<KM4FFileType> ftyp;
    std::unique_ptr<KM4FPspProfile> prof;
    std::unique_ptr<KM4FMoov> moov;
};
