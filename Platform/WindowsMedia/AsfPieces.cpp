/*
 * Turns the bytes of an ASF file, as the codec library writes them, into a header and packets of
 * one fixed size for the sinks. New bytes gather in m_pending until the header is whole, and from
 * then on each full packet is passed. A write to an earlier place only changes the kept copy of
 * the header. So Finish has to come after the last write: with an index it passes the remaining
 * bytes and then the changed header.
 */
#include "AsfPieces.h"

#include <algorithm>

extern "C"
{
#include <libavutil/intreadwrite.h>
}

namespace WindowsMedia
{
namespace
{
constexpr size_t HeaderSizeAt = 16;
constexpr size_t PacketSizeAt = 122; // in the file's properties, which come first
constexpr size_t DataHeadSize = 50;  // the head of the data object counts as header
constexpr BYTE PacketMark = 0x82;    // the first byte of each
} // namespace

int AsfPieces::Write(const uint8_t* data, int size)
{
    const auto at = static_cast<size_t>(position), count = static_cast<size_t>(size);
    position += size;
    if (at == m_length)
        return SUCCEEDED(Guarded([&] { return Append(data, count); })) ? size : AVERROR(EIO);
    if (at + count > m_header.size()) // only the header is written twice
        return AVERROR(ESPIPE);
    std::copy_n(data, count, m_header.data() + at);
    return size;
}

HRESULT AsfPieces::Append(const uint8_t* data, size_t size)
{
    m_pending.insert(m_pending.end(), data, data + size);
    m_length += size;
    const HRESULT hr = m_header.empty() ? PassHeader() : S_OK;
    return FAILED(hr) || m_header.empty() ? hr : PassPackets();
}

HRESULT AsfPieces::PassHeader()
{
    if (m_pending.size() < PacketSizeAt + sizeof(uint32_t))
        return S_OK;
    // The stored size leaves out the head of the data object: 500 makes 550 bytes.
    const size_t size = AV_RL64(&m_pending[HeaderSizeAt]) + DataHeadSize;
    if (m_pending.size() < size)
        return S_OK;
    m_packetSize = AV_RL32(&m_pending[PacketSizeAt]);
    m_header.assign(m_pending.begin(), m_pending.begin() + static_cast<ptrdiff_t>(size));
    m_pending.erase(m_pending.begin(), m_pending.begin() + static_cast<ptrdiff_t>(size));
    return m_packetSize ? m_sinks.PutHeader(m_header) : E_UNEXPECTED;
}

HRESULT AsfPieces::PassPackets()
{
    HRESULT hr = S_OK;
    const auto size = static_cast<ptrdiff_t>(m_packetSize);
    auto packet = m_pending.begin();
    // Another first byte ends the packets, and what begins there stays pending for Finish.
    for (; SUCCEEDED(hr) && m_pending.end() - packet >= size && *packet == PacketMark; packet += size)
        hr = m_sinks.PutDataUnit({packet, packet + size});
    m_pending.erase(m_pending.begin(), packet);
    return hr;
}

HRESULT AsfPieces::Finish()
{
    if (!m_hasIndex)
        return S_OK;
    const HRESULT hr = m_pending.empty() ? S_OK : m_sinks.PutDataUnit(std::move(m_pending));
    return FAILED(hr) ? hr : m_sinks.PutHeader(m_header);
}
} // namespace WindowsMedia
