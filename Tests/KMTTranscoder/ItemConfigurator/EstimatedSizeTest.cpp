/*
 * Checks the size that an item's option foretells, as seconds of the chosen range times the
 * bitrates of the streams in use. Fixed bitrates replace the engine's, and they are multiplied by
 * the seconds as they stand: a minute of sound at 10 gives 600. EstimatedItem ties a fake item,
 * its options and a profile together, and the tests change these between two questions, so each
 * answer has to be worked out anew. The root's option adds up the items below it.
 */
#include "KMTTranscoder/ItemConfigurator/OptionEstimatedOutputSize.h"

#include "KMTTranscoder/Options/ProfileOptions.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "KMTTranscoder/ProfileSchema/BitrateEstimates.h"
#include "Support/FakeItems.h"
#include "Support/GenericProfiles.h"

// These take the place of the engine's, so that the sizes are easy to follow.
void EstimateVideoBitrate(const CProfileWrapper&, ULONG* pMinimum, ULONG* pMaximum, ULONG* pExpected)
{
    *pMinimum = 900'000;
    *pExpected = 1'000'000;
    *pMaximum = 1'100'000;
}
// Tiny beside the video figures, so that a sum shows what went into it: 60'000'600 is sixty
// seconds of 1'000'000 and sixty of 10.
void EstimateAudioBitrate(const CProfileWrapper&, ULONG* pMinimum, ULONG* pMaximum, ULONG* pExpected)
{
    *pMinimum = 9;
    *pExpected = 10;
    *pMaximum = 11;
}

namespace
{
struct Size
{
    LONGLONG minimum, expected, maximum;
    bool operator==(const Size&) const = default;
};

// Starts from -1, which no estimate gives, so a call that succeeds without writing its result is
// noticed.
Size SizeOf(IKMTranscoderOptionEstimatedOutputSize* option)
{
    Size size{-1, -1, -1};
    EXPECT_EQ(option->GetEstimatedSize(&size.expected), S_OK);
    EXPECT_EQ(option->GetEstimatedSizeRange(&size.minimum, &size.maximum), S_OK);
    return size;
}

// An item of a minute that has one video and one audio stream unless its children say otherwise.
class EstimatedItem
{
public:
    explicit EstimatedItem(CComPtr<CComObject<FakeItem>> fake = Make<FakeItem>()) : item(fake)
    {
        // The length is in milliseconds. The callback reads the profile through this at the time
        // of the question, so a test can put in another one later, but the EstimatedItem must stay
        // where it is while the option may still call.
        size->InitializeForListItem(item, 60'000, 1, 1, [this](CProfileWrapper* pProfile) {
            *pProfile = CProfileWrapper(nullptr, profile);
            return S_OK;
        });
    }
    void AddStream(const wchar_t* type, LONG use = 1)
    {
        const auto stream = item->AddChild();
        stream->metaData[KMT_METADATA_ITEM_TYPE] = CComVariant(type);
        stream->AddOption<COptionUseItem>(KMT_OPTION_USEITEM)->SetUseItem(use);
    }

    CComPtr<IKMTranscoderProfileGeneric> profile = MakeGenericProfile(KMT_PROFILETYPE_KAVODIGITAL_GENERIC);
    // Has to stay above the options, whose initializers call AddOption on it in the order of
    // declaration.
    CComPtr<CComObject<FakeItem>> item;
    CComPtr<CComObject<COptionUseItem>> use = item->AddOption<COptionUseItem>(KMT_OPTION_USEITEM);
    CComPtr<CComObject<COptionAudioOnly>> audioOnly = item->AddOption<COptionAudioOnly>(KMT_OPTION_AUDIO_ONLY);
    CComPtr<CComObject<COptionRange>> range = item->AddOption<COptionRange>(KMT_OPTION_RANGE);
    CComPtr<CComObject<COptionEstimatedOutputSize>> size =
        item->AddOption<COptionEstimatedOutputSize>(KMT_OPTION_ESTIMATESIZE);
};
} // namespace

