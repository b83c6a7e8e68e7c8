/*
 * Builds object infos from a path, from a stream creator or from nothing, and checks what they
 * report about their source and the named extensions they carry; lookups in the table of languages
 * are tested on their own. Describe expects success even without a source, so a test judges a
 * missing file by the empty getters and not by an error code. An info also returns a stream
 * creator, which is fed back to build a second info with the same media type.
 */
#include "KMTTranscoder/Helper/KMTObjectInfo.h"
#include "KMTTranscoder/System/Iso639LanguageTable.h"
#include "Support/Com.h"
#include "Support/MediaGraph.h"
#include "Support/UserLocale.h"

namespace
{
CComPtr<IKMRTTObjectInfo> Describe(const wchar_t* uri, IKMDSCreateStream* createStream = nullptr,
                                   const wchar_t* mediaType = nullptr, LONG flags = 0)
{
    CComPtr<IKMRTTObjectInfo> info;
    EXPECT_EQ(CreateObjectInfoFromSource(uri, createStream, nullptr, mediaType, flags, &info), S_OK);
    return info;
}

std::wstring GetMediaType(IKMRTTObjectInfo* info)
{
    return Text([&](BSTR* out) { return info->get_MediaType(out); });
}
} // namespace

TEST(ObjectInfo, AsksTheSourceForWhatTheCallerDoesNotSay)
{
    const MediaFolder folder;
    folder.Make("song.flac", "-f lavfi -i sine=duration=1");
    const std::wstring path = folder.WidePath("song.flac");
    const auto info = Describe(path.c_str());
    EXPECT_EQ(GetMediaType(info), L"CONTAINER.FLAC{AUDIO.FLAC}");
    EXPECT_EQ(Text([&](BSTR* out) { return info->get_SourceUri(out); }), path);
    // A media type from the caller wins over the one found in the file.
    EXPECT_EQ(GetMediaType(Describe(path.c_str(), nullptr, L"given")), L"given");

    CComPtr<IKMDSCreateStream> createStream;
    CComPtr<IKMDSObjectMetaData> metaData;
    LONG streams = 0;
    ASSERT_EQ(info->get_CreateStream(&createStream), S_OK);
    const auto fromStream = Describe(nullptr, createStream);
    EXPECT_EQ(GetMediaType(fromStream), L"CONTAINER.FLAC{AUDIO.FLAC}");
    ASSERT_EQ(fromStream->get_ObjectMetaData(&metaData), S_OK);
    EXPECT_EQ(metaData->GetStreamCount(&streams), S_OK);
    EXPECT_EQ(streams, 1);

    // The cast gives both items one type, which the braces need for the loop.
    for (const wchar_t* const nothing : {static_cast<const wchar_t*>(nullptr), L"/missing/file"})
    {
        const auto empty = Describe(nothing, nullptr, nullptr, SourceFlagDvd);
        LONG flags = 0;
        EXPECT_EQ(GetMediaType(empty), L"");
        // No source means S_OK with a null pointer here; the flags given by the caller are kept
        // all the same.
        EXPECT_EQ(empty->get_ObjectMetaData(&metaData), S_OK);
        EXPECT_EQ(metaData.p, nullptr);
        EXPECT_EQ(empty->get_SourceFlags(&flags), S_OK);
        EXPECT_EQ(flags, SourceFlagDvd);
    }
}

TEST(ObjectInfo, CarriesExtensionsByName)
{
    const CComQIPtr<IKMRTTObjectInfoExtension> info(Describe(nullptr));
    ASSERT_TRUE(info);
    CComVariant first(L"1"), second(L"2"), value;
    EXPECT_EQ(info->SetExtension(CComBSTR(L"a"), &first), S_OK);
    EXPECT_EQ(info->SetExtension(CComBSTR(L"b"), &first), S_OK);
    EXPECT_EQ(info->SetExtension(CComBSTR(L"a"), &second), S_OK);
    LONG count = 0;
    EXPECT_EQ(info->GetExtensionCount(&count), S_OK);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(Text([&](BSTR* out) { return info->GetExtensionName(1, out); }), L"a") << "set again: the last one";
    EXPECT_EQ(info->GetExtension(CComBSTR(L"a"), &value), S_OK);
    EXPECT_STREQ(value.bstrVal, L"2");
    value.Clear();

    CComBSTR name;
    EXPECT_EQ(info->GetExtensionName(2, &name), E_INVALIDARG);
    // A missing name and a missing value give different errors, while removing an unknown name is
    // a success.
    EXPECT_EQ(info->SetExtension(nullptr, &first), E_INVALIDARG);
    EXPECT_EQ(info->SetExtension(CComBSTR(L"a"), nullptr), E_POINTER);
    EXPECT_EQ(info->RemoveExtension(CComBSTR(L"missing")), S_OK);
    EXPECT_EQ(info->RemoveExtension(CComBSTR(L"a")), S_OK);
    EXPECT_EQ(info->GetExtension(CComBSTR(L"a"), &value), E_INVALIDARG);
    EXPECT_EQ(info->RemoveAllExtensions(), S_OK);
    EXPECT_EQ(info->GetExtension(CComBSTR(L"b"), &value), E_INVALIDARG);
}

TEST(Languages, AreFoundByEachOfTheirCodes)
{
    // Both three-letter codes of German lead to the same record, and old codes such as iw for heb
    // still work. Upper case is not found here, and qaa-qtz matches as a literal text, so qab
    // inside that range has no record.
    const struct
    {
        const wchar_t *code, *alpha3;
    } cases[] = {{L"de", L"deu"},   {L"ger", L"deu"}, {L"deu", L"deu"}, {L"en", L"eng"},         {L"iw", L"heb"},
                 {L"in", L"ind"},   {L"ji", L"yid"},  {L"DE", nullptr}, {L"", nullptr},          {L"xx", nullptr},
                 {L"qab", nullptr}, {L"fr", L"fra"},  {L"zza", L"zza"}, {L"qaa-qtz", L"qaa-qtz"}};
    for (const auto& [code, alpha3] : cases)
    {
        const Iso639LanguageRecord* const record = Iso639LanguageTable::FindByCode(code);
        EXPECT_STREQ(record ? record->GetAlpha3Code() : nullptr, alpha3) << Utf8FromWide(code);
    }
    EXPECT_EQ(Iso639LanguageTable::FindByAlpha2Code(L"de"), &Iso639LanguageTable::GetRecord(149));
    EXPECT_EQ(Iso639LanguageTable::FindByAlpha2Code(L"ger"), nullptr);
    const UserLocale turkish("tr_TR"); // where the small letter of I has no dot
    EXPECT_EQ(Iso639LanguageTable::GetCode(L"ITA-CH"), L"ita");
    // The views compare text where bare pointers would compare addresses; the strict order also
    // rules out duplicates.
    for (int i = 1; i < Iso639LanguageTable::Count; ++i)
        EXPECT_LT(std::wstring_view(Iso639LanguageTable::GetRecord(i - 1).m_strISO639Alpha3B),
                  Iso639LanguageTable::GetRecord(i).m_strISO639Alpha3B);
}
