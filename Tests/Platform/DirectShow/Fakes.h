// Small filters for tests of graphs. A fake file is a text: "FAKE", a letter for each stream (v pictures, a coded
// sound, p PCM, s subtitles), and how many 40 ms steps it has.
#pragma once

#include "Media/MediaSink.h"
#include "Media/MediaSplitter.h"
#include "Media/MediaTransform.h"
#include "Support/Waiting.h"

#include <ClassTable.h>
#include <comutils.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <sstream>

// REFERENCE_TIME counts units of 100 ns, so 400,000 of them are 40 ms. The packets below count
// time in 1/25 s, which is just as long, so a packet's pts is the number of its step.
inline constexpr REFERENCE_TIME Step = 400'000;
// Read flags the pictures at steps 0, 10, 20 and so on as key pictures, and Seek goes back to such
// a step. Both must use the same distance.
inline constexpr int KeyDistance = 10; // pictures

// A filter with one reference, also reachable as its class.
template <class T> struct Held
{
    // Borrowed: the reference in object is what keeps this pointer valid.
    T* filter = nullptr;
    CComPtr<IBaseFilter> object;
    T* operator->() const { return filter; }
    operator IBaseFilter*() const { return object; }
};
template <class T, class... Arguments> Held<T> MakeFilter(Arguments&&... arguments)
{
    // A base class filter starts with a count of zero; the CComPtr in the returned pair brings it
    // to one. The filter deletes itself when the last reference goes.
    auto filter = new T(std::forward<Arguments>(arguments)...);
    return {filter, CComPtr<IBaseFilter>(filter)};
}

inline CComPtr<IGraphBuilder> MakeGraph()
{
    CComPtr<IGraphBuilder> graph;
    EXPECT_EQ(graph.CoCreateInstance(CLSID_FilterGraph), S_OK);
    return graph;
}
template <class I> CComPtr<I> Query(IUnknown* object)
{
    // Null when the object lacks the interface. The result holds its own reference, which lasts
    // through a call chained to it.
    return CComQIPtr<I>(object);
}

// The first free pin of a direction, as the engine takes it.
inline CComPtr<IPin> FreePin(IBaseFilter* filter, PIN_DIRECTION wanted)
{
    CComPtr<IEnumPins> pins;
    filter->EnumPins(&pins);
    for (CComPtr<IPin> pin, peer; pins->Next(1, &pin, nullptr) == S_OK;)
    {
        PIN_DIRECTION direction{};
        pin->QueryDirection(&direction);
        // Of several free pins, the first in the filter's own order is taken.
        if (direction == wanted && pin->ConnectedTo(&peer) == VFW_E_NOT_CONNECTED)
            return pin;
    }
    return nullptr;
}
inline HRESULT Connect(IGraphBuilder* graph, IBaseFilter* from, IBaseFilter* to)
{
    const CComPtr<IPin> output = FreePin(from, PINDIR_OUTPUT), input = FreePin(to, PINDIR_INPUT);
    // ConnectDirect puts no other filter between, and the null type leaves the pins to agree on
    // one. Without a free pin on either side the graph isn't asked at all.
    return output && input ? graph->ConnectDirect(output, input, nullptr) : VFW_E_NOT_FOUND;
}

// Waits for the next event; 0 when none comes in time.
inline LONG NextEvent(IGraphBuilder* graph, LONG milliseconds = Patience, LONG_PTR* parameter = nullptr)
{
    // Stays 0 when the wait runs out. A wait of 0 ms just looks whether an event is already there.
    LONG code = 0;
    LONG_PTR parameter1 = 0, parameter2 = 0;
    Query<IMediaEventEx>(graph)->GetEvent(&code, &parameter1, &parameter2, milliseconds);
    if (parameter)
        *parameter = parameter1;
    return code;
}

