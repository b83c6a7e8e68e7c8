// The clips are read from their files: the library's own reading goes by whole packets' times, and so loses pictures
// where a playlist cuts into a group of them.
#include "BluRayDisc.h"

#include "Languages.h"

#include <KavoVideoDiscs.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <span>

extern "C"
{
#include <libavutil/intreadwrite.h>
#include <libbluray/bluray.h>
#include <libbluray/clpi_data.h>
#include <libbluray/filesystem.h>
#include <libbluray/log_control.h>
}

namespace Discs
{
namespace
{
struct Deleter
{
    void operator()(BLURAY* disc) const { bd_close(disc); }
    void operator()(BLURAY_TITLE_INFO* info) const { bd_free_title_info(info); }
    void operator()(CLPI_CL* clip) const { bd_free_clpi(clip); }
    void operator()(BD_FILE_H* file) const { file->close(file); }
};
template <class T> using Owner = std::unique_ptr<T, Deleter>;

// The library's reader of images prints when it is given anything else.
bool IsUdfImage(const std::filesystem::path& path)
{
    std::ifstream image(path, std::ios::binary);
    char descriptor[2048];
    image.seekg(16 * sizeof(descriptor));
    for (int left = 32; left > 0 && image.read(descriptor, sizeof(descriptor)); --left)
        if (std::string_view(descriptor + 1, 4) == "NSR0")
            return true;
    return false;
}

Owner<BLURAY> OpenDisc(const std::filesystem::path& path)
{
    [[maybe_unused]] static const bool isQuiet = (bd_set_debug_handler([](const char*) {}), true);
    Owner<BLURAY> disc(is_directory(path) || IsUdfImage(path) ? bd_open(path.c_str(), nullptr) : nullptr);
    const BLURAY_DISC_INFO* const info = disc ? bd_get_disc_info(disc.get()) : nullptr;
    if (info && (info->aacs_detected || info->bdplus_detected))
        AtlThrow(VIDEODISC_E_COPY_PROTECTED);
    if (!info || !info->bluray_detected)
        ThrowDamaged();
    return disc;
}

// ------------------------------------------------------------------------------------------------------------ tracks
constexpr std::pair<int, AVCodecID> Codecs[] = {
    {BLURAY_STREAM_TYPE_VIDEO_MPEG1, AV_CODEC_ID_MPEG1VIDEO}, {BLURAY_STREAM_TYPE_VIDEO_MPEG2, AV_CODEC_ID_MPEG2VIDEO},
    {BLURAY_STREAM_TYPE_VIDEO_VC1, AV_CODEC_ID_VC1},          {BLURAY_STREAM_TYPE_VIDEO_H264, AV_CODEC_ID_H264},
    {BLURAY_STREAM_TYPE_VIDEO_HEVC, AV_CODEC_ID_HEVC},        {BLURAY_STREAM_TYPE_AUDIO_MPEG1, AV_CODEC_ID_MP2},
    {BLURAY_STREAM_TYPE_AUDIO_MPEG2, AV_CODEC_ID_MP2},        {BLURAY_STREAM_TYPE_AUDIO_LPCM, AV_CODEC_ID_PCM_BLURAY},
    {BLURAY_STREAM_TYPE_AUDIO_AC3, AV_CODEC_ID_AC3},          {BLURAY_STREAM_TYPE_AUDIO_AC3PLUS, AV_CODEC_ID_EAC3},
    {BLURAY_STREAM_TYPE_AUDIO_TRUHD, AV_CODEC_ID_TRUEHD},     {BLURAY_STREAM_TYPE_AUDIO_DTS, AV_CODEC_ID_DTS},
    {BLURAY_STREAM_TYPE_AUDIO_DTSHD, AV_CODEC_ID_DTS},        {BLURAY_STREAM_TYPE_AUDIO_DTSHD_MASTER, AV_CODEC_ID_DTS},
};
// By their codes in the tables.
constexpr AVRational FrameRates[] = {{0, 1},        {24000, 1001}, {24, 1}, {25, 1},
                                     {30000, 1001}, {0, 1},        {50, 1}, {60000, 1001}};
constexpr SIZE PictureSizes[] = {{},          {720, 480},   {720, 576}, {720, 480},  {1920, 1080},
                                 {1280, 720}, {1920, 1080}, {720, 576}, {3840, 2160}};

AVCodecID GetCodec(const BLURAY_STREAM_INFO& stream)
{
    const auto row = std::ranges::find(Codecs, stream.coding_type, &std::pair<int, AVCodecID>::first);
    return row == std::end(Codecs) ? AV_CODEC_ID_NONE : row->second;
}

Track DescribePicture(const BLURAY_STREAM_INFO& stream)
{
    const SIZE size = PictureSizes[stream.format < std::size(PictureSizes) ? stream.format : 0];
    return {.kind = AVMEDIA_TYPE_VIDEO,
            .codec = GetCodec(stream),
            .id = stream.pid,
            .width = size.cx,
            .height = size.cy,
            .frameRate = FrameRates[stream.rate < std::size(FrameRates) ? stream.rate : 0]};
}

Track DescribeSound(const BLURAY_STREAM_INFO& stream)
{
    return {.kind = AVMEDIA_TYPE_AUDIO,
            .codec = GetCodec(stream),
            .id = stream.pid,
            .language = GetTwoLetterCode({reinterpret_cast<const char*>(stream.lang), 3}),
            .sampleRate = stream.rate == BLURAY_AUDIO_RATE_96    ? 96000
                          : stream.rate == BLURAY_AUDIO_RATE_192 ? 192000
                                                                 : 48000,
            .channels = stream.format == BLURAY_AUDIO_FORMAT_MONO     ? 1
                        : stream.format == BLURAY_AUDIO_FORMAT_STEREO ? 2
                                                                      : 6};
}

std::vector<Track> GetTracks(const BLURAY_CLIP_INFO& clip)
{
    std::vector<Track> tracks;
    if (clip.video_stream_count)
        tracks.push_back(DescribePicture(clip.video_streams[0]));
    for (const BLURAY_STREAM_INFO& stream : std::span(clip.audio_streams, clip.audio_stream_count))
        tracks.push_back(DescribeSound(stream));
    return tracks;
}

Ticks GetLength(const BLURAY_CLIP_INFO& clip)
{
    return static_cast<Ticks>(clip.out_time - clip.in_time);
}

// The longest clip tells the streams: the first may be a maker's sign.
Playlist Describe(const BLURAY_TITLE_INFO& info, unsigned angle)
{
    Playlist playlist{info.playlist, angle, static_cast<Ticks>(info.duration)};
    playlist.tracks = GetTracks(*std::ranges::max_element(std::span(info.clips, info.clip_count), {}, GetLength));
    for (const BLURAY_TITLE_CHAPTER& chapter : std::span(info.chapters, info.chapter_count))
        if (chapter.start < info.duration)
            playlist.chapterStarts.push_back(static_cast<Ticks>(chapter.start));
    return playlist;
}

// A sound is the same in all clips by its place in their tables.
std::vector<int> GetIds(const std::vector<Track>& tracks, const BLURAY_CLIP_INFO& clip)
{
    const std::vector<Track> here = GetTracks(clip);
    std::vector<int> ids;
    for (size_t i = 0; i < tracks.size(); ++i)
        ids.push_back(i < here.size() && here[i].kind == tracks[i].kind ? here[i].id : -1);
    return ids;
}

// ------------------------------------------------------------------------------------------------------------- clips
constexpr int64_t PacketSize = 192, PacketsInUnit = 32, PacketsInBlock = 16 * PacketsInUnit;
constexpr uint8_t SyncByte = 0x47, CopyPermissionBits = 0xC0;

struct EntryPoint
{
    Ticks time;
    int64_t packet;
};

// The packets of a clip in which one clock runs, with the places where decoding can start.
struct Sequence
{
    std::string file;
    int64_t first = 0, end = 0;
    std::vector<EntryPoint> entries;
};

std::vector<EntryPoint> GetEntryPoints(const CLPI_CL& clip)
{
    std::vector<EntryPoint> entries;
    if (!clip.cpi.num_stream_pid || !clip.cpi.entry)
        return entries;
    const CLPI_EP_MAP_ENTRY& map = clip.cpi.entry[0];
    for (int fine = 0, coarse = 0; fine < map.num_ep_fine && map.num_ep_coarse > 0; ++fine)
    {
        while (coarse + 1 < map.num_ep_coarse && map.coarse[coarse + 1].ref_ep_fine_id <= fine)
            ++coarse;
        entries.push_back({(Ticks{map.coarse[coarse].pts_ep & ~1} << 19) + (Ticks{map.fine[fine].pts_ep} << 9),
                           int64_t{map.coarse[coarse].spn_ep & ~0x1FFFFu} + map.fine[fine].spn_ep});
    }
    return entries;
}

struct ClipName
{
    std::string number;
    int clock; // which of the clip's sequences
};

// For each item of a playlist. The library tells no clocks, and the first angle's clips for every angle.
std::vector<ClipName> ReadClipNames(BLURAY* disc, const Playlist& playlist)
{
    constexpr size_t ItemSize = 34, NameSize = 10;
    char path[40];
    std::snprintf(path, sizeof(path), "BDMV/PLAYLIST/%05u.mpls", playlist.number);
    void* data = nullptr;
    int64_t size = 0;
    if (!bd_read_file(disc, path, &data, &size))
        ThrowDamaged();
    const std::unique_ptr<void, decltype(&std::free)> owner(data, std::free);
    const auto bytes = [&](size_t at, size_t count) {
        if (at + count > static_cast<size_t>(size))
            ThrowDamaged();
        return static_cast<const uint8_t*>(data) + at;
    };
    std::vector<ClipName> names;
    const size_t list = AV_RB32(bytes(8, 4));
    for (size_t at = list + 10, left = AV_RB16(bytes(list + 6, 2)); left > 0; --left, at += 2 + AV_RB16(bytes(at, 2)))
    {
        const uint8_t* const item = bytes(at, ItemSize);
        const bool isOther = playlist.angle > 0 && item[12] & 0x10 && playlist.angle < *bytes(at + ItemSize, 1);
        const uint8_t* const name =
            isOther ? bytes(at + ItemSize + 2 + (playlist.angle - 1) * NameSize, NameSize) : item + 2;
        if (!std::all_of(name, name + 5, av_isdigit)) // it becomes a path
            ThrowDamaged();
        names.push_back({{name, name + 5}, isOther ? name[9] : item[13]});
    }
    return names;
}

Sequence FindSequence(const CLPI_CL& clip, const ClipName& name, const BLURAY_CLIP_INFO& item)
{
    Sequence sequence{"BDMV/STREAM/" + name.number + ".m2ts", 0, clip.clip.num_source_packets, GetEntryPoints(clip)};
    const CLPI_STC_SEQ* found = nullptr;
    for (const CLPI_ATC_SEQ& part : std::span(clip.sequence.atc_seq, clip.sequence.num_atc_seq))
        for (int i = 0; i < part.num_stc_seq; ++i)
        {
            if (found)
                sequence.end = std::min<int64_t>(sequence.end, part.stc_seq[i].spn_stc_start);
            else if (part.offset_stc_id + i == name.clock)
                found = &part.stc_seq[i];
        }
    // The clip must hold the times that the playlist asks for.
    if (!found || found->spn_stc_start >= sequence.end || GetLength(item) < 0 ||
        item.in_time + TicksPerSecond < uint64_t{found->presentation_start_time} * 2 ||
        item.out_time > uint64_t{found->presentation_end_time} * 2 + TicksPerSecond)
        ThrowDamaged();
    sequence.first = found->spn_stc_start;
    std::erase_if(sequence.entries, [&](const EntryPoint& entry) {
        return entry.packet < sequence.first || entry.packet >= sequence.end;
    });
    return sequence;
}

// Hands out the packets of a sequence from one time to another.
class PacketWalk
{
public:
    PacketWalk(std::shared_ptr<BLURAY> disc, const Sequence& sequence, Ticks from, Ticks to)
        : m_disc(std::move(disc)), m_file(Owner<BD_FILE_H>(bd_open_file_dec(m_disc.get(), sequence.file.c_str()))),
          m_next(sequence.first), m_end(sequence.end)
    {
        for (const EntryPoint& entry : sequence.entries)
        {
            if (entry.time <= from)
                m_next = entry.packet;
            else if (entry.time > to)
                m_end = std::min(m_end, entry.packet);
        }
        m_ahead = m_next % PacketsInUnit; // images are read in whole units
        m_next -= m_ahead;
        if (!m_file || m_next >= m_end || m_file->seek(m_file.get(), m_next * PacketSize, SEEK_SET) < 0)
            ThrowDamaged();
    }

