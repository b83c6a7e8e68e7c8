// Sample descriptions: the entries of a track's "stsd" box and the codec configurations they carry.
#pragma once

#include "Mp4/KM4FHevc.h"
#include "Mp4/KM4FTracks.h"

// The values are spelled out, so moving a line changes no id. They run without a gap from 4096 to
// 4118, which leaves 4119 as the next one.
enum KM4FConfigId : uint32_t
{
    KM4FConfig_esds = 4096,
    KM4FConfig_avcC = 4097,
    KM4FConfig_ipod = 4098,
    KM4FConfig_btrt = 4099,
    KM4FConfig_d263 = 4100,
    KM4FConfig_damr = 4101,
    KM4FConfig_dawp = 4102,
    KM4FConfig_devc = 4103,
    KM4FConfig_dqcp = 4104,
    KM4FConfig_dsmv = 4105,
    KM4FConfig_dac3 = 4106,
    KM4FConfig_dvc1 = 4107,
    KM4FConfig_fiel = 4108,
    KM4FConfig_dec3 = 4109,
    KM4FConfig_ftab = 4110,
    KM4FConfig_pasp = 4111,
    KM4FConfig_mvcC = 4112,
    KM4FConfig_enda = 4113,
    KM4FConfig_ddts = 4114,
    KM4FConfig_alac = 4115,
    KM4FConfig_chan = 4116,
    KM4FConfig_hvcC = 4117,
    KM4FConfig_colr = 4118,
};

// ---- video

// Parameter sets are stored as in the file, each with a big-endian 16-bit length in front: all SPS, then all PPS.
struct KM4FAvcConfig
{
    uint8_t configurationVersion = 1;
    uint8_t profile = 0;
    uint8_t compatibility = 0;
    uint8_t level = 0;
    uint8_t completeRepresentation = 1; // "mvcC" only
    // Two bits in the file; a value of 3 means that NAL unit lengths take 4 bytes.
    uint8_t lengthSizeMinusOne = 0;
    // Has to match the sets in the buffer, as it is stored separately from them. "avcC" has 5 bits
    // for it (up to 31), "mvcC" has 7 (up to 127).
    uint8_t spsCount = 0;
    uint8_t ppsCount = 0;
    std::vector<uint8_t> parameterSets;
    // Includes the length prefixes: a single SPS of 25 bytes gives 27.
    uint32_t spsLength = 0; // of them

    // Both views point into parameterSets and go stale when it reallocates. spsLength must not
    // exceed its size, which first() and subspan() require of their caller.
    std::span<const uint8_t> Sps() const { return std::span(parameterSets).first(spsLength); }
    std::span<const uint8_t> Pps() const { return std::span(parameterSets).subspan(spsLength); }
};

// Has the same members, but needs to be a type of its own: overload resolution on it is what leads
// Fields to the "mvcC" layout instead of the "avcC" one.
struct KM4FMvcConfig : KM4FAvcConfig
{
};

struct KM4FBitrateInfo
{
    uint32_t bufferSize = 0;
    uint32_t maxBitrate = 0;
    uint32_t averageBitrate = 0;
};

// Names as in SMPTE 421M; the first group serves the simple and main profiles (0 and 4), the second the advanced (12).
struct KM4FVc1Config
{
    uint8_t profile = 0;
    uint8_t level = 0;

    uint8_t structProfile = 0;
    uint8_t frmrtqPostproc = 0;
    uint8_t bitrtqPostproc = 0;
    uint8_t loopFilter = 0;
    uint8_t multires = 0;
    uint8_t fastUvmc = 0;
    uint8_t extendedMv = 0;
    uint8_t dquant = 0;
    uint8_t vsTransform = 0;
    uint8_t overlap = 0;
    uint8_t syncMarker = 0;
    uint8_t rangeRed = 0;
    uint8_t maxBFrames = 0;
    uint8_t quantizer = 0;
    uint8_t finterpFlag = 0;
    // Goes to the file with both groups, like cbr, though it stands in the first.
    uint8_t structLevel = 0;
    // Has 24 bits in the file, so a value above 0xFFFFFF doesn't fit.
    uint32_t hrdBuffer = 0;
    uint32_t hrdRate = 0;

    uint8_t noInterlace = 0;
    uint8_t noMultipleSequence = 0;
    uint8_t noMultipleEntry = 0;
    uint8_t noSliceCode = 0;
    uint8_t noBFrame = 0;
    // Must not be empty when a record with profile 12 is written, or the write fails with
    // KM4F_Missing.
    std::vector<uint8_t> header;

    uint8_t cbr = 0; // both groups
    uint32_t frameRate = 0;
};

struct KM4FH263Config
{
    uint32_t vendor = 0;
    uint8_t decoderVersion = 0;
    uint8_t level = 0;
    uint8_t profile = 0;
};

