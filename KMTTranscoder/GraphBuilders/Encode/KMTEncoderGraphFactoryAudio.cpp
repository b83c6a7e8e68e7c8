// The encoder parts of the audio formats: a row for each, and one class that builds what the row says.
//
// All take the first audio pin. The chain ends in the custom file writer, unless the encoder writes the file itself.
#include "Helper/FilterBlocker.h"
#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoEncoder.h>

#include <optional>

using namespace DirectShowHelper;
using GraphBuilders::AddCustomFilter;
using KMRuntimeLogger::Location;

// Where failures are logged. Most formats log none and have no such place: the checks then only give the result.
using Failures = std::optional<Location>;
namespace KMRuntimeLogger
{
// Lets the check macros take a place that may be empty. Without one the result just passes
// through; with one, *failures is a plain Location and so picks the logger's own overload instead
// of calling this one again.
static HRESULT CheckCall(HRESULT hr, const wchar_t* text, const Failures& failures) noexcept
{
    return failures ? CheckCall(hr, text, *failures) : hr;
}
static void LogFailedCheck(const wchar_t* before, const wchar_t* text, const wchar_t* after,
                           const Failures& failures) noexcept
{
    if (failures)
        LogFailedCheck(before, text, after, *failures);
}
} // namespace KMRuntimeLogger

