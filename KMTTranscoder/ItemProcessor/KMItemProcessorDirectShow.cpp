#include "KMTTranscoder/ItemProcessor/KMItemProcessorDirectShow.h"

#include "Helper/GraphEvents.h"
#include "KMTTranscoder/Helper/EncoderSetup/KDApplyProfile.h"
#include "KMTTranscoder/Helper/Metadata/MetadataHelper.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KMTWindowsMedia.h"
#include "KMTTranscoder/Helper/EncoderSetup/WriterCallbacks.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "Interfaces/KMTTranscoders.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "Runtime/Foundation.h"

#include <KavoEncoder.h>
#include <KavoFilters.h>
#include <KavoMetaDataErrors.h>
#include <KavoVideoDiscs.h>
#include <comutils.h>
#include <wmsdk.h>

#include <algorithm>

namespace
{
constexpr LONGLONG UnitsPerSecond = 10'000'000;

// Muxers that tell how far they are, in the order in which they are asked.
constexpr CLSID CLSID_MuxerA = "{15F4670D-0564-4916-AF1A-6B5CD36E7792}"_guid;
constexpr CLSID CLSID_MuxerB = "{41DD40F8-B3A5-4246-9637-BDBCE3D9FBA4}"_guid;
constexpr CLSID Muxers[] = {KavoDigital::CLSID_KavoDigital_MP4Muxer, CLSID_MuxerA, CLSID_KavoFLVMuxer, CLSID_MuxerB};

bool HasFilterOfClass(IFilterGraph* graph, REFCLSID clsid)
{
    CComPtr<IBaseFilter> filter;
    return SUCCEEDED(DirectShowHelper::FindFilterByCLSID(graph, clsid, &filter));
}

// The graph inside the MP4/AVC/HEVC encoder; null when the graph has no such encoder.
CComPtr<IFilterGraph> GetInnerGraph(IFilterGraph* graph)
{
    CComPtr<KavoDigital::IKDRenderer> renderer;
    CComPtr<IFilterGraph> inner;
    if (SUCCEEDED(DirectShowHelper::QueryGraphInterface(graph, &renderer)))
        renderer->GetInnerGraph(&inner);
    return inner;
}

// The reader of Windows Media files can't wait for some writers.
bool CanPauseGraph(IFilterGraph* graph)
{
    if (!HasFilterOfClass(graph, CLSID_WMAsfReader))
        return true;
    const CComPtr<IFilterGraph> inner = GetInnerGraph(graph);
    return !HasFilterOfClass(graph, CLSID_WMAsfWriter) &&
           !(inner && (HasFilterOfClass(inner, CLSID_MuxerB) || HasFilterOfClass(inner, CLSID_MuxerA)));
}

class CAutoPreventPause
{
public:
    CAutoPreventPause(IKMTranscoderController* controller, bool prevent) : m_controller(prevent ? controller : nullptr)
    {
        if (m_controller)
            m_controller->PreventPause();
    }
    ~CAutoPreventPause()
    {
        if (m_controller)
            m_controller->AllowPause();
    }
    CAutoPreventPause(const CAutoPreventPause&) = delete;
    CAutoPreventPause& operator=(const CAutoPreventPause&) = delete;

private:
    IKMTranscoderController* m_controller;
};

void PumpMessages()
{
    for (MSG message; PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE);)
    {
        TranslateMessage(&message);
        DispatchMessageW(&message);
    }
}

template <class T> CComQIPtr<T> Query(IUnknown* object)
{
    return CComQIPtr<T>(object);
}
} // namespace

CKMItemProcessorDirectShow::CKMItemProcessorDirectShow(CTranscoderProgress* pProgress,
                                                       IKMTranscoderItemConfigurator* pItemToTranscode,
                                                       const wchar_t* wszTargetFilePath)
    : m_pItemToTranscode(pItemToTranscode), m_pProgress(pProgress),
      m_strTargetFilePath(wszTargetFilePath ? wszTargetFilePath : L"")
{
}

CKMItemProcessorDirectShow::~CKMItemProcessorDirectShow()
{
    CKMItemProcessorDirectShow::DeleteGraph();
}

bool CKMItemProcessorDirectShow::IsProfileType(const wchar_t* wszProfileType) const
{
    return IsEqualString(m_bstrProfileType, wszProfileType);
}

