// Options that hold lists: chapters and subtitles.
#pragma once

#include "Interfaces/KMTOptions.h"
#include "KMTTranscoder/Options/OptionObject.h"

#include <KavoFilters.h>

#include <string>
#include <vector>

// Chapters addressed by their position in start order. Adding or removing one shifts the positions
// behind it, so a client that removes several by index should go from the last to the first.
class COptionChapters : public COptionObject<IKMTranscoderOptionChapters>
{
public:
    HRESULT GetChapterCount(LONG* pCount) override;
    // The caller frees both texts. On failure neither start nor end is written.
    HRESULT GetChapter(LONG index, BSTR* pName, BSTR* pLanguage, LONGLONG* pStart, LONGLONG* pEnd) override;
    HRESULT AddChapter(BSTR name, BSTR language, LONGLONG start, LONGLONG end) override;
    HRESULT RemoveChapter(LONG index) override;
    HRESULT RemoveAllChapters() override;

private:
    struct Chapter
    {
        CComBSTR m_bstrName, m_bstrLanguage;
        // Only the start decides the order. The end is stored as given, without a check against
        // the start or against the next chapter.
        LONGLONG m_rtStart, m_rtEnd;
    };
    std::vector<Chapter> m_chapters; // by start; equal starts in the order they came
};

// Subtitle settings of an item: the font, an on/off switch, and two independent lists, one of
// numbered streams with a language and one of plain files.
class COptionSubtitle : public COptionObject<IKMTranscoderOptionSubtitle>
{
public:
    HRESULT SetSubtitleEnabled(VARIANT_BOOL enabled) override { return Set(m_enabled, enabled); }
    HRESULT GetSubtitleEnabled(VARIANT_BOOL* pEnabled) override { return Get(m_enabled, pEnabled); }
    HRESULT AddSubtitleStream(LONG streamNumber, BSTR fileName, BSTR language, LONGLONG timeBegin, LONGLONG timeEnd,
                              LONG timeDelay, double frameRateFrom, double frameRateTo) override;
    HRESULT GetSubtitleStreamCount(LONG* pCount) override;
    HRESULT GetSubtitleStream(LONG index, LONG* pStreamNumber, BSTR* pFileName, BSTR* pLanguage, LONGLONG* pTimeBegin,
                              LONGLONG* pTimeEnd, LONG* pTimeDelay, double* pFrameRateFrom,
                              double* pFrameRateTo) override;
    HRESULT AddSubtitleFile(BSTR fileName, LONGLONG timeBegin, LONGLONG timeEnd, LONG timeDelay, double frameRateFrom,
                            double frameRateTo) override;
    HRESULT GetSubtitleFileCount(LONG* pCount) override;
    // S_FALSE, with the outputs untouched, when the index is outside the list.
    HRESULT GetSubtitleFile(LONG index, BSTR* pFileName, LONGLONG* pTimeBegin, LONGLONG* pTimeEnd, LONG* pTimeDelay,
                            double* pFrameRateFrom, double* pFrameRateTo) override;
    HRESULT SetFontColor(LONG color) override { return Set(m_fontColor, color); }
    HRESULT GetFontColor(LONG* pColor) override { return Get(m_fontColor, pColor); }
    HRESULT SetFontName(BSTR name) override;
    HRESULT GetFontName(BSTR* pName) override;
    HRESULT SetFontSize(LONG size) override { return Set(m_fontSize, size); }
    HRESULT GetFontSize(LONG* pSize) override { return Get(m_fontSize, pSize); }
    HRESULT GetSubtitleFilterEntryCount(LONG* pCount) override;
    // Creates the filter too when needed, so it can be called without asking for the count first.
    HRESULT GetSubtitleFilterEntryName(LONG index, BSTR* pName) override;
    HRESULT SetSubtitleInt64(LONGLONG value) override;
    HRESULT GetSubtitleInt64(LONGLONG* pValue) override { return Get(m_int64, pValue); }

    // Makes this option burn what the other one does, for a source that begins so many milliseconds later.
    HRESULT TakeFiles(const COptionSubtitle& other, LONG start);

private:
    // One subtitle source with its timing, used alone in m_files and as a part of each Stream.
    struct File
    {
        std::wstring name;
        // An end of 0 leaves the file open; TakeFiles relies on that when it drops and shifts
        // files.
        LONGLONG timeBegin, timeEnd;
        LONG timeDelay;
        double frameRateFrom, frameRateTo;

        HRESULT Read(BSTR* pName, LONGLONG* pTimeBegin, LONGLONG* pTimeEnd, LONG* pTimeDelay, double* pFrameRateFrom,
                     double* pFrameRateTo) const;
    };
    struct Stream
    {
        LONG number;
        std::wstring language;
        File file;
    };

    // TakeFiles doesn't carry these over; it copies the files, the switch and the font.
    std::vector<Stream> m_streams;
    std::vector<File> m_files;
    VARIANT_BOOL m_enabled = VARIANT_FALSE;
    // Null until a name is set, and GetFontName fails until then.
    CComBSTR m_fontName;
    LONG m_fontColor = 0xFFFFFF;
    LONG m_fontSize = 35;
    CComPtr<IKaSubtitleFilter> m_pSubtitleFilter; // made when first asked for
    // Stays 0 until a positive value is set, since the setter takes no other.
    LONGLONG m_int64 = 0;
};
