// Gives transport packets their arrival times, in four bytes in front of each.
#pragma once

#include <windows.h>

#include <optional>
#include <span>
#include <vector>

// Packets are collected up to the next program clock reference (PCR) and then stamped evenly between it and the one
// before. Times are ticks of 27 MHz from the first PCR.
class CKaAtcPatcher
{
public:
    static constexpr size_t PrefixSize = 4, TransportPacketSize = 188, PacketSize = PrefixSize + TransportPacketSize;
    using TransportPacket = std::span<const BYTE, TransportPacketSize>;
    enum class Mode
    {
        Hdv,
        Bdav,
        Plain,
    };

    bool Allocate();
    void SetMode(Mode mode) { m_mode = mode; }
    void Reset(); // forgets packets and times

    // No further packet fits: too many came without two PCRs.
    bool IsFull() const;
    bool IsEmpty() const { return m_count == 0; }
    // Only while it isn't full. True: a batch is finished.
    bool PushPacket(TransportPacket packet);
    // Finishes the packets behind the last PCR, at the last rate. False while there is no rate.
    bool Flush();
    // The last batch, until the next packet is pushed.
    std::span<const BYTE> GetOutput() const { return {m_buffer.data(), m_ready * PacketSize}; }

private:
    using Ticks = __int128; // a stream may jump ahead as often as it likes
    struct Mark
    {
        LONGLONG index = 0; // in the buffer; negative for a packet that was handed out
        Ticks time = 0;
    };
    struct Clock
    {
        int pid;
        LONGLONG lastPcr;
    };

    bool TakePcr(int pid, LONGLONG pcr);
    Ticks GetArrivalTime(LONGLONG index) const;
    ULONG GetPrefix(Ticks time) const;

    std::vector<BYTE> m_buffer;
    size_t m_count = 0, m_ready = 0; // packets: collected, and in the last batch
    Mode m_mode = Mode::Plain;
    std::optional<Clock> m_clock; // none before the first PCR, and after its PID has fallen silent
    Mark m_start, m_end;          // the last two PCRs
    bool m_bHaveInterval = false;
};
