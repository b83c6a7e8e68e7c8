/*
 * Decodes HEVC parameter sets bit by bit and builds the decoder configuration of an MP4 file from
 * them. A bit reader walks the bytes of a NAL unit, and the parsers for VPS, SPS and PPS share
 * helpers for profiles, timing, buffering and scaling lists. Since a field's place depends on the
 * ones before it, reads must keep their order, even where a value is not used. Reading past the
 * end gives zero bits instead of an error, so a short unit does not fail by itself. FillHevcConfig
 * parses the first unit of each kind, copies the values it needs and then stores the units.
 */
#include "Mp4/KM4FHevc.h"

#include "Mp4/KM4FFields.h"
#include "Mp4/KM4FSchema.h"

#include <algorithm>
#include <cmath>

namespace
{

// Goes on to the next byte and steps over the 3 that the encoder put behind two zero bytes. In 00
// 00 03 01 the reader goes from the second zero straight to 01. Looking back at the raw bytes is
// right here, since an inserted 3 also ends the row of zeros.
void NextByte(KM4FHevcBitReader& reader)
{
    const uint8_t*& at = reader.position;
    if (at != reader.end)
        ++at;
    // The distance from the start is checked first, so that the look back stays within the data.
    if (reader.emulationPrevention && at != reader.end && at - reader.start >= 2 && *at == 3 && !at[-1] && !at[-2])
        ++at;
}

template <class T> void Flag(KM4FHevcBitReader* reader, T& value)
{
    value = static_cast<T>(HevcReadBit(reader));
}

// Profile bits of the whole stream or of a sub-layer; the level follows separately.
void ParseProfile(KM4FHevcBitReader* reader, KM4FHevcProfile& profile)
{
    profile.profileSpace = static_cast<uint8_t>(HevcReadBits(reader, 2));
    Flag(reader, profile.tierFlag);
    profile.profileIdc = static_cast<uint8_t>(HevcReadBits(reader, 5));
    for (uint8_t& flag : profile.compatibilityFlag)
        Flag(reader, flag);
    Flag(reader, profile.progressiveSourceFlag);
    Flag(reader, profile.interlacedSourceFlag);
    Flag(reader, profile.nonPackedConstraintFlag);
    Flag(reader, profile.frameOnlyConstraintFlag);
    // Split in two because HevcReadBits takes at most 32 bits in a call; asking for 44 at once
    // would leave 12 unread and shift the level behind them.
    HevcReadBits(reader, 32); // 44 reserved bits
    HevcReadBits(reader, 12);
}

// Without values for all sub-layers, the stream holds those of the highest one alone, and the
// lower entries stay as they were. The callers check maxSubLayersMinus1 beforehand, as it indexes
// the array.
void ParseOrdering(KM4FHevcBitReader* reader, std::array<KM4FHevcOrdering, 8>& ordering, bool allLayers,
                   uint32_t maxSubLayersMinus1)
{
    for (uint32_t i = allLayers ? 0 : maxSubLayersMinus1; i <= maxSubLayersMinus1; ++i)
    {
        ordering[i].maxDecPicBufferingMinus1 = HevcReadUe(reader);
        ordering[i].maxNumReorderPics = HevcReadUe(reader);
        ordering[i].maxLatencyIncreasePlus1 = HevcReadUe(reader);
    }
}

// The caller reads the flag in front that says whether timing is there at all. A tick lasts
// numUnitsInTick / timeScale seconds.
void ParseTiming(KM4FHevcBitReader* reader, KM4FHevcTiming& timing)
{
    timing.numUnitsInTick = HevcReadU32(reader);
    timing.timeScale = HevcReadU32(reader);
    Flag(reader, timing.pocProportionalToTimingFlag);
    if (timing.pocProportionalToTimingFlag)
        timing.numTicksPocDiffOneMinus1 = HevcReadUe(reader);
}

// Without the flag no offsets follow and the window keeps the values it had. The offsets are
// stored as coded; ParseHevcSps turns them into luma samples.
void ParseWindow(KM4FHevcBitReader* reader, KM4FHevcWindow& window)
{
    Flag(reader, window.flag);
    if (!window.flag)
        return;
    window.left = HevcReadUe(reader);
    window.right = HevcReadUe(reader);
    window.top = HevcReadUe(reader);
    window.bottom = HevcReadUe(reader);
}

// The count must be at most 32, which ParseHevcHrd ensures. The two values for decoding units
// stand between the sizes and the flag, and only if sub-picture parameters were announced.
void ParseCpbs(KM4FHevcBitReader* reader, const KM4FHevcHrd& hrd, uint32_t count, std::array<KM4FHevcCpb, 32>& cpbs)
{
    for (uint32_t i = 0; i < count; ++i)
    {
        cpbs[i].bitRateValueMinus1 = HevcReadUe(reader);
        cpbs[i].cpbSizeValueMinus1 = HevcReadUe(reader);
        if (hrd.subPicHrdParamsPresentFlag)
        {
            cpbs[i].cpbSizeDuValueMinus1 = HevcReadUe(reader);
            cpbs[i].bitRateDuValueMinus1 = HevcReadUe(reader);
        }
        Flag(reader, cpbs[i].cbrFlag);
    }
}

// Raster position of each coefficient in the up-right diagonal scan of a square block.
template <unsigned Side> constexpr std::array<uint8_t, Side * Side> DiagonalScan()
{
    std::array<uint8_t, Side * Side> scan{};
    unsigned at = 0;
    // Walks each diagonal from the lower left to the upper right. For a side of 4 the positions
    // start 0, 4, 1, 8, 5, 2; places outside the block are skipped on the later, shorter
    // diagonals.
    for (unsigned diagonal = 0; diagonal < 2 * Side - 1; ++diagonal)
        for (unsigned x = 0; x <= diagonal; ++x)
            if (x < Side && diagonal - x < Side)
                scan[at++] = static_cast<uint8_t>((diagonal - x) * Side + x);
    return scan;
}
// Built at compile time. Scaling lists come in this order and are stored by rows.
constexpr auto kScan4 = DiagonalScan<4>();
constexpr auto kScan8 = DiagonalScan<8>();

// A frame size and aspect code for which the sample aspect is worked out from the shape of the
// whole picture.
struct AspectRow
{
    uint16_t width;
    uint16_t height;
    uint8_t idc;
    bool wide; // 16:9, else 4:3
};

// The code alone does not select a row: the same one can occur for several sizes, as 4 does for
// widths of 720 and 540.
constexpr AspectRow kExactAspects[] = {
    {720, 576, 2, false},  {720, 480, 3, false}, {720, 576, 4, true},  {540, 576, 4, false}, {720, 480, 5, true},
    {540, 480, 5, false},  {480, 576, 6, true},  {540, 576, 6, true},  {480, 480, 7, true},  {480, 576, 10, false},
    {480, 480, 11, false}, {540, 576, 12, true}, {540, 480, 13, true},
};

// Sample aspect ratios for codes 0 to 16, from the table of that name in the HEVC standard. Code 0
// leaves the ratio unspecified and gives 0 for both numbers.
constexpr uint8_t kTableE1[17][2] = {{0, 0},   {1, 1},    {12, 11}, {10, 11}, {16, 11}, {40, 33},
                                     {24, 11}, {20, 11},  {32, 11}, {80, 33}, {18, 11}, {15, 11},
                                     {64, 33}, {160, 99}, {4, 3},   {3, 2},   {2, 1}};

} // namespace

