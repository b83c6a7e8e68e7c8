// The streams of sound, and of Windows Media: what a profile becomes, and what comes out.
#include "Support/FlashAndBeep.h"
#include "RealtimeClient.h"

namespace
{
using RealTime = IKMTranscoderProfileRealTime;
constexpr const wchar_t *Lc = KMT_PROFILENAME_LCAAC_REALTIME, *He = KMT_PROFILENAME_HEAAC_REALTIME,
                        *He2 = KMT_PROFILENAME_HEAACV2_REALTIME, *Mp3 = KMT_PROFILENAME_MP3_REALTIME,
                        *Lpcm = KMT_PROFILENAME_LPCM_REALTIME, *Wave = KMT_PROFILENAME_PCMWAVE_REALTIME,
                        *Wma = KMT_PROFILENAME_WMA_REALTIME, *Wmv = KMT_PROFILENAME_WMV_REALTIME,
                        *LcTs = KMT_PROFILENAME_LCAAC_TTS_REALTIME;

struct Values
{
    LONG bitrate = 0, rate = 0, channels = 0;
    bool operator==(const Values&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const Values& values)
    {
        return out << values.bitrate << " bit/s, " << values.rate << " Hz, " << values.channels << " channels";
    }
};
RealtimeProfile SoundProfile(const wchar_t* name, const Values& values)
{
    const RealtimeProfile profile = NewRealtimeProfile(name);
    profile->SetAudioBitrate(values.bitrate);
    profile->SetAudioSampleRate(values.rate);
    profile->SetChannels(values.channels);
    return profile;
}
Values ValuesOf(const RealtimeProfile& profile)
{
    return {Get(profile, &RealTime::GetAudioBitrate), Get(profile, &RealTime::GetAudioSampleRate),
            Get(profile, &RealTime::GetChannels)};
}

std::string Noise(const char* seconds)
{
    return FormatNarrow("-f lavfi -i \"aevalsrc=0.6*random(0)-0.3|0.5*random(1)*random(1)-0.1:s=44100:d=%s\" "
                        "-sample_fmt s16",
                        seconds);
}

// The size of the sound, as the header of a Wave stream tells it.
uint32_t GetPromised(const std::string& wave)
{
    uint32_t size = 0;
    wave.copy(reinterpret_cast<char*>(&size), sizeof size, 40);
    return size;
}

struct SoundStreams : testing::Test
{
    MediaFolder folder;
    RealtimeClient client;
};
} // namespace

TEST_F(SoundStreams, ProfilesAreMadeValidInACopy)
{
    const struct
    {
        const wchar_t* name;
        Values given, valid;
        bool isAccepted; // as it is given
    } cases[] = {
        {Lc, {}, {128000}, false},
        {Lc, {300000, 48000, 1}, {256000, 48000, 1}, false},
        {Lc, {64000}, {64000}, true},
        {He, {}, {96000}, false},
        {He2, {20000}, {32000}, false},
        {LcTs, {}, {128000}, true},
        {LcTs, {1}, {64000}, true},
        {Mp3, {}, {192000, 44100, 2}, false},
        {Mp3, {128000, 0, 1}, {128000, 44100, 2}, true},
        {Mp3, {130000, 46000}, {128000, 48000, 2}, false},
        {Mp3, {400000, 40000}, {320000, 44100, 2}, false},
        {Mp3, {32000, 22050}, {32000, 32000, 2}, false},
        {Mp3, {-5, 48000}, {32000, 48000, 2}, false},
        {Lpcm, {}, {1411200, 44100, 2}, true},
        {Lpcm, {0, 48000, 1}, {768000, 48000, 1}, true},
        {Lpcm, {0, 22050, 2}, {1411200, 44100, 2}, false},
        {Lpcm, {0, 44100, 3}, {1411200, 44100, 2}, false},
        {Wave, {0, 22050}, {705600, 22050, 2}, true},
        {Wave, {0, 4000}, {256000, 8000, 2}, false},
        {Wave, {0, 96000}, {1536000, 48000, 2}, false},
        {Wave, {0, 0, 6}, {1411200, 44100, 2}, false},
        {Wma, {0, 48000, 6}, {216000}, true},
        {Wma, {500000}, {384000}, true},
        {Wma, {1}, {48000}, true},
    };
    const auto song = client.Describe(folder.Make("song.flac", Sound));
    for (const auto& [name, given, valid, isAccepted] : cases)
    {
        SCOPED_TRACE(testing::Message() << Utf8FromWide(name) << given);
        const RealtimeProfile profile = SoundProfile(name, given), copy = client.MakeValid(song, profile);
        ASSERT_TRUE(copy);
        EXPECT_EQ(ValuesOf(copy), valid);
        EXPECT_EQ(ValuesOf(profile), given);
        EXPECT_EQ(client.Accepts(song, profile), isAccepted);
        EXPECT_TRUE(client.Accepts(song, copy));
    }
}

