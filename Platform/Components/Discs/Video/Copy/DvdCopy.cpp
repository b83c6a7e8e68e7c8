#include "DvdCopy.h"

#include "Tables.h"
#include "VobCopy.h"

#include <KavoDvdOperations.h>

#include <algorithm>
#include <cmath>
#include <unistd.h>

namespace Discs
{
namespace
{
// The parts of the progress that reading ahead takes, and that an attempt leaves for the next.
constexpr double SurveyPart = 0.05, KeptPart = 0.05;

// A title set, or the manager.
struct FileSet
{
    int number;
    Tables tables;
    VobCopy menus = {}, titles = {};
};

// Which sectors to give to the pictures. The first attempt nearly always lands just below the limit; a short disc, or
// a hard end, can mislead it.
class Aim
{
public:
    Aim(int64_t limit, int64_t fixed) : m_limit(limit), m_sectors(0.985 * (limit - fixed)) {}
    double GetSectors() const { return m_sectors; }

    // Whether a copy of that size will do; else the aim has moved. E_FAIL when the coarsest pictures are too large.
    bool Accept(int64_t size)
    {
        const bool fits = size <= m_limit, hasTime = ++m_attempts < MostAttempts;
        if (fits && (size >= 0.9 * m_limit || !hasTime))
            return true;
        if (!fits && m_sectors <= 0)
            AtlThrow(E_FAIL);
        (fits ? m_fitting : m_tooMuch) = m_sectors;
        if (!hasTime)
            m_sectors = m_attempts == MostAttempts ? m_fitting : 0;
        else if (m_fitting > 0 && m_tooMuch > 0)
            m_sectors = (m_fitting + m_tooMuch) / 2;
        else
            m_sectors += (0.97 * m_limit - size) * (fits ? 1 : m_attempts * m_attempts);
        return false;
    }

private:
    static constexpr int MostAttempts = 5;
    const int64_t m_limit;
    double m_sectors;
    int m_attempts = 0;
    double m_fitting = 0, m_tooMuch = 0; // earlier aims; 0: none
};

Ticks GetLength(const DvdTitle& title)
{
    Ticks length = 0;
    for (const DvdCells& chapter : title.angles.front())
        length += Discs::GetLength(chapter);
    return length;
}

class DiscCopy
{
public:
    DiscCopy(const DvdDisc& disc, const CopySettings& settings, const Checkpoint& checkpoint)
        : m_disc(disc), m_settings(settings), m_checkpoint(checkpoint)
    {
        AddSet(0);
        for (int number = 1; number <= m_sets.front().tables.GetTitleSetCount(); ++number)
            AddSet(number);
    }

    void WriteTo(const std::filesystem::path& folder)
    {
        const int64_t limit = m_settings.targetSize ? m_settings.targetSize / SectorSize : INT64_MAX;
        const int64_t tables = Sum([](const FileSet& set) { return 2 * set.tables.GetSectorCount(); });
        std::array<int64_t, 2> pictures{};
        if (tables + GetVobSectors() > limit)
        {
            pictures = Survey();
            if (tables +
                    Sum([](const FileSet& set) { return set.menus.GetSectorCount() + set.titles.GetLeastSectors(); }) >
                limit)
                AtlThrow(E_FAIL);
        }
        for (Aim aim(limit, tables + GetVobSectors() - pictures[0] - pictures[1]);;)
        {
            WorkFolder work(folder);
            Budget budget(aim.GetSectors(), pictures);
            const int64_t size = WriteSets(work.GetPath(), budget);
            if (pictures[0] + pictures[1] == 0 || aim.Accept(size))
            {
                m_checkpoint(m_progress);
                return work.Keep();
            }
        }
    }

private:
    void AddSet(int number)
    {
        FileSet& set = m_sets.emplace_back(FileSet{number, Tables(m_disc.ReadSoundTables(number), number == 0)});
        const auto checkpoint = [this] { m_checkpoint(0); };
        if (m_settings.keepsMenus)
            set.menus = VobCopy(m_disc.FindMenuVob(number), set.tables.GetUnitSectors(Domain::Menus), checkpoint);
        if (number > 0)
            set.titles = VobCopy(m_disc.FindTitleVobs(number), set.tables.GetUnitSectors(Domain::Titles), checkpoint);
    }

    template <class Count> int64_t Sum(Count&& count) const
    {
        int64_t sum = 0;
        for (const FileSet& set : m_sets)
            sum += count(set);
        return sum;
    }
    int64_t GetVobSectors() const
    {
        return Sum([](const FileSet& set) { return set.menus.GetSectorCount() + set.titles.GetSectorCount(); });
    }
    // For going once through the VOB files, as that part of what is left.
    SectorProgress BeginPass(double part)
    {
        const double step = part * (1 - m_progress) / std::max<int64_t>(GetVobSectors(), 1);
        return [this, step](uint32_t sectors) { m_checkpoint(m_progress += step * sectors); };
    }

