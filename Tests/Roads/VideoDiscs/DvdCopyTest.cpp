// DVDs copied into smaller folders, judged by a player, lsdvd and the decoder.
#include "DiscClient.h"
#include "DvdPlayer.h"
#include "FieldPictures.h"

#include "Support/MediaGraph.h"

#include <KavoDvdOperations.h>

#include <set>

namespace
{
namespace fs = std::filesystem;
using namespace KMTGeneralProperty;

fs::path Disc(const std::string& name)
{
    return Utf8FromWide(TestDisc(name));
}
LONGLONG GetSize(const fs::path& disc)
{
    LONGLONG size = 0;
    for (const auto& file : fs::directory_iterator(disc / "VIDEO_TS"))
        size += file.file_size();
    return size;
}
Settings Shrunk(const fs::path& disc, int divisor = 2)
{
    // The target is in bytes, rounded down. Tests that add another AecMode with + rely on the
    // added value winning over this one.
    return {{TargetSize, GetSize(disc) / divisor}, {AecMode, L"AecMode.None"}};
}

class Copy : public DiscClient
{
public:
    explicit Copy(const fs::path& disc, const Settings& settings = {}) : DiscClient(KMT_TRANSCODERID_DVDTODVD)
    {
        // The order matters: a profile is refused with E_POINTER while no disc is open. Without
        // settings no profile is set, so the copy runs on the defaults.
        EXPECT_EQ(OpenDisc(WideFromUtf8(disc.native())), S_OK);
        SetTargetFolder(out / L"");
        if (!settings.empty())
        {
            EXPECT_EQ(Set(settings), S_OK);
        }
    }
    HRESULT Set(const Settings& settings)
    {
        return TranscoderOption<IKMTranscoderOptionGenericProfile>(KMT_OPTION_GENERICPROFILE)
            ->SetProfile(MakeGenericProfile(KMT_PROFILETYPE_DVD_RECOMPILATION, settings));
    }
    const fs::path& Make()
    {
        // The path belongs to this object, so what a temporary has made must be read before the
        // statement ends, as DvdAddresses and Played do in their constructors.
        EXPECT_EQ(Run(), Results{"Finished"});
        return out.Path();
    }
    void ExpectFailure(const std::string& result)
    {
        EXPECT_EQ(Run(), Results{result});
        EXPECT_TRUE(is_empty(out.Path()));
    }
};

struct Played
{
    Played(const fs::path& disc, int title, int angle = 1)
    {
        DvdPlayer player(disc);
        // The angle is changed after the jump, as it applies to the title being played.
        dvdnav_title_play(player, title);
        dvdnav_angle_change(player, angle);
        places = player.Play();
        others = player.others;
        pictures = player.pictures;
        file = Utf8FromWide(folder.Write(L"played.vob", pictures));
    }
    std::string ListPictures() const
    {
        // Drops the side data and the blank rows that ffprobe mixes in, and cuts each row to four
        // fields: the word frame and the three values asked for.
        return RunTool("ffprobe -v error -show_entries frame=repeat_pict,top_field_first,interlaced_frame -of csv " +
                       file + " | grep -v '^side_data' | grep . | cut -d, -f1-4");
    }
    // When the first picture is shown, by each that has a time. For PAL.
    std::set<int64_t> GetStarts() const
    {
        // At 25 pictures a second one lasts 3600 ticks of the 90 kHz clock, so a picture's time
        // less 3600 for each one before it gives the start: the third at 10,000 gives 2800. A
        // steady clock leaves one value in the set. Pictures without a time add none but still
        // count in passed.
        std::istringstream lines(RunTool("ffprobe -v error -show_entries frame=pts -of default=nw=1:nk=1 " + file));
        std::set<int64_t> starts;
        int64_t passed = 0;
        for (std::string time; lines >> time; passed += 3600)
            if (time != "N/A")
                starts.insert(std::stoll(time) - passed);
        return starts;
    }
    double GetDecibels(const Played& source) const
    {
        // Both films get new times from their picture numbers, so the first is compared with the
        // first and so on, whatever their clocks say.
        const std::string told =
            RunTool("ffmpeg -nostdin -i " + file + " -i " + source.file +
                    " -lavfi '[0:v]setpts=N/25/TB[a];[1:v]setpts=N/25/TB[b];[a][b]psnr' -f null -");
        return std::stod(told.substr(told.find("average:") + 8));
    }

