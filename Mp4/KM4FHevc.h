// HEVC parameter sets and the decoder configuration record built from them. Names follow H.265.
#pragma once

#include "Mp4/KM4FRecords.h"

#include <span>

// Holds the decoded form of HEVC video, sequence and picture parameter sets, the bit reader that
// feeds their parsers, and the record behind the "hvcC" box. A caller sets a reader on one NAL
// unit, moves it past the unit header and passes it to the parser for that kind. The helper
// parsers take the same reader, so its position is shared state and each must stop exactly where
// the next syntax element begins. The tables are fixed arrays, so counts read from the stream have
// to be checked before they serve as indexes. The configuration record is filled from raw NAL
// units, not from these structs.
struct KM4FMovie;

// Missing bits read as 0.
struct KM4FHevcBitReader
{
    // The three pointers borrow the caller's buffer, which must outlive the reader.
    const uint8_t* start = nullptr;
    const uint8_t* position = nullptr;
    const uint8_t* end = nullptr;
    // Bits are taken from the most significant end, so with 3 left the next one is bit 2 of the
    // byte.
    uint32_t bitsLeft = 8; // of the current byte
    // Inside a NAL unit a byte 3 after two zero bytes is only stuffing: 00 00 03 01 carries 00 00
    // 01. Set this for data that still holds such bytes, or every field behind one is misread.
    bool emulationPrevention = false;
};

void HevcBitReaderInit(KM4FHevcBitReader* reader, const uint8_t* data, uint32_t size, bool emulationPrevention);
uint32_t HevcReadBit(KM4FHevcBitReader* reader);
void HevcSkipBit(KM4FHevcBitReader* reader);
uint8_t HevcReadByte(KM4FHevcBitReader* reader);
uint16_t HevcReadU16(KM4FHevcBitReader* reader);
uint32_t HevcReadU32(KM4FHevcBitReader* reader);
uint32_t HevcReadBits(KM4FHevcBitReader* reader, uint32_t count); // at most 32
void HevcSkipTwoBytes(KM4FHevcBitReader* reader);
// Exp-Golomb code: n zero bits, a 1, then n more bits, giving 2^n - 1 plus those bits. 00101 has n
// = 2 and the suffix 01, so it yields 3 + 1 = 4. Past the end there are only zeros, so the scan
// for the 1 needs its own bound.
uint32_t HevcReadUe(KM4FHevcBitReader* reader);
// Maps the unsigned code k to a signed value: odd k gives (k + 1) / 2, even k gives -k / 2. So 1,
// 2, 3, 4 become 1, -1, 2, -2.
int32_t HevcReadSe(KM4FHevcBitReader* reader);

inline constexpr unsigned KM4FHevcSubLayers = 7; // max_sub_layers_minus1 is at most 6

struct KM4FHevcProfile
{
    uint8_t profileSpace = 0;
    uint8_t tierFlag = 0;
    uint8_t profileIdc = 0;
    // Index 0 is the first bit in the stream, so flag j is bit 31 - j when the flags are packed
    // into a 32-bit word.
    std::array<uint8_t, 32> compatibilityFlag{};
    uint8_t progressiveSourceFlag = 0;
    uint8_t interlacedSourceFlag = 0;
    uint8_t nonPackedConstraintFlag = 0;
    uint8_t frameOnlyConstraintFlag = 0;
    // Thirty times the level number: level 4.1 is 123.
    uint8_t levelIdc = 0;
};

// The stream lists the two presence flags of all sub-layers before any sub-layer's data, so they
// must be kept until the data is read.
struct KM4FHevcSubLayerProfile : KM4FHevcProfile
{
    uint8_t profilePresentFlag = 0;
    uint8_t levelPresentFlag = 0;
};

struct KM4FHevcProfileTierLevel
{
    uint8_t profilePresentFlag = 0;
    KM4FHevcProfile general;
    std::array<KM4FHevcSubLayerProfile, KM4FHevcSubLayers> subLayers;
};

struct KM4FHevcCpb
{
    // The rate is (value + 1) << (6 + bitRateScale) bits per second: 15624 with scale 0 gives
    // 15625 * 64 = 1000000.
    uint32_t bitRateValueMinus1 = 0;
    uint32_t cpbSizeValueMinus1 = 0;
    uint32_t cpbSizeDuValueMinus1 = 0;
    uint32_t bitRateDuValueMinus1 = 0;
    uint8_t cbrFlag = 0;
};

