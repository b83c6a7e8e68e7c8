// Splitters for files, and the source that opens ASF files by itself: the codec library reads the container, a row says
// which containers each component takes.
#include "Media/Component.h"
#include "Media/PacketReader.h"
#include "Media/Probe.h"
#include "StreamAddresses.h"

#include <algorithm>
#include <limits>

namespace Media
{
namespace
{
struct SplitterRow
{
    CLSID clsid;
    const wchar_t* name;
    const char* readers; // of the codec library
};
constexpr SplitterRow Splitters[] = {
    {CLSID_KavoMP4Splitter, L"Kavo MP4 Splitter", "mov,avi"},
    {CLSID_KavoMPEG2Splitter, L"Kavo MPEG2 Splitter", "mpeg,mpegts"},
    {CLSID_KavoOggSplitter, L"Kavo Ogg Splitter", "ogg"},
    {CLSID_KavoFLVSplitter, L"Kavo FLV Splitter", "flv"},
    {CLSID_KavoMKVSplitter, L"Kavo MKV Splitter", "matroska"},
    {CLSID_KavoESParser, L"Kavo ES Parser", "aac,mp3,wav,aiff,ac3,eac3,amr,flac,h264,dv,ape,wv,tta,dts,caf,au,w64"},
    {CLSID_AviSplitter, L"AVI Splitter", "avi"},
    {CLSID_WaveParser, L"Wave Parser", "wav"},
};
constexpr SplitterRow AsfReaders[] = {{CLSID_WMAsfReader, L"WM ASF Reader", "asf"}};

// What lies before the point asked for, so that decoders which look back start well.
constexpr REFERENCE_TIME SeekMargin = 2000000;

class FileSplitter : public With<CMediaSplitter, IKavoFilterSettings, IKavoChapters>
{
public:
    FileSplitter(IUnknown* outer, const SplitterRow& row, bool hasInput = true)
        : With(row.name, outer, row.clsid, hasInput), m_row(row)
    {
    }
    HRESULT SetSetting(INT, INT) override { return S_OK; }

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
            if (index < 0 || static_cast<size_t>(index) >= m_chapters.size())
                return E_INVALIDARG;
            const ChapterFacts& chapter = m_chapters[static_cast<size_t>(index)];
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
        HRESULT hr = m_input.Open(bytes, m_row.readers);
        if (FAILED(hr))
            return hr;
        m_reader = bytes;
        const MediaFacts facts = DescribeMedia(m_input);
        m_packets.Open();
        m_outputs.assign(m_input->nb_streams, -1);
        int count = 0, kindCount = 0;
        StreamKind lastKind{};
        for (const StreamFacts& stream : facts.streams)
        {
            kindCount = count && stream.kind == lastKind ? kindCount + 1 : 1;
            lastKind = stream.kind;
            const std::wstring name =
                GetPinName(stream.kind) + (kindCount > 1 ? L" " + std::to_wstring(kindCount) : L"");
            AVStream* source = m_input->streams[stream.index];
            auto pin = std::make_unique<CSplitterOutput>(this, name, Describe(*source, stream));
            if (!stream.language.empty() || !stream.name.empty())
                pin->SetLanguage(stream.language.c_str(), stream.name.c_str());
            hr = AddOutput(std::move(pin));
            if (FAILED(hr))
                return hr;
            m_outputs[static_cast<size_t>(stream.index)] = count++;
        }
        if (!count)
            return HRESULT_FROM_WIN32(ERROR_INVALID_DATA);
        REFERENCE_TIME duration = facts.duration;
        for (const StreamFacts& stream : facts.streams)
        {
            if (stream.kind == StreamKind::Video || stream.kind == StreamKind::Audio)
                duration = std::max(duration, stream.duration);
        }
        SetDuration(duration);
        const CAutoLock lock(&m_filterLock);
        m_chapters = facts.chapters;
        return S_OK;
    }
    void Close() override
    {
        m_input.Close();
        m_reader.Release();
        const CAutoLock lock(&m_filterLock);
        m_chapters.clear();
    }

