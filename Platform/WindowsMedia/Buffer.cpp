/*
 * Implements the INSSBuffer interfaces over a byte vector. MakeBuffer sizes the vector once, so a
 * pointer from GetBuffer stays good for the object's life, while SetLength moves the used length
 * within that room. Properties are byte strings kept by GUID, apart from the buffer's bytes.
 */
#include "Buffer.h"

#include "DirectShow/Objects.h"

#include <algorithm>
#include <map>

namespace
{
// Reads and writes within one allocation.
class Buffer : public CComObjectRoot, public INSSBuffer3
{
public:
    BEGIN_COM_MAP(Buffer)
    COM_INTERFACE_ENTRY(INSSBuffer)
    COM_INTERFACE_ENTRY(INSSBuffer2)
    COM_INTERFACE_ENTRY(INSSBuffer3)
    END_COM_MAP()

    std::vector<BYTE> bytes;

    HRESULT GetLength(DWORD* length) override { return Answer(length, m_length); }
    HRESULT SetLength(DWORD length) override
    {
        // The length may equal the room but not exceed it; nothing is reallocated here.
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

    HRESULT SetProperty(GUID id, void* value, DWORD size) override
    {
        const auto* const first = static_cast<const BYTE*>(value);
        // The bytes are copied, and they replace an earlier value of the same id.
        return first ? Guarded([&] { return m_properties[id].assign(first, first + size), S_OK; }) : E_POINTER;
    }
    HRESULT GetProperty(GUID id, void* value, DWORD* size) override
    {
        if (!size)
            return E_POINTER;
        const auto found = m_properties.find(id);
        // A null value asks for the size alone. Too little room fails and leaves size as it was,
        // unlike the usual COM habit of reporting the need.
        if (found == m_properties.end() || (value && *size < found->second.size()))
            return E_INVALIDARG;
        *size = static_cast<DWORD>(found->second.size());
        if (value)
            std::ranges::copy(found->second, static_cast<BYTE*>(value));
        return S_OK;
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
    std::map<GUID, std::vector<BYTE>> m_properties;
};
} // namespace

CComPtr<INSSBuffer3> WindowsMedia::MakeBuffer(DWORD size)
{
    const auto buffer = MakeObject<Buffer>();
    buffer->bytes.resize(size);
    // The returned pointer takes its own reference before the local one lets go.
    return buffer.p;
}
