// Pins: agreeing on a connection, and the two directions of a stream.
#include "DirectShow/Objects.h"

CBasePin::CBasePin(const wchar_t* objectName, CBaseFilter* filter, CCritSec* lock, HRESULT*, LPCWSTR name,
                   PIN_DIRECTION direction)
    : CUnknown(objectName, nullptr), m_pFilter(filter), m_pLock(lock), m_dir(direction), m_name(name ? name : L"")
{
}
CBasePin::~CBasePin() = default;

HRESULT CBasePin::NonDelegatingQueryInterface(REFIID id, void** out)
{
    return id == IPin::iid ? GetInterface(static_cast<IPin*>(this), out)
                           : CUnknown::NonDelegatingQueryInterface(id, out);
}

void CBasePin::SetConnected(IPin* pin)
{
    CComPtr<IPin> connected(pin);
    {
        const std::lock_guard lock(m_connectionLock);
        m_Connected.Swap(connected);
    }
    // The former peer, and with it perhaps its filter, goes here: outside the lock.
}

// A null type leaves the choice to the two pins, a partial one restricts the choice, and a
// complete one is tried alone. Both pins check for themselves that they are free and stopped, the
// other one in ReceiveConnection.
HRESULT CBasePin::Connect(IPin* receiver, const AM_MEDIA_TYPE* type)
{
    if (!receiver)
        return E_POINTER;
    CAutoLock lock(m_pLock);
    if (IsConnected())
        return VFW_E_ALREADY_CONNECTED;
    if (!IsStopped())
        return VFW_E_NOT_STOPPED;
    return Guarded([&] {
        if (!type)
            return AgreeMediaType(receiver, nullptr);
        const CMediaType wanted(*type);
        return AgreeMediaType(receiver, &wanted);
    });
}

// Our own types in their order, then those of the other pin; the first that both accept.
HRESULT CBasePin::AgreeMediaType(IPin* receiver, const CMediaType* wanted)
{
    // A complete type leaves nothing to choose, so no list is enumerated and the result of this
    // single attempt is final.
    if (wanted && !wanted->IsPartiallySpecified())
        return AttemptConnection(receiver, wanted);
    HRESULT failure = VFW_E_NO_ACCEPTABLE_TYPES;
    for (IPin* pin : {static_cast<IPin*>(this), receiver})
    {
        CComPtr<IEnumMediaTypes> types;
        if (FAILED(pin->EnumMediaTypes(&types)) || !types)
            continue;
        for (AM_MEDIA_TYPE* next = nullptr; types->Next(1, &next, nullptr) == S_OK;)
        {
            // The enumerator gives away each type with its format block. The owner frees it
            // however the pass ends: skipped, refused, or returned as a success.
            const std::unique_ptr<AM_MEDIA_TYPE, decltype(&DeleteMediaType)> owner(next, DeleteMediaType);
            const CMediaType type(*next);
            // The wanted type acts as a filter here. If it names only a major type, for example,
            // the types with another major type are passed over without bothering the receiver.
            if (wanted && !type.MatchesPartial(*wanted))
                continue;
            const HRESULT hr = AttemptConnection(receiver, &type);
            if (SUCCEEDED(hr))
                return hr;
            // A particular reason tells more than that no type was taken.
            if (failure == VFW_E_NO_ACCEPTABLE_TYPES && hr != VFW_E_TYPE_NOT_ACCEPTED)
                failure = hr;
        }
    }
    return failure;
}

// Everything that can refuse a connection on our side; on success m_Connected and m_mt are set.
HRESULT CBasePin::TakeConnection(IPin* other, const CMediaType* type)
{
    HRESULT hr = CheckConnect(other);
    // Anything but S_OK is a refusal, S_FALSE included, so SUCCEEDED would be the wrong test here.
    if (SUCCEEDED(hr) && CheckMediaType(type) != S_OK)
        hr = VFW_E_TYPE_NOT_ACCEPTED;
    if (SUCCEEDED(hr))
    {
        // The peer is stored before SetMediaType runs. If that fails, the pin is left half
        // connected, and the callers must undo it with DropConnection.
        SetConnected(other);
        hr = SetMediaType(type);
    }
    return hr;
}
// BreakConnect comes first, while the peer and the type are still set. This also runs after
// attempts that failed early, so a BreakConnect override must cope with a connection that was
// never completed.
void CBasePin::DropConnection()
{
    BreakConnect();
    SetConnected(nullptr);
    m_mt = CMediaType();
}

