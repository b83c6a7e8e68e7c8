// Splitters for files, and the sources that open their files themselves: the codec library reads the container, whose
// row in the probe says which of them take it.
#include "LoadedByPath.h"
#include "Media/Component.h"
#include "Media/MediaFile.h"
#include "StreamAddresses.h"

#include <set>

namespace Media
{
namespace
{
// One row is one component. The class id names it and also goes to MediaFile::Open with the bytes.
struct SplitterRow
{
    CLSID clsid;
    const wchar_t* name;
};
constexpr SplitterRow Splitters[] = {
    {CLSID_KavoMP4Splitter, L"Kavo MP4 Splitter"}, {CLSID_KavoMPEG2Splitter, L"Kavo MPEG2 Splitter"},
    {CLSID_KavoOggSplitter, L"Kavo Ogg Splitter"}, {CLSID_KavoFLVSplitter, L"Kavo FLV Splitter"},
    {CLSID_KavoMKVSplitter, L"Kavo MKV Splitter"}, {CLSID_KavoESParser, L"Kavo ES Parser"},
    {CLSID_AviSplitter, L"AVI Splitter"},          {CLSID_WaveParser, L"Wave Parser"},
};
constexpr SplitterRow Sources[] = {
    {CLSID_WMAsfReader, L"WM ASF Reader"},
    {CLSID_StreamBufferSource, L"Stream Buffer Source Filter"},
};

// Open makes a pin for each stream that the file reports, and m_outputs leads from the stream's
// number to the pin's. Read uses that map to pass units on, and IsRead answers m_file when it asks
// whether a stream is wanted.
class FileSplitter : public With<CMediaSplitter, IKavoFilterSettings, IKavoChapters>
{
public:
    FileSplitter(IUnknown* outer, const SplitterRow& row, bool hasInput = true)
        : With(row.name, outer, row.clsid, hasInput), m_row(row)
    {
    }
    HRESULT SetSetting(INT, INT) override { return S_OK; }
    HRESULT Pause() override
    {
        // Only on the way out of the stopped state; a pause while running keeps what was found. It
        // comes before the base class's Pause, so that IsRead knows the streams by then.
        if (m_State == State_Stopped)
            FindSoundBeside();
        return CMediaSplitter::Pause();
    }

    HRESULT GetChapterCount(LONG* count) override
    {
        if (!count)
            return E_POINTER;
        const CAutoLock lock(&m_filterLock);
        *count = static_cast<LONG>(m_chapters.size());
        return S_OK;
    }
    HRESULT GetChapter(LONG index, BSTR* name, BSTR* language, LONGLONG* start, LONGLONG* end) override
    {
        if (!name || !language || !start || !end)
            return E_POINTER;
        *name = *language = nullptr;
        *start = *end = 0;
        return Guarded([&]() -> HRESULT {
            const CAutoLock lock(&m_filterLock);
            // Negative numbers are sorted out before the cast, which would turn them into huge
            // ones.
            if (index < 0 || static_cast<size_t>(index) >= m_chapters.size())
                return E_INVALIDARG;
            const ChapterFacts& chapter = m_chapters[static_cast<size_t>(index)];
            // Both texts are made before either is handed out, so a failure leaves the caller with
            // the nulls from above.
            CComBSTR nameText(chapter.name), languageText(chapter.language);
            *name = nameText.Detach();
            *language = languageText.Detach();
            *start = chapter.start;
            *end = chapter.end;
            return S_OK;
        });
    }

protected:
    HRESULT Open(IByteReader* bytes, const CMediaType&) override
    {
        HRESULT hr = m_file.Open(bytes, m_row.clsid);
        if (FAILED(hr))
            return hr;
        const MediaFacts& facts = m_file.GetFacts();
        // Streams that the facts leave out keep -1. If a file has three and the facts list 0 and
        // 2, the map becomes 0, -1, 1.
        m_outputs.assign(m_file.GetStreamCount(), -1);
        int count = 0, kindCount = 0;
        StreamKind lastKind{};
        for (const StreamFacts& stream : facts.streams)
        {
            // Counts within a run of one kind: Video, Audio, Audio are named "Video", "Audio" and
            // "Audio 2". The test of count keeps the first stream from being compared with the
            // initial lastKind.
            kindCount = count && stream.kind == lastKind ? kindCount + 1 : 1;
            lastKind = stream.kind;
            const std::wstring name =
                GetPinName(stream.kind) + (kindCount > 1 ? L" " + std::to_wstring(kindCount) : L"");
            auto pin = std::make_unique<CSplitterOutput>(this, name, m_file.Describe(stream));
            if (!stream.language.empty() || !stream.name.empty())
                pin->SetLanguage(stream.language.c_str(), stream.name.c_str());
            pin->SetMarks(stream.isDefault, stream.isForced);
            hr = AddOutput(std::move(pin));
            if (FAILED(hr))
                return hr;
            m_outputs[static_cast<size_t>(stream.index)] = count++;
        }
        // A container without a stream to show counts as a failure, since the filter would have no
        // pin.
        if (!count)
            return HRESULT_FROM_WIN32(ERROR_INVALID_DATA);
        SetDuration(m_file.GetDuration(), facts.isDurationGuess);
        // Chapters can be asked for from other threads, so they are put in place under the lock,
        // and only when all pins exist.
        const CAutoLock lock(&m_filterLock);
        m_chapters = facts.chapters;
        return S_OK;
    }
    void Close() override
    {
        m_file.Close();
        const CAutoLock lock(&m_filterLock);
        m_chapters.clear();
    }

