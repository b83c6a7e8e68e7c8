/*
 * Takes the bytes of an encoding graph and writes them to a sink stream, or to a FIFO when no
 * stream is set. Samples enter by Receive and direct writes by Write; both register a position, go
 * through WriteCore and then stop at the gate while the data flow is paused. Active prepares the
 * FIFO, the error flag and the gate for a run, and Inactive releases whoever waits at one of them.
 * Questions about the position go to the filters in front, with the registered time as a fallback.
 * The filter around the pin chooses the sink, which has to happen before the graph starts.
 */
#include "DirectShowFilter/KaCustomFileWriter/CustomKavoDigitalFileWriter.h"

#include "DirectShowFilter/KaCustomFileWriter/SequentialReader.h"
#include "Runtime/Foundation.h"

#include <KavoServices.h>
#include <comutils.h>

#include <algorithm>

HRESULT CCustomRendererPosPassThru::ConvertTimeFormat(LONGLONG* pTarget, const GUID* pTargetFormat, LONGLONG source,
                                                      const GUID* pSourceFormat)
{
    // A null target format stands for the source's own. Nothing is calculated: for a format that
    // differs the result is 0, with S_OK.
    if (!pTarget)
        return E_POINTER;
    const bool isSame = !pTargetFormat || (pSourceFormat && *pTargetFormat == *pSourceFormat);
    *pTarget = isSame ? source : 0;
    return S_OK;
}

// ------------------------------------------------------------------------------------------------------- data flow
void CDataFlowGate::Set(bool& state, bool value)
{
    // The change is made under the lock that Pass holds while it tests, so a thread that is about
    // to sleep can't miss the notification.
    const std::lock_guard lock(m_lock);
    state = value;
    m_changed.notify_all();
}

void CDataFlowGate::Pass()
{
    std::unique_lock lock(m_lock);
    // Waits only while the flow is paused and the run is active. Either SetPaused(false) or
    // SetActive(false) lets the thread go on.
    m_changed.wait(lock, [&] { return !m_paused || !m_active; });
}

// ------------------------------------------------------------------------------------------------------- input pin
CCustomKavoDigitalFileWriterInput::CCustomKavoDigitalFileWriterInput(CCustomKavoDigitalFileWriter* pFilter,
                                                                     CCritSec* pLock, HRESULT* phr, ULONG fifoCapacity)
    : CRenderedInputPin(L"CCustomKavoDigitalFileWriterInput", pFilter, pLock, phr, L"Input"), m_fifo(fifoCapacity)
{
}

HRESULT CCustomKavoDigitalFileWriterInput::NonDelegatingQueryInterface(REFIID id, void** out)
{
    // A filter in front that finds IStream here can write without samples. IStream derives from
    // ISequentialStream, so one pointer serves both ids.
    if (id == IStream::iid || id == ISequentialStream::iid)
        return GetInterface(static_cast<IStream*>(this), out);
    if (id == IMediaSeeking::iid)
        return GetInterface(static_cast<IMediaSeeking*>(this), out);
    return CRenderedInputPin::NonDelegatingQueryInterface(id, out);
}

void CCustomKavoDigitalFileWriterInput::BeginFifoFlush()
{
    KM_LOG(Info, L"BeginFifoFlush");
    // Ends a wait for room in the FIFO. The FIFO is reset by the next Active.
    m_fifo.Abort();
}

HRESULT CCustomKavoDigitalFileWriterInput::Active()
{
    // The FIFO may still be aborted from the last run, and a set error flag would keep the failure
    // of this run silent. Both are put right before the base class starts the pin.
    m_fifo.Reset();
    m_bErrorPosted = false;
    m_dataFlow.SetActive(true);
    return CRenderedInputPin::Active();
}

HRESULT CCustomKavoDigitalFileWriterInput::Inactive()
{
    // The delivering thread can wait in two places: in the FIFO for room, without a time limit,
    // and at the gate. Both waits are ended here, otherwise a stop could hang on that thread.
    m_fifo.Abort();
    m_dataFlow.SetActive(false);
    m_pPosition->ResetMediaTime();
    return CRenderedInputPin::Inactive();
}

HRESULT CCustomKavoDigitalFileWriterInput::Run(REFERENCE_TIME start)
{
    // A pause from before the run doesn't outlast this call.
    m_dataFlow.SetPaused(false);
    m_pPosition->RegisterMediaTime(start, 0);
    return CRenderedInputPin::Run(start);
}