// Keeps pointers to the data without copying it, so the bytes must outlive the reader. With
// emulationPrevention off, bytes of value 3 are read like any others.
void HevcBitReaderInit(KM4FHevcBitReader* reader, const uint8_t* data, uint32_t size, bool emulationPrevention)
{
    *reader = {data, data, data + size, 8, emulationPrevention};
}

// Takes the highest bit first: a byte of 0xA0 gives 1, 0, 1 and then zeros. Moving on as soon as a
// byte is used up means that position stands on an unread bit or at the end.
uint32_t HevcReadBit(KM4FHevcBitReader* reader)
{
    // The end is not an error. Callers get zeros from here on, and HevcReadUe relies on the same
    // test to stop counting.
    if (reader->position == reader->end)
        return 0;
    const uint32_t bit = *reader->position >> --reader->bitsLeft & 1;
    if (!reader->bitsLeft)
    {
        reader->bitsLeft = 8;
        NextByte(*reader);
    }
    return bit;
}

void HevcSkipBit(KM4FHevcBitReader* reader)
{
    HevcReadBit(reader);
}

// A count above 32 is cut to 32, and the bits beyond that stay unread. A count of 0 reads nothing
// and gives 0, which HevcReadUe needs for its shortest code.
uint32_t HevcReadBits(KM4FHevcBitReader* reader, uint32_t count)
{
    uint32_t value = 0;
    for (count = std::min(count, 32u); count; --count)
        value = value << 1 | HevcReadBit(reader);
    return value;
}

uint8_t HevcReadByte(KM4FHevcBitReader* reader)
{
    return static_cast<uint8_t>(HevcReadBits(reader, 8));
}

uint16_t HevcReadU16(KM4FHevcBitReader* reader)
{
    return static_cast<uint16_t>(HevcReadBits(reader, 16));
}

uint32_t HevcReadU32(KM4FHevcBitReader* reader)
{
    return HevcReadBits(reader, 32);
}

// Moves by whole bytes and keeps the place within the byte. Going through NextByte matters, as an
// inserted 3 among the skipped bytes must not count as one of them.
void HevcSkipTwoBytes(KM4FHevcBitReader* reader)
{
    // With two bytes or fewer left nothing would remain, so the reader goes to the end, where
    // NextByte does nothing.
    if (reader->end - reader->position < 3)
        reader->position = reader->end;
    NextByte(*reader);
    NextByte(*reader);
}

// Reads an Exp-Golomb code: n zeros, a one, then n more bits, with the value 2^n - 1 plus those
// bits. For 00101, n is 2 and the last bits are 01, so the value is 3 + 1 = 4. The limit of 32
// zeros bounds the loop, and the shift in 64 bits stays defined there.
uint32_t HevcReadUe(KM4FHevcBitReader* reader)
{
    uint32_t zeros = 0;
    while (zeros < 32 && reader->position != reader->end && !HevcReadBit(reader))
        ++zeros;
    return static_cast<uint32_t>((uint64_t{1} << zeros) - 1 + HevcReadBits(reader, zeros));
}

// Odd codes are positive and even ones negative: 1, 2, 3, 4 give 1, -1, 2, -2. Adding 1 is done in
// 64 bits, as the highest code would wrap to 0.
int32_t HevcReadSe(KM4FHevcBitReader* reader)
{
    const uint32_t code = HevcReadUe(reader);
    const int64_t half = (int64_t{code} + 1) / 2;
    return static_cast<int32_t>(code & 1 ? half : -half);
}

// Reads the profile and level of the whole stream, then those of the lower sub-layers. The level
// is read even if no profile is present. Sub-layers without data of their own keep the values they
// had.
void ParseHevcProfileTierLevel(KM4FHevcBitReader* reader, KM4FHevcProfileTierLevel* level, bool profilePresent,
                               uint32_t maxSubLayersMinus1)
{
    level->profilePresentFlag = profilePresent;
    if (profilePresent)
        ParseProfile(reader, level->general);
    level->general.levelIdc = HevcReadByte(reader);
    for (uint32_t i = 0; i < maxSubLayersMinus1; ++i)
    {
        Flag(reader, level->subLayers[i].profilePresentFlag);
        Flag(reader, level->subLayers[i].levelPresentFlag);
    }
    // The flags are padded to eight pairs as soon as there is one lower sub-layer. With two of
    // them, 4 bits of flags and 6 pairs of padding make 16 bits; with none, no padding follows.
    if (maxSubLayersMinus1)
        for (uint32_t i = maxSubLayersMinus1; i < 8; ++i)
            HevcReadBits(reader, 2);
    // Needs a loop of its own, because the flags of all sub-layers stand in front of the first
    // one's data.
    for (uint32_t i = 0; i < maxSubLayersMinus1; ++i)
    {
        if (level->subLayers[i].profilePresentFlag)
            ParseProfile(reader, level->subLayers[i]);
        if (level->subLayers[i].levelPresentFlag)
            level->subLayers[i].levelIdc = HevcReadByte(reader);
    }
}

