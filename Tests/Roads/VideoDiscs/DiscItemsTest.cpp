// The trees of DVDs and Blu-rays, and the jobs that come of them.
#include "DiscClient.h"

#include "Helper/DirectShowHelper.h"
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorDvd.h"
#include "KMTTranscoder/Options/ItemTree.h"
#include "KMTTranscoder/TranscoderManager/KMTVideoDisc.h"
#include "KMTTranscoder/TranscoderManager/KMVideoDvdProgressCallback.h"
#include "Support/Com.h"
#include "Support/RecordingLogger.h"

#include <KavoDvdOperations.h>
#include <KavoFilters.h>

namespace
{
namespace fs = std::filesystem;

// "00000000 Title 'Title 1' 6000 @0 @1840 (…)": name, type, values, chapters and children.
std::string Describe(IKMTranscoderItemConfigurator* item, const std::wstring& prefix, int depth)
{
    // A node's name is written by its parent, so the text of a root without type or values is just
    // the newline that opens the expected strings.
    std::wstring text;
    CComPtr<IKMCFPropertyView> values;
    EXPECT_EQ(item->GetItemMetaData(&values), S_OK);
    // Values that are missing or empty are left out, so a stream without a language shows its type
    // alone. The others are cut after their last dot; where there is no dot, npos + 1 wraps to 0
    // and the whole value stays.
    for (const wchar_t* const key : {L"Type", L"Duration", L"Audio.ISO639Alpha2", L"Subtitle.ISO639Alpha2"})
        if (CComBSTR value; SUCCEEDED(GetMetaDataValue(values, (prefix + key).c_str(), &value)) && value.Length())
            text += L" " + value.Text().substr(value.Text().rfind(L'.') + 1);
    LONG count = 0;
    if (CComPtr<IKMTranscoderOptionChapters> chapters; SUCCEEDED(GetOptionById(item, KMT_OPTION_CHAPTERS, &chapters)))
        for (LONG i = 0; SUCCEEDED(chapters->GetChapterCount(&count)) && i < count; ++i)
        {
            CComBSTR name, language;
            LONGLONG start = 0, end = 0;
            chapters->GetChapter(i, &name, &language, &start, &end);
            // Starts come in units of 100 ns and are told in milliseconds, as the duration is:
            // 18,400,000 gives @1840. The chapters of the first PAL title, 1840, 1920 and 2240
            // long, thus start at 0, 1840 and 3760 and end at its 6000.
            text += L" @" + std::to_wstring(start / 10'000);
        }
    std::string all = Utf8FromWide(text) + "\n";
    // Stops below the children of the titles: the root has depth 0, titles 1 and their children 2.
    // The depth is tested first, so the count isn't asked for at the last level.
    for (LONG i = 0; depth < 2 && SUCCEEDED(item->GetChildCount(&count)) && i < count; ++i)
    {
        CComBSTR name;
        CComPtr<IKMTranscoderItemConfigurator> child;
        item->GetChildName(i, &name);
        item->GetChild(name, &child);
        all += std::string(depth, ' ') + Utf8FromWide(name.Text()) + ":" + Describe(child, prefix, depth + 1);
    }
    return all;
}

TEST(DiscTree, IsWhatWasAuthoredInFolderAndImage)
{
    // A folder and an image of the same disc have to give the same text, names and order included.
    // A title with angles shows no values of its own; they stand at the angles.
    for (const std::string disc : {"pal", "pal.iso"})
        EXPECT_EQ(Describe(DiscClient(disc).Item({}), L"DvdItem.MetaData.", 0), R"(
00000000: Title 6000 @0 @1840 @3760
 00000000: StreamVideo
 00000001: StreamAudio en
 00000002: StreamAudio de
 00000003: StreamSubtitle fr
 00000004: Chapter 1840
 00000005: Chapter 1920
 00000006: Chapter 2240
00000001: Title 2400 @0 @1200
 00000000: StreamVideo
 00000001: StreamAudio
 00000002: Chapter 1200
 00000003: Chapter 1200
00000002: TitleMultiAngle
 00000000: Angle 4240 @0 @1200 @3040
 00000001: Angle 4240 @0 @1200 @3040
)");
    // Chapters are told at the title alone here and don't become children, unlike on the DVD.
    for (const std::string disc : {"bluray", "bluray.iso"})
        EXPECT_EQ(Describe(DiscClient(disc).Item({}), L"BdItem.MetaData.", 0), R"(
00001 Title 1: Title 6000 @0 @1840 @3760
 4113 Video 1: StreamVideo
 4352 Audio 1: StreamAudio en
 4353 Audio 2: StreamAudio de
00002 Title 2: TitleMultiAngle
 00002-1 Angle 1: Angle 4240 @0 @1200 @3040
 00002-2 Angle 2: Angle 4240 @0 @1200 @3040
00003 Title 3: Title 2400 @0
 4113 Video 1: StreamVideo
 4352 Audio 1: StreamAudio en
 4353 Audio 2: StreamAudio de
00004 Title 4: Title 5360 @0
 4113 Video 1: StreamVideo
 4352 Audio 1: StreamAudio en
00005 Title 5: Title 5520 @0
 4113 Video 1: StreamVideo
 4352 Audio 1: StreamAudio en
 4353 Audio 2: StreamAudio de
)");
}

// The names of the jobs that a start makes; they don't get far.
std::string GetJobs(DiscClient& client)
{
    if (FAILED(client->StartTranscoder()))
        return "refused";
    // Cancelled at once, since the names are wanted and not the files. The tree of jobs can still
    // be read afterwards.
    client.Cancel();
    CComPtr<IKMTranscoderProgress> root;
    LONG count = 0;
    client->GetProgress(&root);
    root->GetChildCount(&count);
    std::wstring names = Text([&](BSTR* name) { return root->GetName(name); });
    for (LONG i = 0; i < count; ++i)
    {
        CComPtr<IKMTranscoderProgress> job;
        root->GetChild(i, &job);
        names += L", " + Text([&](BSTR* name) { return job->GetName(name); });
    }
    return Utf8FromWide(names);
}

TEST(DiscJobs, FollowTheChoice)
{
    // A path gives the index at each level, from 0: {2, 1} is the second angle of the third title.
    // On the DVD an angle counts only with its title, and the title alone gives its first angle.
    // On the Blu-ray it is the other way round: title {1} alone is refused, and angle {1, 1} needs
    // no title. Jobs come in the order of the disc, whichever path was used first.
    const struct
    {
        std::string disc;
        std::vector<TranscoderDriver::Path> used;
        const char* jobs;
    } rows[] = {
        {"pal", {}, "refused"},
        {"pal", {{2, 1}}, "refused"},
        {"pal", {{2}, {1}}, "DVD, Title 2, Title 3 Angle 1"},
        {"pal", {{2}, {2, 0}, {2, 1}}, "DVD, Title 3 Angle 1, Title 3 Angle 2"},
        {"pal", {{0}}, "DVD, Title 1 Chapter 1, Title 1 Chapter 3"},
        {"bluray", {{1}}, "refused"},
        {"bluray", {{2}, {1, 1}}, "BD, 00002-2, 00003"},
    };
    for (const auto& row : rows)
    {
        DiscClient client(row.disc);
        // Set for every DVD row, though it shows in the one that uses title 0. Child 5 is the
        // second chapter, after four streams and the first chapter, so the split leaves Chapter 1
        // and Chapter 3.
        if (!IsBluRay(row.disc))
        {
            client.Option<IKMTranscoderOptionSpliteByChapter>(KMT_OPTION_SPLITEBYCHAPTER, {0})->SetSplitByChapter(1);
            client.Use({0, 5}, 0);
        }
        for (const TranscoderDriver::Path& item : row.used)
            client.Use(item);
        EXPECT_EQ(GetJobs(client), row.jobs);
    }
}

TEST(DiscJobs, NeedATargetFolderAndNeverWriteOverTheDisc)
{
    const DiscCopy copy("ntsc");
    const std::wstring vob = copy / L"VIDEO_TS/VTS_01_1.VOB";
    const std::string before = ReadBytes(vob);
    DiscClient client(KMT_TRANSCODERID_DVDTOFILE);
    ASSERT_EQ(client.OpenDisc(L"file://" + copy / L""), S_OK);
    client.Use({0});
    // Names a file of the disc itself as the target. This full path isn't moved into the target
    // folder, which is why the result is looked for beside the original.
    client.Configure({0}, KMT_PROFILETYPE_AUDIO_WAVE, vob);
    // Without a target folder the start is refused, even though the one job has a full path.
    EXPECT_EQ(client->StartTranscoder(), E_POINTER);

    struct Overwrite : FakeObject<IKMTCallbackTargetFileError>
    {
        // Answers 4 to each target file error, whatever file it is about. The original must stay
        // as it was even then.
        HRESULT OnTargetFileError(KMT_Error, BSTR, BSTR, LONG* pAction, BSTR*) override { return *pAction = 4, S_OK; }
    };
    LONG cookie = 0;
    client.TranscoderOption<IKMTranscoderOptionCallbackRegistry>(KMT_OPTION_CALLBACKREGISTRY)
        ->Register(CComVariant(Make<Overwrite>()->GetUnknown()), &cookie);
    client.SetTargetFolder(client.out / L"");
    EXPECT_EQ(client.Run(), Results{"Finished"});
    // Compared with == because EXPECT_EQ would print both files whole on a difference.
    EXPECT_TRUE(ReadBytes(vob) == before);
    EXPECT_TRUE(std::filesystem::exists(copy.Path() / "VIDEO_TS/VTS_01_1 (2).VOB"));
}

TEST(DiscSource, OpensTheSamePathAgain)
{
    for (const auto& [name, other] : {std::pair<std::string, std::string>{"ntsc", "pal"}, {"bluray", "bluray"}})
    {
        SCOPED_TRACE(name);
        const TempFolder drive;
        // A link lets one path vanish, come back and lead to another disc, without a disc being
        // copied or changed.
        const fs::path disc = drive.Path() / "disc";
        fs::create_directory_symlink(Utf8FromWide(TestDisc(name)), disc);
        DiscClient client(name, WideFromUtf8(disc.native()));
        // Held for the whole round: while this tree is alive no new one can get its address, so
        // the comparisons below tell old from new.
        const auto root = client.Item({});
        client.Choose({0});
        EXPECT_TRUE(FAILED(client.OpenDisc(drive / L"nothing")));
        // The failed open has taken the old disc away from the client, so there is nothing to
        // start.
        EXPECT_EQ(client->StartTranscoder(), E_POINTER);
        EXPECT_EQ(client.OpenDisc(WideFromUtf8(disc.native())), S_OK);
        EXPECT_EQ(client.Item({}), root); // with the client's choices
        client.Start();
        client.Cancel();
        fs::remove(disc);
        EXPECT_TRUE(FAILED(client.OpenDisc(WideFromUtf8(disc.native()))));
        fs::create_directory_symlink(Utf8FromWide(TestDisc(other)), disc);
        EXPECT_EQ(client.OpenDisc(WideFromUtf8(disc.native())), S_OK);
        // The path alone doesn't decide. Where ntsc was there is now pal, which gives a new tree,
        // while bluray is found again and gives the old one, although an open failed in between.
        EXPECT_EQ(client.Item({}) == root, name == other);
    }
}

TEST(DiscWrapper, DropsItsTreeWhenItIsOpenedAgain)
{
    DiscClient client(KMT_TRANSCODERID_DVDTOFILE);
    const auto source = client.Source<IKMTranscoderConfiguratorSourceVideoDvd>(KMT_CONFIGURATOR_SOURCE_VIDEODVD);
    CComPtr<IKMTVideoDvd> disc;
    CComBSTR path;
    EXPECT_EQ(source->get_VideoDvd(&disc), S_OK);
    EXPECT_EQ(client->StartTranscoder(), E_POINTER);
    ASSERT_EQ(disc.CoCreateInstance(CLSID_KMTVideoDvd), S_OK);
    EXPECT_EQ(disc->GetSourcePath(&path), E_POINTER);
    EXPECT_EQ(source->put_VideoDvd(disc), E_POINTER);
    ASSERT_EQ(disc->OpenVideoDvd(CComBSTR(TestDisc("pal"))), S_OK);
    ASSERT_EQ(source->put_VideoDvd(disc), S_OK);
    // The tree is kept between calls; a choice made on one root would otherwise be lost with the
    // next.
    EXPECT_EQ(client.Item({}).p, client.Item({}).p);
    client.Use({1});

    // Opened through the wrapper alone, without a word to the client. The client must come to the
    // new disc's tree, without the choice of index 1 made above: one result is expected, for Title
    // 1.
    ASSERT_EQ(disc->OpenVideoDvd(CComBSTR(TestDisc("ntsc"))), S_OK);
    client.SetTargetFolder(client.out / L"");
    client.Choose({0}, false, {}, 3.5);
    ASSERT_EQ(client.Run(), Results{"Finished"});
    EXPECT_EQ(GetPictures(client.Result("Title 1.mp4")), "g84-93");

    EXPECT_TRUE(FAILED(disc->OpenVideoDvd(CComBSTR(L"/none"))));
    // The path is that of the last attempt, not of the last disc that could be opened.
    EXPECT_EQ(Text([&](BSTR* out) { return disc->GetSourcePath(out); }), L"/none");
    EXPECT_EQ(client->StartTranscoder(), E_POINTER);
}

TEST(DiscSource, HoldsItsDataWhilePausedAndStopsEvenThen)
{
    CComPtr<IKMVideoDvdFactory> factory;
    CComPtr<IKMVideoDvd> disc;
    CComPtr<IVideoDiscItem> root, title, video;
    CComPtr<IGraphBuilder> graph;
    CComPtr<IBaseFilter> source;
    CComPtr<IPin> pin;
    CComVariant value;
    ASSERT_EQ(factory.CoCreateInstance(CLSID_KMVideoDvdFactory), S_OK);
    ASSERT_EQ(factory->OpenDvdByUri(CComBSTR(TestDisc("pal")), &disc), S_OK);
    disc->GetRootItem(&root);
    root->GetChild(0, &title);
    title->GetChild(0, &video);
    // The filter is asked of the disc and not of the item, so the item is selected first.
    CComQIPtr<IVideoDvdItemSelection>(video.p)->Select(-1);
    ASSERT_EQ(CComQIPtr<IVideoDvdSourceFilter>(disc.p)->CreateSourceFilter(&value), S_OK);
    ASSERT_EQ(CComUtils::CopyVariantToComPointer(&value, &source), S_OK);
    ASSERT_EQ(graph.CoCreateInstance(CLSID_FilterGraph), S_OK);
    graph->AddFilter(source, L"Source");
    DirectShowHelper::FindFirstVideoPin(source, PINDIR_OUTPUT, &pin);
    ASSERT_EQ(DirectShowHelper::AddNullRenderer(graph, pin), S_OK);

    const CComQIPtr<IDataFlowControl> flow(source.p);
    const CComQIPtr<IMediaControl> control(graph.p);
    const CComQIPtr<IMediaEventEx> events(graph.p);
    // Both rounds use the same graph, so the second also shows that a stop while paused leaves it
    // fit to run again.
    for (const bool resumes : {false, true})
    {
        LONG code = 0;
        flow->PauseDataFlow();
        // Run may answer S_FALSE while the change of state is still under way, so S_OK isn't
        // demanded.
        ASSERT_TRUE(SUCCEEDED(control->Run()));
        // The pause was set before the run, so no end may arrive within 400 ms, and the wait gives
        // up with E_ABORT.
        EXPECT_EQ(events->WaitForCompletion(400, &code), E_ABORT);
        if (resumes)
        {
            flow->ResumeDataFlow();
            EXPECT_EQ(events->WaitForCompletion(Patience, &code), S_OK);
        }
        // In the first round the source still holds its data here; one that waited for the resume
        // would hang the test.
        EXPECT_EQ(control->Stop(), S_OK);
    }
}

// ------------------------------------------------------------------------------------ what our component never does
class FakeItem : public FakeObject<IVideoDiscItem, IVideoDvdItemReduction, IKMVideoDvd, IKMVideoDvdConfig>
{
public:
    // As a disc it is its own root.
    HRESULT GetRootItem(IVideoDiscItem** root) override
    {
        return _InternalQueryInterface(IVideoDiscItem::iid, reinterpret_cast<void**>(root));
    }
    HRESULT Serialize(IStream*, VideoDvdSerializationType) override { return E_NOTIMPL; }
    HRESULT Deserialize(IStream*, VideoDvdSerializationType) override { return E_NOTIMPL; }
    HRESULT SetProperty(LONG, VARIANT) override { return S_OK; }
    HRESULT put_ItemChangeCallback(IKMVideoDvdItemChangeCallback* callback) override
    {
        onChange = callback;
        return S_OK;
    }

    // Built from values at each call, so a test can change the metadata and have it read again.
    HRESULT GetMetaData(IKMCFPropertyView** view) override { return MapToPropertyCollection(values, view); }
    HRESULT GetChildCount(LONG* count) override { return *count = child ? 1 : 0, S_OK; }
    HRESULT GetChild(LONG, IVideoDiscItem** out) override { return child.CopyTo(out); }

    // Writes the second value alone, so what the caller finds in the others comes from the node.
    // The numbers from 102 to 111 are success codes that differ, so a call passed to the wrong
    // method shows.
    HRESULT GetReductionValues(double*, double* second, double*) override { return *second = 2, S_OK; }
    HRESULT GetReductionFlag(VARIANT_BOOL*) override { return 102; }
    HRESULT SetReductionValue(double value) override { return static_cast<HRESULT>(value); }
    HRESULT GetFirstReductionInt64(LONGLONG*) override { return 104; }
    HRESULT GetSecondReductionInt64(LONGLONG*) override { return 105; }
    HRESULT GetStrategy(LONG* out) override { return *out = strategy, S_OK; }
    HRESULT InvokeStrategy2() override { return 107; }
    HRESULT InvokeStrategy3() override { return 108; }
    HRESULT InvokeStrategy4(LONG value) override { return strategy = value, S_OK; }
    HRESULT InvokeStrategy5(LONG first, LONG second, LONG third, SAFEARRAY*) override
    {
        // Puts the arguments into one number to show their order: 1, 2, 3 gives 123.
        return first * 100 + second * 10 + third;
    }
    HRESULT InvokeStrategy6() override { return 111; }

    MetadataList values;
    CComPtr<IVideoDiscItem> child;
    CComPtr<IKMVideoDvdItemChangeCallback> onChange;
    LONG strategy = 0;
};

struct FakeWrapper : FakeObject<IKMTVideoDvd, IKMTVideoDvdPrivate>
{
    HRESULT GetVideoDisc(IVideoDisc** out) override { return CComPtr<IVideoDisc>(disc.p).CopyTo(out); }
    HRESULT OpenVideoDvd(BSTR) override { return E_NOTIMPL; }
    HRESULT GetSourcePath(BSTR*) override { return E_NOTIMPL; }
    HRESULT GetItemConfigurator(IKMTranscoderItemConfigurator**) override { return E_NOTIMPL; }
    HRESULT ReleaseItemTree() override { return E_NOTIMPL; }
    HRESULT GetOpenedDisc(OpenedDisc*) override { return E_NOTIMPL; }

    CComPtr<CComObject<FakeItem>> disc = Make<FakeItem>();
};

struct ChangeCallback : FakeObject<IKMTCallbackVideoDvdItemChange>
{
    HRESULT OnVideoDvdItemChange(BSTR item) override { return heard += item, S_OK; }
    std::wstring heard;
};

TEST(DvdCallback, TellsTheClientOfAChangedItem)
{
    DiscClient client(KMT_TRANSCODERID_DVDTODVD);
    const auto wrapper = Make<FakeWrapper>();
    const auto source = client.Source<IKMTranscoderConfiguratorSourceVideoDvd>(KMT_CONFIGURATOR_SOURCE_VIDEODVD);
    ASSERT_EQ(source->put_VideoDvd(wrapper), S_OK);
    // Putting the wrapper must have handed the disc a callback; the next line would crash without
    // one.
    ASSERT_TRUE(wrapper->disc->onChange);
    wrapper->disc->onChange->OnItemChange(CComBSTR(L"Title 1")); // nobody listens yet

    const auto callback = Make<ChangeCallback>();
    const auto registry = client.TranscoderOption<IKMTranscoderOptionCallbackRegistry>(KMT_OPTION_CALLBACKREGISTRY);
    LONG cookie = 0;
    ASSERT_EQ(registry->Register(CComVariant(callback->GetUnknown()), &cookie), S_OK);
    EXPECT_EQ(wrapper->disc->onChange->OnItemChange(CComBSTR(L"Title 2")), S_OK);
    // Title 1 isn't kept for those who register later.
    EXPECT_EQ(callback->heard, L"Title 2");
}

TEST(DvdNodes, PassOptionsOnAndTellRefreshedResults)
{
    const auto disc = Make<FakeItem>(), item = Make<FakeItem>();
    disc->child = item.p;
    CComPtr<CKMItemConfiguratorDisc> root;
    // Without a type, without a duration, without chapters.
    EXPECT_EQ(CKMItemConfiguratorDvdRoot::Create(disc, &root), E_FAIL);
    item->values[KMT_DVDITEM_METADATA_TYPE] = KMT_DVDITEM_METADATA_TYPE_TITLE;
    EXPECT_EQ(CKMItemConfiguratorDvdRoot::Create(disc, &root), E_FAIL);
    item->values[KMT_DVDITEM_METADATA_DURATION] = 1000;
    EXPECT_EQ(CKMItemConfiguratorDvdRoot::Create(disc, &root), E_NOINTERFACE);
    // The type changes from title to video stream because the fake has no interface for chapters,
    // which a title needs.
    item->values[KMT_DVDITEM_METADATA_TYPE] = KMT_DVDITEM_METADATA_TYPE_STREAMVIDEO;
    ASSERT_EQ(CKMItemConfiguratorDvdRoot::Create(disc, &root), S_OK);

    // Holds no reference: the node lives with root, while the options below are counted on their
    // own.
    IKMTranscoderItemConfigurator* const node = root->GetChildren()[0];
    CComPtr<IKMTranscoderOptionReducibility> reducibility;
    CComPtr<IKMTranscoderOptionDisableStrategy> strategy;
    CComPtr<IKMTranscoderOptionVideoAnalysisResult> result;
    ASSERT_EQ(GetOptionById(node, KMT_OPTION_REDUCIBILITY, &reducibility), S_OK);
    ASSERT_EQ(GetOptionById(node, KMT_OPTION_DISABLESTRATEGY, &strategy), S_OK);
    ASSERT_EQ(GetOptionById(node, KMT_OPTION_VIDEOANALYSISRESULT, &result), S_OK);
    double first = 9, second = 9;
    VARIANT_BOOL flag = VARIANT_TRUE;
    LONGLONG time = 0;
    LONG number = 9;
    // The variable first takes both the first and the third value. The fake writes neither, so the
    // 0 in it comes from the node.
    EXPECT_EQ(reducibility->GetReductionValues(&first, &second, &first), S_OK);
    EXPECT_EQ(std::pair(first, second), std::pair(0.0, 2.0));
    EXPECT_EQ((std::vector{reducibility->GetReductionFlag(&flag), reducibility->SetReductionValue(103),
                           reducibility->GetFirstReductionInt64(&time), reducibility->GetSecondReductionInt64(&time),
                           strategy->InvokeStrategy2(), strategy->InvokeStrategy3(),
                           strategy->InvokeStrategy5(1, 2, 3, nullptr), strategy->InvokeStrategy6()}),
              (std::vector{102, 103, 104, 105, 107, 108, 123, 111}));
    // The fake would give back 7 and -1 unchanged, so the 0 for them is the node's doing.
    for (const auto& [told, answer] : {std::pair{3, 3}, {7, 0}, {-1, 0}})
    {
        strategy->InvokeStrategy4(told);
        EXPECT_EQ(strategy->GetStrategy(&number), S_OK);
        EXPECT_EQ(number, answer);
    }

    EXPECT_EQ(result->get_AvgTimePerFrame(&time), E_FAIL);
    // Written although the call fails: one second in units of 100 ns.
    EXPECT_EQ(time, 10'000'000);
    const RecordingLogger logger;
    // The logger was made after the failure above, so this one must be the single line it holds.
    RecordingLogger::OnNewThread([&] { EXPECT_EQ(result->get_CropLeft(&number), E_FAIL); });
    ASSERT_EQ(logger.service->lines.size(), 1U);
    const LogLine& line = logger.service->lines[0];
    EXPECT_EQ(line.file + L": " + line.function,
              L"ItemConfigurator\\KMItemConfiguratorDvd: CKMItemConfiguratorDvd::get_CropLeft");
    EXPECT_EQ(line.message, L"ERROR: hr=0x80004005 (\"Unspecified error\"), from call "
                            L"m_MetaData.GetMetaDataValue(KMT_DVDITEM_METADATA_VIDEO_CROPLEFT, plValue)");
    // The rate becomes a time, 10,000,000 / 23.976 = 417,083.75, cut to 417083, and the text 16
    // becomes a number. The option fetched earlier has to show them once the root is refreshed.
    item->values[KMT_DVDITEM_METADATA_VIDEO_FRAMERATE] = 23.976;
    item->values[KMT_DVDITEM_METADATA_VIDEO_CROPLEFT] = L"16";
    item->values[KMT_DVDITEM_METADATA_VIDEO_TELECINE] = true;
    ASSERT_EQ(root->RefreshMetaData(), S_OK);
    result->get_AvgTimePerFrame(&time);
    result->get_CropLeft(&number);
    result->get_IsTelecined(&flag);
    EXPECT_EQ(std::tuple(time, number, flag), std::tuple(417083, 16, VARIANT_TRUE));

    root = nullptr; // a client may keep its options
    // The options outlive the tree but no longer reach it, so each answers E_POINTER. The plain
    // pointer node must not be used from here on.
    EXPECT_EQ(
        (std::vector{reducibility->SetReductionValue(1), strategy->InvokeStrategy2(), result->get_Width(&number)}),
        std::vector(3, E_POINTER));
}

TEST(DvdCallback, TurnsStatusAndErrorIntoTheNodesOwn)
{
    // The error counts where the job has failed: status 1 with error 9 is running without one. The
    // statuses 7 and -1 end as a general failure.
    const struct
    {
        LONG status, error;
        TranscoderJobState state;
        KMT_Error code;
    } rows[] = {
        {3, 0, TranscoderJobState_Finished, KMT_Error_NoError},
        {4, 0, TranscoderJobState_Aborted, KMT_Error_NoError},
        {5, 4, TranscoderJobState_Failed, KMT_Error_CopyProtected},
        {5, 2, TranscoderJobState_Failed, KMT_Error_CannotUseSource},
        {5, 5, TranscoderJobState_Failed, KMT_Error_NotValidTarget},
        {1, 9, TranscoderJobState_Running, KMT_Error_NoError},
        {7, 3, TranscoderJobState_Failed, KMT_Error_General},
        {-1, -1, TranscoderJobState_Failed, KMT_Error_General},
    };
    for (const auto& row : rows)
    {
        const auto node = Make<CTranscoderProgress>();
        const auto callback = Make<CKMVideoDvdProgressCallback>();
        EXPECT_EQ(callback->OnStatus(0, 0), E_UNEXPECTED);
        callback->Initialize(node, nullptr);
        EXPECT_EQ(callback->OnStatus(row.status, row.error), S_OK);
        // A final state is held back until it is committed, while Running shows at once. The test
        // relies on Running coming before Finished in the enumeration, and Aborted and Failed
        // after it.
        if (row.state >= TranscoderJobState_Finished)
            node->CommitDelayedState();
        EXPECT_EQ(std::pair(StateOf(node), ErrorOf(node)), std::pair(row.state, row.code));
    }
}
} // namespace