TEST_F(SoundStreams, EachNameDecodesFromAPipeInItsFormat)
{
    const struct
    {
        const wchar_t* name;
        Values given;
        const char* format;
        double bitrate; // with the container's share
    } cases[] = {
        {Lc, {}, "aac,44100,2", 128000},          {Lc, {192000, 48000}, "aac,48000,2", 192000},
        {He, {}, "aac,44100,2", 96000},           {He, {64000, 32000}, "aac,32000,2", 64000},
        {He2, {}, "aac,44100,2", 64000},          {He2, {40000, 22050}, "aac,22050,2", 40000},
        {Mp3, {}, "mp3,44100,2", 192000},         {Mp3, {96000, 32000}, "mp3,32000,2", 96000},
        {Wave, {}, "pcm_s16le,44100,2", 1411200}, {Wave, {0, 22050}, "pcm_s16le,22050,2", 705600},
        {Wma, {}, "wmav2,44100,2", 216000},       {Wma, {64000}, "wmav2,44100,2", 64000},
    };
    const auto song = client.Describe(folder.Make("song.flac", Noise("8")));
    for (const auto& [name, given, format, bitrate] : cases)
    {
        SCOPED_TRACE(testing::Message() << Utf8FromWide(name) << given);
        Viewer viewer = client.Start(song, SoundProfile(name, given));
        ASSERT_EQ(viewer.result, S_OK);
        const std::string path = viewer.Save(folder.Path("stream"));
        EXPECT_EQ(AskAbout(path, "stream=codec_name,sample_rate,channels"), format);
        EXPECT_NEAR(static_cast<double>(std::filesystem::file_size(path)), bitrate, bitrate * 0.17);
        EXPECT_EQ(RunTool("cat '" + path + "' | ffmpeg -v error -i - -f null -"), "");
        EXPECT_NEAR(static_cast<double>(DecodeSound(path, "u8", "-ac 1 -ar 1000").size()), 8030, 100);
    }
}

TEST_F(SoundStreams, PlainSamplesAreThoseOfTheSourceAndAsManyAsEstimated)
{
    const std::string song = folder.Make("song.flac", Noise("2.345")), samples = DecodeSound(song);
    Viewer plain = client.Start(song, Lpcm), wave = client.Start(song, Wave);
    ASSERT_EQ(plain.result, S_OK);
    ASSERT_EQ(wave.result, S_OK);
    EXPECT_EQ(plain.Estimate(), static_cast<LONGLONG>(samples.size()));
    EXPECT_TRUE(plain.Read() == samples);

    // The header promises what follows it.
    for (const size_t skipped : {0, 4 * 44100})
    {
        const std::string bytes = wave.Read();
        EXPECT_EQ(GetPromised(bytes), samples.size() - skipped);
        EXPECT_TRUE(bytes.substr(44) == samples.substr(skipped));
        ASSERT_EQ(wave.session->SetCurrentPosition(1000), S_OK);
    }

    Viewer mono = client.Start(client.Describe(song), SoundProfile(Lpcm, {0, 48000, 1}));
    ASSERT_EQ(mono.result, S_OK);
    EXPECT_NEAR(static_cast<double>(mono.Read().size()), static_cast<double>(mono.Estimate()), 4);
}

// Players stop where the header tells.
TEST_F(SoundStreams, AWaveHeaderPromisesNoGuessedLength)
{
    const std::string noise = "-f lavfi -i anoisesrc=r=44100:d=3 ";
    const std::string song = folder.Make("song.ogg", noise + "-c:a libvorbis"), parts = folder.Path("parts.ogg"),
                      next = folder.Make("next.ogg", noise + "-c:a libvorbis -serial_offset 7");
    std::ofstream(parts, std::ios::binary) << ReadBytes(song) << ReadBytes(next);
    const struct
    {
        std::string path;
        int seconds;
        bool isKnown;
    } cases[] = {
        {song, 3, true},
        {parts, 6, false},
        {folder.Make("song.mp3", noise + "-q:a 4 -write_xing 0 -id3v2_version 0"), 3, false},
        {folder.Make("song.aac", noise), 3, false},
    };
    for (const auto& [path, seconds, isKnown] : cases)
    {
        SCOPED_TRACE(path);
        Viewer viewer = client.Start(path, Wave);
        ASSERT_EQ(viewer.result, S_OK);
        const std::string bytes = viewer.Read();
        EXPECT_NEAR(static_cast<double>(bytes.size()), seconds * 4 * 44100, 12000);
        EXPECT_EQ(GetPromised(bytes), isKnown ? bytes.size() - 44 : UINT32_MAX);
    }
}

