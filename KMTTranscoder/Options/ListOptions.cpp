/*
 * Stores chapters and subtitle sources as lists that clients fill with one call for each entry and
 * read back by index. Chapters are kept sorted as they arrive, so an index is valid only until the
 * next change. Subtitle streams and subtitle files are separate lists with their own indexes,
 * though both keep their timing in a File, whose Read fills the caller's outputs. TakeFiles
 * derives the file list for a source that starts later, and the filter entries come from a
 * subtitle filter that is created on demand.
 */
#include "KMTTranscoder/Options/ListOptions.h"

#include "Runtime/Foundation.h"

#include <KavoFilters.h>

#include <algorithm>

namespace
{
// SysStringLen gives 0 for a null BSTR, so null becomes an empty text. Taking the length from the
// BSTR keeps embedded null characters.
std::wstring TextOf(BSTR text)
{
    return {text ? text : L"", SysStringLen(text)};
}

} // namespace

HRESULT COptionChapters::GetChapterCount(LONG* pCount)
{
    // The size is evaluated before Get is entered, so the lock has to be taken here.
    const ObjectLock lock(this);
    return Get(static_cast<LONG>(m_chapters.size()), pCount);
}

HRESULT COptionChapters::GetChapter(LONG index, BSTR* pName, BSTR* pLanguage, LONGLONG* pStart, LONGLONG* pEnd)
{
    const ObjectLock lock(this);
    if (index < 0 || index >= static_cast<LONG>(m_chapters.size()))
        return E_INVALIDARG;
    if (!pName || !pLanguage || !pStart || !pEnd)
        return E_POINTER;
    const Chapter& chapter = m_chapters[index];
    // The name waits in a local while the language is copied, so a failure there frees it again.
    // The language copy is the last step that can fail and may write straight to the caller.
    CComBSTR name;
    HRESULT hr = chapter.m_bstrName.CopyTo(&name);
    if (SUCCEEDED(hr))
        hr = chapter.m_bstrLanguage.CopyTo(pLanguage);
    if (FAILED(hr))
        return hr;
    *pName = name.Detach();
    *pStart = chapter.m_rtStart;
    *pEnd = chapter.m_rtEnd;
    return S_OK;
}

HRESULT COptionChapters::AddChapter(BSTR name, BSTR language, LONGLONG start, LONGLONG end)
try
{
    if (!name || !language)
        return E_POINTER;
    // The texts are copied before the lock is taken and the list is touched, so a failed copy
    // leaves the list as it was.
    Chapter chapter{{}, {}, start, end};
    HRESULT hr = SetText(chapter.m_bstrName, name);
    if (SUCCEEDED(hr))
        hr = SetText(chapter.m_bstrLanguage, language);
    if (FAILED(hr))
        return hr;
    const ObjectLock lock(this);
    // The upper bound is the place behind all chapters with the same start. With starts 0, 10, 10
    // and 20, a new 10 goes to index 3, and the list stays sorted without another pass.
    m_chapters.insert(std::ranges::upper_bound(m_chapters, start, {}, &Chapter::m_rtStart), std::move(chapter));
    return S_OK;
}
KM_END_METHOD

HRESULT COptionChapters::RemoveChapter(LONG index)
{
    const ObjectLock lock(this);
    if (index < 0 || index >= static_cast<LONG>(m_chapters.size()))
        return E_INVALIDARG;
    m_chapters.erase(m_chapters.begin() + index);
    return S_OK;
}

HRESULT COptionChapters::RemoveAllChapters()
{
    const ObjectLock lock(this);
    m_chapters.clear();
    return S_OK;
}

HRESULT COptionSubtitle::File::Read(BSTR* pName, LONGLONG* pTimeBegin, LONGLONG* pTimeEnd, LONG* pTimeDelay,
                                    double* pFrameRateFrom, double* pFrameRateTo) const
{
    // All outputs are checked before any is written, and the name is the only value whose copy can
    // fail. On failure the numbers therefore stay untouched.
    if (!pName || !pTimeBegin || !pTimeEnd || !pTimeDelay || !pFrameRateFrom || !pFrameRateTo)
        return E_POINTER;
    const HRESULT hr = CopyText(name, pName);
    if (FAILED(hr))
        return hr;
    *pTimeBegin = timeBegin;
    *pTimeEnd = timeEnd;
    *pTimeDelay = timeDelay;
    *pFrameRateFrom = frameRateFrom;
    *pFrameRateTo = frameRateTo;
    return S_OK;
}

HRESULT COptionSubtitle::AddSubtitleStream(LONG streamNumber, BSTR fileName, BSTR language, LONGLONG timeBegin,
                                           LONGLONG timeEnd, LONG timeDelay, double frameRateFrom, double frameRateTo)
try
{
    const ObjectLock lock(this);
    // Null texts are accepted here and stored as empty, while AddSubtitleFile refuses a null name.
    m_streams.push_back({streamNumber,
                         TextOf(language),
                         {TextOf(fileName), timeBegin, timeEnd, timeDelay, frameRateFrom, frameRateTo}});
    return S_OK;
}
KM_END_METHOD

HRESULT COptionSubtitle::GetSubtitleStreamCount(LONG* pCount)
{
    const ObjectLock lock(this);
    return Get(static_cast<LONG>(m_streams.size()), pCount);
}

