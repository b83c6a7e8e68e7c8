/*
 * Checks the codec enumeration and profile calls of the Windows Media Format runtime. A setting
 * made through Choose stays with the codec object and decides which formats the later enumeration
 * calls offer, so it has to come first. ReadType then yields the media type of a stream for
 * inspection or for editing and handing back. The last test covers a machine without the runtime.
 */
#include <BuiltInModules.h>
#include <atlbase.h>
#include <wmsdk.h>

#include <gtest/gtest.h>

#include <vector>

namespace
{
CComPtr<IWMProfileManager> NewManager()
{
    CComPtr<IWMProfileManager> manager;
    EXPECT_EQ(WMCreateProfileManager(&manager), S_OK);
    return manager;
}
// The setting is passed as raw bytes with a type tag and a size, hence the address of the by-value
// parameter. It applies to codec 0 of the given type.
HRESULT Choose(IWMCodecInfo3* codecs, REFGUID type, const wchar_t* name, DWORD value)
{
    return codecs->SetCodecEnumerationSetting(type, 0, name, WMT_TYPE_DWORD, reinterpret_cast<BYTE*>(&value),
                                              sizeof value);
}
// The media type in a buffer that grows with its format block.
std::vector<BYTE> ReadType(IWMStreamConfig* stream)
{
    const CComQIPtr<IWMMediaProps> props(stream);
    DWORD size = 0;
    // The first call, without a buffer, only asks for the size; the second fills the buffer. The
    // pbFormat pointer leads into the same bytes, so the vector must outlive whatever is read
    // through it.
    EXPECT_EQ(props->GetMediaType(nullptr, &size), S_OK);
    std::vector<BYTE> bytes(size);
    EXPECT_EQ(props->GetMediaType(reinterpret_cast<WM_MEDIA_TYPE*>(bytes.data()), &size), S_OK);
    return bytes;
}
} // namespace

TEST(WindowsMediaFormats, FollowTheSettingsOfTheirCodec)
{
    const auto manager = NewManager();
    const CComQIPtr<IWMCodecInfo3> codecs(manager);
    for (const DWORD vbr : {0u, 1u})
    {
        EXPECT_EQ(Choose(codecs, WMMEDIATYPE_Audio, g_wszVBREnabled, vbr), S_OK);
        DWORD count = 0, wanted = 0;
        EXPECT_EQ(codecs->GetCodecFormatCount(WMMEDIATYPE_Audio, 0, &count), S_OK);
        for (DWORD i = 0; i < count; ++i)
        {
            CComPtr<IWMStreamConfig> stream;
            ASSERT_EQ(codecs->GetCodecFormat(WMMEDIATYPE_Audio, 0, i, &stream), S_OK);
            const auto bytes = ReadType(stream);
            const auto& type = *reinterpret_cast<const WM_MEDIA_TYPE*>(bytes.data());
            const auto& wave = *reinterpret_cast<const WAVEFORMATEX*>(type.pbFormat);
            DWORD bitrate = 0;
            stream->GetBitrate(&bitrate);
            // The mask ignores the low byte, so any rate from 0x7FFFFF00 to 0x7FFFFFFF counts.
            // Such a rate must appear with VBR on and must not appear with it off.
            EXPECT_EQ((wave.nAvgBytesPerSec & 0xFFFFFF00) == 0x7FFFFF00, vbr == 1);
            // What profiles choose by themselves must be there.
            wanted += wave.nSamplesPerSec == 44100 && wave.nChannels == 2 && (bitrate == 128000 || bitrate == 192000);
        }
        // With VBR off, exactly two formats in 44.1 kHz stereo have one of the two bitrates; with
        // VBR on there are none.
        EXPECT_EQ(wanted, vbr ? 0u : 2u);
        CComPtr<IWMStreamConfig> beyond;
        // Valid indexes end at count - 1, so count itself is the first one to be refused.
        EXPECT_LT(codecs->GetCodecFormat(WMMEDIATYPE_Audio, 0, count, &beyond), 0);
    }
    EXPECT_LT(Choose(codecs, WMMEDIATYPE_Audio, g_wszNumPasses, 2), 0);
    EXPECT_EQ(Choose(codecs, WMMEDIATYPE_Video, g_wszNumPasses, 2), S_OK);
    EXPECT_EQ(Choose(codecs, WMMEDIATYPE_Video, L"_OTHER", 2), static_cast<HRESULT>(0xC00D0BCD));
}

TEST(WindowsMediaProfile, TakesConfiguredStreams)
{
    const auto manager = NewManager();
    const CComQIPtr<IWMCodecInfo3> codecs(manager);
    CComPtr<IWMProfile> profile;
    ASSERT_EQ(manager->CreateEmptyProfile(WMT_VER_9_0, &profile), S_OK);
    CComPtr<IWMStreamConfig> video, audio;
    ASSERT_EQ(codecs->GetCodecFormat(WMMEDIATYPE_Video, 1, 0, &video), S_OK);
    ASSERT_EQ(codecs->GetCodecFormat(WMMEDIATYPE_Audio, 0, 0, &audio), S_OK);
    EXPECT_FALSE(CComQIPtr<IWMVideoMediaProps>(audio));

    // The width is changed inside this buffer, and type is a view into it, so bytes has to live
    // until SetMediaType has returned.
    auto bytes = ReadType(video);
    auto& type = *reinterpret_cast<WM_MEDIA_TYPE*>(bytes.data());
    EXPECT_EQ(type.subtype, WMMEDIASUBTYPE_WVC1);
    reinterpret_cast<VIDEOINFOHEADER*>(type.pbFormat)->bmiHeader.biWidth = 1280;
    EXPECT_EQ(CComQIPtr<IWMMediaProps>(video)->SetMediaType(&type), S_OK);

    EXPECT_LT(profile->AddStream(video), 0); // no number yet
    video->SetStreamNumber(2);
    // Both streams get the same number on purpose: the second AddStream must fail until the audio
    // stream has a number of its own.
    audio->SetStreamNumber(2);
    EXPECT_EQ(profile->AddStream(video), S_OK);
    EXPECT_LT(profile->AddStream(audio), 0);
    audio->SetStreamNumber(1);
    EXPECT_EQ(profile->AddStream(audio), S_OK);

    CComPtr<IWMStreamConfig> stored;
    // GetStream takes a position, not a stream number. Position 0 holds the video stream, which
    // was added first as number 2, and the width of 1280 proves that the edit was stored.
    ASSERT_EQ(profile->GetStream(0, &stored), S_OK);
    const auto kept = ReadType(stored);
    const auto& header =
        *reinterpret_cast<const VIDEOINFOHEADER*>(reinterpret_cast<const WM_MEDIA_TYPE*>(kept.data())->pbFormat);
    EXPECT_EQ(header.bmiHeader.biWidth, 1280);
}

TEST(WindowsMediaRuntime, CanBeMissing)
{
    // The object needs a name so that it lives until the call below has been made.
    const ModuleSwitchedOff missing(L"wmvcore.dll");
    CComPtr<IWMProfileManager> manager;
    EXPECT_LT(WMCreateProfileManager(&manager), 0);
}
