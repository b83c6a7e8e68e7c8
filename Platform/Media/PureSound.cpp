#include "PureSound.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace Media
{
void PureSound::Look(const AVFrame& frame)
{
    if (!m_transform)
    {
        AVTXContext* transform = nullptr;
        const float scale = 32768;
        Check(av_tx_init(&transform, &m_run, AV_TX_FLOAT_MDCT, 0, FrameSize, &scale, AV_TX_UNALIGNED));
        m_transform.reset(transform);
        for (size_t i = 0; i < 2 * FrameSize; ++i)
            m_window.push_back(std::sin(std::numbers::pi_v<float> * (static_cast<float>(i) + 0.5F) / (2 * FrameSize)));
    }
    m_channels.resize(static_cast<size_t>(frame.ch_layout.nb_channels), std::vector<float>(2 * FrameSize));
    m_pureBits = INFINITY;
    m_usableBits = INFINITY;
    m_heardChannels = 0;
    for (size_t channel = 0; channel < m_channels.size(); ++channel)
    {
        std::vector<float>& sound = m_channels[channel];
        const auto* const samples = reinterpret_cast<const float*>(frame.extended_data[channel]);
        const size_t count = std::min(static_cast<size_t>(frame.nb_samples), FrameSize);
        std::copy(sound.begin() + FrameSize, sound.end(), sound.begin());
        std::fill(std::copy_n(samples, count, sound.begin() + FrameSize), sound.end(), 0.F);
        LookAt(sound);
    }
}

// Found by measuring: the fewer bits there are, the later the steps become too fine.
bool PureSound::IsPure(double bits) const
{
    constexpr double MostBits = 3000, Share = 0.7;
    return m_pureBits < std::min(MostBits, Share * bits / std::max(1, m_heardChannels));
}

void PureSound::LookAt(const std::vector<float>& sound)
{
    // Found by measuring: below this peak the steps never become too fine.
    constexpr float LeastPeak = 7e6F, LargestValue = 8191;
    std::vector<float> windowed(sound.size());
    std::ranges::transform(sound, m_window, windowed.begin(), std::multiplies());
    m_run(m_transform.get(), m_spectrum.data(), windowed.data(), sizeof(float));
    float peak = 0;
    for (const float value : m_spectrum)
        peak = std::max(peak, std::abs(value));
    const float full = std::max(peak, LeastPeak);
    float bits = 0;
    for (size_t i = 0; i < FrameSize; i += 8) // their product is still small enough
    {
        float product = 1;
        for (size_t j = i; j < i + 8; ++j)
        {
            const float share = std::abs(m_spectrum[j]) / full;
            product *= 1 + LargestValue * std::sqrt(share * std::sqrt(share));
        }
        bits += std::log2(product);
    }
    if (bits < 1)
        return;
    ++m_heardChannels;
    if (peak >= LeastPeak)
        m_pureBits = std::min<double>(m_pureBits, bits);
    m_usableBits = std::min<double>(m_usableBits, bits);
}
} // namespace Media