struct KM4FHevcHrdSubLayer
{
    uint8_t fixedPicRateGeneralFlag = 0;
    uint8_t fixedPicRateWithinCvsFlag = 0;
    uint32_t elementalDurationInTcMinus1 = 0;
    uint8_t lowDelayHrdFlag = 0;
    // The entries in use run from 0 to this value inclusive, so it may be at most 31 for the two
    // arrays below.
    uint32_t cpbCntMinus1 = 0;
    std::array<KM4FHevcCpb, 32> nal;
    std::array<KM4FHevcCpb, 32> vcl;
};

struct KM4FHevcHrd
{
    uint8_t nalHrdParametersPresentFlag = 0;
    uint8_t vclHrdParametersPresentFlag = 0;
    uint8_t subPicHrdParamsPresentFlag = 0;
    uint8_t tickDivisorMinus2 = 0;
    uint8_t duCpbRemovalDelayIncrementLengthMinus1 = 0;
    uint8_t subPicCpbParamsInPicTimingSeiFlag = 0;
    uint8_t dpbOutputDelayDuLengthMinus1 = 0;
    uint8_t bitRateScale = 0;
    uint8_t cpbSizeScale = 0;
    uint8_t cpbSizeDuScale = 0;
    uint8_t initialCpbRemovalDelayLengthMinus1 = 0;
    uint8_t auCpbRemovalDelayLengthMinus1 = 0;
    uint8_t dpbOutputDelayLengthMinus1 = 0;
    std::array<KM4FHevcHrdSubLayer, KM4FHevcSubLayers> subLayers;
};

struct KM4FHevcOrdering
{
    uint32_t maxDecPicBufferingMinus1 = 0;
    uint32_t maxNumReorderPics = 0;
    // 0 means no latency limit. Otherwise the limit is maxNumReorderPics + this - 1 pictures: 2
    // and 3 give 4.
    uint32_t maxLatencyIncreasePlus1 = 0;
};

struct KM4FHevcTiming
{
    uint8_t presentFlag = 0;
    // One tick lasts numUnitsInTick / timeScale seconds: 1001 and 60000 give about 59.94 ticks per
    // second.
    uint32_t numUnitsInTick = 0;
    uint32_t timeScale = 0;
    uint8_t pocProportionalToTimingFlag = 0;
    uint32_t numTicksPocDiffOneMinus1 = 0;
};

struct KM4FHevcVps
{
    KM4FHevcProfileTierLevel profileTierLevel;
    uint8_t videoParameterSetId = 0;
    uint8_t maxLayersMinus1 = 0;
    uint8_t maxSubLayersMinus1 = 0;
    uint8_t temporalIdNestingFlag = 0;
    // When 0, the stream holds ordering values for the highest sub-layer only, and they apply to
    // the lower ones too.
    uint8_t subLayerOrderingInfoPresentFlag = 0;
    std::array<KM4FHevcOrdering, 8> ordering;
    uint8_t maxLayerId = 0;
    uint32_t numLayerSetsMinus1 = 0;
    // One byte per flag makes this 64 KiB, so think twice before placing the struct on the stack.
    // Layer set 0 is implied and not coded; the coded sets start at index 1.
    std::array<std::array<uint8_t, 64>, 1024> layerIdIncludedFlag{};
    KM4FHevcTiming timing;
    uint32_t numHrdParameters = 0;
    uint32_t hrdLayerSetIdx = 0;
    uint8_t cprmsPresentFlag = 0;
    // There is room for one HRD only, whatever numHrdParameters says.
    KM4FHevcHrd hrd;
    uint8_t extensionFlag = 0;
};

struct KM4FHevcShortTermRps
{
    uint8_t interRefPicSetPredictionFlag = 0;
    // With the next field this gives the shift from the reference set: (1 - 2 * sign) *
    // (absDeltaRpsMinus1 + 1), so sign 1 and 0 mean -1.
    uint8_t deltaRpsSign = 0;
    uint32_t absDeltaRpsMinus1 = 0;
    uint32_t numNegativePics = 0;
    // Counts negative and positive deltas together and must not exceed 32, the size of the two
    // parallel arrays below.
    uint32_t numDeltaPocs = 0;
    std::array<int32_t, 32> deltaPoc{};
    std::array<uint8_t, 32> usedByCurrPic{};
};