// Our side agrees first, then the receiver, and only then CompleteConnect runs, which for an
// output pin settles the allocator and so needs a receiver that is already connected.
HRESULT CBasePin::AttemptConnection(IPin* receiver, const CMediaType* type)
{
    HRESULT hr = TakeConnection(receiver, type);
    if (SUCCEEDED(hr))
        hr = receiver->ReceiveConnection(this, type);
    if (SUCCEEDED(hr))
    {
        hr = CompleteConnect(receiver);
        if (SUCCEEDED(hr))
            return hr;
        // The receiver has accepted by now and holds this pin as its peer. Dropping only our side
        // would leave it connected to a pin that no longer knows it.
        receiver->Disconnect();
    }
    DropConnection();
    return hr;
}

HRESULT CBasePin::ReceiveConnection(IPin* connector, const AM_MEDIA_TYPE* type)
{
    if (!connector || !type)
        return E_POINTER;
    CAutoLock lock(m_pLock);
    if (IsConnected())
        return VFW_E_ALREADY_CONNECTED;
    if (!IsStopped())
        return VFW_E_NOT_STOPPED;
    const HRESULT hr = Guarded([&] {
        const CMediaType wanted(*type);
        const HRESULT taken = TakeConnection(connector, &wanted);
        return SUCCEEDED(taken) ? CompleteConnect(connector) : taken;
    });
    // The failure may come before or after the peer was stored; DropConnection suits both and
    // leaves the pin free for the connector's next type.
    if (FAILED(hr))
        DropConnection();
    return hr;
}

// Ends this side only. Whoever breaks a connection has to call it on both pins, as the filter
// graph does. S_FALSE means that there was nothing to end.
HRESULT CBasePin::Disconnect()
{
    CAutoLock lock(m_pLock);
    if (!IsStopped())
        return VFW_E_NOT_STOPPED;
    if (!IsConnected())
        return S_FALSE;
    DropConnection();
    return S_OK;
}

HRESULT CBasePin::ConnectedTo(IPin** out)
{
    if (!out)
        return E_POINTER;
    // Only the small connection lock is taken, not m_pLock, so the graph can be walked while
    // another thread holds the filter's lock for a state change.
    const std::lock_guard lock(m_connectionLock);
    m_Connected.CopyTo(out);
    return *out ? S_OK : VFW_E_NOT_CONNECTED;
}

// The caller gets its own copy and must free its format block. The type is cleared first, so
// freeing is harmless after VFW_E_NOT_CONNECTED too.
HRESULT CBasePin::ConnectionMediaType(AM_MEDIA_TYPE* type)
{
    if (!type)
        return E_POINTER;
    *type = {};
    CAutoLock lock(m_pLock);
    return IsConnected() ? CopyMediaType(type, &m_mt) : VFW_E_NOT_CONNECTED;
}