// Reads the common part, if asked to, and then one entry for each sub-layer. It gives false as
// soon as a buffer count would go beyond the arrays, which leaves the reader in the middle of the
// structure.
bool ParseHevcHrd(KM4FHevcBitReader* reader, KM4FHevcHrd* hrd, bool commonInfo, uint32_t maxSubLayersMinus1)
{
    if (commonInfo)
    {
        Flag(reader, hrd->nalHrdParametersPresentFlag);
        Flag(reader, hrd->vclHrdParametersPresentFlag);
        // The sizes and scales are in the stream only if at least one of the two kinds of
        // parameters is. The flag for sub-pictures read here also governs the fields in ParseCpbs.
        if (hrd->nalHrdParametersPresentFlag || hrd->vclHrdParametersPresentFlag)
        {
            const auto bits = [reader](uint32_t count) { return static_cast<uint8_t>(HevcReadBits(reader, count)); };
            Flag(reader, hrd->subPicHrdParamsPresentFlag);
            if (hrd->subPicHrdParamsPresentFlag)
            {
                hrd->tickDivisorMinus2 = bits(8);
                hrd->duCpbRemovalDelayIncrementLengthMinus1 = bits(5);
                Flag(reader, hrd->subPicCpbParamsInPicTimingSeiFlag);
                hrd->dpbOutputDelayDuLengthMinus1 = bits(5);
            }
            hrd->bitRateScale = bits(4);
            hrd->cpbSizeScale = bits(4);
            if (hrd->subPicHrdParamsPresentFlag)
                hrd->cpbSizeDuScale = bits(4);
            hrd->initialCpbRemovalDelayLengthMinus1 = bits(5);
            hrd->auCpbRemovalDelayLengthMinus1 = bits(5);
            hrd->dpbOutputDelayLengthMinus1 = bits(5);
        }
    }
    for (uint32_t i = 0; i <= maxSubLayersMinus1; ++i)
    {
        KM4FHevcHrdSubLayer& layer = hrd->subLayers[i];
        Flag(reader, layer.fixedPicRateGeneralFlag);
        // A rate that is fixed in general is also fixed within a sequence, and the stream leaves
        // the second flag out. It is therefore set first and read only when the general flag is 0.
        layer.fixedPicRateWithinCvsFlag = 1;
        if (!layer.fixedPicRateGeneralFlag)
            Flag(reader, layer.fixedPicRateWithinCvsFlag);
        if (layer.fixedPicRateWithinCvsFlag)
            layer.elementalDurationInTcMinus1 = HevcReadUe(reader);
        else
            Flag(reader, layer.lowDelayHrdFlag);
        // With low delay the count is not in the stream and stays at its earlier value, which is 0
        // in a new record and means one buffer.
        if (!layer.lowDelayHrdFlag)
            layer.cpbCntMinus1 = HevcReadUe(reader);
        // The count is stored less one, so 31 is the highest value that fits the arrays of 32.
        if (layer.cpbCntMinus1 >= 32)
            return false;
        if (hrd->nalHrdParametersPresentFlag)
            ParseCpbs(reader, *hrd, layer.cpbCntMinus1 + 1, layer.nal);
        if (hrd->vclHrdParametersPresentFlag)
            ParseCpbs(reader, *hrd, layer.cpbCntMinus1 + 1, layer.vcl);
    }
    return true;
}

// Expects the reader right behind the NAL header. The number of sub-layers is the one thing that
// makes it fail; other counts are cut to a limit instead.
bool ParseHevcVps(KM4FHevcBitReader* reader, KM4FHevcVps* vps)
{
    vps->videoParameterSetId = static_cast<uint8_t>(HevcReadBits(reader, 4));
    HevcReadBits(reader, 2); // base layer flags
    vps->maxLayersMinus1 = static_cast<uint8_t>(HevcReadBits(reader, 6));
    vps->maxSubLayersMinus1 = static_cast<uint8_t>(HevcReadBits(reader, 3));
    // The value indexes the arrays for sub-layers further down, so it has to be checked before any
    // of them is filled.
    if (vps->maxSubLayersMinus1 >= KM4FHevcSubLayers)
        return false;
    Flag(reader, vps->temporalIdNestingFlag);
    // Steps over 16 reserved bits. The fields so far took 4 + 2 + 6 + 3 + 1 = 16 bits, so the
    // reader stands at the start of a byte.
    HevcSkipTwoBytes(reader);
    ParseHevcProfileTierLevel(reader, &vps->profileTierLevel, true, vps->maxSubLayersMinus1);
    Flag(reader, vps->subLayerOrderingInfoPresentFlag);
    ParseOrdering(reader, vps->ordering, vps->subLayerOrderingInfoPresentFlag, vps->maxSubLayersMinus1);
    vps->maxLayerId = static_cast<uint8_t>(HevcReadBits(reader, 6));
    vps->numLayerSetsMinus1 = std::min(HevcReadUe(reader), 1023u);
    // Starts at 1 because the stream does not describe layer set 0. The limits of 1023 sets and of
    // 63 for the 6-bit layer id keep both indexes in bounds however large the coded number is.
    for (uint32_t i = 1; i <= vps->numLayerSetsMinus1; ++i)
        for (uint32_t j = 0; j <= vps->maxLayerId; ++j)
            Flag(reader, vps->layerIdIncludedFlag[i][j]);
    Flag(reader, vps->timing.presentFlag);
    if (vps->timing.presentFlag)
    {
        ParseTiming(reader, vps->timing);
        // At most the first set of buffer parameters is read.
        vps->numHrdParameters = std::min(HevcReadUe(reader), 1u);
        if (vps->numHrdParameters)
        {
            vps->hrdLayerSetIdx = HevcReadUe(reader);
            // The stream has no such flag for the first set; its common part is implied, hence the
            // true in the call below.
            vps->cprmsPresentFlag = 1;
            ParseHevcHrd(reader, &vps->hrd, true, vps->maxSubLayersMinus1);
        }
    }
    Flag(reader, vps->extensionFlag);
    return true;
}

