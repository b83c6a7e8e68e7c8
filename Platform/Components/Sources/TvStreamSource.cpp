// The source of live television: the client's bytes on one pin, read by the demultiplexer behind it.
#include "ByteSourcePin.h"
#include "LiveTv.h"

#include <KavoTv.h>
#include <atlbase.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

namespace Media
{
namespace
{
constexpr CLSID CLSID_TvStreamSource = "{0B6F0A52-5E8C-4D8B-9C0A-7D35C3B1E711}"_guid;
constexpr std::chrono::milliseconds ReadLimit{40}; // short, so that a stop never waits for the client

// The stream is set only while nobody is connected, so reading needs no lock.
class TvStreamPin : public ByteSourcePin
{
public:
    using ByteSourcePin::ByteSourcePin;

    HRESULT GetMediaType(int position, CMediaType* type) override
    {
        // S_FALSE ends the enumeration: there is one type, and none at all until a stream has been
        // set.
        if (position > 0 || !m_stream)
            return S_FALSE;
        *type = CMediaType(&MEDIATYPE_Stream);
        type->subtype = MEDIASUBTYPE_LiveTv;
        return S_OK;
    }
    HRESULT ReadAt(LONGLONG, void* buffer, ULONG size, ULONG* read) override
    {
        if (!buffer || !read)
            return E_POINTER;
        *read = 0;
        // Tested once for each call: a read already under way isn't cut short, but the next one
        // returns E_ABORT.
        if (m_isInterrupted)
            return E_ABORT;
        if (!m_stream)
            return E_UNEXPECTED;
        // Taken before the client is asked, so that the time spent in its Read counts: after 30 ms
        // there, the sleep below lasts only 10 ms.
        const auto limit = std::chrono::steady_clock::now() + ReadLimit;
        HRESULT hr = m_stream->Read(static_cast<BYTE*>(buffer), size, read, static_cast<DWORD>(ReadLimit.count()));
        *read = std::min(*read, size);
        // Whatever has come is handed over at once, without waiting for a full buffer.
        if (FAILED(hr) || *read > 0)
            return FAILED(hr) ? hr : S_OK;
        // No bytes may mean a pause or the end, so the client is asked which it is.
        VARIANT_BOOL hasEnded = VARIANT_FALSE;
        hr = m_stream->IsEndOfStream(&hasEnded);
        if (FAILED(hr) || hasEnded)
            return FAILED(hr) ? hr : S_FALSE;
        std::this_thread::sleep_until(limit); // for a client that doesn't wait
        // S_OK with a count of 0 means nothing yet. Broadcast::Read then asks again and tests its
        // own time limit between the calls, which works only because each call here is short.
        return S_OK;
    }
    HRESULT GetLength(LONGLONG*) override { return E_NOTIMPL; }
    HRESULT SetInterrupted(BOOL interrupted) override
    {
        m_isInterrupted = interrupted != FALSE;
        return S_OK;
    }

    CComPtr<IKMTvStream> m_stream;

private:
    // Atomic, so that it can be set while another thread is in ReadAt.
    std::atomic<bool> m_isInterrupted{false};
};

class TvStreamSource : public With<CBaseFilter, IKMTvStreamSource>
{
public:
    explicit TvStreamSource(IUnknown* outer) : With(L"TV Stream Source", outer, &m_filterLock, CLSID_TvStreamSource) {}
    int GetPinCount() override { return 1; }
    CBasePin* GetPin(int index) override { return index == 0 ? &m_pin : nullptr; }

    HRESULT SetStream(IKMTvStream* stream) override
    {
        if (!stream)
            return E_POINTER;
        // The pin is built with this same lock, so that the test for a connection and the change
        // of the stream make one step.
        const CAutoLock lock(&m_filterLock);
        if (m_pin.IsConnected())
            return VFW_E_ALREADY_CONNECTED;
        m_pin.m_stream = stream;
        return S_OK;
    }

private:
    CCritSec m_filterLock;
    TvStreamPin m_pin{this, &m_filterLock, nullptr};
};
} // namespace

HRESULT CreateTvStreamSource(IUnknown** out)
{
    return CreateFilter<TvStreamSource>(nullptr, IID_PPV_ARGS(out));
}
} // namespace Media