// --------------------------------------------------------------------------------------------------------------- bytes
class ByteSource final : public CBaseFilter
{
public:
    // The filter and its pin share m_lock. The content is const from here on, so ReadAt and
    // GetLength need no lock.
    explicit ByteSource(std::string content)
        : CBaseFilter(L"Bytes", nullptr, &m_lock, GUID{1}), m_pin(this), m_content(std::move(content))
    {
    }
    int GetPinCount() override { return 1; }
    CBasePin* GetPin(int index) override { return index == 0 ? &m_pin : nullptr; }

private:
    class Pin final : public CBaseOutputPin, public IByteReader
    {
    public:
        explicit Pin(ByteSource* filter)
            : CBaseOutputPin(L"Bytes", filter, &filter->m_lock, nullptr, L"Output"), m_filter(*filter)
        {
        }
        DECLARE_IUNKNOWN
        HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override
        {
            // Whoever connects to the pin gets at the bytes through this interface; the base class
            // doesn't know it.
            return id == IByteReader::iid ? GetInterface(static_cast<IByteReader*>(this), out)
                                          : CBaseOutputPin::NonDelegatingQueryInterface(id, out);
        }
        HRESULT CheckMediaType(const CMediaType* type) override
        {
            return type->majortype == MEDIATYPE_Stream ? S_OK : S_FALSE;
        }
        HRESULT GetMediaType(int position, CMediaType* type) override
        {
            *type = CMediaType(&MEDIATYPE_Stream);
            // One type is on offer, at position 0. S_FALSE ends the list.
            return position == 0 ? S_OK : S_FALSE;
        }
        HRESULT ReadAt(LONGLONG position, void* buffer, ULONG size, ULONG* read) override
        {
            // A read across the end is cut short and still succeeds: of 12 bytes, 5 wanted at
            // position 10 give 2 and S_OK. At the end or behind it there are 0 bytes and S_FALSE.
            const std::string& all = m_filter.m_content;
            *read = static_cast<ULONG>(position < static_cast<LONGLONG>(all.size())
                                           ? all.copy(static_cast<char*>(buffer), size, static_cast<size_t>(position))
                                           : 0);
            return *read ? S_OK : S_FALSE;
        }
        HRESULT GetLength(LONGLONG* length) override
        {
            *length = static_cast<LONGLONG>(m_filter.m_content.size());
            return S_OK;
        }
        HRESULT SetInterrupted(BOOL) override { return S_OK; }

    private:
        ByteSource& m_filter;
    };
    CCritSec m_lock;
    Pin m_pin;
    const std::string m_content;
};

