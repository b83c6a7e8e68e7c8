// What the muxers of program and transport streams share: at most one stream of pictures and one of sound, which goes
// on without a gap beside them.
#pragma once

#include "Media/FileMuxer.h"
#include "Media/MediaTransform.h"
#include "TimedPackets.h"
#include "UnbrokenSound.h"

#include <mutex>
#include <optional>

namespace Media
{
// Writes on the threads of its inputs, under one lock. A filter on top creates the container and adds the streams in
// OnStart, which may throw.
class ClockedMuxer : public CMediaTransform
{
public:
    ClockedMuxer(const wchar_t* name, IUnknown* outer, REFCLSID clsid)
        : CMediaTransform(name, outer, clsid, {.grows = true, .paces = true, .needsData = true})
    {
    }

protected:
    std::vector<MediaStream> GetOutputs() override { return {ByteStream()}; }
    HRESULT Finish() override;
    void OnStop() override;

    int FindInput(AVMediaType kind) const; // -1: none
    bool HasRoomFor(int input, AVMediaType kind) const;
    static void Require(HRESULT hr);
    AVStream& AddPictureStream(const MediaStream& pictures);
    AVStream& AddSoundStream(const AVCodecParameters& sound, int frameSize); // its packets go to m_sound
    HRESULT WritePicture(MediaUnit unit);
    HRESULT EndStream(int input); // under the lock

    // A run.
    std::mutex m_muxerLock;
    std::optional<TimedPackets> m_timedPackets;
    FileMuxer m_muxer;
    int m_pictureInput = -1;
    int m_pictureStream = 0, m_soundStream = 0;
    REFERENCE_TIME m_picturesEnd = 0;
    std::optional<UnbrokenSound> m_sound;
};
} // namespace Media
