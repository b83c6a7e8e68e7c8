#include "SoundTimes.h"

#include "Library.h"

#include <algorithm>
#include <cmath>

extern "C"
{
#include <libavutil/intreadwrite.h>
}

namespace Media
{
namespace
{
constexpr REFERENCE_TIME LookAhead = 10'000'000;
constexpr REFERENCE_TIME Rounding = 20'000; // many containers count in milliseconds
// Recordings lose pieces, but not so often in a row with so few frames between.
constexpr size_t GapsInARow = 8, FramesBetweenGaps = 4;

double GetLength(const MediaUnit& unit)
{
    return unit.frame->sample_rate > 0 ? 1e7 * unit.frame->nb_samples / unit.frame->sample_rate : 0;
}

// Packets that a bad connection lost leave gaps of whole frames. So does a clock that runs twice as fast, but there
// each gap is as long as the sound before it.
bool KeepsRising(const std::vector<REFERENCE_TIME>& slips, double frame)
{
    size_t gaps = 0, odd = 0;
    bool isFast = true;
    for (size_t i = 1, latest = 0; i < slips.size() && i - latest <= FramesBetweenGaps; ++i)
    {
        const auto rise = static_cast<double>(slips[i] - slips[i - 1]);
        if (rise < -Rounding)
            break;
        if (rise > Rounding)
        {
            odd += std::abs(std::remainder(rise, frame)) > Rounding;
            isFast &= rise >= frame * static_cast<double>(i - latest) - Rounding;
            latest = i;
            ++gaps;
        }
    }
    return (isFast ? gaps : odd) >= GapsInARow;
}

bool KeepsFalling(const std::vector<REFERENCE_TIME>& slips)
{
    const std::ptrdiff_t quarter = (std::ssize(slips) + 3) / 4;
    const REFERENCE_TIME first = *std::max_element(slips.begin(), slips.begin() + quarter);
    return *std::max_element(slips.end() - quarter, slips.end()) < first - LargestSlip / 2;
}
} // namespace

void CutSamples(AVPacket& packet, uint32_t begin, uint32_t end)
{
    uint8_t* const cuts = av_packet_new_side_data(&packet, AV_PKT_DATA_SKIP_SAMPLES, 10);
    Check(cuts ? 0 : AVERROR(ENOMEM));
    AV_WL32(cuts, begin);
    AV_WL32(cuts + 4, end);
}

bool SoundTimes::Take(MediaUnit* unit)
{
    if (m_ahead.empty())
        return false;
    const REFERENCE_TIME told = m_ahead.front().Start();
    if (!m_next && told != NoMediaTime)
        m_next = static_cast<double>(told);
    else if (told != NoMediaTime && std::abs(told - std::llround(*m_next)) > LargestSlip)
    {
        bool isShort = false;
        const std::vector<REFERENCE_TIME> slips = GetSlips(&isShort);
        if (isShort && !m_hasEnded)
            return false;
        *m_next += static_cast<double>(FindStep(slips, isShort));
    }
    *unit = std::move(m_ahead.front());
    m_ahead.pop_front();
    if (m_next)
    {
        unit->timeBase = MediaTimeBase;
        unit->frame->pts = std::llround(*m_next);
        Duration(*unit->frame) = std::llround(GetLength(*unit));
        *m_next += GetLength(*unit);
    }
    return true;
}

std::vector<REFERENCE_TIME> SoundTimes::GetSlips(bool* isShort) const
{
    std::vector<REFERENCE_TIME> slips;
    double due = *m_next;
    *isShort = true;
    for (auto unit = m_ahead.begin(); *isShort && unit != m_ahead.end(); ++unit)
    {
        slips.push_back(unit->Start() == NoMediaTime ? slips.back() : unit->Start() - std::llround(due));
        due += GetLength(*unit);
        *isShort = due < *m_next + LookAhead || slips.size() <= GapsInARow;
    }
    return slips;
}

// The part of the slip that all frames ahead agree on. Near the end too few are left to change a verdict.
REFERENCE_TIME SoundTimes::FindStep(const std::vector<REFERENCE_TIME>& slips, bool isShort)
{
    const bool isLate = slips.front() > 0;
    const double frame = GetLength(*std::ranges::max_element(m_ahead, {}, GetLength));
    m_runsAway = (isShort && m_runsAway) || (isLate ? KeepsRising(slips, frame) : KeepsFalling(slips));
    const REFERENCE_TIME step = isLate ? std::ranges::min(slips) : std::ranges::max(slips);
    return !m_runsAway && (isLate ? step : -step) > LargestSlip ? step : 0;
}
} // namespace Media