// ------------------------------------------------------------------------------------------------------------ splitter
class FakeSplitter final : public CMediaSplitter
{
public:
    FakeSplitter() : CMediaSplitter(L"Splitter", nullptr, GUID{2}) {}
    // Atomic, as tests look at them while the graph streams. The second counts calls of Read,
    // including one that finds the end, and a seek doesn't set it back.
    std::atomic<int> seeks{0}, reads{0};
    // Compared with the count before the call: 50 lets reads 0 to 49 through and holds the next
    // one. As the count goes on, this happens once, and a later run passes. No count matches -1.
    std::atomic<int> stallsAt{-1}; // this read waits for data that don't come

protected:
    HRESULT Open(IByteReader* bytes, const CMediaType&) override
    {
        // One byte fewer than the array is read, so the text stays closed by a zero. The header
        // must fit into 63 bytes.
        char text[64]{};
        ULONG read = 0;
        bytes->ReadAt(0, text, sizeof(text) - 1, &read);
        std::istringstream content(text);
        std::string magic;
        // "FAKE vap 200" gives the streams "vap" and 200 steps. "RIFF data" fails, as no number
        // follows. This comes before the first AddOutput, so a refused file leaves no outputs
        // behind.
        if (!(content >> magic >> m_streams >> m_steps) || magic != "FAKE")
            return E_INVALIDARG;
        for (char kind : m_streams)
            AddOutput(std::wstring(1, static_cast<wchar_t>(kind)), Describe(kind));
        SetDuration(m_steps * Step);
        return S_OK;
    }
    static MediaStream Describe(char kind)
    {
        if (kind == 'p')
            return PcmStream(8000, 1, 16);
        AVCodecParameters parameters{};
        parameters.codec_type = kind == 'v'   ? AVMEDIA_TYPE_VIDEO
                                : kind == 'a' ? AVMEDIA_TYPE_AUDIO
                                              : AVMEDIA_TYPE_SUBTITLE;
        parameters.codec_id = kind == 'v' ? AV_CODEC_ID_H264 : kind == 'a' ? AV_CODEC_ID_MP3 : AV_CODEC_ID_SUBRIP;
        parameters.width = kind == 'v' ? 320 : 0;
        parameters.height = kind == 'v' ? 240 : 0;
        parameters.sample_rate = kind == 'a' ? 44100 : 0;
        // The time base must be the one that Read gives to its units.
        return StreamFromParameters(parameters, {1, 25}, {25, 1});
    }
    HRESULT Read(int* output, MediaUnit* unit) override
    {
        if (reads++ == stallsAt)
        {
            // Interrupt ends this wait from another thread. Without it, a Stop that waits for the
            // reading thread would hang.
            while (!m_isInterrupted)
                Sleep(1);
            return E_ABORT;
        }
        // Subtitles come once a second.
        while (m_next < m_steps * static_cast<int>(m_streams.size()))
        {
            // m_next counts through the streams in turn: with "vap", 7 is step 2 of stream 1, the
            // sound. Open lets no empty list of streams through, so the divisor isn't zero.
            const int step = m_next / static_cast<int>(m_streams.size()),
                      stream = m_next % static_cast<int>(m_streams.size());
            // Must come before the skip below, or a skipped subtitle would be met again without
            // end.
            ++m_next;
            const char kind = m_streams[static_cast<size_t>(stream)];
            if (kind == 's' && step % 25 != 0)
                continue;
            PacketPtr packet(av_packet_alloc());
            av_new_packet(packet.get(), kind == 'p' ? 640 : 16); // 40 ms of PCM
            // Sample 160 of step 55 holds 55 * 320 + 160 = 17,760, which lets a test see exactly
            // where sound was cut. Values wrap around within step 102, past 32,767.
            for (int i = 0; i + 1 < packet->size; i += 2)        // PCM: each value is its own place
                reinterpret_cast<int16_t*>(packet->data)[i / 2] = static_cast<int16_t>(step * 320 + i / 2);
            packet->pts = packet->dts = step;
            packet->duration = 1;
            if (kind != 'v' || step % KeyDistance == 0)
                packet->flags |= AV_PKT_FLAG_KEY;
            *output = stream;
            *unit = MediaUnit(std::move(packet), {1, 25});
            return S_OK;
        }
        return S_FALSE;
    }
    HRESULT Seek(REFERENCE_TIME position) override
    {
        ++seeks;
        // Goes back to a key picture: 55.5 steps become 55, then 50, and with three streams m_next
        // is 150. The other streams go back as far, so units before the position come out too.
        m_next = static_cast<int>(position / Step / KeyDistance) * KeyDistance * static_cast<int>(m_streams.size());
        return S_OK;
    }

    void Interrupt(bool on) override
    {
        CMediaSplitter::Interrupt(on);
        // Also cleared here, or a stalled read in a later run would give up at once.
        m_isInterrupted = on;
    }

private:
    std::atomic<bool> m_isInterrupted{false};
    std::string m_streams;
    int m_steps = 0, m_next = 0;
};

// ------------------------------------------------------------------------------------------------ transforms and sinks
class PassStage final : public CMediaTransform
{
public:
    explicit PassStage(const InputOptions& options = {}) : CMediaTransform(L"Stage", nullptr, GUID{3}, options) {}
    // Process reads this without a lock, so set it while nothing streams. S_OK passes the unit on;
    // another result goes back to the caller and the unit stays behind.
    std::function<HRESULT(int input, const MediaUnit& unit)> onUnit;
    std::atomic<int> finished{0};

protected:
    HRESULT CheckInput(int, const CMediaType&) override { return S_OK; }
    // The output copies the description of input 0, so the input has to be connected first, as
    // Chain does.
    std::vector<MediaStream> GetOutputs() override { return {InputStream(0)}; }
    HRESULT Process(int input, MediaUnit unit) override
    {
        const HRESULT hr = onUnit ? onUnit(input, unit) : S_OK;
        return hr == S_OK ? Deliver(std::move(unit)) : hr;
    }
    HRESULT Finish() override
    {
        ++finished;
        return S_OK;
    }
};