HRESULT CBasePin::QueryPinInfo(PIN_INFO* info)
{
    if (!info)
        return E_POINTER;
    // The filter is handed out with a reference that the caller has to release.
    info->pFilter = m_pFilter;
    if (m_pFilter)
        m_pFilter->AddRef();
    info->dir = m_dir;
    info->achName[m_name.copy(info->achName, std::size(info->achName) - 1)] = 0;
    return S_OK;
}
HRESULT CBasePin::QueryDirection(PIN_DIRECTION* direction)
{
    if (!direction)
        return E_POINTER;
    *direction = m_dir;
    return S_OK;
}
// The text is a task memory copy, which the caller frees with CoTaskMemFree. CBaseFilter::FindPin
// turns it back into the pin.
HRESULT CBasePin::QueryId(LPWSTR* id)
{
    if (!id)
        return E_POINTER;
    *id = CopyTaskText(m_name);
    return *id ? S_OK : E_OUTOFMEMORY;
}
HRESULT CBasePin::QueryAccept(const AM_MEDIA_TYPE* type)
{
    if (!type)
        return E_POINTER;
    return Guarded([&] {
        const CMediaType asked(*type);
        // QueryAccept answers yes or no, so an error code from CheckMediaType also becomes
        // S_FALSE.
        return CheckMediaType(&asked) == S_OK ? S_OK : S_FALSE;
    });
}
HRESULT CBasePin::EnumMediaTypes(IEnumMediaTypes** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return Guarded([&] {
        std::vector<CMediaType> types;
        // The number of types collected so far is the next index: 0, 1, 2 and so on, until
        // GetMediaType returns something other than S_OK. An override must therefore end its list
        // at some index. Each pass starts with a fresh type, so nothing is left over from the one
        // before.
        for (CMediaType type; GetMediaType(static_cast<int>(types.size()), &type) == S_OK; type = CMediaType())
            types.push_back(type);
        return CMediaTypeListEnumerator::Create(std::move(types), out);
    });
}
HRESULT CBasePin::QueryInternalConnections(IPin**, ULONG*)
{
    return E_NOTIMPL; // every input is connected to every output
}
HRESULT CBasePin::EndOfStream()
{
    return S_OK;
}
HRESULT CBasePin::BeginFlush()
{
    return S_OK;
}
HRESULT CBasePin::EndFlush()
{
    return S_OK;
}
HRESULT CBasePin::NewSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate)
{
    m_tStart = start;
    m_tStop = stop;
    m_dRate = rate;
    return S_OK;
}

// A pin that does not override this offers no types: EnumMediaTypes stops at index 0 with an empty
// list, and the other pin's types decide.
HRESULT CBasePin::GetMediaType(int, CMediaType*)
{
    return E_UNEXPECTED;
}
HRESULT CBasePin::SetMediaType(const CMediaType* type)
{
    return m_mt.Set(*type);
}
HRESULT CBasePin::CheckConnect(IPin* other)
{
    // Starts as our own direction, so a pin that fails to tell its direction is refused like one
    // of the same direction.
    PIN_DIRECTION direction = m_dir;
    other->QueryDirection(&direction);
    return direction == m_dir ? VFW_E_INVALID_DIRECTION : S_OK;
}
HRESULT CBasePin::CompleteConnect(IPin*)
{
    return S_OK;
}
HRESULT CBasePin::BreakConnect()
{
    return S_OK;
}
HRESULT CBasePin::Active()
{
    return S_OK;
}
HRESULT CBasePin::Inactive()
{
    return S_OK;
}
HRESULT CBasePin::Run(REFERENCE_TIME)
{
    return S_OK;
}

// --------------------------------------------------------------------------------------------------------- output pins
CBaseOutputPin::CBaseOutputPin(const wchar_t* objectName, CBaseFilter* filter, CCritSec* lock, HRESULT* hr,
                               LPCWSTR name)
    : CBasePin(objectName, filter, lock, hr, name, PINDIR_OUTPUT)
{
}

// The peer must offer IMemInputPin, since samples travel through it. On failure the members may be
// partly set; AttemptConnection then has BreakConnect clear them.
HRESULT CBaseOutputPin::CompleteConnect(IPin* other)
{
    const HRESULT hr = other->QueryInterface(&m_pInputPin);
    return SUCCEEDED(hr) ? DecideAllocator(m_pInputPin, &m_pAllocator) : hr;
}
HRESULT CBaseOutputPin::BreakConnect()
{
    // Decommitting first makes a thread that still waits for a buffer return before the pointer is
    // given up.
    if (m_pAllocator)
        m_pAllocator->Decommit();
    m_pAllocator.Release();
    m_pInputPin.Release();
    return S_OK;
}

