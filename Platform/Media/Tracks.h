// The streams of an encoding sink on their way into its file: each input has one, and works on its own thread.
#pragma once

#include "FileMuxer.h"
#include "FlowQueue.h"
#include "PictureEncoder.h"
#include "SoundEncoder.h"

#include <functional>
#include <set>

namespace Media
{
struct PicturePlan
{
    PictureSteps steps;
    PictureEncoderSettings encoder;
    PictureFormat result; // what comes to the encoder
    unsigned code = 0;    // four characters for the file; 0: the container's own
    bool isRange = false; // the first picture may have begun before it
};
struct SoundPlan
{
    SoundEncoderSettings encoder;
    SoundFormat format;
    REFERENCE_TIME longestSilence = INT64_MAX; // that fills a gap; a longer gap stays one
};

// What the file says about a track.
struct TrackTexts
{
    std::wstring language, name;
    bool isDefault = false; // players choose it among those of its kind
    bool isForced = false;  // subtitles that are shown without being asked for
};

// Where the tracks meet. Any thread may write.
class TrackTarget
{
public:
    // muxer: null, when nothing is to be written. position: gets the time of the latest picture or sound, in 100 ns
    // from the start of the range; whatever is written moves it, if only by a tick. isStopping: nobody waits for the
    // rest any more.
    TrackTarget(FileMuxer* muxer, std::atomic<REFERENCE_TIME>& position, std::function<bool()> isStopping)
        : m_muxer(muxer), m_position(position), m_isStopping(std::move(isStopping))
    {
    }
    // Tracks keep the marks of their source. Where it marks no picture or no sound, the first one is the default;
    // subtitles then wait until somebody asks for them.
    HRESULT AddStream(const AVCodecContext& codec, AVRational timeBase, unsigned code, const TrackTexts& texts,
                      int* stream, AVRational frameRate = {0, 1});
    HRESULT AddStream(const AVCodecParameters& parameters, AVRational timeBase, const TrackTexts& texts, int* stream,
                      AVRational frameRate = {0, 1});
    HRESULT Write(int stream, PacketPtr packet, AVRational timeBase);
    HRESULT End(int stream);     // the other ones needn't wait for it
    bool BeginsAtZero() const;   // the file holds no negative times
    bool CountsPictures() const; // instead of giving them times
    // The first picture may have begun before the range, or between two places of a fixed rate: all sound moves with
    // it. NoMediaTime: not known yet.
    REFERENCE_TIME Shift() const { return m_shift; }
    void SetShift(REFERENCE_TIME shift) { m_shift = shift; }
    bool IsStopping() const { return m_isStopping(); }

private:
    std::mutex m_lock;              // guards the muxer
    std::set<AVMediaType> m_marked; // kinds of which the source has a default
    FileMuxer* const m_muxer;
    std::atomic<REFERENCE_TIME>& m_position;
    const std::function<bool()> m_isStopping;
    std::atomic<REFERENCE_TIME> m_shift{0};
};

// Put, then End and, when all tracks have ended, Complete; or BreakOff. One thread at a time.
class Track
{
public:
    virtual ~Track() = default;
    virtual HRESULT Put(MediaUnit unit) = 0; // S_FALSE: needs no more
    virtual HRESULT End() = 0;               // writes what it still holds, unless that waits for another track
    virtual HRESULT Complete() { return S_OK; }
    virtual void BreakOff() {} // writes what it can soon
};
using TrackPtr = std::unique_ptr<Track>;

TrackPtr MakePictureTrack(TrackTarget& target, const PicturePlan& plan, AVRational sourceRate);
TrackPtr MakeSoundTrack(TrackTarget& target, const SoundPlan& plan, const TrackTexts& texts);
// Null: the container holds no subtitles of this kind.
TrackPtr MakeSubtitleTrack(TrackTarget& target, const MediaStream& stream, const char* container,
                           const TrackTexts& texts);
// Coded sound stays as it is, where the container holds it; else it goes by the plan.
TrackPtr MakeCodedSoundTrack(TrackTarget& target, const MediaStream& stream, const char* container,
                             const SoundPlan& plan, const TrackTexts& texts);
} // namespace Media
