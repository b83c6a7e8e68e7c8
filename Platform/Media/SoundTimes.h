// Tells gaps and overlaps in a sound from times that are wrong.
#pragma once

#include "LibrarySamples.h"

#include <deque>
#include <optional>
#include <vector>

namespace Media
{
// A sound that is off by more is put right, so that it stays with the picture.
inline constexpr REFERENCE_TIME LargestSlip = 200'000;

// Has the decoder leave out so many samples at the ends of a packet's sound.
void CutSamples(AVPacket& packet, uint32_t begin, uint32_t end);

// Frames come out as they went in, each right behind the one before, unless the times step by more than LargestSlip and
// stay there. Times that shake, or keep running away from the samples, aren't believed. One thread at a time.
class SoundTimes
{
public:
    void Put(MediaUnit unit) { m_ahead.push_back(std::move(unit)); }
    void End() { m_hasEnded = true; }
    bool Take(MediaUnit* unit); // false: none now; after a step, up to a second of sound waits

private:
    // How far the times of the waiting frames are from their samples'. Short: too few wait to be sure.
    std::vector<REFERENCE_TIME> GetSlips(bool* isShort) const;
    REFERENCE_TIME FindStep(const std::vector<REFERENCE_TIME>& slips, bool isShort);

    std::deque<MediaUnit> m_ahead;
    std::optional<double> m_next; // when the first of them is due, in 100 ns that don't round
    bool m_hasEnded = false;
    bool m_runsAway = false;
};
} // namespace Media
