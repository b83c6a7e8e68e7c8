/*
 * Feeds subtitle files into a DirectShow graph as UTF-8 text or VobSub pictures, with one output
 * pin per stream id. AddSubtitleFile opens a file in the engine, sets its timing there and makes a
 * pin if the stream is new. On the first run the pin's worker thread copies the engine's items
 * into memory; each run then sends them in the engine's order from the start position, with blank
 * texts where needed. The pins share the filter's engine pointer, so they must go before the
 * engine does.
 */
#include "DirectShowFilter/KaExternalSubtitleSource/ExternalSubtitleSource.h"

#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"
#include "Runtime/Paths.h"

#include <algorithm>
#include <cstring>

namespace
{
constexpr CLSID CLSID_ExternalSubtitleSource = "{253FA501-42ED-4B65-B803-04A23A8544EA}"_guid;
constexpr LONG BufferSize = 0x100000;
constexpr DWORD SeekingCapabilities = AM_SEEKING_CanSeekAbsolute | AM_SEEKING_CanSeekForwards |
                                      AM_SEEKING_CanSeekBackwards | AM_SEEKING_CanGetCurrentPos |
                                      AM_SEEKING_CanGetDuration;
constexpr REFERENCE_TIME Millisecond = 10'000;

// While there is nothing to show, a blank text each second keeps the stream going.
constexpr REFERENCE_TIME FillerStep = 1000 * Millisecond;
constexpr REFERENCE_TIME FillerDuration = 500 * Millisecond;
constexpr REFERENCE_TIME LongestGap = 2000 * Millisecond;
constexpr REFERENCE_TIME FreeEnd = 2500 * Millisecond; // of the stream

// What stands in front of an index file's header in the media type of its pictures.
struct VobSubTrackHeader
{
    DWORD offset = sizeof(VobSubTrackHeader);
    char language[4]{};
    uint16_t name[256]{};
};
static_assert(sizeof(VobSubTrackHeader) == 520);

struct ItemDeleter
{
    // Items without receiverOwns must not be deleted here.
    void operator()(KaSubtitleItem* pItem) const
    {
        if (pItem->receiverOwns)
            delete pItem;
    }
};
using ItemPtr = std::unique_ptr<KaSubtitleItem, ItemDeleter>;

// A positive size means raw bytes, such as a picture; otherwise the item is text, cut to 262,144
// characters so that its UTF-8 form fits in the sample buffer.
std::string BytesOf(const KaSubtitleItem& item)
{
    // No character takes more than four bytes.
    return item.size > 0 ? std::string(reinterpret_cast<const char*>(item.data), static_cast<size_t>(item.size))
                         : Utf8FromWide(item.text.substr(0, BufferSize / 4));
}

template <class T> HRESULT Answer(T* out, const T& value)
{
    if (!out)
        return E_POINTER;
    *out = value;
    return S_OK;
}
} // namespace

// --------------------------------------------------------------------------------------------------------------- pin
CExternalSubtitleSourcePin::CExternalSubtitleSourcePin(HRESULT* phr, CExternalSubtitleSourceFilter* pFilter,
                                                       IKaSubtitleEngine* pEngine)
    : CSourceStream(L"Kavo External Subtitle Source Pin", phr, pFilter, L"Kavo External Subtitle Source Pin"),
      m_type(&MEDIATYPE_Subtitle), m_pEngine(pEngine)
{
    m_type.SetSampleSize(1);
}

void CExternalSubtitleSourcePin::SetSource(const wchar_t* path, LONG track, REFERENCE_TIME duration)
{
    m_track = track;
    m_sourceDuration = m_duration = duration;
    const CAutoLock lock(&m_typeLock);
    if (!std::wstring_view(path).ends_with(L".idx"))
    {
        m_type.SetSubtype(&MEDIASUBTYPE_UTF8);
        return;
    }
    m_type.SetSubtype(&MEDIASUBTYPE_VOBSUB);
    KaSubtitleItem* pRead = nullptr;
    m_pEngine->GetHeaderItem(track, &pRead);
    const ItemPtr pHeader(pRead);
    if (!pHeader || pHeader->size < 0 || pHeader->size > BufferSize)
        return;
    const VobSubTrackHeader header;
    const auto size = static_cast<ULONG>(pHeader->size);
    // A header of 3000 bytes makes a block of 3520: 520 for the struct, whose offset field points
    // behind it, then the header.
    BYTE* const format = m_type.AllocFormatBuffer(sizeof header + size);
    if (!format)
        return;
    m_type.SetFormatType(&FORMAT_VobSubTrack);
    std::memcpy(format, &header, sizeof header);
    if (size)
        std::memcpy(format + sizeof header, pHeader->data, size);
}

