// The encoder parts of the audio formats: AAC in MP4, AC3, AIFF, APE, FLAC, MP3, Ogg Vorbis and Wave.
//
// All take the first audio pin, append the chain of their format and end it in the custom file writer.
#include "Helper/FilterBlocker.h"
#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoEncoder.h>

using namespace DirectShowHelper;
using GraphBuilders::AddCustomFilter;
using KMRuntimeLogger::Location;

namespace
{
constexpr LONG defaultBitrate = 128000;

LONG BitrateOrDefault(const CProfileWrapper& profileWrapper)
{
    const LONG bitrate = profileWrapper.GetAudioBitrate(0);
    return bitrate < 1 ? defaultBitrate : bitrate;
}

// 0 to 4 for a level between 0 and 1; other values, and none, give the fallback.
LONG CompressionLevel(double level, LONG fallback)
{
    constexpr double limits[] = {0.2, 0.4, 0.6, 0.8, 1.0};
    for (LONG i = 0; i < static_cast<LONG>(std::size(limits)); ++i)
        if (level <= limits[i])
            return i;
    return fallback;
}

// The interface of an encoder that a chain can't do without.
template <class T> HRESULT Require(IBaseFilter* pEncoder, CComPtr<T>& pInterface)
{
    return SUCCEEDED(pEncoder->QueryInterface(&pInterface)) ? S_OK : E_POINTER;
}

// The pin behind a queue that lets encoding run beside the work in front of it; without one the pin itself.
CComPtr<IPin> InsertAudioQueue(IGraphBuilder* pGraph, IPin* pAudioPin)
{
    CComPtr<IBaseFilter> pQueue;
    CComPtr<IPin> pQueuePin;
    if (SUCCEEDED(AddFilterByCLSID(pGraph, CLSID_KaAudioQueue, L"Kavo Audio Queue", &pQueue)) &&
        SUCCEEDED(ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pAudioPin, pQueue, MEDIATYPE_NULL)) &&
        SUCCEEDED(FindFirstPinByMajorType(pQueue, PINDIR_OUTPUT, MEDIATYPE_NULL, &pQueuePin)))
        return pQueuePin;
    return pAudioPin;
}

class CKMTEncoderGraphFactoryAudio : public CKMTEncoderGraphFactoryBase
{
public:
    explicit CKMTEncoderGraphFactoryAudio(const wchar_t* wszKey)
        : CKMTEncoderGraphFactoryBase(wszKey, ProfileHelperKind_AudioOnly)
    {
    }

protected:
    virtual bool ClonesProfile() const { return true; }
    // Appends the format's chain to the pin.
    virtual HRESULT BuildGraph(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppNewPin,
                               CProfileWrapper& profileWrapper) = 0;

    // pLocation: where failures are logged; null for the formats that keep silent.
    HRESULT Create(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType,
                   CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, PinList& audioPinList,
                   IBaseFilter** ppSinkFilter, const Location* pLocation = nullptr);
    // Every chain begins with this: nothing is connected through the ACM wrapper.
    static HRESULT BeginChain(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppNewPin);
};

