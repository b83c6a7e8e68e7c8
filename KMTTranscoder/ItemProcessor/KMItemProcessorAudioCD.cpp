/*
 * Builds the graph for one CD track: the block range is read from the track info, a source filter
 * is added for it, and its single pin goes straight to BuildEncoderPart. The steps are chained by
 * hr, so after a failure the later ones are skipped and the job gets one common error code.
 */
#include "KMTTranscoder/ItemProcessor/KMItemProcessorAudioCD.h"

#include "KMTTranscoder/GraphBuilders/Source/AudioCdSource.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "Runtime/KMRuntimeLogger.h"

// Without a target path the track info is dropped, and OnCreateCustomGraph then refuses with
// E_POINTER.
CKMItemProcessorAudioCD::CKMItemProcessorAudioCD(CTranscoderProgress* pProgress,
                                                 IKMTranscoderItemConfigurator* pItemToTranscode,
                                                 const wchar_t* wszTargetFilePath, IKMCdRipTrackInfo* pTrackInfo,
                                                 IKMCdRipBlockAccess* pBlockAccess)
    : CKMItemProcessorDirectShow(pProgress, pItemToTranscode, wszTargetFilePath),
      m_pTrackInfo(wszTargetFilePath ? pTrackInfo : nullptr), m_pBlockAccess(pBlockAccess)
{
    m_nAudioStreamCount = 1;
}

HRESULT CKMItemProcessorAudioCD::OnCreateCustomGraph()
{
    if (!m_pTrackInfo || !m_pBlockAccess)
        return E_POINTER;
    GraphBuilders::AudioCdBlocks blocks;
    HRESULT hr = GraphBuilders::GetAudioCdBlocks(m_pTrackInfo, blocks);
    // A data track leaves at once, without the error code that is set below for failures in
    // building.
    if (SUCCEEDED(hr) && !blocks.IsAudio())
        return E_UNEXPECTED;

    CComPtr<IKMTranscoderOptions> pOptions;
    CComPtr<IPin> pPin;
    CComPtr<IKMRTTObjectInfo> pObjectInfo;
    if (SUCCEEDED(hr))
        hr = m_pItemToTranscode->GetItemOptions(&pOptions);
    if (SUCCEEDED(hr))
        hr = GraphBuilders::AddAudioCdSource(m_pGraphBuilder, m_pBlockAccess, blocks, pOptions, &pPin, &pObjectInfo);
    // After a failure above, the list holds a null pin, but then BuildEncoderPart isn't called.
    PinList videoPinList, audioPinList{pPin}, subpicturePinList;
    if (SUCCEEDED(hr))
        hr = KM_CALL(BuildEncoderPart(pOptions, pObjectInfo, videoPinList, audioPinList, subpicturePinList));
    if (FAILED(hr))
        m_pProgress->SetErrorCode(KMT_Error_BuildEncoderGraph);
    else
        LogGraph();
    return hr;
}

HRESULT CKMItemProcessorAudioCD::DeleteGraph()
{
    if (const HRESULT hr = CKMItemProcessorDirectShow::DeleteGraph(); FAILED(hr))
        KM_LOG(Error, L"DeleteGraph failed with 0x%08X", hr);
    // Read only after the base class has closed the run, because closing is what writes the
    // metadata.
    const HRESULT hrWriteMetadata = m_run.GetTarget().GetMetadataResult();
    if (FAILED(hrWriteMetadata))
        KM_LOG(Error, L"Writing metadata failed with 0x%08X", hrWriteMetadata);
    return hrWriteMetadata;
}
