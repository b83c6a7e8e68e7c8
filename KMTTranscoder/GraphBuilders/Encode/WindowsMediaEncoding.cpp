/*
 * Builds the end of a Windows Media graph around one ASF writer. BuildGraph connects the given
 * pins to the writer and collects their streams in an empty profile, video before sound. The
 * writer gets that profile only when it is complete, and the settings for a second pass and for
 * interlaced coding follow after that.
 */
#include "KMTTranscoder/GraphBuilders/Encode/WindowsMediaEncoding.h"

#include "KMTTranscoder/GraphBuilders/EncoderSetup/StreamConfiguration.h"
#include "KMTTranscoder/GraphBuilders/EncoderSetup/WriterCallbacks.h"
#include "KMTTranscoder/GraphBuilders/SubtitleFilter.h"

#include <KavoFilters.h>

namespace KMTWindowsMedia
{
namespace
{
using KMRuntimeLogger::Location;

// Tries the pin on the writer directly, and puts a colour space converter between them only when
// that fails. pVPin is a copy, so moving it along the chain leaves the caller's pin as it is.
HRESULT ConnectVideo(IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph, CComPtr<IPin> pVPin,
                     IBaseFilter* pWmAsfWriter, const Location& location = Location::current())
{
    if (SUCCEEDED(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pVPin, pWmAsfWriter, GUID_NULL)))
        return S_OK;
    CComPtr<IBaseFilter> pKaColorSpace;
    KM_CHECK_CALL_AT(location, DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaColorspace,
                                                                  L"Kavo Colorspace Converter", &pKaColorSpace));
    KM_CHECK_CALL_AT(location, DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(
                                   pGraph, pVPin, pKaColorSpace, MEDIATYPE_NULL));
    KM_CHECK_CALL_AT(location, DirectShowHelper::FindFirstUnconnectedPinByMajorType(pKaColorSpace, PINDIR_OUTPUT,
                                                                                    MEDIATYPE_NULL, &pVPin));
    // pVPin is now the converter's output. Subtitles have to enter the picture before it is
    // encoded, so this step comes before the writer is connected.
    KM_TRY(GraphBuilders::AppendSubtitleFilter(pOptions, pGraph, pVPin, location));
    KM_CHECK_CALL_AT(location, DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pVPin, pWmAsfWriter,
                                                                                            MEDIATYPE_Video));
    return S_OK;
}

HRESULT SetInterlacedCoding(IBaseFilter* pWmAsfWriter, CProfileWrapper& profileWrapper,
                            const Location& location = Location::current())
{
    constexpr IID IID_IWMWriterAdvanced2 = IWMWriterAdvanced2::iid;
    CComPtr<IServiceProvider> pServiceProvider;
    CComPtr<IWMWriterAdvanced2> pWMWriterAdvanced;
    CComBSTR bstrSignalType;
    const BOOL value = TRUE;
    // The ASF writer filter doesn't offer the interface for input settings by itself; it is
    // reached through the filter's service provider.
    KM_CHECK_CALL_AT(location, pWmAsfWriter->QueryInterface(&pServiceProvider));
    KM_CHECK_CALL_AT(location, pServiceProvider->QueryService(IID_IWMWriterAdvanced2, IID_IWMWriterAdvanced2,
                                                              (void**)&pWMWriterAdvanced));
    KM_CHECK_CALL_AT(location, profileWrapper.GetSignalType(bstrSignalType));
    // Other signals leave the setting untouched. It goes to input 0, and BuildGraph puts video
    // into the profile before sound.
    if (IsInterlacedSignal(bstrSignalType))
        KM_CHECK_CALL_AT(location, pWMWriterAdvanced->SetInputSetting(0, g_wszInterlacedCoding, WMT_TYPE_BOOL,
                                                                      (const BYTE*)&value, sizeof(WMT_TYPE_BOOL)));
    return S_OK;
}
} // namespace

HRESULT BuildGraph(IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph, IPin* pVideoPin, IPin* pAPin,
                   CProfileWrapper& profileWrapper, IBaseFilter** ppWriter)
{
    KM_OUT(ppWriter);
    // One pin is enough. The output is already cleared here, and a call with no pins at all gives
    // E_FAIL even when the graph is null too.
    if ((!pVideoPin && !pAPin) || !IsWindowsMediaAvailable())
        return E_FAIL;
    if (!pGraph || !pOptions)
        return E_POINTER;

    CComPtr<IBaseFilter> pWmAsfWriter;
    CComPtr<IConfigAsfWriter> pConfig;
    CComPtr<IWMProfileManager> pWMProfileManager;
    CComPtr<IWMCodecInfo3> pWMCodecInfo;
    CComPtr<IWMProfile> pWMProfile;
    KM_CHECK_CALL(DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_WMAsfWriter, L"WM ASF Writer", &pWmAsfWriter));
    KM_CHECK_CALL(pWmAsfWriter->QueryInterface(__uuidof(IConfigAsfWriter), (void**)&pConfig));
    KM_CHECK_CALL(WMCreateProfileManager(&pWMProfileManager));
    KM_CHECK_CALL(pWMProfileManager.QueryInterface(&pWMCodecInfo));
    // The profile starts without streams; ConfigVideo and ConfigAudio add one for each pin that is
    // given, so a film without sound gets no audio stream.
    KM_CHECK_CALL(pWMProfileManager->CreateEmptyProfile(WMT_VER_9_0, &pWMProfile));
    if (pVideoPin)
    {
        KM_TRY(ConnectVideo(pOptions, pGraph, pVideoPin, pWmAsfWriter));
        KM_CHECK_CALL(ConfigVideo(profileWrapper, pWMCodecInfo, pWMProfile));
    }
    if (pAPin)
    {
        KM_CHECK_CALL(
            DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pAPin, pWmAsfWriter, MEDIATYPE_Audio));
        KM_CHECK_CALL(ConfigAudio(profileWrapper, pWMCodecInfo, pWMProfile));
    }
    KM_CHECK_CALL(pConfig->SetIndexMode(TRUE));
    // Has to follow both Config calls, because the writer takes its streams from the profile as it
    // is at this moment.
    KM_CHECK_CALL(pConfig->ConfigureFilterUsingProfile(pWMProfile));
    // The caller gets its reference before the last settings are made, so it can hold a writer
    // even when this function returns a failure.
    KM_TRY(pWmAsfWriter.CopyTo(ppWriter));

    if (profileWrapper.GetEncodingPass() == 2)
        KM_CHECK_CALL(KMTWindowsMedia::ConfigMultiplePass(pWmAsfWriter, TRUE));
    // Without a video pin the signal type isn't asked for, so a sound file can't fail on it.
    return pVideoPin ? SetInterlacedCoding(pWmAsfWriter, profileWrapper) : S_OK;
}
} // namespace KMTWindowsMedia
