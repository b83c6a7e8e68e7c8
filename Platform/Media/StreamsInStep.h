// Brings the streams of a file in step, however far apart it has what belongs together.
#pragma once

#include "Library.h"

#include <deque>
#include <functional>

namespace Media
{
// The AVStream::discard of those that nobody reads, but whose packets tell how the time of a live source goes on.
constexpr AVDiscard TellsTime = AVDISCARD_NONKEY;
// Of those whose packets only tell where another part of a recording begins: they don't come here.
constexpr AVDiscard TellsPart = AVDISCARD_NONREF;

// The stream that is furthest behind goes on first. So whoever gets a picture or sound also gets the next one of its
// stream, before the others go on for as long as it stands or pauses. What is ahead waits in memory; where that is
// full, an empty packet tells that nothing of its stream comes before its time. One without a time tells that nothing
// comes any more. One thread at a time.
class StreamsInStep
{
public:
    // place: the packet's time in the order of its stream. An empty packet of pictures tells how long the latest one
    // stands. S_FALSE: the end.
    using Reader = std::function<HRESULT(PacketPtr* packet, REFERENCE_TIME* place)>;

    explicit StreamsInStep(Reader reader) : m_reader(std::move(reader)) {}
    HRESULT Read(const AVFormatContext& file, PacketPtr* packet);
    void Restart(REFERENCE_TIME position); // the next packet comes from there, or from somewhere before it

private:
    struct Waiting
    {
        PacketPtr packet;
        REFERENCE_TIME place;
    };
    struct Stream
    {
        explicit Stream(const AVStream& stream) : description(stream) {}
        REFERENCE_TIME GetPlace(size_t lead) const;

        const AVStream& description;
        std::deque<Waiting> waiting;
        std::deque<REFERENCE_TIME> left;                       // the places of the latest that have left
        REFERENCE_TIME shown = NoMediaTime, end = NoMediaTime; // of the latest picture, which may be told
        bool hasEnded = false;
    };
    void Meet(const AVFormatContext& file);
    Stream* FindFurthestBehind();
    bool IsFull(const AVFormatContext& file) const;
    REFERENCE_TIME GetOldest() const;
    void ReadOn(const AVFormatContext& file);
    PacketPtr Take(Stream& stream);
    void LeaveBehind(Stream& stream, REFERENCE_TIME farApart);
    void End(Stream& stream);
    void Tell(const Stream& stream, REFERENCE_TIME time);

    const Reader m_reader;
    std::deque<Stream> m_streams;                           // by their index
    std::deque<PacketPtr> m_ready;                          // nobody has to wait for them
    size_t m_bytes = 0;                                     // that wait
    REFERENCE_TIME m_position = 0, m_newest = 0, m_end = 0; // the latest place, and the end of what is there
    HRESULT m_result = S_OK;                                // why nothing more is read
};
} // namespace Media
