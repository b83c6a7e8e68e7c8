// The clips are read from their files: the library's own reading goes by whole packets' times, and so loses pictures
// where a playlist cuts into a group of them.
#include "BluRayDisc.h"

#include "DiscImage.h"
#include "DvdTables.h"
#include "Windows/OpenFile.h"

#include <KavoVideoDiscs.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <map>

#include <fcntl.h>
#include <unistd.h>

extern "C"
{
#include <libbluray/bluray.h>
#include <libbluray/filesystem.h>
#include <libbluray/log_control.h>
}

namespace Discs
{
namespace
{
// A unit is 32 packets or 6144 bytes; a block is 16 units, so 512 packets or 98304 bytes.
constexpr int64_t PacketSize = 192, PacketsInUnit = 32, PacketsInBlock = 16 * PacketsInUnit;
constexpr uint8_t SyncByte = 0x47, CopyPermissionBits = 0xC0;
constexpr int64_t LargestTable = 8 << 20;

// An image or a drive. The library reads a damaged table as far as it claims to go.
class Sectors
{
public:
    explicit Sectors(const std::filesystem::path& path) : m_file(open(path.c_str(), O_RDONLY | O_CLOEXEC)) {}
    // Returns how many whole sectors were read. A failed pread gives -1, which the division turns
    // into 0.
    static int Read(void* handle, void* buffer, int sector, int count)
    {
        auto& self = *static_cast<Sectors*>(handle);
        // Counts reads of single sectors that follow one another; a larger read sets it back to 0.
        // Above 16000, a read of one sector gets nothing, which stops the library in a table that
        // claims too much.
        self.m_inRow = count == 1 ? self.m_inRow + 1 : 0; // films and long files come in larger pieces
        if (self.m_inRow > LongestTables)
            return 0;
        const ssize_t read = pread(self.m_file, buffer, count * SectorSize, static_cast<off_t>(sector * SectorSize));
        return static_cast<int>(read / static_cast<ssize_t>(SectorSize));
    }

private:
    static constexpr int LongestTables = 16'000;
    const OpenFile m_file;
    std::atomic<int> m_inRow = 0;
};

// The deleter of an image's disc also owns its Sectors, so these are still there while bd_close
// runs.
struct Deleter
{
    void operator()(BLURAY* disc) const { bd_close(disc); }
    void operator()(BD_DIR_H* folder) const { folder->close(folder); }
    void operator()(BD_FILE_H* file) const { file->close(file); }

    std::shared_ptr<Sectors> sectors = nullptr; // that a disc is read from
};
template <class T> using Owner = std::unique_ptr<T, Deleter>;

Owner<BLURAY> OpenDisc(const std::filesystem::path& path)
{
    [[maybe_unused]] static const bool isQuiet = (bd_set_debug_handler([](const char*) {}), true);
    Owner<BLURAY> disc(bd_init());
    const auto openImage = [&] {
        disc.get_deleter().sectors = std::make_shared<Sectors>(path);
        return !ListFiles(path, "BDMV").empty() &&
               bd_open_stream(disc.get(), disc.get_deleter().sectors.get(), Sectors::Read);
    };
    if (!(is_directory(path) ? bd_open_disc(disc.get(), path.c_str(), nullptr) : openImage()))
        ThrowDamaged();
    const BLURAY_DISC_INFO* const info = bd_get_disc_info(disc.get());
    // Asked first, so that a protected disc is reported as such and not as damaged.
    if (info && (info->aacs_detected || info->bdplus_detected))
        AtlThrow(VIDEODISC_E_COPY_PROTECTED);
    if (!info || !info->bluray_detected)
        ThrowDamaged();
    return disc;
}

Owner<BD_FILE_H> OpenFile(BLURAY* disc, const std::string& name)
{
    Owner<BD_FILE_H> file(bd_open_file_dec(disc, name.c_str()));
    if (!file)
        ThrowDamaged();
    return file;
}

std::vector<uint8_t> ReadFile(BLURAY* disc, const std::string& name)
{
    const Owner<BD_FILE_H> file = OpenFile(disc, name);
    file->seek(file.get(), 0, SEEK_END);
    const int64_t size = file->tell(file.get());
    // Bounds the allocation below: a size of 0 or above 8 MiB counts as damage.
    if (size <= 0 || size > LargestTable || file->seek(file.get(), 0, SEEK_SET) < 0)
        ThrowDamaged();
    std::vector<uint8_t> bytes(size);
    // A read may bring less than was asked for, so the loop goes on until the size is reached; 0
    // or an error before that is damage.
    for (int64_t at = 0, count = 0; at < size; at += count)
        if (count = file->read(file.get(), bytes.data() + at, size - at); count <= 0)
            ThrowDamaged();
    return bytes;
}

// Each table is on the disc twice.
template <class Reader> auto ReadTable(BLURAY* disc, const std::string& name, Reader&& read)
{
    decltype(read(std::vector<uint8_t>())) table;
    // Opening, reading and parsing all lie inside, so a failure in any of them leads to the copy
    // in BACKUP. A failure there goes on to the caller.
    if (FAILED(Guarded([&] { return table = read(ReadFile(disc, "BDMV/" + name)), S_OK; })))
        table = read(ReadFile(disc, "BDMV/BACKUP/" + name));
    return table;
}

// Hands out the packets of a sequence from one time to another.
class PacketWalk
{
public:
    // Starts at the last listed entry that isn't later than from, and ends before the lowest
    // packet of the entries later than to. With entries at times 100, 200, 300 and packets 10, 50,
    // 90, the span 250 to 260 gives packets 50 to 90. Without entries, the whole sequence is
    // walked.
    PacketWalk(std::shared_ptr<BLURAY> disc, const std::string& clip, const Sequence& sequence, Ticks from, Ticks to)
        : m_disc(std::move(disc)), m_file(OpenFile(m_disc.get(), "BDMV/STREAM/" + clip + ".m2ts")),
          m_next(sequence.firstPacket), m_end(sequence.endPacket)
    {
        for (const EntryPoint& entry : sequence.entries)
        {
            if (entry.time <= from)
                m_next = entry.packet;
            else if (entry.time > to)
                m_end = std::min(m_end, entry.packet);
        }
        // Packet 50 lies 18 into its unit: reading starts at 32, and the first call drops these
        // 18.
        m_ahead = m_next % PacketsInUnit; // images are read in whole units
        m_next -= m_ahead;
        if (m_next >= m_end || m_file->seek(m_file.get(), m_next * PacketSize, SEEK_SET) < 0)
            ThrowDamaged();
    }

