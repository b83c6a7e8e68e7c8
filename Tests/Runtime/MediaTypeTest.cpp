/*
 * Checks the property accessor and the media type's text form against COM objects kept in memory.
 * FakeHolder creates values by type name and stores them by property name, and FakeDimension nests
 * further values in the same way. FakeMetaData puts such holders together into a container with
 * streams, which CObjectMediaType::FromMetaDataContainer reads. Its holders are filled through the
 * accessor itself, so a fault in writing strings shows up in the media type tests as well.
 */
#include "Runtime/KMCFPropertyAccessor.h"
#include "Runtime/ObjectMediaType.h"
#include "Support/Com.h"

#include <KavoServices.h>

#include <map>

namespace
{
// Values of a property holder: each answers one interface.
template <class Interface, class T> class FakeValue : public FakeObject<Interface>
{
public:
    HRESULT GetType(IKMCFPropertyType**) override { return E_NOTIMPL; }
    HRESULT GetValue(T* out) override
    {
        *out = value;
        return S_OK;
    }
    HRESULT SetValue(T in) override
    {
        value = in;
        return S_OK;
    }
    // Zeroed, so that a value that was created but never set reads as 0.
    T value{};
};
using FakeLong = FakeValue<IKMCFPropertyValueLong, LONG>;

class FakeString : public FakeObject<IKMCFPropertyValueString>
{
public:
    HRESULT GetType(IKMCFPropertyType**) override { return E_NOTIMPL; }
    // Gives out a copy, which the caller has to free.
    HRESULT GetValue(BSTR* out) override { return value.CopyTo(out); }
    HRESULT SetValue(BSTR in) override
    {
        value = in;
        return S_OK;
    }
    CComBSTR value;
};

class FakeDimension : public FakeObject<IKMCFPropertyValueDimension, IKMCFPropertyType>
{
public:
    // The object is its own type: the query leads back to the same object, whose GetTypeName then
    // answers.
    HRESULT GetType(IKMCFPropertyType** out) override { return GetUnknown()->QueryInterface(out); }
    HRESULT GetTypeName(BSTR* name) override { return CComBSTR(L"KMCF.PVT.Dimension").CopyTo(name); }
    // An unknown name adds an empty entry, and copying that gives a null pointer with success.
    // Callers have to look at the pointer too.
    HRESULT GetSubValue(BSTR name, IKMCFPropertyValue** out) override { return sides[name].CopyTo(out); }
    HRESULT SetSubValue(BSTR name, IKMCFPropertyValue* value) override
    {
        sides[name] = value;
        return S_OK;
    }
    std::map<std::wstring, CComPtr<IKMCFPropertyValue>> sides;
};

class FakeHolder : public FakeObject<IKMCFPropertyHolder>
{
public:
    HRESULT GetValue(BSTR name, IKMCFPropertyValue** out) override { return values[name].CopyTo(out); }
    // The new value isn't stored here; it becomes a property once SetValue gets it. Detach hands
    // the single reference to the caller, and an unknown type leaves the output untouched.
    HRESULT CreateValue(BSTR type, IKMCFPropertyValue** out) override
    {
        const std::wstring name(type);
        if (name == L"KMCF.PVT.Long")
            *out = Make<FakeLong>().Detach();
        else if (name == L"KMCF.PVT.String")
            *out = Make<FakeString>().Detach();
        else if (name == L"KMCF.PVT.Dimension")
            *out = Make<FakeDimension>().Detach();
        else
            return E_FAIL;
        return S_OK;
    }
    HRESULT SetValue(BSTR name, IKMCFPropertyValue* value) override
    {
        values[name] = value;
        return S_OK;
    }
    HRESULT GetPropertyCollection(IKMCFPropertyCollection**) override { return E_NOTIMPL; }

