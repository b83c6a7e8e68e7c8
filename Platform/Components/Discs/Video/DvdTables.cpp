/*
 * Parses the tables of a DVD's manager and of its title sets, from bytes in memory. Both entry
 * points check the signature and then follow sector numbers and offsets from fixed places. In a
 * title set the chapters are read first and bring in the chains they name, each with its tracks
 * and cells; a chain without a chapter is left out. Damage in one title's chapters leaves only
 * that title empty, while a missing table refuses the whole file.
 */
#include "DvdTables.h"

#include "TableBytes.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace Discs
{
namespace
{
// ------------------------------------------------------------------------------------------------------------ tracks
constexpr int VideoId = 0x1E0, FirstSubtitleId = 0x20;
constexpr size_t MostSounds = 8, MostSubtitles = 32;
// Places in a title set's file, and in a chain.
constexpr size_t VideoAttributes = 0x200, SoundCount = 0x202, SubtitleCount = 0x254;
constexpr size_t SoundControls = 0xC, SubtitleControls = 0x1C, Palette = 0xA4;

// By the format in the tables.
constexpr struct
{
    AVCodecID codec;
    int firstId;
} SoundFormats[8] = {
    {AV_CODEC_ID_AC3, 0x80},     {}, {AV_CODEC_ID_MP2, 0x1C0}, {AV_CODEC_ID_MP2, 0x1C0},
    {AV_CODEC_ID_PCM_DVD, 0xA0}, {}, {AV_CODEC_ID_DTS, 0x88},  {},
};

std::wstring GetLanguage(int64_t code)
{
    // Setting 0x20 turns capitals into small letters: 0x454E gives "en". A code of 0 gives two
    // spaces, which fail the test below and leave the language empty.
    std::wstring letters{static_cast<wchar_t>(code >> 8 | 0x20), static_cast<wchar_t>((code & 0xFF) | 0x20)};
    return std::ranges::all_of(letters, [](wchar_t each) { return each >= L'a' && each <= L'z'; }) ? letters : L"";
}

bool IsPal(const Bytes& set)
{
    // A byte of 0x5D is PAL here, 16:9 in IsWide and MPEG-2 in DescribePicture.
    return (set.At(VideoAttributes, 1) >> 4 & 3) == 1;
}

bool IsWide(const Bytes& set)
{
    return (set.At(VideoAttributes, 1) >> 2 & 3) == 3;
}

Track DescribePicture(const Bytes& set)
{
    constexpr int widths[] = {720, 704, 352, 352};
    // Code 3 halves the height as well: 352x288 with PAL, 352x240 with NTSC.
    const int64_t size = set.At(VideoAttributes + 1, 1) >> 3 & 3;
    return {.kind = AVMEDIA_TYPE_VIDEO,
            .codec = set.At(VideoAttributes, 1) >> 6 ? AV_CODEC_ID_MPEG2VIDEO : AV_CODEC_ID_MPEG1VIDEO,
            .id = VideoId,
            .width = widths[size],
            .height = (IsPal(set) ? 576 : 480) / (size == 3 ? 2 : 1),
            .frameRate = IsPal(set) ? AVRational{25, 1} : AVRational{30000, 1001},
            .shape = IsWide(set) ? AVRational{16, 9} : AVRational{4, 3}};
}

Track DescribeSound(const Bytes& set, const Bytes& chain, size_t index)
{
    const Bytes sound = set.From(SoundCount + 2 + 8 * index);
    // Three bits are left after the shift, so the index can't leave the eight entries. Those
    // without a codec are refused below.
    const auto& format = SoundFormats[sound.At(0, 1) >> 5];
    const auto control = static_cast<int>(chain.At(SoundControls + 2 * index, 1)),
               form = static_cast<int>(sound.At(1, 1));
    // A track that is absent keeps its place with an id of -1. Places then mean the same track in
    // each chain of a set, which GetIds in DvdProgramme.cpp relies on.
    if (index >= static_cast<size_t>(set.At(SoundCount, 2)) || !(control & 0x80) || !format.codec)
        return {.id = -1};
    // The chain picks the stream with its low three bits: DTS with a control of 0x82 gets 0x88 + 2
    // = 0x8A. For PCM the top two bits of form give 16, 20 or 24 bits.
    return {.kind = AVMEDIA_TYPE_AUDIO,
            .codec = format.codec,
            .id = format.firstId + (control & 7),
            .language = GetLanguage(sound.At(2, 2)),
            .sampleRate = form & 0x30 ? 96000 : 48000,
            .channels = (form & 7) + 1,
            .bits = format.codec == AV_CODEC_ID_PCM_DVD ? 16 + 4 * (form >> 6) : 0};
}

// Subtitles name their colours by number. This is the header of a VobSub file, which tells them.
std::string MakeSubtitleHeader(const Track& subtitle, const Bytes& chain)
{
    std::string header =
        "size: " + std::to_string(subtitle.width) + "x" + std::to_string(subtitle.height) + "\npalette: ";
    for (int i = 0; i < 16; ++i)
    {
        const int64_t color = chain.At(Palette + 4 * i, 4);
        // Brightness runs from 16 to 235 and the colour differences lie around 128. The colour
        // 0x00EB8080 has 1.164 * 219, about 255, and no difference, so it becomes ffffff. Other
        // mixtures can leave the range of a byte, hence the clamp in level.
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

// Subtitles have the whole screen, whatever size the pictures have.
Track DescribeSubtitle(const Bytes& set, const Bytes& chain, size_t index)
{
    const int64_t control = chain.At(SubtitleControls + 4 * index, 4);
    if (index >= static_cast<size_t>(set.At(SubtitleCount, 2)) || !(control >> 31))
        return {.id = -1};
    // The control has a stream number for each shape of picture, in different bytes. 0x80010200
    // gives 0x20 for 4:3 and 0x21 for 16:9.
    Track subtitle{.kind = AVMEDIA_TYPE_SUBTITLE,
                   .codec = AV_CODEC_ID_DVD_SUBTITLE,
                   .id = FirstSubtitleId + static_cast<int>(control >> (IsWide(set) ? 16 : 24) & 31),
                   .language = GetLanguage(set.At(SubtitleCount + 2 + 6 * index + 2, 2)),
                   .width = 720,
                   .height = IsPal(set) ? 576 : 480};
    subtitle.header = MakeSubtitleHeader(subtitle, chain);
    return subtitle;
}

// ------------------------------------------------------------------------------------------------------------ chains
constexpr int64_t MostTitles = 99, MostChapters = 999, MostChains = 999, CellSize = 24;
// Where the sectors of tables are told, and where a chain tells the places of its own.
constexpr size_t TitleList = 0xC4, ChapterLists = 0xC8, Chains = 0xCC, UnitMap = 0xE4, Programs = 0xE6, Cells = 0xE8;

Bytes GetTable(const Bytes& file, size_t place)
{
    // Sector 0 is the file's own head, so it stands for a table that isn't there.
    const int64_t sector = file.At(place, 4);
    if (!sector)
        ThrowDamaged();
    return file.From(sector * SectorSize);
}

// Hours, minutes, seconds and pictures in decimal digits. With NTSC, 30 pictures count as a second.
Ticks ToTicks(int64_t time)
{
    const auto decimal = [](int64_t digits) { return (digits >> 4 & 15) * 10 + (digits & 15); };
    const Ticks seconds = (decimal(time >> 24) * 60 + decimal(time >> 16)) * 60 + decimal(time >> 8);
    const Ticks pictures = decimal(time & 0x3F);
    // The top two bits of the last byte tell the rate. 0x00000145 is a second and 5 pictures at 25
    // a second, 30 * 3600 = 108,000 ticks; 0x000001C5 is the same with NTSC, 35 * 3003 = 105,105.
    return (time & 0xC0) == 0xC0 ? (seconds * 30 + pictures) * 3003 : (seconds * 25 + pictures) * 3600;
}

Bytes FindChain(const Bytes& set, int64_t number)
{
    const Bytes chains = GetTable(set, Chains);
    if (number < 1 || number > std::min(chains.At(0, 2), MostChains))
        ThrowDamaged();
    // Rows of 8 bytes follow a head of 8, and numbers begin with 1, so the offset of chain 1 is at
    // 12. It counts from the start of this table.
    return chains.From(chains.At(8 * number + 4, 4));
}

DvdChain ReadChain(const Bytes& set, const Bytes& bytes)
{
    DvdChain chain{{DescribePicture(set)}};
    // All slots are filled, absent ones too, so each chain has 1 + 8 + 32 tracks in one order.
    for (size_t i = 0; i < MostSounds; ++i)
        chain.tracks.push_back(DescribeSound(set, bytes, i));
    for (size_t i = 0; i < MostSubtitles; ++i)
        chain.tracks.push_back(DescribeSubtitle(set, bytes, i));
    Bytes cells = bytes.From(bytes.At(Cells, 2));
    for (int64_t left = bytes.At(3, 1); left > 0; --left)
    {
        const Bytes cell = cells.Take(CellSize);
        const int64_t block = cell.At(0, 1) >> 4; // 5: an angle block's first, 9: one in it, 13: its last
        // The last cell never has a next angle, even if its block type says so; GetCells would run
        // past the end otherwise.
        chain.cells.push_back({left > 1 && (block == 5 || block == 9), ToTicks(cell.At(4, 4)),
                               static_cast<uint32_t>(cell.At(8, 4)), static_cast<uint32_t>(cell.At(16, 4))});
    }
    return chain;
}

// Each names a chain and a program in it, and goes on to the next chapter, or to the end of its chain.
std::vector<DvdChapter> ReadChapters(const Bytes& set, Bytes list, std::map<int, DvdChain>& chains)
{
    std::vector<DvdChapter> chapters;
    // Each turn takes 4 bytes, and FindChapters hands over a multiple of 4, so no entry is cut.
    while (!list.IsEmpty())
    {
        const auto number = static_cast<int>(list.Number(2));
        const int64_t program = list.Number(2);
        const Bytes chain = FindChain(set, number), starts = chain.From(chain.At(Programs, 2));
        const int64_t programs = chain.At(2, 1), cells = chain.At(3, 1);
        if (program < 1 || program > programs)
            ThrowDamaged();
        // This is the program behind the chapter's last one. In a chain of 6 programs, chapters at
        // 1 and 4 get 4 and 7, so they play 1 to 3 and 4 to 6. An entry that doesn't move forward
        // still leaves its chapter one program.
        const int64_t next =
            !list.IsEmpty() && list.At(0, 2) == number ? std::max(list.At(2, 2), program + 1) : programs + 1;
        // The list of programs counts cells from 1, chapters from 0. Behind the last program the
        // chapter goes on to the chain's end.
        const int64_t first = starts.At(program - 1, 1) - 1,
                      end = next <= programs ? starts.At(next - 1, 1) - 1 : cells;
        // Whoever uses a chapter may count on at least one cell, and on all of them being in the
        // chain.
        if (first < 0 || first >= end || end > cells)
            ThrowDamaged();
        // The chain goes in before its chapter, so no chapter is returned whose chain is missing
        // from the map; MakeTitle looks it up with at().
        if (!chains.contains(number))
            chains.emplace(number, ReadChain(set, chain));
        chapters.push_back({number, static_cast<size_t>(first), static_cast<size_t>(end)});
    }
    return chapters;
}

// The bytes of a title's chapters.
Bytes FindChapters(const Bytes& lists, int64_t title)
{
    const int64_t begin = lists.At(8 + 4 * title, 4);
    // A title's chapters end where those of the next begin. For the last one the table tells its
    // own last byte, hence the 1 added.
    const int64_t end = title + 1 < lists.At(0, 2) ? lists.At(12 + 4 * title, 4) : lists.At(4, 4) + 1;
    if (end < begin || end - begin > 4 * MostChapters)
        ThrowDamaged();
    return lists.From(begin).Take((end - begin) / 4 * 4);
}
} // namespace

std::vector<DvdTitleEntry> ReadTitleList(std::span<const uint8_t> file)
{
    if (Bytes(file).Text(12) != "DVDVIDEO-VMG")
        ThrowDamaged();
    Bytes list = GetTable(Bytes(file), TitleList);
    // Take moves list past the head of 8 bytes, whose first number is the count of the rows of 12
    // that follow.
    std::vector<DvdTitleEntry> titles(std::min(list.Take(8).Number(2), MostTitles));
    for (DvdTitleEntry& title : titles)
    {
        const Bytes row = list.Take(12);
        title = {static_cast<int>(row.At(6, 1)), static_cast<int>(row.At(7, 1)), static_cast<int>(row.At(1, 1))};
    }
    return titles;
}

DvdSetTables ReadSetTables(std::span<const uint8_t> file)
{
    const Bytes set(file);
    if (set.From(0).Text(12) != "DVDVIDEO-VTS")
        ThrowDamaged();
    DvdSetTables tables;
    const Bytes lists = GetTable(set, ChapterLists), map = GetTable(set, UnitMap);
    tables.titles.resize(std::min(lists.At(0, 2), MostTitles));
    // Titles are guarded one by one, and a damaged one stays in its place without chapters. The
    // manager's entries find titles by that place.
    for (size_t i = 0; i < tables.titles.size(); ++i)
        Guarded([&] { return tables.titles[i] = ReadChapters(set, FindChapters(lists, i), tables.chains), S_OK; });
    // The first number is the place of the table's last byte. Three units end at byte 15, and 15 /
    // 4 * 4 gives their 12 bytes.
    for (Bytes units = map.From(4).Take(map.At(0, 4) / 4 * 4); !units.IsEmpty();)
        tables.units.push_back(static_cast<uint32_t>(units.Number(4)));
    // HasJump, FindStored and FindNeighbour search this list by halves.
    std::ranges::sort(tables.units);
    // A cell takes 24 bytes, so a file of 48,000 has room for at most 2,000. TakeRoom shares this
    // out among the set's titles.
    tables.roomForCells = file.size() / CellSize;
    return tables;
}
} // namespace Discs
