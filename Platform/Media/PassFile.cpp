/*
 * Gives the files of the first pass a temporary folder of their own, which Create makes anew and
 * Remove deletes with its path; CheckSpace tests by a trial file whether the disk still takes
 * data.
 */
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
    m_path = m_folder.Begin([] {
        std::string folder = (std::filesystem::temp_directory_path() / "encoderXXXXXX").string();
        if (!mkdtemp(folder.data()))
            AtlThrow(HRESULT_FROM_WIN32(ErrorFromErrno(errno)));
        return WideFromUtf8(folder);
    }) + L"/pass";
}

HRESULT PassFile::CheckSpace() const
{
    if (m_path.empty())
        return S_OK;
    const std::string path = Utf8FromWide(m_path) + ".space";
    std::ofstream file(path);
    // Without the flush a failed write could stay unnoticed until the stream closes, after its
    // state was read.
    file << std::string(0x1000, ' ') << std::flush;
    unlink(path.c_str());
    return file ? S_OK : HRESULT_FROM_WIN32(ERROR_DISK_FULL);
}

void PassFile::Remove()
{
    m_folder.Delete();
    m_path.clear();
}
} // namespace Media
