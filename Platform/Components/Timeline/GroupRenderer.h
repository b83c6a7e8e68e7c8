// Makes the frames of one group: its clips at their places, and black or silence between them.
#pragma once

#include "ClipReader.h"
#include "Project.h"

namespace Media::Editing
{
// What the groups of one run share.
struct Rendering
{
    REFERENCE_TIME start = 0, stop = 0; // the part of the timeline
    bool isUpright = true;
    std::stop_token stopToken;
    std::function<void(KaEditingEngineError error, size_t index, const Clip& clip)> report;
    bool hasMetClip = false, hasReadClip = false;
};

// Counts in units, pictures or samples. Each place is turned into a unit by itself, so no rounding adds up. Only the
// present clip is open. Everything may throw.
class GroupRenderer
{
public:
    virtual ~GroupRenderer() = default;

    bool HasEnded() const { return m_position >= ToUnit(m_rendering.stop); }
    REFERENCE_TIME GetTime() const { return ToTime(m_position); } // of the next frame
    MediaUnit Render();                                           // with its time in the timeline

protected:
    GroupRenderer(const Group& group, Rendering& rendering, int64_t first)
        : m_group(group), m_rendering(rendering), m_position(first)
    {
    }

    virtual int64_t ToUnit(REFERENCE_TIME time) const = 0; // the first one that belongs to what begins at that time
    virtual REFERENCE_TIME ToTime(int64_t unit) const = 0;
    // The units from first to before end come from this clip; the reader stays until the next call. Null: a gap.
    virtual void BeginPart(const Clip* clip, ClipReader* reader, int64_t first, int64_t end) = 0;
    // The next frame of the part; advances the position, at most to the end.
    virtual MediaUnit RenderPart(int64_t& position, int64_t end) = 0;

    const Group& m_group;
    Rendering& m_rendering;

private:
    void FindPart();
    void OpenClip();

    int64_t m_position;
    int64_t m_partEnd = 0;
    size_t m_clip = 0; // the present one, or the one behind the gap
    std::unique_ptr<ClipReader> m_reader;
    bool m_isEndTold = false;
};

// The stream of a group's pin, for the format that it is rendered to.
MediaStream DescribePictures(const Group& group, const GroupFormat& output);
MediaStream DescribeSound(const GroupFormat& output);
std::unique_ptr<GroupRenderer> NewPictureRenderer(const Group& group, const MediaStream& output, Rendering& rendering);
std::unique_ptr<GroupRenderer> NewSoundRenderer(const Group& group, const MediaStream& output, Rendering& rendering);
} // namespace Media::Editing
