// Cut, changed and hand-made files: an error, or what can still be read. The sanitizers watch.
#include "Mp4/ExerciseMovie.h"

#include <gtest/gtest.h>

#include <chrono>
#include <random>

namespace
{

std::string SmallClip()
{
    MemoryFiles files;
    WriteClip(files, "movie", 1, 20);
    MoviePtr movie = OpenMovie(files, "movie", KM4FOpenUpdate);
    AddChapter(movie.get(), 0, "Chapter");
    AddMetadataItem(movie.get(), "\xA9nam", KM4FMetadataItunes, 1, KM4FMetadataRaw);
    AddMetadataValue(movie.get(), "\xA9nam", KM4FMetadataItunes, "Title", 5, 0);
    // Has to come before the bytes are taken, as a movie that is still open may not have written
    // its header yet.
    movie.reset();
    return files["movie"];
}

// Measures each test from the making of its fixture, as a damaged length or count shows itself in
// endless work more often than in a crash. The limit is checked after the test, so it reports a
// slow run but cannot stop one that hangs.
class Mp4DamagedFiles : public testing::Test
{
protected:
    void TearDown() override
    {
        const std::chrono::duration<double> taken = std::chrono::steady_clock::now() - m_start;
        EXPECT_LT(taken.count(), 120) << "a file keeps the library busy";
    }
    std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};

TEST_F(Mp4DamagedFiles, CutAnywhere)
{
    const std::string clip = SmallClip();
    // A box starts with its length, four bytes before the type that is found.
    const size_t header = clip.find("moov") - 4;
    for (size_t length = 0; length < clip.size(); length += length < header ? 997 : 13)
        ExerciseMovie(clip.substr(0, length));
    // The header in front, as a file is cut that was not loaded to its end.
    const std::string front = clip.substr(0, 24) + clip.substr(header) + clip.substr(24, header - 24);
    // The tables still hold the offsets from before the move, so they point to other bytes than
    // the samples.
    for (size_t length = 0; length < front.size(); length += 101)
        ExerciseMovie(front.substr(0, length));
}

TEST_F(Mp4DamagedFiles, ChangedAnywhere)
{
    const std::string clip = SmallClip();
    const size_t header = clip.find("moov") - 4;
    // A fixed seed, and plain remainders instead of the library's distributions, give the same
    // files on every platform, so a failing round can be repeated.
    std::mt19937 random(7);
    for (unsigned round = 0; round < 1500; ++round)
    {
        std::string damaged = clip;
        // One to four changes. Each third round writes whole numbers, the others flip single bits.
        for (unsigned change = 0; change <= round % 4; ++change)
        {
            // Changes stay in the header. Within the last three bytes the four new ones reach
            // beyond the end, and the file grows a little.
            const size_t at = header + random() % (clip.size() - header);
            if (round % 3)
                damaged[at] = static_cast<char>(damaged[at] ^ 1 << random() % 8);
            else // a whole number that means a lot
                damaged.replace(at, 4, Big(std::array{0u, 1u, 0x7FFFFFFFu, 0xFFFFFFFFu}[random() % 4], 4));
        }
        ExerciseMovie(damaged);
    }
}

// Tiny files that claim to be huge. What they would take is far more than a test could wait for, or a machine has.
TEST_F(Mp4DamagedFiles, BoastfulTables)
{
    const std::string clip = SmallClip();
    struct Case
    {
        const char* table;
        size_t field; // behind the type
        std::string value;
    };
    // The field is counted from behind the type. In "stts", 8 skips the version with its flags and
    // the number of entries, and so hits the sample count of the first entry, and 12 its duration.
    // A zero at 12 in "mdhd" and "mvhd" is a timescale that nobody may divide by.
    for (const Case& c : {Case{"stts", 8, Big(0xFFFFFFFF, 4)}, Case{"stts", 12, Big(0xFFFFFFFF, 4)},
                          Case{"ctts", 8, Big(0xFFFFFFFF, 4)}, Case{"stsz", 4, Big(1, 4) + Big(0xFFFFFFFF, 4)},
                          Case{"stsz", 4, Big(0, 4) + Big(0xFFFFFFFF, 4)}, Case{"stsc", 8, Big(0xFFFFFFFF, 8)},
                          Case{"stco", 4, Big(0xFFFFFFFF, 4)}, Case{"stsd", 4, Big(0xFFFFFFFF, 4)},
                          Case{"dref", 4, Big(0xFFFFFFFF, 4)}, Case{"elst", 4, Big(0xFFFFFFFF, 4)},
                          Case{"elst", 8, Big(0xFFFFFFFF, 4) + Big(0x7FFFFFFF, 4)}, Case{"chpl", 5, Big(0xFFFFFFFF, 4)},
                          Case{"mdhd", 12, Big(0, 4)}, Case{"mvhd", 12, Big(0, 4)}, Case{"tkhd", 12, Big(0, 4)}})
        for (size_t at = 0; (at = clip.find(c.table, at)) != std::string::npos; ++at)
        {
            // Starts from the whole clip for each place, so one table at a time is wrong.
            std::string damaged = clip;
            damaged.replace(at + 4 + c.field, c.value.size(), c.value);
            ExerciseMovie(damaged);
        }
}

TEST_F(Mp4DamagedFiles, BoxesThatContainThemselves)
{
    std::string nested = "end";
    for (unsigned depth = 0; depth < 5000; ++depth)
        nested = Box(depth % 2 ? "moov" : "trak", nested);
    // The last depth is 4999, an odd number, so the outermost box is a "moov" and the file starts
    // like a real one.
    ExerciseMovie(Box("ftyp", "isom" + Big(0, 4)) + nested);
    std::string waves = "end";
    for (unsigned depth = 0; depth < 2000; ++depth)
        waves = Box("wave", waves);
    std::string clip = SmallClip();
    const size_t esds = clip.find("esds") - 4;
    // The boxes around this place keep their old lengths, although 16003 bytes come in between.
    ExerciseMovie(clip.substr(0, esds) + waves + clip.substr(esds));
}

} // namespace