HRESULT CKMTEncoderGraphFactoryAudio::Create(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                             const wchar_t* wszProfileType, CProfileWrapper& profileWrapper,
                                             IGraphBuilder* pGraph, PinList& audioPinList, IBaseFilter** ppSinkFilter,
                                             const Location* pLocation)
{
    const auto call = [&](HRESULT hr, const wchar_t* text) {
        return pLocation ? KMRuntimeLogger::CheckCall(hr, text, *pLocation) : hr;
    };
    const auto check = [&](bool holds, const wchar_t* before, const wchar_t* text, const wchar_t* after) {
        if (!holds && pLocation)
            KMRuntimeLogger::LogFailedCheck(before, text, after, *pLocation);
        return holds;
    };
    if (!check(pObjectInfo, L"pointer ", L"pObjectInfo", L" is null") ||
        !check(pGraph, L"pointer ", L"pGraph", L" is null"))
        return E_POINTER;
    if (!check(!audioPinList.empty(), L"", L"audioPinList.size() > 0", L" is false") ||
        !check(IsMyType(wszProfileType), L"", L"::IsEqualString(wszProfileType, KMT_PROFILETYPE_AUDIO_AC3)",
               L" is false"))
        return E_INVALIDARG;

    const CComPtr<IPin> pAudioPin = audioPinList.front();
    if (ClonesProfile() && profileWrapper.GetOldProfile())
    {
        // The job goes on with a copy that fits the item; the client's profile stays as it is.
        CComPtr<IKMTranscoderProfile> pProfileNew;
        KM_TRY(call(profileWrapper.GetOldProfile()->CloneProfile(&pProfileNew),
                    L"profileWrapper.GetOldProfile()->CloneProfile(&pProfileNew)"));
        const HRESULT hr = call(ValidateProfile(pOptions, pObjectInfo, wszProfileType, pProfileNew),
                                L"ValidateProfile(pOptions, pObjectInfo, wszProfileType, pProfileNew)");
        profileWrapper.SetOldProfile(pProfileNew);
        KM_TRY(hr);
    }

    CComPtr<IPin> pAPin;
    CComPtr<IBaseFilter> pCustomFileWriter;
    KM_TRY(call(BuildGraph(pGraph, pAudioPin, &pAPin, profileWrapper),
                L"BuildGraph(pGraph, pAudioPin, &pAPin, profileWrapper)"));
    KM_TRY(call(AddCustomFilter(pGraph, &IKMPCCustomFilterFactory::CreateCustomFileWriterFilter, L"Custom File Writer",
                                &pCustomFileWriter),
                L"pFilterFactory.CoCreateInstance(__uuidof(KMPCCustomFilterFactory))"));
    KM_TRY(call(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pAPin, pCustomFileWriter, MEDIATYPE_NULL),
                L"DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pAPin, "
                L"pCustomFileWriter, MEDIATYPE_NULL)"));
    return call(pCustomFileWriter.CopyTo(ppSinkFilter), L"pCustomFileWriter.CopyTo(ppSinkFilter)");
}

HRESULT CKMTEncoderGraphFactoryAudio::BeginChain(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppNewPin)
{
    KM_OUT(ppNewPin);
    if (!pGraph || !pAudioPin)
        return E_POINTER;
    CComPtr<CKMDirectShowFilterBlocker> pBlocker;
    KM_TRY(CKMDirectShowFilterBlocker::CreateFilterBlocker(&pBlocker));
    KM_TRY(pBlocker->AddFilter(CLSID_ACMWrapper));
    return pBlocker->AttachToGraph(pGraph);
}

// The methods that every format has, so that log lines name its own class.
#define AUDIO_FACTORY(Class, wszKey)                                                                                   \
public:                                                                                                                \
    Class() : CKMTEncoderGraphFactoryAudio(wszKey) {}                                                                  \
    HRESULT CreateEncoderGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,                          \
                               const wchar_t* wszProfileType, CProfileWrapper& profileWrapper, IGraphBuilder* pGraph,  \
                               PinList&, PinList& audioPinList, PinList&, IBaseFilter** ppSinkFilter) override         \
    {                                                                                                                  \
        KM_TRACE_SCOPE();                                                                                              \
        return Create(pOptions, pObjectInfo, wszProfileType, profileWrapper, pGraph, audioPinList, ppSinkFilter);      \
    }                                                                                                                  \
                                                                                                                       \
private:                                                                                                               \
    HRESULT BuildGraph(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppNewPin, CProfileWrapper& profileWrapper)       \
        override;

class CKMTEncoderGraphFactoryAAC : public CKMTEncoderGraphFactoryAudio
{
    AUDIO_FACTORY(CKMTEncoderGraphFactoryAAC, KMT_PROFILETYPE_AUDIO_AAC)
};

HRESULT CKMTEncoderGraphFactoryAAC::BuildGraph(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppNewPin,
                                               CProfileWrapper& profileWrapper)
{
    KM_TRY(BeginChain(pGraph, pAudioPin, ppNewPin));
    CComPtr<IBaseFilter> pEncoder, pMuxer;
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_KaAudioEnc, L"Kavo Audio Encoder", &pEncoder));
    const LONG passes = profileWrapper.GetEncodingPass();
    const CComPtr<IPin> pPin = passes == 1 ? InsertAudioQueue(pGraph, pAudioPin) : CComPtr<IPin>(pAudioPin);
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pPin, pEncoder, MEDIATYPE_NULL));

    CComPtr<IKaAudioEnc> pSettings;
    CComPtr<IKaAudioEnc2> pSettings2;
    KM_TRY(Require(pEncoder, pSettings));
    KM_TRY(Require(pEncoder, pSettings2));
    KM_TRY(pSettings->SetEncodingFormat(profileWrapper.GetAudioEncFormat(0)));
    KM_TRY(pSettings2->SetBitrateMode(profileWrapper.GetAudioBitrateMode(0)));
    KM_TRY(pSettings->SetBitrate(BitrateOrDefault(profileWrapper)));
    KM_TRY(pSettings2->SetQuality(static_cast<FLOAT>(profileWrapper.GetAudioQuality(0))));
    KM_TRY(pSettings2->SetPass(passes == 2 ? 1 : 0));

    CComPtr<IPin> pEncoderPin;
    CComPtr<IEnumMediaTypes> pTypes;
    KM_TRY(FindFirstUnconnectedPinByMajorType(pEncoder, PINDIR_OUTPUT, MEDIATYPE_NULL, &pEncoderPin));
    KM_TRY(pEncoderPin->EnumMediaTypes(&pTypes));
    KM_TRY(AddFilterByCLSID(pGraph, KavoDigital::CLSID_KavoDigital_MP4Muxer, L"Kavo Digital MP4 Muxer", &pMuxer));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pEncoderPin, pMuxer, MEDIATYPE_NULL));
    return FindFirstUnconnectedPinByMajorType(pMuxer, PINDIR_OUTPUT, MEDIATYPE_NULL, ppNewPin);
}

