#include "KMTTranscoder/GraphBuilders/EncoderSetup/StreamConfiguration.h"

#include "KMTTranscoder/GraphBuilders/EncoderSetup/WmvDecoderComplexity.h"
#include "KMTTranscoder/GraphBuilders/EncoderSetup/WriterCallbacks.h"

namespace KMTWindowsMedia
{
namespace
{
using KMRuntimeLogger::Location;

constexpr auto& KMT_ENCODING_VIDEO_WVC1 = KMTVideoEncoding::Wmv9AdvancedProfile;
constexpr auto& KMT_ENCODING_VIDEO_WMV3 = KMTVideoEncoding::Wmv9MainProfile;
constexpr double UnitsPerSecond = 10'000'000;

LONGLONG GetKeyFrameSpacing(LONG bitrate)
{
    return bitrate < 300'000     ? 80'000'000
           : bitrate < 600'000   ? 60'000'000
           : bitrate < 2'000'000 ? 40'000'000
                                 : 30'000'000;
}

HRESULT SetVideoFormat(const CComPtr<IWMStreamConfig>& pWMStreamConfig, const VideoStreamSettings& settings,
                       const Location& location)
{
    CComPtr<IWMMediaProps> pWMMediaProps;
    StreamMediaType type;
    KM_CHECK_CALL_AT(location, pWMStreamConfig.QueryInterface(&pWMMediaProps));
    KM_TRY(
        KMRuntimeLogger::CheckCall(type.Read(pWMStreamConfig), L"pWMMediaProps->GetMediaType(pmt, &dwSize)", location));
    WM_MEDIA_TYPE* const pmt = type.Get();
    if (pmt->pbFormat && pmt->cbFormat >= sizeof(VIDEOINFOHEADER))
    {
        auto& header = *reinterpret_cast<VIDEOINFOHEADER*>(pmt->pbFormat);
        header.rcSource = header.rcTarget = {0, 0, settings.width, settings.height};
        header.dwBitRate = static_cast<DWORD>(settings.bitrate);
        header.AvgTimePerFrame = static_cast<REFERENCE_TIME>(UnitsPerSecond / settings.frameRate);
        header.bmiHeader.biWidth = settings.width;
        header.bmiHeader.biHeight = settings.height;
    }
    KM_CHECK_CALL_AT(location, pWMMediaProps->SetMediaType(pmt));
    return S_OK;
}

HRESULT SetDecoderComplexity(const CComPtr<IWMStreamConfig>& pWMStreamConfig, const VideoStreamSettings& settings,
                             const Location& location)
{
    const std::wstring profile = GraphBuilders::GetWmvDecoderComplexityProfile(
        settings.bitrate, static_cast<LONG>(settings.frameRate), settings.width, settings.height);
    if (profile.empty())
        return S_OK;
    std::vector<BYTE> vecBytes; // UTF-16, with the terminator
    for (const wchar_t letter : profile + L'\0')
        vecBytes.insert(vecBytes.end(), {static_cast<BYTE>(letter), 0});
    CComPtr<IWMPropertyVault> pWMPropertyVault;
    KM_CHECK_CALL_AT(location, pWMStreamConfig.QueryInterface(&pWMPropertyVault));
    KM_CHECK_CALL_AT(location, pWMPropertyVault->SetProperty(g_wszDecoderComplexityRequested, WMT_TYPE_STRING,
                                                             &vecBytes[0], static_cast<DWORD>(vecBytes.size())));
    return S_OK;
}

HRESULT DeclareContentType(IWMStreamConfig* pWMStreamConfig)
{
    CComPtr<IWMStreamConfig2> pWMStreamConfig2;
    KM_TRY(pWMStreamConfig->QueryInterface(&pWMStreamConfig2));
    return pWMStreamConfig2->AddDataUnitExtension(WM_SampleExtensionGUID_ContentType, 1, nullptr, 0);
}

bool FindAudioFormat(CProfileWrapper& profileWrapper, bool vbr, DWORD passes, AudioCodecFormatInfo& found)
{
    const auto find = [&](auto wanted) {
        return KMTWindowsMedia::FindAudioFormat(profileWrapper.GetAudioDeviceConformanceTemplate(), vbr, passes,
                                                static_cast<DWORD>(profileWrapper.GetSampleRate()),
                                                static_cast<DWORD>(profileWrapper.GetChannels()),
                                                static_cast<DWORD>(profileWrapper.GetBitsPerSample()), wanted, found);
    };
    return vbr && passes == 1 ? find(profileWrapper.GetAudioQuality())
                              : find(static_cast<DWORD>(profileWrapper.GetAudioBitrate()));
}
} // namespace

bool IsVariable(WmEncodingBitrateMode mode)
{
    return mode == GraphBuilders::qb || mode == GraphBuilders::vbr_max_bitrate ||
           mode == GraphBuilders::vbr_average_bitrate;
}

bool SelectFormats(IWMCodecInfo3* pWMCodecInfo, REFGUID type, DWORD codec, BOOL bVBR, DWORD passes)
{
    const HRESULT hrVbr = SetEnumeration(pWMCodecInfo, type, codec, g_wszVBREnabled, WMT_TYPE_BOOL, bVBR != FALSE);
    const HRESULT hrPasses = SetEnumeration(pWMCodecInfo, type, codec, g_wszNumPasses, WMT_TYPE_DWORD, passes);
    return hrVbr != NS_E_INVALID_CODEC_SETTING && hrPasses != NS_E_INVALID_CODEC_SETTING;
}

HRESULT ReadCodecName(IWMCodecInfo3* pWMCodecInfo, REFGUID type, DWORD codec, std::wstring& name)
{
    DWORD length = 0;
    KM_TRY(pWMCodecInfo->GetCodecName(type, codec, nullptr, &length));
    std::vector<WCHAR> text(length + 1);
    KM_TRY(pWMCodecInfo->GetCodecName(type, codec, text.data(), &length));
    name = text.data();
    return S_OK;
}

HRESULT SetStreamProperty(IWMStreamConfig* pWMStreamConfig, const wchar_t* name, WMT_ATTR_DATATYPE type, DWORD value)
{
    const CComQIPtr<IWMPropertyVault> pVault(pWMStreamConfig);
    return pVault ? pVault->SetProperty(name, type, reinterpret_cast<BYTE*>(&value), sizeof value) : E_POINTER;
}

HRESULT SetVBRProperties(IWMStreamConfig* pWMStreamConfig, WmEncodingBitrateMode mode, BOOL bVBR, double quality,
                         DWORD maxBitrate)
{
    if (!CComQIPtr<IWMPropertyVault>(pWMStreamConfig))
        return E_POINTER;
    if (!IsVariable(mode))
        return S_OK;
    const bool hasPeak = mode == GraphBuilders::vbr_max_bitrate;
    KM_TRY(SetStreamProperty(pWMStreamConfig, g_wszVBREnabled, WMT_TYPE_BOOL, static_cast<DWORD>(bVBR)));
    if (mode == GraphBuilders::qb)
        KM_TRY(
            SetStreamProperty(pWMStreamConfig, g_wszVBRQuality, WMT_TYPE_DWORD, static_cast<DWORD>(quality * 100.0)));
    KM_TRY(SetStreamProperty(pWMStreamConfig, g_wszVBRBitrateMax, WMT_TYPE_DWORD, hasPeak ? maxBitrate : 0));
    return SetStreamProperty(pWMStreamConfig, g_wszVBRBufferWindowMax, WMT_TYPE_DWORD, hasPeak ? 0xFFFFFFFF : 0);
}

// ------------------------------------------------------------------------------------------------------------ pictures
HRESULT FindVideoCodec(IWMCodecInfo3* pWMCodecInfo, BOOL bVBR, DWORD passes, const std::wstring& encoding, DWORD& codec,
                       DWORD& format, std::wstring& codecName)
{
    if (!pWMCodecInfo)
        return E_POINTER;
    DWORD codecs = 0;
    KM_TRY(pWMCodecInfo->GetCodecInfoCount(WMMEDIATYPE_Video, &codecs));
    for (codec = 0; codec < codecs; ++codec)
    {
        DWORD formats = 0;
        if (SelectFormats(pWMCodecInfo, WMMEDIATYPE_Video, codec, bVBR, passes))
            KM_TRY(pWMCodecInfo->GetCodecFormatCount(WMMEDIATYPE_Video, codec, &formats));
        for (format = 0; format < formats; ++format)
        {
            CComPtr<IWMStreamConfig> pWMStreamConfig;
            StreamMediaType type;
            KM_TRY(pWMCodecInfo->GetCodecFormat(WMMEDIATYPE_Video, codec, format, &pWMStreamConfig));
            KM_TRY(type.Read(pWMStreamConfig));
            if ((encoding == KMT_ENCODING_VIDEO_WVC1 && type->subtype == WMMEDIASUBTYPE_WVC1) ||
                (encoding == KMT_ENCODING_VIDEO_WMV3 && type->subtype == WMMEDIASUBTYPE_WMV3))
                return ReadCodecName(pWMCodecInfo, WMMEDIATYPE_Video, codec, codecName);
        }
    }
    return E_FAIL;
}

HRESULT FillVideoStream(IWMStreamConfig* pStream, const VideoStreamSettings& given, const Location& location)
{
    const CComPtr<IWMStreamConfig> pWMStreamConfig(pStream);
    VideoStreamSettings settings = given;
    if (settings.frameRate <= 0)
        settings.frameRate = 25;
    const auto lVideoBitrate = static_cast<DWORD>(settings.bitrate);
    KM_CHECK_CALL_AT(location, pWMStreamConfig->SetStreamName(L"video"));
    KM_CHECK_CALL_AT(location, pWMStreamConfig->SetConnectionName(L"video"));
    KM_TRY(KMRuntimeLogger::CheckCall(pWMStreamConfig->SetStreamNumber(settings.number),
                                      L"pWMStreamConfig->SetStreamNumber(2)", location));
    KM_CHECK_CALL_AT(location, pWMStreamConfig->SetBitrate(lVideoBitrate));
    KM_TRY(SetVideoFormat(pWMStreamConfig, settings, location));
    SetVBRProperties(pWMStreamConfig, settings.mode, IsVariable(settings.mode), settings.quality, lVideoBitrate);

    CComPtr<IWMVideoMediaProps> pWMVideoMediaProps;
    const double dblQuality = settings.quality;
    const LONGLONG llTime = GetKeyFrameSpacing(settings.bitrate);
    KM_CHECK_CALL_AT(location, pWMStreamConfig.QueryInterface(&pWMVideoMediaProps));
    // clang-format off
    KM_CHECK_CALL_AT(location, pWMVideoMediaProps->SetQuality(DWORD(dblQuality*100.0)));
    // clang-format on
    KM_CHECK_CALL_AT(location, pWMVideoMediaProps->SetMaxKeyFrameSpacing(llTime));
    return SetDecoderComplexity(pWMStreamConfig, settings, location);
}

HRESULT ConfigVideo(CProfileWrapper& profileWrapper, IWMCodecInfo3* pWMCodecInfo, IWMProfile* pWMProfile)
{
    if (!pWMCodecInfo || !pWMProfile)
        return E_POINTER;
    const LONGLONG frameTime = profileWrapper.GetAvgTimePerFrame();
    const VideoStreamSettings settings{.number = 2,
                                       .bitrate = profileWrapper.GetVideoBitrate(),
                                       .width = profileWrapper.GetWidth(),
                                       .height = profileWrapper.GetHeight(),
                                       .frameRate = frameTime ? UnitsPerSecond / static_cast<double>(frameTime) : 0,
                                       .quality = profileWrapper.GetEncodingQuality(),
                                       .mode = profileWrapper.GetWmVideoBitrateMode()};
    const BOOL bVBR = IsVariable(settings.mode);
    const auto lEncodingPass = static_cast<DWORD>(profileWrapper.GetEncodingPass());
    DWORD nCodecToUse = 0, nFormatToUse = 0;
    std::wstring strCodecName;
    const auto isFound = [&](const std::wstring& encoding) {
        return SUCCEEDED(
            FindVideoCodec(pWMCodecInfo, bVBR, lEncodingPass, encoding, nCodecToUse, nFormatToUse, strCodecName));
    };
    const HRESULT hr =
        isFound(profileWrapper.GetWmVideoEncoding()) || isFound(KMT_ENCODING_VIDEO_WVC1)
            ? S_OK
            : KM_CALL(FindVideoCodec(pWMCodecInfo, bVBR, lEncodingPass, std::wstring(KMT_ENCODING_VIDEO_WMV3),
                                     nCodecToUse, nFormatToUse, strCodecName));
    if (FAILED(hr))
    {
        KM_LOG(Error, L"WMV codec was not found");
        return hr;
    }
    KM_LOG(Info, L"Selected WMV codec: %s", strCodecName);

    CComPtr<IWMStreamConfig> pWMStreamConfig;
    CComBSTR bstrSignalType;
    KM_CHECK_CALL(pWMCodecInfo->GetCodecFormat(WMMEDIATYPE_Video, nCodecToUse, nFormatToUse, &pWMStreamConfig));
    KM_TRY(FillVideoStream(pWMStreamConfig, settings));
    KM_CHECK_CALL(profileWrapper.GetSignalType(bstrSignalType));
    if (IsInterlacedSignal(bstrSignalType))
        KM_TRY(DeclareContentType(pWMStreamConfig));
    KM_CHECK_CALL(pWMProfile->AddStream(pWMStreamConfig));
    return S_OK;
}

// --------------------------------------------------------------------------------------------------------------- sound
HRESULT NameAudioStream(IWMStreamConfig* pWMStreamConfig, const Location& location)
{
    KM_CHECK_CALL_AT(location, pWMStreamConfig->SetStreamName(L"audio"));
    KM_CHECK_CALL_AT(location, pWMStreamConfig->SetConnectionName(L"audio"));
    KM_CHECK_CALL_AT(location, pWMStreamConfig->SetStreamNumber(1));
    return S_OK;
}

HRESULT ConfigAudio(CProfileWrapper& profileWrapper, IWMCodecInfo3* pWMCodecInfo, IWMProfile* pWMProfile)
{
    if (!pWMCodecInfo || !pWMProfile)
        return E_POINTER;
    const WmEncodingBitrateMode mode = profileWrapper.GetWmAudioBitrateMode();
    const bool vbr = IsVariable(mode);
    const auto passes = static_cast<DWORD>(profileWrapper.GetEncodingPass());
    AudioCodecFormatInfo audioCodecFormatInfo;
    if (!FindAudioFormat(profileWrapper, vbr, passes, audioCodecFormatInfo))
    {
        KM_LOG(Error, L"The requested profile settings are not supported");
        return E_UNEXPECTED;
    }
    const DWORD codec = audioCodecFormatInfo.dwCodecIndex;
    if (vbr && SetEnumeration(pWMCodecInfo, WMMEDIATYPE_Audio, codec, g_wszVBREnabled, WMT_TYPE_BOOL, TRUE) ==
                   NS_E_INVALID_CODEC_SETTING)
        return NS_E_INVALID_CODEC_SETTING;
    SetEnumeration(pWMCodecInfo, WMMEDIATYPE_Audio, codec, g_wszNumPasses, WMT_TYPE_DWORD, passes);

    CComPtr<IWMStreamConfig> pWMStreamConfig;
    KM_CHECK_CALL(pWMCodecInfo->GetCodecFormat(WMMEDIATYPE_Audio, audioCodecFormatInfo.dwCodecIndex,
                                               audioCodecFormatInfo.dwFormatIndex, &pWMStreamConfig));
    KM_TRY(NameAudioStream(pWMStreamConfig));
    SetVBRProperties(pWMStreamConfig, mode, vbr, profileWrapper.GetAudioQuality(),
                     static_cast<DWORD>(profileWrapper.GetAudioBitrate()));
    KM_CHECK_CALL(pWMProfile->AddStream(pWMStreamConfig));
    return S_OK;
}
} // namespace KMTWindowsMedia
