// A source that brings subtitle files into a graph: each stream of them is a pin with text or VobSub pictures.
#pragma once

#include <KavoFilters.h>
#include <KavoServices.h>
#include <atlcom.h>
#include <streams.h>

#include <memory>
#include <string>
#include <vector>

// On the filter; not a COM interface: QueryInterface adds no reference for it.
struct IExternalSubtitleSource
{
    static constexpr IID iid = "{4179F2F3-42A5-4C6F-A703-C81FAFFBFFC2}"_guid;
    // Files with the same stream id go out through one pin. timeBegin, timeEnd and timeDelay in milliseconds, an end of
    // 0 is open; duration: of the picture, in 100 ns. Frame rates of 0 leave the times as they are in the file.
    // S_FALSE: the file can't be read, and no stream was added for it.
    virtual HRESULT AddSubtitleFile(LONG streamId, LONGLONG timeBegin, LONGLONG timeEnd, const wchar_t* path,
                                    REFERENCE_TIME duration, const wchar_t* languageCode, const wchar_t* languageName,
                                    LONGLONG timeDelay, double framerateFrom, double framerateTo) = 0;

protected:
    ~IExternalSubtitleSource() = default;
};

class CExternalSubtitleSourceFilter;

// Set up and sought while the graph stands still; the worker thread only reads then.
class CExternalSubtitleSourcePin : public CSourceStream, public IMediaSeeking, public KavoDigital::IKDLanguage
{
public:
    CExternalSubtitleSourcePin(HRESULT* phr, CExternalSubtitleSourceFilter* pFilter, IKaSubtitleEngine* pEngine);
    void SetSource(const wchar_t* path, LONG track, REFERENCE_TIME duration);
    LONG GetTrack() const { return m_track; }

    HRESULT QueryInterface(REFIID id, void** out) override { return NonDelegatingQueryInterface(id, out); }
    ULONG AddRef() override { return CSourceStream::AddRef(); }
    ULONG Release() override { return CSourceStream::Release(); }
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;

    HRESULT SetLanguage(const WCHAR* language, const WCHAR* name) override;
    HRESULT GetLanguage(const WCHAR** language, const WCHAR** name) override;

    HRESULT GetCapabilities(DWORD* capabilities) override;
    HRESULT CheckCapabilities(DWORD* capabilities) override;
    HRESULT IsFormatSupported(const GUID* format) override;
    HRESULT QueryPreferredFormat(GUID* format) override;
    HRESULT GetTimeFormat(GUID* format) override { return QueryPreferredFormat(format); }
    HRESULT IsUsingTimeFormat(const GUID* format) override { return IsFormatSupported(format); }
    HRESULT SetTimeFormat(const GUID* format) override;
    HRESULT GetDuration(LONGLONG* duration) override;
    HRESULT GetStopPosition(LONGLONG* stop) override { return GetDuration(stop); }
    HRESULT GetCurrentPosition(LONGLONG* current) override;
    HRESULT ConvertTimeFormat(LONGLONG*, const GUID*, LONGLONG, const GUID*) override { return E_NOTIMPL; }
    HRESULT SetPositions(LONGLONG* current, DWORD currentFlags, LONGLONG* stop, DWORD stopFlags) override;
    HRESULT GetPositions(LONGLONG* current, LONGLONG* stop) override;
    HRESULT GetAvailable(LONGLONG*, LONGLONG*) override { return E_NOTIMPL; }
    HRESULT SetRate(double rate) override;
    HRESULT GetRate(double* rate) override;
    HRESULT GetPreroll(LONGLONG*) override { return E_NOTIMPL; }

protected:
    HRESULT GetMediaType(CMediaType* pType) override;
    HRESULT DecideBufferSize(IMemAllocator* pAllocator, ALLOCATOR_PROPERTIES* pProperties) override;
    HRESULT OnThreadStartPlay() override;
    HRESULT FillBuffer(IMediaSample* pSample) override;

private:
    struct Item
    {
        REFERENCE_TIME start, end; // of the source
        std::string data;
    };
    void ReadItems();
    static HRESULT Write(IMediaSample* pSample, const std::string& data, REFERENCE_TIME start, REFERENCE_TIME end);

    CCritSec m_typeLock;
    CMediaType m_type;
    IKaSubtitleEngine* const m_pEngine; // the filter's
    LONG m_track = -1;
    std::wstring m_languageCode, m_languageName;

    // The engine reads a track only once, but a graph may run several times.
    std::vector<Item> m_items;
    bool m_hasReadItems = false;

    // Position of the run, in 100 ns of the source. m_duration is its length.
    REFERENCE_TIME m_sourceDuration = 0, m_duration = 0, m_start = 0, m_stop = 0; // stop 0: the end of the source
    double m_rate = 1.0;

    // During a run; times count from m_start.
    size_t m_next = 0;
    REFERENCE_TIME m_lastEnd = 0;
    bool m_hasSentItem = false;
};

class CExternalSubtitleSourceFilter : private AtlModuleHold<true>, public CSource, public IExternalSubtitleSource
{
public:
    static HRESULT CreateInstance(IBaseFilter** ppFilter);
    CExternalSubtitleSourceFilter();
    ~CExternalSubtitleSourceFilter() override;

    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;
    HRESULT AddSubtitleFile(LONG streamId, LONGLONG timeBegin, LONGLONG timeEnd, const wchar_t* path,
                            REFERENCE_TIME duration, const wchar_t* languageCode, const wchar_t* languageName,
                            LONGLONG timeDelay, double framerateFrom, double framerateTo) override;

private:
    struct Stream
    {
        LONG id;
        std::unique_ptr<CExternalSubtitleSourcePin> pin;
    };
    HMODULE m_library = nullptr;
    IKaSubtitleEngine* m_pEngine = nullptr; // null without the library
    std::vector<Stream> m_streams;
};

namespace DirectShowHelper
{
HRESULT AddExternalSubtitleSource(IGraphBuilder* pGraph, IBaseFilter** ppFilter);
}
