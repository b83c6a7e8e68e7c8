// A DVD folder as libdvdnav plays it and as libdvdread reads it.
#pragma once

#include <dvdnav/dvdnav.h>
#include <dvdread/ifo_read.h>
#include <dvdread/nav_read.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <memory>
#include <sstream>
#include <string>
#include <vector>

// The pack header takes 14 bytes, plus as many stuffing bytes as the low three bits of byte 13
// tell. The start code after it is 00 00 01 and then the stream's number, so that number is at
// byte 17 without stuffing and at byte 19 with two stuffing bytes.
inline bool IsPack(std::string_view pack, uint8_t stream)
{
    return static_cast<uint8_t>(pack[17 + (pack[13] & 7)]) == stream;
}
// A navigation pack is told by its system header, 0xBB, which comes before its private streams.
inline constexpr uint8_t VideoPack = 0xE0, NavigationPack = 0xBB;

class DvdPlayer
{
public:
    explicit DvdPlayer(const std::filesystem::path& disc)
    {
        static constexpr dvdnav_logger_cb silence{[](void*, dvdnav_logger_level_t, const char*, va_list) {}};
        EXPECT_EQ(dvdnav_open2(&m_player, nullptr, &silence, disc.c_str()), DVDNAV_STATUS_OK);
        dvdnav_set_readahead_flag(m_player, 0);
        dvdnav_set_PGC_positioning_flag(m_player, 1);
    }
    ~DvdPlayer() { dvdnav_close(m_player); }
    operator dvdnav_t*() const { return m_player; }

    // Until a still or the end, or to the start of so many units. Tells where each is: "title.chapter:VOB id@time".
    std::string Play(int units = 1000)
    {
        std::string places;
        alignas(8) uint8_t block[2048];
        int32_t event = 0, size = 0, title = 0, chapter = 0;
        // A unit is counted when its navigation packet arrives, ahead of its other packs. Play(1)
        // therefore returns before the packs of that unit are collected, and the next call
        // collects them.
        while (units > 0 && event != DVDNAV_STOP && event != DVDNAV_STILL_FRAME)
        {
            if (dvdnav_get_next_block(m_player, block, &event, &size) != DVDNAV_STATUS_OK)
                return places + "error";
            // The library repeats this event until it is told to skip the wait, so the loop would
            // not get on without the call.
            if (event == DVDNAV_WAIT)
                dvdnav_wait_skip(m_player);
            const std::string_view pack(reinterpret_cast<char*>(block), sizeof(block));
            // Navigation packs come with an event of their own and so land in neither string.
            // Whatever else isn't video goes to the others.
            if (event == DVDNAV_BLOCK_OK)
                (IsPack(pack, VideoPack) ? pictures : others) += pack;
            if (event != DVDNAV_NAV_PACKET)
                continue;
            --units;
            dvdnav_current_title_info(m_player, &title, &chapter);
            places += std::to_string(title) + "." + std::to_string(chapter) + ":" +
                      std::to_string(dvdnav_get_current_nav_dsi(m_player)->dsi_gi.vobu_vob_idn) + "@" +
                      std::to_string(dvdnav_get_current_nav_pci(m_player)->pci_gi.vobu_s_ptm) + " ";
        }
        return places;
    }
    // Activates button 1 of the unit where the last Play ended, then plays on. The button is
    // looked up in the current navigation data, so Play must have reached a menu first.
    std::string PressButton()
    {
        EXPECT_EQ(dvdnav_button_select_and_activate(m_player, dvdnav_get_current_nav_pci(m_player), 1),
                  DVDNAV_STATUS_OK);
        return Play();
    }

    std::string pictures, others; // the packs that were played

private:
    dvdnav_t* m_player = nullptr;
};

