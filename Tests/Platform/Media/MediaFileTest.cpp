// Media files that are opened again, and those whose reader was interrupted.
#include "Media/Library.h"
#include "Media/MediaFile.h"
#include "Support/PackTimes.h"
#include "Support/PictureSubtitles.h"
#include "Support/Tools.h"

#include <KavoFilters.h>
#include <comutils.h>

#include <filesystem>
#include <fstream>
#include <optional>
#include <tuple>

namespace Media
{
namespace
{
// Each call of Read makes a new stream and reader, so two files opened from one path share neither
// a reader nor its position.
struct MediaFiles : testing::Test
{
    CComPtr<IByteReader> Read(const std::string& path)
    {
        CComPtr<IStream> stream;
        CComPtr<IByteReader> reader;
        EXPECT_EQ(OpenFileStream(WideFromUtf8(path), &stream), S_OK);
        EXPECT_EQ(CreateStreamReader(stream, &reader), S_OK);
        return reader;
    }
    using Unit = std::tuple<unsigned, REFERENCE_TIME, REFERENCE_TIME, std::string>;
    // Lists what comes from the file's present place on, so after a seek it gives the rest. A
    // failure ends the list just as the end of the file does, which is why the tests compare it
    // with a full list, a count or a last time.
    static std::vector<Unit> ReadThrough(MediaFile& file)
    {
        std::vector<Unit> units;
        MediaUnit unit;
        for (unsigned stream = 0; file.Read(&stream, &unit) == S_OK;)
            if (unit && !IsEmpty(*unit.packet)) // else it tells how a stream goes on
                units.emplace_back(stream, unit.Start(), unit.End(),
                                   std::string(unit.packet->data, unit.packet->data + unit.packet->size));
        return units;
    }
    MediaFolder folder;
};

// Takes each stream, where other tests pass a condition that leaves just one of them to be read.
struct WholeFile : MediaFile
{
    WholeFile() : MediaFile([](unsigned) { return true; }) {}
};

// A file that is interrupted after some reads, or has a sector that can't be read.
struct FaultyReader : CComObjectRootEx<CComMultiThreadModel>, IByteReader
{
    BEGIN_COM_MAP(FaultyReader)
    COM_INTERFACE_ENTRY(IByteReader)
    END_COM_MAP()
    HRESULT ReadAt(LONGLONG position, void* buffer, ULONG size, ULONG* read) override
    {
        // Refused reads are counted too. With most = 3 the first three succeed, and the fourth and
        // those after it give E_ABORT, as if the interruption lasted.
        if (reads++ >= most)
            return E_ABORT;
        // The damage is a single byte, and a read fails as a whole if its range holds it: with
        // damage 5000, a read of 4096 bytes at 4096 fails, one at 0 doesn't. The default of -1
        // lies before each valid position, so nothing fails.
        const bool isDamaged = position <= damage && position + size > damage;
        failures += isDamaged;
        return isDamaged ? E_FAIL : file->ReadAt(position, buffer, size, read);
    }
    HRESULT GetLength(LONGLONG* length) override { return file->GetLength(length); }
    // Does nothing, so that the number of reads alone decides when the opening is interrupted.
    HRESULT SetInterrupted(BOOL) override { return S_OK; }
    HRESULT GetIdentity(FileIdentity* identity) override { return file->GetIdentity(identity); }

