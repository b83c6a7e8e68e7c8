/*
 * Drives the audio CD transcoder with small disc images and compares its output with the samples
 * the images were made from. A test usually writes an image into the temporary folder, opens it,
 * sets profiles and options by item, runs the jobs and then looks at results and files. The disc
 * has to come first, because the items exist only once there is one. A disc object can also be
 * handed in directly, which lets a test slow down or spoil the reading. Items count from 0 and
 * file names from 1, so item 0 becomes Track 01.
 */
#include "Interfaces/KMTProfileProperties.h"
#include "Interfaces/KMTProfiles.h"
#include "Support/CdImage.h"
#include "Support/FakeItems.h"
#include "Support/TempFolder.h"
#include "Support/TranscoderClient.h"

#include <ClassTable.h>

#include <atomic>

namespace
{
// The cue sheet type of a data track with raw blocks of 2352 bytes, the same size as the blocks of
// audio.
constexpr char Data[] = "MODE1/2352";

class AudioCdTranscoder : public TranscoderClient
{
protected:
    AudioCdTranscoder() : TranscoderClient(KMT_TRANSCODERID_AUDIOCD) {}

    HRESULT Open(const std::string& path) { return OpenDisc(WideFromUtf8(path)); }
    HRESULT Load(const CdImage& image) { return Open(image.Write(folder.Path(""))); }
    // Gives the transcoder a disc object without any path. The result is returned as it is, since
    // some tests expect a refusal.
    HRESULT HandIn(IUnknown* disc)
    {
        return Source<IKMTranscoderConfiguratorSourceAudioCd>(KMT_CONFIGURATOR_SOURCE_AUDIOCD)
            ->SetCdRipDiscAccess(disc);
    }
    // Lets go of the current transcoder before SetUp runs again. The folder stays, so files
    // written earlier can still be opened or compared.
    void Restart()
    {
        transcoder = nullptr;
        SetUp();
    }
    void SetName(LONG item, const std::wstring& name)
    {
        Option<IKMTranscoderOptionSetOutputFileName>(item, KMT_OPTION_SETOUTPUTFILENAME)
            ->SetOutputFileName(CComBSTR(name), VARIANT_FALSE);
    }
    std::string Sound(const std::string& name) { return DecodeSound(Out(name)); }
    std::string Tag(const std::string& name, const std::string& tag)
    {
        return AskAbout(Out(name), "format_tags=" + tag);
    }
};

TEST_F(AudioCdTranscoder, TracksAreTheSamplesOfTheImageAlsoBehindData)
{
    // Sample set 0 belongs to the data track, so the audio is in sets 1 to 3, while its items are
    // 0 to 2. The last track is a single block long.
    const CdImage image({{20, "", Data}, {101}, {33}, {1}});
    ASSERT_EQ(Load(image), S_OK);
    for (const auto& [type, extension] :
         {std::pair{+KMT_PROFILETYPE_AUDIO_WAVE, ".wav"}, std::pair{+KMT_PROFILETYPE_AUDIO_FLAC, ".flac"}})
    {
        for (LONG i = 0; i < 3; ++i)
            ASSERT_EQ(SetGeneric(i, type), S_OK);
        Run();
        ASSERT_EQ(JobResults(), Names(3, "Finished"));
        // EXPECT_TRUE around the comparison keeps a failure from printing two whole tracks of
        // binary data.
        for (int i = 1; i <= 3; ++i)
            EXPECT_TRUE(Sound("Track 0" + std::to_string(i) + extension) == image.samples[i]) << i << extension;
    }
    LONG index = 0;
    Option<IKMTranscoderOptionGracenoteConfig>(0, KMT_OPTION_GRACENOTECONFIG)->GetTrackIndex(&index);
    // The index counts the data track as well: item 0 is the second track of the disc.
    EXPECT_EQ(index, 1);
}

TEST_F(AudioCdTranscoder, EachFormatHasTheToneAndLengthOfItsTrack)
{
    // The position in this table is the item number, so the number in each file name has to follow
    // the order of the rows.
    const struct
    {
        const wchar_t* type;
        std::string file;
        Settings settings{};
    } formats[] = {
        {KMT_PROFILETYPE_AUDIO_MP3, "Track 01.mp3"},
        {KMT_PROFILETYPE_AUDIO_AAC, "Track 02.mp4"},
        {KMT_PROFILETYPE_AUDIO_AAC, "Track 03.mp4", {{KMTAudioProperty::EncodingPass, 2}}},
        {KMT_PROFILETYPE_KAVODIGITAL_GENERIC, "Track 04.mp4"},
        {KMT_PROFILETYPE_AUDIO_OGG_VORBIS, "Track 05.ogg"},
        {KMT_PROFILETYPE_AUDIO_AIFF, "Track 06.aiff"},
        {KMT_PROFILETYPE_AUDIO_AC3, "Track 07.ac3"},
        {KMT_PROFILETYPE_AUDIO_APE, "Track 08.ape"},
    };
    // 75 blocks are one second of CD sound, or 44,100 samples for each channel.
    ASSERT_EQ(Load(CdImage(std::vector<CdTrack>(std::size(formats), {75}))), S_OK);
    // A video profile is refused, and the item must still take an audio profile afterwards.
    EXPECT_EQ(SetGeneric(0, KMT_PROFILETYPE_VIDEO_MPEG), E_INVALIDARG);
    for (LONG i = 0; i < std::ssize(formats); ++i)
        ASSERT_EQ(SetGeneric(i, formats[i].type, formats[i].settings), S_OK);
    Run();
    EXPECT_EQ(JobResults(), Names(std::size(formats), "Finished"));
    for (int i = 0; i < std::ssize(formats); ++i)
    {
        // Decoded to one channel of signed 8-bit samples, so the length of the string is the
        // number of samples.
        const std::string sound = DecodeSound(folder.Path("out/" + formats[i].file), "s8", "-ac 1 -ar 44100");
        int periods = 0;
        bool isHigh = false;
        // A period is counted when the sound rises above 10, and the next one only after it has
        // fallen below -10, so noise around zero adds nothing. The assignment yields 1 on the way
        // up and 0 on the way down.
        for (const signed char sample : sound)
            if (isHigh ? sample < -10 : sample > 10)
                periods += isHigh = !isHigh;
        // Encoders may pad the sound, so 3000 samples, about 68 ms, are allowed either way.
        EXPECT_NEAR(static_cast<double>(sound.size()), 44100, 3000) << formats[i].file;
        // One second of each track must hold as many periods as its tone has hertz: 300 for the
        // first track, 600 for the second and so on.
        EXPECT_NEAR(periods, (i + 1) * 300, 10) << formats[i].file;
    }
}

TEST_F(AudioCdTranscoder, ChosenTrackAndRange)
{
    const CdImage image({{10}, {225}});
    ASSERT_EQ(Load(image), S_OK);
    Option<IKMTranscoderOptionUseItem>(0, KMT_OPTION_USEITEM)->SetUseItem(0);
    SetGeneric(1, KMT_PROFILETYPE_AUDIO_WAVE);
    // The range is in units of 100 ns: 0.51 s is sample 22,491 and 2 s is sample 88,200, with 4
    // bytes for each stereo sample. The start falls inside a block of 588 samples, so the cut has
    // to be exact to the sample.
    Option<IKMTranscoderOptionRange>(1, KMT_OPTION_RANGE)->SetRange(5'100'000, 20'000'000);
    Run();
    ASSERT_EQ(Files(), Names{"Track 02.wav"});
    EXPECT_TRUE(Sound("Track 02.wav") == image.samples[1].substr(22491 * 4, (88200 - 22491) * 4));
}

TEST_F(AudioCdTranscoder, TextsOfTheDiscGiveNamesAndTags)
{
    // One sheet mixes UTF-8 with a title in single-byte Latin-1, and both must be read. That title
    // is split in two because the e would otherwise be taken as part of the hexadecimal escape.
    // The third track tries to climb out of the output folder through its title.
    ASSERT_EQ(Load(CdImage({{8, "TITLE \"Intro\""},
                            {8, "TITLE \"Old\""},
                            {8, "TITLE \"../../Up\"\nPERFORMER \"AC/DC\"\nCOMPOSER \"Bach\"\nGENRE Rock"},
                            {8, "TITLE \"Gr\xFC\xDF"
                                "e\""},
                            {8, "TITLE \"Grüße \"live\" 東京\""},
                            {8, "TITLE \"Named\""}},
                           "\xEF\xBB\xBFTITLE \"The Album\"\nREM DATE 1999\nPERFORMER \"The Band\"")),
              S_OK);
    ASSERT_EQ(Option<IKMTranscoderOptionEditMetaData>(1, KMT_OPTION_EDITMETADATA)
                  ->SetMetaData(MakeView({{KMT_METADATA_TITLE, L"New"}})),
              S_OK);
    SetName(5, L"mine.mp3");
    Run();
    const Names names = Files();
    // An edited title replaces that of the disc, and a performer of the track goes before the
    // performer of the album. Slashes and quotes become underscores. A name given by hand replaces
    // the whole pattern.
    ASSERT_EQ(names, (Names{"Track 01 - Intro (The Band).mp3", "Track 02 - New (The Band).mp3",
                            "Track 03 - .._.._Up (AC_DC) - Bach - Rock.mp3", "Track 04 - Grüße (The Band).mp3",
                            "Track 05 - Grüße _live_ 東京 (The Band).mp3", "mine.mp3"}));
    // No profile was set for this item, so MP3 is the default.
    EXPECT_EQ(AskAbout(folder.Path("out/" + names[0]), "stream=codec_name"), "mp3");
    EXPECT_EQ(Tag(names[0], "title"), "Intro");
    EXPECT_EQ(Tag(names[0], "artist"), "The Band");
    EXPECT_EQ(Tag(names[0], "album"), "The Album");
    EXPECT_EQ(Tag(names[1], "title"), "New");
    EXPECT_EQ(Tag(names[3], "title"), "Grüße");
    EXPECT_EQ(Tag(names[3], "track"), "4");
}

TEST_F(AudioCdTranscoder, LongTextsGiveNamesThatFilesCanHave)
{
    // Each ü takes 2 bytes in UTF-8, so the title alone would need 300 bytes, more than the 255
    // that common Linux file systems allow for a name.
    const std::wstring title(150, L'ü');
    ASSERT_EQ(Load(CdImage({{8}})), S_OK);
    Option<IKMTranscoderOptionEditMetaData>(0, KMT_OPTION_EDITMETADATA)
        ->SetMetaData(MakeView({{KMT_METADATA_TITLE, title.c_str()}}));
    TranscoderOption<IKMTranscoderOptionActionOnError>(KMT_OPTION_ACTIONONERROR)
        ->SetAction(KMT_Error_FileExists, KMT_Action_NewName);
    // The second run meets the file of the first and has to choose a new name. Both keep 116
    // letters: 11 + 232 + 4 is 247 bytes, and with " (2)" it is 251.
    for (const std::string end : {".mp3", " (2).mp3"})
    {
        Run();
        EXPECT_EQ(JobResults(), Names{"Finished"});
        EXPECT_EQ(std::ranges::count(Files(), "Track 01 - " + Utf8FromWide(title.substr(0, 116)) + end), 1) << end;
    }
}

TEST_F(AudioCdTranscoder, WhatIsNoWholeAudioCdIsRefused)
{
    const CdImage good({{80}, {10}});
    // Each case ends with a new transcoder, so no error or disc is carried over into the next one.
    const auto refuses = [&](const std::string& path, const std::string& what) {
        EXPECT_TRUE(FAILED(Open(path))) << what;
        EXPECT_EQ(ErrorOf(AllJobs()), KMT_Error_NotValidCD) << what;
        Restart();
    };
    // Shows that the unchanged image is accepted; otherwise the refusals below would prove
    // nothing.
    ASSERT_EQ(Load(good), S_OK);
    for (const std::string& path : {std::string(), folder.Path(""), folder.Path("none.cue"), std::string("/dev/zero")})
        refuses(path, path);
    // The image has 90 blocks. The sizes are an empty file, an end inside track 1, an end exactly
    // where track 2 should begin, and a file that is one byte short.
    for (const size_t size : {size_t{0}, 50 * CdImage::BlockSize, 80 * CdImage::BlockSize, good.bytes.size() - 1})
    {
        CdImage cut = good;
        cut.bytes.resize(size);
        refuses(cut.Write(folder.Path("")), std::to_string(size));
    }
    // Track 2 starts at 00:01:05, which is 75 + 5 = 80 blocks. The replacements put it at the
    // start of track 1, use a frame number above 74, and give minutes too large for a 32-bit
    // number.
    const std::pair<std::string, std::string> changes[] = {
        {"BINARY", "WAVE"},
        {"BINARY", "MOTOROLA"},
        {"  TRACK 02", "FILE \"other.bin\" BINARY\nTRACK 02"},
        {"01 AUDIO", "01 MODE1/2048"},
        {"00:01:05", "00:00:00"},
        {"00:01:05", "00:00:80"},
        {"00:01:05", "99999999999:00:00"},
        {"INDEX 01 00:00:00", ""},
        {"FILE", "REM"},
    };
    for (const auto& [from, to] : changes)
    {
        CdImage odd = good;
        // Only the first match is replaced. If a text is not in the sheet, replace throws, so a
        // change that no longer fits can't pass unnoticed.
        odd.sheet.replace(odd.sheet.find(from), from.size(), to);
        refuses(odd.Write(folder.Path("")), from + " to " + to);
    }
    refuses(CdImage({{10, "", Data}}).Write(folder.Path("")), "only data");
}

TEST_F(AudioCdTranscoder, WithoutADiscNothingStarts)
{
    CComPtr<IKMTranscoderItemConfigurator> root;
    {
        // The class is gone only inside these braces; the load after them needs it again.
        const ClassRemoval removal(CLSID_KMCdRipDiscAccessFactory);
        EXPECT_TRUE(FAILED(Load(CdImage({{5}}))));
        EXPECT_EQ(ErrorOf(AllJobs()), KMT_Error_ComponentMissing);
    }
    ASSERT_EQ(Load(CdImage({{5}})), S_OK);
    EXPECT_TRUE(FAILED(Open("/")));
    EXPECT_EQ(transcoder->GetItemConfigurator(&root), S_OK); // the items stay, their disc is gone
    EXPECT_EQ(transcoder->StartTranscoder(), E_POINTER);
    // The transcoder serves here as an object that is not a disc.
    EXPECT_EQ(HandIn(transcoder), E_NOINTERFACE);
    // Handing in null is allowed and takes the items away too, unlike the failed Open above.
    EXPECT_EQ(HandIn(nullptr), S_OK);
    EXPECT_EQ(transcoder->GetItemConfigurator(&root), E_POINTER);
    EXPECT_EQ(transcoder->StartTranscoder(), E_POINTER);
    EXPECT_EQ(ErrorOf(AllJobs()), KMT_Error_NotValidSource);
    EXPECT_EQ(Files(), Names{});
}

TEST_F(AudioCdTranscoder, TheSamePathIsOpenedAgain)
{
    const CdImage first({{8}, {8}}), second({{9}});
    const auto isTrackUsed = [&] {
        LONG use = 0;
        Option<IKMTranscoderOptionUseItem>(0, KMT_OPTION_USEITEM)->GetUseItem(&use);
        return use == 1;
    };
    ASSERT_EQ(Load(first), S_OK);
    // This choice is the marker: it survives when the same disc comes back and is reset when
    // another one does.
    Option<IKMTranscoderOptionUseItem>(0, KMT_OPTION_USEITEM)->SetUseItem(0);
    SetGeneric(1, KMT_PROFILETYPE_AUDIO_WAVE);
    EXPECT_TRUE(FAILED(Open(folder.Path("none.cue"))));
    ASSERT_EQ(Open(folder.Path("disc.cue")), S_OK); // the same disc as before
    EXPECT_FALSE(isTrackUsed());
    Run();
    EXPECT_EQ(Files(), Names{"Track 02.wav"});
    EXPECT_TRUE(Sound("Track 02.wav") == first.samples[1]);

    ASSERT_EQ(Load(second), S_OK); // under the same path
    // The path is the same but the image is new, so the choices made for the old disc must not
    // apply to it.
    EXPECT_TRUE(isTrackUsed());
    SetGeneric(0, KMT_PROFILETYPE_AUDIO_WAVE);
    Run();
    EXPECT_TRUE(Sound("Track 01.wav") == second.samples[0]);
}

TEST_F(AudioCdTranscoder, NoJobWritesOverTheImage)
{
    const CdImage image({{5}, {5}});
    image.Write(folder.Path(""));
    // Opened through a URL and by the data file instead of the sheet.
    ASSERT_EQ(Open("file://" + folder.Path("disc.bin")), S_OK);
    TranscoderOption<IKMTranscoderOptionActionOnError>(KMT_OPTION_ACTIONONERROR)->SetAction(KMT_Error_FileExists, 4);
    // The two outputs are aimed at the files of the disc that is being read. The jobs finish, and
    // both files must still hold their old bytes.
    SetName(0, folder.WidePath("disc.cue"));
    SetName(1, folder.WidePath("disc.bin"));
    Run();
    EXPECT_EQ(JobResults(), Names(2, "Finished"));
    EXPECT_EQ(ReadBytes(folder.WidePath("disc.cue")), image.sheet);
    EXPECT_TRUE(ReadBytes(folder.WidePath("disc.bin")) == image.bytes);
}

TEST_F(AudioCdTranscoder, ATrackThatCannotBeReadToItsEndFails)
{
    // With 100 blocks in each track, first / 100 is the track and first % 100 the place within it.
    const auto cd = WatchedCd::Open(CdImage(std::vector<CdTrack>(5, {100})).Write(folder.Path("")));
    cd->afterRead = [](ULONG first, ULONG, ULONG& read) {
        // Each track in its own way: an error, nothing more, no whole block, more than fits; the last one is sound.
        const ULONG bytes[] = {read, 0, 100, read + 2352, read};
        // Reads that start in the first 64 blocks of a track go through, so the trouble comes
        // after the job has begun to receive sound.
        if (first % 100 < 64)
            return S_OK;
        read = bytes[std::min(first / 100, 4u)];
        // Only the first track reports an error. The next three claim success, so the wrong byte
        // count alone has to give them away.
        return first < 100 ? E_FAIL : S_OK;
    };
    ASSERT_EQ(HandIn(cd->GetUnknown()), S_OK);
    Run();
    EXPECT_EQ(JobResults(), (Names{"Failed 6", "Failed 6", "Failed 6", "Failed 6", "Finished"}));
    // The failed jobs leave no partial files behind.
    EXPECT_EQ(Files(), Names{"Track 05.mp3"});
}

TEST_F(AudioCdTranscoder, ProgressRisesPauseHoldsTheReadingAndCancelEndsIt)
{
    constexpr int blocks = 3000;
    const auto cd = WatchedCd::Open(CdImage({{blocks}}).Write(folder.Path("")));
    // The callback holds its own share of the counter, so the counter lives as long as the
    // callback does.
    const auto reached = std::make_shared<std::atomic<ULONG>>(0);
    cd->afterRead = [reached](ULONG first, ULONG count, ULONG&) {
        Sleep(100); // a slow drive
        *reached = first + count;
        return S_OK;
    };
    ASSERT_EQ(HandIn(cd->GetUnknown()), S_OK);
    SetGeneric(0, KMT_PROFILETYPE_AUDIO_WAVE);
    ASSERT_EQ(transcoder->StartTranscoder(), S_OK);
    WaitForProgress();
    EXPECT_GT(ProgressOf(AllJobs()), 0);
    transcoder->Pause();
    // A read under way may still end after Pause, so the test waits until the counter stands
    // still. It must then be below 3000, or the pause came too late to prove anything.
    WaitUntilStill([&] { return reached->load(); }, 1000);
    EXPECT_LT(*reached, ULONG{blocks});
    // The job is cancelled while paused; it has to end all the same and leave no file.
    transcoder->CancelTranscoder();
    EXPECT_EQ(JobResults(), Names{"Aborted"});
    EXPECT_EQ(Files(), Names{});
}

TEST_F(AudioCdTranscoder, TwoTranscodersShareADisc)
{
    const CdImage image({{300}, {300}});
    const auto cd = WatchedCd::Open(image.Write(folder.Path("")));
    CComPtr<IKMTranscoder> both[2];
    for (LONG i = 0; i < 2; ++i)
    {
        // Restart drops the fixture's pointer, but the array keeps the first transcoder alive.
        // Each of the two reads one track and has the other switched off.
        Restart();
        ASSERT_EQ(HandIn(cd->disc), S_OK);
        SetGeneric(i, KMT_PROFILETYPE_AUDIO_WAVE);
        Option<IKMTranscoderOptionUseItem>(1 - i, KMT_OPTION_USEITEM)->SetUseItem(0);
        both[i] = transcoder;
    }
    // The first transcoder is started without waiting, and Run then works with the second, so both
    // can read from the disc at the same time.
    ASSERT_EQ(both[0]->StartTranscoder(), S_OK);
    Run();
    // The helpers look at the fixture's transcoder, so it is switched back to wait for the end of
    // the first one's job.
    transcoder = both[0];
    ASSERT_TRUE(Eventually([&] { return HasEnded(Job(0)); }));
    EXPECT_TRUE(Sound("Track 01.wav") == image.samples[0]);
    EXPECT_TRUE(Sound("Track 02.wav") == image.samples[1]);
}
} // namespace
