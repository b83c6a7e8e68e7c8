// Generic profiles as a client uses them.
#include "Support/GenericProfiles.h"

namespace
{
namespace Video = KMTVideoProperty;
namespace Audio = KMTAudioProperty;

// Hands back the result unchecked, because some tests expect a refusal and compare the exact code.
HRESULT Read(const std::wstring& xml, CComPtr<IKMTranscoderProfileGeneric>& profile)
{
    return GenericProfileFactory()->CreateProfileFromXml(CComBSTR(xml), &profile);
}

// A failed save is reported but doesn't stop the test, so the caller then compares whatever text
// there is.
std::wstring Save(IKMTranscoderProfileGeneric* profile)
{
    CComBSTR xml;
    EXPECT_EQ(profile->SaveToXml(&xml), S_OK);
    return xml.Text();
}

// Gives the container of one audio stream, the first unless told otherwise. If the index is
// refused, the failure is recorded and the pointer returned is null.
CComPtr<IKMProfilePropertyContainer> Sound(IKMTranscoderProfileGeneric* profile, LONG index = 0)
{
    CComPtr<IKMProfilePropertyContainer> container;
    EXPECT_EQ(profile->GetAudioStreamProperties(index, &container), S_OK);
    return container;
}

// As text, whatever its type.
std::wstring Value(IKMProfilePropertyContainer* container, const wchar_t* name)
{
    // The conversion to a string lets tests compare numbers and names alike: a stored 192000 comes
    // back as the text 192000. The length is taken from the BSTR itself and not from a terminator.
    CComVariant value;
    EXPECT_EQ(container->GetValue(CComBSTR(name), &value), S_OK);
    EXPECT_EQ(value.ChangeType(VT_BSTR), S_OK);
    return {value.bstrVal, SysStringLen(value.bstrVal)};
}

TEST(GenericProfile, IsSavedAsReadableText)
{
    const auto profile = MakeGenericProfile(KMT_PROFILETYPE_AUDIO_WAVE);
    // The ampersand and the angle brackets must come out as entities, or the saved text would no
    // longer be well-formed XML.
    EXPECT_EQ(profile->SetDescription(CComBSTR(L"Speech & <notes>")), S_OK);
    // Set as a string but saved as ValueType.Double below, so the property's own type decides what
    // is stored, not the type of the value passed in.
    EXPECT_EQ(Sound(profile)->SetValue(CComBSTR(Audio::AmpFactor), CComVariant(L"1.25")), S_OK);
    std::wstring xml = Save(profile);
    // Line breaks at the very end aren't part of what is checked.
    while (xml.ends_with(L'\n') || xml.ends_with(L'\r'))
        xml.pop_back();
    // The two literals are joined by the compiler, so the type and the description stand in one
    // tag. The properties come sorted by name, and the spaces and line breaks between the elements
    // are compared too.
    EXPECT_EQ(xml, LR"(<profile version="2" type="KMT.ProfileType.Audio.Wave..{19307486-26A9-4515-A8BF-D1B9A299B41C}" )"
                   LR"(description="Speech &amp; &lt;notes&gt;">
  <audioStream>
    <property name="KMT.AudioProperty.AmpFactor" value="1.25" type="ValueType.Double"/>
    <property name="KMT.AudioProperty.BitsPerSample" value="16" type="ValueType.Int64"/>
    <property name="KMT.AudioProperty.Channels" value="2" type="ValueType.Int64"/>
    <property name="KMT.AudioProperty.DownMixing" value="DownMixing.Default" type="ValueType.String"/>
    <property name="KMT.AudioProperty.SampleRate" value="44100" type="ValueType.Int64"/>
    <property name="KMT.AudioProperty.UpMixing" value="UpMixing.Default" type="ValueType.String"/>
  </audioStream>
</profile>)");
}

// Goes through each type the factory lists, so a type added there is covered without a change
// here, apart from the count of 13.
TEST(GenericProfile, ReadsBackWhatItSaved)
{
    const auto factory = GenericProfileFactory();
    LONG count = 0;
    ASSERT_EQ(factory->GetTypeCount(&count), S_OK);
    EXPECT_EQ(count, 13);
    for (LONG i = 0; i < count; ++i)
    {
        CComBSTR type;
        ASSERT_EQ(factory->GetTypeKey(i, &type), S_OK);
        SCOPED_TRACE(std::string(type.m_str, type.m_str + type.Length()));
        const auto created = MakeGenericProfile(type);
        ASSERT_TRUE(created);
        // A new profile isn't made consistent before it's read for the first time.
        CComPtr<IKMTranscoderProfileGeneric> first, second;
        ASSERT_EQ(Read(Save(created), first), S_OK);
        ASSERT_EQ(Read(Save(first), second), S_OK);
        // The comparison starts with the first profile that was read, not with the created one,
        // whose values may still change on reading. From then on, saving and reading must change
        // nothing.
        EXPECT_EQ(Save(second), Save(first));
        CComBSTR readType;
        EXPECT_EQ(second->GetType(&readType), S_OK);
        EXPECT_EQ(readType, type);
    }
}

// Builds the opening tag. The other attributes can be replaced as a whole, which is how the tests
// below leave out the version or the description, or ask for version 3.
std::wstring StartTag(const wchar_t* type, const wchar_t* otherAttributes = L"version=\"2\" description=\"\"")
{
    return std::wstring(L"<profile type=\"") + type + L"\" " + otherAttributes + L">";
}
const std::wstring Start = StartTag(KMT_PROFILETYPE_AUDIO_MP3);
// The type is given as a string even for numeric properties, so reading has to convert the value
// to what the property needs.
std::wstring Property(const wchar_t* name, const wchar_t* value)
{
    return std::wstring(L"<property name=\"") + name + L"\" value=\"" + value + L"\" type=\"ValueType.String\"/>";
}

TEST(GenericProfile, RefusesOtherDocuments)
{
    const std::wstring end = L"</profile>";
    std::wstring crowd;
    for (int i = 0; i < 1000; ++i)
        crowd += L"<audioStream/>";
    // The result depends on the fault. Without a version the reader gives E_FAIL, without a
    // description DISP_E_TYPEMISMATCH, and for a type it doesn't offer E_INVALIDARG. A property of
    // the wrong section gives E_POINTER, and a bitrate mode that MP3 doesn't take gives
    // E_UNEXPECTED.
    const struct
    {
        std::wstring xml;
        HRESULT result;
    } cases[] = {
        {L"", E_FAIL},
        {L"<profile", E_FAIL},
        {L"<!DOCTYPE profile>" + Start + end, E_FAIL},
        {StartTag(KMT_PROFILETYPE_AUDIO_MP3, L"version=\"3\" description=\"\"") + end, E_FAIL},
        {StartTag(KMT_PROFILETYPE_AUDIO_MP3, L"description=\"\"") + end, E_FAIL},
        {StartTag(KMT_PROFILETYPE_AUDIO_MP3, L"version=\"2\"") + end, DISP_E_TYPEMISMATCH},
        {StartTag(KMT_PROFILETYPE_REALTIME) + end, E_INVALIDARG},
        {Start + L"<audioStream>" + Property(Video::Width, L"0") + L"</audioStream>" + end, E_POINTER},
        {Start + L"<audioStream><property name=\"KMT.AudioProperty.Channels\"/></audioStream>" + end,
         DISP_E_TYPEMISMATCH},
        {Start + L"<audioStream>" + Property(Audio::BitrateMode, L"BitrateMode.Average") + L"</audioStream>" + end,
         E_UNEXPECTED},
        {Start + crowd + end, E_FAIL},
    };
    for (const auto& [xml, result] : cases)
    {
        CComPtr<IKMTranscoderProfileGeneric> profile;
        // The message is cut to 300 characters because the row with the thousand streams is over
        // 14000 long.
        EXPECT_EQ(Read(xml, profile), result) << std::string(xml.begin(), xml.end()).substr(0, 300);
        // A refused text must not leave a half-read profile behind.
        EXPECT_FALSE(profile);
    }
}

TEST(GenericProfile, ReadsWhatOthersWrote)
{
    CComPtr<IKMTranscoderProfileGeneric> profile;
    // Comments, loose text and unknown elements are skipped without an error. So is the video
    // stream, since an MP3 profile has none, although its width would be a wrong property for an
    // audio stream.
    ASSERT_EQ(Read(Start + L"<!-- two streams --><audioStream>text" + Property(Audio::SampleRate, L"44100 Hz") +
                       L"<other/></audioStream><audioStream/><videoStream>" + Property(Video::Width, L"1") +
                       L"</videoStream></profile>",
                   profile),
              S_OK);
    LONG audio = 0, video = 0;
    EXPECT_EQ(profile->GetAudioStreamCount(&audio), S_OK);
    EXPECT_EQ(profile->GetVideoStreamCount(&video), S_OK);
    EXPECT_EQ(audio, 2);
    EXPECT_EQ(video, 0);
    // The reader takes the leading number and drops the unit.
    EXPECT_EQ(Value(Sound(profile), Audio::SampleRate), L"44100");
    // The second stream was empty in the text and gets its sample rate from the defaults.
    EXPECT_EQ(Value(Sound(profile, 1), Audio::SampleRate), L"48000");
}

TEST(PropertyContainer, ConvertsValues)
{
    // All rows work on this one container, so their order matters: a refused value must leave the
    // one set by the row before.
    const auto sound = Sound(MakeGenericProfile(KMT_PROFILETYPE_AUDIO_MP3));
    const struct
    {
        const wchar_t* name;
        CComVariant value;
        HRESULT result;
        // What the property reads as afterwards. Text that is no number fails as a type mismatch,
        // while 100 converts but isn't an allowed bitrate and gives E_FAIL. In both cases the
        // 160000 set before remains.
        const wchar_t* then;
    } cases[] = {
        {Audio::Bitrate, L"192000", S_OK, L"192000"},
        {Audio::Bitrate, LONG(160000), S_OK, L"160000"},
        {Audio::Bitrate, L"abc", DISP_E_TYPEMISMATCH, L"160000"},
        {Audio::Bitrate, L"100", E_FAIL, L"160000"},
        {Audio::AmpFactor, LONG(2), S_OK, L"2"},
        // Without a value a number reads as 0.
        {Audio::BitrateMode, L"BitrateMode.Variable", S_OK, L"BitrateMode.Variable"},
        {Audio::Bitrate, L"128000", S_OK, L"128000"},
    };
    for (const auto& [name, value, result, then] : cases)
    {
        EXPECT_EQ(sound->SetValue(CComBSTR(name), value), result) << std::string(name, name + wcslen(name));
        EXPECT_EQ(Value(sound, name), then);
    }
    CComVariant value;
    // An empty name has an error of its own. A name that belongs to another section fails like any
    // other missing property.
    EXPECT_EQ(sound->GetValue(CComBSTR(L""), &value), KMT_E_EMPTYKEY);
    EXPECT_EQ(sound->GetValue(CComBSTR(Video::Width), &value), E_FAIL);
}

TEST(PropertyContainer, TellsWhatIsAllowed)
{
    const auto profile = MakeGenericProfile(KMT_PROFILETYPE_VIDEO_MPEG);
    CComPtr<IKMProfilePropertyContainer> picture;
    ASSERT_EQ(profile->GetVideoStreamProperties(0, &picture), S_OK);

    // The type's restriction is there for all names, the current one only for the section's.
    CComPtr<IKMProfilePropertyValues> values;
    EXPECT_EQ(picture->GetEffectiveRestriction(CComBSTR(Audio::Bitrate), &values), E_FAIL);
    EXPECT_EQ(picture->GetSchemaRestriction(CComBSTR(L"KMT.VideoProperty.Smell"), &values), E_UNEXPECTED);
    ASSERT_EQ(picture->GetSchemaRestriction(CComBSTR(Audio::Bitrate), &values), S_OK);
    CComPtr<IKMVariantList> list;
    CComVariant value;
    LONG count = 0;
    // This restriction is a list, and a list has no minimum to ask for.
    EXPECT_EQ(values->GetMinimum(&value), E_FAIL);
    ASSERT_EQ(values->GetValueList(&list), S_OK);
    EXPECT_EQ(list->GetCount(&count), S_OK);
    EXPECT_EQ(count, 14);
    // The index starts at 0, so with 14 entries 14 is the first one refused.
    EXPECT_EQ(list->GetItem(14, &value), E_INVALIDARG);
    ASSERT_EQ(list->GetItem(0, &value), S_OK);
    // Integers come as VT_I8, which is why llVal is the member to read.
    EXPECT_EQ(value.vt, VT_I8);
    EXPECT_EQ(value.llVal, 32000);

    ASSERT_EQ(picture->GetEffectiveRestriction(CComBSTR(Video::Bitrate), &values), S_OK);
    CComBSTR kind;
    EXPECT_EQ(values->GetRestrictionType(&kind), S_OK);
    EXPECT_EQ(kind, L"RestrictionType.Range");
    EXPECT_EQ(values->GetMinimum(&value), S_OK);
    EXPECT_EQ(value.llVal, 1000000);

    VARIANT_BOOL readOnly = VARIANT_FALSE;
    EXPECT_EQ(picture->IsReadOnly(CComBSTR(Video::SquarePixel), &readOnly), S_OK);
    EXPECT_EQ(readOnly, VARIANT_TRUE);
    // A read-only property refuses a new value with an error instead of ignoring it.
    EXPECT_EQ(picture->SetValue(CComBSTR(Video::SquarePixel), CComVariant(LONG(0))), E_FAIL);
}

TEST(PropertyContainer, OutlivesProfileAndStream)
{
    auto profile = MakeGenericProfile(KMT_PROFILETYPE_AUDIO_WAVE);
    EXPECT_EQ(profile->AddAudioStream(), S_OK);
    EXPECT_EQ(profile->AddVideoStream(), S_OK); // there are no pictures to describe
    LONG count = -1;
    EXPECT_EQ(profile->GetVideoStreamCount(&count), S_OK);
    EXPECT_EQ(count, 0);
    const auto first = Sound(profile), second = Sound(profile, 1);
    // Takes away the stream that the first container was fetched from, before the profile itself
    // is let go.
    EXPECT_EQ(profile->RemoveAudioStream(0), S_OK);
    profile = nullptr;
    EXPECT_EQ(Value(first, Audio::Channels), L"2");
    // Both containers still answer calls, but only the first has values. The second reports a
    // count of 0, and asking it for a value gives E_FAIL.
    EXPECT_EQ(second->GetCount(&count), S_OK);
    EXPECT_EQ(count, 0);
    CComVariant value;
    EXPECT_EQ(second->GetValue(CComBSTR(Audio::Channels), &value), E_FAIL);
}

TEST(GenericProfileFactory, TakesExactKeysOnly)
{
    const auto factory = GenericProfileFactory();
    std::wstring otherCase = KMT_PROFILETYPE_AUDIO_AAC;
    // Changes the case of four characters only, to show that keys are compared exactly. The
    // constant has to contain 40d3 in lower case: if find came back without a match, replace would
    // throw and the test would fail.
    otherCase.replace(otherCase.find(L"40d3"), 4, L"40D3");
    for (const wchar_t* key : {KMT_PROFILETYPE_REALTIME, KMT_PROFILETYPE_AUDIO_WINDOWSMEDIA, otherCase.c_str(), L""})
    {
        CComPtr<IKMTranscoderProfileGeneric> profile;
        // Starts as true so that the answer must have been written by the call. An unknown key is
        // a valid question here, hence S_OK with a false answer, while CreateProfile treats the
        // same key as an error.
        VARIANT_BOOL supported = VARIANT_TRUE;
        EXPECT_EQ(factory->IsSupportedType(CComBSTR(key), &supported), S_OK);
        EXPECT_EQ(supported, VARIANT_FALSE);
        EXPECT_EQ(factory->CreateProfile(CComBSTR(key), &profile), E_INVALIDARG);
    }
    // A missing output pointer is reported as E_INVALIDARG, not as E_POINTER.
    EXPECT_EQ(factory->CreateProfile(CComBSTR(KMT_PROFILETYPE_AUDIO_APE), nullptr), E_INVALIDARG);
    // Valid indexes run from 0 to 12.
    EXPECT_EQ(factory->GetTypeKey(13, nullptr), E_INVALIDARG);
}
} // namespace
