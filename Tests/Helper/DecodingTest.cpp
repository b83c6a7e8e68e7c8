/*
 * Checks how decoders are chosen, set up and joined in a filter graph, using fake filters
 * registered under the class ids that the code looks for. A fake has the pins, media types and
 * interfaces that its test gives it; the test then decodes a source's pin and asks which filter or
 * pin came out. Registrations and removals last as long as their objects, so the scope of such an
 * object decides what a call can find. Settings are checked through an object that writes down the
 * calls it gets.
 */
#include "Helper/Decoding.h"
#include "Helper/SourceGraphBuilder.h"
#include "Support/FakeFilters.h"
#include "Support/RecordingLogger.h"

#include <algorithm>

using namespace DirectShowHelper;
using Names = std::vector<std::wstring>;

namespace
{
const CMediaType codedAudio = TypeOf(MEDIATYPE_Audio, MEDIASUBTYPE_MP3),
                 pcm = TypeOf(MEDIATYPE_Audio, MEDIASUBTYPE_PCM);
const CMediaType codedVideo = TypeOf(MEDIATYPE_Video, SubtypeFromCode(MAKEFOURCC('a', 'v', 'c', '1'))),
                 picture = TypeOf(MEDIATYPE_Video, MEDIASUBTYPE_YV12);

// Gives the name of the filter that the pin belongs to, which tells how far a chain was built;
// empty if there is no such filter.
std::wstring FilterOf(IPin* pin)
{
    CComPtr<IBaseFilter> filter;
    return SUCCEEDED(GetFilter(pin, &filter)) ? Text([&](BSTR* out) { return GetFilterName(filter, out); }) : L"";
}

// A decoder's settings, written down in the order of the calls.
struct Settings : FakeObject<IFallbackHandling, ICodecAPI, IVideoDecoderDXVA, ISubpictureDisplay>
{
    HRESULT Note(const std::string& call)
    {
        calls.push_back(call);
        return result;
    }
    HRESULT SetAbortOnMissingFallback(BOOL abort) override { return Note("abort " + std::to_string(abort)); }
    HRESULT SetEnabled(BOOL enabled) override { return Note("dxva " + std::to_string(enabled)); }
    HRESULT FirstMode() override { return Note("first"); }
    HRESULT SecondMode() override { return Note("second"); }
    HRESULT SetValue(const GUID* api, VARIANT* value) override
    {
        // Skips the opening brace and keeps the first eight digits of the id, as in "0AFC39C6".
        // The variant's type is noted too, since a property may be expected as signed or unsigned.
        // Both kinds share their storage, so lVal serves for either.
        return Note(Utf8FromWide(GuidToText(*api)).substr(1, 8) + (value->vt == VT_I4 ? " long " : " ulong ") +
                    std::to_string(value->lVal));
    }
    // From here on the queries fail, so the setup has to do without asking whether a property is
    // supported or what it holds.
    HRESULT IsSupported(const GUID*) override { return E_NOTIMPL; }
    HRESULT IsModifiable(const GUID*) override { return E_NOTIMPL; }
    HRESULT GetParameterRange(const GUID*, VARIANT*, VARIANT*, VARIANT*) override { return E_NOTIMPL; }
    HRESULT GetParameterValues(const GUID*, VARIANT**, ULONG*) override { return E_NOTIMPL; }
    HRESULT GetDefaultValue(const GUID*, VARIANT*) override { return E_NOTIMPL; }
    HRESULT GetValue(const GUID*, VARIANT*) override { return E_NOTIMPL; }
    std::vector<std::string> calls;
    HRESULT result = S_OK;
};

// Returns a function that turns an empty fake into a decoder with one input and one output. It
// runs later, when the class is created, so it keeps copies of the types and a reference to the
// settings; references to the arguments would be dangling by then.
auto Decoder(const CMediaType& in, const CMediaType& out, IFallbackHandling* settings = nullptr)
{
    return [=, holder = CComPtr<IFallbackHandling>(settings)](FakeFilter& filter) {
        filter.Input(L"in", {in}).Output(L"out", {out});
        if (holder)
            filter.Answer<IFallbackHandling>(holder);
    };
}
} // namespace

