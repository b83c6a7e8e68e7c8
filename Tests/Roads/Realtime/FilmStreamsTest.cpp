// Realtime program streams, transport streams and FLV.
// With sanitizers GCC sees uninitialised members in its own <regex>.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

#include "Support/FlashAndBeep.h"
#include "RealtimeClient.h"

#include <algorithm>
#include <ctime>
#include <regex>

// Puts small made-up films, songs and photos through realtime sessions and judges the bytes that
// come out, partly through a decoded copy and partly through command-line tools. Most tests build
// a source in the fixture's folder, make a profile and call Stream, which starts the session,
// saves the output, notes the session's size estimate and has ffmpeg decode the result. The saved
// file is then opened as a Film, whose pictures, beeps and shape are compared with a table of
// cases. Stream writes to the same path on each call and overwrites the estimate, so a case has to
// look at both before the next one starts.
extern "C"
{
#include <libavutil/intreadwrite.h>
}

namespace
{
// Tests compare these by address, as in test.name == AvcTs. That works because their tables hold
// copies of these very pointers, so a name written out anew in a table might not match.
constexpr const wchar_t *Vcd = KMT_PROFILENAME_VCD_REALTIME, *Svcd = KMT_PROFILENAME_SVCD_REALTIME,
                        *Dvd = KMT_PROFILENAME_DVD_REALTIME, *Mpeg1 = KMT_PROFILENAME_MPEG1_REALTIME,
                        *Mpeg2 = KMT_PROFILENAME_MPEG2_REALTIME, *Mpeg2Ts = KMT_PROFILENAME_MPEG2_TTS_REALTIME,
                        *AvcTs = KMT_PROFILENAME_AVCAAC_TTS_REALTIME, *AacTs = KMT_PROFILENAME_LCAAC_TTS_REALTIME,
                        *Flv = KMT_PROFILENAME_FLV_REALTIME, *Mobile = KMT_PROFILENAME_MPEG4PS_MOBILE_REALTIME;
using Profile = IKMTranscoderProfileRealTime;

struct Values
{
    // The tables fill these by position, so the order here has to stay that of the rows and of
    // ReadValues. A zero stands for a value that isn't given.
    LONG width = 0, height = 0, videoBitrate = 0, audioBitrate = 0;
    double frameRate = 0;
    LONG sampleRate = 0, channels = 0;
    // Compares exactly, the frame rate too: a valid profile has to return the very double that
    // 29.97 is in the table.
    bool operator==(const Values&) const = default;
};

RealtimeProfile MakeProfile(const wchar_t* name, const wchar_t* tvFormat = L"", const Values& values = {})
{
    // All values are written, zeros included, so this replaces whatever numbers a new profile
    // holds. Tests that want a new profile's own settings call NewRealtimeProfile alone.
    const RealtimeProfile profile = NewRealtimeProfile(name);
    profile->SetTvFormat(CComBSTR(tvFormat));
    profile->SetResolutionX(values.width);
    profile->SetResolutionY(values.height);
    profile->SetVideoBitrate(values.videoBitrate);
    profile->SetAudioBitrate(values.audioBitrate);
    profile->SetVideoFrameRate(values.frameRate);
    profile->SetAudioSampleRate(values.sampleRate);
    profile->SetChannels(values.channels);
    return profile;
}

Values ReadValues(const RealtimeProfile& profile)
{
    // Follows the order of the members of Values. Several neighbours share a type, so a swap would
    // compile and show up as wrong numbers.
    return {Get(profile, &Profile::GetResolutionX),    Get(profile, &Profile::GetResolutionY),
            Get(profile, &Profile::GetVideoBitrate),   Get(profile, &Profile::GetAudioBitrate),
            Get(profile, &Profile::GetVideoFrameRate), Get(profile, &Profile::GetAudioSampleRate),
            Get(profile, &Profile::GetChannels)};
}

// All numbers that follow a pattern.
std::vector<int> FindNumbers(const std::string& text, const char* pattern)
{
    std::vector<int> numbers;
    const std::regex expression(pattern);
    // The pattern needs a first group that matches decimal digits, as std::stoi throws on anything
    // else. No match gives an empty list, which differs from the one-element lists that callers
    // expect, so a tool that fails to report fails the test.
    for (std::sregex_iterator match(text.begin(), text.end(), expression), end; match != end; ++match)
        numbers.push_back(std::stoi((*match)[1]));
    return numbers;
}

struct FilmStreams : testing::Test
{
    // The whole stream as a file, which has been decoded from a pipe without a complaint.
    std::string Stream(const std::string& source, IKMTranscoderProfile* profile)
    {
        // The checks here are EXPECT and not ASSERT because an ASSERT can't leave a function that
        // returns a value. After a failed start the caller still gets a path, but no file is
        // there.
        Viewer viewer = client.Start(client.Describe(source), profile);
        EXPECT_EQ(viewer.result, S_OK);
        const std::string path = folder.Path("stream");
        // Without this, a session that doesn't start would leave the stream of the case before it,
        // and the caller would judge that one.
        std::filesystem::remove(path);
        if (!viewer.stream)
            return path;
        viewer.Save(path);
        estimate = viewer.Estimate();
        // The times are judged in the file. In a pipe the tool guesses them wrongly where the first pack holds several
        // pictures, also in streams of its own.
        EXPECT_EQ(RunTool("cat " + path + " | ffmpeg -v error -i - -fps_mode cfr -f null -"), "");
        // ffmpeg with -v error prints nothing but errors, so an empty answer means that it read
        // and decoded the file to its end without one.
        EXPECT_EQ(RunTool("ffmpeg -nostdin -v error -i " + path + " -f null -"), "");
        return path;
    }
    std::string MakeFilm(const std::string& arguments = "")
    {
        // The arguments come after the codecs and so can override them or add output options, such
        // as -an for no sound. Each call uses the same file name.
        return folder.Make("film.mkv", std::string(TestPicture) + Sound + "-c:v libx264 -c:a flac " + arguments);
    }
    std::string MakeNoise(const char* size, int seconds)
    {
        // Noise that changes from picture to picture can hardly be predicted from the one before,
        // so encoders need the bitrate that they are given. Plain test pictures would stay far
        // below it and say little about rates and sizes.
        return folder.Make("noise.mkv", FormatNarrow("-f lavfi -i testsrc2=s=%s:d=%d,noise=c0s=20:c0f=t -f lavfi -i "
                                                     "anoisesrc=d=%d -ac 2 -c:v mpeg4 -q:v 3 -c:a flac",
                                                     size, seconds, seconds));
    }

