// The splitter of live television: one stream of pictures and one of sound out of a program or transport stream that is
// joined anywhere. Times begin at 0 with the first picture that can be decoded.
#include "LiveTv.h"
#include "Media/Component.h"
#include "Media/LibraryIo.h"
#include "Media/MediaSplitter.h"
#include "Media/PacketReader.h"

#include <KavoTv.h>
#include <Patience.h>

#include <algorithm>
#include <deque>
#include <optional>
#include <vector>

namespace Media
{
namespace
{
using namespace std::chrono_literals;

constexpr CLSID CLSID_TvDemultiplexer = "{0B6F0A52-5E8C-4D8B-9C0A-7D35C3B1E712}"_guid;
constexpr auto OpenLimit = 5s; // all graph building of the process waits meanwhile
// Of playing time. The library always reads so far, so the first look is short.
constexpr std::chrono::milliseconds Looks[] = {500ms, 1s, 1500ms, 2s, 3s, 4s, 4500ms};
constexpr size_t MostKeptBytes = 32 << 20, MostEarlySound = 500;

// The bytes of the source. Those of the beginning are kept, so that they can be read more than once.
class Broadcast
{
public:
    explicit Broadcast(IByteReader* bytes) : m_bytes(bytes) {}

    // Waits for at least one byte. Results as the library's.
    int Read(size_t position, uint8_t* data, int size)
    {
        if (position < m_kept.size())
        {
            const size_t count = std::min(static_cast<size_t>(size), m_kept.size() - position);
            std::copy_n(m_kept.data() + position, count, data);
            return static_cast<int>(count);
        }
        if (!m_patience)
            m_kept = std::vector<uint8_t>();
        ULONG read = 0;
        while (m_result == S_OK && read == 0)
        {
            const bool isLate = m_patience && (m_patience->IsOver() || m_kept.size() > MostKeptBytes);
            m_result =
                isLate ? HRESULT_FROM_WIN32(ERROR_TIMEOUT) : m_bytes->ReadAt(0, data, static_cast<ULONG>(size), &read);
        }
        if (m_result != S_OK)
            return m_result == S_FALSE ? AVERROR_EOF : AVERROR(EIO);
        if (m_patience)
            m_kept.insert(m_kept.end(), data, data + read);
        return static_cast<int>(read);
    }
    // From now on nothing more is kept, and the source may take its time.
    void EndBeginning() { m_patience.reset(); }
    HRESULT Result() const { return m_result; } // S_FALSE: it has ended

private:
    CComPtr<IByteReader> m_bytes;
    std::optional<CPatience> m_patience = CPatience(OpenLimit);
    std::vector<uint8_t> m_kept;
    HRESULT m_result = S_OK;
};

// Reads a broadcast from its beginning.
struct BroadcastIo : IoSource
{
    explicit BroadcastIo(Broadcast& source) : broadcast(source) {}
    int Read(uint8_t* data, int size) override
    {
        int count = AVERROR(ENOMEM);
        Guarded([&] {
            count = broadcast.Read(static_cast<size_t>(position), data, size);
            return S_OK;
        });
        position += std::max(count, 0);
        return count;
    }
    int64_t Seek(int64_t) override { return AVERROR(ENOSYS); }

    Broadcast& broadcast;
};

// A transport stream shows by the first bytes of its packets. The library's own search may wait for a megabyte.
const char* RecogniseContainer(Broadcast& broadcast)
{
    constexpr size_t packets = 10;
    constexpr uint8_t sync = 0x47;
    std::array<uint8_t, 4096> head{};
    BroadcastIo io(broadcast);
    for (int count = 1; count > 0 && io.position < std::ssize(head);)
        count = io.Read(head.data() + io.position, static_cast<int>(std::ssize(head) - io.position));
    for (const size_t step : {188, 192})
    {
        for (size_t start = 0; start + packets * step < head.size(); ++start)
        {
            size_t found = 0;
            while (found < packets && head[start + found * step] == sync)
                ++found;
            if (found == packets)
                return "mpegts";
        }
    }
    return "mpeg";
}

bool IsDescribed(const AVCodecParameters& stream)
{
    return stream.format >= 0 &&
           (stream.codec_type == AVMEDIA_TYPE_VIDEO ? stream.width > 0 && stream.height > 0
                                                    : stream.sample_rate > 0 && stream.ch_layout.nb_channels > 0);
}

// Set up and connected by one thread; then only the reader's thread works here.
class TvDemultiplexer : public With<CMediaSplitter, IKMTvDemultiplexer, IKMTvDemultiplexerWindowsMedia>
{
public:
    explicit TvDemultiplexer(IUnknown* outer) : With(L"Kavo TV Demultiplexer", outer, CLSID_TvDemultiplexer)
    {
        SetSeekable(false);
    }

    HRESULT SelectStreams(LONG videoId, LONG audioId, LONG) override
    {
        m_videoId = videoId;
        m_audioId = audioId;
        return S_OK;
    }
    HRESULT SetWindowsMediaMode(BOOL) override { return S_OK; } // all encoders take the same packets

protected:
    HRESULT Open(IByteReader* bytes, const CMediaType& type) override
    {
        if (type.subtype != MEDIASUBTYPE_LiveTv)
            return VFW_E_TYPE_NOT_ACCEPTED;
        m_broadcast.emplace(bytes);
        HRESULT hr = FindStreams();
        if (FAILED(hr))
            return hr;
        m_broadcast->EndBeginning();
        m_programme = av_find_program_from_stream(m_input.Context(), nullptr, m_video->index);
        m_packets.Open();
        m_packets.SkipUnread();
        hr = AddOutput(L"Video", Describe(*m_video));
        return SUCCEEDED(hr) ? AddOutput(L"Audio", Describe(*m_audio)) : hr;
    }
    void Close() override
    {
        m_input.Close();
        m_broadcast.reset();
        m_origin.reset();
        m_earlySound.clear();
    }

