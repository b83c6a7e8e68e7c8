#include "DvdDisc.h"

#include <KavoVideoDiscs.h>
#include <dvdread/dvd_udf.h>

#include <algorithm>
#include <strings.h>

extern "C"
{
#include <libavutil/intreadwrite.h>
}

namespace Discs
{
namespace
{
constexpr int MostTitles = 99, MostChapters = 999, MostAngles = 9, MostVobFiles = 9;
constexpr int UnitsToCheck = 4, MostTableSectors = 1 << 15;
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

// The library believes the length that a table tells, and writes past its memory where that is less than the table's
// head. This looks at the file that it has taken: the IFO where that begins as one, else its backup.
bool HasSoundLength(dvd_reader_t* reader, int set, uint32_t sector, uint32_t headSize)
{
    for (const dvd_read_domain_t copy : {DVD_READ_INFO_FILE, DVD_READ_INFO_BACKUP_FILE})
    {
        const std::unique_ptr<dvd_file_t, IfoDeleter> file(DVDOpenFile(reader, set, copy));
        char bytes[SectorSize];
        if (!file || DVDReadBytes(file.get(), bytes, SectorSize) != SectorSize ||
            std::string_view(bytes, 12) != (set ? "DVDVIDEO-VTS" : "DVDVIDEO-VMG"))
            continue;
        const int64_t sectors = std::min<int64_t>(DVDFileSize(file.get()), MostTableSectors);
        if (sector == 0 || sector >= sectors ||
            DVDFileSeek(file.get(), static_cast<int32_t>(sector * SectorSize)) < 0 ||
            DVDReadBytes(file.get(), bytes, headSize) != headSize)
            return false;
        const uint32_t lastByte = AV_RB32(bytes + headSize - 4);
        return lastByte >= headSize && lastByte < (sectors - sector) * SectorSize;
    }
    return false;
}

// Those that playing needs; null when they can't be read.
IfoPtr ReadTitleSetTables(dvd_reader_t* reader, int set)
{
    IfoPtr tables(ifoOpenVTSI(reader, set));
    if (!tables || !HasSoundLength(reader, set, tables->vtsi_mat->vts_ptt_srpt, VTS_PTT_SRPT_SIZE) ||
        !HasSoundLength(reader, set, tables->vtsi_mat->vts_vobu_admap, VOBU_ADMAP_SIZE) ||
        !ifoRead_VTS_PTT_SRPT(tables.get()) || !ifoRead_PGCIT(tables.get()) || !ifoRead_TITLE_VOBU_ADMAP(tables.get()))
        return nullptr;
    return tables;
}

// Hours, minutes, seconds and pictures in decimal digits. With NTSC, 30 pictures count as a second.
Ticks ToTicks(const dvd_time_t& time)
{
    const auto decimal = [](int digits) { return Ticks{digits >> 4} * 10 + (digits & 15); };
    const Ticks seconds = (decimal(time.hour) * 60 + decimal(time.minute)) * 60 + decimal(time.second);
    const Ticks pictures = decimal(time.frame_u & 0x3F);
    return time.frame_u >> 6 == 3 ? (seconds * 30 + pictures) * 3003 : (seconds * 25 + pictures) * 3600;
}

// The cells from one to before another, counted from 0. Of an angle block only one counts.
DvdCells GetCells(const pgc_t& chain, int from, int to, int angle)
{
    DvdCells cells;
    for (int first = from; first < to;)
    {
        int last = first;
        if (chain.cell_playback[first].block_type == BLOCK_TYPE_ANGLE_BLOCK)
            while (last + 1 < chain.nr_of_cells && chain.cell_playback[last].block_mode != BLOCK_MODE_LAST_CELL)
                ++last;
        cells.push_back({&chain, &chain.cell_playback[std::min(first + angle, last)]});
        first = last + 1;
    }
    return cells;
}

// A chapter goes on to the next one, or to the end of its chain.
DvdCells GetChapter(const pgcit_t& chains, const ttu_t& title, int chapter, int angle)
{
    const ptt_info_t entry = title.ptt[chapter];
    const pgc_t* const chain =
        entry.pgcn >= 1 && entry.pgcn <= chains.nr_of_pgci_srp ? chains.pgci_srp[entry.pgcn - 1].pgc : nullptr;
    if (!chain || !chain->program_map || !chain->cell_playback || entry.pgn < 1 || entry.pgn > chain->nr_of_programs)
        ThrowDamaged();
    int nextProgram = chain->nr_of_programs + 1;
    if (chapter + 1 < title.nr_of_ptts && title.ptt[chapter + 1].pgcn == entry.pgcn)
        nextProgram = std::max<int>(title.ptt[chapter + 1].pgn, entry.pgn + 1);
    const int from = chain->program_map[entry.pgn - 1] - 1;
    const int to = nextProgram <= chain->nr_of_programs ? chain->program_map[nextProgram - 1] - 1 : chain->nr_of_cells;
    if (from < 0 || from >= to || to > chain->nr_of_cells)
        ThrowDamaged();
    return GetCells(*chain, from, to, angle);
}

DvdTitle ReadTitle(int number, const title_info_t& info, const DvdTitleSet& set)
{
    const vts_ptt_srpt_t& titles = *set.tables->vts_ptt_srpt;
    if (info.vts_ttn < 1 || info.vts_ttn > titles.nr_of_srpts)
        ThrowDamaged();
    const ttu_t& chapters = titles.title[info.vts_ttn - 1];
    if (chapters.nr_of_ptts < 1 || chapters.nr_of_ptts > MostChapters || !chapters.ptt)
        ThrowDamaged();
    DvdTitle title{number, &set};
    title.angles.resize(std::clamp<int>(info.nr_of_angles, 1, MostAngles));
    for (size_t angle = 0; angle < title.angles.size(); ++angle)
        for (int chapter = 0; chapter < chapters.nr_of_ptts; ++chapter)
            title.angles[angle].push_back(
                GetChapter(*set.tables->vts_pgcit, chapters, chapter, static_cast<int>(angle)));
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
        length += ToTicks(cell.playback->playback_time);
    return length;
}

DvdDisc::DvdDisc(const std::filesystem::path& path) : m_path(path), m_reader(DVDOpen2(nullptr, &Silence, path.c_str()))
{
    if (m_reader)
        m_manager.reset(ifoOpenVMGI(m_reader.get()));
    if (!m_manager || !HasSoundLength(m_reader.get(), 0, m_manager->vmgi_mat->tt_srpt, TT_SRPT_SIZE) ||
        !ifoRead_TT_SRPT(m_manager.get()))
        ThrowDamaged();
    const tt_srpt_t& titles = *m_manager->tt_srpt;
    for (int i = 0; i < std::min<int>(titles.nr_of_srpts, MostTitles); ++i)
        if (const DvdTitleSet* const set = OpenTitleSet(titles.title[i].title_set_nr))
            Guarded([&] { return m_titles.push_back(ReadTitle(i + 1, titles.title[i], *set)), S_OK; });
    if (m_titles.empty())
        ThrowDamaged();
}

// Null when its tables can't be read.
const DvdTitleSet* DvdDisc::OpenTitleSet(int number)
{
    const auto [entry, isNew] = m_sets.try_emplace(number);
    DvdTitleSet& set = entry->second;
    if (isNew && number >= 1 && number <= MostTitles)
    {
        set.tables = ReadTitleSetTables(m_reader.get(), number);
        set.vobs = FindTitleVobs(number);
        RefuseScrambled(set.vobs);
    }
    return set.tables ? &set : nullptr;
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
