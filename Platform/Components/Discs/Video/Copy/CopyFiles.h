// The files of a copy. Failures throw VIDEODVD_E_BAD_TARGET, or that the disk is full.
#pragma once

#include "../DvdDisc.h"
#include "Buffer.h"

#include <UnfinishedFiles.h>

#include <cstdio>

namespace Discs
{
// A folder under another name, which is removed with all in it unless it has become VIDEO_TS.
class WorkFolder
{
public:
    explicit WorkFolder(const std::filesystem::path& parent);

    const std::filesystem::path& GetPath() const { return m_path; }
    void Keep();

private:
    std::filesystem::path m_path;
    CUnfinishedFile m_folder;
};

// Files as one row of sectors. Each is made when the row reaches it; E_FAIL behind the last.
class SectorFiles
{
public:
    SectorFiles(std::vector<std::filesystem::path> paths, int64_t fileSize);

    void Write(uint32_t sector, ByteView sectors);
    void Read(uint32_t sector, std::span<uint8_t, SectorSize> bytes);
    void Close();

private:
    struct Closer
    {
        void operator()(FILE* file) const { std::fclose(file); }
    };
    FILE* Seek(uint32_t sector);

    const std::vector<std::filesystem::path> m_paths;
    const uint32_t m_sectorsInFile;
    std::vector<std::unique_ptr<FILE, Closer>> m_files;
};
} // namespace Discs
