// Base classes for filters: the graph's side of a filter is written once here.
#pragma once

#include <dshow.h>
#include <atlbase.h>

#include <condition_variable>
#include <memory>
#include <string>
#include <thread>
#include <vector>

using CCritSec = CComCriticalSection;
// Holds a lock from construction to the end of the block, whichever way the block is left. The
// lock isn't owned and must outlive the object. Copying is off because a copy would unlock a
// second time.
class CAutoLock
{
public:
    explicit CAutoLock(CCritSec* lock) : m_lock(lock) { m_lock->Lock(); }
    ~CAutoLock() { m_lock->Unlock(); }
    CAutoLock(const CAutoLock&) = delete;
    CAutoLock& operator=(const CAutoLock&) = delete;

private:
    CCritSec* m_lock;
};

// Where a streaming thread waits while its filter is paused.
class CRunGate
{
public:
    void Set(FILTER_STATE state);
    bool WaitForRun(); // false: stopped

private:
    std::mutex m_lock;
    std::condition_variable m_changed;
    // WaitForRun answers false in this state, so the gate has to be set to paused before a
    // streaming thread first waits at it; otherwise the thread would take the start for a stop.
    FILTER_STATE m_state = State_Stopped;
};

// A media type that owns its format block.
class CMediaType : public AM_MEDIA_TYPE
{
public:
    CMediaType();
    explicit CMediaType(const GUID* major);
    CMediaType(const AM_MEDIA_TYPE& other);
    CMediaType(const CMediaType& other);
    // The format block changes hands instead of being copied. Being noexcept lets a std::vector
    // move its elements when it grows.
    CMediaType(CMediaType&& other) noexcept;
    ~CMediaType();
    CMediaType& operator=(const AM_MEDIA_TYPE& other);
    CMediaType& operator=(const CMediaType& other);
    CMediaType& operator=(CMediaType&& other) noexcept;
    bool operator==(const CMediaType& other) const;

    // Reports a failure as a result, which the assignment operators have no way to return.
    HRESULT Set(const AM_MEDIA_TYPE& other);
    void InitMediaType();
    // Looks at the major type alone: a valid type can still lack a subtype or a format block.
    BOOL IsValid() const { return majortype != GUID_NULL; }
    const GUID* Type() const { return &majortype; }
    const GUID* Subtype() const { return &subtype; }
    void SetSubtype(const GUID* type) { subtype = *type; }
    void SetFormatType(const GUID* type) { formattype = *type; }
    BYTE* Format() const { return pbFormat; }
    BOOL SetFormat(const BYTE* format, ULONG length);
    // The new buffer takes the place of the old block, so pointers obtained earlier from Format,
    // VideoInfo or WaveFormat mustn't be used afterwards.
    BYTE* AllocFormatBuffer(ULONG length);
    // 0 stands for samples of varying size.
    void SetSampleSize(ULONG size);
    void SetTemporalCompression(BOOL compressed) { bTemporalCompression = compressed; }
    // GUID_NULL in the partial type means any.
    BOOL MatchesPartial(const CMediaType& partial) const;
    BOOL IsPartiallySpecified() const;
    // The format block as the record its type names; null when it is another or too short.
    const VIDEOINFOHEADER* VideoInfo() const;
    // VIDEOINFOHEADER2 has more fields in front of its bitmap header than VIDEOINFOHEADER, so
    // reading one as the other would give wrong sizes.
    const VIDEOINFOHEADER2* VideoInfo2() const;
    const WAVEFORMATEX* WaveFormat() const;
};

// An object that can be part of another: its own three methods, and the public three that go to the owner.
class CUnknown
{
public:
    // outer may be null for an object that stands alone. The forwarding methods call through
    // GetOwner without a check, so m_owner must be set in both cases: to the outer object, or to
    // m_inner.
    CUnknown(const wchar_t* name, IUnknown* outer);
    virtual ~CUnknown();
    CUnknown(const CUnknown&) = delete;
    CUnknown& operator=(const CUnknown&) = delete;

    // An override answers the ids it knows and leaves the rest to its base class. What it hands
    // out must be counted through that same interface, as GetInterface does, so that the later
    // Release reaches the same count.
    virtual HRESULT NonDelegatingQueryInterface(REFIID id, void** out);
    virtual ULONG NonDelegatingAddRef();
    virtual ULONG NonDelegatingRelease(); // deletes the object at 0
    IUnknown* GetOwner() const { return m_owner; }

