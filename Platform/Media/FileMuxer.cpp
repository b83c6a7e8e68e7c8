/*
 * Muxes coded streams into one file with libavformat and does the interleaving itself. Write puts
 * a packet into the queue of its track, and WriteReady hands the earliest waiting packet to the
 * library until a track that has to be waited for runs empty. Create comes first, then streams,
 * options and chapters. The first Write, or else Finish, writes the header, and Finish empties the
 * queues and writes the trailer. A failed library call stays in m_result and stops further writing
 * until Close. Where the file can be read back, Finish also patches some bytes of its track
 * headers in place.
 */
#include "FileMuxer.h"

#include "Containers.h"
#include "Windows/ThreadLocale.h"

#include <algorithm>
#include <limits>

namespace Media
{
namespace
{
// So much waits for a stream that is behind. One that comes later still has lost its place.
constexpr size_t MostWaiting = 32 << 20;

// Languages that have two codes.
constexpr struct
{
    std::string_view code, older;
} OlderLanguages[] = {
    {"bod", "tib"}, {"ces", "cze"}, {"cym", "wel"}, {"deu", "ger"}, {"ell", "gre"}, {"eus", "baq"}, {"fas", "per"},
    {"fra", "fre"}, {"hye", "arm"}, {"isl", "ice"}, {"kat", "geo"}, {"mkd", "mac"}, {"mri", "mao"}, {"msa", "may"},
    {"mya", "bur"}, {"nld", "dut"}, {"ron", "rum"}, {"slk", "slo"}, {"sqi", "alb"}, {"zho", "chi"},
};
// Swaps a code for its older twin where the container wants that: "deu" becomes "ger". A code
// without a row, such as "eng", or one that is old already comes back as it is.
std::string GetLanguageFor(std::string_view container, const std::string& language)
{
    const auto* const row =
        std::ranges::find(OlderLanguages, language, &std::remove_cvref_t<decltype(*OlderLanguages)>::code);
    const bool isOlder = FindContainer(container).hasOlderLanguages && row != std::end(OlderLanguages);
    return isOlder ? std::string(row->older) : language;
}

// Boxes of MP4 and its family, one behind the other: take(type, end) finds the reader behind the head of each.
template <class Take> void ForEachBox(AVIOContext& in, int64_t end, const Take& take)
{
    constexpr int HeadSize = 8;
    // Each round seeks to the next box by itself, so take may leave the reader anywhere.
    for (int64_t next = avio_tell(&in); next + HeadSize <= end && !in.error; avio_seek(&in, next, SEEK_SET))
    {
        int64_t size = avio_rb32(&in);
        const unsigned type = avio_rl32(&in);
        // A size of 1 means that the real one follows in 64 bits. Reading it leaves the reader at
        // the contents, as with a short head.
        if (size == 1)
            size = static_cast<int64_t>(avio_rb64(&in));
        // The size includes the head. Behind the end of the file the reads give 0, which ends the
        // walk here even if end is unlimited. Comparing with what is left, rather than adding
        // first, keeps a huge size from overflowing.
        if (size < HeadSize || size > end - next)
            return;
        next += size;
        take(type, next);
    }
}

// What the library can't say in track headers: in MOV most languages, in all of them that subtitles wait until somebody
// asks for them: it shows the first where none is the default.
void CorrectTracks(const AVFormatContext& file, AVIOContext& in)
{
    // Positions found through in are used for out, so both must count from the same first byte.
    AVIOContext& out = *file.pb;
    const AVStream* stream = nullptr; // of the present track
    // Boxes are nested, so this calls itself for the three kinds that hold the others. It is a
    // std::function because a lambda has no name to call itself by.
    const std::function<void(unsigned, int64_t)> take = [&](unsigned type, int64_t end) {
        const int64_t begin = avio_tell(&in);
        // The first byte is the version: anything but 0 is taken for the layout with 64-bit times.
        // Reading it also brings the reader to the three bytes of flags.
        const bool isLong =
            type == MKTAG('t', 'k', 'h', 'd') || type == MKTAG('m', 'd', 'h', 'd') ? avio_r8(&in) : false;
        // Version and flags take 4 bytes, then come two times of 4 or 8 bytes: 4 + 2 * 4 = 12 or 4
        // + 2 * 8 = 20.
        const int64_t behindTimes = begin + (isLong ? 20 : 12);
        switch (type)
        {
        case MKTAG('m', 'o', 'o', 'v'):
        case MKTAG('t', 'r', 'a', 'k'):
        case MKTAG('m', 'd', 'i', 'a'):
            ForEachBox(in, end, take);
            break;
        case MKTAG('t', 'k', 'h', 'd'): {
            const unsigned flags = avio_rb24(&in);
            avio_seek(&in, behindTimes, SEEK_SET);
            // Track numbers count from 1, streams from 0. A number of 0 wraps to the largest
            // unsigned and fails the next test like any other that has no stream. The stream is
            // kept for the mdhd box of the same track, which comes later.
            const unsigned number = avio_rb32(&in) - 1;
            stream = number < file.nb_streams ? file.streams[number] : nullptr;
            if (!stream || stream->codecpar->codec_type != AVMEDIA_TYPE_SUBTITLE ||
                stream->disposition & AV_DISPOSITION_DEFAULT)
                break;
            avio_seek(&out, begin + 1, SEEK_SET);
            // Bit 0 says that the track is enabled. The other flags stay as the library wrote
            // them.
            avio_wb24(&out, flags & ~1U);
            break;
        }
        case MKTAG('m', 'd', 'h', 'd'): {
            const AVDictionaryEntry* const entry =
                stream ? av_dict_get(stream->metadata, "language", nullptr, 0) : nullptr;
            const std::string_view language = entry ? entry->value : "";
            // The packed form has room for three lower-case letters and nothing else, so other
            // languages keep what the library wrote.
            if (language.size() != 3 || !std::ranges::all_of(language, [](char c) { return c >= 'a' && c <= 'z'; }))
                break;
            // Between the times and the language stand the time scale with 4 bytes and the
            // duration with 4 or 8.
            avio_seek(&out, behindTimes + (isLong ? 12 : 8), SEEK_SET);
            // Five bits for each letter, with a as 1: "eng" gives 5, 14 and 7, which makes 0x15C7.
            avio_wb16(&out, (language[0] - 0x60U) << 10 | (language[1] - 0x60U) << 5 | (language[2] - 0x60U));
            break;
        }
        default:
            break;
        }
    };
    ForEachBox(in, std::numeric_limits<int64_t>::max(), take);
    avio_flush(&out);
}
} // namespace

HRESULT FileMuxer::Create(const char* container, AVIOContext* io, bool canSeek, std::function<IoPtr()> readBack)
{
    return Guarded([&] {
        Close();
        AVFormatContext* context = nullptr;
        Check(avformat_alloc_output_context2(&context, nullptr, container, nullptr));
        m_context.reset(context);
        context->pb = io;
        // The first flag says that io belongs to the caller, so the library doesn't close it. The
        // second keeps volatile data, such as the library's version, out of the file.
        context->flags |= AVFMT_FLAG_CUSTOM_IO | AVFMT_FLAG_BITEXACT;
        // Muxers look at this before they go back to correct something, and so does
        // HasLateChapters.
        if (!canSeek)
            io->seekable = 0;
        const auto set = [&](std::span<const Container::Option> options) {
            for (const auto& [key, value] : options)
                m_options.Set(key, value);
        };
        const Container& row = FindContainer(container);
        m_isByClock = !row.takesAnyOrder;
        set(row.options);
        if (!canSeek)
            set(row.optionsOfStream);
        // Reading back serves the MP4 family alone, and there only a target in which bytes can be
        // moved and patched.
        m_readBack = canSeek && HasFlags() ? std::move(readBack) : nullptr;
        if (m_readBack)
        {
            // With faststart the trailer moves the media data back to make room for the index. For
            // that the library opens the file a second time, through io_open, which ignores the
            // name and takes the reader from m_readBack. opaque points to this object, so it has
            // to stay where it is while the context lives.
            m_options.Set("movflags", "faststart");
            context->opaque = this;
            context->io_open = [](AVFormatContext* self, AVIOContext** io, const char*, int, AVDictionary**) {
                IoPtr back = static_cast<FileMuxer*>(self->opaque)->m_readBack();
                *io = back.release();
                return *io ? 0 : AVERROR(EIO);
            };
            context->io_close2 = [](AVFormatContext*, AVIOContext* io) {
                // Owns the reader and frees it on return, after the error has been read.
                const IoPtr closed(io);
                return closed->error; // the library asks nowhere else whether it could read
            };
        }
        return S_OK;
    });
}

HRESULT FileMuxer::AddStream(const AVCodecParameters& parameters, AVRational timeBase, int* stream,
                             const std::string& language, const std::string& name, AVRational frameRate)
{
    return Guarded([&] {
        AVStream* added = avformat_new_stream(m_context.get(), nullptr);
        if (!added)
            throw std::bad_alloc();
        Check(avcodec_parameters_copy(added->codecpar, &parameters));
        // A code that means nothing or another codec in this container would make a wrong file or
        // a failing header. With 0 the muxer chooses its own.
        if (!Knows(added->codecpar->codec_tag, parameters.codec_id))
            added->codecpar->codec_tag = 0; // the container's own
        // This is a wish: the library may choose another time base when it writes the header.
        added->time_base = timeBase;
        added->avg_frame_rate = frameRate;
        m_tracks.push_back({added});
        if (!language.empty())
            av_dict_set(&added->metadata, "language", GetLanguageFor(m_context->oformat->name, language).c_str(), 0);
        if (!name.empty())
            av_dict_set(&added->metadata, "title", name.c_str(), 0);
        if (!name.empty() && HasFlags()) // where players look in MP4 and its family
            av_dict_set(&added->metadata, "handler_name", name.c_str(), 0);
        *stream = added->index;
        return S_OK;
    });
}

// Those of the index's place.
bool FileMuxer::HasFlags() const
{
    // Looks for the option in the muxer itself instead of comparing names, so it also serves as
    // the test for MP4 and its family.
    return m_context->priv_data && av_opt_find(m_context->priv_data, "movflags", nullptr, 0, 0);
}
bool FileMuxer::Knows(unsigned code, AVCodecID codec) const
{
    const AVOutputFormat& container = *m_context->oformat;
    return code && container.codec_tag && av_codec_get_id(container.codec_tag, code) == codec;
}

// A first chapter that starts at 50'000'000 (5 s) gets a nameless one from 0 to 5 s in front,
// added by a call of this same method. That call starts at 0 and so doesn't repeat itself.
HRESULT FileMuxer::AddChapter(REFERENCE_TIME start, REFERENCE_TIME end, const std::string& name)
{
    return Guarded([&] {
        // In MP4 and its family chapters are a track, which begins with the file.
        if (!m_context->nb_chapters && start > 0 && HasFlags())
            AddChapter(0, start, "");
        // Comes from the library's allocator because the context frees its chapters with it.
        auto* chapter = static_cast<AVChapter*>(av_mallocz(sizeof(AVChapter)));
        if (!chapter)
            throw std::bad_alloc();
        *chapter = {m_context->nb_chapters, MediaTimeBase, start, end, nullptr};
        int count = static_cast<int>(m_context->nb_chapters);
        // On failure the list and its count stay as they were, so the new chapter is all there is
        // to free.
        const int added = av_dynarray_add_nofree(&m_context->chapters, &count, chapter);
        if (added < 0)
        {
            av_free(chapter);
            throw std::bad_alloc();
        }
        m_context->nb_chapters = static_cast<unsigned>(count);
        av_dict_set(&chapter->metadata, "title", name.c_str(), 0);
        return S_OK;
    });
}

// In MP4 and its family a chapter behind the last picture makes the film longer, and a film that was cut off is shorter
// than it said.
bool FileMuxer::HasLateChapters() const
{
    return HasFlags() && m_context->pb->seekable;
}

// Goes from the last chapter to the first, which needs them in the order of their times. With
// m_end at 60 s, a chapter from 70 to 90 s is freed, one from 50 to 70 s is cut to 60 s, and there
// the walk ends. count refers to the context's own number, so the list shrinks with it.
void FileMuxer::CutChapters()
{
    for (unsigned& count = m_context->nb_chapters; count > 0; --count)
    {
        AVChapter*& last = m_context->chapters[count - 1];
        last->end = std::min(last->end, m_end);
        if (last->start < last->end)
            return;
        av_dict_free(&last->metadata);
        av_freep(&last);
    }
}

HRESULT FileMuxer::WriteHeader()
{
    // Callers needn't know whether the header is there: a second call just gives the present
    // result. A header that failed isn't tried again.
    if (m_hasHeader || FAILED(m_result))
        return m_result;
    m_hasHeader = true;
    // Players end a song where its edit list says, which counts in milliseconds unless it is told otherwise.
    if (HasFlags() && m_context->nb_streams == 1 && m_context->streams[0]->codecpar->codec_type == AVMEDIA_TYPE_AUDIO)
        SetOption("movie_timescale", m_context->streams[0]->codecpar->sample_rate);
    // Hides late chapters from the header by their count alone. The list itself stays, and the
    // trailer finds it once the count is back.
    const unsigned chapters = m_context->nb_chapters;
    if (HasLateChapters())
        m_context->nb_chapters = 0;
    const CPlainLocale locale;
    Keep(avformat_write_header(m_context.get(), &m_options));
    m_context->nb_chapters = chapters;
    return m_result;
}

// In the order of the file.
static int64_t GetPlace(const AVPacket& packet)
{
    return packet.dts == AV_NOPTS_VALUE ? packet.pts : packet.dts;
}

// Takes over the packet. The header has to come before the times are converted, since it settles
// the time base of the stream.
HRESULT FileMuxer::Write(int stream, PacketPtr packet, AVRational timeBase)
{
    if (!m_context)
        return E_UNEXPECTED;
    const HRESULT hr = WriteHeader();
    if (FAILED(hr))
        return hr;
    const CPlainLocale locale;
    packet->stream_index = stream;
    av_packet_rescale_ts(packet.get(), timeBase, m_context->streams[stream]->time_base);
    if (packet->duration > INT_MAX) // subtitles without an end: some containers take nothing longer
        packet->duration = 0;
    // Subtitles don't count for the end of the film, by which CutChapters trims.
    if (m_context->streams[stream]->codecpar->codec_type != AVMEDIA_TYPE_SUBTITLE && packet->pts != AV_NOPTS_VALUE)
        m_end = std::max(m_end,
                         ToMediaTime(packet->pts + packet->duration, m_context->streams[stream]->time_base));
    // With one stream there is nothing to interleave, so the packet passes by the queues.
    if (m_tracks.size() < 2)
        return Keep(av_write_frame(m_context.get(), packet.get()));
    return Guarded([&] {
        // Counted before the move, which leaves packet null.
        m_bytes += static_cast<size_t>(packet->size);
        m_tracks[static_cast<size_t>(stream)].packets.push_back(std::move(packet));
        return WriteReady(false);
    });
}

HRESULT FileMuxer::End(int stream)
{
    if (!m_context)
        return S_OK;
    // An empty queue of this track no longer holds up the others, so their packets may be due now.
    m_tracks[static_cast<size_t>(stream)].hasEnded = true;
    return WriteReady(false);
}

// Compares the fronts of the queues, each in its own time base. At equal times the lower stream
// number wins, as only a strictly earlier packet replaces the one found. Null if nothing waits.
FileMuxer::Track* FileMuxer::FindEarliest()
{
    Track* earliest = nullptr;
    const auto isEarlier = [](const Track& one, const Track& other) {
        return av_compare_ts(GetPlace(*one.packets.front()), one.stream->time_base, GetPlace(*other.packets.front()),
                             other.stream->time_base) < 0;
    };
    for (Track& track : m_tracks)
    {
        if (!track.packets.empty() && (!earliest || isEarlier(track, *earliest)))
            earliest = &track;
    }
    return earliest;
}

// Subtitles have long gaps, and nothing holds them up: nobody waits for them here.
bool FileMuxer::MustWait() const
{
    // Above the limit of 32 MiB the earliest packet goes out even if a track is empty. A packet
    // which that track brings later may then be behind the file's time, and KeepInOrder deals with
    // it.
    return m_bytes <= MostWaiting && std::ranges::any_of(m_tracks, [&](const Track& track) {
               return track.packets.empty() && !track.hasEnded &&
                      track.stream->codecpar->codec_type != AVMEDIA_TYPE_SUBTITLE;
           });
}

bool FileMuxer::IsFilling() const
{
    // True from above 16 MiB, half the limit, so that a caller can react before MustWait gives up.
    return m_bytes > MostWaiting / 2;
}

HRESULT FileMuxer::WriteReady(bool isEnd)
{
    const CPlainLocale locale;
    HRESULT hr = m_result;
    for (Track* track = nullptr; SUCCEEDED(hr) && (track = FindEarliest()) && (isEnd || !MustWait());)
    {
        // Has to run before the packet leaves its queue, because it looks at the front of each
        // track.
        BeginAtZero();
        PacketPtr packet = std::move(track->packets.front());
        track->packets.pop_front();
        m_bytes -= static_cast<size_t>(packet->size);
        if (m_isByClock)
            KeepInOrder(*packet, *track);
        hr = Keep(av_write_frame(m_context.get(), packet.get()));
    }
    return hr;
}

// The library judges by the first packet alone whether all have to move.
void FileMuxer::BeginAtZero()
{
    // Runs once, before the first packet of the file. Containers that can hold negative times need
    // no shift.
    if (std::exchange(m_hasBegun, true) || m_context->oformat->flags & AVFMT_TS_NEGATIVE)
        return;
    // Finds the shift, in microseconds, that brings the earliest waiting start to 0. Sound that
    // starts at -1024 in 1/48000 gives 21333. Positive starts change nothing, and all streams move
    // by the same amount, so they stay in step.
    for (const Track& track : m_tracks)
        if (!track.packets.empty() && track.packets.front()->pts != AV_NOPTS_VALUE)
            m_context->output_ts_offset =
                std::max(m_context->output_ts_offset,
                         -av_rescale_q(track.packets.front()->pts, track.stream->time_base, AV_TIME_BASE_Q));
}

// The library ends the process over some files whose packets go back in time.
void FileMuxer::KeepInOrder(AVPacket& packet, Track& track)
{
    if (packet.dts == AV_NOPTS_VALUE)
        return;
    const AVRational timeBase = track.stream->time_base;
    if (m_latest != NoMediaTime && packet.dts < FromMediaTime(m_latest, timeBase))
    {
        // Moves a late packet up to the time of the file, and at least one tick behind the last of
        // its own track. In milliseconds, with the file at 500, a packet with dts and pts 460 and
        // duration 100 gets dts 500. The shift of 40 makes pts 500 and duration 60, so it still
        // ends at 560. A pts that is already at or behind the new dts stays.
        packet.dts = std::max(FromMediaTime(m_latest, timeBase), track.latest + 1);
        const int64_t shift = std::max<int64_t>(0, packet.dts - packet.pts);
        packet.pts += shift;
        packet.duration = std::max<int64_t>(0, packet.duration - shift);
    }
    track.latest = packet.dts;
    m_latest = std::max(m_latest, ToMediaTime(packet.dts, timeBase));
}

HRESULT FileMuxer::Finish(bool inHurry)
{
    if (!m_context)
        return S_OK;
    // A file that got no packets still needs its header before the trailer.
    HRESULT hr = WriteHeader();
    // Clears this one flag, so the trailer skips the second pass over the file.
    if (inHurry && HasFlags())
        av_opt_set(m_context->priv_data, "movflags", "-faststart", 0);
    if (SUCCEEDED(hr))
        hr = WriteReady(true);
    // Must come before the trailer, which writes the chapters.
    if (HasLateChapters())
        CutChapters();
    const CPlainLocale locale;
    int code = SUCCEEDED(hr) ? av_write_trailer(m_context.get()) : 0;
    // Corrects the headers only in a complete file. If no reader comes back, the file stays as the
    // library wrote it, and that is no failure.
    if (const IoPtr written = SUCCEEDED(hr) && code >= 0 && m_readBack ? m_readBack() : nullptr)
    {
        CorrectTracks(*m_context, *written);
        code = written->error;
    }
    // Resets m_result too, which is why the outcome is kept in hr and code.
    Close();
    return FAILED(hr) ? hr : code < 0 ? HResultFromAv(code) : S_OK;
}

// After a failure the library can't go on with this file.
HRESULT FileMuxer::Keep(int code)
{
    return m_result = code < 0 ? HResultFromAv(code) : S_OK;
}

void FileMuxer::Close()
{
    // Frees the streams as well, to which the tracks point, so the tracks have to go along. The
    // caller's io stays open.
    m_context.reset();
    m_tracks.clear();
    m_bytes = 0;
    m_latest = NoMediaTime;
    m_end = 0;
    m_result = S_OK;
    m_hasHeader = m_hasBegun = false;
}
} // namespace Media
