/*
 * Builds small AVI and ASF files in memory and checks what the movie reader makes of them. The AVI
 * helpers nest chunks into lists and a RIFF frame, after which tests open the file by its index,
 * by walking the media or by OpenDML indexes, and read the samples back. The ASF helpers nest
 * objects named by GUIDs, and those tests look at the header alone. Offsets in the indexes are
 * worked out from the sizes of the pieces, so changing a helper's layout moves the positions that
 * the tests rely on.
 */
#include "Mp4/KM4FAviKeyFrames.h"
#include "Mp4/MovieTools.h"

#include <gtest/gtest.h>

namespace
{

// The codec is XVID whatever the type. A sampleSize of zero is the AVI way to say that samples
// vary in size.
std::string StreamHeader(const char* type, uint32_t scale, uint32_t rate, uint32_t length, uint32_t sampleSize = 0)
{
    return Chunk("strh", std::string(type) + "XVID" + Little(0, 12) + Little(scale, 4) + Little(rate, 4) +
                             Little(0, 4) + Little(length, 4) + Little(0, 8) + Little(sampleSize, 4) + Little(0, 8));
}

std::string VideoFormat()
{
    return Chunk("strf", Little(40, 4) + Little(320, 4) + Little(240, 4) + Little(1, 2) + Little(24, 2) + "XVID" +
                             Little(0, 20));
}

std::string WaveFormat(uint16_t tag, uint16_t channels, uint32_t rate, uint32_t bytesPerSecond, uint16_t align,
                       uint16_t bits)
{
    return Chunk("strf", Little(tag, 2) + Little(channels, 2) + Little(rate, 4) + Little(bytesPerSecond, 4) +
                             Little(align, 2) + Little(bits, 2) + Little(0, 2));
}

// The size counts the four bytes of the form but not the eight before it, so the chunks begin at
// byte 12 of the file.
std::string Riff(const std::string& chunks, const char* form = "AVI ")
{
    return "RIFF" + Little(chunks.size() + 4, 4) + form + chunks;
}

// The two bits after the start code 000001b6 give the picture type in MPEG-4: 0x10 begins with 00,
// a key picture, and 0x50 with 01, a predicted one.
const std::string kKeyPicture = FromHex("000001b6 10") + "key picture";
const std::string kOtherPicture = FromHex("000001b6 50") + "other";

// Two pictures and a stretch of PCM sound; the text stream between them makes no track.
struct Avi
{
    // The sound header claims a length of 2, while the media holds 400 bytes in blocks of 4, which
    // are 100 samples. The reader has to trust the media.
    std::string header =
        List("hdrl", Chunk("avih", Little(40000, 4) + Little(0, 52)) +
                         List("strl", StreamHeader("vids", 1, 25, 2) + VideoFormat()) +
                         List("strl", StreamHeader("txts", 1, 25, 2) + Chunk("strf", "text")) +
                         List("strl", StreamHeader("auds", 1, 44100, 2, 4) + WaveFormat(1, 2, 44100, 176400, 4, 16)));
    std::string media =
        List("movi", Chunk("00dc", kKeyPicture) + Chunk("02wb", std::string(400, 's')) + Chunk("00dc", kOtherPicture));