    TempFolder folder;
    std::string places, others, pictures, file;
};

void ExpectSameFilm(const Played& copy, const Played& source, double decibels)
{
    EXPECT_EQ(copy.places, source.places);
    // What isn't pictures has to match byte for byte. Pictures may be coded anew, so for them the
    // flags must match and the likeness must reach the limit. EXPECT_TRUE keeps the bytes out of
    // the output.
    EXPECT_TRUE(copy.others == source.others);
    EXPECT_EQ(copy.ListPictures(), source.ListPictures());
    EXPECT_GE(copy.GetDecibels(source), decibels);
}

// From the start through both menus, to each chapter, to a time, and to another angle on the way.
std::string Wander(const fs::path& disc)
{
    DvdPlayer player(disc);
    std::string places = player.Play();
    places += player.PressButton();
    places += player.PressButton();
    for (const auto& [title, chapter] : {std::pair{1, 2}, {1, 3}, {2, 2}, {3, 2}, {3, 3}})
    {
        EXPECT_EQ(dvdnav_part_play(player, title, chapter), DVDNAV_STATUS_OK);
        places += player.Play(1);
    }
    // Goes back into the title with two angles, so that the change is made in the middle of its
    // play.
    dvdnav_part_play(player, 3, 2);
    places += player.Play(1);
    EXPECT_EQ(dvdnav_angle_change(player, 2), DVDNAV_STATUS_OK);
    return places + player.Play();
}

TEST(DvdCopy, ThatFitsHasTheSourcesPicturesAndStartsWithTheFilm)
{
    for (const std::string name : {"full", "pal"})
    {
        Copy client(Disc(name + ".iso"));
        const fs::path copy = client.Make();
        // The copy may stop short of the source, but up to there its bytes must be the same.
        for (const int title : {1, 2, 3})
            EXPECT_TRUE(Played(Disc(name), title).pictures.starts_with(Played(copy, title).pictures));
        const std::string places = DvdPlayer(copy).Play();
        EXPECT_TRUE(places.starts_with("1.1:") && places.find("1.3:") != places.npos &&
                    places.find("error") == places.npos)
            << places;
        EXPECT_EQ(places.find(" 0."), places.npos) << places;
        EXPECT_FALSE(exists(copy / "VIDEO_TS/VIDEO_TS.VOB") || exists(copy / "VIDEO_TS/VTS_01_0.VOB"));
        EXPECT_EQ(DvdAddresses(copy).GetText(), DvdAddresses(Disc(name)).GetText());
        // The tool lays the folder out as a DVD and complains where it can't; silence is the pass.
        EXPECT_EQ(RunTool("genisoimage -quiet -dvd-video -o /dev/null " + copy.native()), "");
    }
}

TEST(DvdCopy, ThatIsShrunkPlaysAsTheSource)
{
    const fs::path source = Disc("full");
    for (const auto& [divisor, decibels] : {std::pair{2, 35}, {3, 30}})
    {
        Copy client(source, Shrunk(source, divisor) + Settings{{KeepMenus, 1}});
        const fs::path copy = client.Make();
        EXPECT_LE(GetSize(copy), GetSize(source) / divisor);
        // The lower limit makes sure that the space is used: with divisor 2 the copy may not fall
        // below 45 percent of the source.
        EXPECT_GE(GetSize(copy), 0.9 * GetSize(source) / divisor);
        for (const auto& [title, angle] : {std::pair{1, 1}, {2, 1}, {3, 1}, {3, 2}})
            ExpectSameFilm(Played(copy, title, angle), Played(source, title, angle), decibels);
        EXPECT_EQ(Wander(copy), Wander(source));
        EXPECT_EQ(DvdAddresses(copy).GetText(), DvdAddresses(source).GetText());
        const auto list = [](const fs::path& disc) {
            return RunTool("lsdvd -acsv '" + disc.native() + "' | grep -E 'Title:|Chapter:'");
        };
        // Two empty lists would be equal, so a tool that isn't there would pass unnoticed.
        EXPECT_NE(list(source), "");
        EXPECT_EQ(list(copy), list(source));
        EXPECT_EQ(ReadBytes(client.out / L"VIDEO_TS/VTS_01_0.BUP"), ReadBytes(client.out / L"VIDEO_TS/VTS_01_0.IFO"));

        DvdPlayer player(copy);
        dvdnav_title_play(player, 1);
        player.Play(1);
        // The player has run a little first, so there is a navigation pack to read. Times are in
        // ticks of 90 kHz: 7 seconds are 630,000. A search lands at the start of a unit, hence the
        // tolerance of 1.5 seconds.
        const int64_t start = dvdnav_get_current_nav_pci(player)->pci_gi.vobu_s_ptm;
        EXPECT_EQ(dvdnav_time_search(player, 7 * 90000), DVDNAV_STATUS_OK);
        player.Play(1);
        EXPECT_NEAR((dvdnav_get_current_nav_pci(player)->pci_gi.vobu_s_ptm - start) / 90000.0, 7, 1.5);
    }
}

TEST(DvdCopy, KeepsPulldownAndTimesInAnImage)
{
    const fs::path source = Disc("cinema");
    Copy client(source, Shrunk(source));
    const fs::path copy = client.Make();
    for (const int title : {1, 2})
        ExpectSameFilm(Played(copy, title), Played(source, title), 35);

    const TempFolder image;
    EXPECT_EQ(RunTool("genisoimage -quiet -dvd-video -o " + Utf8FromWide(image / L"copy.iso") + " " + copy.native()),
              "");
    // The copy is converted in turn, which shows that another reader can follow its tables. The
    // sound is checked against 24000/1001 pictures a second, the rate without the repeated fields.
    DiscClient converter("copy", image / L"copy.iso");
    converter.Choose({0});
    ASSERT_EQ(converter.Run(), Results{"Finished"});
    const Film film = converter.Result("Title 1.mp4");
    EXPECT_EQ(GetPictures(film), "r0-45 g46-93");
    ExpectSoundWithPictures(film, {0}, 24000.0 / 1001);
}

// As other encoders make them: MPEG-1, several groups in a unit, long rows of B-pictures, matrices of their own.
TEST(DvdCopy, TakesOtherKindsOfPictures)
{
    // The matrix in the last row comes from the shell: seq gives the 64 numbers from 8 to 71, one
    // for each place of an 8 by 8 block.
    for (const std::string options :
         {"-c:v mpeg1video -g 12 -bf 2", "-c:v mpeg2video -g 4 -bf 1", "-c:v mpeg2video -g 14 -bf 6",
          "-c:v mpeg2video -g 12 -non_linear_quant 1 -qmax 28 -inter_matrix $(seq -s, 8 71)"})
    {
        SCOPED_TRACE(options);
        const TempFolder source, work;
        const std::string vob = Utf8FromWide(work / L"film.vob");
        RunTool("ffmpeg -nostdin -f lavfi -i testsrc2=s=352x288:d=2 -threads 1 -q:v 2 -aspect 4:3 " + options +
                " -f dvd " + vob);
        ASSERT_EQ(RunTool(MAKE_DISCS " " + source.Path().native() + " dvd-of " + vob), "");
        Copy client(source.Path(), Shrunk(source.Path()));
        const Played copy(client.Make(), 1), original(source.Path(), 1);
        ExpectSameFilm(copy, original, 30);
        // Even if the source's times waver, the copy has one start, the earliest of the source.
        EXPECT_EQ(copy.GetStarts(), std::set{*original.GetStarts().begin()});
    }
}

// As where a film comes out of Matroska, which counts in milliseconds, and where a recording lacks some pictures.
TEST(DvdCopy, KeepsARoundedClock)
{
    const TempFolder source, work;
    const std::string film = Utf8FromWide(work / L"film.mkv"), vob = Utf8FromWide(work / L"film.vob");
    RunTool("ffmpeg -nostdin -f lavfi -i testsrc2=s=352x480:r=30000/1001:d=3 -threads 1 -q:v 2 -aspect 4:3 "
            "-c:v mpeg2video -g 12 -bf 2 " +
            film);
    // Drops pictures 27 and 30 without coding the others anew, so the times go on across two
    // holes.
    RunTool("ffmpeg -nostdin -i " + film + " -c copy -bsf:v \"noise=drop='eq(n,27)+eq(n,30)'\" -f dvd " + vob);
    ASSERT_EQ(RunTool(MAKE_DISCS " " + source.Path().native() + " dvd-of " + vob), "");
    Copy client(source.Path(), Shrunk(source.Path()));
    const Played copy(client.Make(), 1), original(source.Path(), 1);
    ExpectSameFilm(copy, original, 30);
    const Film made(copy.file), expected(original.file);
    // Stops the test on a difference, as the loop reads both lists with one index. The 3 ms
    // allowed are far below the 33 ms of a picture, so a time moved by a whole picture shows.
    ASSERT_EQ(made.pictures.size(), expected.pictures.size());
    for (size_t i = 0; i < made.pictures.size(); ++i)
        ASSERT_NEAR(made.pictures[i].time, expected.pictures[i].time, 0.003) << i;
}

// Broadcasts and recorders code each field as a picture of its own.
TEST(DvdCopy, TakesFieldPictures)
{
    for (const bool isTopFirst : {true, false})
    {
        SCOPED_TRACE(isTopFirst);
        const TempFolder source, work;
        const std::string stream = Utf8FromWide(work.Write(L"film.m2v", FieldPictures::Make(isTopFirst))),
                          vob = Utf8FromWide(work / L"film.vob");
        // A bare video stream brings no times of its own; genpts makes them for the VOB.
        RunTool("ffmpeg -nostdin -fflags +genpts -i " + stream + " -c copy -f dvd " + vob);
        ASSERT_EQ(RunTool(MAKE_DISCS " " + source.Path().native() + " dvd-of " + vob), "");
        Copy client(source.Path(), Shrunk(source.Path()));
        const Played copy(client.Make(), 1), original(source.Path(), 1);
        EXPECT_LE(GetSize(client.out.Path()), GetSize(source.Path()) / 2);
        EXPECT_EQ(Film(copy.file).pictures.size(), 48u);
        ExpectSameFilm(copy, original, 30);
        EXPECT_EQ(copy.GetStarts(), std::set{*original.GetStarts().begin()});
    }
}

TEST(DvdCopySettings, ShowInTablesAndFiles)
{
    const fs::path source = Disc("full");
    const DvdAddresses original(source), plain(Copy(source).Make());
    const DvdAddresses forbidding(Copy(source, {{Puo, 1}}).Make()), pausing(Copy(source, {{LayerBreak, 1}}).Make());
    // Guards the next line: a source with few or no prohibitions would prove little about their
    // removal.
    EXPECT_GT(original.prohibitions, 20);
    EXPECT_EQ(std::pair(plain.prohibitions, forbidding.prohibitions), std::pair(0, original.prohibitions));
    // By default the second mark changes from 0 to 1 and the rest stays; with LayerBreak the
    // source's 001 comes through.
    EXPECT_EQ(original.seamless.substr(0, 3), "001");
    EXPECT_EQ(plain.seamless, "011" + original.seamless.substr(3));
    EXPECT_EQ(pausing.seamless, original.seamless);

    Copy split(source, {{SplitSize, 1'000'000}, {TargetSize, 0}});
    EXPECT_EQ(DvdAddresses(split.Make()).GetText(), original.GetText());
    // A part ends on a whole sector: 1,000,000 / 2048 is 488, and 488 * 2048 is 999,424 bytes. A
    // size of 2047 can't hold even one sector and is refused at once, while 100,000 is accepted
    // and fails in the run.
    EXPECT_EQ(file_size(split.out.Path() / "VIDEO_TS/VTS_01_2.VOB"), 1'000'000u / 2048 * 2048);
    EXPECT_EQ(split.Set({{SplitSize, 2047}}), E_INVALIDARG);
    Copy(source, {{SplitSize, 100'000}}).ExpectFailure("Failed 1");
}

TEST(DvdCopySettings, ShowInThePictures)
{
    const fs::path full = Disc("full"), cinema = Disc("cinema");
    // Divides what the first size kept by what the other two kept together: 60 percent against 40
    // gives 1.5. The factor 1.0 prevents a division of integers.
    const auto getShares = [&](const wchar_t* focus) {
        const auto before = DvdAddresses(full).sizes;
        const auto after = DvdAddresses(Copy(full, Shrunk(full) + Settings{{QualityFocus, focus}}).Make()).sizes;
        return 1.0 * after[0] / before[0] / (1.0 * (after[1] + after[2]) / (before[1] + before[2]));
    };
    EXPECT_GT(getShares(L"QualityFocus.MainMovie"), 1.1);
    EXPECT_LT(getShares(L"QualityFocus.ExtraTitles"), 0.9);

    std::set<std::string> results;
    const auto add = [&](const wchar_t* mode, int threads) {
        results.insert(
            Played(Copy(cinema, Shrunk(cinema) + Settings{{AecMode, mode}, {Threads, threads}}).Make(), 1).pictures);
        return results.size();
    };
    for (const wchar_t* const mode :
         {L"AecMode.Sharp", L"AecMode.SharpMax", L"AecMode.Smooth", L"AecMode.SmoothMax", L"AecMode.None"})
        add(mode, 1);
    // Five modes gave five results, and repeating the last one adds none, so a copy with one
    // thread comes out the same again.
    EXPECT_EQ(add(L"AecMode.None", 1), 5u);
    EXPECT_EQ(add(L"AecMode.None", 2), 6u); // each thread has slices of its own
}

TEST(DvdCopySettings, GoToEachNewDisc)
{
    const fs::path disc = Disc("full");
    const auto openInWrapper = [](const Copy& client) {
        CComPtr<IKMTVideoDvd> wrapper;
        client.Source<IKMTranscoderConfiguratorSourceVideoDvd>(KMT_CONFIGURATOR_SOURCE_VIDEODVD)
            ->get_VideoDvd(&wrapper);
        return wrapper->OpenVideoDvd(CComBSTR(TestDisc("full")));
    };
    for (const bool isInWrapper : {false, true})
    {
        // The target is half of full, but it is set while pal is open. The second disc has to be
        // held to it without a new profile.
        Copy client(Disc("pal"), Shrunk(disc));
        ASSERT_EQ(isInWrapper ? openInWrapper(client) : client.OpenDisc(TestDisc("full")), S_OK);
        EXPECT_LE(GetSize(client.Make()), GetSize(disc) / 2);
    }
}

TEST(DvdCopySettings, NeedADiscAndPossibleValues)
{
    DiscClient empty(KMT_TRANSCODERID_DVDTODVD);
    EXPECT_EQ(empty.TranscoderOption<IKMTranscoderOptionGenericProfile>(KMT_OPTION_GENERICPROFILE)
                  ->SetProfile(MakeGenericProfile(KMT_PROFILETYPE_DVD_RECOMPILATION, {})),
              E_POINTER);
    EXPECT_EQ(empty->StartTranscoder(), E_POINTER);
    // The folder is what the start lacked. With it the start is accepted, and the missing disc
    // shows as a failed job.
    empty.SetTargetFolder(empty.out / L"");
    EXPECT_EQ(empty.Run(), Results{"Failed 2"});

    CComPtr<IKMVideoDvdFactory> factory;
    CComPtr<IKMVideoDvd> disc;
    ASSERT_EQ(factory.CoCreateInstance(CLSID_KMVideoDvdFactory), S_OK);
    ASSERT_EQ(factory->OpenDvdByUri(CComBSTR(TestDisc("ntsc")), &disc), S_OK);
    for (const auto& [id, value] : {std::pair{2, 0}, {9, 0}, {0, 65}, {1, 3}, {3, 2}, {5, 5}, {6, -1}})
        EXPECT_EQ(CComQIPtr<IKMVideoDvdConfig>(disc.p)->SetProperty(id, CComVariant(value)), E_INVALIDARG) << id;
}

TEST(DvdCopy, NeverTouchesADisc)
{
    const DiscCopy source("ntsc");
    Copy client(source.Path());
    create_directory(source.Path() / "VIDEO_TS/inner");
    // The name in lower case counts as a disc that is already there, so this target is refused as
    // well.
    create_directory(client.out.Path() / "video_ts");
    for (const std::wstring& target :
         {source / L"", source / L"VIDEO_TS", source / L"VIDEO_TS/inner", client.out / L"", client.out / L"missing"})
    {
        client.SetTargetFolder(target);
        EXPECT_EQ(client.Run(), Results{"Failed 10"});
    }
    // No output means no difference: the refused runs left the source as it was, but for the
    // folder that the test made.
    EXPECT_EQ(RunTool("diff -r -x inner " + source.Path().native() + " '" + Disc("ntsc").native() + "'"), "");
}

TEST(DvdCopy, PausesAndLeavesNothingAfterACancelOrAFullDisk)
{
    Copy client(Disc("full"), Shrunk(Disc("full")) + Settings{{AecMode, L"AecMode.SharpMax"}, {Threads, 1}});
    client.Start();
    const double first = client.PauseInWork();
    client->Resume();
    // The second pause has to come later than the first, which shows that the job went on after
    // the resume.
    EXPECT_GT(client.PauseInWork(std::max(first, 0.1)), first);
    // The final name isn't there during the work, so a half-made copy can't be taken for a disc.
    EXPECT_FALSE(exists(client.out.Path() / "VIDEO_TS"));
    client.Cancel();
    EXPECT_EQ(StateOf(client.Job(0)), TranscoderJobState_Aborted);
    EXPECT_TRUE(is_empty(client.out.Path()));

    client.Start();
    client.PauseInWork(0.1);
    // The work goes on in a folder of another name, found here as the first entry of the target
    // folder. Writing to /dev/full fails as on a full disk. The link must be there before the
    // tables are written, hence the pause.
    create_symlink("/dev/full", fs::directory_iterator(client.out.Path())->path() / "VIDEO_TS.IFO");
    client->Resume();
    EXPECT_EQ(client.Wait(), Results{"Failed 13"});
    EXPECT_TRUE(is_empty(client.out.Path()));
}

// The place of a pack with pictures in the middle of the file.
size_t FindMiddle(const std::string& vob)
{
    // Half of the file, rounded down to a whole pack: 10,240 bytes give 2 * 2048 = 4096. The
    // search goes on from there pack by pack and expects one with pictures before the end.
    size_t at = vob.size() / 4096 * 2048;
    while (!IsPack(std::string_view(vob).substr(at), VideoPack))
        at += 2048;
    return at;
}

TEST(DvdCopy, FailsWithTheCodeOfItsTrouble)
{
    for (const int divisor : {25, 1000})
        Copy(Disc("cinema"), Shrunk(Disc("cinema"), divisor)).ExpectFailure("Failed 1");
    const DiscCopy cut("full"), scrambled("full"), lying("full");
    cut.Patch(L"VIDEO_TS/VTS_03_1.VOB", [](std::string& vob) { vob.resize(vob.size() - 2048); });
    // After 14 bytes of pack header and 6 of the packet's start code and length, byte 20 holds the
    // scrambling bits; 0x10 sets one of them.
    scrambled.Patch(L"VIDEO_TS/VTS_01_1.VOB", [](std::string& vob) { vob[FindMiddle(vob) + 20] |= 0x10; });
    lying.Patch(L"VIDEO_TS/VTS_01_0.IFO", [](std::string& tables) {
        // A head of 8 bytes, then 1999 entries with the places 13, 21 and so on to 15,997. Each
        // list thus begins 8 bytes after the one before and overlaps it. The copy has to give up
        // with an error on such a table.
        std::string languages = Number(2000, 2) + Number(0, 6);
        for (size_t place = 13; place < 16'000; place += 8) // lists of menus that lie within each other
            languages += Number(place, 8);
        SetTable(tables, 0xD0, languages + std::string(70'000, '\0'));
    });
    // The same discs are tried with the default settings and with a shrinking target, and the
    // codes must not differ.
    for (const Settings& settings : {Settings{}, Shrunk(Disc("full"))})
    {
        Copy(cut.Path(), settings).ExpectFailure("Failed 6");
        Copy(scrambled.Path(), settings).ExpectFailure("Failed 18");
        Copy(lying.Path(), settings).ExpectFailure("Failed 6");
    }
}

TEST(DvdCopy, TakesAUnitThatCannotBeDecodedAsItIs)
{
    const DiscCopy source("cinema");
    std::string damaged;
    source.Patch(L"VIDEO_TS/VTS_01_1.VOB", [&](std::string& vob) {
        // Bytes 100 to 1599 lie within the pack and leave its head alone, so the second search
        // finds the same pack again.
        vob.replace(FindMiddle(vob) + 100, 1500, 1500, '\x01');
        damaged = vob.substr(FindMiddle(vob), 2048);
    });
    Copy client(source.Path(), Shrunk(source.Path()));
    const Played copy(client.Make(), 1), original(source.Path(), 1);
    // The damaged pack comes through byte for byte, while the rest is shrunk enough for the whole
    // to reach its target.
    EXPECT_NE(copy.pictures.find(damaged), std::string::npos);
    EXPECT_EQ(copy.places, original.places);
    EXPECT_GE(copy.GetDecibels(original), 30);
    EXPECT_LE(GetSize(client.out.Path()), GetSize(source.Path()) / 2);
}
} // namespace