    // The object's own IUnknown, for whoever creates it.
    IUnknown* GetNonDelegatingUnknown() { return &m_inner; }

protected:
    // Begins at 0, so the creator has to take a reference before anything else does. A passing
    // AddRef and Release would go from 0 to 1 and back to 0, and delete the new object.
    std::atomic<LONG> m_cRef{0};

private:
    // Goes straight to the object's own three methods. An outer object needs this pointer: through
    // the public methods, its question to the inner object would come back to itself without end,
    // and its Release would lower its own count.
    struct Inner final : IUnknown
    {
        CUnknown* object = nullptr;
        HRESULT QueryInterface(REFIID id, void** out) override { return object->NonDelegatingQueryInterface(id, out); }
        ULONG AddRef() override { return object->NonDelegatingAddRef(); }
        ULONG Release() override { return object->NonDelegatingRelease(); }
    } m_inner;
    // Not counted: the outer object holds this one, and a reference back would keep both alive for
    // good.
    IUnknown* m_owner;
};
// For a class made of CUnknown and an interface. CUnknown doesn't derive from IUnknown, so the
// interface's three methods are still without a body there. The using line brings back the
// template form of QueryInterface, which the override hides.
#define DECLARE_IUNKNOWN                                                                                               \
    HRESULT QueryInterface(REFIID id, void** out) override                                                             \
    {                                                                                                                  \
        return GetOwner()->QueryInterface(id, out);                                                                    \
    }                                                                                                                  \
    ULONG AddRef() override                                                                                            \
    {                                                                                                                  \
        return GetOwner()->AddRef();                                                                                   \
    }                                                                                                                  \
    ULONG Release() override                                                                                           \
    {                                                                                                                  \
        return GetOwner()->Release();                                                                                  \
    }                                                                                                                  \
    using IUnknown::QueryInterface;
// Adds a reference and hands the interface out.
HRESULT GetInterface(IUnknown* object, void** out);

class CBasePin;

// The filter keeps no list of pins: it reaches them through GetPinCount and GetPin, which the
// derived class supplies. Calls to its interfaces are counted by the owner, so a filter can be
// part of another object.
class CBaseFilter : public CUnknown, public IBaseFilter
{
public:
    // The lock is kept as a pointer and stays the caller's. If it is a member of the derived
    // class, as m_cStateLock is in CSource, it isn't constructed yet while this constructor runs
    // and is already gone in the destructor, so neither may take it.
    CBaseFilter(const wchar_t* name, IUnknown* outer, CCritSec* lock, REFCLSID clsid);
    ~CBaseFilter() override;
    HRESULT QueryInterface(REFIID id, void** out) override { return GetOwner()->QueryInterface(id, out); }
    ULONG AddRef() override { return GetOwner()->AddRef(); }
    ULONG Release() override { return GetOwner()->Release(); }
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;

    HRESULT GetClassID(CLSID* clsid) override;
    HRESULT Stop() override;
    HRESULT Pause() override;
    // start is the time on the reference clock at which stream time is 0. In units of 100 ns, with
    // start at 50000000 a sample stamped 10000000 is due at 60000000.
    HRESULT Run(REFERENCE_TIME start) override;
    HRESULT GetState(DWORD milliseconds, FILTER_STATE* state) override;
    HRESULT SetSyncSource(IReferenceClock* clock) override;
    HRESULT GetSyncSource(IReferenceClock** clock) override;
    HRESULT EnumPins(IEnumPins** out) override;
    HRESULT FindPin(LPCWSTR id, IPin** out) override;
    // The graph in the record is handed out with a reference, which the caller has to release.
    HRESULT QueryFilterInfo(FILTER_INFO* info) override;
    // A null graph means that the filter leaves. The graph's pointers aren't counted, so they have
    // to be cleared then, or they would outlive what they point to.
    HRESULT JoinFilterGraph(IFilterGraph* graph, LPCWSTR name) override;
    HRESULT QueryVendorInfo(LPWSTR* info) override;

    virtual int GetPinCount() = 0;
    virtual CBasePin* GetPin(int index) = 0;
    HRESULT NotifyEvent(LONG code, LONG_PTR parameter1, LONG_PTR parameter2);
    BOOL IsStopped() const { return m_State == State_Stopped; }
    const std::wstring& Name() const { return m_name; }

