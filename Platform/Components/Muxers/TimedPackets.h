// Transport streams of 192-byte packets: in front of each stands the time of its arrival, big-endian, at 27 MHz.
#pragma once

#include "Media/Library.h"

namespace Media
{
struct TimedPacketForm
{
    int timeBits = 32;   // Blu-ray discs: 30; 0: packets of 188 bytes, without their times
    int givenSize = 188; // 192 from a muxer that writes times of its own: they are replaced
    int unitPackets = 1; // the stream is filled up to a multiple of so many
};

// Stands between a muxer and its target. The times are interpolated between the stream's clock references, so packets
// wait for the next one. Null packets count for the times and are left out.
class TimedPackets
{
public:
    TimedPackets(AVIOContext* target, const TimedPacketForm& form); // the target must outlive it; may throw
    AVIOContext* Io() const { return m_io.get(); }                  // for the muxer; can't seek
    HRESULT Finish();                                               // after the muxer's end

private:
    class Writer;
    Writer* m_writer; // belongs to m_io
    IoPtr m_io;
};
} // namespace Media