namespace
{
// --------------------------------------------------------------------------------------------------- encoder settings
constexpr LONG DefaultBitrate = 128000;

// Keeps rates below 1 from reaching the encoder: 0 and -1 become 128000, while 64000 stays.
LONG BitrateOrDefault(const CProfileWrapper& profileWrapper)
{
    const LONG bitrate = profileWrapper.GetAudioBitrate(0);
    return bitrate < 1 ? DefaultBitrate : bitrate;
}

// 0 to 4 for a level between 0 and 1; other values, and none, give the fallback.
LONG CompressionLevel(double level, LONG fallback)
{
    // The index of the first limit that isn't below the level is the result. 0.5 passes 0.2 and
    // 0.4 and stops at 0.6, which gives 2; 0.4 itself still gives 1. A level of 1.5 is above them
    // all and gives the fallback, as does NaN because its comparisons fail.
    constexpr double limits[] = {0.2, 0.4, 0.6, 0.8, 1.0};
    for (LONG i = 0; i < static_cast<LONG>(std::size(limits)); ++i)
        if (level <= limits[i])
            return i;
    return fallback;
}

// The interface of an encoder that a chain can't do without.
template <class T> HRESULT Require(IBaseFilter* pEncoder, CComPtr<T>& pInterface)
{
    // The error of QueryInterface is replaced by E_POINTER, so callers don't see E_NOINTERFACE.
    return SUCCEEDED(pEncoder->QueryInterface(&pInterface)) ? S_OK : E_POINTER;
}

// Shared by AAC and Vorbis. Both interfaces are fetched before the first setting, so an encoder
// that lacks one is left untouched.
HRESULT SetFormatAndQuality(IBaseFilter* pEncoder, const CProfileWrapper& profileWrapper, KaAudioEncFormat format)
{
    CComPtr<IKaAudioEnc> pSettings;
    CComPtr<IKaAudioEnc2> pSettings2;
    KM_TRY(Require(pEncoder, pSettings));
    KM_TRY(Require(pEncoder, pSettings2));
    KM_TRY(pSettings->SetEncodingFormat(format));
    KM_TRY(pSettings2->SetBitrateMode(profileWrapper.GetAudioBitrateMode(0)));
    KM_TRY(pSettings->SetBitrate(BitrateOrDefault(profileWrapper)));
    return pSettings2->SetQuality(static_cast<FLOAT>(profileWrapper.GetAudioQuality(0)));
}

HRESULT SetUpAac(const CComPtr<IBaseFilter>& pEncoder, const CProfileWrapper& profileWrapper, const Failures&)
{
    KM_TRY(SetFormatAndQuality(pEncoder, profileWrapper, profileWrapper.GetAudioEncFormat(0)));
    // SetFormatAndQuality has already required IKaAudioEnc2, so the query here needs no check of
    // its own. The encoder's pass is 0 unless the profile is in pass 2, which becomes 1.
    return CComQIPtr<IKaAudioEnc2>(pEncoder)->SetPass(profileWrapper.GetEncodingPass() == 2 ? 1 : 0);
}

// Sets just the format: bitrate and quality of the profile aren't read for AC3, unlike for AAC and
// Vorbis.
HRESULT SetUpAc3(const CComPtr<IBaseFilter>& pEncoder, const CProfileWrapper&, const Failures& failures)
{
    const CComQIPtr<IKaAudioEnc> pAudioEnc(pEncoder);
    KM_REFUSE_UNLESS(failures, pAudioEnc, E_UNEXPECTED, L"pointer ", L"pAudioEnc", L" is null");
    constexpr KaAudioEncFormat KaAudioEncFormatAc3 = KaAudioEnc_AC3;
    KM_CHECK_CALL_AT(failures, pAudioEnc->SetEncodingFormat(KaAudioEncFormatAc3));
    return S_OK;
}

HRESULT SetUpAiff(const CComPtr<IBaseFilter>& pEncoder, const CProfileWrapper&, const Failures&)
{
    CComPtr<IKaAudioEnc> pSettings;
    KM_TRY(Require(pEncoder, pSettings));
    return pSettings->SetEncodingFormat(KaAudioEnc_AIFF);
}

HRESULT SetUpApe(const CComPtr<IBaseFilter>& pEncoder, const CProfileWrapper& profileWrapper, const Failures&)
{
    CComPtr<IKaApeEnc> pSettings;
    KM_TRY(pEncoder->QueryInterface(&pSettings));
    // A compression level above 1 gives level 1 here, where FLAC falls back to 0. One of 0.5 gives
    // 2 for both.
    return pSettings->SetLevel(CompressionLevel(profileWrapper.GetCompressionLevel(0), 1));
}

HRESULT SetUpFlac(const CComPtr<IBaseFilter>& pEncoder, const CProfileWrapper& profileWrapper, const Failures&)
{
    CComPtr<IKaAudioEncFlac> pFlacSettings;
    CComPtr<IKaAudioEnc> pSettings;
    KM_TRY(pEncoder->QueryInterface(&pFlacSettings));
    KM_TRY(pFlacSettings->SetLevel(CompressionLevel(profileWrapper.GetCompressionLevel(0), 0)));
    KM_TRY(pEncoder->QueryInterface(&pSettings));
    return pSettings->SetEncodingFormat(KaAudioEnc_FLAC);
}

HRESULT SetUpMp3(const CComPtr<IBaseFilter>& pEncoder, const CProfileWrapper& profileWrapper, const Failures&)
{
    const double quality = profileWrapper.GetAudioQuality(0);
    CComBSTR bstrEncoding;
    profileWrapper.GetAudioEncoding(&bstrEncoding, 0);
    const KaAudioEncFormat format = Dictionary::CKMTDictionary<KaAudioEncFormat>::Lookup(bstrEncoding);
    // Counts when the getter below leaves the mode untouched, as its result isn't checked.
    KoEncBitrateMode mode = KoEncBitrate_Constant;
    profileWrapper.GetAudioBitrateMode(&mode, 0);

    CComPtr<IKaAudioEnc> pSettings;
    CComPtr<IKaAudioEnc2> pSettings2;
    CComPtr<IKaAudioEncMp3> pMp3Settings;
    KM_TRY(pEncoder->QueryInterface(&pSettings));
    KM_TRY(pSettings->SetEncodingFormat(format));
    KM_TRY(pSettings->SetBitrate(BitrateOrDefault(profileWrapper)));
    KM_TRY(pEncoder->QueryInterface(&pSettings2));
    KM_TRY(pSettings2->SetBitrateMode(mode));
    // A quality of 0 doesn't go to the encoder as such but as -1; other values are passed on as
    // they are.
    KM_TRY(pSettings2->SetQuality(quality == 0 ? -1.0F : static_cast<FLOAT>(quality)));
    KM_TRY(pEncoder->QueryInterface(&pMp3Settings));
    KM_TRY(pMp3Settings->SetPlain(format == KaAudioEnc_MP3Pro ? 0 : 1));
    // The VBR interface is asked for just in variable mode, so an encoder without it can still
    // work in the other modes.
    if (mode != KoEncBitrate_Variable)
        return S_OK;
    CComPtr<IKaAudioEncVbr> pVbrSettings;
    KM_TRY(pEncoder->QueryInterface(&pVbrSettings));
    return pVbrSettings->SetVbrQuality(static_cast<FLOAT>(profileWrapper.GetVbrQuality(0)));
}

// 1 is the best level. Qualities outside 0 to 1 give level 3.
LONG QualityLevel(double quality)
{
    // The scale runs against the quality: 0.2 gives 4, 0.6 passes 0.25 and 0.5 and gives 2, and
    // 1.0 gives 1. A limit belongs to the range below it, so 0.5 is still 3.
    return quality <= 0.25 ? 4 : quality <= 0.5 ? 3 : quality <= 0.75 ? 2 : quality <= 1.0 ? 1 : 3;
}

HRESULT SetUpMp3Hd(const CComPtr<IBaseFilter>& pEncoder, const CProfileWrapper& profileWrapper,
                   const Failures& failures)
{
    CComPtr<IKaMP3HDEnc> pKaMP3HDEnc;
    KM_CHECK_CALL_AT(failures, pEncoder.QueryInterface(&pKaMP3HDEnc));
    const LONG eBitrateMode = profileWrapper.GetMp3HdBitrateMode(0);
    KM_CHECK_CALL_AT(failures, pKaMP3HDEnc->SetBitrateMode(eBitrateMode));
    // Mode 1 is steered by a quality level, the others by bitrate, and just the one that counts is
    // set. The bitrate goes in as the profile has it, without the default of BitrateOrDefault.
    if (eBitrateMode == 1)
    {
        const LONG eLevel = QualityLevel(profileWrapper.GetVbrQuality(0));
        KM_CHECK_CALL_AT(failures, pKaMP3HDEnc->SetQualityLevel(eLevel));
    }
    else
        KM_CHECK_CALL_AT(failures, pKaMP3HDEnc->SetBitrate(profileWrapper.GetAudioBitrate()));
    return S_OK;
}

HRESULT SetUpVorbis(const CComPtr<IBaseFilter>& pEncoder, const CProfileWrapper& profileWrapper, const Failures&)
{
    return SetFormatAndQuality(pEncoder, profileWrapper, KaAudioEnc_Vorbis);
}

// ------------------------------------------------------------------------------------------------- the chains' filters
HRESULT AddAudioEncoder(IGraphBuilder* pGraph, CComPtr<IBaseFilter>& pEncoder, const Failures& failures)
{
    // The same filter serves several formats; it becomes an AAC, MP3 or other encoder through the
    // format that the row's setUp sets.
    KM_CHECK_CALL_AT(failures, AddFilterByCLSID(pGraph, CLSID_KaAudioEnc, L"Kavo Audio Encoder", &pEncoder));
    return S_OK;
}

HRESULT AddApeEncoder(IGraphBuilder* pGraph, CComPtr<IBaseFilter>& pEncoder, const Failures&)
{
    return AddFilterByCLSID(pGraph, CLSID_KaApeEnc, L"Kavo APE Encoder", &pEncoder);
}

HRESULT AddMp3HdEncoder(IGraphBuilder* pGraph, CComPtr<IBaseFilter>& pEncoder, const Failures& failures)
{
    KM_CHECK_CALL_AT(failures,
                     DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaMP3HDEnc, L"Kavo Audio Encoder", &pEncoder));
    return S_OK;
}

