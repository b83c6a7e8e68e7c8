#include "DvdProgramme.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <deque>

namespace Discs
{
namespace
{
// ------------------------------------------------------------------------------------------------------------ tracks
constexpr int VideoId = 0x1E0, FirstSubtitleId = 0x20;
constexpr size_t MostSounds = 8, MostSubtitles = 32;

// By the format in the tables.
constexpr struct
{
    AVCodecID codec;
    int firstId;
} SoundFormats[8] = {
    {AV_CODEC_ID_AC3, 0x80},     {}, {AV_CODEC_ID_MP2, 0x1C0}, {AV_CODEC_ID_MP2, 0x1C0},
    {AV_CODEC_ID_PCM_DVD, 0xA0}, {}, {AV_CODEC_ID_DTS, 0x88},  {},
};

std::wstring GetLanguage(uint16_t code)
{
    std::wstring letters{static_cast<wchar_t>(code >> 8 | 0x20), static_cast<wchar_t>((code & 0xFF) | 0x20)};
    return std::ranges::all_of(letters, [](wchar_t each) { return each >= L'a' && each <= L'z'; }) ? letters : L"";
}

bool IsWide(const vtsi_mat_t& set)
{
    return set.vts_video_attr.display_aspect_ratio == 3;
}

Track DescribePicture(const vtsi_mat_t& set)
{
    constexpr int widths[] = {720, 704, 352, 352};
    const video_attr_t video = set.vts_video_attr;
    const bool isPal = video.video_format == 1;
    return {.kind = AVMEDIA_TYPE_VIDEO,
            .codec = video.mpeg_version ? AV_CODEC_ID_MPEG2VIDEO : AV_CODEC_ID_MPEG1VIDEO,
            .id = VideoId,
            .width = widths[video.picture_size],
            .height = (isPal ? 576 : 480) / (video.picture_size == 3 ? 2 : 1),
            .frameRate = isPal ? AVRational{25, 1} : AVRational{30000, 1001},
            .shape = IsWide(set) ? AVRational{16, 9} : AVRational{4, 3}};
}

Track DescribeSound(const vtsi_mat_t& set, const pgc_t& chain, size_t index)
{
    const audio_attr_t sound = set.vts_audio_attr[index];
    const auto& format = SoundFormats[sound.audio_format];
    const bool isThere = index < set.nr_of_vts_audio_streams && chain.audio_control[index] & 0x8000 && format.codec;
    return {.kind = AVMEDIA_TYPE_AUDIO,
            .codec = format.codec,
            .id = isThere ? format.firstId + (chain.audio_control[index] >> 8 & 7) : -1,
            .language = GetLanguage(sound.lang_code),
            .sampleRate = sound.sample_frequency ? 96000 : 48000,
            .channels = sound.channels + 1,
            .bits = format.codec == AV_CODEC_ID_PCM_DVD ? 16 + 4 * sound.quantization : 0};
}

// Subtitles name their colours by number. This is the header of a VobSub file, which tells them.
std::string MakeSubtitleHeader(const Track& picture, const pgc_t& chain)
{
    std::string header =
        "size: " + std::to_string(picture.width) + "x" + std::to_string(picture.height) + "\npalette: ";
    for (int i = 0; i < 16; ++i)
    {
        const uint32_t color = chain.palette[i];
        const double y = 1.164 * ((color >> 16 & 0xFF) - 16.0);
        const double red = (color >> 8 & 0xFF) - 128.0, blue = (color & 0xFF) - 128.0;
        const auto level = [](double value) { return static_cast<int>(std::clamp(std::lround(value), 0L, 255L)); };
        char text[32];
        std::snprintf(text, sizeof(text), "%02x%02x%02x%s", level(y + 1.596 * red),
                      level(y - 0.813 * red - 0.392 * blue), level(y + 2.017 * blue), i < 15 ? ", " : "\n");
        header += text;
    }
    return header;
}

Track DescribeSubtitle(const vtsi_mat_t& set, const pgc_t& chain, size_t index)
{
    const uint32_t control = chain.subp_control[index];
    if (index >= set.nr_of_vts_subp_streams || !(control >> 31))
        return {.id = -1};
    const Track picture = DescribePicture(set);
    return {.kind = AVMEDIA_TYPE_SUBTITLE,
            .codec = AV_CODEC_ID_DVD_SUBTITLE,
            .id = FirstSubtitleId + static_cast<int>(control >> (IsWide(set) ? 16 : 24) & 31),
            .language = GetLanguage(set.vts_subp_attr[index].lang_code),
            .width = picture.width,
            .height = picture.height,
            .header = MakeSubtitleHeader(picture, chain)};
}

// All that a DVD can have, each in its place; those that the chain lacks have the id -1.
std::vector<Track> DescribeAll(const DvdTitleSet& set, const pgc_t& chain)
{
    const vtsi_mat_t& attributes = *set.tables->vtsi_mat;
    std::vector<Track> tracks{DescribePicture(attributes)};
    for (size_t i = 0; i < MostSounds; ++i)
        tracks.push_back(DescribeSound(attributes, chain, i));
    for (size_t i = 0; i < MostSubtitles; ++i)
        tracks.push_back(DescribeSubtitle(attributes, chain, i));
    return tracks;
}

// Under which ids a chain has the tracks of the first one.
std::vector<int> GetIds(const DvdTitleSet& set, const pgc_t& first, const pgc_t& chain)
{
    const std::vector<Track> offered = DescribeAll(set, first), here = DescribeAll(set, chain);
    std::vector<int> ids;
    for (size_t i = 0; i < offered.size(); ++i)
        if (offered[i].id >= 0)
            ids.push_back(here[i].id);
    return ids;
}

// ------------------------------------------------------------------------------------------------------------ pieces
// Between two units of an angle lie at most so many of the others.
constexpr int MostInterleaved = 200;

// The units of a cell.
struct Stretch
{
    DvdUnit first, last;
};

// The unit before or behind another with the same clock, whichever cell it is in.
std::optional<DvdUnit> FindNeighbour(const DvdTitleSet& set, const DvdUnit& unit, int direction)
{
    const vobu_admap_t* const map = set.tables->vts_vobu_admap;
    if (!map || !map->vobu_start_sectors || map->last_byte < VOBU_ADMAP_SIZE)
        return {};
    const uint32_t* const sectors = map->vobu_start_sectors;
    const ptrdiff_t count = (map->last_byte + 1 - VOBU_ADMAP_SIZE) / sizeof(uint32_t);
    ptrdiff_t index = std::lower_bound(sectors, sectors + count, unit.sector) - sectors;
    for (int left = unit.isInterleaved ? MostInterleaved : 1; left > 0; --left)
    {
        index += direction;
        const std::optional<DvdUnit> other =
            index >= 0 && index < count ? set.vobs.FindUnit(sectors[index]) : std::nullopt;
        if (!other || other->end == other->begin)
            return {};
        if (direction > 0 ? other->Continues(unit) : unit.Continues(*other))
            return other;
    }
    return {};
}

// Hands out the units of cells that follow each other, from one time to another.
class UnitWalk
{
public:
    UnitWalk(std::shared_ptr<const DvdTitleSet> set, const std::vector<Stretch>& cells, Ticks from, Ticks to)
        : m_set(std::move(set)), m_to(to)
    {
        std::ranges::copy_if(cells, std::back_inserter(m_cells),
                             [&](const Stretch& cell) { return cell.last.end > from || &cell == &cells.back(); });
        m_cells.front().first = m_set->vobs.SeekUnit(m_cells.front().first, from);
        for (std::optional<DvdUnit> unit = m_cells.front().first;
             unit->begin > from && (unit = FindNeighbour(*m_set, *unit, -1));)
            m_cells.push_front({*unit, *unit});
    }

