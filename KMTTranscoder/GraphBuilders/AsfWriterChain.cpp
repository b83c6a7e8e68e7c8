/*
 * Builds the Windows Media encoder end of a DirectShow graph from plain settings.
 * BuildEncoderGraphWmAsfWriter puts a deinterlacer and a resizer behind the video pin where that
 * works, adds the ASF writer, configures it and then connects the pins. ConfigureAsfWriter starts
 * from an empty profile, adds a video and an audio stream picked from the formats that the
 * installed codecs list, and gives the profile to the writer. The order matters: the writer's
 * input pins follow from its profile, so it must be configured before anything is connected to it.
 */
#include "KMTTranscoder/GraphBuilders/AsfWriterChain.h"

#include "Helper/DirectShowHelper.h"
#include "Helper/FilterBlocker.h"
#include "KMTTranscoder/GraphBuilders/EncoderSetup/StreamConfiguration.h"

#include <KavoFilters.h>
#include <streams.h>

#include <optional>

using namespace DirectShowHelper;
using namespace KMTWindowsMedia;
using KMRuntimeLogger::Location;

namespace GraphBuilders
{
namespace
{
constexpr DWORD BufferWindow = 1000; // milliseconds

// ------------------------------------------------------------------------------------------------------------ formats
struct CodecFormat
{
    DWORD codec = 0, index = 0;
    std::wstring codecName, description;
    CComPtr<IWMStreamConfig> pStream;
    StreamMediaType type;
};

HRESULT ReadFormat(IWMCodecInfo3* pWMCodecInfo, REFGUID kind, CodecFormat& format)
{
    DWORD length = 0;
    KM_TRY(pWMCodecInfo->GetCodecFormatDesc(kind, format.codec, format.index, &format.pStream, nullptr, &length));
    // One more than the length, and zeroed, so that the text ends in a null and data() points to
    // something even when the length is 0.
    std::vector<WCHAR> text(length + 1);
    KM_TRY(pWMCodecInfo->GetCodecFormatDesc(kind, format.codec, format.index, &format.pStream, text.data(), &length));
    format.description = text.data();
    return format.type.Read(format.pStream);
}

// Hands out the formats of all codecs that have these settings, until the visitor has seen enough (true).
template <class Visitor>
HRESULT VisitFormats(IWMCodecInfo3* pWMCodecInfo, REFGUID kind, WmEncodingBitrateMode mode, LONG passes, Visitor visit)
{
    // One format object serves the whole walk and is overwritten by the next format, so a visitor
    // must copy what it wants to keep. S_OK also comes back when no format was accepted; callers
    // find that out from what they kept.
    DWORD codecs = 0;
    KM_TRY(pWMCodecInfo->GetCodecInfoCount(kind, &codecs));
    for (CodecFormat format; format.codec < codecs; ++format.codec)
    {
        DWORD count = 0;
        // This has to come before the count, as the variable bitrate and pass settings decide
        // which formats the codec lists. A codec that refuses them is passed over and doesn't end
        // the search.
        if (!SelectFormats(pWMCodecInfo, kind, format.codec, IsVariable(mode), static_cast<DWORD>(passes)))
            continue;
        KM_TRY(ReadCodecName(pWMCodecInfo, kind, format.codec, format.codecName));
        KM_TRY(pWMCodecInfo->GetCodecFormatCount(kind, format.codec, &count));
        for (format.index = 0; format.index < count; ++format.index)
        {
            KM_TRY(ReadFormat(pWMCodecInfo, kind, format));
            if (visit(format))
                return S_OK;
        }
    }
    return S_OK;
}

// ----------------------------------------------------------------------------------------------------------- streams
void SetLiveComplexity(IWMCodecInfo3* pWMCodecInfo, DWORD codec, IWMStreamConfig* pStream)
{
    // The codec's own value for live encoding is read and then set on the stream as its
    // complexity. When the codec has no such value, or it isn't a whole DWORD, the stream keeps
    // the complexity it has and nothing fails.
    WMT_ATTR_DATATYPE type{};
    DWORD value = 0, size = sizeof value;
    const HRESULT hr = pWMCodecInfo->GetCodecProp(WMMEDIATYPE_Video, codec, g_wszComplexityLive, &type,
                                                  reinterpret_cast<BYTE*>(&value), &size);
    if (SUCCEEDED(hr) && type == WMT_TYPE_DWORD && size == sizeof value)
        SetStreamProperty(pStream, g_wszComplexity, WMT_TYPE_DWORD, value);
}

// From the last fitting format of the first codec that has one.
HRESULT AddVideoStream(IWMCodecInfo3* pWMCodecInfo, IWMProfile* pWMProfile, const AsfWriterSettings& settings,
                       const Location& location = Location::current())
{
    CComPtr<IWMStreamConfig> pStream;
    DWORD codec = 0;
    KM_TRY(VisitFormats(
        pWMCodecInfo, WMMEDIATYPE_Video, settings.videoMode, settings.passes, [&](const CodecFormat& format) {
            // Formats come codec by codec, so a change of codec after a match ends the search.
            // Until then later matches replace earlier ones: if codec 1 fits at index 0 and 3,
            // index 3 stays, and codec 2 is left at its first format.
            if (pStream && format.codec != codec)
                return true;
            const GUID& subtype = format.type->subtype;
            if (settings.isAdvancedProfile ? subtype == WMMEDIASUBTYPE_WVC1 || subtype == WMMEDIASUBTYPE_WMVA
                                           : subtype == WMMEDIASUBTYPE_WMV3)
            {
                pStream = format.pStream;
                codec = format.codec;
                KM_LOG_AT(location, Info, L"Using Video Codec %s", format.codecName);
            }
            return false;
        }));
    if (!pStream)
    {
        KM_LOG_AT(location, Error, L"Windows Media Video codec was not found");
        return E_FAIL;
    }
    // Stream numbers must differ within a profile; with sound, 1 is left free for the audio
    // stream.
    const WORD number = settings.hasAudio ? 2 : 1;
    KM_TRY(pStream->SetBufferWindow(BufferWindow));
    KM_TRY(FillVideoStream(pStream,
                           {number, settings.videoBitrate, settings.width, settings.height, settings.frameRate,
                            settings.quality, settings.videoMode},
                           location));
    if (settings.isLive)
        SetLiveComplexity(pWMCodecInfo, codec, pStream);
    return pWMProfile->AddStream(pStream);
}

// How far a format is from what is wanted; nothing when it doesn't fit at all.
std::optional<LONGLONG> GetDistance(const WM_MEDIA_TYPE& type, const AsfWriterSettings& settings)
{
    const bool isWma = type.subtype == WMMEDIASUBTYPE_WMAudioV9 || type.subtype == WMMEDIASUBTYPE_WMAudioProfessional ||
                       type.subtype == WMMEDIASUBTYPE_WMAudioLossless;
    // The size is checked before pbFormat is read as a WAVEFORMATEX, as the format type alone
    // doesn't prove that a whole header is there.
    if (!isWma || type.formattype != FORMAT_WaveFormatEx || !type.pbFormat || type.cbFormat < sizeof(WAVEFORMATEX))
        return std::nullopt;
    const auto& wave = *reinterpret_cast<const WAVEFORMATEX*>(type.pbFormat);
    // Channels and sample rate must match exactly, because the distance measures just bitrate or
    // quality.
    if (wave.nChannels != (settings.channels > 0 ? settings.channels : 2) ||
        static_cast<LONG>(wave.nSamplesPerSec) != (settings.sampleRate > 0 ? settings.sampleRate : 44100))
        return std::nullopt;
    const LONGLONG bytes = wave.nAvgBytesPerSec;
    // Quality-based formats carry their quality in the low byte of nAvgBytesPerSec, not a real
    // rate. A wanted quality of 0.75 becomes 75, so a format with 90 there is 15 away.
    if (settings.audioMode == qb)
        return std::abs((bytes & 0xFF) - static_cast<LONGLONG>(settings.quality * 100));
    // Bytes per second become bits. With 128000 wanted, a format of 16003 bytes per second has
    // 128024 bits and lies 24 away. For vbr_max_bitrate a third of the setting is compared, so
    // 384000 looks for a format near 128000.
    return std::abs(bytes * 8 -
                    (settings.audioMode == vbr_max_bitrate ? settings.audioBitrate / 3 : settings.audioBitrate));
}

HRESULT AddAudioStream(IWMCodecInfo3* pWMCodecInfo, IWMProfile* pWMProfile, const AsfWriterSettings& settings,
                       const Location& location = Location::current())
{
    CComPtr<IWMStreamConfig> pStream;
    LONGLONG nearest = INT64_MAX;
    KM_TRY(VisitFormats(pWMCodecInfo, WMMEDIATYPE_Audio, settings.audioMode, settings.passes,
                        [&](const CodecFormat& format) {
                            // Only a smaller distance replaces the choice, so of two equally near
                            // formats the earlier one stays. Unlike the video search, this one
                            // goes on through the other codecs until a distance of 0 ends it.
                            if (const std::optional<LONGLONG> distance = GetDistance(*format.type, settings);
                                distance && *distance < nearest)
                            {
                                nearest = *distance;
                                pStream = format.pStream;
                                KM_LOG_AT(location, Info, L"Available Audio Codec: %s,    Format: %s", format.codecName,
                                          format.description);
                            }
                            return nearest == 0;
                        }));
    if (!pStream)
        return E_FAIL;
    KM_TRY(NameAudioStream(pStream, location));
    KM_TRY(pStream->SetBufferWindow(BufferWindow));
    SetVBRProperties(pStream, settings.audioMode, IsVariable(settings.audioMode), settings.quality,
                     static_cast<DWORD>(settings.audioBitrate));
    return pWMProfile->AddStream(pStream);
}

// ----------------------------------------------------------------------------------------------------------- filters
// The pin moves behind a new filter, when that can be connected and set up.
template <class SetUp>
HRESULT AppendFilter(IGraphBuilder* pGraph, CComPtr<IPin>& pPin, REFCLSID clsid, const wchar_t* name, SetUp setUp)
{
    // pPin is both input and result. It is replaced at the very end, so after a failed connection
    // or setup the caller can go on from the same pin. setUp runs on the connected filter, which
    // SetUpResizer relies on to read the input format.
    CComPtr<IBaseFilter> pFilter;
    KM_TRY(AddFilterByCLSID(pGraph, clsid, name, &pFilter));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pPin, pFilter, GUID_NULL));
    if (const HRESULT hr = setUp(pFilter); FAILED(hr))
    {
        DisconnectAllPins(pGraph, pFilter); // the pin is needed for what comes next
        return hr;
    }
    return FindFirstUnconnectedPinByMajorType(pFilter, PINDIR_OUTPUT, GUID_NULL, &pPin);
}

