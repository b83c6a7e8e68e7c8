// The file at the end of an ASF writer.
#include "DirectShow/Objects.h"

#include <atlcom.h>
#include <wmsdk.h>

#include <algorithm>

namespace
{
// Reads and writes within one allocation.
class Buffer : public CComObjectRoot, public INSSBuffer
{
public:
    BEGIN_COM_MAP(Buffer)
    COM_INTERFACE_ENTRY(INSSBuffer)
    END_COM_MAP()

    std::vector<BYTE> bytes;

    HRESULT GetLength(DWORD* length) override { return Answer(length, m_length); }
    HRESULT SetLength(DWORD length) override
    {
        if (length > bytes.size())
            return E_INVALIDARG;
        m_length = length;
        return S_OK;
    }
    HRESULT GetMaxLength(DWORD* length) override { return Answer(length, static_cast<DWORD>(bytes.size())); }
    HRESULT GetBuffer(BYTE** buffer) override { return Answer(buffer, bytes.data()); }
    HRESULT GetBufferAndLength(BYTE** buffer, DWORD* length) override
    {
        const HRESULT hr = GetBuffer(buffer);
        return FAILED(hr) ? hr : GetLength(length);
    }

private:
    template <class T> static HRESULT Answer(T* out, T value)
    {
        if (!out)
            return E_POINTER;
        *out = value;
        return S_OK;
    }
    DWORD m_length = 0;
};

// Used by the one thread that writes.
class FileSink : public CComObjectRoot, public IWMWriterFileSink
{
public:
    BEGIN_COM_MAP(FileSink)
    COM_INTERFACE_ENTRY(IWMWriterFileSink)
    COM_INTERFACE_ENTRY(IWMWriterSink)
    END_COM_MAP()

    HRESULT Open(const WCHAR* path) override
    {
        m_file = nullptr;
        return SHCreateStreamOnFileW(path, STGM_CREATE | STGM_WRITE, &m_file);
    }
    HRESULT OnHeader(INSSBuffer* header) override
    {
        // Data units go on where they were.
        ULARGE_INTEGER end{};
        HRESULT hr = Seek(0, STREAM_SEEK_END, &end);
        if (SUCCEEDED(hr))
            hr = Seek(0, STREAM_SEEK_SET, nullptr);
        if (SUCCEEDED(hr))
            hr = OnDataUnit(header);
        return SUCCEEDED(hr) && end.QuadPart ? Seek(0, STREAM_SEEK_END, nullptr) : hr;
    }
    HRESULT IsRealTime(BOOL* realTime) override
    {
        if (!realTime)
            return E_POINTER;
        *realTime = FALSE;
        return S_OK;
    }
    HRESULT AllocateDataUnit(DWORD size, INSSBuffer** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            const auto buffer = MakeObject<Buffer>();
            buffer->bytes.resize(size);
            return buffer.QueryInterface(out);
        });
    }
    HRESULT OnDataUnit(INSSBuffer* unit) override
    {
        BYTE* data = nullptr;
        DWORD length = 0;
        if (!unit)
            return E_POINTER;
        if (!m_file)
            return E_UNEXPECTED;
        const HRESULT hr = unit->GetBufferAndLength(&data, &length);
        return FAILED(hr) ? hr : m_file->Write(data, length, nullptr);
    }
    HRESULT OnEndWriting() override
    {
        m_file = nullptr;
        return S_OK;
    }

private:
    HRESULT Seek(LONGLONG move, DWORD origin, ULARGE_INTEGER* position)
    {
        return m_file ? m_file->Seek({.QuadPart = move}, origin, position) : E_UNEXPECTED;
    }
    CComPtr<IStream> m_file;
};
} // namespace

HRESULT WMCreateWriterFileSink(IWMWriterFileSink** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return Guarded([&] { return MakeObject<FileSink>().QueryInterface(out); });
}
