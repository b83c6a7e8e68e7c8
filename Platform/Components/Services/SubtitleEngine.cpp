// The subtitle engine "KaSubtitle.dll": text formats come out as SubRip text, VobSub as the pictures of a DVD.
#include "Media/CodePages.h"
#include "Media/SubtitleText.h"
#include "Windows/Paths.h"
#include "Windows/ThreadLocale.h"

#include <BuiltInModules.h>
#include <KavoServices.h>

#include <algorithm>
#include <deque>
#include <filesystem>
#include <fstream>
#include <sstream>

extern "C"
{
#include <libavutil/intreadwrite.h>
}

namespace Services
{
namespace
{
constexpr char Formats[] = "srt,ass,webvtt,microdvd,subviewer,subviewer1,sami,realtext,jacosub,mpl2,mpsub,pjs,stl,"
                           "vplayer,aqtitle,vobsub,mpeg"; // the last holds the pictures of VobSub
constexpr double DefaultDuration = 3000;                  // milliseconds, where a file doesn't tell
// About 31 years. Queue limits times to it, so a wild time in a file still fits when the double
// becomes a LONGLONG.
constexpr double LastTime = 1e12;                         // milliseconds
constexpr uintmax_t LongestFile = 100'000'000;            // bytes; the largest scripts are full of drawings

// What the caller of the engine receives. data points into the item's own bytes, so it is valid
// for as long as the item lives; m_binary must not change, since that could move them.
struct Item : KaSubtitleItem
{
    explicit Item(std::wstring words, std::vector<BYTE> binary = {}) : m_binary(std::move(binary))
    {
        text = std::move(words);
        data = m_binary.data();
        size = static_cast<LONGLONG>(m_binary.size());
    }

private:
    const std::vector<BYTE> m_binary;
};

struct Event
{
    double start = 0, duration = 0; // in the unit of the file; 0: unknown
    std::wstring text;
    std::vector<BYTE> picture; // empty: a text
};

// ------------------------------------------------------------------------------------------------------------ files
struct Track
{
    std::vector<Event> events;
    std::vector<BYTE> header; // of a VobSub index
    // Length of one step of the file's clock: 10 where it counts hundredths of a second, 40 where
    // it counts frames at 25 a second.
    double unit = 1;          // milliseconds
    bool countsFrames = false;

    double stretch = 1;
    LONGLONG delay = 0, begin = 0, end = 0;
    // Its own index after Open. SetTimeRange can point several tracks at one, whose queue then
    // mixes their events.
    size_t target = 0; // the track that gives out these events