    std::map<std::wstring, CComPtr<IKMCFPropertyValue>> values;
};

// With a typed container that holds one text.
class FakeTypedHolder : public FakeObject<IKMCFPropertyHolder, IKMCFTypedContainer>
{
public:
    // The ordinary ways all fail, so whatever succeeds in the test must have gone through the
    // typed container.
    HRESULT GetValue(BSTR, IKMCFPropertyValue**) override { return E_FAIL; }
    HRESULT CreateValue(BSTR, IKMCFPropertyValue**) override { return E_FAIL; }
    HRESULT SetValue(BSTR, IKMCFPropertyValue*) override { return E_FAIL; }
    HRESULT GetPropertyCollection(IKMCFPropertyCollection**) override { return E_NOTIMPL; }
    // Fails while SetLong succeeds, so the test can tell that the accessor passes on the
    // container's own result.
    HRESULT SetString(BSTR, BSTR) override { return E_FAIL; }
    HRESULT SetLong(BSTR, LONG) override { return S_OK; }
    HRESULT SetDimension(BSTR, LONG, LONG) override { return S_OK; }
    HRESULT GetString(BSTR, BSTR* out) override { return CComBSTR(L"typed").CopyTo(out); }
    HRESULT GetLong(BSTR, LONG*) override { return E_FAIL; }
    HRESULT GetDouble(BSTR, double*) override { return E_FAIL; }
    HRESULT HasProperty(BSTR, VARIANT_BOOL* has) override
    {
        *has = VARIANT_TRUE;
        return S_OK;
    }
};

class FakeMetaData : public FakeObject<IKMDSObjectMetaData>
{
public:
    HRESULT GetGeneralMetaData(IKMCFPropertyHolder** out) override { return general.CopyTo(out); }
    HRESULT GetStreamMetaData(LONG index, IKMCFPropertyHolder** out) override
    {
        // A negative index becomes a huge number here and fails the range check below, so -1 gets
        // E_FAIL.
        const auto at = static_cast<size_t>(index);
        return at < streams.size() ? streams[at].CopyTo(out) : E_FAIL;
    }
    HRESULT GetStreamCount(LONG* count) override
    {
        *count = static_cast<LONG>(streams.size()) + missing;
        return S_OK;
    }
    HRESULT AddStream(LONG) override { return E_NOTIMPL; }

    // An empty holder, not a null one: the container format is then unknown, but the metadata can
    // still be asked.
    CComPtr<IKMCFPropertyHolder> general = Holder({});
    std::vector<CComPtr<IKMCFPropertyHolder>> streams;
    // Added to the number of streams that is reported. With 1, the last index that a reader tries
    // has no holder and fails.
    LONG missing = 0;

    static CComPtr<IKMCFPropertyHolder> Holder(const std::map<std::wstring, const wchar_t*>& texts)
    {
        const CComPtr<IKMCFPropertyHolder> holder(Make<FakeHolder>());
        CKMCFPropertyAccessor properties(holder);
        // Names are given in short: StreamType is stored as KMDS.MetaData.StreamType.
        for (const auto& [name, text] : texts)
            EXPECT_TRUE(properties.SetString((L"KMDS.MetaData." + name).c_str(), text));
        return holder;
    }
};
} // namespace

TEST(PropertyAccessor, ReadsAndWritesValues)
{
    const auto holder = Make<FakeHolder>();
    CKMCFPropertyAccessor properties(holder);
    EXPECT_FALSE(properties.HasProperty(L"long"));
    EXPECT_TRUE(properties.SetLong(L"long", 5));
    EXPECT_TRUE(properties.SetString(L"text", L"größe"));
    EXPECT_TRUE(properties.SetDimension(L"size", {640, 480}));
    EXPECT_TRUE(properties.HasProperty(L"long"));
    EXPECT_EQ(properties.GetLong(L"long"), 5);
    EXPECT_EQ(properties.GetString(L"text"), L"größe");
    EXPECT_EQ(properties.GetDimension(L"size"), std::pair(640, 480));

    // Missing values and values of another kind read as zero or empty text. A caller who must tell
    // these from a real 0 has to ask HasProperty.
    EXPECT_EQ(properties.GetDimension(L"long"), std::pair(0, 0));
    EXPECT_EQ(properties.GetLong(L"text"), 0);
    EXPECT_EQ(properties.GetDouble(L"none"), 0.0);
    EXPECT_EQ(properties.GetString(L"none"), L"");
    // Without a holder the accessor refuses quietly. Any true in this chain would fail the test.
    CKMCFPropertyAccessor nothing;
    EXPECT_FALSE(nothing.HasProperty(L"long") || nothing.SetLong(L"long", 1) || nothing.CreateValue(L"KMCF.PVT.Long"));
}

TEST(PropertyAccessor, TypedContainersAnswerForTheirOwnHolder)
{
    const auto typed = Make<FakeTypedHolder>();
    const auto plain = Make<FakeHolder>();
    CKMCFPropertyAccessor properties(typed);
    EXPECT_EQ(properties.GetString(L"text"), L"typed");
    // The container says it has the property but can't give it as a number, so the default 0 comes
    // back.
    EXPECT_EQ(properties.GetLong(L"text"), 0);
    EXPECT_TRUE(properties.SetLong(L"long", 1));
    EXPECT_FALSE(properties.SetString(L"text", L""));
    // Attaching must also drop the typed container of the holder before. Otherwise it would go on
    // answering "typed" for a holder that has no such property.
    properties.Attach(plain);
    EXPECT_FALSE(properties.HasProperty(L"text"));
    EXPECT_EQ(properties.GetString(L"text"), L"");
}