TEST_F(SoundStreams, EstimatesAreNearWhatIsRead)
{
    const std::string song = folder.Make("song.flac", Noise("60"));
    for (const auto& [name, estimate] : {std::pair{Lc, 969600}, {He2, 484800}, {Mp3, 1571072}, {Wma, 1751072}})
    {
        SCOPED_TRACE(Utf8FromWide(name));
        Viewer viewer = client.Start(song, name);
        ASSERT_EQ(viewer.result, S_OK);
        EXPECT_EQ(viewer.Duration(), 60000);
        EXPECT_EQ(viewer.Estimate(), estimate);
        EXPECT_NEAR(static_cast<double>(viewer.Read().size()), estimate, estimate * 0.2);
        EXPECT_NEAR(static_cast<double>(viewer.Position()), 60000, 500);
    }
}

TEST_F(SoundStreams, UntidySongsAreStreamed)
{
    const std::string beeps = Sound, cover = "-f lavfi -i color=s=64x64:d=0.04 -map 0 -map 1 -c:v mjpeg ";
    const std::pair<const char*, std::string> sources[] = {
        {"cover.mp3", beeps + cover},
        {"cover.m4a", beeps + cover + "-disposition:v attached_pic"},
        {"six.flac", beeps + "-af 'pan=5.1|FL=c0|FR=c0|FC=c0' -ar 96000 -sample_fmt s32"},
        {"late.ts", beeps + "-c:a mp2 -output_ts_offset 500"},
        {"dts-first.mka", beeps + "-f lavfi -i anullsrc=d=1.6 -map 1 -map 0 -c:a:0 dca -strict -2 -c:a:1 ac3"},
        {"two.mka", beeps + "-f lavfi -i anullsrc=d=30 -map 0 -map 1 -c:a flac"},
    };
    for (const auto& [file, arguments] : sources)
    {
        const std::string song = folder.Make(file, arguments);
        for (const wchar_t* name : {Mp3, Wave, Wma})
        {
            SCOPED_TRACE(file + (" " + Utf8FromWide(name)));
            Viewer viewer = client.Start(song, name);
            EXPECT_EQ(viewer.result, S_OK);
            if (FAILED(viewer.result))
                continue;
            Film film(viewer.Save(folder.Path("stream")));
            ASSERT_EQ(film.beeps[0].size(), 2u);
            EXPECT_NEAR(film.beeps[0][1] - film.beeps[0][0], Interval, 0.02);
        }
    }
}

TEST_F(SoundStreams, WmvFitsItsPicturesAndStaysInStep)
{
    const struct
    {
        const wchar_t *name, *tvFormat;
        LONG width, height, bitrate;
        double rate;
        bool isConstant;
        const char* valid;
    } cases[] = {
        {Wmv, L"", 0, 0, 0, 0, true, "96x80 5050000"},
        {KMT_PROFILENAME_WMV_ADVANCED_REALTIME, L"", 0, 500, 0, 0, true, "96x80 5050000"},
        {KMT_PROFILENAME_WMV_ADVANCED_REALTIME, L"PAL", 195, 163, 20000000, 50, false, "192x160 10000000"},
        {Wmv, L"NTSC", 579, 700, 50000, 25, true, "576x480 100000"},
        {Wmv, L"", 30, 3, 400000, 25, false, "32x32 400000"},
    };
    const auto source = client.Describe(folder.Make("film.mkv", std::string(TestPicture) + Sound + "-c:a flac"));
    for (const auto& [name, tvFormat, width, height, bitrate, rate, isConstant, expected] : cases)
    {
        SCOPED_TRACE(expected);
        const RealtimeProfile profile = NewRealtimeProfile(name);
        profile->SetTvFormat(CComBSTR(tvFormat));
        profile->SetResolutionX(width);
        profile->SetResolutionY(height);
        profile->SetVideoBitrate(bitrate);
        profile->SetVideoFrameRate(rate);
        profile->SetUseConstantBitrate(isConstant ? VARIANT_TRUE : VARIANT_FALSE);
        const RealtimeProfile valid = client.MakeValid(source, profile);
        ASSERT_TRUE(valid);
        Viewer viewer = client.Start(source, profile);
        ASSERT_EQ(viewer.result, S_OK);
        const Film film(viewer.Save(folder.Path("stream")));
        EXPECT_EQ(film.codecs, "wmav2 wmv2");
        ASSERT_NEAR(static_cast<double>(film.pictures.size()), 1.6 * (rate ? rate : 25), 1);
        const Picture& first = film.pictures[0];
        EXPECT_EQ(FormatNarrow("%dx%d %d", first.width, first.height, Get(valid, &RealTime::GetVideoBitrate)),
                  expected);
        EXPECT_EQ(Get(valid, &RealTime::GetResolutionY), first.height);
        EXPECT_EQ(film.beeps.size(), 1u);
        ExpectInStep(film);
    }
}
