#include "MediaFile.h"

#include "LateTracks.h"
#include "MeantRates.h"
#include "SubtitleText.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <numeric>
#include <ranges>
#include <span>

namespace Media
{
namespace
{
// What lies before the point asked for, so that decoders which look back start well.
constexpr REFERENCE_TIME SeekMargin = 2000000;
// Subtitles that show for longer aren't looked for.
constexpr REFERENCE_TIME LongestSubtitle = 600'000'000;
// Of reception. Where a clock leaps further, recordings were put together.
constexpr REFERENCE_TIME LongestLoss = 3'000'000'000;

// Decoders of Opus drop as much after each seek as at the beginning. A packet of WMA may begin with the end of a frame,
// which is lost without the packet before it, and what follows is told too early.
REFERENCE_TIME GetPreroll(const AVCodecParameters& sound)
{
    switch (sound.codec_id)
    {
    case AV_CODEC_ID_OPUS:
        return sound.sample_rate > 0 ? ToMediaTime(sound.initial_padding, {1, sound.sample_rate}) : 0;
    case AV_CODEC_ID_WMAV1:
    case AV_CODEC_ID_WMAV2: {
        constexpr REFERENCE_TIME LongestPacket = 20'000'000;
        const REFERENCE_TIME packet =
            sound.bit_rate > 0 ? av_rescale(8LL * sound.block_align, MediaTimeBase.den, sound.bit_rate) : LongestPacket;
        return 2 * std::clamp<REFERENCE_TIME>(packet, 0, LongestPacket);
    }
    default:
        return 0;
    }
}

// The reader of Ogg doesn't know how long packets of FLAC are, so near the end it tells those of a page too late.
constexpr REFERENCE_TIME OggFlacPreroll = 50'000'000;

REFERENCE_TIME GetLongestPreroll(const Input& input)
{
    REFERENCE_TIME longest = 0;
    for (unsigned i = 0; i < input->nb_streams; ++i)
    {
        const AVCodecParameters& stream = *input->streams[i]->codecpar;
        const bool isOggFlac = stream.codec_id == AV_CODEC_ID_FLAC && av_match_name("ogg", input->iformat->name);
        longest = std::max(longest, isOggFlac ? OggFlacPreroll : GetPreroll(stream));
    }
    return longest;
}

// Songs that were put one behind the other count anew, each from pages that are marked as its first.
bool HasSeveralSongs(IByteReader* ogg)
{
    constexpr ULONG HeadSize = 27, MostParts = 255;
    constexpr BYTE IsFirst = 2;
    std::array<BYTE, HeadSize + MostParts> page;
    ULONG read = 0;
    bool hasBegun = false;
    for (LONGLONG position = 0; SUCCEEDED(ogg->ReadAt(position, page.data(), page.size(), &read)) && read > HeadSize;)
    {
        const auto* const parts = &page[HeadSize];
        const bool isFirst = page[5] & IsFirst;
        if (std::memcmp(page.data(), "OggS", 4) != 0 || (isFirst && hasBegun)) // of junk nobody knows
            return true;
        hasBegun = !isFirst;
        position += std::accumulate(parts, parts + page[26], LONGLONG{HeadSize} + page[26]);
    }
    return false;
}

// They count as the file does, in which the film may begin at another time than 0. What begins with the file begins
// with the film. Where all would be over by then, they were written for the film.
void MoveChapters(REFERENCE_TIME start, std::vector<ChapterFacts>& chapters)
{
    const auto isOver = [&](const ChapterFacts& chapter) { return chapter.start < start && chapter.end <= start; };
    if (std::ranges::all_of(chapters, isOver))
        return;
    std::erase_if(chapters, isOver);
    for (ChapterFacts& chapter : chapters)
    {
        chapter.start = chapter.start <= 0 ? 0 : std::max<REFERENCE_TIME>(0, chapter.start - start);
        chapter.end -= start;
    }
}
} // namespace

HRESULT MediaFile::Open(IByteReader* bytes, REFCLSID component)
{
    Close();
    m_reader = bytes;
    m_component = component;
    m_isPart = m_hasPicture = false;
    m_skipTo = 0;
    const std::optional<FileIdentity> identity = IdentifyFile(bytes);
    m_file = identity ? FindKnownFile(*identity) : nullptr;
    if (m_file)
    {
        if (av_match_list(m_file->reader.c_str(), GetReaders(component).c_str(), ',') <= 0)
            return HResultFromAv(AVERROR(EINVAL));
        m_input = m_file->TakeUnread(bytes);
        if (m_input.Context())
            Begin();
    }
    else
    {
        const HRESULT hr = OpenInput();
        if (FAILED(hr))
            return hr;
        FindMeantRates(m_input, m_reader, m_component);
        DescribeLateSound(m_input, m_reader, m_component);
        m_file = std::make_shared<KnownFile>(m_input, m_packets.ToFileTime(0, MediaTimeBase));
        if (identity && m_input.CanChangeReader())
            RememberFile(*identity, m_file);
    }
    m_facts = m_file->facts;
    m_facts.pictures.clear(); // large, and nothing is played of them
    MoveChapters(m_file->start, m_facts.chapters);
    return S_OK;
}

void MediaFile::Close()
{
    if (m_isUnread && m_file)
        m_file->KeepUnread(std::move(m_input));
    m_isUnread = false;
    m_texts.clear();
    m_held.clear();
    m_input.Close();
    m_file.reset();
    m_reader.Release();
}

HRESULT MediaFile::OpenInput()
{
    HRESULT hr = m_input.Open(m_reader, m_component);
    if (SUCCEEDED(hr) && (!m_file || m_input->nb_streams < m_file->streams.size()))
        hr = FindLateTracks(m_input, m_reader);
    if (SUCCEEDED(hr))
        Begin();
    else
        m_input.Close();
    return hr;
}

void MediaFile::Begin()
{
    m_packets.Open();
    m_isAtStart = m_isUnread = true;
}

void MediaFile::Interrupt(bool on)
{
    if (const CComPtr<IByteReader> reader = m_reader)
        reader->SetInterrupted(on);
}

REFERENCE_TIME MediaFile::GetDuration() const
{
    REFERENCE_TIME duration = m_facts.duration;
    for (const StreamFacts& stream : m_facts.streams)
    {
        if (stream.kind == StreamKind::Video || stream.kind == StreamKind::Audio)
            duration = std::max(duration, stream.duration);
    }
    return duration;
}

HRESULT MediaFile::Read(unsigned* stream, MediaUnit* unit)
{
    if (!m_input.Context())
    {
        const HRESULT hr = OpenInput();
        if (FAILED(hr))
            return hr;
    }
    if (std::exchange(m_isUnread, false))
        m_packets.SkipUnread();
    for (Text& text : m_texts)
    {
        if (text.unit)
        {
            *stream = text.stream;
            *unit = std::move(text.unit);
            return S_OK;
        }
    }
    for (PacketPtr packet;;)
    {
        if (!m_held.empty())
        {
            packet = std::move(m_held.front());
            m_held.pop_front();
        }
        else if (const HRESULT hr = m_packets.Read(&packet); hr != S_OK)
            return hr;
        m_isAtStart = false;
        const auto index = static_cast<unsigned>(packet->stream_index);
        if (!m_isRead(index))
            continue;
        const AVRational timeBase = m_input->streams[index]->time_base;
        if (IsEmpty(*packet))
        {
            *stream = index;
            const bool isEnd = packet->pts == AV_NOPTS_VALUE && !LacksPictures(index);
            *unit = isEnd ? MediaUnit() : MediaUnit(std::move(packet), timeBase);
            return S_OK;
        }
        m_hasPicture |= m_input->streams[index]->codecpar->codec_type == AVMEDIA_TYPE_VIDEO;
        if (m_skipTo > 0 && packet->pts != AV_NOPTS_VALUE &&
            av_compare_ts(packet->pts + packet->duration, timeBase, m_skipTo, MediaTimeBase) < 0)
            continue;
        *stream = index;
        *unit = MakeUnit(std::move(packet));
        const auto isSame = [&](const Text& text) { return text.stream == index && text.place == unit->packet->pos; };
        if (std::ranges::none_of(m_texts, isSame))
            return S_OK;
    }
}

// A subtitle whose end nobody knows would be left out of a range that begins while it is shown. One of a Blu-ray comes
// in parts, which discs tell at the times when they are decoded: all of them belong to the first.
MediaUnit MediaFile::MakeUnit(PacketPtr packet)
{
    const AVStream& stream = *m_input->streams[packet->stream_index];
    const AVCodecID codec = stream.codecpar->codec_id;
    if (codec == AV_CODEC_ID_DVD_SUBTITLE)
        SubtitleText(*stream.codecpar, stream.time_base).TellEnd(*packet, stream.time_base);
    if (codec == AV_CODEC_ID_HDMV_PGS_SUBTITLE)
    {
        int64_t& first = m_partTimes.try_emplace(packet->stream_index, packet->pts).first->second;
        if (FindScreenChange(codec, *packet))
            first = packet->pts;
        packet->pts = packet->dts = first;
    }
    return {std::move(packet), stream.time_base};
}

HRESULT MediaFile::Seek(REFERENCE_TIME position)
{
    // A stop that interrupts a read leaves its error behind.
    if (!m_input.Context() || FAILED(m_input.GetReadFailure()))
    {
        const HRESULT hr = OpenInput();
        if (FAILED(hr))
            return hr;
    }
    m_isUnread = false;
    m_packets.SkipUnread();
    m_skipTo = 0;
    m_texts.clear();
    m_held.clear();
    m_partTimes.clear();
    m_isPart = position > 0;
    m_hasPicture = false;
    m_packets.Restart(position);
    if (m_isAtStart && position <= 0)
        return S_OK;
    // The reader guesses places in MP3 files from the bitrate, and with them the times.
    const bool isGuess = av_match_name("mp3", m_input->iformat->name);
    const bool hasTimes = !av_match_name("h264", m_input->iformat->name); // else pictures are counted
    bool countsOn = false;
    if (!isGuess && hasTimes && position > 0)
    {
        m_isAtStart = false;
        if (SeekToBlock(position - SeekMargin))
            return S_OK;
        countsOn = CountsOn(position);
        if (countsOn)
        {
            FindTexts(position);
            if (SeekToKeyframe(position - GetLongestPreroll(m_input)))
                return S_OK;
            m_texts.clear();
        }
    }
    // Always right, also where the container has no index: from the beginning.
    if (!m_isAtStart)
    {
        const HRESULT hr = OpenInput();
        if (FAILED(hr))
            return hr;
        m_isUnread = false;
        m_packets.SkipUnread();
    }
    m_packets.Restart(countsOn && IsRecording() ? position : 0); // of a recording, what was lost counts
    m_skipTo = isGuess ? std::max<REFERENCE_TIME>(0, position - SeekMargin) : 0;
    if (position > 0 && IsRecording())
        PassOver(position - SeekMargin - GetLongestPreroll(m_input));
    return S_OK;
}

// In some containers all streams go on from one place, though discs have their subtitles a little before the pictures
// that they belong to. Keeps the texts that show at the position, and those that follow it closely.
void MediaFile::FindTexts(REFERENCE_TIME position)
{
    constexpr REFERENCE_TIME Disorder = 10'000'000;
    const auto isText = [&](unsigned i) {
        return m_isRead(i) && m_input->streams[i]->codecpar->codec_type == AVMEDIA_TYPE_SUBTITLE;
    };
    if ((!av_match_name("matroska", m_input->iformat->name) && !IsRecording()) ||
        std::ranges::none_of(std::views::iota(0U, m_input->nb_streams), isText) ||
        !SeekByTime(std::max<REFERENCE_TIME>(1, position - LongestSubtitle)))
        return;
    for (PacketPtr packet; m_packets.Read(&packet) == S_OK;)
    {
        const auto index = static_cast<unsigned>(packet->stream_index);
        MediaUnit unit = MakeUnit(std::move(packet));
        if (!isText(index))
        {
            if (unit.Start() > position + Disorder)
                break;
            continue;
        }
        Text text{index, unit.packet->pos, unit.Start(), std::move(unit)};
        const bool standsUntilNext = StandsUntilNext(m_input->streams[index]->codecpar->codec_id);
        if (text.start >= position || (standsUntilNext ? IsOnScreen(text, position) : text.unit.End() > position))
            m_texts.push_back(std::move(text));
    }
    m_packets.Restart(position);
    m_partTimes.clear();
}

// Of subtitles that stand until the next one: puts it in the place of those before it. What is still needed begins at
// the position.
bool MediaFile::IsOnScreen(Text& text, REFERENCE_TIME position)
{
    AVPacket& packet = *text.unit.packet;
    const auto change = FindScreenChange(m_input->streams[text.stream]->codecpar->codec_id, packet);
    if (change && (change->isWhole || change->isEmpty))
        std::erase_if(m_texts, [&](const Text& other) { return other.stream == text.stream; });
    const auto isSamePicture = [&](const Text& other) {
        return other.stream == text.stream && other.start == text.start;
    };
    const bool hasEnded = packet.duration > 0 && text.unit.End() <= position;
    if (change ? change->isEmpty || hasEnded : std::ranges::none_of(m_texts, isSamePicture))
        return false;
    const int64_t begin = av_rescale_q_rnd(position, MediaTimeBase, text.unit.timeBase, AV_ROUND_UP);
    packet.duration = std::max<int64_t>(0, packet.pts + packet.duration - begin);
    packet.pts = packet.dts = begin;
    return true;
}

// Recordings that were put together count anew in each part, so a search by time ends in any of them. Looks at places
// all over the file for a time that steps back, or leaps over the position. Between two of them it may step back
// unseen, but then they lie closer together than those beside them: such a stretch is halved, a few times.
bool MediaFile::CountsOn(REFERENCE_TIME position)
{
    constexpr int Places = 32, MostHalved = 24;
    constexpr REFERENCE_TIME LongStepBack = 30'000'000; // the streams of one part lie closer together
    if (av_match_name(m_input->iformat->name, "ogg"))
        return !HasSeveralSongs(m_reader);
    if (!IsRecording())
        return true;
    if (HasPartInFront())
        return false;

    struct Place
    {
        int64_t byte;
        REFERENCE_TIME time; // as the file counts
    };
    std::vector<Place> places;
    const auto look = [&](size_t index, int64_t byte) {
        const REFERENCE_TIME time = ReadTimeAt(byte);
        if (time != NoMediaTime)
            places.insert(places.begin() + static_cast<std::ptrdiff_t>(index), {byte, time});
        return time != NoMediaTime;
    };
    const int64_t size = avio_size(m_input->pb), distance = size / Places;
    for (int i = 0; i <= Places; ++i) // unevenly, else many equal parts would all show the same time
        look(places.size(), std::min(distance * i + distance / 8 * (i * 5 % 8), size - distance / 8));
    const auto getPace = [&](size_t end) { // of the stretch that ends there
        return static_cast<double>(places[end].time - places[end - 1].time) /
               static_cast<double>(places[end].byte - places[end - 1].byte);
    };
    bool leaps = false;
    for (int left = MostHalved; left >= 0 && places.size() > 2; --left)
    {
        // By the slower neighbour, for beside a loss everything lacks something. Only then by both.
        std::array<double, 2> most{LongStepBack, LongStepBack};
        std::array<size_t, 2> found{};
        for (size_t end = 1; end < places.size(); ++end)
        {
            const REFERENCE_TIME length = places[end].time - places[end - 1].time;
            if (length < -LongStepBack)
                return false;
            leaps |= length > LongestLoss;
            const double before = getPace(end > 1 ? end - 1 : 2);
            const double behind = getPace(end + 1 < places.size() ? end + 1 : end - 1);
            const std::array usual{std::min(before, behind), (before + behind) / 2};
            for (size_t i = 0; i < usual.size(); ++i)
            {
                const double lacks =
                    (usual[i] - getPace(end)) * static_cast<double>(places[end].byte - places[end - 1].byte);
                if (lacks > most[i])
                {
                    most[i] = lacks;
                    found[i] = end;
                }
            }
        }
        const size_t end = found[0] ? found[0] : found[1];
        if (!end || !look(end, std::midpoint(places[end - 1].byte, places[end].byte)))
            break;
    }
    return !leaps || !LeapsOver(position);
}

// Behind a loss of reception the times of the file count, for players show them. But nobody means one that lies between
// two recordings: it is counted from the beginning.
bool MediaFile::LeapsOver(REFERENCE_TIME position)
{
    const REFERENCE_TIME wanted = m_packets.ToFileTime(position, MediaTimeBase);
    REFERENCE_TIME before = wanted, time = SeekByTime(position) ? ReadTime() : NoMediaTime;
    for (; time != NoMediaTime && time <= wanted; time = ReadTime())
        before = time;
    return time != NoMediaTime && time - before > LongestLoss;
}

// Many films have a logo or an empty second in front, too short for that.
bool MediaFile::HasPartInFront()
{
    constexpr int64_t Beginning = 16 << 20;
    constexpr REFERENCE_TIME LongStepBack = 5'000'000;
    if (const std::optional<bool> known = m_file->hasPartInFront)
        return *known;
    if (!IsLocal(m_reader) || av_seek_frame(m_input.Context(), -1, 0, AVSEEK_FLAG_BYTE) < 0)
        return false;
    for (AVStream* const stream : std::span(m_input->streams, m_input->nb_streams)) // where one pauses, others tell it
        stream->discard = AVDISCARD_DEFAULT;
    bool stepsBack = false;
    std::map<int, REFERENCE_TIME> latest;
    SteadyPackets packets([this](AVPacket* packet) { return m_input.Read(packet); });
    for (PacketPtr packet;
         !stepsBack && avio_tell(m_input->pb) < Beginning && packets.Read(*m_input.Context(), &packet) == S_OK;)
    {
        const AVStream& stream = *m_input->streams[packet->stream_index];
        const REFERENCE_TIME time =
            ToMediaTime(packet->dts != AV_NOPTS_VALUE ? packet->dts : packet->pts, stream.time_base);
        if (time == NoMediaTime || stream.codecpar->codec_type == AVMEDIA_TYPE_SUBTITLE)
            continue;
        REFERENCE_TIME& last = latest.try_emplace(stream.index, time).first->second;
        stepsBack = time + LongStepBack < last;
        last = time;
    }
    m_packets.SkipUnread();
    if (SUCCEEDED(m_input.GetReadFailure()))
        m_file->hasPartInFront = stepsBack;
    return stepsBack;
}

// Of the first picture or sound behind a byte. Within a pack of an MPG, sound may look like the head of anything.
REFERENCE_TIME MediaFile::ReadTimeAt(int64_t byte)
{
    constexpr std::array<uint8_t, 4> Pack{0, 0, 1, 0xBA};
    std::array<uint8_t, 4096> data;
    if (av_match_name("mpeg", m_input->iformat->name) && avio_seek(m_input->pb, byte, SEEK_SET) >= 0)
    {
        const int read = avio_read(m_input->pb, data.data(), data.size());
        if (read <= 0) // disks try such a place for seconds
            return NoMediaTime;
        byte += std::search(data.begin(), data.begin() + read, Pack.begin(), Pack.end()) - data.begin();
    }
    return av_seek_frame(m_input.Context(), -1, byte, AVSEEK_FLAG_BYTE) < 0 ? NoMediaTime : ReadTime();
}

// Of the next picture or sound, as the file counts.
REFERENCE_TIME MediaFile::ReadTime()
{
    for (PacketPtr packet = NewPacket(); m_input.Read(packet.get()) == S_OK; av_packet_unref(packet.get()))
    {
        const AVStream& stream = *m_input->streams[packet->stream_index];
        const AVMediaType kind = stream.codecpar->codec_type;
        const int64_t time = packet->dts != AV_NOPTS_VALUE ? packet->dts : packet->pts;
        if (time != AV_NOPTS_VALUE && (kind == AVMEDIA_TYPE_VIDEO || kind == AVMEDIA_TYPE_AUDIO))
            return ToMediaTime(time, stream.time_base);
    }
    return NoMediaTime;
}

// Wave files have equal blocks of plain sound. The reader finds them by the bitrate in the header, which is often
// wrong, and tells its times by it. False: the file isn't one of these.
bool MediaFile::SeekToBlock(REFERENCE_TIME position)
{
    if (!av_match_name(m_input->iformat->name, "wav,w64") || position <= 0)
        return false;
    const AVStream& stream = *m_input->streams[0];
    AVCodecParameters& sound = *stream.codecpar;
    const bool isPlain = sound.codec_id >= AV_CODEC_ID_FIRST_AUDIO && sound.codec_id < AV_CODEC_ID_AMR_NB; // or ADPCM
    const int samples = isPlain ? av_get_audio_frame_duration2(&sound, sound.block_align) : 0;
    const int64_t byteRate = sound.bit_rate >= 8 ? sound.bit_rate / 8 : int64_t{sound.block_align} * sound.sample_rate;
    if (samples <= 0 || byteRate <= 0)
        return false;
    const AVRational block{samples, sound.sample_rate};
    const int64_t number = av_rescale_q_rnd(position, MediaTimeBase, block, AV_ROUND_DOWN);
    const int64_t told =
        av_rescale_rnd(number * sound.block_align, stream.time_base.den, byteRate * stream.time_base.num, AV_ROUND_UP);
    m_packets.SetNextTime(ToMediaTime(number, block));
    return av_seek_frame(m_input.Context(), 0, told, AVSEEK_FLAG_BACKWARD) >= 0;
}

// Some containers mostly list the places of pictures alone, and the library searches sound from the last place that it
// knows. It knows what it has read: that from a picture shortly before is enough.
void MediaFile::FindSoundPlaces(int64_t target)
{
    constexpr int64_t Margin = 5 * AV_TIME_BASE; // further than muxers put sound and pictures apart
    AVFormatContext* const file = m_input.Context();
    const int sound = av_find_default_stream_index(file);
    if (file->nb_streams < 2 || !av_match_list("matroska,flv", file->iformat->name, ',') || sound < 0 ||
        file->streams[sound]->codecpar->codec_type != AVMEDIA_TYPE_AUDIO)
        return;
    const auto findPlace = [&](AVStream* stream, int64_t time, int flags) {
        return av_index_search_timestamp(stream, av_rescale_q(time, AV_TIME_BASE_Q, stream->time_base), flags);
    };
    av_seek_frame(file, sound, 0, AVSEEK_FLAG_BACKWARD); // only now some indexes are read
    const AVIndexEntry* const known =
        avformat_index_get_entry(file->streams[sound], findPlace(file->streams[sound], target, AVSEEK_FLAG_BACKWARD));
    for (AVStream* const stream : std::span(file->streams, file->nb_streams))
    {
        // The library reads on from the last place, whatever it searches.
        const int last = avformat_index_get_entries_count(stream) - 1;
        const AVIndexEntry* const before = avformat_index_get_entry(
            stream, std::min(last - 1, findPlace(stream, target - Margin, AVSEEK_FLAG_BACKWARD)));
        if (!before || (known && before->pos <= known->pos))
            continue;
        const AVIndexEntry* const behind = avformat_index_get_entry(stream, findPlace(stream, target + Margin, 0));
        const int64_t end = behind ? behind->pos : std::numeric_limits<int64_t>::max();
        av_seek_frame(file, stream->index, before->timestamp, AVSEEK_FLAG_BACKWARD);
        for (PacketPtr packet = NewPacket(); avio_tell(file->pb) < end && m_input.Read(packet.get()) == S_OK;
             av_packet_unref(packet.get()))
        {
            if (packet->stream_index == sound &&
                av_compare_ts(packet->pts, file->streams[sound]->time_base, target, AV_TIME_BASE_Q) > 0)
                break;
        }
        return;
    }
}

// False: better from the beginning.
bool MediaFile::SeekByTime(REFERENCE_TIME position)
{
    if (position <= 0)
        return false;
    const int64_t target = m_packets.ToFileTime(position, AV_TIME_BASE_Q);
    constexpr int64_t Earliest = std::numeric_limits<int64_t>::min();
    FindSoundPlaces(target);
    // Pictures may lie elsewhere, so sound that is read alone is sought by its own times.
    const std::span streams(m_input->streams, m_input->nb_streams);
    const auto sound = std::ranges::find_if(streams, [this](const AVStream* stream) {
        return stream->codecpar->codec_type == AVMEDIA_TYPE_AUDIO && m_isRead(static_cast<unsigned>(stream->index));
    });
    int stream = av_find_default_stream_index(m_input.Context());
    if (!m_isRead(static_cast<unsigned>(stream)) && sound != streams.end())
        stream = (*sound)->index;
    const int64_t time = av_rescale_q(target, AV_TIME_BASE_Q, m_input->streams[stream]->time_base);
    return avformat_seek_file(m_input.Context(), stream, Earliest, time, time, 0) >= 0;
}

// Containers without an index are searched by time alone, which may end between two keyframes: then it takes a
// place further back.
bool MediaFile::SeekToKeyframe(REFERENCE_TIME position)
{
    constexpr REFERENCE_TIME Second = 10'000'000;
    for (const REFERENCE_TIME margin : {SeekMargin, 2 * Second, 12 * Second, 60 * Second, 300 * Second})
    {
        if (!SeekByTime(position - margin))
            return false;
        if (HasKeyframe(position))
            return HasSound(position) && SeekByTime(position - margin);
    }
    return SeekByTime(position - SeekMargin);
}

// The first stream of pictures that is read; the number of streams: there is none.
unsigned MediaFile::FindPictures() const
{
    unsigned video = 0;
    while (video < m_input->nb_streams &&
           !(m_isRead(video) && m_input->streams[video]->codecpar->codec_type == AVMEDIA_TYPE_VIDEO))
        ++video;
    return video;
}

// Some muxers mark every picture as a keyframe. False: it needs others.
static bool StandsAlone(const AVCodecParameters& parameters, const AVPacket& picture)
{
    constexpr uint8_t LongHeader = 0x1C, NeedsOthers = 0x02; // of H.263, whose parser can't tell
    if (parameters.codec_id == AV_CODEC_ID_H263 && picture.size > 4 && (picture.data[4] & LongHeader) != LongHeader)
        return !(picture.data[4] & NeedsOthers);
    const auto close = [](AVCodecParserContext* parser) { av_parser_close(parser); };
    const std::unique_ptr<AVCodecParserContext, decltype(close)> parser(av_parser_init(parameters.codec_id));
    const CodecPtr codec = NewCodec(avcodec_find_decoder(parameters.codec_id));
    if (!parser || avcodec_parameters_to_context(codec.get(), &parameters) < 0)
        return true;
    parser->flags |= PARSER_FLAG_COMPLETE_FRAMES;
    uint8_t* data = nullptr;
    int size = 0;
    av_parser_parse2(parser.get(), codec.get(), &data, &size, picture.data, picture.size, picture.pts, picture.dts, 0);
    return parser->key_frame == 1 || parser->pict_type == AV_PICTURE_TYPE_I ||
           parser->pict_type == AV_PICTURE_TYPE_NONE;
}

// Reads up to a position, and holds what is needed to decode from there on: that is much faster than to decode it all.
// Some broadcasts refresh their pictures bit by bit, so the group before the latest keyframe stays, too.
void MediaFile::PassOver(REFERENCE_TIME position)
{
    constexpr size_t MostBytes = 64 << 20; // where no picture stands alone
    const unsigned pictures = FindPictures();
    size_t bytes = 0;
    std::ptrdiff_t group = 0; // where it begins
    bool isThere = pictures == m_input->nb_streams;
    for (PacketPtr packet; !isThere && bytes < MostBytes && m_packets.Read(&packet) == S_OK;)
    {
        m_isAtStart = false;
        const AVStream& stream = *m_input->streams[packet->stream_index];
        const REFERENCE_TIME time = ToMediaTime(packet->pts, stream.time_base);
        const auto isUnneeded = [&](const PacketPtr& held) {
            const AVStream& source = *m_input->streams[held->stream_index];
            return !IsEmpty(*held) && (source.codecpar->codec_type != AVMEDIA_TYPE_SUBTITLE ||
                                       ToMediaTime(held->pts, source.time_base) < position - LongestSubtitle);
        };
        isThere = time > position && !IsEmpty(*packet) && stream.codecpar->codec_type != AVMEDIA_TYPE_SUBTITLE;
        if (!isThere && time != NoMediaTime && stream.index == static_cast<int>(pictures) &&
            packet->flags & AV_PKT_FLAG_KEY && StandsAlone(*stream.codecpar, *packet))
        {
            const auto end = m_held.begin() + group;
            m_held.erase(std::remove_if(m_held.begin(), end, isUnneeded), end);
            group = std::ssize(m_held);
            bytes = std::accumulate(m_held.begin(), m_held.end(), size_t{0},
                                    [](size_t sum, const PacketPtr& held) { return sum + CountBytes(*held); });
        }
        bytes += CountBytes(*packet);
        m_held.push_back(std::move(packet));
    }
}

// Reads on to see whether the pictures at a time can be decoded from here: a keyframe is shown later than it is
// decoded, and what is shown before it may need the one before.
bool MediaFile::HasKeyframe(REFERENCE_TIME position)
{
    constexpr int64_t LongestWay = 4; // pictures, from decoding to showing, where nothing tells it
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
        if (packet->flags & AV_PKT_FLAG_KEY && StandsAlone(*m_input->streams[video]->codecpar, *packet))
            return packet->pts != AV_NOPTS_VALUE   ? packet->pts <= latest
                   : packet->dts != AV_NOPTS_VALUE ? packet->dts + LongestWay * packet->duration <= latest
                                                   : true;
    }
    return false;
}