// Fills one set so that the pictures before the current one come first, nearest first, followed by
// the later ones. It may build on the set at index - 1, so the sets must be parsed in rising
// order. Set 0 has nothing to build on and lacks the flag for it.
bool ParseHevcShortTermRefPicSet(KM4FHevcBitReader* reader, uint32_t index, KM4FHevcSps* sps)
{
    KM4FHevcShortTermRps& set = sps->shortTermRefPicSets[index];
    set = {};
    if (index)
        Flag(reader, set.interRefPicSetPredictionFlag);
    if (!set.interRefPicSetPredictionFlag)
    {
        const uint32_t negative = HevcReadUe(reader);
        const uint32_t positive = HevcReadUe(reader);
        // Checked before the numbers are stored or added, which keeps their sum at 30 or less.
        if (negative >= 16 || positive >= 16)
            return false;
        set.numNegativePics = negative;
        set.numDeltaPocs = negative + positive;
        // Distances are coded as steps from the previous picture, less one. With two negative and
        // one positive picture and the codes 0, 1, 0, the results are -1, -3 and 1, as counting
        // starts again from 0 at the first positive one.
        int64_t poc = 0;
        for (uint32_t i = 0; i < set.numDeltaPocs; ++i)
        {
            if (i == negative)
                poc = 0;
            const int64_t step = int64_t{HevcReadUe(reader)} + 1;
            poc += i < negative ? -step : step;
            set.deltaPoc[i] = static_cast<int32_t>(poc);
            Flag(reader, set.usedByCurrPic[i]);
        }
        return true;
    }

    Flag(reader, set.deltaRpsSign);
    set.absDeltaRpsMinus1 = HevcReadUe(reader);
    if (set.absDeltaRpsMinus1 > 32767)
        return false;
    const KM4FHevcShortTermRps& reference = sps->shortTermRefPicSets[index - 1];
    // The size is coded less one, so the shift against the reference set is never 0.
    const int64_t deltaRps = (set.deltaRpsSign ? -1 : 1) * (int64_t{set.absDeltaRpsMinus1} + 1);
    // Goes one beyond the pictures of the reference set. The extra turn stands for the reference
    // picture itself, whose distance is deltaRps alone.
    for (uint32_t j = 0; j <= reference.numDeltaPocs; ++j)
    {
        // A first bit of 1 keeps the picture and marks it as used. After a 0, a second bit decides
        // whether it is kept without being used or left out.
        const uint32_t used = HevcReadBit(reader);
        if (!used && !HevcReadBit(reader)) // use_delta_flag
            continue;
        if (set.numDeltaPocs == set.deltaPoc.size())
            return false; // a chain of sets that grows with every link
        const auto poc = static_cast<int32_t>(deltaRps + (j < reference.numDeltaPocs ? reference.deltaPoc[j] : 0));
        set.numNegativePics += poc < 0;
        // Keep ascending order, equal values in the order in which they came.
        uint32_t at = set.numDeltaPocs++;
        // Moves larger distances up by one to make room. Distance and flag have to move together,
        // since they share an index.
        for (; at && set.deltaPoc[at - 1] > poc; --at)
        {
            set.deltaPoc[at] = set.deltaPoc[at - 1];
            set.usedByCurrPic[at] = set.usedByCurrPic[at - 1];
        }
        set.deltaPoc[at] = poc;
        set.usedByCurrPic[at] = static_cast<uint8_t>(used);
    }
    // Ascending order puts the farthest earlier picture first, but the explicit form above has the
    // nearest one there. A reference set of -1 with a shift of -1 gives -2 and -1, which are
    // turned into -1 and -2.
    std::reverse(set.deltaPoc.begin(), set.deltaPoc.begin() + set.numNegativePics);
    std::reverse(set.usedByCurrPic.begin(), set.usedByCurrPic.begin() + set.numNegativePics);
    return true;
}

