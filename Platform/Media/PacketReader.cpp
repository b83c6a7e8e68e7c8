#include "PacketReader.h"

#include "SoundTimes.h"

#include <algorithm>
#include <ranges>
#include <span>

extern "C"
{
#include <libavutil/intreadwrite.h>
}

namespace Media
{
namespace
{
constexpr REFERENCE_TIME Second = 10'000'000;
// Pictures and sound that pause for longer are looked at closely. Recordings always miss something.
constexpr REFERENCE_TIME LongGap = 2 * Second, LongRecordedGap = 10 * Second;
// How far to read on for that: further than containers keep packets together under one time.
constexpr REFERENCE_TIME FarAhead = 10 * Second;
constexpr size_t MostBytesAhead = 32 << 20;
// A new part begins; less may be the way back from a damaged time.
constexpr REFERENCE_TIME LongStepBack = 4 * Second;
// No picture waits for more that are shown before it. Muxers write pictures before their sound, but no more than so
// many.
constexpr int MostReordered = 16, MostEarly = 100;
// A pause of all streams that is longer comes from a wrong clock.
constexpr REFERENCE_TIME LongestPause = 3600 * Second;
constexpr REFERENCE_TIME Century = 100LL * 366 * 86400 * Second;

// The decoder of WMA drops its first two frames, and what follows keeps its time. So does that of Opus with what the
// header tells, and the reader of Matroska counts that in. Beside pictures it stays: players count from there. In the
// stream's ticks.
int64_t GetUnsignalledDelay(const AVFormatContext& file, const AVStream& stream)
{
    const AVCodecID codec = stream.codecpar->codec_id;
    const int rate = stream.codecpar->sample_rate;
    if (std::ranges::any_of(std::span(file.streams, file.nb_streams), [](const AVStream* s) { return IsFilm(*s); }))
        return 0;
    if (codec == AV_CODEC_ID_OPUS && !StartsBehindEncoderDelay && rate > 0 &&
        av_match_name("matroska", file.iformat->name))
        return av_rescale_q(stream.codecpar->initial_padding, {1, rate}, stream.time_base);
    if ((codec != AV_CODEC_ID_WMAV1 && codec != AV_CODEC_ID_WMAV2) || rate <= 0)
        return 0;
    const int frame = rate <= 16000 ? 512 : rate <= (codec == AV_CODEC_ID_WMAV1 ? 32000 : 22050) ? 1024 : 2048;
    return av_rescale_q_rnd(2 * frame, {1, rate}, stream.time_base, AV_ROUND_DOWN);
}

// Of a stream's first packet. For Matroska the library guesses it, and errs where the first picture stands for long;
// but it remembers those that it has read.
int64_t GetStart(const AVFormatContext& file, AVStream& stream)
{
    const AVIndexEntry* const first =
        av_match_name("matroska", file.iformat->name) ? avformat_index_get_entry(&stream, 0) : nullptr;
    return first && stream.start_time != AV_NOPTS_VALUE ? std::min(first->timestamp, stream.start_time)
                                                        : stream.start_time;
}

// Whether pictures may come in another order than they are shown.
bool IsReordered(AVCodecID id)
{
    const AVCodecDescriptor* const codec = avcodec_descriptor_get(id);
    return codec && codec->props & AV_CODEC_PROP_REORDER;
}

// Of an MP4 file, which tells when the stream ends.
bool IsLast(AVStream& stream, const AVPacket& packet)
{
    const int count = avformat_index_get_entries_count(&stream);
    return count > 0 && stream.duration > 0 && stream.start_time != AV_NOPTS_VALUE && packet.dts != AV_NOPTS_VALUE &&
           avformat_index_get_entry(&stream, count - 1)->timestamp == packet.dts;
}

// The clocks of recordings run over after a day. The library guesses for each stream alone whether that has happened,
// and errs where a part counts from an earlier time. What really runs over looks like a new part.
int64_t UndoOverflow(int64_t time, const AVStream& stream)
{
    const int64_t earliest = FromMediaTime(-LongestPause, stream.time_base);
    const uint64_t most = ~uint64_t{0} >> (64 - stream.pts_wrap_bits);
    return static_cast<int64_t>(static_cast<uint64_t>(time - earliest) & most) + earliest;
}

// Of recordings: whether a stream goes on with a packet that is so much later than it was due.
bool GoesOn(REFERENCE_TIME late)
{
    return late >= -Second / 2 && late <= LongRecordedGap;
}

// MP4 files tell where the sound ends in its last packet. The library doesn't cut the silence behind it from AAC; newer
// versions do, for all codecs, but also cut sound that begins late, for they take its length for its end.
void CutPadding(const AVStream& stream, AVPacket& packet)
{
    const AVCodecParameters& sound = *stream.codecpar;
    if (sound.codec_type != AVMEDIA_TYPE_AUDIO || sound.sample_rate <= 0)
        return;
    const auto countSamples = [&](int64_t time) {
        return av_rescale_q(time, stream.time_base, {1, sound.sample_rate});
    };
    const int64_t length = std::max<int64_t>(sound.frame_size, countSamples(packet.duration));
    const int64_t left = countSamples(stream.start_time + stream.duration - packet.pts);
    if (left <= 0)
        return;
    const auto padding = static_cast<uint32_t>(std::max<int64_t>(0, length - left));
    const uint8_t* const cuts = av_packet_get_side_data(&packet, AV_PKT_DATA_SKIP_SAMPLES, nullptr);
    if ((sound.codec_id == AV_CODEC_ID_AAC && padding) ||
        (stream.start_time > 0 && cuts && AV_RL32(cuts + 4) > padding))
        CutSamples(packet, cuts ? AV_RL32(cuts) : 0, padding);
}
} // namespace

void PacketReader::Open()
{
    m_start = 0;
    m_startBase = MediaTimeBase;
    bool found = false;
    for (unsigned i = 0; i < m_input->nb_streams; ++i)
    {
        AVStream& stream = *m_input->streams[i];
        if (stream.start_time == AV_NOPTS_VALUE ||
            (!IsFilm(stream) && stream.codecpar->codec_type != AVMEDIA_TYPE_AUDIO))
            continue;
        const int64_t start =
            av_sat_add64(GetStart(*m_input.Context(), stream), GetUnsignalledDelay(*m_input.Context(), stream));
        if (!found || av_compare_ts(start, stream.time_base, m_start, m_startBase) < 0)
        {
            m_start = start;
            m_startBase = stream.time_base;
        }
        found = true;
    }
    const bool isTold = m_input->duration > 0 && m_input->duration_estimation_method != AVFMT_DURATION_FROM_BITRATE;
    m_length = isTold ? ToMediaTime(m_input->duration, AV_TIME_BASE_Q) : 0;
    m_isCountedAnew = m_input->iformat->flags & AVFMT_TS_DISCONT;
    Restart(0);
}

// Where recordings were put together, each stream pauses for a moment of its own. So that all stay in step, whoever
// reads only some of a programme sees how the others go on.
void PacketReader::SkipUnread()
{
    const auto getProgramme = [&](unsigned i) { return av_find_program_from_stream(m_input.Context(), nullptr, i); };
    const bool mayHaveParts = m_isCountedAnew && !IsLive(*m_input.Context());
    m_askedStreams = m_input->nb_streams;
    const auto all = std::views::iota(0U, m_askedStreams);
    for (const unsigned i : all)
    {
        const auto isBeside = [&](unsigned other) { return m_isRead(other) && getProgramme(other) == getProgramme(i); };
        const bool tellsPart = mayHaveParts && IsSteady(static_cast<int>(i)) && std::ranges::any_of(all, isBeside);
        m_input->streams[i]->discard = m_isRead(i) ? AVDISCARD_DEFAULT : tellsPart ? TellsPart : AVDISCARD_ALL;
    }
}

// Some containers show new streams on the way. Nothing may wait for those that nobody wants. But where a broadcast
// moves to other streams, they alone tell how time goes on.
HRESULT PacketReader::ReadFile(AVPacket* packet)
{
    const HRESULT hr = m_input.Read(packet);
    for (; m_askedStreams < m_input->nb_streams; ++m_askedStreams)
    {
        if (!m_isRead(m_askedStreams))
            m_input->streams[m_askedStreams]->discard = IsLive(*m_input.Context()) ? TellsTime : AVDISCARD_ALL;
    }
    if (hr != S_OK)
        return hr;
    if (const std::optional<int> place = m_findPlace(packet->stream_index))
    {
        packet->stream_index = *place;
        return S_OK;
    }
    av_packet_unref(packet);
    return ReadFile(packet);
}

void PacketReader::Restart(REFERENCE_TIME position)
{
    m_position = m_latest = position;
    m_nextTime = NoMediaTime;
    m_error = m_leap = 0;
    m_streams.assign(m_input->nb_streams, {});
    m_ahead.clear();
    m_bytesAhead = 0;
    m_steady.Restart();
    m_streamsInStep.Restart(position);
}

int64_t PacketReader::ToFileTime(REFERENCE_TIME time, AVRational timeBase) const
{
    return av_sat_add64(av_rescale_q(time, MediaTimeBase, timeBase), av_rescale_q(m_start, m_startBase, timeBase));
}

HRESULT PacketReader::ReadNext(PacketPtr* packet, REFERENCE_TIME* place)
{
    for (;;)
    {
        if (m_ahead.empty())
        {
            const HRESULT hr = ReadAhead();
            if (hr != S_OK)
                return hr;
        }
        FindOrder();
        if (BringPart())
            continue;
        *packet = std::move(m_ahead.front());
        m_ahead.pop_front();
        m_bytesAhead -= CountBytes(**packet);
        if (!Mend(**packet) || m_input->streams[(*packet)->stream_index]->discard == TellsPart)
            continue;
        const REFERENCE_TIME time = GetTime(**packet);
        *place = time == NoMediaTime ? m_latest : time;
        return S_OK;
    }
}

HRESULT PacketReader::ReadAhead()
{
    PacketPtr packet;
    const HRESULT hr = m_steady.Read(*m_input.Context(), &packet);
    if (hr != S_OK)
        return hr;
    AVStream& stream = *m_input->streams[packet->stream_index];
    const bool isLast = av_match_name("mov", m_input->iformat->name) && IsLast(stream, *packet);
    const bool isCoded = stream.codecpar->codec_id != AV_CODEC_ID_RAWVIDEO;
    if (isLast)
        CutPadding(stream, *packet);
    const AVRational timeBase = m_input->streams[packet->stream_index]->time_base;
    const int64_t start = av_rescale_q(m_start, m_startBase, timeBase);
    if (m_nextTime != NoMediaTime && packet->pts != AV_NOPTS_VALUE)
        m_error = packet->pts - start - FromMediaTime(std::exchange(m_nextTime, NoMediaTime), timeBase);
    for (int64_t* const time : {&packet->pts, &packet->dts})
    {
        if (*time == AV_NOPTS_VALUE)
            continue;
        const REFERENCE_TIME told = ToMediaTime(*time, timeBase);
        *time = told == NoMediaTime || std::abs(told) > Century ? AV_NOPTS_VALUE : *time - start - m_error;
        if (m_isCountedAnew && *time != AV_NOPTS_VALUE)
            *time = UndoOverflow(*time, stream);
    }
    if (LacksOrder(*packet))
        packet->dts = packet->pts;
    m_bytesAhead += CountBytes(*packet);
    m_ahead.push_back(std::move(packet));
    if (isLast && isCoded && stream.codecpar->codec_type == AVMEDIA_TYPE_VIDEO) // the last picture may stand for long
    {
        PacketPtr& end = m_ahead.emplace_back(NewPacket());
        end->stream_index = stream.index;
        end->pts = end->dts = stream.start_time + stream.duration - start - m_error;
    }
    return S_OK;
}

// Matroska only tells when pictures are shown. What the library guesses of their order goes back and forth in a
// slideshow.
bool PacketReader::LacksOrder(const AVPacket& packet) const
{
    return IsReordered(m_input->streams[packet.stream_index]->codecpar->codec_id) &&
           av_match_name("matroska", m_input->iformat->name);
}

// Then a picture's place is the time of the earliest that is still to come.
void PacketReader::FindOrder()
{
    AVPacket& packet = *m_ahead.front();
    if (packet.pts == AV_NOPTS_VALUE || !LacksOrder(packet) ||
        m_input->streams[packet.stream_index]->discard == AVDISCARD_ALL)
        return;
    size_t i = 0;
    for (int later = 0; later < MostReordered;)
    {
        if (++i == m_ahead.size() && (m_bytesAhead >= MostBytesAhead || ReadAhead() != S_OK))
            return;
        if (m_ahead[i]->stream_index != packet.stream_index || m_ahead[i]->pts == AV_NOPTS_VALUE)
            continue;
        packet.dts = std::min(packet.dts, m_ahead[i]->pts);
        ++later;
    }
}

// In the order of the file, where that is known: pictures are shown in another one.
REFERENCE_TIME PacketReader::GetTime(const AVPacket& packet) const
{
    const AVStream& stream = *m_input->streams[packet.stream_index];
    const bool isInOrder = stream.codecpar->video_delay == 0 && !IsReordered(stream.codecpar->codec_id);
    return ToMediaTime(packet.dts == AV_NOPTS_VALUE && isInOrder ? packet.pts : packet.dts, stream.time_base);
}

// Others have long gaps.
bool PacketReader::IsSteady(int stream) const
{
    const AVMediaType kind = m_input->streams[stream]->codecpar->codec_type;
    return kind == AVMEDIA_TYPE_VIDEO || kind == AVMEDIA_TYPE_AUDIO;
}

// Subtitles, and what a stream begins with or comes back with, don't tell by themselves to which part they belong.
bool PacketReader::IsStray(const AVPacket& packet) const
{
    const auto index = static_cast<size_t>(packet.stream_index);
    if (!IsSteady(packet.stream_index) || index >= m_streams.size() || m_streams[index].last == NoMediaTime)
        return true;
    const Stream& stream = m_streams[index];
    const REFERENCE_TIME told = GetTime(packet), due = stream.GetDue();
    return told != NoMediaTime && due < m_latest - Second && std::abs(told + stream.leap - due) > Second / 2;
}

// Of the streams that go on here, the one that counts most like a packet; null: none does.
const PacketReader::Stream* PacketReader::FindClock(REFERENCE_TIME told) const
{
    const Stream* clock = nullptr;
    REFERENCE_TIME latest = NoMediaTime; // behind a seek m_latest may lie further on
    for (size_t i = 0; i < m_streams.size(); ++i)
        latest = IsSteady(static_cast<int>(i)) ? std::max(latest, m_streams[i].last) : latest;
    const auto getDistance = [told](const Stream& stream) { return std::abs(told + stream.leap - stream.last); };
    for (size_t i = 0; i < m_streams.size(); ++i)
    {
        const Stream& stream = m_streams[i];
        const AVStream& description = *m_input->streams[i];
        if (IsSteady(static_cast<int>(i)) && stream.last != NoMediaTime && stream.last >= latest - LongGap &&
            description.discard != TellsTime && (!clock || getDistance(stream) < getDistance(*clock)))
            clock = &stream;
    }
    return clock;
}

// A part may begin with strays. Brings what tells where the part goes on in front of them. False: they are in place.
bool PacketReader::BringPart()
{
    const AVPacket& packet = *m_ahead.front();
    const REFERENCE_TIME told = GetTime(packet);
    const Stream* const clock = m_isCountedAnew && told != NoMediaTime && IsStray(packet) ? FindClock(told) : nullptr;
    if (!clock)
        return false;
    const REFERENCE_TIME distance = told + clock->leap - clock->last;
    if (GoesOn(distance))
        return false;
    for (size_t i = 1; i < MostEarly; ++i)
    {
        if (i == m_ahead.size() && (m_bytesAhead >= MostBytesAhead || ReadAhead() != S_OK))
            return false;
        const AVPacket& next = *m_ahead[i];
        const REFERENCE_TIME time = GetTime(next);
        if (time == NoMediaTime || std::abs(told - time) >= std::abs(distance) || IsStray(next))
            continue;
        const Stream& stream = m_streams[static_cast<size_t>(next.stream_index)];
        if (GoesOn(time + stream.leap - stream.last))
            continue;
        const auto own = static_cast<size_t>(packet.stream_index);
        if (own < m_streams.size() && IsSteady(packet.stream_index) &&
            stream.GetDue() + told - time + Second / 2 < m_streams[own].GetDue())
            return false; // it would step back then: it outlasted the others, and the part begins with it
        std::stable_partition(m_ahead.begin(), m_ahead.begin() + static_cast<std::ptrdiff_t>(i) + 1,
                              [this](const PacketPtr& ahead) { return !IsStray(*ahead); });
        return true;
    }
    return false;
}

// A stray goes where the others are.
void PacketReader::JoinPart(Stream& stream, REFERENCE_TIME told, bool isSteady)
{
    const Stream* const clock = FindClock(told);
    if (!clock)
        return;
    stream.leap = clock->leap;
    if (isSteady)
        return;
    // Nothing else shows that a subtitle's time is damaged, and no file takes one that goes back.
    REFERENCE_TIME time = told + stream.leap;
    if (std::abs(time - clock->last) > LongRecordedGap)
        time = clock->last;
    stream.end = std::max(stream.end, time);
    stream.leap = stream.end - told;
}

// By what the file tells of its length, unless it is longer.
bool PacketReader::IsBehindAll(REFERENCE_TIME time) const
{
    return m_length && !m_isCountedAnew && time > std::max(m_length, m_latest) + LongGap;
}

REFERENCE_TIME PacketReader::GetLongGap() const
{
    return m_isCountedAnew ? LongRecordedGap : LongGap;
}

// Whether a stream that is told to go on much later really does: the others get there, too, and it doesn't turn back.
// Reads ahead for that, so nobody asks without need.
bool PacketReader::ConfirmPause(const AVPacket& packet, REFERENCE_TIME time)
{
    if (IsBehindAll(time) || time > m_latest + LongestPause)
        return false;
    // The others have got there.
    for (size_t i = 0; i < m_streams.size(); ++i)
    {
        if (static_cast<int>(i) != packet.stream_index && m_streams[i].last != NoMediaTime &&
            m_streams[i].last >= time - Second)
            return true;
    }
    if (m_isCountedAnew)
        return false;
    // Or they follow, unless they have ended, and the stream doesn't turn back.
    bool isFollowed = false, isLeft = false;
    int later = 0;
    size_t bytes = 0;
    for (size_t i = 0; bytes < MostBytesAhead && (i < m_ahead.size() || ReadAhead() == S_OK); ++i)
    {
        const AVPacket& next = *m_ahead[i];
        const REFERENCE_TIME nextTime = GetTime(next);
        bytes += CountBytes(next);
        if (!IsSteady(next.stream_index) || nextTime == NoMediaTime)
            continue;
        if (next.stream_index != packet.stream_index)
        {
            isFollowed |= nextTime >= time - LongGap;
            isLeft |= later >= MostEarly;
        }
        else if (nextTime < time - Second)
            return false;
        else if (++later > MostEarly && nextTime > time + FarAhead)
            break;
    }
    return isFollowed || !isLeft;
}

// Of one that tells that it waits for long. In a film's order those with later times follow soon, else its time was
// damaged. Where they are of another part, it still belongs to this one.
int64_t PacketReader::FindShownTime(const AVPacket& picture)
{
    const AVRational timeBase = m_input->streams[picture.stream_index]->time_base;
    REFERENCE_TIME others = NoMediaTime;
    int64_t due = picture.dts + picture.duration;
    int later = 0;
    for (size_t i = 0; later < MostReordered; ++i)
    {
        if (i == m_ahead.size() && (m_bytesAhead >= MostBytesAhead || ReadAhead() != S_OK))
            return picture.pts;
        const AVPacket& next = *m_ahead[i];
        if (next.stream_index != picture.stream_index)
            others = IsSteady(next.stream_index) ? std::max(others, GetTime(next)) : others;
        else if (next.dts != AV_NOPTS_VALUE)
        {
            const bool isNewPart = m_isCountedAnew && others < ToMediaTime(next.dts, timeBase) - Second;
            if (next.dts >= picture.pts || (isNewPart && next.dts > due + FromMediaTime(LongRecordedGap, timeBase)))
                return isNewPart ? picture.pts - (next.dts - due) : picture.pts;
            due = next.dts + next.duration;
            ++later;
        }
    }
    return AV_NOPTS_VALUE;
}

// Of the times behind a loss of reception in which the position lies: all who read the film begin there.
REFERENCE_TIME PacketReader::FindEarliest(REFERENCE_TIME told)
{
    for (size_t i = 0; i < MostEarly && (i < m_ahead.size() || ReadAhead() == S_OK); ++i)
        if (const REFERENCE_TIME time = GetTime(*m_ahead[i]); IsSteady(m_ahead[i]->stream_index) && time > m_position)
            told = std::min(told, time);
    return told;
}

// Times never go back within a part. The first stream that comes to another part tells where it goes on,
// the others follow, so that they stay together. They may still have something of the part before.
void PacketReader::FindPart(Stream& stream, REFERENCE_TIME told, REFERENCE_TIME due)
{
    if (m_latest > due + LongRecordedGap) // it paused before
        due = m_latest;
    if (m_position > 0 && due == m_position)
        told = FindEarliest(told);
    const auto fits = [&](REFERENCE_TIME leap) { return GoesOn(told + leap - due); };
    if (!fits(m_leap) && !fits(stream.leapBefore))
        m_leap = due - told;
    stream.leapBefore = std::exchange(stream.leap, fits(m_leap) ? m_leap : stream.leapBefore);
}

// Tells a stream that goes on or pauses from one that comes to another part, and from a damaged time. Afterwards its
// leap is that of the packet.
void PacketReader::FindLeap(const AVPacket& packet, Stream& stream, REFERENCE_TIME told)
{
    const REFERENCE_TIME longStepBack = m_isCountedAnew ? Second / 2 : LongStepBack;
    REFERENCE_TIME due = stream.GetDue();
    if (stream.last == NoMediaTime || m_isCountedAnew) // what was lost before the position stays in front of it
        due = std::max(due, std::min(told + stream.leap, m_position));
    // Another programme may have a clock of its own: it only tells how time goes on.
    if (m_input->streams[packet.stream_index]->discard == TellsTime && std::abs(told + stream.leap - due) > Second)
        stream.leap = due - told;
    // The damage is over when the file's own times fit again.
    if (!m_isCountedAnew && std::abs(told - due) < std::min(std::abs(told + stream.leap - due), LongGap))
        stream.leap = 0;
    const REFERENCE_TIME time = told + stream.leap;
    const bool stepsBack = stream.last != NoMediaTime && time < stream.last - longStepBack;
    if (!stepsBack && (time <= std::max(due, stream.end) + GetLongGap() || ConfirmPause(packet, time)))
        return; // it goes on
    if (stepsBack || m_isCountedAnew)
        FindPart(stream, told, due);
    else
        stream.leap = due - told;
}

void PacketReader::Remember(Stream& stream, REFERENCE_TIME time, REFERENCE_TIME length)
{
    length = std::max<REFERENCE_TIME>(0, length);
    stream.last = time;
    stream.length = std::min(length, GetLongGap());
    stream.end = time + std::min(length, LongestPause);
    m_latest = std::max(m_latest, time);
}

// False: the packet has no place in the film.
bool PacketReader::Mend(AVPacket& packet)
{
    const auto index = static_cast<size_t>(packet.stream_index);
    if (index >= m_streams.size()) // it appears on the way, where the others are
        m_streams.resize(index + 1, {.last = m_latest});
    Stream& stream = m_streams[index];
    const AVRational timeBase = m_input->streams[index]->time_base;
    if (IsEmpty(packet))
        return !stream.leap && ToMediaTime(packet.pts, timeBase) <= m_latest + LongestPause;
    if (const REFERENCE_TIME told = GetTime(packet); m_isCountedAnew && told != NoMediaTime && IsStray(packet))
        JoinPart(stream, told, IsSteady(packet.stream_index));
    const bool isSound = m_input->streams[index]->codecpar->codec_type == AVMEDIA_TYPE_AUDIO;
    if (isSound && ToMediaTime(packet.duration, timeBase) > LongGap) // with the pause behind it
        packet.duration = 0;
    if (const REFERENCE_TIME told = GetTime(packet); IsSteady(packet.stream_index) && told != NoMediaTime)
    {
        FindLeap(packet, stream, told);
        const REFERENCE_TIME time = told + stream.leap;
        if (IsBehindAll(time + ToMediaTime(packet.duration, timeBase)))
            packet.duration = 0;
        Remember(stream, time, ToMediaTime(packet.duration, timeBase));
    }
    if (packet.pts != AV_NOPTS_VALUE && packet.dts != AV_NOPTS_VALUE)
    {
        const REFERENCE_TIME wait = ToMediaTime(packet.pts, timeBase) - ToMediaTime(packet.dts, timeBase);
        if (wait > LongGap)
            packet.pts = wait > LongestPause ? AV_NOPTS_VALUE : FindShownTime(packet);
    }
    const int64_t leap = FromMediaTime(stream.leap, timeBase);
    for (int64_t* const time : {&packet.pts, &packet.dts})
    {
        if (*time == AV_NOPTS_VALUE)
            continue;
        *time += leap;
        if (IsBehindAll(ToMediaTime(*time, timeBase)))
            *time = AV_NOPTS_VALUE;
    }
    // Pictures and sound without a time follow those before them.
    return IsSteady(packet.stream_index) || GetTime(packet) != NoMediaTime;
}
} // namespace Media