struct KM4FHevcScalingLists
{
    std::array<std::array<uint8_t, 16>, 6> list4x4{};
    // The first index is sizeId - 1, while dc uses sizeId - 2. Larger blocks still code 64
    // coefficients, which are spread over the block, with the DC value sent separately.
    std::array<std::array<std::array<uint8_t, 64>, 6>, 3> list8x8{}; // sizeId 1 to 3
    std::array<std::array<int32_t, 6>, 2> dc{};                      // sizeId 2 and 3
};

struct KM4FHevcWindow
{
    uint8_t flag = 0;
    uint32_t left = 0;
    uint32_t right = 0;
    uint32_t top = 0;
    uint32_t bottom = 0;
};

struct KM4FHevcVui
{
    KM4FHevcHrd hrd;
    uint8_t aspectRatioInfoPresentFlag = 0;
    uint8_t aspectRatioIdc = 0;
    uint32_t aspectNumerator = 1;
    uint32_t aspectDenominator = 1;
    uint8_t overscanInfoPresentFlag = 0;
    uint8_t overscanAppropriateFlag = 0;
    uint8_t videoSignalTypePresentFlag = 0;
    uint8_t videoFormat = 0;
    uint8_t videoFullRangeFlag = 0;
    uint8_t colourDescriptionPresentFlag = 0;
    uint8_t colourPrimaries = 0;
    uint8_t transferCharacteristics = 0;
    uint8_t matrixCoeffs = 0;
    uint8_t chromaLocInfoPresentFlag = 0;
    uint32_t chromaSampleLocTypeTopField = 0;
    uint32_t chromaSampleLocTypeBottomField = 0;
    uint8_t neutralChromaIndicationFlag = 0;
    uint8_t fieldSeqFlag = 0;
    uint8_t frameFieldInfoPresentFlag = 0;
    KM4FHevcWindow defaultDisplayWindow;
    KM4FHevcTiming timing;
    uint8_t hrdParametersPresentFlag = 0;
    uint8_t bitstreamRestrictionFlag = 0;
    uint8_t tilesFixedStructureFlag = 0;
    uint8_t motionVectorsOverPicBoundariesFlag = 0;
    uint8_t restrictedRefPicListsFlag = 0;
    uint32_t minSpatialSegmentationIdc = 0;
    uint32_t maxBytesPerPicDenom = 0;
    uint32_t maxBitsPerMinCuDenom = 0;
    uint32_t log2MaxMvLengthHorizontal = 0;
    uint32_t log2MaxMvLengthVertical = 0;
};

