#include "KMTTranscoder/ItemProcessor/ItemGraph.h"

#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "KMTTranscoder/Profiles/GenericProfile.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoFilters.h>
#include <comutils.h>
#include <wmsdk.h>

HRESULT ItemGraph::SetProfile(const CProfileWrapper& profileWrapper)
{
    CComPtr<IKMTranscoderProfileGeneric> pGeneric;
    KM_TRY(profileWrapper.GetGenericProfile(&pGeneric));
    CComPtr<IKMTranscoderProfile> pTyped = profileWrapper.GetOldProfile(), pClone;
    if (const auto* const pOwn = dynamic_cast<CKMTranscoderProfileGeneric*>(pGeneric.p))
    {
        CComPtr<CComObject<CKMTranscoderProfileGeneric>> pCopy;
        KM_TRY(CComUtils::CreateComObject<CKMTranscoderProfileGeneric>(&pCopy));
        KM_TRY(pCopy->CopyFrom(*pOwn));
        pGeneric = pCopy.p;
    }
    if (pTyped && SUCCEEDED(pTyped->CloneProfile(&pClone)) && pClone)
        pTyped = pClone;
    m_profileWrapper = CProfileWrapper(pTyped, pGeneric);
    return m_profileWrapper.GetProfileType(&m_bstrProfileType);
}

bool ItemGraph::IsProfileType(const wchar_t* wszProfileType) const
{
    return IsEqualString(m_bstrProfileType, wszProfileType);
}

bool ItemGraph::IsWindowsMedia() const
{
    return m_profileWrapper.GetTargetFormat().isWindowsMedia;
}

void ItemGraph::LogGraph(const std::source_location& caller)
{
    if (!KMRuntimeLogger::IsLoggerAvailable())
        return;
    std::wstring description;
    DirectShowHelper::GetGraphDescription(m_pGraphBuilder, description);
    KMRuntimeLogger::Log(KMRuntimeLogger::Severity::Info, caller, (L"Graph: " + description).c_str());
}

HRESULT ItemGraph::Stop()
{
    return m_pGraphBuilder ? CComQIPtr<IMediaControl>(m_pGraphBuilder)->Stop() : E_POINTER;
}

HRESULT ItemGraph::RunFrom(LONGLONG position)
{
    LONGLONG stop = -1;
    KM_TRY(CComQIPtr<IMediaSeeking>(m_pGraphBuilder)
               ->SetPositions(&position, AM_SEEKING_AbsolutePositioning, &stop, AM_SEEKING_NoPositioning));
    return CComQIPtr<IMediaControl>(m_pGraphBuilder)->Run();
}

HRESULT ItemGraph::SeekToRange()
{
    const auto seek = [this](IUnknown* object) -> HRESULT {
        CComPtr<IMediaSeeking> pMediaSeeking;
        KM_CHECK_CALL(object->QueryInterface(&pMediaSeeking));
        KM_CHECK_CALL(pMediaSeeking->SetTimeFormat(&TIME_FORMAT_MEDIA_TIME));
        KM_CHECK_CALL(
            pMediaSeeking->SetPositions(&m_nRangeBegin, AM_SEEKING_AbsolutePositioning, &m_nRangeEnd,
                                        m_nRangeEnd <= -1 ? AM_SEEKING_NoPositioning : AM_SEEKING_AbsolutePositioning));
        return S_OK;
    };
    const HRESULT hr = seek(m_pGraphBuilder);
    if (SUCCEEDED(hr) && !IsWindowsMedia())
        return hr;
    // The Windows Media writer doesn't pass a position on to the pins before it.
    CComPtr<IBaseFilter> pWMASFWriter;
    if (FAILED(KM_CALL(DirectShowHelper::FindFilterByCLSID(m_pGraphBuilder, CLSID_WMAsfWriter, &pWMASFWriter))))
        return hr;
    DirectShowHelper::CPinEnumerator pins(pWMASFWriter);
    CComPtr<IPin> pPin, pConnectedPin;
    while (SUCCEEDED(pins.NextByDirection(&pPin, PINDIR_INPUT)))
        if (SUCCEEDED(KM_CALL(DirectShowHelper::GetConnectedPin(pPin, &pConnectedPin))))
            KM_TRY(seek(pConnectedPin));
    return S_OK;
}