    HRESULT Read(int* output, MediaUnit* unit) override
    {
        while (!m_hasEnded)
        {
            PacketPtr packet;
            const HRESULT hr = m_packets.Read(&packet);
            m_hasEnded = hr == S_FALSE;
            if (m_hasEnded)
                return TellMissing(output, unit);
            if (FAILED(hr))
                return hr;
            m_isAtStart = false;
            const auto index = static_cast<size_t>(packet->stream_index);
            // Some containers show new streams on the way: nobody has a pin for them.
            if (!IsRead(packet->stream_index))
                continue;
            const AVRational timeBase = m_input->streams[index]->time_base;
            m_hasPicture |= m_input->streams[index]->codecpar->codec_type == AVMEDIA_TYPE_VIDEO;
            if (m_skipTo > 0 && packet->pts != AV_NOPTS_VALUE &&
                av_compare_ts(packet->pts + packet->duration, timeBase, m_skipTo, MediaTimeBase) < 0)
                continue;
            *output = m_outputs[index];
            *unit = MediaUnit(std::move(packet), timeBase);
            return S_OK;
        }
        return S_FALSE;
    }
    HRESULT Seek(REFERENCE_TIME position) override
    {
        SkipUnread();
        m_skipTo = 0;
        m_isPart = position > 0;
        m_hasPicture = m_hasEnded = false;
        m_packets.Restart(position);
        if (m_isAtStart && position <= 0)
            return S_OK;
        // The reader guesses places in MP3 files from the bitrate, and with them the times.
        const bool isGuess = av_match_name("mp3", m_input->iformat->name);
        if (!isGuess && SeekToKeyPicture(position))
        {
            m_isAtStart = false;
            return S_OK;
        }
        // Always right, also where the container has no index: from the beginning.
        const CComPtr<IByteReader> reader = m_reader;
        const HRESULT hr = m_input.Open(reader, m_row.readers);
        if (FAILED(hr))
            return hr;
        m_isAtStart = true;
        m_packets.Restart(0);
        m_skipTo = isGuess ? std::max<REFERENCE_TIME>(0, position - SeekMargin) : 0;
        SkipUnread();
        return S_OK;
    }
    // For sources that open a file themselves.
    HRESULT OpenHere(IByteReader* bytes)
    {
        const HRESULT hr = Open(bytes, CMediaType());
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
        if (const CComPtr<IByteReader> reader = m_reader)
            reader->SetInterrupted(on);
    }

private:
    static const wchar_t* GetPinName(StreamKind kind)
    {
        constexpr const wchar_t* Names[] = {L"Video", L"Audio", L"Image", L"Subpicture", L"Subtitle"};
        return Names[static_cast<size_t>(kind)];
    }
    // The type shows pictures upright, as the decoder will give them; the parameters stay as stored.
    MediaStream Describe(AVStream& source, const StreamFacts& facts)
    {
        // The container's word on the aspect counts more than the pictures' own.
        source.codecpar->sample_aspect_ratio = av_guess_sample_aspect_ratio(m_input.Context(), &source, nullptr);
        AVRational rate = av_guess_frame_rate(m_input.Context(), &source, nullptr);
        // A single picture that lasts longer than the film comes from a damaged table.
        if (rate.num > 0 && m_input->duration > 0 &&
            av_compare_ts(1, av_inv_q(rate), m_input->duration, AV_TIME_BASE_Q) > 0)
            rate = {0, 1};
        MediaStream stream = StreamFromParameters(*source.codecpar, source.time_base, rate);
        if (facts.width != source.codecpar->width && stream.type.VideoInfo2())
        {
            auto* info = reinterpret_cast<VIDEOINFOHEADER2*>(stream.type.pbFormat);
            std::swap(info->bmiHeader.biWidth, info->bmiHeader.biHeight);
            std::swap(info->dwPictAspectRatioX, info->dwPictAspectRatioY);
        }
        return stream;
    }
    bool IsRead(unsigned stream) const
    {
        return stream < m_outputs.size() && m_outputs[stream] >= 0 && IsOutputConnected(m_outputs[stream]);
    }
    // False: better from the beginning.
    bool SeekByTime(REFERENCE_TIME position)
    {
        const int64_t target = m_packets.ToFileTime(position, AV_TIME_BASE_Q);
        constexpr int64_t Earliest = std::numeric_limits<int64_t>::min();
        return position > 0 && avformat_seek_file(m_input.Context(), -1, Earliest, target, target, 0) >= 0;
    }
    // Containers without an index are searched by time alone, which may end between two key pictures: then it takes a
    // place further back.
    bool SeekToKeyPicture(REFERENCE_TIME position)
    {
        constexpr REFERENCE_TIME Second = 10'000'000;
        for (const REFERENCE_TIME margin : {SeekMargin, 2 * Second, 12 * Second, 60 * Second})
        {
            if (!SeekByTime(position - margin))
                return false;
            if (HasKeyPicture(position))
                return SeekByTime(position - margin);
        }
        return SeekByTime(position - SeekMargin);
    }
    // The first stream of pictures that is read; the number of streams: there is none.
    unsigned FindPictures() const
    {
        unsigned video = 0;
        while (video < m_input->nb_streams &&
               !(IsRead(video) && m_input->streams[video]->codecpar->codec_type == AVMEDIA_TYPE_VIDEO))
            ++video;
        return video;
    }
    // Reads on to see whether the pictures at a time can be decoded from here.
    bool HasKeyPicture(REFERENCE_TIME position)
    {
        const unsigned video = FindPictures();
        if (video == m_input->nb_streams)
            return true;
        const int64_t latest = m_packets.ToFileTime(position, m_input->streams[video]->time_base);
        for (PacketPtr packet = NewPacket(); m_input.Read(packet.get()) == S_OK; av_packet_unref(packet.get()))
        {
            if (packet->stream_index != static_cast<int>(video))
                continue;
            if (packet->dts != AV_NOPTS_VALUE && packet->dts > latest)
                return false;
            if (packet->flags & AV_PKT_FLAG_KEY)
                return true;
        }
        return false;
    }
    // Where a film ends without a picture, an empty one tells the decoder that there should have been some: they are
    // lost, unless they only lie outside of the range.
    HRESULT TellMissing(int* output, MediaUnit* unit)
    {
        const unsigned video = FindPictures();
        if (m_hasPicture || video == m_input->nb_streams)
            return S_FALSE;
        if (m_isPart && HasAnything(video))
            return S_FALSE;
        *output = m_outputs[video];
        *unit = MediaUnit(NewPacket(), m_input->streams[video]->time_base);
        return S_OK;
    }
    // Anywhere in the file.
    bool HasAnything(unsigned stream) const
    {
        Input whole;
        if (FAILED(whole.Open(m_reader, m_row.readers)))
            return false;
        for (PacketPtr packet = NewPacket(); whole.Read(packet.get()) == S_OK; av_packet_unref(packet.get()))
        {
            if (packet->stream_index == static_cast<int>(stream))
                return true;
        }
        return false;
    }
    void SkipUnread()
    {
        for (unsigned i = 0; i < m_input->nb_streams; ++i)
        {
            m_input->streams[i]->discard = IsRead(i) ? AVDISCARD_DEFAULT : AVDISCARD_ALL;
        }
    }

