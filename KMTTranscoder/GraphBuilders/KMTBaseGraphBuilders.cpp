#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"

#include "Helper/FilterBlocker.h"
#include "Helper/SourceFilters.h"
#include "KMTTranscoder/ProfileSchema/RealtimeFormats.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMFUri.h"
#include "Runtime/KMRuntimeLogger.h"

using namespace DirectShowHelper;

namespace
{
class CKMTSourceGraphFilterConfiguration : public IFilterConfigurationCallback
{
public:
    HRESULT ConfigureFilter(REFCLSID, IBaseFilter* pFilter) override
    {
        if (const CComQIPtr<IKavoFilterSettings> pSettings(pFilter); pSettings)
            pSettings->SetSetting(2, 0);
        return S_OK;
    }
    HRESULT PostConfigureFilter(REFCLSID, IBaseFilter*) override { return S_OK; }
};

HRESULT InsertSource(IGraphBuilder* pGraph, IStream* pStream, BSTR bstrUri, BSTR bstrMediaType, IBaseFilter** ppFilter)
{
    CKMTSourceGraphFilterConfiguration configuration;
    return AddSourceFilterToGraph(pGraph, pStream, bstrUri, bstrMediaType, &configuration, ppFilter);
}

// These targets read picture and sound of a local file through source filters of their own.
bool IsSplitSourceProfile(CProfileWrapper& profileWrapper)
{
    return profileWrapper.GetTargetFormat().readsSourceTwice || profileWrapper.GetRealtimeFormat().readsSourceTwice;
}

void SortPins(IBaseFilter* pFilter, PinList& videoPinList, PinList& audioPinList, PinList& subpicturePinList)
{
    CPinEnumerator pins(pFilter);
    CComPtr<IPin> pPin;
    while (SUCCEEDED(pins.NextUnconnected(&pPin, PINDIR_OUTPUT)))
    {
        const auto is = [&](HRESULT (*test)(IPin*, VARIANT_BOOL*)) {
            VARIANT_BOOL result = VARIANT_FALSE;
            return SUCCEEDED(test(pPin, &result)) && result;
        };
        if (is(PinHasVideoMediaType))
            videoPinList.push_back(pPin);
        else if (is(PinHasAudioMediaType))
            audioPinList.push_back(pPin);
        else if (is(IsSubtitlePin))
            subpicturePinList.push_back(pPin);
    }
}

void ReadChapters(IGraphBuilder* pGraph, GraphBuilders::ChapterList& chapterList)
{
    CComPtr<IKavoChapters> pChapters;
    LONG count = 0;
    if (FAILED(QueryGraphInterface(pGraph, &pChapters)) || FAILED(pChapters->GetChapterCount(&count)))
        return;
    for (LONG i = 0; i < count; ++i)
    {
        GraphBuilders::ChapterInfo chapter;
        if (FAILED(pChapters->GetChapter(i, &chapter.m_bstrName, &chapter.m_bstrLanguage, &chapter.m_rtStart,
                                         &chapter.m_rtEnd)))
            return;
        chapterList.push_back(std::move(chapter));
    }
}
} // namespace

void GraphBuilders::CollectAudioPins(IBaseFilter* pFilter, PinList& audioPinList)
{
    CComPtr<IPin> pPin;
    for (INT index = 0; SUCCEEDED(FindFirstAudioPin(pFilter, PINDIR_OUTPUT, index, &pPin)); ++index)
        audioPinList.push_back(pPin);
}

HRESULT GraphBuilders::AddSourceFilter(IGraphBuilder* pGraph, BSTR bstrUri, BSTR bstrMediaType, IStream* pStream,
                                       CProfileWrapper& profileWrapper, PinList& videoPinList, PinList& audioPinList,
                                       PinList& subpicturePinList, ChapterList& chapterList)
{
    if (!pGraph)
        return E_POINTER;
    if (IsEmptyString(bstrUri) && !pStream)
        return E_INVALIDARG;
    CComPtr<CKMDirectShowFilterBlocker> pBlocker;
    KM_TRY(CKMDirectShowFilterBlocker::CreateFilterBlocker(&pBlocker));
    KM_TRY(pBlocker->AttachToGraph(pGraph));

    const auto pUri = CKMFUri::Create(bstrUri);
    CComPtr<IBaseFilter> pFilter;
    if (pUri && pUri->m_bLocalFile && IsSplitSourceProfile(profileWrapper))
    {
        KM_TRY(InsertSource(pGraph, nullptr, bstrUri, bstrMediaType, &pFilter));
        PinList pictures, others;
        SortPins(pFilter, pictures, others, others);
        if (!profileWrapper.HasGenericProfile()) // no item chooses among them
            pictures.resize(std::min<size_t>(pictures.size(), 1));
        videoPinList.insert(videoPinList.end(), pictures.begin(), pictures.end());
        if (!videoPinList.empty())
            KM_TRY(InsertSource(pGraph, nullptr, bstrUri, bstrMediaType, &pFilter));
        CollectAudioPins(pFilter, audioPinList);
    }
    else
    {
        KM_TRY(InsertSource(pGraph, pStream, bstrUri, bstrMediaType, &pFilter));
        SortPins(pFilter, videoPinList, audioPinList, subpicturePinList);
    }
    ReadChapters(pGraph, chapterList);
    return S_OK;
}