// Goes on behind the keyframe. Some muxers write pictures far behind the sound that belongs to them. It looks like a
// pause of the sound from here, so only a small file is read from its beginning for that.
bool MediaFile::HasSound(REFERENCE_TIME position)
{
    constexpr REFERENCE_TIME LongGap = 20'000'000;
    constexpr int64_t SmallFile = 256 << 20;
    const auto isSound = [&](unsigned i) {
        return m_isRead(i) && m_input->streams[i]->codecpar->codec_type == AVMEDIA_TYPE_AUDIO;
    };
    if (avio_size(m_input->pb) > SmallFile || std::ranges::none_of(std::views::iota(0U, m_input->nb_streams), isSound))
        return true;
    for (PacketPtr packet = NewPacket(); m_input.Read(packet.get()) == S_OK; av_packet_unref(packet.get()))
    {
        const AVRational timeBase = m_input->streams[packet->stream_index]->time_base;
        const int64_t time = packet->dts == AV_NOPTS_VALUE ? packet->pts : packet->dts;
        const bool isLate = time != AV_NOPTS_VALUE && time > m_packets.ToFileTime(position + LongGap, timeBase);
        if (isLate || isSound(static_cast<unsigned>(packet->stream_index)))
            return !isLate;
    }
    return false;
}

// Of an ended stream. An empty packet without a time tells the decoder that there should have been some: they are lost,
// unless they only lie outside of the range.
bool MediaFile::LacksPictures(unsigned stream) const
{
    return !m_hasPicture && stream == FindPictures() && !(m_isPart && HasAnything(stream));
}

// Anywhere in the file.
bool MediaFile::HasAnything(unsigned stream) const
{
    Input whole;
    if (FAILED(whole.Open(m_reader, m_component)))
        return false;
    for (PacketPtr packet = NewPacket(); whole.Read(packet.get()) == S_OK; av_packet_unref(packet.get()))
    {
        if (packet->stream_index == static_cast<int>(stream))
            return true;
    }
    return false;
}
} // namespace Media
