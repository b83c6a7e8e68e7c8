// One run of the ASF writer: pictures and sound through their encoders into the file that its sinks get.
#pragma once

#include "AsfPieces.h"
#include "StreamPlans.h"

#include <atomic>
#include <functional>

namespace WindowsMedia
{
// Each track is for one thread at a time; Fail and BreakOff may come on any thread.
class AsfRun
{
public:
    struct Plan
    {
        std::optional<Media::PicturePlan> picture;
        AVRational sourceRate{0, 1};
        std::optional<Media::SoundPlan> sound;
        bool isSoundFirst = true;
        bool hasIndex = false;
    };
    // Without sinks (not with none of them) it only encodes, as a first pass does. May throw.
    AsfRun(const Plan& plan, std::optional<Sinks> sinks, std::atomic<REFERENCE_TIME>& position,
           std::function<bool()> isStopping);

    // Null: the file has no such stream.
    Media::Track* Picture() const { return m_picture.get(); }
    Media::Track* Sound() const { return m_sound.get(); }

    HRESULT Finish(); // when both have ended; waits for the sinks
    // The sinks know more about a failure than whoever writes to them.
    HRESULT Explain(HRESULT hr) const;
    void Fail(HRESULT error);
    void BreakOff(); // what the sinks have stays without an end

private:
    void OpenFile(Sinks sinks, bool hasIndex);
    void FitPacketsToSound();

    std::unique_ptr<SinkFeeder> m_sinks;
    AsfPieces* m_pieces = nullptr; // belongs to m_io
    IoPtr m_io;
    Media::FileMuxer m_muxer;
    Media::TrackTarget m_target;
    Media::TrackPtr m_picture, m_sound;
};
} // namespace WindowsMedia
