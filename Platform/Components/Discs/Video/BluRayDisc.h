// A Blu-ray by its playlists; menus and commands aren't run. The library finds its files, in a folder or an image.
#pragma once

#include "BluRayTables.h"

namespace Discs
{
// Those that are sound, by their numbers; at least one. The path is the folder with BDMV in it, an image or a drive.
std::vector<Playlist> ReadPlaylists(const std::filesystem::path& path);
// Opens the disc anew; the programme keeps it open, and only one thread at a time reads it. Angles count from 0.
Programme GetProgramme(const std::filesystem::path& path, const Playlist& playlist, size_t angle);
} // namespace Discs
