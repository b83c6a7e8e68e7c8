#include "DiscImage.h"

#include "DvdTables.h"

#include <cstring>
#include <fstream>

#include <udfread/blockinput.h>
#include <udfread/udfread.h>

namespace Discs
{
namespace
{
// A DVD has up to 1191 files, with a sector of the tables for each. Damaged tables can lead the library round in
// circles.
constexpr int MostFiles = 2000, MostSectors = 2 * MostFiles;

struct TableReader : udfread_block_input
{
    explicit TableReader(const std::filesystem::path& path)
        : udfread_block_input{nullptr, Read, nullptr}, image(path, std::ios::binary)
    {
    }
    static int Read(udfread_block_input* input, uint32_t sector, void* data, uint32_t count, int)
    {
        auto& self = *static_cast<TableReader*>(input);
        const auto bytes = static_cast<char*>(data);
        const std::streamsize size = count * SectorSize;
        if (++self.sectors <= MostSectors)
        {
            self.image.clear();
            self.image.seekg(static_cast<std::streamoff>(sector * SectorSize));
            return self.image.read(bytes, size) ? static_cast<int>(count) : 0;
        }
        // The library gives up a table once neither it nor its copy can be read, but searches on for a descriptor until
        // one ends the search. So two reads fail, and the third one gives that end.
        if (self.sectors % 3)
            return 0;
        std::memset(bytes, 0, size);
        bytes[0] = bytes[4] = 8; // a terminating descriptor and its checksum
        return static_cast<int>(count);
    }

    std::ifstream image;
    int64_t sectors = 0;
};

struct Deleter
{
    void operator()(udfread* image) const { udfread_close(image); }
    void operator()(UDFDIR* folder) const { udfread_closedir(folder); }
    void operator()(UDFFILE* file) const { udfread_file_close(file); }
};
template <class T> using Owner = std::unique_ptr<T, Deleter>;

// The library prints when it is given anything else.
bool IsUdfImage(const std::filesystem::path& path)
{
    std::ifstream image(path, std::ios::binary);
    char descriptor[SectorSize];
    image.seekg(16 * sizeof(descriptor));
    for (int left = 32; left > 0 && image.read(descriptor, sizeof(descriptor)); --left)
        if (std::string_view(descriptor + 1, 4) == "NSR0")
            return true;
    return false;
}
} // namespace

std::vector<StoredFile> ListFiles(const std::filesystem::path& image, const char* folder)
{
    std::vector<StoredFile> files;
    TableReader reader(image);
    const Owner<udfread> tables(udfread_init());
    if (!IsUdfImage(image) || udfread_open_input(tables.get(), &reader) < 0)
        return files;
    const Owner<UDFDIR> root(udfread_opendir(tables.get(), "/"));
    Owner<UDFDIR> found;
    udfread_dirent entry;
    while (!found && udfread_readdir(root.get(), &entry))
        if (IsSameName(entry.d_name, folder))
            found.reset(udfread_opendir_at(root.get(), entry.d_name));
    for (int left = MostFiles; left > 0 && udfread_readdir(found.get(), &entry); --left)
    {
        const Owner<UDFFILE> file(udfread_file_openat(found.get(), entry.d_name)); // null for a folder
        // A file that is smaller may stand in the tables.
        const uint64_t count = file ? udfread_file_size(file.get()) / SectorSize : 0;
        files.push_back({entry.d_name, count ? udfread_file_lba(file.get(), 0) : 0, count});
    }
    return files;
}
} // namespace Discs