    const SplitterRow& m_row;
    Input m_input;
    PacketReader m_packets{m_input};
    CComPtr<IByteReader> m_reader;
    std::vector<int> m_outputs; // by the stream's index; -1: none
    bool m_isAtStart = true;
    bool m_isPart = false;                         // this run doesn't begin there
    bool m_hasPicture = false, m_hasEnded = false; // this run
    REFERENCE_TIME m_skipTo = 0;                   // packets that end before this time aren't needed
    std::vector<ChapterFacts> m_chapters;          // guarded by the filter lock
};

// Reads paths, and the addresses that the provider below gives out for streams.
class AsfReader : public With<FileSplitter, IFileSourceFilter>
{
public:
    AsfReader(IUnknown* outer, const SplitterRow& row) : With(outer, row, false) {}

    HRESULT Load(LPCOLESTR path, const AM_MEDIA_TYPE*) override
    {
        if (!path)
            return E_POINTER;
        return Guarded([&] {
            CComPtr<IStream> stream = FindAddressedStream(path);
            CComPtr<IByteReader> reader;
            HRESULT hr = stream ? S_OK : OpenFileStream(path, &stream);
            if (SUCCEEDED(hr))
                hr = CreateStreamReader(stream, &reader);
            if (SUCCEEDED(hr))
                hr = OpenHere(reader);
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

private:
    std::wstring m_path;
};

const ClassRegistration splitters(MakeEntries<FileSplitter, SplitterRow>(Splitters));
const ClassRegistration asfReader(MakeEntries<AsfReader, SplitterRow>(AsfReaders));
} // namespace
} // namespace Media
