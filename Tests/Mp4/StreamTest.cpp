/*
 * Checks the stream under the movies: where it gets its bytes, how it reads and writes numbers in
 * both byte orders, what happens at its end, and the lengths of descriptors. Apart from the first
 * test, which opens streams by path, the streams are redirected to memory, either borrowed bytes
 * of fixed size or a buffer that grows. Written data is checked by seeking back and reading it.
 */
#include "Mp4/MovieTools.h"

#include <gtest/gtest.h>

namespace
{

TEST(Mp4Stream, AnIncompleteTableIsReplacedAsAWhole)
{
    MemoryFiles files;
    files["movie"] = "abc";
    KM4FOpenParams params = files.Params("/no/such/file");
    KM4FStream stream;
    params.io.read = nullptr;
    EXPECT_EQ(InitStream(&stream, &params, KM4FOpenRead), KM4F_IoError); // looked for on disk
    params = files.Params("movie");
    // Which functions are needed depends on the mode: reading works without write, but the update
    // below doesn't and ignores the rest of the table too. The count of open files at the end
    // shows that nothing was left open.
    params.io.write = nullptr;
    ASSERT_EQ(InitStream(&stream, &params, KM4FOpenRead), KM4F_Ok); // reading does without
    EXPECT_EQ(GetStreamSize(&stream), 3u);
    CloseStream(&stream);
    params.path = "/no/such/file";
    EXPECT_EQ(InitStream(&stream, &params, KM4FOpenUpdate), KM4F_IoError);
    EXPECT_EQ(files.open, 0);
}

TEST(Mp4Stream, AFailedReadYieldsZeroAndIsForgottenByTheNextSeek)
{
    KM4FStream stream;
    const std::string data = FromHex("0102030405060708 090a");
    KM4FMemoryRedirect memory(stream, data.data(), 10);
    EXPECT_EQ(ReadU16BE(&stream), 0x0102u);
    EXPECT_EQ(ReadU24BE(&stream), 0x030405u);
    EXPECT_EQ(ReadU32LE(&stream), 0x09080706u);
    // One byte is left, 0a. The result is 0 and not a number made of part of the bytes, so a
    // caller can tell a real 0 from a failure only by the error state.
    EXPECT_EQ(ReadU32BE(&stream), 0u);
    EXPECT_TRUE(HasStreamError(&stream));
    EXPECT_EQ(Seek(&stream, 100), KM4F_Ok); // clamped
    EXPECT_FALSE(HasStreamError(&stream));
    EXPECT_EQ(Tell(&stream), 10u);
    EXPECT_EQ(WriteU8(&stream, 1), KM4F_BadArgument); // borrowed
    Seek(&stream, 0);
    EXPECT_EQ(ReadU64LE(&stream), 0x0807060504030201u);
}

TEST(Mp4Stream, MemoryGrowsWithWhatIsWritten)
{
    KM4FStream stream;
    KM4FMemoryRedirect memory(stream);
    const std::string block(0x40000, 'x');
    WriteBytes(&stream, block.data(), 0x40000);
    // The high half is 1 and the low half 2, so reading two 32-bit numbers shows that the high one
    // comes first.
    WriteU64BE(&stream, (uint64_t{1} << 32) + 2);
    EXPECT_EQ(GetStreamSize(&stream), 0x40008u);
    Seek(&stream, 0x40000);
    EXPECT_EQ(ReadU32BE(&stream), 1u);
    EXPECT_EQ(ReadU32BE(&stream), 2u);
}

TEST(Mp4Stream, DescriptorLengthsKeepTheirStyle)
{
    struct Case
    {
        uint32_t value;
        bool isLong;
        const char* bytes;
    };
    // Each byte holds 7 bits, and its top bit says that another follows: 128 is 1 * 128 + 0, thus
    // 81 00. The long style pads to four bytes, so 5 becomes 80 80 80 05.
    for (const Case& c : {Case{127, false, "7f"}, Case{128, false, "8100"}, Case{5, true, "80808005"},
                          Case{0x1FFFFF, false, "ffff7f"}, Case{0x200000, false, "81808000"}})
    {
        KM4FMovie movie;
        movie.flags = c.isLong ? uint32_t{KM4FMovieLongDescriptors} : 0;
        KM4FMemoryRedirect memory(movie);
        WriteDescriptorLength(&movie, c.value);
        const std::string expected = FromHex(c.bytes);
        std::string written(GetStreamSize(&movie), '\0');
        Seek(&movie, 0);
        ReadBytes(&movie, written.data(), static_cast<uint32_t>(written.size()));
        EXPECT_EQ(written, expected) << c.value;
        Seek(&movie, 0);
        // Cleared so that what is set afterwards comes from the bytes. Four bytes count as the
        // long style even where the value needs them, as 0x200000 does.
        movie.flags = 0;
        EXPECT_EQ(ReadDescriptorLength(&movie), c.value);
        EXPECT_EQ(movie.flags != 0, expected.size() == 4) << c.value;
    }
}

TEST(Mp4Stream, Numbers)
{
    EXPECT_EQ(DoubleToU32(44100.7), 44100u);
    // The fraction is dropped and the sign ignored. What doesn't fit in 32 bits gives 0, not the
    // nearest limit.
    EXPECT_EQ(DoubleToU32(-3.5), 3u);
    EXPECT_EQ(DoubleToU32(0.99), 0u);
    EXPECT_EQ(DoubleToU32(4294967296.0), 0u);
    EXPECT_EQ(DoubleToU32(4294967295.0), 4294967295u);
    EXPECT_EQ(Rescale(uint64_t{1} << 60, 90000, 90000), uint64_t{1} << 60); // the product needs more than 64 bits
    // The second argument is the divisor; a zero there gives the largest number instead of a
    // division by zero.
    EXPECT_EQ(Rescale(5, 0, 1), UINT64_MAX);
    EXPECT_TRUE(IsPrintableFourCC(FourCC("mp4a")));
    EXPECT_FALSE(IsPrintableFourCC(1));
}

} // namespace
