#include "StreamsInStep.h"

#include <algorithm>
#include <limits>

namespace Media
{
namespace
{
constexpr size_t MostBytes = 32 << 20;
// Decoders and encoders hold something back. So many packets leave early, that a picture which stands for long comes
// out before its sound, and silence before its pictures.
constexpr size_t PacketsAhead = 24;
// Of a source that can't seek more may not be there yet.
constexpr REFERENCE_TIME MostLiveAhead = 50'000'000;
// Further apart no container has what belongs together.
constexpr REFERENCE_TIME FarApart = 100'000'000, FarApartLive = 20'000'000;
// A film's last picture stands until its end, if that is later by more.
constexpr REFERENCE_TIME LongEnd = 20'000'000;

// Others may have long gaps.
bool IsSteady(const AVStream& stream)
{
    return (IsFilm(stream) || stream.codecpar->codec_type == AVMEDIA_TYPE_AUDIO) && stream.discard != AVDISCARD_ALL &&
           stream.discard != TellsPart;
}
} // namespace

void StreamsInStep::Restart(REFERENCE_TIME position)
{
    m_streams.clear();
    m_ready.clear();
    m_bytes = 0;
    m_position = m_newest = position;
    m_end = 0;
    m_result = S_OK;
}

HRESULT StreamsInStep::Read(const AVFormatContext& file, PacketPtr* packet)
{
    for (;;)
    {
        Meet(file);
        if (!m_ready.empty())
        {
            *packet = std::move(m_ready.front());
            m_ready.pop_front();
            return S_OK;
        }
        Stream* const next = FindFurthestBehind();
        if (next && !next->waiting.empty())
        {
            *packet = Take(*next);
            return S_OK;
        }
        if (next && IsFull(file))
            LeaveBehind(*next, IsLive(file) ? FarApartLive : FarApart);
        else if (m_result == S_OK)
            ReadOn(file);
        else if (next)
            End(*next);
        else
            return m_result;
    }
}

REFERENCE_TIME StreamsInStep::Stream::GetPlace(size_t lead) const
{
    return left.size() < lead ? std::numeric_limits<REFERENCE_TIME>::min() : left[left.size() - lead];
}

// Some containers show new ones on the way.
void StreamsInStep::Meet(const AVFormatContext& file)
{
    while (m_streams.size() < file.nb_streams)
        m_streams.emplace_back(*file.streams[m_streams.size()]);
}

StreamsInStep::Stream* StreamsInStep::FindFurthestBehind()
{
    Stream* found = nullptr;
    REFERENCE_TIME earliest = 0;
    for (Stream& stream : m_streams)
    {
        REFERENCE_TIME place = stream.GetPlace(PacketsAhead);
        if (!stream.waiting.empty()) // it was left behind, and has come after all
            place = std::min(place, stream.waiting.front().place);
        const bool isWaitedFor = stream.description.discard != TellsTime || !stream.waiting.empty();
        if (stream.hasEnded || !IsSteady(stream.description) || !isWaitedFor || (found && place >= earliest))
            continue;
        found = &stream;
        earliest = place;
    }
    return found;
}

REFERENCE_TIME StreamsInStep::GetOldest() const
{
    REFERENCE_TIME oldest = m_newest;
    for (const Stream& stream : m_streams)
        if (!stream.waiting.empty())
            oldest = std::min(oldest, stream.waiting.front().place);
    return oldest;
}

bool StreamsInStep::IsFull(const AVFormatContext& file) const
{
    return m_bytes >= MostBytes || (IsLive(file) && m_newest - GetOldest() > MostLiveAhead);
}

void StreamsInStep::ReadOn(const AVFormatContext& file)
{
    Waiting next;
    m_result = m_reader(&next.packet, &next.place);
    if (m_result != S_OK)
        return;
    Meet(file);
    Stream& stream = m_streams[static_cast<size_t>(next.packet->stream_index)];
    if (!IsSteady(stream.description))
        m_ready.push_back(std::move(next.packet));
    else if (IsEmpty(*next.packet))
        stream.end = next.place;
    else
    {
        const AVPacket& packet = *next.packet;
        m_bytes += CountBytes(packet);
        m_newest = std::max(m_newest, next.place);
        const AVRational timeBase = stream.description.time_base;
        const REFERENCE_TIME length = IsFilm(stream.description) ? 0 : ToMediaTime(packet.duration, timeBase);
        m_end = std::max(m_end, next.place + length);
        if (packet.pts != AV_NOPTS_VALUE)
            stream.shown = std::max(stream.shown, ToMediaTime(packet.pts, timeBase));
        stream.waiting.push_back(std::move(next));
    }
}

PacketPtr StreamsInStep::Take(Stream& stream)
{
    Waiting next = std::move(stream.waiting.front());
    stream.waiting.pop_front();
    m_bytes -= CountBytes(*next.packet);
    stream.left.push_back(next.place);
    if (stream.left.size() > PacketsAhead)
        stream.left.pop_front();
    return std::move(next.packet);
}

// The next picture may be known already, though not enough of those behind it. Else half of what waits may go on. It is
// a pause if nothing of the stream can come for that time any more.
void StreamsInStep::LeaveBehind(Stream& stream, REFERENCE_TIME farApart)
{
    const REFERENCE_TIME oldest = GetOldest(), latest = stream.GetPlace(1);
    const REFERENCE_TIME until = latest > oldest ? latest : std::max(oldest + (m_newest - oldest) / 2, latest + 1);
    stream.left.assign(PacketsAhead, until);
    if (until <= latest || m_newest - until >= farApart)
        Tell(stream, until);
}

void StreamsInStep::End(Stream& stream)
{
    stream.hasEnded = true;
    if (FAILED(m_result))
        return;
    if (IsFilm(stream.description) && stream.shown != NoMediaTime)
    {
        const bool isOutlasted = m_end > stream.shown + LongEnd || stream.shown < m_position;
        const REFERENCE_TIME end = isOutlasted ? std::max(m_end, stream.end) : stream.end;
        if (end > stream.shown)
            Tell(stream, end);
    }
    Tell(stream, NoMediaTime);
}

void StreamsInStep::Tell(const Stream& stream, REFERENCE_TIME time)
{
    PacketPtr packet = NewPacket();
    packet->stream_index = stream.description.index;
    packet->pts = packet->dts = FromMediaTime(time, stream.description.time_base);
    m_ready.push_back(std::move(packet));
}
} // namespace Media