    MediaFolder folder;
    RealtimeClient client;
    // What the session of the last Stream call expected its size to be. It stays at the old value
    // when a start fails.
    LONGLONG estimate = 0;
};
} // namespace

TEST_F(FilmStreams, ProfilesAreFittedToTheirNameAndTvFormat)
{
    // One description of the source serves all rows, since the fitting is asked about the profile
    // and doesn't start a session.
    const auto source = client.Describe(MakeFilm());
    const struct
    {
        // A row gives a profile, whether it is accepted unchanged, and what MakeValid turns it
        // into. Accepted doesn't mean complete: DVD with NTSC may leave out the frame rate and
        // sample rate, which become 29.97 and 48000, but not the channels. Out of range values go
        // to the nearest limit, as 4000x8 becomes 2048x16, whereas 640x0 lacks a side and becomes
        // 96x80.
        const wchar_t *name, *tvFormat;
        Values given;
        bool isAccepted; // as it is
        Values valid;
    } cases[] = {
        {Vcd, L"", {0, 0, 2000000}, false, {352, 288, 1150000, 224000, 25, 44100, 2}},
        {Svcd, L"", {0, 0, 1, 0, 0, 48000}, false, {480, 576, 100000, 192000, 25, 0, 2}},
        {Dvd, L"NTSC", {720, 480, 6000000, 192000, 0, 0, 2}, true, {720, 480, 6000000, 192000, 29.97, 48000, 2}},
        {Dvd, L"NTSC", {720, 480, 6000000, 192000, 0, 0, 0}, false, {720, 480, 6000000, 192000, 29.97, 48000, 2}},
        {Dvd, L"NTSC", {704, 480, 6000000, 192000, 0, 0, 2}, false, {720, 480, 6000000, 192000, 29.97, 48000, 2}},
        {Dvd, L"NTSC_I", {720, 480, 6000000, 192000, 0, 0, 2}, false, {720, 480, 6000000, 192000, 0, 0, 2}},
        {Mpeg2, L"", {640, 0, 0, 0, 50}, false, {96, 80, 5000000, 192000, 50, 48000, 2}},
        {Mpeg2Ts, L"PAL", {4000, 8, -1, 999999}, false, {2048, 16, 300000, 640000, 25, 48000, 2}},
        {Mobile, L"", {0, 0, 0, 0, 30, 44100, 1}, false, {160, 112, 150000, 64000, 15, 0, 2}},
        {Mobile, L"PAL", {160, 112, 50000, 96000, 12}, true, {160, 112, 50000, 96000, 12, 0, 2}},
        {Mobile, L"NTSC_I", {160, 112, 50000, 96000}, false, {160, 112, 50000, 96000}},
        {Flv, L"", {1, 2, 3, 4, 5, 6, 7}, true, {1, 2, 3, 4, 5, 6, 7}},
    };
    for (const auto& test : cases)
    {
        // The row's index, for the message of a failure. It needs test to be a reference into the
        // array; a copy would have an unrelated address.
        SCOPED_TRACE(&test - cases);
        const RealtimeProfile profile = MakeProfile(test.name, test.tvFormat, test.given);
        EXPECT_EQ(client.Accepts(source, profile), test.isAccepted);
        const RealtimeProfile valid = client.MakeValid(source, profile);
        // ReadValues calls through the profile, so the test has to stop here if there is none.
        ASSERT_TRUE(valid);
        EXPECT_EQ(ReadValues(valid), test.valid);
    }
    // These can't be started, although the rows above show that the first of them can be checked
    // and fitted.
    for (const wchar_t* name : {Mobile, KMT_PROFILENAME_MPEG4PS_PORTABLE_REALTIME, KMT_PROFILENAME_MPEG4PS_REALTIME})
        EXPECT_EQ(client.Start(source, NewRealtimeProfile(name)).result, E_NOTIMPL);
    const std::string song = folder.Make("song.flac", Sound);
    // DVD and FLV both need pictures, and a song has none.
    EXPECT_EQ(client.Start(song, Dvd).result, E_FAIL);
    EXPECT_EQ(client.Start(song, Flv).result, E_FAIL);
    // FLV also refuses a film without sound, with another error than for missing pictures. Mpeg2
    // and AvcTs do play such a film, which SourcesOfOtherShapes shows.
    EXPECT_EQ(client.Start(MakeFilm("-an"), Flv).result, E_INVALIDARG);
}