TEST(MediaType, TextForm)
{
    struct Case
    {
        const wchar_t* text;
        ULONG streams;
        // The question that the type has to answer with yes, called through the member pointer.
        bool (CObjectMediaType::*is)() const;
        const wchar_t* written = nullptr; // null: as read
    };
    // An AVI counts as container and as video, and MOV counts as MP4. Streams are separated by
    // commas, so empty braces hold one empty stream and a leading comma makes an empty first one.
    // Text after the closing brace is ignored and not written again.
    const Case cases[] = {
        {L"CONTAINER.AVI{VIDEO.MPEG4,AUDIO.MP3}", 2, &CObjectMediaType::IsContainerAVI},
        {L"CONTAINER.AVI{VIDEO.MPEG4,AUDIO.MP3}", 2, &CObjectMediaType::IsVideo},
        {L"CONTAINER.MOV{AUDIO.AAC}", 1, &CObjectMediaType::IsContainerMP4},
        {L"CONTAINER.MPEG2_PS{VIDEO.MPEG2,AUDIO.AC3}", 2, &CObjectMediaType::IsMpeg2ProgramStream},
        {L"CONTAINER.X{,SLIDESHOW.JPEG}", 2, &CObjectMediaType::HasSlideShow},
        {L"{IMAGE.JPEG}", 1, &CObjectMediaType::IsImage},
        {L"CONTAINER.X{}", 1, &CObjectMediaType::IsValid},
        {L"CONTAINER.ASF{AUDIO.WMA} more", 1, &CObjectMediaType::IsAudio, L"CONTAINER.ASF{AUDIO.WMA}"},
    };
    for (const Case& row : cases)
    {
        CObjectMediaType type;
        EXPECT_TRUE(type.Deserialize(row.text));
        EXPECT_EQ(type.GetStreamCount(), row.streams);
        EXPECT_TRUE((type.*row.is)()) << Utf8FromWide(row.text);
        EXPECT_EQ(type.Serialize(), row.written ? row.written : row.text);

        const CObjectMediaType before = type;
        // No braces, braces in the wrong order, and no text. Each is refused and must leave the
        // type read before as it was, which the comparison with the copy shows.
        for (const wchar_t* bad : {L"CONTAINER.X", L"CONTAINER.X}{", L""})
            EXPECT_FALSE(type.Deserialize(bad));
        EXPECT_FALSE(type.Deserialize(nullptr));
        EXPECT_EQ(type.Serialize(), before.Serialize());
    }
    CObjectMediaType type;
    // All three can be read, but no stream is recognised: the first lacks a format, the second is
    // in small letters, and the third has the kind where the format belongs.
    for (const wchar_t* text : {L"C{AUDIO}", L"C{audio.MP3}", L"C{VIDEO.SLIDESHOW}"})
        EXPECT_TRUE(type.Deserialize(text) && !type.IsAudio() && !type.HasSlideShow());
    // No streams at all, unlike empty braces that were read, which count as one.
    EXPECT_EQ(CObjectMediaType().Serialize(), L"{}");
}

TEST(MediaType, StreamsOfMetadataStandByKind)
{
    const auto metadata = Make<FakeMetaData>();
    // The kinds come mixed on purpose, with the second video behind audio and subtitle.
    for (const auto& [kind, format] : std::initializer_list<std::pair<const wchar_t*, const wchar_t*>>{
             {L"AUDIO", L"AAC"}, {L"VIDEO", L"AVC"}, {L"SUBTITLE", L"TEXT"}, {L"VIDEO", L"HEVC"}, {L"IMAGE", L"JPEG"}})
        metadata->streams.push_back(FakeMetaData::Holder({{L"StreamType", kind}, {L"StreamFormat", format}}));
    // Video comes first, then audio, image and subtitle. Within a kind the order of the metadata
    // stays, so AVC is still ahead of HEVC.
    EXPECT_EQ(CObjectMediaType::FromMetaDataContainer(metadata).Serialize(),
              L"CONTAINER.UNKNOWN{VIDEO.AVC,VIDEO.HEVC,AUDIO.AAC,IMAGE.JPEG,SUBTITLE.TEXT}");

    metadata->general = FakeMetaData::Holder({{L"ContainerFormat", L"OGG"}});
    // One stream without a format and one without anything: each missing part is written as
    // UNKNOWN.
    metadata->streams = {FakeMetaData::Holder({{L"StreamType", L"AUDIO"}}), FakeMetaData::Holder({})};
    EXPECT_EQ(CObjectMediaType::FromMetaDataContainer(metadata).Serialize(),
              L"CONTAINER.OGG{AUDIO.UNKNOWN,UNKNOWN.UNKNOWN}");

    metadata->missing = 1; // a stream that can't be had
    // Three streams are reported and two can be had. One failure empties all of them, but their
    // number and the container remain.
    EXPECT_EQ(CObjectMediaType::FromMetaDataContainer(metadata).Serialize(), L"CONTAINER.OGG{,,}");
    EXPECT_FALSE(CObjectMediaType::FromMetaDataContainer(nullptr).IsValid());
}
