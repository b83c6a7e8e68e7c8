// The tree that a client sees: items, their streams, options and metadata.
#include "KMTTranscoder/ItemConfigurator/KeptStreams.h"
#include "Support/ItemFixture.h"

namespace
{
std::wstring GetType(IKMTranscoderItemConfigurator* item)
{
    CComPtr<IKMCFPropertyView> metaData;
    EXPECT_EQ(item->GetItemMetaData(&metaData), S_OK);
    return Text([&](BSTR* out) { return GetMetaDataValue(metaData, KMT_METADATA_ITEM_TYPE, out); });
}

// The names in the order of their indexes, with a comma after each one, the last included.
std::wstring GetChildren(IKMTranscoderItemConfigurator* item)
{
    std::wstring names;
    LONG count = 0;
    EXPECT_EQ(item->GetChildCount(&count), S_OK);
    for (LONG i = 0; i < count; ++i)
        names += Text([&](BSTR* out) { return item->GetChildName(i, out); }) + L",";
    return names;
}

// The part of each key that tells them apart.
std::wstring GetOptions(IKMTranscoderItemConfigurator* item)
{
    CComPtr<IKMTranscoderOptions> options;
    std::wstring keys;
    LONG count = 0;
    EXPECT_EQ(item->GetItemOptions(&options), S_OK);
    EXPECT_EQ(options->GetCount(&count), S_OK);
    for (LONG i = 0; i < count; ++i)
    {
        const std::wstring key = Text([&](BSTR* out) { return options->GetKey(i, out); });
        // Leaves out the first 11 characters, which the keys share, and stops at the two dots. A
        // key without them would give all the rest, since npos - 11 is still longer than the
        // string. Nothing is sorted here, so the order of the options is checked too.
        keys += key.substr(11, key.find(L"..") - 11) + L",";
    }
    return keys;
}
} // namespace

TEST_F(ItemTest, ShowsTheStreamsAndOptionsOfAFile)
{
    std::ofstream(folder.Path("text.srt")) << "1\n00:00:00,000 --> 00:00:01,000\nHello\n";
    // Mapping input 1 twice makes two sound streams out of one tone. Only the first of them gets a
    // language.
    folder.Make("film.mkv", "-f lavfi -i testsrc=size=64x48:duration=2 -f lavfi -i sine=duration=2 -i " +
                                folder.Path("text.srt") +
                                " -map 0 -map 1 -map 1 -map 2 -c:v libx264 -c:a flac "
                                "-metadata:s:a:0 language=ger -metadata:s:s:0 language=fre -metadata title=Film");
    folder.Make("song.flac", "-f lavfi -i sine=duration=1");
    ASSERT_EQ(Add(folder.WidePath("film.mkv")), S_OK);
    ASSERT_EQ(Add(folder.WidePath("song.flac")), S_OK);
    EXPECT_EQ(GetType(root), KMT_ITEM_TYPE_ROOT);
    EXPECT_EQ(GetOptions(root), L"EditMetaData,EstimateSize,");

    const auto film = GetItem();
    EXPECT_TRUE(film->m_bHasVideo);
    EXPECT_EQ(GetType(film), KMT_ITEM_TYPE_FILE);
    EXPECT_EQ(GetChildren(film), L"Video Stream 1,Audio Stream 2,Audio Stream 3,Subpicture Stream 4,");
    // Chapters, Crop, Subtitle and Watermark are there because the film has a picture; the song
    // below has the same list without these four.
    EXPECT_EQ(GetOptions(film), L"Chapters,Crop,EditMetaData,EstimateSize,GenericProfile,GetSourceInfo,Range,"
                                L"SetOutputFileName,SetOutputStream,Subtitle,UseItem,Watermark,");
    // A null says that the value is missing, an empty string that it is there but empty.
    // EXPECT_STREQ keeps the two apart, so the video has no language at all while the second sound
    // has an empty one.
    const struct
    {
        const wchar_t *type, *format, *language, *options;
    } streams[] = {
        {KMT_ITEM_TYPE_STREAMVIDEO, L"AVC", nullptr, L"UseItem,"},
        {KMT_ITEM_TYPE_STREAMAUDIO, L"FLAC", L"ger", L"SetOrder,UseItem,"},
        {KMT_ITEM_TYPE_STREAMAUDIO, L"FLAC", L"", L"SetOrder,UseItem,"},
        {KMT_ITEM_TYPE_STREAMSUBPICTURE, nullptr, L"fre", L"SetOrder,UseItem,"},
    };
    for (LONG i = 0; const auto& stream : streams)
    {
        const auto node = film->GetChildAs<CKMItemConfiguratorBase>(i++);
        EXPECT_EQ(GetType(node), stream.type);
        EXPECT_EQ(GetOptions(node), stream.options);
        MetadataList values;
        node->m_MetaData.GetMetaData(values);
        // Looks before it reads, because operator[] would add the missing key. The pointer it
        // returns belongs to values.
        const auto read = [&](const wchar_t* key) {
            return values.contains(key) ? values[key].bstrVal : static_cast<const wchar_t*>(nullptr);
        };
        // The index has already moved on, so the message counts from 1: the video stream is
        // reported as 1.
        EXPECT_STREQ(read(KMT_METADATA_STREAMFORMAT), stream.format) << i;
        EXPECT_STREQ(read(KMT_METADATA_STREAMLANGUAGE), stream.language) << i;
    }
    LONG video = 0, audio = 0;
    // Child 2 is the second sound, as the video is child 0. With it switched off, one of the two
    // sounds is left to count.
    GetOption<IKMTranscoderOptionUseItem>(film->GetChildAs<CKMItemConfiguratorBase>(2), KMT_OPTION_USEITEM)
        ->SetUseItem(0);
    const CProfileWrapper profile(nullptr, SetProfile(film, KMT_PROFILETYPE_KAVODIGITAL_GENERIC));
    EXPECT_EQ(CountUsedStreams(film, profile, &video, &audio), S_OK);
    EXPECT_EQ(video, 1);
    EXPECT_EQ(audio, 1);

    const auto song = GetItem(1);
    EXPECT_FALSE(song->m_bHasVideo);
    EXPECT_EQ(GetOptions(song), L"EditMetaData,EstimateSize,GenericProfile,GetSourceInfo,Range,SetOutputFileName,"
                                L"SetOutputStream,UseItem,");
    const auto countTypes = [&](IKMTranscoderItemConfigurator* item) {
        LONG count = 0;
        GetOption<IKMTranscoderOptionGenericProfile>(item, KMT_OPTION_GENERICPROFILE)->GetProfileTypeCount(&count);
        return count;
    };
    // A source with a picture is offered one profile type more than one with sound alone.
    EXPECT_EQ(countTypes(film), 12);
    EXPECT_EQ(countTypes(song), 11);
}

