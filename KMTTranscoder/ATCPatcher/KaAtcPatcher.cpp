/*
 * Buffers transport packets behind a gap of four bytes each and fills the gaps once two PCRs give
 * a rate. PushPacket stores a packet and lets TakePcr move the two marks; Flush then works out a
 * time for each collected packet and writes it in the form of the mode. Allocate must succeed
 * before the first push. The marks outlive a batch, so its rate carries on into the next.
 */
#include "KMTTranscoder/ATCPatcher/KaAtcPatcher.h"

#include "Runtime/KMRuntimeLogger.h"

#include <algorithm>
#include <new>

namespace
{
constexpr size_t Capacity = 10400; // packets
constexpr LONGLONG TicksPerSecond = 27'000'000;
constexpr LONGLONG PcrPeriod = (LONGLONG{1} << 33) * 300;
// A PCR that falls has wrapped when it is then at most this far ahead; else the clock has jumped.
constexpr LONGLONG LongestWrapStep = 600 * TicksPerSecond;
constexpr LONGLONG CycleTicksPerSecond = 24'576'000, TicksPerCycle = 3072;

std::optional<LONGLONG> ReadPcr(CKaAtcPatcher::TransportPacket packet)
{
    const bool hasAdaptationField = packet[3] & 0x20;
    // The length must cover the flag byte and the six bytes of the PCR, hence 7.
    if (!hasAdaptationField || packet[4] < 7 || !(packet[5] & 0x10))
        return {};
    LONGLONG field = 0; // 33 bits of base, 6 reserved, 9 of extension
    for (const BYTE byte : packet.subspan<6, 6>())
        field = field << 8 | byte;
    return (field >> 15) * 300 + (field & 0x1FF);
}
} // namespace

bool CKaAtcPatcher::Allocate()
try
{
    Reset();
    m_buffer.resize(Capacity * PacketSize);
    return true;
}
catch (const std::bad_alloc&)
{
    return false;
}

void CKaAtcPatcher::Reset()
{
    m_count = m_ready = 0;
    m_clock.reset();
    m_start = m_end = {};
    m_bHaveInterval = false;
}

bool CKaAtcPatcher::IsFull() const
{
    return m_count >= Capacity - 1;
}

bool CKaAtcPatcher::PushPacket(TransportPacket packet)
{
    std::ranges::copy(packet, &m_buffer[m_count++ * PacketSize + PrefixSize]);
    const Ticks start = m_start.time;
    if (const auto pcr = ReadPcr(packet); pcr && TakePcr((packet[1] & 0x1F) << 8 | packet[2], *pcr))
    {
        if (m_end.time < start || m_end.time - start > TicksPerSecond)
            KM_LOG(Error, L"invalid pcr %.3f %.3f", static_cast<double>(start) / TicksPerSecond,
                   static_cast<double>(m_end.time) / TicksPerSecond);
        return Flush();
    }
    if (!IsFull() || !m_bHaveInterval)
        return false;
    // A full buffer brought no PCR that ends an interval, so the PID is dropped and the next PCR
    // of any PID can take over.
    m_clock.reset();
    return Flush();
}

// The PCR of the newest packet. True: it ends an interval.
bool CKaAtcPatcher::TakePcr(int pid, LONGLONG pcr)
{
    if (m_clock && m_clock->pid != pid) // each programme may have a clock of its own
        return false;
    const auto index = static_cast<LONGLONG>(m_count) - 1;
    Mark mark{index};
    if (m_clock)
    {
        const LONGLONG step = pcr - m_clock->lastPcr;
        // From 1 s before the wrap to 1 s after it, the sum is 2 s and counts. A fall by 10 s
        // would give about 26.5 hours, so time goes back 10 s instead.
        mark.time = m_end.time + (step + PcrPeriod <= LongestWrapStep ? step + PcrPeriod : step);
    }
    else if (m_bHaveInterval) // another clock takes over where the last rate has led
        mark.time = GetArrivalTime(index);
    // Must come before the new clock is set: the first PCR finds none and ends no interval.
    m_bHaveInterval = m_bHaveInterval || m_clock;
    m_clock = Clock{pid, pcr};
    m_start = m_end;
    m_end = mark;
    return m_bHaveInterval;
}

bool CKaAtcPatcher::Flush()
{
    m_ready = 0;
    if (!m_bHaveInterval)
        return false;
    for (size_t i = 0; i < m_count; ++i)
    {
        const ULONG prefix = GetPrefix(GetArrivalTime(static_cast<LONGLONG>(i)));
        for (size_t byte = 0; byte < PrefixSize; ++byte)
            m_buffer[i * PacketSize + byte] = static_cast<BYTE>(prefix >> (24 - 8 * byte));
    }
    // The marks follow the emptied buffer: a PCR in the last of 100 packets moves from index 99 to
    // -1.
    m_start.index -= static_cast<LONGLONG>(m_count);
    m_end.index -= static_cast<LONGLONG>(m_count);
    m_ready = m_count;
    m_count = 0;
    return true;
}

CKaAtcPatcher::Ticks CKaAtcPatcher::GetArrivalTime(LONGLONG index) const
{
    // Indexes outside the marks are extrapolated, so packets before the first PCR get negative
    // times.
    return ((m_end.index - index) * m_start.time + (index - m_start.index) * m_end.time) /
           (m_end.index - m_start.index);
}

ULONG CKaAtcPatcher::GetPrefix(Ticks time) const
{
    if (m_mode != Mode::Hdv)
        return static_cast<ULONG>(time) & (m_mode == Mode::Bdav ? 0x3FFFFFFF : 0xFFFFFFFF);
    // A remainder keeps the sign of a negative time; -1 becomes 26999999.
    const LONGLONG withinSecond = (static_cast<LONGLONG>(time % TicksPerSecond) + TicksPerSecond) % TicksPerSecond;
    const LONGLONG cycleTicks = withinSecond * CycleTicksPerSecond / TicksPerSecond;
    // Half a second is 12288000 cycle ticks: cycle 4000, offset 0.
    return static_cast<ULONG>((cycleTicks / TicksPerCycle) << 12 | cycleTicks % TicksPerCycle);
}