// The pin behind a queue that lets encoding run beside the work in front of it; without one the pin itself.
CComPtr<IPin> InsertAudioQueue(IGraphBuilder* pGraph, IPin* pAudioPin, const Failures& failures)
{
    CComPtr<IBaseFilter> pAudioQueue;
    CComPtr<IPin> pNewOutputPin;
    // A failed step ends the lambda and not the function, so the failure may be logged but doesn't
    // stop the chain.
    const HRESULT hr = [&]() -> HRESULT {
        KM_CHECK_CALL_AT(failures, DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaAudioQueue, L"Kavo Audio Queue",
                                                                      &pAudioQueue));
        KM_CHECK_CALL_AT(failures, DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(
                                       pGraph, pAudioPin, pAudioQueue, MEDIATYPE_NULL));
        KM_CHECK_CALL_AT(failures, DirectShowHelper::FindFirstPinByMajorType(pAudioQueue, PINDIR_OUTPUT, MEDIATYPE_NULL,
                                                                             &pNewOutputPin));
        return S_OK;
    }();
    return SUCCEEDED(hr) ? pNewOutputPin : CComPtr<IPin>(pAudioPin);
}

HRESULT AddMp4Muxer(IGraphBuilder* pGraph, IPin* pEncoderPin, IPin** ppNewPin)
{
    CComPtr<IEnumMediaTypes> pTypes;
    CComPtr<IBaseFilter> pMuxer;
    KM_TRY(pEncoderPin->EnumMediaTypes(&pTypes));
    KM_TRY(AddFilterByCLSID(pGraph, KavoDigital::CLSID_KavoDigital_MP4Muxer, L"Kavo Digital MP4 Muxer", &pMuxer));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pEncoderPin, pMuxer, MEDIATYPE_NULL));
    return FindFirstUnconnectedPinByMajorType(pMuxer, PINDIR_OUTPUT, MEDIATYPE_NULL, ppNewPin);
}

