/*
 * Sends the first decoded video pin of a file through the analyzer filter into a null renderer and
 * keeps what the filter has found. The run starts in the middle of the file if the graph can seek
 * there. WaitForGraphStop looks for results after the run and, when a run from the middle gave
 * none, runs the graph once more from the start. DeleteGraph reads the results again and stores
 * them before the base class takes the graph apart, so GetResults has nothing to give earlier.
 */
#include "KMTTranscoder/ItemProcessor/KMItemProcessorFileAnalysis.h"

#include "Helper/GraphEvents.h"
#include "Interfaces/KMTTranscoders.h"
#include "KMTTranscoder/GraphBuilders/Transform/PinDecoder.h"
#include "KMTTranscoder/ItemProcessor/KMItemProcessorFile.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"

namespace
{
constexpr wchar_t NoResults[] = L"Could not read analysis results";
}

CKMItemProcessorFileAnalysis::CKMItemProcessorFileAnalysis(CTranscoderProgress* pProgress,
                                                           IKMTranscoderItemConfigurator* pItemToTranscode,
                                                           const wchar_t* wszSourceUri)
    : CKMItemProcessorDirectShow(pProgress, pItemToTranscode, nullptr),
      m_strSourceUri(wszSourceUri ? wszSourceUri : L"")
{
}

HRESULT CKMItemProcessorFileAnalysis::OnCreateCustomGraph()
{
    // The constructor turns a null address into an empty one, which ends here.
    if (m_strSourceUri.empty())
        return E_UNEXPECTED;
    CComPtr<IKMRTTObjectInfo> pObjectInfo;
    const HRESULT hr =
        FAILED(GetSourceFileInfo(m_strSourceUri, &pObjectInfo)) ? E_FAIL : BuildAnalysisGraph(pObjectInfo);
    if (FAILED(hr))
    {
        m_pProgress->SetErrorCode(KMT_Error_CannotUseSource);
        return hr;
    }
    // A seek that fails is no error: the graph then runs from its beginning, and the cleared flag
    // tells WaitForGraphStop that a second run would bring nothing new.
    m_bStartsInMiddle = SUCCEEDED(SeekToMiddle());
    LogGraph();
    return S_OK;
}

HRESULT CKMItemProcessorFileAnalysis::BuildAnalysisGraph(IKMRTTObjectInfo* pObjectInfo)
{
    CComPtr<IKMTranscoderOptions> pOptions;
    PinList videoPinList, audioPinList, subpicturePinList;
    KM_TRY(m_pItemToTranscode->GetItemOptions(&pOptions));
    KM_TRY(m_pGraphFactoryRegistry->BuildSourceGraph(pOptions, pObjectInfo, m_profileWrapper, m_pGraphBuilder,
                                                     videoPinList, audioPinList, subpicturePinList));
    if (videoPinList.empty())
        return E_FAIL;
    // Replaces the list by the decoded pins, so front() below is a decoded one.
    KM_TRY(DecodeVideoPins(m_pGraphBuilder, pObjectInfo, videoPinList));

    CComPtr<IPin> pAnalyzedPin;
    KM_TRY(
        DirectShowHelper::AddFilterByCLSID(m_pGraphBuilder, CLSID_VideoAnalyzer, L"Video Analyzer", &m_pVideoAnalyzer));
    KM_TRY(DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorTypeDirect(m_pGraphBuilder, videoPinList.front(),
                                                                              m_pVideoAnalyzer, GUID_NULL));
    // Looked up after the input is connected, because a DirectShow transform usually offers no
    // output type before that.
    KM_TRY(DirectShowHelper::FindFirstVideoPin(m_pVideoAnalyzer, PINDIR_OUTPUT, &pAnalyzedPin));
    return DirectShowHelper::AddNullRenderer(m_pGraphBuilder, pAnalyzedPin);
}