struct KM4FFieldInfo
{
    uint8_t fieldCount = 0;
    uint8_t fieldOrdering = 0;
};

struct KM4FPixelAspect
{
    uint32_t hSpacing = 0;
    uint32_t vSpacing = 0;
};

struct KM4FColours
{
    uint32_t kind = 0; // "nclc" and "nclx" are numbers that every player knows, the others profiles
    // Everything after kind up to the end of the box, kept raw, so no kind needs handling of its
    // own.
    std::vector<uint8_t> bytes;
};

struct KM4FIpodConfig
{
    uint32_t value = 0;
};

// ---- audio and text

struct KM4FEsDescriptor : KM4FFullBox
{
    uint16_t esId = 0;
    // Writing goes by the flags, not by the contents: dependsOnEsId, url and ocrEsId reach the
    // file only when their flag is set, so set the flag along with the value.
    uint8_t streamDependenceFlag = 0;
    uint8_t urlFlag = 0;
    uint8_t ocrStreamFlag = 0;
    uint8_t streamPriority = 0;
    uint16_t dependsOnEsId = 0;
    std::string url;
    uint16_t ocrEsId = 0;
    // Has one byte in the file, as streamType has 6 bits and bufferSize 24, despite the wider
    // fields here.
    uint32_t objectType = 0;
    uint32_t streamType = 0;
    uint8_t upStream = 0;
    uint32_t bufferSize = 0;
    uint32_t maxBitrate = 0;
    uint32_t averageBitrate = 0;
    std::vector<uint8_t> decoderInfo;
    // SLConfigDescriptor
    uint8_t predefined = 2;
    // ParseSlConfig fills the fields from here to the end of the struct. WriteEsDescriptor doesn't
    // use them, as it puts out the preset 2 alone, so they don't outlast a rewrite.
    uint8_t useAccessUnitStartFlag = 0;
    uint8_t useAccessUnitEndFlag = 0;
    uint8_t useRandomAccessPointFlag = 0;
    uint8_t hasRandomAccessUnitsOnlyFlag = 0;
    uint8_t usePaddingFlag = 0;
    uint8_t useTimeStampsFlag = 0;
    uint8_t useIdleFlag = 0;
    uint8_t durationFlag = 0;
    uint32_t timeStampResolution = 0;
    uint32_t ocrResolution = 0;
    uint8_t timeStampLength = 0;
    uint8_t ocrLength = 0;
    uint8_t auLength = 0;
    uint8_t instantBitrateLength = 0;
    uint8_t degradationPriorityLength = 0;
    uint8_t auSeqNumLength = 0;
    uint8_t packetSeqNumLength = 0;
    uint8_t closingBits = 0;
    uint32_t timeScale = 0;
    uint16_t accessUnitDuration = 0;
    uint16_t compositionUnitDuration = 0;
    uint64_t startDecodingTimeStamp = 0;
    uint64_t startCompositionTimeStamp = 0;
};

struct KM4FAc3Config
{
    uint8_t fscod = 0;
    uint8_t bsid = 0;
    uint8_t bsmod = 0;
    // On a read this sets the channelCount of the audio entry, together with lfeon.
    uint8_t acmod = 0;
    uint8_t lfeon = 0;
    uint8_t bitRateCode = 0;
};

struct KM4FEac3Substream
{
    uint8_t fscod = 0;
    uint8_t bsid = 0;
    // The reserved bits are kept in fields, so that a box which is read and written again repeats
    // them.
    uint8_t reserved1 = 0;
    uint8_t asvc = 0;
    uint8_t bsmod = 0;
    uint8_t acmod = 0;
    uint8_t lfeon = 0;
    uint8_t reserved3 = 0;
    uint8_t dependentCount = 0;
    uint16_t channelLocation = 0; // a reserved bit without dependent substreams
};

struct KM4FEac3Config
{
    uint8_t independentCount = 0; // less one
    uint16_t dataRate = 0;
    // The count is read from 3 bits and is one less than the number, so 7 + 1 = 8 elements cover
    // each value that can be read.
    std::array<KM4FEac3Substream, 8> substreams;
};

struct KM4FDtsConfig
{
    uint32_t samplingFrequency = 0;
    uint32_t maxBitrate = 0;
    uint32_t averageBitrate = 0;
    uint8_t pcmSampleDepth = 0;
    uint8_t frameDuration = 0;
    uint8_t streamConstruction = 0;
    uint8_t coreLfePresent = 0;
    uint8_t coreLayout = 0;
    // Has 14 bits in the file, so at most 16383.
    uint16_t coreSize = 0;
    uint8_t stereoDownmix = 0;
    uint8_t representationType = 0;
    uint16_t channelLayout = 0;
    uint8_t multiAssetFlag = 0;
    uint8_t lbrDurationMod = 0;
    uint8_t closingBits = 0;
};

