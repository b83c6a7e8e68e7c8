// The encoder part of FLV files and streams with H.263 and MP3.
#include "KMTTranscoder/GraphBuilders/Encode/RealtimeEncoding.h"
#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"
#include "KMTTranscoder/GraphBuilders/SourceInfo.h"
#include "Runtime/KMCFPropertyAccessor.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoEncoder.h>

#include <tuple>

using namespace DirectShowHelper;
using namespace GraphBuilders;

namespace
{
// The way round for pictures the encoder does not take directly: pin, converter, encoder. The
// converter is set to YV12 before its output is connected, so that the encoder is met with that
// format.
HRESULT ConnectThroughConverter(IGraphBuilder* pGraph, IPin* pPin, IBaseFilter* pEncoder)
{
    CComPtr<IBaseFilter> pConverter;
    CComPtr<IKaColorspace> pColorSpace;
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_KaColorspace, L"Kavo Colorspace Converter", &pConverter));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pPin, pConverter, MEDIATYPE_NULL));
    KM_TRY(pConverter.QueryInterface(&pColorSpace));
    KM_TRY(SetToYV12(pColorSpace, KMRuntimeLogger::Location::current()));
    return ConnectFirstUnconnectedPinsByMajorType(pGraph, pConverter, MEDIATYPE_NULL, pEncoder, MEDIATYPE_NULL);
}

// Collects the settings in a parameter set and hands them to the encoder in one call at the end.
// If one of them can't be stored, the encoder is not touched.
HRESULT ConfigurePictureEncoder(IBaseFilter* pEncoder, LONG bitrate)
{
    constexpr char encoderGroup[] = "mpeg4enc";
    struct
    {
        // The group may be null, as it is for rate_control. The variant types are spelled out
        // because an int alone would become VT_I4 instead of VT_INT.
        const char *key, *group;
        CComVariant value;
    } settings[] = {
        {"mpeg4.sorensonh263", encoderGroup, CComVariant(1, VT_INT)},
        {"mpeg4.shortheader", encoderGroup, CComVariant(1, VT_INT)},
        {"video.bitrate", encoderGroup, CComVariant(static_cast<unsigned>(bitrate), VT_UI4)},
        {"rate_control", nullptr, CComVariant(0, VT_INT)},
    };
    // The query leaves a null pointer if the encoder lacks the interface, which is reported as
    // E_POINTER.
    const CComQIPtr<IObjectParamSet> pObject(pEncoder);
    if (!pObject)
        return E_POINTER;
    CComPtr<IParamSet> pParamSet;
    KM_TRY(pParamSet.CoCreateInstance(KavoDigital::CLSID_KavoDigital_ParamSet));
    for (auto& setting : settings)
        KM_TRY(pParamSet->SetValue(setting.key, &setting.value, setting.group));
    return pObject->SetParamSet(pParamSet, encoderGroup);
}

HRESULT BuildVideoBranch(IGraphBuilder* pGraph, IPin* pPin, LONG bitrate, IBaseFilter* pMuxer)
{
    CComPtr<IBaseFilter> pEncoder;
    KM_TRY(AddFilterByCLSID(pGraph, KavoDigital::CLSID_KavoDigital_MPEG4Enc, L"MPEG4 Encoder", &pEncoder));
    // A failure here is expected for some formats and does not end the build. It only brings in
    // the converter, and the branch fails if that way fails too.
    if (FAILED(ConnectPinToFirstUnconnectedPinByMajorType(pGraph, pPin, pEncoder, MEDIATYPE_NULL)))
        KM_TRY(ConnectThroughConverter(pGraph, pPin, pEncoder));
    // Done between the two connections, so the encoder is already set to H.263 when it meets the
    // muxer.
    KM_TRY(ConfigurePictureEncoder(pEncoder, bitrate));
    return ConnectFirstUnconnectedPinsByMajorTypeDirect(pGraph, pEncoder, MEDIATYPE_NULL, pMuxer, MEDIATYPE_NULL);
}