HRESULT COptionSubtitle::GetSubtitleStream(LONG index, LONG* pStreamNumber, BSTR* pFileName, BSTR* pLanguage,
                                           LONGLONG* pTimeBegin, LONGLONG* pTimeEnd, LONG* pTimeDelay,
                                           double* pFrameRateFrom, double* pFrameRateTo)
{
    const ObjectLock lock(this);
    // The cast turns a negative index into a huge one, -1 into 4294967295, so one comparison
    // covers both ends. S_FALSE counts as success for SUCCEEDED; callers have to compare with S_OK
    // to notice the end of the list.
    if (static_cast<ULONG>(index) >= m_streams.size())
        return S_FALSE;
    if (!pStreamNumber || !pLanguage)
        return E_POINTER;
    const Stream& stream = m_streams[index];
    // Held locally until Read has succeeded, as Read also checks the remaining outputs and may
    // fail.
    CComBSTR language;
    HRESULT hr = CopyText(stream.language, &language);
    if (SUCCEEDED(hr))
        hr = stream.file.Read(pFileName, pTimeBegin, pTimeEnd, pTimeDelay, pFrameRateFrom, pFrameRateTo);
    if (FAILED(hr))
        return hr;
    *pStreamNumber = stream.number;
    *pLanguage = language.Detach();
    return S_OK;
}

HRESULT COptionSubtitle::AddSubtitleFile(BSTR fileName, LONGLONG timeBegin, LONGLONG timeEnd, LONG timeDelay,
                                         double frameRateFrom, double frameRateTo)
try
{
    if (!fileName)
        return E_POINTER;
    const ObjectLock lock(this);
    m_files.push_back({TextOf(fileName), timeBegin, timeEnd, timeDelay, frameRateFrom, frameRateTo});
    return S_OK;
}
KM_END_METHOD

HRESULT COptionSubtitle::TakeFiles(const COptionSubtitle& other, LONG start)
try
{
    const ObjectLock lock(&other);
    m_enabled = other.m_enabled;
    m_fontName = other.m_fontName;
    m_fontColor = other.m_fontColor;
    m_fontSize = other.m_fontSize;
    // Iterates over copies, so the shifts below leave the other option's files alone.
    for (File file : other.m_files)
    {
        // A file that ends at or before the new start has nothing left to show. One ending exactly
        // there must go too, since its end would become 0, which means open.
        if (file.timeEnd > 0 && file.timeEnd <= start)
            continue;
        // With a start of 10000, a file from 8000 to 15000 with a delay of 500 becomes one from 0
        // to 5000 with a delay of -9500.
        file.timeBegin = std::max<LONGLONG>(0, file.timeBegin - start);
        file.timeEnd = std::max<LONGLONG>(0, file.timeEnd - start); // 0 stays open
        // The subtraction runs in 64 bits, so a large start is clamped at the lowest LONG and
        // doesn't wrap around.
        file.timeDelay = static_cast<LONG>(std::max<LONGLONG>(INT32_MIN, LONGLONG{file.timeDelay} - start));
        m_files.push_back(std::move(file));
    }
    return S_OK;
}
KM_END_METHOD

HRESULT COptionSubtitle::GetSubtitleFileCount(LONG* pCount)
{
    const ObjectLock lock(this);
    return Get(static_cast<LONG>(m_files.size()), pCount);
}

HRESULT COptionSubtitle::GetSubtitleFile(LONG index, BSTR* pFileName, LONGLONG* pTimeBegin, LONGLONG* pTimeEnd,
                                         LONG* pTimeDelay, double* pFrameRateFrom, double* pFrameRateTo)
{
    const ObjectLock lock(this);
    if (static_cast<ULONG>(index) >= m_files.size())
        return S_FALSE;
    return m_files[index].Read(pFileName, pTimeBegin, pTimeEnd, pTimeDelay, pFrameRateFrom, pFrameRateTo);
}

HRESULT COptionSubtitle::SetFontName(BSTR name)
{
    return name ? SetText(m_fontName, name) : E_POINTER;
}

HRESULT COptionSubtitle::GetFontName(BSTR* pName)
{
    const ObjectLock lock(this);
    // Without a font name the answer is E_POINTER, the same code as for a bad pointer.
    return m_fontName ? m_fontName.CopyTo(pName) : E_POINTER;
}

HRESULT COptionSubtitle::GetSubtitleFilterEntryCount(LONG* pCount)
{
    if (!pCount)
        return E_POINTER;
    *pCount = 0;
    const ObjectLock lock(this);
    if (!m_pSubtitleFilter)
    {
        // The member is set only when both steps succeed, so after a failure the next call tries
        // again.
        CComPtr<IUnknown> filter;
        HRESULT hr = filter.CoCreateInstance(CLSID_KaSubtitleFilter, nullptr, CLSCTX_INPROC_SERVER);
        if (SUCCEEDED(hr))
            hr = filter.QueryInterface(&m_pSubtitleFilter);
        if (FAILED(hr))
            return hr;
    }
    // A filter that can't tell has no entries.
    if (FAILED(m_pSubtitleFilter->GetEntryCount(pCount)))
        *pCount = 0;
    return S_OK;
}

HRESULT COptionSubtitle::GetSubtitleFilterEntryName(LONG index, BSTR* pName)
{
    if (!pName)
        return E_POINTER;
    LONG count = 0;
    // Called to make sure that the filter exists. The count goes unused, and the filter itself
    // judges the index.
    const HRESULT hr = GetSubtitleFilterEntryCount(&count);
    return FAILED(hr) ? hr : m_pSubtitleFilter->GetEntryName(index, pName);
}

HRESULT COptionSubtitle::SetSubtitleInt64(LONGLONG value)
{
    // Zero and negative values are ignored with S_FALSE, and the earlier value stays.
    if (value <= 0)
        return S_FALSE;
    return Set(m_int64, value);
}