    // Fills packets with the next block, or returns false when none is left. Blocks start at the
    // beginning of a unit, on which the test for encryption below relies.
    bool operator()(std::vector<uint8_t>& packets)
    {
        const int64_t count = std::min(m_end - m_next, PacketsInBlock);
        if (count <= 0)
            return false;
        packets.resize(count * PacketSize);
        if (m_file->read(m_file.get(), packets.data(), count * PacketSize) != count * PacketSize)
            ThrowDamaged();
        for (size_t at = 0; at < packets.size(); at += PacketSize)
        {
            if (packets[at + 4] == SyncByte)
                continue;
            // Encryption leaves the beginning of each unit as it is.
            if (packets[at - at % (PacketsInUnit * PacketSize)] & CopyPermissionBits)
                AtlThrow(VIDEODISC_E_COPY_PROTECTED);
            ThrowDamaged();
        }
        // The exchange sets m_ahead to 0, so just the first block is cut; min covers a block
        // shorter than the surplus.
        packets.erase(packets.begin(), packets.begin() + std::min(std::exchange(m_ahead, 0), count) * PacketSize);
        m_next += count;
        return true;
    }

private:
    // Declared before the file, so that the file is closed first.
    std::shared_ptr<BLURAY> m_disc;
    std::shared_ptr<BD_FILE_H> m_file;
    int64_t m_next, m_end, m_ahead = 0;
};
} // namespace

std::vector<Playlist> ReadPlaylists(const std::filesystem::path& path)
{
    const Owner<BLURAY> disc = OpenDisc(path);
    const Owner<BD_DIR_H> folder(bd_open_dir(disc.get(), "BDMV/PLAYLIST"));
    std::vector<Playlist> playlists;
    for (BD_DIRENT entry; folder && folder->read(folder.get(), &entry) == 0;)
    {
        const std::string name = entry.d_name, number = name.substr(0, 5);
        // A playlist that is damaged in both copies is passed over; ReadTable throws before
        // anything is added to the list.
        if (IsFileNumber(number) && name == number + ".mpls")
            Guarded([&] {
                playlists.emplace_back(ReadTable(disc.get(), "PLAYLIST/" + name, ReadPlaylist)).number = number;
                return S_OK;
            });
    }
    if (playlists.empty())
        ThrowDamaged();
    std::ranges::sort(playlists, {}, &Playlist::number);
    return playlists;
}

Programme GetProgramme(const std::filesystem::path& path, const Playlist& playlist, size_t angle)
{
    const std::shared_ptr<BLURAY> disc = OpenDisc(path);
    Programme programme{"mpegts", playlist.GetTracks()};
    std::map<ClipName, std::shared_ptr<const Sequence>> sequences; // many items may play one
    for (const PlayItem& item : playlist.items)
    {
        // An item with fewer angles plays its first.
        const ClipName& clip = item.angles[angle < item.angles.size() ? angle : 0];
        // A reference into the map: the first item that plays a clip fills the place, and later
        // ones find it filled.
        std::shared_ptr<const Sequence>& sequence = sequences[clip];
        if (!sequence)
            sequence = std::make_shared<const Sequence>(
                ReadTable(disc.get(), "CLIPINF/" + clip.number + ".clpi",
                          [&](const auto& file) { return ReadSequence(file, clip.clock); }));
        // An item may reach up to a second beyond either end of its sequence.
        if (item.begin + TicksPerSecond < sequence->begin || item.end > sequence->end + TicksPerSecond)
            ThrowDamaged();
        // Captures by value, so the disc and the sequence live as long as the programme, and
        // nothing points into the playlist or the map. Each call opens the clip's file anew.
        const auto open = [disc, clip, sequence](Ticks from, Ticks to) {
            return PacketWalk(disc, clip.number, *sequence, from, to);
        };
        programme.pieces.push_back({item.begin, item.end, GetIds(programme.tracks, item.tracks), open});
    }
    return programme;
}
} // namespace Discs
