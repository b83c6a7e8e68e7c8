#include "SteadyPackets.h"

#include "StreamsInStep.h"

#include <cstdlib>
#include <utility>

namespace Media
{
namespace
{
constexpr REFERENCE_TIME LargestShake = 400'000;        // a picture
constexpr REFERENCE_TIME LongestDamage = 20'000'000;    // some groups of pictures: often only their first has a time
constexpr REFERENCE_TIME LeastPause = 2'000'000;        // less may be pictures that are missing
constexpr int FoundOnCourse = 2;                        // one alone may be damaged itself
constexpr size_t MostAhead = 2000, MostLiveAhead = 300; // some seconds: the stream may have gone

// In the order of the file: pictures are shown in another one.
int64_t GetTime(const AVPacket& packet)
{
    return packet.dts == AV_NOPTS_VALUE ? packet.pts : packet.dts;
}

bool IsOff(const AVStream& stream, int64_t time, int64_t due)
{
    return std::abs(time - due) > FromMediaTime(LargestShake, stream.time_base);
}
} // namespace

HRESULT SteadyPackets::Read(const AVFormatContext& file, PacketPtr* packet)
{
    m_mostAhead = IsLive(file) ? MostLiveAhead : MostAhead;
    if (m_ahead.empty() && !ReadAhead())
        return std::exchange(m_end, S_OK); // the reader may have more later
    *packet = std::move(m_ahead.front());
    m_ahead.pop_front();
    const AVStream& stream = *file.streams[(*packet)->stream_index];
    const AVMediaType kind = stream.codecpar->codec_type;
    // Of a stream that nobody reads, there may come nothing more that could show the way.
    if (stream.discard < TellsTime && file.iformat->flags & AVFMT_TS_DISCONT &&
        (kind == AVMEDIA_TYPE_VIDEO || kind == AVMEDIA_TYPE_AUDIO) && (*packet)->duration > 0)
        Mend(stream, **packet);
    return S_OK;
}

void SteadyPackets::Restart()
{
    m_ahead.clear();
    m_courses.clear();
    m_end = S_OK;
}

bool SteadyPackets::ReadAhead()
{
    if (m_end != S_OK || m_ahead.size() >= m_mostAhead)
        return false;
    PacketPtr packet = NewPacket();
    m_end = m_reader(packet.get());
    if (m_end == S_OK)
        m_ahead.push_back(std::move(packet));
    return m_end == S_OK;
}

// By the packet behind it.
int64_t SteadyPackets::GetFirstDue(const AVPacket& packet)
{
    for (size_t i = 0; i < m_ahead.size() || ReadAhead(); ++i)
        if (m_ahead[i]->stream_index == packet.stream_index && GetTime(*m_ahead[i]) != AV_NOPTS_VALUE)
            return GetTime(*m_ahead[i]) - packet.duration;
    return GetTime(packet);
}

// Whether the packet's time is off the stream's course, and those behind it are soon on that course again. A stream
// that stays off is at a pause, or counts anew. behind: the place from which on its later packets are found.
bool SteadyPackets::StraysBriefly(const AVStream& stream, const AVPacket& packet, int64_t due, size_t behind)
{
    const int64_t last = due + FromMediaTime(LongestDamage, stream.time_base);
    int64_t time = GetTime(packet);
    if (!IsOff(stream, time, due))
        return false;
    const bool isEarly = time <= due - packet.duration;
    bool goesBack = isEarly;
    int found = 0;
    for (due += packet.duration; due <= last && found < FoundOnCourse; ++behind)
    {
        if (behind == m_ahead.size() && !ReadAhead())
            return goesBack && found > 0 && m_end != S_OK;
        const AVPacket& later = *m_ahead[behind];
        if (later.stream_index != stream.index)
            continue;
        if (GetTime(later) != AV_NOPTS_VALUE)
        {
            goesBack |= GetTime(later) <= std::exchange(time, GetTime(later));
            found += !IsOff(stream, time, due) || (isEarly && time > due); // there may be a pause
        }
        due += later.duration;
    }
    return goesBack && found == FoundOnCourse;
}

void SteadyPackets::Mend(const AVStream& stream, AVPacket& packet)
{
    const auto index = static_cast<size_t>(stream.index);
    if (index >= m_courses.size())
        m_courses.resize(index + 1);
    Course& course = m_courses[index];
    const int64_t time = GetTime(packet);
    if (time != AV_NOPTS_VALUE)
    {
        if (course.due == AV_NOPTS_VALUE)
            course.due = GetFirstDue(packet);
        if (StraysBriefly(stream, packet, course.due, 0))
        {
            packet.pts = packet.pts == time ? course.due : packet.pts;
            packet.dts = course.due;
        }
        course.due = GetTime(packet);
        if (packet.pts != AV_NOPTS_VALUE && packet.pts != packet.dts)
            MendShownTime(stream, packet, course);
    }
    if (course.due != AV_NOPTS_VALUE)
        course.due += packet.duration;
}

// In MPEG-2, a picture that waits for others is shown when the next such one is decoded.
void SteadyPackets::MendShownTime(const AVStream& stream, AVPacket& packet, Course& course)
{
    const AVCodecID codec = stream.codecpar->codec_id;
    const bool isMpeg = codec == AV_CODEC_ID_MPEG1VIDEO || codec == AV_CODEC_ID_MPEG2VIDEO;
    const bool isUsual = isMpeg && course.shown != AV_NOPTS_VALUE && !IsOff(stream, course.shown, packet.dts);
    int64_t due = packet.dts + packet.duration;
    for (size_t i = 0; isUsual && (i < m_ahead.size() || ReadAhead()); ++i)
    {
        const AVPacket& later = *m_ahead[i];
        if (later.stream_index != stream.index)
            continue;
        if (later.pts != later.dts && later.dts != AV_NOPTS_VALUE)
        {
            const bool isBehindPause = std::abs(later.dts - due) > FromMediaTime(LeastPause, stream.time_base);
            const int64_t shown = isBehindPause || StraysBriefly(stream, later, due, i + 1) ? due : later.dts;
            if (IsOff(stream, packet.pts, shown))
                packet.pts = shown;
            break;
        }
        due += later.duration;
    }
    course.shown = packet.pts;
}
} // namespace Media
