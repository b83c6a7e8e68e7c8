// What the file-analysis transcoder looks at: a root and an item for each file, which also tells what was found.
#pragma once

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorFile.h"
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorPlainFileRoot.h"

#include <KavoFilters.h>

// The object's lock guards the results: the job writes them while clients may read.
class CKMItemConfiguratorFileAnalysis : public CKMItemConfiguratorSourceFile,
                                        public IKMTranscoderOptionVideoAnalysisResult
{
public:
    BEGIN_COM_MAP(CKMItemConfiguratorFileAnalysis)
    COM_INTERFACE_ENTRY(IKMTranscoderOptionVideoAnalysisResult)
    COM_INTERFACE_ENTRY(IKMTranscoderItemConfigurator)
    END_COM_MAP()
    ULONG AddRef() override = 0;
    ULONG Release() override = 0;

    HRESULT Initialize(BSTR bstrUri); // refuses a file without a picture
    void SetResults(const VideoAnalysisResults& results);

    HRESULT get_AvgTimePerFrame(LONGLONG* pTime) override { return Get(&Results::AvgTimePerFrame, pTime); }
    HRESULT get_IsTelecined(VARIANT_BOOL* pTelecined) override { return Get(&Results::Telecined, pTelecined); }
    HRESULT get_IsInterlaced(VARIANT_BOOL* pInterlaced) override { return Get(&Results::Interlaced, pInterlaced); }
    HRESULT get_IsTopFieldFirst(VARIANT_BOOL* pTopFirst) override { return Get(&Results::TopFieldFirst, pTopFirst); }
    HRESULT get_Width(LONG* pWidth) override { return Get(&Results::Width, pWidth); }
    HRESULT get_Height(LONG* pHeight) override { return Get(&Results::Height, pHeight); }
    HRESULT get_CropTop(LONG* pCropTop) override { return Get(&Results::CropTop, pCropTop); }
    HRESULT get_CropLeft(LONG* pCropLeft) override { return Get(&Results::CropLeft, pCropLeft); }
    HRESULT get_CropRight(LONG* pCropRight) override { return Get(&Results::CropRight, pCropRight); }
    HRESULT get_CropBottom(LONG* pCropBottom) override { return Get(&Results::CropBottom, pCropBottom); }

private:
    using Results = VideoAnalysisResults;
    template <class Field, class Value> HRESULT Get(Field Results::*field, Value* pValue)
    {
        if (!pValue)
            return E_POINTER;
        const ObjectLock lock(this);
        if constexpr (std::is_same_v<Value, VARIANT_BOOL>)
            *pValue = m_results.*field ? VARIANT_TRUE : VARIANT_FALSE;
        else
            *pValue = m_results.*field;
        return S_OK;
    }

    Results m_results{};
};

using CKMItemConfiguratorFileAnalysisRoot = CKMItemConfiguratorPlainFileRoot<CKMItemConfiguratorFileAnalysis>;