    CComPtr<IByteReader> file;
    int reads = 0, most = INT_MAX, failures = 0;
    LONGLONG damage = -1;
};

// Three streams: pictures and sound of 16 s, and a second sound that lasts from 8 to 11 s. The
// noise makes the pictures large, which puts many bytes in front of the place where the late sound
// first appears.
constexpr char LateSound[] =
    "-f lavfi -i color=s=176x144:r=25:d=16,noise=alls=100:allf=t -f lavfi -i sine=d=16 -itsoffset 8 "
    "-f lavfi -i sine=d=3 -map 0 -map 1 -map 2 -c:v mpeg2video -q:v 2 -c:a mp2";
} // namespace

// The first one is left open for the second, and the third one opens the file when it reads.
TEST_F(MediaFiles, AKnownOneGivesTheSameToEverybodyUntilItChanges)
{
    const std::string path =
        folder.Make("film.mkv", "-f lavfi -i testsrc=s=64x48:d=3 -f lavfi -i sine=d=3 -c:v libx264 -c:a aac");
    const auto sound = [&](const char* name, int rate, int channels) {
        return folder.Make(name, "-f lavfi -i sine=d=1:r=" + std::to_string(rate) + " -bitexact -ac " +
                                     std::to_string(channels));
    };
    // One second takes 44100 * 1 * 2 bytes in the one and 22050 * 2 * 2 in the other, 88200 either
    // way. The size therefore can't tell them apart when one replaces the other below.
    const std::string mono = sound("mono.wav", 44100, 1), stereo = sound("stereo.wav", 22050, 2);
    ASSERT_EQ(std::filesystem::file_size(mono), std::filesystem::file_size(stereo));
    WholeFile alone, looked, second, third, late, refused;
    ASSERT_EQ(alone.Open(Read(path)), S_OK);
    // Read from a file that has just been written. This is the measure for the later openings,
    // which may rest on what is already known of the file.
    const std::vector<Unit> units = ReadThrough(alone);
    ASSERT_GT(units.size(), 200U);
    Sleep(2100); // a file that was written just now isn't trusted

    ASSERT_EQ(looked.Open(Read(path)), S_OK);
    looked.Close();
    // The film is Matroska, so the MP4 splitter has to refuse it, even though the same file has
    // been opened successfully before.
    EXPECT_TRUE(FAILED(refused.Open(Read(path), CLSID_KavoMP4Splitter)));
    ASSERT_EQ(second.Open(Read(path)), S_OK);
    ASSERT_EQ(third.Open(Read(path)), S_OK);
    EXPECT_EQ(third.GetFacts().streams.size(), 2U);
    // The third is read to its end while the second is open and still unread. If they shared a
    // position, the second would find nothing left.
    EXPECT_EQ(ReadThrough(third), units);
    EXPECT_EQ(ReadThrough(second), units);
    ASSERT_EQ(late.Open(Read(path)), S_OK);
    // This one seeks before it has read anything, the other after it was read to its end. From 1.5
    // s on both must give the same.
    ASSERT_EQ(late.Seek(15'000'000), S_OK);
    ASSERT_EQ(alone.Seek(15'000'000), S_OK);
    EXPECT_EQ(ReadThrough(late), ReadThrough(alone));

    WholeFile before, after;
    ASSERT_EQ(before.Open(Read(mono)), S_OK);
    before.Close();
    const auto time = std::filesystem::last_write_time(mono);
    std::filesystem::copy_file(stereo, mono, std::filesystem::copy_options::overwrite_existing);
    // With the old time put back, path, size and time of writing are what they were. Whoever went
    // by these alone would still tell of one channel at 44100 Hz.
    std::filesystem::last_write_time(mono, time);
    ASSERT_EQ(after.Open(Read(mono)), S_OK);
    EXPECT_EQ(after.GetFacts().streams[0].channels, 2);
}

// Keyframes are shown later than they are decoded.
TEST_F(MediaFiles, ASeekEndsWhereDecodingCanBeginInTime)
{
    const std::string source = "-f lavfi -i testsrc=s=64x48:r=25:d=5 ";
    for (const std::string& path : {folder.Make("film.ts", source + "-c:v libx264 -g 12 -bf 3"),
                                    folder.Make("film.mpg", source + "-c:v mpeg2video -g 12 -bf 2"),
                                    folder.Make("slow.avi", source + "-r 10 -c:v mpeg4 -g 12 -bf 2")})
    {
        WholeFile file;
        ASSERT_EQ(file.Open(Read(path)), S_OK);
        // From 0.5 to 4.46 s in 37 steps of 0.11 s. A step is no multiple of a picture's 0.04 s
        // nor of the 0.48 s between keyframes at 25 a second, so the positions fall at changing
        // places within a group.
        for (REFERENCE_TIME position = 5'000'000; position < 45'000'000; position += 1'100'000)
        {
            SCOPED_TRACE(path + " at " + std::to_string(position));
            ASSERT_EQ(file.Seek(position), S_OK);
            unsigned stream = 0;
            MediaUnit unit;
            // What comes before the first keyframe can't be decoded, so that keyframe decides. Had
            // the seek gone by the time of decoding, it could end at one that is shown after the
            // position, and the picture wanted there would be missing.
            do
                ASSERT_EQ(file.Read(&stream, &unit), S_OK);
            while (!(unit.packet->flags & AV_PKT_FLAG_KEY));
            EXPECT_LE(unit.Start(), position);
        }
    }
}

// Whose index has the places of pictures alone.
TEST_F(MediaFiles, ASeekFindsSoundWithoutReadingTheFilmBeforeIt)
{
    const std::string path =
        folder.Make("film.mkv", "-f lavfi -i testsrc2=s=320x240:r=10:d=40,noise=alls=60:allf=t -f lavfi -i sine=d=40 "
                                "-c:v mjpeg -q:v 5 -c:a ac3");
    // The first line there has a name and the number of bytes this process got from read calls,
    // including those that came out of the system's cache. The difference of two counts is thus
    // what the seek and the read after it asked for.
    const auto countBytes = [] {
        std::ifstream counts("/proc/self/io");
        std::string name;
        double bytes = 0;
        counts >> name >> bytes;
        return bytes;
    };
    MediaFile file([](unsigned stream) { return stream == 1; });
    ASSERT_EQ(file.Open(Read(path)), S_OK);
    const double before = countBytes();
    // At 35 s of 40, about seven eighths of the file lie before the position. Going through them
    // would exceed the half that is allowed below.
    ASSERT_EQ(file.Seek(350'000'000), S_OK);
    unsigned stream = 0;
    MediaUnit unit;
    ASSERT_EQ(file.Read(&stream, &unit), S_OK);
    EXPECT_LT(countBytes() - before, static_cast<double>(std::filesystem::file_size(path)) / 2);
    EXPECT_EQ(stream, 1U);
    // A quarter of a second before the position, give or take 0.1 s: the sound may begin between
    // 34.65 and 34.85 s.
    EXPECT_NEAR(static_cast<double>(unit.Start()), 347'500'000, 1'000'000);
}

// At 6 s the first text is over, the second (1.5 to 8 s) and the third (5.95 to 7 s) are on the
// screen, and the fourth comes at 6.5 s. The second began 4.5 s before the position, so a seek
// that looked back just a little would miss it.
TEST_F(MediaFiles, ASeekFindsTheTextsOnTheScreen)
{
    const std::string texts = folder.Write("texts.srt", "1\n00:00:01,000 --> 00:00:02,000\nover\n\n"
                                                        "2\n00:00:01,500 --> 00:00:08,000\nlong\n\n"
                                                        "3\n00:00:05,950 --> 00:00:07,000\nnear\n\n"
                                                        "4\n00:00:06,500 --> 00:00:07,000\nlater\n");
    const std::string path =
        folder.Make("film.mkv", "-f lavfi -i testsrc=s=64x48:d=10 -i '" + texts + "' -c:v libx264 -g 10 -c:s srt");
    WholeFile file;
    ASSERT_EQ(file.Open(Read(path)), S_OK);
    ASSERT_EQ(file.Seek(60'000'000), S_OK);
    std::vector<std::string> found;
    for (const auto& [stream, start, end, bytes] : ReadThrough(file))
        if (stream == 1)
            found.push_back(bytes);
    EXPECT_EQ(found, (std::vector<std::string>{"long", "near", "later"}));
}

// Their packets don't tell how long they show.
TEST_F(MediaFiles, ASeekFindsTheSubtitleOfADvdOnTheScreen)
{
    const std::string path = folder.Make("film.vob", "-f lavfi -i testsrc=s=64x48:d=4 -i '" + MakeBoxSubtitles(folder) +
                                                         "' -map 0 -map 1 -c:v mpeg2video -g 10 -c:s copy");
    // The subtitles begin at about 1.0 and 2.8 s. At 1.5 s the first still shows, so two end
    // behind the position; by 2.5 s it is gone and one is left.
    for (const auto& [position, count] : {std::pair(15'000'000, 2), {25'000'000, 1}})
    {
        WholeFile file;
        ASSERT_EQ(file.Open(Read(path)), S_OK);
        ASSERT_EQ(file.Seek(position), S_OK);
        const auto units = ReadThrough(file);
        // Goes by the end, not the start, so that one which began before the position counts as
        // long as it still shows.
        const auto isShown = [&](const Unit& unit) { return std::get<0>(unit) == 1 && std::get<2>(unit) > position; };
        EXPECT_EQ(std::ranges::count_if(units, isShown), count);
    }
}

// Else they stand in the wrong place, too large or too small, beside pictures that got another size.
TEST_F(MediaFiles, SubtitlesOfADvdTellTheSizeOfTheirScreen)
{
    const std::string subtitles = MakeBoxSubtitles(folder);
    // The screen is 720 wide with 576 or 480 lines even where the pictures are narrower, and
    // pictures of 432 lines belong to the one of 576. Those of 1280x720 are beyond a DVD's size
    // and keep their own.
    for (const auto& [pictures, screen] :
         {std::pair("352x576", "720x576"), {"352x240", "720x480"}, {"720x432", "720x576"}, {"1280x720", "1280x720"}})
    {
        WholeFile file;
        ASSERT_EQ(file.Open(Read(folder.Make("film.vob", "-f lavfi -i color=s=" + std::string(pictures) + ":d=4 -i '" +
                                                             subtitles + "' -map 0 -map 1 -c:v mpeg2video -c:s copy"))),
                  S_OK);
        const AVCodecParameters& told = *file.Describe(file.GetFacts().streams.at(1)).parameters;
        // The line with the size is expected to be the whole of the extradata, up to its line
        // break.
        EXPECT_EQ(std::string(told.extradata, told.extradata + told.extradata_size),
                  "size: " + std::string(screen) + "\n");
    }
}

// It stands until the next one comes. On discs it has five parts, of which all but the first tell an earlier time, and
// lies a second in front of its pictures.
TEST_F(MediaFiles, ASeekFindsTheSubtitleOfABluRayOnTheScreen)
{
    folder.Write(L"box.sup", MakeBluRaySubtitle(2, 4));
    const std::string film = "-f lavfi -i testsrc=s=96x80:r=10:d=6 -i '" + folder.Path("box.sup") +
                             "' -map 0 -map 1 -c:v libx264 -bf 0 -g 5 -c:s copy ";
    // In ticks of 90 kHz: packets 4 to 7 tell a time 90 ticks, or 1 ms, earlier than the others,
    // and decoding times lie 90000 ticks, or 1 s, ahead. The + N keeps these rising from packet to
    // packet, where several would otherwise have the same.
    const std::string disc = "-bsf:s 'setts=pts=PTS-90*gt(N\\,3)*lt(N\\,8):dts=PTS-90000+N' ";
    for (const std::string& path : {folder.Make("film.mkv", film), folder.Make("film.m2ts", film + disc)})
    {
        // At 1.5 s the box is still to come at 2.0 and is cleared at 4.0. At 3.12 s it is already
        // on the screen and has to come again with the position as its start, hence 3.1. At 4.5 s
        // nothing is left to show.
        for (const auto& [position, shown] :
             {std::pair(15'000'000, "2.0 box 4.0 clear "), {31'234'567, "3.1 box 4.0 clear "}, {45'000'000, ""}})
        {
            WholeFile file;
            ASSERT_EQ(file.Open(Read(path)), S_OK);
            ASSERT_EQ(file.Seek(position), S_OK);
            // Adds up the parts by their time in tenths of a second, so that the parts of one
            // picture count as one although they differ by 1 ms: 1.999 and 2.000 both become
            // "2.0". More than 100 bytes together are the box, fewer are what clears it.
            std::map<std::string, size_t> sizes;
            for (const auto& [stream, start, end, bytes] : ReadThrough(file))
                if (stream == 1 && start >= position)
                    sizes[FormatNarrow("%.1f ", static_cast<double>(start) / 1e7)] += bytes.size();
            std::string found;
            for (const auto& [time, size] : sizes)
                found += time + (size > 100 ? "box " : "clear ");
            EXPECT_EQ(found, shown) << path << " at " << position;
        }
    }
}

// An interruption lasts until it is taken back, and a seek afterwards has to clear the failure it
// left. Else the reading would stop again with E_ABORT in the middle of the song.
TEST_F(MediaFiles, AnInterruptedOneReadsOnAfterASeek)
{
    const std::string path = folder.Make("song.wav", "-f lavfi -i sine=d=20");
    MediaFile file([](unsigned) { return true; });
    ASSERT_EQ(file.Open(Read(path)), S_OK);
    unsigned stream = 0;
    MediaUnit unit;
    const auto readOn = [&] {
        // Goes on to the first result other than S_OK, since units that were fetched earlier may
        // still come before the interruption shows.
        HRESULT hr = S_OK;
        while (hr == S_OK)
            hr = file.Read(&stream, &unit);
        return hr;
    };
    file.Interrupt(true);
    EXPECT_EQ(readOn(), E_ABORT);
    file.Interrupt(false);
    ASSERT_EQ(file.Seek(100'000'000), S_OK);
    ASSERT_EQ(file.Read(&stream, &unit), S_OK);
    EXPECT_NEAR(static_cast<double>(unit.Start()), 100'000'000, 10'000'000);
    EXPECT_EQ(readOn(), S_FALSE); // the end, not the failure from before
}

// Whoever opens it next would get what is known of it.
TEST_F(MediaFiles, AnInterruptedOpeningLosesNoTrackThatBeginsLate)
{
    const std::string path = folder.Make("late.mpg", LateSound);
    int needed = INT_MAX, aborted = 0;
    // The first round has no limit and measures how many reads an opening needs. The next ones
    // allow a twentieth less each time: if it needs 200, they get 190, 180 and so on down to 10.
    // The step is at least 1, so the loop also ends where fewer than 20 are needed.
    for (int most = INT_MAX; most > 0; most = std::min(most, needed) - std::max(1, needed / 20))
    {
        CComPtr<FaultyReader> reader;
        ASSERT_EQ(CComUtils::CreateComObject<FaultyReader>(&reader), S_OK);
        reader->file = Read(path);
        reader->most = most;
        WholeFile film;
        const HRESULT hr = film.Open(reader);
        if (most == INT_MAX)
            needed = reader->reads;
        // An opening that was cut short may fail, but it must not succeed with fewer than the
        // three streams, since that would pass for the whole truth about the file.
        EXPECT_TRUE(FAILED(hr) || film.GetFacts().streams.size() == 3) << most;
        aborted += hr == E_ABORT;
    }
    // Shows that the limits really cut openings short; if they all had failed otherwise or
    // succeeded, the check above would say little.
    EXPECT_GT(aborted, 5);
}

// Disks try for seconds each time.
TEST_F(MediaFiles, ASectorThatCantBeReadIsTriedOnceForTracksThatBeginLate)
{
    const std::string path = folder.Make("late.mpg", LateSound);
    CComPtr<FaultyReader> reader;
    ASSERT_EQ(CComUtils::CreateComObject<FaultyReader>(&reader), S_OK);
    reader->file = Read(path);
    // One byte at fifteen sixteenths of the file, well behind the sound that ends at 11 of 16 s.
    // The streams can all be found without it, so the opening has to succeed, and may run into the
    // failure once at most.
    reader->damage = static_cast<LONGLONG>(std::filesystem::file_size(path)) * 15 / 16;
    WholeFile film;
    ASSERT_EQ(film.Open(reader), S_OK);
    EXPECT_EQ(film.GetFacts().streams.size(), 3U);
    EXPECT_LE(reader->failures, 1);
}

// One bit is turned in each of 16 files: two kinds of packs, two places and four bits. The units
// must stay the same to the last byte and time, as if the wrong time had not been there.
TEST_F(MediaFiles, ARecordingKeepsItsCourseWhereATimeHasAWrongBit)
{
    const std::string path =
                          folder.Make("film.vob", "-f lavfi -i testsrc=s=352x288:r=25:d=4 -f lavfi -i sine=d=4:r=48000 "
                                                  "-c:v mpeg2video -bf 2 -c:a ac3 -f dvd"),
                      damagedPath = folder.Path("damaged.vob"), bytes = ReadBytes(path);
    WholeFile film;
    ASSERT_EQ(film.Open(Read(path)), S_OK);
    const std::vector<Unit> units = ReadThrough(film);
    ASSERT_GT(units.size(), 200U);
    for (const uint8_t stream : {PicturePacks, SoundPacks})
        for (const size_t behind : {bytes.size() / 3, bytes.size() / 2})
            for (const int bit : {13, 16, 20, 29})
            {
                // Starts from the intact bytes each time, so the damage of earlier rounds doesn't
                // add up.
                std::string damaged = bytes;
                TurnTimeBit(damaged, behind, stream, bit);
                folder.Write(L"damaged.vob", damaged);
                WholeFile again;
                ASSERT_EQ(again.Open(Read(damagedPath)), S_OK);
                EXPECT_EQ(ReadThrough(again), units) << int{stream} << " " << behind << " " << bit;
            }
}

// Sound that paused before, or that outlasted them and begins late again.
TEST_F(MediaFiles, SoundFollowsThePicturesToTheNextPart)
{
    const auto make = [&](const std::string& pictures, const std::string& sound, const std::string& more = "") {
        return ReadBytes(folder.Make("part.ts", "-f lavfi -i testsrc=s=64x48:r=25:d=" + pictures + " " + sound +
                                                    " -c:v mpeg2video " + more));
    };
    const std::string second = "-f lavfi -i sine=d=1", later = "-itsoffset 3 -f lavfi -i sine=d=3";
    // In the first film the sound stops after 1 of 14 s, and the next part counts from 900 s; both
    // streams have to end at 14 + 1 = 15 s. In the second the sound lasts 6.2 s beside 4 s of
    // pictures and begins 3 s late in the next part; both have to end at 4 + 6 = 10 s.
    for (const auto& [parts, end] :
         {std::pair(make("14", second) + make("1", second, "-output_ts_offset 900"), 150'000'000),
          {make("4", "-f lavfi -i sine=d=6.2") + make("6", later), 100'000'000}})
    {
        WholeFile file;
        ASSERT_EQ(file.Open(Read(folder.Write("parts.ts", parts))), S_OK);
        REFERENCE_TIME ends[2]{};
        for (const auto& [stream, start, stop, bytes] : ReadThrough(file))
            ends[stream] = stop;
        EXPECT_NEAR(static_cast<double>(ends[0]), end, 2'000'000);
        EXPECT_NEAR(static_cast<double>(ends[1]), end, 2'000'000);
    }
}

// As broadcasters store it: sound lies behind the pictures that belong to it, so whatever ends anywhere lacks its last
// second. The film has 24 seconds; those between two times are lost.
static std::string MakeBroadcast(const MediaFolder& folder, size_t lossBegin = 0, size_t lossEnd = 0)
{
    constexpr size_t Size = 188, Seconds = 24, Sound = 0x101;
    const std::string film = ReadBytes(folder.Make("film.ts", "-f lavfi -i testsrc=s=64x48:r=25:d=24 -f lavfi -i "
                                                              "sine=d=24 -c:v mpeg2video -g 10 -muxrate 1M"));
    const size_t count = film.size() / Size;
    std::multimap<size_t, std::string> packets;
    for (size_t i = 0; i < count; ++i)
    {
        const std::string packet = film.substr(i * Size, Size);
        // The number of the stream has 13 bits: five in the second byte, eight in the third.
        // Without the cast, a third byte of 0x80 or more could be negative as a char and would set
        // the upper bits as well.
        const size_t id = (packet[1] & 0x1F) << 8 | static_cast<uint8_t>(packet[2]);
        // At a constant rate a 24th of the packets is one second, so sound moves that many places
        // back: of 24000 packets, one at place 5000 goes to 6000. Packets with the same place stay
        // in the order in which they were put in.
        packets.emplace(i + (id == Sound ? count / Seconds : 0), packet);
    }
    std::string stored;
    for (const auto& [place, packet] : packets)
        if (place < count && (place < count * lossBegin / Seconds || place >= count * lossEnd / Seconds))
            stored += packet;
    return stored;
}

TEST_F(MediaFiles, SoundReadAlonePausesBetweenPartsAsBesideItsPictures)
{
    const std::string part = MakeBroadcast(folder), path = folder.Write("parts.ts", part + part + part);
    WholeFile whole;
    MediaFile alone([](unsigned stream) { return stream == 1; });
    ASSERT_EQ(whole.Open(Read(path)), S_OK);
    ASSERT_EQ(alone.Open(Read(path)), S_OK);
    std::vector<Unit> sound = ReadThrough(whole);
    std::erase_if(sound, [](const Unit& unit) { return std::get<0>(unit) != 1; });
    // Three parts of 24 s, the last without its final second of sound, make 24 + 24 + 23 = 71 s.
    // An end below 70.5 s would mean that a pause between the parts was swallowed.
    EXPECT_GT(std::get<2>(sound.back()), 705'000'000);
    EXPECT_TRUE(ReadThrough(alone) == sound);
}

// From the fifth to the 17th second. Whoever asks for a time within gets what follows, unless that comes soon.
TEST_F(MediaFiles, StreamsReadAloneStayInStepWhereReceptionWasLost)
{
    const std::string path = folder.Write("lost.ts", MakeBroadcast(folder, 5, 17));
    // From the start, 5 + 7 s remain once the loss is closed, so the end is at 12. From 5.5 s it
    // is at 13.5, which puts the 7 s behind the loss at 6.5. From 6.5 s on, what follows keeps its
    // own time and ends at 24.
    for (const auto& [position, end] :
         {std::pair(0, 12.0), {55'000'000, 13.5}, {65'000'000, 24.0}, {120'000'000, 24.0}, {180'000'000, 24.0}})
        for (const unsigned read : {0U, 1U})
        {
            MediaFile file([read](unsigned stream) { return stream == read; });
            ASSERT_EQ(file.Open(Read(path)), S_OK);
            ASSERT_EQ(file.Seek(position), S_OK);
            const std::vector<Unit> units = ReadThrough(file);
            ASSERT_FALSE(units.empty());
            // Sound is stream 1 and lacks its last second, so adding the stream's number makes
            // both comparable: pictures end at 12.0, sound at 11.0 + 1.
            EXPECT_NEAR(static_cast<double>(std::get<2>(units.back())) / 1e7 + read, end, 0.1) << position << read;
        }
}

// Silence, for instance, has what looks like the head of pictures, to whoever begins to read in the middle of a pack.
TEST_F(MediaFiles, SoundInAnMpgIsNotTakenForAnotherTime)
{
    constexpr size_t Pack = 2048, Kind = 17, Middle = 1000;
    // The length is given because the bytes begin with zeros, where a view made from the plain
    // literal would end at once.
    constexpr std::string_view Head("\0\0\1\xE0\x1E\x3C\x80\xC0\x0A\x37\x11\x11\x11\x11\x17\x11\x11\x11\x11", 19);
    std::string film = ReadBytes(folder.Make("film.vob", "-f lavfi -i testsrc=s=64x48:r=25:d=40 -f lavfi -i sine=d=40 "
                                                         "-c:v mpeg2video -c:a ac3"));
    // Goes from pack to pack. The head of a pack takes 14 bytes and a start code three more, so
    // the kind stands at 17, where 0xBD marks the private stream with the AC-3 sound. The bytes
    // replace as many others, so nothing behind them moves.
    for (size_t i = 0; i + Pack <= film.size(); i += Pack)
        if (film[i + Kind] == '\xBD')
            film.replace(i + Middle, Head.size(), Head);
    // The second argument is a count, so half of the file goes, from the first quarter to the
    // last. Roughly the seconds from 10 to 30 are missing, and the position sought below lies in
    // what is left.
    film.erase(film.size() / 4 + 1, film.size() / 2); // lost
    WholeFile file;
    ASSERT_EQ(file.Open(Read(folder.Write("lost.vob", film))), S_OK);
    ASSERT_EQ(file.Seek(350'000'000), S_OK);
    EXPECT_NEAR(static_cast<double>(std::get<2>(ReadThrough(file).back())), 400'000'000, 2'000'000);
}

// Nobody means a time that lies between two recordings, so it is counted from the beginning; so are all where the
// second one begins a little before the end of the first. Null packets make them large, for the beginning is known
// anyway.
TEST_F(MediaFiles, ASeekBehindAJointEndsAtTheKeyframeThatPlayingOnWouldMeet)
{
    // Each part has about 22.5 MB: 6 s at 30 Mbit or 60 s at 3 Mbit. The second one counts from
    // 4000 s in the first case, far from the first part, and from 54 s in the other, 6 s before
    // its end.
    for (const auto& [seconds, rate, later] : {std::tuple(6, "30M", "4000"), {60, "3M", "54"}})
    {
        const auto make = [&](const std::string& more) {
            const std::string length = std::to_string(seconds);
            return ReadBytes(folder.Make("part.ts", "-f lavfi -i testsrc=s=64x48:r=25:d=" + length +
                                                        " -f lavfi -i sine=d=" + length +
                                                        " -c:v mpeg2video -g 10 -muxrate " + rate + more));
        };
        const std::string path = folder.Write("parts.ts", make("") + make(std::string(" -output_ts_offset ") + later));
        ASSERT_GT(std::filesystem::file_size(path), 40U << 20);
        WholeFile whole, part;
        ASSERT_EQ(whole.Open(Read(path)), S_OK);
        ASSERT_EQ(part.Open(Read(path)), S_OK);
        // One and a half times the length of a part, thus the middle of the second one: 9 s of 12,
        // or 90 s of 120.
        const REFERENCE_TIME position = seconds * 15'000'000;
        ASSERT_EQ(part.Seek(position), S_OK);
        const std::vector<Unit> all = ReadThrough(whole), found = ReadThrough(part);
        // About a quarter should be left. This also makes sure that the list of the whole is the
        // longer one, without which the comparison from the back could run past its beginning.
        ASSERT_LT(found.size(), all.size() / 2);
        // Compared from the end backwards: what the seek gives has to be the tail of what playing
        // on gives, with the same times, not just the same pictures.
        EXPECT_TRUE(std::equal(found.rbegin(), found.rend(), all.rbegin())) << later;
        EXPECT_LE(std::get<1>(found.front()), position);
        EXPECT_GE(std::get<1>(found.front()), position - 20'000'000);
    }
}

// Its pause is no leap of the clock, for the pictures go on. Those of a broadcast, which the library would go by, lie
// elsewhere.
TEST_F(MediaFiles, ASeekInSoundAloneEndsShortlyBeforeThePosition)
{
    // The filter drops the packets of sound from 6 to 22 s, while the pictures and the constant
    // rate go on.
    const std::string pause =
        folder.Make("pause.ts", "-f lavfi -i testsrc=s=64x48:r=25:d=30 -f lavfi -i sine=d=30 -c:v mpeg2video "
                                "-muxrate 8M -bsf:a \"noise=drop='between(pts*tb,6,22)'\"");
    for (const auto& [path, position] :
         {std::pair(pause, 270'000'000), {folder.Write("broadcast.ts", MakeBroadcast(folder)), 120'000'000}})
    {
        MediaFile file([](unsigned stream) { return stream == 1; });
        ASSERT_EQ(file.Open(Read(path)), S_OK);
        ASSERT_EQ(file.Seek(position), S_OK);
        unsigned stream = 0;
        MediaUnit unit;
        ASSERT_EQ(file.Read(&stream, &unit), S_OK);
        // Two seconds before the position, within 0.1 s: 25 s for 27 and 10 s for 12.
        EXPECT_NEAR(static_cast<double>(unit.Start()), position - 2'000'000, 1'000'000) << path;
    }
}

// An empty second, which counts from a later time, and a film twice. Also from a place behind the first joint.
TEST_F(MediaFiles, TracksFollowThePartInWhichTheyLie)
{
    const std::string subtitles = MakeBoxSubtitles(folder), codec = " -c:v mpeg2video -c:a mp2 -c:s copy ";
    const std::string film =
        ReadBytes(folder.Make("film.vob", "-f lavfi -i testsrc=s=64x48:r=25:d=4 -f lavfi -i sine=d=4 -i '" + subtitles +
                                              "' -map 0 -map 1 -map 2" + codec));
    folder.Write(L"parts.vob", ReadBytes(folder.Make("empty.vob", "-f lavfi -i color=s=64x48:r=25:d=1" + codec +
                                                                      "-output_ts_offset 900")) +
                                   film + film);
    // The film begins at 1 s and again at 5 s, and its subtitles come 1.0 and 2.8 s after each
    // beginning. From 0 that gives sound at 1.0 and texts at 2.0, 3.8, 6.0 and 7.8; from 5 s the
    // second run alone is left, with its sound at 5.0.
    for (const auto& [position, shown] : {std::pair(0, "1.0 2.0 3.8 6.0 7.8 "), {50'000'000, "5.0 6.0 7.8 "}})
    {
        WholeFile file;
        ASSERT_EQ(file.Open(Read(folder.Path("parts.vob"))), S_OK);
        ASSERT_EQ(file.Seek(position), S_OK);
        std::string found;
        for (const auto& [stream, start, end, bytes] : ReadThrough(file))
        {
            // Asked of the file, so that the test doesn't depend on the numbers the streams get
            // when the first part has pictures alone.
            const AVMediaType kind = file.GetFile().streams[stream].parameters->codec_type;
            // Of the sound just the first unit that reaches beyond the position is noted, as a
            // sign of where the track begins; the subtitles are noted one by one.
            const bool isFirstSound = kind == AVMEDIA_TYPE_AUDIO && found.empty() && end > position;
            if (isFirstSound || (kind == AVMEDIA_TYPE_SUBTITLE && start >= position))
                found += FormatNarrow("%.1f ", static_cast<double>(start) / 1e7);
        }
        EXPECT_EQ(found, shown);
    }
}

// The filter moves the second subtitle by 450000 / 90000 = 5 s, from 2.8 to 7.8 s. The first one
// then claims to come some 46 s later than it does, behind the position. It must neither appear
// after a seek to 7 s nor keep the search from the second.
TEST_F(MediaFiles, ASeekFindsTheSubtitlesBehindOneWithADamagedTime)
{
    std::string film = ReadBytes(folder.Make(
        "film.vob",
        "-f lavfi -i testsrc=s=64x48:d=9 -f lavfi -i sine=d=9 -i '" + MakeBoxSubtitles(folder) +
            "' -map 0 -map 1 -map 2 -c:v mpeg2video -c:a mp2 -c:s copy -bsf:s 'setts=ts=TS+gt(N\\,0)*450000'"));
    TurnTimeBit(film, 0, SubtitlePacks, 22); // 46 s later
    WholeFile file;
    ASSERT_EQ(file.Open(Read(folder.Write("film.vob", film))), S_OK);
    ASSERT_EQ(file.Seek(70'000'000), S_OK);
    std::vector<REFERENCE_TIME> starts;
    for (const auto& [stream, start, end, bytes] : ReadThrough(file))
        if (file.GetFile().streams[stream].parameters->codec_type == AVMEDIA_TYPE_SUBTITLE)
            starts.push_back(start / 1'000'000);
    EXPECT_EQ(starts, std::vector<REFERENCE_TIME>{78});
}

TEST_F(MediaFiles, NoPictureOfADamagedOneStandsForDays)
{
    const std::string film = "-f lavfi -i testsrc=s=160x120:r=10:d=3 -f lavfi -i sine=d=3 -c:v libx264 -g 5 ";
    std::string fragments =
        ReadBytes(folder.Make("fragments.mp4", film + "-movflags frag_keyframe+empty_moov+default_base_moof"));
    size_t header = 0;
    // Each fragment has one such box for each of its two tracks, so the fifth belongs to the first
    // track of the third fragment.
    for (int i = 0; i < 5; ++i)
        header = fragments.find("tfhd", header + 1);
    // Four bytes of the box's type, four of version and flags and four of the track's number come
    // first, so the length starts at 12. Its highest byte becomes 0xFF, which turns a fraction of
    // a second into days.
    fragments[header + 12] = '\xFF'; // the length of its pictures
    folder.Write(L"days.mp4", fragments);
    folder.Make("late.mp4",
                film + "-bsf:v 'setts=pts=PTS+between(N\\,6\\,9)*200000000'"); // shown hours after their turn
    for (const char* name : {"days.mp4", "late.mp4"})
    {
        WholeFile file;
        ASSERT_EQ(file.Open(Read(folder.Path(name))), S_OK);
        // The film has 3 s, so an end at 5 s or later means that a wrong length or time came
        // through.
        for (const Unit& unit : ReadThrough(file))
            EXPECT_LT(std::get<2>(unit), 50'000'000) << name;
    }
}
} // namespace Media
