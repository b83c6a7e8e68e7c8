// What the file-analysis transcoder looks at: a root and an item for each file, which also tells what was found.
#pragma once

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorFile.h"
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorPlainFileRoot.h"

#include <KavoFilters.h>

// The lock guards the results: the job writes them while clients may read.
class COptionVideoAnalysisResult : public COptionObject<IKMTranscoderOptionVideoAnalysisResult>
{
public:
    // Swaps the whole set in one step. Each getter locks for itself, so two getters called in a
    // row may see values from before and after a call.
    void SetResults(const VideoAnalysisResults& results);

    HRESULT get_AvgTimePerFrame(LONGLONG* pTime) override { return Tell(&Results::AvgTimePerFrame, pTime); }
    HRESULT get_IsTelecined(VARIANT_BOOL* pTelecined) override { return Tell(&Results::Telecined, pTelecined); }
    HRESULT get_IsInterlaced(VARIANT_BOOL* pInterlaced) override { return Tell(&Results::Interlaced, pInterlaced); }
    HRESULT get_IsTopFieldFirst(VARIANT_BOOL* pTopFirst) override { return Tell(&Results::TopFieldFirst, pTopFirst); }
    HRESULT get_Width(LONG* pWidth) override { return Tell(&Results::Width, pWidth); }
    HRESULT get_Height(LONG* pHeight) override { return Tell(&Results::Height, pHeight); }
    HRESULT get_CropTop(LONG* pCropTop) override { return Tell(&Results::CropTop, pCropTop); }
    HRESULT get_CropLeft(LONG* pCropLeft) override { return Tell(&Results::CropLeft, pCropLeft); }
    HRESULT get_CropRight(LONG* pCropRight) override { return Tell(&Results::CropRight, pCropRight); }
    HRESULT get_CropBottom(LONG* pCropBottom) override { return Tell(&Results::CropBottom, pCropBottom); }

private:
    using Results = VideoAnalysisResults;
    // The getters share this one path: the member pointer picks the field, and the lock is held
    // only while that field is copied.
    template <class Field, class Value> HRESULT Tell(Field Results::*field, Value* pValue)
    {
        if (!pValue)
            return E_POINTER;
        const ObjectLock lock(this);
        // VARIANT_TRUE is -1, not 1, so a plain assignment of a bool would give clients the wrong
        // value for true.
        if constexpr (std::is_same_v<Value, VARIANT_BOOL>)
            *pValue = m_results.*field ? VARIANT_TRUE : VARIANT_FALSE;
        else
            *pValue = m_results.*field;
        return S_OK;
    }

    // Until SetResults is called the getters return S_OK with these initial values, so success
    // doesn't tell that an analysis has run.
    Results m_results{};
};

class CKMItemConfiguratorFileAnalysis : public CKMItemConfiguratorSourceFile
{
public:
    HRESULT Initialize(BSTR bstrUri); // refuses a file without a picture
    // Needs a successful Initialize first, since that is what sets m_pResult.
    void SetResults(const VideoAnalysisResults& results) { m_pResult->SetResults(results); }

private:
    // Counted reference to the option created in Initialize, so it stays valid as long as the
    // item.
    CComPtr<COptionVideoAnalysisResult> m_pResult;
};

using CKMItemConfiguratorFileAnalysisRoot = CKMItemConfiguratorPlainFileRoot<CKMItemConfiguratorFileAnalysis>;