struct KM4FAlacConfig
{
    uint32_t frameLength = 0;
    uint8_t compatibleVersion = 0;
    uint8_t bitDepth = 0;
    uint8_t pb = 0;
    uint8_t mb = 0;
    uint8_t kb = 0;
    uint8_t channelCount = 0;
    uint16_t maxRun = 0;
    uint32_t maxFrameBytes = 0;
    uint32_t averageBitrate = 0;
    uint32_t sampleRate = 0;
};

struct KM4FChannelLayout
{
    uint32_t layoutTag = 0;
    uint32_t channelBitmap = 0;
    uint32_t descriptionCount = 0;
};

struct KM4FAmrConfig
{
    uint32_t vendor = 0;
    uint8_t decoderVersion = 0;
    uint16_t modeSet = 0;
    uint8_t modeChangePeriod = 0;
    uint8_t framesPerSample = 0;
};

struct KM4FAmrWbpConfig
{
    uint32_t vendor = 0;
    uint8_t decoderVersion = 0;
};

struct KM4FEndianConfig
{
    uint16_t value = 0;
};

// Stands for a box whose payload isn't looked at: that the record exists is all it tells.
struct KM4FEmptyConfig
{
};

struct KM4FFont
{
    uint16_t fontId = 0;
    // Written with a one-byte length, so what goes beyond 255 bytes is lost.
    std::string name;
};

struct KM4FFontTable
{
    std::vector<KM4FFont> fonts;
};

// ---- sample entries

struct KM4FSampleEntry
{
    uint32_t fourcc = 0;
    // Data references count from 1 in the file format, so the default is the first.
    uint16_t dataReferenceIndex = 1;
};

struct KM4FVisualSampleEntry : KM4FSampleEntry
{
    uint16_t version = 0;
    uint16_t revisionLevel = 0;
    uint32_t vendor = 0;
    uint32_t temporalQuality = 0;
    uint32_t spatialQuality = 0;
    uint16_t width = 0;
    uint16_t height = 0;
    // The upper half is the whole number: 72 << 16 = 0x480000, so the default is 72 dpi.
    uint32_t horizontalResolution = 0x480000; // 16.16 dpi
    uint32_t verticalResolution = 0x480000;
    uint32_t dataSize = 0;
    uint16_t frameCount = 1;
    // With the length byte taken off, 31 bytes are left for the text.
    std::array<uint8_t, 32> compressorName{}; // a length byte, then the text
    uint16_t depth = 24;
    int16_t colorTableId = -1;
    // The entry owns its configurations, and a null pointer stands for an absent one. These
    // members make an entry movable but not copyable.
    std::unique_ptr<KM4FEsDescriptor> esds;
    std::unique_ptr<KM4FAvcConfig> avcC;
    std::unique_ptr<KM4FVc1Config> dvc1;
    std::unique_ptr<KM4FIpodConfig> ipod;
    std::unique_ptr<KM4FBitrateInfo> btrt;
    std::unique_ptr<KM4FH263Config> d263;
    std::unique_ptr<KM4FFieldInfo> fiel;
    std::unique_ptr<KM4FMvcConfig> mvcC;
    std::unique_ptr<KM4FPixelAspect> pasp;
    std::unique_ptr<KM4FColours> colr;
    std::unique_ptr<KM4FHevcConfig> hvcC;
    std::vector<uint8_t> extra;
};

struct KM4FAudioSampleEntry : KM4FSampleEntry
{
    // Decides how sampleRate and extension are to be understood, so changing it alone also changes
    // what Rate() returns.
    uint16_t version = 0; // of the sound description
    uint16_t revisionLevel = 0;
    uint32_t vendor = 0;
    // Reading a KM4FAc3Config replaces this with the count worked out from acmod and lfeon, unless
    // the fourcc is "sac3".
    uint16_t channelCount = 2;
    uint16_t sampleSize = 16;
    uint16_t compressionId = 0;
    uint16_t packetSize = 0;
    uint32_t sampleRate = 0; // 16.16 below version 2, else a plain number
    // Version 1: samples and bytes of a packet, bytes of a frame and of a sample.
    // Version 2: frames of a packet, its bytes, format flags, bits of a channel.
    std::array<uint32_t, 4> extension{};
    std::vector<uint8_t> bytes; // the entry as it was read
    bool isVerbatim = false;    // is written as those bytes, since the fields can't tell all of it
    std::unique_ptr<KM4FEsDescriptor> esds;
    std::unique_ptr<KM4FAmrConfig> damr;
    std::unique_ptr<KM4FAmrWbpConfig> dawp;
    std::unique_ptr<KM4FAc3Config> dac3;
    std::unique_ptr<KM4FEac3Config> dec3;
    std::unique_ptr<KM4FDtsConfig> ddts;
    std::unique_ptr<KM4FAlacConfig> alac;
    std::unique_ptr<KM4FChannelLayout> chan;
    std::unique_ptr<KM4FEndianConfig> enda;
    std::unique_ptr<KM4FEmptyConfig> devc;
    std::unique_ptr<KM4FEmptyConfig> dqcp;
    std::unique_ptr<KM4FEmptyConfig> dsmv;
    std::vector<uint8_t> extra;