TEST_F(FilmStreams, EveryNamePlaysInStepAsItsProfileSays)
{
    // At 96x80 an aspect of 4:3 means pixels that aren't square, so a stream that loses the aspect
    // would be found out below.
    const std::string source = MakeFilm("-aspect 4:3");
    const struct
    {
        const wchar_t *name, *tvFormat;
        Values given;
        const char* codecs;
        int width, height;
        double rate;
        int sampleRate;
        // Rows that leave this out ask for a constant bitrate. It is the inverse of the property
        // that the loop sets.
        bool isVariable = false;
    } cases[] = {
        {Vcd, L"", {}, "mpeg1video mp2", 352, 288, 25, 44100},
        {Vcd, L"NTSC", {}, "mpeg1video mp2", 352, 240, 29.97, 44100, true},
        {Svcd, L"", {}, "mpeg2video mp2", 480, 576, 25, 44100},
        {Svcd, L"NTSC", {0, 0, 2550000}, "mpeg2video mp2", 480, 480, 29.97, 44100, true},
        {Dvd, L"", {}, "mpeg2video mp2", 720, 576, 25, 48000},
        {Dvd, L"NTSC", {0, 0, 10000000}, "mpeg2video mp2", 720, 480, 29.97, 48000},
        {Mpeg1, L"", {}, "mpeg1video mp2", 96, 80, 25, 44100},
        {Mpeg1, L"PAL", {400, 300, 3000000}, "mpeg1video mp2", 400, 300, 25, 44100, true},
        {Mpeg2, L"", {}, "mpeg2video mp2", 96, 80, 25, 48000},
        {Mpeg2, L"NTSC_I", {}, "mpeg2video mp2", 720, 480, 29.97, 48000, true},
        {Mpeg2Ts, L"", {}, "mpeg2video mp2", 96, 80, 25, 48000},
        {Mpeg2Ts, L"", {48, 32}, "mpeg2video mp2", 48, 32, 25, 48000},
        {Mpeg2Ts, L"", {16, 16}, "mpeg2video mp2", 16, 16, 25, 48000},
        {Mpeg2Ts, L"", {161, 121, 500000, 640000, 50}, "mpeg2video mp2", 160, 120, 50, 48000, true},
        {AvcTs, L"", {}, "h264 aac", 96, 80, 25, 48000},
        {AvcTs, L"NTSC", {160, 120, 300000}, "h264 aac", 160, 120, 29.97, 48000, true},
        {Flv, L"", {}, "mp3 flv1", 96, 80, 25, 44100},
        {Flv, L"", {160, 120, 300000, 64000, 50, 32000, 1}, "mp3 flv1", 160, 120, 50, 44100},
    };
    for (const auto& test : cases)
    {
        SCOPED_TRACE(&test - cases);
        // An empty set of values leaves size and rates to the transcoder. Given ones may still be
        // changed: 161x121 comes out as 160x120, and FLV sound asked for at 32000 plays at 44100.
        const RealtimeProfile profile = MakeProfile(test.name, test.tvFormat, test.given);
        profile->SetUseConstantBitrate(test.isVariable ? VARIANT_FALSE : VARIANT_TRUE);
        const std::string path = Stream(source, profile);
        const Film film(path);
        // The lines below use the first picture and the first sound track, so both have to exist.
        ASSERT_FALSE(film.pictures.empty() || film.sounds.empty());
        EXPECT_EQ(film.codecs, test.codecs);
        EXPECT_EQ(std::pair(film.pictures[0].width, film.pictures[0].height), std::pair(test.width, test.height));
        // The film lasts 1.6 s, which is 40 pictures at 25 a second, about 48 at 29.97 and 80 at
        // 50. The tolerance lets one be missing or extra at an end.
        EXPECT_NEAR(static_cast<double>(film.pictures.size()), 1.6 * test.rate, 1.1);
        EXPECT_EQ(film.sounds.begin()->second.rate, test.sampleRate);
        EXPECT_EQ(film.beeps.size(), 1u);
        ExpectInStep(film);
        // What is shown has the source's shape, between bars where the stream can't say its aspect.
        const RECT shown = FindBright(film.pictures[static_cast<size_t>(0.46 * test.rate)]);
        // The aspect belongs to the whole picture, bars included, so it is scaled by the share of
        // the width and height that is bright. For example, 96x80 with square pixels has an aspect
        // of 1.2; if 96x72 of it is bright, 1.2 * 80 / 72 gives 4:3.
        EXPECT_NEAR(film.aspect * (shown.right - shown.left) / test.width * test.height / (shown.bottom - shown.top),
                    4.0 / 3, 0.06);
        if (test.name == AvcTs) // some players go by the rate in the pictures' own header
        {
            const std::string bare = folder.Path("bare.h264");
            // Copying the pictures out of the transport stream takes away the container's times,
            // so that these can't answer for the header.
            RunTool("ffmpeg -nostdin -v error -y -i " + path + " -map 0:v -c copy " + bare);
            EXPECT_EQ(AskAbout(bare, "stream=r_frame_rate"), test.rate == 25 ? "25/1" : "30000/1001");
        }
        // With -s mpeg2dec expects a program stream, which rules out the transport streams and
        // FLV. It is a second decoder beside ffmpeg and has to find the same number of pictures.
        if (test.name != Mpeg2Ts && test.name != AvcTs && test.name != Flv)
        {
            EXPECT_EQ(FindNumbers(RunTool("mpeg2dec -s -o null " + path), "(\\d+) frames decoded"),
                      std::vector{static_cast<int>(film.pictures.size())});
        }
    }
}