// Covers the four block sizes from 4x4 to 32x32, where the largest has lists for matrices 0 and 3
// only. A list is either copied from an earlier one of the same size or coded as differences. Both
// SPS and PPS use it, each with lists of its own.
bool ParseHevcScalingListData(KM4FHevcBitReader* reader, KM4FHevcScalingLists* lists)
{
    for (uint32_t sizeId = 0; sizeId < 4; ++sizeId)
        for (uint32_t matrixId = 0; matrixId < 6; matrixId += sizeId == 3 ? 3 : 1)
        {
            if (!HevcReadBit(reader)) // scaling_list_pred_mode_flag
            {
                const uint32_t delta = HevcReadUe(reader);
                // A larger value would point in front of the first list.
                if (delta > matrixId)
                    return false;
                // The 4x4 lists have an array of their own. The three larger sizes hold 64 values
                // each and share another, so their index is one lower.
                if (!sizeId)
                    lists->list4x4[matrixId] = lists->list4x4[matrixId - delta];
                else
                    lists->list8x8[sizeId - 1][matrixId] = lists->list8x8[sizeId - 1][matrixId - delta];
                // Only 16x16 and 32x32 blocks have a separate DC value, so sizes 2 and 3 use the
                // indexes 0 and 1.
                if (sizeId > 1)
                    lists->dc[sizeId - 2][matrixId] = lists->dc[sizeId - 2][matrixId - delta];
                continue;
            }
            int64_t next = 8;
            if (sizeId > 1)
            {
                // The DC value is coded as a difference from 8 and also serves as the starting
                // point for the first coefficient.
                next = int64_t{HevcReadSe(reader)} + 8;
                lists->dc[sizeId - 2][matrixId] = static_cast<int32_t>(next);
            }
            // Gives 16 for size 0 and 64 for the others: size 2 would have 256 coefficients, but
            // the stream holds no more than 64.
            const uint32_t count = std::min(64u, 1u << (4 + 2 * sizeId));
            for (uint32_t i = 0; i < count; ++i)
            {
                // Values wrap within 0 to 255. The remainder of a negative number is negative in
                // C++, so 256 is added and the remainder taken again: 3 with a difference of -5
                // gives -2 and then 254.
                next = ((next + HevcReadSe(reader)) % 256 + 256) % 256;
                if (!sizeId)
                    lists->list4x4[matrixId][kScan4[i]] = static_cast<uint8_t>(next);
                else
                    lists->list8x8[sizeId - 1][matrixId][kScan8[i]] = static_cast<uint8_t>(next);
            }
        }
    return true;
}

// Gives the sample aspect for a code. Frame sizes with a row in kExactAspects take precedence over
// the table, and a code beyond the table gives UINT32_MAX for both numbers.
void HevcSampleAspectFromIdc(uint32_t idc, uint32_t width, uint32_t height, uint32_t* numerator, uint32_t* denominator)
{
    for (const AspectRow& row : kExactAspects)
        if (row.idc == idc && row.width == width && row.height == height)
        {
            // Works out the ratio that makes the whole frame exactly 4:3 or 16:9. For 720 x 576
            // with code 2, 4/3 * 1000000 * 576 / 720 rounds to 1066667, where the table would give
            // 12:11.
            const double display = row.wide ? 16.0 / 9 : 4.0 / 3;
            *numerator = static_cast<uint32_t>(std::floor(display * 1000000 * height / width + 0.5));
            *denominator = 1000000;
            return;
        }
    *numerator = idc < std::size(kTableE1) ? kTableE1[idc][0] : UINT32_MAX;
    *denominator = idc < std::size(kTableE1) ? kTableE1[idc][1] : UINT32_MAX;
}

// Width and height are those of the picture after cropping and serve only to look up the sample
// aspect. If either is 0, a coded aspect is not looked up and both numbers keep their values.
bool ParseHevcVui(KM4FHevcBitReader* reader, KM4FHevcVui* vui, uint32_t maxSubLayersMinus1, uint32_t width,
                  uint32_t height)
{
    Flag(reader, vui->aspectRatioInfoPresentFlag);
    if (vui->aspectRatioInfoPresentFlag)
    {
        vui->aspectRatioIdc = HevcReadByte(reader);
        // Code 255 means that the two numbers follow in the stream. Other codes are cut to 17, the
        // first one beyond the table.
        if (vui->aspectRatioIdc == 255)
        {
            vui->aspectNumerator = HevcReadU16(reader);
            vui->aspectDenominator = HevcReadU16(reader);
        }
        else if (width && height)
            HevcSampleAspectFromIdc(std::min<uint32_t>(vui->aspectRatioIdc, 17), width, height, &vui->aspectNumerator,
                                    &vui->aspectDenominator);
    }
    Flag(reader, vui->overscanInfoPresentFlag);
    if (vui->overscanInfoPresentFlag)
        Flag(reader, vui->overscanAppropriateFlag);
    Flag(reader, vui->videoSignalTypePresentFlag);
    if (vui->videoSignalTypePresentFlag)
    {
        vui->videoFormat = static_cast<uint8_t>(HevcReadBits(reader, 3));
        Flag(reader, vui->videoFullRangeFlag);
        Flag(reader, vui->colourDescriptionPresentFlag);
        if (vui->colourDescriptionPresentFlag)
        {
            vui->colourPrimaries = HevcReadByte(reader);
            vui->transferCharacteristics = HevcReadByte(reader);
            vui->matrixCoeffs = HevcReadByte(reader);
        }
    }
    Flag(reader, vui->chromaLocInfoPresentFlag);
    if (vui->chromaLocInfoPresentFlag)
    {
        vui->chromaSampleLocTypeTopField = HevcReadUe(reader);
        vui->chromaSampleLocTypeBottomField = HevcReadUe(reader);
    }
    Flag(reader, vui->neutralChromaIndicationFlag);
    Flag(reader, vui->fieldSeqFlag);
    Flag(reader, vui->frameFieldInfoPresentFlag);
    ParseWindow(reader, vui->defaultDisplayWindow);
    Flag(reader, vui->timing.presentFlag);
    if (vui->timing.presentFlag)
    {
        ParseTiming(reader, vui->timing);
        // This flag is in the stream only if timing is, so it has to stay within the branch.
        Flag(reader, vui->hrdParametersPresentFlag);
        if (vui->hrdParametersPresentFlag)
            ParseHevcHrd(reader, &vui->hrd, true, maxSubLayersMinus1);
    }
    Flag(reader, vui->bitstreamRestrictionFlag);
    if (vui->bitstreamRestrictionFlag)
    {
        Flag(reader, vui->tilesFixedStructureFlag);
        Flag(reader, vui->motionVectorsOverPicBoundariesFlag);
        Flag(reader, vui->restrictedRefPicListsFlag);
        vui->minSpatialSegmentationIdc = HevcReadUe(reader);
        vui->maxBytesPerPicDenom = HevcReadUe(reader);
        vui->maxBitsPerMinCuDenom = HevcReadUe(reader);
        vui->log2MaxMvLengthHorizontal = HevcReadUe(reader);
        vui->log2MaxMvLengthVertical = HevcReadUe(reader);
    }
    return true;
}

