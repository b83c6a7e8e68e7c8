// Cuts what the codec library writes as an ASF file into what sinks take: a header and whole packets.
#pragma once

#include "Media/LibraryIo.h"
#include "SinkFeeder.h"

namespace WindowsMedia
{
class AsfPieces : public IoSource
{
public:
    // Without an index the library writes straight on, and what it puts behind the last packet is dropped.
    AsfPieces(SinkFeeder& sinks, bool hasIndex) : m_sinks(sinks), m_hasIndex(hasIndex) {}

    int Write(const uint8_t* data, int size) override;
    int64_t Seek(int64_t to) override { return position = to; }
    // When the library has written its last byte: the index, and the header with length and duration.
    HRESULT Finish();

private:
    HRESULT Append(const uint8_t* data, size_t size);
    HRESULT PassHeader();
    HRESULT PassPackets();

    SinkFeeder& m_sinks;
    const bool m_hasIndex;
    std::vector<BYTE> m_header;  // empty until it is complete
    std::vector<BYTE> m_pending; // the last bytes
    size_t m_length = 0;         // of all
    size_t m_packetSize = 0;
};
} // namespace WindowsMedia