    bool operator()(std::vector<uint8_t>& packs)
    {
        if (m_cells.empty())
            return false;
        const DvdUnit unit = m_cells.front().first;
        m_set->vobs.ReadUnit(unit, packs);
        if (unit.end >= m_to)
            m_cells.clear();
        else if (unit.sector > m_cells.front().last.sector)
            ThrowDamaged();
        else if (unit.sector < m_cells.front().last.sector)
            m_cells.front().first = m_set->vobs.GetNextUnit(unit);
        else
        {
            m_cells.pop_front();
            if (const auto next = m_cells.empty() ? FindNeighbour(*m_set, unit, 1) : std::nullopt)
                m_cells.push_back({*next, *next});
        }
        return true;
    }

private:
    std::shared_ptr<const DvdTitleSet> m_set;
    Ticks m_to;
    std::deque<Stretch> m_cells; // what is left
};

Stretch Locate(const DvdTitleSet& set, const DvdCell& cell)
{
    const Stretch stretch{set.vobs.GetUnit(cell.playback->first_sector),
                          set.vobs.GetUnit(cell.playback->last_vobu_start_sector)};
    // The tables' times are rounded, and a still picture has one of its own; less than they promise is a loss.
    const Ticks length = stretch.last.end - stretch.first.begin, promised = GetLength({cell});
    if (stretch.last.sector < stretch.first.sector || length < 0 || length < promised - promised / 100 - TicksPerSecond)
        ThrowDamaged();
    return stretch;
}

// Some authoring programs let the last unit go on until its sound ends. NTSC may end with any field.
Ticks CutToPictures(Ticks length, const Track& picture)
{
    const AVRational step =
        av_inv_q(picture.frameRate.den == 1 ? picture.frameRate : av_mul_q(picture.frameRate, {2, 1}));
    return av_rescale_q(av_rescale_q_rnd(length + Millisecond, TickBase, step, AV_ROUND_DOWN), step, TickBase);
}
} // namespace

std::vector<Track> GetTracks(const DvdTitleSet& set, const DvdCells& cells)
{
    std::vector<Track> tracks = DescribeAll(set, *cells.front().chain);
    std::erase_if(tracks, [](const Track& track) { return track.id < 0; });
    return tracks;
}

Programme GetProgramme(std::shared_ptr<const DvdDisc> disc, const DvdTitleSet& set, const DvdCells& cells)
{
    const std::shared_ptr<const DvdTitleSet> kept(std::move(disc), &set);
    Programme programme{"mpeg", GetTracks(set, cells)};
    std::shared_ptr<std::vector<Stretch>> run; // the cells of the last piece
    for (const DvdCell& cell : cells)
    {
        const Stretch stretch = Locate(set, cell);
        std::vector<int> ids = GetIds(set, *cells.front().chain, *cell.chain);
        if (!run || !stretch.first.Continues(run->back().last) || ids != programme.pieces.back().ids)
        {
            run = std::make_shared<std::vector<Stretch>>();
            const auto open = [kept, run](Ticks from, Ticks to) { return UnitWalk(kept, *run, from, to); };
            programme.pieces.push_back({stretch.first.begin, 0, std::move(ids), open});
        }
        run->push_back(stretch);
        Piece& piece = programme.pieces.back();
        piece.end = piece.begin + CutToPictures(stretch.last.end - piece.begin, programme.tracks.front());
    }
    return programme;
}
} // namespace Discs