    bool operator()(std::vector<uint8_t>& packets)
    {
        const int64_t count = std::min(m_end - m_next, PacketsInBlock);
        if (count <= 0)
            return false;
        packets.resize(count * PacketSize);
        if (m_file->read(m_file.get(), packets.data(), count * PacketSize) != count * PacketSize)
            ThrowDamaged();
        for (size_t at = 0; at < packets.size(); at += PacketSize)
        {
            if (packets[at + 4] == SyncByte)
                continue;
            // Encryption leaves the beginning of each unit as it is.
            if (packets[at - at % (PacketsInUnit * PacketSize)] & CopyPermissionBits)
                AtlThrow(VIDEODISC_E_COPY_PROTECTED);
            ThrowDamaged();
        }
        packets.erase(packets.begin(), packets.begin() + std::min(std::exchange(m_ahead, 0), count) * PacketSize);
        m_next += count;
        return true;
    }

private:
    std::shared_ptr<BLURAY> m_disc;
    std::shared_ptr<BD_FILE_H> m_file;
    int64_t m_next, m_end, m_ahead = 0;
};
} // namespace

std::vector<std::vector<Playlist>> ReadPlaylists(const std::filesystem::path& path)
{
    const Owner<BLURAY> disc = OpenDisc(path);
    std::vector<std::vector<Playlist>> playlists;
    for (uint32_t title = 0, count = bd_get_titles(disc.get(), TITLES_ALL, 0); title < count; ++title)
    {
        std::vector<Playlist> angles;
        for (unsigned angle = 0, angleCount = 1; angle < angleCount; ++angle)
        {
            const Owner<BLURAY_TITLE_INFO> info(bd_get_title_info(disc.get(), title, angle));
            if (!info || !info->clip_count)
                break;
            angleCount = info->angle_count;
            angles.push_back(Describe(*info, angle));
        }
        if (!angles.empty())
            playlists.push_back(std::move(angles));
    }
    if (playlists.empty())
        ThrowDamaged();
    std::ranges::sort(playlists, {}, [](const std::vector<Playlist>& angles) { return angles.front().number; });
    return playlists;
}

Programme GetProgramme(const std::filesystem::path& path, const Playlist& playlist)
{
    const std::shared_ptr<BLURAY> disc = OpenDisc(path);
    const Owner<BLURAY_TITLE_INFO> info(bd_get_playlist_info(disc.get(), playlist.number, playlist.angle));
    if (!info || !bd_select_playlist(disc.get(), playlist.number) || !bd_select_angle(disc.get(), playlist.angle))
        ThrowDamaged();
    const std::vector<ClipName> names = ReadClipNames(disc.get(), playlist);
    Programme programme{"mpegts", playlist.tracks};
    for (unsigned i = 0; i < info->clip_count; ++i)
    {
        const BLURAY_CLIP_INFO& item = info->clips[i];
        const Owner<CLPI_CL> clip(bd_get_clpi(disc.get(), i));
        if (!clip)
            ThrowDamaged();
        const auto open = [disc, sequence = FindSequence(*clip, names.at(i), item)](Ticks from, Ticks to) {
            return PacketWalk(disc, sequence, from, to);
        };
        programme.pieces.push_back(
            {static_cast<Ticks>(item.in_time), static_cast<Ticks>(item.out_time), GetIds(playlist.tracks, item), open});
    }
    return programme;
}
} // namespace Discs
