/*
 * Translates the numbers a DVD reports into job states and error codes, and passes pictures and
 * item changes on to the client's callbacks. Initialize supplies both receivers and has to run
 * before the first report. A missing receiver makes a report a silent success, except for the
 * status, which fails without a progress node.
 */
#include "KMTTranscoder/TranscoderManager/KMVideoDvdProgressCallback.h"

#include "Runtime/KMRuntimeLogger.h"

namespace
{
// Has no named values; it only gives a raw status number a type for the log.
enum class DvdStatus : LONG
{
};
// By the disc's numbers.
constexpr TranscoderJobState States[] = {TranscoderJobState_Pending, TranscoderJobState_Running,
                                         TranscoderJobState_Paused,  TranscoderJobState_Finished,
                                         TranscoderJobState_Aborted, TranscoderJobState_Failed};
// The position is the disc's number, so the order is fixed: error 3 is KMT_Error_NotEnoughSpace.
constexpr KMT_Error Errors[] = {KMT_Error_NoError,        KMT_Error_General,       KMT_Error_CannotUseSource,
                                KMT_Error_NotEnoughSpace, KMT_Error_CopyProtected, KMT_Error_NotValidTarget};
} // namespace

HRESULT CKMVideoDvdProgressCallback::Initialize(CTranscoderProgress* pProgress,
                                                COptionCallbackRegistry* pOptionCallbackRegistry)
{
    m_pProgress = pProgress;
    m_pOptionCallbackRegistry = pOptionCallbackRegistry;
    if (m_pProgress)
        m_pProgress->SetProgress(0.0);
    return S_OK;
}

HRESULT CKMVideoDvdProgressCallback::OnProgress(double progress, LONG, LONG)
{
    // Zero and negative values are dropped, so a report can't set the bar back to the start.
    return m_pProgress && progress > 0.0 ? m_pProgress->SetProgress(progress) : S_OK;
}

HRESULT CKMVideoDvdProgressCallback::OnPreview(LONG width, LONG height, SAFEARRAY* pPicture)
{
    return m_pOptionCallbackRegistry ? m_pOptionCallbackRegistry->FirePreview(width, height, pPicture) : S_OK;
}

HRESULT CKMVideoDvdProgressCallback::OnThumbnail(LONG width, LONG height, SAFEARRAY* pPicture)
{
    return m_pOptionCallbackRegistry ? m_pOptionCallbackRegistry->FireThumbnail(width, height, pPicture) : S_OK;
}

HRESULT CKMVideoDvdProgressCallback::OnStatus(LONG status, LONG error)
{
    if (!m_pProgress)
        return E_UNEXPECTED;
    // The cast turns negative numbers into huge ones, -1 into 4294967295, so one comparison covers
    // both ends of the range 0 to 5.
    if (static_cast<ULONG>(status) < std::size(States))
        m_pProgress->SetJobState(States[status]);
    else
    {
        KM_LOG(Critical, L"Invalid status value: %s", KMRuntimeLogger::ToLogString(DvdStatus{status}));
        m_pProgress->SetJobState(TranscoderJobState_Failed);
        m_pProgress->SetErrorCode(KMT_Error_General);
    }
    // A number outside the table leaves the error code as it is.
    if (static_cast<ULONG>(error) < std::size(Errors))
        m_pProgress->SetErrorCode(Errors[error]);
    return S_OK;
}

HRESULT CKMVideoDvdProgressCallback::OnItemChange(BSTR item)
{
    return m_pOptionCallbackRegistry ? m_pOptionCallbackRegistry->FireVideoDvdItemChange(item) : S_OK;
}