    // Atomic, so that IsStopped can be asked on a streaming thread without m_pLock. The answer can
    // be out of date at once; a decision that needs the state to stay as it is has to hold the
    // lock.
    std::atomic<FILTER_STATE> m_State{State_Stopped};
    REFERENCE_TIME m_tStart = 0;
    CLSID m_clsid;
    CCritSec* m_pLock;

protected:
    // The graph holds its filters, so a counted pointer back would be a circle that nobody
    // releases.
    IFilterGraph* m_pGraph = nullptr;   // not counted
    IMediaEventSink* m_pSink = nullptr; // not counted: the graph's
    std::wstring m_name;
};

// A pin lives and is counted with its filter.
class CBasePin : public CUnknown, public IPin
{
public:
    // A constructor returns nothing, so a failure comes back through hr, which the creator has to
    // look at before using the pin.
    CBasePin(const wchar_t* objectName, CBaseFilter* filter, CCritSec* lock, HRESULT* hr, LPCWSTR name,
             PIN_DIRECTION direction);
    ~CBasePin() override;
    // Ids are answered by the pin itself, while references are counted by the filter.
    HRESULT QueryInterface(REFIID id, void** out) override { return NonDelegatingQueryInterface(id, out); }
    ULONG AddRef() override { return m_pFilter->AddRef(); }
    ULONG Release() override { return m_pFilter->Release(); }
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;
    ULONG NonDelegatingAddRef() override { return m_pFilter->AddRef(); }
    // Goes to the filter as well, so releasing a pin doesn't delete it by its own count. Holding a
    // pin keeps the whole filter alive, and the last release of a pin can delete the filter
    // together with the pin.
    ULONG NonDelegatingRelease() override { return m_pFilter->Release(); }

    // Called on the output pin, which then calls ReceiveConnection on the input pin. type may be
    // null or partial, which leaves the choice to the two pins.
    HRESULT Connect(IPin* receiver, const AM_MEDIA_TYPE* type) override;
    HRESULT ReceiveConnection(IPin* connector, const AM_MEDIA_TYPE* type) override;
    HRESULT Disconnect() override;
    HRESULT ConnectedTo(IPin** out) override;
    // The caller receives a copy and has to free its format block.
    HRESULT ConnectionMediaType(AM_MEDIA_TYPE* type) override;
    HRESULT QueryPinInfo(PIN_INFO* info) override;
    HRESULT QueryDirection(PIN_DIRECTION* direction) override;
    HRESULT QueryId(LPWSTR* id) override;
    HRESULT QueryAccept(const AM_MEDIA_TYPE* type) override;
    HRESULT EnumMediaTypes(IEnumMediaTypes** out) override;
    HRESULT QueryInternalConnections(IPin** pins, ULONG* count) override;
    HRESULT EndOfStream() override;
    HRESULT BeginFlush() override;
    HRESULT EndFlush() override;
    HRESULT NewSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate) override;

    // What a pin decides: S_OK accepts a type, any other answer refuses it; GetMediaType offers the types by position
    // (S_OK, VFW_S_NO_MORE_ITEMS = S_FALSE behind the last).
    virtual HRESULT CheckMediaType(const CMediaType* type) = 0;
    virtual HRESULT GetMediaType(int position, CMediaType* type);
    virtual HRESULT SetMediaType(const CMediaType* type);
    virtual HRESULT CheckConnect(IPin* other);
    virtual HRESULT CompleteConnect(IPin* other);
    // Gives back what CheckConnect and CompleteConnect took. In DirectShow it also follows an
    // attempt that failed, so an override must cope with a connection that is only half made.
    virtual HRESULT BreakConnect();
    virtual HRESULT Active();   // from stopped
    virtual HRESULT Inactive(); // to stopped
    virtual HRESULT Run(REFERENCE_TIME start);
    virtual HRESULT Pause() { return S_OK; } // from running

    BOOL IsConnected() const { return m_Connected != nullptr; }
    // Adds no reference, so the pointer is good only while the connection lasts. ConnectedTo hands
    // out a counted one.
    IPin* GetConnected() const { return m_Connected; }
    const std::wstring& Name() const { return m_name; }
    BOOL IsStopped() const { return m_pFilter->IsStopped(); }

    // Not counted: the pin lives with its filter and would otherwise keep it alive.
    CBaseFilter* m_pFilter;
    CMediaType m_mt;

protected:
    HRESULT AgreeMediaType(IPin* receiver, const CMediaType* wanted);
    HRESULT AttemptConnection(IPin* receiver, const CMediaType* type);

    CComPtr<IPin> m_Connected; // changes under m_connectionLock: positions are asked for on any thread
    CCritSec* m_pLock;
    PIN_DIRECTION m_dir;
    std::wstring m_name;
    // The current segment; until NewSegment says otherwise, it runs from 0 without an end.
    REFERENCE_TIME m_tStart = 0, m_tStop = INT64_MAX;
    double m_dRate = 1;