    // Position of the LIST that holds the media. Its first chunk lies 12 bytes further on, behind
    // "LIST", the size and "movi".
    uint32_t MediaStart() const { return static_cast<uint32_t>(12 + header.size()); }
};

// The offset points to the chunk's header, while the length counts its data alone.
std::string IndexEntry(const char* type, uint32_t flags, uint32_t offset, size_t length)
{
    return type + Little(flags, 4) + Little(offset, 4) + Little(length, 4);
}

TEST(Mp4Avi, IndexWithBothKindsOfOffsets)
{
    const Avi avi;
    // The key picture has 16 bytes and a header of 8, so the sound starts 24 bytes after it; 400
    // bytes of sound and their header then put the second picture at 432.
    const auto first = static_cast<uint32_t>(kKeyPicture.size() + 8);
    const uint32_t second = first + 408;
    // Offsets may count from the word "movi", where the first chunk is at 4, or from the start of
    // the file. Both files must give the same samples.
    for (const uint32_t base : {4u, avi.MediaStart() + 12})
    {
        MemoryFiles files;
        files["movie"] =
            Riff(avi.header + avi.media +
                 Chunk("idx1", IndexEntry("00dc", 0x10, base, kKeyPicture.size()) +
                                   IndexEntry("02wb", 0x10, base + first, 400) + IndexEntry("01tx", 0x10, base, 5) +
                                   IndexEntry("00dc", 0x100, base, 7) + // takes no time
                                   IndexEntry("00dc", 0, base + second, kOtherPicture.size())));
        MoviePtr movie = OpenMovie(files, "movie");
        ASSERT_TRUE(movie) << base;
        EXPECT_EQ(movie->kind, KM4FFileAvi);
        ASSERT_EQ(KM4F_GetTrackCount(movie->root.get()), 2u);
        // A track's number is its stream's number plus one. The text stream keeps its place
        // although it makes no track, so the sound of stream 2 is track 3.
        const auto pictures = ReadAll(movie.get(), 1);
        ASSERT_EQ(pictures.size(), 2u);
        EXPECT_EQ(pictures[0].data, kKeyPicture);
        EXPECT_EQ(pictures[1].data, kOtherPicture);
        // Here the flag 0x10 in the index marks a key picture.
        EXPECT_EQ(pictures[0].sample.isSync, 1u);
        EXPECT_EQ(pictures[1].sample.isSync, 0u);
        const auto sound = ReadAll(movie.get(), 3);
        ASSERT_EQ(sound.size(), 1u);
        EXPECT_EQ(sound[0].data, std::string(400, 's'));
        // 400 bytes in blocks of 4.
        EXPECT_EQ(sound[0].sample.duration, 100u);
        KM4FTrackInfo info;
        KM4F_GetTrackInfo(movie.get(), 1, &info);
        EXPECT_EQ(info.fourcc, FourCC("XVID"));
        EXPECT_EQ(info.codecWords[0], 320u);
    }
}

TEST(Mp4Avi, WithoutAnIndexTheMediaIsWalked)
{
    const Avi avi;
    MemoryFiles files;
    // The second RIFF continues the first, and its picture lies one level deeper, in a "rec "
    // list. The walk has to follow both to find the third picture, though the header promises two.
    files["movie"] = Riff(avi.header + avi.media) + Riff(List("movi", List("rec ", Chunk("00dc", "more"))), "AVIX");
    KM4FOpenParams params = files.Params("movie");
    KM4FMovie* movie = nullptr;
    // Walking is not a silent fallback: without an index the file is refused until the caller sets
    // noIndex.
    EXPECT_EQ(KM4F_Open(&movie, &params, KM4FOpenRead), KM4F_NoIndex);
    params.avi.noIndex = 1;
    ASSERT_EQ(KM4F_Open(&movie, &params, KM4FOpenRead), KM4F_Ok);
    const MoviePtr owner(movie);
    std::string pictures;
    // The star or dash records whether the picture was taken for a key picture. "more" holds no
    // picture start code and counts as one.
    for (const ReadBack& sample : ReadAll(movie, 1))
        pictures += sample.data + (sample.sample.isSync ? "*" : "-");
    EXPECT_EQ(pictures, kKeyPicture + "*" + kOtherPicture + "-more*");
    // A progress callback that returns zero stops the walk, and the open fails with KM4F_Refused.
    params.avi.progress = [](uint32_t, void*) { return 0; };
    KM4FMovie* stopped = nullptr;
    EXPECT_EQ(KM4F_Open(&stopped, &params, KM4FOpenRead), KM4F_Refused);
}

TEST(Mp4Avi, TheWalkFindsPictureAndSoundInOneStream)
{
    // Streams of type "iavs" carry picture and sound together, and their chunks are called "00__"
    // here instead of "00dc" or "00wb".
    const std::string header =
        List("hdrl", Chunk("avih", Little(0, 56)) + List("strl", StreamHeader("iavs", 1, 25, 2) + Chunk("strf", "dv")));
    MemoryFiles files;
    files["movie"] = Riff(header + List("movi", Chunk("00__", "one") + Chunk("00__", "two")));
    KM4FOpenParams params = files.Params("movie");
    params.avi.noIndex = 1;
    KM4FMovie* movie = nullptr;
    ASSERT_EQ(KM4F_Open(&movie, &params, KM4FOpenRead), KM4F_Ok);
    const MoviePtr owner(movie);
    const auto samples = ReadAll(movie, 1);
    ASSERT_EQ(samples.size(), 2u);
    EXPECT_EQ(samples[1].data, "two");
}

// The stream header claims a length of 1 and the format has a block size of 0, so the bytes a
// second are what is left to work with. 1,764,000 bytes at 176,400 a second last 10 seconds, which
// is 900,000 in units of 1/90000 second; at 44,100 a second they last 40 seconds, or 3,600,000.
TEST(Mp4Avi, ADurationForSoundFromItsBytes)
{
    struct Case
    {
        const char* name;
        std::string format;
        uint64_t duration; // of 1,764,000 bytes
    };
    for (const Case& c : {Case{"PCM", WaveFormat(1, 2, 44100, 176400, 0, 16), 900000},
                          Case{"ADPCM", WaveFormat(2, 2, 44100, 44100, 0, 4), 3600000}})
    {
        const std::string header =
            List("hdrl", Chunk("avih", Little(0, 56)) + List("strl", StreamHeader("auds", 1, 44100, 1) + c.format));
        MemoryFiles files;
        files["movie"] = Riff(header + List("movi", Chunk("00wb", std::string(1764000, 's'))) +
                              Chunk("idx1", IndexEntry("00wb", 0x10, 4, 1764000)));
        MoviePtr movie = OpenMovie(files, "movie");
        ASSERT_TRUE(movie) << c.name;
        const KM4FTrack* track = KM4F_FindTrack(movie->root.get(), 1);
        EXPECT_EQ(FirstMediaEdit(track)->segmentDuration, c.duration) << c.name;
        EXPECT_EQ(movie->root->moov->mvhd->duration, c.duration) << c.name;
    }
}

// Serves both levels of OpenDML: type 0 lists other indexes with their file positions, type 1
// lists chunks relative to base. The part before the entries takes 24 bytes.
std::string OpenDmlIndex(unsigned longs, unsigned type, uint32_t count, uint64_t base, const std::string& entries)
{
    return Little(longs, 2) + Little(0, 1) + Little(type, 1) + Little(count, 4) + "00dc" + Little(base, 8) +
           Little(0, 4) + entries;
}

TEST(Mp4Avi, OpenDmlIndexes)
{
    // Two entries of offset and size, counted from base 0, the start of the file. The top bit of a
    // size marks a picture that is not a key picture, so 0x80000003 means three bytes.
    const std::string inner =
        "ix00" + Little(24 + 16, 4) +
        OpenDmlIndex(2, 1, 2, 0, Little(0, 4) + Little(4, 4) + Little(4, 4) + Little(0x80000003, 4));
    // The position is written with a fixed width, so the layout does not depend on its value. That
    // is why a first file built with 0 can be searched for the real positions.
    const auto file = [&](uint64_t innerAt, unsigned longs) {
        const std::string header =
            List("hdrl",
                 Chunk("avih", Little(0, 56)) +
                     List("strl", StreamHeader("vids", 1, 25, 2) + VideoFormat() +
                                      Chunk("indx", OpenDmlIndex(longs, 0, 1, 0, Little(innerAt, 8) + Little(0, 8)))));
        return Riff(header + List("movi", Chunk("00dc", "data") + inner));
    };
    MemoryFiles files;
    files["movie"] = file(0, 4);
    const uint64_t innerAt = files["movie"].find("ix00");
    const uint64_t outerAt = files["movie"].find("indx");
    files["movie"] = file(innerAt, 4);
    MoviePtr movie = OpenMovie(files, "movie");
    ASSERT_TRUE(movie);
    const auto pictures = ReadAll(movie.get(), 1);
    ASSERT_EQ(pictures.size(), 2u);
    EXPECT_EQ(pictures[0].data, "RIFF"); // where the index points
    EXPECT_EQ(pictures[1].data.size(), 3u);
    EXPECT_EQ(pictures[1].sample.isSync, 0u);

    KM4FError result = KM4F_Ok;
    // Following this one blindly would never end.
    files["movie"] = file(outerAt, 4); // an index that points to itself
    EXPECT_FALSE(OpenMovie(files, "movie", KM4FOpenRead, &result));
    EXPECT_EQ(result, KM4F_NoIndex);
    // An entry of the outer index takes four 32-bit words: eight bytes of position, then size and
    // duration. With three the entries cannot be read, and the index is refused.
    files["movie"] = file(innerAt, 3);
    EXPECT_FALSE(OpenMovie(files, "movie", KM4FOpenRead, &result));
    EXPECT_EQ(result, KM4F_NoIndex);
}

// A probe returns 1 for a picture that needs others and 0 for a key picture. Codec names are found
// in capitals, small letters or a mixture.
TEST(Mp4Avi, KeyFramesByTheirData)
{
    struct Case
    {
        const char* codec;
        uint32_t depth;
        const char* data;
        int isOther;
    };
    // In "rle " the code 0002 moves on without painting, so the old picture shows through and it
    // is no key picture. To reach it, the probe must step over the three literal bytes and the one
    // that pads them. The H263 pair differs in one bit, the coding type, and so does the IV50
    // pair. Empty data counts as no key picture.
    for (const Case& c :
         {Case{"DIVX", 24, "7f", 1}, Case{"xvid", 24, "000001b610", 0}, Case{"XviD", 24, "000001b650", 1},
          Case{"DIV3", 24, "40", 1}, Case{"cvid", 24, "01", 1}, Case{"rle ", 8, "0405 0000 0001", 0},
          Case{"rle ", 8, "0405 0003aabbcc00 0002", 1}, Case{"CRAM", 16, "0184", 1},
          Case{"CRAM", 16, "0110 0000 aaaa 0000", 0}, Case{"RT21", 24, "00000000000000000000000000000000000000", 1},
          Case{"IV32", 24, "00000000000000000000000000000000 20 0000", 1}, Case{"IV41", 24, "f8ff07", 1},
          Case{"IV50", 24, "3f", 1}, Case{"IV50", 24, "1f", 0}, Case{"H263", 24, "000080020c00", 0},
          Case{"H263", 24, "000080020e00", 1}, Case{"I263", 24, "", 1}})
    {
        const std::string data = FromHex(c.data);
        const KM4FAviKeyFrameProbe probe = FindAviKeyFrameProbe(FourCC(c.codec));
        ASSERT_TRUE(probe) << c.codec;
        EXPECT_EQ(probe({Bytes(data), data.size()}, c.depth), c.isOther) << c.codec << " " << c.data;
    }
    EXPECT_FALSE(FindAviKeyFrameProbe(FourCC("MJPG")));
}

TEST(Mp4Avi, CannotBeSplit)
{
    const Avi avi;
    MemoryFiles files;
    files["movie"] = Riff(avi.header + avi.media + Chunk("idx1", IndexEntry("00dc", 0x10, 4, kKeyPicture.size())));
    // The callback would name the next part. The refusal has to come before it is asked, so a call
    // to it is a failure in itself.
    const auto name = [](void*, uint32_t*, void*) -> int {
        ADD_FAILURE() << "a part was asked for";
        return 0;
    };
    EXPECT_EQ(KM4F_Remux("movie", name, nullptr, KM4FSplitNever, nullptr, 0, 0, 1, &MemoryFiles::io, &files),
              KM4F_Unsupported);
}

// ---- ASF

std::string Guid(const char* text)
{
    std::string hex;
    for (const char* c = text; *c; ++c)
        if (*c != '-')
            hex += *c;
    const std::string bytes = FromHex(hex);
    std::string guid;
    for (const int i : {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15})
        guid += bytes[i];
    return guid;
}

// The size includes the 24 bytes of GUID and size in front of the body.
std::string Object(const char* guid, const std::string& body)
{
    return Guid(guid) + Little(24 + body.size(), 8) + body;
}

constexpr const char* kStreamObject = "B7DC0791-A9B7-11CF-8EE6-00C00C205365";

// The type decides how data is to be read. The stream number sits in the low bits of a 16-bit
// field of flags.
std::string StreamObject(const char* type, uint16_t number, const std::string& data)
{
    return Object(kStreamObject, Guid(type) + std::string(16, '\0') + Little(0, 8) + Little(data.size(), 4) +
                                     Little(0, 4) + Little(number, 2) + Little(0, 4) + data);
}

// Dates count steps of 100 nanoseconds from 1601, while movies count seconds from 1904.
// 9,561,628,800 seconds lie between the two, so the default date becomes 77.
std::string AsfFile(uint32_t flags, uint32_t largestPacket, uint64_t created = uint64_t{9561628800 + 77} * 10000000)
{
    const std::string properties =
        Object("8CABDCA1-A947-11CF-8EE4-00C00C205365",
               std::string(24, '\0') + Little(created, 8) + Little(3, 8) + Little(50000000, 8) + Little(50000000, 8) +
                   Little(3000, 8) + Little(flags, 4) + Little(1000, 4) + Little(largestPacket, 4) + Little(64000, 4));
    // 46 is the 40 bytes of the picture format plus the 6 of "config".
    const std::string video =
        StreamObject("BC19EFC0-5B4D-11CF-A8FD-00805F5C442B", 1,
                     Little(64, 4) + Little(48, 4) + "\2" + Little(46, 2) + Little(46, 4) + Little(64, 4) +
                         Little(48, 4) + Little(1, 2) + Little(24, 2) + "WMV3" + Little(0, 20) + "config");
    const std::string audio = StreamObject("F8699E40-5B4D-11CF-A8FD-00805F5C442B", 2,
                                           Little(0x161, 2) + Little(2, 2) + Little(44100, 4) + Little(8000, 4) +
                                               Little(1487, 2) + Little(16, 2) + Little(2, 2) + "ab");
    // AC-3 wrapped as binary media, in the extended properties of the third stream.
    const std::string wrapped =
        StreamObject("3AFB65E2-47EF-40F2-AC2C-70A90D71D343", 3,
                     Guid("31178C9D-03E1-4528-B582-3DF9DB22F503") + Guid("E06D802C-DB46-11CF-B4D1-00805F6CBBEA") +
                         std::string(32, '\0') + Little(0, 2) + Little(6, 2) + Little(48000, 4) + Little(0, 10));
    // The stream's name and an extension record stand before the wrapped stream object. Both vary
    // in length, so a reader must step over them by their own counts to find it.
    const std::string extended =
        Object("14E6A5CB-C672-4332-8399-A96952065B5A",
               Little(0, 16) + Little(56000, 4) + Little(0, 8) + Little(72000, 4) + Little(0, 8) + Little(900, 4) +
                   Little(0, 4) + Little(3, 2) + Little(0, 10) + Little(1, 2) + Little(1, 2) + Little(0, 2) +
                   Little(4, 2) + "name" + std::string(18, '\0') + Little(2, 4) + "xx" + wrapped);
    const std::string extension =
        Object("5FBF03B5-A92E-11CF-8EE3-00C00C205365", std::string(18, '\0') + Little(extended.size(), 4) + extended);
    // The file properties come after two of the objects that describe streams, so a stream's
    // values cannot be completed from them while it is being read.
    const std::string objects = extension + video + properties + audio;
    return Object("75B22630-668E-11CF-A6D9-00AA0062CE6C", Little(4, 4) + "\1\2" + objects) +
           Object("75B22636-668E-11CF-A6D9-00AA0062CE6C",
                  std::string(16, '\0') + Little(3, 8) + Little(0x101, 2) + std::string(3000, 'p'));
}

TEST(Mp4Asf, HeaderDescribesTheStreams)
{
    MemoryFiles files;
    files["movie"] = AsfFile(0, 1000);
    KM4FError result = KM4F_Ok;
    // An ASF file opens for scanning but not for reading samples.
    EXPECT_FALSE(OpenMovie(files, "movie", KM4FOpenRead, &result));
    EXPECT_EQ(result, KM4F_Unsupported);
    MoviePtr movie = OpenMovie(files, "movie", KM4FOpenScan);
    ASSERT_TRUE(movie);
    EXPECT_EQ(movie->asf.packetCount, 3u);
    // The packets begin 50 bytes into the data object, and three of 1000 bytes follow.
    EXPECT_EQ(files["movie"].substr(movie->asf.firstPacket), std::string(3000, 'p'));
    const KM4FMovieHeader& header = *movie->root->moov->mvhd;
    EXPECT_EQ(header.creationTime, 77u);
    EXPECT_EQ(header.duration, 180000u); // five seconds less the preroll

    struct Case
    {
        uint32_t id, fourcc;
        std::array<uint32_t, 3> words;
        const char* configuration;
        uint32_t average, maximum;
    };
    // The picture format names no bit rate, so the 64000 of the whole file stands in. The third
    // stream has two rates of its own, and its wave format has tag 0, so 0x241 has to come from
    // the GUIDs before it. The words for sound are sampling rate, bits and channels.
    for (const Case& c :
         {Case{1, FourCC("WMV3"), {64, 48, 0}, "config", 64000, 64000},
          Case{2, 0x161, {44100, 16, 2}, "ab", 64000, 64000}, Case{3, 0x241, {48000, 0, 6}, "", 56000, 72000}})
    {
        KM4FTrackInfo info;
        ASSERT_EQ(KM4F_GetTrackInfo(movie.get(), c.id, &info), KM4F_Ok) << c.id;
        EXPECT_EQ(info.fourcc, c.fourcc);
        EXPECT_EQ(info.codecWords, c.words);
        EXPECT_EQ(std::string(reinterpret_cast<const char*>(info.configuration), info.configurationSize),
                  c.configuration);
        EXPECT_EQ(info.averageBitrate, c.average);
        EXPECT_EQ(info.maximumBitrate, c.maximum);
        EXPECT_EQ(info.duration, 2000u);
    }
}

TEST(Mp4Asf, BroadcastsAndVariablePackets)
{
    MemoryFiles files;
    // Flag 1 marks a broadcast, whose stated length is not to be believed.
    files["movie"] = AsfFile(1, 1000, 5);
    MoviePtr movie = OpenMovie(files, "movie", KM4FOpenScan);
    ASSERT_TRUE(movie);
    EXPECT_EQ(movie->root->moov->mvhd->duration, 0u);
    EXPECT_EQ(movie->root->moov->mvhd->creationTime, 0u); // before the first date that a movie knows
    KM4FError result = KM4F_Ok;
    // The smallest packet stays at 1000 bytes, and packets of unequal size are refused even for
    // scanning.
    files["movie"] = AsfFile(0, 2000);
    EXPECT_FALSE(OpenMovie(files, "movie", KM4FOpenScan, &result));
    EXPECT_EQ(result, KM4F_Unsupported);
}

} // namespace
