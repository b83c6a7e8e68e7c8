#include "PureSound.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <span>

namespace Media
{
namespace
{
// The format's long one: that of Kaiser and Bessel.
std::vector<float> MakeWindow(size_t half)
{
    constexpr double Alpha = 4;
    std::vector<double> sums{0};
    for (size_t i = 0; i <= half; ++i)
    {
        const double place = 2 * static_cast<double>(i) / static_cast<double>(half) - 1;
        sums.push_back(sums.back() + std::cyl_bessel_i(0, std::numbers::pi * Alpha * std::sqrt(1 - place * place)));
    }
    std::vector<float> window(2 * half);
    for (size_t i = 0; i < half; ++i)
        window[i] = window[2 * half - 1 - i] = static_cast<float>(std::sqrt(sums[i + 1] / sums.back()));
    return window;
}
} // namespace

void PureSound::Look(const AVFrame& frame, int cutoff)
{
    if (!m_transform)
    {
        AVTXContext* transform = nullptr;
        const float scale = 32768;
        Check(av_tx_init(&transform, &m_run, AV_TX_FLOAT_MDCT, 0, FrameSize, &scale, AV_TX_UNALIGNED));
        m_transform.reset(transform);
        m_window = MakeWindow(FrameSize);
    }
    m_channels.resize(static_cast<size_t>(frame.ch_layout.nb_channels), std::vector<float>(2 * FrameSize));
    m_mostBits = m_usableBits = INFINITY;
    m_largestBits = 0;
    m_heardChannels = 0;
    const int deep = av_channel_layout_index_from_channel(&frame.ch_layout, AV_CHAN_LOW_FREQUENCY);
    const auto lines = static_cast<size_t>(int64_t{cutoff} * 2 * static_cast<int64_t>(FrameSize) / frame.sample_rate);
    for (size_t channel = 0; channel < m_channels.size(); ++channel)
    {
        std::vector<float>& sound = m_channels[channel];
        const auto* const samples = reinterpret_cast<const float*>(frame.extended_data[channel]);
        const size_t count = std::min(static_cast<size_t>(frame.nb_samples), FrameSize);
        std::copy(sound.begin() + FrameSize, sound.end(), sound.begin());
        std::fill(std::copy_n(samples, count, sound.begin() + FrameSize), sound.end(), 0.F);
        // The steps are finer where no band is much quieter than the others: the bass channel has only three, which lie
        // close together at low rates.
        constexpr size_t DeepLines = 12;
        constexpr float EvenRange = 10000; // found by measuring
        if (std::cmp_equal(channel, deep))
            LookAt(sound, DeepLines, frame.sample_rate <= 32000 ? INFINITY : EvenRange);
        else
            LookAt(sound, std::min(lines, FrameSize), 0);
    }
}

// Counts the bits where the steps are as fine as the library can make them, or as the largest value allows. They are
// finer in bands that have less energy, down to a limit.
void PureSound::LookAt(const std::vector<float>& sound, size_t lines, float evenRange)
{
    constexpr float MostSteps = 165140; // 8191 ^ (4 / 3)
    constexpr float MostFiner = 53.8F;
    constexpr float Silence = 100; // a band's energy, in squared steps of 16 bits
    std::vector<float> windowed(sound.size());
    std::ranges::transform(sound, m_window, windowed.begin(), std::multiplies());
    m_run(m_transform.get(), m_spectrum.data(), windowed.data(), sizeof(float));
    const auto eachBand = [&](auto use) {
        for (size_t begin = 0; begin < lines;)
        {
            const size_t width = begin < 40 ? 4 : begin < 96 ? 8 : begin < 176 ? 14 : begin < 264 ? 22 : 32;
            const auto band = std::span(m_spectrum).subspan(begin, std::min(width, FrameSize - begin));
            const float energy = std::inner_product(band.begin(), band.end(), band.begin(), 0.F);
            if (energy > Silence)
                use(band, energy);
            begin += width;
        }
    };
    float peak = 0, leastEnergy = INFINITY, mostEnergy = 0;
    eachBand([&](std::span<const float> band, float energy) {
        for (const float value : band)
            peak = std::max(peak, std::abs(value));
        leastEnergy = std::min(leastEnergy, energy);
        mostEnergy = std::max(mostEnergy, energy);
    });
    if (peak <= 0)
        return;
    const float finestStep = mostEnergy < evenRange * leastEnergy ? 1 : MostFiner; // of the loudest band
    const float loudStep = std::max(finestStep, peak / MostSteps);
    double bits = 0;
    eachBand([&](std::span<const float> band, float energy) {
        const float step = loudStep / std::max(1.F, MostFiner * leastEnergy / energy);
        float product = 1;
        for (size_t i = 0; i < band.size(); ++i)
        {
            constexpr float Rounding = 0.4054F, NothingsShare = 0.07F; // of a bit
            const float share = std::abs(band[i]) / step;
            product *= 1 + std::max(NothingsShare, std::floor(std::sqrt(share * std::sqrt(share)) + Rounding));
            if (i % 8 == 7 || i + 1 == band.size()) // it is still small enough
                bits += 2 * std::log2(std::exchange(product, 1.F));
        }
    });
    ++m_heardChannels;
    m_usableBits = std::min(m_usableBits, bits);
    m_largestBits = std::max(m_largestBits, bits);
    if (peak > finestStep * MostSteps)
        m_mostBits = std::min(m_mostBits, 0.6 * bits); // for this is an estimate
}
} // namespace Media
