// A CD in a drive, through libcdio. Its paranoia reader reads each place until the answers agree.
#include "Components/Discs/AudioCd/CompactDisc.h"

#include <atlbase.h>

#include <cstdio>
#include <cstring>
#include <mutex>
#include <utility>

#include <cdio/cdio.h>
#include <cdio/logging.h>
#include <cdio/paranoia/cdda.h>
#include <cdio/paranoia/paranoia.h>

namespace AudioCd
{
namespace
{
constexpr LONG SessionGap = 11400; // blocks between the end of a session's last track and the next session's first
constexpr int Retries = 20;

template <class T, auto Free> using Owner = std::unique_ptr<T, std::integral_constant<decltype(Free), Free>>;

// The reader makes up what it can't read, and tells that only to a function without a context.
thread_local bool t_hasSkipped = false;
void OnReaderEvent(long, paranoia_cb_mode_t event)
{
    t_hasSkipped |= event == PARANOIA_CB_SKIP;
}

class CdDrive : public CompactDisc
{
public:
    explicit CdDrive(const std::string& device)
    {
        // The library's own handler prints, and ends the process on an error.
        cdio_log_set_handler([](cdio_log_level_t, const char*) {});
        m_device.reset(cdio_open(device.c_str(), DRIVER_UNKNOWN));
        if (!m_device)
            AtlThrow(NoDisc);
        ReadContents();
        m_drive.reset(cdio_cddap_identify_cdio(m_device.get(), CDDA_MESSAGE_FORGETIT, nullptr));
        if (!m_drive)
            AtlThrow(NoDisc);
        m_drive->bigendianp = 0; // else it is guessed from the sound
        if (cdio_cddap_open(m_drive.get()) != 0)
            AtlThrow(NoDisc);
        m_reader.reset(cdio_paranoia_init(m_drive.get()));
        if (!m_reader)
            AtlThrow(E_OUTOFMEMORY);
        cdio_paranoia_modeset(m_reader.get(), PARANOIA_MODE_FULL & ~PARANOIA_MODE_NEVERSKIP);
    }

    HRESULT Read(LONG first, std::span<BYTE> blocks) override
    {
        const std::lock_guard lock(m_lock);
        if (std::exchange(m_next, -1) != first && cdio_paranoia_seek(m_reader.get(), first, SEEK_SET) < 0)
            return ReadFault;
        t_hasSkipped = false;
        for (; !blocks.empty(); blocks = blocks.subspan(BlockSize), ++first)
        {
            const int16_t* const samples = cdio_paranoia_read_limited(m_reader.get(), OnReaderEvent, Retries);
            if (!samples || t_hasSkipped)
                return ReadFault;
            std::memcpy(blocks.data(), samples, BlockSize);
        }
        m_next = first;
        return S_OK;
    }

private:
    void ReadContents()
    {
        CdIo_t* const device = m_device.get();
        const int first = cdio_get_first_track_num(device), count = cdio_get_num_tracks(device);
        if (first < 1 || count < 1 || first + count - 1 > CDIO_CD_MAX_TRACKS)
            AtlThrow(NoDisc);
        lsn_t lastSession = 0;
        if (cdio_get_last_session(device, &lastSession) != DRIVER_OP_SUCCESS)
            lastSession = 0;
        text = ReadText(0);
        for (auto number = static_cast<track_t>(first); number < first + count; ++number)
        {
            Track track{number, cdio_get_track_format(device, number) == TRACK_FORMAT_AUDIO,
                        cdio_get_track_lsn(device, number), cdio_get_track_last_lsn(device, number) + 1,
                        ReadText(number)};
            if (track.end == lastSession)
                track.end -= SessionGap;
            if (track.first < 0 || track.first >= track.end)
                AtlThrow(NoDisc);
            tracks.push_back(std::move(track));
        }
    }

    // Track 0 is the disc.
    CdText ReadText(track_t track) const
    {
        const cdtext_t* const all = cdio_get_cdtext(m_device.get());
        const auto read = [&](cdtext_field_t field) {
            const char* const value = all ? cdtext_get_const(all, field, track) : nullptr;
            return WideFromUtf8(value ? value : "");
        };
        return {read(CDTEXT_FIELD_TITLE), read(CDTEXT_FIELD_PERFORMER), read(CDTEXT_FIELD_COMPOSER),
                read(CDTEXT_FIELD_GENRE)};
    }

    Owner<CdIo_t, &cdio_destroy> m_device;
    Owner<cdrom_drive_t, &cdio_cddap_close_no_free_cdio> m_drive;
    Owner<cdrom_paranoia_t, &cdio_paranoia_free> m_reader;
    std::mutex m_lock; // of the reader
    LONG m_next = -1;  // the block that the reader gives without a seek
};
} // namespace

std::shared_ptr<CompactDisc> OpenDrive(const std::string& device)
{
    return std::make_shared<CdDrive>(device);
}
} // namespace AudioCd
