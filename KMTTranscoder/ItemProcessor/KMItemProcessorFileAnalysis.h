// Runs the first picture stream of a file through the video analyzer; nothing is written.
#pragma once

#include "KMTTranscoder/ItemProcessor/KMItemProcessorDirectShow.h"

#include <KavoFilters.h>

#include <optional>

class CKMItemProcessorFileAnalysis : public CKMItemProcessorDirectShow
{
public:
    CKMItemProcessorFileAnalysis(CTranscoderProgress* pProgress, IKMTranscoderItemConfigurator* pItemToTranscode,
                                 const wchar_t* wszSourceUri);

    // Fails when the run ends without results.
    HRESULT WaitForGraphStop(IKMTranscoderController* controller) override;
    HRESULT DeleteGraph() override;
    // After DeleteGraph. None when the job failed, or was cancelled before the first picture.
    const std::optional<VideoAnalysisResults>& GetResults() const { return m_Results; }

    static HRESULT DecodeVideoPins(IGraphBuilder* pGraph, IKMRTTObjectInfo* pObjectInfo, PinList& videoPinList);

protected:
    HRESULT OnCreateCustomGraph() override;

private:
    HRESULT BuildAnalysisGraph(IKMRTTObjectInfo* pObjectInfo);
    HRESULT SeekToMiddle();
    HRESULT RunFromStart();
    std::optional<VideoAnalysisResults> ReadResults() const;

    std::wstring m_strSourceUri;
    CComPtr<IBaseFilter> m_pVideoAnalyzer;
    std::optional<VideoAnalysisResults> m_Results;
    bool m_bStartsInMiddle = false;
};