// The one format that logs its failures.
class CKMTEncoderGraphFactoryAC3 : public CKMTEncoderGraphFactoryAudio
{
public:
    CKMTEncoderGraphFactoryAC3() : CKMTEncoderGraphFactoryAudio(KMT_PROFILETYPE_AUDIO_AC3) {}
    bool CanCreateEncoderGraph(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType,
                               CProfileWrapper&) override
    {
        return SUCCEEDED([&]() -> HRESULT {
            KM_CHECK_POINTER(pObjectInfo);
            KM_CHECK_CONDITION(::IsEqualString(wszProfileType, KMT_PROFILETYPE_AUDIO_AC3), E_INVALIDARG);
            return S_OK;
        }());
    }
    HRESULT CreateEncoderGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                               const wchar_t* wszProfileType, CProfileWrapper& profileWrapper, IGraphBuilder* pGraph,
                               PinList&, PinList& audioPinList, PinList&, IBaseFilter** ppSinkFilter) override
    {
        KM_TRACE_SCOPE();
        HRESULT hr = S_OK;
        KM_HRESULT_SCOPE(&hr);
        const Location location = Location::current();
        hr = Create(pOptions, pObjectInfo, wszProfileType, profileWrapper, pGraph, audioPinList, ppSinkFilter,
                    &location);
        return hr;
    }

private:
    HRESULT BuildGraph(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppNewPin, CProfileWrapper&) override
    {
        KM_CHECK_RETVAL(ppNewPin);
        KM_CHECK_POINTER(pGraph);
        KM_CHECK_POINTER(pAudioPin);
        KM_CHECK_CALL(BeginChain(pGraph, pAudioPin, ppNewPin));
        CComPtr<IBaseFilter> pEncoder;
        KM_CHECK_CALL(AddFilterByCLSID(pGraph, CLSID_KaAudioEnc, L"Kavo Audio Encoder", &pEncoder));
        KM_CHECK_CALL(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pAudioPin, pEncoder, MEDIATYPE_NULL));
        const CComQIPtr<IKaAudioEnc> pAudioEnc(pEncoder);
        if (!pAudioEnc)
        {
            KMRuntimeLogger::LogFailedCheck(L"pointer ", L"pAudioEnc", L" is null", Location::current());
            return E_UNEXPECTED;
        }
        constexpr KaAudioEncFormat KaAudioEncFormatAc3 = KaAudioEnc_AC3;
        KM_CHECK_CALL(pAudioEnc->SetEncodingFormat(KaAudioEncFormatAc3));
        KM_CHECK_CALL(FindFirstUnconnectedPinByMajorType(pEncoder, PINDIR_OUTPUT, MEDIATYPE_NULL, ppNewPin));
        return S_OK;
    }
};

class CKMTEncoderGraphFactoryAIFF : public CKMTEncoderGraphFactoryAudio
{
    AUDIO_FACTORY(CKMTEncoderGraphFactoryAIFF, KMT_PROFILETYPE_AUDIO_AIFF)
};

