// Sources with a worker thread for each pin.
#include "DirectShow/Objects.h"

CSource::CSource(const wchar_t* name, IUnknown* outer, REFCLSID clsid) : CBaseFilter(name, outer, &m_cStateLock, clsid)
{
}
CSource::~CSource()
{
    // Each pin's destructor calls RemovePin, which shortens the list and so ends the loop. That
    // call takes m_pinsLock, so it isn't held here.
    while (!m_pins.empty())
        delete m_pins.back(); // it takes itself off
}

int CSource::GetPinCount()
{
    const std::lock_guard lock(m_pinsLock);
    return static_cast<int>(m_pins.size());
}
// The pointer carries no new reference, and an index out of range gives null.
CBasePin* CSource::GetPin(int index)
{
    const std::lock_guard lock(m_pinsLock);
    return index >= 0 && static_cast<size_t>(index) < m_pins.size() ? m_pins[static_cast<size_t>(index)] : nullptr;
}
HRESULT CSource::AddPin(CSourceStream* pin)
{
    return Guarded([&] {
        const std::lock_guard lock(m_pinsLock);
        m_pins.push_back(pin);
        return S_OK;
    });
}
HRESULT CSource::RemovePin(CSourceStream* pin)
{
    const std::lock_guard lock(m_pinsLock);
    return std::erase(m_pins, pin) ? S_OK : S_FALSE;
}

CSourceStream::CSourceStream(const wchar_t* objectName, HRESULT* hr, CSource* filter, LPCWSTR name)
    : CBaseOutputPin(objectName, filter, filter->pStateLock(), hr, name)
{
    // The order of construction sets the pin's index. The result is overwritten only on failure,
    // so an error from the base class isn't lost.
    const HRESULT added = filter->AddPin(this);
    if (hr && FAILED(added))
        *hr = added;
}
CSourceStream::~CSourceStream()
{
    static_cast<CSource*>(m_pFilter)->RemovePin(this);
}

// Accepts exactly the one type that the stream itself offers.
HRESULT CSourceStream::CheckMediaType(const CMediaType* type)
{
    CMediaType own;
    const HRESULT hr = GetMediaType(&own);
    return SUCCEEDED(hr) && own == *type ? S_OK : E_FAIL;
}
HRESULT CSourceStream::GetMediaType(int position, CMediaType* type)
{
    return position == 0 ? GetMediaType(type) : S_FALSE;
}

HRESULT CSourceStream::Active()
{
    const HRESULT hr = CBaseOutputPin::Active();
    if (FAILED(hr))
        return hr;
    // Set before the thread starts, so that it doesn't meet the stopped state left by an earlier
    // Inactive. The old thread has to be joined by then, since assigning over a running
    // std::thread ends the process.
    m_gate.Set(State_Paused);
    return Guarded([&] {
        m_thread = std::thread([this] { ThreadMain(); });
        return S_OK;
    });
}
HRESULT CSourceStream::Run(REFERENCE_TIME start)
{
    m_gate.Set(State_Running);
    return CBaseOutputPin::Run(start);
}
HRESULT CSourceStream::Pause()
{
    m_gate.Set(State_Paused);
    return CBaseOutputPin::Pause();
}
HRESULT CSourceStream::Inactive()
{
    // The order matters: the gate tells the thread to stop, the base class decommits the allocator
    // to free it from a wait, and only then is it joined. Joining earlier could wait forever.
    m_gate.Set(State_Stopped);
    const HRESULT hr = CBaseOutputPin::Inactive(); // a thread that waits for a buffer comes back
    if (m_thread.joinable())
        m_thread.join();
    return hr;
}

void CSourceStream::ThreadMain()
{
    SetThreadName("source stream");
    const HRESULT hr = Guarded([&] {
        HRESULT result = OnThreadCreate();
        // Playing starts only after the first run. A stop before that skips to OnThreadDestroy,
        // which is also called when OnThreadCreate has failed.
        if (SUCCEEDED(result) && WaitForRun())
        {
            result = OnThreadStartPlay();
            if (SUCCEEDED(result))
                result = DoBufferProcessingLoop();
        }
        OnThreadDestroy();
        return result;
    });
    // S_FALSE is no failure, so an ordinary stop sends neither of these.
    if (FAILED(hr))
    {
        DeliverEndOfStream();
        m_pFilter->NotifyEvent(EC_ERRORABORT, hr, 0);
    }
}

HRESULT CSourceStream::DoBufferProcessingLoop()
{
    while (WaitForRun())
    {
        // Released at the end of each round, so the buffer can return to its allocator.
        CComPtr<IMediaSample> sample;
        HRESULT hr = GetDeliveryBuffer(&sample, nullptr, nullptr, 0);
        if (hr == VFW_E_NOT_COMMITTED)
            return S_FALSE; // stopping
        if (FAILED(hr))
            return hr;
        hr = FillBuffer(sample);
        // S_FALSE from FillBuffer means the end of the stream; the sample isn't delivered.
        if (hr == S_FALSE)
        {
            DeliverEndOfStream();
            return S_OK;
        }
        if (FAILED(hr))
            return hr;
        // Failures downstream end the loop quietly too, without EC_ERRORABORT from this pin.
        if (Deliver(sample) != S_OK)
            return S_FALSE; // nobody wants more
    }
    return S_FALSE;
}