HRESULT SetUpDeinterlacer(IBaseFilter* pFilter)
{
    CComPtr<IKaDeinterlace> pSettings;
    KM_TRY(pFilter->QueryInterface(&pSettings));
    KM_TRY(pSettings->SetMethod(KaDeinterlace_Blend));
    KM_TRY(pSettings->SetEnabled(TRUE));
    return pSettings->SetFieldOrder(-1, 0);
}

// The headers of MPEG begin with the plain ones.
void ReadInputAspect(IBaseFilter* pFilter, LONG& aspectX, LONG& aspectY)
{
    // Leaves aspectX and aspectY as they came when the input isn't connected or has another kind
    // of format, so callers must pass in usable values.
    CComPtr<IPin> pInput;
    CMediaType type;
    if (FAILED(GetPinByNumber(pFilter, PINDIR_INPUT, 0, &pInput)) || FAILED(pInput->ConnectionMediaType(&type)))
        return;
    if ((type.formattype == FORMAT_MPEGVideo || type.formattype == FORMAT_VideoInfo) &&
        type.cbFormat >= sizeof(VIDEOINFOHEADER))
    {
        const BITMAPINFOHEADER& header = reinterpret_cast<const VIDEOINFOHEADER*>(type.pbFormat)->bmiHeader;
        aspectX = header.biXPelsPerMeter;
        aspectY = header.biYPelsPerMeter;
    }
    else if ((type.formattype == FORMAT_MPEG2Video || type.formattype == FORMAT_VideoInfo2) &&
             type.cbFormat >= sizeof(VIDEOINFOHEADER2))
    {
        const auto& header = *reinterpret_cast<const VIDEOINFOHEADER2*>(type.pbFormat);
        aspectX = static_cast<LONG>(header.dwPictAspectRatioX);
        aspectY = static_cast<LONG>(header.dwPictAspectRatioY);
    }
}