HRESULT CKMTEncoderGraphFactoryAIFF::BuildGraph(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppNewPin,
                                                CProfileWrapper&)
{
    KM_TRY(BeginChain(pGraph, pAudioPin, ppNewPin));
    CComPtr<IBaseFilter> pEncoder, pPackager;
    CComPtr<IKaAudioEnc> pSettings;
    CComPtr<IPin> pEncoderPin;
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_KaAudioEnc, L"Kavo Audio Encoder", &pEncoder));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pAudioPin, pEncoder, MEDIATYPE_NULL));
    KM_TRY(Require(pEncoder, pSettings));
    KM_TRY(pSettings->SetEncodingFormat(KaAudioEnc_AIFF));
    KM_TRY(FindFirstUnconnectedPinByMajorType(pEncoder, PINDIR_OUTPUT, MEDIATYPE_NULL, &pEncoderPin));
    KM_TRY(AddCustomFilter(pGraph, &IKMPCCustomFilterFactory::CreateAiffPackager, L"Kavo AIFF Packager", &pPackager));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pEncoderPin, pPackager, MEDIATYPE_NULL));
    return FindFirstUnconnectedPinByMajorType(pPackager, PINDIR_OUTPUT, MEDIATYPE_NULL, ppNewPin);
}

class CKMTEncoderGraphFactoryAPE : public CKMTEncoderGraphFactoryAudio
{
    AUDIO_FACTORY(CKMTEncoderGraphFactoryAPE, KMT_PROFILETYPE_AUDIO_APE)
    bool ClonesProfile() const override { return false; }
    HRESULT ValidateSettings(IKMTranscoderOptions*, IKMRTTObjectInfo*, IKMTranscoderProfile*) override { return S_OK; }
};

HRESULT CKMTEncoderGraphFactoryAPE::BuildGraph(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppNewPin,
                                               CProfileWrapper& profileWrapper)
{
    KM_TRY(BeginChain(pGraph, pAudioPin, ppNewPin));
    CComPtr<IBaseFilter> pEncoder;
    CComPtr<IKaApeEnc> pSettings;
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_KaApeEnc, L"Kavo APE Encoder", &pEncoder));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pAudioPin, pEncoder, MEDIATYPE_NULL));
    KM_TRY(pEncoder->QueryInterface(&pSettings));
    KM_TRY(pSettings->SetLevel(CompressionLevel(profileWrapper.GetCompressionLevel(0), 1)));
    return FindFirstUnconnectedPinByMajorType(pEncoder, PINDIR_OUTPUT, MEDIATYPE_NULL, ppNewPin);
}

class CKMTEncoderGraphFactoryFlac : public CKMTEncoderGraphFactoryAudio
{
    AUDIO_FACTORY(CKMTEncoderGraphFactoryFlac, KMT_PROFILETYPE_AUDIO_FLAC)
};

HRESULT CKMTEncoderGraphFactoryFlac::BuildGraph(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppNewPin,
                                                CProfileWrapper& profileWrapper)
{
    KM_TRY(BeginChain(pGraph, pAudioPin, ppNewPin));
    CComPtr<IBaseFilter> pEncoder;
    CComPtr<IKaAudioEncFlac> pFlacSettings;
    CComPtr<IKaAudioEnc> pSettings;
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_KaAudioEnc, L"Kavo Audio Encoder", &pEncoder));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pAudioPin, pEncoder, MEDIATYPE_NULL));
    KM_TRY(pEncoder->QueryInterface(&pFlacSettings));
    KM_TRY(pFlacSettings->SetLevel(CompressionLevel(profileWrapper.GetCompressionLevel(0), 0)));
    KM_TRY(pEncoder->QueryInterface(&pSettings));
    KM_TRY(pSettings->SetEncodingFormat(KaAudioEnc_FLAC));
    return FindFirstUnconnectedPinByMajorType(pEncoder, PINDIR_OUTPUT, MEDIATYPE_NULL, ppNewPin);
}

class CKMTEncoderGraphFactoryMp3 : public CKMTEncoderGraphFactoryAudio
{
    AUDIO_FACTORY(CKMTEncoderGraphFactoryMp3, KMT_PROFILETYPE_AUDIO_MP3)
};

