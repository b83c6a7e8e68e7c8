// A video DVD by its tables. A title plays the program chains that its chapters name; commands aren't run.
#pragma once

#include "DiscImage.h"
#include "DvdUnits.h"

#include <map>

namespace Discs
{
inline constexpr int MostVobFiles = 9;

// Empty when there is none.
std::filesystem::path FindInFolder(const std::filesystem::path& folder, const std::string& name);
// Set 0 is the manager; part 0 has the tables and the menus.
std::string GetDvdFileName(int set, int part, const char* extension);

struct DvdTitleSet
{
    int number = 0;
    DvdSetTables tables;
    VobFiles vobs; // of its titles
};

struct DvdCell
{
    const DvdChain* chain;
    const DvdCellEntry* entry;
};
using DvdCells = std::vector<DvdCell>;
Ticks GetLength(const DvdCells& cells); // by the tables

struct DvdTitle
{
    int number = 0; // from 1
    const DvdTitleSet* set = nullptr;
    std::vector<std::vector<DvdCells>> angles; // the chapters of each
};

// Doesn't change once it is open, so any thread may use it. Titles and cells point into it.
class DvdDisc
{
public:
    // A folder with VIDEO_TS in it, that folder itself, an image or a drive.
    explicit DvdDisc(const std::filesystem::path& path);

    // Those whose tables are sound; at least one.
    const std::vector<DvdTitle>& GetTitles() const { return m_titles; }
    // The files of a title set; 0 is the manager.
    std::vector<uint8_t> ReadSoundTables(int set) const; // the IFO, or else its backup
    VobFiles FindMenuVob(int set) const;
    VobFiles FindTitleVobs(int set) const;
    // Where those lie; empty for an image or a drive.
    std::filesystem::path GetFolder() const;

private:
    DvdTitleSet& OpenTitleSet(int number, int& unitsLeft);
    bool AppendFile(VobFiles& files, const std::string& name) const;

    const std::filesystem::path m_path;
    const std::vector<StoredFile> m_stored; // on an image or in a drive
    std::map<int, DvdTitleSet> m_sets;
    std::vector<DvdTitle> m_titles;
};
} // namespace Discs
