// What the analysis finds on DVDs, and its saved state.
#include "DiscClient.h"
#include "Support/FakeStreams.h"

namespace
{
// A line for each video stream.
std::string Describe(IKMTranscoderItemConfigurator* item)
{
    CComPtr<IKMTranscoderOptionVideoAnalysisResult> result;
    CComPtr<IKMTranscoderOptions> options;
    CComVariant value;
    item->GetItemOptions(&options);
    options->GetOption(CComBSTR(KMT_OPTION_VIDEOANALYSISRESULT), &value);
    // A node that offers the analysis result ends the walk here, with its line or with nothing;
    // the others hand the walk on to their children.
    if (SUCCEEDED(CComUtils::CopyVariantToComPointer(&value, &result)))
    {
        using Result = IKMTranscoderOptionVideoAnalysisResult;
        LONGLONG time = 0;
        VARIANT_BOOL isTelecined = 0, isInterlaced = 0, isTopFirst = 0;
        // No frame time means no analysis. The empty answer makes a whole tree that wasn't
        // analysed read as an empty string, which the tests compare with.
        if (FAILED(result->get_AvgTimePerFrame(&time)))
            return "";
        result->get_IsTelecined(&isTelecined);
        result->get_IsInterlaced(&isInterlaced);
        result->get_IsTopFieldFirst(&isTopFirst);
        std::string text = std::to_string(time) + (isTelecined ? " telecine" : "") +
                           (isInterlaced ? " interlaced" : "") + (isTopFirst ? " top" : "");
        // Once there is a frame time, the sizes must be there too. They are told as width and
        // height, then the crop at left, top, right and bottom.
        for (const auto get : {&Result::get_Width, &Result::get_Height, &Result::get_CropLeft, &Result::get_CropTop,
                               &Result::get_CropRight, &Result::get_CropBottom})
        {
            LONG number = -1;
            EXPECT_EQ((result.p->*get)(&number), S_OK);
            text += " " + std::to_string(number);
        }
        return text + "\n";
    }
    std::string text;
    for (LONG i = 0, count = 0; SUCCEEDED(item->GetChildCount(&count)) && i < count; ++i)
        text += Describe(ChildOf(item, i));
    return text;
}

class Analysis : public DiscClient
{
public:
    explicit Analysis(const std::wstring& path, const wchar_t* kind = KMT_TRANSCODERID_DVDANALYSIS) : DiscClient(kind)
    {
        // EXPECT_EQ and not ASSERT_EQ, which can't be used in a constructor.
        EXPECT_EQ(OpenDisc(path), S_OK);
    }
    std::string Save(KMT_SerializationType type)
    {
        const CComPtr<IStream> stream = StreamWith("");
        EXPECT_EQ(State()->Serialize(stream, type), S_OK);
        return BytesOf(stream);
    }
    HRESULT Load(const std::string& bytes, KMT_SerializationType type)
    {
        const CComPtr<IStream> stream = StreamWith(bytes);
        stream->Seek({}, STREAM_SEEK_SET, nullptr);
        return State()->Deserialize(stream, type);
    }

private:
    CComPtr<IKMTranscoderOptionSerialization> State()
    {
        return TranscoderOption<IKMTranscoderOptionSerialization>(KMT_OPTION_SERIALIZATION);
    }
};

// Each title, then its chapters or angles.
constexpr char Full[] = "400000 352 288 8 32 16 48\n"
                        "400000 352 288 8 64 16 48\n"
                        "400000 352 288 8 32 16 48\n"
                        "400000 352 288 8 32 16 48\n"
                        "400000 interlaced 352 288 0 0 0 0\n"
                        "400000 interlaced top 352 288 0 0 0 0\n"
                        "400000 interlaced 352 288 0 0 0 0\n"
                        "400000 352 288 0 0 0 0\n"
                        "400000 352 288 0 0 0 0\n";
// 333666 is a picture at 30000/1001 per second in units of 100 ns, cut from 333,666.7, just as
// 400000 above is one at 25 per second.
constexpr char Cinema[] = "333666 telecine top 352 480 0 0 0 0\n"
                          "333666 telecine top 352 480 0 0 0 0\n"
                          "333666 telecine 352 480 0 0 0 0\n" // it begins in the middle of the four pictures
                          "333666 telecine top 352 480 0 0 0 0\n"
                          "333666 telecine top 352 480 0 0 0 0\n";

TEST(DvdAnalysis, TellsTheTruthInTheHeldTreeAndInANewOne)
{
    // Both modes have to find the same, so the truth is written once.
    for (const KMT_AnalysisMode mode : {KMT_AnalysisMode_Fast, KMT_AnalysisMode_Full})
    {
        for (const auto& [disc, truth] : {std::pair<std::string, std::string>{"full", Full}, {"cinema.iso", Cinema}})
        {
            Analysis client(TestDisc(disc));
            // Gives the check for an empty folder its meaning: the analysis has a place to write
            // to and still leaves no file.
            client.SetTargetFolder(client.out / L"");
            client.TranscoderOption<IKMTranscoderOptionDvdAnalysisMode>(KMT_OPTION_DVDANALYSISMODE)
                ->SetAnalysisMode(mode);
            const auto held = client.Item({});
            EXPECT_EQ(Describe(held), "");
            ASSERT_EQ(client.Run(), Results{"Finished"});
            // The tree taken before the run is filled with the results, yet the client hands out a
            // new one afterwards; both have to agree.
            EXPECT_EQ(Describe(held), truth);
            EXPECT_NE(client.Item({}), held);
            EXPECT_EQ(Describe(client.Item({})), truth);
            EXPECT_TRUE(is_empty(client.out.Path()));
        }
    }
}

TEST(DvdAnalysis, ComesBackFromItsStateAndRefusesOthers)
{
    Analysis first(TestDisc("full")), other(TestDisc("pal"));
    ASSERT_EQ(first.Run(), Results{"Finished"});
    for (const KMT_SerializationType type : {KMT_SerializationType_Xml, KMT_SerializationType_Binary})
    {
        const std::string state = first.Save(type);
        std::string changed = state;
        // Flips the lowest bit of one late character and keeps the length: in XML the last 0
        // becomes a 1, in the binary state the last zero byte does.
        changed[state.find_last_of(type == KMT_SerializationType_Xml ? '0' : '\0')] ^= 1;

        // The state comes from the folder and is loaded for the image, into a client of another
        // kind, so it can't depend on the path it was made from.
        Analysis copier(TestDisc("full.iso"), KMT_TRANSCODERID_DVDTODVD);
        const auto held = copier.Item({});
        const std::string empty = copier.Save(type);
        EXPECT_EQ(copier.Load(state, type), S_OK);
        EXPECT_EQ(Describe(held), Full);
        // Another disc's state, one changed bit, a lost end and no bytes at all get the same code.
        // The save that follows shows that the refusals left the loaded results as they were.
        for (const std::string& bad : {other.Save(type), changed, state.substr(0, state.size() - 52), std::string()})
            EXPECT_EQ(copier.Load(bad, type), HRESULT_FROM_WIN32(ERROR_INVALID_DATA));
        EXPECT_EQ(copier.Save(type), state);
        EXPECT_EQ(copier.Load(empty, type), S_OK);
        EXPECT_EQ(Describe(held), "");
    }
}

TEST(DvdAnalysis, ThatIsCancelledOrFailsPublishesNothing)
{
    const DiscCopy disc("full");
    Analysis client(disc / L"");
    client.Start();
    // Waits until the job is at work, so the cancel meets an analysis under way and not one still
    // to begin.
    client.PauseInWork();
    client.Cancel();
    EXPECT_EQ(StateOf(client.Job(0)), TranscoderJobState_Aborted);
    EXPECT_EQ(Describe(client.Item({})), "");

    ASSERT_EQ(client.Run(), Results{"Finished"});
    disc.Patch(L"VIDEO_TS/VTS_03_1.VOB", [](std::string& vob) { vob.resize(vob.size() / 2); });
    EXPECT_EQ(client.Run(), Results{"Failed 6"});
    // The failed run met a file cut to half its length and leaves the results of the run before in
    // place.
    EXPECT_EQ(Describe(client.Item({})), Full);
    EXPECT_EQ(DiscClient(KMT_TRANSCODERID_DVDANALYSIS).Run(), Results{"Failed 2"});
}
} // namespace