// Expects the reader behind the NAL header. It fails on too many sub-layers or reference picture
// sets and on a broken set or scaling list, since the place of the later fields would be unknown.
bool ParseHevcSps(KM4FHevcBitReader* reader, KM4FHevcSps* sps)
{
    sps->videoParameterSetId = static_cast<uint8_t>(HevcReadBits(reader, 4));
    sps->maxSubLayersMinus1 = static_cast<uint8_t>(HevcReadBits(reader, 3));
    if (sps->maxSubLayersMinus1 >= KM4FHevcSubLayers)
        return false;
    Flag(reader, sps->temporalIdNestingFlag);
    ParseHevcProfileTierLevel(reader, &sps->profileTierLevel, true, sps->maxSubLayersMinus1);
    sps->seqParameterSetId = HevcReadUe(reader);
    sps->chromaFormatIdc = HevcReadUe(reader);
    // Only 4:4:4 pictures can have their colour planes coded separately, so the bit is missing for
    // the other formats.
    if (sps->chromaFormatIdc == 3)
        Flag(reader, sps->separateColourPlaneFlag);
    sps->picWidthInLumaSamples = HevcReadUe(reader);
    sps->picHeightInLumaSamples = HevcReadUe(reader);
    ParseWindow(reader, sps->conformanceWindow);
    sps->bitDepthLumaMinus8 = HevcReadUe(reader);
    sps->bitDepthChromaMinus8 = HevcReadUe(reader);
    sps->log2MaxPicOrderCntLsbMinus4 = HevcReadUe(reader);
    Flag(reader, sps->subLayerOrderingInfoPresentFlag);
    ParseOrdering(reader, sps->ordering, sps->subLayerOrderingInfoPresentFlag, sps->maxSubLayersMinus1);
    sps->log2MinLumaCodingBlockSizeMinus3 = HevcReadUe(reader);
    sps->log2DiffMaxMinLumaCodingBlockSize = HevcReadUe(reader);
    sps->log2MinLumaTransformBlockSizeMinus2 = HevcReadUe(reader);
    sps->log2DiffMaxMinLumaTransformBlockSize = HevcReadUe(reader);
    sps->maxTransformHierarchyDepthInter = HevcReadUe(reader);
    sps->maxTransformHierarchyDepthIntra = HevcReadUe(reader);
    Flag(reader, sps->scalingListEnabledFlag);
    if (sps->scalingListEnabledFlag)
    {
        Flag(reader, sps->scalingListDataPresentFlag);
        // The lists can be enabled without being sent; then scalingLists keeps what it had.
        if (sps->scalingListDataPresentFlag && !ParseHevcScalingListData(reader, &sps->scalingLists))
            return false;
    }
    Flag(reader, sps->ampEnabledFlag);
    Flag(reader, sps->sampleAdaptiveOffsetEnabledFlag);
    Flag(reader, sps->pcmEnabledFlag);
    if (sps->pcmEnabledFlag)
    {
        sps->pcmSampleBitDepthLumaMinus1 = static_cast<uint8_t>(HevcReadBits(reader, 4));
        sps->pcmSampleBitDepthChromaMinus1 = static_cast<uint8_t>(HevcReadBits(reader, 4));
        sps->log2MinPcmLumaCodingBlockSizeMinus3 = HevcReadUe(reader);
        sps->log2DiffMaxMinPcmLumaCodingBlockSize = HevcReadUe(reader);
        Flag(reader, sps->pcmLoopFilterDisabledFlag);
    }
    sps->numShortTermRefPicSets = HevcReadUe(reader);
    // Has to come before the loop, as the coded number can be far larger than the array.
    if (sps->numShortTermRefPicSets > sps->shortTermRefPicSets.size())
        return false;
    for (uint32_t i = 0; i < sps->numShortTermRefPicSets; ++i)
        if (!ParseHevcShortTermRefPicSet(reader, i, sps))
            return false;
    Flag(reader, sps->longTermRefPicsPresentFlag);
    if (sps->longTermRefPicsPresentFlag)
    {
        sps->numLongTermRefPicsSps = std::min(HevcReadUe(reader), 32u);
        for (uint32_t i = 0; i < sps->numLongTermRefPicsSps; ++i)
        {
            // The length follows from a field read earlier: a value of 4 there means 8 bits here.
            // The limit of 28 keeps it within the 32 bits that HevcReadBits can deliver.
            sps->ltRefPicPocLsbSps[i] = HevcReadBits(reader, std::min(sps->log2MaxPicOrderCntLsbMinus4, 28u) + 4);
            Flag(reader, sps->usedByCurrPicLtSpsFlag[i]);
        }
    }
    Flag(reader, sps->temporalMvpEnabledFlag);
    Flag(reader, sps->strongIntraSmoothingEnabledFlag);
    Flag(reader, sps->vuiParametersPresentFlag);
    if (sps->vuiParametersPresentFlag)
    {
        // Cropping is coded in chroma samples, so it counts double where chroma is halved: both
        // ways for format 1 and in width alone for format 2. A height of 1088 with a bottom offset
        // of 4 in format 1 gives 1080.
        const uint32_t subWidth = sps->chromaFormatIdc == 1 || sps->chromaFormatIdc == 2 ? 2 : 1;
        const uint32_t subHeight = sps->chromaFormatIdc == 1 ? 2 : 1;
        const KM4FHevcWindow& window = sps->conformanceWindow;
        ParseHevcVui(reader, &sps->vui, sps->maxSubLayersMinus1,
                     sps->picWidthInLumaSamples - subWidth * (window.left + window.right),
                     sps->picHeightInLumaSamples - subHeight * (window.top + window.bottom));
    }
    Flag(reader, sps->extensionFlag);
    return true;
}

