// What a session tells about itself, and how it is moved.
#include "KMTTranscoder/GraphBuilders/SourceInfo.h"
#include "KMTTranscoder/Realtime/Session.h"
#include "KMTTranscoder/Realtime/SizeEstimate.h"

#include <algorithm>
#include <cstdlib>

namespace
{
// DirectShow media time counts in units of 100 ns, while a session's positions and durations are
// in milliseconds: 2500000000 units are 250000 ms.
constexpr LONGLONG UnitsPerMS = 10000;

// CheckCapabilities answers S_FALSE when just some of the bits are there, which SUCCEEDED would
// let through, hence the comparison with S_OK. It also writes the bits it found into its argument,
// which is a copy here.
bool HasCapabilities(IMediaSeeking* pSeeking, DWORD capabilities)
{
    return pSeeking->CheckCapabilities(&capabilities) == S_OK;
}

// The limits keep the cast defined for values that a LONG can't hold. Fractions are cut off: 90500
// ms gives 90. A negative rest stays negative.
LONG ToSeconds(double milliseconds)
{
    return static_cast<LONG>(std::clamp<double>(milliseconds / 1000, INT32_MIN, INT32_MAX));
}
} // namespace

// The one that the metadata tell, else the graph's; 0 without either.
LONGLONG CKMTTranscoderDirectShowDefaultSession::FindDuration()
{
    // With 61.5 seconds stated and 600000000 units from the graph, 61500 and 60000 ms are
    // compared. They differ by 1500, so the warning is logged, and 61500 is still the result.
    const auto stated = GraphBuilders::GetStatedDuration(m_pObjectInfo);
    const LONGLONG ofMetaData = stated ? static_cast<LONGLONG>(stated->seconds * 1000) : 0;
    const CComQIPtr<IMediaSeeking> pSeeking(m_pGraph);
    LONGLONG units = 0;
    const LONGLONG ofGraph = pSeeking && SUCCEEDED(pSeeking->GetDuration(&units)) ? units / UnitsPerMS : 0;
    if (ofMetaData > 0 && ofGraph > 0 && std::abs(ofMetaData - ofGraph) > 1000)
        KM_LOG(Warning, L"Duration difference is greater than a second");
    return ofMetaData > 0 ? ofMetaData : ofGraph;
}

HRESULT CKMTTranscoderDirectShowDefaultSession::GetDuration(LONGLONG* pDuration)
try
{
    KM_PROFILE_SCOPE();
    KM_OUT(pDuration);
    *pDuration = 0;
    const std::lock_guard lock(m_lock);
    // The search runs while no duration is known. A positive result is kept for good; without one
    // the old value stays and the next call searches again.
    if (const LONGLONG found = m_llDuration > 0 ? 0 : FindDuration(); found > 0)
        m_llDuration = found;
    const auto duration = static_cast<double>(m_llDuration.Get());
    // The rest is counted from the position last asked for, not from how far the graph has come. A
    // duration of 600000 with a next position of 150000 gives 450 seconds left of 600.
    m_pOptionGetSourceInfo->SetRemainingDuration(ToSeconds(duration - static_cast<double>(m_llNextPositionMS.Get())));
    m_pOptionGetSourceInfo->SetTotalDuration(ToSeconds(duration));
    *pDuration = m_llDuration;
    return S_OK;
}
KM_END_METHOD

HRESULT CKMTTranscoderDirectShowDefaultSession::GetEstimatedTargetSize(LONGLONG* pSize)
try
{
    KM_PROFILE_SCOPE();
    KM_OUT(pSize);
    *pSize = 0;
    // GetDuration takes m_lock again further down, as it does below SetCurrentPosition, so this
    // must remain a lock that one thread can take more than once.
    const std::lock_guard lock(m_lock);
    // A negative value means that no estimate has been made. The first success is kept, while a
    // failure leaves it negative, so the next call tries again.
    if (m_llEstimatedFileSize < 0)
    {
        LONGLONG duration = 0, size = 0;
        VARIANT_BOOL hasVideo = VARIANT_FALSE, hasAudio = VARIANT_FALSE;
        KM_TRY(GetDuration(&duration));
        if (duration < 0)
            return E_FAIL;
        m_pOptionGetSourceInfo->HasVideo(&hasVideo);
        m_pOptionGetSourceInfo->HasAudio(&hasAudio);
        KM_TRY(EstimateStreamSize(
            m_pProfile, {m_pObjectInfo, duration, hasVideo != VARIANT_FALSE, hasAudio != VARIANT_FALSE}, size));
        m_llEstimatedFileSize = size;
    }
    *pSize = m_llEstimatedFileSize;
    return S_OK;
}
KM_END_METHOD