// The input pin's allocator if it can do what we need, else one of our own.
HRESULT CBaseOutputPin::DecideAllocator(IMemInputPin* input, IMemAllocator** out)
{
    *out = nullptr;
    ALLOCATOR_PROPERTIES wanted{};
    // The result may be ignored: an input pin without requirements, such as CBaseInputPin, leaves
    // the zeros, which mean no wish.
    input->GetAllocatorRequirements(&wanted);
    wanted.cbAlign = std::max(wanted.cbAlign, 1);
    const auto tryWith = [&](HRESULT made, CComPtr<IMemAllocator>& allocator) {
        // Each attempt starts from a copy, because DecideBufferSize changes the request. What was
        // tried with one allocator does not carry over to the next.
        ALLOCATOR_PROPERTIES request = wanted;
        HRESULT hr = SUCCEEDED(made) ? DecideBufferSize(allocator, &request) : made;
        if (SUCCEEDED(hr))
            hr = input->NotifyAllocator(allocator, FALSE);
        // Detach passes the reference on to the caller. This happens only once the input pin has
        // accepted the allocator, so both pins use the same one.
        if (SUCCEEDED(hr))
            *out = allocator.Detach();
        return hr;
    };
    CComPtr<IMemAllocator> allocator;
    if (SUCCEEDED(tryWith(input->GetAllocator(&allocator), allocator)))
        return S_OK;
    return tryWith(CreateMemoryAllocator(&allocator), allocator);
}
HRESULT CBaseOutputPin::DecideBufferSize(IMemAllocator* allocator, ALLOCATOR_PROPERTIES* properties)
{
    // These are lower limits. Without any wish this gives one buffer of 65536 bytes; a wish for 4
    // buffers of 100000 bytes stays as it is.
    properties->cBuffers = std::max(properties->cBuffers, 1);
    properties->cbBuffer = std::max(properties->cbBuffer, 0x10000);
    ALLOCATOR_PROPERTIES actual{};
    return allocator->SetProperties(properties, &actual);
}

// An allocator gives out buffers only while it is committed, so this must come before the first
// GetDeliveryBuffer of a run.
HRESULT CBaseOutputPin::Active()
{
    return m_pAllocator ? m_pAllocator->Commit() : S_OK;
}
HRESULT CBaseOutputPin::Inactive()
{
    return m_pAllocator ? m_pAllocator->Decommit() : S_OK;
}
// Flushing goes downstream: nobody flushes an output pin.
HRESULT CBaseOutputPin::BeginFlush()
{
    return E_UNEXPECTED;
}
HRESULT CBaseOutputPin::EndFlush()
{
    return E_UNEXPECTED;
}

// May block until a buffer is free. Decommit in Inactive is what brings such a thread back, with a
// failure code.
HRESULT CBaseOutputPin::GetDeliveryBuffer(IMediaSample** sample, REFERENCE_TIME* start, REFERENCE_TIME* end,
                                          DWORD flags)
{
    return m_pAllocator ? m_pAllocator->GetBuffer(sample, start, end, flags) : VFW_E_NOT_CONNECTED;
}
HRESULT CBaseOutputPin::Deliver(IMediaSample* sample)
{
    return m_pInputPin ? m_pInputPin->Receive(sample) : VFW_E_NOT_CONNECTED;
}
// Unlike samples, the end of a stream and new segments go through the peer's IPin, not through
// IMemInputPin.
HRESULT CBaseOutputPin::DeliverEndOfStream()
{
    return m_Connected ? m_Connected->EndOfStream() : VFW_E_NOT_CONNECTED;
}
HRESULT CBaseOutputPin::DeliverNewSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate)
{
    return m_Connected ? m_Connected->NewSegment(start, stop, rate) : VFW_E_NOT_CONNECTED;
}

// ---------------------------------------------------------------------------------------------------------- input pins
CBaseInputPin::CBaseInputPin(const wchar_t* objectName, CBaseFilter* filter, CCritSec* lock, HRESULT* hr, LPCWSTR name)
    : CBasePin(objectName, filter, lock, hr, name, PINDIR_INPUT)
{
}

HRESULT CBaseInputPin::NonDelegatingQueryInterface(REFIID id, void** out)
{
    return id == IMemInputPin::iid ? GetInterface(static_cast<IMemInputPin*>(this), out)
                                   : CBasePin::NonDelegatingQueryInterface(id, out);
}

