// Finds loud sound of few tones. The library's "fast" way of coding AAC makes its steps finer as long as bits are left,
// and there they become so fine that the largest values no longer fit into the format and are cut off.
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
    void Look(const AVFrame& frame);
    // bits: of the whole packet. They go to the channels that aren't silent.
    bool IsPure(double bits) const;
    // More make no difference, if all channels are like the one that can use least.
    double UsableBits() const { return m_heardChannels ? m_usableBits * m_heardChannels : 0; }

private:
    static constexpr size_t FrameSize = 1024;

    void LookAt(const std::vector<float>& sound);

    double m_pureBits = INFINITY; // the usable bits of the loud channels
    double m_usableBits = INFINITY;
    int m_heardChannels = 0;

    std::vector<std::vector<float>> m_channels; // two frames of each
    std::vector<float> m_window, m_spectrum = std::vector<float>(FrameSize);
    std::unique_ptr<AVTXContext, LibraryDeleter<av_tx_uninit>> m_transform;
    av_tx_fn m_run = nullptr;
};
} // namespace Media