HRESULT CCustomKavoDigitalFileWriterInput::EndOfStream()
{
    // Tells the reader of the FIFO that nothing follows the bytes that are still in it.
    m_fifo.SetEndOfData();
    m_pPosition->EOS();
    return CRenderedInputPin::EndOfStream();
}

HRESULT CCustomKavoDigitalFileWriterInput::EndFlush()
{
    // Times from before the flush no longer say where the stream is.
    m_pPosition->ResetMediaTime();
    return CRenderedInputPin::EndFlush();
}

// The state of the run isn't looked at: a sample that is under way when the graph stops is written like any other.
HRESULT CCustomKavoDigitalFileWriterInput::Receive(IMediaSample* pSample)
{
    if (!pSample)
        return E_UNEXPECTED;
    m_pPosition->RegisterMediaTime(pSample);
    BYTE* data = nullptr;
    HRESULT hr = pSample->GetPointer(&data);
    const LONG length = pSample->GetActualDataLength();
    // A negative length would turn into a huge one in the cast below: -1 into 4,294,967,295.
    if (SUCCEEDED(hr) && length < 0)
        hr = E_FAIL;
    if (FAILED(hr))
    {
        // The run's data ends here, so that a reader of the FIFO doesn't wait for more.
        m_fifo.SetEndOfData();
        return hr;
    }
    WriteCore(data, static_cast<ULONG>(length), nullptr); // the graph learns of a failure by its event
    // The gate comes after the write: a pause holds the thread back with its sample already
    // written, and no bytes are kept waiting in between.
    m_dataFlow.Pass();
    return S_OK;
}

// ------------------------------------------------------------------------------------------------ input pin: stream
// All bytes are taken, or it is a failure: the first one of a run ends the run.
HRESULT CCustomKavoDigitalFileWriterInput::WriteCore(const void* data, ULONG count, ULONG* pWritten)
{
    // A stream may take less than it is offered. Of 100 bytes it takes 60, then the loop offers
    // the other 40. If it takes none of those, the result is STG_E_MEDIUMFULL with 60 written. A
    // count of 0 succeeds without a call to the stream.
    HRESULT hr = S_OK;
    ULONG total = 0;
    while (SUCCEEDED(hr) && total < count)
    {
        const ULONG rest = count - total;
        ULONG taken = rest; // for a stream that doesn't tell
        hr = WriteOnce(static_cast<const BYTE*>(data) + total, rest, &taken);
        // Success without progress would keep the loop running forever.
        if (SUCCEEDED(hr) && taken == 0)
            hr = STG_E_MEDIUMFULL;
        // A stream that claims more than it was offered must not push the total beyond count.
        if (SUCCEEDED(hr))
            total += std::min(taken, rest);
    }
    if (pWritten)
        *pWritten = total;
    // exchange returns the old value, so just the first failure since Active posts the event, even
    // if two threads fail at once.
    if (FAILED(hr) && !m_bErrorPosted.exchange(true))
        m_pFilter->NotifyEvent(EC_ERRORABORT, hr, 0);
    return hr;
}

HRESULT CCustomKavoDigitalFileWriterInput::WriteOnce(const BYTE* data, ULONG count, ULONG* pWritten)
{
    // The FIFO below doesn't report a count; pWritten keeps the value that WriteCore has preset,
    // which means all of it. Its Write waits without a limit until there is room or the FIFO is
    // aborted.
    if (m_pSinkStream)
        return m_pSinkStream->Write(data, count, pWritten);
    // Bytes that come after an abort are dropped.
    return m_fifo.Write(count, data, nullptr, INFINITE) == KMFifo_Error ? E_FAIL : S_OK;
}

HRESULT CCustomKavoDigitalFileWriterInput::Write(const void* buffer, ULONG size, ULONG* written)
{
    // Without samples the position comes from the filter in front.
    if (const CComQIPtr<IMediaSeeking> pSeeking(GetConnected()); pSeeking)
    {
        // GetPositions is needed for the stop time; the current time is then asked for once more
        // on its own.
        LONGLONG current = 0, stop = 0;
        pSeeking->GetPositions(&current, &stop);
        pSeeking->GetCurrentPosition(&current);
        m_pPosition->RegisterMediaTime(current, stop);
    }
    // Unlike Receive, this hands the failure back to the writer, besides the event.
    const HRESULT hr = WriteCore(buffer, size, written);
    m_dataFlow.Pass();
    return hr;
}

