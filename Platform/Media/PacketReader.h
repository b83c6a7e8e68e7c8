// The packets of an open file, with times that can be believed.
#pragma once

#include "SteadyPackets.h"
#include "StreamsInStep.h"

#include <deque>
#include <functional>
#include <optional>

namespace Media
{
// The one place that knows what goes on, what pauses, where another part begins and what is damaged. Everybody behind
// it believes the times, and that streams come in step.
//
// Times count from where the earliest picture or sound starts. Recordings that were put together count anew in each
// part: here the parts follow each other. A single damaged time, or a damaged table of them, doesn't stretch the film.
class PacketReader
{
public:
    // isRead: whether somebody wants the packets of a stream; also asked about streams that appear on the way.
    // findPlace: the stream to which the next packet of one belongs; none: it is left out.
    PacketReader(
        Input& input, std::function<bool(unsigned stream)> isRead,
        std::function<std::optional<int>(int stream)> findPlace = [](int stream) { return stream; })
        : m_input(input), m_isRead(std::move(isRead)), m_findPlace(std::move(findPlace))
    {
    }

    void Open();                           // after the input
    void SkipUnread();                     // asks again about all streams
    void Restart(REFERENCE_TIME position); // after a seek to that time, or to somewhere before it
    // After Restart, where the file has one stream and its reader guesses the time.
    void SetNextTime(REFERENCE_TIME time) { m_nextTime = time; }
    // S_FALSE: the end. An empty packet tells that nothing of its stream comes before its time, one without a time that
    // nothing comes any more. There may still be some of streams that nobody wants.
    HRESULT Read(PacketPtr* packet) { return m_streamsInStep.Read(*m_input.Context(), packet); }

    int64_t ToFileTime(REFERENCE_TIME time, AVRational timeBase) const; // as the file counts

private:
    struct Stream
    {
        REFERENCE_TIME last = NoMediaTime, length = 0; // of the latest packet; no length is long
        REFERENCE_TIME end = 0;                        // as that packet tells it
        REFERENCE_TIME leap = 0;                       // what the times of the present part lack
        REFERENCE_TIME leapBefore = 0;                 // and those of the part before it
        REFERENCE_TIME GetDue() const { return last + length; }
    };
    HRESULT ReadFile(AVPacket* packet);
    HRESULT ReadNext(PacketPtr* packet, REFERENCE_TIME* place);
    HRESULT ReadAhead();
    bool LacksOrder(const AVPacket& packet) const;
    void FindOrder();
    REFERENCE_TIME GetTime(const AVPacket& packet) const;
    bool IsSteady(int stream) const;
    bool IsStray(const AVPacket& packet) const;
    const Stream* FindClock(REFERENCE_TIME told) const;
    bool BringPart();
    void JoinPart(Stream& stream, REFERENCE_TIME told, bool isSteady);
    bool IsBehindAll(REFERENCE_TIME time) const;
    REFERENCE_TIME GetLongGap() const;
    bool ConfirmPause(const AVPacket& packet, REFERENCE_TIME time);
    int64_t FindShownTime(const AVPacket& picture);
    REFERENCE_TIME FindEarliest(REFERENCE_TIME told);
    void FindPart(Stream& stream, REFERENCE_TIME told, REFERENCE_TIME due);
    void FindLeap(const AVPacket& packet, Stream& stream, REFERENCE_TIME told);
    void Remember(Stream& stream, REFERENCE_TIME time, REFERENCE_TIME length);
    bool Mend(AVPacket& packet);

    Input& m_input;
    const std::function<bool(unsigned stream)> m_isRead;
    const std::function<std::optional<int>(int stream)> m_findPlace;
    unsigned m_askedStreams = 0;                                                   // so many have been asked about
    SteadyPackets m_steady{[this](AVPacket* packet) { return ReadFile(packet); }}; // in recordings
    int64_t m_start = 0; // of the earliest picture or sound, to the tick
    AVRational m_startBase = MediaTimeBase;
    REFERENCE_TIME m_length = 0; // as the file tells it; 0: it doesn't
    bool m_isCountedAnew = false;

    REFERENCE_TIME m_nextTime = NoMediaTime; // of the packet behind the seek
    int64_t m_error = 0;                     // of the reader's guess, in ticks

    REFERENCE_TIME m_leap = 0;     // of the latest part that a stream has come to
    REFERENCE_TIME m_position = 0; // where it began
    REFERENCE_TIME m_latest = 0;   // picture or sound
    std::vector<Stream> m_streams;
    std::deque<PacketPtr> m_ahead; // read already, to see how the film goes on
    size_t m_bytesAhead = 0;
    StreamsInStep m_streamsInStep{[this](PacketPtr* packet, REFERENCE_TIME* place) { return ReadNext(packet, place); }};
};
} // namespace Media
