/*
 * Cuts a muxer's bytes into transport packets and passes them on, each with an arrival time in
 * front if the form asks for one. TimedPackets owns an I/O whose writes land in Writer, which
 * numbers the packets and holds them until the pace is known. From the second clock reference on,
 * each reference releases the packets waiting up to and including itself. Finish must come last:
 * it flushes the I/O, fills the last unit and writes what still waits.
 */
#include "TimedPackets.h"

#include "Media/LibraryIo.h"

#include <algorithm>
#include <optional>

namespace Media
{
namespace
{
constexpr size_t PacketSize = 188;
using Packet = std::array<uint8_t, PacketSize>;
constexpr int64_t ClockPeriod = (int64_t{1} << 33) * 300; // then it begins again
// 188 * 8 bits at 48 Mbit/s take 31.33 microseconds, or 846 ticks of 27 MHz. This pace holds for a
// stream with fewer than two references.
constexpr int64_t UsualTicks = 846;                       // of a packet at 48 Mbit/s

bool IsNull(const Packet& packet)
{
    return (packet[1] & 0x1F) == 0x1F && packet[2] == 0xFF;
}

std::optional<int64_t> GetClockReference(const Packet& packet)
{
    // The adaptation field must be present, long enough for its flags and the six bytes of the
    // clock, and flagged as having one.
    if (!(packet[3] & 0x20) || packet[4] < 7 || !(packet[5] & 0x10))
        return std::nullopt;
    int64_t bits = 0;
    for (size_t i = 6; i < 12; ++i)
        bits = bits << 8 | packet[i];
    // The upper 33 bits count at 90 kHz, six unused bits follow, and the low 9 bits count the 27
    // MHz ticks between: 1000 and 5 give 300005.
    return (bits >> 15) * 300 + (bits & 0x1FF);
}
} // namespace

class TimedPackets::Writer : public IoSource
{
public:
    Writer(AVIOContext* target, const TimedPacketForm& form) : m_target(target), m_form(form) {}

    int64_t Seek(int64_t) override { return AVERROR(ENOSYS); }
    int Write(const uint8_t* data, int size) override
    {
        const HRESULT hr = Guarded([&] {
            // Writes needn't end at a packet's edge: of 400 bytes with a givenSize of 188, two
            // packets are taken and 24 bytes wait for the next call.
            m_bytes.insert(m_bytes.end(), data, data + size);
            auto next = m_bytes.begin();
            for (; m_bytes.end() - next >= m_form.givenSize; next += m_form.givenSize)
            {
                Packet packet;
                std::copy_n(next + (m_form.givenSize - static_cast<int>(PacketSize)), PacketSize, packet.begin());
                Take(packet);
            }
            m_bytes.erase(m_bytes.begin(), next);
            return S_OK;
        });
        return FAILED(hr) ? AVERROR(ENOMEM) : m_target->error < 0 ? m_target->error : size;
    }
    // What follows the last reference goes on at the pace before it.
    HRESULT Finish()
    {
        Packet filler;
        filler.fill(0xFF);
        std::ranges::copy(std::array<uint8_t, 4>{0x47, 0x1F, 0xFF, 0x10}, filler.begin());
        // Fillers bypass Take, which would drop them as null packets. With 70 packets kept and
        // units of 32, 26 are added.
        for (; m_kept % m_form.unitPackets != 0; ++m_kept)
            m_waiting.push_back({m_count++, filler});
        WriteWaiting();
        avio_flush(m_target);
        return m_target->error < 0 ? HResultFromAv(m_target->error) : S_OK;
    }

private:
    struct Numbered
    {
        int64_t number;
        Packet packet;
    };

    void Take(const Packet& packet)
    {
        // Counted before null packets are dropped, so the gap they leave still shows in the times.
        const int64_t number = m_count++;
        if (IsNull(packet))
            return;
        m_waiting.push_back({number, packet});
        ++m_kept;
        const std::optional<int64_t> clock = GetClockReference(packet);
        if (!clock)
            return;
        if (m_referenceNumber < 0) // what came before it waits until the pace is known
            m_referenceTime = *clock;
        else
        {
            // The remainder is made positive for a clock that began again: from 200 ticks before
            // the period's end to 100 after it makes 300.
            m_spanTicks = ((*clock - m_referenceTime) % ClockPeriod + ClockPeriod) % ClockPeriod;
            m_spanPackets = number - m_referenceNumber;
            // Must come before the reference moves on, since the waiting packets are timed from
            // the old one with the new pace.
            WriteWaiting();
            m_referenceTime += m_spanTicks;
        }
        m_referenceNumber = number;
    }
    void WriteWaiting()
    {
        const uint64_t mask = (uint64_t{1} << m_form.timeBits) - 1;
        for (const auto& [number, packet] : m_waiting)
        {
            // With a reference of 27000 at packet 10 and 35460 at packet 20, packet 15 gets 27000
            // + 5 * 8460 / 10 = 31230. Packets before the first reference count backwards, and
            // times below 0 become 0.
            const int64_t time = m_referenceTime + (number - m_referenceNumber) * m_spanTicks / m_spanPackets;
            if (m_form.timeBits)
                avio_wb32(m_target, static_cast<unsigned>(static_cast<uint64_t>(std::max<int64_t>(time, 0)) & mask));
            avio_write(m_target, packet.data(), PacketSize);
        }
        m_waiting.clear();
    }

    AVIOContext* const m_target;
    const TimedPacketForm m_form;
    std::vector<uint8_t> m_bytes; // of a packet that isn't whole yet
    std::vector<Numbered> m_waiting;
    int64_t m_count = 0, m_kept = 0;                     // packets, with and without the null ones
    int64_t m_referenceNumber = -1, m_referenceTime = 0; // the latest packet with a clock reference
    int64_t m_spanTicks = UsualTicks, m_spanPackets = 1; // the pace
};

TimedPackets::TimedPackets(AVIOContext* target, const TimedPacketForm& form)
{
    auto writer = std::make_unique<Writer>(target, form);
    m_writer = writer.get();
    m_io = OpenIo(std::move(writer), true, false);
}

HRESULT TimedPackets::Finish()
{
    // Pushes the bytes still buffered in the I/O into Writer first; otherwise they would miss the
    // count for the last unit.
    avio_flush(m_io.get());
    return m_io->error < 0 ? HResultFromAv(m_io->error) : Guarded([&] { return m_writer->Finish(); });
}
} // namespace Media