TEST_F(FilmStreams, DiscsTellOnlyTheShapesThatTheyHave)
{
    const struct
    {
        const wchar_t* name;
        // The aspect of the source, and the one that the stream's header has to give. They may
        // differ because bars make up for the rest.
        double given, told;
    } cases[] = {{Vcd, 16.0 / 9, 4.0 / 3},
                 {Svcd, 2.35, 16.0 / 9},
                 {Dvd, 1.25, 4.0 / 3}, // square pixels in its size
                 {Dvd, 1.85, 16.0 / 9}};
    for (const auto& test : cases)
    {
        SCOPED_TRACE(&test - cases);
        const Film film(Stream(MakeFilm(FormatNarrow("-aspect %g", test.given)), NewRealtimeProfile(test.name)));
        // 1.6 s at 25 pictures a second. The exact count also makes sure that picture 11 below
        // exists.
        ASSERT_EQ(film.pictures.size(), 40u);
        EXPECT_NEAR(film.aspect, test.told, 0.02);
        const Picture& picture = film.pictures[11];
        const RECT shown = FindBright(picture);
        // The same sum as in the test above. A 16:9 film on a 352x288 Video CD should fill
        // 352x216, and 4/3 * 288 / 216 is 16/9 again. The tolerance is wider here, as the bars can
        // only begin at whole lines.
        EXPECT_NEAR(film.aspect * (shown.right - shown.left) / picture.width * picture.height /
                        (shown.bottom - shown.top),
                    test.given, 0.08);
    }
}