// Ranges count in units of 100 ns, 10'000'000 to the second, and an end of -1 means the end of the
// item. An end before the start leaves the whole minute. 599'990'001 leaves 9'999 units, less than
// a millisecond, and so nothing.
TEST(EstimatedSize, FollowsTheRange)
{
    const struct
    {
        LONGLONG start, end, seconds;
    } cases[] = {{0, -1, 60}, {10'000'000, -1, 59}, {0, 300'000'000, 30},
                 {5, 0, 60},  {599'990'001, -1, 0}, {9'000'000'000, -1, 0}};
    EstimatedItem item;
    item.audioOnly->SetAudioOnly(VARIANT_TRUE);
    for (const auto& [start, end, seconds] : cases)
    {
        item.range->SetRange(start, end);
        EXPECT_EQ(SizeOf(item.size), (Size{seconds * 9, seconds * 10, seconds * 11})) << start;
    }
}

// Without children the counts given at the start hold. Once there are streams they alone count:
// two used sounds give 2 * 60 * 10 = 1200, and the video is gone.
TEST(EstimatedSize, CountsUsedStreams)
{
    EstimatedItem item;
    EXPECT_EQ(SizeOf(item.size).expected, 60'000'600);
    item.AddStream(KMT_ITEM_TYPE_STREAMAUDIO);
    item.AddStream(KMT_ITEM_TYPE_STREAMAUDIO);
    item.AddStream(KMT_ITEM_TYPE_STREAMAUDIO, 0);
    EXPECT_EQ(SizeOf(item.size), (Size{1080, 1200, 1320}));
    item.profile = MakeGenericProfile(KMT_PROFILETYPE_AUDIO_MP3);
    EXPECT_EQ(SizeOf(item.size), (Size{540, 600, 660})) << "it holds one sound";
    // An unused item is no error; its size is simply 0.
    item.use->SetUseItem(0);
    EXPECT_EQ(SizeOf(item.size), (Size{0, 0, 0}));
}

TEST(EstimatedSize, FailsWithItsProfile)
{
    EstimatedItem item;
    // Set up again without the callback, so the profile that EstimatedItem holds is out of reach.
    item.size->Initialize(item.item, 60'000, 0, 1);
    // Must come back as 0, as a failing call still clears its result.
    LONGLONG size = -1;
    EXPECT_EQ(item.size->GetEstimatedSize(&size), E_FAIL); // no profile option
    EXPECT_EQ(size, 0);
}

TEST(EstimatedSize, AddsUpTheTree)
{
    const auto root = Make<FakeItem>();
    const auto total = Make<COptionEstimatedOutputSizeRoot>();
    LONGLONG size = -1;
    EXPECT_EQ(total->GetEstimatedSize(&size), E_POINTER);
    ASSERT_EQ(total->Initialize(root), S_OK);

    EstimatedItem file(root->AddChild()), title(root->AddChild());
    title.item->metaData[KMT_DVDITEM_METADATA_TYPE] = CComVariant(KMT_DVDITEM_METADATA_TYPE_TITLE);
    const auto split = title.item->AddOption<COptionSpliteByChapter>(KMT_OPTION_SPLITEBYCHAPTER);
    EstimatedItem chapter(title.item->AddChild());
    for (EstimatedItem* item : {&file, &title, &chapter})
        item->audioOnly->SetAudioOnly(VARIANT_TRUE);
    // Twenty seconds, worth 200; the chapter's five seconds are worth 50.
    title.range->SetRange(0, 200'000'000);
    chapter.range->SetRange(0, 50'000'000);

    // Title and chapter cover the same material, so only one level may count: the title while it
    // is whole, its chapters once it is split.
    EXPECT_EQ(SizeOf(total).expected, 600 + 200);
    split->SetSplitByChapter(1);
    EXPECT_EQ(SizeOf(total).expected, 600 + 50);
    chapter.use->SetUseItem(0);
    EXPECT_EQ(SizeOf(total).expected, 600);
}

// The option must notice that its item is gone before it uses the callback, which points into the
// destroyed EstimatedItem.
TEST(EstimatedSize, OutlivesItsItem)
{
    CComPtr<CComObject<COptionEstimatedOutputSize>> size;
    {
        EstimatedItem item;
        size = item.size;
    }
    LONGLONG bytes = -1;
    EXPECT_EQ(size->GetEstimatedSize(&bytes), E_POINTER);
    EXPECT_EQ(bytes, 0);
}