class RecordingSink final : public CMediaSink
{
public:
    explicit RecordingSink(const InputOptions& options = {}) : CMediaSink(L"Sink", nullptr, GUID{4}, options) {}
    std::function<HRESULT(int input, const MediaUnit& unit)> onUnit;
    GUID accepts = GUID_NULL; // major type; null: all

    std::vector<REFERENCE_TIME> Times()
    {
        const std::lock_guard lock(m_timesLock);
        return m_times;
    }
    // Public here, so that an onUnit that waits can leave at Stop.
    bool IsStopping() const { return CMediaSink::IsStopping(); }

protected:
    HRESULT CheckInput(int, const CMediaType& type) override
    {
        return accepts == GUID_NULL || accepts == type.majortype ? S_OK : S_FALSE;
    }
    HRESULT OnStart() override
    {
        const std::lock_guard lock(m_timesLock);
        // Times thus tells of the latest start alone.
        m_times.clear();
        return S_OK;
    }
    HRESULT Process(int input, MediaUnit unit) override
    {
        {
            // Let go before onUnit is called, because a test's onUnit may call Times, which takes
            // the same mutex. The time is kept even if onUnit then refuses the unit.
            const std::lock_guard lock(m_timesLock);
            m_times.push_back(unit.Start());
        }
        return onUnit ? onUnit(input, unit) : S_OK;
    }

private:
    std::mutex m_timesLock;
    std::vector<REFERENCE_TIME> m_times;
};

// A graph with a fake file opened in it.
struct OpenedFile
{
    explicit OpenedFile(const std::string& content)
        : graph(MakeGraph()), source(MakeFilter<ByteSource>(content)), splitter(MakeFilter<FakeSplitter>())
    {
        EXPECT_EQ(graph->AddFilter(source, L"Source"), S_OK);
        EXPECT_EQ(graph->AddFilter(splitter, L"Splitter"), S_OK);
        // Kept, not checked, since a test may open a text that must be refused.
        opened = Connect(graph, source, splitter);
    }
    // Puts the filters behind the splitter's next free pin.
    template <class... Filters> void Chain(IBaseFilter* first, Filters*... rest)
    {
        IBaseFilter* from = splitter;
        for (IBaseFilter* next : {first, static_cast<IBaseFilter*>(rest)...})
        {
            // The filters share one name, so a second one gets VFW_S_DUPLICATE_NAME, which is a
            // success above S_OK.
            EXPECT_GE(graph->AddFilter(next, L"Filter"), S_OK);
            EXPECT_EQ(Connect(graph, from, next), S_OK);
            from = next;
        }
    }
    HRESULT Run() { return Query<IMediaControl>(graph)->Run(); }
    HRESULT Pause() { return Query<IMediaControl>(graph)->Pause(); }
    HRESULT Stop() { return Query<IMediaControl>(graph)->Stop(); }
    HRESULT Seek(LONGLONG start, LONGLONG stop, DWORD stopFlags = AM_SEEKING_AbsolutePositioning)
    {
        return Query<IMediaSeeking>(graph)->SetPositions(&start, AM_SEEKING_AbsolutePositioning, &stop, stopFlags);
    }
    LONGLONG Position()
    {
        LONGLONG position = -1;
        EXPECT_EQ(Query<IMediaSeeking>(graph)->GetCurrentPosition(&position), S_OK);
        return position;
    }

    CComPtr<IGraphBuilder> graph;
    Held<ByteSource> source;
    Held<FakeSplitter> splitter;
    HRESULT opened = E_FAIL;
};