    HRESULT Read(int* output, MediaUnit* unit) override
    {
        unsigned stream = 0;
        // The end and errors go back as they are, with output untouched; only S_OK brings a stream
        // number to look up.
        const HRESULT hr = m_file.Read(&stream, unit);
        if (hr == S_OK)
            *output = m_outputs[stream];
        return hr;
    }
    HRESULT Seek(REFERENCE_TIME position) override { return m_file.Seek(position); }
    // For sources that open a file themselves.
    HRESULT OpenHere(IByteReader* bytes)
    {
        const HRESULT hr = Open(bytes, CMediaType());
        // Open may fail after some pins were added. As it is called directly here, the file and
        // those pins are cleared away on the spot.
        if (FAILED(hr))
        {
            Close();
            RemoveOutputs();
        }
        return hr;
    }
    void Interrupt(bool on) override
    {
        CMediaSplitter::Interrupt(on);
        m_file.Interrupt(on);
    }

private:
    static const wchar_t* GetPinName(StreamKind kind)
    {
        // In the order of StreamKind, whose value is the index; a new kind needs its name here.
        constexpr const wchar_t* Names[] = {L"Video", L"Audio", L"Image", L"Subpicture", L"Subtitle"};
        return Names[static_cast<size_t>(kind)];
    }
    bool IsRead(unsigned stream) const
    {
        // Wanted are streams whose own pin is connected and those that a splitter beside this one
        // plays.
        return (stream < m_outputs.size() && m_outputs[stream] >= 0 && IsOutputConnected(m_outputs[stream])) ||
               m_besides.contains(stream);
    }
    // Pictures and sound may come from a splitter each. The last picture stands until the sound has ended, so the one
    // reads on in what the other gives.
    void FindSoundBeside()
    {
        // Starts anew each time, as pins may have been connected otherwise since the last stop.
        m_besides.clear();
        CComPtr<IEnumFilters> filters;
        if (!m_pGraph || FAILED(m_pGraph->EnumFilters(&filters)))
            return;
        for (CComPtr<IBaseFilter> filter; filters->Next(1, &filter, nullptr) == S_OK; filter.Release())
        {
            const auto* const other = dynamic_cast<const FileSplitter*>(filter.p);
            // The cast leaves out filters of other classes. Comparing the rows' addresses then
            // keeps only splitters of the same component.
            if (!other || other == this || &other->m_row != &m_row)
                continue;
            for (const StreamFacts& stream : other->m_file.GetFacts().streams)
                if (stream.kind == StreamKind::Audio &&
                    other->IsOutputPlayed(other->m_outputs[static_cast<size_t>(stream.index)]))
                    m_besides.insert(static_cast<unsigned>(stream.index));
        }
    }

    // A reference into a table, so the row must outlive the filter; its address also serves as
    // identity in FindSoundBeside.
    const SplitterRow& m_row;
    // The callback uses m_outputs and m_besides, which are built after m_file, so it must not be
    // called before the constructor is done.
    MediaFile m_file{[this](unsigned stream) { return IsRead(stream); }};
    std::vector<int> m_outputs;           // by the stream's index; -1: none
    std::set<unsigned> m_besides;         // streams that another splitter gives
    std::vector<ChapterFacts> m_chapters; // guarded by the filter lock
};

// Reads paths, and the addresses that the provider below gives out for streams.
class FileReader : public LoadedByPath<FileSplitter>
{
public:
    // False means no input pin: the bytes come from the path given to Load.
    FileReader(IUnknown* outer, const SplitterRow& row) : LoadedByPath(outer, row, false) {}

protected:
    HRESULT OpenPath(LPCOLESTR path, const AM_MEDIA_TYPE*) override
    {
        // The address table is asked first, and only a text that it doesn't know is opened as a
        // file.
        CComPtr<IStream> stream = FindAddressedStream(path);
        CComPtr<IByteReader> reader;
        HRESULT hr = stream ? S_OK : OpenFileStream(path, &stream);
        if (SUCCEEDED(hr))
            hr = CreateStreamReader(stream, &reader);
        return SUCCEEDED(hr) ? OpenHere(reader) : hr;
    }
};

const ClassRegistration splitters(MakeEntries<FileSplitter, SplitterRow>(Splitters));
const ClassRegistration sources(MakeEntries<FileReader, SplitterRow>(Sources));
} // namespace
} // namespace Media