private:
    void SetConnected(IPin* pin);
    HRESULT TakeConnection(IPin* other, const CMediaType* type);
    void DropConnection();
    // Separate from m_pLock, so that asking for the connection needn't wait for a state change
    // that holds the filter's lock. It is mutable so that const methods can take it.
    mutable std::mutex m_connectionLock;
};

// Connecting settles m_pInputPin and m_pAllocator. While the filter is active, a streaming thread
// takes an empty sample with GetDeliveryBuffer, fills it and passes it on with Deliver. This works
// only between Active and Inactive, since an allocator that isn't committed hands out no buffers.
class CBaseOutputPin : public CBasePin
{
public:
    CBaseOutputPin(const wchar_t* objectName, CBaseFilter* filter, CCritSec* lock, HRESULT* hr, LPCWSTR name);
    HRESULT CompleteConnect(IPin* other) override;
    HRESULT BreakConnect() override;
    HRESULT Active() override;   // commits the allocator
    HRESULT Inactive() override; // decommits it
    HRESULT BeginFlush() override;
    HRESULT EndFlush() override;

    // Both sides must work with the same allocator, so the input pin has to be told the choice
    // through NotifyAllocator.
    virtual HRESULT DecideAllocator(IMemInputPin* input, IMemAllocator** out);
    // The allocator may settle on other values than those asked for, so an override has to check
    // what it actually got.
    virtual HRESULT DecideBufferSize(IMemAllocator* allocator, ALLOCATOR_PROPERTIES* properties);
    // Can block until a buffer is free. The caller owns a reference to the sample and releases it
    // whether or not it is delivered.
    virtual HRESULT GetDeliveryBuffer(IMediaSample** sample, REFERENCE_TIME* start, REFERENCE_TIME* end, DWORD flags);
    // A receiver that keeps the sample takes its own reference, so the caller still releases its
    // own.
    virtual HRESULT Deliver(IMediaSample* sample); // VFW_E_NOT_CONNECTED on a free pin
    virtual HRESULT DeliverEndOfStream();
    virtual HRESULT DeliverNewSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate);

protected:
    CComPtr<IMemAllocator> m_pAllocator;
    CComPtr<IMemInputPin> m_pInputPin;
};

class CBaseInputPin : public CBasePin, public IMemInputPin
{
public:
    CBaseInputPin(const wchar_t* objectName, CBaseFilter* filter, CCritSec* lock, HRESULT* hr, LPCWSTR name);
    // IPin and IMemInputPin each bring an IUnknown of their own. The overrides in CBasePin cover
    // only the one of IPin, so the three are written again here for both.
    HRESULT QueryInterface(REFIID id, void** out) override { return NonDelegatingQueryInterface(id, out); }
    ULONG AddRef() override { return m_pFilter->AddRef(); }
    ULONG Release() override { return m_pFilter->Release(); }
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;

    HRESULT GetAllocator(IMemAllocator** out) override;
    // With readOnly the samples mustn't be changed in place, because others may be reading the
    // same buffer.
    HRESULT NotifyAllocator(IMemAllocator* allocator, BOOL readOnly) override;
    HRESULT GetAllocatorRequirements(ALLOCATOR_PROPERTIES* properties) override;
    HRESULT Receive(IMediaSample* sample) override; // state checks, then success: the sample is dropped
    // processed tells how many samples were taken before the first one that wasn't answered with
    // S_OK.
    HRESULT ReceiveMultiple(IMediaSample** samples, LONG count, LONG* processed) override;
    HRESULT ReceiveCanBlock() override;
    HRESULT BreakConnect() override;
    HRESULT Inactive() override;
    HRESULT BeginFlush() override;
    HRESULT EndFlush() override;
    // A derived Receive goes on only at S_OK. DirectShow answers S_FALSE during a flush, and
    // SUCCEEDED would let that through.
    virtual HRESULT CheckStreaming();

protected:
    CComPtr<IMemAllocator> m_pAllocator;
    // Atomic because a flush begins on the thread that seeks, while samples arrive on the
    // streaming thread.
    std::atomic<bool> m_bFlushing{false};
};

