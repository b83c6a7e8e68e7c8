// How fast the pictures of a film come. Whatever holds pictures back, as threads and reordering do, holds back minutes
// of a slideshow: whoever has to know whether a film is slow, or whether a picture stands for long, asks here.
#pragma once

#include "Media/LibrarySamples.h"

struct FilmPace
{
    AVRational frameRate{0, 1};   // that of most pictures; 0: unknown or changing
    AVRational averageRate{0, 1}; // of a film whose pictures come unevenly
    REFERENCE_TIME longestStand = 10'000'000; // where it is encoded, a picture that stands for longer comes again

    static constexpr REFERENCE_TIME LongStand = 20'000'000; // nobody waits so long for the next picture

    // On average a picture stands for more than half a second.
    bool IsSlow() const
    {
        const AVRational rate = averageRate.num > 0 ? averageRate : frameRate;
        return rate.num > 0 && av_cmp_q(rate, {2, 1}) < 0;
    }
    // Of what is encoded: players take from it how long a picture stands.
    AVRational GetEncodedRate() const
    {
        const bool comesAgain = GetLength() > longestStand * 11 / 10;
        return comesAgain ? AVRational{MediaTimeBase.den, static_cast<int>(longestStand)} : frameRate;
    }
    // Of a picture that doesn't tell it: never a long one.
    REFERENCE_TIME GuessLength() const { return GetLength() < LongStand ? GetLength() : 1'000'000; }

private:
    REFERENCE_TIME GetLength() const
    {
        return frameRate.num > 0 && frameRate.den > 0 ? ToMediaTime(1, av_inv_q(frameRate)) : 0;
    }
};