TEST_F(FilmStreams, SourcesOfOtherShapes)
{
    // The temporary stream is closed at the end of the statement, so the text is on disk before
    // ffmpeg is run on it.
    std::ofstream(folder.Path("text.srt")) << "1\n00:00:00,600 --> 00:00:01,000\nA word\n";
    const struct
    {
        std::string arguments;
        // How many tracks with beeps the source and the result have. In the row with two tracks
        // the first is silent and the second beeps, so the result has to carry the second to pass.
        size_t sounds = 1;
    } cases[] = {
        {"-vf fps=15"},
        {"-vf fps=60"},
        {"-af 'pan=5.1|FL=c0|FR=c0|FC=c0'"},
        {"-an", 0},
        {"-output_ts_offset 100"},
        {"-f lavfi -i anullsrc=d=1.6 -map 0 -map 2 -map 1 -c:a:0 dca -strict -2 -c:a:1 ac3"},
        {"-c:a dca -strict -2"},
        {"-i " + folder.Path("text.srt") + " -map 2 -map 0 -map 1 -map 2"},
    };
    for (const auto& test : cases)
    {
        const std::string source = folder.Make("film.mkv", std::string(TestPicture) + Sound + test.arguments);
        const Film original(source);
        ASSERT_EQ(original.beeps.size(), test.sounds);
        for (const wchar_t* name : {Mpeg2, AvcTs})
        {
            SCOPED_TRACE(test.arguments + Utf8FromWide(name));
            const Film film(Stream(source, NewRealtimeProfile(name)));
            ASSERT_EQ(film.beeps.size(), test.sounds);
            ASSERT_EQ(film.Flashes().size(), 2u);
            // From the first picture to the start of the last, which is 1.6 s less one picture of
            // 0.04 s. It holds for sources of 15 and 60 pictures a second and for one whose times
            // begin at 100 s.
            EXPECT_NEAR(film.pictures.back().time - film.pictures[0].time, 1.56, 0.06);
            if (test.sounds)
            {
                // Compares the distance between the last beep and the second flash with that in
                // the source, not with zero. Whatever shift the source's own encoders caused is in
                // both and cancels out.
                EXPECT_NEAR(film.beeps.begin()->second.back() - film.Flashes()[1],
                            original.beeps.rbegin()->second.back() - original.Flashes()[1], 0.022);
            }
        }
    }
}

TEST_F(FilmStreams, FieldsStayUnlessTheProfileDeinterlaces)
{
    // Each picture holds two fields from different moments, the top one first, so a moving bar
    // stands at two places in it.
    const std::string source = folder.Make("fields.mkv", "-f lavfi -i sine=d=0.6 " + MovingFields("tff"));
    const struct
    {
        const wchar_t *name, *flag; // null: that of a new profile
        VARIANT_BOOL deinterlaces;
        // Fields survive only in the first row, where the flag is None and the profile's switch is
        // off. The switch wins over None, and a new profile's own flag deinterlaces even with the
        // switch off.
        bool keepsFields;
    } cases[] = {{Mpeg2, L"None", VARIANT_FALSE, true},
                 {Mpeg2, L"None", VARIANT_TRUE, false},
                 {Mpeg2, nullptr, VARIANT_FALSE, false},
                 {AvcTs, nullptr, VARIANT_FALSE, false},
                 {Flv, nullptr, VARIANT_FALSE, false}};
    for (const auto& test : cases)
    {
        SCOPED_TRACE(&test - cases);
        const RealtimeProfile profile = NewRealtimeProfile(test.name);
        if (test.flag)
            TypedProfiles::Extension<IKMTranscoderProfileExtensionVideo>(profile, KMT_PROFILEEXTENSION_VIDEO)
                ->SetDeinterlaceFlag(CComBSTR(test.flag));
        profile->SetVideoDeinterlace(test.deinterlaces);
        const Film film(Stream(source, profile));
        // 0.6 s at 25 pictures a second: deinterlacing must not turn each field into a picture of
        // its own, which would give 30.
        ASSERT_EQ(film.pictures.size(), 15u);
        EXPECT_EQ(film.pictures[5].isInterlaced, test.keepsFields);
        // Looks for the bar in either field. Kept fields show it 4 apart, and a deinterlaced
        // picture has it at one place.
        EXPECT_EQ(FindBar(film.pictures[5], 1) - FindBar(film.pictures[5], 0), test.keepsFields ? 4 : 0);
    }
}

