/*
 * Holds the DirectShow graph of one conversion and does the work that its users share: copying the
 * profile, trying out the temporary folder, seeking, running and stopping. The profile has to be
 * set before a cut, because the target format decides how far SeekToRange must go. CutToRange
 * derives the duration from the range members and then has SeekToRange apply them to the graph.
 */
#include "KMTTranscoder/ItemProcessor/ItemGraph.h"

#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "KMTTranscoder/Profiles/GenericProfile.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoFilters.h>
#include <comutils.h>
#include <wmsdk.h>

#include <algorithm>

HRESULT ItemGraph::SetProfile(const CProfileWrapper& profileWrapper)
{
    CComPtr<IKMTranscoderProfileGeneric> pGeneric;
    KM_TRY(profileWrapper.GetGenericProfile(&pGeneric));
    CComPtr<IKMTranscoderProfile> pTyped = profileWrapper.GetOldProfile(), pClone;
    // The cast finds only profiles of our own class. Another implementation gives null here and is
    // kept by reference, not copied.
    if (const auto* const pOwn = dynamic_cast<CKMTranscoderProfileGeneric*>(pGeneric.p))
    {
        CComPtr<CComObject<CKMTranscoderProfileGeneric>> pCopy;
        KM_TRY(CComUtils::CreateComObject<CKMTranscoderProfileGeneric>(&pCopy));
        KM_TRY(pCopy->CopyFrom(*pOwn));
        pGeneric = pCopy.p;
    }
    // A typed profile that can't be cloned is used as it is, so a failing clone is no error.
    if (pTyped && SUCCEEDED(pTyped->CloneProfile(&pClone)) && pClone)
        pTyped = pClone;
    m_profileWrapper = CProfileWrapper(pTyped, pGeneric);
    return pTyped || pGeneric ? S_OK : E_POINTER;
}

bool ItemGraph::IsWindowsMedia() const
{
    return m_profileWrapper.GetTargetFormat().isWindowsMedia;
}

HRESULT ItemGraph::CheckTempFolder()
{
    const std::wstring path = MakeTempFile(GetTempFolder(), L"KMT");
    if (!path.empty())
    {
        DeleteFileW(path.c_str());
        return S_OK;
    }
    // The last error is that of MakeTempFile, so no other call may come between the two.
    m_pProgress->SetErrorCode(GetLastError() == ERROR_HANDLE_DISK_FULL ? KMT_Error_NotEnoughSpace
                                                                       : KMT_Error_NotValidPath);
    return E_FAIL;
}

void ItemGraph::LogGraph(const Location& caller)
{
    if (!KMRuntimeLogger::IsLoggerAvailable())
        return;
    std::wstring description;
    DirectShowHelper::GetGraphDescription(m_pGraphBuilder, description);
    KMRuntimeLogger::Log(KMRuntimeLogger::Severity::Info, caller, (L"Graph: " + description).c_str());
}

HRESULT ItemGraph::Stop()
{
    // A job stops its graph whatever happened before, so a graph that was never created has to be
    // answered here.
    return m_pGraphBuilder ? CComQIPtr<IMediaControl>(m_pGraphBuilder)->Stop() : E_POINTER;
}

HRESULT ItemGraph::RunFrom(LONGLONG position)
{
    // The stop value is a mere placeholder: with NoPositioning the graph keeps its stop position,
    // and the end of a cut range survives.
    LONGLONG stop = -1;
    KM_TRY(CComQIPtr<IMediaSeeking>(m_pGraphBuilder)
               ->SetPositions(&position, AM_SEEKING_AbsolutePositioning, &stop, AM_SEEKING_NoPositioning));
    return CComQIPtr<IMediaControl>(m_pGraphBuilder)->Run();
}

HRESULT ItemGraph::CutToRange(LONGLONG sourceDuration, const Location& caller)
{
    // With begin 100,000,000, end 300,000,000 and an unknown duration of 0, toEnd is false and the
    // result is 200,000,000, or 20 seconds. An open end with an unknown duration gives 0 or less,
    // which max turns into 0.
    const bool toEnd = m_nRangeEnd < 0 || (sourceDuration > 0 && m_nRangeEnd >= sourceDuration);
    m_llDuration = std::max<LONGLONG>(0, (toEnd ? sourceDuration : m_nRangeEnd) - m_nRangeBegin);
    // Also where the range seems to hold all: what a source tells of its length may be a guess.
    const HRESULT hr = SeekToRange(caller);
    return toEnd && m_nRangeBegin == 0 ? S_OK : hr;
}

HRESULT ItemGraph::SeekToRange(const Location& caller)
{
    const auto seek = [&](IUnknown* object) -> HRESULT {
        CComPtr<IMediaSeeking> pMediaSeeking;
        KM_CHECK_CALL_AT(caller, object->QueryInterface(&pMediaSeeking));
        KM_CHECK_CALL_AT(caller, pMediaSeeking->SetTimeFormat(&TIME_FORMAT_MEDIA_TIME));
        KM_CHECK_CALL_AT(caller, pMediaSeeking->SetPositions(
                                     &m_nRangeBegin, AM_SEEKING_AbsolutePositioning, &m_nRangeEnd,
                                     m_nRangeEnd <= -1 ? AM_SEEKING_NoPositioning : AM_SEEKING_AbsolutePositioning));
        return S_OK;
    };
    // A failed seek doesn't return yet, whatever the format: the pins before a Windows Media
    // writer may still accept one. Without such a writer the graph's own result stands.
    const HRESULT hr = seek(m_pGraphBuilder);
    if (SUCCEEDED(hr) && !IsWindowsMedia())
        return hr;
    // The Windows Media writer doesn't pass a position on to the pins before it.
    CComPtr<IBaseFilter> pWMASFWriter;
    if (FAILED(
            KM_CALL_AT(caller, DirectShowHelper::FindFilterByCLSID(m_pGraphBuilder, CLSID_WMAsfWriter, &pWMASFWriter))))
        return hr;
    DirectShowHelper::CPinEnumerator pins(pWMASFWriter);
    CComPtr<IPin> pPin, pConnectedPin;
    // Unconnected inputs are skipped, but one connected pin that refuses the seek fails the whole
    // cut.
    while (SUCCEEDED(pins.NextByDirection(&pPin, PINDIR_INPUT)))
        if (SUCCEEDED(KM_CALL_AT(caller, DirectShowHelper::GetConnectedPin(pPin, &pConnectedPin))))
            KM_TRY(seek(pConnectedPin));
    return S_OK;
}