// Tells the graph about the end of its stream, once a run.
class CRenderedInputPin : public CBaseInputPin
{
public:
    using CBaseInputPin::CBaseInputPin;
    HRESULT EndOfStream() override;
    // New data follows a flush, so an end that was seen before it no longer counts and a later one
    // has to be reported again.
    HRESULT EndFlush() override;
    HRESULT Active() override;
    // The end can arrive while the filter is paused, when the graph isn't told yet. Starting to
    // run is then the moment to report it.
    HRESULT Run(REFERENCE_TIME start) override;

protected:
    std::atomic<bool> m_bAtEndOfStream{false};
    // Kept apart from m_bAtEndOfStream: that one says the end has arrived, this one that the graph
    // knows, so that one run doesn't report it twice.
    std::atomic<bool> m_bCompleteNotified{false};

private:
    void NotifyComplete();
};

// Seeking of a filter: everything goes to the pin that the given input pin is connected to.
class CPosPassThru : public CUnknown, public IMediaSeeking, public IMediaPosition
{
public:
    CPosPassThru(const wchar_t* name, IUnknown* outer, HRESULT* hr, IPin* input);
    HRESULT QueryInterface(REFIID id, void** out) override { return GetOwner()->QueryInterface(id, out); }
    ULONG AddRef() override { return GetOwner()->AddRef(); }
    ULONG Release() override { return GetOwner()->Release(); }
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;

    HRESULT GetCapabilities(DWORD* capabilities) override;
    HRESULT CheckCapabilities(DWORD* capabilities) override;
    HRESULT IsFormatSupported(const GUID* format) override;
    HRESULT QueryPreferredFormat(GUID* format) override;
    HRESULT GetTimeFormat(GUID* format) override;
    HRESULT IsUsingTimeFormat(const GUID* format) override;
    HRESULT SetTimeFormat(const GUID* format) override;
    HRESULT GetDuration(LONGLONG* duration) override;
    HRESULT GetStopPosition(LONGLONG* stop) override;
    HRESULT GetCurrentPosition(LONGLONG* current) override;
    // A null format stands for the one currently set.
    HRESULT ConvertTimeFormat(LONGLONG* target, const GUID* targetFormat, LONGLONG source,
                              const GUID* sourceFormat) override;
    // Both times go in and out: the flags say how each is meant, and can ask for the resulting
    // position to be written back.
    HRESULT SetPositions(LONGLONG* current, DWORD currentFlags, LONGLONG* stop, DWORD stopFlags) override;
    HRESULT GetPositions(LONGLONG* current, LONGLONG* stop) override;
    HRESULT GetAvailable(LONGLONG* earliest, LONGLONG* latest) override;
    HRESULT SetRate(double rate) override;
    HRESULT GetRate(double* rate) override;
    HRESULT GetPreroll(LONGLONG* preroll) override;

    // IMediaPosition is an automation interface, which is why the four methods of IDispatch are
    // here.
    HRESULT GetTypeInfoCount(UINT* count) override;
    HRESULT GetTypeInfo(UINT index, LCID locale, ITypeInfo** out) override;
    HRESULT GetIDsOfNames(REFIID id, LPOLESTR* names, UINT count, LCID locale, DISPID* ids) override;
    HRESULT Invoke(DISPID member, REFIID id, LCID locale, WORD flags, DISPPARAMS* parameters, VARIANT* result,
                   EXCEPINFO* exception, UINT* badArgument) override;
    // IMediaPosition counts in seconds, while media time in IMediaSeeking is in units of 100 ns:
    // 1.5 here is 15000000 there.
    HRESULT get_Duration(double* seconds) override;
    HRESULT put_CurrentPosition(double seconds) override;
    HRESULT get_CurrentPosition(double* seconds) override;
    HRESULT get_StopTime(double* seconds) override;
    HRESULT put_StopTime(double seconds) override;
    HRESULT get_PrerollTime(double* seconds) override;
    HRESULT put_PrerollTime(double seconds) override;
    HRESULT put_Rate(double rate) override;
    HRESULT get_Rate(double* rate) override;
    HRESULT CanSeekForward(LONG* can) override;
    HRESULT CanSeekBackward(LONG* can) override;

    // The time range of the sample in hand, for renderers; E_FAIL without one.
    virtual HRESULT GetMediaTime(LONGLONG* start, LONGLONG* end);

protected:
    // The peer isn't stored, because it changes with the connection. It is handed out with a
    // reference that the caller releases.
    HRESULT GetPeerSeeking(IMediaSeeking** out);
    IPin* m_pPin; // not counted: of the same filter
};

