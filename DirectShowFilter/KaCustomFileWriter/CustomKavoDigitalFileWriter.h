// The end of an encoding graph: bytes go into a stream or file, or into a FIFO that a client reads while the graph
// runs.
#pragma once

#include "Runtime/ForwardingStream.h"
#include "Runtime/KMFifoRingBuffer.h"
#include "Runtime/WatchedVariable.h"

#include <KMTRealtime.h>
#include <KavoFilters.h>
#include <atlcom.h>
#include <streams.h>

class CCustomKavoDigitalFileWriter;

// Reports the registered times as they are, without asking upstream for a conversion.
class CCustomRendererPosPassThru : public CRendererPosPassThru
{
public:
    using CRendererPosPassThru::CRendererPosPassThru;
    // GetMediaTime of the base class converts through this method, with a null target format. So
    // the pin gets the time it registered, even when the filters in front offer no seeking.
    HRESULT ConvertTimeFormat(LONGLONG* pTarget, const GUID* pTargetFormat, LONGLONG source,
                              const GUID* pSourceFormat) override;
};

// Holds up the delivering thread while the data flow is paused, but never beyond the end of the run.
class CDataFlowGate
{
public:
    void SetPaused(bool paused) { Set(m_paused, paused); }
    void SetActive(bool active) { Set(m_active, active); }
    // To be called without the filter's lock, since it may wait until another thread resumes or
    // stops.
    void Pass();

private:
    void Set(bool& state, bool value);

    // Guards both flags below.
    std::mutex m_lock;
    std::condition_variable m_changed;
    // A pause may be set before the run; it holds nobody back until the gate is active.
    bool m_paused = false, m_active = false;
};

// Bytes come as samples, or through IStream from a filter in front that goes back to correct what it wrote.
// The filter's lock guards the state of the run, the pin's own lock the position; neither is held while data is
// written.
class CCustomKavoDigitalFileWriterInput : public CRenderedInputPin, public CForwardingStream, public IMediaSeeking
{
public:
    CCustomKavoDigitalFileWriterInput(CCustomKavoDigitalFileWriter* pFilter, CCritSec* pLock, HRESULT* phr,
                                      ULONG fifoCapacity);
    // The filter calls this in its constructor. It has to come before the first run or write,
    // because they use the pointer without a test.
    void SetPosition(CCustomRendererPosPassThru* pPosition) { m_pPosition = pPosition; }
    // Keeps a reference to the stream. WriteOnce tests the pointer for each piece, without a lock,
    // which is why it must not change during a run.
    void SetSinkStream(IStream* pStream) { m_pSinkStream = pStream; }
    CKMFifoRingBuffer<BYTE>& GetFifo() { return m_fifo; }
    CDataFlowGate& GetDataFlow() { return m_dataFlow; }
    void BeginFifoFlush();

    // The pin inherits IUnknown by several ways: from the pin classes, the stream and the seeking
    // interface. These three overrides serve them all, so that each way leads to the same object
    // and the same count. The count of a pin is that of its filter, so a client that holds the
    // stream keeps the filter alive.
    HRESULT QueryInterface(REFIID id, void** out) override { return NonDelegatingQueryInterface(id, out); }
    ULONG AddRef() override { return CRenderedInputPin::AddRef(); }
    ULONG Release() override { return CRenderedInputPin::Release(); }
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;

    HRESULT Active() override;
    HRESULT Inactive() override;
    HRESULT Run(REFERENCE_TIME start) override;
    // The bytes are written as they come, so their type makes no difference.
    HRESULT CheckMediaType(const CMediaType*) override { return S_OK; }
    HRESULT EndOfStream() override;
    HRESULT EndFlush() override;
    HRESULT Receive(IMediaSample* pSample) override;

    HRESULT Write(const void* buffer, ULONG size, ULONG* written) override;

    HRESULT GetCapabilities(DWORD* capabilities) override;
    HRESULT CheckCapabilities(DWORD* capabilities) override;
    HRESULT GetCurrentPosition(LONGLONG* current) override;
    // From here on, Ask stands where a null pointer is refused with E_POINTER before the filters
    // in front see it. AskUpstream stands where arguments are passed on untested.
    HRESULT IsFormatSupported(const GUID* format) override { return Ask(&IMediaSeeking::IsFormatSupported, format); }
    HRESULT QueryPreferredFormat(GUID* format) override { return Ask(&IMediaSeeking::QueryPreferredFormat, format); }
    HRESULT GetTimeFormat(GUID* format) override { return Ask(&IMediaSeeking::GetTimeFormat, format); }
    HRESULT IsUsingTimeFormat(const GUID* format) override { return Ask(&IMediaSeeking::IsUsingTimeFormat, format); }
    HRESULT SetTimeFormat(const GUID* format) override { return Ask(&IMediaSeeking::SetTimeFormat, format); }
    HRESULT GetDuration(LONGLONG* duration) override { return Ask(&IMediaSeeking::GetDuration, duration); }
    HRESULT GetStopPosition(LONGLONG* stop) override { return Ask(&IMediaSeeking::GetStopPosition, stop); }
    HRESULT ConvertTimeFormat(LONGLONG* target, const GUID* targetFormat, LONGLONG source,
                              const GUID* sourceFormat) override
    {
        return Ask(&IMediaSeeking::ConvertTimeFormat, target, targetFormat, source, sourceFormat);
    }
    // A caller that sets just one of the two positions may pass null for the other, so nulls go
    // through.
    HRESULT SetPositions(LONGLONG* current, DWORD currentFlags, LONGLONG* stop, DWORD stopFlags) override
    {
        return AskUpstream(&IMediaSeeking::SetPositions, current, currentFlags, stop, stopFlags);
    }
    HRESULT GetPositions(LONGLONG* current, LONGLONG* stop) override
    {
        return AskUpstream(&IMediaSeeking::GetPositions, current, stop);
    }
    HRESULT GetAvailable(LONGLONG* earliest, LONGLONG* latest) override
    {
        return Ask(&IMediaSeeking::GetAvailable, earliest, latest);
    }
    HRESULT SetRate(double rate) override { return AskUpstream(&IMediaSeeking::SetRate, rate); }
    HRESULT GetRate(double* rate) override { return Ask(&IMediaSeeking::GetRate, rate); }
    HRESULT GetPreroll(LONGLONG* preroll) override { return Ask(&IMediaSeeking::GetPreroll, preroll); }

private:
    // E_NOTIMPL as long as the bytes go into the FIFO.
    HRESULT GetTargetStream(IStream** ppStream) override;
    HRESULT WriteCore(const void* data, ULONG count, ULONG* pWritten);
    HRESULT WriteOnce(const BYTE* data, ULONG count, ULONG* pWritten);