HRESULT SetUpResizer(IBaseFilter* pFilter, const AsfWriterSettings& settings)
{
    CComPtr<IKaResize> pSettings;
    LONG width = 0, height = 0, aspectX = 4, aspectY = 3;
    KaResizeMethod method = KaResize_Bilinear;
    KaFramePlacement placement = KaPlacement_Stretch;
    KM_TRY(pFilter->QueryInterface(&pSettings));
    // Reads what the filter has, because SetTarget takes all values at once. The method goes back
    // unchanged, and so does the aspect unless the input states one; size and placement are
    // replaced.
    KM_TRY(pSettings->GetTarget(&width, &height, &aspectX, &aspectY, &method, &placement));
    ReadInputAspect(pFilter, aspectX, aspectY);
    return pSettings->SetTarget(settings.width, settings.height, aspectX, aspectY, method, KaPlacement_Letterbox);
}

// The writer is tried directly first; a refusal leads to one more attempt through the converter.
// pPin is a copy, so the caller's pin doesn't move.
HRESULT ConnectVideo(IGraphBuilder* pGraph, CComPtr<IPin> pPin, IBaseFilter* pWriter)
{
    if (SUCCEEDED(ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pPin, pWriter, MEDIATYPE_Video)))
        return S_OK;
    KM_TRY(AppendFilter(pGraph, pPin, CLSID_KaColorspace, L"Kavo Colorspace Converter",
                        [](IBaseFilter*) { return S_OK; }));
    return ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pPin, pWriter, MEDIATYPE_Video);
}
} // namespace

