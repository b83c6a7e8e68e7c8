// Looks at the pictures as they pass, and tells the graph when it has seen enough.
#include "Media/PictureAnalysis.h"
#include "PictureStage.h"

namespace Media
{
namespace
{
// The settings lock guards the results; the measuring belongs to the delivering thread.
class VideoAnalyzer : public With<PictureStage, IKMVideoAnalysisResults>
{
public:
    VideoAnalyzer(IUnknown* outer, HRESULT*) : With(L"Video Analyzer", outer, CLSID_VideoAnalyzer) {}
    // Of the last run; E_FAIL when it brought no picture.
    HRESULT GetResults(VideoAnalysisResults* results) override
    {
        if (!results)
            return E_POINTER;
        if (results->cbSize != sizeof(VideoAnalysisResults))
            return E_INVALIDARG;
        const CAutoLock lock(&m_settingsLock);
        if (!m_results)
            return E_FAIL;
        *results = *m_results;
        return S_OK;
    }

protected:
    void AddSteps(const PictureFormat&, PictureSteps&) override {}
    HRESULT OnStart() override
    {
        return Guarded([&] {
            m_analysis.emplace(InputStream(0).frameRate);
            const CAutoLock lock(&m_settingsLock);
            m_results.reset();
            return S_OK;
        });
    }
    HRESULT Process(int input, MediaUnit unit) override
    {
        const HRESULT hr = Measure(unit.frame.get(), unit.timeBase);
        return FAILED(hr) ? hr : PictureStage::Process(input, std::move(unit));
    }
    HRESULT OnInputEnd(int input) override
    {
        const HRESULT hr = Measure(nullptr, MediaTimeBase);
        return FAILED(hr) ? hr : PictureStage::OnInputEnd(input);
    }
    void OnStop() override
    {
        m_analysis.reset();
        PictureStage::OnStop();
    }

private:
    static constexpr int Enough = 250; // pictures

    HRESULT Measure(const AVFrame* picture, AVRational timeBase)
    {
        if (!m_analysis)
            return S_OK;
        const HRESULT hr = m_analysis->Put(picture, timeBase);
        if (FAILED(hr))
            return hr;
        if (m_analysis->Count() > 0)
        {
            const CAutoLock lock(&m_settingsLock);
            m_results = m_analysis->GetResults();
        }
        if (!picture || m_analysis->Count() >= Enough)
        {
            m_analysis.reset();
            NotifyEvent(EC_ANALYSIS_COMPLETE, 0, 0);
        }
        return S_OK;
    }

    std::optional<PictureAnalysis> m_analysis; // until it is complete
    std::optional<VideoAnalysisResults> m_results;
};

const ClassRegistration registration(ClassEntry{CLSID_VideoAnalyzer, CreateComponent<VideoAnalyzer>,
                                                L"Video Analyzer"});
} // namespace
} // namespace Media
