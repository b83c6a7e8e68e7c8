// Where a sink writes that owns its file: a path that the graph's builder gives, or somebody's stream.
#pragma once

#include "Library.h"

namespace Media
{
class FileTarget
{
public:
    // A path or a file URL: the file is made at once. Null or empty: lets go of file and stream.
    HRESULT SetFileName(LPCOLESTR name);
    HRESULT SetStream(IStream* stream); // null: lets go
    HRESULT GetCurFile(LPOLESTR* path, AM_MEDIA_TYPE* type);

    // A run: each begins the file anew. Finish tells the first failure of the target.
    HRESULT Start();
    AVIOContext* Io() const { return m_io.get(); }
    bool CanSeek() const { return m_io && m_io->seekable; }
    // Reads what was written; null for somebody's stream, which may be for writing only.
    IoPtr ReadBack();
    std::wstring Path();
    bool IsDeleted(); // the file has lost its name: nobody waits for it
    HRESULT Result() const { return m_result ? m_result->load() : S_OK; } // the first failure so far
    HRESULT Finish();

private:
    CCritSec m_lock; // guards the target, which is set on other threads than those of a run
    std::wstring m_path;
    CComPtr<IStream> m_stream;
    int64_t m_begin = -1; // where the stream stood at first; -1: it can't tell
    IoPtr m_io;
    std::shared_ptr<std::atomic<HRESULT>> m_result;
};
} // namespace Media