bool CKMItemProcessorDirectShow::IsWindowsMedia() const
{
    return m_profileWrapper.GetTargetFormat().isWindowsMedia;
}

bool CKMItemProcessorDirectShow::WritesThroughStream() const
{
    return m_profileWrapper.GetTargetFormat().needsStream;
}

void CKMItemProcessorDirectShow::LogGraph(const std::source_location& caller)
{
    if (!KMRuntimeLogger::IsLoggerAvailable())
        return;
    std::wstring description;
    DirectShowHelper::GetGraphDescription(m_pGraphBuilder, description);
    KMRuntimeLogger::Log(KMRuntimeLogger::Severity::Info, caller, (L"Graph: " + description).c_str());
}

HRESULT CKMItemProcessorDirectShow::CreateGraph()
try
{
    if (m_pGraphBuilder)
        return E_UNEXPECTED;
    if (!m_pProgress || !m_pItemToTranscode)
        return E_POINTER;
    CComPtr<IKMTranscoderOptionGenericProfile> option;
    if (SUCCEEDED(GetOptionById(m_pItemToTranscode.p, KMT_OPTION_GENERICPROFILE, &option)))
    {
        CComPtr<IKMTranscoderProfileGeneric> profile;
        KM_TRY(option->GetProfile(&profile));
        m_profileWrapper = CProfileWrapper(nullptr, profile);
        KM_TRY(m_profileWrapper.GetProfileType(&m_bstrProfileType));
        m_nPassCount = m_profileWrapper.GetEncodingPass();
    }
    KM_TRY(m_pGraphBuilder.CoCreateInstance(CLSID_FilterGraph));
    KM_TRY(m_pGraphFactoryRegistry.Result());
    KM_TRY(OnCreateCustomGraph());
    return ListenToAsfWriter();
}
KM_END_METHOD

HRESULT CKMItemProcessorDirectShow::ListenToAsfWriter()
{
    if (!m_pFileWriter || !IsWindowsMedia())
        return S_OK;
    CComPtr<IWMStatusCallback> pStatusCallback;
    CComPtr<IAMWMBufferPassCallback> pBufferPassCallback; // lives on with the writer's input
    CComBSTR signalType;
    KM_TRY(KMTWindowsMedia::AdviseStatusCallback(
        m_pFileWriter, [this](HRESULT hrError) { OnWMError(hrError); }, &pStatusCallback));
    m_pStatusCallback = pStatusCallback.p;
    KM_TRY(m_profileWrapper.GetSignalType(signalType));
    if (KMTWindowsMedia::IsInterlacedSignal(signalType))
        KMTWindowsMedia::SetBufferPassCallback(m_pFileWriter, signalType, &pBufferPassCallback);
    return S_OK;
}

HRESULT CKMItemProcessorDirectShow::BuildEncoderPart(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                                     PinList& videoPinList, PinList& audioPinList,
                                                     PinList& subpicturePinList)
{
    m_pFileWriter = nullptr;
    KM_CHECK_CALL(m_pGraphFactoryRegistry->AppendEncoderGraph(pOptions, pObjectInfo, m_profileWrapper, m_pGraphBuilder,
                                                              videoPinList, audioPinList, subpicturePinList,
                                                              &m_pFileWriter));
    return OpenTarget(pOptions);
}

HRESULT CKMItemProcessorDirectShow::OpenTarget(IKMTranscoderOptions* pOptions)
{
    CComPtr<IKMTranscoderOptionSetOutputStream> option;
    if (SUCCEEDED(GetOptionById(pOptions, KMT_OPTION_SETOUTPUTSTREAM, &option)))
        if (const auto* const pOwnOption = dynamic_cast<COptionSetOutputStream*>(option.p))
            m_pOutputStream = pOwnOption->GetTarget();
    if (m_nPassCount >= 2)
        KM_CHECK_CALL(CheckTempFolder());
    return IsTwoPassAac() ? PrepareFirstAacPass() : BindTarget();
}

// Encoders don't tell that it is their notes between the passes that they can't write.
HRESULT CKMItemProcessorDirectShow::CheckTempFolder()
{
    const std::wstring path = MakeTempFile(GetTempFolder(), L"KMT");
    if (!path.empty())
    {
        DeleteFileW(path.c_str());
        return S_OK;
    }
    m_pProgress->SetErrorCode(GetLastError() == ERROR_DISK_FULL ? KMT_Error_NotEnoughSpace : KMT_Error_NotValidPath);
    return E_FAIL;
}

