// How fast the pictures of a film come. Whatever holds pictures back, as threads and reordering do, holds back minutes
// of a slideshow: whoever has to know whether a film is slow, or whether a picture stands for long, asks here.
#pragma once

#include "Media/LibrarySamples.h"

struct FilmPace
{
    AVRational frameRate{0, 1};   // that of most pictures; 0: unknown or changing
    AVRational averageRate{0, 1}; // of a film whose pictures come unevenly
    // A picture that stands for longer comes again: some players don't begin where one stands for a quarter of an hour.
    REFERENCE_TIME longestStand = 3'000'000'000;

    static constexpr REFERENCE_TIME LongStand = 20'000'000; // nobody waits so long for the next picture

    // On average a picture stands for more than half a second.
    bool IsSlow() const
    {
        const AVRational rate = averageRate.num > 0 ? averageRate : frameRate;
        return rate.num > 0 && av_cmp_q(rate, {2, 1}) < 0;
    }
    // Whoever joins the film soon gets a picture.
    bool IsLive() const { return longestStand < LongStand; }

    // Where the next picture may come sooner than a slow rate tells.
    static AVRational GuessRate(AVRational told)
    {
        constexpr AVRational slowest{10, 1};
        return av_cmp_q(told, slowest) > 0 ? told : slowest;
    }
    // Of a picture that doesn't tell it: never a long one.
    REFERENCE_TIME GuessLength() const
    {
        if (frameRate.num <= 0 || frameRate.den <= 0)
            return 0;
        const REFERENCE_TIME length = ToMediaTime(1, av_inv_q(frameRate));
        return length < LongStand ? length : ToMediaTime(1, av_inv_q(GuessRate(frameRate)));
    }
};
