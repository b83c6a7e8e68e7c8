// The playlists and clip tables of a Blu-ray, from their bytes. The library's own readers of them end the process on
// damaged ones, and tell the first angle's clips for every angle.
#pragma once

#include "Programme.h"

#include <span>

namespace Discs
{
struct ClipName
{
    std::string number; // five digits
    int clock = 0;      // which of the clip's sequences

    auto operator<=>(const ClipName&) const = default;
};

struct PlayItem
{
    std::vector<ClipName> angles; // at least one
    Ticks begin = 0, end = 0;
    std::vector<Track> tracks; // the picture, then the sounds

    Ticks GetLength() const { return end - begin; }
};

struct Playlist
{
    std::string number;          // five digits
    std::vector<PlayItem> items; // at least one
    std::vector<Ticks> chapterStarts;

    Ticks GetLength() const;
    size_t GetAngleCount() const;
    // Those of the longest item, for the first may be a maker's sign, and what only others have.
    std::vector<Track> GetTracks() const;
};
// Under which ids another item has these tracks: the same, or else the one in the same place. -1: it hasn't got it.
std::vector<int> GetIds(const std::vector<Track>& tracks, const std::vector<Track>& here);
Playlist ReadPlaylist(std::span<const uint8_t> file);

struct EntryPoint
{
    Ticks time;
    int64_t packet;
};
// The packets of a clip in which one clock runs, with the places where decoding can start.
struct Sequence
{
    int64_t firstPacket = 0, endPacket = 0;
    Ticks begin = 0, end = 0;
    std::vector<EntryPoint> entries;
};
Sequence ReadSequence(std::span<const uint8_t> file, int clock);

// Such a name becomes part of a path.
bool IsFileNumber(std::string_view name);
} // namespace Discs
