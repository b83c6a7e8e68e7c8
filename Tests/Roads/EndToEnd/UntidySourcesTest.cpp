// Files as cameras, browsers and broken tools leave them.
#include "Support/Conversions.h"
#include "Support/Film.h"

#include "Interfaces/KMTProfileProperties.h"
#include "Support/DisplayMatrix.h"
#include "Support/MediaGraph.h"
#include "Support/WmaPackets.h"

namespace
{
namespace Video = KMTVideoProperty;

// Each call of Convert has a transcoder and a numbered target of its own, so a test can compare
// several results of one source. A stop of -1 means the end of the source.
class UntidySources : public testing::Test
{
protected:
    // The path of the target.
    std::string Convert(const std::string& source, const wchar_t* type, const Settings& settings = {}, double start = 0,
                        double stop = -1)
    {
        const std::string target = folder.Path("target" + std::to_string(++m_targets));
        Conversions conversions;
        EXPECT_EQ(conversions.Add(WideFromUtf8(source), type, WideFromUtf8(target), settings, start, stop), S_OK);
        // A failure is only noted here and the path is returned all the same, so checks that
        // follow may fail for want of a file.
        EXPECT_EQ(conversions.Run(), std::vector<std::string>{"Finished"});
        return target;
    }
    std::string ToFilm(const std::string& source, double start = 0, double stop = -1)
    {
        // The zeros ask for no size or rate, and the tests expect those of the source: 64x48 at 25
        // pictures a second stays so.
        return Convert(source, KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
                       {{Video::Width, 0}, {Video::Height, 0}, {Video::FrameRate, 0.0}}, start, stop);
    }
    std::string ToWave(const std::string& source, double start = 0, double stop = -1)
    {
        return Convert(source, KMT_PROFILETYPE_AUDIO_WAVE, {}, start, stop);
    }