// hasVideo and hasAudio decide which streams the profile has, and so which inputs the writer
// offers. They have to agree with the pins given to BuildEncoderGraphWmAsfWriter: an audio pin
// without hasAudio finds no audio input to connect to.
HRESULT ConfigureAsfWriter(IBaseFilter* pWmAsfWriter, const AsfWriterSettings& settings)
{
    if (!pWmAsfWriter)
        return E_POINTER;
    CComPtr<IConfigAsfWriter> pConfig;
    CComPtr<IWMProfileManager> pWMProfileManager;
    CComPtr<IWMCodecInfo3> pWMCodecInfo;
    CComPtr<IWMProfile> pWMProfile;
    KM_TRY(pWmAsfWriter->QueryInterface(&pConfig));
    KM_TRY(WMCreateProfileManager(&pWMProfileManager));
    KM_TRY(pWMProfileManager.QueryInterface(&pWMCodecInfo));
    KM_TRY(pWMProfileManager->CreateEmptyProfile(WMT_VER_9_0, &pWMProfile));
    if (settings.hasVideo)
        KM_TRY(AddVideoStream(pWMCodecInfo, pWMProfile, settings));
    if (settings.hasAudio)
        KM_TRY(AddAudioStream(pWMCodecInfo, pWMProfile, settings));
    KM_TRY(pConfig->SetIndexMode(settings.hasIndex));
    return pConfig->ConfigureFilterUsingProfile(pWMProfile);
}

HRESULT BuildEncoderGraphWmAsfWriter(IGraphBuilder* pGraph, IPin* pAudioPin, IPin* pVideoPin,
                                     IBaseFilter** ppWmAsfWriter, const AsfWriterSettings& settings)
{
    if (!IsWindowsMediaAvailable())
        return E_FAIL;
    KM_OUT(ppWmAsfWriter);
    if (!pGraph || (!pAudioPin && !pVideoPin))
        return E_POINTER;
    CComPtr<CKMDirectShowFilterBlocker> pBlocker;
    // Attached before the first connection, so that the graph doesn't put the AVI Decompressor
    // between the pins that follow.
    KM_TRY(CKMDirectShowFilterBlocker::CreateFilterBlocker(&pBlocker));
    KM_TRY(pBlocker->AddFilter(CLSID_AVIDec));
    KM_TRY(pBlocker->AttachToGraph(pGraph));

    CComPtr<IPin> pVPin(pVideoPin);
    if (pVPin) // the writer can do without either
        AppendFilter(pGraph, pVPin, CLSID_KaDeinterlace, L"Kavo Deinterlace", SetUpDeinterlacer);
    if (pVPin)
        AppendFilter(pGraph, pVPin, CLSID_KaResize, L"Kavo Resize",
                     [&](IBaseFilter* pFilter) { return SetUpResizer(pFilter, settings); });

    CComPtr<IBaseFilter> pWriter;
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_WMAsfWriter, L"WM ASF Writer", &pWriter));
    KM_TRY(ConfigureAsfWriter(pWriter, settings));
    if (pAudioPin)
        KM_TRY(ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pAudioPin, pWriter, MEDIATYPE_Audio));
    if (pVPin)
        KM_TRY(ConnectVideo(pGraph, pVPin, pWriter));
    KM_TRY(pWriter.CopyTo(ppWmAsfWriter));
    // Two passes are switched on last, on the connected writer; with another number of passes
    // nothing more is set.
    return settings.passes == 2 ? ConfigMultiplePass(pWriter, TRUE) : S_OK;
}
} // namespace GraphBuilders
