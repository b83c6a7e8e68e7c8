// Which of a source's streams reach the target.
#include "Support/Conversions.h"
#include "Support/Film.h"
#include "Support/MediaGraph.h"

#include "Interfaces/KMTProfileProperties.h"

#include <filesystem>

namespace
{
// GoogleTest makes a new object for each test, so each one gets a folder of its own and the same
// file names can be used again.
class SourceStreams : public testing::Test
{
protected:
    // Without the streams of these numbers. Gives the job's result.
    std::string Convert(const std::string& source, const wchar_t* type, const std::string& target,
                        std::initializer_list<LONG> unused = {})
    {
        Conversions conversions;
        // ASSERT_EQ needs a function that returns nothing, so a failure is noted here and the job
        // runs all the same. Its result then goes to the caller.
        EXPECT_EQ(conversions.Add(folder.WidePath(source), type, folder.WidePath(target)), S_OK);
        for (const LONG stream : unused)
            conversions.Option<IKMTranscoderOptionUseItem>(KMT_OPTION_USEITEM, {0, stream})->SetUseItem(0);
        return conversions.Run().at(0);
    }

    const MediaFolder folder;
};

// Stream 0 is red, stream 1 is blue and stream 2 is the sound. The colour in the target so tells
// which picture stream was taken.
constexpr char TwoPictures[] = "-f lavfi -i color=red:s=64x48:r=25:d=1 -f lavfi -i color=blue:s=96x64:r=25:d=1 "
                               "-f lavfi -i sine=d=1 -map 0 -map 1 -map 2 ";

TEST_F(SourceStreams, AreThePicturesThatTheClientUses)
{
    folder.Make("two.mkv", TwoPictures);
    const struct
    {
        const wchar_t* type;
        const char* target;
    } targets[] = {{KMT_PROFILETYPE_KAVODIGITAL_GENERIC, "a.mp4"},
                   {KMT_PROFILETYPE_VIDEO_MPEG, "a.mpg"},
                   {KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC, "a.wmv"}};
    for (const auto& [type, target] : targets)
        for (const LONG unused : {0, 1})
        {
            SCOPED_TRACE(target + std::to_string(unused));
            ASSERT_EQ(Convert("two.mkv", type, target, {unused}), "Finished");
            const Film film(folder.Path(target));
            EXPECT_NEAR(static_cast<double>(film.pictures.size()), 25, 5);
            ASSERT_FALSE(film.pictures.empty());
            // Without stream 1 red is left, so byte 0 of the colour has to be high; without stream
            // 0 it is blue and byte 2.
            EXPECT_GT(film.pictures[0].At(0.5, 0.5)[unused ? 0 : 2], 200);
            EXPECT_EQ(film.sounds.size(), 1u);
        }
}

// Phones write such a track beside the usual one.
TEST_F(SourceStreams, LeaveOutSoundThatNobodyCanDecodeBesideOther)
{
    const std::string pictures = "-f lavfi -i color=red:s=64x48:r=25:d=1 -f lavfi -i sine=d=1 -map 0 ";
    // Renames the last mention of a codec. Old and new names have the same length, so that sizes
    // and offsets in the container still hold. In files with two sounds the last mention belongs
    // to the second, and the first stays playable.
    const auto spoil = [&](const char* name, std::string bytes, std::string_view known, std::string_view unknown) {
        bytes.replace(bytes.rfind(known), unknown.size(), unknown);
        folder.Write(name, bytes);
    };
    const std::string two = ReadBytes(folder.Make("two.mp4", pictures + "-map 1 -map 1 -c:a aac"));
    spoil("phone.mp4", two, "mp4a", "apac");
    // Also hides the description of the decoder: "free" marks a box of unused space, which readers
    // skip.
    spoil("phone.mp4", ReadBytes(folder.Path("phone.mp4")), "esds", "free");
    spoil("a.mkv", ReadBytes(folder.Make("two.mkv", pictures + "-map 1 -map 1 -c:a aac")), "A_AAC", "A_XYZ");
    spoil("only.mkv", ReadBytes(folder.Make("one.mkv", pictures + "-map 1 -c:a aac")), "A_AAC", "A_XYZ");
    for (const char* const source : {"two.mp4", "phone.mp4", "a.mkv"})
        for (const auto& [type, target] :
             {std::pair{KMT_PROFILETYPE_KAVODIGITAL_GENERIC, "a.mp4"}, {KMT_PROFILETYPE_VIDEO_MPEG, "a.mpg"}})
        {
            SCOPED_TRACE(source + std::string(target));
            ASSERT_EQ(Convert(source, type, target), "Finished");
            const Film film(folder.Path(target));
            EXPECT_GT(film.pictures.size(), 20u);
            ASSERT_FALSE(film.sounds.empty());
            // One second of sound has 44100 samples at the usual rate, so nearly all of the
            // playable track has to arrive.
            EXPECT_GT(film.sounds.begin()->second.samples.size(), 40000u);
        }
    EXPECT_EQ(Convert("only.mkv", KMT_PROFILETYPE_KAVODIGITAL_GENERIC, "b.mp4"), "Failed 6") << "its sound is lost";
}

// The players of AIFF can't be told of more, so the job says it before it has written that much.
TEST_F(SourceStreams, FailWhereTheirSoundIsTooLongForTheTarget)
{
    std::string head = ReadBytes(folder.Make("head.wav", "-f lavfi -i anullsrc=cl=stereo -t 0.1 -bitexact"));
    head.resize(44);
    // Just below the 4,294,967,295 that 32 bits can hold. At 44100 Hz, as the source is made, this
    // still fits, but at the target's 48000 Hz it grows to about 4,669,000,000 bytes and doesn't.
    const uint32_t size = 4'290'000'000, all = size + 36;
    memcpy(&head[4], &all, 4);
    memcpy(&head[40], &size, 4);
    // Lengthening the file fills it with zeros, which are silence, so no sound has to be written
    // to get this length.
    std::filesystem::resize_file(folder.Write("long.wav", head), size + 44ULL);
    const struct
    {
        double stop;
        const char* result;
    } cases[] = {{-1, "Failed 17"}, {1, "Finished"}};
    for (const auto& row : cases)
    {
        Conversions conversions;
        ASSERT_EQ(conversions.Add(folder.WidePath("long.wav"), KMT_PROFILETYPE_AUDIO_AIFF, folder.WidePath("a.aiff"),
                                  {{KMTAudioProperty::SampleRate, 48000}}, 0, row.stop),
                  S_OK);
        EXPECT_EQ(conversions.Run().at(0), row.result);
    }
    // Measures the file of the last row, so the job that finishes has to stay behind the one that
    // fails.
    EXPECT_NEAR(SecondsOfSound(folder.Path("a.aiff")), 1, 0.001);
}

TEST_F(SourceStreams, CountInTheSizeEstimateAsTheTargetHoldsThem)
{
    folder.Make("film.mkv", "-f lavfi -i color=red:s=64x48:r=25:d=6 -f lavfi -i sine=d=6 -map 0 -map 1 -map 1 -map 1");
    Conversions conversions;
    ASSERT_EQ(conversions.Add(folder.WidePath("film.mkv"), KMT_PROFILETYPE_AUDIO_MP3, folder.WidePath("a.mp3")), S_OK);
    LONGLONG size = 0;
    const auto estimate = conversions.Option<IKMTranscoderOptionEstimatedOutputSize>(KMT_OPTION_ESTIMATESIZE, {0});
    EXPECT_EQ(estimate->GetEstimatedSize(&size), S_OK);
    ASSERT_EQ(conversions.Run().at(0), "Finished");
    const auto real = static_cast<double>(ReadBytes(folder.Path("a.mp3")).size());
    // The source has a picture and three sounds, while the target holds a single sound. An
    // estimate that counted all three would be about three times too high.
    EXPECT_NEAR(static_cast<double>(size), real, real / 10);
}
} // namespace