    const MediaFolder folder;

private:
    int m_targets = 0;
};

// A flash and a beep at 1.6 s.
constexpr char Flash[] =
    "-f lavfi -i \"color=black:s=64x48:r=25:d=3,drawbox=c=white:t=fill:enable='between(t,1.6,1.7)'\" ";
// The sine counts in radians, so 6000 makes about 955 Hz. Both strings end with a space, because
// further options are put behind them.
constexpr char Beep[] = "-f lavfi -i \"aevalsrc='0.7*sin(6000*t)*between(t,1.6,1.7)':s=48000:d=3\" ";

TEST_F(UntidySources, KeepTheirRangeWithoutALengthOrTimes)
{
    const std::string live =
        folder.Make("live.webm", std::string(Flash) + Beep + "-c:v libvpx -deadline realtime -c:a libopus -live 1");
    // A bare H.264 stream has neither times nor a length. With a keyframe every ten pictures, 1.2
    // s is picture 30 and a keyframe, while 1 s is picture 25 and lies between two.
    const std::string bare = folder.Make("bare.h264", std::string(Flash) + "-g 10");
    const struct
    {
        std::string source;
        // The length is the one expected: from 1.2 s to the end of 3 s are 1.8 s, which makes 45
        // pictures with the flash at 0.4 s.
        double start, stop, length;
    } cases[] = {{live, 1, 2, 1}, {live, 1, -1, 2}, {live, 0, 2, 2}, {bare, 1.2, -1, 1.8}, {bare, 1, 2, 1}};
    for (const auto& row : cases)
    {
        SCOPED_TRACE(row.source + " from " + std::to_string(row.start));
        const Film film(ToFilm(row.source, row.start, row.stop));
        EXPECT_NEAR(static_cast<double>(film.pictures.size()), row.length * 25, 1);
        ASSERT_EQ(film.Flashes().size(), 1u);
        EXPECT_NEAR(film.Flashes()[0], 1.6 - row.start, 0.05);
    }
}

TEST_F(UntidySources, GiveTheSameSoundInARangeAsInTheWhole)
{
    // The longest pre-skip, and with it another check sum for the first page.
    std::string opus = ReadBytes(folder.Make("usual.opus", Beep));
    // The two bytes hold 65535 samples at 48 kHz, or 1.37 s. What is skipped goes off the front,
    // so the beep moves from 1.6 s to about 0.24 s.
    opus.replace(opus.find("OpusHead") + 10, 2, "\xFF\xFF");
    // Ogg reckons the sum with its own four bytes set to zero, so they are cleared first.
    opus.replace(22, 4, 4, '\0');
    uint32_t sum = 0;
    // The search begins at 4 to pass the mark of the first page; the next mark is where that page
    // ends.
    for (const char byte : opus.substr(0, opus.find("OggS", 4)))
    {
        sum ^= static_cast<uint32_t>(static_cast<BYTE>(byte)) << 24;
        for (int bit = 0; bit < 8; ++bit)
            sum = sum << 1 ^ (sum >> 31 ? 0x04C11DB7 : 0);
    }
    // Ogg stores the sum with its lowest byte first, which is how a little-endian machine holds it
    // in memory.
    memcpy(&opus[22], &sum, 4);

    folder.Make("tool.wma", "-f lavfi -i \"aevalsrc='0.7*sin(6000*t)*between(t,1.6,1.7)+0.02*random(0)':s=44100:d=3\" "
                            "-b:a 64k");
    WmaPackets::Repack(folder.Path("tool.wma"), folder.Path("packed.wma"), 2973);

    const std::string song = ReadBytes(folder.Make("song.ogg", Beep));
    for (const std::string& source :
         {folder.Write("long_skip.opus", opus), folder.Write("two_songs.ogg", song + song),
          folder.Make("long_skip.mka", "-i '" + folder.Path("long_skip.opus") + "' -c copy"), folder.Path("packed.wma"),
          folder.Make("a.wma", Beep), folder.Make("v1.wma", std::string(Beep) + "-c:a wmav1 -ar 32000"),
          folder.Make("low.wma", std::string(Beep) + "-ar 8000 -b:a 24k")})
    {
        SCOPED_TRACE(source);
        const std::string whole = ToWave(source);
        const double length = SecondsOfSound(whole), beep = Film(whole).beeps[0].at(0);
        EXPECT_NEAR(length, SecondsOfSound(source), 0.002);
        // One start lies just ahead of the beep, the other half a second before the end. The
        // second has no beep left in these sources, so only its length is checked.
        for (const double start : {beep - 0.1, length - 0.5})
        {
            const std::string part = ToWave(source, start);
            EXPECT_NEAR(SecondsOfSound(part), length - start, 0.004) << start;
            if (start < beep)
            {
                // The range began 0.1 s ahead of the beep. Sound that is lost or left over at the
                // front would move it.
                EXPECT_NEAR(Film(part).beeps[0].at(0), 0.1, 0.004);
            }
        }
    }
}

TEST_F(UntidySources, AreShownAsTheirMatrixSays)
{
    const struct
    {
        DisplayMatrix matrix;
        // The source is 64 wide and 48 high, so a quarter turn makes it 48 wide. {0, 1, 1, 0}
        // swaps the axes: the width changes while the red corner stays at the upper left.
        int width;
        double x, y; // of the red corner, which is stored at the upper left
    } cases[] = {
        {TurnedLeft, 48, 0.2, 0.8},    {{0, 1, -1, 0}, 48, 0.8, 0.2}, {{-1, 0, 0, 1}, 64, 0.8, 0.2},
        {{1, 0, 0, -1}, 64, 0.2, 0.8}, {{0, 1, 1, 0}, 48, 0.2, 0.2},  {{0, -1, -1, 0}, 48, 0.8, 0.8},
    };
    const std::string whole =
        folder.Make("whole.mp4", "-f lavfi -i color=blue:s=64x48:d=1,drawbox=w=32:h=24:c=red:t=fill");
    const std::string trimmed = folder.Make("trimmed.mp4", "-ss 0.5 -i '" + whole + "' -c copy"); // by an edit list
    for (const auto& row : cases)
    {
        SCOPED_TRACE(&row - cases);
        // The same file is changed for each row, which works because each matrix replaces the one
        // before.
        SetDisplayMatrix(trimmed, row.matrix);
        const Picture picture = Film(ToFilm(trimmed)).pictures.at(0);
        EXPECT_EQ(picture.width, row.width);
        EXPECT_GT(picture.At(row.x, row.y)[0], 200);
        // The neighbours beside and below or above have to be blue. Together with the red corner
        // this tells turned pictures from mirrored ones.
        EXPECT_GT(picture.At(1 - row.x, row.y)[2], 200);
        EXPECT_GT(picture.At(row.x, 1 - row.y)[2], 200);
    }
}

TEST_F(UntidySources, HaveNoFieldsOnceTheyAreTurned)
{
    // Red top fields, blue bottom fields.
    const std::string source =
        folder.Make("fields.mp4", "-f lavfi -i \"color=red:s=64x48:r=50:d=0.4,drawbox=c=blue:t=fill:enable='mod(n,2)',"
                                  "tinterlace=interleave_top\" -vf setfield=tff -flags +ildct -qp 4");
    for (const DisplayMatrix& matrix : {TurnedLeft, DisplayMatrix{-1, 0, 0, -1}})
    {
        SetDisplayMatrix(source, matrix);
        const Film film(
            Convert(source, KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
                    FilmAsSource(KMTContainer::Mp4) + Settings{{Video::SignalType, L"SignalType.PassThrough"}}));
        const Picture& picture = film.pictures.at(5);
        for (const auto& [x, y] : {std::pair{0.5, 0.5}, {0.55, 0.5}, {0.5, 0.55}})
        {
            // Red without blue means that the picture was made from one field. Fields that were
            // turned while still woven together would bring blue into it.
            EXPECT_GT(picture.At(x, y)[0], 200);
            EXPECT_LT(picture.At(x, y)[2], 60);
        }
    }
}

TEST_F(UntidySources, MayBeAsLargeUprightAsLying)
{
    // The upright film keeps its size. The square is too large and comes down to 2304 on both
    // sides, so its proportions stay.
    for (const auto& [size, result] : {std::pair{"2160x3840", "2160,3840"}, {"3000x3000", "2304,2304"}})
    {
        const std::string source =
            folder.Make("large.mp4", "-f lavfi -i color=s=" + std::string(size) + " -frames:v 1 -preset ultrafast");
        EXPECT_EQ(AskAbout(ToFilm(source), "stream=width,height"), result);
    }
}

TEST_F(UntidySources, GiveAllSoundTargetsTheSameSamplesWhenTheirTimesStep)
{
    const std::string tone = "-f lavfi -i sine=d=2 -c:a mp2 ", first = ReadBytes(folder.Make("first.ts", tone));
    // The first part lasts 2 s. An offset of 1.7 lets the times step back by 0.3 s, one of 3
    // leaves a gap of 1 s.
    for (const std::string offset : {"1.7", "3"})
    {
        const std::string source = folder.Write(
            "joined.ts", first + ReadBytes(folder.Make("second.ts", tone + "-output_ts_offset " + offset)));
        const double length = SecondsOfSound(ToWave(source));
        // Two parts of 2 s make 4 s with either offset: the overlap is not cut and the gap is not
        // filled.
        EXPECT_NEAR(length, 4, 0.05);
        for (const wchar_t* const type : {KMT_PROFILETYPE_AUDIO_AAC, KMT_PROFILETYPE_AUDIO_OGG_VORBIS,
                                          KMT_PROFILETYPE_AUDIO_FLAC, KMT_PROFILETYPE_AUDIO_MP3HD})
        {
            SCOPED_TRACE(offset + Utf8FromWide(type));
            const std::string target = Convert(source, type);
            EXPECT_NEAR(SecondsOfSound(target), length, 0.06);
            // The length that the file states is checked as well as the one that is decoded, since
            // either may be wrong alone.
            EXPECT_NEAR(std::stod(AskAbout(target, "format=duration")), length, 0.06);
        }
    }
}

TEST_F(UntidySources, HaveTheSoundOfAFilmGoByTimesOnlyWhereTheyStep)
{
    // The filter changes only the times of the sound packets, or drops some, and leaves the
    // pictures alone. Packets of 1152 samples last 24 ms. Times that run evenly at a wrong speed
    // or merely shake must not move the sound, so 3 s stay 3 s. One lasting step of 400 ms moves
    // the beep to 2.0 s and the end to 3.4 s. Where every third packet is lost only 2 s of sound
    // remain, yet the rest has to keep its place.
    const struct
    {
        const char* change; // times are in milliseconds
        double shift;       // of the beep and of the end
    } cases[] = {{"setts=ts=TS/2", 0},
                 {"setts=ts=TS*0.9", 0},
                 {"setts=ts=TS*2", 0},
                 {"setts=ts=TS+400*gt(TS\\,500)", 0.4},
                 {"setts=ts=TS-mod(N\\,4)*20*gt(N\\,4)", 0},
                 {"noise=amount=0:drop=not(mod(n+1\\,3))", 0}}; // one packet in three is lost
    const std::string film = folder.Make("film.mkv", std::string(Flash) + Beep + "-c:a flac -frame_size 1152");
    for (const auto& row : cases)
    {
        SCOPED_TRACE(row.change);
        const std::string target =
            ToFilm(folder.Make("source.mkv", "-i '" + film + "' -c copy -bsf:a '" + row.change + "'"));
        EXPECT_NEAR(SecondsOfSound(target), 3 + row.shift, 0.09);
        EXPECT_NEAR(Film(target).beeps[1].at(0), 1.6 + row.shift, 0.03);
        const Film mpeg(Convert(folder.Path("source.mkv"), KMT_PROFILETYPE_VIDEO_MPEG));
        ASSERT_EQ(mpeg.beeps.size(), 1u);
        // Flash and beep are compared with each other, as the times of an MPEG file need not begin
        // at 0. The beeps are found by stream, whose number is left open here.
        EXPECT_NEAR(mpeg.beeps.begin()->second.at(0) - mpeg.Flashes().at(0), row.shift, 0.05);
    }
}

TEST_F(UntidySources, HaveSpeexWithSeveralFramesInAPacket)
{
    const std::string wave =
        ToWave(folder.Make("speech.flv", std::string(Beep) + "-ar 16000 -c:a libspeex -frames_per_packet 4"));
    // If only one of the four frames in a packet were decoded, 0.75 s would be left of the 3 s.
    EXPECT_NEAR(SecondsOfSound(wave), 3, 0.03);
    EXPECT_NEAR(Film(wave).beeps[0].at(0), 1.6, 0.03);
}

// Pictures as bright as their number says, which pass 0.04 s after each other, or at another rate.
std::string Numbered(double seconds, const std::string& rate = "25")
{
    // The brightness goes from 20 to 216 and begins again after 50 pictures, so at 25 a second the
    // numbers repeat every 2 s.
    return "-f lavfi -i \"color=s=64x48:r=" + rate + ":d=" + std::to_string(seconds) +
           ",geq=lum='20+4*mod(N,50)':cb=128:cr=128\" ";
}
// Turns the green value back into the number. Number 10 has a brightness of 60, which is shown as
// 1.164 * (60 - 16) = 51; 51 / 1.164 is 44, and (44 - 4) / 4 gives 10. Rounding bears an error of
// almost two steps of brightness.
std::vector<long> NumbersOf(const Film& film)
{
    std::vector<long> numbers;
    for (const Picture& picture : film.pictures)
        numbers.push_back(std::lround((picture.At(0.5, 0.5)[1] / 1.164 - 4) / 4));
    return numbers;
}
// A picture that stands for long may come again.
std::vector<long> DifferentNumbersOf(const Film& film)
{
    std::vector<long> numbers = NumbersOf(film);
    // Only neighbours are merged, so a number that returns after the count has begun again is
    // still counted.
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
    return numbers;
}
// The seconds at which another picture comes.
std::vector<long> ChangesOf(const Film& film)
{
    const std::vector<long> numbers = NumbersOf(film);
    std::vector<long> changes;
    // The first picture counts as a change, which also keeps the look back from leaving the
    // vector.
    for (size_t i = 0; i < numbers.size(); ++i)
        if (!i || numbers[i] != numbers[i - 1])
            changes.push_back(std::lround(film.pictures[i].time));
    return changes;
}

TEST_F(UntidySources, HaveAPictureForEveryMomentThoughItStandsForLong)
{
    // Pictures 0 to 49 and 150 to 199 remain, so the one at 1.96 s stands until 6 s. Both groups
    // carry the numbers 0 to 49.
    const std::string still = Numbered(8) + "-f lavfi -i sine=d=8 -vf \"select='lt(t,2)+gte(t,6)'\" -fps_mode vfr ";
    const struct
    {
        double start, stop;
        size_t pictures;
        // From 5 to 7 s the standing picture 49 comes first and 25 new ones follow at 6 s, which
        // makes 26. A start at 1.02 s lies within picture 25, which has to be shown although it
        // began earlier.
        long first;
    } cases[] = {{0, -1, 100, 0}, {3, 5, 1, 49}, {5, 7, 26, 49}, {1.02, 4, 25, 25}};
    for (const std::string& source :
         {folder.Make("still.mp4", still), folder.Make("still.webm", still + "-c:v libvpx")})
    {
        for (const auto& row : cases)
        {
            SCOPED_TRACE(source + " from " + std::to_string(row.start));
            const double length = row.stop < 0 ? 8 : row.stop - row.start;
            const std::string target = ToFilm(source, row.start, row.stop);
            const Film film(target);
            const std::vector<long> numbers = DifferentNumbersOf(film);
            ASSERT_EQ(numbers.size(), row.pictures);
            EXPECT_EQ(numbers[0], row.first);
            EXPECT_NEAR(std::stod(AskAbout(target, "stream=duration")), length, 0.05) << "of the pictures";
            // With an even rate the standing picture has to be repeated until the places are
            // filled: 8 s need 200 pictures.
            const Film even(Convert(source, KMT_PROFILETYPE_KAVODIGITAL_GENERIC, FilmAsSource(KMTContainer::Avi),
                                    row.start, row.stop));
            EXPECT_NEAR(static_cast<double>(even.pictures.size()), length * 25, 1);
        }
    }
}

TEST_F(UntidySources, GiveWholePicturesInARangeThoughAllAreMarkedAsKeyframes)
{
    for (const std::string& source :
         {folder.Make("marked.mp4", Numbered(4) + "-f lavfi -i sine=d=4 -c:v libx265 -x265-params "
                                                  "scenecut=0:log-level=none"),
          folder.Make("phone.3gp", Numbered(4) + "-f lavfi -i sine=d=4 -s 176x144 -c:v h263 -g 40 -c:a aac")})
    {
        std::string film = ReadBytes(source);
        // Without this list every picture of an MP4 counts as a keyframe. The new name is as long
        // as the old one, so all offsets in the file stay right, and readers skip a box called
        // free.
        if (const size_t list = film.find("stss"); list != film.npos) // of the real ones
            film.replace(list, 4, "free");
        const std::vector<long> numbers = NumbersOf(Film(ToFilm(folder.Write("unmarked.mp4", film), 1)));
        // From 1 s on, 75 of the 100 pictures remain. Number 25 is no real keyframe, so decoding
        // has to begin further ahead for it to be right.
        ASSERT_EQ(numbers.size(), 75u) << source;
        EXPECT_EQ(numbers[0], 25) << source;
        EXPECT_EQ(numbers[24], 49) << source;
    }
}

TEST_F(UntidySources, GoOnBehindAPictureThatStoodForMoreThanAMinute)
{
    // What follows needs the pictures before the pause.
    const std::string source = folder.Make(
        "pause.mp4", Numbered(72) + "-f lavfi -i sine=d=72 -vf \"select='lt(t,2)+gte(t,70)'\" -fps_mode vfr "
                                    "-bf 0 -x264-params scenecut=0");
    const std::vector<long> numbers = DifferentNumbersOf(Film(ToFilm(source)));
    // 50 pictures come before the pause and 50 behind it. The pause ends at picture 1750, a
    // multiple of 50, so the second half counts from 0 again.
    ASSERT_EQ(numbers.size(), 100u);
    for (long i = 0; i < 50; ++i)
        EXPECT_EQ(numbers[static_cast<size_t>(50 + i)], i);
}

// The picture that is decoded first is shown last: of those in between a range may have none.
TEST_F(UntidySources, HoldNoPictureLongerWhereARangeEndsAmongThoseThatWaitForOthers)
{
    const std::string source =
        folder.Make("groups.mpg", Numbered(2) + "-f lavfi -i sine=d=2 -s 320x240 -c:v mpeg2video -bf 2 -q:v 2");
    // The stops are one picture apart, so that the end falls once on each place in a group of
    // three: a picture that others wait for, and the two in between.
    for (const double stop : {1.0, 1.04, 1.08})
    {
        const std::vector<long> numbers = NumbersOf(
            Film(Convert(source, KMT_PROFILETYPE_KAVODIGITAL_GENERIC, FilmAsSource(KMTContainer::Avi), 0.2, stop)));
        EXPECT_NEAR(static_cast<double>(numbers.size()), (stop - 0.2) * 25, 1.1) << stop;
        // Two equal neighbours would mean that a picture was repeated to fill the place of a
        // missing one.
        EXPECT_EQ(std::ranges::adjacent_find(numbers), numbers.end()) << stop;
    }
}

TEST_F(UntidySources, LoseNoPictureToAnEvenRateWhenTheirTimesShake)
{
    // Half a picture off the places of the new rate, and up to 8 ms around that.
    const std::string source = folder.Make(
        "shaken.mkv", Numbered(2) + "-f lavfi -i sine=d=2 -bf 0 -bsf:v 'setts=ts=TS+gt(N\\,0)*(12+4*mod(7*N\\,5))'");
    for (const auto& [type, settings] :
         {std::pair{KMT_PROFILETYPE_KAVODIGITAL_GENERIC, FilmAsSource(KMTContainer::Avi)},
          {KMT_PROFILETYPE_VIDEO_MPEG, Settings{{Video::Width, 64}, {Video::Height, 48}}}})
    {
        std::vector<long> numbers = NumbersOf(Film(Convert(source, type, settings)));
        EXPECT_NEAR(static_cast<double>(numbers.size()), 50, 1);
        // The count alone could hide a lost picture behind a repeated one. After merging, all 50
        // have to be there.
        EXPECT_EQ(std::unique(numbers.begin(), numbers.end()) - numbers.begin(), 50);
    }
}

// Hardly any program reckons with pictures that stand for long, or with sound behind the last one.
TEST_F(UntidySources, HaveAPictureEverySecondUntilTheirSoundEnds)
{
    const std::string sound = "-f lavfi -i sine=d=27.3 ";
    // Each source comes with the seconds at which its picture changes. The last one has three
    // pictures within 0.08 s, which all round to 0.
    const std::pair<std::string, std::vector<long>> sources[] = {
        {folder.Make("slides.mp4", Numbered(24, "1/8") + sound), {0, 8, 16}},
        {folder.Make("song.mp4", Numbered(0.04) + sound), {0}},
        {folder.Make("film.mp4", Numbered(0.12) + sound), {0, 0, 0}}};
    const std::pair<const wchar_t*, Settings> targets[] = {
        {KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
         FilmAsSource(KMTContainer::Mp4) + Settings{{Video::MaxConsecutiveBFrames, 2}}},
        {KMT_PROFILETYPE_KAVODIGITAL_GENERIC, FilmAsSource(KMTContainer::Mkv)},
        {KMT_PROFILETYPE_KAVODIGITAL_GENERIC, FilmAsSource(KMTContainer::Flv)},
        {KMT_PROFILETYPE_KAVODIGITAL_GENERIC, FilmAsSource(KMTContainer::Avi)},
        {KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC, {}},
        {KMT_PROFILETYPE_VIDEO_MPEG, {}}};
    for (const auto& [source, changes] : sources)
    {
        for (const auto& [type, settings] : targets)
        {
            const std::string target = Convert(source, type, settings);
            SCOPED_TRACE(source + " to " + AskAbout(target, "format=format_name"));
            EXPECT_NEAR(SecondsOfSound(target), 27.3, 0.2);
            Film film(target);
            ASSERT_GT(film.pictures.size(), 25u);
            if (film.pictures.back().time < 0) // MPEG tells it only of those that come before others
                film.pictures.pop_back();
            const double start = film.pictures[0].time;
            EXPECT_NEAR(start, 0, type == KMT_PROFILETYPE_VIDEO_MPEG ? 0.6 : 0.11);
            // Times are moved so that the first is 0. The picture before has already been moved
            // when the gap is taken, and the first one is compared with itself.
            for (size_t i = 0; i < film.pictures.size(); ++i)
            {
                film.pictures[i].time -= start;
                EXPECT_LT(film.pictures[i].time - film.pictures[i ? i - 1 : 0].time, 1.01);
            }
            // The sound ends at 27.3 s, so the last picture has to begin within about a second of
            // that end.
            EXPECT_GT(film.pictures.back().time, 26.2);
            if (AskAbout(target, "format=format_name").starts_with("mov")) // which tells the length of each track
            {
                EXPECT_NEAR(std::stod(AskAbout(target, "stream=duration -select_streams v")), 27.3, 0.1);
                // The slides are left out, as they come 8 s apart and have no even rate of 25.
                if (source != sources[0].first) // programs that take this for an even rate keep all in its place
                {
                    EXPECT_EQ(AskAbout(target, "stream=avg_frame_rate -select_streams v"), "25/1");
                }
            }
            EXPECT_EQ(ChangesOf(film), changes);
        }
    }
}

TEST_F(UntidySources, EndWithTheSoundThatIsKept)
{
    const std::string source =
        folder.Make("film.mkv", Numbered(1) + "-f lavfi -i sine=d=1 -f lavfi -i sine=d=9 -map 0 -map 1 -map 2");
    // The target keeps the first sound, which lasts 1 s. The 9 s of the second one must not make
    // it longer.
    EXPECT_NEAR(SecondsOfSound(Convert(source, KMT_PROFILETYPE_VIDEO_MPEG)), 1, 0.2);
}

TEST_F(UntidySources, KeepTheirRateInARangeThatBeginsBetweenTwoPictures)
{
    for (const char* const rate : {"24000/1001", "25/1", "50/1"})
    {
        // Besides the beep at 1.6 s the tone is heard during the first second, so there is sound
        // right where the range begins.
        const std::string source = folder.Make(
            "film.mkv", FormatNarrow("-f lavfi -i \"color=black:s=64x48:r=%s:d=3,drawbox=c=white:t=fill:"
                                     "enable='between(t,1.6,1.7)'\" -f lavfi -i \"aevalsrc='0.7*sin(6000*t)*(lt(t,1)+"
                                     "between(t,1.6,1.7))':s=48000:d=3\" -c:a flac",
                                     rate));
        for (const auto& [container, codec] : {std::pair{KMTContainer::Mp4, L"Encoding.Video.Avc"},
                                               {KMTContainer::Mp4, L"Encoding.Video.Hevc"},
                                               {KMTContainer::Mkv, L"Encoding.Video.Avc"}})
            for (const double start : {0.0, 0.51, 0.53})
            {
                const Settings coding = {
                    {Video::Encoding, codec}, {Video::BiPrediction, 1}, {Video::MaxConsecutiveBFrames, 3}};
                const std::string target =
                    Convert(source, KMT_PROFILETYPE_KAVODIGITAL_GENERIC, FilmAsSource(container) + coding, start, 2.5);
                SCOPED_TRACE(target + " at " + rate + " from " + std::to_string(start));
                EXPECT_TRUE(AskAbout(target, "stream=avg_frame_rate").starts_with(rate));
                const Film film(target);
                ASSERT_EQ(film.Flashes().size(), 1u);
                // The tone of the first second may count as a beep too, so the last beep is the
                // one that belongs to the flash.
                EXPECT_NEAR(film.beeps.at(1).back(), film.Flashes()[0], 0.03);
                if (container == KMTContainer::Mkv)
                {
                    // Reads the first sound packet only. It must not lie before 0, even where the
                    // range cuts into a packet.
                    EXPECT_GE(std::stod(AskAbout(target, "packet=pts_time -select_streams a -read_intervals %+#1")), 0);
                }
            }
    }
}

TEST_F(UntidySources, AreWholeAndBeginAtOnceAsSlideshowsOfAnyBitrate)
{
    // The last picture says that it stands for 40 ms only.
    const std::string source =
        folder.Make("slides.mp4", Numbered(0.24) + "-f lavfi -i sine=d=9 -bf 0 -bsf:v setts=ts=TS*37");
    for (const Settings& settings :
         {FilmAsSource(KMTContainer::Flv), FilmAsSource(KMTContainer::Avi) + Settings{{Video::Bitrate, 800'000}}})
    {
        const Film film(Convert(source, KMT_PROFILETYPE_KAVODIGITAL_GENERIC, settings));
        EXPECT_EQ(DifferentNumbersOf(film), (std::vector<long>{0, 1, 2, 3, 4, 5}));
        ASSERT_FALSE(film.pictures.empty());
        // All six could be there and still come late; the first has to be seen at once.
        EXPECT_LT(film.pictures[0].time, 0.3);
        EXPECT_NEAR(film.length, 9, 0.3);
    }
}

TEST_F(UntidySources, AreWholeAsHevcWhereStillsFollowEachOther)
{
    // 250 pictures run up to 10 s, single ones follow at 10, 13 and 16 s, and 250 more from 19 s
    // on.
    const std::string source = folder.Make(
        "stills.mp4", Numbered(29) + "-vf \"select='lt(t,10)+not(mod(n-250,75))*lt(t,18)+gte(t,19)'\" -fps_mode vfr");
    const Film film(Convert(source, KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
                            FilmAsSource(KMTContainer::Mkv) + Settings{{Video::Encoding, L"Encoding.Video.Hevc"},
                                                                       {Video::MaxConsecutiveBFrames, 1}}));
    // 250 + 3 + 250. The stills carry the numbers 0, 25 and 0, so neighbours differ and none is
    // merged away.
    EXPECT_EQ(DifferentNumbersOf(film).size(), 503u);
}

// They show one when they have got as many more as may change places with it.
TEST_F(UntidySources, ShowStandingPicturesAtOnceInPlayersThatWaitForOthers)
{
    const std::string numbers = Numbered(30) + "-f lavfi -i sine=d=30 -fps_mode vfr -vf ";
    const struct
    {
        const char* chosen;
        double still;                                                     // when a picture begins to stand
    } cases[] = {{"\"select='not(mod(n,475))+not(mod(n-200,475))'\"", 8}, // slides at 0, 8, 19 and 27 s
                 {"\"select='eq(n,0)'\"", 0},
                 {"\"select='lt(n,50)+gt(n,600)'\"", 1.96}};
    // Picture 49 is the last before the gap in the third source, so there the standing begins at
    // 1.96 s.
    for (const auto& [chosen, still] : cases)
    {
        const std::string source = folder.Make("still.mp4", numbers + chosen);
        for (const GUID& container : {KMTContainer::Mp4, KMTContainer::Flv, KMTContainer::Mkv})
        {
            const std::string target = Convert(source, KMT_PROFILETYPE_KAVODIGITAL_GENERIC, FilmAsSource(container));
            // So many pictures a decoder holds back before it shows one.
            const int held = std::stoi(AskAbout(target, "stream=has_b_frames"));
            const std::vector<Picture> pictures = Film(target).pictures;
            // The 20 ms allow for times that the container has rounded.
            const auto shown =
                std::ranges::find_if(pictures, [&](const Picture& picture) { return picture.time > still - 0.02; });
            ASSERT_GT(pictures.end() - shown, held) << target << chosen;
            // With two held back, the standing picture is seen when the second one behind it
            // arrives. That one has to follow within 0.2 s and not when the next slide comes.
            EXPECT_NEAR(shown[held].time, still, 0.2) << target << chosen;
        }
    }
}

// Encoders hold back dozens of pictures, which some muxers then write behind all sound.
TEST_F(UntidySources, HaveThePicturesThatLieFarBehindTheirSound)
{
    const std::string film = folder.Make("film.mkv", Numbered(5) + "-f lavfi -i sine=d=120");
    EXPECT_EQ(DifferentNumbersOf(Film(ToFilm(film))).size(), 125u);
    // The pictures end at 5 s, long before the range, so the last one has to be fetched from there
    // and shown throughout.
    EXPECT_EQ(DifferentNumbersOf(Film(ToFilm(film, 50, 70))).size(), 1u) << "the last one is still seen there";

    const std::string slides = folder.Make("slides.mkv", Numbered(120, "1/20") + "-f lavfi -i sine=d=120");
    for (const double start : {0.0, 30.0})
    {
        const std::string target = ToFilm(slides, start);
        EXPECT_NEAR(SecondsOfSound(target), 120 - start, 0.1);
        // From 30 s on, the slide of 20 s is already standing and counts as 0. Those of 40, 60, 80
        // and 100 s follow at 10, 30, 50 and 70 s.
        EXPECT_EQ(ChangesOf(Film(target)),
                  start ? (std::vector<long>{0, 10, 30, 50, 70}) : (std::vector<long>{0, 20, 40, 60, 80, 100}));
    }
}

TEST_F(UntidySources, KeepTheirPicturesInPlaceWhereSoundPausesOrHasEnded)
{
    // Sound from 3 s on is put 70 s later, so it is heard from 0 to 3 s and again from 73 to 76 s.
    const std::string sound = "-f lavfi -i \"sine=d=6,asetpts='PTS+gte(T,3)*70/TB'\" ";
    const struct
    {
        std::string source;
        int pictures, seconds; // one every so many
    } cases[] = {
        {folder.Make("pause.mp4", Numbered(80, "1") + sound), 80, 1},
        {folder.Make("long.mp4", Numbered(420, "1/70") + "-f lavfi -i sine=d=420"), 6, 70},
        {folder.Make("ended.mkv", Numbered(60, "1/5") + "-f lavfi -i sine=d=30"), 12, 5},
        {folder.Make("ended.webm", Numbered(60, "1/5") + "-f lavfi -i sine=d=30 -c:v libvpx"), 12, 5},
    };
    for (const auto& [source, pictures, seconds] : cases)
    {
        std::vector<long> expected;
        // Twelve pictures at 5 s each are expected at 0, 5 and so on up to 55 s, although their
        // sound ends at 30 s.
        for (int i = 0; i < pictures; ++i)
            expected.push_back(i * seconds);
        EXPECT_EQ(ChangesOf(Film(ToFilm(source))), expected) << source;
    }
}

TEST_F(UntidySources, HaveTheRateThatTheirTimesStandFor)
{
    // The bytes behind which the file states how long a picture lasts. They are searched for and
    // written over in the finished file.
    const std::string lengthOfPictures = "\x23\xE3\x83";
    const struct
    {
        std::string rate, shake, length; // the last one: what the file says of each picture's
        std::string expected;
    } cases[] = {{"30", "0", lengthOfPictures + "\x84\x01\xF7\x8A\x40", "30/1"}, // 33 ms
                 {"32", "3*mod(7*N\\,5)", std::string("\xEC\x86\0\0", 4), "32/1"},
                 {"60000/1001", "0", lengthOfPictures, "60000/1001"}}; // which the library reads as 19001/317
    for (const auto& [rate, shake, length, expected] : cases)
    {
        std::string film =
            ReadBytes(folder.Make("exact.mkv", "-f lavfi -i testsrc2=s=64x48:d=2:r=" + rate +
                                                   " -f lavfi -i sine=d=2 -bf 0 -bsf:v 'setts=ts=TS+" + shake + "'"));
        // Replaces as many bytes as it puts in, so the file keeps its size and its offsets. In the
        // last row the bytes are replaced by themselves and nothing changes.
        film.replace(film.find(lengthOfPictures), length.size(), length);
        EXPECT_EQ(AskAbout(Convert(folder.Write("untold.mkv", film), KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
                                   FilmAsSource(KMTContainer::Avi)),
                           "stream=r_frame_rate"),
                  expected + "\n0/0");
    }
}

TEST_F(UntidySources, AreFoundBehindJunkAndLargeTags)
{
    // An ID3 size has seven bits in each byte, so 0x60 in the second of four stands for 0x60 <<
    // 14, or 1572864 bytes, just as many as follow. The length of 10 is given because the header
    // holds zeros.
    const std::string junk(4000, '\0'), tag = std::string("ID3\4\0\0\0\x60\0\0", 10) + std::string(0x60 << 14, '\0');
    for (const char* const name : {"a.flac", "a.aac", "a.mp3"})
    {
        const std::string plain = folder.Make(name, "-f lavfi -i sine=d=1");
        for (const std::string& front : {junk, tag, tag + junk})
        {
            SCOPED_TRACE(name + std::to_string(front.size()));
            // The ending is wrong for all three, so neither the name nor the first bytes tell what
            // the file is.
            EXPECT_NEAR(SecondsOfSound(ToWave(folder.Write("wrong_name.wav", front + ReadBytes(plain)))), 1, 0.08);
        }
    }
}

TEST_F(UntidySources, AreResampledHoweverShort)
{
    const std::string source = folder.Make("tiny.wav", "-f lavfi -i aevalsrc=0.5:s=44100 -af atrim=end_sample=16");
    // 16 samples at 44100 Hz are 17.4 at 48000 Hz, so 18 are expected: the last part of one must
    // not be dropped.
    EXPECT_EQ(DecodeSound(Convert(source, KMT_PROFILETYPE_AUDIO_AIFF, {{KMTAudioProperty::SampleRate, 48000}})).size(),
              18u * 4);
    const std::string mp3 = Convert(source, KMT_PROFILETYPE_AUDIO_MP3);
    EXPECT_EQ(AskAbout(mp3, "stream=sample_rate"), "48000");
    // The tolerance of 1 ms is 48 samples and an MP3 frame has 1152, so the filling that the
    // encoder adds has to be cut off again.
    EXPECT_NEAR(SecondsOfSound(ToWave(mp3)), 18 / 48000., 0.001) << "three frames behind a header";
}
} // namespace
