// The source of every ordinary file: bytes on one pin, read by the splitter behind it.
#include "ByteSourcePin.h"
#include "Media/Library.h"

#include <KavoFilters.h>

namespace Media
{
namespace
{
// The filter turns a path or a stream into a byte reader, and its pin passes the reads of the
// splitter on to that reader. Each class needs the other: the filter holds the pin as a member, so
// the pin's methods are defined after both.
class FileSource;

class FileSourcePin : public ByteSourcePin
{
public:
    // Defined below, since turning a FileSource pointer into a CBaseFilter pointer needs the
    // complete class.
    FileSourcePin(FileSource* filter, CCritSec* lock, HRESULT* hr);

    HRESULT GetMediaType(int position, CMediaType* type) override;
    HRESULT ReadAt(LONGLONG position, void* buffer, ULONG size, ULONG* read) override;
    HRESULT GetLength(LONGLONG* length) override;
    HRESULT SetInterrupted(BOOL interrupted) override;
    HRESULT GetIdentity(FileIdentity* identity) override;
};

class FileSource : public With<CBaseFilter, IFileSourceFilter, IKavoIStreamFileSource, IKavoIStreamFileSourceFlag,
                               IKavoFilterSettings>
{
public:
    FileSource(IUnknown* outer, HRESULT* hr)
        : With(L"Kavo File Source (Async.)", outer, &m_filterLock, CLSID_KavoFileSource), m_pin(this, &m_filterLock, hr)
    {
    }
    int GetPinCount() override { return 1; }
    // The pin is part of the filter and lives as long as it does. No reference is added here.
    CBasePin* GetPin(int index) override { return index == 0 ? &m_pin : nullptr; }

    HRESULT Load(LPCOLESTR path, const AM_MEDIA_TYPE* type) override
    {
        if (!path)
            return E_POINTER;
        return Guarded([&] {
            CComPtr<IStream> stream;
            const HRESULT hr = OpenFileStream(path, &stream);
            return SUCCEEDED(hr) ? Open(stream, path, type) : hr;
        });
    }
    HRESULT GetCurFile(LPOLESTR* path, AM_MEDIA_TYPE* type) override
    {
        if (!path)
            return E_POINTER;
        *path = nullptr;
        // One lock over both copies, so type and path belong to the same file even if another one
        // is loaded meanwhile.
        const CAutoLock lock(&m_filterLock);
        if (type)
        {
            const HRESULT hr = CopyMediaType(type, &m_type);
            if (FAILED(hr))
                return hr;
        }
        return CopyText(m_path, path);
    }
    HRESULT OpenStream(IStream* stream, const AM_MEDIA_TYPE* type) override
    {
        // A stream has no path, so GetCurFile reports an empty one afterwards.
        return stream ? Guarded([&] { return Open(stream, {}, type); }) : E_POINTER;
    }
    HRESULT SetFlag(INT, INT) override { return S_OK; }
    HRESULT SetSetting(INT, INT) override { return S_OK; }

    CMediaType Type()
    {
        const CAutoLock lock(&m_filterLock);
        return m_type;
    }
    // Returns a counted reference and holds the lock only for the copy. A slow read thus doesn't
    // block the filter, SetInterrupted can get through during it, and the reader outlives a change
    // of file.
    CComPtr<IByteReader> Reader()
    {
        const CAutoLock lock(&m_filterLock);
        return m_reader;
    }

private:
    HRESULT Open(IStream* stream, std::wstring path, const AM_MEDIA_TYPE* type)
    {
        CComPtr<IByteReader> reader;
        // Made before anything is changed: if it fails, the former file stays loaded.
        const HRESULT hr = CreateStreamReader(stream, &reader);
        if (FAILED(hr))
            return hr;
        const CAutoLock lock(&m_filterLock);
        // A connected splitter already works with the present reader and type, so neither may be
        // exchanged beneath it. Checked under the lock that guards the exchange.
        if (m_pin.IsConnected())
            return VFW_E_ALREADY_CONNECTED;
        m_reader = reader;
        m_path = std::move(path);
        m_type = CMediaType(&MEDIATYPE_Stream);
        // Only the subtype is taken over, and only from a stream type. A caller's type with major
        // type MEDIATYPE_Video, for instance, is ignored, and the file still goes out as
        // MEDIATYPE_Stream.
        if (type && type->majortype == MEDIATYPE_Stream)
            m_type.subtype = type->subtype;
        return S_OK;
    }

    // Declared before the pin, which gets its address: members are built in this order and
    // destroyed in reverse, so the lock outlives the pin.
    CCritSec m_filterLock; // guards what follows
    FileSourcePin m_pin;
    CComPtr<IByteReader> m_reader;
    std::wstring m_path;
    CMediaType m_type;
};

FileSourcePin::FileSourcePin(FileSource* filter, CCritSec* lock, HRESULT* hr) : ByteSourcePin(filter, lock, hr) {}
HRESULT FileSourcePin::GetMediaType(int position, CMediaType* type)
{
    auto* filter = static_cast<FileSource*>(m_pFilter);
    // There is one type, at position 0, and none before a file is loaded.
    if (position > 0 || !filter->Reader())
        return S_FALSE;
    *type = filter->Type();
    return S_OK;
}
HRESULT FileSourcePin::ReadAt(LONGLONG position, void* buffer, ULONG size, ULONG* read)
{
    const auto reader = static_cast<FileSource*>(m_pFilter)->Reader();
    // Until Load or OpenStream has succeeded there is no reader, and this and the calls below give
    // E_UNEXPECTED.
    return reader ? reader->ReadAt(position, buffer, size, read) : E_UNEXPECTED;
}
HRESULT FileSourcePin::GetLength(LONGLONG* length)
{
    const auto reader = static_cast<FileSource*>(m_pFilter)->Reader();
    return reader ? reader->GetLength(length) : E_UNEXPECTED;
}
HRESULT FileSourcePin::SetInterrupted(BOOL interrupted)
{
    const auto reader = static_cast<FileSource*>(m_pFilter)->Reader();
    return reader ? reader->SetInterrupted(interrupted) : E_UNEXPECTED;
}
HRESULT FileSourcePin::GetIdentity(FileIdentity* identity)
{
    const auto reader = static_cast<FileSource*>(m_pFilter)->Reader();
    return reader ? reader->GetIdentity(identity) : E_UNEXPECTED;
}

const ClassRegistration registration(ClassEntry{CLSID_KavoFileSource, CreateComponent<FileSource>,
                                                L"Kavo File Source (Async.)"});
} // namespace
} // namespace Media
