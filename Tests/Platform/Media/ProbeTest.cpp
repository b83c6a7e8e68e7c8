// What the probe tells about files, and who opens what.
#include "Support/DisplayMatrix.h"
#include "Support/MediaGraph.h"
#include "Support/PictureSubtitles.h"
#include "Support/ProbeFile.h"

#include <algorithm>

namespace
{
// Each of these two is one input for ffmpeg and ends with a space, so that they can be joined with
// each other and with options. Tests below count on their values: 64x48 at 25 pictures a second,
// mono sound at 48000, one second long.
constexpr char Picture[] = "-f lavfi -i testsrc2=size=64x48:rate=25:duration=1 ";
constexpr char Tone[] = "-f lavfi -i sine=frequency=440:sample_rate=48000:duration=1 ";

// A failed probe is recorded here and does not stop the test; the caller then compares the text of
// whatever facts there are.
std::wstring ProbeText(const std::wstring& path)
{
    Media::MediaFacts facts;
    EXPECT_EQ(Media::ProbeFile(path, &facts), S_OK);
    return Media::GetMediaTypeText(facts);
}

TEST(Probe, NamesContainersAndStreams)
{
    // Two cases share the ending .mpg, so -f chooses between the MPEG-2 and the MPEG-1 program
    // stream. The .m2ts one has four more bytes before each transport packet, which makes it a
    // container of its own.
    const struct
    {
        const char* name;
        std::string arguments;
        const wchar_t* text;
    } cases[] = {
        {"a.mp4", std::string(Tone) + Picture + "-c:v libx264 -c:a aac", L"CONTAINER.MPEG4{VIDEO.AVC,AUDIO.AAC}"},
        {"a.mov", std::string(Picture) + "-c:v mpeg4", L"CONTAINER.MOV{VIDEO.MPEG4}"},
        {"a.mpg", std::string(Picture) + Tone + "-f vob -c:v mpeg2video -c:a ac3",
         L"CONTAINER.MPEG2_PS{VIDEO.MPEG2,AUDIO.AC3}"},
        {"b.mpg", std::string(Picture) + Tone + "-f mpeg -c:v mpeg1video -c:a mp2",
         L"CONTAINER.MPEG1{VIDEO.MPEG1,AUDIO.MP2}"},
        {"a.m2ts", std::string(Tone) + "-c:a ac3 -mpegts_m2ts_mode 1", L"CONTAINER.MPEG2_TTS{AUDIO.AC3}"},
        {"a.mkv", std::string(Tone) + Tone + "-map 0 -map 1 -c:a:0 flac -c:a:1 libmp3lame",
         L"CONTAINER.MATROSKA{AUDIO.FLAC,AUDIO.MP3}"},
        {"a.wma", std::string(Tone) + "-c:a wmav2", L"CONTAINER.ASF{AUDIO.WMA}"},
        {"a.mp2", std::string(Tone) + "-c:a mp2", L"CONTAINER.MP2{AUDIO.MP2}"},
        {"a.wav", Tone, L"CONTAINER.WAVE{AUDIO.PCM}"},
        {"a.png", std::string(Picture) + "-frames:v 1", L"CONTAINER.UNKNOWN{IMAGE.PNG}"},
        {"a.jpg", std::string(Picture) + "-frames:v 1 -pix_fmt yuvj420p", L"CONTAINER.UNKNOWN{IMAGE.JPEG}"},
    };
    const MediaFolder folder;
    // ffmpeg picks the container by the ending, so the file needs its name while it is made and
    // loses it only afterwards. Each rename replaces the file of the case before.
    for (const auto& file : cases)
    {
        // The name says nothing.
        std::filesystem::rename(folder.Make(file.name, file.arguments), folder.Path("file"));
        EXPECT_EQ(ProbeText(folder.WidePath("file")), file.text);
    }
}

// As on discs that players take for plain sound.
TEST(Probe, FindsDtsInWaveFiles)
{
    const MediaFolder folder;
    // 1411200 bits a second are just what plain stereo sound of 16 bits takes at 44100: 44100 * 2
    // * 16. So the coded sound fits a wave file's header for plain sound and plays at the right
    // speed.
    const std::string sound =
        folder.Make("a.dts", "-f lavfi -i sine=d=2:r=44100 -ac 2 -c:a dca -strict -2 -b:a 1411200");
    // At 176400 bytes a second these are no silence, about 0.34 s and about 3.4 s. The sizes are
    // multiples of 4, a whole stereo sample, so the coded sound begins on a sample's border.
    for (const size_t silence : {0, 60'000, 600'000})
    {
        folder.Write("silence", std::string(silence, '\0'));
        // The input is declared as plain samples and copied, so the header says PCM and only the
        // content can tell that it is DTS.
        folder.Make("a.wav",
                    "-f s16le -ar 44100 -ac 2 -i 'concat:" + folder.Path("silence") + "|" + sound + "' -c copy");
        EXPECT_EQ(ProbeText(folder.WidePath("a.wav")), L"CONTAINER.WAVE{AUDIO.DTS}") << silence;
    }
}

TEST(Probe, TellsTagsPicturesLanguagesAndUprightSizes)
{
    const MediaFolder folder;
    folder.Make("cover.png", std::string(Picture) + "-frames:v 1");
    // The cover goes in as a video stream marked as an attached picture. It has to come out among
    // the pictures and not among the streams.
    folder.Make("a.mp3",
                std::string(Tone) + "-i '" + folder.Path("cover.png") +
                    "' -map 0 -map 1 -c:v copy -metadata title=Lied -metadata artist=Chor -metadata track=3/12 "
                    "-metadata date=2004-05-06 -disposition:v attached_pic");
    Media::MediaFacts facts;
    ASSERT_EQ(Media::ProbeFile(folder.WidePath("a.mp3"), &facts), S_OK);
    ASSERT_EQ(facts.streams.size(), 1u); // the cover is none
    EXPECT_EQ(facts.streams[0].sampleRate, 48000);
    EXPECT_EQ(facts.streams[0].channels, 1);
    ASSERT_EQ(facts.pictures.size(), 1u);
    EXPECT_EQ(facts.pictures[0].mimeType, L"image/png");
    // The cover was copied, not coded again, so its size must be that of the file it came from.
    EXPECT_EQ(facts.pictures[0].data->size(), std::filesystem::file_size(folder.Path("cover.png")));
    EXPECT_EQ(facts.tags[L"Title"], L"Lied");
    EXPECT_EQ(facts.tags[L"Creator"], L"Chor");
    // One tag, 3/12, is split into the number and the total; likewise only the year of the date is
    // kept.
    EXPECT_EQ(facts.tags[L"TrackNumber"], L"3");
    EXPECT_EQ(facts.tags[L"NumberOfTracks"], L"12");
    EXPECT_EQ(facts.tags[L"ProductionYear"], L"2004");
    // In these formats the key is written with a space and must still lead to the same tag.
    for (const char* const name : {"a.wv", "a.tta"})
    {
        folder.Make(name, std::string(Tone) + "-metadata 'Album Artist=Chor'");
        ASSERT_EQ(Media::ProbeFile(folder.WidePath(name), &facts), S_OK);
        EXPECT_EQ(facts.tags[L"AlbumArtist"], L"Chor") << name;
    }
    // The letter added below takes two bytes in UTF-8. After the single x each one begins at an
    // odd offset, so an end at an even length falls within a letter.
    std::string comment = "x"; // the library ends it within a letter
    for (int i = 0; i < 800; ++i)
        comment += "\u0416";
    folder.Make("a.caf", std::string(Tone) + "-metadata 'comment=" + comment + "'");
    ASSERT_EQ(Media::ProbeFile(folder.WidePath("a.caf"), &facts), S_OK);
    EXPECT_GT(facts.tags[L"Comment"].size(), 500u);
    // From the second character on there may be nothing but that letter, so half a letter at the
    // end must not show up as something else.
    EXPECT_EQ(facts.tags[L"Comment"].find_first_not_of(L'\u0416', 1), std::wstring::npos);

    // With pixels of 4/3, 64x48 is shown as 16:9. The quarter turn makes that 48x64 and 9:16.
    folder.Make("plain.mp4",
                std::string(Picture) + Tone + "-vf setsar=4/3 -c:v libx264 -c:a aac -metadata:s:a language=deu");
    SetDisplayMatrix(folder.Make("turned.mp4", "-i '" + folder.Path("plain.mp4") + "' -c copy"), TurnedLeft);
    ASSERT_EQ(Media::ProbeFile(folder.WidePath("turned.mp4"), &facts), S_OK);
    // The same facts were filled by earlier probes; their streams must not be left among these
    // two.
    ASSERT_EQ(facts.streams.size(), 2u);
    EXPECT_EQ(facts.streams[0].width, 48);
    EXPECT_EQ(facts.streams[0].height, 64);
    EXPECT_NEAR(facts.streams[0].aspect, 9.0 / 16, 1e-6);
    EXPECT_NEAR(facts.streams[0].frameRate, 25, 1e-6);
    // One second in units of 100 ns. The 30 ms of leeway cover AAC frames, which last 1024
    // samples, about 21 ms, and do not end just at the second.
    EXPECT_NEAR(static_cast<double>(facts.duration), 1e7, 3e5);
    EXPECT_EQ(facts.streams[1].language, L"deu");
}

// The library only looks at the first seconds, and at the end. Program streams name no tracks.
TEST(Probe, FindsTracksThatBeginLate)
{
    const MediaFolder folder;
    // Noise at high quality makes the film large, so that the first seconds take many bytes. The
    // second sound lasts from 8 s to 11 s of 16 s, away from both the beginning and the end. One
    // channel against six tells the two sounds apart.
    const std::string noise = "-f lavfi -i color=s=176x144:r=25:d=16,noise=alls=100:allf=t -f lavfi -i sine=d=16 "
                              "-itsoffset 8 -f lavfi -i sine=d=3 -itsoffset 8 -i '" +
                              MakeBoxSubtitles(folder) +
                              "' -map 0 -map 1 -map 2 -c:v mpeg2video -q:v 2 -c:a ac3 -ac:a:0 1 -ac:a:1 6 ";
    // Only the program stream also gets the subtitles, which are input 3 and start late as well;
    // hence four streams instead of three.
    for (const auto& [name, more, count] : {std::tuple("a.ts", "", 3U), {"a.mpg", "-map 3 -c:s copy -f vob", 4U}})
    {
        folder.Make(name, noise + more);
        Media::MediaFacts facts;
        ASSERT_EQ(Media::ProbeFile(folder.WidePath(name), &facts), S_OK);
        ASSERT_EQ(facts.streams.size(), count);
        EXPECT_EQ(facts.streams[1].channels, 1);
        // It is not enough to find the late track: its channels must be known too.
        EXPECT_EQ(facts.streams[2].channels, 6);
        EXPECT_EQ(facts.streams.back().format, count == 4 ? L"VOBSUB" : L"AC3");
    }
}

// Whoever plays one track takes the first.
TEST(Probe, ListsTracksThatNeverComeBehindTheOthers)
{
    const MediaFolder folder;
    // Two videos and three sounds are declared, but the filter drops all packets of the first of
    // each kind, so the first video and the German sound never come.
    folder.Make("a.ts", std::string(Picture) + Tone +
                            "-map 0 -map 0 -map 1 -map 1 -map 1 -c:v mpeg2video -c:a ac3 -metadata:s:a:0 language=ger "
                            "-metadata:s:a:1 language=eng -metadata:s:a:2 language=fre "
                            "-bsf:v:0 noise=drop=1 -bsf:a:0 noise=drop=1");
    Media::MediaFacts facts;
    ASSERT_EQ(Media::ProbeFile(folder.WidePath("a.ts"), &facts), S_OK);
    std::wstring order;
    for (const Media::StreamFacts& stream : facts.streams)
        order += std::to_wstring(stream.width) + stream.language + L" ";
    // Within its kind, the track without packets moves to the end, and the others keep their
    // order. The second entry is the empty video, without size or language; sounds have no width
    // either.
    EXPECT_EQ(order, L"64 0 0eng 0fre 0ger ");
}

TEST(Probe, RefusesWhatIsNoMedia)
{
    const MediaFolder folder;
    std::ofstream(folder.Path("empty"));
    // The mark of a playlist stands behind 5000 other bytes here and at the very start of the next
    // file. Neither may be taken for a list, which would lead to other files or addresses.
    std::ofstream(folder.Path("text")) << std::string(5000, 'a') << "\n#EXTM3U\nhttp://localhost/x\n";
    std::ofstream(folder.Path("list.m3u8")) << "#EXTM3U\n#EXT-X-TARGETDURATION:10\n#EXTINF:10,\n/etc/passwd\n";
    Media::MediaFacts facts;
    // Failures are negative, so S_FALSE would not pass for a refusal. Nothing was made under the
    // name "missing".
    for (const char* name : {"empty", "text", "list.m3u8", "missing", ""})
        EXPECT_LT(Media::ProbeFile(folder.WidePath(name), &facts), 0) << name;
}

TEST(Probe, KeepsNoMoreCoversThanFitInMemory)
{
    const MediaFolder folder;
    folder.Make("a.flac", std::string(Tone) + "-metadata title=Lied");
    std::ifstream file(folder.Path("a.flac"), std::ios::binary);
    std::string song(std::istreambuf_iterator<char>(file), {});
    // 4 bytes of mark, 4 of block header and 34 of stream facts. That block has to stay the first,
    // so the covers go in behind it.
    constexpr size_t HeadSize = 42; // the mark and the first block
    // The literals contain zero bytes, so their lengths are given; without them each text would
    // end at its first zero. The picture itself has 0xF00000 bytes, 15 MiB, two of them in the
    // last literal. Sizes are also written within the literals and must change along with it.
    const std::string cover = std::string("\6\xF0\0\x2A\0\0\0\3\0\0\0\x0Aimage/jpeg", 22) + std::string(20, '\0') +
                              std::string("\0\xF0\0\0\xFF\xD8", 6) + std::string(0xF00000 - 2, 'x');
    song.insert(HeadSize, cover + cover + cover);
    std::ofstream(folder.Path("b.flac"), std::ios::binary) << song;
    Media::MediaFacts facts;
    ASSERT_EQ(Media::ProbeFile(folder.WidePath("b.flac"), &facts), S_OK);
    // Three covers would take 45 MiB and two take 30. The title comes behind them in the file, so
    // it must be found although a cover was left out.
    EXPECT_EQ(facts.pictures.size(), 2u);
    EXPECT_EQ(facts.tags[L"Title"], L"Lied");
    EXPECT_EQ(facts.streams.size(), 1u);
}

// The library counts to a thousand million for each fragment when a track has no number.
TEST(Probe, LeavesOutDamagedTracksOfFragmentedFilms)
{
    const MediaFolder folder;
    folder.Make("whole.mp4", std::string(Picture) + Tone + "-metadata artist=Petrakis -movflags frag_every_frame");
    std::ifstream file(folder.Path("whole.mp4"), std::ios::binary);
    const std::string whole(std::istreambuf_iterator<char>(file), {});
    // The first track header belongs to the video, so in both cases the sound is the track that
    // remains.
    const size_t header = whole.find("tkhd");
    const struct
    {
        const char* name;
        size_t at;
        // The first damage changes the box's name, so that no header is found. The second hits the
        // highest byte of the track's number, which follows 4 bytes of name, 4 of version and
        // flags and 8 of times; 0xFF there makes it negative.
        char damage;
    } cases[] = {{"nameless", header, 'x'}, {"negative", header + 16, '\xFF'}};
    for (const auto& [name, at, damage] : cases)
    {
        // A fresh copy for each case, so that the damages do not add up.
        std::string damaged = whole;
        damaged[at] = damage;
        std::ofstream(folder.Path(name), std::ios::binary) << damaged;
        Media::MediaFacts facts;
        ASSERT_EQ(Media::ProbeFile(folder.WidePath(name), &facts), S_OK) << name;
        ASSERT_EQ(facts.streams.size(), 1u) << name;
        EXPECT_EQ(facts.streams[0].sampleRate, 48000) << name;
        EXPECT_EQ(facts.tags[L"Creator"], L"Petrakis") << name;
    }
}

// Program streams and FLV show their streams only while they are read.
TEST(Probe, TellsNoSizeBeyondThePixelLimit)
{
    const MediaFolder folder;
    std::string stream =
        RunTool("ffmpeg -nostdin -v fatal " + std::string(Picture) + "-frames:v 3 -c:v mpeg2video -f rawvideo -");
    // The upper two bits of the width lie across two bytes, those of the height follow at once.
    // With all four set, each size grows by 3 * 4096: 64x48 becomes 12352x12336.
    stream[stream.find("\1\xB5") + 3] |= 0x01; // 12288 more pixels each way
    stream[stream.find("\1\xB5") + 4] |= '\xE0';
    std::ofstream(folder.Path("huge.m2v"), std::ios::binary) << stream;
    // A raw stream has no times, so they are generated for the container. Copying keeps the
    // changed header as it is.
    folder.Make("huge.mpg", "-fflags +genpts -i " + folder.Path("huge.m2v") + " " + Tone + "-c:v copy -f vob");

    // A header that tells the size in 16 bits each way: 300 becomes 10540.
    std::string flash = RunTool("ffmpeg -nostdin -v fatal " + std::string(Picture) + "-s 300x300 -frames:v 1 -f flv -");
    const size_t header = flash.find(std::string("\0\0\x84", 3));
    // The sizes begin one bit into a byte, so 0x14 here adds 8192 + 2048 to the 300. The height
    // lies two bytes further, shifted in the same way.
    flash.at(header + 4) |= 0x14;
    flash.at(header + 6) |= 0x14;
    std::ofstream(folder.Path("huge.flv"), std::ios::binary) << flash;

    for (const char* name : {"huge.mpg", "huge.flv"})
    {
        Media::MediaFacts facts;
        ASSERT_EQ(Media::ProbeFile(folder.WidePath(name), &facts), S_OK) << name;
        // The stream must still be listed, only without a size.
        EXPECT_EQ(std::pair(facts.streams.at(0).width, facts.streams.at(0).height), std::pair(0, 0)) << name;
    }
}

TEST(Splitters, TakeOnlyTheirContainers)
{
    const MediaFolder folder;
    const struct
    {
        const char* name;
        std::string arguments;
        std::vector<CLSID> takers;
    } files[] = {
        {"a.mp4", std::string(Tone) + "-c:a aac", {CLSID_KavoMP4Splitter}},
        {"a.avi", std::string(Tone) + "-c:a mp2", {CLSID_KavoMP4Splitter, CLSID_AviSplitter}},
        {"a.ts", std::string(Tone) + "-c:a mp2", {CLSID_KavoMPEG2Splitter}},
        {"a.ogg", std::string(Tone) + "-c:a libvorbis", {CLSID_KavoOggSplitter}},
        {"a.flv", std::string(Tone) + "-c:a aac", {CLSID_KavoFLVSplitter}},
        {"a.mka", std::string(Tone) + "-c:a aac", {CLSID_KavoMKVSplitter}},
        {"a.wav", Tone, {CLSID_KavoESParser, CLSID_WaveParser}},
        {"a.mp3", Tone, {CLSID_KavoESParser}},
        {"a.wma", Tone, {}}, // has a reader of its own
    };
    // Each file is offered to all eight, so the refusals are tested as well as the takers.
    const CLSID all[] = {CLSID_KavoMP4Splitter, CLSID_KavoMPEG2Splitter, CLSID_KavoOggSplitter, CLSID_KavoFLVSplitter,
                         CLSID_KavoMKVSplitter, CLSID_KavoESParser,      CLSID_AviSplitter,     CLSID_WaveParser};
    for (const auto& file : files)
    {
        folder.Make(file.name, file.arguments);
        for (const CLSID& splitter : all)
        {
            // A new graph for each try, so that no source of an earlier one is left in it.
            MediaGraph graph;
            const bool takes = graph.AddSource(folder.WidePath(file.name), splitter) != nullptr;
            EXPECT_EQ(takes, std::ranges::count(file.takers, splitter) > 0)
                << file.name << " " << Utf8FromWide(GuidToText(splitter));
        }
    }
}
} // namespace
