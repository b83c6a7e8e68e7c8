// Graphs of media filters for tests; files are made and read back by the codec library's own tool.
#pragma once

#include "Media/mediafilters.h"

#include <KavoFilters.h>

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

// x265 leaves a kilobyte behind with each encoder.
extern "C" __attribute__((used)) inline const char* __lsan_default_suppressions()
{
    return "leak:libx265";
}

// A folder that is there as long as the object.
class MediaFolder
{
public:
    MediaFolder()
    {
        std::string path = (std::filesystem::temp_directory_path() / "mediaXXXXXX").string();
        m_path = mkdtemp(path.data());
    }
    ~MediaFolder() { std::filesystem::remove_all(m_path); }
    MediaFolder(const MediaFolder&) = delete;
    MediaFolder& operator=(const MediaFolder&) = delete;

    std::string Path(const std::string& name) const { return (m_path / name).string(); }
    std::wstring WidePath(const std::string& name) const { return WideFromUtf8(Path(name)); }
    // arguments: of ffmpeg, without the name of the result.
    std::string Make(const std::string& name, const std::string& arguments) const
    {
        const std::string path = Path(name);
        const std::string command = "ffmpeg -nostdin -v error -y " + arguments + " '" + path + "'";
        EXPECT_EQ(std::system(command.c_str()), 0) << command;
        return path;
    }

private:
    std::filesystem::path m_path;
};

inline std::string RunTool(const std::string& command)
{
    std::string out;
    FILE* pipe = popen((command + " 2>&1").c_str(), "r");
    char buffer[65536];
    for (size_t read; pipe && (read = fread(buffer, 1, sizeof(buffer), pipe)) > 0;)
        out.append(buffer, read);
    if (pipe)
        pclose(pipe);
    return out;
}
// The sound of a file as plain samples, or what the tool had to say against it.
inline std::string DecodeSound(const std::string& path, const std::string& format = "s16le",
                               const std::string& more = "")
{
    return RunTool("ffmpeg -nostdin -v error -i '" + path + "' -vn " + more + " -f " + format + " -");
}
// "44100,2" for entries "stream=sample_rate,channels"
inline std::string AskAbout(const std::string& path, const std::string& entries)
{
    std::string text = RunTool("ffprobe -v error -of csv=p=0 -show_entries " + entries + " '" + path + "'");
    while (!text.empty() && (text.back() == '\n' || text.back() == ','))
        text.pop_back();
    return text;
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
        return id == IStream::iid ? GetInterface(&m_stream, out) : E_NOINTERFACE;
    }
    HRESULT Process(int, MediaUnit unit) override
    {
        if (!unit.packet)
            return E_UNEXPECTED;
        return m_file->Write(unit.packet->data, static_cast<ULONG>(unit.packet->size), nullptr);
    }

private:
    struct Stream : IStream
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
            return canSeek ? writer.m_file->Seek(move, origin, position) : E_NOTIMPL;
        }
        HRESULT SetSize(ULARGE_INTEGER) override { return E_NOTIMPL; }
        HRESULT CopyTo(IStream*, ULARGE_INTEGER, ULARGE_INTEGER*, ULARGE_INTEGER*) override { return E_NOTIMPL; }
        HRESULT Commit(DWORD) override { return S_OK; }
        HRESULT Revert() override { return E_NOTIMPL; }
        HRESULT LockRegion(ULARGE_INTEGER, ULARGE_INTEGER, DWORD) override { return E_NOTIMPL; }
        HRESULT UnlockRegion(ULARGE_INTEGER, ULARGE_INTEGER, DWORD) override { return E_NOTIMPL; }
        HRESULT Stat(STATSTG*, DWORD) override { return E_NOTIMPL; }
        HRESULT Clone(IStream**) override { return E_NOTIMPL; }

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
        CMediaType type(*first);
        DeleteMediaType(first);
        return type;
    }
    HRESULT Connect(IBaseFilter* from, IBaseFilter* to, int output = 0, int input = 0)
    {
        const CComPtr<IPin> out = GetPin(from, PINDIR_OUTPUT, output), in = GetPin(to, PINDIR_INPUT, input);
        return out && in ? m_graph->ConnectDirect(out, in, nullptr) : E_POINTER;
    }
    void Chain(std::initializer_list<IBaseFilter*> filters)
    {
        for (auto next = filters.begin() + 1; next != filters.end(); ++next)
            ASSERT_EQ(Connect(*(next - 1), *next), S_OK) << "behind filter " << next - filters.begin();
    }

    // S_OK when everything has come to its end; the failure that a filter told; E_ABORT: it hangs.
    HRESULT RunToEnd(LONG milliseconds = 60000)
    {
        const CComQIPtr<IMediaControl> control(m_graph);
        const CComQIPtr<IMediaEvent> events(m_graph);
        EXPECT_GE(control->Run(), 0);
        LONG code = 0;
        LONG_PTR first = 0, second = 0;
        HRESULT hr = S_OK;
        do
            hr = events->GetEvent(&code, &first, &second, milliseconds);
        while (hr == S_OK && code != EC_COMPLETE && code != EC_ERRORABORT);
        EXPECT_EQ(control->Stop(), S_OK);
        return hr != S_OK ? hr : code == EC_COMPLETE ? S_OK : static_cast<HRESULT>(first);
    }

private:
    CComPtr<IGraphBuilder> m_graph;
};
