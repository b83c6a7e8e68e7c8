// Graphs of media filters for tests.
#pragma once

#include "Media/MediaSink.h"
#include "Support/FakeStreams.h"
#include "Support/Tools.h"
#include "Support/Waiting.h"

#include <KavoFilters.h>

#include <gtest/gtest.h>

#include <initializer_list>
#include <string>

// x265 leaves a kilobyte behind with each encoder.
extern "C" __attribute__((used)) inline const char* __lsan_default_suppressions()
{
    // LeakSanitizer calls this hook by its name and passes over leaks with libx265 in their stack.
    // Nothing here calls it, so the attribute keeps the compiler from dropping it.
    return "leak:libx265";
}

// The decoded form of a pin; null when there is no decoder for it.
inline CComPtr<IPin> Decode(IGraphBuilder* graph, IPin* pin)
{
    CComPtr<IChangeableEnumPins> pins;
    CComPtr<IKaDSSrcGraphBuilder> builder;
    CComPtr<IEnumPins> decoded;
    CComPtr<IPin> out;
    EXPECT_EQ(pins.CoCreateInstance(CLSID_ChangeableEnumPins), S_OK);
    EXPECT_EQ(pins->Add(pin), S_OK);
    EXPECT_EQ(builder.CoCreateInstance(CLSID_KaDSSrcGraphBuilder), S_OK);
    EXPECT_EQ(builder->SetFiltergraph(graph), S_OK);
    if (SUCCEEDED(builder->Decode(pins, &decoded)))
        decoded->Next(1, &out, nullptr);
    return out;
}

// The end of a chain: a file whose stream the pin hands out, as the engine's writer does it.
class TestWriter : public CMediaSink
{
public:
    TestWriter(const std::wstring& path, bool canSeek)
        : CMediaSink(L"Test Writer", nullptr, CLSID_NULL), m_stream(*this, canSeek)
    {
        EXPECT_EQ(SHCreateStreamOnFileW(path.c_str(), STGM_CREATE | STGM_READWRITE, &m_file), S_OK);
    }

protected:
    HRESULT CheckInput(int, const CMediaType&) override { return S_OK; }
    HRESULT QueryInput(int, REFIID id, void** out) override
    {
        // A filter that asks the pin for IStream writes the file through m_stream itself; packets
        // that are sent to the pin come to Process instead.
        return id == IStream::iid ? GetInterface(&m_stream, out) : E_NOINTERFACE;
    }
    HRESULT Process(int, MediaUnit unit) override
    {
        if (!unit.packet)
            return E_UNEXPECTED;
        // Goes to wherever the file stands: m_stream writes and seeks in the same m_file, so the
        // two ways share one position.
        return m_file->Write(unit.packet->data, static_cast<ULONG>(unit.packet->size), nullptr);
    }

private:
    // Lives inside the writer and counts its references there, so whoever holds the stream keeps
    // the writer and its file.
    struct Stream : StubStream
    {
        Stream(TestWriter& owner, bool seeks) : writer(owner), canSeek(seeks) {}
        HRESULT QueryInterface(REFIID id, void** out) override
        {
            *out = id == IStream::iid || id == IUnknown::iid ? this : nullptr;
            if (*out)
                AddRef();
            return *out ? S_OK : E_NOINTERFACE;
        }
        ULONG AddRef() override { return writer.AddRef(); }
        ULONG Release() override { return writer.Release(); }
        HRESULT Read(void*, ULONG, ULONG*) override { return STG_E_ACCESSDENIED; }
        HRESULT Write(const void* data, ULONG size, ULONG* written) override
        {
            return writer.m_file->Write(data, size, written);
        }
        HRESULT Seek(LARGE_INTEGER move, DWORD origin, ULARGE_INTEGER* position) override
        {
            // Refusing makes the target look like a pipe, so that whoever writes has to do without
            // going back.
            return canSeek ? writer.m_file->Seek(move, origin, position) : E_NOTIMPL;
        }
        HRESULT Commit(DWORD) override { return S_OK; }

        TestWriter& writer;
        bool canSeek;
    };
    Stream m_stream;
    CComPtr<IStream> m_file;
};

class MediaGraph
{
public:
    MediaGraph() { EXPECT_EQ(m_graph.CoCreateInstance(CLSID_FilterGraph), S_OK); }
    ~MediaGraph()
    {
        // A test that ends early may leave the graph running; it is stopped before the last
        // reference held here goes.
        if (m_graph)
            CComQIPtr<IMediaControl>(m_graph)->Stop();
    }
    IGraphBuilder* operator->() const { return m_graph; }
    IGraphBuilder* Get() const { return m_graph; }

