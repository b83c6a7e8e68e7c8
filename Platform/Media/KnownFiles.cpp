#include "KnownFiles.h"

#include "Media/LibraryTypes.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <list>
#include <numeric>
#include <span>

namespace Media
{
namespace
{
constexpr size_t MostFiles = 4;
constexpr size_t MostBytes = 32 << 20; // of all tables and covers; besides, up to 5 MB of each file are read ahead

// Subtitles of DVDs count from the corner of the screen. Where their header doesn't tell its size, players take a
// whole one for every small film, and the size of a large one.
void TellScreen(const Input& input, AVCodecParameters& subtitle)
{
    constexpr int Width = 720, Pal = 576, Ntsc = 480;
    const std::span streams(input->streams, input->nb_streams);
    const auto film = std::ranges::find_if(streams, [](const AVStream* stream) { return IsFilm(*stream); });
    const std::string header(reinterpret_cast<const char*>(subtitle.extradata),
                             static_cast<size_t>(subtitle.extradata_size));
    if (film == streams.end() || header.find("size:") != header.npos)
        return;
    int width = (*film)->codecpar->width, height = (*film)->codecpar->height;
    if (width <= Width && height <= Pal)
    {
        width = Width;
        height = height == Ntsc || height == Ntsc / 2 ? Ntsc : Pal;
    }
    const std::string told = "size: " + std::to_string(width) + "x" + std::to_string(height) + "\n" + header;
    SetExtraData(subtitle, told.data(), told.size());
}

// The type shows pictures upright, as the decoder will give them; the parameters stay as stored.
MediaStream DescribeStream(const Input& input, const StreamFacts& facts)
{
    AVStream& source = *input->streams[facts.index];
    CStreamParameters parameters(*source.codecpar);
    parameters->codec_id = GetCodec(*parameters);
    if (parameters->codec_id == AV_CODEC_ID_DVD_SUBTITLE)
        TellScreen(input, *parameters);
    // The container's word on the aspect counts more than the pictures' own.
    parameters->sample_aspect_ratio = av_guess_sample_aspect_ratio(input.Context(), &source, nullptr);
    if (parameters->codec_id == AV_CODEC_ID_DVVIDEO && parameters->field_order == AV_FIELD_UNKNOWN)
        parameters->field_order = AV_FIELD_BB; // the library tells it only with each picture
    const AVRational rate =
        facts.frameRate > 0 ? av_guess_frame_rate(input.Context(), &source, nullptr) : AVRational{0, 1};
    MediaStream stream = StreamFromParameters(*parameters, source.time_base, rate);
    stream.firstAspect = source.codecpar->sample_aspect_ratio;
    // Of the whole film only where the container counts its pictures.
    if (rate.num > 0 && source.nb_frames > 0 && std::abs(av_q2d(source.avg_frame_rate) / av_q2d(rate) - 1) > 0.05)
        stream.averageRate = source.avg_frame_rate;
    if (facts.width != parameters->width && stream.type.VideoInfo2())
    {
        auto* info = reinterpret_cast<VIDEOINFOHEADER2*>(stream.type.pbFormat);
        std::swap(info->bmiHeader.biWidth, info->bmiHeader.biHeight);
        std::swap(info->dwPictAspectRatioX, info->dwPictAspectRatioY);
    }
    return stream;
}

std::vector<MediaStream> DescribeStreams(const Input& input, const MediaFacts& facts)
{
    std::vector<MediaStream> streams(input->nb_streams);
    for (const StreamFacts& stream : facts.streams)
        streams[static_cast<size_t>(stream.index)] = DescribeStream(input, stream);
    return streams;
}

size_t CountBytes(const Input& input)
{
    size_t bytes = 0;
    for (const AVStream* const stream : std::span(input->streams, input->nb_streams))
        bytes += static_cast<size_t>(stream->attached_pic.size) +
                 static_cast<size_t>(avformat_index_get_entries_count(stream)) * sizeof(AVIndexEntry);
    return bytes;
}

struct Entry
{
    FileIdentity identity;
    std::shared_ptr<KnownFile> file;
};
std::mutex entriesLock;
std::list<Entry> entries; // the one that was needed last comes first
} // namespace

KnownFile::KnownFile(const Input& input, REFERENCE_TIME earliest)
    : reader(input->iformat->name), facts(DescribeMedia(input)), streams(DescribeStreams(input, facts)),
      start(earliest), bytes(CountBytes(input))
{
}

Input KnownFile::TakeUnread(IByteReader* bytesReader)
{
    const std::lock_guard lock(m_lock);
    if (m_unread.Context())
        m_unread.SetReader(bytesReader);
    return std::move(m_unread);
}

void KnownFile::KeepUnread(Input input)
{
    if (!input.CanChangeReader())
        return;
    input.SetReader(nullptr);
    const std::lock_guard lock(m_lock);
    m_unread = std::move(input);
}

std::optional<TagList> KnownFile::GetAllTags()
{
    const std::lock_guard lock(m_lock);
    return m_allTags;
}

void KnownFile::KeepAllTags(const TagList& tags)
{
    const std::lock_guard lock(m_lock);
    m_allTags = tags;
}

std::optional<FileIdentity> IdentifyFile(IByteReader* reader)
{
    using namespace std::chrono;
    constexpr seconds coarsestClock{2}; // of file systems: a second change within one tick shows no more
    FileIdentity identity;
    if (FAILED(reader->GetIdentity(&identity)))
        return std::nullopt;
    const auto age = system_clock::now().time_since_epoch() - nanoseconds(identity.changed);
    return age > coarsestClock ? std::optional(identity) : std::nullopt;
}

std::shared_ptr<KnownFile> FindKnownFile(const FileIdentity& identity)
{
    const std::lock_guard lock(entriesLock);
    const auto found = std::ranges::find(entries, identity, &Entry::identity);
    if (found == entries.end())
        return nullptr;
    entries.splice(entries.begin(), entries, found);
    return found->file;
}

void RememberFile(const FileIdentity& identity, std::shared_ptr<KnownFile> file)
{
    std::list<Entry> forgotten; // closed without the lock
    const std::lock_guard lock(entriesLock);
    entries.push_front({identity, std::move(file)});
    size_t bytes = 0, count = 0;
    const auto isTooMuch = [&](const Entry& entry) {
        bytes += entry.file->bytes;
        return ++count > MostFiles || bytes > MostBytes;
    };
    forgotten.splice(forgotten.end(), entries, std::ranges::find_if(entries, isTooMuch), entries.end());
}
} // namespace Media