HRESULT CCustomKavoDigitalFileWriterInput::GetTargetStream(IStream** ppStream)
{
    // Bytes in the FIFO are gone once read, so there is no stream to go back in.
    return m_pSinkStream ? m_pSinkStream.CopyTo(ppStream) : E_NOTIMPL;
}

// ---------------------------------------------------------------------------------------------- input pin: position
HRESULT CCustomKavoDigitalFileWriterInput::GetUpstreamSeeking(IMediaSeeking** ppSeeking)
{
    CComPtr<IPin> pPeer;
    KM_TRY(ConnectedTo(&pPeer));
    if (!pPeer)
        return E_POINTER;
    // The connected pin is asked first, then the filter that owns it, since either may be the one
    // that offers seeking.
    if (SUCCEEDED(pPeer.QueryInterface(ppSeeking)))
        return S_OK;
    PIN_INFO info{};
    CComPtr<IBaseFilter> pFilter;
    // QueryPinInfo returns the filter with a reference of its own. Attach takes that over without
    // adding one, so it is released here.
    if (SUCCEEDED(pPeer->QueryPinInfo(&info)))
        pFilter.Attach(info.pFilter);
    return pFilter && SUCCEEDED(pFilter.QueryInterface(ppSeeking)) ? S_OK : E_POINTER;
}

HRESULT CCustomKavoDigitalFileWriterInput::GetCapabilities(DWORD* capabilities)
{
    if (!capabilities)
        return E_POINTER;
    *capabilities = 0;
    const HRESULT hr = AskUpstream(&IMediaSeeking::GetCapabilities, capabilities);
    // GetCurrentPosition has its own fallback, so this pin can tell the position even if the
    // filters in front can't.
    if (SUCCEEDED(hr))
        *capabilities |= AM_SEEKING_CanGetCurrentPos;
    return hr;
}

HRESULT CCustomKavoDigitalFileWriterInput::CheckCapabilities(DWORD* capabilities)
{
    if (!capabilities)
        return E_POINTER;
    // The call overwrites the flags with those that the filters in front have. The position flag
    // is then put back, but only if the caller had asked for it.
    const DWORD asked = *capabilities;
    const HRESULT hr = AskUpstream(&IMediaSeeking::CheckCapabilities, capabilities);
    if (SUCCEEDED(hr))
        *capabilities |= asked & AM_SEEKING_CanGetCurrentPos;
    return hr;
}

// While the filters in front don't know where they are, the time of the last bytes answers.
HRESULT CCustomKavoDigitalFileWriterInput::GetCurrentPosition(LONGLONG* current)
{
    if (!current)
        return E_POINTER;
    // A 0 counts as not knowing. If the answer is 0 and the last sample began at 20,000,000, the
    // caller gets 20,000,000. Before a first time is registered, GetMediaTime fails and so does
    // this.
    const HRESULT hr = AskUpstream(&IMediaSeeking::GetCurrentPosition, current);
    return SUCCEEDED(hr) && *current != 0 ? hr : m_pPosition->GetMediaTime(current, nullptr);
}

// ---------------------------------------------------------------------------------------------------------- filter
HRESULT CCustomKavoDigitalFileWriter::CreateCustomFileWriter(IBaseFilter** ppFilter, ULONG fifoCapacity)
try
{
    KM_TRACE_SCOPE();
    KM_OUT(ppFilter);
    HRESULT hr = S_OK;
    // The constructors of the pin and the position report through hr, so it has to be S_OK before.
    // On failure the smart pointer holds the one reference and deletes the filter.
    const CComPtr<IBaseFilter> pFilter(new CCustomKavoDigitalFileWriter(&hr, fifoCapacity));
    return SUCCEEDED(hr) ? pFilter.CopyTo(ppFilter) : hr;
}
KM_END_METHOD

CCustomKavoDigitalFileWriter::CCustomKavoDigitalFileWriter(HRESULT* phr, ULONG fifoCapacity)
    : CBaseFilter(L"", nullptr, &m_lock, CLSID_KaCustomFileWriter),
      m_pInput(std::make_unique<CCustomKavoDigitalFileWriterInput>(this, &m_lock, phr, fifoCapacity)),
      m_pPosition(
          std::make_unique<CCustomRendererPosPassThru>(L"CCustomRendererPosPassThru", GetOwner(), phr, m_pInput.get()))
{
    // The position object is constructed with the pin, so the pin has to exist first and can learn
    // of it only now.
    m_pInput->SetPosition(m_pPosition.get());
}