    CComPtr<IBaseFilter> Add(REFCLSID clsid)
    {
        CComPtr<IBaseFilter> filter;
        EXPECT_EQ(filter.CoCreateInstance(clsid), S_OK);
        return Add(filter);
    }
    CComPtr<IBaseFilter> Add(IUnknown* made)
    {
        CComQIPtr<IBaseFilter> filter(made);
        EXPECT_TRUE(filter && SUCCEEDED(m_graph->AddFilter(filter, nullptr)));
        return filter;
    }
    // A file source for the path with the given splitter; null when the splitter refuses the file.
    CComPtr<IBaseFilter> AddSource(const std::wstring& path, REFCLSID splitter)
    {
        const CComPtr<IBaseFilter> source = Add(CLSID_KavoFileSource);
        EXPECT_EQ(CComQIPtr<IFileSourceFilter>(source)->Load(path.c_str(), nullptr), S_OK);
        const CComPtr<IBaseFilter> filter = Add(splitter);
        // The splitter meets the file when it is connected, so a refusal shows here. Both filters
        // stay in the graph even then.
        return SUCCEEDED(Connect(source, filter)) ? filter : nullptr;
    }
    CComPtr<IBaseFilter> AddWriter(const std::wstring& path, bool canSeek = true)
    {
        const CComPtr<IBaseFilter> writer(new TestWriter(path, canSeek));
        return Add(writer);
    }

    // The index-th pin of a direction; null: there is none.
    static CComPtr<IPin> GetPin(IBaseFilter* filter, PIN_DIRECTION wanted, int index = 0)
    {
        CComPtr<IEnumPins> pins;
        EXPECT_EQ(filter->EnumPins(&pins), S_OK);
        for (CComPtr<IPin> pin; pins->Next(1, &pin, nullptr) == S_OK;)
        {
            PIN_DIRECTION direction{};
            pin->QueryDirection(&direction);
            // The short circuit counts down only at pins of the wanted direction: with index 1 the
            // first match lowers it to 0 and the second one is returned.
            if (direction == wanted && index-- == 0)
                return pin;
        }
        return nullptr;
    }
    static CMediaType GetType(IPin* pin)
    {
        CComPtr<IEnumMediaTypes> types;
        EXPECT_EQ(pin->EnumMediaTypes(&types), S_OK);
        AM_MEDIA_TYPE* first = nullptr;
        if (types->Next(1, &first, nullptr) != S_OK)
            return {};
        // The constructor copies the format block as well, so the enumerator's type can be freed
        // whole right after.
        CMediaType type(*first);
        DeleteMediaType(first);
        return type;
    }
    HRESULT Connect(IBaseFilter* from, IBaseFilter* to, int output = 0, int input = 0)
    {
        // ConnectDirect puts no filter in between, and the null type leaves the two pins to agree
        // on one. A missing pin gives E_POINTER.
        const CComPtr<IPin> out = GetPin(from, PINDIR_OUTPUT, output), in = GetPin(to, PINDIR_INPUT, input);
        return out && in ? m_graph->ConnectDirect(out, in, nullptr) : E_POINTER;
    }
    void Chain(std::initializer_list<IBaseFilter*> filters)
    {
        // Starts at the second filter, so the list must hold at least one. A failed ASSERT leaves
        // just this method, with the rest unconnected, and the number in its message counts the
        // filters from 1.
        for (auto next = filters.begin() + 1; next != filters.end(); ++next)
            ASSERT_EQ(Connect(*(next - 1), *next), S_OK) << "behind filter " << next - filters.begin();
    }

    // S_OK when everything has come to its end; the failure that a filter told; E_ABORT: it hangs.
    HRESULT RunToEnd()
    {
        const CComQIPtr<IMediaControl> control(m_graph);
        const CComQIPtr<IMediaEvent> events(m_graph);
        EXPECT_GE(control->Run(), 0);
        LONG code = 0;
        LONG_PTR first = 0, second = 0;
        HRESULT hr = S_OK;
        // Patience bounds the wait for each single event, not the whole run; events other than the
        // two ends are passed over.
        do
            hr = events->GetEvent(&code, &first, &second, Patience);
        while (hr == S_OK && code != EC_COMPLETE && code != EC_ERRORABORT);
        EXPECT_EQ(control->Stop(), S_OK);
        // GetEvent fails when the time is up, and that goes back as it is. With EC_ERRORABORT the
        // first parameter is the failure's HRESULT.
        return hr != S_OK ? hr : code == EC_COMPLETE ? S_OK : static_cast<HRESULT>(first);
    }

private:
    CComPtr<IGraphBuilder> m_graph;
};
