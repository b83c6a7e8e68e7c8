// Pictures at an even rate, whatever their own times are.
#pragma once

#include "Library.h"

namespace Media
{
// A picture stands in all places from its own up to that of the next one. Where times shake, two may want one place:
// the later one waits for the next place, by less than a picture's length. Of pictures that come evenly and faster than
// the rate some are left out. Put a picture, then take until there is none.
class EvenPictures
{
public:
    // origin: the time of place 0. sourceRate: 0, where it isn't known.
    EvenPictures(AVRational rate, REFERENCE_TIME origin, AVRational sourceRate);

    // hasFields: of two moments, so a repeated one would step back.
    void Put(FramePtr picture, AVRational timeBase, bool hasFields);
    void End(REFERENCE_TIME end); // of the last one
    FramePtr Take();              // null: none now. Its time and length count places.

private:
    int64_t ToPlace(REFERENCE_TIME time) const;
    int64_t FindPlace(REFERENCE_TIME start);
    bool IsFaster() const; // the source: some pictures have no place anyway

    const AVRational m_onePicture;
    const REFERENCE_TIME m_origin;
    REFERENCE_TIME m_latest = NoMediaTime, m_step = 0; // start of the latest picture, and how far it was from the last
    const bool m_saysFaster;                           // the source, by its rate
    double m_pace = 0;                                 // how far the latest pictures are apart, but for pauses
    int m_paced = 0;                                   // so many of them
    int m_shaken = 0;                                  // so many pictures more count as uneven

    FramePtr m_standing, m_next;
    int64_t m_nextUntil = 0;
    bool m_standingHasFields = false, m_nextHasFields = false, m_isRepeated = false;
    int64_t m_place = -1;             // of the latest picture
    int64_t m_count = 0, m_until = 0; // places filled, and those that the standing one fills
};
} // namespace Media