HRESULT CKMItemProcessorDirectShow::BindTarget()
{
    if (m_pOutputStream)
    {
        if (const HRESULT hr = KM_CALL(m_pOutputStream->BeginFile()); FAILED(hr))
        {
            m_pProgress->SetErrorCode(KMT_Error_NotValidTarget);
            return hr;
        }
        KM_CHECK_CALL(m_pGraphFactoryRegistry->SetOutputStream(m_pFileWriter, m_pOutputStream));
        m_pSinkStream = m_pOutputStream.p;
        return S_OK;
    }
    const CComBSTR path(m_strTargetFilePath);
    if (WritesThroughStream())
    {
        CComPtr<IKMDSUriAccessFactory> pUriAccessFactory;
        CComVariant vCreateStream;
        CComPtr<IKMDSCreateStream> pCreateStream;
        CComPtr<IStream> pStream;
        KM_CHECK_CALL(pUriAccessFactory.CoCreateInstance(CLSID_KMDSUriAccessFactory));
        KM_CHECK_CALL(pUriAccessFactory->OpenUriAs(path, CComBSTR(KMDS_ACCESSOR_CREATE_STREAM), &vCreateStream));
        KM_CHECK_CALL(CComUtils::CopyVariantToComPointer(&vCreateStream, &pCreateStream));
        KM_CHECK_CALL(pCreateStream->CreateStreamEx(StreamAccessModeRead | StreamAccessModeWrite,
                                                    StreamShareModeRead | StreamShareModeWrite, &pStream));
        m_bTargetFileOpened = true;
        KM_CHECK_CALL(m_pGraphFactoryRegistry->SetOutputStream(m_pFileWriter, pStream));
        m_pSinkStream = pStream;
        return S_OK;
    }
    KM_CHECK_CALL(m_pGraphFactoryRegistry->SetOutputUri(m_pFileWriter, path));
    m_bTargetFileOpened = true;
    return S_OK;
}

HRESULT CKMItemProcessorDirectShow::DeleteGraph()
{
    if (m_nPassCount >= 2 && m_pFileWriter && IsProfileType(KMT_PROFILETYPE_KAVODIGITAL_GENERIC))
    {
        CComPtr<IKDProfile> profile;
        if (const auto exchange = Query<IKDProfileExchange>(m_pFileWriter))
            exchange->GetProfile(&profile);
        KDHelper::DeleteTwoPassFiles(profile, m_nVideoStreamCount, m_nAudioStreamCount);
    }
    m_pStatusCallback = nullptr;
    m_pSinkStream = nullptr;
    m_pFileWriter = nullptr; // closes the target
    if (m_pGraphBuilder)
    {
        DirectShowHelper::ClearGraph(m_pGraphBuilder);
        m_pGraphBuilder = nullptr;
        if (m_bFinished)
            CompleteTarget();
    }
    for (std::wstring* const path : {&m_strPassFilePath, &m_strStatisticsFilePath})
        if (!path->empty())
        {
            DeleteFileW(path->c_str());
            path->clear();
        }
    return S_OK;
}

// A target without its tags is still a good one.
void CKMItemProcessorDirectShow::CompleteTarget()
{
    m_hrWriteMetadata = WriteBackMetadata();
    if (m_hrWriteMetadata != KAMETADATA_E_FILE_DAMAGED && (!m_pOutputStream || SUCCEEDED(m_pOutputStream->EndFile())))
        return;
    m_bTargetSpoiled = true;
    m_pProgress->SetErrorCode(KMT_Error_NotValidTarget);
    m_pProgress->SetJobState(TranscoderJobState_Failed);
}

HRESULT CKMItemProcessorDirectShow::WriteBackMetadata()
try
{
    CComPtr<IKMTranscoderOptionEditMetaData> option;
    const bool hasTarget = m_pOutputStream || m_bTargetFileOpened;
    if (!m_bFinished || !hasTarget || FAILED(GetOptionById(m_pItemToTranscode.p, KMT_OPTION_EDITMETADATA, &option)))
        return S_OK;
    CComPtr<IKMCFPropertyCollection> edited;
    MetadataList metaData;
    KM_TRY(option->GetMetaData(&edited));
    KM_TRY(PropertyCollectionToMap(edited, metaData));
    if (const LONGLONG duration = GetDurationForTags(); duration > 0)
        metaData[KMT_METADATA_DURATION] = CComVariant(static_cast<ULONG>(duration / UnitsPerSecond));
    return m_pOutputStream ? MetadataHelper::WriteMetadataToStream(m_pOutputStream, metaData)
                           : MetadataHelper::WriteMetadataToFile(m_strTargetFilePath.c_str(), metaData);
}
KM_END_METHOD