TEST_F(FilmStreams, VariableBitratesKeepToTheirDiscs)
{
    // One second, so that the number of pictures at the end equals the frame rate.
    const std::string source = MakeNoise("352x288", 1);
    for (const auto& [name, tvFormat, peak, discRate] : {std::tuple{Vcd, L"PAL", 1'150'000, 1'411'200},
                                                         {Svcd, L"PAL", 2'508'000, 2'788'800},
                                                         {Dvd, L"NTSC", 7'768'224, 10'080'000}})
    {
        SCOPED_TRACE(Utf8FromWide(name));
        const RealtimeProfile profile = MakeProfile(name, tvFormat);
        profile->SetUseConstantBitrate(VARIANT_FALSE);
        const std::string path = Stream(source, profile), bytes = RunTool("cat " + path);
        // Reads four bytes as a big-endian number, shifts the field down to bit 0 and masks off
        // what lies before it. A peak of 1150000 is stored as 2875.
        const auto readRate = [&](size_t at, int shift, uint32_t mask) { // headers count in 400 bit/s
            return (AV_RB32(bytes.data() + at) >> shift & mask) * 400.0;
        };
        // The sequence header starts with its four-byte code, three bytes of size and one of
        // aspect and frame rate, so the 18 bits of bitrate begin at byte 8, and 32 - 18 = 14 bits
        // follow them. The code holds zeros, hence the explicit length of 4. The DVD's 7768224 is
        // no multiple of 400, which the tolerance allows for.
        EXPECT_NEAR(readRate(bytes.find(std::string("\0\0\1\xB3", 4)) + 8, 14, 0x3FFFF), peak, 400);
        // The multiplex rate has 22 bits in both kinds of pack header but another place. In
        // MPEG-1, which Video CDs use, it ends one marker bit before the end of byte 11; in MPEG-2
        // it begins at byte 10.
        EXPECT_EQ(name == Vcd ? readRate(8, 1, 0x3FFFFF) : readRate(10, 10, 0x3FFFFF), discRate); // of the first pack
        EXPECT_NEAR(static_cast<double>(Film(path).pictures.size()), name == Dvd ? 30 : 25, 1);
    }
}

TEST_F(FilmStreams, APhotoIsShownUprightForASecond)
{
    // Blue with a red quarter at the top left. The place of the red tells a turned picture from a
    // mirrored one.
    const std::string picture = "-f lavfi -i color=0x204060:s=96x64,drawbox=w=48:h=32:c=red:t=fill -frames:v 1 ";
    // Drops the first two bytes of the JPEG, its start marker, because the tag put before the rest
    // brings its own.
    const std::string jpeg = folder.Make("photo.jpg", picture), pixels = RunTool("tail -c +3 " + jpeg);
    // Exif with one entry: orientation 6, to be turned clockwise.
    constexpr char exif[] = "\xFF\xD8\xFF\xE1\0\x22"
                            "Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0";
    // The explicit length keeps the zeros inside the tag, and the - 1 leaves out the one that ends
    // the literal.
    std::string tag(exif, sizeof exif - 1);
    const std::string turned = folder.Write("turned.jpg", tag + pixels);
    // The orientation is the last byte of value 6 in the tag. The first file has to be written
    // before this changes it.
    tag[tag.rfind('\6')] = 5; // mirrored, too
    const std::string mirrored = folder.Write("mirrored.jpg", tag + pixels);
    for (const std::string& path :
         {jpeg, turned, mirrored, folder.Make("photo.png", picture + "-vf format=rgba,scale=97:65")})
    {
        SCOPED_TRACE(path);
        // Both orientations swap the sides, so 96x64 becomes 64x96 and the profile asks for that
        // size.
        const bool isUpright = path == turned || path == mirrored;
        Viewer viewer =
            client.Start(client.Describe(path), MakeProfile(Mpeg2, L"", isUpright ? Values{64, 96} : Values{}));
        ASSERT_EQ(viewer.result, S_OK);
        EXPECT_EQ(viewer.Duration(), 1000);
        const Film film(viewer.Save(folder.Path("stream")));
        ASSERT_EQ(film.pictures.size(), 25u);
        // Turned clockwise, the red quarter moves from the top left to the top right. With
        // orientation 5 the picture is flipped about its diagonal, which leaves that corner in
        // place. The last picture is taken to see that the photo stands until the end.
        ExpectColor(film.pictures.back().At(path == turned ? 0.75 : 0.25, 0.25), Red);
        ExpectColor(film.pictures.back().At(0.75, 0.75), Blue);
        // The session can go back after it has been read to its end. From 400 ms on, 600 ms
        // remain, which are 15 pictures.
        ASSERT_EQ(viewer.session->SetCurrentPosition(400), S_OK);
        EXPECT_EQ(Film(viewer.Save(folder.Path("stream"))).pictures.size(), 15u);
    }
}

// Players take other colours for granted in large pictures than in small ones.
TEST_F(FilmStreams, OfLargePhotosKeepTheirColours)
{
    // Pure green shows a mix-up of the colour rules clearly. DVD brings the wide photo down to a
    // small picture, so there the colours have to be converted as well as the size.
    const std::string green = "-f lavfi -i color=lime:s=1280x160,format=rgb24 -frames:v 1 ";
    for (const auto& [path, name] : {std::pair(folder.Make("a.png", green), Dvd),
                                     {folder.Make("a.bmp", green), Mpeg2},
                                     {folder.Make("a.jpg", green + "-pix_fmt yuvj444p -q:v 1"), Mpeg2}})
    {
        SCOPED_TRACE(path);
        const Film film(Stream(path, MakeProfile(name, L"")));
        ASSERT_FALSE(film.pictures.empty());
        // The middle is inside the photo even where bars above and below fill up the shape.
        const std::array<int, 3> color = film.pictures[0].At(0.5, 0.5);
        for (size_t i = 0; i < 3; ++i)
            EXPECT_NEAR(color[i], i == 1 ? 255 : 0, 3) << "channel " << i;
    }
}