HRESULT AddAiffPackager(IGraphBuilder* pGraph, IPin* pEncoderPin, IPin** ppNewPin)
{
    CComPtr<IBaseFilter> pPackager;
    KM_TRY(AddCustomFilter(pGraph, &IKMPCCustomFilterFactory::CreateAiffPackager, L"Kavo AIFF Packager", &pPackager));
    // The MP4 muxer is connected directly, so its encoder must offer a type it takes. This
    // connection isn't a direct one, and the graph may add filters between encoder and packager.
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pEncoderPin, pPackager, MEDIATYPE_NULL));
    return FindFirstUnconnectedPinByMajorType(pPackager, PINDIR_OUTPUT, MEDIATYPE_NULL, ppNewPin);
}

// ------------------------------------------------------------------------------------------------------------- formats
enum class Queue // in front of the encoder
{
    None,
    InOnePass,
    Always,
};

using AddEncoderFunction = HRESULT(IGraphBuilder* pGraph, CComPtr<IBaseFilter>& pEncoder, const Failures& failures);
using SetUpFunction = HRESULT(const CComPtr<IBaseFilter>& pEncoder, const CProfileWrapper& profileWrapper,
                              const Failures& failures);
using AddMuxerFunction = HRESULT(IGraphBuilder* pGraph, IPin* pPin, IPin** ppNewPin);

// CKMTEncoderGraphFactoryAudio relies on two rules that it doesn't test: an encoder comes with a
// setUp, and a row without an encoder has an addMuxer. The defaults describe the common encoder,
// connected directly and followed by the file writer.
struct SoundFormat
{
    // Both the key of the factory and the profile type it answers to, so two rows must not share
    // one.
    const wchar_t* wszKey;
    const wchar_t* wszClass; // in the log

    // The encoder; null where the muxer takes the sound as it is.
    AddEncoderFunction* addEncoder = AddAudioEncoder;
    SetUpFunction* setUp = nullptr;
    bool isSetUpFirst = false; // before it is connected; the graph may then put a converter in front of it
    Queue queue = Queue::None;
    // The encoder is then the sink: no output pin is looked for, addMuxer isn't used and the
    // profile isn't copied.
    bool writesFile = false;
    AddMuxerFunction* addMuxer = nullptr;