// ---------------------------------------------------------------------------------------------------------- passes
HRESULT CKMItemProcessorDirectShow::PreparePass(ULONG pass)
{
    if (pass == 2 && IsProfileType(KMT_PROFILETYPE_KAVODIGITAL_GENERIC))
        return PrepareKavoDigitalSecondPass();
    if (pass == 2 && KMTWindowsMedia::IsAsfWriter(m_pFileWriter)) // it counts its passes itself
    {
        KM_TRY(Query<IMediaControl>(m_pGraphBuilder)->Stop());
        return RunFrom(m_nRangeBegin);
    }
    return pass >= 2 && IsTwoPassAac() ? PrepareLastAacPass() : S_OK;
}

HRESULT CKMItemProcessorDirectShow::RunFrom(LONGLONG position)
{
    LONGLONG stop = -1;
    KM_TRY(Query<IMediaSeeking>(m_pGraphBuilder)
               ->SetPositions(&position, AM_SEEKING_AbsolutePositioning, &stop, AM_SEEKING_NoPositioning));
    return Query<IMediaControl>(m_pGraphBuilder)->Run();
}

HRESULT CKMItemProcessorDirectShow::PrepareKavoDigitalSecondPass()
{
    CComPtr<IKDProfileExchange> exchange;
    CComPtr<IKDProfile> profile;
    if (!m_pFileWriter)
        return E_POINTER;
    KM_TRY(Query<IMediaControl>(m_pGraphBuilder)->Stop());
    KM_TRY(m_pFileWriter.QueryInterface(&exchange));
    KM_TRY(exchange->GetProfile(&profile));
    KM_TRY(profile->SetRateControlMode(KDRateControl_TwoPassSecond));
    KM_TRY(exchange->SetProfile(profile));
    return RunFrom(m_nRangeBegin);
}

bool CKMItemProcessorDirectShow::IsTwoPassAac() const
{
    return m_nPassCount >= 2 && IsProfileType(KMT_PROFILETYPE_AUDIO_AAC);
}

// The target stays untouched until the last pass.
HRESULT CKMItemProcessorDirectShow::PrepareFirstAacPass()
{
    m_strPassFilePath = MakeTempFile(GetTempFolder(), L"AAC");
    m_strStatisticsFilePath = MakeTempFile(GetTempFolder(), L"AAC");
    KM_CHECK_CALL(SetEncoderPass(1));
    KM_CHECK_CALL(m_pGraphFactoryRegistry->SetOutputUri(m_pFileWriter, CComBSTR(m_strPassFilePath)));
    return S_OK;
}

HRESULT CKMItemProcessorDirectShow::PrepareLastAacPass()
{
    KM_TRY(Query<IMediaControl>(m_pGraphBuilder)->Stop());
    KM_TRY(BindTarget());
    KM_TRY(SetEncoderPass(2));
    return RunFrom(m_nRangeBegin);
}

HRESULT CKMItemProcessorDirectShow::SetEncoderPass(LONG pass)
{
    CComPtr<IKaAudioEnc2> encoder;
    if (FAILED(DirectShowHelper::QueryGraphInterface(m_pGraphBuilder, &encoder)))
        return S_OK; // other encoders have one pass
    KM_TRY(encoder->SetPass(pass));
    return encoder->SetPassFile(m_strStatisticsFilePath.c_str());
}

// --------------------------------------------------------------------------------------------------------- running
HRESULT CKMItemProcessorDirectShow::StartGraph()
{
    if (!m_pGraphBuilder)
        return E_POINTER;
    // Without a clock the graph runs as fast as its filters can.
    const HRESULT hr = Query<IMediaFilter>(m_pGraphBuilder)->SetSyncSource(nullptr);
    ReadGraphDuration();
    OnRestrictDurationByRange();
    KM_TRY(hr);
    KM_TRY(m_hrInternalError.load());
    return Query<IMediaControl>(m_pGraphBuilder)->Run();
}

HRESULT CKMItemProcessorDirectShow::StopGraph()
{
    return m_pGraphBuilder ? Query<IMediaControl>(m_pGraphBuilder)->Stop() : E_POINTER;
}

