/*
 * Works out which bit rates can be offered: the version with a table finds the row for a channel
 * count and sample rate and passes its limits to the other version, which filters one ascending
 * ladder.
 */
#include "KMTTranscoder/ProfileSchema/AudioFormats.h"

#include <algorithm>
#include <iterator>

std::vector<LONG> GetBitrateSteps(LONG minimum, LONG maximum)
{
    static constexpr LONG steps[] = {8000,   16000,  24000,  32000,  40000,  48000,  56000,
                                     64000,  80000,  96000,  112000, 128000, 160000, 192000,
                                     224000, 256000, 320000, 448000, 512000, 640000, 768000};
    std::vector<LONG> chosen;
    // Both limits belong to the range, so equal ones leave one step if it's on the ladder.
    std::ranges::copy_if(steps, std::back_inserter(chosen),
                         [=](LONG bitrate) { return minimum <= bitrate && bitrate <= maximum; });
    return chosen;
}

std::vector<LONG> GetBitrateSteps(std::span<const BitrateLimits> table, LONG channels, LONG sampleRate)
{
    for (const BitrateLimits& row : table)
    {
        if (row.channels == channels && row.sampleRate == sampleRate)
            return GetBitrateSteps(row.minimumBitrate, row.maximumBitrate);
    }
    // No row for the combination: nothing can be offered.
    return {};
}
