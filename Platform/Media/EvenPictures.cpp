#include "EvenPictures.h"

#include "PictureChain.h"

#include <algorithm>

namespace Media
{
namespace
{
constexpr REFERENCE_TIME LeastShake = 20'000; // what containers that count in milliseconds make of an even rate
constexpr int ShakenFor = 100;
constexpr double Faster = 1.1;
constexpr int FewestPaced = 4, MostPaced = 16; // the first picture may stand for longer
constexpr double AlmostOne = 0.9; // place: where a picture is missing, its place stays one of the picture before it
} // namespace

EvenPictures::EvenPictures(AVRational rate, REFERENCE_TIME origin, AVRational sourceRate)
    : m_onePicture(av_inv_q(rate)), m_origin(origin),
      m_step(sourceRate.num > 0 ? ToMediaTime(1, av_inv_q(sourceRate)) : 0),
      m_saysFaster(sourceRate.num > 0 && av_q2d(sourceRate) > Faster * av_q2d(rate))
{
}

int64_t EvenPictures::ToPlace(REFERENCE_TIME time) const
{
    return FromMediaTime(time - m_origin + RoundingOfTimes, m_onePicture);
}

// Films whose pictures tell the player to repeat fields come more slowly than they say, and so do some of phones.
bool EvenPictures::IsFaster() const
{
    return m_saysFaster && (m_paced < FewestPaced || m_pace * Faster < ToMediaTime(1, m_onePicture));
}

int64_t EvenPictures::FindPlace(REFERENCE_TIME start)
{
    const double length = ToMediaTime(1, m_onePicture);
    if (m_latest != NoMediaTime)
    {
        const REFERENCE_TIME before = std::exchange(m_step, start - m_latest);
        const bool isEven = !before || std::abs(m_step - before) < LeastShake;
        if (m_step < 2 * length)
            m_pace += (m_step - m_pace) / (m_paced = std::min(m_paced + 1, MostPaced));
        m_shaken = isEven || IsFaster() ? std::max(0, m_shaken - 1) : ShakenFor;
    }
    m_latest = start;
    // The next place, where that is near enough.
    const double distance = (start - m_origin) / length - (m_place + 1);
    const bool isNear = m_shaken && m_place >= 0 && distance > -1 && distance < AlmostOne;
    return m_place = isNear ? m_place + 1 : std::max(ToPlace(start), m_place);
}

void EvenPictures::Put(FramePtr picture, AVRational timeBase, bool hasFields)
{
    const REFERENCE_TIME start = ToMediaTime(picture->pts, timeBase),
                         length = ToMediaTime(Duration(*picture), timeBase);
    m_until = FindPlace(start);
    m_next = std::move(picture);
    m_nextUntil = length >= FilmPace::LongStand ? ToPlace(start + length) : m_until;
    m_nextHasFields = hasFields;
}

void EvenPictures::End(REFERENCE_TIME end)
{
    // The last one may say that it is shorter than half a place.
    m_until = std::max(ToPlace(end), m_shaken || !IsFaster() ? m_place + 1 : 1);
}

FramePtr EvenPictures::Take()
{
    if (m_next && (!m_standing || m_count >= m_until))
    {
        m_standing = std::move(m_next);
        m_standingHasFields = m_nextHasFields;
        m_isRepeated = false;
        m_until = std::max(m_until, m_nextUntil);
        m_place = std::max(m_place, m_until - 1);
    }
    if (!m_standing || m_count >= m_until)
        return nullptr;
    if (std::exchange(m_isRepeated, true) && std::exchange(m_standingHasFields, false))
        HoldSecondField(*m_standing);
    FramePtr picture(av_frame_clone(m_standing.get()));
    if (!picture)
        throw std::bad_alloc();
    picture->pts = m_count++;
    Duration(*picture) = 1;
    return picture;
}
} // namespace Media