    struct Timed
    {
        LONGLONG start, end;
        // Points into the events of a track in the engine. These don't change after Open, so it
        // stays valid until the queue is made anew.
        const Event* event;
    };
    std::vector<Timed> queue; // what this track gives out, made at the first reading
    size_t next = 0;
    bool isQueued = false;
};

// Letters and their size are the viewer's choice, and a size means nothing without the scale of its file.
void RemoveFonts(std::string& text)
{
    // One round for each font tag, with end on its closing bracket. Of font face="Arial"
    // color="#fff" only font color="#fff" is left.
    size_t tag = 0, end = 0;
    while ((tag = text.find("<font", end)) != text.npos && (end = text.find('>', tag)) != text.npos)
    {
        for (const std::string_view attribute : {" face=\"", " size=\""})
        {
            // Taken anew for each attribute, since an erase before it has moved the text and the
            // end.
            const std::string_view attributes = std::string_view(text).substr(tag, end - tag);
            const size_t start = attributes.find(attribute);
            const size_t quote = start == text.npos ? start : attributes.find('"', start + attribute.size());
            if (quote == text.npos)
                continue;
            text.erase(tag + start, quote + 1 - start);
            end -= quote + 1 - start;
        }
    }
}

// The library's reader of UTF-16 loses bytes behind a bare line feed. Only some files begin with a mark, which only
// some readers know.
std::string MakeUtf8(std::string text)
{
    // Without a mark, a zero beside another byte at the start tells UTF-16 whose first character
    // is below 256: zero first means big-endian.
    const bool isBigEndian = text.starts_with("\xFE\xFF") || (text.size() > 1 && !text[0] && text[1]);
    const bool isLittleEndian = text.starts_with("\xFF\xFE") || (text.size() > 1 && text[0] && !text[1]);
    // Eight letters within the first 11 bytes: a UTF-8 mark of three bytes may stand before them.
    // The index goes back unchanged, so that GetAddress can leave it to the library under its own
    // path.
    if (std::string_view(text).substr(0, 11).find("# VobSub") != text.npos) // its words aren't shown
        return text;
    if (text.starts_with("\xEF\xBB\xBF"))
        return text.substr(3);
    if (!isBigEndian && !isLittleEndian)
        return Media::ReadCodePage(std::move(text));
    std::wstring wide;
    size_t at = text[0] && text[1] ? 2 : 0; // behind the mark
    // Gives the next 16 bits and moves on. Behind the end it gives 0 without reading, which
    // matters when the text stops after the first half of a surrogate pair.
    const auto take = [&]() -> uint32_t {
        const char* const unit = text.data() + std::exchange(at, at + 2);
        return at > text.size() ? 0 : isBigEndian ? AV_RB16(unit) : AV_RL16(unit);
    };
    while (at + 1 < text.size())
    {
        uint32_t character = 0;
        // A broken pair is left out: the macro's last argument continues the loop. An odd byte at
        // the end is dropped by the loop's condition.
        GET_UTF16(character, take(), continue;)
        wide += static_cast<wchar_t>(character);
    }
    return Utf8FromWide(wide);
}

// Old systems ended lines with a carriage return alone, which the library's readers don't always know.
std::string MakeLines(std::string text)
{
    // A single line feed anywhere leaves the text as it is. This comes after MakeUtf8, for in
    // UTF-16 the same byte can be half of another character.
    if (text.find('\n') == text.npos)
        std::ranges::replace(text, '\r', '\n');
    return text;
}

// The library's reader of WebVTT ends at blocks without times, such as those of styles: it gets the others.
std::string LeaveOutStyles(const std::string& text)
{
    std::istringstream file(text);
    std::string line, block, kept;
    std::getline(file, line);
    if (!line.starts_with("WEBVTT"))
        return text;
    kept = line + "\n";
    for (bool isThere = true; isThere;)
    {
        // Reading fails once at the end of the file, and that round still judges the last block,
        // which may have no empty line behind it.
        isThere = static_cast<bool>(std::getline(file, line));
        if (isThere && line.find_first_not_of("\r") != line.npos)
        {
            block += line + "\n";
            continue;
        }
        // Only blocks with an arrow have times. Header lines directly below the first line form a
        // block without one, and go too.
        if (block.find("-->") != block.npos)
            kept += "\n" + block;
        block.clear();
    }
    return kept;
}

// The library opens the files itself, for an index names its pictures by its own path, unless it can't read them. Then
// it doesn't see their names, by which alone it knows some, so it is told the format.
std::string GetAddress(const std::wstring& path, const AVInputFormat** format)
{
    const std::string utf8 = Utf8FromWide(path);
    std::error_code none;
    // For a file that isn't there file_size gives the largest number, so that fails here, too,
    // before anything is read into memory.
    Media::Check(std::filesystem::file_size(utf8, none) <= LongestFile ? 0 : AVERROR_INVALIDDATA);
    std::ostringstream text;
    text << std::ifstream(utf8, std::ios::binary).rdbuf();
    const std::string readable = LeaveOutStyles(MakeLines(MakeUtf8(text.str())));
    if (readable == text.view())
        return "file:" + utf8;
    // Probing sees at most the first 1,048,576 bytes. The library demands zeros behind the data,
    // which resize adds and size doesn't count.
    std::string beginning = readable.substr(0, 1 << 20);
    const int size = static_cast<int>(beginning.size());
    beginning.resize(beginning.size() + AVPROBE_PADDING_SIZE);
    const AVProbeData probe{utf8.c_str(), reinterpret_cast<uint8_t*>(beginning.data()), size, nullptr};
    *format = av_probe_input_format(&probe, 1);
    return Media::MakeDataAddress(readable);
}

void ReadTrack(const std::wstring& path, Track& track)
{
    const CPlainLocale locale;
    Media::Dictionary options;
    options.Set("format_whitelist", Formats);
    options.Set("protocol_whitelist", "file,data");
    AVFormatContext* context = nullptr;
    const AVInputFormat* format = nullptr;
    const std::string address = GetAddress(path, &format);
    Media::Check(avformat_open_input(&context, address.c_str(), format, &options));
    // Owned only after the check: when opening fails, the library has freed the context itself.
    const std::unique_ptr<AVFormatContext, Media::LibraryDeleter<avformat_close_input>> file(context);
    const bool hasSubtitles = file->nb_streams && file->streams[0]->codecpar->codec_type == AVMEDIA_TYPE_SUBTITLE;
    Media::Check(hasSubtitles ? 0 : AVERROR_STREAM_NOT_FOUND);
    // Of several languages the first.
    for (unsigned i = 1; i < file->nb_streams; ++i)
        file->streams[i]->discard = AVDISCARD_ALL;
    const AVStream& stream = *file->streams[0];
    const AVCodecParameters& parameters = *stream.codecpar;
    const bool isPicture = parameters.codec_id == AV_CODEC_ID_DVD_SUBTITLE;
    track.unit = av_q2d(stream.time_base) * 1000;
    track.countsFrames = parameters.codec_id == AV_CODEC_ID_MICRODVD;
    if (isPicture)
        track.header.assign(parameters.extradata, parameters.extradata + parameters.extradata_size);

    Media::SubtitleText texts(parameters, stream.time_base);
    for (const PacketPtr packet = Media::NewPacket(); av_read_frame(file.get(), packet.get()) >= 0;
         av_packet_unref(packet.get()))
    {
        Media::Subtitle subtitle;
        if (packet->stream_index != 0 || packet->pts == AV_NOPTS_VALUE || packet->size <= 0 ||
            !texts.Decode(*packet, subtitle))
            continue;
        Event event{static_cast<double>(packet->pts), static_cast<double>(packet->duration), {}, {}};
        if (!isPicture)
        {
            std::string text = texts.Encode(texts.GetLines(subtitle));
            RemoveFonts(text);
            event.text = WideFromUtf8(text);
        }
        else
        {
            event.picture.assign(packet->data, packet->data + packet->size);
            // The library tells these in milliseconds, with UINT32_MAX for unknown; Event has the
            // unit of the file. At 90,000 steps a second, 2000 ms become 180,000 steps. Otherwise
            // the packet's own duration stays.
            if (subtitle.end_display_time > 0 && subtitle.end_display_time < UINT32_MAX)
                event.duration = subtitle.end_display_time / track.unit;
        }
        if (!event.text.empty() || isPicture)
            track.events.push_back(std::move(event));
    }
}

// ----------------------------------------------------------------------------------------------------------- engine
// Any thread may call. Settings make the tracks start from their first event again.
class Engine final : public IKaSubtitleEngine
{
public:
    void Destroy() override { delete this; }