HRESULT CExternalSubtitleSourcePin::NonDelegatingQueryInterface(REFIID id, void** out)
{
    return id == IMediaSeeking::iid              ? GetInterface(static_cast<IMediaSeeking*>(this), out)
           : id == KavoDigital::IKDLanguage::iid ? GetInterface(static_cast<KavoDigital::IKDLanguage*>(this), out)
                                                 : CSourceStream::NonDelegatingQueryInterface(id, out);
}

HRESULT CExternalSubtitleSourcePin::SetLanguage(const WCHAR* language, const WCHAR* name)
try
{
    if (language)
        m_languageCode = language;
    if (name)
        m_languageName = name;
    return S_OK;
}
KM_END_METHOD

HRESULT CExternalSubtitleSourcePin::GetLanguage(const WCHAR** language, const WCHAR** name)
{
    // The pointers lead into the pin's own strings: the caller must not free them, and the next
    // SetLanguage may make them invalid.
    if (language)
        *language = m_languageCode.c_str();
    if (name)
        *name = m_languageName.c_str();
    return S_OK;
}

HRESULT CExternalSubtitleSourcePin::GetMediaType(CMediaType* pType)
{
    const CAutoLock lock(&m_typeLock);
    *pType = m_type;
    return S_OK;
}

HRESULT CExternalSubtitleSourcePin::DecideBufferSize(IMemAllocator* pAllocator, ALLOCATOR_PROPERTIES* pProperties)
{
    *pProperties = {.cBuffers = 1, .cbBuffer = BufferSize, .cbAlign = 1, .cbPrefix = 0};
    ALLOCATOR_PROPERTIES actual{};
    // SetProperties may succeed with less than was asked, so the actual values decide.
    KM_TRY(pAllocator->SetProperties(pProperties, &actual));
    return actual.cBuffers < 1 || actual.cbBuffer < BufferSize ? E_FAIL : S_OK;
}

// ----------------------------------------------------------------------------------------------------------- seeking
HRESULT CExternalSubtitleSourcePin::GetCapabilities(DWORD* capabilities)
{
    return Answer(capabilities, SeekingCapabilities);
}
HRESULT CExternalSubtitleSourcePin::CheckCapabilities(DWORD* capabilities)
{
    if (!capabilities)
        return E_POINTER;
    if (*capabilities == SeekingCapabilities)
        return S_OK;
    *capabilities &= SeekingCapabilities;
    return *capabilities ? S_FALSE : E_FAIL;
}
HRESULT CExternalSubtitleSourcePin::IsFormatSupported(const GUID* format)
{
    return !format ? E_POINTER : *format == TIME_FORMAT_MEDIA_TIME ? S_OK : S_FALSE;
}
HRESULT CExternalSubtitleSourcePin::QueryPreferredFormat(GUID* format)
{
    return Answer(format, TIME_FORMAT_MEDIA_TIME);
}
HRESULT CExternalSubtitleSourcePin::SetTimeFormat(const GUID* format)
{
    const HRESULT hr = IsFormatSupported(format);
    // S_FALSE would pass for success in SUCCEEDED, so a refused format becomes an error here.
    return hr == S_FALSE ? E_INVALIDARG : hr;
}
HRESULT CExternalSubtitleSourcePin::GetDuration(LONGLONG* duration)
{
    return Answer(duration, m_duration);
}
HRESULT CExternalSubtitleSourcePin::GetCurrentPosition(LONGLONG* current)
{
    Answer(current, m_start);
    return E_NOTIMPL;
}