// Tells each address by what it leads to, so a sound copy reads like its source.
class DvdAddresses
{
public:
    explicit DvdAddresses(const std::filesystem::path& disc)
    {
        static constexpr dvd_logger_cb silence{[](void*, dvd_logger_level_t, const char*, va_list) {}};
        const std::unique_ptr<dvd_reader_t, decltype(&DVDClose)> reader(DVDOpen2(nullptr, &silence, disc.c_str()),
                                                                        DVDClose);
        const Ifo manager(ifoOpen(reader.get(), 0), ifoClose);
        // Indexed by the title set's number, with the first set right after the manager. If the
        // manager's last sector is 99 and that of set 1 is 499, the starts are 0, 100 and 600.
        std::vector<uint32_t> starts{0, manager->vmgi_mat->vmg_last_sector + 1};
        for (int set = 1; set <= manager->vmgi_mat->vmg_nr_of_title_sets; ++set)
        {
            const Ifo tables(ifoOpen(reader.get(), set), ifoClose);
            const vtsi_mat_t head = *tables->vtsi_mat;
            // Has to come before the tables and units are told, as Tell looks addresses up in the
            // packs and units of the current set.
            ReadVobs(reader.get(), set);
            // The set ends with a backup as long as its tables. With tables in sectors 0 to 9 and
            // 500 packs from sector 10, the last sector is 10 + 500 + 9 = 519.
            EXPECT_EQ(head.vtstt_vobs + m_packs.size() / 2048 + head.vtsi_last_sector, uint32_t{head.vts_last_sector});
            starts.push_back(starts.back() + head.vts_last_sector + 1);
            TellTables(*tables);
            for (const uint32_t unit : m_units)
                TellUnit(unit);
        }
        for (int i = 0; i < manager->tt_srpt->nr_of_srpts; ++i)
        {
            const title_info_t title = manager->tt_srpt->title[i];
            EXPECT_EQ(uint32_t{title.title_set_sector}, starts[title.title_set_nr]);
            prohibitions += title.pb_ty.title_or_time_play + title.pb_ty.chapter_search_or_play;
        }
    }
    std::string GetText() const { return m_text.str(); }

    int prohibitions = 0;      // of searches, and of changing the sound in chains and units
    std::string seamless;      // "0" or "1" for each cell
    std::vector<size_t> sizes; // of the title sets' VOB files

private:
    using Ifo = std::unique_ptr<ifo_handle_t, decltype(&ifoClose)>;