struct KM4FHevcSps
{
    KM4FHevcProfileTierLevel profileTierLevel;
    uint8_t videoParameterSetId = 0;
    uint8_t maxSubLayersMinus1 = 0;
    uint8_t temporalIdNestingFlag = 0;
    uint32_t seqParameterSetId = 0;
    uint32_t chromaFormatIdc = 0;
    // Coded only when chromaFormatIdc is 3 (4:4:4).
    uint8_t separateColourPlaneFlag = 0;
    uint32_t picWidthInLumaSamples = 0;
    uint32_t picHeightInLumaSamples = 0;
    // Offsets are coded in chroma units. For 4:2:0 at a coded height of 1088, a bottom offset of 4
    // removes 8 luma rows and leaves 1080.
    KM4FHevcWindow conformanceWindow;
    uint32_t bitDepthLumaMinus8 = 0;
    uint32_t bitDepthChromaMinus8 = 0;
    uint32_t log2MaxPicOrderCntLsbMinus4 = 0;
    uint8_t subLayerOrderingInfoPresentFlag = 0;
    std::array<KM4FHevcOrdering, 8> ordering;
    uint32_t log2MinLumaCodingBlockSizeMinus3 = 0;
    // Added to the minimum size as an exponent: 0 above and 3 here mean blocks from 1 << 3 = 8 up
    // to 1 << 6 = 64 samples.
    uint32_t log2DiffMaxMinLumaCodingBlockSize = 0;
    uint32_t log2MinLumaTransformBlockSizeMinus2 = 0;
    uint32_t log2DiffMaxMinLumaTransformBlockSize = 0;
    uint32_t maxTransformHierarchyDepthInter = 0;
    uint32_t maxTransformHierarchyDepthIntra = 0;
    uint8_t scalingListEnabledFlag = 0;
    // If lists are enabled but this is 0, the standard's default lists apply, not the zeros in
    // scalingLists.
    uint8_t scalingListDataPresentFlag = 0;
    KM4FHevcScalingLists scalingLists;
    uint8_t ampEnabledFlag = 0;
    uint8_t sampleAdaptiveOffsetEnabledFlag = 0;
    uint8_t pcmEnabledFlag = 0;
    uint8_t pcmSampleBitDepthLumaMinus1 = 0;
    uint8_t pcmSampleBitDepthChromaMinus1 = 0;
    uint32_t log2MinPcmLumaCodingBlockSizeMinus3 = 0;
    uint32_t log2DiffMaxMinPcmLumaCodingBlockSize = 0;
    uint8_t pcmLoopFilterDisabledFlag = 0;
    uint32_t numShortTermRefPicSets = 0;
    std::array<KM4FHevcShortTermRps, 64> shortTermRefPicSets;
    uint8_t longTermRefPicsPresentFlag = 0;
    uint32_t numLongTermRefPicsSps = 0;
    // Each entry is log2MaxPicOrderCntLsbMinus4 + 4 bits wide in the stream, so that field must be
    // read first.
    std::array<uint32_t, 32> ltRefPicPocLsbSps{};
    std::array<uint8_t, 32> usedByCurrPicLtSpsFlag{};
    uint8_t temporalMvpEnabledFlag = 0;
    uint8_t strongIntraSmoothingEnabledFlag = 0;
    uint8_t vuiParametersPresentFlag = 0;
    KM4FHevcVui vui;
    uint8_t extensionFlag = 0;
};

struct KM4FHevcPps
{
    uint32_t picParameterSetId = 0;
    // Only an id links the two sets. ParseHevcPps gets no SPS, so checks that depend on picture
    // size belong to the caller.
    uint32_t seqParameterSetId = 0;
    uint8_t dependentSliceSegmentsEnabledFlag = 0;
    uint8_t outputFlagPresentFlag = 0;
    uint8_t numExtraSliceHeaderBits = 0;
    uint8_t signDataHidingEnabledFlag = 0;
    uint8_t cabacInitPresentFlag = 0;
    uint32_t numRefIdxL0DefaultActiveMinus1 = 0;
    uint32_t numRefIdxL1DefaultActiveMinus1 = 0;
    int32_t initQpMinus26 = 0;
    uint8_t constrainedIntraPredFlag = 0;
    uint8_t transformSkipEnabledFlag = 0;
    uint8_t cuQpDeltaEnabledFlag = 0;
    uint32_t diffCuQpDeltaDepth = 0;
    int32_t cbQpOffset = 0;
    int32_t crQpOffset = 0;
    uint8_t sliceChromaQpOffsetsPresentFlag = 0;
    uint8_t weightedPredFlag = 0;
    uint8_t weightedBipredFlag = 0;
    uint8_t transquantBypassEnabledFlag = 0;
    uint8_t tilesEnabledFlag = 0;
    uint8_t entropyCodingSyncEnabledFlag = 0;
    uint32_t numTileColumnsMinus1 = 0;
    uint32_t numTileRowsMinus1 = 0;
    uint8_t uniformSpacingFlag = 0;
    // Sizes are coded only when uniformSpacingFlag is 0, and not for the last column, which takes
    // the rest: 30 blocks with 9 and 9 coded give 10, 10 and 10.
    std::array<uint32_t, 1024> columnWidthMinus1{};
    std::array<uint32_t, 1024> rowHeightMinus1{};
    uint8_t loopFilterAcrossTilesEnabledFlag = 0;
    uint8_t loopFilterAcrossSlicesEnabledFlag = 0;
    uint8_t deblockingFilterControlPresentFlag = 0;
    uint8_t deblockingFilterOverrideEnabledFlag = 0;
    uint8_t deblockingFilterDisabledFlag = 0;
    int32_t betaOffsetDiv2 = 0;
    int32_t tcOffsetDiv2 = 0;
    uint8_t scalingListDataPresentFlag = 0;
    KM4FHevcScalingLists scalingLists;
    uint8_t listsModificationPresentFlag = 0;
    uint32_t log2ParallelMergeLevelMinus2 = 0;
    uint8_t sliceSegmentHeaderExtensionPresentFlag = 0;
    uint8_t extensionFlag = 0;
};