HRESULT CKMTEncoderGraphFactoryMp3::BuildGraph(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppNewPin,
                                               CProfileWrapper& profileWrapper)
{
    KM_TRY(BeginChain(pGraph, pAudioPin, ppNewPin));
    const double quality = profileWrapper.GetAudioQuality(0);
    CComBSTR bstrEncoding;
    profileWrapper.GetAudioEncoding(&bstrEncoding, 0);
    const KaAudioEncFormat format = Dictionary::CKMTDictionary<KaAudioEncFormat>::Lookup(bstrEncoding);
    KoEncBitrateMode mode = KoEncBitrate_Constant;
    profileWrapper.GetAudioBitrateMode(&mode, 0);

    CComPtr<IBaseFilter> pEncoder;
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_KaAudioEnc, L"Kavo Audio Encoder", &pEncoder));
    const CComPtr<IPin> pPin = InsertAudioQueue(pGraph, pAudioPin);
    CComPtr<IKaAudioEnc> pSettings;
    CComPtr<IKaAudioEnc2> pSettings2;
    CComPtr<IKaAudioEncMp3> pMp3Settings;
    KM_TRY(pEncoder->QueryInterface(&pSettings));
    KM_TRY(pSettings->SetEncodingFormat(format));
    KM_TRY(pSettings->SetBitrate(BitrateOrDefault(profileWrapper)));
    KM_TRY(pEncoder->QueryInterface(&pSettings2));
    KM_TRY(pSettings2->SetBitrateMode(mode));
    KM_TRY(pSettings2->SetQuality(quality == 0 ? -1.0F : static_cast<FLOAT>(quality)));
    KM_TRY(pEncoder->QueryInterface(&pMp3Settings));
    KM_TRY(pMp3Settings->SetPlain(format == KaAudioEnc_MP3Pro ? 0 : 1));
    if (mode == KoEncBitrate_Variable)
    {
        CComPtr<IKaAudioEncVbr> pVbrSettings;
        KM_TRY(pEncoder->QueryInterface(&pVbrSettings));
        KM_TRY(pVbrSettings->SetVbrQuality(static_cast<FLOAT>(profileWrapper.GetVbrQuality(0))));
    }
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pPin, pEncoder, MEDIATYPE_NULL));
    return FindFirstPinByMajorType(pEncoder, PINDIR_OUTPUT, MEDIATYPE_NULL, ppNewPin);
}

class CKMTEncoderGraphFactoryOGGVorbis : public CKMTEncoderGraphFactoryAudio
{
    AUDIO_FACTORY(CKMTEncoderGraphFactoryOGGVorbis, KMT_PROFILETYPE_AUDIO_OGG_VORBIS)
};

HRESULT CKMTEncoderGraphFactoryOGGVorbis::BuildGraph(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppNewPin,
                                                     CProfileWrapper& profileWrapper)
{
    KM_TRY(BeginChain(pGraph, pAudioPin, ppNewPin));
    CComPtr<IBaseFilter> pEncoder;
    CComPtr<IKaAudioEnc> pSettings;
    CComPtr<IKaAudioEnc2> pSettings2;
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_KaAudioEnc, L"Kavo Audio Encoder", &pEncoder));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pAudioPin, pEncoder, MEDIATYPE_NULL));
    KM_TRY(Require(pEncoder, pSettings));
    KM_TRY(Require(pEncoder, pSettings2));
    KM_TRY(pSettings->SetEncodingFormat(KaAudioEnc_Vorbis));
    KM_TRY(pSettings2->SetBitrateMode(profileWrapper.GetAudioBitrateMode(0)));
    KM_TRY(pSettings->SetBitrate(BitrateOrDefault(profileWrapper)));
    KM_TRY(pSettings2->SetQuality(static_cast<FLOAT>(profileWrapper.GetAudioQuality(0))));
    return FindFirstUnconnectedPinByMajorType(pEncoder, PINDIR_OUTPUT, MEDIATYPE_NULL, ppNewPin);
}

class CKMTEncoderGraphFactoryWave : public CKMTEncoderGraphFactoryAudio
{
    AUDIO_FACTORY(CKMTEncoderGraphFactoryWave, KMT_PROFILETYPE_AUDIO_WAVE)
    bool CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo*, const wchar_t*, IKMTranscoderProfile*) override
    {
        return true;
    }
};

HRESULT CKMTEncoderGraphFactoryWave::BuildGraph(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppNewPin,
                                                CProfileWrapper&)
{
    return GraphBuilders::BuildEncoderGraphWave(pGraph, pAudioPin, ppNewPin);
}
} // namespace

#define AUDIO_FACTORY_MAKER(Format)                                                                                    \
    std::unique_ptr<IKMTEncoderGraphFactory> GraphBuilders::CreateEncoderGraphFactory##Format()                        \
    {                                                                                                                  \
        return std::make_unique<CKMTEncoderGraphFactory##Format>();                                                    \
    }
AUDIO_FACTORY_MAKER(AAC)
AUDIO_FACTORY_MAKER(AC3)
AUDIO_FACTORY_MAKER(AIFF)
AUDIO_FACTORY_MAKER(APE)
AUDIO_FACTORY_MAKER(Flac)
AUDIO_FACTORY_MAKER(Mp3)
AUDIO_FACTORY_MAKER(OGGVorbis)
AUDIO_FACTORY_MAKER(Wave)
