// The list of Windows Media audio formats, read from a runtime that has more than the engine takes.
#include "KMTTranscoder/Helper/EncoderCapabilities/KMTWindowsMedia.h"
#include "Support/Com.h"

#include <BuiltInModules.h>

#include <algorithm>
#include <cstdlib>

using namespace KMTWindowsMedia;

namespace
{
constexpr GUID Standard = WMMEDIASUBTYPE_WMAudioV9, Voice = WMMEDIASUBTYPE_WMAudioVoice;

// One row of what a codec offers. Stream hands it out, Runtime filters it by vbr.
struct Format
{
    GUID subtype;
    bool vbr;
    WORD channels, bits;
    // In the constant rows bytesPerSecond is bitrate / 8, as in 128040 / 8 = 16005. The variable
    // rows have no bitrate, and the quality is read from bytesPerSecond instead: 0x7FFFFF5A ends
    // in 0x5A, which is 90, and 0.9 is expected for it below.
    DWORD sampleRate, bitrate, bytesPerSecond;
};
// Two codecs; the second has no variable bitrates.
const std::vector<std::vector<Format>> Codecs = {
    {
        {Standard, false, 2, 16, 44100, 128040, 16005},
        {Standard, false, 2, 16, 44100, 192000, 24000},
        {Standard, false, 6, 24, 48000, 384000, 48000},
        {Standard, true, 2, 16, 44100, 0, 0x7FFFFF5A},
        {Standard, true, 2, 16, 48000, 0, 16000},
    },
    {{Voice, false, 1, 0, 8000, 8000, 1000}, {Voice, true, 1, 16, 22050, 0, 0}},
};

// A stream that knows just its bitrate and its media type. GetType and GetStreamType fail like the
// rest, so a caller has to take the subtype from the WM_MEDIA_TYPE.
class Stream : public FakeObject<IWMStreamConfig, IWMMediaProps>
{
public:
    HRESULT GetStreamType(GUID*) override { return E_NOTIMPL; }
    HRESULT GetStreamNumber(WORD*) override { return E_NOTIMPL; }
    HRESULT SetStreamNumber(WORD) override { return E_NOTIMPL; }
    HRESULT GetStreamName(WCHAR*, WORD*) override { return E_NOTIMPL; }
    HRESULT SetStreamName(LPCWSTR) override { return E_NOTIMPL; }
    HRESULT GetConnectionName(WCHAR*, WORD*) override { return E_NOTIMPL; }
    HRESULT SetConnectionName(LPCWSTR) override { return E_NOTIMPL; }
    HRESULT GetBitrate(DWORD* bitrate) override { return *bitrate = format.bitrate, S_OK; }
    HRESULT SetBitrate(DWORD) override { return E_NOTIMPL; }
    HRESULT GetBufferWindow(DWORD*) override { return E_NOTIMPL; }
    HRESULT SetBufferWindow(DWORD) override { return E_NOTIMPL; }
    HRESULT GetType(GUID*) override { return E_NOTIMPL; }
    // Follows the usual two calls: the first, with a null type, learns the size, and the second
    // passes a buffer of that size. The wave format lies right behind the structure in the same
    // buffer, so pbFormat points into the caller's memory and must not be freed by itself.
    HRESULT GetMediaType(WM_MEDIA_TYPE* type, DWORD* size) override
    {
        *size = sizeof(WM_MEDIA_TYPE) + sizeof(WAVEFORMATEX);
        if (!type)
            return S_OK;
        *type = {WMMEDIATYPE_Audio,
                 format.subtype,
                 TRUE,
                 FALSE,
                 1,
                 FORMAT_WaveFormatEx,
                 nullptr,
                 sizeof(WAVEFORMATEX),
                 reinterpret_cast<BYTE*>(type + 1)};
        // The format tag is the same for both codecs, so it cannot tell Voice from Standard; the
        // subtype does that.
        const WAVEFORMATEX wave{0x161, format.channels, format.sampleRate, format.bytesPerSecond, 1, format.bits, 0};
        memcpy(type->pbFormat, &wave, sizeof wave);
        return S_OK;
    }
    HRESULT SetMediaType(WM_MEDIA_TYPE*) override { return E_NOTIMPL; }