void CKMItemProcessorDirectShow::ReadGraphDuration()
{
    const auto seeking = Query<IMediaSeeking>(m_pGraphBuilder);
    DWORD capabilities = 0;
    LONGLONG duration = 0;
    if (seeking && SUCCEEDED(seeking->GetCapabilities(&capabilities)) && SUCCEEDED(seeking->GetDuration(&duration)))
        m_llDuration = duration;
}

void CKMItemProcessorDirectShow::OnRestrictDurationByRange()
{
    const LONGLONG fullDuration = m_llDuration;
    CComPtr<IKMTranscoderOptionRange> option;
    if (FAILED(GetOptionById(m_pItemToTranscode.p, KMT_OPTION_RANGE, &option)) ||
        FAILED(option->GetRange(&m_nRangeBegin, &m_nRangeEnd)))
        return;
    if (m_nRangeEnd >= 0 && m_nRangeEnd <= m_nRangeBegin) // that is no range
    {
        m_nRangeBegin = 0;
        m_nRangeEnd = -1;
    }
    LONGLONG end = m_nRangeEnd < 0 ? fullDuration : m_nRangeEnd;
    if (fullDuration > 0)
        end = std::min(end, fullDuration);
    m_llDuration = std::max<LONGLONG>(0, end - m_nRangeBegin);

    // Also where the range seems to hold all: what a source tells of its length may be a guess.
    const HRESULT hr = SeekToRange();
    const bool isAll = m_nRangeBegin == 0 && (m_nRangeEnd < 0 || (fullDuration > 0 && m_nRangeEnd >= fullDuration));
    if (FAILED(hr) && !isAll)
        m_hrInternalError = hr;
}

HRESULT CKMItemProcessorDirectShow::SeekToRange()
{
    const auto seek = [this](IUnknown* object) -> HRESULT {
        CComPtr<IMediaSeeking> pMediaSeeking;
        KM_CHECK_CALL(object->QueryInterface(&pMediaSeeking));
        KM_CHECK_CALL(pMediaSeeking->SetTimeFormat(&TIME_FORMAT_MEDIA_TIME));
        KM_CHECK_CALL(
            pMediaSeeking->SetPositions(&m_nRangeBegin, AM_SEEKING_AbsolutePositioning, &m_nRangeEnd,
                                        m_nRangeEnd <= -1 ? AM_SEEKING_NoPositioning : AM_SEEKING_AbsolutePositioning));
        return S_OK;
    };
    const HRESULT hr = seek(m_pGraphBuilder);
    if (SUCCEEDED(hr) && !IsWindowsMedia())
        return hr;
    // The Windows Media writer doesn't pass a position on to the pins before it.
    CComPtr<IBaseFilter> pWMASFWriter;
    if (FAILED(KM_CALL(DirectShowHelper::FindFilterByCLSID(m_pGraphBuilder, CLSID_WMAsfWriter, &pWMASFWriter))))
        return hr;
    DirectShowHelper::CPinEnumerator pins(pWMASFWriter);
    CComPtr<IPin> pPin, pConnectedPin;
    while (SUCCEEDED(pins.NextByDirection(&pPin, PINDIR_INPUT)))
        if (SUCCEEDED(KM_CALL(DirectShowHelper::GetConnectedPin(pPin, &pConnectedPin))))
            KM_TRY(seek(pConnectedPin));
    return S_OK;
}

