// The files on the image of a disc, or on a disc in a drive.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace Discs
{
struct StoredFile
{
    std::string name;
    uint64_t firstSector, sectorCount; // of whole sectors; folders have none
};
// Those of a folder in its root, and the folders there. None where the tables can't be read, or lead round in circles.
std::vector<StoredFile> ListFiles(const std::filesystem::path& image, const char* folder);
} // namespace Discs
