// The graph's side of every filter: reference counts, states, pins by name.
#include "DirectShow/Objects.h"

// Without an outer object the own m_inner becomes the owner, so code that goes through m_owner
// works alike for an aggregated and a standalone object.
CUnknown::CUnknown(const wchar_t*, IUnknown* outer) : m_owner(outer ? outer : &m_inner)
{
    m_inner.object = this;
}
CUnknown::~CUnknown() = default;

// Derived classes pass on the ids they don't know, and the chain ends here. IUnknown is answered
// with m_inner rather than with one of the object's other interfaces, so an outer object gets a
// pointer to this object's own identity.
HRESULT CUnknown::NonDelegatingQueryInterface(REFIID id, void** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return id == IUnknown::iid ? GetInterface(&m_inner, out) : E_NOINTERFACE;
}
ULONG CUnknown::NonDelegatingAddRef()
{
    return static_cast<ULONG>(++m_cRef);
}
ULONG CUnknown::NonDelegatingRelease()
{
    // The count is taken from the decrement itself. Read again later, m_cRef may have been changed
    // by another thread, or the object may be gone.
    const LONG count = --m_cRef;
    if (count == 0)
    {
        m_cRef = AtlDyingCount; // the destructor may hand out and release the object again
        delete this;
    }
    return static_cast<ULONG>(count);
}

HRESULT GetInterface(IUnknown* object, void** out)
{
    if (!out)
        return E_POINTER;
    object->AddRef();
    *out = object;
    return S_OK;
}

void CRunGate::Set(FILTER_STATE state)
{
    {
        // WaitForRun tests the state under this same lock. Without it, the notification could fall
        // between a waiter's test and its sleep and be lost.
        const std::lock_guard lock(m_lock);
        m_state = state;
    }
    m_changed.notify_all();
}
// Blocks only while the state is paused. True means running; false means stopped, and the caller
// has to give up its work.
bool CRunGate::WaitForRun()
{
    std::unique_lock lock(m_lock);
    m_changed.wait(lock, [&] { return m_state != State_Paused; });
    return m_state == State_Running;
}

// ---------------------------------------------------------------------------------------------------------- the filter
CBaseFilter::CBaseFilter(const wchar_t* name, IUnknown* outer, CCritSec* lock, REFCLSID clsid)
    : CUnknown(name, outer), m_clsid(clsid), m_pLock(lock)
{
}
CBaseFilter::~CBaseFilter() = default;

HRESULT CBaseFilter::NonDelegatingQueryInterface(REFIID id, void** out)
{
    if (id == IBaseFilter::iid || id == IMediaFilter::iid || id == IPersist::iid)
        return GetInterface(static_cast<IBaseFilter*>(this), out);
    return CUnknown::NonDelegatingQueryInterface(id, out);
}

HRESULT CBaseFilter::GetClassID(CLSID* clsid)
{
    if (!clsid)
        return E_POINTER;
    *clsid = m_clsid;
    return S_OK;
}

// Calls a function for each connected pin; the first failure ends the walk.
template <class Function> static HRESULT ForConnectedPins(CBaseFilter& filter, Function function)
{
    const int count = filter.GetPinCount();
    for (int i = 0; i < count; ++i)
    {
        CBasePin* pin = filter.GetPin(i);
        const HRESULT hr = pin && pin->IsConnected() ? function(*pin) : S_OK;
        if (FAILED(hr))
            return hr;
    }
    return S_OK;
}

HRESULT CBaseFilter::Stop()
{
    CAutoLock lock(m_pLock);
    // The state changes before the pins are shut down, so a streaming thread that looks at it
    // already sees the stop. A repeated Stop ends here.
    if (m_State.exchange(State_Stopped) == State_Stopped)
        return S_OK;
    HRESULT result = S_OK;
    // The function returns S_OK even for a pin that failed, so the walk goes on and the remaining
    // pins are shut down too. The first failure is kept for the caller.
    ForConnectedPins(*this, [&](CBasePin& pin) {
        const HRESULT hr = pin.Inactive();
        if (FAILED(hr) && SUCCEEDED(result))
            result = hr;
        return S_OK;
    });
    return result;
}