TEST(Decoding, FlagsBecomeSettingsOfTheDecoders)
{
    using Calls = std::vector<std::string>;
    // The pointers in faces are null and serve for their types alone: the fake answers for exactly
    // these interfaces, all with the same settings object. What the setup calls then shows which
    // interface it prefers.
    const auto configure = [](auto config, KavoDecoderFlags flags, auto... faces) {
        const auto settings = Make<Settings>();
        auto* filter = new FakeFilter;
        const CComPtr<IBaseFilter> holder(filter);
        (filter->Answer<std::remove_pointer_t<decltype(faces)>>(settings), ...);
        EXPECT_EQ(config(filter, flags), S_OK);
        return settings->calls;
    };
    ICodecAPI* const codecApi = nullptr;
    IVideoDecoderDXVA* const dxva = nullptr;
    ISubpictureDisplay* const subpictures = nullptr;
    IFallbackHandling* const fallback = nullptr;
    EXPECT_EQ(configure(ConfigKavoAudioDecoder, 0x7, fallback), (Calls{"abort 1"}));
    EXPECT_EQ(configure(ConfigKavoAudioDecoder, 0x3, fallback), (Calls{"abort 0"}));
    // Both ICodecAPI and IVideoDecoderDXVA are offered, but just the first is used. In the line
    // for 0x81 with dxva alone, the other one gets the call.
    EXPECT_EQ(configure(ConfigKavoVideoDecoder, 0x81, codecApi, dxva, subpictures),
              (Calls{"0AFC39C6 long 1", "B0DF9346 long 1", "first"}));
    // From 0x81 to 0x82 the value of the first property falls from 1 to 0 and the display changes
    // from its first to its second mode, while the second property stays 1.
    EXPECT_EQ(configure(ConfigKavoVideoDecoder, 0x82, codecApi, subpictures),
              (Calls{"0AFC39C6 long 0", "B0DF9346 long 1", "second"}));
    EXPECT_EQ(configure(ConfigKavoVideoDecoder, 0x81, dxva), (Calls{"dxva 1"}));
    EXPECT_EQ(configure(ConfigKavoVideoDecoderHD, 0x1, dxva), (Calls{"dxva 1"}));
    EXPECT_EQ(configure(ConfigSystemVideoDecoder, 0x1, codecApi),
              (Calls{"F7DB8A2E ulong 1", "F7DB8A30 ulong 1", "F7DB8A2F ulong 1"}));
    EXPECT_EQ(ConfigKavoVideoDecoder(nullptr, 0), E_POINTER);
    EXPECT_EQ(ConfigKavoAudioDecoder(CComPtr<IBaseFilter>(new FakeFilter), 0), E_NOINTERFACE);
}

TEST(Decoding, TheSourceBuilderIsHeldToTheAllowedDecoders)
{
    // True if the builder may add a filter of this class; a result other than S_OK counts as a
    // refusal.
    const auto allows = [](KavoDecoderFlags video, KavoDecoderFlags audio, REFCLSID clsid) {
        CComPtr<IKaConfigurationCallbacks> callbacks;
        EXPECT_EQ(CDSSrchBuilderCallbacks::CreateDSSrchBuilderCallbacks(nullptr, video, audio, &callbacks), S_OK);
        return callbacks->BeforeFilterAdded(&clsid) == S_OK;
    };
    EXPECT_TRUE(allows(0, 0, CLSID_AVIDec));
    // One flag is enough to restrict the builder: the audio flag alone keeps out a video decoder,
    // and in the next line the video flag alone keeps out an audio decoder.
    EXPECT_FALSE(allows(0, EKAD_FamilyDecodersOnly, CLSID_AVIDec));
    EXPECT_FALSE(allows(EKVD_FamilyDecodersOnly, 0, CLSID_KavoAudioDecoder));
    EXPECT_TRUE(allows(0, EKAD_FamilyDecodersOnly, CLSID_KavoAudioDecoder2));
    EXPECT_TRUE(allows(EKVD_FamilyDecodersOnly, 0, CLSID_KavoVideoDecoderOld));

    CComPtr<IKaConfigurationCallbacks> callbacks;
    EXPECT_EQ(CDSSrchBuilderCallbacks::CreateDSSrchBuilderCallbacks(nullptr, EKVD_UseDXVA, 0, &callbacks), S_OK);
    const auto settings = Make<Settings>();
    auto* filter = new FakeFilter;
    const CComPtr<IBaseFilter> holder(filter);
    filter->Answer<IVideoDecoderDXVA>(settings);
    EXPECT_EQ(callbacks->AfterFilterAdded(&CLSID_KavoVideoDecoderHD, filter), S_OK);
    EXPECT_EQ(callbacks->AfterFilterAdded(&CLSID_KavoVideoDecoderHD, nullptr), S_OK);
    EXPECT_EQ(callbacks->AfterFilterAdded(&CLSID_KavoAudioDecoder, filter), S_OK); // can't be set up: only logged
    // Three calls went in, but a single one reached the settings: the null filter is passed over,
    // and the audio setup finds no interface that it can use.
    EXPECT_EQ(settings->calls, (std::vector<std::string>{"dxva 1"}));
}

