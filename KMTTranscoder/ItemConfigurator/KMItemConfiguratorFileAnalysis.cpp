/*
 * Sets up a file item for video analysis and keeps hold of its result option, through which the
 * job's findings reach clients. A file with sound alone passes ReadSource but is refused here.
 */
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorFileAnalysis.h"

#include "KMTTranscoder/Options/ListOptions.h"
#include "KMTTranscoder/Options/ValueOptions.h"

HRESULT CKMItemConfiguratorFileAnalysis::Initialize(BSTR bstrUri)
{
    StreamCountInfo streams;
    KM_TRY(ReadSource(bstrUri, streams));
    if (!streams.videoStreamCount)
        return E_FAIL;

    KM_TRY(AddOption<COptionUseItem>(KMT_OPTION_USEITEM));
    KM_TRY(AddOption<COptionVideoAnalysisResult>(KMT_OPTION_VIDEOANALYSISRESULT, [this](auto& option) {
        m_pResult = &option;
        return S_OK;
    }));
    return KM_CALL(AddOption<COptionChapters>(KMT_OPTION_CHAPTERS));
}

// Replaces all values under the lock that the getters take.
void COptionVideoAnalysisResult::SetResults(const VideoAnalysisResults& results)
{
    const ObjectLock lock(this);
    m_results = results;
}
