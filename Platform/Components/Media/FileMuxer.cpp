/*
 * Writes coded packets into a container through libavformat, with the bytes going to an
 * AVIOContext of the caller. Create comes first, then AddStream and AddChapter; the header is put
 * off until the first Write, or until Finish if no packet came. A failed header or packet stays in
 * m_result, and later writes return it until Close clears it. Finish adds the trailer and closes,
 * after which the object can take a new file.
 */
#include "FileMuxer.h"

#include <algorithm>

namespace Media
{
namespace
{
// Applies only when both container and canSeek match, so an option wanted either way needs two
// rows, as id3v2_version has for mp3.
struct OptionRow
{
    const char* container;
    bool canSeek;
    const char *key, *value;
};
// Whatever stands in a stream, a piece is written at least so often (in microseconds).
constexpr char LongestPiece[] = "10000000";
// A container can match several rows: mp4 without seeking gets movflags and frag_duration, while
// mp4 with seeking gets nothing from here.
constexpr OptionRow Options[] = {
    // Without a way back: pieces that each carry their own index.
    {"mp4", false, "movflags", "frag_keyframe+delay_moov+default_base_moof"},
    {"ipod", false, "movflags", "frag_keyframe+delay_moov+default_base_moof"},
    {"mov", false, "movflags", "frag_keyframe+delay_moov+default_base_moof"},
    {"mp4", false, "frag_duration", LongestPiece},
    {"ipod", false, "frag_duration", LongestPiece},
    {"mov", false, "frag_duration", LongestPiece},
    {"mp3", true, "id3v2_version", "0"}, // tags come later, from whoever has them
    {"mp3", false, "id3v2_version", "0"},
    {"mp3", false, "write_xing", "0"},
};
} // namespace

HRESULT FileMuxer::Create(const char* container, AVIOContext* io, bool canSeek, std::function<IoPtr()> readBack)
{
    return Guarded([&] {
        Close();
        AVFormatContext* context = nullptr;
        Check(avformat_alloc_output_context2(&context, nullptr, container, nullptr));
        m_context.reset(context);
        context->pb = io;
        // The first flag tells the library that io isn't its own to close; the second keeps its
        // version out of the file.
        context->flags |= AVFMT_FLAG_CUSTOM_IO | AVFMT_FLAG_BITEXACT;
        if (!canSeek)
            io->seekable = 0;
        for (const OptionRow& row : Options)
        {
            if (row.canSeek == canSeek && std::string_view(row.container) == container)
                m_options.Set(row.key, row.value);
        }
        m_readBack = std::move(readBack);
        // With faststart the index moves to the front at the end, and for that the library has to
        // read what it wrote. It opens the file again through io_open, which gets its reader from
        // m_readBack. The callbacks find this object through opaque, so it must not move.
        if (m_readBack && canSeek && HasFlags())
        {
            m_options.Set("movflags", "faststart");
            context->opaque = this;
            context->io_open = [](AVFormatContext* self, AVIOContext** io, const char*, int, AVDictionary**) {
                IoPtr back = static_cast<FileMuxer*>(self->opaque)->m_readBack();
                *io = back.release();
                return *io ? 0 : AVERROR(EIO);
            };
            context->io_close2 = [](AVFormatContext*, AVIOContext* io) {
                IoPtr closed(io);
                return 0;
            };
        }
        return S_OK;
    });
}

HRESULT FileMuxer::AddStream(const AVCodecParameters& parameters, AVRational timeBase, int* stream,
                             const std::string& language, const std::string& name)
{
    return Guarded([&] {
        AVStream* added = avformat_new_stream(m_context.get(), nullptr);
        if (!added)
            throw std::bad_alloc();
        Check(avcodec_parameters_copy(added->codecpar, &parameters));
        // A tag from the source may mean nothing here, or another codec, so it is kept only if
        // this container maps it to the same one.
        if (!Knows(added->codecpar->codec_tag, parameters.codec_id))
            added->codecpar->codec_tag = 0; // the container's own
        // Only a wish: writing the header may change it.
        added->time_base = timeBase;
        if (!language.empty())
            av_dict_set(&added->metadata, "language", language.c_str(), 0);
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
    return m_context->priv_data && av_opt_find(m_context->priv_data, "movflags", nullptr, 0, 0);
}
bool FileMuxer::Knows(unsigned code, AVCodecID codec) const
{
    const AVOutputFormat& container = *m_context->oformat;
    // False for a tag of 0 and for containers without a tag table.
    return code && container.codec_tag && av_codec_get_id(container.codec_tag, code) == codec;
}

HRESULT FileMuxer::AddChapter(REFERENCE_TIME start, REFERENCE_TIME end, const std::string& name)
{
    return Guarded([&] {
        auto* chapter = static_cast<AVChapter*>(av_mallocz(sizeof(AVChapter)));
        if (!chapter)
            throw std::bad_alloc();
        *chapter = {m_context->nb_chapters, MediaTimeBase, start, end, nullptr};
        // The library counts in int here, the context in unsigned, so the count goes through a
        // copy.
        int count = static_cast<int>(m_context->nb_chapters);
        const int added = av_dynarray_add_nofree(&m_context->chapters, &count, chapter);
        // On failure the old array stays as it was, and only the new chapter has to be freed. Once
        // added, it belongs to the context.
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

HRESULT FileMuxer::WriteHeader()
{
    if (m_hasHeader || FAILED(m_result))
        return m_result;
    // Set before the attempt, so the header is tried only once.
    m_hasHeader = true;
    return Keep(avformat_write_header(m_context.get(), &m_options));
}

HRESULT FileMuxer::Write(int stream, PacketPtr packet, AVRational timeBase)
{
    if (!m_context)
        return E_UNEXPECTED;
    const HRESULT hr = WriteHeader();
    if (FAILED(hr))
        return hr;
    packet->stream_index = stream;
    // Has to follow WriteHeader, which settles the time base of the stream.
    av_packet_rescale_ts(packet.get(), timeBase, m_context->streams[stream]->time_base);
    if (packet->duration > INT_MAX) // subtitles without an end: some containers take nothing longer
        packet->duration = 0;
    // A lone stream has nothing to be sorted against, so its packets needn't wait in the library's
    // queue.
    const int code = m_context->nb_streams == 1 ? av_write_frame(m_context.get(), packet.get())
                                                : av_interleaved_write_frame(m_context.get(), packet.get());
    return Keep(code);
}

HRESULT FileMuxer::Finish(bool inHurry)
{
    if (!m_context)
        return S_OK;
    const HRESULT hr = WriteHeader();
    // Takes out this one flag and leaves the others; the index then stays at the end, without the
    // second pass.
    if (inHurry && HasFlags())
        av_opt_set(m_context->priv_data, "movflags", "-faststart", 0);
    // A trailer is allowed only after a good header. Both results are held in locals because Close
    // resets m_result.
    const int code = SUCCEEDED(hr) ? av_write_trailer(m_context.get()) : 0;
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
    m_context.reset();
    m_result = S_OK;
    m_hasHeader = false;
}
} // namespace Media
