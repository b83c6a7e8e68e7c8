// A Blu-ray by its playlists. Menus and commands aren't run.
#pragma once

#include "Programme.h"

namespace Discs
{
// One angle of a playlist.
struct Playlist
{
    uint32_t number = 0;
    unsigned angle = 0; // from 0
    Ticks length = 0;
    std::vector<Ticks> chapterStarts;
    std::vector<Track> tracks; // the picture, then the sounds
};

// The path is the folder with BDMV in it, an image or a drive. For each playlist its angles, sorted by number.
std::vector<std::vector<Playlist>> ReadPlaylists(const std::filesystem::path& path);
// Opens the disc anew; the programme keeps it open, and only one thread at a time reads it.
Programme GetProgramme(const std::filesystem::path& path, const Playlist& playlist);
} // namespace Discs