HRESULT GraphBuilders::SetToYV12(IKaColorspace* pColorSpace, const KMRuntimeLogger::Location& location)
{
    KM_CHECK_CALL_AT(location, pColorSpace->ResetColorspace());
    return KM_CALL_AT(location, pColorSpace->AddColorspace(KaColorspaceType_YV12));
}

HRESULT GraphBuilders::AddCustomFilter(IGraphBuilder* pGraph, HRESULT (IKMPCCustomFilterFactory::*create)(IUnknown**),
                                       const wchar_t* name, IBaseFilter** ppFilter)
{
    KM_OUT(ppFilter);
    CComPtr<IKMPCCustomFilterFactory> pFactory;
    CComPtr<IUnknown> pUnknown;
    CComPtr<IBaseFilter> pFilter;
    KM_TRY(pFactory.CoCreateInstance(CLSID_KMPCCustomFilterFactory));
    KM_TRY((pFactory->*create)(&pUnknown));
    KM_TRY(pUnknown->QueryInterface(&pFilter));
    KM_TRY(pGraph->AddFilter(pFilter, name));
    *ppFilter = pFilter.Detach();
    return S_OK;
}

DWORD GraphBuilders::GetChannelMask(LONG channels)
{
    constexpr DWORD masks[] = {0x4, 0x4, 0x3, 0x7, 0x33, 0x37, 0x3F, 0, 0x63F};
    return channels < 0 ? masks[0] : channels < static_cast<LONG>(std::size(masks)) ? masks[channels] : 0;
}

WAVEFORMATEXTENSIBLE GraphBuilders::MakePcmFormat(LONG channels, LONG sampleRate, LONG bitsPerSample)
{
    WAVEFORMATEXTENSIBLE format{};
    WAVEFORMATEX& base = format.Format;
    base.wFormatTag = WAVE_FORMAT_PCM;
    base.nChannels = static_cast<WORD>(channels);
    base.nSamplesPerSec = static_cast<DWORD>(sampleRate);
    base.wBitsPerSample = static_cast<WORD>(bitsPerSample);
    base.nBlockAlign = static_cast<WORD>(base.nChannels * base.wBitsPerSample / 8);
    base.nAvgBytesPerSec = base.nBlockAlign * base.nSamplesPerSec;
    if (channels > 2)
    {
        base.wFormatTag = WAVE_FORMAT_EXTENSIBLE;
        base.cbSize = sizeof(WAVEFORMATEXTENSIBLE) - sizeof(WAVEFORMATEX);
        format.Samples.wValidBitsPerSample = base.wBitsPerSample;
        format.dwChannelMask = GetChannelMask(channels);
        format.SubFormat = MEDIASUBTYPE_PCM;
    }
    return format;
}

HRESULT GraphBuilders::AddAacEncoder(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppOutPin, LONG bitrate,
                                     LONG aacKind, LONG rateControl)
{
    if (!pGraph || !pAudioPin)
        return E_POINTER;
    CComPtr<IBaseFilter> pEncoder;
    CComPtr<IKaAudioEnc2> pSettings;
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_KaAudioEnc, L"Kavo Audio Encoder", &pEncoder));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pAudioPin, pEncoder, GUID_NULL));
    KM_TRY(pEncoder->QueryInterface(&pSettings));
    KM_TRY(pSettings->SetEncodingFormat(aacKind == 0   ? KaAudioEnc_AAC_LC
                                        : aacKind == 1 ? KaAudioEnc_AAC_HE
                                        : aacKind == 2 ? KaAudioEnc_AAC_PS
                                                       : KaAudioEnc_AAC_Auto));
    KM_TRY(pSettings->SetBitrate(bitrate));
    KM_TRY(pSettings->SetBitrateMode(rateControl == 1   ? KoEncBitrate_Variable
                                     : rateControl == 2 ? KoEncBitrate_Average
                                                        : KoEncBitrate_Constant));
    return FindFirstUnconnectedPinByMajorType(pEncoder, PINDIR_OUTPUT, GUID_NULL, ppOutPin);
}