TEST_F(FilmStreams, OfADamagedPhotoMostMustBeThere)
{
    const std::string photo = folder.Make("photo.jpg", "-f lavfi -i testsrc2=s=320x240 -frames:v 1");
    const std::string bytes = ReadBytes(photo), cut = folder.Path("cut.jpg");
    for (const auto& [percent, isShown] : {std::pair{90, true}, {30, false}})
    {
        // Opening the file anew empties it, and the temporary closes it before the session starts.
        // The result of the start has to tell already, without anything being read.
        std::ofstream(cut, std::ios::binary) << bytes.substr(0, bytes.size() * percent / 100);
        EXPECT_EQ(SUCCEEDED(client.Start(cut, Mpeg2).result), isShown) << percent;
    }
}

TEST_F(FilmStreams, TransportStreamsKeepTheirNorms)
{
    // The three have different file names, so all of them exist while the rows are run.
    const std::string film = MakeFilm(), noise = MakeNoise("320x240", 2), song = folder.Make("song.flac", Sound);
    const struct
    {
        const wchar_t* name;
        Values given;
        // The stream types from the program's table, in the order in which tsinfo lists them: 2
        // and 3 are MPEG-2 video and MPEG-1 sound, 27 and 15 are H.264 and AAC.
        std::vector<int> types;
        std::string source;
    } cases[] = {
        {Mpeg2Ts, {}, {2, 3}, film},
        {AvcTs, {}, {27, 15}, film},
        {AvcTs, {}, {27, 15}, noise}, // takes all of its bitrate
        {AvcTs, {.frameRate = 5}, {27, 15}, film},
        {AacTs, {}, {15}, song},
        {AacTs, {.sampleRate = 8000}, {15}, song},
    };
    for (const auto& test : cases)
    {
        // Plain packets have 188 bytes. Those of 192 have a time stamp of four bytes in front.
        for (const size_t size : {188, 192})
        {
            SCOPED_TRACE(testing::Message() << &test - cases << " " << size);
            const RealtimeProfile profile = MakeProfile(test.name, L"", test.given);
            TypedProfiles::Extension<IKMTranscoderProfileExtensionTsMuxer>(profile, KMT_PROFILEEXTENSION_TSMUXER)
                ->SetTTSMode(size == 192 ? VARIANT_TRUE : VARIANT_FALSE);
            const std::string bytes = ReadBytes(Stream(test.source, profile));
            ASSERT_EQ(bytes.size() % size, 0u);
            std::string packets;
            for (size_t at = 0; at < bytes.size(); at += size)
            {
                // The sync byte stands at offset 0 or 4 of a packet, after the time stamp if there
                // is one.
                ASSERT_EQ(bytes[at + size - 188], 0x47);
                // Strings compare as unsigned bytes, so for big-endian stamps this is a comparison
                // of numbers: each has to be greater than the one before. The first packet has no
                // predecessor and is left out.
                ASSERT_TRUE(size == 188 || at == 0 || bytes.compare(at, 4, bytes, at - size, 4) > 0) << at;
                packets.append(bytes, at + size - 188, 188);
            }
            const std::string path = folder.Path("plain.ts");
            // The tools get plain packets in either case, so the same checks serve both sizes.
            std::ofstream(path, std::ios::binary) << packets;
            EXPECT_EQ(FindNumbers(RunTool("tsinfo " + path), "Stream type \\w\\w \\( *(\\d+)\\)"), test.types);
            const std::string report = RunTool("tsreport -b " + path);
            EXPECT_EQ(FindNumbers(report, "Bad \\(>\\.1s\\) gaps: (\\d+)"), std::vector{0}) << report;
            EXPECT_EQ(report.find("###"), report.npos) << report; // data that come after their time
            if (test.name != AvcTs)
                continue;
            // Prints the headers of the H.264 stream and counts the parameter sets. The sed part
            // drops what is printed before the first packet, which would otherwise count too.
            const std::string trace = RunTool("ffmpeg -nostdin -i " + path +
                                              " -an -c copy -bsf:v trace_headers -f null - 2>&1 | sed -n "
                                              "'/Packet:/,$p' | grep -c 'Sequence Parameter Set'");
            EXPECT_EQ(std::stoi(trace), std::ranges::count(Film(path).pictures, 'I', &Picture::type));
        }
    }
}