    // A sector beyond the end makes substr throw, so a wild address can't pass as a pack.
    std::string_view GetPack(size_t sector) const { return std::string_view(m_packs).substr(sector * 2048, 2048); }
    void ReadVobs(dvd_reader_t* reader, int set)
    {
        const std::unique_ptr<dvd_file_t, decltype(&DVDCloseFile)> file(DVDOpenFile(reader, set, DVD_READ_TITLE_VOBS),
                                                                        DVDCloseFile);
        // The size is in blocks of 2048 bytes, for all the VOB files of the set as one.
        const ssize_t count = DVDFileSize(file.get());
        m_packs.resize(count * 2048);
        for (int sector = 0; sector < count; ++sector) // one read can't span three files
            ASSERT_EQ(DVDReadBlocks(file.get(), sector, 1, reinterpret_cast<uint8_t*>(&m_packs[sector * 2048])), 1);
        sizes.push_back(m_packs.size());
        // Filled in rising order, which the binary search in Tell relies on. Sectors count from
        // the start of the set's title VOBs.
        m_units.clear();
        for (uint32_t sector = 0; sector < count; ++sector)
            if (IsPack(GetPack(sector), NavigationPack))
                m_units.push_back(sector);
    }
    // A unit's beginning, or the end of all; of other packs, their content.
    void Tell(int64_t sector)
    {
        // With units at 0 and 300 in 500 packs, 300 gives "unit1", 500 gives "unit2" and 301 gives
        // a hash. Hashes are only bound to agree within one run of the program, so texts should be
        // compared in the same process.
        const auto unit = std::ranges::lower_bound(m_units, sector);
        if (unit == m_units.end() ? sector == std::ssize(m_packs) / 2048 : *unit == sector)
            m_text << " unit" << unit - m_units.begin();
        else
            m_text << " pack" << std::hash<std::string_view>()(GetPack(sector));
    }
    void TellTables(const ifo_handle_t& tables)
    {
        for (int i = 0; i < tables.vts_pgcit->nr_of_pgci_srp; ++i)
        {
            const pgc_t& chain = *tables.vts_pgcit->pgci_srp[i].pgc;
            prohibitions += chain.prohibited_ops.audio_stream_change;
            for (int j = 0; j < chain.nr_of_cells; ++j)
            {
                const cell_playback_t cell = chain.cell_playback[j];
                seamless += cell.seamless_play ? '1' : '0';
                // Last sectors are inclusive, so one is added to reach the beginning of what
                // follows. An interleaved end of 0 means there is none and stays 0.
                for (const uint32_t sector :
                     {cell.first_sector, cell.first_ilvu_end_sector + (cell.first_ilvu_end_sector > 0),
                      cell.last_vobu_start_sector, cell.last_sector + 1})
                    Tell(sector);
            }
        }
        // The last byte is an inclusive offset and the header has 8 bytes. Two entries of 12 bytes
        // end at byte 31, and (31 - 7) / 12 = 2.
        for (size_t i = 0; i < (tables.vts_c_adt->last_byte - 7) / 12; ++i)
        {
            Tell(tables.vts_c_adt->cell_adr_table[i].start_sector);
            Tell(tables.vts_c_adt->cell_adr_table[i].last_sector + 1);
        }
        // Here the header has 4 bytes: three entries end at byte 15, and (15 - 3) / 4 = 3.
        for (size_t i = 0; i < (tables.vts_vobu_admap->last_byte - 3) / 4; ++i)
            Tell(tables.vts_vobu_admap->vobu_start_sectors[i]);
        for (int i = 0; i < tables.vts_tmapt->nr_of_tmaps; ++i)
            for (int j = 0; j < tables.vts_tmapt->tmap[i].nr_of_entries; ++j)
                Tell(tables.vts_tmapt->tmap[i].map_ent[j] & 0x7FFFFFFF);
    }
    void TellUnit(int64_t sector)
    {
        auto* const pack = reinterpret_cast<uint8_t*>(&m_packs[sector * 2048]);
        pci_t pci;
        dsi_t dsi;
        // Both offsets skip the packet's header and its substream byte, to where the parsers
        // expect the data to begin.
        navRead_PCI(&pci, pack + 0x2D);
        navRead_DSI(&dsi, pack + 0x407);
        prohibitions += pci.pci_gi.vobu_uop_ctl.audio_stream_change;
        m_text << "\n";
        // Both should hold the unit's own sector, and then give its own number.
        Tell(pci.pci_gi.nv_pck_lbn);
        Tell(dsi.dsi_gi.nv_pck_lbn);
        Tell(sector + dsi.dsi_gi.vobu_ea + 1);
        // Ends of the reference pictures, relative to the unit. 0 means none; others must lie
        // within the unit, on a video pack.
        for (const uint32_t end : {dsi.dsi_gi.vobu_1stref_ea, dsi.dsi_gi.vobu_2ndref_ea, dsi.dsi_gi.vobu_3rdref_ea})
            EXPECT_TRUE(end == 0 || (end <= dsi.dsi_gi.vobu_ea && IsPack(GetPack(sector + end), VideoPack))) << sector;
        // The low 30 bits are a distance from this unit, and all ones mean there is no target. The
        // top two bits are flags and are written as a number. From sector 100, 0x8000000A forwards
        // gives 2 and then the place of sector 110, told twice when the length is 0.
        const auto follow = [&](uint32_t address, int direction, uint32_t length = 0) {
            const int64_t offset = address & SRI_END_OF_CELL;
            m_text << " " << (address >> 30);
            if (offset != SRI_END_OF_CELL)
                Tell(sector + direction * offset), Tell(sector + direction * offset + length);
        };
        follow(dsi.sml_pbi.ilvu_ea + (dsi.sml_pbi.ilvu_ea > 0), 1);
        follow(dsi.sml_pbi.ilvu_sa, 1, dsi.sml_pbi.size);
        for (int i = 0; i < 9; ++i)
            follow(dsi.sml_agli.data[i].address, 1, dsi.sml_agli.data[i].size);
        for (int i = 0; i < 19; ++i)
            follow(dsi.vobu_sri.fwda[i], 1), follow(dsi.vobu_sri.bwda[i], -1);
        follow(dsi.vobu_sri.next_vobu, 1), follow(dsi.vobu_sri.next_video, 1);
        follow(dsi.vobu_sri.prev_vobu, -1), follow(dsi.vobu_sri.prev_video, -1);
        if (dsi.synci.a_synca[0] < 0x3FFF)
            follow(dsi.synci.a_synca[0], 1);
        // The top bit turns the direction: 0x80000005 leads to five sectors before the unit.
        follow(dsi.synci.sp_synca[0], dsi.synci.sp_synca[0] >> 31 ? -1 : 1);
    }

    std::ostringstream m_text;
    std::string m_packs;
    std::vector<uint32_t> m_units;
};