    bool Open(const WCHAR* path, LONG) override
    {
        if (!path)
            return false;
        return SUCCEEDED(Guarded([&] {
            // The file is read without the lock, so other tracks can be used meanwhile. Only a
            // track that was read without failure is added, and its index is given out under the
            // lock.
            std::wstring local;
            if (FAILED(ResolveFileUrl(path, &local)))
                return E_INVALIDARG;
            Track track;
            ReadTrack(local, track);
            const std::lock_guard lock(m_lock);
            track.target = m_tracks.size();
            m_tracks.push_back(std::move(track));
            return S_OK;
        }));
    }
    void GetTrackCount(LONG* count) override
    {
        const std::lock_guard lock(m_lock);
        if (count)
            *count = static_cast<LONG>(m_tracks.size());
    }

    bool GetNextItem(LONGLONG track, LONGLONG* start, LONGLONG* duration, KaSubtitleItem** item) override
    {
        if (!start || !duration || !item)
            return false;
        *item = nullptr;
        const std::lock_guard lock(m_lock);
        Track* const found = Find(track);
        return found && Guarded([&] {
                            if (!found->isQueued)
                                Queue(*found, static_cast<size_t>(track));
                            if (found->next == found->queue.size())
                                return S_FALSE;
                            // If there is no memory for the item, next hasn't moved yet, and the
                            // same event comes at the following call.
                            const Track::Timed& next = found->queue[found->next];
                            *item = new Item(next.event->text, next.event->picture);
                            *start = next.start;
                            *duration = next.end - next.start;
                            ++found->next;
                            return S_OK;
                        }) == S_OK;
    }
    bool GetHeaderItem(LONG track, KaSubtitleItem** item) override
    {
        if (!item)
            return false;
        *item = nullptr;
        const std::lock_guard lock(m_lock);
        const Track* const found = Find(track);
        return found && !found->header.empty() &&
               SUCCEEDED(Guarded([&] { return *item = new Item({}, found->header), S_OK; }));
    }