    // Below version 2 the upper 16 bits are the whole number: 0xAC440000 gives 44100, and a
    // fraction is dropped. From version 2 on the value is returned as it stands.
    uint32_t Rate() const { return version < 2 ? sampleRate >> 16 : sampleRate; }
};

struct KM4FTextSampleEntry : KM4FSampleEntry
{
    uint32_t displayFlags = 0;
    int8_t horizontalJustification = 0;
    int8_t verticalJustification = 0;
    std::array<uint8_t, 4> backgroundColor{}; // RGBA
    int16_t boxTop = 0;
    int16_t boxLeft = 0;
    int16_t boxBottom = 0;
    int16_t boxRight = 0;
    uint16_t startChar = 0;
    uint16_t endChar = 0;
    uint16_t fontId = 0;
    uint8_t faceStyleFlags = 0;
    uint8_t fontSize = 0;
    std::array<uint8_t, 4> textColor{};
    std::unique_ptr<KM4FFontTable> ftab;
};

struct KM4FGenericSampleEntry : KM4FSampleEntry
{
    std::unique_ptr<KM4FEsDescriptor> esds;
};

// All entries of a track are of one kind, and stand in that kind's array.
struct KM4FSampleDescriptions : KM4FFullBox
{
    uint32_t entryCount = 0;
    // Entries are held by value, so growing a vector can move them and leave pointers to them
    // stale, among them a parent pointer held while a box inside is read.
    std::vector<KM4FVisualSampleEntry> visual;
    std::vector<KM4FAudioSampleEntry> audio;
    std::vector<KM4FTextSampleEntry> text;
    std::vector<KM4FGenericSampleEntry> generic;
};

KM4FSampleDescriptions* SampleDescriptions(const KM4FTrack* track);
KM4FVisualSampleEntry* VisualEntry(const KM4FTrack* track, uint32_t index = 0);
KM4FAudioSampleEntry* AudioEntry(const KM4FTrack* track, uint32_t index = 0);
KM4FTextSampleEntry* TextEntry(const KM4FTrack* track, uint32_t index = 0);
KM4FGenericSampleEntry* GenericEntry(const KM4FTrack* track, uint32_t index = 0);
KM4FSampleEntry* AnyEntry(const KM4FTrack* track, uint32_t index = 0);

// Gives a new track the first, empty entry of its kind.
void PrepareSampleDescriptions(KM4FTrack* track, uint32_t handlerKind);

// id is a plain uint32_t, so the compiler doesn't catch a number outside KM4FConfigId or one meant
// for another kind of entry. Check the returned KM4FError.
KM4FError AddVisualEntryConfig(KM4FMovie* movie, KM4FTrack* track, uint32_t index, uint32_t id);
KM4FError AddAudioEntryConfig(KM4FMovie* movie, KM4FTrack* track, uint32_t index, uint32_t id);
KM4FError AddTextEntryConfig(KM4FMovie* movie, KM4FTrack* track, uint32_t index, uint32_t id);
KM4FError AddGenericEntryConfig(KM4FMovie* movie, KM4FTrack* track, uint32_t index, uint32_t id);
KM4FError RemoveVisualEntryConfig(KM4FMovie* movie, KM4FTrack* track, uint32_t index, uint32_t id);
KM4FEsDescriptor* GetEntryEsDescriptor(const KM4FTrack* track, uint32_t index = 0);
KM4FError SetDecoderSpecificInfo(KM4FMovie* movie, KM4FTrack* track, uint32_t index, const uint8_t* bytes,
                                 uint32_t length);
// Removing an element from a vector shifts the later ones, so fetch indexes and entry pointers
// anew after this call.
KM4FError RemoveSampleEntry(KM4FMovie* movie, KM4FTrack* track, uint32_t index);
// A stored set has a 16-bit length in front, so one of more than 65535 bytes can't be represented,
// though the parameters are 32 bits wide.
KM4FError SetAvcParameterSets(KM4FMovie* movie, KM4FTrack* track, uint32_t index, const uint8_t* sps,
                              uint32_t spsLength, const uint8_t* pps, uint32_t ppsLength);
