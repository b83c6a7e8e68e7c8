// Pictures that stand for long, as an encoder wants them.
#pragma once

#include "FilmPace.h"

namespace Media
{
// A still is a row of pictures: hardly any program reckons with one that stands for long, or believes the length of the
// last one. Each comes with the type that it must get. Put a picture, then take until there is none.
class StillPictures
{
public:
    explicit StillPictures(const FilmPace& pace) : m_pace(pace) {}

    void Put(FramePtr picture, AVRational timeBase, bool hasFields); // hasFields: see EvenPictures
    FramePtr Take();                                                 // null: none now

private:
    bool KeepsRate() const;

    const FilmPace m_pace;
    REFERENCE_TIME m_evenUntil = NoMediaTime;
    bool m_isBehindStill = false;

    FramePtr m_rest; // of the latest picture
    AVRational m_timeBase{0, 1};
    bool m_hasFields = false;
    int64_t m_shortest = 0; // part of it
};
} // namespace Media
