// Sources that open a file themselves, rather than reading from a pin.
#pragma once

#include "Media/Component.h"
#include "Media/Library.h"
#include "Media/MediaSplitter.h"

#include <string>

namespace Media
{
// Remembers the path that could be opened.
template <class Base> class LoadedByPath : public With<Base, IFileSourceFilter>
{
public:
    using With<Base, IFileSourceFilter>::With;

    HRESULT Load(LPCOLESTR path, const AM_MEDIA_TYPE* type) override
    {
        if (!path)
            return E_POINTER;
        return Guarded([&] {
            const HRESULT hr = OpenPath(path, type);
            if (SUCCEEDED(hr))
                m_path = path;
            return hr;
        });
    }
    HRESULT GetCurFile(LPOLESTR* path, AM_MEDIA_TYPE* type) override
    {
        if (type)
            *type = {};
        return CopyText(m_path, path);
    }

protected:
    virtual HRESULT OpenPath(LPCOLESTR path, const AM_MEDIA_TYPE* type) = 0; // may throw

private:
    std::wstring m_path;
};

// A source that takes streams; a file is one more stream to it.
class LoadedByPathOrStream : public With<LoadedByPath<CMediaSplitter>, IKavoIStreamFileSource>
{
public:
    using With::With;

protected:
    HRESULT OpenPath(LPCOLESTR path, const AM_MEDIA_TYPE* type) override
    {
        CComPtr<IStream> stream;
        const HRESULT hr = OpenFileStream(path, &stream);
        return SUCCEEDED(hr) ? OpenStream(stream, type) : hr;
    }
};
} // namespace Media