// The next run begins at the new start. Without a new stop position the old one stays; -1 is the end of the source.
HRESULT CExternalSubtitleSourcePin::SetPositions(LONGLONG* current, DWORD, LONGLONG* stop, DWORD stopFlags)
{
    if (!current || !stop)
        return E_POINTER;
    // A stop of -1 is stored as 0. A stop at or before the new start, or a mode other than
    // absolute or none, leaves the whole position as it was and still answers S_OK.
    if (stopFlags == AM_SEEKING_AbsolutePositioning && (*stop < 0 || *current < *stop))
        m_stop = std::max<REFERENCE_TIME>(0, *stop);
    else if (stopFlags != AM_SEEKING_NoPositioning)
        return S_OK;
    m_start = *current;
    const bool endsAtStop = m_stop && (m_sourceDuration <= 0 || m_stop < m_sourceDuration);
    // With a source of 60 s and a start of 10 s, a stop of 30 s gives 20 s, and a stop of 90 s
    // gives 50 s, as the source ends first.
    m_duration = (endsAtStop ? m_stop : m_sourceDuration) - m_start;
    return S_OK;
}
HRESULT CExternalSubtitleSourcePin::GetPositions(LONGLONG* current, LONGLONG* stop)
{
    Answer(current, m_start);
    Answer(stop, m_stop);
    return S_OK;
}
HRESULT CExternalSubtitleSourcePin::SetRate(double rate)
{
    m_rate = rate;
    return S_OK;
}
HRESULT CExternalSubtitleSourcePin::GetRate(double* rate)
{
    Answer(rate, m_rate);
    return S_OK;
}

// --------------------------------------------------------------------------------------------------------- streaming
void CExternalSubtitleSourcePin::ReadItems()
{
    LONGLONG start = 0, duration = 0;
    KaSubtitleItem* pRead = nullptr;
    while (m_pEngine->GetNextItem(m_track, &start, &duration, &pRead))
    {
        // Clearing pRead keeps a call that sets no item from handing the previous one to a second
        // deleter.
        const ItemPtr pItem(std::exchange(pRead, nullptr));
        // Engine times are in milliseconds: start 1500 and duration 2000 become 15,000,000 and
        // 35,000,000. A picture over 1 MiB is left out whole, since Write would cut it.
        if (pItem && pItem->size <= BufferSize)
            m_items.push_back({start * Millisecond, (start + duration) * Millisecond, BytesOf(*pItem)});
    }
}

HRESULT CExternalSubtitleSourcePin::OnThreadStartPlay()
try
{
    // Only the first run asks the engine, so files added to this stream later don't reach m_items.
    if (!std::exchange(m_hasReadItems, true))
        ReadItems();
    m_next = 0;
    m_lastEnd = 0;
    m_hasSentItem = false;
    return DeliverNewSegment(m_start, m_start + m_duration, m_rate);
}
KM_END_METHOD

HRESULT CExternalSubtitleSourcePin::FillBuffer(IMediaSample* pSample)
{
    // Passes over items that have ended by the start position. One that still lasts is kept: from
    // 8 s to 12 s with a start at 10 s, it goes out as 0 s to 2 s.
    while (m_next < m_items.size() && m_items[m_next].end <= m_start)
        ++m_next;
    const Item* const pItem = m_next < m_items.size() ? &m_items[m_next] : nullptr;
    const bool isOpen = m_sourceDuration <= 0 && !m_stop; // nobody knows where the picture ends
    if (pItem && (isOpen || std::max(pItem->start, m_start) - m_start < m_duration))
    {
        const REFERENCE_TIME start = std::max<REFERENCE_TIME>(0, pItem->start - m_start);
        // Until an item has been sent, fillers bridge a long gap: for a first item at 10 s, blanks
        // go out at 1 s to 8 s, then only 2 s are left and the item follows. A longer gap falls
        // through to the filler below, past the end check.
        if (m_hasSentItem || start - m_lastEnd <= LongestGap)
        {
            ++m_next;
            m_lastEnd = isOpen ? pItem->end - m_start : std::min(pItem->end - m_start, m_duration);
            m_hasSentItem = true;
            return Write(pSample, pItem->data, start, m_lastEnd);
        }
    }
    else if ((isOpen || m_duration <= m_lastEnd + FreeEnd) && m_lastEnd != 0)
        return S_FALSE;
    // Also reached after the run's last item while more than 2.5 s remain: with a run of 60 s and
    // a last end of 50 s, blanks go out at 51 s to 58 s, then S_FALSE ends the stream. If the end
    // is unknown, it ends right after the last item. A run without items gets at least one blank,
    // as m_lastEnd is still 0.
    m_lastEnd += FillerStep;
    return Write(pSample, " ", m_lastEnd, m_lastEnd + FillerDuration);
}

HRESULT CExternalSubtitleSourcePin::Write(IMediaSample* pSample, const std::string& data, REFERENCE_TIME start,
                                          REFERENCE_TIME end)
{
    BYTE* buffer = nullptr;
    KM_TRY(pSample->GetPointer(&buffer));
    const auto size = static_cast<LONG>(std::min(data.size(), static_cast<size_t>(pSample->GetSize())));
    std::copy_n(data.data(), size, buffer);
    KM_TRY(pSample->SetActualDataLength(size));
    return pSample->SetTime(&start, &end);
}