    bool fitsProfile = true; // the job goes on with a copy of a typed profile that fits the item
    bool takesAnyProfile = false;
    HRESULT foreignType = E_INVALIDARG; // what checking a profile of another type gives
    bool logsFailures = false;
};
// What a row leaves out keeps the default of SoundFormat. FLAC, for one, gets the common encoder
// without queue or muxer, and its profile is fitted. WAVE is the one row without an encoder, so
// its muxer takes the audio pin. The factories keep references to the rows, which last as long as
// the program.
constexpr SoundFormat Formats[] = {
    {.wszKey = KMT_PROFILETYPE_AUDIO_AAC,
     .wszClass = L"CKMTEncoderGraphFactoryAAC",
     .setUp = SetUpAac,
     .queue = Queue::InOnePass,
     .addMuxer = AddMp4Muxer},
    {.wszKey = KMT_PROFILETYPE_AUDIO_AC3,
     .wszClass = L"CKMTEncoderGraphFactoryAC3",
     .setUp = SetUpAc3,
     .logsFailures = true},
    {.wszKey = KMT_PROFILETYPE_AUDIO_AIFF,
     .wszClass = L"CKMTEncoderGraphFactoryAIFF",
     .setUp = SetUpAiff,
     .addMuxer = AddAiffPackager},
    {.wszKey = KMT_PROFILETYPE_AUDIO_APE,
     .wszClass = L"CKMTEncoderGraphFactoryAPE",
     .addEncoder = AddApeEncoder,
     .setUp = SetUpApe,
     .fitsProfile = false},
    {.wszKey = KMT_PROFILETYPE_AUDIO_FLAC, .wszClass = L"CKMTEncoderGraphFactoryFlac", .setUp = SetUpFlac},
    {.wszKey = KMT_PROFILETYPE_AUDIO_MP3,
     .wszClass = L"CKMTEncoderGraphFactoryMp3",
     .setUp = SetUpMp3,
     .isSetUpFirst = true,
     .queue = Queue::Always},
    {.wszKey = KMT_PROFILETYPE_AUDIO_MP3HD,
     .wszClass = L"CKMTEncoderGraphFactoryMp3Hd",
     .addEncoder = AddMp3HdEncoder,
     .setUp = SetUpMp3Hd,
     .isSetUpFirst = true,
     .queue = Queue::Always,
     .writesFile = true,
     .fitsProfile = false,
     .foreignType = E_FAIL},
    {.wszKey = KMT_PROFILETYPE_AUDIO_OGG_VORBIS, .wszClass = L"CKMTEncoderGraphFactoryOGGVorbis", .setUp = SetUpVorbis},
    {.wszKey = KMT_PROFILETYPE_AUDIO_WAVE,
     .wszClass = L"CKMTEncoderGraphFactoryWave",
     .addEncoder = nullptr,
     .addMuxer = GraphBuilders::BuildEncoderGraphWave,
     .takesAnyProfile = true},
};