HRESULT CKMTTranscoderDirectShowDefaultSession::GetCurrentPosition(LONGLONG* pPosition)
{
    KM_PROFILE_SCOPE();
    KM_OUT(pPosition);
    *pPosition = 0;
    const std::lock_guard lock(m_lock);
    // Without a graph there is nothing to ask, so the position last requested is the answer.
    if (!m_pGraph)
    {
        *pPosition = m_llNextPositionMS;
        return S_OK;
    }
    CComPtr<IMediaSeeking> pSeeking;
    GUID format{};
    LONGLONG position = 0;
    KM_TRY(m_pGraph.QueryInterface(&pSeeking));
    if (!HasCapabilities(pSeeking, AM_SEEKING_CanGetCurrentPos))
        return E_FAIL;
    KM_TRY(pSeeking->GetTimeFormat(&format));
    KM_TRY(pSeeking->GetCurrentPosition(&position));
    // The graph may count in frames or bytes, for instance, and the division below is right for
    // media time only. The source position is passed by value, so the result can go into the same
    // variable.
    if (format != TIME_FORMAT_MEDIA_TIME)
        KM_TRY(pSeeking->ConvertTimeFormat(&position, &TIME_FORMAT_MEDIA_TIME, position, &format));
    // Until the first data have come through, the graph doesn't know where it is.
    *pPosition = std::max(position / UnitsPerMS, m_run.startMS);
    return S_OK;
}

HRESULT CKMTTranscoderDirectShowDefaultSession::CanSetCurrentPosition(LONGLONG llPosition, VARIANT_BOOL* pCan)
{
    KM_PROFILE_SCOPE();
    KM_OUT(pCan);
    *pCan = VARIANT_FALSE;
    const std::lock_guard lock(m_lock);
    // A graph that can't seek gives a plain no with S_OK, not a failure. Without a graph the range
    // check alone decides.
    if (m_pGraph)
    {
        CComPtr<IMediaSeeking> pSeeking;
        KM_TRY(m_pGraph.QueryInterface(&pSeeking));
        if (!HasCapabilities(pSeeking,
                             AM_SEEKING_CanSeekAbsolute | AM_SEEKING_CanGetCurrentPos | AM_SEEKING_CanGetDuration))
            return S_OK;
    }
    LONGLONG duration = 0;
    KM_TRY(GetDuration(&duration));
    // Both ends count as valid. While the duration is unknown it is 0, so 0 is the one position
    // accepted.
    if (0 <= llPosition && llPosition <= duration)
        *pCan = VARIANT_TRUE;
    return S_OK;
}

HRESULT CKMTTranscoderDirectShowDefaultSession::SetCurrentPosition(LONGLONG llPosition)
{
    KM_PROFILE_SCOPE();
    const std::lock_guard lock(m_lock);
    // Stored ahead of the check, so the position stays noted even when it is refused with E_FAIL.
    m_llNextPositionMS = llPosition;
    m_pOptionGetSourceInfo->SetRemainingDuration(
        ToSeconds(static_cast<double>(m_llDuration.Get()) - static_cast<double>(llPosition)));
    VARIANT_BOOL can = VARIANT_FALSE;
    if (FAILED(CanSetCurrentPosition(llPosition, &can)) || !can)
        return E_FAIL;
    // A started session is moved through RestartAt. Before the start it is enough to note the
    // place, which GetCurrentPosition also uses as its lower limit once there is a graph.
    if (m_run.isStarted)
        return RestartAt(llPosition);
    m_run.startMS = llPosition;
    return S_OK;
}

HRESULT CKMTTranscoderDirectShowDefaultSession::GetCurrentSpeed(double* pSpeed)
{
    KM_PROFILE_SCOPE();
    KM_OUT(pSpeed);
    *pSpeed = m_dblCurrentSpeed;
    return S_OK;
}

HRESULT CKMTTranscoderDirectShowDefaultSession::CanSetCurrentSpeed(double dblSpeed, VARIANT_BOOL* pCan)
{
    KM_PROFILE_SCOPE();
    KM_OUT(pCan);
    *pCan = dblSpeed == 1.0 ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}

// Accepts 1.0 and changes nothing; 1.5, say, gets E_INVALIDARG. CanSetCurrentSpeed must give the
// matching answer.
HRESULT CKMTTranscoderDirectShowDefaultSession::SetCurrentSpeed(double dblSpeed)
{
    KM_PROFILE_SCOPE();
    return dblSpeed == 1.0 ? S_OK : E_INVALIDARG;
}
