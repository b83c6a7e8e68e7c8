/*
 * Transcodes one entry of a list: builds a DirectShow graph from the source through the transforms
 * to the encoder, runs it and finishes the target file. SetConfigurator comes first, as it creates
 * the graph and fetches the options; then the progress, one of the three source methods,
 * BuildGraph and StartTranscode. Between these steps m_videoPinList and m_audioPinList carry the
 * pins from which the next part of the graph goes on. The run itself, with its target and its
 * waiting, is the work of m_run, which asks this object through m_excuseError about errors.
 */
#include "KMTTranscoder/TranscoderList/KMTranscoderItem.h"

#include "KMTTranscoder/GraphBuilders/Source/AudioCdSource.h"
#include "KMTTranscoder/Helper/Timelines.h"
#include "KMTTranscoder/ItemConfigurator/KeptStreams.h"
#include "KMTTranscoder/ItemProcessor/KMItemProcessorFile.h"
#include "KMTTranscoder/ItemProcessor/MediaSeekingLookup.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "KMTTranscoder/TranscoderList/KMTranscoderItemConfigurator.h"
#include "KMTTranscoder/TranscoderManager/TargetFile.h"
#include "Runtime/Foundation.h"
#include "Runtime/Streams.h"

#include <KavoFilters.h>

#include <algorithm>
#include <vector>