// Reads the set on its own, without looking up the SPS it names. A broken scaling list is the one
// thing that makes it fail.
bool ParseHevcPps(KM4FHevcBitReader* reader, KM4FHevcPps* pps)
{
    pps->picParameterSetId = HevcReadUe(reader);
    pps->seqParameterSetId = HevcReadUe(reader);
    Flag(reader, pps->dependentSliceSegmentsEnabledFlag);
    Flag(reader, pps->outputFlagPresentFlag);
    pps->numExtraSliceHeaderBits = static_cast<uint8_t>(HevcReadBits(reader, 3));
    Flag(reader, pps->signDataHidingEnabledFlag);
    Flag(reader, pps->cabacInitPresentFlag);
    pps->numRefIdxL0DefaultActiveMinus1 = HevcReadUe(reader);
    pps->numRefIdxL1DefaultActiveMinus1 = HevcReadUe(reader);
    pps->initQpMinus26 = HevcReadSe(reader);
    Flag(reader, pps->constrainedIntraPredFlag);
    Flag(reader, pps->transformSkipEnabledFlag);
    Flag(reader, pps->cuQpDeltaEnabledFlag);
    if (pps->cuQpDeltaEnabledFlag)
        pps->diffCuQpDeltaDepth = HevcReadUe(reader);
    pps->cbQpOffset = HevcReadSe(reader);
    pps->crQpOffset = HevcReadSe(reader);
    Flag(reader, pps->sliceChromaQpOffsetsPresentFlag);
    Flag(reader, pps->weightedPredFlag);
    Flag(reader, pps->weightedBipredFlag);
    Flag(reader, pps->transquantBypassEnabledFlag);
    Flag(reader, pps->tilesEnabledFlag);
    Flag(reader, pps->entropyCodingSyncEnabledFlag);
    if (pps->tilesEnabledFlag)
    {
        // The limits bound the loops below, whatever number the stream holds.
        pps->numTileColumnsMinus1 = std::min(HevcReadUe(reader), 1024u);
        pps->numTileRowsMinus1 = std::min(HevcReadUe(reader), 1024u);
        Flag(reader, pps->uniformSpacingFlag);
        // With uniform spacing no sizes are sent. Otherwise those of the last column and row are
        // left out, as they follow from the picture size, so the loops run to the number less one.
        if (!pps->uniformSpacingFlag)
        {
            for (uint32_t i = 0; i < pps->numTileColumnsMinus1; ++i)
                pps->columnWidthMinus1[i] = HevcReadUe(reader);
            for (uint32_t i = 0; i < pps->numTileRowsMinus1; ++i)
                pps->rowHeightMinus1[i] = HevcReadUe(reader);
        }
        Flag(reader, pps->loopFilterAcrossTilesEnabledFlag);
    }
    Flag(reader, pps->loopFilterAcrossSlicesEnabledFlag);
    Flag(reader, pps->deblockingFilterControlPresentFlag);
    if (pps->deblockingFilterControlPresentFlag)
    {
        Flag(reader, pps->deblockingFilterOverrideEnabledFlag);
        Flag(reader, pps->deblockingFilterDisabledFlag);
        // The offsets are in the stream only while the filter is on, and are coded as half their
        // value.
        if (!pps->deblockingFilterDisabledFlag)
        {
            pps->betaOffsetDiv2 = HevcReadSe(reader);
            pps->tcOffsetDiv2 = HevcReadSe(reader);
        }
    }
    Flag(reader, pps->scalingListDataPresentFlag);
    if (pps->scalingListDataPresentFlag && !ParseHevcScalingListData(reader, &pps->scalingLists))
        return false;
    Flag(reader, pps->listsModificationPresentFlag);
    pps->log2ParallelMergeLevelMinus2 = HevcReadUe(reader);
    Flag(reader, pps->sliceSegmentHeaderExtensionPresentFlag);
    Flag(reader, pps->extensionFlag);
    return true;
}

// One description for reading and writing, where the order of the calls is the layout. Counts and
// lengths are taken from the lists first; writing puts those out, while reading replaces them with
// the numbers from the file.
template <class Io> static void Fields(Io& io, KM4FHevcConfig& r)
{
    r.configurationVersion = 1;
    io.U8(r.configurationVersion);
    io.Packed(KM4FBits{r.profileSpace, 2}, KM4FBits{r.tierFlag, 1}, KM4FBits{r.profileIdc, 5});
    uint32_t compatibility = 0;
    // The first flag becomes the highest bit: if only flag 1 is set, the word is 0x40000000. The
    // loop for reading undoes this with the same order.
    if constexpr (!Io::reading)
        for (const uint8_t flag : r.compatibilityFlags)
            compatibility = compatibility << 1 | (flag & 1);
    io.U32(compatibility);
    if constexpr (Io::reading)
        for (unsigned i = 0; i < 32; ++i)
            r.compatibilityFlags[i] = compatibility >> (31 - i) & 1;
    io.U32(r.constraintFlagsHigh);
    io.U16(r.constraintFlagsLow);
    io.U8(r.levelIdc);
    // The fixed bits are reserved and filled with ones, so that each group comes out as whole
    // bytes: 4 + 12 here, 6 + 2 and 5 + 3 below.
    io.Packed(KM4FFixedBits{15, 4}, KM4FBits{r.minSpatialSegmentationIdc, 12});
    io.Packed(KM4FFixedBits{63, 6}, KM4FBits{r.parallelismType, 2});
    io.Packed(KM4FFixedBits{63, 6}, KM4FBits{r.chromaFormat, 2});
    io.Packed(KM4FFixedBits{31, 5}, KM4FBits{r.bitDepthLumaMinus8, 3});
    io.Packed(KM4FFixedBits{31, 5}, KM4FBits{r.bitDepthChromaMinus8, 3});
    io.U16(r.averageFrameRate);
    io.Packed(KM4FBits{r.constantFrameRate, 2}, KM4FBits{r.temporalLayerCount, 3}, KM4FBits{r.temporalIdNested, 1},
              KM4FBits{r.lengthSizeMinusOne, 2});
    auto arrayCount = static_cast<uint8_t>(r.arrays.size());
    io.U8(arrayCount);
    if constexpr (Io::reading)
        r.arrays.resize(arrayCount);
    for (KM4FHevcNalArray& array : r.arrays)
    {
        auto nalCount = static_cast<uint16_t>(array.nalUnits.size());
        io.Packed(KM4FBits{array.completeness, 1}, KM4FFixedBits{0, 1}, KM4FBits{array.nalUnitType, 6});
        io.U16(nalCount);
        // The count can be as high as 65535 in a damaged box. Testing Good in each turn ends the
        // growth of the list at the first failed read.
        for (uint32_t i = 0; i < nalCount && io.Good(); ++i)
        {
            if constexpr (Io::reading)
                array.nalUnits.emplace_back();
            auto length = static_cast<uint16_t>(array.nalUnits[i].size());
            io.U16(length);
            io.Bytes(array.nalUnits[i], length);
        }
    }
}