    // Returns the sectors of pictures as Budget counts them.
    std::array<int64_t, 2> Survey()
    {
        const SectorProgress progress = BeginPass(SurveyPart);
        for (FileSet& set : m_sets)
        {
            set.titles.Survey(progress);
            set.titles.SetFavoured(m_settings.qualityFocus == CopySettings::ExtraTitles);
        }
        const DvdTitle& film = *std::ranges::max_element(m_disc.GetTitles(), {}, GetLength);
        if (film.set->number >= std::ssize(m_sets))
            ThrowDamaged();
        for (const std::vector<DvdCells>& angle : film.angles)
            for (const DvdCells& chapter : angle)
                for (const DvdCell& cell : chapter)
                    m_sets[film.set->number].titles.SetFavoured(m_settings.qualityFocus == CopySettings::MainMovie,
                                                                cell.entry->firstUnit, cell.entry->lastUnit);
        return {Sum([](const FileSet& set) { return set.titles.GetPictureSectors(false); }),
                Sum([](const FileSet& set) { return set.titles.GetPictureSectors(true); })};
    }

    // Returns the sectors of all files.
    uint32_t WriteSets(const std::filesystem::path& folder, Budget& budget)
    {
        const SectorProgress progress = BeginPass(1 - KeptPart);
        std::vector<Tables> tables;
        std::vector<uint32_t> starts;
        uint32_t size = 0;
        for (const FileSet& set : m_sets)
        {
            starts.push_back(size);
            size += WriteVobs(folder, set, tables.emplace_back(set.tables), budget, progress);
        }
        tables.front().SetTitleSetStarts(starts);
        for (const FileSet& set : m_sets)
        {
            for (const char* const extension : {".IFO", ".BUP"})
            {
                SectorFiles file({folder / GetDvdFileName(set.number, 0, extension)}, CopySettings::LargestVobFile);
                file.Write(0, tables[set.number].GetCopy());
                file.Close();
            }
        }
        return size;
    }

    // Makes the tables fit them. Returns the sectors of the set.
    uint32_t WriteVobs(const std::filesystem::path& folder, const FileSet& set, Tables& tables, Budget& budget,
                       const SectorProgress& progress) const
    {
        std::vector<std::filesystem::path> paths;
        for (int part = 1; part <= MostVobFiles; ++part)
            paths.push_back(folder / GetDvdFileName(set.number, part, ".VOB"));
        SectorFiles menuFile({folder / GetDvdFileName(set.number, 0, ".VOB")},
                             CopySettings::LargestVobFile + SectorSize);
        SectorFiles titleFiles(std::move(paths), m_settings.splitSize);
        const SectorMap menus = set.menus.Write(menuFile, m_settings, budget, progress);
        const SectorMap titles = set.titles.Write(titleFiles, m_settings, budget, progress);

        if (m_settings.keepsMenus)
            tables.MoveAddresses(Domain::Menus, menus);
        tables.MoveAddresses(Domain::Titles, titles);
        tables.Apply(m_settings, set.titles.GetSource());
        tables.SetSizes(menus.GetCount(), titles.GetCount());
        return 2 * tables.GetSectorCount() + menus.GetCount() + titles.GetCount();
    }

    const DvdDisc& m_disc;
    const CopySettings& m_settings;
    const Checkpoint& m_checkpoint;
    std::vector<FileSet> m_sets; // by their numbers
    double m_progress = 0;
};

bool LiesIn(std::filesystem::path path, const std::filesystem::path& folder)
{
    for (std::error_code error; !equivalent(path, folder, error); path = path.parent_path())
        if (!path.has_relative_path())
            return false;
    return true;
}
} // namespace

std::filesystem::path FindCopyTarget(const DvdDisc& disc, const wchar_t* uri)
{
    std::filesystem::path folder;
    if (FAILED(Guarded([&] { return folder = FindDisc(uri), S_OK; })) || !is_directory(folder) ||
        access(folder.c_str(), R_OK | W_OK | X_OK) != 0 || !FindInFolder(folder, "VIDEO_TS").empty() ||
        LiesIn(folder, disc.GetFolder()))
        AtlThrow(VIDEODVD_E_BAD_TARGET);
    return folder;
}

void CopyDvd(const DvdDisc& disc, const std::filesystem::path& folder, const CopySettings& settings,
             const Checkpoint& checkpoint)
{
    DiscCopy(disc, settings, checkpoint).WriteTo(folder);
}
} // namespace Discs