// Pin, encoder, muxer, like the video branch but without a converter to fall back on. Format,
// bitrate and quality are set before the output is connected, so the muxer is offered MP3.
HRESULT BuildAudioBranch(IGraphBuilder* pGraph, IPin* pPin, LONG bitrate, IBaseFilter* pMuxer)
{
    CComPtr<IBaseFilter> pEncoder;
    CComPtr<IKaAudioEnc> pSettings;
    CComPtr<IKaAudioEnc2> pSettings2;
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_KaAudioEnc, L"Kavo Audio Encoder", &pEncoder));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pPin, pEncoder, MEDIATYPE_NULL));
    KM_TRY(pEncoder.QueryInterface(&pSettings));
    KM_TRY(pSettings->SetEncodingFormat(KaAudioEnc_MP3));
    KM_TRY(pSettings->SetBitrate(bitrate));
    KM_TRY(pEncoder.QueryInterface(&pSettings2));
    KM_TRY(pSettings2->SetQuality(1.0F));
    return ConnectFirstUnconnectedPinsByMajorTypeDirect(pGraph, pEncoder, MEDIATYPE_Audio, pMuxer, MEDIATYPE_NULL);
}

// From the first pin of each kind, whichever there are, up to the writer.
HRESULT BuildFlvEncoderGraph(const GraphTask& task, const GraphPins& pins, IBaseFilter** ppSinkFilter)
{
    // Only a graph without any pin is refused here. The callers are stricter: the file factory
    // needs video, the realtime factory needs both.
    if (pins.video.empty() && pins.audio.empty())
        return E_UNEXPECTED;
    IGraphBuilder* const pGraph = task.pGraph;
    // The muxer comes first because both branches end in it, and the writer last because it takes
    // the muxer's output.
    CComPtr<IBaseFilter> pMuxer, pWriter;
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_KavoFLVMuxer, L"Kavo FLV Muxer", &pMuxer));
    // The wrapper reads the bitrates of realtime profiles too.
    if (!pins.video.empty())
        KM_TRY(BuildVideoBranch(pGraph, pins.video.front(), task.profileWrapper.GetVideoBitrate(), pMuxer));
    // A source without sound gives a file with video only.
    if (!pins.audio.empty())
        KM_TRY(BuildAudioBranch(pGraph, pins.audio.front(), task.profileWrapper.GetAudioBitrate(), pMuxer));

    const CComQIPtr<IKaFlvMuxer> pSettings(pMuxer);
    if (!pSettings)
        return E_POINTER;
    KM_TRY(pSettings->SetMode(1));
    KM_TRY(AddCustomFilter(pGraph, &IKMPCCustomFilterFactory::CreateCustomFileWriterFilter, L"Custom File Writer",
                           &pWriter));
    KM_TRY(ConnectFirstUnconnectedPinsByMajorTypeDirect(pGraph, pMuxer, MEDIATYPE_NULL, pWriter, MEDIATYPE_NULL));
    // The caller gets a reference of its own to the writer.
    return pWriter.CopyTo(ppSinkFilter);
}

// A size with a 0 in it becomes the source's, or smaller in the same shape.
HRESULT FillInResolution(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile)
{
    const CComQIPtr<IKMTranscoderProfileFLV> pFlv(pProfile);
    if (!pFlv)
        return E_POINTER;
    LONG width = 0, height = 0;
    KM_TRY(pFlv->GetResolutionX(&width));
    KM_TRY(pFlv->GetResolutionY(&height));
    // Both numbers must be there for the size to be kept. With 640 and 0 the 640 is dropped as
    // well, since both are overwritten with the source's size below.
    if (width && height)
        return S_OK;
    CComPtr<IKMDSObjectMetaData> pMetaData;
    CComPtr<IKMCFPropertyHolder> pStream;
    KM_TRY(pObjectInfo->get_ObjectMetaData(&pMetaData));
    // Missing metadata is no error. The size stays incomplete and validation goes on with it.
    if (!pMetaData)
        return S_OK;
    KM_TRY(FindPictureStream(pMetaData, &pStream));
    std::tie(width, height) = CKMCFPropertyAccessor(pStream).GetDimension(L"KMDS.MetaData.Resolution");
    // The wrapper is a temporary one around the same profile, so the fitted size ends up in
    // pProfile.
    return CProfileWrapper(pProfile).FitSize(width, height);
}

class CKMTEncoderGraphFactoryFLV : public CKMTEncoderGraphFactoryBase
{
public:
    // The base compares the type with this key and uses the kind when it validates the settings.
    CKMTEncoderGraphFactoryFLV() : CKMTEncoderGraphFactoryBase(KMT_PROFILETYPE_VIDEO_FLV, ProfileHelperKind_AudioVideo)
    {
    }

