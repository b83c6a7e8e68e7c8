// Metadata on its way between files, the library's containers and the engine's lists.
#include "KMTTranscoder/Helper/Metadata/MetadataContainers.h"
#include "KMTTranscoder/Helper/Metadata/MetadataHelper.h"
#include "Interfaces/KMTItems.h"
#include "Support/Com.h"
#include "Support/MediaGraph.h"

#include <algorithm>

using namespace KaMetaData;

namespace
{
// Takes over what the container delivers, as text or as bytes. The two overloads return different
// numbers, 7 and 8, so a test can see that a getter passes on the result of its receiver and which
// overload it reached.
struct Receiver : IStringReceiver, IDataReceiver
{
    LONG Receive(const WCHAR* value) override
    {
        text = value;
        return 7;
    }
    LONG Receive(const void* data, ULONG size) override
    {
        calls = calls + 1;
        bytes.assign(static_cast<const char*>(data), size);
        return 8;
    }
    std::wstring text = L"untouched";
    std::string bytes;
    // Counts deliveries of bytes but not of text, so 0 shows that no list of keys arrived.
    int calls = 0;
};
using Properties = CComPtr<IPropertyContainer>;

// The method pointer chooses between the used and the unused keys. They arrive as one block of
// bytes with a zero after each name; turning the zeros into bars gives a text to compare, such as
// "KMDS.MetaData.Title|" for one key.
std::wstring GetUsedKeys(IPropertyContainer* properties, void (IPropertyContainer::*method)(IDataReceiver*))
{
    Receiver receiver;
    (properties->*method)(&receiver);
    std::wstring keys(reinterpret_cast<const wchar_t*>(receiver.bytes.data()), receiver.bytes.size() / sizeof(wchar_t));
    std::ranges::replace(keys, L'\0', L'|');
    return keys;
}

MetadataList Read(const std::wstring& path, StreamCountInfo& streams)
{
    MetadataList list;
    EXPECT_EQ(MetadataHelper::ExtractMetadataFromFile(path.c_str(), list, streams, true), S_OK);
    return list;
}
} // namespace

TEST(PropertyContainer, KeepsOneTypedValueForEachName)
{
    const Properties properties(CPropertyContainerImpl::Create());
    const BYTE data[] = {1, 2, 3};
    const FILETIME never{0xFFFFFFFF, 0xFFFFFFFF};
    properties->SetString(L"a", L"text");
    properties->SetInt32(L"b", -5);
    properties->SetIntPair(L"c", {3, 4});
    properties->SetBool(L"d", true);
    properties->SetDouble(L"e", 0.1234567);
    properties->SetInt64(L"f", 1LL << 40);
    properties->SetBytes(L"g", data, 3);
    properties->SetFileTime(L"h", never);
    EXPECT_EQ(properties->GetCount(), 8);
    // Nine texts for eight properties: the bytes and the time of all ones have no text, and index
    // 8, past the end, gives an empty one too. 1 << 40 needs more than 32 bits and must come out
    // in full.
    const wchar_t* const texts[] = {L"text", L"-5", L"3 x 4", L"TRUE", L"0.123457", L"1099511627776", L"", L"", L""};
    Receiver receiver;
    for (int i = 0; const wchar_t* const text : texts)
    {
        properties->GetValueText(i++, &receiver);
        EXPECT_EQ(receiver.text, text) << i;
    }
    EXPECT_EQ(properties->GetPropertyName(-1, &receiver), 7);
    EXPECT_EQ(receiver.text, L"a");
    EXPECT_EQ(properties->GetBytes(L"g", &receiver), 8);
    EXPECT_EQ(receiver.bytes, "\1\2\3");

    // A second value under the same name replaces the first together with its type, so the count
    // stays 8. Getters of another type do not convert: 12 reads as 0.0 and as an empty text.
    properties->SetInt32(L"a", 12);
    EXPECT_EQ(properties->GetCount(), 8);
    EXPECT_EQ(properties->GetInt32(L"a"), 12);
    EXPECT_EQ(properties->GetDouble(L"a"), 0.0);
    properties->GetString(L"a", &receiver);
    EXPECT_EQ(receiver.text, L"");
    EXPECT_FALSE(properties->SetBytes(L"a", nullptr, 0));
    properties->RemoveProperty(L"a");
    EXPECT_FALSE(properties->HasProperty(L"a"));
}