// One object stands for one row. CreateEncoderGraph goes one of two ways: an encoder that writes
// the file is built by CreateSink, the other chains by BuildGraph, with the custom file writer
// behind them. Both ways use AddEncoder where the row has an encoder. The class keeps nothing of a
// job; what varies comes in with the task.
class CKMTEncoderGraphFactoryAudio : public CKMTEncoderGraphFactoryBase
{
public:
    explicit CKMTEncoderGraphFactoryAudio(const SoundFormat& format)
        : CKMTEncoderGraphFactoryBase(format.wszKey, ProfileHelperKind_AudioOnly), m_format(format)
    {
    }
    // Looks at the object info and the profile type alone; pins and graph are first checked when
    // the graph is built.
    bool CanCreateEncoderGraph(const GraphTask& task) override
    {
        const Failures failures = FailuresAt(Location::current());
        const auto& pObjectInfo = task.pObjectInfo;
        return SUCCEEDED([&]() -> HRESULT {
            KM_CHECK_POINTER_AT(failures, pObjectInfo);
            return CheckType(task.wszProfileType, failures);
        }());
    }
    HRESULT CreateEncoderGraph(const GraphTask& task, const GraphPins& pins, IBaseFilter** ppSinkFilter) override
    {
        // profileWrapper belongs to the caller, so replacing its profile further down is seen
        // outside this call as well.
        const auto& [pOptions, pObjectInfo, wszProfileType, profileWrapper, pGraph] = task;
        const PinList& audioPinList = pins.audio;
        const Location location = Location::current().Of(m_format.wszClass);
        const Failures failures = FailuresAt(location);
        KM_TRACE_SCOPE(location);
        // Declared before the scope, which holds its address and is destroyed first. Assigning the
        // lambda's result to hr brings the early returns in there too.
        HRESULT hr = S_OK;
        std::optional<KMRuntimeLogger::CRuntimeLoggerHResultScope> hresultScope;
        if (failures)
            hresultScope.emplace(&hr, L"", KMRuntimeLogger::Severity::Error, *failures);
        hr = [&]() -> HRESULT {
            KM_CHECK_POINTER_AT(failures, pObjectInfo);
            KM_CHECK_POINTER_AT(failures, pGraph);
            KM_CHECK_CONDITION_AT(failures, audioPinList.size() > 0, E_INVALIDARG);
            KM_TRY(CheckType(wszProfileType, failures));
            const CComPtr<IPin> pAudioPin = audioPinList.front();
            // The location turns into a filled Failures here, so this chain logs its failures
            // although the MP3HD row has logsFailures off. It also leaves before the profile is
            // copied.
            if (m_format.writesFile)
                return CreateSink(pGraph, pAudioPin, profileWrapper, ppSinkFilter, location);
            if (m_format.fitsProfile && profileWrapper.GetOldProfile())
            {
                // The client's profile stays as it is.
                CComPtr<IKMTranscoderProfile> pProfileNew;
                KM_CHECK_CALL_AT(failures, profileWrapper.GetOldProfile()->CloneProfile(&pProfileNew));
                // BuildGraph reads its settings through the wrapper, so the copy has to be in
                // there and fitted before the chain is built. A copy that can't be made to fit
                // ends the job.
                profileWrapper.SetOldProfile(pProfileNew);
                KM_CHECK_CALL_AT(failures, ValidateProfile(pOptions, pObjectInfo, wszProfileType, pProfileNew));
            }
            CComPtr<IPin> pAPin;
            CComPtr<IBaseFilter> pCustomFileWriter;
            KM_CHECK_CALL_AT(failures, BuildGraph(pGraph, pAudioPin, &pAPin, profileWrapper));
            KM_TRY(KMRuntimeLogger::CheckCall(
                AddCustomFilter(pGraph, &IKMPCCustomFilterFactory::CreateCustomFileWriterFilter, L"Custom File Writer",
                                &pCustomFileWriter),
                L"pFilterFactory.CoCreateInstance(__uuidof(KMPCCustomFilterFactory))", failures));
            KM_CHECK_CALL_AT(failures, DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorTypeDirect(
                                           pGraph, pAPin, pCustomFileWriter, MEDIATYPE_NULL));
            // Handed out after the last step that can fail, so ppSinkFilter gets no filter from an
            // unfinished chain.
            KM_CHECK_CALL_AT(failures, pCustomFileWriter.CopyTo(ppSinkFilter));
            return S_OK;
        }();
        return hr;
    }
    bool CanValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) override
    {
        // WAVE says yes without looking at the arguments, null pointers included.
        return m_format.takesAnyProfile ||
               CKMTEncoderGraphFactoryBase::CanValidateProfile(pOptions, pObjectInfo, wszProfileType, pProfile);
    }
    HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) override
    {
        // Null pointers skip the type check and go to the base class, so its answer for them comes
        // before foreignType, which is E_FAIL for MP3HD and E_INVALIDARG for the others.
        return pObjectInfo && pProfile && !IsMyType(wszProfileType)
                   ? m_format.foreignType
                   : CKMTEncoderGraphFactoryBase::ValidateProfile(pOptions, pObjectInfo, wszProfileType, pProfile);
    }