// A renderer registers the time of each sample it shows, and position queries from other threads
// read it back through GetMediaTime. ResetMediaTime must follow when no sample is in hand any
// more, or an old position would go on being reported.
class CRendererPosPassThru : public CPosPassThru
{
public:
    using CPosPassThru::CPosPassThru;
    HRESULT RegisterMediaTime(IMediaSample* sample);
    HRESULT RegisterMediaTime(LONGLONG start, LONGLONG end);
    HRESULT GetMediaTime(LONGLONG* start, LONGLONG* end) override;
    HRESULT ResetMediaTime();
    HRESULT EOS();

protected:
    CCritSec m_PositionLock; // guards the times below
    LONGLONG m_StartMedia = 0, m_EndMedia = 0;
    // True while there is no sample in hand. The times alone can't tell, since 0 to 0 is also a
    // valid range.
    bool m_bReset = true;
};

class CSourceStream;

// A filter whose pins have a worker thread each.
class CSource : public CBaseFilter
{
public:
    CSource(const wchar_t* name, IUnknown* outer, REFCLSID clsid);
    ~CSource() override;
    int GetPinCount() override;
    CBasePin* GetPin(int index) override;
    HRESULT AddPin(CSourceStream* pin);
    HRESULT RemovePin(CSourceStream* pin);
    // Lets pins share the filter's state lock, so that filter and pins change state under one
    // lock.
    CCritSec* pStateLock() { return &m_cStateLock; }

protected:
    CCritSec m_cStateLock;

private:
    // Whoever made a pin may delete it, and it takes itself off; those that are left are deleted with the filter.
    std::vector<CSourceStream*> m_pins;
    // A deleted pin takes itself off the list through RemovePin. A loop that deletes pins
    // therefore can't keep an iterator into m_pins, and mustn't hold this lock across a delete:
    // std::mutex can't be taken twice by one thread.
    std::mutex m_pinsLock;
};

// The worker thread repeats one round: get a buffer, have FillBuffer fill it, deliver it. A
// derived class supplies FillBuffer and its media type; the OnThread methods are hooks around the
// loop.
class CSourceStream : public CBaseOutputPin
{
public:
    CSourceStream(const wchar_t* objectName, HRESULT* hr, CSource* filter, LPCWSTR name);
    ~CSourceStream() override;
    // The allocator has to be committed before the thread starts, or its first request for a
    // buffer would fail.
    HRESULT Active() override;
    // The allocator has to be decommitted and the gate set to stopped before the thread is joined.
    // A thread waiting for a free buffer or for the run wouldn't wake otherwise, and the join
    // would hang.
    HRESULT Inactive() override;
    HRESULT Run(REFERENCE_TIME start) override;
    HRESULT Pause() override;
    HRESULT CheckMediaType(const CMediaType* type) override;
    HRESULT GetMediaType(int position, CMediaType* type) override;

protected:
    // S_OK: deliver it; S_FALSE: the stream ends; a failure ends the stream and the run.
    virtual HRESULT FillBuffer(IMediaSample* sample) = 0;
    // For a pin with a single type. One with several overrides the form with a position instead,
    // and CheckMediaType with it. Overriding one form hides the other from callers that use the
    // derived class.
    virtual HRESULT GetMediaType(CMediaType*) { return E_UNEXPECTED; }
    // Runs on the worker thread, so setup that belongs to a thread, such as CoInitializeEx, goes
    // here and is undone in OnThreadDestroy.
    virtual HRESULT OnThreadCreate() { return S_OK; }
    virtual HRESULT OnThreadStartPlay() { return S_OK; }
    virtual HRESULT OnThreadDestroy() { return S_OK; }
    // An override that replaces the loop also takes over watching for the stop and ending the
    // stream.
    virtual HRESULT DoBufferProcessingLoop();
    bool WaitForRun() { return m_gate.WaitForRun(); } // false: the thread must end

private:
    // An exception that left this function would end the process.
    void ThreadMain();
    // Must be joined before the pin is destroyed: destroying a std::thread that can still be
    // joined ends the process, and m_gate, declared behind it, is destroyed even earlier while the
    // thread could still be waiting there.
    std::thread m_thread;
    CRunGate m_gate;
};

// The layer's own sample and allocator.
HRESULT CreateMemoryAllocator(IMemAllocator** out);
// An enumerator over copies of the given pins.
HRESULT CreatePinEnumerator(std::vector<CComPtr<IPin>> pins, IEnumPins** out);