    // Filled in by Runtime::GetCodecFormat once the object is made.
    Format format{};
};

// The counts and the format indexes depend on m_vbr. A caller has to choose the mode first and
// keep it between counting and reading, or an index may lie past the shorter list, where at()
// throws.
class Runtime : public FakeObject<IWMProfileManager, IWMCodecInfo3>
{
public:
    HRESULT CreateEmptyProfile(WMT_VERSION, IWMProfile**) override { return E_NOTIMPL; }
    HRESULT GetCodecInfoCount(REFGUID type, DWORD* count) override
    {
        *count = type == WMMEDIATYPE_Audio ? static_cast<DWORD>(Codecs.size()) : 0;
        return S_OK;
    }
    // The first codec has three constant or two variable formats, the second has one of either
    // kind.
    HRESULT GetCodecFormatCount(REFGUID, DWORD codec, DWORD* count) override
    {
        *count = static_cast<DWORD>(List(codec).size());
        return S_OK;
    }
    HRESULT GetCodecFormat(REFGUID, DWORD codec, DWORD format, IWMStreamConfig** out) override
    {
        const auto stream = Make<Stream>();
        // The index counts the rows of the chosen mode, not those of Codecs: in variable mode,
        // format 0 of the first codec is its fourth row.
        stream->format = List(codec).at(format);
        return CComPtr<IWMStreamConfig>(stream).CopyTo(out);
    }
    HRESULT GetCodecName(REFGUID, DWORD, WCHAR*, DWORD*) override { return E_NOTIMPL; }
    HRESULT GetCodecFormatDesc(REFGUID, DWORD, DWORD, IWMStreamConfig**, WCHAR*, DWORD*) override { return E_NOTIMPL; }
    // Answers alike for whatever property is asked. The value is 1 even for the second codec, and
    // S_FALSE passes SUCCEEDED, so a caller must compare with S_OK to learn that this codec lacks
    // the property.
    HRESULT GetCodecProp(REFGUID, DWORD codec, LPCWSTR, WMT_ATTR_DATATYPE*, BYTE* value, DWORD*) override
    {
        *value = 1;
        return codec == 0 ? S_OK : S_FALSE;
    }
    // The mode holds for both codecs, whichever one is named. Other settings are accepted and
    // dropped.
    HRESULT SetCodecEnumerationSetting(REFGUID, DWORD, LPCWSTR name, WMT_ATTR_DATATYPE, const BYTE* value,
                                       DWORD) override
    {
        // Made a string so that the characters are compared, not the two addresses.
        if (std::wstring(name) == g_wszVBREnabled)
            m_vbr = *value != 0;
        return S_OK;
    }

private:
    std::vector<Format> List(DWORD codec) const
    {
        std::vector<Format> formats;
        std::ranges::copy_if(Codecs.at(codec), std::back_inserter(formats),
                             [&](const Format& format) { return format.vbr == m_vbr; });
        return formats;
    }
    // Constant formats are listed until a caller asks for variable ones.
    bool m_vbr = false;
};
} // namespace

// Takes the place of the platform's runtime in this program.
HRESULT WMCreateProfileManager(IWMProfileManager** out)
{
    // Each call makes a new runtime, so a mode set through one manager does not carry over to the
    // next.
    return CComPtr<IWMProfileManager>(Make<Runtime>()).CopyTo(out);
}

