#include "PassFile.h"

#include <atlbase.h>

#include <cerrno>
#include <filesystem>
#include <fstream>

#include <unistd.h>

namespace Media
{
void PassFile::Create()
{
    Remove();
    std::string path = (std::filesystem::temp_directory_path() / "encoderXXXXXX").string();
    const int file = mkstemp(path.data());
    if (file < 0)
        AtlThrow(HRESULT_FROM_WIN32(ErrorFromErrno(errno)));
    close(file);
    m_path = WideFromUtf8(path);
}

HRESULT PassFile::CheckSpace() const
{
    if (m_path.empty())
        return S_OK;
    const std::string path = Utf8FromWide(m_path) + ".space";
    std::ofstream file(path);
    file << std::string(0x1000, ' ') << std::flush;
    unlink(path.c_str());
    return file ? S_OK : HRESULT_FROM_WIN32(ERROR_DISK_FULL);
}

void PassFile::Remove()
{
    if (m_path.empty())
        return;
    const std::string path = Utf8FromWide(m_path);
    for (const char* const companion : {"", ".mbtree", ".cutree"})
    {
        for (const char* const unfinished : {"", ".temp"})
            unlink((path + companion + unfinished).c_str());
    }
    m_path.clear();
}
} // namespace Media