HRESULT CKMItemProcessorDirectShow::WaitForGraphStop(IKMTranscoderController* controller)
{
    if (!m_pGraphBuilder || !m_pProgress)
        return E_POINTER;
    const CAutoPreventPause preventPause(controller, !CanPauseGraph(m_pGraphBuilder));
    m_pProgress->SetProgress(0.0);
    CComPtr<IMediaEventEx> events;
    LONG_PTR eventHandle = 0;
    KM_TRY(m_pGraphBuilder.QueryInterface(&events));
    KM_TRY(events->GetEventHandle(&eventHandle));
    const HANDLE handles[] = {reinterpret_cast<HANDLE>(eventHandle), m_hWakeEvent};
    const DWORD handleCount = m_hWakeEvent ? 2 : 1;

    bool passIsDone = false;
    const auto handleEvent = [&](LONG code, LONG_PTR parameter1, LONG_PTR parameter2) -> HRESULT {
        switch (code)
        {
        case EC_COMPLETE:
            KM_LOG(Info, L"EC_COMPLETE");
            passIsDone = true;
            return S_OK;
        case EC_ANALYSIS_COMPLETE:
            KM_LOG(Info, L"EC_ANALYSIS_COMPLETE");
            passIsDone = true;
            return S_OK;
        case EC_PREPROCESS_COMPLETE:
            KM_LOG(Info, L"EC_PREPROCESS_COMPLETE");
            passIsDone = true;
            return S_OK;
        case EC_USERABORT:
            KM_LOG(Info, L"EC_USERABORT");
            return E_FAIL;
        case EC_ERRORABORT:
            KM_LOG(Info, L"EC_ERRORABORT");
            return HandleErrorAbort(static_cast<HRESULT>(parameter1));
        default:
            KM_LOG(Info, L"EventCode: 0x%08X, Param1: %I64d, Param2: %I64d", code, static_cast<LONGLONG>(parameter1),
                   static_cast<LONGLONG>(parameter2));
            return S_OK;
        }
    };
    const auto handleEvents = [&] {
        HRESULT hr = S_OK;
        DirectShowHelper::TakeGraphEvents(events, [&](LONG code, LONG_PTR parameter1, LONG_PTR parameter2) {
            const HRESULT hrEvent = handleEvent(code, parameter1, parameter2);
            hr = FAILED(hr) ? hr : hrEvent; // the first failure stays
        });
        return hr;
    };
    const auto pause = [&]() -> HRESULT {
        if (FAILED(OnPauseProcessing()))
        {
            KM_LOG(Error, L"pause processing failed");
            return S_OK; // tried again as long as the client wants it
        }
        KM_LOG(Info, L"pause event from user");
        controller->WaitForResume();
        KM_LOG(Info, L"resume event from user");
        return OnResumeProcessing();
    };

    for (ULONG pass = 1; pass <= m_nPassCount; ++pass)
    {
        KM_TRY(PreparePass(pass));
        for (passIsDone = false; !passIsDone;)
        {
            const DWORD outcome = MsgWaitForMultipleObjects(handleCount, handles, FALSE, 200, QS_ALLINPUT);
            if (outcome == WAIT_OBJECT_0)
                KM_TRY(handleEvents());
            else if (outcome == WAIT_OBJECT_0 + handleCount)
                PumpMessages();
            else if (outcome != WAIT_OBJECT_0 + 1 && outcome != WAIT_TIMEOUT)
                return E_FAIL;
            if (const double progress = passIsDone ? 0.0 : GetPassProgress(pass); progress > 0.0)
                m_pProgress->SetProgress(progress);
            if (const HRESULT hr = m_hrInternalError; FAILED(hr))
            {
                KM_LOG(Info, L"internal error was set by the derived class");
                handleEvents(); // its event may have come just now, and gives the job its error code
                return hr;
            }
            if (controller->IsAbortRequested())
            {
                KM_LOG(Info, L"canceled by user");
                return S_OK;
            }
            if (controller->IsPauseRequested())
                KM_TRY(pause());
            if (!passIsDone && IsWindowsMedia() && OnAsfMuxerDeadlockCheck())
                return E_FAIL;
        }
    }
    m_pProgress->SetProgress(1.0);
    m_bFinished = true;
    return S_OK;
}

HRESULT CKMItemProcessorDirectShow::HandleErrorAbort(HRESULT hrError)
{
    switch (static_cast<ULONG>(hrError))
    {
    case 0xC00D080D: // of the Windows Media writer; the file is fine
    case 0xC00D002F:
        return OnIgnorableErrorAbort();
    case 0x800700DF: // the file is too large
        m_pProgress->SetErrorCode(KMT_Error_Mp3HDFormatLimit);
        return E_FAIL;
    case static_cast<ULONG>(VIDEODISC_E_COPY_PROTECTED):
        m_pProgress->SetErrorCode(KMT_Error_CopyProtected);
        return E_FAIL;
    case static_cast<ULONG>(E_OUTOFMEMORY):
        m_pProgress->SetErrorCode(KMT_Error_OutOfMemory);
        return E_FAIL;
    case static_cast<ULONG>(STG_E_MEDIUMFULL): // that of the target, or of the temporary files
    case static_cast<ULONG>(HRESULT_FROM_WIN32(ERROR_DISK_FULL)):
    case static_cast<ULONG>(HRESULT_FROM_WIN32(ERROR_HANDLE_DISK_FULL)):
        m_pProgress->SetErrorCode(KMT_Error_NotEnoughSpace);
        return E_FAIL;
    default:
        if (m_pOutputStream && m_pOutputStream->HasRefusedBytes())
            m_pProgress->SetErrorCode(KMT_Error_NotValidTarget);
        return E_FAIL;
    }
}

