/*
 * Checks the options through which a caller reads and changes metadata, and the map of values
 * behind them. The editing and recognition options store nothing themselves: Initialize() lends
 * them a map that belongs to the test, and the results are read from that map. A disc option
 * passes settings and names on to the options of its tracks. Small fakes play the disc, the
 * recognition service and a faulty property view.
 */
#include "KMTTranscoder/Options/MetaDataOptions.h"

#include "KMTTranscoder/Options/MetaDataMap.h"
#include "Support/FakeItems.h"

namespace
{
// A failed read gives a text of its own, so a missing value can be told from an empty one. Numbers
// come back as text, such as 90 as "90".
std::wstring TextIn(CMetaDataMap& map, const wchar_t* key)
{
    CComBSTR text;
    return SUCCEEDED(map.GetMetaDataValue(key, &text)) ? text.Text() : L"<none>";
}

// Only the metadata is answered. It stands for what the disc itself says, which RestoreMetaData()
// brings back.
class Track : public FakeObject<IKMCdRipTrackInfo>
{
public:
    HRESULT GetTrackType(BSTR*) override { return E_NOTIMPL; }
    HRESULT GetTrackMetaData(IKMCFPropertyView** metaData) override
    {
        return MakeView({{L"KMCdRip.MetaData.Title", L"from disc"}})->QueryInterface(metaData);
    }
    HRESULT GetFirstBlock(LONG*) override { return E_NOTIMPL; }
    HRESULT GetTrackLength(LONG*) override { return E_NOTIMPL; }
    HRESULT GetBlockSize(LONG*) override { return E_NOTIMPL; }
};

class ViewWithoutEntries : public FakeObject<IKMCFPropertyView>
{
public:
    HRESULT Read(BSTR, VARIANT*) override { return E_FAIL; }
    // It reports success without setting the pointer, so a caller that looks only at the result
    // would go on with a null enumerator.
    HRESULT GetEnumerator(IKMCFPropertyViewEnumerator**) override { return S_OK; }
};

// What a music-recognition service hands in: settings, and names for the disc and its second track.
class Recognition : public FakeObject<IGracenoteDiscConfiguration, IGracenoteDiscMetaData>
{
public:
    HRESULT GetTrackConfiguration(LONG track, IUnknown** configuration) override
    {
        return tracks.at(track)->QueryInterface(configuration);
    }
    HRESULT GetDiscMetaData(IKMCFPropertyView** metaData) override
    {
        return MakeView({{L"KMCdRip.MetaData.Album", L"album"}})->QueryInterface(metaData);
    }
    HRESULT GetTrackMetaData(LONG track, IKMCFPropertyView** metaData) override
    {
        // The first track has no names, and its failure must not stop the merge for the others.
        return track == 1 ? MakeView({{L"KMCdRip.MetaData.Title", L"second"}})->QueryInterface(metaData) : E_FAIL;
    }

    // Each track has a different object, so the test can tell whether the index was passed on
    // correctly.
    std::vector<CComPtr<IUnknown>> tracks{Make<FakeView>().p, Make<FakeView>().p};
};
} // namespace

TEST(SourceInfo, TellsWhatTheGraphFound)
{
    const auto info = Make<COptionGetSourceInfo>();
    LONG type = 9, rate = 9, channels = 9, bits = 9;
    // As long as neither sound nor pictures are known the type is an error, and the 9 is replaced
    // by 0.
    EXPECT_EQ(info->GetSourceType(&type), E_UNEXPECTED);
    EXPECT_EQ(type, 0);
    info->SetHasAudio(true);
    EXPECT_EQ(info->GetSourceType(&type), S_OK);
    EXPECT_EQ(type, 2);
    // Video decides the type even though the audio found before is still set, so 2 becomes 1.
    info->SetHasVideo(true);
    EXPECT_EQ(info->GetSourceType(&type), S_OK);
    EXPECT_EQ(type, 1);

    info->AddStreamInfo(8, 48000, 6, 16);
    EXPECT_EQ(info->GetAudioStreamFormat(0, &rate, &channels, &bits), S_OK);
    EXPECT_EQ(std::tuple(rate, channels, bits), std::tuple(48000, 6, 16));
    // Pointers are checked before the index: stream 5 does not exist, but the null pointer is what
    // gets reported. With all pointers given, the wrong index sets the three values to 0.
    EXPECT_EQ(info->GetAudioStreamFormat(5, &rate, nullptr, &bits), E_POINTER);
    EXPECT_EQ(info->GetAudioStreamFormat(5, &rate, &channels, &bits), E_INVALIDARG);
    EXPECT_EQ(std::tuple(rate, channels, bits), std::tuple(0, 0, 0));
    info->Reset();
    EXPECT_EQ(info->GetAudioStreamKind(0, &type), E_INVALIDARG);
}