HRESULT CKMItemProcessorFileAnalysis::DecodeVideoPins(IGraphBuilder* pGraph, IKMRTTObjectInfo* pObjectInfo,
                                                      PinList& videoPinList)
{
    CPinDecoder decoder;
    // Decoded pins gather in a list of their own and replace the caller's on success. Decoding
    // that succeeds without giving a pin counts as a failure.
    PinList decodedPinList;
    KM_TRY(decoder.Attach(pGraph, pObjectInfo));
    KM_TRY(decoder.DecodeVideo(videoPinList, decodedPinList));
    if (decodedPinList.empty())
    {
        KM_LOG(Error, L"Could not decode the source!");
        return E_FAIL;
    }
    videoPinList = std::move(decodedPinList);
    return S_OK;
}

// Titles and trailers at the beginning say little about a film.
HRESULT CKMItemProcessorFileAnalysis::SeekToMiddle()
{
    const CComQIPtr<IMediaSeeking> pSeeking(m_pGraphBuilder);
    DWORD capabilities = AM_SEEKING_CanSeekAbsolute | AM_SEEKING_CanGetDuration;
    LONGLONG duration = 0;
    // CheckCapabilities returns S_FALSE when just some of the capabilities are there. SUCCEEDED
    // would let that pass, hence the comparison with S_OK.
    if (!pSeeking || pSeeking->CheckCapabilities(&capabilities) != S_OK)
        return E_FAIL;
    KM_TRY(pSeeking->GetDuration(&duration));
    // Duration and position share the graph's time format, so none has to be set. In units of 100
    // ns, two hours are 72000000000 and the middle is 36000000000.
    LONGLONG middle = duration / 2;
    return pSeeking->SetPositions(&middle, AM_SEEKING_AbsolutePositioning, nullptr, AM_SEEKING_NoPositioning);
}

HRESULT CKMItemProcessorFileAnalysis::WaitForGraphStop(IKMTranscoderController* controller)
{
    const HRESULT hr = CKMItemProcessorDirectShow::WaitForGraphStop(controller);
    // A cancelled job needs no results, so their absence doesn't turn it into a failure.
    if (controller->IsAbortRequested())
        return hr;
    // The graph is stopped both for reading the results and for a possible second run.
    KM_TRY(StopGraph());
    // This is just a test; DeleteGraph reads the values that are kept.
    if (ReadResults())
        return hr;
    // The sound may go on for much longer than the picture.
    if (std::exchange(m_bStartsInMiddle, false) && SUCCEEDED(RunFromStart()))
        return WaitForGraphStop(controller);
    KM_LOG(Error, NoResults);
    return E_FAIL;
}

HRESULT CKMItemProcessorFileAnalysis::RunFromStart()
{
    // What the last run has still told would end this one.
    DirectShowHelper::TakeGraphEvents(CComQIPtr<IMediaEvent>(m_pGraphBuilder), [](LONG, LONG_PTR, LONG_PTR) {});
    return RunFrom(0);
}

std::optional<VideoAnalysisResults> CKMItemProcessorFileAnalysis::ReadResults() const
{
    const CComQIPtr<IKMVideoAnalysisResults> pResults(m_pVideoAnalyzer);
    // The first member takes the size of the structure; the rest starts at zero. A graph that
    // never got its analyzer gives no results, because the interface pointer is then null.
    VideoAnalysisResults results{sizeof(VideoAnalysisResults)};
    return pResults && SUCCEEDED(pResults->GetResults(&results)) ? std::optional(results) : std::nullopt;
}

HRESULT CKMItemProcessorFileAnalysis::DeleteGraph()
{
    KMT_Error error = KMT_Error_NoError;
    // After a recorded error the results stay empty, even if the analyzer has some.
    if (m_pVideoAnalyzer && SUCCEEDED(m_pProgress->GetErrorCode(&error)) && error == KMT_Error_NoError)
    {
        m_Results = ReadResults();
        if (!m_Results)
            KM_LOG(Error, NoResults);
    }
    // Comes after the reading, which needs the analyzer. Missing results are logged but don't
    // change the return value, which tells about the deletion.
    const HRESULT hr = CKMItemProcessorDirectShow::DeleteGraph();
    if (FAILED(hr))
        KM_LOG(Error, L"DeleteGraph failed with 0x%08X", hr);
    return hr;
}