double CKMItemProcessorDirectShow::GetPassProgress(ULONG pass)
{
    const auto seeking = Query<IMediaSeeking>(m_pGraphBuilder);
    LONGLONG position = 0, begin = m_nRangeBegin;
    if (!seeking || FAILED(seeking->GetCurrentPosition(&position)))
        return 0.0;
    if (position == 0 && GetInnerMuxerPosition(&position))
        begin = 0;
    if (m_llDuration <= 0 || position <= 0 || position - begin > m_llDuration || pass == 0)
        return 0.0;
    return (static_cast<double>((pass - 1) * m_llDuration) + static_cast<double>(position - begin)) /
           static_cast<double>(m_nPassCount * m_llDuration);
}

bool CKMItemProcessorDirectShow::GetInnerMuxerPosition(LONGLONG* position)
{
    const CComPtr<IFilterGraph> inner = GetInnerGraph(m_pGraphBuilder);
    return inner && std::ranges::any_of(Muxers, [&](const CLSID& clsid) {
               CComPtr<IBaseFilter> muxer;
               if (FAILED(DirectShowHelper::FindFilterByCLSID(inner, clsid, &muxer)))
                   return false;
               const auto seeking = Query<IMediaSeeking>(muxer);
               return seeking && SUCCEEDED(seeking->GetCurrentPosition(position));
           });
}

bool CKMItemProcessorDirectShow::OnAsfMuxerDeadlockCheck()
{
    const auto seeking = Query<IMediaSeeking>(m_pGraphBuilder);
    LONGLONG position = 0;
    if (!seeking || FAILED(seeking->GetCurrentPosition(&position)) || position == 0)
        return false;
    const DWORD now = GetTickCount();
    if (position != m_llLastPosition)
    {
        m_llLastPosition = position;
        m_dwLastPositionTick = now;
        m_nHangCount = 0;
    }
    else if (now - m_dwLastPositionTick > 3000)
    {
        m_dwLastPositionTick = now;
        if (++m_nHangCount > 5)
        {
            KM_LOG(Warning, L"Warning: possible wmv hang detected -> break encoding");
            return true;
        }
    }
    return false;
}

void CKMItemProcessorDirectShow::OnWMError(HRESULT hrError)
{
    PostWMError(hrError);
    m_hrInternalError = hrError;
}

void CKMItemProcessorDirectShow::PostWMError(HRESULT hrError)
{
    KM_LOG(Error, L"WM Error: 0x%08X -> generate EC_ERRORABORT", hrError);
    if (const auto sink = Query<IMediaEventSink>(m_pGraphBuilder))
        sink->Notify(EC_ERRORABORT, hrError, 0);
}

// A filter that can hold the data back; the graph goes on running then.
CComPtr<IDataFlowControl> CKMItemProcessorDirectShow::FindDataFlowControl()
{
    CComPtr<IDataFlowControl> control = Query<IDataFlowControl>(m_pFileWriter);
    if (!control)
        DirectShowHelper::QueryGraphInterface(m_pGraphBuilder, &control);
    return control;
}

HRESULT CKMItemProcessorDirectShow::OnPauseProcessing()
{
    if (const auto pDataFlowControl = FindDataFlowControl())
        return KM_CALL(pDataFlowControl->PauseDataFlow());
    const auto pMediaControl = Query<IMediaControl>(m_pGraphBuilder);
    return KM_CALL(pMediaControl->Pause());
}

HRESULT CKMItemProcessorDirectShow::OnResumeProcessing()
{
    if (const auto pDataFlowControl = FindDataFlowControl())
        return KM_CALL(pDataFlowControl->ResumeDataFlow());
    const auto pMediaControl = Query<IMediaControl>(m_pGraphBuilder);
    OAFilterState fs = State_Stopped;
    KM_CHECK_CALL(pMediaControl->GetState(INFINITE, &fs));
    return fs == State_Stopped ? S_OK : KM_CALL(pMediaControl->Run());
}
