#include "DvdDisc.h"

#include <KavoVideoDiscs.h>
#include <dvdread/dvd_udf.h>

#include <algorithm>
#include <strings.h>

namespace Discs
{
namespace
{
constexpr int MostSets = 99, MostAngles = 9, MostVobFiles = 9;
constexpr int UnitsToCheck = 4, MostTableSectors = 1 << 12;
constexpr dvd_logger_cb Silence{[](void*, dvd_logger_level_t, const char*, va_list) {}};

// In whatever case of letters; empty when there is none.
std::filesystem::path FindInFolder(const std::filesystem::path& folder, const std::string& name)
{
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(folder, error))
        if (strcasecmp(entry.path().filename().c_str(), name.c_str()) == 0)
            return entry.path();
    return {};
}

std::vector<uint8_t> ReadTableFile(dvd_reader_t* reader, int set, dvd_read_domain_t copy)
{
    const std::unique_ptr<dvd_file_t, decltype(&DVDCloseFile)> file(DVDOpenFile(reader, set, copy), DVDCloseFile);
    const ssize_t size = file ? std::min<ssize_t>(DVDFileSize(file.get()), MostTableSectors) * SectorSize : 0;
    std::vector<uint8_t> bytes(std::max<ssize_t>(size, 0));
    if (size <= 0 || DVDReadBytes(file.get(), bytes.data(), size) != size)
        ThrowDamaged();
    return bytes;
}

// The tables of the manager (0) and of each title set are on the disc twice.
template <class Tables> Tables ReadTables(dvd_reader_t* reader, int set, Tables (*read)(std::span<const uint8_t>))
{
    Tables tables;
    if (FAILED(Guarded([&] { return tables = read(ReadTableFile(reader, set, DVD_READ_INFO_FILE)), S_OK; })))
        tables = read(ReadTableFile(reader, set, DVD_READ_INFO_BACKUP_FILE));
    return tables;
}

// Of an angle block only one cell counts.
DvdCells GetCells(const DvdChain& chain, const DvdChapter& chapter, size_t angle)
{
    DvdCells cells;
    for (size_t first = chapter.firstCell, last = first; first < chapter.endCell; first = ++last)
    {
        while (chain.cells[last].hasNextAngle)
            ++last;
        cells.push_back({&chain, &chain.cells[std::min(first + angle, last)]});
    }
    return cells;
}

DvdTitle MakeTitle(int number, const DvdTitleEntry& entry, const DvdTitleSet& set)
{
    DvdTitle title{number, &set};
    title.angles.resize(std::clamp(entry.angles, 1, MostAngles));
    for (size_t angle = 0; angle < title.angles.size(); ++angle)
        for (const DvdChapter& chapter : set.tables.titles[entry.numberInSet - 1])
            title.angles[angle].push_back(GetCells(set.tables.chains.at(chapter.chain), chapter, angle));
    return title;
}

// Other damage is left to whoever reads that part.
void RefuseScrambled(const VobFiles& vobs)
{
    const HRESULT hr = Guarded([&] {
        std::vector<uint8_t> packs;
        uint32_t sector = 0;
        for (int i = 0; i < UnitsToCheck; ++i)
        {
            const DvdUnit unit = vobs.GetUnit(sector);
            vobs.ReadUnit(unit, packs);
            sector += unit.sectorCount;
        }
        return S_OK;
    });
    if (hr == VIDEODISC_E_COPY_PROTECTED)
        AtlThrow(hr);
}
} // namespace

Ticks GetLength(const DvdCells& cells)
{
    Ticks length = 0;
    for (const DvdCell& cell : cells)
        length += cell.entry->length;
    return length;
}

DvdDisc::DvdDisc(const std::filesystem::path& path)
    : m_path(path), m_reader(DVDOpen2(nullptr, &Silence, path.c_str()), DVDClose)
{
    if (!m_reader)
        ThrowDamaged();
    int number = 0;
    for (const DvdTitleEntry& entry : ReadTables(m_reader.get(), 0, ReadTitleList))
    {
        ++number;
        const DvdTitleSet& set = OpenTitleSet(entry.set);
        const auto& titles = set.tables.titles;
        if (entry.numberInSet >= 1 && entry.numberInSet <= std::ssize(titles) && !titles[entry.numberInSet - 1].empty())
            m_titles.push_back(MakeTitle(number, entry, set));
    }
    if (m_titles.empty())
        ThrowDamaged();
}

// It has no titles when its tables can't be read.
const DvdTitleSet& DvdDisc::OpenTitleSet(int number)
{
    const auto [entry, isNew] = m_sets.try_emplace(number);
    DvdTitleSet& set = entry->second;
    if (isNew && number >= 1 && number <= MostSets)
    {
        Guarded([&] { return set.tables = ReadTables(m_reader.get(), number, ReadSetTables), S_OK; });
        set.vobs = FindTitleVobs(number);
        RefuseScrambled(set.vobs);
    }
    return set;
}

// Up to the first that is missing.
VobFiles DvdDisc::FindTitleVobs(int set) const
{
    const bool isFolder = is_directory(m_path);
    const std::filesystem::path inner = isFolder ? FindInFolder(m_path, "VIDEO_TS") : "";
    VobFiles vobs;
    for (int part = 1; part <= MostVobFiles; ++part)
    {
        const std::string name =
            (set < 10 ? "VTS_0" : "VTS_") + std::to_string(set) + "_" + std::to_string(part) + ".VOB";
        if (isFolder)
        {
            std::error_code error;
            const std::filesystem::path file = FindInFolder(inner.empty() ? m_path : inner, name);
            const uint64_t size = file_size(file, error);
            if (error)
                break;
            vobs.Append(file, 0, size / SectorSize);
            continue;
        }
        uint32_t size = 0;
        const uint32_t first = UDFFindFile(m_reader.get(), ("/VIDEO_TS/" + name).c_str(), &size);
        if (!first)
            break;
        vobs.Append(m_path, first, size / SectorSize);
    }
    return vobs;
}
} // namespace Discs