private:
    HRESULT ValidateSettings(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                             IKMTranscoderProfile* pProfile) override
    {
        // APE and MP3HD accept the settings as they are, and nothing in the profile is changed.
        return m_format.fitsProfile ? CKMTEncoderGraphFactoryBase::ValidateSettings(pOptions, pObjectInfo, pProfile)
                                    : S_OK;
    }

    Failures FailuresAt(const Location& location) const
    {
        return m_format.logsFailures ? Failures(location.Of(m_format.wszClass)) : std::nullopt;
    }
    HRESULT CheckType(const wchar_t* wszProfileType, const Failures& failures) const
    {
        // The text can name AC3 because its row alone has logsFailures on; for the other formats a
        // mismatch gives just E_INVALIDARG.
        KM_REFUSE_UNLESS(failures, IsMyType(wszProfileType), E_INVALIDARG, L"",
                         L"::IsEqualString(wszProfileType, KMT_PROFILETYPE_AUDIO_AC3)", L" is false");
        return S_OK;
    }

    // Appends the format's chain to the pin.
    HRESULT BuildGraph(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppNewPin, CProfileWrapper& profileWrapper) const
    {
        const Failures failures = FailuresAt(Location::current());
        KM_CHECK_POINTER_AT(failures, pAudioPin);
        if (!m_format.addEncoder)
            return m_format.addMuxer(pGraph, pAudioPin, ppNewPin);
        CComPtr<IBaseFilter> pEncoder;
        KM_TRY(AddEncoder(pGraph, pAudioPin, profileWrapper, pEncoder, failures));
        KM_CHECK_CALL_AT(failures,
                         FindFirstUnconnectedPinByMajorType(pEncoder, PINDIR_OUTPUT, MEDIATYPE_NULL, ppNewPin));
        if (!m_format.addMuxer)
            return S_OK;
        CComPtr<IPin> pEncoderPin;
        // Takes over the encoder pin's reference without adding one and clears the out parameter,
        // so a failing muxer doesn't leave the encoder's pin behind in it.
        pEncoderPin.Attach(std::exchange(*ppNewPin, nullptr));
        return m_format.addMuxer(pGraph, pEncoderPin, ppNewPin);
    }
    // The chain of an encoder that writes the file.
    HRESULT CreateSink(IGraphBuilder* pGraph, IPin* pAudioPin, CProfileWrapper& profileWrapper,
                       IBaseFilter** ppSinkFilter, const Failures& failures) const
    {
        CComPtr<IBaseFilter> pEncoder;
        KM_TRY(AddEncoder(pGraph, pAudioPin, profileWrapper, pEncoder, failures));
        KM_CHECK_CALL_AT(failures, pEncoder.CopyTo(ppSinkFilter));
        return S_OK;
    }
    HRESULT AddEncoder(IGraphBuilder* pGraph, IPin* pAudioPin, const CProfileWrapper& profileWrapper,
                       CComPtr<IBaseFilter>& pEncoder, const Failures& failures) const
    {
        // Nothing is connected through the ACM wrapper.
        CComPtr<CKMDirectShowFilterBlocker> pBlocker;
        // Must be attached before the first connection, which may already be the one to the queue.
        KM_TRY(CKMDirectShowFilterBlocker::CreateFilterBlocker(&pBlocker));
        KM_TRY(pBlocker->AddFilter(CLSID_ACMWrapper));
        KM_TRY(pBlocker->AttachToGraph(pGraph));

        KM_TRY(m_format.addEncoder(pGraph, pEncoder, failures));
        // The two orders differ in more than timing. A row like MP3 is set up and then connected
        // with converters allowed; one like AAC is connected directly and set up afterwards.
        if (m_format.isSetUpFirst)
            KM_TRY(m_format.setUp(pEncoder, profileWrapper, failures));
        CComPtr<IPin> pNewOutputPin = pAudioPin;
        // InOnePass needs the pass to be exactly 1. AAC in pass 2 is therefore connected straight
        // to the audio pin, while MP3 and MP3HD try for a queue in any pass.
        if (m_format.queue == Queue::Always ||
            (m_format.queue == Queue::InOnePass && profileWrapper.GetEncodingPass() == 1))
            pNewOutputPin = InsertAudioQueue(pGraph, pAudioPin, failures);
        if (m_format.isSetUpFirst)
        {
            KM_CHECK_CALL_AT(failures, DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(
                                           pGraph, pNewOutputPin, pEncoder, MEDIATYPE_NULL));
            return S_OK;
        }
        KM_TRY(KMRuntimeLogger::CheckCall(
            ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pNewOutputPin, pEncoder, MEDIATYPE_NULL),
            L"ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pAudioPin, pEncoder, MEDIATYPE_NULL)",
            failures));
        return m_format.setUp(pEncoder, profileWrapper, failures);
    }

    const SoundFormat& m_format;
};
} // namespace

GraphBuilders::EncoderGraphFactories GraphBuilders::CreateEncoderGraphFactoriesAudio()
{
    EncoderGraphFactories factories;
    // emplace ignores a key that is already there, so a second row with the same key would be
    // dropped silently. The factory refers to the row, which is why the loop must not copy it: a
    // copy would be gone after its round.
    for (const SoundFormat& format : Formats)
        factories.emplace(format.wszKey, std::make_unique<CKMTEncoderGraphFactoryAudio>(format));
    return factories;
}