    HRESULT Read(int* output, MediaUnit* unit) override
    {
        for (;;)
        {
            PacketPtr packet;
            const HRESULT hr = TakePacket(&packet);
            if (hr != S_OK)
                return FAILED(m_broadcast->Result()) ? m_broadcast->Result() : hr;
            if (IsEmpty(*packet) && !m_origin)
                continue;
            if (!IsRead(*m_input->streams[packet->stream_index]) || (!m_origin && !Begins(packet)))
                continue;
            const bool isPicture = packet->stream_index == m_video->index;
            for (int64_t* const time : {&packet->pts, &packet->dts})
            {
                if (*time != AV_NOPTS_VALUE)
                    *time -= *m_origin;
            }
            *output = isPicture ? 0 : 1;
            *unit = MediaUnit(std::move(packet), m_video->time_base);
            return S_OK;
        }
    }
    HRESULT Seek(REFERENCE_TIME) override { return E_NOTIMPL; }

private:
    HRESULT FindStreams()
    {
        const char* const container = RecogniseContainer(*m_broadcast);
        for (const auto look : Looks)
        {
            const HRESULT hr =
                m_input.OpenLive(OpenIo(std::make_unique<BroadcastIo>(*m_broadcast), false, false), container, look);
            if (FAILED(m_broadcast->Result()) || FAILED(hr))
                return FAILED(m_broadcast->Result()) ? m_broadcast->Result() : hr;
            m_video = FindStream(AVMEDIA_TYPE_VIDEO, m_videoId);
            m_audio = FindStream(AVMEDIA_TYPE_AUDIO, m_audioId);
            if (m_video && m_audio)
                return S_OK;
        }
        return E_FAIL;
    }
    // Tables may name streams that nobody sends.
    AVStream* FindStream(AVMediaType kind, LONG id) const
    {
        for (AVStream* stream : std::span(m_input->streams, m_input->nb_streams))
        {
            if (stream->codecpar->codec_type == kind && (id == KMTvFirstStream || id == stream->id) &&
                IsDescribed(*stream->codecpar))
                return stream;
        }
        return nullptr;
    }
    MediaStream Describe(AVStream& stream) const
    {
        return StreamFromParameters(*stream.codecpar, stream.time_base,
                                    av_guess_frame_rate(m_input.Context(), &stream, nullptr));
    }

    bool IsRead(const AVStream& stream) const { return &stream == m_video || &stream == m_audio; }
    // Regional programmes move to other streams, though their own may go on for somebody else. One of another codec
    // can't take a place, nor one that was there from the start, for it isn't read, or that nobody sends yet.
    std::optional<int> FindPlace(int index) const
    {
        const std::span<const unsigned> shown(m_programme ? m_programme->stream_index : nullptr,
                                              m_programme ? m_programme->nb_stream_indexes : 0);
        for (const AVStream* const own : {m_video, m_audio})
        {
            const auto isOwn = [&](unsigned i) { return m_input->streams[i] == own; };
            const auto isLike = [&](unsigned i) {
                const AVStream& other = *m_input->streams[i];
                const bool comes = other.discard != AVDISCARD_ALL && other.start_time != AV_NOPTS_VALUE;
                return comes && other.codecpar->codec_type == own->codecpar->codec_type &&
                       other.codecpar->codec_tag == own->codecpar->codec_tag;
            };
            const auto now = std::ranges::any_of(shown, isOwn) ? shown.end() : std::ranges::find_if(shown, isLike);
            if (now != shown.end() && std::cmp_equal(index, *now))
                return own->index;
            if (now != shown.end() && index == own->index)
                return std::nullopt;
        }
        return index;
    }
    HRESULT TakePacket(PacketPtr* packet)
    {
        if (!m_origin || m_earlySound.empty())
            return m_packets.Read(packet);
        *packet = std::move(m_earlySound.front());
        m_earlySound.pop_front();
        return S_OK;
    }
    // Whether this is the first keyframe. Sound that comes before it may belong behind it, and is put aside.
    bool Begins(PacketPtr& packet)
    {
        const int64_t time = packet->pts != AV_NOPTS_VALUE ? packet->pts : packet->dts;
        if (packet->stream_index == m_audio->index)
        {
            m_earlySound.push_back(std::move(packet));
            if (m_earlySound.size() > MostEarlySound)
                m_earlySound.pop_front();
            return false;
        }
        if (!(packet->flags & AV_PKT_FLAG_KEY) || time == AV_NOPTS_VALUE)
            return false;
        m_origin = time;
        std::erase_if(m_earlySound,
                      [&](const PacketPtr& sound) { return sound->pts == AV_NOPTS_VALUE || sound->pts < time; });
        return true;
    }

    LONG m_videoId = KMTvFirstStream, m_audioId = KMTvFirstStream;
    std::optional<Broadcast> m_broadcast;
    Input m_input;
    PacketReader m_packets{m_input, [this](unsigned stream) { return IsRead(*m_input->streams[stream]); },
                           [this](int stream) { return FindPlace(stream); }};
    AVStream *m_video = nullptr, *m_audio = nullptr; // both count at 90 kHz
    const AVProgram* m_programme = nullptr;          // theirs; program streams have none
    std::optional<int64_t> m_origin;
    std::deque<PacketPtr> m_earlySound;
};
} // namespace

HRESULT CreateTvDemultiplexer(IUnknown** out)
{
    return CreateFilter<TvDemultiplexer>(nullptr, IID_PPV_ARGS(out));
}
} // namespace Media