    HRESULT GetUpstreamSeeking(IMediaSeeking** ppSeeking);
    // Looks the interface up anew for each call, so a changed connection needs no care. The local
    // pointer keeps the interface alive during the call. The raw pointer p is used because a
    // pointer to a member can't be applied to the smart one.
    template <class Method, class... Arguments> HRESULT AskUpstream(Method method, Arguments... arguments)
    {
        CComPtr<IMediaSeeking> pSeeking;
        const HRESULT hr = GetUpstreamSeeking(&pSeeking);
        return SUCCEEDED(hr) ? (pSeeking.p->*method)(arguments...) : hr;
    }
    // The same with pointers that must not be null.
    template <class Method, class... Arguments> HRESULT Ask(Method method, Arguments... arguments)
    {
        // Only pointers can be missing. For ConvertTimeFormat the source is a number, and a 0
        // there is a valid time that must not be refused.
        const auto isMissing = [](auto argument) {
            if constexpr (std::is_pointer_v<decltype(argument)>)
                return !argument;
            return false;
        };
        // The fold stops at the first null pointer, and then nothing is asked upstream.
        return (isMissing(arguments) || ...) ? E_POINTER : AskUpstream(method, arguments...);
    }

    CCustomRendererPosPassThru* m_pPosition = nullptr; // the filter's
    // Made with its full capacity even if a sink stream is set later.
    CKMFifoRingBuffer<BYTE> m_fifo;
    CDataFlowGate m_dataFlow;
    CComPtr<IStream> m_pSinkStream; // set while the graph is stopped; null: the FIFO
    // Atomic, because the writing thread sets it without holding a lock.
    std::atomic<bool> m_bErrorPosted{false};
};

// The filter around the one input pin. It owns the pin and the position object and passes most
// calls on to them; of its own it keeps little more than the file name and the lock that it shares
// with the pin. The base classes each bring their own IUnknown, so the overrides below send all
// three methods to the one owner.
class CCustomKavoDigitalFileWriter : private AtlModuleHold<true>,
                                     public CBaseFilter,
                                     public IAMFilterMiscFlags,
                                     public ICustomKavoDigitalFileWriterSink,
                                     public IFileSinkFilter2,
                                     public IDataFlowControl
{
public:
    // The filter isn't in a graph yet. The capacity is in bytes.
    static HRESULT CreateCustomFileWriter(IBaseFilter** ppFilter, ULONG fifoCapacity);

    // phr has to point to S_OK; the parts that are constructed write to it when they fail.
    CCustomKavoDigitalFileWriter(HRESULT* phr, ULONG fifoCapacity);
    CCustomKavoDigitalFileWriterInput& GetInput() { return *m_pInput; }

    HRESULT QueryInterface(REFIID id, void** out) override { return GetOwner()->QueryInterface(id, out); }
    ULONG AddRef() override { return GetOwner()->AddRef(); }
    ULONG Release() override { return GetOwner()->Release(); }
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;
    int GetPinCount() override { return 1; }
    CBasePin* GetPin(int index) override;

    // The graph waits for the end of stream of each renderer before it reports completion, and
    // this flag makes the filter count as one.
    ULONG GetMiscFlags() override { return AM_FILTER_MISC_FLAGS_IS_RENDERER; }

    HRESULT CreateSequentialReader(IKMPCSequentialReader** ppReader) override;
    HRESULT SetSinkStream(IStream* pStream) override;

    HRESULT SetFileName(LPCOLESTR name, const AM_MEDIA_TYPE* pType) override;
    HRESULT GetCurFile(LPOLESTR* pName, AM_MEDIA_TYPE* pType) override;
    HRESULT SetMode(DWORD) override { return S_OK; }
    HRESULT GetMode(DWORD* pFlags) override;

    HRESULT PauseDataFlow() override;
    HRESULT ResumeDataFlow() override;

private:
    // Declared before the pin, which holds a pointer to it, and so destroyed after it.
    CCritSec m_lock;
    std::unique_ptr<CCustomKavoDigitalFileWriterInput> m_pInput;
    std::unique_ptr<CCustomRendererPosPassThru> m_pPosition; // goes before the pin that it asks
    // Empty while no file is chosen, also when SetSinkStream was called with a stream directly.
    std::wstring m_strFileName;
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CCustomKavoDigitalFileWriter", L"KMPCHelper"};
};