    bool CanCreateEncoderGraph(const GraphTask& task) override
    {
        return IsMyType(task.wszProfileType) && GetSourceMediaType(task.pObjectInfo).IsVideo();
    }
    // The profile type is ignored here, because ValidateProfile in the base has compared it before
    // it calls this method. A direct caller has to check it separately.
    bool CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo, const wchar_t*,
                            IKMTranscoderProfile* pProfile) override
    {
        return pProfile && GetSourceMediaType(pObjectInfo).IsVideo();
    }
    HRESULT CreateEncoderGraph(const GraphTask& task, const GraphPins& pins, IBaseFilter** ppSinkFilter) override
    {
        KM_TRACE_SCOPE();
        if (!task.pObjectInfo || !task.pGraph)
            return E_POINTER;
        // Sound is optional, so only the video pins are checked.
        if (pins.video.empty() || !IsMyType(task.wszProfileType))
            return E_INVALIDARG;
        // Must come before the build, which reads the bitrates from the task's wrapper. From here
        // on that wrapper holds the validated clone.
        KM_TRY(TakeValidCopy(*this, task));
        return BuildFlvEncoderGraph(task, pins, ppSinkFilter);
    }

protected:
    HRESULT ValidateSettings(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                             IKMTranscoderProfile* pProfile) override
    {
        // The size is filled in first, so the general validation in the base already sees it.
        KM_TRY(FillInResolution(pObjectInfo, pProfile));
        return CKMTEncoderGraphFactoryBase::ValidateSettings(pOptions, pObjectInfo, pProfile);
    }
};

// Takes the profile's values as they are.
class CKMTEncoderGraphFactoryFLVRealtime : public IKMTEncoderGraphFactoryRealtime
{
public:
    bool CanCreateEncoderGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                               IKMTranscoderProfile* pProfile) override
    {
        CComBSTR bstrMediaType;
        // The first condition also makes sure that pObjectInfo is not null. The media type only
        // has to be readable; its text is not looked at.
        return CanValidateProfile(pOptions, pObjectInfo, pProfile) &&
               SUCCEEDED(pObjectInfo->get_MediaType(&bstrMediaType));
    }
    HRESULT CreateEncoderGraph(const GraphTask& task, const GraphPins& pins, IBaseFilter** ppSinkFilter) override
    {
        KM_TRACE_SCOPE();
        const CComPtr<IKMTranscoderProfile> pProfile = task.profileWrapper.GetOldProfile();
        if (!task.pObjectInfo || !pProfile || !task.pGraph)
            return E_POINTER;
        // Both kinds of pins are required, with a different error for each: E_INVALIDARG without
        // sound, E_FAIL without video.
        if (pins.audio.empty())
            return E_INVALIDARG;
        if (pins.video.empty())
            return E_FAIL;
        // No clone is needed, as this validation writes nothing to the profile.
        KM_TRY(ValidateProfile(task.pOptions, task.pObjectInfo, pProfile));
        return BuildFlvEncoderGraph(task, pins, ppSinkFilter);
    }
    bool CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo,
                            IKMTranscoderProfile* pProfile) override
    {
        return pObjectInfo && HasRealtimeName(pProfile, {KMT_PROFILENAME_FLV_REALTIME});
    }
    // Changes no value. It succeeds if the name matches and both the TV format and the source's
    // metadata can be read, and what was read is then dropped.
    HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            IKMTranscoderProfile* pProfile) override
    {
        if (!pObjectInfo)
            return E_POINTER;
        if (!CanValidateProfile(pOptions, pObjectInfo, pProfile))
            return E_FAIL;
        CComBSTR bstrTvFormat;
        CComPtr<IKMDSObjectMetaData> pMetaData;
        KM_TRY(CComQIPtr<IKMTranscoderProfileRealTime>(pProfile)->GetTvFormat(&bstrTvFormat));
        return pObjectInfo->get_ObjectMetaData(&pMetaData);
    }
};
} // namespace

std::unique_ptr<IKMTEncoderGraphFactory> GraphBuilders::CreateEncoderGraphFactoryFLV()
{
    return std::make_unique<CKMTEncoderGraphFactoryFLV>();
}
// Builds the same chain as the file factory through BuildFlvEncoderGraph. The two differ in the
// interface and in the checks made before it.
std::unique_ptr<IKMTEncoderGraphFactoryRealtime> GraphBuilders::CreateEncoderGraphFactoryFLVRealtime()
{
    return std::make_unique<CKMTEncoderGraphFactoryFLVRealtime>();
}
