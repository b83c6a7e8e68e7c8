/*
 * Lets a muxer write to an IStream, which SetFileName opens from a path or SetStream takes from
 * somebody. Start wraps it in an AVIOContext for one run, and Finish flushes and closes that. The
 * first failure of the stream goes into an atomic that the writer shares with the target, so
 * Result can tell it during the run. Offset 0 of the output is where the stream stood when it was
 * set.
 */
#include "FileTarget.h"

#include "Windows/Paths.h"

#include "Media/LibraryIo.h"

#include <algorithm>

namespace Media
{
namespace
{
struct StreamWriter : IoSource
{
    // A stream may take less than it is offered, so this goes on until all is written. After a
    // failure nothing more reaches the stream.
    int Write(const uint8_t* data, int size) override
    {
        int left = size;
        while (left > 0 && SUCCEEDED(*result))
        {
            ULONG written = 0;
            const HRESULT hr = stream->Write(data, static_cast<ULONG>(left), &written);
            // Success with no bytes written counts as a full medium, or else the loop wouldn't
            // end.
            if (FAILED(hr) || !written || written > static_cast<ULONG>(left))
                *result = FAILED(hr) ? hr : STG_E_MEDIUMFULL;
            else
            {
                data += written;
                left -= static_cast<int>(written);
                position += written;
            }
        }
        return SUCCEEDED(*result) ? size : AVERROR(EIO);
    }
    int64_t Seek(int64_t to) override
    {
        // With begin at 100, offset 40 is 140 in the stream, while position stays 40.
        if (const HRESULT hr = stream->Seek({begin + to}, STREAM_SEEK_SET, nullptr); FAILED(hr))
        {
            *result = hr; // the library writes on where it stands
            return AVERROR(EIO);
        }
        return position = to;
    }

    CComPtr<IStream> stream;
    int64_t begin = 0;
    // Shared because the writer is gone by the time Finish reads it.
    std::shared_ptr<std::atomic<HRESULT>> result;
};

struct FileReader : IoSource
{
    int Read(uint8_t* data, int size) override
    {
        ULONG read = 0;
        if (FAILED(stream->Read(data, static_cast<ULONG>(size), &read)))
            return AVERROR(EIO);
        position += read;
        // The library wants its own code for the end, not 0 bytes.
        return read ? static_cast<int>(read) : AVERROR_EOF;
    }
    int64_t Seek(int64_t to) override
    {
        return SUCCEEDED(stream->Seek({to}, STREAM_SEEK_SET, nullptr)) ? position = to : AVERROR(EIO);
    }
    CComPtr<IStream> stream;
};
} // namespace

HRESULT FileTarget::SetFileName(LPCOLESTR name)
{
    return Guarded([&] {
        CComPtr<IStream> stream;
        std::wstring path = name ? name : L"";
        if (!path.empty())
        {
            // The input is a copy, since the result goes into the same string.
            HRESULT hr = ResolveFileUrl(std::wstring(path), &path);
            // Readable as well, because ReadBack reads through a clone of this stream.
            if (SUCCEEDED(hr))
                hr = SHCreateStreamOnFileW(path.c_str(), STGM_CREATE | STGM_READWRITE, &stream);
            if (FAILED(hr))
                return hr;
        }
        const HRESULT hr = SetStream(stream);
        const CAutoLock lock(&m_lock);
        // After SetStream, which clears the path.
        m_path = path;
        return hr;
    });
}

HRESULT FileTarget::SetStream(IStream* stream)
{
    CComPtr<IStream> old(stream); // let go of outside of the lock
    const CAutoLock lock(&m_lock);
    m_stream.Swap(old);
    m_path.clear();
    ULARGE_INTEGER begin{};
    m_begin =
        stream && SUCCEEDED(stream->Seek({0}, STREAM_SEEK_CUR, &begin)) ? static_cast<int64_t>(begin.QuadPart) : -1;
    return S_OK;
}

HRESULT FileTarget::GetCurFile(LPOLESTR* path, AM_MEDIA_TYPE* type)
{
    if (type)
        *type = {};
    const CAutoLock lock(&m_lock);
    return CopyText(m_path, path);
}

HRESULT FileTarget::Start()
{
    return Guarded([&] {
        const CAutoLock lock(&m_lock);
        if (!m_stream)
            return E_UNEXPECTED;
        // A new one for each run, so an old failure doesn't stop the next.
        m_result = std::make_shared<std::atomic<HRESULT>>(S_OK);
        const bool canSeek = m_begin >= 0 && SUCCEEDED(m_stream->Seek({m_begin}, STREAM_SEEK_SET, nullptr));
        if (canSeek)
            m_stream->SetSize({static_cast<ULONGLONG>(m_begin)}); // what an earlier run left; not all streams can
        auto writer = std::make_unique<StreamWriter>();
        writer->stream = m_stream;
        writer->begin = std::max<int64_t>(0, m_begin);
        writer->result = m_result;
        m_io = OpenIo(std::move(writer), true, canSeek);
        return S_OK;
    });
}

std::wstring FileTarget::Path()
{
    const CAutoLock lock(&m_lock);
    return m_path;
}

bool FileTarget::IsDeleted()
{
    const std::wstring path = Path();
    return !path.empty() && !PathFileExistsW(path.c_str());
}

IoPtr FileTarget::ReadBack()
{
    auto reader = std::make_unique<FileReader>();
    const CAutoLock lock(&m_lock);
    // A clone has its own position, so reading doesn't move the writer. Offset 0 is right here
    // because a stream opened from a path begins there.
    if (m_path.empty() || FAILED(m_stream->Clone(&reader->stream)) ||
        FAILED(reader->stream->Seek({0}, STREAM_SEEK_SET, nullptr)))
        return nullptr;
    return OpenIo(std::move(reader), false, true);
}

HRESULT FileTarget::Finish()
{
    if (!m_io)
        return S_OK;
    // The last buffered bytes can still fail, so the result is read after this.
    avio_flush(m_io.get());
    m_io.reset();
    return *m_result;
}
} // namespace Media