namespace
{
constexpr StandstillRule Standstill{10'000, true, L"Warning: possible hang detected -> break encoding"};

// A list can be stopped but not paused.
class CStopController : public IKMTranscoderController
{
public:
    explicit CStopController(HANDLE hStopEvent) : m_hStopEvent(hStopEvent) {}
    // A timeout of 0 only looks. The event should be one with manual reset, as a successful wait
    // would reset the other kind and the next question would get no.
    bool IsAbortRequested() override { return WaitForSingleObject(m_hStopEvent, 0) == WAIT_OBJECT_0; }
    bool IsPauseRequested() override { return false; }
    LONG PreventPause() override { return 0; }
    LONG AllowPause() override { return 0; }
    void WaitForResume() override {}
    HANDLE GetAbortEvent() override { return m_hStopEvent; }

private:
    // Borrowed: it isn't closed here and must stay valid until the wait for the graph is over.
    const HANDLE m_hStopEvent;
};

// The pins beyond the first ones end in null renderers.
HRESULT KeepFirstPins(IGraphBuilder* pGraph, PinList& pins, LONG count)
{
    // With three pins and a count of 1, the third and then the second get a renderer and leave the
    // list. A pin leaves only after its renderer is there, and a negative count ends with the
    // empty list.
    for (; static_cast<LONG>(pins.size()) > count && !pins.empty(); pins.pop_back())
        KM_TRY(DirectShowHelper::AddNullRenderer(pGraph, pins.back()));
    return S_OK;
}
} // namespace

HRESULT CKMTranscoderItemFactory::CreateTranscoderItem(CKMTranscoderItemConfigurator* pItemConfigurator,
                                                       std::unique_ptr<CKMTranscoderItem>* ppTranscoderItem)
{
    KM_OUT(ppTranscoderItem);
    if (!pItemConfigurator)
        return E_POINTER;
    CComBSTR type;
    const CProfileWrapper profile = pItemConfigurator->GetProfileWrapper();
    KM_TRY(profile.GetProfileType(&type));
    // A type without a list class gives S_OK but no item, so the caller must look at the pointer
    // too.
    if (const TargetFormat& format = FindTargetFormat(type.Text()); format.listClass)
        *ppTranscoderItem = std::make_unique<CKMTranscoderItem>(format, profile);
    return S_OK;
}

CKMTranscoderItem::CKMTranscoderItem(const TargetFormat& format, const CProfileWrapper& profile)
    : m_format(format), m_run(*this, Standstill), m_lifetime(this, format.listClass)
{
    m_profileWrapper = profile;
    m_run.m_excuseError = [this] { return ExcusesError(); };
}

// The graph calls back into this object until it is gone.
CKMTranscoderItem::~CKMTranscoderItem()
{
    // StartTranscode does both itself; here they serve an item that was built but never started.
    // After a run they happen twice, so they must bear repetition.
    Stop();
    m_run.Close(0);
}

// -------------------------------------------------------------------------------------------------------- building
HRESULT CKMTranscoderItem::SetConfigurator(CKMTranscoderItemConfigurator* pItemConfigurator)
{
    if (!pItemConfigurator)
        return E_POINTER;
    m_pItemToTranscode = pItemConfigurator;
    // The languages are appended, so a second call would list them twice.
    for (const std::wstring& language : pItemConfigurator->GetAudioLanguages())
        m_audioLanguages.push_back({language});
    KM_TRY(SetProfile(m_profileWrapper));
    KM_CHECK_CALL(pItemConfigurator->GetItemOptions(&m_pOptions));
    KM_TRY(m_pGraphFactoryRegistry.Result());
    return m_pGraphBuilder.CoCreateInstance(CLSID_FilterGraph);
}

HRESULT CKMTranscoderItem::SetTranscoderProgress(CTranscoderProgress* pProgress)
{
    if (!pProgress)
        return E_POINTER;
    // Report uses it without a check, so this has to come before any source method or BuildGraph.
    m_pProgress = pProgress;
    KM_TRY(pProgress->SetProgress(0.0));
    return pProgress->SetJobState(TranscoderJobState_Running);
}

HRESULT CKMTranscoderItem::Report(HRESULT hr, KMT_Error code)
{
    // The result passes through unchanged, which lets Report stand around a step inside KM_TRY.
    if (FAILED(hr))
        m_pProgress->SetErrorCode(code);
    return hr;
}

HRESULT CKMTranscoderItem::SetTranscoderFileSource(const std::wstring& strUri)
{
    m_strSourceUri = strUri;
    // A failing step leaves only the lambda, so a single Report covers them all.
    const auto build = [&]() -> HRESULT {
        KM_TRY(GetSourceFileInfo(strUri, &m_pObjectInfo));
        KM_TRY(BuildSourcePart());
        KM_TRY(SelectStreamPins());
        return AppendTransformPart();
    };
    return Report(build(), KMT_Error_CannotUseSource);
}

HRESULT CKMTranscoderItem::SetTranscoderTimelineSource(IKaTimeline* pTimeline, BSTR bstrEffectsBasePath, bool bHasVideo)
{
    if (!pTimeline)
        return E_POINTER;
    const auto build = [&]() -> HRESULT {
        KM_TRY(CreateTimelineObjectInfo(pTimeline, bstrEffectsBasePath, bHasVideo, &m_pObjectInfo));
        // The wrapper gets its own copy before the resolution of the timeline goes into it.
        KM_TRY(m_profileWrapper.UseOwnCopy());
        KM_TRY(m_profileWrapper.SetResolutionFromTimeline(pTimeline));
        return BuildSourcePart();
    };
    KM_TRY(Report(build(), KMT_Error_CannotUseSource));
    // Outside Report, unlike for a file: a failure here comes back without an error code being
    // set.
    return AppendTransformPart();
}

HRESULT CKMTranscoderItem::SetTranscoderAudioCDSource(IKMCdRipTrackInfo* pTrackInfo, IKMCdRipBlockAccess* pBlockAccess)
{
    if (!pTrackInfo)
        return E_POINTER;
    GraphBuilders::AudioCdBlocks blocks;
    CComPtr<IPin> pPin;
    KM_TRY(GraphBuilders::GetAudioCdBlocks(pTrackInfo, blocks));
    if (!blocks.IsAudio())
        return E_UNEXPECTED;
    KM_TRY(GraphBuilders::AddAudioCdSource(m_pGraphBuilder, pBlockAccess, blocks, m_pOptions, &pPin, &m_pObjectInfo));
    // The track is a single audio stream, so its pin goes into the list directly, without
    // BuildSourcePart and AppendTransformPart. The profile is adapted last because that needs the
    // object info that AddAudioCdSource has just filled in.
    m_audioPinList.push_back(pPin);
    return AdaptProfileToSource();
}

void CKMTranscoderItem::SetTargetFile(const CTargetFile& target)
{
    m_run.GetTarget().SetFilePath(target.GetWritePath());
    // The lambda keeps a reference to the caller's object, so the target must live as long as
    // m_run may ask for it.
    m_run.GetTarget().m_isFileThere = [&target] { return target.IsThere(); };
}

HRESULT CKMTranscoderItem::AdaptProfileToSource()
{
    const CComPtr<IKMTranscoderProfile> pProfile = m_profileWrapper.GetOldProfile();
    if (!pProfile)
        return S_OK;
    CComPtr<IKMTranscoderProfile> pValid;
    // m_pObjectInfo must be set by now, as the valid profile is made for this source. It replaces
    // the old one, and the later parts of the graph are built with it.
    KM_TRY(Report(m_pGraphFactoryRegistry->CreateValidProfileFromProfile(m_pOptions, m_pObjectInfo, pProfile, &pValid),
                  KMT_Error_NotValidProfile));
    m_profileWrapper.SetOldProfile(pValid);
    return S_OK;
}

HRESULT CKMTranscoderItem::BuildSourcePart()
{
    PinList subpicturePins; // a list writes no subtitle tracks
    // The profile is adapted first, since BuildSourceGraph already reads it.
    KM_TRY(AdaptProfileToSource());
    return m_pGraphFactoryRegistry->BuildSourceGraph(m_pOptions, m_pObjectInfo, m_profileWrapper, m_pGraphBuilder,
                                                     m_videoPinList, m_audioPinList, subpicturePins);
}

// A typed profile leaves the choice to its encoder.
HRESULT CKMTranscoderItem::SelectStreamPins()
{
    if (!m_profileWrapper.HasGenericProfile())
        return S_OK;
    StreamLimits limits;
    KM_TRY(GetStreamLimits(m_profileWrapper, limits));
    KM_TRY(KeepFirstPins(m_pGraphBuilder, m_videoPinList, limits.video));
    return KeepFirstPins(m_pGraphBuilder, m_audioPinList, limits.audio);
}

HRESULT CKMTranscoderItem::AppendTransformPart()
{
    if (m_videoPinList.empty() && m_audioPinList.empty())
        return E_FAIL;
    return m_pGraphFactoryRegistry->AppendTransformGraph(m_pOptions, m_pObjectInfo, m_profileWrapper, m_pGraphBuilder,
                                                         m_videoPinList, m_audioPinList);
}

HRESULT CKMTranscoderItem::AppendEncoderPart(const Location& caller)
{
    // Asked before the encoder part is added, so a refusal comes without a half-built encoder in
    // the graph.
    if (!m_pGraphFactoryRegistry->IsEncodingSupported(m_pOptions, m_pObjectInfo, m_profileWrapper))
        return E_FAIL;
    if (IsWindowsMedia()) // its writer begins with a temporary file
        KM_CHECK_CALL(CheckTempFolder());
    PinList subpicturePins;
    return KM_CALL_AT(caller, m_pGraphFactoryRegistry->AppendEncoderGraph(
                                  m_pOptions, m_pObjectInfo, m_profileWrapper, m_pGraphBuilder, m_videoPinList,
                                  m_audioPinList, subpicturePins, &m_pFileWriter));
}

HRESULT CKMTranscoderItem::BuildGraph()
{
    KM_TRACE_SCOPE();
    // The counts and the languages need the pin lists, which are emptied further down.
    m_nVideoStreamCount = static_cast<ULONG>(m_videoPinList.size());
    m_nAudioStreamCount = static_cast<ULONG>(m_audioPinList.size());
    KM_TRY(Report(AppendEncoderPart(), KMT_Error_BuildEncoderGraph));
    if (m_format.hasLanguages)
        SetStreamLanguages(m_audioPinList, m_audioLanguages, Iso639LanguageTable::FindByCode);
    // Anything below 2 means one pass, and anything above still means two.
    m_nPassCount = m_profileWrapper.GetEncodingPass() >= 2 ? 2 : 1;
    m_videoPinList.clear();
    m_audioPinList.clear();
    LogGraph();
    return S_OK;
}

// --------------------------------------------------------------------------------------------------------- running
HRESULT CKMTranscoderItem::StartTranscode(HANDLE hStopEvent)
{
    // The result waits in hr until the graph is stopped and the target closed, so that both also
    // happen after a failure.
    HRESULT hr = RunGraph(hStopEvent);
    Stop();
    // Only a complete file gets the header, and only after Stop, when the encoder has seen all of
    // its input.
    if (m_run.IsFinished() && m_format.hasVbrHeader)
        hr = Report(KM_CALL(WriteVbrHeader()), KMT_Error_NotValidTarget);
    m_run.Close(m_format.tagsLengthOfRange && HasRange() ? m_llDuration : 0);
    KM_TRY(hr);
    // The graph may have run without an error and still have left a spoiled target, which counts
    // as a failure.
    if (m_run.GetTarget().IsSpoiled())
        return E_FAIL;
    KM_TRY(m_pProgress->SetProgress(1.0));
    // A run that was stopped isn't an error: the job state tells of it, and the result is that of
    // setting the state.
    return m_run.IsFinished() ? S_OK : m_pProgress->SetJobState(TranscoderJobState_Aborted);
}

HRESULT CKMTranscoderItem::RunGraph(HANDLE hStopEvent)
{
    // WriteVbrHeader works on the stream of the target after the run, so a format with such a
    // header asks for a stream as well.
    KM_TRY(Report(m_run.Open(m_pOptions, m_format.needsStream || m_format.hasVbrHeader), KMT_Error_NotValidTarget));
    KM_TRY(m_run.ListenToAsfWriter());
    KM_TRY(RestrictDurationByRange());
    // An encoder that needs the length at its start must be told before the graph runs.
    if (m_format.needsLengthAtStart)
        SetEncoderDuration();
    KM_TRY(m_run.Start());
    CStopController controller(hStopEvent);
    return m_run.Wait(controller);
}

// Here a start or a stop that lies outside the source is dropped, each for itself. A source that tells no length takes
// both as they are.
HRESULT CKMTranscoderItem::RestrictDurationByRange()
{
    CComPtr<IKMTranscoderOptionRange> pRange;
    KM_TRY(GetOptionById(m_pOptions.p, KMT_OPTION_RANGE, &pRange));
    KM_TRY(pRange->GetRange(&m_nRangeBegin, &m_nRangeEnd));
    LONGLONG duration = 0;
    // From here on a duration of 0 means that the length is unknown.
    if (const auto pSeeking = GetAudioMediaSeeking(m_pGraphBuilder);
        !pSeeking || FAILED(pSeeking->GetDuration(&duration)))
        duration = 0;
    const auto isBeyond = [&](LONGLONG time) { return duration > 0 && time >= duration; };
    // The begin is settled first, as the end is compared with it. In a source of 60 seconds, 50 to
    // 80 becomes 50 to the end, 30 to 20 becomes 30 to the end, and 70 to 40 becomes 0 to 40. An
    // end of -1 stands for no stop.
    if (m_nRangeBegin < 0 || isBeyond(m_nRangeBegin))
        m_nRangeBegin = 0;
    if (m_nRangeEnd <= m_nRangeBegin || isBeyond(m_nRangeEnd))
        m_nRangeEnd = -1;
    return CutToRange(duration);
}

bool CKMTranscoderItem::ExcusesError()
{
    // Without a callback registry the action stays None, so the error counts. Only Skip excuses
    // it, and then the graph isn't stopped here.
    LONG action = KMT_Action_None;
    if (m_pCallbackRegistry)
        m_pCallbackRegistry->FireSourceFileError(KMT_Error_CannotUseSource, CComBSTR(m_strSourceUri), &action);
    if (action == KMT_Action_Skip)
        return true;
    Stop();
    m_pProgress->SetErrorCode(KMT_Error_CannotUseSource);
    return false;
}

void CKMTranscoderItem::SetEncoderDuration()
{
    LONG ofFile = 0;
    if (!m_strSourceUri.empty())
        MetadataHelper::ExtractAudioDurationFromFilePrecise(m_strSourceUri.c_str(), &ofFile);
    // m_llDuration counts units of 100 nanoseconds, 10,000 to the millisecond: 1,200,000,000
    // become 120,000. It is used when there is no source file or its length can't be told; if both
    // are 0, the encoder hears nothing.
    const LONGLONG milliseconds = ofFile ? ofFile : m_llDuration / 10000;
    if (const CComQIPtr<IKaMP3HDEnc> pEncoder(m_pFileWriter); pEncoder && milliseconds)
        pEncoder->SetDuration(1, 1, milliseconds, 0);
}

// Puts what the encoder knows at the end in front of the file. An encoder that needs no such header gives none.
HRESULT CKMTranscoderItem::WriteVbrHeader()
{
    CComPtr<IKaAudioEncVbr> pEncoder;
    KoEncBitrateMode mode{};
    ULONG size = 0;
    // The call without a buffer only asks for the size. Whatever is missing in this chain means
    // that there is no header to write, which is a success.
    if (FAILED(m_profileWrapper.GetAudioBitrateMode(&mode)) || mode != KoEncBitrate_Variable ||
        FAILED(DirectShowHelper::QueryGraphInterface(m_pGraphBuilder, &pEncoder)) ||
        FAILED(pEncoder->GetHeader(nullptr, &size)) || !size)
        return S_OK;
    std::vector<BYTE> header(size);
    KM_TRY(pEncoder->GetHeader(header.data(), &size));
    // The file writer lets go of the stream before its bytes are moved here.
    m_pGraphFactoryRegistry->SetOutputStream(m_pFileWriter, nullptr);
    CStream stream(m_run.GetTarget().GetSinkStream());
    const auto length = static_cast<LONGLONG>(header.size());
    // The order counts: what is in the file first moves back by the length of the header, else the
    // header would overwrite its beginning. A short write is a failure.
    return stream.MoveData(0, length) && stream.Seek(0) && stream.Write(header.data(), length) == length ? S_OK
                                                                                                         : E_FAIL;
}
