/*
 * Turns the binary tables of a Blu-ray into playlists and into the packet ranges of clips.
 * ReadPlaylist reads the items first, each from a block of its own length, and then sets the
 * chapter marks on the time line that the joined items form. ReadSequence picks the part of a clip
 * that runs on one clock, with the entry points inside it. GetTracks and GetIds fit the differing
 * tracks of the items to one list for the whole playlist. Tables that contradict themselves end in
 * ThrowDamaged.
 */
#include "BluRayTables.h"

#include "Languages.h"
#include "TableBytes.h"

#include <libbluray/bluray.h>

#include <algorithm>

namespace Discs
{
namespace
{
// The tables count at 45 kHz; doubled, a time matches the 90 kHz of the entry points, so 45000
// becomes 90000 for one second.
Ticks ReadTime(Bytes& bytes)
{
    return bytes.Number(4) * 2;
}

// The one whose address stands at that place of the file's head.
Bytes GetSection(const Bytes& file, size_t place)
{
    return file.From(file.At(place, 4)).Block(4);
}

// --------------------------------------------------------------------------------------------------------- playlists
constexpr int HasAngles = 0x10, InMainClip = 1, MostAngles = 9;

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

// The codes have 4 bits and can go up to 15, beyond both tables; such a code takes row 0, which
// has no size and no rate.
void DescribePicture(Track& track, size_t format, size_t rate)
{
    const SIZE size = PictureSizes[format < std::size(PictureSizes) ? format : 0];
    track.width = size.cx;
    track.height = size.cy;
    track.frameRate = FrameRates[rate < std::size(FrameRates) ? rate : 0];
}

void DescribeSound(Track& track, size_t format, size_t rate, const std::string& language)
{
    track.language = GetTwoLetterCode(language);
    track.sampleRate = rate == BLURAY_AUDIO_RATE_96 ? 96000 : rate == BLURAY_AUDIO_RATE_192 ? 192000 : 48000;
    track.channels = format == BLURAY_AUDIO_FORMAT_MONO ? 1 : format == BLURAY_AUDIO_FORMAT_STEREO ? 2 : 6;
}

// Streams that lie in clips of their own aren't offered.
std::vector<Track> ReadTracks(Bytes table)
{
    const int64_t pictures = table.At(2, 1), sounds = table.At(3, 1);
    table.Take(14);
    std::vector<Track> tracks;
    for (int64_t i = 0; i < pictures + sounds; ++i)
    {
        // Both blocks are taken before the test, so that an entry left out doesn't put the
        // following ones out of step.
        Bytes place = table.Block(1), coding = table.Block(1);
        // Of the pictures, just the first can be kept. With 2 pictures and 3 sounds, entry 1 is
        // skipped and 2 to 4 are the sounds.
        if (place.Number(1) != InMainClip || (i > 0 && i < pictures))
            continue;
        Track& track = tracks.emplace_back();
        track.kind = i < pictures ? AVMEDIA_TYPE_VIDEO : AVMEDIA_TYPE_AUDIO;
        track.id = static_cast<int>(place.Number(2));
        const auto row = std::ranges::find(Codecs, coding.Number(1), &std::pair<int, AVCodecID>::first);
        track.codec = row == std::end(Codecs) ? AV_CODEC_ID_NONE : row->second;
        // Two codes in one byte: for a picture, 0x61 is size 6, 1920 x 1080, and rate 1,
        // 24000/1001.
        const size_t form = coding.Number(1);
        if (i < pictures)
            DescribePicture(track, form >> 4, form & 15);
        else
            DescribeSound(track, form >> 4, form & 15, coding.Text(3));
    }
    return tracks;
}

std::string ReadClipNumber(Bytes& bytes)
{
    // Nine bytes are taken, and the first five are the number. They must be digits, for they
    // become part of a file's path.
    const std::string number = bytes.Take(9).Text(5);
    if (!IsFileNumber(number))
        ThrowDamaged();
    return number;
}

PlayItem ReadPlayItem(Bytes bytes)
{
    PlayItem item{{{ReadClipNumber(bytes)}}};
    const bool hasAngles = bytes.Number(2) & HasAngles;
    item.angles[0].clock = static_cast<int>(bytes.Number(1));
    item.begin = ReadTime(bytes);
    item.end = ReadTime(bytes);
    bytes.Take(12);
    // The count includes the first angle, so 3 brings two more clips from the table, and 0 is like
    // 1.
    const int64_t angles = hasAngles ? bytes.Take(2).Number(1) : 1;
    if (item.end < item.begin || angles > MostAngles)
        ThrowDamaged();
    for (int64_t i = 1; i < angles; ++i)
        item.angles.push_back({ReadClipNumber(bytes), static_cast<int>(bytes.Number(1))});
    item.tracks = ReadTracks(bytes.Block(2));
    return item;
}

// Marks that lie outside of their items are left out.
std::vector<Ticks> ReadChapters(Bytes marks, const std::vector<PlayItem>& items)
{
    // Where each item begins when they play one after another: lengths of 10 s and 20 s give 0, 10
    // and 30. A mark 5 s into the second item lands at 15 s.
    std::vector<Ticks> places{0}, starts;
    for (const PlayItem& item : items)
        places.push_back(places.back() + item.GetLength());
    for (int64_t left = marks.Number(2); left > 0; --left)
    {
        Bytes mark = marks.Take(14);
        const bool isChapter = (mark.Number(2) & 0xFF) == BLURAY_MARK_ENTRY;
        const size_t item = mark.Number(2);
        const Ticks time = ReadTime(mark);
        if (isChapter && item < items.size() && time >= items[item].begin && time < items[item].end)
            starts.push_back(places[item] + time - items[item].begin);
    }
    std::ranges::sort(starts);
    return starts;
}

// ------------------------------------------------------------------------------------------------------------- clips
// Each fine entry has the lower bits of a time and a place; the upper ones stand in the coarse entry before it.
std::vector<EntryPoint> ReadEntryPoints(Bytes section)
{
    std::vector<EntryPoint> entries;
    if (section.IsEmpty() || section.At(3, 1) == 0)
        return entries;
    // Of these 48 bits, the lowest 18 count the fine entries and the 16 above them the coarse
    // ones.
    const int64_t counts = section.At(6, 6);
    const Bytes map = section.From(2 + section.At(12, 4));
    Bytes coarse = map.From(4).Take(8 * (counts >> 18 & 0xFFFF)), fine = map.From(map.At(0, 4));
    EntryPoint upper{};
    for (int64_t i = 0; i < (counts & 0x3FFFF); ++i)
    {
        // The upper 18 bits of a coarse entry are the index of the first fine entry it goes with.
        // Braces evaluate from left to right, so the word with the time is read before the packet.
        // 0x3FFE drops the lowest time bit, whose place the fine entry's top bit fills.
        while (!coarse.IsEmpty() && coarse.At(0, 4) >> 14 <= i)
            upper = {(coarse.Number(4) & 0x3FFE) << 19, coarse.Number(4) & ~0x1FFFF};
        const int64_t lower = fine.Number(4);
        // With a coarse time of 2 and packet 131072, and a fine time of 1024 and packet 5, the
        // time is 1048576 + 524288 = 1572864 and the packet 131077.
        entries.push_back({upper.time + ((lower >> 17 & 0x7FF) << 9), upper.packet + (lower & 0x1FFFF)});
    }
    return entries;
}
} // namespace

bool IsFileNumber(std::string_view name)
{
    return name.size() == 5 && std::ranges::all_of(name, av_isdigit);
}

// Gives for each track of the programme the id to read in this item, or -1. The same kind and id
// win; otherwise the track at the same place is taken, if its kind fits and no programme track has
// its id. Sounds 4352 and 4353 at the same place thus become one track.
std::vector<int> GetIds(const std::vector<Track>& tracks, const std::vector<Track>& here)
{
    std::vector<int> ids;
    for (size_t i = 0; i < tracks.size(); ++i)
    {
        const auto isSame = [&](const Track& track) {
            return track.kind == tracks[i].kind && track.id == tracks[i].id;
        };
        const bool hasPlace = i < here.size() && here[i].kind == tracks[i].kind &&
                              std::ranges::find(tracks, here[i].id, &Track::id) == tracks.end();
        ids.push_back(std::ranges::any_of(here, isSame) ? tracks[i].id : hasPlace ? here[i].id : -1);
    }
    return ids;
}

Ticks Playlist::GetLength() const
{
    Ticks length = 0;
    for (const PlayItem& item : items)
        length += item.GetLength();
    return length;
}

size_t Playlist::GetAngleCount() const
{
    // Needs at least one item, which ReadPlaylist makes sure of.
    return std::ranges::max_element(items, {}, [](const PlayItem& item) { return item.angles.size(); })->angles.size();
}

std::vector<Track> Playlist::GetTracks() const
{
    // Begins with the longest item's tracks; the loop adds what GetIds can't match in the others.
    // It compares with the grown list each time, so a track that several items share isn't added
    // again.
    std::vector<Track> tracks = std::ranges::max_element(items, {}, &PlayItem::GetLength)->tracks;
    for (const PlayItem& item : items)
    {
        const std::vector<int> ids = GetIds(tracks, item.tracks);
        std::ranges::copy_if(item.tracks, std::back_inserter(tracks),
                             [&](const Track& track) { return std::ranges::find(ids, track.id) == ids.end(); });
    }
    std::ranges::stable_partition(tracks, [](const Track& track) { return track.kind == AVMEDIA_TYPE_VIDEO; });
    return tracks;
}

Playlist ReadPlaylist(std::span<const uint8_t> file)
{
    const Bytes whole(file);
    Bytes list = GetSection(whole, 8);
    Playlist playlist;
    for (int64_t left = list.Take(6).At(2, 2); left > 0; --left)
        playlist.items.push_back(ReadPlayItem(list.Block(2)));
    if (whole.From(0).Text(4) != "MPLS" || playlist.items.empty())
        ThrowDamaged();
    playlist.chapterStarts = ReadChapters(GetSection(whole, 12), playlist.items);
    return playlist;
}

Sequence ReadSequence(std::span<const uint8_t> file, int clock)
{
    const Bytes whole(file);
    Bytes parts = GetSection(whole, 8).From(1);
    // -1 says that the wanted sequence isn't found yet; the end starts as the clip's number of
    // packets.
    Sequence sequence{.firstPacket = -1, .endPacket = whole.At(56, 4)};
    for (int64_t left = parts.Number(1); left > 0; --left)
    {
        const int64_t count = parts.Take(5).At(4, 1), firstClock = parts.Number(1);
        for (int64_t i = 0; i < count; ++i)
        {
            Bytes row = parts.Take(14).From(2);
            // Rows after the wanted one cut its end at their first packet. With rows at packets 0,
            // 5000 and 9000, the second one runs from 5000 up to 9000.
            if (sequence.firstPacket >= 0)
                sequence.endPacket = std::min(sequence.endPacket, row.Number(4));
            else if (firstClock + i == clock)
                sequence = {row.Number(4), sequence.endPacket, ReadTime(row), ReadTime(row)};
        }
    }
    if (whole.From(0).Text(4) != "HDMV" || sequence.firstPacket < 0 || sequence.firstPacket >= sequence.endPacket)
        ThrowDamaged();
    sequence.entries = ReadEntryPoints(GetSection(whole, 16));
    // Entries of other sequences run on other clocks and would mislead PacketWalk, which chooses
    // by time alone.
    std::erase_if(sequence.entries, [&](const EntryPoint& entry) {
        return entry.packet < sequence.firstPacket || entry.packet >= sequence.endPacket;
    });
    return sequence;
}
} // namespace Discs