TEST_F(ItemTest, KeepsItemsInTheirPlaces)
{
    for (const char* const name : {"a.wav", "b.wav", "c.wav", "d.wav"})
        folder.Make(name, "-f lavfi -i sine=duration=0.1");
    std::ofstream(folder.Path("text.mp3")) << "This is no music.";
    folder.Make("picture.png", "-f lavfi -i testsrc=size=64x48 -frames:v 1");
    // Reads the items until there is none at the index. The letter is the fifth character from the
    // end, right before ".wav", so this works for names of that form.
    const auto order = [&] {
        std::wstring names;
        for (LONG i = 0; const auto item = GetItem(i); ++i)
            names += item->GetSourceUri()[item->GetSourceUri().size() - 5];
        return names;
    };
    EXPECT_EQ(Add(folder.WidePath("a.wav"), 0), E_INVALIDARG) << "there is nothing to stand before";
    EXPECT_EQ(Add(folder.WidePath("a.wav")), S_OK);
    // Position 0 puts b before a, and position 1 then puts c between them, hence "bca".
    EXPECT_EQ(Add(folder.WidePath("b.wav"), 0), S_OK);
    EXPECT_EQ(Add(folder.WidePath("c.wav"), 1), S_OK);
    EXPECT_EQ(order(), L"bca");
    // With three items the places to insert at are 0 to 2. The end is reached with a negative
    // position, not with the count.
    EXPECT_EQ(Add(folder.WidePath("missing.wav"), 3), E_INVALIDARG) << "refused before it is read";
    EXPECT_EQ(root->AddChildItemConfigurator(-1, nullptr), E_POINTER);
    // None of these may leave an item behind; the order and the numbers checked below would show
    // it.
    for (const char* const name : {"missing.wav", "text.mp3", "picture.png"})
        EXPECT_TRUE(FAILED(Add(folder.WidePath(name)))) << name;

    // An index outside the list removes nothing, so only the third call has an effect, and it
    // takes away b.
    root->RemoveChild(3);
    root->RemoveChild(-1);
    root->RemoveChild(0);
    EXPECT_EQ(Add(folder.WidePath("d.wav"), -5), S_OK);
    EXPECT_EQ(order(), L"cad");
    // Numbers follow the order of adding: a, b and c got 1, 2 and 3. The 2 of the removed b is not
    // given out again, and the failed attempts used up none, so d gets 4.
    EXPECT_EQ(GetChildren(root), L"File 3,File 1,File 4,") << "the next free number";
    CComPtr<IKMTranscoderItemConfigurator> child;
    EXPECT_EQ(root->GetChild(CComBSTR(L"File 3"), &child), S_OK);
    EXPECT_EQ(child.p, GetItem(0).p);
    // The case of the name matters. A name that is not found still succeeds, with a null child.
    EXPECT_EQ(root->GetChild(CComBSTR(L"file 3"), &child), S_OK);
    EXPECT_EQ(child.p, nullptr);
    EXPECT_EQ(root->GetChildName(3, nullptr), E_INVALIDARG);
    // Asking for a child as the wrong class gives null, not a miscast pointer.
    EXPECT_EQ(root->GetChildAs<CKMItemConfiguratorFileRoot>(0).p, nullptr);
}

TEST_F(ItemTest, IsUsedUnlessTheClientSaysOtherwise)
{
    folder.Make("song.wav", "-f lavfi -i sine=duration=3");
    ASSERT_EQ(Add(folder.WidePath("song.wav")), S_OK);
    const auto option = GetOption<IKMTranscoderOptionUseItem>(GetItem(), KMT_OPTION_USEITEM);
    EXPECT_TRUE(GetItem()->IsItemUsed());
    EXPECT_FALSE(root->IsItemUsed()) << "it has no such option";
    // -1 switches the item off as well, though it is not 0.
    option->SetUseItem(-1);
    EXPECT_FALSE(GetItem()->IsItemUsed());

    // The item's options outlive it, without it.
    const auto edited = GetOption<IKMTranscoderOptionEditMetaData>(GetItem(), KMT_OPTION_EDITMETADATA);
    CComPtr<IKMTranscoderOptions> options;
    EXPECT_EQ(GetItem()->GetItemOptions(&options), S_OK);
    // From here on only the references held above keep the options alive.
    root->RemoveChild(0);
    CComPtr<IKMCFPropertyCollection> values;
    // Editing metadata needs the item and so fails, while the option below can still store its
    // value without one.
    EXPECT_EQ(edited->GetMetaData(&values), E_POINTER);
    EXPECT_EQ(option->SetUseItem(1), S_OK);
}