HRESULT GraphBuilders::BuildEncoderGraphAdts(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppOutPin, LONG bitrate,
                                             LONG aacKind, LONG rateControl)
{
    KM_OUT(ppOutPin);
    CComPtr<IPin> pEncoderPin;
    CComPtr<IBaseFilter> pPackager;
    KM_TRY(AddAacEncoder(pGraph, pAudioPin, &pEncoderPin, bitrate, aacKind, rateControl));
    KM_TRY(AddCustomFilter(pGraph, &IKMPCCustomFilterFactory::CreateAdtsPackager, L"ADTS Packager", &pPackager));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pEncoderPin, pPackager, GUID_NULL));
    return FindFirstUnconnectedPinByMajorType(pPackager, PINDIR_OUTPUT, GUID_NULL, ppOutPin);
}

HRESULT GraphBuilders::BuildEncoderGraphAacTs(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppOutPin, LONG bitrate,
                                              LONG aacKind, LONG rateControl)
{
    KM_OUT(ppOutPin);
    CComPtr<IPin> pEncoderPin;
    CComPtr<IBaseFilter> pMuxer;
    KM_TRY(AddAacEncoder(pGraph, pAudioPin, &pEncoderPin, bitrate, aacKind, rateControl));
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_KavoTSMuxer, L"Kavo TS Muxer", &pMuxer));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pEncoderPin, pMuxer, GUID_NULL));
    return FindFirstUnconnectedPinByMajorType(pMuxer, PINDIR_OUTPUT, GUID_NULL, ppOutPin);
}

HRESULT GraphBuilders::BuildEncoderGraphMp3(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppOutPin, LONG bitrate,
                                            double quality, bool mp3Pro)
{
    if (!pGraph || !pAudioPin)
        return E_POINTER;
    KM_OUT(ppOutPin);
    const HRESULT hr = [&]() -> HRESULT {
        CComPtr<IBaseFilter> pEncoder;
        KM_TRY(AddFilterByCLSID(pGraph, CLSID_KaAudioEnc, L"Kavo Audio Encoder", &pEncoder));
        KM_LOG(Info, L"MP3 encoding parameters: EncodingFormat->%s, Bitrate->%d, Quality->%f",
               mp3Pro ? L"Mp3PRO" : L"Mp3", bitrate, quality);
        const CComQIPtr<IKaAudioEnc> pSettings(pEncoder);
        if (!pSettings)
            return E_POINTER;
        KM_TRY(pSettings->SetEncodingFormat(mp3Pro ? KaAudioEnc_MP3Pro : KaAudioEnc_MP3));
        KM_TRY(pSettings->SetBitrate(bitrate));
        const CComQIPtr<IKaAudioEnc2> pSettings2(pEncoder);
        if (!pSettings2)
            return E_POINTER;
        KM_TRY(pSettings2->SetQuality(quality == 0 ? -1.0F : static_cast<FLOAT>(quality)));
        KM_TRY(ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pAudioPin, pEncoder, GUID_NULL));
        return FindFirstPinByMajorType(pEncoder, PINDIR_OUTPUT, GUID_NULL, ppOutPin);
    }();
    if (FAILED(hr))
        KM_LOG(Error, L"Could not build MP3 Encoding graph");
    return hr;
}

HRESULT GraphBuilders::BuildEncoderGraphWave(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppOutPin)
{
    if (!pGraph || !pAudioPin)
        return E_POINTER;
    KM_OUT(ppOutPin);
    CComPtr<IBaseFilter> pPackager;
    KM_TRY(AddCustomFilter(pGraph, &IKMPCCustomFilterFactory::CreateWavePackager, L"Kavo Wave Packager", &pPackager));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pAudioPin, pPackager, GUID_NULL));
    return FindFirstUnconnectedPinByMajorType(pPackager, PINDIR_OUTPUT, GUID_NULL, ppOutPin);
}
