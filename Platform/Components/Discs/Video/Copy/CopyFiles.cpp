#include "CopyFiles.h"

#include <KavoDvdOperations.h>

#include <algorithm>
#include <cerrno>
#include <sys/stat.h>

namespace Discs
{
namespace
{
void CheckSystem(bool hasWorked)
{
    if (!hasWorked)
    {
        const HRESULT hr = HRESULT_FROM_WIN32(ErrorFromErrno(errno));
        AtlThrow(hr == HRESULT_FROM_WIN32(ERROR_HANDLE_DISK_FULL) ? hr : VIDEODVD_E_BAD_TARGET);
    }
}
} // namespace

WorkFolder::WorkFolder(const std::filesystem::path& parent)
{
    m_folder.Begin([&] {
        for (int number = 1;; ++number)
        {
            m_path = parent / ("unfinished-copy-" + std::to_string(number));
            if (mkdir(m_path.c_str(), 0777) == 0)
                return WideFromUtf8(m_path.native());
            CheckSystem(errno == EEXIST);
        }
    });
}

// Fails when another copy has taken the name meanwhile.
void WorkFolder::Keep()
{
    CheckSystem(std::rename(m_path.c_str(), (m_path.parent_path() / "VIDEO_TS").c_str()) == 0);
    m_folder.Keep();
}

SectorFiles::SectorFiles(std::vector<std::filesystem::path> paths, int64_t fileSize)
    : m_paths(std::move(paths)), m_sectorsInFile(static_cast<uint32_t>(fileSize / SectorSize))
{
}

FILE* SectorFiles::Seek(uint32_t sector)
{
    const size_t index = sector / m_sectorsInFile;
    if (index >= m_paths.size())
        AtlThrow(E_FAIL);
    while (m_files.size() <= index)
    {
        std::unique_ptr<FILE, Closer> file(std::fopen(m_paths[m_files.size()].c_str(), "w+be"));
        CheckSystem(file != nullptr);
        std::setbuf(file.get(), nullptr);
        m_files.push_back(std::move(file));
    }
    CheckSystem(fseeko(m_files[index].get(), static_cast<off_t>(sector % m_sectorsInFile * SectorSize), SEEK_SET) == 0);
    return m_files[index].get();
}

void SectorFiles::Write(uint32_t sector, ByteView sectors)
{
    while (!sectors.empty())
    {
        const size_t size = std::min(sectors.size(), (m_sectorsInFile - sector % m_sectorsInFile) * SectorSize);
        CheckSystem(std::fwrite(sectors.data(), size, 1, Seek(sector)) == 1);
        sectors = sectors.subspan(size);
        sector += static_cast<uint32_t>(size / SectorSize);
    }
}

void SectorFiles::Read(uint32_t sector, std::span<uint8_t, SectorSize> bytes)
{
    CheckSystem(std::fread(bytes.data(), SectorSize, 1, Seek(sector)) == 1);
}

void SectorFiles::Close()
{
    for (auto& file : m_files)
        CheckSystem(std::fclose(file.release()) == 0);
    m_files.clear();
}
} // namespace Discs