constinit const KM4FBoxFunctions KM4FHvcCBox = KM4FDescribedBox<KM4FHevcConfig>::Functions();

// Reads the first parameter set of a list, after checking its kind.
template <class Record>
static std::unique_ptr<Record> ParseFirst(std::span<const KM4FNalUnit> units, uint8_t type,
                                          bool (*parse)(KM4FHevcBitReader*, Record*))
{
    // The list must not be empty; the callers check that. Emulation prevention is on, because the
    // units are kept as they stand in the stream.
    KM4FHevcBitReader reader;
    HevcBitReaderInit(&reader, units[0].data(), static_cast<uint32_t>(units[0].size()), true);
    HevcSkipBit(&reader);
    // The header has 16 bits: one that is skipped, 6 for the type and 9 that are read over. The
    // parsers start right behind it.
    const uint32_t found = HevcReadBits(&reader, 6);
    HevcReadBits(&reader, 9); // nuh_layer_id, nuh_temporal_id_plus1
    auto record = std::make_unique<Record>();
    // The type is tested first, so a unit of another kind is not parsed at all. Callers see null
    // for that as well as for a failed parse.
    return found == type && parse(&reader, record.get()) ? std::move(record) : nullptr;
}

// Needs a config and at least one unit of any kind. The values are copied as each kind is parsed,
// so after a failure those of an earlier kind may have changed already; the arrays are not touched
// until every check has passed.
KM4FError FillHevcConfig(KM4FHevcConfig* config, uint8_t lengthSizeMinusOne, std::span<const KM4FNalUnit> vps,
                         std::span<const KM4FNalUnit> sps, std::span<const KM4FNalUnit> pps)
{
    if (!config || (vps.empty() && sps.empty() && pps.empty()))
        return KM4F_BadArgument;
    if (!vps.empty())
    {
        const auto first = ParseFirst(vps, KM4FHevcNalVps, ParseHevcVps);
        if (!first)
            return KM4F_BadArgument;
        // Besides the flag, the divisor has to be tested, as a stream may hold a 0 there.
        if (first->timing.presentFlag && first->timing.numUnitsInTick)
        {
            // The rate counts in steps of 1/256 frame per second: 30000 / 1001 gives 7672. The
            // product needs 64 bits, since the time scale alone can fill 32.
            config->averageFrameRate =
                static_cast<uint16_t>(uint64_t{256} * first->timing.timeScale / first->timing.numUnitsInTick);
            config->constantFrameRate = 0;
            config->temporalLayerCount = 1;
            config->temporalIdNested = 0;
        }
    }
    if (!sps.empty())
    {
        const auto first = ParseFirst(sps, KM4FHevcNalSps, ParseHevcSps);
        if (!first)
            return KM4F_BadArgument;
        const KM4FHevcProfile& profile = first->profileTierLevel.general;
        config->profileSpace = profile.profileSpace;
        config->tierFlag = profile.tierFlag;
        config->profileIdc = profile.profileIdc;
        config->compatibilityFlags = profile.compatibilityFlag;
        config->levelIdc = profile.levelIdc;
        config->chromaFormat = static_cast<uint8_t>(first->chromaFormatIdc);
        config->bitDepthLumaMinus8 = static_cast<uint8_t>(first->bitDepthLumaMinus8);
        config->bitDepthChromaMinus8 = static_cast<uint8_t>(first->bitDepthChromaMinus8);
        config->constraintFlagsHigh = config->constraintFlagsLow = 0;
        config->minSpatialSegmentationIdc = config->parallelismType = 0;
    }
    // Parsed only as a check; no value of a PPS goes into the config.
    if (!pps.empty() && !ParseFirst(pps, KM4FHevcNalPps, ParseHevcPps))
        return KM4F_BadArgument;

    config->lengthSizeMinusOne = lengthSizeMinusOne;
    config->arrays.clear();
    // The arrays are stored in this order, with the sets that others refer to in front. A kind
    // without units gets no array.
    const std::pair<uint8_t, std::span<const KM4FNalUnit>> kinds[] = {
        {KM4FHevcNalVps, vps}, {KM4FHevcNalSps, sps}, {KM4FHevcNalPps, pps}};
    for (const auto& [type, units] : kinds)
    {
        if (units.empty())
            continue;
        KM4FHevcNalArray& array = config->arrays.emplace_back();
        array.nalUnitType = type;
        // Units are copied whole, with their headers and inserted bytes, including those behind
        // the first that were not parsed.
        for (const KM4FNalUnit& unit : units)
            array.nalUnits.emplace_back(unit.begin(), unit.end());
    }
    return KM4F_Ok;
}
