#include "PictureAnalysis.h"

#include <algorithm>
#include <cstdlib>

namespace Media
{
namespace
{
// The usual threshold of 1.04 takes sharp progressive pictures for interlaced ones; 1.5 misses slow movement.
PictureSteps GetMeasuringSteps()
{
    PictureSteps steps;
    steps.more = "format=yuv420p,idet=half_life=0:intl_thres=1.2,cropdetect=limit=24:reset=0:skip=0";
    return steps;
}

// What the filters have noted on a picture; it is about all pictures up to this one.
int GetNote(const AVFrame& picture, const char* key)
{
    const AVDictionaryEntry* const entry = av_dict_get(picture.metadata, key, nullptr, 0);
    return entry ? std::atoi(entry->value) : 0;
}

LONG GetBarBefore(LONG begin)
{
    return begin + begin % 2;
}
// The last line of an odd size is no bar.
LONG GetBarBehind(LONG end, LONG size)
{
    return end >= size ? 0 : size - end + end % 2;
}
} // namespace

PictureAnalysis::PictureAnalysis(AVRational frameRate) : m_chain(GetMeasuringSteps(), frameRate), m_frameRate(frameRate)
{
}

HRESULT PictureAnalysis::Put(const AVFrame* picture, AVRational timeBase)
{
    if (picture && picture->repeat_pict == 1 && m_pulledDown++ == 0)
        m_beginsOnTop = IsTopFieldFirst(*picture);
    HRESULT hr = m_chain.Put(picture, timeBase);
    for (FramePtr measured; hr == S_OK && (hr = m_chain.Take(&measured)) == S_OK;)
        Measure(*measured);
    return FAILED(hr) ? hr : S_OK;
}

void PictureAnalysis::Measure(const AVFrame& picture)
{
    m_lastTime = ToMediaTime(picture.pts, m_chain.TimeBase());
    if (m_count++ == 0)
    {
        m_firstTime = m_lastTime;
        m_width = picture.width;
        m_height = picture.height;
    }

    // Counted here, for the filters begin anew when the pictures change their format.
    const auto count = [&](const char* key, std::string_view value) {
        const AVDictionaryEntry* const entry = av_dict_get(picture.metadata, key, nullptr, 0);
        return entry && entry->value == value ? 1 : 0;
    };
    m_tally.topFirst += count("lavfi.idet.multiple.current_frame", "tff");
    m_tally.bottomFirst += count("lavfi.idet.multiple.current_frame", "bff");
    m_tally.progressive += count("lavfi.idet.multiple.current_frame", "progressive");
    m_tally.topRepeated += count("lavfi.idet.repeated.current_frame", "top");
    m_tally.bottomRepeated += count("lavfi.idet.repeated.current_frame", "bottom");

    const RECT content{GetNote(picture, "lavfi.cropdetect.x1"), GetNote(picture, "lavfi.cropdetect.y1"),
                       GetNote(picture, "lavfi.cropdetect.x2") + 1, GetNote(picture, "lavfi.cropdetect.y2") + 1};
    if (IsRectEmpty(&m_content))
        m_content = content;
    else if (!IsRectEmpty(&content))
        m_content = {std::min(m_content.left, content.left), std::min(m_content.top, content.top),
                     std::max(m_content.right, content.right), std::max(m_content.bottom, content.bottom)};
}

VideoAnalysisResults PictureAnalysis::GetResults() const
{
    VideoAnalysisResults results{sizeof(VideoAnalysisResults)};
    if (m_count == 0)
        return results;
    results.AvgTimePerFrame = GetFrameTime();
    results.Width = m_width;
    results.Height = m_height;
    JudgeFields(results);
    JudgeBars(results);
    return results;
}

REFERENCE_TIME PictureAnalysis::GetFrameTime() const
{
    if (m_frameRate.num > 0 && m_frameRate.den > 0)
        return av_rescale(MediaTimeBase.den, m_frameRate.den, m_frameRate.num);
    return m_firstTime != NoMediaTime && m_lastTime > m_firstTime ? (m_lastTime - m_firstTime) / (m_count - 1) : 0;
}

// Telecined films repeat the one field in a picture of five and the other one in the next, or let the player do it.
// Fields have an order: what seems to have both is only a fine pattern.
void PictureAnalysis::JudgeFields(VideoAnalysisResults& results) const
{
    const int top = m_tally.topFirst, bottom = m_tally.bottomFirst, often = m_count / 10;
    const bool hasOrder = std::max(top, bottom) > 9 * std::min(top, bottom) && top + bottom > m_tally.progressive;
    const bool repeatsFields = m_tally.topRepeated > often && m_tally.bottomRepeated > often;
    const bool isPulledDown = m_pulledDown > 2 * often;
    results.Telecined = repeatsFields || isPulledDown;
    results.Interlaced = hasOrder && !results.Telecined;
    results.TopFieldFirst = isPulledDown ? m_beginsOnTop : (hasOrder || repeatsFields) && top > bottom;
}

void PictureAnalysis::JudgeBars(VideoAnalysisResults& results) const
{
    const LONG left = GetBarBefore(m_content.left), right = GetBarBehind(m_content.right, m_width);
    const LONG top = GetBarBefore(m_content.top), bottom = GetBarBehind(m_content.bottom, m_height);
    if (left + right >= m_width || top + bottom >= m_height) // nothing but black has no bars
        return;
    results.CropLeft = left;
    results.CropTop = top;
    results.CropRight = right;
    results.CropBottom = bottom;
}
} // namespace Media