HRESULT CBaseInputPin::GetAllocator(IMemAllocator** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    CAutoLock lock(m_pLock);
    // The allocator is made on first demand and kept, so later calls return the same one until
    // NotifyAllocator replaces it or the connection ends.
    if (!m_pAllocator)
    {
        const HRESULT hr = CreateMemoryAllocator(&m_pAllocator);
        if (FAILED(hr))
            return hr;
    }
    return m_pAllocator.CopyTo(out);
}
HRESULT CBaseInputPin::NotifyAllocator(IMemAllocator* allocator, BOOL)
{
    if (!allocator)
        return E_POINTER;
    CAutoLock lock(m_pLock);
    m_pAllocator = allocator;
    return S_OK;
}
HRESULT CBaseInputPin::GetAllocatorRequirements(ALLOCATOR_PROPERTIES*)
{
    return E_NOTIMPL; // none
}

// The order decides the answer: an unconnected or stopped pin reports an error, and only a working
// one reports S_FALSE while it flushes, which tells the sender to stop sending without treating it
// as a failure.
HRESULT CBaseInputPin::CheckStreaming()
{
    if (!IsConnected())
        return VFW_E_NOT_CONNECTED;
    if (IsStopped())
        return VFW_E_WRONG_STATE;
    return m_bFlushing ? S_FALSE : S_OK;
}
// Only checks whether a sample may come in. An override calls it first and goes on only with S_OK.
HRESULT CBaseInputPin::Receive(IMediaSample* sample)
{
    return sample ? CheckStreaming() : E_POINTER;
}
HRESULT CBaseInputPin::ReceiveMultiple(IMediaSample** samples, LONG count, LONG* processed)
{
    if (!samples || !processed)
        return E_POINTER;
    *processed = 0;
    HRESULT hr = S_OK;
    // Stops at the first sample that does not return S_OK. If the second of three returns S_FALSE,
    // processed is 1 and S_FALSE is returned.
    while (*processed < count && (hr = Receive(samples[*processed])) == S_OK)
        ++*processed;
    return hr;
}
HRESULT CBaseInputPin::ReceiveCanBlock()
{
    return S_OK;
}

HRESULT CBaseInputPin::BreakConnect()
{
    if (m_pAllocator)
        m_pAllocator->Decommit();
    m_pAllocator.Release();
    return S_OK;
}
HRESULT CBaseInputPin::Inactive()
{
    // A flush that was begun but not ended before the stop must not block the samples of the next
    // run.
    m_bFlushing = false;
    return m_pAllocator ? m_pAllocator->Decommit() : S_OK; // whoever waits for a buffer comes back
}
HRESULT CBaseInputPin::BeginFlush()
{
    m_bFlushing = true;
    return S_OK;
}
HRESULT CBaseInputPin::EndFlush()
{
    m_bFlushing = false;
    return S_OK;
}

// --------------------------------------------------------------------------------------------------- pins of renderers
void CRenderedInputPin::NotifyComplete()
{
    // EndOfStream on the streaming thread and Run on the application's thread can both get here;
    // exchange lets just one of them send the notice.
    if (!m_bCompleteNotified.exchange(true))
        m_pFilter->NotifyEvent(EC_COMPLETE, S_OK, 0);
}
HRESULT CRenderedInputPin::EndOfStream()
{
    const HRESULT hr = CheckStreaming();
    // The end is recorded before the state is read, while CBaseFilter::Run sets the state before
    // the pin looks for the end. Whichever comes second sees the other's mark, so the end is not
    // lost. While paused, only the mark is set and Run reports it later.
    if (hr == S_OK && !m_bAtEndOfStream.exchange(true) && m_pFilter->m_State == State_Running)
        NotifyComplete();
    return hr;
}
HRESULT CRenderedInputPin::EndFlush()
{
    // After a flush new data may follow, so both marks are taken back and the pin can end again.
    m_bAtEndOfStream = false;
    m_bCompleteNotified = false;
    return CBaseInputPin::EndFlush();
}
HRESULT CRenderedInputPin::Active()
{
    m_bAtEndOfStream = false;
    m_bCompleteNotified = false;
    return CBaseInputPin::Active();
}
HRESULT CRenderedInputPin::Run(REFERENCE_TIME)
{
    // A pin that has already ended reports again at each Run. The graph ignores repeats, either
    // because the run is closed or because the sender is no longer in its list.
    m_bCompleteNotified = false;
    if (m_bAtEndOfStream)
        NotifyComplete();
    return S_OK;
}
