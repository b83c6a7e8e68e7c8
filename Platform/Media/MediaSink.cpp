/*
 * Gives filters that only have inputs the duties of a renderer in a DirectShow graph. OnProcessed
 * moves the position forwards and OnAllEnded notes the end, which is reported as EC_COMPLETE at
 * once or with the next Run; leaving the stopped state resets both. CSinkSeeking answers the
 * current position from the sink and leaves other seeking questions to CInputsSeeking.
 */
#include "Media/MediaSink.h"
#include "Media/MediaInput.h"

class CSinkSeeking final : public CInputsSeeking
{
public:
    explicit CSinkSeeking(CMediaSink& sink) : CInputsSeeking(sink), m_sink(sink) {}
    // Seeking shares the sink's identity and reference count, so a client that holds it keeps the
    // sink alive.
    HRESULT QueryInterface(REFIID id, void** out) override { return m_sink.QueryInterface(id, out); }
    ULONG AddRef() override { return m_sink.AddRef(); }
    ULONG Release() override { return m_sink.Release(); }

    HRESULT GetCapabilities(DWORD* capabilities) override
    {
        const HRESULT hr = CInputsSeeking::GetCapabilities(capabilities);
        if (SUCCEEDED(hr))
            *capabilities |= AM_SEEKING_CanGetCurrentPos;
        return hr;
    }
    HRESULT GetCurrentPosition(LONGLONG* current) override
    {
        if (!current)
            return E_POINTER;
        *current = m_sink.GetPosition();
        return S_OK;
    }

private:
    CMediaSink& m_sink;
};

CMediaSink::CMediaSink(const wchar_t* name, IUnknown* outer, REFCLSID clsid, const InputOptions& options)
    : CMediaFilter(name, outer, clsid, options), m_seeking(std::make_unique<CSinkSeeking>(*this))
{
}
CMediaSink::~CMediaSink() = default;

HRESULT CMediaSink::NonDelegatingQueryInterface(REFIID id, void** out)
{
    if (id == IAMFilterMiscFlags::iid)
        return GetInterface(static_cast<IAMFilterMiscFlags*>(this), out);
    if (id == IDataFlowControl::iid)
        return GetInterface(static_cast<IDataFlowControl*>(this), out);
    if (id == IMediaSeeking::iid)
        return GetInterface(static_cast<IMediaSeeking*>(m_seeking.get()), out);
    return CMediaFilter::NonDelegatingQueryInterface(id, out);
}

HRESULT CMediaSink::PauseDataFlow()
{
    Hold(true);
    return S_OK;
}
HRESULT CMediaSink::ResumeDataFlow()
{
    Hold(false);
    return S_OK;
}

HRESULT CMediaSink::Pause()
{
    if (m_State == State_Stopped)
    {
        // Only a new start resets these; a pause in the middle of a run keeps both.
        m_position = 0;
        m_hasEnded = false;
    }
    return CMediaFilter::Pause();
}
// An end that came while the filter was paused is told now.
HRESULT CMediaSink::Run(REFERENCE_TIME start)
{
    // A second Run without a pause between must not tell the same end again.
    const bool wasRunning = m_State == State_Running;
    const HRESULT hr = CMediaFilter::Run(start);
    if (SUCCEEDED(hr) && !wasRunning && m_hasEnded)
        NotifyEvent(EC_COMPLETE, S_OK, 0);
    return hr;
}
void CMediaSink::OnAllEnded()
{
    m_hasEnded = true;
    if (m_State == State_Running)
        NotifyEvent(EC_COMPLETE, S_OK, 0);
}
void CMediaSink::OnProcessed(REFERENCE_TIME start)
{
    // Several inputs move it: never back.
    const REFERENCE_TIME position = SegmentStart() + std::max<REFERENCE_TIME>(0, start);
    // A failed exchange loads the newer value into before, so the loop ends once another input has
    // gone further: at 70, a call with 50 changes nothing.
    REFERENCE_TIME before = m_position;
    while (before < position && !m_position.compare_exchange_weak(before, position))
    {
    }
}