HRESULT CCustomKavoDigitalFileWriter::NonDelegatingQueryInterface(REFIID id, void** out)
{
    if (id == IAMFilterMiscFlags::iid)
        return GetInterface(static_cast<IAMFilterMiscFlags*>(this), out);
    if (id == ICustomKavoDigitalFileWriterSink::iid)
        return GetInterface(static_cast<ICustomKavoDigitalFileWriterSink*>(this), out);
    if (id == IDataFlowControl::iid)
        return GetInterface(static_cast<IDataFlowControl*>(this), out);
    if (id == IFileSinkFilter::iid || id == IFileSinkFilter2::iid)
        return GetInterface(static_cast<IFileSinkFilter2*>(this), out);
    // Seeking is answered by the pin, which adds the fallback for the position. IMediaPosition
    // goes to the pass-through object instead.
    if (id == IMediaSeeking::iid)
        return GetInterface(static_cast<IMediaSeeking*>(m_pInput.get()), out);
    if (id == IMediaPosition::iid)
        return m_pPosition->NonDelegatingQueryInterface(id, out);
    return CBaseFilter::NonDelegatingQueryInterface(id, out);
}

CBasePin* CCustomKavoDigitalFileWriter::GetPin(int index)
{
    return index == 0 ? m_pInput.get() : nullptr;
}

HRESULT CCustomKavoDigitalFileWriter::CreateSequentialReader(IKMPCSequentialReader** ppReader)
{
    return CCustomKavoDigitalFileWriterSequentialReader::Create(this, ppReader);
}

HRESULT CCustomKavoDigitalFileWriter::SetSinkStream(IStream* pStream)
{
    // Null switches back to the FIFO.
    m_pInput->SetSinkStream(pStream);
    return S_OK;
}

HRESULT CCustomKavoDigitalFileWriter::SetFileName(LPCOLESTR name, const AM_MEDIA_TYPE*)
try
{
    // The name is kept before the file is opened, so GetCurFile tells it whatever comes of the
    // opening. A null or empty name closes the way to a file and selects the FIFO.
    m_strFileName = name ? name : L"";
    if (m_strFileName.empty())
        return SetSinkStream(nullptr);
    CComPtr<IKMDSUriAccessFactory> pFactory;
    CComVariant accessor;
    CComPtr<IKMDSCreateStream> pCreateStream;
    CComPtr<IStream> pStream;
    KM_TRY(pFactory.CoCreateInstance(CLSID_KMDSUriAccessFactory));
    KM_TRY(pFactory->OpenUriAs(CComBSTR(m_strFileName), CComBSTR(KMDS_ACCESSOR_CREATE_STREAM), &accessor));
    KM_TRY(CComUtils::CopyVariantToComPointer(&accessor, &pCreateStream));
    // Others may read the file while the graph is still writing it.
    KM_TRY(pCreateStream->CreateStreamEx(StreamAccessModeWrite, StreamShareModeRead, &pStream));
    return SetSinkStream(pStream);
}
KM_END_METHOD

HRESULT CCustomKavoDigitalFileWriter::GetCurFile(LPOLESTR* pName, AM_MEDIA_TYPE*)
{
    KM_OUT(pName);
    // One more for the ending zero: "a.ts" needs room for 5 characters. Without a file name the
    // caller gets an empty string, not null. It owns the memory and frees it with CoTaskMemFree.
    const size_t size = (m_strFileName.size() + 1) * sizeof(WCHAR);
    *pName = static_cast<LPOLESTR>(CoTaskMemAlloc(size));
    if (!*pName)
        return E_OUTOFMEMORY;
    std::memcpy(*pName, m_strFileName.c_str(), size);
    return S_OK;
}

HRESULT CCustomKavoDigitalFileWriter::GetMode(DWORD* pFlags)
{
    if (!pFlags)
        return E_POINTER;
    *pFlags = 0;
    // SetMode accepts flags but keeps none, so there are none to tell.
    return S_OK;
}

HRESULT CCustomKavoDigitalFileWriter::PauseDataFlow()
{
    // Returns at once; the delivering thread is held when it has finished its current write.
    m_pInput->GetDataFlow().SetPaused(true);
    return S_OK;
}

HRESULT CCustomKavoDigitalFileWriter::ResumeDataFlow()
{
    m_pInput->GetDataFlow().SetPaused(false);
    return S_OK;
}