// Players guess from the header how long a picture stands, and from that where a new recording begins.
TEST_F(FilmStreams, SlowOnesKeepTheirTimeInOtherPrograms)
{
    // Long and uneven gaps. The third keeps pictures 0, 8, 19, 27 and so on, 8 and 11 s apart in
    // turn; in the fourth the first picture stands for 601 / 25 = 24 s.
    for (const char* const pictures :
         {"r=1:d=30", "r=1/12:d=36", "r=1:d=30,select='not(mod(n,19))+not(mod(n-8,19))'",
          "r=25:d=30,select='eq(n,0)+gt(n,600)'", "r=25:d=30,select='lt(n,50)+eq(n,333)+gt(n,700)'"})
    {
        SCOPED_TRACE(pictures);
        // With vfr ffmpeg leaves the gaps as they are; at a constant rate it would fill them with
        // copies.
        const std::string source = folder.Make(
            "slow.mp4",
            FormatNarrow("-f lavfi -i \"testsrc2=s=64x48:%s\" -f lavfi -i sine=d=30 -fps_mode vfr", pictures));
        const std::string stream = Stream(source, MakeProfile(AvcTs)),
                          again = folder.Make("again.mp4", "-i " + stream + " -c:v mpeg4");
        // The rewritten file lasts as long as ffmpeg takes the stream to last. In the row of 36 s
        // three pictures stand 12 s each and outlast the sound of 30 s.
        EXPECT_NEAR(std::stod(AskAbout(again, "format=duration")), std::strstr(pictures, "d=36") ? 36 : 30, 0.6);
    }
}

// A picture that stands for minutes is many pictures, which nobody waits for.
TEST_F(FilmStreams, SongsWithACoverBeginAtOnce)
{
    // The video is a single picture, 0.04 s at 25 a second, under 4 or 240 s of sound.
    const std::string picture = "-f lavfi -i testsrc2=s=1920x1080:d=0.04 -f lavfi -i sine=d=",
                      brief = folder.Make("brief.mp4", picture + "4"), song = folder.Make("song.mp4", picture + "240");
    for (const wchar_t* const name : {AvcTs, Flv})
    {
        const auto begin = [&](const std::string& source) {
            // std::clock counts the processor time of this process, so time spent waiting or on
            // other programs' work doesn't count. The viewer is a temporary and gone before the
            // second reading.
            const std::clock_t before = std::clock();
            EXPECT_EQ(client.Start(source, name).Read(1000).size(), 1000u);
            return std::clock() - before;
        };
        const std::clock_t usual = begin(brief);
        // The short song is the measure, which makes the limit independent of the machine. The
        // long one lasts 60 times as long, so encoding its cover to the end first would go far
        // beyond 3 times.
        EXPECT_LT(begin(song), 3 * usual);
    }
}

TEST_F(FilmStreams, TheSizeIsNearTheEstimate)
{
    const std::string noise = MakeNoise("352x288", 6);
    // A bitrate of 0 leaves the choice to the transcoder. The last two rows see whether the
    // estimate also holds with a variable one.
    for (const auto& [name, bitrate, isConstant] : {std::tuple{Vcd, 0, true},
                                                    {Svcd, 0, true},
                                                    {Dvd, 0, true},
                                                    {Mpeg1, 0, true},
                                                    {Mpeg2, 0, true},
                                                    {Mpeg2Ts, 0, true},
                                                    {AvcTs, 0, true},
                                                    {Flv, 2000000, true},
                                                    {Mpeg2, 1500000, false},
                                                    {AvcTs, 1000000, false}})
    {
        SCOPED_TRACE(Utf8FromWide(name));
        const RealtimeProfile profile = MakeProfile(name, L"", {0, 0, bitrate, bitrate ? 128000 : 0});
        profile->SetUseConstantBitrate(isConstant ? VARIANT_TRUE : VARIANT_FALSE);
        // Stream has to run in a statement of its own, since it sets the estimate that the next
        // line divides by.
        const auto size = static_cast<double>(std::filesystem::file_size(Stream(noise, profile)));
        // For Mpeg2 at 1500000 with sound of 128000, 6 s make about 1.22 MB before the container's
        // share. The estimate may be off by a fifth.
        EXPECT_NEAR(size / static_cast<double>(estimate), 1, 0.2);
    }
    // The same for sound alone, with noise so that the encoder needs its bitrate.
    const std::string song = folder.Make("noise.flac", "-f lavfi -i anoisesrc=d=30 -ac 2");
    const auto size = static_cast<double>(std::filesystem::file_size(Stream(song, NewRealtimeProfile(AacTs))));
    EXPECT_NEAR(size / static_cast<double>(estimate), 1, 0.25);
}