// ------------------------------------------------------------------------------------------------------------ filter
HRESULT CExternalSubtitleSourceFilter::CreateInstance(IBaseFilter** ppFilter)
try
{
    KM_OUT(ppFilter);
    // A new filter has a reference count of 0: CComPtr takes the first reference, CopyTo adds the
    // caller's, and the temporary gives back its own.
    return CComPtr<IBaseFilter>(new CExternalSubtitleSourceFilter).CopyTo(ppFilter);
}
catch (...)
{
    return E_FAIL;
}

// Without the engine there is a filter all the same, which refuses every file.
CExternalSubtitleSourceFilter::CExternalSubtitleSourceFilter()
    : CSource(L"Kavo External Subtitle Source", nullptr, CLSID_ExternalSubtitleSource)
{
    m_library = LoadLibraryW((Paths::Folder(GetModuleFileName(nullptr)) + L"Qelo\\KaSubtitle.dll").c_str());
    const auto create =
        m_library ? reinterpret_cast<CreateKaSubtitleFunction>(GetProcAddress(m_library, "CreateKaSubtitle")) : nullptr;
    if (create && !create(&m_pEngine))
        m_pEngine = nullptr;
}

CExternalSubtitleSourceFilter::~CExternalSubtitleSourceFilter()
{
    // The order matters: pins hold the raw engine pointer and take themselves off the filter's
    // list as they go, so they are deleted first. The engine's code lies in the DLL, so the
    // library is freed last.
    m_streams.clear();
    if (m_pEngine)
        m_pEngine->Destroy();
    if (m_library)
        FreeLibrary(m_library);
}

HRESULT CExternalSubtitleSourceFilter::NonDelegatingQueryInterface(REFIID id, void** out)
{
    if (id != IExternalSubtitleSource::iid)
        return CSource::NonDelegatingQueryInterface(id, out);
    return Answer(out, static_cast<void*>(static_cast<IExternalSubtitleSource*>(this)));
}

HRESULT CExternalSubtitleSourceFilter::AddSubtitleFile(LONG streamId, LONGLONG timeBegin, LONGLONG timeEnd,
                                                       const wchar_t* path, REFERENCE_TIME duration,
                                                       const wchar_t* languageCode, const wchar_t* languageName,
                                                       LONGLONG timeDelay, double framerateFrom, double framerateTo)
try
{
    const auto stream = std::ranges::find(m_streams, streamId, &Stream::id);
    const bool isNew = stream == m_streams.end();
    // For a known stream an unreadable file still gives S_OK; S_FALSE is kept for the case that no
    // stream exists.
    if (!path || !m_pEngine || !m_pEngine->Open(path, 0))
        return isNew ? S_FALSE : S_OK;

    LONG count = 0;
    m_pEngine->GetTrackCount(&count);
    const LONG track = count - 1;
    if (framerateFrom > 0)
        m_pEngine->SetFrameRate(static_cast<float>(framerateFrom));
    if (framerateFrom > 0 && framerateTo > 0)
        m_pEngine->SetFramerateConversion(track, 0, static_cast<float>(framerateFrom), static_cast<float>(framerateTo));
    m_pEngine->SetTimeDelay(track, 0, timeDelay);
    // A new stream names its own track twice. With a pin on track 0 and a further file on track 1,
    // the call gets 0 and 1, and the pin goes on reading track 0 only.
    m_pEngine->SetTimeRange(isNew ? track : stream->pin->GetTrack(), track, timeBegin, timeEnd);
    // The path, duration and languages of a further file are not used; the pin keeps those of its
    // first.
    if (!isNew)
        return S_OK;

    HRESULT hr = S_OK;
    auto pPin = std::make_unique<CExternalSubtitleSourcePin>(&hr, this, m_pEngine);
    pPin->SetSource(path, track, duration);
    pPin->SetLanguage(languageCode, languageName);
    m_streams.push_back({streamId, std::move(pPin)});
    return hr;
}
KM_END_METHOD

HRESULT DirectShowHelper::AddExternalSubtitleSource(IGraphBuilder* pGraph, IBaseFilter** ppFilter)
{
    KM_OUT(ppFilter);
    CComPtr<IBaseFilter> pFilter;
    KM_TRY(CExternalSubtitleSourceFilter::CreateInstance(&pFilter));
    KM_TRY(pGraph->AddFilter(pFilter, L"KAVO EXTERNAL SUBTITLE SOURCE"));
    return pFilter.CopyTo(ppFilter);
}