TEST(PropertyContainer, TellsWhichKeysWereUsed)
{
    const Properties properties(CPropertyContainerImpl::Create());
    const auto getUsage = [&](const wchar_t* name) {
        ULONG usage = 9;
        EXPECT_EQ(properties->GetKeyUsage(name, &usage), S_OK);
        return usage;
    };
    properties->SetString(L"KMDS.MetaData.Title", L"x");
    properties->SetString(L"KMDS.MetaData.Album", L"x");
    properties->SetString(L"KMDS.MetaData.CoverArtFrontImage.0", L"x");
    properties->SetString(L"Other", L"x");
    properties->SetTrackUsage(TRUE);
    Receiver receiver;
    // Asking whether a key exists does not count as using it, so Album remains in the unused list.
    EXPECT_TRUE(properties->HasProperty(L"KMDS.MetaData.Album"));
    for (const wchar_t* const name : {L"KMDS.MetaData.Title", L"KMDS.MetaData.CoverArtFrontImage.0", L"Other"})
        properties->GetString(name, &receiver);
    EXPECT_EQ(GetUsedKeys(properties, &IPropertyContainer::GetUsedKeys), L"KMDS.MetaData.Title|");
    EXPECT_EQ(GetUsedKeys(properties, &IPropertyContainer::GetUnusedKeys), L"KMDS.MetaData.Album|");
    // The image and Other were read as well but appear in neither list. The usage tells them
    // apart: 0 for the image that was read, 1 for one that was not, 2 for names that are not
    // tracked, such as the image key without its number.
    EXPECT_EQ(getUsage(L"KMDS.MetaData.CoverArtFrontImage.0"), 0u);
    EXPECT_EQ(getUsage(L"KMDS.MetaData.CoverArtFrontImage.1"), 1u);
    EXPECT_EQ(getUsage(L"KMDS.MetaData.CoverArtFrontImage"), 2u);
    EXPECT_EQ(getUsage(L"Other"), 2u);
    properties->ResetUsedFlags();
    properties->GetUsedKeys(&receiver);
    EXPECT_EQ(receiver.calls, 0) << "nothing to tell";
}

TEST(MetaDataContainer, HoldsStreamsInTheirOrder)
{
    const CComPtr<IMetaDataContainer> container(CMetaDataContainerImpl::Create());
    Properties general, first, second;
    // Positions outside the list are accepted here, while reading and removing refuse them below.
    // After the three calls the streams are 0 to 2.
    for (const int index : {-1, 5, 0})
        EXPECT_EQ(container->InsertStreamMetaData(index), S_OK);
    EXPECT_EQ(container->GetStreamMetaData(0, &first), S_OK);
    first->SetInt32(L"inserted", 3);
    EXPECT_EQ(container->GetStreamMetaData(1, &second), S_OK);
    EXPECT_FALSE(second->HasProperty(L"inserted"));
    EXPECT_EQ(container->GetStreamMetaData(-1, &second), E_INVALIDARG);
    EXPECT_EQ(container->RemoveStreamMetaData(3), E_INVALIDARG);
    EXPECT_EQ(container->RemoveStreamMetaData(1), S_OK);
    EXPECT_EQ(container->GetGeneralMetaData(&general), S_OK);
    general->SetBool(L"x", true);
    // Clear has to empty the property lists too, as first and general are still held here: the sum
    // is 0 when no stream is left and both lists have lost their entry.
    EXPECT_EQ(container->Clear(), S_OK);
    int count = -1;
    EXPECT_EQ(container->GetStreamCount(&count), S_OK);
    EXPECT_EQ(count + first->GetCount() + general->GetCount(), 0);
}