// Each step narrows the one before: codec and mode, then sample rate, channels, bits and at last
// bitrate or quality. 128040 is expected as 128000, the 0 bits of the Voice row as 16, and an
// index past the end gives 0.
TEST(WmaFormats, AreListedStepByStep)
{
    // Counts and qualities share the table as doubles. They are compared exactly, so a quality has
    // to be the very double that 0.9 stands for.
    const struct
    {
        double value;
        double expected;
    } cases[] = {
        {double(GetAudioSampleRateCount(L"auto", L"cbr")), 3}, // the same rate twice
        {double(GetAudioSampleRateCount(L"L1", L"BitrateMode.Constant")), 2},
        {double(GetAudioSampleRateCount(L"DCT.CodecL1", L"BitrateMode.Constant2Pass")), 0},
        {double(GetAudioSampleRateCount(L"auto", L"BitrateMode.VariableConstrained")), 0},
        {double(GetAudioSampleRate(L"S2", L"cbr", 0)), 8000},
        {double(GetAudioSampleRate(L"S2", L"qb", 0)), 0},
        {double(GetAudioChannelsCount(L"auto", L"cbr", 48000)), 0}, // six channels only
        {double(GetAudioChannels(L"auto", L"cbr", 44100, 1)), 2},
        {double(GetAudioBitsPerSampleCount(L"auto", nullptr, 8000, 1)), 1},
        {double(GetAudioBitsPerSample(L"auto", L"cbr", 8000, 1, 0)), 16},
        {double(GetAudioBitrateCount(L"L", L"cbr", 44100, 2, 16)), 2},
        {double(GetAudioBitrate(L"L", L"cbr", 44100, 2, 16, 0)), 128000},
        {double(GetAudioBitrate(L"L", L"cbr", 44100, 2, 16, 2)), 0},
        {double(GetAudioBitrateCount(L"L", L"qb", 44100, 2, 16)), 0},
        {double(GetAudioQualityCount(L"L", L"cbr", 44100, 2, 16)), 0},
        {GetAudioQuality(L"L", L"qb", 44100, 2, 16, 0), 0.9},
        {GetAudioQuality(L"L", L"qb", 48000, 2, 16, 0), 1.0},
    };
    // The row has to be a reference, since its number in the message comes from its address within
    // the array.
    for (const auto& row : cases)
        EXPECT_EQ(row.value, row.expected) << "row " << &row - cases;
}

// Here the codec is a GUID, and GUID_NULL takes in both codecs.
TEST(WmaFormats, AreCollectedByCodec)
{
    // No row has 9 channels. It has to survive, because the collecting functions add to a set and
    // do not clear it.
    std::set<DWORD> passes, channels{9}, sampleRates, bitrates;
    CollectAudioPassCounts(GUID_NULL, passes);
    EXPECT_EQ(passes, std::set<DWORD>{1});
    CollectAudioChannels(Voice, 1, false, channels);
    EXPECT_EQ(channels, (std::set<DWORD>{1, 9}));
    CollectAudioSampleRates(Standard, 1, true, 2, 16, sampleRates);
    EXPECT_EQ(sampleRates, (std::set<DWORD>{44100, 48000}));
    // The variable rows have a bitrate of 0, which must not show up as a choice.
    CollectAudioBitrates(GUID_NULL, 1, true, 2, 16, 44100, bitrates);
    EXPECT_TRUE(bitrates.empty());
    CollectAudioBitrates(GUID_NULL, 1, false, 2, 16, 44100, bitrates);
    EXPECT_EQ(bitrates, (std::set<DWORD>{128000, 192000}));
    // Codecs does have a variable row for Voice, yet it must not count, as the codec answers
    // S_FALSE when asked for its properties.
    EXPECT_TRUE(HasAudioFormat(Standard, 1, true) && !HasAudioFormat(Voice, 1, true) &&
                !HasAudioFormat(Standard, 2, false));
}

// The answer is kept for the life of a process, so it is asked in one of its own.
TEST(WindowsMediaAvailability, IsDecidedOnce)
{
    // In this style the child starts the program afresh and runs this test alone. A plain fork
    // would inherit an answer that an earlier test had already brought about.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // The child asks while the module is off and once more when it is back. It exits with 0 only
    // if each answer was no, so the second one must come from the first and not from a new look.
    EXPECT_EXIT(
        {
            bool isAvailable = true;
            {
                const ModuleSwitchedOff missing(L"wmvcore.dll");
                isAvailable = IsWindowsMediaAvailable() || IsVC1AdvancedProfileAvailable();
            }
            std::_Exit(isAvailable || IsWindowsMediaAvailable());
        },
        testing::ExitedWithCode(0), "");
    // The child's answer stays in the child, so this process still finds the runtime.
    EXPECT_TRUE(IsWindowsMediaAvailable());
    EXPECT_FALSE(IsVC1AdvancedProfileAvailable()); // this runtime has no video codecs
}
