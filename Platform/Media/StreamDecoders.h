// The decoding of one stream, from its first packet or a seek to its end: whatever the codec library reads becomes PCM
// or upright YV12, with times that can be believed.
#pragma once

#include "PictureChain.h"
#include "PictureMemory.h"

#include <functional>
#include <optional>
#include <vector>

namespace Media
{
// One thread at a time. Everything may throw, a constructor when the stream can't be decoded.
class StreamDecoder
{
public:
    // Takes each frame. Any result but S_OK ends Put and End with it.
    using Receiver = std::function<HRESULT(FramePtr frame, AVRational timeBase)>;

    static bool CanDecode(const AVCodecParameters& parameters, AVMediaType kind);
    virtual ~StreamDecoder() = default;
    // When the file begins, in the times of the units: for streams that have none.
    void SetFileStart(REFERENCE_TIME time) { m_fileStart = time; }
    // An empty packet tells that nothing comes before its time: what stands or pauses until then is given out.
    HRESULT Put(MediaUnit unit);
    HRESULT End();

protected:
    StreamDecoder(const MediaStream& stream, Receiver deliver);
    virtual HRESULT Decode(const AVPacket& packet) { return Send(&packet); }
    HRESULT Send(const AVPacket* packet, bool* isRefused = nullptr);
    virtual HRESULT Give(FramePtr frame, AVRational timeBase) = 0;
    virtual HRESULT GiveRest() { return S_OK; }
    virtual HRESULT OnPause() = 0;
    bool HasData() const { return m_hasData; }

    const MediaStream m_stream;
    const Receiver m_deliver;
    REFERENCE_TIME m_fileStart = 0;
    REFERENCE_TIME m_latestPut = NoMediaTime; // of the latest unit that had a time
    REFERENCE_TIME m_pause = NoMediaTime;     // behind the latest unit nothing comes before this time
    PictureMemory m_memory;
    CodecPtr m_codec;

private:
    bool m_hasData = false;
};

class SoundDecoder : public StreamDecoder
{
public:
    SoundDecoder(const MediaStream& stream, Receiver deliver) : StreamDecoder(stream, std::move(deliver)) {}
    static MediaStream GetOutput(const MediaStream& stream);

private:
    HRESULT Decode(const AVPacket& packet) override;
    HRESULT Give(FramePtr frame, AVRational timeBase) override;
    HRESULT OnPause() override;

    int m_rate = 0;
    int64_t m_next = AV_NOPTS_VALUE; // time of the sample that should come next
};

// Not upright: pictures stay as they are stored.
class PictureDecoder : public StreamDecoder
{
public:
    PictureDecoder(const MediaStream& stream, Receiver deliver, bool isUpright = true);
    static MediaStream GetOutput(const MediaStream& stream, bool isUpright = true);

private:
    HRESULT Decode(const AVPacket& packet) override;
    HRESULT Give(FramePtr frame, AVRational timeBase) override;
    HRESULT GiveRest() override;
    HRESULT OnPause() override;
    void Keep(const AVPacket& packet);
    HRESULT GoOn();
    HRESULT TakeIncomplete();
    HRESULT Show(FramePtr frame, AVRational timeBase);
    void EvenTimes(AVFrame& frame, AVRational timeBase);
    HRESULT GiveReady();
    HRESULT GiveStanding();

    const bool m_isUpright;
    std::unique_ptr<PictureChain> m_chain; // there from the first picture on
    AVRational m_frameRate{0, 1};
    AVRational m_aspect{0, 1}, m_firstAspect{0, 1}; // of the pixels: as described, as the first pictures have it
    int64_t m_next = AV_NOPTS_VALUE;                // when the next picture should come
    AVRational m_ticks{0, 1};                       // of the times given out; 0: the rate isn't known
    int64_t m_field = 0;                            // half a picture, in ticks
    int64_t m_latestShown = AV_NOPTS_VALUE;         // time of the latest one shown, in ticks
    MediaUnit m_standing;  // the latest one that is ready: the next one tells how long it stands
    bool m_isRest = false; // part of it was given out
    // What came since the latest keyframe: with it the codec goes on where it was drained. Pictures that show before
    // that one need the group before it, too.
    std::vector<PacketPtr> m_group, m_groupBefore;
    size_t m_groupBytes = 0;
    bool m_isDrained = false;
    std::optional<bool> m_isIncomplete; // what comes lacks earlier pictures; the first packet tells
    int64_t m_latest = AV_NOPTS_VALUE;  // time of the latest frame
    int64_t m_given = AV_NOPTS_VALUE;   // up to there frames come a second time
};
} // namespace Media