TEST(EditMetaData, ChangesOnlyWhatCanBeEdited)
{
    CMetaDataMap map;
    map.SetMetaData({{KMT_METADATA_TITLE, L"old"}, {KMT_METADATA_ARTIST, L"artist"}, {KMT_METADATA_DURATION, 90L}});
    const auto option = Make<COptionEditMetaData>();
    // Before Initialize() there is no map to write to.
    EXPECT_EQ(option->SetMetaData(MakeView({})), E_POINTER);
    option->Initialize(&map);
    // The view is merged into the map. The title changes, the artist it does not mention stays,
    // and the duration and the unknown key are skipped without an error.
    EXPECT_EQ(option->SetMetaData(
                  MakeView({{KMT_METADATA_TITLE, L"new"}, {KMT_METADATA_DURATION, 1L}, {L"Something.Else", L"x"}})),
              S_OK);
    EXPECT_EQ(TextIn(map, KMT_METADATA_TITLE), L"new");
    EXPECT_EQ(TextIn(map, KMT_METADATA_ARTIST), L"artist");
    EXPECT_EQ(TextIn(map, KMT_METADATA_DURATION), L"90");
    EXPECT_EQ(TextIn(map, L"Something.Else"), L"<none>");
    EXPECT_EQ(option->SetMetaData(Make<ViewWithoutEntries>()), E_POINTER);

    CComPtr<IKMCFPropertyCollection> collection;
    MetadataList values;
    ASSERT_EQ(option->GetMetaData(&collection), S_OK);
    ASSERT_EQ(PropertyCollectionToMap(collection, values), S_OK);
    // The map has three entries, but one of them is not given out for editing.
    EXPECT_EQ(values.size(), 2u);
    // The option outlives its owner here and has to let go of the map, after which calls fail as
    // they did before Initialize().
    option->ReleaseOwner();
    EXPECT_EQ(option->GetMetaData(&collection), E_POINTER);
}

TEST(MusicRecognition, ReachesTheTracksThroughTheDisc)
{
    // The maps are declared before the options that point to them, so they are destroyed after
    // them.
    CMetaDataMap disc, tracks[2];
    const auto option = Make<COptionGracenoteDiscConfig>();
    option->Initialize(&disc);
    std::vector<CComPtr<CComObject<COptionGracenoteConfig>>> configs;
    for (LONG i = 0; i < 2; ++i)
    {
        tracks[i].SetMetaDataValue(KMT_METADATA_ARTIST, CComVariant(L"artist"));
        configs.push_back(Make<COptionGracenoteConfig>());
        configs[i]->Initialize(Make<Track>(), i, &tracks[i]);
        option->AddTrackConfig(configs[i]);
    }
    const auto recognition = Make<Recognition>();
    // The service has two interfaces and so two ways to IUnknown, which is why it can't be
    // converted directly.
    IUnknown* const service = recognition->GetUnknown();

    CComPtr<IUnknown> configuration;
    // A track has no configuration of its own until the disc hands one down.
    EXPECT_EQ(configs[0]->GetConfiguration(&configuration), E_POINTER);
    EXPECT_EQ(option->SetConfiguration(service), S_OK);
    EXPECT_EQ(option->SetConfiguration(nullptr), E_POINTER); // the tracks keep theirs
    EXPECT_EQ(configs[1]->GetConfiguration(&configuration), S_OK);
    EXPECT_TRUE(configuration.IsEqualObject(recognition->tracks[1]));

    // Merging adds the title to the second track and keeps its artist. Replacing, further down,
    // removes the artist because the service does not name one.
    EXPECT_EQ(option->MergeDiscMetaData(service), S_OK);
    EXPECT_EQ(TextIn(disc, KMT_METADATA_ALBUM), L"album");
    EXPECT_EQ(TextIn(tracks[0], KMT_METADATA_TITLE), L"<none>");
    EXPECT_EQ(TextIn(tracks[1], KMT_METADATA_TITLE), L"second");
    EXPECT_EQ(TextIn(tracks[1], KMT_METADATA_ARTIST), L"artist");
    EXPECT_EQ(option->ReplaceDiscMetaData(service), S_OK);
    EXPECT_EQ(TextIn(tracks[1], KMT_METADATA_ARTIST), L"<none>");
    // The title now comes from the track of the disc and no longer from the service.
    EXPECT_EQ(option->RestoreMetaData(), S_OK);
    EXPECT_EQ(TextIn(tracks[1], KMT_METADATA_TITLE), L"from disc");
}

TEST(MetaData, ConvertsValuesAndTranslatesKeys)
{
    CMetaDataMap map;
    map.SetMetaData({{L"flag", true}, {L"number", L"42"}, {L"text", L"12x"}});
    VARIANT_BOOL flag = 0;
    LONG number = 0;
    EXPECT_EQ(map.GetMetaDataValue(L"flag", &flag), S_OK);
    EXPECT_EQ(flag, VARIANT_TRUE);
    EXPECT_EQ(map.GetMetaDataValue(L"number", &number), S_OK);
    EXPECT_EQ(number, 42);
    // "12x" is not a number as a whole, so nothing is converted and the 42 from before stays.
    EXPECT_EQ(map.GetMetaDataValue(L"text", &number), DISP_E_TYPEMISMATCH);
    EXPECT_EQ(number, 42);
    // The key is looked up first, so a missing one gives E_FAIL even with a null pointer.
    EXPECT_EQ(map.GetMetaDataValue(L"none", static_cast<LONG*>(nullptr)), E_FAIL);

    // The disc and the file use different keys for the artist. After the translation two entries
    // are left, and the artist is the one from the file.
    MetadataList list{{L"KMCdRip.MetaData.Artist", L"disc"}, {L"KMDS.MetaData.Creator", L"file"}, {L"", L"nameless"}};
    TranslateMetadataKeys(list);
    EXPECT_EQ(list.size(), 2u);
    EXPECT_STREQ(list[KMT_METADATA_ARTIST].bstrVal, L"file");
}