// The reader stands behind the NAL unit header. False where the data breaks a limit that the records rely on.
bool ParseHevcVps(KM4FHevcBitReader* reader, KM4FHevcVps* vps);
bool ParseHevcSps(KM4FHevcBitReader* reader, KM4FHevcSps* sps);
bool ParseHevcPps(KM4FHevcBitReader* reader, KM4FHevcPps* pps);
void ParseHevcProfileTierLevel(KM4FHevcBitReader* reader, KM4FHevcProfileTierLevel* level, bool profilePresent,
                               uint32_t maxSubLayersMinus1);
// Sub-layers 0 to maxSubLayersMinus1 inclusive are read, so the argument must be at most 6,
// although its 3-bit source field can hold 7. commonInfo is false where the stream leaves out the
// part shared by all sub-layers.
bool ParseHevcHrd(KM4FHevcBitReader* reader, KM4FHevcHrd* hrd, bool commonInfo, uint32_t maxSubLayersMinus1);
bool ParseHevcVui(KM4FHevcBitReader* reader, KM4FHevcVui* vui, uint32_t maxSubLayersMinus1, uint32_t width,
                  uint32_t height);
// A set can be predicted from earlier ones in the SPS, so sets must be parsed in ascending index
// order. Index 0 has nothing to predict from.
bool ParseHevcShortTermRefPicSet(KM4FHevcBitReader* reader, uint32_t index, KM4FHevcSps* sps);
bool ParseHevcScalingListData(KM4FHevcBitReader* reader, KM4FHevcScalingLists* lists);
void HevcSampleAspectFromIdc(uint32_t idc, uint32_t width, uint32_t height, uint32_t* numerator, uint32_t* denominator);

// ---- the "hvcC" box

enum : uint8_t
{
    // The type sits in bits 1 to 6 of the first header byte: 0x40 >> 1 is 32.
    KM4FHevcNalVps = 32,
    KM4FHevcNalSps = 33,
    KM4FHevcNalPps = 34,
};

struct KM4FHevcNalArray
{
    // 1 states that all parameter sets of this type are in the array and none appear in the
    // samples.
    uint8_t completeness = 0;
    uint8_t nalUnitType = 0;
    // The box stores each unit behind a 16-bit length, so one may have at most 65535 bytes.
    std::vector<std::vector<uint8_t>> nalUnits;
};

struct KM4FHevcConfig
{
    uint8_t configurationVersion = 1;
    uint8_t profileSpace = 0;
    uint8_t tierFlag = 0;
    uint8_t profileIdc = 0;
    std::array<uint8_t, 32> compatibilityFlags{};
    // The 48 constraint bits are split: the first 32 here, the last 16 in constraintFlagsLow.
    uint32_t constraintFlagsHigh = 0;
    uint16_t constraintFlagsLow = 0;
    uint8_t levelIdc = 0;
    uint16_t minSpatialSegmentationIdc = 0;
    uint8_t parallelismType = 0;
    uint8_t chromaFormat = 0;
    uint8_t bitDepthLumaMinus8 = 0;
    uint8_t bitDepthChromaMinus8 = 0;
    // 25 frames per second is 6400; 0 leaves the rate unspecified.
    uint16_t averageFrameRate = 0; // frames in 256 seconds
    uint8_t constantFrameRate = 0;
    uint8_t temporalLayerCount = 0;
    uint8_t temporalIdNested = 0;
    // Size of the length prefix before each NAL unit in a sample, less one: 3 means 4 bytes. The
    // value 2 is not allowed.
    uint8_t lengthSizeMinusOne = 0;
    std::vector<KM4FHevcNalArray> arrays;
};

using KM4FNalUnit = std::span<const uint8_t>;

// NAL units of one kind each, with their headers. KM4F_BadArgument when there are none or one is not of its kind.
KM4FError FillHevcConfig(KM4FHevcConfig* config, uint8_t lengthSizeMinusOne, std::span<const KM4FNalUnit> vps,
                         std::span<const KM4FNalUnit> sps, std::span<const KM4FNalUnit> pps);
