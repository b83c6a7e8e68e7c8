#include "StillPictures.h"

#include "PictureChain.h"

#include <algorithm>

namespace Media
{
namespace
{
// So long behind moving pictures a still goes on at the film's rate: programs that reckon with an even one put all in
// its place. Then it comes once a second, for an hour of it would take minutes.
constexpr REFERENCE_TIME LongEven = 600'000'000;
// Where nothing has moved yet: some judge the whole film by its beginning.
constexpr REFERENCE_TIME FirstEven = 100'000'000;
// Some containers end a track when the last picture is sent, which is as many before it is shown as may change places.
constexpr int ShortAtEnd = 3;
} // namespace

void StillPictures::Put(FramePtr picture, AVRational timeBase, bool hasFields)
{
    const int64_t length = Duration(*picture);
    const bool isStill = ToMediaTime(length, timeBase) >= FilmPace::LongStand;
    const bool isBehindStill = std::exchange(m_isBehindStill, isStill);
    // A still can be found by its keyframe, and so can the film behind it.
    picture->pict_type = isStill || isBehindStill ? AV_PICTURE_TYPE_I : AV_PICTURE_TYPE_NONE;
    const REFERENCE_TIME start = ToMediaTime(picture->pts, timeBase);
    if (!isStill && !isBehindStill) // else it may be what was left of the still
        m_evenUntil = start + LongEven;
    else if (m_evenUntil == NoMediaTime)
        m_evenUntil = start + FirstEven;
    const AVRational rate = m_pace.frameRate.num > 0 ? m_pace.GetEncodedRate() : AVRational{25, 1};
    const bool isWhole =
        picture->pts == AV_NOPTS_VALUE || ToMediaTime(length, timeBase) <= m_pace.longestStand + 2 * RoundingOfTimes;
    m_shortest = std::max<int64_t>(1, isWhole ? length : av_rescale_q(1, av_inv_q(rate), timeBase));
    m_timeBase = timeBase;
    m_hasFields = hasFields;
    m_rest = std::move(picture);
}

bool StillPictures::KeepsRate() const
{
    return !m_pace.IsSlow() && ToMediaTime(m_rest->pts, m_timeBase) < m_evenUntil;
}

FramePtr StillPictures::Take()
{
    if (!m_rest)
        return nullptr;
    const int64_t left = Duration(*m_rest), most = FromMediaTime(m_pace.longestStand + 2 * RoundingOfTimes, m_timeBase);
    const int64_t longest = std::max<int64_t>(1, most / m_shortest) * m_shortest; // the film keeps its rate
    const int64_t length = KeepsRate() ? m_shortest : std::clamp(left - ShortAtEnd * m_shortest, m_shortest, longest);
    if (left - length <= m_shortest / 8) // times are rounded: what remains is no picture
        return std::move(m_rest);
    FramePtr part(av_frame_clone(m_rest.get()));
    if (!part)
        throw std::bad_alloc();
    Duration(*part) = length;
    Duration(*m_rest) -= length;
    m_rest->pts += length;
    m_rest->pict_type = AV_PICTURE_TYPE_P;
    if (std::exchange(m_hasFields, false))
        HoldSecondField(*m_rest);
    return part;
}
} // namespace Media