HRESULT CBaseFilter::Pause()
{
    CAutoLock lock(m_pLock);
    if (m_State == State_Running)
    {
        m_State = State_Paused;
        return ForConnectedPins(*this, [](CBasePin& pin) { return pin.Pause(); });
    }
    if (m_State == State_Paused)
        return S_OK;
    // Coming from Stopped, the state changes only after the pins are active. If one fails, the
    // state stays Stopped and all connected pins get Inactive, even those that Active never
    // reached, so Inactive must cope with that.
    const HRESULT hr = ForConnectedPins(*this, [](CBasePin& pin) { return pin.Active(); });
    if (SUCCEEDED(hr))
        m_State = State_Paused;
    else
        ForConnectedPins(*this, [](CBasePin& pin) {
            pin.Inactive();
            return S_OK;
        });
    return hr;
}

HRESULT CBaseFilter::Run(REFERENCE_TIME start)
{
    CAutoLock lock(m_pLock);
    m_tStart = start;
    if (m_State == State_Stopped)
    {
        // Going through Pause makes the pins active before they run. It takes m_pLock again on the
        // same thread, so that lock has to be recursive.
        const HRESULT hr = Pause();
        if (FAILED(hr))
            return hr;
    }
    // The state first: a stream that ends at this moment must see it, or be seen by its pin's Run.
    if (m_State.exchange(State_Running) == State_Running)
        return S_OK;
    return ForConnectedPins(*this, [&](CBasePin& pin) { return pin.Run(start); });
}

HRESULT CBaseFilter::GetState(DWORD, FILTER_STATE* state)
{
    if (!state)
        return E_POINTER;
    *state = m_State;
    return S_OK;
}

// There is no clock: graphs run as fast as their filters allow.
HRESULT CBaseFilter::SetSyncSource(IReferenceClock*)
{
    return S_OK;
}
HRESULT CBaseFilter::GetSyncSource(IReferenceClock** clock)
{
    if (!clock)
        return E_POINTER;
    *clock = nullptr;
    return S_OK;
}

HRESULT CBaseFilter::EnumPins(IEnumPins** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return Guarded([&] {
        // The enumerator works on a snapshot that holds references, so the pins in it outlive
        // later changes to the filter's pin list.
        std::vector<CComPtr<IPin>> pins;
        const int count = GetPinCount();
        for (int i = 0; i < count; ++i)
        {
            if (CBasePin* pin = GetPin(i))
                pins.emplace_back(pin);
        }
        return CreatePinEnumerator(std::move(pins), out);
    });
}

HRESULT CBaseFilter::FindPin(LPCWSTR id, IPin** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    if (!id)
        return E_POINTER;
    const int count = GetPinCount();
    for (int i = 0; i < count; ++i)
    {
        CBasePin* pin = GetPin(i);
        // A pin's id is its name, the same text that CBasePin::QueryId returns, and it must match
        // exactly, case included.
        if (pin && pin->Name() == id)
            return CComPtr<IPin>(pin).CopyTo(out);
    }
    return VFW_E_NOT_FOUND;
}

HRESULT CBaseFilter::QueryFilterInfo(FILTER_INFO* info)
{
    if (!info)
        return E_POINTER;
    // copy returns the number of characters copied, which is where the terminator belongs. With
    // room for 128, a name of 130 characters is cut to 127 and the zero goes to index 127.
    info->achName[m_name.copy(info->achName, std::size(info->achName) - 1)] = 0;
    info->pGraph = m_pGraph;
    if (m_pGraph)
        m_pGraph->AddRef();
    return S_OK;
}

HRESULT CBaseFilter::JoinFilterGraph(IFilterGraph* graph, LPCWSTR name)
{
    CAutoLock lock(m_pLock);
    return Guarded([&] {
        m_name = name ? name : L"";
        // With a null graph the filter leaves: graph and sink both become null, and NotifyEvent
        // then answers E_NOTIMPL.
        m_pGraph = graph;
        // The graph holds its filters; a counted reference back would keep both alive.
        m_pSink = CComQIPtr<IMediaEventSink>(graph);
        return S_OK;
    });
}

HRESULT CBaseFilter::QueryVendorInfo(LPWSTR* info)
{
    if (info)
        *info = nullptr;
    return E_NOTIMPL;
}

HRESULT CBaseFilter::NotifyEvent(LONG code, LONG_PTR parameter1, LONG_PTR parameter2)
{
    if (!m_pSink)
        return E_NOTIMPL;
    // The graph tells the renderers apart by this.
    if (code == EC_COMPLETE)
        parameter2 = reinterpret_cast<LONG_PTR>(static_cast<IBaseFilter*>(this));
    return m_pSink->Notify(code, parameter1, parameter2);
}

HRESULT CreatePinEnumerator(std::vector<CComPtr<IPin>> pins, IEnumPins** out)
{
    return CPinEnumerator::Create(std::move(pins), out);
}
