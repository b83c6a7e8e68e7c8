// Coded sound for a multiplex that goes by the clock: players count its samples, and the muxer holds all pictures back
// while sound is missing. So packets follow each other without a gap, and silent ones stand where the source has none.
#pragma once

#include "Media/SoundEncoder.h"

#include <functional>

namespace Media
{
// One thread at a time. Anything but S_OK from the writing function ends the call with it.
class UnbrokenSound
{
public:
    using Write = std::function<HRESULT(PacketPtr packet, AVRational timeBase)>;
    // stream: of the packets, which the silent ones must be like. frameSize: see SoundEncoderSettings. May throw.
    UnbrokenSound(const AVCodecParameters& stream, int frameSize, Write write);

    HRESULT Put(PacketPtr packet, AVRational timeBase);
    void End() { m_hasEnded = true; }
    // Tells how far the pictures are, and whether they can wait no longer: then sound that is far behind isn't there.
    HRESULT KeepUpWith(REFERENCE_TIME pictures, bool isOverdue = false);

private:
    HRESULT WriteNext(PacketPtr packet, int64_t samples);
    HRESULT WriteSilence(int64_t packets);

    Write m_write;
    AVRational m_timeBase; // samples
    PacketPtr m_silence;
    int64_t m_frameSize = 0;
    int64_t m_next = 0; // when the next packet is due
    bool m_hasBegun = false, m_hasEnded = false, m_isOnlySilence = false;
};
} // namespace Media
