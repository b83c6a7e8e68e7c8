/*
 * Renders a group part by part, a part being a stretch within one clip or a gap. Render asks
 * FindPart for the next one when the position reaches the end of the last, and RenderPart makes
 * the frame. FindPart opens the clip's reader through OpenClip and hands it to BeginPart, without
 * a reader for a gap.
 */
#include "GroupRenderer.h"

#include <algorithm>
#include <utility>

namespace Media::Editing
{
MediaUnit GroupRenderer::Render()
{
    if (m_position >= m_partEnd)
        FindPart();
    MediaUnit frame = RenderPart(m_position, m_partEnd);
    // Checked after rendering, which may have met the end. With out at 20 s, an end at 18.5 s is
    // told, one at 19.5 s is not.
    if (m_reader && m_reader->EndsBefore(m_group.clips[m_clip].out - Second) && !std::exchange(m_isEndTold, true))
        m_rendering.report(KaEditingError_EndsEarly, m_clip, m_group.clips[m_clip]);
    return frame;
}

void GroupRenderer::FindPart()
{
    const std::vector<Clip>& clips = m_group.clips;
    m_reader.reset();
    while (m_clip < clips.size() && ToUnit(clips[m_clip].End()) <= m_position)
        ++m_clip;
    m_partEnd = ToUnit(m_rendering.stop);
    if (m_clip < clips.size())
    {
        const bool isInClip = ToUnit(clips[m_clip].place) <= m_position;
        // For a clip from 2 s to 5 s, position 0 gives a gap up to 2 s, and then a part up to 5 s
        // or an earlier stop.
        m_partEnd = std::min(m_partEnd, ToUnit(isInClip ? clips[m_clip].End() : clips[m_clip].place));
        if (isInClip)
            OpenClip();
    }
    BeginPart(m_reader ? &clips[m_clip] : nullptr, m_reader.get(), m_position, m_partEnd);
}

void GroupRenderer::OpenClip()
{
    const Clip& clip = m_group.clips[m_clip];
    auto reader = std::make_unique<ClipReader>(m_group.format.isVideo ? StreamKind::Video : StreamKind::Audio,
                                               m_rendering.isUpright, m_rendering.stopToken);
    m_rendering.hasMetClip = true;
    // With in at 10 s and place at 2 s, a start at 3 s reads from 11 s. After a failure m_reader
    // stays empty, so the clip is treated as a gap and reported once.
    if (const KaEditingEngineError error = reader->Open(clip.file, clip.in + GetTime() - clip.place))
        return m_rendering.report(error, m_clip, clip);
    m_rendering.hasReadClip = true;
    m_reader = std::move(reader);
    m_isEndTold = false;
}
} // namespace Media::Editing
