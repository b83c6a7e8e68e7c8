/*
 * Takes an item through its life: CreateGraph makes an empty filter graph and lets a derived class
 * fill it, StartGraph cuts it to the range and runs it, and DeleteGraph closes it. The graph and
 * its settings lie in the ItemGraph base, which m_run gets by reference and works on. Derived
 * classes end their graph with BuildEncoderPart, which opens the target once the encoder's sink is
 * known.
 */
#include "KMTTranscoder/ItemProcessor/KMItemProcessorDirectShow.h"

#include "KMTTranscoder/Options/OptionContainer.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

namespace
{
constexpr StandstillRule Standstill{18'000, false, L"Warning: possible wmv hang detected -> break encoding"};
}

CKMItemProcessorDirectShow::CKMItemProcessorDirectShow(CTranscoderProgress* pProgress,
                                                       IKMTranscoderItemConfigurator* pItemToTranscode,
                                                       const wchar_t* wszTargetFilePath)
    : m_run(*this, Standstill, wszTargetFilePath)
{
    m_pProgress = pProgress;
    m_pItemToTranscode = pItemToTranscode;
}

CKMItemProcessorDirectShow::~CKMItemProcessorDirectShow()
{
    // Virtual calls in a destructor don't reach derived classes, so what their DeleteGraph adds
    // happens only if the job has called it.
    CKMItemProcessorDirectShow::DeleteGraph();
}

HRESULT CKMItemProcessorDirectShow::CreateGraph()
try
{
    // An object holds one graph at a time, and a second call must not replace a running one.
    if (m_pGraphBuilder)
        return E_UNEXPECTED;
    if (!m_pProgress || !m_pItemToTranscode)
        return E_POINTER;
    CComPtr<IKMTranscoderOptionGenericProfile> option;
    // The option may be absent. Then the profile stays as it was constructed and the pass count
    // stays 1.
    if (SUCCEEDED(GetOptionById(m_pItemToTranscode.p, KMT_OPTION_GENERICPROFILE, &option)))
    {
        CComPtr<IKMTranscoderProfileGeneric> profile;
        KM_TRY(option->GetProfile(&profile));
        KM_TRY(SetProfile(CProfileWrapper(nullptr, profile)));
        m_nPassCount = m_profileWrapper.GetEncodingPass();
    }
    KM_TRY(m_pGraphBuilder.CoCreateInstance(CLSID_FilterGraph));
    KM_TRY(m_pGraphFactoryRegistry.Result());
    KM_TRY(OnCreateCustomGraph());
    // Comes last because a writer enters the graph only with the encoder part, in
    // OnCreateCustomGraph.
    return m_run.ListenToAsfWriter();
}
KM_END_METHOD

HRESULT CKMItemProcessorDirectShow::BuildEncoderPart(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                                     PinList& videoPinList, PinList& audioPinList,
                                                     PinList& subpicturePinList)
{
    // Taking the address of a CComPtr expects it to be empty, as the old reference would not be
    // released.
    m_pFileWriter = nullptr;
    if (IsWindowsMedia()) // its writer begins with a temporary file
        KM_CHECK_CALL(CheckTempFolder());
    KM_CHECK_CALL(m_pGraphFactoryRegistry->AppendEncoderGraph(pOptions, pObjectInfo, m_profileWrapper, m_pGraphBuilder,
                                                              videoPinList, audioPinList, subpicturePinList,
                                                              &m_pFileWriter));
    return m_run.Open(pOptions, m_profileWrapper.GetTargetFormat().needsStream);
}

HRESULT CKMItemProcessorDirectShow::StartGraph()
{
    if (!m_pGraphBuilder)
        return E_POINTER;
    // The order matters: CutToRange needs the source's duration and replaces it with that of the
    // range, and the position has to be set before the run starts. For a source of 600 seconds and
    // a range from 60 to 120, 60 seconds remain.
    ReadGraphDuration();
    KM_TRY(OnRestrictDurationByRange());
    return m_run.Start();
}

HRESULT CKMItemProcessorDirectShow::WaitForGraphStop(IKMTranscoderController* controller)
{
    // The controller is dereferenced without a test, so it must not be null.
    return m_run.Wait(*controller);
}

HRESULT CKMItemProcessorDirectShow::DeleteGraph()
{
    m_run.Close(m_llDuration);
    return S_OK;
}

void CKMItemProcessorDirectShow::ReadGraphDuration()
{
    const CComQIPtr<IMediaSeeking> seeking(m_pGraphBuilder);
    DWORD capabilities = 0;
    LONGLONG duration = 0;
    if (seeking && SUCCEEDED(seeking->GetCapabilities(&capabilities)) && SUCCEEDED(seeking->GetDuration(&duration)))
        m_llDuration = duration;
}

HRESULT CKMItemProcessorDirectShow::OnRestrictDurationByRange()
{
    CComPtr<IKMTranscoderOptionRange> option;
    // Without a range option nothing is sought, and the duration read from the graph remains.
    if (FAILED(GetOptionById(m_pItemToTranscode.p, KMT_OPTION_RANGE, &option)))
        return S_OK;
    const ItemRange range = GetItemRange(m_pItemToTranscode);
    m_nRangeBegin = range.begin;
    m_nRangeEnd = range.end;
    return CutToRange(m_llDuration);
}
