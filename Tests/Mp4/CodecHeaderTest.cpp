/*
 * Builds small H.264, MPEG-4 Visual and HEVC headers bit by bit or from hex, gives them to the
 * parsers and compares the fields that come out. Bits and Ue turn a readable text of zeros and
 * ones into bytes, so a test can write a header field after field in the order in which the parser
 * takes it. One field that is read with the wrong length shifts all that follow, which is why
 * checks on late fields also vouch for the early ones. SpsHead and ParsesAsSps do the same for
 * HEVC sets that stand right at a limit or just beyond it.
 */
#include "Mp4/KM4FBitReader.h"
#include "Mp4/MovieTools.h"

#include <gtest/gtest.h>

namespace
{

// Puts bit fields together: "1 00101 ..." with blanks anywhere, filled up with zeros.
std::string Bits(std::string_view bits)
{
    std::string bytes;
    unsigned count = 0;
    for (const char bit : bits)
        if (bit != ' ')
        {
            // The first bit of a text becomes the top bit of a byte. The count has already moved
            // on when the bit is placed, hence the count - 1 below. "1 00101" gives 10010100,
            // which is 0x94.
            if (count++ % 8 == 0)
                bytes += '\0';
            bytes.back() = static_cast<char>(bytes.back() | (bit - '0') << (7 - (count - 1) % 8));
        }
    return bytes;
}

// The Exp-Golomb code of a number as text: value + 1 in binary, behind one zero less than it has
// digits. 4 becomes 5, binary 101, and so "00101". The sum is made in 64 bits, as 0xFFFFFFFF + 1
// would otherwise wrap to 0 and leave no digits at all.
std::string Ue(uint32_t value)
{
    std::string bits;
    for (uint64_t code = uint64_t{value} + 1; code; code >>= 1)
        bits.insert(bits.begin(), code & 1 ? '1' : '0');
    return std::string(bits.size() - 1, '0') + bits;
}

TEST(Mp4BitReader, Reads)
{
    const std::string data = FromHex("a5 000003 01 80");
    KM4FBitReader reader;
    uint32_t value = 0;
    BitReaderInit(&reader, Bytes(data), static_cast<uint32_t>(data.size()), true);
    // a5 is 10100101: the first three bits are 5, and skipping five more brings the reader to the
    // next byte. The 24 bits that follow are 00 00 01, because the 03 between them is dropped.
    EXPECT_EQ(ReadBits(&reader, 3, &value), KM4F_Ok);
    EXPECT_EQ(value, 5u);
    SkipBits(&reader, 5);
    EXPECT_EQ(ReadBits(&reader, 24, &value), KM4F_Ok);
    EXPECT_EQ(value, 1u); // without the emulation prevention byte
    // Eight bits are left. A read that asks for nine must fail without moving the reader, or the
    // next read could not get 0x80.
    EXPECT_EQ(ReadBits(&reader, 9, &value), KM4F_End);
    EXPECT_EQ(ReadBits(&reader, 8, &value), KM4F_Ok); // nothing was lost
    EXPECT_EQ(value, 0x80u);

    // The 03 at the very end is no data either, so three bytes hold 16 bits and not 24.
    const std::string end = FromHex("000003");
    BitReaderInit(&reader, Bytes(end), 3, true);
    EXPECT_EQ(ReadBits(&reader, 17, &value), KM4F_End);
}

TEST(Mp4BitReader, ExpGolomb)
{
    // 0xFFFFFFFE is the largest number whose code still fits: 31 zeros and then 32 digits.
    for (const uint32_t expected : {0u, 1u, 7u, 254u, 65535u, 0xFFFFFFFEu})
    {
        const std::string data = Bits(Ue(expected));
        KM4FBitReader reader;
        uint32_t value = 0;
        BitReaderInit(&reader, Bytes(data), static_cast<uint32_t>(data.size()), false);
        EXPECT_EQ(ReadUe(&reader, &value), KM4F_Ok);
        EXPECT_EQ(value, expected);
        int32_t sign = 0;
        BitReaderInit(&reader, Bytes(data), static_cast<uint32_t>(data.size()), false);
        EXPECT_EQ(ReadSe(&reader, &sign), KM4F_Ok);
        // Signed numbers take turns in the same codes: 1 is 1, 2 is -1, 3 is 2. So 7 has to come
        // out as 4, and 254 as -127.
        EXPECT_EQ(sign, expected & 1 ? static_cast<int32_t>(expected / 2 + 1) : -static_cast<int32_t>(expected / 2));
    }
    // 40 zeros stand before the first one. The code would need 81 bits and 88 are there, so the
    // error comes from the length of the number and not from missing bytes.
    const std::string zeros = std::string(5, '\0') + "\xFF\xFF\xFF\xFF\xFF\xFF";
    KM4FBitReader reader;
    uint32_t value = 0;
    BitReaderInit(&reader, Bytes(zeros), static_cast<uint32_t>(zeros.size()), false);
    EXPECT_EQ(ReadUe(&reader, &value), KM4F_End); // more than a 32-bit number can need
}

TEST(Mp4CodecHeaders, AspectOfH264Pictures)
{
    struct Case
    {
        const char* name;
        uint8_t profile;
        std::string vui;
        KM4FError result;
        uint32_t width;
        uint32_t height;
    };
    // The text starts at the flag for the VUI, then come the flag for the aspect, the number 255
    // for "own", and width and height in 16 bits each. The first 20 characters, blanks counted,
    // end seven bits into the width; the zeros that Bits adds cannot make up for the rest.
    const std::string custom = "1 1 11111111 0000000000000100 0000000000000011";
    for (const Case& c : {Case{"none", 77, "0", KM4F_Ok, 1, 1}, Case{"12:11", 77, "1 1 00000010", KM4F_Ok, 12, 11},
                          Case{"reserved", 77, "1 1 00001110", KM4F_Ok, 1, 1}, Case{"own", 77, custom, KM4F_Ok, 4, 3},
                          Case{"cut", 77, custom.substr(0, 20), KM4F_End, 1, 1},
                          Case{"high, with scaling lists", 100, "1 1 00000010", KM4F_Ok, 12, 11},
                          Case{"full chroma, with twelve lists", 244, "1 1 00000010", KM4F_Ok, 12, 11}})
    {
        std::string bits = Ue(0);
        // The 16 is read as a signed number, -8. It takes the starting scale of 8 down to 0, and
        // that ends the list.
        if (c.profile == 100) // 4:2:0, 8 bits, one list of 16 that ends at once, seven without
            bits += Ue(1) + Ue(0) + Ue(0) + "0" + "1" + "1" + Ue(16) + "0000000";
        // Eleven lists are absent and the twelfth is there. A parser that expected eight flags
        // would go astray here, and the aspect at the end would be wrong.
        if (c.profile == 244) // 4:4:4, planes together, 10 bits
            bits += Ue(3) + "0" + Ue(2) + Ue(2) + "0" + "1" + "00000000 0001" + Ue(16);
        // frame numbers, order type 1 with two cycles, one reference, 20 x 15 macroblocks, frames only, cropped
        bits += Ue(0) + Ue(1) + "0" + Ue(1) + Ue(2) + Ue(2) + Ue(3) + Ue(4) + Ue(1) + "0" + Ue(19) + Ue(14) + "1" +
                "1" + "1" + Ue(0) + Ue(0) + Ue(0) + Ue(4);
        // Profile, constraint flags and level are whole bytes in front of the bits. The level is
        // compared in the "cut" case too, so it has to be stored before the parser runs out of
        // data.
        const std::string sps = std::string(1, static_cast<char>(c.profile)) + "\x40\x0d" + Bits(bits + c.vui);
        KM4FAvcSpsInfo info;
        EXPECT_EQ(ParseAvcSps(&info, Bytes(sps), static_cast<uint32_t>(sps.size())), c.result) << c.name;
        EXPECT_EQ(info.aspectWidth, c.width) << c.name;
        EXPECT_EQ(info.aspectHeight, c.height) << c.name;
        EXPECT_EQ(info.level, 0x0d);
    }
    KM4FAvcSpsInfo info;
    // Two bytes end before the level.
    EXPECT_EQ(ParseAvcSps(&info, Bytes(kSps), 2), KM4F_End);
    uint8_t flag = 0;
    const std::string pps = Bits(Ue(0) + Ue(0) + "1");
    EXPECT_EQ(ParseAvcPpsEntropyFlag(&flag, Bytes(pps), static_cast<uint32_t>(pps.size())), KM4F_Ok);
    EXPECT_EQ(flag, 1);
}

TEST(Mp4CodecHeaders, Mpeg4Visual)
{
    // The layer (simple, 16:11) stands before the sequence header (advanced simple).
    std::string config = FromHex("00000120 0090 84 000001b2 75736572 000001b2 6d6f7265 000001b0 f5 000001b2 656e64");
    KM4FMpeg4VisualInfo info;
    ASSERT_EQ(ParseMpeg4VisualHeader(&info, Bytes(config), static_cast<uint32_t>(config.size())), KM4F_Ok);
    EXPECT_EQ(info.objectType, 1);
    EXPECT_EQ(info.profileAndLevel, 0xF5);
    EXPECT_EQ(info.aspectWidth, 16);
    auto* data = reinterpret_cast<uint8_t*>(config.data());
    // Two pieces of user data stand side by side and a third runs to the end of the data. Both
    // places are easy to get wrong when a piece is taken to end at the next start code.
    config.resize(StripMpeg4UserData(static_cast<uint32_t>(config.size()), data));
    EXPECT_EQ(config, FromHex("00000120 0090 84 000001b0 f5"));
    ForceMpeg4SimpleProfileLevel1(data, static_cast<uint32_t>(config.size()));
    EXPECT_EQ(config.back(), '\xF5'); // not one of the simple levels
    config.back() = 3;
    ForceMpeg4SimpleProfileLevel1(data, static_cast<uint32_t>(config.size()));
    EXPECT_EQ(config.back(), 1);
}

// ---- HEVC. The parameter sets come from an encoder: main profile, 64 x 64, 25 pictures a second.

const std::string kVps = FromHex("40010c01ffff01600000030090000003000003001e959809");
const std::string kHevcSps =
    FromHex("42010101600000030090000003000003001ea020810596566924caf0168080000003008000000c84");
const std::string kHevcPps = FromHex("4401c172b42240");

// The unit holds the address of the string's bytes, so the string must outlive it. Don't pass a
// temporary.
KM4FNalUnit Nal(const std::string& bytes)
{
    return {Bytes(bytes), bytes.size()};
}

TEST(Mp4Hevc, RecordFromParameterSets)
{
    const KM4FNalUnit vps[] = {Nal(kVps)};
    const KM4FNalUnit sps[] = {Nal(kHevcSps)};
    const KM4FNalUnit pps[] = {Nal(kHevcPps)};
    KM4FHevcConfig config;
    ASSERT_EQ(FillHevcConfig(&config, 3, vps, sps, pps), KM4F_Ok);
    EXPECT_EQ(config.profileIdc, 1);
    // The flags start with the byte 60, binary 01100000, and flag 0 is the top bit: 1 and 2 are
    // set, 3 is not.
    EXPECT_EQ(config.compatibilityFlags[1], 1);
    EXPECT_EQ(config.compatibilityFlags[2], 1);
    EXPECT_EQ(config.compatibilityFlags[3], 0);
    EXPECT_EQ(config.levelIdc, 30);
    EXPECT_EQ(config.chromaFormat, 1);
    ASSERT_EQ(config.arrays.size(), 3u);
    EXPECT_EQ(config.arrays[1].nalUnitType, 33);
    EXPECT_EQ(std::string(config.arrays[1].nalUnits[0].begin(), config.arrays[1].nalUnits[0].end()), kHevcSps);
    EXPECT_EQ(FillHevcConfig(&config, 3, vps, pps, sps), KM4F_BadArgument); // the wrong way round
    // Some parameter set has to be there. A VPS alone is enough, as the next test shows.
    EXPECT_EQ(FillHevcConfig(&config, 3, {}, {}, {}), KM4F_BadArgument);
}

TEST(Mp4Hevc, FrameRateOfTheVideoParameterSet)
{
    const auto number = [](uint32_t value) {
        std::string bits;
        for (int i = 31; i >= 0; --i)
            bits += value >> i & 1 ? '1' : '0';
        return bits;
    };
    // Timing of 50 ticks a second, two for a picture, behind the profile and one set of ordering values.
    const std::string vps =
        FromHex("4001") + Bits("0000 11 000000 000 1" + std::string(16, '1') + std::string(96, '0') + "0" + Ue(4) +
                               Ue(2) + Ue(0) + "000000" + Ue(0) + "1" + number(2) + number(50) + "0" + Ue(0) + "0");
    const KM4FNalUnit units[] = {Nal(vps)};
    KM4FHevcConfig config;
    ASSERT_EQ(FillHevcConfig(&config, 3, units, {}, {}), KM4F_Ok);
    // 50 ticks a second, two for a picture, are 25 pictures. The record counts in steps of 1/256:
    // 25 * 256 = 6400.
    EXPECT_EQ(config.averageFrameRate, 6400);
    EXPECT_EQ(config.temporalLayerCount, 1);
}

TEST(Mp4Hevc, WholeParameterSet)
{
    KM4FHevcBitReader reader;
    HevcBitReaderInit(&reader, Bytes(kHevcSps), static_cast<uint32_t>(kHevcSps.size()), true);
    // Steps over the two bytes of the NAL unit header, since the parser starts at the first field
    // behind it.
    HevcReadU16(&reader);
    auto sps = std::make_unique<KM4FHevcSps>();
    ASSERT_TRUE(ParseHevcSps(&reader, sps.get()));
    EXPECT_EQ(sps->picWidthInLumaSamples, 64u);
    EXPECT_EQ(sps->picHeightInLumaSamples, 64u);
    // What stands last is right only if everything before it was.
    EXPECT_EQ(sps->vuiParametersPresentFlag, 1);
    EXPECT_EQ(sps->vui.timing.numUnitsInTick, 1u);
    EXPECT_EQ(sps->vui.timing.timeScale, 25u);
    EXPECT_EQ(sps->extensionFlag, 0);
}

// The head of a sequence parameter set up to its reference picture sets.
std::string SpsHead(uint32_t subLayers)
{
    std::string bits = "0000"; // its VPS
    // Three bits that hold the number of sub-layers less one, so 0 means a single layer.
    for (int i = 2; i >= 0; --i)
        bits += subLayers >> i & 1 ? '1' : '0';
    bits += "1" + std::string(96, '0');
    // Two flags for each further sub-layer, filled up as if there were eight: always 16 bits, for
    // 1 as for 6. All are zero, so no sub-layer brings a profile or level of its own.
    if (subLayers)
        bits += std::string(subLayers * 2, '0') + std::string((8 - subLayers) * 2, '0');
    bits += Ue(0) + Ue(1) + Ue(64) + Ue(64) + "0" + Ue(0) + Ue(0) + Ue(4) + "0" + Ue(1) + Ue(0) + Ue(0);
    return bits + Ue(0) + Ue(0) + Ue(0) + Ue(0) + Ue(0) + Ue(0) + "0" + "00" + "0";
}

// The bits have no NAL unit header and no emulation prevention bytes, so the reader gets false and
// parsing starts at once.
bool ParsesAsSps(const std::string& bits)
{
    const std::string data = Bits(bits);
    KM4FHevcBitReader reader;
    HevcBitReaderInit(&reader, Bytes(data), static_cast<uint32_t>(data.size()), false);
    return ParseHevcSps(&reader, std::make_unique<KM4FHevcSps>().get());
}

TEST(Mp4Hevc, LimitsOfTheRecords)
{
    EXPECT_TRUE(ParsesAsSps(SpsHead(0) + Ue(0)));
    EXPECT_TRUE(ParsesAsSps(SpsHead(6) + Ue(0)));
    // Three bits can say 7, but no more than seven layers are allowed, and that is a 6 here. In
    // the same way 64 picture sets are the most there may be.
    EXPECT_FALSE(ParsesAsSps(SpsHead(7) + Ue(0)));
    EXPECT_FALSE(ParsesAsSps(SpsHead(0) + Ue(65)));
    // Sets that each take all pictures of the one before, and add one.
    const auto chain = [](unsigned links) {
        // The first set lists ten pictures before and ten after, 20 in all.
        std::string bits = SpsHead(0) + Ue(links + 1) + Ue(10) + Ue(10);
        for (unsigned i = 0; i < 20; ++i)
            bits += Ue(0) + "1";
        // Each link has one flag for every picture counted so far and one more: 21 for the first
        // link, 22 for the second. With 12 links the last set counts 32 pictures and still fits,
        // with 13 it would be 33.
        for (unsigned i = 0; i < links; ++i)
            bits += "1" + std::string("0") + Ue(0) + std::string(21 + i, '1');
        return bits;
    };
    EXPECT_TRUE(ParsesAsSps(chain(12)));
    EXPECT_FALSE(ParsesAsSps(chain(13)));
}

TEST(Mp4Hevc, SampleAspects)
{
    struct Case
    {
        uint32_t idc, width, height, numerator, denominator;
    };
    // For number 2 the result follows from the picture size: 1.066667 is 16:15, which makes 720 x
    // 576 as wide as 768 x 576, and that is 4:3. Number 17 has no meaning, and both results say so
    // with UINT32_MAX.
    for (const Case& c : {Case{2, 720, 576, 1066667, 1000000}, Case{1, 1920, 1080, 1, 1}, Case{16, 720, 576, 2, 1},
                          Case{17, 720, 576, UINT32_MAX, UINT32_MAX}})
    {
        uint32_t numerator = 0;
        uint32_t denominator = 0;
        HevcSampleAspectFromIdc(c.idc, c.width, c.height, &numerator, &denominator);
        EXPECT_EQ(numerator, c.numerator);
        EXPECT_EQ(denominator, c.denominator);
    }
}

} // namespace