TEST(Decoding, SeveralAudioPinsAreJoined)
{
    const auto settings = Make<Settings>();
    const ClassRegistration registration({
        FakeClass(CLSID_KavoAudioDecoder2, Decoder(codedAudio, pcm, settings)),
        FakeClass(CLSID_KaSoundSwitch,
                  [](FakeFilter& filter) { filter.Input(L"1", {pcm}).Input(L"2", {pcm}).Output(L"out", {pcm}); }),
        FakeClass(CLSID_KaSoundProc, Decoder(pcm, pcm)),
    });
    constexpr KavoDecoderFlags chain = EKAD_UseDecoderChain | EKAD_FamilyDecodersOnly;
    // Puts one source per type into a new graph and returns the name of the filter at the end of
    // the chain, or the error code as text. Failure and a null pin have to come together, which is
    // checked for each call.
    const auto decode = [&](KavoDecoderFlags flags, std::vector<CMediaType> types) {
        TestGraph graph;
        PinList pins;
        for (const CMediaType& type : types)
            pins.push_back(graph.Add(L"source " + std::to_wstring(pins.size())).Output(L"out", {type}).GetPin(0));
        CComPtr<IPin> result;
        const HRESULT hr = DecodeListOfAudioPins(graph.graph, flags, pins, &result);
        EXPECT_EQ(SUCCEEDED(hr), result != nullptr);
        return FAILED(hr) ? std::to_wstring(hr) : FilterOf(result);
    };
    // The chain grows with what is asked for: one pin without the processor ends at the decoder,
    // the processor adds itself behind it, and two pins need the switcher to become one.
    EXPECT_EQ(decode(chain | EKAD_NoSoundProcessor, {codedAudio}), L"Kavo Audio Decoder 2");
    EXPECT_EQ(decode(chain, {codedAudio}), L"Kavo Sound Processor");
    EXPECT_EQ(decode(chain | EKAD_NoSoundProcessor, {codedAudio, codedAudio}), L"Kavo Sound Switcher");
    EXPECT_EQ(decode(chain, {}), std::to_wstring(E_INVALIDARG));
    EXPECT_EQ(decode(chain, {codedVideo}), std::to_wstring(E_FAIL));
    {
        // A sound processor that isn't registered is no error; the decoder's own output is the
        // result.
        const ClassRemoval removal(CLSID_KaSoundProc);
        EXPECT_EQ(decode(chain, {codedAudio}), L"Kavo Audio Decoder 2");
    }

    const RecordingLogger logger;
    RecordingLogger::OnNewThread([&] {
        // The video pin in the middle can't be decoded as audio. The other two are still joined,
        // and the loss is told in the log instead of in the result.
        EXPECT_EQ(decode(chain, {codedAudio, codedVideo, codedAudio}), L"Kavo Sound Processor");
    });
    const Names messages = logger.Messages();
    // Looks for the message among the others, as the number and order of the remaining ones don't
    // matter here.
    EXPECT_TRUE(std::find(messages.begin(), messages.end(),
                          L"Only 0x00000002 / 2 of the given 0x00000003 / 3 audio pins could be decoded") !=
                messages.end());
}

TEST(Decoding, ProtectedAudioGoesThroughItsFilter)
{
    const CMediaType secret = TypeOf(MEDIATYPE_Audio, MEDIASUBTYPE_DecryptTagging);
    const ClassRegistration registration(
        FakeClass(CLSID_DecryptTagging, Decoder(secret, codedAudio), L"Decrypt", 0, CATEGORY_DecryptTagging));
    TestGraph graph;
    CComPtr<IPin> pin;
    // Three cases: a pin that offers just the protected type, one that has an unprotected type as
    // well, and one without a type. The first gets the filter, the second is handed back as it is,
    // and the third fails and clears the result that was still set from the call before.
    FakeFilter& source = graph.Add(L"source").Output(L"a", {secret}).Output(L"b", {codedAudio, secret}).Output(L"c");
    EXPECT_EQ(InsertDecrypterIfNeeded(graph.graph, source.GetPin(0), &pin), S_OK);
    EXPECT_EQ(FilterOf(pin), L"Decrypt/Tagging");
    EXPECT_EQ(InsertDecrypterIfNeeded(graph.graph, source.GetPin(1), &pin), S_OK);
    EXPECT_EQ(pin.p, source.GetPin(1));
    EXPECT_EQ(InsertDecrypterIfNeeded(graph.graph, source.GetPin(2), &pin), E_FAIL);
    EXPECT_EQ(pin.p, nullptr);
}

