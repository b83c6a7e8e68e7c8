// The file at the end of an ASF writer.
#include "Buffer.h"
#include "DirectShow/Objects.h"

#include <algorithm>

namespace
{
// The file is used by the one thread that writes; the object's lock guards the callbacks. As a status callback it
// passes on what the writer tells it.
class FileSink : public CComObjectRoot, public IWMWriterFileSink, public IWMRegisterCallback, public IWMStatusCallback
{
public:
    BEGIN_COM_MAP(FileSink)
    COM_INTERFACE_ENTRY(IWMWriterFileSink)
    COM_INTERFACE_ENTRY(IWMWriterSink)
    COM_INTERFACE_ENTRY(IWMRegisterCallback)
    COM_INTERFACE_ENTRY(IWMStatusCallback)
    END_COM_MAP()

    HRESULT Open(const WCHAR* path) override
    {
        // The old stream goes first: CComPtr expects to be empty when its address is taken.
        m_file = nullptr;
        return SHCreateStreamOnFileW(path, STGM_CREATE | STGM_WRITE, &m_file);
    }
    HRESULT OnHeader(INSSBuffer* header) override
    {
        // Data units go on where they were.
        ULARGE_INTEGER end{};
        // The header goes to offset 0 each time it comes. A later one overwrites the first in
        // place, so it must not be longer, or it would run into the data units.
        HRESULT hr = Seek(0, STREAM_SEEK_END, &end);
        if (SUCCEEDED(hr))
            hr = Seek(0, STREAM_SEEK_SET, nullptr);
        if (SUCCEEDED(hr))
            hr = OnDataUnit(header);
        // In a new file end is 0 and the position stays just behind the header. With 5000 bytes
        // written, it goes back to 5000 for the next unit.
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
        return Guarded([&] { return WindowsMedia::MakeBuffer(size).QueryInterface(out); });
    }
    HRESULT OnDataUnit(INSSBuffer* unit) override
    {
        BYTE* data = nullptr;
        DWORD length = 0;
        if (!unit)
            return E_POINTER;
        // No file is open before Open or after OnEndWriting.
        if (!m_file)
            return E_UNEXPECTED;
        const HRESULT hr = unit->GetBufferAndLength(&data, &length);
        // Writes the used length, not the room; a buffer from AllocateDataUnit has length 0 until
        // SetLength is called.
        return FAILED(hr) ? hr : m_file->Write(data, length, nullptr);
    }
    HRESULT OnEndWriting() override
    {
        // Letting go of the stream closes the file.
        m_file = nullptr;
        return S_OK;
    }

    HRESULT Advise(IWMStatusCallback* callback, void* context) override
    {
        const ObjectLock lock(this);
        return callback ? Guarded([&] { return m_callbacks.emplace_back(callback, context), S_OK; }) : E_POINTER;
    }
    HRESULT Unadvise(IWMStatusCallback* callback, void* context) override
    {
        const ObjectLock lock(this);
        // Callback and context together identify an entry, so one callback may be registered with
        // several contexts.
        const auto isIt = [&](const auto& entry) { return entry.first.p == callback && entry.second == context; };
        return std::erase_if(m_callbacks, isIt) ? S_OK : E_INVALIDARG;
    }
    HRESULT OnStatus(WMT_STATUS status, HRESULT hr, WMT_ATTR_DATATYPE type, BYTE* value, void*) override
    {
        return Guarded([&] {
            // Works on a copy, without the lock held: a callback may call Advise or Unadvise from
            // here, and the copy's references keep the callbacks alive meanwhile.
            for (const auto& [callback, context] : GetCallbacks())
                callback->OnStatus(status, hr, type, value, context);
            return S_OK;
        });
    }

private:
    using Callbacks = std::vector<std::pair<CComPtr<IWMStatusCallback>, void*>>;

    Callbacks GetCallbacks()
    {
        const ObjectLock lock(this);
        return m_callbacks;
    }
    HRESULT Seek(LONGLONG move, DWORD origin, ULARGE_INTEGER* position)
    {
        return m_file ? m_file->Seek({.QuadPart = move}, origin, position) : E_UNEXPECTED;
    }

    CComPtr<IStream> m_file;
    Callbacks m_callbacks;
};
} // namespace

HRESULT WMCreateWriterFileSink(IWMWriterFileSink** out)
{
    // Checked here because nothing can be stored through a null out.
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return Guarded([&] { return MakeObject<FileSink>().QueryInterface(out); });
}