TEST(Metadata, IsReplacedInTheTargetWhereTheListNamesIt)
{
    const MediaFolder folder;
    folder.Make("song.mp3", "-f lavfi -i sine=duration=12.6 -metadata title=Old -metadata album=Kept");
    const std::wstring path = folder.WidePath("song.mp3");
    StreamCountInfo streams;
    MetadataList list = Read(path, streams);
    EXPECT_EQ(streams.audioStreamCount, 1u);
    EXPECT_EQ(streams.audioFormats, std::vector<std::wstring>{L"MP3"});
    EXPECT_EQ(streams.audioLanguages, std::vector<std::wstring>{L""});
    EXPECT_EQ(list[KMT_METADATA_DURATION].vt, VT_UI4);

    // An empty list returns before the path matters, so even a missing file gives S_OK.
    EXPECT_EQ(MetadataHelper::WriteMetadataToFile(L"/missing", {}), S_OK) << "nothing to write";
    EXPECT_TRUE(FAILED(MetadataHelper::WriteMetadataToFile(L"/missing", list)));
    // The third key has no check of its own; it must not make the write fail. Album is not in the
    // list and therefore keeps its value in the file.
    const MetadataList edited = {{KMT_METADATA_TITLE, CComVariant(L"New ♫")},
                                 {KMT_METADATA_TRACKNUMBER, CComVariant(L"7")},
                                 {L"KMT.MetaData.Item.Type", CComVariant(L"x")}};
    EXPECT_EQ(MetadataHelper::WriteMetadataToFile(path.c_str(), edited), S_OK);
    EXPECT_EQ(AskAbout(folder.Path("song.mp3"), "format_tags=title"), "New ♫");
    EXPECT_EQ(AskAbout(folder.Path("song.mp3"), "format_tags=album"), "Kept");
    EXPECT_EQ(AskAbout(folder.Path("song.mp3"), "format_tags=track"), "7");

    CComPtr<IStream> stream;
    ASSERT_EQ(SHCreateStreamOnFileW(path.c_str(), STGM_READWRITE, &stream), S_OK);
    EXPECT_EQ(MetadataHelper::WriteMetadataToStream(stream, {{KMT_METADATA_ALBUM, CComVariant(L"Changed")}}), S_OK);
    stream = nullptr;
    EXPECT_EQ(AskAbout(folder.Path("song.mp3"), "format_tags=album"), "Changed");
}

TEST(Metadata, TellsTheLengthOfSoundInMilliseconds)
{
    const MediaFolder folder;
    // 1.2345 s at 10000 Hz are exactly 12345 samples, or 1234.5 ms, and the half is dropped.
    folder.Make("song.wav", "-f lavfi -i sine=duration=1.2345:sample_rate=10000");
    folder.Make("silent.mp4", "-f lavfi -i testsrc=size=64x48:duration=1 -c:v libx264");
    LONG milliseconds = 0;
    EXPECT_EQ(MetadataHelper::ExtractAudioDurationFromFilePrecise(folder.WidePath("song.wav").c_str(), &milliseconds),
              S_OK);
    EXPECT_EQ(milliseconds, 1234);
    EXPECT_EQ(MetadataHelper::ExtractAudioDurationFromFilePrecise(folder.WidePath("silent.mp4").c_str(), &milliseconds),
              E_FAIL);
    // The failed call sets the output to 0 rather than leaving 1234 from the file before.
    EXPECT_EQ(milliseconds, 0);
}

TEST(Metadata, ChangesItsKeys)
{
    MetadataList list = {
        {L"KMCdRip.MetaData.Artist", CComVariant(L"disc")}, {L"KMDS.MetaData.Creator", CComVariant(L"file")},
        {L"KMDS.MetaData.Title", CComVariant(L"file")},     {KMT_METADATA_TITLE, CComVariant(L"own")},
        {L"KMDS.MetaData.Duration", CComVariant(LONG{5})},  {L"else", CComVariant(L"x")}};
    MetadataList editable;
    CopyEditableMetadata(list, editable);
    EXPECT_EQ(editable.size(), 4u);
    EXPECT_TRUE(editable.contains(L"KMDS.MetaData.Title"));
    TranslateMetadataKeys(list);
    // Six entries become four: the disc's artist and the file's creator meet under one key, where
    // the file wins, and the file's title yields to the one already there under the own key. The
    // size is checked before the lookups because operator[] would add a missing key.
    EXPECT_EQ(list.size(), 4u);
    EXPECT_STREQ(list[KMT_METADATA_ARTIST].bstrVal, L"file");
    EXPECT_STREQ(list[KMT_METADATA_TITLE].bstrVal, L"own");
    EXPECT_EQ(list[KMT_METADATA_DURATION].lVal, 5);

    CComPtr<IKMCFPropertyCollection> collection;
    MetadataList back;
    ASSERT_EQ(CreatePropertyCollectionFromMap(list, &collection), S_OK);
    EXPECT_EQ(PropertyCollectionToMap(collection, back), S_OK);
    EXPECT_EQ(back.size(), 4u);
    EXPECT_STREQ(back[L"else"].bstrVal, L"x");
}