TEST(Decoding, MediaDetectionLeavesTheDecodersThatConnectPutIn)
{
    // Serves as the class id of the decoder and also as the subtype that it accepts, so nothing
    // else is likely to take the sources' types.
    constexpr CLSID unknownDecoder = "{0A0F3B52-6A3B-4C51-9D4E-0D6A6E1B7C04}"_guid;
    // With the known decoders gone, the strange one is what remains for a connection.
    const ClassRemoval audio(CLSID_KavoAudioDecoder2), oldVideo(CLSID_KavoVideoDecoderOld),
        newVideo(CLSID_KavoVideoDecoderNew);
    const CMediaType strangeAudio = TypeOf(MEDIATYPE_Audio, unknownDecoder),
                     strangeVideo = TypeOf(MEDIATYPE_Video, unknownDecoder);
    for (const bool isAudio : {true, false})
    {
        const ClassRegistration registration(
            FakeClass(unknownDecoder, isAudio ? Decoder(strangeAudio, pcm) : Decoder(strangeVideo, picture),
                      L"Strange Decoder", 0x7FFFFFFF));
        for (const bool only : {true, false})
        {
            TestGraph graph;
            FakeFilter& source = graph.Add(L"source").Output(L"out", {isAudio ? strangeAudio : strangeVideo});
            CComPtr<IPin> pin;
            const HRESULT hr =
                isAudio ? DecodeAudio_internal(graph.graph, EKAD_UseDecoderChain | (only ? EKAD_FamilyDecodersOnly : 0),
                                               source.GetPin(0), &pin)
                        : DecodeVideo(graph.graph, EKVD_UseDecoderChain | (only ? EKVD_FamilyDecodersOnly : 0),
                                      source.GetPin(0), nullptr, &pin, nullptr);
            EXPECT_EQ(SUCCEEDED(hr), !only);
            // Just the source is left after a refusal, and the source with the strange decoder
            // after a success. Whatever else was put in to bring the connection about must be gone
            // again.
            EXPECT_EQ(graph.Names().size(), only ? 1u : 2u);
            CComPtr<IPin> peer;
            // On success the pin is the decoder's output and must be free for the caller to
            // connect. On failure it is null, hence E_POINTER.
            EXPECT_EQ(GetConnectedPin(pin, &peer), only ? E_POINTER : VFW_E_NOT_CONNECTED);
        }
    }
}

TEST(Decoding, TheAtomChoosesTheOldVideoDecoder)
{
    constexpr wchar_t atomName[] = L"KMPC.Atom.UseOldVideoDecoder..{CCC35BDD-3317-45D6-817B-FFF6535CB6B4}";
    const CMediaType captions = TypeOf(MEDIATYPE_AUXLine21Data);
    // Used for both classes, so the old and the new decoder differ in nothing but the class id
    // that used() returns.
    const auto decoder = [&](FakeFilter& filter) {
        filter.Input(L"video", {codedVideo}).Input(L"subpicture").Output(L"out", {picture}).Output(L"cc", {captions});
    };
    const ClassRegistration registration(
        {FakeClass(CLSID_KavoVideoDecoderOld, decoder), FakeClass(CLSID_KavoVideoDecoderNew, decoder)});
    const auto used = [] {
        TestGraph graph;
        CComPtr<IBaseFilter> filter;
        EXPECT_EQ(AddKavoVideoDecoder(graph.graph, 0, &filter), S_OK);
        CLSID clsid{};
        filter->GetClassID(&clsid);
        return clsid;
    };
    EXPECT_EQ(used(), CLSID_KavoVideoDecoderNew);
    // Goes into the atom table of this process, so other programs don't see it. It has to be
    // deleted below, or the old decoder would be chosen in later tests as well.
    const ATOM atom = AddAtomW(atomName);
    EXPECT_EQ(used(), CLSID_KavoVideoDecoderOld);
    {
        const ClassRemoval removal(CLSID_KavoVideoDecoderOld);
        // The atom is a wish and not a condition: without the old decoder the new one is taken.
        EXPECT_EQ(used(), CLSID_KavoVideoDecoderNew);
    }
    DeleteAtom(atom);

    TestGraph graph;
    FakeFilter& source = graph.Add(L"source").Output(L"video", {codedVideo}).Output(L"sub", {TypeOf(MEDIATYPE_Stream)});
    CComPtr<IPin> pin, line21;
    // The second source pin is the subpicture and has to end up connected to the decoder's second
    // input. The two results are told apart by name: "out" for the picture and "cc" for the
    // captions.
    EXPECT_EQ(DecodeVideo(graph.graph, EKVD_UseDecoderChain, source.GetPin(0), source.GetPin(1), &pin, &line21), S_OK);
    EXPECT_EQ(Text([&](BSTR* out) { return GetPinName(pin, out); }), L"out");
    EXPECT_EQ(Text([&](BSTR* out) { return GetPinName(line21, out); }), L"cc");
    EXPECT_TRUE(source.GetPin(1)->IsConnected());
}
