// Finds the packets in the bytes of a transport stream: first their size, then each one.
#pragma once

#include "KMTTranscoder/ATCPatcher/KaAtcPatcher.h"

#include <algorithm>
#include <array>
#include <optional>
#include <span>

inline constexpr BYTE TransportSyncByte = 0x47;

// Looks for a run of packets in bytes that grow from call to call; each start is tried once.
template <size_t PrefixSize> class CPacketDetector
{
public:
    // Where the first packet of the run begins.
    std::optional<size_t> Find(std::span<const BYTE> bytes)
    {
        for (; m_sync + RunLength * PacketSize < bytes.size(); ++m_sync)
        {
            size_t count = 0;
            while (count < RunLength && bytes[m_sync + count * PacketSize] == TransportSyncByte)
                ++count;
            if (count == RunLength)
                return m_sync - PrefixSize;
        }
        return {};
    }

private:
    static constexpr size_t RunLength = 64, PacketSize = PrefixSize + CKaAtcPatcher::TransportPacketSize;
    size_t m_sync = PrefixSize;
};

// Puts one packet together from pieces of any size, and drops its prefix. Where a packet should begin and doesn't,
// bytes are dropped up to the next sync byte.
class CGenericPacketizer
{
public:
    explicit CGenericPacketizer(size_t prefixSize) : m_prefixSize(prefixSize) {}

    // Takes what it needs from the front of the data. True: the packet is whole, and stays until Reset.
    bool PutData(std::span<const BYTE>& data)
    {
        if (m_fill == 0)
        {
            const size_t prefix = std::min(m_prefixSize - m_prefixFill, data.size());
            m_prefixFill += prefix;
            data = {std::ranges::find(data.subspan(prefix), TransportSyncByte), data.end()};
        }
        const size_t count = std::min(m_packet.size() - m_fill, data.size());
        std::copy_n(data.data(), count, m_packet.data() + m_fill);
        m_fill += count;
        data = data.subspan(count);
        return m_fill == m_packet.size();
    }
    CKaAtcPatcher::TransportPacket GetNextPacketBuffer() const { return m_packet; }
    void Reset() { m_prefixFill = m_fill = 0; }

private:
    const size_t m_prefixSize;
    size_t m_prefixFill = 0, m_fill = 0;
    std::array<BYTE, CKaAtcPatcher::TransportPacketSize> m_packet{};
};