    void SetTimeDelay(LONG track, LONG, LONGLONG delay) override
    {
        Change(track, [&](Track& changed) { changed.delay = delay; });
    }
    // For files that count frames: the one that was opened last.
    void SetFrameRate(float rate) override
    {
        // GetTrackCount releases the lock before Change takes it: one thread can't take this mutex
        // twice. Without tracks the index is -1, which Find refuses.
        LONG count = 0;
        GetTrackCount(&count);
        Change(count - 1, [&](Track& last) {
            if (last.countsFrames && rate > 0)
                last.unit = 1000 / static_cast<double>(rate);
        });
    }
    void SetFramerateConversion(LONG track, LONG, float from, float to) override
    {
        Change(track, [&](Track& changed) {
            // From 25 to 24 frames a second, a text at 60 s comes at 62.5 s.
            if (from > 0 && to > 0)
                changed.stretch = static_cast<double>(from) / static_cast<double>(to);
        });
    }
    // The events of newTrack come out of targetTrack from now on, cut to the range; unless both
    // are the same, newTrack then gives none of its own. An unknown target changes only the range.
    void SetTimeRange(LONG targetTrack, LONG newTrack, LONGLONG begin, LONGLONG end) override
    {
        Change(newTrack, [&](Track& changed) {
            changed.begin = begin;
            changed.end = end;
            if (Find(targetTrack))
                changed.target = static_cast<size_t>(targetTrack);
        });
    }

private:
    // Callers hold m_lock. Null for an index that isn't there.
    Track* Find(LONGLONG track)
    {
        return track >= 0 && static_cast<size_t>(track) < m_tracks.size() ? &m_tracks[static_cast<size_t>(track)]
                                                                          : nullptr;
    }
    template <class Function> void Change(LONG track, const Function& change)
    {
        const std::lock_guard lock(m_lock);
        if (Track* const found = Find(track))
            change(*found);
        // All queues, for the events of one track can stand in that of another.
        for (Track& other : m_tracks)
            other.isQueued = false;
    }
    void Queue(Track& target, size_t index)
    {
        target.queue.clear();
        for (const Track& track : m_tracks)
        {
            if (track.target != index)
                continue;
            for (const Event& event : track.events)
            {
                // Events keep the unit of the file and are scaled only here, so settings may come
                // in any order and don't add up. At 40 ms a frame and a delay of 500, frame 250
                // starts at 10,500 ms.
                const double scale = track.unit * track.stretch;
                const double start = event.start * scale + static_cast<double>(track.delay);
                const double end = start + (event.duration > 0 ? event.duration * scale : DefaultDuration);
                // The inner min keeps the lower bound from passing the upper, which clamp demands.
                // With a range of 10,000 to 20,000, an event from 9000 to 11,000 starts at 10,000;
                // one behind 20,000 gets two equal times and is left out.
                const auto limit = [&](double time) {
                    const double last = track.end > 0 ? static_cast<double>(track.end) : LastTime;
                    return static_cast<LONGLONG>(
                        std::clamp(time, std::min(static_cast<double>(track.begin), last), last));
                };
                if (limit(start) < limit(end))
                    target.queue.push_back({limit(start), limit(end), &event});
            }
        }
        // Stable: texts that start together keep the order of their file, and files that of their
        // opening.
        std::ranges::stable_sort(target.queue, {}, &Track::Timed::start);
        target.next = 0;
        target.isQueued = true;
    }

    std::mutex m_lock;
    std::deque<Track> m_tracks; // queues point into them
};

LONG CreateKaSubtitle(IKaSubtitleEngine** engine)
{
    if (engine)
        *engine = new (std::nothrow) Engine;
    return engine && *engine;
}

const ModuleRegistration library({L"KaSubtitle.dll",
                                  {{"CreateKaSubtitle", reinterpret_cast<FARPROC>(&CreateKaSubtitle)}},
                                  {}});
} // namespace
} // namespace Services
