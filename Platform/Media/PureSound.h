// How many bits a frame of AAC can use. The library's "fast" way of coding makes its steps finer as long as bits are
// left. In loud sound of few tones they become so fine that the largest values no longer fit into the format and are
// cut off.
#pragma once

#include "Library.h"

#include <vector>

extern "C"
{
#include <libavutil/tx.h>
}

namespace Media
{
class PureSound
{
public:
    // A packet of AAC holds a frame together with the one before it. Frames of floating-point planes, in their order.
    // cutoff: in Hz; what is above it isn't coded.
    void Look(const AVFrame& frame, int cutoff);

    // Of that packet. The library gives all channels the same bits.
    int HeardChannels() const { return m_heardChannels; } // that aren't silent
    bool IsLoud() const { return m_mostBits < INFINITY; }
    double MostBits() const { return m_mostBits; } // with more in a channel, a value would be cut off
    double UsableBits() const { return m_heardChannels ? m_usableBits : 0; } // that each heard channel can use
    // With so few bits as a pure channel has, another one would suffer.
    bool IsMixed(double channelBits) const { return m_mostBits < std::min(channelBits, m_largestBits) / 2; }

private:
    static constexpr size_t FrameSize = 1024;

    // evenRange: where the energies of the bands differ by less, the steps are finer.
    void LookAt(const std::vector<float>& sound, size_t lines, float evenRange);

    double m_mostBits = INFINITY, m_usableBits = INFINITY, m_largestBits = 0;
    int m_heardChannels = 0;

    std::vector<std::vector<float>> m_channels; // two frames of each
    std::vector<float> m_window, m_spectrum = std::vector<float>(FrameSize);
    std::unique_ptr<AVTXContext, LibraryDeleter<av_tx_uninit>> m_transform;
    av_tx_fn m_run = nullptr;
};
} // namespace Media
